// Takes elements off a run queue and runs them.
#pragma once
#include "execsys/EContext.h"

class VirtualInstrument;

// Until the context is not active any more. Without wait, on the user interface's thread, until nothing is left to do
// or a window event waits.
int32_t RunElements(EContext* context, bool wait);
void* ExecWorkerMain(void* context);  // the thread of one

void ReadRunSettings();  // once, when the execution systems have started

// Runs an element and all that it starts on its queue, on the calling thread, until it has ended.
int32_t SynchGo(EContext* context, DSHeader* header, bool isInitialisation);

// On every tick of the countdown: asks long-running elements to let others run, and starts threads where none is left.
void CheckExecThreads();
void EnableThreadCheck(bool on);
void RequestBreakAll();  // of all running elements, at the next tick

// Whether the VI, a master, or one of its clones runs on the UI thread below what that does now, in a loop of its own:
// it can't end before that has come back. For that thread.
bool WaitsOnUIThread(const VirtualInstrument& vi);

// Before the memory of a program goes: who has ended its run, or handed it to another thread, may still be on the way
// back out of its code.
void WaitUntilLeft(const DSHeader* program);

bool ChangeInExec(bool inExec);  // whether the UI thread runs programs; the previous state
bool IsInExec();
void SetUISliceShort(bool isShort);
void StartUISlice();
void YieldUIContextNow();

class IQXManagerMinimal;
IQXManagerMinimal* GetManagerInterface();  // or null
void WaitForExecEvent(ThEvent event, bool servesUI);
