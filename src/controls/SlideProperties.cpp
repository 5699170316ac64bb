// What programs can ask of slides and knobs, and change in them.
#include <algorithm>

#include "controls/NumberEditing.h"
#include "controls/Ring.h"
#include "controls/Slide.h"
#include "graphs/GraphProperties.h"
#include "graphs/Scale.h"
#include "graphs/ScaleSettings.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectRefArrays.h"
#include "heapobjs/PartProperties.h"
#include "heapobjs/SystemControls.h"
#include "qxrt/Errors.h"

namespace {

// The flags served this way matter while the pointer works on a thumb, so nothing is redrawn; the
// document is just marked as changed.
uint32_t FlagProperty(StdSlide* slide, uint32_t flag, PropCall& call) {
    if (call.IsRead()) return call.Give((slide->objFlags & flag) != 0);
    slide->objFlags = call.TakeBool() ? slide->objFlags | flag : slide->objFlags & ~flag;
    SetHeapDocMod(slide->heap, kLooksChanged);
    return 0;
}

// Where the fill of a thumb ends: 1 at the minimum, 2 at the maximum, 3 and 4 the same but at the next thumb before
// that; 0: there is no fill.
uint32_t FillModeProperty(StdSlide* slide, PropCall& call) {
    Part* const fill = FindPart(slide, kThumbFillPart, slide->activeThumb);
    if (call.IsRead()) {
        if (!fill || fill->IsHidden()) return call.Give(int32_t{0});
        // The two flags add up: 1 as the base, 1 more for the maximum, 2 more for the next thumb.
        // A hidden fill reads as 0 whatever its flags are.
        return call.Give((fill->objFlags & StdSlide::kFillsToMaximum ? 2 : 1) +
                         (fill->objFlags & StdSlide::kFillsToNextThumb ? 2 : 0));
    }
    const int32_t mode = call.TakeInt32();
    // The range is checked first, so a bad mode fails even if the thumb has no fill, while a good
    // one is then accepted without effect.
    if (mode < 0 || mode > 4) return call.Fail(kErrBadValue);
    if (!fill) return 0;
    // The fill is updated before its flags change, while it still has its old place; the update of
    // the whole slide below covers the new one.
    oUpdate(fill, 0);
    // All three flags are cleared first, so each mode starts from the same state. Mode 3 then sets
    // just kFillsToNextThumb, and mode 4 sets kFillsToMaximum as well.
    fill->objFlags &= ~(uint32_t{kObjHidden} | StdSlide::kFillsToMaximum | StdSlide::kFillsToNextThumb);
    if (!mode) fill->objFlags |= kObjHidden;
    if (mode && mode % 2 == 0) fill->objFlags |= StdSlide::kFillsToMaximum;
    if (mode > 2) fill->objFlags |= StdSlide::kFillsToNextThumb;
    // The new place of the fill may lie outside the slide's old one.
    slide->MoveThumbs(ShownNumber(slide), true);
    oUpdate(slide, 0);
    return kReplyLookChanged | kReplyRedrawn;
}
uint32_t FillColorProperty(StdSlide* slide, PropCall& call) {
    auto* const fill = static_cast<Cosmetic*>(FindPart(slide, kThumbFillPart, slide->activeThumb));
    const bool hasFill = ObjIsKindOf(fill, kCosmeticClass);
    if (call.IsRead()) return call.Give(hasFill ? int32_t(fill->bgColor) : 0);
    const auto color = uint32_t(call.TakeInt32());
    // Without a fill the colour is ignored before it is checked, so even a bad one doesn't fail.
    if (!hasFill) return 0;
    if (!IsPenColor(color)) return call.Fail(kErrBadValue);
    // Fore and back get the same colour, so the one read from bgColor stands for both. A reply of
    // 0 ends the call without moving or redrawing anything.
    if (!fill->SetColors(0, 0, color, color, 0x300)) return 0;
    slide->MoveThumbs(ShownNumber(slide), true);  // the ends of the track may be filled, too
    return kReplyRecolored | kReplyRedrawn;
}

uint32_t ScaleProperty(StdSlide* slide, uint32_t scaleClass, PropCall& call) {
    Scale* const scale = slide->GetScale();
    if (!scale) return call.Fail(kErrNoPart);
    // The scale serves the call as if it had been asked itself, and its reply is passed on as it
    // is. Only a write without an error updates the slide.
    const uint32_t reply = PropertyOfSubObject(scale, scaleClass, call);
    if (!call.IsRead() && !call.error) oUpdate(slide, 0);  // thumbs may have other places on the changed scale
    return reply;
}

// The texts along the scale.
uint32_t ItemsProperty(StdSlide* slide, PropCall& call) {
    Part* const display = FindPart(slide, kValueDisplayPart);
    StdRing* const ring = ObjIsKindOf(display, kRingClass) ? static_cast<StdRing*>(display) : nullptr;
    // Reading fails, too, unless the items of a ring stand along the scale.
    if (!(slide->objFlags & StdSlide::kShowsItems) || !ring || !ring->ItemText()) return call.Fail(kErrNoPart);
    // The items are spread along a scale with two ends, so fewer than two are refused before the
    // ring changes.
    if (!call.IsRead() && call.Value().ArrayElementCount() < 2) return call.Fail(kErrBadValue);
    return ring->StringsProperty(call);
}
uint32_t DisplaysProperty(StdSlide* slide, PropCall& call) {
    std::vector<BasicObject*> displays;
    // Thumbs without a display are skipped, so a place in the array needn't be the number of a
    // thumb: if the second of three has none, the third comes second.
    for (int32_t i = 0; i < slide->ThumbCount(); i++)
        if (Part* const display = FindPart(slide, kValueDisplayPart, i)) displays.push_back(display);
    return GiveObjRefs(displays, call);
}

// Replies 0 without an error and leaves the value alone, for reads as well as writes.
uint32_t FormatOfItsOwn(StdSlide*, PropCall&) {  // the scale and the displays have formats of their own
    return 0;
}
// The colours of the thumb, and the mode and colour of its fill, are those of the active thumb, so
// a program has to set this before it asks for them.
uint32_t ActiveThumb(StdSlide* slide, PropCall& call) {
    if (call.IsRead()) return call.Give(slide->activeThumb);
    const int32_t thumb = call.TakeInt32();
    if (thumb < 0 || thumb >= slide->ThumbCount()) return call.Fail(kErrBadValue);
    // Setting the thumb that is active already draws nothing and reports no change.
    if (thumb == slide->activeThumb) return 0;
    slide->activeThumb = thumb;
    oUpdate(slide, 0);
    return kReplyLookChanged;
}
uint32_t ThumbColors(StdSlide* slide, PropPair which, PropCall& call) {
    return PartColorsProperty(slide, kThumbPart, slide->activeThumb, which, call);
}
// Reads and writes aren't told apart here, so the row of this property needs its
// kPropReadOnlyFlag; the same goes for DisplaysProperty.
uint32_t ThumbCount(StdSlide* slide, PropCall& call) {
    return call.Give(slide->ThumbCount());
}
// The row has no read-only flag, so a write gets as far as this and is refused here.
uint32_t HasItems(StdSlide* slide, PropCall& call) {
    return call.IsRead() ? call.Give((slide->objFlags & StdSlide::kShowsItems) != 0) : call.Fail(kErrNoPart);
}
uint32_t ScaleSettings(StdSlide* slide, PropCall& call) {
    Scale* const scale = slide->GetScale();
    if (!scale) return call.Fail(kErrNoPart);
    if (call.IsRead()) return GetScaleAttr(scale, ScaleAttr::All, call.Value()), 0;
    // When items stand along the scale, new settings are dropped without an error; reading them
    // still works.
    if (slide->objFlags & StdSlide::kShowsItems) return 0;
    const uint32_t reply = SetScaleAttr(scale, ScaleAttr::All, call.Value(), &call.error, call.suppressDraw);
    if (reply) oUpdate(slide, 0);
    return reply;
}
uint32_t HousingColors(StdSlide* slide, PropPair which, PropCall& call) {
    const uint32_t reply = PartColorsProperty(slide, kHousingPart, 0, which, call);
    // Ends that are filled like the track have to follow the new colour of the housing.
    if (reply) slide->MoveThumbs(ShownNumber(slide), true);
    return reply;
}

constexpr uint32_t kReadLook = kPropLookFlags | kPropReadOnlyFlag;
// By binds the template arguments, so one function serves several rows: a pair has one row for the
// whole and one for each half. The rows with kPropOfThumb act on the active thumb.
constexpr PropRow kRows[] = {
    {0x633B000, 0x633B002, By<FormatOfItsOwn>},
    {0x633B00F, By<FormatOfItsOwn>, kPropString},
    {0x633F800, By<PartSizeProperty, kMainPart, 0, kWholePair>},
    {0x633F801, By<PartSizeProperty, kMainPart, 0, kFirstOfPair>, kPropU32},
    {0x633F802, By<PartSizeProperty, kMainPart, 0, kSecondOfPair>, kPropU32},
    {0x633F803, By<ActiveThumb>, kPropI32, kPropStateFlags | kPropChoosesPart | kPropOfThumb},
    {0x633F804, By<ThumbColors, kWholePair>, kPropOfThumb},
    {0x633F805, By<ThumbColors, kFirstOfPair>, kPropU32, kPropLookFlags | kPropOfThumb},
    {0x633F806, By<ThumbColors, kSecondOfPair>, kPropU32, kPropLookFlags | kPropOfThumb},
    {0x633F808, By<ThumbCount>, kPropU32, kReadLook},
    {0x633F809, By<HasItems>, kPropBool},
    {0x633F80A, By<ItemsProperty>},
    {0x633F80B, By<DisplaysProperty>, kPropAnyType, kPropRefFlags | kPropReadOnlyFlag},
    {0x633F80C, By<ScaleSettings>},
    {0x633F80D, By<HousingColors, kWholePair>},
    {0x633F80E, By<HousingColors, kFirstOfPair>, kPropU32},
    {0x633F80F, By<HousingColors, kSecondOfPair>, kPropU32},
    {0x633F810, By<FlagProperty, StdSlide::kShowsTip>, kPropBool},
};
// ScaleProperty is shared by slides and knobs; these classes tell it as which kind of scale the
// call is to be served.
constexpr uint32_t kScaleOfSlide = 52, kColorScale = 41;
constexpr PropRow kSlideRows[] = {
    {0x6340401, By<FillModeProperty>, kPropI32},
    {0x6340402, By<FillColorProperty>, kPropU32},
    {0x6340403, By<ScaleProperty, kScaleOfSlide>, kPropSlideScaleRef, kPropRefFlags},
};
constexpr PropRow kKnobRows[] = {
    {0x6341000, By<ScaleProperty, kColorScale>, kPropRotaryScaleRef, kPropRefFlags},
    {0x6341001, By<FlagProperty, StdSlide::kStopsAtEnds>, kPropBool},
    {0x6341002, By<FlagProperty, StdSlide::kFollowsPointer>, kPropBool},
};
constexpr MethodRow kMethods[] = {{0x633F400, 0x633F401, RefuseCall<kErrNotServed>}};
// Each object ties a table to one class: kRows holds what slides and knobs have in common, the
// other two what only one of them has.
const PropRows gProperties(kNumericWithScaleRefClass, kRows), gSlideProperties(kSlideRefClass, kSlideRows),
    gKnobProperties(kKnobRefClass, kKnobRows);
const MethodRows gMethods(kNumericWithScaleRefClass, kMethods);

}  // namespace

// Slides with the desktop's look keep its colours and its thickness.
static bool IsFixedByDesktop(const StdSlide* slide, uint32_t id) {
    // These ids repeat those in the tables above, so an id that changes there has to change here,
    // too.
    constexpr uint32_t kWidth = 0x633F801, kHeight = 0x633F802;
    static constexpr uint32_t kLooks[] = {0x633F800, 0x633F804, 0x633F805, 0x633F806, 0x633F808,
                                          0x633F80D, 0x633F80E, 0x633F80F, 0x6340401, 0x6340402};
    const bool isLevel = slide->objFlags & StdSlide::kIsHorizontal;
    // The thickness of a horizontal slide is its height, that of an upright one its width; the
    // length can still be set. The id for both sizes at once is in kLooks, as it would set the
    // thickness, too.
    const bool isLook = id == (isLevel ? kHeight : kWidth) || std::ranges::find(kLooks, id) != std::end(kLooks);
    return isLook && ObjIsSystemControl(slide);
}

uint32_t StdSlide::Property(PropCall& call) {
    // Reads pass, and so do knobs, because the class must be exactly kSlideClass. A refused size
    // gets the same error as a refused colour.
    const bool isFixed = !call.IsRead() && ObjClassId(this) == kSlideClass && IsFixedByDesktop(this, call.Id());
    return isFixed ? call.Fail(kErrNoColors) : StdNumeric::Property(call);
}
