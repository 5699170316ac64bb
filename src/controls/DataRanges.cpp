/*
 * Checks values against the range of their control and, where its mode bits ask for it, changes
 * them in place. Numbers of any type are read as long double, pinned between least and most,
 * brought to a step, and pinned once more, as a step may lie outside; they are written back only
 * if they were coerced. Time stamps take the same path in 128-bit fixed point. The checks return
 * status bits, which CoerceObjectValue stores in the control beside the mode bits. The search for
 * a control out of range works on copies, so it leaves the panel's values as they are.
 */
#include "controls/DataRanges.h"

#include <algorithm>
#include <cfloat>
#include <charconv>
#include <cmath>

#include "controls/DisplayUnit.h"
#include "controls/Numeric.h"
#include "controls/TimeStamp.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/Label.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectRefArrays.h"
#include "heapobjs/SuperCluster.h"
#include "mgcore/ATime128.h"
#include "mgcore/StringUtils.h"
#include "panel/Above.h"
#include "qxrt/Numerics.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/TDNumeric.h"

// Types without a basic numeric code, such as fixed-point ones, convert themselves by way of the
// extended float type.
long double NumberAt(const TDImpPtr& type, const void* data) {
    long double value = 0;
    if (const uint16_t code = type.BasicNumericCode())
        ConvertNum(code, data, kNumExtended, &value);
    else
        type.ConvertTo(data, GetFloatExtTDR(), &value);
    return value;
}
void StoreNumber(const TDImpPtr& type, long double value, void* data) {
    if (const uint16_t code = type.BasicNumericCode())
        ConvertNum(kNumExtended, &value, code, data);
    else
        type.ConvertFrom(GetFloatExtTDR(), &value, data);
}
TDImpPtr StepType(const TDImpPtr& type) {
    if (!type.IsFixedPoint()) return type;
    const TDWFixedPoint steps(type.StrippedCopy());
    if (!steps) return type;
    // The step keeps the finest bit of the type but gets as many bits above it as fit in 64, with
    // an integer part of at most kMaxIntegerWordLength. With a lowest exponent of -4 and 64 bits,
    // for example, the integer part has 60.
    const int32_t least = type.LsbExponent(), bits = std::min(64, TDFixedPointImp::kMaxIntegerWordLength - least);
    steps->SetEncoding(type.IsSigned(), bits, bits + least);
    return steps;
}

// A type that isn't numeric is logged and gets an infinite range, which limits nothing.
void NumericTypeRange(const TDImpPtr& type, double* least, double* most) {
    if (type.IsNumeric()) return type.GetRange(least, most);
    DbgMsg(kDWarnInternal) << "bad type " << type;
    *most = HUGE_VAL;
    *least = -HUGE_VAL;
}

template <class T>
static long double ReadBack(T value) {
    // Whole numbers of this size are exact in decimal, so the way through text would give the
    // same. NaN and infinity fail the test and take the slow way.
    if (std::trunc(value) == value && std::fabs(value) < 1e6) return value;  // much faster
    char text[64];
    const char* const end = std::to_chars(text, std::end(text), value).ptr;  // the shortest text that means the value
    // Starts as the value itself, so that it stays usable if the text can't be read.
    long double typed = value;
    std::from_chars(text, end, typed);
    return typed;
}
// The overload matters: 0.1f has the shortest text 0.1 as a float, but widened to double first it
// would read 0.10000000149011612.
long double AsTyped(float value) {
    return ReadBack(value);
}
long double AsTyped(double value) {
    return ReadBack(value);
}
long double AsTyped(long double value) {
    // Only a number that a double holds exactly can have come from one; any other has further
    // digits, which the shortest text of a double would lose.
    return double(value) == value ? ReadBack(double(value)) : value;
}

long double AsMeant(long double value, long double rounding, std::initializer_list<long double> numbers) {
    // The first match wins, so the order of the numbers counts when several lie within the
    // rounding.
    for (const long double meant : numbers)
        if (std::fabs(value - meant) <= rounding) return meant;
    return value;
}

// Brings a value to one of the steps origin + k * increment, as the modes say; without any only the status is told.
// Values may miss the steps by a part of the increment (the tolerance), and by rounding.
static long double CoerceToIncrement(uint32_t modes, uint32_t* status, long double tolerance, long double rounding,
                                     long double origin, long double increment, long double value) {
    // The remainder lies between minus and plus half a step. With origin 0 and step 10, 17 gives
    // -3, so the nearest step is 17 + 3 = 20.
    const long double step = std::fabs(increment), above = std::remainder(value - origin, step);  // the nearest one
    // Written as a negation so that NaN passes unchanged, which is the remainder for a step of 0.
    if (!(std::fabs(above) > std::max(tolerance * step, rounding))) return value;
    *status |= kOutOfRange;
    if (!(modes & kStepsToNearest)) return value;
    *status |= kCoerced;
    const long double nearest = value - above;
    switch (modes & kStepsToNearest) {
        case kStepsDown:
            // A negative remainder means that the nearest step lies above the value, so down is
            // one further: 17 goes to 20 - 10 = 10.
            return above < 0 ? nearest - step : nearest;
        case kStepsUp:
            return above > 0 ? nearest + step : nearest;
        default:  // midway goes up
            // The remainder sends ties to the even multiple: 15 gives -5 and is at 20 already,
            // while 25 gives +5 with nearest 20 and needs one more step to reach 30.
            return above >= step / 2 - rounding ? nearest + step : nearest;
    }
}

// Both bounds belong to the range. Each side has its own mode bit; without it the value stays and
// only kOutOfRange is set. Any type with < and > will do, which time stamps use.
template <class T>
static uint32_t PinToRange(uint32_t modes, const T& least, const T& most, T* value) {
    uint32_t status = 0;
    if (*value < least) {
        status |= kOutOfRange;
        if (modes & kRaisesToLeast) {
            *value = least;
            status |= kCoerced;
        }
    } else if (*value > most) {
        status |= kOutOfRange;
        if (modes & kLowersToMost) {
            *value = most;
            status |= kCoerced;
        }
    }
    return status;
}

// Brings a number to the steps of its control.
static long double StepNumber(const DDO* control, const TDImpPtr& type, const ValueRange& range, uint32_t* status,
                              long double value) {
    const bool isFloat = type.IsFloatingPoint(), isSingle = type.BasicNumericCode() == kTCFloat32;
    const auto typed = [&](long double number) {
        return !isFloat ? number : isSingle ? AsTyped(float(number)) : AsTyped(number);
    };
    // When the control has no minimum of its own, steps count from the 0 that it shows: tens are 10 and 20, not 2
    // and 12.
    double leastOfType, mostOfType;
    NumericTypeRange(type, &leastOfType, &mostOfType);
    const long double zero = typed(DisplayUnit(control, type).Convert(0, true));
    // A minimum equal to that of the type counts as none. For an 8-bit signed integer with steps
    // of 10, -128 + 13 * 10 = 2 shows where the odd steps would come from.
    const long double origin = double(range.least) == leastOfType ? zero : typed(range.least);
    const long double step = std::fabs(typed(range.increment));
    // Whole steps are exact and need no tolerance. For others it is a share of the step: 0.1 in a
    // double allows 0.000001.
    const long double tolerance = std::fmod(step, 1) == 0 ? 0 : isSingle ? 1e-3L : 1e-5L;
    // Values have the digits of their type, and the way from the origin those of the calculation.
    const long double digits = !isFloat ? 0 : isSingle ? FLT_EPSILON : DBL_EPSILON;
    // This grows with the numbers: a double of 1e12 with zero at 0 gets about 0.00044, so with
    // steps of 1 it may miss a step by that much.
    const long double rounding =
        2 * digits * (std::fabs(value) + std::fabs(zero)) + (isFloat ? LDBL_EPSILON * std::fabs(origin) : 0);
    const long double stepped =
        CoerceToIncrement(control->dsw, status, tolerance, rounding, origin, step, typed(value));
    // Returns the value as it came, not its typed form, so that a number on a step keeps its exact
    // bits.
    if (!(*status & kCoerced)) return value;
    // Snapping to the bounds and to zero keeps a tiny rest of the calculation from showing as not
    // quite 0, or from landing just outside the range.
    return AsMeant(stepped, std::max(tolerance * step, rounding), {range.least, range.most, zero});
}
static uint32_t CoerceNumber(const DDO* control, const TDImpPtr& type, const ValueRange& range, void* data) {
    constexpr double kNoIncrement = 1e-13;
    const uint32_t modes = control->dsw & DDO::kRangeBits;
    long double value = NumberAt(type, data);
    uint32_t status;
    // NaN compares false with both bounds and would pass as within range. With any mode bit set it
    // becomes the most; with none it stays and is marked.
    if (std::isnan(value)) {
        if (!modes) return kOutOfRange;
        value = range.most;
        status = kRangeStatus | PinToRange(modes, range.least, value, &value);
    } else {
        status = PinToRange(modes, range.least, range.most, &value);
    }
    // Smaller increments count as none, and an infinite value has no nearest step.
    if (std::fabs(range.increment) >= kNoIncrement && std::isfinite(value)) {
        uint32_t onGrid = 0;
        value = StepNumber(control, type, range, &onGrid, value);
        status |= onGrid;
        // A step may lie beyond the range: from 0 to 25 by 10, stepping up takes 24 to 30, which
        // is pinned to 25. The result can be ignored, as both status bits are set by now.
        if (onGrid & kCoerced) PinToRange(modes, range.least, range.most, &value);
    }
    // Values that weren't coerced are not written, so a conversion to long double and back can't
    // touch them.
    if (status & kCoerced) StoreNumber(type, value, data);
    return status;
}
uint32_t CoerceNumber(const DDO* control, const TDImpPtr& type, void* data) {
    ValueRange range;
    return type && !type.IsComplex() && control->GetValueRange(&range) ? CoerceNumber(control, type, range, data) : 0;
}
// The type and the range are looked up once for all elements. Their statuses are dropped, so the
// caller learns only whether the array was of a kind to be checked.
bool CoerceNumbers(const DDO* element, const QXDataPtr& array) {
    QXArrayDataPtr one = array.ArrayElementPtr();
    ValueRange range;
    if (!ObjIsKindOf(element, kNumericClass) || element->objFlags & kObjIndicator || !one.type.IsNumeric() ||
        one.type.IsComplex() || !element->GetValueRange(&range))
        return false;
    // An array without data counts as checked: the loop doesn't run and the answer is true.
    for (int64_t left = one.data ? array.ArrayElementCount() : 0; left > 0; left--) {
        CoerceNumber(element, one.type, range, one.data);
        one.data = static_cast<uint8_t*>(one.data) + one.stride;
    }
    return true;
}

// Time stamps.

static bool operator<(const ATime128& a, const ATime128& b) {
    return Fixed128Compare(a, b) < 0;
}
static bool operator>(const ATime128& a, const ATime128& b) {
    return b < a;
}
static ATime128 FromSeconds(long double seconds) {
    // Rounding down keeps the fraction positive, as its unsigned field needs: -0.25 becomes -1
    // second and 0.75.
    const long double whole = std::floor(seconds);
    return {uint64_t((seconds - whole) * 0x1p64L), int64_t(whole)};
}
// Brings a time to the steps from the least one.
static ATime128 StepTime(uint32_t modes, uint32_t* status, const ATime128& least, double increment,
                         const ATime128& time) {
    const long double step = AsTyped(increment), perSecond = 1 / step;
    const bool isWhole = std::fmod(step, 1) == 0;
    // Steps such as 0.25 or 0.1 fit a whole number of times into a second, so each second starts
    // on a step and the fraction alone decides; 0.3 does not.
    const bool dividesSecond = step < 1 && std::fabs(perSecond - std::round(perSecond)) < 1e-9;
    const ATime128 passed = Fixed128Subtract(time, least);
    // Since the last step that whole seconds reach: all these seconds would leave few digits for their fraction.
    const long double whole = dividesSecond ? 0 : std::remainder((long double)passed.seconds, step);
    uint32_t found = 0;
    // With steps of 60 and 130.5 seconds passed, whole is 10 and the value 10.5; the nearest step
    // is 0, so the time has to move to 120 seconds.
    const long double stepped = CoerceToIncrement(modes, &found, isWhole ? 1e-15 : 1e-6, 0, 0, step,
                                                  whole + Fixed128ToExtended({passed.fraction, 0}));
    *status |= found;
    if (!(found & kCoerced)) return time;
    // The way from the last whole second to the step, here 0 - 10 = -10. It is rounded if it
    // misses a whole number by the calculation only, so that no stray fraction gets into the time.
    const long double by = AsMeant(stepped - whole, 1e-15L, {std::round(stepped - whole)});
    // Takes off the fraction and adds the way in fixed point: 130.5 - 0.5 - 10 = 120. The large
    // count of seconds never passes through a float, which would cost digits.
    return Fixed128Add(Fixed128Subtract(time, {passed.fraction, 0}), FromSeconds(by));
}
static uint32_t CoerceTime(const StdAbsTime* control, ATime128* time) {
    const uint32_t modes = control->dsw & DDO::kRangeBits;
    uint32_t status = PinToRange(modes, control->absTime_min, control->absTime_max, time);
    // Zero, negative and non-finite increments mean that any time will do. Unlike numbers, times
    // count their steps from the minimum in every case.
    if (control->absTime_inc > 0 && std::isfinite(control->absTime_inc)) {
        uint32_t onGrid = 0;
        *time = StepTime(modes, &onGrid, control->absTime_min, control->absTime_inc, *time);
        status |= onGrid;
        if (onGrid & kCoerced) PinToRange(modes, control->absTime_min, control->absTime_max, time);
    }
    return status;
}

uint32_t CoerceVal(const BasicObject* object, void* value) {
    // Indicators are not checked, whatever range they have; their status is 0.
    if (object->objFlags & kObjIndicator) return 0;
    if (object->IsKindOf(kTimeStampClass)) {
        if (value && ObjGetTDR(object).IsTimestamp())
            return CoerceTime(static_cast<const StdAbsTime*>(object), static_cast<ATime128*>(value));
        DbgMsg(kDWarn) << "bad Timestamp data";
        return 0;
    }
    if (!object->IsKindOf(kNumericClass) && !object->IsKindOf(kScrollbarClass)) {
        DbgMsg(kDWarn) << "CoerceVal called with unhandled object ID " << ObjClassId(object);
        return 0;
    }
    return value ? CoerceNumber(static_cast<const DDO*>(object), SingleNumberType(object), value) : 0;
}

uint32_t CoerceWhole(const DDO* control, void* value) {
    const TDImpPtr type = ObjGetTDR(control);
    if (!type.IsCluster() || !control->IsKindOf(kNumericClass)) return CoerceVal(control, value);
    uint32_t status = 0;
    // A cluster here holds the numbers of one control, so each numeric element is held to the same
    // range, and the statuses are joined.
    for (uint32_t i = 0; i < type.NumElts() && !(control->objFlags & kObjIndicator); i++) {
        const TDImpPtr element = GetEltTDR(type, i);
        if (element.IsNumeric())
            status |= CoerceNumber(control, element, static_cast<uint8_t*>(value) + type.EltOffset(i));
    }
    return status;
}

bool CoerceObjectValue(DDO* control, void* value) {
    const uint32_t status = value ? CoerceWhole(control, value) & kRangeStatus : 0;
    // Replaces just the two status bits; the modes in the same field must survive.
    control->dsw = uint16_t((control->dsw & ~kRangeStatus) | status);
    // Both bits together mean that the value was brought into its range, so only kOutOfRange alone
    // counts.
    return status == kOutOfRange;
}
uint32_t RangeStatusFlag(DDO* control, void* value) {
    return CoerceObjectValue(control, value) ? kReplyOutOfRange : 0;
}
void CopyRangeStatus(DDO* to, const DDO* from) {
    to->dsw = uint16_t((to->dsw & ~kRangeStatus) | (from->dsw & kRangeStatus));
}

bool CoerceDigitalDisplay(DDO* display) {
    if (display->partID != kValueDisplayPart) return false;
    // Displays can be nested, so this climbs until the owner is no longer such a part. The status
    // is then noted in the number found there, not in the display.
    BasicObject* object = display;
    while (ObjIsKindOf(object, kDDOClass) && static_cast<DDO*>(object)->partID == kValueDisplayPart)
        object = object->owner;
    if (!ObjIsKindOf(object, kNumericClass) || !object->owner) return false;
    auto* const number = static_cast<DDO*>(object);
    void* const values = number->owner->DataPtr(number, kDataWritten);
    if (!values) return false;
    CoerceObjectValue(number, values);
    return true;
}

// The name of a control whose value is out of its range. Range bits in the panel and in the owners of controls tell
// which need to be checked.
std::string FindControlOutOfRange(const ObjectHeap* heap) {
    const OHExtension* const extension = HeapExtension(heap);
    const BasicObject* const root = extension ? extension->root : nullptr;
    if (!ObjIsKindOf(root, kFrontPanelClass)) return {};
    const auto* const panel = static_cast<const SuperCluster*>(root);
    // The range bits of the panel are tested first, so a panel without them costs no walk through
    // its controls.
    for (int32_t i = 0; panel->dsw & DDO::kRangeBits && panel->ddoList && i < panel->ddoList->count; i++) {
        auto* const owner = static_cast<FPDCO*>(panel->ddoList->At(i));
        if (ObjClassId(owner) != kFPDCOClass || !(owner->dsw & DDO::kRangeBits)) continue;
        BasicObject* const object = WithoutTypeDef(owner->ddo);
        if (!ObjIsKindOf(object, kDDOClass)) continue;
        auto* const control = static_cast<DDO*>(object);
        const QXLocalValue value(ObjGetTDR(control));  // a copy, so that the check changes nothing
        void* const data = owner->DataPtr(control, kDataWritten);
        // Without data, or when the copy fails, there is nothing to check and the control is
        // passed over.
        if (!data || QXDataPtr(value).CopyFrom({value.type, data})) continue;
        // A value that its control would coerce isn't reported, since the status then has both
        // bits.
        if ((CoerceWhole(control, value.data) & kRangeStatus) != kOutOfRange) continue;
        uint8_t name[256] = {};
        ObjGetLabelText(owner->ddo, name);
        // A control without a label gives a question mark, because an empty name tells the caller
        // that none was found.
        return *name ? PStrToStdString(name) : "?";
    }
    return {};
}
