// Takes elements off a run queue and runs them.
#pragma once
#include "execsys/EContext.h"

// Until the context is not active any more. Without wait, on the user interface's thread, until nothing is left to do
// or a window event waits.
int32_t RunElements(EContext* context, bool wait);
void* ExecWorkerMain(void* context);  // the thread of one

// Before the memory of a program goes: who has ended its run, or handed it to another thread, may still be on the way
// back out of its code.
void WaitUntilLeft(const DSHeader* program);
