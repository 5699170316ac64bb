/* Physical units as text, such as "km/h" or "* 12 in".
 *
 *     double scale;
 *     int8_t exponents[9];
 *     if (!UnitCompileFromG("km/h", NULL, &scale, exponents)) printf("%g m/s\n", 100 * scale); // 27.7778
 */
#ifndef QXRT_UNITS_H
#define QXRT_UNITS_H

#include "qxrt/MgTypes.h"

/* A value in the unit is (value + offset) * scale in the base units: rad, sr, s, m, kg, A, K, mol and cd, whose
 * exponents these are. offset and scale may be null. The result: in its high 16 bits an error, 0 for none; in the low
 * ones where the text is wrong, counted from 1, or 0 for its end. 1 an offset unit with an exponent, 2 a bad number, 3
 * a missing name, 4 a missing exponent, 5 an unknown unit, 6 a bad "$" term, 7 a calculation at a wrong place, 8 an
 * exponent that is not within -64 to 63, 9 no room for exponents. */
QX_EXPORT int32_t UnitCompileFromG(const char* text, double* offset, double* scale, int8_t exponents[9]);

#endif
