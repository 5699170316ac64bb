// Runs within other runs. Who starts a program and waits for its end runs it on his own thread. On the user interface's
// thread others run, too, while an element there waits for the user in a loop of its own: RunUIPrograms.
#pragma once
#include "execsys/EContext.h"

class VirtualInstrument;

// Runs an element and all that it starts on its queue, on the calling thread, until it has ended.
int32_t SynchGo(EContext* context, DSHeader* header, bool isInitialisation);

// Whether the VI, a master, or one of its clones runs on the UI thread below what that does now, in a loop of its own:
// it can't end before that has come back. For that thread.
bool WaitsOnUIThread(const VirtualInstrument& vi);
