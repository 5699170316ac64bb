// Draws the plot areas of a graph into the current port: their backgrounds, their grids and the plots.
#pragma once
#include "graphs/GraphData.h"

class GraphTypeObject;
class StdGraph;

enum PlotAreaDrawing : uint32_t {
    kAreaIsTransparent = 0x1,
    kAreaIsCovered = 0x10,  // other objects lie over a plot area
    kChartScrolled = 0x100,
    kAreaIsRedrawn = 0x1000,  // the data were shown before
    kHasPlots = 0x10000,
    kPlotsAreInPixmap = 0x100000,
    kAreaNeedsBackground = 0x1000000,
};
// Answers reply bits: kReplyRedrawn when the window must draw the area instead. plots: null for charts.
uint32_t DrawPlotAreas(StdGraph* graph, const Rect& changed, uint32_t drawing, GraphTypeObject* plots);

constexpr int32_t kEveryPlotArea = -1;
// Paints colours, pictures and grids. asParts: for a new pixmap, the frame and the plot areas draw themselves, too.
// shift: moves everything to the right by so many pixels, as for the next functions.
void PaintPlotAreaBackgrounds(StdGraph* graph, const Rect* clip, bool asParts, int32_t shift = 0);
void DrawGraphGrids(StdGraph* graph, const Rect* clip, int32_t plotArea, int32_t offset = 0);
void DrawFrontPictures(const StdGraph* graph);                 // the pictures in front of the plots
void DrawPlotsOfAllAreas(StdGraph* graph, int32_t shift = 0);  // from the points that have been mapped already
// Copies a rectangle from the pixmap to the window. In the pixmap it lies further right by shift pixels.
void ShowGraphPixmap(const StdGraph* graph, const Rect& r, int32_t shift);
int32_t CreateGraphPixmap(StdGraph* graph, const Rect* bounds = nullptr);  // 0 when no pixmap can be made
void ReleaseGraphPixmap(StdGraph* graph);
int32_t PlotAreaOfPlot(const StdGraph* graph, const PlotData& plot);
