// Shows on the open panel of a called program whether it runs just now.
#pragma once
#include "execsys/DSHeader.h"

void PostRunState(DSHeader* program);
// Call it after each call and return; on any thread.
inline void TellRunState(DSHeader* program) {
    if (__atomic_load_n(&program->panelFollowsCalls, __ATOMIC_RELAXED)) PostRunState(program);
}
