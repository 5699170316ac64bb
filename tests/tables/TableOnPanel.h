// A table on a panel that shows, with three columns and as many rows as fit.
#pragma once
#include "panel/TextOnPanel.h"
#include "tables/Grid.h"
#include "tables/TableControl.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDArray.h"

// A frame with a grid in it, an upright scroll bar, and one along the bottom, which may be hidden.
inline Grid* AddTableParts(BaseTable* table, Rect outer, bool hasLevelBar) {
    constexpr int16_t kBar = 12;
    const int16_t bottom = int16_t(outer.bottom - kBar), right = int16_t(outer.right - kBar);
    AddPart<Cosmetic>(table, kCosmeticClass, kInnerFramePart, {bottom, right, outer.bottom, outer.right});
    const int16_t end = hasLevelBar ? bottom : outer.bottom;
    AddPart<Cosmetic>(table, kCosmeticClass, kVerticalBarPart, {outer.top, right, end, outer.right});
    const Rect level = {bottom, outer.left, outer.bottom, right};
    Cosmetic* const bar = AddPart<Cosmetic>(table, kCosmeticClass, kHorizontalBarPart, level);
    if (!hasLevelBar) bar->objFlags |= kObjHidden;
    const Rect cells = {outer.top, outer.left, end, right};
    Grid* const grid = AddPart<Grid>(table, kGridClass, kGridPart, cells);
    AddPart<Cosmetic>(grid, kCosmeticClass, kContentPart, cells);
    AddPart<Cosmetic>(table, kCosmeticClass, kFramePart, outer);
    auto* const label = static_cast<Label*>(NewObject(table->heap, 0, kLabelClass));
    label->owner = grid;
    label->objFlags = kObjHidden;
    label->textRec = TNew(&outer, kOneLine | kEditable, nullptr, 0, gStandardFonts.application, 0, 0xFFFFFF);
    grid->label = label;
    return grid;
}

// As if the user had chosen the item in the menu that a click at the point has opened.
inline uint32_t ChooseItem(BaseTable* table, int32_t item, Point where) {
    ActionRecord record;
    record.where = where;
    record.popUp.section = -1;
    record.popUp.phase = kItemChosen;
    record.popUp.itemID = item;
    return table->InternalPopUp(record);
}

class TableOnPanelTest : public TextOnPanelTest {
protected:
    static constexpr int kRowHeight = 20, kColumnWidth = 50;

    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(TextOnPanelTest::SetUp());
        const Rect outer = {10, 10, 90, 190}, inner = {12, 12, 88, 188};
        const TDImpPtr type = MakeArrayTD(2, GetStringTDR());
        table = AddControl<TableControl>(panel, kTableControlClass, type, outer);
        grid = AddTableParts(table, inner, true);
        table->borderColor = 0x808080;
        CellLook look;
        look.attributes = kCellWidth | kCellHeight;
        look.width = kColumnWidth;
        look.height = kRowHeight;
        table->Cells().looks.Set(look);
    }
    void Fill(int32_t rows, int32_t cols) {
        QXDataPtr value = Value();
        ASSERT_EQ(0, value.SetArraySize2D(rows, cols));
        for (int32_t i = 0; i < rows * cols; i++)
            EXPECT_EQ(0, value.Element(i).SetString(std::to_string(i / cols) + "-" + std::to_string(i % cols)));
    }
    QXDataPtr Value() { return {ObjGetTDR(table), table->owner->DataPtr(table, 0)}; }
    // The middle of a cell, counted from the first in view.
    void ClickCell(int row, int col) { ClickAt(12 + col * kColumnWidth + 25, 12 + row * kRowHeight + 8); }

    TableControl* table = nullptr;
    Grid* grid = nullptr;
};
