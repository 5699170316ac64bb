// Draws the plots of graphs into the current port: lines, markers, fills and bars, from the points that were mapped.
// For the UI thread.
#pragma once
#include "graphs/GraphData.h"

class StdGraph;

// Its line and its markers. Other points than its own make a sample of it, also when it is hidden.
void DrawPlot(PlotData* plot, GraphList<MappedPoint> points = nullptr);
// What lies between it and a base line or another plot, or its bars: before the plot itself. With an area, a sample of
// it in that rectangle.
void DrawFillPlot(PlotData* plot, GraphList<MappedPoint> points, const Rect* area, StdGraph* graph, int32_t plotIndex);

// Moved to the right by so many pixels. Plot -1: all of them, from the last to the first.
void DrawPlotsShifted(GraphList<PlotData> plots, int32_t shift, int32_t plotIndex, StdGraph* graph);

// The plot that blinks is drawn in the colours for that.
extern const PlotData* gBlinkingPlot;  // null: none does

// How bits of a fillStyle say it. From 255 on it is no set of bits: the fill reaches to plot fillStyle - 255.
enum FillStyle : uint16_t {
    kBarWidth = 0x3,  // 0 full, 1 a pixel, 2 four fifths, 3 full without gaps between them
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
// The codes by which properties and menus know fill styles.
enum class FillCode : int32_t { Preset = 0, Bars = 1, Target = 2 };
int32_t GetFillCode(uint16_t fillStyle, FillCode kind);
void SetFillCode(PlotData* plot, int32_t code, FillCode kind);
int32_t FillMaskCode(int32_t mask);  // what SetFillCode takes for the bars that GetFillCode tells
