// What scales need from their owner, which mostly is a graph.
#include <algorithm>

#include "graphs/ColorMarkers.h"
#include "graphs/Graph.h"
#include "graphs/GraphDrawing.h"
#include "graphs/GraphSupport.h"
#include "graphs/IntensityColors.h"
#include "graphs/IntensityPlotType.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "graphs/ScalePriv.h"
#include "qxrt/Time.h"

// Null both for a null scale and for one whose owner isn't a graph, so callers need just one test.
StdGraph* GraphOfScale(const Scale* scale) {
    return scale && ObjIsKindOf(scale->owner, kGraphClass) ? static_cast<StdGraph*>(scale->owner) : nullptr;
}

bool ScaleShowsItems(const Scale* scale) {
    return ObjIsKindOf(scale->owner, kDDOClass) &&
           static_cast<const DDO*>(scale->owner)->HasItemScale(scale, -1, nullptr, nullptr);
}

// The colour for a value. An intensity graph may have a table of colours from its program.
uint32_t ColorOfScale(const Scale* scale, double value) {
    const StdGraph* const graph = scale->objFlags & Scale::kUsesColorTable ? GraphOfScale(scale) : nullptr;
    const uint32_t* const colors = graph ? ColorTableOf(graph) : nullptr;
    const double lower = scale->map.LowerEnd(), range = scale->map.UpperEnd() - lower;
    // The test is written as !(range > 0) so that an empty, reversed or NaN range also takes the
    // ramp and never reaches the division.
    if (!colors || !(range > 0)) return ColorRampColorAt(scale, value);
    constexpr int32_t kInRange = kIntensityColors - 2;
    const double part = std::clamp((value - lower) / range, 0.0, 1.0);
    // The first and last entries hold the colours for below and above the range, so values map to
    // the entries between them. At the upper end part is 1.0 and would give kInRange, one too
    // many, hence the min. A value outside the range is clamped and gets the first or last inner
    // colour.
    return colors[1 + std::min(int32_t(part * kInRange), kInRange - 1)];
}

const Part* PlotAreaOfScale(const Scale* scale) {
    const StdGraph* const graph = GraphOfScale(scale);
    if (!graph) return nullptr;
    ScaleAttrEntry* entry;
    FindPlotAttrEntry(graph, scale->partID, scale->partOrder, &entry);
    return FindPart(graph, kContentPart, entry && scale->partID == kYScalePart ? entry->port : 0);
}

bool ScaleNotFixedByGraphStyle(const Scale* scale) {
    const StdGraph* const graph = GraphOfScale(scale);
    if (!graph) return true;
    const int32_t type = graph->graphType;
    // Charts and intensity graphs fix the x scale, intensity graphs also the y scale, and no style
    // fixes the z scale.
    if (scale->partID == kXScalePart) return !graph->IsChart() && !IsIntensityType(type);
    return scale->partID != kYScalePart || !IsIntensityType(type);
}

MgErr StoreScaleFormat(Scale* scale, std::string_view format) {
    if (GraphOfScale(scale)) return SetScaleFormatString(scale, format), kErrNone;
    return LStrFromPtr(&scale->format, int32_t(format.size()), reinterpret_cast<const uint8_t*>(format.data()));
}

MgErr RebuildColorTable(Scale* scale) {
    StdGraph* const graph = scale->partID == kZScalePart ? GraphOfScale(scale) : nullptr;
    if (!graph) return kErrNone;
    // With the flag set, the inner colours come from the program and must stay; only the two end
    // entries take the map's colours.
    if (!(scale->objFlags & Scale::kUsesColorTable)) return BuildColorTable(graph);
    if (!ColorTableOf(graph)) return kErrNone;
    (*graph->intensity->colors)->items[0] = scale->map.belowColour;
    (*graph->intensity->colors)->items[kIntensityColors - 1] = scale->map.aboveColour;
    return kErrNone;
}
void RedrawOwnerOfColors(Scale* scale, bool hasNewRange) {
    StdGraph* const graph = GraphOfScale(scale);
    oUpdate(scale, 0);
    // Recolouring the image can be enough while the range is unchanged. Otherwise the flag has to
    // be set before the owner is updated, so that the graph is drawn in full.
    if (graph && !hasNewRange && RecolorIntensityImage(graph)) return;
    if (graph) graph->objFlags |= kGraphRedrawAll;
    if (scale->owner) oUpdate(scale->owner, 1);
}

void UseColorsOfBoxes(Scale* scale) {
    const StdGraph* const graph = scale->objFlags & Scale::kUsesColorTable ? GraphOfScale(scale) : nullptr;
    if (const uint32_t* const colors = graph ? ColorTableOf(graph) : nullptr) {  // there the boxes write into the table
        // The map takes the colours first, because RebuildColorTable copies the map's colours into
        // these same two entries and would undo what the boxes wrote.
        scale->map.belowColour = colors[0];
        scale->map.aboveColour = colors[kIntensityColors - 1];
    }
    RebuildColorTable(scale);
    RedrawOwnerOfColors(scale);
}

void OwnerFollowsScale(Scale* scale, const Rect& oldBounds) {
    if (StdGraph* const graph = GraphOfScale(scale)) {
        GraphRedraw what;
        what.scaleKind = scale->partID;
        what.scaleNumber = scale->partOrder;
        what.oldBounds = &oldBounds;
        RedrawGraph(graph, what);
    } else if (scale->owner) {
        oUpdate(scale->owner, 0);
    }
}

// A range that would shrink at one end has to wait until the present range is old enough. Until then only an end that
// moves outwards may change.
void HoldRange(Scale* scale, double lower, double upper, bool* moveLower, bool* moveUpper) {
    StdGraph* const graph = GraphOfScale(scale);
    const ScaleMap& map = scale->map;
    double nowLower = map.LowerEnd(), nowUpper = map.UpperEnd();
    // On each early return the two flags keep the values that the caller gave them.
    if (!graph || !(nowUpper > nowLower)) return;
    const bool isLog = map.mappingMode == kLogarithmicMapping;
    const auto snap = [&](double* low, double* high) {
        ScaleSnapRangeToIncrement(low, high, map.increment, isLog, ScaleStartOffset(scale, *low, *high));
    };
    // Both ranges are compared as they look after snapping to the increment. The new one stays as
    // it is when it needs a finer increment, since the present one would distort it.
    if (!NeedsFinerIncrement(scale, lower, upper)) snap(&lower, &upper);
    snap(&nowLower, &nowUpper);
    // No end moves inwards, so nothing has to wait. A change from 0 to 10 into 2 to 12 goes on:
    // while the hold lasts, just the upper end may move.
    if (lower <= nowLower && upper >= nowUpper) return;
    const auto holdMs = uint32_t(std::min(std::max(0.0f, graph->autoScaleDelay), 1e6f) * 1000);
    const uint32_t now = MilliSecs();
    // The unsigned difference stays right when the millisecond counter wraps. Once the time is
    // over, this change starts the next hold.
    if (!graph->lastAutoScale || now - graph->lastAutoScale >= holdMs) {
        graph->lastAutoScale = now ? now : 1;
        return;
    }
    *moveLower = lower < nowLower;
    *moveUpper = upper > nowUpper;
}

// True when the graph has already been redrawn. A y scale also restarts the hold time that
// HoldRange checks.
bool MakeRoomInGraph(Scale* scale, const Rect& oldBounds) {
    StdGraph* const graph = GraphOfScale(scale);
    if (!graph) return false;
    const uint32_t now = MilliSecs();
    if (scale->partID == kYScalePart) graph->lastAutoScale = now ? now : 1;  // 0 stands for "never"
    return AdjustGraphForScale(graph, scale->partID, scale->partOrder, 3, &oldBounds) & kReplyRedrawn;
}
