// What a graph knows about each of its scales beside the scale itself: whether it fits the data, its grid lines, its
// plot area. A scale is named by the partID of its axis (kXScalePart, kYScalePart, kZScalePart) and its number there.
#pragma once
#include "graphs/GraphData.h"

class Scale;  // graphs/Scale.h
class StdGraph;

// Its row in both tables, or -1. The outputs are optional, and null when there is none.
int32_t FindPlotAttrEntry(const StdGraph* graph, int32_t scaleKind, int32_t number, ScaleAttrEntry** entry = nullptr,
                          ScaleLegendRow** row = nullptr);
Scale* FindScale(const StdGraph* graph, int32_t scaleKind, int32_t number = 0);  // null when the graph lacks it

bool GraphHasGridOnAxis(const StdGraph* graph, int32_t scaleKind, bool* minor = nullptr);
bool ScaleFitIsOn(const StdGraph* graph, int32_t scaleKind, int32_t number);  // -1: of any scale of the axis
// Shows or hides the name of a scale. Reply bits.
uint32_t ToggleScaleNameLabel(Scale* scale, bool* changed = nullptr);
void InvalScaleLegend(const StdGraph* graph);
bool SyncScaleAttrRects(StdGraph* graph, const Scale* scale = nullptr);  // null: of all; whether there was any

// Scales that fit the data: now and with each redraw while locked, or once.
enum class ScaleFit : int32_t { On = 0, Off = 1, LockOn = 2, LockOff = 3 };
constexpr int32_t kAllXScales = -1, kAllYScales = -2, kAllZScales = -3;
uint32_t SetScaleFit(StdGraph* graph, int32_t row, ScaleFit mode);  // of a row or an axis; reply bits
