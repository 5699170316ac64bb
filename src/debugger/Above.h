// What the debugger asks of the floors above.
#pragma once
#include "mgcore/MgTypes.h"

class VirtualInstrument;

// The values of some slots have passed a node while the execution is shown: for debuggers on other machines.
void SendAutoProbeValues(VirtualInstrument& vi, int32_t firstSlot, int32_t count);
