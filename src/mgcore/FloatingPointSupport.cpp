// Stored extended value, big-endian:
//   0 u16 sign and exponent | 2 u64 significand without its integer bit, from the top | 10 six zero bytes
// For normal numbers that is the IEEE 754 binary128 layout. When the first word is 0 (positive zeros and denormals) the
// significand is stored as it is.
#include "mgcore/FloatingPointSupport.h"

#include <cmath>
#include <cstring>
#include <limits>

#include "mgcore/Numerics.h"
#include "mgcore/PinnedInteger.h"

namespace {

// The leading 1 of a normal number. An extended value keeps it as a real bit, while the stored
// form leaves it implied.
constexpr uint64_t kIntegerBit = uint64_t{1} << 63;
constexpr uint16_t kExponentMask = 0x7FFF;

template <class T>
long double Load(const uint8_t* from) {
    T value;
    std::memcpy(&value, from, sizeof value);
    return value;
}
// A long double takes more room in memory than its 10 bytes of value, so copying sizeof value
// would read past the source. Starting from 0 leaves no byte of the result unset.
template <>
long double Load<long double>(const uint8_t* from) {
    long double value = 0;
    std::memcpy(&value, from, kExtendedSize);
    return value;
}

template <class T>
void Store(long double number, uint8_t* to) {
    const T value = static_cast<T>(number);
    std::memcpy(to, &value, sizeof value);
}
// Writes exactly 10 bytes. With sizeof number, the real part of a complex value would run into the
// imaginary part that starts right behind it, and the imaginary part would run past the end.
template <>
void Store<long double>(long double number, uint8_t* to) {
    std::memcpy(to, &number, kExtendedSize);
}

// An extended value holds every 64-bit integer, so the bounds are exact.
template <class T>
bool StoreInteger(long double number, uint8_t* to) {
    using Limits = std::numeric_limits<T>;
    // Rounding comes before the range check, so that the check sees the final integer: for int8_t
    // 127.4 becomes 127 and fits, while 127.5 becomes 128 and is pinned. std::rint follows the
    // thread's rounding mode; ties go to even, 2.5 to 2, only while that mode is to nearest.
    const long double rounded = std::rint(number);
    const bool below = rounded < static_cast<long double>(Limits::min());
    const bool fits = !below && rounded <= static_cast<long double>(Limits::max());  // false for NaN
    // The cast runs just for values in range, as converting others is undefined in C++. NaN fails
    // both comparisons, so it is neither below nor fitting and ends at the maximum.
    const T value = fits ? static_cast<T>(rounded) : below ? Limits::min() : Limits::max();
    std::memcpy(to, &value, sizeof value);
    return fits;
}

}  // namespace

// Swaps the two fields and their byte order. For 1.0 the word is 0x3FFF and the significand
// 0x8000000000000000; the shift leaves 0, so the result is 3F FF and fourteen zero bytes. Both
// fields are read before anything is written, so the two buffers may overlap.
void FlattenExtended(const void* value, void* stored) {
    const auto* from = static_cast<const uint8_t*>(value);
    auto* to = static_cast<uint8_t*>(stored);
    uint64_t significand;
    uint16_t signExponent;
    std::memcpy(&significand, from, 8);
    std::memcpy(&signExponent, from + 8, 2);
    // Pushes the integer bit out at the top. Negative zeros and denormals have the word 0x8000 and
    // are shifted as well; their top bit is 0, so nothing is lost.
    if (signExponent != 0) significand <<= 1;
    signExponent = __builtin_bswap16(signExponent);
    significand = __builtin_bswap64(significand);
    std::memcpy(to, &signExponent, 2);
    std::memcpy(to + 2, &significand, 8);
    std::memset(to + 10, 0, 6);
}

// The inverse of FlattenExtended, with the same tests on the word. 3F FF and zeros give a
// significand of 0, which gets its integer bit back and is 1.0 again. Writes 10 bytes, so padding
// behind the value keeps what it held.
void UnflattenExtended(const void* stored, void* value) {
    const auto* from = static_cast<const uint8_t*>(stored);
    auto* to = static_cast<uint8_t*>(value);
    uint16_t signExponent;
    uint64_t significand;
    std::memcpy(&signExponent, from, 2);
    std::memcpy(&significand, from + 2, 8);
    signExponent = __builtin_bswap16(signExponent);
    significand = __builtin_bswap64(significand);
    // Must mirror the condition in FlattenExtended: a word of 0 means that the significand was not
    // shifted.
    if (signExponent != 0) significand >>= 1;
    if (signExponent & kExponentMask) significand |= kIntegerBit;  // -0 and negative denormals have no integer bit
    std::memcpy(to, &significand, 8);
    std::memcpy(to + 8, &signExponent, 2);
}

// The low four bits of the code choose the type, so codes that differ above them load alike. The
// source may be unaligned, because Load copies bytes.
ExtendedPair X87LoadNumeric(int32_t typeCode, const void* value) {
    const auto* from = static_cast<const uint8_t*>(value);
    switch (typeCode & 15) {
        case kNumI8: return {Load<int8_t>(from), 0};
        case kNumI16: return {Load<int16_t>(from), 0};
        case kNumI32: return {Load<int32_t>(from), 0};
        case kNumI64: return {Load<int64_t>(from), 0};
        case kNumU8: return {Load<uint8_t>(from), 0};
        case kNumU16: return {Load<uint16_t>(from), 0};
        case kNumU32: return {Load<uint32_t>(from), 0};
        case kNumU64: return {Load<uint64_t>(from), 0};
        case kNumSingle: return {Load<float>(from), 0};
        case kNumDouble: return {Load<double>(from), 0};
        case kNumExtended: return {Load<long double>(from), 0};
        case kNumComplexSingle: return {Load<float>(from), Load<float>(from + 4)};
        case kNumComplexDouble: return {Load<double>(from), Load<double>(from + 8)};
        // The second part lies 10 bytes on, not sizeof(long double): complex extended values are
        // packed.
        case kNumComplexExtended: return {Load<long double>(from), Load<long double>(from + kExtendedSize)};
    }
    return {0, 0};
}

// Chooses the type by the low four bits, like X87LoadNumeric. For real types im is ignored.
int32_t X87StoreNumeric(int32_t typeCode, const ExtendedPair& number, void* value) {
    auto* to = static_cast<uint8_t*>(value);
    const auto& [re, im] = number;
    switch (typeCode & 15) {
        case kNumI8: StoreInteger<int8_t>(re, to); return 1;
        case kNumI16: StoreInteger<int16_t>(re, to); return 1;
        case kNumI32: StoreInteger<int32_t>(re, to); return 1;
        case kNumI64: StoreInteger<int64_t>(re, to); return 1;
        // Here and for kNumU16 the answer tells whether the number fitted: 300 stores 255 and
        // answers 0. The other integer types drop that result, so 300 as kNumI8 stores 127 and
        // answers 1.
        case kNumU8: return StoreInteger<uint8_t>(re, to);
        case kNumU16: return StoreInteger<uint16_t>(re, to);
        case kNumU32: StoreInteger<uint32_t>(re, to); return 1;
        case kNumU64: StoreInteger<uint64_t>(re, to); return 1;
        case kNumSingle: Store<float>(re, to); return 1;
        case kNumDouble: Store<double>(re, to); return 1;
        case kNumExtended: Store<long double>(re, to); return 1;
        case kNumComplexSingle: Store<float>(re, to), Store<float>(im, to + 4); return 1;
        case kNumComplexDouble: Store<double>(re, to), Store<double>(im, to + 8); return 1;
        case kNumComplexExtended: Store<long double>(re, to), Store<long double>(im, to + kExtendedSize); return 1;
    }
    return 0;
}

template <class T>
static int32_t Classify(const void* value) {
    T number;
    std::memcpy(&number, value, sizeof number);
    if (std::isnan(number)) return kFloatNaN;
    return std::isinf(number) ? (number < 0 ? kFloatNegInf : kFloatPosInf) : kFloatFinite;
}
// Compares the whole type code, without the mask that loading and storing apply.
int32_t ClassifyFloatNumber(const void* value, int32_t typeCode) {
    switch (typeCode) {
        case kNumSingle: return Classify<float>(value);
        case kNumDouble: return Classify<double>(value);
        // Looks at the bits instead of calling std::isnan, since the exact pattern of the
        // significand decides. The value is read as 8 and 2 bytes, so 10 bytes suffice.
        case kNumExtended: {
            uint64_t significand;
            uint16_t signExponent;
            std::memcpy(&significand, value, 8);
            std::memcpy(&signExponent, static_cast<const char*>(value) + 8, 2);
            if ((signExponent & kExponentMask) != kExponentMask) return kFloatFinite;
            // Older floating-point units had further formats, which are no infinities.
            if (significand != kIntegerBit) return kFloatNaN;
            // The exponent bits are all set here, so the word is 0x7FFF or 0xFFFF, and the greater
            // one carries the sign.
            return signExponent > kExponentMask ? kFloatNegInf : kFloatPosInf;
        }
    }
    return kFloatFinite;
}

int8_t Float64ToInt8(double value) { return PinnedInteger<int8_t>(value); }
int16_t Float64ToInt16(double value) { return PinnedInteger<int16_t>(value); }
int32_t Float64ToInt32(double value) { return PinnedInteger<int32_t>(value); }
int64_t Float64ToInt64(double value) { return PinnedInteger<int64_t>(value); }
uint8_t Float64ToUInt8(double value) { return PinnedInteger<uint8_t>(value); }
uint16_t Float64ToUInt16(double value) { return PinnedInteger<uint16_t>(value); }
uint32_t Float64ToUInt32(double value) { return PinnedInteger<uint32_t>(value); }
uint64_t Float64ToUInt64(double value) { return PinnedInteger<uint64_t>(value); }

// StoreInteger writes its target in every case, also for NaN, so result is set even though the
// answer about fitting is dropped.
template <class T>
static T PinnedExtended(long double value) {
    T result;
    StoreInteger<T>(value, reinterpret_cast<uint8_t*>(&result));
    return result;
}
int64_t Float80ToInt64(long double value) { return PinnedExtended<int64_t>(value); }
uint64_t Float80ToUInt64(long double value) { return PinnedExtended<uint64_t>(value); }
// A double has 53 bits of significand, so larger values may be rounded: 9007199254740993 becomes
// 9007199254740992 when rounding to nearest.
double UInt64ToFloat64(uint64_t value) { return static_cast<double>(value); }
