// Triangles, buttons with arrows, and the parts of the flat style.
#include <algorithm>
#include <cmath>

#include "QXManager/DrawProcs.h"
#include "QXManager/Pens.h"
#include "glyphs/GlyphFamilies.h"
#include "mgcore/DebugStream.h"

namespace {

// Shared by the circles of the radio button and the error status, so that both have the same
// style.
constexpr uint32_t kFlatRound = kInnerShape | kPlainShape;

// The shift rounds down on both sides of zero: edges -3 and 0 give -2, where a division would give
// -1. A glyph thus keeps its place relative to its rectangle when it scrolls past the origin.
struct Middle {
    explicit Middle(const Rect& r) : h((r.left + r.right) >> 1), v((r.top + r.bottom) >> 1) {}
    Rect Around(int32_t width, int32_t height) const {
        Rect r;
        DSetRectCtr(&r, h, v, width, height);
        return r;
    }
    int32_t h, v;
};
// Point stores the vertical coordinate first. This lets callers write h before v, and narrows both
// to 16 bits.
Point At(int32_t h, int32_t v) {
    return {int16_t(v), int16_t(h)};
}
bool IsVertical(uint32_t direction) {
    return direction & kUprightShape;
}
void FillTriangle(Point a, Point b, Point c, uint32_t color) {
    // The first corner is repeated to close the outline, but the count given to DFillPoly is the
    // number of sides, 3. The other polygons here follow the same rule.
    const Point corners[] = {a, b, c, a};
    const PenScope pen;
    DSelectNormPen(color, 0);
    DFillPoly(corners, 3, 0);
}
void Line(int32_t h, int32_t v, int32_t toH, int32_t toV) {
    DMoveTo(h, v);
    DLineTo(toH, toV);
}
// The parameter is a copy and also serves as the output, so the caller's color doesn't change. The
// null skips the lighter color.
uint32_t Shadow(uint32_t color, double by) {
    DGetHilites(color, nullptr, &color, 0, by);
    return color;
}
// Picks white or a dark gray, whichever stands out more from the fill.
uint32_t MarkOn(uint32_t fill) {
    return DMostDistinctColor(0xFFFFFF, 0x2B3033, fill);
}

}  // namespace

// Gives the half of the rectangle whose right angle lies at the top left for up, bottom right for
// down, bottom left for left, and top right otherwise. The right angle isn't at a fixed index: it
// is out[1] for up and down, out[0] for left and out[2] for right. A refused rectangle returns
// false and leaves `out` unwritten.
bool MakeRightTri(const Rect* r, uint32_t direction, Point out[3]) {
    if (RefusedShape(r, "MakeRightTri empty rect")) return false;
    // Right and bottom are exclusive, so a rectangle from 0 to 10 has its last corner at 9.
    const Point topLeft = At(r->left, r->top), topRight = At(r->right - 1, r->top),
                bottomLeft = At(r->left, r->bottom - 1), bottomRight = At(r->right - 1, r->bottom - 1);
    const auto set = [&](Point a, Point b, Point c) { out[0] = a, out[1] = b, out[2] = c; };
    if (direction & kUpShape) {
        set(bottomLeft, topLeft, topRight);
    } else if (direction & kDownShape) {
        set(topRight, bottomRight, bottomLeft);
    } else if (direction & kLeftShape) {
        set(bottomLeft, topLeft, bottomRight);
    } else {
        set(bottomRight, topLeft, topRight);
    }
    return true;
}

void DrawArrowRect(const Rect* r, uint32_t frame, uint32_t fill, uint32_t style, uint32_t direction) {
    if (RefusedShape(r, "DrawArrowRect empty rect")) return;
    // Both bits are required; one alone doesn't make the button flat.
    const bool flat = (style & 0x200400) == 0x200400;
    if (DIsBW()) {
        DrawRect(r, frame, fill, style, 1, 0);
    } else if (style & 0x300) {
        // The fill color also serves as the frame, so the edge doesn't show.
        DrawRect(r, fill, fill, style, 1, 0);
    } else if (flat && fill != kNoColor) {
        // The face runs from the fill to a slightly darker shade. The edge comes second, without a
        // fill, so that it lies on top and leaves the face intact.
        DrawRect(r, fill, Shadow(fill, 0.07), kStyledShape, 1, kUprightShape);
        DrawRect(r, Shadow(fill, 0.4), kNoColor, kPlainShape, 1, 0);
    } else {
        DrawRect(r, frame, fill, style, 1, 0);
    }
    // Without a frame color there is no color for the arrow, so just the button is drawn.
    if (frame == kNoColor) return;
    const int32_t side = std::min(RectWidth(r), RectHeight(r));
    // `across` is the arrow's base and `along` its length in the pointing direction. For a side of
    // 22, a flat arrow is 18 by 9 and the others are 20 by 17.
    const int32_t across = flat ? int32_t(0.8 * side + 1) : side - 2, along = int32_t((flat ? 0.5 : 0.866) * across);
    if (across < 1 || along < 1) return;
    // The base is horizontal for up and down, so the two sizes change places for left and right.
    const Rect arrow = IsVertical(direction) ? Middle(*r).Around(across, along) : Middle(*r).Around(along, across);
    Point corners[3];
    if (MakeTri(&arrow, direction, corners)) DrawTriCore(corners, frame, frame, 0x8B00, false);
}

void DrawKOVArrowRect(const Rect* r, uint32_t frame, uint32_t fill, uint32_t direction) {
    if (RefusedShape(r, "DrawKOVArrowRect empty rect")) return;
    DrawTabSelection(r, fill);
    // Left and right get the face, but no arrow.
    if (frame == kNoColor || !IsVertical(direction)) return;
    const Rect inner = InsetRect(*r, 1);
    const int32_t width = RectWidth(&inner), height = RectHeight(&inner);
    int32_t high, wide;
    // The tighter dimension decides the size, and the height is made even. An inner area of 40 by
    // 20 gives high 9, raised to 10, and wide 17. An area of 20 by 20 gives wide 13 and high 7,
    // raised to 8, after which wide becomes 14.
    if (width >= 1.75 * height) {
        high = int32_t(std::lround(0.44 * height));
        high += high & 1;
        wide = int32_t(1.75 * high);
    } else {
        wide = int32_t(std::lround(0.64 * width));
        high = int32_t(std::lround(wide / 1.75));
        if (high & 1) wide = int32_t(std::lround(1.75 * ++high));
    }
    if (wide < 5 || high < 4) return;
    const Rect t = Middle(inner).Around(wide, high);
    const int32_t tip = t.left + (RectWidth(&t) >> 1);
    if (direction & kUpShape) {
        FillTriangle(At(t.left, t.bottom), At(t.right, t.bottom), At(tip, t.top), frame);
    } else {
        // Not a mirror image of the upward triangle: the base starts one pixel further right and
        // lies one pixel lower.
        FillTriangle(At(t.left + 1, t.top + 1), At(t.right, t.top + 1), At(tip, t.bottom), frame);
    }
}

void DrawKOVTriangle(const Rect* r, uint32_t color, uint32_t direction) {
    if (RefusedShape(r, "DrawKOVTriangle empty rect") || color == kNoColor) return;
    const bool vertical = IsVertical(direction);
    // Width divided by height. Upright, 30 by 20 is cut to 25 by 20, and 20 by 20 to 20 by 16.
    const double ratio = vertical ? 1.29 : 0.778;
    int32_t width = RectWidth(r), height = RectHeight(r);
    if (width >= ratio * height) {
        width = int32_t(ratio * height);
    } else {
        height = int32_t(std::lround(width / ratio));
    }
    // The minimum is three pixels along the base and two towards the tip, whichever way it points.
    if (width < (vertical ? 3 : 2) || height < (vertical ? 2 : 3)) return;
    const Rect t = Middle(*r).Around(width, height);
    // The base of a sideways triangle ends at bottom + 1, hence the extra 1 in v: with top 0 and
    // bottom 10, the base runs from 0 to 11 and the tip is at 6.
    const int32_t h = t.left + (RectWidth(&t) >> 1), v = t.top + 1 + (RectHeight(&t) >> 1);
    // Some corners lie one or two pixels outside t, so t isn't the exact extent of the drawing.
    // Without an up, down or left bit the triangle points right.
    if (direction & kUpShape) {
        FillTriangle(At(t.left - 1, t.bottom + 1), At(t.right, t.bottom + 1), At(h, t.top), color);
    } else if (direction & kDownShape) {
        FillTriangle(At(t.left - 1, t.top + 1), At(t.right, t.top + 1), At(h, t.bottom + 2), color);
    } else if (direction & kLeftShape) {
        FillTriangle(At(t.right, t.top), At(t.right, t.bottom + 1), At(t.left - 1, v), color);
    } else {
        FillTriangle(At(t.left - 1, t.top), At(t.left - 1, t.bottom + 1), At(t.right, v), color);
    }
}

void DrawKOVSplitterBar(const Rect* r, uint32_t frame, uint32_t fill, uint32_t orientation) {
    if (RefusedShape(r, "DrawKOVSplitterBar empty rect")) return;
    // The whole value is compared, not single bits, so an orientation combined with another flag
    // is refused with a warning.
    const bool level = orientation == kLevelShape;
    if (!level && orientation != kUprightShape) {
        DbgMsg(kDWarn) << "DrawKOVSplitterBar unsupported orientation.";
        return;
    }
    Rect bar = *r;
    // Takes off the last row or column, so that the second line falls inside r: a level bar from 0
    // to 6 gets its lines at 0 and 5.
    level ? bar.bottom-- : bar.right--;
    if (!DEmptyRect(&bar)) DrawRect(&bar, fill, fill, kPlainShape, 0, 0);
    if (frame == kNoColor) return;
    const PenScope pen;
    DSelectNormPen(frame, 0);
    // One line on each long side; the short ends stay open.
    Line(bar.left, bar.top, level ? bar.right : bar.left, level ? bar.top : bar.bottom);
    Line(level ? bar.left : bar.right, level ? bar.bottom : bar.top, bar.right, bar.bottom);
}

void DrawKOVSlideSwitch(const Rect* r, uint32_t thumbFrame, uint32_t thumbFill, uint32_t trackFrame, uint32_t trackFill,
                        uint32_t direction, uint32_t flags) {
    if (RefusedShape(r, "DrawKOVSlideSwitch empty rect")) return;
    Rect thumb = *r, track = *r;
    const int32_t width = RectWidth(r), height = RectHeight(r);
    // The thumb loses a quarter on both sides across its direction of travel: a width of 20 leaves
    // 10.
    if (IsVertical(direction)) {
        thumb.left = int16_t(r->left + width / 4);
        thumb.right = int16_t(r->right - width / 4);
    } else {
        thumb.top = int16_t(r->top + height / 4);
        thumb.bottom = int16_t(r->bottom - height / 4);
    }
    // The face of the thumb extends to its edge beside the track.
    const auto face = [&] { return InsetRect(thumb, 1); };
    Rect inner;
    // The track takes one half, and the thumb the other on the side of `direction`, two pixels
    // apart. For up with a height of 20, the track starts at 10 and the thumb ends at 8. Up and
    // down both measure the track's inner edge from the bottom, so an odd height puts it at the
    // same place in both positions.
    if (direction & kUpShape) {
        track.top = int16_t(r->bottom - height / 2);
        thumb.bottom = int16_t(track.top - 2);
        // The lambda reads `thumb` by reference, so it must be called after the thumb's last edge
        // is set.
        inner = face();
        inner.bottom++;
    } else if (direction & kDownShape) {
        track.bottom = int16_t(r->bottom - height / 2);
        thumb.top = int16_t(track.bottom + 2);
        inner = face();
        inner.top--;
    } else if (direction & kLeftShape) {
        track.left = int16_t(r->right - width / 2);
        thumb.right = int16_t(track.left - 2);
        inner = face();
        inner.right++;
    } else {
        track.right = int16_t(r->right - width / 2);
        thumb.left = int16_t(track.right + 2);
        inner = face();
        inner.left--;
    }
    // A small switch can leave one of the parts empty, so each is tested separately.
    if (!DEmptyRect(&track)) {
        if ((flags & kStyledShape) == kStyledShape) {
            DrawTabSelection(&track, trackFill);
        } else {
            DrawRect(&track, trackFrame, trackFill, kPlainShape, 1, 0);
        }
    }
    // Frame first, then the face: the face covers the frame's line on the side of the track and
    // leaves the thumb open there.
    if (!DEmptyRect(&thumb)) DrawRect(&thumb, thumbFrame, kNoColor, kPlainShape, 1, 0);
    if (!DEmptyRect(&inner)) DrawRect(&inner, thumbFill, thumbFill, kPlainShape, 0, 0);
}

void DrawKOVRadioButton(const Rect* r, uint32_t frame, uint32_t fill) {
    if (RefusedShape(r, "DrawKOVRadioButton empty rect")) return;
    const int32_t size = std::min(RectWidth(r), RectHeight(r));
    // Odd or even like the circle's size; otherwise the dot isn't in the middle.
    const int32_t third = size / 3 + ((size - size / 3) & 1);
    // The inset of -1 enlarges the dot by a pixel on each side. A size of 15 gives third 5 and a
    // dot of 7; 16 gives third 6 and a dot of 8.
    const Rect circle = Middle(*r).Around(size, size), dot = InsetRect(Middle(*r).Around(third, third), -1);
    DrawOval(&circle, frame, fill, kFlatRound, 1, 0);
    DrawOval(&dot, kNoColor, MarkOn(fill), kFlatRound, 1, 0);
}

// Has no parameter for the state: the check mark is drawn whenever there is room for it.
void DrawKOVCheckBoxButton(const Rect* r, uint32_t frame, uint32_t fill) {
    if (RefusedShape(r, "DrawKOVCheckBoxButton empty rect")) return;
    const PenScope pen;
    if (frame != kNoColor) {
        DSelectNormPen(frame, 0);
        DFrameRect(r);
    }
    const Rect inner = InsetRect(*r, 1);
    if (fill != kNoColor && !DEmptyRect(&inner)) {
        DSelectNormPen(fill, 0xFFFFFF);
        DPaintRect(&inner);
    }
    const int32_t side = std::min(RectWidth(&inner), RectHeight(&inner)), size = int32_t(0.8 * side);
    // Too small for a legible mark, so the box stays empty.
    if (side < 4) return;
    const Rect b = Middle(*r).Around(size, size);
    DSelectNormPen(MarkOn(fill), 0);
    // Two separate strokes, the long arm in the first pair of points and the short arm in the
    // second. Both go down to the elbow at 0.3 of the size, where the short one ends a pixel
    // further right.
    const Point strokes[] = {At(b.right - 1, b.top), At(int32_t(b.left + 0.3 * size), b.bottom),
                             At(b.left + 1, int32_t(b.top + 0.6 * size)),
                             At(int32_t(b.left + 0.3 * size + 1), b.bottom)};
    DSmoothPolyLine(strokes, 1);
    DSmoothPolyLine(strokes + 2, 1);
}

// Draws three linked squares, three dots, or a calendar. All sizes are multiples of a unit that depends on the size of
// the button.
void DrawSymbolButton(const Rect* r, uint32_t frame, uint32_t fill, int32_t symbol) {
    if (RefusedShape(r, "DrawSymbolButton empty rect")) return;
    DrawTabSelection(r, fill);
    if (frame == kNoColor) return;
    const int32_t width = RectWidth(r), height = RectHeight(r);
    const Middle middle(*r);
    const PenScope pen;
    DSelectNormPen(frame, 0);
    // Takes a position and a size, while Rect wants top, left, bottom, right. Empty parts are
    // skipped, which happens when a unit is halved to 0.
    const auto paint = [](int32_t left, int32_t top, int32_t wide, int32_t high) {
        const Rect part = {int16_t(top), int16_t(left), int16_t(top + high), int16_t(left + wide)};
        if (!DEmptyRect(&part)) DPaintRect(&part);
    };
    if (symbol == 1) {
        if (width <= 6 || height <= 6) return;
        // The unit comes from the tighter dimension. A button of 40 by 42 gives int(0.8 * 40) = 32
        // and u = 4, so the box is 20 by 32. The dots stand at its bottom, 0, 8 and 16 from the
        // left.
        const int32_t u =
            width < 0.625 * height ? int32_t(0.71 * (width - 2)) / 5 : int32_t(0.125 * int32_t(0.8 * (height - 2)));
        const Rect box = middle.Around(5 * u, int32_t(5 * u / 0.625));
        for (int32_t i = 0; i < 5; i += 2) paint(box.left + i * u, box.bottom - u, u, u);
    } else if (symbol == 2) {
        if (width <= 13 || height <= 14) return;
        // For 42 by 42, int(0.75 * 40) = 30 gives u = 4 and half = 2, in a box 28 wide and 30
        // high.
        const int32_t u =
            width < 0.93 * height ? int32_t(0.7 * (width - 2)) / 7 : int32_t(0.134 * int32_t(0.75 * (height - 2)));
        const int32_t half = u >> 1;
        Rect box = middle.Around(7 * u, int32_t(7 * u / 0.93));
        DOffsetRect(&box, 0, -half);
        const int32_t high = box.bottom - box.top - u;
        // The calendar's outline: a thick bar on top, then thin sides and a thin bottom. It starts
        // one unit below the box's top to leave room for the rings.
        paint(box.left, box.top + u, 7 * u, u);
        paint(box.left, box.top + u, half, high);
        paint(box.right - half, box.top + u, half, high);
        paint(box.left, box.bottom - half, 7 * u, half);
        // Four rings. With u = 4 they start at 4, 10, 16 and 22 and end at 24, which leaves one
        // unit free on both sides.
        for (int32_t i = 0; i < 4; i++) paint(box.left + u + i * (half + u), box.top, half, u);
        // Nine days in three rows. The last row ends one unit above the bottom, clear of the thin
        // border.
        for (int32_t row = 0; row < 3; row++)
            for (int32_t i = 0; i < 3; i++)
                paint(box.left + u + 2 * i * u, box.bottom - 5 * u + row * (u + half), u, u);
    } else if (width > 10 && height > 7) {
        // Other symbol numbers than 1 and 2 get the squares. For 32 by 20, int(0.67 * 18) = 12
        // gives u = 6 and a box of 18 by 12.
        const int32_t u = width < 1.5 * height ? int32_t(0.75 * (width - 2)) / 3 : int32_t(0.67 * (height - 2)) >> 1;
        const Rect box = middle.Around(3 * u, 2 * u);
        for (int32_t i = 0; i < 3; i++) {
            // The middle square is in the upper row and its neighbors in the lower one, so they
            // meet just at their corners.
            const int32_t left = box.left + i * u, top = i == 1 ? box.top : box.bottom - u;
            const Rect square = {int16_t(top), int16_t(left), int16_t(top + u), int16_t(left + u)};
            if (!DEmptyRect(&square)) DFrameRect(&square);
        }
        uint32_t light;
        DGetHilites(frame, &light, nullptr, 0.3, 0);
        DSelectNormPen(light, 0);
        // Short lighter strokes across the two meeting corners link the squares. They come last,
        // on top of the frames.
        Line(box.left + u, box.bottom - u, box.left + u - 1, box.bottom - u - 1);
        Line(box.right - u - 1, box.bottom - u, box.right - u, box.bottom - u - 1);
    }
}

void DrawKOVSlidePointer(const Rect* r, uint32_t frame, uint32_t fill, uint32_t direction) {
    if (RefusedShape(r, "DrawKOVSlidePointer empty rect")) return;
    const int32_t left = r->left, top = r->top, right = r->right, bottom = r->bottom;
    const int32_t width = RectWidth(r), height = RectHeight(r);
    const bool down = direction & kDownShape;
    // Just down and left have a shape; other directions draw nothing. Down wins if both bits are
    // set.
    if (!down && !(direction & kLeftShape)) return;
    // The point takes 0.3 of the length, 6 pixels of 20; the rest is a rectangle.
    const int32_t tip = int32_t(0.3 * (down ? height : width)), h = left + (width >> 1), v = top + (height >> 1);
    // Six points for five sides, since the first is repeated at the end.
    const Point downwards[] = {At(left, top), At(right, top),         At(right, bottom - tip),
                               At(h, bottom), At(left, bottom - tip), At(left, top)};
    const Point leftwards[] = {At(right, top), At(right, bottom),   At(left + tip, bottom),
                               At(left, v),    At(left + tip, top), At(right, top)};
    const PenScope pen;
    if (fill != kNoColor) {
        DSelectNormPen(fill, 0xFFFFFF);
        DFillPoly(down ? downwards : leftwards, 5, 0);
    }
    if (frame == kNoColor) return;
    DSelectNormPen(frame, 0);
    // Drawn after the fill, so that the outline isn't covered.
    DSmoothPolyLine(down ? downwards : leftwards, 5);
}

void DrawKOVErrorStatus(const Rect* r, uint32_t frame, uint32_t fill) {
    if (RefusedShape(r, "DrawKOVErrorStatus empty rect")) return;
    const int32_t size = std::min(RectWidth(r), RectHeight(r));
    const Middle middle(*r);
    const Rect circle = middle.Around(size, size);
    DrawOval(&circle, frame, fill, kFlatRound, 1, 0);
    // For a size of 33, `wide` is 6 and `dot` is 3. Below 8, `wide` is 0 and just the circle is
    // drawn.
    const int32_t wide = (size - 3) / 5, dot = (size - 3) / 10;
    if (frame == kNoColor || wide < 1) return;
    // The bar's rectangle includes the space for the point: at size 33 it is 22 high, of which the
    // stroke takes the upper 16.
    const Rect bar = middle.Around(wide, wide + (size >> 1));
    const int32_t end = bar.bottom - wide, slant = wide >> 2;
    // The stroke narrows towards its lower end by `slant` on each side, 1 pixel for a width of 6.
    const Point corners[] = {At(bar.left + 1, bar.top), At(bar.right, bar.top), At(bar.right - slant, end),
                             At(bar.left + 1 + slant, end), At(bar.left + 1, bar.top)};
    const PenScope pen;
    DSelectNormPen(frame, 0);
    DFillPoly(corners, 4, 0);
    Rect point = middle.Around(dot, dot);
    // Keeps the horizontal place, moved right by one pixel like the stroke's left edge, and sets
    // the point below the stroke with a gap of its own height.
    point = {int16_t(end + dot), int16_t(point.left + 1), int16_t(end + 2 * dot), int16_t(point.right + 1)};
    // Below a size of 13 `dot` is 0, and the stroke stands without a point.
    if (!DEmptyRect(&point)) DrawRect(&point, frame, frame, kSolidShape, 0, 0);
}
