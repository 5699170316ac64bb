#include "execsys/CalledRunState.h"

#include "mgcore/Time.h"
#include "vi/Notifications.h"
#include "vi/VI.h"
#include "windows/EventQueue.h"

// The UI thread looks at a program's state some 30 times a second at most, since programs may be called much more
// often. panelIsUpdated is set while it is going to look.
constexpr uint32_t kLookMs = 30;

static void ShowRunState(uint64_t header, uint64_t, uint64_t, uint64_t) {
    auto* const program = reinterpret_cast<DSHeader*>(header);
    __atomic_store_n(&program->panelIsUpdated, uint8_t{0}, __ATOMIC_RELEASE);
    VIExecutionInterface& execution = program->vi->Execution();
    constexpr uint32_t kCalledStates = 1 << 4 | 1 << 5 | 1 << 6 | 1 << 8 | 1 << 12 | 1 << 13 | 1 << 14;
    const uint32_t state = execution.GetExecState();
    const bool runs = program->isBusy;
    if (!(kCalledStates >> state & 1) || runs == bool(state & kVIDataSpaceRuns)) return;
    if (runs)
        execution.SetExecState(state | kVIDataSpaceRuns);
    else
        execution.VIIsReserved(true);
    BroadcastNotification(VINotificationEvent(kVIExecDSRunStateChanged, program->vi));
}

static bool IsTooEarly(uint64_t, uint64_t posted, uint64_t, uint64_t) {
    return MilliSecs() - static_cast<uint32_t>(posted) < kLookMs;
}

void PostRunState(DSHeader* program) {
    if (__atomic_exchange_n(&program->panelIsUpdated, uint8_t{1}, __ATOMIC_ACQ_REL)) return;
    if (PostUserProcEvent(ShowRunState, reinterpret_cast<uintptr_t>(program), MilliSecs(), 0, 0, false, IsTooEarly))
        __atomic_store_n(&program->panelIsUpdated, uint8_t{0}, __ATOMIC_RELEASE);
}
