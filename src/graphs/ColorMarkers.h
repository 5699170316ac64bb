// The markers of colour scales and of scales whose markers the user sets: values, each with a colour, in ascending
// order. They are numbered as MarkerIndex of graphs/Scale.h says: 0 the last one, 1 the first, and from 2 on all of
// them.
#pragma once
#include "graphs/ScaleMap.h"

class Scale;

int32_t ScaleMarkerCount(const Scale* scale);
double* ScaleMarkerValuePtr(Scale* scale, int32_t marker);  // null when there is no such marker
uint32_t* ScaleMarkerColorPtr(Scale* scale, int32_t marker);
MgErr ScaleMarkerArrayResize(ScaleMap& map, int32_t count);
// Copies the marker beside it; the new index, or -5 without memory.
int32_t ScaleMarkerInsert(Scale* scale, int32_t marker);
// The marker gets the colour that shows at the value; reply bits.
uint32_t ScaleMarkerAdd(Scale* scale, double value);
uint32_t ScaleMarkerDelete(Scale* scale, int32_t marker);
// Call it after the marker's value has changed; its new index.
int32_t ScaleMarkerResort(ScaleMap& map, int32_t marker);
bool SortScaleMarkersAndFitRange(Scale* scale);  // the range becomes that of the markers; true if it is new
void FitColorMarkersToRange(Scale* scale);       // spreads the markers over the range

uint32_t ColorInterpolate(uint32_t a, uint32_t b, double valueOfA, double valueOfB, double value);
uint32_t ColorRampColorAt(const Scale* scale, double value);
MgErr SetFirstColorMarkers(Scale* ramp);  // for a new scale
