#include "execsys/Clumps.h"

#include <pthread.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <new>
#include <utility>
#include <vector>

#include "execsys/CalledRunState.h"
#include "execsys/ClonePool.h"
#include "execsys/CodeProcs.h"
#include "execsys/DataSpace.h"
#include "execsys/ExecObservers.h"
#include "execsys/ExecSystemPriv.h"
#include "execsys/ExtraSystems.h"
#include "execsys/Parameters.h"
#include "execsys/Resets.h"
#include "execsys/SelectiveDeallocation.h"
#include "execsys/VIRuns.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MGSingleton.h"
#include "mgcore/QuietLock.h"
#include "mgcore/Settings.h"
#include "qxrt/Errors.h"

namespace {

constexpr int64_t kRunForCaller = 3;  // the state and the stage of an entry that is queued for its caller

// A call or a return without a lock. This way is closed while programs are being aborted: BeginExecReset sets the reset
// flags, then waits for the pause words. Each side must see what the other one has stored before it looked. Where the
// system lets the aborting side, which is rare, ensure that for both, a call needs no barrier of its own.
class LocklessScope {
public:
    explicit LocklessScope(EContext* context) : m_context(context) {
        if (gResetsFenceThreads) [[likely]] {
            context->pauseWord.store(1, std::memory_order_relaxed);
            std::atomic_signal_fence(std::memory_order_seq_cst);
        } else {
            context->pauseWord = 1;
        }
        isOpen = !context->resetFlag;
        if (!isOpen) context->pauseWord = 0;  // an abort needn't wait for a call that takes the locked path
    }
    ~LocklessScope() { m_context->pauseWord.store(0, std::memory_order_release); }
    LocklessScope(const LocklessScope&) = delete;
    LocklessScope& operator=(const LocklessScope&) = delete;
    bool isOpen;

private:
    EContext* const m_context;
};

void LogUnreserved(const char* what) {
    DbgMsg(GetSetting("DWarnForUnreservedOrUnClonedVI") ? kDWarn : kDPrintf) << what;
}

bool StartsRun(const DSHeader& header, const QE* element) {
    return element == &header.topQE || element == &header.auxQE;
}

// Copies the options of the calling node into the header.
void RecordCallOptions(DSHeader* header, const QE* caller) {
    CallSite* const site = caller->callSite;
    if (StartsRun(*header, caller) || !site) {
        header->showsWrites = 1;
        header->callOptions = header->suspendsCall = header->mayRunTopLevel = 0;
        return;
    }
    if (!site->vi && !site->cloneLink) site->vi = header->vi;
    if (caller->owner->recovery & kFreesLargeValues && caller->owner->proxyCaller) SetFreesLargeValues(header);
    header->suspendsCall = 0;  // the code asks for it when it serves the panel
    header->mayRunTopLevel = site->flags != 0;
    if (site->flags >> 16)
        std::atomic_ref(header->needsPanelService).fetch_or(2, std::memory_order_relaxed);
    else if (site->flags)
        header->callOptions = 0;
}

// The run queue for a call whose caller runs on this context. Subroutines run inside of their callers.
RunQ* QueueFor(const DSHeader& header, const EContext& context) {
    if (header.execSystem >= 0) return RunQFromIndex(header.dsExecSystemIndex);
    if (header.priority >= kSubroutinePriority || context.execSystem == kExtraSystem) return context.queue;
    return RunQFromIndex(RunQIndexFor(header.priority, context.execSystem));
}
// The run queue for a call; null when it runs on the caller's thread.
RunQ* QueueOfCall(const DSHeader& header, const EContext& context) {
    const bool isOfSystem = header.execSystem < 0 || header.execSystem == context.execSystem;
    if (isOfSystem && context.priority >= header.priority) return nullptr;
    RunQ* const queue = QueueFor(header, context);
    return queue == context.queue ? nullptr : queue;
}

void QueueEntry(DSHeader* header, RunQ* queue) {
    header->entryQE.runQueue = queue;
    header->entryQE.resumeState = kRunForCaller;
    header->entryQE.stage = kRunForCaller;
    EnQOnRunQ(queue, &header->entryQE);
}

// Starts a call, whose caller holds the data space now. Null when the callee runs on another queue.
DSHeader* RunCall(DSHeader* header, QE* caller) {
    EContext* const context = caller->context;
    RunQ* const queue = QueueOfCall(*header, *context);
    if (HasExecObservers()) ObserveCall(context, caller, header, !queue);
    if (queue) {
        QueueEntry(header, queue);
        return nullptr;
    }
    context->currentElement = &header->entryQE;
    header->entryQE.context = context;
    header->entryQE.runQueue = context->queue;
    return header;
}

void Admit(DSHeader* header, const QE* caller) {
    constexpr auto relaxed = std::memory_order_relaxed;
    header->isBusy.store(1, relaxed);
    // Only the holder of the data space writes here.
    header->callCount.store(header->callCount.load(relaxed) + 1, relaxed);
    RecordCallOptions(header, caller);
    if (!StartsRun(*header, caller)) TellRunState(header);
}

// Whether the caller goes on on the thread on which its call ran.
bool GoesOnHere(const DSHeader& header, const QE& caller, const EContext& context) {
    const bool mayStay = caller.owner == &header || context.breakCounter > 0;
    return mayStay && caller.returnContext && caller.returnContext->queue == context.queue;
}
QE* Continue(QE* caller, EContext* context) {
    if (caller->callSite) caller->callSite->flags &= ~kCallSiteWaits;
    caller->context = context;
    context->currentElement = caller;
    return caller;
}

// Lets the caller go on, when its call is over and the data space free again.
int64_t GoBack(QE* caller, EContext* context, bool staysHere) {
    if (staysHere) return reinterpret_cast<intptr_t>(Continue(caller, context));
    GoOn(caller);
    return kCallerIsQueued;
}

void CountWaiting(DSHeader* header) {
    header->waitingCount = header->waitingCallers->Count();
}

// Marks a data space as not running. Only its holder, or the holder of its mutex, changes these values. It is free when
// its caller is null.
void EndCall(DSHeader* header) {
    constexpr auto relaxed = std::memory_order_relaxed;
    header->isBusy.store(0, relaxed);
    header->callCount.store(header->callCount.load(relaxed) + 1, relaxed);
    TellRunState(header);
    header->entryQE.callState.store(kNotCalling, relaxed);
    header->entryQE.runQueue = nullptr;
}
// Ends the call of a clone, for which no other caller waits.
void LeaveClone(DSHeader* header) {
    EndCall(header);
    header->caller.store(nullptr, std::memory_order_release);
}

// Takes the next waiting caller that has not been aborted. Aborted callers go back to where they called.
QE* NextWaitingCaller(DSHeader* header) {
    QE* element;
    while ((element = header->waitingCallers->DeqUnprotected()) && element->rAction) GoOn(element);
    CountWaiting(header);
    return element;
}

// Lets the next caller in, when callers wait for a data space that nobody holds any more.
void LetNextIn(DSHeader* header) {
    const ThMutexScope entry(header->entryMutex);
    const ThMutexScope queue(header->queueMutex);
    QE* holder = nullptr;  // a new caller may be faster, and lets the next one in when it leaves
    if (!header->caller.compare_exchange_strong(holder, &header->topQE)) return;
    QE* const next = NextWaitingCaller(header);
    header->caller = next;
    if (!next) return;
    Admit(header, next);
    header->entryQE.callState = kEntryRunning;
    QueueEntry(header, QueueFor(*header, *next->returnContext));
}

// Leaves a data space without a lock. False when callers wait, or programs are being aborted.
bool LeaveQuickly(DSHeader* callee, EContext* context) {
    {
        const LocklessScope scope(context);
        if (!scope.isOpen || callee->entryQE.rAction || callee->waitingCount) return false;
        EndCall(callee);
        callee->caller = nullptr;
    }
    if (callee->waitingCount) LetNextIn(callee);
    return true;
}

// Takes the marks of an abort away when the aborted call has come to its end. The caller holds the entry's mutex.
void AcknowledgeAbortLocked(DSHeader* header) {
    if (!header->entryQE.rAction) return;
    header->entryQE.rAction = 0;
    for (uint32_t i = 0; i < header->nClumps; i++) QEFromIdx(header, kFirstClumpQE + i)->rAction = 0;
    if (header->caller == &header->auxQE) header->isEntryAvailable = 1;
}

}  // namespace

void GoOn(QE* element) {
    if (element->callSite) element->callSite->flags &= ~kCallSiteWaits;
    EnQOnRunQ((element->returnContext ? element->returnContext : element->context)->queue, element);
}

QE* QEFromIdx(DSHeader* header, uint32_t index) {
    QE* element;
    if (index == kTopQE)
        element = &header->topQE;
    else if (index == kAuxQE)
        element = &header->auxQE;
    else if (index == kEntryQE)
        element = &header->entryQE;
    else if (index < kFirstClumpQE || index - kFirstClumpQE >= header->nClumps)
        return nullptr;
    else
        element = reinterpret_cast<QE*>(header->clumpQEs + kClumpSize * (index - kFirstClumpQE));
    if (element->index != index) DbgMsg(kDWarn) << "wacky qeIndex in QEFromIdx";
    return element;
}

bool IsValidQE(const QE* element) {
    if (!element || !element->owner || element->owner->tag != DSHeader::kTag) return false;
    return element->index - 1 < element->owner->nClumps + kFirstClumpQE - 1 &&
           QEFromIdx(element->owner, element->index) == element;
}

// A clump runs in the execution system of the element that makes it ready, since it may have run for another caller
// before. The parallel clumps of a call from a host's thread go to threads of the engine.
static RunQ* QueueOfClump(const QE& clump, const QE* current) {
    if (clump.runQueue) return clump.runQueue;
    const DSHeader& owner = *clump.owner;
    if (owner.execSystem >= 0) return RunQFromIndex(owner.dsExecSystemIndex);
    const EContext* const context = current ? current->context : nullptr;
    const bool isOfSystem = context && context->execSystem != kExtraSystem;
    return RunQFromIndex(RunQIndexFor(owner.priority, isOfSystem ? context->execSystem : -1));
}

int32_t CondSchedClmp(QE* clump, int32_t system, int32_t enqueue, int32_t fromCode, QE* current) {
    const int32_t count = clump->shortCount;
    if (!count) DbgMsg(kDWarn) << "zero shortCount!! in CondSchedClmp()";
    // A clump with a single input keeps its count of 1.
    if (count > 1) {
        const int32_t left = clump->shortCount.fetch_sub(1) - 1;
        TellObservers<&ExecutionObserver::OnClumpScheduled>(clump, current, static_cast<uint32_t>(left));
        if (left) return 0;
    }
    if (enqueue) {
        EnQOnRunQ(
            system == -1 ? QueueOfClump(*clump, current) : RunQFromIndex(RunQIndexFor(clump->owner->priority, system)),
            clump);
        return 0;
    }
    EContext* const context = current ? current->context : clump->context;
    if ((fromCode || count > 1) && current && clump != current) {
        clump->context = context;
        if (HasExecObservers()) ObserveSwitch(context, clump);
        context->currentElement = clump;
    }
    return context && context->breakCounter <= 0 ? 2 : 1;
}

MgErr InitVIEntry(DSHeader* header) {
    header->caller = nullptr;
    header->entryTag = DSHeader::kEntryTag;
    header->waitingCallers = new (std::nothrow) ExecQ;
    MgErr err = header->waitingCallers ? ThMutexCreate(&header->entryMutex, "dsRights") : MgErr{kErrNoMemory};
    if (!err) err = ThMutexCreate(&header->queueMutex, "dsMessageLock");
    if (err) DisposeVIEntry(header);
    return err;
}

void DisposeVIEntry(DSHeader* header) {
    ResetDSRemove(header);
    if (header->entryMutex) {
        // The thread that let the last caller go may still hold the mutex.
        ThMutexAcquire(header->entryMutex);
        ThMutexRelease(header->entryMutex);
        ThMutexDestroy(header->entryMutex);
    }
    if (header->queueMutex) ThMutexDestroy(header->queueMutex);
    delete header->waitingCallers;
    header->entryMutex = header->queueMutex = nullptr;
    header->waitingCallers = nullptr;
    header->entryTag = 0;
}

DSHeader* EnterDS(DSHeader* callee, QE* caller) {
    constexpr int32_t kUnreservedKind = 9;
    EContext* const context = caller->context;
    caller->returnContext = context;
    if (!callee->IsReserved() && callee->viKind != kUnreservedKind) LogUnreserved("calling a VI with DS not reserved");
    if ((caller == &callee->auxQE && !callee->isEntryAvailable) || caller->rAction) {
        GoOn(caller);
        return nullptr;
    }
    const auto claim = [&] {
        QE* none = nullptr;
        if (!callee->caller.compare_exchange_strong(none, caller)) return false;
        Admit(callee, caller);
        return true;
    };
    bool isIn;
    {
        const LocklessScope scope(context);
        isIn = scope.isOpen && !caller->rAction && claim();  // an abort may have come since
    }
    if (!isIn) {
        const ThMutexScope entry(callee->entryMutex);
        const ThMutexScope queue(callee->queueMutex);
        // An abort that didn't find the caller here has marked it before.
        if (caller->rAction) {
            GoOn(caller);
            return nullptr;
        }
        if (!claim()) {
            callee->waitingCallers->EnQUnprotected(caller);
            CountWaiting(callee);
            // A caller that left without a lock meanwhile may have missed the waiting one.
            if (callee->caller || !claim()) return nullptr;
            callee->waitingCallers->RemQUnprotected(caller);
            CountWaiting(callee);
        }
    }
    return RunCall(callee, caller);
}

DSHeader* EnterReentrantDS(DSHeader* callee, QE* caller, int32_t locks) {
    EContext* const context = caller->context;
    if (!callee->sharesInvariant && !locks && caller->owner != callee)
        LogUnreserved("calling a reentrant VI which is not cloned");
    if (!locks && callee->sharesInvariant && callee->IsReserved()) {
        const LocklessScope scope(context);
        if (scope.isOpen && !caller->rAction) {
            caller->returnContext = context;
            callee->caller.store(caller, std::memory_order_release);
            Admit(callee, caller);
            return RunCall(callee, caller);
        }
    }
    return EnterDS(callee, caller);
}

int64_t ReleaseDS(DSHeader* callee) {
    bool nextRuns = false;
    if (callee->entryTag != DSHeader::kEntryTag) {
        DbgMsg(kDWarn) << "NULL or bad VIEntry pointer in ReleaseDS";
        return kCallerIsQueued;
    }
    // A call that nobody observes mostly ends without a lock.
    if (HasExecObservers()) {
        ObserveExit(callee);
    } else if (QE* const caller = callee->caller) {
        EContext* const context = callee->entryQE.context;
        const bool staysHere = GoesOnHere(*callee, *caller, *context);
        if (LeaveQuickly(callee, context)) return GoBack(caller, context, staysHere);
    }
    QE *goesOn = nullptr, *caller;
    QE& entry = callee->entryQE;
    EContext* const context = entry.context;
    {
        const QuietLock entryLock(callee->entryMutex);
        caller = callee->caller;
        if (!caller) {
            DbgMsg(kDWarn) << "why no caller in ReleaseDS";
            return kCallerIsQueued;
        }
        AcknowledgeAbortLocked(callee);
        const bool staysHere = GoesOnHere(*callee, *caller, *context);
        QE* next;
        {
            const ThMutexScope queueLock(callee->queueMutex);
            next = NextWaitingCaller(callee);
            callee->callCount++;
            entry.callState = next ? kEntryRunning : kNotCalling;
            callee->isBusy = next != nullptr;
            if (!next) TellRunState(callee);
            if (!next) entry.runQueue = nullptr;
            callee->caller = next;
        }
        if (next) {
            callee->callCount++;
            RecordCallOptions(callee, next);
            RunQ* const queue = callee->execSystem < 0 ? QueueFor(*callee, *next->returnContext) : context->queue;
            nextRuns = queue == context->queue;
            if (nextRuns) {
                entry.runQueue = queue;
                context->currentElement = &entry;
            } else {
                QueueEntry(callee, queue);
            }
        }
        if (staysHere && !nextRuns) goesOn = Continue(caller, context);
    }
    if (HasExecObservers()) ObserveReturn(context, callee, caller, nextRuns ? &entry : goesOn);
    // From here on the data space may have its next caller, and this caller may run elsewhere.
    if (goesOn) return reinterpret_cast<intptr_t>(goesOn);
    GoOn(caller);
    return nextRuns ? kNextCallRuns : kCallerIsQueued;
}

int64_t ReleaseReentrantDS(DSHeader* callee, int32_t locks) {
    QE& entry = callee->entryQE;
    EContext* const context = entry.context;
    if (!locks && callee->sharesInvariant && callee->IsReserved() && !HasExecObservers()) {
        const LocklessScope scope(context);
        if (scope.isOpen && !entry.rAction) {
            QE* const caller = callee->caller;
            const bool staysHere = GoesOnHere(*callee, *caller, *context);
            LeaveClone(callee);
            return GoBack(caller, context, staysHere);
        }
    }
    return ReleaseDS(callee);
}

// Lets the table of a call point to the clone's values where the caller gives none: they were those of another
// instance.
static void PointToClone(CallSite* site, DSHeader* clone) {
    constexpr uint32_t kIsCallees = 0x10000000;
    auto* const table = reinterpret_cast<ParamTable*>(site);
    if (!site || table->tag != ParamTable::kTag || site->cloneLink == clone) return;
    const void* const before = site->cloneLink ? site->cloneLink : clone->parallelOwner->Header();
    for (int32_t i = 0; i < table->count; i++) {
        ParamTable::Entry& entry = table->Entries()[i];
        if (entry.flags & kIsCallees && entry.data)
            entry.data = reinterpret_cast<uint8_t*>(clone) +
                         (reinterpret_cast<uintptr_t>(entry.data) - reinterpret_cast<uintptr_t>(before));
    }
    site->cloneLink = clone;
}

DSHeader* EnterPooledDS(DSHeader* callee, QE* caller, int32_t locks) {
    ClonePool* const pool = callee->clonePool;
    if (!pool || StartsRun(*callee, caller)) return EnterReentrantDS(callee, caller, locks);
    EContext* const context = caller->context;
    caller->returnContext = context;
    if (caller->rAction) {
        GoOn(caller);
        return nullptr;
    }
    DSHeader* const clone = pool->Claim(caller);
    if (!clone) return nullptr;  // the caller may run again already
    bool isIn;
    {
        const LocklessScope scope(context);
        const ThMutexScope lock(scope.isOpen ? nullptr : clone->entryMutex);
        isIn = !caller->rAction;
        if (isIn) {
            clone->caller.store(caller, std::memory_order_release);
            Admit(clone, caller);
        }
    }
    if (!isIn) {
        pool->Release(clone);
        GoOn(caller);
        return nullptr;
    }
    PointToClone(caller->callSite, clone);
    return RunCall(clone, caller);
}

bool EnterWaited(DSHeader* clone, QE* caller) {
    if (caller->rAction) {
        GoOn(caller);
        return false;
    }
    clone->caller = caller;
    Admit(clone, caller);
    PointToClone(caller->callSite, clone);
    QueueEntry(clone, QueueFor(*clone, *caller->returnContext));
    return true;
}

int64_t ReleasePooledDS(DSHeader* callee, int32_t locks) {
    ClonePool* const pool = PoolOfClone(callee);
    QE* const caller = callee->caller;
    if (!pool || !caller || StartsRun(*callee, caller)) return ReleaseReentrantDS(callee, locks);
    const bool isObserved = HasExecObservers();
    if (isObserved) ObserveExit(callee);
    QE& entry = callee->entryQE;
    EContext* const context = entry.context;
    const bool staysHere = GoesOnHere(*callee, *caller, *context);
    {
        const LocklessScope scope(context);
        const ThMutexScope lock(scope.isOpen && !entry.rAction ? nullptr : callee->entryMutex);
        AcknowledgeAbortLocked(callee);
        LeaveClone(callee);
    }
    pool->Release(callee);
    if (isObserved) ObserveReturn(context, callee, caller, staysHere ? caller : nullptr);
    return GoBack(caller, context, staysHere);
}

static DSHeader* HeaderOf(VIEntry* entry) {
    return reinterpret_cast<DSHeader*>(reinterpret_cast<uint8_t*>(entry) - offsetof(DSHeader, entryMutex));
}

// True for a subroutine that calls itself. It would wait for itself for ever, so its run ends with an error.
static bool CallsItself(const DSHeader* callee, const QE* caller) {
    for (const DSHeader* program = caller->owner; program;) {
        if (program == callee) return true;
        const QE* const next = program->caller;
        program = next && next->owner != program ? next->owner : nullptr;
    }
    return false;
}
int32_t StartCloneRun(DSHeader* callee, QE* caller) {
    QE* const outer = caller->context->subroutineCaller;
    WaitForAbort(outer ? outer : caller, outer, {caller->owner, caller->callSite->number, kErrNoClone, callee->vi});
    return outer ? -1 : 0;
}

int32_t CallSubroutine(QE* caller, VIEntry* entry) {
    constexpr uint32_t kMayRunClone = 1 << 26;
    constexpr int32_t kRunsHere = 0x10000;
    DSHeader* const callee = HeaderOf(entry);
    EContext* const context = caller->context;
    CallSite* const site = caller->callSite;
    if (!callee->IsReserved()) LogUnreserved("calling a subroutine VI with DS not reserved");
    if (site && !site->vi && !site->cloneLink) site->vi = callee->vi;
    const bool waited = caller->callState == kWaitsForCallee;
    if (callee->isCalled.exchange(1)) {
        if (site && site->flags & kMayRunClone && CallsItself(callee, caller)) return StartCloneRun(callee, caller);
        if (!waited) {
            caller->savedState = caller->resumeState;
            caller->callState = kWaitsForCallee;
            caller->codeOwner = callee;
        }
        return 0;
    }
    if (waited) {
        caller->resumeState = caller->savedState;
        caller->callState = kNotCalling;
        caller->codeOwner = caller->owner;
    }
    callee->isBusy.store(1, std::memory_order_relaxed);
    callee->mayRunTopLevel = site != nullptr;
    callee->caller.store(caller, std::memory_order_release);
    callee->entryQE.context = context;
    context->currentElement = &callee->entryQE;
    if (!context->subroutineCaller) context->subroutineCaller = caller;
    if (HasExecObservers()) ObserveCall(context, caller, callee, true);
    return kRunsHere;
}

QE* ReturnFromSubroutine(VIEntry* entry) {
    constexpr uint8_t kShrinks = 1;
    DSHeader* const callee = HeaderOf(entry);
    EContext* const context = callee->entryQE.context;
    QE* const caller = callee->caller;
    if (!caller) {
        DbgMsg(kDWarn) << "why no caller in ReturnFromSubroutine";
        return nullptr;
    }
    uint8_t waits = kCallerWaitsForClone;
    const bool goesOn =
        caller->callState != waits || !caller->callState.compare_exchange_strong(waits, kWaitsForCloneRun);
    if (callee->recovery & kShrinks) {
        if (callee->dataSpace) callee->dataSpace->Shrink(false);
        callee->recoveryRequested = 1;
        callee->recovery &= static_cast<uint8_t>(~kShrinks);
    }
    if (HasExecObservers()) ObserveExit(callee);
    {
        const LocklessScope scope(context);
        const ThMutexScope lock(scope.isOpen && !callee->entryQE.rAction ? nullptr : callee->entryMutex);
        AcknowledgeAbortLocked(callee);
        callee->isBusy.store(0, std::memory_order_relaxed);
        callee->caller.store(nullptr, std::memory_order_release);
    }
    if (HasExecObservers()) ObserveReturn(context, callee, caller, goesOn ? caller : nullptr);
    if (context->subroutineCaller == caller) {
        context->subroutineCaller = nullptr;
        if (std::exchange(context->owesBreak, false)) context->breakCounter = 0;
    }
    context->currentElement = caller;
    callee->isCalled.store(0, std::memory_order_release);
    return goesOn ? caller : nullptr;
}

int32_t StartTopLevelElement(DSHeader* header, int32_t priority, bool enqueue) {
    QE& element = header->topQE;
    // An abort may read it meanwhile.
    __atomic_store_n(&element.queuedPriority, static_cast<uint8_t>(priority), __ATOMIC_RELAXED);
    element.next = nullptr;
    {
        const ThMutexScope lock(header->entryMutex);
        element.callState = kStarted;
        element.context = nullptr;
        element.rAction = 0;
    }
    element.callSite = header->paramTable ? &header->paramTable->site : nullptr;
    element.shortCount = 0;
    using Prepare = int32_t (*)(DSHeader*);
    const auto prepare = reinterpret_cast<Prepare>(header->cprocs->operations[kPrepareStart]);
    const int32_t result = prepare ? prepare(header) : 0;
    return enqueue ? EnQRunQ(&element) : result;
}

// Hosts change the list of hooks from any thread, also while hooks are called. After a hook has been removed its
// library may be unloaded at once, so no other thread may be in it then.
namespace {
struct GoHookCall {
    const GoHook hook;
    const pthread_t thread;
    GoHookCall* next;
};
std::mutex gGoHooksMutex;  // guards the calls and the list of hooks
GoHookCall* gGoHookCalls;
std::condition_variable gGoHookHasReturned;
std::vector<GoHook>& GoHooks() {
    return MGSingleton<std::vector<GoHook>>();
}
bool IsGoHook(GoHook hook) {
    const std::vector<GoHook>& hooks = GoHooks();
    return std::find(hooks.begin(), hooks.end(), hook) != hooks.end();
}
}  // namespace
MgErr RegisterGoHook(GoHook hook) try {
    const std::lock_guard lock(gGoHooksMutex);
    if (!hook || IsGoHook(hook)) return kErrBadArg;
    GoHooks().push_back(hook);
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}
MgErr UnregisterGoHook(GoHook hook) {
    constexpr std::chrono::seconds kMostWait(5);  // the hook may itself wait for the thread that removes it
    std::unique_lock lock(gGoHooksMutex);
    if (!std::erase(GoHooks(), hook)) return kErrBadArg;
    gGoHookHasReturned.wait_for(lock, kMostWait, [hook] {
        for (const GoHookCall* call = gGoHookCalls; call; call = call->next)
            if (call->hook == hook && call->thread != pthread_self()) return false;
        return true;
    });
    return kErrNone;
}
void CallGoHooks(void* argument) {
    std::unique_lock lock(gGoHooksMutex);
    const std::vector<GoHook> hooks = GoHooks();
    for (const GoHook hook : hooks) {
        if (!IsGoHook(hook)) continue;  // the hook has been removed meanwhile
        GoHookCall call = {hook, pthread_self(), gGoHookCalls};
        gGoHookCalls = &call;
        lock.unlock();
        hook(argument);
        lock.lock();
        GoHookCall** place = &gGoHookCalls;
        while (*place != &call) place = &(*place)->next;
        *place = call.next;
        gGoHookHasReturned.notify_all();
    }
}
