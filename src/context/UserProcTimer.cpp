// Delayed calls. A single handler of the UI thread wakes for the earliest one. Only that thread sets the handler, which
// belongs to the thread that made it.
#include "context/UserProcTimer.h"

#include <algorithm>
#include <mutex>
#include <vector>

#include "context/Above.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Time.h"
#include "qxrt/Occurrences.h"

namespace {

struct PostedProcParams {
    int64_t dueMs;  // a time of MonotonicMs
    UserProc function;
    uint64_t arguments[4];
};

std::mutex gMutex;
std::vector<PostedProcParams>& Pending() {  // sorted, with the earliest call last; guarded by gMutex
    static auto& pending = *new std::vector<PostedProcParams>;
    return pending;
}
MagicCookie gOccurrence, gHandler;  // for the UI thread; the occurrence is never raised, and the wait always times out

void CallDue(void*);

void Arm(uint64_t, uint64_t, uint64_t, uint64_t) {
    int64_t wait;
    {
        const std::lock_guard hold(gMutex);
        if (Pending().empty()) return;
        // The wait is at least 1, so that events have their turn first.
        wait = std::max<int64_t>(1, Pending().back().dueMs - MonotonicMs());
    }
    if (!gOccurrence) gOccurrence = AllocOccur();
    if (!gHandler) gHandler = AllocOccurHdlr(gOccurrence, CallDue, nullptr);
    CancelOnOccur(gHandler);
    OnOccurrenceWithTimeout(gHandler, 1, static_cast<int32_t>(std::min<int64_t>(wait, INT32_MAX)));
}

// Posts each due call as a separate event, so that a call that opens a dialog doesn't delay the others.
void CallDue(void*) {
    for (const int64_t now = MonotonicMs();;) {
        PostedProcParams next;
        {
            const std::lock_guard hold(gMutex);
            if (Pending().empty() || Pending().back().dueMs > now) break;
            next = Pending().back();
            Pending().pop_back();
        }
        const auto& [a1, a2, a3, a4] = next.arguments;
        if (PostUserProcEvent(next.function, a1, a2, a3, a4)) next.function(a1, a2, a3, a4);
    }
    Arm(0, 0, 0, 0);
}

}  // namespace

MgErr PostUserProcAfterDelay(uint32_t delayMs, UserProc function, uint64_t a1, uint64_t a2, uint64_t a3, uint64_t a4) {
    const PostedProcParams params{MonotonicMs() + delayMs, function, {a1, a2, a3, a4}};
    const MgErr err = TryMgErr([&] {
        const std::lock_guard hold(gMutex);
        const auto isLater = [](const PostedProcParams& one, int64_t due) { return one.dueMs > due; };
        Pending().insert(std::lower_bound(Pending().begin(), Pending().end(), params.dueMs, isLater), params);
    });
    return err ? err : PostUserProcEvent(Arm, 0, 0, 0, 0, true);
}

void DisposeUserProcTimer() {
    if (gHandler) DeallocOccurHdlr(gHandler);
    if (gOccurrence) DeallocOccur(gOccurrence);
    gHandler = gOccurrence = 0;
    StopAnimations();
    const std::lock_guard hold(gMutex);
    Pending().clear();
}
