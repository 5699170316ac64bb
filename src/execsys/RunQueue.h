// Queues of elements that are ready to run, by priority, and the threads that wait for them. No work is ever left while
// a thread waits: a thread goes idle under the queue's mutex, when there is neither an element nor a fired handler, and
// code that brings either takes an idle thread under the same mutex and wakes it. Waking takes longer than most
// elements run: no thread is woken for an element when as many threads are on their way as there are elements.
#pragma once
#include <memory>

#include "execsys/QueueElement.h"
#include "mgcore/BriefWatch.h"
#include "mgcore/ThMutex.h"

// A queue without a lock: its user holds the mutex of the RunQ, or of the data space whose callers wait in it.
class ExecQ {
public:
    static constexpr uint32_t kLevels = 5;

    void EnQUnprotected(QE* element);
    // Takes the first element of the highest priority. With a mask, only if its call state has one of these bits.
    QE* DeqUnprotected(uint8_t mask = 0);
    QE* DeqMatchingUnprotected(uint32_t key);  // takes only elements of data spaces with the key; 0: of any
    bool RemQUnprotected(QE* element);         // false when the element is not here
    // Called after an element gave control back with work left. Queues it and answers the element that runs next; or
    // answers null or the same element, which goes on. Elements of equal priority take turns.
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
    QE* Unlink(uint32_t level, QE* previous);  // previous: the element before the one to take; null for the head

    uint32_t m_count = 0;
    List m_lists[kLevels];
};

struct alignas(64) RunQ {
    static constexpr uint32_t kTag = 0x51455250;  // "PREQ"

    uint32_t tag = kTag;
    uint32_t index = 0;  // the index in the table of execution systems
    ExecQ queue;
    std::atomic<uint32_t> queued{0};  // the number of elements, for threads that only look
    std::atomic<void (*)()> wakeHook{nullptr};
    ThMutex mutex = nullptr;  // guards the queue, the idle contexts and the synchronous targets
    int32_t waiting = 0;      // the number of idle contexts
    uint32_t coming = 0;      // the number of contexts that were woken and have yet to look
    // Idle contexts that look for work for a moment before they sleep: it often comes at once.
    std::atomic<EContext*> watching[2] = {};
    BriefWatch watch;
    std::atomic<int32_t> synchronousRuns{0};
    std::atomic<bool> mayJoin{false};  // more threads may join the host's call that this queue serves
    // The contexts never move: there is room for as many as there may be.
    int32_t capacity = 0;
    std::atomic<int32_t> nContexts{0};
    std::unique_ptr<std::atomic<EContext*>[]> contexts;

    EContext* Context(int32_t i) const { return contexts[static_cast<size_t>(i)].load(std::memory_order_acquire); }
    int32_t Contexts() const { return nContexts.load(std::memory_order_acquire); }
};

int32_t EnQOnRunQ(RunQ* queue, QE* element);
void WakeIdleContext(RunQ* queue, const EContext* excluded);  // wakes one thread, if any is idle
// Wakes threads whose synchronous run has ended on another thread.
void WakeEndedRuns(RunQ* queue);
QE* DeqExecQ(RunQ* queue, bool wait, EContext* context);
QE* SwapCurrentElement(RunQ* queue, QE* current, EContext* context);

void SetCheckQElements(bool on);  // switches the diagnostic checks of queued elements
bool ChecksQElements();
