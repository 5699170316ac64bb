// Mathematics in extended precision, where the engine's rules for special values differ from those of the C library.
// For all other functions call <cmath> or <complex>.
#pragma once
#include "mgcore/FloatingPointSupport.h"

long double X87Asinh(long double x);                         // -0 gives +0
long double X87Acosh(long double x);                         // below 1: the engine's NaN
long double X87Atanh(long double x);                         // beyond 1 and for a NaN: the engine's NaN
// NaN for 1 to an infinite power, and for infinity to the power of 0.
long double X87Pow(long double base, long double exponent);
long double X87Scale(long double x, long double exponent);   // x * 2^exponent, with the exponent truncated
long double X87FloorMod(long double a, long double b);       // the remainder has the sign of b
ExtendedPair X87GetMantExp(long double x);                   // significand in [1, 2) and exponent; (x, x) for 0 and NaN

ExtendedPair X87ToPolar(const ExtendedPair& z);    // (modulus, angle)
ExtendedPair X87FromPolar(const ExtendedPair& p);  // (x, y)
ExtendedPair X87CDiv(const ExtendedPair& left, const ExtendedPair& right);
ExtendedPair X87CRecip(const ExtendedPair& z);
ExtendedPair X87CSinc(const ExtendedPair& z);
ExtendedPair X87CAcosh(
    const ExtendedPair& z);  // i times the arc cosine; its real part has the sign of z's imaginary part
ExtendedPair X87CAtan(const ExtendedPair& z);  // a real part of -0 counts as +0

// ---- for compiled code, in the platform's calling convention

// Sums of count elements at distances of stride bytes, rounded once.
extern "C" {
void X87SumFloat32(const void* first, int32_t stride, int32_t count, void* sum);
void X87SumFloat64(const void* first, int32_t stride, int32_t count, void* sum);
void X87SumFloat80(const void* first, int32_t stride, int32_t count, void* sum);

// Polar conversions in place: (x, y) to (modulus, angle), and back.
void ToPolarFloat32(float* x, float* y);
void ToPolarFloat64(double* x, double* y);
void ToPolarFloat80(void* x, void* y);
void FromPolarFloat32(float* r, float* theta);
void FromPolarFloat64(double* r, double* theta);
void FromPolarFloat80(void* r, void* theta);

#define X87_WRAPPER1(name)          \
    float name##Float32(float x);   \
    double name##Float64(double x); \
    long double name##Float80(long double x)
#define X87_WRAPPER2(name)                    \
    float name##Float32(float a, float b);    \
    double name##Float64(double a, double b); \
    long double name##Float80(long double a, long double b)
X87_WRAPPER1(Log2);
X87_WRAPPER1(Log10);
X87_WRAPPER1(Ln);
X87_WRAPPER1(Exp);
X87_WRAPPER1(Exp2);
X87_WRAPPER1(Exp10);
X87_WRAPPER2(Logx);   // base, value
X87_WRAPPER2(Pow);    // base, exponent
X87_WRAPPER2(Scale);  // value, power of two
X87_WRAPPER2(Atan2);  // x, y: the angle of that point
#undef X87_WRAPPER1
#undef X87_WRAPPER2
}
