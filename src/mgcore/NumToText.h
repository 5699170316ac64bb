// Numbers of any type as text.
#pragma once
#include "qxrt/Numerics.h"

// How NumToTextEx writes a number. n digits follow the separator, except that ExponentForm counts all digits.
enum NumFormatCode : int32_t {
    kDecimalCode = 64,
    kUnsignedCode = 65,
    kHexCode = 66,
    kOctalCode = 67,
    kBinaryCode = 68,
    kSICode = 100,           // + n, to 130: "1.2m"; engineering notation where there is no prefix
    kEngineeringCode = 131,  // + n, to 162: "12.34E+3"
    kRectangularCode = 200,  // + n, to 299; for complex numbers only, like the next two
    // 512 to 16895: rectangular with (code & 15) digits
    // below -64: polar, both parts with (code + 100)
};
constexpr int32_t ExponentForm(int32_t digits) { return digits; }  // 1 to 63
constexpr int32_t FixedForm(int32_t n) { return -n; }              // 0 to 63

constexpr int32_t kNumTextSize = 256;  // enough for every number, except for complex ones with many digits

// Returns the length; no terminator. The exponent variable (mostly null) serves numbers that share one exponent: it is
// added to the number's, and the result is stored in it rather than written. 100 in it forbids prefixes.
int32_t NumToTextEx(const void* value, int32_t type, int32_t code, char* buffer, int32_t size, char separator,
                    int32_t* exponentVariable);

// An integer in base 2, 8, 10 or 16, terminated; returns the length. Only base 10 shows a sign. What doesn't fit keeps
// its low digits, and is reported or, when ok is given, told there.
int32_t NumToStr(int32_t value, char* buffer, int32_t size, int32_t base, bool* ok = nullptr);
int32_t NumToStr(uint32_t value, char* buffer, int32_t size, int32_t base, bool* ok = nullptr);
int32_t NumToStr(int64_t value, char* buffer, int32_t size, int32_t base, bool* ok = nullptr);
int32_t NumToStr(uint64_t value, char* buffer, int32_t size, int32_t base, bool* ok = nullptr);
// value is a 64-bit number for 64-bit types, else a 32-bit one.
int32_t NumToStrByType(const void* value, char* buffer, int32_t size, int32_t base, bool isSigned, int32_t type);
