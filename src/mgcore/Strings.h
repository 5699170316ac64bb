// Text of every kind; the functions stand in the public header.
#pragma once
#include <cstddef>

#include "qxrt/Strings.h"

constexpr bool IsDigit(char c) {  // in any locale
    return c >= '0' && c <= '9';
}

// Length of the character at text in the locale's encoding; 1 for what is none.
size_t MBCharLength(const char* text, size_t available);
size_t MBCutLength(const char* text, size_t length,
                   size_t most);  // of the whole characters that fit into so many bytes
