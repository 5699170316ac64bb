/*
 * Chooses marker steps by trying a table row of simple multiples, scaled by a power of the base,
 * from the smallest upwards. A step that divides the span ends the search; failing that, the first
 * one that gives few enough markers is used. Linear scales work with distances, and time formats
 * compare several rows because seconds, minutes, hours and days have no common base. Logarithmic
 * scales do the same with ratios, counting in exponents of the base. Inside, 0 means that no step
 * was found, and the two entry functions then fall back to the whole span or ratio.
 */
#include "graphs/ScaleIncrements.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "QXManager/DisplayFormat.h"
#include "mgcore/DebugStream.h"

namespace {

constexpr double kTolerance = 1e-13;

// These index kSteps, and the first seven also index kRatios, so the order of both tables must
// match. Row 8, the months, has no name and is reached by counting up from kDaysRow.
constexpr int32_t kPlainRow = 0, kHexRow = 1, kOctalRow = 2, kBinaryRow = 3, kSecondsRow = 4, kMinutesRow = 5,
                  kHoursRow = 6, kDaysRow = 7, kYearsRow = 9;
constexpr int32_t kQuarterStep = 2;  // the index of 2.5, which needs one more digit than the others
// Each row must ascend, because the first match wins. Repeated last values just fill a row up to
// eight.
constexpr double kSteps[][8] = {
    {1, 2, 2.5, 5, 10, 20, 25, 50},
    {1, 2, 4, 8, 16, 32, 40, 48},
    {1, 2, 4, 8, 16, 24, 32, 40},
    {1, 2, 4, 6, 8, 16, 24, 32},
    {1, 2, 3, 5, 10, 15, 20, 30},
    {60, 120, 180, 300, 600, 900, 1200, 1800},
    {3600, 7200, 10800, 14400, 21600, 43200, 43200, 43200},
    {86400, 172800, 259200, 432000, 604800, 864000, 1296000, 1296000},
    {2592000, 5184000, 7776000, 10368000, 15552000, 31536000, 31536000, 31536000},  // months of 30 days
    {1, 2, 2.5, 5, 10, 20, 25, 50},
};
constexpr double kSecondsPerHour = 3600, kSecondsPerYear = 31536000;

constexpr double kRatios[][3] = {{1, 10, 100}, {1, 16, 256}, {1, 8, 64}, {1, 2, 4}, {1, 60, 3600}, {60, 3600, 216000},
                                 {1, 10, 100}};

constexpr int16_t kHexCode = 66, kOctalCode = 67, kBinaryCode = 68;
constexpr int16_t kLastRelativeTime = 299, kLastAbsoluteTime = 16895;
bool IsRelativeTime(int16_t code) { return code >= kRelativeTimeKCode && code <= kLastRelativeTime; }
bool IsAbsoluteTime(int16_t code) { return code >= kAbsoluteTimeKCode && code <= kLastAbsoluteTime; }

// Removes a rounding error from a step that is slightly above a whole number.
double WithoutRounding(double step) {
    const double whole = std::trunc(step);
    return step >= kTolerance && step - whole < kTolerance ? whole : step;
}

// The power of the radix just below the step. It isn't smaller than the last digit of the texts, nor than the 14th
// digit of the values.
struct Magnitude {
    double factor;
    int32_t exponent;
};
Magnitude GetLinFactor(int32_t precision, double radix, double step, double upperEnd) {
    const auto exponentOf = [&](double value) {
        return static_cast<int32_t>(std::floor(std::log10(value) / std::log10(radix)));
    };
    int32_t exponent = exponentOf(step);
    // With precision 0 a step of 0.13 has exponent -1, which is raised to 0. The factor is then 1,
    // and adjacent markers can't get the same text.
    if (precision >= 0) exponent = std::max(exponent, -precision);
    // An upper end of 1000000 has exponent 6, so the exponent can't fall below -8; finer steps
    // would drown in the rounding of a double.
    if (upperEnd != 0) exponent = std::max(exponent, exponentOf(std::fabs(upperEnd)) - 14);
    double factor = 1;
    for (int32_t i = 0; i < exponent; i++) factor *= radix;
    for (int32_t i = 0; i > exponent; i--) factor /= radix;
    if (factor == 0) factor = step;
    if (factor == 0) DbgMsg(kDWarn) << "zero for factor in GetLinFactor";
    return {factor, exponent};
}

// True when steps of this size divide the span. Otherwise the step may be kept in *best, if there is none yet.
bool TryIncrementStep(double* best, int32_t maxMarkers, double step, double span) {
    // For a span of 10 and 6 markers, step 1 gives 10 intervals, too many; step 2 gives 5 and
    // divides the span, so it wins. For a span of 7 and 5 markers, step 2 is the first with few
    // enough intervals and is kept, as no later one divides 7.
    const double count = std::floor(span / step + 0.5);
    if (!(count < maxMarkers)) return false;
    if (NearlyEqual(count * step, span)) {
        *best = WithoutRounding(step);
        return true;
    }
    if (*best == 0) *best = step;
    return false;
}

double ChooseNiceIncrement(int32_t row, int32_t maxMarkers, bool quarters, double factor, double span) {
    double best = 0;
    for (int32_t i = 0; i < 8; i++) {
        // The index is skipped in whatever row is used, so callers must pass quarters as true for
        // rows whose third entry isn't 2.5.
        if (i == kQuarterStep && !quarters) continue;
        if (TryIncrementStep(&best, maxMarkers, factor * kSteps[row][i], span)) break;
    }
    return best;
}

// Starts with the finest unit that the texts can show, since markers closer than that would have
// equal texts.
int32_t FirstTimeRow(int16_t code, int32_t precision) {
    if (IsRelativeTime(code)) return precision == 0 ? kSecondsRow : kPlainRow;
    const int32_t shown = code - kAbsoluteTimeKCode;
    constexpr int32_t kShowsTime = 0x10, kFractionDigits = 0xF, kShowsSeconds = 0x40;
    if (!(shown & kShowsTime)) return kDaysRow;
    if (shown & kFractionDigits) return kPlainRow;
    return shown & kShowsSeconds ? kSecondsRow : kMinutesRow;
}

double TimeIncrement(int32_t maxMarkers, int32_t precision, int16_t code, double step, double upperEnd, double span) {
    const bool isRelative = IsRelativeTime(code);
    double best = 0;
    for (int32_t row = FirstTimeRow(code, precision); row <= (isRelative ? kHoursRow : kYearsRow);
         row = row == kPlainRow ? kMinutesRow : row + 1) {
        int32_t steps = row;
        double factor = 1;
        bool quarters = true;
        if (row == kPlainRow) {
            const Magnitude magnitude = GetLinFactor(precision, 10, step, upperEnd);
            // The cap keeps this row at 50 seconds or less, so that longer steps are whole minutes
            // or hours and not 100 or 250 seconds.
            factor = std::min(1.0, magnitude.factor);
            // 2.5 times the factor needs one digit more than the factor: with precision 1 and a
            // factor of 0.1, 0.25 couldn't be shown.
            quarters = precision < 0 || -magnitude.exponent < precision;
        } else if (row == kHoursRow && isRelative) {
            factor = GetLinFactor(0, kSecondsPerHour, step, upperEnd).factor;
            if (factor >= kSecondsPerHour) steps = kYearsRow;  // steps of 1, 2, 2.5, 5 ... hours
        } else if (row == kYearsRow) {
            factor = GetLinFactor(0, kSecondsPerYear, step, upperEnd).factor;
        }
        const double found = ChooseNiceIncrement(steps, maxMarkers, quarters, factor, span);
        // The rows overlap, so the smallest step found wins, which gives the most markers.
        if (found > 0 && (best == 0 || found < best)) best = found;
    }
    return best;
}

// Only numbers of opposite sign and similar size can cancel. 0.3 - (0.1 + 0.2) leaves about
// -5.6e-17, more than 14 digits below 0.3, and becomes 0.
template <class T>
T AddOrFlush(T a, T b, T digits) {
    const T sum = a + b;
    if (sum == 0 || a == 0 || b == 0 || std::signbit(a) == std::signbit(b)) return sum;
    const T magnitude = std::log10(std::fabs(a));
    if (std::trunc(magnitude - std::log10(std::fabs(b))) != 0) return sum;
    return std::log10(std::fabs(sum)) < magnitude - digits ? 0 : sum;
}

}  // namespace

// The tolerance is relative to b, but absolute when b is 0. The order therefore matters near zero:
// 1e-20 equals 0, while 0 doesn't equal 1e-20.
bool NearlyEqual(double a, double b) { return std::fabs(b == 0 ? a : a / b - 1) < kTolerance; }
bool NearlyGreater(double a, double b) {
    if (b == 0) return a > 0;
    if (a == 0) return b < 0;
    const double ratio = a / b;
    // Different signs need no tolerance. For two negative numbers the ratio runs the other way: -1
    // is greater than -2, and their ratio is 0.5.
    if (!(ratio > 0)) return a > b;
    return b < 0 ? ratio - 1 <= -kTolerance : ratio - 1 >= kTolerance;
}
bool NearlyGreaterOrEqual(double a, double b) {
    if (b == 0) return a >= 0;
    if (a == 0) return b <= 0;
    const double ratio = a / b;
    if (!(ratio > 0)) return a > b;
    return b < 0 ? ratio - 1 < kTolerance : ratio - 1 > -kTolerance;
}
double AddFlushCancellation(double a, double b) { return AddOrFlush(a, b, 14.0); }
float AddFlushCancellationSgl(float a, float b) { return AddOrFlush(a, b, 6.0f); }

FormatRadix GetFormatRadix(int16_t code) {
    if (code == kHexCode) return {16, kHexRow};
    if (code == kOctalCode) return {8, kOctalRow};
    if (code == kBinaryCode) return {2, kBinaryRow};
    return {10, kPlainRow};
}

double GutsOfLinearCalcInc(int32_t maxMarkers, int32_t precision, int16_t code, double a, double b) {
    constexpr double kLargest = DBL_MAX / 4;  // so that the distance between two such values is finite, too
    const double lower = std::clamp(std::min(a, b), -kLargest, kLargest);
    const double upper = std::clamp(std::max(a, b), -kLargest, kLargest), span = upper - lower;
    if (maxMarkers <= 2 || !(span > 0)) return span;
    double step = span / (maxMarkers - 1);
    if (step < DBL_MIN) step = span;
    double found;
    if (IsRelativeTime(code) || IsAbsoluteTime(code)) {
        found = TimeIncrement(maxMarkers, precision, code, step, upper, span);
    } else {
        const FormatRadix format = GetFormatRadix(code);
        const Magnitude magnitude = GetLinFactor(precision, format.radix, step, upper);
        const bool quarters = format.radix != 10 || precision < 0 || -magnitude.exponent < precision;
        found = ChooseNiceIncrement(format.row, maxMarkers, quarters, magnitude.factor, span);
    }
    // The last test rejects a step that is lost in rounding: 1e17 + 1 is 1e17 again, so markers
    // would never advance.
    return found > 0 && found <= span && lower + found != lower ? found : span;
}

double LogStepPower(int32_t markers, double* powers, double base, double ratio) {
    *powers = std::log10(ratio) / std::log10(base);
    // The whole powers of the base per interval: a ratio of 1000000 with 4 markers has 6 powers
    // over 3 intervals, so the function returns 100.
    const auto count = static_cast<int32_t>(std::floor(*powers / std::max(markers - 1, 1)));
    double power = 1;
    for (int32_t i = 0; i < count; i++) power *= base;
    for (int32_t i = 0; i > count; i--) power /= base;
    return power;
}

bool TryLogStep(double* step, int32_t maxMarkers, double candidate, double powers, double base) {
    const double exponent = std::log10(candidate) / std::log10(base);
    // A candidate of 1 has exponent 0: multiplying by it never reaches the next marker, and the
    // division below would fail.
    if (exponent == 0 || !std::isfinite(exponent)) return false;
    const double count = std::floor(powers / exponent + 0.5);
    if (!(count < maxMarkers)) return false;
    if (NearlyEqual(count * exponent, powers)) {
        *step = WithoutRounding(candidate);
        return true;
    }
    if (*step == 0) *step = candidate;
    return false;
}

double PickLogStep(int32_t row, int32_t maxMarkers, double power, double base, double powers) {
    double step = 0;
    for (const double ratio : kRatios[row])
        if (TryLogStep(&step, maxMarkers, power * ratio, powers, base)) break;
    return step;
}

double LogCalcInc(double a, double b, int32_t maxMarkers, int16_t code) {
    const double lower = std::min(a, b), upper = std::max(a, b);
    if (!(lower > 0 && upper > lower)) {
        DbgMsg(kDWarn) << "Error in LogCalcInc";
        return 10;
    }
    // The quotient of two finite ends can overflow to infinity, which would spoil the logarithms.
    const double ratio = std::min(upper / lower, DBL_MAX);
    if (maxMarkers <= 2) return ratio;
    double best = 0, powers;
    if (!IsRelativeTime(code)) {
        const FormatRadix format = GetFormatRadix(code);
        const double power = LogStepPower(maxMarkers, &powers, format.radix, ratio);
        best = PickLogStep(format.row, maxMarkers, power, format.radix, powers);
    } else {
        const auto take = [&](double found) {
            if (found > 0 && (best == 0 || found < best)) best = found;
        };
        if (code != kRelativeTimeKCode) {
            // LogStepPower sets powers for its own base. It must finish before powers is read, so
            // don't merge these two statements.
            const double power = std::min(1.0, LogStepPower(maxMarkers, &powers, 10, ratio));
            take(PickLogStep(kPlainRow, maxMarkers, power, 10, powers));
        }
        // Both of the next rows count in powers of 60, so the value left from base 10 has to be
        // replaced.
        powers = std::log10(ratio) / std::log10(60.0);
        take(PickLogStep(kSecondsRow, maxMarkers, 1, 60, powers));
        take(PickLogStep(kMinutesRow, maxMarkers, 1, 60, powers));
        const double power = kSecondsPerHour * LogStepPower(maxMarkers, &powers, kSecondsPerHour, ratio);
        take(PickLogStep(kHoursRow, maxMarkers, power, kSecondsPerHour, powers));
    }
    // A step of 1 or less wouldn't lead upwards; the full ratio then leaves markers at the ends
    // alone.
    return best > 1 ? best : ratio;
}
