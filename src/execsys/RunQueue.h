// Queues of elements that are ready to run, by priority, and the threads that wait for them. No work is ever left while
// a thread waits: a thread goes idle under the queue's mutex, when there is neither an element nor a fired handler, and
// who brings either takes an idle thread under the same mutex and wakes it. Waking takes longer than most elements run:
// nobody is woken for an element when there are as many threads on their way as elements.
#pragma once
#include <memory>

#include "execsys/QueueElement.h"
#include "mgcore/BriefWatch.h"
#include "mgcore/ThMutex.h"

// A queue without a lock: its user holds that of the RunQ, or of the data space whose callers wait in it.
class ExecQ {
public:
    static constexpr uint32_t kLevels = 5;

    void EnQUnprotected(QE* element);
    // The first of the highest priority. mask: only when its call state has one of these bits.
    QE* DeqUnprotected(uint8_t mask = 0);
    QE* DeqMatchingUnprotected(uint32_t key);  // only of data spaces with the key; 0 for any
    bool RemQUnprotected(QE* element);         // false when it is not here
    // After an element gave control back with work left: the one to run next, and the other is queued; or null or the
    // same one to go on. Equal priorities take turns.
    QE* SwapForHigherUnprotected(QE* current, uint32_t key);
    uint32_t Count() const { return m_count; }
    template <class Visit>
    void ForEach(Visit visit) const {
        for (uint32_t level = 0; level < kLevels; level++)
            for (const QE* element = m_lists[level].head; element; element = element->next) visit(level, *element);
    }

private:
    struct List {
        QE *head = nullptr, *tail = nullptr;
    };
    void Append(QE* element, uint32_t level);
    QE* Unlink(uint32_t level, QE* previous);  // what follows it, or the head

    uint32_t m_count = 0;
    List m_lists[kLevels];
};

struct alignas(64) RunQ {
    static constexpr uint32_t kTag = 0x51455250;  // "PREQ"

    uint32_t tag = kTag;
    uint32_t index = 0;  // in the table of execution systems
    ExecQ queue;
    std::atomic<uint32_t> queued{0};  // as the queue counts, for those who only look
    std::atomic<void (*)()> wakeHook{nullptr};
    ThMutex mutex = nullptr;  // guards the queue, the idle contexts and the synchronous targets
    int32_t waiting = 0;      // idle contexts
    uint32_t coming = 0;      // those that were woken and have yet to look
    // Idle contexts that look for a moment before they sleep: what they wait for often comes at once.
    std::atomic<EContext*> watching[2] = {};
    BriefWatch watch;
    std::atomic<int32_t> synchronousRuns{0};
    std::atomic<bool> mayJoin{false};  // it serves the call of a host, which still takes threads
    // The contexts never move: there is room for as many as there may be.
    int32_t capacity = 0;
    std::atomic<int32_t> nContexts{0};
    std::unique_ptr<std::atomic<EContext*>[]> contexts;

    EContext* Context(int32_t i) const { return contexts[static_cast<size_t>(i)].load(std::memory_order_acquire); }
    int32_t Contexts() const { return nContexts.load(std::memory_order_acquire); }
};

int32_t EnQOnRunQ(RunQ* queue, QE* element);
void WakeIdleContext(RunQ* queue, const EContext* excluded);  // one thread, if any is idle
// Wakes those whose synchronous run has ended on another thread.
void WakeEndedRuns(RunQ* queue);
QE* DeqExecQ(RunQ* queue, bool wait, EContext* context);
QE* SwapCurrentElement(RunQ* queue, QE* current, EContext* context);

void SetCheckQElements(bool on);  // diagnostic checks of what is queued
bool ChecksQElements();
