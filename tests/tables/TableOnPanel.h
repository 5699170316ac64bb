// A table on a panel that shows, with three columns and as many rows as fit.
#pragma once
#include "panel/TextOnPanel.h"
#include "tables/Grid.h"
#include "tables/TableControl.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDArray.h"

class TableOnPanelTest : public TextOnPanelTest {
protected:
    static constexpr int kRowHeight = 20, kColumnWidth = 50;

    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(TextOnPanelTest::SetUp());
        const Rect outer = {10, 10, 90, 190}, inner = {12, 12, 88, 188};
        const TDImpPtr type = MakeArrayTD(2, GetStringTDR());
        table = AddControl<TableControl>(panel, kTableControlClass, type, outer);
        AddPart<Cosmetic>(table, kCosmeticClass, kInnerFramePart, {76, 176, 88, 188});
        AddPart<Cosmetic>(table, kCosmeticClass, kVerticalBarPart, {12, 176, 76, 188});
        AddPart<Cosmetic>(table, kCosmeticClass, kHorizontalBarPart, {76, 12, 88, 176});
        grid = AddPart<Grid>(table, kGridClass, kGridPart, {12, 12, 76, 176});
        AddPart<Cosmetic>(grid, kCosmeticClass, kContentPart, {12, 12, 76, 176});
        AddPart<Cosmetic>(table, kCosmeticClass, kFramePart, inner)->howGrow = 0;
        auto* const label = static_cast<Label*>(NewObject(table->heap, 0, kLabelClass));
        label->owner = grid;
        label->objFlags = kObjHidden;
        label->textRec = TNew(&inner, kOneLine | kEditable, nullptr, 0, gStandardFonts.application, 0, 0xFFFFFF);
        grid->label = label;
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
