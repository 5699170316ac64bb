// Converts between integer types; a value that does not fit throws exception::OutOfRange.
#pragma once
#include <cstdint>

namespace zd::pemso {

// The exception names the header that refuses the value, and a fixed line for the kind of refusal, which needn't be the
// line in the file.
[[noreturn]] void ThrowOutOfRange(const char* header, uint32_t line);

template <class To, class From>
constexpr To NumericCast(From value) {
    constexpr uint32_t kTooLargeOrSmall = 67, kNegativeToUnsigned = 92;
    const To result = static_cast<To>(value);
    if (value < From{} && !(static_cast<To>(-1) < To{})) ThrowOutOfRange("zd/pemso/NumericCast", kNegativeToUnsigned);
    if (static_cast<From>(result) != value || (result < To{}) != (value < From{}))
        ThrowOutOfRange("zd/pemso/NumericCast", kTooLargeOrSmall);
    return result;
}

}  // namespace zd::pemso
