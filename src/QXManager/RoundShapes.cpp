// Ovals, and rectangles with round corners, which take a quarter of each side, or all of it at the ends of oblongs.
#include <cmath>

#include "QXManager/PostScript.h"
#include "QXManager/ShapesPriv.h"

namespace {

// Draws ovals, half ovals, oval frames and rounded rectangles out of a few basic shapes. An entry
// function refuses an empty rectangle, opens a PenScope, reads its flags into a ShapeLook, and
// fills the shape before it lays the frame over it, since a later step covers an earlier one.
// Solid, styled and black-and-white looks branch off on the way and may return early. Angles are
// degrees, clockwise from the top, and edges turned to the light get another colour than those
// turned away.
constexpr uint32_t kNoFill = kNoColor;

// A pen of the styled look would paint black in place of a colour that is left out.
bool HaveColors(uint32_t fill, uint32_t frame) {
    return fill != kNoColor && frame != kNoColor;
}

// Draws an arc clockwise from start: light where light falls on an oval whose shading begins at the angle `turn`, else
// dark.
void ReliefArc(const Rect& r, int32_t turn, int32_t start, int32_t extent, uint32_t light, uint32_t dark,
               int32_t width = 1) {
    // One colour needs no split. Black-and-white rings come this way, with the frame's colour on
    // both sides.
    if (light == dark) return DrawBand(r, width, light, start, extent);
    const int32_t end = start + extent;
    // Walks over half circles counted from turn, odd ones light and even ones dark, and starts a
    // full circle earlier to reach arcs that lie before turn. With turn 45 the light halves are
    // -135 to 45 and 225 to 405: a corner from 0 to 90 is light up to 45 and dark after it, one
    // from 270 to 360 is light throughout.
    for (int32_t half = turn - 360; half < end; half += 180) {
        const int32_t from = std::max(start, half), to = std::min(end, half + 180);
        if (from >= to) continue;
        DrawBand(r, width, ((half - turn) / 180) % 2 ? light : dark, from, to - from);
    }
}

// The square around the circle of one corner.
Rect CornerBox(const Rect& r, int32_t size, bool right, bool bottom) {
    const int32_t left = right ? r.right - size : r.left, top = bottom ? r.bottom - size : r.top;
    return {int16_t(top), int16_t(left), int16_t(top + size), int16_t(left + size)};
}
void ReliefRing(const Rect& r, int32_t corner, uint32_t light, uint32_t dark, int32_t width) {
    // corner is the diameter of the corner's circle, so an arc reaches half of it along each side.
    // It can't exceed the shorter side, or opposite corners would overlap.
    const int32_t c = std::min({corner, RectWidth(&r), RectHeight(&r)}), reach = c / 2;
    if (c > 1) {
        ReliefArc(CornerBox(r, c, false, false), 45, 270, 90, light, dark, width);
        ReliefArc(CornerBox(r, c, true, false), 45, 0, 90, light, dark, width);
        ReliefArc(CornerBox(r, c, true, true), 45, 90, 90, light, dark, width);
        ReliefArc(CornerBox(r, c, false, true), 45, 180, 90, light, dark, width);
    }
    const auto side = [](uint32_t color, const Rect& band) {
        // Where two corners meet, as at the ends of an oblong, no straight part is left between
        // them.
        if (DEmptyRect(&band)) return;
        SelectShade(color);
        DPaintRect(&band);
    };
    const auto left = int16_t(r.left + reach), top = int16_t(r.top + reach), right = int16_t(r.right - reach),
               bottom = int16_t(r.bottom - reach);
    side(light, {r.top, left, int16_t(r.top + width), right});
    side(light, {top, r.left, bottom, int16_t(r.left + width)});
    side(dark, {top, int16_t(r.right - width), bottom, r.right});
    side(dark, {int16_t(r.bottom - width), left, r.bottom, right});
}

// Fills a rounded rectangle, with all pixels that its outline takes in.
void PaintRounded(const Rect& r, int32_t corner) {
    if (DEmptyRect(&r)) return;
    // corner may be negative here, when a broad ring has used it up; anything below 2 gives a
    // plain rectangle.
    const int32_t c = std::min({corner, RectWidth(&r), RectHeight(&r)});
    if (c < 2) return DPaintRect(&r);
    for (const bool right : {false, true}) {
        for (const bool bottom : {false, true}) {
            const Rect box = CornerBox(r, c, right, bottom);
            PaintDisc(&box);
        }
    }
    // Two crossed bands fill what the discs leave. For 100 by 20 with corner 20 the reach is 10:
    // the upright band is 80 by 20, the level one 100 by 0, which is skipped.
    const int32_t reach = c / 2;
    Rect upright = r, level = r;
    DInsetRect(&upright, reach, 0);
    DInsetRect(&level, 0, reach);
    for (const Rect& part : {upright, level})
        if (!DEmptyRect(&part)) DPaintRect(&part);
}

// Shades an oval in black and white: gray arcs on one side, from the angle `turn` on, and the outline around it.
void MonoArcs(const Rect& r, int32_t turn, int32_t bevel, const ShapeLook& look) {
    DSelectPen(gGrayPen, 0, 0xFFFFFF);
    if (look.flags & kOtherGraySide) turn += 180;
    // From the inside outwards, each arc is 16 degrees longer than the last: for k = 10 it starts
    // at turn + 40 and spans 20, for k = 0 it starts at turn and spans 180, so the gray tapers
    // off. The limit of 10 keeps the span above 0.
    for (int32_t k = std::min(bevel, 10); k >= 0; k--) {
        const Rect ring = InsetRect(r, k + 1);
        if (!DEmptyRect(&ring)) DFrameArc(&ring, turn + 4 * k, 180 - 16 * k);
    }
    SelectShade(look.frame);
    DFrameArc(&r, 0, 360);
}

// Fills the shape, then lays a ring over its edge. Where no pixels are drawn, fills and some
// frames go to the calls for round rectangles; otherwise PaintRounded and ReliefRing build them
// from discs, bands and arcs.
void DrawRounded(const Rect& given, int32_t corner, const ShapeLook& look, uint32_t fill, int32_t bevel, bool tight,
                 uint32_t extra) {
    Rect r = given;
    const bool inner = look.flags & kInnerShape;
    if (inner) {
        DInsetRect(&r, 1, 1);
        // An inner shape has a fixed corner, whatever the caller worked out from the size.
        corner = tight ? 2 : 6;
        if (DEmptyRect(&r)) return;
    }
    const bool paper = !DDrawsPixels();
    const auto paint = [&] {
        if (!paper) return PaintRounded(r, corner);
        inner ? DPaintRoundRectAlt(&r, corner, corner) : DPaintRoundRect(&r, corner, corner);
    };
    if (look.solid) {
        SelectShade(look.frame);
        return paint();
    }
    if (look.styled && paper && HaveColors(fill, look.frame)) {
        const StyledPen styled(fill, look.frame);
        if (look.flags & kFramedStyle) return DPaintFramedRoundRect(&r, 6, 6);
        DPaintRoundRectStyled(&r, 6, 6, extra & kLevelShape ? 2 : 1);
    } else if (fill != kNoFill) {
        SelectShade(fill, 0xFFFFFF);
        paint();
    }
    // A styled shape that isn't plain gets no ring, even where its fill was drawn without the
    // styled pen.
    if (look.frame == kNoColor || (look.styled && !look.plain)) return;
    if (inner && look.plain && paper) {
        SelectShade(look.frame);
        return DFrameRoundRectAlt(&r, corner, corner);
    }
    Rect core = r;
    // core becomes the part inside the bevel, which is painted again below. The frame is at least
    // one pixel wide.
    const int32_t rings = std::max(InsetByBevel(&core, bevel), 1);
    const uint32_t light = look.mono ? look.frame : look.light, dark = look.mono ? look.frame : look.dark;
    ReliefRing(r, corner, light, dark, rings);
    if (look.flags & kBlackOutline) ReliefRing(r, corner, 0, 0, 1);
    if (rings > 1 && fill != kNoFill) {  // the arcs of the ring are broader than asked for
        SelectShade(fill, 0xFFFFFF);
        // Inner and outer circles share their centre, so the diameter shrinks by two ring widths:
        // corner 10 with 3 rings leaves 4, corner 6 leaves 0, which PaintRounded takes as square.
        PaintRounded(core, corner - 2 * rings);
    }
    // Relief in black and white is a gray line along the bottom and the right, or the top and the
    // left with kOtherGraySide. The lines leave out the corners, and the - 1 finds the last pixel
    // inside, as right and bottom lie just outside.
    if (look.mono && !look.plain) {
        const Rect shade = InsetRect(r, rings);
        if (DEmptyRect(&shade)) return;
        DSelectPen(gGrayPen, 0, 0xFFFFFF);
        const bool other = look.flags & kOtherGraySide;
        const int32_t reach = corner / 2;
        DMoveTo(shade.left + reach, other ? shade.top : shade.bottom - 1);
        DLineTo(shade.right - 1 - reach, other ? shade.top : shade.bottom - 1);
        DMoveTo(other ? shade.left : shade.right - 1, shade.top + reach);
        DLineTo(other ? shade.left : shade.right - 1, shade.bottom - 1 - reach);
    }
}

void DrawRnd(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, int32_t bevel, uint32_t extra, bool tight) {
    if (RefusedShape(r, "DrawRndRect empty rect")) return;
    const PenScope pen;
    // Half of the shorter side, made even so that it can be halved exactly: 100 by 31 gives 15,
    // then 14, and the arcs reach 7 along the sides.
    DrawRounded(*r, std::min(RectWidth(r), RectHeight(r)) / 2 & ~1, ShapeLook(frame, flags), fill, bevel, tight, extra);
}

}  // namespace

// Draws an arc whose outer edge lies on r. On screen the pen straddles its path, so the path moves
// in by half the width, and the pen gets an odd width to have a middle: 4 moves in by 2 and paints
// 5, two pixels on either side.
void DrawBand(const Rect& r, int32_t width, uint32_t color, int32_t start, int32_t extent) {
    if (width <= 1) {
        SelectShade(color);
        return DFrameArc(&r, start, extent);
    }
    const bool onPage = DrawingToPrinter();  // arcs lie within their rectangle there, however broad they are
    const Rect middle = onPage ? r : InsetRect(r, width / 2);
    const StyledPen band(color, color, int16_t(onPage ? width : width | 1));
    DFrameArc(&middle, start, extent);
}
void PaintDisc(const Rect* r) {
    if (DrawingToPrinter()) return DPaintOval(r);
    for (const Point by : {Point{0, 0}, {0, -1}, {-1, 0}, {-1, -1}}) {  // one alone leaves gaps at the upper left
        Rect moved = *r;
        DOffsetRect(&moved, by.h, by.v);
        DPaintOval(&moved);
    }
    DFrameOval(r);
}

// The angle from straight up to the upper right corner, seen from the centre. There the light half
// of an oval ends: at 45 for a square, at 63 for 100 by 50. Without a height it is 45, which
// avoids a division by zero.
int32_t ShadingAngle(const Rect* r) {
    const int32_t height = RectHeight(r);
    return height > 0 ? int32_t(std::atan(double(RectWidth(r)) / height) * 57.2957795) : 45;
}

void DrawOval(const Rect* given, uint32_t frame, uint32_t fill, uint32_t flags, int32_t bevel, uint32_t extra) {
    if (RefusedShape(given, "DrawOval empty rect")) return;
    const PenScope pen;
    const ShapeLook look(frame, flags);
    Rect r = *given;
    const bool inner = flags & kInnerShape;
    if (inner) DInsetRect(&r, 1, 1);
    if (DEmptyRect(&r)) return;
    if (look.solid) {
        SelectShade(frame);
        return PaintDisc(&r);
    }
    const bool paper = !DDrawsPixels();
    if (look.styled && paper && HaveColors(fill, frame)) {
        const StyledPen styled(fill, frame);
        if (flags & kFramedStyle) return DPaintFramedOval(&r);
        DPaintOvalStyled(&r, extra & kLevelShape ? 2 : 1);
    } else if (fill != kNoColor) {
        SelectShade(fill, 0xFFFFFF);
        inner&& paper ? DPaintOvalAlt(&r) : PaintDisc(&r);
    }
    if (look.styled && !look.plain) return;
    if (frame == kNoColor) return;
    const int32_t turn = ShadingAngle(&r);
    // MonoArcs draws the outline as well, so nothing below is needed.
    if (look.mono && !look.plain) return MonoArcs(r, turn, bevel, look);
    Rect core = r;
    const int32_t width = std::max(InsetByBevel(&core, bevel), 1);
    if (look.plain && inner) {
        SelectShade(frame);
        DFrameOvalAlt(&r);
    } else if (width > 1 && fill != kNoColor) {  // draws a broader band, and covers its inner part with the middle
        ReliefArc(r, turn, 0, 360, look.light, look.dark, width);
        SelectShade(fill, 0xFFFFFF);
        PaintDisc(&core);
    } else {
        // Nothing covers the inside of the band here, and DrawBand would widen an even width by
        // one, so the next lower odd width is asked for: 4 becomes 3, 2 becomes 1.
        ReliefArc(r, turn, 0, 360, look.light, look.dark, width - !(width & 1));
    }
    if (flags & kBlackOutline) {
        SelectShade(0);
        DFrameOval(&r);
    }
}

// Draws the band between two ovals, the outer one in r and the inner one inside the bevel.
void DrawOvalFrame(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, int32_t bevel) {
    if (RefusedShape(r, "DrawOvalFrame empty rect")) return;
    const PenScope pen;
    const ShapeLook look(frame, flags);
    Rect inner = *r;
    const int32_t width = InsetByBevel(&inner, bevel);
    // Two discs make the band without arcs: the inner one, in the frame's colour, leaves a rim of
    // the fill.
    if (look.solid) {
        SelectShade(fill, 0xFFFFFF);
        if (fill != kNoColor) PaintDisc(r);
        SelectShade(frame);
        if (frame != kNoColor) PaintDisc(&inner);
    } else if (fill != kNoColor && width >= 2) {
        DrawBand(*r, width, fill, 0, 360);
    }
    if (frame == kNoColor) return;
    uint32_t light = frame, dark = frame;
    if (!look.mono && !(flags & kPlainShape)) DGetHilites(frame, &light, &dark, 0.5, 0.5);
    if (flags & kSunkenShape) std::swap(light, dark);
    ReliefArc(*r, ShadingAngle(r), 0, 360, light, dark);
    // The inner edge slopes the other way, so its colours are swapped: the band looks raised, or
    // sunken after the swap above.
    ReliefArc(inner, ShadingAngle(&inner), 0, 360, dark, light);
}

void DrawHalfOval(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, uint32_t direction) {
    if (RefusedShape(r, "DrawHalfOval empty rect")) return;
    const PenScope pen;
    const ShapeLook look(frame, flags);
    // The half circle lies around its direction: up runs from 270 over the top to 90. Without a
    // flag for up, left or right it is the lower half; if several are set, up goes before left,
    // and left before right.
    const int32_t start = direction & kUpShape ? 270 : direction & kLeftShape ? 180 : direction & kRightShape ? 0 : 90;
    if (look.solid) {
        SelectShade(frame);
        return DPaintArc(r, start, 180);
    }
    // printers would fill it with the frame's colour
    if (flags & kFramedStyle && !look.mono && DDrawsPixels() && HaveColors(fill, frame)) {
        const StyledPen styled(frame, fill);  // half ovals are filled in the back colour, unlike ovals
        return DPaintHalfOval(r);
    }
    if (fill != kNoColor) {
        SelectShade(fill, 0xFFFFFF);
        DPaintArc(r, start, 180);
    }
    if (frame == kNoColor) return;
    if (look.mono && !look.plain) {
        DSelectPen(gGrayPen, 0, 0xFFFFFF);
        for (const int32_t ring : {1, 2}) {
            // Both gray arcs stop two degrees short of the straight side at either end.
            const Rect inner = InsetRect(*r, ring);
            if (!DEmptyRect(&inner)) DFrameArc(&inner, start + 2, 176);
        }
    }
    ReliefArc(*r, ShadingAngle(r), start, 180, look.mono ? frame : look.light, look.mono ? frame : look.dark);
    // The straight side faces the light when the oval's half lies behind it.
    const bool upright = start % 180 == 0, lit = start == 90 || start == 0;
    // The line lies on the half's own pixels: between 0 and 20 the lower half starts at 10 and the
    // upper one ends at 9, hence the - 1 for up and left.
    const int32_t v = (r->top + r->bottom) / 2 - (start == 270), h = (r->left + r->right) / 2 - (start == 180);
    SelectShade(look.mono ? frame : lit ? look.light : look.dark);
    DMoveTo(upright ? h : r->left, upright ? r->top : v);
    DLineTo(upright ? h : r->right - 1, upright ? r->bottom - 1 : v);
}

void DrawRndRect(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, int32_t bevel, uint32_t extra) {
    DrawRnd(r, frame, fill, flags, bevel, extra, false);
}
// Differs from DrawRndRect on inner shapes alone, whose corner is 2 here and 6 there.
void DrawRndRectTight(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, int32_t bevel, uint32_t extra) {
    DrawRnd(r, frame, fill, flags, bevel, extra, true);
}

void DrawOblong(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, int32_t bevel, uint32_t extra) {
    if (RefusedShape(r, "DrawOblong empty rect")) return;
    const int32_t width = RectWidth(r), height = RectHeight(r);
    const bool upright = extra & kUprightShape;
    // An oblong that isn't longer in its own direction has no straight part and becomes an oval.
    // extra isn't passed on, so kLevelShape has no effect there.
    if (upright ? height <= width : width <= height) return DrawOval(r, frame, fill, flags, bevel, 0);
    const PenScope pen;
    // With the whole shorter side as corner the ends are half circles, except on inner shapes,
    // which set their own corner.
    DrawRounded(*r, std::min(width, height), ShapeLook(frame, flags), fill, bevel, false, extra);
}
