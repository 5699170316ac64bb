// Symbols of machines in diagrams: thin outlines, whose closed parts are filled. One pixel stays free at the right and
// the bottom, where lines end.
#include <algorithm>

#include "QXManager/Pens.h"
#include "glyphs/GlyphKinds.h"

namespace {

// Draws machine symbols as thin outlines with filled closed parts. Each kind builds a Sign from
// its glyph, and the more intricate symbols build a second structure from that Sign, so drawing
// and hit tests share one computation of the corners. A Sign keeps a reference to the glyph and
// must not outlive it. Its helpers select their own pens, so no pen has to be set before a call,
// but later shapes cover earlier ones, which makes the order of the calls matter.
struct Sign {  // the rectangle of a symbol, and its centre
    explicit Sign(const Glyph& glyph, bool trimmed = true) : g(glyph), r(glyph.r) {
        if (trimmed) PiccShrinkRect(&r, 1, 1);
        ch = (r.left + r.right) / 2;
        cv = (r.top + r.bottom) / 2;
        // Both sizes are those of the full glyph, not of the trimmed rectangle. A glyph 32 pixels
        // wide at 0 has r from 0 to 31, ch 15 and width 32.
        width = RectWidth(&g.r);
        height = RectHeight(&g.r);
    }
    Rect InnerOval() const {
        Rect inner = r;
        // At least one pixel goes from each side, so lines that reach the edges of r stick out of
        // the oval. With a width of 32 the inset is 4, and the oval runs from 4 to 27.
        DInsetRect(&inner, std::max(1, width / 8), std::max(1, height / 8));
        return inner;
    }
    // Angles are degrees, clockwise from the top: start 0 with arc 180 is the right half.
    void Oval(const Rect& oval, int32_t start = 0, int32_t arc = 360) const {
        if (DEmptyRect(&oval)) return;
        DSelectNormPen(g.fill, 0xFFFFFF);
        DPaintArc(&oval, start, arc);
        DSelectNormPen(g.frame, 0);
        DFrameArc(&oval, start, arc);
    }
    void Line(std::initializer_list<Point> points) const {
        DSelectNormPen(g.frame, 0);
        // The count passed is that of the segments, one less than that of the points.
        DPolyLine(points.begin(), int32_t(points.size()) - 1);
    }
    // Takes the corners without a repeated first one and closes the outline itself. Shape 0 is for
    // convex outlines; those with corners that point inwards need to keep 1.
    template <size_t count>
    void Outline(const Point (&corners)[count], int32_t shape = 1) const {
        Point closed[count + 1];
        std::copy_n(corners, count, closed);
        closed[count] = corners[0];
        DSelectNormPen(g.fill, 0xFFFFFF);
        DPaintPoly(closed, count, shape);
        DSelectNormPen(g.frame, 0);
        DPolyLine(closed, count);
    }

    const Glyph& g;
    Rect r;
    int32_t ch, cv, width, height;
};
// Takes the horizontal coordinate first, although Point stores the vertical one first, and narrows
// both to 16 bits.
Point At(int32_t h, int32_t v) {
    return {int16_t(v), int16_t(h)};
}

// Each of these structures has the parts of a symbol, for drawing and for hit tests.
struct Cone {
    explicit Cone(const Sign& s) {
        // The wide end is at the left and the narrow one at the right. If r is 32 by 32, d is 4
        // and q is 8, so the right side spans only 8 to 24.
        const int32_t d = std::max(2, RectWidth(&s.r) / 8), q = RectHeight(&s.r) / 4;
        const Point made[] = {At(s.r.left + d, s.r.top), At(s.r.right - d, s.r.top + q),
                              At(s.r.right - d, s.r.bottom - q), At(s.r.left + d, s.r.bottom)};
        std::copy_n(made, 4, corners);
    }
    Point corners[4];
};
struct Bottle {
    explicit Bottle(const Sign& s) {
        // The neck is half as wide as the glyph, as this is its distance from the centre to either
        // side. For 32 by 32 pixels it runs from 8 to 24 and ends at 8, and the shoulders slope
        // down to 16.
        const int32_t neck = s.width / 4, shoulder = (s.r.top + s.cv) / 2;
        const Point made[] = {At(s.ch - neck, s.r.top), At(s.ch + neck, s.r.top),          At(s.ch + neck, shoulder),
                              At(s.r.right - 1, s.cv),  At(s.r.right - 1, s.r.bottom - 1), At(s.r.left, s.r.bottom - 1),
                              At(s.r.left, s.cv),       At(s.ch - neck, shoulder)};
        std::copy_n(made, 8, corners);
    }
    Point corners[8];
};
struct Stirrer {
    explicit Stirrer(const Sign& s) {
        const int32_t d = std::max(1, s.width / 8);
        hub = At(s.ch, (s.r.bottom + s.cv) / 2);
        const auto top = int16_t(s.cv);
        for (const bool right : {false, true}) {
            const int32_t edge = right ? s.r.right - d : s.r.left + d;
            const Point made[] = {At(edge, s.cv), hub, At(edge, s.r.bottom)};
            std::copy_n(made, 3, blades[right]);
            // Each box is centred on the outer edge of its blade, so that the outer half of its
            // oval joins the blade there. With a width of 32, d is 4: the left edge is at 4, its
            // box from 0 to 8.
            ends[right] = right ? Rect{top, int16_t(s.r.right - 2 * d), s.r.bottom, s.r.right}
                                : Rect{top, s.r.left, s.r.bottom, int16_t(s.r.left + 2 * d)};
        }
    }
    Point hub, blades[2][3];
    Rect ends[2];
};
struct Conveyor {
    explicit Conveyor(const Sign& s) {
        const int32_t size = RectHeight(&s.r);
        rollers[0] = {s.r.top, s.r.left, s.r.bottom, int16_t(s.r.left + size)};
        rollers[1] = {s.r.top, int16_t(s.r.right - size), s.r.bottom, s.r.right};
        // The body runs from the centre of one roller to that of the other. In a glyph of 64 by 16
        // the rollers are 15 wide and the body goes from 7 to 56. It becomes empty when the glyph
        // is about as narrow as it is high.
        body = {s.r.top, int16_t(s.r.left + size / 2), s.r.bottom, int16_t(s.r.right - size / 2)};
    }
    Rect rollers[2], body;
};

}  // namespace

constexpr GlyphKind kTankSign = {
    .draw =
        [](const Glyph& g) {
            if (RefusedShape(&g.r, "Make Open Tank empty rect")) return;
            const PenScope pen;
            const Sign s(g);
            const int32_t left = s.r.left, top = s.r.top, right = s.r.right, bottom = s.r.bottom;
            // One outline goes around both sides of a wall two pixels thick, which leaves the top
            // open.
            const Point corners[] = {
                At(left, top),      At(left + 2, top), At(left + 2, bottom - 2), At(right - 2, bottom - 2),
                At(right - 2, top), At(right, top),    At(right, bottom),        At(left, bottom)};
            s.Outline(corners);
        },
};
constexpr GlyphKind kExchangerSign = {
    .draw =
        [](const Glyph& g) {
            const PenScope pen;
            const Sign s(g);
            const Rect inner = s.InnerOval();
            const int32_t ch = (inner.left + inner.right) / 2;
            s.Oval(inner);
            // The line enters at the left, peaks in the left half of the oval, dips in the right
            // half and leaves at the right. For 32 by 32 pixels it passes (4,15), (9,9), (21,21)
            // and (27,15). It comes after the oval, whose fill would cover it.
            s.Line({At(s.r.left, s.cv), At(inner.left, s.cv), At((inner.left + ch) / 2, (inner.top + s.cv) / 2),
                    At((inner.right + ch) / 2, (inner.bottom + s.cv) / 2), At(inner.right, s.cv), At(s.r.right, s.cv)});
        },
    .hit =
        [](const Glyph& g, PackedPoint p) {
            const Rect inner = Sign(g).InnerOval();
            return PtInOval(p, &inner);
        },
};
constexpr GlyphKind kBottleSign = {
    .draw =
        [](const Glyph& g) {
            const PenScope pen;
            // The rectangle is not trimmed here, since Bottle itself subtracts the free pixel at
            // the right and the bottom. The hit test has to do the same.
            const Sign s(g, false);
            s.Outline(Bottle(s).corners);
        },
    .hit =
        [](const Glyph& g, PackedPoint p) {
            const Bottle bottle{Sign(g, false)};
            const Point* c = bottle.corners;
            // The outline bends inwards where the neck meets the shoulders, so it is tested as
            // three convex pieces. The indices depend on the order of the corners in Bottle.
            const Point neck[] = {c[0], c[1], c[2], c[7]}, shoulders[] = {c[2], c[3], c[6], c[7]},
                        body[] = {c[3], c[4], c[5], c[6]};
            return PtInConvexPoly(p, 4, neck) || PtInConvexPoly(p, 4, shoulders) || PtInConvexPoly(p, 4, body);
        },
};
constexpr GlyphKind kConveyorSign = {
    .draw =
        [](const Glyph& g) {
            const PenScope pen;
            const Sign s(g);
            const Conveyor conveyor(s);
            const auto belt = int16_t(std::max(1, RectHeight(&s.r) / 4));
            const Rect& body = conveyor.body;
            for (const Rect& band : {Rect{body.top, body.left, int16_t(body.top + belt), body.right},
                                     Rect{int16_t(body.bottom - belt), body.left, body.bottom, body.right}}) {
                // In a narrow glyph the bands vanish, and only the rollers are drawn.
                if (DEmptyRect(&band)) continue;
                DSelectNormPen(g.fill, 0xFFFFFF);
                DPaintRect(&band);
                DSelectNormPen(g.frame, 0);
                DFrameRect(&band);
            }
            // The rollers come last, to cover the ends of the bands at their centres.
            for (const Rect& roller : conveyor.rollers) s.Oval(roller);
        },
    .hit =
        [](const Glyph& g, PackedPoint p) {
            const Conveyor conveyor{Sign(g)};
            return DPtInRect(p, &conveyor.body) || PtInOval(p, &conveyor.rollers[0]) ||
                   PtInOval(p, &conveyor.rollers[1]);
        },
    .size =
        [](const Glyph&) {
            return Point{16, 64};
        },
};
constexpr GlyphKind kCrossedSign = {
    .draw =
        [](const Glyph& g) {
            const PenScope pen;
            const Sign s(g);
            s.Oval(s.InnerOval());
            s.Line({At(s.ch, s.r.top), At(s.ch, s.r.bottom)});
            s.Line({At(s.r.left, s.cv), At(s.r.right, s.cv)});
        },
};
constexpr GlyphKind kStirrerSign = {
    .draw =
        [](const Glyph& g) {
            const PenScope pen;
            const Sign s(g);
            const Stirrer stirrer(s);
            for (const auto& blade : stirrer.blades) {
                DSelectNormPen(g.fill, 0xFFFFFF);
                // Three points are passed with a count of 2. Only the two edges that meet at the
                // hub get a line; the outer edge stays open towards the half oval.
                DPaintPoly(blade, 2, 0);
                s.Line({blade[0], blade[1], blade[2]});
            }
            s.Oval(stirrer.ends[1], 0, 180);
            s.Oval(stirrer.ends[0], 180, 180);
            s.Line({At(s.ch, s.r.top), stirrer.hub});
        },
    .hit =
        [](const Glyph& g, PackedPoint p) {
            const Stirrer stirrer{Sign(g)};
            return PtInConvexPoly(p, 3, stirrer.blades[0]) || PtInConvexPoly(p, 3, stirrer.blades[1]) ||
                   DPtInRect(p, &stirrer.ends[0]) || DPtInRect(p, &stirrer.ends[1]);
        },
};
constexpr GlyphKind kConeSign = {
    .draw =
        [](const Glyph& g) {
            const PenScope pen;
            const Sign s(g);
            // The line comes first, so that a filled cone hides its middle and only the ends show
            // at both sides.
            s.Line({At(s.r.left, s.cv), At(s.r.right, s.cv)});
            s.Outline(Cone(s).corners, 0);
        },
    .hit = [](const Glyph& g, PackedPoint p) { return PtInConvexPoly(p, 4, Cone(Sign(g)).corners); },
};
constexpr GlyphKind kZigzagSign = {
    .draw =
        [](const Glyph& g) {
            const PenScope pen;
            const Sign s(g);
            const int32_t q = std::max(2, RectWidth(&s.r) / 4), left = s.r.left + q, right = s.r.right - q;
            s.Line({At(s.r.left, s.cv), At(left, s.cv)});
            // One stroke goes up the left side, diagonally down to the right and up again. If r is
            // 32 wide, the sides are at 8 and 24, and the level lines fill the quarters beside
            // them.
            s.Line({At(left, s.r.bottom), At(left, s.r.top), At(right, s.r.bottom), At(right, s.r.top)});
            s.Line({At(s.r.right, s.cv), At(right, s.cv)});
        },
};
