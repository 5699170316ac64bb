// The clumps that wait for one direction of a queue or a notifier, first come first served. The object's lock guards
// the list; for notifiers the lock of all sends does, too, since a clump may wait for several of them. Waits begin and
// end under these locks. After a wait the record belongs to the clump again, which may have gone; lists that still name
// the wait drop it without looking at the record.
#pragma once
#include <atomic>
#include <deque>
#include <memory>
#include <span>

#include "qxrt/Synchronization.h"
#include "tdcore/TDImpPtr.h"

struct Wait {
    explicit Wait(RelaunchData* record) : record(record), occurrence(record->occurrence) {}
    RelaunchData* const record;
    const MagicCookie occurrence;
    std::atomic<bool> isOver{false};
};

// Prepares a record for the next wait.
void ResetRelaunchData(RelaunchData* record, QE* clump, uint32_t refnum, bool nonConsuming, void* data,
                       CountedCookieHandle* refnums);

class SynchRec {
public:
    int32_t Count() const;
    void WakeOne(uint32_t refnum);  // wakes one clump, which tries again
    // Gives the value to all clumps that only look, and to the first one that takes it. False: nobody took it. refnums:
    // of the object, so that a clump that waits for several objects learns which one it was.
    bool HandOff(const TDImpPtr& type, void* data, uint32_t sequence, uint32_t refnum,
                 const std::deque<uint32_t>* refnums);
    enum Reason : uint32_t { kFlushed = 0, kReleased = 1 };
    void WakeAll(Reason reason, uint32_t refnum, bool onlyThoseOfRefnum);
    void TimeOut(MagicCookie occurrence, uint32_t refnum);

private:
    friend MgErr StartWait(RelaunchData* record, std::span<SynchRec* const> lists, int32_t timeoutMs);
    RelaunchData* PopWaiting();

    std::deque<std::shared_ptr<Wait>> m_waiting;
};

// Puts the clump on the lists; a time below 0 has no end. After success the clump may continue on another thread as
// soon as the locks are free. After a failure nothing waits. Without lists the clump only waits for the time.
MgErr StartWait(RelaunchData* record, std::span<SynchRec* const> lists, int32_t timeoutMs);
