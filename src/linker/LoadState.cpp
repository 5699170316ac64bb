#include "linker/LoadState.h"

#include <map>

#include "mgcore/DebugStream.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"

static LoadState* gCurrent;

struct LoadState::Lists {
    struct ByText {
        bool operator()(const PathRef& a, const PathRef& b) const { return a.Ordering(b, PathRef::kExactLexical) < 0; }
    };
    std::map<LinkIdentity, LinkIdentity> replacements;
    std::map<PathRef, MgErr, ByText> failedPaths;
};

LoadState::LoadState(const LinkIdentity& item, uint64_t options)
    : root(item), flags(options), m_lists(new Lists), m_parent(gCurrent) {
    gCurrent = this;
}

LoadState::~LoadState() {
    gCurrent = m_parent;
    delete m_lists;
}

LoadState* LoadState::Current() {
    return gCurrent;
}

LoadState* LoadState::Outermost() {
    LoadState* state = gCurrent;
    while (state && state->m_parent) state = state->m_parent;
    return state;
}

MgErr LoadState::AddReplacement(const LinkIdentity& item, const LinkIdentity& replacement) {
    return TryMgErr([&] {
        if (m_lists->replacements.emplace(item, replacement).second)
            DbgMsg(kDPrintf) << "LoadReplaceList::AddFile: added " << item << " -> " << replacement;
    });
}

LinkIdentity LoadState::GetReplacement(const LinkIdentity& item) const {
    const auto found = m_lists->replacements.find(item);
    return found == m_lists->replacements.end() ? LinkIdentity() : found->second;
}

void LoadState::AddFailedPath(Path path, MgErr err) {
    TryMgErr([&] { m_lists->failedPaths.emplace(PathRef(path), err); });  // else it is tried again
}

bool LoadState::HasFailedPath(Path path, MgErr* err) const {
    const auto found = m_lists->failedPaths.find(PathRef(path));
    if (found == m_lists->failedPaths.end()) return false;
    *err = found->second;
    return true;
}

LoadStateScope::LoadStateScope(const LinkIdentity& root, uint64_t flags)
    : m_own(gCurrent ? nullptr : new LoadState(root, flags)), m_state(*gCurrent) {}
