/*
 * Keeps what a running load has found out so far, such as replacements, failed paths, search
 * folders and documents already read, so that later steps can ask for it instead of working it out
 * again. The states form a stack through gCurrent and m_parent, and each has lists of its own: a
 * lookup in a nested state doesn't go on to its parent. Only the outermost state begins and ends
 * the archive caching and the progress display, and it alone purges the contexts that
 * ClosesAfterLoad has put off.
 */
#include "linker/LoadState.h"

#include <algorithm>
#include <map>
#include <set>
#include <string>
#include <utility>

#include "archives/OpenArchives.h"
#include "archives/PseudoPaths.h"
#include "context/Above.h"
#include "context/QXContext.h"
#include "linker/Above.h"
#include "linker/SearchIndex.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Settings.h"

static LoadState* gCurrent;
// On the heap and never deleted, so no destructor takes the list away while the program exits.
static std::vector<uint64_t>& gClosingContexts = *new std::vector<uint64_t>;

struct LoadState::Lists {
    struct ByText {
        bool operator()(const PathRef& a, const PathRef& b) const { return a.Ordering(b, PathRef::kExactLexical) < 0; }
    };
    std::map<LinkIdentity, LinkIdentity> replacements;
    std::map<PathRef, MgErr, ByText> failedPaths;
    std::set<std::string> searchedFor;  // qualified names of items
    std::vector<PathRef> foundFolders;
    SearchIndexes indexes;
    std::vector<PathRef> searchPaths;
    // Kept apart from the list itself, because an empty list can be a deliberate choice.
    bool hasSearchPaths = false;
    std::map<PathRef, CachedDocument, ByText> documents;
};

LoadState::LoadState(const LinkIdentity& item, uint64_t options)
    : root(item), flags(options), m_lists(new Lists), m_parent(gCurrent) {
    if (!m_parent) BeginArchiveCaching();  // many items may come from the same archive
    if (!m_parent) StartLoadProgress();
    gCurrent = this;
}

// States must go in the reverse order of their making, or gCurrent would name the wrong one. The
// contexts come last, when no load is current any more; exchange empties the shared list before
// the first of them is purged.
LoadState::~LoadState() {
    gCurrent = m_parent;
    if (!m_parent) EndLoadProgress();
    if (!m_parent) EndArchiveCaching();
    delete m_lists;
    if (!m_parent)
        for (const uint64_t context : std::exchange(gClosingContexts, {})) PostPurgeContext(context);
}
// True means that a load is running and the caller should leave the context alone. Outside a load
// nothing is recorded.
bool ClosesAfterLoad(uint64_t context) {
    if (gCurrent) TryMgErr([&] { gClosingContexts.push_back(context); });  // without memory the context stays open
    return gCurrent;
}

LoadState* LoadState::Current() {
    return gCurrent;
}

LoadState* LoadState::Outermost() {
    LoadState* state = gCurrent;
    while (state && state->m_parent) state = state->m_parent;
    return state;
}

// The first replacement of an item stays; a second one is ignored without an error.
MgErr LoadState::AddReplacement(const LinkIdentity& item, const LinkIdentity& replacement) {
    return TryMgErr([&] {
        if (m_lists->replacements.emplace(item, replacement).second)
            DbgMsg(kDPrintf) << "LoadReplaceList::AddFile: added " << item << " -> " << replacement;
    });
}

// Takes a single step: with A -> B and B -> C, A gives B. An item without a replacement gives a
// default identity.
LinkIdentity LoadState::GetReplacement(const LinkIdentity& item) const {
    const auto found = m_lists->replacements.find(item);
    return found == m_lists->replacements.end() ? LinkIdentity() : found->second;
}

// The reverse lookup: with A -> C and B -> C, C gives the hashes of A and B. Its own hash is left
// out, as are those already in the list.
void LoadState::CollectReplacedBuckets(const LinkIdentity& replacement, std::vector<uint32_t>* hashes) const {
    for (const auto& [item, other] : m_lists->replacements)
        if (other.Matches(replacement) && item.GetWideHash() != replacement.GetWideHash() &&
            std::find(hashes->begin(), hashes->end(), item.GetWideHash()) == hashes->end())
            hashes->push_back(item.GetWideHash());
}

// Without this setting the set stays empty, and HasSearchedFor is false for every item.
void LoadState::AddSearchedFor(const LinkIdentity& item) {
    if (GetSetting("loadAlwaysSearches")) TryMgErr([&] { m_lists->searchedFor.insert(item.GetDisplayString()); });
}
bool LoadState::HasSearchedFor(const LinkIdentity& item) const {
    return m_lists->searchedFor.count(item.GetDisplayString());
}

void LoadState::AddFoundFolder(const PathRef& folder) {
    std::vector<PathRef>& folders = m_lists->foundFolders;  // the newest folder comes first
    TryMgErr([&] {
        // A known folder moves to the front instead of appearing twice: adding C to A, B, C gives
        // C, A, B.
        std::erase_if(folders, [&](const PathRef& known) { return known.Compare(folder, PathRef::kExact); });
        folders.insert(folders.begin(), folder);
    });
}
const std::vector<PathRef>& LoadState::GetFoundFolders() const {
    return m_lists->foundFolders;
}

SearchIndexes& LoadState::GetSearchIndexes() {
    return m_lists->indexes;
}

static std::vector<PathRef> UsualSearchPaths() {
    std::vector<PathRef> paths;
    if (ReadFolderList(GetConfigTokenName(kVISearchPathSetting), &paths)) return paths;
    for (const PseudoPathType type :
         {kPseudoTopVI, kPseudoFoundVI, kPseudoVILib, kPseudoUserLib, kPseudoInstrLib, kPseudoResource})
        paths.push_back(CreatePseudoPath(type, type == kPseudoFoundVI ? nullptr : "*"));
    return paths;
}
const std::vector<PathRef>& LoadState::GetSearchPaths() {
    // The usual paths are worked out on first use, and not at all if SetSearchPaths came before.
    if (!m_lists->hasSearchPaths) SetSearchPaths(UsualSearchPaths());
    return m_lists->searchPaths;
}
void LoadState::SetSearchPaths(const std::vector<PathRef>& paths) {
    m_lists->searchPaths = paths;
    m_lists->hasSearchPaths = true;
}

const LoadState::CachedDocument* LoadState::FindCachedDom(const PathRef& path) const {
    const auto found = m_lists->documents.find(path);
    return found == m_lists->documents.end() ? nullptr : &found->second;
}
void LoadState::AddCachedDom(const PathRef& path, const CachedDocument& document) {
    TryMgErr([&] {  // without memory the file is read again
        CachedDocument& its = m_lists->documents[path];
        // A confirmed document stays; one that isn't confirmed gives way to the newer.
        if (!its.isCurrent) its = document;
    });
}
void LoadState::ConfirmCachedDom(const PathRef& path) {
    const auto found = m_lists->documents.find(path);
    if (found != m_lists->documents.end()) found->second.isCurrent = true;
}

void LoadState::AddFailedPath(Path path, MgErr err) {
    if (!FIsAPath(path)) return;                                          // many items have no path
    // The first error of a path is the one that HasFailedPath reports.
    TryMgErr([&] { m_lists->failedPaths.emplace(PathRef(path), err); });  // without memory the path is tried again
}

bool LoadState::HasFailedPath(Path path, MgErr* err) const {
    const auto found = m_lists->failedPaths.find(PathRef(path));
    if (found == m_lists->failedPaths.end()) return false;
    *err = found->second;
    return true;
}

// Joins the innermost load if there is one, and then root and flags go unused. Otherwise the new
// state sets gCurrent in its constructor, so m_own must be initialized before m_state reads it.
LoadStateScope::LoadStateScope(const LinkIdentity& root, uint64_t flags)
    : m_own(gCurrent ? nullptr : new LoadState(root, flags)), m_state(*gCurrent) {}
