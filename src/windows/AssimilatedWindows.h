// Windows of a host, in which the engine shows its own. The host hands in a provider, which makes them; the engine
// tells it which of them it uses. For the UI thread.
#pragma once
#include "qxrt/HostWindows.h"

int32_t CreateAssimilatedWindow(IAssimilatedWindowProvider* provider, uint64_t word1, uint64_t word2,
                                unsigned long* window);
int32_t DestroyAssimilatedWindow(IAssimilatedWindowProvider* provider, unsigned long window);
void RemoveAssimilatedWindows(const IAssimilatedWindowProvider* provider);  // they are no longer offered
