// Moves items. Among the children of an item, folders and other leading types come first. The private data of a class
// is always the very first child; a target's dependencies and builds are its last ones.
#include <utility>

#include "libraries/QXLibrary.h"
#include "linker/LinkRef.h"
#include "mgcore/DebugStream.h"
#include "project/LibraryProjectItem.h"
#include "project/Project.h"
#include "project/ProjectChanges.h"
#include "project/ProjectItemNotify.h"
#include "project/VariableItems.h"

namespace {

// The reference matters only for kAfter and kBefore; kTop and kEnd don't read it.
struct InsertLocation {
    InsertAt at;
    CProjectItem* reference;
};

// The end of the list, but before the target's dependencies and builds; dependencies stand before the builds.
InsertLocation AtEnd(CProjectItem& item, CProjectItem& parent) {
    // Only a target's own children need the search. With children A, dependencies and builds, a
    // new item goes before the dependencies. The dependencies themselves are skipped in the loop
    // and so go before the builds.
    const bool isLast = item.IsBuild() || parent.GetTarget() != &parent;
    for (CProjectItem* child = isLast ? nullptr : parent.GetFirstChild(); child; child = child->GetNextSibling())
        if (child != &item && child->IsDependenciesOrBuild()) return {InsertAt::kBefore, child};
    return {InsertAt::kEnd, nullptr};
}
// Behind the leading children.
InsertLocation AfterLeading(CProjectItem& item, CProjectItem& parent, InsertLocation otherwise) {
    // The moved item may stand among the leading children. It is passed over, so that it neither
    // ends the search nor becomes its own reference. Without other leading children the caller's
    // alternative applies.
    CProjectItem* last = nullptr;
    for (CProjectItem* child = parent.GetFirstChild(); child && (child == &item || child->IsLeadingKind());
         child = child->GetNextSibling())
        if (child != &item) last = child;
    return last ? InsertLocation{InsertAt::kAfter, last} : otherwise;
}

// Turns the wanted place into one that keeps the order of kinds. With the children Folder and
// a.qxvi, b.qxvi wanted before Folder lands behind Folder, and a second folder wanted behind
// a.qxvi lands behind Folder too.
InsertLocation FindPlace(CProjectItem& item, CProjectItem& parent, InsertLocation wanted) {
    const bool leads = item.IsLeadingKind();
    const bool isBeside = wanted.at == InsertAt::kAfter || wanted.at == InsertAt::kBefore;
    if (isBeside && (!wanted.reference || wanted.reference->GetParent() != &parent)) {
        if (wanted.reference) DbgMsg(kDWarn) << "'insert after ref' is not under new parent";
        wanted = {InsertAt::kEnd, nullptr};
    }
    CProjectItem* const first = parent.GetFirstChildOtherThan(&item);
    const bool isBeforeFirst =
        wanted.at == InsertAt::kTop || (wanted.at == InsertAt::kBefore && wanted.reference == first);
    // Nothing may stand before the private data, so the top, or the place before it, becomes the
    // place behind it.
    if (first && first->IsClassPrivateData() && isBeforeFirst) wanted = {InsertAt::kAfter, first};
    switch (wanted.at) {
        case InsertAt::kTop:
            return leads ? wanted : AfterLeading(item, parent, wanted);
        case InsertAt::kEnd:
            return leads ? AfterLeading(item, parent, {InsertAt::kTop, nullptr}) : AtEnd(item, parent);
        case InsertAt::kAfter:
        case InsertAt::kBefore:
            break;
    }
    // The reference can't be null here: a beside-place without a valid one has become kEnd above.
    const bool referenceLeads = wanted.reference->IsLeadingKind();
    if (leads && !referenceLeads) return AfterLeading(item, parent, {InsertAt::kTop, nullptr});
    if (!leads && referenceLeads) return AfterLeading(item, parent, AtEnd(item, parent));
    return !leads && wanted.reference->IsDependenciesOrBuild() ? AtEnd(item, parent) : wanted;
}

// Goes down depth first and tells a child before its own children. The moved item stays the same
// at all depths, as each change names it as the ancestor. Observers may delete items, hence the
// tokens; once the moved item is gone, the walk stops.
void TellDescendants(CProjectItem& parent, CProjectItem& moved) {
    const std::shared_ptr<CProjectItem*> life = moved.GetLife();
    for (ProjectItemIterator children(&parent); CProjectItem* const child = children.Next();) {
        const std::shared_ptr<CProjectItem*> its = child->GetLife();
        child->NotifyChanged(NewAncestorMove(*child, moved).Get());
        if (*life && *its) TellDescendants(*child, moved);
        if (!*life) return;
    }
}

}  // namespace

// Whether the library membership fits the place in the tree. An item without membership fits where
// no connected library is above it, and a member fits only under its own library. A suspended
// library isn't judged: the answer is true.
bool IsListedWhereItStands(const CProjectItem& item) {
    CProjectItem* const parent = item.GetParent();
    const CProjItemLibrary* const owner = parent ? AsLibraryItem(parent->GetLibraryItem(LibraryOf::kAny)) : nullptr;
    if (owner && !owner->IsNotSuspended()) return true;
    const LibraryItem* const member = item.GetLibraryMembership();
    const QXLibrary* const library = owner ? owner->GetConnectedLibrary() : nullptr;
    return member ? &member->library == library : !library;
}

// Returns the item, or null when the move was impossible, failed or was refused, or when an
// observer deleted the item. With kAfter, the parent of the reference takes precedence over
// newParent.
CProjectItem* CProjectItem::MoveItem(InsertAt at, CProjectItem* reference, CProjectItem* newParent) {
    CProjectItem* const oldParent = m_parent;
    CProjectItem* const oldPrevious = GetPreviousSibling();
    CProjectItem* parent = newParent ? newParent : m_parent;
    if (at == InsertAt::kAfter && reference && reference->m_parent) parent = reference->m_parent;
    if (newParent && parent != newParent) DbgMsg(kDWarnInternal) << "bad parent in MoveItem";
    const bool isElsewhere = parent && parent != oldParent && oldParent &&
                             (parent->m_project != m_project || parent->GetTarget() != oldParent->GetTarget());
    // Items can't move to another project or target, nor into themselves or their own descendants.
    if (!parent || !m_element || isElsewhere || parent->IsWithin(*this)) {
        DbgMsg(kDWarnInternal) << "... required RTE project integration.";
        return nullptr;
    }
    // Both are read before anything changes: the first decides later whether the move counts as
    // refused, the second restores the flag after moving back.
    const bool wasListed = IsListedWhereItStands(*this), wasDependency = TestFlags(kItemIsDependency);
    const std::shared_ptr<CProjectItem*> oldParentLife = (oldParent ? oldParent : this)->m_life;
    const InsertLocation place = FindPlace(*this, *parent, {at, reference});
    const CProjectDataItem::Ref element = m_element;
    HResult failed = kHResultOK;
    CProjectItem* const first = parent->GetFirstChild();
    // The element is moved only if it isn't in its place yet. On failure the function ends before
    // the parent is set and before anyone is told.
    switch (place.at) {
        case InsertAt::kTop:
            if (first != this)
                failed = first ? first->m_element->InsertBefore(element) : parent->m_element->AppendChild(element);
            break;
        case InsertAt::kEnd:
            if (parent->GetLastChild() != this) failed = parent->m_element->AppendChild(element);
            break;
        case InsertAt::kAfter:
            if (place.reference != this && place.reference->GetNextSibling() != this)
                failed = place.reference->m_element->InsertAfter(element);
            break;
        case InsertAt::kBefore:
            if (place.reference != this && place.reference->GetPreviousSibling() != this)
                failed = place.reference->m_element->InsertBefore(element);
            break;
    }
    if (failed) return nullptr;
    if (parent != oldParent) element->TrackChange();  // the old parent may be a folder whose items aren't saved
    SetParent(parent);
    if (!IsUnderDependencies(true)) {
        ClearFlags(kItemIsDependency);
        m_project->NoteChange(16);
    }

    const std::shared_ptr<CProjectItem*> life = m_life, previousLife = (oldPrevious ? oldPrevious : this)->m_life;
    if (parent != oldParent) {
        NotifyChanged(NewParentChange(*this, oldParent).Get());
        if (*life) TellDescendants(*this, *this);
    }
    const bool hasMoved = *life && (parent != oldParent || GetPreviousSibling() != oldPrevious);
    // The former neighbour may have been deleted by an observer of the parent change; null is
    // passed then.
    if (*life && GetPreviousSibling() != oldPrevious)
        NotifyChanged(NewOrderChange(*this, oldPrevious ? *previousLife : nullptr).Get());
    if (!*life || !hasMoved) return *life;
    bool isRefused = false;
    {
        // Otherwise the library would remove the item, which it doesn't list yet.
        const LibrarySyncGuard guard(*m_project);
        UpdateLibraryMembership();
        // Only an item that fitted its old place and doesn't fit the new one is sent back. One
        // that was already at odds with its library stays where it was put.
        isRefused = *life && oldParent && parent != oldParent && wasListed && !IsListedWhereItStands(*this);
        if (isRefused && *oldParentLife) {
            CProjectItem* const previous = oldPrevious ? *previousLife : nullptr;
            const bool isThere = previous && previous->m_parent == oldParent;
            // Goes back behind the former neighbour if that is still there, else to the top. This
            // inner call finds the item not fitting, so its wasListed is false and it can't bounce
            // again.
            MoveItem(isThere ? InsertAt::kAfter : InsertAt::kTop, isThere ? previous : nullptr, oldParent);
            // The first move cleared the flag if it led out of the dependencies.
            if (*life && wasDependency) SetFlags(kItemIsDependency, true);
        }
    }
    return isRefused ? nullptr : *life;
}

bool CProjectItem::SetName(const std::string& name) {
    if (name == m_name) return false;
    if (!IsUnderDependencies(true)) m_project->NoteChange(8);
    // The old name is kept for the change that observers get. The new one is in place before the
    // project rehashes the item.
    const std::string old = std::exchange(m_name, name);
    SetLabel(name);
    m_project->RehashItemName(*this);
    LibraryItem* const member = GetLibraryMembership();
    if (member && !member->IsFile()) member->SetName(name);
    if (m_variable) RenameVariable(*this);
    UpdateLinkObjNames();
    const ProjectChangeBatch batch;
    DeferChanges(*this, kItemHasChanged);
    NotifyChanged(NewNameChange(*this, old).Get());
    return true;
}
