#include "wuq_shared/NumberText.h"

#include <limits>
#include <locale>
#include <sstream>
#include <stdexcept>
#include <type_traits>

#include "wuq_shared/CharsetConversion.h"
#include "wuq_shared/Exception.h"

namespace zd::pemso {

namespace {

[[noreturn]] void Refuse() {
    ZDThrow(exception::UnableToConvert());
}

void CheckBase(int32_t base) {
    if (base < 2 || base > 36) Refuse();
}

template <class T>
struct Parsed {
    T magnitude = 0;
    bool negative = false;

    T WithSign(int32_t base) const { return static_cast<T>(negative && base == 10 ? T{0} - magnitude : magnitude); }
};

// The value of a digit, or a number that is a digit in no base.
template <class CharT>
uint32_t DigitValue(CharT c) {
    if (!IsAlnumC(c)) return 36;
    return static_cast<uint32_t>(IsDigitC(c) ? c - '0' : ToUpperC(c) - 'A' + 10);
}

template <class T, class CharT>
Parsed<T> StringToInteger(const StringBuffer<CharT>& text, int32_t base, bool strict) {
    static_assert(std::is_unsigned_v<T>);
    CheckBase(base);
    Parsed<T> parsed;
    const CharT *from = text.begin(), *const end = text.end();
    while (!strict && from < end && IsSpaceC(*from)) from++;
    if (from < end && (*from == '+' || *from == '-')) parsed.negative = *from++ == '-';
    if (base == 16 && end - from >= 3 && from[0] == '0' && ToUpperC(from[1]) == 'X') from += 2;

    const CharT* const digits = from;
    for (; from < end && DigitValue(*from) < static_cast<uint32_t>(base); from++) {
        const uint64_t digit = DigitValue(*from);
        uint64_t value;
        if (__builtin_mul_overflow(uint64_t{parsed.magnitude}, static_cast<uint64_t>(base), &value) ||
            __builtin_add_overflow(value, digit, &value) || value > std::numeric_limits<T>::max())
            Refuse();
        parsed.magnitude = static_cast<T>(value);
    }
    if (strict && (from == digits || from < end)) Refuse();
    return parsed;
}

WideString Digits(uint64_t value, int32_t base, bool negative = false) {
    CheckBase(base);
    wchar_t digits[65];
    wchar_t* const end = digits + 65;
    wchar_t* first = end;
    do {
        const auto digit = static_cast<wchar_t>(value % static_cast<uint64_t>(base));
        *--first = digit < 10 ? L'0' + digit : L'A' + digit - 10;
        value /= static_cast<uint64_t>(base);
    } while (value);
    if (negative) *--first = L'-';
    return WideString(first, end);
}

std::locale LocaleByName(const char* name) {
    try {
        return name ? std::locale(name) : std::locale();
    } catch (const std::runtime_error&) {
        if (*name) Refuse();
        return std::locale();
    }
}

}  // namespace

WideString IntegerToString(uint64_t value, int32_t base) {
    return Digits(value, base);
}
WideString IntegerToString(uint32_t value, int32_t base) {
    return Digits(value, base);
}
WideString IntegerToString(uint8_t value, int32_t base) {
    return Digits(value, base);
}
WideString IntegerToString(int32_t value, int32_t base) {
    const bool negative = value < 0 && base == 10;
    return Digits(negative ? 0u - static_cast<uint32_t>(value) : static_cast<uint32_t>(value), base, negative);
}

template <class CharT>
uint64_t StringToUInt64(const StringBuffer<CharT>& text, int32_t base) {
    return StringToInteger<uint64_t>(text, base, false).WithSign(base);
}
template <class CharT>
uint32_t StringToUInt32(const StringBuffer<CharT>& text, int32_t base) {
    return StringToInteger<uint32_t>(text, base, false).WithSign(base);
}
template <class CharT>
int32_t StringToInt32(const StringBuffer<CharT>& text, int32_t base) {
    const Parsed<uint32_t> parsed = StringToInteger<uint32_t>(text, base, false);
    const bool negative = parsed.negative && base == 10;
    if (parsed.magnitude > uint32_t{INT32_MAX} + negative) Refuse();
    return static_cast<int32_t>(parsed.WithSign(base));
}
template <class CharT>
uint32_t StringToUInt32Strict(const StringBuffer<CharT>& text, int32_t base) {
    return StringToInteger<uint32_t>(text, base, true).WithSign(base);
}
template <class CharT>
uint16_t StringToUInt16Strict(const StringBuffer<CharT>& text, int32_t base) {
    return StringToInteger<uint16_t>(text, base, true).WithSign(base);
}
template <class CharT>
uint8_t StringToUInt8Strict(const StringBuffer<CharT>& text, int32_t base) {
    return StringToInteger<uint8_t>(text, base, true).WithSign(base);
}

#define INSTANTIATE(CharT)                                                       \
    template uint64_t StringToUInt64(const StringBuffer<CharT>&, int32_t);       \
    template uint32_t StringToUInt32(const StringBuffer<CharT>&, int32_t);       \
    template int32_t StringToInt32(const StringBuffer<CharT>&, int32_t);         \
    template uint32_t StringToUInt32Strict(const StringBuffer<CharT>&, int32_t); \
    template uint16_t StringToUInt16Strict(const StringBuffer<CharT>&, int32_t); \
    template uint8_t StringToUInt8Strict(const StringBuffer<CharT>&, int32_t);
INSTANTIATE(char)
INSTANTIATE(wchar_t)

void FloatToString(NarrowString* text, const char* locale, FloatNotation notation, int32_t precision, double value) {
    if (precision < 0) Refuse();
    std::ostringstream stream;
    stream.imbue(LocaleByName(locale));
    if (notation == kScientific) stream.setf(std::ios::scientific, std::ios::floatfield);
    if (notation == kFixed) stream.setf(std::ios::fixed, std::ios::floatfield);
    stream.precision(precision);
    stream << value;
    if (!stream) Refuse();
    const std::string written = stream.str();
    text->Assign(written.data(), static_cast<uint32_t>(written.size()));
}

double StringToFloat(const NarrowString& text, const char* locale) {
    std::istringstream stream(std::string(text.begin(), text.end()));
    stream.imbue(LocaleByName(locale));
    double value;
    if (!(stream >> value)) Refuse();
    return value;
}

}  // namespace zd::pemso
