/*
 * Wraps pthread mutexes and reader-writer locks in records behind handles, and prepares raw
 * pthread mutexes, conditions and deadlines for other code. ThMutexCreate reaches InitPosixMutex
 * through PlatformMutexPosix, and there MGApp decides whether the mutex inherits priorities.
 * Acquire and release then go straight to pthreads, with mutex errors logged at kDAbort.
 * Reader-writer locks skip that layer, carry no tag and use default attributes. Conditions and
 * DeadlineIn share the monotonic clock, so the two must change together.
 */
#include "mgcore/ThMutex.h"

#include <dlfcn.h>

#include <cstdio>
#include <new>

#include "mgcore/DebugStream.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/ThPlatformPriv.h"

constexpr int64_t kNanosPerSecond = 1000000000;

// With no application yet, the code goes on past the warning to the inheriting mutex, as the
// protocol of a mutex is fixed once it is initialized. A failure of pthreads becomes kErrNoMemory,
// whatever its error number.
MgErr InitPosixMutex(pthread_mutex_t* mutex) {
    const MGAppInterface* app = MGApp();
    if (!app)
        DbgMsg(kDWarnInternal) << "mutex created before mgcore is initialized, move caller to after MGApp is ready\n";
    else if (!app->IsRealTime())
        return pthread_mutex_init(mutex, nullptr) ? kErrNoMemory : kErrNone;
    pthread_mutexattr_t attributes;
    if (pthread_mutexattr_init(&attributes)) return kErrNoMemory;
    const bool failed =
        pthread_mutexattr_setprotocol(&attributes, PTHREAD_PRIO_INHERIT) || pthread_mutex_init(mutex, &attributes);
    pthread_mutexattr_destroy(&attributes);
    return failed ? kErrNoMemory : kErrNone;
}

static void InheritPriority(pthread_condattr_t* attributes) {
    using SetProtocol = int (*)(pthread_condattr_t*, int);
    // Looked up at run time because not every C library has this function; a direct call would
    // keep the program from linking or loading there.
    if (auto* set = reinterpret_cast<SetProtocol>(dlsym(RTLD_DEFAULT, "pthread_condattr_setprotocol_np"))) {
        if (set(attributes, PTHREAD_PRIO_INHERIT)) {
            DbgMsg(kDWarn) << "error enabling priority inheritance for event on RT-enabled system; priority inversion "
                              "possible\n";
        }
        return;
    }
    static bool said;
    // The exchange answers the old value, so of several threads that arrive together just one
    // prints. Relaxed order is enough, as the flag protects no other data.
    if (__atomic_exchange_n(&said, true, __ATOMIC_RELAXED)) return;
    DbgMsg(kDWarnInternal) << "pthread_condattr_setprotocol_np unavailable";
    std::puts("No support for priority inheritance for events on RT-enabled system; priority inversion possible");
}

MgErr InitPosixCondition(pthread_cond_t* condition) {
    pthread_condattr_t attributes;
    if (pthread_condattr_init(&attributes)) return kErrNoMemory;
    const MGAppInterface* app = MGApp();
    if (!app) {
        DbgMsg(kDWarn) << "condvar created before mgcore is initialized, move caller to after MGApp is ready; assuming "
                          "RT-enabled system\n";
    }
    if (!app || app->IsRealTime()) InheritPriority(&attributes);
    // Without the monotonic clock, a timed wait would measure a deadline from DeadlineIn against
    // the wall clock, by which it is long past.
    const bool failed =
        pthread_condattr_setclock(&attributes, CLOCK_MONOTONIC) || pthread_cond_init(condition, &attributes);
    pthread_condattr_destroy(&attributes);
    return failed ? kErrNoMemory : kErrNone;
}

timespec DeadlineIn(int64_t ms) {
    timespec time;
    clock_gettime(CLOCK_MONOTONIC, &time);
    // The sum can exceed one second, so the carry goes to tv_sec. From 10 s and 900000000 ns, 2300
    // ms give nanos = 1200000000, hence 10 + 2 + 1 = 13 s and 200000000 ns. A negative ms could
    // leave tv_nsec negative, so callers must pass 0 or more.
    const int64_t nanos = time.tv_nsec + ms % 1000 * 1000000;
    time.tv_sec += ms / 1000 + nanos / kNanosPerSecond;
    time.tv_nsec = nanos % kNanosPerSecond;
    return time;
}

namespace {

class PlatformMutex {
public:
    virtual ~PlatformMutex() = default;
    virtual MgErr Lock() = 0;  // answers 0 or 42, here and below
    virtual MgErr Unlock() = 0;
    virtual MgErr Init() = 0;  // answers 0 or 2
    virtual MgErr Destroy() = 0;
};

// Construction and destruction do not set up or release m_mutex: Init must succeed before the
// first Lock, and Destroy must be called before the object goes.
class PlatformMutexPosix final : public PlatformMutex {
public:
    MgErr Lock() override { return Check(pthread_mutex_lock(&m_mutex), "pthread_mutex_lock"); }
    MgErr Unlock() override { return Check(pthread_mutex_unlock(&m_mutex), "pthread_mutex_unlock"); }
    MgErr Init() override { return InitPosixMutex(&m_mutex); }
    MgErr Destroy() override { return Check(pthread_mutex_destroy(&m_mutex), "pthread_mutex_destroy"); }

private:
    static MgErr Check(int error, const char* what) {
        if (!error) return kErrNone;
        DbgMsg(kDWarn) << what << " failed, error " << error << "\n";
        return kErrGeneric;
    }
    pthread_mutex_t m_mutex;
};

class ThMutex_Service final : public RefcountedServiceObject_T<ThMutex_Service> {
    const char* GetName() const override { return "ThMutex"; }
};

constexpr uint32_t kMutexTag = FourCC("Mutx");

}  // namespace

IServiceObject* GetThMutexService() {
    return ThMutex_Service::Instance();
}

struct ThMutexRec {
    PlatformMutexPosix platform;
    // Holds kMutexTag from creation until just before deletion. Only ThMutexDestroy checks it.
    uint32_t tag;
};

MgErr ThMutexCreate(ThMutex* out, const char*) {
    *out = new (std::nothrow) ThMutexRec;
    if (!*out) return kErrNoMemory;
    (*out)->tag = kMutexTag;
    if (!(*out)->platform.Init()) return kErrNone;
    delete *out;
    *out = nullptr;
    return kErrNoMemory;
}

void ThMutexDestroy(ThMutex mutex) {
    if (!mutex) return;
    if (mutex->tag != kMutexTag) {
        DbgMsg(kDWarn) << "bad mutex verifier in ThMutexDestroy";
        // Returns without deleting, since memory with a wrong tag may not be a record from
        // ThMutexCreate.
        return;
    }
    if (mutex->platform.Destroy()) DbgMsg(kDWarn) << "DestroyPlatformMutex failed";
    mutex->tag = 0;
    delete mutex;
}

// A null mutex is passed over in silence here and in ThMutexRelease.
void ThMutexAcquire(ThMutex mutex) {
    if (mutex && mutex->platform.Lock()) DbgMsg(kDAbort) << "PlatformMutex acquire failed";
}

void ThMutexRelease(ThMutex mutex) {
    if (mutex && mutex->platform.Unlock()) DbgMsg(kDAbort) << "PlatformMutex release failed";
}

struct ThReaderWriterMutexRec {
    pthread_rwlock_t lock;
};

// Checks the mutex of an operation, and reports a missing one.
static bool CheckMutex(ThReaderWriterMutex mutex, const char* operation) {
    if (!mutex) DbgMsg(kDWarn) << "NULL mutex in " << operation;
    return mutex != nullptr;
}

MgErr ThReaderWriterMutexCreate(ThReaderWriterMutex* out) {
    if (!out) {
        DbgMsg(kDWarn) << "Unexpected NULL pointer in ThReaderWriterMutexCreate";
        return kErrBadArg;
    }
    *out = new ThReaderWriterMutexRec;
    pthread_rwlock_init(&(*out)->lock, nullptr);
    return kErrNone;
}

void ThReaderWriterMutexDestroy(ThReaderWriterMutex mutex) {
    if (!CheckMutex(mutex, __func__)) return;
    pthread_rwlock_destroy(&mutex->lock);
    delete mutex;
}

// Answers the error number of pthreads, not an MgErr. A missing lock gives 0 too, so only the log
// tells it from success.
int32_t ThReaderWriterMutexAcquireReadLock(ThReaderWriterMutex mutex) {
    return CheckMutex(mutex, __func__) ? pthread_rwlock_rdlock(&mutex->lock) : kErrNone;
}
int32_t ThReaderWriterMutexReleaseReadLock(ThReaderWriterMutex mutex) {
    return CheckMutex(mutex, __func__) ? pthread_rwlock_unlock(&mutex->lock) : kErrNone;
}
void ThReaderWriterMutexAcquireWriteLock(ThReaderWriterMutex mutex) {
    if (CheckMutex(mutex, __func__)) pthread_rwlock_wrlock(&mutex->lock);
}
int32_t ThReaderWriterMutexReleaseWriteLock(ThReaderWriterMutex mutex) {
    return CheckMutex(mutex, __func__) ? pthread_rwlock_unlock(&mutex->lock) : kErrNone;
}
