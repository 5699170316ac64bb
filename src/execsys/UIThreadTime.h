// Divides the time of the UI thread between programs and the events of windows. A program has the thread for a slice of
// the countdown, and longer as long as no event waits.
#pragma once
#include "windows/Above.h"

bool IsInExec();  // whether the thread runs programs; always true for other threads than the UI thread
void SetUISliceShort(bool isShort);
bool UISliceIsOver();      // true: windows are to have the thread now; false: the next slice has begun
void YieldUIContextNow();  // the calling program gives the thread up at once

IQXManagerMinimal* GetManagerInterface();             // the manager of the main loop; null without one
void WaitForExecEvent(ThEvent event, bool servesUI);  // handles the events of windows meanwhile
