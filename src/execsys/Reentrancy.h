// Changes whether the calls of a VI run in clones, while the VI is in memory. UI thread only.
#pragma once
#include "mgcore/MgTypes.h"

class VirtualInstrument;
struct DSHeader;

// Counts from now on. 1, and nothing changes: the VI, or one that leads to it, is in use.
MgErr ChangeVIReentrancy(VirtualInstrument& vi, bool isReentrant);
MgErr FollowReentrancy(DSHeader* program);  // updates a program whose VI has changed so
