// The menu in which users choose a colour: a ramp of greys, two fields of all hues, and what was chosen before. It
// shows the colour under the pointer. For the UI thread.
#pragma once
#include "qxrt/Rectangles.h"

// At the rectangle, in the coordinates of what is drawn on now. False: nothing was chosen.
bool PopUpColorMenu(const Rect& at, bool offersTransparent, uint32_t* color);
