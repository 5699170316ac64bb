// Mixed-signal graphs stack their plot areas in a viewport and list the plots beside it. Each has a scroll bar, for
// when there is more than it can show. For the UI thread.
#pragma once
#include "heapobjs/Actions.h"
#include "panes/BarTracking.h"

class GraphSplitBar;
class StdGraph;

// Where plots show, and what is drawn over them: in other graphs all of the graph.
Rect PlotsViewOf(const StdGraph* graph);
BarState StateOfViewport(const StdGraph* graph);    // up and down, in pixels
BarState StateOfLegendArea(const StdGraph* graph);  // to the side
void ScrollViewport(StdGraph* graph, int32_t to);   // as far as there is something
void ScrollLegendArea(StdGraph* graph, int32_t to);
void GrowViewport(StdGraph* graph, int32_t wider, int32_t higher);  // and the graph around it
void SizeStackedPlotArea(StdGraph* graph, int32_t plotArea, int32_t width, int32_t height);
void MoveSplitBar(StdGraph* graph, const GraphSplitBar& bar, int32_t by);
void ScrollViewportTowards(StdGraph* graph, Point where);  // which lies near its upper or lower edge, or beyond

// The bars have the parts kLegendVerticalBarPart, of the viewport, and kLegendHorizontalBarPart.
void DrawViewportBar(const StdGraph* graph, const Part* bar);
uint32_t TrackViewportBar(StdGraph* graph, int32_t bar, const ActionRecord& record);
uint32_t ShowViewportBar(StdGraph* graph, int32_t bar, bool show);
