// Text of every kind; see also the public header.
#pragma once
#include <cstddef>

#include "qxrt/Strings.h"

constexpr bool IsDigit(char c) {  // in any locale
    return c >= '0' && c <= '9';
}

// The length of the first character in the locale's encoding; 1 for an invalid one.
size_t MBCharLength(const char* text, size_t available);
size_t MBCutLength(const char* text, size_t length,
                   size_t most);  // the length of the whole characters within so many bytes
