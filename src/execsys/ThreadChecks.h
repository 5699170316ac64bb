// On every tick of the countdown, elements that run long are asked to let others run, and a queue gets more threads
// when its own don't let go.
#pragma once

void CheckExecThreads();  // the hook for the ticks
void EnableThreadCheck(bool on);
void RequestBreakAll();  // asks all running elements to give control back at the next tick
