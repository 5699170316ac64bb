// The properties that only charts have: their history, how they go on when they are full, and the colours of intensity
// charts and graphs.
#include <algorithm>
#include <cmath>

#include "graphs/ChartHistories.h"
#include "graphs/ChartScales.h"
#include "graphs/Charts.h"
#include "graphs/DigitalDisplays.h"
#include "graphs/Graph.h"
#include "graphs/GraphClearing.h"
#include "graphs/GraphDrawing.h"
#include "graphs/GraphProperties.h"
#include "graphs/GraphScaleSettings.h"
#include "graphs/IntensityColors.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "graphs/ScaleSettings.h"
#include "heapobjs/Above.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/ObjectProperties.h"
#include "qxrt/Errors.h"
#include "tdcore/TDContainer.h"

namespace {

// Serves charts and intensity charts alike, so reading counts from the first type of the family:
// the sweep type gives 2, the one after it 1 and the next 0.
uint32_t UpdateModeProperty(StdGraph* chart, PropCall& call) {
    if (!call.IsRead()) {
        // Clamping first also keeps the addition below from overflowing: 7 becomes 3 and is passed
        // on as 4.
        const int32_t mode = std::clamp(call.TakeInt32(), -1, 3);  // -1 and 3 are refused, as all values beyond them
        return SetChartUpdateMode(chart, mode + 1, call.suppressDraw, call.useUpdate);
    }
    const int32_t first = IsIntensityType(chart->graphType) ? kIntensitySweepChart : kSweepChart;
    return call.Give(std::clamp(2 - (chart->graphType - first), 0, 2));
}

// Reading fills the value from the history. Writing clears the old history first, and without data
// nothing takes its place. Then the x range moves on if the new values end beyond it, and the
// graph is redrawn.
uint32_t HistoryProperty(StdGraph* chart, PropCall& call) {
    if (!FindChartRecord(chart)) return FailWithoutData("Missing strip chart private data", call);
    const QXDataPtr value = call.Value();
    if (call.IsRead()) {
        const MgErr err = value.data ? ReadChartHistory(chart, value) : MgErr{kErrNone};
        return err ? call.Fail(err) | kReplyFailed : 0;
    }
    // Must come before ClearChart, so that a value of the wrong type leaves the old history in
    // place.
    if (value.data && !ChartTakesHistory(chart, value.type)) return call.Fail(kErrBadArg);
    if (const MgErr err = ClearChart(chart)) return call.Fail(err);
    if (value.data) {
        if (const MgErr err = WriteChartHistory(chart, value)) return call.Fail(err);
    }
    // Moves the range so that the newest value shows at its end.
    double first, last;
    Scale* const x = FindScale(chart, kXScalePart);
    // An empty history leaves last unset, so GetChartXRange must succeed before it is read. The
    // width stays: a range of 0 to 100 and a last value of 250 give 150 to 250.
    if (x && GetChartXRange(chart, &first, &last) && last > x->map.UpperEnd())
        SetScaleRange(x, kExactRange | kAutoscale, last - (x->map.UpperEnd() - x->map.LowerEnd()), last);
    // Keeps DrawChart from adding columns to a picture of the old history.
    chart->objFlags |= kGraphRedrawAll;
    return RedrawGraphAfterAttr(chart, call, true);
}

uint32_t CurrentPlotProperty(StdGraph* chart, PropCall& call) {
    // The history may have more plots than the list has entries. Writing adds the entries first,
    // because IndexProperty gets the length of the list as its limit: with three plots in the
    // history and one entry, the list grows to three. The maximum keeps it from shrinking.
    if (!call.IsRead() && SetNumPlots(chart, std::max(PlotsOfChart(chart), ItemCount(chart->graphData->plots))))
        return call.Fail(kErrNoMemory);
    return IndexProperty(&chart->activePlot, ItemCount(chart->graphData->plots), call);
}

// True when the chart shows a digital display for each plot.
uint32_t DisplaysProperty(StdGraph* chart, PropCall& call) {
    QXDataPtr array = call.Value();
    if (!array.data) return 0;
    // The refnums are stored below through a uint32_t pointer, so the elements must have that
    // size.
    if (!array.type.IsArray() || GetEltTDRFromContainer(array.type).DataSize() != sizeof(uint32_t))
        return call.Fail(kErrBadArg);
    // Collects all refnums before the array is resized: if one can't be made, the caller's array
    // is unchanged. The search ends at the first index without a display, so a chart without
    // displays gives an empty array.
    std::vector<uint32_t> refnums;
    for (int32_t i = 0; Part* const display = FindPart(chart, kValueDisplayPart, i); i++) {
        refnums.push_back(0);
        if (const MgErr err = GetObjRefnum(display, 0, -1, 0, call.objRef, &refnums.back())) return call.Fail(err);
    }
    if (const MgErr err = array.SetArraySize(int32_t(refnums.size()))) return call.Fail(err);
    for (size_t i = 0; i < refnums.size(); i++) *static_cast<uint32_t*>(array.Element(int32_t(i)).data) = refnums[i];
    return 0;
}
uint32_t DisplaysShowProperty(StdGraph* chart, PropCall& call) {
    if (call.IsRead()) return call.Give(!PartIsHidden(chart, kValueDisplayPart));
    if (!FindPart(chart, kValueDisplayPart)) return call.Fail(kErrNoPart);
    return ShowChartDisplays(chart, call.TakeBool());
}

uint32_t IsStacked(StdGraph* chart, PropCall& call) {
    return call.Give((chart->objFlags & kGraphStacked) != 0);
}

}  // namespace

// A reference to the scale that shows the colours.

static const char kNoZScale[] = "Intensity graph has no zscale";

uint32_t ZScaleRefProperty(StdGraph* graph, PropCall& call) {
    return PropertyOfSubObject(FindScale(graph, kZScalePart), kColorGraphScaleRefClass, call);
}

// True when the colours come from the table of colours, and the range doesn't depend on the markers.
uint32_t UsesTableProperty(StdGraph* graph, PropCall& call) {
    Scale* const z = FindScale(graph, kZScalePart);
    if (!z) return FailWithoutData(kNoZScale, call);
    const bool used = z->objFlags & Scale::kUsesColorTable;
    if (call.IsRead()) return call.Give(used);
    if (call.TakeBool() == used) return 0;
    UseOwnColorTable(graph, !used);
    // used still holds the state before the change: turning the table on only reports a new look,
    // and turning it off redraws the whole graph.
    if (!used) return kReplyLookChanged;
    return RedrawWhole(graph);
}

uint32_t ColorTableProperty(StdGraph* graph, PropCall& call) {
    Scale* const z = FindScale(graph, kZScalePart);
    if (!z) return FailWithoutData(kNoZScale, call);
    const QXDataPtr value = call.Value();
    if (!value.data) return 0;
    if (!value.type.IsArray() || value.type.NumDims() != 1) return call.Fail(kErrBadArg);
    QXDataPtr array = value;
    if (call.IsRead()) {
        // The loop below reads ColorTableOf without a check, so a table must exist by then; it is
        // built here if there is none yet.
        if (EnsureIntensityData(graph) || (!ColorTableOf(graph) && BuildColorTable(graph)))
            return FailWithoutData("Missing intensity chart private data", call);
        if (const MgErr err = array.SetArraySize(kIntensityColors)) return call.Fail(err) | kReplyFailed;
        for (int32_t i = 0; i < kIntensityColors; i++) array.Element(i).SetInt32(int32_t(ColorTableOf(graph)[i]));
        return 0;
    }
    // When this returns false, nothing is redrawn and the reply is 0.
    if (!SetColorTableFromAttr(graph, value)) return 0;
    call.partID = call.partOrder = 0;
    graph->objFlags |= kGraphRedrawAll;
    const uint32_t reply = RedrawGraphAfterAttr(graph, call, true);
    // The z scale shows the same colours, so it must be updated too.
    oUpdate(z, 0);
    return reply | kReplyRedrawn | kReplyLookChanged;
}

uint32_t ZScaleSettingsProperty(StdGraph* graph, PropCall& call) {
    Scale* const z = FindScale(graph, kZScalePart);
    if (!z) return FailWithoutData(kNoZScale, call);
    if (call.IsRead()) return GetColorScaleAttr(z, 0, call.Value());
    const uint32_t reply = SetColorScaleAttr(z, 0, call.Value(), call.suppressDraw, &call.error);
    // Names the z scale as the part that the reply is about; a reply of 0 leaves the caller's part
    // as it was.
    if (reply) {
        call.partID = kZScalePart;
        call.partOrder = 0;
    }
    return reply;
}

// A row ties a property's number to its handler, with the type of the value and flags where given.
// PlotLegendProperty serves many rows and learns from its template argument which one is meant.
static constexpr PropRow kChartRows[] = {
    {0x6342801, By<PlotLegendProperty, LegendProp::Visible>, kPropBool, kPropStateFlags},
    {0x6342803, By<DisplaysProperty>, kPropAnyType, kPropRefFlags | kPropReadOnlyFlag},
    {0x6342804, By<CurrentPlotProperty>, kPropI32, kPropStateFlags | kPropChoosesPart | kPropOfPlot | kPropOfPlotArea},
    {0x6342805, By<PlotRefProperty>, kPropPlotRef, kPropRefFlags | kPropOfPlot},
    {0x6342806, By<UpdateModeProperty>, kPropI32},
    {0x6342807, By<IsStacked>, kPropBool, kPropLookFlags | kPropOfEditors},
    {0x6342808, By<HistoryProperty>, kPropAnyType, kPropStateFlags},
    {0x6342809, By<DisplaysShowProperty>, kPropBool, kPropStateFlags},
    {0x634280A, By<PlotLegendProperty, LegendProp::Place>, kPropToldLast},
    {0x634280B, By<PlotLegendProperty, LegendProp::Left>, kPropI32, kPropLookFlags | kPropToldLast},
    {0x634280C, By<PlotLegendProperty, LegendProp::Top>, kPropI32, kPropLookFlags | kPropToldLast},
    {0x634280D, By<PlotLegendProperty, LegendProp::Size>},
    {0x634280E, By<PlotLegendProperty, LegendProp::Width>, kPropU32},
    {0x634280F, By<PlotLegendProperty, LegendProp::Height>, kPropU32},
    {0x6342810, By<PlotLegendProperty, LegendProp::Rows>, kPropU32},
    {0x6342811, By<PlotLegendProperty, LegendProp::FitsNames>, kPropBool},
    {0x6342812, By<PlotLegendProperty, LegendProp::Disabled>, kPropBool},
    {0x6342813, By<FlagProperty, kGraphUsesAttributes, true, true>, kPropBool},
    {0x6342814, By<PlotLegendProperty, LegendProp::ColumnsOrRows>, kPropI32},
    {0x6342815, By<PlotLegendProperty, LegendProp::PlotCount>, kPropU32},
    {0x6342816, By<PlotLegendProperty, LegendProp::ScrollBar>, kPropBool},
    {0x6342817, By<PlotLegendProperty, LegendProp::Checkboxes>, kPropBool},
    {0x6342818, By<PlotLegendProperty, LegendProp::Color>, kPropU32},
};
// UpdateModeProperty and HistoryProperty stand in both tables, so they must work for either kind
// of chart.
static constexpr PropRow kIntensityRows[] = {
    {0x6344002, By<ZScaleRefProperty>, kPropColorGraphScaleRef, kPropRefFlags},
    {0x6344003, By<UsesTableProperty>, kPropBool},
    {0x6344004, By<ColorTableProperty>},
    {0x6344005, By<UpdateModeProperty>, kPropI32},
    {0x6344006, By<HistoryProperty>, kPropAnyType, kPropStateFlags},
    {0x6344007, By<ZScaleSettingsProperty>, kPropAnyType, kPropStateFlags},
};
static const PropRows gChartProperties(kWaveformChartRefClass, kChartRows),
    gIntensityProperties(kIntensityChartRefClass, kIntensityRows);
