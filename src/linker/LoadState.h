// What a load shares with everything that it loads along: its options, the user's decisions, and what has been found
// out so far. Loads nest: the newest one is the current one. Only the thread that loads uses them.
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

// Options of a load. Callers and the loader itself know them by their bits: never renumber them. Bits 6, 9, 22, 32 and
// 36 have no meaning.
constexpr uint64_t LoadFlag(int bit) {
    return uint64_t{1} << bit;
}
enum LoadStateFlags : uint64_t {
    // What happens to a VI that somebody opens.
    kLoadOpensPanel = LoadFlag(0),
    kLoadPrints = LoadFlag(1),           // prints the panel; the VI doesn't run by itself
    kLoadQuietly = LoadFlag(2),          // asks the user nothing
    kLoadRuns = LoadFlag(3),             // runs even a VI that isn't set to run when it is opened
    kLoadTellsRunsEnd = LoadFlag(4),     // tells the panel's window when this run ends
    kLoadRunsNot = LoadFlag(5),          // doesn't run even a VI that is set to run when it is opened
    kLoadWithoutProgress = LoadFlag(7),  // shows no progress, so the user can't stop the load
    kLoadActivatesNot = LoadFlag(10),    // the panel's window opens behind the others
    kLoadByUser = LoadFlag(33),          // opened as a document
    // How much is loaded.
    kLoadForTypedef = LoadFlag(11),    // to check panels against a type definition
    kLoadWithoutLinks = LoadFlag(12),  // neither the VI's references nor what it uses
    kLoadWithoutCode = LoadFlag(13),
    kLoadWithoutSubVIs = LoadFlag(14),  // and marks the VI as one without them
    kLoadWithoutAll = LoadFlag(17),     // only what describes the VI; can't be cancelled
    kLoadInstancesOnly = LoadFlag(18),  // of all that the VI uses, only its instances
    kLoadNeedsPanel = LoadFlag(19),     // loads the panel, but opens no window
    kLoadLibrariesOnly = LoadFlag(21),  // only libraries of external code, and these only with kLoadFromImage
    kLoadNeedsIcon = LoadFlag(24),      // reads the icon at once
    kLoadNeedsPanelOfItem = LoadFlag(31),
    kLoadOwnersOnly = LoadFlag(38),  // only instances, and the VIs that they are made from
    kLoadTypesOnly = LoadFlag(40),   // only type definitions and classes
    // Where the file is found, and who hears of failures.
    kLoadLooksAgain = LoadFlag(8),  // tries again what this load has not found before
    kLoadFailsSilently = LoadFlag(15),
    kLoadKeepsSource = LoadFlag(16),   // the source belongs to the caller
    kLoadSearchesNot = LoadFlag(27),   // doesn't search for files that aren't in their places
    kLoadMember = LoadFlag(37),        // a member of a class; members of unsupported kinds aren't reported
    kLoadForReference = LoadFlag(41),  // for a reference with kLinkRefLoadsMarked: no search, and no question
    // What the VI is, or becomes.
    kLoadPrivateData = LoadFlag(20),  // the control that holds the data of a class
    kLoadSourceOnly = LoadFlag(23),   // treats the file as one without code
    kLoadKeepsCloneName = LoadFlag(25),
    kLoadLaysOutPanes = LoadFlag(26),    // sets vi6LaysOutPanes while the VI is loaded
    kLoadSaysSourceDate = LoadFlag(28),  // the next flag tells whether there is such a date, not the file
    kLoadHasSourceDate = LoadFlag(29),
    kLoadMarksVI = LoadFlag(30),        // sets vi4LoadMark, which nothing here asks for
    kLoadIgnoresFile = LoadFlag(34),    // sets vi5IgnoresFile
    kLoadMakesLibrary = LoadFlag(35),   // makes a new library
    kLoadStaysApart = LoadFlag(39),     // sets vi5ShowsNoUpdates and vi6IgnoresLibrary
    kLoadFromImage = LoadFlag(42),      // from the image of a built application or library
    kLoadPackedLibrary = LoadFlag(43),  // from the image of a packed library
};
constexpr uint64_t kLoadFlagsOfItem = 0x628'F4CB'013B;  // flags that don't hold for what the item uses

// How the file of an item was found. 5 and 6 mean that the user has stopped the load.
enum LocatedHow : int32_t {
    kNotLocated = 0,
    kLocatedElsewhere = 1,  // by a search, or by the user
    kLocatedInPlace = 2,
    kLocateStoppedAll = 5,
    kLocateStopped = 6,
    kLocateUnset = 8,
};

class LoadState {
public:
    explicit LoadState(const LinkIdentity& root, uint64_t flags = 0);  // becomes the current load
    ~LoadState();                                                      // the outer load becomes the current one again
    LoadState(const LoadState&) = delete;
    LoadState& operator=(const LoadState&) = delete;
    static LoadState* Current();  // null while nothing is loaded
    static LoadState* Outermost();

    const LinkIdentity root;  // the item that the load began with
    uint64_t flags;
    bool isCancelled = false;     // the user has stopped the load
    bool searchesNoMore = false;  // the user wants no search, and no more questions
    LocatedHow locatedHow = kLocateUnset;
    std::string whyNot;  // why the root has failed, in words; empty where its error tells all
    std::shared_ptr<PrefetchedObjects> prefetched;  // belongs to the outermost load; see saveload/Prefetch.h

    // What the loader is reading at present. Whoever changes these restores them. currentSource and currentPath are
    // borrowed.
    std::shared_ptr<TMTypeList> sharedTypes;                 // the types of a packed library
    std::shared_ptr<ObjectConsolidatorReader> consolidated;  // objects that the links in an image refer to
    LoadInstrumentSource* currentSource = nullptr;
    Path currentPath = nullptr;

    // Items that were found elsewhere, and the identities that replace them in this load. The first replacement of an
    // item stays.
    MgErr AddReplacement(const LinkIdentity& item, const LinkIdentity& replacement);
    LinkIdentity GetReplacement(const LinkIdentity& item) const;  // null when the item has none
    // Collects the wide hashes of all items that have this replacement.
    void CollectReplacedBuckets(const LinkIdentity& replacement, std::vector<uint32_t>* hashes) const;

    // Items that no search has found, and folders where searches have found something.
    void AddSearchedFor(const LinkIdentity& item);  // does nothing when the setting loadAlwaysSearches is 0
    bool HasSearchedFor(const LinkIdentity& item) const;
    void AddFoundFolder(const PathRef& folder);
    const std::vector<PathRef>& GetFoundFolders() const;
    SearchIndexes& GetSearchIndexes();
    // The folders to search: those set for this load, else those of the setting, else the usual ones. "*" at the end of
    // a path means all subfolders, too; "<foundvi>" means the folders where something was found.
    const std::vector<PathRef>& GetSearchPaths();
    void SetSearchPaths(const std::vector<PathRef>& paths);

    // XML documents that the load has read: each file is parsed once.
    struct CachedDocument {
        std::shared_ptr<CProjectData> document;
        MD5Bytes digest;         // the digest of the file's text
        bool isCurrent = false;  // the file need not be compared with the digest
    };
    const CachedDocument* FindCachedDom(const PathRef& path) const;          // null for none; paths must be real ones
    void AddCachedDom(const PathRef& path, const CachedDocument& document);  // a current document stays
    void ConfirmCachedDom(const PathRef& path);                              // call it when the file hasn't changed

    void AddFailedPath(Path path, MgErr err);  // the path isn't tried again in this load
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

// Joins the current load, or begins a new one.
class LoadStateScope {
public:
    explicit LoadStateScope(const LinkIdentity& root, uint64_t flags = 0);  // flags: for a new load
    ~LoadStateScope() { delete m_own; }
    LoadStateScope(const LoadStateScope&) = delete;
    LoadStateScope& operator=(const LoadStateScope&) = delete;
    LoadState& Get() const { return m_state; }

private:
    LoadState* const m_own;
    LoadState& m_state;
};
