// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "tdcore/GCollection.h"

GSet* NewGSet(uint32_t, const TDImpPtr&, uint64_t, const void*) { return nullptr; }
GMap* NewGMap(uint32_t, const TDImpPtr&, const TDImpPtr&, uint64_t, const void*, const void*) { return nullptr; }
MgErr CopyDataByFlattening(const TDImpPtr&, const void*, const TDImpPtr&, void*) { return kErrNotSupported; }
