// Answers for controls that are not built yet.
#include "controls/Containers.h"

uint32_t SubPanelFlags(const BasicObject*) {
    return 0;
}
