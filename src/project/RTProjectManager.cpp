#include "project/RTProjectManager.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <thread>

#include "BIMG/BIMGLoader.h"
#include "BIMG/BIMGLoaderManager.h"
#include "archives/QXFileContainer.h"
#include "libraries/ItemTypeNames.h"
#include "libraries/LibraryLoading.h"
#include "libraries/ProjectData.h"
#include "libraries/ProjectXMLFormat.h"
#include "linker/FileLocator.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "project/ComObject.h"
#include "project/Deployment.h"
#include "project/DeploymentModel.h"
#include "project/LibraryDefaults.h"
#include "project/PocoManager.h"
#include "project/ProjectItemPropertyBag.h"
#include "project/ProjectItemUtils.h"
#include "project/ProjectRegistrar.h"
#include "project/ProjectTexts.h"
#include "project/ProjectUtils.h"
#include "project/Providers.h"
#include "project/RTProject.h"
#include "project/RTProjectServerSite.h"
#include "qxrt/Errors.h"
#include "wuq_shared/osdep/SharedLibrary.h"
#include "wuq_shared/osdep/WideStr.h"

using zd::pemso::osdep::SharedLibrary;

namespace {

using Element = CProjectDataItem::Ref;
constexpr size_t kLongestAddress = 255;
constexpr size_t kMostNested = 100;    // how many libraries may be within each other
constexpr size_t kDeepestItem = 1000;  // counts all items above it
constexpr uint32_t kMostFiles = 10000;

// The state of one deployment. Objects of the framework module are released before that is unloaded.
class RTProjectManagerContext {
public:
    ~RTProjectManagerContext() { TearDown(); }
    MgErr BuildRTProject(const std::vector<PathRef>& paths, const std::string& address);
    MgErr DeployRTProjectItems();
    MgErr DeviceDeployProjectItems();

private:
    MgErr OpenOrvel();
    MgErr CreateProjectFromLibraries(const std::vector<PathRef>& paths, const std::string& address);
    MgErr AddTargetItem(CProjectData& document, const std::string& address, Element* out);
    MgErr AddLibrary(CProjectData& document, CProjectDataItem& target, const PathRef& path);
    MgErr ExpandLibraryItems(const CProjectDataItem& item, std::vector<PathRef>* open, size_t depth = 0);
    MgErr AttachProviders();
    MgErr PrepareDeploymentExperts();
    MgErr CollectRecords(std::vector<ItemIdentifier>* records);
    void TearDown();

    std::unique_ptr<SharedLibrary> m_module;
    InterfaceRef<IpzOrvel4> m_orvel;
    InterfaceRef<CRTProjectServerSite> m_site;
    InterfaceRef<CRTProject> m_project;
    struct Library {
        PathRef path;
        Element item;
    };
    std::vector<Library> m_libraries;
    uint32_t m_filesLeft = kMostFiles;  // limits the work: a few small libraries could list each other many times
};

template <class Visit>
void TellProviders(IpzOrvel4* orvel, const Visit& visit) {
    VisitProviders(orvel, [&](HResult, IUnknown* provider, const QXGuidType&) {
        const InterfaceRef its(QueryFor<IqxProjectProvider>(provider, kIqxProjectProviderId));
        if (its) visit(*its.Get());
        return true;
    });
}

MgErr RTProjectManagerContext::BuildRTProject(const std::vector<PathRef>& paths, const std::string& address) {
    MgErr err = OpenOrvel();
    if (!err) UpdateItemTypeNamesFromOrvel(m_orvel.Get());
    if (!err) err = CreateProjectFromLibraries(paths, address);
    for (size_t i = 0; i < m_libraries.size() && !err; i++) {
        std::vector<PathRef> open = {m_libraries[i].path};
        err = ExpandLibraryItems(*m_libraries[i].item, &open);
    }
    if (!err) err = AttachProviders();
    return err ? err : PrepareDeploymentExperts();
}

MgErr RTProjectManagerContext::OpenOrvel() {
    using GetOrvel = HResult (*)(IpzsRegistrar * registrar, IUnknown * *out);
    WideStrHolder path;
    path.Attach(NewWideStr(GetOrvelModulePath()), true);
    m_module = std::make_unique<SharedLibrary>(path.ToString(), true);
    if (!m_module->IsLoaded()) return kErrNoProjectFramework;
    const auto entry = reinterpret_cast<GetOrvel>(m_module->GetSymbol("pzGetOrvel2", true));
    const InterfaceRef registrar(NewComObject<CProjectRegistrar>(CProjectRegistrar::kRunsProjects));
    InterfaceRef<IUnknown> object;
    if (!entry || entry(registrar.Get(), object.Var()) < 0) return kErrBadArg;
    m_orvel.Reset(QueryFor<IpzOrvel4>(object.Get(), kIpzOrvel4Id));
    const InterfaceRef ui(QueryFor<IpzOrvelUI>(object.Get(), kIpzOrvelUIId));
    if (!m_orvel || !ui) return kErrBadArg;
    m_site.Reset(NewComObject<CRTProjectServerSite>());
    ui->SetServerSite(m_site.Get());
    m_orvel->AdviseChangeSink(m_site.Get());
    return kErrNone;
}

// Making the project.

MgErr RTProjectManagerContext::AddTargetItem(CProjectData& document, const std::string& address, Element* out) {
    constexpr int32_t kProjectTexts = 33400, kThisMachine = 281;
    const Element root = document.GetRootItem();
    std::string name = GetAppIndString(kProjectTexts, kThisMachine);
    if (name.empty()) name = "My Computer";
    if (!root) return kErrBadArg;
    if (root->AppendChild(document.CreateItem(GuidToBracedText(kItemTypeThisMachine), name), out)) return kErrNoMemory;
    (*out)->SetString("alias.name", name, true);
    if (!address.empty()) (*out)->SetBool("specify.custom.address", true, true);
    (*out)->SetString("alias.value", address.empty() ? "127.0.0.1" : address, true);
    return kErrNone;
}

// Finds the library in the image of the running application, which has its elements instead of a file.
std::shared_ptr<CProjectData> FindInApplication(const PathRef& path) {
    const BIMGLoaderManagerUser user;
    const std::shared_ptr<BIMGLoader> image = FindImageOfItem(path);
    return image && !image->IsPackedLibrary() && !image->LoadTo(BIMGLoader::kResources) ? image->GetLibrary(path)
                                                                                        : nullptr;
}
MgErr LoadLibraryDocument(const PathRef& path, std::shared_ptr<CProjectData>* out) {
    *out = FindInApplication(path);
    if (!*out)
        if (const MgErr err = LoadDomFromURL(path, true, kAcceptOlderDocument, out)) return err;
    const Element& root = (*out)->GetRootItem();
    if (!root || (root->GetKind() != kLibraryItem && root->GetKind() != kNewLibraryItem)) return kErrBadArg;
    return CheckLibraryFileVersion((*out)->GetVersion());
}

// Gives variables their names, and the version that wrote their settings. Handles from the file are removed, since they
// may belong to other variables; new ones are made later.
void StampItemsWithVersion(CProjectDataItem& item, uint32_t version) {
    if (QXGuidEqual(GetItemTypeFromName(item.GetType()), kItemTypeVariable)) {
        item.SetString("Name", item.GetName(), true);
        item.SetInt("version", static_cast<int32_t>(version), true);
        item.RemoveProperty(CRTProjectItem::kHandle);
        return;
    }
    const CProjectDataItem::List children = item.GetChildren();
    for (const CProjectDataItem::Ref& child : *children) StampItemsWithVersion(*child, version);
}
MgErr AddMembers(CProjectDataItem& library, CProjectData& document) {
    const CProjectDataItem::List members = document.GetRootItem()->GetChildren();
    for (const CProjectDataItem::Ref& member : *members) {
        CProjectDataItem::Ref added;
        if (library.AppendChild(member, &added)) return kErrNoMemory;
        StampItemsWithVersion(*added, document.GetVersion());
    }
    LeadReferencesToCopies(*document.GetRootItem(), library);
    return kErrNone;
}

MgErr RTProjectManagerContext::AddLibrary(CProjectData& document, CProjectDataItem& target, const PathRef& named) {
    const PathRef path = RealPath(named, MainContextNumber());
    std::shared_ptr<CProjectData> file;
    if (const MgErr err = LoadLibraryDocument(path, &file)) return err;
    Element library;
    const std::string type = GuidToBracedText(kItemTypeLibrary);
    if (target.AppendChild(document.CreateItem(type, file->GetRootItem()->GetName()), &library)) return kErrNoMemory;
    m_libraries.push_back({path, library});
    library->CopyPropertiesFrom(*file->GetRootItem(), false);
    InterfaceRef<ILibraryPropertyBag> usual, own;  // for settings that the file doesn't contain
    const auto keeps = std::shared_ptr<CProjectData>(std::shared_ptr<void>(), &document);
    if (CreateDatabasePropertyBag(usual.Var()) >= 0 && NewLibraryPropertyBag(keeps, library, own.Var()) >= 0)
        CopyPropertyBag(usual.Get(), own.Get(), false);
    return AddMembers(*library, *file);
}

MgErr RTProjectManagerContext::CreateProjectFromLibraries(const std::vector<PathRef>& paths,
                                                          const std::string& address) {
    const std::shared_ptr<CProjectData> document = NewProjectDocument();
    Element target;
    if (const MgErr err = AddTargetItem(*document, address, &target)) return err;
    for (const PathRef& path : paths)
        if (const MgErr err = AddLibrary(*document, *target, path)) return err;
    m_project.Reset(NewComObject<CRTProject>(document, m_orvel.Get()));
    m_site->SetProject(m_project.Get());
    return kErrNone;
}

// Reads the files of libraries within this one. open: the libraries around the item, which it must not contain again.
MgErr RTProjectManagerContext::ExpandLibraryItems(const CProjectDataItem& item, std::vector<PathRef>* open,
                                                  size_t depth) {
    const CProjectDataItem::List children = item.GetChildren();
    if (depth >= kDeepestItem) return kErrBadArg;
    for (const Element& child : *children) {
        if (!QXGuidEqual(GetItemTypeFromName(child->GetType()), kItemTypeLibrary)) {
            if (const MgErr err = ExpandLibraryItems(*child, open, depth + 1)) return err;
            continue;
        }
        std::string url;
        if (child->GetURL(&url)) return kErrBadArg;
        const PathRef path = RealPath(PathRef(url, PathRefFormatDisplay()), MainContextNumber());
        const auto isIt = [&](const PathRef& one) { return one.Compare(path, PathRef::kExact); };
        if (std::ranges::any_of(*open, isIt) || open->size() >= kMostNested || !m_filesLeft--) return kErrBadArg;
        std::shared_ptr<CProjectData> file;
        MgErr err = LoadLibraryDocument(path, &file);
        if (!err) err = AddMembers(*child, *file);
        open->push_back(path);
        if (!err) err = ExpandLibraryItems(*child, open, depth + 1);
        open->pop_back();
        if (err) return err;
    }
    return kErrNone;
}

// Preparing the providers.

MgErr RTProjectManagerContext::AttachProviders() {
    MgErr err = kErrNone;
    const HResult listed = VisitProviders(m_orvel.Get(), [&](HResult result, IUnknown* provider, const QXGuidType&) {
        const InterfaceRef its(QueryFor<IqxProjectContextCreator>(provider, kIqxProjectContextCreatorId));
        if (result < 0 || (its && its->CreateContexts(m_project.Get(), m_site.Get()) < 0)) err = kErrBadArg;
        return !err;
    });
    if (listed < 0 || err) return kErrBadArg;
    TellProviders(m_orvel.Get(), [this](IqxProjectProvider& provider) {
        provider.InitializeOpenProject(m_project.Get());
        provider.ProjectLoaded(m_project.Get());
    });
    return kErrNone;
}

// Checks that the experts and the copy framework can be loaded, since no deployment works without them.
MgErr RTProjectManagerContext::PrepareDeploymentExperts() {
    std::vector<CopyExpert> experts;
    CopyFramework framework;
    const bool isReady = CollectDeploymentExperts(m_orvel.Get(), &experts) >= 0 &&
                         LoadCopyFramework(m_orvel.Get(), experts, &framework) >= 0;
    return isReady ? kErrNone : MgErr{kErrBadArg};
}

void RTProjectManagerContext::TearDown() {
    if (m_orvel && m_site) {
        InterfaceRef<IUnknown> object;
        InterfaceRef<IEnumZDIM> items;
        if (m_orvel->GetCleanupObject(object.Var()) >= 0 && m_orvel->EnumItemRecords(items.Var()) >= 0) {
            const InterfaceRef cleanup(QueryFor<IpzItemCleanup>(object.Get(), kIpzItemCleanupId));
            for (ItemIdentifier item; cleanup && items && !items->Next(1, &item, nullptr);) cleanup->ReleaseItem(&item);
        }
        if (m_project)
            TellProviders(m_orvel.Get(),
                          [this](IqxProjectProvider& provider) { provider.ProjectClosing(m_project.Get()); });
        m_orvel->UnadviseChangeSink(m_site.Get());
        const InterfaceRef ui(QueryFor<IpzOrvelUI>(m_orvel.Get(), kIpzOrvelUIId));
        if (ui) ui->ClearServerSite(m_site.Get());
    }
    if (m_site) m_site->SetProject(nullptr);
    if (m_project) m_project->Close();
    m_libraries.clear();
    m_project.Reset();
    m_site.Reset();
    m_orvel.Reset();
    m_module.reset();
}

// Deploying the items.

MgErr CollectItemRecords(IqxProjectItem& item, std::vector<ItemIdentifier>* records) {
    ItemIdentifier identity;
    InterfaceRef<IqxEnumProjectItem> children;
    if (item.GetIM(&identity) < 0) return kErrBadArg;
    records->push_back(identity);
    if (item.EnumChildren(children.Var()) < 0) return kErrBadArg;
    for (; children;) {
        InterfaceRef<IqxProjectItem> child;
        const HResult result = children->Next(1, child.Var(), nullptr);
        if (result < 0) return kErrBadArg;
        if (result || !child) break;
        if (child->GetIM(&identity) < 0) return kErrBadArg;
        if (IsVIKindType(identity.type)) continue;
        if (const MgErr err = CollectItemRecords(*child.Get(), records)) return err;
    }
    return kErrNone;
}

// Collects all items below the machine.
MgErr RTProjectManagerContext::CollectRecords(std::vector<ItemIdentifier>* records) {
    InterfaceRef<IqxProjectItem> target;
    if (m_project->GetDefaultItem(target.Var()) < 0) return kErrBadArg;
    if (const MgErr err = CollectItemRecords(*target.Get(), records)) return err;
    records->erase(records->begin());  // removes the machine itself
    return records->empty() ? MgErr{kErrBadArg} : MgErr{kErrNone};
}

MgErr RTProjectManagerContext::DeployRTProjectItems() {
    DeployRequest request = {static_cast<IqxProject*>(m_project.Get()), m_orvel.Get(), {}};
    if (const MgErr err = CollectRecords(&request.items)) return err;
    const HResult result = DeployProjectItems(request);
    return result < 0 || result == 1 ? MgErr{result} : MgErr{kErrNone};
}

MgErr RTProjectManagerContext::DeviceDeployProjectItems() {
    InterfaceRef<IUnknown> provider;
    std::vector<ItemIdentifier> items;
    if (m_orvel->GetProviderByID(kDeviceProvider, provider.Var()) < 0) return kErrBadArg;
    const InterfaceRef its(QueryFor<IqxProjectDeviceDeployment>(provider.Get(), kIqxProjectDeviceDeploymentId));
    if (!its) return kErrBadArg;
    if (const MgErr err = CollectRecords(&items)) return err;
    return its->DeployItems(static_cast<uint32_t>(items.size()), items.data()) < 0 ? MgErr{kErrBadArg}
                                                                                   : MgErr{kErrNone};
}

// Allows only one deployment at a time in the process.
std::mutex gDeploys;
std::atomic<std::thread::id> gDeployer;  // the thread that holds gDeploys

}  // namespace

MgErr DeployRTProjectFromPaths(const std::vector<PathRef>& libraries, const std::string& address, RTDeployment how) {
    if (libraries.empty()) return kErrNone;
    if (address.size() > kLongestAddress || gDeployer == std::this_thread::get_id()) return kErrBadArg;
    const std::lock_guard hold(gDeploys);
    const struct Deployer {
        Deployer() { gDeployer = std::this_thread::get_id(); }
        ~Deployer() { gDeployer = std::thread::id(); }
    } deployer;
    return TryMgErr([&] {
        RTProjectManagerContext record;
        const MgErr err = record.BuildRTProject(libraries, address);
        if (err) return err;
        return how == RTDeployment::kToDevice ? record.DeviceDeployProjectItems() : record.DeployRTProjectItems();
    });
}
