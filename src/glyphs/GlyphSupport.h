// Helpers for glyph procedures. Angles are in degrees, clockwise from the top.
#pragma once
#include "QXManager/Images.h"
#include "QXManager/Shapes.h"

bool PtInOval(PackedPoint p, const Rect* r);
bool RectMeetsOval(const Rect* r, const Rect* oval);
bool PtInConvexPoly(PackedPoint p, int32_t count, const Point* corners);

void PiccShrinkRect(Rect* r, int32_t dh, int32_t dv);  // at the right and the bottom; at least one pixel remains
bool PiccRingHit(PackedPoint p, const Rect* r, int32_t width, bool oval = false);

void PiccSelectShadePen(uint32_t color, bool lighter);
