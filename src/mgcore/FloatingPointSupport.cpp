// Stored extended value, big-endian:
//   0 u16 sign and exponent | 2 u64 significand without its integer bit, from the top | 10 six zero bytes
// For normal numbers that is the IEEE 754 binary128 layout. When the first word is 0 (positive zeros and denormals) the
// significand is stored as it is.
#include "mgcore/FloatingPointSupport.h"

#include <cstring>

namespace {
constexpr uint64_t kIntegerBit = uint64_t{1} << 63;
constexpr uint16_t kExponentMask = 0x7FFF;
}  // namespace

void FlattenExtended(const void* value, void* stored) {
    const auto* from = static_cast<const uint8_t*>(value);
    auto* to = static_cast<uint8_t*>(stored);
    uint64_t significand;
    uint16_t signExponent;
    std::memcpy(&significand, from, 8);
    std::memcpy(&signExponent, from + 8, 2);
    if (signExponent != 0) significand <<= 1;
    signExponent = __builtin_bswap16(signExponent);
    significand = __builtin_bswap64(significand);
    std::memcpy(to, &signExponent, 2);
    std::memcpy(to + 2, &significand, 8);
    std::memset(to + 10, 0, 6);
}

void UnflattenExtended(const void* stored, void* value) {
    const auto* from = static_cast<const uint8_t*>(stored);
    auto* to = static_cast<uint8_t*>(value);
    uint16_t signExponent;
    uint64_t significand;
    std::memcpy(&signExponent, from, 2);
    std::memcpy(&significand, from + 2, 8);
    signExponent = __builtin_bswap16(signExponent);
    significand = __builtin_bswap64(significand);
    if (signExponent != 0) significand >>= 1;
    if (signExponent & kExponentMask) significand |= kIntegerBit;  // -0 and negative denormals have none
    std::memcpy(to, &significand, 8);
    std::memcpy(to + 8, &signExponent, 2);
}
