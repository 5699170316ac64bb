// Binary fixed-point numbers of up to 64 bits: a value with its own format. All operations are exact unless a rounding
// mode says otherwise, and none allocates.
//
// value = bits * 2^(integer word length - word length). Signed bits are sign-extended to 64, unsigned ones have zeros
// above the word length. The integer word length may be negative or larger than the word length.
#pragma once
#include <string>

#include "mgcore/MgTypes.h"

enum class QuantizationMode : int32_t {
    ShouldntQuantize = 0,  // the caller is sure that nothing is rounded
    Truncate = 1,          // drops the low bits: toward minus infinity
    RoundHalfUp = 2,       // a tie goes toward plus infinity
    RoundHalfEven = 3,
    RoundTowardZero = 4,
    RoundTowardNegInf = 5,
    RoundTowardPosInf = 6,
};

enum OverflowMode : int32_t {
    kShouldntOverflow = 0,  // the caller is sure; saturates if it happens all the same
    kWrap = 1,
    kSaturate = 2,
};

class FXP {
public:
    static constexpr int32_t kMaxWordLength = 64;
    static constexpr int32_t kMaxIntegerWordLength = 32767;  // of the infinities

    constexpr FXP() = default;  // the number 0
    FXP(uint64_t bits, int32_t wordLength, int32_t integerWordLength, bool isSigned) {
        Init(bits, wordLength, integerWordLength, isSigned);
    }
    void Init(uint64_t bits, int32_t wordLength, int32_t integerWordLength, bool isSigned) {
        m_wl = wordLength;
        m_iwl = integerWordLength;
        m_signed = isSigned;
        m_bits = bits;
        if (s_assertHook && !IsSound()) [[unlikely]]
            CheckNew();
    }
    void Validate() const;  // reports an impossible format or value through the assertion hook

    static const FXP& Zero();
    static const FXP& One();
    static FXP FromInt64(int64_t value) { return FXP(static_cast<uint64_t>(value), 64, 64, true); }
    static FXP FromDouble(double value);  // exact; infinities become the ends of the largest format, NaN zero

    int32_t WordLength() const { return m_wl; }
    int32_t IntegerWordLength() const { return m_iwl; }
    bool IsSigned() const { return m_signed; }
    uint64_t Bits() const { return m_bits; }
    int64_t SignedBits() const { return static_cast<int64_t>(m_bits); }
    bool IsNegative() const { return m_signed && SignedBits() < 0; }
    bool IsZero() const { return m_bits == 0; }

    FXP Minimized() const;  // the same value with the fewest bits
    FXP MinOfFormat() const;
    FXP MaxOfFormat() const;
    FXP DeltaOfFormat() const;
    double DeltaAsDouble() const;
    double ToDouble() const;
    int32_t Compare(const FXP& other) const;  // -1, 0 or 1

    // Converts to exactly the target format. Saturates to the bounds, if there are any. *overflow tells what did not
    // fit.
    FXP Convert(int32_t wordLength, int32_t integerWordLength, bool isSigned, OverflowMode overflowMode,
                QuantizationMode quantization, const FXP* lower = nullptr, const FXP* upper = nullptr,
                bool* overflow = nullptr) const;

    // The same for the value (-1)^negative * magnitude * 2^lsbExponent, which may fit no format.
    static FXP FromReal(bool negative, uint64_t magnitude, int64_t lsbExponent, int32_t wordLength,
                        int32_t integerWordLength, bool isSigned, OverflowMode overflowMode,
                        QuantizationMode quantization, bool* overflow);

    // These results have a format that follows from their value.
    FXP Negate() const;
    FXP Abs() const;
    FXP FractionalPart() const;  // with the value's sign
    FXP Add(const FXP& other, QuantizationMode quantization) const;  // at most 64 significant bits
    FXP Subtract(const FXP& other, QuantizationMode quantization) const;

    // The smallest format for a range at a resolution. The word length may pass 64: the caller checks it.
    static void FormatForRange(const FXP& minimum, const FXP& maximum, const FXP& delta, bool* isSigned,
                               int32_t* wordLength, int32_t* integerWordLength, FXP* outMinimum = nullptr,
                               FXP* outMaximum = nullptr, FXP* outDelta = nullptr);
    static int32_t DecimalDigitsNeeded(int32_t wordLength, int32_t integerWordLength);  // to show every value exactly
    // For a positive value: the least e with value <= 2^e and the greatest f with 2^f <= value.
    void Log2Bounds(int32_t* e, int32_t* f) const;

    // Text. Output is exact; it is cut to fit the buffer, always terminated, and the length of the whole text returned.
    enum Notation : int32_t { kPlain = 0, kScientific = 1, kEngineering = 2, kSI = 3 };
    size_t ToDecimalText(size_t size, char* buffer, int32_t digits, int32_t notation,
                         char separator) const;  // -1: all digits
    std::string ToDecimalString(int32_t digits, int32_t notation, char separator) const;
    size_t ToHexText(size_t size, char* buffer) const;  // the bits and their weight: "5Ax2^-4"
    size_t ToOctalText(size_t size, char* buffer) const;
    size_t ToBinaryText(size_t size, char* buffer, char separator, bool writeSeparator) const;  // with its terminator
    // Reads as much as is a number; *end is where it stops. Rounds to fractionBits, or as the digits demand for -1.
    static FXP FromDecimalText(size_t length, const char* text, const char** end, int32_t fractionBits);
    static FXP FromHexText(size_t length, const char* text, const char** end, bool isSigned);
    static FXP FromOctalText(size_t length, const char* text, const char** end, bool isSigned);
    static FXP FromBinaryText(size_t length, const char* text, const char** end, bool isSigned);

    using AssertHook = void (*)(const char* file, int32_t line, const char* expression, const char* message);
    static void SetAssertHook(AssertHook hook);  // null: checks are silent. They never change a result

private:
    static void Report(const char* file, int32_t line, const char* expression, const char* message);
    int64_t LsbExponent() const { return int64_t{m_iwl} - m_wl; }
    uint64_t Magnitude() const { return IsNegative() ? -m_bits : m_bits; }
    static FXP Fit(__int128 value, int64_t lsbExponent, int32_t wordLength, int32_t integerWordLength, bool isSigned,
                   OverflowMode overflowMode, QuantizationMode quantization, const FXP* lower, const FXP* upper,
                   bool* overflow);
    static FXP FromMagnitude(bool negative, uint64_t magnitude, int64_t lsbExponent);
    static FXP PowerOfTwo(int32_t exponent) { return FXP(1, 1, exponent + 1, false); }
    FXP Sum(const FXP& other, bool subtract, QuantizationMode quantization) const;
    FXP SumOfAny(const FXP& other, bool subtract, QuantizationMode quantization) const;
    bool FitsInt64() const { return m_signed || SignedBits() >= 0; }
    bool IsSound() const {  // the bits are in the range of the format
        if (m_wl < 1 || m_wl > kMaxWordLength) return false;
        const int32_t unused = kMaxWordLength - m_wl;
        const uint64_t top = m_bits << unused;
        return (m_signed ? static_cast<uint64_t>(static_cast<int64_t>(top) >> unused) : top >> unused) == m_bits;
    }
    void CheckNew() const;

    static AssertHook s_assertHook;

    int32_t m_wl = 1;
    int32_t m_iwl = 1;
    bool m_signed = false;
    uint64_t m_bits = 0;
};
