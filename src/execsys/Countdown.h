// A coarse clock: a thread that counts down words and calls a hook every "CDIntervalTicks" milliseconds.
#pragma once
#include <atomic>

#include "mgcore/MgTypes.h"

MgErr CDMgrInit();
void CDMgrFinish();
void CDSetTickHook(void (*hook)());  // on the countdown thread; null for none, and then it is not running any more
uint32_t CDGetCount();
void CDSetCount(uint32_t count);
// A second word that goes down with the count; null for none.
void CDSetSecondCounter(std::atomic<int32_t>* counter);
