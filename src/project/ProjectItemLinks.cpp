/*
 * Lets the items of a project that stand for one file share a reference to it, and makes them take
 * over its name and path when the loaded file changes. EnsureLinkObj finds or creates the
 * reference, enters the item in its list and starts loading; DetachLinkObj takes the item out, and
 * a reference left without items disposes of itself. An item whose name is taken waits in
 * gDuplicates, and a detachment posts LinkDuplicates to try such items again. An item's link
 * pointer and the list in its reference must change together, since merging and destruction rely
 * on both.
 */
#include "project/ProjectItemLinks.h"

#include <algorithm>
#include <functional>
#include <utility>

#include "archives/QXFileContainer.h"
#include "linker/CloseOperation.h"
#include "linker/FileLocator.h"
#include "linker/InstanceVIs.h"
#include "linker/LinkRef.h"
#include "linker/NameClash.h"
#include "linker/VILinkObj.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "project/LibraryProjectItem.h"
#include "project/Project.h"
#include "project/ProjectItemFiles.h"
#include "project/ProjectLinkObj.h"
#include "tdcore/QualifiedName.h"
#include "windows/EventQueue.h"

constexpr uint32_t kProjectRef = FourCC("PRJR"), kLibraryLink = FourCC("LIBR");

static bool IsFileOfAnother(const LinkObj& object, const LinkIdentity& own, CProjectItem& item);

class ProjectLinkRef final : public LinkRef {
public:
    using LinkRef::LinkRef;
    uint32_t GetType() const override { return kProjectRef; }
    uint32_t GetRefeeType() const override { return kAnyLinkKind; }
    bool IsFriendRef() const override { return true; }
    // The first item speaks for all of them: a VI item accepts only VIs, any other item only
    // libraries. Without items nothing fits.
    bool MayReferTo(const LinkObj& object) const override {
        if (items.empty() || IsFileOfAnother(object, GetIdentity(), *items[0])) return false;
        return items[0]->TypeHas(kTypeIsVI) ? object.IsKindOf(kAnyVILink) : object.IsKindOf(kLibraryLink);
    }
    void Leave(CProjectItem& item) {
        std::erase(items, &item);
        // Otherwise it lives until an item uses it again, or the project ends.
        if (items.empty() && !m_isTelling) Dispose();
    }
    std::vector<CProjectItem*> items;  // every one of them points to this reference

private:
    // Items still listed would otherwise keep a pointer to freed memory.
    ~ProjectLinkRef() override {
        for (CProjectItem* const item : items) item->SetLinkRef(nullptr);
    }
    bool AffectsRefer() const override { return false; }
    void IdentityChanged() override {
        TellItems([this](CProjectItem& item) { Follow(item); });
    }
    // With a new target the items first take its name and path, then hear of the change. They also
    // hear of it when the target is now null. An unchanged target tells nobody.
    MgErr AfterPatch(LinkObj* old) override {
        if (GetRefee() != old)
            TellItems([this](CProjectItem& item) {
                const std::shared_ptr<CProjectItem*> life = item.GetLife();
                if (GetRefee()) Follow(item);
                if (*life) item.LinkTargetChanged();
            });
        return kErrNone;
    }
    // The newcomers are appended after the loop, so items[0] stays this reference's own first
    // item, against which each of them is checked.
    void MergeFrom(LinkRef& other) override {
        auto& its = static_cast<ProjectLinkRef&>(other);
        for (CProjectItem* const item : its.items) {
            item->SetLinkRef(this);
            if (!items.empty()) RemoveDuplicateItem(*items[0], *item);
        }
        items.insert(items.end(), its.items.begin(), its.items.end());
        // The other reference's destructor clears the link of whatever it still lists, which would
        // cut these items off from their new reference.
        its.items.clear();
    }

    // One target can't have two items for the same file. The item that was renamed is removed, unless only that one is
    // in a library.
    void RemoveDuplicateItem(CProjectItem& renamed, CProjectItem& other) const {
        const bool isPending = renamed.TestFlags(kItemToBeRemoved) || other.TestFlags(kItemToBeRemoved);
        if (isPending || renamed.GetTarget() != other.GetTarget() || IsClassDataOrStatechartMember(GetIdentity()))
            return;
        // If only the renamed item is in a library, the other one goes. If both are, neither is,
        // or only the other is, the renamed one goes.
        const bool staysInLibrary =
            renamed.IsInsideLibrary(LibraryOf::kReal) && !other.IsInsideLibrary(LibraryOf::kReal);
        (staysInLibrary ? other : renamed).RemoveItemLater();
    }

    // Calls a function for each item. Observers may remove items meanwhile.
    template <class Tell>
    void TellItems(Tell tell) {
        // The tokens are collected before anyone is called, as the list may change during the
        // loop. A token holds null once its item is gone.
        std::vector<std::shared_ptr<CProjectItem*>> lives;
        for (const CProjectItem* const item : items) lives.push_back(item->GetLife());
        const LinkRefWalk self(this);  // notices when this reference is deleted, as it is with its project
        // Calls can nest. The inner one puts back true, so that Leave doesn't dispose of the
        // reference while the outer loop still runs.
        const bool wasTelling = std::exchange(m_isTelling, true);
        for (const std::shared_ptr<CProjectItem*>& life : lives)
            if (*life && self.one) tell(**life);
        if (self.one) m_isTelling = wasTelling;
    }
    // A missing or relative path changes nothing, not even the name. Setting the URL may end the
    // item's life, so the token is read again before the name is set.
    void Follow(CProjectItem& item) {
        const LinkIdentity identity = GetIdentity();
        const Path path = identity.GetPath();
        if (!path || !path->IsOfRootKind(PathRef::kAbsolute)) return;
        const std::shared_ptr<CProjectItem*> life = item.GetLife();
        const PathRef file(path);
        if (!HasFile(item, file)) item.SetURL(file);
        if (*life) item.SetName(identity.GetName());
    }
    bool m_isTelling = false;
};

// The registered reference may belong to another project with the same file. Then the references
// held by this project are searched; null means that it has none yet.
static ProjectLinkRef* FindProjectRef(const LinkIdentity& identity, const LinkObj& project) {
    LinkRef* const first = FindRegisteredLinkRef(identity, kProjectRef);
    if (!first || &first->GetRefer() == &project) return static_cast<ProjectLinkRef*>(first);
    return static_cast<ProjectLinkRef*>(FindLinkRef(project.GetHeldLinkRefs(), identity, kProjectRef));
}

// Items that wait for their names: other files have them. They are linked once the names are free.
static std::vector<std::shared_ptr<CProjectItem*>>& gDuplicates = *new std::vector<std::shared_ptr<CProjectItem*>>;
// A program may open another file with an item's name. The item keeps its own one, and doesn't take that of an item that
// waits.
static bool IsFileOfAnother(const LinkObj& object, const LinkIdentity& own, CProjectItem& item) {
    // An exactly equal path settles it: the object is the item's own file. Otherwise, say the item
    // has /one/x.qxvi and another item of its target waits with /two/x.qxvi: when /two/x.qxvi is
    // loaded, the first item must not take it.
    const PathRef file = RealPath(object.GetIdentity()), wanted = RealPath(own);
    if (file.Compare(wanted, PathRef::kExact)) return false;
    const auto hasIt = [&](const std::shared_ptr<CProjectItem*>& life) {
        return *life && (*life)->TestFlags(kItemIsDuplicate) && (*life)->GetTarget() == item.GetTarget() &&
               (*life)->GetResolvedPath().Compare(file, PathRef::kExact);
    };
    return HidesOtherFile(object.GetIdentity(), wanted) || std::ranges::any_of(gDuplicates, hasIt);
}
static void LinkDuplicates(uint64_t, uint64_t, uint64_t, uint64_t) {
    const auto waits = [](const std::shared_ptr<CProjectItem*>& life) {
        return *life && (*life)->TestFlags(kItemIsDuplicate);
    };
    // Walks over a copy, because linking can change the list. An item that got its link, and is a
    // library without a connected one, is loaded and connected here.
    for (const std::shared_ptr<CProjectItem*>& life : std::vector(gDuplicates)) {
        if (waits(life)) EnsureLinkObj(**life);
        CProjItemLibrary* const library = *life && !waits(life) ? AsLibraryItem(*life) : nullptr;
        if (library && !library->GetConnectedLibrary()) library->LoadAndConnectLibrary();
    }
    std::erase_if(gDuplicates, std::not_fn(waits));
}

// What has come into memory from another file with this name, and would be taken for the item's own.
static LinkObj* FindOtherFile(const LinkIdentity& identity) {
    // Both paths must be known and different, and the context the same. If both files exist, the
    // object must also hide the item's own file; if either is missing, different paths are enough.
    const auto isOther = [&](const LinkObj& one) {
        const PathRef its = RealPath(one.GetIdentity()), own = RealPath(identity);
        return one.GetIdentity().GetContext() == identity.GetContext() && one.CanRefer() && its.Depth() &&
               own.Depth() && !its.Compare(own, PathRef::kExact) &&
               (!its.IsFile() || !own.IsFile() || HidesOtherFile(one.GetIdentity(), own));
    };
    for (const uint32_t kind : {kAnyVILink, kLibraryLink})
        for (LinkObj* const one : FindNamesakes(identity, kind))
            if (isOther(*one)) return one;
    return nullptr;
}
// One that nobody uses any more leaves memory, and its name is free. An item whose own file is missing follows one that
// is in use.
static bool IsNameInUse(const LinkIdentity& identity) {
    // Closes namesakes one after another until none is left. It stops at one that won't close, or
    // that is found again after TryClose succeeded, as the loop would never end otherwise.
    while (LinkObj* const other = FindOtherFile(identity))
        if (!TryClose(*other) || FindOtherFile(identity) == other) return RealPath(identity).IsFile();
    return false;
}

// What may have each file once: the machine, or something whose module isn't installed, which may be another machine.
static const CProjectItem* OwnerOfFile(const CProjectItem& item) {
    // The search starts at the parent, so a target isn't its own owner. The result is null when
    // nothing suitable stands above.
    const CProjectItem* above = item.GetParent();
    while (above && !above->TypeHas(kTypeIsTarget) && !above->IsOfType(*QXGuidNull())) above = above->GetParent();
    return above;
}

// Does nothing for an item that is already linked, so repeated calls do no harm. An error thrown
// on the way ends in TryMgErr and isn't passed to the caller.
void EnsureLinkObj(CProjectItem& item) {
    LinkObj* const project = item.GetProjectLinkObj();
    const bool isProgram = item.TypeHas(kTypeIsFile) && (item.TypeHas(kTypeIsVI) || item.TypeHas(kTypeIsLibrary));
    if (!project || item.GetLinkRef() || !isProgram || item.IsClassPrivateData()) return;
    TryMgErr([&] {
        const LinkIdentity identity = item.GetLinkIdentity();
        if (item.HasEmptyURL() && !LookupLinkObj(identity, kAnyVILink)) return;  // the item has no file yet
        ProjectLinkRef* ref = FindProjectRef(identity, *project);
        const bool isNew = !ref;
        const PathRef path = item.GetResolvedPath();
        const auto hasIt = [&](const CProjectItem* other) {
            return other->GetResolvedPath().Compare(path, PathRef::kExact);
        };
        // Items share a reference only if their owners differ and their paths are exactly equal.
        // Items of two targets for /lib/x.qxvi can share one; a second item for it under the same
        // target can't, nor can an item for /other/x.qxvi.
        const auto excludesIt = [&](const CProjectItem* other) {
            return OwnerOfFile(*other) == OwnerOfFile(item) || !hasIt(other);
        };
        const bool isTaken = ref ? std::ranges::any_of(ref->items, excludesIt) : IsNameInUse(identity);
        if (isTaken && !IsClassDataOrStatechartMember(identity)) {
            // A waiting item is in gDuplicates already and must not be entered twice.
            if (item.TestFlags(kItemIsDuplicate)) return;
            item.SetFlags(kItemIsDuplicate, true);
            gDuplicates.push_back(item.GetLife());
            // Projects that list a file by two ways, as linked folders make them, open as before.
            const auto hasSameFile = [&](const CProjectItem* other) {
                return item.GetProject()->IsLoading() ? hasIt(other) : HasFile(*other, path);
            };
            if (ref && std::ranges::any_of(ref->items, hasSameFile)) item.SetFlags(kItemIsRefused, true);
            return;
        }
        // Others may wait whose files are there.
        if (item.TestFlags(kItemIsDuplicate) && !FExistsUseContainer(AutoPath(path), nullptr, 0)) return;
        item.ClearFlags(kItemIsDuplicate | kItemIsRefused);
        // The item is entered before Load, because MayReferTo refuses every object while the list
        // is empty. Only a new reference is loaded; later items join the target it has.
        if (isNew) ref = new ProjectLinkRef(identity, *project);
        ref->items.push_back(&item);
        item.SetLinkRef(ref);
        if (isNew) ref->Load(nullptr);
    });
}

// The link is cleared before Leave, which may delete the reference, so ref must not be used after
// that. Waiting items are tried later from the event queue, not inside this call.
void DetachLinkObj(CProjectItem& item) {
    ProjectLinkRef* const ref = item.GetLinkRef();
    if (!ref) return;
    item.SetLinkRef(nullptr);
    ref->Leave(item);
    if (!gDuplicates.empty()) PostUserProcEvent(LinkDuplicates, 0, 0, 0, 0, true);
    item.LinkTargetChanged();
}

const LinkIdentity& GetLinkRefIdentity(const ProjectLinkRef& ref) {
    return ref.GetIdentity();
}
bool IsLinkedTo(const ProjectLinkRef& ref, const LinkIdentity& identity) {
    return ref.GetIdentity().Matches(identity) || ref.GetIdentity().SameNameAndPath(identity);
}

// The last part but one of the name is the owner. For Foo.ctl in Foo.qxclass, the ending is cut
// off, and Foo with .ctl added equals the item's name: true. Bar.ctl in that class is accepted
// only if it is an amalgamation piece.
bool IsClassDataOrStatechartMember(const LinkIdentity& identity) {
    const QualifiedName& name = identity.GetQualifiedName();
    if (name.Size() < 2) return false;
    constexpr std::string_view kClass = ".qxclass";
    std::string owner = name[name.Size() - 2];
    if (owner.ends_with(kClass)) owner.resize(owner.size() - kClass.size());
    return identity.GetName() == owner + ".ctl" || IsAmalgamationPieceName(name);
}

// Each round tries VIs before libraries, and covers both kinds before a looser round begins. A
// library found by the first lookup therefore wins over a VI that would match only later.
LinkObj* FindVIOrLibraryLinkObj(const LinkIdentity& identity) {
    constexpr uint32_t kKinds[] = {kAnyVILink, kLibraryLink};
    for (const uint32_t kind : kKinds)
        if (LinkObj* const found = LookupLinkObj(identity, kind)) return found;
    for (const bool anyContext : {false, true})
        for (const uint32_t kind : kKinds)
            if (LinkObj* const found = FindMatchingLinkObj(identity, kind, anyContext)) return found;
    for (const uint32_t kind : kKinds)
        for (LinkObj* const object : ListLinkObjs(kind))
            if (!object->GetIdentity().GetQualifiedName().Compare(identity.GetQualifiedName())) return object;
    return nullptr;
}

LinkObj* GetLinkTarget(const CProjectItem& item) {
    const ProjectLinkRef* const ref = item.GetLinkRef();
    return ref ? ref->GetRefee() : nullptr;
}

// Only items entered in a reference are seen, so one that still waits for its name doesn't count.
bool HasLinkedItem(const LinkObj& project, const std::string& name, const CProjectItem* target,
                   const CProjectItem* skipped) {
    const auto isIt = [&](CProjectItem* item) {
        return item != skipped && item->GetName() == name && item->GetTarget() == target;
    };
    return std::ranges::any_of(project.GetHeldLinkRefs(), [&](const LinkRef* ref) {
        return ref->GetType() == kProjectRef &&
               std::ranges::any_of(static_cast<const ProjectLinkRef*>(ref)->items, isIt);
    });
}

// An item is entered in one reference at a time, so it is found once. The pointers are valid only
// as long as the items live.
std::vector<CProjectItem*> FindItemsOfLinkObj(const LinkObj& object) {
    std::vector<CProjectItem*> found;
    for (const LinkRef* const ref : object.GetReferringLinkRefs()) {
        if (ref->GetType() != kProjectRef) continue;
        const std::vector<CProjectItem*>& items = static_cast<const ProjectLinkRef*>(ref)->items;
        found.insert(found.end(), items.begin(), items.end());
    }
    return found;
}
