// The questions of execution to the layers above it, which know typed data, probes, references, and the classes that
// programs define.
#pragma once
#include <vector>

#include "mgcore/MgTypes.h"

struct DSHeader;
struct QE;
class DataSpace;
class TDImpPtr;
class VirtualInstrument;

// Values that pass a point of a program: so many slots from the first on, and the number of the node.
struct ProbedValues {
    int32_t first, count, node;
    bool isKept;  // keeps the values for later questions
};
// Gives the values to their probes. True: the element waits until the probes have run, and goes on with its next stage;
// its call state is kProbeWantsPause when a probe wants the program to stop.
bool ProbeAtSlots(DSHeader* program, QE* element, const ProbedValues& values);
bool IsAttachedCustomProbe(const VirtualInstrument* vi);  // whether the VI runs as a probe for values of another VI
void CustomProbeHasRun(DSHeader* probe);                  // lets the elements go on that have waited for the probe
std::vector<DSHeader*> ListProbesAtWork(DSHeader* program);
void KeepValuesIfWanted(VirtualInstrument& vi);  // keeps the values that pass the VI's points, for later probes
void UnhookAllProbes(DSHeader* program);         // call it before the program's memory goes
void UnHookProbe(VirtualInstrument& probe);      // the probe shows no values of other VIs any more

MgErr InitGencodeCallbacks();  // enters the routines that compiled code calls: GencodeCallbacksRegistry.h

// The size of a value in bytes, with everything that it owns. *blocks: the number of its memory blocks.
size_t MemoryOfValue(const TDImpPtr& type, const void* value, uint32_t* blocks = nullptr);

// Finds the method that runs for a value of a class, in place of the called one; value is the address of the variable.
// kErrMissingClass: the variable is empty, or its class is not in memory; kErrGeneric: the class has no such method;
// kErrNoClassMethod and kErrMethodNotReserved: the method can't run.
MgErr FindDispatchTargetDataSpace(const VirtualInstrument& method, const void* value, DataSpace** target);
// All methods that may run in its place, and itself.
std::vector<VirtualInstrument*> ListDispatchTargets(const VirtualInstrument& method);

// The programs that are called through references just now, whoever calls them. On the UI thread, which alone disposes
// of them.
std::vector<DataSpace*> ListCalledByReference();

void TellOfSuspendOnCall(const VirtualInstrument& vi);  // tells other machines that have opened the VI

// Tells the user which error ends the program's run, unless somebody waits for its end. It occurred in the program
// itself, or in one that it calls. The alert comes later; a program whose panel doesn't show has a line on stderr.
void TellWhyRunEnds(VirtualInstrument& program, const VirtualInstrument& failed, MgErr err);
