// Decimal text of floating-point numbers and back, exactly rounded both ways: a single comes back from 9 significant
// digits and a double from 17.
#pragma once
#include "mgcore/MgTypes.h"

constexpr int32_t kMaxDecimalDigits = 18;

// Up to 18 digits times a power of ten; the digits and the sign are the floating-point unit's packed decimal format.
struct [[gnu::packed]] PackedDecimal {
    uint8_t digits[9];    // two digits in each byte; digit 0, the lowest one, is in the low half of the first byte
    uint8_t sign;         // 0x80 or 0
    int16_t exponent;     // the power of ten of digit 0, or one of the two constants below
    int16_t digitField;   // for a converted number: the index of the leading digit; for text: the number of digits
};
constexpr int16_t kInfinityExponent = 0x7FFF;
constexpr int16_t kNaNExponent = 0x7FFE;

// n above 0 asks for n significant digits (at most 18), else for -n digits after the decimal point.
void X87ToPackedDecimal(long double value, int32_t n, PackedDecimal* out);
long double PackedDecimalToX87(const PackedDecimal& number);

// code above 0: exponent notation with so many significant digits; else fixed notation with -code digits after the
// separator, or exponent notation when that doesn't fit. The number has been rounded to these digits already. Returns
// the length; writes no terminator.
int32_t PackedDecimalToText(const PackedDecimal& number, int32_t code, char* buffer, int32_t size, char separator);
// Both functions above in one step.
int32_t RealToText(long double value, int32_t n, int32_t code, char* buffer, int32_t size, char separator);
int32_t RealToText(double value, int32_t n, int32_t code, char* buffer, int32_t size, char separator);

// 1 when the whole text is a number; else *out has the part that was read. A full stop always counts as a separator.
int32_t TextToPackedDecimal(const char* text, int32_t length, PackedDecimal* out, char separator);
// Reads the same text with all of its digits, not only the first 18.
int32_t TextToReal(const char* text, int32_t length, long double* out, char separator);

// Writes value with exactly count digits.
void WriteDigits(char* out, uint64_t value, int32_t count);
int32_t CountDigits(uint64_t value);  // 1 for 0
