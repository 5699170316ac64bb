// The debugger of a VI: stops it at nodes, steps it, shows its execution, and lets it go on. Whatever is done here
// reaches the debuggers on other machines that mirror it, too. Questions go to its state, from any thread; the rest is
// for the UI thread, but for what a line says.
#pragma once
#include "debugger/DebuggerState.h"

class VIDebugger final : public std::enable_shared_from_this<VIDebugger> {
public:
    // Throws when memory runs out.
    VIDebugger(VirtualInstrument* vi, uint64_t domain, bool isServer, const VIDebugger* pattern = nullptr);

    uint32_t Id() const { return state.ServerRef(); }  // by which others name the VI; the same on all machines
    uint32_t GetDebugState() const { return state.GetDebugState(); }
    bool IsHiliting() const { return state.IsHiliting(); }
    bool IsPaused() const { return state.IsPaused(); }
    bool IsStepping() const { return state.IsStepping(); }
    // It is paused, or waits at a breakpoint.
    bool StandsStill() const { return GetDebugState() & (DbgState_Paused | DbgState_Stepping); }
    bool IsDebugging() const { return GetDebugState() & (DbgState_Paused | DbgState_Stepping | DbgState_Hiliting); }

    // The whole VI.
    void Pause();     // at the next node of each of its elements
    void Resume();    // is not paused any more; what waits, waits
    void Continue();  // the same, and everything goes on
    void SetSingleStep(bool on);
    void StartHilitingMode();
    void EndHiliting();
    void SetPausedAndHiliting(bool on) { state.SetFlagsQuietly(DbgState_Paused | DbgState_Hiliting, on); }
    void SetHiliting(bool on) { state.SetFlagsQuietly(DbgState_Hiliting, on); }
    void SetPaused(bool on) { state.SetFlagsQuietly(DbgState_Paused, on); }

    // Its nodes; -1 for all of them. Probes are those of its clones as well.
    void ChangeNodeFlag(int32_t node, uint8_t flags, bool set);
    void SetBreakPoint(int32_t node, bool on) { ChangeNodeFlag(node, 1, on); }
    void SetNodeMark2(int32_t node, bool on) { ChangeNodeFlag(node, 2, on); }
    void SetTmpBreakPoint(int32_t node, bool on) { ChangeNodeFlag(node, 4, on); }
    void SetProbe(int32_t node, bool on, bool is16) { ChangeNodeFlag(node, is16 ? 16 : 8, on); }
    int32_t RemoveAllProbes();  // how many nodes had one
    void SetOpenFPWhenSteppedIn(int32_t subVINode, bool isHierarchic);
    void SetTmpBreakPtAtCallerNIdx();

    // Those that wait go on: the one with this step index, or all.
    void FirePending(int32_t stepIdx);
    void FireAllPending() { FirePending(-1); }
    void FireNode(const PendingNode& node);
    bool DiscardHilitePending(int32_t node) { return bool(state.TakeHilitePending(node)); }

    // What running programs report. These two from any thread; an error: nobody will hear of it.
    MgErr PostSingleNodeExec(PendingNodeRef node, bool stops, bool pauses);
    MgErr PostSingleNodeExecComplete(uint32_t node);
    void NodePending(const PendingNodeRef& node, bool stops, bool pauses);
    void SingleNodeExecComplete(uint32_t node);
    void SubVICall(bool isActive, uint32_t node, uint32_t calleeId);
    void RunHasEnded();  // it isn't paused or stepped any more

    // Mirrors on other machines.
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

    std::mutex m_mutex;         // guards the next one
    std::vector<Stop> m_stops;  // in the order of their posting
};

// Made when somebody asks for it; null for VIs that have no code of their own, and when memory runs out. Any thread, as
// long as the VI is there.
std::shared_ptr<VIDebugger> GetVIDebugger(VirtualInstrument* vi);
std::shared_ptr<VIDebugger> FindVIDebugger(const VirtualInstrument* vi);  // null when nobody has asked
VirtualInstrument* FindDebuggedVI(uint32_t id, uint64_t context);         // null when it has gone
void ForgetVIDebugger(const VirtualInstrument* vi);                       // which leaves memory
bool StandsStill(const VirtualInstrument& vi);                            // at a breakpoint, or step by step
