/*
 * Sends lines and polygons of any extent to X after cutting off what lies far outside the port.
 * DrawLines cuts each line by itself with Cut and joins those that meet, while Fill cuts the whole
 * outline at one side of the box after another. The box is taken from gPort when the object is
 * made, so it does not follow later changes of clip or origin. Fill alters the stored points;
 * DrawLines does not.
 */
#include "QXManager/FarShapes.h"

#include <algorithm>
#include <cmath>
#include <new>

#include "mgcore/DebugStream.h"
#include "windows/Display.h"
#include "windows/X11.h"

namespace {

constexpr size_t kMostLinePoints = 16000;  // points of a line in one request

// Adds in 64 bits and then stops at the limits: 30000 + 8192 = 38192 becomes 32766.
int16_t Grown(int64_t edge, int32_t by) {
    return static_cast<int16_t>(std::clamp<int64_t>(edge + by, INT16_MIN + 1, INT16_MAX - 1));
}
bool Same(XPoint a, XPoint b) {
    return a.x == b.x && a.y == b.y;
}

}  // namespace

FarShape::FarShape() {
    constexpr int32_t kAround = 8192;
    const Rect& clip = gPort.clip;
    // Taking off the origin brings the clip into the X coordinates that Add expects.
    m_box = {Grown(int64_t{clip.top} - gPort.originV, -kAround), Grown(int64_t{clip.left} - gPort.originH, -kAround),
             Grown(int64_t{clip.bottom} - gPort.originV, kAround), Grown(int64_t{clip.right} - gPort.originH, kAround)};
}

// Narrows the part from first to last at each side in turn. For a line from h = 0 to h = 100 and a
// right side at 50, the step is 100 and the room 50, so last becomes 0.5 and the line ends at 50.
bool FarShape::Cut(At* from, At* to) const {
    const double dh = to->h - from->h, dv = to->v - from->v;
    double first = 0, last = 1;  // the part of the line within the box, from 0, its start, to 1, its end
    const auto limit = [&](double step, double room) {
        // The line runs along this side: it lies wholly within or wholly beyond it, and there is
        // nothing to divide by.
        if (step == 0) return room >= 0;
        const double part = room / step;
        // A positive step leads out of the box and limits the end; a negative one leads in and
        // limits the start.
        step > 0 ? last = std::min(last, part) : first = std::max(first, part);
        return first <= last;
    };
    if (!limit(-dh, from->h - m_box.left) || !limit(dh, m_box.right - from->h) || !limit(-dv, from->v - m_box.top) ||
        !limit(dv, m_box.bottom - from->v))
        return false;
    const At start = *from;
    // Ends within the box are not recomputed, so that neighboring lines still meet in the same
    // pixel and DrawLines can join them.
    if (last < 1) *to = {start.h + last * dh, start.v + last * dv};
    if (first > 0) *from = {start.h + first * dh, start.v + first * dv};
    return true;
}

void FarShape::DrawLines(_XGC* gc) const try {
    std::vector<XPoint> run;
    const auto toX = [](At p) { return XPoint{short(std::lround(p.h)), short(std::lround(p.v))}; };
    const auto draw = [&] {
        if (run.size() > 1) XDrawLines(gDisplay, gPort.drawable, gc, run.data(), int(run.size()), CoordModeOrigin);
        run.clear();
    };
    for (size_t i = 1; i < m_points.size(); i++) {
        At from = m_points[i - 1], to = m_points[i];
        if (!Cut(&from, &to)) continue;
        const XPoint start = toX(from);
        // A new run begins after a gap or when the run is full. It repeats the point where the
        // last one ended, so a split line stays connected.
        if (run.empty() || !Same(run.back(), start) || run.size() >= kMostLinePoints) {
            draw();
            run.push_back(start);
        }
        run.push_back(toX(to));
    }
    draw();
} catch (const std::bad_alloc&) {
    DbgMsg(kDWarn) << "No memory for a line of " << uint64_t{m_points.size()} << " points";
}

void FarShape::Fill(_XGC* gc, int shape) try {
    // Cuts the shape at one side of the box. Its outer parts move to that side, where nobody sees them.
    const auto cutAt = [this](double At::*way, double At::*other, double edge, double sign) {
        std::vector<At> kept;
        kept.reserve(m_points.size() + 4);
        const auto inside = [&](const At& p) { return sign * (p.*way - edge) >= 0; };
        for (size_t i = 0; i < m_points.size(); i++) {
            // The outline is closed, so the first point follows the last.
            const At &from = m_points[i ? i - 1 : m_points.size() - 1], &to = m_points[i];
            if (inside(from) != inside(to)) {
                At crossing;
                crossing.*way = edge;
                // The ends lie on different sides of the edge, so the divisor is not 0. From (0,
                // 0) to (100, 40) with the edge at h = 50 the crossing is (50, 20).
                crossing.*other =
                    from.*other + (to.*other - from.*other) * ((edge - from.*way) / (to.*way - from.*way));
                kept.push_back(crossing);
            }
            if (inside(to)) kept.push_back(to);
        }
        m_points.swap(kept);
    };
    const auto isNear = [this](const At& p) { return IsNear(int64_t(p.h), int64_t(p.v)); };
    if (!std::all_of(m_points.begin(), m_points.end(), isNear)) {
        cutAt(&At::h, &At::v, m_box.left, 1);
        cutAt(&At::h, &At::v, m_box.right, -1);
        cutAt(&At::v, &At::h, m_box.top, 1);
        cutAt(&At::v, &At::h, m_box.bottom, -1);
        // Cut parts may run over each other along a side, so only the promise of a convex shape
        // still holds.
        if (shape != Convex) shape = Complex;
    }
    std::vector<XPoint> points;
    // Leaves out points that lie on the same pixel as others, or between two of the same row or column.
    for (const At& p : m_points) {
        const XPoint next = {short(std::lround(p.h)), short(std::lround(p.v))};
        const size_t count = points.size();
        if (count && Same(points.back(), next)) continue;
        const auto isBetween = [&](short XPoint::*along, short XPoint::*across) {
            const XPoint &before = points[count - 2], &middle = points[count - 1];
            // The direction has to stay the same: 1, 5, 9 in a row lose the 5, but 1, 9, 5 keep
            // all three, as the outline turns back.
            return before.*across == middle.*across && middle.*across == next.*across &&
                   (middle.*along >= before.*along) == (next.*along >= middle.*along);
        };
        if (count > 1 && (isBetween(&XPoint::x, &XPoint::y) || isBetween(&XPoint::y, &XPoint::x)))
            points.back() = next;
        else
            points.push_back(next);
    }
    if (points.size() < 3) return;
    // Unlike a line, a filled polygon cannot be split into several requests.
    if (points.size() * sizeof(XPoint) > MostRequestBytes()) {
        DbgMsg(kDWarn) << "A polygon has too many points for the display: " << uint64_t{points.size()};
        return;
    }
    XFillPolygon(gDisplay, gPort.drawable, gc, points.data(), int(points.size()), shape, CoordModeOrigin);
} catch (const std::bad_alloc&) {
    DbgMsg(kDWarn) << "No memory for a polygon of " << uint64_t{m_points.size()} << " points";
}
