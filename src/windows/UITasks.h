// Small tasks that other threads post for the UI thread, which runs them in order. Tasks of a VI are removed with the
// VI.
#pragma once
#include "mgcore/MgTypes.h"

class VirtualInstrument;

using UITaskProc = void (*)(VirtualInstrument* vi, uint64_t argument1, uint64_t argument2);

// Posts a task, from any thread. vi may be null. While programs run, threads other than the UI thread wait here as long
// as 64 tasks are queued: callers must not hold a lock that the UI thread may need. kErrNoMemory: memory has run out.
MgErr PostUITask(UITaskProc run, VirtualInstrument* vi, uint64_t argument1 = 0, uint64_t argument2 = 0);

// For the UI thread.
void RemoveVITasks(const VirtualInstrument* vi);
int32_t RunUITasks(int32_t most);  // answers the number of tasks that were run; the main loop runs four at a time
bool HasUITasks();

// Sets whether threads wait for space. Switch it off before the UI thread waits for other threads to end.
void LimitUITasks(bool on);
