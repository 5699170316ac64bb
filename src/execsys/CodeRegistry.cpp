#include "execsys/CodeRegistry.h"

#include <mutex>

#include "execsys/CPUFeatures.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Settings.h"
#include "typedesc/DSTM.h"

constexpr int32_t kFirstVariant = 4;  // the lowest processor level that has variants

static std::mutex gMutex;  // guards the one registry

static size_t SizeOf(const std::unique_ptr<CodeBlock>& code) {
    return code ? code->Size() : 0;
}

CodeRegistry& GetCodeRegistry() {
    static CodeRegistry& registry = *new CodeRegistry;
    return registry;
}

CodeRegistry::Entry::Entry() = default;
CodeRegistry::Entry::~Entry() = default;

bool CodeRegistry::AddRoutine(std::unique_ptr<CodeBlock>& code, int32_t cpuLevel) {
    const std::lock_guard hold(gMutex);
    const std::string signature(code->Name(0));
    if (signature.empty()) return false;
    const auto [found, isNew] = m_entries.try_emplace(signature);
    std::unique_ptr<CodeBlock>& place = cpuLevel == kForAll ? found->second.base : found->second.variants[cpuLevel];
    if (place) return false;
    if (found->second.types) code->SetTypes(found->second.types.get());
    place = std::move(code);
    if (isNew) found->second.usage = 1;
    for (uint32_t i = 1; i < place->CountNames(); i++)
        if (place->Name(i) != signature && AddUsageLocked(place->Name(i)))
            found->second.uses.emplace_back(place->Name(i));
    return true;
}

bool CodeRegistry::SetDSTM(std::string_view signature, std::unique_ptr<DSTM> types) {
    const std::lock_guard hold(gMutex);
    const auto found = m_entries.find(signature);
    if (found == m_entries.end()) return false;
    if (found->second.types) {
        DbgMsg(kDWarn) << "Reusable code DSTM already set!";
        return false;
    }
    Entry& entry = found->second;
    entry.types = std::move(types);
    if (entry.base) entry.base->SetTypes(entry.types.get());
    for (const auto& [level, variant] : entry.variants)
        if (variant) variant->SetTypes(entry.types.get());
    return true;
}

uint32_t CodeRegistry::AddUsage(std::string_view signature) {
    const std::lock_guard hold(gMutex);
    return AddUsageLocked(signature);
}
uint32_t CodeRegistry::AddUsageLocked(std::string_view signature) {
    const auto found = m_entries.find(signature);
    if (found == m_entries.end()) return 0;
    if (!found->second.usage) {
        m_unused.remove(found);
        m_unusedBytes -= SizeOf(found->second.base);
    }
    return ++found->second.usage;
}

uint32_t CodeRegistry::RemoveUsage(std::string_view signature) {
    const std::lock_guard hold(gMutex);
    const uint32_t left = RemoveUsageLocked(signature);
    Trim();
    return left;
}
uint32_t CodeRegistry::RemoveUsageLocked(std::string_view signature) {
    const auto found = m_entries.find(signature);
    if (found == m_entries.end()) return 0;
    if (!found->second.usage) {
        DbgMsg(kDPrintf) << " add/rem imbalance; usage already zero";
        return 0;
    }
    if (--found->second.usage) return found->second.usage;
    m_unused.push_back(found);
    m_unusedBytes += SizeOf(found->second.base);
    return 0;
}

void CodeRegistry::Trim() {
    const int32_t mostEntries = GetSetting("CodeRegistryMaxCacheEntries");
    const int32_t mostBytes = GetSetting("CodeRegistryMaxCacheMem");
    while (!m_unused.empty() && (static_cast<int64_t>(m_unused.size()) > mostEntries ||
                                 (mostBytes && static_cast<int64_t>(m_unusedBytes) > mostBytes)))
        DropOldest();
}
void CodeRegistry::DropOldest() {
    m_unusedBytes -= SizeOf(m_unused.front()->second.base);
    const auto dropped = m_entries.extract(m_unused.front());
    m_unused.pop_front();
    for (const std::string& used : dropped.mapped().uses) RemoveUsageLocked(used);
}

void CodeRegistry::ReleaseCodeBlockUsages(const CodeBlock& code) {
    for (uint32_t i = 1; i < code.CountNames(); i++) RemoveUsage(code.Name(i));
}

const CodeBlock* CodeRegistry::GetCode(std::string_view signature) const {
    const std::lock_guard hold(gMutex);
    const auto found = m_entries.find(signature);
    if (found == m_entries.end()) return nullptr;
    for (int32_t level = HostCpuExt(); level >= kFirstVariant; level--)
        if (const auto variant = found->second.variants.find(level); variant != found->second.variants.end())
            return variant->second.get();
    return found->second.base.get();
}

void CodeRegistry::Reset() {
    const std::lock_guard hold(gMutex);
    while (!m_unused.empty()) DropOldest();
    std::erase_if(m_entries, [](const auto& entry) {
        if (entry.second.usage)
            DbgMsg(kDWarnInternal) << "CodeRegistry: codeBlock " << static_cast<const void*>(entry.second.base.get())
                                   << " still used at reset, sig: " << entry.first.c_str();
        return !entry.second.usage;
    });
}
