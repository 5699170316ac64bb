// Lines whose slanted parts have soft edges, and colors that let through what is below them.
#pragma once
#include "QXManager/Rectangles.h"

struct _XGC;

// In the coordinates of X, as the graphics context draws lines. False, and nothing drawn: the display can't, or the
// context has a pattern or a mode.
bool DrawSmoothLines(_XGC* gc, const Point32* points, int32_t last);
// False, and nothing drawn: the display can't. color: a plain one.
bool DrawTransparentRect(const Rect& r, uint32_t color, uint8_t alpha);
