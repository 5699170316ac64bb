// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "execsys/CleanupProcs.h"
#include "execsys/DSHeader.h"
#include "execsys/ExecContext.h"

uint64_t DataSpaceContext(const void*) { return 0; }
uint64_t CurrentAppContext() { return 0; }
int32_t InflateDataSpaceEntries(void*, const DSTM&, uint32_t) { return 53; }  // not supported
int32_t RTSetCleanupProc(CleanupProc, uintptr_t, int32_t) { return 0; }  // nothing is registered
