// Runs of whole programs, from their start to their end, and the calls between them. What a run needs besides its
// compiled code is done here, step by step: the code comes back with its element's stage and is told how to go on.
#pragma once
#include <memory>

#include "execsys/CodeProcs.h"

class CodeBlock;

struct FreeCProcs {
    void operator()(CProcs* code) const;
};
using CProcsPtr = std::unique_ptr<CProcs, FreeCProcs>;
CProcsPtr NewCProcs(const CodeBlock& code);  // as its compiled code wants them
CProcsPtr NewCProcs(int32_t runProcs);       // as VINormalInitCProcsHelper makes it

// Steps for which compiled code asks, on the element of its entry unless a line says otherwise.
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
    kProbePoint = 20,  // any element, as the next
    kAfterNodeCheck = 21,
    kReportAndGoOn = 22,
    kShowValues = 23,
    kAfterProbes = 24,
    kNodeCheck = 25,
    kStartOfProbe = 26,  // the element that runs a program as a probe of another one
    kEndOfProbe = 27,
};
enum RunAnswer : int64_t {
    kStops = 0,  // for good, or until somebody makes the element ready again
    kGoesOn = 1,
    kIsAbandoned = 2,
    kRunsDiagram = 3,
    kReturns = 4
};
// What code says at a probe point, or with an error; the element's saved state is its address.
struct ProbeRecord {
    uint32_t reserved;
    int32_t state, abortedState;  // where the code goes on; with an error the second one is its code
    int32_t source;               // of the error; or the first of the values that can be probed here
    uint32_t flags;               // NodeDebugDesc::flags; for probes the count of the values
    int32_t node;
    uint32_t next;  // behind the node; or where the record of its call lies in the data space
};

// Compiled code calls it at state 2 of its first procedure as well. The answer is then the state at which the element
// goes on: 1 runs the program.
int64_t NormalVIRunProc(DSHeader* program, QE* element);

// An error that ends a call goes to the top of the callers, and their run ends. Source: the number of the call in its
// diagram, or minus the index of a control.
void ReportRunError(DSHeader* program, int32_t source, MgErr err, VirtualInstrument* vi);
void ReportTopLevelError(DSHeader* program, int32_t source, MgErr err, VirtualInstrument* vi);  // which is at the top
void EndRunOfCallers(DSHeader* program, int32_t source, MgErr err);  // the same, for one that has been told already
struct RunError {
    DSHeader* program;
    int32_t source;
    MgErr err;
    VirtualInstrument* vi;
};
// Reports it for an element that stops until the abort that follows; one outside of a subroutine, when that has come
// back. Nothing of the program may be touched behind this.
void WaitForAbort(QE* element, bool isOutside, const RunError& error);

// Makes the memory of a VI ready to run it; once, when all that its code needs is linked. Its end undoes that.
MgErr InitDataSpace(DataSpace* dataSpace);
void DisposeVIDataSpace(DSHeader* program);
