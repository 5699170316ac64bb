// Places the markers of a scale. Its range, its length and the size of its texts determine the increment, the first
// marker and the smaller ticks.
#include <algorithm>
#include <cmath>
#include <numbers>
#include <string>
#include <utility>
#include <vector>

#include "QXManager/DisplayFormat.h"
#include "QXManager/Images.h"
#include "QXManager/TextRecord.h"
#include "controls/DataRanges.h"
#include "controls/Ring.h"
#include "graphs/ColorMarkers.h"
#include "graphs/Scale.h"
#include "graphs/ScaleIncrements.h"
#include "graphs/ScalePriv.h"
#include "heapobjs/DDO.h"
#include "heapobjs/DisplayText.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/Label.h"
#include "mgcore/ATime128.h"
#include "tdcore/SharedTDs.h"

namespace {

// Increments are distances in the map's own values. Those chosen in shown values are divided by
// this, so that a negative multiplier doesn't turn their sign.
double Magnitude(const ScaleMap& map) { return std::fabs(map.multiplier); }

struct TextSize {
    int32_t width, height;
};
// True when texts between the ends may be longer than those at the ends.
bool TextsMayGrow(std::string_view format, double span) {
    const std::vector<FormatSegment> parts = ParseFormatText(format);
    // The size is tested first, so parts[0] exists. Formats with any text around the number, or
    // with several parts, count as not growing.
    return parts.size() == 1 && !parts[0].isText &&
           (parts[0].display.engineering || (parts[0].display.alternate && span <= 9));
}
// The ends have the largest text, unless they are powers: "900000" stands before "1E+6".
TextSize LargestLabel(const Scale* scale, const Label* label) {
    const Rect own = label->bounds;
    if (label->IsHidden() || !label->textRec) return {RectWidth(&own), RectHeight(&own)};
    // The texts are tried out in a copy, so the label on the panel keeps its text and flags.
    // Without a copy the label's present bounds have to do.
    TextRecord* const copy = TDuplicate(label->textRec, false);
    if (!copy) return {RectWidth(&own), RectHeight(&own)};
    TSetFlags(copy, (TGetFlags(copy) & ~uint32_t{kTextLayout}) | kFitToText, false);
    const ScaleMap& map = scale->map;
    // The vector may grow during the loop, which therefore goes by index and takes the address of
    // an element anew each time.
    std::vector<double> values = {ShownAtMarker(map, map.minimum), ShownAtMarker(map, map.maximum)};
    const double span = values[1] - values[0];
    const bool mayGrow = TextsMayGrow(scale->Format(), std::fabs(span));
    TextSize largest = {1, 1};
    for (size_t i = 0; i < values.size(); i++) {
        std::string text;
        FormatDataForDisplay(scale->Format(), GetFloat64TDR(), &values[i], nullptr, &text);
        // Adds a value a tenth of the span inside the end that shows a power. For 0 to 1000000 the
        // upper end adds 900000. The check i < 2 keeps the added values from adding more.
        if (i < 2 && text.find("E+") != text.npos) values.push_back(values[i] + (i ? -span : span) / 10);
        // Two more digits leave room for longer texts between the ends.
        if (mayGrow) text += "00";
        TSetText(copy, reinterpret_cast<const uint8_t*>(text.data()), static_cast<int32_t>(text.size()));
        Rect r;
        TGetTextBounds(copy, &r, nullptr);
        largest = {std::max(largest.width, RectWidth(&r) + 2), std::max(largest.height, RectHeight(&r) + 2)};
    }
    TDispose(copy);
    return largest;
}

// The number of texts that have room side by side; at least 2.
int32_t CalcMaxMarkers(const Scale* scale) {
    // The result limits how fine an increment may be, both when one is chosen automatically and
    // when the user drags a marker. The texts are measured for the present ends, so new ends must
    // be stored in the map before this is called.
    constexpr int32_t kGap = 4;
    const auto* const label = static_cast<const Label*>(PartOfKind(scale, kScaleLabelPart, kLabelClass));
    const TextSize size = label ? LargestLabel(scale, label) : TextSize{40, 16};
    const ScaleMap& map = scale->map;
    if (!scale->IsCircular()) {
        // Texts follow each other along the scale, so their width counts on horizontal scales and
        // their height on others. The lower bound of 1 keeps the division below defined.
        const int32_t each = std::max((scale->IsHorizontal() ? size.width : size.height) + kGap, 1);
        const int64_t length = std::llabs(int64_t{map.pixelEnd} - map.pixelStart);
        // One more text than whole intervals fits, as both ends can have one: 200 pixels with
        // texts 16 high give 200 / 20 + 1 = 11.
        return static_cast<int32_t>(std::clamp<int64_t>(length / each + 1, 2, kPixelLimit));
    }
    const auto* const tick = static_cast<const Cosmetic*>(PartOfKind(scale, kMajorTicksPart, kCosmeticClass));
    double tickLength = 0, width = size.width / 2.0, height = size.height / 2.0;
    if (tick) {
        // A tick drawn as a line counts as 5 pixels long, and any other picture as the diagonal of
        // its bounds, which holds at every angle.
        const bool isLine = tick->image && IQueryProcImagePoint(tick->image, nullptr, nullptr) == 2;
        tickLength = isLine ? 5 : std::hypot(RectWidth(&tick->bounds), RectHeight(&tick->bounds));
    }
    if (scale->objFlags & Scale::kHorizontal) {
        tickLength = -tickLength;
        width = -width;
        height = -height;
    }
    const double radius = map.radius + tickLength;
    // The angle that a text takes up as seen from the centre: across is half its extent along the
    // arc, along its distance from the centre.
    const auto angle = [](double across, double along) {
        const double half = 2 * std::atan2(across, along);
        return half < 0 ? half + 2 * std::numbers::pi : half;
    };
    // Texts stand upright, so their width counts at the top of the arc and their height at its
    // sides; the mean of both is used. With texts of 40 by 16 and a radius of 100 including the
    // tick, the angles are about 0.37 and 0.13, so an arc of 3 pi/2 has room for 18.
    const double each = (angle(width, radius + height) + angle(height, radius + width)) / 2;
    // The comparison is also false for NaN, which then gives the least number, 2.
    return each > 0 ? static_cast<int32_t>(std::clamp(map.arcSpan / each, 2.0, double{kPixelLimit})) : 2;
}

// Chooses the distance between smaller ticks: about 7 pixels.
double CalcMinorIncrement(Scale* scale) {
    // Reads increment and start, so both must be up to date: the callers compute them first.
    ScaleMap& map = scale->map;
    if (scale->IsCircular()) return map.increment / 4;
    const double lower = map.LowerEnd(), upper = map.UpperEnd();
    const bool isLog = map.mappingMode == kLogarithmicMapping;
    const double intervals = isLog ? std::fabs(std::log10(upper / lower) / std::log10(map.increment))
                                   : (upper - lower) / map.increment;
    constexpr double kTickDistance = 7;
    // Dividing the length by this gives the number of ticks in one interval between markers. With
    // 300 pixels and 5 intervals that is 300 / 35, rounded to 9, and the count becomes 11.
    double divisor = kTickDistance * std::nearbyint(intervals);
    // Less than half an interval rounds to 0, and intervals can be NaN; the negated comparison
    // catches both.
    if (!(divisor >= 1)) divisor = isLog ? 1 : kTickDistance;
    const double length = std::fabs(double(map.pixelEnd) - map.pixelStart);
    const auto count =
        static_cast<int32_t>(std::min(std::nearbyint(length / divisor) + 2, isLog ? 15.0 : double{kPixelLimit}));
    // The ticks divide the interval after the first marker. On a logarithmic scale that interval
    // ends at a multiple of the start, but the ticks within it are still evenly spaced values.
    const double next = isLog ? map.start * map.increment : map.start + map.increment;
    return GutsOfLinearCalcInc(count, -1, FormatTextToKCode(scale->Format()), map.Shown(map.start), map.Shown(next)) /
           Magnitude(map);
}

bool ShowsLocalTime(const Scale* scale) {
    const std::vector<FormatSegment> parts = ParseFormatText(scale->Format());
    // Literal text before the number is skipped, so only the first conversion of the format
    // decides.
    const auto conversion =
        std::find_if(parts.begin(), parts.end(), [](const FormatSegment& part) { return !part.isText; });
    return conversion != parts.end() && conversion->display.conversion == 'T' && !conversion->display.engineering;
}
// The seconds from a time of day in universal time to the same one here; below 0 in the east.
double LocalDelay(double time) {
    ATime128 instant, asUTC;
    QXDateRec date;
    // The moment is split into the date and time of this place, and these are read again as if
    // they were universal time; the difference is the delay. An hour east of universal time, 12:00
    // there is 13:00 here, and the result is -3600. If a conversion fails, 0 leaves the markers on
    // universal time.
    Fixed128FromDouble(&instant, time);
    if (ATime128ToQXDateRec(&instant, 0, &date)) return 0;
    date.isDST = -1;
    return QXDateRecToATime128(&date, 1, &asUTC) ? 0 : time - static_cast<double>(Fixed128ToExtended(asUTC));
}
// The delay in winter, if the range has any of it.
double LongestDelay(double from, double to) {
    constexpr double kQuarter = 91 * 86400;  // winter time lasts longer
    if (from > to) std::swap(from, to);
    // In summer the clock is further ahead, so the delay is smaller: -7200 against -3600 in
    // winter, an hour east. The largest one is therefore winter's. The upper end is tried, and up
    // to 4 moments from the lower end on, 91 days apart, which covers a year closely enough to
    // meet a winter.
    double longest = LocalDelay(to);
    for (int32_t i = 0; i < 4 && from < to; i++, from += kQuarter) longest = std::max(longest, LocalDelay(from));
    return longest;
}

// Markers show whole multiples of the increment; those of local time stand on its days and hours. Where summer time
// begins or ends in the range, they follow winter time: an hour after midnight is still the same day.
double MarkerBelow(const Scale* scale, double lower, double upper) {
    const ScaleMap& map = scale->map;
    // Works in shown values, as the markers should be whole multiples of what the user reads.
    const double shown = map.Shown(lower), step = Magnitude(map) * map.increment;
    const double delay = ShowsLocalTime(scale) ? LongestDelay(shown, map.Shown(upper)) : 0;
    // The delay is taken off before rounding down and added again afterwards, so that multiples
    // count from local midnight. For a lower end of 3 and an increment of 2 the result is 2, just
    // outside the range. With a negative multiplier, rounding down in shown values gives a result
    // at or above the lower end.
    return (std::floor((shown - delay) / step) * step + delay - map.offset) / map.multiplier;
}
// Finds the first marker.
void CalcLinearStart(Scale* scale) {
    ScaleMap& map = scale->map;
    const double lower = map.LowerEnd();
    map.start = MarkerBelow(scale, lower, map.UpperEnd());
    // One step is normally enough, as the start is less than one increment below the end. The
    // limit ends the loop when the increment is 0 or too small to change the start.
    for (int32_t i = 0; i < 11 && map.start < lower; i++) map.start += map.increment;
    if (map.start < lower || !std::isfinite(map.start)) {
        DbgMsg(kDPrintf) << "really bad start";
        map.start = lower;
    }
}

double LinearIncrement(const Scale* scale) {
    const ScaleMap& map = scale->map;
    const int16_t code = FormatTextToKCode(scale->Format());
    // For these codes -1 is passed in place of a number of digits, as CalcMinorIncrement does for
    // all formats.
    const bool hasExponent = (code >= 1 && code <= 63) || (code >= 100 && code <= 162);
    // The increment is chosen in shown values and converted back: with a multiplier of 0.001 a
    // shown step of 5 is 5000 in the map.
    return GutsOfLinearCalcInc(CalcMaxMarkers(scale), hasExponent ? -1 : KCodePrecision(code), code,
                               map.Shown(map.minimum), map.Shown(map.maximum)) /
           Magnitude(map);
}

// Sets one end to a new value. The other end stays, unless both would be equal: then it gets the old value of this end.
// *ends: lower, upper.
void ReplaceEnd(int32_t marker, double value, bool isSame, double* ends) {
    // The ends may come out crossed, which turns the scale around in StoreEnds. Moving the lower
    // end of 0 to 10 onto 10 gives 10 and 0, so the range keeps its length instead of collapsing.
    const double lower = ends[0], upper = ends[1];
    if (marker == kLowerMarker) {
        ends[0] = value;
        ends[1] = isSame ? lower : upper;
    } else {
        ends[1] = value;
        ends[0] = isSame ? upper : lower;
    }
}

bool StoreEnds(Scale* scale, const double* ends) {  // false: they haven't changed
    ScaleMap& map = scale->map;
    // The direction is read before either end changes, and then serves as an index: an inverted
    // scale takes its minimum from ends[1]. So 0 and 10 are stored as 10 and 0 there, and the
    // scale keeps its direction as long as the ends aren't crossed.
    const bool inverted = map.IsInverted();
    const double minimum = ends[inverted], maximum = ends[!inverted];
    if (minimum == map.minimum && maximum == map.maximum) return false;
    map.minimum = minimum;
    map.maximum = maximum;
    return true;
}

uint32_t SetIncrement(ScaleMap& map, double increment) {
    if (increment == map.increment) return 0;
    map.increment = increment;
    return kReplyNewIncrement;
}

// Handles three cases: a new automatic increment, a moved end, or an inner marker dragged to a new
// place. Whichever it is, the start and then the smaller ticks follow from the increment, in this
// order. A refused value returns 0 before the map changes.
uint32_t SetLinearMarker(Scale* scale, int32_t marker, double value) {
    ScaleMap& map = scale->map;
    uint32_t reply = 0;
    const double lower = map.LowerEnd(), upper = map.UpperEnd();
    if (marker == kNewIncrement) {
        reply = SetIncrement(map, LinearIncrement(scale));
    } else if (marker == kUpperMarker || marker == kLowerMarker) {
        double ends[] = {lower, upper};
        ReplaceEnd(marker, value, NearlyEqual(value, marker == kLowerMarker ? upper : lower), ends);
        if (!StoreEnds(scale, ends)) return 0;
        // Has to come after StoreEnds, because LinearIncrement reads the new ends from the map.
        map.increment = LinearIncrement(scale);
        reply = kReplyNewRange;
    } else {
        // The dragged marker is taken as the first one after the lower end: on 0 to 10, moving it
        // to 2.5 makes 2.5 the increment, provided that the 4 intervals are fewer than the texts
        // that fit. The negated condition also refuses NaN.
        const double step = value - lower;
        if (!(value <= upper && step > 0 && (upper - lower) / step < CalcMaxMarkers(scale))) {
            DbgMsg(kDPrintf) << "Invalid Increment " << step;
            return 0;
        }
        map.increment = step;
        reply = kReplyNewIncrement;
    }
    CalcLinearStart(scale);
    map.minorIncrement = CalcMinorIncrement(scale);
    return reply;
}

// Finds the first marker of a logarithmic scale: the smallest power of the increment in the range.
void CalcLogStart(ScaleMap& map) {
    const double lower = map.LowerEnd(), step = std::log10(map.increment);
    // For a lower end of 5 and an increment of 10 the exponent is rounded down to 0, which gives
    // 1; the next line moves it on to 10.
    map.start = std::pow(map.increment, std::floor(std::log10(lower) / step));
    // Rounding errors can leave the power a trace below the end. Without the second condition the
    // marker at the end itself would be skipped.
    if (map.start < lower && !NearlyEqual(map.start, lower)) map.start *= map.increment;
    if (NearlyEqual(map.start, lower)) map.start = lower;  // so that the walk takes it for that end
    if (!std::isfinite(map.start) || map.start <= 0) map.start = lower;
}

uint32_t SetLogMarker(Scale* scale, int32_t marker, double value) {
    ScaleMap& map = scale->map;
    if (marker != kNewIncrement && !(value > 0)) return 0;
    double lower = map.LowerEnd(), upper = map.UpperEnd();
    // Logarithms need positive ends. A range of 0 to 10 becomes 0.01 to 10, and one without any
    // positive part does too. StoreEnds keeps the direction of the scale.
    if (!(lower > 0)) {
        if (!(upper > 0)) upper = 10;
        lower = upper / 1000;
        const double ends[] = {lower, upper};
        StoreEnds(scale, ends);
    }
    if (!(map.start > 0)) map.start = 1;
    // Measured after the ends have been made positive, since the texts of the ends determine it.
    const int32_t most = CalcMaxMarkers(scale);
    const int16_t code = FormatTextToKCode(scale->Format());
    uint32_t reply = 0;
    if (marker == kNewIncrement) {
        if (lower == upper) return 0;
        reply = SetIncrement(map, LogCalcInc(lower, upper, most, code));
    } else if (marker == kUpperMarker || marker == kLowerMarker) {
        double ends[] = {lower, upper};
        ReplaceEnd(marker, value, value == (marker == kLowerMarker ? upper : lower), ends);
        if (!StoreEnds(scale, ends)) return 0;
        map.increment = LogCalcInc(ends[0], ends[1], most, code);
        reply = kReplyNewRange;
    } else {
        // Here the increment is a ratio: on 1 to 1000, moving the marker to 10 gives 10, hence 3
        // intervals. A value above the lower end makes the ratio larger than 1, so its logarithm
        // can't be 0 or negative.
        const double ratio = value / lower;
        if (!(value <= upper && value > lower && std::log10(upper / lower) / std::log10(ratio) < most)) {
            DbgMsg(kDPrintf) << "Invalid Log Increment " << ratio;
            return 0;
        }
        map.increment = ratio;
        reply = kReplyNewIncrement;
    }
    CalcLogStart(map);
    map.minorIncrement = CalcMinorIncrement(scale);
    const double end = map.LowerEnd();
    // The smaller ticks were chosen for the interval after the first marker. If the range begins
    // before that marker, its first piece belongs to the interval below, which is smaller by the
    // ratio: with 5 to 1000, markers from 10 and a distance of 10, the ticks from 5 on are 1
    // apart.
    if (end < map.minorIncrement && map.start != end) map.minorIncrement /= map.increment;
    return reply;
}

const StdRing* RingAlong(const BasicObject* slide) {  // the digital display of a slide, if it is a ring
    const Part* const display = slide->IsKindOf(kSlideClass) ? FindPart(slide, kValueDisplayPart) : nullptr;
    return ObjIsKindOf(display, kRingClass) ? static_cast<const StdRing*>(display) : nullptr;
}
std::vector<double> ValuesOfItems(const StdRing& ring) {  // items without a value of their own count from 0
    const TDImpPtr type = SingleNumberType(&ring);
    // The number of items is capped, so a huge ring doesn't make as many markers.
    std::vector<double> values(size_t(std::min(ring.RingItemCount(), kMostItemMarkers)));
    for (size_t i = 0; i < values.size(); i++) {
        const void* const own = ring.RingItemValue(int32_t(i));
        values[i] = own ? static_cast<double>(NumberAt(type, own)) : double(i);
    }
    // NaN has no place in an order, so it must go before sorting. The result can thus be shorter
    // than the ring, even empty, and the callers check its size before they use the first and last
    // value.
    std::erase_if(values, [](double value) { return !std::isfinite(value); });
    std::sort(values.begin(), values.end());
    return values;
}

// True means that the items determine the markers; CalcScaleMarkers then ignores the marker and
// the value it was given.
bool TakeMarkersOfItems(Scale* scale) {
    if (!ScaleShowsItems(scale)) return false;
    ScaleMap& map = scale->map;
    // On a graph the first marker is a whole number of at least 1: a lower end of 2.3 gives 3.
    map.start = GraphOfScale(scale) ? std::max(1.0, std::ceil(map.LowerEnd())) : 0;
    map.increment = 1;
    if (const StdRing* const ring = RingAlong(scale->owner); ring && ring->itemValues) {
        const std::vector<double> items = ValuesOfItems(*ring);
        if (items.size() > 1) {
            map.start = items.front();
            // The mean distance of the items: values of 0, 5 and 20 give 10. Fewer than two items
            // would mean a division by 0, hence the check above.
            map.increment = (items.back() - items.front()) / double(items.size() - 1);
        }
    }
    // Markers now stand for items themselves, so nothing may rescale them: the shown value is the
    // value.
    map.mappingMode = kLinearMapping;
    map.multiplier = 1;
    map.minorIncrement = 0.5;
    map.offset = 0;
    return true;
}

}  // namespace

double ShownAtMarker(const ScaleMap& map, double value) {
    // Repeated steps can miss 0 by a trace, which would be shown as something like 1E-17. A value
    // too small to change the range when added to it therefore counts as 0. On logarithmic scales
    // tiny values are meant, so they stay.
    const double shown = map.Shown(value), range = map.Shown(map.maximum) - map.Shown(map.minimum);
    return map.mappingMode == kLinearMapping && NearlyEqual(range + shown, range) ? 0 : shown;
}
double ScaleStartOffset(const Scale* scale, double lower, double upper) {
    // For other formats the markers count from 0. Local time needs a multiple that lies on its own
    // days and hours, found in the same way as the first marker.
    return ShowsLocalTime(scale) ? MarkerBelow(scale, lower, upper) : 0;
}

// Makes a marker for each item, if items have values of their own or the scale has colours. Otherwise markers follow
// from the range.
static MgErr MarkItems(Scale* scale, const std::vector<double>& items, bool haveValues) {
    constexpr uint32_t kFirstColor = 0x00FF00, kLastColor = 0xFF0000;
    ScaleMap& map = scale->map;
    // Set again only at the end, once the array has its new size and values, so a failure doesn't
    // leave the flag on half-made markers.
    scale->objFlags &= ~uint32_t{Scale::kHasMarkers};
    if (!haveValues && !FindPart(scale, kColorRampPart)) return map.markers ? ScaleMarkerArrayResize(map, 0) : kErrNone;
    const int32_t old = map.markers ? (*map.markers)->count : 0;
    // Both colours are copied before the array is resized, as its old contents can't be relied on
    // afterwards.
    const uint32_t first = old ? (*map.markers)->markers[0].colour : kFirstColor;
    const uint32_t last = old ? (*map.markers)->markers[old - 1].colour : kLastColor;
    if (const MgErr err = ScaleMarkerArrayResize(map, int32_t(items.size()))) return err;
    for (size_t i = 0; i < items.size(); i++) {
        ScaleMarker& marker = (*map.markers)->markers[i];
        marker.value = items[i];
        // With an unchanged number of markers each keeps its colour, including colours the user
        // chose. Otherwise all are blended anew between the first and last of the old ones, or the
        // two default colours.
        if (old != int32_t(items.size()))
            marker.colour = ColorInterpolate(first, last, items.front(), items.back(), items[i]);
    }
    if (haveValues) scale->objFlags |= Scale::kHasMarkers;
    return kErrNone;
}
uint32_t FitSlideScaleToRingItems(DDO* slide) {
    constexpr uint32_t kShowsItems = 0x100000;
    constexpr int32_t kMarkersBackup = -1004;
    auto* const scale = static_cast<Scale*>(PartOfKind(slide, kScalePart, kScaleClass));
    if (!scale || !slide->IsKindOf(kSlideClass) || !(slide->objFlags & kShowsItems)) return 0;
    const StdRing* const ring = RingAlong(slide);
    std::vector<double> items = ring ? ValuesOfItems(*ring) : std::vector<double>();
    // More than one item means that there is a ring, so it is only read when it exists.
    const bool haveValues = items.size() > 1 && ring->itemValues;
    // A range needs two different ends, so a missing ring or one with a single item gets 0 to 1.
    if (items.size() < 2) items = {0, 1};
    if (oPrivateDataBackup(scale, kMarkersBackup, 0)) return kReplyFailed;
    scale->objFlags &= ~uint32_t{Scale::kHasMarkers};  // such markers would follow the range
    if (SetScaleRange(scale, kExactRange | kForceMarkers, items.front(), items.back())) return kReplyFailed;
    // Comes after the new range: setting that computes regular markers, which are replaced here by
    // those of the items.
    if (MarkItems(scale, items, haveValues)) return kReplyFailed;
    slide->Size(nullptr, 0);
    oUpdate(slide, 0);
    return kReplyResized;
}

bool GetScaleRangeAndDirection(const BasicObject* object, double* minimum, double* maximum, int16_t* pixelStart,
                               int16_t* pixelEnd) {
    const auto* const scale = static_cast<const Scale*>(PartOfKind(object, kScalePart, kScaleClass));
    if (!scale) return false;
    // Without a scale the outputs stay untouched. Callers pass null for those they don't need.
    const ScaleMap& map = scale->map;
    if (minimum) *minimum = map.minimum;
    if (maximum) *maximum = map.maximum;
    if (pixelStart) *pixelStart = static_cast<int16_t>(map.pixelStart);
    if (pixelEnd) *pixelEnd = static_cast<int16_t>(map.pixelEnd);
    // Usual means from left to right, or upwards, where pixels get smaller. The result is true if
    // values fall in that direction: a vertical scale with 0 to 10 on pixels 200 to 100 gives
    // false, and 10 to 0 on the same pixels true. Inverting both values and pixels cancels out.
    const bool isUsual = scale->IsHorizontal() ? map.pixelStart < map.pixelEnd : map.pixelStart >= map.pixelEnd;
    return (map.maximum > map.minimum) != isUsual;
}

// Takes a marker and its new shown value, and makes the whole scale follow. The reply tells the
// caller what has changed; 0 means no change to report.
uint32_t CalcScaleMarkers(Scale* scale, int32_t marker, double value, int32_t* newIndex) {
    constexpr int32_t kMarkersBackup = -1004;
    if (newIndex) *newIndex = marker;
    // The backup has to be made before the first change to the map, so nothing above it may write
    // there.
    if (oPrivateDataBackup(scale, kMarkersBackup, 0)) return kReplyFailed;
    if (TakeMarkersOfItems(scale)) return 0;
    ScaleMap& map = scale->map;
    if (!std::isfinite(value)) {
        oUpdate(scale, 0);
        return 0;
    }
    // Must precede the division below, which would otherwise give an infinite value or NaN.
    if (map.multiplier == 0 || !std::isfinite(map.multiplier)) {
        DbgMsg(kDPrintf) << "multiplier is messed up, fixing it";
        map.multiplier = 1;
    }
    // The inverse of ScaleMap::Shown: with a multiplier of 2 and an offset of 10, an entered 30
    // becomes 10. The limits keep later sums and differences of the ends finite.
    value = std::clamp((value - map.offset) / map.multiplier, -kLargestEnd, kLargestEnd);
    if (scale->objFlags & Scale::kHasMarkers && marker >= kFirstInnerMarker) {
        // Scales with markers of their own let each move freely, so neither the increment nor the
        // other markers change.
        double* const place = ScaleMarkerValuePtr(scale, marker);
        if (!place) return 0;
        *place = value;
        // A marker moved past its neighbours gets a new place in the ascending order, and the
        // caller needs that index to keep hold of it.
        const int32_t index = ScaleMarkerResort(map, marker);
        if (newIndex) *newIndex = index;
        return scale->objFlags & Scale::kColorScale ? kReplyNewRange : kReplyNewIncrement;
    }
    if (map.mappingMode == kLogarithmicMapping) return SetLogMarker(scale, marker, value);
    if (map.mappingMode == kLinearMapping) return SetLinearMarker(scale, marker, value);
    DbgMsg(kDWarn) << "This mapping function isn't supported";
    return kReplyFailed;
}
