// Draws the fill between a plot and a base line or another plot, and plots that are bars.
#include <algorithm>
#include <cstdlib>
#include <vector>

#include "QXManager/Colors.h"
#include "QXManager/DrawProcs.h"
#include "QXManager/Pens.h"
#include "QXManager/PostScript.h"
#include "graphs/Graph.h"
#include "graphs/GraphDrawing.h"
#include "graphs/PlotDrawing.h"
#include "graphs/PlotLines.h"
#include "graphs/PlotMapping.h"
#include "graphs/Scale.h"
#include "graphs/ScaleAttributes.h"
#include "heapobjs/PartIds.h"
#include "mgcore/DebugStream.h"
#include "tdcore/TDKinds.h"

namespace {

// Values for the shape argument of DPaintPoly32. The general one is for outlines of many points,
// which may bend any way.
constexpr int32_t kGeneralShape = 1, kConvex = 0;
constexpr int32_t kPiece = 5000;  // the most points of a plot in one polygon; adjacent polygons share a point

// Bars pin positions before measuring distances, so a point far off the screen can't produce an
// extreme width.
int32_t Pinned(int32_t pixel) {
    return std::clamp(pixel, -kPixelLimit, kPixelLimit);
}

// Fewer than three corners enclose no area. The paint call takes the index of the last corner, not
// the count.
void FillPolygon(const std::vector<Point32>& corners, int32_t shape) {
    if (corners.size() > 2) DPaintPoly32(corners.data(), int32_t(corners.size()) - 1, shape);
}

// Calls function(first, count) for pieces of each run of points between gaps.
template <class Function>
void ForEachPiece(const Point32* points, int32_t count, const Function& function) {
    for (int32_t i = 0; i < count;) {
        const int32_t run = RunLengthToGap(points + i, count - i);
        // Unlike DrawLine, this also passes on a run of a single point. Later pieces need two
        // points, since their first one was already part of the piece before: a run of 5000 is one
        // piece, while 5001 gives a second with 2 points.
        for (int32_t at = 0; at < run && (at == 0 || at + 1 < run); at += kPiece - 1)
            function(points + i + at, std::min(kPiece, run - at));
        i += run + 1;
    }
}

// The base is a vertical pixel position here. Plots without a line get a stroke from each point to
// the base instead of an area.
void FillToBase(const Point32* points, int32_t count, int32_t base, uint8_t interp, bool mayTurnBack) {
    if (interp == kPointsOnly) {
        for (int32_t i = 0; i < count; i++) {
            if (IsGap(points[i])) continue;
            DMoveTo(points[i].h, points[i].v);
            DLineTo(points[i].h, base);
        }
        return;
    }
    std::vector<Point32> polygon;
    const auto fill = [&](const Point32* first, int32_t n, int32_t shape) {
        polygon.clear();
        // The outline goes from the base up to the first point, along the line with its steps, and
        // down to the base again below the last point.
        polygon.push_back({base, first[0].h});
        AppendRun(&polygon, first, n, interp);
        polygon.push_back({base, first[n - 1].h});
        FillPolygon(polygon, shape);
    };
    // A line that turns back would leave holes in a single polygon, so each segment gets its own.
    ForEachPiece(points, count, [&](const Point32* first, int32_t n) {
        // The test goes by the numeric order of the interp values. Middle steps depend on the
        // direction of the segment before; cut into pairs, each segment would count as the first
        // of a run, and the fill would no longer match the line.
        if (!mayTurnBack || interp > kHorizontalFirst) return fill(first, n, kGeneralShape);
        for (int32_t i = 1; i < n; i++) fill(first + i - 1, 2, kConvex);
    });
}

// Both counts must be at least 1, because the anchor is read at common - 1; DrawFillPlot and
// FillToPlot check this. Points are paired by index, and a gap in either plot interrupts the fill.
void FillBetween(const Point32* a, int32_t aCount, uint8_t aInterp, const Point32* b, int32_t bCount, uint8_t bInterp) {
    std::vector<Point32> polygon;
    const int32_t common = std::min(aCount, bCount);
    for (int32_t i = 0; i < common;) {
        const int32_t run = std::min(RunLengthToGap(a + i, common - i), RunLengthToGap(b + i, common - i));
        for (int32_t at = 0; at + 1 < run; at += kPiece - 1) {
            const int32_t n = std::min(kPiece, run - at);
            polygon.clear();
            AppendRun(&polygon, a + i + at, n, aInterp);
            // One edge runs forward and the other back, so the outline is a closed loop and
            // doesn't cross over at its ends.
            AppendRun(&polygon, b + i + at, n, bInterp, true);
            FillPolygon(polygon, kGeneralShape);
        }
        i += run + 1;
    }
    // The rest of the longer plot is filled to the last point of the shorter one.
    const bool aIsLonger = aCount > bCount;
    const Point32 *const longer = aIsLonger ? a : b, anchor = (aIsLonger ? b : a)[common - 1];
    const int32_t longerCount = std::max(aCount, bCount);
    if (IsGap(anchor)) return;
    // With 5 points in a and 3 in b, the anchor is b[2], and the fill adds the triangles b[2],
    // a[2], a[3] and b[2], a[3], a[4]. Equal counts skip this loop.
    for (int32_t i = common; i < longerCount; i++) {
        if (IsGap(longer[i - 1]) || IsGap(longer[i])) continue;
        polygon.assign(1, anchor);
        AppendRun(&polygon, longer + i - 1, 2, aIsLonger ? aInterp : bInterp);
        FillPolygon(polygon, kGeneralShape);
    }
}

// Draws bars, which stand on the base line. "Along" is the axis on which they lie side by side.
class Bars {
public:
    Bars(uint16_t fillStyle, int32_t base)
        : m_style(fillStyle), m_base(Pinned(base)), m_isVertical(fillStyle & kVerticalBars) {}

    void Draw(const Point32* points, int32_t count) {
        int32_t i = 0;
        while (i < count && IsGap(points[i])) i++;
        if (i == count) return;
        const auto isAlone = [&](int32_t at) {
            return (at == 0 || IsGap(points[at - 1])) && (at + 1 == count || IsGap(points[at + 1]));
        };
        // The first bar ends in the middle between two points, too.
        if (m_isVertical && i + 1 < count && !IsGap(points[i + 1])) {
            // Stands in for the edges of a bar before the first. With points at 10 and 15, half is
            // 2 and the edges are 12 and 8, so a full bar without gaps covers 8 to 12 instead of 8
            // to 13.
            const int32_t at = Along(points[i]), half = (Along(points[i + 1]) - at) / 2;
            m_hasLast = true;
            m_lastLow = at + half;
            m_lastHigh = at - half;
        }
        for (; i < count; i++) {
            if (IsGap(points[i])) continue;
            const int32_t at = Along(points[i]);
            if (isAlone(i)) {
                // With no neighbour there is no spacing to measure. Both distances become 0, which
                // leaves a bar of one pixel, or one pixel more on each side for the slim width.
                DrawBar(at, Value(points[i]), at, at);
                continue;
            }
            const bool hasBefore = i > 0 && !IsGap(points[i - 1]), hasAfter = i + 1 < count && !IsGap(points[i + 1]);
            // A missing neighbour is mirrored from the other side: a point at 10 with the next at
            // 16 gets 4 as its previous. Reading points[i + 1] is within bounds, since a point
            // that is not alone and has none before must have one after.
            const int32_t before = hasBefore ? Along(points[i - 1]) : 2 * at - Along(points[i + 1]);
            const int32_t after = hasAfter ? Along(points[i + 1]) : 2 * at - before;
            DrawBar(at, Value(points[i]), after, before);
        }
    }

private:
    int32_t Along(const Point32& p) const { return m_isVertical ? p.h : p.v; }
    int32_t Value(const Point32& p) const { return m_isVertical ? p.v : p.h; }

    void DrawBar(int32_t at, int32_t value, int32_t next, int32_t previous) {
        at = Pinned(at);
        value = Pinned(value);
        const int32_t toPrevious = std::abs(at - Pinned(previous)), toNext = std::abs(Pinned(next) - at);
        // Rounding one half down and the other up makes bars meet at odd distances: 5 pixels on
        // both sides give 2 and 3. If the halves don't differ by exactly 1, the smaller serves for
        // both, so uneven spacing of 10 and 4 gives 2 and 2 and the bar stays centred.
        int32_t before = toPrevious / 2, after = (toNext + 1) / 2;
        if (std::abs(before - after) != 1) before = after = std::min(before, after);
        // For horizontal bars the half that was rounded up goes to the side of the smaller pixel
        // numbers.
        if (!m_isVertical) std::swap(before, after);
        // Takes four fifths, but leaves at least one pixel free where it can: 10 becomes 8, 3
        // becomes 2, and 1 stays 1.
        const auto slim = [](int32_t half) { return std::max(std::min(4 * half / 5, half - 1), 1); };
        int32_t low = at, high = at;
        switch (m_style & kBarWidth) {
            case 1:
                break;
            case 2:
                low = at - slim(before);
                high = at + slim(after);
                if (high == low) high++;
                break;
            case 3:
                low = at - before;
                high = at + after;
                // Moves an edge that misses the last bar by one pixel onto that bar's edge. After
                // a bar that ends at 12, one that would start at 13 starts at 12. Both edges are
                // tested because the points may run in either direction.
                if (m_hasLast && std::abs(high - m_lastLow) == 1) high = m_lastLow;
                if (m_hasLast && std::abs(low - m_lastHigh) == 1) low = m_lastHigh;
                break;
            default:
                low = at - before;
                high = at + after;
        }
        m_hasLast = true;
        m_lastLow = low;
        m_lastHigh = high;
        // The ends are exclusive, hence the added 1. A value that lies on the base line still
        // gives a bar one pixel thick, and min and max allow for values on either side of the
        // base.
        const int32_t end = std::max(high + 1, low + 1), top = std::min(m_base, value),
                      bottom = std::max(m_base, value) + 1;
        const Rect bar = m_isVertical ? Rect{int16_t(top), int16_t(low), int16_t(bottom), int16_t(end)}
                                      : Rect{int16_t(low), int16_t(top), int16_t(end), int16_t(bottom)};
        m_style& kOutlinedBars ? DFrameRect(&bar) : DPaintRect(&bar);
    }

    const uint16_t m_style;
    const int32_t m_base;
    const bool m_isVertical;
    bool m_hasLast = false;
    int32_t m_lastLow = 0, m_lastHigh = 0;
};

// Finds the pixel on which fills and bars stand. False when the graph has no scale for it.
bool FindBase(const PlotData& plot, const Rect* area, StdGraph* graph, int32_t plotIndex, int32_t* base) {
    const bool isLevel = (plot.fillStyle & kBars) == kHorizontalBars;  // horizontal bars stand on a vertical base line
    const uint32_t which = plot.fillStyle & kFillBase;
    if (area) {
        // A sample has no scale, so the edges of its rectangle take the place of the scale's ends,
        // and zero is put in the middle.
        const int32_t low = isLevel ? area->left : area->bottom, high = isLevel ? area->right : area->top;
        *base = which == kFillToTop ? high : which == kFillToBottom ? low : (low + high) / 2;
        return true;
    }
    int32_t number = isLevel ? plot.xScale : plot.yScale;
    // In a stacked graph the plot's index selects the y scale; plots beyond the last plot area use
    // the last one.
    if (graph->objFlags & kGraphStacked && !isLevel) number = std::min(GetPlotAreaBounds(graph) - 1, plotIndex);
    const Scale* const scale = FindScale(graph, isLevel ? kXScalePart : kYScalePart, number);
    if (!scale) {
        DbgMsg(kDWarn) << "not enough scales";
        return false;
    }
    ScaleMap map = scale->map, other = map;
    // The call takes an x map and a y map together, so the one that isn't needed is a spare copy.
    if (DrawingToPrinter()) isLevel ? ScaleMapsForPrinter(&map, &other, true) : ScaleMapsForPrinter(&other, &map, true);
    // Goes by value, not by position: on a scale from 10 down to 0, the larger value is at
    // pixelStart. Filling to the top then still means filling towards the larger values.
    const int32_t upper = map.maximum > map.minimum ? map.pixelEnd : map.pixelStart;
    const int32_t lower = map.maximum > map.minimum ? map.pixelStart : map.pixelEnd;
    const double zero = 0;
    switch (which) {
        case kFillToTop:
            *base = upper;
            return true;
        case kFillToBottom:
            *base = lower;
            return true;
        case kFillToZero:
            ScaleMapValuesToPixels32(map, kTCFloat64, &zero, 0, 1, base, sizeof *base);
            // When zero has no pixel on this scale, the fill stands on the end with the smaller
            // value.
            if (*base == gapMarker) *base = lower;
            return true;
        default:
            DbgMsg(kDWarn) << "wrong mask";
            *base = 0;
            return true;
    }
}

void FillToPlot(const PlotData& plot, const Point32* points, int32_t count, const StdGraph* graph) {
    if (graph->objFlags & kGraphStacked) {
        DbgMsg(kDWarn) << "stacked chart in DrawFillPlot";
        return;
    }
    // Fill style 257 means plot 2. The number may name a plot that isn't there, so the result is
    // tested before use.
    const PlotData* const other =
        graph->graphData ? ItemAt(graph->graphData->plots, plot.fillStyle - kFillToPlot) : nullptr;
    // The other plot's points are used as last mapped, so it must be mapped before this plot is
    // filled.
    const int32_t otherCount = other ? std::min(other->cnt, ItemCount(other->mapped)) : 0;
    if (otherCount > 0) FillBetween(points, count, plot.interp, (*other->mapped)->items, otherCount, other->interp);
}

}  // namespace

// The fill takes the plot's pointColor. Even a sample needs a graph, because its type decides how
// the points are joined.
void DrawFillPlot(PlotData* plot, GraphList<MappedPoint> points, const Rect* area, StdGraph* graph, int32_t plotIndex) {
    if (!plot) {
        DbgMsg(kDWarn) << "invalid plot input";
        return;
    }
    if (!plot->fillStyle || plot->pointColor == kNoColor) return;
    if (!points && (plot->flags & PlotData::kHidden)) return;
    const int32_t count = points ? ItemCount(points) : std::min(ItemCount(plot->mapped), plot->cnt);
    if (count < 1) return;
    const Point32* const first = (*(points ? points : plot->mapped))->items;
    const bool toPlot = plot->fillStyle >= kFillToPlot;
    int32_t base = 0;
    // A sample has no second plot to fill to, so with an area that style draws nothing.
    if (toPlot ? area != nullptr : !FindBase(*plot, area, graph, plotIndex, &base)) return;

    const PenScope pen;
    uint32_t color = plot->pointColor;
    // Must precede SelectPlotPen, or the pen would get the colour from before the change.
    const PrintPlotColour onPaper(&color);
    SelectPlotPen(color, std::clamp<int32_t>(plot->width, 0, 5), plot->lineStyle);
    // In these graphs x need not increase from point to point, so a line may turn back. They are
    // also the ones in which horizontal bars are drawn.
    const bool isXY = graph->graphType == kXYGraph || IsSpecialXYType(graph->graphType);
    if (toPlot)
        FillToPlot(*plot, first, count, graph);
    else if (!(plot->fillStyle & kBars))
        FillToBase(first, count, base, plot->interp, isXY);
    else if (plot->fillStyle & kVerticalBars || isXY)
        Bars(plot->fillStyle, base).Draw(first, count);
}

// Moves the mapped points in place, draws, and moves them back, so the shift must be undone before
// anything else reads them. Going from last to first leaves plot 0 on top.
void DrawPlotsShifted(GraphList<PlotData> plots, int32_t shift, int32_t plotIndex, StdGraph* graph) {
    const auto move = [](PlotData& plot, int32_t by) {
        for (int32_t i = 0; i < ItemCount(plot.mapped); i++) {
            Point32& point = (*plot.mapped)->items[i];
            // A gap is marked by its coordinates; shifting it would turn it into an ordinary
            // point.
            if (!IsGap(point)) point.h += by;
        }
    };
    for (int32_t i = ItemCount(plots); i-- > 0;) {
        if (plotIndex != -1 && plotIndex != i) continue;
        PlotData& plot = (*plots)->items[i];
        move(plot, shift);
        DrawFillPlot(&plot, nullptr, nullptr, graph, i);
        DrawPlot(&plot);
        move(plot, -shift);
    }
}

// The codes of fill styles.

int32_t GetFillCode(uint16_t fillStyle, FillCode kind) {
    if (kind == FillCode::Target) {
        // Codes 0 to 3 stand for no base, zero, bottom and top, so plots start at 4: fill style
        // 257 gives 6.
        if (fillStyle >= kFillToPlot) return fillStyle - kFillToPlot + 4;
        return fillStyle & kFillToTop ? 3 : fillStyle & kFillToBottom ? 2 : fillStyle & kFillToZero ? 1 : 0;
    }
    if (kind != FillCode::Bars) {
        DbgMsg(kDWarn) << "bad fill mask";
        return 0;
    }
    if (fillStyle >= kFillToPlot || !(fillStyle & kBars)) return 0;
    if ((fillStyle & kBars) == kBars) {
        DbgMsg(kDWarn) << "Bad fill mask";
        return 0;
    }
    const int32_t width = fillStyle & kBarWidth;
    const bool isOutlined = fillStyle & kOutlinedBars;
    // Vertical bars give 1 to 3, or 7 and 8 when outlined; horizontal ones give 4 to 6, or 9 and
    // 10. For example, 0x9A has width 2 and gives 7, while 0x16 gives 5.
    return fillStyle & kVerticalBars ? width + (isOutlined ? 5 : 0) : width + (isOutlined ? 7 : 3);
}

int32_t FillMaskCode(int32_t mask) {
    // Must match the order of kStyles in SetFillCode. Style 0x9A gives mask 7, which becomes code
    // 9, and entry 8 of kStyles is 0x9A again.
    constexpr int32_t kCodes[] = {1, 6, 7, 8, 11, 12, 13, 9, 10, 14, 15};
    return mask >= 0 && size_t(mask) < std::size(kCodes) ? kCodes[mask] : 0;
}

static uint16_t CheckedFillStyle(uint16_t style) {
    if (style >= kFillToPlot) return style;
    const uint32_t base = style & kFillBase;
    // Clearing the lowest set bit leaves something only if two or more were set: 0x30 & 0x2F is
    // 0x20, but 0x10 & 0x0F is 0.
    const bool badBars = (style & kBars) == kBars, badBase = base & (base - 1);
    if (badBars || badBase) DbgMsg(kDWarn) << "invalid fillstyle";
    // Contradictory bits are removed together instead of choosing one: 0x1C, with both directions,
    // becomes 0x10. What remains is below 255 and can't be mistaken for a plot number.
    return uint16_t(style & ~(badBars ? kBars : 0) & ~(badBase ? kFillBase : 0));
}
void SetFillCode(PlotData* plot, int32_t code, FillCode kind) {
    // A fill to another plot has no bits to carry over, so it counts as an empty style.
    const uint16_t old = plot->fillStyle >= kFillToPlot ? uint16_t{0} : plot->fillStyle;
    const auto base = uint16_t(old & kFillBase);
    uint16_t style = old;
    switch (kind) {
        case FillCode::Preset: {
            constexpr struct {
                uint8_t interp;
                int16_t pointStyle;
                uint16_t fillStyle;
            } kPresets[] = {{kStraight, 0, 0},    {0, 8, 0},    {kStraight, 8, 0},
                            {kStraight, 0, 0x10}, {0, 0, 0x19}, {0, 0, 0x1B}};
            // An unknown preset resets the plot to zeros and a width of 1.
            const bool isKnown = code >= 0 && size_t(code) < std::size(kPresets);
            plot->width = 1;
            plot->lineStyle = 0;
            plot->pointStyle = isKnown ? kPresets[code].pointStyle : int16_t{0};
            plot->interp = isKnown ? kPresets[code].interp : uint8_t{0};
            style = isKnown ? kPresets[code].fillStyle : uint16_t{0};
            break;
        }
        case FillCode::Bars: {
            constexpr uint16_t kStyles[] = {0, 0, 0, 0, 0, 0x19, 0x1A, 0x1B, 0x9A, 0x9B, 0x15, 0x16, 0x17, 0x96, 0x97};
            const bool isKnown = code >= 1 && size_t(code) <= std::size(kStyles);
            if (!isKnown) DbgMsg(kDWarn) << "invalid bar plot style specified";
            // Codes start at 1, and 1 to 5 remove the fill. An unknown code drops the bars but
            // keeps the old base, or uses zero if there was none.
            style = isKnown ? kStyles[code - 1] : base ? base : uint16_t{kFillToZero};
            break;
        }
        case FillCode::Target: {
            constexpr uint16_t kBases[] = {0, kFillToZero, kFillToBottom, kFillToTop};
            // The upper limit keeps code + 251 within 16 bits. Codes out of range leave the plot
            // unchanged.
            if (code < 0 || code > 0xFFFF - 251) return;
            // Reverses GetFillCode: 6 becomes 257. Codes 1 to 3 replace just the base, so 0x19
            // with code 2 becomes 0x49 and stays a bar plot; code 0 clears the bars too.
            style = code >= 4 ? uint16_t(code + 251) : code ? uint16_t((old & ~kFillBase) | kBases[code]) : uint16_t{0};
            break;
        }
    }
    plot->fillStyle = CheckedFillStyle(style);
}
