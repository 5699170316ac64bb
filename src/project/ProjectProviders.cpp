// What a project asks and tells the providers, and the contexts that they make for it.
#include <algorithm>
#include <atomic>
#include <cstdlib>

#include "IO/TagService.h"
#include "context/Above.h"
#include "context/CompNode.h"
#include "context/ContextParts.h"
#include "context/QXContext.h"
#include "context/QXTarget.h"
#include "libraries/ItemTypeNames.h"
#include "linker/LinkIdentity.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Strings.h"
#include "project/Aliases.h"
#include "project/PluginModel.h"
#include "project/Project.h"
#include "project/ProjectCfgAccess.h"
#include "project/ProjectFind.h"
#include "project/ProjectIONames.h"
#include "project/ProjectItemFiles.h"
#include "project/ProjectItemPropertyBag.h"
#include "project/ProjectItemUtils.h"
#include "project/ProjectLinkObj.h"
#include "project/ProjectModel.h"
#include "project/ProjectServerSite.h"
#include "project/ProjectSymbols.h"
#include "project/ProjectTexts.h"
#include "project/ProjectUtils.h"
#include "project/Providers.h"
#include "qxrt/Contexts.h"
#include "wuq_shared/Allocation.h"
#include "wuq_shared/InterfaceRef.h"

namespace {

using GuidList = std::vector<QXGuidType>;
// Copies the array before freeing it, so the caller holds a plain vector and must not use ids
// again. A null ids gives an empty list whatever count says, as the range then runs from null to
// null.
GuidList TakeGuids(QXGuidType* ids, uint32_t count) {
    const GuidList list(ids, ids + (ids ? count : 0));
    ZDFree(ids);
    return list;
}

// Calls visit for each provider that has the interface, in the order of the framework object, until visit answers true.
template <class Interface, class Visit>
void AskProviders(IpzOrvel4* framework, const InterfaceId& id, Visit visit) {
    // The reference in face keeps the interface alive while visit runs.
    VisitProviders(framework, [&](HResult, IUnknown* provider, const QXGuidType&) {
        const InterfaceRef<Interface> face(QueryFor<Interface>(provider, id));
        // The answer is turned round, since VisitProviders goes on while it gets true. A provider
        // without the interface also gives true here and is passed over.
        return !(face && visit(*face.Get()));
    });
}

}  // namespace

// Tells the providers about the project through the wrapper, as one that is new or one that was
// opened. If there is no wrapper, no provider is told.
void CProject::InitWrapperForProject(bool isNew) {
    InterfaceRef<IqxProjectItem> wrapper;
    if (GetWrapper(this, wrapper.Var())) return;
    AskProviders<IqxProjectProvider>(m_orvel, kIqxProjectProviderId, [&](IqxProjectProvider& provider) {
        // The results are dropped and the visitor answers false, so a provider that fails does not
        // keep the later ones from their turn.
        isNew ? provider.InitializeNewProject(wrapper.Get()) : provider.InitializeOpenProject(wrapper.Get());
        return false;
    });
}

// Providers with IqxProjectProvider2 are asked for their values instead of being told.
void CProject::NotifyProvidersProjectLoaded() {
    InterfaceRef<IqxProjectItem> wrapper;
    if (GetWrapper(this, wrapper.Var())) return;
    // Asking for IUnknown brings in providers with either interface, and the choice between the
    // two is then made for each of them in one pass.
    AskProviders<IUnknown>(m_orvel, kIUnknownId, [&](IUnknown& provider) {
        InterfaceRef<IqxProjectProvider2> newer;
        InterfaceRef<IqxProjectProvider> older;
        // The newer interface is tried first, so a provider that has both is asked for values and
        // does not get ProjectLoaded as well.
        if (provider.QueryInterface(kIqxProjectProvider2Id, reinterpret_cast<void**>(newer.Var())) >= 0 && newer) {
            // These start empty, so a provider that fails without writing to them leaves no stray
            // pointers for the calls below.
            uint32_t count = 0;
            wchar_t **names = nullptr, **values = nullptr;
            newer->GetProjectValues(wrapper.Get(), &count, &names, &values);
            // The names and values are not read here, but the arrays belong to this side after the
            // call and have to be freed. Both have count texts.
            FreeTexts(names, count);
            FreeTexts(values, count);
        } else if (provider.QueryInterface(kIqxProjectProviderId, reinterpret_cast<void**>(older.Var())) >= 0 &&
                   older) {
            older->ProjectLoaded(wrapper.Get());
        }
        return false;
    });
}
// Unlike the notice after loading, this one goes through IqxProjectProvider alone. A provider that
// was asked through IqxProjectProvider2 hears of the closing if it answers to the older interface
// too.
void CProject::NotifyProvidersProjectClosing() {
    InterfaceRef<IqxProjectItem> wrapper;
    if (GetWrapper(this, wrapper.Var())) return;
    AskProviders<IqxProjectProvider>(m_orvel, kIqxProjectProviderId, [&](IqxProjectProvider& provider) {
        provider.ProjectClosing(wrapper.Get());
        return false;
    });
}

// Both members are cleared before the release, so code that comes back to the project meanwhile
// finds null, and a second call does nothing. One of the two being set is enough for a release.
void CProject::ReleaseOrvel() {
    CProjectServerSite* const site = std::exchange(m_serverSite, nullptr);
    IpzOrvel4* const framework = std::exchange(m_orvel, nullptr);
    if (site || framework) ReleaseProjectOrvel(framework, site);
}

// The contexts of the project.

MgErr CProject::CreateProjectContext() {
    // A second call is harmless: the context that exists is kept and counts as success.
    if (GetContext()) return kErrNone;
    InterfaceRef<IqxProjectItem> wrapper;
    InterfaceRef<IqxProjectContextFactory> factory;
    // A result other than zero is a failure here, both for the wrapper and for its factory face.
    if (GetWrapper(this, wrapper.Var()) ||
        wrapper->QueryInterface(kIqxProjectContextFactoryId, reinterpret_cast<void**>(factory.Var())))
        return kErrNoProjectContext;
    // Stays a failure if no provider has IqxProjectContextCreator.
    HResult result = kHResultFail;
    AskProviders<IqxProjectContextCreator>(m_orvel, kIqxProjectContextCreatorId,
                                           [&](IqxProjectContextCreator& creator) {
                                               // The first provider with the interface decides. The
                                               // true below ends the visit even when its
                                               // CreateContexts failed, so no second one is tried.
                                               result = creator.CreateContexts(wrapper.Get(), factory.Get());
                                               return true;
                                           });
    // A good result alone is not enough. There must also be a live context registered under the
    // null GUID, which is where GetContext looks.
    return result >= 0 && GetContext() ? kErrNone : MgErr{kErrNoProjectContext};
}

// The link object of the project's file. It closes only together with the project.
MgErr CProject::CreateProjectLinkObj() {
    // The context has to come first, so CreateProjectContext must have succeeded before this call.
    if (!GetContext()) return kErrBadArg;
    if (m_linkObj) return kErrNone;
    return TryMgErr([this] {
        // A project with a path is identified by its file. With a path of depth 0 there is no file
        // yet, and the name takes its place.
        m_linkObj = new ProjectLinkObj(m_path.Depth() ? GetFileIdentity() : LinkIdentityForName(m_name), *this);
        return m_linkObj->Complete();
    });
}
LinkObj* CProjectItem::GetProjectLinkObj() const {
    return m_project ? m_project->m_linkObj : nullptr;
}

// The project keeps numbers instead of pointers and looks them up at each use, so a context that
// is gone gives null and not a dangling pointer. Number 0 stands for no context.
static QXContext* FindContext(uint64_t number) {
    return number ? QXContext::Find(number) : nullptr;
}
static bool IsSame(const QXGuidType& a, const QXGuidType& b) {
    return QXGuidEqual(a, b);
}

// In m_contexts the null GUID as target marks the project's own context. Other entries carry the
// GUID of a target item.
QXContext* CProject::GetContext() const {
    const auto isOwn = [](const ItemContext& one) { return IsSame(one.target, *QXGuidNull()); };
    const auto found = std::ranges::find_if(m_contexts, isOwn);
    return found == m_contexts.end() ? nullptr : FindContext(found->context);
}

// The new context gets the server's settings from the item of its machine.
MgErr CProject::CreateContext(const std::string& name, const QXGuidType* target, QXContext** out) {
    MgErr err = kErrNone;
    // Without a target the context is the project's own, and the item from FindTargetItem supplies
    // the settings.
    const CProjectItem* const machine = target ? FindItemByGUID(*target) : FindTargetItem();
    ContextRequest request;
    request.mustBeNew = true;
    if (machine && machine->GetDataItem())
        request.settings = std::make_shared<CProjectCfgAccess>(machine->GetDataItem());
    // Tries one name and leaves the outcome in err, which the loop further down reads to decide
    // whether to try another.
    const auto open = [&](const std::string& free) {
        // Without a local host the context is opened directly by name. The request, and with it
        // the settings and the test for a used name, then plays no part.
        const CompNode::Ptr node = GetLocalHost();
        if (!node) return QXContext::Open(&err, free);
        request.name = free;
        // A used name is found before the node is asked, and kErrNameUsed is the one error that
        // leads to a further try.
        err = QXContext::FindByName(free) ? kErrNameUsed : MgErr{kErrNone};
        return err ? nullptr : node->OpenQXContextObj(&err, request);
    };
    // An empty name means that the project's name is wanted.
    const std::string free = name.empty() ? GetProjectName() : name;
    // A project that closes gives its names free: it may be opened again while its programs end, or right behind it.
    QXContext* const former = QXContext::FindByName(free);
    // If a project owns the former context, its closing flag decides. If none does, the name is
    // taken from a context that refuses references. A context in normal use keeps its name, and
    // the new one gets a number.
    const CProject* const its = former ? GetProjectForContext(*former) : nullptr;
    if (its ? its->TestProjectFlags(kProjectCloses) : former && former->RefusesReferences())
        former->SetName(MakeUniqueContextName(free));
    *out = open(free);
    // The number goes behind the wanted name, not behind the last try: if "Main" and "Main (2)"
    // are used, the next try is "Main (3)". Another error or a success ends the loop, as does the
    // counter wrapping round to 0.
    for (uint32_t number = 2; err == kErrNameUsed && number; number++)
        *out = open(free + " (" + std::to_string(number) + ")");
    // A failed open leaves nothing registered.
    if (*out) RegisterProjectContext(target ? *target : *QXGuidNull(), **out);
    return err;
}

// Offers the project's short names of machines to programs in its contexts, except names of FPGAs.
namespace {
// Answers true if the name may be offered in the context. A context without a project is not
// filtered, and a name that fits no item passes too.
bool IsNameOfMachine(uint64_t context, const std::string& name) {
    const QXContext* const its = FindContext(context);
    CProject* const project = its ? CProject::GetProjectForContext(*its) : nullptr;
    if (!project) return true;
    std::vector<CProjectItem*> found;
    FindItemsByName(*project, name, false, &found);
    // Several items can have the same name, and one that is unfit is enough to withhold it.
    for (const CProjectItem* const item : found) {
        // Items that are not targets, or targets without a context, have nothing to test for
        // compatibility. Only the FPGA type can then exclude the name.
        const QXContext* const ofTarget = item->TypeHas(kTypeIsTarget) ? project->GetTargetContext(*item) : nullptr;
        const QXTarget* const target = ofTarget ? FindTargetOf(ofTarget->GetNumber()) : nullptr;
        if (item->IsOfType(kItemTypeFPGATarget) || (target && !target->IsCompatibleWithAliases())) return false;
    }
    return true;
}
// Joins the alias file of the project to the names made from it. The object counts its own
// references and deletes itself when the last one goes, so it must be made with new.
class ProjectAliasNames final : public NameProvider {
public:
    explicit ProjectAliasNames(std::shared_ptr<MachineAliasFile> file)
        : m_file(std::move(file)), m_names(m_file.get(), IsNameOfMachine) {}
    MgErr GetIOControlNames(const NameQuery& query, uint32_t mode, TagNames* out) override {
        return m_names.GetIOControlNames(query, mode, out);
    }
    MgErr GetIOControlAttributes(const NameQuery& query, LStrHandle name, LStrArrayHandle* out) override {
        return m_names.GetIOControlAttributes(query, name, out);
    }
    void AddRef() override { ++m_references; }
    void Release() override {
        if (!--m_references) delete this;
    }

private:
    // Must stay declared before m_names, which is built from its raw pointer. Members are
    // destroyed in reverse order, so the file also outlives its reader.
    const std::shared_ptr<MachineAliasFile> m_file;
    MachineAliasNameProvider m_names;
    // Starts at 1 for the creator, who has to call Release once the object is handed over.
    std::atomic<uint32_t> m_references = 1;
};
}  // namespace

// Records the context as that of the target, with the null GUID for the project itself. A target
// has one entry, so a second registration replaces the first.
void CProject::RegisterProjectContext(const QXGuidType& target, QXContext& context) {
    // This is the project's own reference. It is taken before an old entry is released below, so
    // registering the same context again can't end it in between. ReleaseContexts gives it back.
    context.AddRef();
    if (TestProjectFlags(kProjectStandsAlone)) {  // otherwise the context is shared with other projects
        if (m_aliases) {
            auto* const names = new ProjectAliasNames(m_aliases);
            RegisterNameProvider(context.GetNumber(), "MachineAlias", names);
            // Gives up the creator's reference, after which the object lives as long as others
            // hold it.
            names->Release();
        }
        if (QXTarget* const machine = FindTargetOf(context.GetNumber()))
            machine->GetSymbolService().RegisterProvider(context.GetNumber(), std::make_shared<ProjectSymbols>(*this),
                                                         true);
    }
    // Module names are registered for shared contexts as well, so this stands outside the test
    // above.
    RegisterModuleNames(m_orvel, context.GetNumber());
    const auto isIt = [&](const ItemContext& one) { return IsSame(one.target, target); };
    const auto found = std::ranges::find_if(m_contexts, isIt);
    if (found == m_contexts.end()) {
        m_contexts.push_back({target, context.GetNumber()});
        return;
    }
    // The entry gets its new number before the old context is released, so a lookup during the
    // release already finds the new one.
    const uint64_t old = std::exchange(found->context, context.GetNumber());
    if (QXContext* const its = FindContext(old)) its->ReleaseRef();
}

// Writes to value only when the property was read, so the caller can put a default there first.
// Items whose UI lacks IqxTargetItemUI are left alone.
void GetNumberOfTargetItem(const QXGuidType& item, const wchar_t* property, uint32_t* value) {
    CProjectItem* const found = FindProjectItemByGUID(item);
    if (!found || !GetItemUIInterface<IqxTargetItemUI>(kIqxTargetItemUIId, found)) return;
    InterfaceRef<IqxProjectPropertyBag> bag;
    // HasProperty answers zero when the property is there, hence the return on other results.
    if (NewItemPropertyBag(*found, bag.Var()) < 0 || bag->HasProperty(property)) return;
    uint32_t read = 0;
    const HResult result = bag->GetUnsignedProperty(property, &read);
    if (result < 0)
        DbgMsg(kDWarn) << "GetUnsignedIntegerPropery, error: " << result;
    else
        *value = read;
}

// Looks in three places, from near to far: the context registered for the item's target, the one
// that the target's UI object knows, and the project's own.
QXContext* CProject::FindItemContext(CProjectItem& item) const {
    if (const CProjectItem* const target = item.GetTarget()) {
        const auto isIt = [&](const ItemContext& one) { return IsSame(one.target, target->GetGUID()); };
        const auto found = std::ranges::find_if(m_contexts, isIt);
        // An entry whose context is gone does not end the search, which goes on with the UI
        // object.
        if (found != m_contexts.end())
            if (QXContext* const context = FindContext(found->context)) return context;
        if (QXContext* const context = GetTargetContext(*target)) return context;
    }
    return GetContext();
}

// The module's object may know only the name of the context.
QXContext* CProject::GetTargetContext(const CProjectItem& target) const {
    const InterfaceRef face(QueryFor<IqxTargetItemUI>(target.m_itemUI, kIqxTargetItemUIId));
    InterfaceRef<IqxContext> context;
    if (!face || face->GetContext(context.Var()) < 0 || !context) return nullptr;
    // The internal interface gives the context directly, so the name is compared only when it is
    // missing.
    if (const InterfaceRef its(QueryFor<IqxContextInternal>(context.Get(), kIqxContextInternalId)); its)
        return its->GetQXContext();
    wchar_t* text = nullptr;
    if (context->GetName(&text) < 0) return nullptr;
    const std::string name = TakeWideStr(text);
    // The search stays within this project's contexts, so one with the same name elsewhere is not
    // taken by mistake.
    for (const ItemContext& one : m_contexts)
        if (QXContext* const known = FindContext(one.context); known && known->GetName() == name) return known;
    return nullptr;
}
// Returns the item and, in out, a reference to its face that the caller must release. Both are
// null if nothing fits.
CProjectItem* CProject::FindTargetItemUI(const std::string& name, IqxTargetItemUI** out) {
    *out = nullptr;
    // The whole list for the plain name is tried before displayed names, so an item that has a
    // face under its plain name wins.
    for (const bool asDisplayed : {false, true}) {
        std::vector<CProjectItem*> found;
        FindItemsByName(*this, name, asDisplayed, &found);
        std::vector<std::shared_ptr<CProjectItem*>> lives;  // modules that make a face may remove items
        for (const CProjectItem* const item : found) lives.push_back(item->GetLife());
        for (const std::shared_ptr<CProjectItem*>& life : lives) {
            // The pointer in a life is null once its item is removed, so it is read again for each
            // item just before use.
            if (*life) *out = QueryFor<IqxTargetItemUI>((*life)->GetItemUI(), kIqxTargetItemUIId);
            if (*out) return *life;
        }
    }
    return nullptr;
}
QXContext* CProjectItem::GetItemAppContext() const {
    return m_project ? m_project->FindItemContext(const_cast<CProjectItem&>(*this)) : nullptr;
}

// Adds to what out already holds instead of clearing it. A context that serves several targets
// goes in once, and numbers whose context is gone are left out.
MgErr CProject::GetAllContextsForProject(std::vector<QXContext*>* out) {
    if (!out) {
        DbgMsg(kDWarn) << "Do not pass NULL to CProject::GetAllContextsForProject";
        return kErrGeneric;
    }
    for (const ItemContext& one : m_contexts) {
        QXContext* const context = FindContext(one.context);
        if (context && std::ranges::find(*out, context) == out->end()) out->push_back(context);
    }
    return kErrNone;
}

// A context can be shared by projects. The first one in the order of All() is then the answer.
CProject* CProject::GetProjectForContext(const QXContext& context) {
    for (CProject* const project : All())
        for (const ItemContext& one : project->m_contexts)
            if (one.context == context.GetNumber()) return project;
    return nullptr;
}
// Goes the opposite way to CreateContext: the null GUID leads back to the item from
// FindTargetItem, another GUID to the item that has it.
CProjectItem* CProject::FindMachineOf(const QXContext& context) {
    for (const ItemContext& one : m_contexts)
        if (one.context == context.GetNumber())
            return IsSame(one.target, *QXGuidNull()) ? FindTargetItem() : FindItemByGUID(one.target);
    return nullptr;
}

// Serves the two functions below. It goes from the application refnum to the context and on to its
// project, where find picks the item to wrap. The out pointer is cleared before the first lookup,
// so it is null after an early error.
template <class Find>
static MgErr GiveWrapperFor(uint32_t application, void** out, Find find) {
    if (!out) return kErrBadArg;
    *out = nullptr;
    const QXContext* const context = FindContext(ContextOfAppRefnum(application));
    if (!context) return kErrNoContext;
    CProject* const project = CProject::GetProjectForContext(*context);
    const HResult result =
        CProjectItem::GetWrapper(project ? find(*project, *context) : nullptr, reinterpret_cast<IqxProjectItem**>(out));
    // Only kHResultOK counts as success. Other results become one general error, even those that
    // are not negative.
    return result == kHResultOK ? kErrNone : kErrGeneric;
}
MgErr TargetProject(uint32_t application, void** project) {
    return GiveWrapperFor(application, project, [](CProject& its, const QXContext&) { return &its; });
}
MgErr TargetItemFromAppRef(uint32_t application, void** item) {
    return GiveWrapperFor(application, item,
                          [](CProject& its, const QXContext& context) { return its.FindMachineOf(context); });
}

void CProject::ReleaseContexts() {
    // The list is emptied before the first release, so code that runs during one finds no contexts
    // in the project.
    for (const ItemContext& one : std::exchange(m_contexts, {})) {
        QXContext* const context = FindContext(one.context);
        if (!context) continue;
        // Others may hold the context for longer, but its settings end with the project's document.
        if (SettingsPtr& settings = context->Parts().settings; dynamic_cast<CProjectCfgAccess*>(settings.get()))
            settings.reset();
        // Gives back the reference from RegisterProjectContext. It comes last because the context
        // may end here, and its settings could not be reached afterwards.
        context->ReleaseRef();
    }
}

// Goes from the type's name to its one provider, from there to the device's object and then to the
// context inside. The caller gets a reference to release.
MgErr CProject::GetTargetExeContext(const std::string& typeName, const std::string& device, QXContext** out) {
    // The single answer for failures at whatever step. Most of them leave out as it was, so the
    // result must be tested first.
    constexpr int32_t kNone = -1;
    const QXGuidType type = GetItemTypeFromName(typeName);
    QXGuidType* ids = nullptr;
    uint32_t count = 0;
    if (!m_orvel || m_orvel->GetProvidersForCategory(&type, 1, &ids, &count) < 0) return kNone;
    const GuidList providers = TakeGuids(ids, count);
    InterfaceRef<IUnknown> provider, object;
    InterfaceRef<IqxProjectExeDeviceProvider> devices;
    InterfaceRef<IqxContextInternal> context;
    // Exactly one provider must serve the type: with none there is nobody to ask, and with two
    // there is no rule for choosing.
    if (providers.size() != 1 || m_orvel->GetProviderByID(providers[0], provider.Var()) < 0 || !provider ||
        provider->QueryInterface(kIqxProjectExeDeviceProviderId, reinterpret_cast<void**>(devices.Var())) < 0)
        return kNone;
    // A Pascal string keeps its length in one byte, so at most 255 characters follow it, 256 bytes
    // together.
    uint8_t name[256];
    CToPStr(device.c_str(), name);
    if (devices->GetExeDevice(type, name, object.Var()) < 0 || !object ||
        object->QueryInterface(kIqxContextInternalId, reinterpret_cast<void**>(context.Var())) < 0)
        return kNone;
    *out = context->GetQXContext();
    // The object and its faces are released on return, so the context needs a reference of its own
    // before that.
    if (!*out) return kNone;
    (*out)->AddRef();
    return kErrNone;
}
