// Boxes of numbers, as ValidatedValues.h has them, for the engine's own callers. Their list exists while a module has
// opened one.
#pragma once
#include "mgcore/MgTypes.h"

void NewRegisteredBlock(void** block, int32_t value);  // null when there is no list, or no room in it
// Answers the value of a block, or -1 without a list. test: only if the block is listed; release: frees it if it is.
int32_t CheckRegisteredBlock(void* block, int32_t test, int32_t release);
int32_t UnregisterBlock(void* block);  // whether it was listed; the caller owns it then
