// References to the providers of a project, and to the types of items that they offer to make.
#include "project/ProviderRefs.h"
#include "libraries/ProjectXMLFormat.h"
#include "mgcore/DebugStream.h"
#include "project/ComObject.h"
#include "project/ItemTypeRecord.h"
#include "project/ProjectRefsPriv.h"
#include "wuq_shared/Allocation.h"

namespace {

// True when both interfaces belong to the same object: IUnknown is then the same.
bool IsSameIdentity(IUnknown* a, IUnknown* b) {
    const InterfaceRef<IUnknown> first(QueryFor<IUnknown>(a, kIUnknownId)), second(QueryFor<IUnknown>(b, kIUnknownId));
    // The first must not be null, or two objects that both fail to answer would count as the same.
    return first && first.Get() == second.Get();
}

// Owns the two strings that GetProviderInfo fills in, and frees them at the end of the scope. All
// fields start as zero, so the destructor also works after a failed call. Copies are forbidden
// because both would free the same strings.
struct ProviderDetails : ProviderInfo {
    ProviderDetails() : ProviderInfo{} {}
    ProviderDetails(const ProviderDetails&) = delete;
    ProviderDetails& operator=(const ProviderDetails&) = delete;
    ~ProviderDetails() {
        ZDFree(name);
        ZDFree(module);
    }
};

class ProviderRef final : public ProjRef {
public:
    ProviderRef(AppRefCore& application, IUnknown* provider)
        : ProjRef(application, kProviderRefClass), m_provider(InterfaceRef<IUnknown>::Share(provider)) {}
    bool HasObject() const override { return static_cast<bool>(m_provider); }
    // A reference of another class, or one that has been closed, is never the same. Interface
    // pointers aren't compared directly, since one object may hand out different pointers for
    // different interfaces.
    bool IsSameObject(const ProjRef& other) const override {
        const auto* const its = dynamic_cast<const ProviderRef*>(&other);
        return its && HasObject() && IsSameIdentity(m_provider.Get(), its->m_provider.Get());
    }
    // Makes a new refnum and resolves it at once, so that the copy holds its own reference to the
    // provider and can be closed separately.
    Held<ProjRef> Duplicate() const override { return ResolveProjRef(NewProviderRefnum(*owner, m_provider.Get())); }
    void Close() override { m_provider.Reset(); }  // modules may only be used on the UI thread
    MgErr AccessProperty(VectorRequest& request, PropEntry& entry) override;
    MgErr DoMethod(MethodRequest& request) override;

private:
    MgErr GiveProject(const PropertyAccess& to, IpzProvider2& provider) const;
    InterfaceRef<IUnknown> m_provider;
};

// The project that the provider was made for.
MgErr ProviderRef::GiveProject(const PropertyAccess& to, IpzProvider2&) const {
    // Given first, so that the caller gets 0 if no open project has this provider.
    to.Give(uint32_t{0});
    for (CProject* const project : CProject::All()) {
        bool isIts = false;
        // The provider isn't asked for its project. Instead the providers of each project are
        // compared with it by identity, and the visit ends at the first match.
        VisitProviders(project->GetOrvel(), [&](HResult, IUnknown* one, const QXGuidType&) {
            isIts = one && IsSameIdentity(one, m_provider.Get());
            return !isIts;
        });
        if (isIts) return to.Give(NewItemRefnum(*owner, project, kProjectRefClass));
    }
    return kErrNone;
}

MgErr ProviderRef::AccessProperty(VectorRequest&, PropEntry& entry) {
    constexpr uint32_t kProject = 0x46E29C00, kId = 0x46E29C01;
    const PropertyAccess to{entry};
    const InterfaceRef<IpzProvider2> provider(QueryFor<IpzProvider2>(m_provider.Get(), kIpzProvider2Id));
    // This test comes before the one for writing: a provider without the interface reports no
    // error and leaves the value untouched, for reads and writes alike.
    if (!provider) return kErrNone;
    if (!to.IsRead()) return kErrNotServed;
    if (entry.id == kProject) return GiveProject(to, *provider.Get());
    if (entry.id != kId) {
        DbgMsg(kDWarnInternal) << "Invalid provider property";
        return kErrBadArg;
    }
    ProviderDetails details;
    // The id is given only for the kinds 6 and 7; any other kind, or a failing call, ends in
    // kErrBadArg.
    const bool servesProjects = provider->GetProviderInfo(&details) >= 0 && (details.kind == 6 || details.kind == 7);
    return servesProjects ? to.Give(GuidToBracedText(details.id)) : MgErr{kErrBadArg};
}

MgErr GiveItemTypes(AppRefCore& application, const QXDataPtr& array, const std::vector<ProjectItemType::Ref>& types) {
    std::vector<uint32_t> refnums;
    // Keeps the order of the types. A null type gives the refnum 0 and still takes its place in
    // the array.
    for (const ProjectItemType::Ref& type : types) refnums.push_back(NewItemTypeRefnum(application, type));
    return GiveRefnums(array, refnums);
}

MgErr ProviderRef::DoMethod(MethodRequest& request) {
    constexpr uint32_t kListTypes = 0x46E29800;
    const MethodParameters given(request);
    if (request.id != kListTypes) {
        DbgMsg(kDWarn) << "Invalid method";
        return kErrNone;
    }
    CProjectItem* const item = GetItemOfRefnum(static_cast<uint32_t>(given.Number(1)));
    const InterfaceRef<IpzProvider2> provider(QueryFor<IpzProvider2>(m_provider.Get(), kIpzProvider2Id));
    if (!item || !provider) return kErrBadArg;
    // If the caller doesn't want the list, the method ends here, but the item and the provider
    // have already been checked.
    if (!given.Has(0)) return kErrNone;
    ProviderDetails details;
    if (provider->GetProviderInfo(&details) < 0) return kErrBadArg;
    std::vector<ProjectItemType::Ref> types;
    // The provider's own id limits the list to what it offers. GiveCreatableTypes passes the null
    // GUID here instead.
    const MgErr err = ListCreatableItemTypes(*item, details.id, NewItemLists::kBoth, &types);
    return err ? err : GiveItemTypes(*owner, given.Value(0), types);
}

class ItemTypeRef final : public ProjRef {
public:
    ItemTypeRef(AppRefCore& application, ProjectItemType::Ref type)
        : ProjRef(application, kItemTypeRefClass), m_type(std::move(type)) {}
    bool HasObject() const override { return static_cast<bool>(m_type); }
    bool IsSameObject(const ProjRef& other) const override {
        const auto* const its = dynamic_cast<const ItemTypeRef*>(&other);
        // Types are compared by their shared record, so two records with equal contents are still
        // different, and a closed reference equals nothing.
        return its && m_type && its->m_type == m_type;
    }
    Held<ProjRef> Duplicate() const override { return ResolveProjRef(NewItemTypeRefnum(*owner, m_type)); }
    void Close() override { m_type.reset(); }
    MgErr AccessProperty(VectorRequest& request, PropEntry& entry) override;
    MgErr DoMethod(MethodRequest& request) override;

private:
    ProjectItemType::Ref m_type;
};

MgErr ItemTypeRef::AccessProperty(VectorRequest&, PropEntry& entry) {
    const ProjectItemType::Ref type = m_type;  // a copy, since a module may close the reference during the call
    const PropertyAccess to{entry};
    if (!to.IsRead()) return kErrNotServed;
    switch (entry.id) {
        case 0x2707F400:
            return to.Give(type->GetName());
        case 0x2707F401:
            return GiveIcon(to.Value(), type->GetIcon());
        case 0x2707F402: {
            InterfaceRef<IUnknown> provider;
            // Sets the output to 0 before the module is called, so that a failure doesn't leave an
            // old refnum there.
            to.Give(uint32_t{0});
            if (type->GetCreatorPage(provider.Var()) < 0 || !provider) return kErrBadArg;
            return to.Give(NewProviderRefnum(*owner, provider.Get()));
        }
        case 0x2707F403:
            return to.Give(type->GetFlag());
        case 0x2707F404: {
            const ProjectItemType::Ref parent = type->GetParent();
            // A type at the top has no parent and gives 0, which isn't an error.
            return to.Give(parent ? NewItemTypeRefnum(*owner, parent) : 0);
        }
        case 0x2707F405:
            return GiveItemTypes(*owner, to.Value(), type->GetChildren());
        case 0x2707F406:
            return to.Give(GuidToBracedText(type->GetTypeGUID()));
        default:
            // An unknown id is only logged; the call succeeds and the value isn't set.
            DbgMsg(kDWarnInternal) << "Invalid ItemType property";
            return kErrNone;
    }
}
MgErr ItemTypeRef::DoMethod(MethodRequest& request) {
    constexpr uint32_t kCreate = 0x2707F000;
    const MethodParameters given(request);
    if (request.id != kCreate) {
        DbgMsg(kDWarnInternal) << "Invalid method";
        return kErrNone;
    }
    // Without a place for the new item's refnum nothing is created, since the caller would have no
    // reference to it.
    if (!given.Has(0)) return kErrNone;
    // A copy of the shared pointer keeps the type alive if the module closes this reference while
    // it creates the item.
    const ProjectItemType::Ref type = m_type;
    CProjectItem* item = nullptr;
    const HResult result = type->CreateNew(&item);
    // Done before the result is judged, so the output is set even if the creation failed.
    given.Give(0, static_cast<int32_t>(NewItemRefnum(*owner, item)));
    return result < 0 ? MgErr{kErrBadArg} : kErrNone;
}

}  // namespace

uint32_t NewProviderRefnum(AppRefCore& application, IUnknown* provider) {
    // MakeProjRef is only reached with an object; null gives 0 right away. Duplicate relies on
    // this for references that are closed.
    return provider ? MakeProjRef<ProviderRef>(application, provider) : 0;
}
uint32_t NewItemTypeRefnum(AppRefCore& application, const ProjectItemType::Ref& type) {
    return type ? MakeProjRef<ItemTypeRef>(application, type) : 0;
}
MgErr GiveCreatableTypes(const ItemPropertyCall& call, NewItemLists lists) {
    std::vector<ProjectItemType::Ref> types;
    const MgErr err = ListCreatableItemTypes(call.item, *QXGuidNull(), lists, &types);
    return err ? err : GiveItemTypes(call.application, call.Value(), types);
}
