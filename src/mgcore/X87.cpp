#include "mgcore/X87.h"

#include <cmath>

void X87InitPowersOfTen() {}

ExtendedPair X87ToPolar(const ExtendedPair& z) {
    const auto [x, y] = z;
    if (std::isnan(x)) return {x, x};
    if (x == 0 && (y == 0 || std::isnan(y))) return {y, y};
    const long double angle = std::atan2(y, x);
    if (std::isnan(angle)) return {angle, angle};
    return {x == 0 ? std::fabs(y) : std::sqrt(x * x + y * y), angle};
}
