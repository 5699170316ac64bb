/*
 * Hands calls from other threads to the UI thread, in the order they were posted. PostUITask
 * appends a task and wakes the main loop if the queue was asleep, and RunUITasks takes tasks out
 * one by one and runs them without the lock, so that a task may post further ones. While the limit
 * is on, a full queue makes posting threads wait for space.
 */
#include "windows/UITasks.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <new>
#include <utility>

#include "mgcore/Lasting.h"
#include "windows/Above.h"
#include "windows/MainLoop.h"

namespace {

// Holds only while isLimited is set, and the UI thread may exceed it.
constexpr size_t kMost = 64;

struct UITask {
    UITaskProc run;
    VirtualInstrument* vi;
    uint64_t arguments[2];
};

struct UITaskQueue {
    std::mutex mutex;  // guards all fields; not held while a task runs
    std::condition_variable space;
    std::deque<UITask> tasks;
    bool isLimited = false;
    bool isAwake = false;  // the UI thread has been signalled, or runs tasks now
    // Threads that wait for space. At 0, RunUITasks needn't notify.
    uint32_t waiting = 0;
};
UITaskQueue& Queue() {
    static Lasting<UITaskQueue> queue;
    return *queue;
}

}  // namespace

MgErr PostUITask(UITaskProc run, VirtualInstrument* vi, uint64_t argument1, uint64_t argument2) try {
    UITaskQueue& queue = Queue();
    const bool mayWait = !IsUIThreadContext();  // the UI thread can't wait, since only it makes space
    bool isAsleep;
    {
        std::unique_lock hold(queue.mutex);
        if (mayWait && queue.isLimited && queue.tasks.size() >= kMost) {
            queue.waiting++;
            queue.space.wait(hold, [&] { return !queue.isLimited || queue.tasks.size() < kMost; });
            queue.waiting--;
        }
        queue.tasks.push_back({run, vi, {argument1, argument2}});
        // Only the post that finds the queue asleep signals; later ones rely on the run already
        // due.
        isAsleep = !std::exchange(queue.isAwake, true);
    }
    if (isAsleep) SignalBGTask();
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

// A task that RunUITasks has already taken out still runs.
void RemoveVITasks(const VirtualInstrument* vi) {
    UITaskQueue& queue = Queue();
    const std::lock_guard hold(queue.mutex);
    std::erase_if(queue.tasks, [vi](const UITask& task) { return task.vi == vi; });
    // Removing many tasks can jump past the exact half at which RunUITasks wakes waiting threads,
    // so they are woken here.
    queue.space.notify_all();
}

// Returns how many tasks ran. The limit lets the main loop get to other work.
int32_t RunUITasks(int32_t most) {
    UITaskQueue& queue = Queue();
    for (int32_t done = 0; done < most; done++) {
        UITask task;
        {
            const std::lock_guard hold(queue.mutex);
            queue.isAwake = !queue.tasks.empty();
            if (!queue.isAwake) return done;
            task = queue.tasks.front();
            queue.tasks.pop_front();
            // Wakes waiting threads only when half of the queue is free.
            if (queue.waiting && queue.tasks.size() == kMost / 2) queue.space.notify_all();
        }
        task.run(task.vi, task.arguments[0], task.arguments[1]);
    }
    {
        const std::lock_guard hold(queue.mutex);
        queue.isAwake = !queue.tasks.empty();
        if (!queue.isAwake) return most;
    }
    // isAwake stays set while tasks are left, so posting threads won't signal. With 25 tasks and a
    // limit of 10, this signal gets the other 15 run.
    SignalBGTask();
    return most;
}

bool HasUITasks() {
    UITaskQueue& queue = Queue();
    const std::lock_guard hold(queue.mutex);
    return !queue.tasks.empty();
}

void LimitUITasks(bool on) {
    UITaskQueue& queue = Queue();
    const std::lock_guard hold(queue.mutex);
    queue.isLimited = on;
    // Waiting threads test the limit again, and all of them go on if it is now off.
    queue.space.notify_all();
}
