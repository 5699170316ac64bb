#include "project/ProjectItem.h"

#include <algorithm>

#include "libraries/ItemTypeNames.h"
#include "linker/LinkIdentity.h"
#include "mgcore/DebugStream.h"
#include "project/ComObject.h"
#include "project/PluginModel.h"
#include "project/Project.h"
#include "project/ProjectTexts.h"
#include "wuq_shared/InterfaceRef.h"

// Identity and names.

const QXGuidType& CProjectItem::GetGUID() const {
    if (m_element) return m_element->GetID();
    DbgMsg(kDWarnInternal) << "a project item without an element: " << m_name.c_str();
    return *QXGuidNull();
}
bool CProjectItem::TypeHas(uint32_t attributes) const {
    return CTypeAttributes::Has(m_type, attributes);
}
std::string CProjectItem::GetTypeName() const {
    return GetItemTypeName(m_type);
}
std::string CProjectItem::GetDisplayName() {
    wchar_t* text = nullptr;
    if (m_itemUI) m_itemUI->GetName(&text);
    const std::string name = TakeWideStr(text);
    return name.empty() ? m_name : name;
}
std::string CProjectItem::GetPresentedName(bool withLibraries) {
    const bool isListed = withLibraries && GetLinkRef() && GetLibraryMembership() && !IsOfType(kItemTypeVariable) &&
                          !IsOfType(kItemTypeStatechartVI);
    if (isListed && !GetTopLevelPackedLibrary() && FindEnclosingPackedLibrary(LibraryOf::kAny))
        return GetLinkIdentity().GetDisplayString();
    const std::string name = GetDisplayName();
    wchar_t* text = nullptr;
    const InterfaceRef<IqxProjectExtendedName> face(
        QueryFor<IqxProjectExtendedName>(m_itemUI, kIqxProjectExtendedNameId));
    if (face) face->GetExtendedName(&text);
    const std::string extended = TakeWideStr(text);
    return extended.empty() ? name : name + " (" + extended + ")";
}
void CProjectItem::SetLabel(const std::string& text) {
    if (m_element) m_element->SetLabel(text);
}
bool CProjectItem::HasEmptyURL() const {
    std::string url;
    return GetURL(&url) || url.empty();
}
void CProjectItem::GetIdentity(CZDIM* out) const {
    *out = {sizeof(CZDIM), nullptr, GetGUID(), 0, m_type, nullptr, 0};
}

void CProjectItem::SetFlags(uint32_t mask, bool on, bool recursive) {
    m_flags = on ? m_flags | mask : m_flags & ~mask;
    if (!recursive) return;
    for (ProjectItemIterator children(this); CProjectItem* const child = children.Next();)
        child->SetFlags(mask, on, true);
}

// The place in the tree.

CProjectItem* CProjectItem::FromDataItem(const CProjectDataItem* element) {
    return element ? reinterpret_cast<CProjectItem*>(element->GetUserData()) : nullptr;
}
CProjectItem* CProjectItem::GetFirstChild() const {
    return m_element ? FromDataItem(m_element->GetFirstChild().get()) : nullptr;
}
CProjectItem* CProjectItem::GetLastChild() const {
    return m_element ? FromDataItem(m_element->GetLastChild().get()) : nullptr;
}
CProjectItem* CProjectItem::GetNextSibling() const {
    return m_element ? FromDataItem(m_element->GetNextSibling().get()) : nullptr;
}
CProjectItem* CProjectItem::GetPreviousSibling() const {
    return m_element ? FromDataItem(m_element->GetPreviousSibling().get()) : nullptr;
}
CProjectItem* CProjectItem::GetFirstChildOtherThan(const CProjectItem* other) const {
    CProjectItem* const first = GetFirstChild();
    return first && first == other ? first->GetNextSibling() : first;
}

// Finds the last of the children that stand in front of all others.
CProjectItem* CProjectItem::FindLastLeadingChild(bool* allLead) const {
    if (allLead) *allLead = false;
    if (!m_element) return nullptr;
    const CProjectDataItem::List list = m_element->GetChildren();
    const auto leads = [](const CProjectDataItem::Ref& element) {
        const CProjectItem* const item = FromDataItem(element.get());
        return item && item->IsLeadingKind();
    };
    const auto end = std::partition_point(list->begin(), list->end(), leads);
    if (allLead) *allLead = !list->empty() && end == list->end();
    return end == list->begin() ? nullptr : FromDataItem(end[-1].get());
}

CProjectItem* CProjectItem::GetTarget() {
    const auto isKnown = [](const CProjectItem& item) { return item.m_target && *item.m_target; };
    CProjectItem* found = this;
    while (found && !isKnown(*found) && !found->TypeHas(kTypeIsTarget)) found = found->m_parent;
    if (!found) return nullptr;
    const std::shared_ptr<CProjectItem*> target = isKnown(*found) ? found->m_target : found->m_life;
    for (CProjectItem* item = this; item != found; item = item->m_parent) item->m_target = target;
    found->m_target = target;
    return *target;
}
CProjectItem* CProjectItem::GetDependenciesItem() {
    CProjectItem* const target = GetTarget();
    return target ? m_project->GetDependenciesItem(*target) : nullptr;
}
CProjectItem* CProjectItem::GetBuildItem() {
    CProjectItem* const target = GetTarget();
    return target ? target->FindBuildItem() : nullptr;
}
CProjectItem* CProjectItem::FindBuildItem() {
    if (IsBuild()) return this;
    for (ProjectItemIterator children(this); CProjectItem* const child = children.Next();) {
        if (child->GetTarget() == child) continue;  // targets have build items of their own
        if (CProjectItem* const found = child->FindBuildItem()) return found;
    }
    return nullptr;
}
QXContext* CProjectItem::GetProjectAppContext() const {
    return m_project ? m_project->GetContext() : nullptr;
}

bool CProjectItem::IsUnderDependencies(bool acrossLibraries) const {
    for (const CProjectItem* item = this; item; item = item->m_parent) {
        if (item->IsDependencies()) return true;
        if (!acrossLibraries && item->m_parent && item->m_parent->IsLibraryRoot(LibraryOf::kAny)) return false;
    }
    return false;
}
bool CProjectItem::IsWithinMarkedDependencies() {
    for (CProjectItem* item = this; item; item = item->m_parent) {
        while (true) {
            if (!item->IsUnderDependencies(true)) return false;
            CProjectItem* const library = item->GetLibraryItem(LibraryOf::kAny);
            if (!library || library == item) break;
            item = library;
        }
        if (item->TestFlags(kItemIsDependency)) return true;
    }
    return false;
}
bool CProjectItem::IsInsideAutoPopulatingFolder() const {
    for (const CProjectItem* item = m_parent; item; item = item->m_parent)
        if (item->IsFolder() && item->IsAutoPopulatingFolder()) return true;
    return false;
}
bool CProjectItem::IsAutoPopulatedSubfolder() const {
    return IsFolder() && !IsAutoPopulatingFolder() && IsInsideAutoPopulatingFolder() &&
           !IsInsideLibrary(LibraryOf::kReal);
}
bool CProjectItem::AllDescendantsAreFolders() const {
    for (ProjectItemIterator children(this); const CProjectItem* const child = children.Next();)
        if (!child->IsFolder() || !child->AllDescendantsAreFolders()) return false;
    return true;
}
bool CProjectItem::SubtreeHasDuplicate() const {
    if (TestFlags(kItemIsDuplicate)) return true;
    for (ProjectItemIterator children(this); const CProjectItem* const child = children.Next();)
        if (child->SubtreeHasDuplicate()) return true;
    return false;
}
uint32_t CProjectItem::CountSubtree() const {
    uint32_t count = 1;
    for (ProjectItemIterator children(this); const CProjectItem* const child = children.Next();)
        count += child->CountSubtree();
    return count;
}
CProjectItem* CProjectItem::FindDescendantByName(const std::string& name) const {
    for (ProjectItemIterator children(this); CProjectItem* const child = children.Next();) {
        if (child->m_name == name) return child;
        if (CProjectItem* const found = child->FindDescendantByName(name)) return found;
    }
    return nullptr;
}
bool CProjectItem::IsWithin(const CProjectItem& other) const {
    const CProjectItem* item = this;
    while (item && item != &other) item = item->m_parent;
    return item;
}

// The libraries around the item.

CProjectItem* CProjectItem::GetLibraryItem(LibraryOf kind) {
    return GetLibraryAround(kind);
}
CProjectItem* CProjectItem::GetLibraryAround(LibraryOf kind) const {
    return m_parent ? m_parent->GetLibraryItem(kind) : nullptr;
}
LinkObj* CProjectItem::GetLibraryLinkObj(LibraryOf kind) {
    CProjectItem* const library = GetLibraryItem(kind);
    return library && library != this ? library->GetLibraryLinkObj(kind) : nullptr;
}
bool CProjectItem::IsTopLevelLibrary(LibraryOf kind) {
    return IsLibraryItemOfKind(kind) && !GetLibraryAround(kind);
}
bool CProjectItem::IsInsideLibrary(LibraryOf kind) const {
    for (const CProjectItem* item = m_parent; item; item = item->m_parent)
        if (item->IsLibraryRoot(kind)) return true;
    return false;
}
CProjectItem* CProjectItem::FindEnclosingPackedLibrary(LibraryOf kind) {
    CProjectItem* library = GetLibraryItem(kind);
    while (library && !library->IsPackedLibraryRoot()) library = library->GetLibraryAround(kind);
    return library;
}
LinkObj* CProjectItem::GetTopLevelPackedLibrary() {
    return IsTopLevelLibrary(LibraryOf::kAny) && IsPackedLibraryRoot() ? GetLibraryLinkObj(LibraryOf::kAny) : nullptr;
}

// The item's project.

IpzOrvel4* CProjectItem::GetOrvel() const {
    return m_project ? m_project->GetOrvel() : nullptr;
}
CProjectServerSite* CProjectItem::GetServerSite() const {
    return m_project ? m_project->GetServerSite() : nullptr;
}
void CProjectItem::LockProject() {
    if (m_project) m_project->LockProject();
}
void CProjectItem::UnlockProject() {
    if (m_project) m_project->UnlockProject();
}

// Visiting children.

ProjectItemIterator::ProjectItemIterator(const CProjectItem* item, bool includeHidden) {
    if (item && item->GetDataItem() && (includeHidden || !item->ChildrenHidden()))
        m_list = item->GetDataItem()->GetChildren();
}
CProjectItem* ProjectItemIterator::Next() {
    while (m_list && m_index < m_list->size())
        if (CProjectItem* const item = CProjectItem::FromDataItem((*m_list)[m_index++].get())) return item;
    return nullptr;
}
CProjectItem* ProjectItemIterator::At(uint32_t index) const {
    return index < Count() ? CProjectItem::FromDataItem((*m_list)[index].get()) : nullptr;
}
