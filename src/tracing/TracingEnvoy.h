// Where events of running programs come in, and from where they go to the desktop trace and to all enabled tracers:
//
//     RaiseTraceEvent(KWT::Trace_UserEventEvent, &QXTracer::TraceUserEvent, program, kind, refnum, node);
//
// Mostly nobody listens; that costs one look at a word that hardly ever changes.
#pragma once
#include <map>
#include <shared_mutex>

#include "tracing/QXTracer.h"

extern std::atomic<uint32_t> gTraceListeners;  // enabled tracers, and gVITracingEnabled
inline bool IsTracing() {
    return __builtin_expect(gTraceListeners.load(std::memory_order_relaxed) != 0, 0);
}

// Of what a thread does while this lives no memory events are told: it would be what tracing itself does.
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
    void Shutdown();  // late events find nobody any more
    int32_t EnabledCount() const { return m_enabledCount.load(std::memory_order_relaxed); }
    void UpdateMemoryHook();  // after the number of listeners has changed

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
    std::shared_mutex m_mutex;  // taken after the mutexes of tracers
    std::map<QXTracer*, bool> m_tracers;
    std::atomic<int32_t> m_enabledCount{0};
};

// What execution events come to without the envoy; one of the two writes the desktop trace.
bool EnvoyWritesDesktopTrace();
void ChangeTracedContexts(int32_t change);  // how many are traced
void SetTraceToolOn(bool on);               // see tracing/TraceTool.h
bool IsTraceToolOn();

template <class Write, class... Parameters, class... Arguments>
inline void RaiseTraceEvent(Write write, void (QXTracer::*event)(Parameters...), Arguments... arguments) {
    if (!IsTracing()) return;
    if (gVITracingEnabled && !EnvoyWritesDesktopTrace()) write(arguments...);
    QXTracingEnvoy::Instance().Deliver(event, arguments...);
}
