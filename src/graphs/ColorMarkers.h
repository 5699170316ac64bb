// The markers of colour scales and of scales whose markers the user sets: values, each with a colour, in ascending
// order. They are numbered as MarkerIndex of graphs/Scale.h says: 0 the last one, 1 the first, and from 2 on all of
// them.
#pragma once
#include "graphs/ScaleMap.h"

class Scale;

int32_t ScaleMarkerCount(const Scale* scale);
double* ScaleMarkerValuePtr(Scale* scale, int32_t marker);  // null when there is no such one
uint32_t* ScaleMarkerColorPtr(Scale* scale, int32_t marker);
MgErr ScaleMarkerArrayResize(ScaleMap& map, int32_t count);
int32_t ScaleMarkerInsert(Scale* scale, int32_t marker);  // a copy of its neighbour: its index, or -5 without memory
uint32_t ScaleMarkerAdd(Scale* scale, double value);       // with the colour that shows there; reply bits
uint32_t ScaleMarkerDelete(Scale* scale, int32_t marker);
int32_t ScaleMarkerResort(ScaleMap& map, int32_t marker);  // after its value has changed: its new index
bool SortScaleMarkersAndFitRange(Scale* scale);            // the range reaches from the first to the last; new?
void FitColorMarkersToRange(Scale* scale);                 // the other way round

uint32_t ColorInterpolate(uint32_t a, uint32_t b, double valueOfA, double valueOfB, double value);
uint32_t ColorRampColorAt(const Scale* scale, double value);
MgErr SetFirstColorMarkers(Scale* ramp);  // of a new one
