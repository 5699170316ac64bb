// Text of every kind; the functions stand in the public header.
#pragma once
#include <cstddef>

#include "qxrt/Strings.h"

// Length of the character at text in the locale's encoding; 1 for what is none.
size_t MBCharLength(const char* text, size_t available);
