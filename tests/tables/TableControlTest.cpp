/*
 * Drives a table control in an open window with X events, keys, menus, the clipboard and property
 * calls, and checks its cells, selection, scroll position and pixels. Tests usually Fill the value
 * first, which gives a cell the text "row-col", so that a text tells where its cell came from,
 * then set flags and Open the window. Typed text stays in the editor of the grid until it is taken
 * over, as by Return, Enter or a click elsewhere, while Escape drops it. Events sent through X
 * wait in the queue until Pump handles them. minDataSel and maxDataSel share the selection between
 * the mouse, the menu and the clipboard; kEveryIndex stands for a whole row or column, and
 * kNoIndex in maxDataSel for a mere place.
 */
#include <climits>

#include "AppTexts.h"
#include "QXManager/TextRecord.h"
#include "TempFolder.h"
#include "controls/ArrayOnPanel.h"
#include "controls/Boolean.h"
#include "controls/DataClipboard.h"
#include "controls/DefinedControl.h"
#include "controls/ObjectImages.h"
#include "controls/String.h"
#include "execsupp/TextResults.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/ObjRecipe.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/PropCallHelper.h"
#include "mgcore/MemoryManager.h"
#include "panel/KeyFocus.h"
#include "panel/KeyMap.h"
#include "panel/ObjectClipboard.h"
#include "panel/WindowAreas.h"
#include "panel/WindowPicture.h"
#include "panelmenus/ShortcutMenus.h"
#include "panes/Above.h"
#include "qxrt/Errors.h"
#include "saveload/HeapStream.h"
#include "saveload/LoadContext.h"
#include "tables/TableOnPanel.h"
#include "tdcore/QXData.h"
#include "windows/Input.h"
#include "windows/Selections.h"
#include "windows/TipStrips.h"

namespace {

using TableControlThreadTest = TableOnPanelTest;

// Follows one cell from click to value. DataSize(true) counts rows and DataSize(false) columns,
// and both change only when a text is taken over, not when a cell is opened.
TEST_F(TableControlThreadTest, CellsAreTypedInto) {
    Fill(2, 2);
    Open();
    ClickCell(0, 1);
    ASSERT_TRUE(table->IsCellEdited());
    EXPECT_EQ((CellIndex{0, 1}), table->EditedCell());
    // End puts the caret behind the old text, wherever the click left it, so "0-1" becomes
    // "0-1ab".
    Key(XK_End);
    Type("ab");
    Key(XK_Return);  // goes on below
    EXPECT_EQ("0-1ab", table->CellText({0, 1}));
    EXPECT_EQ((CellIndex{1, 1}), table->EditedCell());
    ClickCell(2, 2);  // beyond the value
    // The cell {2, 2} is open, yet the value still has 2 rows. Only the Enter below makes it 3 by
    // 3, and the cells that come with it, such as {1, 2}, are empty.
    EXPECT_EQ(2, table->DataSize(true));
    Type("new");
    Key(XK_KP_Enter);
    EXPECT_FALSE(table->IsCellEdited());
    EXPECT_EQ(3, table->DataSize(true));
    EXPECT_EQ(3, table->DataSize(false));
    EXPECT_EQ("new", table->CellText({2, 2}));
    EXPECT_EQ("1-1", table->CellText({1, 1}));
    EXPECT_EQ("", table->CellText({1, 2}));
}
ALSO_WITH_TYPE_DEFS(TableControlThreadTest, CellsAreTypedInto);

TEST_F(TableControlThreadTest, ACellIsShownByItsPlace) {
    Fill(20, 6);
    Open();
    // Row 15 and column 4 lie out of view in a value of 20 by 6, so the table has to scroll both
    // ways before it opens the cell.
    ObjRecipe place = {{15, 4}};
    EXPECT_TRUE(ShowObject(table, 0, &place));
    EXPECT_TRUE(table->IsCellEdited());
    EXPECT_EQ((CellIndex{15, 4}), table->EditedCell());
    EXPECT_LT(0, table->FirstInView(true));
    EXPECT_LT(0, table->FirstInView(false));
    // Rows run from 0 to 19, so 20 is one too far. The call still succeeds because the table
    // itself is shown, and the cell that was open stays open.
    place = {{20, 0}};
    EXPECT_TRUE(ShowObject(table, 0, &place)) << "at least the table";
    EXPECT_EQ((CellIndex{15, 4}), table->EditedCell());
}

TEST_F(TableControlThreadTest, AHeldBarStaysBehindWhatLiesOverIt) {
    constexpr Rect kOverIt = {70, 60, 95, 100};
    auto* const text = AddControl<StdString>(panel, kStringClass, GetStringTDR(), kOverIt);
    AddText(text, kTextPart, kOverIt);
    // The string was added to the same panel as the table, so the order in the list decides which
    // is drawn on top. It has to be in front, or nothing would overlap the bar.
    ObjListBringToFront(panel->GetPane()->zPlaneList, text->owner);
    Fill(9, 9);
    Open();
    ClickAt(170, 82);
    EXPECT_EQ(0u, PixelsLeftBehind(window));
}

// It has a button for what was typed and isn't taken over yet.
TEST_F(TableControlThreadTest, TheToolbarFollowsTheTextsOfCells) {
    vi->windowFlags = kFrameStatePanel;
    Open();
    Rect toolbar;
    ASSERT_TRUE(GetStatePanelRect(vi->GetFPHeap(), &toolbar));
    // The toolbar moves the panel down by its height, so that height is added to the usual place
    // of the first cell.
    ClickAt(12 + kColumnWidth / 2, RectHeight(&toolbar) + 12 + kRowHeight / 2);
    Type("a");
    Key(XK_Return);
    EXPECT_EQ("a", table->CellText({0, 0}));
    ClearKeyFocus(vi->GetFPHeap());  // no caret blinks
    EXPECT_EQ(0u, PixelsLeftBehind(window));
}

// Calls methods and properties by their numbers, as programs do, and checks that a refused call
// leaves the drawing intact and that the copy method ignores the selection.
TEST_F(TableControlThreadTest, ProgramsSetCellsAndSelectThem) {
    constexpr uint32_t kSetCell = 0x06337C00, kCopy = 0x06337C04;
    constexpr uint32_t kSelectionStart = 0x0633800B, kSelectionSize = 0x0633800C, kRowsInView = 0x06338002;
    Fill(2, 3);
    table->objFlags |= BaseTable::kShowsSelection;
    Open();
    int32_t row = 1, col = 2;
    QXLocalValue text(GetStringTDR());
    ASSERT_EQ(0, text.SetString("new"));
    // The arguments hold the addresses of row and col, not their values. Assigning to row further
    // down therefore changes what the same call passes.
    const std::vector<QXDataPtr> call = {{}, {GetInt32TDR(), &row}, {GetInt32TDR(), &col}, text};
    EXPECT_EQ(0, CallMethod(table, kSetCell, call));
    EXPECT_EQ("new", table->CellText({1, 2}));
    EXPECT_EQ("1-1", table->CellText({1, 1}));
    // A row of -2 is refused with error 1. The pixels are checked after it, so neither the
    // successful call nor the refused one may leave a stale picture.
    row = -2;
    EXPECT_EQ(1, CallMethod(table, kSetCell, call));
    EXPECT_EQ(0u, PixelsLeftBehind(window));

    PropRequest cell((MakeClusterTD() << GetInt32TDR() << GetInt32TDR()).Canonical());
    // Writes a pair to one property. The request is shared by both writes and by the later read,
    // so its elements are set anew for each write.
    const auto write = [&](uint32_t id, int32_t first, int32_t second) {
        cell.value.Element(0).SetInt32(first);
        cell.value.Element(1).SetInt32(second);
        cell.Write(table, {id});
        EXPECT_EQ(0, cell.error);
    };
    write(kSelectionStart, 0, 1);
    write(kSelectionSize, 2, 2);
    EXPECT_EQ(0, CallMethod(table, kCopy, {}));
    // Four zero bytes are a string handle of length 0, which TGetClipboard then fills.
    // AutoDSHandle frees it at the end of the test.
    const AutoDSHandle<LStrHandle> copied(reinterpret_cast<LStrHandle>(DSNewHClr(sizeof(int32_t))));
    EXPECT_EQ(0, TGetClipboard(copied.Get()));
    // This method ends a row with a tab before the line feed, while a copy made with the keys has
    // tabs only between the cells.
    EXPECT_EQ("0-0\t0-1\t0-2\t\n1-0\t1-1\tnew\t\n", TextOf(copied.Get())) << "all, whatever is selected";
    cell.Read(table, {kSelectionSize});
    EXPECT_EQ(2, cell.value.Element(1).GetInt32());

    PropRequest rows(GetInt32TDR());
    rows.value.SetInt32(2);
    // The bars are tied to the frame, because setting the number of rows in view changes the
    // height of the table. The horizontal bar then moves with the bottom edge and the vertical one
    // stretches with it.
    for (const int32_t bar : {kHorizontalBarPart, kVerticalBarPart}) {
        Part* const part = FindPart(table, bar);
        part->masterPart = kFramePart;
        part->howGrow = bar == kHorizontalBarPart ? kMoveWithBottom : kStretchBottom;
    }
    rows.Write(table, {kRowsInView});
    // Cleared so that the 2 expected below has to come from the read and can't be left over from
    // the write.
    rows.value.SetInt32(0);
    rows.Read(table, {kRowsInView});
    EXPECT_EQ(2, rows.value.GetInt32());
    EXPECT_EQ(0u, PixelsLeftBehind(window));
}

// Else what is typed next goes over the first cell.
TEST_F(TableControlThreadTest, ReturnStaysInAColumnThatIsCutOff) {
    Fill(9, 4);
    Open();
    table->ShowScrollBar(false, false);
    // Six pixels into column 3, which is cut off at the right edge. Opening it must not scroll,
    // since with the bar hidden the user couldn't get back.
    ClickAt(12 + 3 * kColumnWidth + 6, 20);
    ASSERT_EQ((CellIndex{0, 3}), table->EditedCell());
    // Five times Return leads from row 0 to row 5 in the same column, past the rows that were in
    // view at first.
    for (int i = 0; i < 5; i++) Key(XK_Return);
    EXPECT_EQ((CellIndex{5, 3}), table->EditedCell());
    EXPECT_EQ(0, table->indexPosCol) << "no bar leads back";
}

TEST_F(TableControlThreadTest, ArrowsGoFromCellToCellWithShift) {
    Fill(3, 3);
    Open();
    ClickCell(0, 1);
    // With Shift an arrow moves from cell to cell; without it the arrow belongs to the text being
    // edited.
    Key(XK_Down, ShiftMask);
    EXPECT_EQ((CellIndex{1, 1}), table->EditedCell());
    // A cell that was entered by the keyboard has its whole text selected, so "ab" replaces "1-1"
    // and isn't added to it.
    Type("ab");
    // Two steps right reach the end of "ab", and Down and Left must not leave the cell either.
    for (const KeySym key : {XK_Right, XK_Right, XK_Down, XK_Left}) Key(key);
    EXPECT_EQ((CellIndex{1, 1}), table->EditedCell()) << "within the text, also at its end";
    Key(XK_Right, ShiftMask);
    EXPECT_EQ((CellIndex{1, 2}), table->EditedCell());
    EXPECT_EQ("ab", table->CellText({1, 1}));
    // The first step goes from row 1 to row 0, and the second has nowhere to go and changes
    // nothing.
    for (int i = 0; i < 2; i++) Key(XK_Up, ShiftMask);
    EXPECT_EQ((CellIndex{0, 2}), table->EditedCell());
}

TEST_F(TableControlThreadTest, CellsOfIndicatorsAreSelectedAndCopied) {
    Fill(3, 3);
    table->objFlags |= BaseTable::kShowsSelection;
    Open();
    table->SetIndicator(true);
    ClickCell(1, 1);
    EXPECT_FALSE(table->IsCellEdited());
    EXPECT_EQ((CellIndex{1, 1}), table->minDataSel);
    // The click chose only {1, 1}. Setting the other end by hand makes a block of two rows and one
    // column.
    table->maxDataSel = {2, 1};
    // Cut comes last on purpose: an indicator can't lose cells, so it still has 3 rows, and the
    // clipboard holds the two cells either way.
    for (const KeySym key : {XK_c, XK_x}) Key(key, ControlMask);
    EXPECT_EQ(3, table->DataSize(true));
    const AutoDSHandle<LStrHandle> copied(reinterpret_cast<LStrHandle>(DSNewHClr(sizeof(int32_t))));
    EXPECT_EQ(0, TGetClipboard(copied.Get()));
    EXPECT_EQ("1-1\n2-1\n", TextOf(copied.Get()));

    // By the menu, which has the keys where there is one.
    table->maxDataSel = {1, 1};
    WEvent choice = {};
    choice.what = weMenuSelect;
    choice.window = window;
    MenuEventOf(choice).command = kCopyCommand;
    EXPECT_EQ(1, WSendEvent(&choice));
    EXPECT_EQ(0, TGetClipboard(copied.Get()));
    EXPECT_EQ("1-1", TextOf(copied.Get())) << "a single cell can be pasted into texts";
}

TEST_F(TableControlThreadTest, TypingGoesOnInItsCellAfterAKeyThatPressesAButton) {
    auto* const button = AddControl<StdBool>(panel, kBooleanClass, GetBooleanTDR(), {70, 100, 90, 150});
    // F12 toggles the button while the table has the key focus. The program may read the table at
    // once, so what was typed has to be in the value by then.
    KeyMap(panel->heap).bind({vkF12, 0, 0}, button, KeyAction::Toggle);
    Fill(2, 2);
    Open();
    ClickCell(2, 1);  // beyond the value
    Type("ab");
    Key(XK_F12);
    EXPECT_EQ("ab", table->CellText({2, 1}));
    EXPECT_EQ(1, *static_cast<uint8_t*>(button->owner->DataPtr(button, 0)));
    // The editor stayed open with its caret behind "ab", so this goes on to "abc". Had the key
    // selected the text anew, "c" would replace it.
    Type("c");
    Key(XK_KP_Enter);
    EXPECT_EQ("abc", table->CellText({2, 1}));
}

TEST_F(TableControlThreadTest, AnOpenCellFollowsProgramsUntilTheUserTypes) {
    // Fill changes only the data; DisplayVal then tells the table about it, as when a program
    // writes a value.
    const auto write = [this](int32_t rows, int32_t cols) {
        Fill(rows, cols);
        table->DisplayVal(nullptr, Value().data, 0);
    };
    Fill(3, 2);
    Open();
    ClickCell(2, 0);
    // The value shrinks to 1 by 1 while the cell {2, 0} is open. Leaving that cell must not write
    // its text back, which would make the table 3 rows high again.
    write(1, 1);  // another table
    ClickCell(0, 1);
    EXPECT_EQ(1, table->DataSize(true)) << "nothing was typed";
    // The cell {0, 1} was opened beyond a value of 1 by 1 and had no text. The new value gives it
    // "0-1", which the editor has to take over, as nothing was typed yet.
    write(2, 2);
    Key(XK_End);
    Type("x");
    // Now there is typed text, so the editor keeps "0-1x" although a new value comes, and writes
    // it into that newer value of 3 rows.
    write(3, 3);
    Key(XK_KP_Enter);
    EXPECT_EQ("0-1x", table->CellText({0, 1}));
    EXPECT_EQ(3, table->DataSize(true));
}

// Programs don't change how such a control looks, but where its user is in it.
TEST_F(TableControlThreadTest, ProgramsScrollAndSelectWithinStrictTypeDefinitions) {
    Fill(20, 3);
    auto* const controller = static_cast<FPDCO*>(table->owner);
    TypeDef* const definition = PutIntoTypeDef(table);
    // The controller has to point to the type definition, since the control now sits inside it.
    controller->ddo = definition;
    definition->stamp = 1;
    Open();
    const TDImpPtr cell = (MakeClusterTD() << GetInt32TDR() << GetInt32TDR()).Canonical();
    // These four take a cell as a pair. The second element is left at 0, so each write means row 2
    // and column 0, and the scroll position has to end up at row 2.
    for (const uint32_t id : {0x0633800Au, 0x0633800Fu, 0x0633800Bu, 0x06338009u}) {
        PropRequest place(cell);
        place.value.Element(0).SetInt32(2);
        place.Write(table, {id});
        EXPECT_EQ(0, place.error) << id;
    }
    EXPECT_EQ(2, table->indexPosRow);
    // A color is part of the look, which belongs to the definition, so this write is refused with
    // an error of its own and not silently dropped.
    PropRequest color(GetUInt32TDR());
    color.Write(table, {0x06338010});
    EXPECT_EQ(kErrInStrictTypeDef, color.error);
}

// What programs read while nobody types, they also write to end it.
TEST_F(TableControlThreadTest, ProgramsEndTheTyping) {
    Fill(2, 3);
    table->objFlags |= BaseTable::kShowsRowHeaders | BaseTable::kShowsColumnHeaders;
    Open();
    table->EditCell({1, 1});
    Key(XK_End);
    Type("x");
    PropRequest position((MakeClusterTD() << GetInt32TDR() << GetInt32TDR()).Canonical());
    // kEveryIndex in both elements names no cell. Writing it ends the edit, keeps the typed "1-1x"
    // and takes the key focus away.
    for (const int32_t i : {0, 1}) position.value.Element(i).SetInt32(kEveryIndex);
    position.Write(table, {0x06338031});
    EXPECT_EQ(0, position.error);
    EXPECT_FALSE(table->IsCellEdited());
    EXPECT_EQ("1-1x", table->CellText({1, 1}));
    EXPECT_EQ(nullptr, FocusOf(panel->heap));
}

TEST_F(TableControlThreadTest, EscapeKeepsTheOldText) {
    Fill(2, 2);
    Open();
    ClickCell(1, 0);
    Type("x");
    // Escape closes the editor without writing, so the "x" is gone and the value is as it was.
    Key(XK_Escape);
    EXPECT_FALSE(table->IsCellEdited());
    EXPECT_EQ("1-0", table->CellText({1, 0}));
}

// The editor must lay out its text where the cell drew it, or the text would jump when the cell is
// opened. The room therefore depends on the alignment.
TEST_F(TableControlThreadTest, TextsStayInPlaceWhenTheirCellIsOpened) {
    const struct {
        uint32_t textMode;
        // Left alignment keeps its margin on the left only (67 instead of 63), right alignment on
        // the right only (106 instead of 111). Centered text uses the room from 63 to 111, so that
        // its middle is at 87.
        int16_t left, right;  // of the room for the text in the second cell
    } cases[] = {{0, 67, 111}, {kAlignCenter, 63, 111}, {kAlignRight, 63, 106}};
    Fill(1, 2);
    Open();
    for (const auto& c : cases) {
        CellLook look;
        look.attributes = kCellTextMode;
        look.textMode = c.textMode;
        table->Cells().looks.Set(look);
        table->EditCell({0, 1});
        Rect frame;
        TGetOuterRect(grid->Editor()->textRec, &frame);
        EXPECT_EQ(c.left, frame.left);
        EXPECT_EQ(c.right, frame.right);
        // Closes the editor so that the next round builds it anew from the changed look.
        table->EndCellEdit();
    }
}

// Damaged panels can have them, and places far beyond the value.
TEST_F(TableControlThreadTest, ValuesOfOtherTypesShowNothing) {
    // Two more tables whose values are arrays of numbers, one with two dimensions and one with a
    // single one. They must neither show the numbers nor take typed text.
    std::vector<TableControl*> others;
    for (const TDImpPtr& type : {MakeArrayTD(2, GetInt32TDR()), MakeArrayTD(1, GetInt32TDR())}) {
        // The first lies from 100 to 145 and the second from 150 to 195, which is why the clicks
        // below go to the heights 110 and 160.
        const Rect place = {int16_t(100 + 50 * others.size()), 10, int16_t(145 + 50 * others.size()), 190};
        others.push_back(AddControl<TableControl>(panel, kTableControlClass, type, place));
        AddTableParts(others.back(), place, true);
        QXDataPtr value = {type, others.back()->owner->DataPtr(others.back(), 0)};
        ASSERT_EQ(0, others.size() == 1 ? value.SetArraySize2D(2, 2) : value.SetArraySize(4));
        for (int32_t i = 0; i < 4; i++) value.Element(i).SetInt32(5);
    }
    // The highest index there is: adding a row or column to it would overflow, and drawing the
    // window does such sums for the cells in view.
    table->SetFirstInView(true, INT32_MAX);
    table->SetFirstInView(false, INT32_MAX);
    Open();
    for (const int y : {110, 160}) {
        ClickAt(30, y);
        Type("a");
        Key(XK_KP_Enter);
    }
    for (const TableControl* const other : others) EXPECT_EQ("", other->CellText({0, 0}));
}

TEST_F(TableControlThreadTest, TextsFarBeyondTheValueAreRefused) {
    Fill(2, 2);
    // The first cell in view is now row 1048576 and column 1024. Holding it would take more than
    // 2^30 cells, so the cell can be opened but its text isn't taken and the value stays 2 by 2.
    table->SetFirstInView(true, 1 << 20);
    table->SetFirstInView(false, 1 << 10);
    Open();
    ClickCell(0, 0);
    ASSERT_TRUE(table->IsCellEdited());
    Type("a");
    Key(XK_KP_Enter);
    EXPECT_EQ(2, table->DataSize(true));
    EXPECT_EQ(2, table->DataSize(false));
    EXPECT_EQ("1-1", table->CellText({1, 1}));
}

TEST_F(TableControlThreadTest, RowsWithoutColumnsFitTheirHeaders) {
    Fill(1, 1);
    // A billion rows of no columns hold no elements, so the size is valid and needs hardly any
    // memory. Code that goes through the rows has to cope with such a count.
    ASSERT_EQ(0, Value().SetArraySize2D(1000000000, 0));
    ASSERT_EQ(1000000000, table->DataSize(true));
    table->tableFlags |= BaseTable::kRowsFitText;
    // Only the headers have text here. The second has three lines, so row 1 has to become higher
    // than the usual height.
    table->Cells().rowHeaders = {"a", "b\nc\nd"};
    table->FitAllRows();
    EXPECT_GT(table->Cells().looks.At({1, kEveryIndex}).height, kRowHeight);
}

// The fonts message lets rows grow where a font no longer fits. Rows with enough room keep their
// height, and so does one that was too low for text before.
TEST_F(TableControlThreadTest, RowsMakeRoomForLargerFonts) {
    constexpr int32_t kHigh = 100, kLow = 8;  // the low row is for colors alone
    CellLooks& looks = table->Cells().looks;
    table->SetRowHeight(2, kHigh);
    table->SetRowHeight(3, kLow);
    ObjMessage message{};
    // Sent once with the old font to show that the message alone changes no height.
    oMessage(panel, kFontsMessage, message);
    EXPECT_EQ(kRowHeight, looks.At({0, 0}).height) << "they fit";
    int32_t& font = looks.Defaults().font;
    const int32_t large = TModifyFont(font, nullptr, 40, 0, 0, kChangeSize);
    // The looks own their default font. exchange puts the large one in its place and returns the
    // old one, which has to be disposed here.
    TDisposeFont(std::exchange(font, large));
    oMessage(panel, kFontsMessage, message);
    EXPECT_GT(looks.At({0, 0}).height, MeasureCellText(nullptr, 0, large).v);
    EXPECT_EQ(kHigh, looks.At({2, 0}).height);
    EXPECT_EQ(kLow, looks.At({3, 0}).height);

    const int32_t letter = MeasureCellText(nullptr, 0, large).v;
    table->SetRowHeight(kHeaderIndex, letter - 2);  // less, by the thick line below it
    oMessage(panel, kFontsMessage, message);
    EXPECT_LT(letter + 3, looks.At({kHeaderIndex, 0}).height);
}

// Else the marks of capitals would be missing there.
TEST_F(TableControlThreadTest, TextsLieOverTheFramesOfSelectedCells) {
    Fill(1, 1);
    table->objFlags |= BaseTable::kShowsSelection;
    table->minDataSel = table->maxDataSel = {0, 0};
    table->selectionColor = 0xFF;
    CellLook look;
    // The row is 6 pixels high and its text centered, so the text reaches beyond the cell at the
    // top, where the frame of the selection is.
    look.attributes = kCellHeight | kCellTextMode;
    look.height = 6;  // the text is higher
    look.textMode = kCenterVertically2;
    table->Cells().looks.Set(look);
    Open();
    int32_t dark = 0;
    // Counts dark pixels along the top line of the cell. The frame has 0xFF in the lowest byte, so
    // it isn't counted, and what is found there must be text.
    for (int x = 14; x < 40; x++) dark += (WindowsFixture::PixelAt(window, x, 12) & 0xFF) < 0x80;
    EXPECT_GT(dark, 0);
}

TEST_F(TableControlThreadTest, ScrollsByItsBarsAndTheWheel) {
    Fill(100, 3);
    Open();
    // Sends press and release and then lets the window handle both, so that one call is one whole
    // click on the bar.
    const auto press = [this](int x, int y) {
        SendButton(window, ButtonPress, x, y);
        SendButton(window, ButtonRelease, x, y);
        WindowsFixture::Pump();
    };
    press(182, 71);  // the arrow at the lower end
    EXPECT_EQ(1, table->indexPosRow);
    press(182, 60);  // the track
    EXPECT_GT(table->indexPosRow, 2);
    // More clicks than needed, on the track and then on the arrow, to run into the end. Three rows
    // fit, so with the empty row behind the last the end is 100 + 1 - 3 = 98; for an indicator it
    // is 97.
    for (const int y : {60, 71})
        for (int i = 0; i < 40; i++) press(182, y);
    EXPECT_EQ(98, table->indexPosRow) << "the empty row behind the last can be seen whole";
    table->objFlags |= kObjIndicator;
    EXPECT_EQ(97, table->LastFirstInView(true)) << "nobody types there";
    table->objFlags &= ~uint32_t{kObjIndicator};
    table->ScrollToCell({50, 0}, true);
    EXPECT_EQ(50, table->indexPosRow);
    table->ScrollToCell({52, 0}, true);
    EXPECT_EQ(50, table->indexPosRow) << "it is in view";
    // Rows 50 to 52 are in view. Row 53 needs one step, so the table scrolls only to 51 and
    // doesn't put the wanted row at the top.
    table->ScrollToCell({53, 0}, true);
    EXPECT_EQ(51, table->indexPosRow) << "so far that all of it shows";

    table->tableFlags |= BaseTable::kScrollsByPixel;
    constexpr unsigned kWheelRight = 7;
    // The wheel to the right must not move columns that already fit, not even by pixels.
    for (int i = 0; i < 20; i++) SendButton(window, ButtonPress, 60, 40, kWheelRight);
    WindowsFixture::Pump();
    EXPECT_EQ(0, table->indexPosCol) << "all columns are in view";
}

TEST_F(TableControlThreadTest, AShorterValueFillsTheRoom) {
    Open();
    // Returns the first row in view after a value with the given number of rows has come. The
    // value that was there before matters too, so the order of the calls below counts.
    const auto firstAfter = [&](int32_t first, int32_t rows) {
        table->SetFirstInView(true, first);
        Fill(rows, 2);
        oDisplayVal(table->owner, nullptr, Value().data, 0);
        WindowsFixture::Pump();
        return table->indexPosRow;
    };
    EXPECT_EQ(0, firstAfter(0, 30));
    // Row 20 was inside the former 30 rows and is outside the new 9, so the table goes back to 9 -
    // 3 = 6.
    EXPECT_EQ(6, firstAfter(20, 9)) << "three rows fit";
    EXPECT_EQ(0, firstAfter(6, 2));
    // Here the former value had only 2 rows too. Row 20 was already beyond it, so someone scrolled
    // there on purpose and the position stays.
    EXPECT_EQ(20, firstAfter(20, 2)) << "the user may type there";

    // Nobody sees the table, or its window, when the value comes.
    EXPECT_EQ(0, firstAfter(0, 30));
    table->objFlags |= kObjHidden;
    // The result isn't checked while the table is hidden. The position has to be right only when
    // the table is drawn again.
    firstAfter(20, 9);
    table->objFlags &= ~uint32_t{kObjHidden};
    WInvalRect(window, nullptr);
    WindowsFixture::Pump();
    EXPECT_EQ(6, table->indexPosRow);
    WHide(window);
    firstAfter(6, 2);
    WShow(window);
    WindowsFixture::Pump();
    EXPECT_EQ(0, table->indexPosRow);
    EXPECT_EQ(0u, PixelsLeftBehind(window));
}

TEST_F(TableControlThreadTest, ANarrowerValueIsInSight) {
    Open();
    const struct {
        int32_t wanted, cols, first;
    } kCases[] = {{6, 9, 6}, {6, 0, 6}, {6, 7, 6}, {6, 3, 0}, {4, 3, 4}};  // the last one: the user may type there
    for (const auto& c : kCases) {
        table->SetFirstInView(false, c.wanted);
        Fill(2, c.cols);
        oDisplayVal(table->owner, nullptr, Value().data, 0);
        WindowsFixture::Pump();
        EXPECT_EQ(c.first, table->indexPosCol) << c.cols;
    }
}

// Else the next right click there would delete another one than he wants.
TEST_F(TableControlThreadTest, RowsStayInPlaceWhenTheUserDeletesOthers) {
    constexpr int32_t kDeleteRow = 380;
    Fill(30, 2);
    Open();
    table->SetFirstInView(true, 28);
    WindowsFixture::Pump();
    // Twice at the same place: the first round deletes row 28, and the former row 29 moves under
    // the mouse and goes next. 28 rows are left, so row 28 is now the empty one behind the last.
    for (int i = 0; i < 2; i++) {
        ChooseItem(table, kDeleteRow, {20, 20});
        WindowsFixture::Pump();
    }
    EXPECT_EQ(28, table->indexPosRow);
    EXPECT_EQ("27-0", table->CellText({27, 0}));
}

TEST_F(TableControlThreadTest, ACellThatIsScrolledAwayTakesNoClicks) {
    Fill(100, 3);
    Open();
    ClickCell(0, 0);
    Key(XK_End);
    Type("a");
    // Row 50 becomes the last of the three rows in view, so row 48 is the first. The cell {0, 0}
    // is still being edited, out of view.
    table->ScrollToCell({50, 0}, true);
    WindowsFixture::Pump();
    // So close to the corner, an editor left at its old place would catch the click. It opens {48,
    // 0} with the caret before the text, hence "b48-0".
    ClickAt(14, 14);  // the corner of the first cell in view
    EXPECT_EQ((CellIndex{48, 0}), table->EditedCell());
    Type("b");
    Key(XK_KP_Enter);
    EXPECT_EQ("0-0a", table->CellText({0, 0}));
    EXPECT_EQ("b48-0", table->CellText({48, 0}));
}

TEST_F(TableControlThreadTest, WhatIsTypedShowsInItsCellAndNowhereElse) {
    Fill(100, 3);
    // A point is given as vertical, then horizontal, so this moves the table 40 pixels down, and
    // the click below at 60 hits the first row.
    table->OffsetBy({40, 0});  // there is something above it
    Open();
    ClickAt(37, 60);
    ASSERT_EQ((CellIndex{0, 0}), table->EditedCell());
    table->SetFirstInView(true, 50);
    // Moving the caret doesn't bring the edited cell back into view; only typing does, as the next
    // lines show.
    Key(XK_End);
    EXPECT_EQ(0u, PixelsLeftBehind(window));
    EXPECT_EQ(50, table->indexPosRow) << "he looks something up";
    Type("a");
    EXPECT_EQ(0, table->indexPosRow);
    EXPECT_EQ(0u, PixelsLeftBehind(window));
    table->SetFirstInView(true, 50);
    // A click outside the table ends the edit. The text goes into row 0 while the view stays at
    // row 50.
    ClickAt(195, 5);
    EXPECT_EQ(50, table->indexPosRow) << "the end of the edit scrolls nothing";
    EXPECT_EQ("0-0a", table->CellText({0, 0}));
}

TEST_F(TableControlThreadTest, WhatIsTypedStaysInSightWhereTheWindowEnds) {
    Fill(2, 3);
    table->OffsetBy({0, 100});  // its second column ends 12 pixels behind the window
    Open();
    // ClickCell counts from the usual place of the table. That place has moved 100 pixels, the
    // width of two columns, so column 3 there is column 1 of the table.
    ClickCell(0, 3);
    ASSERT_EQ((CellIndex{0, 1}), table->EditedCell());
    Key(XK_End);
    Type("a long text");
    // The editor widens for the long text but has to stop at the right edge of the window, which
    // is 200 pixels wide.
    EXPECT_LE(grid->Editor()->bounds.right, 200);
    EXPECT_EQ(0u, PixelsLeftBehind(window));
}

TEST_F(TableControlThreadTest, TheUserMovesTheLinesBetweenColumns) {
    Fill(3, 3);
    table->objFlags |= BaseTable::kShowsColumnHeaders;
    table->tableFlags |= BaseTable::kColumnsAreSized;
    Open();
    // The last pixel of the first column, which is the line that can be dragged.
    constexpr int kLine = 12 + kColumnWidth - 1;
    SendButton(window, ButtonPress, kLine, 20);
    XEvent move = {};
    move.type = MotionNotify;
    move.xmotion.window = WGetXWindow(window);
    // The held button has to be in the state, or the motion wouldn't count as dragging.
    move.xmotion.state = Button1Mask;
    move.xmotion.x = kLine + 30;
    move.xmotion.y = 20;
    XSendEvent(gDisplay, move.xmotion.window, 0, 0, &move);
    SendButton(window, ButtonRelease, kLine + 30, 20);
    WindowsFixture::Pump();
    EXPECT_EQ(kColumnWidth + 30, table->Cells().looks.At({kEveryIndex, 0}).width);
    EXPECT_EQ(kColumnWidth, table->Cells().looks.At({kEveryIndex, 1}).width);
    // The same drag on the line below the titles, from its place up to 14. Only kColumnsAreSized
    // is set, so no height may change.
    SendButton(window, ButtonPress, 30, 12 + kRowHeight - 1);
    SendButton(window, ButtonRelease, 30, 14);
    WindowsFixture::Pump();
    EXPECT_EQ(kRowHeight, table->Cells().looks.At({kHeaderIndex, 0}).height) << "the titles stay";

    table->objFlags |= BaseTable::kShowsSelection;
    table->minDataSel = {0, 0};
    int line = kLine + 30;
    // First columns 0 and 1 are selected, then 0 up to INT_MAX, although there are only three. The
    // loop must not store a width for each index in that range.
    for (const int32_t last : {1, INT_MAX}) {
        table->maxDataSel = {2, last};
        SendButton(window, ButtonPress, line, 20);
        XEvent release = {};
        release.type = ButtonRelease;
        release.xbutton.window = WGetXWindow(window);
        release.xbutton.state = Button1Mask | ShiftMask;
        release.xbutton.button = 1;
        // Also keeps the new place in line, since the next round has to press where the line is by
        // then: from kLine + 30 to kLine + 5, and from there to kLine + 7.
        release.xbutton.x = line = last == 1 ? kLine + 5 : kLine + 7;
        release.xbutton.y = 20;
        XSendEvent(gDisplay, release.xbutton.window, 0, 0, &release);
        WindowsFixture::Pump();
        // In the first round columns 0 and 1 are 5 pixels wider than usual and column 2 is
        // unchanged; in the second the three are 7 pixels wider.
        for (const int32_t column : {0, 1, 2})
            EXPECT_EQ(kColumnWidth + (column > last ? 0 : line - kLine),
                      table->Cells().looks.At({kEveryIndex, column}).width)
                << "the selected ones together";
    }
    EXPECT_GT(100u, table->Cells().looks.List().size()) << "a program may select more than there is";
}

TEST_F(TableControlThreadTest, RowsHaveRoomForTheirTextsWhereNoHeightIsSaved) {
    const CellLooks& looks = table->Cells().looks;
    const int32_t text = MeasureCellText(nullptr, 0, looks.At({0, 0}).font).v;
    // An empty stream stands for a saved table that has no heights, so the end of loading has to
    // work them out from the font. The string has to outlive the context, which is given its
    // bytes.
    const std::string none = HeapStream().Bytes();
    LoadContext context(none.data(), none.size());
    const std::unique_ptr<LoadFormat> reader(MakeHeapLoader(kBinary2, 0, context));
    HeapLoad load(*reader, panel->heap, kRunningVersion, nullptr);
    EXPECT_EQ(0, table->EndLoadData(load));
    EXPECT_EQ(text + 3, looks.At({0, kEveryIndex}).height);
    EXPECT_EQ(text + 6, looks.At({kHeaderIndex, kEveryIndex}).height) << "above a double line";
}

TEST_F(TableControlThreadTest, ThePointerIsPlainOverWhatIsDisabled) {
    constexpr int32_t kIBeam = 11, kColumnLine = 46, kSelectsRow = 49, kPlain = 0;
    table->objFlags |= BaseTable::kShowsSelection | BaseTable::kShowsRowHeaders;
    table->tableFlags |= BaseTable::kColumnsAreSized;
    auto* const text = AddControl<StdString>(panel, kStringClass, GetStringTDR(), {92, 10, 100, 190});
    AddText(text, kTextPart, text->bounds);
    Open();
    // Moves the mouse over four places and compares the cursor at each: the string below the
    // table, a cell, the line beside the row headers, and a header.
    const auto expect = [&](int32_t overText, int32_t overCell, int32_t overLine, int32_t overHeader) {
        const std::pair<Point, int32_t> places[] = {
            {{96, 20}, overText}, {{20, 90}, overCell}, {{20, 62}, overLine}, {{20, 30}, overHeader}};
        for (const auto& [where, cursor] : places) {
            NewDoEventContext context;
            ActionRecord record;
            panel->Mouse({kOtherTool, where, 0}, context.First(), record);
            EXPECT_EQ(cursor, record.cursor) << where.v << ' ' << where.h;
        }
    };
    expect(kIBeam, kIBeam, kColumnLine, kSelectsRow);
    // The two flags are tried one after the other and taken off again, so that each has to make
    // the pointer plain by itself.
    for (const uint32_t flag : {uint32_t{kObjDisabled}, uint32_t{kObjGreyed}}) {
        table->objFlags |= flag;
        text->objFlags |= flag;
        expect(kPlain, kPlain, kPlain, kPlain);
        table->objFlags &= ~flag;
        text->objFlags &= ~flag;
    }
}

TEST_F(TableControlThreadTest, HeadersAreTypedWhereTheUserMayEditThem) {
    Fill(3, 3);
    table->objFlags |= BaseTable::kShowsColumnHeaders | BaseTable::kShowsSelection;
    table->tableFlags |= BaseTable::kHeadersAreEdited;
    Open();
    Click(window, 12 + kColumnWidth + 20, 20);
    WindowsFixture::Pump();
    // One click does both: it opens the title of column 1 and selects that column, with
    // kEveryIndex for its rows.
    EXPECT_EQ((CellIndex{kHeaderIndex, 1}), table->EditedCell());
    EXPECT_EQ((CellIndex{kEveryIndex, 1}), table->minDataSel);
}

// Headers select their row or column; what is cut comes back where it is pasted.
TEST_F(TableControlThreadTest, BlocksAreCutAndPasted) {
    Fill(3, 3);
    table->objFlags |= BaseTable::kShowsColumnHeaders | BaseTable::kShowsSelection;
    Open();
    SendButton(window, ButtonPress, 12 + kColumnWidth + 20, 20);  // a header
    XEvent move = {};
    // Filled in the order of the members of XMotionEvent. The mouse moves 10 pixels but stays on
    // the same header, so only column 1 gets selected.
    move.xmotion = {MotionNotify,           0,  0, gDisplay, WGetXWindow(window), 0, 0, 0,
                    12 + kColumnWidth + 30, 20, 0, 0,        Button1Mask,         0, 1};
    XSendEvent(gDisplay, move.xmotion.window, 0, 0, &move);
    SendButton(window, ButtonRelease, 12 + kColumnWidth + 30, 20);
    WindowsFixture::Pump();
    EXPECT_EQ((CellIndex{kEveryIndex, 1}), table->minDataSel);
    const auto shortcut = [this](KeySym key) { Key(key, ControlMask); };
    shortcut(XK_x);
    EXPECT_EQ(3, table->DataSize(true));
    EXPECT_EQ(2, table->DataSize(false));
    // Column 1 is gone, so what was in column 2 is now in column 1.
    EXPECT_EQ("2-2", table->CellText({2, 1}));
    // The cut column is put in before column 0, so the order is now 1, 0, 2 and not the one from
    // before the cut.
    table->minDataSel.col = 0;  // before the first column, all rows
    shortcut(XK_v);
    EXPECT_EQ(3, table->DataSize(false));
    EXPECT_EQ("2-1", table->CellText({2, 0}));
    EXPECT_EQ("2-0", table->CellText({2, 1}));

    // The same for those that were selected by their cells. Nothing else moves or goes, whatever is pasted there.
    for (const CellIndex last : {CellIndex{1, 2}, CellIndex{2, 0}}) {
        Fill(3, 3);
        // For {1, 2} the block starts at {1, 0} and is the whole row 1; for {2, 0} it starts at
        // {0, 0} and is the whole column 0. Cut takes such a block out of the table, and paste
        // puts it back at the same place.
        table->minDataSel = {last.row == 1, 0};
        table->maxDataSel = last;
        for (const KeySym key : {XK_x, XK_v}) shortcut(key);
        ASSERT_EQ(3, table->DataSize(true));
        ASSERT_EQ(3, table->DataSize(false));
        for (int32_t i = 0; i < 9; i++)
            EXPECT_EQ(std::to_string(i / 3) + "-" + std::to_string(i % 3), table->CellText({i / 3, i % 3}));
        // Now a foreign text takes the place of the cut block. The table still gets back its 9
        // cells, and {2, 2} is untouched.
        shortcut(XK_x);
        CopyTextToClipboard("new");
        shortcut(XK_v);
        EXPECT_EQ(9, table->DataSize(true) * table->DataSize(false));
        EXPECT_EQ("2-2", table->CellText({2, 2}));
    }
}

TEST_F(TableControlThreadTest, RowsKeepTheirLooksWhenOthersAreCutAndPasted) {
    Fill(3, 2);
    CellLook red;
    red.cells = {2, 0};
    red.attributes = kCellTextColor;
    red.textColor = 0xFF0000;
    table->Cells().looks.Set(red);
    Open();
    const auto colorIn = [this](int32_t row) { return table->Cells().looks.At({row, 0}).textColor; };
    // Cutting row 0 moves the red row from 2 to 1, and pasting moves it back. Its look has to
    // follow the text, or the color would end up on another row.
    table->minDataSel = table->maxDataSel = {0, kEveryIndex};
    CutDataOf(table);
    ASSERT_EQ(2, table->DataSize(true));
    EXPECT_EQ(0xFF0000u, colorIn(1));
    EXPECT_EQ(0u, colorIn(2));
    table->objFlags |= BaseTable::kShowsSelection;
    PasteDataInto(table);
    ASSERT_EQ(3, table->DataSize(true));
    EXPECT_EQ(0u, colorIn(1));
    EXPECT_EQ(0xFF0000u, colorIn(2));
}

TEST_F(TableControlThreadTest, CopiedCellsKeepTheirTabsAndLineEnds) {
    Fill(3, 2);
    table->objFlags |= BaseTable::kShowsSelection;
    Open();
    // Elements are counted row by row, so with 2 columns element 3 is the cell {1, 1}.
    ASSERT_EQ(0, Value().Element(3).SetString("a\tb\nc"));
    table->minDataSel = table->maxDataSel = {1, kEveryIndex};
    EXPECT_EQ(0u, CopyDataOf(table));
    // In a block, tabs and line ends separate cells, so a text that contains them is put in
    // quotes.
    EXPECT_EQ("1-0\t\"a\tb\nc\"\n", TextOnClipboard());
    // The same cell alone is pasted as one text. Its tab and line end must not spread it over the
    // neighbors, so {0, 1} keeps its text.
    table->minDataSel = table->maxDataSel = {1, 1};
    EXPECT_EQ(0u, CopyDataOf(table));
    table->minDataSel = table->maxDataSel = {0, 0};
    PasteDataInto(table);
    EXPECT_EQ("a\tb\nc", table->CellText({0, 0}));
    EXPECT_EQ("0-1", table->CellText({0, 1}));

    CopyTextToClipboard("x\ty\t\nz\n");  // as another program does
    PasteDataInto(table);
    EXPECT_EQ("y", table->CellText({0, 1}));
    EXPECT_EQ("", table->CellText({1, 1}));
    EXPECT_EQ(3, table->DataSize(true));

    table->minDataSel = table->maxDataSel = {1, kEveryIndex};
    CutDataOf(table);
    // Row 1 is "z" and an empty cell. A single tab at the end would read as the mere end of a row,
    // so there is a second one.
    EXPECT_EQ("z\t\t\n", TextOnClipboard()) << "else the empty cell would be lost in other applications";
    EXPECT_EQ(2, table->DataSize(true));
    EXPECT_EQ("x", table->CellText({0, 0}));
    table->minDataSel = {0, 0};
    // Without an end the selection is only a place, and cutting does nothing. The same place is
    // cut again below with the flag off.
    table->maxDataSel = {kNoIndex, kNoIndex};
    CutDataOf(table);
    EXPECT_EQ(2, table->DataSize(true)) << "nothing is selected";
    table->objFlags &= ~uint32_t{BaseTable::kShowsSelection};  // which changes nothing
    CutDataOf(table);
    EXPECT_EQ(2, table->DataSize(true));
    table->minDataSel = table->maxDataSel = {1, kEveryIndex};
    // An explicit selection is cut even when the table doesn't show selections.
    CutDataOf(table);
    EXPECT_EQ(1, table->DataSize(true));
    EXPECT_EQ("x", table->CellText({0, 0}));
    CopyTextToClipboard("new");
    PasteDataInto(table);
    EXPECT_EQ(1, table->DataSize(false)) << "over everything when nothing is selected";
    EXPECT_EQ("new", table->CellText({0, 0}));
    Fill(3, 2);
    EXPECT_EQ(0u, CopyDataOf(table));
    EXPECT_EQ("0-0\t0-1\n1-0\t1-1\n2-0\t2-1\n", TextOnClipboard()) << "nobody has selected the pasted cell";
}

// Writes the table as one string for comparing: a comma after each cell and a line feed after each
// row. A table of one row with "a" and an empty cell gives "a,,\n".
std::string CellsOf(const TableControl* table) {
    std::string all;
    for (int32_t row = 0; row < table->DataSize(true); row++, all += '\n')
        for (int32_t col = 0; col < table->DataSize(false); col++) all += table->CellText({row, col}) + ",";
    return all;
}

// Else the rows of a register would stand under other headers.
TEST_F(TableControlThreadTest, CellsBesidePastedOnesStayInTheirRowsAndColumns) {
    constexpr CellIndex kNone = {kNoIndex, kNoIndex};
    constexpr struct {
        // The block that is selected when the paste comes. kNone as its end means a mere place,
        // from which the pasted cells go right and down as far as they need.
        CellIndex first, last;
        // "after" is in the form of CellsOf. In the first case 2 by 2 cells are pasted at {0, 1}
        // into a table of 2 by 3, and column 0 stays as it was.
        const char *pasted, *after;
    } kCases[] = {
        {{0, 1}, {0, 1}, "a\tb\nc\td\n", "0-0,a,b,\n1-0,c,d,\n"},
        {{0, 0}, {1, 0}, "a\t\nb\t\n", "a,0-1,0-2,\nb,1-1,1-2,\n"},   // as exported
        {{1, 1}, kNone, "a\tb\tc\n", "0-0,0-1,0-2,,\n1-0,a,b,c,\n"},  // from a clicked cell on
        {{0, 0}, {1, 1}, "a", "a,0-1,0-2,\n1-0,1-1,1-2,\n"},
        {{2, 1}, {2, 2}, "a\n", "0-0,0-1,0-2,\n1-0,1-1,1-2,\n,a,,\n"},  // in the empty row behind the last one
        {{0, 4}, kNone, "a", "0-0,0-1,0-2,,a,\n1-0,1-1,1-2,,,\n"},
        {{0, 0}, {0, 2}, "a\tb\nc\td\n", "a,b,0-2,\nc,d,,\n1-0,1-1,1-2,\n"},  // other rows make room
        {{1, kEveryIndex}, {kNoIndex, kEveryIndex}, "a", "0-0,0-1,0-2,\na,,,\n1-0,1-1,1-2,\n"},
        {{kEveryIndex, 1}, {kEveryIndex, kNoIndex}, "a", "0-0,a,0-1,0-2,\n1-0,,1-1,1-2,\n"},
        {{0, 0}, {1, 2}, "a", "a,\n"},  // in place of all
    };
    table->objFlags |= BaseTable::kShowsSelection;
    Open();
    for (const auto& c : kCases) {
        Fill(2, 3);
        table->minDataSel = c.first;
        table->maxDataSel = c.last;
        CopyTextToClipboard(c.pasted);
        PasteDataInto(table);
        EXPECT_EQ(c.after, CellsOf(table));
    }

    Fill(2, 3);
    // Cutting this one cell takes row 1 and column 1 out together, which leaves 0-0 and 0-2.
    // Pasting brings both back, but only 1-1 has its text again.
    table->minDataSel = table->maxDataSel = {1, 1};
    CutDataOf(table);
    EXPECT_EQ("0-0,0-2,\n", CellsOf(table));
    PasteDataInto(table);
    EXPECT_EQ("0-0,,0-2,\n,1-1,,\n", CellsOf(table)) << "between the others again";
    CutDataOf(table);
    // After a click the cut cell no longer makes room for itself: it goes over the clicked {0, 1},
    // which held 0-2.
    ClickCell(0, 1);
    FinishKeyFocusEdit(table->heap);  // as the menu does
    PasteDataInto(table);
    EXPECT_EQ("0-0,1-1,\n", CellsOf(table));
}

// Unless that is among the selected ones. Rows that were cut make room for themselves there.
TEST_F(TableControlThreadTest, TheMenuPastesAtTheCellWhereItWasOpened) {
    constexpr CellIndex kNone = {kNoIndex, kNoIndex};
    constexpr struct {
        CellIndex first, last, clicked;
        const char* after;
    } kCases[] = {
        {{0, 0}, {0, 2}, {2, 0}, "0-0,0-1,0-2,\n1-0,1-1,1-2,\na,b,,\n"},  // the empty row behind the last one
        {{0, 0}, kNone, {1, 1}, "0-0,0-1,0-2,\n1-0,a,b,\n"},
        {{1, 0}, {1, 1}, {1, 1}, "0-0,0-1,0-2,\na,b,1-2,\n"},
    };
    // Plays both halves of a menu. The table notes the cell under the mouse while the menu is
    // built; the second call only says which item was chosen, so it depends on the first.
    const auto pasteAt = [this](CellIndex cell) {
        BaseMenu* menu = nullptr;
        EXPECT_EQ(0, NewListMenu(&menu, nullptr, 0));
        ActionRecord record;
        record.where = {int16_t(12 + cell.row * kRowHeight + 8), int16_t(12 + cell.col * kColumnWidth + 25)};
        record.popUp = {{menu, menu}, 1, 0, kBuildMenuForRunning, -1, 0, nullptr};
        oInternalPopUp(table, record);
        DisposeMenu(menu);
        record.popUp = {{}, 1, -1, kItemChosen, 0, kPasteDataItem, nullptr};
        oInternalPopUp(table, record);
    };
    table->objFlags |= BaseTable::kShowsSelection;
    Open();
    for (const auto& c : kCases) {
        Fill(2, 3);
        table->minDataSel = c.first;
        table->maxDataSel = c.last;
        CopyTextToClipboard("a\tb");
        pasteAt(c.clicked);
        EXPECT_EQ(c.after, CellsOf(table));
    }
    Fill(3, 3);
    // The row that was cut is inserted before the clicked row 1 and replaces nothing there, which
    // leaves the order 0, 2, 1.
    table->minDataSel = table->maxDataSel = {2, kEveryIndex};
    CutDataOf(table);
    pasteAt({1, 1});
    EXPECT_EQ("0-0,0-1,0-2,\n2-0,2-1,2-2,\n1-0,1-1,1-2,\n", CellsOf(table));
}

// From the cell that was clicked to where the mouse is let go; the next Shift moves the other end.
TEST_F(TableControlThreadTest, TheMouseSelectsBlocks) {
    Fill(4, 3);
    table->objFlags |= BaseTable::kShowsSelection | BaseTable::kScrollsWhileSelecting;
    Open();
    // Uses the button members for motions too, as both X structures agree up to the state. A press
    // doesn't have its own button in the state, while motions and releases do.
    const auto send = [this](int type, int row, int col, unsigned state = 0) {
        XEvent event = {};
        event.type = type;
        event.xbutton.window = WGetXWindow(window);
        event.xbutton.x = 12 + col * kColumnWidth + 25;
        event.xbutton.y = 12 + row * kRowHeight + 8;
        event.xbutton.button = type == MotionNotify ? 0 : 1;
        event.xbutton.time = 9000 + Time(row) * 1000;
        event.xbutton.state = state | (type == ButtonPress ? 0u : unsigned(Button1Mask));
        XSendEvent(gDisplay, event.xbutton.window, 0, 0, &event);
    };
    send(ButtonPress, 0, 0);
    send(ButtonRelease, 0, 0);
    WindowsFixture::Pump();
    EXPECT_TRUE(table->IsCellEdited());
    EXPECT_EQ(kNoIndex, table->maxDataSel.row) << "only the place";
    // Dragging up and to the left from {2, 1} to {1, 0}. The ends are put in order, so minDataSel
    // is the upper left cell although the drag ended there.
    send(ButtonPress, 2, 1);
    send(MotionNotify, 1, 0);
    send(ButtonRelease, 1, 0);
    WindowsFixture::Pump();
    EXPECT_FALSE(table->IsCellEdited());
    EXPECT_EQ((CellIndex{1, 0}), table->minDataSel);
    EXPECT_EQ((CellIndex{2, 1}), table->maxDataSel);
    // The block grows to rows 0 to 2 and columns 0 to 2, and so takes in the clicked cell.
    send(ButtonPress, 0, 2, ShiftMask);
    send(ButtonRelease, 0, 2, ShiftMask);
    WindowsFixture::Pump();
    EXPECT_EQ((CellIndex{0, 0}), table->minDataSel);
    EXPECT_EQ((CellIndex{2, 2}), table->maxDataSel);
    Key(XK_c, ControlMask);
    const AutoDSHandle<LStrHandle> copied(reinterpret_cast<LStrHandle>(DSNewHClr(sizeof(int32_t))));
    EXPECT_EQ(0, TGetClipboard(copied.Get()));
    EXPECT_EQ("0-0\t0-1\t0-2\n1-0\t1-1\t1-2\n2-0\t2-1\t2-2\n", TextOf(copied.Get()));
}

// The displays that say which cell is the first in view stand in front of the cells.
TEST_F(TableControlThreadTest, TabGoesRound) {
    Fill(30, 20);
    for (const int32_t order : {0, 1}) {
        const Rect place = {int16_t(100 + 30 * order), 10, int16_t(120 + 30 * order), 60};
        auto* const display = AddPart<StdNumeric>(table, kNumericClass, kValueDisplayPart, place);
        // The order among the parts decides which display Tab reaches first: the one for the row,
        // then the one for the column.
        display->partOrder = int16_t(order);
        ShowNumber(display, place);
    }
    Open();
    ClickCell(0, 2);
    Key(XK_Tab);
    EXPECT_EQ((CellIndex{1, 0}), table->EditedCell()) << "three whole columns can be seen";
    table->EditCell({2, 2});
    // {2, 2} is the last cell in view, so Tab leaves the cells for the displays. Typing 7 and 3
    // there scrolls the table, and Tab then opens its first cell in view, {7, 3}.
    Key(XK_Tab);
    EXPECT_FALSE(table->IsCellEdited());
    Type("7");  // the first row
    Key(XK_Tab);
    Type("3");
    Key(XK_Tab);
    EXPECT_EQ((CellIndex{7, 3}), table->EditedCell());
    Key(XK_Tab, ShiftMask);
    Type("0");
    Key(XK_Tab);
    EXPECT_EQ((CellIndex{7, 0}), table->EditedCell());
}

TEST_F(TableControlThreadTest, ControlAndArrowsLeadIntoTheCellsAndOut) {
    Fill(2, 2);
    Open();
    const auto focus = [this] { return HeapExtension(panel->heap)->keyFocus; };
    Key(XK_Tab);
    ASSERT_EQ(table, focus());
    EXPECT_FALSE(table->IsCellEdited());
    // Leads from the table as a whole into its first cell, where typing replaces "0-0".
    Key(XK_Down, ControlMask);
    Type("a");
    Key(XK_Tab);
    Type("b");
    Key(XK_Up, ControlMask);
    EXPECT_FALSE(table->IsCellEdited());
    EXPECT_EQ(table, focus()) << "so that Tab leads to the next control";
    // The table has the focus but no cell is open, so this goes nowhere and both texts stay.
    Type("c");
    EXPECT_EQ("a", table->CellText({0, 0}));
    EXPECT_EQ("b", table->CellText({0, 1}));
    table->objFlags |= kObjIndicator;
    Key(XK_Down, ControlMask);
    EXPECT_FALSE(table->IsCellEdited());
}

TEST_F(TableControlThreadTest, ItsMenuChangesRowsAndColumns) {
    // The numbers count on from 378, so deleting a row is 380 and deleting a column 381.
    enum : int32_t { kEmpty = 171, kInsertRow = 378, kInsertColumn, kDeleteRow, kDeleteColumn, kToClipboard = 1501 };
    Fill(3, 2);
    table->objFlags |= BaseTable::kShowsRowHeaders | BaseTable::kShowsSelection;
    table->Cells().rowHeaders = {"a", "b", "c"};
    CellLook red;
    red.cells = {2, 0};
    red.attributes = kCellTextColor;
    red.textColor = 0xFF0000;
    table->Cells().looks.Set(red);
    Open();
    // The headers take up the first place on the left, so a col of 1 means column 0 of the value,
    // and a col of 0 is a header.
    const auto choose = [this](int32_t item, int row, int col) {  // where a cell can be seen
        return ChooseItem(table, item, {int16_t(12 + row * kRowHeight + 8), int16_t(12 + col * kColumnWidth + 25)});
    };
    EXPECT_TRUE(choose(kDeleteRow, 1, 1) & kReplyValueChanged);
    EXPECT_EQ("2-0", table->CellText({1, 0}));
    EXPECT_EQ((std::vector<std::string>{"a", "c"}), table->Cells().rowHeaders);
    EXPECT_EQ(0xFF0000u, table->Cells().looks.At({1, 0}).textColor);
    // The new column goes before the clicked one, so the texts of column 1 are now in column 2.
    choose(kInsertColumn, 0, 2);
    EXPECT_EQ(3, table->DataSize(false));
    EXPECT_EQ("0-1", table->CellText({0, 2}));
    EXPECT_FALSE(choose(kDeleteColumn, 1, 0) & kReplyValueChanged) << "a header";

    table->minDataSel = {1, kEveryIndex};
    table->maxDataSel = {1, kEveryIndex};
    choose(kToClipboard, 0, 1);
    const AutoDSHandle<LStrHandle> copied(reinterpret_cast<LStrHandle>(DSNewHClr(sizeof(int32_t))));
    EXPECT_EQ(0, TGetClipboard(copied.Get()));
    EXPECT_EQ("2-0\t\t2-1\t\n", TextOf(copied.Get()));

    // Emptying leaves no rows. Copying then still has to replace what is on the clipboard, and
    // gives a single line feed.
    choose(kEmpty, 0, 1);
    EXPECT_EQ(0, table->DataSize(true));
    EXPECT_FALSE(choose(kDeleteRow, 0, 1) & kReplyValueChanged) << "there is none";
    choose(kToClipboard, 0, 1);
    EXPECT_EQ(0, TGetClipboard(copied.Get()));
    EXPECT_EQ("\n", TextOf(copied.Get())) << "not what was copied before";
}

TEST_F(TableControlThreadTest, ItsMenuStaysWithItsRowWhenAProgramScrolls) {
    constexpr int32_t kDeleteRow = 380;
    Fill(9, 2);
    Open();
    BaseMenu* menu = nullptr;
    ASSERT_EQ(0, NewListMenu(&menu, nullptr, 0));
    ActionRecord record;
    record.where = {12 + kRowHeight + 8, 12 + 25};
    record.popUp.phase = kBuildMenuForRunning;
    record.popUp.menus[0] = menu;
    // Building the menu is the moment when the row is noted, here row 1. By the time the item is
    // chosen the place shows row 6, which must stay.
    table->InternalPopUp(record);
    DisposeMenu(menu);
    table->SetFirstInView(true, 5);
    ChooseItem(table, kDeleteRow, record.where);
    EXPECT_EQ("2-0", table->CellText({1, 0}));
    EXPECT_EQ("6-0", table->CellText({5, 0}));
}

TEST_F(TableControlThreadTest, AClickOpensItsCellAlthoughAProgramScrolls) {
    Fill(9, 2);
    table->objFlags |= BaseTable::kShowsSelection;
    Open();
    // The steps of one click, with a scroll after each. Row 1 was under the mouse at the press, so
    // it is the one that opens, though the place shows row 2 afterwards.
    for (const int32_t event : {weMouseDown, weMouseIdle, weMouseMove, weMouseUp}) {
        NewDoEventContext context;
        InitDoitRec(context.First(), table, FourCC("DDO "), kObjectItself, 0);
        ActionRecord record;
        record.event.what = event;
        record.where = record.track.where = {12 + kRowHeight + 8, 12 + 25};
        // A single pixel of movement is still a click and must not begin a block.
        record.where.h += event == weMouseMove;
        table->Doit(context.First(), kTrackAction, record);
        table->SetFirstInView(true, 1);
    }
    EXPECT_EQ((CellIndex{1, 0}), table->EditedCell());
    EXPECT_TRUE(table->IsCellEdited());
    EXPECT_EQ(kNoIndex, table->maxDataSel.row);
}

TEST_F(TableControlThreadTest, AnEditedPanelsMenuHasItsOptions) {
    enum : int32_t { kVerticalBar = 165, kColumnHeaders = 168, kFitRows = 386, kSmoothScrolling = 395 };
    Fill(3, 4);
    // Element 4 of a value with 4 columns is the cell {1, 0}. Its second line makes row 1 higher
    // when the rows are fitted.
    ASSERT_EQ(0, Value().Element(4).SetString("two\nlines"));
    vi->SetInstrState(vi->GetInstrState() | viPanelIsEdited);
    const AppTexts texts;
    Open();
    ChooseLast(40, 30, 3);
    EXPECT_TRUE(table->tableFlags & BaseTable::kScrollsByPixel) << "a click has opened the menu";
    const auto choose = [this](int32_t item) { return ChooseItem(table, item, {30, 40}); };
    choose(kFitRows);
    EXPECT_GT(table->Cells().looks.At({1, 0}).height, kRowHeight);
    choose(kVerticalBar);
    EXPECT_TRUE(PartIsHidden(table, kVerticalBarPart));
    EXPECT_EQ(188, grid->bounds.right) << "the cells have its room";
    ClickCell(0, 0);
    Type("x");
    choose(kColumnHeaders);
    EXPECT_TRUE(table->HasHeader(false));
    EXPECT_NE("0-0", table->CellText({0, 0})) << "what was typed isn't lost";
}

TEST_F(TableControlThreadTest, ImagesHaveCellsWhereItsBarsAre) {
    Fill(9, 6);
    Open();
    const TempFolder folder;
    ObjectExport request;
    request.path = PathRef(folder / "table.bmp", PathRefFormatUnix());
    EXPECT_EQ(0, ExportObject(table, request));
    const std::string bytes = folder.Read("table.bmp");
    constexpr size_t kWidth = 180, kHeight = 80, kHeaders = 54;
    ASSERT_EQ(kHeaders + kWidth * kHeight * 3, bytes.size());
    // The image has 54 bytes of headers and then 3 bytes per pixel. A row has 540 bytes, a
    // multiple of 4, so there is no padding; the rows are stored from the bottom up, which the
    // subtraction turns round.
    const auto pixel = [&](size_t x, size_t y) {  // from the top
        return bytes.substr(kHeaders + ((kHeight - 1 - y) * kWidth + x) * 3, 3);
    };
    // At 173 the window shows the vertical bar. In the image the line of the row goes on there,
    // while the bars of the table itself are still visible afterwards.
    EXPECT_EQ(pixel(30, 21), pixel(173, 21)) << "the line below the first row";
    EXPECT_NE(pixel(30, 21), pixel(173, 30));
    EXPECT_FALSE(PartIsHidden(table, kVerticalBarPart));
    EXPECT_FALSE(PartIsHidden(table, kHorizontalBarPart));
}

TEST_F(TableControlThreadTest, ATextThatItsCellCutsShowsWholeUnderTheMouse) {
    XWarpPointer(gDisplay, 0, DefaultRootWindow(gDisplay), 0, 0, 0, 0, 0, 0);  // the real mouse would end the tip
    Fill(2, 2);
    ASSERT_EQ(0, Value().Element(1).SetString("much longer than its column"));
    Open();
    const auto moveTo = [this](int row, int col) {
        WEvent move = {};
        move.what = weMouseMove;
        move.window = window;
        move.input.where = {int16_t(12 + row * kRowHeight + 8), int16_t(12 + col * kColumnWidth + 25)};
        WSendEvent(&move);
    };
    moveTo(0, 0);
    EXPECT_EQ(nullptr, WTipStripOwner());
    moveTo(0, 1);
    ASSERT_EQ(window, WTipStripOwner());
    Rect tip;
    WGetContentRect(WTipStripWindow(), &tip);
    EXPECT_GT(RectWidth(&tip), 2 * kColumnWidth);
    // The press goes to the tip and the release to the window. Together they still have to open
    // the cell below the tip.
    SendButton(WTipStripWindow(), ButtonPress, 2, 3, 1);  // it lies over the cell
    SendButton(window, ButtonRelease, 12 + kColumnWidth + 10, 12 + 8, 1);
    WindowsFixture::Pump();
    EXPECT_EQ((CellIndex{0, 1}), table->EditedCell());
    EXPECT_EQ(nullptr, WTipStripOwner());
    Key(XK_Escape);
    EXPECT_TRUE(WindowsFixture::PumpUntil([&] {
        moveTo(0, 1);
        return WTipStripOwner() == window;
    }));
    // The value is the same, so the tip stays. Further down the text of this cell changes, and the
    // tip has to go without leaving pixels behind.
    table->DisplayVal(nullptr, Value().data, 0);
    EXPECT_EQ(window, WTipStripOwner()) << "its text is still there";
    // Moves to another cell and back until the tip is there, as it may take a while to come.
    const auto showAgain = [&] {
        return WindowsFixture::PumpUntil([&] {
            moveTo(1, 1);
            moveTo(0, 1);
            return WTipStripOwner() == window;
        });
    };
    ASSERT_EQ(0, Value().Element(1).SetString("another text that is too long"));
    ASSERT_EQ(0, Value().Element(2).SetString("new"));
    WindowsFixture::Pump();
    oDisplayVal(table->owner, nullptr, Value().data, 0);  // as the values of programs come
    EXPECT_EQ(nullptr, WTipStripOwner());
    EXPECT_EQ(0u, PixelsLeftBehind(window));
    ASSERT_TRUE(showAgain());
    table->EditCell({0, 1});
    EXPECT_EQ(nullptr, WTipStripOwner()) << "it would lie over the editor";
    Key(XK_Escape);
    ASSERT_TRUE(showAgain());
    moveTo(1, 1);
    EXPECT_EQ(nullptr, WTipStripOwner());
}

}  // namespace
