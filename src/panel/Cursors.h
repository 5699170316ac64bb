// The cursors of panels, by the numbers that objects have for them. For the UI thread.
#pragma once
#include "qxrt/Windows.h"

void SetObjCursor(int32_t cursor, WindHandle window);  // -1: the arrow. One that the program has set stays
