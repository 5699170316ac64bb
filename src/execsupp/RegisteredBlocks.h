// The same boxes of numbers as ValidatedValues.h has, for the engine's own callers. There is a list of them while a
// module has opened one.
#pragma once
#include "mgcore/MgTypes.h"

void NewRegisteredBlock(void** block, int32_t value);  // null when there is no list, or no room in it
// The value of a block, -1 without a list. test: only when it is listed; release: frees it, if it is.
int32_t CheckRegisteredBlock(void* block, int32_t test, int32_t release);
int32_t UnregisterBlock(void* block);  // whether it was listed; the caller has it then
