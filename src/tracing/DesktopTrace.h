// The trace of what programs do, which an external tool fetches from time to time. Each traced application context has
// a state: which kinds of records it wants, the records, and the meanings of their numbers. To write a record, call
// RaiseTraceEvent: see tracing/TracingEnvoy.h.
#pragma once
#include <atomic>
#include <string>
#include <string_view>

#include "qxrt/ErrorClusters.h"

class QXContext;
struct DSHeader;
struct QE;

extern std::atomic<uint32_t> gVITracingEnabled;  // number of traced contexts, plus 1 if the event log is on

namespace KWT {

// Numbers of the records. Those without a name here are for queues and notifiers.
enum TraceKind : uint32_t {
    kUserString = 1,
    kFirstQueueKind = 2,
    kLastQueueKind = 24,
    kVIRunBegin = 25,
    kVIRunEnd = 26,
    kSubVICall = 27,  // also for the return from the call
    kVIExit = 28,
    kElementStops = 29,
    kElementStarts = 31,
    kEventOccurred = 33,
    kEventFetched = 34,
    kEventHandled = 35,
    kErrorIO = 36,
    kLeak = 37,
    kAllocated = 38,  // the next two are for new sizes and disposal
    kUserEventCreated = 41,
    kEventsRegistered = 42,
    kEventsUnregistered = 43,
    kUserEventPosted = 44,
    kUserEventDestroyed = 45,
    kFirstNodeKind = 46,
    kKinds = 49,
};

struct TraceOptions {  // the layout of GetTraceOptionsTDR
    uint8_t eventStructures = 1, showsTimeouts = 0, queues = 1, userStrings = 1, execution = 1, lowLevel = 1, leaks = 1,
            errors = 1, memory = 1;
    uint32_t memoryThreshold = 0;  // allocations up to this size aren't recorded
};

// These functions are for the UI thread.
// kErrNotSupported: not allowed; 0 also if it is traced.
MgErr Enable(uint64_t context, const TraceOptions& options = {});
void Disable(uint64_t context);                                    // drops the records
void DestroyState(uint64_t context);                               // call it when the context is disposed of
// Answers all that is new since the last call, as an array of the type GetTraceMasterClusterArrayTDR. It reuses the
// elements of the old array.
MgErr GetTraces(UHandle* traces);
MgErr SetVILibFilter(uint64_t context, bool on);                 // these two: kErrBadArg if it was never traced
MgErr SetErrorIOKind1(uint64_t context, bool on, bool* before);  // also errors that a program handles

QXContext* FindContext(const std::string& name);  // name: as in GetTraces, or without the system's

bool IsEnabled(uint64_t context);                                    // this and the functions below: any thread
void SetString(uint64_t context, LStrHandle name, uint32_t object);  // null: the object has been disposed of
// Call it for programs that are loaded while their context is traced.
void AddDSToLegend(DSHeader* program);
void AssignCallChainID(DSHeader* program);

// These functions write records. They do nothing if the program's context isn't traced, or doesn't want this kind.
void Trace_DSEvent(DSHeader* program, uint32_t kind, uint32_t node);
void Trace_QEEvent(QE* element, uint32_t kind, uint32_t node);
void TraceQueueNotifier(QE* element, uint32_t kind, uint32_t object, uint32_t node, uint32_t outcome,
                        const uint32_t* status);  // status: four words, or null
struct TracedEvent {
    uint32_t type, uid, refnum;  // as in EventD; type 0: no event came in time
};
void Trace_EvtStructEvent(DSHeader* program, uint32_t kind, const TracedEvent* event);
void Trace_MemoryEvent(DSHeader* program, uint32_t kind, MgErr err, size_t size, size_t before);
void Trace_UserEventEvent(DSHeader* program, uint32_t kind, uint32_t refnum, uint32_t node);
void Trace_ErrorIO(uint32_t errorKind, DSHeader* program, const ErrorCluster* error, uint32_t node);
void Trace_CleanupProcLeak(DSHeader* program, uint32_t leakKind, uint32_t argument);
void Trace_DSUserStringPtrLen(DSHeader* program, uint32_t first, uint32_t second, const void* text, uint32_t size);
void DAzavTrace(DSHeader* program, uint32_t kind, std::string_view text, uint32_t value);

}  // namespace KWT
