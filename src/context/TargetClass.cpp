#include "context/TargetClass.h"

#include <sys/stat.h>

#include <algorithm>
#include <list>
#include <map>
#include <mutex>

#include "archives/DefaultPaths.h"
#include "archives/PseudoPaths.h"
#include "context/AddOns.h"
#include "context/TargetFolders.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Files.h"

static bool GetSwitch(const char* name, bool standard) {
    int32_t value = standard;
    CfgGetDefault(FourCC("Bool"), name, &value);
    return value;
}

// --- Chains

static LibraryDirectoryList AllLibraries(const std::vector<TargetFolder>& folders) {
    LibraryDirectoryList all;
    for (const TargetFolder& folder : folders) all.insert(all.end(), folder.libraries.begin(), folder.libraries.end());
    return all;
}
TargetClassConfiguration::TargetClassConfiguration(std::string itsClass, std::vector<TargetFolder> itsFolders)
    : className(std::move(itsClass)), folders(std::move(itsFolders)), libraries(AllLibraries(folders)) {}

MgErr TargetClassConfiguration::QueryChainCfgAccess(uint32_t type, const char* name, void* value,
                                                    const TargetFolder** found) const {
    if (found) *found = nullptr;
    const std::string key(name);
    for (const TargetFolder& folder : folders) {
        if (!folder.settings) continue;
        const MgErr err = folder.settings->Read(type, key, value);
        if (err == kErrNoSetting) continue;
        if (!err && found) *found = &folder;
        return err;
    }
    return kErrNoSetting;
}

MgErr TargetClassConfiguration::GetChainSpecialDirPaths(int32_t selector, std::vector<PathRef>* paths) const {
    static constexpr struct {
        int32_t selector;
        const char* below;
    } kInLibrary[] = {{0, "menus"}, {1, "vi.lib"}, {3, "help"}, {5, nullptr}, {7, "instr.lib"}, {8, "user.lib"}};
    const auto row = std::find_if(std::begin(kInLibrary), std::end(kInLibrary),
                                  [&](const auto& one) { return one.selector == selector; });
    const bool isInLibrary = row != std::end(kInLibrary);
    if (!isInLibrary && selector != 4 && selector != 6 && selector != 21) return kErrNotSupported;
    return TryMgErr([&]() -> MgErr {
        std::vector<PathRef> found;
        for (const TargetFolder& folder : folders) {
            PathRef path(PathRef::kAbsolute);
            if (isInLibrary) {
                path = folder.libraries.empty() ? GetApplicationLibrary() : folder.libraries[0];
                if (row->below) path.Append(row->below);
            } else if (const MgErr err = FGetSpecialDir(selector, &path)) {
                return err;
            }
            if (path.IsAPath() && path.Depth() && path.IsFolder()) found.push_back(path);
        }
        *paths = found;
        return kErrNone;
    });
}

PathRef GetApplicationLibrary() {
    PathRef path(PathRef::kAbsolute);
    return FLibDir(&path) ? PathRef() : path;
}

// Finds the libraries of a class: those in its setting, or else a folder beside the application's library.
static LibraryDirectoryList LibrariesOfClass(const std::string& className) {
    const PathRef own = GetApplicationLibrary();
    LibraryDirectoryList found;
    std::list<PathRef> given;
    if (!className.empty() && !CfgGetDefault(FourCC("PRfL"), (className + ".LibraryPaths").c_str(), &given)) {
        for (const PathRef& path : given)
            found.push_back(path.IsOfRootKind(PathRef::kRelative) ? PathRef(own).Append(path) : path);
        if (!found.empty()) return found;
    }
    if (own.Depth() > 1) {
        const PathRef beside = own.Parent().Append("dist");
        if (beside.IsFolder()) found.push_back(beside);
    }
    return found;
}

LibraryDirectoryList GetLibraryDirectoriesFor(const PathRef& library, const std::string& className) {
    LibraryDirectoryList all{library};
    if (!library.Compare(GetApplicationLibrary(), PathRef::kExact)) return all;
    for (const LibraryDirectoryList& more : {LibrariesOfClass(className), DiscoverAddOns()})
        all.insert(all.end(), more.begin(), more.end());
    return all;
}

// Finds the same folder in each of the application's libraries that has it.
static LibraryDirectoryList Alternates(const PathRef& library) {
    const LibraryDirectoryList roots = GetLibraryDirectoriesFor(GetApplicationLibrary(), "");
    const auto holds = [&](const PathRef& root) { return root.Depth() && library.IsWithin(root); };
    const auto root = std::find_if(roots.begin(), roots.end(), holds);
    if (root == roots.end()) return {library};
    LibraryDirectoryList found;
    const PathRef relative = root->GetRelativePathFromThisToThat(library, PathRef::kExact);
    for (const PathRef& one : roots) {
        const PathRef path = relative.Depth() ? PathRef(one).Append(relative) : one;
        if (path.Exists()) found.push_back(path);
    }
    return found;
}

TargetClassPtr BuildTargetClassConfiguration(const std::string& className, const PathRef& leaf,
                                             const std::vector<PathRef>& directories) {
    const bool usesAddOns = UsesAddOns();
    const bool isAlternate = GetSwitch("TargetClassConfiguration.AlternateLibrariesConstruction", false);
    std::vector<TargetFolder> folders;
    std::vector<std::pair<dev_t, ino_t>> places;  // for ending the chain when a parent occurs twice
    PathRef next = directories.empty() ? leaf : directories[0];
    for (size_t i = 1; next.IsAPath() && next.Depth() && next.IsFolder(); i++) {
        const PathRef listed = i < directories.size() ? directories[i] : PathRef();
        struct stat info;
        if (stat(next.ToString(PathRefFormatUnix()).c_str(), &info)) break;
        const std::pair place(info.st_dev, info.st_ino);
        if (std::find(places.begin(), places.end(), place) != places.end()) {
            if (!directories.empty()) {  // a link to another folder of the list
                next = listed;
                continue;
            }
            DbgMsg(kDPrintf) << "Circular Linkage!";
            break;
        }
        places.push_back(place);

        TargetFolder folder;
        PathRef parent, library;
        if (directories.empty()) {
            folder = ReadTargetDir(next, &parent, &library);
        } else {
            folder.directory = library = next;
            parent = listed;
        }
        if (library.IsAPath()) {
            if (!usesAddOns)
                folder.libraries = {library};
            else
                folder.libraries = isAlternate ? Alternates(library) : GetLibraryDirectoriesFor(library, className);
        }
        folders.push_back(std::move(folder));
        next = parent;
    }
    if (folders.empty()) return nullptr;
    const auto built = std::make_shared<const TargetClassConfiguration>(className, std::move(folders));
    if (GetSwitch("TargetClassConfiguration.EnableDebugging", false)) {
        for (const TargetFolder& folder : built->folders) {
            DbgMsg(kDPrintf) << "TargetClassConfiguration " << className.c_str() << ": \"" << folder.directory << '"';
            for (const PathRef& library : folder.libraries) DbgMsg(kDPrintf) << "      \"" << library << '"';
        }
    }
    return built;
}

// --- The known classes

namespace {

struct KnownClass {
    TargetClassSource source;
    bool isBuilt = false;
    TargetClassPtr chain;
    uint32_t uses = 0;
};
struct Registry {
    std::recursive_mutex mutex;  // guards the other fields, also while a chain is built
    std::map<std::string, KnownClass> classes;
    std::map<uint64_t, std::string> ofContexts;  // only for contexts that aren't of this machine's class
};
Registry& GetRegistry() {
    static auto& only = *new Registry;
    return only;
}

bool Has(const std::vector<TargetFolder>& chain, const PathRef& folder) {
    const auto is = [&](const TargetFolder& one) { return one.directory.Compare(folder, PathRef::kExact); };
    return std::any_of(chain.begin(), chain.end(), is);
}
void AddLink(std::vector<TargetFolder>* chain, const PathRef& folder, bool asRoot) {
    const TargetClassPtr link = folder.IsAPath() ? BuildTargetClassConfiguration("", folder) : nullptr;
    if (!link) return;
    for (const TargetFolder& one : link->folders)
        if (Has(*chain, one.directory)) return void(DbgMsg(kDPrintf) << "Chain already exists!");
    chain->insert(asRoot ? chain->end() : chain->begin(), link->folders.begin(), link->folders.end());
}

TargetClassPtr Build(const std::string& className, const TargetClassSource& source) {
    TargetClassPtr built;
    const MgErr err = TryMgErr([&] {
        built = BuildTargetClassConfiguration(className, source.directory, source.directories);
        if (!built || (!source.leaf.IsAPath() && !source.root.IsAPath())) return;
        std::vector<TargetFolder> folders = built->folders;
        AddLink(&folders, source.leaf, false);
        AddLink(&folders, source.root, true);
        built = std::make_shared<const TargetClassConfiguration>(className, std::move(folders));
    });
    if (err) DbgMsg(kDWarn) << "The folders of " << className.c_str() << " cannot be read: " << err;
    return err ? nullptr : built;
}

}  // namespace

MgErr RegisterTargetClass(const std::string& className, const TargetClassSource& source) {
    Registry& registry = GetRegistry();
    const std::lock_guard hold(registry.mutex);
    const auto [place, isNew] = registry.classes.try_emplace(className);
    KnownClass& known = place->second;
    if (isNew) {
        known.source = source;
        for (PathRef* const more : {&known.source.leaf, &known.source.root})
            if (!more->IsAPath() || !more->Depth() || !more->IsFolder()) *more = PathRef();
        return kErrNone;
    }
    if (known.source.kind != source.kind)
        DbgMsg(kDPrintf) << "Another Target Class with the same name but different devClass is already registered";
    if (!source.directory.Depth() || source.directory.Compare(known.source.directory, PathRef::kExact)) return kErrNone;
    DbgMsg(kDPrintf) << "Registered Target has different " << known.source.directory
                     << " than the specified one = " << source.directory;
    return kErrOtherFolder;
}

TargetClassPtr GetTargetClassConfiguration(const std::string& className) {
    Registry& registry = GetRegistry();
    const std::lock_guard hold(registry.mutex);
    const auto found = registry.classes.find(className);
    if (found == registry.classes.end()) {
        DbgMsg(kDPrintf) << "TargetClassConfiguration for " << className.c_str()
                         << " not found. Class is not registered";
        return nullptr;
    }
    KnownClass& known = found->second;
    if (!known.isBuilt) {
        known.isBuilt = true;  // also after a failure, which isn't tried again
        known.chain = Build(className, known.source);
    }
    return known.chain;
}

void AddTargetClassUse(const std::string& className) {
    Registry& registry = GetRegistry();
    const std::lock_guard hold(registry.mutex);
    const auto found = registry.classes.find(className);
    if (found != registry.classes.end()) found->second.uses++;
}
void ReleaseTargetClassUse(const std::string& className) {
    Registry& registry = GetRegistry();
    const std::lock_guard hold(registry.mutex);
    const auto found = registry.classes.find(className);
    if (found == registry.classes.end() || !found->second.uses || --found->second.uses) return;
    if (GetSwitch("$UnRegisterTargetClassWithTargetClose", true)) RemoveTargetClass(className);
}
MgErr RemoveTargetClass(const std::string& className) {
    Registry& registry = GetRegistry();
    const std::lock_guard hold(registry.mutex);
    const auto found = registry.classes.find(className);
    if (found == registry.classes.end()) return kErrNoSuchTargetClass;
    if (found->second.uses) {
        DbgMsg(kDWarn) << "Can not remove Target Class when in use";
        return kErrGeneric;
    }
    registry.classes.erase(found);
    return kErrNone;
}
void RefreshTargetClassConfiguration(const std::string& className) {
    Registry& registry = GetRegistry();
    const std::lock_guard hold(registry.mutex);
    const auto found = registry.classes.find(className);
    if (found == registry.classes.end() || !found->second.chain) return;
    if (TargetClassPtr fresh = Build(className, found->second.source)) found->second.chain = std::move(fresh);
}
void DisposeTargetClasses() {
    Registry& registry = GetRegistry();
    const std::lock_guard hold(registry.mutex);
    registry.classes.clear();
    registry.ofContexts.clear();
}

std::shared_ptr<const LibraryDirectoryList> GetLibraryDirectories(uint64_t context) {
    static const auto none = std::make_shared<const LibraryDirectoryList>();
    Registry& registry = GetRegistry();
    const std::lock_guard hold(registry.mutex);
    const auto other = context ? registry.ofContexts.find(context) : registry.ofContexts.end();
    const std::string& name = other == registry.ofContexts.end() ? std::string(kLocalHostClass) : other->second;
    if (!registry.classes.contains(name)) return none;
    const TargetClassPtr chain = GetTargetClassConfiguration(name);
    return chain ? std::shared_ptr<const LibraryDirectoryList>(chain, &chain->libraries) : none;
}
void SetContextClass(uint64_t context, const std::string& className) {
    Registry& registry = GetRegistry();
    const std::lock_guard hold(registry.mutex);
    if (className.empty() || className == kLocalHostClass)
        registry.ofContexts.erase(context);
    else
        registry.ofContexts[context] = className;
}
