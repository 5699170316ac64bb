/* Mathematics for compiled programs: one function for each operation and precision, S single, D double, X extended.
 * Operands and results go by pointer; results may lie in the operands' place. Nothing fails: outside of a function's
 * domain the result is NaN or infinite.
 *
 *     const double x = 2;
 *     double root;
 *     RTfSqrtD(&x, &root);
 */
#ifndef QXRT_KERNELS_H
#define QXRT_KERNELS_H

#include "qxrt/MgTypes.h"

/* An extended number: 64 bits of significand, then sign and exponent. */
typedef struct {
    uint8_t bytes[10];
} QXExtended;

typedef struct {
    float re, im;
} QXComplexS;
typedef struct {
    double re, im;
} QXComplexD;
typedef struct {
    QXExtended re, im;
} QXComplexX;

/* The arguments of a family are (operand, result), (first, second, result) and so on. */
#define QX_KERNEL(name, single, dbl, extended) \
    QX_EXPORT void name##S single;             \
    QX_EXPORT void name##D dbl;                \
    QX_EXPORT void name##X extended
#define QX_TEST_KERNEL(name, single, dbl, extended) \
    QX_EXPORT int32_t name##S single;               \
    QX_EXPORT int32_t name##D dbl;                  \
    QX_EXPORT int32_t name##X extended
#define QX_REAL1(name) \
    QX_KERNEL(name, (const float*, float*), (const double*, double*), (const QXExtended*, QXExtended*))
#define QX_REAL2(name)                                                                                  \
    QX_KERNEL(name, (const float*, const float*, float*), (const double*, const double*, double*), \
              (const QXExtended*, const QXExtended*, QXExtended*))
#define QX_REAL1_TWO_RESULTS(name)                                                            \
    QX_KERNEL(name, (const float*, float*, float*), (const double*, double*, double*), \
              (const QXExtended*, QXExtended*, QXExtended*))
#define QX_COMPLEX1(name)                                                                                 \
    QX_KERNEL(name, (const QXComplexS*, QXComplexS*), (const QXComplexD*, QXComplexD*), \
              (const QXComplexX*, QXComplexX*))
#define QX_COMPLEX2(name)                                                      \
    QX_KERNEL(name, (const QXComplexS*, const QXComplexS*, QXComplexS*), \
              (const QXComplexD*, const QXComplexD*, QXComplexD*), (const QXComplexX*, const QXComplexX*, QXComplexX*))
#define QX_TEST1(name) QX_TEST_KERNEL(name, (const float*), (const double*), (const QXExtended*))
#define QX_TEST2(name)                                                                       \
    QX_TEST_KERNEL(name, (const float*, const float*), (const double*, const double*), \
                   (const QXExtended*, const QXExtended*))

QX_REAL1(RTfAbs);
QX_REAL1(RTfRound); /* ties to even */
QX_REAL1(RTfNeg);
QX_REAL1(RTfSqrt);
QX_REAL1(RTfLogn);
QX_REAL1(RTfLog10);
QX_REAL1(RTfLog2);
QX_REAL1(RTfLognp1); /* ln(1 + x) */
QX_REAL1(RTfExp);
QX_REAL1(RTfExpm1); /* e^x - 1 */
QX_REAL1(RTfPow10);
QX_REAL1(RTfPow2);
QX_REAL1(RTfRecip);
QX_REAL1(RTfCeil);
QX_REAL1(RTfFloor);
QX_REAL1(RTfInc);
QX_REAL1(RTfDec);
QX_REAL1(RTfSign); /* -1, 0 or 1 */
QX_REAL1(RTfSin);
QX_REAL1(RTfCos);
QX_REAL1(RTfTan);
QX_REAL1(RTfSec);
QX_REAL1(RTfCsc);
QX_REAL1(RTfCot);
QX_REAL1(RTfAsin);
QX_REAL1(RTfAcos);
QX_REAL1(RTfAtan);
QX_REAL1(RTfSinh);
QX_REAL1(RTfCosh);
QX_REAL1(RTfTanh);
QX_REAL1(RTfAsinh);
QX_REAL1(RTfAcosh);
QX_REAL1(RTfAtanh);
QX_REAL1(RTfSinc); /* sin(x) / x */
/* (operand, significand, exponent) and (operand, sine, cosine); null for an unwanted result */
QX_REAL1_TWO_RESULTS(RTfGetMantExp);
QX_REAL1_TWO_RESULTS(RTfSinCos);
QX_REAL2(RTfMod); /* S and D: the remainder has the sign of the first operand; X: that of the second */
QX_REAL2(RTfRem); /* S and D: distance from the nearest multiple; X: like RTfModX */

QX_COMPLEX1(RTcRecip);
QX_COMPLEX1(RTcSin);
QX_COMPLEX1(RTcCos);
QX_COMPLEX1(RTcTan);
QX_COMPLEX1(RTcCot);
QX_COMPLEX1(RTcAsin);
QX_COMPLEX1(RTcAcos);
QX_COMPLEX1(RTcAtan);
QX_COMPLEX1(RTcSinh);
QX_COMPLEX1(RTcCosh);
QX_COMPLEX1(RTcTanh);
QX_COMPLEX1(RTcAsinh);
QX_COMPLEX1(RTcAcosh);
QX_COMPLEX1(RTcAtanh);
QX_COMPLEX1(RTcSinc);
QX_KERNEL(RTcSinCos, (const QXComplexS*, QXComplexS* sine, QXComplexS* cosine),
          (const QXComplexD*, QXComplexD* sine, QXComplexD* cosine),
          (const QXComplexX*, QXComplexX* sine, QXComplexX* cosine));

/* The X forms that compare with zero only look at sign and exponent: -0 is below zero, not equal to it. */
QX_TEST1(RTfIsNan);
QX_TEST1(RTfEQ0);
QX_TEST1(RTfNE0);
QX_TEST1(RTfGE0);
QX_TEST1(RTfLE0);
QX_TEST1(RTfGT0);
QX_TEST1(RTfLT0);

QX_REAL2(RTfAdd);
QX_REAL2(RTfSub);
QX_REAL2(RTfMul);
QX_REAL2(RTfDiv);
QX_REAL2(RTfLogx);   /* base, value */
QX_REAL2(RTfPowx);   /* base, exponent */
QX_REAL2(RTfAtan2);  /* x, y: the angle of the point (x, y) */
QX_REAL2(RTfiScale); /* x * 2^y, with y truncated */
QX_COMPLEX2(RTcAdd);
QX_COMPLEX2(RTcMul);

/* Give quotient and remainder; null for an unwanted one. The signed remainder has the sign of y. After a division by
 * 0 the remainder is x. */
QX_EXPORT int64_t RTQRemiQ(const int64_t* x, const int64_t* y, int64_t* quotient, int64_t* remainder);
QX_EXPORT void RTQRemuQ(const uint64_t* x, const uint64_t* y, uint64_t* quotient, uint64_t* remainder);

/* The X forms of EQ and NE compare the bytes. */
QX_TEST2(RTfEQ);
QX_TEST2(RTfNE);
QX_TEST2(RTfGE);
QX_TEST2(RTfLE);
QX_TEST2(RTfGT);
QX_TEST2(RTfLT);
/* (a, b, maximum, minimum); both are NaN when a or b is */
QX_KERNEL(RTfMaxMin, (const float*, const float*, float* max, float* min),
          (const double*, const double*, double* max, double* min),
          (const QXExtended*, const QXExtended*, QXExtended* max, QXExtended* min));

#undef QX_KERNEL
#undef QX_TEST_KERNEL
#undef QX_REAL1
#undef QX_REAL2
#undef QX_REAL1_TWO_RESULTS
#undef QX_COMPLEX1
#undef QX_COMPLEX2
#undef QX_TEST1
#undef QX_TEST2

#endif
