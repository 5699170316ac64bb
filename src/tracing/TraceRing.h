// Keeps traces until a tool fetches them. Any thread writes without a lock; if the tool comes too late, the oldest
// records are lost. There are two rings of slots: while one is emptied, new records go to the other.
#pragma once
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

// A part of a record. Records have one slot or several in a row, which may continue at the start of the ring.
struct TraceSlot {
    static constexpr uint32_t kPayload = 40, kContinues = 0xFFFFFFFF;
    uint32_t header;  // kind << 16 | sub-kind; 0: empty; kContinues: belongs to the slot before
    uint32_t link;    // bytes from here to the next slot of the record; 0 in its last slot
    uint32_t reserved;
    uint16_t thread, processor;
    uint64_t time;  // seconds << 32 | nanoseconds since the library was loaded
    uint8_t payload[kPayload];
};
static_assert(sizeof(TraceSlot) == 64 && offsetof(TraceSlot, time) == 16);

class DoubleBufferedTraceWithoutMutex {
public:
    explicit DoubleBufferedTraceWithoutMutex(uint32_t slots);  // disabled at first; throws when memory runs out
    void Enable();
    void Disable();  // also drops all records
    void Write(uint32_t header, const void* payload, uint32_t size);
    // Takes all records, the oldest first. *overflowed: older ones were lost. Only one thread at a time may call this
    // or Disable.
    std::vector<TraceSlot> Harvest(bool* overflowed);

private:
    static constexpr uint32_t kWords = sizeof(TraceSlot) / sizeof(uint64_t);
    struct Slot {
        // Atomic: two threads can write to one slot if one of them is a whole lap late.
        std::atomic<uint64_t> words[kWords];
    };
    struct Ring {
        struct alignas(64) Writers {  // writers are counted in several groups, so that they slow each other down less
            std::atomic<uint32_t> count{0};
        };
        static constexpr uint32_t kGroups = 8;
        alignas(64) std::atomic<uint64_t> claimed{0};  // number of slots that were ever used
        uint64_t harvested = 0;                        // value of `claimed` at the last harvest
        std::unique_ptr<Slot[]> slots;
        Writers writers[kGroups];
    };
    void WaitForWriters(const Ring& ring) const;

    const uint32_t m_slots;
    Ring m_rings[2];
    alignas(64) std::atomic<Ring*> m_current{nullptr};  // null while disabled
};
