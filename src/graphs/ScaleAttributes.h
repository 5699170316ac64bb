// What a graph stores about each of its scales, besides the scale itself: whether it fits the data, its grid lines, its
// plot area. A scale is named by the partID of its axis (kXScalePart, kYScalePart, kZScalePart) and its number on that
// axis.
#pragma once
#include "graphs/GraphData.h"

class Scale;  // graphs/Scale.h
class StdGraph;

// The scale's index in both of the graph's lists, or -1. *entry and *row become null when there is none.
int32_t FindPlotAttrEntry(const StdGraph* graph, int32_t scaleKind, int32_t number, ScaleAttrEntry** entry = nullptr,
                          ScaleLegendRow** row = nullptr);
// Null when the graph has no such scale.
Scale* FindScale(const StdGraph* graph, int32_t scaleKind, int32_t number = 0);

bool GraphHasGridOnAxis(const StdGraph* graph, int32_t scaleKind, bool* minor = nullptr);
// number -1: true if any scale of the axis is fitted.
bool ScaleFitIsOn(const StdGraph* graph, int32_t scaleKind, int32_t number);
// Shows or hides the name of a scale. Answers reply bits.
uint32_t ToggleScaleNameLabel(Scale* scale, bool* changed = nullptr);
void InvalScaleLegend(const StdGraph* graph);
// scale null: all of them. False when there was none.
bool SyncScaleAttrRects(StdGraph* graph, const Scale* scale = nullptr);

// Fits scales to the data: On does it once, LockOn now and with each redraw.
enum class ScaleFit : int32_t { On = 0, Off = 1, LockOn = 2, LockOff = 3 };
constexpr int32_t kAllXScales = -1, kAllYScales = -2, kAllZScales = -3;
uint32_t SetScaleFit(StdGraph* graph, int32_t row, ScaleFit mode);  // row: an index, or a whole axis; reply bits
