// Calls of VIs from outside of programs: by the hosts of built libraries, by callbacks, by other machines. In place of
// a program that calls there is a small data space with a value for each terminal.
#pragma once
#include <atomic>
#include <memory>
#include <vector>

#include "execsys/Parameters.h"
#include "execsys/VIRuns.h"

class DSTM;
class ProgramClone;
class TDImpPtr;

class ProxyCaller {
public:
    // The callee has been made ready to run, and outlives its callers; a reentrant one gets a clone for this. 1003: it
    // cannot be called. Made and destroyed on the UI thread.
    // dispatches: the callee is the method of a class, and the one of the value's own class runs.
    // reference: that of asynchronous calls, 0 for others; it stands in the name that ends call chains.
    static std::unique_ptr<ProxyCaller> Make(MgErr* err, VirtualInstrument* callee, bool dispatches = false,
                                             uint32_t reference = 0);
    ~ProxyCaller();
    ProxyCaller(const ProxyCaller&) = delete;
    ProxyCaller& operator=(const ProxyCaller&) = delete;

    int32_t Terminals() const;
    const TDImpPtr& Type(int32_t terminal) const;
    // Its value stays from call to call; null for a terminal that has none. An input without a given value has the one
    // of the callee's control.
    void* Value(int32_t terminal) const;
    void SetGiven(int32_t terminal, bool isGiven);
    DSHeader* Callee() const;  // of the call under way, or of the last one

    // One call at a time. It runs on this thread, which needs no preparation, and where the callee wants to run. The
    // error is that of a call that could not come to its end; errors of the program itself are among its values.
    MgErr Call();
    // The same; on the UI thread loops inside of it count as the main one, for which programs may have to wait.
    MgErr CallAsRoot();
    // The same without waiting; ended is called on the thread on which the call ends, and may start the next one.
    using Ended = void (*)(ProxyCaller* caller, MgErr err, void* argument);
    MgErr Start(Ended ended, void* argument);
    void Abort(MgErr err);  // ends the call with this error; on the UI thread
    DataSpace* Space() const { return m_space.get(); }

    // The calls for which the UI thread waits, one inside of the other. For that thread.
    static const ProxyCaller* InnermostOfUIThread();  // null for none, as the next
    const ProxyCaller* OuterOfUIThread() const { return m_outer; }

private:
    friend int64_t ProxyStep(DSHeader* proxy, QE* element);
    friend void EndProxyCall(DSHeader* proxy, MgErr err);
    ProxyCaller();
    MgErr Init(VirtualInstrument* callee, bool dispatches, uint32_t reference);
    void ReserveMethods(VirtualInstrument* callee);
    bool HasReserved(const VirtualInstrument* method) const;
    MgErr ChooseMethod();
    void BindTerminals();
    void CopyBack();

    ParamTable* GivenValues() const;  // the second table; the first one is for the callee
    std::unique_ptr<VirtualInstrument> m_vi;
    std::unique_ptr<DSTM> m_types;
    CProcsPtr m_code;
    std::unique_ptr<ProgramClone> m_clone;
    std::unique_ptr<DataSpace> m_space;
    VirtualInstrument* m_method = nullptr;  // in whose place others may run; null when the callee is always the same
    std::vector<VirtualInstrument*> m_reserved;  // those others
    std::atomic<DataSpace*> m_chosen{nullptr};   // for the call; who aborts it asks at any time
    const ProxyCaller* m_outer = nullptr;
    std::atomic<MgErr> m_error{0};  // who aborts sets it while the call may just end
    Ended m_ended = nullptr;
    void* m_argument = nullptr;
};

int64_t ProxyStep(DSHeader* proxy, QE* element);  // of its element, at the stages of calls from outside
void EndProxyCall(DSHeader* proxy, MgErr err);    // which cannot go on; on the UI thread
