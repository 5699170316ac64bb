/*
 * Times lookups of cookies from 8 threads at once against a hash map under a shared mutex. Both
 * fills a jar and a map with the same 10000 records, and OnEveryThread runs a lookup on all
 * threads; the first benchmark only reads a record, the second acquires and releases it.
 */
#include "mgcore/CookieManager.h"

#include <mutex>
#include <shared_mutex>
#include <thread>
#include <unordered_map>
#include <vector>

#include "Bench.h"

namespace {

constexpr int kThreads = 8, kLookups = 200000;
constexpr uint64_t kCookies = 10000;

// Returns only after every thread is joined, which the threads need because they share look by
// reference.
template <class Look>
void OnEveryThread(Look look) {
    std::vector<std::thread> threads;
    for (int t = 0; t < kThreads; ++t)
        threads.emplace_back([&look] {
            // 7919 shares no factor with 10000, so each thread visits every cookie once per 10000
            // lookups, 20 times in all.
            for (int i = 0; i < kLookups; ++i) look(static_cast<uint64_t>(i) * 7919 % kCookies);
        });
    for (std::thread& thread : threads) thread.join();
}

// The same records in a jar and in a map, the usual alternative.
template <class Jar>
struct Both {
    Jar jar;
    std::vector<MagicCookie> cookies;
    std::shared_mutex mutex;
    std::unordered_map<uint32_t, uint64_t> map;

    Both() {
        jar.Create();
        for (uint64_t i = 0; i < kCookies; ++i) {
            cookies.push_back(jar.NewCookie(i));
            map[cookies.back()] = i;
        }
    }
    ~Both() { jar.Dispose(); }
    // i must be below kCookies, as the result of find is not checked. The record is copied out
    // before the lock is released.
    uint64_t FromMap(uint64_t i) {
        std::shared_lock lock(mutex);
        return map.find(cookies[i])->second;
    }
};

}  // namespace

BENCH(CookieInfo, "8 threads look up 200000 cookies each among 10000") {
    Both<CookieJar<uint64_t>> both;
    bench.Ours([&] {
        OnEveryThread([&](uint64_t i) {
            uint64_t info;
            both.jar.GetCookieInfo(both.cookies[i], &info);
            Keep(info);
        });
    });
    bench.Against("unordered_map under shared_mutex",
                  [&] { OnEveryThread([&](uint64_t i) { Keep(both.FromMap(i)); }); });
}

BENCH(CookieAcquire, "8 threads acquire and release 200000 cookies each among 10000") {
    Both<RefCountedCookieJar<uint64_t>> both;
    bench.Ours([&] {
        OnEveryThread([&](uint64_t i) {
            uint64_t info;
            both.jar.AcquireCookie(both.cookies[i], &info);
            both.jar.ReleaseCookie(both.cookies[i]);
            Keep(info);
        });
    });
    bench.Against("unordered_map under shared_mutex", [&] {
        OnEveryThread([&](uint64_t i) {
            // Two lookups, one for acquiring and one for releasing.
            Keep(both.FromMap(i));
            Keep(both.FromMap(i));
        });
    });
}
