/*
 * Draws an array as an intensity graph and answers questions about its cells. MapToPixels renders
 * the visible cells into a bitmap of colour numbers and stores it with its bounds in the graph's
 * intensity record; Render then draws it, so it has to come second. The bitmap is normally freed
 * after that, but a setting keeps it, and RecolorIntensityImage can then show new colours without
 * reading the values again. The remaining methods find the ranges for fitting scales, the cell
 * under a pixel and the value of a cell.
 */
#include "graphs/IntensityPlotType.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "QXManager/Pens.h"
#include "graphs/Graph.h"
#include "graphs/GraphDrawing.h"
#include "graphs/GraphMarks.h"
#include "graphs/IntensityColors.h"
#include "graphs/PlotAreas.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectState.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Settings.h"
#include "qxrt/Numerics.h"
#include "windows/ClipScope.h"

static bool KeepsImages() {
    return GetSetting("keepIntensityBitmaps");
}

IntensityPlotType::IntensityPlotType(StdGraph* graph, const QXDataPtr& data, int32_t firstPlot, int32_t dataKind,
                                     int32_t element)
    : GraphTypeObject(graph, data, firstPlot, dataKind, element),
      m_isTransposed(graph->graphType == kTransposedIntensityGraph),
      m_values(PlotValue{m_data.type, static_cast<const uint8_t*>(m_data.data)}.Array()) {}

// The second argument is ignored: the scale depends on the kind alone.
Scale* IntensityPlotType::GetPlotScale(int32_t scaleKind, int32_t) {
    return FindScale(m_graph, scaleKind);
}

// Prepares what Render needs. Missing data or a missing scale is no error, but the old image is
// removed so that Render doesn't draw it again.
MgErr IntensityPlotType::MapToPixels() {
    const Scale *const x = FindScale(m_graph, kXScalePart), *const y = FindScale(m_graph, kYScalePart),
                       *const z = FindScale(m_graph, kZScalePart);
    if (!HasData() || !x || !y || !z) {
        // Disposes the image of older data.
        if (m_graph->intensity) DSDisposeHandle(std::exchange(m_graph->intensity->bitmap, nullptr));
        return kErrNone;
    }
    if (EnsureIntensityData(m_graph)) return kErrNoMemory;
    // An existing table is left alone, since it may be one that a program has set.
    if (!ColorTableOf(m_graph) && BuildColorTable(m_graph)) return kErrNoMemory;
    Rect area;
    GetPlotAreaBounds(m_graph, &area);
    const IntensityCells columns = VisibleCells(*x, CountX()), rows = VisibleCells(*y, CountY());
    // Keeps the image one pixel away from each edge of the plot area. If the area goes from 10 to
    // 110, cells from 5 to 130 are cut to 11 and 109. Two zero edges mean that no cell is visible
    // and give empty bounds.
    const auto within = [](int32_t start, int32_t end, int32_t low, int32_t high, int16_t* from, int16_t* to) {
        const bool isSeen = start || end;
        *from = static_cast<int16_t>(!isSeen ? 0 : start > low ? start : low + 1);
        *to = static_cast<int16_t>(!isSeen ? 0 : end < high ? end : high - 1);
    };
    // A reference into the record, so Render and RecolorIntensityImage find the same place later.
    Rect& place = m_graph->intensity->bounds;
    within(rows.pixelStart, rows.pixelEnd, area.top, area.bottom, &place.top, &place.bottom);
    within(columns.pixelStart, columns.pixelEnd, area.left, area.right, &place.left, &place.right);
    const MgErr err =
        RenderIntensityBitmap(*z, m_values, columns, rows, m_isTransposed, place, &m_graph->intensity->bitmap);
    return err ? kErrNoMemory : kErrNone;
}

void IntensityPlotType::Render(int32_t) {
    IntensityData* const record = m_graph->intensity;
    const bool hasImage = record && record->bitmap;  // false when the scales show no cell
    Rect area;
    GetPlotAreaBounds(m_graph, &area);
    DInsetRect(&area, 1, 1);
    // Without an image the place is empty and lies in the upper left corner. The second rectangle
    // below then covers the whole area and the other three are empty.
    const Rect place = hasImage ? record->bounds : Rect{area.top, area.left, area.top, area.left};
    const auto* const background = FindPart(m_graph, kContentPart);
    const uint32_t color =
        ObjIsKindOf(background, kCosmeticClass) ? static_cast<const Cosmetic*>(background)->bgColor : 0;
    // The strips on the left and right have the full height, those above and below just the width
    // of the image, so they don't overlap. The minima and maxima keep them within the area.
    const Rect around[] = {{area.top, area.left, area.bottom, std::min(place.left, area.right)},
                           {area.top, std::max(place.right, area.left), area.bottom, area.right},
                           {area.top, place.left, std::min(place.top, area.bottom), place.right},
                           {std::max(place.bottom, area.top), place.left, area.bottom, place.right}};
    {
        const PenScope pen;
        DSelectNormPen(color, 0xFFFFFF);
        for (const Rect& r : around) {
            if (r.left < r.right && r.top < r.bottom) DPaintRect(&r);
        }
    }
    if (!hasImage) {
        DrawGraphGrids(m_graph, &area, kEveryPlotArea);
        return;
    }
    DrawIntensityBitmap(ColorTableOf(m_graph), kIntensityColors, place, record->bitmap);
    DrawGraphGrids(m_graph, &area, kEveryPlotArea);
    if (KeepsImages()) return;
    DSDisposeHandle(record->bitmap);  // the next drawing makes a new one
    record->bitmap = nullptr;
}

// Draws the kept bitmap with the present colour table. This works because its bytes are numbers of
// colours, which stay valid as long as the values and scales do. False means that nothing was
// drawn.
bool RecolorIntensityImage(StdGraph* graph) {
    const IntensityData* const record = graph->intensity;
    // Charts are left out because they free their bitmaps after drawing and use the bounds for the
    // whole plot area.
    if (!KeepsImages() || graph->IsChart() || !record || !record->bitmap || !ColorTableOf(graph)) return false;
    // In these states the graph can't be drawn directly at this moment.
    if (graph->cachedImage || graph->objFlags & kGraphDisplayPending || !HeapGetWindow(graph->heap) ||
        !IsDrawnNow(graph) || ObjOrOwnerIsGreyed(graph, true))
        return false;
    const ObjCoordSystemScope port(graph);
    const ClipScope clipped(record->bounds);
    DrawIntensityBitmap(ColorTableOf(graph), kIntensityColors, record->bounds, record->bitmap);
    // The image covers the grids and marks, so both are drawn again on top of it.
    DrawGraphGrids(graph, &record->bounds, kEveryPlotArea);
    DrawGraphMarks(graph, nullptr);
    return true;
}

// Widens the range by what this plot needs and leaves it untouched if it has nothing to add. The z
// range depends on which cells x and y show, so a caller that fits several scales needs x and y
// first.
void IntensityPlotType::GetDataRange(PlotDataRange& range) {
    if (!range.scale || range.scale != FindScale(m_graph, range.scaleKind)) return;
    if (range.scaleKind != kZScalePart) {
        const int32_t count = range.scaleKind == kXScalePart ? CountX() : CountY();
        if (!count) return;
        // Cells reach from 0 to their count. With 50 cells, a range of 10 to 80 from other plots
        // becomes 0 to 80.
        range.minimum = range.found ? std::min(0.0, range.minimum) : 0;
        range.maximum = range.found ? std::max(double(count), range.maximum) : count;
        range.found = true;
        return;
    }
    const Scale *const x = FindScale(m_graph, kXScalePart), *const y = FindScale(m_graph, kYScalePart);
    if (!HasData() || !x || !y) return;
    const IntensityCells columns = VisibleCells(*x, CountX()), rows = VisibleCells(*y, CountY());
    if (columns.pixelStart == columns.pixelEnd || rows.pixelStart == rows.pixelEnd) return;
    // Lines are adjacent in memory along the inner axis, so the search reads whole pieces of them.
    const IntensityCells &outer = m_isTransposed ? rows : columns, &inner = m_isTransposed ? columns : rows;
    // On a reversed scale first is greater than last, but the search needs ascending indexes.
    const auto [firstLine, lastLine] = std::minmax(outer.first, outer.last);
    const auto [first, last] = std::minmax(inner.first, inner.last);
    const ValueRun all = m_values.Run();
    for (int32_t line = firstLine; line <= lastLine; line++) {
        const ValueRun cells = {all.At(int64_t{line} * m_values.sizes[1] + first), all.stride, all.typeCode};
        FindMinMax(cells, last - first + 1, &range.minimum, &range.maximum, &range.found, range.logarithmic);
    }
}

// Answers with the row as the plot and the column as the index. A point outside of the cells gets
// the nearest one and the status kPointPinned. The last argument is not written.
PointStatus IntensityPlotType::FindNearestPoint(const PixelSearch& search, int32_t* plot, int32_t* index, double*) {
    if (!HasData()) return kNoPlotData;
    PointStatus status = kPointFound;
    const auto find = [&](int32_t scaleKind, int32_t pixel, int32_t count) {
        const Scale* const scale = FindScale(m_graph, scaleKind);
        double value = 0;
        if (scale) ScaleMapPixels32ToValues(scale->map, kNumDouble, &pixel, 0, 1, &value, 0);
        // Negated so that NaN counts as outside too; it then ends up in cell 0.
        if (!(value >= 0 && value < count)) status = kPointPinned;
        // With 5 cells the value 3.7 gives cell 3, and 7.9 is limited to cell 4.
        return value > 0 ? static_cast<int32_t>(std::min(value, count - 1.0)) : 0;
    };
    *plot = find(kYScalePart, search.point.v, CountY());
    const int32_t x = find(kXScalePart, search.point.h, CountX());
    if (index) *index = x;
    return status;
}

// The plot is a row and the index a column, as FindNearestPoint reports them. The outputs are
// written just when the cell exists.
PointStatus IntensityPlotType::GetPointValue(int32_t plot, int32_t index, double* x, double* y, double* z) {
    if (plot == kNoPlot) return kNoPlotGiven;
    if (!HasData()) return kNoPlotData;
    if (index < 0 || index >= CountX() || plot < 0 || plot >= CountY()) return kPointPinned;
    *x = index;
    *y = plot;
    // In an array of 3 by 4, index 2 of plot 1 is value 2 * 4 + 1 = 9, or 1 * 4 + 2 = 6 if
    // transposed. The 64-bit product can't overflow for large arrays.
    const int64_t line = m_isTransposed ? plot : index, cell = m_isTransposed ? index : plot;
    *z = m_values.Run().Value(line * m_values.sizes[1] + cell);
    return kPointFound;
}
