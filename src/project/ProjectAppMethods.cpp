// What programs ask the application about projects and libraries; mostly references to them.
#include <algorithm>
#include <array>
#include <iterator>
#include <span>

#include "BIMG/ObjectConsolidatorReader.h"
#include "context/QXContext.h"
#include "libraries/BinaryLibrary.h"
#include "libraries/BytesProperty.h"
#include "libraries/ItemTypeNames.h"
#include "libraries/QXLibrary.h"
#include "linker/CloseOperation.h"
#include "linker/LoadState.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathExtensions.h"
#include "project/ProjectRefs.h"
#include "project/ProjectRefsPriv.h"
#include "project/ProjectUtils.h"
#include "project/RTProjectManager.h"
#include "qxrt/Contexts.h"
#include "qxrt/References.h"
#include "server/AppCalls.h"
#include "server/Application.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TD80ReadWrite.h"
#include "vi/VI.h"
#include "vi/VISet.h"

// Serves the calls that programs make on the application about projects and libraries.
// FindProjectMethod looks a method's number up in a sorted table and answers the function for it,
// or passes the number on to FindClassMethod. Several numbers share one function, which then reads
// request.id again to choose the kind or option. The functions take their arguments from
// call.given, from index 1 up, put a result at index 0 and return an error code. Libraries that
// don't come from a file are first cached as documents in a load state and then opened by path
// like the others.
AppMethod FindClassMethod(uint32_t id);  // finds the methods for members of classes; see ClassAppMethods.cpp

namespace {

// Succeeds without reading an argument or giving a result, so programs that call 2105, 2313 or
// 2314 simply go on.
MgErr DoNothing(const AppCall&) {
    return kErrNone;
}
MgErr OnlyForEditors(const AppCall&) {
    return kErrNotServed;
}

// Option 1 opens the project without asking the user anything. The text that one of the methods takes isn't supported.
MgErr OpenProject(const AppCall& call) {
    constexpr uint32_t kWithText = 2201, kSilently = 2457, kAsksNothing = 1;
    if (!call.given.GetPath(1)) return kErrBadArg;
    // Only a text that is really passed is refused: 2201 without one opens the project just as
    // 2067 does.
    if (call.request.id == kWithText && call.given.Has(2)) return kErrNotServed;
    uint32_t refnum = 0;
    const bool isSilent = call.request.id == kSilently || (call.request.options & kAsksNothing);
    const MgErr err = OpenProjectRefnum(call.application, PathRef(call.given.GetPath(1)), isSilent, &refnum);
    if (!err) call.given.Give(0, static_cast<int32_t>(refnum));
    return err;
}

// Libraries.

MgErr OpenLibrary(const AppCall& call) {
    constexpr uint32_t kWithName = 2202;
    constexpr struct {
        uint32_t method;
        int32_t classId;
    } kClasses[] = {{2099, kXControlRefClass},
                    {2100, kDAzavRefClass},
                    {2190, kClassRefClass},
                    {2199, kStatechartRefClass},
                    {2318, kStatechartRefClass}};
    // The method's number decides the class of the reference. Numbers outside the table, here 2085
    // and 2202, get the class for libraries in general, so a new kind needs a row here as well as
    // one in kMethods.
    const auto* const found = std::ranges::find(kClasses, call.request.id, [](const auto& one) { return one.method; });
    const int32_t classId = found == std::end(kClasses) ? int32_t{kLibraryRefClass} : found->classId;
    if (!call.given.GetPath(1)) return kErrBadArg;
    uint32_t refnum = 0;
    const MgErr err = OpenLibraryRefnum(call.application, PathRef(call.given.GetPath(1)), classId, &refnum);
    if (err) return err;
    // Only 2202 carries a name; for the other methods it stays empty, which skips the renaming
    // below.
    const std::string name = call.request.id == kWithName ? call.given.Text(2) : std::string();
    CProjectItem* const item = name.empty() ? nullptr : GetItemOfRefnum(refnum);
    if (QXLibrary* const library = item ? GetLibraryOfItem(*item) : nullptr) {
        // The new qualified name consists of this one name alone. The library is open by now, so a
        // failed renaming is only logged and the caller still gets the reference.
        QualifiedName names;
        MgErr renamed = names.Insert(name, 0);
        if (!renamed) renamed = library->RenameTo(library->GetIdentity().WithQualifiedName(names));
        if (renamed) DbgMsg(kDWarnInternal) << "A library keeps its name: " << renamed;
    }
    call.given.Give(0, static_cast<int32_t>(refnum));
    return kErrNone;
}

// Stores the types of a new class's data as a property: one for its own data and one for that of all levels, both
// empty.
MgErr SetEmptyClassData(CProjectDataItem& udClass) {
    TMTypeList types;
    // Appends the same empty cluster twice, once for each of the two entries that the property
    // holds.
    for (int32_t i = 0; i < 2; i++) types.Append(GetEmptyClusterTDR());
    PersistTDData persist(kRunningVersion);
    AutoDSHandle<> flat;
    std::string property;
    // The list is flattened into a handle first, then its bytes are turned into the text form of a
    // property. Each step runs only if the one before succeeded, so the class is left untouched
    // after an error.
    MgErr err = FlattenListOfTypes(persist, types, nullptr, flat.Var(), false);
    if (!err)
        err = PropertyFromBytes(
            std::string(reinterpret_cast<const char*>(*flat.Get()), static_cast<size_t>(DSGetHandleSize(flat.Get()))),
            &property);
    if (!err) udClass.SetBin("ZD.QXClass.PDCType", property, true);
    return err;
}
// Makes an empty library, which has no file until somebody saves it.
MgErr MakeLibrary(const AppCall& call) {
    constexpr struct {
        uint32_t method;
        ItemKind kind;
        uint32_t fileType;
        int32_t classId;
    } kKinds[] = {{2097, kDIderedaItem, FourCC("QXXC"), kXControlRefClass},
                  {2098, kDAzavItem, FourCC("XNDI"), kDAzavRefClass},
                  {2191, kClassItem, FourCC("CLIB"), kClassRefClass},
                  {2461, kClassItem, FourCC("CLIB"), kClassRefClass}};
    constexpr uint32_t kInterface = 2461;
    // The result is dereferenced without a test for the end, so each number that kMethods maps to
    // this function must have a row in kKinds.
    const auto& its = *std::ranges::find(kKinds, call.request.id, [](const auto& one) { return one.method; });
    const bool isClass = its.kind == kClassItem;
    // Only classes and interfaces take a name and a path from the caller; the other kinds get an
    // untitled name and no folder.
    std::string name = isClass ? call.given.Text(2) : std::string();
    if (name.empty()) name = NewUntitledName(kStandardVI, call.application.context);
    if (PathStringTypeFromExtension(name) != its.fileType) PathStringAppendTypeExtension(&name, its.fileType);
    const Path given = isClass ? call.given.GetPath(3) : nullptr;
    PathRef path = given && PathRef(given).IsAPath() ? PathRef(given) : PathRef(PathRef::kAbsolute);
    // A path that already ends in an item of the right type is taken whole, and the name is then
    // not used. Any other path counts as a folder: given a/b and the name c, the library gets the
    // path a/b/c, with the type's extension on c. Without a path, the name alone becomes the path.
    if (!path.Depth() || PathStringTypeFromExtension(path.ItemAt(-1)) != its.fileType) path.Append(name);

    const LoadState::CachedDocument made{NewProjectDocument(), {}, true};
    const CProjectDataItem::Ref root = CProjectDataItem::Make(made.document.get(), its.kind);
    made.document->SetRootItem(root);
    if (isClass) root->SetBool("ZD.QXClass.IsInterface", call.request.id == kInterface, true);
    // An interface gets only its flag; the types of private data are stored for real classes
    // alone.
    if (isClass && call.request.id != kInterface)
        if (const MgErr err = SetEmptyClassData(*root)) return err;
    // The scope has to last until OpenLibraryRefnum is done, and the document must be cached under
    // the very path that is opened, since there need not be a file to read it from.
    const LoadStateScope load(LinkIdentity::InitFromPath(AutoPath(path), call.application.context), kLoadQuietly);
    load.Get().AddCachedDom(path, made);
    uint32_t refnum = 0;
    const MgErr err = OpenLibraryRefnum(call.application, path, its.classId, &refnum);
    call.given.Give(0, static_cast<int32_t>(refnum));
    return err;
}

// As images hold libraries: the texts, paths and names of the items, then the number of the library's path, and the
// elements of its file.
//
//     u32 sizes of four lists, and these | u32 path | the library
MgErr OpenLibraryFromData(const AppCall& call) {
    constexpr size_t kSizes = 4, kNumber = sizeof(uint32_t);
    const UHandle* const given = call.given.Numbers(1, 1);
    const UHandle data = given ? *given : nullptr;
    if (!data) return kErrBadArg;
    const std::span<const uint8_t> all(*data, static_cast<size_t>(DSGetHandleSize(data)));
    // Reads four bytes with the highest first: 00 00 01 02 gives 258. It doesn't check the length,
    // so callers must make sure that four bytes are there.
    const auto number = [](std::span<const uint8_t> at) {
        return uint32_t{at[0]} << 24 | uint32_t{at[1]} << 16 | uint32_t{at[2]} << 8 | at[3];
    };
    if (all.size() < kNumber) return kErrBadArg;
    std::span<const uint8_t> bytes = all.subspan(kNumber);  // the bytes after their count
    if (bytes.size() < kSizes * kNumber) return kErrBadArg;
    // Counts in 64 bits so that four sizes of 32 bits can't wrap around. With sizes 10, 20, 0 and
    // 6, listed is 16 + 36 = 52: the path's number stands at 52 and the library starts at 56.
    uint64_t listed = kSizes * kNumber;
    for (size_t i = 0; i < kSizes; i++) listed += number(bytes.subspan(i * kNumber));
    // The first test must come first, as it keeps the subtraction from going below zero; the
    // second leaves room for the path's number.
    if (listed > bytes.size() || bytes.size() - listed < kNumber) return kErrBadArg;

    ObjectConsolidatorReader tables(call.application.context);
    // Only this call gets the bytes; the reads after it work on what the reader then holds. The
    // first error ends the sequence.
    MgErr err = tables.ReadTexts(bytes.first(listed));
    if (!err) err = tables.ReadPaths();
    if (!err) err = tables.ReadNames();
    for (uint32_t piece = 0; piece < kQuartiles && !err; piece++) err = tables.ReadIdentities(piece);
    if (err) return err;
    const uint32_t place = number(bytes.subspan(listed));
    // The number comes from the data, so it is checked against the table before it is used as an
    // index. An empty path is refused too, because the library is cached and opened by its path.
    if (place >= tables.CountPaths() || !tables.GetPath(place).Depth()) return kErrBadArg;
    const PathRef path = tables.GetPath(place);
    LoadState::CachedDocument document{};
    document.isCurrent = true;  // without a file, it can't be out of date
    err = ReadBinaryLibrary(bytes.subspan(listed + kNumber), tables, path, &document.document);
    if (err) return err;
    const LoadStateScope load(LinkIdentity::InitFromPath(AutoPath(path), call.application.context), kLoadQuietly);
    load.Get().AddCachedDom(path, document);
    uint32_t refnum = 0;
    err = OpenLibraryRefnum(call.application, path, kLibraryRefClass, &refnum);
    call.given.Give(0, static_cast<int32_t>(refnum));
    return err;
}

// Finds a library in memory.
MgErr FindLibrary(const AppCall& call) {
    // Set before the search, so a name that no library in memory bears gives 0 together with
    // success, not an error.
    call.given.Give(0, 0);
    if (!call.given.Has(0)) return kErrNone;
    QualifiedName name;
    if (const MgErr err = name.SetFromString(call.given.Text(1).c_str())) return err;
    for (const LinkObj* const library : ListLinkObjs(kLibraryLink, call.application.context)) {
        // Compare answers 0 for equal names, so this passes over the libraries that differ; the
        // first match ends the search.
        if (library->GetIdentity().GetQualifiedName().Compare(name)) continue;
        uint32_t refnum = 0;
        const MgErr err = OpenLibraryItemRefnum(call.application, nullptr, *library, kLibraryRefClass, &refnum);
        call.given.Give(0, static_cast<int32_t>(refnum));
        return err;
    }
    return kErrNone;
}

// Projects.

MgErr MakeDefaultProject(const AppCall&) {
    return CProject::OpenDefaultProject();
}
// The reference may be to any item, since the search covers all contexts of that item's project.
// An unknown reference leaves the list empty and ends in kErrBadArg, like a name that no context
// has.
MgErr GiveContextOfProject(const AppCall& call) {
    if (!call.given.Has(0)) return kErrNone;
    const CProjectItem* const item = GetItemOfRefnum(static_cast<uint32_t>(call.given.Number(1)));
    const std::string name = call.given.Text(2);
    std::vector<QXContext*> contexts;
    if (item) item->GetProject()->GetAllContextsForProject(&contexts);
    for (const QXContext* const context : contexts) {
        const uint32_t refnum = context->GetName() == name ? NewContextRefnum(context) : 0;
        if (!refnum) continue;
        call.given.Give(0, static_cast<int32_t>(refnum));
        return kErrNone;
    }
    return kErrBadArg;
}

MgErr GiveTypeIcon(const AppCall& call) {
    if (!call.given.Has(0)) return kErrNone;
    const QXGuidType type = GetItemTypeFromName(call.given.Text(1));
    return GiveIcon(call.given.Value(0), ItemIconForType(type, static_cast<uint32_t>(call.given.Number(2))));
}
MgErr GiveIconForPath(const AppCall&) {
    DbgMsg(kDWarn) << "AppVIServer_GetIconForPath : fix the icon stuff";
    return kErrNotServed;
}

// Closes what only these references have kept open, all at once.
MgErr ReleaseRefs(const AppCall& call) {
    const QXDataPtr refnums = call.given.Has(1) ? call.given.Value(1) : QXDataPtr();
    if (!refnums.type || !refnums.type.IsArray()) return kErrNone;
    // Must be open before the first release, so that what the references kept open is gathered and
    // closed together by Execute.
    AutoCloseOperation closing;
    for (int64_t i = 0; i < refnums.ArrayElementCount(); i++) {
        const auto refnum = static_cast<uint32_t>(refnums.Element(static_cast<int32_t>(i)).GetInt32());
        // The first reference that fails ends the call with its error; those after it aren't
        // released, and Execute isn't reached.
        if (const MgErr err = ProjRefRelease(refnum)) return err;
    }
    closing.Execute();
    return kErrNone;
}

// Deploys libraries from their files, without a project.
MgErr DeployLibraries(const AppCall& call) {
    constexpr uint32_t kOneToDevice = 2126, kSeveral = 2197, kSeveralToDevice = 2351;
    const uint32_t id = call.request.id;
    std::vector<PathRef> libraries;
    if (id == kSeveral || id == kSeveralToDevice) {
        const QXDataPtr paths = call.given.Has(1) ? call.given.Value(1) : QXDataPtr();
        if (!paths.type || !paths.type.IsArray()) return kErrNone;
        for (int64_t i = 0; i < paths.ArrayElementCount(); i++) {
            const QXDataPtr one = paths.Element(static_cast<int32_t>(i));
            // All paths are collected before anything is deployed, so one element that isn't a
            // path refuses the whole call.
            if (!one.type.IsPath()) return kErrBadArg;
            libraries.emplace_back(*static_cast<const Path*>(one.data));
        }
    } else if (const Path path = call.given.GetPath(1)) {
        libraries.emplace_back(path);
    } else {
        return kErrBadArg;
    }
    const bool isDevice = id == kOneToDevice || id == kSeveralToDevice;
    return DeployRTProjectFromPaths(libraries, call.given.Text(2),
                                    isDevice ? RTDeployment::kToDevice : RTDeployment::kItems);
}

// Remembers paths that the tools of the environment share.
MgErr SetPathSlot(const AppCall& call) {
    // Allocated once and never deleted, so no destructor runs for the paths when the program
    // exits.
    static auto& slots = *new std::array<PathRef, 3>;
    // As an unsigned number, a negative index becomes huge (-1 gives 4294967295), so the one
    // comparison below refuses both ends.
    const auto index = static_cast<uint32_t>(call.given.Number(1));
    if (index >= slots.size()) return kErrBadArg;
    const Path path = call.given.GetPath(2);
    // A missing path, or one that isn't a real path, empties the slot.
    slots[index] = path && PathRef(path).IsAPath() ? PathRef(path) : PathRef();
    return kErrNone;
}

// Must stay sorted by id, since FindProjectMethod searches it by halves; a row out of order could
// make methods impossible to find.
constexpr struct {
    uint32_t id;
    AppMethod run;
} kMethods[] = {
    {2067, OpenProject},
    {2085, OpenLibrary},
    {2097, MakeLibrary},
    {2098, MakeLibrary},
    {2099, OpenLibrary},
    {2100, OpenLibrary},
    {2101, MakeDefaultProject},
    {2102, GiveIconForPath},
    {2103, GiveTypeIcon},
    {2105, DoNothing},
    {2121, DeployLibraries},
    {2126, DeployLibraries},
    {2157, GiveContextOfProject},
    {2190, OpenLibrary},
    {2191, MakeLibrary},
    {2195, ReleaseRefs},
    {2197, DeployLibraries},
    {2199, OpenLibrary},
    {2200, OnlyForEditors},
    {2201, OpenProject},
    {2202, OpenLibrary},
    {2313, DoNothing},
    {2314, DoNothing},
    {2315, SetPathSlot},
    {2318, OpenLibrary},
    {2351, DeployLibraries},
    {2357, FindLibrary},
    {2450, OpenLibraryFromData},
    {2457, OpenProject},
    {2461, MakeLibrary},
};

}  // namespace

AppMethod FindProjectMethod(uint32_t id) {
    // Finds the first row whose id isn't less than the wanted one. For 2104 that is the row of
    // 2105, so the ids are compared again and FindClassMethod is asked; for 2500 it is the end,
    // which must be tested before the row is read.
    const auto* const found = std::ranges::lower_bound(kMethods, id, {}, [](const auto& row) { return row.id; });
    return found != std::end(kMethods) && found->id == id ? found->run : FindClassMethod(id);
}

int32_t CreateAppBuildConfigFileWrapper() {
    return 1;
}
