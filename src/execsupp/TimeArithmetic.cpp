// Arithmetic of time stamps with numbers of any type. Extended numbers are converted exactly, the other reals by way of
// a double.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

#include "mgcore/ATime128.h"
#include "mgcore/DebugStream.h"
#include "qxrt/Numerics.h"
#include "qxrt/Time.h"

namespace {

constexpr int32_t kMeasureData = 84;  // the code of a time stamp among types
// An ATime128 lists its fraction first, in units of 2^-64 seconds, and then the signed whole
// seconds.
constexpr ATime128 kLargestFromExtended = {0, INT64_MAX - UINT32_MAX};
constexpr ATime128 kLargestFromU64 = {0, INT64_MAX};
constexpr ATime128 kSmallest = {0, INT64_MIN};

// The struct is padded to more than the ten bytes of a number, so copies use kExtendedBytes and
// not its size.
struct Extended {
    uint64_t significand;
    uint16_t exponent;  // with the sign in its top bit
};
constexpr int32_t kExtendedBytes = 10, kBias = 16383;

// Accepts the codes 1 to 30 with one comparison: 0 becomes 255 and fails. Only the low byte of the
// difference counts.
bool IsNumber(int32_t type) {
    return static_cast<uint8_t>(type - 1) <= 29;
}

// A double holds 53 significant bits, so large 64-bit integers are rounded here. FromNumber avoids
// this way for them.
ATime128 FromSeconds(int32_t type, const void* number) {
    double seconds;
    ConvertNum(type, number, kNumDouble, &seconds);
    constexpr double kEnd = 0x1p63;
    // Seconds from -2^63 to just below 2^63 fit; what lies outside becomes an infinity before the
    // conversion.
    if (!(seconds < kEnd)) seconds = std::numeric_limits<double>::infinity();  // a NaN as well, whatever its sign
    if (seconds < -kEnd) seconds = -std::numeric_limits<double>::infinity();
    ATime128 t;
    Fixed128FromDouble(&t, seconds);
    return t;
}

ATime128 FromExtended(const void* number) {
    Extended x;
    std::memcpy(&x, number, kExtendedBytes);
    const bool negative = x.exponent >> 15;
    const int32_t exponent = x.exponent & 0x7FFF;
    // From this exponent on the magnitude is at least 2^63 seconds; infinities and NaNs have the
    // largest exponent and end here too.
    if (exponent >= kBias + 63) return negative ? kSmallest : kLargestFromExtended;
    // Zero, and numbers too small for a normal exponent, give zero.
    if (exponent == 0) return {};
    // As a fraction the significand is worth half a second or more but less than one, and the
    // shift makes up for the exponent. For 1.0 the fraction is 2^63 and the shift is -1, to the
    // left, which gives one second and no fraction.
    ATime128 t = {x.significand, 0};
    Fixed128Shift(&t, kBias - 1 - exponent, false);
    return negative ? Fixed128Subtract({}, t) : t;
}

void ToExtended(const ATime128& t, void* number) {
    const bool negative = t.seconds < 0;
    ATime128 magnitude = negative ? Fixed128Subtract({}, t) : t;
    Extended x = {0, 0};
    // Zero keeps its all-zero form, as counting the leading zeros of 0 is undefined.
    if (magnitude.seconds || magnitude.fraction) {
        // Shifting out the leading zeros puts the top 64 significant bits into the seconds, and
        // lower bits are cut off. Half a second has 64 zeros, which gives the significand 2^63 and
        // the exponent 16382.
        const int32_t zeros = magnitude.seconds ? __builtin_clzll(static_cast<uint64_t>(magnitude.seconds))
                                                : 64 + __builtin_clzll(magnitude.fraction);
        Fixed128Shift(&magnitude, -zeros, false);
        x.significand = static_cast<uint64_t>(magnitude.seconds);  // fractions of a second are dropped
        x.exponent = static_cast<uint16_t>((kBias + 63 - zeros) | negative << 15);
    }
    std::memcpy(number, &x, kExtendedBytes);
}

ATime128 FromNumber(int32_t type, const void* number) {
    if (type == kNumExtended) return FromExtended(number);
    if (type != kNumI64 && type != kNumU64) return FromSeconds(type, number);
    int64_t seconds;
    std::memcpy(&seconds, number, sizeof seconds);
    // An unsigned number of 2^63 or more looks negative here and is pinned to the largest time.
    return type == kNumU64 && seconds < 0 ? kLargestFromU64 : ATime128{0, seconds};
}

// Limits the seconds to the range of T: 300 becomes 127 as an int8_t, and -5 becomes 0 as a
// uint8_t.
template <class T>
void StorePinned(int64_t seconds, void* number) {
    const auto pinned =
        static_cast<T>(std::clamp<int64_t>(seconds, std::numeric_limits<T>::min(), std::numeric_limits<T>::max()));
    std::memcpy(number, &pinned, sizeof pinned);
}

// Integers take the whole seconds alone, which rounds down: -0.5 is held as -1 and a fraction of
// one half, and gives -1. An unknown type is logged and leaves the number untouched.
void ToNumber(const ATime128& t, int32_t type, void* number) {
    const int64_t seconds = t.seconds, positive = std::max<int64_t>(seconds, 0);
    switch (type) {
        case kNumI8:
            return StorePinned<int8_t>(seconds, number);
        case kNumI16:
            return StorePinned<int16_t>(seconds, number);
        case kNumU8:
            return StorePinned<uint8_t>(seconds, number);
        case kNumU16:
            return StorePinned<uint16_t>(seconds, number);
        case kNumI32:
        case kNumU32:
            // Copies the low four bytes, so seconds beyond 32 bits wrap instead of being pinned
            // like the narrower types.
            std::memcpy(number, &seconds, 4);
            return;
        case kNumI64:
            std::memcpy(number, &seconds, 8);
            return;
        case kNumU64:
            std::memcpy(number, &positive, 8);
            return;
        case kNumExtended:
            return ToExtended(t, number);
        case kNumSingle:
        case kNumDouble: {
            const auto value = static_cast<double>(Fixed128ToExtended(t));
            return ConvertNum(kNumDouble, &value, type, number);
        }
    }
    DbgMsg(kDWarn) << "Conversion from timestamp to " << type << " type not supported";
}

}  // namespace

void AddAbsTime(const ATime128* t, int16_t type, const void* seconds, ATime128* out) {
    *out = Fixed128Add(*t, FromSeconds(type, seconds));
}

// The type of the subtrahend decides what out must point to: a number gives a time stamp, while a
// time stamp gives the difference in seconds as a double.
void SubAbsTime(const ATime128* t, int16_t type, const void* subtrahend, void* out) {
    if (IsNumber(type)) {
        *static_cast<ATime128*>(out) = Fixed128Subtract(*t, FromSeconds(type, subtrahend));
    } else {
        const ATime128 difference = Fixed128Subtract(*t, *static_cast<const ATime128*>(subtrahend));
        *static_cast<double*>(out) = static_cast<double>(Fixed128ToExtended(difference));
    }
}

void ConvertTime(ATime128* t, int16_t type, void* number, int32_t toTime) {
    if (toTime)
        *t = FromNumber(type, number);
    else
        ToNumber(*t, type, number);
}

// An operand of an unknown type is logged and compared as time zero.
static ATime128 Operand(int32_t type, const void* value, const char* complaint) {
    if (type == kMeasureData) return *static_cast<const ATime128*>(value);
    if (IsNumber(type)) return FromNumber(type, value);
    DbgMsg(kDWarn) << complaint;
    return {};
}

int32_t CmpTime(int16_t typeOfA, const void* a, int16_t typeOfB, const void* b) {
    return Fixed128Compare(Operand(typeOfA, a, "Bad xtype in CmpTime"), Operand(typeOfB, b, "Bad ytype in CmpTime"));
}
