// On every tick of the countdown: elements that run long are asked to let others run, and a queue gets more threads
// when those that it has don't let go.
#pragma once

void CheckExecThreads();  // the tick's hook
void EnableThreadCheck(bool on);
void RequestBreakAll();  // of all running elements, at the next tick
