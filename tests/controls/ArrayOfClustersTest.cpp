// Arrays whose elements have controls in them.
#include "controls/ArrayOfClusters.h"

#include "AppTexts.h"
#include "controls/ArrayOnPanel.h"
#include "controls/Boolean.h"
#include "controls/Ring.h"
#include "controls/String.h"
#include "controls/TabControl.h"
#include "heapobjs/CoordSystems.h"
#include "menus/MenuItems.h"
#include "mgcore/StringUtils.h"
#include "panel/KeyFocus.h"
#include "panel/WindowPicture.h"
#include "panelmenus/MenuDefinitions.h"
#include "tables/Listbox.h"
#include "tables/TableOnPanel.h"
#include "tdcore/TDCluster.h"

namespace {

// One cluster control, with one set of inner controls, stands for all elements. What the user does
// or sees in one element must therefore be kept apart from the others, and the tests compare data
// and pixels of both.
class ArrayOfClustersThreadTest : public TextOnPanelTest {
protected:
    // Type and address are asked for anew on each call, so a test that has changed the size of the
    // array should call it again and not keep the old pointer.
    static QXDataPtr Value(IndexArray* array) { return {ObjGetTDR(array), array->owner->DataPtr(array, kDataWritten)}; }
    static constexpr int kRowOfList = 16;
    // Two elements, each with a list of four items.
    IndexArray* AddLists(const TDImpPtr& selection, uint32_t flags) const {
        // Three rows of kRowOfList fit into the 48 pixels. A click at 2 * 16 + 8 = 40 lies in the
        // middle of the third, which is item 2.
        constexpr Rect kList = {0, 5, 48, 105};
        IndexArray* const array =
            AddArrayOfClusters(panel, (MakeClusterTD() << selection).Canonical(), {0, 50, 50, 195}, 2);
        auto* const list = AddToClusters<Listbox>(array, kListboxControlClass, selection, kList);
        AddTableParts(list, kList, false);
        list->tableFlags = BaseTable::kNoRowLines | BaseTable::kNoColumnLines;
        list->listboxFlags = flags;
        // -1 is the index of no item, so a key or click in a test can't go on from a row that was
        // set up here.
        list->focusRow = list->lastSelRow = -1;
        list->Data().texts.Resize(4, 1);
        EXPECT_EQ(0, Value(array).SetArraySize(2));
        return array;
    }
};

TEST_F(ArrayOfClustersThreadTest, TheMenuOfAnInnerArrayIsForWhatTheMousePointsTo) {
    // The cluster begins at x = 50 and the inner array 10 further on, so its cells begin at 60 and
    // x = 120 is the middle of the second number. Likewise y = 20 + 10 + 10 = 40, and a cell of
    // the outer array is 40 high, so 80 is the same place in the next cluster.
    constexpr int kSecond = 60 + kArrayCellWidth + 20, kMiddle = 40, kNextCell = 40;
    constexpr Rect kInner = {10, 10, 10 + kArrayCellHeight, 10 + 3 * kArrayCellWidth};
    constexpr KeySym kInsert[] = {XK_End, XK_Up, XK_Return};
    constexpr KeySym kClose[] = {XK_Escape};
    constexpr int32_t kNumbers[] = {1, 2, 3};
    const AppTexts texts;
    ShutDownQXMenuMgr();  // other tests have menus without texts
    const TDImpPtr numbers = MakeArrayTD(1, GetInt32TDR());
    IndexArray* const array = AddArrayOfClusters(panel, (MakeClusterTD() << numbers).Canonical(), {20, 50, 60, 200}, 2);
    auto* const inner = AddToClusters<IndexArray>(array, kArrayClass, numbers, kInner);
    AddPart<Cosmetic>(inner, kCosmeticClass, kContentPart, kInner);
    AddNumberTo(inner, 0, 0, {10, 10, 10 + kArrayCellHeight, 10 + kArrayCellWidth});
    inner->lastCell = {0, 2};
    // With one element in two cells, the second cluster that is shown lies behind the end of the
    // data. The last menu is opened there.
    ASSERT_EQ(0, Value(array).SetArraySize(1));
    ASSERT_EQ(0, Value(array).Element(0).Element(0).SetNumericArray(kTCInt32, kNumbers, 3));
    Open();
    ChooseInMenu(kInsert, kSecond, kMiddle, 3);
    const QXDataPtr its = Value(array).Element(0).Element(0);
    EXPECT_EQ(4, its.ArrayElementCount());
    // The new number goes in front of the one under the mouse, so 1, 2, 3 becomes 1, 0, 2, 3.
    EXPECT_EQ(0, its.Element(1).GetInt32());
    ChooseInMenu(kClose, kSecond, kMiddle + kNextCell, 3);
    EXPECT_EQ(1, Value(array).ArrayElementCount()) << "a menu that is only opened changes nothing";
    ShutDownQXMenuMgr();
}

TEST_F(ArrayOfClustersThreadTest, ItsMenuOffersNoTextOfTheData) {
    constexpr uint64_t kDataToClipboard = 1501;
    const AppTexts texts;
    const TDImpPtr type = (MakeClusterTD() << GetInt32TDR()).Canonical();
    IndexArray* const array = AddArrayOfClusters(panel, type, {20, 50, 60, 200}, 2);
    ASSERT_EQ(0, Value(array).SetArraySize(1));
    Open();
    BaseMenu* menu = nullptr;
    ASSERT_EQ(0, NewListMenu(&menu, nullptr, 1));
    ActionRecord record;
    record.popUp = {{menu, menu}, 1, 0, kBuildMenuForRunning, -1, 0, nullptr};
    // Nothing is shown here: the call with this phase only puts the items into the menu that the
    // test has made and must dispose of itself.
    array->InternalPopUp(record);
    const int32_t at = MenuFindItem(menu, kDataToClipboard);
    EXPECT_LT(0, at);
    // The item is there but can't be chosen. EXPECT_LT doesn't end the test, so the position is
    // checked again before an item is asked for.
    EXPECT_FALSE(at > 0 && MenuGetItem(menu, at)->IsEnabled());
    DisposeMenu(menu);
}

TEST_F(ArrayOfClustersThreadTest, ARadioButtonThatNewElementsHavePressedAddsOne) {
    // The value of an element is the number of its pressed button, so a new element with the value
    // 0 already shows the first one as pressed.
    IndexArray* const array = AddArrayOfClusters(panel, GetInt32TDR(), {20, 50, 80, 200}, 2, kRadioButtonsClass);
    for (const int16_t top : {5, 30}) {
        const Rect place = {top, 10, int16_t(top + 20), 60};
        auto* const button = AddToClusters<StdBool>(array, kBooleanClass, GetBooleanTDR(), place);
        AddPart<Cosmetic>(button, kCosmeticClass, kButtonPart, place);
    }
    Open();
    // This is 35 - 20 = 15 below the top of the first cell, within the first button (5 to 25). The
    // click leaves the value at 0, yet it must add the element.
    ClickAt(70, 35);
    ASSERT_EQ(1, Value(array).ArrayElementCount());
    EXPECT_EQ(0, Value(array).Element(0).GetInt32());
}

TEST_F(ArrayOfClustersThreadTest, AfterTheMenuOfARingTypingGoesOnInTheElementWhereItWas) {
    constexpr Rect kText = {10, 5, 30, 65}, kRing = {10, 70, 30, 140};
    const TDImpPtr type = (MakeClusterTD() << GetStringTDR() << GetInt32TDR()).Canonical();
    IndexArray* const array = AddArrayOfClusters(panel, type, {20, 50, 55, 195}, 2);
    AddText(AddToClusters<StdString>(array, kStringClass, GetStringTDR(), kText), kTextPart, kText, kEditable);
    auto* const ring = AddToClusters<StdRing>(array, kRingClass, GetInt32TDR(), kRing);
    auto* const items = static_cast<MultiLabel*>(AddText(ring, kRingTextPart, kRing, kWrapWords, kMultiLabelClass));
    // Two empty texts are enough: the last item has index 1, which differs from the 0 that both
    // elements start with.
    ASSERT_EQ(0, CPStrSetEmptyCount(&items->buf, 2));
    items->index = -1;
    AddText(ring, kNumberTextPart, kRing, kWrapWords | kEditable, kNumericLabelClass)->objFlags |= kObjHidden;
    ASSERT_EQ(0, ring->InspectState());
    ASSERT_EQ(0, Value(array).SetArraySize(2));
    Open();
    ClickAt(70, 75);  // in the second element
    Type("ab");
    // The cells are 35 high, so y = 40 is the ring of the first element, while the text being
    // typed is in the second. The one cluster control has to go there and come back.
    ChooseLast(150, 40);
    Type("c");
    Key(XK_KP_Enter);
    std::string typed;
    EXPECT_EQ(0, Value(array).Element(1).Element(0).GetString(&typed));
    // Had the caret not returned to the second element and to its place behind "ab", the "c" would
    // be missing here or stand elsewhere.
    EXPECT_EQ("abc", typed);
    EXPECT_EQ(1, Value(array).Element(0).Element(1).GetInt32());
}

// One control draws all rows. Where only some are drawn again, the user must still find the text of the others.
TEST_F(ArrayOfClustersThreadTest, TheElementKeepsItsTextWhileOtherRowsAreDrawn) {
    // The rows are at 20 to 55 and 55 to 90. The first rectangle lies within the first row; the
    // other is the lower right corner of the second row and doesn't touch its text, which ends at
    // x = 155.
    constexpr Rect kText = {10, 5, 30, 105}, kFirstRow = {30, 60, 45, 100}, kEdgeOfSecond = {88, 190, 90, 195};
    IndexArray* const array =
        AddArrayOfClusters(panel, (MakeClusterTD() << GetStringTDR()).Canonical(), {20, 50, 55, 195}, 2);
    auto* const string = AddToClusters<StdString>(array, kStringClass, GetStringTDR(), kText);
    const Label* const text = AddText(string, kTextPart, kText, kEditable);
    ASSERT_EQ(0, Value(array).SetArraySize(2));
    ASSERT_EQ(0, Value(array).Element(0).Element(0).SetString("first"));
    ASSERT_EQ(0, Value(array).Element(1).Element(0).SetString("second"));
    Open();
    ClickAt(70, 75);
    // A click outside the array ends the typing, but the control still belongs to the second
    // element.
    ClickAt(10, 10);
    WInvalRect(window, &kFirstRow);
    WindowsFixture::Pump();
    EXPECT_EQ("second", StrOf(text->GetText()));
    WInvalRect(window, &kFirstRow);
    // Now the second row is drawn too, but only at a corner without text. Its text must be put
    // back into the control all the same.
    WInvalRect(window, &kEdgeOfSecond);
    WindowsFixture::Pump();
    EXPECT_EQ("second", StrOf(text->GetText()));
}

TEST_F(ArrayOfClustersThreadTest, LongTextsAreScrolledInTheirElementAlone) {
    constexpr int kCell = 50;
    constexpr Rect kTexts[] = {{5, 5, 45, 65}, {5, 75, 45, 135}};
    const TDImpPtr type = (MakeClusterTD() << GetStringTDR() << GetStringTDR()).Canonical();
    IndexArray* const array = AddArrayOfClusters(panel, type, {0, 50, kCell, 195}, 2);
    const Label* labels[2];
    ASSERT_EQ(0, Value(array).SetArraySize(2));
    for (int32_t i = 0; i < 2; i++) {
        auto* const string = AddToClusters<StdString>(array, kStringClass, GetStringTDR(), kTexts[i]);
        string->mouseWheelSupport = 3;
        labels[i] = AddText(string, kTextPart, kTexts[i], kWrapWords | kVerticalBar);
        for (int32_t row = 0; row < 2; row++)
            EXPECT_EQ(0, Value(array).Element(row).Element(i).SetString("one\ntwo\nthree\nfour\nfive\nsix\nseven"));
    }
    Open();
    // The elements are 50 pixels high each, so in a window 100 pixels high the lower half of the
    // picture is the second element.
    const auto second = [this] {
        const std::vector<uint32_t> all = PictureOf(window);
        return std::vector<uint32_t>(all.begin() + ptrdiff_t(all.size() / 2), all.end());
    };
    const std::vector<uint32_t> before = second();
    for (const Rect& text : kTexts) {
        const int x = 50 + text.left + 20;
        // The wheel counts for what the mouse is over, so the pointer is moved there first. Button
        // 5 of X is the wheel turned down.
        for (const int beside : {0, 10}) SendButton(window, MotionNotify, x + beside, 20);
        Click(window, x, 20, 5);
        WindowsFixture::Pump();
    }
    // Everything is drawn again, so a scroll position that the labels carried over from the first
    // element would show in the second.
    WInvalRect(window, nullptr);
    EXPECT_TRUE(before == second());
    for (const Label* const label : labels) {
        Point32 scrolled;
        TGetScroll(label->textRec, &scrolled);
        EXPECT_LT(0, scrolled.v) << "whatever lies beside it";
    }
}

TEST_F(ArrayOfClustersThreadTest, PanelsKeepTheirLookWhileAMenuIsOpen) {
    constexpr Rect kText = {10, 5, 30, 105};
    IndexArray* const array =
        AddArrayOfClusters(panel, (MakeClusterTD() << GetStringTDR()).Canonical(), {20, 50, 55, 195}, 2);
    auto* const string = AddToClusters<StdString>(array, kStringClass, GetStringTDR(), kText);
    AddText(string, kTextPart, kText);
    ASSERT_EQ(0, Value(array).SetArraySize(2));
    ASSERT_EQ(0, Value(array).Element(0).Element(0).SetString("first"));
    Open();
    const std::vector<uint32_t> before = PictureOf(window);
    // The scope lasts until the end of the test, so the second picture is drawn while the
    // coordinates are those of the inner control, as they are while its menu is open.
    const ObjCoordSystemScope menu(string);
    WInvalRect(window, nullptr);
    EXPECT_TRUE(before == PictureOf(window));
}

TEST_F(ArrayOfClustersThreadTest, WhatIsTypedIntoATableShowsInItsElementAlone) {
    constexpr Rect kTable = {5, 5, 55, 145};
    const TDImpPtr texts = MakeArrayTD(2, GetStringTDR());
    IndexArray* const array = AddArrayOfClusters(panel, (MakeClusterTD() << texts).Canonical(), {20, 50, 80, 200}, 2);
    auto* const table = AddToClusters<TableControl>(array, kTableControlClass, texts, kTable);
    const Grid* const grid = AddTableParts(table, kTable, false);
    ASSERT_EQ(0, Value(array).SetArraySize(2));
    Open();
    ClickAt(70, 93);
    // The first click only selects the cell; the second one starts the editing, which the next
    // line makes sure of.
    ClickAt(70, 93);
    ASSERT_TRUE(grid->IsEditing());
    const auto first = [&] {
        std::vector<uint32_t> pixels = PictureOf(window);
        Rect r;
        WGetContentRect(window, &r);
        // The first element ends at y = 80, so only the 80 upper lines of the picture are kept and
        // the table that is typed into is left out.
        pixels.resize(size_t(80 * RectWidth(&r)));
        return pixels;
    };
    // Taken when the editing has already begun, so that the typed text is the only thing that
    // could make a difference.
    const std::vector<uint32_t> before = first();
    Type("www");
    WInvalRect(window, nullptr);
    EXPECT_TRUE(before == first());
}

TEST_F(ArrayOfClustersThreadTest, KeysInAListBeginAtTheItemOfItsElement) {
    IndexArray* const array = AddLists(GetInt32TDR(), 0);
    Open();
    ClickAt(70, 2 * kRowOfList + 8);
    ASSERT_EQ(2, Value(array).Element(0).Element(0).GetInt32());
    Key(XK_Up, ControlMask);  // to the cluster, and on to the next one
    Key(XK_Tab);
    // Back from the cluster into its list, which now stands for the second element.
    Key(XK_Down, ControlMask);
    Key(XK_Down);
    // The second element has item 0, so the key leads to 1. Going on from item 2 of the first
    // element would lead to 3.
    EXPECT_EQ(1, Value(array).Element(1).Element(0).GetInt32());
}

TEST_F(ArrayOfClustersThreadTest, ShiftExtendsWhatIsSelectedInItsElement) {
    constexpr int32_t kSecond = 1;
    IndexArray* const array = AddLists(MakeArrayTD(1, GetInt32TDR()), BaseListbox::kSeveral);
    // It points to the field in the second element. It can be kept because the outer array doesn't
    // change its size from here on.
    QXDataPtr selected = Value(array).Element(1).Element(0);
    ASSERT_EQ(0, selected.SetNumericArray(kTCInt32, &kSecond, 1));
    Open();
    ClickAt(70, 2 * kRowOfList + 8);
    ASSERT_TRUE(array->EnterCell({1, 0}));
    // The focus is set by a call since a click would itself select an item and so hide where the
    // selection starts.
    EXPECT_EQ(0, SetKeyFocus(panel->heap, static_cast<StdCluster*>(array->element)->ElementAt(0), 0, nullptr));
    Key(XK_Down, ShiftMask);
    // Item 1 is extended by item 2. Item 2 of the first element, which was clicked last, must not
    // be the start.
    EXPECT_EQ(2, selected.ArrayElementCount());
    EXPECT_EQ(kSecond, selected.Element(0).GetInt32());
}

TEST_F(ArrayOfClustersThreadTest, AClickIntoANumberOfAnInnerArrayPutsTheCaretThere) {
    constexpr Rect kInner = {10, 10, 10 + kArrayCellHeight, 10 + 2 * kArrayCellWidth};
    const TDImpPtr numbers = MakeArrayTD(1, GetInt32TDR());
    IndexArray* const array = AddArrayOfClusters(panel, (MakeClusterTD() << numbers).Canonical(), {0, 50, 40, 200}, 2);
    auto* const inner = AddToClusters<IndexArray>(array, kArrayClass, numbers, kInner);
    AddPart<Cosmetic>(inner, kCosmeticClass, kContentPart, kInner);
    const Label* const text = NumberTextOf(AddNumberTo(inner, 0, 0, kInner));
    ASSERT_EQ(0, Value(array).SetArraySize(2));
    for (const int32_t row : {0, 1}) {
        const int32_t number = row ? 12345 : 6;
        ASSERT_EQ(0, Value(array).Element(row).Element(0).SetNumericArray(kTCInt32, &number, 1));
    }
    Open();
    constexpr KeySym kClose[] = {XK_Escape};
    for (const bool afterMenu : {false, true}) {  // one on the shorter number of the other element
        // x = 135 lies behind the last digit, near the right end of the number at 140. In the
        // second element the caret so comes to 5, behind 12345; the 6 of the first has room for 1
        // at most.
        afterMenu ? ChooseInMenu(kClose, 135, 20, 3) : ClickAt(135, 60);
        int32_t start, end;
        TGetSelection(text->textRec, &start, &end);
        EXPECT_EQ(5, start) << afterMenu;
        EXPECT_EQ(5, end) << afterMenu;
    }
}

TEST_F(ArrayOfClustersThreadTest, ElementsWithDifferentPagesAreDrawnOnce) {
    constexpr Rect kTabs = {0, 5, 48, 140}, kRow = {0, 5, 20, 140}, kPage = {20, 5, 48, 140};
    IndexArray* const array =
        AddArrayOfClusters(panel, (MakeClusterTD() << GetUInt32TDR()).Canonical(), {0, 50, 50, 195}, 2);
    auto* const tabs = AddToClusters<TabControl>(array, kTabControlClass, GetUInt32TDR(), kTabs);
    auto* const row = AddPart<TabArray>(tabs, kTabArrayClass, kTabPagePart, kRow);
    row->frontRow = kRow;
    row->objFlags |= TabArray::kOnTop;
    AddText(row, kTabCaptionPart, kRow, kOneLine);
    AddPart<Cosmetic>(row, kCosmeticClass, kTabEditPart, kRow);
    AddPart<Cosmetic>(tabs, kCosmeticClass, kContentPart, kPage);
    tabs->pageList = NewObjList(tabs->heap, 0);
    for (const char* const name : {"one", "two"}) {
        auto* const page = static_cast<Page*>(NewObject(tabs->heap, 0, kPageClass));
        page->owner = tabs;
        page->bounds = kPage;
        EXPECT_EQ(0, ObjListInsert(&tabs->pageList, page, ObjList::kAtEnd));
        // The page has to be in the list before, as the caption goes to the last entry of Pages().
        tabs->Pages().back().caption = name;
    }
    ASSERT_EQ(0, Value(array).SetArraySize(2));
    Open();
    // The value is written straight into the data, so it is only in drawing that the one tab
    // control meets page 0 in one element and page 1 in the other.
    Value(array).Element(1).Element(0).SetInt32(1);
    WInvalRect(window, nullptr);
    for (int i = 0; i < 20; i++) WMainLoop(0, 1);
    // If changing pages between two elements asked for another drawing each time, there would be
    // an event left however often the loop ran.
    EXPECT_FALSE(WEventAvail());
}

}  // namespace
