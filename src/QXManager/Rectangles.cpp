/*
 * Does the integer geometry of points and rectangles, in 16-bit and 32-bit coordinates. The hit
 * test counts left and top as inside, right and bottom as outside, and a rectangle whose edges
 * meet or cross is empty. Sums that may leave 16 bits go through either Wrap or Pinned, and the
 * two aren't interchangeable. Most functions write their result through a pointer, often over
 * their input, so sizes and centres are read before the rectangle is overwritten. Rotations are
 * quarter turns built on Turned and the centroid.
 */
#include "QXManager/Rectangles.h"

#include <algorithm>
#include <cmath>

namespace {

// Keeps the low 16 bits, so 40000 becomes -25536.
int16_t Wrap(int64_t value) {
    return static_cast<int16_t>(value);
}

// Scales a value in proportion. If the source has no size, the value stays as it is.
int64_t Mapped(int64_t value, int32_t from, int32_t fromSize, int32_t to, int32_t toSize, int32_t most) {
    if (!fromSize) return value;
    // Multiplies before dividing to lose less, in 64 bits so that the product fits. Mapping 15
    // from a range at 10 of size 20 to one at 100 of size 50 gives 100 + 250 / 20 = 112.
    return std::clamp<int64_t>(to + (value - from) * toSize / fromSize, -most, most);
}

int32_t Cell(int32_t value, int32_t first, int32_t end) {
    const int32_t size = end - first;
    if (!size) return 0;
    // Rounds down on both sides of first. With cells of 10 starting at 0, the values -1 and -10
    // are in cell -1 and -11 is in cell -2; plain division would put -1 into cell 0.
    return value >= first ? (value - first) / size : -((end - 1 - value) / size);
}

// Answers 1 only if the common part has an area; rectangles that merely touch give 0. A null out
// is allowed when just the answer matters.
template <class R>
int32_t Intersect(const R* a, const R* b, R* out) {
    R local;
    if (!out) out = &local;
    // Copies, because out may be one of the two sources.
    const R first = *a, second = *b;
    *out = {std::max(first.top, second.top), std::max(first.left, second.left), std::min(first.bottom, second.bottom),
            std::min(first.right, second.right)};
    if (out->left < out->right && out->top < out->bottom) return 1;
    // Without overlap the edges may have crossed. A left of 20 and a right of 10 become 20 and 20,
    // so no size is negative.
    out->right = std::max(out->left, out->right);
    out->bottom = std::max(out->top, out->bottom);
    return 0;
}

// A quarter turn about the origin. As v grows downwards, a nonzero direction turns clockwise: (v
// 0, h 1) goes to (v 1, h 0). Zero turns the other way, to (v -1, h 0).
template <class P>
P Turned(const P& p, int32_t direction) {
    using T = decltype(p.v);
    return direction ? P{static_cast<std::remove_const_t<T>>(p.h), static_cast<std::remove_const_t<T>>(-p.v)}
                     : P{static_cast<std::remove_const_t<T>>(-p.h), static_cast<std::remove_const_t<T>>(p.v)};
}

}  // namespace

void DAddPt(PackedPoint delta, Point* p) {
    const Point d = UnpackPoint(delta);
    *p = {Wrap(p->v + d.v), Wrap(p->h + d.h)};
}
void DSubPt(PackedPoint delta, Point* p) {
    const Point d = UnpackPoint(delta);
    *p = {Wrap(p->v - d.v), Wrap(p->h - d.h)};
}
void DDeltaPt(PackedPoint a, PackedPoint b, Point* out) {
    *out = UnpackPoint(b);
    // The result is b minus a, not a minus b.
    DSubPt(a, out);
}
void DScalePt(Point* p, const double* fv, const double* fh) {
    const auto scaled = [](int16_t value, double factor) {
        // The clamp keeps llround within its range; a result beyond 16 bits still wraps. Halves
        // round away from zero, so 5 * 0.5 gives 3.
        return Wrap(std::llround(std::clamp(value * factor, -2e9, 2e9)));
    };
    *p = {scaled(p->v, *fv), scaled(p->h, *fh)};
}
double DPtDistance(PackedPoint a, PackedPoint b) {
    const Point from = UnpackPoint(a), to = UnpackPoint(b);
    return std::hypot(to.h - from.h, to.v - from.v);
}
int32_t DPtInRect(PackedPoint packed, const Rect* r) {
    const Point p = UnpackPoint(packed);
    return r->left <= p.h && p.h < r->right && r->top <= p.v && p.v < r->bottom;
}
void DPinRect(PackedPoint packed, const Rect* r, Point* out) {
    const Point p = UnpackPoint(packed);
    const auto pin = [](int16_t value, int16_t first, int16_t end) {
        // The end itself is outside, so the last allowed value is one less.
        return value < first ? first : value < end ? value : Wrap(end - 1);
    };
    *out = {pin(p.v, r->top, r->bottom), pin(p.h, r->left, r->right)};
}
// Takes the given rectangle as cell 0, 0 of an endless grid and answers the row and column of the
// point, negative above or to the left.
void DPtToCell(PackedPoint packed, const Rect* cell, Point* out) {
    const Point p = UnpackPoint(packed);
    *out = {Wrap(Cell(p.v, cell->top, cell->bottom)), Wrap(Cell(p.h, cell->left, cell->right))};
}

PackedPoint DRectExitPt(PackedPoint a, PackedPoint b, const Rect* r) {
    // There is an exit only on the way from inside to outside; otherwise the answer is a.
    if (!DPtInRect(a, r) || DPtInRect(b, r)) return a;
    const Point from = UnpackPoint(a), to = UnpackPoint(b);
    // Only the two edges that lie in the direction of b can be crossed.
    const int16_t edgeV = from.v < to.v ? r->bottom : r->top, edgeH = from.h < to.h ? r->right : r->left;
    // This case and the next keep both differences nonzero, so the slope below is neither infinite
    // nor zero when it is divided by.
    if (from.h == to.h) return PackPoint({edgeV, from.h});
    if (from.v == to.v) return PackPoint({from.v, edgeH});
    const float slope = static_cast<float>(to.v - from.v) / static_cast<float>(to.h - from.h);
    const PackedPoint onHorizontal = PackPoint({edgeV, Wrap(static_cast<int64_t>(from.h + (edgeV - from.v) / slope))});
    const PackedPoint onVertical =
        PackPoint({Wrap(static_cast<int64_t>(from.v + slope * static_cast<float>(edgeH - from.h))), edgeH});
    // The nearer crossing is where the line leaves. From (v 5, h 5) to (v 10, h 25) in a square
    // from 0 to 10 the slope is 0.25, the crossings are (10, 25) and (6, 10), and the second wins.
    // A point on the right or bottom edge is itself outside for DPtInRect.
    return DPtDistance(a, onVertical) > DPtDistance(a, onHorizontal) ? onHorizontal : onVertical;
}

void DRotatePt(Point* p, const Point* centre, int32_t direction) {
    // Turned works about the origin, so the centre is moved there and back again.
    DSubPt(PackPoint(*centre), p);
    *p = Turned(*p, direction);
    DAddPt(PackPoint(*centre), p);
}
void DRotatePt32(Point32* p, const Point* centre, int32_t direction) {
    const Point32 turned = Turned(Point32{p->v - centre->v, p->h - centre->h}, direction);
    *p = {turned.v + centre->v, turned.h + centre->h};
}
void Point32ToPoint(const Point32* source, Point* destination) {
    *destination = {Pinned(source->v), Pinned(source->h)};
}
void PointToPoint32(const Point* source, Point32* destination) {
    *destination = {source->v, source->h};
}

void DSetRect(Rect* r, int32_t left, int32_t top, int32_t right, int32_t bottom) {
    *r = {Wrap(top), Wrap(left), Wrap(bottom), Wrap(right)};
}
void DSetRect32(Rect32* r, int32_t left, int32_t top, int32_t right, int32_t bottom) {
    *r = {top, left, bottom, right};
}
void DSetRectCtr(Rect* r, int32_t h, int32_t v, int32_t width, int32_t height) {
    // With an odd size the extra unit goes to the right or bottom: width 5 about 10 spans 8 to 13.
    const int32_t left = h - (width >> 1), top = v - (height >> 1);
    DSetRect(r, left, top, left + width, top + height);
}
int32_t RectHeight(const Rect* r) {
    return r->bottom - r->top;
}
int32_t RectWidth(const Rect* r) {
    return r->right - r->left;
}
int32_t RectHeight32(const Rect32* r) {
    return r->bottom - r->top;
}
int32_t RectWidth32(const Rect32* r) {
    return r->right - r->left;
}
// The shift rounds down for negative sums too: edges -3 and 0 have their middle at -2, where a
// division would give -1.
void RectCentroid(const Rect* r, Point* out) {
    *out = {Wrap((r->top + r->bottom) >> 1), Wrap((r->left + r->right) >> 1)};
}
void RectCentroid32(const Rect32* r, Point32* out) {
    *out = {(r->top + r->bottom) >> 1, (r->left + r->right) >> 1};
}
// Takes two opposite corners in any order. The larger coordinates become right and bottom, which
// the hit test excludes.
void DPt2Rect(PackedPoint a, PackedPoint b, Rect* out) {
    const Point p = UnpackPoint(a), q = UnpackPoint(b);
    *out = {std::min(p.v, q.v), std::min(p.h, q.h), std::max(p.v, q.v), std::max(p.h, q.h)};
}
void Rect32ToRect(const Rect32* source, Rect* destination) {
    *destination = {Pinned(source->top), Pinned(source->left), Pinned(source->bottom), Pinned(source->right)};
}
void RectToRect32(const Rect* source, Rect32* destination) {
    *destination = {source->top, source->left, source->bottom, source->right};
}

int32_t DEmptyRect(const Rect* r) {
    return r->right <= r->left || r->bottom <= r->top;
}
int32_t DEmptyRect32(const Rect32* r) {
    return r->right <= r->left || r->bottom <= r->top;
}
int32_t DEqualRect(const Rect* a, const Rect* b) {
    return a->top == b->top && a->left == b->left && a->bottom == b->bottom && a->right == b->right;
}
int32_t DEqualRect32(const Rect32* a, const Rect32* b) {
    return a->top == b->top && a->left == b->left && a->bottom == b->bottom && a->right == b->right;
}
int32_t DRectInRect(const Rect* inner, const Rect* outer) {
    return inner->left >= outer->left && inner->right <= outer->right && inner->top >= outer->top &&
           inner->bottom <= outer->bottom;
}
// The left side is tried first, so equal rectangles share kTopLeft. If only the left edges differ,
// bottom goes before top and the answer is kBottomRight.
int32_t DSharedCorner(const Rect* a, const Rect* b) {
    if (!a || !b) return kNoCorner;
    const bool top = a->top == b->top, bottom = a->bottom == b->bottom;
    if (a->left == b->left) return top ? kTopLeft : bottom ? kBottomLeft : kNoCorner;
    if (a->right != b->right) return kNoCorner;
    return bottom ? kBottomRight : top ? kTopRight : kNoCorner;
}

void DOffsetRect(Rect* r, int32_t dh, int32_t dv) {
    // Widened so that adding any 32-bit offset can't overflow before Pinned sees the sum.
    const int64_t h = dh, v = dv;
    *r = {Pinned(r->top + v), Pinned(r->left + h), Pinned(r->bottom + v), Pinned(r->right + h)};
}
void DOffsetRect32(Rect32* r, int32_t dh, int32_t dv) {
    *r = {r->top + dv, r->left + dh, r->bottom + dv, r->right + dh};
}
// Positive values shrink, negative ones grow. Nothing stops the edges from crossing: a width of 4
// inset by 3 becomes -2.
void DInsetRect(Rect* r, int32_t dh, int32_t dv) {
    const int64_t h = dh, v = dv;
    *r = {Pinned(r->top + v), Pinned(r->left + h), Pinned(r->bottom - v), Pinned(r->right - h)};
}
void DAddRectEdges(const Rect* d, Rect* r) {
    *r = {Pinned(r->top + d->top), Pinned(r->left + d->left), Pinned(r->bottom + d->bottom),
          Pinned(r->right + d->right)};
}
void DSubRectEdges(const Rect* d, Rect* r) {
    *r = {Wrap(r->top - d->top), Wrap(r->left - d->left), Wrap(r->bottom - d->bottom), Wrap(r->right - d->right)};
}
// Doesn't scale in proportion: each edge moves by as much as the same edge differs between from
// and to. If right goes from 100 to 120, a right edge at 50 goes to 70.
void ScaleRect(const Rect* from, const Rect* to, Rect* r) {
    *r = {Pinned(r->top + to->top - from->top), Pinned(r->left + to->left - from->left),
          Pinned(r->bottom + to->bottom - from->bottom), Pinned(r->right + to->right - from->right)};
}
void PinRectInRect(const Rect* bounds, Rect* r) {
    const auto move = [](int32_t first, int32_t end, int32_t least, int32_t most) {
        // Moves without resizing. What is too large lines up with the first edge: 20 to 140 within
        // 0 to 100 could move by -40 or -20, and takes -20 to become 0 to 120.
        return first < least ? least - first : end > most ? std::max(most - end, least - first) : 0;
    };
    DOffsetRect(r, move(r->left, r->right, bounds->left, bounds->right),
                move(r->top, r->bottom, bounds->top, bounds->bottom));
}
// Moves the rectangle so that its middle is at the origin: edges 10 and 15 become -2 and 3.
void CenterRect(Rect* r) {
    const int32_t v = r->top + RectHeight(r) / 2, h = r->left + RectWidth(r) / 2;
    *r = {Wrap(r->top - v), Wrap(r->left - h), Wrap(r->bottom - v), Wrap(r->right - h)};
}

int32_t DSectRect(const Rect* a, const Rect* b, Rect* out) {
    return Intersect(a, b, out);
}
int32_t DSectRect32(const Rect32* a, const Rect32* b, Rect32* out) {
    return Intersect(a, b, out);
}
// An empty destination is replaced, whatever the source is, so a union can be collected from an
// empty rectangle. An empty source adds nothing, wherever it lies.
void DUnionRect(const Rect* source, Rect* destination) {
    if (DEmptyRect(destination)) {
        *destination = *source;
    } else if (!DEmptyRect(source)) {
        *destination = {std::min(source->top, destination->top), std::min(source->left, destination->left),
                        std::max(source->bottom, destination->bottom), std::max(source->right, destination->right)};
    }
}
// Stretches an edge only as far as the point. At right or bottom the point then lies on the
// excluded edge, so DPtInRect still doesn't count it as inside.
void DPtAndRect(PackedPoint packed, Rect* r) {
    const Point p = UnpackPoint(packed);
    if (p.h < r->left)
        r->left = p.h;
    else if (p.h > r->right)
        r->right = p.h;
    if (p.v < r->top)
        r->top = p.v;
    else if (p.v > r->bottom)
        r->bottom = p.v;
}

void DMapPt(Point* p, const Rect* from, const Rect* to) {
    // Clamped to this on both sides, so the casts to 16 bits lose nothing.
    constexpr int32_t kMost = INT16_MAX;
    if (!to) return;
    *p = {static_cast<int16_t>(Mapped(p->v, from->top, RectHeight(from), to->top, RectHeight(to), kMost)),
          static_cast<int16_t>(Mapped(p->h, from->left, RectWidth(from), to->left, RectWidth(to), kMost))};
}
void DMapPt32(Point32* p, const Rect* from, const Rect* to) {
    // A round limit that still fits into 32 bits.
    constexpr int32_t kMost = 2000000000;
    if (!to) return;
    *p = {static_cast<int32_t>(Mapped(p->v, from->top, RectHeight(from), to->top, RectHeight(to), kMost)),
          static_cast<int32_t>(Mapped(p->h, from->left, RectWidth(from), to->left, RectWidth(to), kMost))};
}
void DMapRect(Rect* r, const Rect* from, const Rect* to) {
    // Taken before mapping, to tell a side that was empty from one that collapses.
    const int32_t width = RectWidth(r), height = RectHeight(r);
    Point topLeft = {r->top, r->left}, bottomRight = {r->bottom, r->right};
    DMapPt(&topLeft, from, to);
    DMapPt(&bottomRight, from, to);
    const auto end = [](int32_t size, int16_t first, int16_t last) {
        // A side with some size never vanishes. Mapped from 0 to 100 onto 0 to 10, the edges 3 and
        // 5 both become 0, and the end is moved to 1. An empty side stays empty.
        return !size ? first : first == last ? Wrap(first + 1) : last;
    };
    *r = {topLeft.v, topLeft.h, end(height, topLeft.v, bottomRight.v), end(width, topLeft.h, bottomRight.h)};
}

void DScaleRectToFit(Rect* r, const Rect* size) {
    const int32_t width = RectWidth(size), height = RectHeight(size);
    if (!width || !height) return;
    // Whole multiples of the size that fit into the rectangle in both directions.
    const int32_t times = std::min(RectHeight(r) / height, RectWidth(r) / width);
    // Up to twice the room keeps the natural size; more room is filled to 80 percent of the
    // multiple. A size of 20 by 20 in 100 by 100 fits 5 times and becomes 80 by 80.
    const double factor = times >= 1 && times <= 2 ? 1.0 : 0.8 * times;
    Point centre;
    RectCentroid(r, &centre);
    DSetRectCtr(r, centre.h, centre.v, static_cast<int32_t>(width * factor), static_cast<int32_t>(height * factor));
}
void DFitRectAspect(const Rect* size, const Rect* bounds, Rect* out) {
    int32_t width = RectWidth(size), height = RectHeight(size);
    const int32_t tooWide = width - RectWidth(bounds), tooHigh = height - RectHeight(bounds);
    // A size that already fits is just centred, never enlarged.
    if (width > 0 && height > 0 && (tooWide > 0 || tooHigh > 0)) {
        const double ratio = static_cast<double>(height) / width;
        // The side with the larger excess takes the bound, and the other shrinks in proportion.
        // For 200 by 100 in 100 by 100, width loses 100 and height loses 100 * 0.5, leaving 100 by
        // 50.
        if (tooWide > tooHigh) {
            width = RectWidth(bounds);
            height -= static_cast<int32_t>(tooWide * ratio);
        } else {
            height = RectHeight(bounds);
            width -= static_cast<int32_t>(tooHigh / ratio);
        }
        // Keeps thin shapes from vanishing: 1000 by 3 in 100 by 100 would end with height 1, and
        // gets 2.
        width = std::max(width, 2);
        height = std::max(height, 2);
    }
    Point centre;
    RectCentroid(bounds, &centre);
    DSetRectCtr(out, centre.h, centre.v, width, height);
}

void DRotateRect(Rect* r) {
    Point centre;
    RectCentroid(r, &centre);
    // Height is passed as width and the reverse. Either direction of a quarter turn covers the
    // same area, so none is asked for.
    DSetRectCtr(r, centre.h, centre.v, RectHeight(r), RectWidth(r));
}
void DRotateRectAbout(Rect* r, const Point* centre, int32_t direction) {
    DOffsetRect(r, -centre->h, -centre->v);
    Point own;
    RectCentroid(r, &own);
    // Only the middle is turned; the rectangle is then rebuilt around it with its sides swapped.
    // About the origin with direction 1, left 10, top 0, right 20, bottom 4 has its middle at (v
    // 2, h 15), which goes to (v 15, h -2), giving left -4, top 10, right 0, bottom 20.
    const Point turned = Turned(own, direction);
    DSetRectCtr(r, 0, 0, RectHeight(r), RectWidth(r));
    DOffsetRect(r, turned.h, turned.v);
    DOffsetRect(r, centre->h, centre->v);
}
void DRotateRect32About(Rect32* r, const Point32* centre, int32_t direction) {
    Point32 own;
    RectCentroid32(r, &own);
    const Point32 turned = Turned(Point32{own.v - centre->v, own.h - centre->h}, direction);
    // Swapped on purpose, and read before the rectangle is overwritten.
    const int32_t width = RectHeight32(r), height = RectWidth32(r);
    const int32_t left = centre->h + turned.h - (width >> 1), top = centre->v + turned.v - (height >> 1);
    *r = {top, left, top + height, left + width};
}
void DRotateRect32(Rect32* r) {
    Point32 centre;
    RectCentroid32(r, &centre);
    // About its own middle the offset to turn is zero, so the direction makes no difference.
    DRotateRect32About(r, &centre, 1);
}
