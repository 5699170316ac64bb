/*
 * Asks provider wizards what they can make below a project item, and keeps each answer as a shared
 * record that can later have its wizard make the item. ListCreatableItemTypes first gathers the
 * offers in a flat list, where a parent is only a type GUID, and links them into a tree
 * afterwards, so a child may be offered before its parent. Calls into providers may remove the
 * item while this runs. The code therefore holds the item's life pointer, whose target is null
 * once the item is gone, and reads it again after such calls.
 */
#include "project/ItemTypeRecord.h"

#include <map>

#include "project/ComObject.h"
#include "project/Project.h"
#include "project/ProjectModel.h"
#include "project/ProjectTexts.h"
#include "project/Providers.h"
#include "wuq_shared/osdep/WideStr.h"

ProjectItemType::ProjectItemType(CProjectItem& parentItem, IpzCreateNewWizard* creator, const NewItemEntry& entry)
    : m_parentItem(parentItem.GetLife()),
      m_creator(InterfaceRef<IpzCreateNewWizard>::Share(creator)),
      m_type(entry.type),
      m_name(Utf8FromWide(entry.name)),
      m_icon(static_cast<int32_t>(entry.icon)),
      m_flag(entry.flag) {
    // CreateNew hands this identifier to the wizard later, so it is fixed here and not read from
    // the item again.
    parentItem.GetIdentity(&m_target);
}

// The link down is strong and the link up is weak. Two strong links would keep both records alive
// forever.
void ProjectItemType::AddChild(const Ref& parent, const Ref& child) {
    parent->m_children.push_back(child);
    child->m_parent = parent;
}

HResult ProjectItemType::CreateNew(CProjectItem** out) const {
    *out = nullptr;
    // A wizard can offer types without having this newer interface; such a type is listed, but
    // making it fails.
    const InterfaceRef<IpzCreateNewWizard5> wizard(
        QueryFor<IpzCreateNewWizard5>(m_creator.Get(), kIpzCreateNewWizard5Id));
    if (!wizard || !*m_parentItem) return kHResultFail;
    uint64_t kind = 0, prepared = 0;
    // What the wizard returns in prepared goes into CreateItem for the same target and type, so
    // the two calls belong together in this order. Only negative results are failures.
    const HResult ready = wizard->PrepareItem(&m_target, m_type, &kind, &prepared);
    if (ready < 0) return ready;
    ItemIdentifier made;
    const HResult result = wizard->CreateItem(&m_target, m_type, prepared, &made);
    const CProjectItem* const parent = *m_parentItem;  // null when the wizard has removed the item
    if (result >= 0 && parent) *out = parent->GetProject()->FindItemByGUID(made.id);
    return result;
}
HResult ProjectItemType::GetCreatorPage(IUnknown** out) const {
    *out = nullptr;
    const InterfaceRef<IpzCreateNewWizard3> wizard(
        QueryFor<IpzCreateNewWizard3>(m_creator.Get(), kIpzCreateNewWizard3Id));
    return wizard ? wizard->GetProvider(out) : kHResultFail;
}

// Asking the providers.

std::vector<QXGuidType> ListNewItemCategories(CProjectItem& item, NewItemLists lists) {
    std::vector<QXGuidType> all;
    IpzItemUI3* const face = item.GetItemUI();
    const auto add = [&all](const GuidArray& some) { all.insert(all.end(), some.begin(), some.end()); };
    // Menu categories come before those of the dialog. With kBoth, a category that stands in both
    // lists appears twice in the result.
    const InterfaceRef<IqxProjectItemNewMenu> menu(
        lists == NewItemLists::kDialog ? nullptr : QueryFor<IqxProjectItemNewMenu>(face, kIqxProjectItemNewMenuId));
    if (GuidArray some; menu && menu->GetMenuCategories(&some.guids, &some.count) >= 0) add(some);
    const InterfaceRef<IqxProjectItemNewDialog> dialog(
        lists == NewItemLists::kMenu ? nullptr : QueryFor<IqxProjectItemNewDialog>(face, kIqxProjectItemNewDialogId));
    if (GuidArray some; dialog && dialog->GetDialogCategories(&some.guids, &some.count) >= 0) add(some);
    return all;
}

namespace {

struct Offer {
    ProjectItemType::Ref type;
    QXGuidType parent;
};

// Takes over the array and the names in it. Each name can be freed at once because the record has
// made its own UTF-8 text from it. When the wizard fails or gives no array, nothing is freed.
void TakeOffers(CProjectItem& item, IpzCreateNewWizard& wizard, const QXGuidType& category,
                std::vector<Offer>* offers) {
    uint32_t count = 0;
    NewItemEntry* entries = nullptr;
    if (wizard.GetEntries(category, &count, &entries) < 0 || !entries) return;
    for (uint32_t i = 0; i < count; i++) {
        offers->push_back({std::make_shared<ProjectItemType>(item, &wizard, entries[i]), entries[i].parent});
        WideStrFree(entries[i].name);
    }
    ZDFree(entries);
}

}  // namespace

MgErr ListCreatableItemTypes(CProjectItem& item, const QXGuidType& provider, NewItemLists lists,
                             std::vector<ProjectItemType::Ref>* out) {
    const std::shared_ptr<CProjectItem*> life = item.GetLife();
    IpzOrvel4* const framework = item.GetOrvel();
    if (!item.GetItemUI() || !framework) return kErrBadArg;
    // The item hands out this pointer and may disappear during the loops, so they hold a reference
    // of their own.
    const auto keeps = InterfaceRef<IpzOrvel4>::Share(framework);
    std::vector<Offer> offers;
    for (const QXGuidType& category : ListNewItemCategories(item, lists)) {
        GuidArray providers;
        if (framework->GetProvidersForCategory(&category, 1, &providers.guids, &providers.count) < 0) continue;
        for (const QXGuidType& id : providers) {
            if (!QXGuidEqual(provider, *QXGuidNull()) && !QXGuidEqual(provider, id)) continue;
            const ItemIdentifier record(id, category);
            InterfaceRef<IUnknown> object;
            // From here on item may be a dangling reference, so each later use of it stands behind
            // a check of *life.
            if (framework->BindToItem(&record, object.Var()) < 0 || !*life) continue;
            const InterfaceRef<IpzCreateNewWizard> wizard(
                QueryFor<IpzCreateNewWizard>(object.Get(), kIpzCreateNewWizardId));
            const InterfaceRef<IqxProjectCreateNew> listener(
                QueryFor<IqxProjectCreateNew>(object.Get(), kIqxProjectCreateNewId));
            IqxProjectItem* wrapper = nullptr;
            // The listener learns the parent before the wizard is asked for its entries, since
            // both interfaces belong to the same object and the offers may depend on it.
            if (listener && !CProjectItem::GetWrapper(&item, &wrapper)) {
                listener->SetParentItem(wrapper);
                wrapper->Release();
            }
            if (wizard && *life) TakeOffers(item, *wizard.Get(), category, &offers);
            if (!*life) return kErrBadArg;
        }
    }
    // Builds the tree: each type stands below the first offer of the type that it names as its parent, and is left out
    // when nobody offers that.
    std::map<QXGuidType, ProjectItemType::Ref, LessGuid> byType;
    // emplace keeps an entry that is already there, which is what makes the first offer of a type
    // the parent.
    for (const Offer& offer : offers) byType.emplace(offer.type->GetTypeGUID(), offer.type);
    for (const Offer& offer : offers) {
        if (QXGuidEqual(offer.parent, *QXGuidNull())) {
            out->push_back(offer.type);
            continue;
        }
        const auto parent = byType.find(offer.parent);
        // An unknown parent starts as a circle, so one flag covers both reasons for leaving a type
        // out. Otherwise the loop climbs from the parent to the top. If A names B and B names A, A
        // goes below B; for B the climb from A then reaches B, and B isn't linked. Neither hangs
        // from *out, so both vanish on return.
        bool isCircle = parent == byType.end();
        for (ProjectItemType::Ref above = isCircle ? nullptr : parent->second; above && !isCircle;
             above = above->GetParent())
            isCircle = above == offer.type;
        if (!isCircle) ProjectItemType::AddChild(parent->second, offer.type);
    }
    return kErrNone;
}
