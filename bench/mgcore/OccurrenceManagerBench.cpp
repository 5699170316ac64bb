/*
 * Times moving 10000 pending occurrences to new times, against a multimap ordered by time under a
 * mutex. Both sides take their times from timeOf, and turn, shared by the two lambdas, counts up
 * so that each run asks for new times.
 */
#include "mgcore/OccurrenceManager.h"

#include <map>
#include <mutex>
#include <unordered_map>
#include <vector>

#include "Bench.h"
#include "TestApp.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/ThThread.h"
#include "mgcore/Time.h"

BENCH(OccurAtTime, "10000 occurrences with a time each, every one moved") {
    constexpr uint32_t kCount = 10000;
    TestApp app;
    GetThThreadService()->Acquire();
    ThRegisterStartUpThread();
    GetOccurrenceManagerService()->Acquire();
    // At least 3600000 ms after start, so that none comes due within the first hour; occurrence 1
    // in turn 1 gets 3600000 + 112648.
    const auto timeOf = [](uint32_t i, uint32_t turn) { return 3600000 + (i * 7919 + turn * 104729) % 1000003; };
    std::vector<MagicCookie> all(kCount);
    const uint32_t start = MilliSecs();
    uint32_t turn = 0;
    for (MagicCookie& occ : all) OccurAtTime(occ = AllocOccur(), start + timeOf(&occ - all.data(), 0));
    bench.Ours([&] {
        turn++;
        for (uint32_t i = 0; i < kCount; i++) OccurAtTime(all[i], start + timeOf(i, turn));
    });

    std::mutex mutex;
    std::multimap<uint32_t, uint32_t> times;
    // Iterators of a multimap outlast changes to other entries, so each entry can be erased
    // without a search.
    std::vector<std::multimap<uint32_t, uint32_t>::iterator> places;
    for (uint32_t i = 0; i < kCount; i++) places.push_back(times.insert({timeOf(i, 0), i}));
    bench.Against("multimap under a mutex", [&] {
        turn++;
        for (uint32_t i = 0; i < kCount; i++) {
            std::lock_guard lock(mutex);
            times.erase(places[i]);
            places[i] = times.insert({timeOf(i, turn), i});
        }
    });
    GetOccurrenceManagerService()->Release();
    GetThThreadService()->Release();
}
