// The threads that read the images of applications and packed libraries: much work in small tasks, of which some belong
// to the UI thread. Who waits for tasks runs others meanwhile.
#pragma once
#include <condition_variable>
#include <memory>
#include <mutex>
#include <vector>

#include "mgcore/MgTypes.h"
#include "qxrt/Threads.h"

// Belongs to its owner, who keeps it until it has run or was purged. What the pool asks of it is asked under the pool's
// lock: it answers without asking others.
class TaskToDo {
public:
    explicit TaskToDo(const void* owner, bool runOnUIThread = false) : owner(owner), runOnUIThread(runOnUIThread) {}
    virtual ~TaskToDo() = default;
    TaskToDo(const TaskToDo&) = delete;
    TaskToDo& operator=(const TaskToDo&) = delete;
    virtual void Run() = 0;                   // throws nothing
    virtual int32_t GetPriority() const = 0;  // larger ones come first
    virtual bool ShouldDiscard() const = 0;   // nobody wants its work any more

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
    // The one of the process, which ends with the last who holds it. As many threads as the setting "BIMGThreadCount"
    // says, or as there are processors.
    static std::shared_ptr<MultiThreadEngine> Acquire();
    explicit MultiThreadEngine(int32_t threads);
    ~MultiThreadEngine();
    MultiThreadEngine(const MultiThreadEngine&) = delete;
    MultiThreadEngine& operator=(const MultiThreadEngine&) = delete;

    void AddTask(TaskToDo& task, bool atFront = false);  // nothing while its owner's tasks are being purged
    // Runs tasks until the condition says stop, or the pool ends. Whoever changes what the condition looks at calls
    // WakePumps.
    void PumpUITasks(IShouldStopPumpingUITasks& stop);      // on the UI thread: all that there are for it
    void PumpWorkerTasks(IShouldStopPumpingUITasks& stop);  // on any thread: those that any thread may run
    void WakePumps();
    void PurgeTasksOf(const void* owner);  // none is queued or runs afterwards. Never call it in one of them
    void DiscardCancelledTasks();
    static bool IsInWorkerTask();  // the calling thread

private:
    struct Queue {
        TaskToDo *first = nullptr, *last = nullptr;
        int32_t top = INT32_MIN;  // no task has a higher priority, unless it has risen in the queue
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

    std::mutex m_mutex;  // guards what follows
    std::condition_variable m_work, m_uiWork, m_finished;
    Queue m_uiQueue, m_workerQueue, m_running;
    const void* m_purged = nullptr;
    uint64_t m_wakes = 0;
    int32_t m_busy = 0;       // threads that run a worker's task and don't wait in it
    bool m_uiIsIdle = false;  // it looked for a task and found none
    bool m_isEnding = false;

    std::mutex m_purge;  // comes before the other one
    std::vector<ThThread> m_threads;
};
