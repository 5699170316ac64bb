// The threads that read the images of applications and packed libraries. The work comes in many small tasks, some of
// which only the UI thread can do. A thread that waits for tasks runs others meanwhile.
#pragma once
#include <condition_variable>
#include <memory>
#include <mutex>
#include <vector>

#include "mgcore/MgTypes.h"
#include "qxrt/Threads.h"

// Belongs to its owner, who keeps it until it has run or was purged. The pool calls GetPriority and ShouldDiscard under
// its lock: they must not wait for anything.
class TaskToDo {
public:
    explicit TaskToDo(const void* owner, bool runOnUIThread = false) : owner(owner), runOnUIThread(runOnUIThread) {}
    virtual ~TaskToDo() = default;
    TaskToDo(const TaskToDo&) = delete;
    TaskToDo& operator=(const TaskToDo&) = delete;
    virtual void Run() = 0;                   // must not throw
    virtual int32_t GetPriority() const = 0;  // the highest priority runs first
    virtual bool ShouldDiscard() const = 0;   // the result isn't needed any more

    const void* const owner;
    bool runOnUIThread;

private:
    friend class MultiThreadEngine;
    TaskToDo *m_previous = nullptr, *m_next = nullptr;
};

class IShouldStopPumpingUITasks {
public:
    virtual bool ShouldStopPumping() = 0;

protected:
    ~IShouldStopPumpingUITasks() = default;
};

class MultiThreadEngine {
public:
    static constexpr int32_t kMostThreads = 32;
    // The pool of the process, which ends with its last holder. It has as many threads as the setting "BIMGThreadCount"
    // says, or as there are processors.
    static std::shared_ptr<MultiThreadEngine> Acquire();
    explicit MultiThreadEngine(int32_t threads);
    ~MultiThreadEngine();
    MultiThreadEngine(const MultiThreadEngine&) = delete;
    MultiThreadEngine& operator=(const MultiThreadEngine&) = delete;

    void AddTask(TaskToDo& task, bool atFront = false);  // ignored while the tasks of its owner are being purged
    // Runs tasks until the condition says stop, or the pool ends. Call WakePumps after a change of what the condition
    // looks at.
    void PumpUITasks(IShouldStopPumpingUITasks& stop);      // for the UI thread: runs its tasks
    void PumpWorkerTasks(IShouldStopPumpingUITasks& stop);  // for any thread: runs the other tasks
    void WakePumps();
    void PurgeTasksOf(const void* owner);  // waits for running tasks; never call it in a task of that owner
    void DiscardCancelledTasks();
    static bool IsInWorkerTask();  // of the calling thread

private:
    struct Queue {
        TaskToDo *first = nullptr, *last = nullptr;
        int32_t top = INT32_MIN;  // an upper bound of the queued priorities, unless one has risen meanwhile
        void Insert(TaskToDo& task, bool atFront);
        void Remove(TaskToDo& task);
    };
    static void* Work(void* engine);
    Queue& QueueFor(bool uiThread) { return uiThread || m_threads.empty() ? m_uiQueue : m_workerQueue; }
    TaskToDo* PickLocked(bool forUI);
    int32_t AllowedLocked() const;
    bool HasWorkerTaskLocked();
    bool IsRunningLocked(const void* owner) const;
    void Finish(TaskToDo& task, bool isWorker);
    void RunWorkerTasks(IShouldStopPumpingUITasks* stop);

    std::mutex m_mutex;  // guards the fields below
    std::condition_variable m_work, m_uiWork, m_finished;
    Queue m_uiQueue, m_workerQueue, m_running;
    const void* m_purged = nullptr;
    uint64_t m_wakes = 0;
    int32_t m_busy = 0;       // threads that run a task, without those that wait in it
    bool m_uiIsIdle = false;  // the UI thread has found no task
    bool m_isEnding = false;

    std::mutex m_purge;  // lock it before m_mutex
    std::vector<ThThread> m_threads;
};
