// The numeric kernels. Each family is one expression, compiled for three precisions: T is the type; x, or a and b, are
// the operands. Expressions over E are computed in extended precision for all three.
#include <bit>
#include <cmath>
#include <complex>
#include <cstring>

#include "mgcore/FloatingPointConstants.h"
#include "mgcore/FloatingPointSupport.h"
#include "mgcore/X87.h"
#include "qxrt/Kernels.h"

namespace {

using E = long double;
template <class T>
using Complex = std::complex<T>;

// ---- operands and results in memory

float Load(const float* x) { return *x; }
double Load(const double* x) { return *x; }
E Load(const QXExtended* x) {
    E value = 0;
    std::memcpy(&value, x, sizeof *x);
    return value;
}
template <class Stored>
auto Load(const Stored* z) -> Complex<decltype(Load(&z->re))> {
    return {Load(&z->re), Load(&z->im)};
}

void Store(float value, float* out) { *out = value; }
void Store(double value, double* out) { *out = value; }
void Store(E value, QXExtended* out) { std::memcpy(out, &value, sizeof *out); }
template <class T, class Stored>
void Store(const Complex<T>& z, Stored* out) {
    Store(z.real(), &out->re);
    Store(z.imag(), &out->im);
}
template <class T, class Stored>
void StoreIfWanted(const T& value, Stored* out) {
    if (out) Store(value, out);
}

// ---- helpers of the expressions

template <class T>
T NaN() {
    if constexpr (std::is_same_v<T, float>) return std::bit_cast<float>(~0u);
    else if constexpr (std::is_same_v<T, double>) return FPConstDoubleNaN();
    else return FPConstExtNaN();
}
template <class T>
T Log(T x) {
    return x == 0 ? -std::numeric_limits<T>::infinity() : x < 0 ? NaN<T>() : std::log(x);
}
template <class T>
T Sign(T x) {
    if (std::isnan(x)) return std::is_same_v<T, E> ? x : NaN<T>();
    return static_cast<T>((x > 0) - (x < 0));
}

template <class T>
Complex<E> Wide(const Complex<T>& z) {
    return {z.real(), z.imag()};
}
template <class T>
ExtendedPair Pair(const Complex<T>& z) {
    return {z.real(), z.imag()};
}
template <class T>
Complex<T> Rounded(const Complex<E>& z) {
    return {static_cast<T>(z.real()), static_cast<T>(z.imag())};
}
template <class T>
Complex<T> Rounded(const ExtendedPair& z) {
    return {static_cast<T>(z.re), static_cast<T>(z.im)};
}
template <class T>
Complex<T> Multiply(const Complex<T>& a, const Complex<T>& b) {
    // Without this, infinity times 0 would give NaN.
    if (a.imag() == 0 && b.imag() == 0) return {a.real() * b.real(), 0};
    return {a.real() * b.real() - a.imag() * b.imag(), a.real() * b.imag() + b.real() * a.imag()};
}

int16_t SignExponent(const QXExtended* x) {
    int16_t word;
    std::memcpy(&word, x->bytes + 8, sizeof word);
    return word;
}

}  // namespace

#define REAL1_MEMBER(name, Type, Stored, ...)          \
    void name(const Stored* operand, Stored* result) { \
        using T = Type;                                \
        const T x = Load(operand);                     \
        Store(static_cast<T>(__VA_ARGS__), result);    \
    }
#define REAL2_MEMBER(name, Type, Stored, ...)                              \
    void name(const Stored* first, const Stored* second, Stored* result) { \
        using T = Type;                                                    \
        const T a = Load(first), b = Load(second);                         \
        StoreIfWanted(static_cast<T>(__VA_ARGS__), result);                \
    }
#define COMPLEX1_MEMBER(name, Type, Stored, ...)       \
    void name(const Stored* operand, Stored* result) { \
        using T = Type;                                \
        const Complex<T> z = Load(operand);            \
        Store(Complex<T>(__VA_ARGS__), result);        \
    }
#define TEST1_MEMBER(name, Stored, ...)   \
    int32_t name(const Stored* operand) { \
        const auto x = Load(operand);     \
        return __VA_ARGS__;               \
    }
#define TEST2_MEMBER(name, Stored, ...)                       \
    int32_t name(const Stored* first, const Stored* second) { \
        const auto a = Load(first), b = Load(second);         \
        return __VA_ARGS__;                                   \
    }

#define REAL1(name, ...)                               \
    REAL1_MEMBER(name##S, float, float, __VA_ARGS__)   \
    REAL1_MEMBER(name##D, double, double, __VA_ARGS__) \
    REAL1_MEMBER(name##X, E, QXExtended, __VA_ARGS__)
#define REAL2(name, ...)                               \
    REAL2_MEMBER(name##S, float, float, __VA_ARGS__)   \
    REAL2_MEMBER(name##D, double, double, __VA_ARGS__) \
    REAL2_MEMBER(name##X, E, QXExtended, __VA_ARGS__)
#define COMPLEX1(name, ...)                                   \
    COMPLEX1_MEMBER(name##S, float, QXComplexS, __VA_ARGS__)  \
    COMPLEX1_MEMBER(name##D, double, QXComplexD, __VA_ARGS__) \
    COMPLEX1_MEMBER(name##X, E, QXComplexX, __VA_ARGS__)

// ---- one real operand

REAL1(RTfAbs, std::fabs(x))
REAL1(RTfRound, std::rint(x) + T(0))  // the sum turns -0 into +0
REAL1(RTfNeg, -x)
REAL1(RTfSqrt, std::sqrt(x))
REAL1(RTfLogn, Log(x))
REAL1(RTfLog10, std::log10(x))
REAL1(RTfLog2, std::log2(E(x)))
REAL1(RTfLognp1, std::log1p(x))
REAL1(RTfExp, std::exp(x))
REAL1(RTfExpm1, std::expm1(E(x)) + 0)
REAL1(RTfPow10, exp10l(x))
REAL1(RTfPow2, std::exp2(E(x)))
REAL1(RTfRecip, 1 / x)
REAL1(RTfCeil, std::ceil(x))
REAL1(RTfFloor, std::floor(x))
REAL1(RTfInc, x + 1)
REAL1(RTfDec, x - 1)
REAL1(RTfSign, Sign(x))
REAL1(RTfSin, std::sin(x))
REAL1(RTfCos, std::cos(x))
REAL1(RTfTan, std::tan(x))
REAL1(RTfSec, 1 / std::cos(x))
REAL1(RTfCsc, 1 / std::sin(x))
REAL1(RTfCot, 1 / std::tan(x))
REAL1(RTfAsin, std::asin(x))
REAL1(RTfAcos, std::acos(x))
REAL1(RTfAtan, std::atan(x))
REAL1(RTfSinh, std::sinh(x))
REAL1(RTfCosh, std::cosh(x))
REAL1(RTfTanh, std::tanh(x))
REAL1(RTfAsinh, std::asinh(x) + T(0))
REAL1(RTfAcosh, x < 1 ? NaN<T>() : std::acosh(x))
REAL1(RTfAtanh, std::fabs(x) <= 1 ? std::atanh(x) : NaN<T>())
REAL1(RTfSinc, x == 0 ? T(1) : std::sin(x) / x)

template <class T, class Stored>
static void GetMantExp(const Stored* operand, Stored* significand, Stored* exponent) {
    const ExtendedPair parts = X87GetMantExp(Load(operand));
    StoreIfWanted(static_cast<T>(parts.re), significand);
    StoreIfWanted(static_cast<T>(parts.im), exponent);
}
void RTfGetMantExpS(const float* x, float* significand, float* exponent) {
    GetMantExp<float>(x, significand, exponent);
}
void RTfGetMantExpD(const double* x, double* significand, double* exponent) {
    GetMantExp<double>(x, significand, exponent);
}
void RTfGetMantExpX(const QXExtended* x, QXExtended* significand, QXExtended* exponent) {
    GetMantExp<E>(x, significand, exponent);
}

template <class Stored>
static void SinCos(const Stored* operand, Stored* sine, Stored* cosine) {
    const auto x = Load(operand);  // read first, since the result may replace it
    if (sine) Store(std::sin(x), sine);
    if (cosine) Store(std::cos(x), cosine);
}
void RTfSinCosS(const float* x, float* sine, float* cosine) { SinCos(x, sine, cosine); }
void RTfSinCosD(const double* x, double* sine, double* cosine) { SinCos(x, sine, cosine); }
void RTfSinCosX(const QXExtended* x, QXExtended* sine, QXExtended* cosine) { SinCos(x, sine, cosine); }

// ---- two real operands

REAL2_MEMBER(RTfModS, float, float, std::fmod(double(a), double(b)))
REAL2_MEMBER(RTfModD, double, double, std::fmod(a, b))
REAL2_MEMBER(RTfModX, E, QXExtended, X87FloorMod(a, b))
REAL2_MEMBER(RTfRemS, float, float, std::remainder(double(a), double(b)))
REAL2_MEMBER(RTfRemD, double, double, std::remainder(a, b))
REAL2_MEMBER(RTfRemX, E, QXExtended, X87FloorMod(a, b))
REAL2(RTfAdd, a + b)
REAL2(RTfSub, a - b)
REAL2(RTfMul, a* b)
REAL2(RTfDiv, a / b)
REAL2(RTfLogx, std::log2(E(b)) / std::log2(E(a)))
REAL2(RTfPowx, X87Pow(a, b))
REAL2(RTfAtan2, std::atan2(b, a))
REAL2(RTfiScale, X87Scale(a, b))

template <class Stored>
static void MaxMin(const Stored* first, const Stored* second, Stored* max, Stored* min) {
    const auto a = Load(first), b = Load(second);
    const auto nan = NaN<std::remove_const_t<decltype(a)>>();
    StoreIfWanted(a >= b ? a : b > a ? b : nan, max);
    StoreIfWanted(b >= a ? a : a > b ? b : nan, min);
}
void RTfMaxMinS(const float* a, const float* b, float* max, float* min) { MaxMin(a, b, max, min); }
void RTfMaxMinD(const double* a, const double* b, double* max, double* min) { MaxMin(a, b, max, min); }
void RTfMaxMinX(const QXExtended* a, const QXExtended* b, QXExtended* max, QXExtended* min) { MaxMin(a, b, max, min); }

// ---- tests

#define TEST0(name, condition)                 \
    TEST1_MEMBER(name##S, float, x condition)  \
    TEST1_MEMBER(name##D, double, x condition) \
    int32_t name##X(const QXExtended* x) { return SignExponent(x) condition; }
TEST0(RTfEQ0, == 0)
TEST0(RTfNE0, != 0)
TEST0(RTfGE0, >= 0)
TEST0(RTfLE0, <= 0)
TEST0(RTfGT0, > 0)
TEST0(RTfLT0, < 0)
TEST1_MEMBER(RTfIsNanS, float, std::isnan(x))
TEST1_MEMBER(RTfIsNanD, double, std::isnan(x))
TEST1_MEMBER(RTfIsNanX, QXExtended, std::isnan(x))

#define TEST2(name, operation)                  \
    TEST2_MEMBER(name##S, float, a operation b) \
    TEST2_MEMBER(name##D, double, a operation b)
TEST2(RTfEQ, ==)
TEST2(RTfNE, !=)
TEST2(RTfGE, >=)
TEST2(RTfLE, <=)
TEST2(RTfGT, >)
TEST2(RTfLT, <)
int32_t RTfEQX(const QXExtended* a, const QXExtended* b) { return std::memcmp(a, b, sizeof *a) == 0; }
int32_t RTfNEX(const QXExtended* a, const QXExtended* b) { return std::memcmp(a, b, sizeof *a) != 0; }
TEST2_MEMBER(RTfGEX, QXExtended, a >= b)
TEST2_MEMBER(RTfLEX, QXExtended, a <= b)
TEST2_MEMBER(RTfGTX, QXExtended, a > b)
TEST2_MEMBER(RTfLTX, QXExtended, a < b)

// ---- complex operands

COMPLEX1(RTcRecip, Rounded<T>(X87CRecip(Pair(z))))
COMPLEX1(RTcSin, std::sin(z))
COMPLEX1(RTcCos, std::cos(z))
COMPLEX1(RTcTan, std::tan(z))
COMPLEX1(RTcCot, Rounded<T>(X87CRecip(Pair(std::tan(z)))))
COMPLEX1(RTcAsin, Rounded<T>(std::asin(Wide(z))))
COMPLEX1(RTcAcos, Rounded<T>(std::acos(Wide(z))))
COMPLEX1(RTcAtan, Rounded<T>(X87CAtan(Pair(z))))
COMPLEX1(RTcSinh, std::sinh(z))
COMPLEX1(RTcCosh, std::cosh(z))
COMPLEX1(RTcTanh, std::tanh(z))
COMPLEX1(RTcAsinh, Rounded<T>(std::asinh(Wide(z))))
COMPLEX1(RTcAcosh, Rounded<T>(X87CAcosh(Pair(z))))
COMPLEX1(RTcAtanh, std::atanh(z))
COMPLEX1(RTcSinc, Rounded<T>(X87CSinc(Pair(z))))

void RTcSinCosS(const QXComplexS* z, QXComplexS* sine, QXComplexS* cosine) { SinCos(z, sine, cosine); }
void RTcSinCosD(const QXComplexD* z, QXComplexD* sine, QXComplexD* cosine) { SinCos(z, sine, cosine); }
void RTcSinCosX(const QXComplexX* z, QXComplexX* sine, QXComplexX* cosine) { SinCos(z, sine, cosine); }

void RTcAddS(const QXComplexS* a, const QXComplexS* b, QXComplexS* sum) { Store(Load(a) + Load(b), sum); }
void RTcAddD(const QXComplexD* a, const QXComplexD* b, QXComplexD* sum) { Store(Load(a) + Load(b), sum); }
void RTcAddX(const QXComplexX* a, const QXComplexX* b, QXComplexX* sum) { Store(Load(a) + Load(b), sum); }
void RTcMulS(const QXComplexS* a, const QXComplexS* b, QXComplexS* product) {
    Store(Multiply(Load(a), Load(b)), product);
}
void RTcMulD(const QXComplexD* a, const QXComplexD* b, QXComplexD* product) {
    Store(Multiply(Load(a), Load(b)), product);
}
void RTcMulX(const QXComplexX* a, const QXComplexX* b, QXComplexX* product) {
    Store(Multiply(Load(a), Load(b)), product);
}

// ---- integers

int64_t RTQRemiQ(const int64_t* x, const int64_t* y, int64_t* quotient, int64_t* remainder) {
    const int64_t a = *x, b = *y;
    int64_t q = 0, r = a;
    if (b == -1) {  // the lowest number has no opposite
        q = static_cast<int64_t>(0 - static_cast<uint64_t>(a));
        r = 0;
    } else if (b) {
        q = a / b;
        r = a % b;
        if (r && (r < 0) != (b < 0)) {
            r += b;
            q--;
        }
    }
    if (quotient) *quotient = q;
    if (remainder) *remainder = r;
    return q;
}

void RTQRemuQ(const uint64_t* x, const uint64_t* y, uint64_t* quotient, uint64_t* remainder) {
    const uint64_t a = *x, b = *y;
    if (quotient) *quotient = b ? a / b : 0;
    if (remainder) *remainder = b ? a % b : a;
}
