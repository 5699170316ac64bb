// While the user drags something. What callers need most stands in the public header.
#pragma once
#include "qxrt/Windows.h"

void WStartTracking(WindHandle window, bool modeless);  // null: in the window that has the keys
void WAbortTracking();                                  // the next event says so
WindHandle WTrackingWindow();                           // null: nothing is tracked
bool WIsTracking();
