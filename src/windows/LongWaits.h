// For who waits on the UI thread until a program has ended or another machine has answered.
#pragma once
#include "mgcore/MgTypes.h"

// One turn of the waiting: does what was posted, and draws what has changed or was covered. What the user does comes
// afterwards. Sleeps when there was nothing to do.
void WorkWhileWaiting(int32_t mostMs);
