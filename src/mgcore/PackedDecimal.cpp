// A number m * 2^e times a power of ten is computed as a 192-bit product. The power is exact, or up to four units of
// its 128th bit too small. This suffices to round all but a handful of numbers in 2^50; these are converted by the C
// library, exactly.
#include "mgcore/PackedDecimal.h"

#include <algorithm>
#include <bit>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

#include "mgcore/DebugStream.h"
#include "mgcore/FloatingPointConstants.h"

namespace {

using uint128_t = unsigned __int128;

// ---- powers of ten

struct Power {  // (high * 2^64 + low) * 2^(exponent - 127), the top bit set
    uint64_t high;
    uint64_t low;
    int32_t exponent;
};

constexpr int32_t kStep = 27;  // 5^27 is the highest power of five below 2^63
constexpr int32_t kSteps = 186;
// Larger than any power that extended numbers need, their digits included.
constexpr int32_t kMaxPower = kStep * kSteps;

// A power is the product of an entry of small and an entry of high and low, so 27 + 373 entries
// stand for the 10045 powers from -5022 to 5022. Only the powers of five are stored, since the
// factor 2^power changes nothing but the exponent.
struct PowerTable {
    uint64_t small[kStep];            // 5^i, shifted so that the top bit is set
    uint64_t high[2 * kSteps + 1];    // 5^(27 * (i - kSteps)), likewise
    uint64_t low[2 * kSteps + 1];
};

// 256 bits, the top word first. The top 128 bits are kept; the others absorb the truncations of all steps.
struct Wide {
    // The fifth word is room for the bits that one step produces below the 256 kept ones, so that
    // Normalise can shift real bits in instead of zeros. MakePowerTable clears it before each
    // step.
    uint64_t word[5];

    constexpr void Normalise() {
        // The value must not be zero, or this loop doesn't end.
        while (!word[0]) {
            for (int i = 0; i < 4; i++) word[i] = word[i + 1];
            word[4] = 0;
        }
        const int shift = __builtin_clzll(word[0]);
        // Without this return, a shift of 0 would lead to a right shift by 64 below, which is
        // undefined.
        if (!shift) return;
        for (int i = 0; i < 4; i++) word[i] = word[i] << shift | word[i + 1] >> (64 - shift);
        word[4] <<= shift;
    }
    // Multiplies the first four words and moves the result down by one word, to make room for the
    // carry at the top. Going from the last word to the first, it reads each word before it
    // overwrites it. The old fifth word is lost.
    constexpr void Multiply(uint64_t factor) {
        uint64_t carry = 0;
        for (int i = 3; i >= 0; i--) {
            const uint128_t product = static_cast<uint128_t>(word[i]) * factor + carry;
            word[i + 1] = static_cast<uint64_t>(product);
            carry = static_cast<uint64_t>(product >> 64);
        }
        word[0] = carry;
        Normalise();
    }
    // Long division from the top word on. The rest is smaller than the divisor, so each quotient
    // fits into 64 bits. The division goes on into the fifth word and yields 64 more bits there.
    constexpr void Divide(uint64_t divisor) {
        uint64_t rest = 0;
        for (uint64_t& w : word) {
            const uint128_t dividend = static_cast<uint128_t>(rest) << 64 | w;
            w = static_cast<uint64_t>(dividend / divisor);
            rest = static_cast<uint64_t>(dividend % divisor);
        }
        Normalise();
    }
};

constexpr PowerTable MakePowerTable() {
    PowerTable table{};
    uint64_t power = 1;
    for (int i = 0; i < kStep; i++, power *= 5) table.small[i] = power << __builtin_clzll(power);
    const uint64_t step = power;  // 5^27
    Wide up{{uint64_t{1} << 63}}, down = up;
    // Fills the table from the middle outwards. Both values start as 1 with the top bit set, so
    // the middle entry is written twice with the same words.
    for (int i = 0; i <= kSteps; i++) {
        table.high[kSteps + i] = up.word[0];
        table.low[kSteps + i] = up.word[1];
        table.high[kSteps - i] = down.word[0];
        table.low[kSteps - i] = down.word[1];
        up.word[4] = down.word[4] = 0;
        up.Multiply(step);
        down.Divide(step);
    }
    return table;
}
constexpr PowerTable kPowers = MakePowerTable();

constexpr int32_t FloorLog2OfPower10(int32_t power) { return static_cast<int32_t>(power * 14267572527 >> 32); }
constexpr int32_t FloorLog10OfPower2(int32_t power) { return static_cast<int32_t>(power * int64_t{1292913986} >> 32); }

constexpr bool IsExactPower(int32_t power) { return power >= 0 && power <= 55; }  // 5^55 has 128 bits

Power PowerOfTen(int32_t power) {  // within kMaxPower
    // Adding kMaxPower keeps the operands from being negative, so that the division rounds down.
    // For the power -1, 5021 / 27 gives step 185 and the remainder 26, and 5^(27 * (185 - 186)) *
    // 5^26 is 5^-1.
    const int32_t step = (power + kMaxPower) / kStep;
    const uint64_t factor = kPowers.small[(power + kMaxPower) % kStep];
    const uint128_t low = static_cast<uint128_t>(kPowers.low[step]) * factor;
    uint128_t product = static_cast<uint128_t>(kPowers.high[step]) * factor + static_cast<uint64_t>(low >> 64);
    // Both factors have their top bit set, so the product is at least 2^126 and needs a shift by
    // one bit at most. The bit that moves in comes from the lower product.
    if (!(product >> 127)) product = product << 1 | (static_cast<uint64_t>(low) >> 63);
    return {static_cast<uint64_t>(product >> 64), static_cast<uint64_t>(product), FloorLog2OfPower10(power)};
}

struct Product {  // 192 bits, of which the first or the second one is set
    uint64_t high;
    uint64_t middle;
    uint64_t low;
};
// The significand must have its top bit set, otherwise the product loses precision at the top. The
// upper half of the low product is carried into the high one, which can't overflow 128 bits.
Product Times(uint64_t significand, const Power& power) {
    const uint128_t low = static_cast<uint128_t>(significand) * power.low;
    const uint128_t high = static_cast<uint128_t>(significand) * power.high + static_cast<uint64_t>(low >> 64);
    return {static_cast<uint64_t>(high >> 64), static_cast<uint64_t>(high), static_cast<uint64_t>(low)};
}

constexpr uint64_t kUncertain = 16;  // more than the error of a product, in the 64 bits behind its result
constexpr uint64_t kHalf = uint64_t{1} << 63;

constexpr uint64_t kTens[20] = {1,
                                10,
                                100,
                                1000,
                                10000,
                                100000,
                                1000000,
                                10000000,
                                100000000,
                                1000000000,
                                10000000000,
                                100000000000,
                                1000000000000,
                                10000000000000,
                                100000000000000,
                                1000000000000000,
                                10000000000000000,
                                100000000000000000,
                                1000000000000000000,
                                10000000000000000000u};

// ---- numbers to digits

// A PackedDecimal in a form suited for computing.
struct Decimal {
    // The number is digits * 10^exponent, so the exponent belongs to the last digit and the
    // leading digit stands for 10^(exponent + leading). For infinity and NaN, exponent is only a
    // marker and digits is 0.
    uint64_t digits;
    int32_t exponent;
    int32_t leading;  // index of the leading digit
    bool negative;
    bool IsSpecial() const { return exponent == kInfinityExponent || exponent == kNaNExponent; }
};

// The parts of an extended number. A double is taken apart without the slow loads and stores of the old unit.
struct Extended {
    uint64_t significand;
    uint16_t signExponent;

    explicit Extended(long double value) {
        std::memcpy(&significand, &value, 8);
        std::memcpy(&signExponent, reinterpret_cast<const char*>(&value) + 8, 2);
    }
    explicit Extended(double value) {
        const auto bits = std::bit_cast<uint64_t>(value);
        const int32_t exponent = static_cast<int32_t>(bits >> 52 & 0x7FF);
        // Zeros, denormals, infinities and NaNs have no implied leading one, or no ordinary
        // exponent. The conversion to long double gives them the right form, in which denormal
        // doubles are normal numbers.
        if (exponent == 0 || exponent == 0x7FF) {
            *this = Extended(static_cast<long double>(value));
            return;
        }
        // The shift by 11 leaves the lowest bit of the exponent at the top, where the explicit
        // leading one of the extended format covers it.
        significand = uint64_t{1} << 63 | bits << 11;
        signExponent = static_cast<uint16_t>((bits >> 63 << 15) | static_cast<uint64_t>(exponent + 16383 - 1023));
    }
    long double Magnitude() const {
        long double value = 0;
        const uint16_t exponent = signExponent & 0x7FFF;
        std::memcpy(&value, &significand, 8);
        std::memcpy(reinterpret_cast<char*>(&value) + 8, &exponent, 2);
        return value;
    }
};

// The first count digits of a positive number (0 to 18 of them), rounded to the nearest, ties to even.
uint64_t RoundedByLibrary(long double value, int32_t count) {
    char text[80];
    snprintf(text, sizeof text, "%.60Le", value);  // only a tie has 40 zeros behind a 5
    char digits[61];
    digits[0] = text[0];
    // Copies the 60 digits in front of the exponent, so that the length of the separator doesn't
    // matter.
    std::memcpy(digits + 1, std::strchr(text, 'e') - 60, 60);  // the locale's separator may have several bytes
    uint64_t result = 0;
    for (int32_t i = 0; i < count; i++) result = result * 10 + static_cast<uint64_t>(digits[i] - '0');
    const char* rest = digits + count;
    const bool tie =
        rest[0] == '5' && std::all_of(rest + 1, static_cast<const char*>(digits) + 61, [](char c) { return c == '0'; });
    // On a tie the last digit becomes even: 25 rounded to one digit has the rest 500... and stays
    // 2, while 35 becomes 4. With a count of 0 the first digit alone belongs to the rest, and the
    // result is 0 or 1.
    return result + (tie ? result & 1 : rest[0] >= '5');
}

// A positive n asks for that many significant digits, and n <= 0 for -n digits behind the point;
// neither gives more than kMaxDecimalDigits. The number is scaled by a power of ten to a whole
// number of 18 or 19 digits, which is then cut to the wanted length and rounded.
Decimal ToDecimal(const Extended& value, int32_t n) {
    const auto [significand, signExponent] = value;
    const int32_t biased = signExponent & 0x7FFF;
    const bool negative = signExponent >> 15;
    if (biased == 0x7FFF) {
        // The top bit of the significand is the explicit leading one and doesn't tell infinity
        // from NaN. A NaN loses its sign here.
        const bool infinite = !(significand << 1);
        return {0, infinite ? kInfinityExponent : kNaNExponent, 0, infinite && negative};
    }
    // A zero keeps the requested number of places, and its leading digit stands for 10^0: n = 3
    // gives the exponent -2 and the leading index 2, which is 0.00.
    const int32_t zeroLeading = n > 0 ? n - 1 : -n;
    const Decimal zero{0, -zeroLeading, zeroLeading, negative};
    if (!significand) return zero;

    // Computes the first 18 or 19 digits of the number, and the rest in units of 2^-64.
    const int32_t shift = __builtin_clzll(significand);
    const int32_t binary = (biased ? biased : 1) - 16383 - shift;  // floor(log2)
    // The scale runs from 17 - 4931 = -4914 for the largest numbers to 17 + 4951 = 4968 for the
    // smallest denormal, which is within kMaxPower.
    const int32_t scale = kMaxDecimalDigits - 1 - FloorLog10OfPower2(binary);
    const Power power = PowerOfTen(scale);
    const Product product = Times(significand << shift, power);
    // For the number 1, binary is 0, the scale is 17 and the exponent of 10^17 is 56, so down is
    // 6. It must stay between 1 and 63, because the next lines shift by down and by 64 - down.
    const int32_t down = 62 - binary - power.exponent;  // the bits from the top word down to the whole digits: 2 to 8
    uint64_t whole = product.high >> down;
    uint64_t fraction = product.high << (64 - down) | product.middle >> down;
    const bool exact = IsExactPower(scale);
    if (exact) {
        // Any bit further down sets the lowest bit of the fraction, so that a number just above a
        // tie doesn't pass for one.
        fraction |= (product.middle << (64 - down) | product.low) != 0;
    } else if (fraction >= -kUncertain) {
        // The power may be slightly too small, so a fraction this close to 1 is taken for a whole
        // number that fell short. Otherwise 10^17 could appear as 99999999999999999 and a
        // fraction.
        fraction = 0;
        whole++;
    }

    const int32_t available = whole >= kTens[18] ? 19 : 18;
    int32_t top = available - 1 - scale;  // the power of ten of the first digit
    // With n <= 0 the count depends on the size of the number: 123.456 has top 2, so n = -2 wants
    // 2 + 2 + 1 = 5 digits.
    int32_t wanted = n > 0 ? std::min(n, kMaxDecimalDigits) : std::min(top - n + 1, kMaxDecimalDigits);
    // A count of 0 must go on, because rounding can still make a digit: 0.06 with n = -1 has top
    // -2 and wants 0 digits, but becomes 0.1. With a negative count the number is below a tenth of
    // the last place and can only become zero.
    if (wanted < 0) return zero;

    const int32_t dropped = available - wanted;
    uint64_t digits = whole / kTens[dropped];
    const uint64_t rest = whole % kTens[dropped];
    const uint64_t half = dropped ? kTens[dropped] / 2 : 0;
    // Compares the rest with one half. When they are equal, or no digit is dropped, the fraction decides.
    const uint64_t middle = dropped ? 0 : kHalf;
    if (rest != half) {
        digits += rest > half;
    } else if (!exact && fraction - middle + kUncertain <= 2 * kUncertain) {
        digits = RoundedByLibrary(value.Magnitude(), wanted);
    } else {
        // 2.5 with n = 1 gives the whole number 250000000000000000, of which 17 digits are
        // dropped. The rest equals one half and the fraction is 0, so the even digit 2 stays.
        digits += fraction == middle ? digits & 1 : fraction > middle;
    }

    if (!digits) return zero;
    // 9.96 with n = 2 rounds from 99 to 100, which equals kTens[2]. It becomes 10 with top 1, so
    // the number of digits stays as wanted.
    if (digits == kTens[wanted]) {  // a carry has made a new digit
        top++;
        if (wanted) digits /= 10;
        else wanted = 1;
    }
    return {digits, top - wanted + 1, wanted - 1, negative};
}

// ---- digits to text

constexpr auto kPairs = [] {
    // The struct is needed because a function can't return a bare array.
    struct { char text[200]; } pairs{};
    for (int i = 0; i < 100; i++) {
        pairs.text[2 * i] = static_cast<char>('0' + i / 10);
        pairs.text[2 * i + 1] = static_cast<char>('0' + i % 10);
    }
    return pairs;
}();

constexpr int32_t kMaxShownDigits = kMaxDecimalDigits + 1;  // a number that was read from text has a zero in front

// Appends to a buffer of limited size; text that doesn't fit is dropped.
class Writer {
public:
    Writer(char* buffer, int32_t size) : m_start(buffer), m_at(buffer), m_end(buffer + std::max(size, 0)) {}
    void Put(char c) {
        if (m_at < m_end) *m_at++ = c;
    }
    void Put(const char* text, int32_t n) {
        n = Fitting(n);
        if (!n) return;
        std::memcpy(m_at, text, static_cast<size_t>(n));
        m_at += n;
    }
    void Zeros(int32_t n) {
        n = Fitting(n);
        if (!n) return;
        std::memset(m_at, '0', static_cast<size_t>(n));
        m_at += n;
    }
    int32_t Length() const { return static_cast<int32_t>(m_at - m_start); }

private:
    // Negative counts become 0, and longer ones are cut to the room that is left. Length therefore
    // counts the characters stored, and no terminating zero is written.
    int32_t Fitting(int32_t n) const { return static_cast<int32_t>(std::clamp<ptrdiff_t>(n, 0, m_end - m_at)); }
    char* m_start;
    char* m_at;
    char* m_end;
};

struct DigitText {
    char text[kMaxShownDigits];
    int32_t count;
    int32_t top;  // the power of ten of the first digit

    // Writes n digits from that power of ten on, with zeros where the number has none.
    void Write(Writer& out, int32_t from, int32_t n) const {
        // The n places split into zeros before the first digit, own digits, and zeros behind the
        // last one. For 0.0012, whose digits are 12 with top -3, from = -1 and n = 4 give two
        // zeros and then 12. For 1.23 they give 23 and then two zeros.
        const int32_t before = std::clamp(from - top, 0, n);
        const int32_t first = std::max(top - from, 0);
        const int32_t own = std::clamp(count - first, 0, n - before);
        out.Zeros(before);
        // Without own digits, first may lie far behind the array, and even forming that pointer
        // would be undefined.
        if (own) out.Put(text + first, own);
        out.Zeros(n - before - own);
    }
};

bool UsesFixed(int32_t top, int32_t code, int32_t size) {
    // A positive code asks for exponent notation, and others for -code decimals, 63 at most. The
    // first comparison leaves room for a sign and the separator: -123.45 has top 2 and two
    // decimals, takes 7 characters, and passes from size 8 on.
    return code <= 0 && top + std::min(-code, 63) < size - 3 && top <= 307 && code < size - 7;
}

void WriteInteger(const DigitText& digits, Writer& out) {
    int32_t zeros = 0;
    while (zeros < digits.count && zeros <= digits.top && digits.text[zeros] == '0') zeros++;
    // Without a digit other than zero before the point, a single 0 is written. Otherwise the
    // leading zeros are skipped, and 0012 with top 3 becomes 12.
    if (zeros == digits.count || zeros > digits.top) return out.Put('0');
    digits.Write(out, digits.top - zeros, digits.top - zeros + 1);
}

int32_t LayOut(const DigitText& digits, bool negative, int32_t code, char* buffer, int32_t size, char separator) {
    Writer out(buffer, size);
    if (negative) out.Put('-');
    const int32_t decimals = std::min(-code, 63);
    const bool fixed = UsesFixed(digits.top, code, size);
    int32_t shown = code > 0 ? code : decimals + 1;
    // Eight characters are set aside: the sign, the separator, E with its own sign, and four
    // digits of the exponent.
    if (shown >= size - 7) shown = size - 8;
    // When not even one digit fits beside an exponent, only the integer part is written, and the
    // writer cuts it at the end of the buffer.
    if (fixed || shown < 1) {
        WriteInteger(digits, out);
        if (!fixed || !decimals) return out.Length();
        out.Put(separator);
        digits.Write(out, -1, decimals);
        return out.Length();
    }
    out.Put(digits.text[0]);
    if (shown > 1) {
        out.Put(separator);
        digits.Write(out, digits.top - 1, shown - 1);
    }
    // The power is the sum of two 16-bit fields and has five digits at most. For 0, CountDigits
    // answers 1, which gives E+0.
    char exponent[6];
    const uint64_t magnitude = static_cast<uint64_t>(std::abs(digits.top));
    const int32_t length = CountDigits(magnitude);
    WriteDigits(exponent, magnitude, length);
    out.Put(digits.top < 0 ? "E-" : "E+", 2);
    out.Put(exponent, length);
    return out.Length();
}

int32_t SpecialToText(int32_t exponent, bool negative, char* buffer, int32_t size) {
    Writer out(buffer, size);
    if (exponent == kNaNExponent) out.Put("NaN", 3);
    else if (negative) out.Put("-Inf", 4);
    else out.Put("Inf", 3);
    return out.Length();
}

void ReportDamage(const PackedDecimal& number, const char* what) {
    char digits[9 * 5 + 1];
    // Each call writes five characters and a terminating zero, which the next call overwrites.
    for (int i = 0; i < 9; i++) snprintf(digits + 5 * i, 6, " 0x%02x", number.digits[i]);
    DbgMsg(kDPrintf) << "sign " << number.sign << ", exp " << int16_t{number.exponent} << ", mdigits "
                     << int16_t{number.digitField} << ", m" << digits;
    DbgMsg(kDAbort) << what;
}

// The last two digits are in the first byte, the higher of them in the upper half: 1234 is stored
// as 0x34, 0x12.
uint64_t UnpackDigits(const PackedDecimal& number) {
    uint64_t digits = 0;
    for (int i = 8; i >= 0; i--) digits = digits * 100 + (number.digits[i] >> 4) * 10u + (number.digits[i] & 15);
    return digits;
}
void PackDigits(uint64_t digits, PackedDecimal* out) {
    for (uint8_t& byte : out->digits) {
        const uint64_t two = digits % 100;
        byte = static_cast<uint8_t>(two / 10 << 4 | two % 10);
        digits /= 100;
    }
}

}  // namespace

int32_t CountDigits(uint64_t value) {
    value |= 1;  // changes only the number of digits of 0
    // 1233 / 4096 is close to log10(2), so the number of bits gives the number of digits or one
    // less, and the table settles which. 999 and 1000 both have 10 bits and the estimate 3; only
    // 1000 reaches kTens[3] and gets 4.
    const int32_t estimate = (64 - __builtin_clzll(value)) * 1233 >> 12;
    return estimate + (value >= kTens[estimate]);
}

// Writes blocks of eight digits, whose halves and quarters can be computed in parallel.
void WriteDigits(char* out, uint64_t value, int32_t count) {
    const auto pair = [](char* at, uint32_t two) { std::memcpy(at, kPairs.text + 2 * two, 2); };
    // Fills the text from its end, with zeros in front if the value is shorter than count.
    // 1234567890 with a count of 10 first writes 34567890 at offset 2, and the remaining 12 goes
    // to the front as a pair.
    for (; count >= 8; count -= 8) {
        const uint64_t rest = value / 100000000;
        const auto eight = static_cast<uint32_t>(value - rest * 100000000);
        const uint32_t high = eight / 10000, low = eight % 10000;
        char* const at = out + count - 8;
        pair(at, high / 100);
        pair(at + 2, high % 100);
        pair(at + 4, low / 100);
        pair(at + 6, low % 100);
        value = rest;
    }
    auto last = static_cast<uint32_t>(value % 100000000);
    for (; count >= 2; count -= 2, last /= 100) pair(out + count - 2, last % 100);
    if (count) *out = static_cast<char>('0' + last % 10);
}

void X87ToPackedDecimal(long double value, int32_t n, PackedDecimal* out) {
    const Decimal number = ToDecimal(Extended(value), n);
    PackDigits(number.digits, out);
    out->sign = number.negative ? 0x80 : 0;
    out->exponent = static_cast<int16_t>(number.exponent);
    out->digitField = static_cast<int16_t>(number.leading);
}

static int32_t WriteReal(const Extended& value, int32_t n, int32_t code, char* buffer, int32_t size, char separator) {
    const Decimal number = ToDecimal(value, n);
    // This must come before the layout, which would take the marker in exponent for a power of
    // ten.
    if (number.IsSpecial()) return SpecialToText(number.exponent, number.negative, buffer, size);
    DigitText digits;
    digits.count = std::min(number.leading + 1, kMaxShownDigits);
    digits.top = number.exponent + number.leading;
    if (code <= 0 && size > 8 && !UsesFixed(digits.top, code, size)) {  // exponent notation shows fewer digits
        const int32_t shown = std::min(-code, 63) + 1;
        // Starts again from the value itself, because rounding the rounded digits once more could
        // give a wrong last digit. The positive code rules out a second repetition, and a size
        // above 8 keeps the number of digits positive.
        return WriteReal(value, std::min({shown, n > 0 ? n : 17, size - 8}), shown, buffer, size, separator);
    }
    WriteDigits(digits.text, number.digits, digits.count);
    return LayOut(digits, number.negative, code, buffer, size, separator);
}

int32_t RealToText(long double value, int32_t n, int32_t code, char* buffer, int32_t size, char separator) {
    return WriteReal(Extended(value), n, code, buffer, size, separator);
}
int32_t RealToText(double value, int32_t n, int32_t code, char* buffer, int32_t size, char separator) {
    return WriteReal(Extended(value), n, code, buffer, size, separator);
}

int32_t PackedDecimalToText(const PackedDecimal& number, int32_t code, char* buffer, int32_t size, char separator) {
    if (number.exponent == kInfinityExponent || number.exponent == kNaNExponent)
        return SpecialToText(number.exponent, number.sign != 0, buffer, size);
    DigitText digits;
    // The digit field holds the index of the leading digit. The clamp keeps the count within the
    // text array, whatever the field contains.
    digits.count = std::clamp(number.digitField + 1, 1, kMaxShownDigits);
    digits.top = number.exponent + number.digitField;
    for (int32_t i = 0; i < digits.count; i++) {
        const int32_t index = digits.count - 1 - i;
        // The text runs from the leading digit down, while the stored digits count from the last
        // one up. Index 18 has no place in the nine bytes and reads as 0.
        const int32_t digit = index < kMaxDecimalDigits ? number.digits[index / 2] >> (index % 2 * 4) & 15 : 0;
        if (digit > 9) {
            ReportDamage(number, !UsesFixed(digits.top, code, size) ? "bad pdr, exp fmt"
                                 : digits.top - i >= 0             ? "bad pdr, dec fmt"
                                                                   : "bad pdr, dec fmt, exp < 0");
            return 0;
        }
        digits.text[i] = static_cast<char>('0' + digit);
    }
    return LayOut(digits, number.sign != 0, code, buffer, size, separator);
}

// ---- digits to numbers

static long double DigitsToNumber(uint64_t digits, int32_t exponent) {
    if (!digits) return 0;
    const auto byLibrary = [&] {
        char text[32];
        // The text has no decimal separator, so the locale can't change how strtold reads it.
        snprintf(text, sizeof text, "%lluE%d", static_cast<unsigned long long>(digits), exponent);
        return strtold(text, nullptr);
    };
    if (std::abs(exponent) > kMaxPower) return byLibrary();
    const int32_t shift = __builtin_clzll(digits);
    const Power power = PowerOfTen(exponent);
    Product product = Times(digits << shift, power);
    int32_t binary = 64 - shift + power.exponent;  // floor(log2) of the result
    // The top bit of a significand must be set. For 1 * 10^0 the product is 2^190, so it moves up
    // by one bit and binary goes from 1 to 0.
    if (!(product.high >> 63)) {
        product.high = product.high << 1 | product.middle >> 63;
        product.middle = product.middle << 1 | product.low >> 63;
        product.low <<= 1;
        binary--;
    }
    const bool exact = IsExactPower(exponent);
    // Only the neighbourhood of one half matters. If the error kept a carry from reaching the top
    // word, the middle word is close to 2^64, and rounding up makes that carry good.
    if (!exact && product.middle - kHalf + kUncertain <= 2 * kUncertain) return byLibrary();
    const bool up = product.middle > kHalf || (product.middle == kHalf && (product.low || (product.high & 1)));
    // A significand of all ones overflows to 0 when rounded up; the result is then the next power
    // of two.
    if (up && !++product.high) {
        product.high = kHalf;
        binary++;
    }
    const int32_t biased = binary + 16383;
    // A denormal has fewer bits and must be rounded at another place, so the rounding above can't
    // be used for it.
    if (biased < 1 || biased > 0x7FFE) return byLibrary();  // denormal, or too large
    long double result = 0;
    const auto word = static_cast<uint16_t>(biased);
    std::memcpy(&result, &product.high, 8);
    std::memcpy(reinterpret_cast<char*>(&result) + 8, &word, 2);
    return result;
}

// The digit field plays no part here, because exponent already belongs to the last stored digit.
long double PackedDecimalToX87(const PackedDecimal& number) {
    if (number.exponent == kNaNExponent) return FPConstExtNaN();
    const long double magnitude = number.exponent == kInfinityExponent
                                      ? FPConstExtPosInf()
                                      : DigitsToNumber(UnpackDigits(number), number.exponent);
    return number.sign == 0x80 ? -magnitude : magnitude;
}

// ---- text to digits

namespace {

// Reads a text once from front to back, up to its length or a zero byte. The first 18 digits
// behind leading zeros go into one number and further ones into a string, while m_power keeps
// track of the point. Scan fills in its result for invalid text too, from what was read until
// then.
class Scanner {
public:
    Scanner(const char* text, int32_t length, char separator)
        : m_at(text), m_end(text + strnlen(text, static_cast<size_t>(std::max(length, 0)))), m_separator(separator) {}

    bool Scan(PackedDecimal* out) {
        const bool valid = ScanAll() && m_at == m_end;
        PackDigits(m_digits, out);
        out->sign = m_negative ? 0x80 : 0;
        // m_power grows with the length of the text, hence the sum in 64 bits. The clamp makes it
        // fit into the field, and 8191 is still beyond the range of extended numbers.
        out->exponent =
            static_cast<int16_t>(m_special ? m_special : std::clamp<int64_t>(m_power + m_exponent, -8191, 8191));
        // The field is one more than the index of the leading digit, which puts a zero in front:
        // 12 gets the field 2 and counts as 012.
        out->digitField = static_cast<int16_t>(m_beyondZeros ? m_stored : 1);
        return valid;
    }
    // Call it after Scan. Answers all digits if some didn't fit into its result; else null.
    const char* AllDigits() {
        // Further zeros are covered by m_power. Otherwise the whole number is written again for
        // strtold: 1234567890123456789 has 18 stored digits, the further digit 9 and the power 1,
        // and gives the exponent 1 - 1 = 0. The text belongs to the scanner and replaces
        // m_further, so a second call would not work.
        if (m_further.find_first_not_of('0') == std::string::npos) return nullptr;
        const int64_t exponent = m_power + m_exponent - static_cast<int64_t>(m_further.size());
        m_further = (m_negative ? "-" : "") + std::to_string(m_digits) + m_further + "E" + std::to_string(exponent);
        return m_further.c_str();
    }

private:
    bool ScanAll() {
        bool valid = true;
        for (; !AtEnd() && !StartsNumber(); m_at++) {  // characters in front of the number only make the text invalid
            if (*m_at == '0') m_anyDigit = true;
            else valid = false;
        }
        if (!AtEnd() && (*m_at == '+' || *m_at == '-')) {
            m_negative = *m_at++ == '-';
            for (; !AtEnd() && (*m_at == '0' || *m_at == ' '); m_at++) m_anyDigit |= *m_at == '0';
        }
        // A text of zeros alone ends here and is valid; an empty one or a lone sign isn't.
        if (AtEnd()) return valid && m_anyDigit;
        // Characters behind inf or nan stay unread, which makes Scan answer false.
        if ((m_special = SpecialAt())) {
            m_at += 3;
            return valid;
        }
        m_beyondZeros = IsDigitAt() || IsPointAt() || IsExponentAt();
        ScanMantissa();
        // A point or an exponent without any digit is no number, but zeros skipped earlier count,
        // so 0e5 is valid.
        if (!m_anyDigit) return false;
        if (!AtEnd() && IsExponentAt()) ScanExponent();
        return valid;
    }

    int16_t SpecialAt() const {
        if (m_end - m_at < 3) return 0;
        return !strncasecmp(m_at, "inf", 3) ? kInfinityExponent : !strncasecmp(m_at, "nan", 3) ? kNaNExponent : 0;
    }

    void ScanMantissa() {
        for (; IsDigitAt(); m_at++) Take(0);
        if (!AtEnd() && *m_at == ' ') {  // digits behind a blank only count for the size of the number
            // 12 345 keeps the digits 12 and raises the power by 3, which gives 12000.
            for (; IsDigitAt() || (!AtEnd() && *m_at == ' '); m_at++) m_power += *m_at != ' ';
            if (IsPointAt()) m_at++, SkipIgnored();
        } else if (IsPointAt()) {
            for (m_at++; IsDigitAt(); m_at++) Take(-1);
            if (!AtEnd() && *m_at == ' ') SkipIgnored();
        }
    }
    void SkipIgnored() {
        while (IsDigitAt() || (!AtEnd() && *m_at == ' ')) m_at++;
    }

    // Takes a digit before the point (step 0) or behind it (-1).
    void Take(int32_t step) {
        const int32_t digit = *m_at - '0';
        m_anyDigit = true;
        // Zeros in front of the first other digit only move the point: in 0.05 the zero behind the
        // point lowers the power to -1 and the 5 lowers it to -2, so the number is 5 * 10^-2.
        if (!m_stored && !digit) {
            m_power += step;
        } else if (m_stored < kMaxDecimalDigits) {
            m_digits = m_digits * 10 + static_cast<uint64_t>(digit);
            m_stored++;
            m_power += step;
        } else {
            // A digit that isn't stored raises the power if it is before the point and leaves it
            // alone behind the point.
            m_power += step + 1;
            m_further += *m_at;
        }
    }

    void ScanExponent() {
        const auto skipBlanks = [&] {
            while (!AtEnd() && *m_at == ' ') m_at++;
        };
        m_at++;
        skipBlanks();
        const bool negative = !AtEnd() && *m_at == '-';
        if (!AtEnd() && (*m_at == '+' || *m_at == '-')) m_at++;
        skipBlanks();
        // Further digits are read but ignored once the exponent has reached 10000, so it stays
        // below 100000 and can't overflow. An E without digits means the exponent 0.
        for (; IsDigitAt(); m_at++)
            if (m_exponent < 10000) m_exponent = m_exponent * 10 + (*m_at - '0');
        if (negative) m_exponent = -m_exponent;
    }

    bool AtEnd() const { return m_at == m_end; }
    bool IsDigitAt() const { return !AtEnd() && *m_at >= '0' && *m_at <= '9'; }
    bool IsPointAt() const { return !AtEnd() && (*m_at == m_separator || *m_at == '.'); }
    bool IsExponentAt() const { return !AtEnd() && (*m_at == 'e' || *m_at == 'E'); }
    // The caller must check for the end first. A zero isn't a start, so that ScanAll skips leading
    // zeros and remembers them as digits.
    bool StartsNumber() const {
        if (IsDigitAt()) return *m_at != '0';
        return IsPointAt() || IsExponentAt() || *m_at == '+' || *m_at == '-' || SpecialAt();
    }

    const char* m_at;
    const char* m_end;
    char m_separator;
    uint64_t m_digits = 0;
    int32_t m_stored = 0;
    std::string m_further;   // the digits behind the stored ones
    int64_t m_power = 0;     // the power of ten of the last stored digit, without the exponent
    int32_t m_exponent = 0;  // as written in the text
    int16_t m_special = 0;
    bool m_negative = false;
    bool m_anyDigit = false;     // zeros count
    bool m_beyondZeros = false;  // a digit, a point or an exponent was read behind leading zeros
};

}  // namespace

int32_t TextToPackedDecimal(const char* text, int32_t length, PackedDecimal* out, char separator) {
    return Scanner(text, length, separator).Scan(out);
}
int32_t TextToReal(const char* text, int32_t length, long double* out, char separator) {
    Scanner scanner(text, length, separator);
    PackedDecimal decimal;
    const bool valid = scanner.Scan(&decimal);
    // With more than 18 digits that matter, strtold converts the full text, because the packed
    // number has lost some. The scanner must outlive this pointer.
    const char* const digits = scanner.AllDigits();
    *out = digits ? strtold(digits, nullptr) : PackedDecimalToX87(decimal);
    return valid;
}
