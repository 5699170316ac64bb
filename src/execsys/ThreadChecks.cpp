/*
 * On each tick, looks for queues whose threads don't let go, and asks running elements to yield by
 * lowering their break counters. CheckExecThreads goes through the predefined queues and then has
 * the extra systems checked. For a queue with waiting work, CheckQueue compares demand with the
 * threads that still react, adds threads if they don't suffice, and spends a budget of yield
 * requests. A request to break all replaces these checks for one tick and sets the counters to 0.
 */
#include "execsys/ThreadChecks.h"

#include <algorithm>

#include "execsys/ExecSystem.h"
#include "execsys/ExtraSystems.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Settings.h"
#include "qxrt/Occurrences.h"

namespace {

std::atomic<bool> gChecksThreads{false}, gBreaksAll{false};
uint32_t gTick;  // used on the countdown thread only

// Asks running elements to let others run. Begins with another element on each tick.
void RequestYields(const RunQ& queue, int32_t budget) {
    const int32_t n = queue.Contexts();
    for (int32_t i = 0; i < n && budget > 0; i++) {
        // With 4 contexts, tick 6 begins at context 2 and tick 7 at context 3, so a small budget
        // doesn't always fall on the same threads.
        EContext& context =
            *queue.Context(static_cast<int32_t>((gTick + static_cast<uint32_t>(i)) % static_cast<uint32_t>(n)));
        int32_t counter = context.breakCounter;
        if (!context.executing || counter <= 0) continue;
        // The exchange fails if the counter was changed in the meantime, for instance by its own
        // thread, and then that newer value stands. The request still counts against the budget.
        context.breakCounter.compare_exchange_strong(counter, counter - 1);
        budget--;
    }
}

// Adds threads to a queue when its own don't let go. True when it has added some.
bool CheckQueue(RunQ* queue) {
    constexpr int32_t kMostNewThreads = 4;
    const int32_t n = queue->Contexts();
    const EContext& first = *queue->Context(0);
    // Fired handlers count as one more element, however many there are. The caller has made sure
    // that there is a first context.
    const int32_t demand =
        static_cast<int32_t>(queue->queued.load(std::memory_order_relaxed)) + (OccGroupHasWork(first.threadGroup) != 0);
    bool added = false;
    int32_t busy = 0;
    if (GetSetting("AddExecThreadsDynamically") && demand && queue->index && first.priority) {
        int32_t stuck = 0;  // threads that have not let go since they were asked
        for (int32_t i = 0; i < n; i++) {
            const EContext& context = *queue->Context(i);
            if (!context.executing) continue;
            busy++;
            // A counter at 0 or below was asked already and has not been set anew, so its thread
            // is taken to be stuck.
            stuck += context.breakCounter <= 0;
        }
        const int32_t free = n - stuck;
        // With 4 threads of which 3 are stuck, and a demand of 5, one is free and 4 more are
        // wanted; a capacity of 6 allows only 2.
        const int32_t more = std::min({demand - free, kMostNewThreads, queue->capacity - n});
        if (stuck && more > 0) {
            DbgMsg(kDPrintf) << "Thread consumption suspected: " << stuck << " Try starting " << more << " threads";
            added = !AddThreads(queue, n + more);
        }
        if (stuck && free) RequestYields(*queue, free);
    }
    // If the first context has yieldsAll, the budget covers all threads, whatever the demand.
    int32_t budget = first.yieldsAll ? n : std::min(n, demand);
    if (const int32_t idle = n - busy; !first.yieldsAll && idle) budget = budget < idle ? 0 : budget - idle;
    RequestYields(*queue, budget);
    return added;
}

}  // namespace

void EnableThreadCheck(bool on) {
    gChecksThreads = on;
}
void RequestBreakAll() {
    gBreaksAll = true;
}

void CheckExecThreads() {
    if (!gChecksThreads) return;
    // Read and cleared in one step, so a request that comes during this tick is kept for the next.
    // While the check is off, requests wait.
    const bool breaksAll = gBreaksAll.exchange(false);
    bool added = false;
    gTick++;
    for (int32_t index = 0; index < kPredefinedQueues; index++) {
        RunQ* const queue = OwnRunQ(index);
        if (!queue || !queue->Contexts()) continue;
        if (breaksAll) {
            for (int32_t i = 0; i < queue->Contexts(); i++) queue->Context(i)->breakCounter = 0;
        } else if (queue->Context(0)->threadActive) {
            added |= CheckQueue(queue);
        }
    }
    CheckExtraSystems();
    if (breaksAll) ForEachExtraContext([](EContext& context) { context.breakCounter = 0; });
    if (added && GetSetting("DPrintWhenThreadsAreAdded")) DumpExecSystems();
}
