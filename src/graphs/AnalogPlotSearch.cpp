// Finds the data point that is nearest to the mouse or to a value. The index of points at even distances is computed;
// other points are searched one by one, and the first of equally near ones wins.
#include <algorithm>
#include <cmath>

#include "graphs/AnalogPlotTypes.h"
#include "graphs/Graph.h"
#include "graphs/GraphMarks.h"
#include "graphs/NearestPoint.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "qxrt/Numerics.h"

namespace {

// Limits an index to the points that exist. NaN, the result of dividing 0 by a step of 0, becomes 0.
int32_t PinIndex(double index, int32_t count, PointStatus* status) {
    *status = index >= 0 && index <= count - 1 ? kPointFound : kPointPinned;
    // The limit is applied before the cast, so a huge or infinite index can't overflow the
    // integer. With 10 points, 12 becomes 9 and -3 becomes 0, both reported as pinned. With no
    // points the result is 0 too, so callers must test the count themselves.
    return index > 0 ? static_cast<int32_t>(std::min<double>(index, std::max(count - 1, 0))) : 0;
}

// The pixel starts as gapMarker, which is the result if the conversion writes nothing.
double PixelOf(const ScaleMap& scale, double value) {
    int32_t pixel = gapMarker;
    ScaleMapValuesToPixels32(scale, kNumDouble, &value, 0, 1, &pixel, 0);
    return pixel;
}

constexpr int32_t kRun = 512;  // points that are read at a time

}  // namespace

// Compares places along the scales instead of pixels. The mark is placed on the scales of the
// search and the points on those of their own plot, so plots with different ranges can be
// compared.
AnalogBaseType::Hit AnalogBaseType::NearestToMark(const PlotSeries& series, const Scale& xScale, const Scale& yScale,
                                                  const PixelSearch& search) {
    const auto placeOf = [](const Scale& scale, double value) { return ExactScale(scale.map).PlaceOf(value); };
    const double h = placeOf(*search.xScale, ValueOnScale(search.xScale, search.x)),
                 v = placeOf(*search.yScale, ValueOnScale(search.yScale, search.y));
    Hit hit;
    if (series.isEven) {
        // Only x decides the index here. With x0 = 10 and dx = 0.5, an x of 12.3 gives 4.6, which
        // rounds to 5, the point at 12.5. The y value enters only into the distance.
        hit.index = PinIndex(std::nearbyint((search.XOn(xScale) - series.x0) / series.dx), series.count, &hit.status);
        hit.distance = PointDistance(search.metric, placeOf(xScale, series.XAt(hit.index)) - h,
                                     placeOf(yScale, series.y.Value(hit.index)) - v);
    } else {
        const NearestPixel nearest =
            FindNearestPlace(xScale.map, yScale.map, series.x, series.y, series.count, h, v, search.metric);
        hit = {nearest.index, nearest.index < 0 ? kNoPlotData : kPointFound, nearest.distance};
    }
    // Who only gives x has named no plot: all with a point in the same column of pixels are equally near.
    if (search.metric == kHorizontalDistance && hit.index >= 0)
        hit.distance = std::fabs(PixelOf(xScale.map, series.XAt(hit.index)) - search.point.h);
    return hit;
}

AnalogBaseType::Hit AnalogBaseType::NearestInPixels(int32_t plot, const PixelSearch& search) {
    const Scale *const xScale = GetPlotScale(kXScalePart, plot), *const yScale = GetPlotScale(kYScalePart, plot);
    const PlotSeries series = GetPlotData(plot - m_firstPlot);
    // Plots of this manner ignore the caller's metric and, further down, a mark given as values.
    const int32_t metric = m_manner.onlyVertical ? int32_t{kVerticalDistance} : search.metric;
    Hit hit;
    // Callers rely on an untouched Hit having an index below 0, which they read as no hit.
    if (!series.count || !xScale || !yScale) return hit;
    if (search.xScale && !m_manner.onlyVertical) return NearestToMark(series, *xScale, *yScale, search);

    if (series.isEven) {
        double x = 0;
        // The mouse position becomes an x value first, so that the index follows by division,
        // without a loop over the points.
        ScaleMapPixels32ToValues(xScale->map, kNumDouble, &search.point.h, 0, 1, &x, 0);
        hit.index = PinIndex(std::nearbyint((x - series.x0) / series.dx), series.count, &hit.status);
        hit.distance = PointDistance(metric, PixelOf(xScale->map, series.XAt(hit.index)) - search.point.h,
                                     PixelOf(yScale->map, series.y.Value(hit.index)) - search.point.v);
        return hit;
    }

    // The tolerance goes along only for the vertical manner; other plots pass -1.
    const NearestPixel nearest = FindNearestPixel(xScale->map, yScale->map, series.x, series.y, series.count,
                                                  search.point, metric, m_manner.onlyVertical ? search.tolerance : -1);
    return {nearest.index, nearest.index < 0 ? kNoPlotData : kPointFound, nearest.distance};
}

bool AnalogBaseType::IsInPlotArea(int32_t plot, int32_t plotArea) {
    if (plotArea == -1) return true;
    // The entry stays null if the plot's scale has none, and the plot then counts as outside the
    // area.
    ScaleAttrEntry* entry = nullptr;
    FindPlotAttrEntry(m_graph, kYScalePart, PlotScaleIndex(*this, kYScalePart, plot), &entry);
    return entry && entry->port == plotArea;
}

// Finds the nearest point of all plots. Plots that don't reach the wanted place count only when there are no others.
AnalogBaseType::Hit AnalogBaseType::NearestAmongAll(const PixelSearch& search, int32_t* plot) {
    // Two candidates are kept apart, because a pinned point at the end of a plot could be nearer
    // than a real hit on another plot.
    Hit best, pinned;
    int32_t pinnedPlot = kNoPlot;
    PointStatus last = kNoPlotData;
    for (int32_t i = m_firstPlot; i < m_firstPlot + m_plotCount; i++) {
        if (!IsInPlotArea(i, search.plotArea)) continue;
        const Hit hit = NearestInPixels(i, search);
        if (hit.index < 0) continue;
        last = hit.status;
        Hit& kept = hit.status == kPointFound ? best : pinned;
        // An equal distance doesn't replace the kept hit, so the earlier plot wins.
        if (kept.index >= 0 && hit.distance >= kept.distance) continue;
        kept = hit;
        if (hit.status == kPointFound) {
            *plot = i;
        } else {
            const PlotData* const record = PlotPrivateData(*this, i);
            // An empty plot in this manner can still give a pinned hit. Its number is replaced by
            // kNoPlot, which makes the final status kNoPlotData.
            pinnedPlot = m_manner.mayLackPoints && (!record || !record->cnt) ? kNoPlot : i;
        }
        // x and y together mean a single point, which may lie on a later plot.
        const bool isPoint = search.xScale && search.metric == kSquaredDistance;
        // The first plot with uneven points whose hit is within the tolerance ends the search,
        // even if a later one is nearer. Plots with even points don't end it.
        if (!isPoint && !GetPlotData(i - m_firstPlot).isEven && hit.distance <= search.tolerance) break;
    }
    if (best.index < 0) {
        best = pinned;
        if (pinned.index >= 0) *plot = pinnedPlot;
    }
    if (best.index >= 0) best.status = *plot == kNoPlot ? kNoPlotData : last;
    return best;
}

PointStatus AnalogBaseType::FindNearestPoint(const PixelSearch& search, int32_t* plot, int32_t* index,
                                             double* distance) {
    Hit hit;
    if (search.allPlots) {
        // This must be read before the search, which writes the plot it finds to the same
        // variable.
        const bool hadPlot = *plot != kNoPlot;
        hit = NearestAmongAll(search, plot);
        if (hit.index < 0 && m_manner.mayLackPoints && hadPlot) hit.status = kNothingInReach;
    } else {
        // A named plot must belong to this chart and hold data; otherwise the search doesn't
        // start.
        const PlotData* const record = OwnsPlot(*plot) ? PlotPrivateData(*this, *plot) : nullptr;
        if (!record || !record->cnt) return kNoPlotData;
        hit = NearestInPixels(*plot, search);
    }
    // Without a hit, index and distance keep what the caller had in them. Both pointers may be
    // null.
    if (hit.index < 0) return hit.status;
    if (index) *index = hit.index;
    if (distance) *distance = hit.distance;
    return hit.status;
}

AnalogBaseType::Hit AnalogBaseType::NearestToValue(int32_t plot, const ValueSearch& search) const {
    constexpr double kExact = 1e-13;
    const PlotSeries series = GetPlotData(plot - m_firstPlot);
    Hit hit;
    if (series.isEven) {
        // This truncates instead of rounding: 2.9 steps give point 2. The small addition makes up
        // for division errors: 0.3 / 0.1 is slightly below 3 in binary and would otherwise give 2.
        hit.index = PinIndex(std::trunc((search.x - series.x0) / series.dx + kExact), series.count, &hit.status);
        // For even points the distance is measured along x alone; y and the metric have no part in
        // it.
        hit.distance = std::fabs(series.XAt(hit.index) - search.x);
        return hit;
    }
    double x[kRun], y[kRun];
    // Points are copied in runs to keep the buffers small: 1200 points are read as 512, 512 and
    // 176.
    for (int32_t begin = 0; begin < series.count; begin += kRun) {
        const int32_t count = std::min(kRun, series.count - begin);
        series.x.Read(begin, count, x);
        series.y.Read(begin, count, y);
        for (int32_t i = 0; i < count; i++) {
            const double distance = PointDistance(search.metric, search.x - x[i], search.y - y[i]);
            // The first point is taken even if its distance is NaN, but the first real distance
            // then replaces it. Without this, a NaN at the start would stay, since no comparison
            // with it is true.
            const bool isFirst = hit.index < 0 || (std::isnan(hit.distance) && !std::isnan(distance));
            if (!isFirst && !(distance < hit.distance)) continue;
            hit = {begin + i, kPointFound, distance};
            // A match this close ends the search at once, so later duplicates are not looked at.
            if (distance <= kExact) return hit;
        }
    }
    return hit;
}

PointStatus AnalogBaseType::FindPointAtValue(const ValueSearch& search, int32_t* plot, int32_t* index,
                                             double* distance) {
    if (!m_plotCount) return kNoPlotData;
    Hit best;
    if (*plot != kNoPlot) {
        if (!OwnsPlot(*plot) && !m_manner.takesLastPlot) return kNotItsPlot;
        best = NearestToValue(*plot, search);
    } else {
        for (int32_t i = m_firstPlot; i < m_firstPlot + m_plotCount; i++) {
            // Empty plots must be skipped here, because an even series without points would still
            // yield index 0 from PinIndex.
            if (!GetPlotData(i - m_firstPlot).count) continue;
            const Hit hit = NearestToValue(i, search);
            // The negated comparison also rejects a NaN distance once there is a hit, and keeps
            // the earlier plot if two are equally near.
            if (hit.index < 0 || (best.index >= 0 && !(hit.distance < best.distance))) continue;
            best = hit;
            *plot = i;
        }
    }
    if (best.index < 0) return kNoPlotData;
    if (index) *index = best.index;
    if (distance) *distance = best.distance;
    return best.status;
}
