/*
 * Leads each question about names to the provider registered for its context and class. The
 * functions at the end call ProviderOf, which looks in the table through Find and makes a provider
 * if there is none, then pass the question on. The table owns one reference to each provider and a
 * caller gets another for the length of its call, so Remove or a replacement can't destroy a
 * provider that is being asked. The mutex covers only the table, since providers may call back
 * into the service.
 */
#include "IO/TagService.h"

#include <utility>

#include "IO/Above.h"
#include "IO/TagCompatibility.h"
#include "IO/TagDrivers.h"
#include "context/QXContext.h"
#include "mgcore/DebugStream.h"

TargetTagService::~TargetTagService() {
    for (const auto& [key, provider] : m_providers) provider->Release();
}

TargetTagService::Provider TargetTagService::Find(uint64_t context, const std::string& tagClass, bool create) {
    // Adds the reference that the returned pointer gives back when it goes.
    const auto hold = [](NameProvider* provider) {
        if (provider) provider->AddRef();
        return Provider(provider);
    };
    {
        const std::lock_guard guard(m_mutex);
        const auto found = m_providers.find({context, tagClass});
        // The reference is added while the mutex is held. Otherwise Remove on another thread could
        // release the provider in between.
        if (found != m_providers.end()) return hold(found->second);
    }
    // An empty class is never given a provider here, though one registered under that name would
    // be found above.
    if (!create || tagClass.empty()) return nullptr;
    NameProvider* provider = nullptr;
    if (tagClass == "MachineAlias")  // programs ask for this class alone on threads of their own
        provider = GetMachineAliasNameProvider(context);
    else if (auto* const drivers = TagDriverNameProvider::Instance(); drivers->Knows(context, tagClass))
        provider = drivers;
    else if (IsCompatibilityTagClass(tagClass))
        provider = TagCompatibilityNameProvider::Instance();
    // Without replace, so a provider that was registered since the lookup stays in the table.
    if (provider) Register(context, tagClass, provider, false);
    return hold(provider);
}

void TargetTagService::Register(uint64_t context, const std::string& tagClass, NameProvider* provider, bool replace) {
    provider->AddRef();
    // Ends as the provider whose reference is surplus: the new one when an existing entry stays,
    // or the old one after the swap. Registering the same provider again adds one reference and
    // releases one.
    NameProvider* dropped = provider;
    {
        const std::lock_guard hold(m_mutex);
        const auto [entry, isNew] = m_providers.try_emplace({context, tagClass}, provider);
        if (isNew) return;
        if (replace) std::swap(entry->second, dropped);
    }
    // Outside the mutex, because the last Release may run code of the provider.
    dropped->Release();
}

// Takes out one entry at a time, so that the provider is called without the mutex and may change
// the table. The empty string sorts first, so lower_bound finds the context's first class: with
// "A" and "B" it removes A, then B, and the third round returns.
void TargetTagService::Remove(uint64_t context) {
    for (;;) {
        std::string tagClass;
        NameProvider* provider = nullptr;
        {
            const std::lock_guard hold(m_mutex);
            const auto entry = m_providers.lower_bound({context, ""});
            if (entry == m_providers.end() || entry->first.first != context) return;
            tagClass = entry->first.second;
            provider = entry->second;
            m_providers.erase(entry);
        }
        provider->ReleasingAppRef({context, tagClass});
        provider->Release();
    }
}

// The service for programs on this machine.
static TargetTagService*& LocalService() {
    static TargetTagService* service = new TargetTagService;
    return service;
}
// The context isn't looked at: all contexts get the same service.
TargetTagService& GetTagService(uint64_t) {
    return *LocalService();
}
void CloseTagServices() {
    // A new, empty service is in place before the old one is deleted, so a provider that asks for
    // the service while it is released gets a valid one.
    delete std::exchange(LocalService(), new TargetTagService);
}

static TargetTagService::Provider ProviderOf(const NameQuery& query) {
    return GetTagService(query.context).Find(query.context, query.tagClass, true);
}

MgErr RequestNames(const NameQuery& query, uint32_t mode, TagNames* out) {
    const TargetTagService::Provider provider = ProviderOf(query);
    return provider ? provider->GetIOControlNames(query, mode, out) : MgErr{NameProvider::kNoProvider};
}
MgErr ResolveName(const NameQuery& query, LStrHandle name, LStrArrayHandle* out) {
    const TargetTagService::Provider provider = ProviderOf(query);
    return provider ? provider->GetIOControlAttributes(query, name, out) : MgErr{1};
}
MgErr GetNameMenuItems(const NameQuery& query, uint32_t control, uint32_t options, VariantArrayHandle* items) {
    const TargetTagService::Provider provider = ProviderOf(query);
    return provider ? provider->GetIOControlRtClickMenuItems(query, control, options, items)
                    : MgErr{NameProvider::kNoProvider};
}
int32_t HandleNameMenuItem(const NameQuery& query, uint32_t control, LStrHandle text, int32_t command, bool runs) {
    const TargetTagService::Provider provider = ProviderOf(query);
    return provider ? provider->HandleIOControlMenuItem(query, control, text, command, runs) : 0;
}
MgErr GetNameInfo(const NameQuery& query, int32_t kind, const QxVariant* in, QxVariant** out) {
    // Checked before the lookup, so context 0 doesn't get a provider registered by this question.
    if (!query.context) return kErrNotFound;
    const TargetTagService::Provider provider = ProviderOf(query);
    return provider ? provider->GetInfo(query, kind, in, out) : MgErr{NameProvider::kNoProvider};
}
MgErr DoNameAction(const NameQuery& query, uint32_t control, int32_t kind, const QxVariant* in, QxVariant** out) {
    const TargetTagService::Provider provider = ProviderOf(query);
    return provider ? provider->DoAction(query, control, kind, in, out) : MgErr{NameProvider::kNoProvider};
}

MgErr RegisterNameProvider(uint64_t context, const std::string& tagClass, NameProvider* provider) {
    if (!QXContext::Find(context)) return kErrNotSupported;
    // Replaces a provider that an earlier question made. The table adds its own reference, so the
    // caller still has to release the one it holds.
    GetTagService(context).Register(context, tagClass, provider, true);
    return kErrNone;
}
