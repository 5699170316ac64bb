// Lines and polygons of any size. X has 16 bits for a coordinate and a limit for each request: what lies far outside of
// the port is cut off first, so that the rest stays where it belongs, and long lines go over in pieces.
#pragma once
#include <cstddef>
#include <vector>

#include "QXManager/Port.h"

struct _XGC;

class FarShape {
public:
    FarShape();
    void Reserve(size_t count) { m_points.reserve(count); }
    void Add(int64_t h, int64_t v) { m_points.push_back({double(h), double(v)}); }  // X coordinates
    void DrawLines(_XGC* gc) const;                                                 // from each point to the next
    void Fill(_XGC* gc, int shape);  // one of X. Nothing when no request holds what can be seen
    bool IsNear(int64_t h, int64_t v) const {
        return h >= m_box.left && h <= m_box.right && v >= m_box.top && v <= m_box.bottom;
    }

private:
    struct At {
        double h, v;
    };
    bool Cut(At* from, At* to) const;  // false: nothing of the line lies in the box

    std::vector<At> m_points;
    Rect m_box;  // what the port shows, with much around it, so that lines which are cut keep their direction
};
