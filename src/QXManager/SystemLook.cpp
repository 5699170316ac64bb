/*
 * Draws buttons, check boxes, sliders, progress bars, fields, tabs and button text in the
 * desktop's colours. Colours are passed on as numbers counted up from kNoColor, so the drawing
 * routines called here must understand them. The small helpers Paint, Lines, Fill, FillAndFrame
 * and Dither select a pen and leave it selected; the public functions that use them hold a
 * PenScope meanwhile. Shapes are built from the outside in or from the back to the front, so the
 * order of calls decides which colour remains where two overlap. Nothing is kept from one call to
 * the next: rectangle, state and direction come with each call.
 */
#include "QXManager/SystemLook.h"

#include <algorithm>
#include <initializer_list>

#include "QXManager/DrawProcs.h"
#include "QXManager/Pens.h"
#include "QXManager/ScrollBars.h"
#include "QXManager/ShapesPriv.h"
#include "QXManager/TextRecord.h"
#include "mgcore/DebugStream.h"

namespace {

// Marks an index as a system colour rather than an RGB value. Index 0 would be kNoColor itself and
// so can't be used for a colour.
constexpr uint32_t Sys(uint32_t index) {
    return kNoColor + index;
}
// System colours of the desktop's look.
constexpr uint32_t kDark = Sys(3), kLight = Sys(4), kShadow = Sys(5), kGlyph = Sys(6), kBar = Sys(8), kField = Sys(0xA),
                   kTab = Sys(0xB), kMark = Sys(0xC), kFace = Sys(0x15), kTrack = Sys(0x16), kDarker = Sys(0x35),
                   kLighter = Sys(0x36);

// True tells the caller to stop. The pointer is tested before DEmptyRect sees it, and both cases
// leave the same message.
bool Refused(const Rect* r) {
    if (r && !DEmptyRect(r)) return false;
    DbgMsg(kDWarnInternal) << "Null or empty rectangle";
    return true;
}
// An empty rectangle returns before the pen is selected, so callers can't count on this pen
// afterwards and select their own for what they draw next.
void Paint(const Rect& r, uint32_t color) {
    if (DEmptyRect(&r)) return;
    DSelectNormPen(color, 0xFFFFFF);
    DPaintRect(&r);
}
// The vertical number comes first, so the lists below read as row, column, while DMoveTo and
// DLineTo take the horizontal one first.
struct At {  // like a Point, with room for any numbers
    int32_t v, h;
};
// Draws one open line through the points, which must be at least one, as the first is read
// unasked. A closed outline has to name its first point again.
void Lines(uint32_t color, std::initializer_list<At> points) {
    DSelectNormPen(color, 0);
    const At* last = points.begin();
    DMoveTo(last->h, last->v);
    for (const At* p = last + 1; p != points.end(); p++) DLineTo(p->h, p->v);
}
// Takes at most 8 entries, the repeated corner included, because the array is fixed. DPaintPoly
// gets the number without the repeated one: 6 for the check mark's 7 entries.
void Fill(std::initializer_list<At> corners) {  // the last corner is the first again
    Point points[8];
    int32_t count = 0;
    for (const At& p : corners) points[count++] = {int16_t(p.v), int16_t(p.h)};
    DPaintPoly(points, count - 1, 1);
}
// The fill comes first because the frame is drawn within the same rectangle and would be painted
// over.
void FillAndFrame(const Rect& r, uint32_t fill, int32_t style) {
    Paint(r, fill);
    DrawFrameStyle(&r, style);
}
void Dither(const Rect& r, uint32_t fore, uint32_t back) {
    if (!DEmptyRect(&r)) PaintDithered(&r, fore, back);
}

}  // namespace

void SysDrawRadioButton(const Rect* r, int32_t state) {
    if (!r || DEmptyRect(r)) {
        DbgMsg(kDPrintf) << "DrawSystem radio empty rect";
        return;
    }
    const PenScope pen;
    // A state outside the four known ones gives a bare ring, one pixel broad, without field or
    // dot.
    const bool filled = state >= kSysOff && state <= kSysPressedOn;
    // Each pair of half circles closes a ring. The broad pair comes first and the narrow pair
    // covers its outer pixel, which leaves two shades on a filled button; in the other order the
    // narrow pair would vanish.
    const struct {
        int32_t width;
        uint32_t color;
        int32_t start;
    } arcs[] = {{filled ? 3 : 1, kFace, 45}, {filled ? 3 : 1, kDark, 225}, {1, kLight, 45}, {1, kShadow, 225}};
    for (const auto& arc : arcs) DrawBand(*r, arc.width, arc.color, arc.start, 180);
    if (!filled) return;
    // The dot is inset by a third of what the ring leaves, but by at least 4. A button of 22
    // pixels gives (22 - 4) / 3 = 6 and a dot of 10; one of 13 gives 3, raised to 4, and a dot of
    // 5. At 8 pixels nothing is left of the dot, hence the test before it is painted.
    const Rect field = InsetRect(*r, 2),
               dot = InsetRect(*r, std::max((std::min(RectHeight(r), RectWidth(r)) - 4) / 3, 4));
    DSelectNormPen(state >= kSysPressedOff ? kFace : kField, 0xFFFFFF);
    if (!DEmptyRect(&field)) PaintDisc(&field);
    DSelectNormPen(kMark, 0);
    // The lowest bit means on, in kSysOn and kSysPressedOn alike; from kSysPressedOff upwards the
    // button is pressed.
    if (state & 1 && !DEmptyRect(&dot)) PaintDisc(&dot);
}

// The size comes from the width alone, and the mark is centred in the rectangle. With a width of
// 18, a is 2 and b is 6: the short arm starts 6 left of the centre, the bend lies 6 below it, and
// the long arm ends 6 above and 6 to the right. The mark thus takes two thirds of the width in
// both directions.
void SysDrawCheckMark(const Rect* r) {
    const float a = float(RectWidth(r)) / 9, b = float(RectWidth(r)) / 3;
    Point c;
    RectCentroid(r, &c);
    const auto at = [&](float v, float h) { return At{int32_t(float(c.v) + v), int32_t(float(c.h) + h)}; };
    const PenScope pen;
    DSelectNormPen(kMark, 0);
    Fill({at(-a, -b), at(a, -a), at(-b, b), at(-a, b), at(b, -a), at(a, -b), at(-a, -b)});
}
void SysCheckMarkSize(int32_t* width, int32_t* height) {
    *width = *height = 10;
}
// The frame is drawn last, over the field and the mark. A pressed box has its inside painted again
// in the face colour before the mark is put on it.
void SysDrawCheckBox(const Rect* r, int32_t state) {
    const PenScope pen;
    DrawRect(r, kNoColor, kField, kPlainOnMono, 0, 0);
    const Rect inner = InsetRect(*r, 2);
    if (state == kSysPressedOff || state == kSysPressedOn) Paint(inner, kFace);
    Rect mark = inner;  // as large as the box is high: a broad box has the mark in its middle
    // An inside of 30 by 10 gives (30 - 10) / 2 = 10 on both sides, so the mark gets the middle 10
    // pixels. SysDrawCheckMark needs this because it looks only at the width.
    if (const int32_t beside = (RectWidth(&inner) - RectHeight(&inner)) / 2; beside > 0)
        DInsetRect(&mark, int16_t(beside), 0);
    if (state == kSysOn || state == kSysPressedOn) SysDrawCheckMark(&mark);
    DrawFrameStyle(r, kSunkenFrame);
}
void SysDrawSquareMark(Rect* r, bool gray) {
    if (DEmptyRect(r)) return;
    const PenScope pen;
    FillAndFrame(*r, gray ? kFace : kField, kSunkenFrame);
    // The caller's rectangle is changed here, after the frame is drawn, and then holds the mark's
    // place. If it was too small for that, it is empty now and Paint does nothing.
    DInsetRect(r, 3, 3);
    Paint(*r, kMark);
}

void SysDrawPushButton(const Rect* r, int32_t state) {
    // Indexed by state. Any other state gets the face but no frame.
    static constexpr int32_t styles[] = {kRaisedFrame2, kPressedFrame, kPlainFrame2, kPlainFrame};
    DIsBW() ? DrawRect(r, 0, 0xFFFFFF, kPlainOnMono, 2, 0) : DrawRect(r, kNoColor, kFace, 0, 0, 0);
    if (state >= 0 && state < 4) DrawFrameStyle(r, styles[state]);
}

// Draws an outline with cut corners, a face, and a bevel between the two. States 1 and 2 swap the
// two bevel colours of states 0 and 3; a state outside 0 to 3 looks like 0.
void SysDrawButtonFrame(const Rect* r, int32_t state, bool arrow) {
    static constexpr struct {
        uint32_t face, first, second;
    } kLooks[] = {{Sys(0x1D), Sys(0x21), Sys(0x22)},
                  {Sys(0x1E), Sys(0x22), Sys(0x21)},
                  {Sys(0x1F), Sys(0x22), Sys(0x21)},
                  {Sys(0x20), Sys(0x21), Sys(0x22)}};
    const auto& look = kLooks[state > 0 && state < 4 ? state : 0];
    const int32_t top = r->top, left = r->left, right = r->right, bottom = r->bottom - 1;
    const PenScope pen;
    Lines(0, {{top, left + 1},
              {top, right - 1},
              {top + 1, right},
              {bottom - 1, right},
              {bottom, right - 1},
              {bottom, left + 1},
              {bottom - 1, left},
              {top + 1, left}});
    // With a button 20 high and 60 wide at 0, 0, the outline runs along rows 0 and 19, and inner
    // becomes top 1, left 1, bottom 18, right 59. The second bevel line then runs on row 18 and
    // column 59, right beside the outline.
    Rect inner = *r;
    inner.bottom--;
    DInsetRect(&inner, 1, 1);
    Paint(inner, look.face);
    Lines(look.first, {{inner.bottom - 1, inner.left}, {inner.top, inner.left}, {inner.top, inner.right - 1}});
    Lines(look.second, {{inner.bottom, inner.left + 1}, {inner.bottom, inner.right}, {inner.top + 1, inner.right}});
    if (!arrow) return;
    // The arrow is 3 high and 5 wide, and stays 3 pixels from the inner right edge however broad
    // the button is.
    const int32_t centre = (inner.top + inner.bottom) / 2;
    const Rect triangle = {int16_t(centre - 1), int16_t(inner.right - 8), int16_t(centre + 2),
                           int16_t(inner.right - 3)};
    DrawTri(&triangle, 0, 0, kPlainShape | kPlainOnMono | kSolidOnMono, kDownShape);
}

void SysDrawArrowButton(const Rect* r, int32_t state, bool back, bool vertical) {
    if (!r) {
        DbgMsg(kDWarnInternal) << "Null rect";
        return;
    }
    const PenScope pen;
    DrawFrameStyle(r, state == 1 ? kSunkenFrame : kRaisedFrame);
    const Rect field = InsetRect(*r, 2);
    Paint(field, kFace);
    // The triangle is 2 * size - 1 long at its base, an odd number, so that its tip lies over the
    // middle. A field of 12 by 12 gives min((6 + 1) / 2, 6) = 3: an arrow up or down is 5 wide and
    // 3 high, one to the side 3 wide and 5 high.
    const int32_t size = std::min((RectWidth(&field) / 2 + 1) / 2, RectHeight(&field) / 2);
    Point c;
    RectCentroid(&field, &c);
    const int32_t high = vertical ? size : 2 * size - 1, wide = vertical ? 2 * size - 1 : size;
    Rect triangle;
    DSetRect(&triangle, c.h - wide / 2, c.v - high / 2, c.h - wide / 2 + wide, c.v - high / 2 + high);
    // A field less than 2 pixels high gives size 0 and so no triangle.
    if (DEmptyRect(&triangle)) return;
    DrawTri(&triangle, kGlyph, kGlyph, kPlainShape | kPlainOnMono,
            vertical ? (back ? kUpShape : kDownShape) : (back ? kLeftShape : kRightShape));
}

void SysDrawProgressChunks(const Rect* r, bool vertical) {
    if (!r) {
        DbgMsg(kDWarnInternal) << "Null or empty rectangle";
        return;
    }
    if (DEmptyRect(r)) return;
    const PenScope pen;
    Paint(*r, kTrack);
    // A chunk is half as long as the bar is thick, plus 1, with gaps of 2. A bar 12 high has
    // chunks of 7 that start at 1, 10, 19 and so on; the last is cut off at the end of the bar.
    const int32_t length = (vertical ? RectWidth(r) : RectHeight(r)) / 2 + 1;
    for (int32_t at = 1; at < (vertical ? RectHeight(r) : RectWidth(r)); at += length + 2) {
        Rect chunk = *r;
        // Upright bars fill from the bottom, so at is counted back from the lower edge.
        if (vertical) {
            chunk.bottom = int16_t(r->bottom - at);
            chunk.top = int16_t(std::max<int32_t>(chunk.bottom - length, r->top));
        } else {
            chunk.left = int16_t(r->left + at);
            chunk.right = int16_t(std::min<int32_t>(chunk.left + length, r->right));
        }
        Paint(chunk, kBar);
    }
}

// Draws a five-cornered pointer: first its face as one polygon, then two lines along each edge.
// back turns the tip up or to the left.
void SysDrawSliderPointer(const Rect* r, bool dithered, bool back, bool vertical) {
    if (Refused(r)) return;
    const int32_t t = r->top, l = r->left, b = r->bottom, e = r->right;
    const int32_t third = (vertical ? RectHeight(r) : RectWidth(r)) / 3,
                  half = (vertical ? RectWidth(r) : RectHeight(r)) / 2;
    // The corners, clockwise on the screen from the upper left; the place of the tip depends on the direction.
    At p[5];
    // All four lists go the same way round, so that neighbours in p are the ends of an edge. For a
    // pointer to the right, 10 high and 21 wide at 0, 0, third is 7 and half is 5: its shoulders
    // lie at column 14 and its tip at row 5, column 19. The pointer to the left has its shoulders
    // at column 6, the mirror image within columns 0 to 20.
    if (vertical) {
        const At up[] = {
            {t - 1 + third, l + 2}, {t + 1, l + half}, {t - 1 + third, e - 2}, {b - 2, e - 2}, {b - 2, l + 2}};
        const At down[] = {{t + 2, l + 2}, {t + 2, e - 2}, {b - third, e - 2}, {b - 2, l + half}, {b - third, l + 2}};
        std::copy_n(back ? up : down, 5, p);
    } else {
        const At toLeft[] = {
            {t + 2, l - 1 + third}, {t + 2, e - 2}, {b - 2, e - 2}, {b - 2, l - 1 + third}, {t + half, l + 2}};
        const At toRight[] = {
            {t + 2, l + 2}, {t + 2, e - third}, {t + half, e - 2}, {b - 2, e - third}, {b - 2, l + 2}};
        std::copy_n(back ? toLeft : toRight, 5, p);
    }
    const PenScope pen;
    PenState state = {};
    state.fore = kLight;
    state.back = kFace;
    // If no pen can be made, gray is 0 and the plain face colour is used instead.
    const int32_t gray = dithered ? DNewPen(gGrayPen, kPenFore | kPenBack, &state) : 0;
    gray ? DSelectPen(gray, 0, 0xFFFFFF) : DSelectNormPen(kFace, 0xFFFFFF);
    Fill({p[0], p[1], p[2], p[3], p[4], p[0]});
    if (gray) {
        // The gray pen must not be the selected one when it is destroyed.
        DSelectNormPen(0, 0);
        DDestroyPen(gray);
    }
    // Draws the edges: light falls from above and the left.
    Point centre;
    RectCentroid(r, &centre);
    for (int i = 0; i < 5; i++) {
        const At from = p[i], to = p[(i + 1) % 5];
        // An edge is lit if its middle lies above and left of the slanting line through the
        // centre. Both sides are doubled to avoid halving. In the example above with the centre at
        // 5, 10, the limit is 30: the upper edge adds up to 2 + 2 + 2 + 14 = 20 and is lit, the
        // lower one to 32 and is not.
        const bool lit = from.v + to.v + from.h + to.h < 2 * (centre.v + centre.h);
        // Moves a point one pixel towards the centre in each direction; a coordinate already level
        // with the centre stays.
        const auto inwards = [&](At at) {
            return At{at.v + (at.v < centre.v) - (at.v > centre.v), at.h + (at.h < centre.h) - (at.h > centre.h)};
        };
        Lines(lit ? kLight : kShadow, {inwards(from), inwards(to)});
        Lines(lit ? kLighter : kDarker, {from, to});
    }
}

void SysDrawWhiteField(const Rect* r) {
    SysDrawFieldWithFill(r, kField);
}
void SysDrawFieldWithFill(const Rect* r, uint32_t fill) {
    const PenScope pen;
    FillAndFrame(*r, fill, kSunkenFrame);
}
void SysDrawFrame69(const Rect* r) {
    DrawFrameStyle(r, kMixedFrame);
}
void SysDrawTrackFace(const Rect* r, bool dithered) {
    if (Refused(r)) return;
    const PenScope pen;
    DrawFrameStyle(r, kRaisedFrame2);
    const Rect inner = InsetRect(*r, 2);
    dithered ? Dither(inner, kTrack, kLight) : Paint(inner, kTrack);
}
void SysDrawTrackRect(const Rect* r) {
    if (Refused(r)) return;
    const PenScope pen;
    FillAndFrame(*r, kFace, kRaisedFrame);
}
void SysDrawDitheredBar(const Rect* r) {
    if (Refused(r)) return;
    const PenScope pen;
    Dither(*r, kLight, kFace);
    // Gives the lowest row one even colour, over the dithering.
    Lines(kFace, {{r->bottom - 1, r->left}, {r->bottom - 1, r->right - 1}});
}
// Draws only the border and leaves the inside as it is. The light line comes after the shadow and
// ends the lower left and upper right corners. Of the inner dark line just one side is drawn: the
// left one if vertical, otherwise the upper one.
void SysDrawSunkenBorder(const Rect* r, bool vertical) {
    if (Refused(r)) return;
    const int32_t t = r->top, l = r->left, b = r->bottom, e = r->right;
    const PenScope pen;
    Lines(kShadow, {{t, e - 2}, {t, l}, {b - 2, l}});
    Lines(kLight, {{b - 1, l}, {b - 1, e - 1}, {t, e - 1}});
    Lines(kLighter, {{b - 2, l + 1}, {b - 2, e - 2}, {t + 1, e - 2}});
    Lines(kDarker, {{t + 1, l + 1}, vertical ? At{b - 3, l + 1} : At{t + 1, e - 3}});
}
void SysDrawSunkenWell(const Rect* r, bool vertical) {
    if (Refused(r)) return;
    const int32_t t = r->top, l = r->left, b = r->bottom, e = r->right;
    const PenScope pen;
    // vertical counts as 0 or 1 here and ends the shadow one row higher. The light line starts in
    // the lower left corner and is drawn later, so it wins there.
    Lines(kShadow, {{t, e - 1}, {t, l}, {b - 1 - vertical, l}});
    Lines(kLight, {{b - 1, l}, {b - 1, e - 1}, {t, e - 1}});
    Paint(InsetRect(*r, 1), kTrack);
}
void SysDrawFilledRect6(const Rect* r) {
    SysPaintRect(r, kGlyph);
}
void SysPaintRect(const Rect* r, uint32_t color) {
    if (Refused(r)) return;
    const PenScope pen;
    Paint(*r, color);
}
void SysDrawBevelFace(const Rect* r, int32_t state) {
    const bool pressed = state == 1 || state == 3 || state == 10;
    SBarDrawButtonFace(r, pressed ? kShadow : kLight, pressed ? kLight : kShadow, pressed, kArrowDown, Sys(0xD),
                       Sys(0x1F));
}
void SysDrawArrowFace(const Rect* r, bool pressed, int32_t direction) {
    // Directions 2 to 5 stand for up, down, left and right; the others, and numbers outside the
    // table, show no arrow.
    static constexpr int32_t arrows[] = {kNoArrow,   kNoArrow,    kArrowUp, kArrowDown,
                                         kArrowLeft, kArrowRight, kNoArrow, kNoArrow};
    if (Refused(r)) return;
    SBarDrawButtonFace(r, pressed ? kShadow : kLight, pressed ? kLight : kShadow, pressed,
                       direction >= 0 && direction < 8 ? arrows[direction] : kNoArrow, kGlyph, kFace);
}

void SysDrawScrollBox(const Rect* r, bool field) {
    if (Refused(r)) return;
    const PenScope pen;
    field ? FillAndFrame(*r, kField, kSunkenFrame) : DrawFrameStyle(r, kSunkenFrame);
    Rect box = InsetRect(*r, 2);
    // Only the right end of a field is the button, as broad as a scroll bar.
    if (field) box.left = int16_t(box.right - gScrollBarSizes.h);
    Point c;
    RectCentroid(&box, &c);
    // A box that has become too thin is widened to 2 pixels around its old centre, so that a
    // button can still be seen.
    if (RectWidth(&box) < 2) DSetRect(&box, c.h - 1, box.top, c.h + 1, box.bottom);
    if (RectHeight(&box) < 2) DSetRect(&box, box.left, c.v - 1, box.right, c.v + 1);
    FillAndFrame(box, kFace, kRaisedFrame);
    SBarDrawArrowGlyph(&box, kArrowDown, kGlyph, false);
}
void SysDrawShapeByKey(const Rect* r, uint32_t frame, uint32_t fill, uint32_t key) {
    if (Refused(r)) return;
    const PenScope pen;
    const bool boxed = key & kBlackOutline, solid = key & kSolidShape;
    // Without either shape flag the mark is a whole button: face, frame and the scroll bar's
    // arrow. Otherwise it is a triangle, with a box behind it if kBlackOutline is set.
    if (!(key & (kPlainShape | kSolidShape))) {
        Paint(*r, fill);
        if (key & 0x200) {
            DrawFrameStyle(r, kRaisedFrame);
        } else {
            DSelectNormPen(frame, 0);
            DFrameRect(r);
        }
        return SBarDrawArrowGlyph(r, kArrowDown, frame, false);
    }
    if (boxed) {
        Paint(*r, solid ? frame : fill);
        DSelectNormPen(frame, 0);
        DFrameRect(r);
    }
    // In a 16 by 16 rectangle the boxed triangle covers rows 5 to 10 and columns 4 to 12, the
    // other one rows 6 to 10 and columns 2 to 14.
    const int32_t high = boxed ? 5 : 4, margin = boxed ? 4 : 2, top = (r->top + r->bottom - high) / 2;
    Rect triangle;
    DSetRect(&triangle, r->left + margin, top, r->right - margin, top + high);
    // A solid shape swaps the colours: its box is painted with frame, so the triangle must take
    // fill to stand out.
    const uint32_t color = solid ? fill : frame;
    if (!DEmptyRect(&triangle)) DrawTri(&triangle, color, color, kPlainShape | kPlainOnMono | kSolidOnMono, kDownShape);
}
void SysDrawTabPart(const Rect* r, uint32_t flags, uint32_t direction) {
    DrawTab(r, kTab, kTab, flags, direction);
}
void SysDrawPageTab(const Rect* r, int32_t kind, uint32_t side) {
    DrawTab(r, kTab, kTab, kind, side, false);
}
void SysDrawShadedRect(const Rect* r, uint32_t flags, int32_t bevel, uint32_t extra, int32_t kind) {
    const bool mono = DIsBW();
    DrawRectShaded(r, mono ? 0 : kTab, mono ? 0xFFFFFF : kTab, flags, bevel, extra, kind);
}

int32_t SysFocusMetrics(SystemFocus focus, Rect* r, int32_t* width, int32_t* height) {
    if (focus == kFocusInside && r) DInsetRect(r, 4, 4);
    // Serves as the breadth and also as the answer whether there is a frame at all, which
    // SysDrawFocusFrame relies on.
    const int32_t metric = focus != kNoFocusFrame;
    if (width) *width = metric;
    if (height) *height = metric;
    return metric;
}
void SysDrawFocusFrame(SystemFocus focus, const Rect* r) {
    Rect frame = *r;
    if (!SysFocusMetrics(focus, &frame, nullptr, nullptr) || DEmptyRect(&frame)) return;
    const PenScope pen;
    DSelectNormPen(0, 0);
    DFrameRect(&frame);
}

// Colours and moves a duplicate, so that the caller's record keeps its own colours and place. If
// there is no duplicate, the text is drawn as it is, without the look of its state.
void SysDrawTextInLook(TextRecord* text, int32_t state) {
    if (!text) return;
    // The states here are not those of SystemState: 1 and 2 are the ones that move the text.
    const bool pressed = state == 1 || state == 2;
    // State 1 gives Sys(0x1A); states outside 0 to 3 use Sys(0x19).
    const uint32_t color = Sys(0x19) + uint32_t(state >= 0 && state < 4 ? state : 0), none = kNoColor;
    uint32_t own;
    TGetFontAndColor(text, &own, nullptr);
    TextRecord* const copy = TDuplicate(text, false);
    if (!copy) return DDrawTextRecPlain(text);
    if (own != color) TSetRangeColor(copy, &color, 0, INT32_MAX);
    TSetFontAndColor(copy, nullptr, &none, false);
    if (pressed) TOffset(copy, {1, 1});
    DDrawTextRecPlain(copy);
    TDispose(copy);
}
uint32_t SysTextColorForState(int32_t state) {
    return Sys(state == 5 ? 0x33 : 0x34);
}
uint32_t SysFrameColorForState(int32_t state) {
    return Sys(0x27) + uint32_t(state >= 0 && state < 4 ? state : 0);
}
