/*
 * Empties what graphs and charts show, and switches the update mode of charts and the visibility
 * of legends and the palette. ClearGraphData passes charts on to ClearChart, which clears the
 * history here unless ClearChartElsewhere has taken care of it; for other graphs it empties the
 * value in place, guided by its type. Both ways make a backup before they discard anything. The
 * functions for looks return reply bits for the caller, or 0 when nothing has changed.
 */
#include "graphs/GraphClearing.h"
#include "graphs/Above.h"

#include <algorithm>

#include "graphs/ChartHistories.h"
#include "graphs/Charts.h"
#include "graphs/Graph.h"
#include "graphs/GraphDrawing.h"
#include "graphs/PlotAreas.h"
#include "graphs/PlotKinds.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "heapobjs/Blinking.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectDrawing.h"
#include "mgcore/DebugStream.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDMeasureDataImp.h"
#include "undo/Backups.h"

namespace {

// Anything but an array is left as it is and counts as success.
MgErr EmptyArray(const TDImpPtr& type, void* data) {
    if (!type.IsArray()) return kErrNone;
    QXDataPtr array = {type, data};
    return type.NumDims() == 2 ? array.SetArraySize2D(0, 0) : array.SetArraySize(0);
}
MgErr EmptyElement(const TDImpPtr& record, void* data, uint32_t element) {
    return EmptyArray(GetEltTDR(record, element), static_cast<uint8_t*>(data) + record.EltOffset(element));
}

// Empties the value of a graph. Some parts stay, such as the x where new values begin.
MgErr EmptyValue(const TDImpPtr& type, void* data, int32_t kind) {
    switch (kind) {
        case kXYArrays:
            // Both arrays are emptied, the second only if the first succeeded.
            if (const MgErr err = EmptyElement(type, data, 0)) return err;
            return EmptyElement(type, data, 1);
        case kSteppedArray:
        case kSteppedValueArrays:
        case kSteppedRows:
            return EmptyElement(type, data, 2);
        case kWaveform:
            // The offsets come from the record inside the waveform type. Elements 0 and 1 keep
            // their values.
            return EmptyElement(MeasureElementTD(type), data, 2);
        default:
            return type.IsArray() ? EmptyArray(type, data) : type.ResetToDefaultData(data);
    }
}

}  // namespace

MgErr ClearGraphData(StdGraph* graph, void* data) {
    // Comes before the check of data, so charts can be cleared with a null pointer.
    if (graph->IsChart()) return ClearChart(graph);
    if (!data) return kErrBadArg;
    const TDImpPtr type = ObjGetTDR(graph);
    // ClassifyPlotData gets a copy that it may change, because EmptyValue needs the type that
    // describes the whole of data.
    TDImpPtr plotted = type;
    const int32_t kind = ClassifyPlotData(graph->graphType, &plotted);
    if (kind == kNotPlottable) {
        DbgMsg(kDPrintf) << "what type of graph is this";
        return kErrNone;
    }
    // If the backup fails the value isn't emptied; the graph is still redrawn, and the caller gets
    // the error.
    const MgErr err = BkUpDSObject(graph->heap, graph, 0);
    if (!err && EmptyValue(type, data, kind)) return kErrNoMemory;
    if (Part* const bar = FindPart(graph, kHorizontalBarPart)) oUpdate(bar, 0);
    graph->objFlags |= kGraphRedrawAll;
    oUpdate(graph, 1);
    return err;
}

MgErr ClearChart(StdGraph* chart) {
    // A graph that is no chart also ends up in ClearChartHere, which returns without doing
    // anything.
    return chart->IsChart() && ClearChartElsewhere(chart) ? MgErr{kErrNone} : ClearChartHere(chart);
}
MgErr ClearChartHere(StdGraph* chart) {
    constexpr int32_t kHistoryBackup = -1007;
    if (!chart->IsChart()) return kErrNone;
    if (!chart->graphData) {
        DbgMsg(kDWarn) << "Graph private data not allocated";
        return kErrNone;
    }
    // A refused backup ends the call while the history is still complete.
    if (const uint32_t refused = oPrivateDataBackup(chart, kHistoryBackup, 0)) return MgErr(refused);
    EmptyChartHistory(chart);
    ReleasePixelPoints(chart->graphData);
    DisposeChartPicture(chart);
    MgErr err = kErrNone;
    // The scale keeps its length: 250 to 350 becomes 0 to 100. An error here is returned only
    // after the chart has been updated.
    if (Scale* const x = FindScale(chart, kXScalePart))
        err = SetScaleRange(x, kExactRange, 0, x->map.UpperEnd() - x->map.LowerEnd());
    InvalScaleLegend(chart);
    if (Part* const bar = FindPart(chart, kHorizontalBarPart)) oUpdate(bar, 0);
    oUpdate(chart, 1);
    return err;
}

uint32_t SetChartUpdateMode(StdGraph* chart, int32_t mode, bool later, bool whole) {
    if (mode < kStripMode || mode > kSweepMode || !chart->IsChart()) return 0;
    const int32_t first = IsIntensityChartType(chart->graphType) ? kIntensitySweepChart : kSweepChart;
    // Modes and chart types run in opposite directions. Strip mode 1 gives 101 + 3 - 1 = 103, and
    // scope mode 2 on an intensity chart gives 104 + 3 - 2 = 105.
    const auto type = int16_t(first + kSweepMode - mode);
    if (type == chart->graphType) return 0;
    chart->graphType = type;
    chart->objFlags |= kGraphRedrawAll;
    ForgetChartPicture(chart);
    if (later) return kReplyLookChanged;
    // Without a window there is nothing to draw into at once, so the chart is only marked for an
    // update, as for whole.
    if (whole || !HeapGetWindow(chart->heap)) {
        oUpdate(chart, 1);
        return kReplyRedrawn | kReplyLookChanged;
    }
    // A chart without an owner is drawn with null data.
    const void* const data = chart->owner ? chart->owner->DataPtr(chart, kDataShown) : nullptr;
    // Has to stay alive until the drawing in the return statement is done.
    const ObjCoordSystemScope port(chart);
    return DrawGraphData(chart, data, false, ObjBlinkDrawState(chart, kDrawAll), kMayFitScales) | kReplyLookChanged;
}

uint32_t ShowGraphLegendPart(StdGraph* graph, int32_t item, bool show) {
    if (item != kCursorLegendItem && item != kScaleLegendItem) {
        DbgMsg(kDWarnInternal) << "what item is this?";
        return 0;
    }
    const int32_t legend = item == kCursorLegendItem ? kCursorLegendPart : kScaleLegendPart;
    // Nothing to do if the graph has no such legend or it is already as wanted.
    if (!FindPart(graph, legend) || show == !PartIsHidden(graph, legend)) return 0;
    ShowHidePart(graph, legend, show);
    // The cursor buttons appear and vanish with the cursor legend.
    if (item == kCursorLegendItem) ShowHidePart(graph, kCursorButtonsPart, show);
    return kReplyResized;
}
uint32_t ToggleGraphLegendPart(StdGraph* graph, int32_t item) {
    // Passes the present hidden state as the wanted visibility, which turns it round. Other items
    // are rejected by the function called.
    return ShowGraphLegendPart(graph, item,
                               PartIsHidden(graph, item == kCursorLegendItem ? kCursorLegendPart : kScaleLegendPart));
}

uint32_t ShowGraphPalette(StdGraph* graph, bool show) {
    // The palette's own state decides for its three tools too; they aren't checked separately.
    if (!FindPart(graph, kPalettePart) || show == !PartIsHidden(graph, kPalettePart)) return 0;
    for (const int32_t part : {kPalettePart, kPanToolPart, kZoomToolPart, kOperateToolPart})
        ShowHidePart(graph, part, show);
    return kReplyRedrawn | kReplyLookChanged | kReplyResized;
}
