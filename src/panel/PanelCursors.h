// The cursors of panels, by the numbers that objects have for them. For the UI thread.
#pragma once
#include "qxrt/Windows.h"

enum ProgramWindowFlags : uint32_t {  // bits of windows, beside those of windows/Windows.h
    kProgramCursor = 0x10000,         // a program has chosen the cursor, which stays wherever the mouse is
    kClicksDisabled = 0x20000,        // a program has switched clicks off
};

// Sets the cursor of a window, unless a program has chosen one. -1: the arrow; numbers beyond the panels' own are
// images of programs. False: there is no such cursor.
bool SetObjCursor(int32_t cursor, WindHandle window);
int32_t PanelCursorImage(int32_t cursor);    // cursor: 0 to 85; 0 when the image can't be made
void SetCursorOfAllWindows(int32_t cursor);  // replaces the windows' own cursors; 0: ends that
// Moves the busy cursor on when that is due: *frame is the image to show now, or 0. Answers whether the cursor is due
// or shown; when busy ends, whether it was shown.
bool BusyCursorStep(bool busy, int32_t* frame, bool immediately);
