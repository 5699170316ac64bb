/*
 * Tells whether a panel control looks like one of the desktop's, which kind it is, and recolours
 * its parts when it turns into an indicator. The look is worked out anew at each call from what
 * the parts show, mostly by comparing their images with built-in ones. Small helpers test
 * combinations of parts, ObjIsSystemControl picks the helper by class, and SystemControlKind needs
 * its answer before it tells finer kinds apart. SwapControlIndicatorColors chooses its pair of
 * colours by the same answer.
 */
#include "heapobjs/SystemControls.h"

#include <algorithm>
#include <initializer_list>

#include "QXManager/Images.h"
#include "heapobjs/Above.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/MultiCosmetic.h"
#include "heapobjs/PanelImages.h"
#include "heapobjs/PartIds.h"

using ImageNumbers = std::initializer_list<int32_t>;

static bool ShowsOneOf(const Cosmetic* cosmetic, int32_t place, const ImageNumbers& numbers) {
    // A place without an image must not match, even if GetPanelImage answered 0 for one of the
    // numbers.
    const int32_t image = cosmetic->ImageAt(place);
    return image && std::any_of(numbers.begin(), numbers.end(), [=](int32_t n) { return GetPanelImage(n) == image; });
}
static const Cosmetic* CosmeticPart(const BasicObject* object, int32_t partID) {
    const Part* part = FindPart(object, partID);
    // The kind is tested before the cast, so callers get null both for a missing part and for one
    // that isn't a cosmetic.
    return part && part->IsKindOf(kCosmeticClass) ? static_cast<const Cosmetic*>(part) : nullptr;
}
static bool Shows(const BasicObject* object, int32_t partID, const ImageNumbers& numbers) {
    const Cosmetic* part = CosmeticPart(object, partID);
    if (!part) return false;
    for (int32_t i = 0; i < part->ImageCount(); i++) {
        if (ShowsOneOf(part, i, numbers)) return true;
    }
    return false;
}
static bool ShowsOnly(const BasicObject* object, int32_t partID, const ImageNumbers& numbers, int32_t exceptFor) {
    const Cosmetic* part = CosmeticPart(object, partID);
    // A part without images would otherwise pass the loop untested and count as a match.
    if (!part || !part->ImageCount()) return false;
    for (int32_t i = 0; i < part->ImageCount(); i++) {
        if (i != exceptFor && !ShowsOneOf(part, i, numbers)) return false;
    }
    return true;
}

static bool HasSystemArrows(const BasicObject* object) {
    return Shows(object, kIncrementPart, {622}) && Shows(object, kDecrementPart, {623});
}
static bool HasSystemPointer(const BasicObject* slide) {
    return Shows(slide, kThumbPart, {628, 629, 630, 631, 637, 639}) && Shows(slide, kHousingPart, {640, 641});
}
static bool IsSystemProgressBar(const BasicObject* slide) {
    return Shows(slide, kHousingPart, {656, 657}) && Shows(slide, kThumbFillPart, {658, 659});
}
// All images of the button, apart from the excepted one, must come from one set. Places with 272,
// 273, an image of the user's and 275 give kOwnLook, but kSystemButton when exceptFor is 2.
BooleanLook BooleanSystemLook(const BasicObject* boolean, int32_t exceptFor) {
    if (ShowsOnly(boolean, kButtonPart, {272, 273, 274, 275, 684}, exceptFor)) return kSystemButton;
    if (ShowsOnly(boolean, kButtonPart, {292, 293, 294, 295, 687, 688}, exceptFor)) return kSystemRadioButton;
    return ShowsOnly(boolean, kButtonPart, {296, 297, 298, 299, 685, 686}, exceptFor) ? kSystemCheckBox : kOwnLook;
}
static bool IsSystemStepper(const BasicObject* object) {
    // The ring's text part is taken when there is one, so the same test serves rings and numerics.
    const int32_t text = FindPart(object, kRingTextPart) ? kRingTextPart : kNumberTextPart;
    return HasSystemArrows(object) && Shows(object, text, {239}) && Shows(object, kFramePart, {301});
}
static bool IsSystemNumeric(const BasicObject* object) {
    // For the numeric class itself, image 301 on the text or the frame is enough. Other classes
    // must pass the whole stepper test.
    return IsSystemStepper(object) || (ObjClassId(object) == kNumericClass &&
                                       (Shows(object, kNumberTextPart, {301}) || Shows(object, kFramePart, {301})));
}
static bool IsSystemTabControl(const BasicObject* object) {
    constexpr uint32_t kDesktopLook = 3;
    const Part* const tabs = FindPart(object, kTabPagePart);
    // The frame is looked up inside the tab page part, not in the control itself.
    const Cosmetic* const frame = tabs ? CosmeticPart(tabs, kFramePart) : nullptr;
    return frame && IQueryProcImage(frame->image) == kDesktopLook;
}
static bool IsSystemSplitter(const BasicObject* object) {
    constexpr int32_t kDesktopStyle = 2;
    const Cosmetic* const bar = CosmeticPart(object, kSplitterBarPart);
    // The index of the multi-cosmetic decides here, and its images aren't compared.
    return ObjIsKindOf(bar, kMultiCosmeticClass) && static_cast<const MultiCosmetic*>(bar)->index == kDesktopStyle;
}
static bool IsSystemCombo(const BasicObject* object) {
    return Shows(object, kFramePart, {302}) && Shows(object, kDropDownPart, {664});
}

bool ObjIsSystemControl(const BasicObject* object) {
    if (object->heap->kind != kPanelHeap) return false;
    switch (ObjClassId(object)) {
        case kTernaryClass:
        case kScrollbarClass:
            return true;
        case kSelectLabelClass:
            // The label answers for the combo box that owns it.
            return ObjIsKindOf(object->owner, kGrouperClass) && IsSystemCombo(object->owner);
        case kRingClass:
            return (Shows(object, kFramePart, {302}) && HasSystemArrows(object)) ||
                   Shows(object, kContentPart, {277}) || IsSystemNumeric(object);
        case kSlideClass:
            return HasSystemPointer(object) || IsSystemProgressBar(object);
        case kTabControlClass:
            return IsSystemTabControl(object);
        case kTreeClass:
            return IsSystemTree(object);
        case kSplitterClass:
            return IsSystemSplitter(object);
        case kComboBoxClass:
            return IsSystemCombo(object);
        case kStringClass:
            return Shows(object, kTextPart, {302});
        case kPathClass:
            return Shows(object, kFramePart, {302});
        case kTableControlClass:
        case kListboxControlClass:
        case kListboxClass:
            return Shows(object, kFramePart, {300});
        case kBooleanClass:
            return BooleanSystemLook(object) != kOwnLook;
        case kRadioButtonsClass:
            return Shows(object, kFramePart, {303});
        default:
            // Plain numerics arrive here too, since no case names their class.
            return object->IsKindOf(kNumericClass) && IsSystemNumeric(object);
    }
}

int32_t SystemControlKind(const BasicObject* object) {
    if (!ObjIsSystemControl(object)) return -1;
    static constexpr struct {
        int32_t heapClass, kind;
    } kKinds[] = {{kNumericClass, 0},    {kStringClass, 1},         {kRingClass, 2},          {kSlideClass, 4},
                  {kListboxClass, 6},    {kListboxControlClass, 6}, {kTableControlClass, 7},  {kTreeClass, 8},
                  {kTabControlClass, 9}, {kPathClass, 15},          {kRadioButtonsClass, 16}, {kComboBoxClass, 17},
                  {kScrollbarClass, 18}, {kSplitterClass, 19},      {kTernaryClass, 20}};
    const int32_t heapClass = ObjClassId(object);
    if (heapClass == kBooleanClass) {
        const BooleanLook look = BooleanSystemLook(object);
        // kOwnLook can't get here, because ObjIsSystemControl has refused it, so what remains is
        // the check box, 11.
        return look == kSystemButton ? 10 : look == kSystemRadioButton ? 12 : 11;
    }
    // This must come before the table, which would answer 0 for a numeric with arrows.
    if (object->IsKindOf(kNumericClass) && IsSystemStepper(object)) return 3;
    // An accepted slide has a system pointer or is a progress bar, so one without the pointer is a
    // progress bar. The others go on to the table and get 4.
    if (heapClass == kSlideClass && !HasSystemPointer(object)) return 5;
    for (const auto& one : kKinds) {
        if (one.heapClass == heapClass) return one.kind;
    }
    // A select label in a system combo box ends here: ObjIsSystemControl accepts it, but the table
    // doesn't list it.
    return -1;
}

bool SwapControlIndicatorColors(BasicObject* object, bool toIndicator, int32_t partID, int32_t controlColor,
                                int32_t indicatorColor) {
    constexpr uint32_t kSymbolic = 0x2000000, kTransparent = 0x1000000;
    constexpr uint32_t kSystemControl = 0x100000A, kSystemIndicator = 0x100000B, kBack = 0x200;
    // Indexes 3 and 5 give 0x2000003 and 0x2000005. System controls, and those whose frame shows
    // 786, ignore both arguments and use the fixed pairs below.
    uint32_t from = kSymbolic + uint32_t(controlColor), to = kSymbolic + uint32_t(indicatorColor);
    if (ObjIsSystemControl(object)) {
        from = partID == kRingTextPart ? kTransparent : kSystemControl;
        to = kSystemIndicator;
    } else if (Shows(object, kFramePart, {786})) {
        from = kSymbolic + 16;
        to = kSymbolic + 15;
    }
    if (!toIndicator) std::swap(from, to);
    bool changed = false;
    // The object must be a grouper, since the cast relies on it. The background alone decides
    // whether a part is changed.
    static_cast<const Grouper*>(object)->ForEachPart([&](BasicObject* part) {
        if (!part->IsKindOf(kCosmeticClass) || static_cast<const Part*>(part)->partID != partID) return;
        if (static_cast<const Cosmetic*>(part)->bgColor != from) return;
        changed |= part->SetColors(partID, static_cast<const Part*>(part)->partOrder, to, to, kBack) != 0;
    });
    return changed;
}
