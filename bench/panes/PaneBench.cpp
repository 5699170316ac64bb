/*
 * Measures two small changes on open panels: a pane is scrolled by 10 pixels, and a cluster of 200
 * numbers gets a value in which one differs. The comparisons do by hand just what has to change on
 * the screen: they copy the pixels and draw the new strip, or show a single number outside the
 * cluster. Each round ends with XSync, so that the work of the X server counts and not only the
 * sending of requests.
 */
#include <gtest/gtest.h>

#include "../../tests/heapobjs/ClusterPane.h"
#include "../../tests/panel/TextOnPanel.h"
#include "Bench.h"
#include "PanelApp.h"
#include "controls/Numeric.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/PanelImages.h"
#include "tdcore/TDCluster.h"
#include "windows/Scrolling.h"

namespace {

// Handles all waiting events before it returns, so that the first drawing of the panel isn't part
// of a measurement.
WindHandle Open(VirtualInstrument* vi) {
    OpenFrontPanel(vi, true);
    while (WEventAvail()) WMainLoop(false);
    return HeapGetWindow(vi->GetFPHeap());
}

// Gives the number the text part that shows its value, and returns the same number so that calls
// can be nested.
StdNumeric* FillNumeric(StdNumeric* numeric, Rect place) {
    AddText(numeric, kNumberTextPart, place, kOneLine, kNumericLabelClass);
    return numeric;
}

}  // namespace

BENCH(PaneScroll, "a pane of a thousand controls is scrolled by 10 pixels") {
    const PanelApp app;
    if (!app) return;
    const std::unique_ptr<VirtualInstrument> vi(CreateVI(kStandardVI, {}, nullptr));
    Pane* const pane = MakeFullPanel(*vi, {0, 0, 600, 1000})->GetPane();
    for (int i = 0; i < 1000; i++) {
        // Twenty controls to a row make 50 rows, and the last ends at 49 * 24 + 20 = 1196. The
        // panel is 600 high, so about half of them lie below the visible part and come into it by
        // scrolling.
        const auto top = int16_t(i / 20 * 24), left = int16_t(i % 20 * 50);
        const Rect place = {top, left, int16_t(top + 20), int16_t(left + 45)};
        AddPart<Cosmetic>(AddToPane<DDO>(pane, kDDOClass, place), kCosmeticClass, 21, place)->image = GetPanelImage(51);
    }
    const WindHandle window = Open(vi.get());
    int32_t step = 10;
    bench.Ours([&] {
        ScrollPane(pane, step, 0, kScrollAnywhere);
        // Scrolls back in the next round, so the pane never moves further than one step however
        // many rounds there are.
        step = -step;
        XSync(gDisplay, 0);
    });
    // Ours asks X whether other windows covered the copied area, and draws the strip as an update of the window.
    bench.Against("XCopyArea, and drawing what meets the strip", [&] {
        // For a step of 10, the rows from 10 to 600 are copied up to 0, which leaves the strip
        // from 590 to 600 to be drawn. For -10, the rows from 0 to 590 are copied down to 10, and
        // the strip is at the top.
        const Rect strip = step > 0 ? Rect{590, 0, 600, 1000} : Rect{0, 0, 10, 1000};
        const GC context = XCreateGC(gDisplay, WGetXWindow(window), 0, nullptr);
        XCopyArea(gDisplay, WGetXWindow(window), WGetXWindow(window), context, 0, std::max(step, 0), 1000, 590, 0,
                  std::max(-step, 0));
        XFreeGC(gDisplay, context);
        {
            const ObjCoordSystemInsideScope port(pane);
            WClipSave clip;
            WLimitClipRect(&strip, &clip);
            // Goes through all thousand controls, but draws only those in the strip: from 590 to
            // 600, that is the row of twenty which reaches from 576 to 596.
            for (int32_t i = 0; i < pane->zPlaneList->count; i++) {
                auto* const control = static_cast<DDO*>(pane->zPlaneList->At(i));
                if (DSectRect(&control->bounds, &strip, nullptr)) control->Draw(nullptr, kDrawAll);
            }
            WRestoreClip(&clip);
        }
        step = -step;
        XSync(gDisplay, 0);
    });
}

BENCH(ClusterValue, "a cluster of 200 numbers gets a value in which one has changed") {
    const PanelApp app;
    if (!app) return;
    constexpr int32_t kCount = 200;
    const std::unique_ptr<VirtualInstrument> vi(CreateVI(kStandardVI, {}, nullptr));
    SuperCluster* const panel = MakeFullPanel(*vi, {0, 0, 600, 1000});
    TDImpPtr type = MakeClusterTD();
    for (int32_t i = 0; i < kCount; i++) type.AppendEltTD(GetFloat64TDR());
    // The single number starts at 565, below the cluster that ends at 560, so that neither has to
    // be drawn for the other.
    const Rect all = {0, 0, 560, 900}, alone = {565, 10, 585, 60};
    auto* const cluster = AddControl<StdCluster>(panel, kClusterClass, type.Canonical(), all);
    AddPart<Part>(cluster, kPartClass, kContentPart, all);
    Pane* const pane = GivePane(cluster, all);
    uint32_t number = 0;
    // Adds the type of the elements to the VI once; all 200 controls then refer to it by this
    // number.
    gTypeManager->AddType(vi->Settings(), GetFloat64TDR(), &number);
    for (int32_t i = 0; i < kCount; i++) {
        const auto top = int16_t(i / 15 * 24), left = int16_t(i % 15 * 60);
        const Rect place = {top, left, int16_t(top + 20), int16_t(left + 50)};
        StdNumeric* const one = FillNumeric(AddToPane<StdNumeric>(pane, kNumericClass, place), place);
        one->typeDesc = number;
        // Appended in the order of the elements in the type, so that control 100 belongs to
        // values[100].
        ObjListInsert(&cluster->ddoList, one, ObjList::kAtEnd);
    }
    StdNumeric* const single = FillNumeric(AddControl<StdNumeric>(panel, kNumericClass, GetFloat64TDR(), alone), alone);
    Open(vi.get());
    // The data of a cluster of 200 Float64 elements is 200 doubles in a row, so it can be used as
    // an array.
    auto* const values = static_cast<double*>(cluster->owner->DataPtr(cluster, 0));
    auto* const value = static_cast<double*>(single->owner->DataPtr(single, 0));
    std::vector<double> old(values, values + kCount);
    bench.Ours([&] {
        // Keeps the old value one step behind: if element 100 is 3, old gets 3 and the new value
        // is 4. The next round copies the 4 before it adds again, so the two differ in this
        // element alone.
        old[100] = values[100]++;
        oDisplayVal(cluster->owner, old.data(), values, 0);
        XSync(gDisplay, 0);
    });
    // Ours first compares all 200 values, each by the type of its control.
    bench.Against("that element alone", [&] {
        const double before = (*value)++;
        oDisplayVal(single->owner, &before, value, 0);
        XSync(gDisplay, 0);
    });
}
