// Reads numbers from text: blanks and a sign, "inf" or "nan", digits with the decimal separator, an exponent.
#pragma once
#include <string_view>

#include "qxrt/Numerics.h"

size_t NumberLength(std::string_view text, char decimalPoint);  // length of the number at its start; 0: none
// Reads a number of a length that NumberLength has told, rounded exactly. False for one that is too long or too large
// for this, though not for ReadReal.
bool ReadDouble(std::string_view number, char decimalPoint, double* value);
// These functions move the text behind what they read. They answer 0 when there is no number.
long double ReadReal(std::string_view* text, char decimalPoint);
// ReadRealWithPrefix also reads a unit prefix behind the number, as in "1.5k"; kPrefixAnywhere: even when letters
// follow it.
enum SIMode : int32_t { kNoPrefix = 0, kPrefix = 1, kPrefixAnywhere = 2 };
long double ReadRealWithPrefix(std::string_view* text, char decimalPoint, SIMode mode);
int32_t PrefixExponent(std::string_view* text, char decimalPoint, bool anywhere);  // INT32_MAX: there is no prefix

// Reads a complex number: a, bi, a+bi, or "a ARG b" by magnitude and angle. Answers its length with blanks in between;
// 0: there is none.
size_t ReadComplex(std::string_view text, char decimalPoint, long double out[2], bool* complete);

// Reads a number of this type. True when the whole text, blanks apart, is such a number. If it isn't, a real becomes
// NaN.
bool TextToNum(std::string_view text, int32_t type, void* out, int32_t code, char decimalPoint);

// Stores an extended value as a number of the type; false when it lies outside of the type's range.
bool StoreReal(long double value, int32_t type, void* out);
