/*
 * Paints gradients as runs of plain bands, sectors and layered corners, for boxes, pipes, fans and
 * bends. A Shades object turns one fill colour into light, mid and dark, and the painters blend
 * between these. Fineness is a power of two: BandWidth shifts the span by it to get the width of a
 * step. Straight gradients all pass through GradientBands, which takes its bands from a small
 * cache and paints them plainly or, on displays of up to 8 bits, with dither patterns. Except for
 * DrawShadedBox, the painters hold no PenScope and leave the pen changed.
 */
#include "glyphs/Shading.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "QXManager/Pens.h"

namespace {

struct HLS {
    // The colour must be resolved first, since rgb2hls works on plain channel values.
    explicit HLS(uint32_t color) {
        DResolveColor(&color);
        rgb2hls(color, &h, &l, &s);
    }
    uint32_t Color() const { return hls2rgb(nullptr, h, l, s); }
    float h, l, s;
};

}  // namespace

// Mixes in hue, lightness and saturation, so that a blend of two strong colours does not turn grey
// halfway. If either colour is kNoColor, so is the result.
uint32_t MixShades(uint32_t a, uint32_t b, double t) {
    if (a == kNoColor || b == kNoColor) return kNoColor;
    const auto part = float(t);
    HLS mixed(a);
    const HLS to(b);
    // A grey has no hue of its own and takes that of the other colour; otherwise the blend would
    // pass through an unrelated tint. If only b is grey, a keeps its hue.
    if (mixed.s == 0) mixed.h = to.h;
    if (mixed.s != 0 && to.s != 0) {  // goes the shorter way round the colour circle
        float turn = to.h - mixed.h;
        if (turn > 180) turn -= 360;
        if (turn < -180) turn += 360;
        // From 350 to 10 the turn is -340, corrected to 20, so halfway lies 0 and not 180. Adding
        // 360 keeps the value positive, as fmod would keep a minus sign.
        mixed.h = std::fmod(mixed.h + turn * part + 360, 360.0f);
    }
    mixed.l += (to.l - mixed.l) * part;
    mixed.s += (to.s - mixed.s) * part;
    return mixed.Color();
}

Shades::Shades(uint32_t fill) {
    DGetHilites(fill, &light, &dark, 0.5, 0.5);
    // The middle shade comes from the two outer ones, not from fill itself.
    mid = MixShades(light, dark, 0.5);
}

// Counts the bits of span: 100 gives 7, and 0 or less gives 0. Shifting span by this many bits
// leaves 0, which BandWidth raises to 1, so the result asks for bands one pixel wide.
int32_t FinenessFor(int32_t span) {
    int32_t bits = 0;
    for (; span > 0; span >>= 1) bits++;
    return bits;
}

uint32_t ShadeBetween(uint32_t from, uint32_t to, double t) {
    DBlendColor(from, to, &from, t);
    return from;
}
// A span of 100 at fineness 4 gives bands of 6. The minimum of 1 keeps the loops that step by this
// moving, and the clamp allows callers to pass fineness - 1 even for 0.
static int32_t BandWidth(int32_t span, int32_t fineness) {
    return std::max(1, span >> std::clamp(fineness, 0, 15));
}

namespace {

// The bands of a gradient; neighbouring bands with the same colour are joined. They are kept, since panels draw the
// same gradients again and again.
struct Gradient {
    struct Band {
        int32_t end;
        uint32_t color;
    };
    uint32_t from, to;
    // A span of 0 marks an unused entry, as GradientBands turns away empty rects before it looks
    // up a gradient.
    int32_t span = 0, step;
    std::vector<Band> bands;

    void Make() {
        bands.clear();
        // Each step has the colour of its beginning, so to itself is not reached. A span of 10 in
        // steps of 4 uses 0, 0.4 and 0.8, and the bands end at 4, 8 and 10.
        for (int32_t at = 0; at < span; at += step) {
            const uint32_t color = ShadeBetween(from, to, double(at) / span);
            if (bands.empty() || bands.back().color != color) bands.push_back({0, color});
            // Also runs for a step of the same colour, which makes the last band longer instead of
            // adding one.
            bands.back().end = std::min(at + step, span);
        }
    }
};
const Gradient& FindGradient(uint32_t from, uint32_t to, int32_t span, int32_t step) {
    static Gradient recent[64];
    // The top 6 bits of the 32-bit product give a slot from 0 to 63. Another gradient in the same
    // slot replaces the old one, so the returned reference must be used up before the next lookup.
    // The step is not hashed, only compared.
    Gradient& gradient = recent[(from + 31 * (to + 31 * uint32_t(span))) * 0x9E3779B1 >> 26];
    if (gradient.span != span || gradient.from != from || gradient.to != to || gradient.step != step) {
        gradient.from = from;
        gradient.to = to;
        gradient.span = span;
        gradient.step = step;
        gradient.Make();
    }
    return gradient;
}

// Displays with a palette have only a few of the colours. Bands that become the same colour are drawn half plain, and
// half with a pattern that leads to the next colour.

// Chooses one of three patterns, by the ratio of the distances between the colours of both pairs.
class DitherPen {
public:
    DitherPen(uint32_t a, uint32_t b, uint32_t c, uint32_t d) {
        static constexpr uint8_t kRows[][2] = {{0x88, 0x22}, {0xAA, 0x55}, {0x77, 0xDD}};
        // The 1.0 avoids a division by zero when both pairs match exactly. Distances of 10 and 30
        // give 0.33 and so the second pattern.
        const double first = std::abs(double(a) - b), second = std::abs(double(c) - d),
                     ratio = std::min(first, second) / std::max({first, second, 1.0});
        const auto& rows = kRows[ratio <= 0.25 ? 0 : ratio <= 0.5 ? 1 : 2];
        PenState state = {};
        state.fore = first <= second ? a : c;
        state.back = first <= second ? c : a;
        for (int i = 0; i < 8; i++) state.pattern[i] = rows[i & 1];
        m_pen = DNewPen(gGrayPen, kPenFore | kPenBack | kPenPattern, &state);
        DSelectPen(m_pen, 0, 0xFFFFFF);
    }
    ~DitherPen() {
        // Another pen must be selected before this one is destroyed. Copying is ruled out below,
        // since two owners would destroy the same pen twice.
        DSelectNormPen(0, 0xFFFFFF);
        DDestroyPen(m_pen);
    }
    DitherPen(const DitherPen&) = delete;
    DitherPen& operator=(const DitherPen&) = delete;

private:
    int32_t m_pen;
};
// The plain half lies where the gradient begins, at the bottom or left, and the pattern leads on
// from there. In a band one pixel wide one of the halves is empty, hence the tests.
void TwoTonePaint(const Rect& r, uint32_t a, uint32_t b, uint32_t c, uint32_t d, bool upright) {
    Rect plain = r, mixed = r;
    if (upright)
        plain.top = mixed.bottom = int16_t((r.top + r.bottom) >> 1);
    else
        plain.right = mixed.left = int16_t((r.left + r.right) >> 1);
    DSelectNormPen(c, 0xFFFFFF);
    if (!DEmptyRect(&plain)) DPaintRect(&plain);
    const DitherPen pen(a, b, c, d);
    if (!DEmptyRect(&mixed)) DPaintRect(&mixed);
}

Rect Band(const Rect& r, bool upright, int32_t from, int32_t to) {  // vertical gradients begin at the bottom
    return upright ? Rect{int16_t(r.bottom - to), r.left, int16_t(r.bottom - from), r.right}
                   : Rect{r.top, int16_t(r.left + from), r.bottom, int16_t(r.left + to)};
}
// Collects bands for as long as they have the same table colour. A run can be painted only when
// the next colour is known, so painting lags behind the loop by one run; first keeps the true
// colour the run began with.
void PaletteBands(const Rect& r, bool upright, const Gradient& gradient) {
    const auto inTable = [](uint32_t color) {
        DColorToIndex(color, DGetDepth(), &color);
        return color;
    };
    uint32_t first = gradient.from, run = inTable(first);
    int32_t start = 0, at = 0;
    for (const auto& [end, color] : gradient.bands) {
        const uint32_t own = inTable(color);
        if (own != run) {
            TwoTonePaint(Band(r, upright, start, at), own, color, run, first, upright);
            start = at;
            run = own;
            first = color;
        }
        at = end;
    }
    // No colour follows the last run, so its own serves for both pen colours and the pattern does
    // not show.
    TwoTonePaint(Band(r, upright, start, at), run, gradient.to, run, first, upright);
}

}  // namespace

void GradientBands(const Rect& r, uint32_t from, uint32_t to, uint32_t orientation, int32_t fineness) {
    const bool upright = orientation == kUprightShape;
    // Other orientations paint nothing. The test for empty rects also guarantees a span above 0
    // for the division in Gradient::Make.
    if ((!upright && orientation != kLevelShape) || DEmptyRect(&r) || from == kNoColor || to == kNoColor) return;
    const int32_t span = upright ? RectHeight(&r) : RectWidth(&r);
    const Gradient& gradient = FindGradient(from, to, span, BandWidth(span, fineness));
    if (const int32_t depth = DGetDepth(); depth > 0 && depth <= 8) return PaletteBands(r, upright, gradient);
    int32_t at = 0;
    for (const auto& [end, color] : gradient.bands) {
        const Rect band = Band(r, upright, at, end);
        DSelectNormPen(color, 0xFFFFFF);
        DPaintRect(&band);
        at = end;
    }
}

// The gradients run across the orientation: left to right for upright ones, bottom to top for the
// others. That is why from is the lower half there.
void TwoHalfGradient(const Rect& r, uint32_t first, uint32_t middle, uint32_t last, uint32_t orientation,
                     int32_t fineness) {
    Rect from = r, to = r;
    if (orientation == kUprightShape) {
        from.right = to.left = int16_t((r.left + r.right) >> 1);
    } else {
        from.top = to.bottom = int16_t((r.top + r.bottom) >> 1);
    }
    const uint32_t across = orientation == kUprightShape ? kLevelShape : kUprightShape;
    // Half the span with one less fineness keeps the band width: 100 >> 4 and 50 >> 3 are both 6.
    GradientBands(from, first, middle, across, fineness - 1);
    GradientBands(to, middle, last, across, fineness - 1);
}
// Puts the dark side at the right of upright pipes and at the bottom of level ones, with the light
// in the middle.
void ShadePipe(const Rect& r, uint32_t orientation, const Shades& shades, int32_t fineness) {
    const bool upright = orientation == kUprightShape;
    TwoHalfGradient(r, upright ? shades.mid : shades.dark, shades.light, upright ? shades.dark : shades.mid,
                    orientation, fineness);
}

void FanShade(const Point corners[3], uint32_t direction, uint32_t first, uint32_t middle, uint32_t last,
              int32_t fineness) {
    const bool level = direction == kLeftShape || direction == kRightShape;  // the base is then vertical
    if ((!level && direction != kUpShape && direction != kDownShape) || first == kNoColor) return;
    // The place of the apex depends on the direction: the last corner for left and right, the
    // second for up and the first for down. The other two form the base.
    const Point apex = corners[level ? 2 : direction == kUpShape ? 1 : 0];
    const Point a = corners[direction == kUpShape || direction == kRightShape ? 0 : 1],
                b = corners[!level                     ? 2
                            : direction == kRightShape ? 1
                                                       : 0];
    // The base includes its last pixels, which polygons leave out.
    const int32_t low = level ? std::min(a.v, b.v) : std::min(a.h, b.h),
                  high = (level ? std::max(a.v, b.v) : std::max(a.h, b.h)) + 1;
    const int32_t base = (level ? a.h : a.v) + (direction == kLeftShape || direction == kUpShape);
    const int32_t span = high - low, step = BandWidth(span, fineness);
    const auto baseAt = [&](int32_t at) {
        // The last step may reach beyond the base and is cut off here. Vertical bases are walked
        // from the bottom up, like vertical gradients.
        at = std::min(at, span);
        return level ? Point{int16_t(high - at), int16_t(base)} : Point{int16_t(base), int16_t(low + at)};
    };
    for (int32_t at = 0; at < span; at += step) {
        const double part = (at + step / 2.0) / span;
        DSelectNormPen(part < 0.5 ? ShadeBetween(first, middle, 2 * part) : ShadeBetween(middle, last, 2 * part - 1),
                       0xFFFFFF);
        // The apex is repeated to close the outline; the count of 3 leaves out this last point.
        const Point fan[] = {apex, baseAt(at), baseAt(at + step), apex};
        DPaintPoly(fan, 3, 0);
    }
}

// Paints each layer over its whole inner area, and the next layer over that, so that there are no gaps. Where the dark
// side is outside on one leg and inside on the other, sectors lead from one to the other.
void SweepShade(const Rect& r, int32_t level, int32_t upright, uint32_t direction, const Shades& shades,
                int32_t fineness) {
    if (DEmptyRect(&r) || shades.light == kNoColor) return;
    // The direction tells which corner of r is the outer one: left means bottom right, up top
    // right, right bottom left, and down top left.
    const bool atRight = direction == kLeftShape || direction == kUpShape,
               atBottom = direction == kLeftShape || direction == kRightShape;
    const int32_t width = RectWidth(&r), height = RectHeight(&r);
    const auto at = [&](double x, double y) {  // x and y: distances from the outer corner
        return Point{int16_t(std::lround(atBottom ? r.bottom - y : r.top + y)),
                     int16_t(std::lround(atRight ? r.right - x : r.left + x))};
    };
    // Light lies halfway in. For left and down both legs get the same colours; for up and right
    // their dark sides are opposite.
    const auto colorAt = [&](double part, bool outerDark) {
        const uint32_t outer = outerDark ? shades.dark : shades.mid, inner = outerDark ? shades.mid : shades.dark;
        return part < 0.5 ? ShadeBetween(outer, shades.light, 2 * part)
                          : ShadeBetween(shades.light, inner, 2 * part - 1);
    };
    const Point inner = at(width, height);
    const int32_t span = std::max(width, height), step = BandWidth(span, fineness);
    for (int32_t done = 0; done < span; done += step) {
        const double part = double(done) / span, x = part * width, y = part * height;
        const double radiusX = (width - x) / 2, radiusY = (height - y) / 2;
        const uint32_t uprightColor = colorAt(part, atRight), levelColor = colorAt(part, atBottom);
        const auto paint = [&](uint32_t color, Point a, Point b, Point c) {
            const Point corners[] = {inner, a, b, c, inner};
            DSelectNormPen(color, 0xFFFFFF);
            DPaintPoly(corners, 4, 0);
        };
        // The legs reach beyond r by upright and level pixels, so the bend joins straight parts
        // without a seam.
        if (upright) paint(uprightColor, at(width, height + upright), at(x, height + upright), at(x, height));
        if (level) paint(levelColor, at(width + level, height), at(width + level, y), at(width, y));

        // The outline around the corner; one of the steps ends exactly where the arc ends.
        constexpr int kSide = 4, kArc = 12, kSteps = kSide + kArc + kSide;
        Point outline[kSteps + 3];
        // With a 20 by 20 corner the first layer goes from (0, 20) straight to (0, 10), along the
        // arc to (10, 0) and straight to (20, 0), measured from the outer corner. The ends meet
        // the two legs.
        for (int i = 0; i <= kSteps; i++) {
            const double angle = std::clamp(double(i - kSide) / kArc, 0.0, 1.0) * 3.14159265358979 / 2;
            const double beforeArc = std::max(0.0, 1 - double(i) / kSide),
                         afterArc = std::max(0.0, double(i - kSide - kArc) / kSide);
            outline[i] =
                at(x + radiusX * (1 - std::cos(angle) + afterArc), y + radiusY * (1 - std::sin(angle) + beforeArc));
        }
        if (uprightColor == levelColor) {
            outline[kSteps + 1] = inner;
            outline[kSteps + 2] = outline[0];
            DSelectNormPen(uprightColor, 0xFFFFFF);
            DPaintPoly(outline, kSteps + 2, 1);
            continue;
        }
        // Ten sectors of two steps each take the blend at their middle, 0.05 to 0.95. kSteps must
        // stay even, or i + 2 would pass the last outline point.
        for (int i = 0; i < kSteps; i += 2)
            paint(ShadeBetween(uprightColor, levelColor, (i + 1.0) / kSteps), outline[i], outline[i + 1],
                  outline[i + 2]);
    }
}

void DrawShadedBox(const Rect* r, uint32_t fill, uint32_t direction) {
    if (DEmptyRect(r) || fill == kNoColor || DIsBW()) return;
    const PenScope pen;
    const Shades shades(fill);
    // The upper quarter runs from light to dark and the rest from dark to light, so the shading
    // flips at this row.
    const auto middle = int16_t(r->top + RectHeight(r) / 4);
    const auto paint = [&](const Rect& band, uint32_t first, uint32_t last) {
        TwoHalfGradient(band, first, shades.mid, last, direction, FinenessFor(RectWidth(r) / 2));
    };
    paint({r->top, r->left, middle, r->right}, shades.light, shades.dark);
    paint({middle, r->left, r->bottom, r->right}, shades.dark, shades.light);
}
