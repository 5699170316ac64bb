// Where the process ends right behind the engine, the threads of libraries go on until then, and one that hangs does so
// in any case: the handles that they use are not taken back. For the engine's next end only.
#pragma once
#include <atomic>

inline std::atomic<bool> gKeepsHandlesAtEnd;
