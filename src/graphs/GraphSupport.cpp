/*
 * Keeps a graph's layout in step with its scales. When the texts of a scale outgrow the frame, the
 * frame grows, scales further out move away, and at the left edge the plot areas give up room. The
 * graph counts this room in roomForTexts, and a vertical scale that gets another format hands it
 * back first. Changes of formats, flags or a plot's y scale also pass through here, to fit scales
 * again and to redraw. The other functions convert menu items and measure the plotted data against
 * the x scale.
 */
#include "graphs/GraphSupport.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "QXManager/TimeFormat.h"
#include "execsupp/TextResults.h"
#include "graphs/Graph.h"
#include "graphs/GraphBuses.h"
#include "graphs/GraphDrawing.h"
#include "graphs/PlotAreaPlaces.h"
#include "graphs/PlotKinds.h"
#include "graphs/PlotTypes.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "graphs/ScalePriv.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/Label.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/ResizeParts.h"
#include "mgcore/DebugStream.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/Settings.h"
#include "qxrt/Errors.h"

constexpr int32_t kMargin = 4;  // between scales and the frame

// The scales further out than a vertical one, at the same side of its plot area.
struct ScalesBeyond {
    std::vector<Scale*> scales;
    int32_t by = 0;    // how far they have to move, so that its texts don't run into them
    int32_t edge = 0;  // how far the outermost of all reaches then
};
static ScalesBeyond FindScalesBeyond(const StdGraph* graph, const Scale& scale, bool isRight) {
    constexpr int32_t kGap = 6;
    // With this factor, larger values mean further out at both sides, so the same comparisons
    // serve left and right. At the left, an edge at 40 counts as -40 and one at 10 as -10, which
    // is further out. The results are multiplied once more to become coordinates again.
    const int32_t outwards = isRight ? 1 : -1;
    const auto start = [&](const Scale& it) { return (isRight ? it.bounds.left : it.bounds.right) * outwards; };
    const auto end = [&](const Scale& it) { return (isRight ? it.bounds.right : it.bounds.left) * outwards; };
    ScalesBeyond found;
    int32_t first = INT32_MAX, last = end(scale);
    graph->ForEachPart([&](BasicObject* part) {
        auto* const other = part->IsKindOf(kScaleClass) ? static_cast<Scale*>(part) : nullptr;
        // The comparison with <= also leaves out the scale itself, and others that start at the
        // same place.
        if (!other || other->IsHidden() || other->IsHorizontal() || start(*other) <= start(scale) ||
            PlotAreaOfScale(other) != PlotAreaOfScale(&scale))
            return;
        found.scales.push_back(other);
        first = std::min(first, start(*other));
        last = std::max(last, end(*other));
    });
    // Scales move only when the nearest one overlaps. If the texts end at 120 and that scale
    // starts at 110, all found scales move by 120 + 6 - 110 = 16 and keep their distances from
    // each other. A start at exactly 120 moves nothing. Without scales, first stays at INT32_MAX
    // and the result is 0.
    const int32_t by = first < end(scale) ? end(scale) + kGap - first : 0;
    found.by = by * outwards;
    found.edge = (found.scales.empty() ? last : last + by) * outwards;
    return found;
}

// Enlarges the frame when the texts of a scale reach beyond it. All other parts stay where the user has put them, but
// for scales that the texts run into. When the frame has reached the edge of the panel, tab page or cluster, the plot
// areas make room.
static bool MakeRoomInFrame(StdGraph* graph, const Scale& scale) {
    constexpr int32_t kExtra = 5;
    Part *const frame = FindPart(graph, kFramePart), *const area = FindPart(graph, kContentPart);
    if (!frame || !area || scale.IsHidden() || DEmptyRect(&scale.bounds)) return false;
    Rect room = frame->bounds;
    ScalesBeyond beyond;
    // Moves an edge only if the wanted place lies outside of it, and then kExtra pixels further. A
    // bottom edge at 300 goes to 309 when 304 is wanted, but stays when 298 is wanted. The clamp
    // keeps the sum within what the int16_t edge can take.
    const auto reach = [](int16_t* edge, int32_t wanted, int32_t direction) {
        if ((wanted - *edge) * direction > 0)
            *edge = int16_t(std::clamp(wanted + direction * kExtra, -kPixelLimit, kPixelLimit));
    };
    if (scale.IsHorizontal()) {
        const bool isAbove = scale.bounds.bottom <= area->bounds.top;
        isAbove ? reach(&room.top, scale.bounds.top - kMargin, -1)
                : reach(&room.bottom, scale.bounds.bottom + kMargin, 1);
        // Half of the first and of the last label lies beside the plot area.
        reach(&room.left, scale.bounds.left, -1);
        reach(&room.right, scale.bounds.right, 1);
    } else {
        const bool isRight = scale.bounds.left >= area->bounds.right;
        beyond = FindScalesBeyond(graph, scale, isRight);
        isRight ? reach(&room.right, beyond.edge + kMargin, 1) : reach(&room.left, beyond.edge - kMargin, -1);
    }
    // Even when the frame is large enough already, overlapped scales further out still have to
    // move.
    if (DEqualRect(&room, &frame->bounds) && !beyond.by) return false;
    // A frame that starts at 0 or to the right of it must not grow past 0: a wanted left edge of
    // -12 makes 12 pixels missing. A frame that lies to the left of 0 already may grow on in that
    // direction.
    const int32_t missing = frame->bounds.left >= 0 ? std::max(-room.left, 0) : 0;
    // This refusal has to come before the first part moves, or the graph would be left half
    // arranged.
    if (missing > RectWidth(&area->bounds) / 2) return false;  // such long texts are cut off: the plots matter more
    // Called here with the old places of the parts and again at the end with the new ones.
    oUpdate(graph, 0);
    for (Scale* const other : beyond.scales) other->OffsetBy({0, int16_t(beyond.by)});
    if (missing) {
        MovePlotAreasSide(graph, false, missing);
        // Only room for vertical scales is counted, since TakeRoomBack runs for these alone.
        if (!scale.IsHorizontal()) graph->roomForTexts += missing;
        room.left = 0;
    }
    frame->Size(&room, 0);
    // The graph's bounds are the union of its parts, so this has to follow the new size of the
    // frame.
    GraphBoundsFromParts(graph);
    oUpdate(graph, 0);
    return true;
}

uint32_t AdjustGraphForScale(StdGraph* graph, int32_t scaleKind, int32_t number, int32_t mode, const Rect* oldBounds) {
    static bool isRunning;  // the layout updates scales, which would begin another layout
    if (!GetSetting("enableAutoScales") || !(graph->objFlags & kGraphFitScaleLabels) || isRunning) return 0;
    // The old bounds are only checked for, not used: the layout goes by the present bounds of the
    // scale.
    if (mode == 3 && !oldBounds) {
        DbgMsg(kDWarnInternal) << "Invalid parameter to AdjustGraphForScale";
        return 0;
    }
    const PanelStateScope guard(isRunning, true);
    const Scale* const scale = FindScale(graph, scaleKind, number);
    return scale && MakeRoomInFrame(graph, *scale) ? uint32_t{kReplyRedrawn} : 0;
}

void GraphBoundsFromParts(StdGraph* graph) {
    graph->bounds = UnionOfPartRects(graph);
}

uint32_t UpdateScaleLayouts(StdGraph* graph, uint32_t reply) {
    const GraphList<ScaleAttrEntry> scales = graph->graphData ? graph->graphData->scales : nullptr;
    for (int32_t i = 0; i < ItemCount(scales); i++) {
        // A copy, since the layout below may change the list. No pointer into the list is held
        // across that call, and the handle is dereferenced afresh to store the result.
        const ScaleAttrEntry entry = (*scales)->items[i];
        Scale* const scale = FindScale(graph, entry.partID, entry.partOrder);
        if (!scale || DEqualRect(&entry.scaleRect, &scale->bounds)) continue;
        // The new bounds are stored afterwards even if the layout did nothing, so the same change
        // is not handled again on the next call.
        reply |= AdjustGraphForScale(graph, entry.partID, entry.partOrder, 3, &entry.scaleRect);
        (*scales)->items[i].scaleRect = scale->bounds;
    }
    return reply;
}

// Plot areas get back the room that they have given to a scale's texts, but for what other scales at their left need.
static void TakeRoomBack(StdGraph* graph, const Scale* scale) {
    // The counter limits what can be given back, so plot areas don't grow beyond the room they
    // lost. If it is 30 and another scale at the left starts at 20, only 20 - 4 = 16 go back and
    // 14 stay counted for a later call.
    int32_t by = graph->roomForTexts;
    if (!by) return;
    const int32_t left = FindPart(graph, kContentPart)->bounds.left;
    graph->ForEachPart([&](BasicObject* part) {
        const auto* const other = part->IsKindOf(kScaleClass) ? static_cast<Scale*>(part) : nullptr;
        if (other && other != scale && !other->IsHidden() && !other->IsHorizontal() && other->bounds.left < left)
            by = std::min(by, other->bounds.left - kMargin);
    });
    if (by <= 0) return;
    // The negative amount reverses the call in MakeRoomInFrame.
    MovePlotAreasSide(graph, false, -by);
    graph->roomForTexts -= by;
}

void SetScaleFormatString(Scale* scale, std::string_view format) {
    // Measured while the old format still applies, because the texts are compared with this place
    // further down.
    const Rect before = ScaleMarkerBounds(scale, true, false);
    // If the string can't be stored, the layout stays untouched.
    if (LStrFromPtr(&scale->format, int32_t(format.size()), format.data())) return;
    // Horizontal scales leave graph null, as roomForTexts holds nothing on their account.
    StdGraph* const graph = scale->IsHorizontal() ? nullptr : GraphOfScale(scale);
    if (graph) TakeRoomBack(graph, scale);
    Part *const text = FindPart(scale, kScaleLabelPart), *const tick = FindPart(scale, kMajorTicksPart);
    // Texts above the ticks keep their lower edge. If a second line moves the bottom from 50 to
    // 62, the label part is shifted by -12. ScaleCalcBounds has to come after this shift to
    // include it.
    if (scale->IsHorizontal() && text && tick && before.top < tick->bounds.top)  // more lines go up, off the plots
        text->OffsetBy({int16_t(before.bottom - ScaleMarkerBounds(scale, true, false).bottom), 0});
    ScaleCalcBounds(scale);
}

static ScaleAttrEntry* EntryOfScale(const Scale* scale) {
    ScaleAttrEntry* entry = nullptr;
    if (const StdGraph* const graph = GraphOfScale(scale))
        FindPlotAttrEntry(graph, scale->partID, scale->partOrder, &entry);
    return entry;
}
MgErr GetScaleEntryFlag(const Scale* scale, uint32_t flags, bool* on) {
    *on = false;
    // A scale outside of a graph is an error, but a graph without an entry for the scale just
    // answers false.
    if (!GraphOfScale(scale)) return kErrNoPart;
    const ScaleAttrEntry* const entry = EntryOfScale(scale);
    *on = entry && entry->flags & flags;
    return kErrNone;
}
// Each of the given flags flips on its own, so a mixed set is exchanged and not made equal.
uint32_t ToggleScaleEntryFlag(Scale* scale, uint32_t flags) {
    ScaleAttrEntry* const entry = EntryOfScale(scale);
    if (!entry) return 0;
    entry->flags ^= flags;
    ScalesFitAgain(GraphOfScale(scale));
    return RedrawGraph(GraphOfScale(scale)) ? uint32_t{kReplyFailed} : uint32_t{kReplyRedrawn};
}
MgErr GetScaleLooseFit(const Scale* scale, bool* on) {
    *on = scale && scale->objFlags & Scale::kLooseFit;
    // The flag lies in the scale itself, so the value is filled in even when the answer is
    // kErrNoPart.
    return GraphOfScale(scale) ? MgErr{kErrNone} : kErrNoPart;
}
// Fits a scale again after a change, if it is set to fit.
static uint32_t FitScaleAgain(StdGraph* graph, int32_t scaleKind, int32_t number) {
    // A scale that isn't set to fit keeps its range, and no redraw is reported.
    if (!ScaleFitIsOn(graph, scaleKind, number)) return 0;
    return SetScaleFit(graph, FindPlotAttrEntry(graph, scaleKind, number), ScaleFit::On) | kReplyRedrawn;
}
// The flag changes even without a graph. Only fitting the scale again needs one.
uint32_t ToggleScaleLooseFit(Scale* scale) {
    scale->objFlags ^= Scale::kLooseFit;
    StdGraph* const graph = GraphOfScale(scale);
    return graph ? FitScaleAgain(graph, scale->partID, scale->partOrder) : 0;
}

bool CopyScaleName(StdGraph* graph, int32_t scaleKind, int32_t number) {
    const Scale* const scale = FindScale(graph, scaleKind, number);
    ScaleLegendRow* row;
    FindPlotAttrEntry(graph, scaleKind, number, nullptr, &row);
    if (!scale || !row) {
        DbgMsg(kDWarn) << "Invalid scale/part order";
        return false;
    }
    Part* const part = FindPart(scale, kTextRingPart);
    const LStrHandle text = ObjIsKindOf(part, kLabelClass) ? static_cast<Label*>(part)->GetText() : nullptr;
    // Equal texts end here, so that the legend isn't invalidated for nothing and the caller learns
    // that the name is the same.
    if (TextOf(text) == TextOf(row->name)) return false;
    LStrFromPtr(&row->name, int32_t(TextOf(text).size()), TextOf(text).data());
    InvalScaleLegend(graph);
    return true;
}
std::string GetScaleMenuName(int32_t scaleKind, int32_t number) {
    constexpr int32_t kScaleNames = 11122;
    const int32_t item = scaleKind == kXScalePart   ? 7
                         : scaleKind == kYScalePart ? 8
                         : scaleKind == kZScalePart ? 9
                                                    : 10;
    std::string name = GetAppIndString(kScaleNames, item);
    // Only the first %d is replaced. A text without one is returned as it is, and the number is
    // then left out.
    const size_t at = name.find("%d");
    return at == std::string::npos ? name : name.replace(at, 2, std::to_string(number));
}

int32_t MenuIndexToInterp(int32_t item) {
    // The inverse of kItems in InterpToMenuIndex: item 2 gives 4, and 4 gives item 2 again. The
    // two tables must change together. Items outside of the table give 1, for which the other
    // function answers 0.
    constexpr int32_t kInterps[] = {2, 4, 5, 3, 6};
    return item >= 1 && size_t(item) <= std::size(kInterps) ? kInterps[item - 1] : 1;
}
int32_t InterpToMenuIndex(int32_t interp) {
    constexpr int32_t kItems[] = {1, 4, 2, 3, 5};
    return interp >= 2 && size_t(interp - 2) < std::size(kItems) ? kItems[interp - 2] : 0;
}

bool GraphDataIsWaveform(const StdGraph* graph, bool ofCharts) {
    TDImpPtr plotted = ObjGetTDR(graph);
    switch (ClassifyPlotData(graph->graphType, &plotted)) {
        case kWaveform:
        case kWaveforms:
        case kDigitalWaveform:
        case kDigitalWaveforms:
            return true;
        case kChartWaveform:
        case kChartWaveforms:
            return ofCharts;
        default:
            return false;
    }
}

uint32_t SetGraphIgnoresX0(StdGraph* graph, bool ignores) {
    if (ignores == ((graph->objFlags & kGraphIgnoresX0) != 0)) return 0;
    graph->objFlags ^= kGraphIgnoresX0;
    const int16_t type = graph->graphType;
    // A mixed-signal graph counts whatever its data is. The two other types need waveform data,
    // and charts are left out.
    const bool hasTimes = type == kMixedSignalGraph ||
                          ((type == kWaveformGraph || type == kDigitalGraph) && GraphDataIsWaveform(graph, false));
    const std::string format = ignores ? "%#g" : "%<" + DefaultTimeFormat(-1) + ">T";
    RedrawGraph(graph, {});
    uint32_t reply = 0;
    // Without times the first scale is null and the loop doesn't start. Otherwise it ends at the
    // first number without a scale, so x scales have to be numbered without gaps.
    for (int32_t i = 0; Scale* const scale = hasTimes ? FindScale(graph, kXScalePart, i) : nullptr; i++) {
        if (scale->Format() == format) continue;
        SetScaleFormatString(scale, format);
        oUpdate(scale, 0);
        reply |= CalcScaleMarkers(scale, kNewIncrement);
        ScaleCalcBounds(scale);
        // SetScaleFormatString leaves the layout of the graph to its caller, which is done here
        // once the new bounds are known.
        reply |= UpdateScaleLayouts(graph);
        oUpdate(scale, 0);
    }
    // Watches whether the graph still exists while its scales are fitted again. It is asked before
    // each round and before the flags are set, because the graph must not be touched once it is
    // gone.
    const ObjWatcher lives(graph);
    for (int32_t i = 0; lives && FindScale(graph, kXScalePart, i); i++) reply |= FitScaleAgain(graph, kXScalePart, i);
    if (!lives) return reply;
    graph->objFlags |= kGraphRedrawAll;
    oUpdate(graph, 0);
    return reply | kReplyRedrawn | kReplyLookChanged;
}

// Updates two flags in mBits. Bit 0: the plot has a row among the digital plots. Bit 15: the waveform has no such line.
bool UpdateDigitalPlotFlags(StdGraph* graph, GraphTypeObject& plots) {
    constexpr int32_t kNoSuchLine = 0x8000;
    bool changed = false;
    const GraphList<PlotData> list = graph->graphData ? graph->graphData->plots : nullptr;
    for (int32_t i = 0; i < ItemCount(list); i++) {
        int32_t& bits = (*list)->items[i].mBits;
        const int32_t before = bits;
        // The list may be longer than the number of plots. With 3 plots and 5 records, records 3
        // and 4 lose the first flag and get kNoSuchLine. IsDigitalPlot is asked only about plots
        // that exist.
        const bool exists = i < plots.PlotCount(), isDigital = exists && plots.IsDigitalPlot(i) == 1;
        bits = isDigital ? bits | PlotData::kShowsValues : bits & ~PlotData::kShowsValues;
        bits = exists ? bits & ~kNoSuchLine : bits | kNoSuchLine;
        changed |= bits != before;
    }
    return changed;
}

MgErr MovePlotToYScale(StdGraph* graph, int32_t plot, int32_t number) {
    if (!graph->graphData || !FindScale(graph, kYScalePart, number)) return kErrBadArg;
    ScaleAttrEntry* scale;
    FindPlotAttrEntry(graph, kYScalePart, number, &scale);
    // Read before the plot moves. A y scale that is still undecided takes the kind of what is
    // moved to it, and gets a digital or an analog plot area below.
    const bool isFree =
        graph->graphType == kMixedSignalGraph && scale && scale->scaleFlavor == ScaleAttrEntry::kUndecided;
    bool isDigital = true;  // buses are always digital
    const auto move = [&](PlotData* record) {
        if (record) record->yScale = uint16_t(number);
        return record != nullptr;
    };
    if (plot >= 0) {
        PlotData* const record = ItemAt(graph->graphData->plots, plot);
        if (!move(record)) return kErrBadArg;
        isDigital = record->mBits & PlotData::kShowsValues;
    } else {
        // Bus numbers are coded downwards from -2: plot -2 is bus 0, and plot -5 is bus 3.
        BusRecord* const bus = ItemAt(graph->graphData->buses, -2 - int64_t{plot});
        if (!bus) return kErrBadArg;
        // The record of the bus and those of its plots all get the new scale, so they stay
        // together. Plots that have no record are skipped.
        move(&bus->pData);
        for (int32_t i = 0; i < ItemCount(bus->plotIndexes); i++)
            move(ItemAt(graph->graphData->plots, (*bus->plotIndexes)->items[i]));
    }
    if (isFree) isDigital ? MakeDigitalPlotArea(graph, number) : MakeAnalogPlotArea(graph, number);
    const MgErr err = RedrawGraph(graph);  // at once, since marks search for their points by pixels
    ScalesFitAgain(graph);
    oUpdate(graph, 0);
    return err;
}

ScrollExtent GetXScrollPosition(StdGraph* graph) {
    const Scale* const scale = FindScale(graph, kXScalePart);
    const AutoPlotTypes plots = scale ? GraphTypeObjectForGraph(graph) : nullptr;
    if (!plots) return {};
    PlotDataRange range;
    range.scaleKind = kXScalePart;
    range.scale = const_cast<Scale*>(scale);
    range.logarithmic = scale->map.mappingMode == kLogarithmicMapping;
    plots->GetDataRange(range);
    if (!range.found) return {};
    int32_t pixels[2];
    const double ends[] = {range.minimum, range.maximum};
    ScaleMapValuesToPixels32(scale->map, kTCFloat64, ends, sizeof(double), 2, pixels, sizeof(int32_t));
    // An end that has no pixel on the scale leaves nothing to scroll, so the extent stays empty.
    if (pixels[0] == gapMarker || pixels[1] == gapMarker) return {};
    // On a scale that runs backwards the minimum has the larger pixel, hence the smaller value of
    // each pair. If the data covers pixels -100 to 500 and the scale starts at 50, position is 150
    // and size is 600.
    const int32_t first = std::min(pixels[0], pixels[1]), start = std::min(scale->map.pixelStart, scale->map.pixelEnd);
    return {start - first, std::abs(pixels[1] - pixels[0])};
}
