// The grids of XY graphs for control systems: circles of constant magnitude on a Nyquist plot, contours of magnitude
// and phase on a Nichols plot, and lines of constant damping and frequency in the s plane and the z plane.
#pragma once
#include "QXManager/Rectangles.h"

struct ScaleMap;

// graphType: kFirstSpecialXYGraph and the next ones. The area is clipped to.
void DrawSpecialGrid(const Rect& area, const ScaleMap& x, const ScaleMap& y, int32_t graphType, uint32_t color,
                     bool withLabels);
