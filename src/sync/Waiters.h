// The clumps that wait for one direction of a queue or a notifier, first come first served. The object's lock guards
// the list and the records on it: a record is put on the list and armed under the lock, and only who holds it ends the
// wait.
#pragma once
#include <deque>

#include "qxrt/Synchronization.h"
#include "tdcore/TDImpPtr.h"

// Prepares a record for the next wait.
void ResetRelaunchData(RelaunchData* record, QE* clump, uint32_t refnum, bool nonConsuming, void* data,
                       CountedCookieHandle* refnums);
// Its time begins. Below 0 it has no end.
MgErr ArmRelaunch(RelaunchData* record, int32_t timeoutMs);

class SynchRec {
public:
    void Park(RelaunchData* record);  // once
    int32_t Count() const { return static_cast<int32_t>(m_waiting.size()); }
    void WakeOne(uint32_t refnum);  // to try again
    // Gives the value to those that only look and to the first that takes it. False: nobody took it. refnums: by which
    // the object is known, so that who waits for several knows which one it was.
    bool HandOff(const TDImpPtr& type, void* data, uint32_t sequence, uint32_t refnum,
                 const std::deque<uint32_t>* refnums);
    enum Reason : uint32_t { kFlushed = 0, kReleased = 1 };
    void WakeAll(Reason reason, uint32_t refnum, bool onlyThoseOfRefnum);
    void TimeOut(MagicCookie occurrence, uint32_t refnum);

private:
    struct Waiter {
        MagicCookie occurrence;
        RelaunchData* record;
    };
    RelaunchData* PopWaiting();

    std::deque<Waiter> m_waiting;
};
