#include "project/DependencyManager.h"

#include "mgcore/QXExcept.h"
#include "project/ComObject.h"
#include "project/InterfaceArray.h"
#include "project/Project.h"
#include "project/ProjectItemWrapper.h"
#include "project/ProjectModel.h"
#include "project/ProjectServerSite.h"

// Items that others depend on.

namespace {
class CProjectDependencyItem : public OneFace<IqxDependencyItem, kIqxDependencyItemId> {
public:
    CProjectDependencyItem(IqxProjectItem* item, uint32_t kind)
        : m_item(InterfaceRef<IqxProjectItem>::Share(item)),
          m_misc(QueryFor<IqxProjectItemMisc>(item, kIqxProjectItemMiscId)),
          m_kind(kind) {}
    HResult GetIM(CZDIM* out) override { return IsGone() ? kHResultNullPointer : m_item->GetIM(out); }
    HResult GetName(wchar_t** out) override { return IsGone() ? kHResultNullPointer : m_item->GetName(out); }
    HResult GetQualifiedName(QualifiedNameRecord* out) override {
        return IsGone() ? kHResultNullPointer : m_item->GetQualifiedName(out);
    }
    HResult Reserved6() override { return kHResultOK; }
    HResult GetURL(wchar_t** out) override { return IsGone() ? kHResultNullPointer : m_item->GetURL(out); }
    HResult GetKind(uint32_t* out) override {
        if (!out) return kHResultNullPointer;
        *out = m_kind;
        return kHResultOK;
    }

private:
    bool IsGone() const {
        uint32_t isStale = 0;
        if (m_misc) m_misc->IsStale(&isStale);
        return isStale || !m_item;
    }

    const InterfaceRef<IqxProjectItem> m_item;
    const InterfaceRef<IqxProjectItemMisc> m_misc;
    const uint32_t m_kind;
};
}  // namespace

HResult NewDependencyItem(IqxProjectItem* item, uint32_t kind, IqxDependencyItem** out) {
    *out = nullptr;
    return TryMgErr([&] { *out = NewComObject<CProjectDependencyItem>(item, kind); }) ? kHResultNoMemory : kHResultOK;
}

// The manager.

CProjectDependencyManager::~CProjectDependencyManager() {
    if (m_site) m_site->ForgetDependencyManager();
}

const InterfaceMapEntry* CProjectDependencyManager::GetInterfaceMap() {
    using Self = CProjectDependencyManager;
    static const InterfaceMapEntry map[] = {FaceOf<Self, IqxDependencyManager2>(kIqxDependencyManagerId),
                                            FaceOf<Self, IqxDependencyManager2>(kIqxDependencyManager2Id),
                                            kNoMoreFaces};
    return map;
}

HResult CProjectDependencyManager::SetFilterMode(uint32_t mode) {
    m_filterMode = mode;
    return kHResultOK;
}
HResult CProjectDependencyManager::GetFilterMode(uint32_t* out) {
    if (out) *out = m_filterMode;
    return kHResultOK;
}

HResult CProjectDependencyManager::GetDependencyItem(const CZDIM* item, IqxDependencyItem** out) {
    if (out) *out = nullptr;
    if (!item || !out) return kHResultNullPointer;
    if (!m_site) return kHResultFail;
    auto known = m_items.find(ItemIdentifier(*item));
    if (known == m_items.end()) {
        CProject* const project = m_site->GetAttachedProject();
        CProjectItem* const its = project ? project->FindItemByGUID(item->id) : nullptr;
        if (!its) return kHResultBadArg;
        InterfaceRef<IqxProjectItem> wrapper;
        InterfaceRef<IqxDependencyItem> made;
        if (const HResult result = CProjectItem::GetWrapper(its, wrapper.Var())) return result;
        if (const HResult result = NewDependencyItem(wrapper.Get(), 0, made.Var())) return result;
        known = m_items.emplace(ItemIdentifier(*item), std::move(made)).first;
    }
    *out = InterfaceRef<IqxDependencyItem>::Share(known->second.Get()).Detach();
    return kHResultOK;
}

HResult CProjectDependencyManager::GetDependents(const CZDIM* item, uint32_t* count, IqxDependencyItem*** out) {
    if (count) *count = 0;
    if (out) *out = nullptr;
    if (!item || !count || !out) return kHResultNullPointer;
    if (!m_site) return kHResultFail;
    const auto known = m_dependents.find(ItemIdentifier(*item));
    return known == m_dependents.end() ? kHResultBadArg : Give(*item, known->second, count, out);
}

HResult CProjectDependencyManager::GetDependencies(const CZDIM* item, uint32_t* count, IqxDependencyItem*** out) {
    if (count) *count = 0;
    if (out) *out = nullptr;
    if (!item || !count || !out) return kHResultNullPointer;
    if (!m_site) return kHResultFail;
    const ItemIdentifier asked(*item);
    auto known = m_dependencies.find(asked);
    if (known == m_dependencies.end()) {
        const InterfaceRef<IqxDependencyManager2> keepsThis = InterfaceRef<IqxDependencyManager2>::Share(this);
        Items found;
        if (const HResult result = AskProviders(asked, &found); result < 0) return result;
        if (!m_site) return kHResultFail;
        known = m_dependencies.insert_or_assign(asked, std::move(found)).first;
    }
    return Give(asked, known->second, count, out);
}

// Asks the providers for the item's type, which the framework object lists.
HResult CProjectDependencyManager::AskProviders(const CZDIM& item, Items* found) {
    const auto orvel = InterfaceRef<IpzOrvel4>::Share(m_site->GetUtilityObject());
    InterfaceRef<IEnumZDIM> providers;
    if (!orvel) return kHResultFail;
    if (const HResult result = orvel->GetProvidersForItemType(&item.type, providers.Var()); result < 0) return result;
    ItemIdentifier one;
    while (providers && !providers->Next(1, &one, nullptr)) {
        InterfaceRef<IUnknown> object;
        if (const HResult result = orvel->GetProviderByID(one.id, object.Var()); result < 0) return result;
        const InterfaceRef provider(QueryFor<IqxDependencyProvider>(object.Get(), kIqxDependencyProviderId));
        if (!provider) continue;
        if (const HResult result = AskProvider(item, *provider.Get(), found); result < 0) return result;
    }
    return kHResultOK;
}

HResult CProjectDependencyManager::AskProvider(const CZDIM& item, IqxDependencyProvider& provider, Items* found) {
    uint32_t count = 0;
    IqxDependencyItem** list = nullptr;
    HResult result = provider.GetDependencies(&item, &count, &list);
    for (InterfaceRef<IqxDependencyItem>& its : TakeInterfaces(list, count)) {
        ItemIdentifier identity;
        if (result < 0 || !its) continue;  // after an error the remaining items are only released
        result = its->GetIM(&identity);
        if (result < 0) continue;
        auto& one = m_items[identity];
        if (!one) one = std::move(its);
        (*found)[identity] = InterfaceRef<IqxDependencyItem>::Share(one.Get());
        InterfaceRef<IqxDependencyItem> asker;
        result = GetDependencyItem(&item, asker.Var());
        if (result >= 0) m_dependents[identity].insert_or_assign(ItemIdentifier(item), std::move(asker));
    }
    return result;
}

bool IsAssemblyDeployable(IpzOrvel4* orvel, const CZDIM& item) {
    InterfaceRef<IUnknown> face;
    if (!orvel || orvel->BindToItem(&item, face.Var()) < 0) return false;
    const InterfaceRef support(QueryFor<IqxAssemblyDeploymentSupport>(face.Get(), kIqxAssemblyDeploymentSupportId));
    return support && !support->HasDeployedVariable();
}

HResult CProjectDependencyManager::Give(const CZDIM& item, const Items& found, uint32_t* count,
                                        IqxDependencyItem*** out) const {
    const auto orvel = InterfaceRef<IpzOrvel4>::Share(m_site->GetUtilityObject());
    const bool isFiltered = !m_filterMode;
    const bool wanted = isFiltered && IsAssemblyDeployable(orvel.Get(), item);
    std::vector<InterfaceRef<IqxDependencyItem>> chosen;
    // A copy, since asking the faces may change the maps.
    std::vector<std::pair<ItemIdentifier, InterfaceRef<IqxDependencyItem>>> all;
    for (const auto& [identity, one] : found)
        all.emplace_back(identity, InterfaceRef<IqxDependencyItem>::Share(one.Get()));
    for (auto& [identity, one] : all)
        if (!isFiltered || IsAssemblyDeployable(orvel.Get(), identity) == wanted) chosen.push_back(std::move(one));
    return GiveInterfaces(std::move(chosen), count, out);
}
