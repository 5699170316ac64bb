/*
 * Keeps a table of switches, one for each pair of category and context, and answers from it
 * whether a kind of event is to be traced. ConfigureFromJSON turns a JSON object into calls of
 * EnableCategory, IsCategoryEnabled reads the result, and the mutex guards the table between them.
 * When m_tracesAll is set, the table isn't consulted.
 */
#include "tracing/NativeTracer.h"

#include <vector>

#include "context/ContextConfig.h"
#include "dataformats/JSONTree.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Errors.h"

QXNativeEventTracer& QXNativeEventTracer::Instance() {
    static auto& tracer = *new QXNativeEventTracer;
    return tracer;
}

bool QXNativeEventTracer::IsCategoryEnabled(TraceCategory category, uint64_t context) {
    if (m_tracesAll) return true;
    if (!context) return false;
    const std::lock_guard lock(m_mutex);
    // A pair without an entry counts as off, and asking for it doesn't add one.
    const auto found = m_enabled.find({category, context});
    return found != m_enabled.end() && found->second;
}

void QXNativeEventTracer::EnableCategory(TraceCategory category, uint64_t context, bool on) {
    if (!context) {
        DbgMsg(kDWarnInternal) << "QXNativeEventTracer::Enable: qxContext is NULL!";
        return;
    }
    const std::lock_guard lock(m_mutex);
    m_enabled[{category, context}] = on;
}

void QXNativeEventTracer::Shutdown() {
    const std::lock_guard lock(m_mutex);
    m_enabled.clear();
}

MgErr QXNativeEventTracer::ConfigureFromJSON(uint64_t context, const std::string& text) {
    static constexpr std::pair<const char*, TraceCategory> kMembers[] = {
        {"VIEvents", TraceCategory::kVIs},
        {"QEEvents", TraceCategory::kElements},
        {"QueueNotifierEvents", TraceCategory::kQueues},
        {"EvtStructEvents", TraceCategory::kEventStructures},
        {"MemoryEvents", TraceCategory::kMemory},
        {"UserEvents", TraceCategory::kUserEvents},
        {"DAzavEvents", TraceCategory::kNodes},
        {"ErrorIOEvents", TraceCategory::kErrors},
        {"CleanupProcLeakEvents", TraceCategory::kLeaks},
    };
    if (!ContextSupportsTracing(context)) return kErrNotSupported;
    return TryMgErr([&]() -> MgErr {
        JSONTree tree;
        if (!tree.Parse(text)) return kErrJSONDamaged;
        if (tree.Root()->kind != JSONNode::kObject) return kErrJSONBadTopLevelType;
        // The switches are gathered first, so that a bad member changes nothing: {"VIEvents":
        // true, "MemoryEvents": 1} answers kErrJSONDamaged and leaves VIEvents as it was.
        std::vector<std::pair<TraceCategory, bool>> wanted;
        for (const auto& [name, category] : kMembers) {
            const JSONNode* const member = tree.Member(*tree.Root(), name);
            // A category that the text leaves out keeps its present setting; it isn't turned off.
            if (!member) continue;
            if (member->kind != JSONNode::kTrue && member->kind != JSONNode::kFalse) return kErrJSONDamaged;
            wanted.emplace_back(category, member->kind == JSONNode::kTrue);
        }
        // EnableCategory locks for one switch at a time, so another thread may meet a partly
        // changed set.
        for (const auto& [category, on] : wanted) EnableCategory(category, context, on);
        return kErrNone;
    });
}
