// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "appcore/DefaultPaths.h"
#include "qxrt/Files.h"

MgErr GetAppFolder(AppFolder folder, Path path) {
    return folder == kTempFolder ? FTempDirPath(&path) : MgErr{kErrNotFound};  // no others are set up
}
