// Probes: VIs that show the values which pass the points of a running program. The window of one shows the latest
// value; a custom probe is a program itself, which runs for each of them while the probed one waits, and may ask it to
// stop. What running programs call is declared in execsys/Above.h.
//
// A point is a node of execsys/Debuggee.h. The values of a program have numbers from 1 on, its slots; a probe without a
// slot only marks its node. For the UI thread.
#pragma once
#include "tdcore/TDImpPtr.h"

class DataSpace;
struct QXDataPtr;
class VirtualInstrument;

// The probe shows the values of the slot from now on; when it is a custom probe, it is reserved. kErrBadArg: it cannot
// be a probe, or is one already. UnHookProbe ends that.
MgErr HookProbe(VirtualInstrument& probe, DataSpace& probed, int32_t node, int32_t slot);
bool IsProbeVIListed(const VirtualInstrument& probe);
DataSpace* GetProbedDataSpace(const VirtualInstrument& probe);  // null when it isn't attached
// Directly or by way of others; also true for the probe itself.
bool IsCalledFromCustomProbe(const VirtualInstrument& vi);

// From now on a program keeps the last value of each slot, for probes that come later. Error kErrNoMemory, or
// kErrBadArg for damaged slots.
MgErr EnableAfterProbes(VirtualInstrument& probed);
void DisableAfterProbes(VirtualInstrument& probed);
bool ProbeOne(DataSpace& probed, int32_t slot, VirtualInstrument& probe);  // shows what was kept; false: nothing
// Passes the value that was kept to the visitor; false: there is none.
bool VisitKeptValue(DataSpace& probed, int32_t slot, void (*visit)(const QXDataPtr& value, void* data), void* data);
void ResetProbeDisplay(VirtualInstrument& probe);                          // shows all its values again

// Answers whether a custom probe of the slot has asked for the program to stop since the last call.
bool TakeProbeResult(DataSpace& probed, int32_t slot);

// The type of the values that a custom probe takes, and its terminals. Connector panes of probes have 2 or 12.
TDImpPtr GetVIProbeType(const VirtualInstrument& probe);
constexpr int32_t ProbeValueTerminal(int32_t terminals) {
    return terminals == 2 ? 1 : 11;
}
constexpr int32_t ProbePauseTerminal(int32_t terminals) {
    return terminals == 2 ? 0 : 3;
}
