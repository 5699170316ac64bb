#include "mgcore/SystemWait.h"

#include <dlfcn.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <system_error>
#include <thread>

#include "mgcore/QXExcept.h"

namespace {

struct Waits {
    std::mutex mutex;  // guards the others, and whether calls are done
    std::condition_variable changed;
    bool areStopped = false;
    uint32_t stops = 0;  // so far
};
Waits& All() {  // also for threads that outlive the engine
    static Waits& all = *new Waits;
    return all;
}

}  // namespace

void StayInMemory() {
    Dl_info info;
    if (dladdr(reinterpret_cast<void*>(&StayInMemory), &info)) dlopen(info.dli_fname, RTLD_NOW | RTLD_NOLOAD);
}

bool WaitForSystem(std::function<void()> call) {
    Waits& all = All();
    const auto isDone = std::make_shared<bool>(false);
    std::unique_lock lock(all.mutex);
    if (all.areStopped) return false;
    const uint32_t stops = all.stops;
    std::thread thread;
    try {
        thread = std::thread([call, isDone, &all] {
            TryMgErr([&] { call(); });
            const std::lock_guard done(all.mutex);
            *isDone = true;
            all.changed.notify_all();
        });
    } catch (const std::system_error&) {  // there are too many
        lock.unlock();
        call();
        return true;
    }
    all.changed.wait(lock, [&] { return *isDone || all.stops != stops; });
    const bool ends = !*isDone;
    lock.unlock();
    if (ends) StayInMemory();
    if (ends)
        thread.detach();
    else
        thread.join();
    return !ends;
}

void StopSystemWaits() {
    const std::lock_guard lock(All().mutex);
    All().areStopped = true;
    All().stops++;
    All().changed.notify_all();
}
void AllowSystemWaits() {
    const std::lock_guard lock(All().mutex);
    All().areStopped = false;
}

bool EndsWithin(int32_t mostMs, std::function<void()> call, const uint32_t* progress) {
    struct End {
        std::mutex mutex;  // guards the next
        std::condition_variable changed;
        bool isThere = false;
    };
    const auto end = std::make_shared<End>();
    std::thread thread;
    try {
        thread = std::thread([call, end] {
            TryMgErr([&] { call(); });
            const std::lock_guard hold(end->mutex);
            end->isThere = true;
            end->changed.notify_all();
        });
    } catch (const std::system_error&) {  // there are too many
        call();
        return true;
    }
    const auto now = [progress] { return progress ? __atomic_load_n(progress, __ATOMIC_RELAXED) : 0; };
    bool hasEnded;
    {
        std::unique_lock lock(end->mutex);
        uint32_t before;
        do {
            before = now();
            hasEnded = end->changed.wait_for(lock, std::chrono::milliseconds(mostMs), [&] { return end->isThere; });
        } while (!hasEnded && now() != before);
    }
    if (!hasEnded) StayInMemory();
    hasEnded ? thread.join() : thread.detach();
    return hasEnded;
}

void CloseInTime(std::function<void()> close) {
    constexpr int32_t kMostMs = 1000, kMostMsForOthers = 10;
    static std::atomic<int32_t> late;                                // go on
    const auto isLate = std::make_shared<std::atomic<bool>>(false);  // for whoever of both comes second
    const auto run = [close, isLate] {
        TryMgErr([&] { close(); });
        if (isLate->exchange(true)) late--;
    };
    if (!EndsWithin(late > 0 ? kMostMsForOthers : kMostMs, run) && !isLate->exchange(true)) late++;
}
