// Parts of the formatter that the string format and scan nodes use, too.
#pragma once
#include "mgcore/Strings.h"

// Reads an escape, on whose backslash the cursor stands, and answers its byte. The cursor moves behind the escape.
char ParseFormatEscape(const char** cursor, const char* end);

// Call it behind a '%'. Reads a decimal separator: ";" or a punctuation character and ";". Without one the cursor
// stays.
bool ParseDecimalSeparatorSpec(const char** cursor, const char* end, char* separator);
