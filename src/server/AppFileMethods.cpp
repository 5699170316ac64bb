// Methods that tell about VIs in files, without loading them.
#include <algorithm>

#include "QXManager/Images.h"
#include "archives/ArchiveReading.h"
#include "archives/PseudoPaths.h"
#include "archives/QXLibp.h"
#include "libraries/ProjectData.h"
#include "linker/FileKind.h"
#include "linker/LoadState.h"
#include "linker/VILoad.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/PathRef.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/VersionText.h"
#include "panel/VIDescription.h"
#include "saveload/Above.h"
#include "saveload/LoadInstrument.h"
#include "saveload/LoadInstrumentSource.h"
#include "saveload/SourceOnly.h"
#include "saveload/VIFileInfo.h"
#include "saveload/VIObjCache.h"
#include "server/AppCalls.h"
#include "server/Application.h"
#include "server/ServerTexts.h"
#include "tdcore/QXData.h"
#include "tdcore/QualifiedName.h"
#include "tdcore/SharedTDs.h"
#include "vi/TagDataTable.h"
#include "windows/Windows.h"

using Text = AutoDSHandle<LStrHandle>;

static MgErr GiveText(const AppCall& call, int32_t index, Text& text) {
    std::string words;
    if (text) QXDataPtr{GetStringTDR(), text.Var()}.GetString(&words);
    return call.given.Give(index, words);
}

// The file that the program means; its path may be symbolic.
static AutoPath FileOf(const AppCall& call) {
    const Path path = call.given.GetPath(1);
    return path ? AutoPath(ResolvePseudoPath(*path, call.application.context)) : AutoPath();
}

static MgErr GetFileVersion(const AppCall& call) {
    uint32_t version = 0;
    Text text;
    if (!call.given.Has(0) && !call.given.Has(2)) return kErrNone;
    if (MgErr err = ReadSavedVersionAndText(FileOf(call), &version, text.Var())) return err;
    call.given.Give(2, static_cast<int32_t>(version));
    return GiveText(call, 0, text);
}

// The description of the VI, or the title of its window.
static MgErr GetFileText(const AppCall& call) {
    constexpr uint32_t kTitle = 2054;
    if (!call.given.Has(2)) return kErrNone;
    const bool wantsTitle = call.request.id == kTitle;
    uint8_t title[256] = {};
    Text description;
    VIDocumentation wanted;
    if (wantsTitle)
        wanted.title = title;
    else
        wanted.description = description.Var();
    if (MgErr err = ReadVIDocumentation(FileOf(call), wanted)) return err;
    if (!wantsTitle) return GiveText(call, 2, description);
    return call.given.Give(2, std::string(reinterpret_cast<const char*>(title) + 1, title[0]));
}
static MgErr GetFileHelp(const AppCall& call) {
    Text tag, text;
    bool flag = false;
    AutoPath path{PathRef()};
    Path own = path.Get();
    VIDocumentation wanted;
    wanted.helpPath = &own;
    wanted.helpTag = tag.Var();
    wanted.helpText = text.Var();
    wanted.helpFlag = &flag;
    if (MgErr err = ReadVIDocumentation(FileOf(call), wanted)) return err;
    const QXDataPtr to = call.given.Value(2);
    if (to.data && (!to.type || to.type.IsPath()))
        if (MgErr err = PathRef(own).CopyToPath(static_cast<Path*>(to.data))) return err;
    call.given.Give(5, flag);
    const MgErr err = GiveText(call, 3, tag);
    return err ? err : GiveText(call, 4, text);
}
static MgErr GetFileRevision(const AppCall& call) {
    uint32_t revision = 0;
    if (!call.given.Has(2)) return kErrNone;
    const MgErr err = ReadVIRevision(FileOf(call), &revision);
    if (!err) call.given.Give(2, static_cast<int32_t>(revision));
    return err;
}

static MgErr GetFileOwners(const AppCall& call) {
    if (!call.given.Has(2)) return kErrNone;
    uint32_t file = 0;
    if (const MgErr err = OpenVIResFile(FileOf(call), &file)) return err;
    QualifiedName owners;
    const MgErr err = ReadVIOwners(file, &owners);
    CloseArchive(file, 0);
    std::string text;
    owners.ToString(&text);
    return err ? err : call.given.Give(2, text);
}

// The version of a project or a library.
static MgErr GetDocumentVersion(const AppCall& call) {
    const Path path = call.given.GetPath(1);
    if (!path) return kErrBadArg;
    uint32_t version = 0;
    if (QXLibpPathInQXLibp(PathRef(path)) || QXLibpPathNameIsPackedLibrary(PathRef(path))) {
        if (const MgErr err = QXLibpGetSavedVersion(PathRef(path), &version)) return err;
    } else {
        std::shared_ptr<CProjectData> document;
        if (const MgErr err =
                LoadDomFromURL(PathRef(path), false, kAcceptOlderDocument | kAcceptNewerDocument, &document))
            return err;
        version = document->GetVersion();
    }
    call.given.Give(2, static_cast<int32_t>(version));
    return call.given.Give(0, VersionToString(version, 0));
}
static MgErr IsPackedLibrary(const AppCall& call) {
    const Path path = call.given.GetPath(1);
    if (!path || !call.given.Has(0)) return kErrBadArg;
    if (!QXLibpPathInQXLibp(PathRef(path)) && !QXLibpPathNameIsPackedLibrary(PathRef(path))) return kErrBadArg;
    uint32_t version = 0;
    const MgErr err = QXLibpGetSavedVersion(PathRef(path), &version);
    call.given.Give(0, !err);
    return err;
}
static MgErr ListPackedLibrary(const AppCall& call) {
    const Path path = call.given.GetPath(1);
    if (!path) return kErrBadMethodArg;
    QXLibpExports exports;
    if (const MgErr err = QXLibpGetExportMap(PathRef(path), call.application.context, &exports)) return err;
    std::vector<std::string> names = {path->ElementName()};
    std::vector<PathRef> places = {PathRef(PathRef::kRelative)};
    for (const auto& [name, inner] : exports) {
        names.push_back(name);
        places.emplace_back(inner, PathRefFormatPlatformIndependent());
    }
    const std::vector<AutoPath> held(places.begin(), places.end());
    const std::vector<Path> paths(held.begin(), held.end());
    const MgErr err = call.given.Has(2) ? GiveTexts(call.given.Value(2), names) : MgErr{kErrNone};
    return err || !call.given.Has(3) ? err : GivePaths(call.given.Value(3), paths);
}

static MgErr IsFileLoadable(const AppCall& call) {
    const Path path = call.given.GetPath(1);
    if (!call.given.Has(2)) return kErrBadArg;
    call.given.Give(2, false);
    if (!path || !PathRef(path).IsAPath()) return kErrNone;
    LinkIdentity identity = LinkIdentity::InitFromPath(path, call.application.context);
    const LoadStateScope load(identity, kLoadQuietly | kLoadSearchesNot);
    OwnLoadSource source;
    call.given.Give(2, !LocateVISource(&identity, kAnyVIFile, load.Get(), &source.its));
    return kErrNone;
}
// Numbers that only editors make of a VI's name. The caller is told first when the file is for a newer release.
static MgErr GetNameValue(const AppCall& call) {
    const AutoPath path = FileOf(call);
    uint32_t version = 0;
    if (const MgErr err = ReadSavedVersionAndText(path, &version, nullptr)) return err;
    if (version <= kRunningVersion) return kErrNotServed;
    std::string* const text = &call.request.errorText;
    if (text->empty())
        AddServerText(text, kTextNewerFile,
                      {TextOfPath(path), VersionToString(version, 0), VersionToString(kRunningVersion, 0)});
    return kErrNewerFile;
}

// Whether the compiled code that is kept apart from a VI belongs to its file; also gives that code. For a library it
// gives the library's text, as it was when its members were compiled.
static MgErr CheckCompiledFile(const AppCall& call) {
    constexpr uint32_t kFlags = 26;
    constexpr uint8_t kNeedsCompile = 0x20;
    const Path path = call.given.GetPath(1);
    if (!path) return kErrBadArg;
    const LinkIdentity identity = LinkIdentity::InitFromPath(path, 0);
    const bool isLibrary = IsLibraryFileKind(FileKindFromType(PathStringTypeFromExtension(identity.GetName())));
    CompiledObject found;
    if (const MgErr err = (isLibrary ? OpenXMLFileAsHandle : OpenVIObjAsHandle)(identity, nullptr, &found)) return err;
    const AutoDSHandle<> bytes(found.bytes);
    const auto give = [&] {
        const char* const its = reinterpret_cast<const char*>(*found.bytes);
        return call.given.Give(2, std::string(its, static_cast<size_t>(DSGetHandleSize(found.bytes))));
    };
    uint32_t file = 0, date = 0;
    if (isLibrary) return GetAndCheckSrcModDate(identity, found, &date) ? give() : MgErr{kErrCodeOutOfDate};
    MgErr err = OpenCompiledFile(identity, &file, &date);
    if (err || !file) return err ? err : kErrCodeOutOfDate;
    const uint8_t* settings = nullptr;
    uint32_t size = 0;
    {
        RFReader reader(file);
        err = reader.GetPtr(FourCC("QXSR"), 0, &settings, &size);
        if (!err && (size <= kFlags || settings[kFlags] & kNeedsCompile)) err = kErrCodeOutOfDate;
    }
    CloseArchive(file, 0);
    return err ? err : give();
}

static MgErr GetFileIcon(const AppCall& call) {
    if (!call.given.Has(0)) return kErrNone;
    if (!WStartUserInterface()) return kErrNotSupported;
    int32_t image = 0;
    if (const MgErr err = ReadVIIcon(call.given.GetPath(1), &image)) return err;
    const int32_t icon = image ? image : GetDefaultVIIcon();
    const MgErr given = icon ? GivePicture(call.given.Value(0), icon) : MgErr{kErrNoMemory};
    if (image) IRelease(image);
    return given;
}
static MgErr GetFileSignature(const AppCall& call) {
    constexpr uint32_t kFirst = 2184;
    constexpr int32_t kBytes = 16;
    if (!call.given.Has(0)) return kErrNone;
    uint8_t signatures[2][kBytes];
    if (const MgErr err = ReadVISignatures(call.given.GetPath(1), &signatures[0], &signatures[1])) return err;
    QXDataPtr to = call.given.Value(0);
    if (!call.given.Numbers(0, sizeof(uint8_t))) return kErrBadArg;
    if (const MgErr err = to.SetArraySize(kBytes)) return err;
    const uint8_t* const wanted = signatures[call.request.id == kFirst ? 0 : 1];
    for (int32_t i = 0; i < kBytes; i++) *static_cast<uint8_t*>(to.Element(i).data) = wanted[i];
    return kErrNone;
}

static MgErr GetFileTag(const AppCall& call) {
    constexpr uint32_t kNames = 2198;
    TagDataTable tags;
    if (const MgErr err = ReadVITags(call.given.GetPath(1), &tags)) return err;
    if (call.request.id == kNames) {
        std::vector<std::string> names;
        for (const TagDataTable::Tag& tag : tags.All()) names.push_back(tag.name);
        call.given.Give(0, !names.empty());
        return call.given.Has(2) ? GiveTexts(call.given.Value(2), names) : MgErr{kErrNone};
    }
    const TagDataTable::Tag* const tag = tags.Find(call.given.Text(2));
    call.given.Give(0, tag != nullptr);
    QxVariant** const to = call.given.VariantHolder(3);
    if (to && tag && tag->readErr) return tag->readErr;
    return to ? QxVariant::CopyInto(tag ? tag->value.get() : nullptr, to) : MgErr{kErrNone};
}

static MgErr AlwaysFalse(const AppCall& call) {
    call.given.Give(2, false);
    return kErrNotServed;
}
static MgErr DoNothing(const AppCall&) {
    return kErrNone;
}

AppMethod FindFileMethod(uint32_t id) {
    static constexpr struct {
        uint32_t id;
        AppMethod run;
    } kMethods[] = {
        {2041, GetFileVersion},     {2053, GetFileText},    {2054, GetFileText},        {2056, IsFileLoadable},
        {2107, GetNameValue},       {2138, IsFileLoadable}, {2143, GetNameValue},       {2144, AlwaysFalse},
        {2158, GetDocumentVersion}, {2180, GetFileTag},     {2182, GetFileRevision},    {2183, GetFileSignature},
        {2184, GetFileSignature},   {2188, GetFileIcon},    {2198, GetFileTag},         {2375, GetFileVersion},
        {2376, GetFileOwners},      {2384, GetFileHelp},    {2388, GetDocumentVersion}, {2396, ListPackedLibrary},
        {2416, CheckCompiledFile},  {2423, GetNameValue},   {2441, DoNothing},          {2448, GetFileHelp},
        {2453, IsPackedLibrary},    {2459, GetNameValue},   {2460, GetNameValue},
    };
    const auto* const found = std::ranges::lower_bound(kMethods, id, {}, [](const auto& row) { return row.id; });
    return found != std::end(kMethods) && found->id == id ? found->run : nullptr;
}
