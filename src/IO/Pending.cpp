// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "IO/TagTransfer.h"

MgErr RequestRemoteTagNames(uint64_t, const TagListFilter&) {
    return 64;
}
