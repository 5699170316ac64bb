// What wires look like where terminals are explained: their type has a colour, a width and a pattern. For the UI
// thread.
#pragma once
#include <vector>

#include "qxrt/Drawing.h"
#include "tdcore/TDImpPtr.h"

// Of a wire: horizontal and vertical lines, one after the other.
struct WireRoute {
    static constexpr int32_t kMostLines = 3;
    struct Line {
        int16_t length;
        bool isVertical;
    };
    Line lines[kMostLines] = {};
    int32_t count = 0;

    void Add(int32_t length, bool isVertical);  // nothing for a length of 0
    Point End(Point start) const;
};

// What is drawn for it along its route, one over the other: each as wide as its pen, the widest first.
std::vector<PenState> WireLinesOf(const TDImpPtr& type);
Point DrawWireSample(Point start, const WireRoute& route, const TDImpPtr& type);  // the end of it
