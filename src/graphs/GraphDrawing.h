// Shows the data of graphs: fits the scales, maps plots to pixels, and draws the plot areas. For the UI thread.
#pragma once
#include "graphs/GraphData.h"
#include "graphs/PlotTypes.h"

class StdGraph;

bool IsDrawnNow(const StdGraph* graph);  // not on a page that isn't shown, nor while its panel's updates wait

enum GraphDrawOptions : uint32_t { kMayFitScales = 0x1, kIgnoreDynamicData = 0x2 };
// Draws data, which must have the graph's type. redraw: they are shown already, and not new. blink: a DrawState. Reply
// bits: kReplyFailed, and kReplyRedrawn when more than the plots has changed.
uint32_t DrawGraphData(StdGraph* graph, const void* data, bool redraw, int32_t blink, uint32_t options);

// Makes up for fits that were put off while the graph was hidden.
void FitGraphToData(StdGraph* graph, const void* data);
// Has the next drawing fit the scales, as for new data. Call it when the plots have another meaning, or others are
// visible. The caller has the graph drawn.
void ScalesFitAgain(StdGraph* graph);

// The number of plot areas, and the rectangle around them.
int32_t GetPlotAreaBounds(const StdGraph* graph, Rect* bounds = nullptr);

// Makes records for as many plots as the data have, but at least for the wanted numbers. New ones get default colours
// and names.
MgErr SetNumPlots(StdGraph* graph, int32_t wanted, int32_t alsoWanted = 0);
MgErr InitPlotDefaults(StdGraph* graph, PlotData* plot, PlotLegendRow* row, int32_t index, bool digital,
                       int32_t colorIndex);             // row may be null
int32_t FindPlotAtPoint(StdGraph* graph, Point point);  // kNoPlot when no plot is drawn there
void ReleasePixelPoints(GraphPrivateData* data);
// Marks the plots to which others are filled: they keep all of their points.
void MarkReferencedPlots(GraphPrivateData* data);

// What RedrawGraph does, besides drawing the plots again.
struct GraphRedraw {
    int32_t scaleKind = 0, scaleNumber = 0;  // the scale that has changed; scaleKind 0: none
    const Rect* oldBounds = nullptr;         // the scale's old bounds: the other parts make room for the new ones
    int32_t adjustMode = 3;
    bool scrollBar = true;
    bool finish = true;  // false when more changes follow
    bool keepCursors = false, keepAnnotations = false;
    bool draw = true;
};
MgErr RedrawGraph(StdGraph* graph, const GraphRedraw& what = {});
