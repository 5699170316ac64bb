/*
 * Divides fixed-point numbers, takes their square roots and turns floating-point values into them.
 * 64-bit patterns come and go as a high and a low word, and the exponent of a result is the power
 * of two that its lowest bit stands for. Divisions and roots work in wider integers and store the
 * low 64 bits, a word for what lies above them and a word for what was cut off below; applying
 * that last word is left to the caller. Conversions do their own rounding: they try a short way in
 * double arithmetic first and go through FXP when it declines.
 */
#include "qxrt/FixedPoint.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <limits>

#include "FixedPoint/FXP.h"
#include "data/VarBitVector.h"
#include "mgcore/DebugStream.h"

namespace {

using UInt128 = unsigned __int128;

uint64_t Join(uint32_t high, uint32_t low) {
    return uint64_t{high} << 32 | low;
}
void Split(uint64_t value, uint32_t* high, uint32_t* low) {
    *high = static_cast<uint32_t>(value >> 32);
    *low = static_cast<uint32_t>(value);
}

struct Operand {
    uint64_t bits;  // sign-extended when they are signed
    int32_t exponent;
    bool isSigned;
    bool IsNegative() const { return isSigned && static_cast<int64_t>(bits) < 0; }
    // Negating the unsigned bits works for the lowest signed number, too: -2^63 gives 2^63, which
    // still fits.
    uint64_t Magnitude() const { return IsNegative() ? -bits : bits; }
};
// A signed word is widened through int32_t, so that 0xFFFFFFFE becomes -2 when signed and stays
// 4294967294 otherwise. A signed 16-bit divisor must therefore arrive sign-extended to 32 bits.
Operand Word(uint32_t bits, int32_t exponent, int32_t isSigned) {
    return {isSigned ? static_cast<uint64_t>(static_cast<int32_t>(bits)) : bits, exponent, isSigned != 0};
}

// Where a division puts its result, and the exponent wanted for the lowest bit. Divide calls Store
// once, on either of its ways out.
struct Quotient {
    uint32_t *overflow, *high, *low;
    int32_t exponent;
    uint32_t* rounding;
    void Store(uint32_t above, uint64_t bits, uint32_t rest) const {
        *overflow = above;
        Split(bits, high, low);
        *rounding = rest;
    }
};

// The last digits of a quotient. The bits of digits that are pushed out at the top are collected in one word.
template <int32_t digitBits, int32_t digits>
class Digits {
public:
    void Push(uint64_t digit) {
        // Both halves of the top digit are merged into one word before the digits move up, so that
        // a set bit stays known when its place is lost.
        m_lost |= static_cast<uint32_t>(m_digits[digits - 1]) | static_cast<uint32_t>(m_digits[digits - 1] >> 32);
        std::copy_backward(m_digits, m_digits + digits - 1, m_digits + digits);
        m_digits[0] = digit;
    }
    // Drops the lowest bits. Bit 31 of the result is the highest one dropped, bit 1 tells whether any other was set.
    uint32_t Drop(int64_t count) {
        uint32_t dropped = 0;
        // Whole digits go first, which leaves 1 to digitBits bits for the shift below. What is
        // dropped here lies under the highest bit dropped, so it sets bit 1 alone.
        for (; count > digitBits; count -= digitBits) {
            if (m_digits[0]) dropped = 2;
            std::copy(m_digits + 1, m_digits + digits, m_digits);
            m_digits[digits - 1] = 0;
            if (IsZero()) return dropped;
        }
        if (count == 0) return dropped;
        // For a count of 3 and a digit that ends in 101, first is binary 100: the upper 1 sets bit
        // 31 and the lower one bit 1.
        const uint64_t first = uint64_t{1} << (count - 1);
        if (m_digits[0] & (first - 1)) dropped = 2;
        if (m_digits[0] & first) dropped |= 0x80000000;
        for (int32_t i = 0; i < digits; i++) {
            // The next digit supplies the bits that move in at the top. It is still unshifted,
            // because the loop goes upwards.
            const UInt128 pair = m_digits[i] | UInt128{i + 1 < digits ? m_digits[i + 1] : 0} << digitBits;
            m_digits[i] = static_cast<uint64_t>(pair >> count) & kDigitMask;
        }
        return dropped;
    }
    uint64_t Low64() const {
        uint64_t bits = 0;
        for (int32_t i = 0; i < kInResult; i++) bits |= m_digits[i] << i * digitBits % 64;
        return bits;
    }
    uint32_t Above() const {
        uint64_t above = m_lost;
        for (int32_t i = kInResult; i < digits; i++) above |= m_digits[i];
        // With 16-bit digits the bits above the result are returned as they stand, merged with the
        // lost ones; wider digits give just 1 or 0.
        return digitBits == 16 ? static_cast<uint32_t>(above) : above != 0;
    }

private:
    static constexpr int32_t kInResult = 64 / digitBits;
    static constexpr uint64_t kDigitMask = ~uint64_t{0} >> (64 - digitBits);
    bool IsZero() const {
        return std::all_of(m_digits, m_digits + digits, [](uint64_t digit) { return digit == 0; });
    }
    uint64_t m_digits[digits] = {};  // the lowest digit first
    uint32_t m_lost = 0;
};

// Long division in digits: each step brings down as many bits of the dividend as a digit has, and zeros behind its end.
// It goes on until no digit of the quotient is missing.
template <int32_t digitBits, int32_t digits, int32_t dividendBits>
void Divide(const Operand& dividend, const Operand& divisor, const Quotient& out) {
    // Without a divisor the overflow word takes the sign of the dividend: the top word of a
    // negative one, or else 0x7FFFFFFF. The other words are zero.
    if (divisor.bits == 0) {
        constexpr int32_t kTop = dividendBits == 32 ? 0 : 32;
        return out.Store(dividend.IsNegative() ? static_cast<uint32_t>(dividend.bits >> kTop) : 0x7FFFFFFF, 0, 0);
    }
    // Just the low digitBits bits of the divisor count. A remainder is then below 2^digitBits, and
    // so is each digit of the quotient. A divisor of 0x10000 becomes 0 here when digits have 16
    // bits; after the warning its quotient consists of zero digits.
    const uint64_t by = divisor.Magnitude() & ~uint64_t{0} >> (64 - digitBits);
    if (by == 0) DbgMsg(kDWarnInternal) << "Division by zero!";

    // A dividend of one digit starts with an empty one.
    constexpr int32_t kSteps = std::max(2, dividendBits / digitBits);
    // The dividend starts at the top of the 128 bits. With 64-bit digits it stays in the lower
    // half instead, and the first step brings down zeros.
    UInt128 left = UInt128{dividend.Magnitude()} << (128 - (digitBits == 64 ? 128 : dividendBits));
    // After kSteps digits this has fallen to the difference of the two exponents, that of an
    // integer quotient.
    int64_t exponent = int64_t{dividend.exponent} + kSteps * digitBits - divisor.exponent;
    Digits<digitBits, digits> quotient;
    uint64_t remainder = 0;
    // For 7 / 2 in 16-bit digits, exponents 0 and a wanted exponent of -1, two steps give the
    // digits 0 and 3 with remainder 1. A third gives 0x8000 at exponent -16. Dropping 15 bits
    // leaves 7, which is 3.5 counted in halves.
    for (int32_t step = 0; step < kSteps || exponent > out.exponent; step++, exponent -= digitBits) {
        const UInt128 part = UInt128{remainder} << digitBits | left >> (128 - digitBits);
        left <<= digitBits;
        const auto digit = by ? static_cast<uint64_t>(part / by) : 0;
        quotient.Push(digit);
        remainder = by ? static_cast<uint64_t>(part) - digit * by : 0;
    }

    // Bit 31 stands for one half of the result's lowest bit, and lower bits tell that more
    // follows. When the last digit ends right at the wanted exponent, the remainder is compared
    // with the rest of the divisor: below half gives 0x7FFFFFFF, half 0x80000000, more 0x80000001.
    // Doubling the remainder instead could overflow.
    uint32_t rounding = 0;
    if (const int64_t excess = out.exponent - exponent)
        rounding = quotient.Drop(excess) | (remainder != 0);
    else if (remainder)
        rounding = remainder < by - remainder ? 0x7FFFFFFF : 0x80000000 + (remainder > by - remainder);

    uint64_t bits = quotient.Low64();
    uint32_t above = quotient.Above();
    // Negates the three parts as one long number, from the lowest up; a carry goes on only when
    // the parts below became zero. -7 / 2 at exponent 0 has magnitude 3 and rounding 0x80000000,
    // and becomes -4 with the same rounding: -4 plus a half.
    if (dividend.IsNegative() != divisor.IsNegative()) {
        rounding = -rounding;
        bits = ~bits + (rounding == 0);
        above = ~above + (rounding == 0 && bits == 0);
    }
    out.Store(above, bits, rounding);
}

}  // namespace

void RTFXPDiv32by16(uint32_t dividend, int32_t dividendExponent, int32_t dividendSigned, uint32_t divisor,
                    int32_t divisorExponent, int32_t divisorSigned, uint32_t* overflow, uint32_t* high, uint32_t* low,
                    int32_t quotientExponent, uint32_t* rounding) {
    // Five digits hold the 64 bits of the result and one digit above, from which the last shift
    // fills the top.
    Divide<16, 5, 32>(Word(dividend, dividendExponent, dividendSigned), Word(divisor, divisorExponent, divisorSigned),
                      {overflow, high, low, quotientExponent, rounding});
}

void RTFXPDiv64by32(uint32_t dividendHigh, uint32_t dividendLow, int32_t dividendExponent, int32_t dividendSigned,
                    uint32_t divisor, int32_t divisorExponent, int32_t divisorSigned, uint32_t* overflow,
                    uint32_t* high, uint32_t* low, int32_t quotientExponent, uint32_t* rounding) {
    Divide<32, 3, 64>({Join(dividendHigh, dividendLow), dividendExponent, dividendSigned != 0},
                      Word(divisor, divisorExponent, divisorSigned), {overflow, high, low, quotientExponent, rounding});
}

void RTFXPDiv64by64(uint32_t dividendHigh, uint32_t dividendLow, int32_t dividendExponent, int32_t dividendSigned,
                    uint32_t divisorHigh, uint32_t divisorLow, int32_t divisorExponent, int32_t divisorSigned,
                    uint32_t* overflow, uint32_t* high, uint32_t* low, int32_t quotientExponent, uint32_t* rounding) {
    Divide<64, 3, 64>({Join(dividendHigh, dividendLow), dividendExponent, dividendSigned != 0},
                      {Join(divisorHigh, divisorLow), divisorExponent, divisorSigned != 0},
                      {overflow, high, low, quotientExponent, rounding});
}

namespace {

struct SqrtInput {
    UInt128 bits;  // the next pair is on top
    // Zeros move in from below, so reading past the end of the number goes on with zero pairs.
    uint32_t NextPair() {
        const auto pair = static_cast<uint32_t>(bits >> 126);
        bits <<= 2;
        return pair;
    }
};
struct Root {
    uint64_t low;
    bool above;  // whether there are bits above the 64 low ones
    bool extra;  // one more bit below them
    bool inexact;
};

// Takes up to 64 steps at once. The last bit of the processor's root may be wrong.
Root ShortRoot(SqrtInput input, int32_t steps) {
    // The integer root of square has one bit for each step, and rest matters only for whether the
    // root is exact. 64 steps use up the whole input, and a shift by 128 would be undefined.
    const UInt128 square = input.bits >> (128 - 2 * steps), rest = steps < 64 ? input.bits << 2 * steps : 0;
    if (steps <= 50) {            // the root of a double is at most one off
        constexpr int kLow = 62;  // signed numbers convert in one instruction
        const auto above = static_cast<int64_t>(square >> kLow),
                   below = static_cast<int64_t>(static_cast<uint64_t>(square) & ((uint64_t{1} << kLow) - 1));
        auto root = static_cast<uint64_t>(
            static_cast<int64_t>(std::sqrt(static_cast<double>(above) * 0x1p62 + static_cast<double>(below))));
        // Exact squares in 128 bits settle the last place in both directions. For the number 2 and
        // four steps, square is 128 and the root 11, as 121 fits and 144 does not.
        root -= UInt128{root} * root > square;
        root += UInt128{root + 1} * (root + 1) <= square;
        // The last step made the rounding bit, so 11 is split into 5 and a set extra bit.
        return {root >> 1, false, (root & 1) != 0, UInt128{root} * root != square || rest != 0};
    }
    const long double estimate = std::sqrt(static_cast<long double>(square));
    // The estimate can round up to 2^64, which has no place in 64 bits. The upward loop stops at
    // UINT64_MAX for a like reason: the next square would overflow.
    uint64_t root = estimate < 0x1p64L ? static_cast<uint64_t>(estimate) : UINT64_MAX;
    while (UInt128{root} * root > square) root--;
    while (root < UINT64_MAX && (UInt128{root} + 1) * (UInt128{root} + 1) <= square) root++;
    return {root >> 1, false, (root & 1) != 0, UInt128{root} * root != square || rest != 0};
}

// Works bit by bit in the caller's memory, for roots of any length: each pair of bits of the input gives one of the
// root.
Root LongRoot(SqrtInput input, int32_t steps, uint32_t* workArea) {
    // The remainder is at most twice the root and takes in two more bits before it is compared,
    // hence two bits more than there are steps. The four numbers lie one after another in the work
    // area.
    const auto bits = static_cast<uint32_t>(steps) + 2, words = (bits + 31) / 32;
    VarBitVector root(workArea, bits), remainder(workArea + words, bits), trial(workArea + 2 * words, bits),
        above(workArea + 3 * words, bits);
    for (; steps > 0; steps--) {
        const uint32_t pair = input.NextPair();
        remainder <<= 2;
        remainder.SetBit(1, pair >> 1);
        remainder.SetBit(0, pair & 1);
        // Appending a 1 to root r adds 4r + 1 to its square, so trial has to be built before the
        // root moves. For the number 2 the remainders 2, 4, 16 and 28 meet the trials 1, 5, 9 and
        // 21, which gives the bits 1011, or 11.
        trial = root;
        trial <<= 2;
        trial.SetBit(0, true);
        const bool fits = !(remainder < trial);
        if (fits) VarBitVector::Subtract(remainder, trial, remainder);
        root <<= 1;
        root.SetBit(0, fits);
    }
    const bool extra = root.GetBit(0);
    root >>= 1;
    above = root;
    above >>= 64;
    return {root.Low64(), !above.IsZero(), extra, !remainder.IsZero() || input.bits != 0};
}

}  // namespace

void RTFXPSqrt(uint32_t high, uint32_t low, int32_t lowest, int32_t highest, uint32_t* overflow, uint32_t* resultHigh,
               uint32_t* resultLow, int32_t resultExponent, uint32_t* rounding, uint32_t* workArea, int32_t workBytes) {
    // The input bits of exponents 2k and 2k + 1 give the root bit of exponent k. This counts the
    // root bits down to resultExponent: highest 1 and resultExponent -2 make 3, for 1, 1/2 and
    // 1/4.
    const int64_t bits = ((int64_t{highest} + 2) >> 1) - resultExponent;
    if (bits < 0) {
        *overflow = *resultHigh = *resultLow = *rounding = 0;
        return;
    }
    // LongRoot needs four numbers of bits + 3 bits in whole words, so 64 bits take 3 * 16 = 48
    // bytes. Short roots have to pass, too, though they leave the area alone. On failure nothing
    // is stored.
    if (workBytes < (bits + 3 + 31) / 32 * 16) {
        DbgMsg(kDWarnInternal) << "No enough memory in the VI data space for sqrt";
        return;
    }
    // The number has this many bits; whatever stands above them in the two words is masked off.
    const int64_t width = std::clamp<int64_t>(int64_t{highest} - lowest + 1, 1, 64);
    const UInt128 value = Join(high, low) & ~uint64_t{0} >> (64 - width);
    const SqrtInput input = {value << (128 - width - !(highest & 1))};  // pairs end at even exponents
    // One step more than the result has bits, for the rounding bit.
    const auto steps = static_cast<int32_t>(bits) + 1;
    const Root root = steps <= 64 ? ShortRoot(input, steps) : LongRoot(input, steps, workArea);
    *overflow = root.above;
    // For the number 2 with resultExponent -2 this stores 5, that is 1.25. Its rounding word is
    // 0xC0000000: the next bit is set, and more follows.
    Split(root.low, resultHigh, resultLow);
    *rounding = (root.extra ? 0x80000000 : 0) | (root.inexact ? 0x40000000 : 0);
}

static void StoreFixed(const FXP& value, bool overflowed, uint32_t* high, uint32_t* low, uint8_t* overflow) {
    Split(value.Bits(), high, low);
    if (overflow) *overflow = overflowed;
}

// A short way for most numbers: a double has room for all bits of the result, and tells how the rest rounds. False: the
// number needs the long way.
static bool ConvertQuickly(double value, int32_t wordLength, int32_t integerWordLength, bool isSigned,
                           QuantizationMode rounding, int64_t* bits) {
    const int64_t fraction = int64_t{wordLength} - integerWordLength;
    // Up to 50 bits leave room for a fraction in the 53 bits of a double. The limit on fraction
    // keeps the exponent field built below in its normal range.
    if (wordLength < 1 || wordLength > 50 || fraction < 0 || fraction > 1000) return false;
    // Multiplying by a power of two that is not below 1 is exact, or gives an infinity that the
    // range test refuses.
    const double scaled = value * std::bit_cast<double>(static_cast<uint64_t>(1023 + fraction) << 52);
    const auto top = static_cast<double>(int64_t{1} << (wordLength - isSigned));
    // The upper limit is one lower than the range, so that rounding up cannot leave it.
    if (!(scaled < top - 1 && scaled >= (isSigned ? -top : 0))) return false;  // false for NaN, too
    // The cast cuts towards zero, so negative fractions need one more step down: -2.5 gives -2,
    // then -3 with a rest of 0.5.
    auto down = static_cast<int64_t>(scaled);
    down -= static_cast<double>(down) > scaled;
    const double rest = scaled - static_cast<double>(down);
    // Each mode decides whether to go up from the floor. 3.3 with 8 bits, 4 of them integer,
    // scales to 52.8; rounding half up makes 53, which is 3.3125.
    switch (rounding) {
        case QuantizationMode::Truncate:
        case QuantizationMode::RoundTowardNegInf:
            break;
        case QuantizationMode::RoundHalfUp:
            down += rest >= 0.5;
            break;
        case QuantizationMode::RoundHalfEven:
            down += rest > 0.5 || (rest == 0.5 && (down & 1));
            break;
        case QuantizationMode::RoundTowardZero:
            down += value < 0 && rest > 0;
            break;
        case QuantizationMode::RoundTowardPosInf:
            down += rest > 0;
            break;
        default:
            return false;
    }
    *bits = down;
    return true;
}

void RTFXPFloat64ToFXP(uint32_t* high, uint32_t* low, uint8_t* overflow, int32_t wordLength, int32_t integerWordLength,
                       int32_t isSigned, int32_t overflowMode, int32_t quantizationMode, double value) {
    if (int64_t bits; ConvertQuickly(value, wordLength, integerWordLength, isSigned != 0,
                                     static_cast<QuantizationMode>(quantizationMode), &bits)) {
        Split(static_cast<uint64_t>(bits), high, low);
        if (overflow) *overflow = 0;
        return;
    }
    // NaN is converted as positive infinity. Infinities replace both modes of the caller and are
    // reported as an overflow whatever the conversion says.
    if (std::isnan(value)) value = std::numeric_limits<double>::infinity();
    auto onOverflow = static_cast<OverflowMode>(overflowMode);
    auto rounding = static_cast<QuantizationMode>(quantizationMode);
    const bool infinite = std::isinf(value);
    if (infinite) {
        onOverflow = kSaturate;
        rounding = value < 0 ? QuantizationMode::RoundTowardNegInf : QuantizationMode::RoundTowardPosInf;
    }
    bool overflowed = false;
    const FXP fixed = FXP::FromDouble(value).Convert(wordLength, integerWordLength, isSigned != 0, onOverflow, rounding,
                                                     nullptr, nullptr, &overflowed);
    StoreFixed(fixed, infinite || overflowed, high, low, overflow);
}

void RTFXPFloat32ToFXP(uint32_t* high, uint32_t* low, uint8_t* overflow, int32_t wordLength, int32_t integerWordLength,
                       int32_t isSigned, int32_t overflowMode, int32_t quantizationMode, float value) {
    // Each float has an exact double, so widening adds no second rounding.
    RTFXPFloat64ToFXP(high, low, overflow, wordLength, integerWordLength, isSigned, overflowMode, quantizationMode,
                      value);
}

void RTFXPFloatExtToFXP(const void* value, uint32_t* high, uint32_t* low, uint8_t* overflow, int32_t wordLength,
                        int32_t integerWordLength, int32_t isSigned, int32_t overflowMode, int32_t quantizationMode) {
    constexpr int32_t kBias = 16383, kSpecial = 0x7FFF;
    struct {
        uint64_t significand;
        uint16_t exponent;  // with the sign in its top bit
    } x;
    // The number has 10 bytes, while the struct may be padded to more; reading its full size would
    // go past the source.
    std::memcpy(&x, value, 10);
    const bool negative = x.exponent >> 15;
    const int32_t exponent = x.exponent & kSpecial;
    if (exponent == kSpecial) {
        // The top bit of the significand is its integer part, so it is shifted out before the
        // fraction is tested. The sign of a NaN is ignored.
        const bool isNaN = x.significand << 1 != 0;
        const double infinity = std::numeric_limits<double>::infinity();
        return RTFXPFloat64ToFXP(high, low, overflow, wordLength, integerWordLength, isSigned, overflowMode,
                                 quantizationMode, negative && !isNaN ? -infinity : infinity);
    }
    bool overflowed = false;
    // The significand counts as an integer, hence the 63. For 1.0 it is 2^63 with exponent 16383,
    // which gives 2^63 * 2^-63. An exponent field of 0 has the same scale as 1.
    const FXP fixed = FXP::FromReal(negative, x.significand, std::max(exponent, 1) - kBias - 63, wordLength,
                                    integerWordLength, isSigned != 0, static_cast<OverflowMode>(overflowMode),
                                    static_cast<QuantizationMode>(quantizationMode), &overflowed);
    StoreFixed(fixed, overflowed, high, low, overflow);
}
