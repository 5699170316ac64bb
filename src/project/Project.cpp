/*
 * Keeps the list of open projects and the current one, and carries a project from creation to
 * removal. CreateProject connects the framework object before it enters the project in the list;
 * RemoveProject tells the framework and the providers while that connection still exists, and then
 * deletes the project. Items hang in two structures: a linked list of everything the project owns,
 * and the tree of data elements below the document's root. Removing an item can call observers
 * that delete it, so the removal functions hold its shared m_life and test it before they touch
 * the item again.
 */
#include "project/Project.h"

#include <strings.h>

#include <algorithm>

#include "context/AppState.h"
#include "context/ContextService.h"
#include "libraries/ItemTypeNames.h"
#include "libraries/QXLibrary.h"
#include "linker/FileLocator.h"
#include "linker/LinkIdentity.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathExtensions.h"
#include "project/Aliases.h"
#include "project/LibraryProjectItem.h"
#include "project/PluginModel.h"
#include "project/ProjectItemNotify.h"
#include "project/ProjectItemPropertyBag.h"
#include "project/ProjectItemWrapper.h"
#include "project/ProjectLinkObj.h"
#include "project/ProjectLocalSettings.h"
#include "project/ProjectServerSite.h"
#include "project/ProjectUtils.h"
#include "qxrt/Errors.h"

// The vector is allocated once and not destroyed at exit, so code that runs late in the shutdown
// can still use the list. The list doesn't own the projects.
static std::vector<CProject*>& gProjects = *new std::vector<CProject*>;
// Not owned. The destructor of the project clears it through SetCurrentProject.
static CProject* gCurrentProject;

// Creation and removal.

CProject::CProject() : m_lock(std::make_shared<ProjectLock>()) {
    // A project is also an item, and belongs to itself. It isn't linked into its own m_items, so
    // loops over that list don't meet it.
    m_project = this;
    m_isProject = true;
    m_type = kItemTypeProject;
    m_projectFlags = kProjectIsMade;
    QXGuidGenerate(&m_guid);
}

// Returns null on failure, with the reason in *err. On success the caller gets a bare pointer, and
// the project lives until RemoveProject deletes it.
CProject* CProject::CreateProject(const LinkIdentity& file, MgErr* err, bool creationFlag) {
    auto project = std::make_unique<CProject>();
    project->m_creationFlag = creationFlag;
    project->m_name = file.GetName();
    if (file.GetPath()) project->m_path = *file.GetPath();
    *err = project->LoadFramework();
    // Runs only when the framework has loaded, so a project without one doesn't get into the list
    // of open projects.
    if (!*err) *err = project->InitCProject();
    if (!*err) return project.release();
    project->ReleaseOrvel();
    return nullptr;
}

MgErr CProject::LoadFramework() {
    if (GetProjectOrvel(&m_orvel, &m_serverSite) < 0) return kErrNoProjectFramework;
    UpdateItemTypeNamesFromOrvel(m_orvel);
    return kErrNone;
}

MgErr CProject::InitCProject() {
    gProjects.push_back(this);
    m_isInitialized = true;
    if (m_serverSite) m_serverSite->AttachProject(this);
    return kErrNone;
}

// Providers that are told of the removal may call this again.
void CProject::RemoveProject() {
    // The outer call still has work to do on this object and deletes it at its end; a nested call
    // must leave everything to it.
    if (m_isRemoving) {
        DbgMsg(kDWarnInternal) << "recursive remove call: " << m_name.c_str();
        return;
    }
    m_isRemoving = true;
    SetProjectFlags(kProjectIsSilent, true);
    // Has to come before ReleaseOrvel, because TellRemoval gets the cleanup object from m_orvel
    // and does nothing without it.
    TellRemoval(*this);
    if (!TestProjectFlags(kProjectWithoutProviders)) NotifyProvidersProjectClosing();
    ReleaseOrvel();
    // No member may be touched after this line.
    delete this;
}

void ForgetProjectGUIDs(const CProject& project);

CProject::~CProject() {
    // Comes first, while the items and their tree still exist.
    SaveLocalSettings();
    // Taking the project apart must not be recorded as changes by NoteChange.
    m_recordsChanges = false;
    m_projectFlags |= kProjectIsSilent;
    // All items lose their parents before the first one is deleted, so none is left with a parent
    // that is already gone. The loop after this one ends only because an item takes itself out of
    // m_items when it is deleted.
    for (CProjectItem* item = m_items; item; item = item->m_nextInProject) item->SetParent(nullptr);
    while (m_items) delete m_items;
    CloseUnusedLibraries();
    m_news.reset();
    if (m_linkObj) m_linkObj->Remove();
    SetCurrentProject(false, false);
    std::erase(gProjects, this);
    ForgetProjectGUIDs(*this);
    ReleaseContexts();
    // This may be a repeated call, since RemoveProject and the failure path of CreateProject
    // release the framework object before the destructor runs.
    ReleaseOrvel();
    // Threads that share m_life see null from here on. The lock makes this wait until a thread
    // that has called LockProject is done.
    const std::lock_guard hold(m_lock->mutex);  // other threads may be reading its properties
    *m_life = nullptr;
    m_project = nullptr;
}

// The list of open projects.

const std::vector<CProject*>& CProject::All() {
    return gProjects;
}
// Ignores case and compares m_name, not the name of the file. If several projects match, the one
// opened first is returned.
CProject* CProject::FindByName(const std::string& name) {
    const auto isIt = [&](const CProject* one) { return !strcasecmp(one->m_name.c_str(), name.c_str()); };
    const auto found = std::ranges::find_if(gProjects, isIt);
    return found == gProjects.end() ? nullptr : *found;
}
CProject* CProject::FindByFile(const PathRef& file) {
    const auto isIt = [&](const CProject* one) {
        // Projects that are closing don't count, so their file can be opened again. The depth is
        // tested before the names, because a project without a file has no last path element to
        // compare.
        return !one->m_libraryOnlyItem && !one->TestProjectFlags(kProjectCloses) && one->m_path.Depth() &&
               one->m_path.ElementName() == file.ElementName() && IsSameFile(one->m_path.Parent(), file.Parent());
    };
    const auto found = std::ranges::find_if(gProjects, isIt);
    return found == gProjects.end() ? nullptr : *found;
}
CProject* CProject::GetCurrentProject() {
    return gCurrentProject;
}
void CProject::SetCurrentProject(bool on, bool onlyIfFree) {
    if (!on) {
        if (gCurrentProject == this) gCurrentProject = nullptr;
    } else if (!onlyIfFree || !gCurrentProject || gCurrentProject->TestProjectFlags(kProjectCloses)) {
        gCurrentProject = this;
    }
}
uint64_t ContextOfCurrentProject() {
    const QXContext* const context = gCurrentProject ? gCurrentProject->GetContext() : nullptr;
    return context ? context->GetNumber() : 0;
}
bool CProject::IsProjectFile(const PathRef& path) {
    return path.IsAPath() && PathStringTypeFromExtension(path.ElementName()) == kProjectLink;
}

void CProject::LockProject() {
    m_lock->mutex.lock();
}
void CProject::UnlockProject() {
    m_lock->mutex.unlock();
}

// The project's file and document.

void CProject::SetPath(const PathRef& path) {
    m_path = path;
}
LinkIdentity CProject::GetFileIdentity() const {
    const QXContext* const main = GetMainContext();
    return LinkIdentity::InitFromPath(AutoPath(m_path), main ? main->GetNumber() : 0);
}
// Without a document, a new one is made. The root is checked before anything changes, so after
// kErrBadArg the project still has its former document.
MgErr CProject::AttachDocument(std::shared_ptr<CProjectData> document) {
    if (!document) document = NewProjectDocument();
    if (!document || !document->GetRootItem()) return kErrBadArg;
    document->GetRootItem()->SetID(m_guid);  // properties refer to the project by this ID
    // The project moves to the new root before the assignment below lets go of the old document.
    SetDataItem(document->GetRootItem());
    m_document = std::move(document);
    return kErrNone;
}
std::string CProject::GetProjectName() const {
    return m_path.Depth() ? m_path.ElementName() : m_name;
}
// A project without a description gives kErrNone and an empty text. kErrBadArg means that there is
// no element, or that a property that exists couldn't be read.
MgErr CProject::GetProjectDescription(std::string* text) const {
    text->clear();
    if (!m_element) return kErrBadArg;
    return m_element->HasProperty("ZD.Project.Description") && m_element->GetString("ZD.Project.Description", text)
               ? kErrBadArg
               : kErrNone;
}
void CProject::SetProjectSourceOnly(bool value) {
    if (m_element) m_element->SetBool("ZD.QX.All.SourceOnly", value, true);
}

// The file beside the project's file, with the same name and another extension. 1 when the project has no file.
MgErr CProject::GetCompanionFile(const PathRef& project, const char* extension, PathRef* file) {
    if (!project.IsAPath() || !project.Depth()) return kErrBadArg;
    *file = project;
    file->RemoveExtension().AppendExtension(extension);
    return kErrNone;
}

// The number in a name that MakeUniqueName has made: 2 for "base (2)", whatever follows it.
static uint32_t NumberAfter(const std::string& name, const std::string& base) {
    if (name.size() <= base.size() || name.compare(0, base.size(), base)) return 0;
    const char* text = name.c_str() + base.size();
    const auto skipBlanks = [&text] {
        while (isspace(static_cast<uint8_t>(*text))) text++;
    };
    skipBlanks();
    if (*text++ != '(') return 0;
    skipBlanks();
    uint64_t number = 0;
    // Stops as soon as the value exceeds UINT32_MAX, so the 64-bit number can't overflow however
    // many digits follow. Such a number then counts as 0.
    for (; isdigit(static_cast<uint8_t>(*text)) && number <= UINT32_MAX; text++) number = number * 10 + *text - '0';
    return number <= UINT32_MAX ? static_cast<uint32_t>(number) : 0;
}
std::string CProject::MakeUniqueName(const std::string& base) const {
    // Finds the lowest free number in one pass. With m_itemCount 3 and the items "A", "A (2)" and
    // "A (4)", the vector has 5 places, 2 and 4 get marked, and the result is "A (3)". A number
    // beyond the vector, such as 9, can be ignored because the search doesn't go that far.
    std::vector<bool> isTaken(size_t{m_itemCount} + 2);
    bool hasBase = false;
    for (const CProjectItem* item = m_items; item; item = item->m_nextInProject) {
        if (!item->m_isRegistered) continue;
        hasBase |= item->m_name == base;
        const uint32_t number = NumberAfter(item->m_name, base);
        // Names without a number mark place 0, which does no harm because the search starts at 2.
        if (number < isTaken.size()) isTaken[number] = true;
    }
    // The plain base is preferred whenever it is free, even if "base (2)" exists.
    if (!hasBase) return base;
    size_t number = 2;
    while (number < isTaken.size() && isTaken[number]) number++;
    return base + " (" + std::to_string(number) + ")";
}

uint32_t CProject::GetStatusFlags() const {
    return (m_projectFlags & kProjectReadsChanges) | (m_creationFlag ? 0x10000000 : 0);
}

// Unsaved changes.

void CProject::NoteChange(uint32_t bits) {
    if (m_recordsChanges) m_changeBits |= bits;
}
bool CProject::IsProjectDirty() const {
    // These projects don't count as changed, even when their document is modified.
    if (m_isDefault || m_isHidden || m_libraryOnlyItem) return false;
    if (m_document && m_document->IsModified()) return true;
    return std::ranges::any_of(m_externalDocs, [](IqxProjectExternalDoc* document) { return document->IsSaved(); });
}
void CProject::RemoveExternalDoc(IqxProjectExternalDoc* document) {
    const auto found = std::ranges::find(m_externalDocs, document);
    if (found != m_externalDocs.end()) m_externalDocs.erase(found);
}
void CProject::ResetMarks() {
    // The project isn't in its own list of items, so its mark is reset separately.
    SetFlags(kItemMarked, false);
    for (CProjectItem* item = m_items; item; item = item->m_nextInProject) item->SetFlags(kItemMarked, false);
}

// Puts the document's modified state back at the end, so that changes made within the scope don't
// count. Scopes may be nested: only the one that found the flag clear sets it, and only that one
// clears it again.
CProject::DirtyScope::DirtyScope(CProject& project)
    : m_project(project),
      m_wasDirty(project.m_document && project.m_document->IsModified()),
      m_setsFlag(!project.TestProjectFlags(kProjectKeepsDirtyState)) {
    if (m_setsFlag) project.SetProjectFlags(kProjectKeepsDirtyState, true);
}
CProject::DirtyScope::~DirtyScope() {
    if (m_project.m_document) m_project.m_document->SetModified(m_wasDirty);
    if (m_setsFlag) m_project.SetProjectFlags(kProjectKeepsDirtyState, false);
}

// Items of the project.

CProjectItem* CProject::NewProjectItemForType(const QXGuidType& type) {
    CProjectItem* const item = IsLibraryItemType(type)                 ? new CProjItemLibrary
                               : CTypeAttributes::Has(type, kTypeIsVI) ? new CProjItemVI
                                                                       : new CProjectItem;
    item->m_type = type;
    item->m_project = this;
    item->m_nextInProject = m_items;
    if (m_items) m_items->m_projectPlace = &item->m_nextInProject;
    item->m_projectPlace = &m_items;
    m_items = item;
    return item;
}

// Deletes the item with everything below it. Null is accepted because a data element need not have
// an item; the project itself is refused.
void CProject::DeleteItem(CProjectItem* item) {
    if (!item || item == this) return;
    if (m_targetItem == item) m_targetItem = nullptr;
    if (m_libraryOnlyItem == item) m_libraryOnlyItem = nullptr;
    // This copy outlives the item, so it can still be asked whether the item exists when the
    // item's own memory is gone.
    const std::shared_ptr<CProjectItem*> life = item->m_life;
    if (item->m_element) {
        // The list is fetched first and held here, because the recursion takes each child's
        // element out of its parent.
        const CProjectDataItem::List children = item->m_element->GetChildren();
        item->m_element->RemoveFromParent();
        for (const CProjectDataItem::Ref& child : *children) DeleteItem(CProjectItem::FromDataItem(child.get()));
    }
    if (*life) delete item;  // telling others of a child may have released the last reference to this item
}

// Tells the framework object which items are removed; it only needs to know of items that modules show.
void CProject::TellRemoval(CProjectItem& item) {
    if (!m_orvel) return;
    InterfaceRef<IUnknown> object;
    InterfaceRef<IpzItemCleanup> cleanup;
    if (m_orvel->GetCleanupObject(object.Var()) < 0 || !object ||
        object->QueryInterface(kIpzItemCleanupId, reinterpret_cast<void**>(cleanup.Var())) < 0) {
        DbgMsg(kDWarnInternal) << "can't get change notify interface";
        return;
    }
    // Identities are collected before the first ReleaseItem, since those calls may change the tree
    // or delete items that a pointer would still refer to.
    std::vector<CZDIM> shown;
    const auto collect = [&shown](const auto& self, CProjectItem& one) -> void {
        // Children come before their parent. They are visited even if the parent has no UI, as
        // they may have one themselves.
        for (ProjectItemIterator children(&one, true); CProjectItem* const child = children.Next();) self(self, *child);
        if (!one.HasItemUI()) return;
        one.GetIdentity(&shown.emplace_back());
    };
    collect(collect, item);
    // While this is set, ItemChangedFromSite ignores the framework's calls, which would otherwise
    // remove the same items a second time. The former value is restored afterwards, so a nested
    // call doesn't clear the flag too early.
    const bool wasTelling = std::exchange(m_tellsRemoval, true);
    for (const CZDIM& one : shown) cleanup->ReleaseItem(&one);
    m_tellsRemoval = wasTelling;
}

// Called when the framework object has removed an item, and also for each item that the project removes itself.
void CProject::ItemChangedFromSite(const QXGuidType& id) {
    CProjectItem* const item = m_tellsRemoval ? nullptr : FindItemByGUID(id);
    // Unknown IDs are ignored, and the project can't be removed this way.
    if (!item || item == this) return;
    const MemberRemoval removal(*item);
    TakeOutOfTree(*item);
}

// Removes an item and everything below it from the tree. Observers may keep the item for a while; it then has no
// parent.
void CProject::TakeOutOfTree(CProjectItem& item) {
    const std::shared_ptr<CProjectItem*> life = item.m_life;
    if (item.m_element && item.m_element->HasChildren()) {
        // Fetched before RemoveAllChildren, after which the element no longer leads to its
        // children.
        const CProjectDataItem::List children = item.m_element->GetChildren();
        item.m_element->RemoveAllChildren();
        for (const CProjectDataItem::Ref& child : *children)
            if (CProjectItem* const below = CProjectItem::FromDataItem(child.get())) TakeOutOfTree(*below);
    }
    // Taking out the children calls observers, and one of them may have deleted this item.
    if (!*life) return;
    if (item.m_element) item.m_element->RemoveFromParent();
    // Cleared before observers are told, so they don't find a removed item as the parent's
    // dependencies.
    if (item.m_parent && item.m_parent->m_dependencies == &item) item.m_parent->m_dependencies = nullptr;
    // With a parent, the notification decides what becomes of the item. Without one there is
    // nobody to notify, so it is deleted here.
    if (item.m_parent)
        item.m_parent->NotifyItemRemoved(item);
    else
        DeleteItem(&item);
    // True after DeleteItem, or when an observer has deleted the item. The lines below are only
    // for an item that somebody still keeps.
    if (!*life) return;
    if (item.m_element) item.m_element->RemoveFromParent();  // an observer may have moved it
    item.SetParent(nullptr);
    item.m_target.reset();
}
