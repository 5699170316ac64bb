// Text to numbers: blanks and a sign, "inf" or "nan", digits with the decimal separator, an exponent.
#pragma once
#include <string_view>

#include "qxrt/Numerics.h"

size_t NumberLength(std::string_view text, char decimalPoint);  // of the number with which the text begins; 0 for none
// Exactly rounded. False for one that is too long or too large; ReadReal can do these. Of a length as above.
bool ReadDouble(std::string_view number, char decimalPoint, double* value);
// Move the text behind what they read. 0 when there is no number.
long double ReadReal(std::string_view* text, char decimalPoint);
// The same with a unit prefix behind the number, as in "1.5k". Anywhere: even when letters follow it.
enum SIMode : int32_t { kNoPrefix = 0, kPrefix = 1, kPrefixAnywhere = 2 };
long double ReadRealWithPrefix(std::string_view* text, char decimalPoint, SIMode mode);
int32_t PrefixExponent(std::string_view* text, char decimalPoint, bool anywhere);  // INT32_MAX when there is no prefix

// A complex number: a, bi, a+bi, or "a ARG b" by magnitude and angle. Its length with blanks in between; 0 for none.
size_t ReadComplex(std::string_view text, char decimalPoint, long double out[2], bool* complete);

// Whether the whole text, blanks apart, is a number of the type; only then it fits. A real that is none becomes NaN.
bool TextToNum(std::string_view text, int32_t type, void* out, int32_t code, char decimalPoint);

// Stores an extended value as a number of the type; false when it lies outside of the type's range.
bool StoreReal(long double value, int32_t type, void* out);
