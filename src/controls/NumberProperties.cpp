// What programs can ask of numbers and time stamps, and change in them.
#include "controls/NumberProperties.h"

#include <cstring>
#include <iterator>

#include "QXManager/TextRecord.h"
#include "controls/DataRanges.h"
#include "controls/DisplayUnit.h"
#include "controls/NumberEditing.h"
#include "controls/NumberFormats.h"
#include "controls/Numeric.h"
#include "controls/TimeStamp.h"
#include "controls/UnitEditing.h"
#include "execsupp/TextResults.h"
#include "heapobjs/Above.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectProperties.h"
#include "mgcore/ATime128.h"
#include "panel/ControlProperties.h"
#include "panel/KeyMap.h"
#include "panel/UpdateQueue.h"
#include "qxrt/Errors.h"
#include "tdcore/TDNumeric.h"
#include "tdutils/TDNumericText.h"
#include "undo/Backups.h"

// The format and precision properties both write through here. A reply of 0 means that the text is
// gone or that setting the format gave nothing to report; errors go into the call.
static uint32_t UseFormat(NumericLabel* text, const std::string& format, PropCall& call) {
    const ObjWatcher lives(text);
    // A number that is still being typed is taken over before the format changes, and just when
    // the format is a new one that suits the number's type. The take-over can remove the label, so
    // the watcher is asked before text is used again.
    if (format != NumberFormatOf(text) && ObjIsKindOf(text->owner, kDDOClass) &&
        FormatSuitsType(format, SingleNumberType(text->owner)))
        TakeOverTypedNumber(static_cast<DDO*>(text->owner));
    if (!lives) return 0;
    uint32_t reply = 0;
    if (MgErr err = SetNumLabelFormat(text, format, &reply)) return call.Fail(err);
    if (!reply) return 0;
    call.partID = kNumberTextPart;  // the caller lays out the other parts around the text
    call.partOrder = 0;
    return reply;
}
// Reading hands out the stored format, or a null text when the label has no format of its own. A
// control without a number text fails with the error that the caller chose, for reading and
// writing alike.
uint32_t NumberFormatProperty(DDO* control, MgErr withoutText, PropCall& call) {
    NumericLabel* const text = NumberTextOf(control);
    if (!text) return call.Fail(withoutText);
    if (call.IsRead()) {
        const MgErr err = call.Give(text->format ? *text->format : nullptr);
        return err ? call.Fail(err) : 0;
    }
    std::string format;
    if (MgErr err = call.Value().GetString(&format)) return call.Fail(err);
    return UseFormat(text, format, call);
}
// Without a number text, reading still succeeds and gives 0 for both code and precision, with a
// warning in the log, while writing fails with withoutText.
uint32_t NumberPrecisionProperty(DDO* control, MgErr withoutText, PropPair which, PropCall& call) {
    NumericLabel* const text = NumberTextOf(control);
    if (!text && call.IsRead()) DbgMsg(kDWarn) << "Bad label in num";
    if (!text) return call.IsRead() ? GivePair(call, which, 0, 0) : call.Fail(withoutText);
    const FormatCodeAndPrecision now = ParseFormatCode(NumberFormatOf(text));
    if (call.IsRead()) return GivePair(call, which, now.code, now.precision);
    // Both values start from what is shown now, so a write of one of the pair keeps the other.
    int32_t code = now.code, precision = now.precision;
    TakePair(call, which, &code, &precision);
    // An unchanged pair ends here. The format text isn't built anew from code and precision, and
    // so keeps whatever these two can't express.
    if (code == now.code && precision == now.precision) return 0;
    std::string format;
    if (MgErr err = FormatCodeToText({int16_t(code), int16_t(precision)}, &format)) return call.Fail(err);
    return UseFormat(text, format, call);
}

uint32_t OutOfRangeProperty(DDO* control, OutOfRangeAction which, PropCall& call) {
    // The index is the value that the property has for the increment: 0 nothing, 1 nearest, 2 up,
    // 3 down. kStepsToNearest also serves as the mask for the step bits below, so whatever is left
    // after the tests for nearest and up counts as down.
    static constexpr uint16_t kIncrementBits[] = {0, kStepsToNearest, kStepsUp, kStepsDown};
    const uint16_t steps = control->dsw & kStepsToNearest;
    int32_t actions[] = {control->dsw & kRaisesToLeast ? 1 : 0, control->dsw & kLowersToMost ? 1 : 0,
                         steps == kStepsToNearest ? 1
                         : steps == kStepsUp      ? 2
                         : steps                  ? 3
                                                  : 0};
    // Turns the action asked for into its place in the cluster: kMaximumAction is 1 and takes item
    // 1, but kMinimumAction is 2 and takes item 0. The entry for kAllActions isn't used, as a
    // cluster goes through all three items.
    static constexpr int32_t kItemOf[] = {0, 1, 0, 2};  // the cluster begins with the minimum
    QXDataPtr value = call.Value();
    if (!value.data) return 0;
    const bool isCluster = which == kAllActions;
    if (isCluster && (!value.type.IsCluster() || value.ArrayElementCount() != int64_t{std::size(actions)}))
        return call.Fail(kErrBadValue);
    // A single action is read from or written to the value itself, a cluster item by item. Actions
    // that aren't written keep what was taken from dsw above, so the new bits can be put together
    // from the whole array.
    for (int32_t i = 0; i < int32_t(std::size(actions)); i++) {
        if (!isCluster && kItemOf[which] != i) continue;
        QXDataPtr item = isCluster ? value.Element(i) : value;
        if (call.IsRead())
            item.SetInt32(actions[i]);
        else
            actions[i] = item.GetInt32();
    }
    if (call.IsRead()) return 0;
    // The casts let one comparison catch negative values too: -1 becomes 4294967295 and is
    // refused. This must come before the lookup in kIncrementBits, which has four entries.
    if (uint32_t(actions[0]) > 1 || uint32_t(actions[1]) > 1 || uint32_t(actions[2]) > 3)
        return call.Fail(kErrBadValue);
    const auto bits =
        uint16_t((actions[0] ? kRaisesToLeast : 0) | (actions[1] ? kLowersToMost : 0) | kIncrementBits[actions[2]]);
    // Writing the actions that are already set causes no redraw and doesn't mark the panel as
    // changed.
    if (bits == (control->dsw & DDO::kRangeBits)) return 0;
    control->dsw = uint16_t((control->dsw & ~DDO::kRangeBits) | bits);
    SetHeapDocMod(control->heap, kOutOfRangeActionsChanged);
    return kReplyRedraw;
}

uint32_t EmptyNumberProperty(DDO* control, PropCall& call) {
    constexpr uint32_t kStaysEmpty = 0x10000000;
    NumericLabel* const text = NumberTextOf(control);
    if (!text) {
        // Without a text a reader gets both a value, false, and the error kErrNoPart.
        if (call.IsRead()) call.Give(false);
        return call.Fail(kErrNoPart);
    }
    if (call.IsRead()) return call.Give((text->objFlags & kStaysEmpty) != 0);
    // The flag is cleared first and set again if true was written. Writing false leaves the text
    // itself as it is; it is the next value shown that fills it. The old state isn't compared, so
    // a repeated write also repaints and marks the panel.
    text->objFlags &= ~kStaysEmpty;
    if (call.TakeBool()) {
        text->objFlags |= kStaysEmpty;
        text->SetText(nullptr, 0);
    }
    oUpdate(control, 0);
    SetHeapDocMod(control->heap, kLooksChanged);
    return kReplyLookChanged;
}

uint32_t IncDecVisibleProperty(DDO* control, PropCall& call) {
    bool visible;
    const MgErr err = StdNumIsIncDecVisible(control, &visible);
    if (call.IsRead()) {
        call.Give(visible);
        return err ? call.Fail(err) : 0;
    }
    // An indicator is refused before the error of the query above is looked at, so kErrIsIndicator
    // wins when both apply.
    if (control->objFlags & kObjIndicator) return call.Fail(kErrIsIndicator);
    if (err) return call.Fail(err);
    return call.TakeBool() == visible ? 0 : SetNumIncDecVisible(control, call.TakeBool());
}

// Can be read but not written: a write fails with the same kErrNoPart as a part that isn't there.
static uint32_t PartVisibleProperty(const DDO* control, int32_t partID, PropCall& call) {
    const Part* const part = FindPart(control, partID);
    if (!call.IsRead() || !part) return call.Fail(kErrNoPart);
    return call.Give(!part->IsHidden());
}

// An array doesn't grow to have a value that new limits could change.
static bool HasLimitedValue(DDO* control) {
    // Without any range action new limits can't change the value, so its data isn't even asked
    // for.
    return control->dsw & DDO::kRangeBits && control->owner && control->owner->DataPtr(control, kDataIfThere);
}

// The range of a number, in the unit that it shows.

namespace {

// Three doubles with no gaps between them, which lets SetNumDataRange compare two ranges byte by
// byte.
struct DisplayedRange {
    double items[3] = {};  // in the order of StdNumeric::RangeItem
};

}  // namespace

// Gives false when the number has no range or is complex. The increment is converted as a step
// because it is a difference: a limit of 5 °C is 41 °F, but a step of 5 °C is 9 °F.
// SetNumDataRange goes the opposite way, with true as the last argument.
static bool GetNumDataRange(const StdNumeric* number, DisplayedRange* out) {
    ValueRange range;
    if (!number->GetValueRange(&range)) return false;
    const DisplayUnit unit(number, SingleNumberType(number));
    out->items[StdNumeric::kMinimum] = unit.Convert(double(range.least), false);
    out->items[StdNumeric::kMaximum] = unit.Convert(double(range.most), false);
    out->items[StdNumeric::kIncrement] = unit.ConvertStep(range.increment, false);
    return true;
}

static uint32_t SetNumDataRange(StdNumeric* number, const DisplayedRange& old, DisplayedRange range, PropCall& call) {
    constexpr int32_t kRangeBackup = -1004;
    double &least = range.items[StdNumeric::kMinimum], &most = range.items[StdNumeric::kMaximum];
    // A limit written past the other one trades places with it. With a range of 0 to 5, writing 10
    // as the minimum gives 5 to 10, so both limits are stored although one was written.
    if (least > most) std::swap(least, most);
    if (!std::memcmp(&old, &range, sizeof old)) return 0;
    // The backup has to hold the old range, so it comes before the first StoreNumber.
    oPrivateDataBackup(number, kRangeBackup, 0);
    const TDImpPtr type = SingleNumberType(number);
    const DisplayUnit unit(number, type);
    for (const auto item : {StdNumeric::kMinimum, StdNumeric::kMaximum, StdNumeric::kIncrement}) {
        const double wanted = range.items[item];
        const bool isStep = item == StdNumeric::kIncrement;
        // Items that didn't change are not stored again: the way through a double and the shown
        // unit could cost a 64-bit limit its last digits. The test with >= also skips a NaN as
        // increment, along with negative ones, and the old increment stays.
        if (wanted == old.items[item] || (isStep && !(wanted >= 0))) continue;
        const QXDataPtr place = number->GetRangeItem(item);
        StoreNumber(place.type, isStep ? unit.ConvertStep(wanted, true) : unit.Convert(wanted, true), place.data);
    }
    SetHeapDocMod(number->heap, kDataRangeChanged);
    if (!HasLimitedValue(number)) return kReplyRedraw;
    // The new limits may change the value when it is shown anew, so the value is backed up as
    // well, and before that.
    if (BkUpDSObject(number->heap, number, 0)) return call.Fail(kErrBadArg) | kReplyFailed;
    // The reply that the value changed is passed on just when all bits of kRangeStatus are set in
    // dsw; otherwise it is taken out and the rest of the reply stays.
    const uint32_t reply = ShowNewNumber(number);
    return kReplyRedraw |
           ((number->dsw & kRangeStatus) == kRangeStatus ? reply : reply & ~uint32_t{kReplyValueChanged});
}

static uint32_t RangeProperty(StdNumeric* number, int32_t which, PropCall& call) {  // which: 0 for the whole range
    // New limits bring the newest value into them, and not the one that the panel has shown last.
    if (!call.IsRead() && !ShowNewestValue(number)) return 0;
    DisplayedRange old;
    if (!GetNumDataRange(number, &old)) return call.Fail(kErrNoRange);
    const QXDataPtr value = call.Value();
    if (!value.data) return 0;
    if (!which && (!value.type.IsCluster() || value.ArrayElementCount() != 3)) return call.Fail(kErrBadValue);
    // Starting from the old range keeps the items that aren't written. For a single item, which is
    // its index plus 1: 2 touches items[1] alone.
    DisplayedRange range = old;
    for (int32_t i = 0; i < 3; i++) {
        if (which && which != i + 1) continue;
        QXDataPtr item = which ? value : value.Element(i);
        if (call.IsRead())
            item.SetDouble(range.items[i]);
        else
            range.items[i] = item.GetDouble();
    }
    return call.IsRead() ? 0 : SetNumDataRange(number, old, range, call);
}

// Sums up the range actions in one number. It reads as 1 as soon as one of the bits is set, but
// writing 1 sets all of them, so reading and writing back isn't neutral for a number with a single
// action.
static uint32_t CoerceProperty(StdNumeric* number, PropCall& call) {
    if (call.IsRead()) return call.Give(int32_t{(number->dsw & DDO::kRangeBits) != 0});
    const int32_t on = call.TakeInt32();
    if (on != 0 && on != 1) return call.Fail(kErrBadValue);
    const auto dsw = uint16_t((number->dsw & ~DDO::kRangeBits) | (on ? DDO::kRangeBits : 0));
    if (dsw == number->dsw) return 0;
    number->dsw = dsw;
    SetHeapDocMod(number->heap, kOutOfRangeActionsChanged);
    return kReplyRedraw;
}

static uint32_t Representation(StdNumeric* number, PropCall& call) {
    const TDImpPtr type = SingleNumberType(number);
    return type ? call.Give(NumericRepresentation(type)) : call.Fail(kErrBadValue);
}
static uint32_t Unit(StdNumeric* number, PropCall& call) {
    BasicObject* const unit = FindPart(number, kUnitLabelPart);
    // Reading gives the default of the reader's type here, and writing does nothing.
    if (!unit)  // to have no unit is no error
        return call.IsRead() && call.prop->data ? call.Fail(call.prop->type.ResetToDefaultData(call.prop->data)) : 0;
    if (call.IsRead()) return PropertyOfSubObject(unit, kTextRefClass, call);
    // What was typed belongs to the old unit, so it is taken over before the unit changes. The
    // edit object must also exist before the label is written, and its TakeOver then replaces the
    // plain reply that a text was edited.
    if (!TakeOverTypedNumber(number)) return 0;
    const NumberUnitEdit edit(number);
    const uint32_t reply = PropertyOfSubObject(unit, kTextRefClass, call);
    return reply & kReplyTextEdited ? (reply & ~uint32_t{kReplyTextEdited}) | edit.TakeOver(&call) : reply;
}
// Fills the caller's data from the number's type. Without data to fill it still checks that the
// type is a fixed-point one.
static uint32_t FixedPoint(StdNumeric* number, uint32_t which, PropCall& call) {
    const TDImpPtr type = SingleNumberType(number);
    if (!type.IsFixedPoint()) return call.Fail(kErrControlKind);
    if (call.prop->data) SetFixedPointProperties(type, which, true, call.prop->type, call.prop->data, nullptr);
    return 0;
}
static uint32_t Mark(StdNumeric* number, PropCall& call) {
    return call.Give((number->objFlags & StdNumeric::kMark10000) != 0);
}
// Writing a width to a number without a text is ignored and is no error; reading goes on to
// PartSizeProperty.
static uint32_t TextWidth(StdNumeric* number, PropCall& call) {
    return FindPart(number, kNumberTextPart) || call.IsRead()
               ? PartSizeProperty(number, kNumberTextPart, 0, kFirstOfPair, call)
               : 0;
}

// Limits and key bindings don't count as looks.
static constexpr PropRow kNumericRows[] = {
    {0x633B000, 0x633B002, By<NumberPrecisionProperty, kErrTypeNotSupported>},
    {0x633B003, By<Representation>, kPropAnyType, kPropLookFlags | kPropOfEditors},
    {0x633B004, 0x633B007, By<RangeProperty>, kPropAnyType, kPropStateFlags | kPropToldFourth, 0x633B004},
    {0x633B008, By<CoerceProperty>, kPropAnyType, kPropStateFlags},
    {0x633B00A, By<Unit>, kPropTextRef, kPropRefFlags | kPropToldFirst},
    {0x633B00B, 0x633B00E, By<OutOfRangeProperty>, kPropAnyType, kPropStateFlags},
    {0x633B00F, By<NumberFormatProperty, kErrTypeNotSupported>, kPropString},
    {0x633B010, By<KeyBindingProperty, KeyAction::Increment>, kPropAnyType, kPropStateFlags},
    {0x633B011, By<KeyBindingProperty, KeyAction::Decrement>, kPropAnyType, kPropStateFlags},
    {0x633B012, 0x633B01D, By<FixedPoint>, kPropAnyType, kPropLookFlags | kPropOfEditors},
    {0x633B01E, By<Mark>, kPropAnyType, kPropLookFlags | kPropOfEditors},
    {0x633B01F, By<FixedPoint, kFixedPointIncludeOverflow>, kPropAnyType, kPropLookFlags | kPropOfEditors},
    {0x633B020, By<PartVisibleProperty, kOverflowPart>, kPropAnyType, kPropLookFlags | kPropOfEditors},
};
// Mostly the functions of the numeric rows under other ids. The errors can differ: without a text
// the format fails with kErrNoPart here, and with kErrTypeNotSupported there.
static constexpr PropRow kDigitalRows[] = {
    {0x633BC01, By<TextWidth>},
    {0x633BC02, By<PartVisibleProperty, kFormatPart>},
    {0x633BC03, By<PropertyOfPart, kNumberTextPart, kNumericTextRefClass>, kPropNumericTextRef, kPropRefFlags},
    {0x633BC04, By<IncDecVisibleProperty>},
    {0x633BC05, By<NumberFormatProperty, kErrNoPart>},
    {0x633BC06, 0x633BC08, By<NumberPrecisionProperty, kErrTypeNotSupported>},
    {0x633BC09, By<EmptyNumberProperty>},
};

// The text passes the property on to the control that owns it, where the number text is looked up
// again. A label whose owner isn't a data control has no such property.
static uint32_t PrecisionOfText(NumericLabel* text, PropPair which, PropCall& call) {
    if (!ObjIsKindOf(text->owner, kDDOClass)) return call.Fail(kErrNoObjectProperty);
    return NumberPrecisionProperty(static_cast<DDO*>(text->owner), kErrTypeNotSupported, which, call);
}
static uint32_t FormatOfText(NumericLabel* text, PropCall& call) {
    if (!ObjIsKindOf(text->owner, kDDOClass)) return call.Fail(kErrNoObjectProperty);
    return NumberFormatProperty(static_cast<DDO*>(text->owner), kErrNoObjectProperty, call);
}
static constexpr PropRow kNumericTextRows[] = {
    {0x632E400, 0x632E402, By<PrecisionOfText>},
    {0x632E403, By<FormatOfText>},
};

// Time stamps.

uint32_t StdAbsTime::RangeProperty(uint32_t which, PropCall& call) {  // which: 0 for the whole range
    if (!call.IsRead() && !ShowNewestValue(this)) return 0;
    const QXDataPtr value = call.Value();
    if (!value.data) return 0;
    if (!which && (!value.type.IsCluster() || value.ArrayElementCount() != 3)) return call.Fail(kErrBadValue);
    // Items are written to copies first. A cluster with a wrong type in its second item thus
    // leaves the time stamp's own range as it was.
    ATime128 limits[] = {absTime_min, absTime_max};
    double increment = absTime_inc;
    for (uint32_t i = 0; i < 3; i++) {
        if (which && which != i + 1) continue;
        QXDataPtr item = which ? value : value.Element(int32_t(i));
        // The increment is a plain double, unlike the two limits, which are 128-bit times and must
        // come as time stamps.
        if (i == 2) {
            call.IsRead() ? item.SetDouble(increment) : void(increment = item.GetDouble());
            continue;
        }
        if (!item.type.IsTimestamp()) {
            DbgMsg(kDWarn) << "StdAbsTime::Property () : ATime128 Min/Max must be timestamp";
            return kReplyFailed;
        }
        call.IsRead() ? item.SetTimestamp(limits[i]) : item.GetTimestamp(&limits[i]);
    }
    if (call.IsRead()) return 0;
    // A negative or NaN increment is dropped without an error, while limits written with it still
    // count.
    if (!(increment >= 0)) increment = absTime_inc;
    const bool isSame = !Fixed128Compare(limits[0], absTime_min) && !Fixed128Compare(limits[1], absTime_max) &&
                        increment == absTime_inc;
    if (isSame) return 0;
    absTime_min = limits[0];
    absTime_max = limits[1];
    absTime_inc = increment;
    SetHeapDocMod(heap, kDataRangeChanged);
    // Follows the end of SetNumDataRange: without a value to limit a redraw is enough, otherwise
    // the value is backed up before it is shown within its new limits. If the backup fails, the
    // new range stays set and the reply tells of the failure.
    if (!HasLimitedValue(this)) return kReplyRedraw;
    const uint32_t reply = BkUpDSObject(heap, this, 0) ? uint32_t{kReplyFailed} : ShowNewNumber(this);
    return kReplyRedraw | ((dsw & kRangeStatus) == kRangeStatus ? reply : reply & ~uint32_t{kReplyValueChanged});
}

static constexpr PropRow kTimeRows[] = {
    {0x2C7A800, By<NumberFormatProperty, kErrNoObjectProperty>, kPropString},
    {0x2C7A801, 0x2C7A804, By<&StdAbsTime::RangeProperty>, kPropAnyType, kPropStateFlags},
    {0x2C7A805, 0x2C7A808, By<OutOfRangeProperty>, kPropAnyType, kPropStateFlags},
    {0x2C7A809, By<PropertyOfPart, kNumberTextPart, kNumericTextRefClass>, kPropNumericTextRef, kPropRefFlags},
    {0x2C7A80A, By<EmptyNumberProperty>, kPropBool, kPropStateFlags},
};
// Static objects tie the tables to the classes of reference while the program starts, so nothing
// has to call this code to make the properties known.
static const PropRows gNumericProperties(kNumericRefClass, kNumericRows),
    gDigitalProperties(kDigitalRefClass, kDigitalRows), gNumericTextProperties(kNumericTextRefClass, kNumericTextRows),
    gTimeProperties(kTimeStampRefClass, kTimeRows);
