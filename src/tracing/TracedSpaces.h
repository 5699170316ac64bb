// The programs that traces tell of.
#pragma once
#include "execsys/DataSpace.h"
#include "vi/VI.h"
#include "vi/VISet.h"

// Those of a context, with their clones. UI thread.
template <class Visit>
void ForEachDataSpace(uint64_t context, const Visit& visit) {
    for (TestSetIterator all(context); VirtualInstrument* const vi = all.Next();) {
        if (vi->IsClone()) continue;  // they stand beside their masters
        for (const DataSpace* space = vi->Execution().DataBlock(); space; space = space->NextParallel())
            visit(space->Header());
    }
}
