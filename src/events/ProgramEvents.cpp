/*
 * Keeps the event queues and the registrations, and brings raised events to programs and
 * callbacks. OccurEvent looks up the registrants, numbers the event and puts it into their queues.
 * A reader takes the front with Look and ends the take with Done or GiveBack; the last handler
 * removes a handled entry. Questions go to one registrant at a time: the answer is posted to the
 * UI thread, where GoOnAsking asks the next or applies it. Where both are needed, the oracle's
 * mutex is locked before that of a queue.
 */
#include <algorithm>

#include "context/Above.h"
#include "context/ContextService.h"
#include "events/Above.h"
#include "events/EventCallbacks.h"
#include "events/ProgramEventsPriv.h"
#include "events/WaitingEvents.h"
#include "execsys/DataSpace.h"
#include "execsys/EContext.h"
#include "mgcore/DebugStream.h"
#include "qxrt/Events.h"
#include "qxrt/Execution.h"
#include "qxrt/Time.h"
#include "tracing/TracingEnvoy.h"
#include "vi/VI.h"
#include "windows/EventQueue.h"
#include "windows/PostWork.h"
#include "windows/TrackingLoop.h"

uint32_t gEventKindCounts[128];

EventOracle& TheEventOracle() {
    static EventOracle& oracle = *new EventOracle;  // programs may still run while the process ends
    return oracle;
}

// Noted when the question is made, since the mouse may be released before the answer arrives.
// LoopOf chooses by it.
FilterEventData::FilterEventData() : m_isWithinTracking(WIsTracking()) {}

// A lock of 0 means none, as for registrants that don't lock the panel.
PanelLock::~PanelLock() {
    if (m_lock) UnlockPanelOfEvent(m_lock);
}

namespace {

// Empties the cell before the element is queued, so a second call with the same cell does nothing.
void Resume(QE** cell) {
    if (QE* const element = cell ? std::exchange(*cell, nullptr) : nullptr) EnQRunQ(element);
}

// True when a is delivered before b.
bool IsOlder(const QueuedEventEntry& a, const QueuedEventEntry& b) {
    // An entry marked as ahead with sequence 9 comes before an ordinary one with 5; among equals
    // the sequence decides.
    if (a.isAhead != b.isAhead) return a.isAhead;
    return MillisecCmp(a.sequence, b.sequence) < 0;
}

// Counts kinds that have a registrant, not the registrants themselves. A change of -1u takes one
// off by unsigned wrap-around.
void CountKind(const EventKind& kind, uint32_t change) {
    __atomic_fetch_add(&EventKindCount(kind.source, kind.type), change, __ATOMIC_RELAXED);
}

// Keeps the counts up while registrations change: raisers look there without the lock, and would miss what is only
// renewed.
class CountedMeanwhile {
public:
    // If a kind's last registrant is removed and added again, its count goes 1, 2, 1, 2, 1 and
    // doesn't touch 0 in between.
    explicit CountedMeanwhile(std::span<const EventRegistration> changes) : m_changes(changes) { Count(1); }
    ~CountedMeanwhile() { Count(-1u); }

private:
    void Count(uint32_t change) const {
        for (const EventRegistration& one : m_changes)
            if (one.on) CountKind(one.kind, change);
    }
    // Refers to the caller's changes, which must live until the destructor has counted them down
    // again.
    const std::span<const EventRegistration> m_changes;
};

// gone: takes the callbacks, which must be released without the lock.
void Unregister(EventOracle& oracle, const EventRegistration& change, std::vector<EventRegistrant>* gone) {
    const EventKind& kind = change.kind;
    auto found = oracle.registrations.find(kind);
    // The reference to the control or the VI was closed meanwhile.
    const bool isLost = kind.source == kSourceInterface && !kind.heap && !(kind.flags & kOfApplication);
    // A lost registration is known by its reference as well, because the queue may have others of
    // the same type.
    const auto isIts = [&](const EventRegistrant& one) {
        return one.queue == change.queue && (!isLost || one.ref == change.ref);
    };
    if (isLost)
        found = std::find_if(oracle.registrations.begin(), oracle.registrations.end(), [&](const auto& one) {
            // The key has lost its panel and can't be looked up, so the entries are searched for
            // one with the same source, type and flags that contains this registrant.
            return one.first.source == kind.source && one.first.type == kind.type && one.first.flags == kind.flags &&
                   std::any_of(one.second.begin(), one.second.end(), isIts);
        });
    if (found == oracle.registrations.end()) return;
    std::erase_if(found->second, [&](EventRegistrant& one) {
        if (!isIts(one)) return false;
        if (one.callback) gone->push_back(std::move(one));
        return true;
    });
    if (!found->second.empty()) return;
    // Must come before erase, which destroys the key that it reads.
    CountKind(found->first, -1u);
    oracle.registrations.erase(found);
}

void Register(EventOracle& oracle, const EventRegistration& change) {
    std::vector<EventRegistrant>& registrants = oracle.registrations[change.kind];
    const auto isThisQueue = [&](const EventRegistrant& one) { return one.queue == change.queue; };
    // One entry for each queue and kind, or the queue would get the same event twice. The first
    // registration stays, with its reference and its lock.
    if (std::find_if(registrants.begin(), registrants.end(), isThisQueue) != registrants.end()) return;
    // For events of the interface the reference is not part of the key and comes from the
    // registration. For others the key itself has it.
    const uint64_t ref = change.kind.source == kSourceInterface ? change.ref : change.kind.ref;
    registrants.push_back({change.queue, ref, change.locksPanel, change.callback});
    if (registrants.size() == 1) CountKind(change.kind, 1);
}

// Events of the application go to those who have registered for the same application. ref: the application of the
// raiser.
bool Receives(const EventRegistrant& registrant, const EventD& event, uint64_t ref) {
    constexpr uint32_t kAppClose = 0x4000001A, kAppCloseQuestion = 0x80000004;
    // An event with a panel, or of another source, was already matched by its key. Equal
    // references need no further comparison either.
    if (event.heap || event.source != kSourceInterface || registrant.ref == ref) return true;
    // Two different refnums can name the same application, so what they refer to is compared. A
    // raiser without a reference reaches the others too.
    const uint64_t its = ContextOfAppRefnum(static_cast<uint32_t>(registrant.ref));
    if (ref && !(event.options & kOfAnyApplication) && !(its && ContextOfAppRefnum(static_cast<uint32_t>(ref)) == its))
        return false;
    const bool closes = event.type == kAppClose || event.type == kAppCloseQuestion;
    // The closing of an application reaches registrants of the main application only with the
    // option or with the raiser's own refnum, which has returned above.
    return !closes || event.options & kAlsoOfMainApplication || (its && QXContext::Find(its) != GetMainContext());
}

// Carries out or refuses what the user wanted, once the last program has answered.
void ApplyAnswer(const EventPtr& event, bool discard) {
    // The action is moved out of the event, so it is carried out or refused at most once. Events
    // without one need nothing.
    const std::unique_ptr<FilterEventData> action = std::move(event->action);
    if (!action) return;
    if (discard)
        action->Refuse(event->Data());
    else
        action->CarryOut(event->Data());
}
// What the user has done while holding the mouse may be carried out before he lets go, everything else only when
// nothing is held.
LoopKind LoopOf(const Event& question) {
    return question.action && question.action->IsWithinTracking() ? LoopKind::kAny : LoopKind::kNotTracking;
}
// An answer on its way to the UI thread. It is independent of the queue that it comes from: that may end before the
// answer arrives, and so may the engine.
struct Answer {
    EventPtr event;
    uint32_t queue;  // 0 for the answer of a callback
    // Tells the question from later ones in the same queue, whose id may have a new owner when the
    // answer arrives.
    uint32_t sequence;
    bool discards;
};
// A posted call carries only numbers, so the answer waits here under one of its own.
// DisposeEventQueues empties the map, and calls that come later find nothing.
struct PostedAnswers {
    std::mutex mutex;
    uint64_t last = 0;
    std::unordered_map<uint64_t, Answer> answers;
};
PostedAnswers& Posted() {
    static PostedAnswers& posted = *new PostedAnswers;  // programs may still run while the process ends
    return posted;
}
Answer TakePosted(uint64_t number) {  // the answer has no event when the engine has ended meanwhile
    PostedAnswers& posted = Posted();
    const std::lock_guard hold(posted.mutex);
    const auto node = posted.answers.extract(number);
    return node ? std::move(node.mapped()) : Answer{};
}
// The answer is stored before it is posted, because the UI thread may run the function at once. If
// posting fails it is taken out again, or the map would keep the event.
MgErr Post(UserProc function, Answer its, LoopKind loop) {
    PostedAnswers& posted = Posted();
    uint64_t number;
    {
        const std::lock_guard hold(posted.mutex);
        number = ++posted.last;
        posted.answers.emplace(number, std::move(its));
    }
    const MgErr err = PostUserProcEvent(function, number, 0, 0, 0, false, nullptr, loop);
    if (err) TakePosted(number);
    return err;
}
void ApplyPosted(uint64_t number, uint64_t, uint64_t, uint64_t) {
    const Answer answer = TakePosted(number);
    if (answer.event) ApplyAnswer(answer.event, answer.discards);
}
// Asks the next program, on the UI thread, where all questions are asked. What the user did before he took the mouse is
// carried out when he lets go. Programs don't wait for that: the panel may be locked until they handle the next event.
void GoOnAsking(uint64_t number, uint64_t, uint64_t, uint64_t) {
    const Answer answer = TakePosted(number);
    if (!answer.event) return;
    // A discarded question goes no further. Queue 0 means that the next one was already asked, by
    // CallBack, or that nobody else is to be asked.
    const bool goesOn = !answer.discards && answer.queue && OccurEvent(answer.event);
    const LoopKind loop = LoopOf(*answer.event);
    // Post returns 0 on success. If the answer can't be posted for later, waits is false and it is
    // applied right here.
    const bool waits = !goesOn && loop != LoopKind::kAny && WIsTracking() && !Post(ApplyPosted, answer, loop);
    EventQueue* const queue = answer.queue ? FindEventQueue(answer.queue) : nullptr;
    // OccurEvent has already put the question into the next queue, with its own panel lock, before
    // this entry and its lock are released.
    if (queue) queue->AnswerIsCarriedOut(answer.sequence);
    if (!goesOn && !waits) ApplyAnswer(answer.event, answer.discards);
}
MgErr PostAnswer(Answer its) {
    // Other threads can use any loop, because GoOnAsking holds the action back itself while the
    // mouse is down. The event must not be null.
    const LoopKind loop = IsUIThreadContext() ? LoopOf(*its.event) : LoopKind::kAny;
    return Post(GoOnAsking, std::move(its), loop);
}

// Holds a copy of the registrant, as the call is made without the oracle's mutex and the
// registration may be gone by then.
struct CallbackDelivery {
    EventRegistrant registrant;
    EventPtr event;
};
void CallBack(const CallbackDelivery& delivery) {
    const EventRegistrant& registrant = delivery.registrant;
    const EventPtr& event = delivery.event;
    bool discard = false;
    {
        // Holds the panel lock only while the callback runs; it ends before the next registrant is
        // asked.
        const PanelLock lock(registrant.locksPanel ? LockPanelForEvent(static_cast<ObjectHeap*>(event->Data().heap))
                                                   : 0);
        registrant.callback->Call(*event, registrant.ref, &discard);
    }
    // The next one is asked in any case: the answer of a callback counts only when it is the last one.
    if (IsQuestion(event->Data()) && !OccurEvent(event)) PostAnswer({event, 0, 0, discard});
}

// Traces an event of a panel for the panel's program. Only events that are raised are traced here.
void TraceOccurrence(const EventD& event, uint64_t ref) {
    VirtualInstrument* vi;
    uint32_t uid;
    if (!event.heap || !FindPanelObject(static_cast<uint32_t>(ref), &vi, &uid)) return;
    const DataSpace* const space = vi->Execution().DataBlock();
    const KWT::TracedEvent its = {event.type, event.uid, static_cast<uint32_t>(ref)};
    if (space)
        RaiseTraceEvent(KWT::Trace_EvtStructEvent, &QXTracer::TraceEventStructure, space->Header(),
                        uint32_t{KWT::kEventOccurred}, &its);
}

}  // namespace

// With queue 0 the answer is applied without asking further programs.
void TakeLateAnswer(const EventPtr& question, bool discard) {
    PostAnswer({question, 0, 0, discard});
}

// Locks the queues one after the other and holds them for the life of the object. The same queue
// must not be given twice, since its mutex would be locked twice. Without withHandled, the front
// that is being handled is stepped over.
QueueCursors::QueueCursors(std::span<EventQueue* const> queues, bool withHandled) {
    m_cursors.reserve(queues.size());
    for (EventQueue* const queue : queues) {
        std::unique_lock hold(EventQueues::Mutex(*queue));
        auto& entries = EventQueues::Entries(*queue);
        const bool skips = !withHandled && EventQueues::IsHandled(*queue) && !entries.empty();
        m_cursors.push_back({std::move(hold), entries.begin() + skips, entries.end()});
    }
}
// Merges the queues: takes the oldest of their fronts and moves just that cursor on. place
// receives the index of the queue in the list given to the constructor.
QueuedEventEntry* QueueCursors::Next(uint32_t* place) {
    Cursor* first = nullptr;
    for (Cursor& one : m_cursors)
        if (one.front != one.back && (!first || IsOlder(*one.front, *first->front))) first = &one;
    if (!first) return nullptr;
    if (place) *place = static_cast<uint32_t>(first - m_cursors.data());
    return &*first->front++;
}
// The same from the back. Entries that are ahead count as older, so they come after the ordinary
// ones here.
QueuedEventEntry* QueueCursors::NextNewest() {
    Cursor* last = nullptr;
    for (Cursor& one : m_cursors)
        if (one.front != one.back && (!last || !IsOlder(*(one.back - 1), *(last->back - 1)))) last = &one;
    return last ? &*--last->back : nullptr;
}

MgErr EventQueues::Alloc(EventOracle& oracle, uint32_t* id) {
    const std::unique_lock lock(oracle.mutex);
    // The lower 32 bits hold the first id that may be free, the upper 32 count how often a queue
    // became free. The search can start at that id.
    uint64_t looked = oracle.mayBeFree;
    auto queue = std::find_if(oracle.queues.begin() + uint32_t(looked), oracle.queues.end(), [](EventQueue& one) {
        const std::lock_guard hold(one.m_mutex);
        return one.m_state == EventQueue::kFree;
    });
    if (queue == oracle.queues.end()) {
        // Pointers from FindEventQueue are used without the oracle's mutex, so growing must leave
        // the other queues where they are.
        oracle.queues.emplace_back();
        queue = oracle.queues.end() - 1;
    }
    const std::lock_guard hold(queue->m_mutex);
    queue->m_state = EventQueue::kInUse;
    queue->m_reader = {};
    queue->m_id = *id = static_cast<uint32_t>(queue - oracle.queues.begin());
    // If queue 3 was taken at count 5, the word becomes count 5, id 4. If queue 1 became free
    // meanwhile, it says count 6, id 1; the exchange fails and queue 1 is found next time.
    oracle.mayBeFree.compare_exchange_strong(looked,
                                             looked >> 32 << 32 | (*id + 1));  // unless a queue became free meanwhile
    return kErrNone;
}
static void NoteFree(uint32_t id) {
    std::atomic<uint64_t>& first = TheEventOracle().mayBeFree;
    // The count goes up even when the lower id stays the same. Otherwise an Alloc under way
    // wouldn't notice, and would move the start past the free queue.
    for (uint64_t old = first;;)
        if (first.compare_exchange_weak(old, ((old >> 32) + 1) << 32 | std::min(uint32_t(old), id))) return;
}

// Ends the queue at once, unless a program still handles its front. Then only that entry is kept,
// without its panel lock, and the last Leave finishes the work. After an abort nobody will come
// back, so the handlers are dropped.
void EventQueues::End(EventQueue& queue, bool isAborted) {
    // Declared before the lock, so that it is destroyed after the mutex is free. Other methods
    // here do the same.
    EventQueue::Entries dropped;  // entries are released without the lock
    const std::lock_guard hold(queue.m_mutex);
    queue.m_observers.clear();
    if (isAborted) queue.m_handlers = 0;
    if (queue.m_handlers && !queue.m_entries.empty()) {
        DbgMsg(kDPrintf) << "WARNING: destroying QueueObject with numHandlers==" << queue.m_handlers << " (> 0)";
        queue.m_state = EventQueue::kEnding;
        queue.m_entries.front().lock = {};
        while (queue.m_entries.size() > 1) {
            dropped.some.push_back(std::move(queue.m_entries.back()));
            queue.m_entries.pop_back();
        }
    } else {
        queue.End(&dropped);
    }
}

// Marks entries instead of erasing them; DropFlushed removes them when somebody looks at the
// queue. The front that is being handled is left alone.
MgErr EventQueues::Flush(EventOracle& oracle, std::span<const uint32_t> ids, const FlushTest& test,
                         uint32_t* flushed) try {
    std::vector<PanelLock> ended;               // locks of panels end without the mutexes
    const std::unique_lock lock(oracle.mutex);  // so that nobody else holds several queues
    std::vector<EventQueue*> queues;
    for (const uint32_t id : ids) {
        EventQueue* const queue = id < oracle.queues.size() ? &oracle.queues[id] : nullptr;
        // Ids may repeat in the list, but QueueCursors can lock a queue only once.
        if (queue && std::find(queues.begin(), queues.end(), queue) == queues.end()) queues.push_back(queue);
    }
    QueueCursors cursors(queues, false);
    while (QueuedEventEntry* const entry = cursors.NextNewest()) {
        // A question stays, since whoever asked it waits for an answer.
        if (entry->isFlushed || entry->type & kIsQuestion) continue;
        uint32_t type = 0;
        // The test gets the type as programs see it, while the entry has the code that also tells
        // how the event is delivered.
        EventToEventTypeEnum(static_cast<int32_t>(entry->type), &type);
        if (!test(type, entry->time, entry->ref)) continue;
        ended.push_back(std::move(entry->lock));  // the event structure may find the entry only much later
        entry->isFlushed = true;
        ++*flushed;
    }
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

// Reads the front for a program that has already taken it, and adds no handler. Without a take the
// result is empty.
EventQueue::Front EventQueues::Taken(EventQueue& queue) {
    const std::lock_guard hold(queue.m_mutex);
    if (!queue.m_handlers || queue.m_entries.empty()) return {};
    return {&queue.m_entries.front().event->Data(), queue.m_entries.front().ref};
}

// The caller holds the queue's mutex. Nothing is dropped while there are handlers, because they
// read the data of the front.
void EventQueue::DropFlushed(Entries* dropped) {
    while (!m_handlers && !m_entries.empty() && m_entries.front().isFlushed) {
        if (AreEventsWatched()) RecordEvent(m_id, m_entries.front());
        dropped->some.push_back(std::move(m_entries.front()));
        m_entries.pop_front();
    }
}

// The caller holds the queue's mutex. Leaves nothing behind for the next owner of the id; NoteFree
// comes last, when the state already says free.
void EventQueue::End(Entries* dropped) {
    if (AreEventsWatched())
        for (QueuedEventEntry& entry : m_entries) {
            entry.isFlushed = true;
            RecordEvent(m_id, entry);
        }
    if (!m_entries.empty()) dropped->all = std::exchange(m_entries, {});
    m_handlers = 0;
    m_takers.clear();
    m_isHandled = m_isAnswered = m_isMissed = false;
    m_waiter = nullptr;
    m_state = kFree;
    NoteFree(m_id);
}

Event::~Event() {
    // The posted work has an empty body: destroying the captured action is its whole purpose.
    if (action && !IsUIThreadContext()) PostWork([its = std::move(action)] {});  // destroyed there
}

// Returns the front, and with take adds a handler that must end in Done or GiveBack. The data
// stays valid as long as that take lasts.
EventQueue::Front EventQueue::Look(bool take) {
    Entries dropped;
    const std::lock_guard hold(m_mutex);
    DropFlushed(&dropped);
    if (m_entries.empty()) return {};
    // A flushed front is still here only because others handle it. The reader gets nothing now,
    // and m_isMissed makes the last Leave wake the observers for what comes next.
    if (m_entries.front().isFlushed || m_isHandled) {
        m_isMissed = true;
        return {};
    }
    m_handlers += take;
    return {&m_entries.front().event->Data(), m_entries.front().ref};
}

// Ends a take without handling the event. The entry stays for the next reader, unless another
// handler has finished it.
void EventQueue::GiveBack() {
    Entries dropped;
    const std::lock_guard hold(m_mutex);
    Leave(false, &dropped);
}

// A program appears once for each take, so that EndWithTaker can end exactly as many.
void EventQueue::NoteTaker(const DSHeader* program) {
    const std::lock_guard hold(m_mutex);
    if (m_handlers) m_takers.push_back(program);
}

bool EventQueue::ForgetTaker(const DSHeader* program) {
    const auto found = std::find(m_takers.begin(), m_takers.end(), program);
    if (found == m_takers.end()) return false;
    m_takers.erase(found);
    return true;
}

void EventQueue::EndWithTaker(const DSHeader* program) {
    Entries dropped;
    const std::lock_guard hold(m_mutex);
    while (ForgetTaker(program)) Leave(true, &dropped);
}

// Ends one take as handled. For a question with an action, the last handler sends the answer
// instead, and the waiter sleeps until it has been dealt with.
void EventQueue::Done(bool discard, bool isAnswer, QE** waiter, const DSHeader* program) {
    Entries dropped;
    const std::lock_guard hold(m_mutex);
    ForgetTaker(program);
    if (m_handlers && !m_entries.empty()) {
        QueuedEventEntry& front = m_entries.front();
        front.isDiscarded |= discard;
        // When several programs share the queue, the last one sends the answer. One that discards the question decides
        // for all.
        if (isAnswer && m_handlers == 1 && front.event->action) {
            // Returns without Leave, so the handler still counts and the question stays in front.
            // m_isHandled keeps other readers from taking it before the answer is carried out.
            m_isHandled = m_isAnswered = true;
            m_waiter = waiter;
            if (!PostAnswer({front.event, m_id, front.sequence, front.isDiscarded})) return;
            m_waiter = nullptr;  // the answer can't be carried out
        }
    }
    // The entry goes before the waiter is resumed, so the program doesn't find the old event when
    // it looks again.
    Leave(true, &dropped);
    Resume(waiter);
}

// Does for a posted answer what Done has put off: ends the take and resumes the waiter.
void EventQueue::AnswerIsCarriedOut(uint32_t sequence) {
    Entries dropped;
    const std::lock_guard hold(m_mutex);
    // The flag is tested first: while it is set the queue has a front to compare.
    if (!m_isAnswered || m_entries.front().sequence != sequence)
        return;  // the queue has ended, and may be in use again
    QE** const waiter = std::exchange(m_waiter, nullptr);
    Leave(true, &dropped);
    Resume(waiter);
}

// The caller holds the queue's mutex. With two handlers, one that leaves as handled and one that
// gives back, the entry goes when the second leaves: one handled take is enough, but the last
// handler removes it.
void EventQueue::Leave(bool isHandled, Entries* dropped) {
    if (!m_handlers) return;
    m_isHandled |= isHandled;
    if (--m_handlers) return;
    m_takers.clear();
    if (m_isHandled && !m_entries.empty()) {
        if (AreEventsWatched()) RecordEvent(m_id, m_entries.front());
        dropped->some.push_back(std::move(m_entries.front()));
        m_entries.pop_front();
    }
    m_isHandled = m_isAnswered = false;
    // Observers are woken only if a reader was turned away and there is something left to read.
    m_isMissed &= !m_entries.empty();
    if (m_isMissed)
        for (const MagicCookie observer : m_observers) Occur(observer);
    // Finishes a queue that EventQueues::End couldn't end because of this handler.
    if (m_state == kEnding) End(dropped);
}

// Tells whether at least count entries behind the front are of its kind, from the same source and
// control. With A, A, B, A and a count of 2, the last A makes it true.
bool EventQueue::HasLikeFront(int32_t count) {
    const std::lock_guard hold(m_mutex);
    if (m_entries.empty()) return false;
    const EventD& front = m_entries.front().event->Data();
    return std::any_of(m_entries.begin() + 1, m_entries.end(), [&](const QueuedEventEntry& entry) {
        const EventD& one = entry.event->Data();
        const bool isLike = one.heap == front.heap && one.uid == front.uid && one.flags == front.flags &&
                            one.source == front.source && one.type == front.type;
        return isLike && --count <= 0;
    });
}

void EventQueue::MarkFront(bool isLeftOut) {
    const std::lock_guard hold(m_mutex);
    if (!m_entries.empty()) (isLeftOut ? m_entries.front().isLeftOut : m_entries.front().isNotHandled) = true;
}

void EventQueue::Put(const EventPtr& event, uint64_t ref, PanelLock lock) {
    const std::lock_guard hold(m_mutex);
    // An ending or free queue takes nothing more. The panel lock ends with the parameter.
    if (m_state != kInUse) return;
    const EventD& data = event->Data();
    const bool isAhead = data.options & kAheadOfOthers;
    auto place = m_entries.end();
    // In a queue with a handled event, one marked as ahead and an ordinary one, a new event marked
    // as ahead goes to the third place, so those that are ahead keep their order.
    if (isAhead) {
        // The event that is being handled stays in front.
        place = m_entries.begin() + (m_handlers > 0 && !m_entries.empty());
        while (place != m_entries.end() && place->isAhead) ++place;
    }
    m_entries.insert(place, {event, ref, std::move(lock), data.sequence, data.type, data.time, isAhead});
    for (const MagicCookie observer : m_observers) Occur(observer);
}

// Signals once for each entry that is already there, so a late observer has as many signals as one
// that was there before. Observing twice is an error, since each event would signal twice.
MgErr EventQueue::Observe(MagicCookie occurrence) {
    const std::lock_guard hold(m_mutex);
    if (std::find(m_observers.begin(), m_observers.end(), occurrence) != m_observers.end()) return kErrBadArg;
    m_observers.push_back(occurrence);
    for (size_t i = 0; i < m_entries.size(); i++) Occur(occurrence);
    return kErrNone;
}

void EventQueue::Unobserve(MagicCookie occurrence) {
    const std::lock_guard hold(m_mutex);
    std::erase(m_observers, occurrence);
}

MgErr AllocEventQueue(MagicCookie observer, uint32_t* id) try {
    const MgErr err = EventQueues::Alloc(TheEventOracle(), id);
    return err || !observer ? err : FindEventQueue(*id)->Observe(observer);
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

// An id of 0 means no queue. The pointer is used after the lock has ended; the queue may have
// ended too by then, so its methods check its state themselves.
EventQueue* FindEventQueue(uint32_t id) {
    EventOracle& oracle = TheEventOracle();
    const std::shared_lock lock(oracle.mutex);
    return id && id < oracle.queues.size() ? &oracle.queues[id] : nullptr;
}

static std::atomic<bool> gRegistrationsAreWatched{false};
void WatchEventRegistrations(bool on) {
    gRegistrationsAreWatched = on;
}
struct RegistrationNews {  // reports changes when the oracle's mutex is free again
    ~RegistrationNews() {
        if (gRegistrationsAreWatched.load(std::memory_order_relaxed)) EventRegistrationsChanged();
    }
};

// Removes the registrations first, so that no new events arrive, and then ends the queue. After an
// abort it also ends the takes that the program still has in other queues.
void DestroyEventQueue(uint32_t id, bool isAborted) {
    EventOracle& oracle = TheEventOracle();
    const RegistrationNews news;
    std::vector<EventRegistrant> gone;  // callbacks are released without the lock
    const DSHeader* aborted = nullptr;
    {
        const std::unique_lock lock(oracle.mutex);
        // RegisterForPanel compares this entry, and so doesn't register for a queue that has
        // ended.
        if (id < oracle.ofPanels.size()) oracle.ofPanels[id] = nullptr;
        if (isAborted && id < oracle.queues.size())  // the program may be gone when somebody looks
            aborted = std::exchange(EventQueues::Reader(oracle.queues[id]), {}).program;
        for (auto one = oracle.registrations.begin(); one != oracle.registrations.end();) {
            std::erase_if(one->second, [&](EventRegistrant& registrant) {
                if (registrant.queue != id) return false;
                if (registrant.callback) gone.push_back(std::move(registrant));
                return true;
            });
            if (one->second.empty()) CountKind(one->first, -1u);
            one = one->second.empty() ? oracle.registrations.erase(one) : std::next(one);
        }
    }
    // Stands outside the block above, because FindEventQueue locks the oracle's mutex itself.
    if (EventQueue* const queue = FindEventQueue(id)) EventQueues::End(*queue, isAborted);
    // Starts at 1, as 0 is no queue, and ends at the first id for which there is none.
    for (uint32_t other = 1; EventQueue* const queue = aborted ? FindEventQueue(other) : nullptr; other++)
        queue->EndWithTaker(aborted);
}

// Sums up the registrants of a kind in one record with queue 0. It locks the panel if one of them
// does, and has the reference of the first.
std::vector<EventRegistration> EventRegistrationsOfPanel(const ObjectHeap* panel) {
    EventOracle& oracle = TheEventOracle();
    std::vector<EventRegistration> all;
    const std::shared_lock lock(oracle.mutex);
    for (const auto& [kind, registrants] : oracle.registrations) {
        if (kind.heap != panel || kind.source != kSourceInterface || registrants.empty()) continue;
        const bool locks = std::any_of(registrants.begin(), registrants.end(),
                                       [](const EventRegistrant& one) { return one.locksPanel; });
        all.push_back({0, kind, true, registrants.front().ref, locks});
    }
    return all;
}

MgErr ChangeEventRegistrations(std::span<const EventRegistration> changes) try {
    EventOracle& oracle = TheEventOracle();
    // Locals are destroyed in reverse order: the counts go back first, then the mutex is released,
    // then the callbacks go and the news is told.
    const RegistrationNews news;
    std::vector<EventRegistrant> gone;
    const std::unique_lock lock(oracle.mutex);
    const CountedMeanwhile counted(changes);
    for (const EventRegistration& change : changes) {
        if (change.on)
            Register(oracle, change);
        else
            Unregister(oracle, change, &gone);
    }
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

// Registers for the events of a panel, which may come or go on the UI thread meanwhile. Whoever takes the lock last
// sees what the other has done.
static void RegisterForPanel(const std::shared_ptr<const EventsOfPanel>& its, bool starts) {
    EventOracle& oracle = TheEventOracle();
    const RegistrationNews news;
    for (;;) {
        // The panel and the references are looked up without the mutex. If the panel has changed
        // once the mutex is held, all of it starts again.
        const ObjectHeap* const panel = its->vi->GetFPHeap();
        std::vector<EventRegistration> changes;
        // Without a panel nothing is registered yet, but the entry in ofPanels is still made, and
        // RegisterLoadedPanel finds it later.
        if (panel) changes = its->events;
        for (EventRegistration& change : changes) {
            change.kind.heap = panel;
            change.ref = RefOfPanelObject(its->vi, change.kind.uid);
        }
        const std::unique_lock lock(oracle.mutex);
        if (its->vi->GetFPHeap() != panel) continue;
        if (oracle.ofPanels.size() < oracle.queues.size()) oracle.ofPanels.resize(oracle.queues.size());
        if (its->queue >= oracle.ofPanels.size()) return;  // the engine is ending
        if (starts) oracle.ofPanels[its->queue] = its;
        // Without starts, this is the test for whether the queue still has the same events.
        if (oracle.ofPanels[its->queue] != its) return;  // the queue has ended meanwhile
        for (const EventRegistration& change : changes) Register(oracle, change);
        return;
    }
}
// Uses type definitions in the references, as programs know a control of a type definition by that. Only the UI thread
// may look at the panel for this; it does so before it raises the user's next event.
static void UseTypeDefRefs(uint64_t queue, uint64_t, uint64_t, uint64_t) {
    EventOracle& oracle = TheEventOracle();
    std::shared_ptr<const EventsOfPanel> its;
    {
        const std::shared_lock lock(oracle.mutex);
        if (queue < oracle.ofPanels.size()) its = oracle.ofPanels[queue];
    }
    ObjectHeap* const panel = its ? its->vi->GetFPHeap() : nullptr;
    if (!panel) return;
    for (const EventRegistration& one : its->events) {
        const uint32_t known = one.kind.uid ? TypeDefOfControl(panel, one.kind.uid) : 0;
        // The reference changes only when the type definition gives the control another number.
        if (known == one.kind.uid) continue;
        const uint32_t ref = RefOfPanelObject(its->vi, known);
        EventKind kind = one.kind;
        kind.heap = panel;
        const std::unique_lock lock(oracle.mutex);
        const auto found = oracle.registrations.find(kind);
        // The registration may have ended since the list was copied, as the mutex was free
        // meanwhile.
        if (found == oracle.registrations.end()) continue;
        for (EventRegistrant& registrant : found->second)
            if (registrant.queue == queue) registrant.ref = ref;
    }
}
MgErr StartEventsOfPanel(EventsOfPanel its) try {
    // Kept apart, because its is moved away before the number is needed again.
    const uint32_t queue = its.queue;
    const bool hasControls = std::any_of(its.events.begin(), its.events.end(),
                                         [](const EventRegistration& one) { return one.kind.uid != 0; });
    RegisterForPanel(std::make_shared<const EventsOfPanel>(std::move(its)), true);
    if (hasControls && IsUIThreadContext())
        UseTypeDefRefs(queue, 0, 0, 0);
    else if (hasControls)
        PostUserProcEvent(UseTypeDefRefs, queue, 0, 0, 0);
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}
// Registers the queues that have noted events of this program, now that its panel is there. The
// pointers are copied first, since RegisterForPanel needs the mutex for itself alone.
MgErr RegisterLoadedPanel(const VirtualInstrument* vi) try {
    EventOracle& oracle = TheEventOracle();
    std::vector<std::shared_ptr<const EventsOfPanel>> waiting;
    {
        const std::shared_lock lock(oracle.mutex);
        std::copy_if(oracle.ofPanels.begin(), oracle.ofPanels.end(), std::back_inserter(waiting),
                     [vi](const std::shared_ptr<const EventsOfPanel>& one) { return one && one->vi == vi; });
    }
    for (const std::shared_ptr<const EventsOfPanel>& one : waiting) {
        RegisterForPanel(one, false);
        UseTypeDefRefs(one->queue, 0, 0, 0);
    }
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

bool HasDynamicRegistrations(const ObjectHeap* panel) {
    EventOracle& oracle = TheEventOracle();
    const std::shared_lock lock(oracle.mutex);
    // A queue without an entry in ofPanels has no static events of a panel, so its registrations
    // were made while the program ran.
    const auto isDynamic = [&](const EventRegistrant& one) {
        return one.queue >= oracle.ofPanels.size() || !oracle.ofPanels[one.queue];
    };
    return std::any_of(oracle.registrations.begin(), oracle.registrations.end(), [&](const auto& one) {
        return one.first.heap == panel && std::any_of(one.second.begin(), one.second.end(), isDynamic);
    });
}

// Leaves the entries in ofPanels alone, so that RegisterLoadedPanel can register the same events
// when the panel is loaded again.
void UnregisterVI(const ObjectHeap* panel) {
    EventOracle& oracle = TheEventOracle();
    std::vector<std::vector<EventRegistrant>> gone;  // callbacks are released without the lock
    const std::unique_lock lock(oracle.mutex);
    std::erase_if(oracle.registrations, [&](auto& one) {
        if (one.first.heap != panel) return false;
        CountKind(one.first, -1u);
        gone.push_back(std::move(one.second));
        return true;
    });
}

// Ends the registrations for a session and takes its waiting events out of the queues. An event
// that is being handled stays, because a program still reads its data.
void UnregisterSession(uint64_t ref) {
    static constexpr uint32_t kSources[] = {20, 21, 29, 2000};  // the kinds of refnums for sessions of libraries
    const auto isSource = [](uint32_t source) {
        return std::find(std::begin(kSources), std::end(kSources), source) != std::end(kSources);
    };
    EventOracle& oracle = TheEventOracle();
    std::vector<std::vector<EventRegistrant>> gone;  // callbacks and events are released without the lock
    std::vector<EventPtr> events;
    const std::unique_lock lock(oracle.mutex);
    std::erase_if(oracle.registrations, [&](auto& one) {
        if (one.first.ref != ref || !isSource(one.first.source)) return false;
        CountKind(one.first, -1u);
        gone.push_back(std::move(one.second));
        return true;
    });
    // Without a registration for the session the queues aren't searched.
    if (gone.empty()) return;
    for (EventQueue& queue : oracle.queues) {
        const std::lock_guard hold(EventQueues::Mutex(queue));
        std::deque<QueuedEventEntry>& entries = EventQueues::Entries(queue);
        const auto first = entries.begin() + (EventQueues::IsHandled(queue) && !entries.empty());
        const auto isIts = [&](QueuedEventEntry& entry) {
            if (entry.event->Data().ref != ref || !isSource(entry.event->Data().source)) return false;
            events.push_back(std::move(entry.event));
            return true;
        };
        entries.erase(std::remove_if(first, entries.end(), isIts), entries.end());
    }
}

// Counts what a program has yet to handle: neither the front in progress nor flushed entries.
size_t CountWaitingEvents(const ObjectHeap* panel) {
    EventOracle& oracle = TheEventOracle();
    const std::shared_lock lock(oracle.mutex);
    size_t count = 0;
    for (EventQueue& queue : oracle.queues) {
        const std::lock_guard hold(EventQueues::Mutex(queue));
        const std::deque<QueuedEventEntry>& entries = EventQueues::Entries(queue);
        const auto first = entries.begin() + (EventQueues::IsHandled(queue) && !entries.empty());
        count += static_cast<size_t>(std::count_if(first, entries.end(), [panel](const QueuedEventEntry& entry) {
            return !entry.isFlushed && entry.event->Data().heap == panel;
        }));
    }
    return count;
}

// Takes the cell out of the queues that would resume its program later. Their answers go on, but
// Resume then finds no cell and does nothing.
void ForgetWaiter(QE** cell) {
    EventOracle& oracle = TheEventOracle();
    const std::shared_lock lock(oracle.mutex);
    for (EventQueue& queue : oracle.queues) {
        const std::lock_guard hold(EventQueues::Mutex(queue));
        if (EventQueues::Waiter(queue) == cell) EventQueues::Waiter(queue) = nullptr;
    }
}

bool FindEventRegistration(const EventKind& kind) {
    EventOracle& oracle = TheEventOracle();
    const std::shared_lock lock(oracle.mutex);
    return oracle.registrations.contains(kind);
}

// Leaves sequence and ref at 0. OccurEvent gives the number when the event is raised.
EventD MakeEventD(const EventSource& source, uint32_t type) {
    EventD data = {};
    data.heap = source.heap;
    data.uid = source.uid;
    data.flags = source.kind;
    data.type = type;
    data.time = MilliSecs();
    return data;
}

// Puts the event into the queues under the mutex, but calls callbacks after it. A question goes to
// one registrant in each call, and askedQueues remembers who was asked; false then means that
// nobody is left.
bool OccurEvent(const EventPtr& event) {
    EventOracle& oracle = TheEventOracle();
    EventD& data = event->Data();
    const bool isOfInterface = data.source == kSourceInterface;
    // Events of the interface are looked up by panel and control, the others by their reference.
    EventKind kind{data.source, data.type, data.flags, isOfInterface ? 0 : data.ref};
    if (isOfInterface) kind.heap = static_cast<const ObjectHeap*>(data.heap), kind.uid = data.uid;
    std::vector<CallbackDelivery> callbacks;
    std::vector<uint64_t> traced;  // the references of those who get the event
    bool isReceived = false;
    {
        const std::unique_lock lock(oracle.mutex);  // keeps events in their queues in the order of their numbers
        const auto found = oracle.registrations.find(kind);
        if (found == oracle.registrations.end()) return false;
        std::vector<uint32_t>& asked = event->askedQueues;
        // A question that is passed on keeps its number and the reference of its raiser. The
        // latter is saved because ref is overwritten below.
        if (asked.empty()) {
            data.sequence = oracle.sequence++;
            event->raisersRef = data.ref;
        }
        for (auto registrant = found->second.begin(); registrant != found->second.end(); ++registrant) {
            if (isOfInterface && !Receives(*registrant, data, event->raisersRef)) continue;
            if (IsQuestion(data)) {
                if (std::find(asked.begin(), asked.end(), registrant->queue) != asked.end()) continue;
                asked.push_back(registrant->queue);
            }
            // Programs read their own reference to the source in the event.
            if (isOfInterface && !isReceived) data.ref = registrant->ref;
            // Registrants with the same reference share one event. With references 5, 5 and 8 the
            // first two get the original and the third a copy, since changing the original would
            // change what the others read.
            const EventPtr copy = data.ref == registrant->ref ? nullptr : event->Copy();
            if (copy) copy->Data().ref = registrant->ref;
            const EventPtr& its = copy ? copy : event;
            if (registrant->callback)
                callbacks.push_back({*registrant, its});
            else
                oracle.queues[registrant->queue].Put(
                    its, registrant->ref,
                    PanelLock(registrant->locksPanel ? LockPanelForEvent(static_cast<ObjectHeap*>(data.heap)) : 0));
            isReceived = true;
            if (IsTracing()) traced.push_back(registrant->ref);
            // The next one is asked only after this one has answered, when GoOnAsking or CallBack
            // raises the question again.
            if (IsQuestion(data)) break;
        }
    }
    for (const uint64_t ref : traced) TraceOccurrence(data, ref);
    if (isReceived && kind.heap) EventComesToPanel(kind.heap);
    if (isReceived && AreEventsWatched()) TellEventWatcher();
    // Callbacks run without the mutex, since they may raise events or change registrations, which
    // both lock it.
    for (const CallbackDelivery& one : callbacks) CallBack(one);
    return isReceived;
}

MgErr FlushEvents(std::span<const uint32_t> queues, const FlushTest& test, uint32_t* flushed) {
    return EventQueues::Flush(TheEventOracle(), queues, test, flushed);
}

// Answers under way, registrations and queues all go. The answers and callbacks are moved to
// locals first, so that they are released after the mutexes.
void DisposeEventQueues() {
    std::unordered_map<uint64_t, Answer> unheard;
    {
        const std::lock_guard hold(Posted().mutex);
        unheard.swap(Posted().answers);
    }
    EventOracle& oracle = TheEventOracle();
    std::vector<std::vector<EventRegistrant>> gone;
    const std::unique_lock lock(oracle.mutex);
    for (auto& one : oracle.registrations) {
        if (!one.second.empty()) CountKind(one.first, -1u);
        gone.push_back(std::move(one.second));
    }
    oracle.registrations.clear();
    oracle.ofPanels.clear();
    oracle.queues.clear();
    // Place 0 is filled again, because an id of 0 means no queue. The next one that is appended
    // gets 1.
    oracle.queues.emplace_back();
}
