// What one load shares with everything that it pulls in: its options, what the user decided, and what was found out on
// the way. Loads nest: the newest one is the current one. Only the thread that loads uses them.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "linker/LinkIdentity.h"
#include "mgcore/MD5.h"

class CProjectData;
class LoadInstrumentSource;
class ObjectConsolidatorReader;
class PathRef;
class PrefetchedObjects;
class SearchIndexes;
class TMTypeList;

// Options. Callers and the loader's own steps know them by their bits: never renumber them. Bits 6, 9, 22, 32 and 36
// have no meaning.
constexpr uint64_t LoadFlag(int bit) {
    return uint64_t{1} << bit;
}
enum LoadStateFlags : uint64_t {
    // What happens to a VI that somebody opens.
    kLoadOpensPanel = LoadFlag(0),
    kLoadPrints = LoadFlag(1),           // the panel, afterwards; it does not run by itself
    kLoadQuietly = LoadFlag(2),          // asks the user nothing
    kLoadRuns = LoadFlag(3),             // also a VI that does not run when it is opened
    kLoadTellsRunsEnd = LoadFlag(4),     // to the panel's window, when the run that it starts ends
    kLoadRunsNot = LoadFlag(5),          // not even a VI that runs when it is opened
    kLoadWithoutProgress = LoadFlag(7),  // shows none, and asks not whether to go on
    kLoadActivatesNot = LoadFlag(10),    // the panel's window opens behind the others
    kLoadByUser = LoadFlag(33),          // through a document
    // How much is loaded.
    kLoadForTypedef = LoadFlag(11),    // which panels are checked against
    kLoadWithoutLinks = LoadFlag(12),  // of the VI, nor what it uses
    kLoadWithoutCode = LoadFlag(13),
    kLoadWithoutSubVIs = LoadFlag(14),  // and marks the VI so
    kLoadWithoutAll = LoadFlag(17),     // only what describes the VI; nobody can cancel it
    kLoadInstancesOnly = LoadFlag(18),  // of what the VI uses
    kLoadNeedsPanel = LoadFlag(19),     // in memory, without a window
    kLoadLibrariesOnly = LoadFlag(21),  // of external code; nothing without kLoadFromImage
    kLoadNeedsIcon = LoadFlag(24),      // at once
    kLoadNeedsPanelOfItem = LoadFlag(31),
    kLoadOwnersOnly = LoadFlag(38),  // instances, and what they are made from
    kLoadTypesOnly = LoadFlag(40),   // type definitions and classes
    // Where it is found, and who hears of failures.
    kLoadLooksAgain = LoadFlag(8),  // for what this load has not found before
    kLoadFailsSilently = LoadFlag(15),
    kLoadKeepsSource = LoadFlag(16),   // it stays the caller's
    kLoadSearchesNot = LoadFlag(27),   // for files that are not where they should be
    kLoadMember = LoadFlag(37),        // of a class; one of a kind that is not supported is not reported
    kLoadForReference = LoadFlag(41),  // for one that says so
    // What the VI is, or becomes.
    kLoadPrivateData = LoadFlag(20),  // the control with the data of a class
    kLoadSourceOnly = LoadFlag(23),   // its file is taken for one without code
    kLoadKeepsCloneName = LoadFlag(25),
    kLoadMarksVI6 = LoadFlag(26),        // flags6 0x2000000 while it is loaded
    kLoadSaysSourceDate = LoadFlag(28),  // whether it has one is said by the next flag, not by its file
    kLoadHasSourceDate = LoadFlag(29),
    kLoadMarksVI4 = LoadFlag(30),       // flags4 0x2000000
    kLoadMarksVI5 = LoadFlag(34),       // flags5 0x10000000
    kLoadMakesLibrary = LoadFlag(35),   // which is new
    kLoadMarksVI5And6 = LoadFlag(39),   // flags5 0x1, flags6 0x80000000
    kLoadFromImage = LoadFlag(42),      // a built application or library
    kLoadPackedLibrary = LoadFlag(43),  // from its image
};
constexpr uint64_t kLoadFlagsOfItem = 0x628'F4CB'013B;  // those that do not hold for what the item uses

// How the file of an item was found. 5 and 6 are answers of the user.
enum LocatedHow : int32_t {
    kNotLocated = 0,
    kLocatedElsewhere = 1,  // by a search, or the user
    kLocatedInPlace = 2,
    kLocateStoppedAll = 5,
    kLocateStopped = 6,
    kLocateUnset = 8,
};

class LoadState {
public:
    explicit LoadState(const LinkIdentity& root, uint64_t flags = 0);  // becomes the current one
    ~LoadState();                                                      // the one before it is current again
    LoadState(const LoadState&) = delete;
    LoadState& operator=(const LoadState&) = delete;
    static LoadState* Current();  // null when nothing is loaded
    static LoadState* Outermost();

    const LinkIdentity root;  // what the load began with
    uint64_t flags;
    bool isCancelled = false;     // by the user: nothing more is loaded
    bool searchesNoMore = false;  // by the user: nor is he asked
    LocatedHow locatedHow = kLocateUnset;
    std::string whyNot;  // the root has failed, in words; empty where its error says all
    std::shared_ptr<PrefetchedObjects> prefetched;  // of the outermost load; see saveload/Prefetch.h

    // What the loader is reading. Whoever changes them puts them back; the last two are borrowed.
    std::shared_ptr<TMTypeList> sharedTypes;                 // of a packed library
    std::shared_ptr<ObjectConsolidatorReader> consolidated;  // what the links in an image refer to
    LoadInstrumentSource* currentSource = nullptr;
    Path currentPath = nullptr;

    // Items that others stand for in this load, since they were found elsewhere. The first one for an item stays.
    MgErr AddReplacement(const LinkIdentity& item, const LinkIdentity& replacement);
    LinkIdentity GetReplacement(const LinkIdentity& item) const;  // null when it has none
    // The wide hashes of items that this one stands for.
    void CollectReplacedBuckets(const LinkIdentity& replacement, std::vector<uint32_t>* hashes) const;

    // What no search has found, and where searches found something.
    void AddSearchedFor(const LinkIdentity& item);  // nothing when the setting loadAlwaysSearches is 0
    bool HasSearchedFor(const LinkIdentity& item) const;
    void AddFoundFolder(const PathRef& folder);
    const std::vector<PathRef>& GetFoundFolders() const;
    SearchIndexes& GetSearchIndexes();
    // The folders of the setting, or the usual ones, unless somebody has set others for this load. "*" at the end of a
    // path stands for subfolders, too; "<foundvi>" for the folders where something was found.
    const std::vector<PathRef>& GetSearchPaths();
    void SetSearchPaths(const std::vector<PathRef>& paths);

    // The XML documents that the load has read: each file is parsed once.
    struct CachedDocument {
        std::shared_ptr<CProjectData> document;
        MD5Bytes digest;         // of the file's text
        bool isCurrent = false;  // nobody has to look whether the file says something else
    };
    const CachedDocument* FindCachedDom(const PathRef& path) const;          // null for none; paths are real ones
    void AddCachedDom(const PathRef& path, const CachedDocument& document);  // one that is current stays
    void ConfirmCachedDom(const PathRef& path);                              // its file hasn't changed

    void AddFailedPath(Path path, MgErr err);  // which could not be loaded, and is not tried again
    bool HasFailedPath(Path path, MgErr* err) const;

private:
    struct Lists;
    Lists* const m_lists;
    LoadState* const m_parent;
};

// For AutoFlag of vi/AutoFlag.h.
inline uint64_t& GetFlagWord(LoadState* load, uint64_t) {
    return load->flags;
}

// Joins the load that runs, or begins one.
class LoadStateScope {
public:
    explicit LoadStateScope(const LinkIdentity& root, uint64_t flags = 0);  // flags: of a load that it begins
    ~LoadStateScope() { delete m_own; }
    LoadStateScope(const LoadStateScope&) = delete;
    LoadStateScope& operator=(const LoadStateScope&) = delete;
    LoadState& Get() const { return m_state; }

private:
    LoadState* const m_own;
    LoadState& m_state;
};
