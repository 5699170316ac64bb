/*
 * Checks that the trace ring keeps the newest records, returns each once and never mixes those of
 * different threads. Write splits a record over as many slots as it needs, Harvest returns the
 * slots and empties the ring, and both tests join the slots again by their header and link. Writes
 * count only between Enable and Disable.
 */
#include "tracing/TraceRing.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <thread>

namespace {

std::string Written(const std::vector<TraceSlot>& slots) {  // the records, and of longer ones all slots
    std::string text;
    for (const TraceSlot& slot : slots) {
        // A continuing slot has no number of its own, so its text goes on behind the "+" of the
        // slot before.
        if (slot.header != TraceSlot::kContinues) text += (text.empty() ? "" : ",") + std::to_string(slot.header) + ":";
        text += std::string(reinterpret_cast<const char*>(slot.payload),
                            strnlen(reinterpret_cast<const char*>(slot.payload), TraceSlot::kPayload));
        if (slot.link) text += "+";
    }
    return text;
}

TEST(TraceRingTest, KeepsTheNewestRecordsUntilTheyAreFetched) {
    DoubleBufferedTraceWithoutMutex ring(4);
    // It starts as true, so the first fetch also shows that Harvest clears it.
    bool overflowed = true;
    const auto write = [&ring](uint32_t header, const std::string& text) {
        ring.Write(header, text.data(), static_cast<uint32_t>(text.size()));
    };
    const auto fetch = [&] {
        const std::string text = Written(ring.Harvest(&overflowed));
        return text + (overflowed ? "!" : "");
    };
    write(1, "lost");
    EXPECT_EQ("", fetch()) << "nobody traces";
    ring.Enable();
    const std::string forty(40, 'x');
    write(1, forty);
    write(2, forty + "y");
    // 40 letters fill one slot and the 41st needs a second, three of the four slots in all.
    EXPECT_EQ("1:" + forty + ",2:" + forty + "+y", fetch());
    EXPECT_EQ("", fetch());
    for (uint32_t i = 1; i < 10; i++) write(i, std::string(1, static_cast<char>('a' + i)));
    // Nine records went into four slots, so 1 to 5 are lost and the "!" tells it.
    EXPECT_EQ("6:g,7:h,8:i,9:j!", fetch());
    write(3, "new");
    EXPECT_EQ("3:new", fetch());
    write(4, "forgotten");
    ring.Disable();
    ring.Enable();
    EXPECT_EQ("", fetch());
}

// Each record tells its thread, its number and a text that repeats both.
TEST(TraceRingThreadTest, RecordsOfManyThreadsStayWhole) {
    constexpr uint32_t kThreads = 6, kRecords = 3000;
    // The longest payload of 100 bytes takes three slots, 40, 40 and 20, so the ring can't
    // overflow even if nothing is harvested meanwhile.
    DoubleBufferedTraceWithoutMutex ring(kThreads * kRecords * 3);
    ring.Enable();
    std::vector<std::thread> writers;
    std::atomic<uint32_t> done{0};
    for (uint32_t thread = 0; thread < kThreads; thread++)
        writers.emplace_back([&, thread] {
            for (uint32_t i = 0; i < kRecords; i++) {
                const std::string payload(1 + i % 100, static_cast<char>('a' + thread));
                ring.Write(i + 1, payload.data(), static_cast<uint32_t>(payload.size()));
            }
            done++;
        });
    uint32_t next[kThreads] = {};
    const auto check = [&] {
        bool overflowed;
        const std::vector<TraceSlot> slots = ring.Harvest(&overflowed);
        EXPECT_FALSE(overflowed);
        for (size_t i = 0; i < slots.size(); i++) {
            const auto thread = static_cast<uint32_t>(slots[i].payload[0] - 'a');
            ASSERT_GT(kThreads, thread);
            ASSERT_EQ(++next[thread], slots[i].header);
            // The length follows from the number: record 100 was written with i = 99 and has 100
            // bytes, so two linked slots must follow its first.
            for (uint32_t left = 1 + (slots[i].header - 1) % 100; left > TraceSlot::kPayload;
                 left -= TraceSlot::kPayload) {
                ASSERT_EQ(sizeof(TraceSlot), slots[i].link);
                ASSERT_GT(slots.size(), ++i);
                ASSERT_EQ(TraceSlot::kContinues, slots[i].header);
                ASSERT_EQ('a' + static_cast<int>(thread), slots[i].payload[0]);
            }
            ASSERT_EQ(0u, slots[i].link);
        }
    };
    while (done < kThreads) check();
    for (std::thread& writer : writers) writer.join();
    // Records written after the last check in the loop are still in the ring.
    check();
    for (const uint32_t count : next) EXPECT_EQ(kRecords, count);
}

}  // namespace
