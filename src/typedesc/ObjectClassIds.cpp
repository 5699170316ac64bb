#include "typedesc/ObjectClassIds.h"

// The classes of this engine have no identifiers, so texts of values leave them out.
const char* ObjectClassIdText(uint16_t) {
    return nullptr;
}
