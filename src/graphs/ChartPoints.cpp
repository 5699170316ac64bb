/*
 * Reads the samples of a chart's plots from its history and maps them to pixels. MapPlots handles
 * one stretch of the x scale and can move the result sideways; MapChart calls it for the whole
 * visible range without a shift. The samples of one plot at a time go through a shared buffer, are
 * thinned where the plot's style allows it, and are handed to MapXYPlot with the maps of both
 * scales. MapPlots uses the x scale and the graph data unchecked, so its callers must make sure
 * that both exist.
 */
#include "graphs/ChartPoints.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "graphs/ChartHistories.h"
#include "graphs/ChartScales.h"
#include "graphs/GraphDrawing.h"
#include "graphs/PlotDrawing.h"
#include "graphs/PlotMapping.h"
#include "graphs/PlotPoints.h"
#include "graphs/ScaleAttributes.h"

namespace {

// Reads the visible samples of a plot between two values of the x scale, and the next sample on either side.
void ReadVisible(const StdGraph* chart, const ChartHistory& history, const XRange& range, int32_t plot, double from,
                 double to, ChartSamples* out) {
    history.Read(plot, std::max(from, range.lower), std::min(to, range.upper), 0, out);
    if (!IsSweep(chart)) return;
    const double newest = history.XSpan().last;
    if (newest < range.lower || newest >= range.upper || to <= newest) return;
    // To the right of the newest value a sweep chart still shows the sweep before.
    ChartSamples before;
    // With a range of 100 to 200 and the newest value at 130, this reads 30 to 100 and moves it by
    // the width of 100, to 130 to 200.
    history.Read(plot, std::max(from, newest) - range.Width(), std::min(to, range.upper) - range.Width(), range.Width(),
                 &before);
    const double gap = std::numeric_limits<double>::quiet_NaN();
    // The NaN keeps a line from joining the newest sample to the older sweep.
    if (!out->x.empty()) out->Add(out->x.back(), gap);
    for (size_t i = 0; i < before.x.size(); i++)
        if (before.x[i] > newest) out->Add(before.x[i], before.y[i]);
}

// Thins out the samples that share a column of pixels: the first, the last and the extremes draw the same line.
void ThinOut(const ScaleMap& map, ChartSamples* samples) {
    const size_t count = samples->x.size();
    // A run below keeps at most four samples, so only long series are thinned: 500 columns need
    // 4100 samples.
    if (count < 8 * size_t(std::abs(map.pixelEnd - map.pixelStart)) + 100) return;
    std::vector<int32_t> columns(count);
    ScaleMapValuesToPixels32(map, kNumDouble, samples->x.data(), sizeof(double), count, columns.data(),
                             sizeof(int32_t));
    // Rewrites the samples in place. A run keeps no more samples than it has, so kept can't pass
    // the run being read.
    size_t kept = 0;
    for (size_t first = 0, end; first < count; first = end) {
        size_t least = first, most = first;
        const auto goesOn = [&](size_t i) {  // a gap ends the run
            return i < count && columns[i] == columns[first] && !std::isnan(samples->y[i - 1] + samples->y[i]);
        };
        for (end = first + 1; goesOn(end); end++) {
            if (samples->y[end] < samples->y[least]) least = end;
            if (samples->y[end] > samples->y[most]) most = end;
        }
        // Ascending order keeps x sorted and puts equal indexes side by side, where the loop skips
        // them. Samples 10 to 19 with the least at 14 and the most at 12 give 10, 12, 14 and 19.
        const auto [low, high] = std::minmax(least, most);
        const double x[] = {samples->x[first], samples->x[low], samples->x[high], samples->x[end - 1]},
                     y[] = {samples->y[first], samples->y[low], samples->y[high], samples->y[end - 1]};
        const size_t at[] = {first, low, high, end - 1};
        for (size_t i = 0; i < 4; i++) {
            if (i && at[i] == at[i - 1]) continue;
            samples->x[kept] = x[i];
            samples->y[kept++] = y[i];
        }
    }
    samples->x.resize(kept);
    samples->y.resize(kept);
}

}  // namespace

MgErr MapPlots(StdGraph* chart, const ChartHistory& history, double from, double to, int32_t shift) {
    const Scale* const x = FindScale(chart, kXScalePart);
    const XRange range(x);
    ScaleMap map = x->map;
    // Only the pixels move; from and to still refer to the unshifted scale.
    map.pixelStart += shift;
    map.pixelEnd += shift;
    MarkReferencedPlots(chart->graphData);
    ChartSamples samples;  // one buffer for all plots
    for (int32_t i = 0; i < ItemCount(chart->graphData->plots); i++) {
        PlotData* const plot = ItemAt(chart->graphData->plots, i);
        const Scale* const y = FindScale(chart, kYScalePart, plot->yScale);
        samples.x.clear();
        samples.y.clear();
        if (y && i < history.PlotCount()) ReadVisible(chart, history, range, i, from, to, &samples);
        if (samples.x.empty()) {
            // Without this the plot would keep the points of an earlier call.
            SetPointCount(plot, 0);
            continue;
        }
        // Fills between two plots need all points of both.
        const bool isInFill = plot->fillStyle >= kFillToPlot || plot->plotFlags & PlotData::kReferenced;
        // Point styles and bars show samples one by one, so such plots aren't thinned.
        if (!plot->pointStyle && !(plot->fillStyle & kBarWidth) && !isInFill) ThinOut(map, &samples);
        const auto run = [](const std::vector<double>& values) {
            return ValueRun{reinterpret_cast<const uint8_t*>(values.data()), sizeof(double), kNumDouble};
        };
        if (const MgErr err = MapXYPlot(map, y->map, plot, run(samples.x), run(samples.y), int32_t(samples.x.size())))
            return err;
    }
    return kErrNone;
}

void MapChart(StdGraph* chart) {
    const Scale* const x = FindScale(chart, kXScalePart);
    if (!x || !chart->graphData || IsIntensityType(chart->graphType)) return;
    const ChartHistory history(chart);
    const XRange range(x);
    MapPlots(chart, history, range.lower, range.upper, 0);
}
