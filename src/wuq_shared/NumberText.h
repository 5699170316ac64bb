// Converts numbers to text and back, whatever the process's locale. Text that can't be converted throws
// UnableToConvert.
#pragma once
#include "wuq_shared/String.h"

namespace zd::pemso {

// Bases are 2 to 36, digits are capitals. Negative values have a sign in base 10; in other bases their 32 bits are
// written.
WideString IntegerToString(uint64_t value, int32_t base);
WideString IntegerToString(uint32_t value, int32_t base);
WideString IntegerToString(uint8_t value, int32_t base);
WideString IntegerToString(int32_t value, int32_t base);

// These read narrow or wide text: a sign, in base 16 perhaps "0x", and digits. In base 10 a minus sign negates the
// number, in unsigned types modulo their range; in other bases it is ignored. Blanks before the number and anything
// behind it are ignored, and text without a number is 0. The strict functions refuse all three.
template <class CharT>
uint64_t StringToUInt64(const StringBuffer<CharT>& text, int32_t base);
template <class CharT>
uint32_t StringToUInt32(const StringBuffer<CharT>& text, int32_t base);
template <class CharT>
int32_t StringToInt32(const StringBuffer<CharT>& text, int32_t base);
template <class CharT>
uint32_t StringToUInt32Strict(const StringBuffer<CharT>& text, int32_t base);
template <class CharT>
uint16_t StringToUInt16Strict(const StringBuffer<CharT>& text, int32_t base);
template <class CharT>
uint8_t StringToUInt8Strict(const StringBuffer<CharT>& text, int32_t base);

enum FloatNotation : int32_t { kGeneral = 0, kScientific = 1, kFixed = 2 };

// locale: decides the decimal point and the grouping. "C" or another name; "" means the user's locale, and null the
// process's.
void FloatToString(NarrowString* text, const char* locale, FloatNotation notation, int32_t precision, double value);
// Blanks before the number, and anything behind it, are ignored.
double StringToFloat(const NarrowString& text, const char* locale);

}  // namespace zd::pemso
