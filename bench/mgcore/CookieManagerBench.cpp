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

template <class Look>
void OnEveryThread(Look look) {
    std::vector<std::thread> threads;
    for (int t = 0; t < kThreads; ++t)
        threads.emplace_back([&look] {
            for (int i = 0; i < kLookups; ++i) look(static_cast<uint64_t>(i) * 7919 % kCookies);
        });
    for (std::thread& thread : threads) thread.join();
}

struct LockedMap {
    std::shared_mutex mutex;
    std::unordered_map<uint32_t, uint64_t> map;
    uint64_t Get(uint32_t key) {
        std::shared_lock lock(mutex);
        return map.find(key)->second;
    }
};

}  // namespace

BENCH(CookieInfo, "8 threads look up 200000 cookies each among 10000") {
    auto* jar = new CookieJar<uint64_t>;
    auto* cookies = new std::vector<MagicCookie>;
    auto* locked = new LockedMap;
    jar->Create();
    for (uint64_t i = 0; i < kCookies; ++i) {
        cookies->push_back(jar->NewCookie(i));
        locked->map[cookies->back()] = i;
    }
    bench.Ours([=] {
        OnEveryThread([=](uint64_t i) {
            uint64_t info;
            jar->GetCookieInfo((*cookies)[i], &info);
            Keep(info);
        });
    });
    bench.Against("unordered_map under shared_mutex",
                  [=] { OnEveryThread([=](uint64_t i) { Keep(locked->Get((*cookies)[i])); }); });
}

BENCH(CookieAcquire, "8 threads acquire and release 200000 cookies each among 10000") {
    auto* jar = new RefCountedCookieJar<uint64_t>;
    auto* cookies = new std::vector<MagicCookie>;
    auto* locked = new LockedMap;
    jar->Create();
    for (uint64_t i = 0; i < kCookies; ++i) {
        cookies->push_back(jar->NewCookie(i));
        locked->map[cookies->back()] = i;
    }
    bench.Ours([=] {
        OnEveryThread([=](uint64_t i) {
            uint64_t info;
            jar->AcquireCookie((*cookies)[i], &info);
            jar->ReleaseCookie((*cookies)[i]);
            Keep(info);
        });
    });
    bench.Against("unordered_map under shared_mutex", [=] {
        OnEveryThread([=](uint64_t i) {
            Keep(locked->Get((*cookies)[i]));
            Keep(locked->Get((*cookies)[i]));
        });
    });
}
