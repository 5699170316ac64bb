// The trace of what programs do, which a tool outside fetches from time to time. Each application context that is
// traced has a state of its own: which kinds of records it wants, the records, and what their numbers stand for.
//
// Who has something to tell calls RaiseTraceEvent: see tracing/TracingEnvoy.h.
#pragma once
#include <atomic>
#include <string>
#include <string_view>

#include "qxrt/ErrorClusters.h"

class QXContext;
struct DSHeader;
struct QE;

extern std::atomic<uint32_t> gVITracingEnabled;  // the contexts that are traced, and the event log if it is on

namespace KWT {

// Numbers of the records. What is not named here belongs to queues and notifiers.
enum TraceKind : uint32_t {
    kUserString = 1,
    kFirstQueueKind = 2,
    kLastQueueKind = 24,
    kVIRunBegin = 25,
    kVIRunEnd = 26,
    kSubVICall = 27,  // and its return
    kVIExit = 28,
    kElementStops = 29,
    kElementStarts = 31,
    kEventOccurred = 33,
    kEventFetched = 34,
    kEventHandled = 35,
    kErrorIO = 36,
    kLeak = 37,
    kAllocated = 38,  // and 39 resized, 40 freed
    kUserEventCreated = 41,
    kEventsRegistered = 42,
    kEventsUnregistered = 43,
    kUserEventPosted = 44,
    kUserEventDestroyed = 45,
    kFirstNodeKind = 46,
    kKinds = 49,
};

struct TraceOptions {  // as GetTraceOptionsTDR has them
    uint8_t eventStructures = 1, showsTimeouts = 0, queues = 1, userStrings = 1, execution = 1, lowLevel = 1, leaks = 1,
            errors = 1, memory = 1;
    uint32_t memoryThreshold = 0;  // allocations up to it are not told
};

// These on the UI thread.
MgErr Enable(uint64_t context, const TraceOptions& options = {});  // 53: nobody may trace it; 0 also when it is traced
void Disable(uint64_t context);                                    // what was recorded goes
void DestroyState(uint64_t context);                               // which goes itself
// All that is new since the last call, as an array that GetTraceMasterClusterArrayTDR describes. The elements of the
// old one are used again.
MgErr GetTraces(UHandle* traces);
MgErr SetVILibFilter(uint64_t context, bool on);                 // 1, like the next, when it has never been traced
MgErr SetErrorIOKind1(uint64_t context, bool on, bool* before);  // errors that a program handles itself

QXContext* FindContext(const std::string& name);  // as GetTraces names them, or without the system

bool IsEnabled(uint64_t context);                                    // any thread, as all that follows
void SetString(uint64_t context, LStrHandle name, uint32_t object);  // null: the object has gone
void AddDSToLegend(DSHeader* program);                               // it came into memory while its context is traced
void AssignCallChainID(DSHeader* program);

// The records. Nothing is written when the context of the program is not traced, or not for this kind.
void Trace_DSEvent(DSHeader* program, uint32_t kind, uint32_t node);
void Trace_QEEvent(QE* element, uint32_t kind, uint32_t node);
void TraceQueueNotifier(QE* element, uint32_t kind, uint32_t object, uint32_t node, uint32_t outcome,
                        const uint32_t* status);  // four words or null
struct TracedEvent {
    uint32_t type, uid, refnum;  // as EventD has them; type 0: none came in time
};
void Trace_EvtStructEvent(DSHeader* program, uint32_t kind, const TracedEvent* event);
void Trace_MemoryEvent(DSHeader* program, uint32_t kind, MgErr err, size_t size, size_t before);
void Trace_UserEventEvent(DSHeader* program, uint32_t kind, uint32_t refnum, uint32_t node);
void Trace_ErrorIO(uint32_t errorKind, DSHeader* program, const ErrorCluster* error, uint32_t node);
void Trace_CleanupProcLeak(DSHeader* program, uint32_t leakKind, uint32_t argument);
void Trace_DSUserStringPtrLen(DSHeader* program, uint32_t first, uint32_t second, const void* text, uint32_t size);
void DAzavTrace(DSHeader* program, uint32_t kind, std::string_view text, uint32_t value);

}  // namespace KWT
