// A process that is forked while the engine runs has its memory, but none of its threads: whoever waits for one there
// waits for ever.
#pragma once
#include <atomic>

inline std::atomic<bool> gIsForkedChild;
