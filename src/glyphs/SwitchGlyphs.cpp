// Switches, lamps and check boxes.
#include <algorithm>

#include "QXManager/Pens.h"
#include "glyphs/GlyphFamilies.h"

namespace {

// Paints switches, lamps and check boxes as stacked shapes, the base first and the smaller parts
// over it. Apart from DrawLEDMark, the entry points test the rectangle before they draw. Both
// lever switches share one helper; both lamps share another, which takes the shape procedure as an
// argument and adds the mark last, and the lamp button builds on the round lamp. Many parts are
// left out when their colour is kNoColor. When DIsBW is true, several parts trade frame and fill
// or use a gray pen, so that they stay distinct without shades.
constexpr uint32_t kRaised = kPlainOnMono | 0x200, kPressed = kOtherGraySide | kSunkenShape,
                   kEdged = kOtherHalfGray | 0x200;
// The two masks share bit 0x800, and a test passes when one bit of the mask is set. So 0x800 means
// lit with a star, 0x400 lit with the arc highlight, and 0x200 alone leaves the lamp unlit and
// without a mark.
constexpr uint32_t kLit = 0xC00, kStar = 0xA00;

using BoxProc = void(const Rect*, uint32_t, uint32_t, uint32_t, int32_t, uint32_t);

// The parameter is a copy, so it can take the dark shade without a change to the caller's colour.
uint32_t DarkShade(uint32_t color) {
    DGetHilites(color, nullptr, &color, 0.5, 0.5);
    return color;
}

// Draws a switch whose lever fills one half of it.
void DrawSwitch(const Rect* r, uint32_t frame, uint32_t fill, bool upright, bool first) {
    const bool mono = DIsBW();
    if (fill != kNoColor) DrawRect(r, mono ? frame : fill, fill, kPressed, 1, 0);
    // The inset leaves a rim of the base visible around the lever.
    Rect lever = InsetRect(*r, 1);
    if (upright) {
        const int32_t middle = (lever.top + lever.bottom) >> 1;
        // The lever stops one short of the middle. With a lever area from 1 to 19 the middle is
        // 10, so the first half ends at 9 and the second starts at 11.
        first ? lever.bottom = int16_t(middle - 1) : lever.top = int16_t(middle + 1);
    } else {
        const int32_t middle = (lever.left + lever.right) >> 1;
        first ? lever.right = int16_t(middle - 1) : lever.left = int16_t(middle + 1);
    }
    // In a very small rectangle the halves can shrink to nothing; then the base stands alone.
    if (frame == kNoColor || DEmptyRect(&lever)) return;
    DrawRect(&lever, frame, mono ? fill : frame, kRaised, 1, upright ? kLevelShape : kUprightShape);
}

// The same procedure draws the housing and the lamp, so both have the same outline.
void DrawLED(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, BoxProc* body) {
    const bool mono = DIsBW();
    if (frame != kNoColor) body(r, frame, mono ? fill : frame, kRaised, 1, 0);
    Rect lamp = *r;
    InsetByBevel(&lamp, 2);
    // Without shades, a lit lamp takes the frame colour inside, which sets it apart from an unlit
    // one.
    body(&lamp, frame, flags & kLit && mono ? frame : fill, kRaised, 1, 0);
    // Bit 0x100 asks for the mark on a lamp that is not lit.
    if (flags & (kLit | 0x100)) DrawLEDMark(&lamp, fill, fill, flags);
}

}  // namespace

void DrawCheckBox(const Rect* r, uint32_t frame, uint32_t fill, uint32_t style) {
    if (RefusedShape(r, "DrawCheckBox empty rect")) return;
    DrawRect(r, frame, fill, style, 1, 0);
    if (frame == kNoColor) return;
    const PenScope pen;
    DSelectNormPen(frame, frame);
    DMoveTo(r->left, r->top);
    // The right and bottom edges lie outside the box, so a box from 0 to 10 has its cross end at
    // 9.
    DLineTo(r->right - 1, r->bottom - 1);
    DMoveTo(r->left, r->bottom - 1);
    DLineTo(r->right - 1, r->top);
}

void DrawCheckBoxArrow(const Rect* r, uint32_t frame, uint32_t fill, uint32_t style) {
    if (RefusedShape(r, "DrawCheckBox empty rect")) return;
    // The two boxes overlap. In a square from 0 to 20 the outer one covers 0 to 17 and the inner
    // one 4 to 19, so the inner one must come second to hide the corner beneath it.
    const Rect outer = {r->top, r->left, int16_t(r->bottom - 3), int16_t(r->right - 3)},
               inner = {int16_t(r->top + 4), int16_t(r->left + 4), int16_t(r->bottom - 1), int16_t(r->right - 1)};
    if (DEmptyRect(&outer) || DEmptyRect(&inner)) return;
    DrawRect(&outer, frame, fill, style, 1, 0);
    DrawRect(&inner, fill, fill, style, 1, 0);
    Point c;
    RectCentroid(&inner, &c);
    const PenScope pen;
    DSelectNormPen(frame, frame);
    // The arrow has a fixed size: a diagonal shaft to its tip at 2, 2 from the centre, then two
    // strokes back from the tip, one up and one to the left.
    DMoveTo(c.h - 4, c.v - 4);
    DLineTo(c.h + 2, c.v + 2);
    DLineTo(c.h + 2, c.v - 1);
    DMoveTo(c.h + 2, c.v + 2);
    DLineTo(c.h - 1, c.v + 2);
}

// A direction other than kUpShape puts the lever in the lower half.
void DrawUDSwitch(const Rect* r, uint32_t frame, uint32_t fill, uint32_t direction) {
    if (!RefusedShape(r, "DrawUDSwitch empty rect")) DrawSwitch(r, frame, fill, true, direction == kUpShape);
}
void DrawLRSwitch(const Rect* r, uint32_t frame, uint32_t fill, uint32_t direction) {
    if (!RefusedShape(r, "DrawLRSwitch empty rect")) DrawSwitch(r, frame, fill, false, direction == kLeftShape);
}

// Draws a toggle switch: a round base, and a lever that points towards the viewer, with the face at its end.
void DrawToggle(const Rect* r, uint32_t frame, uint32_t fill, uint32_t direction) {
    if (RefusedShape(r, "DrawToggle empty rect")) return;
    const int32_t cv = (r->top + r->bottom) >> 1, ch = (r->left + r->right) >> 1;
    const bool upright = direction == kUpShape || direction == kDownShape;
    // The base is half as wide as the space across the lever. A width of 40 gives a radius of 10
    // and an s of 5; s also sets the depth of the face and half the width at the root.
    const int32_t radius = upright ? (ch - r->left) >> 1 : (cv - r->top) >> 1, s = radius >> 1;
    const Rect base = {int16_t(cv - radius), int16_t(ch - radius), int16_t(cv + radius), int16_t(ch + radius)};
    if (!DEmptyRect(&base)) DrawOval(&base, frame, fill, kEdged, 1, 0);
    // These two directions show the lever from its end, as a plain bar through the centre:
    // kUprightShape gives one over the full width, kLevelShape one over the full height.
    if (direction == kUprightShape || direction == kLevelShape) {
        const Rect across = {int16_t(cv - s), r->left, int16_t(cv + s), r->right},
                   along = {r->top, int16_t(ch - s), r->bottom, int16_t(ch + s)};
        const Rect& bar = direction == kUprightShape ? across : along;
        if (!DEmptyRect(&bar)) DrawRect(&bar, frame, fill, kRaised, 1, 0);
        return;
    }
    const bool back = direction == kUpShape || direction == kLeftShape;  // its shadow side is visible
    // The corners are worked out once as distances along and across the lever; this swaps them
    // into v and h for either orientation.
    const auto at = [&](int32_t along, int32_t across) {
        return upright ? Point{int16_t(along), int16_t(across)} : Point{int16_t(across), int16_t(along)};
    };
    const int32_t tip = upright ? (back ? r->top : r->bottom - 1) : (back ? r->left : r->right - 1);
    const int32_t shoulder = back ? tip + s : tip - s, root = upright ? cv : ch, axis = upright ? ch : cv;
    const int32_t first = upright ? r->left : r->bottom - 1, last = upright ? r->right - 1 : r->top;
    // For a level lever "first" is the bottom, so the way inwards is negative. Without the change
    // of sign the sides of the lever would cross.
    const int32_t inwards = upright ? s : -s;
    // In a rectangle 40 wide and 80 high, pointing up, the lever runs from 0, 5 to 15, 40, then to
    // 25, 40 and 39, 5. The face joins it at the shoulder and narrows to 5, 0 and 34, 0. The first
    // corner is repeated to close the outline.
    const Point lever[] = {at(shoulder, first), at(root, axis - inwards), at(root, axis + inwards), at(shoulder, last),
                           at(shoulder, first)};
    const Point face[] = {at(shoulder, first), at(tip, first + inwards), at(tip, last - inwards), at(shoulder, last),
                          at(shoulder, first)};
    const PenScope pen;
    const auto paint = [&](const Point* corners, bool dark) {
        if (fill != kNoColor) {
            if (!dark) {
                DSelectNormPen(fill, 0xFFFFFF);
            } else if (DIsBW()) {
                DSelectPen(gGrayPen, 0, 0xFFFFFF);
            } else {
                PiccSelectShadePen(fill, false);
            }
            DPaintPoly(corners, 4, 0);
        }
        if (frame == kNoColor) return;
        const uint32_t shade = DarkShade(frame);
        // The dark side has its edge darkened twice, so that it still stands out from the darker
        // fill.
        DSelectNormPen(dark ? DarkShade(shade) : shade, frame);
        DPolyLine(corners, 4);
    };
    // Lever and face get opposite values, so exactly one of them is in shadow.
    paint(lever, back);
    paint(face, !back);
    if (frame == kNoColor) return;
    DSelectNormPen(frame, 0);
    // Both outlines meet at these two shoulder corners; the plain frame colour goes there last.
    DSetPixel(face[0].h, face[0].v);
    DSetPixel(face[3].h, face[3].v);
}

// Draws a highlight, or a star with eight rays.
void DrawLEDMark(const Rect* given, uint32_t color, uint32_t back, uint32_t flags) {
    if (color == kNoColor) return;
    const PenScope pen;
    uint32_t light;
    DGetHilites(color, &light, nullptr, 0.5, 0.5);
    DSelectNormPen(light, back);
    Rect r = *given;
    // A lamp of 16 by 16 gives q = 4 and h = 2. A left ray then goes from 2 to 6 with the centre
    // at 8, so the middle of the star stays open.
    const int32_t q = std::min(RectWidth(&r), RectHeight(&r)) >> 2, h = q >> 1;
    if (flags & kStar) {
        const int32_t cv = (r.top + r.bottom) >> 1, ch = (r.left + r.right) >> 1;
        const struct {
            int32_t h, v, toH, toV;
        } rays[] = {{r.left + 2, cv, ch - h, cv},   {r.left + q, r.top + q, ch - h, cv - h},
                    {ch, r.top + 2, ch, cv - h},    {r.right - q - 1, r.top + q, ch + h, cv - h},
                    {r.right - 3, cv, ch + h, cv},  {r.right - q - 1, r.bottom - q - 1, ch + h, cv + h},
                    {ch, r.bottom - 3, ch, cv + h}, {r.left + q, r.bottom - q - 1, ch - h, cv + h}};
        for (const auto& ray : rays) {
            DMoveTo(ray.h, ray.v);
            DLineTo(ray.toH, ray.toV);
        }
        return;
    }
    DInsetRect(&r, q, q);
    DFrameArc(&r, -90, 90);
    // Only the top and left edges move, so the second arc lies just inside the first and makes the
    // highlight thicker.
    r.top++;
    r.left++;
    DFrameArc(&r, -90, 90);
}

void DrawRoundLED(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags) {
    if (!RefusedShape(r, "DrawRoundLED empty rect")) DrawLED(r, frame, fill, flags, DrawOval);
}
void DrawSquareLED(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags) {
    if (!RefusedShape(r, "DrawSquareLED empty rect")) DrawLED(r, frame, fill, flags, DrawRect);
}

void DrawLEDButt(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags) {
    if (RefusedShape(r, "DrawLEDButt empty rect")) return;
    const uint32_t body = !DIsBW() || frame == kNoColor ? frame : fill;
    DrawRect(r, frame, body, kRaised, 1, 0);
    Rect lamp = *r;
    // The lamp gets the upper two thirds; of a height of 30, the lower 10 are left for the key.
    lamp.bottom = int16_t(lamp.bottom - RectHeight(r) / 3);
    InsetByBevel(&lamp, 2);
    DrawRoundLED(&lamp, frame, fill, flags);
    // The key hangs from the lamp's inset edges, so it must be computed after InsetByBevel.
    const Rect key = {int16_t(lamp.bottom + 2), lamp.left, int16_t(r->bottom - 2), lamp.right};
    if (DEmptyRect(&key)) return;
    DrawRect(&key, frame, body, kPlainOnMono | kSunkenShape, 1, 0);
    const Rect cap = InsetRect(key, 1);
    // The cap looks pressed while the lamp is lit.
    if (!DEmptyRect(&cap)) DrawRect(&cap, frame, body, flags & kLit ? kPressed : kEdged, 1, 0);
}
