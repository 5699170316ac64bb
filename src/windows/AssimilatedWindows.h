// Windows of a host, in which the engine shows its own windows. The host's provider makes them, and the engine tells it
// which of them are in use. For the UI thread.
#pragma once
#include <atomic>

#include "qxrt/HostWindows.h"

// The process ends without having ended the engine. The host's providers may be gone, so nobody calls them any more.
inline std::atomic<bool> gHostHasEnded;

int32_t CreateAssimilatedWindow(IAssimilatedWindowProvider* provider, uint64_t word1, uint64_t word2,
                                unsigned long* window);
int32_t DestroyAssimilatedWindow(IAssimilatedWindowProvider* provider, unsigned long window);
void RemoveAssimilatedWindows(const IAssimilatedWindowProvider* provider);  // the engine won't use them any more
