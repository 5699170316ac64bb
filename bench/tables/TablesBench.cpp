/*
 * Measures whether the drawing of a table depends on the number of its rows. TableOnScreen puts a
 * table on a front panel; Texts and States give it its value through Value, before Open shows the
 * window. Redraw then draws it a hundred times, which needs the open window. Each benchmark
 * compares two tables of the same class that differ in one property.
 */
#include <gtest/gtest.h>

#include "../../tests/tables/TableOnPanel.h"
#include "Bench.h"
#include "PanelApp.h"
#include "data/StartWaveforms.h"
#include "heapobjs/FindPart.h"
#include "tables/DigitalTable.h"
#include "tdcore/TDMeasureData.h"

namespace {

constexpr int kTimes = 100;

template <class Table>
class TableOnScreen {
public:
    TableOnScreen(int classId, const TDImpPtr& type) : vi(CreateVI(kStandardVI, {}, nullptr)) {
        const Rect outer = {10, 10, 390, 390};
        table = AddControl<Table>(MakeFullPanel(*vi, {0, 0, 400, 400}), classId, type, outer);
        AddTableParts(table, outer, false);
    }
    ~TableOnScreen() {
        if (HeapGetWindow(table->heap)) ClosePanel(table->heap);
    }
    // Pairs the type of the control with the address of its data, so the derived structs can size
    // the arrays in place.
    QXDataPtr Value() const { return {ObjGetTDR(table), table->owner->DataPtr(table, 0)}; }
    void Open() const {
        OpenFrontPanel(vi.get(), true);
        while (WEventAvail()) WMainLoop(false);
    }
    void Redraw() const {
        for (int i = 0; i < kTimes; i++) {
            oUpdate(table, 0);
            WUpdate(HeapGetWindow(table->heap));
        }
    }
    const std::unique_ptr<VirtualInstrument> vi;
    Table* table;
};

struct Texts : TableOnScreen<TableControl> {
    explicit Texts(bool hasOtherHeight) : TableOnScreen(kTableControlClass, MakeArrayTD(2, GetStringTDR())) {
        constexpr int32_t kRows = 100000, kColumns = 3;
        Value().SetArraySize2D(kRows, kColumns);
        if (hasOtherHeight) {
            CellLook look;
            // Row 50,000 gets another height in all columns. It lies far above the rows in view,
            // so their position can't be had by multiplying a row number by one height.
            look.cells = {kRows / 2, kEveryIndex};
            look.attributes = kCellHeight;
            look.height = 40;
            table->Cells().looks.Set(look);
        }
        // Scrolls to row 99,980, which leaves the last 20 rows.
        table->SetFirstInView(true, kRows - 20);
    }
};
struct States : TableOnScreen<DigitalTable> {
    explicit States(int32_t rows) : TableOnScreen(kDigitalTableClass, MakeDigitalTableTD()) {
        constexpr int32_t kLines = 8;
        // Both arrays need the same number of rows; the second has 8 columns, which makes 8
        // million states for a million rows.
        Value().Element(0).SetArraySize(rows);
        Value().Element(1).SetArraySize2D(rows, kLines);
        table->objFlags |= BaseTable::kShowsColumnHeaders | BaseTable::kShowsRowHeaders | BaseTable::kShowsSelection;
    }
};

}  // namespace

BENCH(TableEnd, "the end of a table of 100,000 rows, one of them higher, is drawn a hundred times") {
    const PanelApp app;
    if (!app) return;
    const Texts one(true), none(false);
    one.Open();
    none.Open();
    bench.Ours([&] { one.Redraw(); });
    bench.Against("with equal rows", [&] { none.Redraw(); });
}

BENCH(TableDigital, "a digital table of a million rows is drawn a hundred times") {
    const PanelApp app;
    if (!app) return;
    // Declared before the tables, so it exists when their type is made and is destroyed after
    // them.
    const StartWaveforms types;
    const States many(1000000), few(100);
    many.Open();
    few.Open();
    bench.Ours([&] { many.Redraw(); });
    bench.Against("one of 100 rows", [&] { few.Redraw(); });
}
