/*
 * Drives the busy cursor of all windows, and can hold its state still between kSuppress and
 * kEndSuppress, while ordinary requests are recorded in gSuppressed.
 */
#include "actions/BusyCursor.h"

#include "mgcore/DebugStream.h"
#include "panel/PanelCursors.h"

// pending is -1 while no request waits, since 0 is a real request to end the cursor.
static struct { int32_t depth, captured, pending = -1; } gSuppressed;

bool EditorStillBusy(int32_t busy, BusyBehavior behavior) {
    auto& [depth, captured, pending] = gSuppressed;
    switch (behavior) {
        case BusyBehavior::kSuppress:
            if (depth <= 0) {
                captured = busy;
                pending = -1;
            } else {
                pending = busy;
                DbgMsg(kDPrintf) << "StillBusy: nested call with kStillBusySuppress";
            }
            depth++;
            break;
        case BusyBehavior::kEndSuppress:
            if (--depth > 0) break;
            depth = 0;
            // The last request held back wins over the argument of this call.
            if (pending >= 0) busy = pending;
            pending = -1;
            break;
        case BusyBehavior::kDelayed:
        case BusyBehavior::kImmediate:
            if (!depth) break;
            pending = busy;
            busy = captured;
            break;
    }
    int32_t frame = 0;
    const bool shows = BusyCursorStep(busy != 0, &frame, behavior != BusyBehavior::kDelayed);
    if (!busy && shows)
        SetCursorOfAllWindows(0);
    else if (frame)
        SetCursorOfAllWindows(frame);
    return shows;
}
