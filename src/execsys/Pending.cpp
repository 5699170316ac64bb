// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "execsys/Clumps.h"

int32_t StartCloneRun(DSHeader*, QE*) {
    return -1;
}
