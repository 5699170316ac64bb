// Who is told what running programs do. Mostly nobody is: then each place that would tell costs a look at a word that
// hardly ever changes.
//
// A thread remembers the element that its observers believe to run there. That one's program stays in memory until they
// have heard that it stopped, although it may have ended on another thread meanwhile.
#pragma once
#include "execsys/DSHeader.h"
#include "execsys/EContext.h"

struct ErrorCluster;

enum ObservedBits : uint32_t {  // of EContext::observed; each observer changes its own
    kObservedForProfile = 1,
    kObservedForTrace = 2,
    kObservedByEnvoy = 8,
};
enum SyncronizeExtent : uint32_t { kSyncronizeAll = 0, kSyncronizeProfiler = 1 };

// Called on the threads that run the programs, by several at a time. An observer lives as long as the engine.
class ExecutionObserver {
public:
    virtual void SyncronizeState(SyncronizeExtent, EContext*) {}  // to set its bits, before an element starts
    virtual void OnQueueElementStart(EContext*, QE*) {}
    virtual void OnQueueElementContinue(EContext*, QE*) {}  // after a step
    virtual void OnQueueElementStop(EContext*, QE*) {}
    virtual void OnQueueElementRunEnd(EContext* context, QE* element) { OnQueueElementStop(context, element); }
    virtual void OnQueueElementRequeue(QE*) {}  // with work left, others are to run first
    virtual void OnClumpScheduled(QE* /*clump*/, QE* /*by*/, uint32_t /*inputsLeft*/) {}
    // A thread that waits in the kernel runs nothing.
    virtual void OnBlockingCallBegin(EContext* context, QE* element) { OnQueueElementStop(context, element); }
    virtual void OnBlockingCallEnd(EContext* context, QE* element) { OnQueueElementStart(context, element); }

    virtual void OnVIRunBegin(QE*, DSHeader*) {}  // without a caller, as the next
    virtual void OnVIRunEnd(QE*, DSHeader*) {}
    // node: the number of the calling one in its diagram, 0 for none.
    virtual void OnSubVICall(EContext*, QE* /*caller*/, QE* /*callee*/, uint32_t /*node*/) {}
    virtual void OnVIExit(EContext*, DSHeader* /*callee*/, uint32_t /*node*/) {}
    // starts: what this thread goes on with: the caller, or the callee for its next one; null for nothing.
    virtual void OnSubVIReturn(EContext*, QE* /*callee*/, uint32_t /*node*/, QE* /*starts*/) {}

    virtual void OnDataSpaceInit(DSHeader*) {}
    virtual void OnDataSpaceDispose(DSHeader*) {}
    // kind: 1 or 2 as compiled code says, 0 for others; 2: no node takes the error.
    virtual void OnErrorIO(uint32_t /*kind*/, DSHeader*, const ErrorCluster*, uint32_t /*node*/) {}

protected:
    ~ExecutionObserver() = default;
};

class ExecObserverDispatcher {
public:
    static ExecObserverDispatcher& Instance();
    MgErr Initialize();  // 1: it is
    void Uninitialize();
    // 1: null, or it does not observe; 2: there are four; 42: not initialised. One that is added twice hears twice.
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
// TellObservers<&ExecutionObserver::OnVIRunEnd>(element, program);
template <auto kEvent, class... Arguments>
inline void TellObservers(Arguments... arguments) {
    if (HasExecObservers()) ExecObserverDispatcher::Tell<kEvent>(arguments...);
}

// A thread runs its current element, and what takes its place, while this lives.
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
    QE* m_outerElement = nullptr;  // the thread may run elements while one of them waits for it
    DSHeader* m_outerProgram = nullptr;
};

// Around the calls of a program, while it has its caller and that one waits. isHere: the callee runs on this thread.
[[gnu::cold]] void ObserveCall(EContext* context, QE* caller, DSHeader* callee, bool isHere);
[[gnu::cold]] void ObserveReturn(EContext* context, DSHeader* callee, const QE* caller, QE* starts);
// Another element takes the place of the one that runs on a thread.
[[gnu::cold]] void ObserveSwitch(EContext* context, QE* element);
// The element that runs here waits for a call, which may answer that it does so on its own: then the run ends.
void ObserveWait(bool begins);
template <class Call>
MgErr ObserveWait(MgErr waitsOn, const Call& call) {
    ObserveWait(true);
    const MgErr err = call();
    if (err != waitsOn) ObserveWait(false);
    return err;
}

// What the calling thread executes; null when that is no program. Also while its element has given itself away already.
DSHeader* GetCurrentDataSpace();
DSHeader* GetObservedDataSpace();  // the same, and it stays in memory for now; null in runs that nobody observes
void WaitUntilUnobserved(const DSHeader* program);  // it goes
