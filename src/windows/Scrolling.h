// Scrolling what windows show. For the UI thread.
#pragma once
#include "qxrt/Windows.h"

// Moves what shows in the rectangle, up and to the left by so many pixels; what comes in is out of date then. False:
// all of the rectangle is, as while something else of the window waits to be drawn.
bool WScrollRect(WindHandle window, const Rect& r, int32_t up, int32_t left);
