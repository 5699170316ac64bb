/*
 * Waits for an event; only the start-up thread passes a procedure that runs the main loop
 * meanwhile.
 */
#include "QXManager/EventWait.h"

#include "windows/MainLoop.h"

constexpr int32_t kServicePeriodMs = 30;

static void ThServiceUIOnce(void*) {
    WMainLoop(false);
}

MgErr ThEventWaitUI(ThEvent event) {
    if (!ThIsStartUpThread()) return ThEventWait(event);
    return ThEventWaitWithProc(event, ThServiceUIOnce, kServicePeriodMs, nullptr);
}
