// Scroll bars, which their owners describe anew at each call: where they are, the first position that is shown, how
// many are, and how many there are in all. For the UI thread only.
#pragma once
#include "QXManager/Rectangles.h"

extern Point gScrollBarSizes;  // the height of level ones, the width of upright ones

struct ScrollBar {
    Rect rect;
    int32_t value, visible, total;
    bool vertical;
    int32_t style = 0;
};
void DrawSBar(const ScrollBar& bar);
// The next step of the mouse's work on it, for TScrollByCode and its like; 0: the button has been released.
int32_t TrackSBar(const ScrollBar& bar, Point mouse);
