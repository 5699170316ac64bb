// Events and timed events. They use the system's locks, or on real-time targets those of librtpi.
#include "mgcore/ThEvent.h"

#include <dlfcn.h>

#include <cerrno>
#include <new>

#include "mgcore/DebugStream.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/ThPlatformPriv.h"
#include "mgcore/Time.h"

namespace {

// A lock with one condition. Waits answer what the system answers: 0, ETIMEDOUT or another error.
class PosixSync {
public:
    // Read by WaitWithProc of PlatformEventOn. True: that wait resets the event, as Wait does.
    // With RtpiSync the event stays signalled.
    static constexpr bool kWaitWithProcTakesSignal = true;

    // A failed Init leaves nothing behind: the mutex is destroyed again when the condition can't
    // be made. So Destroy belongs only to a successful Init.
    MgErr Init() {
        if (InitPosixMutex(&m_mutex)) return kErrNoMemory;
        if (!InitPosixCondition(&m_condition)) return kErrNone;
        pthread_mutex_destroy(&m_mutex);
        return kErrNoMemory;
    }
    void Destroy() {
        pthread_cond_destroy(&m_condition);
        pthread_mutex_destroy(&m_mutex);
    }
    void Lock() { pthread_mutex_lock(&m_mutex); }
    void Unlock() { pthread_mutex_unlock(&m_mutex); }
    int Wake() { return pthread_cond_signal(&m_condition); }
    int Wait() { return pthread_cond_wait(&m_condition, &m_mutex); }
    // The deadline is a point in time, not a span, so a wait can be repeated with the same value
    // without getting longer.
    int WaitUntil(const timespec& deadline) { return pthread_cond_timedwait(&m_condition, &m_mutex, &deadline); }

private:
    pthread_mutex_t m_mutex;
    pthread_cond_t m_condition;
};

// Found in the process, if the host has loaded the library.
struct RtpiEntries {
    int (*mutexInit)(void* mutex, uint32_t flags);
    int (*mutexDestroy)(void* mutex);
    int (*mutexLock)(void* mutex);
    int (*mutexUnlock)(void* mutex);
    int (*condInit)(void* condition, void* mutex, uint32_t flags);
    int (*condDestroy)(void* condition);
    int (*condWait)(void* condition);
    int (*condTimedWait)(void* condition, const timespec* deadline);
    int (*condSignal)(void* condition);
    int (*condBroadcast)(void* condition);
};

// The search is made once, at the first call, and its result is kept, even a failure. Each later
// call then reports the failure again and answers null.
const RtpiEntries* Rtpi() {
    static const RtpiEntries* const found = []() -> const RtpiEntries* {
        static RtpiEntries entries;
        // The names must have the order of the fields in RtpiEntries, since the loop fills the
        // struct like an array of pointers. The assertion below compares only the sizes, and
        // doesn't notice two swapped names.
        const char* const names[] = {"pi_mutex_init",  "pi_mutex_destroy", "pi_mutex_lock", "pi_mutex_unlock",
                                     "pi_cond_init",   "pi_cond_destroy",  "pi_cond_wait",  "pi_cond_timedwait",
                                     "pi_cond_signal", "pi_cond_broadcast"};
        static_assert(sizeof names == sizeof entries);
        auto* entry = reinterpret_cast<void**>(&entries);
        for (const char* name : names) {
            *entry = dlsym(RTLD_DEFAULT, name);
            // One missing function makes the whole set unusable, so that callers need to check
            // only the one pointer.
            if (!*entry++) return nullptr;
        }
        return &entries;
    }();
    if (!found) DbgMsg(kDAbort) << "Missing PI locking primitives; librtpi.so not loaded";
    return found;
}

class RtpiSync {
public:
    static constexpr bool kWaitWithProcTakesSignal = false;

    MgErr Init() {
        m_rtpi = Rtpi();
        // A missing library is answered like a lack of memory.
        if (!m_rtpi || m_rtpi->mutexInit(m_mutex, 0)) return kErrNoMemory;
        if (!m_rtpi->condInit(m_condition, m_mutex, 0)) return kErrNone;
        m_rtpi->mutexDestroy(m_mutex);
        return kErrNoMemory;
    }
    void Destroy() {
        m_rtpi->condDestroy(m_condition);
        m_rtpi->mutexDestroy(m_mutex);
    }
    void Lock() { m_rtpi->mutexLock(m_mutex); }
    void Unlock() { m_rtpi->mutexUnlock(m_mutex); }
    int Wake() { return m_rtpi->condSignal(m_condition); }
    // No mutex is passed, because condInit has already tied the condition to m_mutex.
    int Wait() { return m_rtpi->condWait(m_condition); }
    int WaitUntil(const timespec& deadline) { return m_rtpi->condTimedWait(m_condition, &deadline); }

private:
    const RtpiEntries* m_rtpi;
    alignas(64) uint8_t m_mutex[128];  // larger than the library's objects
    alignas(64) uint8_t m_condition[256];
};

// Holds the lock up to the end of the block, on every way out. Code that unlocks meanwhile, as
// WaitWithProc does, has to lock again before the block ends.
template <class Sync>
class SyncScope {
public:
    explicit SyncScope(Sync& sync) : m_sync(sync) { sync.Lock(); }
    ~SyncScope() { m_sync.Unlock(); }

private:
    Sync& m_sync;
};

using EventProc = void (*)(void* arg);

enum WaitResult : int32_t { kSignalled = 0, kTimedOut = 1, kWaitFailed = 2, kInterrupted = 3 };

// Hides the kind of lock from ThEventRec. Init has to succeed before the other calls. The
// destructor doesn't release the lock, so Destroy must come before delete.
class PlatformEvent {
public:
    virtual ~PlatformEvent() = default;
    virtual MgErr Init(int32_t initialState) = 0;
    virtual MgErr Destroy() = 0;
    virtual int32_t Signal() = 0;
    virtual int32_t Reset() = 0;
    virtual int32_t Wait(int32_t timeoutMs) = 0;  // answers a WaitResult
    virtual MgErr WaitWithProc(EventProc proc, void* arg, int32_t periodMs) = 0;
    virtual int32_t Kind() const = 0;
    virtual void GetLatencyStats(uint32_t* count, uint64_t* total, uint64_t* reserved, uint64_t* minimum,
                                 uint64_t* maximum) const = 0;  // nothing is measured: all outputs become 0
};

// An event that a successful Wait resets. Signals don't add up: two of them before a wait let only
// one Wait pass. Once Init is done, m_signalled is used only under the lock.
template <class Sync>
class PlatformEventOn final : public PlatformEvent {
public:
    MgErr Init(int32_t initialState) override {
        m_signalled = initialState != 0;
        return m_sync.Init();
    }
    MgErr Destroy() override {
        m_sync.Destroy();
        return kErrNone;
    }
    // Answers 1 if this call has set the event, and 0 if it was set already; then nobody is woken.
    int32_t Signal() override {
        SyncScope lock(m_sync);
        if (m_signalled) return 0;
        m_signalled = 1;
        m_sync.Wake();
        return 1;
    }
    // Answers the state before the reset: 1 if a signal was discarded.
    int32_t Reset() override {
        SyncScope lock(m_sync);
        const int32_t was = m_signalled;
        m_signalled = 0;
        return was;
    }
    int32_t Wait(int32_t timeoutMs) override {
        // Computed once and before locking, so that neither the time spent on the lock nor early
        // wakeups extend the limit. With 100 ms and a wakeup without a signal after 30 ms, about
        // 70 ms remain for the next round.
        const timespec deadline = timeoutMs < 0 ? timespec{} : DeadlineIn(timeoutMs);
        SyncScope lock(m_sync);
        // A condition may wake without a signal, and another thread may have taken the signal
        // first. So the flag decides, not the wakeup.
        while (!m_signalled) {
            const int error = timeoutMs < 0 ? m_sync.Wait() : m_sync.WaitUntil(deadline);
            // A signal that arrives just as the time runs out still counts: the loop then ends and
            // takes it.
            if (error == ETIMEDOUT && !m_signalled) return kTimedOut;
            if (error && error != ETIMEDOUT && error != EINTR) return kWaitFailed;
        }
        m_signalled = 0;
        return kSignalled;
    }
    MgErr WaitWithProc(EventProc proc, void* arg, int32_t periodMs) override {
        SyncScope lock(m_sync);
        while (!m_signalled) {
            if (proc) {
                // proc runs without the lock, so that it and other threads can signal or reset
                // this event meanwhile.
                m_sync.Unlock();
                proc(arg);
                m_sync.Lock();
                // A signal during proc found no one asleep on the condition. Without this check,
                // the wait below could miss it and sleep for a whole period, or for ever if
                // periodMs is negative.
                if (m_signalled) break;
            }
            // The results are ignored: a timeout merely starts the next round. So periodMs is the
            // pause between calls of proc, not a limit for the whole wait. With 50, proc runs
            // about every 50 ms plus its own duration until the event is signalled.
            if (periodMs < 0)
                m_sync.Wait();
            else
                m_sync.WaitUntil(DeadlineIn(periodMs));
        }
        if (Sync::kWaitWithProcTakesSignal) m_signalled = 0;
        return kErrNone;
    }
    int32_t Kind() const override { return 2; }
    void GetLatencyStats(uint32_t* count, uint64_t* total, uint64_t* reserved, uint64_t* minimum,
                         uint64_t* maximum) const override {
        *count = 0;
        *total = *reserved = *minimum = *maximum = 0;
    }

private:
    int32_t m_signalled = 0;
    Sync m_sync;
};
using PlatformEventPosix = PlatformEventOn<PosixSync>;
using PlatformEventLinuxRT = PlatformEventOn<RtpiSync>;

// Whether to use the locks of librtpi.
bool WantsRtpi(const char* what) {
    // Asked for each new event, which then keeps its kind of lock until it is destroyed.
    const MGAppInterface* app = MGApp();
    if (app) return app->IsRealTime();
    DbgMsg(kDWarn) << what
                   << " created before mgcore is initialized, move caller to after MGApp is ready; assuming RT-enabled "
                      "system\n";
    return false;
}

class ThEvent_Service final : public RefcountedServiceObject_T<ThEvent_Service> {
    const char* GetName() const override { return "ThEvent"; }
};

// These mark the records of the two kinds. Functions that get an event compare the tag before they
// use the rest, and destroying a record clears it.
constexpr uint32_t kEventTag = FourCC("Evnt");
constexpr uint32_t kTmoEventTag = FourCC("TmEv");

}  // namespace

IServiceObject* GetThEventService() {
    return ThEvent_Service::Instance();
}

struct ThEventRec {
    uint32_t tag;
    PlatformEvent* platform;  // owned
};

// The name is ignored. Each failure answers kErrNoMemory and leaves *out null.
MgErr ThEventCreate(ThEvent* out, const char*, int32_t initiallySignalled) {
    *out = nullptr;
    PlatformEvent* platform;
    if (WantsRtpi("PlatformEvent"))
        platform = new (std::nothrow) PlatformEventLinuxRT;
    else
        platform = new (std::nothrow) PlatformEventPosix;
    if (!platform) return kErrNoMemory;
    if (!platform->Init(initiallySignalled)) {
        *out = new (std::nothrow) ThEventRec{kEventTag, platform};
        if (*out) return kErrNone;
        // Only here does the platform event hold a working lock that must be released. After a
        // failed Init, deleting the object is enough.
        platform->Destroy();
    }
    delete platform;
    return kErrNoMemory;
}

// No thread may still wait for the event or use it, since its lock is destroyed along with it. A
// null event gives a warning, while one with another tag is ignored silently.
void ThEventDestroy(ThEvent event) {
    if (!event) {
        DbgMsg(kDWarn) << "Bad ThEvent in ThEventDestroy()";
        return;
    }
    if (event->tag != kEventTag) return;
    if (const MgErr err = event->platform->Destroy())
        DbgMsg(kDWarn) << "DestroyPlatformEvent failed with MgErr " << err << ".";
    event->tag = 0;
    delete event->platform;
    delete event;
}

// Reads the tag at once, so callers have to rule out null first.
static bool CheckEvent(ThEvent event) {
    if (event->tag == kEventTag) return true;
    DbgMsg(kDAbort) << "Bad verifier in event.";
    return false;
}

// 0 can mean a null event as well as one that was signalled already.
int32_t ThEventSignal(ThEvent event) {
    return event && CheckEvent(event) ? event->platform->Signal() : 0;
}
int32_t ThEventReset(ThEvent event) {
    return event && CheckEvent(event) ? event->platform->Reset() : 0;
}
MgErr ThEventWait(ThEvent event) {
    return ThEventWaitWithTimeout(event, -1);
}

// A negative timeout waits without a limit. An event that is already signalled is taken at once,
// whatever the timeout. kErrBadArg stands for a bad event and also for a failed wait.
MgErr ThEventWaitWithTimeout(ThEvent event, int32_t timeoutMs) {
    if (!event || !CheckEvent(event)) return kErrBadArg;
    switch (event->platform->Wait(timeoutMs)) {
        case kSignalled:
            return kErrNone;
        case kTimedOut:
            return kErrTimeout;
        case kWaitFailed:
            DbgMsg(kDAbort) << "Wait on event failed";
            break;
        case kInterrupted:
            DbgMsg(kDWarnInternal) << "We were not supposed to retry here";
            break;
    }
    return kErrBadArg;
}

// proc runs here first, even for a null event, and again in WaitWithProc before its first sleep.
// So an event that is signalled from the start gets one call, and one that isn't gets two before
// the thread sleeps. The answer is kErrNone in every case.
MgErr ThEventWaitWithProc(ThEvent event, void (*proc)(void* arg), int32_t periodMs, void* arg) {
    if (proc) proc(arg);
    if (event && CheckEvent(event)) event->platform->WaitWithProc(proc, arg, periodMs);
    return kErrNone;
}

// A wait for a point in time that other threads may move. Reaching it consumes nothing: due stays,
// and further waits return at once until a later time is set.
struct ThTmoEventRec {
    virtual ~ThTmoEventRec() = default;
    virtual void SetDue(uint32_t dueMs) = 0;
    virtual void WaitDue() = 0;
    uint32_t tag = kTmoEventTag;
    // 0: no time is set; written under the lock, and atomic because ThTmoEventChangeTmo reads it first without the
    // lock.
    uint32_t due = 0;
};

namespace {

template <class Sync>
class ThTmoEventOn final : public ThTmoEventRec {
public:
    MgErr Init() {
        const MgErr err = m_sync.Init();
        m_ready = !err;
        return err;
    }
    // CreateTmoEvent also deletes events whose Init has failed, and these have no lock to destroy.
    ~ThTmoEventOn() override {
        if (m_ready) m_sync.Destroy();
    }
    void SetDue(uint32_t dueMs) override {
        SyncScope lock(m_sync);
        __atomic_store_n(&due, dueMs, __ATOMIC_RELAXED);
        // Wakes a waiter even if the time moves back, so that it computes its sleep anew. After a
        // change to 0 it sleeps until another time is set.
        if (const int error = m_sync.Wake()) DbgMsg(kDAbort) << "unable to signal a timed event, error " << error;
    }
    void WaitDue() override {
        SyncScope lock(m_sync);
        for (;;) {
            int error;
            if (!due) {
                error = m_sync.Wait();
            } else {
                // Computed anew in each round, since due may have changed during the sleep. With
                // due at 5000 and the clock at 4800, 200 ms are left; from 5000 on, the wait is
                // over.
                const int32_t left = MillisecCmp(due, MilliSecs());
                if (left <= 0) return;
                error = m_sync.WaitUntil(DeadlineIn(left));
            }
            // A timeout isn't the end by itself: the loop compares the clock with due again. An
            // unknown error does end the wait, possibly before the time has come, instead of
            // repeating it endlessly.
            if (error && error != ETIMEDOUT && error != EINTR) {
                DbgMsg(kDAbort) << "unknown cond_wait result " << error;
                return;
            }
        }
    }

private:
    Sync m_sync;
    bool m_ready = false;
};
using ThTmoEventRecPosix = ThTmoEventOn<PosixSync>;
using ThTmoEventRecLinuxRT = ThTmoEventOn<RtpiSync>;

// Init is separate from the constructor because it can fail. *out is set only after it has
// succeeded.
template <class Event>
MgErr CreateTmoEvent(ThTmoEvent* out) {
    auto* event = new (std::nothrow) Event;
    if (event && !event->Init()) {
        *out = event;
        return kErrNone;
    }
    if (event) DbgMsg(kDAbort) << "Bad mutex init";
    delete event;
    return kErrNoMemory;
}

bool IsTmoEvent(ThTmoEvent event) {
    return event && event->tag == kTmoEventTag;
}

}  // namespace

MgErr ThTmoEventCreate(ThTmoEvent* out, const char*) {
    *out = nullptr;
    return WantsRtpi("ThTmoEvent") ? CreateTmoEvent<ThTmoEventRecLinuxRT>(out)
                                   : CreateTmoEvent<ThTmoEventRecPosix>(out);
}

// The destructor destroys the lock, so no thread may be in ThTmoEventWait any more.
void ThTmoEventDestroy(ThTmoEvent event) {
    if (!IsTmoEvent(event)) {
        DbgMsg(kDWarn) << "Bad ThTmoEvent in ThTmoEventDestroy()";
        return;
    }
    event->tag = 0;
    delete event;
}

void ThTmoEventChangeTmo(ThTmoEvent event, uint32_t dueMs) {
    // An unchanged time costs neither a lock nor a wakeup, which suits callers that set the same
    // time repeatedly. The first read may be relaxed, as no other data depends on it.
    if (!IsTmoEvent(event))
        DbgMsg(kDAbort) << "Bad ThTmoEvent in ThTmoEventChangeTmo()";
    else if (__atomic_load_n(&event->due, __ATOMIC_RELAXED) != dueMs)
        event->SetDue(dueMs);
}

// Blocks without a limit while no time is set. For a bad event it returns without waiting, and the
// caller gets no sign of that.
void ThTmoEventWait(ThTmoEvent event) {
    if (!IsTmoEvent(event))
        DbgMsg(kDAbort) << "Bad ThTmoEvent in ThTmoEventWait()";
    else
        event->WaitDue();
}
