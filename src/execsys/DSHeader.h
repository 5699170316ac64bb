// The head of a data space, the memory in which a running program keeps its values. Compiled code reaches the fields by
// their offsets; the comments give the offsets that other code relies on.
#pragma once
#include "execsys/QueueElement.h"
#include "mgcore/MgTypes.h"
#include "qxrt/Threads.h"

class ClonePool;
class DataSpace;
class ProxyCaller;
class DSTM;
class ExecQ;
class VirtualInstrument;
struct ParamTable;

using RunProc = int64_t (*)(DSHeader* codeOwner, QE* element, int64_t state);

// The operations of a program's code: 30 of them, then its run procedures.
struct CProcs {
    void* operations[30];
    RunProc runProcs[1];
};

// The description of a call in compiled code.
struct CallSite {
    uint64_t reserved;
    VirtualInstrument* vi;
    void* cloneLink;
    uint32_t flags;
    int32_t number;  // the number of the calling node in its diagram
};
static_assert(offsetof(CallSite, vi) == 8 && offsetof(CallSite, flags) == 24);
constexpr uint32_t kCallSiteWaits = 0x1A80000;  // cleared whenever the caller goes on

struct DSHeader {
    static constexpr uint32_t kTag = FourCC("DATA"), kEntryTag = FourCC("VENT");

    CProcs* cprocs;
    DataSpace* dataSpace;
    VirtualInstrument* vi;
    uint8_t* viInvariantDataSpacePtr;  // the values that clones share; this header when there are none
    DSHeader* nextParallel;            // in the master: the first clone
    DSHeader* prevParallel;            // in the master: the last clone
    uint32_t tag;
    uint8_t needsPanelService;  // 52
    uint8_t callOptions;        // 53: what the panel does in the current call
    uint8_t suspendsCall;       // 54
    uint8_t mayRunTopLevel;     // 55
    uint8_t reserved56;
    uint8_t recoveryRequested;
    std::atomic<uint8_t> isBusy;  // 58: whether a caller holds the data space
    uint8_t isInitialised;
    uint8_t showsWrites;  // 60
    uint8_t viOptions[3];
    uint8_t recovery;  // 64
    uint8_t creationFlag;
    uint8_t hasHiliteTable;  // 66
    uint8_t panelRequests;
    uint8_t abortedFromOutside;  // 68
    uint8_t startWasReset;
    uint8_t panelFollowsCalls;
    uint8_t reserved71;
    uint8_t panelIsUpdated;  // 72
    uint8_t hasEntryValues;  // 73
    uint8_t hasReturnedValues;
    uint8_t isSubroutine;
    uint8_t basePriority;                    // 76
    std::atomic<uint8_t> priority;           // 0 to 4, or 5 for subroutines
    int8_t execSystem;                       // -1: the system of the caller
    uint8_t panelWasShown;                   // in the current call
    std::atomic<int32_t> dsExecSystemIndex;  // 80: the run queue for the priority and the execution system
    std::atomic<uint32_t> waitingCount;      // 84: the number of waiting callers; changed under the queueMutex
    uint32_t reserved88[2];
    ThMutex entryMutex;  // 96
    ThMutex queueMutex;  // may be null; taken after the entryMutex
    ExecQ* waitingCallers;
    std::atomic<QE*> caller;
    QE entryQE;  // 128: the element that runs the code for a caller
    uint32_t entryTag;
    std::atomic<uint32_t> isCalled;   // 236: whether CallSubroutine has called it
    QE topQE;                         // 240: the element that runs the program without a caller
    std::atomic<uint32_t> callCount;  // 344: counts admissions and releases
    uint32_t reserved348;
    ParamTable* paramTable;  // the program's own table; null when it was not compiled for calls
    uint64_t reserved360[2];
    ProxyCaller* proxyCaller;  // 376: the owner of this data space, if that is a proxy
    DataSpace* calleeOfProxy;
    // 392: the program's number in traces; 1: it has no number yet, 0: it is never traced.
    std::atomic<uint32_t> traceId;
    std::atomic<uint32_t> callChainId;
    std::atomic<uint32_t> runningClumps;  // 400: counted for the event log
    uint32_t reserved404;
    std::atomic<struct DSProfile*> profile;  // 408: exists while the program is measured, see tracing/VIProfiler.h
    uint32_t reserved416;
    uint32_t infoWord3;  // 420
    void* infoPtr4;
    int32_t hiliteInitCount;
    int32_t nHiliteTableEntries;
    void* hiliteTable;  // 440
    void* hiliteInitList;
    uint32_t reserved456;
    uint32_t nClumps;  // 460
    uint8_t* clumpQEs;
    uint32_t reserved472[5];
    int32_t nDCOs;  // 492
    int32_t dcoTableOffset;
    uint32_t unitAccessWanted;
    ClonePool* clonePool;    // 504: in the master
    ClonePool* poolOfClone;  // 512
    uint8_t* codeBlock;      // 520
    int32_t passMarker;
    int32_t pendingUnreserve;
    std::atomic<int32_t> reservationCount;
    uint32_t reserved540;
    QE* waitingForRunEnd;  // 544
    uint32_t reserved552[4];
    uint32_t infoWord39;  // 568
    int32_t infoOffset40;
    uint64_t reserved576[3];
    DSTM* typeMap;  // 600
    uint32_t searchKey;
    uint32_t reserved612[3];
    void* reservationRecords;  // 624
    QE auxQE;                  // 632
    uint8_t isEntryAvailable;  // 736
    uint8_t finishPending;
    uint8_t reserved738;
    uint8_t keepsOwnValues;
    uint8_t reserved740;
    uint8_t runCategory;
    uint8_t tracksPanelTransfer;
    uint8_t sharesInvariant;  // 743: with the master
    uint32_t* controlLists;   // 744: the compiler's lists; null when they are empty
    uint64_t reserved752[2];
    DataSpace* parallelOwner;  // 768: the master of a clone
    void* unitAccessCell;
    int32_t viKind;  // 784
    uint32_t reserved788;

    bool IsReserved() const { return reservationCount || pendingUnreserve; }
};
static_assert(sizeof(DSHeader) == 792 && offsetof(DSHeader, needsPanelService) == 52 &&
              offsetof(DSHeader, isBusy) == 58);
static_assert(offsetof(DSHeader, recovery) == 64 && offsetof(DSHeader, panelIsUpdated) == 72 &&
              offsetof(DSHeader, priority) == 77);
static_assert(offsetof(DSHeader, entryMutex) == 96 && offsetof(DSHeader, entryQE) == 128 &&
              offsetof(DSHeader, topQE) == 240);
static_assert(offsetof(DSHeader, callCount) == 344 && offsetof(DSHeader, paramTable) == 352 &&
              offsetof(DSHeader, calleeOfProxy) == 384);
static_assert(offsetof(DSHeader, traceId) == 392 && offsetof(DSHeader, infoWord3) == 420 &&
              offsetof(DSHeader, nClumps) == 460 && offsetof(DSHeader, nDCOs) == 492);
static_assert(offsetof(DSHeader, clonePool) == 504 && offsetof(DSHeader, codeBlock) == 520 &&
              offsetof(DSHeader, waitingForRunEnd) == 544);
static_assert(offsetof(DSHeader, infoWord39) == 568 && offsetof(DSHeader, typeMap) == 600 &&
              offsetof(DSHeader, reservationRecords) == 624);
static_assert(offsetof(DSHeader, isEntryAvailable) == 736 && offsetof(DSHeader, parallelOwner) == 768 &&
              offsetof(DSHeader, viKind) == 784);

// The address of a value by its offset in the shared block, or in the data space when the program has no shared block.
inline uint8_t* DSOffsetToPtr(DSHeader* header, int32_t offset) {
    return (header->viInvariantDataSpacePtr ? header->viInvariantDataSpacePtr : reinterpret_cast<uint8_t*>(header)) +
           offset;
}

DSHeader* CallerDataSpace(const DSHeader* program);  // null for a program without a caller
uint64_t DataSpaceContext(const void* header);       // the application context of the program's VI; 0 for none
// Makes the default values of all entries of a data space, from the start index on.
int32_t InflateDataSpaceEntries(void* dataSpace, const DSTM& types, uint32_t start);
