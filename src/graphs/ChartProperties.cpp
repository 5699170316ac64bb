// What charts have beside the properties of all graphs: their history, how they go on when they are full, and the
// colours of intensity charts and graphs.
#include <algorithm>
#include <cmath>

#include "graphs/ChartHistories.h"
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

uint32_t UpdateModeProperty(StdGraph* chart, PropCall& call) {
    if (!call.IsRead()) {
        const int32_t mode = std::clamp(call.TakeInt32(), -1, 3);  // those at the ends are no modes
        return SetChartUpdateMode(chart, mode + 1, call.suppressDraw, call.useUpdate);
    }
    const int32_t first = IsIntensityType(chart->graphType) ? kIntensitySweepChart : kSweepChart;
    return call.Give(std::clamp(2 - (chart->graphType - first), 0, 2));
}

uint32_t HistoryProperty(StdGraph* chart, PropCall& call) {
    if (!FindChartRecord(chart)) return FailWithoutData("Missing strip chart private data", call);
    const QXDataPtr value = call.Value();
    if (call.IsRead()) {
        const MgErr err = value.data ? ReadChartHistory(chart, value) : MgErr{kErrNone};
        return err ? call.Fail(err) | kReplyFailed : 0;
    }
    if (value.data && !ChartTakesHistory(chart, value.type)) return call.Fail(kErrBadArg);
    if (const MgErr err = ClearChart(chart)) return call.Fail(err);
    if (value.data) {
        if (const MgErr err = WriteChartHistory(chart, value)) return call.Fail(err);
    }
    // The newest one shows at the end of the range.
    double first, last;
    Scale* const x = FindScale(chart, kXScalePart);
    if (x && GetChartXRange(chart, &first, &last) && last > x->map.UpperEnd())
        SetScaleRange(x, kExactRange, last - (x->map.UpperEnd() - x->map.LowerEnd()), last);
    chart->objFlags |= kGraphRedrawAll;
    return RedrawGraphAfterAttr(chart, call, true);
}

uint32_t CurrentPlotProperty(StdGraph* chart, PropCall& call) {
    if (!chart->graphData) return FailWithoutData("Missing multi plot private data", call);
    if (!call.IsRead() && SetNumPlots(chart, std::max(PlotsOfChart(chart), ItemCount(chart->graphData->plots))))
        return call.Fail(kErrNoMemory);
    return IndexProperty(&chart->activePlot, ItemCount(chart->graphData->plots), call);
}

// A digital display for each plot.
uint32_t DisplaysProperty(StdGraph* chart, PropCall& call) {
    if (!call.IsRead()) return call.Fail(kErrReadOnly);
    QXDataPtr array = call.Value();
    if (!array.data) return 0;
    if (!array.type.IsArray() || GetEltTDRFromContainer(array.type).DataSize() != sizeof(uint32_t))
        return call.Fail(kErrBadArg);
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

// Of the scale that shows the colours.

uint32_t ZScaleRefProperty(StdGraph* graph, PropCall& call) {
    constexpr uint32_t kColorGraphScaleClass = 43;
    return PropertyOfSubObject(FindScale(graph, kZScalePart), kColorGraphScaleClass, call);
}

// Whether the range is independent of the markers, and the table of colours counts.
uint32_t UsesTableProperty(StdGraph* graph, Scale* z, PropCall& call) {
    const bool used = z->objFlags & Scale::kUsesColorTable;
    if (call.IsRead()) return call.Give(used);
    if (call.TakeBool() == used) return 0;
    UseOwnColorTable(graph, !used);
    if (!used) return kReplyLookChanged;
    return RedrawWhole(graph);
}

uint32_t ColorTableProperty(StdGraph* graph, Scale* z, PropCall& call) {
    const QXDataPtr value = call.Value();
    if (!value.data) return 0;
    if (!value.type.IsArray() || value.type.NumDims() != 1) return call.Fail(kErrBadArg);
    QXDataPtr array = value;
    if (call.IsRead()) {
        if (EnsureIntensityData(graph) || (!ColorTableOf(graph) && BuildColorTable(graph)))
            return FailWithoutData("Missing intensity chart private data", call);
        if (const MgErr err = array.SetArraySize(kIntensityColors)) return call.Fail(err) | kReplyFailed;
        for (int32_t i = 0; i < kIntensityColors; i++) array.Element(i).SetInt32(int32_t(ColorTableOf(graph)[i]));
        return 0;
    }
    if (!SetColorTableFromAttr(graph, value)) return 0;
    call.partID = call.partOrder = 0;
    graph->objFlags |= kGraphRedrawAll;
    const uint32_t reply = RedrawGraphAfterAttr(graph, call, true);
    oUpdate(z, 0);
    return reply | kReplyRedrawn | kReplyLookChanged;
}

uint32_t ZScaleSettingsProperty(Scale* z, PropCall& call) {
    if (call.IsRead()) return GetColorScaleAttr(z, 0, call.Value());
    const uint32_t reply = SetColorScaleAttr(z, 0, call.Value(), call.suppressDraw, &call.error);
    if (reply) {
        call.partID = kZScalePart;
        call.partOrder = 0;
    }
    return reply;
}

constexpr PropRow kChartRows[] = {
    {0x6342801, 0x6342801, kPropBool, kPropStateFlags},    {0x6342803, 0x6342803, kPropAnyType, kPropRefFlags},
    {0x6342804, 0x6342804, kPropI32, kPropStateFlags},     {0x6342805, 0x6342805, kPropPlotRef, kPropRefFlags},
    {0x6342806, 0x6342806, kPropI32, kPropLookFlags},      {0x6342807, 0x6342807, kPropBool, kPropLookFlags},
    {0x6342808, 0x6342808, kPropAnyType, kPropStateFlags}, {0x6342809, 0x6342809, kPropBool, kPropStateFlags},
    {0x634280A, 0x634280A, kPropAnyType, kPropLookFlags},  {0x634280B, 0x634280C, kPropI32, kPropLookFlags},
    {0x634280D, 0x634280D, kPropAnyType, kPropLookFlags},  {0x634280E, 0x6342810, kPropU32, kPropLookFlags},
    {0x6342811, 0x6342813, kPropBool, kPropLookFlags},     {0x6342814, 0x6342814, kPropI32, kPropLookFlags},
    {0x6342815, 0x6342815, kPropU32, kPropLookFlags},      {0x6342816, 0x6342817, kPropBool, kPropLookFlags},
    {0x6342818, 0x6342818, kPropU32, kPropLookFlags},
};
constexpr PropRow kIntensityRows[] = {
    {0x6344002, 0x6344002, kPropColorGraphScaleRef, kPropRefFlags}, {0x6344003, 0x6344003, kPropBool, kPropLookFlags},
    {0x6344004, 0x6344004, kPropAnyType, kPropLookFlags},           {0x6344005, 0x6344005, kPropI32, kPropLookFlags},
    {0x6344006, 0x6344007, kPropAnyType, kPropStateFlags},
};
const PropRows gProperties[] = {{kWaveformChartClass, kChartRows}, {kIntensityChartClass, kIntensityRows}};

}  // namespace

uint32_t WaveformChartProperty(StdGraph* chart, PropCall& call) {
    constexpr uint32_t kFirst = 0x6342800;
    const uint32_t id = call.Id();
    if (id <= kFirst || id > 0x6342818) return GraphChartProperty(chart, call);
    switch (id - kFirst) {
        case 0x01:
            return PlotLegendProperty(chart, LegendProp::Visible, call);
        case 0x03:
            return DisplaysProperty(chart, call);
        case 0x04:
            return CurrentPlotProperty(chart, call);
        case 0x05:
            return PlotRefProperty(chart, chart->activePlot, call);
        case 0x06:
            return UpdateModeProperty(chart, call);
        case 0x07:
            if (call.IsRead()) return call.Give((chart->objFlags & kGraphStacked) != 0);
            return call.Fail(kErrNotServed);
        case 0x08:
            return HistoryProperty(chart, call);
        case 0x09:
            return DisplaysShowProperty(chart, call);
        case 0x0A:
        case 0x0B:
        case 0x0C:
            return PlotLegendProperty(
                chart, LegendProp(int32_t(LegendProp::FirstOfPlace) + int32_t(id - kFirst - 0x0A)), call);
        case 0x0D:
        case 0x0E:
        case 0x0F:
            return PlotLegendProperty(chart, LegendProp(int32_t(LegendProp::FirstOfSize) + int32_t(id - kFirst - 0x0D)),
                                      call);
        case 0x10:
            return PlotLegendProperty(chart, LegendProp::Rows, call);
        case 0x11:
            return PlotLegendProperty(chart, LegendProp::FitsNames, call);
        case 0x12:
            return PlotLegendProperty(chart, LegendProp::Disabled, call);
        case 0x13:
            return FlagProperty(chart, kGraphUsesAttributes, call, true, true);
        case 0x14:
            return PlotLegendProperty(chart, LegendProp::ColumnsOrRows, call);
        case 0x15:
            return PlotLegendProperty(chart, LegendProp::PlotCount, call);
        case 0x16:
            return PlotLegendProperty(chart, LegendProp::ScrollBar, call);
        case 0x17:
            return PlotLegendProperty(chart, LegendProp::Checkboxes, call);
        case 0x18:
            return PlotLegendProperty(chart, LegendProp::Color, call);
        default:
            return call.Fail(kErrNoObjectProperty);
    }
}

uint32_t IntensityChartProperty(StdGraph* chart, PropCall& call) {
    const uint32_t id = call.Id();
    if (id < 0x6344002 || id > 0x6344007) return GraphChartProperty(chart, call);
    Scale* const z = FindScale(chart, kZScalePart);
    if (!z) return FailWithoutData("IChart has no zscale", call);
    switch (id) {
        case 0x6344002:
            return ZScaleRefProperty(chart, call);
        case 0x6344003:
            return UsesTableProperty(chart, z, call);
        case 0x6344004:
            return ColorTableProperty(chart, z, call);
        case 0x6344005:
            return UpdateModeProperty(chart, call);
        case 0x6344006:
            return HistoryProperty(chart, call);
        default:
            return ZScaleSettingsProperty(z, call);
    }
}

bool IntensityGraphColorsProperty(StdGraph* graph, PropCall& call, uint32_t* reply) {
    Scale* const z = FindScale(graph, kZScalePart);
    switch (call.Id()) {
        case 0x6344C02:
            *reply = ZScaleRefProperty(graph, call);
            return true;
        case 0x6344C03:
            *reply = UsesTableProperty(graph, z, call);
            return true;
        case 0x6344C04:
            *reply = ColorTableProperty(graph, z, call);
            return true;
        case 0x6344C09:
            *reply = ZScaleSettingsProperty(z, call);
            return true;
        default:
            return false;
    }
}
