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
ExtendedPair X87LoadNumeric(int32_t typeCode, const void* value);  // (0, 0) for other types than numbers
// Rounds to the nearest, ties to even. Integers are pinned to their range, and NaN gives their maximum. Answers 0 when
// nothing was stored because the type is no number, and for unsigned integers of 8 or 16 bits that were pinned; else 1.
int32_t X87StoreNumeric(int32_t typeCode, const ExtendedPair& number, void* value);

enum FloatClass : int32_t { kFloatFinite = 0, kFloatNegInf = 1, kFloatPosInf = 2, kFloatNaN = 3 };
int32_t ClassifyFloatNumber(const void* value, int32_t typeCode);  // kFloatFinite for other types than real numbers

// For compiled code: rounded like X87StoreNumeric.
extern "C" {
int8_t Float64ToInt8(double value);
int16_t Float64ToInt16(double value);
int32_t Float64ToInt32(double value);
int64_t Float64ToInt64(double value);
uint8_t Float64ToUInt8(double value);
uint16_t Float64ToUInt16(double value);
uint32_t Float64ToUInt32(double value);
uint64_t Float64ToUInt64(double value);
int64_t Float80ToInt64(long double value);
uint64_t Float80ToUInt64(long double value);
double UInt64ToFloat64(uint64_t value);
}
