// Actions that wait until everything is there that is being loaded or linked: they run when the outermost scope ends.
// Only the thread that loads uses this.
#pragma once
#include "mgcore/MgTypes.h"

class DeferredAction {
public:
    virtual ~DeferredAction() = default;
    virtual void Run() = 0;  // errors that it throws are reported
};

// Owns the action from now on, even when it fails; error kErrNoMemory when memory runs out. Actions run in the order in
// which they were queued, except for those at the front. An action that is queued by another one waits for the next end
// of a scope.
MgErr QueueDeferredAction(DeferredAction* action, bool atFront = false);

class DeferralScope {
public:
    DeferralScope();
    ~DeferralScope();
    DeferralScope(const DeferralScope&) = delete;
    DeferralScope& operator=(const DeferralScope&) = delete;
};
