/*
 * Runs calls that nobody waits for, and hands their results to programs that ask later. A caller
 * goes from TakeCaller through Start into m_running; Ended moves it into m_ended if the pool
 * collects, or else back to the entry point. The count that VIRefs::BeginCall takes in
 * VIRefPrepNativeAsyncCall ends with the call, and a successful join takes one of its own until
 * ACBRReturnJoinedDS. A program that finds no result waits on a list that all pools share, is
 * woken through its occurrence, and has to call ACBRTryJoin again.
 */
#include "server/AsyncCalls.h"

#include <algorithm>
#include <new>

#include "execsys/CleanupProcs.h"
#include "execsys/DataSpace.h"
#include "execsys/EContext.h"
#include "execsys/Parameters.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Time.h"
#include "qxrt/References.h"
#include "server/ReferencesPriv.h"
#include "server/SerialRequests.h"
#include "tdcore/TDFunction.h"
#include "vi/VI.h"
#include "vi/VISettings.h"
#include "windows/MainLoop.h"

namespace {

// A program that waits for the end of some call. These are copies, because the program may be aborted while it waits;
// its clean-up procedure then takes it off the list. A program that has been woken stays on the list until it has asked
// again.
struct Waiting {
    MagicCookie occurrence, handler;
    uint32_t refnum;
    bool isWoken;
};
struct WaitingList {
    std::mutex mutex;  // taken last: no other lock is taken under it
    std::vector<Waiting> all;

    void WakeOneOf(uint32_t refnum) {
        const std::lock_guard lock(mutex);
        WakeOneLocked(refnum);
    }
    // The mutex must be held. The newest entry goes first, and woken ones are passed over, so two
    // results wake two programs: with A and then B on the list, first B, then A. If Occur reports
    // an error, the next program gets the turn.
    void WakeOneLocked(uint32_t refnum) {
        for (auto one = all.rbegin(); one != all.rend(); ++one) {
            if (one->refnum != refnum || one->isWoken) continue;
            one->isWoken = true;
            if (!Occur(one->occurrence)) return;
        }
    }
    void WakeAllOf(uint32_t refnum) {
        const std::lock_guard lock(mutex);
        for (Waiting& one : all)
            if (one.refnum == refnum) OccurIfValid(one.occurrence);
    }
    void Add(const Waiting& one) {
        const std::lock_guard lock(mutex);
        all.push_back(one);
    }
    bool Forget(MagicCookie handler, bool wakesNext) {
        const std::lock_guard lock(mutex);
        const auto found =
            std::find_if(all.begin(), all.end(), [=](const Waiting& one) { return one.handler == handler; });
        if (found == all.end()) return false;
        const Waiting gone = *found;
        all.erase(found);
        // A program that was woken but goes away before it has collected would take the wake-up
        // with it, and a result could lie there while others sleep. So the wake-up is passed on.
        if (wakesNext && gone.isWoken) WakeOneLocked(gone.refnum);
        return true;
    }
};
WaitingList& Collectors() {
    // Never deleted, so that clean-up procedures that run late still find the list.
    static WaitingList& list = *new WaitingList;
    return list;
}
void CollectorIsAborted(void* handler) {
    Collectors().Forget(static_cast<MagicCookie>(reinterpret_cast<uintptr_t>(handler)), true);
}
void* HandlerArgument(MagicCookie handler) {
    return reinterpret_cast<void*>(uintptr_t{handler});
}

}  // namespace

Held<AsyncCallPool> AsyncCallPool::Make(MgErr* err, VirtualInstrument* vi, uint32_t refnum, bool collects) {
    auto pool = Held<AsyncCallPool>::Adopt(new AsyncCallPool(refnum, collects));
    pool->m_entry = VIEntryPoint::Make(err, vi, refnum);
    return *err ? Held<AsyncCallPool>() : pool;
}
void AsyncCallPool::Close() {
    // Results that nobody has collected still occupy callers, which have to go back before the
    // entry point closes. Afterwards m_entry is null, so no method that uses it may be called.
    for (const auto& ended : std::exchange(m_ended, {})) m_entry->Release(ended.first);
    m_entry->Close();
    m_entry.reset();
    Collectors().WakeAllOf(m_refnum);  // they learn that there are no results any more
}

MgErr AsyncCallPool::TakeCaller(ProxyCaller** caller) {
    return m_entry->Reserve(caller);
}
void AsyncCallPool::GiveBack(ProxyCaller* caller) {
    m_entry->Release(caller);
}

MgErr AsyncCallPool::Start(ProxyCaller* caller) try {
    const std::lock_guard lock(m_mutex);  // an abort either finds the call on the list, or the call doesn't start
    if (m_isAborting) return kErrCallAborted;
    // Goes on the list before the call starts: if there is no memory for it, nothing is running
    // yet. A call that ends at once waits in Ended for the mutex and then finds its entry.
    m_running.push_back(caller);
    const MgErr err = caller->Start(Ended, this);
    if (err) std::erase(m_running, caller);
    return err;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

// Called when a call has ended. Everything that it has left open is closed on the UI thread, and only then does its
// caller go back into the pool.
void AsyncCallPool::Ended(ProxyCaller* caller, MgErr err, void* argument) {
    AsyncCallPool& pool = *static_cast<AsyncCallPool*>(argument);
    const uint32_t refnum = pool.m_refnum;
    bool keepsResults = pool.collects;
    {
        const std::lock_guard lock(pool.m_mutex);
        const auto found = std::find(pool.m_running.begin(), pool.m_running.end(), caller);
        if (found != pool.m_running.end()) {
            *found = pool.m_running.back();
            pool.m_running.pop_back();
        }
        try {
            if (keepsResults) pool.m_ended.emplace_back(caller, err);
        } catch (const std::bad_alloc&) {
            // Without memory for the entry, the call is treated as one whose results are
            // forgotten, so that its caller isn't lost to the pool.
            keepsResults = false;
        }
    }
    if (keepsResults) {
        // The result is already in m_ended and m_mutex is free again, so a program that wakes at
        // once can collect it.
        Collectors().WakeOneOf(refnum);
    } else if (CountCleanupProcs()) {
        // Has no captures, because it travels as a plain function with numbers for arguments.
        // EndCall comes last in it: until then the reference counts the call, which keeps the pool
        // for GiveBack. If the event can't be posted, the caller goes back from here without the
        // clean-up.
        const UserProc close = [](uint64_t its, uint64_t from, uint64_t number, uint64_t) {
            auto* const ended = reinterpret_cast<ProxyCaller*>(its);
            CallCleanupProcs(ended->Space());
            reinterpret_cast<AsyncCallPool*>(from)->GiveBack(ended);
            VIRefs::EndCall(static_cast<uint32_t>(number));
        };
        if (!PostUserProcEvent(close, reinterpret_cast<uintptr_t>(caller), reinterpret_cast<uintptr_t>(&pool), refnum,
                               0))
            return;
        pool.GiveBack(caller);
    } else {
        pool.GiveBack(caller);
    }
    VIRefs::EndCall(refnum);  // the pool may go now
}

void AsyncCallPool::AbortAll() {
    std::vector<ProxyCaller*> running;
    {
        const std::lock_guard lock(m_mutex);
        m_isAborting = true;
        // A copy, so that Abort runs without the mutex, which Ended needs to take a call off the
        // list.
        running = m_running;
    }
    for (ProxyCaller* const caller : running) caller->Abort();
    const std::lock_guard lock(m_mutex);
    // After AbortAll alone this is false, and calls can start again. After AbortForGood it stays
    // true, and Start goes on refusing.
    m_isAborting = m_isAborted;
}
// Marks the pool first: a call may be about to start, which nobody could stop any more.
void AsyncCallPool::AbortForGood() {
    {
        const std::lock_guard lock(m_mutex);
        m_isAborted = true;
    }
    AbortAll();
}
MgErr AsyncCallPool::Grow(int32_t callers) {
    return m_entry->GrowTo(callers);
}
int32_t AsyncCallPool::CountCallers() const {
    return m_entry->CountCallers();
}

bool AsyncCallPool::HasResults() {
    const std::lock_guard lock(m_mutex);
    return !m_ended.empty();
}
bool AsyncCallPool::IsAborting() {
    const std::lock_guard lock(m_mutex);
    return m_isAborting;
}
MgErr AsyncCallPool::Collect(ProxyCaller** caller) {
    *caller = nullptr;
    MgErr err;
    {
        const std::lock_guard lock(m_mutex);
        if (m_ended.empty()) return kErrInProgress;
        std::tie(*caller, err) = m_ended.front();
        m_ended.pop_front();
    }
    if (!err) return kErrNone;
    // A failed call leaves nothing to collect: its caller goes back at once, and the program gets
    // null and needn't return anything.
    GiveBack(std::exchange(*caller, nullptr));
    return kErrCallFailed;
}

// Functions for programs.

MgErr VIRefPrepNativeAsyncCall(uint32_t refnum, DataSpace** call) {
    *call = nullptr;
    Held<AsyncCallPool> pool;
    // Counts the call from here on. From then each failure has to end the count: below, or in
    // VIRefStartAsyncCall; otherwise Ended does it.
    if (const MgErr err = VIRefs::BeginCall(refnum, nullptr, &pool)) return err;
    ProxyCaller* caller = nullptr;
    if (pool->TakeCaller(&caller)) {
        VIRefs::EndCall(refnum);
        return kErrNoVIRef;
    }
    *call = caller->Space();
    return kErrNone;
}

MgErr VIRefStartAsyncCall(uint32_t refnum, DataSpace* call, const ParamTable* values) {
    ProxyCaller* const caller = call ? call->Header()->proxyCaller : nullptr;
    const Held<VIRef> ref = ResolveVIRef(refnum);
    const Held<AsyncCallPool> pool = ref ? VIRefs::PoolOf(*ref) : Held<AsyncCallPool>();
    if (!caller || !pool) return caller ? MgErr{kErrNoVIRef} : MgErr{kErrBadArg};
    MgErr err = ref->IsOpen() ? kErrNone : MgErr{kErrNoVIRef};
    const TDImpPtr pane = call->Header()->vi->Settings().conPaneType;
    for (int32_t i = 0; i < caller->Terminals() && !err; i++) {
        void* const value = caller->Value(i);
        // Terminals beyond the table count as not given: with 4 terminals and a count of 2,
        // terminals 2 and 3 get null here. Outputs are marked as given all the same.
        const void* const given = value && values && i < values->count ? values->Entries()[i].data : nullptr;
        caller->SetGiven(i, given || FunctionEltHas(pane, static_cast<uint32_t>(i), kPtabOutput));
        if (given) err = caller->Type(i).CopyData(given, value);
    }
    if (const QE* const element = GetCurrentQE(); element && !err) err = NoteStart(call->Header(), element->owner);
    if (!err) err = pool->Start(caller);
    if (!err) return kErrNone;
    // Undoes what VIRefPrepNativeAsyncCall did, so after such an error the program must not use
    // the data space again.
    pool->GiveBack(caller);
    VIRefs::EndCall(refnum);
    return err;
}

static MgErr Wait(JoinWaiter& waiter, uint32_t refnum, QE* element) {
    constexpr uint32_t kNoDeadline = UINT32_MAX;
    int32_t timeoutMs = -1;
    if (waiter.deadlineMs != kNoDeadline) {
        timeoutMs =
            MillisecCmp(waiter.deadlineMs, MilliSecs()) > 0 ? static_cast<int32_t>(waiter.deadlineMs - MilliSecs()) : 0;
        // With a deadline of 5000, a clock at 4800 leaves 200 ms, and one at 5000 ends here before
        // the program is on the list. The clock is read twice above, so the difference may also
        // have shrunk to nothing in between.
        if (timeoutMs <= 0) return kErrTimeout;
    }
    waiter.vi = refnum;
    Collectors().Add({waiter.occurrence, waiter.handler, refnum, false});
    if (element && element->owner)
        SetCleanupProcForVI(element->owner->vi, CollectorIsAborted, HandlerArgument(waiter.handler), kCleanOnReset);
    // A call may have ended since the program is on the list: that counts, too.
    const MgErr err = OnOccurrenceWithTimeoutForExec(waiter.handler, 0, timeoutMs, element);
    return err ? err : MgErr{kErrInProgress};
}
static void StopWaiting(const JoinWaiter& waiter, QE* element) {
    // The wake-up isn't passed on, because this program is about to look for a result itself or
    // gives up.
    if (Collectors().Forget(waiter.handler, false) && element && element->owner)
        SetCleanupProcForVI(element->owner->vi, CollectorIsAborted, HandlerArgument(waiter.handler), kCleanRemove);
}

MgErr ACBRTryJoin(uint32_t refnum, DataSpace** call, JoinWaiter* waiter, QE* element) try {
    *call = nullptr;
    StopWaiting(*waiter, element);
    Held<AsyncCallPool> pool;
    const Held<VIRef> ref = ResolveVIRef(refnum);
    if (ref && ref->IsOpen() && !(ref->Options() & kOpenCallAndCollect)) return kErrNotCollected;
    if (ref && !ref->IsOpen())
        if (const Held<AsyncCallPool> closing = VIRefs::PoolOf(*ref); closing && closing->IsAborting())
            return kErrCallAborted;
    // A call whose results are being collected counts until its caller comes back.
    if (const MgErr err = VIRefs::BeginCall(refnum, nullptr, &pool))
        return err == kErrReservation ? MgErr{kErrNoVIRef} : err;
    ProxyCaller* caller;
    MgErr err = pool->Collect(&caller);
    if (err == kErrInProgress) {
        // A call may have ended before this program was on the list.
        err = Wait(*waiter, refnum, element);
        // Ended stores the result before it looks for a waiting program, and this program enters
        // the list before it looks for results. Whichever comes second sees the other, so no
        // result is missed.
        if (err == kErrInProgress && pool->HasResults()) Collectors().WakeOneOf(refnum);
        if (err != kErrInProgress) StopWaiting(*waiter, element);
    }
    // A program that has to wait gives up its count, too, and takes a new one when it asks again.
    // After success the count stays until ACBRReturnJoinedDS.
    if (err)
        VIRefs::EndCall(refnum);
    else
        *call = caller->Space();
    return err;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

MgErr ACBRReturnJoinedDS(uint32_t refnum, DataSpace* call) {
    if (!call) return kErrNone;
    const Held<VIRef> ref = ResolveVIRef(refnum);
    const Held<AsyncCallPool> pool = ref ? VIRefs::PoolOf(*ref) : Held<AsyncCallPool>();
    if (!pool) return kErrNoVIRef;
    pool->GiveBack(call->Header()->proxyCaller);
    VIRefs::EndCall(refnum);
    return kErrNone;
}
