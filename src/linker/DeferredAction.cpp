/*
 * Keeps one queue of actions and a depth that scopes raise and lower; the scope that brings the
 * depth back to zero runs what waits.
 */
#include "linker/DeferredAction.h"

#include <memory>
#include <utility>
#include <vector>

#include "mgcore/DebugStream.h"
#include "mgcore/Lasting.h"
#include "mgcore/QXExcept.h"

static uint32_t gDepth;
static std::vector<std::unique_ptr<DeferredAction>>& Queue() {
    static Lasting<std::vector<std::unique_ptr<DeferredAction>>> queue;
    return *queue;
}

MgErr QueueDeferredAction(DeferredAction* action, bool atFront) {
    std::unique_ptr<DeferredAction> own(action);
    return TryMgErr([&] { Queue().insert(atFront ? Queue().begin() : Queue().end(), std::move(own)); });
}

DeferralScope::DeferralScope() {
    gDepth++;
}
DeferralScope::~DeferralScope() {
    if (--gDepth) return;
    // The queue is emptied first, so an action that queues another doesn't change the list being
    // walked.
    for (const auto& action : std::exchange(Queue(), {}))
        if (const MgErr err = TryMgErr([&] { action->Run(); })) DbgMsg(kDWarn) << "a deferred action failed: " << err;
}
