// Records of the engine's threads. A table holds each record under its index, and the thread keeps its own one in
// thread-specific storage. Slot 0 belongs to the start-up thread.
#include "mgcore/ThThread.h"

#include <pthread.h>
#include <sched.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <string>
#include <utility>

#include "mgcore/ConfigCoreTypes.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/FloatControls.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QuietLock.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/ThEvent.h"
#include "mgcore/ThMutex.h"
#include "mgcore/Time.h"
#include "qxrt/Application.h"

struct ThThreadRec {
    uint32_t tag;  // set when the record is complete and its thread runs
    pthread_t system;
    uint32_t index;
    void* taggedValue;
    uint32_t taggedTag;
    int32_t pseudo;  // 1: the engine has not made the thread
    ThThreadProc entry;
    void* arg;
    int64_t kernelId;  // -1 until the thread has stored its number
    char name[16];
};

namespace {

constexpr uint32_t kThreadTag = FourCC("Thrd");
constexpr size_t kNameLength = 15;  // the limit of the kernel
constexpr size_t kRealTimeStackBytes = 262144;

ThMutex gCreateThread;  // guards the table and changes of records; exists while the service runs
ThThread gThreads[kMaxThreads];
ThThreadRec gStartUpRecord;
pthread_key_t gRecordKey;
pthread_attr_t gAttributes;
pthread_t gStartUpThread, gServiceThread;

// One row for each priority class, from lowest to highest, with the class as index. SetUpPolicies
// and SetUpPriorities fill in the zeros while the service starts; the true for normal is not
// computed and stays.
struct {
    const char* label;
    const char* policyKey;
    const char* priorityKey;
    int policy;
    int32_t priority;
    bool distinct;  // differs from the class below it
} gClasses[kThPriorityClasses] = {
    {"background", "thpolicy_bgrnd", "thpri_bgrnd", 0, 0, false},
    {"normal", "thpolicy_normal", "thpri_normal", 0, 0, true},
    {"high (VI 'above normal')", "thpolicy_high", "thpri_high", 0, 0, false},
    {"very high (VI 'high')", "thpolicy_vhigh", "thpri_vhigh", 0, 0, false},
    {"time critical", "thpolicy_tcrit", "thpri_tcrit", 0, 0, false},
};

// Reads a scheduler policy from the settings. An unknown word changes nothing.
void getPolicyFromConfig(const char* key, int* policy) {
    std::string word;
    // With no setting the caller's value stays, which lets SetUpPolicies go from the process's
    // policy to pthread_policy and then to the key of a class.
    if (CfgGetDefault(FourCC("NStr"), key, &word) || word.empty()) return;
    if (word == "other")
        *policy = SCHED_OTHER;
    else if (word == "fifo")
        *policy = SCHED_FIFO;
    else if (word == "rr")
        *policy = SCHED_RR;
    else
        DbgMsg(kDPrintf) << "ignoring unknown policy in config token " << key << ": " << word.c_str();
}

const char* PolicyName(int policy) {
    return policy == SCHED_FIFO ? "SCHED_FIFO" : policy == SCHED_RR ? "SCHED_RR" : "SCHED_OTHER";
}

template <class Value>
void LogClasses(const char* title, Value value) {
    DebugStream log(QX_SOURCE_NAME, __LINE__, kDPrintf);
    log.SetHash(DbgSiteHash(title, 0));
    log << title;
    for (const auto& c : gClasses) log << "\n\t" << c.label << ": " << value(c);
}

// Reports, at severity 4, a call that the system has refused.
void Require(int error, const char* what) {
    if (error) DbgMsg(kDAbort) << what << " returned " << error;
}

// The priority without a setting: the lowest one for the background class, and for the others from that of the process
// upwards.
int32_t UsualPriority(int policy, int ofProcess, int i) {
    // A process priority that the policy does not allow is replaced by the middle of its range.
    // For SCHED_FIFO on Linux, 1 to 99, a process with priority 0 gives base 50 and steps of 49 /
    // 3 = 16: the classes get 1, 50, 66, 82 and 98. SCHED_OTHER allows only 0, so all classes get
    // 0.
    const int lowest = sched_get_priority_min(policy), highest = sched_get_priority_max(policy);
    const int base = ofProcess < lowest || ofProcess > highest ? (lowest + highest) / 2 : ofProcess;
    return i ? base + (i - 1) * ((highest - base) / 3) : lowest;
}

// A policy with which the process was started (by chrt, or a service's settings) is meant for its programs.
void SetUpPolicies() {
    int policy = SCHED_OTHER;
    sched_param param = {};
    Require(pthread_getschedparam(pthread_self(), &policy, &param), "pthread_getschedparam");
    // The kernel can report this flag inside the policy; left there, comparisons with SCHED_FIFO
    // or SCHED_RR would miss.
    policy &= ~SCHED_RESET_ON_FORK;
    getPolicyFromConfig("pthread_policy", &policy);
    for (int i = 0; i < kThPriorityClasses; i++) {
        gClasses[i].policy = policy;
        getPolicyFromConfig(gClasses[i].policyKey, &gClasses[i].policy);
        gClasses[i].priority = UsualPriority(gClasses[i].policy, param.sched_priority, i);
    }
    LogClasses("pthreads using scheduler policies:", [](const auto& c) { return PolicyName(c.policy); });
}

void SetUpScope() {
    int scope = PTHREAD_SCOPE_SYSTEM;
    Require(pthread_attr_getscope(&gAttributes, &scope), "pthread_attr_getscope");
    std::string word;
    int wanted = PTHREAD_SCOPE_SYSTEM;
    if (!CfgGetDefault(FourCC("NStr"), "pthread_scope", &word) && !word.empty() && word != "system") {
        if (word == "process") {
            wanted = PTHREAD_SCOPE_PROCESS;
        } else {
            DbgMsg(kDPrintf) << "ignoring unknown scope in token pthread_scope: " << word.c_str();
            wanted = scope;
        }
    }
    // Linux refuses PTHREAD_SCOPE_PROCESS; scope then keeps its old value, and the log states what
    // is really in force.
    if (wanted != scope && !pthread_attr_setscope(&gAttributes, wanted)) scope = wanted;
    DbgMsg(kDPrintf) << "pthreads using scope: "
                     << (scope == PTHREAD_SCOPE_SYSTEM ? "PTHREAD_SCOPE_SYSTEM" : "PTHREAD_SCOPE_PROCESS");
}

void SetUpPriorities() {
    // Runs after SetUpPolicies, which would otherwise overwrite these settings with the usual
    // priorities.
    for (auto& c : gClasses) CfgGetDefault(FourCC("I32 "), c.priorityKey, &c.priority);
    LogClasses("using thread priorities:", [](const auto& c) { return c.priority; });
    // Background has no class below it, so it is compared with normal above it. With priorities 1,
    // 50, 50, 82 and 98, only high is not distinct.
    gClasses[0].distinct = gClasses[1].priority > gClasses[0].priority;
    for (int i = 2; i < kThPriorityClasses; i++) {
        const auto &below = gClasses[i - 1], &own = gClasses[i];
        gClasses[i].distinct = own.priority > below.priority;
        if (below.priority > own.priority) {
            DbgMsg(kDWarn) << "inconsistent thread priority token configuration: " << below.label
                           << " is higher priority than " << own.label;
        }
    }
}

class ThThread_Service final : public RefcountedServiceObject_T<ThThread_Service> {
    const char* GetName() const override { return "ThThread"; }
    void GetDependencies(IServiceDependencyList& list) override {
        list.Add(GetThMutexService());
        list.Add(GetThEventService());
        list.Add(GetConfigManagerService());
        list.Add(GetConfigCoreTypesService());
    }
    MgErr Initialize() override {
        if (gCreateThread) return kErrNone;
        std::memset(gThreads, 0, sizeof gThreads);
        if (const int error = pthread_key_create(&gRecordKey, nullptr))
            DbgMsg(kDWarn) << "pthread_key_create returned error=" << error;
        Require(pthread_attr_init(&gAttributes), "pthread_attr_init");
        if (MGApp() && MGApp()->IsRealTime())
            Require(pthread_attr_setstacksize(&gAttributes, kRealTimeStackBytes), "pthread_attr_setstacksize");
        SetUpPolicies();
        SetUpScope();
        gServiceThread = pthread_self();
        SetUpPriorities();
        ThMutex mutex = nullptr;
        const MgErr err = ThMutexCreate(&mutex, "gCreateThread");
        // Stored last, since IsRunning takes a mutex here to mean that the key, the attributes and
        // the classes are ready. If ThMutexCreate has failed, this stores null and the service
        // counts as not running.
        __atomic_store_n(&gCreateThread, mutex, __ATOMIC_RELEASE);  // threads from the last run may still read it
        return err;
    }
    MgErr Uninitialize() override {
        __atomic_store_n(&gThreads[0], nullptr, __ATOMIC_RELEASE);  // from here on nobody asks for records
        ThMutex mutex = gCreateThread;
        // Becomes null before the mutex and the key go, so that IsRunning turns later callers away
        // from both.
        __atomic_store_n(&gCreateThread, nullptr, __ATOMIC_RELEASE);
        ThMutexDestroy(mutex);
        pthread_attr_destroy(&gAttributes);
        if (const int error = pthread_key_delete(gRecordKey))
            DbgMsg(kDWarn) << "pthread_key_delete returned error=" << error;
        return kErrNone;
    }
};

bool IsRunning() {
    return __atomic_load_n(&gCreateThread, __ATOMIC_ACQUIRE) != nullptr;
}
bool IsThread(ThThread thread) {
    return thread && thread->tag == kThreadTag;
}

void StoreName(ThThread thread, const char* name) {
    if (!name) {
        std::snprintf(thread->name, sizeof thread->name, "qx%p", static_cast<void*>(thread));
        return;
    }
    const size_t length = std::strlen(name);
    if (length > kNameLength) {
        // Six characters, three dots and six characters make exactly 15: ConfigurationLoader
        // becomes Config...Loader. Names that differ only at the end can still be told apart.
        std::snprintf(thread->name, sizeof thread->name, "%.6s...%s", name, name + length - 6);
        DbgMsg(kDPrintf) << "truncated thread name '" << name << "' to '" << thread->name << "'";
    } else {
        std::memcpy(thread->name, name, length + 1);
    }
    if (!std::strchr(thread->name, ' ')) return;
    DbgMsg(kDPrintf) << "thread name '" << thread->name << "' has spaces, converting to underscores (CAR 322866)";
    for (char* c = thread->name; *c; c++)
        if (*c == ' ') *c = '_';
}

// Also sets the priority of threads that a library starts from this one.
int SetClass(pthread_t thread, int32_t priorityClass) {
    const auto& its = gClasses[priorityClass];
    const sched_param param = {its.priority};
    return pthread_setschedparam(thread, its.policy, &param);
}

// Lies on the stack of StartLocked, which therefore waits for ready before it returns.
struct StartArgs {
    ThThread thread;
    ThEvent ready;
};

void* RunThread(void* startArgs) {
    // Belongs to the creating thread until ready is signalled.
    const auto* start = static_cast<const StartArgs*>(startArgs);
    ThThread thread = start->thread;
    ResetFloatControls();  // a host's thread may have started this one in another mode
    const ThThreadProc entry = thread->entry;
    void* arg = thread->arg;
    pthread_setspecific(gRecordKey, thread);
    pthread_setname_np(pthread_self(), thread->name);
    thread->system = pthread_self();
    thread->kernelId = syscall(SYS_gettid);
    thread->tag = kThreadTag;  // the thread's function may ask for its record at once
    // Calls SetClass and not ThThreadSetPriority: the creating thread holds gCreateThread while it
    // waits for ready, so taking that lock here would block both for ever. A refusal by the system
    // does not stop the thread.
    SetClass(pthread_self(), kThNormal);
    ThEventSignal(start->ready);
    void* result = entry ? entry(arg) : nullptr;
    // The function may have destroyed its own record, so thread must not be used after it. The key
    // is cleared only while the service runs, as Uninitialize deletes it.
    if (IsRunning()) pthread_setspecific(gRecordKey, nullptr);
    return result;
}

// The lowest free index; 0 belongs to the start-up thread.
uint32_t FreeIndexLocked() {
    // The caller must hold gCreateThread until it has filled the slot, or two threads could get
    // the same index. An answer of kMaxThreads means that the table is full.
    for (uint32_t i = 1; i < kMaxThreads; i++)
        if (!gThreads[i]) return i;
    DbgMsg(kDPrintf) << "Thread Array full!!";
    return kMaxThreads;
}

ThThread NewRecord() {
    return reinterpret_cast<ThThread>(DSNewPClr(sizeof(ThThreadRec)));
}

// Starts the thread of a record, and waits until it has reported. Answers 0 or 2.
MgErr StartLocked(ThThread thread) {
    StartArgs start = {thread, nullptr};
    if (ThEventCreate(&start.ready, "threadReady", 0)) return kErrNoMemory;
    pthread_t system;
    const int error = pthread_create(&system, &gAttributes, RunThread, &start);
    if (!error) {
        // The caller's lock stays held during this wait, so the engine's threads start one after
        // the other.
        ThEventWait(start.ready);
        if (thread->kernelId == -1) DbgMsg(kDWarnInternal) << "thread kernel id not initialized";
    }
    ThEventDestroy(start.ready);
    return error ? kErrNoMemory : kErrNone;
}

}  // namespace

IServiceObject* GetThThreadService() {
    return ThThread_Service::Instance();
}

// Answers kErrNoMemory for each failure: a stopped service, no memory, a full table or a thread
// that does not start. On success the thread already runs, and its function may even have ended.
MgErr ThThreadCreate(ThThread* out, ThThreadProc entry, void* arg, const char* name) {
    *out = nullptr;
    if (!IsRunning()) return kErrNoMemory;
    AutoDSPtr<ThThreadRec> thread(NewRecord());
    if (!thread) return kErrNoMemory;
    thread->entry = entry;
    thread->arg = arg;
    thread->kernelId = -1;
    StoreName(thread.Get(), name);

    QuietLock lock(gCreateThread);
    const uint32_t index = FreeIndexLocked();
    if (index == kMaxThreads) return kErrNoMemory;
    thread->index = index;
    gThreads[index] = *out = thread.Get();  // the new thread may look there
    if (StartLocked(thread.Get())) {
        gThreads[index] = *out = nullptr;
        return kErrNoMemory;
    }
    // The record now outlives this call, until ThThreadDestroy disposes of it.
    thread.Release();
    return kErrNone;
}

// Gives the calling thread a record without starting a thread. RunThread takes no part, so this
// function sets the tag and the key itself.
MgErr ThPseudoThreadCreate(ThThread* out) {
    *out = nullptr;
    if (!IsRunning()) return kErrNoMemory;
    AutoDSPtr<ThThreadRec> thread(NewRecord());
    if (!thread) return kErrNoMemory;
    // A host's thread gets a record for each of its calls; only the first call asks the kernel.
    static thread_local const int64_t kernelId = syscall(SYS_gettid);
    thread->pseudo = 1;
    thread->system = pthread_self();
    thread->kernelId = kernelId;

    QuietLock lock(gCreateThread);
    const uint32_t index = FreeIndexLocked();
    if (index == kMaxThreads) return kErrNoMemory;
    thread->index = index;
    thread->tag = kThreadTag;
    pthread_setspecific(gRecordKey, thread.Get());
    gThreads[index] = *out = thread.Release();
    return kErrNone;
}

// For a thread that the engine has made, a call from another thread blocks until it has ended,
// unless it is gServiceThread, which is not joined. A call from the thread itself detaches it and
// does not wait. The handle is invalid afterwards either way.
void ThThreadDestroy(ThThread thread) {
    if (!thread) return;
    if (thread->tag != kThreadTag) {
        DbgMsg(kDWarn) << "threadp does not have correct verifier in ThThreadDestroy";
        return;
    }
    const bool own = pthread_equal(thread->system, pthread_self());
    if (own && IsRunning()) pthread_setspecific(gRecordKey, nullptr);
    if (!own && thread->pseudo) DbgMsg(kDPrintf) << "WARNING: Destroying PseudoThread from another thread";
    {
        // The lock ends before the join below: the other thread may need it to create or destroy
        // threads before it can end.
        QuietLock lock(gCreateThread);
        if (thread->index < kMaxThreads && gThreads[thread->index] == thread)
            __atomic_store_n(&gThreads[thread->index], nullptr, __ATOMIC_RELEASE);
        else
            DbgMsg(kDWarn) << "disposing thread out of range";
    }
    // The engine has not made a pseudo thread, so it neither joins nor detaches it.
    if (!thread->pseudo) {
        int error = 0;
        if (own)
            error = pthread_detach(thread->system);  // nobody will wait for the thread
        else if (!pthread_equal(thread->system, gServiceThread))
            error = pthread_join(thread->system, nullptr);
        if (error) {
            DbgMsg(kDPrintf) << "SysThreadDestroy: sysThread = " << DbgFmtNum("0x%lx", thread->system)
                             << ", err = " << error << " [" << std::strerror(error) << "]\n";
        }
    }
    // Also wipes the tag, so that a later call with the start-up record, whose memory stays, is
    // turned away.
    std::memset(static_cast<void*>(thread), 0, sizeof *thread);
    if (thread != &gStartUpRecord) DSDisposePtr(reinterpret_cast<UPtr>(thread));
}

// Asks for the kernel's thread, which is safe even when the system's descriptor of the thread has gone.
int32_t ThThreadActive(ThThread thread) {
    if (!IsThread(thread)) return 0;
    // Signal 0 delivers nothing and only asks whether the thread exists; tgkill answers 0 when it
    // does.
    if (!syscall(SYS_tgkill, getpid(), thread->kernelId, 0)) return 1;
    if (thread->pseudo) DbgMsg(kDPrintf) << "ThThradActive - invalid pseudothead " << thread->system;
    return 0;
}

ThThread ThGetCurrentThreadRec() {
    // Uninitialize empties slot 0 before it deletes the key, so this test keeps later callers from
    // a deleted key. It also means null for all threads until ThRegisterStartUpThread has run.
    if (!__atomic_load_n(&gThreads[0], __ATOMIC_ACQUIRE)) return nullptr;
    return static_cast<ThThread>(pthread_getspecific(gRecordKey));
}

uint32_t ThThreadGetIndex(ThThread thread) {
    // Null stands for the calling thread. Without a valid record the answer is kMaxThreads, one
    // past the last index.
    if (!thread) thread = ThGetCurrentThreadRec();
    if (IsThread(thread)) return thread->index;
    DbgMsg(kDWarn) << "bad ThThread in ThThreadGetIndex()";
    return kMaxThreads;
}

// Answers 0 in all cases, also for a bad argument or when the system refuses; only the log tells.
// The range check matters because SetClass uses the class as an index unchecked.
MgErr ThThreadSetPriority(ThThread thread, int32_t priorityClass) {
    if (!IsThread(thread) || priorityClass < 0 || priorityClass >= kThPriorityClasses) {
        DbgMsg(kDWarn) << "bad argument to ThThreadSetPriority()";
        return kErrNone;
    }
    const auto& wanted = gClasses[priorityClass];
    QuietLock lock(gCreateThread);
    if (const int error = SetClass(thread->system, priorityClass)) {
        static bool isTold;  // whether it has been reported; guarded by the lock
        DbgMsg(std::exchange(isTold, true) ? kDPrintf : kDWarn)
            << "the system refuses " << PolicyName(wanted.policy) << " with priority " << wanted.priority << ": "
            << std::strerror(error) << "; programs run without it";
    }
    return kErrNone;
}

int32_t ThThreadGetPriority(ThThread thread) {
    if (!IsThread(thread)) {
        DbgMsg(kDWarn) << "invalid ThThread passed to ThThreadGetPriority";
        return kThNormal;
    }
    int policy = SCHED_OTHER;
    sched_param param = {gClasses[kThNormal].priority};
    if (const int error = pthread_getschedparam(thread->system, &policy, &param)) {
        DbgMsg(kDWarn) << "unable determine scheduling policy";
        DbgMsg(kDWarn) << "unable to get priority for thread " << thread->system << ", syserr = " << error
                       << ", assuming normal";
    } else if (policy &= ~SCHED_RESET_ON_FORK; policy == SCHED_OTHER || policy == SCHED_BATCH || policy == SCHED_IDLE) {
        // These policies have only priority 0. Where all classes have 0 too, the search below
        // would stop at background.
        return kThNormal;
    } else if (policy != SCHED_FIFO && policy != SCHED_RR) {
        DbgMsg(kDWarn) << "unrecognized scheduling policy " << policy;
    }
    // Finds the first class whose priority is not below the thread's. With 1, 50, 66, 82 and 98, a
    // priority of 70 gives very high, and 99 gives time critical, where the search ends.
    int32_t priorityClass = kThBackground;
    while (priorityClass < kThTimeCritical && gClasses[priorityClass].priority < param.sched_priority) priorityClass++;
    return priorityClass;
}

void ThThreadGetNativePriorityInfo(uint32_t* background, uint32_t* normal, uint32_t* high, uint32_t* veryHigh,
                                   uint32_t* timeCritical) {
    uint32_t* const out[] = {background, normal, high, veryHigh, timeCritical};
    for (int i = 0; i < kThPriorityClasses; i++) {
        // The low 16 bits hold the priority and the high ones the policy: SCHED_FIFO, 1 on Linux,
        // with priority 50 gives 0x00010032. Callers may pass null for a class they do not need.
        if (out[i]) *out[i] = (gClasses[i].priority & 0xFFFFu) | static_cast<uint32_t>(gClasses[i].policy) << 16;
    }
}

void ThThreadGetDistinctPriorityClasses(uint8_t out[kThPriorityClasses]) {
    for (int i = 0; i < kThPriorityClasses; i++) out[i] = gClasses[i].distinct;
}

void ThThreadSetTaggedData(ThThread thread, void* value, uint32_t tag) {
    if (!thread) return;
    thread->taggedValue = value;
    thread->taggedTag = tag;
}

// Hands back the value whatever its tag; the caller must compare the answer with the tag it
// expects. A null thread gives null and 0.
uint32_t ThThreadGetTaggedData(ThThread thread, void** valueOut) {
    *valueOut = thread ? thread->taggedValue : nullptr;
    return thread ? thread->taggedTag : 0;
}

// The answer points into the record, so it is valid only until ThThreadDestroy.
void ThThreadGetSysThreadRef(ThThread thread, const void** refOut, uint32_t* extraOut) {
    *refOut = thread && thread->system != ~pthread_t{0} ? &thread->system : nullptr;
    *extraOut = 0;
}

// Must run on the start-up thread itself. Initialize clears the table, so a registration before it
// would be lost.
void ThRegisterStartUpThread() {
    gStartUpRecord = {};
    // Keeps ThThreadDestroy from joining or detaching this thread, which the engine has not made.
    gStartUpRecord.pseudo = 1;
    gStartUpRecord.system = pthread_self();
    gStartUpRecord.kernelId = syscall(SYS_gettid);
    gStartUpRecord.tag = kThreadTag;
    gStartUpThread = pthread_self();
    if (IsRunning()) pthread_setspecific(gRecordKey, &gStartUpRecord);
    // Comes last, because ThGetCurrentThreadRec reads the key once this slot is filled; the
    // release order makes the complete record visible with it.
    __atomic_store_n(&gThreads[0], &gStartUpRecord, __ATOMIC_RELEASE);
}

uint64_t ThGetStartUpThreadID() {
    return gStartUpThread;
}
int32_t ThIsStartUpThread() {
    return gStartUpThread && pthread_equal(gStartUpThread, pthread_self());
}

int32_t ThFreeSysUIThread() {
    if (!MGGetIsRunTime(nullptr)) return 0;
    // Only the thread that initialized the service waits, and not for itself, since a thread
    // cannot join itself. With no start-up thread registered, there is nothing to join.
    if (!pthread_equal(gServiceThread, pthread_self()) || !gStartUpThread || ThIsStartUpThread()) return 1;
    pthread_join(gStartUpThread, nullptr);
    return 0;
}

void ThSleep(uint32_t ms) {
    timespec left = {static_cast<time_t>(ms / 1000), static_cast<long>(ms % 1000) * 1000000};
    // After a signal, left holds the time that remains, so the next round does not sleep the whole
    // time again. A call with 2500 ms starts with 2 s and 500000000 ns.
    while (clock_nanosleep(CLOCK_MONOTONIC, 0, &left, &left) == EINTR) {
    }
}

uint32_t ThSleepUntil(uint32_t dueMs, uint32_t nowMs) {
    if (MillisecCmp(dueMs, nowMs) <= 0) return nowMs;
    const int64_t due = UnwrapMs(dueMs);
    const timespec time = {due / 1000, due % 1000 * 1000000};
    // An absolute time needs no remainder: after a signal the same deadline is simply passed
    // again.
    while (clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &time, nullptr) == EINTR) {
    }
    return MilliSecs();
}
