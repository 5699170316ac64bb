// Infinities, NaNs and mathematical constants that the whole engine shares; valid from the start of the process.
#pragma once
#include <bit>
#include <limits>

#include "mgcore/MgTypes.h"

constexpr float FPConstFloatPosInf() { return std::numeric_limits<float>::infinity(); }
constexpr float FPConstFloatNegInf() { return -std::numeric_limits<float>::infinity(); }
constexpr double FPConstDoublePosInf() { return std::numeric_limits<double>::infinity(); }
constexpr double FPConstDoubleNegInf() { return -std::numeric_limits<double>::infinity(); }
constexpr double FPConstDoubleNaN() { return std::bit_cast<double>(~uint64_t{0}); }  // all bits set

constexpr double FPConstPi() { return 3.141592653589793; }
constexpr double FPConstHalfPi() { return 1.5707963267948966; }
constexpr double FPConstThreeHalvesPi() { return 4.71238898038469; }
constexpr double FPConstTwoPi() { return 6.283185307179586; }
constexpr double FPConstRadToDeg() { return 57.2957795; }  // nine digits, since stored scales were computed with these

constexpr long double FPConstExtOne() { return 1; }
constexpr long double FPConstExtZero() { return 0; }
constexpr long double FPConstExtPosInf() { return std::numeric_limits<long double>::infinity(); }
constexpr long double FPConstExtNegInf() { return -std::numeric_limits<long double>::infinity(); }
long double FPConstExtNaN();  // positive, all bits of the significand set

class IServiceObject;
IServiceObject* GetFloatingPointConstantsService();
