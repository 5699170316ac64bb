/* Numbers whose type is known at run time only, and small integer arithmetic.
 *
 *     const int32_t count = 3;
 *     double x;
 *     ConvertNum(kNumI32, &count, kNumDouble, &x);
 */
#ifndef QXRT_NUMERICS_H
#define QXRT_NUMERICS_H

#include "qxrt/MgTypes.h"

/* Numeric type codes. Codes up to 30 are numeric; the low four bits give the representation. An extended number has 10
 * bytes; a complex one is its real part and then its imaginary part. */
enum {
    kNumI8 = 1,
    kNumI16 = 2,
    kNumI32 = 3,
    kNumI64 = 4,
    kNumU8 = 5,
    kNumU16 = 6,
    kNumU32 = 7,
    kNumU64 = 8,
    kNumSingle = 9,
    kNumDouble = 10,
    kNumExtended = 11,
    kNumComplexSingle = 12,
    kNumComplexDouble = 13,
    kNumComplexExtended = 14
};

enum { kNumClassSigned = 0, kNumClassUnsigned = 1, kNumClassReal = 2, kNumClassComplex = 3, kNumClassNone = 64 };

QX_EXPORT int32_t NumTypeSize(int32_t code); /* the size in bytes; 0 when code isn't numeric */
QX_EXPORT int32_t NumTypeClass(int32_t code);

/* Stores the source value as the destination's type. Between integers the low bytes are kept; reals are rounded to the
 * nearest integer (ties to even) and pinned to the type's range, and NaN gives its maximum. */
QX_EXPORT void ConvertNum(int32_t srcCode, const void* src, int32_t dstCode, void* dst);

QX_EXPORT int32_t Min(int32_t a, int32_t b);
QX_EXPORT int32_t Max(int32_t a, int32_t b);
QX_EXPORT int32_t Abs(int32_t a);                       /* leaves the most negative number unchanged */
QX_EXPORT int32_t NonNegativeMod(int32_t a, int32_t b); /* a mod b in [0, |b|); b is not 0 */

QX_EXPORT int32_t Pin(int32_t value, int32_t low, int32_t high); /* low if low is above high */

/* Change the byte order in place. */
QX_EXPORT void SwapWL(uint32_t* word);     /* exchanges the two halves */
QX_EXPORT void SwapBW(uint16_t* word);     /* exchanges the two bytes */
QX_EXPORT uint32_t RevBL(uint32_t* word);  /* reverses the four bytes; returns the new value */
QX_EXPORT void RevBQ(uint64_t* word);      /* reverses the eight bytes */

#endif
