/*
 * Keeps elements that are ready to run in one list per priority level, and hands them to threads
 * that take them, wait for them or swap the one they run. EnQOnRunQ puts an element in under the
 * queue's mutex, picks an idle thread in the same hold and signals it after the mutex is free;
 * DeqExecQ is the other end, where a thread takes an element or goes idle. The counters waiting
 * and coming follow each change of a context's rest, so they stay right only while such changes go
 * through SetRestLocked under the mutex. The atomic queued repeats the count for those who look
 * without the mutex.
 */
#include "execsys/RunQueue.h"

#include <algorithm>

#include "execsys/DSHeader.h"
#include "execsys/EContext.h"
#include "execsys/ExecSystemPriv.h"
#include "execsys/ExtraSystems.h"
#include "execsys/UIThreadTime.h"
#include "mgcore/DebugStream.h"
#include "qxrt/Occurrences.h"

namespace {
std::atomic<bool> gChecksQElements{false};
}

void SetCheckQElements(bool on) {
    gChecksQElements = on;
}
bool ChecksQElements() {
    return gChecksQElements.load(std::memory_order_relaxed);
}

// Stores atomically: while one thread takes an element off, others may look for it in lists where it isn't.
static void StorePriority(QE* element, uint32_t level) {
    __atomic_store_n(&element->queuedPriority, static_cast<uint8_t>(level), __ATOMIC_RELAXED);
}

// Adds at the tail, so that elements of one level leave in the order in which they came. The level
// must be below kLevels: the callers cap it, and nothing is checked here.
void ExecQ::Append(QE* element, uint32_t level) {
    element->next = nullptr;
    StorePriority(element, level);
    List& list = m_lists[level];
    (list.tail ? list.tail->next : list.head) = element;
    list.tail = element;
    m_count++;
}

QE* ExecQ::Unlink(uint32_t level, QE* previous) {
    List& list = m_lists[level];
    // The link is either the next pointer of the previous element or the head of the list, so one
    // assignment takes the element out in both cases. The list must not be empty, and previous
    // must really stand before the element.
    QE*& link = previous ? previous->next : list.head;
    QE* const element = link;
    link = element->next;
    // When the only element goes, previous is null and so the tail becomes null too, which Append
    // takes as the sign of an empty list.
    if (list.tail == element) list.tail = previous;
    element->next = nullptr;
    StorePriority(element, 0);
    m_count--;
    return element;
}

void ExecQ::EnQUnprotected(QE* element) {
    // An element that last ran on a thread of higher priority keeps that priority.
    const uint32_t ofThread = element->context ? element->context->priority : 0;
    // The higher of both priorities counts, capped at the top level: owner 1 and thread 3 give
    // level 3, owner 7 gives level 4.
    Append(element, std::min(std::max<uint32_t>(element->owner->priority, ofThread), kLevels - 1));
}

QE* ExecQ::DeqUnprotected(uint8_t mask) {
    for (uint32_t level = kLevels; m_count && level-- > 0;) {
        const QE* head = m_lists[level].head;
        if (!head) continue;
        // The mask is tried only on the first element of the highest level that has one. If that
        // doesn't match, the answer is null, though elements behind it or on lower levels might.
        return mask && !(head->callState & mask) ? nullptr : Unlink(level, nullptr);
    }
    return nullptr;
}

QE* ExecQ::DeqMatchingUnprotected(uint32_t key) {
    if (!key) return DeqUnprotected();
    for (uint32_t level = kLevels; level-- > 0;) {
        QE* previous = nullptr;
        // Goes from the highest level down and from head to tail, so the oldest match of the
        // highest priority wins. Elements with other keys keep their places.
        for (QE* element = m_lists[level].head; element; previous = element, element = element->next)
            if (element->owner->searchKey == key) return Unlink(level, previous);
    }
    return nullptr;
}

bool ExecQ::RemQUnprotected(QE* element) {
    if (!element || (ChecksQElements() && !IsValidQE(element))) {
        DbgMsg(kDWarn) << "NULL or bad QE in RemQUnprotected! qe:" << DbgFmtPtr(element);
        return false;
    }
    // The stored priority only tells which list to walk. An element that was taken off carries 0,
    // as one queued on level 0 does, so only finding it in the list proves that it is here.
    const uint32_t priority = __atomic_load_n(&element->queuedPriority, __ATOMIC_RELAXED);
    if (priority > kLevels) {
        DbgMsg(kDWarn) << "bad QE priority in RemQUnprotected!";
        return false;
    }
    const uint32_t level = std::min(priority, kLevels - 1);
    QE* previous = nullptr;
    for (QE* one = m_lists[level].head; one; previous = one, one = one->next) {
        if (one != element) continue;
        Unlink(level, previous);
        return true;
    }
    return false;
}

QE* ExecQ::SwapForHigherUnprotected(QE* current, uint32_t key) {
    // An element that yields competes as if it had the lowest priority, for this one swap: the
    // mark is cleared at once.
    const uint32_t own = current->yields ? 0 : std::min<uint32_t>(current->owner->priority, kLevels - 1);
    current->yields = 0;
    if (!m_count) return nullptr;
    if (key) {
        QE* const candidate = DeqMatchingUnprotected(key);
        if (!candidate) return current;
        // At equal priority the candidate wins and the current element is queued. Only a current
        // element of strictly higher priority goes on, and the candidate goes back to the queue.
        QE* const loser = own > candidate->owner->priority ? candidate : current;
        EnQUnprotected(loser);
        return loser == current ? candidate : current;
    }
    // Looks at the levels from the highest down to that of the current element, its own included,
    // which lets equals take turns. With priority 2 these are 4, 3 and 2; an element that yields
    // may also lose to levels 1 and 0, and is then queued at the end of level 0.
    for (uint32_t level = kLevels; level-- > own;) {
        if (!m_lists[level].head) continue;
        QE* const next = Unlink(level, nullptr);
        Append(current, own);
        return next;
    }
    return nullptr;
}

static void SetRestLocked(RunQ* queue, EContext* context, EContext::Rest rest) {
    const EContext::Rest old = context->rest.load(std::memory_order_relaxed);
    // Each comparison counts as 0 or 1, so a counter moves only when the state is entered or left.
    // From idle to coming, waiting falls by one and coming rises by one; setting the same state
    // again changes neither.
    queue->waiting += (rest == EContext::kIdle) - (old == EContext::kIdle);
    queue->coming += (rest == EContext::kComes) - (old == EContext::kComes);
    context->rest.store(rest, std::memory_order_relaxed);
}
void SetRest(RunQ* queue, EContext* context, EContext::Rest rest) {
    const ThMutexScope lock(queue->mutex);
    SetRestLocked(queue, context, rest);
}

namespace {

// Takes an idle thread to wake it. The thread isn't idle any more, so that the next caller gets another.
EContext* TakeIdleLocked(RunQ* queue, const EContext* excluded) {
    const auto take = [&](EContext* context) {
        const bool isIdle = context && context != excluded && context->rest == EContext::kIdle;
        if (isIdle) SetRestLocked(queue, context, EContext::kComes);
        return isIdle;
    };
    if (!queue->waiting) return nullptr;
    // Threads that still watch come first, as they notice the change of their state without having
    // to be woken from sleep. A place may hold a thread that was taken already, so the state is
    // checked here as well.
    for (const std::atomic<EContext*>& watching : queue->watching)
        if (EContext* const context = watching; take(context)) return context;
    for (int32_t i = 0, n = queue->Contexts(); i < n; i++)
        if (EContext* const context = queue->Context(i); take(context)) return context;
    return nullptr;
}

// Lets an idle thread look for work for a moment before it sleeps.
void WatchQueue(RunQ* queue, EContext* context) {
    if (!queue->index || !queue->watch.IsWorthIt()) return;
    const auto takes = [=](std::atomic<EContext*>& watching) {
        // The exchange succeeds only on a free place, so two threads can't get the same one. A
        // thread that finds both taken goes straight to sleep.
        EContext* nobody = nullptr;
        return !watching.load(std::memory_order_relaxed) && watching.compare_exchange_strong(nobody, context);
    };
    auto* const place = std::find_if(std::begin(queue->watching), std::end(queue->watching), takes);
    if (place == std::end(queue->watching)) return;
    const auto isWoken = [](const void* one) {
        const auto& its = *static_cast<const EContext*>(one);
        // Read without the mutex, this is only a hint to stop watching. DeqExecQ looks again under
        // the mutex before it decides anything.
        return its.rest.load(std::memory_order_relaxed) != EContext::kIdle || its.SynchronousRunEnded();
    };
    queue->watch.For(isWoken, context);
    *place = nullptr;
}

// Finds a thread for an element when no thread is on its way to take it.
class ThreadForElement {
public:
    explicit ThreadForElement(RunQ* queue) : m_queue(queue) {}
    void TakeLocked() {
        // With two elements and one thread on its way, another is taken; with one and one, none
        // is, since the thread that comes will look at the queue.
        if (m_queue->queue.Count() <= m_queue->coming) return;
        m_idle = TakeIdleLocked(m_queue, nullptr);
        // Only queues with an index from kExtraQueueTag on can ask for a new thread, and only if
        // no idle one was found and the run of their first context hasn't ended.
        m_isMissing = !m_idle && m_queue->index >= kExtraQueueTag && !m_queue->Context(0)->SynchronousRunEnded();
    }
    // To be called after the mutex is free: the woken thread needs it first of all, to look at the
    // queue.
    void Wake() const {
        if (m_idle) ThEventSignal(m_idle->wakeEvent);
        if (m_isMissing) RecruitExtraThread(m_queue);
    }

private:
    RunQ* const m_queue;
    const EContext* m_idle = nullptr;
    bool m_isMissing = false;
};

// Runs the fired handlers. They may take long: this thread doesn't count as one on its way to an element any more.
void ServiceHandlers(RunQ* queue, EContext* context) {
    ThreadForElement thread(queue);
    {
        const ThMutexScope lock(queue->mutex);
        // A thread that was counted as coming may have kept others from being woken. Once it turns
        // to handlers that count is wrong, so an element that relied on it gets another thread.
        if (context->rest == EContext::kComes) {
            SetRestLocked(queue, context, EContext::kBusy);
            thread.TakeLocked();
        }
    }
    thread.Wake();
    OccServiceGroup(context->threadGroup);
}

}  // namespace

int32_t EnQOnRunQ(RunQ* queue, QE* element) {
    ThreadForElement thread(queue);
    {
        const ThMutexScope lock(queue->mutex);
        queue->queue.EnQUnprotected(element);  // the element may run, and end, as soon as the mutex is free
        queue->queued.store(queue->queue.Count(), std::memory_order_relaxed);
        thread.TakeLocked();
    }
    // The hook is read once, so that it can't become null between the test and the call.
    if (void (*const hook)() = queue->wakeHook) hook();
    thread.Wake();
    return 0;
}

void WakeIdleContext(RunQ* queue, const EContext* excluded) {
    const EContext* idle;
    {
        const ThMutexScope lock(queue->mutex);
        idle = TakeIdleLocked(queue, excluded);
    }
    if (idle) ThEventSignal(idle->wakeEvent);
}

void WakeEndedRuns(RunQ* queue) {
    if (!queue->synchronousRuns) return;
    const ThMutexScope lock(queue->mutex);  // a target can't go while it is one
    for (int32_t i = 0, n = queue->Contexts(); i < n; i++)
        if (queue->Context(i)->SynchronousRunEnded()) ThEventSignal(queue->Context(i)->wakeEvent);
}

QE* DeqExecQ(RunQ* queue, bool wait, EContext* context) {
    QE* element = nullptr;
    for (;;) {
        bool isIdle, ends, leavesWork;
        {
            // Looking for work and becoming idle happen in one hold of the mutex. Between two
            // holds an element could come in, find no idle thread to take, and be left while this
            // one falls asleep.
            const ThMutexScope lock(queue->mutex);
            if (context->SynchronousRunEnded()) context->active = 0;
            if (context->active) element = queue->queue.DeqMatchingUnprotected(context->dequeueKey);
            if (element) context->executing = 1;
            ends = element || !wait || !context->active;
            const bool hasHandlers = OccGroupHasWork(context->threadGroup);
            isIdle = !ends && !hasHandlers;
            // A caller that doesn't wait leaves its rest state and both counters alone.
            if (wait) SetRestLocked(queue, context, isIdle ? EContext::kIdle : EContext::kBusy);
            queue->queued.store(queue->queue.Count(), std::memory_order_relaxed);
            // Only a thread that leaves without an element passes the wake on, for instance when
            // its key matches nothing that is queued. It is no longer idle at this point, so
            // waiting counts others.
            leavesWork = ends && !element && queue->waiting && (hasHandlers || queue->queue.Count());
        }
        // The thread may have been woken for the work that it leaves.
        if (leavesWork) WakeIdleContext(queue, context);
        if (ends) return element;
        if (isIdle) WatchQueue(queue, context);
        // The wait follows even if the watch has seen the wake, since whoever takes an idle thread
        // also signals its event.
        if (isIdle) WaitForExecEvent(context->wakeEvent, context->handlesOS != 0);
        if (OccGroupHasWork(context->threadGroup)) ServiceHandlers(queue, context);
    }
}

QE* SwapCurrentElement(RunQ* queue, QE* current, EContext* context) {
    // Most calls of a running element find nothing queued, and this look spares them the mutex. A
    // stale value only delays the swap to a later call.
    if (!queue->queued.load(std::memory_order_relaxed)) return current;
    const ThMutexScope lock(queue->mutex);
    // If another element comes back, the current one is queued already and may run elsewhere once
    // the mutex is free, so the caller must not touch it any more. A swap takes one element and
    // queues one, which leaves the count as it was.
    QE* const next = queue->queue.SwapForHigherUnprotected(current, context->dequeueKey);
    queue->queued.store(queue->queue.Count(), std::memory_order_relaxed);
    return next ? next : current;
}
