/*
 * Keeps the pixel points of a plot in a resizable handle and thins them out in place. The number
 * of points is stored twice, in the handle and in cnt; SetPointCount writes both, so a change of
 * length goes through it. CompactPointList writes to the front of the array while it reads ahead,
 * then shrinks the handle. MarkPixelDrawn only keeps the marks and leaves removal to its caller.
 */
#include "graphs/PlotPoints.h"

#include "QXManager/DrawProcs.h"
#include "graphs/ScaleMap.h"
#include "qxrt/Errors.h"
#include "qxrt/MemoryManager.h"

MgErr SetPointCount(PlotData* plot, int32_t count) {
    const size_t size = offsetof(GraphArray<Point32>, items) + static_cast<size_t>(count) * sizeof(Point32);
    if (DSSetHandleSizeOrNewHandle(reinterpret_cast<UHandle*>(&plot->mapped), size)) return kErrUnusable;
    (*plot->mapped)->count = plot->cnt = count;
    return kErrNone;
}

namespace {

bool IsGap(const Point32& point) {
    return point.v == gapMarker || point.h == gapMarker;
}
bool AreOpposite(int32_t a, int32_t b) {
    return (a < 0 && b > 0) || (a > 0 && b < 0);
}

// True when the step to the next point continues the straight run before it.
bool GoesOn(const Point32& run, const Point32& step) {
    // A step back is not merged, because the turning point is an end of the line. A sloping step
    // must equal the whole run so far: after two steps of (1, 1) the run is (2, 2), so a third one
    // starts a new run.
    if (!step.h) return !step.v || (!run.h && !AreOpposite(step.v, run.v));
    if (!step.v && !run.v && !AreOpposite(step.h, run.h)) return true;
    return step.v == run.v && step.h == run.h;
}

}  // namespace

MgErr CompactPointList(PlotData* plot) {
    const int32_t count = ItemCount(plot->mapped);
    if (count < 3) return kErrNone;
    Point32* const points = (*plot->mapped)->items;
    int32_t last = 1;
    Point32 run = {points[1].v - points[0].v, points[1].h - points[0].h};
    for (int32_t i = 2; i < count; i++) {
        const Point32 point = points[i], step = {point.v - points[last].v, point.h - points[last].h};
        if (GoesOn(run, step) && IsGap(point) == IsGap(points[last])) {
            run = {run.v + step.v, run.h + step.h};
        } else {
            run = step;
            last++;
        }
        points[last] = point;
    }
    return SetPointCount(plot, last + 1);
}

uint8_t MarkPixelDrawn(uint8_t* map, const Point32& point, const Rect32& r) {
    if (point.v < r.top || point.v >= r.bottom || point.h < r.left || point.h >= r.right) return 0;
    const size_t width = static_cast<size_t>(int64_t{r.right} - r.left);
    uint8_t& pixel =
        map[static_cast<size_t>(int64_t{point.v} - r.top) * width + static_cast<size_t>(int64_t{point.h} - r.left)];
    const uint8_t before = pixel;
    pixel = 1;
    return before;
}

void FramePolyline(const Rect& r) {
    const Point corners[] = {
        {r.top, r.left}, {r.top, r.right}, {r.bottom, r.right}, {r.bottom, r.left}, {r.top, r.left}};
    DPolyLine(corners, 4);
}
