// Numbers in the texts of saved values, with a "." in every locale. For numbers that people write see
// QXManager/NumberText.h: it allows more forms, and replaces a number that is too large by the nearest one of the type.
#pragma once
#include <string_view>

#include "mgcore/MgTypes.h"

// True when the text is a number, with blanks around it at most, and fits the type. Only then it is stored. typeCode: a
// plain one, from 1 to 14. Reals are rounded to the nearest value, and to 0 when they are too small.
bool ReadNumberText(std::string_view text, uint16_t typeCode, void* value);
bool ReadHexText(std::string_view digits, uint64_t* value);  // without a prefix
