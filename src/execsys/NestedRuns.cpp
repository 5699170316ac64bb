#include "execsys/NestedRuns.h"

#include <utility>

#include "execsys/Clumps.h"
#include "execsys/DSHeader.h"
#include "execsys/ElementRunner.h"
#include "execsys/PostedProcedures.h"
#include "execsys/UIThreadTime.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Settings.h"
#include "vi/VI.h"

namespace {

// An element with which the UI thread goes on when its present work has come back.
class LeftElement {
public:
    explicit LeftElement(QE* element) : m_element(element) {
        if (IsUIThreadContext()) m_outer = std::exchange(gInnermost, this);
    }
    ~LeftElement() {
        if (gInnermost == this) gInnermost = m_outer;
    }
    LeftElement(const LeftElement&) = delete;
    LeftElement& operator=(const LeftElement&) = delete;
    template <class Matches>
    static bool Any(Matches matches) {
        for (const LeftElement* one = gInnermost; one; one = one->m_outer)
            if (one->m_element && matches(*one->m_element)) return true;
        return false;
    }

private:
    static thread_local LeftElement* gInnermost;
    QE* const m_element;
    LeftElement* m_outer = nullptr;
};
thread_local LeftElement* LeftElement::gInnermost;

void SetSynchronousTarget(EContext* context, QE* target) {
    RunQ* const queue = context->queue;
    const ThMutexScope lock(queue->mutex);
    queue->synchronousRuns += (target != nullptr) - (context->synchronousTarget != nullptr);
    context->synchronousTarget = target;
}

// Runs other elements while the present one waits for the user in a loop of its own. A subroutine that is begun here
// ends here.
void RunBeside(EContext* context) {
    QE* const waits = std::exchange(context->currentElement, nullptr);
    const LeftElement left(waits);
    do RunElements(context, false);
    while (context->currentElement);
    context->currentElement = waits;
}

}  // namespace

bool RunUIPrograms() {
    EContext* const context = GetCurrentEContext();
    if (!context || IsInExec()) return false;
    if (context->executing && context->subroutineCaller) return false;  // a subroutine runs, and nothing else beside it
    const bool hasSome = context->queue->queued != 0;
    QE* const target = context->synchronousTarget;  // ends an outer run, not this one
    if (target) SetSynchronousTarget(context, nullptr);
    if (context->executing)
        RunBeside(context);
    else
        RunElements(context, false);
    if (!target) return hasSome;
    SetSynchronousTarget(context, target);
    if (context->SynchronousRunEnded()) ThEventSignal(context->wakeEvent);
    return hasSome;
}

int32_t SynchGo(EContext* context, DSHeader* header, bool isInitialisation) {
    QE* const target = isInitialisation ? &header->auxQE : &header->topQE;
    if (context->synchronousTarget == target) DbgMsg(kDWarnInternal) << "recursively calling synchgo on the same qe";
    if (!isInitialisation && !header->proxyCaller) {
        DbgMsg(kDWarn) << "NULL ar, You must call SynchGo on a ProxyCaller";
        return 1;
    }
    struct Saved {
        QE *current, *target, *external, *caller;
        uint32_t threadActive, active, key;
    } const saved{context->currentElement,   context->synchronousTarget, context->externalCall,
                  context->subroutineCaller, context->threadActive,      context->active,
                  context->dequeueKey};
    const LeftElement left(saved.current);
    header->dsExecSystemIndex = static_cast<int32_t>(context->queueIndex);
    if (!isInitialisation) StartTopLevelElement(header, header->priority, false);
    context->subroutineCaller = nullptr;
    context->externalCall = nullptr;
    SetSynchronousTarget(context, target);
    context->currentElement = target;
    context->active = context->threadActive = 1;
    const bool isUI = !context->queueIndex;
    // With a key the thread runs only this program's context.
    context->dequeueKey = isUI && GetSetting("FilterExec") ? header->searchKey : 0;
    const bool wasInExec = isUI && ChangeInExec(true);

    RunElements(context, true);

    if (isUI) ChangeInExec(wasInExec);
    context->currentElement = saved.current;
    SetSynchronousTarget(context, saved.target);
    context->externalCall = saved.external;
    context->subroutineCaller = saved.caller;
    context->threadActive = saved.threadActive;
    context->dequeueKey = saved.key;
    // An outer run may have ended meanwhile. Its thread is woken, since a wait that serves the user interface has to
    // look again: the thread doesn't count as idle any more.
    context->active = saved.target ? !context->SynchronousRunEnded() : saved.active;
    if (isUI || !context->active) ThEventSignal(context->wakeEvent);
    return 0;
}

bool WaitsOnUIThread(const VirtualInstrument& vi) {
    const auto runsFor = [&vi](const QE& element) {
        for (const DSHeader* one = element.owner; one; one = CallerDataSpace(one))
            if (one->vi && one->vi->GetMasterVI() == &vi) return true;
        return false;
    };
    const QE* const current = IsUIThreadContext() ? GetCurrentQE() : nullptr;
    return (current && runsFor(*current)) || LeftElement::Any(runsFor) || IsKeptByPostedProc(vi);
}
