/*
 * Draws the history of an intensity chart as columns of colours and fits its y and z scales to
 * that history. Both jobs go through ForEachVisibleRun, which splits the visible part of the x
 * scale into at most two runs of entries: drawing hands a run to DrawRun, fitting searches it for
 * its least and greatest value. Entries have running numbers while their values lie in a ring, so
 * SlotOf turns a number into a slot before values are read. A bitmap lives for one run and is
 * freed after it is drawn.
 */
#include "graphs/IntensityCharts.h"

#include <algorithm>
#include <cmath>

#include "graphs/Graph.h"
#include "graphs/GraphDrawing.h"
#include "graphs/GraphScales.h"
#include "graphs/IntensityColors.h"
#include "graphs/IntensityImages.h"
#include "graphs/PlotAreas.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"

namespace {

struct ColumnRun {
    int64_t first, last;  // numbers of entries; first > last: none
    double moved;         // how far to the right of their own place they are drawn
};
// The clamp keeps the cast defined: 1e15 fits in an int64_t, an infinite end of a range would not.
// NaN counts as entry 0.
int64_t Entry(double value) {
    constexpr double kFarthest = 1e15;
    return std::isnan(value) ? 0 : int64_t(std::floor(std::clamp(value, -kFarthest, kFarthest)));
}
// Cuts the run to the entries that the history still holds. Without an overlap first comes out
// greater than last, and ForEachVisibleRun drops the run.
ColumnRun RunBetween(const ChartHistory& history, double from, double to, double moved) {
    return {std::max(Entry(from - moved), history.First()), std::min(Entry(to - moved), history.End() - 1), moved};
}

template <class Function>
void ForEachVisibleRun(const StdGraph* chart, const ChartHistory& history, double from, double to,
                       const Function& function) {
    const ScaleMap& map = FindScale(chart, kXScalePart)->map;
    // Rounded down to whole columns, so that the entries of the older sweep land on whole places
    // and DrawRun can cast moved without loss.
    const double lower = map.LowerEnd(), upper = map.UpperEnd(), width = std::floor(upper - lower);
    const auto end = double(history.End());
    const auto call = [&](const ColumnRun& run) {
        if (run.first <= run.last) function(run);
    };
    call(RunBetween(history, std::max(from, lower), std::min(to, upper), 0));
    // With a scale from 100 to 200 and End() at 130, the first run is 100 to 129. The second fills
    // the places 131 to 200 with the entries 31 to 100, moved by 100. Place 130 stays free as the
    // gap between the new sweep and the old one.
    const bool isSweep = chart->graphType == kIntensitySweepChart;
    // To the right of the newest value a sweep chart still shows the sweep before.
    if (isSweep && end < upper && end >= lower)
        call(RunBetween(history, std::max(from, end + 1), std::min(to, upper), width));
}

MgErr DrawRun(StdGraph* chart, const ChartHistory& history, const ColumnRun& run, const ScaleMap& map,
              const Rect& area) {
    const Scale *const y = FindScale(chart, kYScalePart), *const z = FindScale(chart, kZScalePart);
    const PlotArray values = history.Rows();
    // Pixels come from the places on the scale, which are the entry numbers plus the distance by
    // which the run is moved.
    IntensityCells columns =
        CellsOnScale(map, int32_t(run.first + int64_t(run.moved)), int32_t(run.last + int64_t(run.moved)));
    const IntensityCells rows = VisibleCells(*y, values.sizes[1]);
    const Rect place = {int16_t(std::max<int32_t>(rows.pixelStart, area.top)),
                        int16_t(std::max<int32_t>(columns.pixelStart, area.left)),
                        int16_t(std::min<int32_t>(rows.pixelEnd, area.bottom)),
                        int16_t(std::min<int32_t>(columns.pixelEnd, area.right))};
    // A run clipped away entirely is no error, but RenderIntensityBitmap would report one for an
    // empty image.
    if (place.top >= place.bottom || place.left >= place.right) return kErrNone;
    // The entries' slots in the ring. A run may continue at the ring's beginning.
    const int32_t slot = history.SlotOf(run.first), count = int32_t(run.last - run.first);
    // From here on first and last are slots, in an order that keeps the direction of the scale.
    // They may pass the end of the ring, because RenderIntensityBitmap takes them modulo the
    // number of slots: in a ring of 100, slot 98 and count 4 read 98, 99, 0, 1 and 2.
    const bool ascends = columns.first <= columns.last;
    columns.first = ascends ? slot : slot + count;
    columns.last = ascends ? slot + count : slot;
    UHandle bitmap = nullptr;
    const MgErr err = RenderIntensityBitmap(*z, values, columns, rows, false, place, &bitmap);
    if (!err) DrawIntensityBitmap(ColorTableOf(chart), kIntensityColors, place, bitmap);
    DSDisposeHandle(bitmap);
    return err;
}

}  // namespace

MgErr DrawIntensityColumns(StdGraph* chart, const ChartHistory& history, double from, double to, int32_t shift,
                           const Rect& clip) {
    if (!FindScale(chart, kYScalePart) || !FindScale(chart, kZScalePart)) return kErrNone;
    if (EnsureIntensityData(chart)) return kErrNoMemory;
    if (!ColorTableOf(chart) && BuildColorTable(chart)) return kErrNoMemory;
    MgErr err = kErrNone;
    if (history.PlotCount() && history.End()) {
        // A copy is shifted, so the scale itself keeps its pixels.
        ScaleMap map = FindScale(chart, kXScalePart)->map;
        map.pixelStart += shift;
        map.pixelEnd += shift;
        Rect area;
        GetPlotAreaBounds(chart, &area);
        area = InsetRect(area, 1);
        area.left = int16_t(area.left + shift);
        area.right = int16_t(area.right + shift);
        chart->intensity->bounds = area;
        // The first error is kept and stops a second run. The grids are drawn in spite of it.
        ForEachVisibleRun(chart, history, from, to, [&](const ColumnRun& run) {
            if (!err) err = DrawRun(chart, history, run, map, area);
        });
    }
    DrawGraphGrids(chart, &clip, kEveryPlotArea, shift);
    return err;
}

MgErr FitIntensityChart(StdGraph* chart, const ChartHistory& history) {
    const PlotArray values = history.Rows();
    Scale *const y = FindScale(chart, kYScalePart), *const z = FindScale(chart, kZScalePart);
    if (!y || !z || !values.sizes[1]) return kErrNone;
    // The y scale comes first, because the rows searched for the z range are those it shows after
    // its own fit. Row n reaches from n to n + 1, so the range ends at the number of rows, not one
    // below it.
    if (chart->objFlags & kGraphFitY && ScaleFitIsOn(chart, kYScalePart, 0)) {
        if (const MgErr err = SetScaleRange(y, kExactRange, 0, values.sizes[1])) return err;
    }
    if (!(chart->objFlags & kGraphFitZ) || !ScaleFitIsOn(chart, kZScalePart, 0)) return kErrNone;
    const IntensityCells rows = VisibleCells(*y, values.sizes[1]);
    if (rows.pixelStart == rows.pixelEnd) return kErrNone;
    const auto [firstRow, lastRow] = std::minmax(rows.first, rows.last);
    const ScaleMap& x = FindScale(chart, kXScalePart)->map;
    const ValueRun all = values.Run();
    double least = 0, most = 0;
    bool found = false, changed = false;
    ForEachVisibleRun(chart, history, x.LowerEnd(), x.UpperEnd(), [&](const ColumnRun& run) {
        // Searches one entry at a time, since neighbouring entries may lie at opposite ends of the
        // ring. The results accumulate over entries and runs.
        for (int64_t entry = run.first; entry <= run.last; entry++) {
            const int64_t first = int64_t{history.SlotOf(entry)} * values.sizes[1] + firstRow;
            FindMinMax({all.At(first), all.stride, all.typeCode}, lastRow - firstRow + 1, &least, &most, &found,
                       z->map.mappingMode == kLogarithmicMapping);
        }
    });
    if (!found) return kErrNone;
    return FitScaleToRange(z, 0, least, most, &changed);
}
