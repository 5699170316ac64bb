#include "glyphs/Shading.h"

#include <algorithm>
#include <cmath>

#include "QXManager/Pens.h"

namespace {

struct HLS {
    explicit HLS(uint32_t color) {
        DResolveColor(&color);
        rgb2hls(color, &h, &l, &s);
    }
    uint32_t Color() const { return hls2rgb(nullptr, h, l, s); }
    float h, l, s;
};

}  // namespace

uint32_t MixShades(uint32_t a, uint32_t b, double t) {
    if (a == kNoColor || b == kNoColor) return kNoColor;
    const auto part = float(t);
    HLS mixed(a);
    const HLS to(b);
    if (mixed.s == 0) mixed.h = to.h;
    if (mixed.s != 0 && to.s != 0) {  // the short way round the circle
        float turn = to.h - mixed.h;
        if (turn > 180) turn -= 360;
        if (turn < -180) turn += 360;
        mixed.h = std::fmod(mixed.h + turn * part + 360, 360.0f);
    }
    mixed.l += (to.l - mixed.l) * part;
    mixed.s += (to.s - mixed.s) * part;
    return mixed.Color();
}

Shades::Shades(uint32_t fill) {
    DGetHilites(fill, &light, &dark, 0.5, 0.5);
    mid = MixShades(light, dark, 0.5);
}

int32_t FinenessFor(int32_t span) {
    int32_t bits = 0;
    for (; span > 0; span >>= 1) bits++;
    return bits;
}

static int32_t BandWidth(int32_t span, int32_t fineness) {
    return std::max(1, span >> std::clamp(fineness, 0, 15));
}

void GradientBands(const Rect& r, uint32_t from, uint32_t to, uint32_t orientation, int32_t fineness) {
    const bool upright = orientation == kUprightShape;
    if ((!upright && orientation != kLevelShape) || DEmptyRect(&r) || from == kNoColor || to == kNoColor) return;
    const int32_t span = upright ? RectHeight(&r) : RectWidth(&r), step = BandWidth(span, fineness);
    const HLS start(from);
    const float reach = HLS(to).l - start.l;
    const auto colorAt = [&](int32_t at) {
        HLS color = start;
        color.l += reach * float(at) / float(span);
        return color.Color();
    };
    // Neighbours of one colour are one band.
    uint32_t color = colorAt(0);
    for (int32_t at = 0, next = step; at < span; next += step) {
        const uint32_t nextColor = next < span ? colorAt(next) : kNoColor;
        if (nextColor == color) continue;
        const int32_t end = std::min(next, span);
        const Rect band = upright ? Rect{int16_t(r.bottom - end), r.left, int16_t(r.bottom - at), r.right}
                                  : Rect{r.top, int16_t(r.left + at), r.bottom, int16_t(r.left + end)};
        DSelectNormPen(color, 0xFFFFFF);
        DPaintRect(&band);
        color = nextColor;
        at = end;
    }
}

void TwoHalfGradient(const Rect& r, uint32_t first, uint32_t middle, uint32_t last, uint32_t orientation,
                     int32_t fineness) {
    Rect from = r, to = r;
    if (orientation == kUprightShape) {
        from.right = to.left = int16_t((r.left + r.right) >> 1);
    } else {
        from.top = to.bottom = int16_t((r.top + r.bottom) >> 1);
    }
    const uint32_t across = orientation == kUprightShape ? kLevelShape : kUprightShape;
    GradientBands(from, first, middle, across, fineness - 1);
    GradientBands(to, middle, last, across, fineness - 1);
}
void ShadePipe(const Rect& r, uint32_t orientation, const Shades& shades, int32_t fineness) {
    const bool upright = orientation == kUprightShape;
    TwoHalfGradient(r, upright ? shades.mid : shades.dark, shades.light, upright ? shades.dark : shades.mid,
                    orientation, fineness);
}

void FanShade(const Point corners[3], uint32_t direction, uint32_t first, uint32_t middle, uint32_t last,
              int32_t fineness) {
    const bool level = direction == kLeftShape || direction == kRightShape;  // and its base upright
    if ((!level && direction != kUpShape && direction != kDownShape) || first == kNoColor) return;
    const Point apex = corners[level ? 2 : direction == kUpShape ? 1 : 0];
    const Point start = corners[direction == kUpShape || direction == kRightShape ? 0 : 1],
                end = corners[level ? (direction == kRightShape ? 1 : 0) : 2];
    const int32_t span = std::abs(level ? end.v - start.v : end.h - start.h);
    const int32_t step = BandWidth(span, fineness), sign = (level ? end.v < start.v : end.h < start.h) ? -1 : 1;
    const auto baseAt = [&](int32_t at) {
        return level ? Point{int16_t(start.v + sign * at), start.h} : Point{start.v, int16_t(start.h + sign * at)};
    };
    for (int32_t at = 0; at <= span; at += step) {
        const double part = span ? double(at) / span : 0;
        const uint32_t color = part < 0.5 ? MixShades(first, middle, 2 * part) : MixShades(middle, last, 2 * part - 1);
        DSelectNormPen(color, 0xFFFFFF);
        const Point to = baseAt(std::min(at + step, span));
        const Point fan[] = {apex, baseAt(at), to, apex};
        if (at < span) DPaintPoly(fan, 3, 0);
        DPolyLine(fan, 1);  // the edge pixels, which no polygon takes
    }
}

// Each band is painted with all that lies within it, and the next one over that: so they meet without gaps.
void SweepShade(const Rect& r, int32_t level, int32_t upright, uint32_t direction, const Shades& shades,
                int32_t fineness) {
    if (DEmptyRect(&r) || shades.light == kNoColor) return;
    const bool atRight = direction == kLeftShape || direction == kUpShape,
               atBottom = direction == kLeftShape || direction == kRightShape;
    const int32_t width = RectWidth(&r), height = RectHeight(&r);
    const auto at = [&](double x, double y) {  // from the outer corner inwards
        return Point{int16_t(std::lround(atBottom ? r.bottom - y : r.top + y)),
                     int16_t(std::lround(atRight ? r.right - x : r.left + x))};
    };
    const auto colorAt = [&](double part, bool outerDark) {
        const uint32_t outer = outerDark ? shades.dark : shades.mid, inner = outerDark ? shades.mid : shades.dark;
        return part < 0.5 ? MixShades(outer, shades.light, 2 * part) : MixShades(shades.light, inner, 2 * part - 1);
    };
    const int32_t span = std::max(width, height), step = BandWidth(span, fineness);
    constexpr int kArcPoints = 8;  // of an eighth of the circle, less one
    constexpr double kArcStep = 3.14159265358979 / 4 / kArcPoints;
    for (int32_t done = 0; done < span; done += step) {
        const double part = double(done) / span, x = part * width, y = part * height;
        const double radiusX = (width - x) / 2, radiusY = (height - y) / 2;
        for (const bool uprightLeg : {true, false}) {
            Point points[kArcPoints + 5];
            int count = 0;
            points[count++] = at(width, height);
            points[count++] = uprightLeg ? at(width, height + upright) : at(width + level, height);
            points[count++] = uprightLeg ? at(x, height + upright) : at(width + level, y);
            for (int i = 0; i <= kArcPoints; i++) {
                const double near = 1 - std::cos(i * kArcStep), far = 1 - std::sin(i * kArcStep);
                points[count++] =
                    uprightLeg ? at(x + radiusX * near, y + radiusY * far) : at(x + radiusX * far, y + radiusY * near);
            }
            points[count] = points[0];
            DSelectNormPen(colorAt(part, uprightLeg ? atRight : atBottom), 0xFFFFFF);
            DPaintPoly(points, count, 1);
        }
    }
}

void DrawShadedBox(const Rect* r, uint32_t fill, uint32_t direction) {
    if (DEmptyRect(r) || fill == kNoColor || DIsBW()) return;
    const PenScope pen;
    const Shades shades(fill);
    const auto middle = int16_t(r->top + RectHeight(r) / 4);
    const auto paint = [&](const Rect& band, uint32_t first, uint32_t last) {
        TwoHalfGradient(band, first, shades.mid, last, direction,
                        FinenessFor(std::min(RectWidth(&band), RectHeight(&band)) / 2));
    };
    paint({r->top, r->left, middle, r->right}, shades.light, shades.dark);
    paint({middle, r->left, r->bottom, r->right}, shades.dark, shades.light);
}
