// Takes elements off a run queue and runs them.
#pragma once
#include "execsys/EContext.h"

// Runs elements until the context is not active any more. Without wait, for the user interface's thread: until nothing
// is left to do or a window event waits.
int32_t RunElements(EContext* context, bool wait);
void* ExecWorkerMain(void* context);  // the main function of a context's thread

// Call it before the memory of a program goes: a thread that has ended the program's run, or handed it to another
// thread, may still be on the way back out of its code.
void WaitUntilLeft(const DSHeader* program);
