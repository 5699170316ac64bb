/*
 * Builds a tab control out of parts, acts on it as a user or a program would, and checks its
 * value, its layout and the pixels in the window. The fixture makes the control with an empty list
 * of pages; a test adds pages and settings, usually calls Open() after that, and then sends
 * clicks, keys or property requests. Tabs are found through Layout(), so the clicks follow them
 * when they move, scroll or change sides. The number of the chosen page is the control's own
 * value, read straight from its data. The test of value change events has another fixture and puts
 * together a smaller control by itself.
 */
#include "controls/TabControl.h"

#include "actions/DragMouse.h"
#include "context/UserProcTimer.h"
#include "controls/ArrayOnPanel.h"
#include "controls/Boolean.h"
#include "controls/DefinedControl.h"
#include "controls/PictureControl.h"
#include "controls/PictureOperations.h"
#include "controls/String.h"
#include "controls/TabFocus.h"
#include "heapobjs/Above.h"
#include "heapobjs/Actions.h"
#include "heapobjs/Blinking.h"
#include "heapobjs/BlinkingImage.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/MultiCosmetic.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjNames.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PanelImages.h"
#include "heapobjs/PropCallHelper.h"
#include "panel/ControlProperties.h"
#include "panel/EventPanel.h"
#include "panel/KeyFocus.h"
#include "panel/KeyMap.h"
#include "panel/TextOnPanel.h"
#include "panel/WindowPicture.h"
#include "panes/Above.h"
#include "panes/Pane.h"
#include "tdcore/TDString.h"
#include "windows/Input.h"
#include "windows/TipStrips.h"

namespace {

// A tab control at (10, 10) with a row of tabs above its pages, each of which has a button at the same place.
class TabControlThreadTest : public TextOnPanelTest {
protected:
    // The order is top, left, bottom, right, while ClickAt() takes the horizontal position first.
    // So the middle of kButton is reached with ClickAt(40, 50). The row ends at 30, exactly where
    // the pages begin.
    static constexpr Rect kRow = {10, 10, 30, 190}, kContent = {30, 10, 95, 190}, kButton = {40, 20, 60, 60};

    // Leaves a control without pages. What a test needs differently, such as flags, hidden parts
    // or a smaller page area, it changes afterwards, mostly before Open().
    void SetUp() override {
        // A fatal failure in the base's SetUp() only returns from that function. Without this
        // check the lines below would go on with a panel that may not be there.
        ASSERT_NO_FATAL_FAILURE(TextOnPanelTest::SetUp());
        tabs = AddControl<TabControl>(panel, kTabControlClass, GetUInt32TDR(), {10, 10, 95, 190});
        row = AddPart<TabArray>(tabs, kTabArrayClass, kTabPagePart, kRow);
        row->frontRow = kRow;
        row->tInset = {20, 40};
        row->objFlags |= TabArray::kOnTop;
        AddText(row, kTabCaptionPart, kRow, kOneLine);
        Cosmetic* const face = AddPart<Cosmetic>(row, kCosmeticClass, kTabStripPart, kRow);
        face->image = GetPanelImage(301);
        AddPart<Cosmetic>(row, kCosmeticClass, kTabEditPart, kRow);
        // The two arrows share the right end of the row: the increment at 180 to 190, the
        // decrement at 170 to 180. Clicks at (185, 20) and (175, 20) in the tests below are meant
        // for them.
        AddPart<Cosmetic>(row, kCosmeticClass, kIncrementPart, {12, 180, 28, 190});
        AddPart<Cosmetic>(row, kCosmeticClass, kDecrementPart, {12, 170, 28, 180});
        AddPart<Cosmetic>(tabs, kCosmeticClass, kContentPart, kContent);
        tabs->pageList = NewObjList(tabs->heap, 0);
    }
    // Appends a page, so its number is the count of pages before the call. The result is the
    // button on it; the page itself is reached with PageAt(). Since the buttons of all pages share
    // one place, a click there tells which page is really showing.
    StdBool* AddPage(const char* caption) {
        auto* const page = static_cast<Page*>(NewObject(tabs->heap, 0, kPageClass));
        page->owner = tabs;
        page->bounds = kContent;
        page->zPlaneList = NewObjList(tabs->heap, 0);
        EXPECT_EQ(0, ObjListInsert(&tabs->pageList, page, ObjList::kAtEnd));
        // Pages() is read after the insertion because its last entry has to be that of the new
        // page.
        tabs->Pages().back().caption = caption;
        auto* const button = AddControl<StdBool>(panel, kBooleanClass, GetBooleanTDR(), kButton);
        AddPart<MultiCosmetic>(button, kMultiCosmeticClass, kButtonPart, kButton);
        // The button is first made as a control of the panel, which puts it in the pane's list,
        // and then handed to the page.
        MoveTo(page, button);
        return button;
    }
    // Takes a control from the pane to a page. The lists hold the controller that owns the
    // control, not the control, so that is what moves. The control has to lie directly on the
    // pane: one that is on a page already is not in the pane's list, and the removal fails.
    void MoveTo(Page* page, BasicObject* control) {
        BasicObject* const controller = GetOwningFPDCO(control);
        EXPECT_TRUE(ObjListRemove(panel->GetPane()->zPlaneList, controller));
        // The owner and the list have to agree, so both change together.
        controller->owner = page;
        EXPECT_EQ(0, ObjListInsert(&page->zPlaneList, controller, ObjList::kAtEnd));
    }
    // The text comes after the button in the list of its page: ObjectAt(0) leads to the button
    // there. Tests that bind keys to that button rely on this order.
    StdString* OpenTwoPages(int32_t withText) {  // one of which has a string at (20, 65), below its button
        AddPage("one");
        AddPage("two");
        constexpr Rect kText = {65, 20, 85, 100};
        auto* const text = AddControl<StdString>(panel, kStringClass, GetStringTDR(), kText);
        AddText(text, kTextPart, kText);
        MoveTo(tabs->PageAt(withText), text);
        Open();
        return text;
    }
    // Clicks the middle of the tab that belongs to a page, wherever the layout has put it. If the
    // layout has no tab for the page, nothing is clicked.
    void ClickTab(int32_t page) {
        for (const TabArray::Tab& tab : row->Layout())
            if (tab.page == page)
                ClickAt((tab.place.left + tab.place.right) / 2, (tab.place.top + tab.place.bottom) / 2);
    }
    // Reads one byte of the value. For a Boolean that is the whole value; for the tab control it
    // is the lowest byte of a 32-bit number, which is enough for the few pages here.
    int Value(BasicObject* control) { return *static_cast<uint8_t*>(control->owner->DataPtr(control, 0)); }

    TabControl* tabs = nullptr;
    TabArray* row = nullptr;
};

TEST_F(TabControlThreadTest, TheUserChoosesAPageAndWorksThere) {
    StdBool* const buttons[] = {AddPage("one"), AddPage("two"), AddPage("three")};
    Open();
    EXPECT_TRUE(ObjIsShown(buttons[0]));
    ClickTab(1);
    EXPECT_EQ(1, Value(tabs));
    EXPECT_FALSE(ObjIsShown(buttons[0]));
    EXPECT_TRUE(ObjIsShown(buttons[1]));
    // The three buttons lie on top of one another at this point. Only that of page 1 may change,
    // which the checks of both values show.
    ClickAt(40, 50);
    EXPECT_EQ(0, Value(buttons[0]));
    EXPECT_EQ(1, Value(buttons[1]));
    EXPECT_EQ(1, Value(tabs));

    ClickAt(185, 20);  // where arrows would be, if not all tabs had room
    EXPECT_EQ(1, Value(tabs));
    // The page keeps its tab when it is greyed, so ClickTab() does click there, but the choice
    // stays at page 1.
    tabs->Pages()[2].flags = PageInfo::kGreyed;
    ClickTab(2);
    EXPECT_EQ(1, Value(tabs));
    tabs->Pages()[0].flags = PageInfo::kHidden;  // no tab, and the others move up
    EXPECT_EQ(2u, row->Layout().size());
    // The point is at the left end of the row, where the tab of page 0 was. With that page hidden,
    // the answer is page 1.
    EXPECT_EQ(1, row->TabAt({20, 15}));
    tabs->SelectPage(0);
    // A hidden page that a program selects gets its tab back, so there are three again.
    EXPECT_EQ(3u, row->Layout().size());
    tabs->SelectPage(2);  // a program may; the user can do nothing there
    WindowsFixture::Pump();
    // Page 2 is still greyed from above. It shows now, but its button must not take the click.
    ClickAt(40, 50);
    EXPECT_EQ(0, Value(buttons[2]));
}

TEST_F(TabControlThreadTest, AnObjectIsShownOnItsPage) {
    AddPage("one");
    StdBool* const there = AddPage("two");
    Open();
    // The button is on page 1 while page 0 shows, so making it visible has to change the value of
    // the tab control as well.
    EXPECT_TRUE(ShowObject(there, 0));
    EXPECT_EQ(1, Value(tabs));
    EXPECT_TRUE(ObjIsShown(there));
}

TEST_F(TabControlThreadTest, ItsTabsBlink) {
    AddPage("one");
    Open();
    const std::vector<uint32_t> usual = PictureOf(window);
    SetObjBlink(tabs, true);
    // Two waits are needed: the first would also succeed after a single redraw that differs, the
    // second only if the old look comes back.
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return PictureOf(window) != usual; }));
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return PictureOf(window) == usual; }));
}

TEST_F(TabControlThreadTest, ImagesInTabsMove) {
    AddPage("one");
    // Without captions, the image is what lies in the middle of the tab, where the color is read
    // below.
    row->objFlags |= TabArray::kImagesOnly;
    auto* const images = AddPart<MultiCosmetic>(row, kMultiCosmeticClass, kTabImagesPart, {});
    // The count has to match the length of the array that is set next.
    images->count = 1;
    images->entries = new MultiCosmetic::Entry[1]();
    images->entries[0].bounds = {0, 0, 8, 8};
    images->entries[0].image = BlinkingImage();
    Open();
    // The layout is read once, after Open(). The tab stays in place while its image changes, so
    // one pixel is enough to follow it.
    const Rect tab = row->Layout()[0].place;
    const int32_t h = (tab.left + tab.right) / 2, v = (tab.top + tab.bottom) / 2;
    const auto color = [&] { return WindowsFixture::PixelAt(window, h, v); };
    const uint32_t first = color();
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return color() != first; }));
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return color() == first; }));
}

TEST_F(TabControlThreadTest, TabsHaveTheTipsOfTheirPages) {
    XWarpPointer(gDisplay, 0, DefaultRootWindow(gDisplay), 0, 0, 0, 0, 0, 0);  // the real mouse would end the tip
    OpenTwoPages(0);
    WindowsFixture::Pump();
    // Has the layout of a string as LStr describes it, a 32-bit length followed by the bytes, so
    // its address can be passed as one. The length has to equal the number of letters, 4.
    const struct {
        int32_t cnt = 4;
        uint8_t str[4] = {'L', 'a', 's', 't'};
    } text;
    ASSERT_EQ(0, SetObjDescriptionString(tabs->PageAt(1), reinterpret_cast<const LStr*>(&text), kTipStripText));
    // Moves the mouse to the middle of a tab without pressing anything, which is what brings up a
    // tip.
    const auto rest = [this](int32_t page) {
        const Rect tab = row->Layout()[size_t(page)].place;
        SendMouse(window, MotionNotify, (tab.left + tab.right) / 2, (tab.top + tab.bottom) / 2, 0);
    };
    rest(1);
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] { return WTipStripOwner() == window; }));
    // Page 0 has no tip of its own. Moving to its tab must take down that of page 1, and not leave
    // it or show it there.
    rest(0);
    EXPECT_TRUE(WindowsFixture::PumpUntil([] { return !WTipStripOwner(); }));
}

// A button that goes away under the mouse comes back up.
TEST_F(TabControlThreadTest, WhatTheUserHoldsEndsWithItsPage) {
    StdBool* const button = AddPage("one");
    AddPage("two");
    // With this flag the button is on just while it is held, so its value tells whether the hold
    // has ended.
    button->objFlags |= StdBool::kBackOnRelease;
    Open();
    // The delayed procedure has no captures, so it gets the address of this struct as a number.
    // The struct lives on the stack of the test; waiting for page 1 below makes sure that the
    // procedure has run before the test goes on.
    struct {
        TabControl* tabs;
        StdBool* button;
        int whileHeld;
    } its = {tabs, button, 0};
    const UserProc showOther = [](uint64_t test, uint64_t, uint64_t, uint64_t) {
        auto* const all = reinterpret_cast<decltype(its)*>(test);
        // Read before the page changes, because the change itself sets the value back to 0.
        all->whileHeld = *static_cast<uint8_t*>(all->button->owner->DataPtr(all->button, 0));
        all->tabs->SelectPage(1);
    };
    // Posted ahead of the press, and the release is sent after the wait, so the page changes while
    // the button is held.
    ASSERT_EQ(0, PostUserProcAfterDelay(100, showOther, reinterpret_cast<uint64_t>(&its)));
    SendButton(window, ButtonPress, 40, 50);
    ASSERT_TRUE(WindowsFixture::PumpUntil([this] { return Value(tabs) == 1; }));
    EXPECT_EQ(1, its.whileHeld);
    // No release has been sent yet: it is the change of page that brought the button up.
    EXPECT_EQ(0, Value(button));
    SendButton(window, ButtonRelease, 40, 50);
    WindowsFixture::Pump();
}

TEST_F(TabControlThreadTest, ProgramsHideAndNamePages) {
    // Names without a number follow the one before them, so kIsVisible is 0x18044C01.
    enum { kEnabledState = 0x18044C00, kIsVisible, kCaption = 0x18044C05, kHasOwnCaption = 0x18044C09 };
    for (const char* const caption : {"one", "two", "three"}) AddPage(caption);
    Open();
    Page* const first = tabs->PageAt(0);
    PropRequest flag(GetBooleanTDR()), text(GetStringTDR()), number(GetInt32TDR());
    // Page 0 is the chosen one. Hiding it by property moves the choice to page 1, unlike setting
    // the flag in Pages() directly, as another test does before it selects a page.
    flag.Write(first, {kIsVisible});  // as false
    EXPECT_EQ(1, Value(tabs)) << "the next page takes its place";
    EXPECT_EQ(2u, row->Layout().size());

    EXPECT_EQ(0, text.value.SetString("uno"));
    text.Write(first, {kCaption});
    // A page refuses a caption with 1077 until it is told to have its own, which is what the next
    // request does. The second write of the same text then succeeds.
    EXPECT_EQ(1077, text.error);
    *static_cast<uint8_t*>(flag.value.data) = 1;
    flag.Write(first, {kHasOwnCaption});
    text.Write(first, {kCaption});
    EXPECT_EQ("uno", tabs->Pages()[0].caption);

    // A state of 2 disables the page; 3 is refused.
    number.value.SetInt32(2);
    number.Write(first, {kEnabledState});
    EXPECT_FALSE(IsPageEnabled(first));
    number.value.SetInt32(3);
    number.Write(first, {kEnabledState});
    EXPECT_EQ(1077, number.error);
}

TEST_F(TabControlThreadTest, RequestsOfProgramsReachPagesAndWhatLiesThere) {
    enum {
        kIsVisible = 0x18044C01,
        kTipStrip = 0x18044C08,
        kLayers = 0x18044C0D,
        kLeft = 0x632A801,
        kFits = 0x24DEB40D
    };
    StdBool* const button = AddPage("one");
    AddPage("two");
    auto* const other = AddControl<StdBool>(panel, kBooleanClass, GetBooleanTDR(), kButton);
    MoveTo(tabs->PageAt(0), other);
    Open();
    Page* const page = tabs->PageAt(0);
    // A request takes the address of its value, so the size has to fit the type: one byte for a
    // Boolean, four for a number.
    uint8_t no = 0, yes = 1;
    int32_t left = 170;
    // The button is 40 wide, so a left of 170 takes it past the right edge of the pages at 190.
    // They keep their size as long as fitting is off.
    EXPECT_EQ(0, WriteProperty(button, kLeft, {GetInt32TDR(), &left}));
    EXPECT_EQ(kContent.right, FindPart(tabs, kContentPart)->bounds.right);
    EXPECT_EQ(0, WriteProperty(tabs, kFits, {GetBooleanTDR(), &yes}));
    // Turning the property on fits the pages at once to what already lies there, with a margin of
    // 5. The next move shows that they go on following.
    EXPECT_EQ(button->bounds.right + 5, FindPart(tabs, kContentPart)->bounds.right);
    left = 190;
    EXPECT_EQ(0, WriteProperty(button, kLeft, {GetInt32TDR(), &left}));
    EXPECT_EQ(button->bounds.right + 5, FindPart(tabs, kContentPart)->bounds.right) << "it grows with its pages";
    EXPECT_EQ(0, WriteProperty(page, kIsVisible, {GetBooleanTDR(), &no}));
    EXPECT_EQ(1, Value(tabs));

    const QXLocalValue text(GetStringTDR()), refnums(GetInt32ArrayTDR());
    ASSERT_EQ(0, QXDataPtr(text).SetString("a tip"));
    EXPECT_EQ(0, WriteProperty(page, kTipStrip, text));
    // Read through a request of its own, so the text can come only from the page and not from the
    // value that was written.
    PropRequest read(GetStringTDR());
    read.Read(page, {kTipStrip});
    EXPECT_EQ("a tip", TextAt(read.value.data));

    uint32_t refnum = 0;
    int32_t toFront = 0;
    // Programs name objects by refnum, so the control is turned into one, and the refnum goes into
    // an array of one element.
    ASSERT_EQ(0, GetObjRefnum(other, 0, -1, 0, nullptr, &refnum));
    ASSERT_EQ(0, QXDataPtr(refnums).SetArraySize(1));
    refnums.Element(0).SetInt32(int32_t(refnum));
    constexpr uint32_t kReorder = 0x18044803;
    // The first place is left empty; the objects and the wanted position, 0, follow it.
    const std::vector<QXDataPtr> wanted = {{}, refnums, {GetInt32TDR(), &toFront}};
    EXPECT_EQ(0, CallMethod(page, kReorder, wanted));
    // This control was moved to the page after the button and so had position 1. ObjectAt() gives
    // controllers, hence the comparison with the owner.
    EXPECT_EQ(other->owner, page->ObjectAt(0));
    EXPECT_EQ(1742, CallMethod(tabs->PageAt(1), kReorder, wanted)) << "it lies on another page";
}

TEST_F(TabControlThreadTest, AHiddenFirstPageDoesNotShowByItself) {
    for (const char* const caption : {"one", "two", "three"}) AddPage(caption);
    // Set before Open(), so the control has to find another page by itself when it opens. It takes
    // page 1, the first one that is not hidden.
    tabs->Pages()[0].flags = PageInfo::kHidden;
    Open();
    EXPECT_EQ(1, Value(tabs));
    // The value is unsigned, but a signed pointer lets the test write -1 and compare it easily.
    auto* const value = static_cast<int32_t*>(tabs->owner->DataPtr(tabs, 0));
    // With three pages, of which the first is hidden, 2 is shown as it is. 0 is hidden, and 7 and
    // -1 are out of range; these three end at page 1.
    for (const auto& [written, shown] : {std::pair{2, 2}, {0, 1}, {7, 1}, {-1, 1}}) {
        *value = written;
        // Displaying a value corrects it in place: the same memory that was written is compared
        // afterwards.
        tabs->owner->DisplayVal(nullptr, value, 0);
        EXPECT_EQ(shown, *value) << written;
    }
}
ALSO_WITH_TYPE_DEFS(TabControlThreadTest, AHiddenFirstPageDoesNotShowByItself);

TEST_F(TabControlThreadTest, TextsOnPagesAreTyped) {
    StdString* const text = OpenTwoPages(0);
    ClickAt(40, 75);
    Type("abc");
    ClickTab(1);  // which takes over what was typed
    EXPECT_EQ("abc", TextIn(text));
    // The text is on the other page now, so this letter must be lost. The result at the end has no
    // "d" in it.
    Type("d");
    tabs->SelectPage(0);
    // A point to the right of the letters puts the caret behind them, so the "e" is appended. It
    // is also far enough from the first click not to make a double click.
    ClickAt(90, 75);
    Type("e");
    Key(XK_KP_Enter);
    EXPECT_EQ("abce", TextIn(text));
}

TEST_F(TabControlThreadTest, AKeyThatLeadsToAnotherPageShowsIt) {
    StdString* const text = OpenTwoPages(1);
    // The key is bound to the text on page 1 while page 0 shows, so following it means changing
    // the page first.
    KeyMap(panel->heap).bind({vkF5, 0, 0}, text, KeyAction::Focus);
    // Each flag replaces the one before, so the three reasons are tested one by one.
    for (const uint32_t flag : {PageInfo::kHidden, PageInfo::kDisabled, PageInfo::kGreyed}) {
        tabs->Pages()[1].flags = flag;
        Key(XK_F5);
        EXPECT_EQ(0, Value(tabs)) << "nobody can choose that page";
        // A refusal has to leave no focus at all, and not one on something that is not visible.
        EXPECT_EQ(nullptr, HeapExtension(tabs->heap)->keyFocus) << flag;
    }
    tabs->Pages()[1].flags = 0;
    Key(XK_F5);
    EXPECT_EQ(1, Value(tabs));
    EXPECT_TRUE(ObjIsShown(text));
    Type("abc");
    Key(XK_KP_Enter);
    EXPECT_EQ("abc", TextIn(text));
}

TEST_F(TabControlThreadTest, NobodyElseGetsAFocusThatAControlRefuses) {
    StdString* const text = OpenTwoPages(0);
    KeyMap(panel->heap).bind({vkF5, 0, 0}, text, KeyAction::Focus);
    // The braces give the three flags one common type, without which the list in a range loop
    // would not compile.
    for (const uint32_t flag : {uint32_t{kObjDisabled}, uint32_t{kObjHidden}, uint32_t{kObjIndicator}}) {
        // Turns the flag on, and the same line below turns it off again, so no flag is left for
        // the next round.
        text->objFlags ^= flag;
        Key(XK_F5);
        EXPECT_EQ(nullptr, HeapExtension(tabs->heap)->keyFocus) << flag;
        text->objFlags ^= flag;
    }
}

TEST_F(TabControlThreadTest, KeysDoNothingOnDisabledPages) {
    StdString* const text = OpenTwoPages(0);
    // Reaches the button that AddPage() made: the first entry of the page's list is its
    // controller, and ddo leads from there to the control.
    StdBool* const button =
        static_cast<StdBool*>(static_cast<FPDCO*>(static_cast<const Page*>(tabs->PageAt(0))->zPlaneList->At(0))->ddo);
    KeyMap(panel->heap).bind({vkF5, 0, 0}, text, KeyAction::Focus);
    KeyMap(panel->heap).bind({vkF6, 0, 0}, button, KeyAction::Toggle);
    // The 0 has to come last. The values expected after F6 are 0, 0 and 1; if the toggle worked in
    // an earlier round, the button would keep its 1 and the later checks would fail.
    constexpr uint32_t kFlags[] = {PageInfo::kDisabled, PageInfo::kGreyed, 0};
    for (const uint32_t flag : kFlags) {
        tabs->Pages()[0].flags = flag;
        Key(XK_F6);
        EXPECT_EQ(!flag, Value(button)) << flag;
        Key(XK_F5);
        EXPECT_EQ(flag ? nullptr : text, HeapExtension(tabs->heap)->keyFocus) << flag;
    }
    // The button is on page 0, which is enabled but no longer shows. Another toggle would take the
    // value from 1 back to 0.
    tabs->SelectPage(1);
    Key(XK_F6);
    EXPECT_EQ(1, Value(button)) << "nobody sees it";
}

TEST_F(TabControlThreadTest, KeysDoNothingOnAHiddenOne) {
    constexpr uint32_t kVisible = 0x6332000, kKeyFocus = 0x6332002;
    StdString* const text = OpenTwoPages(1);
    auto* const button = static_cast<StdBool*>(static_cast<FPDCO*>(tabs->PageAt(1)->ObjectAt(0))->ddo);
    KeyMap(panel->heap).bind({vkF5, 0, 0}, text, KeyAction::Focus);
    KeyMap(panel->heap).bind({vkF6, 0, 0}, button, KeyAction::Toggle);
    uint8_t no = 0, yes = 1;
    // Hides the whole tab control. Its pages are enabled, so that cannot be why the keys fail.
    EXPECT_EQ(0, WriteProperty(tabs, kVisible, {GetBooleanTDR(), &no}));
    // Page 0 is the case in which the bound controls are on another page, page 1 the one in which
    // they would show if the tab control did.
    for (const int32_t page : {0, 1}) {
        tabs->SelectPage(page);
        Key(XK_F6);
        EXPECT_EQ(0, Value(button)) << page;
        Key(XK_F5);
        EXPECT_EQ(nullptr, HeapExtension(tabs->heap)->keyFocus) << page;
        // F5 must not change the page either, although the text that it is bound to is on page 1.
        EXPECT_EQ(page, Value(tabs));
    }
    // But a program may choose who gets them once it shows. The page stays the one that it has chosen.
    tabs->SelectPage(0);
    EXPECT_EQ(0, WriteProperty(text, kKeyFocus, {GetBooleanTDR(), &yes}));
    EXPECT_EQ(0, Value(tabs));
    tabs->SelectPage(1);
    EXPECT_EQ(0, WriteProperty(tabs, kVisible, {GetBooleanTDR(), &yes}));
    // No click and no key has given the text the focus. It has it from the request that was made
    // while the control was hidden.
    Type("abc");
    Key(XK_KP_Enter);
    EXPECT_EQ("abc", TextIn(text));
}

TEST_F(TabControlThreadTest, APageThatAProgramChoosesStaysWhenATextOnAnotherEnds) {
    StdString* const text = OpenTwoPages(0);
    for (const bool isShown : {false, true}) {  // the panel may learn of the new value later
        tabs->SelectPage(0);
        // The second round clicks behind the "a" of the first, so "b" is appended and the text
        // becomes "ab".
        ClickAt(isShown ? 90 : 40, 75);  // no double click
        Type(isShown ? "b" : "a");
        // Changes the number as a running program does, past SelectPage(). Without the display
        // below, the panel still shows page 0 when the text ends.
        auto* const value = static_cast<int32_t*>(tabs->owner->DataPtr(tabs, 0));
        *value = 1;
        if (isShown) tabs->owner->DisplayVal(nullptr, value, 0);
        // Ends the entry, which stores the text. That must not bring its page back: the value has
        // to stay at 1 in both rounds.
        CommitHeapKeyFocus(panel->heap);
        EXPECT_EQ(1, *value) << isShown;
        EXPECT_EQ(isShown ? "ab" : "a", TextIn(text));
    }
}

TEST_F(TabControlThreadTest, BetweenCaptionsAndImagesIsAGap) {
    AddPage("one");
    Open();
    // Measures the first tab with some flags added and takes them away again, so the measurements
    // don't affect one another.
    const auto width = [&](uint32_t flags) {
        row->objFlags |= flags;
        const Rect tab = row->Layout()[0].place;
        row->objFlags &= ~flags;
        return RectWidth(&tab);
    };
    const int32_t usual = width(TabArray::kCaptionsOnly);
    // The row has no part with images here, so the difference of 4 is the gap alone.
    EXPECT_EQ(usual + 4, width(TabArray::kImageBefore));
    EXPECT_EQ(usual + 4, width(TabArray::kImageBehind));
    EXPECT_EQ(usual, width(TabArray::kImageBefore | TabArray::kWidestTab)) << "they have margins for it";
}

TEST_F(TabControlThreadTest, CaptionsHaveRoomInOtherFonts) {
    AddPage("one");
    Label* const caption = static_cast<Label*>(FindPart(row, kTabCaptionPart));
    // A font of its own for the test, derived from that of the caption. It is used again for
    // measuring below and has to be disposed of after that.
    const int32_t large = TModifyFont(TGetFont(caption->textRec), nullptr, 40, 0, 0, kChangeSize);
    TSetFont(caption->textRec, large, kChangeSize, false);
    // The message tells the panel that fonts have changed. It is sent twice, and both times the
    // row must keep its size, for different reasons.
    ObjMessage message{};
    row->objFlags |= TabArray::kFixedTabs;
    oMessage(panel, kFontsMessage, message);
    EXPECT_EQ(kRow.top, row->frontRow.top) << "their author has set the size";
    row->objFlags &= ~uint32_t{TabArray::kFixedTabs};
    row->ShowTabs(false);
    oMessage(panel, kFontsMessage, message);
    EXPECT_EQ(kRow.top, row->frontRow.top) << "nobody sees them";
    // No further message is sent: showing the tabs has to make up for the change that came while
    // they were hidden.
    row->ShowTabs(true);
    Point letter;
    // Gives a lower limit for the height of a tab: that of one letter in the large font. It has to
    // be measured before the font goes.
    TTextSize(reinterpret_cast<const uint8_t*>("o"), 1, large, &letter);
    TDisposeFont(large);
    EXPECT_GT(row->SizeOfTab(0).v, letter.v);
    // The row makes room upwards. Its lower edge stays at 30, or it would cover the pages.
    EXPECT_EQ(kRow.bottom, row->frontRow.bottom) << "the pages begin there";
}

TEST_F(TabControlThreadTest, TabsWithoutRoomScrollOrMakeRows) {
    for (int i = 0; i < 9; i++) AddPage(("page " + std::to_string(i)).c_str());
    Open();
    // The pages whose tabs can be seen in full: tabs without a place have an empty rectangle, and
    // one at the end of the row may be cut off.
    const auto shown = [&] {
        std::vector<int32_t> pages;
        for (const TabArray::Tab& tab : row->Layout())
            if (!DEmptyRect(&tab.place) && !tab.isCutOff) pages.push_back(tab.page);
        return pages;
    };
    const std::vector<int32_t> first = shown();
    // The rest of the test means nothing if all nine tabs fit, so this stops it.
    ASSERT_LT(first.size(), 9u);
    EXPECT_EQ(0, first[0]);
    tabs->SelectPage(8);
    // The row scrolls just far enough for page 8 to be the last one in it. The captions differ by
    // one digit, so as many tabs fit as before.
    EXPECT_EQ(8, shown().back());
    EXPECT_EQ(first.size(), shown().size());
    ClickAt(175, 20);  // the arrow back
    // The arrow moves the choice, and not just the view, from page 8 to page 7.
    EXPECT_EQ(7, Value(tabs));
    ChooseLast(175, 20, 3);
    EXPECT_EQ(8, Value(tabs));
    tabs->SelectPage(7);

    row->objFlags |= TabArray::kSeveralRows;
    EXPECT_EQ(9u, shown().size());
    for (const TabArray::Tab& tab : row->Layout()) {
        // Further rows go upwards from the pages, so no tab may reach below 30.
        EXPECT_GE(kRow.bottom, tab.place.bottom);
        if (tab.page != 7) continue;
        // The front row is the one next to the pages. Choosing page 7 has to bring its row there,
        // though others contain more pages.
        EXPECT_EQ(kRow.top, tab.place.top);  // that of the page that shows lies at it
    }
}

TEST_F(TabControlThreadTest, ArrowsShowWhetherTheyLeadAnywhere) {
    for (int i = 0; i < 9; i++) AddPage(("page " + std::to_string(i)).c_str());
    MultiCosmetic* arrows[2];
    for (const int32_t id : {kDecrementPart, kIncrementPart}) {
        Part* const plain = FindPart(row, id);
        // A copy of the place, taken before the part leaves the list, for the arrow that replaces
        // it.
        const Rect place = plain->bounds;
        EXPECT_TRUE(ObjListRemove(row->partsList, plain));
        // Index 0 of the array is the arrow back, index 1 the one forward.
        auto* const arrow = arrows[id == kIncrementPart] = AddPart<MultiCosmetic>(row, kMultiCosmeticClass, id, place);
        // Six looks are needed because the highest index checked below is 5.
        arrow->entries = new MultiCosmetic::Entry[6]{};
        arrow->count = 6;
    }
    Open();
    // Messages are handled first, so that the arrows have had the chance to change.
    const auto looks = [&] {
        WindowsFixture::Pump();
        return std::pair(arrows[0]->index, arrows[1]->index);
    };
    // At page 0 nothing lies before, so the arrow back has look 2, and the one forward the usual
    // 0. In the middle both have 0, and a held arrow has 1.
    EXPECT_EQ(std::pair(int16_t{2}, int16_t{0}), looks());
    tabs->SelectPage(4);
    EXPECT_EQ(std::pair(int16_t{0}, int16_t{0}), looks());
    struct {
        WindHandle window;
        const MultiCosmetic* arrow;
        int whileHeld;
    } its = {window, arrows[1], 0};
    // Notes the look while the mouse button is down and then lets it go. It is posted before the
    // press so that it comes due during the hold.
    const UserProc letGo = [](uint64_t test, uint64_t, uint64_t, uint64_t) {
        auto* const all = reinterpret_cast<decltype(its)*>(test);
        all->whileHeld = all->arrow->index;
        SendButton(all->window, ButtonRelease, 185, 20);
    };
    ASSERT_EQ(0, PostUserProcAfterDelay(100, letGo, reinterpret_cast<uint64_t>(&its)));
    SendButton(window, ButtonPress, 185, 20);
    // The wait ends with any look other than 0; the check after it demands the held one.
    ASSERT_TRUE(WindowsFixture::PumpUntil([&] { return its.whileHeld; }));
    EXPECT_EQ(1, its.whileHeld);
    EXPECT_EQ(std::pair(int16_t{0}, int16_t{0}), looks());
    row->MoveTo(TabArray::kAtLeft);
    // At the left side the looks begin at 3. At the last page the arrow forward therefore has 5,
    // that is 3 and the 2 of an arrow that leads nowhere.
    EXPECT_EQ(std::pair(int16_t{3}, int16_t{3}), looks());
    tabs->SelectPage(8);
    EXPECT_EQ(5, looks().second);
}

TEST_F(TabControlThreadTest, KeysChoosePagesAndGoRoundOnThem) {
    StdBool* const first = AddPage("one");
    AddPage("two");
    AddPage("three");
    auto* const second = AddControl<StdBool>(panel, kBooleanClass, GetBooleanTDR(), {65, 20, 85, 60});
    AddPart<MultiCosmetic>(second, kMultiCosmeticClass, kButtonPart, second->bounds);
    MoveTo(tabs->PageAt(0), second);
    // Not hidden: the page keeps its place among the tabs, and the keys have to pass over it.
    tabs->Pages()[1].flags = PageInfo::kDisabled;
    Open();
    const auto focus = [this] { return HeapExtension(tabs->heap)->keyFocus; };
    // Null asks for the first control of the page. The last argument says whether to go round:
    // after the second one there is nothing without it, and before the first one comes the second
    // with it.
    EXPECT_EQ(first, TCPageNextDDO(tabs, nullptr, false));
    EXPECT_EQ(nullptr, TCPageNextDDO(tabs, second, false));
    EXPECT_EQ(second, TCPagePrevDDO(tabs, first, true));

    ASSERT_EQ(0, SetKeyFocus(tabs->heap, first, 0, nullptr));
    // From a control on a page, Tab stays among the controls of that page and goes round there.
    Key(XK_Tab);
    EXPECT_EQ(second, focus());
    Key(XK_Tab);
    EXPECT_EQ(first, focus());

    ASSERT_EQ(0, SetKeyFocus(tabs->heap, tabs, 0, nullptr));
    Key(XK_Right);
    // From page 0 the key passes page 1 and chooses 2. From there it goes round to 0, and the
    // other key takes the same way back.
    EXPECT_EQ(2, Value(tabs)) << "the second one is disabled";
    Key(XK_Right);
    EXPECT_EQ(0, Value(tabs));
    Key(XK_Left);
    EXPECT_EQ(2, Value(tabs));
}

TEST_F(TabControlThreadTest, TabGoesPastThePages) {
    StdBool* const onPage = AddPage("one");
    // Lies at 100 and below, clear of the tab control, which ends at 95. It stands for the next
    // control of the panel.
    auto* const beside = AddControl<StdBool>(panel, kBooleanClass, GetBooleanTDR(), {100, 20, 120, 60});
    AddPart<MultiCosmetic>(beside, kMultiCosmeticClass, kButtonPart, beside->bounds);
    AddPage("two");
    Open();
    ASSERT_EQ(0, SetKeyFocus(tabs->heap, beside, 0, nullptr));
    for (const KeySym key : {XK_Tab, XK_ISO_Left_Tab}) {
        // Starting from the control beside, either direction leads to the tabs and then back,
        // without stopping at the button on the page.
        for (BasicObject* const next : {static_cast<BasicObject*>(tabs), static_cast<BasicObject*>(beside)}) {
            Key(key, key == XK_Tab ? 0 : ShiftMask);
            EXPECT_EQ(next, HeapExtension(tabs->heap)->keyFocus);
        }
    }

    tabs->objFlags |= TabControl::kPassesFocusOn;  // through the page, and back the same way
    BasicObject* const way[] = {tabs, onPage, beside};
    for (const int step : {1, -1}) {
        // Index 2 is the control beside, which has the focus at this point. Forwards the indices
        // are 0, 1, 2, backwards 1, 0, 2. Six steps make two rounds, so the second direction
        // starts from the same control.
        for (int i = 0, at = 2; i < 6; i++) {
            Key(step > 0 ? XK_Tab : XK_ISO_Left_Tab, step > 0 ? 0 : ShiftMask);
            // The added 3 keeps the sum from becoming negative: from 0, a step back gives 2.
            at = (at + step + 3) % 3;
            EXPECT_EQ(way[at], HeapExtension(tabs->heap)->keyFocus) << step << " " << i;
        }
    }
    for (const uint32_t flag : {PageInfo::kDisabled, PageInfo::kGreyed}) {  // nobody may do anything there
        tabs->Pages()[0].flags = flag;
        // Covers both ways of moving by Tab and the way down into the page with Ctrl.
        for (const KeySym key : {XK_Tab, XK_Tab, XK_ISO_Left_Tab, XK_ISO_Left_Tab, XK_Down}) {
            Key(key, key == XK_Tab ? 0 : key == XK_Down ? ControlMask : ShiftMask);
            EXPECT_NE(onPage, HeapExtension(tabs->heap)->keyFocus) << key;
        }
    }
    beside->objFlags |= kObjGreyed;  // and the tabs keep the focus when nobody else takes it
    ASSERT_EQ(0, SetKeyFocus(tabs->heap, tabs, 0, nullptr));
    for (const KeySym key : {XK_Tab, XK_ISO_Left_Tab}) {
        Key(key, key == XK_Tab ? 0 : ShiftMask);
        EXPECT_EQ(tabs, HeapExtension(tabs->heap)->keyFocus) << key;
    }
}

// It would be drawn for ever.
TEST_F(TabControlThreadTest, ADamagedRowMayNotFitItsTabs) {
    // The row looks for its parts by number. This one gives up its number, so that the control
    // added next is found in its place.
    FindPart(row, kTabEditPart)->partID = kFramePart;
    auto* const stiff = AddPart<StdBool>(row, kBooleanClass, kTabEditPart, {10, 10, 20, 20});
    // The master of this part is the part itself, so following masters from it would go round
    // without end.
    AddPart<Cosmetic>(stiff, kCosmeticClass, kButtonPart, {10, 10, 20, 20})->masterPart = kButtonPart;  // itself
    AddPage("one");
    Open();
    // The test gets here only if opening and drawing have come to an end.
    EXPECT_TRUE(ObjIsShown(row));
}

// Panels keep the parts of the tabs as hidden, and not the whole row, which has the frame around the pages as well.
TEST_F(TabControlThreadTest, HiddenTabsTakeNoClicks) {
    constexpr uint32_t kShowsTabs = 0x24DEB40E, kShowsSelector = 0x3E91000;
    AddPage("one");
    AddPage("two");
    // Two parts are hidden while the row itself is not, so a check of the row's own flag would let
    // the click through.
    for (const int32_t id : {kTabStripPart, kTabCaptionPart}) FindPart(row, id)->objFlags |= kObjHidden;
    Open();
    ClickTab(1);
    EXPECT_EQ(0, Value(tabs));
    uint8_t shows = 1;
    // One property brings back both parts, and the tabs take clicks again. The other property,
    // below, hides them as well.
    EXPECT_EQ(0, WriteProperty(tabs, kShowsTabs, {GetBooleanTDR(), &shows}));
    ClickTab(1);
    EXPECT_EQ(1, Value(tabs));
    shows = 0;
    EXPECT_EQ(0, WriteProperty(tabs, kShowsSelector, {GetBooleanTDR(), &shows}));
    ClickTab(0);
    EXPECT_EQ(1, Value(tabs));
}

// Also outside of where the control was.
TEST_F(TabControlThreadTest, TabsAreSeenAndReachedAtEachSide) {
    constexpr uint32_t kSide = 0x24DEB411;
    constexpr Rect kSmall = {20, 50, 72, 150};
    AddPage("i");
    AddPage("j");
    for (const int32_t id : {kIncrementPart, kDecrementPart}) FindPart(row, id)->objFlags |= kObjHidden;
    // Makes the pages smaller on each side, so there is space in the window for tabs below, to the
    // left and to the right.
    FindPart(tabs, kContentPart)->Size(&kSmall, 0);
    Open();
    for (int32_t side : {1, 2, 3}) {
        EXPECT_EQ(0, WriteProperty(tabs, kSide, {GetInt32TDR(), &side}));
        // The pages clicked are 1, 0 and 1, and the first choice is 0. So each click has to change
        // the value, and none can succeed by doing nothing.
        ClickTab(side & 1);
        EXPECT_EQ(side & 1, Value(tabs)) << side;
        Rect tab = row->Layout()[0].place;
        // Leaves out the edge of the tab, whose dark lines would otherwise be counted as its
        // caption.
        DInsetRect(&tab, 4, 4);
        int dark = 0;  // pixels of its caption
        for (int y = tab.top; y < tab.bottom; y++)
            for (int x = tab.left; x < tab.right; x++) dark += !WindowsFixture::PixelAt(window, x, y);
        EXPECT_LT(0, dark) << side;
    }
}

TEST_F(TabControlThreadTest, TabsOfTheDesktopKeepItsColorsAndTheirSide) {
    constexpr uint32_t kColor = 0x24DEB40A, kOwnColors = 0x24DEB40C, kSide = 0x24DEB411, kColorOfPage = 0x18044C0B;
    constexpr int32_t kDesktopFrame = 301, kPlainFrame = 346;
    AddPage("one");
    auto* const frame = AddPart<Cosmetic>(row, kCosmeticClass, kFramePart, kContent);
    // The expected error also picks the frame: with 1131 it is the image that keeps the desktop's
    // look, with 0 the plain one, which allows the changes.
    for (const MgErr expected : {1131, 0}) {
        frame->image = GetPanelImage(expected ? kDesktopFrame : kPlainFrame);
        int32_t value = 1;
        for (const uint32_t id : {kColor, kSide})
            EXPECT_EQ(expected, WriteProperty(tabs, id, {GetInt32TDR(), &value})) << id;
        EXPECT_EQ(expected, WriteProperty(tabs, kOwnColors, {GetBooleanTDR(), &value}));
        EXPECT_EQ(expected, WriteProperty(tabs->PageAt(0), kColorOfPage, {GetInt32TDR(), &value}));
        // The side was requested in both rounds. The flag for tabs at the top is still set after
        // the refusal and gone after the success.
        EXPECT_EQ(bool(expected), bool(row->objFlags & TabArray::kOnTop));
    }
}

TEST_F(TabControlThreadTest, TheFarthestOfSeveralRowsLiesAtAFrame) {
    constexpr Rect kSmall = {20, 50, 60, 150};
    for (int i = 0; i < 4; i++) AddPage("i");
    FindPart(tabs, kContentPart)->Size(&kSmall, 0);
    AddPart<Cosmetic>(row, kCosmeticClass, kFramePart, kSmall)->image = GetPanelImage(346);  // a plain area
    row->objFlags |= TabArray::kSeveralRows | TabArray::kFixedTabs | TabArray::kOwnColors;
    // The pages are 100 wide, so two tabs of 40 fit in a row: pages 0 and 1 are in the near one, 2
    // and 3 in the far one.
    row->tabWidth = 40;
    tabs->Pages()[3].backColor = tabs->Pages()[3].textColor = 0x00FF00;
    row->MoveTo(TabArray::kAtBottom);
    Open();
    // From here on the name stands for the layout and hides the control of the fixture.
    const std::vector<TabArray::Tab> tabs = row->Layout();
    const Rect &near = tabs[1].place, &far = tabs[3].place;
    ASSERT_EQ(near.bottom, far.top);
    // The edge where the far row begins is drawn in the color of page 3. In the near row, the
    // point 4 below the edge must show a tab and not that color.
    EXPECT_EQ(0x00FF00u, WindowsFixture::PixelAt(window, (far.left + far.right) / 2, far.top));
    EXPECT_NE(0x00FF00u, WindowsFixture::PixelAt(window, (near.left + near.right) / 2, near.top + 4)) << "a tab";
}

// With other fonts there may be more rows than when the panel was saved.
TEST_F(TabControlThreadTest, EachRowOfTabsTakesClicks) {
    constexpr Rect kPages = {10, 10, 50, 190};
    for (int i = 0; i < 4; i++) AddPage("i");
    FindPart(tabs, kContentPart)->Size(&kPages, 0);
    row->objFlags |= TabArray::kSeveralRows | TabArray::kFixedTabs;
    // The pages are 180 wide, so two tabs of 80 fit in a row and four pages need two rows.
    row->tabWidth = 80;
    row->MoveTo(TabArray::kAtBottom);
    // The bounds are set to the pages alone. The rows below them lie outside, and a click there
    // has to find the tabs all the same.
    static_cast<DDO*>(TypeDefOrControl(tabs))->bounds = kPages;
    Open();
    // One page from each row; the first choice is 0, so both clicks change the value.
    for (const int32_t page : {3, 0}) {
        ClickTab(page);
        EXPECT_EQ(page, Value(tabs));
    }
}
ALSO_WITH_TYPE_DEFS(TabControlThreadTest, EachRowOfTabsTakesClicks);

TEST_F(TabControlThreadTest, TheRowFollowsPagesThatGrow) {
    enum : uint32_t { kPageWidth = 0x24DEB405, kPageHeight, kSide = 0x24DEB411 };
    AddPage("one");
    constexpr int16_t kWithAllEdges = 0xF0;
    AddPart<Cosmetic>(row, kCosmeticClass, kFramePart, kContent);
    row->masterPart = kContentPart;
    row->howGrow = kWithAllEdges;
    // The qualified name calls the version in DDO itself, past any override in TabControl.
    tabs->DDO::Size(nullptr, 0);
    Open();
    // The size of kContent: 190 less 10, and 95 less 30. They grow by 10 and 5 for each side, so
    // the last side ends with 220 by 85.
    int32_t width = 180, height = 65;
    for (int32_t side : {0, 1, 2, 3}) {
        WriteProperty(tabs, kSide, {GetInt32TDR(), &side});
        EXPECT_EQ(0, WriteProperty(tabs, kPageWidth, {GetInt32TDR(), &(width += 10)}));
        EXPECT_EQ(0, WriteProperty(tabs, kPageHeight, {GetInt32TDR(), &(height += 5)}));
        const Rect &pages = FindPart(tabs, kContentPart)->bounds, &front = row->frontRow;
        EXPECT_EQ(height, RectHeight(&pages));
        const bool isLevel = side < 2;
        // Tabs above or below have to reach as far right as the pages do, and tabs at the left or
        // right as far down.
        EXPECT_EQ(isLevel ? pages.right : pages.bottom, isLevel ? front.right : front.bottom) << side;
        // The gap between the row and the edge of the pages that it lies at, in the order of the
        // side numbers: above, below, left, right. It has to be 0 on the side in use.
        const int distances[] = {pages.top - front.bottom, front.top - pages.bottom, pages.left - front.right,
                                 front.left - pages.right};
        EXPECT_EQ(0, distances[side]) << side;
    }
}

TEST_F(TabControlThreadTest, PagesHaveTheirColors) {
    enum : uint32_t { kColor = 0x24DEB40A, kOwnColors = 0x24DEB40C, kPageColor = 0x18044C0B };
    AddPage("one");
    AddPage("two");
    AddPart<Cosmetic>(row, kCosmeticClass, kFramePart, kContent)->image = GetPanelImage(346);  // a plain area
    Open();
    // The point is on the page, below and to the right of its button. Messages are handled first,
    // so that a change of color has been drawn.
    const auto color = [&] {
        WindowsFixture::Pump();
        return WindowsFixture::PixelAt(window, 100, 80);
    };
    uint8_t yes = 1;
    int32_t green = 0x00FF00, red = 0xFF0000;
    EXPECT_EQ(0, WriteProperty(tabs, kColor, {GetInt32TDR(), &green}));
    EXPECT_EQ(0x00FF00u, color());
    EXPECT_EQ(0, WriteProperty(tabs, kOwnColors, {GetBooleanTDR(), &yes}));
    EXPECT_EQ(0, WriteProperty(tabs->PageAt(1), kPageColor, {GetInt32TDR(), &red}));
    // Page 0 shows, so the color of page 1 must not be seen until its tab is clicked.
    EXPECT_NE(0xFF0000u, color());
    ClickTab(1);
    EXPECT_EQ(0xFF0000u, color());
}

// A window that is dragged by its corner grows by a pixel or two at a time.
TEST_F(TabControlThreadTest, WhatLiesOnPagesScalesWithThem) {
    const StdBool* const buttons[] = {AddPage("one"), AddPage("two")};
    Pane* const pane = panel->GetPane();
    pane->paneFlags |= Pane::kScalesObjects | Pane::kKeepsTop | Pane::kKeepsLeft;
    Open();
    // Goes from one height to the other by 1 at a time, with the width twice the height. If each
    // step rounded the places of the last one, a hundred steps would add up to a visible error.
    const auto drag = [&](int16_t from, int16_t to) {
        for (int16_t height = from; height != to;) {
            height = int16_t(height + (to > from ? 1 : -1));
            const Rect r = {0, 0, height, int16_t(2 * height)};
            pane->Size(&r, 0);
        }
    };
    drag(100, 200);
    constexpr Rect kTwice = {2 * kButton.top, 2 * kButton.left, 2 * kButton.bottom, 2 * kButton.right};
    // Both pages are checked, although only one shows. The double of kButton is 80, 40, 120, 120.
    for (const StdBool* const button : buttons) EXPECT_TRUE(DEqualRect(&kTwice, &button->bounds));
    drag(200, 100);
    // The way back has to end at exactly the first place, not just close to it.
    for (const StdBool* const button : buttons) EXPECT_TRUE(DEqualRect(&kButton, &button->bounds));
}

TEST_F(TabControlThreadTest, TheDisplayOfItsNumberChoosesPages) {
    constexpr Rect kPages = {30, 10, 65, 190}, kDisplay = {72, 100, 92, 160};
    for (const char* const caption : {"one", "two", "three"}) AddPage(caption);
    // The display lies at 72 to 92, so the pages have to end before that.
    FindPart(tabs, kContentPart)->Size(&kPages, 0);
    auto* const display = AddPart<StdNumeric>(tabs, kNumericClass, kValueDisplayPart, kDisplay);
    ShowNumber(display, kDisplay);
    Open();
    const Rect last = row->Layout()[2].place;
    // The point is one pixel above the last tab. The chosen tab is larger than its place and
    // covers it, which the check at the end uses.
    const uint32_t before = WindowsFixture::PixelAt(window, last.left + 10, last.top - 1);
    ClickAt(120, 80);
    Type("7");  // there are three
    Key(XK_KP_Enter);
    // 7 is too large, so the last page, 2, is taken.
    EXPECT_EQ(2, Value(tabs));
    EXPECT_NE(before, WindowsFixture::PixelAt(window, last.left + 10, last.top - 1)) << "it shows as selected";
}

using TabEventsThreadTest = EventPanelTest;

TEST_F(TabEventsThreadTest, ProgramsLearnWhichPageTheUserChooses) {
    constexpr Rect kRow = {40, 10, 60, 190}, kPages = {60, 10, 95, 190};
    // This fixture has no tab control of its own. The control goes into the root of the panel's
    // heap, and its pages need neither captions nor buttons.
    auto* const root = static_cast<SuperCluster*>(HeapExtension(Panel())->root);
    auto* const tabs = AddControl<TabControl>(root, kTabControlClass, GetUInt32TDR(), {40, 10, 95, 190});
    auto* const row = AddPart<TabArray>(tabs, kTabArrayClass, kTabPagePart, kRow);
    row->frontRow = kRow;
    row->objFlags |= TabArray::kOnTop;
    AddPart<Cosmetic>(tabs, kCosmeticClass, kContentPart, kPages);
    tabs->pageList = NewObjList(tabs->heap, 0);
    for (int i = 0; i < 2; i++) {
        BasicObject* const page = NewObject(tabs->heap, 0, kPageClass);
        page->owner = tabs;
        ASSERT_EQ(0, ObjListInsert(&tabs->pageList, page, ObjList::kAtEnd));
    }
    // Waits for a change of value of this one control, named by its uid. The 3 is what Take() has
    // to give back when the event arrives.
    EventStructure events(Header(), {{3, 0, kValueChangeEvent, kOfControl, tabs->uid}});
    const Rect second = row->Layout()[1].place;
    Click(window, second.left + 5, second.top + 5);
    WindowsFixture::Pump();
    ASSERT_EQ(3, events.Take());
    // The event has both numbers: the change is from page 0 to page 1.
    EXPECT_EQ(0u, *static_cast<const uint32_t*>(events.Event<ValueChangedD>().oldValue));
    EXPECT_EQ(1u, *static_cast<const uint32_t*>(events.Event<ValueChangedD>().newValue));
    events.Done();
    EndProgram();
}

TEST_F(TabControlThreadTest, ProgramsChangeHowTabsLook) {
    enum {
        kSizing = 0x24DEB400,
        kTabWidth = 0x24DEB407,
        kTabHeight,
        kPageWidth = 0x24DEB405,
        kContents = 0x24DEB410,
        kSide
    };
    for (const char* const caption : {"one", "two"}) AddPage(caption);
    auto* const images = AddPart<BigMultiCosmetic>(row, kBigMultiCosmeticClass, 99, {});
    images->entries = new MultiCosmetic::Entry[2]();
    images->count = 2;
    // Entry 1 belongs to page 1: a green area 30 wide and 12 high. Entry 0 stays empty.
    images->entries[1] = {{0, 0, 12, 30}, 0x00FF00, 0x00FF00, GetPanelImage(346)};
    row->objFlags |= TabArray::kCaptionsOnly;
    Open();
    PropRequest number(GetInt32TDR());
    // Writes a number to a property of the tab control, lets it be drawn, and gives back the error
    // of the request.
    const auto write = [&](uint32_t id, int32_t value) {
        number.value.SetInt32(value);
        number.Write(tabs, {id});
        WindowsFixture::Pump();
        return number.error;
    };
    const Point plain = row->SizeOfTab(1);
    // A copy, to put back the caption and the flags after the try with two bytes per letter.
    const PageInfo before = tabs->Pages()[1];
    tabs->Pages()[1].caption = {'t', 0, 'w', 0, 'o', 0};
    const int32_t asBytes = row->SizeOfTab(1).h;
    tabs->Pages()[1].flags |= PageInfo::kUTF16;
    EXPECT_LT(row->SizeOfTab(1).h, asBytes) << "three letters, not six";
    tabs->Pages()[1] = before;
    EXPECT_EQ(0, write(kContents, 3));  // the image, then the caption
    // 30 for the width of the image and 4 for the gap before the caption.
    EXPECT_EQ(plain.h + 34, row->SizeOfTab(1).h);
    const Rect tab = row->Layout()[1].place;
    const int32_t middle = (tab.top + tab.bottom) / 2;
    EXPECT_EQ(0x00FF00u, WindowsFixture::PixelAt(window, tab.left + 14, middle));
    EXPECT_NE(0xFFFFFFu, WindowsFixture::PixelAt(window, tab.right - 4, middle)) << "the caption keeps its margin";

    // The arrows are 10 wide each and need 20 together, so 18 is refused.
    EXPECT_EQ(1077, write(kPageWidth, 18)) << "the arrows of the row need more";
    // A width for the tabs is refused with the same error until the sizing is set to 2, which
    // makes the next try succeed.
    EXPECT_EQ(1077, write(kTabWidth, 50)) << "they have no common size";
    EXPECT_EQ(0, write(kSizing, 2));
    EXPECT_EQ(0, write(kTabWidth, 50));
    row->SetFlags(row->objFlags | TabArray::kFillsRow);
    EXPECT_EQ(0, write(kTabHeight, 24));
    EXPECT_EQ(24, row->SizeOfTab(0).v);
    // A reference, so the later checks see the arrow as it is then.
    const Rect& arrow = FindPart(row, kIncrementPart)->bounds;
    EXPECT_EQ(24, RectHeight(&arrow));
    EXPECT_EQ(0, write(kTabHeight, 1));
    EXPECT_EQ(0, write(kTabHeight, 24));
    // At a height of 1 the arrow is nearly gone. It must not lose its width by that, since it
    // grows back afterwards.
    EXPECT_EQ(10, RectWidth(&arrow)) << "as before";
    row->SetFlags(row->objFlags & ~uint32_t{TabArray::kFillsRow});
    // The width set earlier has outlived the time in which the tabs filled the row.
    EXPECT_EQ(50, row->SizeOfTab(0).h);

    EXPECT_EQ(0, write(kSide, 1));
    EXPECT_EQ(kContent.bottom, row->frontRow.top);
    EXPECT_EQ(0, write(kSide, 2));
    EXPECT_EQ(kContent.left, row->frontRow.right);
    // At the left the tabs stand upright, so they are higher than wide. The arrows turn with them:
    // their 10 now lies in the height.
    EXPECT_LT(row->SizeOfTab(0).h, row->SizeOfTab(0).v);
    EXPECT_EQ(10, RectHeight(&arrow));
    // The comma makes sure that the property is read before its value is looked at.
    EXPECT_EQ(2, (number.Read(tabs, {kSide}), number.value.GetInt32()));
}

// Also the chosen tab, which is larger than its place.
TEST_F(TabControlThreadTest, NothingStaysWhereTheyWere) {
    for (const char* const caption : {"one", "two"}) AddPage(caption);
    Open();
    // The count has to be 0 before anything changes, or the later ones would say nothing.
    ASSERT_EQ(0u, PixelsLeftBehind(window));
    constexpr uint32_t kVisible = 0x6332000, kLeft = 0x632A801, kValue = 0x6332012;
    // The control is hidden and shown again before it moves and changes its page, so the last two
    // steps happen while it can be seen.
    for (const auto& [id, value] : {std::pair(kVisible, 0), {kVisible, 1}, {kLeft, 15}, {kValue, 1}}) {
        // Visibility takes a Boolean, the place and the value a number.
        QXLocalValue wanted(id == kVisible ? GetBooleanTDR() : GetUInt32TDR());
        wanted.SetInt32(value);
        EXPECT_EQ(0, WriteProperty(tabs, id, wanted));
        EXPECT_EQ(0u, PixelsLeftBehind(window)) << std::hex << id << ' ' << value;
    }
}

TEST_F(TabControlThreadTest, NobodyTypesOnAPageThatAProgramDisables) {
    constexpr uint32_t kEnabledState = 0x18044C00;
    StdString* const text = OpenTwoPages(0);
    ClickAt(40, 75);
    Type("abc");
    QXLocalValue disabled(GetInt32TDR());
    disabled.SetInt32(1);
    EXPECT_EQ(0, WriteProperty(tabs->PageAt(0), kEnabledState, disabled));
    // Disabling the page first takes over what was typed; what comes later is dropped.
    EXPECT_EQ("abc", TextIn(text));
    Type("d");
    Key(XK_KP_Enter);
    EXPECT_EQ("abc", TextIn(text));
}

TEST_F(TabControlThreadTest, WhatProgramsChangeOnAHiddenPageDrawsNothing) {
    StdBool* const shown = AddPage("one");
    StdBool* const hidden = AddPage("two");
    Open();
    constexpr uint32_t kVisible = 0x6332000;
    QXLocalValue off(GetBooleanTDR());
    // The value is false from the start, so this hides the button. The hidden page comes first,
    // since the change on the shown one leaves a region to update.
    EXPECT_EQ(0, WriteProperty(hidden, kVisible, off));
    EXPECT_FALSE((*window)->updateRegion);
    EXPECT_EQ(0, WriteProperty(shown, kVisible, off));
    EXPECT_TRUE((*window)->updateRegion);
}

// A picture keeps what it shows: each one adds to it.
TEST_F(TabControlThreadTest, PicturesFollowTheirProgramsOnHiddenPages) {
    AddPage("one");
    AddPage("two");
    constexpr Rect kPlace = {65, 20, 85, 100};
    auto* const picture = AddControl<StdPicture>(panel, kPictureClass, GetPictTDR(), kPlace);
    auto* const content = AddPart<Cosmetic>(picture, kCosmeticClass, kContentPart, kPlace);
    content->image = GetPanelImage(346);
    content->fgColor = content->bgColor = 0xFFFFFF;
    content->objFlags |= 0x2;
    MoveTo(tabs->PageAt(1), picture);
    Open();
    // Gives the picture a new value that paints one square of 10 by 10, and displays it. A lambda
    // without a result is needed for ASSERT_EQ, which returns nothing.
    const auto send = [&](int16_t left, uint32_t color) {
        const std::string operations = PaintedRect({5, left, 15, int16_t(left + 10)}, color);
        auto* const value = static_cast<LStrHandle*>(picture->owner->DataPtr(picture, 0));
        ASSERT_EQ(0, LStrFromPtr(value, int32_t(operations.size()), operations.data()));
        oDisplayVal(picture->owner, nullptr, value, 0);
        WindowsFixture::Pump();
    };
    ClickTab(1);
    send(10, 0xFF0000);
    // The picture begins at (20, 65) and the square at (10, 5) within it, so its middle is at 35,
    // 75. Those at 30 and 50 have theirs at 55 and 75.
    EXPECT_EQ(0xFF0000u, WindowsFixture::PixelAt(window, 35, 75));
    ClickTab(0);
    // Two values arrive while the page is hidden, and the second replaces the first in the data.
    // Drawing just the latest when the page comes back would lose the blue square.
    send(30, 0x0000FF);
    send(50, 0x00FF00);
    ClickTab(1);
    EXPECT_EQ(0xFF0000u, WindowsFixture::PixelAt(window, 35, 75));
    EXPECT_EQ(0x0000FFu, WindowsFixture::PixelAt(window, 55, 75));
    EXPECT_EQ(0x00FF00u, WindowsFixture::PixelAt(window, 75, 75));
}

}  // namespace
