// Programs run at least at the priority of their callers: an urgent program doesn't wait for slow ones that it calls.
#pragma once
#include "execsys/DSHeader.h"

// Also sets the least priority of clones that only this program calls.
void SetPriority(DSHeader* program, uint8_t priority);
