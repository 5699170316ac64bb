// What every source of the engine may count on: fixed-width integers, MgErr and its shared codes, handles, strings.
#pragma once
#include "qxrt/MgTypes.h"

using Handle = UHandle;

// Four characters as one number whose bytes lie in memory in reading order.
constexpr uint32_t FourCC(const char (&text)[5]) {
    return uint32_t{uint8_t(text[0])} | uint32_t{uint8_t(text[1])} << 8 | uint32_t{uint8_t(text[2])} << 16 |
           uint32_t{uint8_t(text[3])} << 24;
}
