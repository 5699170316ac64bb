/*
 * Walks from the given files to the files they refer to, breadth first, and also searches nested
 * libraries for variables and servers. ReadLinkInfo hands its files to a TargetsReader, which
 * lists them and keeps a queue of places still to be read. For a library in the queue a
 * ReadLibrary supplies the references, KindOfTarget sorts them, and AddReadLinkInfoTarget lists
 * the targets and may queue them in turn. Entries refer to each other by their place, as the list
 * moves in memory while it grows. LibraryHasSpecialItems runs a queue of its own over the same
 * ReadLibrary.
 */
#include "linker/LibraryTargets.h"

#include <algorithm>
#include <string>
#include <unordered_map>
#include <unordered_set>

#include "archives/QXLibp.h"
#include "archives/SpecialDirs.h"
#include "context/AppState.h"
#include "libraries/ItemTypeNames.h"
#include "libraries/LibraryLinkRefs.h"
#include "libraries/LibraryLoading.h"
#include "libraries/QXLibrary.h"
#include "linker/FileKind.h"
#include "linker/FileLocator.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/Settings.h"
#include "qxrt/Archives.h"
#include "qxrt/Errors.h"
#include "qxrt/Loading.h"
#include "tdcore/QualifiedName.h"
#include "vi/AutoFlag.h"

namespace {

constexpr uint32_t kClassToParent = FourCC("HEIR"), kClassToPrivateData = FourCC("C2Pr");

// A library in memory, or one that is read from its file for as long as this exists.
class ReadLibrary {
public:
    // A library that is already in memory is used as it is, and then bytes is ignored.
    ReadLibrary(const LinkIdentity& identity, LoadState& load, std::string_view bytes = {})
        : m_its(static_cast<QXLibrary*>(FindMatchingLinkObj(identity, kLibraryLink, false))), m_isOwn(!m_its) {
        if (!m_isOwn) return;
        const AutoFlag<uint64_t, LoadState*> asksNobody(&load, kLoadQuietly | kLoadSearchesNot);
        // The image of a packed library: while it is held, it has the texts of the libraries inside.
        std::shared_ptr<BIMGLoader> image;
        QXLibpOpenImage(RealPath(identity), identity.GetContext(), &image);
        m_its = ReadQXLibraryFile(&m_err, identity, load, bytes);
    }
    ~ReadLibrary() {
        // Only what was read here is removed; a library found in memory belongs to others.
        if (m_isOwn && m_its) m_its->Remove();
    }
    ReadLibrary(const ReadLibrary&) = delete;
    ReadLibrary& operator=(const ReadLibrary&) = delete;
    MgErr Error() const { return m_err; }  // without one, the library can be used
    const QXLibrary* operator->() const { return m_its; }

private:
    MgErr m_err = kErrNone;
    QXLibrary* m_its;
    // Has to be declared after m_its, from which it is set: members are initialised in the order
    // of their declaration.
    const bool m_isOwn;
};

MgErr KindOfFile(const LinkIdentity& file, uint32_t* kind) {
    const AutoPath path(RealPath(file));
    Path its = path;
    return QXGetFileType(&its, kind, reinterpret_cast<void*>(file.GetContext()));
}
bool IsMalleable(const LinkIdentity& file) {
    return PathStringTypeFromExtension(file.GetName()) == FourCC("VIMA");
}
bool IsDriver(const PathRef& path) {
    constexpr int32_t kSpecialDirDrivers = 10;
    const AutoPath folder(PathRef(PathRef::kAbsolute));
    // The extension is tested first, so other files cost no search for the folder. When that
    // folder can't be found, nothing counts as a driver.
    return path.CopyExtension() == "so" && !FGetSpecialDir(kSpecialDirDrivers, folder) &&
           path.IsWithin(PathRef(folder.Get()));
}

class TargetsReader {
public:
    TargetsReader(const ReadLinkInfoOptions& options, LoadState& load, std::vector<LibraryTarget>* all)
        : m_options(options), m_load(load), m_all(*all) {}
    std::string whyNot;

    // Only lists and queues the file; its references are followed when Read is called.
    MgErr AddGiven(const LinkIdentity& file) {
        uint32_t kind = kNoFile;
        if (const MgErr err = KindOfFile(file, &kind)) return err;
        if (kind == kOtherFile) return kErrOtherKindOfFile;
        if (IsVIFileKind(kind) || kind == kFileInClassFile) {
            DbgMsg(kDWarn) << "What VIs refer to is not read here: " << file;
            return kErrGeneric;
        }
        m_toRead.push_back(Place(file.WithPath(AutoPath(RealPath(file))), kind));
        return kErrNone;
    }
    // Reads the libraries in the order in which they are found, as they may contain each other.
    MgErr Read() {
        const size_t given = m_toRead.size();
        // Reading a library may append to the queue, so the size is asked anew in each round and
        // places are taken by index. Those from given on were found through a reference, and their
        // names get checked.
        for (size_t i = 0; i < m_toRead.size(); i++)
            if (const MgErr err = ReadLinkInfoForItem(m_toRead[i], i >= given)) {
                DbgMsg(kDPrintf) << "Nobody knows what " << m_all[m_toRead[i]].identity << " refers to: " << err;
                // ReadLinkInfoForItem may have left a fuller text, with both names; the path alone
                // is for the other errors.
                if (whyNot.empty()) whyNot = PathRef(m_all[m_toRead[i]].identity.GetPath()).ToString();
                return err;
            }
        return kErrNone;
    }

private:
    // With comparesNames, /a/B.qxlib known as X:B.qxlib and as Y:B.qxlib has two keys and is
    // listed twice; without it, the path alone is the key and it is listed once. A file without a
    // path goes by its name.
    std::string KeyOf(const LinkIdentity& file) const {
        const std::string path = PathRef(file.GetPath()).ToString(PathRefFormatCommandLine());
        if (path.empty()) return file.GetDisplayString();
        return m_options.comparesNames ? path + '\n' + file.GetDisplayString() : path;
    }
    uint32_t Place(const LinkIdentity& file, uint32_t kind) {  // its place in the list
        // The number offered to the map is the place that a new entry will get, so map and list
        // must grow together. For a known file the old entry stays, and kind is ignored.
        const auto [known, isNew] = m_places.try_emplace(KeyOf(file), uint32_t(m_all.size()));
        if (isNew) m_all.push_back({file, kind, {}});
        return known->second;
    }

    MgErr ReadLinkInfoForItem(uint32_t place, bool isNamed) {
        if (!IsLibraryFileKind(m_all[place].kind) && m_all[place].kind != kPackedLibraryFile) return kErrNone;
        // A copy, because adding targets may move the entries of m_all.
        const LinkIdentity file = m_all[place].identity;
        if (GetSetting("numStatusItemsToLog")) WriteStatusMessage("ReadLinkInfoForItem: %z\n", file.GetPath());
        // The caller's bytes belong to the first given file, which is at place 0.
        const ReadLibrary library(file, m_load, place ? std::string_view() : m_options.firstFile);
        if (library.Error()) return library.Error();
        const LinkIdentity& its = library->GetIdentity();
        // A given file may come with a short name, so only references are held to theirs. Matches
        // ignores paths: when X:B.qxlib was referred to but the file calls itself Y:B.qxlib, the
        // whole walk ends here.
        if (isNamed && !its.Matches(file)) {
            constexpr int32_t kOtherNameText = 16003;
            whyNot = PathRef(file.GetPath()).ToString() + ": " + file.GetDisplayString() +
                     GetAppStrResource(kOtherNameText) + its.GetDisplayString();
            return kErrNotFound;
        }
        m_all[place].identity = its.WithPath(file.GetPath());
        m_places.try_emplace(KeyOf(m_all[place].identity), place);  // the given name may have been shorter
        // A reference to a class has listed it as kLibraryFile, so the extension decides now. This
        // must come before the loop, in which KindOfTarget and IsReadToo ask for the kind.
        const uint32_t own = m_all[place].kind = FileKindFromType(PathStringTypeFromExtension(its.GetName()));
        for (const LinkRef* const ref : library->GetHeldLinkRefs())
            if (const uint32_t kind = KindOfTarget(own, *ref)) AddReadLinkInfoTarget(ref->GetIdentity(), kind, place);
        return kErrNone;
    }

    uint32_t KindOfTarget(uint32_t libraryKind, const LinkRef& ref) const {  // 0: the reference is left out
        // The order of the tests matters. Owners and parents pass whatever the options say,
        // friends are dropped next, and after that onlyOfBundles ends the matter for a plain
        // library.
        if (ref.IsKindOf(kLibraryToOwner) || ref.IsKindOf(kClassToParent)) return kLibraryFile;
        const bool isFriend = ref.IsKindOf(kLibraryToFriend);
        if (isFriend && (m_options.skipsFriends || m_options.skipsSpecial)) return 0;
        if (m_options.onlyOfBundles && libraryKind == kLibraryFile) return 0;
        if (ref.IsKindOf(kLibraryToLibrary) || ref.IsKindOf(kLibraryToFriendLibrary)) return kLibraryFile;
        if (ref.IsKindOf(kClassToPrivateData)) return kFileInClassFile;
        if (ref.IsKindOf(kLibraryToVI) || ref.IsKindOf(kLibraryToFriendVI))
            return m_options.skipsPolymorphic && IsPolymorphicVI(ref.GetIdentity()) ? 0 : uint32_t{kVIFile};
        if (!ref.IsKindOf(kLibraryToFile) || !FIsAPath(ref.GetIdentity().GetPath())) return 0;
        uint32_t kind = kNoFile;
        // An error is not passed on: the result is at least kOtherFile, so a file that can't be
        // examined is still listed.
        KindOfFile(ref.GetIdentity(), &kind);
        const bool isLeftOut = m_options.skipsSpecial && kind == kLibraryMenuFile && libraryKind == kClassFile;
        return isLeftOut ? 0 : std::max(kind, uint32_t{kOtherFile});
    }

    bool IsLeftOut(const LinkIdentity& file, uint32_t kind) const {
        if (m_options.onlyGiven) return true;
        static constexpr uint32_t kSpecial[] = {kXNodeFile, 18, 21, 24};  // the others are files that VIs name
        // KindOfTarget gives malleable VIs kVIFile like others, so their names have to tell them
        // apart.
        if (m_options.skipsPolymorphic && (kind == kPolymorphicVIFile || IsMalleable(file))) return true;
        if (m_options.skipsSpecial && (std::ranges::count(kSpecial, kind) || IsMalleable(file))) return true;
        return m_options.skipsDrivers && IsDriver(PathRef(file.GetPath()));
    }
    bool IsReadToo(const LinkIdentity& file, uint32_t from) const {
        // For classes the target must have an owner in its name: X:B is read, a plain X is not.
        return m_options.isDeep ||
               (m_options.readsForClasses && m_all[from].kind == kClassFile && file.GetQualifiedName().Size() > 1);
    }
    void AddReadLinkInfoTarget(const LinkIdentity& named, uint32_t kind, uint32_t from) {
        const LinkIdentity file = named.WithPath(AutoPath(RealPath(named)));
        if (IsLeftOut(file, kind)) return;
        const bool isRead = IsReadToo(file, from);
        if (isRead && kind == kMenuFile && FExistsUseContainer(file.GetPath(), nullptr, 0) != 1) return;
        const size_t count = m_all.size();
        const uint32_t place = Place(file, kind);
        // The place equals the old count only for a new entry. So a found file is queued at most
        // once, and libraries that contain each other don't keep the walk going forever.
        if (place == count && isRead && FIsAPath(file.GetPath())) m_toRead.push_back(place);
        // A later reference may know better than kOtherFile, and private data of a class overrides
        // whatever was listed before.
        if (m_all[place].kind == kOtherFile || kind == kFileInClassFile) m_all[place].kind = kind;
        // Taken only after Place, which may move the entries.
        std::vector<uint32_t>& references = m_all[from].references;
        if (std::ranges::find(references, place) == references.end()) references.push_back(place);
    }

    const ReadLinkInfoOptions& m_options;
    LoadState& m_load;
    std::vector<LibraryTarget>& m_all;
    // Places by the files' paths, if they have any, and perhaps by their names.
    std::unordered_map<std::string, uint32_t> m_places;
    std::vector<uint32_t> m_toRead;
};

}  // namespace

bool LibraryTarget::IsInPackedLibrary() const {
    return QXLibpPathInQXLibp(PathRef(identity.GetPath()));
}

MgErr ReadLinkInfo(const std::vector<LinkIdentity>& files, const ReadLinkInfoOptions& options, LoadState& load,
                   std::vector<LibraryTarget>* targets, std::string* whyNot) {
    targets->clear();
    return TryMgErr([&]() -> MgErr {
        TargetsReader reader(options, load, targets);
        // All given files get their places before any is read, which puts the first one at place
        // 0, where firstFile is used.
        for (const LinkIdentity& file : files)
            if (const MgErr err = reader.AddGiven(file)) {
                if (whyNot) *whyNot = RealPath(file).ToString();
                return err;
            }
        const MgErr err = reader.Read();
        // Also after success, when it clears an older text of the caller's.
        if (whyNot) *whyNot = reader.whyNot;
        return err;
    });
}

// Adds the libraries in this one to those that are still to be read.
static void FindSpecialItems(const LibraryItem& folder, SpecialItems* found, std::vector<LinkIdentity>* libraries) {
    // Folders are searched at once, by recursion. Libraries are only noted, so that the caller can
    // leave out those it has seen.
    for (const auto& item : folder.GetChildren()) {
        const std::string type = GetItemTypeName(item->type);
        found->hasVariables |= type == "Variable";
        found->hasServers |= type == "IO Server";
        if (item->IsFolder()) FindSpecialItems(*item, found, libraries);
        if (item->kind == LibraryItemKind::kLibrary && item->member) libraries->push_back(item->member->GetIdentity());
    }
}
MgErr LibraryHasSpecialItems(const LinkIdentity& library, LoadState& load, SpecialItems* found) {
    *found = {};
    return TryMgErr([&]() -> MgErr {
        uint32_t kind = kNoFile;
        // A failure to find out the kind becomes kErrBadArg too.
        if (KindOfFile(library, &kind) || !IsLibraryFileKind(kind)) return kErrBadArg;
        MgErr result = kErrNone;
        std::vector<LinkIdentity> libraries = {library};
        std::unordered_set<std::string> known;  // libraries may contain each other
        for (size_t i = 0; i < libraries.size(); i++) {
            // Noted before reading. When A contains B and B contains A, the queue becomes A, B, A,
            // and the last one is skipped.
            if (!known.insert(RealPath(libraries[i]).ToString(PathRefFormatUnix())).second) continue;
            const ReadLibrary one(libraries[i], load);
            // The first error is kept for the result, while the loop goes on with the other
            // libraries.
            if (!result) result = one.Error();
            if (!one.Error()) FindSpecialItems(one->root, found, &libraries);
        }
        return result;
    });
}
