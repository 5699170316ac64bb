/*
 * Keeps the 256 colours with which the cells of an intensity graph are drawn, in a handle of the
 * graph's intensity record. They are either computed from the z scale's limits, markers and ramp
 * or copied from a program's array, and a flag of the z scale tells which source is in use. Both
 * ways of writing first get room from TableWithRoom, and drawing code reads the result through
 * ColorTableOf.
 */
#include "graphs/IntensityColors.h"

#include <algorithm>

#include "QXManager/Colors.h"
#include "graphs/ColorMarkers.h"
#include "graphs/Graph.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "heapobjs/FindPart.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Errors.h"

// A table with fewer than 256 entries counts as none, so a caller can index the result with any
// byte. The pointer leads into the handle's block and must not be kept while the handle is
// resized.
const uint32_t* ColorTableOf(const StdGraph* graph) {
    const IntensityData* const own = graph->intensity;
    return own && ItemCount(own->colors) >= kIntensityColors ? (*own->colors)->items : nullptr;
}

static MgErr TableWithRoom(StdGraph* graph) {
    if (ColorTableOf(graph)) return kErrNone;
    if (EnsureIntensityData(graph)) return kErrUnusable;
    auto*& table = reinterpret_cast<UHandle&>(graph->intensity->colors);
    const size_t size = sizeof(int32_t) + kIntensityColors * sizeof(uint32_t);
    if (!table) table = DSNewHClr(size);
    if (!table || DSSetHandleSize(table, size)) {
        DbgMsg(kDPrintf) << "Failed allocation for color table of size " << int32_t(size);
        return kErrUnusable;
    }
    (*graph->intensity->colors)->count = kIntensityColors;
    return kErrNone;
}

MgErr BuildColorTable(StdGraph* graph) {
    const Scale* const scale = FindScale(graph, kZScalePart);
    if (!scale) {
        DbgMsg(kDWarn) << "BuildColorTable: no z scale";
        return kErrNone;
    }
    if (scale->objFlags & Scale::kUsesColorTable) DbgMsg(kDWarn) << "building ct from array when ignoring";
    if (MgErr err = TableWithRoom(graph)) return err;
    uint32_t* const colors = (*graph->intensity->colors)->items;
    constexpr int32_t kFirst = 1, kLast = kIntensityColors - 1;
    // This gives entry 255 its colour, and also the entries that the discrete markers leave
    // unused.
    std::fill_n(colors, kIntensityColors, scale->map.aboveColour);
    colors[0] = scale->map.belowColour;
    if (scale->objFlags & Scale::kDiscreteColors) {
        const int32_t count = std::min(ScaleMarkerCount(scale), kLast - kFirst);
        // Marker i gets entry i + 1, because the image stores how many markers are not above a
        // value. With markers at 10 and 20 the value 15 has number 1, the colour of the first
        // marker.
        for (int32_t i = 0; i < count; i++) colors[kFirst + i] = (*scale->map.markers)->markers[i].colour;
        return kErrNone;
    }
    const double lower = scale->map.LowerEnd(), step = (scale->map.UpperEnd() - lower) / (kLast - kFirst);
    for (int32_t i = kFirst; i < kLast; i++) colors[i] = ColorRampColorAt(scale, lower + (i - kFirst) * step);
    return kErrNone;
}

void UseOwnColorTable(StdGraph* graph, bool uses) {
    Scale* const z = FindScale(graph, kZScalePart);
    if (!z || uses == bool(z->objFlags & Scale::kUsesColorTable)) return;
    z->objFlags ^= Scale::kUsesColorTable;
    if (uses) return;
    // The range has to be set before the table is built, since the ramp is sampled between its
    // ends. A single marker spans no range, so the scale then keeps its own.
    const ScaleMarkerArrayHandle markers = z->map.markers;
    if (markers && *markers && (*markers)->count > 1)
        SetScaleRange(z, kExactRange, (*markers)->markers[0].value, (*markers)->markers[(*markers)->count - 1].value);
    BuildColorTable(graph);
    oUpdate(z, 0);
}

bool SetColorTable(StdGraph* graph, const uint32_t* colors, int32_t count) {
    Scale* const scale = FindScale(graph, kZScalePart);
    count = std::min(count, kIntensityColors);
    if (!scale || count <= 0 || TableWithRoom(graph)) return false;
    uint32_t* const own = (*graph->intensity->colors)->items;
    if (std::equal(colors, colors + count, own)) return false;
    // Entries from count on keep their old colours, or zero in a new table. The scale's outer
    // colours are then taken from the table's two ends.
    std::transform(colors, colors + count, own, [](uint32_t color) { return DColorToPenColor(color, nullptr); });
    scale->map.belowColour = own[0];
    scale->map.aboveColour = own[kIntensityColors - 1];
    scale->objFlags |= Scale::kUsesColorTable;
    return true;
}
