// Extended-precision mathematics.
#pragma once
#include "mgcore/FloatingPointSupport.h"

void X87InitPowersOfTen();  // once at start-up, before any conversion between decimal text and extended numbers

ExtendedPair X87ToPolar(const ExtendedPair& z);  // (modulus, angle)
