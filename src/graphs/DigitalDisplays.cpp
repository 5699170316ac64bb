/*
 * Keeps the value displays beside a chart in step with its plots. A display belongs to the plot
 * whose number is its partOrder, and the loops look up 0, 1, 2 and so on until FindPart answers
 * null, so the numbers must have no gaps. ShowChartDisplays makes missing displays,
 * DisplaysFollowPlots hides or shows existing ones by comparing the plot count with
 * chart->drawnPlots, and DisplaysShowNewest puts values into the visible ones.
 */
#include "graphs/DigitalDisplays.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "controls/Numeric.h"
#include "graphs/ChartHistories.h"
#include "graphs/Graph.h"
#include "graphs/GraphSupport.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjList.h"
#include "heapobjs/ObjTrees.h"
#include "tdcore/TDContainer.h"
#include "typedesc/InstrTypes.h"
#include "vi/VI.h"
#include "vi/VISettings.h"

static TDImpPtr TypeOfPoints(const StdGraph* chart) {
    const TDImpPtr type = ObjGetTDR(chart);
    return type.IsArray() ? TDImpPtr(GetEltTDRFromContainer(type)) : type;
}
int32_t PlotsOfChart(StdGraph* chart) {
    const int32_t count = ChartHistory(chart).PlotCount();
    const TDImpPtr element = TypeOfPoints(chart);
    // The larger count wins: a cluster of 3 numbers whose history has 1 plot gives 3.
    return std::max(count, element.IsCluster() ? int32_t(element.NumElts()) : 1);
}

// The plots of a cluster may have numbers of several types.
static MgErr TakeTypeOfPlot(const StdGraph* chart, Part* display) {
    const TDImpPtr points = TypeOfPoints(chart);
    if (!points.IsCluster() || !ObjIsKindOf(display, kNumericClass)) return kErrNone;
    auto* const number = static_cast<StdNumeric*>(display);
    const TDImpPtr type = GetEltTDR(points, uint32_t(display->partOrder));
    if (!ObjGetTDR(number).CmpTD(type, kCmpIgnoreTypedefs)) return kErrNone;
    const MgErr err = gTypeManager->AddType(HeapGetVI(chart->heap)->Settings(), type, &number->typeDesc);
    if (!err && number->DisplayItem() == kDecimalItem) number->SetDisplayItem(kDecimalItem);  // integers have no point
    return err;
}
static MgErr AddDisplay(StdGraph* chart, Part* before) {
    constexpr int32_t kGap = 2;
    BasicObject* const copy = CopyObjectTree(chart->heap, before);
    if (!copy) return kErrNoMemory;
    auto* const display = static_cast<Part*>(copy);
    display->owner = chart;
    display->partOrder = int16_t(before->partOrder + 1);
    display->OffsetBy({int16_t(RectHeight(&before->bounds) + kGap), 0});
    // TakeTypeOfPlot picks the cluster element by partOrder, which must be set by now. Until the
    // insert succeeds the copy belongs to this function, which disposes of it on an error.
    MgErr err = TakeTypeOfPlot(chart, display);
    if (!err) err = ObjListInsert(&chart->partsList, display, 0);
    if (err) DisposeObjectTree(display);
    return err;
}

void DisplaysFollowPlots(StdGraph* chart) {
    const Part* const first = FindPart(chart, kValueDisplayPart, 0);
    const int32_t plots = PlotsOfChart(chart), before = std::exchange(chart->drawnPlots, plots);
    const bool show = first && !first->IsHidden();
    // With 2 plots before and 4 now, the loop starts at display 2 and shows 2 and 3; with 4 before
    // and 2 now, it hides them. If the count before was 0, it touches just the displays past the
    // last plot.
    bool isNew = false;
    // Displays of plots that have stayed are as the program has set them.
    for (int32_t i = before ? std::min(before, plots) : plots; FindPart(chart, kValueDisplayPart, i); i++)
        isNew |= ShowHidePart(chart, kValueDisplayPart, show && i < plots, i);
    if (!isNew) return;
    GraphBoundsFromParts(chart);
    oUpdate(chart, 0);
}
void DisplaysShowNewest(StdGraph* chart) {
    std::optional<ChartHistory> history;  // new entries wait: all displays show the same one
    for (int32_t i = 0; Part* const display = FindPart(chart, kValueDisplayPart, i); i++) {
        if (display->IsHidden()) continue;
        if (!history) history.emplace(chart);
        if (const void* const shown = chart->DataPtr(display, kDataShown)) display->DisplayVal(nullptr, shown, 0);
    }
}
uint32_t ShowChartDisplays(StdGraph* chart, bool show) {
    constexpr int32_t kMost = 100;  // there is no room for more beside a chart
    const int32_t plots = std::min(PlotsOfChart(chart), kMost);
    bool isNew = false;
    for (int32_t i = 0;; i++) {
        Part* const display = FindPart(chart, kValueDisplayPart, i);
        if (!display) {
            // Display i copies display i - 1, which this loop has just shown or made. With one
            // display and 3 plots, steps 1 and 2 add copies and step 3 ends the loop. A failed
            // copy ends it too, and the displays made so far stay.
            if (!show || !i || i >= plots || AddDisplay(chart, FindPart(chart, kValueDisplayPart, i - 1))) break;
            isNew = true;
            continue;
        }
        isNew |= ShowHidePart(chart, kValueDisplayPart, show && i < plots, i) != 0;
    }
    if (!isNew) return 0;
    GraphBoundsFromParts(chart);
    oUpdate(chart, 0);
    return kReplyRedrawn | kReplyLookChanged | kReplyResized;
}
