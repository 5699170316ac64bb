// Lines whose slanted parts have soft edges, and translucent rectangles.
#pragma once
#include "QXManager/Rectangles.h"

struct _XGC;

// Draws lines as the graphics context would, in X coordinates. False, and nothing drawn, when the display can't, or the
// context has a pattern or a mode.
bool DrawSmoothLines(_XGC* gc, const Point32* points, int32_t last);
// Fills a rectangle. False, and nothing drawn, when the display can't. color: no system colour.
bool DrawTransparentRect(const Rect& r, uint32_t color, uint8_t alpha);
