// A coarse clock: a thread that counts down words and calls a hook every "CDIntervalTicks" milliseconds.
#pragma once
#include <atomic>

#include "mgcore/MgTypes.h"

MgErr CDMgrInit();
void CDMgrFinish();
// Runs on the countdown thread; null takes the hook away, and it isn't running any more then.
void CDSetTickHook(void (*hook)());
uint32_t CDGetCount();
void CDSetCount(uint32_t count);
// Sets a second word that is counted down with the first; null for none.
void CDSetSecondCounter(std::atomic<int32_t>* counter);
