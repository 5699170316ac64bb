// Rounds real numbers to integers.
#pragma once
#include <emmintrin.h>

#include <limits>
#include <type_traits>

// The nearest integer, ties to even, pinned to the range of T; the maximum for NaN. A double holds the bounds of T
// exactly, except for the upper ones of the 64-bit types: it reaches those only with 2^63 and 2^64.
template <class T>
inline T PinnedInteger(double value) {
    using Limits = std::numeric_limits<T>;
    constexpr auto beyond = static_cast<double>(Limits::max());
    if (!(value < beyond)) return Limits::max();  // also taken for NaN
    if (value <= static_cast<double>(Limits::min())) return Limits::min();
    if constexpr (std::is_same_v<T, uint64_t>)
        if (value >= 0x1p63) return static_cast<uint64_t>(value);  // from here on every double is a whole number
    return static_cast<T>(_mm_cvtsd_si64(_mm_set_sd(value)));
}
