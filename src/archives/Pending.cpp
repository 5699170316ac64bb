// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "archives/QXLibp.h"
#include "archives/SpecialDirs.h"
#include "qxrt/Archives.h"

// No packed library can be read.
MgErr FileInQXLibp(Path) {
    return kErrNotFound;
}
bool QXLibpPathInQXLibp(const PathRef&) {
    return false;
}
MgErr QXLibpFGetInfo(const PathRef&, ArchivedFileInfo*) {
    return kErrNotFound;
}

// Nobody keeps compiled instances.
MgErr GetInstanceCacheDir(Path) {
    return kErrNotFound;
}
