/*
 * Converts between angles and pixels around the centre of a circular scale, and keeps its ring of
 * colours in step with the arc. The ring's radii aren't stored: they are measured from two points
 * in the image of the ramp part. A change of the arc therefore has an order: ColorRingOf reads the
 * radii while the old centre is valid, then the arc changes, and PlaceColorRing writes the points
 * for the new one.
 */
#include "graphs/ScaleArcs.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "QXManager/Images.h"
#include "graphs/Scale.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/FindPart.h"
#include "mgcore/DebugStream.h"

constexpr double kPi = std::numbers::pi;

// Since v grows downwards, the sine is negated: radius 10 at a quarter turn gives h 0 and v -10,
// straight up.
void PolarOffset(int32_t* h, int32_t* v, double radius, double angle) {
    *h = static_cast<int32_t>(std::lround(radius * std::cos(angle)));
    *v = static_cast<int32_t>(std::lround(-radius * std::sin(angle)));
}
// y is derived from x, so the point stays on the circle. Rounding could make the difference of
// squares slightly negative, hence the limit of 0; the sine supplies just the sign.
void PolarToCartesian(double* x, double* y, double radius, double angle) {
    *x = radius * std::cos(angle);
    *y = std::copysign(std::sqrt(std::max(radius * radius - *x * *x, 0.0)), -std::sin(angle));
}
void PointAngleAndDistance(Point a, Point b, double* angle, double* distance) {
    const double right = a.h - b.h, down = a.v - b.v;
    *distance = std::hypot(right, down);
    *angle = std::atan2(-down, right);
    // std::atan2 answers from -pi to pi. For a point straight below it gives -pi/2, which becomes
    // 3pi/2.
    if (*angle < 0) *angle += 2 * kPi;
}
// On the axes, straight above counts as 1, left as 2, and below or right as 4. Equal points give 4
// too.
int32_t PointQuadrant(Point a, Point b) {
    if (a.h < b.h) return a.v > b.v ? 3 : 2;
    return a.v < b.v ? 1 : 4;
}

Rect ArcBounds(const ScaleMap& map, double inner, double outer) {
    const double from = map.arcStart - map.arcSpan, to = map.arcStart;
    int32_t left = INT16_MAX, top = INT16_MAX, right = INT16_MIN, bottom = INT16_MIN;
    const auto add = [&](double radius, double angle) {
        int32_t h, v;
        PolarOffset(&h, &v, radius, angle);
        left = std::min(left, h);
        right = std::max(right, h);
        top = std::min(top, v);
        bottom = std::max(bottom, v);
    };
    for (const double angle : {from, to}) {
        add(inner, angle);
        add(outer, angle);
    }
    // Adds the top, bottom, left and right of the circle, if the arc goes through them.
    constexpr double kQuarter = kPi / 2;
    // For an arc from -pi/4 to 5pi/4 this starts at quarter 0 and adds right, top and left; the
    // bottom, at 3pi/2, is past the end. The outer radius is enough, as it reaches farthest.
    double quarter = std::ceil(from / kQuarter);
    for (int32_t i = 0; i < 4 && quarter * kQuarter <= to; i++) add(outer, quarter++ * kQuarter);
    const auto place = [](int32_t centre, int32_t offset) {
        return static_cast<int16_t>(std::clamp(centre + offset, INT16_MIN, INT16_MAX));
    };
    // Right and bottom lie just outside a rectangle, hence the added 1.
    return {place(map.arcCentre.v, top), place(map.arcCentre.h, left), place(map.arcCentre.v, bottom + 1),
            place(map.arcCentre.h, right + 1)};
}

// On failure ring is left untouched, so ColorRingOf returns its zeros.
static bool RingOfRamp(const Scale* scale, const Part* ramp, Point ends[2], ColorRing* ring) {
    const int32_t image = ObjIsKindOf(ramp, kCosmeticClass) ? static_cast<const Cosmetic*>(ramp)->image : 0;
    if (!image || IProcImagePoints(image, ends, nullptr)) {
        DbgMsg(kDWarn) << "Obtained invalid image type from image table";
        return false;
    }
    const auto radius = [&](Point p) {
        return std::floor(std::hypot(p.v - scale->map.arcCentre.v, p.h - scale->map.arcCentre.h) + 0.5);
    };
    *ring = {radius(ends[0]), radius(ends[1])};
    return true;
}

Rect ArcRampBounds(const Scale* scale, const Part* ramp) {
    Point ends[2];
    ColorRing ring;
    return RingOfRamp(scale, ramp, ends, &ring) ? ArcBounds(scale->map, ring.inner, ring.outer) : ramp->bounds;
}

ColorRing ColorRingOf(const Scale* scale) {
    Point ends[2];
    ColorRing ring = {};
    if (const Part* const ramp = FindPart(scale, kColorRampPart)) RingOfRamp(scale, ramp, ends, &ring);
    return ring;
}
void PlaceColorRing(const Scale* scale, const ColorRing& ring) {
    Part* const ramp = FindPart(scale, kColorRampPart);
    // A ring other than zero also proves that the part is a Cosmetic with an image, which the cast
    // below needs.
    if (!ramp || ColorRingOf(scale) == ColorRing{}) return;  // without an image of a ring
    // Both points go on the ray through the middle of the arc. With arcStart 5pi/4 and arcSpan
    // 3pi/2 that is pi/2, straight above the centre.
    const double middle = scale->map.arcStart - scale->map.arcSpan / 2;
    const auto pointAt = [&](double radius) {
        int32_t h, v;
        PolarOffset(&h, &v, radius, middle);
        return PackPoint({int16_t(scale->map.arcCentre.v + v), int16_t(scale->map.arcCentre.h + h)});
    };
    IProcImageSetWords(static_cast<Cosmetic*>(ramp)->image, pointAt(ring.inner), pointAt(ring.outer), &ramp->bounds);
}
