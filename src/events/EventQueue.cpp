/*
 * Delivers events to queues and lets several handlers share the front of a queue. Registrations
 * lead from a kind of event to queue ids; OccurEvent finds the kind, numbers the event and puts
 * the same shared object into each of those queues, which signal their observers. A reader calls
 * Look, with take to hold the front in place, and then Done or GiveBack once per take. Flushed
 * entries are only marked, and leave when they reach the front. The oracle's mutex is taken before
 * a queue's, and dropped events are destroyed after the queue's is released.
 */
#include "events/EventQueue.h"

#include <algorithm>
#include <shared_mutex>
#include <unordered_map>

#include "mgcore/DebugStream.h"
#include "qxrt/Events.h"
#include "qxrt/Time.h"

namespace {

// Flush passes over events that have this bit in their type.
constexpr uint32_t kMayBeRefused = 0x80000000;

struct HashKind {
    // The shifts bring the upper half of each product down, since a multiplication carries
    // differences only upwards.
    size_t operator()(const EventKind& kind) const {
        uint64_t hash = (kind.ref ^ uint64_t{kind.type} << 32 ^ kind.source) * 0x9E3779B97F4A7C15;
        hash = (hash ^ hash >> 32 ^ reinterpret_cast<uintptr_t>(kind.heap) ^ uint64_t{kind.uid} << 48) *
               0x9E3779B97F4A7C15;
        return hash ^ hash >> 32 ^ kind.flags;
    }
};
struct Oracle {
    // Taken before that of a queue, and shared by those who only look.
    std::shared_mutex mutex;
    // FindEventQueue hands out pointers that are used without the oracle's lock, so elements must
    // stay in place when the container grows.
    std::deque<EventQueue> queues;  // none moves
    // Whoever removes the last queue of a kind erases the kind as well, since IsEventRegistered
    // and OccurEvent go by its presence alone.
    std::unordered_map<EventKind, std::vector<uint32_t>, HashKind> registrations;
    uint32_t sequence = 0;

    Oracle() { queues.emplace_back(); }  // nobody gets 0
};
Oracle& TheOracle() {
    static Oracle& oracle = *new Oracle;  // programs may still run while the process ends
    return oracle;
}

bool IsAhead(Event& event) {
    return event.Data().options & kAheadOfOthers;
}

// Whether a comes before b.
bool IsOlder(Event& a, Event& b) {
    // Being ahead outweighs the number: event 9 that is ahead comes before event 5 that isn't.
    if (IsAhead(a) != IsAhead(b)) return IsAhead(a);
    return MillisecCmp(a.Data().sequence, b.Data().sequence) < 0;
}

// The caller holds the oracle's lock exclusively. An unknown kind or queue is no error.
void Unregister(Oracle& oracle, uint32_t queue, const EventKind& kind) {
    const auto found = oracle.registrations.find(kind);
    if (found == oracle.registrations.end()) return;
    std::erase(found->second, queue);
    if (found->second.empty()) oracle.registrations.erase(found);
}

}  // namespace

// What those functions do that need to see into queues.
class EventQueues {
public:
    static MgErr Alloc(Oracle& oracle, uint32_t* id) {
        const std::unique_lock lock(oracle.mutex);
        auto queue = std::find_if(oracle.queues.begin(), oracle.queues.end(), [](EventQueue& one) {
            const std::lock_guard hold(one.m_mutex);
            return one.m_state == EventQueue::kFree;
        });
        if (queue == oracle.queues.end()) {
            oracle.queues.emplace_back();
            // Growing a deque invalidates its iterators, so this one is fetched anew; references
            // to queues stay good.
            queue = oracle.queues.end() - 1;
        }
        const std::lock_guard hold(queue->m_mutex);
        queue->m_state = EventQueue::kInUse;
        *id = static_cast<uint32_t>(queue - oracle.queues.begin());
        return kErrNone;
    }
    // While somebody handles the front, its data must last: of 4 entries 3 go, and kEnding keeps
    // new ones out until Finish ends the queue with the last handler.
    static void End(EventQueue& queue) {
        std::vector<EventPtr> dropped;  // goes without the lock
        const std::lock_guard hold(queue.m_mutex);
        queue.m_observers.clear();
        if (queue.m_handlers && !queue.m_entries.empty()) {
            DbgMsg(kDPrintf) << "WARNING: destroying QueueObject with numHandlers==" << queue.m_handlers << " (> 0)";
            queue.m_state = EventQueue::kEnding;
            while (queue.m_entries.size() > 1) {
                dropped.push_back(std::move(queue.m_entries.back().event));
                queue.m_entries.pop_back();
            }
        } else {
            queue.End(&dropped);
        }
    }
    static int32_t Flush(Oracle& oracle, std::span<const uint32_t> ids, const FlushTest& test) {
        const std::unique_lock lock(oracle.mutex);  // so that nobody else holds several queues
        std::vector<EventQueue*> queues;
        for (const uint32_t id : ids) {
            EventQueue* const queue = id < oracle.queues.size() ? &oracle.queues[id] : nullptr;
            // An id that is given twice must count once, because locking the same mutex again
            // below would hang.
            if (queue && std::find(queues.begin(), queues.end(), queue) == queues.end()) queues.push_back(queue);
        }
        std::vector<std::unique_lock<std::mutex>> holds;
        std::vector<EventQueue::Entry*> entries;
        for (EventQueue* const queue : queues) {
            holds.emplace_back(queue->m_mutex);
            // With a handler at work i starts at 1, which spares the front.
            for (size_t i = queue->m_handlers > 0; i < queue->m_entries.size(); i++)
                if (!queue->m_entries[i].isFlushed) entries.push_back(&queue->m_entries[i]);
        }
        // Sorts backwards, so the test sees the newest first: 5, 7 and 9 come as 9, 7 and 5, and
        // events that are ahead come last.
        std::stable_sort(entries.begin(), entries.end(), [](const EventQueue::Entry* a, const EventQueue::Entry* b) {
            return IsOlder(*b->event, *a->event);
        });
        int32_t count = 0;
        for (EventQueue::Entry* const entry : entries) {
            const EventD& data = entry->event->Data();
            uint32_t type = 0;
            EventToEventTypeEnum(static_cast<int32_t>(data.type), &type);
            // The test runs while the oracle and these queues are locked, so it must not call
            // functions that lock them again.
            if (data.type & kMayBeRefused || !test(type, data.time, entry->ref)) continue;
            // Taking the entry out here would spoil the other pointers in entries; DropFlushed
            // removes it later.
            entry->isFlushed = true;
            count++;
        }
        return count;
    }
};

// For callers that hold m_mutex. Stops at the first entry without the mark, so marked ones behind
// it wait their turn.
void EventQueue::DropFlushed(std::vector<EventPtr>* dropped) {
    while (!m_handlers && !m_entries.empty() && m_entries.front().isFlushed) {
        dropped->push_back(std::move(m_entries.front().event));
        m_entries.pop_front();
    }
}

void EventQueue::End(std::vector<EventPtr>* dropped) {
    for (Entry& entry : m_entries) dropped->push_back(std::move(entry.event));
    m_entries.clear();
    m_handlers = 0;
    m_state = kFree;
}

// Several callers may take the same front. The pointer in the answer doesn't keep the event alive;
// only a take holds it in the queue until Finish.
EventQueue::Front EventQueue::Look(bool take) {
    std::vector<EventPtr> dropped;
    const std::lock_guard hold(m_mutex);
    DropFlushed(&dropped);
    if (m_entries.empty() || m_entries.front().isFlushed) return {};
    m_handlers += take;
    return {&m_entries.front().event->Data(), m_entries.front().ref};
}

void EventQueue::GiveBack() {
    Finish(false);
}
void EventQueue::Done() {
    Finish(true);
}

// The last handler decides. With two, the first Done lowers m_handlers from 2 to 1 and the second
// removes the event; if the second gives it back instead, it stays for the next Look. Without a
// handler nothing is removed.
void EventQueue::Finish(bool isHandled) {
    std::vector<EventPtr> dropped;
    const std::lock_guard hold(m_mutex);
    if (isHandled && m_handlers == 1 && !m_entries.empty()) {
        dropped.push_back(std::move(m_entries.front().event));
        m_entries.pop_front();
    }
    if (m_handlers) m_handlers--;
    if (!m_handlers && m_state == kEnding) End(&dropped);
}

int32_t EventQueue::CountLikeFront() {
    const std::lock_guard hold(m_mutex);
    if (m_entries.empty()) return 0;
    const EventD& front = m_entries.front().event->Data();
    // The front itself isn't counted: with two more like it the answer is 2.
    return static_cast<int32_t>(std::count_if(m_entries.begin() + 1, m_entries.end(), [&front](const Entry& entry) {
        const EventD& one = entry.event->Data();
        return one.heap == front.heap && one.uid == front.uid && one.flags == front.flags &&
               one.source == front.source && one.type == front.type;
    }));
}

void EventQueue::Put(const EventPtr& event, uint64_t ref) {
    const std::lock_guard hold(m_mutex);
    // A queue that has ended or is ending takes nothing, and the caller isn't told.
    if (m_state != kInUse) return;
    auto place = m_entries.end();
    if (IsAhead(*event)) {
        // Those ahead keep their order among themselves: with 1 in hand, 2 ahead and 3 plain, a
        // new 4 that is ahead goes between 2 and 3.
        place = m_entries.begin() + (m_handlers > 0 && !m_entries.empty());  // the handled one keeps its place
        while (place != m_entries.end() && IsAhead(*place->event)) ++place;
    }
    m_entries.insert(place, Entry{event, ref});
    for (const MagicCookie observer : m_observers) Occur(observer);
}

MgErr EventQueue::Observe(MagicCookie occurrence) {
    const std::lock_guard hold(m_mutex);
    if (std::find(m_observers.begin(), m_observers.end(), occurrence) != m_observers.end()) return kErrBadArg;
    m_observers.push_back(occurrence);
    // Makes up for what came earlier, so the observer is signalled once for each entry already
    // there.
    for (size_t i = 0; i < m_entries.size(); i++) Occur(occurrence);
    return kErrNone;
}

void EventQueue::Unobserve(MagicCookie occurrence) {
    const std::lock_guard hold(m_mutex);
    std::erase(m_observers, occurrence);
}

MgErr AllocEventQueue(MagicCookie observer, uint32_t* id) try {
    const MgErr err = EventQueues::Alloc(TheOracle(), id);
    return err || !observer ? err : FindEventQueue(*id)->Observe(observer);
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

// Doesn't look at the state, so a free queue is found too. The pointer is good until
// DisposeEventQueues.
EventQueue* FindEventQueue(uint32_t id) {
    Oracle& oracle = TheOracle();
    const std::shared_lock lock(oracle.mutex);
    return id && id < oracle.queues.size() ? &oracle.queues[id] : nullptr;
}

// Registrations go first, so that OccurEvent puts nothing more into the queue. The inner block
// must end before FindEventQueue, which locks the same mutex.
void DestroyEventQueue(uint32_t id) {
    Oracle& oracle = TheOracle();
    {
        const std::unique_lock lock(oracle.mutex);
        for (auto one = oracle.registrations.begin(); one != oracle.registrations.end();) {
            std::erase(one->second, id);
            one = one->second.empty() ? oracle.registrations.erase(one) : std::next(one);
        }
    }
    if (EventQueue* const queue = FindEventQueue(id)) EventQueues::End(*queue);
}

// One lock covers the whole list, so no event arrives between two changes. When memory runs out,
// the changes made before stay. Ids to register must come from AllocEventQueue, as OccurEvent uses
// them directly as indexes.
MgErr ChangeEventRegistrations(std::span<const EventRegistration> changes) try {
    Oracle& oracle = TheOracle();
    const std::unique_lock lock(oracle.mutex);
    for (const EventRegistration& change : changes) {
        if (!change.on) {
            Unregister(oracle, change.queue, change.kind);
            continue;
        }
        std::vector<uint32_t>& queues = oracle.registrations[change.kind];
        // Listed twice, the queue would get each event twice.
        if (std::find(queues.begin(), queues.end(), change.queue) == queues.end()) queues.push_back(change.queue);
    }
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

// Only registrations go; events that already wait in queues stay there.
void UnregisterVI(const ObjectHeap* panel) {
    Oracle& oracle = TheOracle();
    const std::unique_lock lock(oracle.mutex);
    std::erase_if(oracle.registrations, [panel](const auto& one) { return one.first.heap == panel; });
}

bool IsEventRegistered(const EventKind& kind) {
    Oracle& oracle = TheOracle();
    const std::shared_lock lock(oracle.mutex);
    return oracle.registrations.contains(kind);
}

bool IsEventRegistered(const EventSource& source, uint32_t type) {
    return IsEventRegistered(InterfaceEvent(source, type));
}

// The kind of the source becomes the flags, by which registrations are matched. The sequence stays
// 0 until OccurEvent gives a number.
EventD MakeEventD(const EventSource& source, uint32_t type) {
    EventD data = {};
    data.heap = source.heap;
    data.uid = source.uid;
    data.flags = source.kind;
    data.type = type;
    data.time = MilliSecs();
    return data;
}

bool OccurEvent(const EventPtr& event) {
    Oracle& oracle = TheOracle();
    EventD& data = event->Data();
    EventKind kind{data.source, data.type, data.flags, data.ref};
    // Must agree with the kind that was registered: interface events go by heap and uid with a ref
    // of 0, others by their ref. The queues still get the event's own ref.
    if (data.source == kSourceInterface)
        kind = {data.source, data.type, data.flags, 0, static_cast<const ObjectHeap*>(data.heap), data.uid};
    const std::unique_lock lock(oracle.mutex);  // events stand in their queues in the order of their numbers
    const auto found = oracle.registrations.find(kind);
    if (found == oracle.registrations.end()) return false;
    // Set before the first Put, as a reader may look at the event at once. An event that nobody
    // registered for uses up no number.
    data.sequence = oracle.sequence++;
    for (const uint32_t queue : found->second) oracle.queues[queue].Put(event, data.ref);
    return true;
}

int32_t FlushEvents(std::span<const uint32_t> queues, const FlushTest& test) {
    return EventQueues::Flush(TheOracle(), queues, test);
}

// Pointers from FindEventQueue end here, so no reader may still use one. The numbering of events
// goes on.
void DisposeEventQueues() {
    Oracle& oracle = TheOracle();
    const std::unique_lock lock(oracle.mutex);
    oracle.registrations.clear();
    oracle.queues.clear();
    oracle.queues.emplace_back();
}
