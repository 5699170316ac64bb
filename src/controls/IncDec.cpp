/*
 * Steps the value of a numeric or time control up or down, once or repeatedly while the user holds
 * on. IncDecUpdateSNum has IncDecArgs copy the value, limits and increment into the StepRecord,
 * lets IncDec change the copy, and writes it back after a backup. IncDec decides when a step is
 * due and how large it is: from the field with the caret, else the control's increment, else one
 * unit. The arithmetic is left to a stateless IncDecHandler for the type. Working increment, ticks
 * and progress flags stay in the record between calls, so a series must begin with kStepUp or
 * kStepDown.
 */
#include "controls/IncDec.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <limits>
#include <string>
#include <type_traits>

#include "QXManager/DisplayFormat.h"
#include "QXManager/TimeManager.h"
#include "controls/DataRanges.h"
#include "controls/DisplayFields.h"
#include "controls/DisplayUnit.h"
#include "controls/NumberEditing.h"
#include "controls/Numeric.h"
#include "controls/Ring.h"
#include "controls/Slide.h"
#include "controls/TimeStamp.h"
#include "execsupp/TextResults.h"
#include "graphs/Scale.h"
#include "heapobjs/Above.h"
#include "heapobjs/DisplayText.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/OHExtension.h"
#include "mgcore/ATime128.h"
#include "mgcore/NumToText.h"
#include "panel/PanelLocks.h"
#include "tdcore/LoadValue.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDNumeric.h"
#include "undo/Backups.h"
#include "windows/Input.h"

namespace {

template <class T>
void Store(const T& value, void* data) {
    // Copying bytes works even where the data isn't aligned for T.
    std::memcpy(data, &value, sizeof value);
}

// Ends a step that may be past a limit, or beyond what the type can hold: it goes on from the other end, or fails.
template <class T>
bool EndStep(const StepRecord& step, bool isPast, const T& moved, void* value) {
    // The caller decides whether the step is past the limit, because a number that has overflowed
    // no longer shows it. On failure the value stays untouched. When wrapping, a step up past a
    // most of 10 stores the least value.
    if (isPast && !(step.mode & kWrappingStep)) return false;
    Store(isPast ? Load<T>(StepsUp(step.state) ? step.least : step.most) : moved, value);
    return true;
}

template <class T>
class IntegerSteps final : public IncDecHandler {
public:
    void ScaleIncrement(const StepRecord& step, void* increment, bool larger) const override {
        // With radix 10, an increment of 5 shrinks to 0, which IsZero reports and which ends the
        // tries in IncDec. An increment that can't grow within the type stays as it is: for
        // int8_t, 50 isn't made 500.
        T scaled = Load<T>(increment);
        if (!larger)  // half of the sign's digit, as binary numbers show it, would lead the other way
            scaled = scaled > 0 ? T(scaled / T(step.radix)) : T(0);
        else if (__builtin_mul_overflow(scaled, T(step.radix), &scaled))
            return;
        Store(scaled, increment);
    }
    bool IsOnCoarseStep(const StepRecord& step, const void* value, const void* increment) const override {
        const T fine = Load<T>(increment), at = Load<T>(value);
        T coarse;
        if (!fine || __builtin_mul_overflow(fine, T(step.radix), &coarse)) return false;
        // The value must lie on the same step in both sizes, apart from what is left over. With
        // fine 10 and coarse 100, 205 gives 200 twice and passes; 215 gives 210 and 200 and
        // doesn't.
        return T(at - Rest(at, fine)) == T(at - Rest(at, coarse));
    }
    bool IsZero(const void* increment) const override { return !Load<T>(increment); }
    bool Step(const StepRecord& step, const void* increment, void* value) const override {
        const T by = Load<T>(increment), at = Load<T>(value);
        T moved;
        if (StepsUp(step.state)) {
            // The overflow has to be tested on its own: 250 + 10 in a uint8_t is stored as 4,
            // which would seem to be below the limit.
            const bool overflows = __builtin_add_overflow(at, by, &moved);
            return EndStep(step, overflows || moved > Load<T>(step.most), moved, value);
        }
        const bool overflows = __builtin_sub_overflow(at, by, &moved);
        return EndStep(step, overflows || moved < Load<T>(step.least), moved, value);
    }

private:
    // The least number of a signed type divided by -1 overflows, which is undefined in C++. The
    // rest is 0 in any case.
    static T Rest(T value, T by) { return std::is_signed_v<T> && by == T(-1) ? T(0) : T(value % by); }
};

// Whether somebody can have typed the number: 0.1, but no third.
template <class T>
bool HasFewDigits(T value) {
    using Digits = std::conditional_t<std::is_same_v<T, float>, float, double>;
    // The number is written with as many decimal digits as the type surely keeps, 6 for float and
    // 15 for double, and read back. 0.1 returns unchanged, but 1/3 comes back as
    // 0.333333333333333, another number. A long double is judged as a double.
    constexpr int kDigits = std::numeric_limits<Digits>::digits10;
    char text[32];
    const char* const end =
        std::to_chars(text, std::end(text), Digits(value), std::chars_format::scientific, kDigits - 1).ptr;
    Digits typed = 0;
    std::from_chars(text, end, typed);
    return typed == Digits(value);
}

template <class T>
class RealSteps final : public IncDecHandler {
public:
    void ScaleIncrement(const StepRecord&, void* increment, bool larger) const override {
        const T by = Load<T>(increment);
        Store(larger ? by * 10 : by / 10, increment);
    }
    bool IsOnCoarseStep(const StepRecord& step, const void* value, const void* increment) const override {
        const T fine = Load<T>(increment);
        if (!(fine != 0)) return false;
        const T tolerance = std::is_same_v<T, float> ? T(1e-6) : T(1e-12);
        // The tolerance is for quotients such as 0.3 / 0.1, which is 2.9999999999999996 in double
        // and would be cut to 2 instead of 3. Then the number of fine steps must be a multiple of
        // the radix: 2.0 is 20 steps of 0.1 and passes, 0.3 doesn't.
        const T steps = std::trunc(std::fabs(Load<T>(value)) / fine + tolerance);
        return std::fabs(std::fmod(steps, T(step.radix))) < tolerance;
    }
    bool IsZero(const void* increment) const override { return Load<T>(increment) == 0; }
    bool Step(const StepRecord& step, const void* increment, void* value) const override {
        const bool up = StepsUp(step.state);
        const T limit = Load<T>(up ? step.most : step.least), least = Load<T>(step.least);
        const long double by = AsTyped(Load<T>(increment)), at = AsTyped(Load<T>(value)), end = AsTyped(limit);
        if (std::isinf(by)) return false;  // from 1E+30 to 1E+40, beyond all numbers of the type
        long double moved = up ? at + by : at - by;
        // Steps that nobody typed, such as degrees in radians, are counted from the least value, so that no rounding
        // adds up on the way. 100000 below 100000.5 is 0.5, and not 0.
        const long double from = std::isfinite(least) ? AsTyped(least) : 0;
        const long double counted = HasFewDigits(Load<T>(increment)) ? moved : moved - std::remainder(moved - from, by);
        // The tolerance follows the size of the numbers: for a double at 100 with steps of 0.1 it
        // is 1e-12. It is at most a quarter of the step, so that a small step isn't mistaken for a
        // rounding error.
        const long double rounding =
            std::min(std::max(std::fabs(at), by) * (std::is_same_v<T, float> ? 1e-6L : 1e-14L), by / 4);
        moved = AsMeant(moved, rounding, {end, 0, counted});
        // When the step ends on the limit, the limit is stored as the control has it, and not as
        // it came out of the conversions, so the two compare equal.
        return EndStep(step, up ? moved > end : moved < end, moved == end ? limit : T(moved), value);
    }
};

ATime128 TimeFromSeconds(long double seconds) {
    seconds = std::min(seconds, 0x1p62L);  // later than all valid times, but small enough to be added
    // Rounding down keeps the fraction positive for times before the epoch too: -0.25 becomes -1
    // second and a fraction of 0.75, counted in units of 2 to the power of -64.
    const long double whole = std::floor(seconds);
    return {uint64_t((seconds - whole) * 0x1p64L), int64_t(whole)};
}
class TimeSteps final : public IncDecHandler {
public:
    void ScaleIncrement(const StepRecord&, void* increment, bool larger) const override {
        // Time increments don't grow by a factor but move along these units, from a millisecond
        // over a minute and a day to 365 days.
        static constexpr double kUnits[] = {0.001, 0.01, 0.1, 1, 60, 3600, 86400, 604800, 2592000, 31536000};
        const auto by = double(Fixed128ToExtended(Load<ATime128>(increment)));
        // The two searches differ when the increment is itself a unit. 90 s grows to 3600 and
        // shrinks to 60; 60 s grows to 3600 and shrinks to 1. Beyond either end the increment
        // stays as it is, so it doesn't become 0 by shrinking.
        const double* const above = std::upper_bound(std::begin(kUnits), std::end(kUnits), by);
        const double* const from = std::lower_bound(std::begin(kUnits), std::end(kUnits), by);
        if (larger && above != std::end(kUnits)) Store(TimeFromSeconds(*above), increment);
        if (!larger && from != std::begin(kUnits)) Store(TimeFromSeconds(from[-1]), increment);
    }
    // The units aren't multiples of one radix, so a larger one may be taken at any time.
    bool IsOnCoarseStep(const StepRecord&, const void*, const void*) const override { return true; }
    bool IsZero(const void* increment) const override {
        const ATime128 by = Load<ATime128>(increment);
        return !by.seconds && !by.fraction;
    }
    bool Step(const StepRecord& step, const void* increment, void* value) const override {
        const ATime128 by = Load<ATime128>(increment), at = Load<ATime128>(value);
        const bool up = StepsUp(step.state);
        const ATime128 limit = Load<ATime128>(up ? step.most : step.least);
        ATime128 moved = up ? Fixed128Add(at, by) : Fixed128Subtract(at, by);
        // Within a nanosecond of the limit the time counts as having reached it, and not as past
        // it, so the last step isn't refused because of rounding.
        if (std::fabs(Fixed128ToExtended(Fixed128Subtract(moved, limit))) < 1e-9L) moved = limit;  // ten times 0.1 s
        return EndStep(step, Fixed128Compare(moved, limit) == (up ? 1 : -1), moved, value);
    }
};

// Fixed-point numbers are stepped as the integers that store them.
uint16_t StepCode(const TDImpPtr& type) {
    if (type.IsFixedPoint()) return type.IsSigned() ? kTCInt64 : kTCUInt64;
    return type.BasicNumericCode();
}

}  // namespace

const IncDecHandler* GetIncDecHandler(const TDImpPtr& type) {
    static const TimeSteps kTime;
    static const IntegerSteps<int8_t> kInt8;
    static const IntegerSteps<int16_t> kInt16;
    static const IntegerSteps<int32_t> kInt32;
    static const IntegerSteps<int64_t> kInt64;
    static const IntegerSteps<uint8_t> kUInt8;
    static const IntegerSteps<uint16_t> kUInt16;
    static const IntegerSteps<uint32_t> kUInt32;
    static const IntegerSteps<uint64_t> kUInt64;
    static const RealSteps<float> kFloat32;
    static const RealSteps<double> kFloat64;
    static const RealSteps<long double> kFloatExt;
    // The place in the table is the type's numeric code, so the order must follow the codes. Code
    // 0 has no handler, and codes behind the table end in null as well, which IncDec turns into a
    // failure.
    static const IncDecHandler* const kByCode[] = {nullptr,  &kInt8,   &kInt16,  &kInt32,   &kInt64,   &kUInt8,
                                                   &kUInt16, &kUInt32, &kUInt64, &kFloat32, &kFloat64, &kFloatExt};
    if (type.IsTimestamp()) return &kTime;
    const uint16_t code = StepCode(type);
    if (code < std::size(kByCode)) return kByCode[code];
    DbgMsg(kDPrintf) << "can't incdec complex's";
    return nullptr;
}

void StoreUnitIncrement(const TDImpPtr& type, void* increment) {
    if (type.IsTimestamp()) return Store(ATime128{0, 1}, increment);
    if (!type.IsFixedPoint()) return StoreNumber(type, 1, increment);
    // The sign takes one of the integer bits. With none left, the type can't hold 1, and the last
    // branch looks for a smaller unit.
    const int32_t wholeBits = type.IntegerWordLength() - type.IsSigned();
    int64_t word = 1;
    if (wholeBits > 0 && type.LsbExponent() < 0) {
        // The word counts steps of the lowest bit: with an exponent of -4, one is 16 of them. If
        // the lowest bit is worth 1 or more, the word stays 1, the smallest step there is.
        word = int64_t{1} << -type.LsbExponent();
    } else if (wholeBits <= 0) {  // the largest power of ten that the type can hold
        double least, most;
        type.GetRange(&least, &most);
        // It is below 1, or 1 when it has more digits than a double.
        const double decade = most > 0 ? std::pow(10.0, std::ceil(std::log10(most)) - 1) : 0;
        // With 8 fractional bits and a largest value just below 1, the power of ten is 0.1 and the
        // word is 25, cut from 25.6. The word is at least 1, since an increment of 0 would do
        // nothing.
        word = std::max(int64_t(std::ldexp(decade, -type.LsbExponent())), int64_t{1});
    }
    Store(word, increment);
}

// The control's value, limits and increment.

static int16_t CodeOfFormat(const NumericLabel* text) {
    return text ? FormatTextToKCode(NumberFormatOf(text)) : int16_t{0};
}
// The radix is the factor between neighbouring digits as they are shown, so a step that grows
// moves one digit to the left in each format.
static uint16_t RadixOf(int16_t format) {
    switch (BaseOfKCode(format)) {
        case kHexCode:
            return 16;
        case kOctalCode:
            return 8;
        case kBinaryCode:
            return 2;
        default:
            return 10;
    }
}

// The control whose range holds: for a slide's digital displays, the slide.
static const DDO* RangeOwner(const DDO* control) {
    while (control->partID == kValueDisplayPart && ObjIsKindOf(control->owner, kNumericClass))
        control = static_cast<const DDO*>(control->owner);
    return control;
}
// The scale matters just when the slide itself is stepped. In the other step modes the result is
// null, and neither the scale's ends nor its direction count.
static const StdSlide* SlideStepped(const DDO* control, const StepRecord& step) {
    return step.mode == kSlideStep && control->IsKindOf(kSlideClass) ? static_cast<const StdSlide*>(control) : nullptr;
}
static void LimitToScale(const ScaleMap& map, bool isCircular, bool isInteger, ValueRange& range) {
    // The scale can narrow the range but not widen it.
    range.least = std::max<long double>(range.least, map.LowerEnd());
    range.most = std::min<long double>(range.most, map.UpperEnd());
    if (range.increment != 0 || isInteger) return;
    const double length = isCircular ? map.radius * map.arcSpan : map.pixelEnd - map.pixelStart;
    // Without an increment of its own, a real number moves by one pixel: a scale from 0 to 10 over
    // 200 pixels gives 0.05. A circular scale is measured along its arc. The lower bound of 1
    // prevents a division by zero on a scale without length.
    range.increment = (map.UpperEnd() - map.LowerEnd()) / std::max(std::fabs(length), 1.0);
}

// Fills the record with copies, so that a step can be tried without touching the control; just
// step.data points to the real value. False means that the control can't be stepped, and the
// record may then be partly filled.
bool IncDecArgs(const DDO* control, StepRecord& step) {
    const TDImpPtr type = SingleNumberType(control);
    if (!type || type.IsComplex() || !control->owner) return false;
    void* const data = control->owner->DataPtr(const_cast<DDO*>(control), kDataWritten);
    if (!data) return false;
    step.data = data;
    if (control->IsKindOf(kSlideClass)) {
        const auto* const slide = static_cast<const StdSlide*>(control);
        const QXDataPtr thumb = slide->ThumbValue(data, slide->activeThumb);
        // A slide may have several thumbs, and the active one is stepped. Its value is later
        // copied byte by byte as the control's type, so the layouts must agree.
        if (!thumb.data || !HasSameLayout(thumb.type, type)) return false;
        step.data = thumb.data;
    }
    const int16_t format = CodeOfFormat(NumberTextOf(control));
    step.radix = RadixOf(format);
    std::memcpy(step.value, step.data, std::min<size_t>(type.DataSize(), sizeof step.value));
    // An increment of all zero bytes means that the control has none, and IncDec relies on this.
    std::memset(step.increment, 0, sizeof step.increment);
    if (type.IsTimestamp()) {
        const auto* const time = control->IsKindOf(kTimeStampClass) ? static_cast<const StdAbsTime*>(control) : nullptr;
        // A timestamp in another kind of control has no limits of its own and gets the widest
        // range.
        Store(time ? time->absTime_min : ATime128{0, kEarliestTime}, step.least);
        Store(time ? time->absTime_max : ATime128{0, kLatestTime}, step.most);
        if (time && time->absTime_inc > 0) Store(TimeFromSeconds(time->absTime_inc), step.increment);
        if (time) Store(time->StartOfChange(Load<ATime128>(step.value)), step.value);
        return true;
    }
    ValueRange range = {};
    double least, most;
    type.GetRange(&least, &most);
    if (!RangeOwner(control)->GetValueRange(&range)) range = {least, most, 0};
    // A plain number that is shown as a date must stay within the times that can be shown,
    // whatever its own range allows.
    if (BaseOfKCode(format) == kAbsoluteTimeKCode) {
        range.least = std::max<long double>(range.least, kEarliestTime);
        range.most = std::min<long double>(range.most, kLatestTime);
    }
    if (const StdSlide* slide = SlideStepped(control, step)) {
        const Scale* const scale = slide->GetScale();
        if (!scale) return false;
        LimitToScale(scale->map, scale->IsCircular(), type.IsInteger(), range);
    }
    StoreNumber(type, range.least, step.least);
    StoreNumber(type, range.most, step.most);
    // The limits have the type of the value, but the increment has the type that StepType gives,
    // as do the increments read from the text.
    StoreNumber(StepType(type), range.increment, step.increment);
    return true;
}

// The increment at the caret.

void MakeDigitIncrementText(std::string* text, std::string_view digits, char decimalPoint, int32_t caret) {
    const auto isBlank = [](char c) { return c == ' ' || c == '\t'; };
    // The character before the caret marks the digit to step. In "123.45" with the caret at 2,
    // that is the "2", and the text becomes "010.00", a step of 10. With the caret at 0, the first
    // character counts.
    size_t one = size_t(std::max(caret - 1, 0)), last = std::string::npos;
    for (size_t i = 0; i < text->size(); i++) {
        char& c = (*text)[i];
        const bool isGap = isBlank(c) || c == decimalPoint;
        // The first character that is neither digit nor gap ends the work, so an exponent or a
        // unit stays behind the digits and is read along with them.
        if (!isGap && digits.find(c) == std::string_view::npos) break;
        // A gap can't be stepped, so the mark moves on to the right. In "123.45" with the caret
        // behind the point, the "4" is taken and the text becomes "000.10".
        if (isGap && i == one) one++;
        if (isGap) continue;
        c = i == one ? '1' : '0';
        last = i;
    }
    if (last != std::string::npos && one > last) (*text)[last] = '1';  // the caret is behind a prefix or blanks
}
static void BlankLeadingSign(std::string* text) {
    const size_t sign = text->find_first_not_of(' ');
    // The sign is replaced and not removed, so that the caret still fits the text. Left in place,
    // it would stop MakeDigitIncrementText at once, and a minus would turn the step round.
    if (sign != std::string::npos && ((*text)[sign] == '+' || (*text)[sign] == '-')) (*text)[sign] = ' ';
}

// How far the digits of an exponent step a value: to the next power of ten above or below; the digits before the last
// by ten or a hundred powers.
static long double ExponentStep(long double value, int32_t digitsBehind, bool up) {
    const long double size = std::fabs(value);
    // Zero has no power of ten, so there is no step; the caller then falls back on another
    // increment.
    if (!(size > 0) || !std::isfinite(size)) return 0;
    // Upwards means away from zero just for positive values; a negative one gets smaller in size.
    const bool grows = up == (value > 0);
    const long double decades = std::log10(size), many = std::pow(10.0L, digitsBehind);
    // For 5E3 with the caret at the end, a step up aims at 10 to the power of 4 and is 5000; a
    // step down aims at 1000 and is 4000. The 1e-12 keeps an exact power from being taken for the
    // one below or above it.
    const long double target = grows ? std::floor(decades + 1e-12L) + many : std::ceil(decades - 1e-12L) - many;
    return std::fabs(std::pow(10.0L, target) - size);
}

static bool DigitStep(const DisplayField& field, const TDImpPtr& type, const TDImpPtr& stepType, const DDO* control,
                      StepRecord& step, int32_t caret, void* out) {
    std::string text;
    if (FormatValueBySpec(field.format, type, step.value, control, &text)) return false;
    const char letter = field.format.display.conversion;
    const size_t exponent = letter == 'e' || letter == 'g' ? text.find_first_of("eE") : std::string::npos;
    // Behind the "e" the caret is in the exponent. Right in front of it, the last digit of the
    // mantissa is still meant.
    if (exponent != std::string::npos && caret > int32_t(exponent)) {
        const long double by =
            ExponentStep(NumberAt(type, step.value), int32_t(text.size()) - caret, StepsUp(step.state));
        StoreNumber(stepType, by, out);
        return by > 0;
    }
    const std::string_view digits = letter == 'b'   ? "01"
                                    : letter == 'o' ? "01234567"
                                    : letter == 'x' ? "0123456789ABCDEFabcdef"
                                                    : "0123456789";
    BlankLeadingSign(&text);
    MakeDigitIncrementText(&text, digits, field.format.DecimalPoint(), caret);
    size_t at = 0;
    // The text with its single 1 is read by the same format that wrote it, so scaling and point
    // are undone just as they were applied.
    if (TextToNumFormatCode(field.format, text, &at, stepType, step.value, out, control)) return false;
    if (!std::isfinite(NumberAt(stepType, out))) return false;  // "Inf" has no digits
    // Read as a value, an increment in degrees Celsius would begin at the freezing point.
    if (type.HasUnits()) StoreNumber(type, NumberAt(type, out) - DisplayUnit(control, type).Convert(0, true), out);
    return NumberAt(stepType, out) != 0;  // the format may show finer digits than the type has
}

// Whether a step is smaller than the control's increment: the value would be rounded back. The time zone never steps.
static bool IsFiner(const TDImpPtr& type, const void* step, const void* increment) {
    // Written this way round, a comparison with NaN counts as finer too.
    if (!type.IsTimestamp()) return !(NumberAt(type, step) >= NumberAt(type, increment));
    const ATime128 by = Load<ATime128>(step);
    return Fixed128Compare(by, {}) > 0 && Fixed128Compare(by, Load<ATime128>(increment)) < 0;
}

// These bits stay in the record from one step to the next. kWaits means that the delay before the
// next step is running, kEnlarged that the working increment has grown and must shrink when Shift
// is released.
enum StepProgress : uint32_t {
    kBegun = 0x1,
    kWaits = 0x8,
    kEnlarged = 0x10,
    kByDays = 0x20  // each has its own length
};

// Takes the increment from the field with the caret. False: there is no field.
static bool IncrementFromText(const DDO* control, const TDImpPtr& type, StepRecord& step) {
    const NumericLabel* const text = NumberTextOf(control);
    // step.end is the caret, and a negative one means that there is none.
    if (step.end < 0 || !text || TextOf(text->GetText()).empty()) return false;
    const std::vector<DisplayField> fields = GetDisplayFields(NumberFormatOf(text), type, step.value, control);
    const DisplayField* const field = FieldAt(fields, step.end);
    if (!field) return false;
    alignas(16) uint8_t found[16] = {};
    const TDImpPtr stepType = StepType(type);
    if (field->timeCode) {
        const long double by = TimeFieldStep(*field, type, step.value, StepsUp(step.state));
        if (type.IsTimestamp())
            Store(TimeFromSeconds(by), found);
        else
            StoreNumber(stepType, by, found);
        // The length of such a step depends on the date it starts from, so IncDec comes back here
        // before each step and doesn't keep the first increment.
        if (CountsDays(field->timeCode)) step.progress |= kByDays;
    } else if (!DigitStep(*field, type, stepType, control, step, step.end - field->start, found)) {
        return false;
    }
    // Where the control rounds to its increment, a finer digit would have no effect, so the
    // control's increment is taken instead.
    const bool hasGrid = RangeOwner(control)->dsw & kStepsToNearest;
    std::memcpy(step.working, hasGrid && IsFiner(stepType, found, step.increment) ? step.increment : found,
                sizeof found);
    return true;
}

// The timing of steps.

static bool IsFirst(const StepRecord& step) {
    return step.state == kStepUp || step.state == kStepDown;
}
static bool IsFast(const ActionRecord& record) {
    // Shift counts from the second step on, because Begin has cleared kBegun for the first.
    return record.step.progress & kBegun && record.event.input.modifiers & kShiftModifier;
}
static void Wait(const DDO* control, const ActionRecord& record, StepRecord& step) {
    constexpr uint32_t kUsual = 320, kFast = 96;
    const uint32_t delay = control->IsKindOf(kScrollbarClass) || IsFast(record) ? kFast : kUsual;
    // Returning here leaves kWaits set, so StepIsDue answers no and is simply asked again later.
    if (MilliSecs() - step.startMs < delay || IsReleaseHeld(HeapGetTop(control->heap))) return;
    step.startMs = MilliSecs();
    // Ticks count the delays that have passed; IncDec uses them to decide when a fast step may
    // grow.
    step.ticks++;
    step.progress &= ~uint32_t{kWaits};
}
static void Begin(StepRecord& step) {
    step.startMs = MilliSecs();
    step.ticks = 0;
    // With kWaits cleared, the first step comes at once and not after a delay.
    step.progress = 0;
}
// Asking has an effect: each true answer sets kWaits and so starts the delay before the next step.
// Call it once per step.
bool StepIsDue(const DDO* control, ActionRecord& record) {
    StepRecord& step = record.step;
    if (IsFirst(step)) Begin(step);
    if (step.progress & kWaits) Wait(control, record, step);
    if (step.progress & kWaits) return false;
    step.progress |= kWaits;
    return true;
}

uint32_t IncDec(const DDO* control, ActionRecord& record) {
    constexpr int32_t kMostTries = 21, kTicksToGrow = 5;
    StepRecord& step = record.step;
    const TDImpPtr type = SingleNumberType(control);
    const IncDecHandler* const handler = type ? GetIncDecHandler(type) : nullptr;
    if (!handler) return kReplyFailed;
    if (!StepIsDue(control, record)) return 0;
    const bool hasIncrement = !handler->IsZero(step.increment), isFast = IsFast(record);
    // The increment is chosen at the first step and then kept in step.working, so it needn't be
    // found again as the text changes. Steps by days are the exception.
    if ((IsFirst(step) || step.progress & kByDays) && !IncrementFromText(control, type, step)) {
        if (hasIncrement)
            std::memcpy(step.working, step.increment, sizeof step.working);
        else if (type.HasUnits())
            StoreNumber(type, DisplayUnit(control, type).ConvertStep(1, true), step.working);
        else
            StoreUnitIncrement(type, step.working);
    }
    // Without Shift, the latest enlargement is taken back and the count starts anew, so that
    // growing needs a fresh run of fast steps.
    if (step.progress & kBegun && !isFast) {
        step.ticks = 0;
        if (step.progress & kEnlarged) handler->ScaleIncrement(step, step.working, false);
        step.progress &= ~uint32_t{kEnlarged};
    } else if (isFast && step.ticks > kTicksToGrow && handler->IsOnCoarseStep(step, step.value, step.working)) {
        handler->ScaleIncrement(step, step.working, true);
        step.ticks = 0;
        // kByDays is dropped here, or the next step would read the increment from the text again
        // and undo the enlargement.
        step.progress = (step.progress & ~uint32_t{kByDays}) | kEnlarged;
    }
    step.progress |= kBegun;
    const uint16_t stopsAtLimit = StepsUp(step.state) ? kLowersToMost : kRaisesToLeast;
    // If a step would pass the limit, smaller ones are tried: from 95 with a most of 100, 10 fails
    // and 1 leads to 96. The smaller increment stays for later steps. The number of tries is
    // bounded, since a time's increment may stop shrinking before it is 0.
    for (int32_t tries = 0; tries < kMostTries && !handler->IsZero(step.working); tries++) {
        if (handler->Step(step, step.working, step.value)) break;
        if (control->IsKindOf(kScrollbarClass)) {
            // A scroll bar goes right to its end instead of creeping up to it in smaller steps.
            std::memcpy(step.value, StepsUp(step.state) ? step.most : step.least, sizeof step.value);
            break;
        }
        // A control with its own increment that is kept within its limit stops here, so that it
        // doesn't leave its steps for smaller ones.
        if (hasIncrement && !isFast && RangeOwner(control)->dsw & stopsAtLimit) break;
        handler->ScaleIncrement(step, step.working, false);
    }
    // The reply is the same when no step was possible. IncDecUpdateSNum finds that out by
    // comparing the bytes.
    return kReplyValueChanged;
}

uint32_t IncDecUpdateSNum(DDO* control, ActionRecord& record) {
    // Rings, and slides with text items, move from item to item, so none of the arithmetic here
    // applies to them.
    if (control->IsKindOf(kRingClass)) return static_cast<StdRing*>(control)->StepItem(record);
    if (control->IsKindOf(kSlideClass) && static_cast<StdSlide*>(control)->ItemRing())
        return static_cast<StdSlide*>(control)->StepItem(record);
    StepRecord& step = record.step;
    const StdSlide* const slide = SlideStepped(control, step);
    // On an inverted scale, up is where the arrow points.
    const bool isReversed = slide && slide->GetScale() && slide->GetScale()->map.IsInverted();
    if (isReversed) step.state ^= 1;
    const uint32_t reply = IncDecArgs(control, step) ? IncDec(control, record) : uint32_t{kReplyFailed};
    // The direction is the lowest bit of the state. It is turned back because the caller keeps the
    // record for the following steps.
    if (isReversed) step.state ^= 1;
    if (!(reply & kReplyValueChanged)) return reply;
    const TDImpPtr type = SingleNumberType(control);
    const size_t size = std::min<size_t>(type.DataSize(), sizeof step.value);
    if (type.IsTimestamp()) {
        auto time = Load<ATime128>(step.value);
        ClampATime128(&time);
        if (!Fixed128Compare(time, {})) time.fraction = 1;  // else 1:00 in Berlin would show as never set
        Store(time, step.value);
    }
    // An unchanged value ends here, without a backup and without being shown again.
    if (!std::memcmp(step.data, step.value, size)) return 0;
    // The backup has to come before the write, as it is to keep the old value. If it fails, the
    // control isn't changed. An index display is stepped without one.
    if (control->partID != kIndexDisplayPart && BkUpDSObject(control->heap, control, 0)) return kReplyFailed;
    std::memcpy(step.data, step.value, size);
    return reply | ShowEnteredNumber(control);
}
