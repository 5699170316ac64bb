/*
 * Turns integers, real numbers and complex numbers into text in a buffer of the caller.
 * NumToTextEx chooses the way by type and format code: the codes for decimal, hexadecimal, octal
 * and binary digits lead through WriteInteger to NumToStr, the others to a Scalar that WriteScalar
 * puts into fixed, exponent, engineering or SI notation. A complex number is written as two such
 * scalars with a mark between them. NumToStr ends its text with a 0 if the buffer has any room,
 * but NumToTextEx doesn't do so on every path, so its callers must use the returned length.
 */
#include "mgcore/NumToText.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "mgcore/DebugStream.h"
#include "mgcore/IntegerText.h"
#include "mgcore/Numerics.h"
#include "mgcore/PackedDecimal.h"
#include "mgcore/X87.h"
#include "qxrt/Strings.h"
#include "qxrt/TextFunctions.h"

// ---- integers

namespace {

constexpr int32_t kMaxIntegerText = 65;  // 64 binary digits, or 20 decimal ones and a sign

// Writes the digits so that they end at end; returns their number.
int32_t DigitsBefore(char* end, uint64_t value, int32_t base) {
    if (base == 10) {
        const int32_t count = CountDigits(value);
        WriteDigits(end - count, value, count);
        return count;
    }
    // The other bases are powers of two, so each digit is a fixed group of bits. An unknown base
    // gives no digits, which IntegerToStr treats as a failure.
    const int32_t shift = base == 16 ? 4 : base == 8 ? 3 : base == 2 ? 1 : 0;
    if (!shift) return 0;
    char* at = end;
    // The loop runs at least once, so 0 becomes "0". 0x1F in base 16 gives F from the low four
    // bits, then 1.
    do *--at = "0123456789ABCDEF"[value & static_cast<uint64_t>(base - 1)];
    while (value >>= shift);
    return static_cast<int32_t>(end - at);
}

// The size includes the terminating 0, the returned length doesn't.
int32_t IntegerToStr(uint64_t magnitude, bool negative, char* buffer, int32_t size, int32_t base, bool* ok) {
    if (ok) *ok = true;
    // A caller that passes ok gets the failure there and nothing is logged; without ok it is
    // logged.
    const auto fail = [&](auto report) {
        if (ok) *ok = false;
        else report();
    };
    if (size < 2) {
        if (size == 1) *buffer = 0;
        fail([] { DbgMsg(kDWarnInternal) << "NumToStr requires at least 2 bytes in the input buffer."; });
        return 0;
    }
    char text[kMaxIntegerText];
    char* const end = text + sizeof text;
    const int32_t digits = DigitsBefore(end, magnitude, base);
    // When room is short the lowest digits are kept: 12345 in 4 bytes gives "345" and a failure.
    int32_t length = std::min(digits, size - 1);
    if (length < digits || !digits)
        fail([base] {
            DbgMsg(kDWarnInternal) << "Incomplete conversion in NumToStr: buffer provided was not large enough to "
                                      "represent the number in base "
                                   << base << ".";
        });
    if (negative) {
        // The sign is set in front of the digits within text. -12345 needs 7 bytes; with 6 the
        // digits still fit, but the sign is left out and a failure reported.
        if (length + 1 < size) end[-++length] = '-';
        else fail([] { DbgMsg(kDWarnInternal) << "Unable to include sign in NumToStr: buffer too small."; });
    }
    std::memcpy(buffer, end - length, static_cast<size_t>(length));
    buffer[length] = 0;
    return length;
}

template <class Signed, class Unsigned>
int32_t SignedToStr(Signed value, char* buffer, int32_t size, int32_t base, bool* ok) {
    // Only base 10 shows a sign. The other bases show the bits in the value's own width, so an
    // int32_t of -1 becomes FFFFFFFF in base 16.
    const bool negative = base == 10 && value < 0;
    const Unsigned bits = static_cast<Unsigned>(value);
    // Negating the unsigned form avoids overflow for the smallest value: -2147483648 has the bits
    // 0x80000000, whose negation is again 0x80000000, the magnitude 2147483648.
    return IntegerToStr(negative ? static_cast<Unsigned>(-bits) : bits, negative, buffer, size, base, ok);
}

}  // namespace

int32_t NumToStr(int32_t value, char* buffer, int32_t size, int32_t base, bool* ok) {
    return SignedToStr<int32_t, uint32_t>(value, buffer, size, base, ok);
}
int32_t NumToStr(uint32_t value, char* buffer, int32_t size, int32_t base, bool* ok) {
    return IntegerToStr(value, false, buffer, size, base, ok);
}
int32_t NumToStr(int64_t value, char* buffer, int32_t size, int32_t base, bool* ok) {
    return SignedToStr<int64_t, uint64_t>(value, buffer, size, base, ok);
}
int32_t NumToStr(uint64_t value, char* buffer, int32_t size, int32_t base, bool* ok) {
    return IntegerToStr(value, false, buffer, size, base, ok);
}

// The type decides only between 64 and 32 bits, and isSigned alone decides about the sign. Any
// type other than the two wide ones is loaded as 32 bits.
int32_t NumToStrByType(const void* value, char* buffer, int32_t size, int32_t base, bool isSigned, int32_t type) {
    const bool wide = type == kNumI64 || type == kNumU64;
    const uint64_t bits = LoadInteger(wide ? (isSigned ? kNumI64 : kNumU64) : (isSigned ? kNumI32 : kNumU32), value);
    if (!isSigned) return NumToStr(bits, buffer, size, base);
    if (wide) return NumToStr(static_cast<int64_t>(bits), buffer, size, base);
    return NumToStr(static_cast<int32_t>(bits), buffer, size, base);
}

// ---- numbers in floating-point notation

namespace {

// Seventeen significant decimal digits are enough to tell any two doubles apart.
constexpr int32_t kMaxSignificant = 17;

// Includes all negative codes, also those below -64, which mean polar form for complex numbers
// only. For a real number they are raised to -63.
bool IsRealCode(int32_t code) { return code <= 63; }

// A real number, or an integer of 64 bits, which can have more digits than a packed decimal.
class Scalar {
public:
    explicit Scalar(long double value) : m_value(value) {}
    // Not explicit, so that NumToTextEx can pass a magnitude and a sign in braces.
    Scalar(uint64_t magnitude, bool negative) : m_magnitude(magnitude), m_negative(negative), m_isInteger(true) {}

    // A code of 0 or less asks for that many decimals, a positive one for that many significant
    // digits with an exponent.
    int32_t Write(int32_t code, char* buffer, int32_t size, char separator) const {
        code = std::max(code, -63);
        if (!m_isInteger) return RealToText(m_value, std::min(code, kMaxSignificant), code, buffer, size, separator);
        // The longest text is a sign, 20 digits, the separator and 63 zeros, 85 characters in all.
        char text[2 * kMaxIntegerText + 8];
        const int32_t length = std::min(WriteInteger(code, text, separator), size - 1);
        std::memcpy(buffer, text, static_cast<size_t>(length));
        return length;
    }

private:
    int32_t WriteInteger(int32_t code, char* out, char separator) const {
        char* at = out;
        if (m_negative) *at++ = '-';
        char digits[1 + 20];  // one more in front, for a carry
        int32_t count = CountDigits(m_magnitude), exponent = count - 1;
        WriteDigits(digits + 1, m_magnitude, count);
        char* first = digits + 1;
        if (code <= 0) {
            std::memcpy(at, first, static_cast<size_t>(count));
            at += count;
            if (code < 0) *at++ = separator;
            std::memset(at, '0', static_cast<size_t>(-code));
            // The pointer wasn't moved past the zeros, so their number is added here. 42 with code
            // -2 gives "42.00": 3 characters up to the separator, plus 2.
            return static_cast<int32_t>(at - out) - code;
        }
        code = std::min(code, 63);
        if (code < count) {  // rounds halves up
            // The first digit that is cut off decides. It must be read before first moves back by
            // one for the carry digit.
            const bool up = first[code] >= '5';
            count = code;
            *--first = '0';
            int32_t i = count;
            if (up) {
                while (first[i] == '9') first[i--] = '0';
                // The digit 0 put in front stops the loop at the latest. 1996 with code 3 goes
                // from 0199 to 0200 and ends as 2.00E+3.
                first[i]++;
            }
            // If the carry has reached the digit in front, the number has grown by a power of ten:
            // 9996 with code 3 becomes 1000, of which 1.00E+4 is written.
            if (*first == '0') first++;
            else exponent++;
        }
        *at++ = *first;
        if (code > 1) *at++ = separator;
        std::memcpy(at, first + 1, static_cast<size_t>(count - 1));
        at += count - 1;
        // Fills up with zeros when the number has fewer digits than asked for: 5 with code 3 gives
        // 5.00E+0.
        std::memset(at, '0', static_cast<size_t>(code - count));
        at += code - count;
        *at++ = 'E';
        *at++ = '+';
        const int32_t length = CountDigits(static_cast<uint64_t>(exponent));
        WriteDigits(at, static_cast<uint64_t>(exponent), length);
        return static_cast<int32_t>(at - out) + length;
    }

    long double m_value = 0;
    uint64_t m_magnitude = 0;
    bool m_negative = false;
    bool m_isInteger = false;
};

// ---- engineering and SI notation

constexpr struct {
    int32_t exponent;
    char prefix[3];
    bool usable;  // the others can be read, but are never written
} kSIPrefixes[] = {
    {0, "", true},    {-24, "y", true}, {-21, "z", true}, {-18, "a", true}, {-15, "f", true}, {-12, "p", true},
    {-9, "n", true},  {-6, "u", true},  {-3, "m", true},  {3, "k", true},   {6, "M", true},   {9, "G", true},
    {12, "T", true},  {15, "P", true},  {18, "E", true},  {21, "Z", true},  {24, "Y", true},  {-2, "c", false},
    {-1, "d", false}, {1, "da", false}, {2, "h", false},
};
// An exponent of 0 yields an empty prefix, not null, so such a number gets neither a letter nor an
// exponent in SI notation.
const char* SIPrefix(int32_t exponent) {  // null when there is none
    for (const auto& row : kSIPrefixes)
        if (row.usable && row.exponent == exponent) return row.prefix;
    return nullptr;
}

// The % operator keeps the sign of its left side, so 3 is added: -4 gives -1, then 2. Thus 1E-4
// gets three digits before the separator and becomes 100E-6.
int32_t Mod3(int32_t exponent) { return (exponent % 3 + 3) % 3; }

// With this value on entry, no prefix is written and the variable isn't changed.
constexpr int32_t kForbidPrefixes = 100;  // a value of the exponent variable

// Writes one to three digits before the separator, and then so many decimals.
int32_t WriteInThousands(const Scalar& number, int32_t decimals, bool prefixes, char* buffer, int32_t size,
                         char separator, int32_t* exponentVariable) {
    char text[64];  // a sign, up to 34 digits, the separator and an exponent
    int32_t length, exponent;
    const char* mark;
    // A shared variable holds on entry an exponent to add to the number's own, and on return the
    // one whose prefix the caller has to show.
    const bool shared = exponentVariable && *exponentVariable != kForbidPrefixes;
    // Lets Scalar round to so many significant digits, then reads the exponent back from the text.
    // The separator is a fixed '.', which the loop below looks for.
    const auto render = [&](int32_t digits) {
        length = number.Write(ExponentForm(digits), text, sizeof text, '.');
        mark = static_cast<const char*>(std::memchr(text, 'E', static_cast<size_t>(length)));
        if (!mark) return;
        const char* at = mark + 1;
        exponent = TextToInt(&at, static_cast<int32_t>(text + length - at), kNumI32, 10, false);
        if (shared) exponent += *exponentVariable;
    };
    render(decimals + 3);
    // The first pass assumes three digits before the separator. With fewer, the number itself is
    // rendered again, since cutting the rounded text would round twice. 12346 with 2 decimals has
    // the exponent 4, so 4 digits are rendered: 1.235E+4.
    if (mark && Mod3(exponent) != 2) render(decimals + 1 + Mod3(exponent));
    if (!mark) {  // NaN or infinite
        length = std::min(length, size);
        std::memcpy(buffer, text, static_cast<size_t>(length));
        return length;
    }
    const int32_t before = 1 + Mod3(exponent);
    // Now a multiple of 3. For 1.235E+4 two digits stand before the separator and 3 is left, which
    // gives 12.35k or 12.35E+3.
    exponent -= before - 1;

    char result[64];
    char* at = result;
    const char* digit = text;
    if (*digit == '-') *at++ = *digit++;
    // The digits can run out, because the second rendering may round up to the next power of ten.
    // 9.9996 with 2 decimals becomes 1.00E+1, which needs four digits, so a 0 completes 10.00.
    for (int32_t i = 0; i < before + decimals; i++) {
        if (i == before) *at++ = separator;
        if (digit < mark && *digit == '.') digit++;
        *at++ = digit < mark ? *digit++ : '0';
    }
    if (exponentVariable && *exponentVariable == kForbidPrefixes) prefixes = false;
    const char* prefix = SIPrefix(exponent);
    // The text then carries no prefix of its own. Without a fitting prefix the variable becomes 0
    // and the exponent is written into the text.
    if (shared) *exponentVariable = prefix ? exponent : 0;
    if (!(shared && prefix)) {
        if (prefixes && prefix) {
            at = stpcpy(at, prefix);
        } else {
            *at++ = 'E';
            *at++ = exponent < 0 ? '-' : '+';
            const auto magnitude = static_cast<uint64_t>(std::abs(exponent));
            const int32_t count = CountDigits(magnitude);
            WriteDigits(at, magnitude, count);
            at += count;
        }
    }
    length = static_cast<int32_t>(at - result);
    if (length > size) {
        DbgMsg(kDAbort) << "buffer overflow imminent";
        length = size;
    }
    std::memcpy(buffer, result, static_cast<size_t>(length));
    return length;
}

int32_t WriteScalar(const Scalar& number, int32_t code, char* buffer, int32_t size, char separator,
                    int32_t* exponentVariable) {
    // The distance from the start of a range is the number of decimals.
    if (code >= kSICode && code < kEngineeringCode)
        return WriteInThousands(number, code - kSICode, true, buffer, size, separator, exponentVariable);
    if (code >= kEngineeringCode && code <= 162)
        return WriteInThousands(number, code - kEngineeringCode, false, buffer, size, separator, exponentVariable);
    return number.Write(code, buffer, size, separator);
}

// ---- complex numbers

bool IsComplexOnlyCode(int32_t code) {
    return (code >= kRectangularCode && code <= 299) || (code >= 512 && code <= 16895);
}

// "1.5 +2 i", or "2 arg 1.57" for polar codes.
int32_t WriteComplex(const ExtendedPair& number, int32_t code, char* buffer, int32_t size, char separator) {
    const bool polar = code < -64;
    ExtendedPair parts = number;
    // Polar codes lie 100 below the code for their parts: -97 asks for 3 significant digits, -104
    // for 4 decimals.
    if (polar) {
        parts = X87ToPolar(number);
        code += 100;
    } else if (IsComplexOnlyCode(code)) {
        // From 512 on, only the lowest four bits give the decimals, so 514 means 2, as does
        // kRectangularCode + 2.
        code = FixedForm(code < 512 ? code - kRectangularCode : code & 15);
    }
    // The first part may take half of the buffer at most, which leaves room for the second.
    int32_t length = WriteScalar(Scalar(parts.re), code, buffer, size / 2, separator, nullptr);
    const auto put = [&](const char* text) {
        while (*text && length < size) buffer[length++] = *text++;
    };
    put(polar ? " arg " : " ");
    constexpr int32_t kSignAndUnit = 3;  // "+" and " i"
    char second[kNumTextSize];
    // The test for a minus sign below reads this character even if nothing was written.
    second[0] = '\0';
    const int32_t room = std::clamp(size - length - kSignAndUnit, 0, kNumTextSize);
    const int32_t secondLength = WriteScalar(Scalar(parts.im), code, second, room, separator, nullptr);
    if (!polar && second[0] != '-') put("+");
    // Computed anew, since the plus sign may have taken a place.
    const int32_t fitting = std::min(secondLength, size - length);
    std::memcpy(buffer + length, second, static_cast<size_t>(fitting));
    length += fitting;
    // The unit is written whole or not at all.
    if (!polar && size - length >= 2) put(" i");
    return length;
}

int32_t WriteInteger(const void* value, int32_t type, int32_t code, char* buffer, int32_t size) {
    int64_t converted;
    if (!IsIntegerType(type)) {
        // For hexadecimal, octal and binary digits a negative number goes through the signed type,
        // so that its bits in two's complement are shown. Of a complex number only the real part
        // is looked at.
        const bool asSigned = code == kDecimalCode || (code != kUnsignedCode && X87LoadNumeric(type, value).re < 0);
        const int32_t integer = asSigned ? kNumI64 : kNumU64;
        ConvertNum(type, value, integer, &converted);
        value = &converted;
        type = integer;
    }
    const uint64_t bits = LoadInteger(type, value);
    if (code == kDecimalCode && NumTypeClass(type) == kNumClassSigned)
        return NumToStr(static_cast<int64_t>(bits), buffer, size, 10);
    const int32_t base = code == kHexCode ? 16 : code == kOctalCode ? 8 : code == kBinaryCode ? 2 : 10;
    // Keeps only the bits of the type's own width. For two bytes the mask is 0xFFFF, so a 16-bit
    // -1 gives FFFF even if loading extended its sign.
    return NumToStr(bits & ~uint64_t{0} >> (64 - 8 * NumTypeSize(type)), buffer, size, base);
}

}  // namespace

int32_t NumToTextEx(const void* value, int32_t type, int32_t code, char* buffer, int32_t size, char separator,
                    int32_t* exponentVariable) {
    const int32_t numberClass = NumTypeClass(type);
    const auto constant = [&](const char* text) {
        const int32_t length = std::min(static_cast<int32_t>(std::strlen(text)), size);
        std::memcpy(buffer, text, static_cast<size_t>(length));
        return length;
    };
    // A null value counts as zero and is answered before the type is checked.
    if (!value) return constant(numberClass == kNumClassComplex ? "0 + 0i" : "0");
    if (numberClass == kNumClassNone || type > 30) {
        DbgMsg(kDWarn) << "NumToText: no number has the type " << type;
        return 0;
    }
    // An unknown code is only logged, and the conversion goes on with it.
    if (!IsRealCode(code) && !(code >= kDecimalCode && code <= kBinaryCode) && !(code >= kSICode && code <= 162) &&
        !IsComplexOnlyCode(code))
        DbgMsg(kDWarnInternal) << "Bad k_code: " << code;

    int32_t length;
    if (type == kNumDouble && IsRealCode(code)) {  // a fast path for the most frequent case
        double number;
        // Copied bytewise, so the value needs no alignment.
        std::memcpy(&number, value, sizeof number);
        length = RealToText(number, std::min(code, kMaxSignificant), std::max(code, -63), buffer, size, separator);
    } else if (code >= kDecimalCode && code <= kBinaryCode) {
        length = WriteInteger(value, type, code, buffer, size);
    } else if (numberClass == kNumClassComplex) {
        length = WriteComplex(X87LoadNumeric(type, value), code, buffer, size, separator);
    } else if (IsComplexOnlyCode(code)) {
        // Codes for complex numbers give no text for a real one, and the buffer stays untouched.
        return 0;
    } else if (IsIntegerType(type) && NumTypeSize(type) == 8) {
        const uint64_t bits = LoadInteger(type, value);
        const bool negative = numberClass == kNumClassSigned && static_cast<int64_t>(bits) < 0;
        // The magnitude is negated as unsigned, so the smallest 64-bit integer keeps its right
        // value.
        length = WriteScalar({negative ? -bits : bits, negative}, code, buffer, size, separator, exponentVariable);
    } else {
        length = WriteScalar(Scalar(X87LoadNumeric(type, value).re), code, buffer, size, separator, exponentVariable);
    }
    // A text that fills the buffer to the last byte counts as an overflow too, so size must be
    // larger than the longest text expected.
    if (length >= size) DbgMsg(kDAbort) << "buffer overflow";
    return length;
}
// Uses the decimal point in force at the time of the call. Without an exponent variable, SI
// prefixes go straight into the text.
int32_t NumToText(const void* value, int32_t type, int16_t format, char* text, int32_t size) {
    return NumToTextEx(value, type, format, text, size, static_cast<char>(GetDecimalPointChar()), nullptr);
}
