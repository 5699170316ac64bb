#include "execsys/Resets.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <utility>
#include <vector>

#include "execsys/Above.h"
#include "execsys/CleanupProcs.h"
#include "execsys/ClonePool.h"
#include "execsys/Clumps.h"
#include "execsys/DataSpace.h"
#include "execsys/Debuggee.h"
#include "execsys/ExecSystem.h"
#include "execsys/ProxyCaller.h"
#include "execsys/SubVICalls.h"
#include "execsys/SuspendedCalls.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MGSingleton.h"
#include "tdcore/TDFunction.h"
#include "vi/VI.h"
#include "vi/VISettings.h"

namespace {

constexpr int32_t kAbortsItself = 8;  // the kind of VIs that abort themselves

// The order of locks: an entry's entryMutex and queueMutex, this mutex, the mutex of a run queue.
struct ResetList {
    std::mutex mutex;
    std::vector<DSHeader*> headers;
    std::atomic<bool> isPending{false};

    void Add(DSHeader* header) {
        const std::lock_guard lock(mutex);
        if (std::find(headers.begin(), headers.end(), header) == headers.end())
            headers.push_back(header);
        else
            DbgMsg(kDPrintf) << "Insert of existing dsh " << DbgFmtPtr(header);
        isPending = true;
    }
};
ResetList& List() {
    return MGSingleton<ResetList>();
}

template <class Visit>
void ForEachElement(DSHeader* header, Visit visit) {
    for (uint32_t i = kTopQE; i < kFirstClumpQE + header->nClumps; i++) visit(*QEFromIdx(header, i));
}

// Marks all elements of a program as aborted. The caller holds the entry's mutex.
void BeginAbort(DSHeader* header, QE* element) {
    if (element) header->callCount++;
    header->abortedFromOutside = !element;
    if (element == &header->topQE || element == &header->auxQE) element->rAction = 1;
    if (element && IsSuspended(header)) {
        header->entryQE.callState = kWaitsForCloneRun;
        IsSuspended(header) = 0;
    }
    header->entryQE.rAction = 1;
    for (uint32_t i = 0; i < header->nClumps; i++) QEFromIdx(header, kFirstClumpQE + i)->rAction = 1;
    List().Add(header);
}

// Ends an element's wait for the data space, which it doesn't hold. False when it didn't wait.
bool EndWait(DSHeader* header, QE* element) {
    {
        const ThMutexScope lock(header->queueMutex);
        if (!header->waitingCallers->RemQUnprotected(element)) return false;
        header->waitingCount = header->waitingCallers->Count();
    }
    element->callState = kNotCalling;
    GoOn(element);
    return true;
}

}  // namespace

// isMarked: the call is that of an element that has been marked by an abort. The element loses the mark when it has
// come to its end; then it may run for another caller, whose calls go on.
static DSHeader* StartAbort(QE* element, DSHeader* header, bool isMarked) {
    const ThMutexScope lock(header->entryMutex);
    if (isMarked && !element->rAction) return nullptr;
    const bool isOwnRun = header->viKind == kAbortsItself && header->topQE.callState == kEntryRunning;
    const bool isOwnElement = element == &header->topQE || element == &header->auxQE;
    if (element && !isOwnRun && element != header->caller) {
        if (isOwnElement && element->callState) {
            element->rAction = 1;
            List().Add(header);
            CallClumpCleanupProcs(header);
            ThMutexAcquire(header->queueMutex);
            return header;
        }
        EndWait(header, element);
        if (header->caller != &header->auxQE) return nullptr;
        element = &header->auxQE;
    }
    if (header->entryQE.rAction) {  // the program is being aborted already
        // An abort of the run by hand becomes that of the call.
        if (element && std::exchange(header->abortedFromOutside, uint8_t{0})) header->callCount++;
        return nullptr;
    }
    BeginAbort(header, element);
    // Wakes the program's clumps that wait for something.
    CallClumpCleanupProcs(header);
    ThMutexAcquire(header->queueMutex);
    return header;
}

DSHeader* RemQEVIEntry(QE* element, VIEntry* entry) {
    auto* const header =
        reinterpret_cast<DSHeader*>(reinterpret_cast<uint8_t*>(entry) - offsetof(DSHeader, entryMutex));
    return StartAbort(element, header, false);
}

bool ProcessResetList() {
    ResetList& list = List();
    const std::lock_guard lock(list.mutex);
    std::erase_if(list.headers, [](DSHeader* header) {
        bool isMarked = false;
        ForEachElement(header, [&isMarked](QE& element) {
            if (!element.rAction) return;  // it may wait for the panel of the next caller's call already
            for (uint8_t state : {kWaitsForCloneRun, kWaits3, kWaits4})
                if (element.callState.compare_exchange_strong(state, kNotCalling)) EnQRunQ(&element);
            Debuggee::LetGoOn(&element);
            isMarked = true;
        });
        return !isMarked;
    });
    list.isPending = !list.headers.empty();
    return list.headers.empty();
}

bool IsResetPending() {
    return List().isPending;
}

namespace {

// A program that this thread is aborting. While the thread waits for others it serves windows and connections, which
// may close the program.
class Aborted {
public:
    explicit Aborted(DSHeader* program) : m_program(program), m_outer(std::exchange(s_innermost, this)) {}
    ~Aborted() { s_innermost = m_outer; }
    Aborted(const Aborted&) = delete;
    Aborted& operator=(const Aborted&) = delete;

    bool Lives() const { return m_program; }
    static void Forget(const DSHeader* program) {
        for (Aborted* one = s_innermost; one; one = one->m_outer)
            if (one->m_program == program) one->m_program = nullptr;
    }

private:
    static thread_local Aborted* s_innermost;
    const DSHeader* m_program;
    Aborted* const m_outer;
};
thread_local Aborted* Aborted::s_innermost;

}  // namespace

void ResetDSRemove(const DSHeader* header) {
    Aborted::Forget(header);
    ResetList& list = List();
    const std::lock_guard lock(list.mutex);
    if (std::erase(list.headers, header)) DbgMsg(kDPrintf) << "ResetDSRemove: removing dsh " << DbgFmtPtr(header);
}

int32_t ClearResetMarks(DSHeader* header) {
    const ThMutexScope lock(header->entryMutex);
    for (uint32_t i = 0; i < header->nClumps; i++) QEFromIdx(header, kFirstClumpQE + i)->rAction = 0;
    return static_cast<int32_t>(header->nClumps);
}

namespace {

// Programs that an abort has marked, and whose calls are still to be aborted. There are thousands when VIs call each
// other without end: too many for the stack.
using AbortedPrograms = std::vector<DSHeader*>;

void AbortCall(QE* element, DSHeader* callee, AbortedPrograms* open, bool isMarked = false) {
    // This is asked first, since the call may end at once.
    const bool isItsCall = callee->caller == element && (!isMarked || element->rAction);
    DSHeader* const aborted = StartAbort(element, callee, isMarked);
    if (aborted) ThMutexRelease(aborted->queueMutex);
    // The VI isn't run by hand any more. The abort of such a run may have become that of the call.
    VIExecutionInterface& execution = callee->vi->Execution();
    if (element && (aborted || isItsCall) &&
        (execution.GetExecState() & ~uint32_t{kVIDataSpaceRuns}) == kVIRunsTopLevel)
        execution.SetExecState(kVIReservedRunning);
    if (aborted) open->push_back(aborted);
}

// True when the clone runs for another program. Then no element of this one is about to enter it: only clones without
// a caller are entered.
bool RunsForAnother(const DSHeader& clone, const DSHeader* program) {
    const QE* const caller = clone.caller;
    if (!caller || caller == &clone.auxQE || caller == &program->entryQE) return false;
    const auto place = reinterpret_cast<uintptr_t>(caller), first = reinterpret_cast<uintptr_t>(program->clumpQEs);
    return place - first >= program->nClumps * kClumpSize;
}

// Aborts the calls of the program's elements, also those that still wait for their callee.
void AbortCallsOf(DSHeader* program, AbortedPrograms* open) {
    const auto abort = [program, open](DSHeader* callee) {
        for (uint32_t i = kEntryQE; i < kFirstClumpQE + program->nClumps; i++)
            AbortCall(QEFromIdx(program, i), callee, open, true);
    };
    const auto abortIn = [&](const DataSpace* space) {
        if (!space) return;
        DSHeader* const callee = space->Header();
        if (ClonePool* const pool = callee->clonePool) {
            for (uint32_t i = kEntryQE; i < kFirstClumpQE + program->nClumps; i++) pool->EndWait(QEFromIdx(program, i));
            for (DataSpace* const clone : pool->Clones())  // thousands, when programs call themselves
                if (!RunsForAnother(*clone->Header(), program)) abort(clone->Header());
        }
        abort(callee);
    };
    if (program->calleeOfProxy) AbortCall(&program->topQE, program->proxyCaller->Callee(), open, true);
    for (const SubVICall& call : SubVICallsOf(program)) abortIn(call.dataSpace);
    // The code doesn't say which method runs for a value, nor what a reference leads to.
    for (VirtualInstrument* const callee : program->vi->Settings().callees.All())
        if (FunctionFirstDynamicInput(callee->Settings().interfaceType) != 0xFFFF)
            abortIn(callee->Execution().DataBlock());
    for (const DataSpace* const callee : ListCalledByReference()) abortIn(callee);
    // Elements of the program may wait for VIs that are called for their events, and for these probes.
    for (DSHeader* const proxy : ProxyCaller::MarkCallsFor(program)) AbortCall(&proxy->topQE, proxy, open, true);
    for (DSHeader* const probe : ListProbesAtWork(program)) AbortCall(&probe->topQE, probe, open);
}

void AbortWithCalls(QE* element, DSHeader* program) {
    AbortedPrograms open;
    AbortCall(element, program, &open);
    while (!open.empty()) {
        DSHeader* const next = open.back();
        open.pop_back();
        AbortCallsOf(next, &open);
    }
}

}  // namespace

void AbortRun(DSHeader* program) {
    const Aborted self(program);
    BeginExecReset();
    // Aborts a run by hand.
    if (self.Lives() && program->vi->GetExecState() == kVIIsSuspended) AbortWithCalls(nullptr, program);
    for (const auto element : {&DSHeader::topQE, &DSHeader::auxQE})
        if (self.Lives() && (program->*element).callState) AbortWithCalls(&(program->*element), program);
    ProcessResetList();
    EndExecReset();
}
