#include "QXManager/Shapes.h"

#include <algorithm>

#include "QXManager/DrawProcs.h"
#include "QXManager/Pens.h"
#include "mgcore/DebugStream.h"

namespace {

struct Look {
    explicit Look(uint32_t frameColor, uint32_t shapeFlags) : frame(frameColor), flags(shapeFlags), mono(DIsBW()) {
        solid = flags & (mono ? kSolidOnMono : kSolidShape);
        plain = flags & (mono ? kPlainOnMono : kPlainShape);
        DGetHilites(frame, &light, &dark, 0.5, 0.5);
        if (flags & kSunkenShape) std::swap(light, dark);
    }
    uint32_t frame, flags, light, dark;
    bool mono, solid, plain;
};

void Select(uint32_t color, uint32_t bwColor = 0) {
    DSelectNormPen(color, bwColor);
}
bool Refused(const Rect* r, const char* message) {
    if (r && !DEmptyRect(r)) return false;
    DbgMsg(kDPrintf) << message;
    return true;
}
Rect Grown(Rect r, int32_t by) {
    DInsetRect(&r, -by, -by);
    return r;
}

// Corner to corner over the left and top edges, and over the others.
void TopLeft(const Rect& r, uint32_t color) {
    Select(color);
    DMoveTo(r.left, r.bottom - 2);
    DMHLineTo(r.right - 2, r.top, 1);
}
void BottomRight(const Rect& r, uint32_t color) {
    Select(color);
    DMoveTo(r.right - 1, r.top + 1);
    DMHLineTo(r.left + 1, r.bottom - 1, 1);
}

}  // namespace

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
    if (Refused(given, "DrawRect empty rect")) return;
    const PenScope pen;
    const Look look(frame, flags);
    Rect r = *given;
    if (flags & kInnerShape) DInsetRect(&r, 1, 1);
    if (look.solid || (look.plain && frame == fill && !extra)) {
        Select(frame);
        return DPaintRect(&r);
    }
    Rect inner = r;
    const int32_t rings = InsetByBevel(&inner, bevel);
    if (fill != kNoColor) {
        Select(fill, 0xFFFFFF);
        DPaintRect(&inner);
    }
    if (frame != kNoColor) {
        for (int32_t ring = 1; ring <= rings; ring++) {
            const Rect edge = Grown(inner, ring);
            if (look.plain || look.mono) {
                Select(frame);
                DFrameRect(&edge);
                continue;
            }
            Select(frame);
            DSetPixel(edge.right - 1, edge.top);
            DSetPixel(edge.left, edge.bottom - 1);
            TopLeft(edge, look.light);
            BottomRight(edge, look.dark);
        }
        if (look.mono && !look.plain && rings > 0) {  // gray instead of a shadow
            DSelectPen(gGrayPen, 0, 0xFFFFFF);
            DMoveTo(inner.left, flags & kOtherGraySide ? inner.top : inner.bottom - 1);
            DMHLineTo(inner.right - 1, flags & kOtherGraySide ? inner.bottom - 1 : inner.top,
                      !(flags & kOtherGraySide));
        }
    }
    if (flags & kBlackOutline) {
        Select(0);
        DFrameRect(&r);
    }
    if (extra) DrawGroove(&r, frame, fill, flags, extra);
}

void DrawRectShaded(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, int32_t bevel, uint32_t extra,
                    int32_t kind) {
    if (kind == 5) {
        uint32_t unused;
        DGetHilites(fill, &unused, &fill, 0, 0.35);
        if (fill == kNoColor) fill = 0xEEEEEE;
    }
    DrawRect(r, frame, fill, flags, bevel, extra);
}

void DrawGroove(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, uint32_t orientation) {
    const PenScope pen;
    const Look look(frame, flags);
    const bool upright = (orientation & kUprightShape) == kUprightShape;
    const int32_t middle = upright ? (r->left + r->right) / 2 : (r->top + r->bottom) / 2;
    const auto line = [&](int32_t at) {
        DMoveTo(upright ? at : r->left, upright ? r->top : at);
        DLineTo(upright ? at : r->right - 1, upright ? r->bottom - 1 : at);
    };
    if (look.mono || look.plain || look.solid) {
        Select(frame);
        return line(middle);
    }
    Select(look.dark);
    line(middle);
    Select(look.light, fill);
    line(middle + 1);
}

bool MakeTri(const Rect* r, uint32_t direction, Point out[3]) {
    if (Refused(r, "MakeTri empty rect")) return false;
    const auto h = int16_t(r->left + (r->right - r->left) / 2), v = int16_t(r->top + (r->bottom - r->top) / 2);
    const auto right = int16_t(r->right - 1), bottom = int16_t(r->bottom - 1);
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
void DrawTriCore(const Point corners[3], uint32_t frame, uint32_t fill, uint32_t flags) {
    const PenScope pen;
    const Look look(frame, flags);
    const Point closed[] = {corners[0], corners[1], corners[2], corners[0]};
    const uint32_t inside = look.solid ? frame : fill;
    if (inside != kNoColor) {
        Select(inside, look.solid ? 0 : 0xFFFFFF);
        DPaintPoly(closed, 3, 0);
    }
    if (frame == kNoColor) return;
    if (look.mono || look.plain || look.solid) {
        Select(frame);
        return DPolyLine(closed, 3);
    }
    Select(look.light);
    DPolyLine(closed, 2);
    Select(look.dark);
    DPolyLine(closed + 2, 1);
}
void DrawTri(const Rect* r, uint32_t frame, uint32_t fill, uint32_t flags, uint32_t direction) {
    Point corners[3];
    if (MakeTri(r, direction, corners)) DrawTriCore(corners, frame, fill, flags);
}
