/*
 * Asks repeatedly whether the disk answers, running one main loop turn and a sleep of at most 50
 * ms in between.
 */
#include "windows/LongWaits.h"

#include "mgcore/DiskAnswers.h"
#include "mgcore/Time.h"
#include "windows/MainLoop.h"

bool WaitForDisk(const PathRef& path, uint32_t mostMs) {
    constexpr int32_t kPauseMs = 50;
    const uint32_t start = MilliSecs();
    while (!DiskAnswers(path)) {
        // The unsigned difference stays right when the tick count wraps past zero.
        if (IsQuitRequested() || MilliSecs() - start > mostMs) return false;
        WMainLoop(false);
        WaitForWork(kPauseMs);
    }
    return true;
}
