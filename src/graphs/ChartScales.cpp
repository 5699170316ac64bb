/*
 * Moves the x scale of a chart along with its newest value and fits the y and z scales to what is
 * visible. XScaleFollows may fit the x range to the history before it follows the newest value;
 * its ChartMove tells the drawing code whether to redraw everything or to move the picture by some
 * pixels. The x range must be settled before FitYAndZScales, which takes its values from that
 * range. RangeOnPixels changes the x range only while it lives.
 */
#include "graphs/ChartScales.h"

#include <algorithm>
#include <utility>

#include "graphs/GraphScales.h"
#include "graphs/IntensityCharts.h"
#include "graphs/ScaleAttributes.h"
#include "graphs/ScaleIncrements.h"
#include "graphs/ScalePriv.h"

namespace {

// Negative when the scale runs backwards. An empty range gives infinity or NaN, which the
// comparisons with kMostPixels turn away.
double PixelsPerValue(const ScaleMap& map) {
    return (double(map.pixelEnd) - map.pixelStart) / (map.maximum - map.minimum);
}
constexpr double kMostPixels = 1e15;  // doubles beyond it don't tell single pixels apart
// Counts pixels from the value 0, not from the scale's beginning, so that rounding doesn't add up
// over many moves. At 2 pixels per value a minimum of 3.25 gives 7.
double FirstPixel(const ScaleMap& map, double by = 0) {
    constexpr double kAlwaysUp = 1e-6;  // so that halves are always rounded up, in spite of rounding errors
    return std::round((map.minimum + by) * PixelsPerValue(map) + kAlwaysUp);
}

void ShiftRange(Scale* x, double by) {
    ScaleMap& map = x->map;
    map.minimum += by;
    map.maximum += by;
    if (map.increment > 0) {  // moves the first marker into the range by whole increments
        // With markers from 10 in steps of 10 and a new lower end of 23, the start moves by two
        // steps to 30.
        map.start += std::ceil((map.LowerEnd() - map.start) / map.increment) * map.increment;
        if (!std::isfinite(map.start)) map.start = map.LowerEnd();
    }
    if (x->IsHidden()) return;
    // The bounds can change with the range, so an update is asked for at the old place and at the
    // new one.
    const Rect before = x->bounds;
    oUpdate(x, 0);
    ScaleCalcBounds(x);
    MakeRoomInGraph(x, before);
    oUpdate(x, 0);
}

ChartMove SetRange(Scale* x, double lower, double upper) {
    bool changed = false;
    SetScaleRange(x, kExactRange | kAutoscale, lower, upper, &changed);
    return {changed};
}

// True when the x scale is fitted to the values.
bool XScaleFits(const StdGraph* chart) {
    return chart->objFlags & kGraphFitX && ScaleFitIsOn(chart, kXScalePart, 0);
}
ChartMove FitXScale(const StdGraph* chart, Scale* x, const ChartHistory& history, const ChartHistory::Span& span) {
    const XRange range(x);
    // Entries are numbered from 0, so 1024 of them span 1023.
    const double longest = std::max(history.Capacity() - 1, 1);
    // A range that already has the right width isn't fitted again: FollowNewest can then move it,
    // which lets a strip chart scroll.
    if (XScaleFits(chart) && span.last > span.first && !NearlyEqual(span.last - span.first, range.Width()))
        return SetRange(x, span.first, span.last);
    if (!history.IsTimed() && range.Width() > longest && std::isfinite(range.lower))
        return SetRange(x, std::floor(range.lower), std::floor(range.lower) + longest);
    return {};
}

ChartMove FollowNewest(const StdGraph* chart, Scale* x, bool isTimed, double newest) {
    const XRange range(x);
    if (!range.IsGood() || !std::isfinite(newest)) return {};
    if (!NearlyGreater(newest, range.upper) && !NearlyGreater(range.lower, newest)) return {};
    const double width = range.Width(), start = newest - width;
    // Without any overlap the range is set anew. Entries are counted from 0, so it doesn't begin below.
    if (start > range.upper || newest < range.lower) {
        // For entries, a range of 50 to 150 and a newest value of 5 give a start of -95, so the
        // range becomes 0 to 100.
        const double first = isTimed ? start : std::max(start, 0.0);
        return SetRange(x, first, first + width);
    }
    const ScaleMap& map = x->map;
    if (!IsStrip(chart)) {
        // Moves by whole widths: a range of 0 to 100 becomes 100 to 200 when 130 arrives.
        const double by = std::ceil((newest - range.upper) / width) * width;
        ShiftRange(x, by);
        return {true};  // markers and grid lines may have other places now
    }
    const double by = newest - range.upper, old = FirstPixel(map), next = FirstPixel(map, by);
    if (map.mappingMode == kLogarithmicMapping || !(std::fabs(old) < kMostPixels && std::fabs(next) < kMostPixels))
        return SetRange(x, start, newest);
    // At 2 pixels per value, a move by 0.2 can round to no pixel. The range then stays, and the
    // next value is measured from it again, so nothing is lost.
    const auto pixels = int32_t(next - old);
    if (pixels) ShiftRange(x, by);
    return {false, pixels};
}

}  // namespace

ChartMove XScaleFollows(const StdGraph* chart, Scale* x, const ChartHistory& history, const ChartHistory::Span& span,
                        bool fits, bool isNew) {
    ChartMove move;
    if (fits) move = FitXScale(chart, x, history, span);
    const bool userScrolls = chart->objFlags & kGraphNewXRange;
    if (!isNew || userScrolls) return move;
    const ChartMove next = FollowNewest(chart, x, history.IsTimed(), span.last);
    return {move.isNewRange || next.isNewRange, next.pixels};
}
MgErr FitYAndZScales(StdGraph* chart, const ChartHistory& history, const XRange& range) {
    if (IsIntensityType(chart->graphType)) return FitIntensityChart(chart, history);
    if (!(chart->objFlags & kGraphFitY)) return kErrNone;
    const double newest = history.XSpan().last, width = range.Width();
    ScalesFitTogether fit(chart);
    Scale* y;
    for (int32_t number = 0; (y = FindScale(chart, kYScalePart, number)); number++) {
        if (!ScaleFitIsOn(chart, kYScalePart, number)) continue;
        double least = 0, most = 0;
        bool found = false, changed = false;
        const bool positiveOnly = y->map.mappingMode == kLogarithmicMapping;
        for (int32_t i = 0; i < history.PlotCount(); i++) {
            const PlotData* const plot = ItemAt(chart->graphData->plots, i);
            if (!plot || plot->yScale != number || plot->flags & PlotData::kHidden) continue;
            // least, most and found are carried over from plot to plot, so that the scale covers
            // them together. The second call adds the sweep before: for a range of 100 to 200 and
            // a newest value of 130, that is 30 to 100.
            history.FindExtremes(i, range.lower, range.upper, positiveOnly, &least, &most, &found);
            if (IsSweep(chart) && newest < range.upper)
                history.FindExtremes(i, newest - width, range.lower, positiveOnly, &least, &most, &found);
        }
        if (!found) continue;
        fit.Next();
        if (const MgErr err = FitScaleToRange(y, kMayHoldRange, least, most, &changed)) return err;
    }
    return kErrNone;
}

void ResetChartScales(StdGraph* chart, Scale* x, const ChartHistory& history) {
    if (!(chart->objFlags & kGraphIsChart)) return;
    chart->objFlags &= ~uint32_t{kGraphIsChart};
    const XRange range(x);
    if (!range.IsGood() || (history.IsTimed() && history.End())) return;
    const auto end = double(history.End());
    // 500 entries end at 499, so a width of 100 gives 399 to 499.
    const double start = std::max(end - range.Width() - 1, 0.0);
    if (x->map.mappingMode == kLogarithmicMapping)
        SetRange(x, start, start + range.Width());
    else if (start != range.lower)
        ShiftRange(x, start - range.lower);  // its author's markers stay
}

RangeOnPixels::RangeOnPixels(const StdGraph* chart, Scale* x)
    : m_map(x->map), m_minimum(m_map.minimum), m_maximum(m_map.maximum), m_start(m_map.start) {
    const double first = FirstPixel(m_map);
    if (!IsStrip(chart) || m_map.mappingMode == kLogarithmicMapping || !(std::fabs(first) < kMostPixels)) return;
    // At 2 pixels per value, 3.3 lies at 6.6 pixels, so the range moves by 0.2 to begin at pixel
    // 7.
    const double by = first / PixelsPerValue(m_map) - m_map.minimum;
    m_map.minimum += by;
    m_map.maximum += by;
    if (m_map.start < m_map.LowerEnd()) m_map.start += m_map.increment;
}
RangeOnPixels::~RangeOnPixels() {
    // Puts the kept values back instead of moving by the same amount, since CanGoOn compares the
    // ends exactly.
    m_map.minimum = m_minimum;
    m_map.maximum = m_maximum;
    m_map.start = m_start;
}

void FitChart(StdGraph* chart) {
    Scale* const x = FindScale(chart, kXScalePart);
    const ChartHistory history(chart);
    const ChartHistory::Span span = history.XSpan();
    if (!x || !history.PlotCount() || span.first > span.last) return;
    if (XScaleFits(chart)) SetRange(x, span.first, span.last);
    FitYAndZScales(chart, history, XRange(x));
}

bool GetChartXRange(const StdGraph* chart, double* first, double* last) {
    const ChartHistory::Span span = ChartHistory(chart).XSpan();
    if (span.first > span.last) return false;
    *first = span.first;
    *last = span.last;
    return true;
}
