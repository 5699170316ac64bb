// The scroll bar below a graph: it moves the x scale over the data.
#include <algorithm>
#include <cmath>

#include "graphs/ChartScales.h"
#include "graphs/Charts.h"
#include "graphs/Graph.h"
#include "graphs/GraphActions.h"
#include "graphs/GraphDrawing.h"
#include "graphs/PlotTypes.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "graphs/ScaleRangeEvents.h"
#include "heapobjs/FindPart.h"
#include "panes/BarTracking.h"
#include "qxrt/ScrollBars.h"

namespace {

// A range along the scale in which equal distances have equal lengths: a logarithmic scale has its exponents here.
struct Extent {
    double lower, upper;
    double Length() const { return upper - lower; }
    // The extent {0, 0} fails here, which is how missing data is reported. So does the logarithm
    // of 0 or of a negative number, which isn't finite.
    bool IsValid() const { return std::isfinite(lower) && std::isfinite(upper) && upper > lower; }
};
// By default the visible part is the whole, which leaves no room to scroll. StateOfXBar returns
// this when it has no usable range.
struct BarOfScale {
    BarState at = {0, 1, 1};
    Extent shown = {0, 0}, all = {0, 0};
    double pixelsPerUnit = 0;  // 0: there is nothing to scroll
    int32_t step = 1;          // the distance between markers
};

bool IsLogarithmic(const Scale& scale) {
    return scale.map.mappingMode == kLogarithmicMapping;
}
Extent Along(const Scale& scale, double lower, double upper) {
    // On a logarithmic scale, 10 to 1000 becomes 1 to 3.
    return IsLogarithmic(scale) ? Extent{std::log10(lower), std::log10(upper)} : Extent{lower, upper};
}

Extent ExtentOfData(StdGraph* graph, Scale* scale) {
    double first = 0, last = 0;
    if (graph->IsChart()) return GetChartXRange(graph, &first, &last) ? Along(*scale, first, last) : Extent{0, 0};
    const AutoPlotTypes plots = GraphTypeObjectForGraph(graph);
    if (!plots || !plots->HasData()) return {0, 0};
    PlotDataRange range;
    range.scaleKind = kXScalePart;
    range.scale = scale;
    range.logarithmic = IsLogarithmic(*scale);
    plots->GetDataRange(range);
    return range.found ? Along(*scale, range.minimum, range.maximum) : Extent{0, 0};
}

// The scroll bar covers the data and the visible range, in pixels.
BarOfScale StateOfXBar(StdGraph* graph) {
    // Limits the total length, so that the pixel counts fit in 32 bits however small the visible
    // part of the data is.
    constexpr double kMost = 1e9;
    BarOfScale bar;
    Scale* const scale = FindScale(graph, kXScalePart);
    if (!scale) return bar;
    const int32_t pixels = std::abs(scale->map.pixelEnd - scale->map.pixelStart);
    bar.shown = Along(*scale, scale->map.LowerEnd(), scale->map.UpperEnd());
    const Extent data = ExtentOfData(graph, scale);
    if (!bar.shown.IsValid() || !data.IsValid() || !pixels) return bar;
    // The visible range is included because the scale may lie partly or wholly outside the data.
    const Extent all = bar.all = {std::min(data.lower, bar.shown.lower), std::max(data.upper, bar.shown.upper)};
    // If 0 to 10 is visible on 200 pixels and the data reaches from 0 to 100, a unit is 20 pixels
    // and the bar shows 200 of 2000.
    const double perUnit = std::min(pixels / bar.shown.Length(), kMost / all.Length());
    const auto inPixels = [&](double length) { return int32_t(std::lround(length * perUnit)); };
    bar.pixelsPerUnit = perUnit;
    bar.at = {inPixels(bar.shown.lower - all.lower), std::max(inPixels(bar.shown.Length()), 1),
              std::max(inPixels(all.Length()), 1)};
    const double increment = IsLogarithmic(*scale) ? std::log10(scale->map.increment) : scale->map.increment;
    // The clamp needs an upper limit of at least 1, which the minimum for visible above ensures.
    if (std::isfinite(increment)) bar.step = int32_t(std::clamp(increment * perUnit, 1.0, double(bar.at.visible)));
    // An inverted scale has its upper end first, so the position counts from there: 300 becomes
    // 2000 - 200 - 300 = 1500.
    if (scale->map.IsInverted()) bar.at.value = bar.at.total - bar.at.visible - bar.at.value;
    // The three lengths are rounded separately, so the subtraction can give -1: 0.5, 1.5 and 2
    // pixels round to 1, 2 and 2.
    bar.at.value = std::max(bar.at.value, 0);
    return bar;
}

// bar must be the state before the move, with pixelsPerUnit above 0: the code divides by it, and a
// scale is sure to exist only then.
MgErr MoveXScale(StdGraph* graph, const BarOfScale& bar, int32_t wanted) {
    Scale* const scale = FindScale(graph, kXScalePart);
    const bool isInverted = scale->map.IsInverted();
    const int32_t last = bar.at.total - bar.at.visible;
    // At 20 pixels for each unit, going from 100 to 300 moves the range by 10 units, or by -10 on
    // an inverted scale.
    const double length = bar.shown.Length(), by = (wanted - bar.at.value) / bar.pixelsPerUnit * (isInverted ? -1 : 1);
    double lower = bar.shown.lower + by, upper = bar.shown.upper + by;
    // Pixels are too coarse for the ends of the data.
    if (wanted == (isInverted ? last : 0)) {
        lower = bar.all.lower;
        upper = lower + length;
    } else if (wanted == (isInverted ? 0 : last)) {
        upper = bar.all.upper;
        lower = upper - length;
    }
    // The move is made in exponents, which keeps the number of visible decades. Only the result is
    // turned back into values.
    if (IsLogarithmic(*scale)) {
        lower = std::pow(10, lower);
        upper = std::pow(10, upper);
    }
    // A power can overflow far out on a logarithmic scale; the scale then stays where it is,
    // without an error.
    if (!std::isfinite(lower) || !std::isfinite(upper)) return kErrNone;
    ScaleRangeEvents events(graph);
    if (MgErr err = SetScaleRange(scale, kExactRange | kAutoscale, lower, upper)) return err;
    GraphRedraw what;
    what.scaleKind = kXScalePart;
    what.finish = false;  // so that new values of a chart don't move the range back
    const MgErr err = RedrawGraph(graph, what);
    // Raised after the redraw, so the graph already has its new range by then. An error from
    // SetScaleRange returns before this.
    events.Raise();
    return err;
}

}  // namespace

void DrawGraphBar(StdGraph* graph, const Part* bar) {
    const BarState at = StateOfXBar(graph).at;
    DrawSBar(&bar->bounds, at.value, at.visible, at.total, nullptr, nullptr, false, 0);
}

uint32_t TrackGraphBar(StdGraph* graph, int32_t id, ActionRecord& record) {
    constexpr uint32_t kStepsFarther = 0x2;  // a modifier key
    Part* const part = FindPart(graph, id);
    if (!part || PhaseOf(record) == TrackPhase::None) return 0;
    // Worked out anew on each call, so the bar follows changes of the data or the scale during
    // tracking.
    const BarOfScale bar = StateOfXBar(graph);
    // With the key, a step is an eighth of the visible part: 25 of 200 pixels. Below 8 pixels the
    // division would give 0.
    const bool farther = record.event.input.modifiers & kStepsFarther && bar.at.visible >= 8;
    const int32_t step = farther ? bar.at.visible / 8 : bar.step;
    int32_t wanted;
    // A page is one pixel shorter than the visible part, so neighbouring pages overlap.
    if (!FollowScrollBar(part, bar.at, false, step, std::max(bar.at.visible - 1, 1), record, &wanted)) {
        graph->objFlags &= ~uint32_t{kGraphNewXRange};
        return 0;
    }
    // The second test also keeps MoveXScale from running without a scale.
    if (wanted == bar.at.value || bar.pixelsPerUnit == 0) return kReplyTrackOn;
    return MoveXScale(graph, bar, wanted) ? kReplyFailed : kReplyTrackOn;
}
