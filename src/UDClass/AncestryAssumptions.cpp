/*
 * Keeps what was assumed about the classes above one class, and compares it with the libraries in
 * memory now. Without isChain each relation is checked by itself; with it, the parent classes must
 * form the same line, and the parents of every class on the way up must be the same. A check of
 * relations stores the new answers, while the checks of a chain change nothing.
 */
#include "UDClass/AncestryAssumptions.h"

#include <algorithm>
#include <set>

#include "UDClass/UDClassLibrary.h"
#include "mgcore/DebugStream.h"

static UDClassLibrary* FindLibrary(const LinkIdentity& udClass) {
    return AsClassLibrary(LookupLinkObj(udClass, kClassLink));
}
template <class Entry>
static auto FindEntry(const std::vector<Entry>& all, const LinkIdentity& udClass) {
    return std::find_if(all.begin(), all.end(), [&](const Entry& one) { return one.udClass.Matches(udClass); });
}

void AncestryAssumptions::AddRelation(const Relation& relation) {
    if (FindEntry(m_relations, relation.udClass) == m_relations.end()) m_relations.push_back(relation);
}
void AncestryAssumptions::AddHierarchyEntry(const Parents& entry) {
    if (!entry.parents.empty() && FindEntry(m_hierarchy, entry.udClass) == m_hierarchy.end())
        m_hierarchy.push_back(entry);
}
UDClassLibrary* AncestryAssumptions::Library() const {
    return FindLibrary(m_class);
}

bool AncestryAssumptions::HaveChanged() {
    return isChain ? ChainHasChanged() || HierarchyHasChanged() : RelationsHaveChanged();
}

bool AncestryAssumptions::RelationsHaveChanged() {
    const UDClassLibrary* const library = Library();
    const OMUDClass* const udClass = library ? library->GetClassObject() : nullptr;
    if (!udClass) return false;
    bool haveChanged = false;
    for (Relation& relation : m_relations) {
        const UDClassLibrary* const other = FindLibrary(relation.udClass);
        const OMUDClass* const ancestor = other ? other->GetClassObject() : nullptr;
        const bool isAncestor = ancestor ? udClass->IsDescendantOf(*ancestor) : relation.isAncestor;
        // Uses |= and not an early return, so that every relation gets its present answer even
        // after a change was found.
        haveChanged |= !ancestor || isAncestor != relation.isAncestor;
        relation.isAncestor = isAncestor;
    }
    return haveChanged;
}

bool AncestryAssumptions::ChainHasChanged() const {
    const UDClassLibrary* above = Library();
    if (!above) {
        DbgMsg(kDWarnInternal) << "UDClassLibrary absent for the refee class";
        return true;
    }
    for (const Relation& relation : m_relations) {
        above = above->GetParentClassLibrary();
        if (!above || !above->GetIdentity().Matches(relation.udClass)) return true;
    }
    // The chain must also end where the list does. If it lists A and B, and B now has a parent
    // class, that is a change.
    return above->GetParentClassLibrary() != nullptr;
}

// The order of the parents doesn't count.
bool AncestryAssumptions::HierarchyHasChanged() const {
    const UDClassLibrary* const library = Library();
    if (!library) return false;
    size_t count = 0;
    // Grows while the loop walks it by index. A library goes in once, so an interface that is
    // reached on two ways counts once.
    std::vector<const UDClassLibrary*> all{library};
    for (size_t i = 0; i < all.size(); i++) {
        std::multiset<std::string> now, then;
        for (const UDClassLibrary* const parent : all[i]->GetParents()) {
            now.insert(parent->GetIdentity().GetDisplayString());
            if (std::find(all.begin(), all.end(), parent) == all.end()) all.push_back(parent);
        }
        // AddHierarchyEntry keeps no entry without parents, so such classes mustn't count here
        // either.
        if (now.empty()) continue;
        count++;
        const auto known = FindEntry(m_hierarchy, all[i]->GetIdentity());
        if (known == m_hierarchy.end()) return true;
        for (const LinkIdentity& parent : known->parents) then.insert(parent.GetDisplayString());
        if (now != then) return true;
    }
    // Finds entries that no class answered to: with 3 entries and only 2 classes that have
    // parents, one has gone or lost its parents.
    return count != m_hierarchy.size();
}
