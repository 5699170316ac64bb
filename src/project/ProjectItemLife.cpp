// Creation and removal of items. Observers that are told about either may remove items, too: after each such call,
// check whether the item still exists.
#include <algorithm>
#include <utility>

#include "archives/PseudoPaths.h"
#include "context/AppState.h"
#include "libraries/ItemTypeNames.h"
#include "linker/LinkIdentity.h"
#include "linker/LoadState.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "project/DeferAddSpecialDependencies.h"
#include "project/DiskFolders.h"
#include "project/EIOItems.h"
#include "project/FileMonitor.h"
#include "project/IProject.h"
#include "project/LibraryProjectItem.h"
#include "project/PluginModel.h"
#include "project/Project.h"
#include "project/ProjectItemLinks.h"
#include "project/ProjectItemNotify.h"
#include "project/ProjectItemUtils.h"
#include "project/ProjectItemWrapper.h"
#include "windows/EventQueue.h"

// Builds project items from the elements of the project's document and takes them apart again.
// CreateFromDataItem ties element, item and parent together; CreationComplete then gives the item
// its link, library membership and UI object, while BuildItemTree does only the first half for a
// whole tree. Removal runs from DeleteItem through the children and the UI object to Destroy, and
// ends in the destructor. The item and its callers share m_life, a pointer to the item that the
// destructor clears: copy the shared pointer before a call that may remove the item, and test it
// afterwards.
CProjectItem::CProjectItem() : m_life(std::make_shared<CProjectItem*>(this)) {}

CProjectItem::~CProjectItem() {
    LockProject();
    *m_life = nullptr;
    UnlockProject();
    if (m_news && m_news->deferred > 0)
        DbgMsg(kDWarnInternal) << "Did not release defer notify cookie or disable defer notify.";
    if (IsAutoPopulatingFolder() && m_element) RemoveMonitoredItem(GetGUID());
    if (m_parent && m_parent->m_dependencies == this) m_parent->m_dependencies = nullptr;
    if (m_news && m_project) m_project->m_observerCount -= static_cast<uint32_t>(m_news->observers.size());
    DetachLinkObj(*this);
    if (m_isRegistered) m_project->RemoveItemFromMaps(*this);
    // m_projectPlace is the address of the pointer that leads to this item, so unlinking needs no
    // search and no special case for the first one. With A, B, C in the list, removing B makes A's
    // next pointer lead to C, and C's place becomes the address of that pointer.
    if (m_projectPlace) {
        *m_projectPlace = m_nextInProject;
        if (m_nextInProject) m_nextInProject->m_projectPlace = m_projectPlace;
    }
    SetParent(nullptr);
    // An observer has removed this item while it was told about a child, which still has it as its parent.
    for (CProjectItem* item = m_childCount ? m_project->m_items : nullptr; item; item = item->m_nextInProject)
        if (item->m_parent == this) item->SetParent(nullptr);
    SetItemUI(nullptr);
    if (m_wrapper) {
        // Release gives up just the item's own reference, so the wrapper may outlive the item and
        // has to be told first.
        m_wrapper->Invalidate();
        m_wrapper->GetItemFace()->Release();
    }
    ReleaseVIServerRefs();
    // Has to come before SetDataItem(nullptr), since the ID is read from the element.
    if (m_element && m_project && IsOfType(kItemTypeVariable)) m_project->RemovePersistentID(m_element->GetID());
    SetDataItem(nullptr);
}

// The element's user data point to its item, as long as it has one.
void CProjectItem::SetDataItem(CProjectDataItem::Ref element) {
    // The user data are cleared only if they still lead here; another item may have taken over the
    // element.
    if (m_element && FromDataItem(m_element.get()) == this) m_element->SetUserData(0);
    m_element = std::move(element);
    if (m_element) m_element->SetUserData(reinterpret_cast<uint64_t>(this));
}

// Keeps m_childCount equal to the number of items that have this parent; the destructor relies on
// it to find leftover children. Setting the same parent again leaves the count as it was but still
// clears m_dependencies.
void CProjectItem::SetParent(CProjectItem* parent) {
    if (m_parent && m_parent->m_dependencies == this) m_parent->m_dependencies = nullptr;
    if (m_parent) m_parent->m_childCount--;
    m_parent = parent;
    if (m_parent) m_parent->m_childCount++;
}

// Creation.

CProjectItem* CProjectItem::CreateFromDataItem(CProjectItem& parent, const CProjectDataItem::Ref& element,
                                               bool isRegistered) {
    CProject& project = *parent.m_project;
    CProjectItem* const item = project.NewProjectItemForType(GetItemTypeFromName(element->GetType()));
    item->SetDataItem(element);
    item->m_name = element->GetLabel();
    item->SetParent(&parent);
    // Comes last, when element, name and parent are set. A later change of name needs
    // RehashItemName.
    if (isRegistered) project.AddItemToMaps(*item);
    return item;
}

CProjectItem* CProjectItem::CreateChildItem(CProjectItem& parent, const CProjectDataItem::Ref& element,
                                            const ChildOptions& options) {
    CProjectItem* const item = CreateFromDataItem(parent, element, options.isRegistered);
    if (options.isDependency) item->SetFlags(kItemIsDependency, true);
    const std::shared_ptr<CProjectItem*> life = item->m_life;
    {
        const NotifyDeferral ofParent(parent), ofItem(*item);
        if (!item->TestFlags(kItemIsRefused)) item->CreationComplete();
        // A refused item is neither placed nor announced, but it is still returned, so that
        // AddItem can destroy it and report the error.
        const bool isThere = *life && !item->TestFlags(kItemIsRefused);
        if (isThere && options.isPlaced) {
            const NotifySuppression quiet(*item);
            item->MoveItem(options.place, options.reference);
        }
        // Life is tested again because the move may have cost the item its existence.
        if (isThere && *life && item->m_parent) item->m_parent->NotifyItemAdded(*item);
    }
    return *life;  // null when an observer has removed it
}

// Makes the path relative to the project's folder if the user has asked for that, so that the file moves with the
// project.
static void MakePathRelative(const CProject& project, CProjectDataItem& element) {
    bool isRelative = false;
    std::string url;
    // GetBool fails when the property is missing, so an element without it keeps its path.
    if (element.GetBool("ZD.PreserveRelativePath", &isRelative) || !isRelative || element.GetURL(&url) || url.empty())
        return;
    PathRef path;
    if (TryMgErr([&] { path = PathRef(url, PathRefFormatDisplay()); })) return;
    const PathRef& file = project.GetPath();
    // Paths below a symbolic folder stay as they are, as do those that are already relative.
    if (!path.IsOfRootKind(PathRef::kAbsolute) || GetPseudoPathType(path) >= 0) return;
    if (!file.IsOfRootKind(PathRef::kAbsolute) || !file.Depth()) return;
    // With the project at /work/app/main and the item at /work/app/sub/a, the URL becomes sub/a.
    // GetResolvedPath appends it to the project's folder again.
    path = file.Parent().GetRelativePathFromThisToThat(path, PathRef::kExact);
    element.SetURL(path.ToString(PathRefFormatDisplay()));
}

// Creates each parent before its children. CreationComplete isn't called here, so the new items
// have no link or UI object yet.
void CProjectItem::BuildItemTree(CProjectItem& parent) {
    const CProjectDataItem::List children = parent.m_element->GetChildren();
    for (const CProjectDataItem::Ref& child : *children) {
        // An element that already has an item is skipped together with everything below it.
        if (FromDataItem(child.get())) continue;
        MakePathRelative(*parent.m_project, *child);
        BuildItemTree(*CreateFromDataItem(parent, child, true));
    }
}

void CProjectItem::CreationComplete() {
    if (TestFlags(kItemIsComplete)) {
        DbgMsg(kDWarnInternal) << "unexpected second call to creation complete";
        return;
    }
    // Set before the steps below, so that a nested call ends in the warning above instead of
    // repeating them.
    SetFlags(kItemIsComplete, true);
    if (TestFlags(kItemIsRefused)) return;
    const DeferAddSpecialDependencies defers(m_project, GetProjectImpl(), false);
    if (IsFolder()) RestoreAutoPopulating(*this);
    NameNewVariable();
    EnsureLinkObj(*this);
    // Asked again, because the steps since the first test can refuse the item.
    if (TestFlags(kItemIsRefused)) return;
    const std::shared_ptr<CProjectItem*> life = m_life;
    if (!m_project->IsLoading()) UpdateLibraryMembership();
    if (!*life) return;  // its library has refused it
    InitVariable();
    m_eioLink = EIOItemLink::Make(*this);
    if (!IsDependencies() && TypeHas(kTypeIsNotSaved)) {
        if (m_element)
            m_element->SetSaved(false);
        else
            DbgMsg(kDWarnInternal) << "unexpected";
    }
    // Stays last: binding can remove the item, and nothing after it may touch members.
    if (TypeHas(kTypeBindsUI)) GetItemUI();
}

// Programs find variables by name, so each new one needs a name. A variable that isn't allowed here stays without one.
void CProjectItem::NameNewVariable() {
    std::string name;
    if (!IsOfType(kItemTypeVariable) || !m_name.empty() || !m_parent || !m_element) return;
    if (MakeUniqueChildName(*m_parent, "Variable", m_type, &name)) return;
    m_name = name;
    SetLabel(name);
    // A registered item entered the maps while its name was still empty.
    m_project->RehashItemName(*this);
}

// Removal.

void CProjectItem::DeleteItem() {
    const LibrariesStay stay;
    const DeferAddSpecialDependencies defers(m_project, GetProjectImpl(), true);
    const std::shared_ptr<CProjectItem*> life = m_life;
    // Emptying the list at once is fast; removing the first of many children again and again would take very long.
    if (m_element && m_element->HasChildren()) {
        // Fetched before the element is emptied, as the children are reached through this list.
        // Each child's item is looked up only at its turn, so one that has gone meanwhile is
        // skipped: its destructor has cleared the user data.
        const CProjectDataItem::List children = m_element->GetChildren();
        m_element->RemoveAllChildren();
        for (const CProjectDataItem::Ref& child : *children)
            if (CProjectItem* const item = FromDataItem(child.get())) item->DeleteItem();
    }
    if (!*life) return;
    if (IsOfType(kItemTypeVariable)) {
        const QXGuidType persistent = m_project->GetPersistentID(*this);
        if (!QXGuidEqual(persistent, *QXGuidNull())) m_project->RemovePersistentIDProperty(persistent);
    }
    DeleteThroughItemUI();
}

void CProjectItem::DeleteThroughItemUI() {
    const std::shared_ptr<CProjectItem*> life = m_life;
    IpzItemUI3* const itemUI = GetAppQuitState() ? nullptr : m_itemUI;
    if (itemUI) {
        // Delete may destroy the item, whose destructor releases m_itemUI; this reference keeps
        // the object alive until the call returns.
        itemUI->AddRef();
        itemUI->Delete(1, 0, 0);  // usually calls Destroy
        itemUI->Release();
    }
    // Reached with a living item when there is no UI object, the application is quitting, or
    // Delete left the item in place.
    if (*life) Destroy();
}

void CProjectItem::Destroy() {
    const MemberRemoval removal(*this);
    const std::shared_ptr<CProjectItem*> life = m_life;
    CProject& project = *m_project;
    const std::string name = m_name;
    ReleaseVIServerRefs();
    DetachLinkObj(*this);
    project.TellRemoval(*this);
    // Taking the item out of the tree is expected to end its life, so the code below normally runs
    // only for the project's own item.
    if (*life && !IsProject()) project.TakeOutOfTree(*this);
    if (!*life) return;
    if (!IsProject()) DbgMsg(kDWarnInternal) << "Item wasn't deleted: " << name.c_str();
    if (m_wrapper && !m_wrapper->IsItemGone()) m_wrapper->Invalidate();
}

void CProjectItem::RemoveItem() {
    DeleteItem();
}

namespace {
// Holds IDs instead of pointers, so an item that goes before its turn is simply not found. The
// vector is never freed and so stays usable while the program ends.
std::vector<QXGuidType>& gPendingRemovals = *new std::vector<QXGuidType>;

void ProcessPendingRemovals(uint64_t, uint64_t, uint64_t, uint64_t) {
    // The list is emptied before the loop, so removals queued meanwhile go into a new one and wait
    // for their own event. If two items are queued before the first event, that event removes both
    // and the second finds nothing.
    for (const QXGuidType& id : std::exchange(gPendingRemovals, {}))
        if (CProjectItem* const item = FindProjectItemByGUID(id)) item->RemoveItem();
}
}  // namespace

void CProjectItem::RemoveItemLater() {
    SetFlags(kItemToBeRemoved, true);
    gPendingRemovals.push_back(GetGUID());
    PostUserProcEvent(ProcessPendingRemovals, 0, 0, 0, 0, true);
}

// References of programs.

void CProjectItem::AddVIServerRef(uint64_t reference) {
    m_serverRefs.push_back(reference);
    m_project->ChangeVIServerRefCount(1);
}
void CProjectItem::RemoveVIServerRef(uint64_t reference) {
    const auto found = std::ranges::find(m_serverRefs, reference);
    if (found == m_serverRefs.end()) {
        DbgMsg(kDWarnInternal) << "Didn't find vi server ref";
        return;
    }
    m_serverRefs.erase(found);
    m_project->ChangeVIServerRefCount(-1);
}
void CProjectItem::ReleaseVIServerRefs() {
    // Emptying the list first makes a second call harmless: Destroy calls this, and the destructor
    // calls it again with a count of 0.
    const size_t count = std::exchange(m_serverRefs, {}).size();
    if (count && m_project) m_project->ForgetVIServerRefs(static_cast<int32_t>(count));
}

// The object by which a module shows the item.

void CProjectItem::SetItemUI(IUnknown* object) {
    IpzItemUI3* itemUI = nullptr;
    if (object && object->QueryInterface(kIpzItemUI3Id, reinterpret_cast<void**>(&itemUI)) < 0) itemUI = nullptr;
    // The new object is in place before the old one is released, so code that runs during Release
    // doesn't meet the old pointer.
    if (IpzItemUI3* const old = std::exchange(m_itemUI, itemUI)) old->Release();
}
IpzItemUI3* CProjectItem::GetItemUI() {
    if (m_itemUI || !GetOrvel()) return m_itemUI;
    const std::shared_ptr<CProjectItem*> life = m_life;
    const QXGuidType id = GetGUID();
    CZDIM identity;
    GetIdentity(&identity);
    IpzItemUI3* itemUI = nullptr;
    BindToItem(identity, &itemUI);
    // Life is tested first, so that a removed item's members aren't read. An item that can't be
    // found by its ID doesn't keep the object, and the caller gets null.
    const bool isKnown = *life && FindProjectItemByGUID(id) == this;
    if (isKnown) SetItemUI(itemUI);
    // SetItemUI has taken a reference of its own through QueryInterface, so the one from
    // BindToItem is given back here.
    if (itemUI) itemUI->Release();
    return isKnown ? m_itemUI : nullptr;
}
void CProjectItem::BindToItem(const CZDIM& identity, IpzItemUI3** itemUI) {
    IpzOrvel4* const framework = GetOrvel();
    if (!framework) return;
    IUnknown* object = nullptr;
    // Starts as a failure, so a project without providers goes straight to the dummy type.
    HResult result = kHResultFail;
    if (!m_project->TestProjectFlags(kProjectWithoutProviders)) result = framework->BindToItem(&identity, &object);
    if (result < 0) {
        m_isBoundAsDummy = true;
        CZDIM dummy(identity);
        dummy.type = kItemTypeDummy;
        result = framework->BindToItem(&dummy, &object);
        if (result < 0) DbgMsg(kDWarn) << "BindToItem failed. No proxy provider found!";
    }
    // The caller must pass a pointer that is null or owns a reference, because the former object
    // is released here.
    if (IpzItemUI3* const old = std::exchange(*itemUI, nullptr)) old->Release();
    if (result < 0 || !object) return;
    if (object->QueryInterface(kIpzItemUI3Id, reinterpret_cast<void**>(itemUI)) < 0) *itemUI = nullptr;
    object->Release();
}
