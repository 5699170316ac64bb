/*
 * Checks a DigitalTable, whose value is a cluster of an array of times and a 2D array of states,
 * with a row for each time and a column for each line. Fill writes this value directly, Use sets
 * the format as a program does, and Shown gives back the texts of the cells for comparison. In
 * between, the tests type, click, choose commands or call StoreCellText. The same states can be
 * shown as single lines or as hexadecimal or decimal digits, so many tests fill or type in one
 * format and compare in another.
 */
#include "tables/DigitalTable.h"

#include "actions/DragMouse.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/PropCallHelper.h"
#include "panelmenus/ShortcutMenus.h"
#include "saveload/HeapStream.h"
#include "saveload/LoadContext.h"
#include "tables/TableOnPanel.h"
#include "tdcore/TDMeasureData.h"
#include "typedesc/Table.h"

namespace {

class DigitalTableThreadTest : public TextOnPanelTest {
protected:
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(TextOnPanelTest::SetUp());
        // The types must be open before MakeDigitalTableTD builds the type of the value. TearDown
        // lets go of the copied data and the VI while they still are, and calls the fixture's own
        // TearDown last.
        types = std::make_unique<OpenTable>();
        const Rect outer = {10, 10, 95, 190};
        table = AddControl<DigitalTable>(panel, kDigitalTableClass, MakeDigitalTableTD(), outer);
        AddTableParts(table, outer, false);
        table->objFlags |= BaseTable::kShowsColumnHeaders | BaseTable::kShowsRowHeaders;
    }
    void TearDown() override {
        ForgetCopiedData();
        vi.reset();
        types.reset();
        TextOnPanelTest::TearDown();
    }
    // This points at the data that the owner holds for the table, so what is written through it
    // changes the value itself.
    QXDataPtr Value() const { return {ObjGetTDR(table), table->owner->DataPtr(table, 0)}; }
    // There must be at least one row, and all must be as long as the first, which gives the number
    // of lines. There may be fewer times than rows, or none.
    void Fill(std::vector<uint32_t> times, const std::vector<std::vector<uint8_t>>& rows) const {
        QXDataPtr first = Value().Element(0), states = Value().Element(1);
        ASSERT_EQ(0, first.SetArraySize(int32_t(times.size())));
        for (size_t i = 0; i < times.size(); i++) first.Element(int32_t(i)).SetInt32(int32_t(times[i]));
        const auto lines = int32_t(rows[0].size());
        ASSERT_EQ(0, states.SetArraySize2D(int32_t(rows.size()), lines));
        for (int32_t i = 0; i < lines * int32_t(rows.size()); i++)
            states.Element(i).SetInt32(rows[size_t(i / lines)][size_t(i % lines)]);
    }
    // Each line begins with the time, which is the row's header, and goes on with the cells in the
    // present format.
    std::string Shown() const {  // a line for each row
        std::string out;
        for (int32_t row = 0; row < table->DataSize(true); row++) {
            out += table->CellText({row, kHeaderIndex}) + ":";
            for (int32_t col = 0; col < table->DataSize(false); col++) out += " " + table->CellText({row, col});
            out += "\n";
        }
        return out;
    }
    void Use(int32_t format) const {
        PropEntry entry;
        entry.flags = 0;
        entry.id = 0x7494C009;
        entry.type = GetInt32TDR();
        // The entry points at the parameter, which lives as long as the call does.
        entry.data = &format;
        PropCall call;
        call.prop = &entry;
        table->Property(call);
        EXPECT_EQ(0, call.error);
    }
    DigitalTable* table = nullptr;

private:
    std::unique_ptr<OpenTable> types;
};

TEST_F(DigitalTableThreadTest, LinesFormDigits) {
    // There is a time for the first row alone, so the second gets 11. The states 2, 3 and 4 are
    // shown as Z, L and H.
    Fill({10}, {{1, 1, 1, 0, 1, 0}, {2, 2, 3, 4, 3, 3}});
    Open();
    EXPECT_EQ("10: 1 1 1 0 1 0\n11: Z Z L H L L\n", Shown()) << "times go on";
    table->tableFlags |= DigitalTable::kFirstLineIsRight;
    EXPECT_EQ("10: 0 1 0 1 1 1\n11: L L H L Z Z\n", Shown());
    Use(DigitalTable::kHex);
    // The first row was filled with 111010, which is 58 or 0x3A: six lines make a digit of two
    // lines and one of four. Two lines that are both Z are shown as Z, but L H L L has no digit
    // and gives a question mark.
    EXPECT_EQ("10: 3 A\n11: Z ?\n", Shown());
    EXPECT_EQ("0", table->CellText({kHeaderIndex, 1}));
    Use(DigitalTable::kDecimal);
    EXPECT_EQ("10: 58\n11: ?\n", Shown());
}

TEST_F(DigitalTableThreadTest, ProgramsScrollItAndSayWhereTextIsTyped) {
    enum { kFirstInView = 0x7494C00A, kEditPosition };
    Fill({0, 1, 2}, {{0, 1}, {1, 0}, {1, 1}});
    PropRequest cell((MakeClusterTD() << GetInt32TDR() << GetInt32TDR()).Canonical());
    cell.value.Element(0).SetInt32(1);
    cell.Write(table, {kFirstInView});
    EXPECT_EQ(0, cell.error);
    EXPECT_EQ(1, table->indexPosRow);
    // Row 50 doesn't exist. The edit goes to row 3, just below the three that are there.
    cell.value.Element(0).SetInt32(50);
    cell.value.Element(1).SetInt32(1);
    cell.Write(table, {kEditPosition});
    EXPECT_EQ(0, cell.error);
    EXPECT_EQ((CellIndex{3, 1}), table->EditedCell()) << "the row that typing adds";
}

TEST_F(DigitalTableThreadTest, AShorterValueFillsTheRoom) {
    Fill({}, std::vector<std::vector<uint8_t>>(50, {0, 1}));
    Open();
    // Row 40 is gone once the value has two rows, so the table has to scroll back to the first.
    table->SetFirstInView(true, 40);
    Fill({}, {{0, 1}, {1, 0}});
    oDisplayVal(table->owner, nullptr, Value().data, 0);
    WindowsFixture::Pump();
    EXPECT_EQ(0, table->indexPosRow);
}

TEST_F(DigitalTableThreadTest, TypingChangesStatesAndAddsRows) {
    Fill({10}, {{1, 1, 1, 0}, {3, 4, 3, 3}});
    Open();
    Use(DigitalTable::kHex);
    table->EditCell({1, 0});
    // The digit a is 1010. The row had L and H before, so its ones become H and its zeros L.
    Type("a");
    Key(XK_KP_Enter);
    Use(DigitalTable::kBinary);
    EXPECT_EQ("10: 1 1 1 0\n11: H L H L\n", Shown()) << "what is compared stays so";
    // Times have to rise: 10 is refused below 10, while 20 is taken.
    EXPECT_TRUE(table->StoreCellText({1, kHeaderIndex}, "10") & kReplyFailed) << "not before the one above";
    EXPECT_TRUE(table->StoreCellText({0, 0}, "7") & kReplyFailed);
    // Row 9 is too far away. A row can be added just below the last, as row 2 is further on.
    EXPECT_TRUE(table->StoreCellText({9, 0}, "1") & kReplyFailed);
    EXPECT_FALSE(table->StoreCellText({1, kHeaderIndex}, "20") & kReplyFailed);
    // This cell is one row and one line beyond the value, so both are added. The new cells get 0,
    // and the new row the next time, 21.
    EXPECT_FALSE(table->StoreCellText({2, 4}, "x") & kReplyFailed);
    EXPECT_EQ("10: 1 1 1 0 0\n20: H L H L 0\n21: 0 0 0 0 X\n", Shown());
    EXPECT_FALSE(table->StoreCellText({1, 1}, "1") & kReplyFailed);
    EXPECT_EQ("1", table->CellText({1, 1})) << "a line by itself gets what was typed";
}

// Whole rows and whole lines are cut; what is pasted goes over as many states.
TEST_F(DigitalTableThreadTest, BlocksAreCutAndPasted) {
    Fill({}, {{1, 1, 0}, {0, 1, 0}, {2, 2, 2}});
    table->objFlags |= BaseTable::kShowsSelection;
    Open();
    const auto select = [this](CellIndex first, CellIndex last) {
        table->minDataSel = table->pivotDataSel = first;
        table->maxDataSel = last;
    };
    // Sends a command to the table the way a menu does, and gives its reply, in which the flags
    // for failure and for a changed value are tested.
    const auto command = [this](int32_t which) {
        ActionRecord record;
        record.popUp.itemID = which;
        DoitPath path;
        InitDoitRec(path.First(), table, FourCC("DDO "), kObjectItself, 0);
        return table->Doit(path.First(), kMenuCommandAction, record);
    };
    // These are two of the three cells of a row. Cutting them would leave a gap, so that fails,
    // but they can be copied.
    select({0, 0}, {0, 1});
    EXPECT_TRUE(command(kCutCommand) & kReplyFailed) << "a part of a row";
    EXPECT_EQ(0u, command(kCopyCommand));
    select({1, 1}, {1, 2});
    EXPECT_TRUE(command(kPasteCommand) & kReplyValueChanged);
    EXPECT_EQ("0: 1 1 0\n1: 0 1 1\n2: Z Z Z\n", Shown());
    select({0, kEveryIndex}, {0, kEveryIndex});
    EXPECT_TRUE(command(kCutCommand) & kReplyValueChanged);
    EXPECT_EQ("1: 0 1 1\n2: Z Z Z\n", Shown()) << "they keep their times";
    // Two of the three lines go, and their block stays for pasting. It is two lines wide, so it
    // doesn't fit over the single line that is left.
    select({kEveryIndex, 0}, {kEveryIndex, 1});
    command(kCutCommand);
    EXPECT_EQ("1: 1\n2: Z\n", Shown());
    EXPECT_TRUE(command(kPasteCommand) & kReplyFailed);
    select({kEveryIndex, kEveryIndex}, {kEveryIndex, kEveryIndex});
    command(kCutCommand);
    EXPECT_EQ("", Shown());
    // Into an empty table a block is pasted as it was, with its times.
    command(kPasteCommand);
    EXPECT_EQ("1: 1\n2: Z\n", Shown());
}

TEST_F(DigitalTableThreadTest, ItsMenuChangesRowsAndColumns) {
    enum : int32_t { kEmpty = 171, kInsertRows = 378, kInsertColumns, kDeleteRows, kDeleteColumns };
    // Without a selection the menu works on the cell that was clicked.
    table->maxDataSel = {kNoIndex, kNoIndex};
    Fill({5, 6, 20}, {{1, 1, 1, 1, 1, 0}, {0, 0, 0, 0, 0, 1}, {1, 0, 0, 0, 0, 0}});
    Open();
    Use(DigitalTable::kHex);
    // The grid counts the headers too, so ToGrid has to translate the cell before its place is
    // found. The click lies 3 pixels inside it.
    const auto choose = [this](int32_t item, CellIndex cell) {
        Rect place;
        EXPECT_TRUE(table->GetGrid()->PlaceOf(table->ToGrid(cell), &place));
        return ChooseItem(table, item, {int16_t(place.top + 3), int16_t(place.left + 3)});
    };
    EXPECT_EQ("5: 3 E\n6: 0 1\n20: 2 0\n", Shown());
    // The new row takes the time 6, so the row that had it moves on to 7. The next one stays at
    // 20, which is still later.
    choose(kInsertRows, {1, 0});
    EXPECT_EQ("5: 3 E\n6: 0 0\n7: 0 1\n20: 2 0\n", Shown());
    table->minDataSel = {1, 0};
    table->maxDataSel = {2, 0};
    choose(kDeleteRows, {0, 0});
    EXPECT_EQ("5: 3 E\n20: 2 0\n", Shown()) << "the selected ones";
    table->maxDataSel = {kNoIndex, kNoIndex};
    // In this format a column is a digit, so a whole digit is inserted or deleted and not a single
    // line.
    choose(kInsertColumns, {0, 1});
    EXPECT_EQ("5: 3 0 E\n20: 2 0 0\n", Shown());
    choose(kDeleteColumns, {0, 0});
    EXPECT_EQ("5: 0 E\n20: 0 0\n", Shown());
    EXPECT_FALSE(choose(kDeleteColumns, {0, kHeaderIndex}) & kReplyValueChanged);
    choose(kEmpty, {0, 0});
    EXPECT_EQ("", Shown());
}

TEST_F(DigitalTableThreadTest, TimesCanComeFirst) {
    Open();
    table->EditCell({0, kHeaderIndex});
    Type("10");
    Key(XK_KP_Enter);
    EXPECT_EQ("10: 0\n", Shown());
    // The states are taken away, but the time still makes a row, and its missing state counts as
    // 0.
    Value().Element(1).SetArraySize2D(0, 0);
    EXPECT_EQ("10: 0\n", Shown());
    EXPECT_FALSE(table->StoreCellText({0, 0}, "Z") & kReplyFailed);
    EXPECT_EQ("10: Z\n", Shown());
}

TEST_F(DigitalTableThreadTest, DigitsGoFromCellToCell) {
    Fill({}, {{0, 0, 0}, {0, 0, 0}});
    Open();
    table->EditCell({0, 0});
    // Each digit moves the edit to the next cell. The q is no state and is passed over, so the
    // second 1 lands in cell 1.
    Type("1q1");
    Key(XK_Down);
    Type("z");
    // Backspace goes back without deleting: the Z stays, and the 1 gets into the cell before it.
    Key(XK_BackSpace);
    Key(XK_BackSpace);
    Type("1");
    EXPECT_EQ("0: 1 1 0\n1: 0 1 Z\n", Shown());
    Key(XK_Return);
    EXPECT_EQ((CellIndex{2, 0}), table->EditedCell());
    Key(XK_Tab);
    EXPECT_EQ((CellIndex{2, 1}), table->EditedCell());

    table->objFlags &= ~uint32_t{BaseTable::kShowsRowHeaders};
    for (const KeySym key : {XK_Left, XK_BackSpace}) {
        table->EditCell({0, 0});
        Key(key);
        EXPECT_TRUE(table->IsCellEdited()) << "there are no times to go to";
    }
}

// Elsewhere in the room beside the cells, too: an empty table has only one.
TEST_F(DigitalTableThreadTest, ClicksOpenTimesAndWhatTypingAdds) {
    table->objFlags |= BaseTable::kShowsSelection;
    Open();
    // The columns must become narrow again after the wide decimal ones.
    for (const int32_t format : {DigitalTable::kDecimal, DigitalTable::kBinary}) Use(format);  // narrow columns
    ClickAt(150, 70);
    Type("1");
    EXPECT_EQ("0: 1\n", Shown());
    Rect time;
    // In the grid, {1, 0} is the time of the first row, because the column headers are its row 0.
    ASSERT_TRUE(table->GetGrid()->PlaceOf({1, 0}, &time));
    const int x = time.left + 5, y = time.top + 5;
    ClickAt(x, y);
    Key(XK_End);
    Type("7");
    Key(XK_Tab);
    EXPECT_EQ("7: 1\n", Shown());
    // The first Tab goes to the cell where typing would add a line, and the second to the next
    // row.
    Key(XK_Tab);
    Key(XK_Tab);
    EXPECT_EQ((CellIndex{1, 0}), table->EditedCell()) << "nobody can type farther to the right";

    Drag(window, {int16_t(y), int16_t(x)}, {int16_t(y), int16_t(x + 6)});
    EXPECT_FALSE(table->IsCellEdited());
    Key(XK_x, ControlMask);
    EXPECT_EQ("", Shown()) << "dragging selects the row";
}

TEST_F(DigitalTableThreadTest, WhatIsTypedCountsInTheFormatInWhichItWasTyped) {
    Fill({}, {std::vector<uint8_t>(32)});
    Open();
    Use(DigitalTable::kDecimal);
    table->EditCell({0, 0});
    // 25 was typed as a decimal number and is 0x19, although the format is another one when the
    // edit ends.
    Type("25");
    Use(DigitalTable::kHex);
    table->EndCellEdit();
    EXPECT_EQ("0: 0 0 0 0 0 0 1 9\n", Shown());
}

// The font of the machine that saved them had other widths. Columns that the user has sized stay.
TEST_F(DigitalTableThreadTest, LoadedCellsFitTheFontOfThisMachine) {
    CellLooks& looks = table->Cells().looks;
    CellLook wide;
    wide.cells = {kEveryIndex, 1};
    wide.attributes = kCellWidth;
    wide.width = 70;
    looks.Set(wide);
    const std::string none = HeapStream().Bytes();
    LoadContext context(none.data(), none.size());
    const std::unique_ptr<LoadFormat> reader(MakeHeapLoader(kBinary2, 0, context));
    for (const auto& [version, isFitted] : {std::pair{0x08002062u, false}, {0x08002063u, true}}) {
        // Both rounds start from 3 pixels, so a default above 8 shows that the cells were fitted.
        looks.Defaults().width = looks.Defaults().height = 3;
        HeapLoad load(*reader, panel->heap, version, nullptr);
        EXPECT_EQ(0, table->EndLoadData(load));
        EXPECT_EQ(isFitted, looks.Defaults().width > 8);
        EXPECT_EQ(isFitted, looks.Defaults().height > 8);
        EXPECT_EQ(70, looks.At({0, 1}).width);
    }
}

}  // namespace
