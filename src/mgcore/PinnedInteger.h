// Real numbers as integers.
#pragma once
#include <emmintrin.h>

#include <limits>
#include <type_traits>

// The nearest integer, ties to even, pinned to the range of T; the maximum for NaN. The whole range of T is exact in
// double but for the top of the 64-bit types, which a double reaches only from 2^63 or 2^64 on.
template <class T>
inline T PinnedInteger(double value) {
    using Limits = std::numeric_limits<T>;
    constexpr auto beyond = static_cast<double>(Limits::max());
    if (!(value < beyond)) return Limits::max();  // NaN, too
    if (value <= static_cast<double>(Limits::min())) return Limits::min();
    if constexpr (std::is_same_v<T, uint64_t>)
        if (value >= 0x1p63) return static_cast<uint64_t>(value);  // a whole number already
    return static_cast<T>(_mm_cvtsd_si64(_mm_set_sd(value)));
}
