// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "linker/LinkOwner.h"
#include "typedesc/Above.h"

uint64_t LinkOwnerContext(const void*) {
    return 0;
}

MgErr LoadPackedLibraryTypes(ResChain&, uint64_t, uint32_t, TMTypeList*) {
    return 15;
}
