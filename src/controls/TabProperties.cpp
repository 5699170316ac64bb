// What programs can ask of tab controls and their pages, and change in them.
#include <algorithm>
#include <string>
#include <vector>

#include "controls/Ring.h"
#include "controls/TabControl.h"
#include "heapobjs/Above.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectRefArrays.h"
#include "heapobjs/PartProperties.h"
#include "heapobjs/ResizeParts.h"
#include "heapobjs/SystemControls.h"
#include "heapobjs/TextProperties.h"
#include "panel/ControlProperties.h"
#include "panel/KeyFocus.h"
#include "panes/PaneObjects.h"
#include "qxrt/Errors.h"
#include "tdcore/TDAttributes.h"

// meansClear is for properties that are true while the bit is clear. Visibility with kHidden works
// that way: flags 0x2 read as false, and writing true leaves 0. Callers take a reply other than 0
// as the sign that the flag has changed and do their further work only then, so writing the value
// it already has must return 0.
static uint32_t ChangeFlag(BasicObject* shown, uint32_t* flags, uint32_t bit, bool meansClear, PropCall& call) {
    if (call.IsRead()) return call.Give(bool(*flags & bit) != meansClear);
    const uint32_t wanted = call.TakeBool() != meansClear ? *flags | bit : *flags & ~bit;
    if (wanted == *flags) return 0;
    // The update is asked for on both sides of the change, once while the object still has its old
    // look and once with the new one.
    oUpdate(shown, 0);
    *flags = wanted;
    oUpdate(shown, 0);
    return kReplyLookChanged | kReplyRedrawn;
}
// Tab controls with the desktop's look keep its colors.
static uint32_t ChangeColor(TabControl* shown, uint32_t* color, PropCall& call) {
    // Reading comes before the test for the desktop's look, so programs can still ask for colors
    // that they can't set.
    if (call.IsRead()) return call.Give(int32_t(*color));
    if (ObjIsSystemControl(shown)) return call.Fail(kErrNoColors);
    const auto wanted = uint32_t(call.TakeInt32());
    if (!IsPenColor(wanted)) return call.Fail(kErrBadValue);
    if (wanted == *color) return 0;
    *color = wanted;
    oUpdate(shown, 0);
    return kReplyLookChanged | kReplyRedrawn;
}
static uint32_t ChangeColors(TabControl* shown, uint32_t* fore, uint32_t* back, PropCall& call) {
    auto newFore = int32_t(*fore), newBack = int32_t(*back);
    if (call.IsRead()) return GivePair(call, kWholePair, newFore, newBack);
    if (ObjIsSystemControl(shown)) return call.Fail(kErrNoColors);
    TakePair(call, kWholePair, &newFore, &newBack);
    // Both colors are tested before either is stored, so one bad value leaves the pair as it was.
    if (!IsPenColor(uint32_t(newFore)) || !IsPenColor(uint32_t(newBack))) return call.Fail(kErrBadValue);
    if (uint32_t(newFore) == *fore && uint32_t(newBack) == *back) return 0;
    *fore = uint32_t(newFore);
    *back = uint32_t(newBack);
    oUpdate(shown, 0);
    return kReplyRecolored | kReplyRedrawn;
}
// Controls without an FPDCO get -1 and so sort before all that have a number.
static int32_t PlaceOnPanel(const BasicObject* control) {  // the number among the panel's controls
    const BasicObject* const controller = GetOwningFPDCO(control);
    return controller ? static_cast<const FPDCO*>(controller)->GetDCOIndex() : -1;
}
static uint32_t GiveText(const std::string& text, PropCall& call) {
    // When the call has no place for data, nothing is written and the reply is still 0.
    const MgErr err = call.prop->data ? call.Value().SetString(text) : MgErr{kErrNone};
    return err ? call.Fail(err) : 0;
}

// The display of the page's number lists the pages, too. The user can choose the same ones there.
static void ShowChoicesInDisplay(TabControl* tabs) {
    Part* const display = FindPart(tabs, kValueDisplayPart);
    if (!ObjIsKindOf(display, kRingClass)) return;
    auto* const ring = static_cast<StdRing*>(display);
    const std::vector<PageInfo>& pages = tabs->Pages();
    if (ring->SyncRingItemCount()) return;
    // The two lists may differ in length, so the loop stops at the shorter one. Any flag of
    // kNoChoice, which is 0xE, disables the item: flags 0x4 do so, flags 0x11 don't.
    for (int32_t i = 0; i < std::min(ring->RingItemCount(), int32_t(pages.size())); i++)
        ring->DisableItem(i, pages[size_t(i)].flags & PageInfo::kNoChoice);
}

// Pages. Page::Property has made sure that their control lists them.

static int32_t PageIndex(const Page* page) {  // -1 when the page belongs to something else
    const TabControl* const tabs = page->Tabs();
    return tabs ? tabs->IndexOf(page) : -1;
}
// The page must be in its control's list, because an index of -1 would become a huge one in the
// conversion to size_t.
static PageInfo& InfoOf(const Page* page) {
    return page->Tabs()->Pages()[size_t(PageIndex(page))];
}
static std::string NameInValue(const Page* page) {
    const TDEnumImpPtr names = ObjGetTDR(page->Tabs()).GetEnum();
    const ConstPStr name = names ? names->ItemName(uint32_t(PageIndex(page))) : nullptr;
    // The name has its length in the first byte and the characters behind it, so the bytes 3, 'o',
    // 'n', 'e' give "one". A page without a name in the value's type gives an empty string.
    return name ? std::string(reinterpret_cast<const char*>(name + 1), name[0]) : std::string();
}

// The number 0, 1 or 2 is an index into kStates, and only the two state bits change. A page with
// flags 0x9, its own caption and greyed, reads as 2; writing 1 clears 0x8 and sets 0x4, which
// gives 0x5. If both bits are set, it reads as 2.
static uint32_t EnabledState(Page* page, PropCall& call) {
    constexpr uint32_t kStates[] = {0, PageInfo::kDisabled, PageInfo::kGreyed};
    PageInfo& its = InfoOf(page);
    const uint32_t now = its.flags & (PageInfo::kDisabled | PageInfo::kGreyed);
    if (call.IsRead()) return call.Give(now & PageInfo::kGreyed ? 2 : now ? 1 : 0);
    const int32_t state = call.TakeInt32();
    if (state < 0 || state > 2) return call.Fail(kErrBadValue);
    if (kStates[state] == now) return 0;
    const ObjWatcher lives(page);
    const BasicObject* const focus = HeapExtension(page->heap)->keyFocus;
    // The user can't type on that page any more.
    if (state && focus && IsOwnerOf(page, focus)) FinishKeyFocusEdit(page->heap);
    // Ending the edit can delete the page, and its control with it.
    if (!lives) return 0;
    its.flags = (its.flags & ~now) | kStates[state];
    ShowChoicesInDisplay(page->Tabs());
    oUpdate(page->Tabs(), 0);
    return kReplyLookChanged | kReplyRedrawn;
}
static uint32_t IsVisible(Page* page, PropCall& call) {
    TabControl* const tabs = page->Tabs();
    const int32_t index = PageIndex(page);
    const ObjWatcher lives(page);
    const bool hides = !call.IsRead() && !call.TakeBool();
    if (hides) ShowNewestValue(tabs);  // the program may have turned to another page already
    if (!lives) return 0;
    // This has to be known before the flag changes, and after the newest value is shown, since
    // that can turn to another page. Only when the page that shows gets hidden or shown does the
    // control choose a page anew.
    const bool isCurrent = tabs->CurrentPage() == index;
    const uint32_t reply = ChangeFlag(tabs, &InfoOf(page).flags, PageInfo::kHidden, true, call);
    if (reply) ShowChoicesInDisplay(tabs);
    // The nearest page that shows takes the place of a hidden one.
    return reply && isCurrent ? reply | tabs->SelectPage(tabs->NearestShownPage(index)) : reply;
}
static uint32_t Controls(Page* page, PropCall& call) {
    std::vector<BasicObject*> found;
    CollectObjects(page->zPlaneList, ListedObjects::kNoDecorations, &found);
    // The objects come from the page's drawing list, so they are sorted into the panel's order.
    // The stable sort keeps those with equal numbers, such as several with -1, in the order in
    // which they were collected.
    std::stable_sort(found.begin(), found.end(),
                     [](const auto* a, const auto* b) { return PlaceOnPanel(a) < PlaceOnPanel(b); });
    return GiveObjRefs(found, call);
}
static uint32_t Objects(Page* page, ListedObjects which, PropCall& call) {
    return ListedObjectsProperty(page->zPlaneList, which, call);
}
static uint32_t Caption(Page* page, PropCall& call) {
    PageInfo& its = InfoOf(page);
    if (call.IsRead()) return GiveText(its.caption, call);
    std::string caption;
    // A caption that isn't the page's own follows the name in the value, so it can be read but not
    // written. Programs have to set kOwnCaption first.
    if (!(its.flags & PageInfo::kOwnCaption)) return call.Fail(kErrBadValue);
    // The text goes into a local string first, so a failed read leaves the old caption in place.
    if (const MgErr err = call.Value().GetString(&caption)) return call.Fail(err);
    if (caption == its.caption) return 0;
    its.caption = caption;
    oUpdate(page->Tabs(), 0);
    return kReplyLookChanged | kReplyRedrawn;
}
static uint32_t Name(Page* page, PropCall& call) {
    return GiveText(NameInValue(page), call);
}
static uint32_t HasOwnCaption(Page* page, PropCall& call) {
    PageInfo& its = InfoOf(page);
    const uint32_t reply = ChangeFlag(page->Tabs(), &its.flags, PageInfo::kOwnCaption, false, call);
    // Switching the page's own caption off throws its text away and takes the name from the value
    // again. Switching it on keeps the present text as a start.
    if (reply && !(its.flags & PageInfo::kOwnCaption)) its.caption = NameInValue(page);
    return reply;
}
static uint32_t BothColors(Page* page, PropCall& call) {
    return ChangeColors(page->Tabs(), &InfoOf(page).textColor, &InfoOf(page).backColor, call);
}
static uint32_t ColorOf(Page* page, uint32_t PageInfo::*color, PropCall& call) {
    return ChangeColor(page->Tabs(), &(InfoOf(page).*color), call);
}
static uint32_t Reorder(Page* page, MethodCall& call) {
    return ReorderObjects(page, &page->zPlaneList, call);
}

// Page::Property tests for this range before it lets a call through to the rows below. A new row
// outside it would run without that test, so the bounds must grow with the table.
static constexpr uint32_t kFirstOfPage = 0x18044C00, kLastOfPage = 0x18044C0D;
static constexpr PropRow kPageRows[] = {
    {kFirstOfPage, By<EnabledState>},
    {0x18044C01, By<IsVisible>},
    {0x18044C02, By<Controls>},
    {0x18044C03, By<Objects, ListedObjects::kDecorations>},
    {0x18044C04, By<Objects, ListedObjects::kAll>},
    {0x18044C05, By<Caption>},
    {0x18044C06, By<Name>, kPropAnyType, kPropLookFlags | kPropOfEditors},
    {0x18044C07, By<HelpTextProperty, kDescriptionText>},
    {0x18044C08, By<HelpTextProperty, kTipStripText>},
    {0x18044C09, By<HasOwnCaption>},
    {0x18044C0A, By<BothColors>},
    {0x18044C0B, By<ColorOf, &PageInfo::textColor>},
    {0x18044C0C, By<ColorOf, &PageInfo::backColor>},
    {kLastOfPage, By<Objects, ListedObjects::kNoDecorations>},
};
static constexpr MethodRow kPageMethods[] = {
    {0x18044800, 0x18044802, RefuseCall<kErrNotWhileRunning>},
    {0x18044803, By<Reorder>},
    {0x6327400, RefuseCall<kErrNotWhileRunning>},
};
static const PropRows gPageProperties(kPageRefClass, kPageRows);
static const MethodRows gPageMethods(kPageRefClass, kPageMethods);

uint32_t Page::Property(PropCall& call) {
    // The functions in the table index the control's page infos without testing, so a page that no
    // tab control lists is turned away here. Other properties go on to the base class even for
    // such a page.
    if (call.Id() >= kFirstOfPage && call.Id() <= kLastOfPage && PageIndex(this) < 0)
        return call.Fail(kErrNoObjectProperty);
    const uint32_t reply = BasicObject::Property(call);
    // Whatever the base class answers, callers of a page property see kErrVIKind in place of this
    // error.
    if (call.error == kErrInStrictTypeDef) call.error = kErrVIKind;
    return reply;
}

// Tab controls.

// Tells or sets which of four flags the row has. Other numbers stand for the first flag.
template <class Set>
static uint32_t OneOfFlagsProperty(const TabArray* row, const uint32_t (&flags)[4], PropCall& call, Set set) {
    // The loop runs down to 1, so the lowest of the numbers 1 to 3 whose flag is set wins. The
    // first flag itself is never tested: 0 is the answer when none of the others is set.
    int32_t now = 0;
    for (int32_t i = 3; i > 0; i--)
        if (row->objFlags & flags[i]) now = i;
    if (call.IsRead()) return call.Give(now);
    int32_t wanted = call.TakeInt32();
    if (wanted < 0 || wanted > 3) wanted = 0;
    if (wanted == now) return 0;
    set(flags[wanted]);
    return kReplyLookChanged | kReplyRedrawn | kReplyResized;
}
// Tabs can be resized only when all have one size.
static uint32_t TabSizeProperty(TabControl* tabs, PropPair which, PropCall& call) {
    TabArray* const row = tabs->Selector();
    if (!row) return call.Fail(kErrNoPart);
    const Point size = row->SizeOfTab(tabs->CurrentPage());
    const bool isLevel = row->objFlags & TabArray::kLevel;
    // Length runs along the row and thickness across it. A tab 80 wide and 20 high has length 80
    // and thickness 20 in a level row, but length 20 and thickness 80 in a row at the left or
    // right.
    int32_t length = isLevel ? size.h : size.v, thick = isLevel ? size.v : size.h;
    if (call.IsRead()) return GivePair(call, which, length, thick);
    if (!(row->objFlags & TabArray::kFixedTabs)) return call.Fail(kErrBadValue);
    length = row->tabWidth;  // tabs that fill the row may be longer than that
    TakePair(call, which, &length, &thick);
    const int32_t room = isLevel ? RectWidth(&row->frontRow) : RectHeight(&row->frontRow);
    if (length < 1 || thick < 1 || thick > INT16_MAX) return call.Fail(kErrBadValue);
    oUpdate(tabs, 0);
    // A length beyond the row is cut, not refused: 300 in a row of 200 is stored as 200. Sizes
    // below 1 have already failed, before anything was changed.
    row->tabWidth = std::min(length, room);
    Rect& place = row->frontRow;
    // The edge towards the pages stays and the outer one moves. For a row on top with its bottom
    // at 50, a thickness of 20 puts the top at 30. A row with none of the first three flags is
    // treated as being at the right.
    if (row->objFlags & TabArray::kOnTop)
        place.top = PinnedAdd16(place.bottom, -thick);
    else if (row->objFlags & TabArray::kAtLeft)
        place.left = PinnedAdd16(place.right, -thick);
    else if (row->objFlags & TabArray::kAtBottom)
        place.bottom = PinnedAdd16(place.top, thick);
    else
        place.right = PinnedAdd16(place.left, thick);
    if (row->ShowsTabs()) row->FitThickness();  // its arrows are as thick
    oUpdate(tabs, 0);
    return kReplyLookChanged | kReplyRedrawn;
}

static bool PageWouldBeTooSmall(const TabArray* row, PropPair which, const PropCall& call) {
    if (call.IsRead()) return false;
    const int32_t least = std::max(row->LengthOfArrows(), 1);
    // Both start at the least size, so when a call sets only the width or only the height, the
    // other one can't make the test fail. The limit is at least 1, even if the arrows have no
    // length.
    int32_t width = least, height = least;
    TakePair(call, which, &width, &height);
    return width < least || height < least;
}

static uint32_t Pages(TabControl* tabs, PropCall& call) {
    std::vector<BasicObject*> found;
    for (int32_t i = 0; i < tabs->PageCount(); i++)
        if (Page* const page = tabs->PageAt(i)) found.push_back(page);
    return GiveObjRefs(found, call);
}
static uint32_t ShowsTabs(TabControl* tabs, PropCall& call) {
    TabArray* const row = tabs->Selector();
    if (!row) return call.Fail(kErrNoPart);
    if (call.IsRead()) return call.Give(row->ShowsTabs());
    if (call.TakeBool() == row->ShowsTabs()) return 0;
    row->ShowTabs(call.TakeBool());
    return kReplyLookChanged | kReplyRedrawn | kReplyResized;
}
static uint32_t Sizing(TabControl* tabs, PropCall& call) {
    constexpr uint32_t kModes[] = {0, TabArray::kWidestTab, TabArray::kFixedTabs};
    TabArray* const row = tabs->Selector();
    if (!row) return call.Fail(kErrNoPart);
    const uint32_t now = row->objFlags & (TabArray::kWidestTab | TabArray::kFixedTabs);
    if (call.IsRead()) return call.Give(now & TabArray::kFixedTabs ? 2 : now ? 1 : 0);
    const int32_t mode = call.TakeInt32();
    if (mode < 0 || mode > 2) return call.Fail(kErrBadValue);
    if (kModes[mode] == now) return 0;
    const uint32_t others = row->objFlags & ~now;
    if (mode == 2) {  // at first all tabs are as long as the longest one
        // The flags are changed just for measuring. kFillsRow is taken out because it could
        // stretch the tabs beyond the length of the longest one.
        row->objFlags = (others & ~uint32_t{TabArray::kFillsRow}) | TabArray::kWidestTab;
        const Point size = row->SizeOfTab(tabs->CurrentPage());
        row->tabWidth = others & TabArray::kLevel ? size.h : size.v;
        // The old flags come back so that SetFlags sees the real change. With kOnTop and
        // kFillsRow, 0x4040000, measuring uses 0x4010000, this line restores 0x4040000, and
        // SetFlags then gets 0x4060000.
        row->objFlags = others | now;
    }
    row->SetFlags(others | kModes[mode]);
    return kReplyLookChanged | kReplyRedrawn;
}
// The flag belongs to the row, but the whole tab control is updated, since the row's layout
// affects more than the tabs.
static uint32_t RowFlag(TabControl* tabs, uint32_t bit, PropCall& call) {
    TabArray* const row = tabs->Selector();
    return row ? ChangeFlag(tabs, &row->objFlags, bit, false, call) : call.Fail(kErrNoPart);
}
static uint32_t ContentSize(TabControl* tabs, PropPair which, PropCall& call) {
    const TabArray* const row = tabs->Selector();
    if (!row) return call.Fail(kErrNoPart);
    // This test must come first, because PartSizeProperty carries the change out. Reading passes
    // it untested.
    if (PageWouldBeTooSmall(row, which, call)) return call.Fail(kErrBadValue);
    return PartSizeProperty(tabs, kContentPart, 0, which, call);
}
static uint32_t RowColors(TabControl* tabs, PropCall& call) {
    TabArray* const row = tabs->Selector();
    return row ? ChangeColors(tabs, &row->tabArrayFg, &row->tabArrayBg, call) : call.Fail(kErrNoPart);
}
static uint32_t RowColor(TabControl* tabs, uint32_t TabArray::*color, PropCall& call) {
    TabArray* const row = tabs->Selector();
    return row ? ChangeColor(tabs, &(row->*color), call) : call.Fail(kErrNoPart);
}
static uint32_t OwnColors(TabControl* tabs, PropCall& call) {
    // Only writing is refused for the desktop's look; the flag can still be read.
    if (!call.IsRead() && ObjIsSystemControl(tabs)) return call.Fail(kErrNoColors);
    return RowFlag(tabs, TabArray::kOwnColors, call);
}
static uint32_t FitsContent(TabControl* tabs, PropCall& call) {
    const uint32_t reply = ChangeFlag(tabs, &tabs->objFlags, TabControl::kFitsPages, false, call);
    // The control is fitted only after the flag has changed, and the reply of FitToPages is joined
    // to that of the change.
    return reply ? reply | tabs->FitToPages() : 0;
}
static uint32_t PassesFocus(TabControl* tabs, PropCall& call) {
    return ChangeFlag(tabs, &tabs->objFlags, TabControl::kPassesFocusOn, false, call);
}
static uint32_t ShowsValue(TabControl* tabs, PropCall& call) {
    const Part* const display = FindPart(tabs, kValueDisplayPart);
    if (!display) return call.Fail(kErrNoPart);
    if (call.IsRead()) return call.Give(!display->IsHidden());
    return SetPartVisibleProperty(tabs, kValueDisplayPart, call.TakeBool());
}
static uint32_t TabContents(TabControl* tabs, PropCall& call) {
    constexpr uint32_t kModes[] = {TabArray::kCaptionsOnly, TabArray::kImagesOnly, TabArray::kImageBehind,
                                   TabArray::kImageBefore};
    TabArray* const row = tabs->Selector();
    if (!row) return call.Fail(kErrNoPart);
    return OneOfFlagsProperty(row, kModes, call, [row](uint32_t mode) {
        // All four content flags are cleared before one is set, so they exclude each other. The
        // thickness is fitted afterwards because it depends on what the tabs now show.
        row->SetFlags((row->objFlags & ~uint32_t{TabArray::kContents}) | mode);
        row->FitThickness();
    });
}
static uint32_t Side(TabControl* tabs, PropCall& call) {
    // The position in this table is the number that programs use: 0 top, 1 bottom, 2 left, 3
    // right. It differs from the order of the flag bits, so the entries can't be sorted by value.
    constexpr uint32_t kSides[] = {TabArray::kOnTop, TabArray::kAtBottom, TabArray::kAtLeft, TabArray::kAtRight};
    TabArray* const row = tabs->Selector();
    if (!row) return call.Fail(kErrNoPart);
    if (!call.IsRead() && ObjIsSystemControl(tabs)) return call.Fail(kErrNoColors);
    return OneOfFlagsProperty(row, kSides, call, [row](uint32_t side) { row->MoveTo(side); });
}

static constexpr PropRow kSelectorRows[] = {
    {0x3E91000, By<ShowsTabs>},
    {0x3E91001, By<Pages>, kPropAnyType, kPropLookFlags | kPropReadOnlyFlag},
};
// ContentSize has one row for three successive numbers. Those of TabSizeProperty, ending in 401,
// 407 and 408, lie apart, so each has its own row that names the PropPair.
static constexpr PropRow kRows[] = {
    {0x24DEB400, By<Sizing>},
    {0x24DEB401, By<TabSizeProperty, kWholePair>},
    {0x24DEB402, By<RowFlag, TabArray::kSeveralRows>},
    {0x24DEB403, By<RowFlag, TabArray::kFillsRow>},
    {0x24DEB404, 0x24DEB406, By<ContentSize>},
    {0x24DEB407, By<TabSizeProperty, kFirstOfPair>},
    {0x24DEB408, By<TabSizeProperty, kSecondOfPair>},
    {0x24DEB409, By<RowColors>},
    {0x24DEB40A, By<RowColor, &TabArray::tabArrayFg>},
    {0x24DEB40B, By<RowColor, &TabArray::tabArrayBg>},
    {0x24DEB40C, By<OwnColors>},
    {0x24DEB40D, By<FitsContent>},
    {0x24DEB40E, By<ShowsTabs>},
    {0x24DEB40F, By<ShowsValue>},
    {0x24DEB410, By<TabContents>},
    {0x24DEB411, By<Side>},
    {0x24DEB412, By<PassesFocus>},
};
// The methods in both of these tables are refused with the same error, so none of them reaches a
// tab control from here.
static constexpr MethodRow kSelectorMethods[] = {{0x3E90C00, 0x3E90C02, RefuseCall<kErrNotWhileRunning>}};
static constexpr MethodRow kMethods[] = {{0x24DEB000, RefuseCall<kErrNotWhileRunning>}};
static const PropRows gSelectorProperties(kPageSelectorRefClass, kSelectorRows),
    gProperties(kTabControlRefClass, kRows);
static const MethodRows gSelectorMethods(kPageSelectorRefClass, kSelectorMethods),
    gMethods(kTabControlRefClass, kMethods);
