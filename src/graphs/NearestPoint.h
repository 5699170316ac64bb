// Finds which of many points is nearest to a pixel.
#pragma once
#include "graphs/PlotMapping.h"
#include "graphs/PlotTypes.h"

double PointDistance(int32_t metric, double dx, double dy);  // metric: a DistanceMetric

struct NearestPixel {
    int32_t index = -1;  // the first of equally near points; -1: no point has a place
    double distance = 0;
};
// Stops at a point that is as near as nearEnough. Below 0: compares all points.
NearestPixel FindNearestPixel(const ScaleMap& xScale, const ScaleMap& yScale, const ValueRun& x, const ValueRun& y,
                              int32_t count, const Point32& point, int32_t metric, double nearEnough);

// Tells where a scale shows values, in pixels but not rounded to them. NaN lies at gapMarker.
class ExactScale {
public:
    explicit ExactScale(const ScaleMap& map);
    double PlaceOf(double value) const;

private:
    double Counted(double value) const;

    const bool m_isLog;
    const int32_t m_start;
    const double m_minimum, m_factor;
};
// Also tells points apart that share a pixel. h and v: places on the panel, as ExactScale has them.
NearestPixel FindNearestPlace(const ScaleMap& xScale, const ScaleMap& yScale, const ValueRun& x, const ValueRun& y,
                              int32_t count, double h, double v, int32_t metric);
