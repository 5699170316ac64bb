/*
 * Keeps up to four observers and tells them about calls, returns, switches and waits on the
 * threads that run programs. Each context stores the element and program that its observers
 * believe to run there, and the Observe functions change these together with the messages they
 * send. ObservedRun brackets a run: Begin sets kObservedRun, without which calls and returns are
 * not told, and End restores what was there before. A program that is about to go passes
 * WaitUntilUnobserved first, which waits until no other context names it.
 */
#include "execsys/ExecObservers.h"

#include <mutex>

#include "execsys/ExecSystem.h"
#include "mgcore/DebugStream.h"
#include "qxrt/Threads.h"

alignas(64) std::atomic<uint32_t> ExecObserverDispatcher::s_count{0};
std::atomic<ExecutionObserver*> ExecObserverDispatcher::s_observers[4] = {};

static std::mutex gChanges;  // held while observers are added or removed
// While this is 0, no context holds a program for observers, and WaitUntilUnobserved can return at
// once.
static std::atomic<uint32_t> gObservedRuns{0};

ExecObserverDispatcher& ExecObserverDispatcher::Instance() {
    // Never deleted, so it outlasts the static objects when the process ends.
    static auto& dispatcher = *new ExecObserverDispatcher;
    return dispatcher;
}

MgErr ExecObserverDispatcher::Initialize() {
    return m_isInitialised.exchange(true) ? MgErr{kErrBadArg} : MgErr{kErrNone};
}
void ExecObserverDispatcher::Uninitialize() {
    const std::lock_guard lock(gChanges);
    s_count = 0;
    for (std::atomic<ExecutionObserver*>& entry : s_observers) entry = nullptr;
    m_isInitialised = false;
}

MgErr ExecObserverDispatcher::AddObserver(ExecutionObserver* observer) {
    if (!observer) {
        DbgMsg(kDWarnInternal) << "Adding a Null ExecutionObserver is incorrect.";
        return kErrBadArg;
    }
    const std::lock_guard lock(gChanges);
    if (!m_isInitialised) return kErrGeneric;
    for (std::atomic<ExecutionObserver*>& entry : s_observers) {
        if (entry) continue;
        // The entry is filled before the count rises, since the count is what lets TellObservers
        // look at the entries.
        entry = observer;
        s_count++;
        return kErrNone;
    }
    return kErrNoMemory;
}
MgErr ExecObserverDispatcher::RemoveObserver(ExecutionObserver* observer) {
    if (!observer) {
        DbgMsg(kDWarnInternal) << "Deleting a Null ExecutionObserver is incorrect.";
        return kErrBadArg;
    }
    const std::lock_guard lock(gChanges);
    if (!m_isInitialised) return kErrGeneric;
    for (std::atomic<ExecutionObserver*>& entry : s_observers) {
        // Removes one entry only: an observer that was added twice stays registered once.
        if (entry != observer) continue;
        entry = nullptr;
        s_count--;
        return kErrNone;
    }
    return kErrBadArg;
}

// Naming another program here lets the former one's memory go, so messages about the former
// element must come before.
static void Believe(EContext* context, QE* element) {
    context->observedElement = element;
    context->observedProgram = element ? element->owner : nullptr;
}
static void TellStart(EContext* context, QE* element, SyncronizeExtent extent) {
    Believe(context, element);
    TellObservers<&ExecutionObserver::SyncronizeState>(extent, context);
    TellObservers<&ExecutionObserver::OnQueueElementStart>(context, element);
}
template <auto kEvent>
static void TellOfElement(EContext* context) {
    if (QE* const element = context->observedElement) TellObservers<kEvent>(context, element);
}

void ObservedRun::Begin() {
    gObservedRuns++;
    // For a nested run the bit is set already. End then leaves it for the run outside.
    m_wasObserved = m_context->observed & kObservedRun;
    m_context->observed |= kObservedRun;
    m_outerElement = m_context->observedElement;
    m_outerProgram = m_context->observedProgram;
    TellStart(m_context, m_context->currentElement, kSyncronizeAll);
}
void ObservedRun::End() {
    // Told before the outer element is restored, while the ended one is still held in memory.
    TellOfElement<&ExecutionObserver::OnQueueElementRunEnd>(m_context);
    m_context->observedElement = m_outerElement;
    m_context->observedProgram = m_outerProgram;
    if (!m_wasObserved) m_context->observed &= ~uint32_t{kObservedRun};
    gObservedRuns--;
}

static uint32_t NodeOf(const QE* caller) {
    return caller && caller->callSite ? static_cast<uint32_t>(caller->callSite->number) : 0;
}

void ObserveCall(EContext* context, QE* caller, DSHeader* callee, bool isHere) {
    if (!(context->observed & kObservedRun)) return;
    TellObservers<&ExecutionObserver::OnSubVICall>(context, caller, &callee->entryQE, NodeOf(caller));
    // A callee on another thread is not believed to run here, so this thread is left with no
    // element.
    if (isHere)
        TellStart(context, &callee->entryQE, kSyncronizeProfiler);
    else
        Believe(context, nullptr);
}

void ObserveExit(DSHeader* callee) {
    // The context is taken from the callee's own entry element, and the caller must still be set.
    EContext* const context = callee->entryQE.context;
    const QE* const caller = callee->caller;
    if (!caller || !context || !(context->observed & kObservedRun)) return;
    TellObservers<&ExecutionObserver::OnVIExit>(context, callee, NodeOf(caller));
}

void ObserveReturn(EContext* context, DSHeader* callee, const QE* caller, QE* starts) {
    if (!(context->observed & kObservedRun)) return;
    // The stop is told first, because Believe gives up the element it is about.
    TellOfElement<&ExecutionObserver::OnQueueElementStop>(context);
    Believe(context, starts);
    TellObservers<&ExecutionObserver::OnSubVIReturn>(context, &callee->entryQE, NodeOf(caller), starts);
}

void ObserveSwitch(EContext* context, QE* element) {
    if (!(context->observed & kObservedRun)) return;
    TellOfElement<&ExecutionObserver::OnQueueElementRunEnd>(context);
    TellStart(context, element, kSyncronizeProfiler);
}

void ObserveWait(bool begins) {
    EContext* const context = HasExecObservers() ? GetCurrentEContext() : nullptr;
    if (!context || !context->observedProgram) return;
    if (begins) TellOfElement<&ExecutionObserver::OnBlockingCallBegin>(context);
    // Only the element is forgotten during the wait. observedProgram stays, so the call at the end
    // knows that the run is observed, and the program is held meanwhile.
    context->observedElement = begins ? nullptr : context->currentElement;
    if (!begins) TellOfElement<&ExecutionObserver::OnBlockingCallEnd>(context);
}

DSHeader* GetObservedDataSpace() {
    const EContext* const context = GetCurrentEContext();
    return context && context->executing ? context->observedProgram.load() : nullptr;
}
DSHeader* GetCurrentDataSpace() {
    const EContext* const context = GetCurrentEContext();
    if (!context || !context->executing) return nullptr;
    // Preferred to the current element, which may have been given away or replaced already.
    if (DSHeader* const program = context->observedProgram) return program;
    const QE* const element = context->currentElement;
    return element ? element->owner : nullptr;
}

void WaitUntilUnobserved(const DSHeader* program) {
    if (!gObservedRuns) return;
    static std::mutex oneAtATime;  // for gGoes, a static variable, since visitors take no argument
    static const DSHeader* gGoes;
    const std::lock_guard lock(oneAtATime);
    gGoes = program;
    ForEachContext([](EContext& context) {
        if (context.observedProgram != gGoes) return;
        // Waiting for its own context would never end, so the caller just forgets the program.
        if (&context == GetCurrentEContext()) return Believe(&context, nullptr);
        while (context.observedProgram == gGoes) ThSleep(1);
    });
}
