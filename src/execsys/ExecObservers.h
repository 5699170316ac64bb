// Tells observers what running programs do. Mostly there is no observer: then each place that would tell costs a look
// at a word that hardly ever changes.
//
// A thread remembers the element that its observers believe to run there. The program of that element stays in memory
// until the observers have heard that it stopped, although it may have ended on another thread meanwhile.
#pragma once
#include "execsys/DSHeader.h"
#include "execsys/EContext.h"

struct ErrorCluster;

enum ObservedBits : uint32_t {  // bits of EContext::observed; each observer changes its own
    kObservedForProfile = 1,
    kObservedForTrace = 2,
    kObservedByEnvoy = 8,
    // Set by the runner. A run that began without observers keeps no program in memory, and so may remember none:
    // observers don't hear of its calls.
    kObservedRun = 0x80000000,
};
enum SyncronizeExtent : uint32_t { kSyncronizeAll = 0, kSyncronizeProfiler = 1 };

// Is told what running programs do, on their threads, by several at a time. An observer lives as long as the engine.
class ExecutionObserver {
public:
    // The observer sets its bits, before an element starts.
    virtual void SyncronizeState(SyncronizeExtent, EContext*) {}
    virtual void OnQueueElementStart(EContext*, QE*) {}
    virtual void OnQueueElementContinue(EContext*, QE*) {}  // the element goes on after a step
    virtual void OnQueueElementStop(EContext*, QE*) {}
    virtual void OnQueueElementRunEnd(EContext* context, QE* element) { OnQueueElementStop(context, element); }
    virtual void OnQueueElementRequeue(QE*) {}  // the element has work left, but others are to run first
    virtual void OnClumpScheduled(QE* /*clump*/, QE* /*by*/, uint32_t /*inputsLeft*/) {}
    // A thread that waits in the kernel counts as one that runs nothing.
    virtual void OnBlockingCallBegin(EContext* context, QE* element) { OnQueueElementStop(context, element); }
    virtual void OnBlockingCallEnd(EContext* context, QE* element) { OnQueueElementStart(context, element); }

    virtual void OnVIRunBegin(QE*, DSHeader*) {}  // only runs without a caller, as OnVIRunEnd
    virtual void OnVIRunEnd(QE*, DSHeader*) {}
    // node: the number of the calling node in its diagram, 0 for none.
    virtual void OnSubVICall(EContext*, QE* /*caller*/, QE* /*callee*/, uint32_t /*node*/) {}
    virtual void OnVIExit(EContext*, DSHeader* /*callee*/, uint32_t /*node*/) {}  // the callee still has its caller
    // starts: the element with which this thread goes on: the caller, or the callee for its next caller; null for none.
    virtual void OnSubVIReturn(EContext*, QE* /*callee*/, uint32_t /*node*/, QE* /*starts*/) {}

    virtual void OnDataSpaceInit(DSHeader*) {}
    virtual void OnDataSpaceDispose(DSHeader*) {}
    // kind: 1 or 2 for errors that compiled code reports, 0 for others; 2: no node takes the error.
    virtual void OnErrorIO(uint32_t /*kind*/, DSHeader*, const ErrorCluster*, uint32_t /*node*/) {}

protected:
    ~ExecutionObserver() = default;
};

class ExecObserverDispatcher {
public:
    static ExecObserverDispatcher& Instance();
    MgErr Initialize();  // kErrBadArg: it is initialised already
    void Uninitialize();
    // kErrBadArg: the observer is null or not registered; kErrNoMemory: there are four already; kErrGeneric: not
    // initialised. An observer that is added twice is told everything twice.
    MgErr AddObserver(ExecutionObserver* observer);
    MgErr RemoveObserver(ExecutionObserver* observer);
    static uint32_t Count() { return s_count.load(std::memory_order_relaxed); }

    template <auto kEvent, class... Arguments>
    [[gnu::noinline]] static void Tell(Arguments... arguments) {
        for (const std::atomic<ExecutionObserver*>& entry : s_observers)
            if (ExecutionObserver* const observer = entry.load(std::memory_order_acquire))
                (observer->*kEvent)(arguments...);
    }

private:
    ExecObserverDispatcher() = default;
    static std::atomic<uint32_t> s_count;
    static std::atomic<ExecutionObserver*> s_observers[4];
    std::atomic<bool> m_isInitialised{false};
};

inline bool HasExecObservers() {
    return __builtin_expect(ExecObserverDispatcher::Count() != 0, 0);
}
// Example: TellObservers<&ExecutionObserver::OnVIRunEnd>(element, program);
template <auto kEvent, class... Arguments>
inline void TellObservers(Arguments... arguments) {
    if (HasExecObservers()) ExecObserverDispatcher::Tell<kEvent>(arguments...);
}

// Lives while a thread runs its current element, and those that take its place.
class ObservedRun {
public:
    explicit ObservedRun(EContext* context) : m_context(context), m_isOn(HasExecObservers()) {
        if (m_isOn)
            Begin();
        else
            context->observed = 0;
    }
    ~ObservedRun() {
        if (m_isOn) End();
    }
    ObservedRun(const ObservedRun&) = delete;
    ObservedRun& operator=(const ObservedRun&) = delete;

private:
    [[gnu::cold]] void Begin();
    [[gnu::cold]] void End();
    EContext* const m_context;
    const bool m_isOn;
    bool m_wasObserved = false;
    QE* m_outerElement = nullptr;  // its thread may run other elements while it waits
    DSHeader* m_outerProgram = nullptr;
};

// Called around the call of a program, whose caller waits. isHere: the callee runs on this thread.
[[gnu::cold]] void ObserveCall(EContext* context, QE* caller, DSHeader* callee, bool isHere);
[[gnu::cold]] void ObserveExit(DSHeader* callee);  // while the program still has its caller, and nobody else gets in
[[gnu::cold]] void ObserveReturn(EContext* context, DSHeader* callee, const QE* caller, QE* starts);
// Called when another element takes the place of the one that runs on a thread.
[[gnu::cold]] void ObserveSwitch(EContext* context, QE* element);
// Called when the element that runs here begins or ends to wait for a call. The call may answer that the element goes
// on waiting on its own (waitsOn): then its run here has ended.
void ObserveWait(bool begins);
template <class Call>
MgErr ObserveWait(MgErr waitsOn, const Call& call) {
    ObserveWait(true);
    const MgErr err = call();
    if (err != waitsOn) ObserveWait(false);
    return err;
}

// The program that the calling thread executes, also while its element has given itself away already; null for none.
DSHeader* GetCurrentDataSpace();
// GetCurrentDataSpace, which stays in memory for now; null in runs that nobody observes.
DSHeader* GetObservedDataSpace();
void WaitUntilUnobserved(const DSHeader* program);  // call it before the program's memory goes
