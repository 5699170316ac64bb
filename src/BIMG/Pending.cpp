// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "BIMG/PseudoPaths.h"

MgErr FGetSpecialDir(int32_t, Path) {
    return kErrNotFound;
}  // start-up records no folders
