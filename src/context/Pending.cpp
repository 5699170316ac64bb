// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "context/ContextIds.h"
#include "context/ExecutionTarget.h"

const ExecutionTarget* QXContextGetTarget(uint64_t) {
    return nullptr;
}

uint64_t QXContextFromId(uint32_t) {
    return 0;
}
uint32_t QXContextGetId(uint64_t) {
    return 0;
}
