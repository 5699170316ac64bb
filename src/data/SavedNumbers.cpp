/*
 * Turns the text of a number into the bytes of a numeric type, and refuses a text that isn't used
 * up to its end. A plain number is first tried as it stands; only when that fails, or for a
 * complex type, are blanks and a leading plus removed. Complex numbers are split into two parts
 * that go through the same reader as plain ones. The standard parser does most of the work, while
 * extended reals, and reals that it finds out of range, go through TextToReal.
 */
#include "data/SavedNumbers.h"

#include <charconv>
#include <cmath>
#include <cstring>
#include <limits>

#include "mgcore/Numerics.h"
#include "mgcore/PackedDecimal.h"
#include "mgcore/X87.h"

namespace {

std::string_view WithoutBlanks(std::string_view text) {
    // For " 12 " first is 1 and the last character that isn't blank is at 2, so 2 + 1 - 1 = 2
    // characters remain.
    const size_t first = text.find_first_not_of(" \t\r\n");
    if (first == std::string_view::npos) return {};
    return text.substr(first, text.find_last_not_of(" \t\r\n") + 1 - first);
}

bool ReadExtended(std::string_view text, long double* value) {
    // TextToReal takes a 32-bit length, so a longer text is refused before the cast.
    return !text.empty() && text.size() <= INT32_MAX &&
           TextToReal(text.data(), static_cast<int32_t>(text.size()), value, '.');
}

template <class T>
bool Read(std::string_view text, void* value) {
    T number;
    const char* const end = text.data() + text.size();
    const auto result = std::from_chars(text.data(), end, number);
    // Characters left behind the number make it invalid: "1.5" isn't an integer, as the parser
    // stops at the point.
    if (result.ptr != end || result.ec == std::errc::invalid_argument) return false;
    if (result.ec == std::errc::result_out_of_range) {
        if constexpr (std::is_integral_v<T>) {
            return false;
        } else {
            // A text with few digits may round up the largest number, beyond the type's range.
            constexpr T kLargest = std::numeric_limits<T>::max();
            // The parser leaves number unset when out of range, so the text is read again with a
            // wider range.
            long double wide;
            // "1.797693134862316e308" is just above the largest double, within the tolerance, and
            // becomes the largest double; "2e308" is refused.
            if (!ReadExtended(text, &wide) || std::fabs(wide) > kLargest * (1 + 1e-14L)) return false;
            // Out of range means too large or too small. Above 1 the largest number is taken with
            // the sign of the text; otherwise the cast rounds to a tiny number or 0.
            number = std::fabs(wide) > 1 ? std::copysign(kLargest, static_cast<T>(wide)) : static_cast<T>(wide);
        }
    }
    std::memcpy(value, &number, sizeof number);
    return true;
}

bool ReadPlain(std::string_view text, uint16_t typeCode, void* value) {
    switch (typeCode) {
        case kNumI8: return Read<int8_t>(text, value);
        case kNumI16: return Read<int16_t>(text, value);
        case kNumI32: return Read<int32_t>(text, value);
        case kNumI64: return Read<int64_t>(text, value);
        case kNumU8: return Read<uint8_t>(text, value);
        case kNumU16: return Read<uint16_t>(text, value);
        case kNumU32: return Read<uint32_t>(text, value);
        case kNumU64: return Read<uint64_t>(text, value);
        case kNumSingle: return Read<float>(text, value);
        case kNumDouble: return Read<double>(text, value);
        case kNumExtended: {
            long double number;
            if (!ReadExtended(text, &number)) return false;
            std::memcpy(value, &number, kExtendedSize);
            return true;
        }
        default: return false;
    }
}

// Parses only to learn where the number ends; 0 means that none starts here. The end is also right
// for numbers beyond the range of double.
size_t RealLength(std::string_view text) {
    double unused;
    return static_cast<size_t>(std::from_chars(text.data(), text.data() + text.size(), unused).ptr - text.data());
}

// Reads "a +b i", "a -b i" or "a". A minus may follow the plus.
bool ReadComplex(std::string_view text, uint16_t part, void* value) {
    const auto size = static_cast<size_t>(NumTypeSize(part));
    // Starts as zeros, so "a" alone gets 0 as its second part. The result goes to value only when
    // both parts have been read.
    char parts[2 * kExtendedSize + 12] = {};
    const size_t first = RealLength(text);
    if (!first || !ReadPlain(text.substr(0, first), part, parts)) return false;
    text = WithoutBlanks(text.substr(first));
    if (!text.empty()) {
        if (text[0] != '+' && text[0] != '-') return false;
        // The parser knows no plus but takes a minus, so only the plus is removed. "1 +-2 i" and
        // "1 -2 i" thus give the same value.
        text.remove_prefix(text[0] == '+');
        const size_t second = RealLength(text);
        if (!second || WithoutBlanks(text.substr(second)) != "i" ||
            !ReadPlain(text.substr(0, second), part, parts + size))
            return false;
    }
    std::memcpy(value, parts, 2 * size);
    return true;
}

}  // namespace

bool ReadNumberText(std::string_view text, uint16_t typeCode, void* value) {
    const bool isComplex = typeCode >= kNumComplexSingle;
    if (!isComplex && ReadPlain(text, typeCode, value)) return true;
    text = WithoutBlanks(text);
    // "+5" loses its plus. "+-5" keeps it, so that it isn't read as -5.
    if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
    // The codes of the three complex types follow those of the three reals in the same order, so 3
    // less is the type of a part.
    return isComplex ? ReadComplex(text, static_cast<uint16_t>(typeCode - 3), value) : ReadPlain(text, typeCode, value);
}

bool ReadHexText(std::string_view digits, uint64_t* value) {
    if (digits.starts_with('-')) return false;
    const char* const end = digits.data() + digits.size();
    const auto result = std::from_chars(digits.data(), end, *value, 16);
    return result.ec == std::errc() && result.ptr == end;
}
