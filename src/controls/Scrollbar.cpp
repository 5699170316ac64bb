/*
 * Shows a number as the place of a thumb on a track, and lets the user change it with arrows,
 * track, thumb, keys or wheel. Doit sends mouse tracking to TrackPart, and wheel and keys to Step;
 * both end in SetValue, which writes the owner's data and has the number shown. PlaceThumb derives
 * the thumb from value, range and page whenever a value is displayed or the bar is drawn. While a
 * part is held, gHeld keeps the state of the press, which TrackPart must set before PlaceThumb and
 * HeldPage use it.
 */
#include "controls/Scrollbar.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "QXManager/Fades.h"
#include "controls/DataRanges.h"
#include "controls/IncDec.h"
#include "controls/NumberEditing.h"
#include "controls/Numeric.h"
#include "controls/TextBoxes.h"
#include "heapobjs/Above.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/GrowRecord.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/PartProperties.h"
#include "heapobjs/TrackedObject.h"
#include "panel/UpdateQueue.h"
#include "qxrt/Errors.h"
#include "qxrt/ScrollBars.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDNumericImp.h"
#include "undo/Backups.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

static HeapClassRegistration<StdScroll> gClass(kScrollbarClass, "Scrollbar", kDDOClass, "DDO ");

static const SaveField kFields[] = {
    Saved<&StdScroll::scrollbarMin>("scrollbarMin", kSaveFloat64),
    Saved<&StdScroll::scrollbarMax>("scrollbarMax", kSaveFloat64),
    Saved<&StdScroll::scrollbarInc>("scrollbarInc", kSaveFloat64),
    Saved<&StdScroll::scrollbarVis>("scrollbarVis", kSaveFloat64),
};
const HeapObjSaveTable& StdScroll::SaveTable() const {
    static const HeapObjSaveTable table(kFields, &DDO::Table());
    return table;
}

static constexpr int32_t kFirstArrow = kDecrementPart, kLastArrow = kIncrementPart;
// Steps must be positive and finite: zero, negative numbers, infinity and NaN become 1. PlaceThumb
// and Step count on that.
static double StepOr1(double step) {
    return std::isfinite(step) && step > 0 ? step : 1;
}

MgErr StdScroll::EndLoadData(HeapLoad& load) {
    for (double* const end : {&scrollbarMin, &scrollbarMax})
        if (!std::isfinite(*end)) *end = 0;
    scrollbarInc = StepOr1(scrollbarInc);
    scrollbarVis = StepOr1(scrollbarVis);
    return DDO::EndLoadData(load);
}
BasicObject* StdScroll::Init(Point place, int16_t templateId) {
    if (!DDO::Init(place, templateId) || UseType(GetInt32TDR())) return nullptr;
    scrollbarMax = 10;
    scrollbarInc = 1;
    scrollbarVis = 3;
    return this;
}
bool StdScroll::CanAcceptTypeCode(uint16_t code) const {
    return CanAcceptType(GetScalarTDRByTypeCode(code));
}
// SetValue and RangeProperty build a number in a buffer of 16 bytes, so a type that is let in here
// must not be larger.
bool StdScroll::CanAcceptType(const TDImpPtr& type) const {
    return type.IsNumeric() && !type.IsComplex() && !type.IsFixedPoint();
}
// The value marks the beginning of the visible page, so one page is cut off the range. From 0 to
// 10 with a page of 3 the value may be 0 to 7; reversed, from 10 to 0, it may be 3 to 10. A page
// longer than the range leaves just scrollbarMin.
bool StdScroll::GetValueRange(ValueRange* out) const {
    const double first = std::min(scrollbarMin, scrollbarMax), last = std::max(scrollbarMin, scrollbarMax);
    const bool isReversed = scrollbarMax < scrollbarMin;
    const double least = isReversed ? std::min(first + scrollbarVis, last) : first;
    *out = {least, isReversed ? last : std::max(last - scrollbarVis, first), 0};
    return true;
}

// Places of the parts.

StdScroll::Track StdScroll::GetTrack() const {
    const Part* const housing = FindPart(this, kHousingPart);
    if (!housing) return {};
    const Rect& r = housing->bounds;
    const bool isLevel = objFlags & kIsHorizontal;
    const int32_t length = isLevel ? RectWidth(&r) : RectHeight(&r), across = isLevel ? RectHeight(&r) : RectWidth(&r);
    // Arrows are as long as the bar is thick, unless it is too short for two of them. A bar of 100
    // by 16 has arrows of 16 and a track of 68; one of 20 by 16 has arrows of 10 and no track.
    const int32_t arrow = std::min(across, length / 2);
    return {(isLevel ? r.left : r.top) + arrow, length - 2 * arrow, across};
}
static Rect PieceOf(const Rect& bar, bool isLevel, int32_t start, int32_t length) {
    Rect piece = bar;
    (isLevel ? piece.left : piece.top) = int16_t(start);
    (isLevel ? piece.right : piece.bottom) = int16_t(start + length);
    return piece;
}
void StdScroll::PlaceArrows() {
    Part *const housing = FindPart(this, kHousingPart), *const first = FindPart(this, kFirstArrow),
                *const last = FindPart(this, kLastArrow);
    if (!housing || !first || !last) return;
    const bool isLevel = objFlags & kIsHorizontal;
    const Track track = GetTrack();
    const int32_t start = isLevel ? housing->bounds.left : housing->bounds.top, arrow = track.start - start;
    const Rect places[] = {PieceOf(housing->bounds, isLevel, start, arrow),
                           PieceOf(housing->bounds, isLevel, track.start + track.length, arrow)};
    if (!DEqualRect(&places[0], &first->bounds)) first->Size(&places[0], 0);
    if (!DEqualRect(&places[1], &last->bounds)) last->Size(&places[1], 0);
}
uint32_t StdScroll::Size(const Rect* r, int32_t changedPart) {
    // Comes first, because the arrows are placed by the housing's new bounds.
    const uint32_t reply = DDO::Size(r, changedPart);
    PlaceArrows();
    return reply;
}
uint32_t StdScroll::ResetPartSize() {
    PlaceArrows();
    return 0;
}
uint32_t StdScroll::GrowLimits(uint32_t options, GrowRecord& grow, bool passUp) {
    // The base class must not pass the limits up yet, so that the owner gets them with the
    // restriction added below.
    if (DDO::GrowLimits(options, grow, false)) return 1;
    if (GrowPartIs(this, grow.growPart, kHousingPart))
        grow.modifiers |= objFlags & kIsHorizontal ? GrowRecord::kNoVertical : GrowRecord::kNoHorizontal;
    return PassGrowInfoToOwner(this, options, grow, passUp);
}

// There is one for all scrollbars, so its content counts only while a part is tracked. On a
// reversed bar range is negative, and first is the greatest value.
static struct {
    int32_t grabbed;      // from the pointer to the thumb's beginning
    double first, range;  // the range, as long as the user holds the thumb
    bool forward;
} gHeld;

// The piece of the track on the side where the user pages. Thumb and housing must exist.
Rect StdScroll::HeldPage() const {
    const Part* const thumb = FindPart(this, kThumbPart);
    const bool isLevel = objFlags & kIsHorizontal;
    const Track track = GetTrack();
    const int32_t start = gHeld.forward ? (isLevel ? thumb->bounds.right : thumb->bounds.bottom) : track.start;
    const int32_t end =
        gHeld.forward ? track.start + track.length : int32_t{isLevel ? thumb->bounds.left : thumb->bounds.top};
    return PieceOf(FindPart(this, kHousingPart)->bounds, isLevel, start, end - start);
}

// Without a thumb when the whole range is visible. A thumb that is held stays below the pointer.
bool StdScroll::PlaceThumb(const void* value, bool draw) {
    // Answers true only if the thumb got another place, which DisplayVal reports as redrawn. Draw
    // passes false for draw, as it is about to paint the parts anyway.
    Part *const thumb = FindPart(this, kThumbPart), *const housing = FindPart(this, kHousingPart);
    const TDImpPtr type = ObjGetTDR(this);
    if (!thumb || !housing || !value || !type.IsNumeric()) return false;
    const bool isHeld = GetTrackedObj() == thumb;
    const double first = isHeld ? gHeld.first : scrollbarMin, number = double(NumberAt(type, value));
    double offset = scrollbarMax < scrollbarMin ? first - number : number - first;
    // gHeld.range was shortened by the page, which is added again here. The range stays as it was
    // at the press, since one extended anew for each value would move the thumb away from the
    // pointer.
    double span = isHeld ? std::fabs(gHeld.range) + scrollbarVis : std::fabs(scrollbarMax - scrollbarMin);
    if (!std::isfinite(offset)) offset = 0;
    if (offset < 0) {  // programs may set any value: the range is extended up to it
        // In a range from 0 to 10, the value -5 gives a span of 15 with the thumb at its
        // beginning.
        span -= offset;
        offset = 0;
    }
    // The same at the other end: from 0, the value 20 with a page of 3 needs a span of 23.
    span = std::max(span, offset + scrollbarVis);
    const Track track = GetTrack();
    // This also keeps the computations below valid: span - scrollbarVis is above 0, and the
    // thumb's least length is below the track's.
    const bool hasThumb = scrollbarVis < span && std::isfinite(span) && track.length > track.across / 2;
    // Equal means that the thumb is needed but hidden, or visible but not needed.
    if (hasThumb == thumb->IsHidden()) {
        thumb->objFlags ^= kObjHidden;
        if (draw) oUpdate(housing, 0);
    }
    if (!hasThumb) return false;
    // On a track of 68 that begins at 16, a page of 3 in a span of 10 gives a thumb of 20. At 3.5,
    // half of the possible 7, it begins at 16 + 24 = 40.
    const int32_t length = std::clamp(int32_t(track.length * (scrollbarVis / span)), track.across / 2, track.length);
    const int32_t start =
        track.start + int32_t((track.length - length) * std::clamp(offset / (span - scrollbarVis), 0.0, 1.0));
    const Rect place = PieceOf(housing->bounds, objFlags & kIsHorizontal, start, length);
    if (DEqualRect(&place, &thumb->bounds)) return false;
    const PanelStateScope last(gPanelState.lastRect);
    if (draw) oUpdate(GetTrackedObj() == housing ? housing : thumb, 0);  // the held part of the track gets shorter, too
    // The old place must be updated before this call and the new one after it, as the thumb's
    // bounds change here.
    thumb->Size(&place, 0);
    if (draw) oUpdate(thumb, 0);
    return true;
}

// Drawing.

void StdScroll::Draw(void* data, int32_t mode) {
    if (ObjIsHidden(this, true) && !gPanelState.drawEverything) return;
    PlaceThumb(data ? data : ShownValueOf(this), false);
    const int32_t state = CheckDrawState(heap, mode);
    ForEachPartFromBack([&](BasicObject* object) {
        if (object->IsHidden() && !gPanelState.drawEverything) return;
        int16_t face = GetTrackedObj() == object;
        const bool hasFaces = object->IsKindOf(kMultiCosmeticClass) || object->IsKindOf(kBigMultiCosmeticClass);
        DrawPart(this, hasFaces ? &face : nullptr, object, state);
        // face is set only for the held part, so the page area turns grey only while the user
        // holds the track itself.
        if (!face || object != FindPart(this, kHousingPart) || PartIsHidden(this, kThumbPart)) return;
        const Rect held = HeldPage();
        DGrayOutRect(&held, 0);
    });
    DrawMarks();
}
uint32_t StdScroll::DisplayVal(const void* old, const void* value, int32_t) {
    if (!value) {
        DbgMsg(kDWarn) << "StdScroll::DisplayVal: cannot get execute data";
        return kReplyFailed;
    }
    if (!ObjIsShown(this)) return 0;
    if (old && !gPanelState.displayUnchanged && !std::memcmp(old, value, ObjGetTDR(this).DataSize())) return 0;
    return PlaceThumb(value, true) ? uint32_t{kReplyRedrawn} : 0;
}

// What the user does.

uint32_t StdScroll::SetValue(long double wanted) {
    const TDImpPtr type = ObjGetTDR(this);
    void* const data = owner ? owner->DataPtr(this, kDataWritten) : nullptr;
    if (!data || !CanAcceptType(type)) return kReplyFailed;
    alignas(16) uint8_t value[16] = {};
    // Converted to the bar's type before comparing, so a wanted number that ends up as the same
    // bytes causes neither a backup nor a new value.
    StoreNumber(type, wanted, value);
    if (!std::memcmp(value, data, type.DataSize())) return 0;
    if (BkUpDSObject(heap, this, 0)) return kReplyFailed;
    std::memcpy(data, value, type.DataSize());
    return ShowNewNumber(this);
}
// forward: to the lower or right end of the bar. Where the range doesn't bind the value, arrows go on beyond it.
uint32_t StdScroll::Step(bool forward, bool byPage) {
    if (!ShowNewestValue(this)) return kReplyFailed;  // it steps from what the program has written last
    const TDImpPtr type = ObjGetTDR(this);
    const void* const data = owner ? owner->DataPtr(this, kDataWritten) : nullptr;
    if (!data || !CanAcceptType(type)) return kReplyFailed;
    if (!MayBeStepped(this)) return 0;
    ValueRange range;
    GetValueRange(&range);
    // On a reversed bar a step forward lowers the value.
    const bool isReversed = scrollbarMax < scrollbarMin, up = forward != isReversed;
    // Pages stop at the range. Arrows stop there only if the bit for their direction is set, and
    // otherwise at the limits of the type.
    const bool isBound = byPage || dsw & (forward ? kLowersToMost : kRaisesToLeast);
    double least, most;
    type.GetRange(&least, &most);
    const long double end = isBound ? (up ? range.most : range.least) : (up ? most : least);
    const long double value = NumberAt(type, data), by = byPage ? scrollbarVis : scrollbarInc;
    // From 6, a page of 3 with the end at 7 leads to 7. The sum is a long double, so the greatest
    // int32 plus 1 doesn't wrap around before std::min cuts it.
    return SetValue(up ? std::min(value + by, end) : std::max(value - by, end));
}

uint32_t StdScroll::TrackPart(ActionRecord& record) {
    const int32_t event = record.event.what, id = record.partID;
    const bool isPress = event == weMouseDown, isLevel = objFlags & kIsHorizontal;
    Part *const part = FindPart(this, id), *const thumb = FindPart(this, kThumbPart);
    const int32_t pointer = isLevel ? record.where.h : record.where.v;
    const auto startOf = [isLevel](const Part* one) { return isLevel ? one->bounds.left : one->bounds.top; };
    const auto endOf = [isLevel](const Part* one) { return isLevel ? one->bounds.right : one->bounds.bottom; };
    if (!part) return 0;
    const bool isEnd = event == weMouseUp || event == weAbortTrack;
    // The direction is fixed at the press. Paging thus stops when the thumb reaches the pointer,
    // instead of going back and forth around it.
    if (isPress && thumb) gHeld.forward = pointer > startOf(thumb);
    // When the thumb is released the whole bar is updated, as the range it was held with no longer
    // applies.
    if (isPress || isEnd) oUpdate(isEnd && part == thumb ? static_cast<BasicObject*>(this) : part, 0);
    if (isEnd) return 0;
    if (id == kFirstArrow || id == kLastArrow) {
        if (isPress) record.step.state = kStepUp;
        // Off the arrow nothing is stepped, but tracking goes on, so steps can resume when the
        // pointer comes back.
        const bool isDue = DPtInRect(PackPoint(record.where), &part->bounds) && StepIsDue(this, record);
        if (isPress) record.step.state = kStepUpAgain;
        return kReplyTrackOn | (isDue ? Step(id == kLastArrow, false) : 0);
    }
    if (!thumb || thumb->IsHidden()) return 0;
    if (id == kHousingPart) {
        if (isPress) record.step.state = kStepUp;
        const bool isBeyond = gHeld.forward ? pointer >= endOf(thumb) : pointer < startOf(thumb);
        const bool isDue = isBeyond && StepIsDue(this, record);
        if (isPress) record.step.state = kStepUpAgain;
        return kReplyTrackOn | (isDue ? Step(gHeld.forward, true) : 0);
    }
    const Track track = GetTrack();
    if (isPress) {
        const bool isReversed = scrollbarMax < scrollbarMin;
        ValueRange range;
        GetValueRange(&range);
        const auto now = double(NumberAt(ObjGetTDR(this), ShownValueOf(this)));
        // A value outside the range widens it, so that the thumb doesn't jump when it is grabbed.
        // std::fmin and std::fmax pass over a NaN.
        const double least = std::fmin(double(range.least), now), most = std::fmax(double(range.most), now);
        gHeld = {startOf(thumb) - pointer, isReversed ? most : least, isReversed ? least - most : most - least, false};
    }
    const int32_t room = track.length - (endOf(thumb) - startOf(thumb));
    // Take a track of 68 from 16 and a thumb of 20 that began at 40 and was grabbed at 45: grabbed
    // is -5 and room 48. With the pointer at 57 the place is 36, and in a range of 0 to 7 the
    // wanted value is 5.25, which an integer type rounds to 5.
    const int32_t place = std::clamp(pointer + gHeld.grabbed - track.start, 0, std::max(room, 0));
    double wanted = gHeld.first + (room > 0 ? gHeld.range * place / room : 0);
    if (ObjGetTDR(this).IsInteger()) wanted = std::round(wanted);
    return kReplyTrackOn | SetValue(wanted);
}

// Over the bar itself, a wheel action goes to the control and not to a part, because Doit steps
// only when the path ends at the control.
uint32_t StdScroll::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    const uint32_t action = DDO::Mouse(tool, at, record);
    const Part* const housing = FindPart(this, kHousingPart);
    const bool isOnBar = housing && DPtInRect(PackPoint(tool.where), &housing->bounds);  // and not on its name
    if (!action || tool.kind != kWheelTool || !isOnBar || !PartIsOperable(this) || ObjIsDisabled(this, true))
        return action;
    EndAtControl(at, this);
    return kWheelAction;
}
uint32_t StdScroll::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    const ObjWatcher self(this);
    const bool isForItself = at && at->part == kObjectItself;
    const uint32_t reply = DDO::Doit(at, action, record);
    // The base class may have deleted this control, so no member may be used before self has been
    // asked.
    if (!self || reply & kReplyFailed) return reply;
    // The base class's wish to go on tracking is dropped, as TrackPart alone decides that here.
    if (action == kTrackAction && !isForItself) return (reply & ~uint32_t{kReplyTrackOn}) | TrackPart(record);
    if (!isForItself || !PartIsOperable(this)) return reply;
    const Part* const thumb = FindPart(this, kThumbPart);
    if (action == kWheelAction && thumb && !thumb->IsHidden()) {
        // Sideways scrolling counts only on horizontal bars and only without vertical movement.
        // However many notches come, the value moves by one step of scrollbarInc, and forward if
        // the number is negative.
        const int32_t aside = objFlags & kIsHorizontal ? -record.scroll.horizontal : 0;
        const int32_t notches = record.scroll.vertical ? record.scroll.vertical : aside;
        return notches ? reply | Step(notches < 0, false) : reply;
    }
    const bool isKey = IsKey(record.event);
    if (action != kEventAction || !isKey) return reply;
    const uint16_t key = record.event.input.virtualKey, back = objFlags & kIsHorizontal ? vkLeft : vkUp,
                   forward = objFlags & kIsHorizontal ? vkRight : vkDown;
    return key == back || key == forward ? reply | Step(key == forward, false) : reply;
}

// Properties.

uint32_t StdScroll::RangeProperty(double StdScroll::*field, PropCall& call) {
    QXDataPtr value = call.Value();
    if (!value.data) return 0;
    if (call.IsRead()) {
        value.SetDouble(this->*field);
        return 0;
    }
    const bool isStep = field == &StdScroll::scrollbarInc || field == &StdScroll::scrollbarVis;
    double wanted = value.GetDouble();
    if (!isStep && !std::isfinite(wanted)) return call.Fail(kErrBadValue);
    // The number goes through the bar's type and back, so that the field holds only what this type
    // can express. A step that becomes 0 on the way is turned into 1 by StepOr1, which must
    // therefore follow.
    if (const TDImpPtr type = ObjGetTDR(this); std::isfinite(wanted) && CanAcceptType(type)) {
        alignas(16) uint8_t its[16] = {};
        StoreNumber(type, wanted, its);
        wanted = double(NumberAt(type, its));
    }
    if (isStep) wanted = StepOr1(wanted);
    if (wanted == this->*field) return 0;
    if (!ShowNewestValue(this)) return 0;  // the new range may change the value
    this->*field = wanted;
    oUpdate(this, 0);
    // The value is coerced only if a range bit is set; the reply then tells whether it changed.
    void* const data = dsw & kRangeBits && owner ? owner->DataPtr(this, kDataIfThere) : nullptr;
    const uint32_t status = data ? CoerceVal(this, data) : 0;
    return kReplyRedrawn | kReplyLookChanged | (status & kCoerced ? uint32_t{kReplyValueChanged} : 0);
}
uint32_t StdScroll::RangeModeProperty(uint16_t bit, PropCall& call) {
    if (call.IsRead()) return call.Give((dsw & bit) != 0);
    if (call.TakeBool() == bool(dsw & bit)) return 0;
    dsw ^= bit;
    return kReplyLookChanged;
}
static uint32_t TypeOfValue(StdScroll* bar, PropCall& call) {
    return call.Give(int32_t(ObjGetTDR(bar).TypeCode()));
}
static uint32_t Length(StdScroll* bar, PropCall& call) {
    const PropPair along = bar->objFlags & StdScroll::kIsHorizontal ? kFirstOfPair : kSecondOfPair;
    return PartSizeProperty(bar, kMainPart, 0, along, call);
}

// One handler serves the four numbers and another the two modes; the second argument of By says
// which is meant.
static constexpr PropRow kRows[] = {
    {0x66F4C000, By<&StdScroll::RangeProperty, &StdScroll::scrollbarMin>},
    {0x66F4C001, By<&StdScroll::RangeProperty, &StdScroll::scrollbarMax>},
    {0x66F4C002, By<&StdScroll::RangeProperty, &StdScroll::scrollbarInc>},
    {0x66F4C003, By<&StdScroll::RangeProperty, &StdScroll::scrollbarVis>},
    {0x66F4C004, By<&StdScroll::RangeModeProperty, kRaisesToLeast>},
    {0x66F4C005, By<&StdScroll::RangeModeProperty, kLowersToMost>},
    {0x66F4C006, By<TypeOfValue>, kPropAnyType, kPropLookFlags | kPropOfEditors},
    {0x66F4C007, By<Length>},
};
static const PropRows gProperties(kScrollbarRefClass, kRows);
