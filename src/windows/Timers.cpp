// The timers of windows. The main loop sleeps until the next one is due, and posts its event then.
#include <algorithm>
#include <mutex>
#include <new>
#include <vector>

#include "mgcore/DebugStream.h"
#include "qxrt/Threads.h"
#include "qxrt/Time.h"
#include "windows/Above.h"
#include "windows/MainLoop.h"
#include "windows/TipStrips.h"
#include "windows/WindowsPriv.h"

namespace {

struct Timer {
    WindHandle window;
    uint32_t dueMs;  // a MilliSecs() tick
    int32_t number;
};
std::mutex gMutex;  // guards gTimers
// Sorted from the last due to the next; equal ones, in the order of their start. Null: the user interface isn't
// running.
std::vector<Timer>* gTimers;

bool Matches(const Timer& timer, WindHandle window, int32_t number) {
    return timer.window == window && (number == -1 || timer.number == number);
}

}  // namespace

MgErr InitTimers() {
    const std::lock_guard lock(gMutex);
    gTimers = new (std::nothrow) std::vector<Timer>;
    return gTimers ? kErrNone : kErrNoMemory;
}
void DisposeTimers() {
    const std::lock_guard lock(gMutex);  // programs may be starting a timer
    delete gTimers;
    gTimers = nullptr;
}

uint32_t WStartTimer(WindHandle window, uint32_t periodMs, int32_t number) {
    if (!window) {
        DbgMsg(kDWarnInternal) << "Passing NULL window is bad mojo!";
        return 1;
    }
    {
        const std::lock_guard lock(gMutex);
        if (!gTimers) return 1;
        window = WRealWind(window);
        const uint32_t due = MilliSecs() + periodMs;
        const auto isSame = [&](const Timer& timer) { return Matches(timer, window, number); };
        if (std::any_of(gTimers->begin(), gTimers->end(), isSame)) return 0;
        const auto place = std::find_if(gTimers->begin(), gTimers->end(),
                                        [due](const Timer& timer) { return MillisecCmp(timer.dueMs, due) <= 0; });
        gTimers->insert(place, {window, due, number});
    }
    SignalBGTask();  // the main loop may sleep past the new timer
    return 1;
}
uint32_t WKillTimer(WindHandle window, int32_t number) {
    const std::lock_guard lock(gMutex);
    if (!gTimers) return 0;
    window = WRealWind(window);
    const auto found = std::find_if(gTimers->rbegin(), gTimers->rend(),
                                    [&](const Timer& timer) { return Matches(timer, window, number); });
    if (found == gTimers->rend()) return 0;
    gTimers->erase(std::next(found).base());
    return 1;
}

int32_t MsToNextTimer() {
    const std::lock_guard lock(gMutex);
    return !gTimers || gTimers->empty() ? -1 : std::max(MillisecCmp(gTimers->back().dueMs, MilliSecs()), 0);
}
void WCheckTimers() {
    const uint32_t now = MilliSecs();
    for (;;) {
        Timer timer;
        {
            const std::lock_guard lock(gMutex);
            if (!gTimers || gTimers->empty() || MillisecCmp(gTimers->back().dueMs, now) > 0) return;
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
