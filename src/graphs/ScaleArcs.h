// Points and areas around the centre of a circular scale. Angles are radians, counter-clockwise from the right; points
// have v growing downwards.
#pragma once
#include "graphs/ScaleMap.h"

class Part;
class Scale;

void PolarOffset(int32_t* h, int32_t* v, double radius, double angle);  // from the centre, rounded
void PolarToCartesian(double* x, double* y, double radius, double angle);
void PointAngleAndDistance(Point a, Point b, double* angle, double* distance);  // of a as seen from b
int32_t PointQuadrant(Point a, Point b);  // where a lies around b: 1 above right, then counter-clockwise

Rect ArcBounds(const ScaleMap& map, double innerRadius, double outerRadius);  // of the ring along the scale's arc
// A ring of colours: its part's image has a point on the inner edge and one on the outer edge.
Rect ArcRampBounds(const Scale* scale, const Part* ramp);
bool PlaceColorRampOnArc(const Scale* scale, Part* ramp);  // when the arc has changed; true when it moved
