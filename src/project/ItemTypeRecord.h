// A kind of item that can be made below another one, as the wizard of a provider offers it. Programs get them as a
// tree: whoever holds one holds all below it.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "project/ItemIdentifiers.h"
#include "project/PluginPrograms.h"
#include "wuq_shared/InterfaceRef.h"

class CProjectItem;

class ProjectItemType {
public:
    using Ref = std::shared_ptr<ProjectItemType>;
    ProjectItemType(CProjectItem& parentItem, IpzCreateNewWizard* creator, const NewItemEntry& entry);

    const QXGuidType& GetTypeGUID() const { return m_type; }
    const std::string& GetName() const { return m_name; }
    int32_t GetIcon() const { return m_icon; }
    bool GetFlag() const { return m_flag; }
    Ref GetParent() const { return m_parent.lock(); }  // null for none, and when it has gone
    const std::vector<Ref>& GetChildren() const { return m_children; }
    static void AddChild(const Ref& parent, const Ref& child);

    // kHResultFail when its wizard makes nothing. *out: null when nobody knows what was made.
    HResult CreateNew(CProjectItem** out) const;
    HResult GetCreatorPage(IUnknown** out) const;

private:
    const std::shared_ptr<CProjectItem*> m_parentItem;
    const InterfaceRef<IpzCreateNewWizard> m_creator;
    ItemIdentifier m_target;
    const QXGuidType m_type;
    const std::string m_name;
    const int32_t m_icon;
    const bool m_flag;
    std::weak_ptr<ProjectItemType> m_parent;
    std::vector<Ref> m_children;
};

// What the providers offer for categories of the item, by its menu, by its dialog or by both. provider: all zero for
// all of them. The uppermost ones; 1: nobody can be asked.
enum class NewItemLists { kBoth, kMenu, kDialog };
std::vector<QXGuidType> ListNewItemCategories(CProjectItem& item, NewItemLists lists);
MgErr ListCreatableItemTypes(CProjectItem& item, const QXGuidType& provider, NewItemLists lists,
                             std::vector<ProjectItemType::Ref>* out);
