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
    // Makes a pool on the UI thread. The pool also ends there, by Close, when no call is under way.
    static Held<AsyncCallPool> Make(MgErr* err, VirtualInstrument* vi, uint32_t refnum, bool collects);
    void Close();

    MgErr TakeCaller(ProxyCaller** caller);  // may wait for the UI thread, which makes more
    void GiveBack(ProxyCaller* caller);
    MgErr Start(ProxyCaller* caller);  // the reference counts the call until it has ended
    void AbortAll();                   // on the UI thread, as AbortForGood, Grow and CountCallers
    void AbortForGood();               // also prevents later calls
    MgErr Grow(int32_t callers);       // makes room for so many calls, so that none waits for memory
    int32_t CountCallers() const;

    const bool collects;
    // Takes the call that has ended first. kErrInProgress: none has ended; kErrCallFailed: it had an error, and its
    // results are gone.
    MgErr Collect(ProxyCaller** caller);
    bool HasResults();
    bool IsAborting();

private:
    AsyncCallPool(uint32_t itsRefnum, bool keepsResults) : collects(keepsResults), m_refnum(itsRefnum) {}
    static void Ended(ProxyCaller* caller, MgErr err, void* pool);

    const uint32_t m_refnum;
    std::unique_ptr<VIEntryPoint> m_entry;
    std::mutex m_mutex;  // guards the members below; is taken before the mutex of the references
    std::vector<ProxyCaller*> m_running;
    std::deque<std::pair<ProxyCaller*, MgErr>> m_ended;
    bool m_isAborting = false, m_isAborted = false;  // m_isAborted: no call can start any more
};
