// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "BIMG/PseudoPaths.h"
#include "qxrt/Archives.h"

MgErr FGetSpecialDir(int32_t, Path) {
    return kErrNotFound;
}  // start-up records no folders

MgErr FileInArchive(Path, ConstPStr, uint32_t*) { return kErrNotFound; }  // no archive can be read
MgErr FileInQXLibp(Path) { return kErrNotFound; }                         // nor a packed library
