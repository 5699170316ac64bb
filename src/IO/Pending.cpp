// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "IO/TagTransfer.h"

// Programs run on this machine alone.
std::string RemoteTargetName(uint64_t) {
    return {};
}
MgErr RequestRemoteTagNames(uint64_t, const TagListFilter&) {
    return 64;
}
