// Draws the plots of graphs into the current port: lines, markers, fills and bars, at the points that were mapped
// before. For the UI thread.
#pragma once
#include "graphs/GraphData.h"

class StdGraph;

// Draws a plot's line and markers. With `points` it draws a sample of the plot there, even if the plot is hidden.
void DrawPlot(PlotData* plot, GraphList<MappedPoint> points = nullptr);
// Draws the fill between a plot and a base line or another plot, or the plot's bars. Call it before DrawPlot. With an
// area it draws a sample in that rectangle.
void DrawFillPlot(PlotData* plot, GraphList<MappedPoint> points, const Rect* area, StdGraph* graph, int32_t plotIndex);

// Draws a plot, moved to the right by shift pixels. Plot -1: all plots, from the last to the first.
void DrawPlotsShifted(GraphList<PlotData> plots, int32_t shift, int32_t plotIndex, StdGraph* graph);

// The plot that is being drawn in blink colours.
extern const PlotData* gBlinkingPlot;  // null: no plot

// The bits of a fillStyle. From 255 on the number has no bits: the fill reaches to plot fillStyle - 255.
enum FillStyle : uint16_t {
    kBarWidth = 0x3,  // 0 full, 1 one pixel, 2 four fifths, 3 full without gaps between bars
    kHorizontalBars = 0x4,
    kVerticalBars = 0x8,
    kBars = kHorizontalBars | kVerticalBars,
    kFillToZero = 0x10,
    kFillToTop = 0x20,
    kFillToBottom = 0x40,
    kFillBase = kFillToZero | kFillToTop | kFillToBottom,
    kOutlinedBars = 0x80,
    kFillToPlot = 255,
};
// The kinds of codes that properties and menus use for fill styles.
enum class FillCode : int32_t { Preset = 0, Bars = 1, Target = 2 };
int32_t GetFillCode(uint16_t fillStyle, FillCode kind);
void SetFillCode(PlotData* plot, int32_t code, FillCode kind);
int32_t FillMaskCode(int32_t mask);  // converts the bars of GetFillCode to the code for SetFillCode
