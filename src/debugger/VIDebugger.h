// The debugger of a VI: stops it at nodes, steps it, shows its execution, and lets it go on. All changes also reach the
// mirrors in debuggers on other machines. Any thread may read the state. Everything else is for the UI thread, unless a
// comment says otherwise.
#pragma once
#include "debugger/DebuggerState.h"

class VIDebugger final : public std::enable_shared_from_this<VIDebugger> {
public:
    // Throws without memory.
    VIDebugger(VirtualInstrument* vi, uint64_t domain, bool isServer, const VIDebugger* pattern = nullptr);

    // Identifies the VI for other debuggers; the same on all machines.
    uint32_t Id() const { return state.ServerRef(); }
    uint32_t GetDebugState() const { return state.GetDebugState(); }
    bool IsHiliting() const { return state.IsHiliting(); }
    bool IsPaused() const { return state.IsPaused(); }
    bool IsStepping() const { return state.IsStepping(); }
    // True while the VI is paused, or waits at a breakpoint.
    bool StandsStill() const { return GetDebugState() & (DbgState_Paused | DbgState_Stepping); }
    bool IsDebugging() const { return GetDebugState() & (DbgState_Paused | DbgState_Stepping | DbgState_Hiliting); }

    // These control the whole VI.
    void Pause();     // each of its elements stops at its next node
    void Resume();    // ends the pause, but nodes that wait don't run yet
    void Continue();  // ends the pause, and all waiting nodes run
    void SetSingleStep(bool on);
    void StartHilitingMode();
    void EndHiliting();
    void SetPausedAndHiliting(bool on) { state.SetFlagsQuietly(DbgState_Paused | DbgState_Hiliting, on); }
    void SetHiliting(bool on) { state.SetFlagsQuietly(DbgState_Hiliting, on); }
    void SetPaused(bool on) { state.SetFlagsQuietly(DbgState_Paused, on); }

    // These control nodes; -1: all nodes. Probes also apply to the VI's clones.
    void ChangeNodeFlag(int32_t node, uint8_t flags, bool set);
    void SetBreakPoint(int32_t node, bool on) { ChangeNodeFlag(node, 1, on); }
    void SetNodeMark2(int32_t node, bool on) { ChangeNodeFlag(node, 2, on); }
    void SetTmpBreakPoint(int32_t node, bool on) { ChangeNodeFlag(node, 4, on); }
    void SetProbe(int32_t node, bool on, bool is16) { ChangeNodeFlag(node, is16 ? 16 : 8, on); }
    int32_t RemoveAllProbes();  // the number of nodes that had a probe
    void SetOpenFPWhenSteppedIn(int32_t subVINode, bool isHierarchic);
    void SetTmpBreakPtAtCallerNIdx();

    // Lets waiting nodes run: the one with this step index, or all.
    void FirePending(int32_t stepIdx);
    void FireAllPending() { FirePending(-1); }
    void FireNode(const PendingNode& node);
    bool DiscardHilitePending(int32_t node) { return bool(state.TakeHilitePending(node)); }

    // Reports from running programs. The first two functions are for any thread. After an error the report is lost.
    MgErr PostSingleNodeExec(PendingNodeRef node, bool stops, bool pauses);
    MgErr PostSingleNodeExecComplete(uint32_t node);
    void NodePending(const PendingNodeRef& node, bool stops, bool pauses);
    void SingleNodeExecComplete(uint32_t node);
    void SubVICall(bool isActive, uint32_t node, uint32_t calleeId);
    void RunHasEnded();  // the VI is no longer paused or stepped

    // The mirrors on other machines.
    MgErr AddObserver(RChannel* channel) { return state.AddObserver(channel); }
    MgErr RemoveObserver(RChannel* channel) { return state.RemoveObserver(channel); }
    void SetServerRef(uint32_t ref);

    DebuggerState state;

private:
    struct Stop {
        PendingNodeRef node;
        bool stops, pauses;
    };
    static void TakeStop(VirtualInstrument* vi, uint64_t, uint64_t);
    void Send(const RMethod& method);

    std::mutex m_mutex;         // guards m_stops
    std::vector<Stop> m_stops;  // in the order in which they were posted
};

// The debugger of a VI, which is made at the first call. Null without memory, and for VIs without code of their own.
// Any thread, as long as the VI exists.
std::shared_ptr<VIDebugger> GetVIDebugger(VirtualInstrument* vi);
std::shared_ptr<VIDebugger> FindVIDebugger(const VirtualInstrument* vi);  // null when none was made
VirtualInstrument* FindDebuggedVI(uint32_t id, uint64_t context);         // null when the VI has gone
void ForgetVIDebugger(const VirtualInstrument* vi);                       // call it when the VI leaves memory
// True at a breakpoint, or while it is single-stepped.
bool StandsStill(const VirtualInstrument& vi);
