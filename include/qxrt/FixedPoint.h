/* Fixed-point numbers for compiled code: what is too long to be done in place.
 *
 *     uint32_t high, low;
 *     RTFXPFloat64ToFXP(&high, &low, NULL, 16, 8, 1, 2, 3, 1.5); // low is 1.5 * 256: there are 8 bits behind the point
 *
 * A number is an integer of 32 or 64 bits and the exponent of its lowest bit; 64 bits go as a high and a low word.
 * Quotients and roots are cut off at the exponent that is asked for. Rounding and overflow are up to the caller, who
 * gets overflow   not 0 when there are bits above the 64 of the result; rounding   0 when the result is exact; else
 * what was cut off, where 0x80000000 stands for half of the lowest bit. Only its order means something: below half,
 * half or above it. A negative quotient is the two's complement of overflow, high, low and rounding as one number. */
#ifndef QXRT_FIXEDPOINT_H
#define QXRT_FIXEDPOINT_H

#include "qxrt/MgTypes.h"

/* Division. After a division by zero the remainder is 0 and overflow is 0x7FFFFFFF, or negative for a negative
 * dividend. The first function takes a divisor of 16 bits. */
QX_EXPORT void RTFXPDiv32by16(uint32_t dividend, int32_t dividendExponent, int32_t dividendSigned, uint32_t divisor,
                              int32_t divisorExponent, int32_t divisorSigned, uint32_t* overflow, uint32_t* high,
                              uint32_t* low, int32_t quotientExponent, uint32_t* rounding);
QX_EXPORT void RTFXPDiv64by32(uint32_t dividendHigh, uint32_t dividendLow, int32_t dividendExponent,
                              int32_t dividendSigned, uint32_t divisor, int32_t divisorExponent, int32_t divisorSigned,
                              uint32_t* overflow, uint32_t* high, uint32_t* low, int32_t quotientExponent,
                              uint32_t* rounding);
QX_EXPORT void RTFXPDiv64by64(uint32_t dividendHigh, uint32_t dividendLow, int32_t dividendExponent,
                              int32_t dividendSigned, uint32_t divisorHigh, uint32_t divisorLow,
                              int32_t divisorExponent, int32_t divisorSigned, uint32_t* overflow, uint32_t* high,
                              uint32_t* low, int32_t quotientExponent, uint32_t* rounding);

/* Square root of an unsigned number whose bits have the exponents from lowest to highest. With n bits from the
 * root's highest one down to resultExponent, the work area must have 16 * ceil((n + 3) / 32) bytes; otherwise
 * nothing is stored. */
QX_EXPORT void RTFXPSqrt(uint32_t high, uint32_t low, int32_t lowest, int32_t highest, uint32_t* overflow,
                         uint32_t* resultHigh, uint32_t* resultLow, int32_t resultExponent, uint32_t* rounding,
                         uint32_t* workArea, int32_t workBytes);

/* Converts a real number to a format with wordLength bits, integerWordLength of them before the point. Rounding and
 * overflow modes are those of fixed-point types. NaN counts as infinite; infinite numbers give the limit of the
 * format. overflow may be null. */
QX_EXPORT void RTFXPFloat64ToFXP(uint32_t* high, uint32_t* low, uint8_t* overflow, int32_t wordLength,
                                 int32_t integerWordLength, int32_t isSigned, int32_t overflowMode,
                                 int32_t quantizationMode, double value);
QX_EXPORT void RTFXPFloat32ToFXP(uint32_t* high, uint32_t* low, uint8_t* overflow, int32_t wordLength,
                                 int32_t integerWordLength, int32_t isSigned, int32_t overflowMode,
                                 int32_t quantizationMode, float value);
/* value: the 10 bytes of an extended number */
QX_EXPORT void RTFXPFloatExtToFXP(const void* value, uint32_t* high, uint32_t* low, uint8_t* overflow,
                                  int32_t wordLength, int32_t integerWordLength, int32_t isSigned, int32_t overflowMode,
                                  int32_t quantizationMode);

#endif
