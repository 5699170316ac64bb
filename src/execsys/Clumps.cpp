#include "execsys/Clumps.h"

#include <new>

#include "execsys/ExecSystem.h"
#include "mgcore/DebugStream.h"

namespace {

constexpr int64_t kRunForCaller = 3;  // the state and the stage of an entry that is queued for its caller

bool StartsRun(const DSHeader& header, const QE* element) {
    return element == &header.topQE || element == &header.auxQE;
}

// What a caller asks of this call goes into the header.
void RecordCallOptions(DSHeader* header, const QE* caller) {
    CallSite* const site = caller->callSite;
    if (StartsRun(*header, caller) || !site) {
        header->showsWrites = 1;
        for (uint8_t& option : header->callOptions) option = 0;
        return;
    }
    if (!site->vi && !site->cloneLink) site->vi = header->vi;
    header->callOptions[2] = site->flags != 0;
    if (site->flags >> 16)
        header->needsPanelService |= 2;
    else if (site->flags)
        header->callOptions[0] = 0;
}

void GoOn(QE* element) {
    if (element->callSite) element->callSite->flags &= ~kCallSiteWaits;
    EnQOnRunQ((element->returnContext ? element->returnContext : element->context)->queue, element);
}

// The run queue on which a call has to run, or null: on the caller's thread.
RunQ* QueueOfCall(const DSHeader& header, const EContext& context) {
    RunQ* queue;
    if (header.execSystem >= 0 ? header.execSystem != context.execSystem : context.priority >= header.priority)
        queue = header.execSystem < 0 ? context.queue : RunQFromIndex(header.dsExecSystemIndex);
    else if (context.priority >= header.priority)
        queue = context.queue;
    else
        queue = header.execSystem >= 0 ? RunQFromIndex(header.dsExecSystemIndex)
                                       : RunQFromIndex(RunQIndexFor(header.priority, context.execSystem));
    return queue == context.queue ? nullptr : queue;
}

void QueueEntry(DSHeader* header, RunQ* queue) {
    header->entryQE.runQueue = queue;
    header->entryQE.resumeState = kRunForCaller;
    header->entryQE.stage = kRunForCaller;
    EnQOnRunQ(queue, &header->entryQE);
}

// The caller holds the data space now.
DSHeader* RunCall(DSHeader* header, QE* caller) {
    EContext* const context = caller->context;
    if (RunQ* const queue = QueueOfCall(*header, *context)) {
        QueueEntry(header, queue);
        return nullptr;
    }
    context->currentElement = &header->entryQE;
    header->entryQE.context = context;
    header->entryQE.runQueue = context->queue;
    return header;
}

void Admit(DSHeader* header, const QE* caller) {
    header->isBusy = 1;
    header->callCount++;
    RecordCallOptions(header, caller);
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

// The next caller that has not been aborted. Those that were go back to where they called.
QE* NextWaitingCaller(DSHeader* header) {
    while (QE* const element = header->waitingCallers->DeqUnprotected()) {
        if (!element->rAction) return element;
        GoOn(element);
    }
    return nullptr;
}

}  // namespace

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

int32_t CondSchedClmp(QE* clump, int32_t system, int32_t enqueue, int32_t fromCode, QE* current) {
    const int32_t count = clump->shortCount;
    if (!count) DbgMsg(kDWarn) << "zero shortCount!! in CondSchedClmp()";
    // A clump with a single input keeps its count of 1.
    if (count > 1 && clump->shortCount.fetch_sub(1) != 1) return 0;
    if (enqueue) {
        RunQ* const queue =
            system == -1 ? clump->runQueue : RunQFromIndex(RunQIndexFor(clump->owner->priority, system));
        EnQOnRunQ(queue ? queue : RunQFor(clump), clump);
        return 0;
    }
    EContext* const context = current->context;
    if ((fromCode || count > 1) && clump != current) {
        clump->context = context;
        context->currentElement = clump;
    }
    return context->breakCounter > 0 ? 1 : 2;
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
    if (header->entryMutex) ThMutexDestroy(header->entryMutex);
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
    context->pauseWord = 0;
    if (!callee->IsReserved() && callee->viKind != kUnreservedKind)
        DbgMsg(kDPrintf) << "calling a VI with DS not reserved";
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
    if (!claim()) {
        const ThMutexScope entry(callee->entryMutex);
        const ThMutexScope queue(callee->queueMutex);
        if (!claim()) {
            callee->waitingCallers->EnQUnprotected(caller);
            return nullptr;
        }
    }
    return RunCall(callee, caller);
}

DSHeader* EnterReentrantDS(DSHeader* callee, QE* caller, int32_t locks) {
    EContext* const context = caller->context;
    if (locks || !callee->sharesInvariant || context->resetFlag || !callee->IsReserved()) return EnterDS(callee, caller);
    caller->returnContext = context;
    context->pauseWord = 0;
    callee->caller = caller;
    Admit(callee, caller);
    return RunCall(callee, caller);
}

int64_t ReleaseDS(DSHeader* callee) {
    bool nextRuns = false;
    if (callee->entryTag != DSHeader::kEntryTag) {
        DbgMsg(kDWarn) << "NULL or bad VIEntry pointer in ReleaseDS";
        return kCallerIsQueued;
    }
    QE *goesOn = nullptr, *caller;
    {
        const ThMutexScope entryLock(callee->entryMutex);
        QE& entry = callee->entryQE;
        EContext* const context = entry.context;
        context->pauseWord = 0;
        caller = callee->caller;
        if (!caller) {
            DbgMsg(kDWarn) << "why no caller in ReleaseDS";
            return kCallerIsQueued;
        }
        if (entry.rAction) {
            entry.rAction = 0;
            for (uint32_t i = 0; i < callee->nClumps; i++) QEFromIdx(callee, kFirstClumpQE + i)->rAction = 0;
            if (caller == &callee->auxQE) callee->isEntryAvailable = 1;
        }
        const bool staysHere = GoesOnHere(*callee, *caller, *context);
        QE* next;
        {
            const ThMutexScope queueLock(callee->queueMutex);
            next = NextWaitingCaller(callee);
            callee->callCount++;
            entry.callState = next ? kEntryRunning : kNotCalling;
            callee->isBusy = next != nullptr;
            if (!next) entry.runQueue = nullptr;
            callee->caller = next;
        }
        if (next) {
            callee->callCount++;
            RecordCallOptions(callee, next);
            RunQ* const queue = callee->execSystem < 0
                                    ? RunQFromIndex(RunQIndexFor(callee->priority, next->returnContext->execSystem))
                                    : context->queue;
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
    // Another thread may run it, and end it, from here on.
    if (goesOn) return reinterpret_cast<intptr_t>(goesOn);
    GoOn(caller);
    return nextRuns ? kNextCallRuns : kCallerIsQueued;
}

int64_t ReleaseReentrantDS(DSHeader* callee, int32_t locks) {
    QE& entry = callee->entryQE;
    EContext* const context = entry.context;
    if (locks || context->resetFlag || entry.rAction || !callee->sharesInvariant || !callee->IsReserved())
        return ReleaseDS(callee);
    QE* const caller = callee->caller;
    callee->isBusy = 0;
    callee->callCount++;
    entry.callState = kNotCalling;
    entry.runQueue = nullptr;
    callee->caller = nullptr;
    context->pauseWord = 0;
    if (GoesOnHere(*callee, *caller, *context)) return reinterpret_cast<intptr_t>(Continue(caller, context));
    GoOn(caller);
    return kCallerIsQueued;
}

int32_t StartTopLevelElement(DSHeader* header, int32_t priority, bool enqueue) {
    constexpr size_t kPrepareStart = 17;
    QE& element = header->topQE;
    element.queuedPriority = static_cast<uint8_t>(priority);
    element.next = nullptr;
    {
        const ThMutexScope lock(header->entryMutex);
        element.callState = kStarted;
        element.context = nullptr;
        element.rAction = 0;
    }
    element.callSite = header->paramTable;
    element.shortCount = 0;
    using Prepare = int32_t (*)(DSHeader*);
    const auto prepare = reinterpret_cast<Prepare>(header->cprocs->operations[kPrepareStart]);
    const int32_t result = prepare ? prepare(header) : 0;
    return enqueue ? EnQRunQ(&element) : result;
}
