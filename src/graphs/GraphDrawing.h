// Shows the data of graphs: scales that fit, plots mapped to pixels, plot areas drawn. For the UI thread.
#pragma once
#include "graphs/GraphData.h"
#include "graphs/PlotTypes.h"

class StdGraph;

enum GraphDrawOptions : uint32_t { kMayFitScales = 0x1, kIgnoreDynamicData = 0x2 };
// Data: of the type that the graph has. redraw: what is shown already; else it is new. blink: DrawState. Reply bits:
// kReplyFailed, and kReplyRedrawn when more than the plots has changed.
uint32_t DrawGraphData(StdGraph* graph, const void* data, bool redraw, int32_t blink, uint32_t options);

void FitGraphToData(StdGraph* graph, const void* data);  // what waits since it was not shown: the scales that fit
// After a change of what the plots mean or of which ones show: the next drawing fits the scales, as for new data. The
// caller sees to the drawing.
void ScalesFitAgain(StdGraph* graph);

// How many plot areas it has, and their common rectangle.
int32_t GetPlotAreaBounds(const StdGraph* graph, Rect* bounds = nullptr);

// The records of plots: as many as the data have, or at least wanted. New ones get default colours and names.
MgErr SetNumPlots(StdGraph* graph, int32_t wanted, int32_t alsoWanted = 0);
MgErr InitPlotDefaults(StdGraph* graph, PlotData* plot, PlotLegendRow* row, int32_t index, bool digital,
                       int32_t colorIndex);             // row: or null
int32_t FindPlotAtPoint(StdGraph* graph, Point point);  // the plot that is drawn there; kNoPlot
void ReleasePixelPoints(GraphPrivateData* data);
void MarkReferencedPlots(GraphPrivateData* data);  // those that others are filled to: all of their points are kept

// What RedrawGraph does beside drawing the plots again.
struct GraphRedraw {
    int32_t scaleKind = 0, scaleNumber = 0;  // the scale that has changed; 0: none
    const Rect* oldBounds = nullptr;         // of that scale: the others make room for it
    int32_t adjustMode = 3;
    bool scrollBar = true;
    bool finish = true;  // and no more changes follow
    bool keepCursors = false, keepAnnotations = false;
    bool draw = true;
};
MgErr RedrawGraph(StdGraph* graph, const GraphRedraw& what = {});
