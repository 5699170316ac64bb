// Answers for what this component does not have yet. Whoever builds the real thing removes its lines here.
#include "tdutils/WireColors.h"

uint32_t GetTypeCodeWireColor(uint16_t) {
    return 0;
}
