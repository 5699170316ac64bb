// Items that stand for shared variables. Each is bound to a variable of the process, which has a link object while the
// item is there: others refer to it by that. The settings lie with the item, or in the file of the library that lists
// it.
#pragma once
#include "libraries/ProjectDataItem.h"
#include "linker/ContainerItems.h"

class CProjectItem;

constexpr uint32_t kVariableLink = FourCC("VrLO"), kVariableToLibrary = FourCC("VR2L");

class VariableLinkObj final : public ContainerItemLinkObj {
public:
    VariableLinkObj(const LinkIdentity& identity, uint32_t handle, CProjectItem& item, VariableLinkObj** place);
    uint32_t GetType() const override { return kVariableLink; }
    bool IsKindOf(uint32_t type) const override {
        return type == kVariableLink || ContainerItemLinkObj::IsKindOf(type);
    }
    uint32_t GetHandle() const { return m_handle; }
    CProjectItem* GetItem() const { return *m_item; }  // null when it has gone

private:
    ~VariableLinkObj() override { *m_place = nullptr; }
    bool FindOwnErrors() override;
    const uint32_t m_handle;
    const std::shared_ptr<CProjectItem*> m_item;
    VariableLinkObj** const m_place;  // of the item's pointer to it
};

// What an item has of its variable: one reference to it, and the link object.
class VariableBinding {
public:
    explicit VariableBinding(uint32_t itsHandle) : handle(itsHandle) {}  // takes over the caller's reference
    ~VariableBinding();
    VariableBinding(const VariableBinding&) = delete;
    VariableBinding& operator=(const VariableBinding&) = delete;
    MgErr Link(CProjectItem& item);  // again, when it has another name

    const uint32_t handle;

private:
    VariableLinkObj* m_object = nullptr;
};

CProjectDataItem::Ref GetVariablePropertyBag(CProjectItem& item);
void RenameVariable(CProjectItem& item);  // as the item is called now

// Where variables get their names: in the nearest library or another namespace within the target, else in the target.
// Null for neither.
CProjectItem* FindVariableNamespaceContainer(CProjectItem* item);
bool IsVariableNamespaceContainerOf(const CProjectItem& container, CProjectItem& candidate);
// With the names around it, the outermost first.
LinkIdentity GetVariableIdentity(CProjectItem& item);
