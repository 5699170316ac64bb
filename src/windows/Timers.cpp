// Timers of windows. The main loop sleeps until the next one is due, and posts its event then.
#include <algorithm>
#include <vector>

#include "mgcore/DebugStream.h"
#include "mgcore/ThMutex.h"
#include "qxrt/Threads.h"
#include "qxrt/Time.h"
#include "windows/Above.h"
#include "windows/MainLoop.h"
#include "windows/TipStrips.h"
#include "windows/WindowsPriv.h"

namespace {

struct Timer {
    WindHandle window;
    uint32_t dueMs;  // of MilliSecs
    int32_t number;
};
ThMutex gMutex;               // guards the next
std::vector<Timer>* gTimers;  // from the last that is due to the next; those due at once in the order of their start

bool Matches(const Timer& timer, WindHandle window, int32_t number) {
    return timer.window == window && (number == -1 || timer.number == number);
}

}  // namespace

MgErr InitTimers() {
    if (const MgErr err = ThMutexCreate(&gMutex, "TimerMutex")) return err;
    gTimers = new (std::nothrow) std::vector<Timer>;
    return gTimers ? kErrNone : kErrNoMemory;
}
void DisposeTimers() {
    delete gTimers;
    gTimers = nullptr;
    if (gMutex) ThMutexDestroy(gMutex);
    gMutex = nullptr;
}

uint32_t WStartTimer(WindHandle window, uint32_t periodMs, int32_t number) {
    if (!window) {
        DbgMsg(kDWarnInternal) << "Passing NULL window is bad mojo!";
        return 1;
    }
    if (!gTimers) return 1;
    window = WRealWind(window);
    {
        const ThMutexScope lock(gMutex);
        const uint32_t due = MilliSecs() + periodMs;
        const auto isSame = [&](const Timer& timer) { return Matches(timer, window, number); };
        if (std::any_of(gTimers->begin(), gTimers->end(), isSame)) return 0;
        const auto place = std::find_if(gTimers->begin(), gTimers->end(),
                                        [due](const Timer& timer) { return MillisecCmp(timer.dueMs, due) <= 0; });
        gTimers->insert(place, {window, due, number});
    }
    SignalBGTask();  // it may sleep for too long
    return 1;
}
uint32_t WKillTimer(WindHandle window, int32_t number) {
    if (!gTimers) return 0;
    window = WRealWind(window);
    const ThMutexScope lock(gMutex);
    const auto found = std::find_if(gTimers->rbegin(), gTimers->rend(),
                                    [&](const Timer& timer) { return Matches(timer, window, number); });
    if (found == gTimers->rend()) return 0;
    gTimers->erase(std::next(found).base());
    return 1;
}

int32_t MsToNextTimer() {
    if (!gTimers) return -1;
    const ThMutexScope lock(gMutex);
    return gTimers->empty() ? -1 : std::max(MillisecCmp(gTimers->back().dueMs, MilliSecs()), 0);
}
void WCheckTimers() {
    if (!gTimers) return;
    const uint32_t now = MilliSecs();
    for (;;) {
        Timer timer;
        {
            const ThMutexScope lock(gMutex);
            if (gTimers->empty() || MillisecCmp(gTimers->back().dueMs, now) > 0) return;
            timer = gTimers->back();
            gTimers->pop_back();
        }
        if (timer.number == kTipTimer) {
            TipTimerFired();
            continue;
        }
        if (timer.number == kPanelUpdateTimer && timer.window == WRealWind(kApplicationWindow)) {
            PanelUpdatesAreDue();
            continue;
        }
        WEvent event = MakeEvent(weTimer, timer.window);
        event.type = 1;
        event.timer = timer.number;
        PostEventToQueue(event, false);
    }
}
