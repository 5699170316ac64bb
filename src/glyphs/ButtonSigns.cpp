// Buttons and fields that consist of other glyphs, with a sign on them. Signs that are images have numbers above those
// of glyphs; if such an image is missing, the button stays empty.
#include <algorithm>

#include "QXManager/Pens.h"
#include "QXManager/SystemLook.h"
#include "glyphs/Above.h"
#include "glyphs/GlyphFamilies.h"
#include "glyphs/GlyphKinds.h"
#include "glyphs/LineGlyphs.h"
#include "glyphs/RenderedGlyphs.h"

namespace {

// Image numbers of the two button faces, passed to DrawPanelImage.
constexpr int32_t kRaisedFace = 466, kSunkenFace = 470;
// A key with this bit gets a face made from panel images; without it, the system draws the button.
constexpr uint32_t kRenderedButton = 0x800000;
// The first colour is in the low half and the second in the high half, as DrawPanelImage packs
// them; black is the zero in the low half.
constexpr ColorPair kBlackOnWhite = uint64_t{0xFFFFFF} << 32;

// Takes the horizontal coordinate first, whereas a Point is initialised with the vertical one
// first. Both are cut to 16 bits.
Point At(int32_t h, int32_t v) {
    return {int16_t(v), int16_t(h)};
}
// The colour goes in by value and comes back through its own address, so it stays unchanged if the
// call writes nothing.
uint32_t Darker(uint32_t color, double part) {
    DGetHilites(color, nullptr, &color, 0, part);
    return color;
}
// Paints the area first and the border over it. The copy repeats the first corner at its end to
// close the shape. The frame's pen stays selected afterwards, so the draw functions that get here
// hold a PenScope.
template <size_t count>
void Outline(const Point (&corners)[count], uint32_t fill, uint32_t frame) {
    Point closed[count + 1];
    std::copy_n(corners, count, closed);
    closed[count] = corners[0];
    DSelectNormPen(fill, 0xFFFFFF);
    DPaintPoly(closed, count, 1);
    DSelectNormPen(frame, 0);
    DPolyLine(closed, count);
}
// Only kSysOn and kSysPressedOn count as down. A rendered face that is down takes the pressed
// colour for both frame and fill; for the window button that is 0x7F7F7F twice.
void DrawButtonFace(const Glyph& g, uint32_t frame, uint32_t pressed, uint32_t fill) {
    const bool down = g.Variant() == kSysOn || g.Variant() == kSysPressedOn;
    if (!(g.key & kRenderedButton)) return SysDrawPushButton(&g.r, g.Variant());
    DrawPanelImage(down ? kSunkenFace : kRaisedFace, g.r, down ? pressed : frame, down ? pressed : fill);
}
// Answers one request only; kNotAnswered sends the others on to the fields of the GlyphKind. A
// function is needed because the look depends on the key, which the fixed look field can't
// express. Without a state the look is that of the system.
int32_t AnswerButtonLook(uint32_t request, ProcImageState* state, ProcImageParams* params) {
    if (request != kProcLookClass) return kNotAnswered;
    params->result = state && state->key & kRenderedButton ? kRenderedLook : kSystemLook;
    return 0;
}

// A folder with a sheet of paper in it.
void DrawFolder(const Rect& place) {
    constexpr double kShape = 1.64;  // ratio of width to height
    constexpr uint32_t kYellow = 0xFFFF00, kGray = 0x666666;
    const int32_t w = RectWidth(&place), h = RectHeight(&place);
    // The folder starts from the middle half of the place, a quarter being left free on each side.
    int32_t left = place.left + w / 4, right = place.right - w / 4, top = place.top + h / 4,
            bottom = place.bottom - h / 4;
    // The test for h prevents a division by zero. The quotient is an integer, so this branch is
    // for places at least twice as wide as high: they keep the height and derive the width. With
    // 80 by 20 at the origin, top is 5 and bottom 15, half is 8.2, and the folder reaches from 31
    // to 48.
    if (h && w / h > kShape) {
        const double half = 0.5 * kShape * (bottom - top), ch = (place.left + place.right) / 2;
        left = int32_t(ch - half);
        right = int32_t(ch + half);
    } else {
        // Here the width is kept and the height derived: 40 by 40 gives a width of 20, half is
        // about 6.1, and the folder reaches from 13 to 26.
        const double half = 0.5 * (right - left) / kShape, cv = (place.top + place.bottom) / 2;
        top = int32_t(cv - half);
        bottom = int32_t(cv + half);
    }
    const int32_t wide = right - left, high = bottom - top;
    if (wide < 4 || high < 3) return;
    // The right quarter beyond end is left for the front, which leans into it. cut bevels corners
    // and is 0 for folders less than 16 high, whose corners thus stay square.
    const int32_t lid = top + high / 4, cut = high / 16, end = right - wide / 4, middle = (top + bottom) / 2;
    // Clockwise from the tab, which slopes down to the height of the lid.
    const Point folder[] = {At(left + wide / 8, top), At(left + wide / 4, top), At(left + 3 * (wide / 8), lid),
                            At(end - cut, lid),       At(end, lid + cut),       At(end, bottom),
                            At(left + cut, bottom),   At(left, bottom - cut),   At(left, lid)};
    const Point front[] = {At(left + wide / 4, middle), At(right, middle), At(end, bottom), At(left + cut, bottom),
                           At(left + cut, bottom - cut)};
    // The front overlaps the folder's lower half, so it must come second.
    Outline(folder, kYellow, 0);
    Outline(front, kGray, 0);
}

// A window with a grid, from which a part is taken.
void DrawWindow(const Rect& place, bool dimmed) {
    constexpr uint32_t kDarkRed = 0x800000;
    const int32_t m = std::min(RectWidth(&place), RectHeight(&place));
    if (m < 5) return;
    // The window is a square of three quarters of the shorter side, centred in the place; m = 20
    // gives s = 15.
    const int32_t s = (3 * m + 1) / 4, t = (place.top + place.bottom) / 2 - s / 2,
                  l = (place.left + place.right) / 2 - s / 2;
    const auto square = [](int32_t top, int32_t left, int32_t bottom, int32_t right) {
        return Rect{int16_t(top), int16_t(left), int16_t(bottom), int16_t(right)};
    };
    // The extra pixel puts the title's lower border on the first horizontal grid line: with s = 15
    // the title fills rows 0 to 3, and that line is at 3.
    const Rect window = square(t, l, t + s, l + s), title = square(t, l, t + s / 5 + 1, l + s);
    DPaintFramedRect(&window, 0, dimmed ? 0xCCCCCC : 0xFFFFFF);
    DPaintFramedRect(&title, 0, 0x0000FF);
    DSelectNormPen(0, 0);
    const auto line = [](int32_t h, int32_t v, int32_t toH, int32_t toV) {
        DMoveTo(h, v);
        DLineTo(toH, toV);
    };
    // Multiplying before dividing keeps rounding errors from adding up: s = 19 gives lines at 3,
    // 7, 11 and 15, not at 3, 6, 9 and 12. The vertical lines start below the title.
    for (int32_t k = 1; k <= 4; k++) {
        line(l + k * s / 5, t + s / 5, l + k * s / 5, t + s - 1);
        line(l, t + k * s / 5, l + s - 1, t + k * s / 5);
    }
    // Covers the grid's lower right three fifths, so it has to follow the lines. The lighter body
    // drawn next is inset by s / 11, which is 0 for s below 11.
    Rect knob = square(t + 2 * s / 5, l + 2 * s / 5, t + s, l + s);
    RenderGlyph(knob, kDarkRed, 0xFFFFFF, 2);
    DInsetRect(&knob, s / 11, s / 11);
    if (!DEmptyRect(&knob)) RenderGlyph(knob, 0xCCCCCC, 0xFFFFFF, 1);
    // Selected again so that the strokes are black whatever pen RenderGlyph leaves.
    DSelectNormPen(0, 0);
    // Two strokes that meet near the knob's centre. With s = 20 the first runs from (16, 14) to
    // (13, 14), relative to the window, and the second continues from there up to (13, 10).
    const int32_t h = l + 17 * s / 20 - 1, v = t + 7 * s / 10, toH = h - 3 * s / 20;
    line(h, v, toH, v);
    DLineTo(toH, v - s / 5);
}

}  // namespace

void DrawPanelImage(int32_t index, const Rect& r, uint32_t frame, uint32_t fill, const Rect* source) {
    // An empty rectangle is sorted out before the image is even looked up.
    const int32_t image = DEmptyRect(&r) ? 0 : GetPanelImage(index);
    // fill is widened before the shift, since shifting a 32-bit value by 32 is undefined.
    if (image) IDraw(image, source, &r, frame | uint64_t{fill} << 32, kBlackOnWhite);
}

// The key's low byte selects the image, counted from kFirstImage.
constexpr GlyphKind kImageOnButton = {
    .draw =
        [](const Glyph& g) {
            constexpr int32_t kFirstImage = 2053;
            // The border differs from the fill only on black-and-white displays. Without a frame
            // colour the field is still drawn, but no image.
            DrawRect(&g.r, DIsBW() ? g.frame : g.fill, g.fill, g.Flags(), 1, 0);
            const int32_t image = g.frame == kNoColor ? 0 : GetPanelImage(kFirstImage + g.Bevel());
            if (!image) return;
            Rect own, place = InsetRect(g.r, 1);
            IGetRect(image, &own);
            const int32_t wide = RectWidth(&own), high = RectHeight(&own);
            // Draws the image in its own size, rather than stretched.
            if (RectWidth(&place) <= 2 * wide && RectHeight(&place) <= 2 * high) {
                // Half of the spare room goes to each side, an odd pixel to the right or bottom:
                // 20 for an image of 15 leaves 5, split into 2 and 3. An image larger than the
                // place has no spare room and gets all of it.
                const int32_t spareH = std::max(0, RectWidth(&place) - wide),
                              spareV = std::max(0, RectHeight(&place) - high);
                place = {int16_t(place.top + spareV / 2), int16_t(place.left + spareH / 2),
                         int16_t(place.bottom - (spareV + 1) / 2), int16_t(place.right - (spareH + 1) / 2)};
            }
            DrawPanelImage(kFirstImage + g.Bevel(), place, g.frame, g.fill, &own);
        },
};
// Painted in layers: face, image, shade if pressed, lamp. Without a frame colour only the face
// appears. For the monochrome image it uses the series of kImageOnButton with the same low byte.
constexpr GlyphKind kImageOnKnob = {
    .draw =
        [](const Glyph& g) {
            constexpr int32_t kFirstImage = 3083, kPressedShade = 511, kLamp = 404;
            constexpr uint32_t kLampOn = 0x64FF00, kLampOff = 0x1E4B00;
            const bool pressed = g.key & 0x100;
            const uint32_t face = pressed ? Darker(g.fill, 0.3) : g.fill;
            DrawPanelImage(kRaisedFace, g.r, face, face);
            if (g.frame == kNoColor) return;
            if (const int32_t image = GetPanelImage(kFirstImage + g.Bevel())) {
                Rect own, place = InsetRect(g.r, 1);
                // Icons are measured by their mask; other images, and icons whose mask bounds
                // can't be had, by their whole rectangle.
                if (IGetImageType(image) != kIconFamily || IGetIconMaskBounds(image, nullptr, &own))
                    IGetRect(image, &own);
                DScaleRectToFit(&place, &own);
                DrawPanelImage(kFirstImage + g.Bevel(), place, 0, 0xFFFFFF, &own);
            }
            if (pressed) DrawPanelImage(kPressedShade, g.r, 0, 0xFFFFFF);
            // Always 5 by 5 pixels, whatever the size of the button.
            const Rect lamp = {int16_t(g.r.top + 2), int16_t(g.r.left + 2), int16_t(g.r.top + 7),
                               int16_t(g.r.left + 7)};
            const uint32_t light = pressed ? kLampOn : kLampOff;
            DrawPanelImage(kLamp, lamp, light, light);
        },
    .look = kRenderedLook,
    .monoImage = [](uint32_t key, ProcImageParams*) { return GetPanelImage(2053 + int32_t(key & 0xFF)); },
    .answer19 = [](uint32_t) -> uint32_t { return 1; },
};

// The lowest option set wins, and no option at all gives the first image too. Has looks four bits
// higher on black-and-white displays, so there 0x2000 selects 7097.
static int32_t SignOf(const Glyph& g) {
    constexpr int32_t kFirstImage = 7096;
    return GetPanelImage(kFirstImage + (g.Has(0x100) ? 0 : g.Has(0x200) ? 1 : g.Has(0x400) ? 2 : 0));
}
constexpr GlyphKind kImageSign = {
    .draw =
        [](const Glyph& g) {
            // The source is as large as the glyph, so the image is cropped at the right and bottom
            // instead of scaled.
            const Rect part = {0, 0, int16_t(RectHeight(&g.r)), int16_t(RectWidth(&g.r))};
            if (const int32_t image = DEmptyRect(&g.r) ? 0 : SignOf(g))
                IDraw(image, &part, &g.r, kBlackOnWhite, kBlackOnWhite);
        },
    .hit =
        [](const Glyph& g, PackedPoint p) {
            const int32_t image = SignOf(g);
            if (!image) return DPtInRect(p, &g.r) != 0;
            Rect own;
            IGetRect(image, &own);
            // Puts the image's corner on the glyph's, where drawing starts as well, so that hits
            // agree with what is seen.
            DOffsetRect(&own, g.r.left - own.left, g.r.top - own.top);
            return IPtInImage(p, image, &own) != 0;
        },
};

constexpr GlyphKind kFolderButton = {
    .draw =
        [](const Glyph& g) {
            const PenScope pen;
            DrawButtonFace(g, g.frame, g.frame, g.fill);
            DrawFolder(g.r);
        },
    .own = AnswerButtonLook,
};
constexpr GlyphKind kWindowButton = {
    .draw =
        [](const Glyph& g) {
            const PenScope pen;
            DrawButtonFace(g, 0xE2E2E2, 0x7F7F7F, 0xE2E2E2);
            // This bit belongs to the variant, so dimming is tied to the button's state.
            DrawWindow(g.r, g.key & 2);
        },
};

constexpr GlyphKind kDropDownSign = {
    .draw =
        [](const Glyph& g) {
            const PenScope pen;
            const int32_t h = g.Direction() == kRightShape ? g.r.left + 1 : g.r.right - 2;
            const int32_t width = RectWidth(&g.r), height = RectHeight(&g.r);
            if (height > 8)
                DrawChiseledLine(PackPoint(At(h, g.r.top + 3)), PackPoint(At(h, g.r.bottom - 5)), 2, g.frame);
            if (height < 4) return;
            constexpr uint32_t kMark = kNoColor + 6;
            // The upper limit is at least 2 because clamp requires limits in order. Width 18 and
            // height 20 give size 3: a triangle 5 wide and 3 high.
            const int32_t size = std::clamp((width / 3 + 1) / 2, 2, std::max(2, height / 2));
            Point centre;
            RectCentroid(&g.r, &centre);
            Rect triangle;
            DSetRect(&triangle, centre.h - size + 1, centre.v - size / 2, centre.h + size, centre.v - size / 2 + size);
            DrawTri(&triangle, kMark, kMark, kSolidShape, kDownShape);
        },
};
constexpr GlyphKind kPointerSign = {
    .draw =
        [](const Glyph& g) {
            const PenScope pen;
            Point c;
            RectCentroid(&g.r, &c);
            // Only the width determines the size, in both directions.
            const int32_t half = RectWidth(&g.r) / 2, v = c.v - 1, h = c.h - 1;
            const Point down[] = {At(c.h - half, v), At(c.h + half, v), At(c.h, v + half)},
                        right[] = {At(h, c.v - half), At(h, c.v + half), At(h + half, c.v)};
            Outline(g.Direction() == kDownShape ? down : right, 0x9B9BFF, 0);
        },
};
constexpr GlyphKind kPlusMinusSign = {
    .draw =
        [](const Glyph& g) {
            constexpr uint32_t kMark = kNoColor + 0xC;
            const PenScope pen;
            Point c;
            RectCentroid(&g.r, &c);
            const int32_t half = RectWidth(&g.r) / 2, s = half - 1;
            // Extends s pixels to each side of the centre, so its width is odd and the strokes lie
            // in the middle: width 13 gives s = 5 and a box of 11. A width below 2 makes it empty.
            const Rect box = {int16_t(c.v - s), int16_t(c.h - s), int16_t(c.v + half), int16_t(c.h + half)};
            if (DEmptyRect(&box)) return;
            DSelectNormPen(g.fill, 0xFFFFFF);
            DPaintRect(&box);
            DSelectNormPen(g.frame, 0);
            DFrameRect(&box);
            DSelectNormPen(kMark, 0);
            DMoveTo(c.h - s / 2, c.v);
            DLineTo(c.h + s / 2, c.v);
            // The right direction adds the upright stroke, making a plus; others keep the minus.
            if (g.Direction() != kRightShape) return;
            DMoveTo(c.h, c.v - s / 2);
            DLineTo(c.h, c.v + s / 2);
        },
};
constexpr GlyphKind kDottedBox = {
    .draw =
        [](const Glyph& g) {
            const PenScope pen;
            if (g.fill != kNoColor && RectWidth(&g.r) > 1 && RectHeight(&g.r) > 1) {
                DSelectNormPen(g.fill, 0xFFFFFF);
                DPaintRect(&g.r);
            }
            if (g.frame == kNoColor) return;
            PenState state = {};
            state.fore = g.frame;
            // The pattern needs a real second colour, so white stands in for none.
            state.back = g.fill == kNoColor ? 0xFFFFFF : g.fill;
            const int32_t dots = DNewPen(gGrayPen, kPenFore | kPenBack, &state);
            if (!dots) return;
            DSelectPen(dots, 0, 0xFFFFFF);
            DFrameRect(&g.r);
            // The dotted pen is deselected before it is destroyed.
            DSelectNormPen(0, 0);
            DDestroyPen(dots);
        },
    .solidity = Solidity::kWhenColored,
    .answer19 = [](uint32_t) -> uint32_t { return 2; },
};
