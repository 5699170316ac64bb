// What running programs know of their debugger: a record for each node of a diagram, which compiled code reads without
// a lock. There is a table of them once the debugger, or a probe, has something to say.
#pragma once
#include <span>

#include "execsys/DSHeader.h"

struct ProbeRecord;

// Why a program is to stop in front of a node.
enum NodeFlags : uint8_t {
    kNodeStops = 0x1,       // a breakpoint, or each node while the program is stepped
    kNodeIsShown = 0x2,     // while the execution is shown
    kNodeStopsOnce = 0x4,   // as the next two
    kNodeProbe8 = 0x8,      // its values are wanted
    kNodeProbe16 = 0x10,    // the same
    kNodeIsPaused = 0x20,   // by a probe that has seen a certain value
    kNodeIsEntered = 0x40,  // by a caller who steps into it
    kNodeHasProbe = 0x80,   // that shows no value of the program's
};
// Which probes there are at it.
enum NodeProbes : uint8_t { kProbeOfValue = 0x1, kKeepsValues = 0x2, kProbeOfNode = 0x4 };

// Bytes of a node's record.
enum class NodeByte : uint8_t { kState = 0, kIsReached = 1, kProbes = 4, kFlags = 5, kReports = 6 };

// Of an element at a node: its QE::nodeCheck, and how many probes it waits for. A call state.
enum NodeCheck : uint8_t { kNoNodeCheck, kChecksNode, kIsParked };
inline std::atomic_ref<uint8_t> NodeCheckOf(QE* element) {
    return std::atomic_ref(element->nodeCheck);
}
inline std::atomic_ref<uint32_t> ProbesLeftFor(QE* element) {
    return std::atomic_ref(element->reserved3);
}
constexpr uint8_t kProbeWantsPause = 7;

// node: from 1 on. Those that ask answer 0 for other nodes, and without a table; a value but 0 makes one.
namespace Debuggee {
constexpr uint8_t kHasTable = 0x1, kRunsDebugCode = 0x2;  // of DSHeader::hasHiliteTable
inline bool HasNodeTable(const DSHeader* program) {
    return __atomic_load_n(&program->hasHiliteTable, __ATOMIC_RELAXED) & kHasTable;
}
uint8_t GetNodeByte(const DSHeader* program, int32_t node, NodeByte which);
void SetNodeByte(DSHeader* program, int32_t node, NodeByte which, uint8_t value);
void ChangeNodeByte(DSHeader* program, int32_t node, NodeByte which, uint8_t mask, bool set);  // -1: of all nodes
inline void ChangeHiliteEntry(DSHeader* program, int32_t node, uint8_t mask, bool set) {
    ChangeNodeByte(program, node, NodeByte::kFlags, mask, set);
}
int32_t CountProbe16Nodes(const DSHeader* program);
void CopyProbeMarks(DSHeader* program, const DSHeader* source);
void SetHiliteTable(DSHeader* program, std::span<const uint8_t> flags);  // of all nodes; refuses another number of them

// The program has come to a node, and its element waits there when this answers true: until Start, or an abort.
bool CheckNode(DSHeader* program, QE* element, const ProbeRecord& at);
MgErr Start(DSHeader* program, uint32_t qeIndex);  // 1 for one that doesn't wait at a node
bool LetGoOn(QE* element);                         // the same; false

// The panel of what the node calls opens when the program is stepped into it; force: also when it is not.
void SetOpenFPWhenSteppedIn(DSHeader* program, int32_t node, bool force);
void ReachNode(DSHeader* program, const ProbeRecord& at);
void StepInto(DSHeader* program, const ProbeRecord& at);  // if that is wanted
void LeaveNode(DSHeader* program, const ProbeRecord& at);
void EnterSubVI(DSHeader* program);  // it has been called, or goes back to its caller, who may want to know
void LeaveSubVI(DSHeader* program);

// When the program becomes ready to run, and for its end.
void InitNodes(DSHeader* program, const uint32_t* codeInfo);
void DisposeNodes(DSHeader* program);
void DisposeUnusedNodes(DSHeader* program);  // while it doesn't run, when nobody wants anything

// Of the values through which a program's code finds its nodes' records, and probes find its wires. 0: it has none.
struct TableSizes {
    uint32_t nodes, probes;
};
TableSizes GetTableSizes(const DSHeader* program);
}  // namespace Debuggee

// The program that has called this one, and the number of its node; null for none.
VirtualInstrument* GetCallerForStepOut(const DSHeader* program, int32_t* node = nullptr);
// Options for a call in the program's code. Nothing happens when no call has the number.
void SetPTabCallFlags(DSHeader* program, uint32_t number, uint32_t flags);
