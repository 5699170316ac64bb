// The engine's clocks; most stands in the public header.
#pragma once
#include "qxrt/Time.h"

int64_t MonotonicMs();            // the clock whose low 32 bits are MilliSecs(); it does not wrap
int64_t UnwrapMs(uint32_t tick);  // the time of a MilliSecs() tick on that clock, at most 24.8 days from now
