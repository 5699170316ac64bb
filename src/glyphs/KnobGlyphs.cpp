// Knobs, slides and push buttons. Raised parts have sides in a lighter and a darker shade; their faces are moved down
// and to the left by their height.
#include <algorithm>
#include <initializer_list>

#include "QXManager/Pens.h"
#include "glyphs/GlyphFamilies.h"

namespace {

constexpr uint32_t kRaised = kPlainOnMono | 0x200, kPressed = kOtherGraySide | kSunkenShape,
                   kEdged = kOtherHalfGray | 0x200;
enum Push : uint32_t { kPushLeft = 0x1000, kPushDown = 0x2000 };  // other values: both directions

// Holds the lighter and the darker shade of one colour, worked out once when the object is made,
// so that a drawing procedure can pick either of them for each edge.
struct Shades {
    explicit Shades(uint32_t color) { DGetHilites(color, &light, &dark, 0.5, 0.5); }
    uint32_t light, dark;
};

void Arc(const Rect& r, uint32_t color, uint32_t back, int32_t start, int32_t extent) {
    DSelectNormPen(color, back);
    DFrameArc(&r, start, extent);
}

// These functions move the rectangle to the place of the cap's face.
void DrawPushCap(Rect* r, uint32_t frame, uint32_t fill, int32_t depth, uint32_t push) {
    const bool mono = DIsBW();
    const Shades frames(frame), fills(fill);
    uint32_t corner = frames.dark;
    const int32_t top = r->top, left = r->left, right = r->right - 1, bottom = r->bottom - 1;
    const PenScope pen;
    // Draws a connected line through the points, one segment fewer than there are points. Without
    // a frame colour there are no edges, though the sides may still be filled.
    const auto edge = [&](uint32_t color, std::initializer_list<Point> points) {
        if (frame == kNoColor) return;
        DSelectNormPen(color, frame);
        DPolyLine(points.begin(), int32_t(points.size()) - 1);
    };
    // A Point holds v before h, so this helper takes the usual h, v order and swaps them.
    const auto at = [](int32_t h, int32_t v) { return Point{int16_t(v), int16_t(h)}; };
    if (depth <= 0) {
        if (push == kPushLeft) corner = frames.light;
    } else if (push == kPushDown) {
        if (!mono && fill != kNoColor) {
            PiccSelectShadePen(fill, true);
            DPaintRect(r);
        }
        // This whole rectangle is drawn only for the strip that stays visible. With a top of 10
        // and a depth of 4 the face starts at 14, and rows 10 to 13 remain as the side.
        DrawRect(r, frame, mono ? fill : kNoColor, kRaised, 1, 0);
        DOffsetRect(r, 0, depth);
    } else if (push == kPushLeft) {
        DrawRect(r, frame, mono ? frame : fills.dark, kRaised, 1, 0);
        DOffsetRect(r, -depth, 0);
        corner = frames.light;
    } else if (depth == 1) {
        // A side one pixel high has no area to fill, so two lines take the place of the polygons.
        edge(frames.light, {at(left, top), at(right, top)});
        edge(frames.dark, {at(right, top), at(right, bottom)});
        DOffsetRect(r, -1, 1);
    } else {
        // The top right corner of the face after the move. For a rectangle from 10 to 30 both ways
        // and a depth of 4, right is 29 and near is h 25, v 14; the moved face spans h 6 to 26 and
        // v 14 to 34, so that is its last pixel in the first row. Both side polygons meet there.
        const Point near = at(right - depth, top + depth);
        // Four corners and the first one again, which closes the outline; DPaintPoly is told 4.
        // The edges below pick their points by index, so the order matters.
        const Point above[] = {at(right, top), near, at(left - depth, top + depth), at(left, top), at(right, top)};
        const Point beside[] = {at(right, top), near, at(right - depth, bottom + depth), at(right, bottom),
                                at(right, top)};
        const auto face = [&](const Point* corners, bool lighter) {
            if (fill == kNoColor) return;
            PiccSelectShadePen(fill, lighter);
            DPaintPoly(corners, 4, 0);
        };
        face(above, true);
        // Only the outer edges are drawn. The point near is left out because the frame of the
        // face, drawn last, passes through it.
        edge(frames.light, {above[0], above[3], above[2]});
        face(beside, false);
        // With equal fill and frame colours, the edge is darkened a second time, as the side
        // itself is already painted in a darker shade of that same colour.
        edge(fill == frame ? Shades(frames.dark).dark : frames.dark, {beside[0], beside[3], beside[2]});
        DOffsetRect(r, -depth, depth);
    }
    DrawRect(r, frame, fill, kRaised, 1, 0);
    if (frame == kNoColor) return;
    // The corner pixel is set after the face, whose frame would otherwise paint over it. The right
    // side of a rectangle is exclusive, hence the 1 taken off.
    DSelectNormPen(corner, 0);
    DSetPixel(r->right - 1, r->top);
}

// Builds the side from many overlapping rings between the base and the face. The first loop walks
// towards the face and draws the light part, the second walks back and draws the dark part. Both
// take the same number of steps, so the rectangle is at its start again before the final move by
// the whole depth.
void DrawRoundPushCap(Rect* r, uint32_t frame, uint32_t fill, int32_t depth, uint32_t push) {
    const int32_t turn = ShadingAngle(r), extent = turn + 90;
    const PenScope pen;
    if (frame != kNoColor) {
        const Shades shades(frame);
        Arc(*r, shades.light, frame, -90, extent);
        Arc(*r, shades.dark, frame, turn, extent);
    }
    const int32_t dh = push == kPushDown ? 0 : -1, dv = push == kPushLeft ? 0 : 1;
    if (fill != kNoColor && depth > 1) {
        // Damaged panels may contain caps of any height.
        constexpr int32_t kMostBands = 64;
        // A depth of 20 gives steps of 1 with bands 3 broad; a depth of 200 gives steps of 4 with
        // bands 9 broad, so 49 rings in each loop. Each loop stays below 64 rings.
        const int32_t step = depth / kMostBands + 1, broad = 2 * step + 1;  // bands overlap, so that there are no gaps
        uint32_t light, dark;
        DCalcHiliteColor(fill, &light, &dark);
        for (int32_t i = step; i < depth; i += step) {
            DOffsetRect(r, step * dh, step * dv);
            DrawBand(*r, broad, light, -90, extent);
        }
        for (int32_t i = step; i < depth; i += step) {
            DrawBand(*r, broad, dark, turn, extent);
            DOffsetRect(r, -step * dh, -step * dv);
        }
    }
    DOffsetRect(r, depth * dh, depth * dv);
    DrawOval(r, frame, fill, kRaised, 1, 0);
}

using BoxProc = void(const Rect*, uint32_t, uint32_t, uint32_t, int32_t, uint32_t);
using CapProc = void(Rect*, uint32_t, uint32_t, int32_t, uint32_t);

// Room for the tallest cap is kept at the left and at the bottom, as far as push moves the face
// there. A 40 by 40 rectangle gives q = 10, so the base loses 7 pixels on each of those sides, and
// the inset of 3 below makes up the rest.
void DrawPush(const Rect* r, uint32_t frame, uint32_t fill, uint32_t option, uint32_t push, BoxProc* body,
              CapProc* cap) {
    const int32_t q = std::min(RectWidth(r) >> 2, RectHeight(r) >> 2);
    Rect base = *r;
    if (push != kPushDown) base.left = int16_t(base.left + q - 3);
    if (push != kPushLeft) base.bottom = int16_t(base.bottom + 3 - q);
    if (DEmptyRect(&base)) return;
    body(&base, frame, fill, kEdged, 1, 0);
    InsetByBevel(&base, 3);
    // The option changes only the height of the cap, not the base: with q = 10 it is 5 for 0x300,
    // 2 for 0x100 and 10 for other values.
    cap(&base, frame, fill, option == 0x300 ? q >> 1 : option == 0x100 ? q >> 2 : q, push);
}

// The slot leaves a strip free at the left and the bottom, as broad as the thumb is high, because
// the cap is moved that way. An upright slider 40 wide has a depth of 5, so its slot starts 5
// pixels from the left.
void DrawSlider(const Rect* r, uint32_t frame, uint32_t fill, bool upright, bool first, uint32_t push) {
    const bool mono = DIsBW();
    const int32_t depth = (upright ? RectWidth(r) : RectHeight(r)) >> 3;
    const Rect slot = {r->top, int16_t(r->left + depth), int16_t(r->bottom - depth), r->right};
    if (fill != kNoColor) DrawRect(&slot, mono ? frame : fill, fill, kPressed, 1, 0);
    Rect thumb = InsetRect(slot, 1);
    // These are references into thumb: setting them below changes the rectangle, and they follow
    // it when DrawPushCap moves it.
    int16_t& near = upright ? thumb.top : thumb.left;
    int16_t& far = upright ? thumb.bottom : thumb.right;
    const int32_t middle = (near + far) >> 1;
    // The thumb takes one half of the slot, less a small gap. From 10 to 50 the middle is 30, so
    // the first half ends at 29 and the second begins at 31.
    first ? far = int16_t(middle - 1) : near = int16_t(middle + 1);
    if (frame == kNoColor || DEmptyRect(&thumb)) return;
    // In colour the thumb is filled with the frame colour to stand out from the slot. In black and
    // white the slot already has that colour, so the thumb takes the fill.
    DrawPushCap(&thumb, frame, mono ? fill : frame, depth, push);
    // Measured and copied after the cap has moved the thumb, so that the bands lie on its face. A
    // span of 40 gives bands at 0 to 20, 10 to 30 and 20 to 40.
    const int32_t span = far - near;
    Rect band = thumb;  // three bands, each half as long as the thumb, and a quarter of it apart
    for (int i = 0; i < 3; i++) {
        (upright ? band.bottom : band.right) = int16_t((upright ? band.top : band.left) + (span >> 1));
        DrawGroove(&band, frame, fill, kRaised, upright ? kLevelShape : kUprightShape);
        (upright ? band.top : band.left) = int16_t((upright ? band.top : band.left) + (span >> 2));
    }
}

}  // namespace

// Draws a shaded rim and then a raised oval over its middle. A height of 40 gives a rim of 6 but
// an inset of 5 for the oval, so the two overlap by a pixel and no gap shows.
void DrawKnob(const Rect* r, uint32_t frame, uint32_t fill) {
    if (RefusedShape(r, "DrawKnob empty rect")) return;
    const int32_t turn = ShadingAngle(r), rim = std::max(2, RectHeight(r) >> 3) + 1;
    const PenScope pen;
    if (DIsBW()) {
        DSelectNormPen(fill, fill);
        DPaintOval(r);
        DSelectNormPen(frame, frame);
        DFrameOval(r);
        const Rect inner = InsetRect(*r, 1);
        if (fill != kNoColor && !DEmptyRect(&inner)) {
            // The gray arcs leave the fill visible from 10 to 20 and from 160 to 170 degrees past
            // turn, which stand for the two ridges of the colour drawing.
            DSelectPen(gGrayPen, 0, 0xFFFFFF);
            DPaintArc(&inner, turn + 20, 140);
            DPaintArc(&inner, turn, 10);
            DPaintArc(&inner, turn + 170, 10);
        }
    } else {
        if (fill != kNoColor) {  // two narrow ridges between light and shadow
            uint32_t light, dark;
            DCalcHiliteColor(fill, &light, &dark);
            // The whole ring comes first, as the next two bands cover all but 20 degrees at each
            // end of the dark half; the ridges are what is left of it.
            DrawBand(*r, rim, fill, 0, 360);
            DrawBand(*r, rim, light, turn + 180, 180);
            DrawBand(*r, rim, dark, turn + 20, 140);
        }
        if (frame != kNoColor) {
            const Shades shades(frame);
            Arc(*r, shades.dark, frame, turn, 180);
            Arc(*r, shades.light, frame, turn + 180, 180);
        }
    }
    const Rect boss = InsetRect(*r, rim - 1);
    if (!DEmptyRect(&boss)) DrawOval(&boss, frame, fill, kRaised, 1, 0);
}

void DrawSquarePush(const Rect* r, uint32_t frame, uint32_t fill, uint32_t option, uint32_t push) {
    if (!RefusedShape(r, "DrawSquarePush empty rect")) DrawPush(r, frame, fill, option, push, DrawRect, DrawPushCap);
}
void DrawRoundPush(const Rect* r, uint32_t frame, uint32_t fill, uint32_t option, uint32_t push) {
    if (!RefusedShape(r, "DrawRoundPush empty rect"))
        DrawPush(r, frame, fill, option, push, DrawOval, DrawRoundPushCap);
}
// Any direction other than kUpShape puts the thumb in the lower half.
void DrawUDSlider(const Rect* r, uint32_t frame, uint32_t fill, uint32_t direction, uint32_t push) {
    if (!RefusedShape(r, "DrawUDSlider empty rect")) DrawSlider(r, frame, fill, true, direction == kUpShape, push);
}
void DrawLRSlider(const Rect* r, uint32_t frame, uint32_t fill, uint32_t direction, uint32_t push) {
    if (!RefusedShape(r, "DrawLRSlider empty rect")) DrawSlider(r, frame, fill, false, direction == kLeftShape, push);
}
