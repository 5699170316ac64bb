#include <cmath>

#include "Bench.h"
#include "qxrt/FixedPoint.h"

// Ours is slower: it needs three divisions of 128 bits to get these bits, and to tell how the rest is rounded.
BENCH(FixedPointDivision, "quotients of 64-bit numbers with 32 bits of fraction, a million times") {
    static uint32_t overflow, high, low, rounding;
    bench.Ours([] {
        for (uint32_t i = 1; i <= 1000000; i++)
            RTFXPDiv64by64(i * 77, i, -32, 1, i / 1000, 12345, -32, 1, &overflow, &high, &low, -32, &rounding);
    });
    bench.Against("unsigned __int128", [] {
        for (uint32_t i = 1; i <= 1000000; i++)
            Keep(static_cast<uint64_t>(((unsigned __int128){i * 77} << 64) / ((uint64_t{i / 1000} << 32) + 12345)));
    });
}

// Ours is slower: it uses squares of 128 bits to correct the root of a double, and to tell how the rest is rounded.
BENCH(FixedPointSqrt, "roots with 16 bits of fraction, a million times") {
    static uint32_t overflow, high, low, rounding, work[16];
    bench.Ours([] {
        for (uint32_t i = 1; i <= 1000000; i++)
            RTFXPSqrt(i * 77, i, -16, 47, &overflow, &high, &low, -16, &rounding, work, sizeof work);
    });
    bench.Against("std::sqrt(double)", [] {
        for (uint32_t i = 1; i <= 1000000; i++) Keep(std::sqrt(i * 77.0));
    });
}

// Ours is slower: the format, the rounding mode and the handling of overflow are arguments.
BENCH(FixedPointFromDouble, "a million doubles to 32.16 numbers as compiled code converts them") {
    static uint32_t high, low;
    static uint8_t overflow;
    bench.Ours([] {
        for (uint32_t i = 1; i <= 1000000; i++) RTFXPFloat64ToFXP(&high, &low, &overflow, 32, 16, 1, 2, 3, i * 0.013);
    });
    bench.Against("llrint", [] {
        for (uint32_t i = 1; i <= 1000000; i++) {
            const double scaled = i * 0.013 * 65536;
            Keep(std::llrint(scaled > 2147483647.0 ? 2147483647.0 : scaled < -2147483648.0 ? -2147483648.0 : scaled));
        }
    });
}
