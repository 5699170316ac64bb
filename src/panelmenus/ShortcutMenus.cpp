// What happens from the click to the chosen item:
//
//     the object builds the menu
//       "Shortcut Menu Activation?"    the panel first, then each control on the way to the object: they may change it.
//                                      The facade of a control made of VIs comes before the panel that the control is
//                                      on
//     the menu opens
//       an item of a program           "Shortcut Menu Selection (User)", and that is all
//       an item of the object          "Shortcut Menu Selection?", then kPopUpAction, "Shortcut Menu Selection (App)"
//
// Programs answer when they like. What is needed then is kept in a MenuClick, and looked up again.
#include "panelmenus/ShortcutMenus.h"

#include <algorithm>
#include <span>

#include "actions/Requests.h"
#include "actions/Tracking.h"
#include "events/Above.h"
#include "heapobjs/Above.h"
#include "heapobjs/Annex.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/KeptObjects.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/TrackedObject.h"
#include "menus/IconMenu.h"
#include "menus/MenuItems.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "panel/PanelEvents.h"
#include "panelmenus/Above.h"
#include "panelmenus/AppMenus.h"
#include "panelmenus/MenuFiles.h"
#include "panelmenus/RunTimeMenus.h"
#include "undo/Transactions.h"
#include "vi/VI.h"
#include "vi/VIState.h"
#include "windows/Windows.h"

static int32_t Mark(BaseMenu* menu, int32_t position, bool enabled, bool checked) {
    if (position && !enabled) MenuDisableItem(menu, position);
    if (position && checked) MenuCheckItem(menu, position, true);
    return position;
}
int32_t AddShortcutItem(ActionRecord& record, int32_t item, bool enabled, bool checked) {
    BaseMenu* const menu = record.popUp.menus[0];
    return Mark(menu, InsertAppMenuItem(record.popUp.section, menu, item), enabled, checked);
}
int32_t AddOwnShortcutItem(ActionRecord& record, const std::string& name, uint32_t item, bool enabled, bool checked) {
    const AsPStr text(name);
    AppMenuItem own;
    own.section = record.popUp.section;
    own.name = text;
    own.itemID = item;
    BaseMenu* const menu = record.popUp.menus[0];
    return Mark(menu, AddAppMenuItem(menu, own), enabled, checked);
}
void AddShortcutSeparator(ActionRecord& record) {
    if (MenuCountItems(record.popUp.menus[0])) MenuInsertSeparator(record.popUp.menus[0], kLastMenuItem);
}
ShortcutSubmenu::ShortcutSubmenu(ActionRecord& record, int32_t item, int32_t menuID, int32_t columns)
    : m_menu(record.popUp.menus[0]), m_around(m_menu) {
    const int32_t position = AddShortcutItem(record, item);
    m_menu = MakeObjHMenu(m_around, position, menuID, columns);
}
void AddShortcutPicture(ActionRecord& record, int32_t image, const std::string& name, uint32_t item, bool checked) {
    BaseMenu* const menu = record.popUp.menus[0];
    BaseMenuItem* made = nullptr;
    if (!menu || NewIconMenuItem(&made, AsPStr(name), item, image)) return;
    made->SetChecked(checked);
    MenuInsertItem(menu, made, kLastMenuItem);
}

// Items that builders of an application can leave out, in the order in which they are deleted.
static constexpr const char* kCustomizedTags[] = {"APP_SC_PROPERTIES",
                                                  "APP_SC_CUSTOMIZE",
                                                  "APP_SC_EXPORT",
                                                  "APP_SC_DATA_OPERATIONS",
                                                  "APP_SC_MAKE_TYPEDEF",
                                                  "APP_SC_DESCRIPTION_AND_TIP",
                                                  "APP_SC_REPLACE",
                                                  "APP_SC_CREATE",
                                                  "APP_SC_CHANGE_TO_INDICATOR",
                                                  "APP_SC_CHANGE_TO_CONTROL",
                                                  "APP_SC_CHANGE_TO_CONSTANT",
                                                  "APP_SC_FIND_TERMINAL",
                                                  "APP_SC_FIND_INDICATOR",
                                                  "APP_SC_FIND_CONTROL",
                                                  "APP_SC_ADAPT_TO_SOURCE"};
static void DeleteCustomizedItems(BaseMenu* menu) {
    for (const char* const tag : kCustomizedTags) {
        BaseMenu* owner = menu;
        const bool isDeep = tag != kCustomizedTags[0];
        if (const int32_t position = MenuFindItemByTag(menu, AsPStr(tag), isDeep, &owner))
            MenuDeleteItem(owner, position);
    }
}

namespace {

struct ChosenItem {
    std::string tag, path;
    int32_t menuID = 0, itemID = 0;  // itemID 0: the item is a program's own
    int32_t section = 0;
};

struct MenuClick {
    MenuClick(ObjectHeap* heap, DoitStep way, const ActionRecord& record)
        : panel(heap), path(way), where(record.event.input.where), level(record.popUp.level) {
        count++;
    }
    ~MenuClick() {
        DisposeMenu(menu);
        for (BaseMenu* const one : submenus) DisposeMenu(one);
        if (!--count) ResetAllMenuBounds();
    }
    MenuClick(const MenuClick&) = delete;
    MenuClick& operator=(const MenuClick&) = delete;

    const KeptHeap panel;
    const KeptPath path;
    const Point where;  // in the window's coordinates
    const int32_t level;
    EventSource clicked;              // the control or the panel
    EventSource target;               // the control or panel that gets the events
    std::vector<EventSource> ask;     // sources whose programs must be asked, the next one last
    std::vector<EventSource> around;  // controls made of VIs whose facades contain the target, the innermost first
    BaseMenu* menu = nullptr;
    std::vector<BaseMenu*> submenus;  // submenus of the control's own menu
    static inline int32_t count = 0;  // clicks that aren't finished
};
using MenuClickPtr = std::shared_ptr<MenuClick>;

// Whether the source still exists. The panel may have been closed, and then its address means nothing.
bool IsThere(const EventSource& source) {
    return IsValidObjHeap(source.heap) && (!source.uid || HeapUIDToObj(source.heap, source.uid));
}
uint32_t RefOf(const EventSource& source) {
    VirtualInstrument* const vi = IsThere(source) ? HeapGetVI(source.heap) : nullptr;
    return vi ? RefOfPanelObject(vi, source.uid ? TypeDefOfControl(source.heap, source.uid) : 0) : 0;
}
// The reference for an event. The object that was clicked may lie within the control that gets the event.
uint32_t ClickedRef(const MenuClick& click, const EventSource& source) {
    return RefOf(source == click.target ? click.clicked : source);
}

// A reference to the menu that is valid until the program has answered. If it can't be made, the program can only
// forbid the menu.
class AskedMenu {
public:
    AskedMenu(const MenuClick& click, const EventSource& source) {
        BasicObject* const object = source.uid ? HeapUIDToObj(source.heap, source.uid) : nullptr;
        if (NewPopUpMenuRef(click.menu, 0, source.heap, object, &ref)) ref = 0;
    }
    ~AskedMenu() {
        if (ref) MenuRefRelease(ref);
    }
    AskedMenu(const AskedMenu&) = delete;
    AskedMenu& operator=(const AskedMenu&) = delete;
    uint32_t ref = 0;
};

bool OpenWhenAllowed(const MenuClickPtr& click);

class HeldMenu final : public FilterEventData {
public:
    HeldMenu(MenuClickPtr click, std::shared_ptr<AskedMenu> ref) : m_click(std::move(click)), m_ref(std::move(ref)) {}
    void CarryOut(EventD&) override {
        m_ref.reset();
        OpenWhenAllowed(m_click);
    }

private:
    const MenuClickPtr m_click;
    std::shared_ptr<AskedMenu> m_ref;
};

void DoChosen(const MenuClick& click, const ChosenItem& chosen);
void TellOfOwnItem(const MenuClick& click, const ChosenItem& chosen);

class HeldChoice final : public FilterEventData {
public:
    HeldChoice(MenuClickPtr click, ChosenItem chosen) : m_click(std::move(click)), m_chosen(std::move(chosen)) {}
    void CarryOut(EventD&) override {
        m_chosen.itemID ? DoChosen(*m_click, m_chosen) : TellOfOwnItem(*m_click, m_chosen);
    }

private:
    const MenuClickPtr m_click;
    const ChosenItem m_chosen;
};

EventText TextOf(const std::string& text) {
    return {text.data(), text.size()};
}
void TellOfChoice(const MenuClick& click, const EventSource& source, const ChosenItem& chosen, uint32_t type) {
    if (IsThere(source) && FPHeapHasEventHandling(source.heap) && IsEventRegistered(source, type))
        RaiseEvent<PopUpSelectedD>(source, type, 0u, TextOf(chosen.tag), TextOf(chosen.path),
                                   PointForSource(source, click.where), ClickedRef(click, source));
}

// Lets the object act on the choice, within the event context that leads to the object.
void DoChosenAt(DoitStep path, const MenuClick& click, const ChosenItem& chosen) {
    constexpr uint32_t kEditsText = 0x1;
    ObjectHeap* const heap = click.panel.Get();
    ActionRecord record;
    record.heap = heap;
    record.where = record.event.input.where = click.where;
    record.popUp = {{}, click.level == 1 ? 3 : 2, -chosen.section, kItemChosen, chosen.menuID, chosen.itemID, nullptr};
    const ObjWatcher root(HeapExtension(heap)->root);
    // What an item changes in a table, a cluster or an array goes into the value that the program has written last.
    if (!ShowNewestValue(ClickedObject(path))) return;
    uint32_t reply = HeapDoitEx(heap, path, kPopUpAction, record);
    if (!root) return;
    DlgDispatchEvent(heap, path, reply, &record, kPopUpAction);
    if (!root) return;
    if (reply & kEditsText) {
        reply = HeapDoit(heap, path, kEventAction, record);
        if (root) DlgDispatchEvent(heap, path, reply, &record, kEventAction);
    } else if (VirtualInstrument* const vi = HeapGetVI(heap)) {
        EndTransaction(vi);
    }
}
void DoChosen(const MenuClick& click, const ChosenItem& chosen) {
    if (click.panel.Get() && RemoteItemChosen(click.panel.Get(), chosen.itemID)) return;
    NewDoEventContext context;
    if (!click.panel.Get() || !click.path.Restore(context.First())) return;
    DoChosenAt(context.First(), click, chosen);
    if (!chosen.tag.empty()) TellOfChoice(click, click.target, chosen, kAppShortcutMenuSelectionEvent);
}
// Sends events for an item that a program has put into the menu. Controls around the facade get it as an item of their
// own.
void TellOfOwnItem(const MenuClick& click, const ChosenItem& chosen) {
    TellOfChoice(click, click.target, chosen, kUserShortcutMenuSelectionEvent);
    for (const EventSource& control : click.around)
        TellOfChoice(click, control, chosen, kAppShortcutMenuSelectionEvent);
}
// False: no program has to be asked.
bool AskAboutChoice(const MenuClickPtr& click, const EventSource& source, const ChosenItem& chosen) {
    if (chosen.tag.empty() || !IsThere(source) || !FPHeapHasEventHandling(source.heap)) return false;
    const auto hold = [&] { return std::make_unique<HeldChoice>(click, chosen); };
    return RaiseQuestion<PopUpSelectedD>(source, kShortcutMenuSelectionQuestion, hold, 0u, TextOf(chosen.tag),
                                         TextOf(chosen.path), PointForSource(source, click->where),
                                         ClickedRef(*click, source));
}

// Finds an item in a menu or below it. Collects the tags on the way, and the section that the item is in.
bool Describe(const BaseMenu* menu, const BaseMenu* owner, const BaseMenuItem* item, ChosenItem* out) {
    const auto add = [out](const BaseMenuItem* one) {
        const std::string tag = one->GetTag() ? PStrToStdString(one->GetTag()) : std::string();
        out->path = out->path.empty() ? tag : tag + ':' + out->path;
        if (!out->section) out->section = int32_t(one->GetCommand());
    };
    if (menu == owner) return add(item), true;
    for (int32_t i = 1; i <= MenuCountItems(menu); i++) {
        const BaseMenuItem* const above = MenuGetItem(menu, i);
        if (!above || !above->GetSubMenu() || !Describe(above->GetSubMenu(), owner, item, out)) continue;
        return add(above), true;
    }
    return false;
}
// Opens the menu. False: nothing was chosen.
bool LetChoose(const MenuClick& click, ChosenItem* chosen) {
    int32_t position = 0;
    {
        const WSetupScope port(HeapGetWindow(click.panel.Get()));
        if (!MenuPopUp(click.menu, click.where, &chosen->menuID, &position)) return false;
    }
    const bool isAtTop = chosen->menuID == MenuGetID(click.menu);
    const BaseMenu* owner = isAtTop ? click.menu : MenuFindSubMenuByID(click.menu, chosen->menuID, true);
    // Colours aren't items: the item above them counts as chosen.
    if (owner && MenuGetItemMenuID(owner) == kColorMenu) {
        chosen->itemID = position;
        const BaseMenu* const colors = std::exchange(owner, MenuGetParentMenu(owner));
        if (!MenuFindSubMenuItemPos(owner, colors, &position)) return false;
    }
    const BaseMenuItem* const item = owner ? MenuGetItem(owner, position) : nullptr;
    if (!item || !Describe(click.menu, owner, item, chosen)) return false;
    if (item->GetTag()) chosen->tag = PStrToStdString(item->GetTag());
    if (!chosen->itemID && item->GetMenuID() != kProgramItems) chosen->itemID = int32_t(item->GetItemID());
    return true;
}

bool OpenMenu(const MenuClickPtr& click) {
    if (!click->panel.Get() || !HeapGetWindow(click->panel.Get())) return false;
    if (!click->level && GetSetting("customizeFPPopupMenus")) DeleteCustomizedItems(click->menu);
    if (!MenuCountItems(click->menu)) return false;
    ChosenItem chosen;
    if (!LetChoose(*click, &chosen)) {
        if (click->target.uid && IsThere(click->target) && FPHeapHasEventHandling(click->target.heap))
            RaiseEvent<PlainEventD>(click->target, kControlNotification3);
        return false;
    }
    FinishKeyFocusEdit(click->panel.Get());  // while a program was asked, the user has gone on typing
    if (!click->panel.Get()) return true;
    if (chosen.itemID) {
        if (!AskAboutChoice(click, click->target, chosen)) DoChosen(*click, chosen);
    } else if (click->around.empty() || !AskAboutChoice(click, click->around[0], chosen)) {
        TellOfOwnItem(*click, chosen);
    }
    return true;
}

bool OpenWhenAllowed(const MenuClickPtr& click) {
    while (!click->ask.empty()) {
        const EventSource source = click->ask.back();
        click->ask.pop_back();
        if (!IsThere(source) || !IsEventRegistered(source, kShortcutMenuActivationQuestion)) continue;
        const auto ref = std::make_shared<AskedMenu>(*click, source);
        const auto hold = [&] { return std::make_unique<HeldMenu>(click, ref); };
        if (RaiseQuestion<PopUpActivationD>(source, kShortcutMenuActivationQuestion, hold, ref->ref,
                                            PointForSource(source, click->where), RefOf(click->clicked)))
            return false;
    }
    return OpenMenu(click);
}

}  // namespace

// A control can have a menu of its own. Its items have tags: those of items that the control offers, or others for its
// program.

static bool LoadOwnMenu(const BasicObject* control, ProgramMenu* items) {
    const Annex* const annex = control && control->IsKindOf(kDDOClass) ? FindAnnex(control) : nullptr;
    const VirtualInstrument* const vi = control ? HeapGetVI(control->heap) : nullptr;
    if (!annex || !vi) return false;
    if (const PathRef file = annex->MenuFile(); file.IsAPath()) return !LoadRTMenuData(file, items) && !items->empty();
    const int32_t count = annex->rtPopupString && annex->rtPopupVersion ? (*annex->rtPopupString)->cnt : 0;
    std::string bytes;
    for (int32_t i = 0; i < count; i++) bytes += PStrToStdString(CPStrIndex(annex->rtPopupString, i));
    return !bytes.empty() && !UnflattenRTMenuData(bytes, uint32_t(annex->rtPopupVersion), items) && !items->empty();
}
// Whether the menu begins with an item for the whole menu, as in files. That item isn't shown.
static bool BeginsWithWhole(const ProgramMenu& items) {
    return items[0].tag.empty() && std::all_of(items.begin() + 1, items.end(), [&](const ProgramMenuItem& item) {
               return item.level > items[0].level;
           });
}
static void UseOwnMenu(const ProgramMenu& items, MenuClick& click) {
    BaseMenu* own = nullptr;
    if (NewListMenu(&own, nullptr, MenuGetID(click.menu))) return;
    std::vector<BaseMenu*> open = {own};  // the index is the level
    const size_t first = BeginsWithWhole(items);
    const uint32_t top = items[0].level + uint32_t(first);
    for (const ProgramMenuItem& wanted : std::span(items).subspan(first)) {
        const size_t level = std::min(size_t(wanted.level > top ? wanted.level - top : 0), open.size());
        if (level == open.size()) {
            BaseMenu* submenu = nullptr;
            if (NewListMenu(&submenu, nullptr, MenuGetID(own) + int32_t(click.submenus.size()) + 1)) break;
            click.submenus.push_back(submenu);
            MenuSetItemSubMenu(open.back(), MenuCountItems(open.back()), submenu);
            open.push_back(submenu);
        }
        open.resize(level + 1);
        BaseMenu* offeredIn = nullptr;
        const int32_t offered = MenuFindItemByTag(click.menu, AsPStr(wanted.tag), true, &offeredIn);
        BaseMenuItem* item = offered ? MenuGetItem(offeredIn, offered)->Clone() : nullptr;
        if (!item && NewListMenuItem(&item, AsPStr(wanted.name), 0, AsPStr(wanted.tag))) break;
        if (!offered) {
            item->SetMenuID(kProgramItems);
            item->SetEnabled(wanted.flags & kItemEnabled);
            item->SetChecked(wanted.flags & kItemChecked);
        }
        MenuInsertItem(open.back(), item, kLastMenuItem);
    }
    DisposeMenu(std::exchange(click.menu, own));
}
// Whether the builder of a program has turned off the items that controls offer by themselves.
static bool OffersNothing(const ObjectHeap* heap, const BasicObject* control) {
    constexpr uint32_t kNoMenuOfItsOwn = 0x1;
    const VirtualInstrument* const vi = HeapGetVI(heap);
    const Annex* const annex = control && control->IsKindOf(kDDOClass) ? FindAnnex(control) : nullptr;
    return (vi && vi->windowFlags & kNoShortcutMenus) || (annex && annex->objFlags & kNoMenuOfItsOwn);
}

static void AddRemoteMenu(ObjectHeap* heap, MenuClick& click) {
    int32_t item = 0;
    const BaseMenu* const offered = RemoteMenuOf(heap, &item);
    BaseMenu* const its =
        offered ? CloneMenu(offered, MenuGetID(click.menu) + int32_t(click.submenus.size()) + 1) : nullptr;
    if (!its) return;
    click.submenus.push_back(its);
    if (MenuCountItems(click.menu)) MenuInsertSeparator(click.menu, kLastMenuItem);
    if (const int32_t position = InsertAppMenuItem(0, click.menu, item)) MenuSetItemSubMenu(click.menu, position, its);
}

static bool IsFacade(const EventSource& source) {
    const BasicObject* const host = source.uid ? nullptr : HeapGetHost(source.heap);
    return host && ObjClassId(host) == kDIderedaClass;
}
// Lists the sources whose programs must be asked, the first one last.
static std::vector<EventSource> WhomToAsk(ObjectHeap* heap, DoitStep path, Point where) {
    std::vector<EventSource> way = EventSourcesOnPath(path, where), all;
    if (FPHeapHasEventHandling(heap)) way.insert(way.begin(), EventsOfPanel(heap));
    for (auto outer = way.begin(); outer != way.end();) {
        const auto inner = std::find_if(outer + 1, way.end(), IsFacade);
        all.insert(all.end(), std::make_reverse_iterator(inner), std::make_reverse_iterator(outer));
        outer = inner;
    }
    return all;
}

bool ShowShortcutMenu(ObjectHeap* heap, DoitStep path, ActionRecord& record) {
    const auto click = std::make_shared<MenuClick>(heap, path, record);
    DoitStep last = path;
    while (last.Peek() && last.Peek()->kind) last = last.Peek();
    if (!last->object || NewListMenu(&click->menu, nullptr, kObjectMenu)) return false;
    const int32_t phase = HeapTakesAllInput(heap) ? kBuildMenu : kBuildMenuForRunning;
    record.popUp = {{click->menu, click->menu}, click->level, 0, phase, -1, 0, record.popUp.object};
    const ObjWatcher object(last->object);
    last->object->GlobalToLocal(&record.where);  // the offer of some objects depends on the place
    oInternalPopUp(last->object, record);
    if (!object) return false;  // objects may run programs while they fill the menu
    OfferItemsOfArrays(path, record);
    MenuCleanUpSeparators(click->menu, false);

    ObjectHeap* innermost = nullptr;
    BasicObject* control = nullptr;
    DoitRecFindHeapAndObject(heap, path, &innermost, &control);
    BasicObject* const owner = control ? GetShortcutMenuOwner(control) : nullptr;
    ProgramMenu own;
    if (LoadOwnMenu(owner, &own)) UseOwnMenu(own, *click);
    click->clicked = control ? EventsOfControl(control) : EventsOfPanel(innermost);
    click->target = owner ? EventsOfControl(owner) : click->clicked;
    const BasicObject* outermost = nullptr;
    for (const BasicObject* host = HeapGetHost(innermost); host; host = HeapGetHost(host->heap)) {
        if (ObjClassId(host) != kDIderedaClass) continue;
        click->around.push_back(EventsOfControl(host));
        outermost = host;
    }
    if (outermost ? OffersNothing(outermost->heap, outermost) : OffersNothing(innermost, owner))
        MenuDeleteAllItems(click->menu);
    AddRemoteMenu(heap, *click);
    const bool isPartOfGroup = control && ObjClassId(control) == kGrouperClass;
    if (!isPartOfGroup) click->ask = WhomToAsk(heap, path, click->where);
    return OpenWhenAllowed(click);
}
