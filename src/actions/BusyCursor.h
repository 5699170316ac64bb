// Shows that the user interface is at work, when that takes longer. For the UI thread.
#pragma once
#include "mgcore/MgTypes.h"

enum class BusyBehavior : int32_t {
    kDelayed = 0,  // after a moment
    kImmediate = 1,
    kSuppress = 2,  // until the end of that, others change nothing; these nest
    kEndSuppress = 3,
};
// Whether the busy cursor shows, or did when it ends here.
bool EditorStillBusy(int32_t busy, BusyBehavior behavior = BusyBehavior::kDelayed);
