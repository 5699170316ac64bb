// Shared by the sources for all kinds of strings.
#pragma once
#include <cstddef>
#include <cstring>

#include "mgcore/Strings.h"

constexpr int32_t kMaxPStrLength = 255;
constexpr int32_t kMaxLStrLength = INT32_MAX;
constexpr size_t kLStrHeaderSize = sizeof(int32_t);

inline const uint8_t* AsBytes(const char* text) { return reinterpret_cast<const uint8_t*>(text); }

// The difference of the first two bytes that differ, or 0.
inline int32_t CompareBytes(const uint8_t* a, const uint8_t* b, size_t n) {
    size_t i = 0;
    for (; n - i >= 8; i += 8) {
        uint64_t x, y;
        std::memcpy(&x, a + i, 8);
        std::memcpy(&y, b + i, 8);
        if (x == y) continue;
        const int shift = __builtin_ctzll(x ^ y) & ~7;
        return static_cast<int32_t>(x >> shift & 0xFF) - static_cast<int32_t>(y >> shift & 0xFF);
    }
    for (; i < n; i++)
        if (a[i] != b[i]) return a[i] - b[i];
    return 0;
}

// The same for the bytes in lower case.
inline int32_t CompareBytesNoCase(const uint8_t* a, const uint8_t* b, size_t n) {
    for (size_t i = 0; i < n; i++) {
        if (a[i] == b[i]) continue;
        if (const int32_t difference = ToLower(a[i]) - ToLower(b[i])) return difference;
    }
    return 0;
}

// Text with a known length, for all comparisons.
struct TextView {
    const uint8_t* bytes;
    int32_t length;
};
inline TextView ViewOf(const LStr* l) { return l ? TextView{l->str, l->cnt} : TextView{nullptr, 0}; }
inline TextView ViewOf(LStrHandle h) { return ViewOf(h ? *h : nullptr); }
inline TextView ViewOf(ConstPStr p) { return {p + 1, p[0]}; }

using CompareBytesProc = int32_t (*)(const uint8_t* a, const uint8_t* b, size_t n);
inline int32_t CompareText(const TextView& a, const TextView& b, CompareBytesProc compare) {
    const int32_t difference =
        compare(a.bytes, b.bytes, static_cast<size_t>(a.length < b.length ? a.length : b.length));
    return difference ? difference : a.length - b.length;
}
