// While the user drags something, whoever handles the mouse button going down asks here for what the mouse does next,
// until the button goes up. The rest of the user interface stays alive meanwhile.
#pragma once
#include "qxrt/Windows.h"

// From a press on. What other windows get is delivered as usual; loops nest.
WindHandle WStartTracking(WindHandle window);
// The next mouse or key event; weMouseIdle when the time is over, weAbortTrack when tracking has to end.
bool WGetTrackEvent(WEvent* out, uint32_t timeoutMs);  // kNoTimeout: no idle events
void WStopTracking();
void WAbortTracking();         // the next event says so
WindHandle WTrackingWindow();  // null: nothing is tracked
constexpr uint32_t kNoTimeout = 0xFFFFFFFF;
