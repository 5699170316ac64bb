/*
 * Arrays of controls are driven as a user and a program would drive them: by clicks, keys, menu
 * items and properties. The array has a single element control, which is moved from cell to cell
 * and draws them all, so many tests check that a text, a scroll position or a held button stays
 * with its own element. AddArray puts the array on the panel, the data are mostly filled in next,
 * and Open shows the window before anything is clicked or typed. Results are read from the data,
 * from the first visible indices and the current cell in the view, and from pixels of the window.
 */
#include "controls/Array.h"

#include <atomic>
#include <thread>

#include "AppTexts.h"
#include "UDClass/Above.h"
#include "controls/ArrayOnPanel.h"
#include "controls/ArrayView.h"
#include "controls/Boolean.h"
#include "controls/DataRanges.h"
#include "controls/DefinedControl.h"
#include "controls/Scrollbar.h"
#include "controls/String.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/GrowRecord.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjRecipe.h"
#include "heapobjs/ObjectData.h"
#include "heapobjs/OwnerReplies.h"
#include "heapobjs/PropCallHelper.h"
#include "heapobjs/TrackedObject.h"
#include "menus/MenuItems.h"
#include "panel/WindowPicture.h"
#include "panelmenus/MenuDefinitions.h"
#include "panelmenus/ShortcutMenus.h"
#include "panes/Above.h"
#include "panes/Pane.h"
#include "panes/PaneScaling.h"
#include "qxrt/Errors.h"

namespace {

// A panel with an array of numbers at (10, 40), whose cells are 40 by 20 pixels. At its left are the index displays.
class ArrayThreadTest : public TextOnPanelTest {
protected:
    static constexpr int kWidth = kArrayCellWidth, kHeight = kArrayCellHeight;

    void AddArray(int32_t dimensions, int16_t rows, int16_t columns) {
        array = AddNumberArray(panel, dimensions, rows, columns);
    }
    // Made anew on each call, as inserting and deleting elements may give the data another
    // address.
    QXDataPtr Value() { return {ObjGetTDR(array), array->owner->DataPtr(array, 0)}; }
    std::vector<int32_t> Numbers() {
        std::vector<int32_t> out;
        // Elements are counted in one row whatever the dimensions: 6 by 6 elements give 36
        // numbers, the last index changing fastest.
        for (int32_t i = 0; i < int32_t(Value().ArrayElementCount()); i++) out.push_back(Value().Element(i).GetInt32());
        return out;
    }
    // The cells begin at x = 50 and y = 10, so cell (1, 0) is clicked at (65, 39).
    void ClickCell(int row, int column) { ClickAt(50 + column * kWidth + 15, 10 + row * kHeight + 9); }
    void TypeIntoCell(int row, int column, const std::string& digits) {  // in place of what is there
        ClickCell(row, column);
        // The selection reaches beyond any number used here, so what is typed replaces the whole
        // text. Enter then ends the typing and writes the value.
        TSetSelection(NumberTextOf(static_cast<StdNumeric*>(array->element))->textRec, 0, 100);
        Type(digits);
        Key(XK_KP_Enter);
    }
    // There is one label for all cells, so this is the text of the cell where the control is at
    // the moment.
    std::string TextInCell() { return StrOf(NumberTextOf(static_cast<StdNumeric*>(array->element))->GetText()); }

    IndexArray* array = nullptr;
};

TEST_F(ArrayThreadTest, CellsShowTheElementsFromTheIndicesOn) {
    // The distance is in bytes. For sizes 5 by 8, first indices 3 and 5 and cell (1, 2), the
    // element is (3 + 1) * 8 + 5 + 2 = 39, and 39 * 4 = 156. A page in front adds 5 * 8 = 40
    // elements, which makes 316. With one dimension, cells to the right count like cells below.
    const struct {
        int32_t dimensions;
        std::vector<int32_t> sizes, first;
        Point cell;
        int32_t expected;  // how far from the first element; -1: none
    } cases[] = {
        {1, {9}, {3}, {2, 0}, 20},
        {1, {9}, {3}, {0, 2}, 20},
        {1, {4}, {3}, {1, 0}, -1},
        {2, {5, 8}, {3, 5}, {1, 2}, 156},
        {2, {5, 8}, {3, 5}, {2, 0}, -1},
        {2, {5, 8}, {3, 5}, {0, 3}, -1},
        {3, {2, 5, 8}, {1, 3, 5}, {1, 2}, 316},
        {3, {2, 5, 8}, {2, 0, 0}, {0, 0}, -1},
    };
    // One array serves for all cases; its type and first indices are exchanged below, and the
    // value is a separate one that isn't on the panel.
    AddArray(1, 3, 3);
    for (const auto& c : cases) {
        const TDImpPtr type = MakeArrayTD(uint32_t(c.dimensions), GetInt32TDR());
        array->typeDesc = AddTypeToVI(array->heap, type);
        array->View().first = c.first;
        UHandle value = nullptr;
        std::vector<int32_t> positions(3), sizes = c.sizes;
        ASSERT_EQ(0, AdjustArray(type, &value, positions.data(), sizes.data()));
        const void* const found = array->ElementInCell(&value, c.cell);
        EXPECT_EQ(c.expected, found ? static_cast<const uint8_t*>(found) - ArrayElts(type, value) : -1) << c.dimensions;
        type.DeflateDataEx(&value, true);
    }
}

TEST_F(ArrayThreadTest, AnElementIsShownByItsPlace) {
    const struct {
        int32_t dimensions;
        Point visible;
        std::vector<int64_t> place;
        std::vector<int32_t> first;
        Point cell;
    } cases[] = {{2, {2, 3}, {4, 1}, {3, 1}, {1, 0}},
                 {2, {2, 3}, {1, 5}, {1, 3}, {0, 2}},
                 {2, {2, 3}, {9, 0}, {0, 0}, {0, 0}},  // there is none
                 {1, {3, 1}, {7}, {5}, {2, 0}},
                 {1, {1, 3}, {7}, {5}, {0, 2}}};
    // All cases start with index 1 first. It scrolls only as far as it must: with two rows, row 4
    // becomes the last one visible, so row 3 is first and the cell is 1, while column 1 was
    // visible and stays.
    for (const auto& c : cases) {
        AddArray(c.dimensions, c.visible.v, c.visible.h);
        EXPECT_EQ(0, c.dimensions == 2 ? Value().SetArraySize2D(6, 6) : Value().SetArraySize(9));
        array->SetFirstIndices({1, 1});
        const ObjRecipe place = {c.place};
        EXPECT_TRUE(ShowObject(array->element, 0, &place));
        EXPECT_EQ(c.first, array->View().first);
        EXPECT_EQ(c.cell.v, array->cell.v);
        EXPECT_EQ(c.cell.h, array->cell.h);
    }
}

TEST_F(ArrayThreadTest, WhatNewElementsGetIsReplacedWithAllOtherValues) {
    AddArray(1, 3, 1);
    // The value for new elements has to be there already, or the visit would have nothing to
    // replace.
    ASSERT_TRUE(array->DefaultElement());
    const auto replace = [](const TDImpPtr& type, void* value, void*) { QXDataPtr(type, value).SetInt32(7); };
    VisitValuesOfControls(*HeapGetVI(array->heap), replace, nullptr);
    EXPECT_EQ(7, *static_cast<const int32_t*>(array->DefaultElement()));
}

// As a ring or combo box does whose items change.
TEST_F(ArrayThreadTest, ElementsThatAreNotThereStaySoWhenTheyGoBackToTheirDefault) {
    AddArray(1, 3, 1);
    Open();
    // The cell is empty as the array has no elements; going back to the default must not make one.
    MakeCurValueDefault(array->element, false);
    EXPECT_EQ(0, Value().ArrayElementCount());
    TypeIntoCell(0, 0, "5");
    TypeIntoCell(1, 0, "6");
    // The control is still at the second cell, where 6 was typed, so only that element becomes 0.
    EXPECT_EQ(0, MakeCurValueDefault(array->element, false));
    EXPECT_EQ((std::vector<int32_t>{5, 0}), Numbers());
}

TEST_F(ArrayThreadTest, ProgramsThatShowOrLimitItsElementAddNone) {
    AddArray(1, 3, 1);
    auto* const number = static_cast<StdNumeric*>(array->element);
    ASSERT_EQ(0, number->MakeRange());
    number->dsw |= kLowersToMost;
    Open();
    PropRequest value(GetInt32TDR());
    // Each pair is a property of the element and the number written to it. The array stays empty
    // throughout, so a write that went on to the value would show up as an added element.
    for (const auto& [id, wanted] : {std::pair{0x6332000u, 0}, {0x6332000u, 1}, {0x633B006u, 5}}) {
        value.value.SetInt32(wanted);
        value.Write(number, {id});
        EXPECT_EQ(0, value.error);
        EXPECT_EQ(0, Value().ArrayElementCount()) << id << " " << wanted;
    }
}

TEST_F(ArrayThreadTest, TheUserChangesElementsAndAddsThem) {
    AddArray(1, 3, 1);
    const std::vector<int32_t> numbers = {10, 11, 12, 13};
    ASSERT_EQ(0, Value().SetNumericArray(kTCInt32, numbers.data(), 4));
    Open();
    TypeIntoCell(1, 0, "77");
    EXPECT_EQ((std::vector<int32_t>{10, 77, 12, 13}), Numbers());

    // A text that is being typed is that of its own cell, also when the others are drawn.
    ClickCell(0, 0);
    TSetSelection(NumberTextOf(static_cast<StdNumeric*>(array->element))->textRec, 0, 100);
    Type("5");
    // All cells are drawn by the control that is being typed into. It has to show 77, 12 and so on
    // in between and then have the 5 again, which isn't in the data yet.
    array->Invalidate(0);
    WindowsFixture::Pump();
    EXPECT_EQ("5", TextInCell());
    ClickCell(2, 0);  // which ends it
    EXPECT_EQ((std::vector<int32_t>{5, 77, 12, 13}), Numbers());
    EXPECT_EQ("12", TextInCell());

    array->SetFirstIndices({4});
    WindowsFixture::Pump();
    TypeIntoCell(1, 0, "9");
    // Cell 1 is now element 4 + 1 = 5. The array had four elements, so number 4 is added too, with
    // the default value.
    EXPECT_EQ((std::vector<int32_t>{5, 77, 12, 13, 0, 9}), Numbers());
}
ALSO_WITH_TYPE_DEFS(ArrayThreadTest, TheUserChangesElementsAndAddsThem);

TEST_F(ArrayThreadTest, WhatIsChosenForANewElementReachesTheProgramAlsoWhenItIsUsual) {
    AddArray(1, 3, 1);
    auto* const bar = static_cast<StdScroll*>(NewObject(panel->heap, 0, kScrollbarClass));
    bar->owner = array;
    bar->bounds = array->Element()->bounds;
    // The type comes from the number that is still the element here; it is replaced by the bar a
    // few lines below.
    bar->typeDesc = static_cast<DDO*>(array->element)->typeDesc;
    bar->dsw |= kRaisesToLeast;
    bar->scrollbarMax = 100;
    // The part for going down covers the whole bar, so a press anywhere in the cell hits it.
    AddPart<Cosmetic>(bar, kCosmeticClass, kDecrementPart, bar->bounds);
    array->element = bar;
    Open();
    const Point where = {20, 60};
    DoitPath path;
    ActionRecord record;
    ASSERT_EQ(kTrackAction, array->Mouse({kPressTool, where, 0}, path.First(), record));
    record.event.what = weMouseDown;
    record.where = where;
    // The bar is at 0 and can't go lower, so the value is the same as the default. The reply must
    // still tell of a change, and the element must be added.
    EXPECT_TRUE(array->Doit(path.First(), kTrackAction, record) & kReplyValueChanged);
    EXPECT_EQ(std::vector<int32_t>{0}, Numbers());
}

// It may move a machine for as long as it is held.
TEST_F(ArrayThreadTest, AHeldButtonGoesBackWhenAProgramMovesItsCell) {
    constexpr Rect kCell = {10, 10, 30, 50}, kCells = {10, 10, 70, 50};
    array = AddControl<IndexArray>(panel, kArrayClass, MakeArrayTD(1, GetBooleanTDR()), kCells);
    AddPart<Cosmetic>(array, kCosmeticClass, kContentPart, kCells);
    AddPart<Cosmetic>(array, kCosmeticClass, kFramePart, kCells);
    auto* const button = static_cast<StdBool*>(NewObject(panel->heap, 0, kBooleanClass));
    button->owner = array;
    button->bounds = kCell;
    button->typeDesc = AddTypeToVI(panel->heap, GetBooleanTDR());
    button->objFlags |= StdBool::kBackOnRelease;
    AddPart<Cosmetic>(button, kCosmeticClass, kButtonPart, kCell);
    array->element = button;
    array->lastCell = {2, 0};
    Open();
    using Change = void (*)(IndexArray * array);
    // Either change takes the cell from under the mouse: the first scrolls element 1 up by one
    // cell, the second leaves only the first cell.
    static constexpr Change kChanges[] = {[](IndexArray* its) { its->SetFirstIndices({1}); },
                                          [](IndexArray* its) { SetArrayVisibleSize(its, 1, 1); }};
    // The array becomes smaller only in the last round, since without its second cell there would
    // be nothing to press at y = 40.
    for (const Change change : kChanges) {
        array->SetFirstIndices({0});
        ASSERT_EQ(0, Value().SetArraySize(4));
        SendButton(window, ButtonPress, 20, 40);
        // It runs as a plain function without captures, so the array, the change and the window
        // reach it as integers.
        const auto meanwhile = [](uint64_t its, uint64_t wanted, uint64_t panelWindow, uint64_t) {
            auto* const held = reinterpret_cast<IndexArray*>(its);
            const QXDataPtr value = {ObjGetTDR(held), held->owner->DataPtr(held, 0)};
            // Element 1 must be pressed at this time, or the check at the end would hold without
            // the button ever having been held.
            EXPECT_TRUE(*static_cast<uint8_t*>(value.Element(1).data));
            reinterpret_cast<Change>(wanted)(held);
            // The release is sent after the change, so the button is still down when its cell
            // moves.
            SendButton(reinterpret_cast<WindHandle>(panelWindow), ButtonRelease, 20, 40);
        };
        // Posted before the events are handled, so that it runs while the press is being followed.
        PostUserProcEvent(meanwhile, reinterpret_cast<uint64_t>(array), reinterpret_cast<uint64_t>(change),
                          reinterpret_cast<uint64_t>(window), 0);
        WindowsFixture::Pump();
        for (int32_t i = 0; i < 4; i++) EXPECT_FALSE(*static_cast<uint8_t*>(Value().Element(i).data)) << i;
    }
}

TEST_F(ArrayThreadTest, AnArrayOfFixedSizeKeepsIt) {
    AddArray(1, 3, 1);
    TDImpPtr type = MakeArrayTDWithDims(1, GetInt32TDR());
    ASSERT_EQ(0, type.SetDimSize(0, TDArrayBaseImp::Fixed(2)));
    array->typeDesc = AddTypeToVI(array->heap, type.Canonical());
    // The type has been exchanged, so the data are set up anew for it: two elements, both 0.
    ASSERT_EQ(0, Value().InitDefault());
    Open();
    TypeIntoCell(1, 0, "7");
    const std::vector<int32_t> numbers = {0, 7};
    ASSERT_EQ(numbers, Numbers());
    // The third cell lies behind the fixed size. The number must get lost, and it must not become
    // the value for new elements either.
    TypeIntoCell(2, 0, "9");
    EXPECT_EQ(numbers, Numbers());
    EXPECT_EQ(0, *static_cast<const int32_t*>(array->DefaultElement()));
    ClickCell(1, 0);
    // In other arrays these two keys delete and insert an element.
    Key(XK_Delete, ControlMask);
    Key(XK_KP_Enter, ControlMask);
    EXPECT_EQ(numbers, Numbers());
}

TEST_F(ArrayThreadTest, TextThatIsScrolledInACellLeavesOthersAlone) {
    AddArray(2, 2, 2);
    ASSERT_EQ(0, Value().SetArraySize2D(2, 2));
    Open();
    // The press is in the second row of the first column, at 30 to 50. The mouse is then dragged
    // below the cells, which end at 50.
    SendButton(window, ButtonPress, 78, 35);  // lines are higher than the cells: the mouse below scrolls them
    SendButton(window, MotionNotify, 104, 65);
    SendButton(window, ButtonRelease, 104, 65);
    EXPECT_EQ(0u, PixelsLeftBehind(window));
    Key(XK_KP_Enter);
    EXPECT_EQ(0u, PixelsLeftBehind(window));
}

TEST_F(ArrayThreadTest, ALongTextIsScrolledInItsCellAlone) {
    constexpr int kCell = 50;
    constexpr Rect kCells = {0, 10, 2 * kCell, 90}, kFirst = {0, 10, kCell, 90};
    array = AddControl<IndexArray>(panel, kArrayClass, MakeArrayTD(1, GetStringTDR()), kCells);
    AddPart<Cosmetic>(array, kCosmeticClass, kContentPart, kCells);
    auto* const string = static_cast<StdString*>(NewObject(panel->heap, 0, kStringClass));
    string->owner = array;
    string->bounds = kFirst;
    string->typeDesc = AddTypeToVI(panel->heap, GetStringTDR());
    string->mouseWheelSupport = 3;
    AddText(string, kTextPart, kFirst, kWrapWords | kVerticalBar);
    array->element = string;
    array->lastCell = {1, 0};
    ASSERT_EQ(0, Value().SetArraySize(2));
    const std::string longText = "one\ntwo\nthree\nfour\nfive\nsix\nseven\neight";
    const auto write = [&](const std::string& first, const std::string& second) {
        EXPECT_EQ(0, Value().Element(0).SetString(first));
        EXPECT_EQ(0, Value().Element(1).SetString(second));
        // The first call comes before Open, when there is no window yet.
        if (window) WInvalRect(window, nullptr);
    };
    write(longText, longText);
    Open();
    // The two cells are 50 pixels high each and together fill a window that is 100 pixels high, so
    // a cell is one half of the picture.
    const auto cell = [this](size_t row) {
        const std::vector<uint32_t> all = PictureOf(window);
        const auto begin = all.begin() + ptrdiff_t(row * all.size() / 2);
        return std::vector<uint32_t>(begin, begin + ptrdiff_t(all.size() / 2));
    };
    const auto turnWheel = [this](int row) {
        for (const int x : {30, 40})
            SendButton(window, MotionNotify, x, row * kCell + 20);  // it counts where the mouse is
        Click(window, 40, row * kCell + 20, 5);
        WInvalRect(window, nullptr);
    };
    const std::vector<uint32_t> top = cell(0);
    ASSERT_EQ(top, cell(1));
    turnWheel(0);
    const std::vector<uint32_t> scrolled = cell(0);
    EXPECT_NE(top, scrolled);
    EXPECT_EQ(top, cell(1));
    // The first text is the same as before, so it must stay scrolled although the data were
    // written again and its neighbour is shorter now.
    write(longText, "short");
    EXPECT_EQ(scrolled, cell(0)) << "whatever the program writes beside it";
    // A short text has nothing to scroll, so the first cell must look like the second, which never
    // was scrolled.
    write("short", "short");
    EXPECT_EQ(cell(1), cell(0));
    write(longText, longText);
    turnWheel(0);
    turnWheel(1);
    // The position is kept for one element only: when the wheel turns over the second, the first
    // goes back to its top.
    EXPECT_EQ(top, cell(0));
    EXPECT_EQ(scrolled, cell(1));
}

TEST_F(ArrayThreadTest, TheUnitHasTheCaretInOneCell) {
    AddArray(1, 3, 1);
    ASSERT_EQ(0, Value().SetArraySize(3));
    auto* const number = static_cast<StdNumeric*>(array->element);
    Label* const unit = AddText(number, kUnitLabelPart, {11, 70, 29, 89}, kEditable);
    ASSERT_EQ(0, unit->SetText(reinterpret_cast<const uint8_t*>("m"), 1));
    // The number's text fills the cell up to x = 89 and so lies under the unit as well. In front,
    // the unit is what the click at x = 80 hits.
    ObjListBringToFront(number->partsList, unit);
    Open();
    ClickAt(80, 20);
    ASSERT_TRUE(LabelIsEdited(unit));
    TSetSelection(unit->textRec, 0, 1);
    // The same label draws the unit in all three cells; the caret and the selection may show in
    // the first alone.
    EXPECT_EQ(0u, PixelsLeftBehind(window));
}

TEST_F(ArrayThreadTest, ACellBehindTheLastElementIsntGreyWhileTheUserTypes) {
    AddArray(1, 3, 1);
    Open();
    // The second cell ends at (90, 50), so this point is in its lower right corner, away from the
    // digits.
    const auto corner = [&] { return WindowsFixture::PixelAt(window, 86, 46); };  // of the second cell
    const uint32_t grey = corner();
    ClickCell(1, 0);
    const uint32_t white = corner();
    EXPECT_NE(grey, white);
    EXPECT_EQ(0u, PixelsLeftBehind(window));
    Type("5");
    EXPECT_EQ(0u, PixelsLeftBehind(window));
    EXPECT_EQ(white, corner());
    // Escape gives up the number, so no element has been added and the cell must be grey again.
    Key(XK_Escape);
    EXPECT_EQ(0u, PixelsLeftBehind(window));
    EXPECT_EQ(grey, corner());
}

TEST_F(ArrayThreadTest, IndexDisplaysAndBarsScroll) {
    AddArray(2, 2, 2);
    ASSERT_EQ(0, Value().SetArraySize2D(6, 6));
    for (int i = 0; i < 36; i++) Value().Element(i).SetInt32(i);
    Open();
    ClickAt(25, 10 + kHeight + 9);  // the display of the second dimension
    Type("3");
    Key(XK_KP_Enter);
    EXPECT_EQ((std::vector<int32_t>{0, 3}), array->View().first);
    // Going to other indices changes nothing about the data, which are still 6 by 6.
    EXPECT_EQ(36u, Numbers().size());

    // The bar begins at x = 130 and ends at y = 50, so (136, 47) is in the arrow at its lower end.
    ClickAt(50 + 2 * kWidth + 6, 10 + 2 * kHeight - 3);  // the arrow down
    EXPECT_EQ((std::vector<int32_t>{1, 3}), array->View().first);
    ClickAt(50 + 3, 10 + 2 * kHeight + 6);  // and the one to the left
    EXPECT_EQ((std::vector<int32_t>{1, 2}), array->View().first);

    array->objFlags |= kObjIndicator;  // what shows is the user's, also where the values aren't
    ClickAt(25, 10 + kHeight + 9);
    // The display already has a number in it. Selecting it all makes the 4 replace it and not
    // stand beside it.
    TSetSelection(NumberTextOf(static_cast<StdNumeric*>(array->partsList->At(1)))->textRec, 0, 100);
    Type("4");
    Key(XK_KP_Enter);
    EXPECT_EQ((std::vector<int32_t>{1, 4}), array->View().first);
}

TEST_F(ArrayThreadTest, TheWheelScrollsItOverItsCells) {
    AddArray(1, 3, 1);
    array->mouseWheelSupport = 3;
    ASSERT_EQ(0, Value().SetArraySize(9));
    Open();
    const auto turnDown = [&](int x, int y) {
        for (const int from : {x - 20, x}) SendButton(window, MotionNotify, from, y);  // it counts where the mouse is
        // Two turns move by two elements, so the first index goes from 0 to 2 and then to 4.
        for (int i = 0; i < 2; i++) Click(window, x, y, 5);
        WindowsFixture::Pump();
        return array->View().first[0];
    };
    EXPECT_EQ(2, turnDown(80, 20));
    EXPECT_EQ(4, turnDown(50 + kWidth + 6, 30)) << "the bar";
    auto* const number = static_cast<StdNumeric*>(array->element);
    number->mouseWheelSupport = 3;
    // The first cell is element 4 by now. The number takes both turns itself: its value goes from
    // 0 to -2 and the array stays where it is.
    EXPECT_EQ(4, turnDown(80, 20));
    EXPECT_EQ(-2, Value().Element(4).GetInt32()) << "numbers that take the wheel themselves keep it";
}

TEST_F(ArrayThreadTest, IndexDisplaysLookAlike) {
    AddArray(2, 2, 2);
    Open();
    auto *const first = static_cast<StdNumeric*>(array->partsList->At(0)), *const second = static_cast<StdNumeric*>(
                                                                               array->partsList->At(1));
    TextRecord *const from = NumberTextOf(first)->textRec, *const to = NumberTextOf(second)->textRec;
    // A font of this size doesn't fit into displays that are 20 pixels high, so copying it must
    // change their bounds as well.
    const int32_t large = TModifyFont(TGetFont(from), nullptr, 30, 0, 0, kChangeSize);
    const uint32_t red = 0xFF0000;
    TSetFont(from, large, kChangeSize, false);
    TSetFontAndColor(from, &red, nullptr, false);
    TDisposeFont(large);
    EXPECT_FALSE(ArrayCopyIndexTexts(array, first) & kReplyFailed);
    uint32_t color = 0, background = 0;
    TGetFontAndColor(to, &color, &background);
    EXPECT_EQ(red, color);
    EXPECT_EQ(TGetLineHeight(from, 0), TGetLineHeight(to, 0));
    // The first display has grown downwards, and the second must have moved to begin right below
    // it.
    EXPECT_EQ(first->bounds.bottom, second->bounds.top);
}

TEST_F(ArrayThreadTest, BarsOfControlsGoOnBehindTheLastElement) {
    AddArray(2, 2, 2);
    Open();
    const auto clickArrowDown = [this] {
        ClickAt(50 + 2 * kWidth + 6, 10 + 2 * kHeight - 3);
        return array->View().first[0];
    };
    // The array is empty, but the user of a control may go on to places where he wants to add
    // elements. As an indicator it stops, and the index stays at 3.
    for (const int32_t expected : {1, 2, 3}) EXPECT_EQ(expected, clickArrowDown());
    array->objFlags |= kObjIndicator;
    EXPECT_EQ(3, clickArrowDown());

    array->SetFirstIndices({16, 0});  // the thumb follows the pointer all the way back
    WindowsFixture::Pump();
    const auto track = [this](int32_t event, int16_t y) {
        const Point where = {y, 50 + 2 * kWidth + 6};
        DoitPath path;
        ActionRecord record;
        EXPECT_EQ(kTrackAction, array->Mouse({kPressTool, where, 0}, path.First(), record));
        record.event.what = event;
        record.where = where;
        array->Doit(path.First(), kTrackAction, record);
        return array->View().first[0];
    };
    // Pressing the thumb must not move it. From here 8 pixels lead back to index 0, so 4 pixels up
    // halve the 16.
    EXPECT_EQ(16, track(weMouseDown, 34));
    EXPECT_EQ(8, track(weMouseMove, 30));
    // An idle event with the mouse at rest must not move the thumb a second time.
    EXPECT_EQ(8, track(weMouseIdle, 30));
    EXPECT_EQ(8, track(weMouseUp, 30));

    array->SetFirstIndices({1'600'000'000, 0});
    WindowsFixture::Pump();
    EXPECT_EQ(1'600'000'000, track(weMouseDown, 34));
    // One of the 8 pixels is an eighth of 1,600,000,000, which leaves 1,400,000,000. Multiplied by
    // pixels such an index no longer fits into 32 bits. A few indices of rounding are allowed.
    EXPECT_NEAR(1'400'000'000, track(weMouseMove, 33), 4);
    track(weMouseUp, 33);
}

TEST_F(ArrayThreadTest, ProgramsSeeAndSetWhatShows) {
    enum { kColumns = 0x6338C01, kRows, kIndices = 0x6338C04, kDimensions = 0x6338C08 };
    AddArray(2, 2, 2);
    Open();
    PropRequest number(GetInt32TDR());
    const auto read = [&](uint32_t id) {
        number.Read(array, {id});
        return number.value.GetInt32();
    };
    const auto write = [&](uint32_t id, int32_t value) {
        number.value.SetInt32(value);
        number.Write(array, {id});
        // The bounds of the cells are returned by value, so that those from before the next change
        // can be kept.
        return FindPart(array, kContentPart)->bounds;
    };
    EXPECT_EQ(2, read(kRows));
    EXPECT_EQ(2, read(kDimensions));
    const Rect wide = write(kColumns, 4), high = write(kRows, 100000);  // as many as there is room for
    EXPECT_EQ(4 * kWidth, RectWidth(&wide));
    EXPECT_GE(16000, high.bottom);
    // Bounds have 16 bits, so rows are limited by the place: the cells end at 16000 at most, and
    // less than two further rows would have fitted.
    EXPECT_LT(16000 - 2 * kHeight, high.bottom);
    EXPECT_EQ(RectHeight(&high) / kHeight, read(kRows));
    write(kRows, 0);
    EXPECT_EQ(0, number.error);
    // Zero rows are no error, but one is always left.
    EXPECT_EQ(1, read(kRows));
}

// Programs have a reference to the element, or reach it through the array; it may have a type definition.
TEST_F(ArrayThreadTest, AllCellsShowANewFormatAtOnce) {
    constexpr uint32_t kElement = 0x6338C07, kFormatText = 0x633BC05;
    AddArray(1, 3, 1);
    const int32_t numbers[] = {4, 5, 6};
    ASSERT_EQ(0, Value().SetNumericArray(kTCInt32, numbers, 3));
    auto* const number = static_cast<StdNumeric*>(array->element);
    NumericLabel* const text = NumberTextOf(number);
    // The text follows the frame of its number, so a format with more lines makes both higher
    // together.
    text->masterPart = kFramePart;
    text->howGrow = kStretchLeft | kStretchRight | kStretchTop | kStretchBottom;
    Open();
    PropRequest format(GetStringTDR());
    int32_t heights[2] = {};  // of one line, and of two
    // First the format is written to the element itself, then through the array, and then through
    // the array again with the element in a type definition.
    for (const bool throughArray : {false, true, true}) {
        for (const std::string lines : {"%.2f", "%.2f\nvolts", "%d"}) {
            // The result isn't used: the window is brought up to date here, so that the check
            // below is about this format alone.
            PixelsLeftBehind(window);
            format.value.SetString(lines);
            if (throughArray)
                DDOCheckReply(array, 0, format.Write(array, {kElement, kFormatText}));
            else
                EXPECT_EQ(0, WriteProperty(number, kFormatText, format.value));
            EXPECT_EQ(0u, PixelsLeftBehind(window)) << lines << throughArray;
            const int32_t now = RectHeight(&number->bounds);
            EXPECT_EQ(now - 2, RectHeight(&text->bounds)) << lines << throughArray;
            // The cells have to become higher with the element: the array still shows three rows.
            EXPECT_EQ(3 * now, RectHeight(&FindPart(array, kContentPart)->bounds)) << lines << throughArray;
            int32_t& height = heights[lines.find('\n') != lines.npos];
            // The first round notes the heights, and the later ways of writing must lead to the
            // same ones, also when the format goes back to one line.
            if (!height) height = now;
            EXPECT_EQ(height, now) << lines << throughArray;
        }
        // The comparison holds only until the element has been wrapped, so it is put into a type
        // definition once, after the second round.
        if (throughArray && array->element == number) array->element = PutIntoTypeDef(array->element);
    }
    EXPECT_GT(heights[1], heights[0] + 10);
}

TEST_F(ArrayThreadTest, TheTextOfTheElementIsTheValueOfItsCell) {
    constexpr uint32_t kElement = 0x6338C07, kNumberText = 0x633BC03, kText = 0x632D800;
    AddArray(1, 3, 1);
    const int32_t numbers[] = {4, 5, 6};
    ASSERT_EQ(0, Value().SetNumericArray(kTCInt32, numbers, 3));
    Open();
    ClickCell(1, 0);
    PropRequest text(GetStringTDR());
    ASSERT_EQ(0, text.value.SetString("70"));
    // The path leads from the array to its element, on to the number's text and to what is written
    // in it. The control is at cell 1, so 70 has to arrive in element 1.
    EXPECT_TRUE(text.Write(array, {kElement, kNumberText, kText}) & kReplyValueChanged);
    EXPECT_EQ(0, text.error);
    EXPECT_EQ((std::vector<int32_t>{4, 70, 6}), Numbers());
}

TEST_F(ArrayThreadTest, OneDimensionShowsInOneDirection) {
    enum { kColumns = 0x6338C01, kRows };
    AddArray(1, 1, 1);
    Open();
    PropRequest number(GetInt32TDR());
    number.value.SetInt32(3);
    for (const uint32_t id : {kRows, kColumns}) number.Write(array, {id});
    EXPECT_EQ(0, number.error);
    // The array grows downwards with the first write. Three columns beside three rows would need a
    // second dimension, so the second write leaves it as it is.
    EXPECT_EQ(2, array->lastCell.v);
    EXPECT_EQ(0, array->lastCell.h);
}

TEST_F(ArrayThreadTest, WhatIsTypedStaysWithItsElementWhenItsCellGoes) {
    AddArray(1, 3, 1);
    const int32_t numbers[] = {1, 2, 3};
    ASSERT_EQ(0, Value().SetNumericArray(kTCInt32, numbers, 3));
    Open();
    ClickCell(2, 0);
    TSetSelection(NumberTextOf(static_cast<StdNumeric*>(array->element))->textRec, 0, 100);
    Type("7");
    // The 7 hasn't been entered yet when the third cell goes. Enter must still write it to element
    // 2 and not to the one cell that is left.
    EXPECT_NE(0u, SetArrayVisibleSize(array, 1, 1));
    Key(XK_KP_Enter);
    EXPECT_EQ((std::vector<int32_t>{1, 2, 7}), Numbers());
}

TEST_F(ArrayThreadTest, ItGrowsByWholeCells) {
    const auto grow = [this](int32_t higher, int32_t wider) {
        GrowRecord limits = {};
        array->PrepareGrow(0, limits);
        // PrepareGrow has set the limits and steps; only the wanted change is added, and
        // SizeObjectRect then works out what is possible.
        limits.deltas = {0, 0, int16_t(higher), int16_t(wider)};
        Rect r = FindPart(array, kFramePart)->bounds;
        SizeObjectRect(&r, r, limits, 0);
        GrowObject(array, r);
        return std::pair{array->lastCell.v + 1, array->lastCell.h + 1};
    };
    AddArray(2, 2, 2);
    Open();
    // 47 pixels more in each direction make two rows of 20 and one column of 40; the 7 left over
    // are dropped.
    EXPECT_EQ((std::pair{4, 3}), grow(2 * kHeight + 7, kWidth + 7));
    // However small it is asked to be, one row stays.
    EXPECT_EQ((std::pair{1, 3}), grow(-1000, 0));
    AddArray(1, 3, 1);
    // With one dimension the additional width gives no second column.
    EXPECT_EQ((std::pair{5, 1}), grow(2 * kHeight, 5 * kWidth));
    Pane* const pane = panel->GetPane();
    pane->growObj = array;
    Rect now = pane->bounds;
    // Each step is less than a row. The pixels have to be added up from step to step, so that 40
    // of them give two rows and the last one goes from 4 to 6.
    for (int32_t i = 0; i < 2 * kHeight; i++) {  // as the user drags the window
        const Rect old = now;
        now.bottom++;
        PaneHasGrown(pane, old, now);
    }
    EXPECT_EQ(6, array->lastCell.v);
    pane->growObj = nullptr;
}

TEST_F(ArrayThreadTest, ItScalesWithThePanel) {
    AddArray(2, 2, 2);
    Pane* const pane = panel->GetPane();
    const Rect before = pane->bounds, twice = {before.top, before.left, int16_t(before.top + 2 * RectHeight(&before)),
                                               int16_t(before.left + 2 * RectWidth(&before))};
    pane->paneFlags = Pane::kKeepsTop | Pane::kKeepsLeft | Pane::kScalesObjects;
    const auto middle = [this] {
        Rect r;
        array->GetRect(&r, 2);
        return Point{int16_t((r.top + r.bottom) / 2), int16_t((r.left + r.right) / 2)};
    };
    const Point old = middle();
    pane->Size(&twice, 0);
    EXPECT_NEAR(2 * old.v, middle().v, 1);
    EXPECT_NEAR(2 * old.h, middle().h, 1);
    // The room is twice as large, and the array fills it with twice as many rows and columns: 4
    // instead of 2.
    EXPECT_EQ(3, array->lastCell.v);
    EXPECT_EQ(3, array->lastCell.h);
    pane->Size(&before, 0);
    // On the way back nothing may be off even by one pixel, or sizing a window to and fro would
    // make the array wander.
    EXPECT_EQ(old.v, middle().v);
    EXPECT_EQ(old.h, middle().h);
    EXPECT_EQ(1, array->lastCell.v);
    EXPECT_EQ(1, array->lastCell.h);
}

TEST_F(ArrayThreadTest, BarsShowBesideTheCells) {
    enum { kRows = 0x6338C02, kVertical = 0x6338C0A };
    AddArray(1, 1, 3);
    const Part *const frame = FindPart(array, kFramePart), *const cells = FindPart(array, kContentPart);
    Part *const upright = FindPart(array, kVerticalBarPart), *const level = FindPart(array, kHorizontalBarPart);
    // The cells end at x = 170, so the hidden bar lies at 158 to 170, where it would cover
    // numbers.
    upright->bounds = {10, int16_t(cells->bounds.right - 12), 30, cells->bounds.right};  // over the last cell
    upright->objFlags |= kObjHidden;
    Open();
    const Rect before = frame->bounds;
    PropRequest shows(GetBooleanTDR());
    for (const bool show : {true, false}) {
        *static_cast<uint8_t*>(shows.value.data) = show;
        shows.Write(array, {kVertical});
        EXPECT_EQ(0, shows.error);
        EXPECT_EQ(!show, upright->IsHidden());
        // When shown it moves to the right of the cells and the frame grows by its 12 pixels; when
        // hidden it goes back and the frame shrinks again.
        EXPECT_EQ(show ? cells->bounds.right : cells->bounds.right - 12, upright->bounds.left);
        EXPECT_EQ(before.right + (show ? 12 : 0), frame->bounds.right);
    }

    SetArrayVisibleSize(array, 1, 1);
    PropRequest rows(GetInt32TDR());
    rows.value.SetInt32(4);
    // From a single cell the array may grow in either direction. It now goes downwards, so the
    // upright bar is the one that is of use, and it shows although it was hidden last.
    rows.Write(array, {kRows});
    EXPECT_TRUE(level->IsHidden());
    EXPECT_FALSE(upright->IsHidden());
    EXPECT_EQ(cells->bounds.bottom, upright->bounds.bottom);
    EXPECT_EQ(cells->bounds.right, upright->bounds.left);
}

TEST_F(ArrayThreadTest, AMenuInACellIsThatOfTheElement) {
    constexpr KeySym kReinitialize[] = {XK_Home, XK_Return};
    const AppTexts texts;
    ShutDownQXMenuMgr();  // other tests have menus without texts
    AddArray(1, 1, 3);
    const int32_t numbers[] = {1, 2, 3};
    ASSERT_EQ(0, Value().SetNumericArray(kTCInt32, numbers, 3));
    Open();
    // x = 105 is in the second cell, so only the 2 may go back to 0, though no cell was clicked
    // before.
    ChooseInMenu(kReinitialize, 50 + kWidth + 15, 10 + 9, 3);
    EXPECT_EQ((std::vector<int32_t>{1, 0, 3}), Numbers());
    ShutDownQXMenuMgr();
}

TEST_F(ArrayThreadTest, ItsMenuInsertsAndDeletesElements) {
    enum : int32_t { kShowLast = 24, kEmpty = 25, kDelete = 376, kInsert = 377 };
    AddArray(1, 1, 3);
    const int32_t numbers[] = {1, 2, 3, 4, 5};
    ASSERT_EQ(0, Value().SetNumericArray(kTCInt32, numbers, 5));
    Open();
    // The record is that of an item already chosen, so the menu's effects are tested without
    // opening one.
    const auto choose = [this](int32_t item) {
        ActionRecord record;
        record.popUp.section = -1;
        record.popUp.phase = kItemChosen;
        record.popUp.itemID = item;
        return array->InternalPopUp(record);
    };
    array->GoToCell({0, 1});
    EXPECT_TRUE(choose(kDelete) & kReplyValueChanged);
    EXPECT_EQ((std::vector<int32_t>{1, 3, 4, 5}), Numbers());
    EXPECT_TRUE(choose(kInsert) & kReplyValueChanged);
    // The new element goes in front of the current one, to the place from which the 2 was deleted.
    EXPECT_EQ((std::vector<int32_t>{1, 0, 3, 4, 5}), Numbers());
    choose(kShowLast);
    // Three of the five elements are visible, so the last one shows when index 2 comes first.
    EXPECT_EQ(std::vector<int32_t>{2}, array->View().first);
    choose(kEmpty);
    EXPECT_EQ(std::vector<int32_t>{}, Numbers());
    EXPECT_EQ(std::vector<int32_t>{0}, array->View().first);
    EXPECT_FALSE(choose(kDelete) & kReplyValueChanged) << "there is none";
    EXPECT_TRUE(choose(kInsert) & kReplyValueChanged);
    Value().Element(0).SetInt32(1);
    array->GoToCell({0, 2});
    EXPECT_TRUE(choose(kInsert) & kReplyValueChanged);
    // The cell is two places behind the only element. Inserting there adds one element at the end
    // and doesn't fill the gap up to the cell.
    EXPECT_EQ((std::vector<int32_t>{1, 0}), Numbers()) << "behind the last one";
}

TEST_F(ArrayThreadTest, ItsMenuDeletesOnlyWhatTheMousePointsTo) {
    const AppTexts texts;
    AddArray(1, 1, 4);
    const int32_t numbers[] = {1, 2, 3};
    ASSERT_EQ(0, Value().SetNumericArray(kTCInt32, numbers, 3));
    Open();
    enum : uint64_t { kDelete = 376, kInsert = 377 };
    const auto offers = [this](uint64_t item, int16_t x) {
        BaseMenu* menu = nullptr;
        EXPECT_EQ(0, NewListMenu(&menu, nullptr, 1));
        ActionRecord record;
        record.where = {20, x};
        // In this phase the array only fills the menu. The place of the mouse goes with it, since
        // what can be deleted depends on that.
        record.popUp = {{menu, menu}, 1, 0, kBuildMenuForRunning, -1, 0, nullptr};
        array->InternalPopUp(record);
        const int32_t at = MenuFindItem(menu, item);
        EXPECT_LT(0, at);
        const bool isOffered = at > 0 && MenuGetItem(menu, at)->IsEnabled();
        DisposeMenu(menu);
        return isOffered;
    };
    array->GoToCell({0, 3});
    // The fourth cell begins at x = 170, behind the last of the three elements.
    EXPECT_FALSE(offers(kDelete, 180)) << "there is none";
    EXPECT_TRUE(offers(kInsert, 180));
    array->GoToCell({0, 0});
    // x = 15 is in the index display at the left of the cells.
    EXPECT_FALSE(offers(kDelete, 15)) << "and not the last one that was clicked";
    EXPECT_TRUE(offers(kDelete, 60));
    array->SetFirstIndices({2});  // by a program, while the menu is open
    // Where the mouse was isn't given again: the element is the one from when the menu was filled,
    // the first, although index 2 shows in that cell by now.
    ActionRecord record;
    record.popUp.section = -1;
    record.popUp.phase = kItemChosen;
    record.popUp.itemID = 376;
    array->InternalPopUp(record);
    EXPECT_EQ((std::vector<int32_t>{2, 3}), Numbers()) << "the one that he pointed to";
}

TEST_F(ArrayThreadTest, ItsMenuInsertsAndDeletesRowsAndColumns) {
    AddArray(2, 2, 3);
    const TDImpPtr type = ObjGetTDR(array);
    int32_t places[] = {0, 0}, sizes[] = {2, 3};
    // Gives the array its 2 by 3 elements; they get the numbers 1 to 6 row by row.
    ASSERT_EQ(0, AdjustArray(type, static_cast<UHandle*>(Value().data), places, sizes));
    for (int32_t i = 0; i < 6; i++) Value().Element(i).SetInt32(i + 1);
    Open();
    array->GoToCell({1, 1});
    // Each case goes on with the result of the one before, so their order matters. The current
    // cell is (1, 1) in all of them: a row goes in at index 1, is deleted there again, and then
    // the same is done with a column.
    const struct {
        int32_t item;
        std::vector<int32_t> numbers;
    } cases[] = {
        {378, {1, 2, 3, 0, 0, 0, 4, 5, 6}},
        {380, {1, 2, 3, 4, 5, 6}},
        {379, {1, 0, 2, 3, 4, 0, 5, 6}},
        {381, {1, 2, 3, 4, 5, 6}},
        {380, {1, 2, 3}},
        {381, {1, 2, 3}},  // the cell lies beyond its end now
        {378, {1, 2, 3, 0, 0, 0}},
    };
    for (const auto& c : cases) {
        ActionRecord record;
        record.popUp.section = -1;
        record.popUp.phase = kItemChosen;
        record.popUp.itemID = c.item;
        array->InternalPopUp(record);
        EXPECT_EQ(c.numbers, Numbers()) << c.item;
    }
}

TEST_F(ArrayThreadTest, KeysGoThroughTheCells) {
    AddArray(1, 3, 1);
    std::vector<int32_t> numbers(10);
    for (int32_t i = 0; i < 10; i++) numbers[size_t(i)] = i;
    ASSERT_EQ(0, Value().SetNumericArray(kTCInt32, numbers.data(), 10));
    Open();
    const auto where = [this] { return std::pair(array->View().first[0], int32_t(array->cell.v)); };
    using At = std::pair<int32_t, int32_t>;
    ClickCell(0, 0);
    Key(XK_Tab);
    EXPECT_EQ(At(0, 1), where());
    EXPECT_EQ("1", TextInCell());
    Type("7");
    // Leaving the cell also ends the typing, so the 7 is in the data without Enter.
    Key(XK_Tab);
    EXPECT_EQ(At(0, 2), where());
    numbers[1] = 7;
    EXPECT_EQ(numbers, Numbers());
    Key(XK_Tab);  // to the index display, and back to the cells
    EXPECT_EQ(At(0, 2), where());
    // This goes into the index display, not into a cell. It takes effect with the next Tab, and
    // the caret comes back to the first cell.
    Type("2");
    Key(XK_Tab);
    EXPECT_EQ(At(2, 0), where());
    EXPECT_EQ("2", TextInCell());

    // There are ten elements and three cells. End shows 7 to 9 with the last one current; pages
    // move by three and go to the first cell, down to the last element alone and up to index 0 at
    // most.
    const struct {
        KeySym key;
        At to;
    } kCases[] = {{XK_End, {7, 2}},       {XK_Home, {0, 0}},     {XK_Page_Down, {3, 0}}, {XK_Page_Down, {6, 0}},
                  {XK_Page_Down, {9, 0}}, {XK_End, {7, 2}},      {XK_Page_Up, {4, 0}},   {XK_Page_Up, {1, 0}},
                  {XK_Page_Up, {0, 0}},   {XK_Page_Down, {3, 0}}};
    for (const auto& c : kCases) {
        Key(c.key, ControlMask);
        EXPECT_EQ(c.to, where()) << c.key;
    }
    EXPECT_EQ("3", TextInCell());

    Key(XK_Delete, ControlMask);
    numbers.erase(numbers.begin() + 3);
    // The current element was number 3, and the one behind it moves into its cell.
    EXPECT_EQ(numbers, Numbers());
    EXPECT_EQ("4", TextInCell());
    Key(XK_KP_Enter, ControlMask);
    // With this key the new element goes behind the current one and becomes current itself: 3 + 1
    // = 4.
    numbers.insert(numbers.begin() + 4, 0);
    EXPECT_EQ(numbers, Numbers());
    EXPECT_EQ(At(3, 1), where());
    Key(XK_Delete, ControlMask | ShiftMask);
    // With Shift it is the element in front that goes, number 3, though the current one is number
    // 4.
    numbers.erase(numbers.begin() + 3);
    EXPECT_EQ(numbers, Numbers());
}

TEST_F(ArrayThreadTest, KeysGoOnThroughTheCellsOfAnIndicator) {
    AddArray(1, 3, 1);
    array->objFlags |= kObjIndicator;
    // Neither the array nor its element can be changed by the user, but the keys that only move
    // must still work after a click.
    array->element->objFlags |= kObjIndicator;
    ASSERT_EQ(0, Value().SetArraySize(20));
    Open();
    ClickCell(1, 0);
    for (const int32_t first : {3, 6, 9}) {
        Key(XK_Page_Down, ControlMask);
        EXPECT_EQ(first, array->View().first[0]);
    }
}

TEST_F(ArrayThreadTest, TheLastElementMayJustHaveBeenTyped) {
    AddArray(1, 3, 1);
    Open();
    ClickCell(0, 0);
    for (const char* const number : {"11", "22"}) {
        Type(number);
        // The number hasn't been entered yet, and its element doesn't exist before that. It has to
        // be written first, or End would look for the last element without it.
        Key(XK_End, ControlMask);
        EXPECT_EQ(number, TextInCell());
        Key(XK_Tab);
    }
}

TEST_F(ArrayThreadTest, ProgramsCannotGiveTheKeysToADisabledElement) {
    constexpr uint32_t kKeyFocus = 0x6332002;
    AddArray(1, 3, 1);
    Open();
    QXLocalValue yes(GetBooleanTDR());
    *static_cast<uint8_t*>(yes.data) = 1;
    array->element->objFlags |= kObjDisabled;
    // The write succeeds but does nothing: the focus stays empty and doesn't pass to the next
    // control that could take it.
    EXPECT_EQ(0, WriteProperty(array->element, kKeyFocus, yes));
    EXPECT_EQ(nullptr, HeapExtension(panel->heap)->keyFocus) << "nor does an index display get them";
    array->element->objFlags &= ~uint32_t{kObjDisabled};
    EXPECT_EQ(0, WriteProperty(array->element, kKeyFocus, yes));
    EXPECT_EQ(array->element, HeapExtension(panel->heap)->keyFocus);
}

TEST_F(ArrayThreadTest, NumbersAreTypedOneAfterAnother) {
    AddArray(1, 3, 1);
    Open();
    ClickCell(0, 0);
    for (const char* const number : {"11", "22"}) {
        Type(number);
        // Adds an element behind this one and goes there, so the next number can follow at once.
        // The last is ended with plain Enter, or a fourth element would be left.
        Key(XK_KP_Enter, ControlMask);
    }
    Type("33");
    Key(XK_KP_Enter);
    EXPECT_EQ((std::vector<int32_t>{11, 22, 33}), Numbers());
}

// A program that reads a latched one meanwhile would give it its default value.
TEST_F(ArrayThreadTest, ABooleanStaysPressedWhileArraysAreDrawn) {
    AddArray(2, 4, 4);
    auto* const button = AddControl<StdBool>(panel, kBooleanClass, GetBooleanTDR(), {120, 10, 140, 40});
    Open();
    SetTrackedObj(button);
    // Both are used by the two threads at the same time, so they have to be atomic.
    std::atomic<bool> isOver = false, wasFree = false;
    std::thread program([&] {
        // The other thread asks without a pause, since drawing could let go of the button for a
        // moment only and have put it back when this thread looks.
        while (!isOver)
            if (!IsBoolTracked(button)) wasFree = true;
    });
    for (int i = 0; i < 50; i++) {
        array->DisplayVal(nullptr, Value().data, 0);
        WindowsFixture::Pump();
    }
    isOver = true;
    // The thread has to end before the button is let go below, which it would otherwise notice and
    // report.
    program.join();
    EXPECT_FALSE(wasFree);
    SetTrackedObj(nullptr);
}

TEST_F(ArrayThreadTest, ElementsBecomeText) {
    AddArray(2, 2, 2);
    ASSERT_EQ(0, Value().SetArraySize2D(2, 3));
    for (int i = 0; i < 6; i++) Value().Element(i).SetInt32(i);
    Open();
    std::string text;
    EXPECT_EQ(0, array->DataAsText(&text));
    // All elements are in the text, also the third column, for which there is no cell. A tab
    // follows each element and a new line each row.
    EXPECT_EQ("0\t1\t2\t\n3\t4\t5\t\n", text);
    array->View().selectionStart = {1, 1};
    // The end isn't part of the selection: rows 1 and 2 and columns 1 and 2 are taken. Row 2 is
    // behind the data and gives empty texts, so the shape stays that of the selection.
    array->View().selectionEnd = {3, 3};
    array->objFlags |= IndexArray::kShowsSelection;
    EXPECT_EQ(0, array->DataAsText(&text));
    EXPECT_EQ("4\t5\t\n\t\t\n", text);
    array->View().selectionEnd = {INT32_MAX, INT32_MAX};
    // So large a selection must be refused with an error before a text for all its cells is built.
    EXPECT_EQ(kErrNoMemory, array->DataAsText(&text));

    // Colour boxes and rings show their numbers without a text.
    auto* const box = static_cast<DDO*>(NewObject(array->heap, 0, kColorBoxClass));
    box->owner = array;
    box->typeDesc = array->Element()->typeDesc;
    array->element = box;
    array->objFlags &= ~uint32_t{IndexArray::kShowsSelection};
    EXPECT_EQ(0, array->DataAsText(&text));
    EXPECT_EQ("0\t1\t2\t\n3\t4\t5\t\n", text);
}

TEST_F(ArrayThreadTest, ATypeDefinitionChangesNothingAboutTheTextOfItsElements) {
    AddArray(1, 2, 1);
    const int32_t numbers[] = {10, 255};
    ASSERT_EQ(0, Value().SetNumericArray(kTCInt32, numbers, 2));
    ASSERT_EQ(0, LStrFromPtr(&NumberTextOf(static_cast<StdNumeric*>(array->element))->format, 2,
                             reinterpret_cast<const uint8_t*>("%x")));
    array->element = PutIntoTypeDef(array->element);
    std::string text;
    EXPECT_EQ(0, array->DataAsText(&text));
    // 10 and 255 are written with the element's own format, which has to be found inside the type
    // definition too.
    EXPECT_EQ("A\tFF\t\n", text);

    constexpr Rect kPlace = {100, 10, 120, 60};
    auto* const secrets = AddControl<IndexArray>(panel, kArrayClass, MakeArrayTD(1, GetStringTDR()), kPlace);
    auto* const secret = static_cast<StdString*>(NewObject(panel->heap, 0, kStringClass));
    secret->owner = secrets;
    AddText(secret, kTextPart, kPlace, kPasswordText);
    secrets->element = secret;
    secrets->element = PutIntoTypeDef(secrets->element);
    // The text of a password must not be given out, and its type definition must not hide that it
    // is one.
    EXPECT_EQ(kErrDataHaveNoText, secrets->DataAsText(&text));
}

TEST_F(ArrayThreadTest, WhoTypesIntoAnIndexDisplayStopsWhenAProgramHidesIt) {
    constexpr uint32_t kShowsIndices = 0x6338C03;
    AddArray(1, 3, 1);
    ASSERT_EQ(0, Value().SetArraySize(9));
    Open();
    const auto show = [this](bool shows) {
        QXLocalValue value(GetBooleanTDR());
        *static_cast<uint8_t*>(value.data) = shows;
        EXPECT_EQ(0, WriteProperty(array, kShowsIndices, value));
        WindowsFixture::Pump();
    };
    // Into the index display, which is at 10 to 45 from the left.
    ClickAt(20, 20);
    Type("2");
    show(false);
    EXPECT_EQ(nullptr, HeapExtension(panel->heap)->keyFocus);
    // The display is gone and nothing has the keys, so this must change neither the index nor the
    // picture.
    Type("5");
    EXPECT_EQ(0u, PixelsLeftBehind(window));
    EXPECT_EQ(2, array->View().first[0]) << "typed before";
    show(true);
    ClickCell(0, 0);
    show(false);
    EXPECT_NE(nullptr, HeapExtension(panel->heap)->keyFocus) << "he goes on in the element";
}

}  // namespace
