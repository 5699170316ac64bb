/*
 * Runs a call on a second thread while the caller sleeps on a condition that all waits share. Each
 * waiter is woken by every change and checks for itself whether its call has ended or, in
 * WaitForSystem, whether a stop has come. A finished thread is joined, and an unfinished one is
 * detached.
 */
#include "mgcore/SystemWait.h"

#include <dlfcn.h>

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
    std::mutex mutex;  // guards the other fields, and the results of calls
    std::condition_variable changed;
    bool areStopped = false;
    // Counted, so that a waiter notices its stop even if AllowSystemWaits clears areStopped before
    // it wakes.
    uint32_t stops = 0;  // the number of stops so far
};
Waits& All() {  // never destroyed, since threads may outlive the engine
    static Waits& all = *new Waits;
    return all;
}

}  // namespace

void StayInMemory() {
    Dl_info info;
    // RTLD_NOLOAD only adds a reference to the loaded library. The handle is dropped, so that
    // nothing can release it.
    if (dladdr(reinterpret_cast<void*>(&StayInMemory), &info)) dlopen(info.dli_fname, RTLD_NOW | RTLD_NOLOAD);
}

// Makes the call on a thread of its own, and returns when it has ended or wait(lock, hasEnded) returns.
template <class Wait>
static bool EndsMeanwhile(const std::function<void()>& call, const Wait& wait) {
    Waits& all = All();
    // Shared, because an abandoned thread still writes it after this function has returned. The
    // call is copied for the same reason.
    const auto isDone = std::make_shared<bool>(false);
    std::thread thread;
    try {
        thread = std::thread([call, isDone, &all] {
            TryMgErr([&] { call(); });
            const std::lock_guard done(all.mutex);
            *isDone = true;
            all.changed.notify_all();
        });
    } catch (const std::system_error&) {  // too many threads exist
        // Without a thread, the call runs here and neither a limit nor a stop can cut it short.
        call();
        return true;
    }
    bool hasEnded;
    {
        std::unique_lock lock(all.mutex);
        wait(lock, *isDone);
        hasEnded = *isDone;
    }
    if (!hasEnded) StayInMemory();
    hasEnded ? thread.join() : thread.detach();
    return hasEnded;
}

bool WaitForSystem(std::function<void()> call, int32_t mostMs) {
    Waits& all = All();
    uint32_t stops;
    {
        const std::lock_guard lock(all.mutex);
        if (all.areStopped) return false;
        stops = all.stops;
    }
    return EndsMeanwhile(call, [&](std::unique_lock<std::mutex>& lock, const bool& hasEnded) {
        const auto isOver = [&] { return hasEnded || all.stops != stops; };
        if (mostMs < 0)
            all.changed.wait(lock, isOver);
        else
            all.changed.wait_for(lock, std::chrono::milliseconds(mostMs), isOver);
    });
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

// Stops have no effect here; only the end of the call or the time limit ends the wait.
bool EndsWithin(int32_t mostMs, std::function<void()> call) {
    return EndsMeanwhile(call, [&](std::unique_lock<std::mutex>& lock, const bool& hasEnded) {
        All().changed.wait_for(lock, std::chrono::milliseconds(mostMs), [&] { return hasEnded; });
    });
}
