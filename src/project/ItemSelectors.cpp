/*
 * Makes selectors for a walk over project items. Select answers whether an item is the wanted one
 * and sets descend to say whether the walk should go below it. One selector looks for a target by
 * name, the other for an item by name and kind; both ignore case and can keep the walk out of
 * namespaces.
 */
#include "project/ItemSelectors.h"

#include <algorithm>

#include "project/ProjectItemUtils.h"
#include "project/ProjectItemWrapper.h"
#include "project/ProjectTexts.h"
#include "wuq_shared/osdep/WideStr.h"

namespace {

constexpr HResult kIsIt = kHResultOK, kIsNot = 1;
using SelectorFace = OneFace<IqxProjectItemSelector, kIqxProjectItemSelectorId>;

bool IsNamed(const CProjectItem& item, const std::string& name) {
    WideStrHolder its, wanted;
    its.Attach(NewWideStr(item.GetName()), true);
    wanted.Attach(NewWideStr(name), true);
    return !WideStrCompareNoCase(its.Get(), wanted.Get());
}

class ComputingDeviceSelector : public SelectorFace {
public:
    explicit ComputingDeviceSelector(const std::string& name) : m_name(name) {}
    HResult Select(IqxProjectItem* wrapper, uint32_t* descend) override {
        *descend = 1;
        CProjectItem* const item = GetItemOfWrapper(wrapper);
        const bool isTarget = IsTargetItem(item);
        // Nothing below a target or a namespace is looked at, so a target nested in either isn't
        // found.
        if (isTarget || HasItemUIInterface(kIqxNamespaceItemUIId, item)) *descend = 0;
        return isTarget && IsNamed(*item, m_name) ? kIsIt : kIsNot;
    }

private:
    const std::string m_name;
};

// Remembers for each type of item whether its faces have an interface. Faces that stand in for a missing module don't
// count.
class TypeCache {
public:
    explicit TypeCache(const InterfaceId& id) : m_id(id) {}
    bool Has(CProjectItem& item) {
        const auto known = m_types.find(item.GetTypeGUID());
        if (known != m_types.end()) return known->second;
        const bool has = HasItemUIInterface(m_id, &item);
        if (item.HasItemUI() && !HasItemUIInterface(kIqxProjectDummyItemUIId, &item))
            m_types.emplace(item.GetTypeGUID(), has);
        return has;
    }

private:
    // Only a reference: the identifier must outlive the cache.
    const InterfaceId& m_id;
    std::map<QXGuidType, bool, LessGuid> m_types;
};

class ItemNameSelector : public SelectorFace {
public:
    ItemNameSelector(const std::string& name, const std::vector<QXGuidType>& types, bool searchesNamespaces)
        : m_name(name), m_types(types), m_searchesNamespaces(searchesNamespaces) {}
    HResult Select(IqxProjectItem* wrapper, uint32_t* descend) override {
        // Shared by all selectors of this class and never deleted, so types learned in one search
        // serve the next.
        static TypeCache &variables = *new TypeCache(kIqxVariableNamespaceItemUIId),
                         &namespaces = *new TypeCache(kIqxNamespaceItemUIId);
        *descend = 1;
        CProjectItem* const item = GetItemOfWrapper(wrapper);
        if (!item) return kIsNot;
        const auto isIt = [item](const QXGuidType& type) { return item->IsOfType(type); };
        // The name is compared first, so faces are asked about variables only for items with the
        // right name. A match leaves descend at 1, even for a namespace.
        if (IsNamed(*item, m_name) && (std::ranges::any_of(m_types, isIt) || variables.Has(*item))) return kIsIt;
        if (!m_searchesNamespaces && namespaces.Has(*item)) *descend = 0;
        return kIsNot;
    }

private:
    const std::string m_name;
    const std::vector<QXGuidType> m_types;
    const bool m_searchesNamespaces;
};

}  // namespace

IqxProjectItemSelector* NewComputingDeviceSelector(const std::string& name) {
    return NewComObject<ComputingDeviceSelector>(name);
}
IqxProjectItemSelector* NewItemNameSelector(const std::string& name, const std::vector<QXGuidType>& types,
                                            bool searchesNamespaces) {
    return NewComObject<ItemNameSelector>(name, types, searchesNamespaces);
}
