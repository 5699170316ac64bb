// Events of running programs for a tracing facility of the system, by the kinds of events and the application contexts
// that somebody wants. This system has none that listens: the choice is kept, and the envoy never enables this tracer.
#pragma once
#include <map>
#include <mutex>
#include <utility>

#include "tracing/QXTracer.h"

class QXNativeEventTracer final : public QXTracer {
public:
    static QXNativeEventTracer& Instance();
    bool IsCategoryEnabled(TraceCategory category, uint64_t context) override;
    void EnableCategory(TraceCategory category, uint64_t context, bool on) override;
    void Shutdown() override;
    void SetTraceAll(bool on) { m_tracesAll = on; }
    bool GetTraceAll() const { return m_tracesAll; }
    // {"VIEvents": true, "MemoryEvents": false}; what is not named stays. 53: nobody may trace the context; -375001: no
    // object; -375003: no JSON, or something else than true and false. Then nothing has changed.
    MgErr ConfigureFromJSON(uint64_t context, const std::string& text);

private:
    QXNativeEventTracer() : QXTracer("QXNativeEventTracer") {}
    std::mutex m_mutex;
    std::map<std::pair<TraceCategory, uint64_t>, bool> m_enabled;  // guarded by it
    std::atomic<bool> m_tracesAll{false};
};
