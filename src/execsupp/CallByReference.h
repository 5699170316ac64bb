// Calls of VIs through references. The code of such a node has a table as any call has, the pristine one, which it
// fills in once, and a working one for each call; here the working one gets an address for every terminal of the VI
// that the reference turned out to mean.
#pragma once
#include "execsys/Parameters.h"

// What the node keeps about a call.
struct CallRecord {
    uint32_t viRef;
    uint32_t reserved;
    MgErr status;
};

// callee: where the code keeps the callee's data space. terminalMap: from its 4th byte on, for each output the input
// that the node itself passes in the same place; may be null. copied: the outputs that the node copies back; may be
// null. scratch: a value of the node for each terminal. Error kErrRecursiveReference: the VI is already running further
// up among the callers.
MgErr CBRPrepareCall(uint32_t viRef, DataSpace* const* callee, DSHeader* caller, ParamTable* working,
                     ParamTable* pristine, UHandle terminalMap, uint32_t* copied, uint32_t* unsliced, int32_t isCopied,
                     void** scratch, uint8_t* crossesContexts);
// Does the same without the checks, for a callee that is known.
MgErr CBRPrepareFromPristine(DataSpace* const* callee, ParamTable* working, ParamTable* pristine, uint32_t* copied,
                             uint32_t* inPlace);
// Converts the values that hold references or objects for the callee's application context before the call, and for the
// caller's after it.
MgErr CBRMoveDataCrossContext(ParamTable* table, DataSpace* const* callee, DSHeader* caller, int32_t toCaller);
// Answers 1 when the VI uses its terminals in other ways than the code expects. expected: an array of numbers, or null.
int32_t CBRCheckConPaneFlags(DataSpace* const* callee, UHandle expected);
