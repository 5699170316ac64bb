// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "windows/Browser.h"

MgErr WWWOpenURLInBrowser(const char*) {
    return kErrNotSupported;
}
