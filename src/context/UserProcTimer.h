// Delayed calls of functions on the UI thread. For any thread.
#pragma once
#include "windows/EventQueue.h"

// Calls the function after the delay; calls are made in the order of their times. kErrNoMemory: memory has run out, or
// there is no main loop.
MgErr PostUserProcAfterDelay(uint32_t delayMs, UserProc function, uint64_t a1, uint64_t a2 = 0, uint64_t a3 = 0,
                             uint64_t a4 = 0);
void DisposeUserProcTimer();  // drops all pending calls
