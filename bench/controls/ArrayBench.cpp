/*
 * Measures how fast 200 numbers on a shown panel can change, once as the cells of one array that
 * gets new values and once as the contents of a tab page that comes to the front. The rivals are
 * 200 separate numeric controls, and the bare drawing of the controls. Controls are added to a
 * Shown before Open, which shows the panel and fetches its window. From then on a round writes
 * data or selects a page, and WUpdate ends it by bringing the window up to date.
 */
#include <gtest/gtest.h>

#include <memory>
#include <vector>

#include "../../tests/controls/ArrayOnPanel.h"
#include "Bench.h"
#include "PanelApp.h"
#include "controls/TabControl.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectQueries.h"

namespace {

constexpr int16_t kRows = 10, kColumns = 20;
constexpr int kCells = kRows * kColumns, kTimes = 20;

// An application that can show panels, with a panel that is shown.
class Shown {
public:
    Shown() {
        // Without an application there is neither VI nor panel; callers test the object and return
        // before they use either.
        if (!m_app) return;
        vi.reset(CreateVI(kStandardVI, {}, nullptr));
        panel = MakeFullPanel(*vi, {0, 0, 260, 880});
    }
    ~Shown() {
        if (panel) ClosePanel(panel->heap);
        // Members die in reverse order, so m_app would go before vi. The reset here ends the VI
        // while the application still exists, and after its panel has been closed.
        vi.reset();
    }
    explicit operator bool() const { return bool(m_app); }
    // Waiting events are handled until none is left, so that work caused by the opening does not
    // fall into the first measurement.
    void Open() {
        OpenFrontPanel(vi.get(), true);
        while (WEventAvail()) WMainLoop(false);
        window = HeapGetWindow(panel->heap);
    }
    std::unique_ptr<VirtualInstrument> vi;
    SuperCluster* panel = nullptr;
    WindHandle window = nullptr;

private:
    // Declared last, yet constructed before the constructor's body, which already tests it.
    const PanelApp m_app;
};

// Builds a number from its parts: a text inset by one pixel with the two-byte format "%d", and a
// frame with an image. InspectState comes last, when the parts exist.
StdNumeric* AddNumber(SuperCluster* panel, const Rect& place) {
    auto* const number = AddControl<StdNumeric>(panel, kNumericClass, GetInt32TDR(), place);
    auto* const label = static_cast<NumericLabel*>(
        AddText(number, kNumberTextPart, InsetRect(place, 1), kOneLine | kEditable, kNumericLabelClass));
    LStrFromPtr(&label->format, 2, reinterpret_cast<const uint8_t*>("%d"));
    AddPart<Cosmetic>(number, kCosmeticClass, kFramePart, place)->image = GetPanelImage(301);
    number->InspectState();
    return number;
}
// Lays the numbers out row by row like the array's cells. For i = 25, 25 / 20 is row 1 and 25 % 20
// is column 5, so the place begins one cell height below 10 and five cell widths right of 50.
Rect PlaceOf(int i) {
    const int top = 10 + i / kColumns * kArrayCellHeight, left = 50 + i % kColumns * kArrayCellWidth;
    return {int16_t(top), int16_t(left), int16_t(top + kArrayCellHeight), int16_t(left + kArrayCellWidth)};
}

// The array shows kRows rows whatever the value of rows, so the two callers differ only in how
// much data lies behind the cells.
void NewValues(Bench& bench, int32_t rows) {
    Shown arrays, singles;
    if (!arrays || !singles) return;
    IndexArray* const array = AddNumberArray(arrays.panel, 2, kRows, kColumns);
    QXDataPtr value{ObjGetTDR(array), array->owner->DataPtr(array, 0)};
    value.SetArraySize2D(rows, kColumns);
    arrays.Open();
    std::vector<StdNumeric*> numbers;
    for (int i = 0; i < kCells; i++) numbers.push_back(AddNumber(singles.panel, PlaceOf(i)));
    singles.Open();
    bench.Ours([&] {
        // Two int32 sizes precede the elements, hence the 8. The block's address is taken from the
        // handle anew in each run.
        auto* const elements = reinterpret_cast<int32_t*>(*value.GetHandle() + 8);
        for (int time = 0; time < kTimes; time++) {
            // Adding the round changes all 200 numbers each time, also from the last round of one
            // run (19 + i) to the first of the next (0 + i).
            for (int i = 0; i < kCells; i++) elements[i] = time + i;
            oDisplayVal(array->owner, nullptr, value.data, 0);
            WUpdate(arrays.window);
        }
    });
    bench.Against("200 numbers for themselves", [&] {
        for (int time = 0; time < kTimes; time++) {
            for (int i = 0; i < kCells; i++) {
                void* const its = numbers[size_t(i)]->owner->DataPtr(numbers[size_t(i)], 0);
                *static_cast<int32_t*>(its) = time + i;
                oDisplayVal(numbers[size_t(i)]->owner, nullptr, its, 0);
            }
            // One update follows all 200 numbers, just as the array gets one for each round.
            WUpdate(singles.window);
        }
    });
}

}  // namespace

BENCH(ArrayNewValue, "an array that shows 200 numbers gets new ones") {
    NewValues(bench, kRows);
}
BENCH(ArrayNewValueOfMany, "the same with 10 million numbers behind them") {
    // 10000000 / 20 columns are 500000 rows, of which 10 show.
    NewValues(bench, 10000000 / kColumns);
}

BENCH(TabSwitch, "another page with 200 numbers shows") {
    Shown shown;
    if (!shown) return;
    constexpr Rect kContent = {10, 50, 10 + kRows * kArrayCellHeight, 50 + kColumns * kArrayCellWidth};
    auto* const tabs = AddControl<TabControl>(shown.panel, kTabControlClass, GetUInt32TDR(), kContent);
    AddPart<Cosmetic>(tabs, kCosmeticClass, kContentPart, kContent);
    tabs->pageList = NewObjList(tabs->heap, 0);
    std::vector<BasicObject*> controls;
    for (int which = 0; which < 2; which++) {
        auto* const page = static_cast<Page*>(NewObject(tabs->heap, 0, kPageClass));
        page->owner = tabs;
        page->zPlaneList = NewObjList(tabs->heap, 0);
        ObjListInsert(&tabs->pageList, page, ObjList::kAtEnd);
        for (int i = 0; i < kCells; i++) {
            BasicObject* const number = AddNumber(shown.panel, PlaceOf(i));
            // AddNumber puts the control into the pane of the panel. To move it, its outer object
            // leaves that list, gets the page as owner and joins the page's list; with only some
            // of these steps, list and owner would disagree.
            ObjListRemove(shown.panel->GetPane()->zPlaneList, number->owner);
            number->owner->owner = page;
            ObjListInsert(&page->zPlaneList, number->owner, ObjList::kAtEnd);
            if (!which) controls.push_back(number);
        }
    }
    shown.Open();
    bench.Ours([&] {
        for (int time = 0; time < kTimes; time++) {
            // Goes from page 0 to 1 and from 1 to 0, so each round really switches.
            tabs->SelectPage(1 - tabs->CurrentPage());
            WUpdate(shown.window);
        }
    });
    // The list holds only numbers of page 0, so that page must show before they are drawn.
    tabs->SelectPage(0);
    WUpdate(shown.window);
    bench.Against("drawing the 200", [&] {
        for (int time = 0; time < kTimes; time++) {
            // The coordinates of the first number serve for all, since they lie on the same page.
            const ObjCoordSystemScope port(controls[0]);
            for (BasicObject* const control : controls) control->Draw(control->owner->DataPtr(control, 0), 4);
        }
    });
}
