// What graphs are still to get.
#include "editor/osupport.h"
#include "graphs/Graph.h"
#include "graphs/PlotDrawing.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"

void DrawPlot(PlotData*, GraphList<MappedPoint>) {}
void DrawFillPlot(PlotData*, GraphList<MappedPoint>, const Rect*, StdGraph*, int32_t) {}

// Gives the index of the scale with this kind and number, or -1, and then leaves entry and row
// untouched. Both may be null when the caller needs just the index.
int32_t FindPlotAttrEntry(const StdGraph* graph, int32_t scaleKind, int32_t number, ScaleAttrEntry** entry,
                          ScaleLegendRow** row) {
    const GraphPrivateData* const data = graph->graphData;
    for (int32_t i = 0; data && i < ItemCount(data->scales); i++) {
        ScaleAttrEntry* const found = ItemAt(data->scales, i);
        if (found->partID != scaleKind || found->partOrder != number) continue;
        if (entry) *entry = found;
        // Legend rows have the same order as the scales, so one index serves both lists.
        if (row) *row = ItemAt(data->scaleLegend, i);
        return i;
    }
    return -1;
}
Scale* FindScale(const StdGraph* graph, int32_t scaleKind, int32_t number) {
    Part* const part = FindPart(graph, scaleKind, number);
    // The class is checked before the cast; a part of another class gives null.
    return ObjIsKindOf(part, kScaleClass) ? static_cast<Scale*>(part) : nullptr;
}
