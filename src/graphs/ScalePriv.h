// Shared by the sources of scales.
#pragma once
#include <cfloat>
#include <string_view>

#include "heapobjs/FindPart.h"
#include "heapobjs/Part.h"

constexpr double kLargestEnd = DBL_MAX / 4;  // so that the distance between two ends is finite
constexpr int32_t kMostItemMarkers = 65536;

// Null when there is no part of this class.
inline Part* PartOfKind(const BasicObject* object, int32_t partID, int32_t heapClass) {
    Part* const part = FindPart(object, partID);
    return ObjIsKindOf(part, heapClass) ? part : nullptr;
}

class Scale;
class StdGraph;
struct ScaleMap;

bool ScaleShowsItems(const Scale* scale);                 // the markers stand for items of the owner
uint32_t ColorOfScale(const Scale* scale, double value);  // also for a scale whose colours come from the graph
uint32_t SetScaleMarkersAuto(Scale* scale, bool isAuto);  // automatic markers, or a list of them; reply bits
// Call it after a change of the label whose font all markers use.
uint32_t ScaleFollowsText(Scale* scale, uint32_t reply);
double ScaleValueAt(const Scale* scale, Point where);  // kept between the scale's ends
bool EditsMarker(const Scale* scale);                  // the user is typing over a marker's text
// The number beside a marker. Sums of increments miss 0 by rounding errors, whose digits would show: "1.07E-14".
double ShownAtMarker(const ScaleMap& map, double value);
MgErr StoreScaleFormat(Scale* scale, std::string_view format);

// For scales that belong to a graph. Without a graph these functions do nothing.
StdGraph* GraphOfScale(const Scale* scale);
const Part* PlotAreaOfScale(const Scale* scale);
bool ScaleNotFixedByGraphStyle(const Scale* scale);  // true when it may be made logarithmic
MgErr RebuildColorTable(Scale* scale);               // for an intensity graph whose colours have changed
// Call it when the user has chosen a colour in a box at an end of the ramp, which stands for the values beyond.
void UseColorsOfBoxes(Scale* scale);
// Has the scale drawn again, and an owner that shows its values in the scale's colours.
void RedrawOwnerOfColors(Scale* scale, bool hasNewRange = false);
// Call it when the user has changed the range or the markers.
void OwnerFollowsScale(Scale* scale, const Rect& oldBounds);
bool MakeRoomInGraph(Scale* scale, const Rect& oldBounds);  // true: the whole graph must be drawn
// True when the data span less than an increment, and would be hidden within whole increments of the present size.
bool NeedsFinerIncrement(const Scale* scale, double lower, double upper);
// Keeps a range that is fitted to the data from shrinking too soon: *moveLower and *moveUpper become false for an end
// that must stay.
void HoldRange(Scale* scale, double lower, double upper, bool* moveLower, bool* moveUpper);
