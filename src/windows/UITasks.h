// Small tasks that other threads have for the UI thread, which runs them in the order of their posting. One that
// belongs to a VI goes with it.
#pragma once
#include "mgcore/MgTypes.h"

class VirtualInstrument;

using UITaskProc = void (*)(VirtualInstrument* vi, uint64_t argument1, uint64_t argument2);

// vi may be null. Any thread; while programs run, all but the UI thread wait here when 64 tasks are queued: who posts
// holds no lock that the UI thread may want. 2: there is no memory.
MgErr PostUITask(UITaskProc run, VirtualInstrument* vi, uint64_t argument1 = 0, uint64_t argument2 = 0);

// On the UI thread.
void RemoveVITasks(const VirtualInstrument* vi);
int32_t RunUITasks(int32_t most);  // how many were run; the main loop runs four at a time
bool HasUITasks();

void LimitUITasks(bool on);  // whether anybody waits; off before the UI thread waits for others to end
