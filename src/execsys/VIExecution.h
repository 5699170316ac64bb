// The run state of a VI: idle, running, or reserved by programs that will call it. Each VI has one of these. On the UI
// thread, but for the questions.
#pragma once
#include "mgcore/MgTypes.h"

class DataSpace;
class VirtualInstrument;

// Bits of the state; 0 stands for a VI that cannot run. Some states are set as a whole.
enum VIExecState : uint32_t {
    kVIIsIdle = 1,
    kVIRuns = 2,
    kVIIsReserved = 4,
    kVIDataSpaceRuns = 8,  // for a caller
    kVIRunsTopLevel = 7,   // suspended in a call, and run by the user
    kVIReservedRunning = 12,
    kVIIsSuspended = 15,
};

class VIExecutionInterface {
public:
    explicit VIExecutionInterface(VirtualInstrument* vi) : m_vi(vi) {}
    VIExecutionInterface(const VIExecutionInterface&) = delete;
    VIExecutionInterface& operator=(const VIExecutionInterface&) = delete;

    uint32_t GetExecState() const { return m_state & 15; }
    bool IsRunning() const;                                 // continuous runs count between their turns, too
    void SetExecState(uint32_t state, bool notify = true);  // what is reserved stays so
    void SetVIRunning() { SetExecState((m_state & ~uint32_t{kVIIsIdle}) | kVIRuns); }
    void SetVIIdle();

    // The memory that the VI runs in; null until it is loaded. Borrowed here.
    DataSpace* DataBlock() const { return m_dataBlock; }
    void SetDataBlock(DataSpace* dataSpace) { m_dataBlock = dataSpace; }

    // Runs the VI when it is idle. 1000: it cannot run, or runs already. It becomes idle on the UI thread, which closes
    // what the program left open.
    MgErr Go();
    MgErr Abort();                                 // 1000 when it does not run
    void EndRights();                              // it has ended
    bool GetFreeRun() const { return m_freeRun; }  // it runs again and again
    void SetFreeRun(bool on);

    // More than 16 bits: some programs open references in a loop and close none.
    uint32_t ReservedCount() const { return uint32_t(m_reservedCount); }
    void IncDecReservedCount(int32_t delta);  // never below 0
    void VIIsReserved(bool running);          // for the first time; running: its data space has been entered or left
    void VIIsReservedClear();
    bool IsSubVINotReservable() const;
    void SetSubVINotReservable(bool on);
    // The programs that it calls run at least at the priority of their callers.
    void UpdatePriority();

private:
    friend class VIReservation;
    MgErr LocalGoRights();
    bool DataSpaceRuns() const;
    void UpdatePriority(uint32_t pass);

    VirtualInstrument* const m_vi;
    DataSpace* m_dataBlock = nullptr;
    uint32_t m_state = 0;
    uint32_t m_reservationPass = 0, m_priorityPass = 0;  // the last ones that came by
    int32_t m_reservedCount = 0;
    bool m_freeRun = false;
    bool m_isUnreservePending = false;
};
