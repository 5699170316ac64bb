// Numbers in the texts that typed values are saved as, with "." whatever the locale. QXManager/NumberText.h reads what
// people write: that is more, and takes the nearest number of the type for one that is too large.
#pragma once
#include <string_view>

#include "mgcore/MgTypes.h"

// True when the whole text, blanks around it apart, is a number of the plain type code (1 to 14) and fits it; only then
// it is stored. Reals are rounded to the nearest, to 0 when they are too small.
bool ReadNumberText(std::string_view text, uint16_t typeCode, void* value);
bool ReadHexText(std::string_view digits, uint64_t* value);  // digits alone
