// Recognises a process that was forked while the engine ran. It has the engine's memory, but none of its threads:
// waiting for one would never end.
#pragma once
#include <atomic>

inline std::atomic<bool> gIsForkedChild;
