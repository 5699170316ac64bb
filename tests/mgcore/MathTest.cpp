/*
 * Checks the arithmetic kernels that compiled code calls, for double, extended, complex and
 * integer operands. Most tests run a table of kernels and compare each result with a known value,
 * where signed zeros, NaN, infinities and huge or tiny operands matter most. Kernels take
 * pointers, so some tests also let a result overwrite its operand or pass null for a result nobody
 * wants. Ext and Value carry extended numbers between long double and the kernels' own type.
 */
#include <cmath>
#include <cstring>
#include <limits>

#include "mgcore/FloatingPointConstants.h"
#include "qxrt/Kernels.h"

namespace {

constexpr double kInf = std::numeric_limits<double>::infinity();
const double kNaN = FPConstDoubleNaN();  // its bits show as such: all ones

// Stricter than == for zeros, since 0 and -0 have different bytes, and looser for NaN, where any
// two match.
bool Same(double a, double b) { return std::memcmp(&a, &b, sizeof a) == 0 || (std::isnan(a) && std::isnan(b)); }
uint64_t Bits(double x) {
    uint64_t bits;
    std::memcpy(&bits, &x, sizeof bits);
    return bits;
}
QXExtended Ext(long double x) {
    QXExtended result;
    std::memcpy(&result, &x, sizeof result);
    return result;
}
// Starts from zero because QXExtended may not fill all bytes of a long double.
long double Value(const QXExtended& x) {
    long double result = 0;
    std::memcpy(&result, &x, sizeof x);
    return result;
}

TEST(MathTest, OneOperand) {
    // Ties round to even: 2.5 gives 2 and 3.5 gives 4. Since Same looks at the bits, -0.3 must
    // round to plus zero. The asinh and acosh of 1e200 fail if the operand is squared, and 1e-20
    // is lost if it is added to 1.
    const struct { const char* what; void (*kernel)(const double*, double*); double x, expected; } cases[] = {
        {"round", RTfRoundD, 2.5, 2}, {"round", RTfRoundD, 3.5, 4}, {"round", RTfRoundD, -2.5, -2},
        {"round", RTfRoundD, -0.3, 0}, {"round", RTfRoundD, 0x1p52 + 1, 0x1p52 + 1}, {"round", RTfRoundD, kNaN, kNaN},
        {"ln", RTfLognD, -0.0, -kInf}, {"sign", RTfSignD, -0.0, 0}, {"sign", RTfSignD, -5, -1},
        {"asinh", RTfAsinhD, 1e200, std::asinh(1e200)}, {"asinh", RTfAsinhD, 1e-20, 1e-20},
        {"atanh", RTfAtanhD, 1e-17, 1e-17}, {"atanh", RTfAtanhD, 1, kInf}, {"atanh", RTfAtanhD, 2, kNaN},
        {"acosh", RTfAcoshD, 1e200, std::acosh(1e200)}, {"acosh", RTfAcoshD, 0.5, kNaN}, {"sinc", RTfSincD, -0.0, 1},
        {"log2", RTfLog2D, 8, 3}, {"10^x", RTfPow10D, 2, 100}, {"2^x", RTfPow2D, -kInf, 0}, {"sec", RTfSecD, 0, 1},
        {"abs", RTfAbsD, -3, 3}, {"sqrt", RTfSqrtD, -1, kNaN}, {"expm1", RTfExpm1D, 1e-18, 1e-18},
        {"lnp1", RTfLognp1D, -1, -kInf},
    };
    for (const auto& c : cases) {
        double result;
        c.kernel(&c.x, &result);
        EXPECT_TRUE(Same(c.expected, result)) << c.what << ' ' << c.x << " is " << result;
    }
    double minus = -1, result;
    RTfLognD(&minus, &result);
    // A NaN made by the kernel must have all bits set, which Same would not notice.
    EXPECT_EQ(~uint64_t{0}, Bits(result));
    RTfSignD(&kNaN, &result);
    EXPECT_EQ(~uint64_t{0}, Bits(result));
    // 2^63 + 1 takes all 64 bits of the mantissa, so a detour through double would lose the 1.
    QXExtended odd = Ext(0x1p63L + 1);
    RTfRoundX(&odd, &odd);
    EXPECT_EQ(0x1p63L + 1, Value(odd));
}

TEST(MathTest, TwoOperands) {
    // rem takes the nearest quotient: 7 - 2 * 4 = -1. mod for double takes the sign of the
    // dividend, so -7 mod 3 is -1. angle takes x before y, so (0, 1) is a quarter turn. scale cuts
    // its exponent to a whole number: 3 * 2^2 = 12.
    const struct {
        const char* what; void (*kernel)(const double*, const double*, double*); double a, b, expected;
    } cases[] = {
        {"mod", RTfModD, -7, 3, -1}, {"rem", RTfRemD, 7, 4, -1}, {"log", RTfLogxD, 2, 8, 3},
        {"log", RTfLogxD, 5, 125, 3}, {"angle", RTfAtan2D, 0, 1, std::acos(0.0)}, {"scale", RTfiScaleD, 3, 2.9, 12},
        {"pow", RTfPowxD, -2, 3, -8}, {"sub", RTfSubD, 1, 3, -2},
    };
    for (const auto& c : cases) {
        double result;
        c.kernel(&c.a, &c.b, &result);
        EXPECT_TRUE(Same(c.expected, result)) << c.what << ' ' << result;
    }
    // Unlike the double kernel, mod for extended numbers rounds the quotient down: -7 + 3 * 3 = 2.
    // The operand 2^-63 is the smallest step above 1 and shows that add keeps full precision.
    const struct {
        const char* what; void (*kernel)(const QXExtended*, const QXExtended*, QXExtended*); long double a, b, expected;
    } extended[] = {
        {"mod", RTfModX, -7, 3, 2}, {"add", RTfAddX, 1, 0x1p-63L, 1 + 0x1p-63L}, {"sub", RTfSubX, 1, 3, -2},
        {"mul", RTfMulX, 3, 5, 15}, {"div", RTfDivX, 1, 4, 0.25L},
    };
    for (const auto& c : extended) {
        const QXExtended a = Ext(c.a), b = Ext(c.b);
        QXExtended result;
        c.kernel(&a, &b, &result);
        EXPECT_EQ(c.expected, Value(result)) << c.what;
    }
    // Compiled code asks whether the rest is zero by its bits.
    const QXExtended minusSix = Ext(-6), three = Ext(3);
    QXExtended rest;
    RTfModX(&minusSix, &three, &rest);
    // The rest of -6 by 3 must be plus zero, since minus zero would fail this test and pass for a
    // negative number in the next.
    EXPECT_EQ(1, RTfEQ0X(&rest));
    EXPECT_EQ(0, RTfLT0X(&rest));
}

TEST(MathTest, TestsOfExtendedNumbersLookAtTheBits) {
    // The extended comparisons go by bits, so minus zero is below zero and a NaN equals itself.
    // The double ones at the end follow the usual rules, where NaN equals nothing.
    const QXExtended minusZero = Ext(-0.0L), zero = Ext(0), nan = Ext(FPConstExtNaN()), one = Ext(1);
    EXPECT_EQ(1, RTfLT0X(&minusZero));
    EXPECT_EQ(0, RTfEQ0X(&minusZero));
    EXPECT_EQ(1, RTfGE0X(&nan));
    EXPECT_EQ(1, RTfEQX(&nan, &nan));
    EXPECT_EQ(1, RTfNEX(&zero, &minusZero));
    EXPECT_EQ(0, RTfGEX(&nan, &one));
    EXPECT_EQ(1, RTfLEX(&minusZero, &zero));
    EXPECT_EQ(1, RTfIsNanX(&nan));
    EXPECT_EQ(0, RTfEQD(&kNaN, &kNaN));
    EXPECT_EQ(1, RTfNE0D(&kNaN));
}

TEST(MathTest, MaximumAndMinimumKnowNoOrderForNaN) {
    const double one = 1, two = 2;
    double max, min;
    RTfMaxMinD(&one, &two, &max, &min);
    EXPECT_EQ(2, max);
    EXPECT_EQ(1, min);
    // The NaN stands once on each side, because a plain comparison would let one of the two orders
    // return the number.
    RTfMaxMinD(&one, &kNaN, &max, nullptr);
    RTfMaxMinD(&kNaN, &one, nullptr, &min);
    EXPECT_TRUE(std::isnan(max) && std::isnan(min));
    const QXExtended a = Ext(3), b = Ext(4);
    QXExtended top;
    RTfMaxMinX(&a, &b, &top, nullptr);
    EXPECT_EQ(4, Value(top));
}

TEST(MathTest, ResultsMayLieInTheOperandsPlace) {
    double x = 12, exponent;
    // 12 is 1.5 * 2^3. The mantissa goes where the operand was, so the kernel must be done with
    // the operand before it stores.
    RTfGetMantExpD(&x, &x, &exponent);
    EXPECT_EQ(1.5, x);
    EXPECT_EQ(3, exponent);
    double angle = 0, cosine;
    RTfSinCosD(&angle, &angle, &cosine);
    EXPECT_EQ(0, angle);
    EXPECT_EQ(1, cosine);
    RTfSinCosD(&angle, nullptr, &cosine);
}

TEST(MathTest, ComplexNumbers) {
    using Kernel = void (*)(const QXComplexD*, QXComplexD*);
    const double pi = FPConstPi();
    // At 400i the hyperbolic functions are about 1e173 and their squares overflow, yet tan must
    // still come out as i. The same holds for 1/z at 1e200. For 3 + 4i the reciprocal is (3 - 4i)
    // / 25. atan of (-0, 2) must give plus pi/2, so the sign of the zero does not choose the side.
    const struct { const char* what; Kernel kernel; QXComplexD z, expected; } cases[] = {
        {"sin", RTcSinD, {pi / 2, 0}, {1, 0}}, {"cos", RTcCosD, {0, 1}, {std::cosh(1), 0}},
        {"tan", RTcTanD, {1, 400}, {0, 1}}, {"cot", RTcCotD, {1, 400}, {0, -1}},
        {"asin", RTcAsinD, {2, 0}, {pi / 2, std::acosh(2)}}, {"acos", RTcAcosD, {2, 0}, {0, -std::acosh(2)}},
        {"asin", RTcAsinD, {1e10, 0}, {pi / 2, std::acosh(1e10)}},
        {"atan", RTcAtanD, {-0.0, 2}, {pi / 2, std::atanh(0.5)}},
        {"asinh", RTcAsinhD, {0, 2}, {std::acosh(2), pi / 2}}, {"acosh", RTcAcoshD, {2, 0}, {std::acosh(2), 0}},
        {"atanh", RTcAtanhD, {2, 0}, {std::atanh(0.5), pi / 2}}, {"sinh", RTcSinhD, {0, pi / 2}, {0, 1}},
        {"tanh", RTcTanhD, {400, 1}, {1, 0}}, {"1/z", RTcRecipD, {1e200, 0}, {1e-200, 0}},
        {"1/z", RTcRecipD, {3, 4}, {0.12, -0.16}}, {"sinc", RTcSincD, {0, 0}, {1, 0}},
        {"sinc", RTcSincD, {1e-200, 0}, {1, 0}},
    };
    for (const auto& c : cases) {
        QXComplexD result;
        c.kernel(&c.z, &result);
        EXPECT_NEAR(c.expected.re, result.re, 1e-14) << c.what;
        EXPECT_NEAR(c.expected.im, result.im, 1e-14) << c.what;
    }
    const QXComplexD infinite = {kInf, 0}, two = {2, 0}, i = {0, 1};
    QXComplexD product;
    RTcMulD(&infinite, &two, &product);
    // The textbook formula would compute infinity * 0 for the imaginary part and give NaN; the
    // expected result is a clean zero.
    EXPECT_TRUE(Same(kInf, product.re) && Same(0, product.im));
    RTcMulD(&i, &i, &product);
    EXPECT_EQ(-1, product.re);
    const QXComplexX x = {Ext(1), Ext(2)};
    QXComplexX sum;
    RTcAddX(&x, &x, &sum);
    // The result overwrites the first operand, so both parts must be computed before either is
    // stored: 2 - 8 = -6 and 4 + 4 = 8.
    RTcMulX(&sum, &x, &sum);  // (2 + 4i)(1 + 2i)
    EXPECT_EQ(-6, Value(sum.re));
    EXPECT_EQ(8, Value(sum.im));
}

TEST(MathTest, IntegerDivisionRoundsDown) {
    // -7 / 2 rounds down to -4, which leaves -7 + 8 = 1; the rest takes the divisor's sign. A zero
    // divisor gives quotient 0 and the dividend as rest. INT64_MIN / -1 doesn't fit and must come
    // back as INT64_MIN, though the processor's own division may trap there.
    const struct { int64_t x, y, quotient, remainder; } cases[] = {
        {-7, 2, -4, 1}, {7, -2, -4, -1}, {7, 0, 0, 7}, {INT64_MIN, -1, INT64_MIN, 0}, {-6, 2, -3, 0}, {-6, -1, 6, 0},
    };
    for (const auto& c : cases) {
        int64_t quotient, remainder;
        EXPECT_EQ(c.quotient, RTQRemiQ(&c.x, &c.y, &quotient, &remainder));
        EXPECT_EQ(c.quotient, quotient);
        EXPECT_EQ(c.remainder, remainder);
        RTQRemiQ(&c.x, &c.y, nullptr, nullptr);
    }
    // 2^64 - 1 ends in the digit 5; read as signed it would be -1 and leave 9.
    const uint64_t x = ~uint64_t{0}, y = 10, zero = 0;
    uint64_t quotient, remainder;
    RTQRemuQ(&x, &y, &quotient, &remainder);
    EXPECT_EQ(5u, remainder);
    RTQRemuQ(&x, &zero, &quotient, &remainder);
    EXPECT_EQ(x, remainder);
}

}  // namespace
