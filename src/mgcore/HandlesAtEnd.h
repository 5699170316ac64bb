// Keeps all handles when the engine ends. For processes that end directly afterwards: threads of libraries still use
// their handles until then, and a thread that hangs always does. Holds for the engine's next end only.
#pragma once
#include <atomic>

inline std::atomic<bool> gKeepsHandlesAtEnd;
