// What the sources of event queues share.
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
// What an event structure handles of its own panel. It is registered for while that is in memory.
struct EventsOfPanel {
    uint32_t queue;
    VirtualInstrument* vi;
    std::vector<EventRegistration> events;  // without what changes with the panel: its heap, and the references
};
struct EventOracle {
    // Taken before that of a queue, and shared by those who only look.
    std::shared_mutex mutex;
    std::deque<EventQueue> queues;  // none moves
    std::unordered_map<EventKind, std::vector<EventRegistrant>, HashEventKind> registrations;
    std::vector<std::shared_ptr<const EventsOfPanel>> ofPanels;  // by queue; null for those that have none
    std::atomic<uint32_t> sequence{0};
    std::atomic<uint64_t> mayBeFree{0};  // the first queue that may be; in the high half how often one has become free

    EventOracle() { queues.emplace_back(); }  // nobody gets 0
};
EventOracle& TheEventOracle();
MgErr StartEventsOfPanel(EventsOfPanel its);  // until the queue ends

// What needs to see into queues.
class EventQueues {
public:
    static MgErr Alloc(EventOracle& oracle, uint32_t* id);
    static void End(EventQueue& queue, bool isAborted);
    static MgErr Flush(EventOracle& oracle, std::span<const uint32_t> ids, const FlushTest& test, uint32_t* flushed);
    // The event that the caller has taken, also when others are done with it.
    static EventQueue::Front Taken(EventQueue& queue);
    static QE**& Waiter(EventQueue& queue) { return queue.m_waiter; }
    static std::mutex& Mutex(EventQueue& queue) { return queue.m_mutex; }
    static bool IsHandled(const EventQueue& queue) { return queue.m_handlers > 0; }  // the front
    static std::deque<QueuedEventEntry>& Entries(EventQueue& queue) { return queue.m_entries; }
    static EventQueueReader& Reader(EventQueue& queue) { return queue.m_reader; }
};

// Goes through several queues at once, in the order in which their events are delivered or the other way round. It
// holds all of them. Of a queue whose front is being handled that one may be left out.
class QueueCursors {
public:
    QueueCursors(std::span<EventQueue* const> queues, bool withHandled);  // each queue once; throws bad_alloc
    QueuedEventEntry* Next(uint32_t* place = nullptr);                    // null at the end; of the queue in the list
    QueuedEventEntry* NextNewest();

private:
    struct Cursor {
        std::unique_lock<std::mutex> hold;
        std::deque<QueuedEventEntry>::iterator front, back;  // what is left
    };
    std::vector<Cursor> m_cursors;
};

// For whoever watches the queues.
extern std::atomic<MagicCookie> gEventWatcher;                    // 0: nobody
void RecordEvent(uint32_t queue, const QueuedEventEntry& entry);  // which leaves it
void TellEventWatcher();
inline bool AreEventsWatched() {
    return gEventWatcher.load(std::memory_order_relaxed);
}
