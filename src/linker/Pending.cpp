// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "linker/LinkOwner.h"

uint64_t LinkOwnerContext(const void*) {
    return 0;
}
