// Shared by the sources of scales.
#pragma once
#include <cfloat>

#include "editor/osupport.h"
#include "heapobjs/Part.h"

constexpr double kLargestEnd = DBL_MAX / 4;  // so that a span is finite
constexpr int32_t kMostItemMarkers = 65536;

inline Part* PartOfKind(const BasicObject* object, int32_t partID, int32_t heapClass) {  // null when it is none
    Part* const part = FindPart(object, partID);
    return ObjIsKindOf(part, heapClass) ? part : nullptr;
}

class Scale;

bool ScaleShowsItems(const Scale* scale);  // its markers stand for its owner's items

// What concerns the graph that a scale belongs to. Nothing without one.
uint32_t ColorOfScale(const Scale* scale, double value);  // also one that has its colours from the graph
const Part* PlotAreaOfScale(const Scale* scale);
// Whether a range that is fitted to the data may take the place of the present one now. A graph waits a while before it
// lets a range shrink; until then only ends that move outwards may move.
bool MayRangeShrink(Scale* scale, double lower, double upper, bool* moveLower, bool* moveUpper);
bool MakeRoomInGraph(Scale* scale, const Rect& oldBounds);  // true: the graph is to be drawn whole
