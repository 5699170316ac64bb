// What programs can ask of slides and knobs, and change in them.
#include <algorithm>

#include "controls/NumberEditing.h"
#include "controls/Ring.h"
#include "controls/Slide.h"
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

constexpr int32_t kSlideId = 20, kKnobId = 21, kNumericWithScaleId = 33;
constexpr uint32_t kScaleOfSlide = 52, kColorScale = 41;

constexpr PropRow kRows[] = {
    {0x633F800, 0x633F800, kPropAnyType, kPropLookFlags}, {0x633F801, 0x633F802, kPropU32, kPropLookFlags},
    {0x633F803, 0x633F803, kPropI32, kPropStateFlags},    {0x633F804, 0x633F804, kPropAnyType, kPropLookFlags},
    {0x633F805, 0x633F806, kPropU32, kPropLookFlags},     {0x633F808, 0x633F808, kPropU32, kPropLookFlags},
    {0x633F809, 0x633F809, kPropBool, kPropLookFlags},    {0x633F80A, 0x633F80A, kPropAnyType, kPropLookFlags},
    {0x633F80B, 0x633F80B, kPropAnyType, kPropRefFlags},  {0x633F80C, 0x633F80D, kPropAnyType, kPropLookFlags},
    {0x633F80E, 0x633F80F, kPropU32, kPropLookFlags},     {0x633F810, 0x633F810, kPropBool, kPropLookFlags},
};
constexpr PropRow kSlideRows[] = {{0x6340401, 0x6340401, kPropI32, kPropLookFlags},
                                  {0x6340402, 0x6340402, kPropU32, kPropLookFlags},
                                  {0x6340403, 0x6340403, kPropScaleRef, kPropRefFlags}};
constexpr PropRow kKnobRows[] = {{0x6341000, 0x6341000, kPropScaleRef, kPropRefFlags},
                                 {0x6341001, 0x6341002, kPropBool, kPropLookFlags}};
const PropRows gProperties(kNumericWithScaleId, kRows), gSlideProperties(kSlideId, kSlideRows),
    gKnobProperties(kKnobId, kKnobRows);

uint32_t FlagProperty(StdSlide* slide, uint32_t flag, PropCall& call) {
    if (call.IsRead()) return call.Give((slide->objFlags & flag) != 0);
    slide->objFlags = call.TakeBool() ? slide->objFlags | flag : slide->objFlags & ~flag;
    SetHeapDocMod(slide->heap, kLooksChanged);
    return 0;
}

// 1 to the minimum, 2 to the maximum, 3 and 4 the same but only to the next thumb, 0 none.
uint32_t FillModeProperty(StdSlide* slide, PropCall& call) {
    Part* const fill = FindPart(slide, kThumbFillPart, slide->activeThumb);
    if (call.IsRead()) {
        if (!fill || fill->IsHidden()) return call.Give(int32_t{0});
        return call.Give((fill->objFlags & StdSlide::kFillsToMaximum ? 2 : 1) +
                         (fill->objFlags & StdSlide::kFillsToNextThumb ? 2 : 0));
    }
    const int32_t mode = call.TakeInt32();
    if (mode < 0 || mode > 4) return call.Fail(kErrBadValue);
    if (!fill) return 0;
    oUpdate(fill, 0);
    fill->objFlags &= ~(uint32_t{kObjHidden} | StdSlide::kFillsToMaximum | StdSlide::kFillsToNextThumb);
    if (!mode) fill->objFlags |= kObjHidden;
    if (mode && mode % 2 == 0) fill->objFlags |= StdSlide::kFillsToMaximum;
    if (mode > 2) fill->objFlags |= StdSlide::kFillsToNextThumb;
    // Its new place may lie outside the old one of the slide.
    if (slide->owner) slide->MoveThumbs(slide->owner->DataPtr(slide, 0), true);
    oUpdate(slide, 0);
    return kReplyLookChanged | kReplyRedrawn;
}
uint32_t FillColorProperty(StdSlide* slide, PropCall& call) {
    auto* const fill = static_cast<Cosmetic*>(FindPart(slide, kThumbFillPart, slide->activeThumb));
    const bool hasFill = ObjIsKindOf(fill, kCosmeticClass);
    if (call.IsRead()) return call.Give(hasFill ? int32_t(fill->bgColor) : 0);
    const auto color = uint32_t(call.TakeInt32());
    if (!hasFill) return 0;
    if (!IsPenColor(color)) return call.Fail(kErrBadValue);
    if (!fill->SetColors(0, 0, color, color, 0x300)) return 0;
    slide->MoveThumbs(ShownNumber(slide), true);  // the ends of the track may be filled, too
    return kReplyRecolored | kReplyRedrawn;
}

uint32_t ScaleProperty(StdSlide* slide, uint32_t scaleClass, PropCall& call) {
    Scale* const scale = slide->GetScale();
    if (!scale) return call.Fail(kErrNoPart);
    const uint32_t reply = PropertyOfSubObject(scale, scaleClass, call);
    if (!call.IsRead() && !call.error) oUpdate(slide, 0);  // its thumbs stand elsewhere now
    return reply;
}

// The texts along the scale.
uint32_t ItemsProperty(StdSlide* slide, PropCall& call) {
    Part* const display = FindPart(slide, kValueDisplayPart);
    StdRing* const ring = ObjIsKindOf(display, kRingClass) ? static_cast<StdRing*>(display) : nullptr;
    if (!(slide->objFlags & StdSlide::kShowsItems) || !ring || !ring->ItemText()) return call.Fail(kErrNoPart);
    if (!call.IsRead() && call.Value().ArrayElementCount() < 2) return call.Fail(kErrBadValue);
    return ring->StringsProperty(call);
}
uint32_t DisplaysProperty(const StdSlide* slide, PropCall& call) {
    if (!call.IsRead()) return call.Fail(kErrReadOnly);
    std::vector<BasicObject*> displays;
    for (int32_t i = 0; i < slide->ThumbCount(); i++)
        if (Part* const display = FindPart(slide, kValueDisplayPart, i)) displays.push_back(display);
    return GiveObjRefs(displays, call);
}

}  // namespace

uint32_t StdSlide::SlideProperty(PropCall& call) {
    enum Id : uint32_t {
        kNumberFormatFirst = 0x633B000,
        kNumberFormatText = 0x633B00F,
        kSize = 0x633F800,
        kWidth,
        kHeight,
        kActiveThumb,
        kThumbColors,
        kThumbFore,
        kThumbBack,
        kThumbCount = 0x633F808,
        kHasItems,
        kItems,
        kDisplays,
        kScaleSettings,
        kHousingColors,
        kHousingFore,
        kHousingBack,
        kTip,
    };
    const uint32_t id = call.Id();
    if (!call.IsRead() && id >= kSize && id <= kTip && StrictTypeDefBlocksWrite(this, call))
        return call.Fail(kErrInStrictTypeDef);
    switch (id) {
        case kNumberFormatFirst:
        case kNumberFormatFirst + 1:
        case kNumberFormatFirst + 2:
        case kNumberFormatText:
            return 0;  // its scale and its displays have formats of their own
        case kSize:
        case kWidth:
        case kHeight:
            return PartSizeProperty(this, kMainPart, 0, PropPair(id - kSize), call);
        case kActiveThumb: {
            if (call.IsRead()) return call.Give(activeThumb);
            const int32_t thumb = call.TakeInt32();
            if (thumb < 0 || thumb >= ThumbCount()) return call.Fail(kErrBadValue);
            if (thumb == activeThumb) return 0;
            activeThumb = thumb;
            oUpdate(this, 0);
            return kReplyLookChanged;
        }
        case kThumbColors:
        case kThumbFore:
        case kThumbBack:
            return PartColorsProperty(this, kThumbPart, activeThumb, PropPair(id - kThumbColors), call);
        case kThumbCount:
            return call.IsRead() ? call.Give(ThumbCount()) : call.Fail(kErrReadOnly);
        case kHasItems:
            return call.IsRead() ? call.Give((objFlags & kShowsItems) != 0) : call.Fail(kErrNoPart);
        case kItems:
            return ItemsProperty(this, call);
        case kDisplays:
            return DisplaysProperty(this, call);
        case kScaleSettings: {
            Scale* const scale = GetScale();
            if (!scale) return call.Fail(kErrNoPart);
            if (call.IsRead()) return GetScaleAttr(scale, ScaleAttr::All, call.Value()), 0;
            if (objFlags & kShowsItems) return 0;
            const uint32_t reply = SetScaleAttr(scale, ScaleAttr::All, call.Value(), &call.error, call.suppressDraw);
            if (reply) oUpdate(this, 0);
            return reply;
        }
        case kHousingColors:
        case kHousingFore:
        case kHousingBack: {
            const uint32_t reply = PartColorsProperty(this, kHousingPart, 0, PropPair(id - kHousingColors), call);
            if (reply) MoveThumbs(ShownNumber(this), true);
            return reply;
        }
        case kTip:
            return FlagProperty(this, kShowsTip, call);
        default:
            return StdNumeric::Property(call);
    }
}

// Slides that look like those of the desktop have its colours, and are as thick as there.
static bool IsFixedByDesktop(const StdSlide* slide, uint32_t id) {
    constexpr uint32_t kWidth = 0x633F801, kHeight = 0x633F802;
    static constexpr uint32_t kLooks[] = {0x633F800, 0x633F804, 0x633F805, 0x633F806, 0x633F808,
                                          0x633F80D, 0x633F80E, 0x633F80F, 0x6340401, 0x6340402};
    const bool isLevel = slide->objFlags & StdSlide::kIsHorizontal;
    const bool isLook = id == (isLevel ? kHeight : kWidth) || std::ranges::find(kLooks, id) != std::end(kLooks);
    return isLook && ObjIsSystemControl(slide);
}

uint32_t StdSlide::Property(PropCall& call) {
    constexpr uint32_t kFillMode = 0x6340401, kFillColor = 0x6340402, kScale = 0x6340403;
    call.partID = partID;
    call.partOrder = partOrder;
    if (!call.IsRead()) {
        const bool isFill = call.Id() == kFillMode || call.Id() == kFillColor;
        if (isFill && StrictTypeDefBlocksWrite(this, call)) return call.Fail(kErrInStrictTypeDef);
        if (IsFixedByDesktop(this, call.Id())) return call.Fail(kErrNoColors);
    }
    switch (call.Id()) {
        case kFillMode:
            return FillModeProperty(this, call);
        case kFillColor:
            return FillColorProperty(this, call);
        case kScale:
            return ScaleProperty(this, kScaleOfSlide, call);
        default:
            return SlideProperty(call);
    }
}

uint32_t StdKnob::Property(PropCall& call) {
    constexpr uint32_t kScale = 0x6341000, kLock = 0x6341001, kJump = 0x6341002;
    call.partID = partID;
    call.partOrder = partOrder;
    switch (call.Id()) {
        case kScale:
            return ScaleProperty(this, kColorScale, call);
        case kLock:
            return FlagProperty(this, kStopsAtEnds, call);
        case kJump:
            return FlagProperty(this, kFollowsPointer, call);
        default:
            return SlideProperty(call);
    }
}
