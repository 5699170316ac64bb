// Numbers as text and back, whatever the process's locale. What cannot be converted throws UnableToConvert.
#pragma once
#include "wuq_shared/String.h"

namespace zd::pemso {

// Bases are 2 to 36, digits in capitals. Negative values have a sign in base 10; elsewhere their 32 bits are written.
WideString IntegerToString(uint64_t value, int32_t base);
WideString IntegerToString(uint32_t value, int32_t base);
WideString IntegerToString(uint8_t value, int32_t base);
WideString IntegerToString(int32_t value, int32_t base);

// Narrow or wide text: a sign, in base 16 perhaps "0x", digits. A minus sign negates in base 10, modulo the type's
// range for the unsigned ones; elsewhere it is ignored. Blanks before the number and anything behind it are passed
// over, and text without a number is 0; the strict forms refuse all three.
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

// The locale decides the decimal point and the grouping: "C", another name, "" for the user's or null for the
// process's.
void FloatToString(NarrowString* text, const char* locale, FloatNotation notation, int32_t precision, double value);
double StringToFloat(const NarrowString& text, const char* locale);  // blanks before it, anything behind it

}  // namespace zd::pemso
