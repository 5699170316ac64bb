/*
 * Connects running programs with the tracers that want their events. A tracer registers itself
 * when it is constructed; the first one enabled attaches an observer to the execution system, and
 * the last one disabled detaches it. The observer hands execution events to Deliver, which calls
 * the enabled tracers, while memory events come through a hook that is installed only while there
 * are listeners. Changes take the envoy's mutex exclusively and delivery takes it shared, so a
 * tracer must not enable or disable tracers from inside an event.
 */
#include "tracing/TracingEnvoy.h"

#include <mutex>
#include <utility>

#include "execsys/ExecObservers.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "tracing/TraceObserver.h"

// Looked at for each event, so it starts a cache line and isn't slowed by writes to whatever
// stands before it.
alignas(64) std::atomic<uint32_t> gTraceListeners{0};
// A depth and not a flag, since TraceWork objects nest: when an inner one ends, 2 becomes 1 and
// the thread's memory events stay untraced.
thread_local uint32_t TraceWork::s_depth = 0;

// Classes derived from it aren't constructed yet at this point. That works because Register enters
// the tracer as disabled, so Deliver passes over it until Enable.
QXTracer::QXTracer(std::string name) : m_name(std::move(name)) {
    QXTracingEnvoy::Instance().Register(this);
}

namespace {

// Passes events of execution to the envoy while a tracer is enabled.
class QXTracingEnvoyObserver final : public ExecutionObserver {
public:
    static QXTracingEnvoyObserver& Instance() {
        static auto& observer = *new QXTracingEnvoyObserver;
        return observer;
    }
    // The envoy calls this and Detach with its mutex held, so they can't interleave. The flag is
    // set only if AddObserver succeeded.
    MgErr Attach() {
        if (m_isAttached) {
            DbgMsg(kDPrintf)
                << "QXTracingEnvoyObserver::Attach: Attaching QXTracingEnvoyObserver while already attached ";
            return kErrNone;
        }
        const MgErr err = ExecObserverDispatcher::Instance().AddObserver(this);
        DbgMsg(kDPrintf)
            << "QXTracingEnvoyObserver::Attach: Attaching observer (QXTracingEnvoyObserver) to exec. err = " << err;
        m_isAttached = !err;
        return err;
    }
    MgErr Detach() {
        // Cleared before the observer is removed, so a SyncronizeState that comes meanwhile
        // already takes the bit out of its context.
        if (!m_isAttached.exchange(false)) {
            DbgMsg(kDPrintf)
                << "QXTracingEnvoyObserver::Attach: Detaching QXTracingEnvoyObserver while already detached";
            return kErrBadArg;
        }
        const MgErr err = ExecObserverDispatcher::Instance().RemoveObserver(this);
        DbgMsg(kDPrintf)
            << "QXTracingEnvoyObserver::Attach: Detaching observer (QXTracingEnvoyObserver) from exec. err = " << err;
        return err;
    }

private:
    // Two packs, so that arguments may differ in type from the event's parameters and are
    // converted in the call.
    template <class... Parameters, class... Arguments>
    void Tell(void (QXTracer::*event)(Parameters...), Arguments... arguments) {
        QXTracingEnvoy::Instance().Deliver(event, arguments...);
    }
    // Once detached, clears the envoy's bit whatever the extent. While attached, sets it for
    // kSyncronizeAll only and otherwise leaves the context as it was.
    void SyncronizeState(SyncronizeExtent extent, EContext* context) override {
        if (!m_isAttached)
            context->observed &= ~uint32_t{kObservedByEnvoy};
        else if (extent == kSyncronizeAll)
            context->observed |= kObservedByEnvoy;
    }
    void OnQueueElementStart(EContext* context, QE* element) override {
        Tell(&QXTracer::TraceQEStart, context, element);
    }
    void OnQueueElementStop(EContext* context, QE* element) override { Tell(&QXTracer::TraceQEStop, context, element); }
    void OnQueueElementContinue(EContext* context, QE* element) override {
        Tell(&QXTracer::TraceQEContinue, context, element);
    }
    void OnQueueElementRequeue(QE* element) override { Tell(&QXTracer::TraceQERequeue, element); }
    void OnClumpScheduled(QE* clump, QE* by, uint32_t inputsLeft) override {
        Tell(&QXTracer::TraceClumpScheduled, clump, by, inputsLeft);
    }
    void OnVIRunBegin(QE* element, DSHeader* program) override {
        Tell(&QXTracer::TraceVIRunBegin, element->context, program);
    }
    void OnVIRunEnd(QE* element, DSHeader* program) override {
        Tell(&QXTracer::TraceVIRunEnd, element->context, program);
    }
    void OnSubVICall(EContext* context, QE* caller, QE* callee, uint32_t node) override {
        Tell(&QXTracer::TraceSubVICall, context, caller, callee, node);
    }
    void OnVIExit(EContext* context, DSHeader* callee, uint32_t node) override {
        Tell(&QXTracer::TraceVIExit, context, callee, node);
    }
    void OnSubVIReturn(EContext* context, QE* callee, uint32_t node, QE* starts) override {
        Tell(&QXTracer::TraceSubVIReturn, context, callee, node, starts);
    }
    void OnDataSpaceInit(DSHeader* program) override { Tell(&QXTracer::TraceDataSpaceInit, program); }
    void OnDataSpaceDispose(DSHeader* program) override { Tell(&QXTracer::TraceDataSpaceDispose, program); }
    void OnErrorIO(uint32_t kind, DSHeader* program, const ErrorCluster* error, uint32_t node) override {
        Tell(&QXTracer::TraceErrorIO, kind, program, error, node);
    }

    // Atomic, since SyncronizeState reads it without the envoy's mutex.
    std::atomic<bool> m_isAttached{false};
};

// Called by the memory manager for each allocation, resizing and disposal of a handle.
void MemoryEventHook(int32_t operation, MgErr err, UHandle, size_t size, size_t before) {
    // Otherwise an allocation made while tracing an event would raise another event, and so on
    // without end.
    if (TraceWork::IsUnderWay()) return;
    DSHeader* const program = GetObservedDataSpace();
    if (!program) return;
    if (operation < 0 || operation > 2) {
        DbgMsg(kDWarnInternal) << "Undefined memory event type " << operation << ". Should be 0, 1 or 2.";
        return;
    }
    RaiseTraceEvent(KWT::Trace_MemoryEvent, &QXTracer::TraceMemory, program,
                    KWT::kAllocated + static_cast<uint32_t>(operation), err, size, before);
}

}  // namespace

QXTracingEnvoy& QXTracingEnvoy::Instance() {
    static auto& envoy = *new QXTracingEnvoy;
    return envoy;
}

void QXTracingEnvoy::UpdateMemoryHook() {
    // A mutex of its own, as callers needn't hold the envoy's. The count is read under it, so the
    // last caller decides by the newest value: from 1 listener to 2 nothing changes, from 1 to 0
    // the hook is removed.
    static std::mutex mutex;
    const std::lock_guard lock(mutex);
    const bool isWanted = gTraceListeners != 0;
    static bool isInstalled = false;  // must not remove hooks of others while nothing is traced
    if (std::exchange(isInstalled, isWanted) != isWanted) SetAllocationTraceHook(isWanted ? MemoryEventHook : nullptr);
}

void QXTracingEnvoy::Register(QXTracer* tracer) {
    const TraceWork work;
    const std::unique_lock lock(m_mutex);
    m_tracers.emplace(tracer, false);
}

void QXTracingEnvoy::Enable(QXTracer* tracer) {
    const TraceWork work;
    const std::unique_lock lock(m_mutex);
    // Asking twice counts once. The brackets also enter a tracer that isn't in the map, such as
    // one that Shutdown took out.
    if (std::exchange(m_tracers[tracer], true)) return;
    if (!m_enabledCount++) QXTracingEnvoyObserver::Instance().Attach();
    gTraceListeners++;
    UpdateMemoryHook();
}

void QXTracingEnvoy::Disable(QXTracer* tracer) {
    const TraceWork work;
    const std::unique_lock lock(m_mutex);
    const auto found = m_tracers.find(tracer);
    // An unknown or disabled tracer must not lower the counts. The exclusive lock has waited for
    // deliveries under way, so none is still inside the tracer when this returns.
    if (found == m_tracers.end() || !std::exchange(found->second, false)) return;
    if (!--m_enabledCount) QXTracingEnvoyObserver::Instance().Detach();
    gTraceListeners--;
    UpdateMemoryHook();
}

void QXTracingEnvoy::Shutdown() {
    const TraceWork work;
    std::map<QXTracer*, bool> all;
    {
        const std::unique_lock lock(m_mutex);
        if (m_enabledCount) QXTracingEnvoyObserver::Instance().Detach();
        // Takes away only the envoy's share: with 3 tracers enabled and 4 listeners, 1 is left and
        // the memory hook stays.
        gTraceListeners -= static_cast<uint32_t>(m_enabledCount.exchange(0));
        UpdateMemoryHook();
        all.swap(m_tracers);
    }
    // Done without the lock, because tracers take their own mutexes before the envoy's. One that
    // calls Disable here is no longer in the map, so nothing is counted twice.
    for (const auto& [tracer, isEnabled] : all) tracer->Shutdown();
}
