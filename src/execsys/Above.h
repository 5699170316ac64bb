// What execution asks of the floors above, which know typed data, probes, and the classes that programs define.
#pragma once
#include <vector>

#include "mgcore/MgTypes.h"

struct DSHeader;
struct QE;
class DataSpace;
class TDImpPtr;
class VirtualInstrument;

// The values that pass a point of a program: so many from the first one on, of a node.
struct ProbedValues {
    int32_t first, count, node;
    bool isKept;  // for who asks later
};
// True: the element waits for probes that run; it goes on with its next stage. With the call state kProbeWantsPause
// when one of them wants the program to stop.
bool ProbeAtSlots(DSHeader* program, QE* element, const ProbedValues& values);
bool IsAttachedCustomProbe(const VirtualInstrument* vi);  // a VI that runs for the values of another one
void CustomProbeHasRun(DSHeader* probe);                  // what has waited for it goes on
std::vector<DSHeader*> ListProbesAtWork(DSHeader* program);
void KeepValuesIfWanted(VirtualInstrument& vi);  // that pass its points, for probes that come later
void UnhookAllProbes(DSHeader* program);         // its memory goes
void UnHookProbe(VirtualInstrument& probe);      // it shows no values of others any more

MgErr InitGencodeCallbacks();  // enters the routines that compiled code calls: GencodeCallbacksRegistry.h

// In bytes, with all that it owns; that is in so many blocks.
size_t MemoryOfValue(const TDImpPtr& type, const void* value, uint32_t* blocks = nullptr);

// The method that runs for a value of a class, in place of the one that is called; value is the variable. 1393: it has
// none, or its class is not in memory; 42: the class has no such method; 1394 and 1530: none that can run.
MgErr FindDispatchTargetDataSpace(const VirtualInstrument& method, const void* value, DataSpace** target);
std::vector<VirtualInstrument*> ListDispatchTargets(const VirtualInstrument& method);  // all that may run; with itself

void TellOfSuspendOnCall(const VirtualInstrument& vi);  // those who have the VI on another machine
