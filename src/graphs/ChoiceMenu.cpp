/*
 * Builds a popup menu item by item, each with its action, and carries out the one that the user
 * picks. PopUp shows the menu, looks up the tag of the choice, lets programs refuse it, and then
 * runs the action. If programs are asked, this pass ends there: HeldMenuChoice keeps the choice,
 * and `again` brings it back as `made` to a second PopUp, which no longer shows the menu or asks.
 * Menu IDs alone tell the menus of the tree apart, and the first match wins, so each needs its
 * own.
 */
#include "graphs/ChoiceMenu.h"

#include <utility>

#include "controls/ColorMenu.h"
#include "events/Above.h"
#include "events/EventRecords.h"
#include "events/ProgramEvents.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/KeptObjects.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectQueries.h"
#include "menus/MenuItems.h"
#include "mgcore/StringUtils.h"
#include "mgcore/Strings.h"
#include "panel/PanelEvents.h"
#include "panelmenus/AppMenus.h"

ChoiceMenu::ChoiceMenu(int32_t menuID) {
    NewListMenu(&m_menu, nullptr, menuID);
}
ChoiceMenu::~ChoiceMenu() {
    DisposeMenu(m_menu);  // before the menus below, which it still refers to
    for (const Pictures& pictures : m_pictures) DisposeMenu(pictures.menu);
}

// Positions count from 1, so the action of position 3 is m_actions[2]. Items must come in rising
// order: resize fills the place of a separator with an empty action, but would drop later actions
// if a lower position came after them.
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
    // A Pascal string has one byte for its length, so a text can have 255 bytes at most.
    const auto cut = [](const std::string& text) { return text.substr(0, MBCutLength(text.data(), text.size(), 255)); };
    // The space that is added below keeps such a name an item: "-" becomes "- ", which can be
    // chosen.
    const bool isSeparator = name.empty() || name == "-";  // as menus take it
    const AsPStr itemName(isSeparator ? name + " " : cut(name)), itemTag(cut(tag));
    AppMenuItem item;
    item.name = itemName;
    item.tag = itemTag;
    Append(AddAppMenuItem(m_menu, item), std::move(action), state);
}
void ChoiceMenu::AddSeparator() {
    if (MenuCountItems(m_menu)) MenuInsertSeparator(m_menu, kLastMenuItem);
}
ChoiceMenu& ChoiceMenu::AddMenu(int32_t appItem, int32_t menuID, ItemState state) {
    // The vector holds pointers, so the reference that is handed out stays good when more menus
    // are added.
    ChoiceMenu& below = *m_menus.emplace_back(std::make_unique<ChoiceMenu>(menuID));
    const int32_t position = InsertAppMenuItem(0, m_menu, appItem);
    Append(position, nullptr, state);
    below.m_opener = position;
    if (position) MenuSetItemSubMenu(m_menu, position, below.m_menu);
    return below;
}
void ChoiceMenu::AddPictures(int32_t appItem, BaseMenu* pictures, int32_t checked,
                             std::function<void(int32_t item)> action) {
    if (!pictures) return;
    if (checked >= 1 && checked <= MenuCountItems(pictures)) MenuCheckItem(pictures, checked, true);
    const int32_t position = InsertAppMenuItem(0, m_menu, appItem);
    // Kept even if no item could be inserted, because the destructor disposes of the menus in this
    // list.
    m_pictures.push_back({pictures, position, std::move(action)});
    Append(position, nullptr, {});
    if (position) MenuSetItemSubMenu(m_menu, position, pictures);
}
// The one color goes in as both colors, and of those picked only the foreground comes back.
void ChoiceMenu::AddColor(int32_t appItem, uint32_t color, std::function<void(uint32_t)> action,
                          std::function<void(uint32_t)> preview) {
    const auto withFirst = [](std::function<void(uint32_t)> function) -> std::function<void(PickedColors)> {
        // An empty function must stay empty. A wrapper around it would count as a preview, and
        // calling it would throw.
        if (!function) return {};
        return [function = std::move(function)](PickedColors picked) { function(picked.fore); };
    };
    AddColors(appItem, {color, color}, withFirst(std::move(action)), withFirst(std::move(preview)));
    // Must follow AddColors, which sets it to true.
    m_hasTwoColors = false;
}
// There is one set of color fields for each menu, so a second call would replace the colors and
// functions of the first.
void ChoiceMenu::AddColors(int32_t appItem, PickedColors colors, std::function<void(PickedColors)> action,
                           std::function<void(PickedColors)> preview) {
    const int32_t position = InsertAppMenuItem(0, m_menu, appItem);
    Append(position, nullptr, {});
    m_colorOpener = position;
    m_hasTwoColors = true;
    if (position) AddHMenu(MenuMgrGetMenu(kColorMenu), m_menu, position);
    m_colors = colors;
    m_colorAction = std::move(action);
    m_colorPreview = std::move(preview);
}

// Searches this menu, then its pictures, then the menus below with all of theirs. False for an
// unknown menu, and for an item without an action, such as one that opens a menu. Picked colors
// don't come through here: PopUp passes them to m_colorAction.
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

// The event's number, the same as for the question before the menu opens.
constexpr uint32_t kPlotMenuSelectionEvent = 0x4000004E;

// Lies on the stack of PopUp and points to things there. The colors begin as the old ones, and
// wasShown tells PopUp that there is a preview to undo.
struct ColorPick {
    PickedColors colors;
    const std::function<void(PickedColors)>* preview;  // or null
    const ObjWatcher* lives;
    bool wasShown = false;
};
// A final color is only stored, for PopUp to act on after the menu has closed. Others go to the
// preview, as long as the object lives.
int32_t TakeColor(uint32_t fore, uint32_t back, uint32_t flags, void* context) {
    auto* const pick = static_cast<ColorPick*>(context);
    if (flags & kColorFinal) {
        pick->colors = {fore, back};
    } else if (pick->preview && *pick->lives) {
        pick->wasShown = true;
        (*pick->preview)({fore, back});
    }
    return 0;
}

// Holds copies of the choice and of `again`, since PopUp has returned and its menu may be gone
// when CarryOut runs. If the object has gone too, nothing happens.
class HeldMenuChoice final : public FilterEventData {
public:
    HeldMenuChoice(const BasicObject* object, const MenuChoice& choice, const MenuPrograms& programs)
        : m_object(object), m_choice(choice), m_again(programs.again) {}
    void CarryOut(EventD&) override {
        if (BasicObject* const object = m_object.Get()) m_again(object, m_choice);
    }

private:
    const KeptObject m_object;
    const MenuChoice m_choice;
    const std::function<void(BasicObject*, const MenuChoice&)> m_again;
};

}  // namespace

bool ChoiceMenu::FindTag(const MenuChoice& choice, std::string* tag) const {
    const auto take = [&](int32_t item) {
        uint8_t text[256] = {};
        MenuGetItemTag(m_menu, item, text);
        *tag = PStrToStdString(text);
        return true;
    };
    if (choice.menuID == MenuGetID(m_menu)) return take(choice.item);
    if (choice.menuID == kColorMenu && m_colorAction) return take(m_colorOpener);
    for (const Pictures& pictures : m_pictures)
        if (choice.menuID == MenuGetID(pictures.menu)) return take(pictures.opener);
    // An empty tag climbs one menu at a time: an item two menus down takes the tag of its opener,
    // or if that has none, of the opener above it.
    for (const auto& below : m_menus)
        if (below->FindTag(choice, tag)) return tag->empty() ? take(below->m_opener) : true;
    return false;
}

// Previews, actions and programs may remove the object, so `lives` is tested again after them,
// before the object is used.
bool ChoiceMenu::PopUp(BasicObject* object, Point where, const MenuChoice& made, const MenuPrograms& programs) {
    const ObjWatcher lives(object);
    // At most one of the menus has colors.
    const ChoiceMenu* colored = m_colorAction ? this : nullptr;
    for (const auto& below : m_menus)
        if (below->m_colorAction) colored = below.get();
    MenuChoice choice = made;
    if (!made) {
        const PickedColors old = colored ? colored->m_colors : PickedColors();
        const bool previews = colored && colored->m_colorPreview, two = colored && colored->m_hasTwoColors;
        ColorPick pick = {old, previews ? &colored->m_colorPreview : nullptr, &lives};
        if (colored)
            ColorMenuSetup(old.fore, old.back, two ? kPicksBoth : kPicksForeground | kNoColorHint, TakeColor, &pick);
        BaseMenu* const menu = m_colorAction && MenuCountItems(m_menu) == 1 ? MenuMgrGetMenu(kColorMenu) : m_menu;
        bool chosen;
        {
            // Ends with the block, so that previews and actions don't run in the object's
            // coordinate system.
            const ObjCoordSystemScope port(object);
            chosen = MenuPopUp(menu, where, &choice.menuID, &choice.item);
        }
        if (colored) ColorMenuFinish(choice.menuID, choice.item);
        choice.colors = pick.colors;
        // The old colors return even when new ones were chosen, so the action starts from the
        // state before the menu opened.
        if (lives && pick.wasShown) colored->m_colorPreview(old);  // else a program may have set others
        if (!lives || !chosen) return false;
    }
    std::string tag;
    if (programs.again) FindTag(choice, &tag);
    if (made && tag != made.tag) return false;  // a program has changed the graph, and the item is another one now
    choice.tag = tag;
    const uint32_t question = programs.isOfAnnotation ? kCursorMenuSelectionQuestion : kPlotMenuSelectionQuestion,
                   event = programs.isOfAnnotation ? kCursorMenuSelectionEvent : kPlotMenuSelectionEvent;
    // An item without a tag can't be named to programs, so they are neither asked nor told about
    // it.
    const bool hears = !tag.empty() && FPHeapHasEventHandling(object->heap);
    const EventSource source = hears ? EventsOfControl(GetShortcutMenuOwner(object)) : EventSource();
    const auto raise = [&](const auto& function) {
        // The conversion takes rectangles, so one without a size stands for the point.
        Rect r = {where.v, where.h, where.v, where.h};
        ObjLocalToGlobalRect(object, &r);
        const EventText text = {tag.data(), tag.size()};
        return function(text, PointForSource(source, {r.top, r.left}),
                        RefOfPanelObject(HeapGetVI(object->heap), object->uid));
    };
    if (hears && !made) {
        const auto hold = [&] { return std::make_unique<HeldMenuChoice>(object, choice, programs); };
        const bool isAsked = raise([&](const EventText& text, Point place, uint32_t ref) {
            return RaiseQuestion<PopUpSelectedD>(source, question, hold, 0u, text, text, place, ref);
        });
        // The choice is held now. Going on would carry it out without the answer, and a second
        // time after it.
        if (isAsked) return false;
    }
    const bool isColor = choice.menuID == kColorMenu && colored;
    if (isColor) colored->m_colorAction(choice.colors);
    if (!isColor && !Choose(choice.menuID, choice.item)) return false;
    // The event comes after the action, and only if the action ran and the object outlived it.
    if (!lives || !hears || !IsEventRegistered(source, event)) return bool(lives);
    raise([&](const EventText& text, Point place, uint32_t ref) {
        RaiseEvent<PopUpSelectedD>(source, event, 0u, text, text, place, ref);
        return true;
    });
    return bool(lives);
}
