#pragma once
#include "qxrt/Threads.h"

// Waits for the event. On the UI thread windows go on living meanwhile: what their handlers change must not be in use.
MgErr ThEventWaitUI(ThEvent event);
