#include "project/ProjectUtils.h"

#include <dlfcn.h>
#include <algorithm>
#include <cstdlib>
#include <map>

#include "QXManager/Images.h"
#include "actions/BusyCursor.h"
#include "archives/PseudoPaths.h"
#include "context/ContextService.h"
#include "context/LogicalFolders.h"
#include "libraries/ItemTypeNames.h"
#include "linker/LinkIdentity.h"
#include "linker/PathRedirecter.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "project/ComObject.h"
#include "project/ItemIdentifiers.h"
#include "project/Project.h"
#include "project/ProjectModel.h"
#include "project/ProjectRegistrar.h"
#include "project/ProjectServerSite.h"
#include "project/ProjectTexts.h"
#include "tdcore/QualifiedName.h"
#include "vi/VI.h"
#include "vi/VISet.h"
#include "wuq_shared/osdep/SharedLibrary.h"
#include "wuq_shared/osdep/WideStr.h"

using zd::pemso::WideString;
using zd::pemso::osdep::SharedLibrary;

uint64_t MainContextNumber() {
    const QXContext* const context = GetMainContext();
    return context ? context->GetNumber() : 0;
}

// Loading the framework module.

static CProjectRegistrar* gRegistrar;  // holds a reference

std::string GetOrvelModulePath() {
    PathRef path = CreatePseudoPath(kPseudoResource, "Framework", "libqxOrvel.so");
    return ResolvePseudoPath(path, MainContextNumber()).ToString();
}

using GetOrvel = HResult (*)(IpzsRegistrar* registrar, IUnknown** out);

// The module is loaded once, and stays loaded; if that fails, it isn't tried again.
static GetOrvel FindOrvelEntry() {
    static const SharedLibrary* module;
    if (!module) {
        DbgMsg(kDPrintf) << "Loading qxOrvel";
        const WideStrHolder path(zd::pemso::Utf8String(GetOrvelModulePath().c_str()).ToWide());
        module = new SharedLibrary(path.ToString(), false);
    }
    if (!module->IsLoaded()) {
        const char* const reason = dlerror();
        DbgMsg(kDPrintf) << "ERROR! " << (reason ? reason : "") << "\n";
        DbgMsg(kDPrintf) << "ERROR! qxOrvel could not load\n";
        return nullptr;
    }
    return reinterpret_cast<GetOrvel>(module->GetSymbol("pzGetOrvel2", true));
}

HResult GetProjectOrvel(IpzOrvel4** orvel, CProjectServerSite** site) {
    *orvel = nullptr;
    *site = nullptr;
    HResult result = kHResultFail;
    const MgErr err = TryMgErr([&] {
        if (!gRegistrar) gRegistrar = NewComObject<CProjectRegistrar>(CProjectRegistrar::kEditsProjects);
        result = gRegistrar->CacheProviders();
        // It looks for modules only once, and they may be there for the next project.
        if (result < 0) std::exchange(gRegistrar, nullptr)->Release();
        const GetOrvel entry = result < 0 ? nullptr : FindOrvelEntry();
        if (!entry) return void(result = kHResultFail);
        InterfaceRef<IUnknown> object;
        result = entry(gRegistrar, object.Var());
        if (result < 0) return;
        *orvel = QueryFor<IpzOrvel4>(object.Get(), kIpzOrvel4Id);
        if (!*orvel) return void(result = kHResultFail);
        *site = CProjectServerSite::New();
        const InterfaceRef ui(QueryFor<IpzOrvelUI>(object.Get(), kIpzOrvelUIId));
        if (ui) ui->SetServerSite(*site);
        (*orvel)->AdviseChangeSink(*site);
    });
    if (!err) return result;
    if (*orvel) (*orvel)->Release();
    *orvel = nullptr;
    return kHResultNoMemory;
}

void ReleaseProjectOrvel(IpzOrvel4* orvel, CProjectServerSite* site) {
    if (orvel && site) {
        orvel->UnadviseChangeSink(site);
        const InterfaceRef ui(QueryFor<IpzOrvelUI>(orvel, kIpzOrvelUIId));
        if (ui) ui->ClearServerSite(site);
    }
    if (site) {
        site->DetachProject();
        site->Release();
    }
    if (orvel) orvel->Release();
}

class Projects_Service final : public RefcountedServiceObject_T<Projects_Service> {
    const char* GetName() const override { return "Projects"; }
    MgErr Uninitialize() override {
        for (CProject* const project : std::vector<CProject*>(CProject::All()))
            if (std::ranges::find(CProject::All(), project) != CProject::All().end()) project->RemoveProject();
        if (CProjectRegistrar* const registrar = std::exchange(gRegistrar, nullptr)) registrar->Release();
        for (const auto& [name, image] : std::exchange(GetProjectIcons(), {})) IRelease(image);
        return kErrNone;
    }
};
IServiceObject* GetProjectsService() {
    return Projects_Service::Instance();
}

// Folders and icons.

const PathRef& GetProvidersDirectory() {
    static const PathRef& folder = *new PathRef(CreatePseudoPath(kPseudoResource, "Framework", "Providers"));
    return folder;
}

std::map<std::string, int32_t>& GetProjectIcons() {
    static auto& icons = *new std::map<std::string, int32_t>;
    return icons;
}
int32_t GetProviderIcon(const std::string& name) {
    std::map<std::string, int32_t>& cache = GetProjectIcons();
    if (const auto found = cache.find(name); found != cache.end()) return found->second;
    if (name.find(".png") == std::string::npos) return 0;
    PathRef path = GetProvidersDirectory();
    path.Append("Icons");
    if (path.AppendName(name)) return 0;
    const AutoPath file(ResolvePseudoPath(path, MainContextNumber()));
    int32_t image = 0;
    if (IGetFile(file, &image, 0) || !image) return 0;
    return cache[name] = image;
}

int32_t ItemIconForType(const QXGuidType& type, uint32_t n) {
    constexpr struct {
        const char* file;
        QXGuidType type;
    } kIcons[] = {{"Build Specs.png", kItemTypeBuild}, {"Warning.png", kItemTypeDummy},
                  {"UDClass.png", kItemTypeClass},     {"UDInterface.png", kItemTypeClass},
                  {"qxlib.png", kItemTypeLibrary},     {"Folder.png", kItemTypeFolder},
                  {"OpenFolder.png", kItemTypeFolder}, {"Dependencies.png", kItemTypeDependencies},
                  {"Project.png", kItemTypeProject}};
    for (const auto& icon : kIcons)
        if (QXGuidEqual(icon.type, type) && !n--) return GetProviderIcon(icon.file);
    return 0;
}

// Conversions.

PathRef PathFromWide(const wchar_t* text) {
    const std::string utf8 = Utf8FromWide(text);
    return utf8.empty() ? PathRef() : PathRef(utf8, PathRefFormatPlatformIndependent());
}
HResult GivePath(const PathRef& path, wchar_t** out) {
    if (!out) return kHResultNullPointer;
    *out = nullptr;
    std::string text;
    if (path.ToStringInFormat(&text, PathRefFormatPlatformIndependent())) return kHResultFail;
    return GiveWideStr(text, out);
}
HResult ResolvePseudoPathText(const wchar_t* text, uint64_t context, wchar_t** out) {
    if (!out) return kHResultNullPointer;
    *out = nullptr;
    HResult result = kHResultFail;
    TryMgErr([&] {
        const PathRef path = PathFromWide(text);
        if (path.IsAPath()) result = GivePath(ResolvePseudoPath(path, context), out);
    });
    return result;
}
HResult GetSymbolicRootText(uint32_t index, wchar_t** out) {
    if (!out) return kHResultNullPointer;
    *out = nullptr;
    if (index > kPseudoFoundVI) return kHResultBadArg;
    return GiveWideStr("/" + CreatePseudoPath(static_cast<PseudoPathType>(index)).ItemAt(0), out);
}

LinkIdentity NameRecordToLinkIdentity(const QualifiedNameRecord& record, uint64_t context) {
    QualifiedName name;
    for (uint32_t i = 0; record.names && i < record.count; i++) {
        const std::string one = Utf8FromWide(record.names[i]);
        if (name.InsertBytes(one.data(), one.size(), name.Size())) return {};
    }
    const PathRef path = PathFromWide(record.path);
    const AutoPath file(path);
    return LinkIdentity::Intern(name, context, path.IsAPath() ? file.Get() : nullptr);
}

HResult LinkIdentityToNameRecord(const LinkIdentity& identity, QualifiedNameRecord* out) {
    const QualifiedName& name = identity.GetQualifiedName();
    std::vector<std::string> names;
    for (int32_t i = 0; i < name.Size(); i++) names.push_back(name[i]);
    if (const HResult result = GiveTexts(names, &out->count, &out->names)) return result;
    out->path = nullptr;
    HResult result = kHResultOK;
    if (identity.GetPath()) {
        const AutoPath path{PathRef(identity.GetPath())};
        PathToPseudoOrRelPath(path, nullptr, 0, nullptr);
        result = GivePath(PathRef(path.Get()), &out->path);
    }
    if (result < 0) {
        FreeTexts(std::exchange(out->names, nullptr), std::exchange(out->count, 0));
        return kHResultNoMemory;
    }
    return kHResultOK;
}

std::string ReduceToContainerPath(const std::string& given, uint32_t* state) {
    std::string path = given;
    if (IsRedirectionActive() && !path.empty())
        path = RedirectPath(PathRef(path, PathRefFormatPlatformIndependent()), Redirection::kToComponent)
                   .ToString(PathRefFormatPlatformIndependent());
    std::string upper = path;
    for (char& c : upper) c = c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c;
    for (const std::string_view extension : {".VPK", ".QXCLASS", ".QXSC"}) {
        size_t end = std::string::npos;
        for (size_t at = 0; (at = upper.find(extension, at)) != std::string::npos; at++) {
            const size_t after = at + extension.size();
            if (after == upper.size() || upper[after] == '/') {
                end = after;
                break;
            }
        }
        if (end == std::string::npos) continue;
        const std::string container = path.substr(0, end);
        const PathRef file(container, PathRefFormatPlatformIndependent());
        uint32_t kind = file.IsFolder() ? 2 : file.Exists() ? 1 : 0;
        if (kind && state) *state = kind;
        if (!kind) kind = state ? *state : 1;
        return kind == 1 ? container : path;
    }
    return path;
}

HResult EnumeratePathEntries(const wchar_t* folder, uint64_t context, uint32_t* count, wchar_t*** out) {
    if (!count || !out) return kHResultNullPointer;
    *count = 0;
    *out = nullptr;
    HResult result = kHResultFail;
    TryMgErr([&] {
        const PathRef path = ResolvePseudoPath(PathFromWide(folder), context);
        if (!path.IsFolder()) return;
        const FolderNames names = ReadFolder(path);
        std::vector<std::string> entries;
        for (const auto* list : {&names.folders, &names.files})
            for (const std::string& name : *list) {
                PathRef entry = path;
                entry.AppendName(name);
                entries.push_back(entry.ToString(PathRefFormatPlatformIndependent()));
            }
        std::ranges::sort(entries);
        result = GiveTexts(entries, count, out);
    });
    return result;
}

// Objects of modules.

static ItemIdentifier IdentityOf(IUnknown* object) {
    ItemIdentifier identity;
    if (const InterfaceRef itemUI(QueryFor<IpzItemUI3>(object, kIpzItemUI3Id)); itemUI) {
        itemUI->GetItemID(&identity);
    } else if (const InterfaceRef item(QueryFor<IqxProjectItem>(object, kIqxProjectItemId)); item) {
        item->GetIM(&identity);
    } else {
        DbgMsg(kDWarnInternal) << "an object that is no item";
    }
    return identity;
}
QXGuidType GetObjectID(IUnknown* object) {
    return IdentityOf(object).id;
}
QXGuidType GetObjectTypeID(IUnknown* object) {
    return IdentityOf(object).type;
}

// Kinds of files.

uint32_t GetVIFileKind(const VirtualInstrument* vi, const LinkIdentity& identity) {
    const uint32_t named = PathStringTypeFromExtension(identity.GetName());
    if (!vi) vi = FindVIByIdentity(identity);
    if (vi && vi->IsControlVI()) return vi->flags & viTemplate ? FourCC("sVCC") : FourCC("QXCC");
    if (vi && vi->IsStandardVI())
        return vi->flags & viTemplate ? FourCC("sVIN") : named == FourCC("VIMA") ? named : FourCC("QXIN");
    const AutoPath path(identity.GetPath() ? PathRef(identity.GetPath()) : PathRef());
    FInfoRec info;
    if (named == FourCC("sVCC") || named == FourCC("sVIN") || named == FourCC("VIMA") || !identity.GetPath() ||
        FGetInfo(path, &info) || !info.type)
        return named;
    return info.type;
}

uint32_t GetItemFileKind(CProjectItem* item) {
    if (!item || !item->TypeHas(kTypeIsFile)) return 0;
    const LinkIdentity identity = item->GetLinkIdentity();
    return identity.IsNull() ? 0 : GetVIFileKind(nullptr, identity);
}

uint32_t TestProjectInternalOptions(uint32_t mask) {
    return static_cast<uint32_t>(GetSetting("projectInternalOptions")) & mask;
}

ProjectBusyScope::ProjectBusyScope() : m_wasBusy(EditorStillBusy(1)) {}
ProjectBusyScope::~ProjectBusyScope() {
    EditorStillBusy(m_wasBusy);
}
