// Calls of functions on the UI thread, after a delay. Any thread may ask for one.
#pragma once
#include "windows/EventQueue.h"

// In the order of their times. 2: memory runs out, or no main loop runs.
MgErr PostUserProcAfterDelay(uint32_t delayMs, UserProc function, uint64_t a1, uint64_t a2 = 0, uint64_t a3 = 0,
                             uint64_t a4 = 0);
void DisposeUserProcTimer();  // what is still to be called never is
