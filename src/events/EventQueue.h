// Events on their way to the programs that wait for them. Each event structure has a queue, and so has each set of
// events that a program registers for while it runs. A registration leads the events of one kind into a queue.
//
// The event at the front of a queue stays there while a program handles it.
#pragma once
#include <cstddef>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "qxrt/Occurrences.h"

constexpr uint32_t kTimeoutEvent = 0x40000001, kUserEventCode = 1000;
enum : uint32_t { kSourceInterface = 0, kSourceUserEvent = 25 };    // EventD::source
enum : uint32_t { kOfApplication = 1, kOfVI = 2, kOfControl = 4 };  // EventD::flags
constexpr uint32_t kAheadOfOthers = 4;                              // EventD::options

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
    uint64_t ref;     // of a user event, its refnum
};
static_assert(sizeof(EventD) == 72 && offsetof(EventD, ref) == 64);

class Event {
public:
    virtual ~Event() = default;
    virtual EventD& Data() = 0;
};
using EventPtr = std::shared_ptr<Event>;

// Of whom events of the interface are: a control, a panel, or the application.
class ObjectHeap;
struct EventSource {
    ObjectHeap* heap = nullptr;  // of the panel; null for the application
    uint32_t uid = 0;            // of the control; 0 for the panel itself
    uint32_t kind = kOfApplication;
    bool operator==(const EventSource&) const = default;
};
EventD MakeEventD(const EventSource& source, uint32_t type);  // that happens now

class EventQueue {
public:
    struct Front {
        EventD* data = nullptr;  // null for an empty queue
        uint64_t ref = UINT32_MAX;
    };
    Front Look(bool take);  // taking it means to handle it
    void GiveBack();        // takes back one taking; the event stays
    void Done();            // the handled one goes
    int32_t CountLikeFront();

    void Put(const EventPtr& event, uint64_t ref);
    // The occurrence is raised for each event, also for those that wait already. 1 when it is known.
    MgErr Observe(MagicCookie occurrence);
    void Unobserve(MagicCookie occurrence);

private:
    friend class EventQueues;
    struct Entry {
        EventPtr event;
        uint64_t ref;
        bool isFlushed = false;
    };
    enum State { kInUse, kFree, kEnding };  // ending: when its front event has been handled
    void DropFlushed(std::vector<EventPtr>* dropped);
    void End(std::vector<EventPtr>* dropped);
    void Finish(bool isHandled);

    std::mutex m_mutex;
    int32_t m_handlers = 0;
    std::deque<Entry> m_entries;
    std::vector<MagicCookie> m_observers;
    State m_state = kInUse;
};

MgErr AllocEventQueue(MagicCookie observer, uint32_t* id);
EventQueue* FindEventQueue(uint32_t id);  // null for an id that no queue ever had; valid as long as the engine runs
void DestroyEventQueue(uint32_t id);      // with its registrations

struct EventKind {
    uint32_t source, type, flags;
    uint64_t ref;
    const ObjectHeap* heap = nullptr;  // as in EventSource, for the interface's events
    uint32_t uid = 0;
    bool operator==(const EventKind&) const = default;
};
struct EventRegistration {
    uint32_t queue;
    EventKind kind;
    bool on;
};
// All of them as one step. Twice the same is once.
MgErr ChangeEventRegistrations(std::span<const EventRegistration> changes);
bool IsEventRegistered(const EventKind& kind);
bool IsEventRegistered(const EventSource& source, uint32_t type);
inline EventKind InterfaceEvent(const EventSource& source, uint32_t type) {
    return {kSourceInterface, type, source.kind, 0, source.heap, source.uid};
}
void UnregisterVI(const ObjectHeap* panel);  // which goes: nobody waits for its events any more
bool OccurEvent(const EventPtr& event);      // whether a queue got it

// Asks about the events that wait in these queues, the newest first, but not about those that may still be refused.
// What is answered true goes.
using FlushTest = std::function<bool(uint32_t eventType, uint32_t time, uint64_t ref)>;
int32_t FlushEvents(std::span<const uint32_t> queues, const FlushTest& test);

void DisposeEventQueues();  // when the engine ends
