/*
 * Paints the colours along a scale as runs: neighbouring pixels of a bar, or divisions of an arc,
 * that have the same colour become one rectangle or polygon. DrawColorRamp picks the bar or the
 * ring by the scale's shape and holds the pen scope for both, since each selects its own pens.
 * Both turn a position into a value of the scale and get its colour from PaintedColorAt.
 */
#include "graphs/ColorRamps.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "QXManager/Colors.h"
#include "QXManager/Images.h"
#include "QXManager/Pens.h"
#include "graphs/Scale.h"
#include "graphs/ScaleArcs.h"
#include "graphs/ScalePriv.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/ObjectDrawing.h"
#include "qxrt/Colors.h"
#include "qxrt/Drawing.h"

static uint32_t PaintedColorAt(const Scale* scale, double value) {
    uint32_t color = ColorOfScale(scale, value);
    // The table has no colour for this value.
    if (color >= kNoColor && scale->objFlags & Scale::kUsesColorTable) return 0xFFFFFF;
    DResolveColor(&color);
    return color;
}

// Paints the bar in lines of pixels. Adjacent lines of the same colour are painted together.
static void DrawBar(const Scale* scale, const Cosmetic* ramp) {
    Rect area = ramp->bounds;
    DSelectNormPen(ramp->fgColor, 0);
    DFrameRect(&area);
    DInsetRect(&area, 1, 1);
    const bool across = scale->IsHorizontal();
    const int32_t first = across ? area.left : area.top, end = across ? area.right : area.bottom;
    const auto colorAt = [&](int32_t pixel) {
        double value;
        ScaleMapPixels32ToValues(scale->map, kNumDouble, &pixel, 0, 1, &value, 0);
        // A pixel at the edge of the bar may map to a value just outside the scale; the clamp
        // gives it the colour of that end.
        return PaintedColorAt(scale, std::clamp(value, scale->map.LowerEnd(), scale->map.UpperEnd()));
    };
    // Runs are half open: with pixels 10 to 13 coloured A A B B, the first run is 10 to 12 and the
    // next starts at 12.
    for (int32_t from = first; from < end;) {
        const uint32_t color = colorAt(from);
        int32_t to = from + 1;
        while (to < end && colorAt(to) == color) to++;
        Rect run = area;
        (across ? run.left : run.top) = int16_t(from);
        (across ? run.right : run.bottom) = int16_t(to);
        PaintRectOrGreyOut(run, color, false);
        from = to;
    }
}

static void DrawRing(const Scale* scale, const Cosmetic* ramp) {
    const ScaleMap& map = scale->map;
    Point ends[2];
    // The image's two points only give the radii of the ring's edges, in either order. The negated
    // comparison also turns away a span that is not a number.
    if (!ramp->image || IProcImagePoints(ramp->image, ends, nullptr) || !(map.arcSpan > 0)) return;
    const auto radiusOf = [&](Point p) { return std::hypot(p.v - map.arcCentre.v, p.h - map.arcCentre.h); };
    const double inner = std::min(radiusOf(ends[0]), radiusOf(ends[1])),
                 outer = std::max(radiusOf(ends[0]), radiusOf(ends[1]));
    constexpr int32_t kMostDivisions = 4096;
    const int32_t divisions =
        std::clamp(int32_t(outer * map.arcSpan), 1, kMostDivisions);  // one for each pixel of the outer edge
    // An outer radius of 100 and a span of 4.7 give 470 divisions; the lower limit of 1 keeps this
    // from dividing by zero.
    const double step = map.arcSpan / divisions;
    const auto colorAt = [&](int32_t division) {
        // The middle of the division, so that neither end of the scale is favoured.
        const double part = (division + 0.5) / divisions;
        // On a scale from 1 to 100, the part 0.5 is the value 10 when mappingMode is set, and 50.5
        // otherwise.
        const double value = map.mappingMode ? map.minimum * std::pow(map.maximum / map.minimum, part)
                                             : map.minimum + part * (map.maximum - map.minimum);
        return PaintedColorAt(scale, value);
    };
    std::vector<Point> corners;
    const auto add = [&](double radius, double angle) {
        int32_t h, v;
        PolarOffset(&h, &v, radius, angle);
        corners.push_back({int16_t(map.arcCentre.v + v), int16_t(map.arcCentre.h + h)});
    };
    for (int32_t from = 0; from < divisions;) {
        const uint32_t color = colorAt(from);
        int32_t to = from + 1;
        while (to < divisions && colorAt(to) == color) to++;
        corners.clear();
        const int32_t last = std::min(to + 1, divisions);  // reaches below the next piece, so that no gap shows
        // Out along the outer edge and back along the inner one, which gives a closed outline
        // without crossing lines.
        for (int32_t i = from; i <= last; i++) add(outer, map.arcStart - i * step);
        for (int32_t i = last; i >= from; i--) add(inner, map.arcStart - i * step);
        corners.push_back(corners[0]);
        DSelectNormPen(color, color);
        DPaintPoly(corners.data(), int32_t(corners.size()) - 1, 1);
        from = to;
    }
}

void DrawColorRamp(const Scale* scale, const Cosmetic* ramp) {
    const PenScope pen;
    if (scale->IsCircular()) DrawRing(scale, ramp);
    else DrawBar(scale, ramp);
}
