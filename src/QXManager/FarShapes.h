// Lines and polygons of any size. X has 16 bits for a coordinate and a limit for each request. So parts far outside of
// the port are cut off first, which keeps the rest in its place, and long lines are sent in pieces.
#pragma once
#include <cstddef>
#include <vector>

#include "QXManager/Port.h"

struct _XGC;

class FarShape {
public:
    FarShape();
    void Reserve(size_t count) { m_points.reserve(count); }
    void Add(int64_t h, int64_t v) { m_points.push_back({double(h), double(v)}); }  // in X coordinates
    void DrawLines(_XGC* gc) const;                                                 // lines from each point to the next
    // shape: how X is to fill it. Draws nothing if the visible part is too large for a request.
    void Fill(_XGC* gc, int shape);
    bool IsNear(int64_t h, int64_t v) const {
        return h >= m_box.left && h <= m_box.right && v >= m_box.top && v <= m_box.bottom;
    }

private:
    struct At {
        double h, v;
    };
    bool Cut(At* from, At* to) const;  // false: the line lies outside of the box

    std::vector<At> m_points;
    Rect m_box;  // the port's clip with much room around it, so that lines which are cut keep their direction
};
