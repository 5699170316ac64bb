/*
 * Reads and writes the fit, offset and multiplier of one graph scale, and hands higher setting
 * numbers on to the code for settings that all scales have. Number 0 stands for the whole cluster,
 * so the getter and the setter run through the same steps for one setting or for all of them. A
 * write first checks the shape of the value, then sets the fit, then offset and multiplier
 * together, then the rest, and collects the reply bits of each step. Redrawing the plots after a
 * change is a separate decision, which depends on the call and on whether the graph is visible.
 */
#include "graphs/GraphScaleSettings.h"

#include <cmath>
#include <utility>

#include "graphs/Graph.h"
#include "graphs/GraphDrawing.h"
#include "graphs/GraphMarks.h"
#include "graphs/GraphScales.h"
#include "graphs/GraphSupport.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "graphs/ScalePriv.h"
#include "graphs/ScaleSettings.h"
#include "heapobjs/Blinking.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PropCall.h"
#include "qxrt/Errors.h"
#include "tdcore/TDContainer.h"

namespace {

// Once is an action and not a state: it can be written, but reading answers only off or always.
enum FitMode : int32_t { kFitOff = 0, kFitOnce = 1, kFitAlways = 2 };

// A snapshot from the graph's table. SetFit takes a new one after SetScaleFit and doesn't use the
// old entry pointer again.
struct FitOfScale {
    int32_t row;
    ScaleAttrEntry* entry;  // null when the scale has none
    bool isAlways;
};
// Without an entry, isAlways stays false, so such a scale reads as not fitting.
FitOfScale FindFit(const StdGraph* graph, const Scale* scale) {
    FitOfScale fit = {};
    fit.row = FindPlotAttrEntry(graph, scale->partID, scale->partOrder, &fit.entry);
    if (!fit.entry) return fit;
    const bool isDigital = fit.entry->scaleFlavor == ScaleAttrEntry::kDigital;
    // Digital scales have a lock bit of their own, so testing kLocked alone would give the wrong
    // answer for them.
    fit.isAlways = fit.entry->flags & (isDigital ? ScaleAttrEntry::kLockedDigital : ScaleAttrEntry::kLocked);
    return fit;
}

// Answers reply bits. An error that is already in *err is kept. Switching off a scale that neither
// fits nor is locked does nothing and answers 0.
uint32_t SetFit(StdGraph* graph, Scale* scale, int32_t mode, MgErr* err) {
    const FitOfScale fit = FindFit(graph, scale);
    if (mode < kFitOff || mode > kFitAlways || !fit.entry) {
        if (!*err) *err = kErrBadValue;
        return 0;
    }
    if (mode == kFitOnce) {  // fits the scale, and restores the old setting
        // Everything that must survive the single fit is copied first: the graph's fit bits, the
        // entry's flags and the mark in the scale legend.
        const uint32_t flags = graph->objFlags & kGraphFitAll, entryFlags = fit.entry->flags;
        const ScaleLegendRow* const before = ItemAt(graph->graphData->scaleLegend, fit.row);
        const uint8_t shownFit = before ? before->fitMirror : uint8_t{0};
        const uint32_t reply = SetScaleFit(graph, fit.row, ScaleFit::On);
        // The entry is looked up again before its flags are written, because the table may have
        // changed during the fit.
        const FitOfScale now = FindFit(graph, scale);
        if (now.entry) now.entry->flags = entryFlags;
        if (ScaleLegendRow* const row = ItemAt(graph->graphData->scaleLegend, fit.row)) row->fitMirror = shownFit;
        // Only the fit bits go back. Other bits of objFlags that were set during the fit stay as
        // they are.
        graph->objFlags = (graph->objFlags & ~uint32_t{kGraphFitAll}) | flags;
        return reply;
    }
    // Fitting is switched on even if it is on already: the range may have changed meanwhile.
    if (mode == kFitOff && !fit.isAlways && !(fit.entry->flags & ScaleAttrEntry::kFits)) return 0;
    // The graph may be gone after SetScaleFit. lives is tested before the scale is read, since the
    // scale belongs to the graph.
    const ObjWatcher lives(graph);
    const uint32_t reply = SetScaleFit(graph, fit.row, mode == kFitAlways ? ScaleFit::LockOn : ScaleFit::LockOff);
    if (!lives || mode == kFitAlways || scale->partID != kYScalePart) return reply;
    const FitOfScale now = FindFit(graph, scale);
    if (!now.entry || now.entry->scaleFlavor != ScaleAttrEntry::kDigital) return reply;
    const AutoPlotTypes plots = GraphTypeObjectForGraph(graph);  // unlocked rows get their usual height again
    bool changed = false;
    if (plots) AutoscaleScale(scale, kYScalePart, *plots, &changed);
    if (!changed) return reply;
    ScalesFitAgain(graph);
    oUpdate(graph, 0);
    return reply | kReplyRedrawn;
}

// A number that isn't finite, or a multiplier of 0, leaves the old one in place. With 0 and 1
// stored, a request for 10 and 0 stores 10 and 1.
uint32_t SetOffsetAndMultiplier(StdGraph* graph, Scale* scale, double offset, double multiplier, bool deferDrawing) {
    ScaleMap& map = scale->map;
    if (!std::isfinite(offset)) offset = map.offset;
    if (!std::isfinite(multiplier) || multiplier == 0) multiplier = map.multiplier;
    if (offset == map.offset && multiplier == map.multiplier) return 0;
    // Copied now because ScaleCalcBounds changes the bounds, and AdjustGraphForScale needs the old
    // ones to compare.
    const Rect before = scale->bounds;
    oUpdate(scale, 0);
    // After the two swaps the parameters hold the old numbers, and FreeMarksFollowUnit gets them
    // as such further down.
    std::swap(map.offset, offset);
    std::swap(map.multiplier, multiplier);
    CalcScaleMarkers(scale, kNewIncrement);
    ScaleCalcBounds(scale);
    oUpdate(scale, 0);
    AdjustGraphForScale(graph, scale->partID, scale->partOrder, 3, &before);  // its texts may be longer now
    FreeMarksFollowUnit(graph, scale, offset, multiplier);
    if (deferDrawing) return kReplyRedrawn | kReplyResized;
    graph->objFlags |= kGraphRedrawAll;
    oUpdate(graph, 1);
    return kReplyRedrawn | kReplyLookChanged | kReplyResized;
}

}  // namespace

// True when a program's value has all elements for the setting.
static bool HasPlaces(const TDImpPtr& type, int32_t which, uint32_t first = 0) {
    // The count is a minimum, so a larger cluster passes too.
    const auto has = [](const TDImpPtr& cluster, uint32_t count) {
        return cluster.IsCluster() && cluster.NumElts() >= count;
    };
    if (which == int32_t(GraphScaleAttr::OffsetAndMultiplier)) return has(type, 2);
    // Other single settings pass unchecked. For All with first = 4, the cluster needs at least 7
    // elements, and element 5 must itself be a cluster of 2.
    return which || (has(type, first + 3) && has(GetEltTDR(type, first + 1), 2));
}

// When the type of out doesn't fit, nothing is written and no error is reported.
void GetGraphScaleAttr(const Scale* scale, int32_t which, const QXDataPtr& out) {
    const StdGraph* const graph = GraphOfScale(scale);
    if (!graph || !out.data || !HasPlaces(out.type, which)) return;
    const auto is = [&](GraphScaleAttr attr) { return !which || which == int32_t(attr); };
    // A single setting is written to out itself, and All to the elements of out.
    const auto place = [&](int32_t i) { return which ? out : out.Element(i); };
    if (is(GraphScaleAttr::Fit)) place(0).SetInt32(FindFit(graph, scale).isAlways ? kFitAlways : kFitOff);
    if (is(GraphScaleAttr::OffsetAndMultiplier)) {
        place(1).Element(0).SetDouble(scale->map.offset);
        place(1).Element(1).SetDouble(scale->map.multiplier);
    }
    if (which == int32_t(GraphScaleAttr::Offset)) QXDataPtr(out).SetDouble(scale->map.offset);
    if (which == int32_t(GraphScaleAttr::Multiplier)) QXDataPtr(out).SetDouble(scale->map.multiplier);
    if (!which) GetScaleAttr(scale, ScaleAttr::All, out.Element(2));
    // Number 5 becomes 1 in ScaleAttr, 6 becomes 2, and so on. The setter uses the same shift.
    if (which >= int32_t(GraphScaleAttr::FirstOfScale)) GetScaleAttr(scale, ScaleAttr(which - 4), out);
}

bool AreGraphScaleSettingsSound(const QXDataPtr& value, int32_t firstElement) {
    if (!HasPlaces(value.type, 0, uint32_t(firstElement))) return true;  // such a value isn't stored
    const int32_t fit = value.Element(firstElement).GetInt32();
    return fit >= kFitOff && fit <= kFitAlways && AreScaleSettingsSound(value, firstElement + 2);
}

uint32_t SetGraphScaleAttr(Scale* scale, int32_t which, const QXDataPtr& value, bool deferDrawing, MgErr* err,
                           int32_t firstElement) {
    // SetFit reads *err as well as writing it, so a caller's null is replaced here.
    MgErr ignored = kErrNone;
    if (!err) err = &ignored;
    StdGraph* const graph = GraphOfScale(scale);
    if (!graph || !value.data) return 0;
    if (!HasPlaces(value.type, which, uint32_t(firstElement))) {
        *err = kErrBadArg;
        return 0;
    }
    const auto is = [&](GraphScaleAttr attr) { return !which || which == int32_t(attr); };
    const auto element = [&](int32_t i) { return which ? value : value.Element(firstElement + i); };
    // The whole cluster is checked before the first change, so a value that fails leaves the scale
    // as it was.
    if (!which && !AreGraphScaleSettingsSound(value, firstElement)) {
        *err = kErrBadValue;
        return 0;
    }
    uint32_t reply = 0;
    if (is(GraphScaleAttr::Fit)) reply |= SetFit(graph, scale, element(0).GetInt32(), err);
    // Starting from the stored numbers lets Offset change alone. For settings that touch neither
    // number, the call below finds no difference and answers 0.
    double offset = scale->map.offset, multiplier = scale->map.multiplier;
    if (is(GraphScaleAttr::OffsetAndMultiplier)) {
        offset = element(1).Element(0).GetDouble();
        multiplier = element(1).Element(1).GetDouble();
    }
    if (which == int32_t(GraphScaleAttr::Offset)) offset = value.GetDouble();
    if (which == int32_t(GraphScaleAttr::Multiplier)) multiplier = value.GetDouble();
    reply |= SetOffsetAndMultiplier(graph, scale, offset, multiplier, deferDrawing);
    if (!which) reply |= SetScaleAttr(scale, ScaleAttr::All, value, err, deferDrawing, firstElement + 2);
    if (which >= int32_t(GraphScaleAttr::FirstOfScale))
        reply |= SetScaleAttr(scale, ScaleAttr(which - 4), value, err, deferDrawing);
    return reply;
}

uint32_t RedrawGraphAfterAttr(StdGraph* graph, const PropCall& call, bool remembers) {
    // With remembers, the flag makes up for the drawing that is skipped here. Without it, nothing
    // is noted.
    if (call.suppressDraw || ObjIsHidden(graph, true)) {
        if (remembers) graph->objFlags |= kGraphDisplayPending;
        return kReplyLookChanged;
    }
    // A graph without an owner has no data to draw directly, and gets an update instead.
    const void* const data = graph->owner ? graph->owner->DataPtr(graph, kDataShown) : nullptr;
    if (call.layoutFlag && !call.useUpdate && data && HeapGetWindow(graph->heap)) {
        const ObjCoordSystemScope port(graph);
        // Scales may be fitted during this drawing only when the caller asked for remembering.
        const uint32_t options = remembers ? uint32_t{kMayFitScales} : 0;
        return DrawGraphData(graph, data, false, ObjBlinkDrawState(graph, kDrawAll), options) | kReplyLookChanged;
    }
    oUpdate(graph, 1);
    return kReplyRedrawn | kReplyLookChanged;
}
