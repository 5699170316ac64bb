// Converts between integer types; a value that does not fit throws exception::OutOfRange.
#pragma once
#include <cstdint>

namespace zd::pemso {

// Names the header that refuses, and a line that stands for the kind of refusal, whatever the file looks like.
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
