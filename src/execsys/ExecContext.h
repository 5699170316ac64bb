// On whose behalf a thread runs.
#pragma once
#include <cstdint>

uint64_t CurrentAppContext();  // the application context of the program that this thread executes; 0 for none
