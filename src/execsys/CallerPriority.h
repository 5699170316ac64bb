// Called programs run at least at the priority of their callers.
#pragma once

class VirtualInstrument;

// Updates the callee's priority when a caller has come, has got its program, or is gone.
void FollowCallerPriority(VirtualInstrument& callee, const VirtualInstrument& caller, bool isGone = false);
