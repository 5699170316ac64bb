// Calls a function on the UI thread, and waits for it. The caller holds no lock that the UI thread may want.
#pragma once
#include <condition_variable>
#include <mutex>
#include <optional>

#include "execsys/EContext.h"
#include "windows/PostWork.h"

// The function answers an MgErr. kErrNoMemory also when there is no main loop.
template <class Function>
MgErr CallOnUIThread(const Function& function) {
    if (IsUIThreadContext()) return function();
    std::mutex mutex;
    std::condition_variable changed;
    std::optional<MgErr> result;
    const auto run = [&] {
        const MgErr err = function();
        const std::lock_guard hold(mutex);
        result = err;
        changed.notify_all();
    };
    if (const MgErr err = PostWork(run)) return err;
    std::unique_lock hold(mutex);
    changed.wait(hold, [&] { return result.has_value(); });
    return *result;
}
