/*
 * Keeps the UI thread's slices with one countdown: UISliceIsOver looks for window events only when
 * it has reached zero, and starts it anew when none waits.
 */
#include "execsys/UIThreadTime.h"

#include <utility>

#include "execsys/Countdown.h"
#include "execsys/EContext.h"
#include "mgcore/DebugStream.h"

static IQXManagerMinimal* gManager;
static bool gInExec;  // gInExec and gSlice are for the UI thread only
static uint32_t gSlice;

void SetExecInterfaces(IQXManagerMinimal* manager) {
    gManager = manager;
}
IQXManagerMinimal* GetManagerInterface() {
    return gManager;
}
void WaitForExecEvent(ThEvent event, bool servesUI) {
    if (gManager && servesUI)
        gManager->WaitForEvent(event);
    else
        ThEventWait(event);
}

// Answers the old value, so that the caller can put it back. Other threads change nothing and get
// false.
bool ChangeInExec(bool inExec) {
    if (!IsUIThreadContext()) {
        DbgMsg(kDWarn) << "ChangeInExec is a UI only function";
        return false;
    }
    return std::exchange(gInExec, inExec);
}
bool IsInExec() {
    return !IsUIThreadContext() || gInExec;
}

void SetUISliceShort(bool isShort) {
    gSlice = isShort ? 1 : 2;
}
bool UISliceIsOver() {
    if (CDGetCount()) return false;
    if (gManager && gManager->HasWindowEvent()) return true;
    CDSetCount(gSlice);
    return false;
}
// A zero count makes the next UISliceIsOver look for events at once.
void YieldUIContextNow() {
    CDSetCount(0);
    if (EContext* const context = GetCurrentEContext()) context->breakCounter = 0;
}
