// The properties that each kind of graph has besides those of all graphs. Waveform graphs have the largest set, which
// XY and digital graphs share. Mixed-signal and intensity graphs have many of the same properties under other numbers.
#include <algorithm>
#include <cmath>

#include "graphs/CursorLists.h"
#include "graphs/Graph.h"
#include "graphs/GraphBuses.h"
#include "graphs/GraphClearing.h"
#include "graphs/GraphDrawing.h"
#include "graphs/GraphProperties.h"
#include "graphs/GraphScales.h"
#include "graphs/GraphSupport.h"
#include "graphs/GraphViewport.h"
#include "graphs/PlotAreaPlaces.h"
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

// Bit 27 by itself (1 << 27). The first row of kDigitalRows hands it to FlagProperty as the flag
// to read or write.
constexpr uint32_t kMark27 = 0x8000000;

// Flattened pictures in the current plot area: behind the grid, in front of it, and in front of the plots.
uint32_t PictureProperty(StdGraph* graph, int32_t which, PropCall& call) {
    constexpr int32_t kGraphDataType = 452, kImagesElement = 6;
    // Indexed by which without a check, so which must be 0, 1 or 2. The entries must stay in the
    // order of the consecutive property numbers in the waveform and mixed tables. The intensity
    // table passes a fixed 2, which is plotPicFg.
    constexpr LStrHandle PlotImages::*kPictures[] = {&PlotImages::plotPicBg, &PlotImages::plotPicMg,
                                                     &PlotImages::plotPicFg};
    const TDImpPtr& type = call.prop->type;
    // Both strings and pictures are accepted, because a flattened picture is handled below as
    // plain string bytes.
    if (type.TypeCode() != kTCString && !type.IsPict()) return call.Fail(kErrBadArg);
    GraphPrivateData& data = *graph->graphData;
    // Only a mixed-signal graph chooses among plot areas here, with the index that ActivePlotArea
    // sets. Other kinds keep their pictures in element 0.
    const int32_t area = graph->graphType == kMixedSignalGraph ? data.activePort : 0;
    // The array is made by the first write. A read never makes it, so asking for a picture doesn't
    // change the graph.
    if (!call.IsRead() && !data.images) {
        const TDImpPtr& element =
            GetEltTDRFromContainer(GetEltTDR(LazyInitTDRTableEntry(kGraphDataType), kImagesElement));
        // One element for each plot area, and at least one, so that element 0 exists even if the
        // count comes back as 0.
        if (SetArraySize(element, reinterpret_cast<UHandle*>(&data.images), std::max(GetPlotAreaBounds(graph), 1)))
            return call.Fail(kErrNoMemory);
    }
    PlotImages* const images = ItemAt(data.images, area);
    // A read before any picture was written ends here, as does a call without data: it returns 0,
    // with no error and without calling Give.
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
    // The graph doesn't keep the caller's handle: only its bytes and their count go into the
    // graph's own string. A null or empty string becomes size 0 with a null pointer, which empties
    // the picture.
    if (const MgErr err = LStrFromPtr(&picture, size, size ? (*given)->str : nullptr)) return call.Fail(err);
    return RedrawWhole(graph);
}

// Shared ending of Marks and ActiveCursors: an error becomes the failure of the call, a read that
// worked needs no further reply, and a write that worked reports a changed look.
uint32_t AfterMarks(MgErr err, PropCall& call) {
    if (err) return call.Fail(err);
    return call.IsRead() ? 0 : uint32_t{kReplyLookChanged};
}
uint32_t Marks(StdGraph* graph, MarkType type, PropCall& call) {
    const QXDataPtr value = call.Value();
    if (!value.data) return 0;
    // The type of mark comes from the table row, so the same code serves cursors and annotations.
    // A write also passes on whether it may draw, which is the reverse of suppressDraw.
    return AfterMarks(
        call.IsRead() ? ReadCursors(graph, value, type) : WriteCursors(graph, value, type, !call.suppressDraw), call);
}
// Works like Marks, but without a mark type and without passing on suppressDraw.
uint32_t ActiveCursors(StdGraph* graph, PropCall& call) {
    const QXDataPtr value = call.Value();
    if (!value.data) return 0;
    return AfterMarks(call.IsRead() ? GetActiveCursors(graph, value) : SetActiveCursors(graph, value), call);
}
// The number of plots goes along as the limit for the index. The field's address is passed because
// the same call serves reading and writing.
uint32_t ActivePlot(StdGraph* graph, PropCall& call) {
    return IndexProperty(&graph->activePlot, ItemCount(graph->graphData->plots), call);
}
// least 1: index 0 is allowed even when there are no cursors.
uint32_t ActiveCursor(StdGraph* graph, int32_t least, PropCall& call) {
    GraphPrivateData& data = *graph->graphData;
    // With no cursors the limit is 1 for the waveform row, which passes 1, and 0 for the intensity
    // and mixed rows, which pass 0. With three cursors it is 3 for all of them.
    return IndexProperty(&data.activeCursor, std::max(ItemCount(data.cursors), least), call);
}
uint32_t CursorLegendShows(StdGraph* graph, PropCall& call) {
    // The part knows whether it is hidden while the property says whether it shows, hence the
    // negation.
    if (call.IsRead()) return call.Give(!PartIsHidden(graph, kCursorLegendPart));
    return ShowGraphLegendPart(graph, kCursorLegendItem, call.TakeBool());
}
uint32_t IgnoresX0(StdGraph* graph, PropCall& call) {
    if (call.IsRead()) return call.Give((graph->objFlags & kGraphIgnoresX0) != 0);
    return SetGraphIgnoresX0(graph, call.TakeBool());
}

// For XY graphs: the kind of grid, and three of its settings.
uint32_t GridMark(StdGraph* graph, uint32_t place, PropCall& call) {
    uint32_t& flags = graph->graphData->flags;
    // place 0, 1 and 2 select kShowsSpecialGrid and the two bits above it. Those three flags must
    // therefore stay adjacent and in the order of properties 0x2DB0B001 to 0x2DB0B003.
    const uint32_t flag = GraphPrivateData::kShowsSpecialGrid << place;
    const bool isSet = flags & flag;
    if (call.IsRead()) return call.Give(isSet);
    if (call.TakeBool() == isSet) return 0;
    // The wanted value is known to differ from the present one here, so flipping the bit sets it
    // correctly. Without the test above, writing true twice would clear it.
    flags ^= flag;
    return RedrawWhole(graph);
}
uint32_t GridKind(StdGraph* graph, PropCall& call) {
    // Kind 0 is any graph type that is not special, and the special types count from 1. The second
    // special type, kFirstSpecialXYGraph + 1, thus reads as 2, and writing 2 leads back to it.
    const int32_t kind = IsSpecialXYType(graph->graphType) ? graph->graphType - kFirstSpecialXYGraph + 1 : 0;
    if (call.IsRead()) return call.Give(kind);
    const int32_t wanted = call.TakeInt32();
    if (wanted == kind) return 0;
    // The highest kind number, one above this limit, also counts as no kind here but still ends at
    // kLastSpecialXYGraph, as it should. Negative numbers and numbers that are too large become
    // that last type too, without an error.
    const bool isKind = wanted >= 0 && wanted <= kLastSpecialXYGraph - kFirstSpecialXYGraph;
    graph->graphType = int16_t(!isKind ? kLastSpecialXYGraph : wanted ? kFirstSpecialXYGraph + wanted - 1 : kXYGraph);
    // Going back to kind 0 also turns the Cartesian grid on. Choosing a special kind leaves that
    // flag as it is.
    if (!wanted) graph->graphData->flags |= GraphPrivateData::kCartesianGrid;
    return RedrawWhole(graph);
}

uint32_t ActiveBusProperty(StdGraph* graph, bool ignoresNegative, PropCall& call) {
    // The mixed-signal row passes true, so writing a negative bus there does nothing and reports
    // no error. The digital row passes false and leaves a negative number to IndexProperty.
    if (!call.IsRead() && ignoresNegative && call.TakeInt32() < 0) return 0;
    return IndexProperty(&graph->activeBus, CountBuses(graph->graphData->buses), call);
}

// Opens or closes the active bus in the legend tree. A digital y scale has a row for each visible plot.
uint32_t BusRowProperty(StdGraph* graph, bool trueIfOpen, PropCall& call) {
    // activeBus counts buses, while the legend's tags are made from record numbers, so it has to
    // be converted before the row can be looked up.
    const int32_t bus = NthBusRecord(graph->graphData->buses, graph->activeBus, false);
    const std::string tag = TagOfLegendRow({bus, -1});
    Tree* tree = nullptr;
    int32_t item = -1, area = 0;
    // Tries the legend tree of each plot area in turn until one has the row. The increment also
    // runs after the round that finds it, so area ends one too high: a row found in area 1 leaves
    // area at 2.
    for (; item < 0; area++) {
        Part* const part = FindPart(graph, kTreeLegendPart, area);
        // No more trees, so the bus has no row. A read then gives false whatever trueIfOpen is,
        // and a write does nothing.
        if (!ObjIsKindOf(part, kTreeClass)) return call.IsRead() ? call.Give(false) : 0;
        tree = static_cast<Tree*>(part);
        item = tree->Items().Find(tag);
    }
    const bool isOpen = !(tree->Items().At(item).flags & TreeItem::kClosed);
    // trueIfOpen tells what true means to the caller: open for the mixed-signal property, closed
    // for the digital one.
    if (call.IsRead()) return call.Give(isOpen == trueIfOpen);
    // The inner comparison turns the given value into "should be open". With trueIfOpen false,
    // writing true gives false, so an open row goes on to be closed and a closed one returns here.
    if ((call.TakeBool() == trueIfOpen) == isOpen) return 0;
    // Must be read before SetOpen, because the y scale is told the difference. If the count falls
    // from 12 to 4, it is told -8.
    const int32_t before = tree->Items().RowCount();
    tree->SetOpen(item, !isOpen);
    // area - 1 undoes the loop's last increment, so that the scale belongs to the plot area whose
    // tree was changed.
    YScaleFollowsRows(graph, area - 1, tree->Items().RowCount() - before);
    return RedrawWhole(graph);
}

uint32_t HasTree(StdGraph* graph, PropCall& call) {
    const bool uses = graph->objFlags & kGraphTreeLegend;
    if (call.IsRead()) return call.Give(uses);
    // Writing the present value still redraws the graph, but the legend isn't switched and no new
    // size is reported.
    if (call.TakeBool() == uses) return RedrawWhole(graph);
    UseTreeLegend(graph, !uses);
    return RedrawWhole(graph) | kReplyResized;
}
uint32_t ShowsBuses(StdGraph* graph, PropCall& call) {
    if (call.IsRead()) return call.Give((graph->objFlags & kGraphShowsBuses) != 0);
    // Called even when the value is the present one. The mixed-signal graph's property for the
    // same flag goes through FlagProperty instead.
    UseBusList(graph, call.TakeBool());
    return RedrawWhole(graph);
}

// Serves the size as a pair, the width alone and the height alone, chosen by which. A write turns
// the wanted size into growth from the present bounds, because GrowViewport takes differences.
uint32_t ViewportSizeProperty(StdGraph* graph, PropPair which, PropCall& call) {
    constexpr int32_t kLeast = 10, kMost = 16000;
    const Part* const viewport = FindPart(graph, kViewportPart);
    if (!viewport) return call.Fail(kErrNoPart);
    const int32_t oldWidth = RectWidth(&viewport->bounds), oldHeight = RectHeight(&viewport->bounds);
    int32_t width = oldWidth, height = oldHeight;
    if (call.IsRead()) return GivePair(call, which, width, height);
    // Both values start as the present size, so the one that which leaves out keeps its value and
    // later counts as no growth.
    TakePair(call, which, &width, &height);
    // Only a dimension that is being set is limited: a width of 5 becomes 10 and one of 20000
    // becomes 16000. Setting the width alone thus never changes the height, even one outside the
    // limits.
    if (which != kSecondOfPair) width = std::clamp(width, kLeast, kMost);
    if (which != kFirstOfPair) height = std::clamp(height, kLeast, kMost);
    if (width == oldWidth && height == oldHeight) return 0;
    GrowViewport(graph, width - oldWidth, height - oldHeight);
    // Must come after GrowViewport, since the scroll position has to be applied to the new size.
    ScrollViewport(graph, StateOfViewport(graph).value);  // plot areas that were scrolled beyond the end come back
    return kReplyRedrawn | kReplyLookChanged | kReplyResized;
}

uint32_t LegendAreaShows(StdGraph* graph, PropCall& call) {
    // Tested before the read, so that a graph without this part reports an error instead of a
    // hidden legend.
    if (!FindPart(graph, kLegendAreaPart)) return call.Fail(MissingData("mixed graph missing legend area"));
    if (call.IsRead()) return call.Give(!PartIsHidden(graph, kLegendAreaPart));
    return ShowMixedSignalLegend(graph, call.TakeBool());
}
uint32_t TreesDisabled(StdGraph* graph, PropCall& call) {
    Part* const first = FindPart(graph, kTreeLegendPart);
    if (!first) return call.Fail(kErrNoPart);
    // The first tree answers for all of them, which holds as long as they are switched together,
    // as the loop below does.
    if (call.IsRead()) return call.Give((first->objFlags & kObjDisabled) != 0);
    // Mixed-signal graphs can have several legend trees, numbered from 0 without gaps as far as
    // this loop is concerned: it ends at the first number that has no tree.
    for (int32_t i = 0; Part* const tree = FindPart(graph, kTreeLegendPart, i); i++)
        tree->objFlags = call.TakeBool() ? tree->objFlags | kObjDisabled : tree->objFlags & ~kObjDisabled;
    return 0;
}
uint32_t ActivePlotArea(StdGraph* graph, PropCall& call) {
    // The index set here also decides which plot area's pictures PictureProperty reads and writes.
    return IndexProperty(&graph->graphData->activePort, GetPlotAreaBounds(graph), call);
}

// Each row has a property number, or the first and last of a range, then its handler and, where
// given, its data type and flags. The template arguments of By are fixed for the row. A row with a
// range leaves the handler's index open, as PictureProperty does here. Several numbers may share
// one handler, as the four for cursor marks do.
constexpr PropRow kWaveformRows[] = {
    {0x6343401, By<PlotLegendProperty, LegendProp::Visible>, kPropBool, kPropStateFlags},
    {0x6343402, By<FlagProperty, kGraphOffScreen, false, false>, kPropBool, kPropStateFlags},
    {0x6343403, By<ActivePlot>, kPropI32, kPropStateFlags | kPropChoosesPart | kPropOfPlot},
    {0x6343404, By<PlotRefProperty>, kPropPlotRef, kPropRefFlags | kPropOfPlot},
    {0x6343405, By<ActiveCursor, 1>, kPropI32, kPropStateFlags | kPropChoosesPart | kPropOfCursor},
    {0x6343406, By<CursorRefProperty>, kPropCursorRef, kPropRefFlags | kPropOfCursor},
    {0x6343407, By<Marks, kCursorMarks>, kPropAnyType, kPropStateFlags},
    {0x6343408, By<ActiveCursors>, kPropAnyType, kPropStateFlags},
    {0x6343409, By<PlotLegendProperty, LegendProp::Place>, kPropAnyType, kPropStateFlags | kPropToldLast},
    {0x634340A, By<PlotLegendProperty, LegendProp::Left>, kPropI32, kPropLookFlags | kPropToldLast},
    {0x634340B, By<PlotLegendProperty, LegendProp::Top>, kPropI32, kPropLookFlags | kPropToldLast},
    {0x634340C, By<PlotLegendProperty, LegendProp::Size>},
    {0x634340D, By<PlotLegendProperty, LegendProp::Width>, kPropU32},
    {0x634340E, By<PlotLegendProperty, LegendProp::Height>, kPropU32},
    {0x634340F, By<PlotLegendProperty, LegendProp::Rows>, kPropU32},
    {0x6343410, By<CursorLegendShows>, kPropBool, kPropStateFlags},
    {0x6343411, By<Marks, kCursorMarks>, kPropAnyType, kPropStateFlags},
    {0x6343412, By<IgnoresX0>, kPropBool},
    {0x6343413, By<FlagProperty, kGraphUsesAttributes, true, true>, kPropBool},
    {0x6343414, By<PlotLegendProperty, LegendProp::FitsNames>, kPropBool},
    {0x6343415, By<PlotLegendProperty, LegendProp::Disabled>, kPropBool},
    {0x6343416, 0x6343418, By<PictureProperty>},
    {0x6343419, By<Marks, kAnnotationMarks>, kPropAnyType, kPropStateFlags},
    {0x634341A, 0x634341B, By<Marks, kCursorMarks>, kPropAnyType, kPropStateFlags},
    {0x634341C, By<Marks, kAnnotationMarks>, kPropAnyType, kPropStateFlags},
    {0x634341D, By<PlotLegendProperty, LegendProp::PlotCount>, kPropU32},
    {0x634341E, By<PlotLegendProperty, LegendProp::ColumnsOrRows>, kPropU32},
    {0x634341F, By<PlotLegendProperty, LegendProp::ScrollBar>, kPropBool},
    {0x6343420, By<PlotLegendProperty, LegendProp::Checkboxes>, kPropBool},
    {0x6343421, By<PlotLegendProperty, LegendProp::Color>, kPropU32},
    {0x6343422, By<FlagProperty, kGraphFreeMarks, false, false>, kPropBool},
};
// Compared with the waveform table, only the picture in front of the plots can be reached, and
// ActiveCursor gets 0, so index 0 isn't let through when there are no cursors.
constexpr PropRow kIntensityRows[] = {
    {0x6344C01, By<FlagProperty, kGraphOffScreen, false, false>, kPropBool},
    {0x6344C02, By<ZScaleRefProperty>, kPropColorGraphScaleRef, kPropRefFlags},
    {0x6344C03, By<UsesTableProperty>, kPropBool},
    {0x6344C04, By<ColorTableProperty>},
    {0x6344C05, By<ActiveCursor, 0>, kPropI32, kPropStateFlags | kPropChoosesPart | kPropOfCursor},
    {0x6344C06, By<CursorRefProperty>, kPropCursorRef, kPropRefFlags | kPropOfCursor},
    {0x6344C07, By<Marks, kCursorMarks>, kPropAnyType, kPropStateFlags},
    {0x6344C08, By<ActiveCursors>, kPropAnyType, kPropStateFlags},
    {0x6344C09, By<ZScaleSettingsProperty>, kPropAnyType, kPropStateFlags},
    {0x6344C0A, By<CursorLegendShows>, kPropBool, kPropStateFlags},
    {0x6344C0B, By<PictureProperty, 2>, kPropAnyType, kPropStateFlags},
    {0x6344C0C, By<Marks, kAnnotationMarks>, kPropAnyType, kPropStateFlags},
    {0x6344C0D, By<Marks, kCursorMarks>, kPropAnyType, kPropStateFlags},
    {0x6344C0E, By<Marks, kAnnotationMarks>, kPropAnyType, kPropStateFlags},
    {0x6344C0F, By<Marks, kCursorMarks>, kPropAnyType, kPropStateFlags},
    {0x6344C10, By<FlagProperty, kGraphFreeMarks, false, false>, kPropBool},
};
constexpr PropRow kXYRows[] = {
    {0x2DB0B000, By<GridKind>, kPropI32},
    {0x2DB0B001, 0x2DB0B003, By<GridMark>, kPropBool},
};
// The bus handlers get false here: a negative active bus isn't silently ignored, and true for
// 0x1EE9D00B means that the bus is closed. kMixedRows passes true to the same two handlers, so the
// arguments can't be exchanged.
constexpr PropRow kDigitalRows[] = {
    {0x1EE9D000, By<FlagProperty, kMark27, false, false>, kPropBool},
    {0x1EE9D007, By<HasTree>, kPropBool},
    {0x1EE9D008, By<ShowsBuses>, kPropBool},
    {0x1EE9D009, By<ActiveBusProperty, false>, kPropI32, kPropStateFlags | kPropChoosesPart | kPropOfBus},
    {0x1EE9D00B, By<BusRowProperty, false>, kPropBool, kPropStateFlags | kPropOfBus},
    {0x1EE9D00C, By<BusRefProperty>, kPropBusRef, kPropRefFlags | kPropOfBus},
};
// The picture rows carry kPropOfPlotArea because they act on the plot area chosen through
// 0x393E8C10. The three viewport rows share one handler and differ only in which part of the size
// they name.
constexpr PropRow kMixedRows[] = {
    {0x393E8C00, By<LegendAreaShows>, kPropBool, kPropStateFlags},
    {0x393E8C01, By<FlagProperty, kGraphOffScreen, false, false>, kPropBool, kPropStateFlags},
    {0x393E8C02, By<ActivePlot>, kPropI32, kPropStateFlags | kPropChoosesPart | kPropOfPlot},
    {0x393E8C03, By<PlotRefProperty>, kPropPlotRef, kPropRefFlags | kPropOfPlot},
    {0x393E8C04, By<ActiveCursor, 0>, kPropI32, kPropStateFlags | kPropChoosesPart | kPropOfCursor},
    {0x393E8C05, By<CursorRefProperty>, kPropCursorRef, kPropRefFlags | kPropOfCursor},
    {0x393E8C06, By<Marks, kCursorMarks>, kPropAnyType, kPropStateFlags},
    {0x393E8C07, By<Marks, kAnnotationMarks>, kPropAnyType, kPropStateFlags},
    {0x393E8C08, By<ActiveCursors>, kPropAnyType, kPropStateFlags},
    {0x393E8C09, By<CursorLegendShows>, kPropBool, kPropStateFlags},
    {0x393E8C0A, By<IgnoresX0>, kPropBool},
    {0x393E8C0B, By<FlagProperty, kGraphUsesAttributes, true, true>, kPropBool},
    {0x393E8C0C, By<TreesDisabled>, kPropBool},
    {0x393E8C0D, 0x393E8C0F, By<PictureProperty>, kPropAnyType, kPropLookFlags | kPropOfPlotArea},
    {0x393E8C10, By<ActivePlotArea>, kPropI32, kPropStateFlags | kPropChoosesPart | kPropOfPlotArea},
    {0x393E8C11, By<Marks, kCursorMarks>, kPropAnyType, kPropStateFlags},
    {0x393E8C12, By<Marks, kAnnotationMarks>, kPropAnyType, kPropStateFlags},
    {0x393E8C13, By<ViewportSizeProperty, kWholePair>, kPropAnyType, kPropStateFlags},
    {0x393E8C14, By<ViewportSizeProperty, kFirstOfPair>, kPropI32, kPropStateFlags},
    {0x393E8C15, By<ViewportSizeProperty, kSecondOfPair>, kPropI32, kPropStateFlags},
    {0x393E8C16, By<ActiveBusProperty, true>, kPropI32, kPropStateFlags | kPropChoosesPart | kPropOfBus},
    {0x393E8C17, By<BusRowProperty, true>, kPropBool, kPropStateFlags | kPropOfBus},
    {0x393E8C18, By<BusRefProperty>, kPropBusRef, kPropRefFlags | kPropOfBus},
    {0x393E8C19, By<FlagProperty, kGraphShowsBuses, false, true>, kPropBool},
    {0x393E8C1A, By<FlagProperty, kGraphFreeMarks, false, false>, kPropBool},
};
// Ties each table to its class of graph reference. The tables are used nowhere else, so a new one
// has no effect until it is listed here.
const PropRows gProperties[] = {{kWaveformGraphRefClass, kWaveformRows},
                                {kIntensityGraphRefClass, kIntensityRows},
                                {kXYGraphRefClass, kXYRows},
                                {kDigitalGraphRefClass, kDigitalRows},
                                {kMixedSignalGraphRefClass, kMixedRows}};

}  // namespace
