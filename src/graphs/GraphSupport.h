// How the parts of a graph make room for each other when a scale changes.
#pragma once
#include <string>

#include "graphs/GraphData.h"

class GraphTypeObject;
class Scale;  // graphs/Scale.h
class StdGraph;

// After a change of one scale: its neighbours and the plot areas make room. Mode 3 has the bounds that the scale had.
// Nothing when the application or the graph wants no such layout. Reply bits.
uint32_t AdjustGraphForScale(StdGraph* graph, int32_t scaleKind, int32_t number, int32_t mode, const Rect* oldBounds);
uint32_t UpdateScaleLayouts(StdGraph* graph, uint32_t reply = 0);  // for all scales that have other bounds than before
void GraphBoundsFromParts(StdGraph* graph);
void SetScaleFormatString(Scale* scale, std::string_view format);  // its neighbours stay in place

// What menus and properties ask of a scale in its graph. kErrNoPart: it belongs to none.
MgErr GetScaleEntryFlag(const Scale* scale, uint32_t flags, bool* on);  // ScaleAttrEntry::Flags
uint32_t ToggleScaleEntryFlag(Scale* scale, uint32_t flags);            // and draws the graph again. Reply bits
MgErr GetScaleLooseFit(const Scale* scale, bool* on);
uint32_t ToggleScaleLooseFit(Scale* scale);
bool CopyScaleName(StdGraph* graph, int32_t scaleKind, int32_t number);  // into the legend; whether it is another one
std::string GetScaleMenuName(int32_t scaleKind, int32_t number);         // of a scale without a name

bool FitPlotLegend(StdGraph* graph);  // to the names of its plots, when it is to; whether it is another size

int32_t MenuIndexToInterp(int32_t item);  // from 1 on
int32_t InterpToMenuIndex(int32_t interp);

bool GraphDataIsWaveform(const StdGraph* graph, bool ofCharts);  // ofCharts: theirs, too
void UpdateDigitalPlotFlags(StdGraph* graph, GraphTypeObject& plots);
uint32_t SetGraphIgnoresX0(StdGraph* graph, bool ignores);              // of waveforms: they begin at 0. Reply bits
MgErr MovePlotToYScale(StdGraph* graph, int32_t plot, int32_t number);  // from -2 down: bus -2 - plot, with its plots

// Where the x scale's range lies within the data, in pixels, for the scroll bar of the plot area.
struct ScrollExtent {
    int32_t position = 0, size = 0;
};
ScrollExtent GetXScrollPosition(StdGraph* graph);
