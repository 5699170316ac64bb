#include "BIMG/MultiThreadEngine.h"

#include <algorithm>
#include <utility>

#include "mgcore/CPUInformation.h"
#include "mgcore/Settings.h"
#include "mgcore/ThThread.h"

static thread_local bool tRunsWorkerTask;

void MultiThreadEngine::Queue::Insert(TaskToDo& task, bool atFront) {
    task.m_previous = atFront ? nullptr : last;
    task.m_next = atFront ? first : nullptr;
    (task.m_previous ? task.m_previous->m_next : first) = &task;
    (task.m_next ? task.m_next->m_previous : last) = &task;
}
void MultiThreadEngine::Queue::Remove(TaskToDo& task) {
    (task.m_previous ? task.m_previous->m_next : first) = task.m_next;
    (task.m_next ? task.m_next->m_previous : last) = task.m_previous;
    task.m_previous = task.m_next = nullptr;
}

static int32_t WantedThreads() {
    const int32_t set = GetSetting("BIMGThreadCount");
    return std::min(set >= 0 ? set : static_cast<int32_t>(GetCPUInfo()->GetNumLogicalCPUs()),
                    MultiThreadEngine::kMostThreads);
}

std::shared_ptr<MultiThreadEngine> MultiThreadEngine::Acquire() {
    static std::mutex mutex;
    static std::weak_ptr<MultiThreadEngine> only;
    const std::lock_guard hold(mutex);
    std::shared_ptr<MultiThreadEngine> engine = only.lock();
    if (!engine) only = engine = std::make_shared<MultiThreadEngine>(WantedThreads());
    return engine;
}

MultiThreadEngine::MultiThreadEngine(int32_t threads) {
    m_threads.reserve(static_cast<size_t>(threads));
    const std::lock_guard hold(m_mutex);  // new threads wait for it until the list is complete
    for (int32_t i = 0; i < threads; i++) {
        ThThread thread = nullptr;
        if (!ThThreadCreate(&thread, Work, this, "image")) m_threads.push_back(thread);  // otherwise there are fewer
    }
}

MultiThreadEngine::~MultiThreadEngine() {
    {
        const std::lock_guard hold(m_mutex);
        m_isEnding = true;
        m_work.notify_all();
        m_uiWork.notify_all();
    }
    for (const ThThread thread : m_threads) ThThreadDestroy(thread);
}

void MultiThreadEngine::AddTask(TaskToDo& task, bool atFront) {
    const std::lock_guard hold(m_mutex);
    if (m_purged && m_purged == task.owner) return;
    Queue& queue = QueueFor(task.runOnUIThread);
    queue.Insert(task, atFront);
    queue.top = std::max(queue.top, task.GetPriority());
    if (&queue == &m_uiQueue) m_uiWork.notify_all();
    if (!task.runOnUIThread) m_work.notify_one();
}

// One thread less works while the UI thread does, which takes a processor, too.
int32_t MultiThreadEngine::AllowedLocked() const {
    return std::max(static_cast<int32_t>(m_threads.size()) - !m_uiIsIdle, 1);
}

// The first of those with the highest priority.
TaskToDo* MultiThreadEngine::PickLocked(bool forUI) {
    Queue& queue = QueueFor(forUI);
    TaskToDo* best = nullptr;
    int32_t priority = INT32_MIN;
    bool hasAll = true;
    for (TaskToDo* task = queue.first; task; task = task->m_next) {
        if (task->runOnUIThread && !forUI) {
            hasAll = false;
            continue;
        }
        const int32_t its = task->GetPriority();
        if (best && its <= priority) continue;
        best = task;
        priority = its;
        if (its >= queue.top) break;
    }
    if (!best) return nullptr;
    if (hasAll) queue.top = priority;
    queue.Remove(*best);
    m_running.Insert(*best, false);
    return best;
}

bool MultiThreadEngine::HasWorkerTaskLocked() {
    for (const TaskToDo* task = QueueFor(false).first; task; task = task->m_next)
        if (!task->runOnUIThread) return true;
    return false;
}
bool MultiThreadEngine::IsRunningLocked(const void* owner) const {
    for (const TaskToDo* task = m_running.first; task; task = task->m_next)
        if (task->owner == owner) return true;
    return false;
}

void MultiThreadEngine::Finish(TaskToDo& task, bool isWorker) {
    const std::lock_guard hold(m_mutex);
    m_running.Remove(task);
    if (isWorker) m_busy--;
    if (m_purged == task.owner) m_finished.notify_all();
}

void MultiThreadEngine::PumpUITasks(IShouldStopPumpingUITasks& stop) {
    for (;;) {
        std::unique_lock hold(m_mutex);
        const uint64_t wakes = m_wakes;
        hold.unlock();
        if (stop.ShouldStopPumping()) return;
        hold.lock();
        if (m_isEnding) return;
        if (TaskToDo* const task = PickLocked(true)) {
            m_uiIsIdle = false;
            hold.unlock();
            task->Run();
            Finish(*task, false);
            continue;
        }
        m_uiIsIdle = true;
        m_work.notify_one();
        m_uiWork.wait(hold, [&] { return m_isEnding || m_wakes != wakes || m_uiQueue.first; });
        m_uiIsIdle = false;
    }
}

void MultiThreadEngine::RunWorkerTasks(IShouldStopPumpingUITasks* stop) {
    std::unique_lock hold(m_mutex);
    for (;;) {
        const uint64_t wakes = m_wakes;
        if (stop) {
            hold.unlock();
            const bool stops = stop->ShouldStopPumping();
            hold.lock();
            if (stops) {
                m_work.notify_one();  // other threads take the tasks that are left
                return;
            }
        }
        if (m_isEnding) return;
        TaskToDo* const task = m_busy < AllowedLocked() ? PickLocked(false) : nullptr;
        if (!task) {
            m_work.wait(hold, [&] {
                return m_isEnding || (stop && m_wakes != wakes) || (m_busy < AllowedLocked() && HasWorkerTaskLocked());
            });
            continue;
        }
        m_busy++;
        if (m_workerQueue.first) m_work.notify_one();
        hold.unlock();
        const bool before = std::exchange(tRunsWorkerTask, true);
        task->Run();
        tRunsWorkerTask = before;
        Finish(*task, true);
        hold.lock();
    }
}

void* MultiThreadEngine::Work(void* engine) {
    static_cast<MultiThreadEngine*>(engine)->RunWorkerTasks(nullptr);
    return nullptr;
}

// A task that waits doesn't count as a running one.
void MultiThreadEngine::PumpWorkerTasks(IShouldStopPumpingUITasks& stop) {
    const bool isInTask = std::exchange(tRunsWorkerTask, false);
    if (isInTask) {
        const std::lock_guard hold(m_mutex);
        m_busy--;
        m_work.notify_one();
    }
    RunWorkerTasks(&stop);
    if (isInTask) {
        const std::lock_guard hold(m_mutex);
        m_busy++;
    }
    tRunsWorkerTask = isInTask;
}

bool MultiThreadEngine::IsInWorkerTask() {
    return tRunsWorkerTask;
}

void MultiThreadEngine::WakePumps() {
    const std::lock_guard hold(m_mutex);
    m_wakes++;
    m_uiWork.notify_all();
    m_work.notify_all();
}

void MultiThreadEngine::DiscardCancelledTasks() {
    const std::lock_guard hold(m_mutex);
    for (Queue* const queue : {&m_uiQueue, &m_workerQueue}) {
        for (TaskToDo* task = queue->first; task;) {
            TaskToDo* const next = task->m_next;
            if (task->ShouldDiscard()) queue->Remove(*task);
            task = next;
        }
    }
}

void MultiThreadEngine::PurgeTasksOf(const void* owner) {
    const std::lock_guard one(m_purge);
    std::unique_lock hold(m_mutex);
    m_purged = owner;
    for (Queue* const queue : {&m_uiQueue, &m_workerQueue}) {
        for (TaskToDo* task = queue->first; task;) {
            TaskToDo* const next = task->m_next;
            if (task->owner == owner) queue->Remove(*task);
            task = next;
        }
    }
    m_finished.wait(hold, [&] { return !IsRunningLocked(owner); });
    m_purged = nullptr;
}
