/*
 * Does exact binary fixed-point arithmetic on numbers of up to 64 bits, where a value is its bits
 * times 2^(m_iwl - m_wl). Conversions try a short 64-bit path first and otherwise go through Fit,
 * which rounds down, corrects that by the rounding mode, and then wraps or clamps. Sums work
 * alike: equal deltas are added directly, and the rest is lined up in 128 bits by SumOfAny and cut
 * back to 64. FromMagnitude brings their results into the shortest format. Broken expectations go
 * to one hook shared by the whole class, and the code carries on with a fallback after reporting.
 */
#include "FixedPoint/FXP.h"

#include <algorithm>
#include <bit>
#include <climits>
#include <cmath>

namespace {

using Int128 = __int128;
using UInt128 = unsigned __int128;

// Zero has length 0, because countl_zero gives 64 for it; 5 has length 3.
int32_t BitLength(uint64_t value) { return 64 - std::countl_zero(value); }
int32_t BitLength(UInt128 value) {
    const uint64_t high = static_cast<uint64_t>(value >> 64);
    return high ? 64 + BitLength(high) : BitLength(static_cast<uint64_t>(value));
}

// The ends of a format in units of its delta.
Int128 LeastBits(int32_t wordLength, bool isSigned) { return isSigned ? -(Int128{1} << (wordLength - 1)) : 0; }
// Eight bits end at 127 when signed and at 255 when unsigned. The 128-bit type is needed for 64
// unsigned bits, where 2^64 itself must exist before 1 is subtracted.
Int128 MostBits(int32_t wordLength, bool isSigned) {
    return (Int128{1} << (isSigned ? wordLength - 1 : wordLength)) - 1;
}

// What rounding drops, as a part of one unit of the result.
enum class Fraction { kZero, kBelowHalf, kHalf, kAboveHalf };

// Whether a value that was rounded down must go up by one unit.
bool RoundsUp(QuantizationMode mode, Fraction dropped, bool negative, bool odd) {
    // The caller has already rounded toward negative infinity, so the dropped part is positive for
    // negative numbers too. For example -2.5 arrives as -3 with kHalf: RoundHalfUp lifts it to -2,
    // and RoundHalfEven does too since -3 is odd. The >= relies on the order of the enumerators in
    // Fraction.
    switch (mode) {
        case QuantizationMode::RoundHalfUp: return dropped >= Fraction::kHalf;
        case QuantizationMode::RoundHalfEven: return dropped == Fraction::kHalf ? odd : dropped == Fraction::kAboveHalf;
        case QuantizationMode::RoundTowardZero: return negative && dropped != Fraction::kZero;
        case QuantizationMode::RoundTowardPosInf: return dropped != Fraction::kZero;
        // These keep the value that was rounded down. Fit replaces ShouldntQuantize before it gets
        // here, but SumOfAny passes it on, so sums round down under it.
        case QuantizationMode::ShouldntQuantize:
        case QuantizationMode::Truncate:
        case QuantizationMode::RoundTowardNegInf: break;
    }
    return false;
}

// Both checks rely on the named enumerators being the first and last of their enum.
bool IsMode(QuantizationMode mode) {
    return mode >= QuantizationMode::ShouldntQuantize && mode <= QuantizationMode::RoundTowardPosInf;
}
bool IsMode(OverflowMode mode) { return mode >= kShouldntOverflow && mode <= kSaturate; }

// Value * 2^shift; what is far beyond 2^66 becomes 2^126 with its sign, which compares alike with all that matters.
Int128 ShiftLeft(Int128 value, int64_t shift) {
    // Zero has to leave first, or a large shift would turn it into 2^126. The shift must not be
    // negative.
    if (!value) return 0;
    if (BitLength(static_cast<UInt128>(value < 0 ? -value : value)) + shift <= 126) return value << shift;
    return value < 0 ? -(Int128{1} << 126) : Int128{1} << 126;
}

}  // namespace

FXP::AssertHook FXP::s_assertHook;
void FXP::SetAssertHook(AssertHook hook) { s_assertHook = hook; }

// Without a hook nothing happens, and with one the method still returns, so each caller must be
// able to continue after a report.
void FXP::Report(const char* file, int32_t line, const char* expression, const char* message) {
    if (s_assertHook) s_assertHook(file, line, expression, message);
}

void FXP::CheckNew() const {
    // With a hook set, a length below 1 is reported here and once more by Validate.
    if (m_wl < 1) Report(QX_SOURCE_NAME, __LINE__, "m_wl >= 1", "Wordlenth out of range");
    Validate();
}

void FXP::Validate() const {
    if (!s_assertHook) return;
    if (m_wl <= 0 || kMaxWordLength < m_wl) {
        Report(QX_SOURCE_NAME, __LINE__, "!(m_wl <= 0 || kMaxWordLength < m_wl)", "Wordlength out of range");
        // The ends of the format can't be computed from such a length, as it would give an invalid
        // shift.
        return;
    }
    // Signed bits must be sign-extended through all 64 bits. A signed 8-bit number holding 0x80
    // without the extension reads as 128 and is reported as out of range.
    const Int128 value = m_signed ? Int128{SignedBits()} : Int128{m_bits};
    if (value >= LeastBits(m_wl, m_signed) && value <= MostBits(m_wl, m_signed)) return;
    Report(QX_SOURCE_NAME, __LINE__,
           m_signed ? "!(m_bits.s < sBits(minValueBits()) || sBits(maxValueBits()) < m_bits.s)"
                    : "maxValueBits() >= m_bits.u",
           "Value out of range");
}

const FXP& FXP::Zero() {
    static const FXP zero;
    return zero;
}
const FXP& FXP::One() {
    static const FXP one(1, 1, 1, false);
    return one;
}

// The form with the fewest bits: unsigned and odd, or signed with one sign bit.
FXP FXP::FromMagnitude(bool negative, uint64_t magnitude, int64_t lsbExponent) {
    // Zero has no lowest set bit to strip, so it gets the default format.
    if (!magnitude) return FXP();
    const int32_t zeros = std::countr_zero(magnitude);
    magnitude >>= zeros;
    // Subtracting 1 first lets a negative power of two do with one bit less. 12 becomes 3 with 2
    // bits and 4 integer bits; -12 becomes -3 with 3 and 5; -8 becomes -1 with 1 and 4. A negative
    // magnitude must fit into 64 bits including its sign once the trailing zeros are gone.
    const int32_t wordLength = negative ? BitLength(magnitude - 1) + 1 : BitLength(magnitude);
    const int64_t integer = lsbExponent + zeros + wordLength;
    return FXP(negative ? -magnitude : magnitude, wordLength, static_cast<int32_t>(integer), negative);
}

FXP FXP::FromDouble(double value) {
    // NaN turns into zero without a report.
    if (std::isnan(value)) return FXP();
    FXP result;
    // Infinities become the outermost value of a 64-bit format with the largest integer word
    // length: all ones unsigned, or just the sign bit when negative.
    if (std::isinf(value)) {
        result.m_wl = 64;
        result.m_iwl = kMaxIntegerWordLength;
        result.m_signed = value < 0;
        result.m_bits = value < 0 ? uint64_t{1} << 63 : ~uint64_t{0};
        return result;
    }
    if (value == 0) return FXP(0, 1, 1, true);
    int exponent;
    // The fraction lies in [0.5, 1) and has at most 53 significant bits, so scaling it by 2^53
    // gives an integer without loss. 1.5 is 0.75 * 2^1, which ends up as 3 with 2 bits and 1
    // integer bit.
    const double fraction = std::frexp(std::fabs(value), &exponent);
    return FromMagnitude(value < 0, static_cast<uint64_t>(std::ldexp(fraction, 53)), exponent - 53);
}

FXP FXP::Minimized() const { return FromMagnitude(IsNegative(), Magnitude(), LsbExponent()); }

// Casting the negative end to 64 bits keeps its sign extension, which Validate expects.
FXP FXP::MinOfFormat() const { return FXP(static_cast<uint64_t>(LeastBits(m_wl, m_signed)), m_wl, m_iwl, m_signed); }
FXP FXP::MaxOfFormat() const { return FXP(static_cast<uint64_t>(MostBits(m_wl, m_signed)), m_wl, m_iwl, m_signed); }
// One bit of value 1 whose exponent equals that of the format: with 8 bits and 3 integer bits it
// gets -4 integer bits, so it is 2^-5.
FXP FXP::DeltaOfFormat() const { return FXP(1, 1, m_iwl - m_wl + 1, false); }

double FXP::DeltaAsDouble() const {
    const int64_t exponent = LsbExponent();
    // 2^-1074 is the smallest positive double and 2^1023 the largest power of two; outside of
    // these the result is 0 or infinity.
    if (exponent < -1074) return 0;
    return exponent > 1023 ? HUGE_VAL : std::ldexp(1.0, static_cast<int>(exponent));
}

double FXP::ToDouble() const {
    const double bits = m_signed ? static_cast<double>(SignedBits()) : static_cast<double>(m_bits),
                 delta = DeltaAsDouble();
    // Multiplying by a normal power of two adds no rounding to that of the conversion of the bits.
    // Other deltas must not be multiplied: zero bits times an infinite delta would be NaN, and a
    // delta of 0 would lose values such as 2^20 * 2^-1080. The clamp keeps the exponent within
    // int, and beyond it the result is 0 or infinite anyway.
    if (std::isnormal(delta)) return bits * delta;
    return std::ldexp(
        bits, static_cast<int>(std::clamp<int64_t>(LsbExponent(), -4096, 4096)));  // the delta alone may be no double
}

int32_t FXP::Compare(const FXP& other) const {
    // Signs are compared first, then the positions of the highest set bits, then the bits
    // themselves. This works for formats of any distance, as nothing is shifted to a common delta.
    const int sign = IsNegative() ? -1 : !IsZero(), otherSign = other.IsNegative() ? -1 : !other.IsZero();
    if (sign != otherSign) return sign < otherSign ? -1 : 1;
    if (!sign) return 0;
    const uint64_t a = Magnitude(), b = other.Magnitude();
    const int64_t aTop = LsbExponent() + BitLength(a), bTop = other.LsbExponent() + BitLength(b);
    // For negative numbers the larger magnitude is the smaller number, hence the factor sign.
    if (aTop != bTop) return aTop < bTop ? -sign : sign;
    // Both are non-zero here, so the shifts stay below 64. 3 with delta 1 and 6 with delta 0.5
    // have the same top, and are equal once aligned.
    const uint64_t aligned = a << std::countl_zero(a), otherAligned = b << std::countl_zero(b);
    return aligned == otherAligned ? 0 : aligned < otherAligned ? -sign : sign;
}

FXP FXP::Convert(int32_t wordLength, int32_t integerWordLength, bool isSigned, OverflowMode overflowMode,
                 QuantizationMode quantization, const FXP* lower, const FXP* upper, bool* overflow) const {
    // Most values fit into the target without rounding.
    const int64_t shift = LsbExponent() - (int64_t{integerWordLength} - wordLength);
    // Invalid modes are kept off this path so that Fit can report them, and bounds so that Fit can
    // apply them.
    if (shift >= 0 && shift < 64 && !lower && !upper && FitsInt64() && IsMode(quantization) && IsMode(overflowMode) &&
        wordLength > 0 && wordLength <= kMaxWordLength) {
        // The bits above the target's last wordLength - 1 show whether the value fits. For 8 bits,
        // 200 gives 1, which only an unsigned target accepts, while -1 means a negative value that
        // fits a signed one. Shifting back detects bits lost at the top.
        const int64_t moved = SignedBits() << shift, above = moved >> (wordLength - 1);
        if (moved >> shift == SignedBits() && (above == 0 || above == (isSigned ? -1 : 1))) {
            if (overflow) *overflow = false;
            return FXP(static_cast<uint64_t>(moved), wordLength, integerWordLength, isSigned);
        }
    }
    return Fit(m_signed ? Int128{SignedBits()} : Int128{m_bits}, LsbExponent(), wordLength, integerWordLength, isSigned,
               overflowMode, quantization, lower, upper, overflow);
}

FXP FXP::FromReal(bool negative, uint64_t magnitude, int64_t lsbExponent, int32_t wordLength, int32_t integerWordLength,
                  bool isSigned, OverflowMode overflowMode, QuantizationMode quantization, bool* overflow) {
    return Fit(negative ? -Int128{magnitude} : Int128{magnitude}, lsbExponent, wordLength, integerWordLength, isSigned,
               overflowMode, quantization, nullptr, nullptr, overflow);
}

// The value has up to 64 bits and a sign.
FXP FXP::Fit(__int128 rounded, int64_t lsbExponent, int32_t wordLength, int32_t integerWordLength, bool isSigned,
             OverflowMode overflowMode, QuantizationMode quantization, const FXP* lower, const FXP* upper,
             bool* overflow) {
    // Neither report stops the conversion: an unknown quantization rounds down, and an unknown
    // overflow mode clamps like kSaturate.
    if (!IsMode(quantization)) Report(QX_SOURCE_NAME, __LINE__, "false", "Unexpected Quantization Mode");
    if (!IsMode(overflowMode)) Report(QX_SOURCE_NAME, __LINE__, "false", "Unexpected Overflow Mode");

    // The value in units of the target's delta is rounded * 2^shift.
    int64_t shift = lsbExponent - (int64_t{integerWordLength} - wordLength);
    if (shift < 0) {
        if (quantization == QuantizationMode::ShouldntQuantize) {
            // The report depends on the value being non-zero, not on whether the dropped bits are.
            // Rounding then goes on to the nearest, ties to even.
            if (rounded)
                Report(QX_SOURCE_NAME, __LINE__, "that.m_bits.u == 0",
                       "Quantization possible though caller didn't think so.");
            quantization = QuantizationMode::RoundHalfEven;
        }
        const bool negative = rounded < 0;
        Fraction dropped;
        if (shift < -66) {  // all bits lie far below the delta
            // A tiny negative number is -1 plus nearly a whole unit, so its part is above half,
            // while a tiny positive one is 0 plus less than half. Handling them apart also keeps
            // the shifts below within 128 bits.
            dropped = !rounded ? Fraction::kZero : negative ? Fraction::kAboveHalf : Fraction::kBelowHalf;
            rounded = negative ? -1 : 0;
        } else {
            const Int128 half = Int128{1} << (-shift - 1);
            // In two's complement the mask gives the distance up from the floor, whatever the
            // sign. -5 shifted by -1 has rest 1, which is half, and becomes -3; RoundHalfEven then
            // gives -2.
            const Int128 rest = rounded & (half * 2 - 1);
            dropped = !rest          ? Fraction::kZero
                      : rest == half ? Fraction::kHalf
                      : rest < half  ? Fraction::kBelowHalf
                                     : Fraction::kAboveHalf;
            rounded >>= -shift;
        }
        // Rounding comes before the range check, since it can carry the value just past the end of
        // the format.
        rounded += RoundsUp(quantization, dropped, negative, rounded & 1);
        shift = 0;
    }

    const Int128 value = ShiftLeft(rounded, shift);
    const Int128 formatLeast = LeastBits(wordLength, isSigned), formatMost = MostBits(wordLength, isSigned);
    if (overflowMode == kWrap) {
        if (overflow) *overflow = value < formatLeast || value > formatMost;
        // Starts from rounded instead of value, because ShiftLeft may have replaced value by
        // 2^126, whose low bits are wrong. From a shift of 64 on, no bit is left in the low word.
        uint64_t bits = shift < 64 ? static_cast<uint64_t>(rounded) << shift : 0;
        const int unused = 64 - wordLength;
        // Moving the wanted bits to the top and back drops the higher ones and extends the sign.
        // 200 in a signed 8-bit target becomes -56. Wrapping ignores lower and upper.
        bits <<= unused;
        bits = isSigned ? static_cast<uint64_t>(static_cast<int64_t>(bits) >> unused) : bits >> unused;
        return FXP(bits, wordLength, integerWordLength, isSigned);
    }
    // Bounds go inward to the target's grid, so that a clamped value lies between them.
    const auto bound = [&](const FXP* given, Int128 end, QuantizationMode inward) {
        if (!given) return end;
        // With a delta of 0.25, a lower bound of 0.3 becomes 0.5 and an upper bound of 0.9 becomes
        // 0.75. Convert gets no bounds here, so it doesn't come back to this step.
        const FXP fitted = given->Convert(wordLength, integerWordLength, isSigned, kSaturate, inward);
        return isSigned ? Int128{fitted.SignedBits()} : Int128{fitted.Bits()};
    };
    const Int128 least = bound(lower, formatLeast, QuantizationMode::RoundTowardPosInf);
    const Int128 most = bound(upper, formatMost, QuantizationMode::RoundTowardNegInf);
    const Int128 result = value < least ? least : value > most ? most : value;
    // After the report the result is clamped all the same.
    if (result != value && overflowMode == kShouldntOverflow)
        Report(QX_SOURCE_NAME, __LINE__, "oMode != kShouldntOverflow",
               "Overflow possible though caller didn't think so.");
    if (overflow) *overflow = result != value;
    return FXP(static_cast<uint64_t>(result), wordLength, integerWordLength, isSigned);
}

FXP FXP::Negate() const {
    // A negated negative number becomes unsigned, which makes room for the lowest value: -128 in 8
    // signed bits turns into 128 in 8 unsigned bits.
    if (m_signed) return FXP(-m_bits, m_wl, m_iwl, !IsNegative());
    if (IsZero()) return FXP();
    // The sign needs one more bit: 255 in 8 bits becomes -255 in 9. The integer word length grows
    // too, so that the delta stays the same.
    if (m_wl < 64) return FXP(-m_bits, m_wl + 1, m_iwl + 1, true);
    if (!(m_bits >> 63)) return FXP(-m_bits, m_wl, m_iwl, true);
    // The exact result needs 65 bits: this is half the value, a tie going to the even neighbour.
    const uint64_t half = (m_bits >> 1) + ((m_bits & 1) && (m_bits >> 1 & 1));
    // The extra integer bit doubles the delta to make up for the halving. For all ones, half
    // rounds up to 2^63, and its negative still fits.
    return FXP(-half, 64, m_iwl + 1, true);
}

FXP FXP::Abs() const { return IsNegative() ? Negate() : *this; }

FXP FXP::FractionalPart() const {
    // The sign is kept, so -2.75 gives -0.75: its magnitude is 11 quarters, and masking 2 bits
    // leaves 3. Minimizing first finds whole numbers even when their format has fraction bits.
    const FXP least = Minimized();
    const int64_t fractionBits = -least.LsbExponent();
    if (fractionBits <= 0) return FXP();
    // The magnitude is already below 1, so the number is returned in its own format.
    if (least.m_iwl <= 0) return *this;
    const uint64_t magnitude = least.Magnitude();
    const int32_t bits = static_cast<int32_t>(fractionBits);
    const FXP part(bits < 64 ? magnitude & ((uint64_t{1} << bits) - 1) : magnitude, bits, 0, false);
    return least.IsNegative() ? part.Negate() : part;
}

FXP FXP::Add(const FXP& other, QuantizationMode quantization) const { return Sum(other, false, quantization); }
FXP FXP::Subtract(const FXP& other, QuantizationMode quantization) const { return Sum(other, true, quantization); }

FXP FXP::Sum(const FXP& other, bool subtract, QuantizationMode quantization) const {
    // An exact sum needs no rounding, but the mode is checked anyway so that SumOfAny reports a
    // wrong one.
    if (LsbExponent() == other.LsbExponent() && FitsInt64() && other.FitsInt64() && IsMode(quantization)) {
        int64_t sum;
        const bool overflows = subtract ? __builtin_sub_overflow(SignedBits(), other.SignedBits(), &sum)
                                        : __builtin_add_overflow(SignedBits(), other.SignedBits(), &sum);
        const auto bits = static_cast<uint64_t>(sum);
        // Negating as unsigned is also right for the lowest int64_t, whose magnitude 2^63 has no
        // signed form.
        if (!overflows) return FromMagnitude(sum < 0, sum < 0 ? -bits : bits, LsbExponent());
    }
    return SumOfAny(other, subtract, quantization);
}

FXP FXP::SumOfAny(const FXP& other, bool subtract, QuantizationMode quantization) const {
    const bool otherNegative = other.IsNegative() != subtract;
    const int64_t lowest = std::min(LsbExponent(), other.LsbExponent());
    // Below this limit both magnitudes, shifted to the finer delta, fit into 128 bits.
    if (std::max(m_iwl, other.m_iwl) - 1 - lowest >= 128) {
        // Wide formats may hold values that are close to each other.
        const FXP a = Minimized(), b = other.Minimized();
        // The recursion is one level deep, since the minimized numbers pass the check above.
        if (std::max(a.m_iwl, b.m_iwl) - 1 - std::min(a.LsbExponent(), b.LsbExponent()) < 128)
            return a.SumOfAny(b, subtract, quantization);
        // One number lies entirely far above the other, which can only change the last bit of the high one.
        const bool thisIsHigh = m_iwl > other.m_iwl;
        const FXP &high = thisIsHigh ? *this : other, &low = thisIsHigh ? other : *this;
        // When the high number is the one being subtracted, it is the one whose sign flips;
        // otherwise the low one's does.
        const bool negateHigh = !thisIsHigh && subtract, negateLow = thisIsHigh && subtract;
        if (high.IsZero()) return negateLow ? low.Negate() : low;
        const bool lowNegative = low.IsNegative() != negateLow, highNegative = high.IsNegative() != negateHigh;
        int step = 0;  // what the low one adds to the high one's last bit
        if (!low.IsZero()) {
            switch (quantization) {
                case QuantizationMode::Truncate:
                case QuantizationMode::RoundTowardNegInf: step = lowNegative ? -1 : 0; break;
                case QuantizationMode::RoundTowardPosInf: step = lowNegative ? 0 : 1; break;
                case QuantizationMode::RoundTowardZero:
                    // Only a low number of the opposite sign pulls the high one toward zero, by
                    // one unit.
                    step = lowNegative == highNegative ? 0 : highNegative ? 1 : -1;
                    break;
                // With at most 64 bits per number and this distance, the low one is less than half
                // a unit of the high one, so rounding to the nearest leaves the high one as it is.
                case QuantizationMode::ShouldntQuantize:
                case QuantizationMode::RoundHalfUp:
                case QuantizationMode::RoundHalfEven: break;
            }
            if (!IsMode(quantization)) Report(QX_SOURCE_NAME, __LINE__, "false", "Unexpected quantization mode");
        }
        if (!step) return negateHigh ? high.Negate() : high;
        const FXP unit = step < 0 ? high.DeltaOfFormat().Negate() : high.DeltaOfFormat();
        // The unit comes first because Sum can negate just its second operand.
        return unit.Sum(high, negateHigh, quantization);
    }

    // Both magnitudes in units of the finer last bit: below 2^128 each.
    const UInt128 a = UInt128{Magnitude()} << (LsbExponent() - lowest);
    const UInt128 b = UInt128{other.Magnitude()} << (other.LsbExponent() - lowest);
    bool negative = IsNegative();
    UInt128 sum;
    int64_t exponent = lowest;
    if (negative == otherNegative) {
        sum = a + b;
        if (sum < a) {  // the carry stays, and the lowest bit is remembered as a bit below
            // Without the remembered bit, a sum slightly above a tie would look like an exact tie
            // to the rounding below.
            sum = sum >> 1 | (sum & 1) | UInt128{1} << 127;
            exponent++;
        }
    } else {
        // The difference takes the sign of the larger magnitude; equal ones leave through the zero
        // check, before sum - 1 could wrap around.
        negative = a < b ? otherNegative : negative;
        sum = a < b ? b - a : a - b;
    }
    if (!sum) return FXP();
    if (!IsMode(quantization)) {
        Report(QX_SOURCE_NAME, __LINE__, "false", "Unexpected quantization mode: ");
        quantization = QuantizationMode::RoundHalfEven;
    }

    // At most 64 bits remain, of a negative sum in two's complement with one sign bit.
    const int32_t dropped = std::max((negative ? BitLength(sum - 1) + 1 : BitLength(sum)) - 64, 0);
    uint64_t kept = static_cast<uint64_t>(sum >> dropped);
    if (dropped) {
        const UInt128 half = UInt128{1} << (dropped - 1), rest = sum & (half * 2 - 1);
        // A negative sum is first rounded down, which makes its magnitude larger.
        const bool below = negative ? rest > half : rest < half;
        const Fraction part = !rest          ? Fraction::kZero
                              : rest == half ? Fraction::kHalf
                              : below        ? Fraction::kBelowHalf
                                             : Fraction::kAboveHalf;
        if (negative && rest) kept++;
        if (RoundsUp(quantization, part, negative, kept & 1)) {
            // Going up means a smaller magnitude for a negative sum.
            kept += negative ? -1 : 1;
            if (!kept) return FromMagnitude(false, 1, exponent + dropped + 64);  // all ones carried out
        }
    }
    return FromMagnitude(negative, kept, exponent + dropped);
}

void FXP::Log2Bounds(int32_t* e, int32_t* f) const {
    *e = *f = 0;
    // For positive numbers f and e are log2 rounded down and up: 6 gives 2 and 3, and a power of
    // two such as 8 gives 3 for both. Zero leaves both at 0.
    if (IsZero()) return;
    const FXP least = Minimized();
    *f = least.m_iwl - 1;
    *e = least.m_wl == 1 ? *f : *f + 1;
}

// Finds the shortest format that covers the range with a resolution no coarser than delta. It
// searches the length for the end with the larger magnitude, then lengthens it until the other end
// fits. From 0 to 10 with delta 1 this gives 4 unsigned bits; from -3 to 10 it gives 5 signed
// bits, all of them integer bits.
void FXP::FormatForRange(const FXP& minimum, const FXP& maximum, const FXP& delta, bool* isSigned, int32_t* wordLength,
                         int32_t* integerWordLength, FXP* outMinimum, FXP* outMaximum, FXP* outDelta) {
    FXP a = minimum.Minimized(), b = maximum.Minimized();
    const FXP d = delta.Minimized();
    if (outDelta) *outDelta = d;
    const int32_t k = d.m_iwl;  // the resolution is 2^(k - 1), the largest power of two not above the delta
    const FXP unit = PowerOfTwo(k - 1);
    *isSigned = a.IsNegative();
    // A range narrower than one delta around zero is widened to a whole delta, and the outputs
    // receive the widened ends.
    if (b.Compare(Zero()) > 0)
        b = b.Compare(d) > 0 ? b : d;
    else if (a.IsNegative() && a.Compare(d.Negate()) > 0)
        a = d.Negate().Minimized();
    if (outMinimum) *outMinimum = a;
    if (outMaximum) *outMaximum = b;

    // True when b leaves less than one unit below 2^exponent.
    const auto tooHigh = [&](int32_t exponent) {
        // The highest value of a format is one unit below its power of two, whereas the lowest
        // value is the negative power itself, so tooLow needs no such margin.
        return PowerOfTwo(exponent).Subtract(b, QuantizationMode::RoundHalfEven).Compare(unit) < 0;
    };
    const auto tooLow = [&](int32_t exponent) { return a.Compare(PowerOfTwo(exponent).Negate()) < 0; };
    const bool negativeEndDominates = a.IsNegative() && a.Abs().Compare(b) > 0;
    int32_t e, f;
    (negativeEndDominates ? a.Abs() : b).Log2Bounds(&e, &f);
    int32_t high = 1 - k + e + (negativeEndDominates ? 2 : 1), low = 0;
    if (high < 0) Report(QX_SOURCE_NAME, __LINE__, "a >= 0", "Overflowed wl");
    // The search keeps low too short and high long enough. For 0 to 10 with delta 1 it starts at 0
    // and 5, finds 2 and 3 too short and 4 sufficient.
    while (high - low >= 2) {
        const int32_t middle = (high + low) / 2;
        const bool tooSmall = negativeEndDominates ? tooLow(middle + k - 2) : tooHigh(middle + k - 1);
        (tooSmall ? low : high) = middle;
    }
    if (negativeEndDominates) {
        while (tooHigh(high + k - 2)) high++;
    } else if (a.IsNegative()) {
        // Makes room for the sign bit, since the search has counted value bits alone.
        high++;
        while (tooLow(high + k - 2)) high++;
    }
    *wordLength = high;
    *integerWordLength = high + k - 1;
}

// Counts the decimal digits for writing a value of the format exactly. With 8 bits, 4 of them
// integer bits, there are 2 digits before the point and 4 after it, as in 15.9375.
int32_t FXP::DecimalDigitsNeeded(int32_t wordLength, int32_t integerWordLength) {
    const int32_t fractionBits = wordLength - integerWordLength;
    const int32_t digits =
        integerWordLength > 0
            ? static_cast<int32_t>(std::ceil(std::log10(std::ldexp(1.0, std::min(wordLength, integerWordLength)))))
            : 0;
    if (fractionBits < 1) return digits;
    // Each fraction bit adds one decimal place: 0.5, 0.25, 0.125.
    if (fractionBits <= wordLength) return digits + fractionBits;
    // Here the bits start below the point and leading zeros don't count. Bits * 2^-n equals bits *
    // 5^n / 10^n, so the digits are those of bits * 5^n: 2 bits with 3 fraction bits reach 3 * 125
    // = 375, which has 3 digits.
    const double more = std::ceil(std::log10(std::pow(5.0, fractionBits) * (std::ldexp(1.0, wordLength) - 1)));
    // The power of 5 exceeds a double for very small deltas, and the answer is then INT32_MAX.
    return std::isinf(more) ? INT32_MAX : digits + static_cast<int32_t>(more);
}
