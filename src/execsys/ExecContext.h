// On whose behalf a thread runs.
#pragma once
#include <cstdint>

class VirtualInstrument;

uint64_t CurrentAppContext();  // the application context of the program that this thread executes; 0 for none
uint64_t ContextOfVI(const VirtualInstrument* vi);  // 0 for none
