// What one load shares with everything that it pulls in: its options, what the user decided, and what was found out on
// the way. Loads nest: the newest one is the current one. Only the thread that loads uses them.
#pragma once
#include <vector>

#include "linker/LinkIdentity.h"

class LoadInstrumentSource;
class PathRef;
class SearchIndexes;
class TMTypeList;

constexpr MgErr kErrLoadStopped = 43;  // by the user

// Options. Callers and the loader's own steps know them by their bits: never renumber them.
enum LoadStateFlags : uint64_t {
    kLoadOpensPanel = uint64_t{1} << 0,
    kLoadQuietly = uint64_t{1} << 2,          // asks the user nothing
    kLoadWithoutProgress = uint64_t{1} << 7,  // shows none
    kLoadWithoutLinks = uint64_t{1} << 12,    // of the VI, nor what it uses
    kLoadWithoutSubVIs = uint64_t{1} << 14,   // and marks the VI so
    kLoadKeepsSource = uint64_t{1} << 16,     // it stays the caller's
    kLoadInstancesOnly = uint64_t{1} << 18,   // of what the VI uses
    kLoadLibrariesOnly = uint64_t{1} << 21,   // of external code; nothing without kLoadFromImage
    kLoadSearchesNot = uint64_t{1} << 27,     // for files that are not where they should be
    kLoadOwnersOnly = uint64_t{1} << 38,      // instances, and what they are made from
    kLoadTypesOnly = uint64_t{1} << 40,       // type definitions and classes
    kLoadForReference = uint64_t{1} << 41,    // for one that says so
    kLoadFromImage = uint64_t{1} << 42,       // a built application or library
    kLoadPackedLibrary = uint64_t{1} << 43,   // from its image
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
    bool isCancelled = false;  // by the user: nothing more is loaded
    LocatedHow locatedHow = kLocateUnset;

    // What the loader is reading. Whoever changes them puts them back; all are borrowed.
    TMTypeList* sharedTypes = nullptr;  // of a packed library
    LoadInstrumentSource* currentSource = nullptr;
    Path currentPath = nullptr;

    // Items that others stand for in this load, since they were found elsewhere. The first one for an item stays.
    MgErr AddReplacement(const LinkIdentity& item, const LinkIdentity& replacement);
    LinkIdentity GetReplacement(const LinkIdentity& item) const;  // null when it has none
    // The hashes of items that this one stands for.
    void CollectReplacedBuckets(const LinkIdentity& replacement, std::vector<uint32_t>* hashes) const;

    // What no search has found, and where searches found something.
    void AddSearchedFor(const LinkIdentity& item);  // nothing when the setting loadAlwaysSearches is 0
    bool HasSearchedFor(const LinkIdentity& item) const;
    void AddFoundFolder(const PathRef& folder);
    const std::vector<PathRef>& GetFoundFolders() const;
    SearchIndexes& GetSearchIndexes();

    void AddFailedPath(Path path, MgErr err);  // which could not be loaded, and is not tried again
    bool HasFailedPath(Path path, MgErr* err) const;

private:
    struct Lists;
    Lists* const m_lists;
    LoadState* const m_parent;
};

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
