// The marks that a debugger sets in running programs: a record for each node of a diagram, which compiled code reads
// without a lock. The table of records is made when a debugger or a probe first sets a mark.
#pragma once
#include <span>

#include "execsys/DSHeader.h"

struct ProbeRecord;

// The reasons for a program to stop in front of a node.
enum NodeFlags : uint8_t {
    kNodeStops = 0x1,       // a breakpoint, or each node while the program is stepped
    kNodeIsShown = 0x2,     // set while the execution is shown
    kNodeStopsOnce = 0x4,   // stops once only, as with kNodeProbe8 and kNodeProbe16
    kNodeProbe8 = 0x8,      // a probe wants the node's values
    kNodeProbe16 = 0x10,    // a probe wants the node's values
    kNodeIsPaused = 0x20,   // paused by a probe that has seen a certain value
    kNodeIsEntered = 0x40,  // a caller steps into the program
    kNodeHasProbe = 0x80,   // has a probe that shows none of the program's values
};
// The kinds of probes at a node.
enum NodeProbes : uint8_t { kProbeOfValue = 0x1, kKeepsValues = 0x2, kProbeOfNode = 0x4 };

// Bytes of a node's record.
enum class NodeByte : uint8_t { kState = 0, kIsReached = 1, kProbes = 4, kFlags = 5, kReports = 6 };

// The state of an element at a node, in its QE::nodeCheck; the number of probes that it waits for; and a call state.
enum NodeCheck : uint8_t { kNoNodeCheck, kChecksNode, kIsParked };
inline std::atomic_ref<uint8_t> NodeCheckOf(QE* element) {
    return std::atomic_ref(element->nodeCheck);
}
inline std::atomic_ref<uint32_t> ProbesLeftFor(QE* element) {
    return std::atomic_ref(element->reserved3);
}
constexpr uint8_t kProbeWantsPause = 7;

// Nodes are numbered from 1 on. Questions answer 0 for other nodes, and without a table; setting a value other than 0
// makes the table.
namespace Debuggee {
constexpr uint8_t kHasTable = 0x1, kRunsDebugCode = 0x2;  // bits of DSHeader::hasHiliteTable
inline bool HasNodeTable(const DSHeader* program) {
    return __atomic_load_n(&program->hasHiliteTable, __ATOMIC_RELAXED) & kHasTable;
}
uint8_t GetNodeByte(const DSHeader* program, int32_t node, NodeByte which);
void SetNodeByte(DSHeader* program, int32_t node, NodeByte which, uint8_t value);
void ChangeNodeByte(DSHeader* program, int32_t node, NodeByte which, uint8_t mask, bool set);  // node -1: all nodes
inline void ChangeHiliteEntry(DSHeader* program, int32_t node, uint8_t mask, bool set) {
    ChangeNodeByte(program, node, NodeByte::kFlags, mask, set);
}
int32_t CountProbe16Nodes(const DSHeader* program);
void CopyProbeMarks(DSHeader* program, const DSHeader* source);
// A flag for each node; does nothing when their number differs.
void SetHiliteTable(DSHeader* program, std::span<const uint8_t> flags);

// Called when the program has come to a node. True: its element waits there until Start, or an abort.
bool CheckNode(DSHeader* program, QE* element, const ProbeRecord& at);
MgErr Start(DSHeader* program, uint32_t qeIndex);  // kErrBadArg for an element that doesn't wait at a node
bool LetGoOn(QE* element);                         // false for an element that doesn't wait at a node

// Opens the panel of the program that the node calls when it is stepped into; force: also when it isn't.
void SetOpenFPWhenSteppedIn(DSHeader* program, int32_t node, bool force);
void ReachNode(DSHeader* program, const ProbeRecord& at);
void StepInto(DSHeader* program, const ProbeRecord& at);  // does nothing unless the debugger has asked for it
void LeaveNode(DSHeader* program, const ProbeRecord& at);
void EnterSubVI(DSHeader* program);  // the program has been called, or goes back to its caller: tells the debugger
void LeaveSubVI(DSHeader* program);

// Called when the program becomes ready to run, and at its end.
void InitNodes(DSHeader* program, const uint32_t* codeInfo);
void DisposeNodes(DSHeader* program);
// Frees the marks of a program that doesn't run, when neither debugger nor probes need them.
void DisposeUnusedNodes(DSHeader* program);

// The sizes of the values through which code finds the records of its nodes, and probes find their wires. 0: none.
struct TableSizes {
    uint32_t nodes, probes;
};
TableSizes GetTableSizes(const DSHeader* program);
}  // namespace Debuggee

// The VI that has called this program, and the number of the calling node; null for none.
VirtualInstrument* GetCallerForStepOut(const DSHeader* program, int32_t* node = nullptr);
// Sets the options of a call in the program's code. Does nothing when no call has the number.
void SetPTabCallFlags(DSHeader* program, uint32_t number, uint32_t flags);
