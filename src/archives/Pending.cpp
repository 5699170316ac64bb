// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "archives/SpecialDirs.h"

// Nobody keeps compiled instances.
MgErr GetInstanceCacheDir(Path) {
    return kErrNotFound;
}
