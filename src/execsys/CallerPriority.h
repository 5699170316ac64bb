// The programs that a VI calls run at least at its priority.
#pragma once

class VirtualInstrument;

// A caller has come, or gone, or has its program now.
void FollowCallerPriority(VirtualInstrument& callee, const VirtualInstrument& caller);
