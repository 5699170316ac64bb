// Occurrences and their handlers. A handler is
//
//     unbound -- bind --> idle -- arm --> armed -- raise, time-out --> fired -- its group is serviced --> idle
//
// Callbacks run with no lock held, wake procedures under gOccMutex. Locks are taken in the order gTimerOccMutex,
// gOccMutex, a jar's own.
#include "mgcore/OccurrenceManager.h"

#include <atomic>

#include "mgcore/CookieManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/DueHeapPriv.h"
#include "mgcore/HardWaitBehavior.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QuietLock.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/ThEvent.h"
#include "mgcore/ThMutex.h"
#include "mgcore/ThThread.h"
#include "mgcore/Time.h"
#include "qxrt/Errors.h"

namespace {

constexpr uint32_t kFirstGeneration = 2;  // the generation of an occurrence that was never raised
constexpr uint32_t kGroups = 4096;
constexpr uint32_t kFirstDynamicGroup = kMaxThreads;  // below it, each thread index has a group of its own
constexpr uint32_t kTimerGroup = kGroups;             // the group of the timer's thread; no other thread can name it
constexpr uint32_t kInterruptSlots = 1023;
constexpr uint32_t kNearlyFullSlot = kInterruptSlots - 10;

uint32_t NextGeneration(uint32_t generation) {
    return generation + 1 == kFirstGeneration ? kFirstGeneration + 1 : generation + 1;
}

struct occh;

struct Occ {
    DueEntry timer;       // stands first, so that the entry's address is the record's; guarded by gTimerOccMutex
    uint32_t generation;  // counts the raises
    occh* handlers;       // newest first
};

enum OcchFlags : uint32_t { kTimedOut = 2, kStrict = 4 };

struct occh {
    DueEntry timeout;  // stands first, as above
    MagicCookie cookie;
    bool armed;
    bool fired;     // on its group's list; the callback hasn't run yet
    uint32_t seen;  // the last generation that it has handled
    uint32_t flags;
    uint32_t group;
    OccurProc callback;
    void* arg;
    Occ* occurrence;  // null when unbound
    occh *nextOfOccurrence, **linkOfOccurrence;
    occh *nextFired, **linkFired;
};

// Lists with their links in the members, so that any member can leave.
template <occh* occh::*kNext, occh** occh::*kLink>
struct HandlerList {
    static void Push(occh** head, occh* handler) {
        handler->*kNext = *head;
        handler->*kLink = head;
        if (*head) (*head)->*kLink = &(handler->*kNext);
        __atomic_store_n(head, handler, __ATOMIC_RELAXED);
    }
    static void Remove(occh* handler) {
        __atomic_store_n(handler->*kLink, handler->*kNext, __ATOMIC_RELAXED);
        if (handler->*kNext) handler->*kNext->*kLink = handler->*kLink;
    }
};
using OfOccurrence = HandlerList<&occh::nextOfOccurrence, &occh::linkOfOccurrence>;
using Fired = HandlerList<&occh::nextFired, &occh::linkFired>;

ThMutex gTimerOccMutex;  // guards the times of occurrences, and those of gTimerEvent
ThMutex gOccMutex;       // guards all other fields of records, the lists and the groups
CookieJar<Occ*> gOccurrences;
CookieJar<occh*> gHandlers;
DueHeap gTimedOccurrences;  // with equal times the newest one comes first
DueHeap gTimedHandlers;     // with equal times they keep the order of arming
int64_t gHandlerOrder;      // counts up
int64_t gOccurrenceOrder;   // counts down
occh* gFired[kGroups + 1];  // the heads are atomic: OccGroupHasWork reads them without the lock
ThTmoEvent gTimerEvent;
ThThread gTimerThread;
bool gStopTimer;                          // atomic; set under gTimerOccMutex
std::atomic<MagicCookie> gTimerCallback;  // the handler whose callback runs on the timer's thread; set under gOccMutex

// Knows the group that each thread services, and tells a group that it has work.
class ThreadGroupManager {
public:
    ThreadGroupManager() {
        for (uint32_t i = 0; i < kMaxThreads; i++) m_groupOfThread[i] = i;
        for (uint32_t i = kGroups; i-- > kFirstDynamicGroup;) m_free[m_freeCount++] = i;
        for (uint32_t i = kFirstDynamicGroup; i < kGroups; i++) m_groups[i].free = true;
    }

    uint32_t Allocate() {
        if (!m_freeCount) {
            DbgMsg(kDWarn) << "No more free thread group IDs!";
            return UINT32_MAX;
        }
        const uint32_t group = m_free[--m_freeCount];
        m_groups[group].free = false;
        return group;
    }

    MgErr SetGroup(uint32_t threadIndex, uint32_t group) {
        if (threadIndex >= kMaxThreads || group >= kGroups) return kErrBadArg;
        if (group > 0 && group < kFirstDynamicGroup)
            DbgMsg(kDWarnInternal) << "Trying to set a threadGroupID in preallocated section";
        if (m_groups[group].free) {
            DbgMsg(kDWarnInternal)
                << "This thread group ID is marked free. How are you trying to set a thread's group ID as this ID ?";
        }
        m_groupOfThread[threadIndex] = group;
        return kErrNone;
    }

    MgErr SetWakeProc(uint32_t group, OccWakeProc proc, void* param) {
        if (group >= kGroups) return kErrBadArg;
        Group& record = m_groups[group];
        if (!proc) {
            if (record.free) return kErrNone;
            record = {};
            if (group < kFirstDynamicGroup) return kErrNone;  // the group stays its thread's
            record.free = true;
            m_free[m_freeCount++] = group;
            return kErrNone;
        }
        if (group > 0 && group < kFirstDynamicGroup)
            DbgMsg(kDWarnInternal) << "Trying to set wake-up proc/param info in preallocated section";
        if (record.free)
            DbgMsg(kDWarnInternal) << "Trying to set a wake up proc for a thread group that is marked free!";
        record.proc = proc;
        record.param = param;
        return kErrNone;
    }

    void Wake(uint32_t group) const {
        if (m_groups[group].proc) m_groups[group].proc(m_groups[group].param, group);
    }
    uint32_t GroupOf(uint32_t threadIndex) const { return m_groupOfThread[threadIndex]; }

private:
    struct Group {
        bool free = false;
        OccWakeProc proc = nullptr;
        void* param = nullptr;
    };
    uint32_t m_groupOfThread[kMaxThreads];
    Group m_groups[kGroups + 1];
    uint32_t m_free[kGroups - kFirstDynamicGroup];  // the next one stands last
    uint32_t m_freeCount = 0;
};
ThreadGroupManager gGroups;  // guarded by gOccMutex
uint32_t gUIThreadGroup;     // atomic

// Raises from signal handlers. A slot holds a cookie until a thread takes it out and raises it; 0 is an empty slot.
struct InterruptTable {
    void* words[4];  // free for other components
    MagicCookie slots[kInterruptSlots];
    int32_t count;  // the number of cookies in the slots; counted after storing, so it may be too low for a moment
};
InterruptTable* gInterrupts;  // null unless the service runs
void (*gNearlyFullHook)();

Occ* FindOcc(MagicCookie cookie) {
    Occ* occ = nullptr;
    return gOccurrences.GetCookieInfo(cookie, &occ) ? nullptr : occ;
}
occh* FindHandler(MagicCookie cookie) {
    occh* handler = nullptr;
    return gHandlers.GetCookieInfo(cookie, &handler) ? nullptr : handler;
}

// Threads without a record belong to the user interface's group.
uint32_t CurrentGroupLocked() {
    ThThread self = ThGetCurrentThreadRec();
    return self ? gGroups.GroupOf(ThThreadGetIndex(self)) : OccGetUIThreadGroup();
}

void FireOccurHdlrLocked(occh* handler, bool byTimeout) {
    if (!handler->occurrence || !handler->armed || handler->fired) return;
    handler->armed = false;
    handler->fired = true;
    gTimedHandlers.Remove(&handler->timeout);
    if (byTimeout)
        handler->flags |= kTimedOut;
    else
        handler->flags &= ~kTimedOut;
    Fired::Push(&gFired[handler->group], handler);
    gGroups.Wake(handler->group);
}

void OccurLocked(Occ* occ) {
    occ->generation = NextGeneration(occ->generation);
    for (occh* handler = occ->handlers; handler; handler = handler->nextOfOccurrence)
        FireOccurHdlrLocked(handler, false);
}

void Unbind(occh* handler) {
    if (!handler->occurrence) return;
    OfOccurrence::Remove(handler);
    handler->occurrence = nullptr;
}

// Marks one raise as handled when the handler is strict, else all of them.
void See(occh* handler) {
    handler->seen = handler->flags & kStrict ? NextGeneration(handler->seen) : handler->occurrence->generation;
}

struct Call {
    OccurProc callback;
    void* arg;
    MagicCookie handler;
    void Run(const char* cookieFormat) const {
        if (callback) return callback(arg);
        DbgMsg(kDWarn) << "NULL callback for occurrence handler " << DbgFmtNum(cookieFormat, handler)
                       << "; skipped call";
    }
};
// Raises and fires everything that is due, and sets the next time for the timer's thread.
void OccTimerTick() {
    ThMutexScope timerLock(gTimerOccMutex);
    if (__atomic_load_n(&gStopTimer, __ATOMIC_RELAXED)) return;  // the timer has got its last time already
    const int64_t now = MonotonicMs();
    ThMutexScope lock(gOccMutex);
    while (DueEntry* first = gTimedOccurrences.First()) {
        if (first->due > now) break;
        gTimedOccurrences.Remove(first);
        OccurLocked(reinterpret_cast<Occ*>(first));
    }
    while (DueEntry* first = gTimedHandlers.First()) {
        if (first->due > now) break;
        gTimedHandlers.Remove(first);
        FireOccurHdlrLocked(reinterpret_cast<occh*>(first), true);
    }
    const DueEntry *occ = gTimedOccurrences.First(), *handler = gTimedHandlers.First();
    const DueEntry* next = occ && (!handler || occ->due < handler->due) ? occ : handler;
    uint32_t due = 0;
    if (next) due = static_cast<uint32_t>(next->due) ? static_cast<uint32_t>(next->due) : 1;
    if (gFired[kTimerGroup]) due = static_cast<uint32_t>(now) | 1;  // another thread's tick may have fired them
    ThTmoEventChangeTmo(gTimerEvent, due);
}

void RunFiredHandlers(uint32_t group);

void* RunTimer(void*) {
    ThThreadSetPriority(gTimerThread, GetHardWaitTimeCritical() ? kThVeryHigh : kThTimeCritical);
    for (;;) {
        ThTmoEventWait(gTimerEvent);
        if (__atomic_load_n(&gStopTimer, __ATOMIC_ACQUIRE)) return nullptr;
        OccTimerTick();
        RunFiredHandlers(kTimerGroup);
    }
}

// Notices whether the front of a heap has changed, or its time.
class FrontWatch {
public:
    explicit FrontWatch(const DueHeap& heap) : m_heap(heap), m_due(Due()) {}
    bool HasChanged() const { return Due() != m_due; }

private:
    int64_t Due() const { return m_heap.First() ? m_heap.First()->due : 0; }
    const DueHeap& m_heap;
    int64_t m_due;
};

enum class Armed { kInvalid, kWaits, kWaitsFirst, kRaised, kGone };

// kRaised and kGone: the caller must call *call without the lock; kWaitsFirst: the caller must tell the timer.
Armed ArmLocked(MagicCookie cookie, bool ignorePast, bool mayTimeOut, int32_t timeoutMs, bool byTimer, Call* call) {
    occh* handler = FindHandler(cookie);
    if (!handler) return Armed::kInvalid;
    if (handler->fired) return Armed::kWaits;
    *call = {handler->callback, handler->arg, cookie};
    if (!handler->occurrence) {
        handler->flags |= kTimedOut;
        return Armed::kGone;
    }
    if (mayTimeOut) handler->flags &= ~kTimedOut;
    handler->group = byTimer ? kTimerGroup : CurrentGroupLocked();
    if (ignorePast) handler->seen = handler->occurrence->generation;
    if (handler->seen != handler->occurrence->generation) {
        See(handler);
        handler->armed = false;
        handler->flags &= ~kTimedOut;
        gTimedHandlers.Remove(&handler->timeout);
        return Armed::kRaised;
    }
    handler->armed = true;
    if (!mayTimeOut || timeoutMs < 0) return Armed::kWaits;
    const FrontWatch front(gTimedHandlers);
    gTimedHandlers.Remove(&handler->timeout);
    gTimedHandlers.Insert(&handler->timeout, MonotonicMs() + timeoutMs, ++gHandlerOrder);
    return front.HasChanged() ? Armed::kWaitsFirst : Armed::kWaits;
}

MgErr Arm(MagicCookie cookie, bool ignorePast, bool mayTimeOut, int32_t timeoutMs, bool byTimer = false) {
    Call call;
    Armed armed;
    {
        ThMutexScope lock(gOccMutex);
        armed = ArmLocked(cookie, ignorePast, mayTimeOut, timeoutMs, byTimer, &call);
    }
    switch (armed) {
        case Armed::kInvalid:
            return kErrBadArg;
        case Armed::kWaits:
            return kErrNone;
        case Armed::kWaitsFirst:
            OccTimerTick();
            return kErrNone;
        case Armed::kRaised:
            call.Run("%u");
            return kErrNone;
        case Armed::kGone:
            call.Run(mayTimeOut ? "%u" : "0x%08x");
            return kErrOccurrenceGone;
    }
    return kErrNone;
}

void BindLocked(occh* handler, MagicCookie cookie, OccurProc callback, void* arg) {
    gTimedHandlers.Remove(&handler->timeout);
    Occ* occ = cookie ? FindOcc(cookie) : nullptr;
    const bool stays = occ && handler->occurrence == occ;
    if (!callback && !stays) {
        DbgMsg(kDWarn) << "Setting NULL callback proc";
    } else if (!callback && handler->callback && (handler->armed || handler->fired)) {
        DbgMsg(kDWarn) << "ARMED AND DANGEROUS! This occurrence is about to fire with a NULL callback proc!";
    }
    handler->callback = callback;
    handler->arg = arg;
    if (stays) return;
    Unbind(handler);
    if (!occ) return;
    handler->occurrence = occ;
    handler->seen = kFirstGeneration;
    OfOccurrence::Push(&occ->handlers, handler);
}

void Unfire(occh* handler) {
    if (handler->fired) Fired::Remove(handler);
    handler->fired = false;
}

MagicCookie NewHandler(MagicCookie occ, OccurProc callback, void* arg, uint32_t flags) {
    AutoDSPtr<occh> handler(reinterpret_cast<occh*>(DSNewPClr(sizeof(occh))));
    if (!handler) return 0;
    handler->seen = kFirstGeneration;
    handler->flags = flags;
    QuietLock lock(gOccMutex);
    handler->cookie = gHandlers.NewCookie(handler.Get());
    const MagicCookie cookie = handler->cookie;
    if (cookie) BindLocked(handler.Release(), occ, callback, arg);
    return cookie;
}

void DrainInterrupts(InterruptTable* table) {
    while (__atomic_load_n(&table->count, __ATOMIC_ACQUIRE) > 0) {
        for (MagicCookie& slot : table->slots) {
            if (!__atomic_load_n(&slot, __ATOMIC_RELAXED)) continue;
            const MagicCookie occ = __atomic_exchange_n(&slot, 0, __ATOMIC_ACQ_REL);
            if (!occ) continue;  // another thread has raised it
            __atomic_sub_fetch(&table->count, 1, __ATOMIC_ACQ_REL);
            Occur(occ);  // after emptying the slot: a raise from here on needs a new one
        }
    }
}

void RunFiredHandlers(uint32_t group) {
    for (;;) {
        Call call;
        {
            ThMutexScope lock(gOccMutex);
            occh* handler = gFired[group];
            if (group == kTimerGroup) {
                gTimerCallback = handler ? handler->cookie : 0;
                gTimerCallback.notify_all();
            }
            if (!handler) return;
            Unfire(handler);
            gTimedHandlers.Remove(&handler->timeout);
            handler->armed = false;
            if (handler->occurrence && !(handler->flags & kTimedOut)) See(handler);
            call = {handler->callback, handler->arg, handler->cookie};
        }
        call.Run("%u");
    }
}

}  // namespace

MagicCookie AllocOccur() {
    AutoDSPtr<Occ> occ(reinterpret_cast<Occ*>(DSNewPClr(sizeof(Occ))));
    if (!occ) return 0;
    occ->generation = kFirstGeneration;
    const MagicCookie cookie = gOccurrences.NewCookie(occ.Get());
    if (cookie) occ.Release();
    return cookie;
}

MgErr DeallocOccur(MagicCookie cookie) {
    AutoDSPtr<Occ> occ;
    ThMutexScope timerLock(gTimerOccMutex);
    ThMutexScope lock(gOccMutex);
    occ.Reset(FindOcc(cookie));
    if (!occ) return kErrBadArg;
    gTimedOccurrences.Remove(&occ->timer);
    while (occh* handler = occ->handlers) {
        FireOccurHdlrLocked(handler, true);
        Unbind(handler);
    }
    return gOccurrences.DisposeCookie(cookie);
}

int32_t OccurIsValid(MagicCookie occ) {
    return occ && gOccurrences.IsACookie(occ);
}

MgErr Occur(MagicCookie cookie) {
    if (!cookie) return kErrBadArg;
    ThMutexScope lock(gOccMutex);
    Occ* occ = FindOcc(cookie);
    if (!occ) return kErrBadArg;
    OccurLocked(occ);
    return kErrNone;
}
MgErr OccurIfValid(MagicCookie occ) {
    if (OccurIsValid(occ)) Occur(occ);  // the occurrence may go meanwhile
    return kErrNone;
}

MgErr InterruptSafeOccur(MagicCookie occ) {
    InterruptTable* table = __atomic_load_n(&gInterrupts, __ATOMIC_ACQUIRE);
    if (!table || !occ) return kErrNone;
    for (uint32_t i = 0; i < kInterruptSlots; i++) {
        MagicCookie held = 0;
        if (__atomic_compare_exchange_n(&table->slots[i], &held, occ, false, __ATOMIC_ACQ_REL, __ATOMIC_ACQUIRE))
            __atomic_add_fetch(&table->count, 1, __ATOMIC_ACQ_REL);
        else if (held != occ)
            continue;  // an equal cookie will still be raised
        if (i >= kNearlyFullSlot && gNearlyFullHook) gNearlyFullHook();
        return kErrNone;
    }
    return kErrOccurrenceTableFull;
}

static MgErr SetOccurrenceTime(MagicCookie cookie, bool scheduled, uint32_t dueMs) {
    bool newFront;
    {
        ThMutexScope timerLock(gTimerOccMutex);  // the occurrence can't go meanwhile
        Occ* occ = FindOcc(cookie);
        if (!occ) return kErrBadArg;
        const int64_t due = UnwrapMs(dueMs ? dueMs : 1);
        if (scheduled && occ->timer.linked && occ->timer.due == due) return kErrNone;
        const FrontWatch front(gTimedOccurrences);
        gTimedOccurrences.Remove(&occ->timer);
        if (scheduled) gTimedOccurrences.Insert(&occ->timer, due, --gOccurrenceOrder);
        newFront = front.HasChanged();
    }
    if (newFront) OccTimerTick();
    return kErrNone;
}
MgErr OccurAtTime(MagicCookie occ, uint32_t dueMs) {
    return SetOccurrenceTime(occ, true, dueMs);
}
MgErr CancelOccurAtTime(MagicCookie occ) {
    return SetOccurrenceTime(occ, false, 0);
}

MagicCookie AllocOccurHdlr(MagicCookie occ, OccurProc callback, void* arg) {
    return NewHandler(occ, callback, arg, 0);
}
MagicCookie AllocOccurHdlrStrict(MagicCookie occ, OccurProc callback, void* arg) {
    return NewHandler(occ, callback, arg, kStrict);
}

MgErr BindOccurHdlr(MagicCookie hdlr, MagicCookie occ, OccurProc callback, void* arg) {
    if (!hdlr) return kErrBadArg;
    QuietLock lock(gOccMutex);
    if (occh* handler = FindHandler(hdlr)) BindLocked(handler, occ, callback, arg);
    return kErrNone;
}

MgErr DeallocOccurHdlr(MagicCookie hdlr) {
    AutoDSPtr<occh> handler;
    ThMutexScope lock(gOccMutex);
    handler.Reset(FindHandler(hdlr));
    if (!handler) return kErrBadArg;
    gTimedHandlers.Remove(&handler->timeout);
    Unbind(handler.Get());
    Unfire(handler.Get());
    return gHandlers.DisposeCookie(hdlr);
}

MgErr OnOccurrence(MagicCookie hdlr, int32_t ignorePast) {
    return Arm(hdlr, ignorePast, false, -1);
}
MgErr OnOccurrenceWithTimeout(MagicCookie hdlr, int32_t ignorePast, int32_t timeoutMs) {
    return Arm(hdlr, ignorePast, true, timeoutMs);
}

MgErr OnOccurrenceByTimer(MagicCookie hdlr) {
    return Arm(hdlr, true, false, -1, true);
}
MgErr DeallocTimerOccurHdlr(MagicCookie hdlr) {
    const MgErr err = DeallocOccurHdlr(hdlr);
    if (ThGetCurrentThreadRec() != gTimerThread) gTimerCallback.wait(hdlr);
    return err;
}

MgErr CancelOnOccur(MagicCookie hdlr) {
    ThMutexScope lock(gOccMutex);
    occh* handler = FindHandler(hdlr);
    if (!handler) return kErrBadArg;
    handler->armed = false;
    Unfire(handler);
    gTimedHandlers.Remove(&handler->timeout);
    if (!handler->occurrence) return kErrBadArg;
    handler->seen = handler->occurrence->generation;
    return kErrNone;
}

MgErr FireOccurHdlr(MagicCookie hdlr) {
    ThMutexScope lock(gOccMutex);
    occh* handler = FindHandler(hdlr);
    if (!handler) return kErrBadArg;
    FireOccurHdlrLocked(handler, true);
    return kErrNone;
}

int32_t HandlerTimedOut(MagicCookie hdlr) {
    ThMutexScope lock(gOccMutex);
    const occh* handler = FindHandler(hdlr);
    return handler && handler->flags & kTimedOut;
}

int32_t OccGroupHasWork(uint32_t group) {
    const InterruptTable* table = __atomic_load_n(&gInterrupts, __ATOMIC_ACQUIRE);
    return (group < kGroups && __atomic_load_n(&gFired[group], __ATOMIC_RELAXED)) ||
           (table && __atomic_load_n(&table->count, __ATOMIC_RELAXED) > 0);
}

MgErr OccServiceGroup(uint32_t group) {
    if (group >= kGroups || !OccGroupHasWork(group)) return kErrNone;
    if (InterruptTable* table = __atomic_load_n(&gInterrupts, __ATOMIC_ACQUIRE)) DrainInterrupts(table);
    if (__atomic_load_n(&gFired[group], __ATOMIC_RELAXED)) RunFiredHandlers(group);
    return kErrNone;
}

MgErr OccServiceCurrentThread() {
    uint32_t group;
    {
        ThMutexScope lock(gOccMutex);
        group = CurrentGroupLocked();
    }
    return OccServiceGroup(group);
}

uint32_t OccAllocThreadGroup() {
    QuietLock lock(gOccMutex);
    return gGroups.Allocate();
}
MgErr OccSetThreadGroup(uint32_t threadIndex, uint32_t group) {
    QuietLock lock(gOccMutex);
    return gGroups.SetGroup(threadIndex, group);
}
MgErr OccSetThreadGroupWakeProc(uint32_t group, OccWakeProc proc, void* param) {
    QuietLock lock(gOccMutex);
    return gGroups.SetWakeProc(group, proc, param);
}

void OccSetNearlyFullHook(void (*proc)()) {
    gNearlyFullHook = proc;
}
void** OccGetInterruptSafeBlock() {
    return gInterrupts ? gInterrupts->words : nullptr;
}
void OccSetUIThreadGroup(uint32_t group) {
    __atomic_store_n(&gUIThreadGroup, group, __ATOMIC_RELAXED);
}
uint32_t OccGetUIThreadGroup() {
    return __atomic_load_n(&gUIThreadGroup, __ATOMIC_RELAXED);
}

namespace {

class OccurrenceManager_Service final : public RefcountedServiceObject_T<OccurrenceManager_Service> {
    const char* GetName() const override { return "OccurrenceManager"; }
    void GetDependencies(IServiceDependencyList& list) override {
        list.Add(GetHardWaitBehaviorService());
        list.Add(GetThMutexService());
        list.Add(GetThThreadService());
    }

    MgErr Initialize() override {
        const MgErr err = Start();
        if (err) Uninitialize();
        return err;
    }

    // Threads of libraries raise occurrences at any time, even while the engine ends and afterwards. So everything that
    // they need to find out that there are none stays until the next start.
    static MgErr Start() {
        if (!gOccMutex)
            if (const MgErr err = ThMutexCreate(&gOccMutex, "OccMutex")) return err;
        if (!gTimerOccMutex)
            if (const MgErr err = ThMutexCreate(&gTimerOccMutex, "TimerOccMutex")) return err;
        if (!gOccurrences.IsValid())
            if (const MgErr err = gOccurrences.Create()) return err;
        if (!gHandlers.IsValid())
            if (const MgErr err = gHandlers.Create()) return err;
        if (!gInterrupts) {
            auto* table = reinterpret_cast<InterruptTable*>(DSNewPClr(sizeof(InterruptTable)));
            if (!table) return kErrNoMemory;
            __atomic_store_n(&gInterrupts, table, __ATOMIC_RELEASE);
        }
        if (const MgErr err = ThTmoEventCreate(&gTimerEvent, "QX_Occurrence")) return err;
        {
            ThMutexScope lock(gTimerOccMutex);
            __atomic_store_n(&gStopTimer, false, __ATOMIC_RELAXED);
        }
        return ThThreadCreate(&gTimerThread, RunTimer, nullptr, "QX_Occurrence");
    }

    // Also called after a failed start.
    MgErr Uninitialize() override {
        {
            // A running tick would set another time, and the timer's thread would sleep on.
            ThMutexScope lock(gTimerOccMutex);
            __atomic_store_n(&gStopTimer, true, __ATOMIC_RELEASE);
            if (gTimerThread) ThTmoEventChangeTmo(gTimerEvent, (MilliSecs() + 1) | 1);
        }
        if (gTimerThread) ThThreadDestroy(gTimerThread);
        gTimerThread = nullptr;
        DisposeAll(gOccurrences, DeallocOccur);
        DisposeAll(gHandlers, DeallocOccurHdlr);
        if (gTimerEvent) ThTmoEventDestroy(gTimerEvent);
        gTimerEvent = nullptr;
        return kErrNone;
    }

    template <class T>
    static void DisposeAll(const CookieJar<T>& jar, MgErr (*dispose)(MagicCookie)) {
        CookieList all;
        jar.GetCookieList(&all);
        for (int32_t i = 0; i < CookieListCount(&all); i++) dispose(CookieListGetAt(&all, i));
        CookieListDispose(&all);
    }
};

}  // namespace

IServiceObject* GetOccurrenceManagerService() {
    return OccurrenceManager_Service::Instance();
}
