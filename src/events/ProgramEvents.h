// Events on their way to the programs that wait for them. Each event structure has a queue, and so has each set of
// events that a program registers for while it runs. A registration leads the events of one kind into a queue, or to a
// VI that is called for each.
//
// The event at the front of a queue stays there while a program handles it. Several may share the queue of a
// registration: who looks while others handle the front handles it, too, and it goes when all of them are done.
//
// Some events are questions: the user wants to do something, and the programs that have registered are asked one after
// the other. What is to be done waits with the question. When all agree it is carried out, with what they have changed.
#pragma once
#include <cstddef>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "qxrt/Occurrences.h"
#include "tdcore/TDImpPtr.h"

struct DSHeader;
struct QE;
class VirtualInstrument;

constexpr uint32_t kTimeoutEvent = 0x40000001, kUserEventCode = 1000;
constexpr uint32_t kIsQuestion = 0x80000000;                                                // a bit of EventD::type
enum : uint32_t { kSourceInterface = 0, kSourceNotifier = 17, kSourceUserEvent = 25 };      // values of EventD::source
enum : uint32_t { kOfApplication = 1, kOfVI = 2, kOfControl = 4 };                          // bits of EventD::flags
enum : uint32_t { kOfAnyApplication = 1, kAlsoOfMainApplication = 2, kAheadOfOthers = 4 };  // bits of EventD::options

// The header of an event, which compiled code reads. The fields of each kind of event follow it.
struct EventD {
    void* heap;  // the panel with the object that the event comes from; null for events without one
    uint32_t uid, reserved;
    uint32_t flags, options;
    void (*callback)(void* argument);  // called when the event has been handled
    void* callbackArgument;
    uint32_t sequence;
    uint32_t source, type;
    uint32_t time;    // as MilliSecs
    uint32_t unused;  // 0
    uint64_t ref;     // the reference by which the program knows the source
};
static_assert(sizeof(EventD) == 72 && offsetof(EventD, ref) == 64);

inline bool IsQuestion(const EventD& event) {
    return event.source == kSourceInterface && event.type & kIsQuestion;
}

// Something that the user wants to do, while programs are asked about it. Either CarryOut or Refuse is called, unless
// the program ends before it has answered: then nothing happens. Raisers of questions derive from this. For the UI
// thread; the panel may be gone by then.
class FilterEventData {
public:
    FilterEventData();
    explicit FilterEventData(bool isWithinTracking) : m_isWithinTracking(isWithinTracking) {}
    virtual ~FilterEventData() = default;
    FilterEventData(const FilterEventData&) = delete;
    FilterEventData& operator=(const FilterEventData&) = delete;
    virtual void CarryOut(EventD& answer) = 0;  // answer: the event as the programs have left it
    virtual void Refuse(EventD&) {}
    // Whether the question was asked while the mouse was held.
    bool IsWithinTracking() const { return m_isWithinTracking; }

private:
    const bool m_isWithinTracking;
};

class Event;
using EventPtr = std::shared_ptr<Event>;

class Event {
public:
    virtual ~Event();  // on any thread; the action is destroyed on the UI thread
    virtual EventD& Data() = 0;
    const EventD& Data() const { return const_cast<Event*>(this)->Data(); }
    // Copies the event for programs that know its source by another reference. Null for events that have no other.
    virtual EventPtr Copy() const { return nullptr; }
    // The types of the fields behind the header: an index into gEventDataTDs, or -1 for events with one value.
    virtual int32_t Slot() const { return -1; }
    virtual std::pair<TDImpPtr, void*> Value() const { return {}; }

    std::unique_ptr<FilterEventData> action;  // for questions only
    std::vector<uint32_t> askedQueues;        // the queues of programs that have the question, or have answered it
    uint64_t raisersRef = 0;                  // the first value of EventD::ref, which changes to that of each program
};

// The source of events of the interface: a control, a panel, or the application.
class ObjectHeap;
struct EventSource {
    ObjectHeap* heap = nullptr;  // the panel; null for the application
    uint32_t uid = 0;            // the control; 0 for the panel itself
    uint32_t kind = kOfApplication;
    bool operator==(const EventSource&) const = default;
};
EventD MakeEventD(const EventSource& source, uint32_t type);  // with the present time

class PanelLock {
public:
    PanelLock() = default;
    explicit PanelLock(uint64_t lock) : m_lock(lock) {}
    PanelLock(PanelLock&& other) noexcept : m_lock(std::exchange(other.m_lock, 0)) {}
    PanelLock& operator=(PanelLock&& other) noexcept {
        std::swap(m_lock, other.m_lock);
        return *this;
    }
    ~PanelLock();

private:
    uint64_t m_lock = 0;
};

struct QueuedEventEntry {
    EventPtr event;
    uint64_t ref = 0;  // the source, as the registration knows it
    PanelLock lock;
    uint32_t sequence = 0, type = 0, time = 0;  // copies of the event's fields
    bool isAhead = false;
    // True: the event is dropped when it comes to the front.
    bool isFlushed = false;
    bool isLeftOut = false, isDiscarded = false, isNotHandled = false;  // for watchers
};

// The event structure that reads a queue, for watchers.
struct EventQueueReader {
    const DSHeader* program = nullptr;  // null for the queue of a registration
    const void* node = nullptr;
    uint32_t lookedFrom = 0;  // for the queue of a registration: the queue of the event structure that looked here last
    bool runs = false;
    std::string name;
    uint64_t context = 0;  // the context of the program, which may have gone
};

class EventQueue {
public:
    struct Front {
        EventD* data = nullptr;  // null for an empty queue
        uint64_t ref = UINT32_MAX;
    };
    Front Look(bool take);  // take: the caller handles the event from now on
    void GiveBack();        // the caller doesn't handle the event after all; it stays
    // The program that handles the event of a registration. Other programs may handle it, too, and go on when this one
    // is aborted.
    void NoteTaker(const DSHeader* program);
    void EndWithTaker(const DSHeader* program);
    // Ends the handling of the front event, which is removed. discard: the answer to a question; the next program is
    // asked then, or the action is carried out. waiter: a cell of the program with the element that goes on after that,
    // or null.
    void Done(bool discard = false, bool isAnswer = false, QE** waiter = nullptr, const DSHeader* program = nullptr);
    void AnswerIsCarriedOut(uint32_t sequence);
    bool HasLikeFront(int32_t count);  // whether so many events of the same kind wait behind the front
    void MarkFront(bool isLeftOut);    // for watchers: the program leaves the event out, or has no case for it

    void Put(const EventPtr& event, uint64_t ref, PanelLock lock = {});
    // Raises the occurrence for each event, also for those that wait already. kErrBadArg when the occurrence is known
    // already.
    MgErr Observe(MagicCookie occurrence);
    void Unobserve(MagicCookie occurrence);

private:
    friend class EventQueues;
    enum State { kInUse, kFree, kEnding };  // kEnding: ends when its front event has been handled
    struct Entries {                        // entries that are released when the lock is free
        std::vector<QueuedEventEntry> some;
        std::optional<std::deque<QueuedEventEntry>> all;
    };
    void DropFlushed(Entries* dropped);
    void End(Entries* dropped);
    void Leave(bool isHandled, Entries* dropped);  // for a program that handles the front event
    bool ForgetTaker(const DSHeader* program);

    std::mutex m_mutex;
    uint32_t m_id = 0;
    int32_t m_handlers = 0;
    std::vector<const DSHeader*> m_takers;  // some of the programs that handle the front event
    std::deque<QueuedEventEntry> m_entries;
    bool m_isHandled = false;   // a program is done with the front event: no other begins to handle it
    bool m_isAnswered = false;  // all programs are done with it, and their answer is on its way
    bool m_isMissed = false;    // somebody has looked meanwhile, and found nothing; holds until the queue is empty
    QE** m_waiter = nullptr;    // the waiter from Done, until the answer has been carried out
    std::vector<MagicCookie> m_observers;
    State m_state = kInUse;
    EventQueueReader m_reader;
};

MgErr AllocEventQueue(MagicCookie observer, uint32_t* id);
EventQueue* FindEventQueue(uint32_t id);  // null for an id that was never used; valid as long as the engine runs
// Destroys a queue with its registrations. isAborted: the program that handles the front event will never call Done.
void DestroyEventQueue(uint32_t id, bool isAborted = false);

struct EventKind {
    uint32_t source, type, flags;
    uint64_t ref;
    const ObjectHeap* heap = nullptr;  // for events of the interface, as in EventSource
    uint32_t uid = 0;
    bool operator==(const EventKind&) const = default;
};
class EventCallback;
struct EventRegistration {
    uint32_t queue;
    EventKind kind;
    bool on;
    uint64_t ref = 0;         // the source of events of the interface, as the program knows it
    bool locksPanel = false;  // locks the panel from each event until that has been handled
    std::shared_ptr<EventCallback> callback = nullptr;  // called for each event; the queue stays empty then
};
// Makes all changes in one step. Registering twice has no effect.
MgErr ChangeEventRegistrations(std::span<const EventRegistration> changes);
inline EventKind InterfaceEvent(const EventSource& source, uint32_t type) {
    return {kSourceInterface, type, source.kind, 0, source.heap, source.uid};
}

// Each move of the mouse asks whether an event is registered, and mostly it isn't: one look at a count tells that.
extern uint32_t gEventKindCounts[128];  // how many kinds of events with this hash are registered
inline uint32_t& EventKindCount(uint32_t source, uint32_t type) {
    return gEventKindCounts[(type ^ source) % 128];
}
inline bool MayBeRegistered(uint32_t source, uint32_t type) {
    return __builtin_expect(__atomic_load_n(&EventKindCount(source, type), __ATOMIC_RELAXED) != 0, 0);
}
bool FindEventRegistration(const EventKind& kind);
inline bool IsEventRegistered(const EventKind& kind) {
    return MayBeRegistered(kind.source, kind.type) && FindEventRegistration(kind);
}
inline bool IsEventRegistered(const EventSource& source, uint32_t type) {
    return MayBeRegistered(kSourceInterface, type) && FindEventRegistration(InterfaceEvent(source, type));
}
// For showing panels on other machines: the registrations of programs, one for each kind. While these are watched,
// EventRegistrationsChanged of events/Above.h is called.
std::vector<EventRegistration> EventRegistrationsOfPanel(const ObjectHeap* panel);
void WatchEventRegistrations(bool on);
// Whether programs have registered for events of the panel while they run. Such registrations end with the panel; those
// of event structures come back with it.
bool HasDynamicRegistrations(const ObjectHeap* panel);
void UnregisterVI(const ObjectHeap* panel);  // the panel goes, and nobody waits for its events any more
// Call it when a session of a kind that libraries define ends; ref: the session, as programs know it. Its events that
// nobody has handled yet are dropped.
void UnregisterSession(uint64_t ref);
// Call it when the VI's panel has come into memory: event structures that run already wait for its events from now on.
// For the UI thread.
MgErr RegisterLoadedPanel(const VirtualInstrument* vi);

// Delivers an event. True when a queue or a callback got it. Callbacks run before this returns, on this thread. A
// question goes only to the first one who has registered and hasn't been asked yet.
bool OccurEvent(const EventPtr& event);
void ForgetWaiter(QE** cell);  // cell: the waiter of EventQueue::Done, whose program ends

// Calls test for the events that wait in these queues, the newest first, but not for questions. Events for which it
// answers true are dropped.
using FlushTest = std::function<bool(uint32_t eventType, uint32_t time, uint64_t ref)>;
MgErr FlushEvents(std::span<const uint32_t> queues, const FlushTest& test, uint32_t* flushed);

void DisposeEventQueues();  // call it when the engine ends
