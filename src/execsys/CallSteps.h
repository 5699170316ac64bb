// The steps around a call besides its code: the options of the calling node, the panel, and memory that is given back.
#pragma once
#include "execsys/DSHeader.h"

// Prepares a call, from the step in the stage of the entry's element on. Answers like NormalVIRunProc.
int64_t PrepareCall(DSHeader* program);
// Starts the steps of the program's panel after each run. True: the element waits for them before its caller goes on.
bool CompleteCall(DSHeader* program);
void GiveBackMemory(DSHeader* program);  // frees memory after a call, when options or the program ask for it
