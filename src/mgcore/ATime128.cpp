/*
 * Treats a time stamp as one 128-bit word, with the seconds above the fraction, so that shifts,
 * sums and comparisons carry between the halves by themselves. WordOf and Store convert at the
 * edges of each function; in between the word is unsigned, where wrapping is well defined.
 */
#include "mgcore/ATime128.h"

#include <cmath>

namespace {
using Word = unsigned __int128;
Word WordOf(const ATime128& value) { return Word(static_cast<uint64_t>(value.seconds)) << 64 | value.fraction; }
void Store(ATime128* value, Word word) {
    value->fraction = static_cast<uint64_t>(word);
    value->seconds = static_cast<int64_t>(word >> 64);
}
}  // namespace

void Fixed128Shift(ATime128* value, int32_t count, bool arithmetic) {
    const bool fill = arithmetic && value->seconds < 0;
    const Word word = WordOf(*value);
    // Counts beyond 127 either way are settled first, because shifting a 128-bit word that far is
    // undefined.
    if (count < -127)
        Store(value, 0);
    else if (count > 127)
        Store(value, fill ? ~Word{0} : 0);
    else if (count < 0)
        Store(value, word << -count);
    else if (count > 0)
        Store(value, fill ? ~(~word >> count) : word >> count);
}

void Fixed128FromDouble(ATime128* out, double seconds) {
    const bool negative = std::signbit(seconds);
    if (!std::isfinite(seconds)) {
        *out = negative ? ATime128{0, INT64_MIN} : ATime128{UINT64_MAX, INT64_MAX};
        return;
    }
    int exponent;
    const auto mantissa = static_cast<uint64_t>(std::ldexp(std::frexp(std::fabs(seconds), &exponent), 53));
    *out = {mantissa, 0};
    // The mantissa lies in the fraction, so 1.5, which is 0.75 with exponent 1, gets the count
    // -12: one second and half the fraction's range.
    Fixed128Shift(out, 53 - 64 - exponent, false);
    // Negated only after the shift, so negative values are truncated towards zero too.
    if (negative) Store(out, -WordOf(*out));
}

long double Fixed128ToExtended(const ATime128& value) {
    // For -1.5, stored as -2 seconds and half a second, the magnitude is 1 and a half.
    const Word word = WordOf(value), magnitude = value.seconds < 0 ? -word : word;
    const long double seconds = std::ldexp(static_cast<long double>(static_cast<uint64_t>(magnitude)), -64) +
                                static_cast<long double>(static_cast<uint64_t>(magnitude >> 64));
    return value.seconds < 0 ? -seconds : seconds;
}

int32_t Fixed128Compare(const ATime128& a, const ATime128& b) {
    const auto first = static_cast<__int128>(WordOf(a)), second = static_cast<__int128>(WordOf(b));
    return (first > second) - (first < second);
}

ATime128 Fixed128Add(const ATime128& a, const ATime128& b) {
    ATime128 sum;
    Store(&sum, WordOf(a) + WordOf(b));
    return sum;
}

ATime128 Fixed128Subtract(const ATime128& a, const ATime128& b) {
    ATime128 difference;
    Store(&difference, WordOf(a) - WordOf(b));
    return difference;
}
