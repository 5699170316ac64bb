// The plot areas of a graph: what lies behind its plots, their grid, and the plots themselves. In the current port.
#pragma once
#include "graphs/GraphData.h"

class GraphTypeObject;
class StdGraph;

enum PlotAreaDrawing : uint32_t {
    kAreaIsTransparent = 0x1,
    kAreaIsCovered = 0x10,  // other objects lie over it
    kChartScrolled = 0x100,
    kAreaIsRedrawn = 0x1000,  // what is known already
    kHasPlots = 0x10000,
    kPlotsAreInPixmap = 0x100000,
    kAreaNeedsBackground = 0x1000000,
};
// Reply bits: kReplyRedrawn when the area is to be drawn by the window instead. plots: null for charts.
uint32_t DrawPlotAreas(StdGraph* graph, const Rect& changed, uint32_t drawing, GraphTypeObject* plots);

constexpr int32_t kEveryPlotArea = -1;
// Colours, pictures and grids. asParts: the frame and the plot areas draw themselves, too: for a new pixmap.
// shift: all of it so many pixels further right, as the next ones.
void PaintPlotAreaBackgrounds(StdGraph* graph, const Rect* clip, bool asParts, int32_t shift = 0);
void DrawGraphGrids(StdGraph* graph, const Rect* clip, int32_t plotArea, int32_t offset = 0);
void DrawFrontPictures(const StdGraph* graph);                 // those over the plots
void DrawPlotsOfAllAreas(StdGraph* graph, int32_t shift = 0);  // from their points, which are there already
// What lies in the rectangle, from so many pixels further right in its pixmap.
void ShowGraphPixmap(const StdGraph* graph, const Rect& r, int32_t shift);
int32_t CreateGraphPixmap(StdGraph* graph, const Rect* bounds = nullptr);  // 0 when there is none to be had
void ReleaseGraphPixmap(StdGraph* graph);
int32_t PlotAreaOfPlot(const StdGraph* graph, const PlotData& plot);
