// What must wait until everything that is being loaded or linked is there: it runs when the outermost scope ends. Only
// the thread that loads uses this.
#pragma once
#include "mgcore/MgTypes.h"

class DeferredAction {
public:
    virtual ~DeferredAction() = default;
    virtual void Run() = 0;  // errors that it throws are reported
};

// Takes the action, whatever it answers; 2 when memory runs out. Actions run in the order of their queuing, but for
// those that go to the front. What an action queues waits for the next end of a scope.
MgErr QueueDeferredAction(DeferredAction* action, bool atFront = false);

class DeferralScope {
public:
    DeferralScope();
    ~DeferralScope();
    DeferralScope(const DeferralScope&) = delete;
    DeferralScope& operator=(const DeferralScope&) = delete;
};
