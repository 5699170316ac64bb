/*
 * Answers the properties of graphs and charts that programs read and write. StdGraph::Property
 * brings the graph up to date through TakeNewestValue, then passes the call to DDO::Property;
 * kRows pairs property numbers with the handlers here. A typical handler finds the part or field,
 * gives the value on a read, and on a write checks the new value, returns 0 if nothing changes, or
 * stores it and replies with bits that tell of the redraw. Handlers share the active plot, scales,
 * bus and plot area kept in the graph, so writing one of those indexes decides what later calls
 * work on.
 */
#include "graphs/GraphProperties.h"

#include <algorithm>
#include <cmath>

#include "QXManager/Colors.h"
#include "QXManager/TimeFormat.h"
#include "graphs/ChartHistories.h"
#include "graphs/Charts.h"
#include "graphs/CursorLists.h"
#include "graphs/Graph.h"
#include "graphs/GraphClearing.h"
#include "graphs/GraphDrawing.h"
#include "graphs/GraphScaleSettings.h"
#include "graphs/GraphSupport.h"
#include "graphs/GraphViewport.h"
#include "graphs/GraphZoom.h"
#include "graphs/PlotBuses.h"
#include "graphs/PlotKinds.h"
#include "graphs/PlotTypes.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "heapobjs/Above.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/PartProperties.h"
#include "mgcore/DebugStream.h"
#include "panel/UpdateQueue.h"
#include "qxrt/Errors.h"
#include "qxrt/MemoryManager.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDDataType.h"
#include "typedesc/TDTable.h"

// The error comes back as the result, so a caller can log and fail in a single expression, as
// FailWithoutData does.
MgErr MissingData(const char* what) {
    DbgMsg(kDWarn) << what;
    return kErrNoObject;
}
uint32_t FailWithoutData(const char* what, PropCall& call) {
    return call.Fail(MissingData(what)) | kReplyFailed;
}

// Marks the whole graph as needing to be drawn before asking for the update. Handlers pass the
// returned bits on as their own reply, or add to them, as FrameColorProperty does with
// kReplyRecolored.
uint32_t RedrawWhole(StdGraph* graph) {
    graph->objFlags |= kGraphRedrawAll;
    oUpdate(graph, 1);
    return kReplyRedrawn | kReplyLookChanged;
}

// With isInverted the property is true while the bit is clear. Say the bit is set and isInverted
// is true: a read gives false, and writing true differs from that, so the bit is toggled off and
// the next read gives true. The flag must be a single bit, because a toggle of two bits in
// different states would just exchange them.
uint32_t FlagProperty(StdGraph* graph, uint32_t flag, bool isInverted, bool redraws, PropCall& call) {
    const bool value = bool(graph->objFlags & flag) != isInverted;
    if (call.IsRead()) return call.Give(value);
    if (call.TakeBool() == value) return 0;
    // A toggle is enough, since a write of the present value has already returned.
    graph->objFlags ^= flag;
    return redraws ? RedrawWhole(graph) : 0;
}
// Accepts 0 to count - 1 and leaves the old index in place on failure. With a count of 0 no write
// succeeds. A read gives the stored index without comparing it to count, and a write asks for no
// redraw.
uint32_t IndexProperty(int32_t* index, int32_t count, PropCall& call) {
    if (call.IsRead()) return call.Give(*index);
    const int32_t value = call.TakeInt32();
    if (value < 0 || value >= count) return call.Fail(kErrBadValue);
    *index = value;
    return 0;
}
uint32_t PartShowsProperty(StdGraph* graph, int32_t partID, PropCall& call) {
    if (call.IsRead()) return call.Give(!PartIsHidden(graph, partID));
    return SetPartVisibleProperty(graph, partID, call.TakeBool());
}

// Answers a reference to a part of the graph, or passes the rest of the property's path on to that part.
static uint32_t SubObjectProperty(StdGraph* graph, int32_t classId, int32_t subType, int32_t index, PropCall& call) {
    return PropertyOfSubObject(graph, uint32_t(classId), call, subType, index);
}
uint32_t PlotRefProperty(StdGraph* graph, PropCall& call) {
    return SubObjectProperty(graph, kPlotRefClass, 1, graph->activePlot, call);
}
// The reference needs a place in the list of bus records, so NthBusRecord first turns the number
// of the active bus into one.
uint32_t BusRefProperty(StdGraph* graph, PropCall& call) {
    return SubObjectProperty(graph, kBusRefClass, 1, NthBusRecord(graph->graphData->buses, graph->activeBus, false),
                             call);
}
// The active cursor is kept in graphData, which must exist here, while the active plot is a field
// of the graph itself.
uint32_t CursorRefProperty(StdGraph* graph, PropCall& call) {
    return SubObjectProperty(graph, kCursorRefClass, 2, graph->graphData->activeCursor, call);
}

namespace {

constexpr uint32_t kSizeChanged = 0x80000040;

// The plot area to which properties apply. In a stacked chart it is that of the current plot; in a mixed-signal graph
// programs choose it.
int32_t CurrentPlotArea(const StdGraph* graph) {
    // A negative port counts as area 0.
    if (graph->graphType == kMixedSignalGraph) return std::max(graph->graphData->activePort, 0);
    const bool isStacked = graph->IsChart() && !IsIntensityType(graph->graphType) && graph->objFlags & kGraphStacked;
    // Anything but a stacked chart has its properties apply to area 0, and so does a stacked one
    // whose active plot isn't in the list.
    if (!isStacked || !ItemAt(graph->graphData->plots, graph->activePlot)) return 0;
    // There can be fewer areas than plots: with 3 areas, plot 5 falls to area 2. The inner max
    // keeps the upper bound from dropping below 0, which std::clamp requires.
    return std::clamp(graph->activePlot, 0, std::max(GetPlotAreaBounds(graph) - 1, 0));
}

// Serves width, height or both, depending on which. Sizes outside 5 to 16000 are brought to the
// nearer limit and do not fail: a width of 3 becomes 5.
uint32_t PlotAreaSizeProperty(StdGraph* graph, PropPair which, PropCall& call) {
    constexpr int32_t kLeast = 5, kMost = 16000;
    const int32_t number = CurrentPlotArea(graph);
    const Part* const area = FindPart(graph, kContentPart, number);
    if (!area) return call.Fail(kErrNoPart);
    const int32_t oldWidth = RectWidth(&area->bounds), oldHeight = RectHeight(&area->bounds);
    if (call.IsRead()) return GivePair(call, which, oldWidth, oldHeight);
    // Both start from the present size, so that a write of just one of them leaves the other as it
    // is.
    int32_t width = oldWidth, height = oldHeight;
    TakePair(call, which, &width, &height);
    width = std::clamp(width, kLeast, kMost);
    height = std::clamp(height, kLeast, kMost);
    // Compared after clamping, so writing 2 to an area that is already 5 wide changes nothing and
    // causes no redraw.
    if (width == oldWidth && height == oldHeight) return 0;
    oUpdate(graph, 0);  // the old places of the other parts are drawn again, too
    // The areas of a mixed-signal graph are sized one by one by number; for other types the graph
    // is sized to suit its plot area, which can fail.
    if (graph->graphType == kMixedSignalGraph)
        SizeStackedPlotArea(graph, number, width, height);
    else if (const MgErr err = SizeGraphByPlotArea(graph, number, width, height))
        return call.Fail(err);
    // The second update covers the places the parts have moved to.
    oUpdate(graph, 0);
    SetHeapDocMod(graph->heap, kSizeChanged);
    return kReplyRedrawn | kReplyLookChanged | kReplyResized;
}

// Never takes a value, since its rows in kRows are marked read-only; the size or bounds properties
// are the ones that write.
uint32_t PlotAreaPlaceProperty(StdGraph* graph, PropPair which, PropCall& call) {
    const Part* const area = FindPart(graph, kContentPart, CurrentPlotArea(graph));
    if (!area) return call.Fail(kErrNoPart);
    return GivePair(call, which, area->bounds.left, area->bounds.top);
}

// The bounds of the plot area as { left, top, right, bottom }.
uint32_t PlotAreaBoundsProperty(StdGraph* graph, PropCall& call) {
    // Also the room kept free when a side is clamped: the highest accepted value is 32767 - 5 =
    // 32762, so adding kSmallest to a left or top side below still fits the 16 bits of a Rect.
    constexpr int32_t kSmallest = 5;
    Part* const area = FindPart(graph, kContentPart, CurrentPlotArea(graph));
    if (!area) {
        DbgMsg(kDWarn) << "Graph missing Content Rect";
        return call.Fail(kErrNoPart);
    }
    const QXDataPtr value = call.Value();
    // A call without data has nothing to fill in or to read from, and is no error.
    if (!value.data) return 0;
    if (!value.type.IsCluster() || value.ArrayElementCount() != 4) return call.Fail(kErrBadArg);
    const Rect& old = area->bounds;
    // The cluster runs left, top, right, bottom, while a Rect starts with top; the order is turned
    // back when wanted is built.
    int32_t sides[] = {old.left, old.top, old.right, old.bottom};
    for (int32_t i = 0; i < 4; i++) {
        QXDataPtr side = value.Element(i);
        if (call.IsRead())
            side.SetInt32(sides[i]);
        else
            sides[i] = std::clamp<int32_t>(side.GetInt32(), INT16_MIN, INT16_MAX - kSmallest);
    }
    // A read is complete once the loop has filled the cluster. Stacked graphs ignore a write
    // without an error.
    if (call.IsRead() || graph->objFlags & kGraphStacked) return 0;
    // The first pass handles left and right, the second top and bottom. Left 40 and right 10
    // become 10 and 40; left 10 and right 12 become 10 and 15.
    for (int32_t i = 0; i < 2; i++) {
        if (sides[i] > sides[i + 2]) std::swap(sides[i], sides[i + 2]);
        sides[i + 2] = std::max(sides[i + 2], sides[i] + kSmallest);
    }
    const Rect wanted = {int16_t(sides[1]), int16_t(sides[0]), int16_t(sides[3]), int16_t(sides[2])};
    if (DEqualRect(&wanted, &old)) return 0;
    oUpdate(graph, 0);
    // The area takes its new bounds first, then the graph is sized with the plot area named as the
    // part. If the first step fails, the second isn't tried.
    if (area->Size(&wanted, 0) || graph->Size(nullptr, kContentPart)) return call.Fail(kErrNoMemory);
    oUpdate(graph, 0);
    SetHeapDocMod(graph->heap, kSizeChanged);
    return kReplyRedrawn | kReplyLookChanged;
}

// The pair holds the major grid colour of the active x scale, then that of the active y scale.
// Both scales must have an entry, even when a single colour is asked for.
uint32_t GridColorsProperty(StdGraph* graph, PropPair which, PropCall& call) {
    ScaleAttrEntry *x, *y;
    FindPlotAttrEntry(graph, kXScalePart, graph->activeXScale, &x);
    FindPlotAttrEntry(graph, kYScalePart, graph->activeYScale, &y);
    if (!x || !y) return call.Fail(kErrNoPart);
    auto ofX = int32_t(x->gridMaxColor), ofY = int32_t(y->gridMaxColor);
    if (call.IsRead()) return GivePair(call, which, ofX, ofY);
    TakePair(call, which, &ofX, &ofY);
    // Both colours are checked before either is stored, so a bad one leaves the two scales
    // unchanged.
    if (!IsPenColor(uint32_t(ofX)) || !IsPenColor(uint32_t(ofY))) return call.Fail(kErrBadValue);
    if (uint32_t(ofX) == x->gridMaxColor && uint32_t(ofY) == y->gridMaxColor) return 0;
    x->gridMaxColor = uint32_t(ofX);
    y->gridMaxColor = uint32_t(ofY);
    graph->objFlags |= kGraphRedrawAll;
    return RedrawGraphAfterAttr(graph, call, false) | kReplyRecolored;
}

uint32_t ScaleRefProperty(StdGraph* graph, int32_t scaleKind, int32_t number, PropCall& call) {
    Scale* const scale = FindScale(graph, scaleKind, number);
    return scale ? PropertyOfSubObject(scale, kGraphScaleRefClass, call) : call.Fail(kErrNoPart);
}

uint32_t ScaleSettingsProperty(StdGraph* graph, int32_t scaleKind, PropCall& call) {
    Scale* const scale = FindScale(graph, scaleKind);
    if (!scale) return call.Fail(kErrNoPart);
    // The comma drops the getter's result: a read replies 0.
    if (call.IsRead()) return GetGraphScaleAttr(scale, 0, call.Value()), 0;
    // Bounds and map are copied before the settings are applied, because GraphFollowsScale needs
    // the old ones beside the scale as it is afterwards.
    const Rect before = scale->bounds;
    const ScaleMap old = scale->map;
    uint32_t reply = SetGraphScaleAttr(scale, 0, call.Value(), call.suppressDraw, &call.error);
    reply = GraphFollowsScale(scale, reply, before, old, call);
    if (reply) {
        call.partID = kXScalePart;
        call.partOrder = 0;
    }
    return reply;
}

uint32_t ToolProperty(StdGraph* graph, PropCall& call) {
    if (call.IsRead()) {
        if (graph->graphCursor < 0 || graph->graphCursor > kZoomOutTool) call.Fail(kErrBadValue);
        return call.Give(int32_t{graph->graphCursor});
    }
    const int32_t tool = call.TakeInt32();
    if (tool < 0 || tool > kZoomOutTool) return call.Fail(kErrBadValue);
    // This number is an action and not a lasting tool: it fits the scales at once and never
    // reaches SetGraphTool.
    if (tool == kFitTool) return FitGraphScales(graph, false);
    if (!SetGraphTool(graph, tool)) return call.Fail(kErrBadValue);
    oUpdate(graph, 0);
    return kReplyRedrawn | kReplyLookChanged;
}

// Any kind other than kXScalePart is answered with the number of y scales.
int32_t ScaleCount(const StdGraph* graph, int32_t scaleKind) {
    int32_t x, y;
    CountScalesByKind(graph, &x, &y, nullptr);
    return scaleKind == kXScalePart ? x : y;
}

// The result is the value programs get from PlotKind. Charts and transposed types share the number
// of their plain graph, so a strip chart and a waveform graph both give 1. A type not listed gives
// -1 and a line in the log.
int32_t PlotKindOf(const StdGraph* graph) {
    switch (graph->graphType) {
        case kXYGraph:
            return 0;
        case kWaveformGraph:
        case kTransposedWaveformGraph:
        case 100:
        case kSweepChart:
        case kScopeChart:
        case kStripChart:
            return 1;
        case kDigitalGraph:
            return 2;
        case kIntensityGraph:
        case kTransposedIntensityGraph:
        case kIntensitySweepChart:
        case kIntensityScopeChart:
        case kIntensityStripChart:
            return 3;
        case kMixedSignalGraph:
            return 4;
        default:
            DbgMsg(kDWarnInternal) << "unknown graph type";
            return -1;
    }
}

// True when the graph exchanges the rows and columns of its data.
uint32_t TransposedProperty(StdGraph* graph, PropCall& call) {
    GraphPrivateData& data = *graph->graphData;
    const int16_t type = graph->graphType;
    if (graph->IsChart()) {
        // The flag has opposite meanings: an intensity chart counts as transposed while it is set,
        // any other chart while it is clear. For a strip chart with the flag clear, false == false
        // gives true.
        const bool isSet = data.flags & GraphPrivateData::kTransposed, value = isSet == IsIntensityType(type);
        if (call.IsRead()) return call.Give(value);
        if (call.TakeBool() == value) return 0;
        data.flags ^= GraphPrivateData::kTransposed;
        // The value shown is looked up so that it can be written to the chart again once its
        // history has been cleared. Earlier history isn't kept, and without a value the chart
        // stays empty.
        const QXDataPtr shown = {ObjGetTDR(graph), graph->owner ? graph->owner->DataPtr(graph, kDataShown) : nullptr};
        ClearChart(graph);
        if (shown.data) WriteChartHistory(graph, shown);
        RedrawWhole(graph);
        return 0;
    }
    // Graphs that aren't charts keep the orientation in their type, so a write exchanges two types
    // instead of toggling a flag.
    if (IsIntensityType(type)) {
        const bool value = type == kTransposedIntensityGraph;
        if (call.IsRead()) return call.Give(value);
        if (call.TakeBool() == value) return 0;
        graph->graphType = value ? kIntensityGraph : kTransposedIntensityGraph;
        // The exchange swaps what the scales have to cover, so they must be fitted anew.
        ScalesFitAgain(graph);
        return RedrawWhole(graph);
    }
    TDImpPtr plotted = ObjGetTDR(graph);
    const int32_t kind = ClassifyPlotData(type, &plotted);
    // Transposing has a meaning just for waveform graphs whose data comes as rows. For other data
    // or types a read gives false, and a write is ignored without an error.
    const bool isWaveformGraph = type == kWaveformGraph || type == kTransposedWaveformGraph,
               hasRows = isWaveformGraph && (kind == kValueRows || kind == kSteppedRows),
               value = hasRows && type == kTransposedWaveformGraph;
    if (call.IsRead()) return call.Give(value);
    if (!hasRows || call.TakeBool() == value) return 0;
    graph->graphType = value ? kWaveformGraph : kTransposedWaveformGraph;
    ScalesFitAgain(graph);
    return RedrawGraphAfterAttr(graph, call, true);
}

uint32_t FrameColorProperty(StdGraph* graph, PropCall& call) {
    Part* const frame = FindPart(graph, kFramePart);
    // The kind must be checked before the cast, because FindPart promises no more than a Part.
    if (!ObjIsKindOf(frame, kCosmeticClass)) return call.Fail(kErrNoPart);
    auto* const cosmetic = static_cast<Cosmetic*>(frame);
    if (call.IsRead()) return call.Give(int32_t(cosmetic->fgColor));
    const auto color = uint32_t(call.TakeInt32());
    if (!IsPenColor(color)) return call.Fail(kErrBadValue);
    // A read gives the foreground alone, but a write sets both colours. Writing the colour just
    // read can therefore still change the background.
    if (color == cosmetic->fgColor && color == cosmetic->bgColor) return 0;
    constexpr uint32_t kForeAndBack = 0x300;
    cosmetic->SetColors(0, 0, color, color, kForeAndBack);
    return RedrawWhole(graph) | kReplyRecolored;
}

uint32_t PlotAreaColors(StdGraph* graph, PropPair which, PropCall& call) {
    const uint32_t reply = PartColorsProperty(graph, kContentPart, CurrentPlotArea(graph), which, call);
    if (!reply) return 0;
    // Reached after a change of colour. Each loop below stops at the first number without a legend
    // part, so it relies on parts being numbered from 0 without gaps.
    graph->objFlags |= kGraphRedrawAll;
    // The plots' samples in the legends have the same background.
    for (const int32_t legend : {kPlotLegendPart, kTreeLegendPart})
        for (int32_t i = 0; Part* const part = FindPart(graph, legend, i); i++) oUpdate(part, 0);
    return reply;
}
uint32_t PaletteShows(StdGraph* graph, PropCall& call) {
    return call.IsRead() ? call.Give(!PartIsHidden(graph, kPalettePart)) : ShowGraphPalette(graph, call.TakeBool());
}
uint32_t ActiveScaleRef(StdGraph* graph, int32_t scaleKind, PropCall& call) {
    return ScaleRefProperty(graph, scaleKind, scaleKind == kXScalePart ? graph->activeXScale : graph->activeYScale,
                            call);
}
// Hands over the address of the field, so IndexProperty stores the new index straight into the
// graph after comparing it with the number of scales of that kind.
uint32_t ActiveScale(StdGraph* graph, int32_t scaleKind, PropCall& call) {
    return IndexProperty(scaleKind == kXScalePart ? &graph->activeXScale : &graph->activeYScale,
                         ScaleCount(graph, scaleKind), call);
}
uint32_t ScaleLegendShows(StdGraph* graph, PropCall& call) {
    if (call.IsRead()) return call.Give(!PartIsHidden(graph, kScaleLegendPart));
    return ShowGraphLegendPart(graph, kScaleLegendItem, call.TakeBool());
}
// Reads are alike for all types, but in a mixed-signal graph the bar is shown or hidden through
// ShowViewportBar.
uint32_t ScrollBarShows(StdGraph* graph, PropCall& call) {
    if (call.IsRead() || graph->graphType != kMixedSignalGraph)
        return PartShowsProperty(graph, kHorizontalBarPart, call);
    return ShowViewportBar(graph, kHorizontalBarPart, call.TakeBool());
}
uint32_t PlotKind(StdGraph* graph, PropCall& call) {
    return call.Give(PlotKindOf(graph));
}
// The delay is stored as given, without a range check or a redraw.
uint32_t AutoScaleDelay(StdGraph* graph, PropCall& call) {
    if (call.IsRead()) return call.Value().SetFloat32(graph->autoScaleDelay), 0;
    graph->autoScaleDelay = call.Value().GetFloat32();
    return 0;
}

// A row joins a property number to its handler, data type and flags. By fixes the handler's extra
// arguments, so a pair needs one function and three rows: whole, first and second. Handlers that
// use the active x or y scale have kPropOfXScale or kPropOfYScale in their rows; keep the two in
// step.
constexpr PropRow kRows[] = {
    {0x6341C00, By<PlotAreaSizeProperty, kWholePair>, kPropOfPlotArea},
    {0x6341C01, By<PlotAreaSizeProperty, kFirstOfPair>, kPropU32, kPropLookFlags | kPropOfPlotArea},
    {0x6341C02, By<PlotAreaSizeProperty, kSecondOfPair>, kPropU32, kPropLookFlags | kPropOfPlotArea},
    {0x6341C03, By<PaletteShows>, kPropBool, kPropStateFlags},
    {0x6341C04, By<TransposedProperty>, kPropBool, kPropStateFlags},
    {0x6341C05, By<PlotAreaColors, kWholePair>, kPropOfPlotArea},
    {0x6341C06, By<PlotAreaColors, kFirstOfPair>, kPropU32, kPropLookFlags | kPropOfPlotArea},
    {0x6341C07, By<PlotAreaColors, kSecondOfPair>, kPropU32, kPropLookFlags | kPropOfPlotArea},
    {0x6341C08, By<GridColorsProperty, kWholePair>, kPropAnyType, kPropLookFlags | kPropOfXScale | kPropOfYScale},
    {0x6341C09, By<GridColorsProperty, kFirstOfPair>, kPropU32, kPropLookFlags | kPropOfXScale | kPropOfYScale},
    {0x6341C0A, By<GridColorsProperty, kSecondOfPair>, kPropU32, kPropLookFlags | kPropOfXScale | kPropOfYScale},
    {0x6341C0B, By<ActiveScaleRef, kXScalePart>, kPropGraphScaleRef, kPropRefFlags | kPropOfXScale},
    {0x6341C0C, By<ActiveScaleRef, kYScalePart>, kPropGraphScaleRef, kPropRefFlags | kPropOfYScale},
    {0x6341C0D, By<ScaleSettingsProperty, kXScalePart>, kPropAnyType, kPropStateFlags},
    {0x6341C0E, By<ScaleSettingsProperty, kYScalePart>, kPropAnyType, kPropStateFlags},
    {0x6341C0F, By<ToolProperty>, kPropI32, kPropStateFlags},
    {0x6341C10, By<ActiveScale, kXScalePart>, kPropI32, kPropStateFlags | kPropChoosesPart | kPropOfXScale},
    {0x6341C11, By<ActiveScale, kYScalePart>, kPropI32, kPropStateFlags | kPropChoosesPart | kPropOfYScale},
    {0x6341C12, By<ScaleLegendShows>, kPropBool, kPropStateFlags},
    {0x6341C14, By<ScrollBarShows>, kPropBool, kPropStateFlags},
    {0x6341C15, By<PlotKind>, kPropI32, kPropLookFlags | kPropReadOnlyFlag},
    {0x6341C16, By<PlotAreaPlaceProperty, kWholePair>, kPropAnyType, kPropLookFlags | kPropReadOnlyFlag},
    {0x6341C17, By<PlotAreaPlaceProperty, kFirstOfPair>, kPropI32, kPropLookFlags | kPropReadOnlyFlag},
    {0x6341C18, By<PlotAreaPlaceProperty, kSecondOfPair>, kPropI32, kPropLookFlags | kPropReadOnlyFlag},
    {0x6341C19, By<PlotAreaBoundsProperty>},
    {0x6341C1A, By<AutoScaleDelay>, kPropFloat},
    {0x6341C1B, By<FrameColorProperty>, kPropU32},
};
const PropRows gProperties(kGraphChartRefClass, kRows);

}  // namespace

// The order of the tests matters. An intensity chart is also a chart and of an intensity type, so
// it must be caught first, or it would be taken for a waveform chart. Types that match no test
// count as waveform graphs.
int32_t StdGraph::RefClass() const {
    if (IsIntensityChartType(graphType)) return kIntensityChartRefClass;
    if (IsChart()) return kWaveformChartRefClass;
    if (IsIntensityType(graphType)) return kIntensityGraphRefClass;
    if (graphType == kXYGraph || IsSpecialXYType(graphType)) return kXYGraphRefClass;
    if (graphType == kDigitalGraph) return kDigitalGraphRefClass;
    return graphType == kMixedSignalGraph ? kMixedSignalGraphRefClass : kWaveformGraphRefClass;
}

static bool HasMarksThatFollowData(const StdGraph* graph) {
    for (const MarkType type : kMarkTypes) {
        const GraphList<CursorData> marks = MarksOf(graph, type);
        for (int32_t i = 0; i < ItemCount(marks); i++)
            if (FollowsData((*marks)->items[i])) return true;
    }
    return false;
}

// Fits the scales and adds plots ahead of drawing, so that programs read values that match the
// newest data. True doesn't mean that graphData exists: a graph without it returns early, and the
// caller must check.
bool TakeNewestValue(StdGraph* graph) {
    // Must be set up before the calls below, since the graph may go away during them and may not
    // be touched after that.
    const ObjWatcher lives(graph);
    if (!ShowNewestValue(graph)) return false;
    if (!(graph->objFlags & kGraphDisplayPending) || !graph->graphData) return true;
    if (graph->IsChart()) {
        ChartScalesFollow(graph);
        return bool(lives);
    }
    const AutoPlotTypes plots = GraphTypeObjectForGraph(graph);
    const int32_t count = plots ? plots->PlotCount() : 0;
    // The number of plots only grows here: data with 3 plots leaves a graph with 5 as it is.
    if (count > ItemCount(graph->graphData->plots)) SetNumPlots(graph, count);
    const void* const data = graph->owner ? graph->owner->DataPtr(graph, kDataShown) : nullptr;
    if (data && graph->objFlags & kGraphFitAll) FitGraphToData(graph, data);
    if (!lives) return false;
    if (plots && plots->HasData() && HasMarksThatFollowData(graph)) {  // such marks search for their points by pixels
        // The pixel positions must be worked out before RefreshMarks uses them.
        plots->MapToPixels();
        RefreshMarks(graph, plots.get());
    }
    return bool(lives);
}

uint32_t StdGraph::Property(PropCall& call) {
    if (!TakeNewestValue(this)) return call.Fail(kErrNoObject);
    // Handlers for graphs use graphData without a check, so calls are turned away here when it is
    // null. Properties also known to kControlRefClass may go on.
    if (!graphData && !QXObjClassPropertyInfo(kControlRefClass, call.Id()))
        return FailWithoutData("Missing graph private data", call);
    return DDO::Property(call);
}
