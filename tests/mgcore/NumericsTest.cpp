/*
 * Checks conversion between number kinds and a few integer helpers against fixed values and
 * against a second way of computing them. Conversion works on untyped memory with a kind code for
 * each side, so the tests choose C++ types that fit the codes and compare values or raw bytes.
 * Conversions from reals round and pin to the range, while integers converted to integers keep
 * only their low bytes.
 */
#include "mgcore/Numerics.h"

#include <cmath>
#include <complex>
#include <cstring>

#include "DebugCapture.h"
#include "mgcore/FloatingPointSupport.h"

namespace {

template <class To, class From>
To Converted(int32_t from, From value, int32_t to) {
    // Starts as zero, so bytes that the conversion leaves alone are defined. The C++ types must
    // match the kind codes, as nothing here checks them.
    To result{};
    ConvertNum(from, &value, to, &result);
    return result;
}

TEST(NumericsTest, RealsAreRoundedAndPinned) {
    const double nan = NAN;
    // Ties go to the even neighbour: 2.5 gives 2 and 3.5 gives 4. Values out of range stop at the
    // nearest bound, so 65535.5 first rounds to 65536 and then becomes 65535. NaN gives the
    // largest value of the integer kind; for kNumU64 that reads as -1 in a signed variable.
    const struct { double from; int32_t to; int64_t expected; } cases[] = {
        {2.5, kNumI32, 2},          {3.5, kNumI32, 4},      {300.0, kNumI8, 127},           {-1.0, kNumU8, 0},
        {nan, kNumU16, 65535},      {nan, kNumI8, 127},     {-1e300, kNumI64, INT64_MIN},   {1e300, kNumI64, INT64_MAX},
        {-0.3, kNumU32, 0},         {0x1p63, kNumU64, INT64_MIN}, {nan, kNumU64, -1},       {65535.5, kNumU16, 65535},
    };
    for (const auto& c : cases) {
        int64_t result = 0;
        ConvertNum(kNumDouble, &c.from, c.to, &result);
        if (NumTypeClass(c.to) == kNumClassSigned) {
            // ConvertNum fills only the low bytes of the zeroed result. For an 8-bit kind the
            // value is shifted up by 56 and back down, which extends its sign; the shift up is
            // unsigned so that it cannot overflow.
            const int unused = 64 - 8 * NumTypeSize(c.to);
            result = static_cast<int64_t>(static_cast<uint64_t>(result) << unused) >> unused;
        }
        EXPECT_EQ(c.expected, result) << c.from << " to " << c.to;
    }
    // This value needs 63 bits, more than a double holds exactly, so a detour over double would
    // change it.
    EXPECT_EQ(INT64_MAX - 100, Converted<int64_t>(kNumExtended, static_cast<long double>(INT64_MAX - 100), kNumI64));
}

// What the processor converts itself rounds like the way over extended numbers.
TEST(NumericsTest, AllWaysGiveTheSame) {
    const double values[] = {0,
                             -0.0,
                             1,
                             -1,
                             0.5,
                             -1.5,
                             126.5,
                             127.5,
                             -128.5,
                             255.5,
                             65534.5,
                             1e10,
                             -1e10,
                             0x1p31 - 0.5,
                             0x1p53 + 2,
                             0x1p62 + 0x1p10,
                             0x1p63,
                             0x1.8p63,
                             0x1p64,
                             1e-310,
                             0x1.ffffffp127,
                             1e300,
                             INFINITY,
                             -INFINITY,
                             NAN};
    for (int32_t from = kNumI8; from <= kNumDouble; from++) {
        for (int32_t to = kNumI8; to <= kNumDouble; to++) {
            // Pairs of integer kinds are left out because they cut off high bytes, while the
            // reference way below pins.
            if (NumTypeClass(from) != kNumClassReal && NumTypeClass(to) != kNumClassReal) continue;
            uint8_t sources[std::size(values)][8] = {}, expected[std::size(values)][8] = {};
            for (size_t i = 0; i < std::size(values); i++) {
                // The test value is first stored in the source kind, so both ways start from the
                // same bytes, already rounded or pinned to what that kind can hold.
                X87StoreNumeric(from, {values[i], 0}, sources[i]);
                X87StoreNumeric(to, X87LoadNumeric(from, sources[i]), expected[i]);
                uint8_t made[8] = {};
                ConvertNum(from, sources[i], to, made);
                // All eight bytes are compared although many kinds are shorter: the rest is zero
                // on both sides, so a write past the destination's width fails too.
                EXPECT_EQ(0, std::memcmp(expected[i], made, 8)) << from << " to " << to << ": " << values[i];
            }
        }
    }
    const float few[] = {1.5f, -2, 300};
    uint8_t bytes[4] = {9, 9, 9, 9};
    // Three of the four bytes are converted, 1.5 to 2, -2 to 0 and 300 to 255. The fourth keeps
    // its 9, so the run stops at its count.
    ConvertNumRun(kNumSingle, few, kNumU8, bytes, 3);
    EXPECT_EQ(0, std::memcmp("\2\0\xFF\x09", bytes, 4));
}

TEST(NumericsTest, IntegersKeepTheirLowBytes) {
    // 200 has the same bits as 200 - 256 = -56. When widening, the source kind decides: the signed
    // -1 stays -1, the unsigned 4294967295 gets zeros on top.
    EXPECT_EQ(-56, Converted<int8_t>(kNumU8, uint8_t{200}, kNumI8));
    EXPECT_EQ(255, Converted<uint8_t>(kNumI32, -1, kNumU8));
    EXPECT_EQ(-1, Converted<int64_t>(kNumI8, int8_t{-1}, kNumI64));
    EXPECT_EQ(4294967295, Converted<int64_t>(kNumU32, 4294967295u, kNumI64));
}

TEST(NumericsTest, ComplexNumbersLoseOrGainTheirImaginaryPart) {
    using std::complex;
    EXPECT_EQ(1.5, Converted<double>(kNumComplexDouble, complex<double>(1.5, 2), kNumDouble));
    EXPECT_EQ(complex<float>(1.5f, 0), Converted<complex<float>>(kNumDouble, 1.5, kNumComplexSingle));
    EXPECT_EQ(complex<double>(1.5, 2), Converted<complex<double>>(kNumComplexSingle, complex<float>(1.5f, 2), 13 + 16));
}

TEST(NumericsTest, RefusesWhatIsNoNumber) {
    DebugCapture capture;
    int32_t from = 1, to = 7;
    ConvertNum(kNumI32, nullptr, kNumI32, &to);
    EXPECT_TRUE(capture.Has(4, "ConvertNum called with Empty Data"));
    ConvertNum(31, &from, kNumI32, &to);
    EXPECT_TRUE(capture.Has(4, "ConvertNum called with non-numeric"));
}

TEST(NumericsTest, IntegerArithmeticHasNoTraps) {
    // The positive counterpart of INT32_MIN does not fit in 32 bits, so it comes back unchanged.
    EXPECT_EQ(INT32_MIN, Abs(INT32_MIN));
    EXPECT_EQ(2, NonNegativeMod(-7, 3));
    EXPECT_EQ(2, NonNegativeMod(-7, -3));
    // A plain division of these two traps on x86, because the quotient does not fit. For the next
    // line, -1 + 2147483648 gives INT32_MAX.
    EXPECT_EQ(0, NonNegativeMod(INT32_MIN, -1));
    EXPECT_EQ(INT32_MAX, NonNegativeMod(-1, INT32_MIN));
}

TEST(NumericsTest, PinsBetweenBounds) {
    // If the bounds are reversed, the low one wins: 15 between 20 and 10 gives 20.
    const struct { int32_t value, low, high, expected; } cases[] = {{5, 10, 20, 10}, {25, 10, 20, 20},
    {15, 20, 10, 20}, {15, 10, 10, 10}};
    for (const auto& c : cases) EXPECT_EQ(c.expected, Pin(c.value, c.low, c.high));
}

}  // namespace
