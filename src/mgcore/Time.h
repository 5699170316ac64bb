// The engine's clocks; see also the public header.
#pragma once
#include "qxrt/Time.h"

int64_t MonotonicMs();            // the clock of MilliSecs() with all bits: it doesn't wrap
// Completes seconds since 1904 of which only 32 bits were kept: these begin anew in 2040. For dates since 1970; 0 stays
// 0.
int64_t UnwrapDate(uint32_t seconds);
int64_t UnwrapMs(uint32_t tick);  // the MonotonicMs() time of a MilliSecs() tick that is at most 24.8 days away
