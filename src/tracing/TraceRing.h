// Where traces are kept until somebody fetches them: any thread writes without a lock, and who comes too late loses the
// oldest records. There are two rings of slots: while one is emptied, the other one takes what comes.
#pragma once
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

// A record is one slot, or several that follow each other, around the end of the ring as well.
struct TraceSlot {
    static constexpr uint32_t kPayload = 40, kContinues = 0xFFFFFFFF;
    uint32_t header;  // kind << 16 | sub-kind; 0: empty; kContinues: belongs to the one before
    uint32_t link;    // bytes to the slot that continues this one; 0 in the last
    uint32_t reserved;
    uint16_t thread, processor;
    uint64_t time;  // seconds << 32 | nanoseconds since the library was loaded
    uint8_t payload[kPayload];
};
static_assert(sizeof(TraceSlot) == 64 && offsetof(TraceSlot, time) == 16);

class DoubleBufferedTraceWithoutMutex {
public:
    explicit DoubleBufferedTraceWithoutMutex(uint32_t slots);  // throws when memory runs out; disabled
    void Enable();
    void Disable();  // and forgets everything
    void Write(uint32_t header, const void* payload, uint32_t size);
    // Takes everything written so far, the oldest first. *overflowed: there was more. One thread at a time, as Disable.
    std::vector<TraceSlot> Harvest(bool* overflowed);

private:
    static constexpr uint32_t kWords = sizeof(TraceSlot) / sizeof(uint64_t);
    struct Slot {
        std::atomic<uint64_t> words[kWords];  // writers may meet in one, when one is a whole lap late
    };
    struct Ring {
        struct alignas(64) Writers {  // some of the threads that are writing: they disturb each other less so
            std::atomic<uint32_t> count{0};
        };
        static constexpr uint32_t kGroups = 8;
        alignas(64) std::atomic<uint64_t> claimed{0};  // so many slots were ever
        uint64_t harvested = 0;                        // claimed before the last harvest
        std::unique_ptr<Slot[]> slots;
        Writers writers[kGroups];
    };
    void WaitForWriters(const Ring& ring) const;

    const uint32_t m_slots;
    Ring m_rings[2];
    alignas(64) std::atomic<Ring*> m_current{nullptr};  // null while disabled
};
