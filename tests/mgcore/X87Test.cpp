/*
 * Checks the extended-precision routines as ordinary functions and through entry points that take
 * their operands on the x87 register stack. Tables pair calls with expected results, compared byte
 * by byte where NaN and the sign of zero matter. For the stack routines an assembly helper loads
 * the registers, calls the routine and stores what it left, because C++ cannot pass arguments that
 * way.
 */
#include "mgcore/X87.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "mgcore/FloatingPointConstants.h"
#include "mgcore/X87Stack.h"

namespace {

// Comparing bytes lets NaN equal itself and tells -0 from 0, both unlike ==. Only kExtendedSize
// bytes count, as a long double can have padding behind its value.
bool Same(long double a, long double b) { return std::memcmp(&a, &b, kExtendedSize) == 0; }
const long double kInf = FPConstExtPosInf(), kNaN = FPConstExtNaN();

TEST(X87Test, HasItsOwnRulesForSpecialValues) {
    // The exponent of X87Scale is cut to a whole number, so 3 * 2^2.9 is 3 * 4 = 12. The modulus
    // takes the sign of the divisor: -7 - 3 * floor(-7 / 3) = -7 + 9 = 2.
    const struct { const char* what; long double result, expected; } cases[] = {
        {"(-8)^(1/3)", X87Pow(-8, 1 / 3.0L), kNaN}, {"(-2)^3", X87Pow(-2, 3), -8},
        {"(-2)^(2^40)", X87Pow(-2, 0x1p40L), kNaN}, {"0^-1", X87Pow(0, -1), kInf}, {"(-0)^3", X87Pow(-0.0L, 3), 0},
        {"0^NaN", X87Pow(0, kNaN), kNaN}, {"1^inf", X87Pow(1, kInf), kNaN}, {"inf^0", X87Pow(kInf, 0), kNaN},
        {"5^0", X87Pow(5, 0), 1}, {"2^0.5", X87Pow(2, 0.5L), std::sqrt(2.0L)}, {"acosh 0.5", X87Acosh(0.5L), kNaN},
        {"atanh 1", X87Atanh(1), kInf}, {"atanh -1", X87Atanh(-1), -kInf}, {"atanh 2", X87Atanh(2), kNaN},
        {"asinh -0", X87Asinh(-0.0L), 0}, {"3 * 2^2.9", X87Scale(3, 2.9L), 12}, {"3 * 2^-inf", X87Scale(3, -kInf), 0},
        {"1 * 2^1e30", X87Scale(1, 1e30L), kInf}, {"-7 mod 3", X87FloorMod(-7, 3), 2},
        {"7 mod -3", X87FloorMod(7, -3), -2}, {"1e30 mod 3", X87FloorMod(1e30L, 3), std::fmod(1e30L, 3.0L)},
    };
    for (const auto& c : cases) EXPECT_TRUE(Same(c.expected, c.result)) << c.what << " is " << c.result;
}

TEST(X87Test, ConvertsPolarCoordinates) {
    const long double quarter = std::acos(0.0L);
    // 1e3000 squared would exceed the extended range, which ends near 1.2e4932, so the radius
    // cannot come from a plain root of squares.
    const struct { ExtendedPair z, polar; } cases[] = {
        {{0, -0.0L}, {-0.0L, -0.0L}}, {{0, -3}, {3, -quarter}}, {{-1, 0}, {1, 2 * quarter}}, {{1e3000L, 0},
        {1e3000L, 0}}, {{kNaN, 1}, {kNaN, kNaN}},
    };
    for (const auto& c : cases) {
        const ExtendedPair polar = X87ToPolar(c.z);
        EXPECT_TRUE(Same(c.polar.re, polar.re)) << c.z.re << ' ' << c.z.im << ": " << polar.re;
        EXPECT_TRUE(Same(c.polar.im, polar.im)) << c.z.re << ' ' << c.z.im << ": " << polar.im;
    }
    const ExtendedPair far = X87FromPolar({kInf, 0});
    EXPECT_TRUE(Same(kInf, far.re) && Same(0, far.im));
    float x = 3, y = 4;
    ToPolarFloat32(&x, &y);
    EXPECT_EQ(5, x);
    FromPolarFloat32(&x, &y);
    EXPECT_FLOAT_EQ(3, x);
}

TEST(X87Test, DividesBeyondTheRangeOfSquares) {
    EXPECT_LT(std::fabs(X87CRecip({1e4000L, 0}).re * 1e4000L - 1), 1e-18L);
    EXPECT_FLOAT_EQ(1, static_cast<float>(X87CSinc({1e-4000L, 1e-4000L}).re));
    // (5 + 5i)(1 - 2i) / 5 = (15 - 5i) / 5 = 3 - i.
    const ExtendedPair quotient = X87CDiv({5, 5}, {1, 2});
    EXPECT_EQ(3, quotient.re);
    EXPECT_EQ(-1, quotient.im);
}

TEST(X87Test, SumsInExtendedPrecision) {
    // Doubles near 1e17 are 16 apart, so adding in double would lose the 1. The stride skips the
    // column of nines, and the 7 in sum must not count.
    const struct { double value, other; } rows[] = {{1e17, 9}, {1, 9}, {-1e17, 9}};
    double sum = 7;
    X87SumFloat64(rows, sizeof rows[0], 3, &sum);
    EXPECT_EQ(1, sum);
    X87SumFloat64(rows, 8, 0, &sum);
    EXPECT_EQ(0, sum);
}

// What compiled code does: pushes numbers (the first ends up on top), calls the routine and pops its results. Answers
// whether the routine changed one of the registers that it must leave alone.
extern "C" uint64_t CallWithStack(void (*routine)(), long double* registers, int64_t pushed, int64_t popped);
// The numbers are loaded from the last to the first; fldt leaves the flags alone, so jnz still
// tests the subtraction. Both counts must be at least 1, as each loop tests after its first pass.
// Five pushes on top of the return address align the stack to 16 bytes for the call, which is what
// %r14 is pushed for. The registers get known values that are XORed out afterwards, so %rax ends
// as 0 only if none of them changed.
asm(R"(
    .text
CallWithStack:
    push %rbx
    push %rbp
    push %r12
    push %r13
    push %r14
    mov %rdi, %rbx
    mov %rsi, %r12
    mov %rcx, %r13
    shl $4, %rdx
1:  sub $16, %rdx
    fldt (%r12, %rdx)
    jnz 1b
    mov $1, %ecx
    mov $2, %edx
    mov $3, %esi
    mov $4, %edi
    mov $5, %r8d
    mov $6, %r9d
    mov $7, %r10d
    movq %r10, %xmm7
    call *%rbx
    movq %xmm7, %rax
    xor %r10, %rax
    xor $1, %rcx
    xor $2, %rdx
    xor $3, %rsi
    xor $4, %rdi
    xor $5, %r8
    xor $6, %r9
    xor $7, %r10
    or %rcx, %rax
    or %rdx, %rax
    or %rsi, %rax
    or %rdi, %rax
    or %r8, %rax
    or %r9, %rax
    or %r10, %rax
2:  fstpt (%r12)
    add $16, %r12
    dec %r13
    jnz 2b
    pop %r14
    pop %r13
    pop %r12
    pop %rbp
    pop %rbx
    ret
)");

TEST(X87StackTest, RoutinesReplaceTheirOperandsAlone) {
    // The first number is the top of the stack, and numbers below the operands must come back: div
    // takes 1 + 2i from the top and 5 + 5i beneath it, leaves 3 - i and keeps the 7. With six
    // numbers loaded, two of the eight registers remain for the routine's own work.
    const struct {
        const char* what; void (*routine)(); int64_t pushed, popped; long double before[6], after[6];
    } cases[] = {
        {"sinh", X87StackSinh, 2, 2, {0, 5}, {0, 5}},
        {"lnp1", X87StackLnp1, 3, 3, {0, 5, 6}, {0, 5, 6}},
        {"pow", X87StackPow, 3, 2, {2, 10, 5}, {1024, 5}},
        {"recip", X87StackCRecip, 3, 3, {0, 2, 5}, {0, -0.5L, 5}},
        {"div", X87StackCDiv, 5, 3, {1, 2, 5, 5, 7}, {3, -1, 7}},
        {"sincos", X87StackCSinCos, 3, 5, {0, 0, 7}, {1, -0.0L, 0, 0, 7}},
        {"acos", X87StackCAcos, 2, 2, {1, 0}, {0, -0.0L}},
        {"a full stack", X87StackCosh, 6, 6, {0, 2, 3, 4, 5, 6}, {1, 2, 3, 4, 5, 6}},
    };
    for (const auto& c : cases) {
        alignas(16) long double registers[6];
        std::copy(c.before, c.before + 6, registers);
        EXPECT_EQ(0u, CallWithStack(c.routine, registers, c.pushed, c.popped)) << c.what;
        for (int64_t i = 0; i < c.popped; i++)
            EXPECT_TRUE(Same(c.after[i], registers[i])) << c.what << ' ' << i << ": " << registers[i];
    }
}

}  // namespace
