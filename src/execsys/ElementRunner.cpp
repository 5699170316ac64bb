/*
 * Runs the elements of a queue on the calling thread. RunElements takes an element, RunCurrent
 * calls its run procedures until it ends or pauses, and RunElements then puts back what is left
 * and takes the next. ExecWorkerMain wraps this loop for a thread of its own. The context carries
 * the state between them: currentElement is what the thread holds, breakCounter asks it to pause,
 * and code tells WaitUntilLeft whose procedure is still on the stack.
 */
#include "execsys/ElementRunner.h"

#include <cstdlib>
#include <utility>

#include "execsys/DSHeader.h"
#include "execsys/ExecObservers.h"
#include "execsys/ExecSystem.h"
#include "execsys/ExtraSystems.h"
#include "execsys/Resets.h"
#include "execsys/UIThreadTime.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Settings.h"
#include "mgcore/Time.h"
#include "qxrt/Occurrences.h"

namespace {

// A state holds the index of a run procedure above bit 23 and that procedure's own state below:
// 0x02000005 calls runProcs[2] with 5.
constexpr int32_t kRunProcShift = 24;
constexpr int64_t kStateMask = 0xFFFFFF;

// Runs the context's element until it ends, waits or gives control back; its resume state then says where it goes on.
// An element that waits may run on another thread before its run procedure has returned, and be gone when it does.
void RunCurrent(EContext* context) {
    context->currentElement->context = context;
    const ObservedRun observed(context);
    context->breakCounter.store(1, std::memory_order_relaxed);
    context->executing.store(1, std::memory_order_relaxed);
    // Runs can nest on a thread, so the program outside is remembered and put back afterwards.
    const DSHeader* const outer = context->code.load(std::memory_order_relaxed);
    int64_t state = context->currentElement->resumeState;
    while (state > 0) {
        // A call or a clump that became ready may have taken the element's place.
        QE* const element = context->currentElement;
        DSHeader* const code = element->codeOwner;
        context->code.store(code, std::memory_order_relaxed);
        state = code->cprocs->runProcs[state >> kRunProcShift](code, element, state & kStateMask);
        if (context->observed && state > 0) [[unlikely]]
            TellObservers<&ExecutionObserver::OnQueueElementContinue>(context, context->currentElement);
    }
    // The release pairs with the acquire in WaitUntilLeft: whoever sees the new value also sees
    // all that this thread did in the program before.
    context->code.store(outer, std::memory_order_release);
    context->executing.store(0, std::memory_order_relaxed);
    // A negative state is a pause, and its positive value is where the element resumes. At 0 the
    // element may be gone already, so only the context's pointer is cleared.
    if (state < 0)
        context->currentElement->resumeState = -state;
    else
        context->currentElement = nullptr;
}

bool HasWork(const EContext& context) {
    return context.queue->queued.load(std::memory_order_relaxed) || context.currentElement ||
           OccGroupHasWork(context.threadGroup);
}

}  // namespace

int32_t RunElements(EContext* context, bool wait) {
    RunQ* const queue = context->queue;
    const bool isUI = !queue->index;
    // This function can be entered again from code that it runs, so the old value is restored at
    // the end.
    const uint32_t wasExecuting = context->executing;
    if (isUI && IsResetPending()) ProcessResetList();
    OccServiceGroup(context->threadGroup);
    for (bool leaves = false; !leaves;) {
        context->executing = 0;
        if (!context->currentElement) {
            context->currentElement = DeqExecQ(queue, wait, context);
            // An element that was taken all the same is put back on the queue after the loop.
            if (!context->active) break;
            if (!context->currentElement) {
                if (wait) DbgMsg(kDWarn) << "DeqExecQ with wait returned NULL!!";
                break;
            }
            if (wait && context->currentElement->callState == kWaitsForCallee) ThSleep(1);
        }
        // RunCurrent would take 0 for an ended element, so it is dropped here with a message.
        if (!context->currentElement->resumeState) {
            DbgMsg(kDWarn) << "no pc for current element qe:" << DbgFmtPtr(context->currentElement);
            context->currentElement = nullptr;
            continue;
        }
        RunCurrent(context);

        WakeEndedRuns(queue);
        if (context->SynchronousRunEnded()) context->active = 0;
        if (!wait) {
            leaves = UISliceIsOver();
        } else if (context->breakCounter <= 0 && isUI) {
            // The element goes back first, so that the context holds none while events are served.
            // A subroutine keeps its thread.
            if (context->currentElement && !context->subroutineCaller) {
                EnQOnRunQ(queue, std::exchange(context->currentElement, nullptr));
            }
            IQXManagerMinimal* const manager = GetManagerInterface();
            if (manager && context->handlesOS) manager->ProcessOSEvents();
        }
        OccServiceGroup(context->threadGroup);
        // A host's call may end while a subroutine of another program runs here. That must end first: only this thread
        // can run it.
        leaves |= !context->active && !(context->subroutineCaller && queue->index >= kExtraQueueTag);
        if (leaves || !context->currentElement) continue;
        if (context->currentElement->callState == kWaitsForCallee) ThSleep(1);
        if (context->subroutineCaller) {
            // Remembered here, because RunCurrent sets breakCounter to 1 again in the next round.
            context->owesBreak |= context->breakCounter <= 0;
            continue;
        }
        TellObservers<&ExecutionObserver::OnQueueElementRequeue>(context->currentElement);
        context->currentElement = SwapCurrentElement(queue, context->currentElement, context);
    }
    context->executing = wasExecuting;
    if (context->currentElement && !context->subroutineCaller)
        EnQOnRunQ(queue, std::exchange(context->currentElement, nullptr));
    // Work is left, but this thread is leaving: the hook makes the main loop come back for it.
    if (void (*const hook)() = isUI ? queue->wakeHook.load() : nullptr)
        if (HasWork(*context)) hook();
    context->breakCounter = 0;
    return 0;
}

void* ExecWorkerMain(void* argument) {
    auto* const context = static_cast<EContext*>(argument);
    while (!context->threadStarted) ThSleep(1);
    SetCurrentEContext(context);
    ThThreadSetPriority(context->thread, context->priority);
    if (GetSetting("alwaysAllocateL1CacheBlocks")) context->l1Block = NewL1CacheBlock();
    context->threadActive = 1;
    RunElements(context, true);
    // Must come before threadActive is cleared, since EndContexts may then go on and the context
    // may be deleted.
    std::free(std::exchange(context->l1Block, nullptr));
    context->threadActive = 0;
    return nullptr;
}

void WaitUntilLeft(const DSHeader* program) {
    constexpr uint32_t kMostMs = 10000;
    static thread_local const DSHeader* gGoes;  // a static variable, since visitors take no argument
    static thread_local uint32_t gStartMs;
    gGoes = program;
    gStartMs = MilliSecs();
    ForEachContext([](EContext& context) {
        // The caller's own context is passed over: it can't leave the code while it waits here.
        while (context.code.load(std::memory_order_acquire) == gGoes && &context != GetCurrentEContext()) {
            // The ten seconds hold for all contexts together, as gStartMs is set once.
            if (MilliSecs() - gStartMs >= kMostMs) {
                DbgMsg(kDWarn) << "A program goes while its code runs";
                return;
            }
            ThSleep(1);
        }
    });
}
