// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "panel/VIStringsImport.h"
#include "qxrt/Images.h"
#include "saveload/Above.h"

MgErr ImportStringsIntoVI(VirtualInstrument*, Path, uint32_t, Path) {
    return kErrNotSupported;
}
