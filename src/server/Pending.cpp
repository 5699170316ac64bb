// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "typedesc/ObjectClassIds.h"

const char* ObjectClassIdText(uint16_t) {
    return nullptr;
}
