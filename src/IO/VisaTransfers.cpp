/*
 * Runs VISA reads and writes for compiled code that calls in phases: wait, begin, poll or abort.
 * VisaReadWriteCore finds the session and its VisaTransfers, and then the phase decides who drives
 * the transfer, whose key is the address of the caller's record. A transfer enters the list in
 * Start, is marked done by Note or by Begin, and leaves through Take; Forget drops it or only
 * strips its owner. Several threads may share the list, so m_mutex guards searches and changes but
 * is released around library calls.
 */
#include "IO/VisaTransfers.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "IO/Visa.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Time.h"
#include "qxrt/Instruments.h"

constexpr uint16_t kViQueue = 1;

// The caller must hold m_mutex. The pointer stays valid after the lock is released, because a
// std::list doesn't move its entries when others come or go; only removing this very entry ends
// it.
VisaTransfer* VisaTransfers::FindLocked(const void* owner) {
    const auto found = std::find_if(m_transfers.begin(), m_transfers.end(),
                                    [owner](const VisaTransfer& each) { return each.owner == owner; });
    return found == m_transfers.end() ? nullptr : &*found;
}

bool VisaTransfers::Has(const void* owner) {
    const std::lock_guard hold(m_mutex);
    return FindLocked(owner) != nullptr;
}

ViStatus VisaTransfers::Start(ViSession session, const void* owner, bool isRead, AutoDSHandle<LStrHandle> data) {
    // One record owns one entry at most, since FindLocked, Take and Forget stop at the first
    // match. What an earlier transfer left behind goes first.
    Forget(owner);
    const MgErr err = TryMgErr([&] {
        const std::lock_guard hold(m_mutex);
        m_transfers.push_back({owner, isRead, std::move(data)});
    });
    return err ? err : Begin(session, owner);
}
ViStatus VisaTransfers::StartAgain(ViSession session, const void* owner) {
    {
        const std::lock_guard hold(m_mutex);
        const VisaTransfer* const transfer = FindLocked(owner);
        if (!transfer || transfer->isStarted) return kErrNone;
    }
    return Begin(session, owner);
}

static bool HasNoRoom(ViStatus status) {
    return status == kViInProgress || status == kViQueueError;
}

ViStatus VisaTransfers::Begin(ViSession session, const void* owner) {
    VisaTransfer* transfer;
    bool hasQueue;
    {
        const std::lock_guard hold(m_mutex);
        transfer = FindLocked(owner);  // only the owner of a transfer removes it
        hasQueue = m_hasQueue;
    }
    ViStatus status = kErrNone;
    // m_hasQueue is set further down only when this call didn't fail, so a failure is tried again
    // at the next start and a success isn't repeated.
    if (!hasQueue) status = VisaCall(Visa().viEnableEvent, session, uint32_t{kViIOCompletion}, kViQueue, 0u);
    ViJobId job = 0;
    if (status >= 0) {
        LStr* const text = transfer->data ? *transfer->data : nullptr;
        uint8_t* const bytes = text ? text->str : nullptr;
        const uint32_t count = text ? uint32_t(text->cnt) : 0;
        // The library works on the entry's own handle. The lock is free here, so another thread
        // may note the completion before the job number is stored below; m_early bridges that gap.
        status = transfer->isRead
                     ? VisaCall(Visa().viReadAsync, session, bytes, count, &job)
                     : VisaCall(Visa().viWriteAsync, session, static_cast<const uint8_t*>(bytes), count, &job);
        const std::lock_guard hold(m_mutex);
        m_hasQueue = true;
        if (status >= 0) {
            transfer->isStarted = true;
            transfer->job = job;
            // If the completion overtook this call, Note has left it in m_early. Without this
            // lookup the owner would wait for an event that is already used up.
            const auto early =
                std::find_if(m_early.begin(), m_early.end(), [job](const Completion& each) { return each.job == job; });
            if (early != m_early.end()) {
                FinishLocked(*early, *transfer);
                m_early.erase(early);
            }
            return kErrNone;
        }
    }
    if (HasNoRoom(status)) return kViInProgress;
    Forget(owner);
    return status;
}

void VisaTransfers::FinishLocked(const Completion& completion, VisaTransfer& transfer) {
    transfer.isDone = true;
    transfer.status = completion.status;
    transfer.returned = completion.returned;
}

// Notes which transfer has finished. Libraries that don't say which one run one transfer at a time.
void VisaTransfers::Note(ViSession event, const void* owner) {
    const auto get = [event](uint32_t attribute, uint32_t* value) {
        // An attribute may be wider than 32 bits, so the library gets sixteen zeroed bytes to
        // write to and the first four are used. If it writes nothing, the value is 0.
        uint64_t room[2] = {};
        const MgErr err = VisaCall(Visa().viGetAttribute, event, attribute, static_cast<void*>(room));
        std::memcpy(value, room, sizeof *value);
        return err >= 0 && err != kErrNotInFile;
    };
    uint32_t job = 0, status = 0, returned = 0;
    const bool isKnown = get(kViJobId, &job);
    get(kViEventStatus, &status);
    get(kViReturnedCount, &returned);
    VisaCall(Visa().viClose, event);

    const std::lock_guard hold(m_mutex);
    const Completion completion{job, ViStatus(status), returned};
    const auto found = std::find_if(m_transfers.begin(), m_transfers.end(), [&](const VisaTransfer& each) {
        // With a job number, the waiting thread can record the end of another owner's transfer
        // too. Without one, the event is credited to the owner that waits.
        return each.isStarted && !each.isDone && (isKnown ? each.job == job : each.owner == owner);
    });
    if (found == m_transfers.end()) {
        // Begin may not have stored this job number yet, so the result is kept for it. An event
        // without a number couldn't be matched later and is dropped.
        if (isKnown) TryMgErr([&] { m_early.push_back(completion); });
    } else if (found->owner) {
        FinishLocked(completion, *found);
    } else {
        m_transfers.erase(found);
    }
}

ViStatus VisaTransfers::Wait(ViSession session, const void* owner, uint32_t timeoutMs) {
    const uint32_t end = MilliSecs() + timeoutMs;
    // Waits in slices of 10 ms at most and looks at the entry again between them, since the
    // completion may have been noted elsewhere. A timeout of 250 without events makes about 25
    // slices, then a last call with a wait of 0 that still collects an event already queued.
    for (;;) {
        {
            const std::lock_guard hold(m_mutex);
            const VisaTransfer* const transfer = FindLocked(owner);
            if (!transfer || transfer->isDone) return kErrNone;
        }
        // Another thread may take the event.
        const int32_t left = std::clamp(MillisecCmp(end, MilliSecs()), 0, 10);
        uint32_t type = 0;
        ViSession event = 0;
        const ViStatus status =
            VisaCall(Visa().viWaitOnEvent, session, uint32_t{kViIOCompletion}, uint32_t(left), &type, &event);
        // A status of 0 without an event would look like a finished transfer to the caller, so
        // it's turned into kViTimeout below.
        if (status >= 0 && event)
            Note(event, owner);
        else if (status != kViTimeout)
            return status ? status : ViStatus{kViTimeout};
        else if (!left)
            return kViTimeout;
    }
}

// Only asks the library to end the job. The entry stays until the completion is noted, so callers
// go on with Wait, then Take or Forget. When nothing is running, status is left as it was.
void VisaTransfers::Stop(ViSession session, const void* owner, MgErr* status) {
    ViJobId job = 0;
    {
        const std::lock_guard hold(m_mutex);
        const VisaTransfer* const transfer = FindLocked(owner);
        if (!transfer || !transfer->isStarted || transfer->isDone) return;
        job = transfer->job;
    }
    const MgErr result = VisaCall(Visa().viTerminate, session, uint16_t{0}, job);
    if (status) *status = result;
}

bool VisaTransfers::Take(const void* owner, VisaTransfer* finished) {
    const std::lock_guard hold(m_mutex);
    for (auto each = m_transfers.begin(); each != m_transfers.end(); ++each) {
        if (each->owner != owner || !each->isDone) continue;
        *finished = std::move(*each);
        m_transfers.erase(each);
        return true;
    }
    return false;
}

void VisaTransfers::Forget(const void* owner) {
    const std::lock_guard hold(m_mutex);
    for (auto each = m_transfers.begin(); each != m_transfers.end(); ++each) {
        if (each->owner != owner) continue;
        // The library may still use a running transfer's memory, so the entry stays without an
        // owner until Note sees its completion or the whole object goes.
        if (each->isStarted && !each->isDone)
            each->owner = nullptr;
        else
            m_transfers.erase(each);
        return;
    }
}

static std::mutex gLeftMutex;  // guards the chain of abandoned transfers
static std::shared_ptr<VisaTransfers> gFirstLeft;

void VisaTransfers::LeaveToLibrary(ViSession session, const std::shared_ptr<VisaTransfers>& transfers) {
    std::vector<ViJobId> jobs;
    const MgErr err = TryMgErr([&] {
        const std::lock_guard hold(transfers->m_mutex);
        for (const VisaTransfer& each : transfers->m_transfers)
            if (each.isStarted && !each.isDone) jobs.push_back(each.job);
    });
    // If the job list couldn't be built, it isn't known what is running, so the object is kept as
    // well.
    if (!err && jobs.empty()) return;
    for (const ViJobId job : jobs) VisaCall(Visa().viTerminate, session, uint16_t{0}, job);
    const std::lock_guard hold(gLeftMutex);
    transfers->m_nextLeft = std::exchange(gFirstLeft, transfers);
}
// Unlinks one object at a time and takes its successor out first. Dropping the head alone would
// destroy the chain through nested destructors.
void VisaTransfers::FreeThoseLeft() {
    const std::lock_guard hold(gLeftMutex);
    while (gFirstLeft) gFirstLeft = std::exchange(gFirstLeft->m_nextLeft, nullptr);
}

// The functions that compiled code calls.

enum Phase : int32_t { kWaits = 0, kBegins = 1, kPolls = 2, kAborts = 3 };

// Cuts a handle to the bytes that have come. The library can't have written more than there was room for.
static MgErr TrimData(LStrHandle* data, uint32_t room, uint32_t count) {
    if (count > room) count = 0;
    // An empty result is a null handle. With room for 100 bytes, a count of 40 sets cnt to 40 and
    // cuts the handle to the header plus 40 bytes, while 0 or 101 disposes of it.
    if (!count) return *data ? DSDisposeHandleVar(reinterpret_cast<UHandle*>(data)) : MgErr{kErrNone};
    (**data)->cnt = int32_t(count);
    return DSSetHandleSize(reinterpret_cast<UHandle>(*data), offsetof(LStr, str) + count);
}

static MgErr TransferNow(ViSession session, LStrHandle* data, uint32_t count, uint32_t* returned, MgErr* status,
                         bool isRead) {
    if (!isRead) {
        const LStr* const text = *data ? **data : nullptr;
        *status =
            VisaCall(Visa().viWrite, session, text ? text->str : nullptr, text ? uint32_t(text->cnt) : 0, returned);
        return kErrNone;
    }
    const MgErr err = DSSetHandleSizeOrNewHandle(reinterpret_cast<UHandle*>(data), offsetof(LStr, str) + size_t{count});
    if (err) return err;
    (**data)->cnt = 0;
    *status = VisaCall(Visa().viRead, session, (**data)->str, count, returned);
    return TrimData(data, count, *returned);
}

// Hands the library's memory to the program without a copy.
static MgErr Deliver(VisaTransfer& finished, LStrHandle* data, uint32_t* returned, MgErr* status) {
    *status = finished.status;
    *returned = finished.returned;
    if (!finished.isRead) return kErrNone;
    const uint32_t room = finished.data ? uint32_t((*finished.data)->cnt) : 0;
    DSDisposeHandle(reinterpret_cast<UHandle>(*data));
    *data = finished.data.Release();
    return TrimData(data, room, finished.returned);
}

// Deadlines live on a 32-bit clock that wraps: at 4294967290, a timeout of 10 gives 4. Timeouts
// above INT32_MAX count as endless, and a sum that happens to equal kViForever becomes 0 so that
// it isn't mistaken for endless.
uint32_t VisaDeadline(uint32_t timeoutMs) {
    const uint32_t deadline = MilliSecs() + timeoutMs;
    return timeoutMs > INT32_MAX ? kViForever : deadline == kViForever ? 0 : deadline;
}
static uint32_t DeadlineOf(ViSession session) {
    uint64_t room[2] = {};
    const MgErr err = VisaCall(Visa().viGetAttribute, session, uint32_t{kViTimeoutValue}, static_cast<void*>(room));
    const auto timeoutMs = uint32_t(room[0]);
    return err < 0 || err == kErrNotInFile ? kViForever : VisaDeadline(timeoutMs);
}

// Returns memory errors only; a refusal by the library goes to record->status. The record must
// stay at its address until the transfer is taken or forgotten, because that address is the key.
static MgErr Begin(VisaTransfers& transfers, ViSession session, LStrHandle* data, uint32_t count,
                   VisaAsyncRecord* record, bool isRead) {
    AutoDSHandle<LStrHandle> own;
    const uint32_t length = isRead ? count : *data ? uint32_t((**data)->cnt) : 0;
    if (const MgErr err = DSSetHandleSizeOrNewHandle(own.UVar(), offsetof(LStr, str) + size_t{length})) return err;
    (*own)->cnt = int32_t(length);
    // A write gets a copy of the bytes, so the program may change its string meanwhile. For a
    // read, the program's string is emptied until Deliver puts the new one in.
    if (isRead)
        DSDisposeHandleVar(reinterpret_cast<UHandle*>(data));
    else if (length)
        std::memcpy((*own)->str, (**data)->str, length);
    record->deadline = DeadlineOf(session);
    const ViStatus status = transfers.Start(session, record, isRead, std::move(own));
    record->pending = !status || status == kViInProgress;
    if (!record->pending) record->status = status;
    return kErrNone;
}

// Waits about 1 ms per call, so the program has to call repeatedly. record->pending stays set
// while the transfer is under way and within its deadline; otherwise this call ends it.
static MgErr Poll(VisaTransfers& transfers, ViSession session, LStrHandle* data, uint32_t* returned,
                  VisaAsyncRecord* record) {
    ViStatus status = transfers.StartAgain(session, record);
    if (!status) status = transfers.Wait(session, record, 1);
    VisaTransfer finished;
    if (transfers.Take(record, &finished)) {
        record->pending = 0;
        return Deliver(finished, data, returned, &record->status);
    }
    const bool isUnderWay = transfers.Has(record) && (status == kViTimeout || status == kViInProgress);
    const bool isLate = record->deadline != kViForever && MillisecCmp(MilliSecs(), record->deadline) >= 0;
    if (isUnderWay && !isLate) return kErrNone;

    record->pending = 0;
    record->status = isUnderWay || !status ? ViStatus{kViTimeout} : status;
    if (isUnderWay) {
        transfers.Stop(session, record, nullptr);
        DbgMsg(kDPrintf) << "VISA: Async timeout forced";
        // Gives the stopped transfer up to 250 ms to report, so that bytes which came before the
        // deadline can still be delivered.
        transfers.Wait(session, record, 250);
        if (transfers.Take(record, &finished)) {
            const MgErr err = Deliver(finished, data, returned, &record->status);
            // The abort was caused by the timeout, so it's reported as one. With a status of 0 and
            // 12 bytes the partial result stands; with 0 bytes it becomes kViTimeout.
            if (record->status == kViAborted || (record->status >= 0 && !*returned)) record->status = kViTimeout;
            return err;
        }
    }
    transfers.Forget(record);
    return kErrNone;
}

static MgErr VisaReadWriteCore(RefObject* refnum, LStrHandle* data, uint32_t count, uint32_t* returned,
                               VisaAsyncRecord* record, bool isRead, const TDImpPtr& type) {
    uint32_t ignored;
    if (!returned) returned = &ignored;
    *returned = 0;
    if (!data || !record) return kErrBadArg;
    if (const MgErr err = VisaLoadLibrary()) return err;
    if (!refnum) return kErrNone;
    const bool goesOn = record->phase == kPolls || record->phase == kAborts;
    ViSession session = 0;
    std::shared_ptr<VisaTransfers> transfers;
    if (record->phase == kWaits) {
        if (const MgErr status = VRefnumToSesn(refnum, type, &session); status < 0) return status;
    } else {
        const VisaHold hold(refnum, goesOn ? GetNullTDR() : type);  // a closed session isn't opened again for this
        if (hold.status < 0 && !goesOn) return hold.status;
        // The hold ends with this block. The copied shared pointer keeps the transfers alive after
        // that, even if the session is closed meanwhile.
        if (!hold.status && hold.record) {
            session = hold.record->session;
            transfers = hold.record->transfers;
        }
    }
    record->status = kErrNone;
    // The transfer went with its session, or none was begun. A program that still waits is told
    // that it was aborted.
    if (goesOn && (!transfers || !transfers->Has(record))) {
        if (record->pending) record->status = kViAborted;
        record->pending = 0;
        return kErrNone;
    }
    switch (record->phase) {
        case kWaits:
        case kBegins:
            record->pending = 0;
            record->deadline = 0;
            if (isRead && count > INT32_MAX) {
                if (*data) (**data)->cnt = 0;
                return kErrNoMemory;
            }
            // Unless both asynchronous functions exist, the begin phase does the whole transfer at
            // once and leaves pending at 0, so there is nothing to poll.
            if (record->phase == kBegins && transfers && Visa().viReadAsync && Visa().viWriteAsync)
                return Begin(*transfers, session, data, count, record, isRead);
            if (record->phase == kBegins) DbgMsg(kDPrintf) << "VISA Read/Write operations will be synchronous.";
            return TransferNow(session, data, count, returned, &record->status, isRead);
        case kPolls:
            return Poll(*transfers, session, data, returned, record);
        case kAborts: {
            VisaTransfer finished;
            record->pending = 0;
            transfers->Stop(session, record, &record->status);
            DbgMsg(kDPrintf) << "VISA: got abort in Read/Write";
            transfers->Wait(session, record, 250);
            // An aborted read delivers no data. If the library hasn't finished in time, Forget
            // leaves it the memory.
            if (!transfers->Take(record, &finished)) transfers->Forget(record);
            return kErrNone;
        }
    }
    return kErrNone;
}

MgErr VisaRead(RefObject* refnum, LStrHandle* data, uint32_t count, uint32_t* returned, VisaAsyncRecord* record,
               const DSTM* types, uint32_t index) {
    return VisaReadWriteCore(refnum, data, count, returned, record, true, TypeAt(types, index));
}
MgErr VisaWrite(RefObject* refnum, LStrHandle* data, uint32_t* returned, VisaAsyncRecord* record, const DSTM* types,
                uint32_t index) {
    return VisaReadWriteCore(refnum, data, 0, returned, record, false, TypeAt(types, index));
}
