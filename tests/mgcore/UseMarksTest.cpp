/*
 * Checks that an object offered for disposal goes only once no UseMark holds it. One test lets
 * four threads mark a shared pointer while the main thread keeps replacing its target; the other
 * forces the critical orders by joining a helper thread at fixed moments. Both count disposals in
 * gDisposed, which each test resets first.
 */
#include "mgcore/UseMarks.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

namespace {

struct Thing {
    std::atomic<int> alive{1};
};
std::atomic<Thing*> gThing;
std::atomic<int> gDisposed;

TEST(UseMarksThreadTest, ThingsLiveUntilTheirLastUserHasDone) {
    constexpr int kReplaced = 2000;
    gThing = new Thing;
    gDisposed = 0;
    std::atomic<bool> ends{false};
    std::vector<std::thread> users;
    for (int i = 0; i < 4; i++) {
        users.emplace_back([&ends] {
            while (!ends) {
                const UseMark<Thing> thing([] { return gThing.load(); });
                // The disposer sets alive to 0 before it frees the memory, so a mark that did not
                // hold would show here.
                for (int turn = 0; turn < 20; turn++) ASSERT_TRUE(!thing || thing->alive == 1);
            }
        });
    }
    for (int i = 0; i < kReplaced; i++) {
        Thing* const old = gThing.exchange(i + 1 < kReplaced ? new Thing : nullptr);
        DisposeWhenUnused(old, [](void* unused) {
            auto* const thing = static_cast<Thing*>(unused);
            thing->alive = 0;
            delete thing;
            gDisposed++;
        });
    }
    ends = true;
    for (std::thread& user : users) user.join();
    EXPECT_EQ(kReplaced, gDisposed);
}

TEST(UseMarksThreadTest, WhatIsMarkedWaitsForItsUser) {
    Thing thing;
    gDisposed = 0;
    const auto dispose = [](void*) { gDisposed++; };
    {
        const UseMark<Thing> mark([&thing] { return &thing; });
        ASSERT_TRUE(mark);
        std::thread([&] { DisposeWhenUnused(&thing, dispose); }).join();
        EXPECT_EQ(0, gDisposed);
    }
    EXPECT_EQ(1, gDisposed);
    DisposeWhenUnused(&thing, dispose);
    EXPECT_EQ(2, gDisposed);

    // The first answer is &thing and the next one null, so the mark must ask again after marking
    // and then let go of the thing, which brings about the third disposal.
    int asked = 0;
    const UseMark<Thing> late([&]() -> Thing* {  // it goes while it is being marked
        if (!asked++) return &thing;
        std::thread([&] { DisposeWhenUnused(&thing, dispose); }).join();
        return nullptr;
    });
    EXPECT_FALSE(late);
    EXPECT_EQ(3, gDisposed);
}

}  // namespace
