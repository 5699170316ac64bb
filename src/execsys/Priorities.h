// Programs run at the priority of their callers at least: an urgent one doesn't wait for what it calls.
#pragma once
#include "execsys/DSHeader.h"

void SetPriority(DSHeader* program, uint8_t priority);  // and at least that of the clones that only its calls have
