// Calls a function on the UI thread, and waits for it. The caller holds no lock that the UI thread may want.
#pragma once
#include <condition_variable>
#include <mutex>
#include <optional>

#include "execsys/EContext.h"
#include "windows/EventQueue.h"

// The function answers an MgErr. kErrNoMemory also when there is no main loop.
template <class Function>
MgErr CallOnUIThread(const Function& function) {
    if (IsUIThreadContext()) return function();
    struct Work {
        const Function& function;
        std::mutex mutex;
        std::condition_variable changed;
        std::optional<MgErr> result;
    } work{function, {}, {}, {}};
    const UserProc run = [](uint64_t argument, uint64_t, uint64_t, uint64_t) {
        Work& its = *reinterpret_cast<Work*>(argument);
        const MgErr err = its.function();
        const std::lock_guard hold(its.mutex);
        its.result = err;
        its.changed.notify_all();
    };
    if (const MgErr err = PostUserProcEvent(run, reinterpret_cast<uintptr_t>(&work), 0, 0, 0)) return err;
    std::unique_lock hold(work.mutex);
    work.changed.wait(hold, [&] { return work.result.has_value(); });
    return *work.result;
}
