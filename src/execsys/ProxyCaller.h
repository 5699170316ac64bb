// Calls of VIs from outside of programs: by the hosts of built libraries, by callbacks, by other machines. A small data
// space with a value for each terminal takes the place of a calling program.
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
    // Makes a caller of a VI that is ready to run and outlives its callers; a reentrant VI gets a clone for it.
    // kErrNotExecutable: the VI can't be called. Callers are made and destroyed on the UI thread. dispatches: the
    // callee is a method, in whose place the method of the value's own class runs. reference: that of asynchronous
    // calls, 0 for others; it stands in the name that ends call chains.
    static std::unique_ptr<ProxyCaller> Make(MgErr* err, VirtualInstrument* callee, bool dispatches = false,
                                             uint32_t reference = 0);
    ~ProxyCaller();
    ProxyCaller(const ProxyCaller&) = delete;
    ProxyCaller& operator=(const ProxyCaller&) = delete;

    int32_t Terminals() const;
    const TDImpPtr& Type(int32_t terminal) const;
    // The value of a terminal, which stays from call to call; null for a terminal without a value. An input that isn't
    // marked as given has the value of the callee's control.
    void* Value(int32_t terminal) const;
    void SetGiven(int32_t terminal, bool isGiven);
    DSHeader* Callee() const;  // the program of the present call, or of the last one

    // Calls the VI and waits for its end; one call at a time. The call runs on this thread, which needs no preparation,
    // or where the callee wants to run. Answers the error of a call that could not come to its end; errors of the
    // program itself are among its values.
    MgErr Call();
    // Like Call, but loops inside of the call count as the main loop of the UI thread, for which programs may have to
    // wait.
    MgErr CallAsRoot();
    // Like CallAsRoot, for the program's element that runs on this thread, if there is one: an abort of that program
    // ends the call, too.
    MgErr CallForElement();
    // Marks the calls for which aborted elements of the program wait, and answers their data spaces. On the UI thread.
    static std::vector<DSHeader*> MarkCallsFor(const DSHeader* program);
    // Like Call, but doesn't wait; ended is called on the thread on which the call ends, and may start the next one.
    using Ended = void (*)(ProxyCaller* caller, MgErr err, void* argument);
    MgErr Start(Ended ended, void* argument);
    void Abort();  // ends the call with kErrCallAborted; on the UI thread
    DataSpace* Space() const { return m_space.get(); }
    const DSHeader* WaitingProgram() const;  // whose element waits for the present call; null for none

    // The calls for which the UI thread waits, one inside of the other. Call it on that thread.
    static const ProxyCaller* InnermostOfUIThread();  // null for none, as OuterOfUIThread
    const ProxyCaller* OuterOfUIThread() const { return m_outer; }

private:
    friend int64_t ProxyStep(DSHeader* proxy, QE* element);
    friend void EndProxyCall(DSHeader* proxy, MgErr err);
    ProxyCaller();
    MgErr Init(VirtualInstrument* callee, bool dispatches, uint32_t reference);
    void ReserveMethods(VirtualInstrument* callee);
    bool HasReserved(const VirtualInstrument* method) const;
    MgErr ChooseMethod();
    MgErr BindTerminals();
    MgErr CopyBack();

    ParamTable* GivenValues() const;  // the second table of parameters; the first one is for the callee
    struct TerminalUse;
    std::unique_ptr<TerminalUse> m_use;  // that of the callee
    std::unique_ptr<VirtualInstrument> m_vi;
    std::unique_ptr<DSTM> m_types;
    CProcsPtr m_code;
    std::unique_ptr<ProgramClone> m_clone;
    std::unique_ptr<DataSpace> m_space;
    // The method in whose place others may run; null when the callee is always the same.
    VirtualInstrument* m_method = nullptr;
    std::vector<VirtualInstrument*> m_reserved;  // the other methods
    std::atomic<DataSpace*> m_chosen{nullptr};   // the program of the present call; an abort reads it at any time
    const ProxyCaller* m_outer = nullptr;
    const QE* m_waiting = nullptr;  // the element that waits for the call
    std::atomic<MgErr> m_error{0};  // the UI thread may set it while the call is just ending
    Ended m_ended = nullptr;
    void* m_argument = nullptr;
};

int64_t ProxyStep(DSHeader* proxy, QE* element);  // runs the proxy's element, at the stages of calls from outside
void EndProxyCall(DSHeader* proxy, MgErr err);    // ends a call that can't go on; on the UI thread
