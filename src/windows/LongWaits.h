// For who waits on the UI thread until a program has ended, or another machine or a disk has answered.
#pragma once
#include "mgcore/MgTypes.h"

class PathRef;

// One turn of the waiting: does what was posted, and draws what has changed or was covered. What the user does comes
// afterwards. Sleeps when there was nothing to do.
void WorkWhileWaiting(int32_t mostMs);

// A disk may need ten seconds to start, and a network disk comes later than the machine. Panels go on meanwhile, as
// behind a dialog: VIs may close. False: it doesn't answer.
bool WaitForDisk(const PathRef& path, uint32_t mostMs = 30000);
