/*
 * Keeps the markers of a scale, each a value with a color, in a handle that grows and shrinks, and
 * works out the color of any value from them. ColorRampColorAt searches by halves and takes the
 * first and last marker as the ends, so the list must be in rising order: after a value has
 * changed, ScaleMarkerResort moves that marker, or SortScaleMarkersAndFitRange sorts them all. A
 * resize may move the list in memory, so pointers into it have to be fetched again afterwards.
 */
#include "graphs/ColorMarkers.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <span>

#include "QXManager/Colors.h"
#include "graphs/Scale.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/FindPart.h"
#include "mgcore/MemoryManager.h"

// Null for a missing handle as well as for an empty list, so whoever gets a pointer may read the
// first marker.
static ScaleMarkerArray* MarkersOf(const ScaleMap& map) {
    return map.markers && (*map.markers)->count > 0 ? *map.markers : nullptr;
}
int32_t ScaleMarkerCount(const Scale* scale) {
    const ScaleMarkerArray* const markers = MarkersOf(scale->map);
    return markers ? markers->count : 0;
}

// An end and a numbered marker can be the same entry: of three markers, kLowerMarker and 2 both
// give entry 0, kUpperMarker and 4 both give entry 2.
static ScaleMarker* MarkerAt(Scale* scale, int32_t marker) {
    ScaleMarkerArray* const markers = MarkersOf(scale->map);
    if (!markers || marker < 0) return nullptr;
    if (marker < kFirstInnerMarker && !(scale->objFlags & Scale::kColorScale)) {
        DbgMsg(kDWarn) << "asking for min or max on non-color scale";
        return nullptr;
    }
    const int32_t entry = marker == kUpperMarker ? markers->count - 1 : marker == kLowerMarker ? 0 : marker - 2;
    return entry < markers->count ? &markers->markers[entry] : nullptr;
}
// Leads into the list itself. Whoever writes a new value must put the list in order again, and
// must not keep the pointer across a resize.
double* ScaleMarkerValuePtr(Scale* scale, int32_t marker) {
    ScaleMarker* const found = MarkerAt(scale, marker);
    return found ? &found->value : nullptr;
}
uint32_t* ScaleMarkerColorPtr(Scale* scale, int32_t marker) {
    ScaleMarker* const found = MarkerAt(scale, marker);
    return found ? &found->colour : nullptr;
}

MgErr ScaleMarkerArrayResize(ScaleMap& map, int32_t count) {
    if (count < 0) return kErrBadArg;
    const size_t size = offsetof(ScaleMarkerArray, markers) + size_t(count) * sizeof(ScaleMarker);
    if (!map.markers) {
        // Cleared, so the count read below is 0 for a new list.
        map.markers = reinterpret_cast<ScaleMarkerArrayHandle>(DSNewHClr(size));
        if (!map.markers) return kErrNoMemory;
    } else if (MgErr err = DSSetHandleSize(reinterpret_cast<UHandle>(map.markers), size)) {
        if (count > (*map.markers)->count) return err;  // a shorter list may keep the larger memory
    }
    const int32_t old = (*map.markers)->count;
    // A shorter list may have left old markers in the memory behind it, so the entries that are
    // added are cleared here.
    if (count > old) std::memset((*map.markers)->markers + old, 0, size_t(count - old) * sizeof(ScaleMarker));
    (*map.markers)->count = count;
    return kErrNone;
}

// Answers the number of the new marker, or kFailed. Until the caller fills it in, it repeats a
// neighbour, which keeps the order: a place at entry 1 of 10, 20, 30 gives 10, 20, 20, 30. In an
// empty list it is zero.
int32_t ScaleMarkerInsert(Scale* scale, int32_t marker) {
    constexpr int32_t kFailed = -5;
    const int32_t count = ScaleMarkerCount(scale);
    const int32_t entry = marker == kUpperMarker ? count : marker == kLowerMarker ? 0 : marker - kFirstInnerMarker;
    if (entry < 0 || entry > count || ScaleMarkerArrayResize(scale->map, count + 1)) return kFailed;
    ScaleMarker* const all = (*scale->map.markers)->markers;
    std::copy_backward(all + entry, all + count, all + count + 1);
    if (entry == count && count) all[count] = all[count - 1];
    return entry + kFirstInnerMarker;
}

uint32_t ScaleMarkerAdd(Scale* scale, double value) {
    // NaN compares false with everything and would spoil the order.
    if (!std::isfinite(value)) return 0;
    // Taken before the insertion, while the list still has the ramp's present color at this value.
    const uint32_t colour = scale->objFlags & Scale::kColorScale ? ColorRampColorAt(scale, value) : 0;
    const int32_t marker = ScaleMarkerInsert(scale, kUpperMarker);
    if (marker < 0) return kReplyFailed;
    (*scale->map.markers)->markers[marker - kFirstInnerMarker] = {value, colour};
    // The marker was added at the end and moves down from there: 15 added to 10, 20, 30 passes 30
    // and 20.
    ScaleMarkerResort(scale->map, marker);
    return kReplyNewRange;
}

uint32_t ScaleMarkerDelete(Scale* scale, int32_t marker) {
    const int32_t count = ScaleMarkerCount(scale), entry = marker - kFirstInnerMarker;
    if (entry < 0 || entry >= count) return 0;
    ScaleMarker* const all = (*scale->map.markers)->markers;
    std::copy(all + entry + 1, all + count, all + entry);
    // Can't fail, since a shorter list is accepted even if the memory keeps its size.
    ScaleMarkerArrayResize(scale->map, count - 1);
    return kReplyNewRange;
}

// Moves one marker past its neighbours and answers its new number. The others must be in order
// already; then at most one of the two loops moves it. Equal values aren't swapped.
int32_t ScaleMarkerResort(ScaleMap& map, int32_t marker) {
    ScaleMarkerArray* const markers = MarkersOf(map);
    int32_t at = marker - kFirstInnerMarker;
    if (!markers || at < 0 || at >= markers->count) return marker;
    ScaleMarker* const all = markers->markers;
    for (; at + 1 < markers->count && all[at].value > all[at + 1].value; at++) std::swap(all[at], all[at + 1]);
    for (; at > 0 && all[at - 1].value > all[at].value; at--) std::swap(all[at - 1], all[at]);
    return at + kFirstInnerMarker;
}

bool SortScaleMarkersAndFitRange(Scale* scale) {
    ScaleMarkerArray* const markers = MarkersOf(scale->map);
    if (!markers) return false;
    // Stable, because the order of equal values shows: with red and then blue at 50, the colors
    // run up to red, and blue begins at 50.
    std::stable_sort(markers->markers, markers->markers + markers->count,
                     [](const ScaleMarker& a, const ScaleMarker& b) { return a.value < b.value; });
    const bool isAxis =
        ObjIsKindOf(scale->owner, kGraphClass) && (scale->partID == kXScalePart || scale->partID == kYScalePart);
    // For these the markers are sorted, but don't set the range.
    if (isAxis || scale->objFlags & Scale::kUsesColorTable) return false;
    bool changed = false;
    SetScaleRange(scale, kExactRange, markers->markers[0].value, markers->markers[markers->count - 1].value, &changed);
    return changed;
}

// The opposite of fitting the range: the markers are stretched to it and keep their proportions.
// On a range from 200 to 400, markers at 0, 25 and 100 go to 200, 250 and 400. They must be
// sorted.
void FitColorMarkersToRange(Scale* scale) {
    ScaleMarkerArray* const markers = MarkersOf(scale->map);
    if (!markers) return;
    const double lower = scale->map.LowerEnd(), upper = scale->map.UpperEnd();
    ScaleMarker* const all = markers->markers;
    ScaleMarker& last = all[markers->count - 1];
    // Copied before the loop, which overwrites both ends.
    const double first = all[0].value, span = last.value - first;
    if (first == lower && last.value == upper) return;
    for (int32_t i = 0; i < markers->count; i++)  // without a span there are no distances to keep
        all[i].value = span > 0 ? std::min((all[i].value - first) * (upper - lower) / span + lower, upper) : lower;
    if (markers->count > 1) last.value = upper;  // exactly, so that the upper end has its color
    ScaleCalcBounds(scale);                      // the numbers between the ends may be longer now
    oUpdate(scale, 0);
}

// The value should lie between the two others, or a channel could leave its 8 bits and spill into
// the next. Fractions are cut off towards the first color: halfway from 0 to 255 is 127, and from
// 255 to 0 it is 128. Equal values give the first color instead of a division by zero.
uint32_t ColorInterpolate(uint32_t a, uint32_t b, double valueOfA, double valueOfB, double value) {
    DResolveColor(&a);
    DResolveColor(&b);
    const double part = valueOfA == valueOfB ? 0 : (value - valueOfA) / (valueOfB - valueOfA);
    uint32_t mixed = 0;
    for (const int32_t shift : {0, 8, 16}) {
        const int32_t from = int32_t(a >> shift & 0xFF), to = int32_t(b >> shift & 0xFF);
        mixed |= uint32_t(from + int32_t((to - from) * part)) << shift;
    }
    return mixed;
}

uint32_t ColorRampColorAt(const Scale* scale, double value) {
    const ScaleMarkerArray* const markers = MarkersOf(scale->map);
    // Written with a negation so that NaN gets the color below the range too.
    if (!markers || !(value >= markers->markers[0].value)) return DColorToPenColor(scale->map.belowColour, nullptr);
    const ScaleMarker *const begin = markers->markers, *const end = begin + markers->count;
    const ScaleMarker* const next =
        std::upper_bound(begin, end, value, [](double v, const ScaleMarker& marker) { return v < marker.value; });
    // The value is at least that of the first marker, so `next` is past it and there is one
    // before.
    const ScaleMarker& before = next[-1];
    // The last marker's own value still has its color. With 100 as the last, only values above 100
    // get the other one.
    if (next == end) return value == before.value ? before.colour : DColorToPenColor(scale->map.aboveColour, nullptr);
    if (scale->objFlags & Scale::kDiscreteColors) return before.colour;
    return ColorInterpolate(before.colour, next->colour, before.value, next->value, value);
}

// A box or swatch that isn't of the expected kind leaves the color as it was.
static uint32_t ColorOfEnd(const Scale* ramp, int32_t partID, uint32_t otherwise) {
    const Part* const box = FindPart(ramp, partID);
    const Part* const swatch = ObjIsKindOf(box, kGrouperClass) ? FindPart(box, kColorSwatchPart) : nullptr;
    return ObjIsKindOf(swatch, kCosmeticClass) ? static_cast<const Cosmetic*>(swatch)->fgColor : otherwise;
}
MgErr SetFirstColorMarkers(Scale* ramp) {
    ScaleMap& map = ramp->map;
    const double least = map.LowerEnd(), range = map.UpperEnd() - least;
    // These follow the range: from 0 to 10, green is at 0, yellow at 5, and red stays the same
    // from 8 to 10. Those of the ramp have fixed values.
    const ScaleMarker ofGauge[] = {{least, 0x00FF00},
                                   {least + range * 0.5, 0xFFFF00},
                                   {least + range * 4 / 5, 0xFF0000},
                                   {least + range, 0xFF0000}};
    const ScaleMarker ofRamp[] = {{0, 0x000000}, {50, 0x0000FF}, {100, 0xFFFFFF}};
    const std::span<const ScaleMarker> first = ramp->IsCircular() ? std::span<const ScaleMarker>(ofGauge) : ofRamp;
    // On failure the scale keeps the markers it had.
    if (MgErr err = ScaleMarkerArrayResize(map, int32_t(first.size()))) return err;
    std::copy(first.begin(), first.end(), (*map.markers)->markers);
    if (ramp->IsCircular()) return kErrNone;
    map.belowColour = ColorOfEnd(ramp, kColorBelowPart, map.belowColour);
    map.aboveColour = ColorOfEnd(ramp, kColorAbovePart, map.aboveColour);
    return kErrNone;
}
