// How the parts of a graph make room for each other when a scale changes.
#pragma once
#include <string_view>

#include "graphs/GraphData.h"

class Scale;  // graphs/Scale.h
class StdGraph;

// After a change of one scale: its neighbours and the plot areas make room. Mode 3 has the bounds that the scale had.
// Nothing when the application or the graph wants no such layout. Reply bits.
uint32_t AdjustGraphForScale(StdGraph* graph, int32_t scaleKind, int32_t number, int32_t mode, const Rect* oldBounds);
uint32_t UpdateScaleLayouts(StdGraph* graph, uint32_t reply = 0);  // for all scales that have other bounds than before
void GraphBoundsFromParts(StdGraph* graph);
void SetScaleFormatString(Scale* scale, std::string_view format);  // its neighbours stay in place
