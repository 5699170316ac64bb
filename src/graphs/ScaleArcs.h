// Points and rectangles around the centre of a circular scale. Angles are in radians, counter-clockwise from the right.
// The v of points grows downwards.
#pragma once
#include "graphs/ScaleMap.h"

class Part;
class Scale;

// The offset of a point from the centre, rounded.
void PolarOffset(int32_t* h, int32_t* v, double radius, double angle);
void PolarToCartesian(double* x, double* y, double radius, double angle);
void PointAngleAndDistance(Point a, Point b, double* angle, double* distance);  // from b to a
int32_t PointQuadrant(Point a, Point b);  // the quadrant of a around b: 1 above right, then counter-clockwise

Rect ArcBounds(const ScaleMap& map, double innerRadius, double outerRadius);  // of a ring along the scale's arc
// The bounds of a ring of colours. The image of its part has a point on the inner edge and one on the outer edge.
Rect ArcRampBounds(const Scale* scale, const Part* ramp);
// Before the arc gets another centre or radius, take the ring of colours; place it when the arc has changed.
struct ColorRing {
    double inner, outer;  // radii; 0 without a ring
    bool operator==(const ColorRing&) const = default;
};
ColorRing ColorRingOf(const Scale* scale);
void PlaceColorRing(const Scale* scale, const ColorRing& ring);
