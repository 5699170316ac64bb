// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "qxrt/Files.h"

MgErr FGetSpecialDir(int32_t, Path path) { return path ? kErrNotFound : kErrBadArg; }
