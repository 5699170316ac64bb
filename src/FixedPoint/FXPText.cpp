// Fixed-point numbers as text, exact in both directions.
#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <string_view>
#include <vector>

#include "FixedPoint/FXP.h"

namespace {

// A large natural number; the lowest word first, no zeros at the top.
class Natural {
public:
    // Zero becomes an empty vector, and IsZero and BitLength rely on that: whatever changes the
    // words must leave no zero word at the top.
    explicit Natural(uint64_t value = 0) {
        for (; value; value >>= 32) m_words.push_back(static_cast<uint32_t>(value));
    }
    bool IsZero() const { return m_words.empty(); }
    int64_t BitLength() const {
        return m_words.empty() ? 0 : static_cast<int64_t>(m_words.size()) * 32 - std::countl_zero(m_words.back());
    }
    // Works in place from the lowest word up. A word times the factor plus the carry stays below
    // 2^64, so rest can't overflow. The factor must not be 0, which would leave zero words at the
    // top. An empty number becomes just the carry.
    void MultiplyAdd(uint32_t factor, uint32_t carry = 0) {
        uint64_t rest = carry;
        for (uint32_t& word : m_words) {
            rest += uint64_t{word} * factor;
            word = static_cast<uint32_t>(rest);
            rest >>= 32;
        }
        if (rest) m_words.push_back(static_cast<uint32_t>(rest));
    }
    // Long division from the top word down. The rest is smaller than the divisor, so each partial
    // quotient fits 32 bits.
    uint32_t Divide(uint32_t divisor) {  // answers the remainder
        uint64_t rest = 0;
        for (size_t i = m_words.size(); i-- > 0;) {
            rest = rest << 32 | m_words[i];
            m_words[i] = static_cast<uint32_t>(rest / divisor);
            rest %= divisor;
        }
        while (!m_words.empty() && !m_words.back()) m_words.pop_back();
        return static_cast<uint32_t>(rest);
    }
    // Doubles up to 31 times, then puts whole zero words below: 70 is six doublings and two words.
    // Zero returns early, since inserted words would be zeros at its top. The count must not be
    // negative.
    void ShiftLeft(int64_t count) {
        if (IsZero()) return;
        for (; count % 32; count--) MultiplyAdd(2);
        m_words.insert(m_words.begin(), static_cast<size_t>(count / 32), 0);
    }
    // Indexes outside the number read as 0, negative ones too. BitsFrom needs this above the top,
    // and FromRadixText when it looks at bit drop - 1 with a drop of 0.
    bool Bit(int64_t index) const {
        return index >= 0 && index < BitLength() && (m_words[static_cast<size_t>(index / 32)] >> (index % 32) & 1);
    }
    bool AnyBitBelow(int64_t index) const {
        for (int64_t i = 0; i < index; i++)
            if (Bit(i)) return true;
        return false;
    }
    uint64_t BitsFrom(int64_t index) const {  // the 64 bits from index upward
        uint64_t bits = 0;
        for (int i = 63; i >= 0; i--) bits = bits << 1 | Bit(index + i);
        return bits;
    }

private:
    std::vector<uint32_t> m_words;
};

void Multiply(Natural& number, uint32_t base, int64_t power) {
    for (; power > 0; power--) number.MultiplyAdd(base);
}

// Digits, the lowest first; digit i has the weight 10^(exponent + i).
struct DecimalDigits {
    // 12.5 is {5, 2, 1} with exponent -1, so Top() is 1. Without digits the value is 0, and Top()
    // is exponent - 1.
    bool negative = false;
    int32_t exponent = 0;
    std::vector<uint8_t> digits;

    int32_t Top() const { return exponent + static_cast<int32_t>(digits.size()) - 1; }
    uint8_t At(int32_t position) const {
        return position < exponent || position > Top() ? uint8_t{0} : digits[static_cast<size_t>(position - exponent)];
    }
    // Rounds to the position; ties go to the even digit.
    void Round(int32_t position) {
        if (position <= exponent) return;
        // The value is below a tenth of the new unit and can't round up. At Top() + 1 it still
        // can: 7 rounded to position 1 loses its digit and gets a 1 pushed, which is 10.
        if (position > Top() + 1) {
            digits.clear();
            exponent = position;
            return;
        }
        bool up = At(position - 1) > 5;
        // Exactly half goes to the even digit, but a nonzero digit further down makes it more than
        // half: 2.5 gives 2, 3.5 gives 4 and 2.51 gives 3.
        if (At(position - 1) == 5) {
            up = At(position) & 1;
            for (int32_t i = exponent; i < position - 1 && !up; i++) up = At(i) != 0;
        }
        digits.erase(digits.begin(), digits.begin() + (position - exponent));
        exponent = position;
        if (!up) return;
        // The carry runs through nines: 99.6 rounded to position 0 leaves {9, 9}, which become
        // zeros, and the pushed 1 makes 100. Top() has then grown, so callers must ask for it
        // again.
        for (uint8_t& digit : digits) {
            if (++digit < 10) return;
            digit = 0;
        }
        digits.push_back(1);
    }
};

DecimalDigits Expand(const FXP& x) {
    DecimalDigits result;
    result.negative = x.IsNegative();
    uint64_t magnitude = result.negative ? -x.Bits() : x.Bits();
    int64_t weight = int64_t{x.IntegerWordLength()} - x.WordLength();
    if (!magnitude) {
        result.digits = {0};
        return result;
    }
    // With a negative weight, each zero bit taken off here saves a multiplication by five.
    const int zeros = std::countr_zero(magnitude);
    magnitude >>= zeros;
    weight += zeros;
    Natural number(magnitude);
    if (weight >= 0)
        number.ShiftLeft(weight);
    else
        Multiply(number, 5, -weight);  // times 2^weight is 5^-weight over 10^-weight
    result.exponent = static_cast<int32_t>(std::min<int64_t>(weight, 0));
    while (!number.IsZero()) {
        // One pass over the words yields nine digits, as 10^9 is the largest power of ten in 32
        // bits. The last group may have zeros at the top, which are removed afterwards.
        uint32_t nine = number.Divide(1000000000);
        for (int i = 0; i < 9; i++, nine /= 10) result.digits.push_back(static_cast<uint8_t>(nine % 10));
    }
    while (result.digits.size() > 1 && !result.digits.back()) result.digits.pop_back();
    // Low zeros move into the exponent: 1000 becomes {1} with exponent 3. ToDecimalString takes
    // the exponent as the last place worth writing.
    const auto first =
        std::find_if(result.digits.begin(), result.digits.end(), [](uint8_t digit) { return digit != 0; });
    result.exponent += static_cast<int32_t>(first - result.digits.begin());
    result.digits.erase(result.digits.begin(), first);
    return result;
}

// ToDecimalString searches just the first sixteen entries, so the order matters: a prefix that is
// to be written must stand among them.
constexpr struct Prefix {
    int32_t power;
    std::string_view name;
} kPrefixes[] = {{-24, "y"}, {-21, "z"}, {-18, "a"}, {-15, "f"}, {-12, "p"}, {-9, "n"}, {-6, "u"}, {-3, "m"},
                 {3, "k"},   {6, "M"},   {9, "G"},   {12, "T"},  {15, "P"},  {18, "E"}, {21, "Z"}, {24, "Y"},
                 {-2, "c"},  {-1, "d"},  {1, "da"},  {2, "h"}};  // the last four are only read, not written

// With size 0 the buffer isn't touched, so a caller can ask for the length first.
size_t CopyText(const std::string& text, size_t size, char* buffer) {
    if (size) {
        const size_t count = std::min(text.size(), size - 1);
        std::memcpy(buffer, text.data(), count);
        buffer[count] = 0;
    }
    return text.size();
}

std::string RadixText(const FXP& x, int32_t bitsPerDigit) {
    std::string text;
    // The digit count is rounded up, so the top digit may stand for fewer bits. Its spare bits
    // repeat the sign: in hexadecimal, -1 in 5 signed bits is FF, while 31 in 5 unsigned bits is
    // 1F.
    for (int32_t i = (x.WordLength() + bitsPerDigit - 1) / bitsPerDigit; i-- > 0;) {
        const int32_t shift = i * bitsPerDigit;
        const uint64_t above =
            // Signed numbers are shifted with their sign.
            x.IsSigned() ? static_cast<uint64_t>(x.SignedBits() >> shift) : x.Bits() >> shift;
        const uint64_t digit = above & ((1u << bitsPerDigit) - 1);
        text += "0123456789ABCDEF"[digit];
    }
    return text + "x2^" + std::to_string(x.IntegerWordLength() - x.WordLength());
}

// A cursor over text that need not be terminated.
struct Text {
    const char* at;
    const char* end;
    char Next() const { return at < end ? *at : '\0'; }
    bool Take(char c) { return Next() == c && at < end && ++at; }
    bool AtDigit() const { return Next() >= '0' && Next() <= '9'; }
    int32_t Number() {  // stops growing: larger numbers make no difference
        int32_t value = 0;
        // The cap keeps the next step within 32 bits: from 100000000 it reaches 1000000009 at
        // most. The cursor still passes the remaining digits.
        for (; AtDigit(); at++) value = std::min(value * 10 + (*at - '0'), 100000000);
        return value;
    }
};

// The magnitude times 2^weight in at most 64 bits, one of them for a sign, and without bits below 2^-fractionBits.
// sticky: the magnitude is a little larger.
FXP Rounded(const Natural& number, int64_t weight, bool sticky, bool negative, int64_t fractionBits) {
    // Drops what the word can't hold or what lies below the wanted fraction, whichever is more: a
    // 4-bit number with weight -7 and fractionBits 5 loses 2 bits. INT64_MAX / 4 as fractionBits
    // means no limit and doesn't overflow here.
    const int64_t drop = std::max<int64_t>({number.BitLength() - (negative ? 63 : 64), -fractionBits - weight, 0});
    uint64_t bits = number.BitsFrom(drop);
    int64_t lsb = weight + drop;
    // Bit drop - 1 is worth half a unit. It rounds up if something lies below it or the result is
    // odd, so ties go to even. Incrementing 64 ones wraps to 0, and the value is then 2^63 with
    // lsb one higher.
    if (drop && number.Bit(drop - 1) && (sticky || (bits & 1) || number.AnyBitBelow(drop - 1)) && !++bits) {
        bits = uint64_t{1} << 63;
        lsb++;
    }
    if (!bits) return FXP();
    const int zeros = std::countr_zero(bits);
    bits >>= zeros;
    lsb += zeros;
    const int32_t length = static_cast<int32_t>(std::bit_width(bits));
    const int64_t integer = lsb + length;
    if (integer >= FXP::kMaxIntegerWordLength) return FXP::FromDouble(negative ? -INFINITY : INFINITY);
    if (integer < -FXP::kMaxIntegerWordLength) return FXP();
    if (!negative) return FXP(bits, length, static_cast<int32_t>(integer), false);
    // A signed word holds a negative power of two in the bits of its magnitude; other values need
    // one more for the sign. -4 gets word length 1 and integer word length 3, while -5 gets 4 and
    // 4.
    const bool power = std::has_single_bit(bits);
    return FXP(-bits, length + !power, static_cast<int32_t>(integer) + !power, true);
}

// The format follows from the digits written, leading zeros included, as long as they fit 64 bits.
// In hexadecimal, "5Ax2^-4" and "5.A" both give 5.625 with word length 8 and integer word length
// 4.
FXP FromRadixText(size_t length, const char* text, const char** end, bool isSigned, int32_t bitsPerDigit) {
    Text in{text, text + length};
    if (!length) {
        *end = text;
        return FXP::FromInt64(0);
    }
    // A written sign makes the result signed even if isSigned is false.
    bool negative = false, marked = isSigned;
    if (in.Next() == '+' || in.Next() == '-') {
        negative = *in.at++ == '-';
        marked = true;
    }
    Natural number;
    int64_t digits = 0, integerBits = -1, ignoredBits = 0;
    bool topBit = false;
    for (; in.at < in.end; in.at++) {
        if (*in.at == '.' && integerBits < 0) {
            integerBits = digits * bitsPerDigit;
            continue;
        }
        const char c = *in.at;
        const int digit = c >= '0' && c <= '9'   ? c - '0'
                          : c >= 'a' && c <= 'f' ? c - 'a' + 10
                          : c >= 'A' && c <= 'F' ? c - 'A' + 10
                                                 : 99;
        if (digit >= 1 << bitsPerDigit) break;
        if (!digits++) topBit = digit >> (bitsPerDigit - 1);
        // The limit bounds the work for a very long text. Digits past it only raise the weight, so
        // the value keeps its size.
        if (number.BitLength() < 100000)
            number.MultiplyAdd(1u << bitsPerDigit, static_cast<uint32_t>(digit));
        else
            ignoredBits += bitsPerDigit;  // the digit lies far below the last bit that counts
    }
    const int64_t bits = digits * bitsPerDigit;
    int64_t weight = (integerBits < 0 ? 0 : integerBits - bits) + ignoredBits;
    if (in.end - in.at >= 3 && !std::memcmp(in.at, "x2^", 3)) {
        in.at += 3;
        const bool down = in.Next() == '-';
        if (down || in.Next() == '+') in.at++;
        const int32_t exponent = in.Number();
        weight += down ? -exponent : exponent;
    }
    *end = in.at;
    if (!digits) return FXP(0, 1, 1, marked);
    if (bits <= FXP::kMaxWordLength && std::abs(weight + bits) <= FXP::kMaxIntegerWordLength) {
        const uint64_t word = number.BitsFrom(0);
        const auto wl = static_cast<int32_t>(bits), iwl = static_cast<int32_t>(weight + bits);
        // In hexadecimal, -8 is 1000 and fits 4 signed bits, but -9 needs 5. When 64 bits leave no
        // room for the extra one, Rounded gives up low bits instead.
        const bool wider = topBit && word != uint64_t{1} << (bits - 1);  // the sign needs one more bit
        if (negative && wl + wider <= FXP::kMaxWordLength) return FXP(-word, wl + wider, iwl + wider, true);
        if (negative) return Rounded(number, weight, false, true, INT64_MAX / 4);
        // Without a minus sign, marked digits are two's complement: FF is -1 in 8 bits. The bits
        // above are filled with ones because signed values are kept sign-extended. 64 bits are a
        // case apart, since a shift by 64 is undefined.
        if (marked && topBit) return FXP(bits == 64 ? word : word | ~uint64_t{0} << bits, wl, iwl, true);
        return FXP(word, wl, iwl, marked);
    }
    // Only the upper 64 bits are kept.
    if (marked && !negative && topBit && std::abs(weight + bits) <= FXP::kMaxIntegerWordLength) {
        int64_t width = bits;
        while (width > 64 && number.Bit(width - 2)) width--;  // repeated signs
        const int64_t drop = width - 64;
        uint64_t word = number.BitsFrom(drop);
        // Rounds half to even. The increment can't wrap: if bits are dropped, the loop stopped at
        // a zero right below the sign bit, so the word isn't all ones.
        word += number.Bit(drop - 1) && ((word & 1) || number.AnyBitBelow(drop - 1));
        return FXP(word, 64, static_cast<int32_t>(weight + width), true);
    }
    return Rounded(number, weight, false, negative, INT64_MAX / 4);
}

}  // namespace

std::string FXP::ToDecimalString(int32_t digits, int32_t notation, char separator) const {
    DecimalDigits decimal = Expand(*this);
    std::string text;
    const auto write = [&](int32_t from, int32_t to) {
        for (int32_t position = from; position >= to; position--) text += static_cast<char>('0' + decimal.At(position));
    };
    // An unknown notation is reported and then written as plain.
    if (notation < kPlain || notation > kSI) Report(QX_SOURCE_NAME, __LINE__, "false", "Unexpected format type");
    if (decimal.negative) text += '-';
    if (notation != kScientific && notation != kEngineering && notation != kSI) {
        if (digits >= 0) decimal.Round(-digits);
        // Given digits are written in full: 12.5 with 3 is 12.500. For -1 the text ends at the
        // last nonzero digit, or at the units for a whole number.
        const int32_t last = digits >= 0 ? -digits : std::min(decimal.exponent, 0);
        write(std::max(decimal.Top(), 0), 0);
        if (last < 0) text += separator;
        write(-1, last);
        return text;
    }

    // How many digits stand in front of the separator beside the first one.
    const auto more = [&] {
        // Keeps the exponent a multiple of three: top 4 puts one more digit in front and gives
        // E+3, top -1 puts two and gives E-3. Negative tops need their own formula because % keeps
        // the sign.
        const int32_t top = decimal.Top();
        return notation == kScientific ? 0 : top >= 0 ? top % 3 : (3 - -top % 3) % 3;
    };
    int32_t front = more();
    if (digits >= 0) {
        // Rounding can carry into a new digit, so front is computed again: in engineering notation
        // 999.96 with one digit becomes 1.0E+3, not 1000.0E+0.
        decimal.Round(decimal.Top() - front - digits);
        front = more();
    }
    const int32_t top = decimal.Top(), unit = top - front;
    const int32_t last = digits >= 0 ? unit - digits : std::min(decimal.exponent, unit);
    write(top, unit);
    if (last < unit) text += separator;
    write(unit - 1, last);
    // Unit 0 and units beyond the prefixes fall through to the exponent, so 5 is written 5E+0.
    if (notation == kSI)
        for (size_t i = 0; i < 16; i++)
            if (kPrefixes[i].power == unit) return text += kPrefixes[i].name;
    return text + "E" + (unit < 0 ? "-" : "+") + std::to_string(std::abs(unit));
}

size_t FXP::ToDecimalText(size_t size, char* buffer, int32_t digits, int32_t notation, char separator) const {
    return CopyText(ToDecimalString(digits, notation, separator), size, buffer);
}
size_t FXP::ToHexText(size_t size, char* buffer) const { return CopyText(RadixText(*this, 4), size, buffer); }
size_t FXP::ToOctalText(size_t size, char* buffer) const { return CopyText(RadixText(*this, 3), size, buffer); }

size_t FXP::ToBinaryText(size_t size, char* buffer, char separator, bool writeSeparator) const {
    const char fill = IsNegative() ? '1' : '0';
    const int32_t lowest = m_iwl - m_wl;
    // Positions are powers of two. The sign repeats above the word and zeros fill the places below
    // it, so a point outside the bits works too. The bits 101 with integer word length 1 give
    // 1.01.
    const auto bit = [&](int32_t position) {
        if (position >= m_iwl) return fill;
        return position < lowest || !(m_bits >> (position - lowest) & 1) ? '0' : '1';
    };
    std::string text;
    for (int32_t position = std::max(m_iwl, 1) - 1; position >= 0; position--) text += bit(position);
    if (lowest < 0 && writeSeparator) text += separator;
    for (int32_t position = -1; position >= lowest; position--) text += bit(position);
    return CopyText(text, size, buffer) + 1;
}

FXP FXP::FromDecimalText(size_t length, const char* text, const char** end, int32_t fractionBits) {
    // An empty text matches the first name and gives 0, as FromDouble makes of NaN. The code below
    // therefore has at least one character.
    for (const auto& [word, value] :
         {std::pair<const char*, double>{"nan", NAN}, {"inf", INFINITY}, {"+inf", INFINITY}, {"-inf", -INFINITY}}) {
        const auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? c | 0x20 : c; };
        size_t same = 0;  // the beginning of a name is enough
        while (same < length && word[same] && text[same] && lower(text[same]) == word[same]) same++;
        if (same < length && text[same] && word[same]) continue;
        *end = text + same;
        return FromDouble(value);
    }

    Text in{text, text + length};
    const bool negative = in.Next() == '-';
    if (negative || in.Next() == '+') in.at++;
    // The digits are gathered as an integer and power is their decimal exponent: 12.5 is 125 with
    // power -1.
    Natural number;
    int64_t power = 0, significant = 0;
    constexpr int64_t kMostDigits = 40000;  // no format holds a longer number; further digits only decide about ties
    bool sticky = false;
    uint32_t chunk = 0, scale = 1;  // up to nine digits that haven't been added to the number
    const auto flush = [&] {
        number.MultiplyAdd(scale, chunk);
        chunk = 0;
        scale = 1;
    };
    // Leading zeros don't count as significant, but behind the point they still lower the power.
    // Past kMostDigits an integer digit raises the power instead of being stored.
    const auto digits = [&](bool fraction) {
        for (; in.AtDigit(); in.at++) {
            const auto digit = static_cast<uint32_t>(*in.at - '0');
            if (significant >= kMostDigits) {
                sticky |= digit != 0;
                power += !fraction;
                continue;
            }
            power -= fraction;
            significant += digit || significant;
            chunk = chunk * 10 + digit;
            scale *= 10;
            if (scale == 1000000000) flush();
        }
    };
    digits(false);
    if (in.Take('.')) digits(true);
    flush();
    if (in.Next() == 'E' || in.Next() == 'e') {
        // An E as the last character is the prefix for 10^18. Otherwise an exponent is read
        // through a copy of the cursor, so a sign without digits isn't consumed.
        const bool exa = *in.at++ == 'E' && in.at == in.end;
        if (exa) power += 18;
        Text exponent = in;
        const bool down = exponent.Next() == '-';
        if (down || exponent.Next() == '+') exponent.at++;
        if (exponent.AtDigit()) {
            const int32_t value = exponent.Number();
            power += down ? -value : value;
            in = exponent;
        }
    } else if (in.at < in.end) {
        // Two characters are compared, so a one-letter prefix counts only at the very end of the
        // text: 5k is 5000, but in 5kV the number stops before the k.
        const std::string_view name(in.at, static_cast<size_t>(std::min<int64_t>(in.end - in.at, 2)));
        for (const Prefix& prefix : kPrefixes)
            if (prefix.name == name) {
                power += prefix.power;
                in.at += name.size();
                break;
            }
    }
    *end = in.at;
    if (number.IsZero()) return FXP();
    // With n = significant + power the value is at least 10^(n-1) and about 10^n at most, so this
    // exceeds its binary logarithm by up to 3.33. The margin of 4 below covers that. The test also
    // spares Multiply huge powers.
    const double magnitude = static_cast<double>(significant + power) * 3.3219280948873626;  // about its logarithm
    if (magnitude > kMaxIntegerWordLength + 4.0) return FromDouble(negative ? -INFINITY : INFINITY);
    int64_t keep = fractionBits;
    // Keeps as many bits as the digits behind the point demand, wherever an exponent has put it.
    if (fractionBits < 0) {
        const int64_t places = std::clamp<int64_t>(-power, 0, kMostDigits);
        // For 0.1 this is 1 + 4 = 5 bits. The number becomes 128 / 10 = 12 with a remainder, and
        // Rounded drops two bits: 3 * 2^-5.
        keep = 1 + static_cast<int64_t>(std::ceil(static_cast<double>(places) * 3.3219280948873626));
    }
    // Such a value rounds to 0 anyway, and leaving here saves the many divisions for a power like
    // -100000000.
    if (magnitude < -static_cast<double>(keep) - 8) return FXP();

    int64_t weight = 0;
    if (power >= 0) {
        Multiply(number, 10, power);
    } else {
        weight = -(keep + 2);  // two more bits and the remainder tell how to round
        number.ShiftLeft(-weight);
        // Dividing in steps gives the same quotient as one division, and a remainder at some step
        // shows that something was lost. Divide must run each time, so || can't replace |=.
        for (; power <= -9; power += 9) sticky |= number.Divide(1000000000) != 0;
        for (; power < 0; power++) sticky |= number.Divide(10) != 0;
    }
    // For fractionBits 0 the magnitude is cut instead of rounded: 2.7 gives 2 and -2.7 gives -2.
    if (fractionBits) return Rounded(number, weight, sticky, negative, keep);
    for (; weight < 0; weight++) number.Divide(2);  // drops the fraction
    return Rounded(number, 0, false, negative, 0);
}

FXP FXP::FromHexText(size_t length, const char* text, const char** end, bool isSigned) {
    return FromRadixText(length, text, end, isSigned, 4);
}
FXP FXP::FromOctalText(size_t length, const char* text, const char** end, bool isSigned) {
    return FromRadixText(length, text, end, isSigned, 3);
}
FXP FXP::FromBinaryText(size_t length, const char* text, const char** end, bool isSigned) {
    return FromRadixText(length, text, end, isSigned, 1);
}
