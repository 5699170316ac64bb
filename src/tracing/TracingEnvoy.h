// Receives events of running programs, and passes them to the desktop trace and to all enabled tracers:
//
//     RaiseTraceEvent(KWT::Trace_UserEventEvent, &QXTracer::TraceUserEvent, program, kind, refnum, node);
//
// Mostly nothing is traced; then an event costs one look at a word that hardly ever changes.
#pragma once
#include <map>
#include <shared_mutex>

#include "tracing/QXTracer.h"

extern std::atomic<uint32_t> gTraceListeners;  // number of enabled tracers, plus gVITracingEnabled
inline bool IsTracing() {
    return __builtin_expect(gTraceListeners.load(std::memory_order_relaxed) != 0, 0);
}

// While it lives, memory events of this thread aren't traced, since tracing itself causes them.
class TraceWork {
public:
    TraceWork() { s_depth++; }
    ~TraceWork() { s_depth--; }
    TraceWork(const TraceWork&) = delete;
    TraceWork& operator=(const TraceWork&) = delete;
    static bool IsUnderWay() { return s_depth != 0; }

private:
    static thread_local uint32_t s_depth;
};

class QXTracingEnvoy {
public:
    static QXTracingEnvoy& Instance();
    void Register(QXTracer* tracer);
    void Enable(QXTracer* tracer);
    void Disable(QXTracer* tracer);
    void Shutdown();  // later events reach no tracer
    int32_t EnabledCount() const { return m_enabledCount.load(std::memory_order_relaxed); }
    void UpdateMemoryHook();  // call it after the number of listeners has changed

    template <class... Parameters, class... Arguments>
    [[gnu::cold]] void Deliver(void (QXTracer::*event)(Parameters...), Arguments... arguments) {
        if (!EnabledCount()) return;
        const TraceWork work;
        const std::shared_lock lock(m_mutex);
        for (const auto& [tracer, isEnabled] : m_tracers)
            if (isEnabled) (tracer->*event)(arguments...);
    }

private:
    QXTracingEnvoy() = default;
    std::shared_mutex m_mutex;  // tracers take their mutexes first
    std::map<QXTracer*, bool> m_tracers;
    std::atomic<int32_t> m_enabledCount{0};
};

// Whether the envoy's tracer writes the desktop trace; if not, execution events write it directly.
bool EnvoyWritesDesktopTrace();
void ChangeTracedContexts(int32_t change);  // change: of the number of traced contexts
void SetTraceToolOn(bool on);               // see tracing/TraceTool.h
bool IsTraceToolOn();

template <class Write, class... Parameters, class... Arguments>
inline void RaiseTraceEvent(Write write, void (QXTracer::*event)(Parameters...), Arguments... arguments) {
    if (!IsTracing()) return;
    if (gVITracingEnabled && !EnvoyWritesDesktopTrace()) write(arguments...);
    QXTracingEnvoy::Instance().Deliver(event, arguments...);
}
