#include "execsys/ExtraSystems.h"

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <new>
#include <utility>
#include <vector>

#include "execsys/ElementRunner.h"
#include "execsys/ExecSystemPriv.h"
#include "qxrt/Occurrences.h"

namespace {

constexpr int32_t kHostPriority = kThTimeCritical, kOwnPriority = kThVeryHigh;
constexpr int32_t kMostThreads = 4;  // the one that calls, and helpers

std::mutex gMutex;                // guards the lists; queues stay where they are until all are disposed
std::condition_variable gIsFree;  // one of them, or there is room again
int32_t gWaiting;
struct Systems {
    std::atomic<RunQ*> queues[kExtraQueues] = {};
    int32_t made = 0;
    std::vector<RunQ*> free;
};
Systems& All() {
    static Systems systems;
    return systems;
}

// Null when there are too many, unless the caller waits for one.
RunQ* TakeQueue(bool waits) try {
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
    all.free.reserve(static_cast<size_t>(all.made) + 1);  // giving it back needs no memory
    std::unique_ptr<RunQ> queue = NewRunQueue(kExtraQueueTag | static_cast<uint32_t>(kFirstExtraQueue + all.made),
                                              kExtraSystem, kHostPriority, 1, kMostThreads);
    if (!queue) return nullptr;
    EContext* const context = queue->Context(0);
    context->threadGroup = OccAllocThreadGroup();
    OccSetThreadGroupWakeProc(context->threadGroup, GroupWakeProc, queue.get());
    all.queues[all.made++] = queue.get();
    return queue.release();
} catch (const std::bad_alloc&) {
    return nullptr;
}
void GiveBack(RunQ* queue) {
    std::unique_lock hold(gMutex);
    EContext* const first = queue->Context(0);
    first->threadStarted = 0;  // no more helpers
    first->thread = nullptr;
    if (queue->Contexts() > 1) {
        hold.unlock();
        EndContexts(queue);
        for (int32_t i = 1; i < queue->Contexts(); i++) queue->Context(i)->threadStarted = 0;
        hold.lock();
    }
    All().free.push_back(queue);
    if (gWaiting) gIsFree.notify_one();
}

// Its thread has not come back since it was asked to, while others wait.
bool NeedsHelp(const RunQ& queue) {
    if (!queue.queued.load(std::memory_order_relaxed) || !queue.synchronousRuns) return false;
    bool isStuck = true;
    for (int32_t i = 0; i < queue.Contexts(); i++) {
        EContext& context = *queue.Context(i);
        if (i && !context.threadStarted) continue;
        isStuck &= context.executing && context.breakCounter.exchange(0) <= 0;
    }
    return isStuck;
}
void AddHelper(RunQ* queue) {
    EContext* const first = queue->Context(0);
    int32_t place = 1;
    while (place < queue->Contexts() && queue->Context(place)->threadStarted) place++;
    if (place == kMostThreads || AddEContexts(queue, kExtraSystem, kOwnPriority, place + 1)) return;
    EContext* const helper = queue->Context(place);
    helper->threadGroup = first->threadGroup;
    helper->active = 1;
    if (ThThreadCreate(&helper->thread, ExecWorkerMain, helper, "QX_ExtraESysHelper")) return;
    OccSetThreadGroup(ThThreadGetIndex(helper->thread), helper->threadGroup);
    helper->threadStarted = 1;
    while (!helper->threadActive) ThSleep(1);
}

}  // namespace

// A thread that runs programs already, and waits in one of them, has a system for this call alone: what else is in its
// queue might wait, too.
HostThreadScope::HostThreadScope() : m_context(GetCurrentEContext()), m_outer(m_context) {
    if (m_outer && IsUIThreadContext()) return;
    m_queue = TakeQueue(true);
    if (!m_queue) return;
    ThThread thread = ThGetCurrentThreadRec();
    if (!thread) {
        if (ThPseudoThreadCreate(&m_thread)) {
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
    OccSetThreadGroup(ThThreadGetIndex(thread), m_context->threadGroup);
    SetCurrentEContext(m_context);
}

HostThreadScope::~HostThreadScope() {
    if (!m_queue) return;
    const uint32_t index = ThThreadGetIndex(m_context->thread);
    OccSetThreadGroup(index, m_outer ? m_outer->threadGroup : index);
    m_context->threadActive = 0;
    m_context->parent = nullptr;
    SetCurrentEContext(m_outer);
    if (m_thread) ThThreadDestroy(m_thread);
    GiveBack(m_queue);
}

void CheckExtraSystems() {
    const std::lock_guard hold(gMutex);
    const Systems& all = All();
    if (all.free.size() == static_cast<size_t>(all.made)) return;
    for (int32_t i = 0; i < all.made; i++)
        if (RunQ* const queue = all.queues[i]; NeedsHelp(*queue)) AddHelper(queue);
}

void ForEachExtraContext(void (*visit)(EContext& context)) {
    for (std::atomic<RunQ*>& queue : All().queues) {
        RunQ* const made = queue.load(std::memory_order_acquire);
        if (!made) return;  // nor are those behind it
        for (int32_t i = 0; i < made->Contexts(); i++) visit(*made->Context(i));
    }
}
RunQ* ExtraRunQ(int32_t index) {
    const int32_t place = (index & 0xFFFF) - kFirstExtraQueue;
    return place >= 0 && place < kExtraQueues ? All().queues[place].load(std::memory_order_acquire) : nullptr;
}
size_t CountExtraSystems() {
    const std::lock_guard hold(gMutex);
    return static_cast<size_t>(All().made) - All().free.size();
}

int32_t StartNewExtraESystem() {
    RunQ* const queue = TakeQueue(false);
    if (!queue) return -1;
    EContext* const context = queue->Context(0);
    context->priority = kOwnPriority;
    context->active = 1;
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
    const bool isOwn = queue && queue->index == static_cast<uint32_t>(index) && queue->Context(0)->thread;
    if (!isOwn) return kErrBadArg;
    AskContextsToEnd(queue);
    EndContexts(queue);
    GiveBack(queue);
    return kErrNone;
}

bool DisposeExtraSystems(int64_t untilMs) {
    const std::lock_guard hold(gMutex);
    Systems& all = All();
    bool haveEnded = true;
    for (int32_t i = 0; i < all.made; i++) {
        std::unique_ptr<RunQ> queue(all.queues[i].exchange(nullptr));
        OccSetThreadGroupWakeProc(queue->Context(0)->threadGroup, nullptr, nullptr);
        if (EndContexts(queue.get(), untilMs)) {  // its program has not stopped it
            DeleteContexts(queue.get());
        } else {
            queue.release();
            haveEnded = false;
        }
    }
    all.made = 0;
    all.free.clear();
    gIsFree.notify_all();
    return haveEnded;
}
