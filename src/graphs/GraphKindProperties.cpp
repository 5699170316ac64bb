// What each kind of graph has beside the properties of all graphs. Those of waveform graphs are the largest set, which
// XY and digital graphs have, too. Mixed-signal and intensity graphs have much of it under numbers of their own.
#include <algorithm>
#include <cmath>
#include <optional>

#include "graphs/CursorLists.h"
#include "graphs/Graph.h"
#include "graphs/GraphBuses.h"
#include "graphs/GraphClearing.h"
#include "graphs/GraphDrawing.h"
#include "graphs/GraphProperties.h"
#include "graphs/GraphScales.h"
#include "graphs/GraphSupport.h"
#include "graphs/GraphViewport.h"
#include "graphs/PlotBuses.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "graphs/TreeLegend.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/PartProperties.h"
#include "qxrt/Errors.h"
#include "qxrt/MemoryManager.h"
#include "tables/Tree.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDDataType.h"
#include "typedesc/TDTable.h"

namespace {

constexpr uint32_t kMark27 = 0x8000000;

// Whatever the number by which a class has it.
enum class GraphProp {
    Legend,
    OffScreen,
    ActivePlot,
    Plot,
    ActiveCursor,
    ActiveCursorOr0,  // 0 is allowed without cursors, too
    Cursor,
    CursorList,
    OldCursorList,
    AnnotationList,
    ActiveCursors,
    CursorLegend,
    IgnoresX0,
    IgnoresAttributes,
    FirstOfPictures,
    FreeMarks = FirstOfPictures + 3,
    Bus,
    FirstOfLegendProps = 100,
};
constexpr GraphProp Of(LegendProp which) {
    return GraphProp(int32_t(GraphProp::FirstOfLegendProps) + int32_t(which));
}

struct PropOfClass {
    uint32_t id;
    GraphProp what;
};
constexpr PropOfClass kWaveformProps[] = {
    {0x6343401, Of(LegendProp::Visible)},
    {0x6343402, GraphProp::OffScreen},
    {0x6343403, GraphProp::ActivePlot},
    {0x6343404, GraphProp::Plot},
    {0x6343405, GraphProp::ActiveCursorOr0},
    {0x6343406, GraphProp::Cursor},
    {0x6343407, GraphProp::OldCursorList},
    {0x6343408, GraphProp::ActiveCursors},
    {0x6343409, Of(LegendProp(int32_t(LegendProp::FirstOfPlace)))},
    {0x634340A, Of(LegendProp(int32_t(LegendProp::FirstOfPlace) + 1))},
    {0x634340B, Of(LegendProp(int32_t(LegendProp::FirstOfPlace) + 2))},
    {0x634340C, Of(LegendProp(int32_t(LegendProp::FirstOfSize)))},
    {0x634340D, Of(LegendProp(int32_t(LegendProp::FirstOfSize) + 1))},
    {0x634340E, Of(LegendProp(int32_t(LegendProp::FirstOfSize) + 2))},
    {0x634340F, Of(LegendProp::Rows)},
    {0x6343410, GraphProp::CursorLegend},
    {0x6343411, GraphProp::OldCursorList},
    {0x6343412, GraphProp::IgnoresX0},
    {0x6343413, GraphProp::IgnoresAttributes},
    {0x6343414, Of(LegendProp::FitsNames)},
    {0x6343415, Of(LegendProp::Disabled)},
    {0x6343416, GraphProp::FirstOfPictures},
    {0x6343417, GraphProp(int32_t(GraphProp::FirstOfPictures) + 1)},
    {0x6343418, GraphProp(int32_t(GraphProp::FirstOfPictures) + 2)},
    {0x6343419, GraphProp::AnnotationList},
    {0x634341A, GraphProp::CursorList},
    {0x634341B, GraphProp::CursorList},
    {0x634341C, GraphProp::AnnotationList},
    {0x634341D, Of(LegendProp::PlotCount)},
    {0x634341E, Of(LegendProp::ColumnsOrRows)},
    {0x634341F, Of(LegendProp::ScrollBar)},
    {0x6343420, Of(LegendProp::Checkboxes)},
    {0x6343421, Of(LegendProp::Color)},
    {0x6343422, GraphProp::FreeMarks},
    {0x1EE9D00C, GraphProp::Bus},
    {0x393E8C18, GraphProp::Bus},
};
constexpr PropOfClass kIntensityProps[] = {
    {0x6344C01, GraphProp::OffScreen},
    {0x6344C05, GraphProp::ActiveCursor},
    {0x6344C06, GraphProp::Cursor},
    {0x6344C07, GraphProp::OldCursorList},
    {0x6344C08, GraphProp::ActiveCursors},
    {0x6344C0A, GraphProp::CursorLegend},
    {0x6344C0B, GraphProp(int32_t(GraphProp::FirstOfPictures) + 2)},
    {0x6344C0C, GraphProp::AnnotationList},
    {0x6344C0D, GraphProp::CursorList},
    {0x6344C0E, GraphProp::AnnotationList},
    {0x6344C0F, GraphProp::CursorList},
    {0x6344C10, GraphProp::FreeMarks},
};
constexpr PropOfClass kMixedProps[] = {
    {0x393E8C01, GraphProp::OffScreen},
    {0x393E8C02, GraphProp::ActivePlot},
    {0x393E8C03, GraphProp::Plot},
    {0x393E8C04, GraphProp::ActiveCursor},
    {0x393E8C05, GraphProp::Cursor},
    {0x393E8C06, GraphProp::CursorList},
    {0x393E8C07, GraphProp::AnnotationList},
    {0x393E8C08, GraphProp::ActiveCursors},
    {0x393E8C09, GraphProp::CursorLegend},
    {0x393E8C0A, GraphProp::IgnoresX0},
    {0x393E8C0B, GraphProp::IgnoresAttributes},
    {0x393E8C0D, GraphProp::FirstOfPictures},
    {0x393E8C0E, GraphProp(int32_t(GraphProp::FirstOfPictures) + 1)},
    {0x393E8C0F, GraphProp(int32_t(GraphProp::FirstOfPictures) + 2)},
    {0x393E8C11, GraphProp::CursorList},
    {0x393E8C12, GraphProp::AnnotationList},
    {0x393E8C1A, GraphProp::FreeMarks},
};
template <size_t N>
std::optional<GraphProp> Find(const PropOfClass (&props)[N], uint32_t id) {
    for (const PropOfClass& prop : props)
        if (prop.id == id) return prop.what;
    return {};
}

// Flattened pictures of the current plot area: behind the grid, before it, and before the plots.
uint32_t PictureProperty(StdGraph* graph, int32_t which, PropCall& call) {
    constexpr int32_t kGraphDataType = 452, kImagesElement = 6;
    constexpr LStrHandle PlotImages::*kPictures[] = {&PlotImages::plotPicBg, &PlotImages::plotPicMg,
                                                     &PlotImages::plotPicFg};
    const TDImpPtr& type = call.prop->type;
    if (type.TypeCode() != kTCString && !type.IsPict()) return call.Fail(kErrBadArg);
    GraphPrivateData& data = *graph->graphData;
    const int32_t area = graph->graphType == kMixedSignalGraph ? data.activePort : 0;
    if (!call.IsRead() && !data.images) {
        const TDImpPtr& element =
            GetEltTDRFromContainer(GetEltTDR(LazyInitTDRTableEntry(kGraphDataType), kImagesElement));
        if (SetArraySize(element, reinterpret_cast<UHandle*>(&data.images), std::max(GetPlotAreaBounds(graph), 1)))
            return call.Fail(kErrNoMemory);
    }
    PlotImages* const images = ItemAt(data.images, area);
    if (!images || !call.prop->data) return 0;
    LStrHandle& picture = images->*kPictures[which];
    if (call.IsRead()) {
        const MgErr err = call.Give(picture ? *picture : nullptr);
        return err ? call.Fail(err) | kReplyFailed : 0;
    }
    const LStrHandle* const text = call.String();
    if (!text) return 0;
    const LStrHandle given = *text;
    const int32_t size = given ? (*given)->cnt : 0;
    if (const MgErr err = LStrFromPtr(&picture, size, size ? (*given)->str : nullptr)) return call.Fail(err);
    return RedrawWhole(graph);
}

uint32_t MarksProperty(StdGraph* graph, GraphProp what, PropCall& call) {
    const QXDataPtr value = call.Value();
    if (!value.data) return 0;
    const MarkType type = what == GraphProp::AnnotationList ? kAnnotationMarks : kCursorMarks;
    MgErr err;
    if (what == GraphProp::ActiveCursors)
        err = call.IsRead() ? GetActiveCursors(graph, value) : SetActiveCursors(graph, value);
    else
        err = call.IsRead() ? ReadCursors(graph, value, type) : WriteCursors(graph, value, type, !call.suppressDraw);
    if (err) return call.Fail(err);
    return call.IsRead() ? 0 : uint32_t{kReplyLookChanged};
}

uint32_t KnownProperty(StdGraph* graph, GraphProp what, PropCall& call) {
    GraphPrivateData& data = *graph->graphData;
    switch (what) {
        case GraphProp::OffScreen:
            return FlagProperty(graph, kGraphOffScreen, call);
        case GraphProp::ActivePlot:
            return IndexProperty(&graph->activePlot, ItemCount(data.plots), call);
        case GraphProp::Plot:
            return PlotRefProperty(graph, graph->activePlot, call);
        case GraphProp::ActiveCursor:
            return IndexProperty(&data.activeCursor, ItemCount(data.cursors), call);
        case GraphProp::ActiveCursorOr0:
            return IndexProperty(&data.activeCursor, std::max(ItemCount(data.cursors), 1), call);
        case GraphProp::Cursor:
            return CursorRefProperty(graph, call);
        case GraphProp::CursorLegend:
            if (call.IsRead()) return call.Give(!PartIsHidden(graph, kCursorLegendPart));
            return ShowGraphLegendPart(graph, kCursorLegendItem, call.TakeBool());
        case GraphProp::IgnoresX0:
            if (call.IsRead()) return call.Give((graph->objFlags & kGraphIgnoresX0) != 0);
            return SetGraphIgnoresX0(graph, call.TakeBool());
        case GraphProp::IgnoresAttributes:
            return FlagProperty(graph, kGraphUsesAttributes, call, true, true);
        case GraphProp::FreeMarks:
            return FlagProperty(graph, kGraphFreeMarks, call);
        case GraphProp::Bus:
            return BusRefProperty(graph, call);
        case GraphProp::CursorList:
        case GraphProp::OldCursorList:
        case GraphProp::AnnotationList:
        case GraphProp::ActiveCursors:
            return MarksProperty(graph, what, call);
        default:
            break;
    }
    if (what >= GraphProp::FirstOfLegendProps)
        return PlotLegendProperty(graph, LegendProp(int32_t(what) - int32_t(GraphProp::FirstOfLegendProps)), call);
    return PictureProperty(graph, int32_t(what) - int32_t(GraphProp::FirstOfPictures), call);
}

// XY graphs: the kind of grid, and three marks of it.
uint32_t XYGraphProperty(StdGraph* graph, PropCall& call) {
    const uint32_t which = call.Id() - 0x2DB0B000;
    uint32_t& flags = graph->graphData->flags;
    if (which) {
        const uint32_t flag = GraphPrivateData::kShowsSpecialGrid << (which - 1);
        const bool isSet = flags & flag;
        if (call.IsRead()) return call.Give(isSet);
        if (call.TakeBool() == isSet) return 0;
        flags ^= flag;
        return RedrawWhole(graph);
    }
    const int32_t kind = IsSpecialXYType(graph->graphType) ? graph->graphType - kFirstSpecialXYGraph + 1 : 0;
    if (call.IsRead()) return call.Give(kind);
    const int32_t wanted = call.TakeInt32();
    if (wanted == kind) return 0;
    const bool isKind = wanted >= 0 && wanted <= kLastSpecialXYGraph - kFirstSpecialXYGraph;
    graph->graphType = int16_t(!isKind ? kLastSpecialXYGraph : wanted ? kFirstSpecialXYGraph + wanted - 1 : kXYGraph);
    if (!wanted) flags |= GraphPrivateData::kMark30;
    return RedrawWhole(graph);
}

uint32_t ActiveBusProperty(StdGraph* graph, bool ignoresNegative, PropCall& call) {
    if (!call.IsRead() && ignoresNegative && call.TakeInt32() < 0) return 0;
    return IndexProperty(&graph->activeBus, CountBuses(graph->graphData->buses), call);
}

// Whether the plots of the active bus are listed, too. A digital y scale has a row for each one that is.
uint32_t BusRowProperty(StdGraph* graph, bool trueIfOpen, PropCall& call) {
    const int32_t bus = NthBusRecord(graph->graphData->buses, graph->activeBus, false);
    const std::string tag = TagOfLegendRow({bus, -1});
    Tree* tree = nullptr;
    int32_t item = -1, area = 0;
    for (; item < 0; area++) {
        Part* const part = FindPart(graph, kTreeLegendPart, area);
        if (!ObjIsKindOf(part, kTreeClass)) return call.IsRead() ? call.Give(false) : 0;
        tree = static_cast<Tree*>(part);
        item = tree->Items().Find(tag);
    }
    const bool isOpen = !(tree->Items().At(item).flags & TreeItem::kClosed);
    if (call.IsRead()) return call.Give(isOpen == trueIfOpen);
    if ((call.TakeBool() == trueIfOpen) == isOpen) return 0;
    const int32_t before = tree->Items().RowCount();
    tree->SetOpen(item, !isOpen);
    YScaleFollowsRows(graph, area - 1, tree->Items().RowCount() - before);
    return RedrawWhole(graph);
}

uint32_t DigitalGraphProperty(StdGraph* graph, PropCall& call) {
    switch (call.Id()) {
        case 0x1EE9D000:
            return FlagProperty(graph, kMark27, call);
        case 0x1EE9D007: {
            const bool uses = graph->objFlags & kGraphTreeLegend;
            if (call.IsRead()) return call.Give(uses);
            if (call.TakeBool() == uses) return RedrawWhole(graph);
            UseTreeLegend(graph, !uses);
            return RedrawWhole(graph) | kReplyResized;
        }
        case 0x1EE9D008:
            if (call.IsRead()) return call.Give((graph->objFlags & kGraphShowsBuses) != 0);
            UseBusList(graph, call.TakeBool());
            return RedrawWhole(graph);
        case 0x1EE9D009:
            return ActiveBusProperty(graph, false, call);
        case 0x1EE9D00B:
            return BusRowProperty(graph, false, call);
        default:
            return call.Fail(kErrNoObjectProperty);
    }
}

uint32_t ViewportSizeProperty(StdGraph* graph, PropPair which, PropCall& call) {
    constexpr int32_t kLeast = 10, kMost = 16000;
    const Part* const viewport = FindPart(graph, kViewportPart);
    if (!viewport) return call.Fail(kErrNoPart);
    const int32_t oldWidth = RectWidth(&viewport->bounds), oldHeight = RectHeight(&viewport->bounds);
    int32_t width = oldWidth, height = oldHeight;
    if (call.IsRead()) return GivePair(call, which, width, height);
    TakePair(call, which, &width, &height);
    if (which != kSecondOfPair) width = std::clamp(width, kLeast, kMost);
    if (which != kFirstOfPair) height = std::clamp(height, kLeast, kMost);
    if (width == oldWidth && height == oldHeight) return 0;
    GrowViewport(graph, width - oldWidth, height - oldHeight);
    return kReplyRedrawn | kReplyLookChanged | kReplyResized;
}

uint32_t MixedSignalGraphProperty(StdGraph* graph, PropCall& call) {
    const uint32_t id = call.Id();
    switch (id) {
        case 0x393E8C00:
            if (!FindPart(graph, kLegendAreaPart)) return call.Fail(MissingData("mixed graph missing legend area"));
            if (call.IsRead()) return call.Give(!PartIsHidden(graph, kLegendAreaPart));
            return ShowMixedSignalLegend(graph, call.TakeBool());
        case 0x393E8C0C: {
            Part* const first = FindPart(graph, kTreeLegendPart);
            if (!first) return call.Fail(kErrNoPart);
            if (call.IsRead()) return call.Give((first->objFlags & kObjDisabled) != 0);
            for (int32_t i = 0; Part* const tree = FindPart(graph, kTreeLegendPart, i); i++)
                tree->objFlags = call.TakeBool() ? tree->objFlags | kObjDisabled : tree->objFlags & ~kObjDisabled;
            return 0;
        }
        case 0x393E8C10:
            return IndexProperty(&graph->graphData->activePort, GetPlotAreaBounds(graph), call);
        case 0x393E8C13:
        case 0x393E8C14:
        case 0x393E8C15:
            return ViewportSizeProperty(graph, PropPair(id - 0x393E8C13), call);
        case 0x393E8C16:
            return ActiveBusProperty(graph, true, call);
        case 0x393E8C17:
            return BusRowProperty(graph, true, call);
        case 0x393E8C19:
            return FlagProperty(graph, kGraphShowsBuses, call, false, true);
        default:
            return call.Fail(kErrNoObjectProperty);
    }
}

constexpr PropRow kWaveformRows[] = {
    {0x6343401, 0x6343402, kPropBool, kPropStateFlags},    {0x6343403, 0x6343403, kPropI32, kPropStateFlags},
    {0x6343404, 0x6343404, kPropPlotRef, kPropRefFlags},   {0x6343405, 0x6343405, kPropI32, kPropStateFlags},
    {0x6343406, 0x6343406, kPropCursorRef, kPropRefFlags}, {0x6343407, 0x6343409, kPropAnyType, kPropStateFlags},
    {0x634340A, 0x634340B, kPropI32, kPropLookFlags},      {0x634340C, 0x634340C, kPropAnyType, kPropLookFlags},
    {0x634340D, 0x634340F, kPropU32, kPropLookFlags},      {0x6343410, 0x6343410, kPropBool, kPropStateFlags},
    {0x6343411, 0x6343411, kPropAnyType, kPropStateFlags}, {0x6343412, 0x6343415, kPropBool, kPropLookFlags},
    {0x6343416, 0x634341C, kPropAnyType, kPropLookFlags},  {0x634341D, 0x634341E, kPropU32, kPropLookFlags},
    {0x634341F, 0x6343420, kPropBool, kPropLookFlags},     {0x6343421, 0x6343421, kPropU32, kPropLookFlags},
    {0x6343422, 0x6343422, kPropBool, kPropLookFlags},
};
constexpr PropRow kIntensityRows[] = {
    {0x6344C01, 0x6344C01, kPropBool, kPropLookFlags},
    {0x6344C02, 0x6344C02, kPropColorGraphScaleRef, kPropRefFlags},
    {0x6344C03, 0x6344C03, kPropBool, kPropLookFlags},
    {0x6344C04, 0x6344C04, kPropAnyType, kPropLookFlags},
    {0x6344C05, 0x6344C05, kPropI32, kPropStateFlags},
    {0x6344C06, 0x6344C06, kPropCursorRef, kPropRefFlags},
    {0x6344C07, 0x6344C09, kPropAnyType, kPropStateFlags},
    {0x6344C0A, 0x6344C0A, kPropBool, kPropStateFlags},
    {0x6344C0B, 0x6344C0F, kPropAnyType, kPropStateFlags},
    {0x6344C10, 0x6344C10, kPropBool, kPropLookFlags},
};
constexpr PropRow kXYRows[] = {
    {0x2DB0B000, 0x2DB0B000, kPropI32, kPropLookFlags},
    {0x2DB0B001, 0x2DB0B003, kPropBool, kPropLookFlags},
};
constexpr PropRow kDigitalRows[] = {
    {0x1EE9D000, 0x1EE9D000, kPropBool, kPropLookFlags},  {0x1EE9D007, 0x1EE9D008, kPropBool, kPropLookFlags},
    {0x1EE9D009, 0x1EE9D009, kPropI32, kPropStateFlags},  {0x1EE9D00B, 0x1EE9D00B, kPropBool, kPropStateFlags},
    {0x1EE9D00C, 0x1EE9D00C, kPropBusRef, kPropRefFlags},
};
constexpr PropRow kMixedRows[] = {
    {0x393E8C00, 0x393E8C01, kPropBool, kPropStateFlags},    {0x393E8C02, 0x393E8C02, kPropI32, kPropStateFlags},
    {0x393E8C03, 0x393E8C03, kPropPlotRef, kPropRefFlags},   {0x393E8C04, 0x393E8C04, kPropI32, kPropStateFlags},
    {0x393E8C05, 0x393E8C05, kPropCursorRef, kPropRefFlags}, {0x393E8C06, 0x393E8C08, kPropAnyType, kPropStateFlags},
    {0x393E8C09, 0x393E8C0C, kPropBool, kPropLookFlags},     {0x393E8C0D, 0x393E8C0F, kPropAnyType, kPropLookFlags},
    {0x393E8C10, 0x393E8C10, kPropI32, kPropStateFlags},     {0x393E8C11, 0x393E8C13, kPropAnyType, kPropStateFlags},
    {0x393E8C14, 0x393E8C16, kPropI32, kPropStateFlags},     {0x393E8C17, 0x393E8C17, kPropBool, kPropStateFlags},
    {0x393E8C18, 0x393E8C18, kPropBusRef, kPropRefFlags},    {0x393E8C19, 0x393E8C1A, kPropBool, kPropLookFlags},
};
const PropRows gProperties[] = {{kWaveformGraphClass, kWaveformRows},
                                {kIntensityGraphClass, kIntensityRows},
                                {kXYGraphClass, kXYRows},
                                {kDigitalGraphClass, kDigitalRows},
                                {kMixedSignalGraphClass, kMixedRows}};

}  // namespace

uint32_t IntensityGraphProperty(StdGraph* graph, PropCall& call) {
    const uint32_t id = call.Id();
    if (id < 0x6344C01 || id > 0x6344C10) return GraphChartProperty(graph, call);
    if (!graph->graphData) return FailWithoutData("Missing graph private data", call);
    if (!FindScale(graph, kZScalePart)) return FailWithoutData("IGraph has no zscale", call);
    uint32_t reply;
    if (IntensityGraphColorsProperty(graph, call, &reply)) return reply;
    const std::optional<GraphProp> known = Find(kIntensityProps, id);
    return known ? KnownProperty(graph, *known, call) : call.Fail(kErrNoObjectProperty);
}

uint32_t WaveformGraphProperty(StdGraph* graph, PropCall& call) {
    const uint32_t id = call.Id();
    const bool isXY = id >= 0x2DB0B000 && id <= 0x2DB0B003, isDigital = id >= 0x1EE9D000 && id < 0x1EE9D00C,
               isMixed = id >= 0x393E8C00 && id <= 0x393E8C1A;
    std::optional<GraphProp> known = Find(kWaveformProps, id);
    if (!known && isMixed) known = Find(kMixedProps, id);
    if (!known && !isXY && !isDigital && !isMixed) return GraphChartProperty(graph, call);
    if (!graph->graphData) return FailWithoutData("Missing plot private data", call);
    if (known) return KnownProperty(graph, *known, call);
    if (isXY) return XYGraphProperty(graph, call);
    return isDigital ? DigitalGraphProperty(graph, call) : MixedSignalGraphProperty(graph, call);
}
