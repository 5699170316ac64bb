// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "execsys/Clumps.h"
#include "execsys/ExecContext.h"

uint64_t DataSpaceContext(const void*) {
    return 0;
}
int32_t StartCloneRun(DSHeader*, QE*) {
    return -1;
}
uint64_t CurrentAppContext() {
    return 0;
}
uint64_t ContextOfVI(const VirtualInstrument*) {
    return 0;
}
