// Finds the plot that was drawn at a point.
#include <algorithm>
#include <cmath>

#include "graphs/ChartPoints.h"
#include "graphs/Graph.h"
#include "graphs/GraphDrawing.h"
#include "graphs/PlotLines.h"
#include "graphs/PlotTypes.h"
#include "mgcore/Settings.h"

namespace {

// True when p is nearer than reach to the line from a to b, or to a if a gap follows.
bool IsNearSegment(Point32 p, Point32 a, Point32 b, double reach) {
    if (IsGap(a)) return false;
    if (IsGap(b)) b = a;
    const auto within = [&](int32_t at, int32_t one, int32_t other) {
        return at >= std::min(one, other) - reach && at <= std::max(one, other) + reach;
    };
    if (!within(p.v, a.v, b.v) || !within(p.h, a.h, b.h)) return false;
    const int64_t dv = int64_t{b.v} - a.v, dh = int64_t{b.h} - a.h, pv = int64_t{p.v} - a.v, ph = int64_t{p.h} - a.h;
    if (!dv && !dh) return double(pv * pv + ph * ph) < reach * reach;
    const int64_t across = pv * dh - ph * dv;
    return double(across) * double(across) < reach * reach * double(dv * dv + dh * dh);
}

}  // namespace

int32_t FindPlotAtPoint(StdGraph* graph, Point point) {
    const Point32 at = {point.v, point.h};
    if (graph->graphType == kDigitalGraph) {
        const AutoPlotTypes plots = GraphTypeObjectForGraph(graph);
        int32_t plot = kNoPlot;
        PixelSearch search;
        search.point = at;
        return plots && plots->FindNearestPoint(search, &plot, nullptr, nullptr) == kPointFound ? plot : kNoPlot;
    }
    if (graph->IsChart()) {
        MapChart(graph);
    } else if (graph->objFlags & kGraphRedrawAll) {  // its points may have been mapped for a printed page
        if (const AutoPlotTypes plots = GraphTypeObjectForGraph(graph)) plots->MapToPixels();
    }
    const GraphList<PlotData> list = graph->graphData ? graph->graphData->plots : nullptr;
    for (int32_t i = 0; i < ItemCount(list); i++) {
        const PlotData& plot = (*list)->items[i];
        if (plot.flags & PlotData::kHidden) continue;  // its points are mapped all the same
        const int32_t count = std::min(plot.cnt, ItemCount(plot.mapped));
        const double reach = (plot.width - 1) * 0.5 + GetSetting("PlotHitThreshold");
        for (int32_t k = 1; k < count; k++) {
            if (IsNearSegment(at, (*plot.mapped)->items[k - 1], (*plot.mapped)->items[k], reach)) return i;
        }
    }
    return kNoPlot;
}
