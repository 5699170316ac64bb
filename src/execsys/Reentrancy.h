// Whether the calls of a VI run in clones, changed while it is in memory. UI thread only.
#pragma once
#include "mgcore/MgTypes.h"

class VirtualInstrument;
struct DSHeader;

// From now on. 1, and nothing changes: the VI, or one that leads to it, is in use.
MgErr ChangeVIReentrancy(VirtualInstrument& vi, bool isReentrant);
MgErr FollowReentrancy(DSHeader* program);  // of a VI for which that has changed
