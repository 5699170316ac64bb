// What happens around a call besides its code: the options of the caller's node, the panel, and memory given back.
#pragma once
#include "execsys/DSHeader.h"

// From the step on at which the entry's element stands. Answers like NormalVIRunProc.
int64_t PrepareCall(DSHeader* program);
// What the program's panel does after each run comes before its caller goes on. True: the element waits for that.
bool CompleteCall(DSHeader* program);
void GiveBackMemory(DSHeader* program);  // what options or the program itself ask for, after its call
