// The properties of the plot legend: an array whose rows have the plot's name, a sample, and a box that shows or hides
// it.
#include <algorithm>

#include "QXManager/Fonts.h"
#include "QXManager/TextRecord.h"
#include "controls/Array.h"
#include "graphs/Graph.h"
#include "graphs/GraphBuses.h"
#include "graphs/GraphDrawing.h"
#include "graphs/GraphProperties.h"
#include "graphs/GraphSupport.h"
#include "graphs/TreeLegend.h"
#include "heapobjs/Cluster.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/Label.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/PartProperties.h"
#include "heapobjs/ResizeParts.h"
#include "mgcore/DebugStream.h"
#include "qxrt/Errors.h"

namespace {

// Positions of the parts in the row's cluster. WidenElement relies on them running from left to
// right, as it moves every element with a higher index.
constexpr int32_t kNameElement = 0, kSampleElement = 1, kBoxElement = 2;

// Gives null if the array's element isn't a cluster, so callers test it before they ask for the
// name, sample or box.
StdCluster* RowOf(const IndexArray* legend) {
    DDO* const row = legend->Element();
    return ObjIsKindOf(row, kClusterClass) ? static_cast<StdCluster*>(row) : nullptr;
}
// Means one row of several columns. A legend with a single cell counts as vertical.
bool IsHorizontal(const IndexArray* legend) {
    return legend->lastCell.h > 0 && !legend->lastCell.v;
}

// The width of the longest plot name in the legend's font.
int32_t WidestName(const StdGraph* graph, const Label* text) {
    int32_t widest = 0;
    const GraphList<PlotLegendRow> rows = graph->graphData->plotLegend;
    for (int32_t i = 0; i < ItemCount(rows); i++) {
        const LStrHandle name = (*rows)->items[i].name;
        Point32 size = {};
        // Rows without a name are skipped; if no row has one, the result is 0, which FitPlotLegend
        // raises to its least width.
        if (name) TMeasureText((*name)->str, (*name)->cnt, TGetFont(text->textRec), &size);
        widest = std::max(widest, size.h);
    }
    return widest;
}

// The common end of changes to the legend's size: it updates the legend, marks the document as
// changed, and names the legend in the call as the part that the reply flags are about.
uint32_t Resized(IndexArray* legend, PropCall& call) {
    constexpr uint32_t kSizeChanged = 0x80000040;
    oUpdate(legend, 0);
    SetHeapDocMod(legend->heap, kSizeChanged);
    call.partID = kPlotLegendPart;
    call.partOrder = legend->partOrder;
    return kReplyRedrawn | kReplyLookChanged | kReplyResized;
}

// Makes an element of all rows wider. What lies behind it moves, and the rows grow, even if they aren't set to fit.
bool WidenElement(IndexArray* legend, StdCluster* row, int32_t index, int32_t by) {
    // A negative amount makes the element narrower and pulls the others left. If the element
    // refuses its new size, nothing else has moved yet and the result is false.
    DDO* const element = row->ElementAt(index);
    Rect place = element->bounds;
    place.right = PinnedAdd16(place.right, by);
    if (element->Size(&place, 0)) return false;
    for (int32_t i = index + 1; i < row->ElementCount(); i++)
        if (DDO* const next = row->ElementAt(i)) next->OffsetBy({0, int16_t(by)});
    // The sizes follow from the inside out: the element, then the row, then the array's content.
    // The array could not fit its cells to a row that still had its old width.
    place = row->bounds;
    place.right = PinnedAdd16(place.right, by);
    row->Size(&place, 0);
    ClusterAutosize(row, true);
    ArraySizeContentToElement(legend);
    return true;
}
// Makes the samples wider or narrower, so that the row gets the width.
bool SetRowWidth(IndexArray* legend, int32_t width) {
    StdCluster* const row = RowOf(legend);
    DDO* const sample = row ? row->ElementAt(kSampleElement) : nullptr;
    if (!sample) return false;
    // The whole difference goes to the sample: in a row of 120, a wanted width of 150 makes it 30
    // wider. A change that would leave the sample no width is refused, and no difference counts as
    // no change.
    const int32_t by = width - legend->CellSize().h;
    return by && sample->bounds.right + by > sample->bounds.left && WidenElement(legend, row, kSampleElement, by);
}

// The size of the legend. It gets as many rows as fit into the height; the width is that of the rows.
uint32_t SizeProperty(StdGraph* graph, IndexArray* legend, PropPair which, PropCall& call) {
    constexpr int32_t kLeast = 5, kMost = 16000;
    if (call.IsRead()) return PropertyAs(legend, 0x632A803, uint32_t(which), call);
    // The width follows the names while this flag is set, so just the height can be written then.
    if (which != kSecondOfPair && graph->objFlags & kGraphLegendFitsNames) return call.Fail(kErrFixedSize);
    if (IsHorizontal(legend)) return call.Fail(kErrFixedSize);
    const Point cell = legend->CellSize();
    // Starts from the present size, so that TakePair can replace one half of the pair and the
    // other keeps its value.
    int32_t width = cell.h, height = cell.v * (legend->lastCell.v + 1);
    TakePair(call, which, &width, &height);
    bool isNew = false;
    if (which != kSecondOfPair) isNew = SetRowWidth(legend, std::clamp(width, kLeast, kMost));
    if (which != kFirstOfPair && cell.v > 0) {
        // Rounds down to whole rows, but to no fewer than one: with cells 20 high, a height of 70
        // gives 3 rows and a height of 5 gives 1.
        const int32_t rows = std::min(std::max<int32_t>(height, cell.v) / cell.v, kMost);
        const ObjWatcher lives(legend);
        isNew |= SetArrayVisibleSize(legend, rows, 1) != 0;
        // Resizing the array may delete the legend, and Resized would then use an object that is
        // gone.
        if (!lives) return 0;
    }
    return isNew ? Resized(legend, call) : 0;
}

// Serves two properties. With setsPlots it reads the number of visible cells, and a write also
// sets the least number of plots; without it just the layout is read and changed.
uint32_t RowsProperty(StdGraph* graph, IndexArray* legend, bool setsPlots, PropCall& call) {
    const int32_t rows = (legend->lastCell.v + 1) * (legend->lastCell.h + 1);
    if (call.IsRead()) return call.Give(setsPlots ? rows : legend->lastCell.v + 1);
    const int32_t wanted = call.TakeInt32();
    if (wanted < 1) return call.Fail(kErrBadValue);
    if (setsPlots) {
        // Has to be stored before SetNumPlots, which gets 0 here and so can learn the wanted
        // number from minPlots alone. Values above 65536 are cut down to it.
        graph->graphData->minPlots = std::min(wanted, 1 << 16);
        if (ItemCount(graph->graphData->plots) < graph->graphData->minPlots && SetNumPlots(graph, 0))
            return call.Fail(kErrNoMemory);
    }
    // The count goes along the direction in which the legend already runs: columns of a single row
    // if horizontal, otherwise rows with the columns kept.
    const bool isHorizontal = IsHorizontal(legend);
    const uint32_t changed = isHorizontal ? SetArrayVisibleSize(legend, 1, wanted)
                                          : SetArrayVisibleSize(legend, wanted, legend->lastCell.h + 1);
    return changed ? Resized(legend, call) : 0;
}

// Sets how many plots there are at least, without changing the visible rows. Numbers above 65536
// are an error here and aren't cut down as in RowsProperty. A lower number doesn't ask for records
// to be removed.
uint32_t PlotCountProperty(StdGraph* graph, IndexArray* legend, PropCall& call) {
    GraphPrivateData& data = *graph->graphData;
    if (call.IsRead()) return call.Give(data.minPlots);
    const int32_t wanted = call.TakeInt32();
    if (wanted < 1 || wanted > 1 << 16) return call.Fail(kErrBadArg);
    data.minPlots = wanted;
    if (ItemCount(data.plots) < wanted && SetNumPlots(graph, wanted)) return call.Fail(kErrNoMemory);
    oUpdate(legend, 0);
    return 0;
}

uint32_t BoxesProperty(IndexArray* legend, PropCall& call) {
    StdCluster* const row = RowOf(legend);
    DDO* const box = row ? row->ElementAt(kBoxElement) : nullptr;
    if (!box) {
        DbgMsg(kDWarn) << "The plot legend has no boxes";
        return call.Fail(kErrNoPart);
    }
    if (call.IsRead()) return call.Give(!box->IsHidden());
    // Setting the present state again returns early, so it neither redraws the legend nor marks
    // the document as changed. Past this line the state differs, which is why a toggle is enough.
    if (call.TakeBool() == !box->IsHidden()) return 0;
    box->objFlags ^= kObjHidden;
    ClusterAutosize(row, true);
    ArraySizeContentToElement(legend);
    SetHeapDocMod(legend->heap, kPartRestyled);
    return Resized(legend, call);
}

uint32_t ColorProperty(IndexArray* legend, PropCall& call) {
    // The content's colour stands for the legend's; the frame is used if there is no content part.
    for (const int32_t part : {kContentPart, kFramePart})
        if (FindPart(legend, part)) return PartColorsProperty(legend, part, 0, kFirstOfPair, call);
    return call.Fail(kErrNoPart);
}

}  // namespace

// Makes the name element as wide as the longest name, and returns true only if the width changed.
// With tree legends it brings the trees up to date instead and returns false.
bool FitPlotLegend(StdGraph* graph) {
    constexpr int32_t kLeastWidth = 8, kMostWidth = 2000;
    Part* const part = FindPart(graph, kPlotLegendPart);
    if (HasTreeLegend(graph)) {
        if (graph->graphData) SyncLegendTrees(graph);
        return false;
    }
    if (!(graph->objFlags & kGraphLegendFitsNames)) return false;
    if (!graph->graphData || !ObjIsKindOf(part, kArrayClass)) return false;
    auto* const legend = static_cast<IndexArray*>(part);
    StdCluster* const row = RowOf(legend);
    DDO* const name = row ? row->ElementAt(kNameElement) : nullptr;
    Part* const text = name ? FindPart(name, kTextPart) : nullptr;
    if (!ObjIsKindOf(text, kLabelClass) || !static_cast<Label*>(text)->textRec) return false;
    Rect inner;
    TGetOuterRect(static_cast<Label*>(text)->textRec, &inner);
    // A widest name of 74 in a text of 60 gives 14 more; names shorter than the text give a
    // negative amount. The limits keep an empty legend visible and stop a very long name from
    // stretching the graph.
    const int32_t widest = std::clamp(WidestName(graph, static_cast<Label*>(text)), kLeastWidth, kMostWidth),
                  by = widest - RectWidth(&inner);
    if (!by) return false;
    // Updated before and after, since the legend covers different areas: a narrower one would
    // leave remains of its old edge.
    oUpdate(legend, 0);
    if (!WidenElement(legend, row, kNameElement, by)) return false;
    GraphBoundsFromParts(graph);
    oUpdate(legend, 0);
    return true;
}

uint32_t PlotLegendProperty(StdGraph* graph, LegendProp which, PropCall& call) {
    constexpr uint32_t kPlace = 0x632A800, kVerticalBar = 0x6338C0A, kHorizontalBar = 0x6338C0B;
    // These two are about the array itself, so they are answered below even when a digital graph
    // shows tree legends.
    const bool hasRows = which == LegendProp::Checkboxes || which == LegendProp::Color;
    if (graph->graphType == kDigitalGraph && HasTreeLegend(graph) && !hasRows)
        return TreeLegendProperty(graph, which, call);
    Part* const part = FindPart(graph, kPlotLegendPart);
    // Comes before the test for the array, so the property is also answered when there is no
    // legend part.
    if (which == LegendProp::Visible) return PartShowsProperty(graph, kPlotLegendPart, call);
    if (!part || !part->IsKindOf(kArrayClass)) return call.Fail(kErrNoPart);
    auto* const legend = static_cast<IndexArray*>(part);
    switch (which) {
        case LegendProp::Rows:
            return RowsProperty(graph, legend, true, call);
        case LegendProp::ColumnsOrRows:
            return RowsProperty(graph, legend, false, call);
        case LegendProp::FitsNames: {
            const uint32_t reply = FlagProperty(graph, kGraphLegendFitsNames, false, false, call);
            // The flag alone changes nothing on the screen, so the legend is fitted at once. After
            // the flag is cleared this does nothing, and the legend keeps its width.
            if (!call.IsRead()) FitPlotLegend(graph);
            return reply;
        }
        case LegendProp::Disabled: {
            const bool isDisabled = legend->objFlags & kObjDisabled;
            if (call.IsRead()) return call.Give(isDisabled);
            if (call.TakeBool() != isDisabled) legend->objFlags ^= kObjDisabled;
            return 0;
        }
        case LegendProp::PlotCount:
            return PlotCountProperty(graph, legend, call);
        case LegendProp::ScrollBar:
            return PropertyAs(legend, IsHorizontal(legend) ? kHorizontalBar : kVerticalBar, 0, call);
        case LegendProp::Checkboxes:
            return BoxesProperty(legend, call);
        case LegendProp::Color:
            return ColorProperty(legend, call);
        default:
            break;
    }
    // The remaining properties are two runs of enumerators, Place and then Size, and the distance
    // from the start of a run picks the member of the pair. Size + 1 gives size = 1; a Place value
    // makes size negative and goes to the other branch.
    const int32_t place = int32_t(which) - int32_t(LegendProp::Place),
                  size = int32_t(which) - int32_t(LegendProp::Size);
    return size >= 0 ? SizeProperty(graph, legend, PropPair(size), call)
                     : PropertyAs(legend, kPlace, uint32_t(place), call);
}
