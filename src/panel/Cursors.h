// The cursors of panels, by the numbers that objects have for them. For the UI thread.
#pragma once
#include "qxrt/Windows.h"

void SetObjCursor(int32_t cursor, WindHandle window);  // -1: the arrow. One that the program has set stays
void SetCursorOfAllWindows(int32_t cursor);            // in place of their own; 0: no longer
// The busy cursor moves on when that is due: *frame is the one to show now, or 0. Whether it is due or shown; when busy
// ends, whether it was.
bool BusyCursorStep(bool busy, int32_t* frame, bool immediately);
