/*
 * Turns a loaded data space into one that compiled code can run in, and undoes that on disposal.
 * DSSetUpRunQueue settles priority and execution system and then calls the program's init
 * operation. NormalVIInitProc checks the type indices in the compiler's description before it
 * builds anything from them, then fills the header and writes the resulting offsets back into the
 * description. Clones share that description with their master, so a program with sharesInvariant
 * reads it but leaves it unchanged. isInitialised ties the two ends together: it is set once
 * everything stands, and disposal does nothing without it.
 */
#include "execsys/CodeProcs.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <iterator>
#include <utility>

#include "execsys/CodeProfile.h"
#include "execsys/DataSpace.h"
#include "execsys/Debuggee.h"
#include "execsys/EContext.h"
#include "execsys/ExecObservers.h"
#include "execsys/ExecSystem.h"
#include "execsys/PanelTransfer.h"
#include "execsys/Parameters.h"
#include "execsys/Reentrancy.h"
#include "execsys/SelectiveDeallocation.h"
#include "mgcore/DebugStream.h"
#include "mgcore/HardWaitBehavior.h"
#include "mgcore/Settings.h"
#include "mgcore/Time.h"
#include "typedesc/DSTM.h"
#include "vi/VI.h"
#include "vi/VISettings.h"

namespace {

// Words of the compiler's description of the code. The engine fills in each offset from the type index beside it.
enum CodeInfoWord : uint32_t {
    kControls = 6,
    kControlTable = 7,
    kControlTableItem = 8,
    kClumps = 9,
    kClumpOffset = 10,
    kClumpItem = 11,
    kParameterTable = 13,
    kParameterTableItem = 14,
    kEntryValues = 18,
    kListsItem = 20,
    kReturnedValues = 23,
};

// The clumps must lie among the program's own values: an index into the second table is refused,
// since each record gets a pointer to this one program. A count of 0 succeeds and clears the
// pointer. With three clumps the indices run from kFirstClumpQE to kFirstClumpQE + 2, at steps of
// kClumpSize bytes.
MgErr InitClumps(DSHeader* program, uint32_t count, uint32_t item) {
    const uint32_t offset = count ? DSItemOffset(program, item, count * uint64_t{kClumpSize}, alignof(QE)) : 0;
    if (count && (!offset || item & DSTM::kSecondTable)) return kErrBadArg;
    program->nClumps = count;
    program->clumpQEs = count ? reinterpret_cast<uint8_t*>(program) + offset : nullptr;
    for (uint32_t i = 0; i < count; i++) {
        QE* const clump = reinterpret_cast<QE*>(program->clumpQEs + i * kClumpSize);
        clump->owner = clump->codeOwner = program;
        clump->index = kFirstClumpQE + i;
        clump->shortCount = 1;
    }
    return kErrNone;
}

// The start of the shared values of a program that is compiled for clones. Other programs have these fields in the
// header.
struct SharedHead {
    void* unitAccessCell;
    uint32_t unitAccessWanted;
    uint8_t isEntryAvailable;
};
// Null when the invariants start at the header itself, so that there is no separate shared part,
// or when entry 0 of the second table is too small for these fields. Callers then use the header's
// fields.
SharedHead* SharedHeadOf(const DSHeader* program) {
    const bool isShared = program->viInvariantDataSpacePtr != reinterpret_cast<const uint8_t*>(program);
    const DSTM& types = *program->typeMap;
    return isShared && types.SecondCount() && types.Get(DSTM::kSecondTable).type.DataSize() >= sizeof(SharedHead)
               ? reinterpret_cast<SharedHead*>(program->viInvariantDataSpacePtr)
               : nullptr;
}

// Makes the lock by which clones take turns at what they share: a record to wait for, or a plain number for
// subroutines, which never wait.
MgErr InitUnitAccess(DSHeader* program) {
    SharedHead* const head = SharedHeadOf(program);
    const bool isWanted = head ? head->unitAccessWanted : program->unitAccessWanted;
    // A clone takes over its master's cell and makes none, so the master has to be initialised
    // first. This test precedes the one for reentrancy, or each clone would get a lock of its own
    // and exclude nobody.
    if (DataSpace* const master = program->parallelOwner) {
        program->unitAccessCell = master->Header()->unitAccessCell;
    } else if (isWanted && program->vi->IsReentrant()) {
        program->unitAccessCell =
            program->isSubroutine ? std::calloc(1, sizeof(uint32_t)) : static_cast<void*>(NewUnitAccessRecord());
        if (!program->unitAccessCell) return kErrNoMemory;
    }
    // The shared head is written once, by the program that owns the invariants.
    if (!head || program->sharesInvariant) return kErrNone;
    head->unitAccessCell = program->unitAccessCell;
    head->isEntryAvailable = isWanted;
    return kErrNone;
}
// Clears the program's own pointer first, so that a second call finds nothing. A clone stops
// there, because its master owns the cell. isSubroutine must still have the value it had in
// InitUnitAccess, as it decides between free and the disposal of a record.
void DisposeUnitAccess(DSHeader* program) {
    void* const cell = std::exchange(program->unitAccessCell, nullptr);
    if (!cell || program->parallelOwner) return;
    if (SharedHead* const head = SharedHeadOf(program)) head->unitAccessCell = nullptr;
    if (program->isSubroutine)
        std::free(cell);
    else
        DisposeUnitAccessRecord(static_cast<UnitAccessRecord*>(cell));
}

// Items that compiled code finds through the header: a number, and the place of the item.
void InitCodeItems(DSHeader* program, uint32_t* info) {
    enum { kNumber = 3, kHasItem, kItem, kSecondNumber = 39, kSecondOffset, kSecondItem };
    const auto offsetOf = [program](uint32_t item) {
        // A negative index stands for no item. Size 0 and alignment 1 accept any item that exists,
        // whatever its type.
        return static_cast<int32_t>(item) < 0 ? 0 : DSItemOffset(program, item, 0, 1);
    };
    const uint32_t offset = info[kHasItem] ? offsetOf(info[kItem]) : 0;
    program->infoWord3 = offset ? info[kNumber] : 0;
    program->infoPtr4 = offset ? DSOffsetToPtr(program, static_cast<int32_t>(offset)) : nullptr;
    const uint32_t second = offsetOf(info[kSecondItem]);
    program->infoWord39 = info[kSecondNumber];
    program->infoOffset40 = static_cast<int32_t>(second);
    if (program->sharesInvariant) return;
    // This word is first a flag and afterwards the offset. A clone that reads it later still sees
    // non-zero if the item was found, and 0 if it was not, so both get the same result.
    if (info[kHasItem]) info[kHasItem] = offset;
    info[kSecondOffset] = second;
}

// The type index of the compiler's description: the first value, among the shared ones if there are any.
uint32_t CodeInfoItem(const DSTM& types) {
    // Entry 0 of a table is not counted as a value, so a second table needs two entries before the
    // description can be in it.
    return types.SecondCount() < 2 ? 1 : DSTM::kSecondTable | 1;
}

// The type indices of the tables in the compiler's description, which the engine checks once and then fills in. The
// last table lists the program's calls.
std::array<uint32_t, 6> CodeTables(const DSHeader* program, const uint32_t* info) {
    // Several lists share one table of items, so a single non-zero count is enough for that table
    // to be in use. Unused tables become kNoValue. The calls must stay at the end of the array,
    // because IsCodeTable leaves them out by shortening its search by one.
    constexpr uint32_t kListCounts[] = {18, 21, 23, 25, 28, 32}, kCalls = 34, kCallsItem = 36;
    const bool hasLists =
        std::any_of(std::begin(kListCounts), std::end(kListCounts), [&](uint32_t i) { return info[i]; });
    const auto item = [info](bool isUsed, uint32_t word) { return isUsed ? info[word] : DSTM::kNoValue; };
    return {CodeInfoItem(*program->typeMap), item(info[kControls], kControlTableItem),
            item(info[kClumps], kClumpItem), item(static_cast<int32_t>(info[kParameterTable]) > 0, kParameterTableItem),
            item(hasLists, kListsItem),      item(info[kCalls], kCallsItem)};
}
// Each table in use must have an index of its own, also different from that of the description.
// Otherwise filling in one table would overwrite another, or the very indices that were just
// checked. Unused tables may repeat, as they are all kNoValue.
bool TablesAreApart(const DSHeader* program, const uint32_t* info) {
    const auto tables = CodeTables(program, info);
    return std::all_of(tables.begin(), tables.end(), [&](uint32_t item) {
        return item == DSTM::kNoValue || std::count(tables.begin(), tables.end(), item) == 1;
    });
}

// The loop relies on GetFPDCOInfo giving null past the last control. viOptions and hasEntryValues
// must be up to date before this is asked.
bool NeedsPanelService(const DSHeader* program) {
    for (int32_t i = 0; const FPDCOInfo* const control = GetFPDCOInfo(program, i); i++)
        if (control->alwaysService) return true;
    return program->viOptions[0] || program->viOptions[1] || program->viOptions[2] || program->hasEntryValues;
}

bool IsAligned(const void* value, size_t alignment) {
    return reinterpret_cast<uintptr_t>(value) % alignment == 0;
}

}  // namespace

// The offset counts from the header, so 0 would be the header itself and can serve as the failure
// value. The range is checked before the value is looked up: with two entries in the second table,
// kSecondTable | 2 gives position 2 and fails. size has 64 bits so that callers can multiply a
// count of 32 bits without overflow.
uint32_t DSItemOffset(const DSHeader* program, uint32_t index, uint64_t size, size_t alignment) {
    DSTM* const types = program->typeMap;
    const uint32_t position = index & ~DSTM::kSecondTable;
    if (position >= (index & DSTM::kSecondTable ? types->SecondCount() : types->Count())) return 0;
    const void* const value = program->dataSpace->Value(index);
    if (!value || types->Get(index).type.DataSize() < size || !IsAligned(value, alignment)) return 0;
    return types->Offset(index);
}

// The order of the tests matters. A program with shared invariants is 0 as a subroutine and
// otherwise 2, even if its VI uses the clone pool. A reentrant VI with the pool is 4, also when it
// is a subroutine. What remains is 1 for subroutines and 3 for others; kinds that are not like a
// standard VI are 5.
uint8_t RunCategory(const DSHeader* program) {
    const VirtualInstrument& vi = *program->vi;
    if (!IsStandardLikeVI(vi.GetKind())) return 5;
    const bool isSubroutine = bool(vi.flags & viSubroutine);
    if (program->sharesInvariant) return isSubroutine ? 0 : 2;
    if (vi.IsReentrant() && vi.flags & viUsesClonePool) return 4;
    return isSubroutine ? 1 : 3;
}

bool IsCodeTable(const DSHeader* program, uint32_t index, bool withCalls) {
    const uint32_t* const info = GetDSCodeInfo(program);
    if (!info || index == DSTM::kNoValue) return false;
    // kNoValue was refused above because unused tables have that value here and would match. Index
    // 0 counts as a table too.
    const auto tables = CodeTables(program, info);
    return !index || std::find(tables.begin(), tables.end() - !withCalls, index) != tables.end() - !withCalls;
}

// The description is recognised by its exact size, 4 * 51 = 204 bytes; any other size gives null.
// A missing value passes the test for alignment and is returned as null as well.
uint32_t* GetDSCodeInfo(const DSHeader* program) {
    const DSTM* const types = program->typeMap;
    if (!types || (types->Count() < 2 && types->SecondCount() < 2)) return nullptr;
    const uint32_t index = CodeInfoItem(*types);
    if (types->Get(index).type.DataSize() != 4 * kDSCodeInfoWords) return nullptr;
    void* const value = program->dataSpace->Value(index);
    return IsAligned(value, alignof(uint32_t)) ? static_cast<uint32_t*>(value) : nullptr;
}

MgErr DSSetUpRunQueue(DSHeader* program) {
    const VirtualInstrument* const vi = program->vi;
    if (!vi) return kErrBadArg;
    const VITypes kind = vi->GetKind();
    if (kind == kClipboardVI || kind == kHierarchyVI || kind >= kVITypes) return kErrNone;
    const VISavedSettings& settings = vi->Settings();
    // Settings out of range are replaced, not reported: an unknown priority becomes 1, and an
    // execution system outside 0 to 5, such as 6, becomes -1. Both must be in place before
    // RunQIndexFor combines them.
    program->basePriority = program->priority =
        static_cast<uint8_t>(settings.priority <= kSubroutinePriority ? settings.priority : 1);
    program->execSystem =
        static_cast<int8_t>(settings.execSystem >= 0 && settings.execSystem <= 5 ? settings.execSystem : -1);
    program->dsExecSystemIndex = RunQIndexFor(program->priority, program->execSystem);
    if (!program->viInvariantDataSpacePtr) DbgMsg(kDPrintf) << "why Null viInvariantDataSpacePtr?";
    const auto init = CodeOperationOf<MgErr(DSHeader*)>(program, kInitCode);
    return init ? init(program) : MgErr{kErrNoMemory};
}

// A repeated call returns at once. isInitialised is set near the end, so a program that failed
// here doesn't count as initialised, and NormalVIDisposeProc will skip it; the failures after
// InitPanelTransfer therefore release its work here.
MgErr NormalVIInitProc(DSHeader* program) {
    if (program->isInitialised) return kErrNone;
    uint32_t* const info = GetDSCodeInfo(program);
    if (!program->vi || !info) return kErrBadArg;
    const VirtualInstrument& vi = *program->vi;
    if (!TablesAreApart(program, info)) return kErrBadArg;
    program->viKind = vi.GetKind();
    if (!program->calleeOfProxy) program->mayRunTopLevel = 1;
    program->hasEntryValues = info[kEntryValues] != 0;
    program->hasReturnedValues = info[kReturnedValues] != 0;
    program->isSubroutine = bool(vi.flags & viSubroutine);

    const uint32_t controls = info[kControls];
    const uint32_t tableItem = info[kControlTableItem];
    uint32_t table = 0;
    // A negative index means that there is no table, and nDCOs then stays 0 whatever the count
    // says.
    if (controls && static_cast<int32_t>(tableItem) >= 0) {
        const bool isShared = program->viInvariantDataSpacePtr != reinterpret_cast<uint8_t*>(program);
        table = DSItemOffset(program, tableItem, controls * uint64_t{sizeof(FPDCOInfo)}, alignof(FPDCOInfo));
        // The table must lie in the same part as the invariants: in the second table exactly when
        // the program has a separate shared part.
        if (!table || controls > INT32_MAX || isShared != bool(tableItem & DSTM::kSecondTable)) return kErrBadArg;
    }
    if (const MgErr err = InitClumps(program, info[kClumps], info[kClumpItem])) return err;
    program->nDCOs = table ? static_cast<int32_t>(controls) : 0;
    program->dcoTableOffset = static_cast<int32_t>(table);
    if (const MgErr err = InitPanelTransfer(program)) return err;
    MgErr err = InitControlLists(program, info);
    if (!err) err = InitParameters(program, info);
    if (!err) err = InitUnitAccess(program);
    if (err) {
        DisposePanelTransfer(program);
        return err;
    }
    if (!program->sharesInvariant) {  // for clones the master has done it
        info[kControlTable] = table;
        info[kClumpOffset] =
            program->nClumps ? static_cast<uint32_t>(program->clumpQEs - reinterpret_cast<uint8_t*>(program)) : 0;
    }
    InitCodeItems(program, info);
    // Has to come before ApplyVIOptions, which may set a bit in this field through
    // UpdatePanelService. That function also asks for the controls, the entry values and the
    // debugger's nodes, so it can run only after the steps above.
    program->panelRequests = 0;
    Debuggee::InitNodes(program, info);
    InitProfileSlots(program, info);
    ApplyVIOptions(program);
    program->isEntryAvailable = program->reserved740 = 1;
    program->runCategory = RunCategory(program);
    program->isInitialised = 1;
    // Observers are told while isInitialised is set, here as well as in NormalVIDisposeProc, so
    // they meet a complete program both times.
    TellObservers<&ExecutionObserver::OnDataSpaceInit>(program);
    return kErrNone;
}

// The old lock goes before InitUnitAccess replaces the pointer; if the VI is no longer reentrant,
// the pointer stays null. Clones copy their master's cell, so the master has to follow the change
// before they do.
MgErr FollowReentrancy(DSHeader* program) {
    if (!program->isInitialised) return kErrNone;  // the program will be initialised with the new state
    DisposeUnitAccess(program);
    program->runCategory = RunCategory(program);
    return InitUnitAccess(program);
}

void ApplyVIOptions(DSHeader* program) {
    enum : uint8_t { kShows = 0x1, kCloses = 0x2, kUpdates = 0x4 };  // the bits of DSHeader::callOptions
    const VirtualInstrument& vi = *program->vi;
    const uint64_t state = vi.GetInstrState();
    program->viOptions[0] = uint8_t((state & viLogsAtCompletion ? kLogsAtCompletion : 0) |
                                    (state & viPrintsAtCompletion ? kPrintsAtCompletion : 0));
    // Closing counts only together with opening: a VI that has just viClosesAfterCall gets neither
    // bit.
    const uint8_t shows = vi.flags & viShowsWhenCalled ? vi.flags & viClosesAfterCall ? kShows | kCloses : kShows : 0;
    program->viOptions[1] = uint8_t(shows | (vi.flags2 & vi2ShowsValuesFirst ? kUpdates : 0));
    program->viOptions[2] = bool(vi.flags & viSuspendOnCall);
    const bool frees = GetSetting("SelectiveDeallocation") &&
                       (vi.flags2 & vi2FreesAfterCalls || GetSetting("SelectiveDeallocation.EnableForAllVIs"));
    // Cleared first, so that switching the setting off takes effect when the options are applied
    // again. The main setting must be on; the VI's flag or the setting for all VIs then decides.
    program->recovery &= static_cast<uint8_t>(~kFreesLargeValues);
    if (frees) SetFreesLargeValues(program);
    // Comes last because it reads the viOptions set above.
    UpdatePanelService(program);
}

// Tells the program's threads, which read both fields, whether calls and their ends have to ask for more steps.
void UpdatePanelService(DSHeader* program) {
    constexpr uint8_t kAsksAtEnd = 1;
    // Atomic, since running threads may read the field meanwhile. The request below is added with
    // fetch_or, which keeps other requests and never withdraws one.
    std::atomic_ref(program->needsPanelService) = Debuggee::HasNodeTable(program) || NeedsPanelService(program);
    if (program->viOptions[0] || Debuggee::GetNodeByte(program, 1, NodeByte::kFlags))
        std::atomic_ref(program->panelRequests).fetch_or(kAsksAtEnd);
}

void NormalVIDisposeProc(DSHeader* program) {
    if (!program->isInitialised) return;
    TellObservers<&ExecutionObserver::OnDataSpaceDispose>(program);
    program->isInitialised = 0;
    DisposeUnitAccess(program);
    DisposePanelTransfer(program);
    Debuggee::DisposeNodes(program);
}

// Keeps kFreesLargeValues, sets bit 1 and drops the other bits of recovery. Other programs than
// subroutines also get the request bit that UpdatePanelService uses for the end of a run. A
// program without a VI is treated like them.
bool FlagAnxiousDeallocVarProc(DSHeader* program) {
    const bool isSubroutine = program->vi && program->vi->flags & viSubroutine;
    program->recovery = uint8_t((program->recovery & kFreesLargeValues) | 1);
    if (!isSubroutine) std::atomic_ref(program->panelRequests).fetch_or(1);
    return isSubroutine;
}

void VICodeFailure(const DSHeader* program, int32_t procedure) {
    DbgMsg(kDWarn) << "Failure in proc " << procedure << " of " << GetVIDisplayName(program->vi).c_str();
}

// Gives 0 when it declines to wait, which happens for a context that is not time critical or when
// the setting is off; without a context it always waits. 1 means that the time has come.
int32_t RealWait(const EContext* context, uint32_t dueMs, uint32_t nowMs, int32_t spins) {
    constexpr int32_t kTurnsOfTheClock = 2;  // sleeping may end late by so much
    if (context && (context->priority != kThTimeCritical || !GetHardWaitTimeCritical())) return 0;
    const int32_t left = MillisecCmp(dueMs, nowMs);
    if (left <= 0) return 1;
    if (!spins) {
        ThSleep(static_cast<uint32_t>(left));
        return 1;
    }
    // spins serves just as a flag. With 10 ms left this sleeps for 8 and polls the clock for the
    // rest, so a late wake-up doesn't delay the end; with 2 ms or less it only polls.
    if (left > kTurnsOfTheClock) ThSleep(static_cast<uint32_t>(left - kTurnsOfTheClock));
    while (MillisecCmp(dueMs, MilliSecs()) > 0) continue;
    return 1;
}
