/*
 * Lays out the handles of a decoration and finds the one under a point. A HandleInfo holds the
 * shape and the handle size; HitHandle passes both to HandleGeometry, then searches as many
 * squares as that reports draggable. Nothing is stored between calls: the squares are computed
 * anew from the bounds.
 */
#include "actions/GrabHandles.h"

#include "QXManager/Images.h"
#include "QXManager/Rectangles.h"
#include "mgcore/DebugStream.h"

ShapeKind ImageShapeKind(int32_t image) {
    switch (image ? IQueryProcImagePoint(image, nullptr, nullptr) : 0) {
        case 0:
            return kRectangleShape;
        case 1:
            return kOvalShape;
        case 2:
            return kLineShape;
        default:
            DbgMsg(kDWarn) << "unknown image type";
            return kNoShape;
    }
}

static void SetCorners(Point* points, const Rect& r) {
    const Point corners[] = {{r.top, r.left}, {r.top, r.right}, {r.bottom, r.left}, {r.bottom, r.right}};
    std::copy_n(corners, 4, points);
}
static Rect SquareAt(int32_t top, int32_t left, int32_t size) {
    return {Pinned(top), Pinned(left), Pinned(top + size), Pinned(left + size)};
}
int32_t HandleGeometry(ShapeHandles* out, const Rect& bounds, ShapeKind kind, int32_t size) {
    constexpr double kOnOval = 0.8535533905933;  // the part of the diameter at which the diagonal meets the oval
    if (size == kUsualHandleSize) size = 6;
    *out = {};
    // What a case leaves out stays zero: an oval gets points but no squares, and a line fills two
    // of the four.
    switch (kind) {
        case kRectangleShape:
        case kBoxShape: {
            // The squares stand out from the bounds by one. With size 6, a top of 10 gives 9 to
            // 15, and a bottom of 50 gives 45 to 51.
            const int32_t last = size - 1;
            SetCorners(out->points, bounds);
            out->handles[0] = SquareAt(bounds.top - 1, bounds.left - 1, size);
            out->handles[1] = SquareAt(bounds.top - 1, bounds.right - last, size);
            out->handles[2] = SquareAt(bounds.bottom - last, bounds.left - 1, size);
            out->handles[3] = SquareAt(bounds.bottom - last, bounds.right - last, size);
            return 0;
        }
        case kOvalShape: {
            const double down = RectHeight(&bounds) * kOnOval, right = RectWidth(&bounds) * kOnOval;
            // Fractions are cut off: from top 0 to bottom 100, down is 85.36, and the points lie
            // at 14 and 85.
            SetCorners(out->points, {Pinned(int32_t(bounds.bottom - down)), Pinned(int32_t(bounds.right - right)),
                                     Pinned(int32_t(bounds.top + down)), Pinned(int32_t(bounds.left + right))});
            return 0;
        }
        case kLineShape:
            out->points[0] = {bounds.top, bounds.left};
            out->points[1] = {bounds.bottom, bounds.right};
            for (int32_t i = 0; i < 2; i++)
                out->handles[i] = SquareAt(out->points[i].v - size / 2, out->points[i].h - size / 2, size);
            // Only the ends of a line can be dragged. The other shapes answer 0, so HitHandle
            // finds nothing on them.
            return 2;
        case kNoShape:
            break;
    }
    return 0;
}

HandleInfo DecorationHandleInfo(uint32_t objFlags) {
    constexpr uint32_t kHasHandles = 0x1;
    // Size 0 makes squares without area.
    return {kRectangleShape, objFlags & kHasHandles ? 4 : 0};
}
HandleInfo ImageHandleInfo(int32_t image, uint32_t objFlags) {
    return {ImageShapeKind(image), DecorationHandleInfo(objFlags).size};
}
int32_t HitHandle(Point where, const Rect& bounds, int32_t image, HandleInfo info, uint32_t objFlags) {
    constexpr uint32_t kSizedByOwner = 0x20;
    if (objFlags & kSizedByOwner) return -1;
    Rect shape = bounds;
    Point ends[2];
    // The bounds can't tell which way a line slants, so the image's own ends replace them if it
    // can give them.
    if (info.kind == kLineShape && image && !IProcImagePoints(image, ends, nullptr))
        shape = {ends[0].v, ends[0].h, ends[1].v, ends[1].h};
    ShapeHandles its;
    const int32_t count = HandleGeometry(&its, shape, info.kind, info.size);
    // Where the squares of a short line overlap, the first end wins.
    for (int32_t i = 0; i < count; i++)
        if (DPtInRect(PackPoint(where), &its.handles[i])) return i;
    return -1;
}
