/*
 * Appends JSON to one string and keeps a Place for each open container, which tells what may come
 * next. Values and keys pass through Begin, which checks the place and writes the separator, and
 * End, which moves the place on. Open adds a place for the new container, and Close goes back to
 * the one around it. The first failure stays in m_status and stops further output. Doubles of
 * medium size are written with exact integer arithmetic, the others by std::to_chars.
 */
#include "dataformats/JSONGenerator.h"

#include <bit>
#include <charconv>
#include <cmath>
#include <cstring>

namespace {

constexpr char kHexDigits[] = "0123456789ABCDEF";

// The character that follows the backslash; 'u' for a number, 0 for a character that needs no escape.
constexpr auto kEscapes = [] {
    struct { char of[256] = {}; } escapes;
    // Control characters first get the long form. The lines below replace it for those with a
    // short one, so they must come later.
    for (int i = 0; i < 0x20; i++) escapes.of[i] = 'u';
    escapes.of['\b'] = 'b';
    escapes.of['\f'] = 'f';
    escapes.of['\n'] = 'n';
    escapes.of['\r'] = 'r';
    escapes.of['\t'] = 't';
    escapes.of['"'] = '"';
    escapes.of['\\'] = '\\';
    return escapes;
}();

constexpr uint64_t kTenToTen = 10000000000;
constexpr int32_t kDigits = 20;

char* PutDigits(char* out, uint64_t value, int32_t count) {  // writes exactly count digits
    char* at = out + count;
    for (; at - out > 1; value /= 100) {  // two digits at a time: each division waits for the one before
        const auto two = static_cast<uint32_t>(value % 100);
        *--at = static_cast<char>('0' + two % 10);
        *--at = static_cast<char>('0' + two / 10);
    }
    if (at > out) *out = static_cast<char>('0' + value % 10);
    return out + count;
}

// Writes 20 significant digits of a number from 2^-12 up to 2^63. Its fraction fits 64 bits, so that products with
// powers of ten are exact.
char* WriteMedium(double value, char* out) {
    const auto whole = static_cast<uint64_t>(value);
    // The fraction in units of 2^-64. A double has 53 significant bits, so from 2^-12 up its last
    // bit is worth at least 2^-64 and nothing is lost.
    const auto fraction = static_cast<uint64_t>((value - static_cast<double>(whole)) * 0x1p64);
    char* const wholeEnd = std::to_chars(out, out + kDigits, whole).ptr;
    if (!fraction) return wholeEnd;

    // The digits behind the point, in two steps: the first one makes 10 digits.
    const auto step = [](uint64_t* rest, uint64_t power) {
        // The upper 64 bits are the digits, the lower ones the fraction still left: 0.5 is 2^63,
        // and times 10^10 it gives 5000000000 and a rest of 0.
        const unsigned __int128 product = static_cast<unsigned __int128>(*rest) * power;
        *rest = static_cast<uint64_t>(product);
        return static_cast<uint64_t>(product >> 64);
    };
    uint64_t rest = fraction;
    uint64_t first = step(&rest, kTenToTen);
    int32_t zeros = 0;  // between the point and the first digit
    if (!whole)
        for (uint64_t power = kTenToTen / 10; first < power; power /= 10) zeros++;
    // Leading zeros aren't significant: 2^-12 = 0.000244... has three, so 23 digits go behind the
    // point. 1234.5 leaves room for 20 - 4 = 16.
    const int32_t behind = whole ? kDigits - static_cast<int32_t>(wholeEnd - out) : kDigits + zeros;
    char* at = wholeEnd;
    *at++ = '.';
    constexpr uint64_t kHalf = uint64_t{1} << 63;
    // An exact half goes to the even digit.
    const auto roundsUp = [&](uint64_t digits) { return rest > kHalf || (rest == kHalf && digits & 1); };
    if (behind <= 10) {
        // The 10 digits of the first step may be too many. They are made again from the whole
        // fraction, because rounding has to happen at the last digit written.
        rest = fraction;
        uint64_t power = 1;
        for (int32_t i = 0; i < behind; i++) power *= 10;
        first = step(&rest, power);
        first += roundsUp(first);
        at = PutDigits(at, first, behind);
    } else {
        uint64_t power = 1;
        for (int32_t i = 10; i < behind; i++) power *= 10;
        uint64_t second = step(&rest, power);
        second += roundsUp(second);
        // Rounding up nothing but nines gives one digit too many, so the carry goes to first.
        if (second == power) {
            second = 0;
            first++;
        }
        at = PutDigits(PutDigits(at, first, 10), second, behind - 10);
    }
    while (at[-1] == '0') at--;
    return at[-1] == '.' ? at - 1 : at;
}

}  // namespace

// Writes the same as "%.20g" in the C locale.
char* JSONGenerator::WriteDouble(double value, char* out) {
    // signbit also catches -0.0, which a comparison with 0 would miss.
    if (std::signbit(value)) {
        *out++ = '-';
        value = -value;
    }
    if (value >= 0x1p-12 && value < 0x1p63) return WriteMedium(value, out);
    return std::to_chars(out, out + 30, value, std::chars_format::general, kDigits).ptr;
}

void JSONGenerator::Quote(std::string_view utf8, std::string* out) {
    *out += '"';
    const char* run = utf8.data();
    const char* const end = run + utf8.size();
    for (const char* at = run; at < end; at++) {
        const char escape = kEscapes.of[static_cast<uint8_t>(*at)];
        if (!escape) continue;
        out->append(run, at);
        *out += '\\';
        *out += escape;
        if (escape == 'u') out->append("00").append({kHexDigits[*at >> 4 & 15], kHexDigits[*at & 15]});
        run = at + 1;
    }
    if (run < end) out->append(run, end);
    *out += '"';
}

JSONGenerator::Status JSONGenerator::Fail(Status status) {
    if (!m_status) m_status = status;
    return m_status;
}

bool JSONGenerator::Begin(bool isString) {
    if (m_status) return false;
    const Place place = m_places[m_open];
    if (place == kEnd) return Fail(kComplete), false;
    if (!isString && (place == kFirstKey || place == kKey)) return Fail(kKeyNotString), false;
    if (place == kKey || place == kElement) m_text += m_beautify ? ",\n" : ",";
    if (place == kMemberValue) m_text += m_beautify ? ": " : ":";
    else if (m_beautify) Indent();
    return true;
}

void JSONGenerator::End() {
    // Indexed by Place, so the order must match the enum. In an object kFirstKey leads to
    // kMemberValue, that to kKey, and then these two take turns.
    constexpr Place kNext[] = {kEnd, kMemberValue, kMemberValue, kKey, kElement, kElement, kEnd};
    Place& place = m_places[m_open];
    place = kNext[place];
    if (place == kEnd && m_beautify) m_text += '\n';
}

JSONGenerator::Status JSONGenerator::Open(char bracket) {
    if (!Begin(false)) return m_status;
    // Keeps ++m_open within m_places. Begin may have written a comma already, but Text is empty
    // after a failure.
    if (m_open == kMostOpen) return Fail(kTooDeep);
    m_text += bracket;
    if (m_beautify) m_text += '\n';
    m_places[++m_open] = bracket == '{' ? kFirstKey : kFirstElement;
    return kOk;
}

JSONGenerator::Status JSONGenerator::Close(char bracket) {
    if (m_status) return m_status;
    const Place place = m_places[m_open];
    const bool fits =
        bracket == '}' ? place == kFirstKey || place == kKey : place == kFirstElement || place == kElement;
    // After a key without its value the place is kMemberValue, which doesn't fit, so the object
    // can't be closed.
    if (!m_open || !fits) return Fail(kInErrorState);
    // Must come before Indent, so that the bracket lines up with the outer level, and before End,
    // which moves on the place of the container around.
    m_open--;
    if (m_beautify) {
        m_text += '\n';
        Indent();
    }
    m_text += bracket;
    End();
    return kOk;
}

JSONGenerator::Status JSONGenerator::String(std::string_view utf8) {
    if (!Begin(true)) return m_status;
    Quote(utf8, &m_text);
    End();
    return kOk;
}
JSONGenerator::Status JSONGenerator::Key(std::string_view quoted) {
    if (!Begin(true)) return m_status;
    m_text += quoted;
    End();
    return kOk;
}
JSONGenerator::Status JSONGenerator::Number(std::string_view text) {
    if (!Begin(false)) return m_status;
    m_text += text;
    End();
    return kOk;
}
JSONGenerator::Status JSONGenerator::Bool(bool value) { return Number(value ? "true" : "false"); }

JSONGenerator::Status JSONGenerator::Integer(int64_t value) {
    char text[24];
    return Number({text, std::to_chars(text, text + sizeof text, value).ptr});
}

JSONGenerator::Status JSONGenerator::Double(double value) {
    if (!std::isfinite(value)) {
        if (!m_extendedValues) return m_status ? m_status : Fail(kInvalidNumber);
        return Number(std::isnan(value) ? "NaN" : value > 0 ? "Infinity" : "-Infinity");
    }
    char text[40];
    return Number({text, WriteDouble(value, text)});
}
