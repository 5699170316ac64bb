// Setting the range of a scale. All changes of a whole range go through SetScaleRange.
#include <algorithm>
#include <cfloat>
#include <cmath>
#include <utility>

#include "graphs/Scale.h"
#include "graphs/ScaleIncrements.h"
#include "graphs/ScalePriv.h"
#include "mgcore/DebugStream.h"

// Moves the ends outward to the nearest multiples of increment, counted from offset; with a
// logarithmic mapping they go to powers of increment and offset plays no part. For example, 0.3 to
// 9.7 with increment 2 and offset 0 becomes 0 to 10. An end that is on a multiple already stays,
// and the result tells whether an end moved.
bool ScaleSnapRangeToIncrement(double* lower, double* upper, double increment, bool logarithmic, double offset) {
    if (!(*lower < *upper)) DbgMsg(kDWarn) << "min >= max";
    // The negated test refuses NaN along with zero and negative increments. A ratio of 1 has a
    // logarithm of 0, by which powerBelow would divide.
    if (!(increment > 0) || (logarithmic && NearlyEqual(increment, 1))) return false;
    double below, above;
    if (logarithmic) {
        const double step = std::log10(increment);
        // With increment 10, a range of 3 to 200 gives the exponents 0 and 2, so 1 and 100. The
        // upper one is still below 200 and is multiplied once more, to 1000.
        const auto powerBelow = [&](double value) { return std::pow(10, std::floor(std::log10(value) / step) * step); };
        below = powerBelow(*lower);
        if (NearlyGreater(below, *lower)) below /= increment;
        above = powerBelow(*upper);
        if (NearlyGreater(*upper, above)) above *= increment;
    } else {
        below = std::floor((*lower - offset) / increment) * increment + offset;
        if (NearlyGreater(below, *lower)) below -= increment;
        const double next = below + increment;  // 0.6 / 0.2 is less than 3, but only by rounding
        // For a lower end of 0.6 and increment 0.2 the quotient is rounded down to 2, so below is
        // 0.4 and next lands on 0.6 but for the last digit. Without this step the range would grow
        // by a whole increment.
        if (next - *lower <= 4 * DBL_EPSILON * std::fabs(*lower)) below = next;
        above = std::floor((*upper - offset) / increment) * increment + offset;
        if (NearlyGreater(*upper, above)) above += increment;
    }
    bool moved = false;
    // An end is only moved outward. A multiple that has overflowed to infinity is dropped and the
    // end keeps its value.
    if (*lower > below && std::isfinite(below)) {
        *lower = below;
        moved = true;
    }
    if (above > *upper && std::isfinite(above)) {
        *upper = above;
        moved = true;
    }
    return moved;
}

namespace {

// Makes a range around a single value: a tenth of the value on both sides.
void WidenRange(double* lower, double* upper) {
    if (*lower > *upper) std::swap(*lower, *upper);
    if (*lower != *upper) return;
    const double value = *lower;
    // A tenth of zero is zero, so zero gets fixed ends.
    if (value == 0) {
        *lower = -1;
        *upper = 1;
        return;
    }
    // 50 gives 45 and 55. For -50 the outer value is -55, the smaller one, which is why the ends
    // are ordered at the bottom.
    double inner = 0.9 * value, outer = 1.1 * value;
    if (inner == outer) outer = 10 * value;  // a tenth of the value is lost in rounding
    if (std::fabs(outer) > kLargestEnd) outer = std::copysign(kLargestEnd, value);
    if (inner == outer) inner = 0.9 * outer;
    *lower = std::min(inner, outer);
    *upper = std::max(inner, outer);
}

// Takes the number of steps from the range and the increment, without looking at real markers: 0
// to 5000 by 1 is 5000 steps and too many. The negated comparisons make NaN count as too many, and
// so does the infinity from an increment of zero.
bool HasTooManyMarkers(const ScaleMap& map) {
    constexpr double kMost = 1000, kMostRatios = 100;
    if (map.mappingMode == kLogarithmicMapping)
        return !(std::fabs(std::log(map.maximum / map.minimum) / std::log(map.increment)) <= kMostRatios);
    return !(std::fabs((map.maximum - map.minimum) / map.increment) <= kMost);
}

}  // namespace

// Snapping to an increment larger than the whole range would blow the range up: 0.2 to 0.7 with
// increment 5 would become 0 to 5. SetScaleRange then waits until CalcScaleMarkers has found a new
// increment.
bool NeedsFinerIncrement(const Scale* scale, double lower, double upper) {
    return scale->map.mappingMode == kLinearMapping && NearlyGreater(scale->map.increment, upper - lower);
}

// Takes the ends in stored values and in either order, and keeps the scale's direction. An end
// that isn't finite stands for the present one. kExactRange turns the loose fit off, and
// kForceMarkers calculates the markers even if the range stays as it was.
MgErr SetScaleRange(Scale* scale, uint32_t options, double lower, double upper, bool* changed, bool* relayout) {
    constexpr int32_t kRangeBackup = -1004;
    // Both results are set before the first return, so a caller can read them after a refusal too.
    if (changed) *changed = false;
    if (relayout) *relayout = false;
    ScaleMap& map = scale->map;
    const bool inverted = map.IsInverted();
    if (!std::isfinite(lower)) lower = map.LowerEnd();
    if (!std::isfinite(upper)) upper = map.UpperEnd();
    lower = std::clamp(lower, -kLargestEnd, kLargestEnd);
    upper = std::clamp(upper, -kLargestEnd, kLargestEnd);

    bool moveLower = true, moveUpper = true;
    if (options & kAutoscale && options & kMayHoldRange && scale->partID == kYScalePart && upper > lower)
        HoldRange(scale, lower, upper, &moveLower, &moveUpper);
    if (!moveLower && !moveUpper) return kErrNone;

    WidenRange(&lower, &upper);
    const bool isLog = map.mappingMode == kLogarithmicMapping;
    const bool isLoose = !(options & kExactRange) && !scale->IsCircular() && scale->objFlags & Scale::kLooseFit;
    if (isLoose && !NeedsFinerIncrement(scale, lower, upper))
        ScaleSnapRangeToIncrement(&lower, &upper, map.increment, isLog, ScaleStartOffset(scale, lower, upper));
    // A held end gets its old value back only here, because widening and snapping may have moved
    // it.
    if (!moveLower) lower = map.LowerEnd();
    if (!moveUpper) upper = map.UpperEnd();
    // An inverted scale keeps its larger value in minimum.
    const double minimum = inverted ? upper : lower, maximum = inverted ? lower : upper;
    const bool isNew = minimum != map.minimum || maximum != map.maximum;
    if (isNew) {
        // The backup comes before the first write to the map, so a refusal leaves the range as it
        // was.
        if (const uint32_t refused = oPrivateDataBackup(scale, kRangeBackup, 0)) return MgErr(refused);
        map.minimum = minimum;
        map.maximum = maximum;
    }
    if (!isNew && !(options & kForceMarkers)) return kErrNone;

    // MakeRoomInGraph needs the bounds from before ScaleCalcBounds replaces them.
    const Rect oldBounds = scale->bounds;
    oUpdate(scale, 1);
    CalcScaleMarkers(scale, kNewIncrement);
    if (isLoose && map.LowerEnd() < map.UpperEnd()) {  // the loose fit needs the new increment
        double& low = inverted ? map.maximum : map.minimum;
        double& high = inverted ? map.minimum : map.maximum;
        const bool log = map.mappingMode == kLogarithmicMapping;
        const double offset = ScaleStartOffset(scale, low, high);
        if (ScaleSnapRangeToIncrement(&low, &high, map.increment, log, offset)) map.start = low;
    }
    if (HasTooManyMarkers(map) && !ScaleShowsItems(scale)) {
        DbgMsg(kDPrintf) << "too many markers in set limits: min " << map.minimum << ", max " << map.maximum
                         << ", incr " << map.increment;
        // Equal ends at zero would make the increment below zero as well. Otherwise the increment
        // becomes the whole range, so 0 to 5000 by 1 turns into one step of 5000.
        if (map.minimum == 0 && map.maximum == 0) map.maximum = 10;
        map.start = map.LowerEnd();
        map.increment =
            map.mappingMode == kLogarithmicMapping ? map.UpperEnd() / map.LowerEnd() : map.UpperEnd() - map.LowerEnd();
    }
    ScaleCalcBounds(scale);
    if (options & kAutoscale) {
        const bool wantsAll = MakeRoomInGraph(scale, oldBounds);
        if (relayout) *relayout = wantsAll;
    }
    oUpdate(scale, 1);
    if (changed) *changed = isNew;
    return kErrNone;
}
