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
constexpr uint32_t kIsQuestion = 0x80000000;                                                // bit of EventD::type
enum : uint32_t { kSourceInterface = 0, kSourceNotifier = 17, kSourceUserEvent = 25 };      // EventD::source
enum : uint32_t { kOfApplication = 1, kOfVI = 2, kOfControl = 4 };                          // EventD::flags
enum : uint32_t { kOfAnyApplication = 1, kAlsoOfMainApplication = 2, kAheadOfOthers = 4 };  // EventD::options

// What compiled code reads of an event. What its kind has besides follows.
struct EventD {
    void* heap;  // with the object that it happened to; null for events without one
    uint32_t uid, reserved;
    uint32_t flags, options;
    void (*callback)(void* argument);  // called when it has been handled
    void* callbackArgument;
    uint32_t sequence;
    uint32_t source, type;
    uint32_t time;    // as MilliSecs
    uint32_t unused;  // 0
    uint64_t ref;     // by which the program knows the source
};
static_assert(sizeof(EventD) == 72 && offsetof(EventD, ref) == 64);

inline bool IsQuestion(const EventD& event) {
    return event.source == kSourceInterface && event.type & kIsQuestion;
}

// What the user wants to do, while programs are asked about it. One of its functions is called, unless the program ends
// before it has answered: then nothing happens. Whoever raises questions derives from it. For the UI thread; the panel
// may be gone by then.
class FilterEventData {
public:
    FilterEventData();
    virtual ~FilterEventData() = default;
    FilterEventData(const FilterEventData&) = delete;
    FilterEventData& operator=(const FilterEventData&) = delete;
    virtual void CarryOut(EventD& answer) = 0;  // the event, as the programs have left it
    virtual void Refuse(EventD&) {}
    bool IsWithinTracking() const { return m_isWithinTracking; }  // it was asked while the mouse was held

private:
    const bool m_isWithinTracking;
};

class Event;
using EventPtr = std::shared_ptr<Event>;

class Event {
public:
    virtual ~Event();  // on any thread; its action goes on the UI thread
    virtual EventD& Data() = 0;
    const EventD& Data() const { return const_cast<Event*>(this)->Data(); }
    // The same once more, for programs that know its source by another reference. Null when there is no other.
    virtual EventPtr Copy() const { return nullptr; }
    // The types of what follows the header: an item of gEventDataTDs, or -1 for events with one value.
    virtual int32_t Slot() const { return -1; }
    virtual std::pair<TDImpPtr, void*> Value() const { return {}; }

    std::unique_ptr<FilterEventData> action;  // of a question
    std::vector<uint32_t> askedQueues;        // whose programs have the question, or have answered it
    uint64_t raisersRef = 0;                  // EventD::ref, before it became that of a program
};

// Of whom events of the interface are: a control, a panel, or the application.
class ObjectHeap;
struct EventSource {
    ObjectHeap* heap = nullptr;  // of the panel; null for the application
    uint32_t uid = 0;            // of the control; 0 for the panel itself
    uint32_t kind = kOfApplication;
    bool operator==(const EventSource&) const = default;
};
EventD MakeEventD(const EventSource& source, uint32_t type);  // that happens now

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
    uint64_t ref = 0;  // by which the registration knows the source
    PanelLock lock;
    uint32_t sequence = 0, type = 0, time = 0;  // of the event
    bool isAhead = false;
    bool isFlushed = false;                                             // it goes when it comes to the front
    bool isLeftOut = false, isDiscarded = false, isNotHandled = false;  // for whoever watches
};

// Which event structure reads a queue, for whoever watches.
struct EventQueueReader {
    const DSHeader* program = nullptr;  // null for the queue of a registration
    const void* node = nullptr;
    uint32_t lookedFrom = 0;  // of a registration: the queue of the event structure that looked here last
    bool runs = false;
    std::string name;
    uint64_t context = 0;  // of the program, which may have gone
};

class EventQueue {
public:
    struct Front {
        EventD* data = nullptr;  // null for an empty queue
        uint64_t ref = UINT32_MAX;
    };
    Front Look(bool take);  // taking it means to handle it
    void GiveBack();        // takes back one taking; the event stays
    // Whose program has taken the event of a registration: others may read that, too, and go on when it is aborted.
    void NoteTaker(const DSHeader* program);
    void EndWithTaker(const DSHeader* program);
    // The handled one goes. discard: the answer to a question, of which others are asked now, or which is carried out.
    // waiter: a cell of the program that may hold what goes on after that.
    void Done(bool discard = false, bool isAnswer = false, QE** waiter = nullptr, const DSHeader* program = nullptr);
    void AnswerIsCarriedOut(uint32_t sequence);
    int32_t CountLikeFront();
    void MarkFront(bool isLeftOut);  // for whoever watches: the program leaves it out, or has no case for it

    void Put(const EventPtr& event, uint64_t ref, PanelLock lock = {});
    // The occurrence is raised for each event, also for those that wait already. 1 when it is known.
    MgErr Observe(MagicCookie occurrence);
    void Unobserve(MagicCookie occurrence);

private:
    friend class EventQueues;
    enum State { kInUse, kFree, kEnding };  // ending: when its front event has been handled
    struct Entries {                        // that go when the lock is free
        std::vector<QueuedEventEntry> some;
        std::optional<std::deque<QueuedEventEntry>> all;
    };
    void DropFlushed(Entries* dropped);
    void End(Entries* dropped);
    void Leave(bool isHandled, Entries* dropped);  // one of those who handle the front
    bool ForgetTaker(const DSHeader* program);

    std::mutex m_mutex;
    uint32_t m_id = 0;
    int32_t m_handlers = 0;
    std::vector<const DSHeader*> m_takers;  // some of the handlers
    std::deque<QueuedEventEntry> m_entries;
    bool m_isHandled = false;   // somebody is done with the front: nobody starts with it any more
    bool m_isAnswered = false;  // all are, and what they have answered is on its way
    bool m_isMissed = false;    // somebody looked meanwhile, and has seen nothing
    QE** m_waiter = nullptr;    // of Done, until the answer has been carried out
    std::vector<MagicCookie> m_observers;
    State m_state = kInUse;
    EventQueueReader m_reader;
};

MgErr AllocEventQueue(MagicCookie observer, uint32_t* id);
EventQueue* FindEventQueue(uint32_t id);  // null for an id that no queue ever had; valid as long as the engine runs
// With its registrations. isAborted: the program that handled its front event will not say so any more.
void DestroyEventQueue(uint32_t id, bool isAborted = false);

struct EventKind {
    uint32_t source, type, flags;
    uint64_t ref;
    const ObjectHeap* heap = nullptr;  // as in EventSource, for the interface's events
    uint32_t uid = 0;
    bool operator==(const EventKind&) const = default;
};
class EventCallback;
struct EventRegistration {
    uint32_t queue;
    EventKind kind;
    bool on;
    uint64_t ref = 0;         // by which the program knows the source of the interface's events
    bool locksPanel = false;  // from the event until it has been handled
    std::shared_ptr<EventCallback> callback = nullptr;  // called for each; the queue stays empty
};
// All of them as one step. Twice the same is once.
MgErr ChangeEventRegistrations(std::span<const EventRegistration> changes);
inline EventKind InterfaceEvent(const EventSource& source, uint32_t type) {
    return {kSourceInterface, type, source.kind, 0, source.heap, source.uid};
}

// Each move of the mouse asks, and mostly nobody wants to know: that takes one look at a count.
extern uint32_t gEventKindCounts[128];  // of the kinds that somebody has registered for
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
// For those who show panels on other machines: what programs have registered for, once for each kind. While they watch,
// EventRegistrationsChanged of events/Above.h is called.
std::vector<EventRegistration> EventRegistrationsOfPanel(const ObjectHeap* panel);
void WatchEventRegistrations(bool on);
void UnregisterVI(const ObjectHeap* panel);  // which goes: nobody waits for its events any more
// A session of a kind that libraries define ends; ref is what programs know it by. What has happened to it, and nobody
// has handled yet, is forgotten.
void UnregisterSession(uint64_t ref);
// Its panel has come into memory: event structures that run already wait for its events from now on. For the UI thread.
MgErr RegisterLoadedPanel(const VirtualInstrument* vi);

// Whether somebody got it: a queue or a callback. Callbacks run meanwhile, on this thread. A question goes to the first
// who has registered and hasn't been asked yet.
bool OccurEvent(const EventPtr& event);
void ForgetWaiter(QE** cell);  // that EventQueue::Done was given: its program ends

// Asks about the events that wait in these queues, the newest first, but not about questions. What is answered true
// goes.
using FlushTest = std::function<bool(uint32_t eventType, uint32_t time, uint64_t ref)>;
MgErr FlushEvents(std::span<const uint32_t> queues, const FlushTest& test, uint32_t* flushed);

void DisposeEventQueues();  // when the engine ends
