#include "sync/Waiters.h"

#include <algorithm>

#include "execsys/QueueElement.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Time.h"

namespace {

// The wait is over, and the clump goes on.
void Relaunch(RelaunchData* record, uint32_t refnum, uint32_t noData, uint32_t released) {
    record->signalled = 1;
    record->refnum = refnum;
    record->hasNoData = noData;
    record->isReleased = released;
    CancelOccurAtTime(record->occurrence);
    CancelOnOccur(record->handler);
    EnQRunQ(record->clump);  // it may run, and wait again, from here on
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
    record->occurrence = AllocOccur();
    record->handler = AllocOccurHdlr(record->occurrence, procedure, record);
    record->primitive = primitive;
    record->nodeId = nodeId;
    ResetRelaunchData(record, clump, refnum, nonConsuming != 0, data, nullptr);
    return record->handler ? kErrNone : MgErr{kErrNoMemory};
}
MgErr UninitRelaunchData(RelaunchData* record) {
    if (!record) return kErrBadArg;
    if (record->handler) DeallocOccurHdlr(record->handler);
    if (record->occurrence) DeallocOccur(record->occurrence);
    record->handler = record->occurrence = 0;
    record->refnums = nullptr;
    return kErrNone;
}

void ResetRelaunchData(RelaunchData* record, QE* clump, uint32_t refnum, bool nonConsuming, void* data,
                       CountedCookieHandle* refnums) {
    record->signalled = record->hasNoData = record->isReleased = record->sequence = record->deadline = 0;
    record->mustWait = 0;
    record->clump = clump;
    record->refnum = refnum;
    record->nonConsuming = nonConsuming;
    record->data = data;
    record->refnums = refnums;
}

MgErr ArmRelaunch(RelaunchData* record, int32_t timeoutMs) {
    MgErr err = OnOccurrence(record->handler, 1);
    if (!err && record->clump && record->clump->rAction) {
        err = FireOccurHdlr(record->handler);  // its program is being aborted
    } else if (!err && timeoutMs >= 0) {
        record->deadline = std::max(MilliSecs() + static_cast<uint32_t>(timeoutMs), 1u);
        err = OccurAtTime(record->occurrence, record->deadline);
    }
    if (err) DbgMsg(kDWarn) << "Occurrence or Occurrence Handler has been stomped";
    return err;
}

void SynchRec::Park(RelaunchData* record) {
    const auto isIt = [record](const Waiter& one) { return one.occurrence == record->occurrence; };
    if (std::none_of(m_waiting.begin(), m_waiting.end(), isIt)) m_waiting.push_back({record->occurrence, record});
}

// Who waits for several objects may have been served by another one.
RelaunchData* SynchRec::PopWaiting() {
    while (!m_waiting.empty()) {
        RelaunchData* const record = m_waiting.front().record;
        m_waiting.pop_front();
        if (!record->signalled) return record;
    }
    return nullptr;
}

void SynchRec::WakeOne(uint32_t refnum) {
    if (RelaunchData* const record = PopWaiting()) Relaunch(record, refnum, 0, 0);
}

bool SynchRec::HandOff(const TDImpPtr& type, void* data, uint32_t sequence, uint32_t refnum,
                       const std::deque<uint32_t>* refnums) {
    while (RelaunchData* const record = PopWaiting()) {
        uint32_t known = refnum;
        if (refnums && record->refnums)
            for (const uint32_t one : *refnums)
                if (WaitsFor(*record, one)) {
                    known = one;
                    break;
                }
        record->sequence = sequence;
        const bool takes = !record->nonConsuming;
        if (record->data && takes) {
            auto* const value = static_cast<uint8_t*>(data);
            std::swap_ranges(value, value + type.DataSize(), static_cast<uint8_t*>(record->data));
        } else if (record->data) {
            type.CopyData(data, record->data);
        }
        Relaunch(record, known, 0, 0);
        if (takes) return true;
    }
    return false;
}

void SynchRec::WakeAll(Reason reason, uint32_t refnum, bool onlyThoseOfRefnum) {
    std::deque<Waiter> stay;
    for (const Waiter& waiter : m_waiting) {
        if (waiter.record->signalled) continue;
        if (onlyThoseOfRefnum && !WaitsFor(*waiter.record, refnum))
            stay.push_back(waiter);
        else
            Relaunch(waiter.record, refnum, reason, reason);
    }
    m_waiting.swap(stay);
}

void SynchRec::TimeOut(MagicCookie occurrence, uint32_t refnum) {
    const auto found = std::find_if(m_waiting.begin(), m_waiting.end(),
                                    [occurrence](const Waiter& one) { return one.occurrence == occurrence; });
    if (found == m_waiting.end()) return;
    RelaunchData* const record = found->record;
    if (!record->signalled) {
        const bool isAborted = record->clump && record->clump->rAction;
        if (!isAborted && (!record->deadline || MillisecCmp(MilliSecs(), record->deadline) < 0)) {
            // Too early.
            OnOccurrence(record->handler, 1);
            if (record->deadline) OccurAtTime(record->occurrence, record->deadline);
            return;
        }
        m_waiting.erase(found);
        Relaunch(record, refnum, 1, 0);
        return;
    }
    m_waiting.erase(found);
}
