// Makes the project items of a library match its list, which always counts. Items that were made for members keep them;
// other items are matched by place, name, type and file.
#include <unordered_map>

#include "libraries/ItemTypeNames.h"
#include "libraries/QXLibrary.h"
#include "linker/LinkRef.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathRef.h"
#include "project/LibraryProjectItem.h"
#include "project/Project.h"
#include "project/ProjectItemLinks.h"

namespace {

// Brings the items below a library's item in line with the library's member list. The constructor
// sorts the existing items into those that carry a member and strangers, kept by name. Walk then
// goes through the list in order, finds, moves or creates items for the members and marks them
// with kItemIsListed; RemoveUnlisted finally deletes what has no mark and clears the marks. The
// calls must come in this order: without Walk nothing is marked and the items would be deleted.
// Items can vanish in between, so they are held through Life pointers, which are null once the
// item is gone.
class LibrarySync {
public:
    explicit LibrarySync(CProjItemLibrary& owner) : m_owner(owner) { Collect(owner); }
    void Walk(CProjectItem& parent, const LibraryItem& folder);
    void RemoveUnlisted(CProjectItem& parent);

private:
    using Life = std::shared_ptr<CProjectItem*>;
    using ByName = std::unordered_multimap<std::string, Life>;
    void Collect(CProjectItem& parent);
    void CollectOthers(CProjectItem& parent);
    // next is the item that stands where the member's item belongs. isElsewhere is set to true but
    // not reset, so the caller starts it at false.
    CProjectItem* Find(CProjectItem& parent, CProjectItem* next, LibraryItem& member, bool* isElsewhere);
    CProjectItem* FindElsewhere(LibraryItem& member, bool* isElsewhere);
    CProjectItem* Create(CProjectItem& parent, const LibraryItem& member);
    static CProjectItem* Place(CProjectItem& item, CProjectItem& parent, CProjectItem* previous);

    CProjItemLibrary& m_owner;
    std::unordered_map<const LibraryItem*, Life> m_known;
    ByName m_strangers;  // items below the library's item that don't belong to any member yet
    ByName m_others;     // items elsewhere in the target; collected when first needed
    bool m_hasOthers = false;
};

PathRef PathOf(const LibraryItem& member) {
    const Path path = member.member ? member.member->GetIdentity().GetPath() : nullptr;
    return path ? PathRef(path) : PathRef();
}
bool Matches(const CProjectItem& item, const LibraryItem& member) {
    // An item marked earlier in this walk is taken; without this test two members with the same
    // name could share one item.
    if (item.TestFlags(kItemIsListed) || item.GetName() != member.GetName()) return false;
    const bool areFolders = item.IsOfType(kItemTypePropertyFolder) && QXGuidEqual(member.type, kItemTypeFolder);
    if (!item.IsOfType(member.type) && !areFolders) return false;
    const PathRef path = PathOf(member);
    // A member without a path fits an item without a URL, so an item that refers to some file
    // isn't taken for it.
    if (!path.IsAPath() || !path.Depth()) return item.HasEmptyURL();
    const PathRef its = item.GetResolvedPath();
    return its.IsAPath() && its.Compare(path, PathRef::kExact);
}

// Collects the items of this library. Items below an inner library belong to that one.
void LibrarySync::Collect(CProjectItem& parent) {
    for (ProjectItemIterator children(&parent, true); CProjectItem* const child = children.Next();) {
        if (const LibraryItem* const member = child->GetLibraryMembership())
            m_known.emplace(member, child->GetLife());
        else
            m_strangers.emplace(child->GetName(), child->GetLife());
        // An inner library's item is collected, but not what is below it. RemoveUnlisted stops at
        // the same place.
        if (!AsLibraryItem(child)) Collect(*child);
    }
}
void LibrarySync::CollectOthers(CProjectItem& parent) {
    for (ProjectItemIterator children(&parent, true); CProjectItem* const child = children.Next();) {
        // The items below the owner are in m_known and m_strangers already.
        if (child == &m_owner) continue;
        if (child->TypeHas(kTypeIsFile) || child->IsOfType(kItemTypeDocument))
            m_others.emplace(child->GetName(), child->GetLife());
        // A target's own item can be collected, but items below a nested target belong to that
        // target.
        if (!child->TypeHas(kTypeIsTarget)) CollectOthers(*child);
    }
}

// Looks for the member's item elsewhere in the target. An item in another library stays there, and this library then
// shows no item for the member.
CProjectItem* LibrarySync::FindElsewhere(LibraryItem& member, bool* isElsewhere) {
    // The exchange sets the flag even without a target, so the search through the target runs at
    // most once for each synchronization.
    if (!std::exchange(m_hasOthers, true) && m_owner.GetTarget()) CollectOthers(*m_owner.GetTarget());
    CProjectItem* found = nullptr;
    const auto [begin, end] = m_others.equal_range(member.GetName());
    for (auto entry = begin; entry != end; ++entry) {
        CProjectItem* const item = *entry->second;
        if (!item || !Matches(*item, member)) continue;
        const bool isInLibrary = item->GetLibraryAround(LibraryOf::kReal);
        // Telling Walk about this keeps it from creating a second item for the member.
        if (isInLibrary && (item->GetLibraryMembership() || item->IsOfType(kItemTypeDocument))) {
            *isElsewhere = true;
            return nullptr;
        }
        // isElsewhere stays false here, so Walk creates a new item.
        if (found) return nullptr;  // several items match: none is taken
        found = item;
    }
    return found;
}

CProjectItem* LibrarySync::Find(CProjectItem& parent, CProjectItem* next, LibraryItem& member, bool* isElsewhere) {
    const auto known = m_known.find(&member);
    if (known != m_known.end() && *known->second) return *known->second;
    // Trying the item at the expected place first keeps the order when several strangers match.
    if (next && !next->GetLibraryMembership() && Matches(*next, member)) return next;
    CProjectItem* found = nullptr;
    int count = 0;
    const auto [begin, end] = m_strangers.equal_range(member.GetName());
    for (auto entry = begin; entry != end; ++entry) {
        CProjectItem* const item = *entry->second;
        if (!item || !Matches(*item, member)) continue;
        // A match in the right folder wins at once; matches in other folders are counted, as they
        // serve only when there is exactly one.
        if (item->GetParent() == &parent) return item;
        found = item;
        count++;
    }
    // A folder isn't fetched from another parent. Walk makes a new one, and its members are then
    // matched one by one.
    if (member.IsFolder()) return nullptr;
    if (count) return count == 1 ? found : nullptr;
    return member.IsFile() && PathOf(member).IsAPath() ? FindElsewhere(member, isElsewhere) : nullptr;
}

CProjectItem* LibrarySync::Create(CProjectItem& parent, const LibraryItem& member) {
    const CProjectDataItem::Ref element =
        parent.GetProject()->GetDocument()->CreateItem(GetItemTypeName(member.type), member.GetName());
    if (const PathRef path = PathOf(member); path.IsAPath() && path.Depth())
        element->SetURL(path.ToString(PathRefFormatDisplay()));
    if (parent.GetDataItem()->AppendChild(element)) return nullptr;
    CProjectItem::ChildOptions options;
    // The new element isn't in its final place yet; Walk passes the item to Place, which puts it
    // behind the previous member.
    options.isPlaced = false;
    CProjectItem* const item = CProjectItem::CreateChildItem(parent, element, options);
    if (item) item->ClearFlags(kItemIsRefused);  // the library allows it here
    return item;
}

// Null when the item was removed during the move.
CProjectItem* LibrarySync::Place(CProjectItem& item, CProjectItem& parent, CProjectItem* previous) {
    // MoveItem may return another object than it was called on, so callers must go on with the
    // result.
    CProjectItem* moved = &item;
    if (item.GetParent() != &parent) {
        moved = item.MoveItem(previous ? InsertAt::kAfter : InsertAt::kTop, previous, &parent);
        if (!moved) return nullptr;
        if (!GetLinkTarget(*moved) && moved->GetLinkRef()) {  // the item's name within the library differs
            DetachLinkObj(*moved);
            EnsureLinkObj(*moved);
        }
    }
    // An item that is in place already causes no change to the document.
    if (moved->GetPreviousSibling() == previous) return moved;
    if (previous)
        previous->GetDataItem()->InsertAfter(moved->GetDataItem());
    else if (CProjectItem* const first = parent.GetFirstChild(); first && first != moved)
        first->GetDataItem()->InsertBefore(moved->GetDataItem());
    return moved;
}

void LibrarySync::Walk(CProjectItem& parent, const LibraryItem& folder) {
    const Life life = parent.GetLife();
    CProjectItem* previous = nullptr;
    // The parent itself can be removed by the calls below, which ends the loop.
    for (size_t i = 0; *life && i < folder.GetChildren().size(); i++) {
        LibraryItem& member = *folder.GetChildren()[i];
        if (member.GetName().empty()) continue;
        bool isElsewhere = false;
        CProjectItem* item =
            Find(parent, previous ? previous->GetNextSibling() : parent.GetFirstChild(), member, &isElsewhere);
        if (!item && !isElsewhere) item = Create(parent, member);
        if (item && *life) item = Place(*item, parent, previous);
        if (!item) continue;
        // The mark has two uses: Matches passes over the item from now on, and RemoveUnlisted
        // keeps it.
        item->SetFlags(kItemIsListed, true);
        item->SetLibraryMembership(&member);
        // Members without an item don't move this anchor: if B of A, B, C is shown elsewhere, C is
        // placed behind A.
        previous = item;
        if (member.IsFolder()) Walk(*item, member);
    }
}

void LibrarySync::RemoveUnlisted(CProjectItem& parent) {
    // Deleting changes the list of children, so it is copied first. One deletion may also take
    // other children along, hence the null test below.
    std::vector<Life> children;
    for (ProjectItemIterator all(&parent, true); const CProjectItem* const child = all.Next();)
        children.push_back(child->GetLife());
    for (const Life& child : children) {
        if (!*child) continue;
        if (!(*child)->TestFlags(kItemIsListed)) {
            (*child)->DeleteItem();
            continue;
        }
        (*child)->ClearFlags(kItemIsListed);
        // Items below an inner library carry no mark from this walk, so going down there would
        // delete them.
        if (!AsLibraryItem(*child)) RemoveUnlisted(**child);
    }
}

}  // namespace

void SynchronizeWithLibrary(CProjItemLibrary& item, const QXLibrary& library) {
    const std::shared_ptr<CProjectItem*> life = item.GetLife();
    LibrarySync sync(item);
    sync.Walk(item, library.root);
    // The walk may have removed the library's item itself.
    if (*life) sync.RemoveUnlisted(item);
}
