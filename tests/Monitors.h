// A display with two monitors, as a laptop has beside a larger one. The main one is on the right, and the other one is
// lower down, so that the display's corner (0, 0) lies on neither.
#pragma once
#include "qxrt/Rectangles.h"

constexpr Rect kMainMonitor = {0, 500, 600, 1100}, kSmallMonitor = {200, 0, 500, 500};

// Makes it the display that the environment names; false when there is none to start.
bool StartMonitors();
