// Calls a function once, after a delay, on the timer's thread. It can be started again at any time. It is a member of
// its owner, who starts, cancels and disposes of it on one thread at a time, and guards data that the callback shares.
#pragma once
#include "qxrt/Occurrences.h"

struct OccurrenceTimer {
    MagicCookie occurrence = 0, handler = 0;
    uint32_t isSetUp = 0;
};

MgErr OccurrenceTimerSetup(OccurrenceTimer* timer, OccurProc callback, void* arg);  // a second call changes nothing
// A started timer gets the new time; a negative delay stops it.
MgErr OccurrenceTimerStart(OccurrenceTimer* timer, int32_t delayMs);
MgErr OccurrenceTimerCancel(OccurrenceTimer* timer);
// Waits for a running callback, unless the callback itself calls. The caller must not hold a lock that the callback
// takes.
void OccurrenceTimerDispose(OccurrenceTimer* timer);
