// Signals named by cookies, and the handlers that wait for them; most stands in the public header.
#pragma once
#include "mgcore/MgTypes.h"
#include "qxrt/Occurrences.h"

// Called when the table of interrupt-safe raises is nearly full, possibly from a signal handler; null for none.
void OccSetNearlyFullHook(void (*proc)());

// As OnOccurrence without the past, but the callback runs on the timer's thread, when the occurrence's time comes.
// Other raises wait for the next time that the thread wakes.
MgErr OnOccurrenceByTimer(MagicCookie hdlr);
// Waits until the callback that runs there has returned, unless that is the caller.
MgErr DeallocTimerOccurHdlr(MagicCookie hdlr);

// Four words that others may use while the service runs; null when it does not.
void** OccGetInterruptSafeBlock();

class IServiceObject;
IServiceObject* GetOccurrenceManagerService();
