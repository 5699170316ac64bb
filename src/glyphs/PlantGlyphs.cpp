// Pipes, and the machines between them. The parts of each glyph are computed once, for drawing and for hit tests. If
// the key asks for shading, they have gradients, or for valves light and dark edges; otherwise they are flat. On
// black-and-white displays pipes have grey bands.
#include <algorithm>
#include <cmath>

#include "QXManager/Pens.h"
#include "glyphs/GlyphKinds.h"
#include "glyphs/Shading.h"

namespace {

// Draws pipes, bends, branches, valves, pumps, motors and hoppers, and decides whether a point
// hits them. Except for plain pipes, plain bends and the page corner, one function turns the glyph
// into a structure of points and rectangles, which is then either painted or tested, so a change
// of geometry reaches both. That function returns false for a glyph it refuses, and the structure
// must not be read then. Painting goes from back to front: later parts cover the ends of earlier
// ones, so the order of the calls is part of the picture.
constexpr uint32_t kShaded = 0x300;

bool IsShaded(const Glyph& g) {
    // Either bit of kShaded is enough, but a bit of 0xC00 overrules both: a key with 0x100 is
    // shaded, one with 0x500 is not.
    return !DIsBW() && g.key & kShaded && !(g.key & 0xC00);
}
bool HasGreyBands(const Glyph& g) {
    // The shading bits play no part here. As this needs a black-and-white display and IsShaded
    // excludes one, both are never true for the same glyph.
    return DIsBW() && !(g.key & 0xC00);
}
Point At(int32_t h, int32_t v) {
    return {int16_t(v), int16_t(h)};
}
Rect Trimmed(Rect r) {
    PiccShrinkRect(&r, 1, 1);
    return r;
}
int32_t PipeFineness(const Rect& r) {
    // Half of the shorter side decides. Callers pass the rectangle of the whole glyph, not that of
    // a part, so that all parts of a glyph are shaded with the same fineness.
    return std::min(FinenessFor(std::min(RectWidth(&r), RectHeight(&r)) >> 1), 5);
}

void FramedRect(const Rect& r, const Glyph& g) {
    if (DEmptyRect(&r)) return;
    // The single call needs both colours. If one is missing, the area and the frame are drawn
    // separately, each with its own pen.
    if (g.fill != kNoColor && g.frame != kNoColor) return DPaintFramedRect(&r, g.frame, g.fill);
    DSelectNormPen(g.fill, 0xFFFFFF);
    DPaintRect(&r);
    DSelectNormPen(g.frame, 0);
    DFrameRect(&r);
}
template <size_t count>
void FramedPoly(const Point (&closed)[count], const Glyph& g, int32_t shape = 1) {
    // The array must already end with its first point, so it has one corner less than points, and
    // the same number of segments.
    DSelectNormPen(g.fill, 0xFFFFFF);
    DPaintPoly(closed, count - 1, shape);
    DSelectNormPen(g.frame, 0);
    DPolyLine(closed, count - 1);
}

// Converts distances from a corner or side of the rectangle to points. They are given for one direction; for others
// they are turned or mirrored. Points are pixels, and boxes include both of their corners.
class Plan {
public:
    // The right and bottom of this rectangle are taken as the last pixels, not as the edges after
    // them. That is why most callers pass a trimmed rectangle.
    Plan(const Rect& inclusive, bool across, bool fromRight, bool fromBottom)
        : m_r(inclusive), m_across(across), m_fromRight(fromRight), m_fromBottom(fromBottom) {}

    Point At(int32_t x, int32_t y) const {
        // The swap comes before the mirroring, so fromRight and fromBottom refer to the screen,
        // whether or not the axes are swapped. In a rectangle from 0 to 31, with across and
        // fromRight, At(4, 2) is 29 across and 4 down.
        if (m_across) std::swap(x, y);
        return ::At(m_fromRight ? m_r.right - x : m_r.left + x, m_fromBottom ? m_r.bottom - y : m_r.top + y);
    }
    Rect Box(int32_t x, int32_t y, int32_t toX, int32_t toY) const {
        const Point a = At(x, y), b = At(toX, toY);
        // Mirroring can exchange the corners, so they are sorted again. The added 1 makes the last
        // pixel part of the rectangle: Box(0, 0, 3, 3) is 4 pixels wide, also when it is mirrored.
        return {std::min(a.v, b.v), std::min(a.h, b.h), int16_t(std::max(a.v, b.v) + 1),
                int16_t(std::max(a.h, b.h) + 1)};
    }

private:
    const Rect m_r;
    const bool m_across, m_fromRight, m_fromBottom;
};

// Straight pipes.

uint32_t Orientation(const Glyph& g) {
    return g.IsUpright() ? kUprightShape : kLevelShape;
}

void DrawGreyBand(const Rect& pipe, bool upright) {
    // A quarter of the pipe's breadth, at the right of an upright pipe or the top of a level one.
    // The outermost pixel is left to the frame, so a breadth of 16 gives a band of 3 pixels, and
    // below 8 the band is empty and skipped.
    const int32_t breadth = std::max(1, (upright ? RectWidth(&pipe) : RectHeight(&pipe)) >> 2);
    const Rect band = {int16_t(pipe.top + 1), int16_t(upright ? pipe.right - breadth : pipe.left + 1),
                       int16_t(upright ? pipe.bottom - 1 : pipe.top + breadth), int16_t(pipe.right - 1)};
    DSelectPen(gGrayPen, 0, 0xFFFFFF);
    if (!DEmptyRect(&band)) DPaintRect(&band);
}

struct FlangedPipe {
    Rect body, ends[2];
};
bool MakePipeParts(const Glyph& g, FlangedPipe* out) {
    const Rect r = Trimmed(g.r);
    if (RectWidth(&g.r) < 2 || RectHeight(&g.r) < 2) return !RefusedShape(nullptr, "DrawPipe empty rect");
    const bool upright = g.IsUpright();
    const int32_t width = RectWidth(&g.r), height = RectHeight(&g.r);
    // The collar is how far the flanges stand out beyond the body at each side, the length is how
    // far they reach along the pipe. The shift can give 0, which the clamp raises to 1. An upright
    // pipe of 16 by 32 pixels has a collar of 2 and a length of 2.
    const int32_t collar = std::max(1, (upright ? width : height) >> 3),
                  length = std::clamp(std::max(1, (upright ? height : width) >> 3) >> 1, 1, 20);
    const Plan plan(r, !upright, false, false);
    const int32_t across = upright ? width - 1 : height - 1, along = upright ? height - 1 : width - 1;
    // The body and the flanges share a row of pixels, so that their frames coincide instead of
    // lying side by side. In the example of 16 by 32 the body covers the rows 2 to 29 and the
    // flanges 0 to 2 and 29 to 31.
    out->body = plan.Box(collar, length, across - collar, along - length);
    out->ends[0] = plan.Box(0, 0, across, length);
    out->ends[1] = plan.Box(0, along - length, across, along);
    return true;
}
void DrawFlangedPipe(const Glyph& g) {
    FlangedPipe pipe;
    if (!MakePipeParts(g, &pipe)) return;
    const PenScope pen;
    const Shades shades(g.fill);
    // The body comes first, since the flanges are drawn over its ends.
    for (const Rect& part : {pipe.body, pipe.ends[0], pipe.ends[1]})
        IsShaded(g) ? ShadePipe(part, Orientation(g), shades, PipeFineness(g.r)) : FramedRect(part, g);
    if (HasGreyBands(g)) DrawGreyBand(pipe.body, g.IsUpright());
}

// Bends. A pipe enters at one side and leaves at another; the outer corner is round.

Plan ElbowPlan(const Rect& inclusive, uint32_t direction) {
    // The origin of the plan is the round outer corner: at the bottom left for kRightShape, for
    // example. The legs run away from it along both axes, and the axes are not swapped.
    return {inclusive, false, direction == kLeftShape || direction == kUpShape,
            direction == kLeftShape || direction == kRightShape};
}
int32_t ElbowStart(uint32_t direction) {  // where the arc starts, in degrees
    // The quarter must lie at the corner that ElbowPlan takes as its origin. Angles go clockwise
    // from the top, so 180 is the start of the bottom left quarter, which belongs to kRightShape.
    // Change both functions together.
    return direction == kLeftShape ? 90 : direction == kRightShape ? 180 : direction == kUpShape ? 0 : 270;
}

struct FlangedElbow {
    // Eight corners and the first one again. They start where the arc meets the outer side of the
    // upright leg and end where it meets that of the level leg, so the last segment is the chord
    // of the arc.
    Point outline[9];
    Rect arc, flanges[2];
    int32_t rim, bore;
    Rect bend;        // the square in which both legs meet
    int32_t legs[2];  // the lengths of both legs outside of the bend; the horizontal one first
};
bool MakeElbowParts(const Glyph& g, FlangedElbow* out) {
    if (RefusedShape(&g.r, "DrawElbow empty rect")) return false;
    const Rect r = Trimmed(g.r);
    const int32_t width = RectWidth(&r), height = RectHeight(&r);
    // The flanges have a sixteenth of the shorter side as their thickness, between 1 and 30
    // pixels. For a glyph of 64 by 64, r is 63 by 63 and t is 4.
    const int32_t t = std::min({30, std::max(1, (width + 1) >> 4), std::max(1, (height + 1) >> 4)});
    // The bore is what remains of half the shorter side after a rim at each side, 31 - 8 = 23 in
    // the example; in tiny glyphs it would be negative and becomes 0. The middle, 17, is that of
    // the arc's box, which goes from 4 to 31.
    const int32_t bore = std::max(0, std::min(width >> 1, height >> 1) - 2 * t), middle = (3 * t + bore) >> 1;
    const Plan plan = ElbowPlan(r, g.Direction());
    const Point outline[] = {plan.At(t, middle),
                             plan.At(t, height - t),
                             plan.At(t + bore, height - t),
                             plan.At(t + bore, 2 * t + bore),
                             plan.At(2 * t + bore, t + bore),
                             plan.At(width - t, t + bore),
                             plan.At(width - t, t),
                             plan.At(middle, t)};
    std::copy_n(outline, 8, out->outline);
    out->outline[8] = outline[0];
    out->arc = plan.Box(t, t, 2 * t + bore, 2 * t + bore);
    out->flanges[0] = plan.Box(0, height - t, 2 * t + bore, height);
    out->flanges[1] = plan.Box(width - t, 0, width, 2 * t + bore);
    out->rim = t;
    out->bore = bore;
    out->bend = plan.Box(t, t, t + bore, t + bore);
    // What is left of each side after the bend and its flange: 63 - 8 - 23 = 32 in the example.
    out->legs[0] = std::max(0, width - 2 * t - bore);
    out->legs[1] = std::max(0, height - 2 * t - bore);
    return true;
}
// Draws one line within the outer edge of each leg, and several within the inner one, each shorter than the one before.
void DrawGreyLines(const Glyph& g, const FlangedElbow& elbow) {
    const Rect r = Trimmed(g.r);
    const Plan plan = ElbowPlan(r, g.Direction());
    // This rim only sets the number of lines. It is not rounded up or limited as t is, so it can
    // be 0, and then the inner edge has no lines.
    const int32_t t = elbow.rim, inner = t + elbow.bore, rim = std::min(RectWidth(&r), RectHeight(&r)) >> 4;
    DSelectPen(gGrayPen, 0, 0xFFFFFF);
    for (const bool level : {false, true}) {
        const int32_t end = (level ? RectWidth(&r) : RectHeight(&r)) - t;
        const auto draw = [&](int32_t across, int32_t from) {
            const Point line[] = {level ? plan.At(from, across) : plan.At(across, from),
                                  level ? plan.At(end, across) : plan.At(across, end)};
            if (from < end) DPolyLine(line, 1);
        };
        draw(t + 1, (3 * t + elbow.bore) >> 1);
        // Each line lies one pixel further from the inner edge and starts two pixels later, which
        // gives the shade a slanted end. With 64 by 64 pixels there are 4 lines, at 26, 25, 24 and
        // 23, from 31, 33, 35 and 37 up to 59.
        for (int32_t i = 0; i < rim + (rim >> 1); i++) draw(inner - 1 - i, inner + t + 2 * i);
    }
}
void DrawFlangedElbow(const Glyph& g) {
    FlangedElbow elbow;
    if (!MakeElbowParts(g, &elbow)) return;
    const PenScope pen;
    if (IsShaded(g)) {
        const Shades shades(g.fill);
        const int32_t fineness = PipeFineness(g.r);
        SweepShade(elbow.bend, elbow.legs[0], elbow.legs[1], g.Direction(), shades, fineness);
        // A flange is shaded in the direction of the leg it ends, so that its light and dark sides
        // continue those of the leg.
        ShadePipe(elbow.flanges[0], kUprightShape, shades, fineness);
        return ShadePipe(elbow.flanges[1], kLevelShape, shades, fineness);
    }
    const int32_t start = ElbowStart(g.Direction());
    DSelectNormPen(g.fill, 0xFFFFFF);
    DPaintArc(&elbow.arc, start, 90);
    // The polygon fills the legs and the inside of the bend up to the chord; the painted arc adds
    // the round part beyond it.
    DPaintPoly(elbow.outline, 8, 1);
    DSelectNormPen(g.frame, 0);
    DFrameArc(&elbow.arc, start, 90);
    // Seven segments leave out the chord, which would otherwise cross the pipe as a line.
    DPolyLine(elbow.outline, 7);
    if (HasGreyBands(g)) DrawGreyLines(g, elbow);
    for (const Rect& flange : elbow.flanges) FramedRect(flange, g);
}
bool HitsFlangedElbow(const Glyph& g, PackedPoint p) {
    FlangedElbow elbow;
    if (!MakeElbowParts(g, &elbow)) return false;
    if (DPtInRect(p, &elbow.flanges[0]) || DPtInRect(p, &elbow.flanges[1]) || PtInOval(p, &elbow.arc)) return true;
    const Point* o = elbow.outline;
    // Despite its name, outer is the centre of the arc's box. The other two are the points where
    // the inner sides of the legs reach the level of that centre. Mixing coordinates of different
    // corners works for each direction, because ElbowPlan mirrors but does not swap the axes.
    const Point outer = {o[0].v, o[7].h}, legCorner = {o[0].v, o[2].h}, otherCorner = {o[5].v, o[7].h};
    // The outline is not convex, so the legs and the slanted inner corner are tested one by one.
    // The round part is already covered by the oval above.
    const Point upright[] = {o[0], o[1], o[2], legCorner}, level[] = {o[5], o[6], o[7], otherCorner},
                inner[] = {o[3], o[4], outer};
    return PtInConvexPoly(p, 4, upright) || PtInConvexPoly(p, 4, level) || PtInConvexPoly(p, 3, inner);
}

// Draws a bend as wide as the glyph, for pipes without flanges.
void DrawElbow(const Glyph& g) {
    if (RefusedShape(&g.r, "DrawElbow empty rect")) return;
    const PenScope pen;
    // With both legs 0 the bend fills the whole glyph.
    if (IsShaded(g)) return SweepShade(g.r, 0, 0, g.Direction(), Shades(g.fill), PipeFineness(g.r));
    const Rect r = Trimmed(g.r);
    const int32_t width = RectWidth(&r), height = RectHeight(&r);
    const Plan plan = ElbowPlan(r, g.Direction());
    const Point outline[] = {plan.At(0, height / 2), plan.At(0, height), plan.At(width, height), plan.At(width, 0),
                             plan.At(width / 2, 0)};
    const int32_t start = ElbowStart(g.Direction());
    DSelectNormPen(g.fill, 0xFFFFFF);
    // The arc takes the untrimmed rectangle, whose right and bottom lie outside of the oval, while
    // the outline is made of pixels and needs the trimmed one.
    DPaintArc(&g.r, start, 90);
    DPaintPoly(outline, 4, 0);
    DSelectNormPen(g.frame, 0);
    DFrameArc(&g.r, start, 90);
    // Four segments, without the chord from the last point back to the first.
    DPolyLine(outline, 4);
}

// Branches. The main pipe runs along one side; the branch leaves it in the glyph's direction.

struct Tee {
    // Ten corners and the first one again. The first two are on the side away from the branch;
    // DrawTee relies on this.
    Point outline[11];
    Rect run, branch, flanges[3];
};
bool MakeTeeParts(const Glyph& g, Tee* out) {
    if (RefusedShape(&g.r, "DrawTee empty rect")) return false;
    const Rect r = Trimmed(g.r);
    const int32_t t = std::min({30, std::max(1, (RectWidth(&r) + 1) >> 4), std::max(1, (RectHeight(&r) + 1) >> 4)});
    const int32_t bore = std::max(0, std::min(RectWidth(&r) >> 1, RectHeight(&r) >> 1) - 2 * t), half = bore >> 1;
    const bool level = !g.IsUpright();
    // In the plan x runs along the main pipe and y from its far side towards the end of the
    // branch. For a level branch the axes are swapped, and for left or up y is counted from the
    // right or the bottom.
    const Plan plan(r, level, g.Direction() == kLeftShape, g.Direction() == kUpShape);
    const int32_t width = level ? RectHeight(&r) : RectWidth(&r), height = level ? RectWidth(&r) : RectHeight(&r);
    // For a glyph of 64 by 64 pointing down, t is 4, bore 23, half 11, middle 31 and inner 27. The
    // main pipe then covers 4 to 59 across and 4 to 27 down, and the branch 20 to 42 across and 27
    // to 59 down. Slanted corners of 4 pixels join them.
    const int32_t middle = width / 2, inner = t + bore;
    const Point outline[] = {plan.At(t, t),
                             plan.At(width - t, t),
                             plan.At(width - t, inner),
                             plan.At(middle + half + t, inner),
                             plan.At(middle + half, inner + t),
                             plan.At(middle + half, height - t),
                             plan.At(middle - half, height - t),
                             plan.At(middle - half, inner + t),
                             plan.At(middle - half - t, inner),
                             plan.At(t, inner),
                             plan.At(t, t)};
    std::copy_n(outline, 11, out->outline);
    out->run = plan.Box(t, t, width - t, inner);
    out->branch = plan.Box(middle - half, inner, middle + half, height - t);
    out->flanges[0] = plan.Box(0, 0, t, inner + t);
    out->flanges[1] = plan.Box(width - t, 0, width, inner + t);
    out->flanges[2] = plan.Box(middle - half - t, height - t, middle + half + t, height);
    return true;
}
void DrawTee(const Glyph& g) {
    Tee tee;
    if (!MakeTeeParts(g, &tee)) return;
    const PenScope pen;
    if (IsShaded(g)) {
        const Shades shades(g.fill);
        const int32_t fineness = PipeFineness(g.r);
        // The main pipe is at a right angle to the branch, so it and its two flanges take the
        // other orientation.
        const uint32_t along = Orientation(g), across = along == kUprightShape ? kLevelShape : kUprightShape;
        ShadePipe(tee.branch, along, shades, fineness);
        ShadePipe(tee.run, across, shades, fineness);
        ShadePipe(tee.flanges[0], across, shades, fineness);
        ShadePipe(tee.flanges[1], across, shades, fineness);
        return ShadePipe(tee.flanges[2], along, shades, fineness);
    }
    FramedPoly(tee.outline, g);
    if (HasGreyBands(g)) {
        const Point* const o = tee.outline;  // the first two points are the ends of the far side
        // The signs of the step from the far side into the pipe. One of them is 0 and the other 1
        // or -1, so the grey line lies one pixel inside the far side in each direction.
        const int32_t down = (o[2].v > o[1].v) - (o[2].v < o[1].v), right = (o[2].h > o[1].h) - (o[2].h < o[1].h);
        const Point line[] = {At(o[0].h + right, o[0].v + down), At(o[1].h + right, o[1].v + down)};
        DSelectPen(gGrayPen, 0, 0xFFFFFF);
        DPolyLine(line, 1);
    }
    for (const Rect& flange : tee.flanges) FramedRect(flange, g);
}
bool HitsTee(const Glyph& g, PackedPoint p) {
    Tee tee;
    return MakeTeeParts(g, &tee) &&
           (DPtInRect(p, &tee.run) || DPtInRect(p, &tee.branch) ||
            std::any_of(tee.flanges, tee.flanges + 3, [p](const Rect& r) { return DPtInRect(p, &r) != 0; }));
}

// Valves: two triangles that meet, a stem, and the actuator on it, a box or a dome.

struct Valve {
    // The meeting point, two corners of the first triangle, two of the second, and the meeting
    // point again. Drawing and hit tests use these indices.
    Point body[6];
    Rect stem, actuator;
};
bool MakeValveParts(const Glyph& g, bool domed, Valve* out) {
    if (RefusedShape(&g.r, "DrawValve empty rect")) return false;
    const Rect r = Trimmed(g.r);
    const bool upright = g.IsUpright();
    // x goes from the body to the actuator.
    const int32_t length = upright ? RectHeight(&r) : RectWidth(&r), breadth = upright ? RectWidth(&r) : RectHeight(&r);
    // The rectangle was trimmed already and loses another pixel here, so that distances up to
    // length - 1 and breadth - 1 stay within it.
    const Plan plan({r.top, r.left, int16_t(r.bottom - 1), int16_t(r.right - 1)}, upright, g.Direction() == kLeftShape,
                    g.Direction() == kUpShape);
    // The stem is 2 * gauge - 1 pixels wide, centred on the middle. A breadth of 32 gives a gauge
    // of 1 and a stem of one pixel; a breadth of 128 gives 6, halved to 3, and a stem of 5.
    int32_t gauge = std::max(1, ((breadth >> 4) + (breadth >> 5)) >> 1);
    if (gauge >> 1) gauge >>= 1;
    const int32_t half = length >> 1, quarter = length >> 2, middle = breadth >> 1, last = std::max(breadth - 1, 0);
    // With length and breadth 32 the triangles meet at (8,16), and their bases run from 0 to 15 at
    // the distances 0 and 31.
    const Point body[] = {plan.At(quarter, middle), plan.At(half - 1, 0), plan.At(0, 0),
                          plan.At(half - 1, last),  plan.At(0, last),     plan.At(quarter, middle)};
    std::copy_n(body, 6, out->body);
    out->stem = plan.Box(quarter, middle + 1 - gauge, half + quarter + 1, middle + gauge - 1);
    const int32_t back = domed ? length >> 3 : 0;
    // A box starts at three quarters of the length; a dome is moved back by an eighth. In the
    // example a box goes from 24 to 30 and a dome from 20 to 26. In very short glyphs the maximum
    // keeps the far end from falling before the near one.
    out->actuator = plan.Box(half + quarter - back, breadth >> 2, std::max(length - 2 - back, half + quarter - back),
                             (breadth >> 2) + middle);
    return true;
}
// Draws light and dark edges within a frame. A box that is too small has none.
void LightBox(const Rect& framed, const Shades& shades, uint32_t fill) {
    Rect r = framed;
    DInsetRect(&r, 1, 1);
    // After the inset this means at least 5 pixels within the frame's outer edges, so thin stems
    // stay plain.
    if (RectWidth(&r) < 3 || RectHeight(&r) < 3) return;
    const Point topRight = At(r.right - 1, r.top), bottomLeft = At(r.left, r.bottom - 1);
    const Point lit[] = {bottomLeft, At(r.left, r.top), topRight};
    const Point dark[] = {bottomLeft, At(r.right - 1, r.bottom - 1), topRight};
    DSelectNormPen(shades.light, fill);
    DPolyLine(lit, 2);
    // The dark line comes second and so takes both corners that the lines share.
    DSelectNormPen(shades.dark, fill);
    DPolyLine(dark, 2);
}
void LightDome(const Rect& framed, uint32_t direction, const Shades& shades, uint32_t fill) {
    Rect r = framed;
    DInsetRect(&r, 1, 1);
    const bool level = direction == kLeftShape || direction == kRightShape,
               lit = direction == kLeftShape || direction == kUpShape;
    // Only half of the dome is visible, and would consist of the edge.
    if ((level ? RectWidth(&r) : RectHeight(&r)) < 12) return;
    // Picks the half that points in the glyph's direction: 180 is the left one, 270 the upper one.
    // Light comes from the top left, so the curve is light for left and up, and its flat side is
    // dark; for right and down it is the reverse.
    const int32_t start = level ? (lit ? 180 : 0) : lit ? 270 : 90;
    DSelectNormPen(lit ? shades.light : shades.dark, fill);
    DFrameArc(&r, start, 180);
    // The flat side runs through the middle of the oval, and the offset moves the line into the
    // visible half. If r goes from 10 to 40, the line is at 23 for the left half and at 26 for the
    // right one.
    const int32_t flat = ((level ? r.left + r.right : r.top + r.bottom) >> 1) + (lit ? -2 : 1);
    const Point side[] = {level ? At(flat, r.top) : At(r.left, flat),
                          level ? At(flat, r.bottom - 1) : At(r.right - 1, flat)};
    DSelectNormPen(lit ? shades.dark : shades.light, fill);
    DPolyLine(side, 1);
}
template <bool domed>
void DrawValve(const Glyph& g) {
    Valve valve;
    if (!MakeValveParts(g, domed, &valve)) return;
    const PenScope pen;
    // The stem begins at the point where the triangles meet and ends in the actuator, so it is
    // drawn before both and they cover its ends.
    FramedRect(valve.stem, g);
    constexpr int32_t kCrossesItself = 2;
    FramedPoly(valve.body, g, kCrossesItself);
    constexpr uint32_t flags = kPlainShape | kPlainOnMono;
    domed ? DrawHalfOval(&valve.actuator, g.frame, g.fill, flags, g.Direction())
          : DrawRect(&valve.actuator, g.frame, g.fill, flags, 1, 0);
    // Without a fill there is no colour from which light and dark could be derived.
    if (!IsShaded(g) || g.fill == kNoColor) return;
    const Shades shades(g.fill);
    LightBox(valve.stem, shades, g.fill);
    domed ? LightDome(valve.actuator, g.Direction(), shades, g.fill) : LightBox(valve.actuator, shades, g.fill);
    // Light and dark edges of the triangles, one pixel inside.
    const Point centre = valve.body[0];
    for (const int first : {1, 3}) {
        const Point a = valve.body[first], b = valve.body[first + 1];
        // A base is either level or upright. The coordinate across it is shared by both ends, and
        // the other one is averaged to find its middle.
        const int32_t baseV = a.v == b.v ? a.v : (a.v + b.v) / 2, baseH = a.v == b.v ? (a.h + b.h) / 2 : a.h;
        const auto inside = [&](Point p, int32_t by) {
            // Moves a corner along the base towards its middle, and away from the base towards the
            // centre. In the example of 32, pointing right, the corners (15,0) and (0,0) become
            // (14,1) and (1,1).
            const int32_t h = a.v == b.v ? (p.h < baseH) - (p.h > baseH) : (centre.h > baseH) - (centre.h < baseH);
            const int32_t v = a.v == b.v ? (centre.v > baseV) - (centre.v < baseV) : (p.v < baseV) - (p.v > baseV);
            return At(p.h + by * h, p.v + by * v);
        };
        // A base above or to the left of the centre faces the light. In the example 0 + 7 is less
        // than 16 + 8, so the first base is light, while the second, with 31 + 7, is dark.
        const bool lit = baseV + baseH < centre.v + centre.h;
        const Point corners[] = {inside(a, 1), inside(b, 1)};
        DSelectNormPen(lit ? shades.light : shades.dark, g.fill);
        DPolyLine(corners, 1);
    }
}
template <bool domed>
bool HitsValve(const Glyph& g, PackedPoint p) {
    Valve valve;
    if (!MakeValveParts(g, domed, &valve)) return false;
    const Point* body = valve.body;
    // The body crosses itself and can't be tested as one convex polygon, so each triangle is
    // tested separately.
    const Point first[] = {body[0], body[1], body[2]}, second[] = {body[0], body[3], body[4]};
    return DPtInRect(p, &valve.stem) || (domed ? PtInOval(p, &valve.actuator) : DPtInRect(p, &valve.actuator)) ||
           PtInConvexPoly(p, 3, first) || PtInConvexPoly(p, 3, second);
}

// Pumps have a triangle as their base, and an outlet at one side.

struct Pump {
    Rect outlet, casing;
    Point base[3];
};
bool MakePumpParts(const Glyph& g, Pump* out) {
    if (RefusedShape(&g.r, "DrawPump empty rect")) return false;
    const Rect r = Trimmed(g.r);
    const int32_t width = RectWidth(&r), height = RectHeight(&r), eighth = height >> 3;
    // The casing leaves an eighth of the height free for the base, and in glyphs higher than wide
    // an eighth of the width for the outlet. With r of 63 by 63 the eighth is 7 and the size 56.
    const int32_t size = std::min(height - eighth, width < height ? width - (width >> 3) : width);
    const bool toLeft = g.Direction() == kLeftShape;
    // Only left and right are possible; for other directions nothing is drawn or hit.
    if (!toLeft && g.Direction() != kRightShape) return false;
    const auto left = int16_t(toLeft ? r.right - size : r.left), right = int16_t(left + size);
    out->casing = {r.top, left, int16_t(r.bottom - eighth), right};  // as high as the glyph
    const auto middle = int16_t((left + right) / 2), under = int16_t(r.top + eighth + (height >> 2));
    // The outlet starts at the middle of the casing, which is drawn later and hides that end. In
    // the example it goes from 28 to 63 across, and down to 22.
    out->outlet = toLeft ? Rect{r.top, r.left, under, middle} : Rect{r.top, middle, under, r.right};
    const Rect stand = {int16_t(r.top + eighth), left, r.bottom, right};
    return MakeTri(&stand, kUpShape, out->base);
}
void DrawPump(const Glyph& g) {
    Pump pump;
    if (!MakePumpParts(g, &pump)) return;
    const PenScope pen;
    if (!IsShaded(g)) {
        DrawTriCore(pump.base, g.frame, g.fill, kPlainShape | kPlainOnMono, false);
        FramedRect(pump.outlet, g);
        return DrawOval(&pump.casing, g.frame, g.fill, kPlainShape | kPlainOnMono, 1, 0);
    }
    const Shades shades(g.fill);
    const int32_t fineness = PipeFineness(g.r);
    FanShade(pump.base, kUpShape, shades.mid, shades.light, shades.dark, fineness);
    ShadePipe(pump.outlet, kLevelShape, shades, fineness);
    Rect ring = pump.casing;
    const auto arc = [&ring](uint32_t color, int32_t start, int32_t extent) {
        DSelectNormPen(color, 0xFFFFFF);
        DPaintArc(&ring, start, extent);
    };
    // Shrinks the rectangle that the arcs use, so each call changes where the next arcs are
    // painted. A casing of 56 pixels becomes 42 and then 32.
    const auto inset = [&ring] {
        DInsetRect(&ring, std::max(1, RectWidth(&ring) >> 3), std::max(1, RectHeight(&ring) >> 3));
    };
    arc(shades.mid, 0, 360);
    inset();
    // The light part goes from the left over the top to the upper right, the dark one around the
    // bottom. Between them the first disc still shows, and the last one covers all but a bevelled
    // ring.
    arc(shades.light, -90, 135);
    arc(shades.dark, 100, 120);
    inset();
    arc(shades.mid, 0, 360);
}
bool HitsPump(const Glyph& g, PackedPoint p) {
    Pump pump;
    return MakePumpParts(g, &pump) &&
           (DPtInRect(p, &pump.outlet) || PtInConvexPoly(p, 3, pump.base) || PtInOval(p, &pump.casing));
}

// Motors: a body between two round caps, on a foot.

struct Motor {
    Point foot[5];
    Rect body, caps[2];
};
bool MotorParts(const Glyph& g, Motor* out) {
    if (RefusedShape(&g.r, "DrawMotor empty rect")) return false;
    const Rect& r = g.r;
    const int32_t u = RectWidth(&r) >> 3, half = u >> 1;
    // About three sixteenths of the height, used as the height of the foot and as the unit for the
    // caps. For 64 by 64 pixels b is 12 and u is 8: the body goes from 12 to 52 across and down to
    // 52, and the caps are 48 wide.
    const int32_t b = ((RectHeight(&r) >> 2) + (RectHeight(&r) >> 3)) >> 1;
    // The upper edge of the foot lies on the last row of the body, so no gap can show between
    // them.
    const Point foot[] = {At(r.left + 2 * u + half, r.bottom - 1 - b), At(r.left + u + half, r.bottom - 1),
                          At(r.right - 1 - u - half, r.bottom - 1), At(r.right - 1 - 2 * u - half, r.bottom - 1 - b),
                          At(r.left + 2 * u + half, r.bottom - 1 - b)};
    std::copy_n(foot, 5, out->foot);
    const auto bottom = int16_t(r.bottom - b);
    out->body = {r.top, int16_t(r.left + b), bottom, int16_t(r.right - b)};
    out->caps[0] = {r.top, r.left, bottom, int16_t(r.left + 4 * b)};
    out->caps[1] = {r.top, int16_t(r.right - 4 * b), bottom, r.right};
    return true;
}
void DrawMotor(const Glyph& g) {
    Motor motor;
    if (!MotorParts(g, &motor)) return;
    const PenScope pen;
    if (!IsShaded(g)) {
        FramedPoly(motor.foot, g, 0);
        for (int i = 0; i < 2; i++) {
            DSelectNormPen(g.fill, 0xFFFFFF);
            // Only the outer halves are drawn, the left one for index 0. The body then covers
            // their straight sides.
            DPaintArc(&motor.caps[i], i ? 0 : 180, 180);
            DSelectNormPen(g.frame, 0);
            DFrameArc(&motor.caps[i], i ? 0 : 180, 180);
        }
        if (!DEmptyRect(&motor.body)) DrawRect(&motor.body, g.frame, g.fill, kPlainShape | kPlainOnMono, 1, 0);
        return;
    }
    const Shades shades(g.fill);
    const int32_t fineness = PipeFineness(g.r);
    Point foot[3];
    const Rect under = {int16_t((g.r.top + g.r.bottom) / 2), motor.body.left, g.r.bottom, motor.body.right};
    // The triangle starts at half the height, and the rows painted below cover its upper part.
    if (!DEmptyRect(&under) && MakeTri(&under, kUpShape, foot))
        FanShade(foot, kUpShape, shades.mid, shades.light, shades.dark, fineness);
    // Draws the caps row by row, so that their shading continues that of the body.
    const Rect& cap = motor.caps[0];
    const int32_t height = RectHeight(&cap);
    const double reach = RectWidth(&cap) / 2.0;
    for (int32_t row = 0; row < height; row++) {
        // Each row is taken at its middle, so off stays between -1 and 1 and the root is not taken
        // of a negative number. With 52 rows and a reach of 24 the first row begins 19 pixels from
        // the side, and the middle ones begin at the side.
        const double part = (row + 0.5) / height, off = 2 * part - 1;
        const auto side = int32_t(reach * (1 - std::sqrt(1 - off * off)));
        // A row spans both caps and the body at once, so the body needs no drawing of its own
        // here.
        const Rect line = {int16_t(cap.top + row), int16_t(g.r.left + side), int16_t(cap.top + row + 1),
                           int16_t(g.r.right - side)};
        // The middle row is light; the colour fades to mid towards the top and to dark towards the
        // bottom.
        DSelectNormPen(ShadeBetween(shades.light, off < 0 ? shades.mid : shades.dark, std::abs(off)), 0xFFFFFF);
        if (!DEmptyRect(&line)) DPaintRect(&line);
    }
}
bool HitsMotor(const Glyph& g, PackedPoint p) {
    Motor motor;
    return MotorParts(g, &motor) && (PtInConvexPoly(p, 4, motor.foot) || DPtInRect(p, &motor.body) ||
                                     PtInOval(p, &motor.caps[0]) || PtInOval(p, &motor.caps[1]));
}

// Hoppers: a box over a funnel, or a funnel with a spout.

struct Hopper {
    Point outline[7];
    Rect column;          // the middle part, as wide as the narrow end
    int16_t top, bottom;  // the edges of the funnel
    int32_t slant;
};
template <bool spout>
bool MakeHopper(const Glyph& g, Hopper* out) {
    if (RefusedShape(&g.r, "MakeHopper empty rect")) return false;
    const Rect r = Trimmed(g.r);
    // The funnel narrows by a quarter of the width at each side. If r is 64 by 64, the narrow end
    // goes from 16 to 48. The box above a plain funnel is 32 high; with a spout the funnel ends at
    // 48 and the spout fills the rest.
    const int32_t q = RectWidth(&r) >> 2;
    const int32_t top = spout ? r.top : (r.top + r.bottom) >> 1,
                  bottom = spout ? r.bottom - (RectHeight(&r) >> 2) : r.bottom;
    const Point funnel[] = {At(r.left, r.top),      At(r.right, r.top), At(r.right, top), At(r.right - q, bottom),
                            At(r.left + q, bottom), At(r.left, top),    At(r.left, r.top)};
    const Point withSpout[] = {At(r.left, r.top),         At(r.right, r.top),       At(r.right - q, bottom),
                               At(r.right - q, r.bottom), At(r.left + q, r.bottom), At(r.left + q, bottom),
                               At(r.left, r.top)};
    std::copy_n(spout ? withSpout : funnel, 7, out->outline);
    // A rectangle excludes its right and bottom edges, while the outline consists of pixels, so
    // these two come from the untrimmed glyph.
    out->column = {int16_t(top), int16_t(r.left + q), g.r.bottom, int16_t(g.r.right - q)};
    out->top = int16_t(top);
    out->bottom = int16_t(bottom);
    out->slant = q;
    return true;
}
template <bool spout>
void DrawHopper(const Glyph& g) {
    Hopper hopper;
    if (!MakeHopper<spout>(g, &hopper)) return;
    const PenScope pen;
    if (!IsShaded(g)) return FramedPoly(hopper.outline, g);
    const Shades shades(g.fill);
    const int32_t half = RectWidth(&g.r) / 2, fineness = std::min(FinenessFor(half), 6);
    // How far the narrow part's edge lies on the way from the side to the middle, 0.5 for a width
    // of 64 and a slant of 16. The shades at that place let the slanted sides and the column
    // continue the gradient of the box without a step.
    const double part = half ? std::min(1.0, double(hopper.slant) / half) : 0;
    const uint32_t left = ShadeBetween(shades.mid, shades.light, part),
                   right = ShadeBetween(shades.dark, shades.light, part);
    if (!spout)
        TwoHalfGradient({g.r.top, g.r.left, hopper.top, g.r.right}, shades.mid, shades.light, shades.dark,
                        kUprightShape, fineness);
    // Each triangle has its lower tip first, then its left and its right upper corner.
    const Point corners[][3] = {
        {At(hopper.column.left, hopper.bottom), At(g.r.left, hopper.top), At(hopper.column.left, hopper.top)},
        {At(hopper.column.right - 1, hopper.bottom), At(hopper.column.right - 1, hopper.top),
         At(g.r.right - 1, hopper.top)}};
    FanShade(corners[0], kDownShape, shades.mid, ShadeBetween(shades.mid, left, 0.5), left, fineness);
    FanShade(corners[1], kDownShape, right, ShadeBetween(right, shades.dark, 0.5), shades.dark, fineness);
    TwoHalfGradient(hopper.column, left, shades.light, right, kUprightShape, fineness);
}
template <bool spout>
bool HitsHopper(const Glyph& g, PackedPoint p) {
    Hopper hopper;
    if (!MakeHopper<spout>(g, &hopper)) return false;
    if (!spout) return PtInConvexPoly(p, 6, hopper.outline);
    const Point* o = hopper.outline;
    // With a spout the outline bends inwards at the end of the funnel. The funnel is tested as
    // four corners, and the column, which reaches the bottom of the glyph, covers the spout.
    const Point funnel[] = {o[0], o[1], o[2], o[5]};
    return DPtInRect(p, &hopper.column) || PtInConvexPoly(p, 4, funnel);
}

}  // namespace

constexpr GlyphKind kPipe = {
    .draw =
        [](const Glyph& g) {
            if (DEmptyRect(&g.r)) return;
            const PenScope pen;
            // A plain pipe has no flanges and fills the whole rectangle, without trimming.
            IsShaded(g) ? ShadePipe(g.r, Orientation(g), Shades(g.fill), PipeFineness(g.r)) : FramedRect(g.r, g);
            if (HasGreyBands(g)) DrawGreyBand(g.r, g.IsUpright());
        },
};
constexpr GlyphKind kElbow = {.draw = DrawElbow};
constexpr GlyphKind kFlangedPipe = {
    .draw = DrawFlangedPipe,
    .hit =
        [](const Glyph& g, PackedPoint p) {
            FlangedPipe pipe;
            return MakePipeParts(g, &pipe) &&
                   (DPtInRect(p, &pipe.body) || DPtInRect(p, &pipe.ends[0]) || DPtInRect(p, &pipe.ends[1]));
        },
    .size =
        [](const Glyph& g) {
            // The height comes first in Point, so an upright pipe is 32 high and 16 wide.
            return g.IsUpright() ? Point{32, 16} : Point{16, 32};
        },
};
constexpr GlyphKind kFlangedElbow = {.draw = DrawFlangedElbow, .hit = HitsFlangedElbow};
constexpr GlyphKind kTee = {.draw = DrawTee, .hit = HitsTee};
// Drawing and hit test must have the same template argument, or the tested parts would differ from
// those drawn. This also holds for the dome and the hoppers.
constexpr GlyphKind kBoxValve = {.draw = DrawValve<false>, .hit = HitsValve<false>};
constexpr GlyphKind kDomeValve = {.draw = DrawValve<true>, .hit = HitsValve<true>};
constexpr GlyphKind kPump = {.draw = DrawPump, .hit = HitsPump};
constexpr GlyphKind kMotor = {.draw = DrawMotor, .hit = HitsMotor};
constexpr GlyphKind kHopper = {.draw = DrawHopper<false>, .hit = HitsHopper<false>};
constexpr GlyphKind kFunnel = {.draw = DrawHopper<true>, .hit = HitsHopper<true>};

// A folded corner of a page.
constexpr GlyphKind kCorner = {
    .draw =
        [](const Glyph& g) {
            if (RefusedShape(&g.r, "DrawTDCorner empty rect") || g.frame == kNoColor) return;
            // The triangle fills the upper left half, in the frame colour both inside and at its
            // edge.
            const Point corners[] = {At(g.r.left, g.r.top), At(g.r.left, g.r.bottom - 1), At(g.r.right - 1, g.r.top)};
            DrawTriCore(corners, g.frame, g.frame, kSolidShape | kSolidOnMono, false);
            const PenScope pen;
            DSelectNormPen(0xFFFFFF, 0xFFFFFF);
            // The white line runs one pixel outside of the slanted side, parallel to it, and sets
            // the fold off from what lies behind it.
            DMoveTo(g.r.left, g.r.bottom);
            DLineTo(g.r.right, g.r.top);
        },
    .solidity = Solidity::kWhenColored,
};
