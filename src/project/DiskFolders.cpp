#include "project/DiskFolders.h"

#include <ranges>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "heapobjs/DocMods.h"
#include "linker/Above.h"
#include "linker/LinkIdentity.h"
#include "mgcore/Settings.h"
#include "project/FileMonitor.h"
#include "project/Project.h"
#include "project/ProjectItemFiles.h"
#include "project/ProjectItemPropertyBag.h"
#include "project/ProjectUtils.h"
#include "vi/VISet.h"

constexpr const char* kFollowsDisk = "ZD.DISK";
constexpr uint32_t kFileHasGone = 0x80000001;  // marks a VI as changed, since its file has gone

// Null when the item has been deleted, as event handlers may do at any time.
using Life = std::shared_ptr<CProjectItem*>;

static CProjectItem* SearchPlace(CProjectItem& item) {
    CProjectItem* const target = item.GetTarget();
    return target ? target : item.GetProject();
}

// Visits the folders that follow the disk, except folders in other targets, and folders in a folder already visited.
template <class Visit>
static void VisitAutoPopulating(CProjectItem& parent, const Visit& visit) {
    for (ProjectItemIterator children(&parent); CProjectItem* const child = children.Next();) {
        if (child->IsAutoPopulatingFolder())
            visit(*child);
        else if (!child->TypeHas(kTypeIsTarget))
            VisitAutoPopulating(*child, visit);
    }
}

static bool MayFollow(CProjectItem& item, const PathRef& folder, bool mayBeAway) {
    if (mayBeAway ? folder.IsFile() : !folder.IsFolder()) return false;
    bool isCovered = false;
    if (!item.IsInsideAutoPopulatingFolder())
        VisitAutoPopulating(*SearchPlace(item), [&](CProjectItem& other) {
            isCovered |= &other != &item && folder.IsWithin(other.GetResolvedPath());
        });
    const std::string& name = folder.ElementName();
    if (isCovered || item.GetName() == name) return !isCovered;
    for (ProjectItemIterator siblings(item.GetParent()); const CProjectItem* const one = siblings.Next();)
        if (one != &item && one->IsFolder() && one->GetName() == name) return false;
    return true;
}

static void MarkAutoPopulating(CProjectItem& item, bool on) {
    item.SetFlags(kItemAutoPopulates, on);
    const CProjectDataItem::Ref& element = item.GetDataItem();
    if (!element) return;
    element->SetSavesChildItems(!on);
    const bool isStored = on && !item.IsInsideAutoPopulatingFolder();
    if (!isStored && !element->HasProperty(kFollowsDisk)) return;
    {
        const ChangeSuspension later(*element->GetDocument());
        const std::lock_guard hold(item.GetProject()->GetLock()->mutex);
        if (isStored)
            element->SetBool(kFollowsDisk, true, true);
        else
            element->RemoveProperty(kFollowsDisk);
    }
    element->TrackChange();  // without the lock: observers may wait for a thread that reads properties
}

static void SwitchOff(CProjectItem& item) {
    const Life life = item.GetLife();
    MarkAutoPopulating(item, false);
    RemoveMonitoredItem(item.GetGUID());
    item.SetURL(PathRef());
    if (!*life) return;
    for (ProjectItemIterator children(&item); CProjectItem* const child = children.Next();)
        child->IsAutoPopulatingFolder() ? SwitchOff(*child) : child->ClearFlags(kItemSeen);
}

// Folders that lie within this one on disk are switched off: they need no watch of their own.
static void ReleaseFoldersWithin(CProjectItem& item, const PathRef& folder) {
    std::vector<Life> released;
    VisitAutoPopulating(*SearchPlace(item), [&](CProjectItem& other) {
        if (&other != &item && !other.IsWithin(item) && other.GetResolvedPath().IsWithin(folder))
            released.push_back(other.GetLife());
    });
    for (const Life& life : released) {
        if (*life) SwitchOff(**life);
        if (*life && (*life)->AllDescendantsAreFolders()) (*life)->RemoveItem();
    }
}

static void Follow(CProjectItem& item, const PathRef& folder, bool mayBeAway) {
    if (!MayFollow(item, folder, mayBeAway)) return SwitchOff(item);
    const Life life = item.GetLife();
    MarkAutoPopulating(item, true);
    item.SetURL(folder);
    if (*life) item.SetName(folder.ElementName());
    if (!*life || item.IsInsideAutoPopulatingFolder()) return;
    const bool isDone = AddMonitoredItem(folder, item.GetGUID(), mayBeAway);
    if (!*life) return;
    if (isDone)
        ReleaseFoldersWithin(item, folder);
    else if (item.IsAutoPopulatingFolder())
        SwitchOff(item);
}

void SetAutoPopulating(CProjectItem& item, bool on, const PathRef& folder) {
    if (on == item.IsAutoPopulatingFolder()) return;
    on ? Follow(item, folder, false) : SwitchOff(item);
}

void RestoreAutoPopulating(CProjectItem& item) {
    bool follows = false;
    const CProjectDataItem::Ref& element = item.GetDataItem();
    if (!item.IsFolder() || !element || element->GetBool(kFollowsDisk, &follows)) return;
    if (item.IsInsideAutoPopulatingFolder()) element->RemoveProperty(kFollowsDisk);
    if (!follows) return;
    PathRef folder = item.GetResolvedPath();
    if (!folder.IsAPath() || !folder.Depth()) folder = item.GetProject()->GetPath().Parent();
    const CProject::DirtyScope keeps(*item.GetProject());
    if (!item.IsAutoPopulatingFolder()) Follow(item, folder, true);
}

// Bringing items in step with the disk.
namespace {

class Pass {
public:
    explicit Pass(const CProjectItem& top) : m_top(top.GetLife()) {}
    // Comes first, so that the names of these files are free for others. entries: null for a folder that has gone, too.
    static void RemoveItemsOfGoneFiles(const Life& folder, const PathRef& path, const std::vector<DiskEntry>* entries);
    // False: stopped by the user.
    bool Sync(const Life& folder, const PathRef& path, const std::vector<DiskEntry>& entries);

private:
    using Names = std::unordered_multimap<std::string, Life>;
    void CollectFiles(const CProjectItem& parent);
    static bool IsStopped(const std::string& name, const PathRef& path) {
        const int32_t answer = PostLoadProgress(kLoadsProjectItem, LinkIdentityForName(name), path);
        return answer == kStopLoad || answer == kStopItem;
    }
    CProjectItem* FindItem(const Names& names, const std::string& name, const PathRef& path, bool isFolder) const;
    CProjectItem* MakeFile(CProjectItem& folder, const PathRef& path);
    static bool Sweep(CProjectItem& item, const PathRef& folder);

    const Life m_top;
    Names m_files;  // all items for files in the target, by KeyOf; collected when first needed
    bool m_hasFiles = false;
};

// The file's name alone won't do: many folders may have a file of the same name.
static std::string KeyOf(const PathRef& file) {
    return file.Parent().ElementName() + "/" + file.ElementName();
}
CProjectItem* Pass::FindItem(const Names& names, const std::string& name, const PathRef& path, bool isFolder) const {
    for (auto [one, end] = names.equal_range(name); one != end; ++one) {
        CProjectItem* const item = *one->second;
        if (!item || item->IsFolder() != isFolder) continue;
        if (isFolder || item->GetResolvedPath().Compare(path, PathRef::kExact)) return item;
    }
    return nullptr;
}

void Pass::CollectFiles(const CProjectItem& parent) {
    for (ProjectItemIterator children(&parent); const CProjectItem* const child = children.Next();) {
        if (!child->IsFolder() && !child->HasEmptyURL())
            m_files.emplace(KeyOf(child->GetResolvedPath()), child->GetLife());
        if (!child->TypeHas(kTypeIsTarget)) CollectFiles(*child);
    }
}

// Makes an item for the file. If the target has one elsewhere, that is moved here, unless it belongs to a library, or
// the user has moved it from here to a folder that doesn't follow the disk.
CProjectItem* Pass::MakeFile(CProjectItem& folder, const PathRef& path) {
    if (!std::exchange(m_hasFiles, true)) CollectFiles(*SearchPlace(folder));
    if (CProjectItem* const known = FindItem(m_files, KeyOf(path), path, false)) {
        const bool wasMoved = known->TestFlags(kItemSeen) && !known->IsInsideAutoPopulatingFolder();
        const bool stays = known->GetParent() == &folder || known->GetLibraryMembership() || wasMoved;
        return stays ? known : known->MoveItem(InsertAt::kEnd, nullptr, &folder);
    }
    CProjectItem* made = nullptr;
    folder.AddItemForPath(path, &made);
    if (made) CollectFiles(*made);  // a new library also brings items for its members
    return made;
}

// Removes an item that has no file or folder in this place any more. False when its file lies elsewhere, and the item
// should be moved.
bool Pass::Sweep(CProjectItem& item, const PathRef& folder) {
    const bool isVirtual = item.HasEmptyURL();
    if (isVirtual && !item.IsFolder()) return true;
    const bool isGone = isVirtual ? !item.HasVisibleChildren()
                                  : item.IsFolder() || item.GetResolvedPath().Parent().Compare(folder, PathRef::kExact);
    if (isGone && !isVirtual && !item.IsFolder())
        if (VirtualInstrument* const vi = FindVIByIdentity(item.GetLinkIdentity())) SetVIDocMod(vi, kFileHasGone);
    if (isGone) item.RemoveItem();
    return isGone;
}

void Pass::RemoveItemsOfGoneFiles(const Life& folder, const PathRef& path, const std::vector<DiskEntry>* entries) {
    std::unordered_map<std::string_view, const DiskEntry*> there;
    if (entries)
        for (const DiskEntry& entry : *entries) there.emplace(entry.name, &entry);
    std::vector<Life> children;
    for (ProjectItemIterator all(*folder); const CProjectItem* const child = all.Next();)
        if (!child->HasEmptyURL()) children.push_back(child->GetLife());
    for (const Life& child : std::views::reverse(children)) {
        const PathRef its = *child ? (*child)->GetResolvedPath() : PathRef();
        if (!*child || !its.Parent().Compare(path, PathRef::kExact)) continue;
        const auto found = there.find(its.ElementName());
        const DiskEntry* const entry = found == there.end() ? nullptr : found->second;
        if ((*child)->IsFolder())
            RemoveItemsOfGoneFiles(child, its, entry ? entry->entries.get() : nullptr);
        else if (!entry || entry->entries)
            Sweep(**child, path);
    }
}

bool Pass::Sync(const Life& folder, const PathRef& path, const std::vector<DiskEntry>& entries) {
    std::vector<Life> children;
    Names names;
    for (ProjectItemIterator all(*folder); CProjectItem* const child = all.Next();) {
        children.push_back(child->GetLife());
        names.emplace(child->GetName(), child->GetLife());
    }
    std::unordered_set<const CProjectItem*> seen;
    for (const DiskEntry& entry : entries) {
        const bool isFolder = entry.entries != nullptr;
        if (isFolder && IsSkippedFolderName(entry.name)) continue;
        PathRef its = path;
        if (its.AppendName(entry.name)) continue;
        CProjectItem* item = FindItem(names, entry.name, its, isFolder);
        if (!item) {
            if (IsStopped(entry.name, its)) return false;
            if (isFolder)
                (*folder)->AddItem(kItemTypeFolder, entry.name, PathRef(), &item);
            else
                item = MakeFile(**folder, its);
        }
        if (!*m_top || !*folder) return true;
        if (!item) continue;
        const Life life = item->GetLife();
        if (isFolder) {
            if (!item->IsAutoPopulatingFolder()) SetAutoPopulating(*item, true, its);
            if (*life && !Sync(life, its, *entry.entries)) return false;
            if (!*m_top || !*folder) return true;
        }
        if (!*life) continue;
        if (!isFolder) (*life)->SetFlags(kItemSeen, true);
        seen.insert(*life);
    }
    // Removes from the last item on: otherwise each removal would move all the items behind it.
    std::vector<Life> elsewhere;
    for (const Life& child : std::views::reverse(children)) {
        if (*child && !seen.contains(*child) && (*child)->GetParent() == *folder && !Sweep(**child, path))
            elsewhere.push_back(child);
        if (!*m_top || !*folder) return true;
    }
    for (const Life& child : std::views::reverse(elsewhere)) {
        if (*child) (*child)->ClearFlags(kItemSeen);  // lets the folder where the file lies take the item back
        if (*child) (*child)->MoveItem(InsertAt::kEnd, nullptr, SearchPlace(**child));
        if (!*m_top || !*folder) return true;
    }
    return true;
}

}  // namespace

bool ApplyDiskEntries(CProjectItem& folder, const PathRef& path, const DiskEntries& entries) {
    const ProjectBusyScope busy;
    const Life life = folder.GetLife();
    Pass::RemoveItemsOfGoneFiles(life, path, entries.get());
    if (!*life) return true;
    const bool isDone = Pass(folder).Sync(life, path, *entries);
    if (!isDone && *life) SetAutoPopulating(folder, false);
    return isDone;
}
