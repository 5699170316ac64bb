// The framework object of a project: it has a provider of each module that the engine names, and asks them in that
// order for the faces of items. Whoever shows items hears from it which have gone.
#include <dlfcn.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <set>
#include <string>
#include <vector>

#include "project/ComObject.h"
#include "project/PluginModel.h"
#include "wuq_shared/InterfaceRef.h"

// For tests: an odd framework, which forgets to tell.
extern "C" __attribute__((visibility("default"))) int32_t pzTellsRemovals;
int32_t pzTellsRemovals = 1;

namespace {

using GetProvider = HResult (*)(uint32_t fresh, void** provider);

bool IsSame(const QXGuidType& a, const QXGuidType& b) {
    return !std::memcmp(&a, &b, sizeof a);
}
struct LessItem {  // in any fixed order
    bool operator()(const CZDIM& a, const CZDIM& b) const {
        const int order = std::memcmp(&a.id, &b.id, sizeof a.id);
        return order ? order < 0 : a.number < b.number;
    }
};
CZDIM MakeRecord(const QXGuidType& id, int32_t number = 0, const QXGuidType& type = {}) {
    return {sizeof(CZDIM), nullptr, id, number, type, nullptr, 0};
}

std::string ToUtf8(const wchar_t* text) {
    std::string utf8;
    for (; text && *text; text++) {
        const auto c = static_cast<uint32_t>(*text);
        if (c < 0x80) {
            utf8 += static_cast<char>(c);
            continue;
        }
        const int more = c < 0x800 ? 1 : c < 0x10000 ? 2 : 3;
        utf8 += static_cast<char>(0xFF00 >> (more + 1) | c >> 6 * more);
        for (int i = more - 1; i >= 0; i--) utf8 += static_cast<char>(0x80 | (c >> 6 * i & 0x3F));
    }
    return utf8;
}

class Records : public IEnumZDIM {  // without names
public:
    explicit Records(std::vector<CZDIM> records) : m_records(std::move(records)) {}
    virtual ~Records() = default;
    static const InterfaceMapEntry* GetInterfaceMap() {
        static const InterfaceMapEntry map[] = {FaceOf<Records, IEnumZDIM>(kIEnumZDIMId), kNoMoreFaces};
        return map;
    }
    HResult Next(uint32_t count, CZDIM* out, uint32_t* fetched) override {
        uint32_t delivered = 0;
        for (; delivered < count && m_next < m_records.size(); delivered++) {
            CZDIM& its = out[delivered];
            if (its.name) std::free(reinterpret_cast<char*>(its.name) - sizeof(uint32_t));
            std::free(its.moreTypes);
            its = m_records[m_next++];
        }
        if (fetched) *fetched = delivered;
        return delivered < count;
    }
    HResult Skip(uint32_t count) override {
        const size_t left = m_records.size() - m_next;
        m_next += std::min<size_t>(count, left);
        return count > left;
    }
    HResult Reset() override {
        m_next = 0;
        return kHResultOK;
    }
    HResult Clone(IEnumZDIM** out) override {
        *out = NewComObject<Records>(m_records);
        return kHResultOK;
    }

private:
    const std::vector<CZDIM> m_records;
    size_t m_next = 0;
};

class Orvel : public IpzOrvel4, public IpzOrvelUI, public IpzItemCleanup, public IpzServiceProvider {
public:
    explicit Orvel(IpzsRegistrar* registrar) {
        for (const uint32_t kind : {6, 7}) {
            InterfaceRef<IpzsEnumComponent> components;
            if (registrar->EnumComponents(kind, components.Var()) < 0) continue;
            ComponentInfo info = {};
            for (uint32_t count = 0; !components->Next(1, &info, &count) && count; info = {}) {
                AddProvider(info);
                std::free(info.name);
                std::free(info.module);
            }
        }
    }
    virtual ~Orvel() { Orvel::ClearServerSite(nullptr); }
    HResult QueryInterface(const InterfaceId& id, void** out) override = 0;
    uint32_t AddRef() override = 0;
    uint32_t Release() override = 0;
    static const InterfaceMapEntry* GetInterfaceMap() {
        static const InterfaceMapEntry map[] = {FaceOf<Orvel, IpzOrvel4>(kIpzOrvelId),
                                                FaceOf<Orvel, IpzOrvel4>(kIpzOrvel3Id),
                                                FaceOf<Orvel, IpzOrvel4>(kIpzOrvel4Id),
                                                FaceOf<Orvel, IpzOrvelUI>(kIpzOrvelUIId),
                                                FaceOf<Orvel, IpzItemCleanup>(kIpzItemCleanupId),
                                                FaceOf<Orvel, IpzServiceProvider>(kIpzServiceProviderId),
                                                kNoMoreFaces};
        return map;
    }

    // Providers.
    HResult GetProviderByID(QXGuidType id, IUnknown** out) override {
        if (!out) return kHResultNullPointer;
        *out = nullptr;
        for (const Provider& one : m_providers) {
            if (!IsSame(one.id, id)) continue;
            *out = one.object.Get();
            (*out)->AddRef();
            return kHResultOK;
        }
        return kHResultFail;
    }
    HResult GetProviderIDs(QXGuidType** out, uint32_t* count) override {
        return GiveIDs(out, count, [](const Provider&) { return true; });
    }
    HResult GetProvidersForCategory(const QXGuidType* type, uint32_t, QXGuidType** out, uint32_t* count) override {
        return GiveIDs(out, count, [type](const Provider& one) { return one.Serves(*type); });
    }
    HResult GetProvidersForItemType(const QXGuidType* type, IEnumZDIM** out) override {
        std::vector<CZDIM> records;
        for (const Provider& one : m_providers)
            if (one.Serves(*type)) records.push_back(MakeRecord(one.id));
        *out = NewComObject<Records>(std::move(records));
        return kHResultOK;
    }

    // Items.
    HResult BindToItem(const CZDIM* item, IUnknown** out) override {
        if (!item || !out) return kHResultNullPointer;
        *out = nullptr;
        for (size_t i = 0; i < m_providers.size(); i++) {
            const InterfaceRef provider(QueryFor<IpzProvider3>(m_providers[i].object.Get(), kIpzProvider3Id));
            if (!provider || provider->CreateItemUIForItem(item, nullptr, nullptr, out) || !*out) continue;
            m_bound.insert(MakeRecord(item->id, item->number, item->type));
            return kHResultOK;
        }
        return kHResultFail;
    }
    HResult BulkBindItems(IEnumZDIM* items, IUnknown** faces, uint32_t count) override {
        items->Reset();
        uint32_t i = 0;
        for (CZDIM item = MakeRecord({}); i < count && !items->Next(1, &item, nullptr); i++) {
            BindToItem(&item, &faces[i]);
            if (item.name) std::free(reinterpret_cast<char*>(item.name) - sizeof(uint32_t));
            std::free(item.moreTypes);
            item = MakeRecord({});
        }
        return kHResultOK;
    }
    HResult EnumItemRecords(IEnumZDIM** out) override {
        *out = NewComObject<Records>(std::vector<CZDIM>(m_bound.begin(), m_bound.end()));
        return kHResultOK;
    }
    HResult GetCleanupObject(IUnknown** out) override {
        *out = static_cast<IpzItemCleanup*>(this);
        AddRef();
        return kHResultOK;
    }
    HResult ReleaseItem(const CZDIM* item) override {
        m_bound.erase(*item);
        const std::vector<IpzChangeNotify*> sinks = m_sinks;  // who hears of it may go
        for (IpzChangeNotify* const sink : sinks)
            if (pzTellsRemovals && std::find(m_sinks.begin(), m_sinks.end(), sink) != m_sinks.end())
                sink->ItemChanged(item);
        return kHResultOK;
    }

    HResult AdviseChangeSink(IpzChangeNotify* sink) override {
        m_sinks.push_back(sink);
        return kHResultOK;
    }
    HResult UnadviseChangeSink(IpzChangeNotify* sink) override { return !std::erase(m_sinks, sink); }

    // The site.
    HResult SetServerSite(IpzServerSite* site) override {
        if (m_site || !site) return kHResultFail;
        m_site = InterfaceRef<IpzServerSite>::Share(site);
        for (const Provider& one : m_providers)
            if (const InterfaceRef provider(QueryFor<IpzProvider>(one.object.Get(), kIpzProviderId)); provider)
                provider->Initialize(static_cast<IpzOrvel4*>(this), 0, site);
        return kHResultOK;
    }
    HResult ClearServerSite(IpzServerSite*) override {
        if (!m_site) return kHResultFail;
        for (const Provider& one : m_providers)
            if (const InterfaceRef provider(QueryFor<IpzProvider>(one.object.Get(), kIpzProviderId)); provider)
                provider->Terminate();
        m_site.Reset();
        return kHResultOK;
    }
    HResult QueryService(const InterfaceId& service, const InterfaceId& id, void** out) override {
        const InterfaceRef site(QueryFor<IpzServiceProvider>(m_site.Get(), kIpzServiceProviderId));
        if (site) return site->QueryService(service, id, out);
        *out = nullptr;
        return kHResultFail;
    }

private:
    struct Provider {
        QXGuidType id;
        InterfaceRef<IUnknown> object;
        std::vector<QXGuidType> types;
        bool Serves(const QXGuidType& type) const {
            return std::any_of(types.begin(), types.end(), [&](const QXGuidType& one) { return IsSame(one, type); });
        }
    };

    void AddProvider(const ComponentInfo& info) {
        const auto isIt = [&](const Provider& one) { return IsSame(one.id, info.id); };
        void* const library = dlopen(ToUtf8(info.module).c_str(), RTLD_NOW);
        const auto entry = library ? reinterpret_cast<GetProvider>(dlsym(library, "pzGetProvider")) : nullptr;
        void* object = nullptr;
        if (!entry || std::any_of(m_providers.begin(), m_providers.end(), isIt) || entry(1, &object) < 0 || !object)
            return;
        Provider made{info.id, InterfaceRef(static_cast<IUnknown*>(object)), {}};
        QXGuidType* types = nullptr;
        uint32_t count = 0;
        const InterfaceRef provider(QueryFor<IpzProvider>(made.object.Get(), kIpzProviderId));
        if (provider && !provider->GetTypeList(&types, &count) && types) made.types.assign(types, types + count);
        std::free(types);
        m_providers.push_back(std::move(made));
    }
    template <class Wanted>
    HResult GiveIDs(QXGuidType** out, uint32_t* count, const Wanted& wanted) {
        if (!out || !count) return kHResultNullPointer;
        *count = 0;
        *out = static_cast<QXGuidType*>(std::malloc((m_providers.size() + 1) * sizeof(QXGuidType)));
        if (!*out) return kHResultNoMemory;
        for (const Provider& one : m_providers)
            if (wanted(one)) (*out)[(*count)++] = one.id;
        return kHResultOK;
    }

    std::vector<Provider> m_providers;
    std::set<CZDIM, LessItem> m_bound;  // of the items that have a face
    std::vector<IpzChangeNotify*> m_sinks;
    InterfaceRef<IpzServerSite> m_site;
};

}  // namespace

extern "C" __attribute__((visibility("default"))) HResult pzGetOrvel2(IpzsRegistrar* registrar, IUnknown** out) {
    if (!registrar || !out) return kHResultNullPointer;
    *out = static_cast<IpzOrvel4*>(NewComObject<Orvel>(registrar));
    return kHResultOK;
}
