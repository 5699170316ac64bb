// The small symbols of reference numbers, documents and paths.
#include <algorithm>
#include <initializer_list>

#include "QXManager/Pens.h"
#include "glyphs/GlyphFamilies.h"

// Draws small symbols from rectangles, polygons and thin lines. The sheets, the linked squares and
// the diamond follow the size of the rectangle, and paint their inside before their frame so that
// the lines stay on top. The class and tag symbols are built from fixed offsets around the middle.
// Options of the scaled symbols are read through one helper, which looks four bits higher when
// DIsBW is true: 0x200 becomes 0x2000. One set of flags can thus hold separate choices for both
// kinds of display.
static bool HasOption(uint32_t flags, uint32_t option) {
    return flags & (DIsBW() ? option << 4 : option);
}
// The fold takes half of the shorter side, up to 10: a sheet of 16 by 30 gets 8, one of 40 by 50
// gets 10. A side of 1 gives 0, so callers must cope with no fold.
static int32_t FoldedCorner(const Rect* r) {
    return std::min(10, std::min(RectWidth(r), RectHeight(r)) >> 1);
}

// Draws a sheet with a folded corner, or only its outline.
void DrawRefNum(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, bool flat) {
    if (RefusedShape(r, "DrawRefNum empty rect")) return;
    const int16_t left = r->left, top = r->top, right = r->right, bottom = r->bottom;
    const int32_t d = FoldedCorner(r);
    const int16_t foldLeft = int16_t(right - d), foldBottom = int16_t(top + d);
    const bool whole = HasOption(flags, 0x200);
    const PenScope pen;
    if (fill != kNoColor) {
        DSelectNormPen(fill, 0xFFFFFF);
        // Two parts leave the corner free: a full-height part left of the fold, and a part below
        // the fold.
        const Rect sheet[] = {{top, left, bottom, foldLeft}, {foldBottom, foldLeft, bottom, right}};
        // Four strips, 4 wide, go around an open middle; the top one stops at the fold and the
        // right one starts below it.
        const Rect ring[] = {{top, left, bottom, int16_t(left + 4)},
                             {int16_t(bottom - 4), left, bottom, right},
                             {foldBottom, int16_t(right - 4), bottom, right},
                             {top, left, int16_t(top + 4), foldLeft}};
        const auto paint = [](const auto& parts) {
            for (const Rect& part : parts) {
                if (!DEmptyRect(&part)) DPaintRect(&part);
            }
        };
        whole ? paint(sheet) : paint(ring);
    }
    if (frame != kNoColor) {
        uint32_t light = frame, dark = frame;
        // A flat sheet keeps the frame colour for both shades, so its edges show no relief.
        if (!flat) DGetHilites(frame, &light, &dark, 0.5, 0.5);
        // The ends differ in both h and v, so one call has to cover two sides of the sheet.
        const auto edge = [](int32_t h, int32_t v, int32_t toH, int32_t toV) {
            DMoveTo(h, v);
            DMHLineTo(toH, toV, 1);
        };
        DSelectNormPen(light, frame);
        edge(left, bottom - 1, foldLeft, top);
        // The inner edges have the shades the other way round: light at the lower right, dark at
        // the upper left. That makes the ring look raised. The offsets 4 and 5 put these lines on
        // the first pixels inside the strips.
        if (!whole) edge(right - 5, foldBottom, left + 4, bottom - 5);
        DSelectNormPen(dark, frame);
        edge(right - 1, foldBottom, left, bottom - 1);
        if (!whole) edge(left + 4, bottom - 5, foldLeft, top + 4);
        DSelectNormPen(frame, 0);
        // The light and the dark edge meet at the lower left; this pixel gets the plain frame
        // colour, whichever edge came last.
        DSetPixel(left, bottom - 1);
    }
    // The fold is drawn even if the sheet has no fill. A corner of size 0, or one from which no
    // triangle can be made, is left out.
    const Rect corner = {top, foldLeft, foldBottom, right};
    Point fold[3];
    if (!DEmptyRect(&corner) && MakeRightTri(&corner, kLeftShape, fold))
        DrawTriCore(fold, frame, fill, flat ? kPlainShape : kPlainOnMono | 0x200, false);
}

void DrawDocument(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags) {
    if (RefusedShape(r, "DrawDocument empty rect")) return;
    const int32_t d = FoldedCorner(r);
    // These are the last pixels inside. For a sheet 40 wide at 0, 0 with a fold of 10, the fold
    // goes from 30 to 39 across and from 0 to 9 down.
    const int16_t right = int16_t(r->right - 1), bottom = int16_t(r->bottom - 1), foldLeft = int16_t(r->right - d),
                  foldBottom = int16_t(r->top - 1 + d);
    const Point foldTop = {r->top, foldLeft}, foldEnd = {foldBottom, right}, foldInner = {foldBottom, foldLeft},
                topLeft = {r->top, r->left}, bottomLeft = {bottom, r->left}, bottomRight = {bottom, right};
    const PenScope pen;
    if (fill != kNoColor) {
        const Point fold[] = {foldTop, foldEnd, foldInner, foldTop};
        DSelectNormPen(fill, 0xFFFFFF);
        DPaintPoly(fold, 3, 0);
    }
    // A solid page takes the frame colour, while the fold keeps the fill and so remains visible.
    const uint32_t paper = HasOption(flags, kSolidShape) ? frame : fill;
    if (paper != kNoColor) {
        const Point page[] = {foldTop, topLeft, bottomLeft, bottomRight, foldEnd, foldInner, foldTop};
        DSelectNormPen(paper, paper == fill ? 0xFFFFFF : 0);
        DPaintPoly(page, 6, 0);
    }
    if (frame == kNoColor) return;
    // One stroke of seven lines goes around the fold and then the page, passing along each edge
    // once. It ends at foldEnd, where the fold already has a corner.
    const Point outline[] = {foldTop, foldEnd, foldInner, foldTop, topLeft, bottomLeft, bottomRight, foldEnd};
    DSelectNormPen(frame, 0);
    DPolyLine(outline, 7);
}

// Draws two squares, and a line that connects them.
void DrawPathGlyph(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags) {
    if (RefusedShape(r, "DrawPathGlyph empty rect")) return;
    // The extra 1 makes the squares overlap by two rows when the rectangle has an even height and
    // is at least as wide as high: with a height of 20, they cover 0 to 11 and 9 to 20.
    const int32_t size = (std::min(RectWidth(r), RectHeight(r)) >> 1) + 1;
    const Rect first = {r->top, r->left, int16_t(r->top + size), int16_t(r->left + size)},
               last = {int16_t(r->bottom - size), int16_t(r->right - size), r->bottom, r->right};
    const bool solid = HasOption(flags, kSolidShape);
    const uint32_t inside = solid ? frame : fill;
    const PenScope pen;
    if (inside != kNoColor) {
        DSelectNormPen(inside, solid ? 0 : 0xFFFFFF);
        DPaintRect(&first);
        DPaintRect(&last);
    }
    if (frame == kNoColor) return;
    DSelectNormPen(frame, 0);
    // Solid squares already have the frame colour up to their edges, so they need no outline.
    if (!solid) {
        DFrameRect(&first);
        DFrameRect(&last);
    }
    // The line joins the middle of the first square's bottom row to the middle of the last
    // square's top row.
    DMoveTo(first.right - (size >> 1), first.bottom - 1);
    DLineTo(last.left + (size >> 1), last.top);
}

void DrawDiamond(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags) {
    const bool solid = HasOption(flags, kSolidShape);
    const int16_t h = int16_t((r->left + r->right) >> 1), v = int16_t((r->top + r->bottom) >> 1);
    const int16_t right = int16_t(r->right - 1), bottom = int16_t(r->bottom - 1);
    const PenScope pen;
    if (solid) {
        if (frame == kNoColor) return;
        // No outline follows here, so the corners reach one further out at the left, right and
        // bottom. For 0 to 20 across, they lie at -1 and 20, where the outline below uses 0 and
        // 19.
        const Point corners[] = {{r->bottom, h}, {v, int16_t(r->left - 1)}, {r->top, h}, {v, r->right}, {r->bottom, h}};
        DSelectNormPen(frame, 0);
        DPaintPoly(corners, 4, 0);
        return;
    }
    if (fill != kNoColor) {
        // The fill starts one below the top, and the outline is drawn over its border afterwards.
        const Point corners[] = {{r->bottom, h}, {v, r->left}, {int16_t(r->top + 1), h}, {v, right}, {r->bottom, h}};
        DSelectNormPen(fill, 0xFFFFFF);
        DPaintPoly(corners, 4, 0);
    }
    if (frame == kNoColor) return;
    const Point corners[] = {{bottom, h}, {v, r->left}, {r->top, h}, {v, right}, {bottom, h}};
    DSelectNormPen(frame, 0);
    DPolyLine(corners, 4);
}

// The following symbols have a fixed size, whatever the rectangle.

void DrawClassGlyph(const Rect* r, uint32_t color) {
    if (RefusedShape(r, "DrawClassGlyph empty rect") || color == kNoColor) return;
    const int32_t h = (r->left + r->right) >> 1, v = (r->top + r->bottom) >> 1;
    // Offsets give the upper left of a square of 3 by 3, relative to the centre.
    const auto box = [&](int32_t top, int32_t left) {
        return Rect{int16_t(v + top), int16_t(h + left), int16_t(v + top + 3), int16_t(h + left + 3)};
    };
    const PenScope pen;
    DSelectNormPen(color, 0);
    for (const Rect& framed : {box(-5, -2), box(-1, -6), box(-1, 2), box(3, 4)}) DFrameRect(&framed);
    const Rect painted = box(3, 0);
    DPaintRect(&painted);
    // Single pixels bridge the diagonal gaps between the boxes: the first two link the top box to
    // the middle row, the others link the right box to the bottom row.
    DSetPixel(h - 3, v - 2);
    DSetPixel(h + 1, v - 2);
    DSetPixel(h + 2, v + 2);
    DSetPixel(h + 5, v + 2);
}

// Draws the strokes of a symbol. Their points are relative to the middle of the symbol's top.
struct Offset {
    int8_t h, v;
};
// A stroke needs at least one point, because the first is read before the size is tested. A single
// point becomes a pixel, since there is no line to draw.
static void DrawStrokes(int32_t h, int32_t v, std::initializer_list<std::initializer_list<Offset>> strokes) {
    for (const auto& stroke : strokes) {
        const Offset& first = *stroke.begin();
        if (stroke.size() == 1) {
            DSetPixel(h + first.h, v + first.v);
            continue;
        }
        DMoveTo(h + first.h, v + first.v);
        for (const Offset& to : stroke) {
            // The test compares addresses, not coordinates. A closed stroke ends on a point equal
            // to its first, and comparing values would drop the closing line.
            if (&to != &first) DLineTo(h + to.h, v + to.v);
        }
    }
}

void DrawTagGlyph(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags) {
    if (RefusedShape(r, "DrawTagGlyph empty rect") || frame == kNoColor) return;
    // This lifts the top by about half the symbol's height: the person has 8 rows and the page 9,
    // so both start 4 above the middle.
    const int32_t h = (r->left + r->right) >> 1, v = ((r->top + r->bottom) >> 1) - (flags & 0x11 ? 4
                                                                                    : flags & 2  ? 8
                                                                                                 : 6);
    const PenScope pen;
    DSelectNormPen(frame, 0);
    if (flags & 1) {  // a person
        DrawStrokes(h, v,
                    {{{-1, 0}, {1, 0}},
                     {{-2, 1}, {-1, 1}},
                     {{1, 1}, {2, 1}},
                     {{0, 2}, {0, 4}},
                     {{-3, 3}, {-3, 7}},
                     {{-2, 4}},
                     {{-2, 6}},
                     {{3, 3}, {3, 7}},
                     {{2, 4}},
                     {{2, 6}},
                     {{-1, 5}, {1, 5}}});
        // The three pixels that complete the figure take the fill if this flag is set, and stay
        // unpainted if there is none. Otherwise the frame's pen is still selected and they join
        // the figure.
        if (flags & kPlainOnMono) {
            if (fill == kNoColor) return;
            DSelectNormPen(fill, 0xFFFFFF);
        }
        DrawStrokes(h, v, {{{0, 1}}, {{-2, 5}}, {{2, 5}}});
    } else if (flags & 0x10 && !(flags & 4)) {  // a page
        DrawStrokes(h, v, {{{-3, 0}, {2, 0}, {5, 3}, {5, 8}, {-3, 8}, {-3, 0}}, {{2, 0}, {2, 3}, {5, 3}}});
    } else {  // the letters "I/O"
        DrawStrokes(h, v, {{{-3, 0}, {-1, 0}}, {{-2, 0}, {-2, 5}}, {{-3, 5}, {-1, 5}}});
        // With this flag the letters sit closer: the slash is one row higher and the "O" two rows
        // higher, which makes 13 rows instead of 15.
        if (flags & 4) {
            DrawStrokes(
                h, v,
                {{{3, 3}, {-3, 9}}, {{1, 7}, {2, 7}, {3, 8}, {3, 11}, {2, 12}, {1, 12}, {0, 11}, {0, 8}, {1, 7}}});
        } else {
            DrawStrokes(
                h, v,
                {{{3, 4}, {-3, 10}}, {{1, 9}, {2, 9}, {3, 10}, {3, 13}, {2, 14}, {1, 14}, {0, 13}, {0, 10}, {1, 9}}});
        }
    }
}
