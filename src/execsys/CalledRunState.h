// Whether a program that others call runs just now: its open panel shows it.
#pragma once
#include "execsys/DSHeader.h"

void PostRunState(DSHeader* program);
// After each call and return; on any thread.
inline void TellRunState(DSHeader* program) {
    if (__atomic_load_n(&program->panelFollowsCalls, __ATOMIC_RELAXED)) PostRunState(program);
}
