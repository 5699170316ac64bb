// The places of marks: their values, their pixels, and the points of plots that they follow.
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <utility>

#include "graphs/CursorLegend.h"
#include "graphs/Graph.h"
#include "graphs/GraphDrawing.h"
#include "graphs/GraphMarks.h"
#include "graphs/PlotKinds.h"
#include "graphs/PlotLines.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "heapobjs/FindPart.h"
#include "mgcore/DebugStream.h"

namespace {

// Stands for "no result". Callers test with isfinite before they store, so a missing scale leaves
// a mark's old number in place.
constexpr double kNoNumber = std::numeric_limits<double>::quiet_NaN();

int32_t PixelOf(const Scale* scale, double value) {  // gapMarker when the value has no place
    int32_t pixel = gapMarker;
    if (scale) ScaleMapValuesToPixels32(scale->map, kNumDouble, &value, 0, 1, &pixel, sizeof pixel);
    return pixel;
}
// Takes a pixel to a raw value, without the scale's offset and multiplier. NaN when there is no
// scale.
double ValueAt(const Scale* scale, int32_t pixel) {
    double value = kNoNumber;
    if (scale) ScaleMapPixels32ToValues(scale->map, kNumDouble, &pixel, 0, 1, &value, sizeof value);
    return value;
}
// NaN differs from itself under ==, so a mark on a point whose value is NaN would otherwise count
// as changed at every placement.
bool IsSame(double a, double b) {
    return a == b || (std::isnan(a) && std::isnan(b));
}
// The row or column of an image at a place of its scale. One that was read there is found again, in spite of rounding.
double CellAt(const Scale* scale, double shown) {
    // The division in ValueOnScale can turn index 3 into 2.9999999, and floor alone would give
    // cell 2. So the nearest index is tried first and accepted if it shows exactly the same
    // number. A cursor at a true 2.7 fails that test and gets cell 2. NaN stays NaN, which the
    // range checks of the callers refuse.
    const double value = ValueOnScale(scale, shown), nearest = std::nearbyint(value);
    return ShownOnScale(scale, nearest) == shown ? nearest : std::floor(value);
}
bool HasPlace(Point32 p) {
    return p.v != gapMarker && p.h != gapMarker;
}
bool IsIntensityGraph(const StdGraph* graph) {
    return graph->graphType == kIntensityGraph || graph->graphType == kTransposedIntensityGraph;
}
// ResnapMark asks this when a mark's index is out of reach: with these kinds of data the mark
// keeps its old place and doesn't look for another plot.
bool HasOnePlot(const GraphTypeObject& plots) {
    switch (plots.DataKind()) {
        case kValueArray:
        case kXYPoints:
        case kXYArrays:
        case kSteppedArray:
        case kWaveform:
            return true;
        default:
            return false;
    }
}

}  // namespace

// Two kinds of numbers are in use here. Marks hold shown values, with the scale's offset and
// multiplier applied; PixelOf and ValueAt work on raw values. Each crossing needs this function or
// ValueOnScale, or a scale with an offset puts marks in the wrong place. Without a scale both
// kinds are the same.
double ShownOnScale(const Scale* scale, double value) {
    return scale ? scale->map.Shown(value) : value;
}
// The way back from a shown value: with offset 10 and multiplier 2, a shown 14 is the raw value 2.
// The multiplier must not be zero.
double ValueOnScale(const Scale* scale, double shown) {
    return scale ? (shown - scale->map.offset) / scale->map.multiplier : shown;
}

// The distance from a mark to its name is stored in values, so that it still fits when a panel is loaded with another
// size of the graph.
void SetMarkLabelPoint(const StdGraph* graph, CursorData* mark, Point32 centre) {
    // The distance is taken between raw values, so a new offset or multiplier of the scale doesn't
    // change it. If the name's centre lies at raw x 7 and the mark at 5, txOffsetX becomes 2. A
    // direction without a finite result keeps its old distance, while the pixel is stored in
    // either case.
    const MarkScales scales = ScalesOfMark(graph, *mark);
    mark->txOffset32 = centre;
    const double x = ValueAt(scales.x, centre.h) - ValueOnScale(scales.x, mark->x);
    const double y = ValueAt(scales.y, centre.v) - ValueOnScale(scales.y, mark->y);
    if (std::isfinite(x)) mark->txOffsetX = x;
    if (std::isfinite(y)) mark->txOffsetY = y;
}
void OffsetMarkLabel(const StdGraph* graph, CursorData* mark, Point32 by) {
    SetMarkLabelPoint(graph, mark, {mark->txOffset32.v + by.v, mark->txOffset32.h + by.h});
}
// The reverse of SetMarkLabelPoint: the stored distance is added to the mark's raw values and
// mapped to pixels. Unless both directions have a place, the old pixel stays whole, so that v and
// h never come from different states.
void UpdateMarkLabelPoint(const StdGraph* graph, CursorData* mark) {
    const MarkScales scales = ScalesOfMark(graph, *mark);
    const Point32 centre = {PixelOf(scales.y, ValueOnScale(scales.y, mark->y) + mark->txOffsetY),
                            PixelOf(scales.x, ValueOnScale(scales.x, mark->x) + mark->txOffsetX)};
    if (HasPlace(centre)) mark->txOffset32 = centre;
}

// Call it after the mark has its new values, with a copy from before the move. The name returns to
// its old pixel, and its distance is measured anew from where the mark is now.
void KeepNameInPlace(const StdGraph* graph, CursorData* mark, const CursorData& before) {
    if (mark->flags & CursorData::kNameStays) SetMarkLabelPoint(graph, mark, before.txOffset32);
}

// Goes from values to pixels; UpdateMarkValues goes the other way. A mark without a place gets
// gapMarker in loc32, and its name isn't touched. The next call sees that gapMarker as the earlier
// place and knows that there is no pixel distance to carry over.
void UpdateMarkPixels(const StdGraph* graph, CursorData* mark) {
    const MarkScales scales = ScalesOfMark(graph, *mark);
    const Point32 now = {PixelOf(scales.y, ValueOnScale(scales.y, mark->y)),
                         PixelOf(scales.x, ValueOnScale(scales.x, mark->x))};
    const Point32 before = std::exchange(mark->loc32, now);
    if (!HasPlace(now)) return;
    // With no earlier pixel to measure from, the name's place comes from the distance stored in
    // values.
    if (!HasPlace(before)) return UpdateMarkLabelPoint(graph, mark);
    // The name keeps its distance in pixels when the scale's range changes: if the mark goes from
    // h 100 to 140, a name at 120 goes to 160. The call also stores the distance in values again,
    // since the same pixels now span other values.
    SetMarkLabelPoint(graph, mark, {now.v + (mark->txOffset32.v - before.v), now.h + (mark->txOffset32.h - before.h)});
}
// True on a digital plot that shows texts: there y has no meaning.
static bool IsOnTexts(const StdGraph* graph, const CursorData& mark) {
    const PlotData* const plot =
        graph->graphData ? ItemAt(graph->graphData->plots, PlotOrFirstOfBus(graph, mark.plot)) : nullptr;
    return plot && plot->mBits & PlotData::kShowsValues;
}
void UpdateMarkValues(const StdGraph* graph, CursorData* mark) {
    const auto update = [](const Scale* scale, int32_t pixel, double* shown) {
        // Without this test a mark would lose precision whenever its pixel is read back. At 10
        // units per pixel, a mark at 503 would jump to its pixel's own value, perhaps 500, though
        // nobody moved it.
        if (PixelOf(scale, ValueOnScale(scale, *shown)) == pixel) return;  // many values share it: this one stays
        const double value = ShownOnScale(scale, ValueAt(scale, pixel));
        if (std::isfinite(value)) *shown = value;
    };
    const MarkScales scales = ScalesOfMark(graph, *mark);
    update(scales.x, mark->loc32.h, &mark->x);
    if (!IsOnTexts(graph, *mark)) update(scales.y, mark->loc32.v, &mark->y);
}

// Moves a value by some pixels. Pixels end at kPixelLimit: a value beyond it moves as far as one at the limit.
static double Shifted(const Scale* scale, double shown, int32_t pixel, int32_t by) {
    const double next = ValueAt(scale, pixel + by);
    // Away from the limit the pixel stands for the value, so the value at the new pixel is the
    // answer. Without a scale, next is NaN and goes back as such, and ShiftMarkValues then leaves
    // the mark alone.
    if (!scale || std::abs(pixel) != kPixelLimit) return ShownOnScale(scale, next);
    const double now = ValueAt(scale, pixel), value = ValueOnScale(scale, shown);
    const bool isLinear = scale->map.mappingMode == kLinearMapping;
    // A pixel at the limit no longer tells where the value is, so just the size of the step is
    // taken from it. If the step there spans 6 units on a linear scale, 5000 becomes 5006. On
    // other mappings a step is a factor: from 100 to 110 is 1.1, which takes 5000 to 5500.
    return ShownOnScale(scale, isLinear ? value + (next - now) : value * (next / now));
}
// Needs loc32 to match the values, and changes the values alone: the pixels are old until
// UpdateMarkPixels runs. A direction with no movement is skipped, so its value isn't rounded to a
// pixel.
void ShiftMarkValues(const StdGraph* graph, CursorData* mark, Point by) {
    const MarkScales scales = ScalesOfMark(graph, *mark);
    const double x = by.h ? Shifted(scales.x, mark->x, mark->loc32.h, by.h) : kNoNumber;
    const double y = by.v ? Shifted(scales.y, mark->y, mark->loc32.v, by.v) : kNoNumber;
    if (std::isfinite(x)) mark->x = x;
    if (std::isfinite(y) && !IsOnTexts(graph, *mark)) mark->y = y;
}

// Calls the function with a pointer into the list itself and the mark's index. The function must
// not use that pointer after anything that could resize the list.
template <class Function>
static void ForEachFreeMark(const StdGraph* graph, MarkType type, const Function& function) {
    const GraphList<CursorData> marks = MarksOf(graph, type);
    for (int32_t i = 0; i < ItemCount(marks); i++)
        if (!FollowsData((*marks)->items[i])) function(&(*marks)->items[i], i);
}
void UpdateFreeMarkPixels(StdGraph* graph, MarkType type) {
    ForEachFreeMark(graph, type, [&](CursorData* mark, int32_t) { UpdateMarkPixels(graph, mark); });
}
// Expects the scale to have its new offset and multiplier already; the old ones are passed in to
// undo them. A mark shown at 5 under offset 0 and multiplier 1 shows 20 under offset 10 and
// multiplier 2. The raw value is the same, so no pixels need an update. Marks that follow data are
// left out, as ResnapMarks reads their values from the points.
void FreeMarksFollowUnit(StdGraph* graph, const Scale* scale, double oldOffset, double oldMultiplier) {
    for (const MarkType type : kMarkTypes) {
        ForEachFreeMark(graph, type, [&](CursorData* mark, int32_t i) {
            const MarkScales scales = ScalesOfMark(graph, *mark);
            if (scales.x == scale) mark->x = ShownOnScale(scale, (mark->x - oldOffset) / oldMultiplier);
            if (scales.y == scale) mark->y = ShownOnScale(scale, (mark->y - oldOffset) / oldMultiplier);
            if (type == kCursorMarks) UpdateCursorLegend(graph, i);
        });
    }
}

// The points of plots.

void SearchByValues(const StdGraph* graph, const CursorData& mark, PixelSearch* search) {
    const MarkScales scales = ScalesOfMark(graph, mark);
    // Values can replace the pixel just when both directions have a scale. Otherwise the search is
    // left as it was, and it goes by its pixel.
    if (!scales.x || !scales.y) return;
    search->xScale = scales.x;
    search->yScale = scales.y;
    search->x = mark.x;
    search->y = mark.y;
}
// On entry *plot is the plot or bus to search. It is read before both results become -1, so a
// caller that gets no point sees -1 in both, not its own input.
PointStatus FindNearestPlotPoint(StdGraph* graph, GraphTypeObject* plots, const PixelSearch& search, int32_t* plot,
                                 int32_t* index) {
    const int32_t given = *plot, member = PlotOrFirstOfBus(graph, given);
    *plot = *index = -1;
    if (!plots || !plots->HasData()) return kNoPlotData;
    // An image has no line plots.
    if (IsIntensityGraph(graph)) return plots->FindNearestPoint(search, plot, index, nullptr);
    if (plots->PlotCount() < 1) return kNoPlotData;
    // The data may have more plots than the graph has records, and the scales of a found plot are
    // looked up in its record. If the list can't grow, the answer is the same as for no data.
    if (ItemCount(graph->graphData->plots) < plots->PlotCount() &&
        SetNumPlots(graph, plots->PlotCount(), graph->graphData->minPlots))
        return kNoPlotData;
    // A bus starts at its first plot, no plot at 0, and a number past the end at the last plot: 7
    // becomes 3 when there are four.
    int32_t found = std::clamp(member, 0, plots->PlotCount() - 1), point = -1;
    const PointStatus status = plots->FindNearestPoint(search, &found, &point, nullptr);
    // A search within a bus runs on its first plot but must answer with the bus, or the mark would
    // turn from a bus into a single plot. Numbers below kNoPlot are buses.
    if (!search.allPlots && given < kNoPlot && member >= 0) found = given;
    if (PlotOrFirstOfBus(graph, found) < 0 || point < 0)
        return status == kPointFound || status == kPointPinned ? kNoPlotData : status;
    *plot = found;
    *index = point;
    // With several groups of plots this is the last group's status.
    return status == kPointPinned ? kPointPinned : kPointFound;
}
// Gives the values of a point as shown on the plot's own scales. *value is written at the end, so
// it keeps the caller's numbers after an early return. A plot number past the end reads the last
// plot; on a graph that shows buses the answer is then kNotItsPlot, though the values are filled
// in.
PointStatus GetPlotPointValue(const StdGraph* graph, GraphTypeObject* plots, int32_t plot, int32_t index,
                              MarkValue* value) {
    const bool isImage = IsIntensityGraph(graph);  // the plots of an image are its rows
    if (plot < 0 && (isImage || PlotOrFirstOfBus(graph, plot) < 0)) return kNoPlotGiven;
    if (!plots || !plots->HasData() || (!isImage && plots->PlotCount() < 1)) return kNoPlotData;
    const bool isBeyond = !isImage && plot >= plots->PlotCount();
    if (isBeyond) plot = plots->PlotCount() - 1;
    MarkValue raw = *value;
    const PointStatus status = plots->GetPointValue(plot, index, &raw.x, &raw.y, &raw.z);
    // Outside of an image there is no value.
    if (status != kPointFound && (isImage || status != kPointPinned)) return status;
    // A bus has no record of its own, so its scales are those of its first plot.
    const int32_t record = isImage ? 0 : PlotOrFirstOfBus(graph, plot);
    value->x = ShownOnScale(plots->GetPlotScale(kXScalePart, record), raw.x);
    value->y = ShownOnScale(plots->GetPlotScale(kYScalePart, record), raw.y);
    value->z = ShownOnScale(FindScale(graph, kZScalePart), raw.z);
    return isBeyond && graph->objFlags & kGraphShowsBuses ? kNotItsPlot : status;
}

// The x of a cursor means nothing on a plot with another x scale. There the plot's point within 5
// pixels of the cursor along x is looked up, and its x in the plot's own units is the answer. NaN
// when there is no such point.
double XOfCursorOnPlot(StdGraph* graph, GraphTypeObject* plots, const CursorData& cursor, int32_t plot) {
    const PlotData* const record = ItemAt(graph->graphData->plots, plot);
    if (!record) return kNoNumber;
    if (graph->graphType == kMixedSignalGraph || record->xScale == cursor.xScale) return cursor.x;
    PixelSearch search = {cursor.loc32, false, kHorizontalDistance, 5};
    int32_t found = plot, index;
    MarkValue value = {kNoNumber, 0, 0};
    if (FindNearestPlotPoint(graph, plots, search, &found, &index) == kPointFound)
        GetPlotPointValue(graph, plots, found, index, &value);
    return value.x;
}

// Takes and gives shown values but computes on raw ones. It finds the point nearest to x, accepts
// it if rounding alone separates them, and otherwise follows the plot's line between the two
// points around x. *y is set just when a value was found; *between tells that x is not on a point.
PointStatus PlotValueAt(const StdGraph* graph, GraphTypeObject* plots, int32_t plot, double x, double* y,
                        bool* between) {
    const PlotData* const record = graph->graphData ? ItemAt(graph->graphData->plots, plot) : nullptr;
    *between = false;
    if (!plots || !record || !plots->HasData()) return kNoPlotData;
    const Scale* const xScale = plots->GetPlotScale(kXScalePart, plot);
    const Scale* const yScale = plots->GetPlotScale(kYScalePart, plot);
    const double at = ValueOnScale(xScale, x);
    int32_t found = plot, index = -1;
    const PointStatus status = plots->FindPointAtValue({at, 0, kHorizontalDistance, -1}, &found, &index, nullptr);
    if ((status != kPointFound && status != kPointPinned) || index < 0) return status ? status : kNoPlotData;

    struct PlotPoint {
        double x, y;
    };
    const auto read = [&](int32_t i, PlotPoint* point) {
        double z;
        return i >= 0 ? plots->GetPointValue(plot, i, &point->x, &point->y, &z) : kNothingInReach;
    };
    PlotPoint first = {}, second = {}, origin = {};
    const PointStatus valueStatus = read(index, &first);
    if (valueStatus != kPointFound && valueStatus != kPointPinned) return valueStatus;
    // The answer is the status of the nearest point, also when y is computed between two points,
    // so a pinned point stays recognizable to the caller.
    const auto show = [&](double value) {
        *y = ShownOnScale(yScale, value);
        return valueStatus;
    };
    // Rounding may move x away from its point, also behind the one before. It grows with the numbers that x was
    // computed from: the first x of a waveform is a time of day, or the scale has an offset.
    read(0, &origin);
    // The tolerance is about 8.9e-16 times the largest number involved. For an x near 1 that is
    // next to nothing; for a time of 3.8e9 seconds it is about 3.4e-6 seconds. A fixed tolerance
    // would fail at one end or the other.
    const double largest = std::max({std::fabs(at), std::fabs(origin.x), std::fabs(ValueOnScale(xScale, 0))}),
                 rounding = 4 * std::numeric_limits<double>::epsilon() * largest;
    const auto distance = [&](const PlotPoint& point) { return std::fabs(point.x - at); };
    if (read(index + 1, &second) == kPointFound && distance(second) < distance(first) && distance(second) <= rounding)
        return show(second.y);
    if (distance(first) <= rounding) return show(first.y);
    *between = true;
    // Texts aren't interpolated: the nearest point's value is taken as it is.
    if (record->mBits & PlotData::kShowsValues) return show(first.y);
    // Tests both directions, since the x values of a plot may also fall.
    const auto isBetween = [&](double a, double b) { return (a < at && at < b) || (b < at && at < a); };
    PlotPoint before;
    // Afterwards first and second enclose x in the order of their indices. With points at x 1, 2
    // and 3, an x of 1.6 is nearest to index 1, so the pair moves back to indices 0 and 1. For 2.3
    // the pair is indices 1 and 2. If the next point is missing or has the same x, there is no
    // line to follow and the division below would be by zero.
    if (read(index - 1, &before) == kPointFound && isBetween(before.x, first.x)) {  // the nearest point lies behind x
        second = first;
        first = before;
        index--;
    } else if (read(index + 1, &second) != kPointFound || second.x == first.x) {
        return show(first.y);
    }
    switch (record->interp) {
        case kPointsOnly:
        case kStraight: {
            // Between (1, 10) and (2, 20), an x of 1.6 gives part 0.6 and y = 0.6 * 20 + 0.4 * 10
            // = 16.
            const double part = (at - first.x) / (second.x - first.x);
            return show(part * second.y + (1 - part) * first.y);
        }
        // The line jumps at the first point and then runs level, so between the points it is
        // already at the second y. kHorizontalFirst is the opposite.
        case kVerticalFirst:
            return show(second.y);
        case kHorizontalFirst:
            return show(first.y);
        // Between x 1 and 2 the step is at 1.5; exactly there, the first y still counts.
        case kStepInMiddleOfX:
            return show(at > (first.x + second.x) * 0.5 ? second.y : first.y);
        case kStepInMiddleOfY:
            return show(index >= 1 ? (first.y + second.y) * 0.5 : first.y);
        default:
            DbgMsg(kDWarn) << "Invalid interpolation style";
            return show(first.y);
    }
}

// Placing marks on points.

namespace {

// A bus lies below kNoPlot, so the test is for inequality and not for a plot of 0 or more.
struct FoundPoint {
    int32_t plot = kNoPlot, index = -1;  // plot: also a bus
    explicit operator bool() const { return plot != kNoPlot && index >= 0; }
};

// Turns a mark's flags into the right kind of search. It changes nothing in the mark but holds a
// reference to it, so it has to be used up before the mark is written or its list changes.
class Placement {
public:
    Placement(StdGraph* graph, GraphTypeObject* plots, const CursorData& mark, Point32 pixel, bool byValues)
        : m_graph(graph), m_plots(plots), m_mark(mark), m_pixel(pixel), m_byValues(byValues) {}
    // The order matters. On an image, the cell at the mark's values comes first, as it is exact;
    // without one, the nearest point is searched. A cursor of several plots that is neither locked
    // nor watches all goes through its watched plots. The rest make one search. kKeepsY measures
    // along x, kKeepsX along y, and kKeepsY wins if both are set.
    FoundPoint Find() const {
        if (const FoundPoint cell = m_byValues && IsIntensityGraph(m_graph) ? CellAtValues() : FoundPoint())
            return cell;
        constexpr uint32_t kChosen = CursorData::kWatchesAll | CursorData::kLocked;
        if (m_mark.flags & CursorData::kOfSeveralPlots && !(m_mark.flags & kChosen)) return FindOnWatched();
        const bool isLocked = m_mark.flags & CursorData::kLocked, keepsY = m_mark.flags & CursorData::kKeepsY;
        const bool isWaveform = m_graph->graphType == kWaveformGraph || m_graph->graphType == kTransposedWaveformGraph;
        const bool staysOnPlot = isLocked || (isWaveform && keepsY && !(m_mark.flags & CursorData::kOfSeveralPlots));
        const int32_t metric = keepsY                               ? kHorizontalDistance
                               : m_mark.flags & CursorData::kKeepsX ? kVerticalDistance
                                                                    : kSquaredDistance;
        return Search(staysOnPlot ? m_mark.plot : kNoPlot, metric,
                      m_mark.flags & CursorData::kSnaps ? m_mark.port : -1);
    }

private:
    FoundPoint CellAtValues() const {  // the cell of an image at the mark's values, if there is one
        const MarkScales scales = ScalesOfMark(m_graph, m_mark);
        const bool keepsRow = m_mark.flags & CursorData::kLocked && m_mark.plot >= 0;
        const double column = CellAt(scales.x, m_mark.x), row = keepsRow ? m_mark.plot : CellAt(scales.y, m_mark.y);
        // Has to come before the casts, because a double outside the range of int32_t has no
        // defined conversion. It is written as a negation so that NaN is refused too.
        if (!(column >= 0 && column <= INT32_MAX && row >= 0 && row <= INT32_MAX)) return {};
        const FoundPoint cell = {int32_t(row), int32_t(column)};
        MarkValue value = {};
        return GetPlotPointValue(m_graph, m_plots, cell.plot, cell.index, &value) == kPointFound ? cell : FoundPoint();
    }
    FoundPoint Search(int32_t plot, int32_t metric, int32_t plotArea, PointStatus* status = nullptr) const {
        // The reach is 5 pixels in both cases: the squared metric compares squares, so 5 * 5 = 25.
        PixelSearch search = {m_pixel, plot == kNoPlot, metric, metric == kSquaredDistance ? 25 : 5, plotArea};
        if (m_byValues) SearchByValues(m_graph, m_mark, &search);
        FoundPoint found;
        found.plot = plot;
        const PointStatus answer = FindNearestPlotPoint(m_graph, m_plots, search, &found.plot, &found.index);
        if (status) *status = answer;
        return found;
    }
    // Finds the nearest point along x on the watched plots. Plots that don't reach x count only when there are no
    // others.
    FoundPoint FindOnWatched() const {
        // Index 0 holds the best point of plots that reach x, index 1 the best pinned one. A
        // pinned point at distance 0 thus still loses to a found one at distance 3.
        FoundPoint best[2];
        double distances[2] = {};
        for (const int32_t plot : WatchedPlots(m_graph, m_mark)) {
            PointStatus status;
            const FoundPoint found = Search(plot, kHorizontalDistance, -1, &status);
            MarkValue value = {m_mark.x, 0, 0};
            if (!found || GetPlotPointValue(m_graph, m_plots, found.plot, found.index, &value)) continue;
            const bool isPinned = status == kPointPinned;
            const double distance = std::fabs(value.x - m_mark.x);
            // On equal distances the plot that came first stays. A NaN distance can't push out an
            // earlier point either.
            if (best[isPinned] && !(distance < distances[isPinned])) continue;
            best[isPinned] = found;
            distances[isPinned] = distance;
        }
        return best[0] ? best[0] : best[1];
    }

    StdGraph* const m_graph;
    GraphTypeObject* const m_plots;
    const CursorData& m_mark;
    const Point32 m_pixel;
    const bool m_byValues;
};

}  // namespace

// Sets z to the value that an intensity graph shows at the mark.
static void RefreshZ(StdGraph* graph, GraphTypeObject* plots, CursorData* mark) {
    const MarkScales scales = ScalesOfMark(graph, *mark);
    const double column = CellAt(scales.x, mark->x), row = CellAt(scales.y, mark->y);
    const auto isIndex = [](double value) { return value >= 0 && value <= INT32_MAX; };
    MarkValue value = {};
    const bool found = isIndex(column) && isIndex(row) &&
                       GetPlotPointValue(graph, plots, int32_t(row), int32_t(column), &value) == kPointFound;
    mark->z = found ? value.z : 0;
}

// The answer tells first whether a point was found, then whether the mark changed. Without a point
// the mark keeps its plot and values. loc32 isn't updated here: a caller that needs the pixel of
// the new point calls UpdateMarkPixels.
static MarkPlacement PlaceMark(StdGraph* graph, GraphTypeObject* plots, CursorData* mark, Point32 pixel,
                               bool byValues) {
    if (!FollowsData(*mark)) {
        if (IsIntensityGraph(graph)) RefreshZ(graph, plots, mark);
        return {};
    }
    const FoundPoint found = Placement(graph, plots, *mark, pixel, byValues).Find();
    MarkValue value = {mark->x, mark->y, mark->z};
    const PointStatus status =
        found ? GetPlotPointValue(graph, plots, found.plot, found.index, &value) : kNothingInReach;
    if (status != kPointFound && status != kPointPinned) return {};
    const bool isSame = IsSame(value.x, mark->x) && IsSame(value.y, mark->y) && IsSame(value.z, mark->z) &&
                        found.plot == mark->plot && uint32_t(found.index) == mark->index;
    if (isSame) return {true, false};
    if (found.plot != mark->plot) {
        // Must be set before the scales are taken, since TakeScalesOfPlot gets the plot from the
        // mark.
        mark->plot = found.plot;
        TakeScalesOfPlot(graph, mark);
    }
    mark->index = uint32_t(found.index);
    mark->x = value.x;
    mark->y = value.y;
    mark->z = value.z;
    return {true, true};
}
MarkPlacement PlaceMarkAtPixel(StdGraph* graph, GraphTypeObject* plots, CursorData* mark, Point32 pixel) {
    return PlaceMark(graph, plots, mark, pixel, false);
}
MarkPlacement PlaceMarkAtValues(StdGraph* graph, GraphTypeObject* plots, CursorData* mark) {
    // The pixel goes along because SearchByValues falls back on it when a scale is missing.
    return PlaceMark(graph, plots, mark, mark->loc32, true);
}

// Brings a mark up to date with new data, by its index and not by its place: as long as the index
// exists the mark stays on it, wherever the point has gone. loc32 is still the earlier pixel here,
// and the search for a lost point starts from it.
static void ResnapMark(StdGraph* graph, GraphTypeObject* plots, CursorData* mark) {
    if (mark->plot == kNoPlot) {  // it has waited for the first data, which may have brought other scales
        UpdateMarkPixels(graph, mark);
        PlaceMarkAtValues(graph, plots, mark);
        return;
    }
    MarkValue value = {mark->x, mark->y, mark->z};
    PointStatus status = GetPlotPointValue(graph, plots, mark->plot, int32_t(mark->index), &value);
    // Here, and when there is no data at all, the mark keeps its plot, index and values, so it
    // finds its point again once the data is long enough.
    const bool staysThere = status == kNothingInReach && (HasOnePlot(*plots) || mark->flags & CursorData::kLocked);
    if (status == kNoPlotData || staysThere) return;
    if (status != kPointFound) {  // the point has gone: looks for another one near the mark
        // A pinned point means that the plot still exists, so the mark looks for a new point on
        // it. So does a locked mark. Others search all plots.
        const bool onPlot = mark->plot != kNoPlot && (status == kPointPinned || mark->flags & CursorData::kLocked);
        if (onPlot) TakeScalesOfPlot(graph, mark);
        FoundPoint found;
        found.plot = onPlot ? mark->plot : kNoPlot;
        const PixelSearch search = {mark->loc32, !onPlot, kSquaredDistance, 25, mark->port};
        if (FindNearestPlotPoint(graph, plots, search, &found.plot, &found.index) == kNoPlotData || !found) return;
        mark->plot = found.plot;
        mark->index = uint32_t(found.index);
        TakeScalesOfPlot(graph, mark);
        status = GetPlotPointValue(graph, plots, mark->plot, int32_t(mark->index), &value);
    }
    if (status != kPointFound && status != kPointPinned) return;
    // The plot may have got other scales while the point stayed the same.
    if (mark->flags & CursorData::kSnaps) TakeScalesOfPlot(graph, mark);
    mark->x = value.x;
    mark->y = value.y;
    mark->z = value.z;
}
// Does nothing without plots. A mark that follows data gets new pixels after its values; a free
// mark on an image gets just z, as its own values don't depend on the data.
void ResnapMarks(StdGraph* graph, GraphTypeObject* plots, MarkType type) {
    const GraphList<CursorData> marks = MarksOf(graph, type);
    for (int32_t i = 0; plots && i < ItemCount(marks); i++) {
        CursorData* const mark = &(*marks)->items[i];
        if (FollowsData(*mark)) {
            ResnapMark(graph, plots, mark);
            UpdateMarkPixels(graph, mark);
        } else if (IsIntensityGraph(graph)) {
            RefreshZ(graph, plots, mark);
        }
        // Its legend rows may have new texts even when the cursor stays: buses and other plots have new values, and a
        // scale may show them in another form.
        if (type == kCursorMarks) UpdateCursorLegend(graph, i, plots);
    }
}
// Free marks keep their values and get new pixels; marks on data keep their points and get new
// values. The first part also works without plots.
void RefreshMarks(StdGraph* graph, GraphTypeObject* plots) {
    for (const MarkType type : kMarkTypes) {
        if (!MarksOf(graph, type)) continue;
        UpdateFreeMarkPixels(graph, type);
        ResnapMarks(graph, plots, type);
    }
}

// Expects the plot's record to have its new y scale already. A locked mark goes with its plot to
// the new scale and plot area. Others stay in their area and go to the nearest plot there, if one
// is in reach.
void MarksFollowPlotScale(StdGraph* graph, int32_t plot) {
    const AutoPlotTypes plots = GraphTypeObjectForGraph(graph);
    const PlotData* const record = graph->graphData ? ItemAt(graph->graphData->plots, plot) : nullptr;
    if (!record) return;
    for (const MarkType type : kMarkTypes) {
        const GraphList<CursorData> marks = MarksOf(graph, type);
        for (int32_t i = 0; i < ItemCount(marks); i++) {
            CursorData* const mark = &(*marks)->items[i];
            if (!(mark->flags & CursorData::kSnaps) || mark->plot != plot) continue;
            if (mark->flags & CursorData::kLocked) {
                mark->yScale = record->yScale;
                mark->port = PlotAreaOfYScale(graph, record->yScale);
                UpdateMarkPixels(graph, mark);
                continue;
            }
            int32_t found = kNoPlot, index;
            const PixelSearch search = {mark->loc32, true, kSquaredDistance, 25, mark->port};
            if (FindNearestPlotPoint(graph, plots.get(), search, &found, &index) != kNoPlotData && found >= 0)
                mark->plot = found;
            if (type == kCursorMarks) UpdateCursorLegend(graph, i);
        }
    }
    oUpdate(graph, 0);
}

// Keeps the mark at the same height within its plot area: with tops at 20 and 220, a mark at v 50
// goes to 250, and its name moves along. The values aren't touched, so the caller has to read them
// from the new pixel.
void MoveMarkToPlotArea(const StdGraph* graph, CursorData* mark, int32_t plotArea) {
    if (plotArea == mark->port) return;
    const Part *const from = FindPart(graph, kContentPart, mark->port), *to = FindPart(graph, kContentPart, plotArea);
    if (from && to && HasPlace(mark->loc32)) {
        const int32_t by = to->bounds.top - from->bounds.top;
        mark->loc32.v += by;
        mark->txOffset32.v += by;
    }
    mark->port = plotArea;
}
void SetMarkUsesScale(StdGraph* graph, CursorData* mark, int32_t scaleKind, int32_t number) {
    const Scale* const scale = FindScale(graph, scaleKind, number);
    if (!scale) return;
    // The mark keeps its place on the screen and takes new values, so its pixel must be computed
    // while it still has the old scale. Then come the new scale, the move to that scale's plot
    // area, and last the values read back from the pixel. In another order, the old values would
    // be placed on the new scale and the mark would jump.
    UpdateMarkPixels(graph, mark);
    (scaleKind == kXScalePart ? mark->xScale : mark->yScale) = uint16_t(number);
    MoveMarkToPlotArea(graph, mark, PlotAreaOfYScale(graph, mark->yScale));
    UpdateMarkValues(graph, mark);
}
