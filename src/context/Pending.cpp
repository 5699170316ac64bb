// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "context/ExecutionTarget.h"

const ExecutionTarget* QXContextGetTarget(uint64_t) {
    return nullptr;
}
