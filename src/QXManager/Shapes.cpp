// Shapes with straight edges.
#include "QXManager/Shapes.h"

#include "QXManager/ShapesPriv.h"
#include "mgcore/DebugStream.h"

namespace {

// Draw lines from corner to corner: over the left and top edges, and over the right and bottom ones.
void TopLeft(const Rect& r, uint32_t color) {
    SelectShade(color);
    DMoveTo(r.left, r.bottom - 2);
    DMHLineTo(r.right - 2, r.top, 1);
}
void BottomRight(const Rect& r, uint32_t color) {
    SelectShade(color);
    DMoveTo(r.right - 1, r.top + 1);
    DMHLineTo(r.left + 1, r.bottom - 1, 1);
}
// The two corners where light meets dark get the frame colour, and the lines stop short of them.
// For a rectangle from 0 to 10 these are the pixels (9, 0) and (0, 9).
void Relief(const Rect& r, uint32_t frame, uint32_t light, uint32_t dark) {
    SelectShade(frame);
    DSetPixel(r.right - 1, r.top);
    DSetPixel(r.left, r.bottom - 1);
    TopLeft(r, light);
    BottomRight(r, dark);
}
void Paint(const Rect& r, uint32_t color, uint32_t bwColor = 0xFFFFFF) {
    if (color == kNoColor || DEmptyRect(&r)) return;
    SelectShade(color, bwColor);
    DPaintRect(&r);
}

}  // namespace

// True tells the caller to draw nothing. The null test comes first, so the callers may pass a null
// rectangle.
bool RefusedShape(const Rect* r, const char* message) {
    if (r && !DEmptyRect(r)) return false;
    DbgMsg(kDPrintf) << message;
    return true;
}

// Returns the width really used, which DrawRect takes as its number of rings. A side under 4
// pixels gets no bevel, and otherwise at least 2 pixels stay inside, or 3 if the shorter side is
// odd: with 9 pixels a width of 5 becomes (9 - 3) / 2 = 3.
int32_t InsetByBevel(Rect* r, int32_t width) {
    if (width > 0) {
        const int32_t least = std::min(RectWidth(r), RectHeight(r));
        if (least - 2 < 2) return 0;
        width = std::min(width, (least - (least & 1 ? 3 : 2)) / 2);
    }
    DInsetRect(r, width, width);
    return width;
}

void DrawRect(const Rect* given, uint32_t frame, uint32_t fill, uint32_t flags, int32_t bevel, uint32_t extra) {
    if (RefusedShape(given, "DrawRect empty rect")) return;
    const PenScope pen;
    const ShapeLook look(frame, flags);
    Rect r = *given;
    if (flags & kInnerShape) DInsetRect(&r, 1, 1);
    // One fill covers everything when the frame and the inside have the same colour. This and the
    // styled case return early, without outline or groove.
    if (look.solid || (look.plain && frame == fill && !extra)) {
        SelectShade(frame);
        return DPaintRect(&r);
    }
    // Here extra only chooses the direction of the styled fill. Elsewhere it asks for a groove,
    // which is why the last step leaves styled shapes out.
    if (look.styled && !look.plain) {
        const StyledPen styled(fill, frame);
        return DPaintRectStyled(&r, extra & kUprightShape ? 2 : 1);
    }
    Rect inner = r;
    const int32_t rings = InsetByBevel(&inner, bevel);
    Paint(inner, fill);
    if (frame != kNoColor) {
        // Works outwards from the filled part, so the last ring lies on the edge of r. With a
        // bevel of 2 on 0 to 20, the inside is 2 to 18 and the rings start at 1 and 0.
        for (int32_t ring = 1; ring <= rings; ring++) {
            const Rect edge = InsetRect(inner, -ring);
            if (look.plain || look.mono) {
                SelectShade(frame);
                DFrameRect(&edge);
            } else {
                Relief(edge, frame, look.light, look.dark);
            }
        }
        if (look.mono && !look.plain && rings > 0) {  // in black and white, gray takes the place of a shadow
            DSelectPen(gGrayPen, 0, 0xFFFFFF);
            DMoveTo(inner.left, flags & kOtherGraySide ? inner.top : inner.bottom - 1);
            DMHLineTo(inner.right - 1, flags & kOtherGraySide ? inner.bottom - 1 : inner.top,
                      !(flags & kOtherGraySide));
        }
    }
    if (flags & kBlackOutline) {
        SelectShade(0);
        DFrameRect(&r);
    }
    if (extra && !look.styled) DrawGroove(&r, frame, fill, flags, extra);
}

void DrawRectShaded(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, int32_t bevel, uint32_t extra,
                    int32_t kind) {
    // This kind replaces the fill with a darker shade of itself, or with 0xEEEEEE if that yields
    // kNoColor; the others go to DrawRect unchanged.
    if (kind == 5) {
        DGetHilites(fill, nullptr, &fill, 0, 0.35);
        if (fill == kNoColor) fill = 0xEEEEEE;
    }
    DrawRect(r, frame, fill, flags, bevel, extra);
}

void DrawRectFrame(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, int32_t bevel) {
    if (RefusedShape(r, "DrawRectFrame empty rect")) return;
    const PenScope pen;
    const ShapeLook look(frame, flags);
    Rect inner = *r;
    InsetByBevel(&inner, bevel);
    if (look.solid) {
        Paint(*r, fill);
        Paint(inner, frame, 0);
    } else {
        // Four strips fill only the band around inner, so whatever is drawn inside stays. They
        // overlap at the corners, which does no harm in a single colour. A bevel of 0 makes them
        // empty, and Paint skips them.
        Paint({r->top, r->left, r->bottom, inner.left}, fill);
        Paint({r->top, r->left, inner.top, inner.right}, fill);
        Paint({r->top, inner.right, r->bottom, r->right}, fill);
        Paint({inner.bottom, r->left, r->bottom, r->right}, fill);
    }
    if (frame == kNoColor) return;
    if (look.mono || look.flags & kPlainShape) {
        SelectShade(frame);
        DFrameRect(&inner);
        return DFrameRect(r);
    }
    uint32_t light, dark;
    DGetHilites(frame, &light, &dark, 0.5, 0.5);
    if (flags & kSunkenShape) std::swap(light, dark);
    // The inner edge gets the shades the other way round, which makes the band between the two
    // look raised, or sunken after the swap.
    Relief(*r, frame, light, dark);
    Relief(inner, frame, dark, light);
}

void DrawGroove(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, uint32_t orientation) {
    const PenScope pen;
    const ShapeLook look(frame, flags);
    const bool upright = (orientation & kUprightShape) == kUprightShape;
    const int32_t middle = upright ? (r->left + r->right) / 2 : (r->top + r->bottom) / 2;
    const auto line = [&](int32_t at) {
        DMoveTo(upright ? at : r->left, upright ? r->top : at);
        DLineTo(upright ? at : r->right - 1, upright ? r->bottom - 1 : at);
    };
    if (look.mono || look.plain || look.solid) {
        SelectShade(frame);
        return line(middle);
    }
    // A dark line with a light one right after it looks like a cut in the surface: for rows 0 to
    // 20 they are rows 10 and 11.
    SelectShade(look.dark);
    line(middle);
    SelectShade(look.light, fill);
    line(middle + 1);
}

bool MakeTri(const Rect* r, uint32_t direction, Point out[3]) {
    if (RefusedShape(r, "MakeTri empty rect")) return false;
    const auto h = int16_t(r->left + (r->right - r->left) / 2), v = int16_t(r->top + (r->bottom - r->top) / 2);
    const auto right = int16_t(r->right - 1), bottom = int16_t(r->bottom - 1);
    // The order of the corners matters: DrawTriCore draws the first two sides in one shade and the
    // side back to the first corner in the other. For up, that means both slopes and then the
    // base. An unknown direction gets the triangle that points right.
    const Point up[] = {{bottom, r->left}, {r->top, h}, {bottom, right}},
                down[] = {{bottom, h}, {r->top, r->left}, {r->top, right}},
                left[] = {{r->top, right}, {bottom, right}, {v, r->left}},
                other[] = {{bottom, r->left}, {r->top, r->left}, {v, right}};
    std::copy_n(direction == kUpShape     ? up
                : direction == kDownShape ? down
                : direction == kLeftShape ? left
                                          : other,
                3, out);
    return true;
}
bool IsTriDarkFirst(uint32_t flags, bool shadowLeads) {
    if (DIsBW()) return flags & (shadowLeads ? kOtherHalfGray : kOtherGraySide);
    return flags & (shadowLeads ? kSwappedTab : kSunkenShape);
}
void DrawTriCore(const Point corners[3], uint32_t frame, uint32_t fill, uint32_t flags, bool firstDark) {
    const PenScope pen;
    // firstDark alone decides which sides are dark, so the sunken flag is kept from ShapeLook.
    const ShapeLook look(frame, flags & ~uint32_t{kSunkenShape});
    const Point closed[] = {corners[0], corners[1], corners[2], corners[0]};
    const uint32_t inside = look.solid ? frame : fill;
    if (inside != kNoColor) {
        SelectShade(inside, look.solid ? 0 : 0xFFFFFF);
        DPaintPoly(closed, 3, 0);
    }
    if (frame == kNoColor) return;
    if (look.plain || look.solid) {
        SelectShade(frame);
        return DPolyLine(closed, 3);
    }
    if (look.mono) {  // draws gray lines inside the sides that lie in the shadow
        const int32_t v = (corners[0].v + corners[1].v + corners[2].v) / 3,
                      h = (corners[0].h + corners[1].h + corners[2].h) / 3;
        Point inner[4];
        // Moves each corner a pixel towards the centre in both directions: (10, 0), (0, 5), (10,
        // 10) with the centre at (6, 5) become (9, 1), (1, 5), (9, 9).
        std::transform(closed, closed + 4, inner, [&](Point p) {
            return Point{int16_t(p.v + (p.v < v) - (p.v > v)), int16_t(p.h + (p.h < h) - (p.h > h))};
        });
        DSelectPen(gGrayPen, 0, 0xFFFFFF);
        firstDark ? DPolyLine(inner, 2) : DPolyLine(inner + 2, 1);
        SelectShade(frame);
        return DPolyLine(closed, 3);
    }
    SelectShade(firstDark ? look.dark : look.light);
    DPolyLine(closed, 2);
    SelectShade(firstDark ? look.light : look.dark);
    DPolyLine(closed + 2, 1);
}
void DrawTri(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, uint32_t direction) {
    Point corners[3];
    if (MakeTri(r, direction, corners))
        DrawTriCore(corners, frame, fill, flags, IsTriDarkFirst(flags, direction == kLeftShape));
}

void DrawTab(const Rect* r, uint32_t light, uint32_t fill, uint32_t flags, uint32_t direction) {
    if (RefusedShape(r, "DrawTab: empty rect")) return;
    const PenScope pen;
    uint32_t high, low, mark;
    DGetHilites(light, &high, &low, 0.5, 0.5);
    if (flags & kSwappedTab) std::swap(high, low);
    Paint(InsetRect(*r, 1), fill);
    // The rings lie one and two pixels inside, over the fill, and leave the outermost pixels to
    // the black frame. A small tab may have no room for the inner one.
    for (const int32_t ring : {2, 1}) {
        const Rect edge = InsetRect(*r, ring);
        if (!DEmptyRect(&edge)) Relief(edge, high, low, high);
    }
    SelectShade(0);
    DFrameRect(r);

    DGetHilites(fill, nullptr, &mark, 0, 0.35);
    // Takes percentages of the tab, so the triangle grows with it. On a tab 100 wide and 20 high
    // it covers 36 to 67 across and 5 to 14 down; pressed, it moves to 47 to 77 and 7 to 15.
    const auto part = [&](int32_t top, int32_t left, int32_t bottom, int32_t right) {
        const int32_t width = RectWidth(r), height = RectHeight(r);
        return Rect{int16_t(r->top + height * top / 100), int16_t(r->left + width * left / 100),
                    int16_t(r->top + height * bottom / 100), int16_t(r->left + width * right / 100)};
    };
    const bool pressed = flags & kSunkenShape;
    const Rect triangle = pressed ? part(35, 47, 77, 77) : part(27, 36, 71, 67);
    const uint32_t color = pressed ? 0x666666 : flags & kSolidShape ? mark : 0;
    if (!DEmptyRect(&triangle)) DrawTri(&triangle, color, color, kPlainShape | kPlainOnMono | kSolidOnMono, direction);
}

void DrawTab(const Rect* r, uint32_t frame, uint32_t fill, int32_t kind, uint32_t side, bool flat) {
    if (RefusedShape(r, "DrawTab: empty rect")) return;
    if (RectWidth(r) <= 3) {
        DbgMsg(kDPrintf) << "DrawTab: tab too thin";
        return;
    }
    const PenScope pen;
    const bool front = kind == 0 || kind == 2 || kind == 4, mono = DIsBW();
    const bool upright = side == kLeftShape || side == kRightShape;
    // Moves the edge that joins the page by `joined`, the one across from it by `outer`, and the two others by
    // `others`.
    const auto resized = [&](int32_t joined, int32_t outer, int32_t others) {
        int32_t top = others, left = others, bottom = others, right = others;
        (side == kLeftShape ? right : side == kRightShape ? left : side == kDownShape ? top : bottom) = joined;
        (side == kLeftShape ? left : side == kRightShape ? right : side == kDownShape ? bottom : top) = outer;
        return Rect{int16_t(r->top - top), int16_t(r->left - left), int16_t(r->bottom + bottom),
                    int16_t(r->right + right)};
    };
    // A flat tab behind the others is only a coloured area with a frame. It reaches past the edge
    // that joins the page, and DrawTabSelection adds another pixel all round.
    if (flat && !front) {
        const Rect behind = resized(2, 0, 1);
        return DrawTabSelection(&behind, frame);
    }
    uint32_t body = fill, light = frame, dark = frame;
    if (kind == 4 && !flat) {
        DGetHilites(fill, nullptr, &body, 0, 0.35);
        if (body == kNoColor) body = 0x666666;
    }
    if (!flat) DGetHilites(frame, &light, &dark, 0.5, 0.5);
    // A tab behind is smaller than the front one: if it points up and is 20 high, it keeps rows 2
    // to 18, losing two at the top and one next to the page.
    const Rect tab = front ? *r : resized(-1, -2, 0);
    if (DEmptyRect(&tab)) return;
    Paint(tab, body);
    // Draws one of the sides that don't join the page; light falls from above and the left.
    const auto edge = [&](int32_t fromH, int32_t fromV, int32_t toH, int32_t toV, bool lit) {
        SelectShade(mono ? 0 : lit ? light : dark);
        DMoveTo(fromH, fromV);
        DLineTo(toH, toV);
    };
    const int32_t right = tab.right - 1, bottom = tab.bottom - 1, cut = flat ? 0 : 1;  // missing at its corners
    // Each of the four tests leaves out the side that joins the page. The cut shortens a line only
    // where it meets another drawn side, so lines that run to the page keep their full length
    // there.
    if (side != kLeftShape)
        edge(right, tab.top + (upright || side != kDownShape) * cut, right,
             bottom - (upright || side == kDownShape) * cut, false);
    if (side == kLeftShape || side == kRightShape || side == kDownShape)
        edge(tab.left + (side != kRightShape) * cut, bottom, right - (side != kLeftShape) * cut, bottom, false);
    if (side != kRightShape)
        edge(tab.left, tab.top + (side != kDownShape) * cut, tab.left, bottom - (upright || side == kDownShape) * cut,
             true);
    if (side != kDownShape)
        edge(tab.left + (side != kRightShape) * cut, tab.top, right - (side != kLeftShape) * cut, tab.top, true);
}

void DrawTabSelection(const Rect* r, uint32_t color) {
    if (color == kNoColor) return;
    // A null rectangle becomes an empty one, which DrawRect refuses.
    const Rect grown = r ? InsetRect(*r, -1) : Rect{};
    uint32_t frame, fill;
    DGetHilites(color, &frame, nullptr, 0.6, 0);
    DGetHilites(color, &fill, nullptr, 0.8, 0);
    DrawRect(&grown, frame, fill, kStyledShape, 1, kUprightShape);
    // With kNoColor as fill this adds just a frame in the full colour, over the edge of the
    // lighter area drawn before.
    DrawRect(&grown, color, kNoColor, kPlainShape, 1, 0);
}

void DrawArrowTowardsDownLeftOrRight(const Rect* r, uint32_t color, uint32_t direction) {
    // Reads r before the test below, so it must not be null.
    Rect box = InsetRect(*r, 2);
    const bool toRight = direction == kRightShape;
    if (toRight) {
        box.top = int16_t(box.top + 5);
        box.left = int16_t(box.left + 5);
    }
    if (RefusedShape(&box, "DrawArrowTowardsDownLeftOrRight() empty rect")) return;
    const PenScope pen;
    // The tip sits in a lower corner of the box, and away points from it towards the tail. A
    // rectangle from 0 to 16 with the arrow to the left gives size 11 and head 5: the tip is at h
    // 2, v 13, and the shaft rises at 45 degrees to h 13, v 2.
    const int32_t size = std::min(RectWidth(&box), RectHeight(&box)) - 1, head = size / 2, tipV = box.bottom - 1,
                  tipH = toRight ? box.right - 1 : box.left, away = toRight ? -1 : 1;
    const Point corner[] = {{int16_t(tipV - head), int16_t(tipH)},
                            {int16_t(tipV), int16_t(tipH)},
                            {int16_t(tipV), int16_t(tipH + away * head)}};
    SelectShade(color);
    DPolyLine(corner, 2);
    DMoveTo(tipH, tipV);
    DLineTo(tipH + away * size, tipV - size);
}
