// A type of item that can be made below a given item, as a provider's wizard offers it. Programs get these types as a
// tree: whoever holds one also holds those below it.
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
    Ref GetParent() const { return m_parent.lock(); }  // null at the top, and when the parent no longer exists
    const std::vector<Ref>& GetChildren() const { return m_children; }
    static void AddChild(const Ref& parent, const Ref& child);

    // Makes an item of this type. kHResultFail when the wizard can't make items. *out is null when the new item can't
    // be found.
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

// Lists the types that providers offer for an item, in its menu, its dialog or both. provider: all zero asks all
// providers. *out gets the uppermost types, which hold the others. 1 when the providers can't be asked.
enum class NewItemLists { kBoth, kMenu, kDialog };
std::vector<QXGuidType> ListNewItemCategories(CProjectItem& item, NewItemLists lists);
MgErr ListCreatableItemTypes(CProjectItem& item, const QXGuidType& provider, NewItemLists lists,
                             std::vector<ProjectItemType::Ref>* out);
