// The engine's millisecond clock: monotonic, and it wraps every 49.7 days, so that only differences mean something.
#pragma once
#include "mgcore/MgTypes.h"

uint32_t MilliSecs();
constexpr int32_t MillisecCmp(uint32_t a, uint32_t b) { return static_cast<int32_t>(a - b); }  // above 0: a is later
