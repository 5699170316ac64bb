/*
 * Reads numbers out of text: reals, complex numbers and integers in several bases, with unit
 * prefixes such as k. NumberLength decides how far a number goes, and the readers of reals build
 * on it: they take off what it measured, look for a prefix behind it and convert both together.
 * Those that get a pointer to a string_view move its start past what they used. TextToNum picks a
 * path by type and code, wants nothing but blanks behind the number, and returns false for text
 * that can't be read or a value that doesn't fit.
 */
#include "QXManager/NumberText.h"

#include <strings.h>

#include <cctype>
#include <charconv>
#include <climits>
#include <cmath>
#include <limits>
#include <string>

#include "mgcore/IntegerText.h"
#include "mgcore/NumToText.h"
#include "mgcore/PackedDecimal.h"
#include "mgcore/Strings.h"

namespace {

struct Cursor {
    std::string_view text;
    size_t at = 0;

    // The 0 at the end is neither a blank nor a digit, so the loops below stop there by
    // themselves.
    char Now() const { return at < text.size() ? text[at] : '\0'; }
    void Blanks() {
        while (Now() == ' ') at++;
    }
    bool Take(char a, char b) {
        if (at >= text.size() || (text[at] != a && text[at] != b)) return false;
        at++;
        return true;
    }
    size_t Digits() {
        const size_t start = at;
        while (IsDigit(Now())) at++;
        return at - start;
    }
    bool Word(const char* word) {  // skips a word of three letters
        // Bit 0x20 makes a letter small, so a wrong first letter is found without a call.
        if (text.size() - at < 3 || (text[at] | 0x20) != word[0] || strncasecmp(text.data() + at, word, 3))
            return false;
        at += 3;
        return true;
    }
};

// Case matters: m is -3, M is 6. The d stands before da: in "5 da" it is refused because a letter
// follows, and the search goes on to da, unless prefixes may stand anywhere.
constexpr struct {
    const char* text;
    int32_t exponent;
} kPrefixes[] = {{"y", -24}, {"z", -21}, {"a", -18}, {"f", -15}, {"p", -12}, {"n", -9}, {"u", -6},
                 {"m", -3},  {"k", 3},   {"M", 6},   {"G", 9},   {"T", 12},  {"P", 15}, {"E", 18},
                 {"Z", 21},  {"Y", 24},  {"c", -2},  {"d", -1},  {"da", 1},  {"h", 2}};

// Converts a number that NumberLength has measured.
long double Convert(std::string_view number, char decimalPoint) {
    // NumberLength allows blanks behind the sign and within the exponent, so "- 2e 5" becomes
    // "-2e5" here.
    std::string plain;
    for (char c : number)
        if (c != ' ') plain += c;
    const bool negative = plain.starts_with('-');
    const size_t start = negative || plain.starts_with('+');
    if (!strncasecmp(plain.data() + start, "inf", 3))
        return negative ? -std::numeric_limits<long double>::infinity() : std::numeric_limits<long double>::infinity();
    if (!strncasecmp(plain.data() + start, "nan", 3)) return std::numeric_limits<long double>::quiet_NaN();
    long double value;
    TextToReal(plain.data(), static_cast<int32_t>(plain.size()), &value, decimalPoint);
    return value;
}

// Puts blanks behind unit prefixes. In typed numbers such as "2k+3mi" a prefix may touch the sign and the i behind it.
std::string WithPrefixesApart(std::string_view text) {
    // "2k+3mi" becomes "2k +3m i", which PrefixExponent can read. A sign behind an e stays, since
    // it may belong to an exponent as in "1e-5".
    std::string apart;
    for (const char c : text) {
        const char last = apart.empty() ? ' ' : apart.back();
        const bool isSign = c == '+' || c == '-';
        if (isalpha(static_cast<unsigned char>(last)) && (c == 'i' || (isSign && last != 'e' && last != 'E')))
            apart += ' ';
        apart += c;
    }
    return apart;
}

bool OnlyBlanks(std::string_view text) {
    return text.find_first_not_of(' ') == std::string_view::npos;
}

int32_t BaseOf(int32_t code) {
    return code == kHexCode ? 16 : code == kOctalCode ? 8 : code == kBinaryCode ? 2 : 10;
}

bool TextToInteger(std::string_view text, int32_t type, void* out, int32_t code) {
    const bool isReal = type > kNumU64;
    const bool isUnsigned = code == kUnsignedCode || (!isReal && NumTypeClass(type) == kNumClassUnsigned);
    // A real type takes the integer at its full 64 bits and is converted afterwards.
    const int32_t readAs = isReal ? (isUnsigned ? kNumU64 : kNumI64) : type;
    const char* at = text.data();
    const int64_t value = TextToInt64(&at, static_cast<int32_t>(text.size()), readAs, BaseOf(code), isUnsigned);
    // Nothing was read, and out stays as it was.
    if (at == text.data()) return false;
    ConvertNum(isUnsigned ? kNumU64 : kNumI64, &value, type, out);
    // Other text behind the number makes the result false, though the value is already stored.
    return OnlyBlanks(text.substr(static_cast<size_t>(at - text.data())));
}

}  // namespace

// The length includes blanks before the number, but not those behind it; 0 means that there is no
// number.
size_t NumberLength(std::string_view text, char decimalPoint) {
    Cursor cursor{text};
    cursor.Blanks();
    const bool isNegative = cursor.Now() == '-';
    cursor.Take('+', '-');
    cursor.Blanks();
    // An imaginary part always has a sign: "1.5 +NaN i".
    if (cursor.Word("inf") || (!isNegative && cursor.Word("nan"))) return cursor.at;
    size_t digits = cursor.Digits();
    if (cursor.Now() == decimalPoint && cursor.at < text.size()) {
        const size_t point = cursor.at++;
        digits += cursor.Digits();
        // A point alone is no number, but "5." and ".5" are.
        if (!digits) return 0;
        if (cursor.at == point + 1 && !digits) cursor.at = point;
    }
    if (!digits) return 0;
    // Goes on with a copy: without digits the exponent doesn't count, so "2E" gives 1 and the E
    // can still be a prefix.
    Cursor exponent = cursor;
    if (!exponent.Take('e', 'E')) return cursor.at;
    exponent.Blanks();
    if (exponent.Take('+', '-')) exponent.Blanks();
    return exponent.Digits() ? exponent.at : cursor.at;
}

bool ReadDouble(std::string_view number, char decimalPoint, double* value) {
    const char* const whole = number.data() + number.size();
    if (decimalPoint == '.')  // most numbers are as the library wants them: they have a point
        if (const auto [end, error] = std::from_chars(number.data(), whole, *value);
            error == std::errc() && end == whole)
            return true;
    char plain[64];
    size_t length = 0;
    for (const char c : number) {
        // from_chars knows neither blanks nor a leading plus. The plus of an exponent may stay.
        if (c == ' ' || (c == '+' && !length)) continue;
        // Longer numbers are refused here, and TextToNum then goes by way of long double.
        if (length == sizeof plain) return false;
        plain[length++] = c == decimalPoint ? '.' : c;
    }
    const auto [end, error] = std::from_chars(plain, plain + length, *value);
    return error == std::errc() && end == plain + length;
}

long double ReadReal(std::string_view* text, char decimalPoint) {
    const size_t length = NumberLength(*text, decimalPoint);
    const long double value = length ? Convert(text->substr(0, length), decimalPoint) : 0;
    text->remove_prefix(length);
    return value;
}

int32_t PrefixExponent(std::string_view* text, char decimalPoint, bool anywhere) {
    for (const auto& prefix : kPrefixes) {
        if (!text->starts_with(prefix.text)) continue;
        const std::string_view rest = text->substr(std::string_view(prefix.text).size());
        // The end of the text counts as a blank. So "k" and "k)" begin with a prefix, "km"
        // doesn't, and "k+3" does only if prefixes may stand anywhere.
        const char next = rest.empty() ? ' ' : rest[0];
        const bool isMark =
            ispunct(static_cast<unsigned char>(next)) && next != '+' && next != '-' && next != decimalPoint;
        if (!anywhere && !isspace(static_cast<unsigned char>(next)) && !isMark) continue;
        *text = rest;
        return prefix.exponent;
    }
    return INT32_MAX;
}

long double ReadRealWithPrefix(std::string_view* text, char decimalPoint, SIMode mode) {
    const size_t length = NumberLength(*text, decimalPoint);
    const std::string_view number = text->substr(0, length);
    const long double value = ReadReal(text, decimalPoint);
    if (!length || mode == kNoPrefix || !std::isfinite(value)) return value;
    std::string_view rest = *text;
    while (rest.starts_with(' ')) rest.remove_prefix(1);
    const int32_t exponent = PrefixExponent(&rest, decimalPoint, mode == kPrefixAnywhere);
    // A number with an exponent takes no prefix, since "1e3" and "e3" together can't be read. The
    // text then still begins right behind the number, with its blanks and the prefix.
    if (exponent == INT32_MAX || number.find_first_of("eE") != std::string_view::npos) return value;
    *text = rest;
    // reads both as one number, so that it is rounded exactly
    return Convert(std::string(number) + "e" + std::to_string(exponent), decimalPoint);
}

// Reads "5", "3i", "1+2i" or, as length and angle in radians, "2 arg 1.57". The result is the
// length that was read, even when complete is false, as for "1+2", where the i is missing. It is 0
// only if the text doesn't begin with a number.
size_t ReadComplex(std::string_view text, char decimalPoint, long double out[2], bool* complete) {
    out[0] = out[1] = 0;
    *complete = false;
    std::string_view rest = text;
    const size_t length = NumberLength(rest, decimalPoint);
    if (!length) return 0;
    const long double first = ReadRealWithPrefix(&rest, decimalPoint, kPrefix);
    const auto blanks = [&rest] {
        while (rest.starts_with(' ')) rest.remove_prefix(1);
    };
    const size_t afterFirst = text.size() - rest.size();
    blanks();
    if (rest.starts_with('i')) {
        out[1] = first;
        *complete = true;
        return text.size() - rest.size() + 1;
    }
    out[0] = first;
    const bool polar = rest.size() >= 3 && !strncasecmp(rest.data(), "arg", 3);
    if (polar)
        rest.remove_prefix(3);
    else if (!rest.starts_with('+') && !rest.starts_with('-')) {
        *complete = true;
        return afterFirst;
    }
    const size_t plus = rest.starts_with("+-");  // C programs write "1+-2i"
    if (!NumberLength(rest.substr(plus), decimalPoint)) return text.size() - rest.size();
    rest.remove_prefix(plus);
    const long double second = ReadRealWithPrefix(&rest, decimalPoint, kPrefix);
    if (polar) {
        out[0] = first * std::cos(second);
        out[1] = first * std::sin(second);
        *complete = true;
        return text.size() - rest.size();
    }
    blanks();
    out[1] = second;
    *complete = rest.starts_with('i');
    return text.size() - rest.size() + *complete;
}

bool StoreReal(long double value, int32_t type, void* out) {
    // Stores the value in any case; the result only tells whether it fits. Infinity and NaN fit
    // the real types.
    ConvertNum(kNumExtended, &value, type, out);
    switch (type & 15) {
        case kNumSingle:
            return !std::isfinite(value) || std::fabs(value) <= std::numeric_limits<float>::max();
        case kNumDouble:
            return !std::isfinite(value) || std::fabs(value) <= std::numeric_limits<double>::max();
        default:
            break;
    }
    if (NumTypeClass(type) > kNumClassUnsigned) return true;
    long double back;
    ConvertNum(type, out, kNumExtended, &back);
    // Reads the integer back. 2.5 fits, whether it comes back as 2 or 3, but 300 can't come back
    // from 8 bits. A NaN fails the comparison, too.
    return std::fabs(back - value) <= 0.5L;
}

bool TextToNum(std::string_view text, int32_t type, void* out, int32_t code, char decimalPoint) {
    type &= 15;
    const int32_t kind = NumTypeClass(type);
    const bool integerCode = code >= kDecimalCode && code <= kBinaryCode;
    const bool isTime = (code >= 200 && code < 300) || (code >= 512 && code < 16896);  // codes of durations and times
    if (isTime && kind != kNumClassComplex) return false;
    if (kind == kNumClassComplex) {
        long double parts[2];
        bool complete;
        const std::string apart = WithPrefixesApart(text);
        // The length counts in apart, which can be longer than text.
        const size_t length = ReadComplex(apart, decimalPoint, parts, &complete);
        const bool good = complete && OnlyBlanks(std::string_view(apart).substr(length));
        // Text that breaks off or goes on wrongly gives NaN as its real part. Without any number
        // both parts are 0.
        if (!good && length) parts[0] = std::numeric_limits<long double>::quiet_NaN();
        // A complex type is 3 above the type of its parts, and the imaginary part lies behind the
        // real one.
        const int32_t part = type - 3, size = NumTypeSize(part);
        const bool fits = StoreReal(parts[0], part, out);
        // Stores first and tests afterwards, so that both parts are written even if the first
        // didn't fit.
        return StoreReal(parts[1], part, static_cast<char*>(out) + size) && fits && good;
    }
    if (kind < kNumClassReal || integerCode) {
        // "2k" is a whole number, too.
        std::string_view rest = text;
        const long double value = ReadRealWithPrefix(&rest, decimalPoint, kPrefix);
        // A prefix was taken if less is left than behind the number alone. "2.5k" is 2500 and goes
        // this way, but "1.5m" isn't whole. In hexadecimal E is a digit: "1E" is 30 there, not 10
        // to the 18th.
        const bool hasPrefix = code != kHexCode && rest.size() < text.size() - NumberLength(text, decimalPoint) &&
                               OnlyBlanks(rest) && value == std::floor(value);
        return hasPrefix ? StoreReal(value, type, out) : TextToInteger(text, type, out, code);
    }
    std::string_view rest = text;
    const size_t length = NumberLength(text, decimalPoint);
    const bool found = length != 0;
    // Goes straight to double and so rounds once; by way of long double the value would be rounded
    // twice.
    if (type == kNumDouble && length && length == text.size() &&
        ReadDouble(text, decimalPoint, static_cast<double*>(out)))
        return true;
    const long double value = ReadRealWithPrefix(&rest, decimalPoint, kPrefix);
    if (found && OnlyBlanks(rest)) return StoreReal(value, type, out);
    StoreReal(std::numeric_limits<long double>::quiet_NaN(), type, out);
    return false;
}
