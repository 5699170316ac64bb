/*
 * Builds the run queues with their contexts and threads, finds the queue that serves a priority
 * and system, and takes everything down again. InitExecSystem reads the settings, makes a queue
 * for each row of kRows that gets threads, gives the other rows an alias, and makes its caller the
 * user interface's thread. Worker threads start later, when StartThreadsFor meets a system or
 * priority that was not in use, and FinishExec ends them before it frees what they use. The state
 * hangs on gExec; some functions test it for null, while others, such as RunQFromIndex, need a
 * successful InitExecSystem first.
 */
#include "execsys/ExecSystemPriv.h"

#include <sched.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <new>
#include <string>

#include "execsys/Countdown.h"
#include "execsys/DSHeader.h"
#include "execsys/ElementRunner.h"
#include "execsys/ExecObservers.h"
#include "execsys/ExtraSystems.h"
#include "execsys/ThreadChecks.h"
#include "execsys/UIThreadTime.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QuietLock.h"
#include "mgcore/Settings.h"
#include "mgcore/Strings.h"
#include "mgcore/Time.h"
#include "mgcore/UseMarks.h"
#include "windows/UITasks.h"

namespace {

// Negative numbers of threads in the table of queues.
constexpr int32_t kUsualCount = -2, kOnePerProcessor = -1, kTimeCriticalCount = -3;
constexpr int32_t kMostContexts = 256;
// The same numbers as above with another meaning: as the common number of threads, -1 sends
// InitExecSystem to the settings of the single queues, and -2 stands for a setting that is absent.
constexpr int32_t kNotConfigured = -2, kPerQueue = -1;
constexpr int32_t kSystems = 6, kLevels = 5;

// A predefined queue. One that gets no threads is served by another queue.
struct QueueRow {
    // After row 0, group is the first row of the same system, so index - group is the level in it:
    // row 8 has group 6 and level 2. fallback is the row to try when this one has no threads.
    int32_t group, priority, count, fallback;
};
constexpr QueueRow kRows[kPredefinedQueues] = {
    {0, 1, 1, 0},    {1, 0, 0, 2},    {1, 1, -2, 0},   {1, 2, -2, 2},   {1, 3, -2, 3},  {1, 4, -3, 4},
    {6, 0, 0, 7},    {6, 1, -2, 2},   {6, 2, -2, 7},   {6, 3, -2, 8},   {6, 4, -3, 9},  {11, 0, 0, 12},
    {11, 1, -2, 2},  {11, 2, -2, 12}, {11, 3, -2, 13}, {11, 4, -3, 14}, {16, 0, 0, 17}, {16, 1, -2, 2},
    {16, 2, -2, 17}, {16, 3, -2, 18}, {16, 4, -3, 19}, {21, 0, 0, 22},  {21, 1, -2, 2}, {21, 2, -2, 22},
    {21, 3, -2, 23}, {21, 4, -3, 24},
};
int32_t SystemOf(int32_t index) {
    // Each system after the first has five rows: group 6 gives (6 - 1) / 5 + 1 = 2, and group 21
    // gives 5.
    return index ? (kRows[index].group - 1) / 5 + 1 : 0;
}

struct ESystem {
    std::unique_ptr<RunQ> queue;
    // The queue that serves this one: its own index if it has threads, 0 for the user interface's
    // queue.
    int32_t alias = 0;
};

struct State {
    ESystem systems[kPredefinedQueues];
    // Column 0 is left at 0, which sends programs of system 0 to the user interface's queue.
    int32_t priorityTable[kLevels][kSystems] = {};
    int32_t processors = 1;
    int32_t threadsPerQueue = kNotConfigured;
    bool isConfigured = false;  // the settings give a number of threads
    int32_t growCapacity = 24;
    // The systems and priorities that programs have asked for; guarded by the mutex, as is the starting of threads.
    ThMutex mutex = nullptr;
    // Systems 0 and 1 count as used from the start. No level does, so the first call of
    // StartThreadsFor gets past its early return.
    bool systemUsed[kSystems] = {true, true}, levelUsed[kLevels] = {};
    bool lacksThreads = false;  // the machine had none left: the next program tries again
};
State* gExec;  // exists while the execution systems run

std::string TokenName(int32_t index) {
    return index ? "execThreadsOfQueue" + std::to_string(index) : "execThreadsPerQueue";
}
bool ReadToken(int32_t index, int32_t* value) {
    return !CfgGetDefault(FourCC("I32 "), TokenName(index).c_str(), value);
}
MgErr WriteToken(int32_t index, int32_t value) {
    uint8_t name[256];
    CToPStr(TokenName(index).c_str(), name);
    // kNotConfigured takes the setting away instead of storing -2. A setting that can't be read
    // counts as absent already, which is no error.
    if (value != kNotConfigured) return CfgWrite(FourCC("I32 "), name, &value);
    int32_t present;
    return ReadToken(index, &present) ? CfgRemove(FourCC("I32 "), name) : kErrNone;
}

int32_t UsableProcessors() {
    cpu_set_t set;
    // Counts the processors that the calling thread may use, not those of the machine. If the call
    // fails, as it does when the kernel's mask is larger than cpu_set_t, the answer is 1.
    return sched_getaffinity(0, sizeof set, &set) ? 1 : std::max(CPU_COUNT(&set), 1);
}

// The queue that serves one without threads.
int32_t ResolveAlias(int32_t index, const int32_t* counts) {
    if (counts[index]) return index;
    int32_t group = kRows[index].group, at = index;
    const int32_t offset = index - group;
    // Follows the fallbacks until a queue has threads. Queue 0 ends the search in any case. For
    // index 8 without threads the path is 7, then 2.
    for (;;) {
        at = kRows[at].fallback;
        if (counts[at] || !at) return at;
        // offset carries the level into the other system: from index 10 it is 4, and in the group
        // of row 2 that gives row 4 + 1 = 5, whose fallback is tried next.
        if (kRows[at].group && kRows[at].group != group) {
            group = kRows[at].group;
            at = offset + group;
        }
    }
}

void WakeMainLoop() {
    if (IQXManagerMinimal* manager = GetManagerInterface()) manager->WakeMainLoop();
}
MgErr CreateRunQueue(int32_t index, int32_t count) {
    // Queue 0 has room for its single context only. The others can grow later through AddThreads.
    std::unique_ptr<RunQ> queue = NewRunQueue(static_cast<uint32_t>(index), SystemOf(index), kRows[index].priority,
                                              count, index ? std::max(gExec->growCapacity, count) : count);
    gExec->systems[index].queue = std::move(queue);
    return gExec->systems[index].queue ? kErrNone : MgErr{kErrNoMemory};
}

// Makes the calling thread the user interface's.
void AdoptUIThread() {
    RunQ* const queue = gExec->systems[0].queue.get();
    EContext* const context = queue->Context(0);
    ThThread thread = ThGetCurrentThreadRec();
    // A thread without a record gets one here, since its priority and group index are read from it
    // below.
    if (!thread) ThPseudoThreadCreate(&thread);
    context->thread = thread;
    context->threadStarted = 1;
    SetCurrentEContext(context);
    context->priority = ThThreadGetPriority(thread);
    // This thread is a group of its own, while the workers of a queue share one.
    context->threadGroup = ThThreadGetIndex(thread);
    OccSetThreadGroup(context->threadGroup, context->threadGroup);
    OccSetThreadGroupWakeProc(context->threadGroup, GroupWakeProc, queue);
    OccSetUIThreadGroup(context->threadGroup);
    queue->wakeHook = WakeMainLoop;
    CDSetSecondCounter(&context->breakCounter);
}

std::string ThreadName(int32_t index, int32_t slot) {
    char name[64];
    // The index is written in hexadecimal: slot 0 of queue 10 is QX_ESysa_Thr0.
    SPrintfN(name, sizeof name, "QX_ESys%x_Thr%d", index, slot);
    return name;
}

}  // namespace

// Called when a handler of the queue's threads has fired. Any of these threads may run it.
void GroupWakeProc(void* queue, uint32_t) {
    auto* runQ = static_cast<RunQ*>(queue);
    // Read once, since FinishExec may clear the hook between a test and the call.
    if (void (*const hook)() = runQ->wakeHook) hook();
    WakeIdleContext(runQ, nullptr);
}

static void DeleteContext(EContext* context) {
    // Also takes null, or a context without an event, as AddEContexts passes them on when it
    // fails.
    if (context && context->wakeEvent) ThEventDestroy(context->wakeEvent);
    if (context) std::free(context->l1Block);  // belongs to the user interface's thread
    delete context;
}
void DeleteContexts(RunQ* queue) {
    // The threads must have ended. The array keeps the old pointers, so nothing may visit the
    // queue's contexts after this.
    for (int32_t i = 0; i < queue->Contexts(); i++) DeleteContext(queue->Context(i));
    ThMutexDestroy(queue->mutex);
}

static void AskToEnd(EContext* context) {
    // Cleared before the event is signalled, so that a thread that wakes finds it. The zero in
    // breakCounter is for a thread that is busy with an element.
    context->active = 0;
    context->breakCounter = 0;
    ThEventSignal(context->wakeEvent);
}
void AskContextsToEnd(RunQ* queue) {
    for (int32_t i = 0; i < queue->Contexts(); i++) {
        EContext* const context = queue->Context(i);
        if (!context->thread) continue;
        // A background thread may get little processor time on a busy machine and would hold up
        // the end.
        if (context->priority == kThBackground) ThThreadSetPriority(context->thread, kThNormal);
        AskToEnd(context);
    }
}
uint32_t gLongestHangMs = 120000;  // long enough for data that are still being written
bool EndContexts(RunQ* queue, int64_t untilMs) {
    for (int32_t i = 0; i < queue->Contexts(); i++) {
        EContext* const context = queue->Context(i);
        for (; context->thread && context->threadActive; ThSleep(1)) {
            if (MonotonicMs() >= untilMs) return false;
            // Asked again in each round, because RunCurrent sets breakCounter to 1 when it begins
            // an element and can so wipe out an earlier request.
            AskToEnd(context);
        }
        // Clearing threadActive was the thread's last access to its context.
        if (context->thread) ThThreadDestroy(context->thread);
        context->thread = nullptr;
    }
    return true;
}

MgErr AddEContexts(RunQ* queue, int32_t execSystem, int32_t priority, int32_t count) {
    // count is the number wanted in all, not the number to add; contexts that exist stay. The
    // array was made with capacity entries and does not grow.
    count = std::min(count, queue->capacity);
    for (int32_t i = queue->Contexts(); i < count; i++) {
        auto* context = new (std::nothrow) EContext;
        if (!context || ThEventCreate(&context->wakeEvent, "execWake", 0)) {
            DeleteContext(context);
            return kErrNoMemory;
        }
        context->queue = queue;
        context->queueIndex = queue->index;
        context->execSystem = execSystem;
        context->priority = priority;
        // The context is complete before its pointer is stored, and the pointer is stored before
        // nContexts counts it. A reader that loads the count with acquire finds no empty entry
        // below it.
        queue->contexts[static_cast<size_t>(i)].store(context, std::memory_order_release);
        queue->nContexts.store(i + 1, std::memory_order_release);
    }
    return kErrNone;
}

std::unique_ptr<RunQ> NewRunQueue(uint32_t index, int32_t execSystem, int32_t priority, int32_t count,
                                  int32_t capacity) {
    std::unique_ptr<RunQ> queue(new (std::nothrow) RunQ);
    if (!queue) return nullptr;
    queue->index = index;
    queue->capacity = capacity;
    queue->contexts.reset(new (std::nothrow) std::atomic<EContext*>[static_cast<size_t>(capacity)] {});
    if (!queue->contexts || ThMutexCreate(&queue->mutex, "")) return nullptr;
    if (!AddEContexts(queue.get(), execSystem, priority, count)) return queue;
    // Also frees the contexts that were made before the failure; the queue's own destruction
    // doesn't do this.
    DeleteContexts(queue.get());
    return nullptr;
}

bool gResetsFenceThreads = false;

// Call it on the thread that is to serve the user interface. When the systems exist already, it
// leaves them as they are and succeeds.
MgErr InitExecSystem() {
    gResetsFenceThreads = CanFenceThreads();
    if (gExec) return kErrNone;
    gExec = new (std::nothrow) State;
    if (!gExec) return kErrNoMemory;
    ExecObserverDispatcher::Instance().Initialize();
    gExec->processors = UsableProcessors();
    DbgMsg(kDPrintf) << "InitExecSystem()                                      will use: " << gExec->processors
                     << " processors";
    const int32_t most = GetSetting("MaxCPUsSystemPool");
    // The setting can lower the number of processors but not raise it, and values below 1 are
    // ignored.
    if (most >= 1) gExec->processors = std::min(gExec->processors, most);
    // Two processors give 4 threads for a queue, sixteen give 16.
    const int32_t usual = std::max(gExec->processors, 4);
    gExec->threadsPerQueue = usual;
    gExec->isConfigured = ReadToken(0, &gExec->threadsPerQueue);
    // Any number below -1 is taken for -1, which asks for a number for each queue.
    gExec->threadsPerQueue = std::max(gExec->threadsPerQueue, kPerQueue);
    // Leaves room for half as many threads again: 32 give 48, while 8 give 12 and leave the 24 in
    // place. ExecThreadGrowCapacity can replace the result, within 1 to 256.
    gExec->growCapacity = std::max(gExec->growCapacity, gExec->threadsPerQueue + gExec->threadsPerQueue / 2);
    CfgGetDefault(FourCC("I32 "), "ExecThreadGrowCapacity", &gExec->growCapacity);
    gExec->growCapacity = std::clamp(gExec->growCapacity, 1, kMostContexts);

    // Threads whose priorities are the same for the system would only take turns: one queue serves several levels then,
    // the highest first.
    uint8_t isDistinct[kThPriorityClasses];
    ThThreadGetDistinctPriorityClasses(isDistinct);
    // Queue 0 gets one context, for the calling thread. The loop fills in the others.
    int32_t counts[kPredefinedQueues] = {1};
    for (int32_t i = 1; i < kPredefinedQueues; i++) {
        int32_t count = kRows[i].count;
        if (gExec->threadsPerQueue == kPerQueue) ReadToken(i, &count);
        if (count == kTimeCriticalCount || count == kUsualCount) count = usual;
        if (count == kOnePerProcessor) count = gExec->processors;
        // With a common number of 0 no worker queue is made, and the aliases lead all rows to
        // queue 0.
        const bool hasThreads = gExec->threadsPerQueue && isDistinct[kRows[i].priority];
        counts[i] = hasThreads ? std::clamp(count, 0, kMostContexts) : 0;
    }
    MgErr err = ThMutexCreate(&gExec->mutex, "execSystems");
    for (int32_t i = 0; i < kPredefinedQueues && !err; i++) {
        gExec->systems[i].alias = ResolveAlias(i, counts);
        if (counts[i]) err = CreateRunQueue(i, counts[i]);
    }
    if (err) {
        FinishExec();
        return err;
    }
    // Level 2 of system 2 is row 5 * 1 + 1 + 2 = 8. The table holds the queue that serves this
    // row, for example 7 if row 8 has no threads.
    for (int32_t level = 0; level < kLevels; level++)
        for (int32_t system = 1; system < kSystems; system++)
            gExec->priorityTable[level][system] = gExec->systems[5 * (system - 1) + 1 + level].alias;
    AdoptUIThread();
    // Without the countdown, elements that run long keep their thread; everything else works.
    if (!CDMgrInit()) CDSetTickHook(CheckExecThreads);
    SetUISliceShort(false);
    LimitUITasks(true);
    return kErrNone;
}

void FinishExec() {
    LimitUITasks(false);  // this thread only waits for the others from now on
    if (!gExec) return;
    DbgMsg(kDPrintf) << "FINISH EXEC: Start";
    if (RunQ* const ui = gExec->systems[0].queue.get()) {
        // The hooks go first, so that a handler that fires late doesn't reach for the queue or the
        // main loop.
        ui->wakeHook = nullptr;
        if (ui->Contexts() && ui->Context(0)->thread)
            OccSetThreadGroupWakeProc(ui->Context(0)->threadGroup, nullptr, nullptr);
    }
    EnableThreadCheck(false);
    // Must end while the breakCounter that AdoptUIThread handed over still exists.
    CDMgrFinish();
    const auto forEachQueue = [](const auto& visit) {
        for (int32_t index = 1; index < kPredefinedQueues; index++)
            if (RunQ* const queue = gExec->systems[index].queue.get()) visit(queue);
    };
    // All threads are asked before the first is waited for, so they can end side by side. Queue 0
    // is left out: its thread is no worker.
    forEachQueue(AskContextsToEnd);
    // A host that goes on may have a thread that waits for ever. An application would never end.
    const int64_t untilMs = MGGetIsTopLevel(nullptr) ? MonotonicMs() + gLongestHangMs : kForEver;
    bool haveEnded = true;
    forEachQueue([&](RunQ* queue) {
        if (queue->Contexts() && queue->Context(0)->thread)
            OccSetThreadGroupWakeProc(queue->Context(0)->threadGroup, nullptr, nullptr);
        // EndContexts stands on the left of &&, so this queue is waited for even when an earlier
        // one has failed. All share one time limit.
        haveEnded = EndContexts(queue, untilMs) && haveEnded;
    });
    haveEnded = DisposeExtraSystems(untilMs) && haveEnded;
    DbgMsg(kDPrintf) << "FINISH EXEC: Disposing Threads";
    // The context of this thread is deleted below, so the thread has to forget it before.
    SetCurrentEContext(nullptr);
    if (!haveEnded) {
        DbgMsg(kDWarn) << "A program has not come back from a library or a disk: the application ends without it";
        return;  // the hanging thread uses the systems until the application has ended
    }
    for (const ESystem& system : gExec->systems)
        if (system.queue) DeleteContexts(system.queue.get());
    // Null if InitExecSystem failed to create it.
    if (gExec->mutex) ThMutexDestroy(gExec->mutex);
    ExecObserverDispatcher::Instance().Uninitialize();
    delete gExec;
    gExec = nullptr;
}

// The caller holds the mutex.
static MgErr StartESystemThreads(int32_t index) {
    if (!gExec || index < 1 || index >= kPredefinedQueues) return kErrBadArg;
    RunQ* const queue = gExec->systems[index].queue.get();
    // Contexts with a thread are passed over, so a call after AddEContexts or after a failure
    // starts just those that lack one. A row without a queue is no error.
    for (int32_t i = 0; queue && i < queue->Contexts(); i++) {
        EContext* const context = queue->Context(i);
        if (context->thread) continue;
        const std::string name = ThreadName(index, i);
        DbgMsg(kDPrintf) << "starting " << name.c_str() << " , capacity: " << queue->capacity;
        context->active = 1;
        // The new thread waits in ExecWorkerMain for threadStarted, which leaves time to fill in
        // its group below.
        if (const MgErr err = ThThreadCreate(&context->thread, ExecWorkerMain, context, name.c_str())) return err;
        // The first context allocates the group and registers the wake procedure; the others join
        // that group.
        if (!i) {
            context->threadGroup = OccAllocThreadGroup();
            OccSetThreadGroupWakeProc(context->threadGroup, GroupWakeProc, queue);
        } else {
            context->threadGroup = queue->Context(0)->threadGroup;
        }
        OccSetThreadGroup(ThThreadGetIndex(context->thread), context->threadGroup);
        // The wait that follows matters to EndContexts, which takes a thread with threadActive at
        // 0 for one that has ended.
        context->threadStarted = 1;
        while (!context->threadActive) ThSleep(1);
    }
    return kErrNone;
}

MgErr AddThreads(RunQ* queue, int32_t count) {
    const ThMutexScope lock(gExec->mutex);
    // count is the total wanted, and the queue needs its first context as the pattern for the new
    // ones. If a thread fails to start, its context stays, and a later call tries again.
    const MgErr err = AddEContexts(queue, queue->Context(0)->execSystem, queue->Context(0)->priority, count);
    return err ? err : StartESystemThreads(static_cast<int32_t>(queue->index));
}

MgErr StartThreadsFor(int32_t priority, int32_t execSystem) {
    if (!gExec) return kErrGeneric;
    // A negative system means system 1, and priorities are forced into 0 to 4. A system above 5 is
    // an error here, whereas RunQIndexFor takes it for 5.
    const int32_t system = execSystem < 0 ? 1 : execSystem, level = std::clamp(priority, 0, kLevels - 1);
    if (system >= kSystems) return kErrBadArg;
    const ThMutexScope lock(gExec->mutex);
    // After a failed start the way out is closed, so that the next program tries again.
    if (gExec->systemUsed[system] && gExec->levelUsed[level] && !gExec->lacksThreads) return kErrNone;
    gExec->systemUsed[system] = gExec->levelUsed[level] = true;
    gExec->lacksThreads = false;
    // Covers each used system at each used level. If the first program asks for priority 1 in
    // system 2, rows 2 and 7 qualify, as system 1 counts as used already.
    for (int32_t i = 1; i < kPredefinedQueues; i++) {
        if (!gExec->systemUsed[SystemOf(i)] || !gExec->levelUsed[kRows[i].priority]) continue;
        // A queue without threads is served by another queue, whose system no program may have asked for.
        const int32_t serving = gExec->systems[i].alias;
        if (serving && StartESystemThreads(serving)) gExec->lacksThreads = true;
    }
    // Other queues may lack threads: a program runs as long as its own queue has one.
    const int32_t own = gExec->priorityTable[level][system];
    // 0 is the user interface's queue, which needs no thread from here.
    return !own || gExec->systems[own].queue->Context(0)->thread ? kErrNone : MgErr{kErrNoMemory};
}

// Sets the reset flags of all contexts. True when a context is on a path without a lock.
static bool SetResetFlags(uint32_t flag) {
    // Also keeps AddThreads from adding contexts between the two passes.
    const ThMutexScope lock(gExec->mutex);
    const auto forEachContext = [](auto visit) {
        for (const ESystem& system : gExec->systems)
            for (int32_t i = 0; system.queue && i < system.queue->Contexts(); i++) visit(*system.queue->Context(i));
    };
    forEachContext([flag](EContext& context) { context.resetFlag = flag; });
    // The visitor is a plain function pointer and can't capture flag, so the choice is made
    // outside.
    ForEachExtraContext(flag ? [](EContext& context) { context.resetFlag = 1; }
                             : [](EContext& context) { context.resetFlag = 0; });
    // The flags have to be visible before the pause words are read. Otherwise a context could
    // enter its path with the old flag and not be noticed.
    if (gResetsFenceThreads) FenceThreads();
    bool isBusy = false;
    forEachContext([&isBusy](EContext& context) { isBusy |= context.pauseWord != 0; });
    static bool isExtraBusy;  // a static variable, since visitors take no argument; guarded by the lock
    isExtraBusy = false;
    ForEachExtraContext([](EContext& context) { isExtraBusy |= context.pauseWord != 0; });
    return isBusy || isExtraBusy;
}
void BeginExecReset() {
    constexpr uint32_t kMostMs = 10000;
    if (!gExec) return;
    const uint32_t start = MilliSecs();
    // Each round sets the flags anew, which also reaches contexts that were added since the last
    // one.
    while (SetResetFlags(1)) {
        if (MilliSecs() - start >= kMostMs) {
            DbgMsg(kDWarn) << "Execution systems not responding to reset being turned on";
            return;
        }
        if (IQXManagerMinimal* manager = IsUIThreadContext() ? GetManagerInterface() : nullptr)
            manager->ProcessOSEvents();
        ThSleep(1);
    }
    RequestBreakAll();
}
void EndExecReset() {
    if (gExec) SetResetFlags(0);
}

// Priority 3 in system 4 finds the entry for row 5 * 3 + 1 + 3 = 19.
int32_t RunQIndexFor(int32_t priority, int32_t execSystem) {
    return gExec
        ->priorityTable[std::clamp(priority, 0, kLevels - 1)][execSystem < 0 ? 1 : std::min(execSystem, kSystems - 1)];
}
RunQ* RunQFromIndex(int32_t index) {
    if ((index & 0xFFFF) >= kFirstExtraQueue) return ExtraRunQ(index);
    const ESystem& system = gExec->systems[index & 0xFFFF];
    // One step is enough, since ResolveAlias has followed the whole chain of fallbacks.
    return system.queue ? system.queue.get() : gExec->systems[system.alias].queue.get();
}
// True when the host's thread on which an element ran last has gone: nobody serves its queue any more.
static bool HasGone(const EContext& context) {
    return context.execSystem == kExtraSystem && !context.queue->Context(0)->threadStarted;
}
RunQ* RunQFor(const QE* element) {
    // An element returns to the queue on which it ran last. Before its first run, its own runQueue
    // decides if it is set, and otherwise its program does.
    if (element->context && !HasGone(*element->context)) return element->context->queue;
    if (element->runQueue) return element->runQueue;
    const DSHeader& owner = *element->owner;
    return RunQFromIndex(owner.execSystem < 0 ? RunQIndexFor(owner.priority, 1) : owner.dsExecSystemIndex.load());
}

int32_t EnQRunQ(QE* element) {
    return EnQOnRunQ(RunQFor(element), element);
}
int32_t EnqPrRunQ(int32_t index, QE* element) {
    if (!element || (ChecksQElements() && !IsValidQE(element))) {
        DbgMsg(kDWarn) << "NULL or bad QE in EnqPrRunQ! qe:" << DbgFmtPtr(element) << ", esIdx:" << index;
        return kErrBadArg;
    }
    // Checked before RunQFromIndex, which uses a predefined index in the array as it is.
    if (index < 0 || (index >= kPredefinedQueues && !ExtraRunQ(index))) {
        DbgMsg(kDWarn) << "bad dsExecSystemIndex in EnqPrRunQ! esIdx:" << index;
        return kErrBadArg;
    }
    return EnQOnRunQ(RunQFromIndex(index), element);
}

int32_t UsualThreads() {
    // With a number for each queue there is no common one, so the rule of InitExecSystem answers:
    // one per processor, but at least 4.
    return gExec->threadsPerQueue == kPerQueue ? std::max(gExec->processors, 4) : gExec->threadsPerQueue;
}
RunQ* OwnRunQ(int32_t index) {
    // Null for a row without threads; RunQFromIndex would follow the alias instead.
    return gExec ? gExec->systems[index].queue.get() : nullptr;
}
void ForEachContext(void (*visit)(EContext& context)) {
    for (int32_t index = 0; index < kPredefinedQueues; index++) {
        RunQ* const queue = OwnRunQ(index);
        // Takes no lock, and also visits contexts whose thread has not been started.
        for (int32_t i = 0; queue && i < queue->Contexts(); i++) visit(*queue->Context(i));
    }
    ForEachExtraContext(visit);
}

// Operation 0 reads the numbers in use, 1 reads the settings, and 2 writes them for the next
// InitExecSystem. The array holds its count, 27, and then the values: 0 to 24 for queues 1 to 25,
// 25 for the common number, and 26 for the processors.
MgErr ConfigExec(UHandle* array, int32_t operation) {
    constexpr int32_t kValues = 27;
    if (!gExec) return kErrGeneric;
    if (!array || operation < 0 || operation > 2) return kErrBadArg;
    const auto sizeOf = [array] { return *array ? *reinterpret_cast<int32_t*>(**array) : 0; };
    if (operation == 2 && sizeOf() != kValues) return kErrBadArg;
    if (sizeOf() != kValues)
        if (const MgErr err = DSSetHSzOrNewHClr(array, (kValues + 1) * sizeof(int32_t))) return err;
    // Taken after the resizing, which may have moved the block.
    auto* const values = reinterpret_cast<int32_t*>(**array) + 1;
    if (operation == 2) {
        // Single numbers are kept only when the common one is -1, as InitExecSystem doesn't read
        // them otherwise. In the other case their settings are removed.
        const bool perQueue = values[25] == kPerQueue;
        MgErr result = kErrNone;
        for (int32_t i = 1; i < kPredefinedQueues; i++) {
            const MgErr err = WriteToken(i, perQueue ? values[i - 1] : kNotConfigured);
            // The loop goes on after an error, so the other settings are still written, and the
            // first error is returned.
            if (!result) result = err;
        }
        const MgErr err = WriteToken(0, values[25]);
        return result ? result : err;
    }
    values[-1] = kValues;
    for (int32_t i = 1; i < kPredefinedQueues; i++) {
        int32_t& value = values[i - 1];
        const RunQ* const queue = gExec->systems[i].queue.get();
        // In operation 0 a row that another queue serves counts 0 threads.
        value = operation ? kNotConfigured : queue ? queue->Contexts() : 0;
        if (operation) ReadToken(i, &value);
    }
    values[25] = operation || !gExec->isConfigured ? kNotConfigured : gExec->threadsPerQueue;
    if (operation) ReadToken(0, &values[25]);
    values[26] = gExec->processors;
    return kErrNone;
}

void DumpExecSystems() {
    for (int32_t index = 0; gExec && index < kPredefinedQueues; index++) {
        RunQ* const queue = gExec->systems[index].queue.get();
        if (!queue) continue;
        // Held so that the queued elements stay in place while they are printed.
        const QuietLock lock(queue->mutex);
        DbgMsg(kDPrintf) << "ESIdx (" << index << ") dqPending(" << queue->waiting << ") nECs(" << queue->Contexts()
                         << ") qCount(" << queue->queue.Count() << ")";
        for (int32_t i = 0; i < queue->Contexts(); i++) {
            const EContext& context = *queue->Context(i);
            if (!context.thread) continue;
            DbgMsg(kDPrintf) << "  thr(" << DbgFmtPtr(context.thread) << (context.threadActive ? "T" : "F")
                             << ") executing(" << context.executing.load() << ") break(" << context.breakCounter.load()
                             << ")";
        }
        queue->queue.ForEach([](uint32_t level, const QE& element) {
            DbgMsg(kDPrintf) << "  RunQ Pr" << level << " (" << DbgFmtPtr(&element) << ")";
        });
    }
}

int32_t Test_GetCurrentESystemIndex() {
    const EContext* const context = GetCurrentEContext();
    // The same low 16 bits by which RunQFromIndex picks a predefined queue.
    return context ? static_cast<int32_t>(context->queueIndex & 0xFFFF) : -1;
}
int32_t Test_NumOfAllocatedThreads() {
    const EContext* const context = GetCurrentEContext();
    // Counts contexts, also those whose thread has not been started.
    return context ? context->queue->Contexts() : -1;
}
