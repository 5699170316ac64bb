// What the debugger needs from the layers above.
#pragma once
#include "mgcore/MgTypes.h"

class VirtualInstrument;

// Tells debuggers on other machines that values in some slots have passed a node while the execution is shown.
void SendAutoProbeValues(VirtualInstrument& vi, int32_t firstSlot, int32_t count);
