// Passes over all items of a project that has just been read.
#include <algorithm>

#include "linker/LinkIdentity.h"
#include "linker/LoadState.h"
#include "mgcore/QXExcept.h"
#include "project/ComObject.h"
#include "project/DeferAddSpecialDependencies.h"
#include "project/IProject.h"
#include "project/PluginModel.h"
#include "project/Project.h"
#include "project/ProjectItemNotify.h"
#include "project/ProjectServerSite.h"

// Calls CreationComplete for each item. These calls may remove items, and add others that are already complete.
static void CompleteAll(CProjectItem& item) {
    // Outlives the item, so that it can still be asked after CreationComplete whether the item
    // exists.
    const std::shared_ptr<CProjectItem*> life = item.GetLife();
    if (!item.TestFlags(kItemIsComplete)) item.CreationComplete();
    // The life test must stay first, as the item can't be touched once it is gone.
    if (!*life || !item.GetDataItem()) return;
    // Fetched after CreationComplete, so the walk sees the children which that call added or
    // removed. Items already complete are descended into as well.
    const CProjectDataItem::List children = item.GetDataItem()->GetChildren();
    for (const CProjectDataItem::Ref& child : *children)
        if (CProjectItem* const below = CProjectItem::FromDataItem(child.get())) CompleteAll(*below);
}
MgErr CProject::CallAllCreationComplete() {
    // Covers the whole pass, so all items complete within the same load state.
    const LoadStateScope load(GetFileIdentity());
    return TryMgErr([this] { CompleteAll(*this); });
}

// Properties that refer to an item by its path get the item's GUID instead.
static void FixupReferences(CProjectDataItem& element) {
    for (const std::string& name : element.EnumPropertyNames()) {
        std::string id;
        // The GUID in id is dropped; the call is made for its effect on the property. A failure
        // doesn't stop the pass.
        if (element.GetPropertyType(name) == kRefProp) element.GetRefVerified(name, &id);
    }
    const CProjectDataItem::List children = element.GetChildren();
    for (const CProjectDataItem::Ref& child : *children) FixupReferences(*child);
}
void CProject::FixupReferenceProperties() {
    const DirtyScope scope(*this);
    if (m_element) FixupReferences(*m_element);
}

bool CProject::ValidateItemTree(CProjectItem& item) {
    // An item with the null type is accepted together with everything below it, unvisited.
    if (QXGuidEqual(item.GetTypeGUID(), *QXGuidNull())) return true;
    const InterfaceRef<IqxChildValidator> validator(
        QueryFor<IqxChildValidator>(static_cast<IpzServerSite*>(m_serverSite), kIqxChildValidatorId));
    // Without a validator on the server site, every tree is valid.
    if (!validator) return true;
    // The root has no parent, so its own place isn't checked, but its children are.
    if (CProjectItem* const parent = item.GetParent()) {
        InterfaceRef<IqxProjectItem> above, its;
        if (GetWrapper(parent, above.Var()) || GetWrapper(&item, its.Var())) return false;
        // Any nonzero result is a refusal, and one refused item makes the whole tree invalid.
        if (validator->CanMoveChild(above.Get(), its.Get(), 0) ||
            validator->ValidateExistingItem(above.Get(), its.Get(), 0, 0))
            return false;
    }
    for (ProjectItemIterator children(&item); CProjectItem* const child = children.Next();)
        if (!ValidateItemTree(*child)) return false;
    return true;
}

// Keeps a project open while somebody works on its libraries.
namespace {
class ProjectImpl final : public IProject {
    uint32_t DeferSpecialDependencies(void* object, bool begin, bool) override {
        if (IsDeferralSwitchedOff()) return 1;
        CProject* const project = static_cast<CProject*>(object);
        if (begin) project->BeginWork();
        // By the time work ends the project may be gone. The search compares addresses without
        // touching the object, so it must come before EndWork; a project no longer listed yields
        // 0.
        if (begin || std::ranges::find(CProject::All(), project) == CProject::All().end()) return 0;
        return static_cast<uint32_t>(project->EndWork());
    }
};
}  // namespace
IProject* GetProjectImpl() {
    // Created on the first call and shared by all callers, who must not delete it.
    static ProjectImpl project;
    return &project;
}
