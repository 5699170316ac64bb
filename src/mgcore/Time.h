// The engine's clocks; most stands in the public header.
#pragma once
#include "qxrt/Time.h"

int64_t MonotonicMs();            // the clock whose low 32 bits are MilliSecs(); it does not wrap
// Seconds since 1904 of which 32 bits were kept: they begin anew in 2040. For dates since 1970; 0 stays 0.
int64_t UnwrapDate(uint32_t seconds);
int64_t UnwrapMs(uint32_t tick);  // the time of a MilliSecs() tick on that clock, at most 24.8 days from now
