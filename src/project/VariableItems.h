// Items for shared variables. Each is bound to a variable of the process. As long as the item exists, the variable has
// a link object, by which others refer to it. The settings are stored with the item, or in the file of the library that
// lists it.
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
    CProjectItem* GetItem() const { return *m_item; }  // null when the item has been removed

private:
    ~VariableLinkObj() override { *m_place = nullptr; }
    bool FindOwnErrors() override;
    const uint32_t m_handle;
    const std::shared_ptr<CProjectItem*> m_item;
    VariableLinkObj** const m_place;  // where the item's pointer to this object is
};

// Connects an item with its variable: holds a reference to the variable, and owns the link object.
class VariableBinding {
public:
    explicit VariableBinding(uint32_t itsHandle) : handle(itsHandle) {}  // takes over the caller's reference
    ~VariableBinding();
    VariableBinding(const VariableBinding&) = delete;
    VariableBinding& operator=(const VariableBinding&) = delete;
    MgErr Link(CProjectItem& item);  // call it again when the item's name has changed

    const uint32_t handle;

private:
    VariableLinkObj* m_object = nullptr;
};

CProjectDataItem::Ref GetVariablePropertyBag(CProjectItem& item);
void RenameVariable(CProjectItem& item);  // gives the variable the item's present name

// The item that a variable's name is relative to: the nearest library or other namespace within the target, or else the
// target. May be null.
CProjectItem* FindVariableNamespaceContainer(CProjectItem* item);
bool IsVariableNamespaceContainerOf(const CProjectItem& container, CProjectItem& candidate);
// The variable's name with the names around it, the outermost first.
LinkIdentity GetVariableIdentity(CProjectItem& item);
