// Runs within other runs. A thread that starts a program and waits for its end runs the program itself. The user
// interface's thread also runs other programs while an element there waits for the user in a loop of its own:
// RunUIPrograms.
#pragma once
#include "execsys/EContext.h"

class VirtualInstrument;

// Runs the program's first element, and all that it starts on its queue, on the calling thread, until it has ended.
int32_t SynchGo(EContext* context, DSHeader* header, bool isInitialisation);

// Whether the VI, a master, or one of its clones waits on the UI thread for the present work of that thread, which runs
// in a loop of its own. The VI can't end before that has come back. Call it on the UI thread.
bool WaitsOnUIThread(const VirtualInstrument& vi);
