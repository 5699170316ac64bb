// Shared by the sources of scales.
#pragma once
#include <cfloat>
#include <string_view>

#include "heapobjs/FindPart.h"
#include "heapobjs/Part.h"

constexpr double kLargestEnd = DBL_MAX / 4;  // so that a span is finite
constexpr int32_t kMostItemMarkers = 65536;

inline Part* PartOfKind(const BasicObject* object, int32_t partID, int32_t heapClass) {  // null when it is none
    Part* const part = FindPart(object, partID);
    return ObjIsKindOf(part, heapClass) ? part : nullptr;
}

class Scale;
class StdGraph;

bool ScaleShowsItems(const Scale* scale);                 // its markers stand for its owner's items
uint32_t ColorOfScale(const Scale* scale, double value);  // also one that has its colours from the graph
uint32_t SetScaleMarkersAuto(Scale* scale, bool isAuto);  // it finds them itself, or has a list. Reply bits
uint32_t ScaleFollowsText(Scale* scale, uint32_t reply);  // that all its markers are written with, after a change of it
double ScaleValueAt(const Scale* scale, Point where);     // between its ends
MgErr StoreScaleFormat(Scale* scale, std::string_view format);

// What concerns the graph that a scale belongs to. Nothing without one.
StdGraph* GraphOfScale(const Scale* scale);
const Part* PlotAreaOfScale(const Scale* scale);
bool ScaleNotFixedByGraphStyle(const Scale* scale);                // it may be logarithmic
MgErr RebuildColorTable(Scale* scale);                             // of an intensity graph, after other colours
void RedrawOwnerOfColors(Scale* scale, bool hasNewRange = false);  // which shows its values in them
void OwnerFollowsScale(Scale* scale, const Rect& oldBounds);       // the user has changed its range or its markers
bool MakeRoomInGraph(Scale* scale, const Rect& oldBounds);         // true: the graph is to be drawn whole
// Data that are smaller than an increment need a finer one: whole increments of the present one would hide them.
bool NeedsFinerIncrement(const Scale* scale, double lower, double upper);
// A range that is fitted to the data may have to wait before it shrinks: then an end stays that would.
void HoldRange(Scale* scale, double lower, double upper, bool* moveLower, bool* moveUpper);
