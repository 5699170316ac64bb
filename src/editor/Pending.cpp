// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "qxrt/ErrorTexts.h"

int32_t GGetOneErrorCode(int32_t, LStrHandle*) {
    return 0;
}  // there are no error files
