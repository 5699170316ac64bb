// Declarations that the sources of event queues share.
#pragma once
#include <atomic>
#include <shared_mutex>
#include <unordered_map>

#include "events/ProgramEvents.h"

struct EventRegistrant {
    uint32_t queue;
    uint64_t ref;
    bool locksPanel;
    std::shared_ptr<EventCallback> callback;
};
struct HashEventKind {
    size_t operator()(const EventKind& kind) const {
        uint64_t hash = (kind.ref ^ uint64_t{kind.type} << 32 ^ kind.source) * 0x9E3779B97F4A7C15;
        hash = (hash ^ hash >> 32 ^ reinterpret_cast<uintptr_t>(kind.heap) ^ uint64_t{kind.uid} << 48) *
               0x9E3779B97F4A7C15;
        return hash ^ hash >> 32 ^ kind.flags;
    }
};
// The events of its own panel that an event structure handles. They are registered while the panel is in memory.
struct EventsOfPanel {
    uint32_t queue;
    VirtualInstrument* vi;
    // Without the fields that change with the panel: its heap and the references.
    std::vector<EventRegistration> events;
};
struct EventOracle {
    // Taken before the mutex of a queue, and shared by those who only read.
    std::shared_mutex mutex;
    std::deque<EventQueue> queues;  // a deque, since queues must not move
    std::unordered_map<EventKind, std::vector<EventRegistrant>, HashEventKind> registrations;
    std::vector<std::shared_ptr<const EventsOfPanel>> ofPanels;  // by the number of the queue; null for queues without
    std::atomic<uint32_t> sequence{0};
    // The first queue that may be free; the high half counts how often a queue has become free.
    std::atomic<uint64_t> mayBeFree{0};

    EventOracle() { queues.emplace_back(); }  // the number 0 is for no queue
};
EventOracle& TheEventOracle();
MgErr StartEventsOfPanel(EventsOfPanel its);  // they end with the queue

// Access to the private parts of queues.
class EventQueues {
public:
    static MgErr Alloc(EventOracle& oracle, uint32_t* id);
    static void End(EventQueue& queue, bool isAborted);
    static MgErr Flush(EventOracle& oracle, std::span<const uint32_t> ids, const FlushTest& test, uint32_t* flushed);
    // The event that the caller handles, also when all others are done with it.
    static EventQueue::Front Taken(EventQueue& queue);
    static QE**& Waiter(EventQueue& queue) { return queue.m_waiter; }
    static std::mutex& Mutex(EventQueue& queue) { return queue.m_mutex; }
    // Whether somebody handles the front event.
    static bool IsHandled(const EventQueue& queue) { return queue.m_handlers > 0; }
    static std::deque<QueuedEventEntry>& Entries(EventQueue& queue) { return queue.m_entries; }
    static EventQueueReader& Reader(EventQueue& queue) { return queue.m_reader; }
};

// Goes through several queues at once, in the order in which their events are delivered or the other way round. All
// these queues are locked meanwhile. Front events that are being handled can be left out.
class QueueCursors {
public:
    // Each queue may be listed once; throws bad_alloc.
    QueueCursors(std::span<EventQueue* const> queues, bool withHandled);
    // Null at the end; *place: which of the queues it is in.
    QueuedEventEntry* Next(uint32_t* place = nullptr);
    QueuedEventEntry* NextNewest();

private:
    struct Cursor {
        std::unique_lock<std::mutex> hold;
        std::deque<QueuedEventEntry>::iterator front, back;  // the events that are left
    };
    std::vector<Cursor> m_cursors;
};

// For watching the queues.
extern std::atomic<MagicCookie> gEventWatcher;                    // 0: nobody
void RecordEvent(uint32_t queue, const QueuedEventEntry& entry);  // call it when the event leaves the queue
void TellEventWatcher();
inline bool AreEventsWatched() {
    return gEventWatcher.load(std::memory_order_relaxed);
}
