// Pieces of the formatter that the string format and scan nodes use, too.
#pragma once
#include "mgcore/Strings.h"

// The byte that an escape stands for. The cursor stands on the backslash and is left behind the escape.
char ParseFormatEscape(const char** cursor, const char* end);

// Behind a '%': whether a decimal separator is given there (";" or a punctuation character and ";"). The cursor moves
// only if so.
bool ParseDecimalSeparatorSpec(const char** cursor, const char* end, char* separator);
