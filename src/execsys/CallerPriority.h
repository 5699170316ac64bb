// The programs that a VI calls run at least at its priority.
#pragma once

class VirtualInstrument;

// A caller has come, or has its program now; or it is gone.
void FollowCallerPriority(VirtualInstrument& callee, const VirtualInstrument& caller, bool isGone = false);
