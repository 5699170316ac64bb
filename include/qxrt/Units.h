/* Physical units as text, such as "km/h" or "* 12 in".
 *
 *     double scale;
 *     int8_t exponents[9];
 *     if (!UnitCompileFromG("km/h", NULL, &scale, exponents)) printf("%g m/s\n", 100 * scale); // 27.7778
 */
#ifndef QXRT_UNITS_H
#define QXRT_UNITS_H

#include "qxrt/MgTypes.h"

/* Compiles a unit. A value in the unit is (value + offset) * scale in the base units rad, sr, s, m, kg, A, K, mol
 * and cd, whose exponents are given. offset and scale may be null. The high 16 bits of the result are an error, 0
 * for none; the low ones its position in the text, from 1, or 0 for the end. 1 a unit with an offset has an
 * exponent, 2 a bad number, 3 a missing name, 4 a missing exponent, 5 an unknown unit, 6 a bad "$" term, 7 a
 * calculation at a wrong place, 8 an exponent outside of -64 to 63, 9 exponents is null. */
QX_EXPORT int32_t UnitCompileFromG(const char* text, double* offset, double* scale, int8_t exponents[9]);

#endif
