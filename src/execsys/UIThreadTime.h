// The time of the UI thread. It runs programs, and the windows' events are handled between them: a program has it for a
// slice of the countdown, and longer as long as no event waits.
#pragma once
#include "windows/Above.h"

bool IsInExec();  // the thread runs programs: always true but on the UI thread
void SetUISliceShort(bool isShort);
bool UISliceIsOver();      // the windows are to have the thread now; otherwise the next slice has begun
void YieldUIContextNow();  // the calling program gives it up at once

IQXManagerMinimal* GetManagerInterface();             // of the main loop; null without one
void WaitForExecEvent(ThEvent event, bool servesUI);  // the windows' events are handled meanwhile
