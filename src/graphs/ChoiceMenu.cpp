#include "graphs/ChoiceMenu.h"

#include <utility>

#include "editor/AppMenus.h"
#include "editor/ColorMenu.h"
#include "heapobjs/ObjWatcher.h"
#include "menus/MenuItems.h"
#include "mgcore/StringUtils.h"
#include "panel/CoordSystems.h"

ChoiceMenu::ChoiceMenu(int32_t menuID) {
    NewListMenu(&m_menu, nullptr, menuID);
}
ChoiceMenu::~ChoiceMenu() {
    DisposeMenu(m_menu);  // before those below it: it lets go of them
    for (const Pictures& pictures : m_pictures) DisposeMenu(pictures.menu);
}

void ChoiceMenu::Append(int32_t position, Action action, ItemState state) {
    if (position < 1) return;
    if (!state.enabled) MenuDisableItem(m_menu, position);
    if (state.checked) MenuCheckItem(m_menu, position, true);
    m_actions.resize(size_t(position));
    m_actions.back() = std::move(action);
}
void ChoiceMenu::Add(int32_t appItem, Action action, ItemState state) {
    Append(InsertAppMenuItem(0, m_menu, appItem), std::move(action), state);
}
void ChoiceMenu::AddText(const std::string& name, const std::string& tag, Action action, ItemState state) {
    const AsPStr itemName(name.empty() ? std::string(" ") : name), itemTag(tag);
    AppMenuItem item;
    item.name = itemName;
    item.tag = itemTag;
    Append(AddAppMenuItem(m_menu, item), std::move(action), state);
}
void ChoiceMenu::AddSeparator() {
    if (MenuCountItems(m_menu)) MenuInsertSeparator(m_menu, kLastMenuItem);
}
ChoiceMenu& ChoiceMenu::AddMenu(int32_t appItem, int32_t menuID, ItemState state) {
    ChoiceMenu& below = *m_menus.emplace_back(std::make_unique<ChoiceMenu>(menuID));
    const int32_t position = InsertAppMenuItem(0, m_menu, appItem);
    Append(position, nullptr, state);
    if (position) MenuSetItemSubMenu(m_menu, position, below.m_menu);
    return below;
}
void ChoiceMenu::AddPictures(int32_t appItem, BaseMenu* pictures, int32_t checked,
                             std::function<void(int32_t item)> action) {
    if (!pictures) return;
    m_pictures.push_back({pictures, std::move(action)});
    if (checked >= 1 && checked <= MenuCountItems(pictures)) MenuCheckItem(pictures, checked, true);
    const int32_t position = InsertAppMenuItem(0, m_menu, appItem);
    Append(position, nullptr, {});
    if (position) MenuSetItemSubMenu(m_menu, position, pictures);
}
void ChoiceMenu::AddColor(int32_t appItem, uint32_t color, std::function<void(uint32_t)> action) {
    const int32_t position = InsertAppMenuItem(0, m_menu, appItem);
    Append(position, nullptr, {});
    if (position) AddHMenu(MenuMgrGetMenu(kColorMenu), m_menu, position);
    m_color = color;
    m_colorAction = std::move(action);
}

bool ChoiceMenu::Choose(int32_t menuID, int32_t item) {
    if (menuID == MenuGetID(m_menu)) {
        if (item < 1 || item > int32_t(m_actions.size()) || !m_actions[size_t(item - 1)]) return false;
        m_actions[size_t(item - 1)]();
        return true;
    }
    for (const Pictures& pictures : m_pictures) {
        if (menuID != MenuGetID(pictures.menu)) continue;
        pictures.action(item);
        return true;
    }
    for (const auto& below : m_menus)
        if (below->Choose(menuID, item)) return true;
    return false;
}

namespace {

struct PickedColor {
    const std::function<void(uint32_t)>* action;
    bool isChosen = false;
};
int32_t TakeColor(uint32_t fore, uint32_t, uint32_t flags, void* context) {
    auto* const picked = static_cast<PickedColor*>(context);
    if (flags & kColorFinal && picked->isChosen) (*picked->action)(fore);
    return 0;
}

}  // namespace

bool ChoiceMenu::PopUp(BasicObject* object, Point where) {
    const ObjWatcher lives(object);
    // Only one of the menus has colors.
    const ChoiceMenu* colored = m_colorAction ? this : nullptr;
    for (const auto& below : m_menus)
        if (below->m_colorAction) colored = below.get();
    PickedColor picked = {colored ? &colored->m_colorAction : nullptr};
    if (colored) ColorMenuSetup(colored->m_color, colored->m_color, kPicksForeground, TakeColor, &picked);
    int32_t menuID = 0, item = 0;
    bool chosen;
    {
        const ObjCoordSystemScope port(object);
        chosen = MenuPopUp(m_menu, where, &menuID, &item);
    }
    picked.isChosen = lives && chosen && menuID == kColorMenu;
    if (colored) ColorMenuFinish(menuID, item);
    if (!lives || !chosen) return false;
    return picked.isChosen || Choose(menuID, item);
}
