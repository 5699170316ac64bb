// Which of many points is nearest to a pixel.
#pragma once
#include "graphs/PlotMapping.h"
#include "graphs/PlotTypes.h"

double PointDistance(int32_t metric, double dx, double dy);  // of a DistanceMetric

struct NearestPixel {
    int32_t index = -1;  // the first of equally near ones; -1: there is none with a place
    double distance = 0;
};
// Looks no further once a point is as near as nearEnough; below 0: at all of them.
NearestPixel FindNearestPixel(const ScaleMap& xScale, const ScaleMap& yScale, const ValueRun& x, const ValueRun& y,
                              int32_t count, const Point32& point, int32_t metric, double nearEnough);
