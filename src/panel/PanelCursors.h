// The cursors of panels, by the numbers that objects have for them. For the UI thread.
#pragma once
#include "qxrt/Windows.h"

enum ProgramWindowFlags : uint32_t {  // of windows, beside those of windows/Windows.h
    kProgramCursor = 0x10000,         // its program has chosen its cursor, which stays whatever lies under the mouse
    kClicksDisabled = 0x20000,        // by its program
};

// -1: the arrow; beyond the panels' own it is an image of the program's. One that the program has set stays. False:
// there is no such cursor.
bool SetObjCursor(int32_t cursor, WindHandle window);
int32_t PanelCursorImage(int32_t cursor);    // from 0 to 85; 0 when it can't be had
void SetCursorOfAllWindows(int32_t cursor);  // in place of their own; 0: no longer
// The busy cursor moves on when that is due: *frame is the one to show now, or 0. Whether it is due or shown; when busy
// ends, whether it was.
bool BusyCursorStep(bool busy, int32_t* frame, bool immediately);
