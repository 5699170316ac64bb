/*
 * Ties an occurrence to a handler, which together live from setup to disposal. Start cancels what
 * was pending, registers the handler for the timer's thread and only then schedules the
 * occurrence, so that it can't come before its handler waits for it. Without a completed setup,
 * start answers an error, while cancelling and disposing do nothing.
 */
#include "mgcore/OccurrenceTimer.h"

#include "mgcore/OccurrenceManager.h"
#include "mgcore/Time.h"
#include "qxrt/Errors.h"

MgErr OccurrenceTimerSetup(OccurrenceTimer* timer, OccurProc callback, void* arg) {
    if (!callback) return kErrBadArg;
    if (timer->isSetUp) return kErrNone;
    timer->occurrence = AllocOccur();
    if (timer->occurrence) timer->handler = AllocOccurHdlr(timer->occurrence, callback, arg);
    if (!timer->handler) {
        if (timer->occurrence) DeallocOccur(timer->occurrence);
        timer->occurrence = 0;
        return kErrNoMemory;
    }
    timer->isSetUp = 1;
    return kErrNone;
}

MgErr OccurrenceTimerStart(OccurrenceTimer* timer, int32_t delayMs) {
    if (!timer->isSetUp) return kErrTimerNotSetUp;
    OccurrenceTimerCancel(timer);
    if (delayMs < 0) return kErrNone;
    if (const MgErr err = OnOccurrenceByTimer(timer->handler)) return err;
    return OccurAtTime(timer->occurrence, MilliSecs() + static_cast<uint32_t>(delayMs));
}

MgErr OccurrenceTimerCancel(OccurrenceTimer* timer) {
    if (!timer->isSetUp) return kErrNone;
    CancelOnOccur(timer->handler);
    return CancelOccurAtTime(timer->occurrence);
}

void OccurrenceTimerDispose(OccurrenceTimer* timer) {
    // Cancelling first keeps the occurrence from being raised while its handler goes away.
    OccurrenceTimerCancel(timer);
    if (timer->handler) DeallocTimerOccurHdlr(timer->handler);
    if (timer->occurrence) DeallocOccur(timer->occurrence);
}
