#include "typedesc/ObjectClassIds.h"

// Classes here have none, so texts of values leave them out.
const char* ObjectClassIdText(uint16_t) {
    return nullptr;
}
