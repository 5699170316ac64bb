/*
 * Prepares the removal of assemblies from the machines on which they are deployed. A context
 * collects assembly names by target, finds each target's item in the project, reads its address
 * and opens an end point to the assembly host there. The end points come from a library that is
 * loaded on first need. Callers fill the context with AddAssemblies and then ask for targets,
 * names and end points. GetAssemblyItemPath works apart from that: it climbs the project tree to
 * build the path of a deployed item.
 */
#include "project/AssemblyUndeploy.h"

#include <map>

#include "libraries/ProjectXMLFormat.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "project/ComObject.h"
#include "project/InterfaceArray.h"
#include "project/ItemIdentifiers.h"
#include "project/Project.h"
#include "project/ProjectItemUtils.h"
#include "project/ProjectItemWrapper.h"
#include "project/ProjectTexts.h"
#include "qxrt/Files.h"
#include "wuq_shared/osdep/SharedLibrary.h"
#include "wuq_shared/osdep/WideStr.h"

using zd::pemso::osdep::SharedLibrary;

// The hosts of assemblies.

using CreateEndPoint = HResult (*)(const wchar_t* kind, uint32_t flags, const wchar_t* address, void** out);

// Finds the library beside the program, or else in the engine's folder. A missing library is looked for again next
// time.
static CreateEndPoint FindEndPointEntry() {
    // Stays loaded once found, since the entry taken from it is called later. A failed attempt
    // leaves this null.
    static const SharedLibrary* library;
    AutoPath application{PathRef(PathRef::kAbsolute)}, engines{PathRef(PathRef::kAbsolute)};
    // A folder that can't be determined becomes an empty path, which the loop skips.
    const PathRef program = FAppPath(application) ? PathRef() : PathRef(application.Get()).Append("resource");
    const PathRef own = FResDir(engines) ? PathRef() : PathRef(engines.Get());
    for (PathRef folder : {program, own}) {
        if (library || !folder.IsAPath()) continue;
        folder.Append("libzddp_host_end.so");
        WideStrHolder path;
        path.Attach(NewWideStr(folder.ToString()), true);
        auto loaded = std::make_unique<SharedLibrary>(path.ToString(), false);
        // A library that didn't load is dropped with its holder at the end of the round, and the
        // next folder is tried.
        if (loaded->IsLoaded()) library = loaded.release();
    }
    return library ? reinterpret_cast<CreateEndPoint>(library->GetSymbol("CreateAssemblyHostEndPoint2", true))
                   : nullptr;
}

HResult CreateAssemblyHostEndPoint(uint32_t flags, const wchar_t* address, IqxAssemblyHostEndPoint** out) {
    *out = nullptr;
    CreateEndPoint create = nullptr;
    // Exceptions end here; create then stays null and the answer is kHResultNoInterface.
    TryMgErr([&] { create = FindEndPointEntry(); });
    void* made = nullptr;
    const HResult result = create ? create(L"Industrial", flags, address, &made) : kHResultNoInterface;
    if (result >= 0) *out = static_cast<IqxAssemblyHostEndPoint*>(made);
    // Success without an object is turned into a failure, so a good result means that *out is set.
    return result >= 0 && !made ? kHResultFail : result;
}

// Items and machines.

HResult FindItemForIM(IUnknown* provider, const CZDIM& identity, IqxProjectItem** out) {
    *out = nullptr;
    const InterfaceRef services(QueryFor<IpzServiceProvider>(provider, kIpzServiceProviderId));
    void* found = nullptr;
    if (!services || services->QueryService(kIqxProjectSiteId, kIqxProjectSiteId, &found) || !found)
        return kHResultFail;
    // Takes over the reference that QueryService gave, and releases it on return.
    const InterfaceRef site(static_cast<IqxProjectSite*>(found));
    // Any answer but plain success becomes kHResultFail, so callers may test the result for zero.
    return site->GetProjectItem(identity.id, out) || !*out ? kHResultFail : kHResultOK;
}

HResult GetTargetAddress(IqxProjectItem* target, std::string* address) {
    constexpr const wchar_t* kAddress = L"alias.value";
    InterfaceRef<IqxProjectPropertyBag> bag;
    wchar_t* value = nullptr;
    HResult result = target->GetPropertyBag(bag.Var());
    // HasProperty answers with an HResult, where 0 means yes. A missing property is no error.
    if (result >= 0 && bag && !bag->HasProperty(kAddress)) result = bag->GetStringProperty(kAddress, &value);
    *address = TakeWideStr(value);
    // A target without an address is taken to be this computer. The text is filled in after a
    // failure too, so callers have to test the result.
    if (address->empty()) *address = "127.0.0.1";
    return result;
}

// The name and the type under which the item is deployed, as its face says; empty when it isn't deployed.
static std::string PathComponent(IpzOrvel4* provider, const CZDIM& identity) {
    // Joins both with two underscores, as in "Motor__{...}", with the GUID of the type in the
    // braces.
    InterfaceRef<IUnknown> face;
    if (provider->BindToItem(&identity, face.Var()) < 0) return {};
    const InterfaceRef support(QueryFor<IqxAssemblyDeploymentSupport>(face.Get(), kIqxAssemblyDeploymentSupportId));
    wchar_t* name = nullptr;
    if (!support || support->GetAssemblyName(&name) < 0) return {};
    return TakeWideStr(name) + "__" + GuidToBracedText(identity.type);
}
bool IsTargetIM(IpzOrvel4* provider, const CZDIM& identity) {
    // Two tests: the project's own item, found by its GUID, or else a face that offers the
    // interface of target items.
    if (IsTargetItem(FindProjectItemByGUID(identity.id))) return true;
    InterfaceRef<IUnknown> face;
    return provider->BindToItem(&identity, face.Var()) >= 0 &&
           InterfaceRef(QueryFor<IqxTargetItemUI>(face.Get(), kIqxTargetItemUIId));
}

// Builds the path from the item upwards, putting each component in front. An item Motor in a
// deployed Line below a target gives the target's mark, Line and Motor, in that order with /:/
// between them.
HResult GetAssemblyItemPath(IpzOrvel4* provider, const CZDIM* item, wchar_t** out) {
    constexpr const char *kTarget = "{D532FE0C-786E-4EFA-BE34-0CC1692B653A}", *kBetween = "/:/";
    if (!provider || !item || !out) return kHResultNullPointer;
    *out = nullptr;
    InterfaceRef<IqxProjectItem> above;
    ItemIdentifier its;  // filled from the project: modules may know only the GUID
    if (const HResult result = FindItemForIM(provider, *item, above.Var())) return result;
    if (const HResult result = above->GetIM(&its); result < 0) return result;
    if (IsTargetIM(provider, its)) return GiveWideStr(kTarget, out);
    std::string path = PathComponent(provider, its);
    // The item itself must be deployed; parents that aren't, such as plain folders, are left out
    // of the path further down.
    if (path.empty()) return kHResultFail;
    for (;;) {
        InterfaceRef<IqxProjectItem> parent;
        ItemIdentifier identity;
        // The top of the tree was reached without meeting a target, so the path is given without
        // the target's mark.
        if (above->GetParent(parent.Var()) < 0 || !parent || parent->GetIM(&identity) < 0) break;
        // The inner brackets are needed: two plain C strings can't be added, so the std::string
        // has to come in first.
        if (IsTargetIM(provider, identity)) return GiveWideStr(kTarget + (kBetween + path), out);
        if (const std::string component = PathComponent(provider, identity); !component.empty())
            path = component + kBetween + path;
        above = std::move(parent);
    }
    return GiveWideStr(path, out);
}

// Which assemblies are taken from which machines.

namespace {
class CAssemblyUndeployContext : public OneFace<IqxAssemblyUndeployContext, kIqxAssemblyUndeployContextId> {
public:
    HResult AddAssemblies(uint32_t count, const wchar_t* const* names, const CZDIM* targets,
                          IUnknown* provider) override {
        if (count && (!names || !targets)) return kHResultNullPointer;
        for (uint32_t i = 0; i < count; i++) {
            const ItemIdentifier target(targets[i]);
            // A target enters the order on its first assembly, before the map gets its entry in
            // the next line.
            if (!m_targets.contains(target)) m_order.push_back(target);
            m_targets[target].names.push_back(Utf8FromWide(names[i]));
        }
        HResult result = kHResultOK;
        // Runs over the targets of earlier calls too and renews their end points. The first
        // failure stops it: the names stay, and targets not reached keep what end point they had.
        for (const ItemIdentifier& target : m_order) {
            InterfaceRef<IqxProjectItem> item;
            InterfaceRef<IqxAssemblyHostEndPoint> endPoint;
            std::string text;
            result = FindItemForIM(provider, target, item.Var());
            if (result >= 0) result = GetTargetAddress(item.Get(), &text);
            WideStrHolder address;
            address.Attach(NewWideStr(text), true);
            if (result >= 0) result = CreateAssemblyHostEndPoint(0, address.Get(), endPoint.Var());
            if (result < 0) return result;
            m_targets[target].endPoint = std::move(endPoint);
        }
        return result;
    }
    HResult GetTargets(uint32_t* count, CZDIM** out) override {
        if (!count || !out) return kHResultNullPointer;
        *count = 0;
        *out = static_cast<CZDIM*>(std::malloc((m_order.size() + 1) * sizeof(CZDIM)));
        if (!*out) return kHResultNoMemory;
        for (const ItemIdentifier& target : m_order) (*out)[(*count)++] = target;
        return kHResultOK;
    }
    HResult GetAssemblyNames(const CZDIM* target, uint32_t* count, wchar_t*** out) override {
        if (!target || !count || !out) return kHResultNullPointer;
        const auto its = m_targets.find(ItemIdentifier(*target));
        return its == m_targets.end() ? kHResultFail : GiveTexts(its->second.names, count, out);
    }
    HResult GetEndPoints(uint32_t* count, IqxAssemblyHostEndPoint*** out) override {
        // Follows the order of the map, not that of GetTargets, and leaves out targets without an
        // end point, so the two lists can't be matched by position.
        InterfaceList<IqxAssemblyHostEndPoint> all;
        for (const auto& [target, its] : m_targets)
            if (its.endPoint) all.push_back(InterfaceRef<IqxAssemblyHostEndPoint>::Share(its.endPoint.Get()));
        return GiveInterfaces(std::move(all), count, out);
    }
    HResult GetEndPoint(const CZDIM* target, IqxAssemblyHostEndPoint** out) override {
        if (!target || !out) return kHResultNullPointer;
        const auto its = m_targets.find(ItemIdentifier(*target));
        // Share adds a reference for the caller, and Detach keeps it from being released at the
        // end of the line.
        if (its != m_targets.end() && its->second.endPoint)
            *out = InterfaceRef<IqxAssemblyHostEndPoint>::Share(its->second.endPoint.Get()).Detach();
        return kHResultOK;
    }
    // Names and targets stay, so they can still be asked for afterwards.
    HResult ReleaseEndPoints() override {
        for (auto& [target, its] : m_targets) its.endPoint.Reset();
        return kHResultOK;
    }

private:
    struct Target {
        std::vector<std::string> names;
        InterfaceRef<IqxAssemblyHostEndPoint> endPoint;
    };
    // Holds the same targets as the map, each once; the map is for finding them and sorts them by
    // its own rule.
    std::vector<ItemIdentifier> m_order;  // the targets in the order in which they were added
    std::map<ItemIdentifier, Target, LessItemIdentifier> m_targets;
};
}  // namespace

// Whatever goes wrong while the context is made is reported as lack of memory, with *out null.
HResult NewAssemblyUndeployContext(IqxAssemblyUndeployContext** out) {
    *out = nullptr;
    return TryMgErr([&] { *out = NewComObject<CAssemblyUndeployContext>(); }) ? kHResultNoMemory : kHResultOK;
}
