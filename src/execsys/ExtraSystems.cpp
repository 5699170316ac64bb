/*
 * Keeps a bounded pool of run queues outside the numbered systems, for host threads that call in
 * and for systems started on request. A call takes a queue, lends its own thread to context 0 and
 * may be joined by further threads, which park between calls instead of ending. A queue returns to
 * the free list when its last thread leaves, so the one who took it need not be the one who frees
 * it. One mutex guards the lists, while lookups read the atomic queue places without it. Disposal
 * ends the parked threads first, then each queue.
 */
#include "execsys/ExtraSystems.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <mutex>
#include <new>
#include <utility>
#include <vector>

#include "execsys/ElementRunner.h"
#include "execsys/ExecSystemPriv.h"
#include "mgcore/Settings.h"
#include "qxrt/Occurrences.h"

namespace {

constexpr int32_t kHostPriority = kThTimeCritical, kOwnPriority = kThVeryHigh;

// A thread that waits between two calls, on its own stack.
struct ParkedThread {
    ThThread thread;
    ParkedThread* next;
    EContext* joins = nullptr;  // the call that needs the thread
    std::condition_variable isTaken{};
};

std::mutex gMutex;                // guards the lists; queues stay where they are until all are disposed
std::condition_variable gIsFree;  // a queue is free, or there is room for another
int32_t gWaiting;
struct Systems {
    std::atomic<RunQ*> queues[kExtraQueues] = {};
    int32_t made = 0;
    std::vector<RunQ*> free;  // queues that no thread uses any more
    ParkedThread* parked = nullptr;
    bool end = false;
};
Systems& All() {
    static Systems systems;
    return systems;
}

// Takes a free queue. Null when there are too many, unless the caller waits for one.
RunQ* TakeQueue(bool waits) try {
    // The wait also ends when disposal sets the count of queues to zero; the OwnRunQ test below
    // then turns the caller away if the systems are gone.
    std::unique_lock hold(gMutex);
    Systems& all = All();
    if (waits && all.free.empty() && all.made == kExtraQueues) {
        gWaiting++;
        gIsFree.wait(hold, [&all] { return !all.free.empty() || all.made < kExtraQueues; });
        gWaiting--;
    }
    if (!all.free.empty()) {
        RunQ* const queue = all.free.back();
        all.free.pop_back();
        return queue;
    }
    if (!OwnRunQ(0) || all.made == kExtraQueues) return nullptr;
    // Done before the queue is made, so running out of memory here leaves nothing to undo.
    all.free.reserve(static_cast<size_t>(all.made) + 1);  // giving it back needs no memory
    // With UsualThreads() at 0 the capacity is 1, and no thread can ever join the caller's.
    std::unique_ptr<RunQ> queue = NewRunQueue(kExtraQueueTag | static_cast<uint32_t>(kFirstExtraQueue + all.made),
                                              kExtraSystem, kHostPriority, 1, std::max(UsualThreads(), 1));
    if (!queue) return nullptr;
    EContext* const context = queue->Context(0);
    context->threadGroup = OccAllocThreadGroup();
    OccSetThreadGroupWakeProc(context->threadGroup, GroupWakeProc, queue.get());
    all.queues[all.made++] = queue.get();
    return queue.release();
} catch (const std::bad_alloc&) {
    return nullptr;
}
// Takes a thread off its queue. The last thread that leaves gives the queue back.
void LeaveLocked(EContext* context) {
    context->thread = nullptr;
    context->threadStarted = 0;
    // If context 0 leaves while context 1 still runs, the queue stays out of the free list until
    // context 1 leaves, too.
    for (int32_t i = 0; i < context->queue->Contexts(); i++)
        if (context->queue->Context(i)->threadStarted) return;
    All().free.push_back(context->queue);
    if (gWaiting) gIsFree.notify_one();
}
void GiveBack(RunQ* queue) {
    const std::lock_guard hold(gMutex);
    // All under one lock: no thread can be recruited after this, and nobody can take the queue
    // before its remaining threads are asked to end.
    queue->mayJoin = false;
    LeaveLocked(queue->Context(0));
    AskContextsToEnd(queue);
}

// Leaves a call, and waits for the next one that needs a thread. Null when the systems end.
EContext* ParkInCache(EContext* context) {
    std::unique_lock hold(gMutex);
    Systems& all = All();
    if (all.end) return nullptr;
    // Copies the thread first, because LeaveLocked clears it in the context. The entry lives on
    // this stack, so whoever wakes the thread must unlink it beforehand.
    ParkedThread self{context->thread, all.parked};
    all.parked = &self;
    LeaveLocked(context);
    self.isTaken.wait(hold, [&] { return self.joins || all.end; });
    return self.joins;
}
ParkedThread* TakeFromCache() {
    ParkedThread* const parked = All().parked;
    if (parked) All().parked = parked->next;
    return parked;
}
// Call it with gMutex held: the entry vanishes once its thread gets the lock and returns from the
// wait.
void ReinitFromCache(ParkedThread* parked, EContext* context) {
    context->thread = parked->thread;
    parked->joins = context;
    parked->isTaken.notify_one();
}
// Passing through the mutex holds a new thread back until RecruitExtraThread has filled in its
// context, including threadStarted, which LeaveLocked relies on.
void* JoinCalls(void* argument) {
    { const std::lock_guard isReady(gMutex); }
    for (auto* context = static_cast<EContext*>(argument); context; context = ParkInCache(context))
        ExecWorkerMain(context);
    return nullptr;
}

}  // namespace

// A thread that runs programs already, and waits in one of them, gets a system for this call alone: other elements in
// its queue might wait, too.
HostThreadScope::HostThreadScope() : m_context(GetCurrentEContext()), m_outer(m_context) {
    ResetFloatControls();  // the host may have chosen to end when it divides by zero
    // Without a queue the scope keeps the outer context, and the destructor has nothing to undo.
    if (m_outer && IsUIThreadContext()) return;
    m_queue = TakeQueue(true);
    if (!m_queue) return;
    ThThread thread = ThGetCurrentThreadRec();
    if (!thread) {
        if (ThPseudoThreadCreate(&m_thread)) {
            // Clearing m_queue keeps the destructor from giving the queue back a second time.
            GiveBack(std::exchange(m_queue, nullptr));
            return;
        }
        thread = m_thread;
    }
    m_context = m_queue->Context(0);
    m_context->thread = thread;
    m_context->parent = m_outer;
    m_context->priority = ThThreadGetPriority(thread);
    m_context->threadStarted = 1;
    m_queue->mayJoin = m_queue->capacity > 1 && GetSetting("EnableExcursionFreeExecSystems");
    OccSetThreadGroup(ThThreadGetIndex(thread), m_context->threadGroup);
    SetCurrentEContext(m_context);
}

HostThreadScope::~HostThreadScope() {
    if (!m_queue) return;
    // Read it now: the thread record may be destroyed below, and GiveBack clears the context's
    // thread.
    const uint32_t index = ThThreadGetIndex(m_context->thread);
    // A thread without an outer context goes back to the group that has its own index as number.
    OccSetThreadGroup(index, m_outer ? m_outer->threadGroup : index);
    m_context->threadActive = 0;
    m_context->parent = nullptr;
    SetCurrentEContext(m_outer);
    if (m_thread) ThThreadDestroy(m_thread);
    // Must come last, since another caller may take the queue at once.
    GiveBack(m_queue);
}

void RecruitExtraThread(RunQ* queue) {
    // A cheap test without the lock; the one under the lock decides.
    if (!queue->mayJoin) return;
    const std::lock_guard hold(gMutex);
    if (!queue->mayJoin || All().end) return;  // the call has ended meanwhile
    const EContext* const first = queue->Context(0);
    // Looks for the first place without a thread, as context 0 belongs to the caller. If 1 is
    // taken and 2 has been left, place is 2 and three contexts are requested, which exist already;
    // with only context 0, a second one is added.
    int32_t place = 1;
    while (place < queue->Contexts() && queue->Context(place)->threadStarted) place++;
    if (AddEContexts(queue, kExtraSystem, first->priority, place + 1)) return;
    EContext* const context = queue->Context(place);
    if (context->priority != first->priority) context->priority = first->priority;  // other threads may read it
    context->threadGroup = first->threadGroup;
    context->active = context->threadActive = 1;
    SetRest(queue, context, EContext::kComes);
    if (ParkedThread* const parked = TakeFromCache()) {
        ReinitFromCache(parked, context);
    } else if (ThThreadCreate(&context->thread, JoinCalls, context, "QX_ExtraESysJoins")) {
        // Takes back the marks of a thread that never came. mayJoin stays set, so a later call can
        // try again.
        context->threadActive = 0;
        SetRest(queue, context, EContext::kBusy);
        return;
    }
    OccSetThreadGroup(ThThreadGetIndex(context->thread), context->threadGroup);
    context->threadStarted = 1;
    // With a capacity of 4, filling place 3 gives 4 < 4, and recruiting stops.
    queue->mayJoin = place + 1 < queue->capacity;
}
size_t CountParkedThreads() {
    const std::lock_guard hold(gMutex);
    size_t count = 0;
    for (const ParkedThread* one = All().parked; one; one = one->next) count++;
    return count;
}

void CheckExtraSystems() {
    const std::lock_guard hold(gMutex);
    const Systems& all = All();
    // Every queue is free, so no context needs a look.
    if (all.free.size() == static_cast<size_t>(all.made)) return;
    for (int32_t i = 0; i < all.made; i++) {
        const RunQ& queue = *all.queues[i];
        if (!queue.queued.load(std::memory_order_relaxed) || !queue.synchronousRuns) continue;
        for (int32_t k = 0; k < queue.Contexts(); k++) queue.Context(k)->breakCounter = 0;
    }
}

void ForEachExtraContext(void (*visit)(EContext& context)) {
    for (std::atomic<RunQ*>& queue : All().queues) {
        // Pairs with the store in TakeQueue, which comes after the queue is set up, so a reader
        // without the lock sees it complete. Contexts of free queues are visited as well.
        RunQ* const made = queue.load(std::memory_order_acquire);
        if (!made) return;  // the places behind it are empty, too
        for (int32_t i = 0; i < made->Contexts(); i++) visit(*made->Context(i));
    }
}
RunQ* ExtraRunQ(int32_t index) {
    // Only the low 16 bits count here: kFirstExtraQueue + 2 gives place 2, whatever the upper bits
    // are.
    const int32_t place = (index & 0xFFFF) - kFirstExtraQueue;
    return place >= 0 && place < kExtraQueues ? All().queues[place].load(std::memory_order_acquire) : nullptr;
}
size_t CountExtraSystems() {
    const std::lock_guard hold(gMutex);
    const Systems& all = All();
    // Goes by context 0 alone: a queue whose caller has left while joined threads still finish is
    // neither counted nor free.
    return static_cast<size_t>(std::count_if(all.queues, all.queues + all.made,
                                             [](const RunQ* queue) { return queue->Context(0)->threadStarted != 0; }));
}

int32_t StartNewExtraESystem() {
    RunQ* const queue = TakeQueue(false);
    if (!queue) return -1;
    EContext* const context = queue->Context(0);
    context->priority = kOwnPriority;
    context->active = 1;
    // This thread runs ExecWorkerMain directly, not JoinCalls, so it ends instead of parking.
    if (ThThreadCreate(&context->thread, ExecWorkerMain, context, "QX_ExtraESys")) {
        GiveBack(queue);
        return -1;
    }
    OccSetThreadGroup(ThThreadGetIndex(context->thread), context->threadGroup);
    context->threadStarted = 1;
    while (!context->threadActive) ThSleep(1);
    return static_cast<int32_t>(queue->index);
}

MgErr StopExtraESystem(int32_t index) {
    RunQ* const queue = ExtraRunQ(index);
    // ExtraRunQ ignores the upper bits, so the whole index is compared; a free queue has no thread
    // in context 0.
    const bool isOwn = queue && queue->index == static_cast<uint32_t>(index) && queue->Context(0)->thread;
    if (!isOwn) return kErrBadArg;
    AskContextsToEnd(queue);
    // Waits without a time limit, so that the queue becomes free only after its thread has ended.
    EndContexts(queue);
    GiveBack(queue);
    return kErrNone;
}

static void EndParkedThreads() {
    std::unique_lock hold(gMutex);
    All().end = true;  // threads in calls end by themselves
    while (ParkedThread* const parked = TakeFromCache()) {
        // Copied before unlocking, as the entry is gone once its thread wakes. That thread needs
        // gMutex to leave its wait, so the lock can't be held while it is destroyed.
        ThThread thread = parked->thread;
        parked->isTaken.notify_one();
        hold.unlock();
        ThThreadDestroy(thread);
        hold.lock();
    }
}
bool DisposeExtraSystems(int64_t untilMs) {
    EndParkedThreads();
    Systems& all = All();
    bool haveEnded = true;
    for (int32_t i = 0; i < all.made; i++) {
        // Emptying the place hides the queue from lookups before its contexts go.
        std::unique_ptr<RunQ> queue(all.queues[i].exchange(nullptr));
        OccSetThreadGroupWakeProc(queue->Context(0)->threadGroup, nullptr, nullptr);
        if (EndContexts(queue.get(), untilMs)) {  // false when a program doesn't come back
            DeleteContexts(queue.get());
        } else {
            // Left allocated on purpose, because a hanging thread still uses it.
            queue.release();
            haveEnded = false;
        }
    }
    const std::lock_guard hold(gMutex);
    all.made = 0;
    all.free.clear();
    // While a thread hangs, end stays set: if it comes back, ParkInCache sends it off without
    // touching the lists. Otherwise the pool can be filled anew.
    all.end = !haveEnded;
    gIsFree.notify_all();
    return haveEnded;
}
