// Small blocks in the engine's list of refnum objects.
#pragma once
#include "mgcore/MgTypes.h"

void NewRegisteredBlock(void** block, int32_t value);  // null when there is no list, or no room in it
// The value of a block, -1 without a list. test: only when it is listed; release: frees it.
int32_t CheckRegisteredBlock(void* block, int32_t test, int32_t release);
int32_t UnregisterBlock(void* block);  // 0 without a list
