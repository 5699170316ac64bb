// Runs of whole programs, from start to end, and the calls between them. The steps of a run besides its compiled code
// are done here, one by one: the code comes back with its element's stage and is told how to go on.
#pragma once
#include <memory>

#include "execsys/CodeProcs.h"

class CodeBlock;

struct FreeCProcs {
    void operator()(CProcs* code) const;
};
using CProcsPtr = std::unique_ptr<CProcs, FreeCProcs>;
CProcsPtr NewCProcs(const CodeBlock& code);  // with the operations of the compiled code
CProcsPtr NewCProcs(int32_t runProcs);       // with the operations of VINormalInitCProcsHelper

// Steps for which compiled code asks. They are for the element of the program's entry unless a line says otherwise.
enum RunStage : uint32_t {
    kStartOfRun = 0,  // the element that runs a program without a caller
    kStartOfProxyCall = 2,
    kCodeRuns = 3,
    kCodeReturns = 4,
    kEndOfRun = 6,
    kEndOfProxyCall = 7,
    kCallOptions = 10,
    kCallValues = 11,
    kCallShowsPanel = 12,
    kCallSuspends = 13,
    kPanelFollowsCall = 14,
    kRunDiagram = 15,
    kGiveBackMemory = 17,
    kReturn = 18,
    kAbandon = 19,
    kProbePoint = 20,  // for any element, as the steps up to kNodeCheck
    kAfterNodeCheck = 21,
    kReportAndGoOn = 22,
    kShowValues = 23,
    kAfterProbes = 24,
    kNodeCheck = 25,
    kStartOfProbe = 26,  // for the element that runs a program as a probe of another program
    kEndOfProbe = 27,
};
enum RunAnswer : int64_t {
    kStops = 0,  // for good, or until the element is made ready again
    kGoesOn = 1,
    kIsAbandoned = 2,
    kRunsDiagram = 3,
    kReturns = 4
};
// The record that compiled code gives at a probe point, or with an error; the element's saved state is its address.
struct ProbeRecord {
    uint32_t reserved;
    int32_t state, abortedState;  // the place where the code goes on; with an error abortedState is the error's code
    int32_t source;               // the source of the error; or the first of the values that can be probed here
    uint32_t flags;               // NodeDebugDesc::flags; for probes the number of values
    int32_t node;
    uint32_t next;  // the state behind the node; or the offset of the call's record in the data space
};

// Does the step in the element's stage. Compiled code also calls it at state 2 of its first procedure. The answer is
// then the state at which the element goes on: 1 runs the program.
int64_t NormalVIRunProc(DSHeader* program, QE* element);

// Reports an error that ends a call to the program at the top of the callers, whose run ends. source: the number of the
// call in its diagram, or minus the index of a control.
void ReportRunError(DSHeader* program, int32_t source, MgErr err, VirtualInstrument* vi);
// For a program without a caller.
void ReportTopLevelError(DSHeader* program, int32_t source, MgErr err, VirtualInstrument* vi);
// Ends the run as ReportRunError does, when the error has been reported already.
void EndRunOfCallers(DSHeader* program, int32_t source, MgErr err);
struct RunError {
    DSHeader* program;
    int32_t source;
    MgErr err;
    VirtualInstrument* vi;
};
// Reports the error for an element that stops until the abort that follows. isOutside: the element is the caller of the
// subroutine that runs here, and stops when that has come back. Nothing of the program may be touched after this.
void WaitForAbort(QE* element, bool isOutside, const RunError& error);

// Makes the memory of a VI ready to run. Call it once, when everything that the code needs is linked.
// DisposeVIDataSpace undoes it.
MgErr InitDataSpace(DataSpace* dataSpace);
void DisposeVIDataSpace(DSHeader* program);
