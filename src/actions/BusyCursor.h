// Shows a busy cursor while the user interface works for a longer time. For the UI thread.
#pragma once
#include "mgcore/MgTypes.h"

enum class BusyBehavior : int32_t {
    kDelayed = 0,  // shows the cursor after a moment
    kImmediate = 1,
    kSuppress = 2,  // ignores changes until kEndSuppress; may be nested
    kEndSuppress = 3,
};
// Starts or ends the busy cursor. True when it is visible, or, at the end, when it was.
bool EditorStillBusy(int32_t busy, BusyBehavior behavior = BusyBehavior::kDelayed);
