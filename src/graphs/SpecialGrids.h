// The grids of XY graphs for control systems: circles of constant magnitude on a Nyquist plot, contours of magnitude
// and phase on a Nichols plot, and lines of constant damping and frequency in the s plane and the z plane.
#pragma once
#include "QXManager/Rectangles.h"

struct ScaleMap;

// graphType: from kFirstSpecialXYGraph on. Nothing is drawn outside of the area.
void DrawSpecialGrid(const Rect& area, const ScaleMap& x, const ScaleMap& y, int32_t graphType, uint32_t color,
                     bool withLabels);
