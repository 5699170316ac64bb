// The state of a VI in the debugger: whether it is paused, single-stepped or shown, at which nodes it stops, and which
// nodes wait to run. Debuggers on other machines have mirrors of it. It is changed by the methods in DebuggerMethods.h,
// on the UI thread. Any thread may read it.
#pragma once
#include <mutex>
#include <span>
#include <vector>

#include "debugger/PendingNode.h"
#include "remote/RemoteObj.h"
#include "remote/TxBuilder.h"

class VIDebugger;
class VirtualInstrument;
struct DSHeader;

enum DebugStateFlags : uint32_t { DbgState_Paused = 1, DbgState_Stepping = 2, DbgState_Hiliting = 4 };

class DebuggerState final : public RemoteObj, private ICallBackCommitMethod {
public:
    static constexpr uint32_t kKind = FourCC("DBGS");
    // pattern: another debugger, whose flags and nodes are copied at first.
    DebuggerState(VIDebugger& owner, VirtualInstrument* vi, uint64_t domain, bool isServer,
                  const DebuggerState* pattern);
    bool IsKind(uint32_t kind) const override { return kind == kKind; }
    std::shared_ptr<const void> Hold() const override;
    void SetServerRef(uint32_t ref) override;
    VirtualInstrument* VI() const { return m_vi; }  // null when the VI has gone
    void ForgetVI();

    uint32_t GetDebugState() const;
    bool IsHiliting() const { return GetDebugState() & DbgState_Hiliting; }
    bool IsPaused() const { return GetDebugState() & DbgState_Paused; }
    bool IsStepping() const { return GetDebugState() & DbgState_Stepping; }

    // The flags of a node (see NodeFlags in execsys/Debuggee.h). Nodes are counted from 1; other numbers have no flags.
    uint8_t NodeFlagsOf(int32_t node) const;
    bool HasProbe8(int32_t node) const;
    bool HasProbe16(int32_t node) const;
    bool HasProbeMark(int32_t node) const;
    bool IsStopNode(int32_t node) const;
    bool AnyProbeMark() const;
    MgErr SetNodeCount(int32_t count);  // also clears all flags

    // The nodes that wait to run. The search functions answer the first match, or null.
    PendingNodeRef FirstPending() const;
    bool IsPendingQueueEmpty() const { return !FirstPending(); }
    bool IsHilitePending(int32_t node) const;
    PendingNodeRef TakeHilitePending(int32_t node);  // the node's latest record that waits to be shown; clears its mark
    void ClearHilitePending();                       // clears the marks of all nodes
    bool IsNodeAtOwnIndex(int32_t node) const;
    std::vector<int32_t> CollectPendingQEIndexes(int32_t stepIdx) const;  // stepIdx -1: those of all nodes
    template <class Visit>
    void ForEachPendingNode(Visit visit) const {  // visit(node, whether it has probes, whether it has a breakpoint)
        for (const PendingNodeRef& node : Pending()) {
            const uint8_t flags = FlagsAt(*node);
            visit(*node, (flags & kProbeMarks) != 0, (flags & 1) != 0);
        }
    }
    void ClearPendingQueue();  // lets all waiting nodes run

    VirtualInstrument* GetCallerOfFirstPending(int32_t* node) const;
    struct Call {
        VirtualInstrument* vi;  // null when the VI has gone
        int32_t node;
    };
    std::vector<Call> GetCallChainOfFirstPending() const;      // the immediate caller comes first
    VirtualInstrument* GetSubVICallInfo(int32_t* node) const;  // the VI that is being called now; null: none

    // The work of the methods.
    void ChangeUserBreakPoints(int32_t node, uint8_t flags, bool set);  // node -1: all nodes
    void ChangeDebugState(uint32_t flags, bool set);
    void Fire(std::span<const int32_t> qeIndexes);
    void EnQPendingNode(const PendingNodeRef& node);
    void ShowBreakNodeIdx(uint32_t object, bool isNode);
    void StartHiliting(int32_t lastNode, int32_t node);
    void SetTmpBreakPtAtCallerNIdx();
    void SubVICall(bool isActive, uint32_t node, uint32_t calleeId);
    void SetOpenFPWhenSteppedIn(int32_t node, bool isHierarchic);

    void SetFlagsQuietly(uint32_t flags, bool set);  // without an event for others

    // The flat form, big-endian: flags | i32 n, and the flags of n nodes | i32 p, and p PendingNodes.
    size_t FlattenedSize() const;
    void Flatten(BinDataWriter& out) const;
    // Reads the flat form, and answers its size. 0 for damaged bytes: then nothing changes. merge: adds the probes to
    // the present ones.
    size_t Unflatten(const uint8_t* bytes, size_t size, bool merge, bool* changed);
    // Takes over the probes of another state. replace: removes all others. False when nothing has changed. report: is
    // called for each change, and then all other flags stay.
    using NodeReport = void (*)(VirtualInstrument* vi, int32_t node, bool set, bool isProbe16);
    bool MergeNodeFlags(const DebuggerState& other, bool replace, NodeReport report);

    TxBuilder transactions;

private:
    static constexpr uint8_t kProbeMarks = 8 | 16;
    void CommitTransaction(const RTransaction& transaction) override;
    DSHeader* Program() const;
    std::vector<PendingNodeRef> Pending() const;
    uint8_t FlagsAt(const PendingNode& node) const;
    uint8_t FlagsOfLocked(int32_t node) const;
    bool TakeNodesLocked(std::span<const uint8_t> nodes, bool merge);

    VIDebugger& m_owner;
    VirtualInstrument* m_vi;     // null when it has gone; changes on the UI thread only
    mutable std::mutex m_mutex;  // guards the following members; no function is called while it is held
    uint32_t m_flags = 0;
    std::vector<uint8_t> m_nodes;  // the flags of nodes by their number; 0 isn't used
    std::vector<PendingNodeRef> m_pending;
    struct {
        uint32_t node = 0, calleeId = 0;
    } m_call;
};
