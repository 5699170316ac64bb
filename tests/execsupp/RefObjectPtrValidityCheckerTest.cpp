/*
 * Compares a set of pointers with std::set over random inserts and removals, checks the text it
 * reports for a pointer it lacks, and has threads look up one pointer while another thread changes
 * the set. The pointers are plain numbers cast to void*, so nothing may read through them.
 */
#include "execsupp/RefObjectPtrValidityChecker.h"

#include <atomic>
#include <random>
#include <set>
#include <thread>

#include "DebugCapture.h"

namespace {

class PointerSet {
public:
    PointerSet() { RefObjPtrSetInit(&m_set); }
    ~PointerSet() { RefObjPtrSetUninit(&m_set); }
    bool Insert(uintptr_t pointer) { return RefObjPtrSetInsert(&m_set, reinterpret_cast<void*>(pointer)); }
    bool Remove(uintptr_t pointer) { return RefObjPtrSetRemove(&m_set, reinterpret_cast<void*>(pointer)); }
    bool Holds(uintptr_t pointer) { return m_set.ValidateRefObjectPtr(reinterpret_cast<void*>(pointer)) == 1; }

private:
    RefObjectPtrValidityChecker m_set;
};

TEST(RefObjectPtrValidityChecker, HoldsWhatAStandardSetHolds) {
    DebugCapture quiet;
    PointerSet set;
    std::set<uintptr_t> expected;
    std::mt19937 random(7);
    // The first 1500 rounds insert in three of five cases, the rest in one of five, so the set
    // grows and then shrinks.
    for (int i = 0; i < 3000; i++) {
        // Gives multiples of 8 from 8 to 1600. With 200 values in 3000 rounds, many inserts meet a
        // held pointer and many removals a missing one; both must return false.
        const uintptr_t pointer = 8 + random() % 200 * 8;
        if (random() % 5 < (i < 1500 ? 3 : 1))
            ASSERT_EQ(expected.insert(pointer).second, set.Insert(pointer));
        else
            ASSERT_EQ(expected.erase(pointer) != 0, set.Remove(pointer));
        const uintptr_t other = 8 + random() % 200 * 8;
        ASSERT_EQ(expected.count(other) != 0, set.Holds(other));
    }
    EXPECT_FALSE(set.Insert(0));
    EXPECT_FALSE(set.Holds(0));
    for (uintptr_t pointer : expected) EXPECT_TRUE(set.Remove(pointer));
}

TEST(RefObjectPtrValidityChecker, ReportsWhatItDoesNotHold) {
    DebugCapture messages;
    PointerSet set;
    EXPECT_FALSE(set.Holds(0x10));
    set.Insert(0x20);
    EXPECT_FALSE(set.Holds(0x10));
    set.Remove(0x20);
    // Inserting and removing report nothing; each of the two misses reports once.
    ASSERT_EQ(2u, messages.Messages().size());
    const std::string first = messages.Messages()[0].text, second = messages.Messages()[1].text;
    EXPECT_TRUE(first.ends_with(
        " appears to be INVALID; reporting INVALID; nTotalTries=0; nRestarts=0; nArbitraryRetries=0; m_count=0"))
        << first;
    EXPECT_TRUE(second.ends_with("; nTotalTries=2; nRestarts=0; nArbitraryRetries=1; m_count=1")) << second;
}

// Others come and go on both sides, and the array is replaced time and again.
TEST(RefObjectPtrValidityCheckerThread, NeverMissesAPointerThatStays) {
    DebugCapture quiet;
    SetDebugOutputProc([](const char*, int32_t, int32_t, uint32_t, const char*, void*) {});  // from several threads
    PointerSet set;
    constexpr uintptr_t kStays = 1000 * 8;
    set.Insert(kStays);
    std::atomic<bool> stop = false;
    std::atomic<int32_t> missed = 0, checks = 0;
    std::vector<std::thread> readers;
    for (int i = 0; i < 3; i++)
        readers.emplace_back([&] {
            while (!stop) {
                missed += !set.Holds(kStays);
                checks++;
            }
        });
    while (checks < 20000) {
        // Odd i lie below kStays and even i above it: 1 gives 7992, 2 gives 8016.
        for (uintptr_t i = 1; i < 150; i++) set.Insert((i % 2 ? 1000 - i : 1000 + i) * 8);
        for (uintptr_t i = 1; i < 150; i++) set.Remove((i % 2 ? 1000 - i : 1000 + i) * 8);
    }
    // The readers must have ended before kStays is removed, or they would count a rightful miss.
    stop = true;
    for (std::thread& reader : readers) reader.join();
    EXPECT_EQ(0, missed);
    set.Remove(kStays);
}

}  // namespace
