// Text of every kind; the functions stand in the public header.
#pragma once
#include "qxrt/Strings.h"

constexpr MgErr kErrNulInText = 124;         // the text cannot be a C string
constexpr MgErr kErrInvalidUTF8Lead = 1675;  // the byte begins no character
