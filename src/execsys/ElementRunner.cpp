#include "execsys/ElementRunner.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "execsys/Clumps.h"
#include "execsys/Countdown.h"
#include "execsys/DSHeader.h"
#include "execsys/ExecObservers.h"
#include "execsys/ExecSystem.h"
#include "execsys/ExtraSystems.h"
#include "execsys/PostedProcedures.h"
#include "execsys/Resets.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Settings.h"
#include "mgcore/Time.h"
#include "qxrt/Occurrences.h"
#include "vi/VI.h"
#include "windows/Above.h"

namespace {

thread_local EContext* gCurrentContext;

IQXManagerMinimal* gManager;
bool gInExec;  // these two on the UI thread only
uint32_t gUISlice;
std::atomic<bool> gChecksThreads{false}, gBreaksAll{false};
std::atomic<bool> gAddsThreads{true}, gPrintsAddedThreads{false};
uint32_t gTick;  // on the countdown thread only

constexpr int32_t kMostNewThreads = 4;  // for each queue and tick
constexpr int32_t kRunProcShift = 24;
constexpr int64_t kStateMask = 0xFFFFFF;

// Elements with which the UI thread goes on when what it does now has come back.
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

// Runs the context's element until it ends, waits or gives control back; then its resume state says where it goes on.
// An element that waits may run on another thread before its run procedure has returned, and be gone when it does.
void RunCurrent(EContext* context) {
    context->currentElement->context = context;
    const ObservedRun observed(context);
    context->breakCounter.store(1, std::memory_order_relaxed);
    context->executing.store(1, std::memory_order_relaxed);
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
    context->code.store(outer, std::memory_order_release);
    context->executing.store(0, std::memory_order_relaxed);
    if (state < 0)
        context->currentElement->resumeState = -state;
    else
        context->currentElement = nullptr;
}

bool HasWork(const EContext& context) {
    return context.queue->queued.load(std::memory_order_relaxed) || context.currentElement ||
           OccGroupHasWork(context.threadGroup);
}

// Whether the UI thread is to look after its windows now.
bool UISliceIsOver() {
    if (CDGetCount()) return false;
    if (gManager && gManager->HasWindowEvent()) return true;
    StartUISlice();
    return false;
}

// Asks running elements to let others run, beginning with another one on each tick.
void RequestYields(const RunQ& queue, int32_t budget) {
    const int32_t n = queue.Contexts();
    for (int32_t i = 0; i < n && budget > 0; i++) {
        EContext& context =
            *queue.Context(static_cast<int32_t>((gTick + static_cast<uint32_t>(i)) % static_cast<uint32_t>(n)));
        int32_t counter = context.breakCounter;
        if (!context.executing || counter <= 0) continue;
        context.breakCounter.compare_exchange_strong(counter, counter - 1);
        budget--;
    }
}

// True when threads were added.
bool CheckQueue(RunQ* queue) {
    const int32_t n = queue->Contexts();
    const EContext& first = *queue->Context(0);
    const int32_t demand =
        static_cast<int32_t>(queue->queued.load(std::memory_order_relaxed)) + (OccGroupHasWork(first.threadGroup) != 0);
    bool added = false;
    int32_t busy = 0;
    if (gAddsThreads && demand && queue->index && first.priority) {
        int32_t stuck = 0;  // did not let go since they were asked
        for (int32_t i = 0; i < n; i++) {
            const EContext& context = *queue->Context(i);
            if (!context.executing) continue;
            busy++;
            stuck += context.breakCounter <= 0;
        }
        const int32_t free = n - stuck;
        const int32_t more = std::min({demand - free, kMostNewThreads, queue->capacity - n});
        if (stuck && more > 0) {
            DbgMsg(kDPrintf) << "Thread consumption suspected: " << stuck << " Try starting " << more << " threads";
            added = !AddThreads(queue, n + more);
        }
        if (stuck && free) RequestYields(*queue, free);
    }
    int32_t budget = first.yieldsAll ? n : std::min(n, demand);
    if (const int32_t idle = n - busy; !first.yieldsAll && idle) budget = budget < idle ? 0 : budget - idle;
    RequestYields(*queue, budget);
    return added;
}

}  // namespace

EContext* GetCurrentEContext() {
    return gCurrentContext;
}
void SetCurrentEContext(EContext* context) {
    gCurrentContext = context;
}
void* NewL1CacheBlock() {
    constexpr size_t kAlignment = 64, kSize = 32768;
    void* const block = std::aligned_alloc(kAlignment, kSize);
    if (block) std::memset(block, 0, kSize);
    return block;
}
QE* GetCurrentQE() {
    return gCurrentContext ? gCurrentContext->currentElement : nullptr;
}
bool IsUIThreadContext() {
    return gCurrentContext && !gCurrentContext->queueIndex;
}

void SetExecInterfaces(IQXManagerMinimal* manager) {
    gManager = manager;
}
IQXManagerMinimal* GetManagerInterface() {
    return gManager;
}
void WaitForExecEvent(ThEvent event, bool servesUI) {
    if (gManager && servesUI)
        gManager->WaitForEvent(event);
    else
        ThEventWait(event);
}

static void SetSynchronousTarget(EContext* context, QE* target) {
    RunQ* const queue = context->queue;
    const ThMutexScope lock(queue->mutex);
    queue->synchronousRuns += (target != nullptr) - (context->synchronousTarget != nullptr);
    context->synchronousTarget = target;
}

// An element that runs on this thread may wait for the user in a loop of its own; others go on meanwhile. A subroutine
// that is begun here ends here.
static void RunBeside(EContext* context) {
    QE* const waits = std::exchange(context->currentElement, nullptr);
    const LeftElement left(waits);
    do RunElements(context, false);
    while (context->currentElement);
    context->currentElement = waits;
}

bool RunUIPrograms() {
    EContext* const context = GetCurrentEContext();
    if (!context || IsInExec()) return false;
    if (context->executing && context->subroutineCaller) return false;  // nothing else runs meanwhile
    const bool hasSome = context->queue->queued != 0;
    QE* const target = context->synchronousTarget;  // its end matters to who runs it, not here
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

int32_t RunElements(EContext* context, bool wait) {
    RunQ* const queue = context->queue;
    const bool isUI = !queue->index;
    const uint32_t wasExecuting = context->executing;
    if (isUI && IsResetPending()) ProcessResetList();
    OccServiceGroup(context->threadGroup);
    for (bool leaves = false; !leaves;) {
        context->executing = 0;
        if (!context->currentElement) {
            context->currentElement = DeqExecQ(queue, wait, context);
            if (!context->active) break;
            if (!context->currentElement) {
                if (wait) DbgMsg(kDWarn) << "DeqExecQ with wait returned NULL!!";
                break;
            }
            if (wait && context->currentElement->callState == kWaitsForCallee) ThSleep(1);
        }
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
            if (context->currentElement && !context->subroutineCaller) {
                EnQOnRunQ(queue, std::exchange(context->currentElement, nullptr));
            }
            if (gManager && context->handlesOS) gManager->ProcessOSEvents();
        }
        OccServiceGroup(context->threadGroup);
        // The call of a host may end while a subroutine of something else runs here: only this thread can end that.
        leaves |= !context->active && !(context->subroutineCaller && queue->index >= kExtraQueueTag);
        if (leaves || !context->currentElement) continue;
        if (context->currentElement->callState == kWaitsForCallee) ThSleep(1);
        if (context->subroutineCaller) {
            context->owesBreak |= context->breakCounter <= 0;
            continue;
        }
        TellObservers<&ExecutionObserver::OnQueueElementRequeue>(context->currentElement);
        context->currentElement = SwapCurrentElement(queue, context->currentElement, context);
    }
    context->executing = wasExecuting;
    if (context->currentElement && !context->subroutineCaller)
        EnQOnRunQ(queue, std::exchange(context->currentElement, nullptr));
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
    std::free(std::exchange(context->l1Block, nullptr));
    context->threadActive = 0;
    return nullptr;
}

static bool gFiltersUIRuns = false;  // a run that the UI thread waits for keeps that thread to itself
void ReadRunSettings() {
    gFiltersUIRuns = GetSetting("FilterExec") != 0;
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
    context->dequeueKey = isUI && gFiltersUIRuns ? header->searchKey : 0;
    const bool wasInExec = isUI && ChangeInExec(true);

    RunElements(context, true);

    if (isUI) ChangeInExec(wasInExec);
    context->currentElement = saved.current;
    SetSynchronousTarget(context, saved.target);
    context->externalCall = saved.external;
    context->subroutineCaller = saved.caller;
    context->threadActive = saved.threadActive;
    context->dequeueKey = saved.key;
    // An outer run may have ended meanwhile. A wait on whose behalf the user interface is served looks again: its
    // thread is not counted as idle any more.
    context->active = saved.target ? !context->SynchronousRunEnded() : saved.active;
    if (isUI || !context->active) ThEventSignal(context->wakeEvent);
    return 0;
}

void EnableThreadCheck(bool on) {
    if (on) {
        gAddsThreads = GetSetting("AddExecThreadsDynamically") != 0;
        gPrintsAddedThreads = GetSetting("DPrintWhenThreadsAreAdded") != 0;
    }
    gChecksThreads = on;
}
void RequestBreakAll() {
    gBreaksAll = true;
}

void CheckExecThreads() {
    if (!gChecksThreads) return;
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
    if (added && gPrintsAddedThreads) DumpExecSystems();
}

void WaitUntilLeft(const DSHeader* program) {
    constexpr uint32_t kMostMs = 10000;
    static thread_local const DSHeader* gGoes;  // visitors take no argument
    static thread_local uint32_t gStartMs;
    gGoes = program;
    gStartMs = MilliSecs();
    ForEachContext([](EContext& context) {
        while (context.code.load(std::memory_order_acquire) == gGoes && &context != gCurrentContext) {
            if (MilliSecs() - gStartMs >= kMostMs) {
                DbgMsg(kDWarn) << "A program goes while its code runs";
                return;
            }
            ThSleep(1);
        }
    });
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

bool ChangeInExec(bool inExec) {
    if (!IsUIThreadContext()) {
        DbgMsg(kDWarn) << "ChangeInExec is a UI only function";
        return false;
    }
    return std::exchange(gInExec, inExec);
}
bool IsInExec() {
    return !IsUIThreadContext() || gInExec;
}

void SetUISliceShort(bool isShort) {
    gUISlice = isShort ? 1 : 2;
}
void StartUISlice() {
    CDSetCount(gUISlice);
}
void YieldUIContextNow() {
    CDSetCount(0);
    if (EContext* const context = GetCurrentEContext()) context->breakCounter = 0;
}

MgErr OnOccurrenceWithTimeoutForExec(MagicCookie handler, int32_t ignorePast, int32_t timeoutMs, QE*) {
    return OnOccurrenceWithTimeout(handler, ignorePast, timeoutMs);
}
MgErr OnOccurrenceAndOccurAtTimeForExec(MagicCookie handler, int32_t ignorePast, MagicCookie occurrence, uint32_t dueMs,
                                        QE*) {
    const MgErr err = OnOccurrence(handler, ignorePast);
    return err || !occurrence ? err : OccurAtTime(occurrence, dueMs);
}
