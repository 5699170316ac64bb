// The services that modules get from a project's site: contexts, VIs, items, icons and paths.
#include <cstdlib>
#include <unordered_map>

#include "context/AppState.h"
#include "context/CompNode.h"
#include "context/ContextParts.h"
#include "context/ContextService.h"
#include "dialogs/NameDialog.h"
#include "libraries/QXLibrary.h"
#include "linker/LinkIdentity.h"
#include "linker/LinkObj.h"
#include "linker/PathRedirecter.h"
#include "linker/RenameVI.h"
#include "mgcore/DataBuffers.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Endianizer.h"
#include "mgcore/QXExcept.h"
#include "project/ComObject.h"
#include "project/DeployDialog.h"
#include "project/Deployment.h"
#include "project/DeploymentFramework.h"
#include "project/IconOverlays.h"
#include "project/ItemIdentifiers.h"
#include "project/Project.h"
#include "project/ProjectCfgAccess.h"
#include "project/ProjectContext.h"
#include "project/ProjectItemPropertyBag.h"
#include "project/ProjectModel.h"
#include "project/ProjectRefs.h"
#include "project/ProjectServerSite.h"
#include "project/ProjectSymbols.h"
#include "project/ProjectTexts.h"
#include "project/ProjectUtils.h"
#include "project/ProjectVICall.h"
#include "qxrt/Files.h"
#include "qxrt/ImageData.h"
#include "qxrt/References.h"
#include "server/ProjectRefs.h"
#include "tdcore/QXData.h"
#include "tdcore/QualifiedName.h"
#include "tdcore/QxVariant.h"
#include "vi/VISet.h"
#include "wuq_shared/Allocation.h"
#include "wuq_shared/osdep/WideStr.h"

static uint64_t NumberOfContext(const CProject* project) {
    const QXContext* const context = project ? project->GetContext() : GetMainContext();
    return context ? context->GetNumber() : 0;
}

// Contexts.

HResult CProjectServerSite::GetProjectContext(uint64_t, uint64_t, IqxContext** out) {
    if (!out) return kHResultNullPointer;
    *out = nullptr;
    QXContext* const context = m_project ? m_project->GetContext() : nullptr;
    return context ? NewContextWrapper(*context, out) : kHResultFail;
}

HResult CProjectServerSite::GetContextByName(const wchar_t* name, IqxContext** out) {
    if (!name || !out) return kHResultNullPointer;
    *out = nullptr;
    std::vector<QXContext*> contexts;
    if (!m_project || m_project->GetAllContextsForProject(&contexts)) return kHResultFail;
    const std::string wanted = Utf8FromWide(name);
    for (QXContext* const context : contexts)
        if (context->GetName() == wanted) return NewContextWrapper(*context, out);
    return kHResultFail;
}

// Adds a module's symbols to a context; they come before those that the context has already.
static void AddSymbols(uint64_t context, IqxProjectSymbols* symbols) {
    QXTarget* const target = FindTargetOf(context);
    if (!target) return;
    PPSymbolService& service = target->GetSymbolService();
    auto adapter = std::make_shared<CProjectSymbolsAdapter>(symbols, service.GetProvider(context));
    service.RegisterProvider(context, std::move(adapter), true);
}

// Makes a context on another machine. Without a given configuration, it gets the settings of the project's item. A
// configuration that a module stores in its own way isn't supported.
HResult CProjectServerSite::CreateContext(const wchar_t* name, const wchar_t* targetType, uint64_t, uint64_t,
                                          const wchar_t* address, uint32_t kind, const wchar_t*, const wchar_t*,
                                          uint64_t, uint32_t options, uint64_t, IUnknown* configuration,
                                          IUnknown* symbolsOf, QXGuidType itemId, IqxContext** out) {
    if (!out) return kHResultNullPointer;
    *out = nullptr;
    if (!m_project) return kHResultFail;
    const InterfaceRef symbols(QueryFor<IqxProjectSymbols>(symbolsOf, kIqxProjectSymbolsId));
    const InterfaceRef bag(QueryFor<IqxProjectPropertyBag>(configuration, kIqxProjectPropertyBagId));
    const CProjectItem* const item = m_project->FindItemByGUID(itemId);
    const CProjectDataItem::Ref settings = configuration ? GetElementOfPropertyBag(bag.Get())
                                           : item        ? item->GetDataItem()
                                                         : nullptr;
    if ((symbolsOf && !symbols) || (configuration && !settings)) return kHResultFail;
    HResult result = kHResultFail;
    TryMgErr([&] {
        ContextRequest request;
        request.name = Utf8FromWide(name);
        request.openId = itemId;
        request.flags = (options & kSiteContextReads ? uint32_t{kApplyChanges_ReaderContext} : 0) |
                        (options & kSiteContextParticipatesNot ? uint32_t{kApplyChanges_NoParticipation} : 0) |
                        (options & kSiteContextIsPrivate ? uint32_t{kPrivateContext} : 0) |
                        (options & kSiteContextBuilds ? uint32_t{kBuildContext} : 0);
        if (settings) request.settings = std::make_shared<CProjectCfgAccess>(settings);
        TargetOrigin origin;
        origin.name = Utf8FromWide(address);
        origin.id = itemId;
        origin.settings = request.settings;
        MgErr err = kErrNone;
        QXContext* const context = OpenPxQXContextObj(&err, QXSystem::GetOrCreateSystem({}, true),
                                                      Utf8FromWide(targetType), kind, origin, request);
        if (!context) return;
        m_project->RegisterProjectContext(itemId, *context);  // also adds the project's symbols
        if (symbols) AddSymbols(context->GetNumber(), symbols.Get());
        result = NewContextWrapper(*context, out);
        context->ReleaseRef();
    });
    return result;
}

// VIs.

HResult CProjectServerSite::CreateVICall(const wchar_t* path, IqxVirtualInstrumentCall** out) {
    if (!out) return kHResultNullPointer;
    *out = nullptr;
    IqxVirtualInstrumentCall3* call = nullptr;
    const HResult result = NewVICallFromPath(PathFromWide(path), &call);
    *out = call;
    return result;
}

HResult CProjectServerSite::GetVirtualInstrument(const wchar_t* name, IqxVirtualInstrument** out) {
    if (!name || !out) return kHResultNullPointer;
    *out = nullptr;
    QualifiedName names;
    if (names.SetFromString(Utf8FromWide(name))) return kHResultFail;
    const LinkIdentity identity = LinkIdentity::Intern(names, NumberOfContext(m_project), nullptr);
    VirtualInstrument* const vi = FindVIByIdentity(identity);
    return vi ? NewVIWrapper(*vi, out) : 1;
}

// Items.

HResult CProjectServerSite::GetProjectItem(QXGuidType id, IqxProjectItem** out) {
    if (!out) return kHResultNullPointer;
    *out = nullptr;
    CProjectItem* const item = FindProjectItemByGUID(id);
    return item ? CProjectItem::GetWrapper(item, out) : kHResultFail;
}

HResult CProjectServerSite::BindSiteItem(const CZDIM* item, uint64_t, IUnknown** out) {
    return item ? BindItemForProject(GetUtilityObject(), *item, nullptr, out) : kHResultNullPointer;
}

HResult CProjectServerSite::FindItemsByPath(const wchar_t* const* paths, uint32_t count, uint32_t* found,
                                            FoundItemRecord** out) {
    if (found) *found = 0;
    if (out) *out = nullptr;
    if (!paths || !found || !out) return kHResultNullPointer;
    if (!m_project) return kHResultFail;
    std::vector<FoundItemRecord> records;
    const MgErr err = TryMgErr([&] {
        std::unordered_multimap<std::string, uint32_t> wanted(count);
        for (uint32_t i = 0; i < count; i++) wanted.emplace(Utf8FromWide(paths[i]), i);
        const bool isRedirected = IsRedirectionActive();
        const auto visit = [&](const auto& self, CProjectItem& item) -> void {
            PathRef path = item.HasEmptyURL() ? PathRef() : item.GetResolvedPath();
            if (isRedirected && path.IsAPath()) path = RedirectPath(path, Redirection::kToComponent);
            std::string text;
            if (path.IsAPath() && !path.ToStringInFormat(&text, PathRefFormatPlatformIndependent()))
                for (auto [one, end] = wanted.equal_range(text); one != end; ++one) {
                    IqxProjectItem* wrapper = nullptr;
                    if (!CProjectItem::GetWrapper(&item, &wrapper)) records.push_back({wrapper, one->second});
                }
            for (ProjectItemIterator children(&item, true); CProjectItem* const child = children.Next();)
                self(self, *child);
        };
        if (count) visit(visit, *m_project);
    });
    if (!err && !records.empty())
        *out = static_cast<FoundItemRecord*>(std::malloc(records.size() * sizeof(FoundItemRecord)));
    if (err || (!records.empty() && !*out)) {
        for (const FoundItemRecord& one : records) one.item->Release();
        return kHResultNoMemory;
    }
    std::copy(records.begin(), records.end(), *out);
    *found = static_cast<uint32_t>(records.size());
    return kHResultOK;
}

// Renames the item's file in memory, so that everything that refers to it finds it by the new name.
HResult CProjectServerSite::RenameItemLink(const CZDIM* item, const wchar_t* name) {
    if (!item || !name) return kHResultNullPointer;
    const CProjectItem* const its = FindProjectItemByGUID(item->id);
    if (!its) return kHResultFail;
    const LinkIdentity identity = its->GetLinkIdentity();
    LinkObj* const object = FindMatchingLinkObj(identity, FileKindForType(its->GetTypeGUID()), false);
    if (!object) return kHResultOK;
    if (identity.GetPath()) DbgMsg(kDWarnInternal) << "Expected a NULL path in the linkref" << identity;
    QualifiedName names = identity.GetQualifiedName();
    const std::string text = Utf8FromWide(name);
    names.Remove(names.Size() - 1);
    if (names.Insert(text, names.Size())) return kHResultOK;
    const LinkIdentity renamed = object->GetIdentity().WithQualifiedName(names);
    if (auto* const library = dynamic_cast<QXLibrary*>(object))
        library->RenameTo(renamed);
    else if (VirtualInstrument* const vi = object->GetVI())
        ChangeVIName(*vi, renamed);  // the link object follows
    else
        object->UpdateName(renamed, true);
    return kHResultOK;
}

static MgErr FlattenVariant(const QxVariant& variant, uint32_t version, std::vector<uint8_t>* out) {
    const auto write = [&](OutputBuf* buffer) {
        QXDataWriter writer(buffer, version, GetSwappingEndianizer());
        QxVariantFlattenInternal(&variant, writer);
    };
    PreflightOutputBuf size;
    write(&size);
    out->resize(size.Count());
    StaticOutputBuf bytes(out->data(), out->size());
    write(&bytes);
    return bytes.Count() == out->size() ? kErrNone : kErrBadArg;
}

// Converts a value that one release has saved into the form of another.
HResult CProjectServerSite::ConvertItemData(IqxProjectPropertyBag* bag, const wchar_t* key, uint32_t version) {
    uint32_t size = 0;
    uint8_t* bytes = nullptr;
    if (!bag || !m_project || bag->GetBinaryProperty(key, &size, &bytes) < 0) return kHResultFail;
    std::vector<uint8_t> converted;
    const MgErr err = TryMgErr([&]() -> MgErr {
        MemInputBuf input(bytes, size);
        QXDataReader reader(&input, m_project->GetFileVersion(), NumberOfContext(m_project), GetSwappingEndianizer());
        QxVariant* variant = nullptr;
        const MgErr readErr = QxVariantReadFlattened(reader, &variant);
        const std::unique_ptr<QxVariant> holds(variant);
        return readErr || !variant ? kErrBadArg : FlattenVariant(*variant, version, &converted);
    });
    ZDFree(bytes);
    return err ? kHResultFail
               : bag->SetBinaryProperty(key, static_cast<uint32_t>(converted.size()), converted.data(), 1);
}

// Icons. Their files are in the folder of the providers.

HResult CProjectServerSite::LoadIconFromFile(const wchar_t* path, uint64_t* out) {
    if (!out) return kHResultNullPointer;
    *out = static_cast<uint32_t>(GetProviderIcon(Utf8FromWide(path)));
    return *out ? kHResultOK : kHResultFail;
}
HResult CProjectServerSite::GetItemTypeIcon(QXGuidType type, uint64_t* out, uint32_t index) {
    if (!out) return kHResultNullPointer;
    *out = static_cast<uint32_t>(ItemIconForType(type, index));
    return *out ? kHResultOK : kHResultFail;
}

HResult CProjectServerSite::ConvertIconToImage(int32_t icon, ImageData* out) {
    constexpr uint32_t kControlGround = 0x100000A;
    ImageData made = {};
    const bool isMade = out && !IImageToImageDataWithMask(icon, &made, kControlGround);
    if (isMade) std::swap(*out, made);
    IDisposeImageData(&made);
    return !isMade;
}

static HResult Compose(uint64_t* icon, std::vector<std::string> overlays, bool isWide) {
    if (!icon) return kHResultNullPointer;
    *icon = static_cast<uint32_t>(ComposeOverlayIcon(static_cast<int32_t>(*icon), overlays, isWide));
    return kHResultOK;
}
HResult CProjectServerSite::GetIconForPath(const wchar_t* path, uint64_t* out) {
    const HResult result = LoadIconFromFile(path, out);
    return result ? result : Compose(out, {}, false);
}
HResult CProjectServerSite::AddIconOverlays(uint32_t count, const wchar_t* const* names, uint64_t* icon) {
    std::vector<std::string> overlays;
    for (uint32_t i = 0; names && i < count; i++) overlays.push_back(Utf8FromWide(names[i]));
    return Compose(icon, std::move(overlays), true);
}
HResult CProjectServerSite::GetOverlayBaseIcon(uint64_t* icon) {
    return Compose(icon, {}, true);
}

// Paths.

HResult CProjectServerSite::GetSpecialDirectory(int32_t kind, wchar_t** out) {
    constexpr uint8_t kSelectors[] = {0,  1,  3,  4,  5,  6,  7,  8,  9,  10, 13, 14, 15,
                                      16, 17, 18, 19, 21, 22, 23, 24, 25, 26, 27, 28};
    if (!out) return kHResultNullPointer;
    *out = nullptr;
    const AutoPath path{PathRef(PathRef::kAbsolute)};
    const bool isKnown = kind > 0 && kind < static_cast<int32_t>(std::size(kSelectors));
    return FGetSpecialDir(isKnown ? kSelectors[kind] : 0, path) ? kHResultFail : GivePath(PathRef(path.Get()), out);
}
HResult CProjectServerSite::GetResourceDirectory(wchar_t** out) {
    if (!out) return kHResultNullPointer;
    *out = nullptr;
    const AutoPath path{PathRef(PathRef::kAbsolute)};
    return FResDir(path) ? kHResultFail : GivePath(PathRef(path.Get()), out);
}
HResult CProjectServerSite::TextToPath(const wchar_t* text, Path* out) {
    if (!out) return kHResultNullPointer;
    *out = nullptr;
    const PathRef path = PathFromWide(text);
    return path.GetRootKind() == PathRef::kNotAPath || path.CopyToPath(out) ? kHResultFail : kHResultOK;
}
HResult CProjectServerSite::DisposePath(Path path) {
    if (!path) return kHResultNullPointer;
    FDestroyPath(&path);
    return kHResultOK;
}
HResult CProjectServerSite::ResolveSitePseudoPath(const wchar_t* path, wchar_t** out) {
    return ResolvePseudoPathText(path, NumberOfContext(m_project), out);
}
HResult CProjectServerSite::GetSymbolicRoot(wchar_t** out, uint32_t index) {
    return GetSymbolicRootText(index, out);
}
HResult CProjectServerSite::EnumeratePaths(const wchar_t* folder, uint32_t* count, wchar_t*** out) {
    return EnumeratePathEntries(folder, NumberOfContext(m_project), count, out);
}

// Deployment.

static HResult MakeRequest(CProject* project, uint32_t count, const CZDIM* items, uint32_t silent,
                           InterfaceRef<IqxProjectItem>* wrapper, DeployRequest* out) {
    if (count && !items) return kHResultNullPointer;
    if (!project) return kHResultFail;
    if (const HResult result = CProjectItem::GetWrapper(project, wrapper->Var())) return result;
    *out = {wrapper->Get(), project->GetOrvel(), {}, silent != 0};
    for (uint32_t i = 0; i < count; i++) out->items.emplace_back(items[i]);
    return kHResultOK;
}
HResult CProjectServerSite::DeployItemsDefault(uint32_t count, const CZDIM* items, uint32_t silent) {
    return DeployItems(count, items, silent, 0);
}
HResult CProjectServerSite::DeployItems(uint32_t count, const CZDIM* items, uint32_t silent, uint32_t mode) {
    InterfaceRef<IqxProjectItem> wrapper;
    DeployRequest request;
    if (const HResult result = MakeRequest(m_project, count, items, silent, &wrapper, &request)) return result;
    request.mode = mode;
    return DeployProjectItems(request);
}
HResult CProjectServerSite::UndeployItems(uint32_t count, const CZDIM* items, uint32_t silent) {
    InterfaceRef<IqxProjectItem> wrapper;
    DeployRequest request;
    const HResult result = MakeRequest(m_project, count, items, silent, &wrapper, &request);
    return result ? result : UndeployProjectItems(request);
}
HResult CProjectServerSite::CreateDeploymentFramework(uint32_t count, const CZDIM* items, uint32_t mode,
                                                      IUnknown* observer, IUnknown* site,
                                                      IqxDeploymentFramework** out) {
    if (!out) return kHResultNullPointer;
    *out = nullptr;
    const InterfaceRef orvel(QueryFor<IpzOrvel4>(site, kIpzOrvel4Id));
    auto made = std::make_unique<CDeploymentFramework>();
    const HResult result = made->InitializeDeployment(count, items, mode, observer, orvel.Get());
    if (result < 0) return result;
    made->EndWithLastReference();
    made->AddRef();
    *out = made.release();
    return kHResultOK;
}
HResult CProjectServerSite::CollectCredentials(uint32_t tries, CredentialsSink* sink) {
    for (; tries; tries--) {
        const LoginAnswer answer = RunCredentialsDialog(sink);
        if (answer != LoginAnswer::kRefused) return answer != LoginAnswer::kAccepted;
    }
    return 1;
}

// Asks the user for a new name of the item. Also returns 0 when the user cancels.
HResult CProjectServerSite::RenameItem(const CZDIM* item) {
    constexpr uint32_t kNewName = 7990;
    constexpr int32_t kCancel = 3;
    if (!item) return kHResultNullPointer;
    const ItemIdentifier its(*item);
    InterfaceRef<IUnknown> object;
    const HResult result = BindItemForProject(GetUtilityObject(), its, m_project, object.Var());
    if (result < 0) DbgMsg(kDWarn) << "BindToItem failed.";
    if (result < 0) return result;
    const InterfaceRef<IpzItemUI> face(QueryFor<IpzItemUI>(object.Get(), kIpzItemUIId));
    wchar_t* text = nullptr;
    if (!face || face->GetName(&text) < 0) return kHResultOK;
    std::string name = TakeWideStr(text);
    if (!AskForName(kNewName, kCancel, &name) || name.empty()) return kHResultOK;
    const WideStrHolder wide(zd::pemso::Utf8String(name.c_str()).ToWide());
    face->SetName(wide.Get());
    return kHResultOK;
}

// Various functions.

// Only editors have a shell with windows.
HResult CProjectServerSite::GetShellWindowService(IUnknown** out) {
    if (!out) return kHResultNullPointer;
    *out = nullptr;
    return kHResultNoInterface;
}

HResult CProjectServerSite::IsNotQuitting() {
    return !GetAppQuitState();
}
HResult CProjectServerSite::GetEnvironmentFlags(uint32_t* out) {
    if (!out) return kHResultNullPointer;
    *out = 0;
    return kHResultOK;
}
HResult CProjectServerSite::Service31(void** out) {
    if (out) *out = nullptr;
    return kHResultFail;
}
HResult CProjectServerSite::PrepareDeployment(uint64_t) {
    return m_project ? kHResultOK : kHResultFail;
}
HResult CProjectServerSite::GetAttachedObject(IUnknown** out) {
    if (!out) return kHResultNullPointer;
    if (!m_attachedObject) return 1;
    *out = m_attachedObject.Get();
    (*out)->AddRef();
    return kHResultOK;
}
HResult CProjectServerSite::SetAttachedObject(IUnknown* object) {
    m_attachedObject = InterfaceRef<IUnknown>::Share(object);
    return kHResultOK;
}
HResult CProjectServerSite::SetOptionWord(uint32_t value) {
    m_optionWord = value;
    return kHResultOK;
}
HResult CProjectServerSite::GetOptionWord(uint32_t* out) {
    if (!out) return kHResultNullPointer;
    *out = m_optionWord;
    return kHResultOK;
}

// References for programs that a module runs, usually while it is handling a call. The caller must release them.

static HResult GiveRefnum(CProjectItem* item, int32_t classId, uint32_t* out) {
    if (!out) return kHResultNullPointer;
    const Held<AppRefCore> application = ResolveQXAppRef(UINT32_MAX);
    const RefsForCallee made;
    *out = item && application ? NewItemRefnum(*application, item, classId) : 0;
    return *out ? kHResultOK : kHResultFail;
}
static CProjectItem* ItemBehind(IUnknown* itemUI) {
    return itemUI ? FindProjectItemByGUID(GetObjectID(itemUI)) : nullptr;
}
HResult CProjectServerSite::GetItemProjectRefnum(IUnknown* itemUI, uint32_t* out) {
    const CProjectItem* const item = ItemBehind(itemUI);
    return GiveRefnum(item ? item->GetProject() : nullptr, kProjectRefClass, out);
}
HResult CProjectServerSite::GetItemRefnum(IUnknown* itemUI, uint32_t* out) {
    return GiveRefnum(ItemBehind(itemUI), kItemRefClass, out);
}
HResult CProjectServerSite::GetProjectRefnum(uint32_t* out) {
    return GiveRefnum(m_project, kProjectRefClass, out);
}
HResult CProjectServerSite::GetPropertyBagRefnum(IqxProjectPropertyBag* bag, uint32_t* out) {
    if (!out) return kHResultNullPointer;
    const Held<AppRefCore> application = ResolveQXAppRef(UINT32_MAX);
    const RefsForCallee made;
    *out = application ? NewTagSetRefnum(*application, GetItemOfPropertyBag(bag)) : 0;
    return *out ? kHResultOK : kHResultFail;
}
HResult CProjectServerSite::ReleaseRefnum(uint32_t refnum) {
    ProjRefRelease(refnum);
    return kHResultOK;
}
