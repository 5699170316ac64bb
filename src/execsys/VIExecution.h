// The run state of a VI: idle, running, or reserved by programs that will call it. Each VI has one of these objects.
// All but the questions are for the UI thread.
#pragma once
#include "mgcore/MgTypes.h"

class DataSpace;
class VirtualInstrument;

// Bits of the run state; 0 stands for a VI that can't run. Some states are set as a whole.
enum VIExecState : uint32_t {
    kVIIsIdle = 1,
    kVIRuns = 2,
    kVIIsReserved = 4,
    kVIDataSpaceRuns = 8,  // the VI runs for a caller
    kVIRunsTopLevel = 7,   // suspended in a call; people may run it by hand
    kVIReservedRunning = 12,
    kVIIsSuspended = 15,
};

class VIExecutionInterface {
public:
    explicit VIExecutionInterface(VirtualInstrument* vi) : m_vi(vi) {}
    VIExecutionInterface(const VIExecutionInterface&) = delete;
    VIExecutionInterface& operator=(const VIExecutionInterface&) = delete;

    uint32_t GetExecState() const { return m_state & 15; }
    bool IsRunning() const;                                 // true between the turns of a continuous run, too
    void SetExecState(uint32_t state, bool notify = true);  // a reserved VI stays reserved
    void SetVIRunning() { SetExecState((m_state & ~uint32_t{kVIIsIdle}) | kVIRuns); }
    void SetVIIdle();

    // The memory in which the VI runs, which belongs to its program; null until the VI is loaded.
    DataSpace* DataBlock() const { return m_dataBlock; }
    void SetDataBlock(DataSpace* dataSpace) { m_dataBlock = dataSpace; }

    // Runs the VI when it is idle. kErrNotInThisState: it can't run, or runs already. The UI thread makes it idle
    // again, and closes what the program left open.
    MgErr Go();
    MgErr Abort();                                 // kErrNotInThisState when the VI doesn't run
    void EndRights();                              // called when the run has ended
    // For a run that nobody sees, or can end: programs that also call the VI may have left it to its work. It ends with
    // the last of them, and at once when there is none.
    void EndWithCallers();
    bool EndsWithCallers() const { return m_endsWithCallers; }
    bool GetFreeRun() const { return m_freeRun; }  // whether the VI runs again and again
    void SetFreeRun(bool on);

    // More than 16 bits: some programs open references in a loop and close none.
    uint32_t ReservedCount() const { return uint32_t(m_reservedCount); }
    void IncDecReservedCount(int32_t delta);  // never below 0
    // Called for the first reservation; running: the data space has been entered or left.
    void VIIsReserved(bool running);
    void VIIsReservedClear();
    bool IsSubVINotReservable() const;
    void SetSubVINotReservable(bool on);
    // Updates the VI's priority: programs run at least at that of their callers.
    void UpdatePriority();

private:
    friend class VIReservation;
    MgErr LocalGoRights();
    bool DataSpaceRuns() const;
    void UpdatePriority(uint32_t pass);

    VirtualInstrument* const m_vi;
    DataSpace* m_dataBlock = nullptr;
    uint32_t m_state = 0;
    uint32_t m_reservationPass = 0, m_priorityPass = 0;  // the last walks that have visited this VI
    int32_t m_reservedCount = 0;
    bool m_freeRun = false;
    bool m_endsWithCallers = false;
    bool m_isUnreservePending = false;
};
