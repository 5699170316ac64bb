/*
 * Makes clumps wait on lists and lets them continue when a value, room, a flush, a release or a
 * time-out comes. InitRelaunchData prepares a record, then ResetRelaunchData and StartWait begin a
 * wait, and UninitRelaunchData takes the record apart once no time-out is using it. StartWait puts
 * one shared Wait on all given lists; the first one to set its isOver flag owns the record and
 * passes it to Relaunch, and other lists just drop their entry. Time-outs run through
 * TimeoutProcs, which knows the living records.
 */
#include "sync/Waiters.h"

#include <algorithm>
#include <condition_variable>
#include <map>
#include <mutex>
#include <new>

#include "execsys/QueueElement.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MGSingleton.h"
#include "mgcore/Time.h"
#include "sync/SyncTraces.h"

namespace {

// The clumps that wait only for a time, since their list of notifiers is empty.
struct WaitsForTime {
    std::mutex mutex;
    SynchRec list;
};

// The record owns this shared_ptr on the heap, from InitRelaunchData to UninitRelaunchData.
// record->wait must not be null; the Wait behind it is missing until a StartWait succeeds.
std::shared_ptr<Wait>& HolderOf(const RelaunchData* record) {
    return *static_cast<std::shared_ptr<Wait>*>(record->wait);
}

// The time-outs of records. A time-out may fire when its clump has already been served and has ended, and the record
// with it. So it first looks here whether the record still exists, and the record stays until the time-out has
// returned.
class TimeoutProcs {
public:
    void Add(RelaunchData* record, OccurProc procedure) {
        const std::lock_guard lock(m_mutex);
        m_ofRecords[record] = {procedure, 0};
    }
    void Remove(RelaunchData* record) {
        std::unique_lock lock(m_mutex);
        const auto found = m_ofRecords.find(record);
        if (found == m_ofRecords.end()) return;
        // Blocks until the procedure has returned, so the caller must hold no lock that the
        // procedure takes. Changes to other entries don't harm found, as iterators of a map
        // survive them.
        m_hasRun.wait(lock, [&found] { return !found->second.running; });
        m_ofRecords.erase(found);
    }
    void Run(RelaunchData* record) {
        std::unique_lock lock(m_mutex);
        const auto found = m_ofRecords.find(record);
        if (found == m_ofRecords.end() || !found->second.procedure) return;
        // While the count is above 0, Remove leaves the entry and its caller leaves the record
        // alone, so both can be used without m_mutex.
        found->second.running++;
        lock.unlock();
        found->second.procedure(record);
        {
            WaitsForTime& others = MGSingleton<WaitsForTime>();
            const std::lock_guard hold(others.mutex);
            others.list.TimeOut(record->occurrence, 0);
        }
        lock.lock();
        if (!--found->second.running) m_hasRun.notify_all();
    }

private:
    struct Proc {
        OccurProc procedure;
        int32_t running;
    };
    std::mutex m_mutex;
    std::condition_variable m_hasRun;
    std::map<RelaunchData*, Proc> m_ofRecords;
};

void TraceRelaunch(const RelaunchData& record, uint32_t refnum, SyncOutcome outcome, bool withAll) {
    constexpr uint32_t kWrite = 11, kRead = 21, kReadMany = 24, kPreview = 12, kDequeue = 13;
    uint32_t kind = kRead;
    switch (record.primitive) {
        case kEnqueueNode:
        case kOtherEnqueueNode:
            kind = kWrite;
            // Callers pass the outcome for reads; a released enqueue is traced with kind 11 and
            // outcome 9 instead of 8.
            if (outcome == SyncOutcome::kReadEnded) outcome = SyncOutcome::kWriteEnded;
            break;
        case kDequeueNode:
            kind = kDequeue;
            break;
        case kPreviewNode:
            kind = kPreview;
            break;
        case kNotifierWaitManyNode:
        case kOtherWaitManyNode:
            if (!withAll) kind = kReadMany;
            break;
        default:
            break;
    }
    TraceSync(record.clump, kind, refnum, record.nodeId, outcome);
}

// Ends a wait, and lets the clump continue.
void Relaunch(RelaunchData* record, uint32_t refnum, uint32_t noData, uint32_t released, SyncOutcome outcome,
              bool withAll = false) {
    if (IsTracing()) TraceRelaunch(*record, refnum, outcome, withAll);
    record->signalled = 1;
    __atomic_store_n(&record->refnum, refnum, __ATOMIC_RELAXED);  // a late time-out may be reading it
    record->hasNoData = noData;
    record->isReleased = released;
    CancelOccurAtTime(record->occurrence);
    CancelOnOccur(record->handler);
    EnQRunQ(record->clump);  // from here on it may run, and wait again
}

bool WaitsFor(const RelaunchData& record, uint32_t refnum) {
    if (!record.refnums || !*record.refnums) return record.refnum == refnum;
    const CountedCookies& list = ***record.refnums;
    return std::find(list.cookies, list.cookies + list.cnt, refnum) != list.cookies + list.cnt;
}

}  // namespace

MgErr InitRelaunchData(RelaunchData* record, QE* clump, uint32_t refnum, int32_t nonConsuming, OccurProc procedure,
                       void* data, uint32_t primitive, uint32_t nodeId) {
    if (!record) return kErrBadArg;
    try {
        // Comes first, so that a failure here has allocated nothing else. After a later failure
        // the record keeps the parts it got, and UninitRelaunchData frees them.
        MGSingleton<TimeoutProcs>().Add(record, procedure);
    } catch (const std::bad_alloc&) {
        return kErrNoMemory;
    }
    record->occurrence = AllocOccur();
    record->handler = AllocOccurHdlr(
        record->occurrence, [](void* arg) { MGSingleton<TimeoutProcs>().Run(static_cast<RelaunchData*>(arg)); },
        record);
    record->primitive = primitive;
    record->nodeId = nodeId;
    record->wait = new (std::nothrow) std::shared_ptr<Wait>;
    ResetRelaunchData(record, clump, refnum, nonConsuming != 0, data, nullptr);
    return record->handler && record->wait ? kErrNone : MgErr{kErrNoMemory};
}
MgErr UninitRelaunchData(RelaunchData* record) {
    if (!record) return kErrBadArg;
    if (record->wait) {
        // Lists hold shares of the Wait and may meet it later; the flag keeps them from following
        // it to a record that is gone.
        if (HolderOf(record)) HolderOf(record)->isOver = true;
        delete &HolderOf(record);
        record->wait = nullptr;
    }
    // Must precede the freeing below: it waits for a time-out that is running, and a later one
    // finds no entry and returns.
    MGSingleton<TimeoutProcs>().Remove(record);
    if (record->handler) DeallocOccurHdlr(record->handler);
    if (record->occurrence) DeallocOccur(record->occurrence);
    record->handler = record->occurrence = 0;
    record->refnums = nullptr;
    return kErrNone;
}

void ResetRelaunchData(RelaunchData* record, QE* clump, uint32_t refnum, bool nonConsuming, void* data,
                       CountedCookieHandle* refnums) {
    // The occurrence, the handler and the holder stay, so one record serves many waits. An old
    // deadline has to go, because ArmRelaunch sets none for a wait without end.
    record->signalled = record->hasNoData = record->isReleased = record->sequence = record->deadline = 0;
    record->mustWait = 0;
    record->clump = clump;
    __atomic_store_n(&record->refnum, refnum, __ATOMIC_RELAXED);
    record->nonConsuming = nonConsuming;
    record->data = data;
    record->refnums = refnums;
}

static MgErr ArmRelaunch(RelaunchData* record, int32_t timeoutMs) {
    MgErr err = OnOccurrence(record->handler, 1);
    if (!err && record->clump && record->clump->rAction) {
        err = FireOccurHdlr(record->handler);  // the program is being aborted
    } else if (!err && timeoutMs >= 0) {
        // A deadline of 0 means none, so a sum that wraps to 0 becomes 1, as for a clock of
        // 4294967280 and a time of 16.
        record->deadline = std::max(MilliSecs() + static_cast<uint32_t>(timeoutMs), 1u);
        err = OccurAtTime(record->occurrence, record->deadline);
    }
    if (err) DbgMsg(kDWarn) << "Occurrence or Occurrence Handler has been stomped";
    return err;
}

MgErr StartWait(RelaunchData* record, std::span<SynchRec* const> lists, int32_t timeoutMs) {
    if (!record->wait) return kErrBadArg;
    if (lists.empty()) {
        WaitsForTime& others = MGSingleton<WaitsForTime>();
        const std::lock_guard hold(others.mutex);
        SynchRec* const list = &others.list;
        return StartWait(record, {&list, 1}, timeoutMs);
    }
    const auto wait = std::make_shared<Wait>(record);
    MgErr err = kErrNoMemory;
    try {
        for (SynchRec* list : lists) {
            // A record that was served through another list may still be in this one.
            if (lists.size() > 1 || record->refnums)
                std::erase_if(list->m_waiting, [&](const auto& one) { return one->occurrence == wait->occurrence; });
            list->m_waiting.push_back(wait);
        }
        err = ArmRelaunch(record, timeoutMs);
    } catch (const std::bad_alloc&) {
    }
    // Entries pushed before the failure stay on their lists, but being over they are dropped when
    // PopWaiting or WakeAll meets them.
    if (err)
        wait->isOver = true;
    else
        HolderOf(record) = wait;
    return err;
}

int32_t SynchRec::Count() const {
    return static_cast<int32_t>(
        std::count_if(m_waiting.begin(), m_waiting.end(), [](const auto& one) { return !one->isOver; }));
}

// A clump that waits for several objects may have been served by another one.
RelaunchData* SynchRec::PopWaiting() {
    while (!m_waiting.empty()) {
        const std::shared_ptr<Wait> wait = std::move(m_waiting.front());
        m_waiting.pop_front();
        // The exchange lets just one caller win when the wait is on several lists. The local share
        // keeps the Wait alive after it has left the deque.
        if (!wait->isOver.exchange(true)) return wait->record;
    }
    return nullptr;
}

// A clump whose program is being aborted can't use room or a value: the next one gets it.
static bool IsAborted(const RelaunchData& record) {
    return record.clump && record.clump->rAction;
}

void SynchRec::WakeOne(uint32_t refnum) {
    bool isUsed = false;
    // If A, B and C wait and A is aborted, A continues with hasNoData 1, B with 0, and C stays on
    // the list.
    while (RelaunchData* const record = isUsed ? nullptr : PopWaiting()) {
        isUsed = !IsAborted(*record);
        Relaunch(record, refnum, !isUsed, 0, SyncOutcome::kWokenByRoom);
    }
}

bool SynchRec::HandOff(const TDImpPtr& type, void* data, uint32_t sequence, uint32_t refnum,
                       const std::deque<uint32_t>* refnums) {
    while (RelaunchData* const record = PopWaiting()) {
        if (IsAborted(*record)) {
            Relaunch(record, refnum, 1, 0, SyncOutcome::kReadEnded);
            continue;
        }
        uint32_t known = refnum;
        // A clump that waits for several objects gets the first refnum of this object that is in
        // its own list, or else the one passed in.
        if (refnums && record->refnums)
            for (const uint32_t one : *refnums)
                if (WaitsFor(*record, one)) {
                    known = one;
                    break;
                }
        record->sequence = sequence;
        const bool takes = !record->nonConsuming;
        uint32_t hasNoData = 0;
        if (record->data && takes) {
            auto* const value = static_cast<uint8_t*>(data);
            // The swap moves the value without copying what it refers to. Afterwards data holds
            // the former contents of the clump's buffer.
            std::swap_ranges(value, value + type.DataSize(), static_cast<uint8_t*>(record->data));
        } else if (record->data) {
            // A failed copy concerns this clump alone; the value is still there for the next one.
            hasNoData = type.CopyData(data, record->data) != 0;
        }
        Relaunch(record, known, hasNoData, 0, SyncOutcome::kWokenWithData);
        // With a looking, a taking and another looking clump in line, the first gets a copy, the
        // second the value, and the third waits on.
        if (takes) return true;
    }
    return false;
}

void SynchRec::WakeAll(Reason reason, uint32_t refnum, bool onlyThoseOfRefnum) {
    const SyncOutcome outcome = reason == kFlushed ? SyncOutcome::kWokenByFlush : SyncOutcome::kReadEnded;
    std::erase_if(m_waiting, [=](const std::shared_ptr<Wait>& wait) {
        if (wait->isOver) return true;
        if (onlyThoseOfRefnum && !WaitsFor(*wait->record, refnum)) return false;
        // The value of the reason fills both flags: a flush gives 0 for hasNoData and isReleased,
        // a release gives 1 for both.
        if (!wait->isOver.exchange(true)) Relaunch(wait->record, refnum, reason, reason, outcome, true);
        return true;
    });
}

void SynchRec::TimeOut(MagicCookie occurrence, uint32_t refnum) {
    std::erase_if(m_waiting, [=](const std::shared_ptr<Wait>& wait) {
        if (wait->occurrence != occurrence) return false;
        if (wait->isOver) return true;
        const RelaunchData& record = *wait->record;
        // Occurrences may come early: for a deadline of 5000 at 4990 the handler is armed again
        // and the clump waits on. Without a deadline only an abort ends the wait here.
        if (!IsAborted(record) && (!record.deadline || MillisecCmp(MilliSecs(), record.deadline) < 0)) {
            // The time isn't over yet.
            OnOccurrence(record.handler, 1);
            if (record.deadline) OccurAtTime(record.occurrence, record.deadline);
            return false;
        }
        if (!wait->isOver.exchange(true)) Relaunch(wait->record, refnum, 1, 0, SyncOutcome::kReadEnded);
        return true;
    });
}
