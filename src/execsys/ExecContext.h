// The application context for which a thread runs.
#pragma once
#include <cstdint>

uint64_t CurrentAppContext();  // 0 when the thread runs no program
