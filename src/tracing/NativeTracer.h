// Passes events of running programs to a tracing facility of the system, for chosen kinds of events and application
// contexts. This system has no such facility: the choice is only stored, and the envoy never enables this tracer.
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
    // Reads a choice such as {"VIEvents": true, "MemoryEvents": false}; kinds that aren't named stay as they are.
    // Errors, which change nothing: kErrNotSupported: the context must not be traced; kErrJSONBadTopLevelType: the text
    // is no object; kErrJSONDamaged: it is no JSON, or has other values than true and false.
    MgErr ConfigureFromJSON(uint64_t context, const std::string& text);

private:
    QXNativeEventTracer() : QXTracer("QXNativeEventTracer") {}
    std::mutex m_mutex;
    std::map<std::pair<TraceCategory, uint64_t>, bool> m_enabled;  // guarded by m_mutex
    std::atomic<bool> m_tracesAll{false};
};
