// Has the parts of a graph make room for each other when a scale changes.
#pragma once
#include <string>

#include "graphs/GraphData.h"

class GraphTypeObject;
class Scale;  // graphs/Scale.h
class StdGraph;

// Call it when a scale has changed: the parts beside it and the plot areas make room. Mode 3 needs the old bounds of
// the scale. Does nothing when the application or the graph has this layout switched off. Answers reply bits.
uint32_t AdjustGraphForScale(StdGraph* graph, int32_t scaleKind, int32_t number, int32_t mode, const Rect* oldBounds);
uint32_t UpdateScaleLayouts(StdGraph* graph, uint32_t reply = 0);  // for all scales whose bounds have changed
void GraphBoundsFromParts(StdGraph* graph);
// Gives a plot area another size, and the graph as much more or less room. See SizeStackedPlotArea for mixed signals.
MgErr SizeGraphByPlotArea(StdGraph* graph, int32_t plotArea, int32_t width, int32_t height);
void SetScaleFormatString(Scale* scale, std::string_view format);  // the caller lays out the graph

// Settings of a graph's scale for menus and properties. kErrNoPart: the scale belongs to no graph.
MgErr GetScaleEntryFlag(const Scale* scale, uint32_t flags, bool* on);  // ScaleAttrEntry::Flags
// Also draws the graph again; answers reply bits.
uint32_t ToggleScaleEntryFlag(Scale* scale, uint32_t flags);
MgErr GetScaleLooseFit(const Scale* scale, bool* on);
uint32_t ToggleScaleLooseFit(Scale* scale);
// Copies it into the scale's row of the legend. True when it has changed.
bool CopyScaleName(StdGraph* graph, int32_t scaleKind, int32_t number);
std::string GetScaleMenuName(int32_t scaleKind, int32_t number);  // the name of a scale that has none of its own

bool FitPlotLegend(StdGraph* graph);  // fits it to the plots' names, if it is set to; true for a new size

int32_t MenuIndexToInterp(int32_t item);  // items are counted from 1
int32_t InterpToMenuIndex(int32_t interp);

bool GraphDataIsWaveform(const StdGraph* graph, bool ofCharts);  // ofCharts: true for charts of waveforms, too
bool UpdateDigitalPlotFlags(StdGraph* graph, GraphTypeObject& plots);  // true when plots have come or gone
// For waveforms: true lets them begin at 0; answers reply bits.
uint32_t SetGraphIgnoresX0(StdGraph* graph, bool ignores);
// plot: from -2 down it stands for bus -2 - plot, with all plots in it.
MgErr MovePlotToYScale(StdGraph* graph, int32_t plot, int32_t number);

// The part of the data that the x scale shows, in pixels, for the scroll bar of the plot area.
struct ScrollExtent {
    int32_t position = 0, size = 0;
};
ScrollExtent GetXScrollPosition(StdGraph* graph);
