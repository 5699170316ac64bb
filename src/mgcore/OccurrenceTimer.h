// Calls a function once, after a delay, on the timer's thread; it can be started again at any time. It lies in its
// owner, who starts, cancels and disposes of it on one thread at a time, and guards what the callback shares.
#pragma once
#include "qxrt/Occurrences.h"

struct OccurrenceTimer {
    MagicCookie occurrence = 0, handler = 0;
    uint32_t isSetUp = 0;
};

MgErr OccurrenceTimerSetup(OccurrenceTimer* timer, OccurProc callback, void* arg);  // a second one changes nothing
MgErr OccurrenceTimerStart(OccurrenceTimer* timer, int32_t delayMs);  // again: moves it; below 0: stops it
MgErr OccurrenceTimerCancel(OccurrenceTimer* timer);
// Waits for a callback that is running, unless it is the caller: hold nothing that the callback takes.
void OccurrenceTimerDispose(OccurrenceTimer* timer);
