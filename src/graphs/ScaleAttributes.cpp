/*
 * Keeps the settings that a graph holds for its scales, and switches the fitting of scales to the
 * data. Each scale has an entry in a list, found by kind and number, and a legend row at the same
 * index that mirrors its fit and lock. The graph's own flags hold one fit bit for each axis,
 * shared by the scales of that kind, so a change to an entry must be carried over to that bit.
 * Turning a fit on also draws or fits the graph at once, which may end the graph's life, so its
 * existence is checked again afterwards.
 */
#include "graphs/ScaleAttributes.h"

#include <algorithm>

#include "graphs/Graph.h"
#include "graphs/GraphDrawing.h"
#include "graphs/Scale.h"
#include "graphs/ScaleRangeEvents.h"
#include "heapobjs/Blinking.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectState.h"
#include "mgcore/DebugStream.h"

// Returns the index of the entry, or -1. Both results are cleared first, so they are null whenever
// nothing is found.
int32_t FindPlotAttrEntry(const StdGraph* graph, int32_t scaleKind, int32_t number, ScaleAttrEntry** entry,
                          ScaleLegendRow** row) {
    if (entry) *entry = nullptr;
    if (row) *row = nullptr;
    if (!graph->graphData) return -1;
    const GraphList<ScaleAttrEntry> scales = graph->graphData->scales;
    for (int32_t i = 0; i < ItemCount(scales); i++) {
        ScaleAttrEntry* const one = &(*scales)->items[i];
        if (one->partID != scaleKind || one->partOrder != number) continue;
        if (entry) *entry = one;
        if (row) *row = ItemAt(graph->graphData->scaleLegend, i);
        return i;
    }
    return -1;
}
Scale* FindScale(const StdGraph* graph, int32_t scaleKind, int32_t number) {
    Part* const part = FindPart(graph, scaleKind, number);
    return ObjIsKindOf(part, kScaleClass) ? static_cast<Scale*>(part) : nullptr;
}

template <class Function>
static void ForEachScaleOf(const StdGraph* graph, int32_t scaleKind, const Function& function) {
    const GraphList<ScaleAttrEntry> scales = graph->graphData ? graph->graphData->scales : nullptr;
    for (int32_t i = 0; i < ItemCount(scales); i++) {
        ScaleAttrEntry& entry = (*scales)->items[i];
        if (entry.partID == scaleKind) function(entry);
    }
}
bool GraphHasGridOnAxis(const StdGraph* graph, int32_t scaleKind, bool* minor) {
    if (minor) *minor = false;
    if (!graph->graphData) return false;
    // For the special XY types the grid colours count only while kCartesianGrid is set.
    if (!(graph->graphData->flags & GraphPrivateData::kCartesianGrid) && IsSpecialXYType(graph->graphType))
        return false;
    bool any = false;
    ForEachScaleOf(graph, scaleKind, [&](const ScaleAttrEntry& entry) {
        any |= entry.gridMaxColor != kNoPlotColor || entry.gridMinColor != kNoPlotColor;
        if (minor) *minor |= entry.gridMinColor != kNoPlotColor;
    });
    return any;
}
// The number -1 stands for all scales of the kind, and one that fits is enough.
bool ScaleFitIsOn(const StdGraph* graph, int32_t scaleKind, int32_t number) {
    bool fits = false;
    ForEachScaleOf(graph, scaleKind, [&](const ScaleAttrEntry& entry) {
        fits |= (number == -1 || entry.partOrder == number) && entry.flags & ScaleAttrEntry::kFits;
    });
    return fits;
}

uint32_t ToggleScaleNameLabel(Scale* scale, bool* changed) {
    uint32_t reply = 0;
    // Whether the part is hidden now is passed on as whether to show it, which makes this a
    // toggle. changed is written only when something changed, so the caller must set it to false
    // first.
    if (FindPart(scale, kTextRingPart) && ShowHidePart(scale, kTextRingPart, PartIsHidden(scale, kTextRingPart))) {
        if (changed) *changed = true;
        reply = kReplyResized;
        ScaleCalcBounds(scale);
    }
    SetHeapDocMod(scale->heap, 0x80000100);
    return reply;
}
void InvalScaleLegend(const StdGraph* graph) {
    if (Part* const legend = FindPart(graph, kScaleLegendPart)) oUpdate(legend, 0);
}
// Copies the current rectangles of the scales into their entries; a null scale means all of them.
// An entry without a scale keeps its old rectangle. Returns whether any was copied.
bool SyncScaleAttrRects(StdGraph* graph, const Scale* scale) {
    const GraphList<ScaleAttrEntry> scales = graph->graphData ? graph->graphData->scales : nullptr;
    bool any = false;
    for (int32_t i = 0; i < ItemCount(scales); i++) {
        ScaleAttrEntry& entry = (*scales)->items[i];
        Scale* const one = FindScale(graph, entry.partID, entry.partOrder);
        if (!one) DbgMsg(kDWarn) << "missing scale";
        if (!one || (scale && one != scale)) continue;
        one->GetRect(&entry.scaleRect, 0);
        any = true;
    }
    return any;
}

namespace {

// Rows from first up to, but not including, end; equal numbers mean no rows.
struct AxisRows {
    int32_t first, end;
};
AxisRows RowsOfAxis(const StdGraph* graph, int32_t which) {
    const int32_t rows = graph->graphData ? ItemCount(graph->graphData->scales) : 0;
    // A number from 0 up is a single row, and a negative one selects an axis. Past the last row
    // both ends are cut to the row count, which leaves an empty range.
    if (which >= 0) return {std::min(which, rows), std::min(which + 1, rows)};
    int32_t x, y, z;
    CountScalesByKind(graph, &x, &y, &z);
    // The rows are ordered by X, Y and Z. With two X scales and one Y scale, kAllYScales gives
    // rows 2 up to 3.
    const int32_t first = which == kAllXScales ? 0 : which == kAllYScales ? x : x + y;
    const int32_t end = which == kAllXScales ? x : which == kAllYScales ? x + y : x + y + z;
    return {std::min(first, rows), std::min(end, rows)};
}
uint32_t FlagOfAxis(int32_t scaleKind) {
    return scaleKind == kXScalePart ? kGraphFitX : scaleKind == kYScalePart ? kGraphFitY : kGraphFitZ;
}

void BringWindowUpToDate(ObjectHeap* heap) {
    if (const WindHandle window = HeapGetWindow(HeapGetTop(heap))) WUpdate(window);
}

uint32_t DrawFitted(StdGraph* graph) {
    const ObjWatcher lives(graph);
    ScaleRangeEvents events(graph);
    graph->lastAutoScale = 0;  // a user's or program's change is shown without delay
    const void* const data = graph->owner ? graph->owner->DataPtr(graph, kDataShown) : nullptr;
    // Remembered because drawing may clear this flag; if it was set before, it is set again after
    // the fit.
    const uint32_t pending = graph->objFlags & kGraphDisplayPending;
    uint32_t reply = 0;
    const bool isShown = HeapGetWindow(graph->heap) && !ObjIsHidden(graph, true);
    if (data && isShown) {
        const ObjCoordSystemScope port(graph);
        reply = DrawGraphData(graph, data, false, ObjBlinkDrawState(graph, kDrawAll), kMayFitScales);
    }
    // A graph that isn't drawn now would be fitted too late.
    if (data && (!isShown || graph->objFlags & kGraphDisplayPending)) FitGraphToData(graph, data);
    graph->objFlags |= pending;
    // Raising the events can run code that deletes the graph, so the graph is used after this only
    // if it still lives.
    events.Raise();
    if (!lives) return reply;
    Part* const bar = FindPart(graph, kHorizontalBarPart);
    if (bar && !bar->IsHidden()) oUpdate(bar, 0);
    return reply;
}

}  // namespace

// Changes the entries and legend rows first, then the graph's flag for the axis, and finally fits
// if the mode turns fitting on. The kind of the first row decides the axis for the whole call.
uint32_t SetScaleFit(StdGraph* graph, int32_t which, ScaleFit mode) {
    const AxisRows rows = RowsOfAxis(graph, which);
    if (rows.first >= rows.end) return 0;
    const int32_t scaleKind = (*graph->graphData->scales)->items[rows.first].partID;
    const uint32_t axis = FlagOfAxis(scaleKind);
    constexpr uint32_t kFits = ScaleAttrEntry::kFits;
    for (int32_t i = rows.first; i < rows.end; i++) {
        ScaleAttrEntry& entry = (*graph->graphData->scales)->items[i];
        uint32_t& flags = entry.flags;
        const bool isDigital = entry.scaleFlavor == ScaleAttrEntry::kDigital;
        // The second lock bit concerns digital scales alone. LockOff clears it on the others as
        // well.
        const uint32_t locked = ScaleAttrEntry::kLocked | (isDigital ? uint32_t{ScaleAttrEntry::kLockedDigital} : 0);
        // Without a legend row the mirrored values go into a local row and are dropped, so the
        // cases below need no null check.
        ScaleLegendRow none = {}, *const row = ItemAt(graph->graphData->scaleLegend, i);
        ScaleLegendRow& legend = row ? *row : none;
        switch (mode) {
            case ScaleFit::On:
                flags |= kFits;
                legend.fitMirror = 1;
                break;
            case ScaleFit::Off:
                // A locked entry keeps its fit without a message. The warning below is for a row
                // whose legend says locked while the entry doesn't.
                if (flags & locked) break;
                if (legend.lockMirror) {
                    DbgMsg(kDWarn) << "attempting to turn off scale fit on locked scale";
                    break;
                }
                flags &= ~kFits;
                legend.fitMirror = 0;
                break;
            case ScaleFit::LockOn:
                flags |= kFits | locked;
                legend.fitMirror = legend.lockMirror = 1;
                break;
            case ScaleFit::LockOff:
                flags &= ~(kFits | ScaleAttrEntry::kLocked | ScaleAttrEntry::kLockedDigital);
                legend.fitMirror = legend.lockMirror = 0;
                break;
        }
    }
    const bool turnsOn = mode == ScaleFit::On || mode == ScaleFit::LockOn;
    if (which < 0 || mode == ScaleFit::LockOn || mode == ScaleFit::LockOff) InvalScaleLegend(graph);
    const ObjWatcher lives(graph);
    if (!turnsOn) {
        // The axis flag belongs to all scales of the kind. If one of two Y scales is switched off
        // while the other still fits, it stays set.
        if (!ScaleFitIsOn(graph, scaleKind, -1)) graph->objFlags &= ~axis;
        BringWindowUpToDate(graph->heap);
        return 0;
    }
    // Fits only this axis, once. Afterwards the flags of the others are restored.
    constexpr uint32_t kKept = kGraphFitAll | kGraphNewXRange;
    const uint32_t before = graph->objFlags & kKept;
    if (mode == ScaleFit::On) {
        // If X already fits and Y is switched on, the X flag is cleared for this one fit, so the X
        // range isn't fitted along. Line by line below, the saved flags come back and both axes
        // are set.
        graph->objFlags = (graph->objFlags & ~uint32_t{kGraphFitAll}) | kGraphNewXRange | axis;
    } else {
        graph->objFlags |= axis;
    }
    BringWindowUpToDate(graph->heap);
    // Updating the window can run other code, so the graph may be gone before its fit.
    if (!lives) return 0;
    const uint32_t reply = DrawFitted(graph);
    if (!lives) return reply;
    // LockOn has no such restoring step, because it only added the axis flag and left the others
    // in place.
    if (mode == ScaleFit::On) graph->objFlags = (graph->objFlags & ~kKept) | before | axis;
    return reply;
}
