/*
 * Keeps one record for each scale of a graph, gives scales their range from the data, and places
 * them along the plot areas. The records are two parallel tables with equal row numbers: x scales
 * first, then y, then z. For a range, the plot type is asked for the least and greatest value, a
 * margin is added, and the scale is set; programs get an event only if the range is new. For
 * places, each x and y scale takes its pixels from a plot area, and split bars and trees follow.
 */
#include "graphs/GraphScales.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "graphs/ColorMarkers.h"
#include "graphs/Graph.h"
#include "graphs/GraphSplitBar.h"
#include "graphs/PlotTypes.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "graphs/ScaleRangeEvents.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/ResizeParts.h"
#include "mgcore/DebugStream.h"
#include "panel/PanelEvents.h"
#include "tables/Tree.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDDataType.h"
#include "typedesc/TDTable.h"

// The last two numbers choose the element type for SetArraySize, so each must stay paired with its
// own handle in SyncScaleTables.
constexpr int32_t kGraphDataType = 452, kScaleLegendElement = 14, kScalesElement = 15;

// Answers the number of scales even when the tables weren't resized, so a caller that needs the
// rows must compare it with ItemCount, as DescribeNewScales does.
int32_t SyncScaleTables(StdGraph* graph) {
    int32_t x, y, z;
    CountScalesByKind(graph, &x, &y, &z);
    const int32_t count = x + y + z;
    // A graph needs at least one x and one y scale, and an intensity graph also a z scale.
    // Otherwise the tables stay untouched.
    if (!x || !y || (IsIntensityType(graph->graphType) && !z)) {
        DbgMsg(kDWarn) << "graph scales missing";
        return count;
    }
    if (!graph->graphData) return count;
    const auto resize = [&](uint32_t list, auto* handle) {
        const TDImpPtr& element = GetEltTDRFromContainer(GetEltTDR(LazyInitTDRTableEntry(kGraphDataType), list));
        if (SetArraySize(element, reinterpret_cast<UHandle*>(handle), count)) DbgMsg(kDWarn) << "no memory for scales";
    };
    resize(kScaleLegendElement, &graph->graphData->scaleLegend);
    resize(kScalesElement, &graph->graphData->scales);
    return count;
}

void DescribeNewScales(StdGraph* graph) {
    GraphPrivateData* const data = graph->graphData;
    // Existing records are never overwritten: one row is enough to stop here.
    if (!data || ItemCount(data->scales)) return;
    int32_t counts[3];
    CountScalesByKind(graph, &counts[0], &counts[1], &counts[2]);
    if (!counts[0] || !counts[1] || SyncScaleTables(graph) != ItemCount(data->scales)) return;
    constexpr struct {
        int16_t partID;
        uint32_t fits;
    } kKinds[] = {{kXScalePart, kGraphFitX}, {kYScalePart, kGraphFitY}, {kZScalePart, kGraphFitZ}};
    // The row runs on across the kinds, while partOrder starts at 0 in each. With 1 x, 2 y and 1 z
    // scale, the second y scale has row 2 and partOrder 1, and the z scale has row 3 and partOrder
    // 0.
    int32_t row = 0;
    for (int32_t kind = 0; kind < 3; kind++) {
        // The graph has one bit for each kind, so all scales of a kind start with the same
        // setting.
        const bool fits = graph->objFlags & kKinds[kind].fits;
        for (int32_t number = 0; number < counts[kind]; number++, row++) {
            ScaleAttrEntry& entry = *ItemAt(data->scales, row);
            entry.partID = kKinds[kind].partID;
            entry.partOrder = static_cast<int16_t>(number);
            entry.flags = fits ? uint32_t{ScaleAttrEntry::kFits} : 0;
            entry.gridMaxColor = entry.gridMinColor = kNoPlotColor;
            if (ScaleLegendRow* const legend = ItemAt(data->scaleLegend, row)) legend->fitMirror = fits;
        }
    }
}

// When the plots have no range for this scale, it keeps its range and the answer is no error.
MgErr AutoscaleScale(Scale* scale, int32_t scaleKind, GraphTypeObject& plots, bool* changed) {
    PlotDataRange range = {scaleKind, scale, scale->map.mappingMode == kLogarithmicMapping};
    // The start can be the larger pixel, as the scale may run in either direction, so the length
    // is taken without its sign.
    range.pixelLength = std::abs(scale->map.pixelEnd - scale->map.pixelStart);
    plots.GetDataRange(range);
    if (!range.found) return kErrNone;
    // Forced markers and permission to hold the range exclude each other: a forced fit can't wait.
    const uint32_t options = (range.noLooseFit ? kExactRange : 0u) | (range.force ? kForceMarkers : kMayHoldRange);
    return FitScaleToRange(scale, options, range.minimum, range.maximum, changed);
}

// Example: lastAutoScale is 100. The first scale sets it to 105; Next keeps 105 and puts 100 back,
// so the second scale still sees 100. If that one sets 107, the destructor leaves 107 in the
// graph.
ScalesFitTogether::ScalesFitTogether(StdGraph* graph)
    : m_graph(graph), m_before(graph->lastAutoScale), m_newest(m_before) {}
ScalesFitTogether::~ScalesFitTogether() {
    // Takes in the last scale, after which there is no other call of Next.
    Next();
    m_graph->lastAutoScale = m_newest;
}
void ScalesFitTogether::Next() {
    if (m_graph->lastAutoScale != m_before) m_newest = std::exchange(m_graph->lastAutoScale, m_before);
}

MgErr FitScaleToRange(Scale* scale, uint32_t options, double least, double most, bool* changed) {
    if (scale->autoscalePadding != 0) {
        // With a padding of 0.1, a range of 0 to 50 becomes -5 to 55. On a logarithmic scale, 1 to
        // 1000 has a margin of 99.9, which is more than 1, so the lower end stays and the range
        // becomes 1 to 1099.9.
        const double margin = (most - least) * scale->autoscalePadding;
        // A logarithmic scale can't begin at or below 0, so there the margin may have to go.
        if (scale->map.mappingMode != kLogarithmicMapping || least > margin) least -= margin;
        most += margin;
    }
    // A separate flag, because *changed may already be true from another scale and would then
    // raise an event for this one.
    bool isNew = false;
    const MgErr err = SetScaleRange(scale, kAutoscale | options, least, most, &isNew);
    if (!isNew) return err;
    *changed = true;
    // Colours follow only after success, but the event is raised whenever the range is new, even
    // with an error.
    if (!err && scale->partID == kZScalePart) FitColorMarkersToRange(scale);
    RaiseScaleRange(scale, kAutoscaleRangeChangeEvent);
    return err;
}

MgErr SetScalePixelSpan(Scale* scale, const Rect& plotArea, bool vertical) {
    ScaleMap& map = scale->map;
    // The scale starts 1 pixel inside the near edge and ends 2 inside the far one: an area from 10
    // to 210 gives 11 and 208.
    const int32_t near = vertical ? plotArea.top : plotArea.left, far = vertical ? plotArea.bottom : plotArea.right;
    const bool isResized =
        scale->objFlags & Scale::kFollowsSize && std::abs(map.pixelEnd - map.pixelStart) - 3 != far - near;
    const bool isForward = map.pixelStart < map.pixelEnd;
    // The references pick the end with the smaller pixel, so the scale keeps its direction when it
    // moves.
    int32_t &first = isForward ? map.pixelStart : map.pixelEnd, &last = isForward ? map.pixelEnd : map.pixelStart;
    if (first != near + 1 || last != far - 2) {
        constexpr int32_t kScaleData = -1004;
        oPrivateDataBackup(scale, kScaleData, 0);
        first = near + 1;
        last = far - 2;
    }
    if (isResized) CalcScaleMarkers(scale, kNewIncrement);
    ScaleCalcBounds(scale);
    return kErrNone;
}

// Moves the bars between stacked plot areas, and the tree beside each.
static void PlaceBesidePlotAreas(StdGraph* graph) {
    constexpr int32_t kBarHeight = 6;  // the height of the bar below the last plot area
    graph->ForEachPart([&](BasicObject* part) {
        if (part->IsKindOf(kGraphSplitBarClass)) {
            auto* const bar = static_cast<GraphSplitBar*>(part);
            // A negative cRectBelow means that the bar lies below the last plot area.
            const Part *const above = FindPart(graph, kContentPart, bar->cRectAbove), *const below =
                                                                                          bar->cRectBelow < 0
                                                                                              ? nullptr
                                                                                              : FindPart(
                                                                                                    graph, kContentPart,
                                                                                                    bar->cRectBelow);
            if (!above) return;
            const Rect& r = above->bounds;
            // The bar fills the gap between two areas: from 100 to 106 if one ends at 100 and the
            // next begins at 106. Below the last area the sum is pinned to 16 bits, the range of a
            // Rect.
            const Rect place = {r.bottom, r.left, below ? below->bounds.top : PinnedAdd16(r.bottom, kBarHeight),
                                r.right};
            if (!DEqualRect(&place, &bar->bounds)) bar->Size(&place, 0);
        } else if (part->IsKindOf(kTreeClass) && graph->graphType == kMixedSignalGraph) {
            auto* const tree = static_cast<Part*>(part);
            const Part* const area =
                tree->partID == kTreeLegendPart ? FindPart(graph, kContentPart, tree->partOrder) : nullptr;
            // Only the height follows the plot area, so a different width alone is no reason to
            // resize.
            if (!area || (area->bounds.top == tree->bounds.top && area->bounds.bottom == tree->bounds.bottom)) return;
            const Rect place = {area->bounds.top, tree->bounds.left, area->bounds.bottom, tree->bounds.right};
            tree->Size(&place, 0);
        }
    });
}

MgErr PlaceGraphScales(StdGraph* graph) {
    MgErr err = kErrNone;
    graph->ForEachPart([&](BasicObject* part) {
        // Returning here only skips the part. After an error the walk goes on, but places no more
        // scales.
        if (err || !part->IsKindOf(kScaleClass)) return;
        auto* const scale = static_cast<Scale*>(part);
        const bool isVertical = scale->partID == kYScalePart;
        if (!isVertical && scale->partID != kXScalePart) return;
        ScaleAttrEntry* entry = nullptr;
        // Only a y scale can name another plot area. An x scale, or a y scale without an entry,
        // uses area 0.
        if (isVertical) FindPlotAttrEntry(graph, kYScalePart, scale->partOrder, &entry);
        if (const Part* const area = FindPart(graph, kContentPart, entry ? entry->port : 0))
            err = SetScalePixelSpan(scale, area->bounds, isVertical);
    });
    // Runs after an error too, since it depends on the plot areas and not on the scales.
    PlaceBesidePlotAreas(graph);
    InvalScaleLegend(graph);
    return err;
}
