/*
 * Tests the counter on a single thread, and the locks and events between threads. Helper threads
 * try a mutex that the test may hold, wait for events, or read and write two numbers under one
 * lock. They use the local variables of their test by reference, so each is joined before the test
 * ends.
 */
#include "wuq_shared/osdep/Synchronization.h"

#include <atomic>
#include <thread>
#include <vector>

#include "wuq_shared/CzdCS.h"

namespace zd::pemso::osdep {

// Needs a thread of its own: the owner of a recursive mutex could lock it again at any time.
static bool OtherThreadCanLock(Mutex& mutex) {
    bool locked = false;
    std::thread([&] {
        mutex.Unlock();  // not its own: no effect
        locked = mutex.TryLock();
        if (locked) mutex.Unlock();
    }).join();
    return locked;
}

TEST(MutexThreadTest, IsRecursiveAndKeepsItsOwner) {
    Mutex mutex;
    mutex.Lock();
    EXPECT_TRUE(mutex.TryLock());
    mutex.Unlock();
    // One of the two locks is left, so the mutex is still taken.
    EXPECT_FALSE(OtherThreadCanLock(mutex));
    mutex.Unlock();
    EXPECT_TRUE(OtherThreadCanLock(mutex));
}

TEST(AtomicCounterTest, Wraps) {
    AtomicCounter counter;
    // Zero minus one wraps to 0xFFFFFFFF, which the comparisons treat as -1: it is not at least 0.
    EXPECT_EQ(0xFFFFFFFFu, AtomicDecrement32(counter));
    EXPECT_FALSE(counter.IsAtLeast(0));
    EXPECT_EQ(0u, AtomicIncrement32(counter));
    counter.Set(3);
    EXPECT_TRUE(counter.IsAtLeast(3));
    EXPECT_FALSE(counter.IsAbove(3));
}

TEST(EventThreadTest, EndsOneWaitOrAll) {
    Event automatic;
    automatic.Set();
    automatic.Set();
    automatic.Wait();
    std::atomic<bool> released = false;
    std::thread waiter([&] {
        automatic.Wait();
        released = true;
    });
    EXPECT_FALSE(released);  // both signals ended one wait
    automatic.Set();
    waiter.join();

    // Stays set once signalled, so it ends all three waits and also the later one.
    Event manual(true);
    std::vector<std::thread> waiters;
    for (int i = 0; i < 3; i++) waiters.emplace_back([&] { manual.Wait(); });
    manual.Set();
    for (std::thread& thread : waiters) thread.join();
    manual.Wait();
}

TEST(ReadWriteLockThreadTest, KeepsWritersApartFromAll) {
    ReadWriteLock lock;
    int first = 0, second = 0;  // equal, but while a writer is inside
    const auto use = [&](int writes) {
        for (int i = 0; i < 2000; i++) {
            // The threads write in 0, 200 and 1000 of their 2000 rounds, which makes the 1200
            // checked at the end.
            if (i % 10 < writes) {
                // The second scope shows that a writer may enter again.
                const ExclusiveScope outer(lock), again(lock);
                first++;
                second++;
            } else {
                const SharedScope scope(lock);
                EXPECT_EQ(first, second);
            }
        }
    };
    std::vector<std::thread> threads;
    for (int writes : {0, 1, 5}) threads.emplace_back(use, writes);
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(1200, first);
}

TEST(CzdCSThreadTest, IsRecursiveAndWaits) {
    Torvish::CzdCS section;
    int value = 0;
    EXPECT_TRUE(section.Lock());
    EXPECT_TRUE(section.Lock(-1));
    std::thread other([&] {
        // A 0 still waits: the thread gets in after the second Unlock, and so reads 2.
        EXPECT_TRUE(section.Lock(0));
        EXPECT_EQ(2, value);
        section.Unlock();
    });
    value = 1;
    section.Unlock();
    value = 2;
    section.Unlock();
    other.join();
}

}  // namespace zd::pemso::osdep
