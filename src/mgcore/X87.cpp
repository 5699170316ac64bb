/*
 * Computes real and complex functions in extended precision, with explicit answers for many
 * special cases of NaN, infinity, zero and arguments outside the domain. Complex numbers travel as
 * ExtendedPair and become std::complex only for the library's complex functions; in polar form the
 * pair holds radius and angle. The entry points for compiled code widen their arguments to long
 * double, call the same functions and round once to the precision of the result.
 */
#include "mgcore/X87.h"

#include <cmath>
#include <complex>
#include <cstring>

#include "mgcore/FloatingPointConstants.h"

using Complex = std::complex<long double>;
static Complex C(const ExtendedPair& z) { return {z.re, z.im}; }
static ExtendedPair P(const Complex& z) { return {z.real(), z.imag()}; }

// Adding 0 turns a result of -0 into +0.
long double X87Asinh(long double x) { return std::asinh(x) + 0; }
// A NaN fails the comparison and passes through std::acosh.
long double X87Acosh(long double x) { return x < 1 ? FPConstExtNaN() : std::acosh(x); }
// A NaN fails this comparison too and takes the second branch. The ends -1 and 1 are allowed and
// give infinities.
long double X87Atanh(long double x) { return std::fabs(x) <= 1 ? std::atanh(x) : FPConstExtNaN(); }

long double X87Pow(long double base, long double exponent) {
    // std::pow would return 1 for a base of 1 with a NaN exponent, and for a NaN base with
    // exponent 0.
    if (std::isnan(base) || std::isnan(exponent)) return FPConstExtNaN();
    // The sign of a zero base is ignored: -0 to the power -1 gives positive infinity.
    if (base == 0) return exponent == 0 ? 1 : exponent < 0 ? FPConstExtPosInf() : 0;
    if (base < 0) {  // only for whole powers of 32 bits
        // Allows whole exponents from -2^31 to 2^31 - 1.
        if (std::fabs(exponent) > 2147483648.0L || exponent != std::rint(exponent) || exponent == 2147483648.0L)
            return FPConstExtNaN();
        const long double magnitude = X87Pow(-base, exponent);
        // An odd exponent restores the sign: (-2)^3 has the magnitude 8 and gives -8. The
        // recursion ends after one step, because -base is positive.
        return std::fmod(exponent, 2.0L) == 0 ? magnitude : -magnitude;
    }
    // std::pow would return 1 in these cases.
    if ((base == 1 && std::isinf(exponent)) || (std::isinf(base) && exponent == 0)) return FPConstExtNaN();
    return std::pow(base, exponent);
}

long double X87Scale(long double x, long double exponent) {
    if (std::isnan(x) || std::isnan(exponent)) return x + exponent;
    if (std::isinf(exponent)) return x * (exponent > 0 ? exponent : 0);  // 0 times infinity, and the reverse, are NaN
    constexpr long double kBeyondAll = 40000;
    // A power of two this large takes any finite nonzero value to infinity or 0, so the clamp
    // doesn't change the result, and it keeps the cast to int in range. The cast drops a fraction:
    // 2.9 scales by 2^2.
    return std::scalbn(x, static_cast<int>(std::fmin(std::fmax(exponent, -kBeyondAll), kBeyondAll)));
}

long double X87FloorMod(long double a, long double b) {
    // fmod gives the sign of a, but the result has to have that of b. For -7 and 3 the rest is -1
    // and the result 2; for 7 and -3 they are 1 and -2.
    const long double rest = std::fmod(a, b);
    return rest != 0 && std::signbit(rest) != std::signbit(b) ? rest + b : rest + 0;  // the sum turns -0 into +0
}

ExtendedPair X87GetMantExp(long double x) {
    if (x == 0 || std::isnan(x)) return {x, x};
    if (std::isinf(x)) return {x, FPConstExtPosInf()};
    int exponent;
    // frexp gives a significand from 0.5 up to 1, here it runs from 1 up to 2. So 12 = 0.75 * 2^4
    // becomes 1.5 and 3.
    const long double significand = std::frexp(x, &exponent);
    return {2 * significand, static_cast<long double>(exponent - 1)};
}

ExtendedPair X87ToPolar(const ExtendedPair& z) {
    const auto [x, y] = z;
    if (std::isnan(x)) return {x, x};
    // With x zero, a y of zero or NaN is returned as both radius and angle, with its sign.
    if (x == 0 && (y == 0 || std::isnan(y))) return {y, y};
    const long double angle = std::atan2(y, x);
    // hypot of infinity and NaN is infinity, so a NaN angle has to decide for both parts.
    return std::isnan(angle) ? ExtendedPair{angle, angle} : ExtendedPair{std::hypot(x, y), angle};
}

ExtendedPair X87FromPolar(const ExtendedPair& p) {
    const long double cosine = std::cos(p.im), sine = std::sin(p.im);
    // Infinity times an exact 0 would be NaN, but the point lies on an axis.
    if (std::isinf(p.re) && sine == 0) return {p.re * cosine, 0};
    if (std::isinf(p.re) && cosine == 0) return {0, p.re * sine};
    return {p.re * cosine, p.re * sine};
}

namespace {
// A divisor with the sum of its squares. When the squares are out of range, the divisor is scaled by a power of two,
// which doesn't change its digits.
struct Divisor {
    long double re, im, squares;
    int scale = 0;

    explicit Divisor(const ExtendedPair& z) : re(z.re), im(z.im), squares(re * re + im * im) {
        // Zero and infinite or NaN parts offer no useful exponent for scaling and stay as they
        // are.
        if (std::isnormal(squares) || !std::isfinite(re) || !std::isfinite(im) || (re == 0 && im == 0)) return;
        // Brings the larger part to a magnitude from 1 up to 2. For 2^10000 the squares overflow;
        // with scale -10000 the part becomes 1, and so does the sum.
        scale = -std::ilogb(std::fmax(std::fabs(re), std::fabs(im)));
        re = std::scalbn(re, scale);
        im = std::scalbn(im, scale);
        squares = re * re + im * im;
    }
    ExtendedPair Quotient(long double x, long double y) const {
        // The numerators must be built from the scaled re and im. They then contain the factor
        // once and squares contains it twice, so applying scale once more corrects the quotient.
        return {std::scalbn(x / squares, scale), std::scalbn(y / squares, scale)};
    }
};
}  // namespace

ExtendedPair X87CDiv(const ExtendedPair& left, const ExtendedPair& right) {
    const Divisor d(right);
    // Multiplies by the conjugate of the divisor: (1 + 2i) / (3 + 4i) gives 11 / 25 and 2 / 25.
    return d.Quotient(d.re * left.re + d.im * left.im, d.re * left.im - d.im * left.re);
}
ExtendedPair X87CRecip(const ExtendedPair& z) {
    const Divisor d(z);
    return d.Quotient(d.re, -d.im);
}

ExtendedPair X87CSinc(const ExtendedPair& z) {
    // sin(z) / z tends to 1 at 0, where the division itself would give NaN.
    return z.re == 0 && z.im == 0 ? ExtendedPair{1, 0} : X87CDiv(P(std::sin(C(z))), z);
}

ExtendedPair X87CAcosh(const ExtendedPair& z) {
    // Multiplies the arc cosine by i, which swaps the parts and negates one. For 2 + 0i, the angle
    // 0 - 1.317i gives 1.317 + 0i.
    const Complex angle = std::acos(C(z));
    return {-angle.imag(), angle.real()};
}
// A real part of -0 becomes +0, which settles the side of the branch cut on the imaginary axis.
ExtendedPair X87CAtan(const ExtendedPair& z) { return P(std::atan(Complex(z.re == 0 ? 0 : z.re, z.im))); }

// ---- for compiled code

template <class T>
static T LoadValue(const char* from) {
    T value = 0;
    // memcpy accepts any alignment. For long double only the bytes that carry the value are
    // copied, not the padding.
    std::memcpy(&value, from, sizeof(T) == sizeof(long double) ? kExtendedSize : sizeof(T));
    return value;
}
template <class T>
static void StoreValue(T value, void* to) {
    std::memcpy(to, &value, sizeof(T) == sizeof(long double) ? kExtendedSize : sizeof(T));
}

template <class T>
static void Sum(const void* first, int32_t stride, int32_t count, void* result) {
    const auto* at = static_cast<const char*>(first);
    long double sum = 0;
    // stride counts bytes. The sum is rounded to T only at the end, so the floats 1e8, 1 and -1e8
    // give 1, not 0. A count of 0 or less gives 0.
    for (int32_t i = 0; i < count; i++, at += stride) sum += LoadValue<T>(at);
    StoreValue(static_cast<T>(sum), result);
}
void X87SumFloat32(const void* first, int32_t stride, int32_t count, void* sum) {
    Sum<float>(first, stride, count, sum);
}
void X87SumFloat64(const void* first, int32_t stride, int32_t count, void* sum) {
    Sum<double>(first, stride, count, sum);
}
void X87SumFloat80(const void* first, int32_t stride, int32_t count, void* sum) {
    Sum<long double>(first, stride, count, sum);
}

template <class T>
static void ConvertPair(ExtendedPair (*convert)(const ExtendedPair&), void* a, void* b) {
    // Both values are loaded before either is stored, since a and b also receive the result.
    const ExtendedPair result = convert({LoadValue<T>(static_cast<char*>(a)), LoadValue<T>(static_cast<char*>(b))});
    StoreValue(static_cast<T>(result.re), a);
    StoreValue(static_cast<T>(result.im), b);
}
void ToPolarFloat32(float* x, float* y) { ConvertPair<float>(X87ToPolar, x, y); }
void ToPolarFloat64(double* x, double* y) { ConvertPair<double>(X87ToPolar, x, y); }
void ToPolarFloat80(void* x, void* y) { ConvertPair<long double>(X87ToPolar, x, y); }
void FromPolarFloat32(float* r, float* theta) { ConvertPair<float>(X87FromPolar, r, theta); }
void FromPolarFloat64(double* r, double* theta) { ConvertPair<double>(X87FromPolar, r, theta); }
void FromPolarFloat80(void* r, void* theta) { ConvertPair<long double>(X87FromPolar, r, theta); }

// These compile an expression over x, or over a and b, for three precisions; it is evaluated in extended precision.
#define WRAPPER1(name, expression)                                                                    \
    static long double name(long double x) { return expression; }                                     \
    float name##Float32(float x) { return static_cast<float>(name(static_cast<long double>(x))); }    \
    double name##Float64(double x) { return static_cast<double>(name(static_cast<long double>(x))); } \
    long double name##Float80(long double x) { return name(x); }
#define WRAPPER2(name, expression)                                                                                 \
    static long double name(long double a, long double b) { return expression; }                                   \
    float name##Float32(float a, float b) { return static_cast<float>(name(static_cast<long double>(a), b)); }     \
    double name##Float64(double a, double b) { return static_cast<double>(name(static_cast<long double>(a), b)); } \
    long double name##Float80(long double a, long double b) { return name(a, b); }

// Logx takes the base first: a = 8 and b = 64 give 6 / 3 = 2. Atan2 takes the horizontal
// coordinate first, so its result is the angle of the point (a, b).
WRAPPER1(Log2, std::log2(x))
WRAPPER1(Log10, std::log10(x))
WRAPPER1(Ln, std::log(x))
WRAPPER1(Exp, std::exp(x))
WRAPPER1(Exp2, std::exp2(x))
WRAPPER1(Exp10, exp10l(x))
WRAPPER2(Logx, std::log2(b) / std::log2(a))
WRAPPER2(Pow, X87Pow(a, b))
WRAPPER2(Scale, X87Scale(a, b))
WRAPPER2(Atan2, std::atan2(b, a))
