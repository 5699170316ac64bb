/*
 * Tests points against ovals, convex polygons and rings, tests a rectangle against an oval, and
 * prepares a smaller rectangle or a shading pen for drawing. The ring test takes the answer for
 * the outer shape and subtracts that for the inset one, with the same oval or rectangle test for
 * both. The tests change nothing, while the shade pen stays selected for the drawing that follows.
 */
#include "glyphs/GlyphSupport.h"

#include <algorithm>

bool PtInOval(PackedPoint packed, const Rect* r) {
    if (!DPtInRect(packed, r)) return false;
    const Point p = UnpackPoint(packed);
    // Radii of at least 1 keep a very thin rectangle from causing a division by zero.
    const double a = std::max(RectWidth(r) / 2, 1), b = std::max(RectHeight(r) / 2, 1);
    const double dh = p.h - ((r->left + r->right) >> 1), dv = p.v - ((r->top + r->bottom) >> 1);
    return dh * dh / (a * a) + dv * dv / (b * b) <= 1;
}

bool RectMeetsOval(const Rect* r, const Rect* oval) {
    if (DEmptyRect(r) || DEmptyRect(oval)) return false;
    // Uses doubled coordinates, in which the centre is a whole number.
    const int32_t h = oval->left + oval->right, v = oval->top + oval->bottom;
    const int32_t left = 2 * r->left, top = 2 * r->top, right = 2 * r->right, bottom = 2 * r->bottom;
    if (left <= h && h <= right) return bottom > 2 * oval->top && top < 2 * oval->bottom;
    if (top <= v && v <= bottom) return left < 2 * oval->right && right > 2 * oval->left;
    // What remains is the corner nearest the centre. Doubled distances go with the full width and
    // height, which are the doubled radii.
    const double dh = h - (left > h ? left : right), dv = v - (top > v ? top : bottom);
    const double width = RectWidth(oval), height = RectHeight(oval);
    return dh * dh / (width * width) + dv * dv / (height * height) <= 1;
}

bool PtInConvexPoly(PackedPoint packed, int32_t count, const Point* corners) {
    if (count < 2) return true;
    const Point p = UnpackPoint(packed);
    int side = 0;
    for (int32_t i = 0; i < count; i++) {
        const Point a = corners[i ? i - 1 : count - 1], b = corners[i];
        const int64_t cross = int64_t{b.h - a.h} * (p.v - a.v) - int64_t{b.v - a.v} * (p.h - a.h);
        // A zero turn, on the line of an edge, settles no side, so points on the outline count,
        // and the corners may run either way round.
        const int turn = (cross > 0) - (cross < 0);
        if (turn && side && turn != side) return false;
        if (!side) side = turn;
    }
    return true;
}

void PiccShrinkRect(Rect* r, int32_t dh, int32_t dv) {
    r->right = int16_t(std::max(r->right - dh, r->left + 1));
    r->bottom = int16_t(std::max(r->bottom - dv, r->top + 1));
}

bool PiccRingHit(PackedPoint p, const Rect* r, int32_t width, bool oval) {
    Rect inner = *r;
    InsetByBevel(&inner, width);
    return oval ? PtInOval(p, r) && !PtInOval(p, &inner) : DPtInRect(p, r) && !DPtInRect(p, &inner);
}

void PiccSelectShadePen(uint32_t color, bool lighter) {
    uint32_t light, dark;
    DCalcHiliteColor(color, &light, &dark);
    DSelectNormPen(lighter ? light : dark, lighter ? 0xFFFFFF : 0);
}
