// Calls through a reference that nobody waits for. Each runs in a caller of its own, out of a pool. Its results are
// forgotten, or wait until somebody collects them, whichever call ends first.
//
//     program A            VIRefPrepNativeAsyncCall   VIRefStartAsyncCall          the call runs and ends
//     program A, or B      ACBRTryJoin (waits)        reads the results            ACBRReturnJoinedDS
#pragma once
#include <deque>
#include <memory>
#include <mutex>
#include <vector>

#include "execsys/VIEntryPoint.h"
#include "qxrt/References.h"
#include "server/References.h"

class AsyncCallPool final : public Counted {
public:
    // On the UI thread; where it also ends, by Close, when no call is under way.
    static Held<AsyncCallPool> Make(MgErr* err, VirtualInstrument* vi, uint32_t refnum, bool collects);
    void Close();

    MgErr TakeCaller(ProxyCaller** caller);  // may wait for the UI thread, which makes more
    void GiveBack(ProxyCaller* caller);
    MgErr Start(ProxyCaller* caller);  // the reference counts the call until it has ended
    void AbortAll();                   // on the UI thread, as the next three
    void AbortForGood();               // nor does any start later
    MgErr Grow(int32_t callers);       // so many calls can be under way without anybody waiting for memory
    int32_t CountCallers() const;

    const bool collects;
    // The call that has ended first: 0; 55: none has; 1024: it had an error, and its results are gone.
    MgErr Collect(ProxyCaller** caller);
    bool HasResults();
    bool IsAborting();

private:
    AsyncCallPool(uint32_t itsRefnum, bool keepsResults) : collects(keepsResults), m_refnum(itsRefnum) {}
    static void Ended(ProxyCaller* caller, MgErr err, void* pool);

    const uint32_t m_refnum;
    std::unique_ptr<VIEntryPoint> m_entry;
    std::mutex m_mutex;  // guards what follows; that of references comes after it
    std::vector<ProxyCaller*> m_running;
    std::deque<std::pair<ProxyCaller*, MgErr>> m_ended;
    bool m_isAborting = false, m_isAborted = false;  // the second one for good
};
