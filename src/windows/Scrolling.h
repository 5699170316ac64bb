// Scrolls areas of windows. For the UI thread.
#pragma once
#include "qxrt/Windows.h"

// Moves the pixels of the rectangle up and to the left, and invalidates the area that appears. False: the whole
// rectangle is invalid instead, such as when other areas of the window wait to be drawn.
bool WScrollRect(WindHandle window, const Rect& r, int32_t up, int32_t left);
