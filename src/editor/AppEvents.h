// The events of the application's window: documents, timers, the end, and calls that external code posts.
#pragma once
#include "mgcore/MgTypes.h"

// On the UI thread, while the engine runs. Posted events then wait for the loops that they are meant for.
void InstallAppEvents();
void RemoveAppEvents();

constexpr int32_t kQuitTimer = 208;  // of the application's window: the last client has gone
