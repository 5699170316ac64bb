// Finds the items of open projects by their GUIDs and their names.
#include <algorithm>
#include <cstring>
#include <unordered_map>

#include "libraries/ItemTypeNames.h"
#include "mgcore/DebugStream.h"
#include "mgcore/StringUtils.h"
#include "project/Project.h"
#include "project/ProjectItemLinks.h"
#include "project/ProjectObjectFactory.h"

namespace {

struct GuidHash {
    size_t operator()(const QXGuidType& id) const {
        uint64_t halves[2];
        memcpy(halves, &id, sizeof halves);
        return halves[0] ^ halves[1] * 0x9E3779B97F4A7C15;
    }
};
struct GuidEqual {
    bool operator()(const QXGuidType& a, const QXGuidType& b) const { return !memcmp(&a, &b, sizeof a); }
};
template <class Value>
using GuidMap = std::unordered_map<QXGuidType, Value, GuidHash, GuidEqual>;

// The items of all projects, by GUID. Several items may have the same GUID, in different files or in a damaged one:
// these form a chain.
GuidMap<CProjectItem*>& gItems = *new GuidMap<CProjectItem*>;
GuidMap<CProject*>& gOwners = *new GuidMap<CProject*>;  // projects of GUIDs that have no item

uint32_t HashOfName(std::string_view name) {
    constexpr size_t kHashed = 255;
    return TextHash(name.substr(0, kHashed), true);
}

}  // namespace

// Finding items by GUID.

CProjectItem* CProject::FindItemByGUID(const QXGuidType& id) {
    const auto found = gItems.find(id);
    CProjectItem* item = found == gItems.end() ? nullptr : found->second;
    while (item && item->m_project != this) item = item->m_nextWithID;
    return item ? item : GuidEqual()(id, m_guid) ? this : nullptr;
}

// If several items have this GUID, the one in the oldest project is found.
CProjectItem* FindProjectItemByGUID(const QXGuidType& id) {
    const auto found = gItems.find(id);
    CProjectItem* const first = found == gItems.end() ? nullptr : found->second;
    if (first && first->IsOnlyOneWithGUID()) return first;
    for (CProject* const project : CProject::All())
        if (CProjectItem* const item = project->FindItemByGUID(id)) return item;
    return nullptr;
}

void AssociateItemGUID(const QXGuidType& id, CProject& project) {
    if (!GuidEqual()(id, *QXGuidNull()) && !LookupOwnerByGUID(id)) gOwners.emplace(id, &project);
}
CProject* LookupOwnerByGUID(const QXGuidType& id) {
    const auto found = gOwners.find(id);
    if (found != gOwners.end()) return found->second;
    const CProjectItem* const item = FindProjectItemByGUID(id);
    return item ? item->GetProject() : nullptr;
}
void ForgetProjectGUIDs(const CProject& project) {
    std::erase_if(gOwners, [&](const auto& entry) { return entry.second == &project; });
}

std::vector<CProjectItem*> CProject::GetItemsByGUID() const {
    std::vector<CProjectItem*> items;
    items.reserve(m_itemCount);
    for (CProjectItem* item = m_items; item; item = item->m_nextInProject)
        if (item->m_isRegistered) items.push_back(item);
    const auto key = [](const CProjectItem* item) {
        const QXGuidType& id = item->GetGUID();
        uint64_t last;
        memcpy(&last, id.data4, sizeof last);
        return std::tuple(id.data1, id.data2, id.data3, __builtin_bswap64(last));
    };
    std::ranges::sort(items, {}, key);
    return items;
}

// Finding items by name.

bool IsNameIndexedType(const QXGuidType& type) {
    return !QXGuidEqual(type, *QXGuidNull()) && !QXGuidEqual(type, kItemTypeFolder) &&
           !QXGuidEqual(type, kItemTypeProject) && !CTypeAttributes::Has(type, kTypeIsFile) &&
           !CTypeAttributes::Has(type, kTypeIsTarget);
}

struct CProject::Names {
    std::unordered_map<uint32_t, CProjectItem*> heads;  // the key is the hash; the newest item comes first

    void Add(CProjectItem& item) {
        CProjectItem*& head = heads[HashOfName(item.m_name)];
        item.m_nextWithHash = head;
        if (head) head->m_hashPlace = &item.m_nextWithHash;
        head = &item;
        item.m_hashPlace = &head;
    }
    static void Remove(CProjectItem& item) {
        if (!item.m_hashPlace) return;
        *item.m_hashPlace = item.m_nextWithHash;
        if (item.m_nextWithHash) item.m_nextWithHash->m_hashPlace = item.m_hashPlace;
        item.m_hashPlace = nullptr;
        item.m_nextWithHash = nullptr;
    }
    CProjectItem* First(const std::string& name) const {
        const auto head = heads.find(HashOfName(name));
        return head == heads.end() ? nullptr : head->second;
    }
};

void CProject::AddItemToMaps(CProjectItem& item) {
    const QXGuidType& id = item.GetGUID();
    gOwners.erase(id);
    CProjectItem** place = &gItems[id];  // new items are added at the end of the chain
    while (*place) place = &(*place)->m_nextWithID;
    *place = &item;
    item.m_isRegistered = true;
    m_itemCount++;
    if (m_recordsChanges && !item.IsUnderDependencies(true)) NoteChange(2);
    if (!m_names) m_names = std::make_shared<Names>();
    m_names->Add(item);
}

// Removes only the item's own entries, not those of other items with its GUID or name.
void CProject::RemoveItemFromMaps(CProjectItem& item) {
    const auto found = gItems.find(item.GetGUID());
    CProjectItem** place = found == gItems.end() ? nullptr : &found->second;
    while (place && *place && *place != &item) place = &(*place)->m_nextWithID;
    if (!place || !*place) {
        DbgMsg(kDWarnInternal) << "removing item from map that isn't in map!";
    } else {
        *place = item.m_nextWithID;
        if (!found->second) gItems.erase(found);
    }
    item.m_nextWithID = nullptr;
    item.m_isRegistered = false;
    m_itemCount--;
    if (m_recordsChanges && !item.IsUnderDependencies(true)) NoteChange(4);
    Names::Remove(item);
}
void CProject::RehashItemName(CProjectItem& item) {
    Names::Remove(item);
    if (m_names && item.m_isRegistered) m_names->Add(item);
}

// Searching the tree.

static CProjectItem* FindOfType(CProjectItem& item, const QXGuidType& type) {
    if (item.IsOfType(type)) return &item;
    for (ProjectItemIterator children(&item, true); CProjectItem* const child = children.Next();)
        if (CProjectItem* const found = FindOfType(*child, type)) return found;
    return nullptr;
}
CProjectItem* CProject::FindFirstItemOfType(const QXGuidType& type) const {
    return FindOfType(const_cast<CProject&>(*this), type);
}
CProjectItem* CProject::FindTargetItem() {
    if (!m_targetItem) m_targetItem = FindFirstItemOfType(kItemTypeThisMachine);
    return m_targetItem;
}

// This item is among the last children of its target.
CProjectItem* CProject::GetDependenciesItem(CProjectItem& target) {
    constexpr int kPlaces = 4;
    CProjectItem* item = target.m_dependencies ? nullptr : target.GetLastChild();
    for (int i = 0; item && i < kPlaces && !target.m_dependencies; i++, item = item->GetPreviousSibling())
        if (item->IsDependencies()) target.m_dependencies = item;
    return target.m_dependencies;
}

namespace {

bool IsFolderType(const QXGuidType& type) {
    return QXGuidEqual(type, kItemTypeFolder) || QXGuidEqual(type, kItemTypePropertyFolder);
}
struct Sought {
    const CProject::Wanted& wanted;
    const std::string name, folder;  // the file's name and that of its folder, which may be empty
    const QXGuidType type;
};
// True when the stored path of the item names another folder than the wanted one. Resolving the paths of many items
// with the same name takes long; this check excludes most of them. Folder names with special signs, such as "..", don't
// count.
bool LiesElsewhere(const CProjectItem& item, const std::string& folder) {
    if (folder.empty() || !item.GetDataItem()) return false;
    std::string_view url;
    for (const auto& [name, value] : item.GetDataItem()->GetOtherAttributes())
        if (name == "URL") url = value;
    const size_t end = url.rfind('/'), begin = end && end != url.npos ? url.rfind('/', end - 1) : end;
    if (!begin || begin == url.npos) return false;
    const std::string_view its = url.substr(begin + 1, end - begin - 1);
    return its != folder && !its.empty() && its[0] != '.' && its.find_first_of("<>:\\") == its.npos;
}
bool ProjectItemMatches(const CProjectItem& item, const Sought& sought) {
    const auto& [wanted, name, folder, type] = sought;
    const bool isSameType = item.IsOfType(type) || (IsFolderType(type) && IsFolderType(item.GetTypeGUID())) ||
                            (wanted.sameKind && item.TypeHas(kTypeIsVI) && CTypeAttributes::Has(type, kTypeIsVI));
    if (!isSameType || item.GetName() != name) return false;
    if (wanted.namesOnly) return true;
    if (!wanted.path.IsAPath() || !wanted.path.Depth()) return item.HasEmptyURL();
    if (LiesElsewhere(item, folder)) return false;
    const PathRef path = item.GetResolvedPath();
    return path.IsAPath() && path.Compare(wanted.path, PathRef::kExact);
}

// An item's children are searched before the item itself is compared.
CProjectItem* FindMatchingItem(const CProjectItem& start, const Sought& sought) {
    const CProject::Wanted& wanted = sought.wanted;
    for (ProjectItemIterator children(&start); CProjectItem* const child = children.Next();) {
        if (child->TypeHas(kTypeIsTarget)) continue;
        const bool isClosed = (!wanted.insideLibraries && IsLibraryItemType(child->GetTypeGUID())) ||
                              (!wanted.withDependencies && child->IsDependencies());
        CProjectItem* const found = isClosed ? nullptr : FindMatchingItem(*child, sought);
        if (found) return found;
        if (child != wanted.skipped && ProjectItemMatches(*child, sought)) return child;
    }
    return nullptr;
}

// True for types whose items count only if they have a reference to their file.
bool IsLinkedType(const QXGuidType& type) {
    return CTypeAttributes::Has(type, kTypeIsFile) && !QXGuidEqual(type, kItemTypeClassPrivateData) &&
           (CTypeAttributes::Has(type, kTypeIsVI) || CTypeAttributes::Has(type, kTypeIsLibrary));
}

bool IsInScope(const CProjectItem& item, const CProjectItem* scope, bool insideLibraries) {
    for (const CProjectItem* above = item.GetParent(); above; above = above->GetParent()) {
        if (above == scope) return true;
        if (above->TypeHas(kTypeIsTarget) || (!insideLibraries && IsLibraryItemType(above->GetTypeGUID())))
            return false;
    }
    return false;
}

}  // namespace

CProjectItem* CProject::FindExistingProjectItem(const Wanted& wanted) {
    const bool hasPath = wanted.path.IsAPath() && wanted.path.Depth();
    const std::string name = hasPath ? wanted.path.ElementName() : wanted.name;
    const QXGuidType type = wanted.type ? *wanted.type : GetItemTypeForPath(wanted.path);
    Wanted its = wanted;
    its.insideLibraries &= !QXGuidEqual(type, kItemTypeLibraryData);

    CProjectItem* const parent = wanted.parent;
    CProjectItem* scope = nullptr;
    if (!wanted.inScope)
        scope = parent;
    else if (its.insideLibraries && m_libraryOnlyItem)
        scope = m_libraryOnlyItem->GetParent();
    else if (!its.insideLibraries && parent)
        scope = parent->GetLibraryItem(LibraryOf::kAny);
    if (!scope && parent && parent != this) scope = parent->GetTarget() ? parent->GetTarget() : FindTargetItem();
    if (!scope) scope = this;

    if (!m_names) return nullptr;
    const Sought sought = {its, name, hasPath ? wanted.path.Parent().ElementName() : std::string(), type};
    CProjectItem* item = m_names->First(name);
    // Finds the first match in the tree, but only if any match is known by name: usually there is none.
    if (!IsNameIndexedType(type)) {
        while (item && (item == wanted.skipped || !ProjectItemMatches(*item, sought))) item = item->m_nextWithHash;
        CProjectItem* const found = item ? FindMatchingItem(*scope, sought) : nullptr;
        if (found && found->TestFlags(kItemIsDuplicate)) return found;  // gets its reference once its name is free
        const bool needsLink = found && hasPath && wanted.type && IsLinkedType(type) && !m_isLoading && m_linkObj;
        CProjectItem* const target = parent ? parent->GetTarget() : nullptr;
        return needsLink && !HasLinkedItem(*GetProjectLinkObj(), name, target, wanted.skipped) ? nullptr : found;
    }
    for (; item; item = item->m_nextWithHash)
        if (item->GetTarget() == (parent ? parent->GetTarget() : nullptr) && IsNameIndexedType(item->GetTypeGUID()) &&
            ProjectItemMatches(*item, sought) && item != wanted.skipped &&
            (wanted.withDependencies || !item->IsUnderDependencies(true)) &&
            IsInScope(*item, scope, its.insideLibraries))
            return item;
    return nullptr;
}
