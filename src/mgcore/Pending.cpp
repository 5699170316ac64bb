// Answers for what this component does not have yet. Whoever builds the real thing removes its line here.
#include "mgcore/Path.h"

size_t FlattenPathToBuffer(Path, OutputBuf*, const Endianizer*, MgErr* error) {
    *error = kErrNotSupported;
    return 0;
}

MgErr UnflattenPathFromBuffer(InputBuf*, Path*, const Endianizer*) {
    return kErrNotSupported;
}
