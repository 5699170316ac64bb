// Mixed-signal graphs stack their plot areas in a viewport, and list the plots beside it. The viewport and the list
// have a scroll bar each. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"
#include "panes/BarTracking.h"

class GraphSplitBar;
class StdGraph;

// The rectangle in which plots, and marks over them, are visible. In graphs without a viewport it is the whole graph.
Rect PlotsViewOf(const StdGraph* graph);
BarState StateOfViewport(const StdGraph* graph);    // the vertical scroll bar, in pixels
BarState StateOfLegendArea(const StdGraph* graph);  // the horizontal scroll bar
void ScrollViewport(StdGraph* graph, int32_t to);   // stops at the end of the content
void ScrollLegendArea(StdGraph* graph, int32_t to);
void GrowViewport(StdGraph* graph, int32_t wider, int32_t higher);  // also enlarges the graph around it
void SizeStackedPlotArea(StdGraph* graph, int32_t plotArea, int32_t width, int32_t height);
void MoveSplitBar(StdGraph* graph, const GraphSplitBar& bar, int32_t by);
// Call it when `where` lies near the upper or lower edge, or beyond.
void ScrollViewportTowards(StdGraph* graph, Point where);

// The scroll bar of the viewport is kLegendVerticalBarPart, that of the legends kLegendHorizontalBarPart.
void DrawViewportBar(const StdGraph* graph, const Part* bar);
uint32_t TrackViewportBar(StdGraph* graph, int32_t bar, const ActionRecord& record);
uint32_t ShowViewportBar(StdGraph* graph, int32_t bar, bool show);
