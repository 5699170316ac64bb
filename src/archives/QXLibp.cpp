#include "archives/QXLibp.h"

#include <strings.h>

#include "BIMG/BIMGLoader.h"
#include "BIMG/BIMGLoaderManager.h"
#include "archives/ArchiveReading.h"
#include "archives/QXZip.h"
#include "context/AppState.h"
#include "context/BoundFile.h"
#include "execsys/CodeBlock.h"
#include "libraries/LibraryLinkRefs.h"
#include "libraries/ProjectData.h"
#include "libraries/QXLibrary.h"
#include "linker/FileLocator.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Arrays.h"
#include "qxrt/Errors.h"
#include "qxrt/Strings.h"
#include "saveload/VersionCompatibility.h"
#include "tdcore/QXData.h"
#include "tdcore/QualifiedName.h"
#include "vi/VI.h"

constexpr char kExtension[] = "qxlibp", kDescription[] = "ZD_Embedded_Library.xml";

// ---- Paths

bool QXLibpIsPackedLibraryName(const std::string& name) {
    const size_t dot = name.rfind('.');
    return dot != std::string::npos && !strcasecmp(name.c_str() + dot + 1, kExtension);
}
bool QXLibpPathNameIsPackedLibrary(const PathRef& path) {
    return path.IsAPath() && path.Depth() && QXLibpIsPackedLibraryName(path.ElementName());
}

bool QXLibpPathInQXLibp(const PathRef& path) {
    if (!path.IsAPath()) return false;
    for (PathRef at = path; at.Depth() >= 2;) {
        at = at.Parent();
        if (!QXLibpPathNameIsPackedLibrary(at)) continue;
        if (at.IsFile()) return true;
        if (IsRTTarget() && GetSetting("rtDownloadPackedLibraries")) return true;  // it comes from elsewhere
        if (at.IsFolder()) return false;
    }
    return false;
}

MgErr QXLibpDivideQXLibpPath(const PathRef& path, PathRef* library, PathRef* inner) {
    if (!path.IsAPath()) return kErrBadArg;
    return TryMgErr([&]() -> MgErr {
        PathRef at = path;
        while (at.Depth() && !QXLibpIsPackedLibraryName(at.ElementName())) at = at.Parent();
        const bool isFound = at.IsAPath() && at.Depth();
        if (inner) *inner = isFound ? at.GetRelativePathFromThisToThat(path, PathRef::kExact) : PathRef();
        if (library) *library = isFound ? at : PathRef();
        return isFound ? kErrNone : MgErr{kErrBadArg};
    });
}

MgErr QXLibpAppendEmbeddedLibraryName(PathRef* path) {
    return QXLibpPathNameIsPackedLibrary(*path) ? path->AppendName(kDescription) : MgErr{kErrBadArg};
}

MgErr QXLibpQualifyIdentity(LinkIdentity* identity) {
    if (identity->GetKind() != kInPackedLibraryFile) return kErrNone;
    return TryMgErr([&]() -> MgErr {
        PathRef library;
        if (QXLibpDivideQXLibpPath(RealPath(*identity), &library, nullptr)) return kErrNone;
        QualifiedName name;
        if (const MgErr err = name.Assign(identity->GetQualifiedName())) return err;
        if (name.Size() > 1) name.Remove(0);  // of the library that it was built from
        if (const MgErr err = name.Insert(library.ElementName(), 0)) return err;
        const LinkIdentity qualified = identity->WithQualifiedName(name);
        if (qualified.IsNull()) return kErrNoMemory;
        *identity = qualified;
        return kErrNone;
    });
}

// ---- In memory

QXLibrary* QXLibpFindLinkObjByName(const std::string& name, uint64_t context) {
    QualifiedName qualified;
    if (qualified.Insert(name, 0)) return nullptr;
    auto* const found =
        static_cast<QXLibrary*>(LookupLinkObj(LinkIdentity::Intern(qualified, context, nullptr), kLibraryLink));
    return found && found->image ? found : nullptr;
}
QXLibrary* QXLibpGetPackedLibraryOfIdentity(const LinkIdentity& identity) {
    const QualifiedName& name = identity.GetQualifiedName();
    return name.Size() ? QXLibpFindLinkObjByName(name[0], identity.GetContext()) : nullptr;
}
QXLibrary* QXLibpGetOwningPackedLibraryOfVI(const VirtualInstrument& vi) {
    for (QXLibrary* at = GetOwningLibrary(vi); at; at = at->GetOwner())
        if (at->image) return at;
    return QXLibpGetPackedLibraryOfIdentity(vi.Identity());
}

bool QXLibpDoesCallerAdapt(const VirtualInstrument& caller, const VirtualInstrument& callee) {
    if (callee.Identity().GetQualifiedName().Size() < 2) return false;  // most are in none
    const QXLibrary* const library = QXLibpGetOwningPackedLibraryOfVI(callee);
    return library && library->image->DoCallersAdapt() && library != QXLibpGetOwningPackedLibraryOfVI(caller);
}

static bool LacksExport(const QXLibrary* library, const LinkIdentity& identity) {
    return library && !library->image->GetExportMap().contains(identity.GetDisplayString());
}
bool QXLibpIdentityIsNotExported(const LinkIdentity& identity) {
    return LacksExport(QXLibpGetPackedLibraryOfIdentity(identity), identity);
}
bool QXLibpVIIsNotExported(const VirtualInstrument& vi) {
    const QXLibrary* const owner = vi.flags2 & vi2PrivateData ? GetOwningLibrary(vi) : nullptr;
    return LacksExport(QXLibpGetOwningPackedLibraryOfVI(vi), owner ? owner->GetIdentity() : vi.Identity());
}
std::string QXLibpGetItemDisplayName(const LinkIdentity& identity, bool* isExported) {
    constexpr int32_t kTexts = 34185;
    const QXLibrary* const library = QXLibpGetPackedLibraryOfIdentity(identity);
    const bool isHidden = LacksExport(library, identity);
    if (isExported) *isExported = !isHidden;
    if (!isHidden) return identity.GetDisplayString();
    std::string text = GetAppIndString(kTexts, 1);
    const size_t place = text.find("%s");
    return place == std::string::npos ? text : text.replace(place, 2, library->GetIdentity().GetName());
}

// ---- Items

MgErr QXLibpOpenImage(const PathRef& path, uint64_t context, std::shared_ptr<BIMGLoader>* image, uint32_t goal) {
    PathRef library;
    if (const MgErr err = QXLibpDivideQXLibpPath(RealPath(path), &library, nullptr)) return err;
    const LinkIdentity identity = LinkIdentity::InitFromPath(AutoPath(library), context);
    *image = GetBIMGLoader(identity);
    return *image ? (*image)->LoadTo(static_cast<BIMGLoader::Goal>(goal)) : MgErr{kErrNoMemory};
}

MgErr QXLibpFGetInfo(const PathRef& path, ArchivedFileInfo* info, uint64_t context) {
    if (!path.IsOfRootKind(PathRef::kAbsolute)) return kErrBadArg;
    if (!info) return kErrNone;
    PathRef inner, library;
    if (const MgErr err = QXLibpDivideQXLibpPath(path, &library, &inner)) return err;
    if (inner.Depth() && inner.ElementName() == kDescription) return GetFileItselfInfo(library, info);
    const BIMGLoaderManagerUser user;
    std::shared_ptr<BIMGLoader> image;
    const MgErr err = QXLibpOpenImage(path, context, &image);
    return err ? err : image->GetItemInfo(path, info);
}

MgErr FileInQXLibp(Path path) {
    if (!path) return kErrBadArg;
    ArchivedFileInfo info = {};
    const MgErr err = TryMgErr([&] { return QXLibpFGetInfo(*path, &info); });
    return err || info.type ? err : MgErr{kErrBadArg};
}

MgErr QXLibpOpenItemResFile(const PathRef& path, uint64_t context, uint32_t* file, uint32_t* type) {
    if (!path.IsOfRootKind(PathRef::kAbsolute)) return kErrBadArg;
    const BIMGLoaderManagerUser user;
    std::shared_ptr<BIMGLoader> image;
    ArchivedFileInfo info = {};
    MgErr err = QXLibpOpenImage(path, context, &image, BIMGLoader::kAllResources);
    if (!err && type) err = image->GetItemInfo(path, &info);
    if (!err && file) err = image->OpenItemResourceFile(path, file);
    if (!err && type) *type = info.type;
    return err;
}

MgErr QXLibpExtractItemToHandle(const PathRef& path, uint64_t context, UHandle* bytes) {
    *bytes = nullptr;
    const BIMGLoaderManagerUser user;
    std::shared_ptr<BIMGLoader> image;
    const MgErr err = QXLibpOpenImage(path, context, &image, BIMGLoader::kResources);
    return err ? err : image->ExtractItemToHandle(path, bytes);
}

MgErr QXLibpGetConsolidatedTypes(const LinkIdentity& identity, std::shared_ptr<TMTypeList>* types) {
    const BIMGLoaderManagerUser user;
    std::shared_ptr<BIMGLoader> image;
    const MgErr err =
        QXLibpOpenImage(PathRef(identity.GetPath()), identity.GetContext(), &image, BIMGLoader::kResources);
    if (!err) *types = image->GetTypes();
    return err;
}

// Older ones are resource files, with a zip that has the library's description.
static MgErr VersionOfOlder(const PathRef& path, uint32_t* version) {
    PathRef library;
    if (const MgErr err = QXLibpDivideQXLibpPath(RealPath(path), &library, nullptr)) return err;
    uint32_t file = 0;
    if (const MgErr err = QXLibpOpenResFile(library, &file)) return err;
    const PathRef description = PathRef(PathRef::kRelative).Append(kDescription);
    ZipExtracted found;
    MgErr err = ZipExtractEmbeddedFile(file, description, PathRef(), &found, true);
    ZipDirCacheForget(file);
    RCloseFile(file);
    const AutoDSHandle<> bytes(found.bytes);
    if (err || !bytes) return err ? err : kErrOtherFormat;
    std::shared_ptr<CProjectData> document;
    const std::string_view text(reinterpret_cast<const char*>(*bytes), size_t(DSGetHandleSize(bytes.Get())));
    err = LoadDomFromBuffer(library, text, &document);
    if (!err) *version = document->GetVersion();
    return err;
}
MgErr QXLibpGetSavedVersion(const PathRef& path, uint32_t* version) {
    if (!version) return kErrBadArg;
    const BIMGLoaderManagerUser user;
    std::shared_ptr<BIMGLoader> image;
    const MgErr err = QXLibpOpenImage(path, 0, &image);
    if (!err) *version = image->GetHeader().savedVersion;
    return err == kErrOtherFormat ? TryMgErr([&] { return VersionOfOlder(path, version); }) : err;
}
MgErr QXLibpGetLoadInCompatibleVersion(const PathRef& path, bool* loads) {
    constexpr uint32_t kFirstWithFlag = 0x16008000;
    if (!loads) return kErrBadArg;
    const BIMGLoaderManagerUser user;
    std::shared_ptr<BIMGLoader> image;
    const MgErr err = QXLibpOpenImage(path, 0, &image);
    *loads = !err && !VersionShouldMutateToCurrent(image->GetHeader().savedVersion, kFirstWithFlag) &&
             image->GetHeader().loadsInCompatibleVersion;
    return err == kErrOtherFormat ? MgErr{kErrNone} : err;
}

// ---- The whole library

MgErr QXLibpOpenResFile(const PathRef& library, uint32_t* file) {
    *file = 0;
    AutoDSHandle<> bytes;
    if (const MgErr err = ReadWholeFile(AutoPath(library), bytes.Var())) return err;
    const MgErr err = ROpenFileNoCache(bytes.Get(), 1, file, nullptr, nullptr);
    if (!err) bytes.Release();
    return err;
}

// In an older one the comments of its zip tell what it exports: names without that of the library.
static MgErr ReadExportsOfOlder(const PathRef& library, QXLibpExports* exports) {
    uint32_t file = 0;
    if (const MgErr err = QXLibpOpenResFile(library, &file)) return err;
    std::vector<std::pair<std::string, std::string>> entries;
    const MgErr err = ZipListEmbeddedComments(file, &entries);
    ZipDirCacheForget(file);
    RCloseFile(file);
    exports->clear();
    for (const auto& [name, inner] : entries) exports->emplace(library.ElementName() + name, inner);
    return err;
}
MgErr QXLibpGetExportMap(const PathRef& library, uint64_t context, QXLibpExports* exports) {
    const BIMGLoaderManagerUser user;
    std::shared_ptr<BIMGLoader> image;
    const MgErr err = QXLibpOpenImage(library, context, &image);
    if (err == kErrOtherFormat) return TryMgErr([&] { return ReadExportsOfOlder(RealPath(library), exports); });
    return err ? err : TryMgErr([&] { *exports = image->GetExportMap(); });
}

MgErr QXLibpFindItemPath(const PathRef& library, const std::string& qualifiedName, PathRef* item, uint64_t context) {
    if (!library.IsAPath() || !library.Depth() || qualifiedName.empty()) return kErrBadArg;
    QXLibpExports exports;
    if (const MgErr err = QXLibpGetExportMap(library, context, &exports)) return err;
    const auto found = exports.find(qualifiedName);
    if (found == exports.end()) return kErrNotFound;
    return TryMgErr([&] {
        *item = library;
        item->Append(PathRef(found->second, PathRefFormatPlatformIndependent()));
    });
}

bool QXLibpCheckCrossLink(const LinkIdentity& referenced, const LinkIdentity& refer) {
    const QXLibrary* const inMemory = QXLibpGetPackedLibraryOfIdentity(refer);
    PathRef library;
    if (GetSetting("ReportExtLibCrossLink") || !inMemory ||
        QXLibpDivideQXLibpPath(PathRef(referenced.GetPath()), &library, nullptr))
        return true;
    if (library.Compare(PathRef(inMemory->GetIdentity().GetPath()), PathRef::kExact)) return false;
    const BIMGLoaderManagerUser user;  // it may have been moved
    std::shared_ptr<BIMGLoader> image;
    return QXLibpOpenImage(library, 0, &image) ||
           strcasecmp(image->GetGUID().c_str(), inMemory->image->GetGUID().c_str()) != 0;
}

// ---- For external code

int32_t QXLibpPathInQXLibp(Path path) {
    return path && QXLibpPathInQXLibp(*path);
}
MgErr QXLibpDivideQXLibpPath(Path path, Path* library, Path* inner) {
    if (!path || !path->IsAPath()) return kErrBadArg;
    PathRef first, second;  // not-a-path when nothing in the path is a packed library
    const MgErr err = QXLibpDivideQXLibpPath(*path, &first, &second);
    if (err && err != kErrBadArg) return err;
    MgErr failed = library ? first.CopyToPath(library) : kErrNone;
    if (!failed && inner) failed = second.CopyToPath(inner);
    return failed ? failed : err;
}
static void DisposePaths(PathListHandle* list) {
    if (!*list) return;
    for (int32_t i = 0; i < (**list)->cnt; i++) FDestroyPath(&(**list)->elt[i]);
    DSDisposeHandleVar(reinterpret_cast<UHandle*>(list));
}
MgErr QXLibpGetExportedFileList(Path library, LStrArrayHandle* names, PathListHandle* paths, uint64_t context) {
    if (names) LStrArraySetSize(names, 0);
    if (paths) DisposePaths(paths);
    if (!library) return kErrBadArg;
    QXLibpExports exports;
    if (const MgErr err = QXLibpGetExportMap(*library, context, &exports)) return err;
    MgErr err = TryMgErr([&]() -> MgErr {
        std::vector<std::pair<std::string, PathRef>> all = {{library->ElementName(), PathRef(PathRef::kRelative)}};
        for (const auto& [name, inner] : exports)
            all.emplace_back(name, PathRef(inner, PathRefFormatPlatformIndependent()));
        const auto count = static_cast<int32_t>(all.size());
        if (names)
            if (const MgErr failed = LStrArraySetSize(names, count)) return failed;
        if (paths) {
            *paths = reinterpret_cast<PathListHandle>(DSNewHClr(sizeof(PathList) + sizeof(Path) * (all.size() - 1)));
            if (!*paths) return kErrNoMemory;
            (**paths)->cnt = count;
        }
        for (size_t i = 0; i < all.size(); i++) {
            MgErr failed = names ? CToLHStr(all[i].first.c_str(), &(**names)->elt[i]) : kErrNone;
            if (!failed && paths) failed = all[i].second.CopyToPath(&(**paths)->elt[i]);
            if (failed) return failed;
        }
        return kErrNone;
    });
    if (err && names) LStrArraySetSize(names, 0);
    if (err && paths) DisposePaths(paths);
    return err;
}
MgErr QXLibpGetGUIDString(Path library, LStrHandle* guid) {
    if (!guid) return kErrNone;
    if (!library) return kErrBadArg;
    const BIMGLoaderManagerUser user;
    std::shared_ptr<BIMGLoader> image;
    const MgErr err = QXLibpOpenImage(*library, 0, &image);
    return err ? err : CToLHStr(image->GetGUID().c_str(), guid);
}
MgErr QXLibpGetSourceProjPath(Path library, Path* project) {
    if (!project) return kErrNone;
    if (!library) return kErrBadArg;
    const BIMGLoaderManagerUser user;
    std::shared_ptr<BIMGLoader> image;
    const MgErr err = QXLibpOpenImage(*library, 0, &image);
    return err ? err : image->GetSourceProject().CopyToPath(project);
}
