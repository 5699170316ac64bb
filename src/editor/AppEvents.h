// Handles events of the application's window: documents, timers, the end, and calls that external code posts.
#pragma once
#include "mgcore/MgTypes.h"

// Call these on the UI thread. While the events are installed, posted ones wait for the loops that they are meant for.
void InstallAppEvents();
void RemoveAppEvents();

constexpr int32_t kQuitTimer = 208;  // a timer of the application's window: the last client has gone
