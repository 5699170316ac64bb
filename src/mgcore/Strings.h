// Text of every kind; the functions stand in the public header.
#pragma once
#include <cstddef>

#include "qxrt/Strings.h"

constexpr MgErr kErrNulInText = 124;         // the text cannot be a C string
constexpr MgErr kErrInvalidUTF8Lead = 1675;  // the byte begins no character

// Length of the character at text in the locale's encoding; 1 for what is none.
size_t MBCharLength(const char* text, size_t available);
size_t MBCutLength(const char* text, size_t length,
                   size_t most);  // of the whole characters that fit into so many bytes
