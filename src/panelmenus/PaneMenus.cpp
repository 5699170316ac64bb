// The shortcut menus of panes and of the splitters between them. A splitter also offers the items of the panes beside
// it.
#include <iterator>
#include <string>

#include "QXManager/Above.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/PanelState.h"
#include "mgcore/ResourceManager.h"
#include "panelmenus/AppMenus.h"
#include "panelmenus/ShortcutMenus.h"
#include "panes/Above.h"
#include "panes/Pane.h"
#include "panes/PaneObjects.h"
#include "panes/PaneScaling.h"
#include "panes/PaneSizing.h"
#include "panes/Splitter.h"
#include "qxrt/Strings.h"
#include "qxrt/Windows.h"
#include "undo/Above.h"

namespace {

// Offers and carries out the settings of panes and splitters. PanePopUp and SplitterPopUp serve
// two passes: while a menu is built, Offer adds the items; later, Choose turns the chosen number
// into a change, through the same tables that Offer used. Both passes count up the record's
// section, so objects must be visited in the same order each time. New items go to the record's
// first menu, which is exchanged for a submenu while that one is filled. A splitter handles its
// own items first and then passes the record on to the panes beside it.
enum Item : int32_t {
    kLabelItem = 3,
    kVisibleItemsItem = 191,

    kUprightBarItem = 165,  // items of panes, up to kScalesAllItem
    kLevelBarItem = 166,
    kPaneSizingItem = 1174,
    kNotScaledItem = 687,
    kScalesAllItem = 1164,

    kSplitterSizingItem = 1163,
    kFirstKeepsSizeItem = 1154,  // the next two numbers are for the others in kSizings
    kSplitterStyleItem = 1175,
    kLockedItem = 1162,
    kRemoveItem = 1177,
    kJoinItem = 1178,
    kFirstPaneItem = 1170,
};
// Submenus are made with these as source numbers. Both scroll bar menus hold the same items, so
// only the source number tells which bar a choice is for.
constexpr int32_t kSplitterSizingMenu = 225, kFirstPaneMenu = 226, kPaneSizingMenu = 234, kSplitterStyleMenu = 236,
                  kLevelBarMenu = 242, kUprightBarMenu = 243;
constexpr int32_t kBarModes[] = {461, 462, 550};  // the index is a PaneScrollbarMode
// The index is the style that GetSplitterStyle returns and SetSplitterStyle takes, so the order
// matters.
constexpr int32_t kStyles[] = {84, 85, 314, 1591};
constexpr uint32_t kSizings[] = {Splitter::kFirstKeepsSize, Splitter::kSecondKeepsSize, Splitter::kBothScale};
// Each row is a pair of items that exclude each other: 1166 sets kKeepsTop and clears
// kKeepsBottom, 1167 does the reverse.
constexpr struct {
    int32_t first, last;
    uint32_t keepsFirst, keepsLast;
} kAxes[] = {{1166, 1167, Pane::kKeepsTop, Pane::kKeepsBottom}, {1168, 1169, Pane::kKeepsLeft, Pane::kKeepsRight}};

template <size_t count>
int32_t IndexOf(const int32_t (&items)[count], int32_t item) {  // -1: the item isn't in the list
    for (size_t i = 0; i < count; i++)
        if (items[i] == item) return int32_t(i);
    return -1;
}

// Adds an item with the text of another one: text for the left of an upright bar serves for the top of a level one.
int32_t AddWithTextOf(ActionRecord& record, int32_t other, int32_t item, bool checked = false) {
    uint8_t text[256];
    GetAppMenuItemName(other, text);
    BaseMenu* const menu = record.popUp.menus[0];
    // The item gets its own number, not that of the text, so Choose needn't know which wording was
    // shown.
    const int32_t position = InsertAppMenuItem(record.popUp.section, menu, text, uint64_t(item));
    if (position && checked) MenuCheckItem(menu, position, true);
    return position;
}

}  // namespace

static void OfferLabel(const Part* owner, ActionRecord& record) {
    // The submenu is open until this object goes out of scope, so the label's item lands in it and
    // later items don't.
    const ShortcutSubmenu parts(record, kVisibleItemsItem, kVisibleItemsMenu);
    AddShortcutItem(record, kLabelItem, FindPart(owner, kLabelPart), !PartIsHidden(owner, kLabelPart));
}
static uint32_t ToggleLabel(Part* owner) {
    // The part's present state is passed as the wish to show it: a hidden label appears, a visible
    // one goes.
    if (ShowHidePart(owner, kLabelPart, PartIsHidden(owner, kLabelPart))) SetHeapDocMod(owner->heap, kPartRestyled);
    return kReplyLookChanged;
}

// Panes.

static void Offer(const Pane* pane, ActionRecord& record) {
    OfferLabel(pane, record);
    AddShortcutSeparator(record);
    // A reference, because the scopes below exchange the record's menu itself; a copy of the
    // pointer wouldn't redirect the items.
    BaseMenu*& menu = record.popUp.menus[0];
    for (const bool vertical : {false, true}) {
        const int32_t item = vertical ? kUprightBarItem : kLevelBarItem;
        const int32_t position = AddShortcutItem(record, item, pane->Bar(vertical));
        // Lasts for one round of the loop, so the next bar's item goes to the outer menu again.
        const PanelStateScope modes(menu, MakeObjHMenu(menu, position, vertical ? kUprightBarMenu : kLevelBarMenu));
        const int32_t now = GetPaneScrollbarMode(pane, vertical);
        for (int32_t mode = 0; mode < int32_t(std::size(kBarModes)); mode++)
            AddShortcutItem(record, kBarModes[mode], true, mode == now);
    }
    const ShortcutSubmenu sizing(record, kPaneSizingItem, kPaneSizingMenu);
    AddShortcutItem(record, kScalesAllItem, true, pane->paneFlags & Pane::kScalesObjects);
    AddShortcutItem(record, kNotScaledItem, true, pane->paneFlags & Pane::kNotScaledWithPanel);
    for (const auto& axis : kAxes) {
        AddShortcutSeparator(record);
        AddShortcutItem(record, axis.first, true, pane->paneFlags & axis.keepsFirst);
        // Tests the first flag, not its own, so that one item of the pair is checked even if
        // neither flag is set.
        AddShortcutItem(record, axis.last, true, !(pane->paneFlags & axis.keepsFirst));
    }
}
// Texts for a question: either a single object follows the pane's size, or all objects do.
static std::string ScalingText(int32_t index) {
    constexpr int32_t kTexts = 19010;
    return GetAppIndString(kTexts, index);
}
// The first three are indexes of texts and also the numbers of the answers, so the buttons must be
// passed in this order.
static constexpr int32_t kScaleAll = 1, kScaleOne = 2, kLeave = 3, kOneFollows = 5, kAllFollow = 6;

void ChooseGrowObject(Pane* pane, BasicObject* object) {
    const BasicObject* const now = GetPaneGrowObject(pane);
    // Choosing the object that already follows the pane's size, or the subpanel in its group,
    // switches that off.
    if (object == now || object == SubPanelInGroup(now)) object = nullptr;
    if (object && pane->paneFlags & Pane::kScalesObjects) {
        // The pane or the object may be disposed of while the question is open.
        const ObjWatcher self(pane), lives(object);
        const int32_t answer =
            AskUser(ScalingText(kAllFollow), {ScalingText(kScaleAll), ScalingText(kScaleOne), ScalingText(kLeave)}, 1);
        // With kScaleAll nothing is left to do, as the pane scales all its objects already.
        if (answer != kScaleOne || !self || !lives) return;
        pane->paneFlags &= ~uint32_t{Pane::kScalesObjects};
    }
    SetPaneGrowObject(pane, object);
}
static uint32_t ToggleScaling(Pane* pane) {
    if (GetPaneGrowObject(pane)) {
        const ObjWatcher self(pane);
        const bool isMeant =
            TwoButtonAlertStd(ScalingText(kOneFollows), ScalingText(kScaleAll), ScalingText(kLeave), 1, {});
        if (!isMeant || !self) return 0;
        // A single object and all objects can't both follow the size, so the single one is
        // released before the flag is switched.
        SetPaneGrowObject(pane, nullptr);
    }
    pane->paneFlags ^= Pane::kScalesObjects;
    SetHeapDocMod(pane->heap, kLooksChanged);
    return 0;
}
static uint32_t Choose(Pane* pane, int32_t item, int32_t menuID) {
    if (item == kLabelItem) return ToggleLabel(pane);
    if (item == kScalesAllItem) return ToggleScaling(pane);
    if (const int32_t mode = IndexOf(kBarModes, item); mode >= 0) {
        // The submenu has a number of its own, so it is traced back to its source number before
        // the comparison.
        const bool isUpright = MenuThatItStandsFor(menuID) == kUprightBarMenu;
        if (!SetPaneScrollbarMode(pane, PaneScrollbarMode(mode), isUpright)) return kReplyLookChanged;
        WBeep();
        return kReplyFailed;
    }
    // Kept to tell whether anything changes: choosing the side whose flag is already set gives a
    // reply of 0.
    const uint32_t before = pane->paneFlags;
    if (item == kNotScaledItem) pane->paneFlags ^= Pane::kNotScaledWithPanel;
    for (const auto& axis : kAxes) {
        if (item != axis.first && item != axis.last) continue;
        pane->paneFlags &= ~(axis.keepsFirst | axis.keepsLast);
        pane->paneFlags |= item == axis.first ? axis.keepsFirst : axis.keepsLast;
    }
    return pane->paneFlags == before ? 0 : uint32_t{kReplyLookChanged};
}
uint32_t PanePopUp(Pane* pane, ActionRecord& record) {
    // Must count before either pass goes on, or a choice would be looked up under another section
    // than the one its item was added with.
    record.popUp.section++;
    if (BuildsShortcutMenu(record)) return Offer(pane, record), 0;
    const int32_t item = ChosenShortcutItem(record);
    return item ? Choose(pane, item, record.popUp.menuID) : 0;
}

// Splitters.

static BasicObject* PaneBeside(Splitter* splitter, Splitter::Side side, Point where) {
    Rect bar = splitter->BarRect();
    ObjLocalToGlobalRect(splitter, &bar);
    const int32_t step = side == Splitter::kTopOrLeft ? -1 : 1;
    // Only the coordinate across the bar is replaced: for a bar from 100 to 104, 101 finds the
    // left pane and 103 the right one. The other stays where the click was, which matters if
    // several panes lie along the bar.
    if (splitter->IsVertical())
        where.h = int16_t((bar.left + bar.right) / 2 + step);
    else
        where.v = int16_t((bar.top + bar.bottom) / 2 + step);
    return splitter->PaneAtPoint(where);
}

static void Offer(const Splitter* splitter, ActionRecord& record) {
    // The row for upright splitters comes second: there item 1154 shows the text of 1152, but a
    // choice still arrives as 1154.
    constexpr int32_t kTexts[][3] = {{1154, 1155, 1156}, {1152, 1153, 1156}};
    OfferLabel(splitter, record);
    {
        // The block closes this submenu before the items that follow are added.
        const ShortcutSubmenu sizing(record, kSplitterSizingItem, kSplitterSizingMenu);
        for (int32_t i = 0; i < int32_t(std::size(kSizings)); i++)
            AddWithTextOf(record, kTexts[splitter->IsVertical()][i], kFirstKeepsSizeItem + i,
                          (splitter->splitterFlags & Splitter::kSizingMask) == kSizings[i]);
    }
    const int32_t style = GetSplitterStyle(splitter);
    // A negative style means that there is none to show, so the whole submenu is left out.
    if (style >= 0) {
        const ShortcutSubmenu styles(record, kSplitterStyleItem, kSplitterStyleMenu);
        for (int32_t i = 0; i < int32_t(std::size(kStyles)); i++) AddShortcutItem(record, kStyles[i], true, i == style);
    }
    AddShortcutItem(record, kLockedItem, true, splitter->splitterFlags & Splitter::kLocked);
    AddShortcutSeparator(record);
    AddShortcutItem(record, kRemoveItem);
    AddShortcutItem(record, kJoinItem, splitter->topOrLeft && splitter->botOrRight);
    // Sets the items of the panes apart, which SplitterPopUp adds next.
    AddShortcutSeparator(record);
}
static uint32_t Choose(Splitter* splitter, int32_t item) {
    // The three numbers are consecutive: 1155 gives index 1, which is kSecondKeepsSize.
    if (item >= kFirstKeepsSizeItem && item < kFirstKeepsSizeItem + int32_t(std::size(kSizings)))
        return SetSplitterSizing(splitter, kSizings[item - kFirstKeepsSizeItem]);
    if (const int32_t style = IndexOf(kStyles, item); style >= 0) return SetSplitterStyle(splitter, style);
    switch (item) {
        case kLabelItem:
            return ToggleLabel(splitter);
        case kLockedItem:
            return SetSplitterLocked(splitter, !(splitter->splitterFlags & Splitter::kLocked));
        case kRemoveItem:
            return RemoveSplitter(splitter);
        case kJoinItem:
            return JoinPanesBeside(splitter);
        default:
            return 0;
    }
}
uint32_t SplitterPopUp(Splitter* splitter, ActionRecord& record) {
    record.popUp.section++;
    const bool builds = BuildsShortcutMenu(record);
    if (builds) Offer(splitter, record);
    if (const int32_t item = ChosenShortcutItem(record)) return Choose(splitter, item);
    uint32_t reply = 0;
    BaseMenu*& menu = record.popUp.menus[0];
    // A pane may carry out a choice that disposes of the splitter, so this is checked before each
    // side is looked up.
    const ObjWatcher self(splitter);
    for (const Splitter::Side side : {Splitter::kTopOrLeft, Splitter::kBotOrRight}) {
        BasicObject* const pane = self ? PaneBeside(splitter, side, record.where) : nullptr;
        if (!pane) continue;
        const int32_t item = int32_t{kFirstPaneItem} + side;
        // A level splitter takes its texts two numbers further on. When a choice is carried out,
        // the position is 0, so no submenu is made, but the pane is still asked and counts its
        // section.
        const int32_t position = builds ? AddWithTextOf(record, splitter->IsVertical() ? item : item + 2, item) : 0;
        const PanelStateScope its(menu, MakeObjHMenu(menu, position, kFirstPaneMenu + side));
        reply |= pane->InternalPopUp(record);
    }
    return reply;
}
