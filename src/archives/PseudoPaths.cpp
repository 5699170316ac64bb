/*
 * Translates between real paths and paths whose first name is a symbol such as "<vilib>". A table
 * ties each symbol to a function that finds its folder, and a list of remappings, filled from a
 * settings file when the service starts, overrides parts of those folders in both directions.
 * Towards real paths, a remapping is tried before the table; a context may put its own library
 * directories in place of the application's. Towards symbols, the folders are searched in a fixed
 * order, and a path may become relative to a reference instead.
 */
#include "archives/PseudoPaths.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "archives/ArchiveReading.h"
#include "archives/DefaultPaths.h"
#include "archives/SpecialDirs.h"
#include "context/LogicalFolders.h"
#include "mgcore/ConfigCoreTypes.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/FileManager.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/StringUtils.h"

namespace {

// Keeps "<foundvi>" a known symbol that has no folder, so that resolving it gives not-a-path.
MgErr NoFolder(Path) {
    return kErrNotFound;
}
template <int32_t selector>
MgErr Special(Path path) {
    return FGetSpecialDir(selector, path);
}

// In the order of PseudoPathType.
struct Symbol {
    const char* name;
    MgErr (*folder)(Path path);
    const char* below;  // a folder in it, or null
    uint32_t mask;      // for which searches it counts; one without a mask finds all
    bool isSearchedFirst;
};
// CreatePseudoPath indexes this table by type and GetPseudoPathType returns the index it found, so
// a new row must stand at the same place as its enumerator.
constexpr Symbol kSymbols[] = {
    {"<menus>", FLibDir, "menus", 1, true},
    {"<vilib>", FLibDir, "vi.lib", 1, true},
    {"<userlib>", FLibDir, "user.lib", 1, true},
    {"<instrlib>", FLibDir, "instr.lib", 1, true},
    {"<helpdir>", FLibDir, "help", 1, true},
    {"<libdir>", FLibDir, nullptr, 0, true},
    {"<topvi>", Special<kSpecialDirTopVI>, nullptr, 0, false},
    {"<osdatadir>", Special<kSpecialDirUserData>, nullptr, 0, false},
    {"<zdshared>", Special<kSpecialDirShared>, nullptr, 1, false},
    {"<instcachedir>", GetInstanceCacheDir, nullptr, 1, false},
    {"<resource>", FResDir, nullptr, 1, true},
    {"<extravilib>", GetExtraVILibDir, nullptr, 1, false},
    {"<foundvi>", NoFolder, nullptr, 0, false},
};

// "<libdir>" holds most of the others, so it comes after them. "<topvi>" is another file for each program, so that
// nothing is stored by it.
constexpr PseudoPathType kSearchOrder[] = {kPseudoMenus,    kPseudoVILib,        kPseudoUserLib,   kPseudoInstrLib,
                                           kPseudoHelpDir,  kPseudoResource,     kPseudoLibDir,    kPseudoOSDataDir,
                                           kPseudoZDShared, kPseudoInstCacheDir, kPseudoExtraVILib};

struct Remapping {
    PathRef from, to;
};
std::vector<Remapping> gRemappings;  // changed only while the engine starts and stops

// Not-a-path when there is none. library: in place of the engine's folder of libraries.
PathRef FolderOf(const Symbol& symbol, const PathRef* library = nullptr) {
    PathRef folder(PathRef::kAbsolute);
    // Only symbols based on FLibDir move with the library; "<resource>" and the special folders
    // stay the same for each one.
    if (library && symbol.folder == FLibDir)
        folder = *library;
    else if (symbol.folder(&folder))
        return PathRef();
    if (!folder.IsOfRootKind(PathRef::kAbsolute)) return PathRef();
    if (symbol.below) folder.Append(symbol.below);
    return folder;
}

const Remapping* FindRemapping(const PathRef& path, PathRef Remapping::*side) {
    // The first match wins. ReadRemapping refuses a source within an earlier one but takes a wider
    // one after a narrower, so "<vilib>/a/b" followed by "<vilib>/a" leaves paths below b with the
    // narrower entry.
    for (const Remapping& remapping : gRemappings)
        if (path.IsWithin(remapping.*side)) return &remapping;
    return nullptr;
}

// Without exact, a first name that starts with '<' is enough, known or not. With exact, it must be
// spelled as in the table, or the path must lie within the source of a remapping.
bool IsPseudoPath(const PathRef& path, bool exact) {
    if (!path.IsOfRootKind(PathRef::kAbsolute) || !path.Depth()) return false;
    const std::string& first = path.ItemAt(0);
    if (!exact) return first.starts_with('<');
    if (FindRemapping(path, &Remapping::from)) return true;
    for (const Symbol& symbol : kSymbols)
        if (first == symbol.name) return true;
    return false;
}

// True says that the symbol is known, not that it has a folder: a known one without a folder also
// leaves not-a-path, so callers that need a real path check IsAPath as well. A path without a
// symbol is left as it is, with false.
bool Resolve(PathRef* path, const PathRef* library = nullptr) {
    if (!IsPseudoPath(*path, false)) return false;
    // This must come before the table: with "<vilib>/KEY/" remapped to "/folder", "<vilib>/KEY/x"
    // becomes "/folder/x", while other names in "<vilib>" still go to the library.
    if (const Remapping* remapping = FindRemapping(*path, &Remapping::from))
        return path->Rebase(remapping->from, remapping->to, PathRef::kExact);
    const std::string first = path->ItemAt(0);
    for (const Symbol& symbol : kSymbols) {
        if (!StdStringCaseEqual(first, symbol.name)) continue;
        // Rebase gets the symbol in the path's own spelling. The table was compared without regard
        // to case, so "<VILIB>" arrives here too.
        PathRef written(PathRef::kAbsolute);
        written.Append(first);
        const PathRef folder = FolderOf(symbol, library);
        if (!folder.IsAPath() || !path->Rebase(written, folder, PathRef::kExact)) *path = PathRef();
        return true;
    }
    *path = PathRef();
    return false;
}

// Prefers a path relative to the reference when one of the two holds the other, then a symbolic
// one, then again a relative one if they share at least a folder. With nothing in common, the
// absolute path stays and the answer is still true.
bool MakePseudoOrRelative(PathRef* path, const PathRef* reference, uint32_t mask, uint64_t context) {
    uint32_t common = 0;
    if (reference && path->GetRootKind() == reference->GetRootKind())
        common = path->CommonAncestor(*reference, PathRef::kExact).Depth();
    // For the reference /a/b and the path /a/b/c/d the common depth is 2, the whole reference, so
    // the path is near. For /a/b/x and /a/b/y it is 2 of 3 on both sides, so a symbolic folder is
    // tried first.
    const bool isNear = common && (common == path->Depth() || common == reference->Depth());
    PathRef symbolic, folder;
    if (!isNear && AbsPathIsInPseudoPathDir(*path, mask, &symbolic, &folder, context)) {
        if (path->Rebase(folder, symbolic, PathRef::kExact)) return true;
        DbgMsg(kDWarn) << "Why did AbsPathIsInPseudoPathDir() believe " << *path << " was under " << folder
                       << ", but PathRef::Rebase() disagree?";
        return false;
    }
    if (common) *path = reference->GetRelativePathFromThisToThat(*path, PathRef::kExact);
    return true;
}

// False also for what throws, after which the path is none.
template <class Work>
int32_t Answer(Path path, Work work) {
    bool answer = false;
    if (TryMgErr([&] { answer = work(); })) {
        FNotAPath(path);
        return 0;
    }
    return answer;
}

void ReadRemapping(std::string_view line) {
    // Lines are cut at the line feed, so a file with CR LF endings leaves a CR that would become
    // part of the destination.
    if (line.ends_with('\r')) line.remove_suffix(1);
    if (line.find_first_not_of(" \t\n\v\f\r") == line.npos || line.starts_with('#')) return;
    constexpr std::string_view kArrow = "==>";
    const size_t arrow = line.find(kArrow);
    if (arrow == line.npos) {
        DbgMsg(kDWarn) << "Skipping remapping definition '" << std::string(line).c_str()
                       << "', fails to match form '<pseudo>/KEY/==>c:\\dest\\'.";
        return;
    }
    // The flag serves as a count: one slash when the line starts with '<', otherwise none.
    // "<vilib>/KEY/==>/folder" gives "/<vilib>/KEY/", the absolute form that the path parser is
    // given.
    std::string symbolic(line.starts_with('<'), '/');
    symbolic += line.substr(0, arrow);
    const PathRef from(symbolic, PathRefFormatDisplay());
    const PathRef to(std::string(line.substr(arrow + kArrow.size())), PathRefFormatDisplay());
    const char* wrong = nullptr;
    // A source within an earlier one could never be reached, as FindRemapping stops at the first
    // match. The exact test then accepts only the table's spelling, and the depth must be 2 or
    // more, so that a whole symbolic folder cannot be moved.
    if (FindRemapping(from, &Remapping::from))
        wrong = "', because would be under an existing remapping.";
    else if (!IsPseudoPath(from, true))
        wrong = "', not a valid pseudopath.";
    else if (from.Depth() < 2)
        wrong = "', lacks subdirectory after pseudoPath.";
    if (wrong)
        DbgMsg(kDWarn) << "Cannot remap path '" << from << wrong;
    else if (!to.IsOfRootKind(PathRef::kAbsolute) || !to.Depth())
        DbgMsg(kDWarn) << "Cannot remap path '" << from << "', to '" << to
                       << "', destination path must be an absolute path.";
    else
        gRemappings.push_back({from, to});
}

class PseudoPathsService final : public RefcountedServiceObject_T<PseudoPathsService> {
public:
    const char* GetName() const override { return "PseudoPaths"; }
    void GetDependencies(IServiceDependencyList& list) override { list.Add(GetConfigCoreTypesService()); }

private:
    // A missing setting means no remappings. A file that cannot be read is only logged, so the
    // service starts in either case.
    MgErr Initialize() override {
        AutoPath file(FNotAPath(nullptr));
        if (!CfgGetDefault(FourCC("Path"), "PseudoPathRemapFile", file.Get()) && FIsAbsPath(file))
            if (const MgErr err = ReadPseudoPathRemapFile(*file.Get()))
                DbgMsg(kDWarn) << "Cannot read " << *file.Get() << ": " << err;
        return kErrNone;
    }
    MgErr Uninitialize() override {
        ClearPseudoPathCaches();
        return kErrNone;
    }
};

}  // namespace

IServiceObject* GetPseudoPathsService() {
    return PseudoPathsService::Instance();
}

int32_t PathIsPseudoPath(Path path, int32_t exact) {
    return path && IsPseudoPath(*path, exact != 0);
}

int32_t PseudoPathToPath(Path path, void* libraries) {
    if (!path) return 0;
    return Answer(path, [&] {
        // The pointer carries the number of a context; null means the application's own folders.
        // ResolvePseudoPath hands back what it cannot resolve, so a result that still begins with
        // '<' counts as a failure and is turned into not-a-path.
        if (!libraries || !IsPseudoPath(*path, false)) return Resolve(path);
        const PathRef real = ResolvePseudoPath(*path, reinterpret_cast<uint64_t>(libraries));
        const bool isKnown = !IsPseudoPath(real, false);
        *path = isKnown ? real : PathRef();
        return isKnown;
    });
}

int32_t PathToPseudoOrRelPath(Path path, Path reference, uint32_t mask, void* libraries) {
    if (!FIsAbsPath(path)) return 0;
    return Answer(path,
                  [&] { return MakePseudoOrRelative(path, reference, mask, reinterpret_cast<uint64_t>(libraries)); });
}

// Null names are skipped, so CreatePseudoPath(kPseudoLibDir, "resource") gives "<libdir>/resource"
// and the type alone gives the bare symbol.
PathRef CreatePseudoPath(PseudoPathType type, const char* name1, const char* name2, const char* name3) {
    PathRef path(PathRef::kAbsolute);
    for (const char* name : {kSymbols[type].name, name1, name2, name3})
        if (name) path.Append(name);
    return path;
}

int32_t GetPseudoPathType(const PathRef& path) {
    if (!IsPseudoPath(path, false)) return -1;
    const auto is = [&](const Symbol& symbol) { return StdStringCaseEqual(path.ItemAt(0), symbol.name); };
    const Symbol* const found = std::find_if(std::begin(kSymbols), std::end(kSymbols), is);
    return found == std::end(kSymbols) ? -1 : static_cast<int32_t>(found - kSymbols);
}
bool PseudoPathToPathIn(PathRef* path, const PathRef& library) {
    return Resolve(path, &library);
}
PathRef ResolvePseudoPath(const PathRef& path, uint64_t context) {
    if (!IsPseudoPath(path, false)) return path;
    PathRef real = path;
    // The shared pointer keeps the list alive until the path has been resolved. An empty list
    // means the application's own folder; otherwise the navigator looks through the directories,
    // and its failure gives the path back unchanged.
    const std::shared_ptr<const LibraryDirectoryList> libraries = GetLibraryDirectories(context);
    if (libraries->empty()) return Resolve(&real) ? real : path;
    const MgErr err = LibraryDirectoriesNavigator(*libraries).ResolvePseudoPath(path, &real);
    return err ? path : real;
}

std::vector<PathRef> ResolvePseudoFolder(const PathRef& path, uint64_t context) {
    const std::shared_ptr<const LibraryDirectoryList> libraries = GetLibraryDirectories(context);
    std::vector<PathRef> folders;
    if (IsPseudoPath(path, false)) {
        for (const PathRef& library : *libraries) {
            PathRef folder = path;
            // Symbols that don't depend on the library, and remapped paths, resolve to the same
            // folder each time round; it is listed once.
            const auto isIt = [&](const PathRef& one) { return one.Compare(folder, PathRef::kExact); };
            if (Resolve(&folder, &library) && folder.IsAPath() && std::none_of(folders.begin(), folders.end(), isIt))
                folders.push_back(folder);
        }
    }
    // The result always holds at least one entry, even when no library gave a folder.
    return folders.empty() ? std::vector<PathRef>{ResolvePseudoPath(path, context)} : folders;
}

bool ReadFolderList(const std::string& setting, std::vector<PathRef>* folders) {
    const AutoDSHandle<PathListHandle> list(reinterpret_cast<PathListHandle>(DSNewHClr(sizeof(PathList))));
    uint8_t name[256];
    // A setting that cannot be read leaves the caller's folders untouched; they are cleared only
    // after this.
    if (!list.Get() || CfgGetPathList(StdStringToPStr(setting, name), list.Get())) return false;
    PathList& paths = **list.Get();
    folders->clear();
    // Paths are taken from the end, with the count lowered first, so that it covers just those not
    // yet handled. A, B, C come out as C, B, A, and the reversal afterwards restores the order of
    // the setting.
    while (paths.cnt > 0) {
        folders->emplace_back(paths.elt[--paths.cnt]);
        FDestroyPath(&paths.elt[paths.cnt]);
    }
    std::ranges::reverse(*folders);
    return true;
}

MgErr GetDialogPseudoPath(PathRef* path) {
    return TryMgErr([&] { *path = CreatePseudoPath(kPseudoResource, "dialog"); });
}

bool AbsPathIsInPseudoPathDir(const PathRef& path, uint32_t mask, PathRef* symbolic, PathRef* folder,
                              uint64_t context) {
    // Destinations of remappings come first and ignore the mask; otherwise a destination inside a
    // library would be stored under that library's symbol and lose its remapped name.
    if (const Remapping* remapping = FindRemapping(path, &Remapping::to)) {
        *symbolic = remapping->from;
        *folder = remapping->to;
        return true;
    }
    // Runs once for the symbols searched first, for each library that counts, and once more for
    // the rest. The order within a run decides which symbol wins when folders are nested.
    const auto find = [&](bool isFirst, const PathRef* library) {
        for (const PseudoPathType type : kSearchOrder) {
            const Symbol& symbol = kSymbols[type];
            // A mask of 0 admits each symbol in the search order. A mask of 1 leaves out those
            // whose own mask is 0, such as "<libdir>" and "<osdatadir>".
            if (symbol.isSearchedFirst != isFirst || (mask && !(symbol.mask & mask))) continue;
            const PathRef found = FolderOf(symbol, library);
            // A folder of depth 0 is a root and would hold far too much, so it never matches.
            if (!found.IsAPath() || !found.Depth() || !path.IsWithin(found)) continue;
            *symbolic = CreatePseudoPath(type);
            *folder = found;
            return true;
        }
        return false;
    };
    // Add-ons are libraries within "<zdshared>": what they hold is stored as "<vilib>" all the same, and found wherever
    // they are on another machine.
    const std::shared_ptr<const LibraryDirectoryList> libraries = GetLibraryDirectories(context);
    // With three libraries, a mask of 1 makes three passes, and a mask of 0 only one, with the
    // first library. An empty list still makes one pass, with the application's folder.
    const size_t passes = mask & 1 ? std::max<size_t>(libraries->size(), 1) : 1;  // with a mask all of them count
    for (size_t i = 0; i < passes; i++)
        if (find(true, libraries->empty() ? nullptr : &(*libraries)[i])) return true;
    return find(false, nullptr);
}

bool PathsEqualAfterPseudoLookup(const PathRef& a, const PathRef& b, uint64_t context) {
    if (a.Compare(b, PathRef::kExact)) return true;
    // Resolving is only worth its cost when at least one side has a symbol; two plain paths have
    // already been compared.
    if (a.GetRootKind() != b.GetRootKind() || (!IsPseudoPath(a, false) && !IsPseudoPath(b, false))) return false;
    const PathRef realA = ResolvePseudoPath(a, context), realB = ResolvePseudoPath(b, context);
    // Without the check, two symbols that have no folder would both be not-a-path and might pass
    // for the same place.
    return realA.IsAPath() && realA.Compare(realB, PathRef::kExact);
}

bool ConvertLegacyResourcePseudoPath(PathRef* path) {
    if (!path || !path->IsAPath() || !path->Depth()) return false;
    // The result of Rebase is not needed: a path outside "<resource>" stays as it is, and the
    // answer is true for it as well.
    path->Rebase(CreatePseudoPath(kPseudoResource), CreatePseudoPath(kPseudoLibDir, "resource"), PathRef::kExact);
    return true;
}

// Adds to the remappings already held. A line that doesn't fit is logged and skipped, and the
// lines after it are still read.
MgErr ReadPseudoPathRemapFile(const PathRef& file) {
    AutoDSHandle<> bytes;
    if (ReadWholeFile(AutoPath(file), bytes.Var())) return kErrNotFound;
    return TryMgErr([&] {
        std::string_view text(reinterpret_cast<const char*>(*bytes), static_cast<size_t>(DSGetHandleSize(bytes.Get())));
        while (!text.empty()) {
            // A last line without a line feed ends at the end of the text. For the two characters
            // "ab", end is 2, and the step below removes min(3, 2) = 2, which ends the loop.
            const size_t end = std::min(text.find('\n'), text.size());
            ReadRemapping(text.substr(0, end));
            text.remove_prefix(std::min(end + 1, text.size()));
        }
    });
}

// The service calls this when it stops, so that its next start reads the file into an empty list.
void ClearPseudoPathCaches() {
    gRemappings.clear();
}
