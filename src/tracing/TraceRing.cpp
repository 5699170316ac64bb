/*
 * Keeps trace records in two rings, so that threads can write without a mutex while one ring is
 * being read. Write counts itself in at the current ring, claims consecutive slots and fills them.
 * Harvest makes the other ring current, waits until the old one has no writers, and copies what
 * was added since its last harvest. A null current ring means that tracing is off. Places only
 * grow, and their remainder by the number of slots picks the slot, so new records overwrite the
 * oldest.
 */
#include "tracing/TraceRing.h"

#include <sched.h>

#include <algorithm>
#include <climits>
#include <cstring>

#include "mgcore/CPUInformation.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Settings.h"
#include "qxrt/Threads.h"
#include "qxrt/Time.h"

static uint32_t Allowed(uint32_t slots) {
    constexpr uint32_t kMost = INT32_MAX / sizeof(TraceSlot);
    if (slots <= kMost) return slots;
    DbgMsg(kDWarnInternal) << "Tried to set trace buffer size > INT32_MAX.";
    return kMost;
}

DoubleBufferedTraceWithoutMutex::DoubleBufferedTraceWithoutMutex(uint32_t slots) : m_slots(Allowed(slots)) {
    for (Ring& ring : m_rings) ring.slots = std::make_unique<Slot[]>(m_slots);
}

// The ring must no longer be current, or new writers could keep this waiting. Late threads may
// still count themselves briefly, then notice the change and leave.
void DoubleBufferedTraceWithoutMutex::WaitForWriters(const Ring& ring) const {
    for (const Ring::Writers& group : ring.writers)
        while (group.count) ThSleep(1);
}

void DoubleBufferedTraceWithoutMutex::Enable() {
    Ring* none = nullptr;
    // Exchanges only if no ring is current, so enabling twice doesn't disturb running writers.
    m_current.compare_exchange_strong(none, &m_rings[0]);
}

void DoubleBufferedTraceWithoutMutex::Disable() {
    m_current = nullptr;
    for (Ring& ring : m_rings) {
        WaitForWriters(ring);
        // Marks everything as read and clears the headers, so that no old record turns up after
        // enabling again.
        ring.harvested = ring.claimed;
        for (uint32_t i = 0; i < m_slots; i++) ring.slots[i].words[0].store(0, std::memory_order_relaxed);
    }
}

void DoubleBufferedTraceWithoutMutex::Write(uint32_t header, const void* payload, uint32_t size) {
    constexpr uint16_t kUnknownThread = 2048;
    // A record is cut to leave at least one slot of the ring, so it can't overwrite its own
    // beginning.
    size = std::min<uint64_t>(size, (m_slots - 1) * uint64_t{TraceSlot::kPayload});
    const uint64_t slots = std::max(1u, (size + TraceSlot::kPayload - 1) / TraceSlot::kPayload);
    TraceSlot slot = {};
    const ThThread thread = ThGetCurrentThreadRec();  // null for threads that the engine hasn't started
    slot.thread = thread ? static_cast<uint16_t>(ThThreadGetIndex(thread)) : kUnknownThread;
    slot.processor = static_cast<uint8_t>(GetSetting("KWT.useCPUID") ? GetCurrentProcessorID(1)
                                                                     : static_cast<uint32_t>(sched_getcpu()));
    // The time is taken before the slots are claimed, so records of different threads may lie in
    // another order than their times.
    PackedElapsedNow(&slot.time);

    // Counts this thread as a writer of the current ring. Harvesting exchanges the ring first and then waits for its
    // writers, so the ring must still be current after counting.
    Ring* ring = m_current;
    std::atomic<uint32_t>* writers;
    for (;;) {
        if (!ring) return;
        writers = &ring->writers[slot.thread % Ring::kGroups].count;
        // Counting and rereading m_current need the default sequential order. With a weaker one,
        // this thread could miss the exchange while the harvest misses the count.
        ++*writers;
        Ring* const now = m_current;
        if (now == ring) break;
        --*writers;
        ring = now;
    }
    // Claims all slots of the record at once, so they are neighbours: in a ring of 8, place 7 with
    // two slots uses slots 7 and 0.
    const uint64_t place = ring->claimed.fetch_add(slots, std::memory_order_relaxed);
    const auto* bytes = static_cast<const uint8_t*>(payload);
    for (uint64_t i = 0; i < slots; i++) {
        const uint32_t part = std::min(size, TraceSlot::kPayload);
        slot.header = i ? TraceSlot::kContinues : header;
        slot.link = i + 1 < slots ? uint32_t{sizeof slot} : 0;
        std::memcpy(slot.payload, bytes, part);
        std::memset(slot.payload + part, 0, TraceSlot::kPayload - part);
        bytes += part;
        size -= part;
        uint64_t words[kWords];
        std::memcpy(words, &slot, sizeof slot);
        Slot& to = ring->slots[(place + i) % m_slots];
        for (uint32_t word = 0; word < kWords; word++) to.words[word].store(words[word], std::memory_order_relaxed);
    }
    // Pairs with the loads in WaitForWriters: who sees the count fall also sees the words written
    // before.
    writers->fetch_sub(1, std::memory_order_release);
}

std::vector<TraceSlot> DoubleBufferedTraceWithoutMutex::Harvest(bool* overflowed) {
    std::vector<TraceSlot> records;
    *overflowed = false;
    Ring* const ring = m_current;
    if (!ring) return records;
    Ring* expected = ring;
    // Picks the other ring: index 1 if the first is current, else 0. If the current ring has
    // changed meanwhile, nothing is harvested.
    if (!m_current.compare_exchange_strong(expected, &m_rings[ring == m_rings])) return records;
    WaitForWriters(*ring);
    // With 100 slots, 250 harvested and 400 claimed, 150 slots were written; places 300 to 399 are
    // kept and the overflow is reported. The first one kept may continue a lost record.
    const uint64_t end = ring->claimed, written = end - ring->harvested;
    const uint64_t kept = std::min<uint64_t>(written, m_slots);
    *overflowed = written > m_slots;
    ring->harvested = end;
    records.reserve(kept);
    for (uint64_t place = end - kept; place < end; place++) {
        Slot& slot = ring->slots[place % m_slots];
        uint64_t words[kWords];
        for (uint32_t word = 0; word < kWords; word++) words[word] = slot.words[word].load(std::memory_order_relaxed);
        // The low half of the first word is the header; 0 marks a slot that holds nothing new.
        if (!static_cast<uint32_t>(words[0])) continue;
        slot.words[0].store(0, std::memory_order_relaxed);
        std::memcpy(&records.emplace_back(), words, sizeof(TraceSlot));
    }
    return records;
}
