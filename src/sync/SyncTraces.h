// Reports operations of queues and notifiers to the traces of programs; see tracing/TracingEnvoy.h.
#pragma once
#include "qxrt/Synchronization.h"
#include "tracing/TracingEnvoy.h"

enum class SyncOutcome : uint32_t {
    kCreated = 1,
    kExisting = 2,
    kNotFound = 3,
    kReleased = 4,
    kDestroyed = 5,
    kDone = 6,
    kWaits = 7,
    kReadEnded = 8,  // the time is over, or the refnum was released; the next one means the same
    kWriteEnded = 9,
    kOverflowed = 10,
    kWokenWithData = 11,
    kWokenByFlush = 12,
    kStatus = 13,
    kFlushed = 14,
    kWokenByRoom = 15,
};
// Operations for which queues and notifiers have different kinds of records.
struct SyncTraceKind {
    uint32_t ofQueue, ofNotifier;
};
constexpr SyncTraceKind kTraceObtain{2, 14}, kTraceRelease{3, 15}, kTraceFlush{9, 20}, kTraceStatus{10, 19};
constexpr uint32_t kTraceLossyEnqueue = 6, kTraceSend = 16;

enum SyncPrimitive : uint32_t {  // values of RelaunchData::primitive
    kNotifierWaitNode = 9105,
    kNotifierWaitManyNode = 9106,
    kEnqueueNode = 9111,
    kDequeueNode = 9112,
    kPreviewNode = 9113,
    kOtherEnqueueNode = 9129,
    kOtherWaitManyNode = 9132,
};
constexpr uint32_t TraceKindOfWrite(const RelaunchData& record) {
    return record.primitive == kEnqueueNode ? 4 : 5;
}
constexpr uint32_t TraceKindOfRead(const RelaunchData& record, bool isNotifier) {
    if (isNotifier) return record.primitive == kNotifierWaitNode ? 17 : 18;
    return record.primitive == kDequeueNode ? 8 : 7;
}
constexpr uint32_t TraceKindOfWaitMany(const RelaunchData& record) {
    return record.primitive == kNotifierWaitManyNode ? 22 : 23;
}

// Call it before the clump can continue elsewhere. status: four words, or null.
inline void TraceSync(QE* clump, uint32_t kind, uint32_t refnum, uint32_t nodeId, SyncOutcome outcome,
                      const uint32_t* status = nullptr) {
    RaiseTraceEvent(KWT::TraceQueueNotifier, &QXTracer::TraceQueueNotifier, clump, kind, refnum, nodeId,
                    static_cast<uint32_t>(outcome), status);
}
