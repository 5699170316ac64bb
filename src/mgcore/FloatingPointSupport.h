// Floating-point numbers beyond what the compiler offers. An extended value has 10 bytes in memory: the 64-bit
// significand with its integer bit, then the word of sign and exponent.
#pragma once
#include "mgcore/MgTypes.h"

constexpr int32_t kExtendedSize = 10;

// The 16 stored bytes of an extended value and back; neither side needs to be aligned.
void FlattenExtended(const void* value, void* stored);
void UnflattenExtended(const void* stored, void* value);

// Any number in extended precision; im is 0 for real ones.
struct ExtendedPair {
    long double re;
    long double im;
};
ExtendedPair X87LoadNumeric(int32_t typeCode, const void* value);  // (0, 0) for what is no number
// Rounds to the nearest, ties to even; integers are pinned to their range, and NaN gives their maximum. 0 when nothing
// was stored (the code is no number), and for an unsigned 8- or 16-bit integer that was pinned; else 1.
int32_t X87StoreNumeric(int32_t typeCode, const ExtendedPair& number, void* value);
