// Signals named by cookies, and the handlers that wait for them; see also the public header.
#pragma once
#include "mgcore/MgTypes.h"
#include "qxrt/Occurrences.h"

// Called when the table of interrupt-safe raises is nearly full, possibly from a signal handler; null for none.
void OccSetNearlyFullHook(void (*proc)());

// As OnOccurrence without the past, but the callback runs on the timer's thread, at the occurrence's time. After other
// raises it runs when that thread wakes the next time.
MgErr OnOccurrenceByTimer(MagicCookie hdlr);
// Waits until a callback on the timer's thread has returned, unless the callback itself calls.
MgErr DeallocTimerOccurHdlr(MagicCookie hdlr);

// Four words for other components; null while the service doesn't run.
void** OccGetInterruptSafeBlock();

class IServiceObject;
IServiceObject* GetOccurrenceManagerService();
