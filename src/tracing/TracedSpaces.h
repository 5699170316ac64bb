// Goes through the programs that traces describe.
#pragma once
#include "execsys/DataSpace.h"
#include "vi/VI.h"
#include "vi/VISet.h"

// Visits all data spaces of a context, including those of clones. UI thread.
template <class Visit>
void ForEachDataSpace(uint64_t context, const Visit& visit) {
    for (TestSetIterator all(context); VirtualInstrument* const vi = all.Next();) {
        if (vi->IsClone()) continue;  // clones are reached through their masters
        for (const DataSpace* space = vi->Execution().DataBlock(); space; space = space->NextParallel())
            visit(space->Header());
    }
}
