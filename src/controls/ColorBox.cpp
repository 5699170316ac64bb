/*
 * Makes numeric controls show their number as a colour in a swatch part. The box takes the number
 * itself as the colour, while the ramp looks the number up on its scale. Choices in the menu and
 * tracking in the ramp end in the same steps: find the written data, leave if nothing changes,
 * back up for undo, store, and call ShowNewNumber. DisplayVal decides whether the swatch needs an
 * update, and DrawValueParts gives the swatch its colour just before the inherited drawing. The
 * row tables after each control connect property numbers with the functions that serve them.
 */
#include "controls/ColorBox.h"

#include <algorithm>
#include <cstring>

#include "QXManager/Colors.h"
#include "QXManager/Pens.h"
#include "controls/ColorMenu.h"
#include "controls/DataRanges.h"
#include "controls/NumberEditing.h"
#include "controls/TextBoxes.h"
#include "graphs/ColorMarkers.h"
#include "graphs/GraphProperties.h"
#include "graphs/Scale.h"
#include "graphs/ScaleMenus.h"
#include "graphs/ScaleSettings.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/PartProperties.h"
#include "menus/Menus.h"
#include "panelmenus/AppMenus.h"
#include "qxrt/Errors.h"
#include "undo/Backups.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"
#include "windows/Windows.h"

static HeapClassRegistration<StdColor> gColorClass(kColorBoxClass, "Color Box", kNumericClass, "DDO ");
static HeapClassRegistration<StdRamp> gRampClass(kColorRampClass, "Color Ramp", kNumericClass, "DDO ");

// Only the additional field is listed, since the table below builds on the one of StdNumeric.
static const SaveField kColorFields[] = {Saved<&StdColor::depth>("depth", kSaveInt32)};
const HeapObjSaveTable& StdColor::SaveTable() const {
    static const HeapObjSaveTable table(kColorFields, &StdNumeric::Table());
    return table;
}

static bool IsNumberOfControl(const BasicObject* control, const void* value) {
    return value && ObjGetTDR(control).IsNumeric();
}
// The part that shows the colour; null in a damaged panel.
static Cosmetic* Swatch(const DDO* control) {
    Part* const part = FindPart(control, kColorSwatchPart);
    // The class is checked before the cast, because a part found under this id need not be a
    // Cosmetic.
    return ObjIsKindOf(part, kCosmeticClass) ? static_cast<Cosmetic*>(part) : nullptr;
}

// The colour box.

uint32_t StdColor::ColorOf(const void* value) const {
    if (!IsNumberOfControl(this, value)) return 0;
    const long double number = NumberAt(ObjGetTDR(this), value);
    // The range is tested before the conversion, which is undefined for numbers that don't fit. So
    // -1 and 4294967296 give 0, 255.9 gives 255, and NaN fails the first comparison and gives 0
    // too.
    return number >= 0 && number <= UINT32_MAX ? uint32_t(number) : 0;
}

// What is transparent shows as a T.
static void DrawTransparentMark(const Rect& swatch) {
    constexpr int16_t kInset = 3;
    Rect inside = swatch;
    const PenScope pen;
    DSelectNormPen(0xFFFFFF, 0xFFFFFF);
    DPaintRect(&swatch);
    DInsetRect(&inside, kInset, kInset);
    // The T is as wide as the shorter side of the inner rectangle. For an inner rectangle from 3
    // to 17 across and 3 to 13 down, size is 10 and middle is 10: the bar runs from 5 to 15, the
    // stem fills column 10.
    const int32_t size = std::min(RectWidth(&inside), RectHeight(&inside)), middle = (inside.left + inside.right) / 2;
    // A swatch too small for the inset keeps just its white ground.
    if (size < 1) return;
    DSelectNormPen(0, 0);
    const Rect bar = {inside.top, int16_t(middle - size / 2), int16_t(inside.top + 1),
                      int16_t(middle + (size + 1) / 2)};
    const Rect stem = {inside.top, int16_t(middle), inside.bottom, int16_t(middle + 1)};
    DPaintRect(&bar);
    DPaintRect(&stem);
}
void StdColor::DrawValueParts(const void* value, int32_t state) {
    Cosmetic* const swatch = Swatch(this);
    const uint32_t color = ColorOf(value);
    // A number that is no pen colour is replaced by 0 for the drawing only; the value keeps it.
    if (swatch) swatch->fgColor = swatch->bgColor = IsPenColor(color) ? color : 0;
    StdNumeric::DrawValueParts(value, state);
    // Comes after the inherited drawing, so that the mark ends on top.
    if (swatch && color == kNoColor && !swatch->IsHidden()) DrawTransparentMark(swatch->bounds);
}
uint32_t StdColor::DisplayVal(const void* old, const void* value, int32_t) {
    if (!value) {
        DbgMsg(kDWarn) << "StdColor::DisplayVal: no execute data";
        return kReplyFailed;
    }
    Cosmetic* const swatch = Swatch(this);
    if (!swatch || !ObjIsShown(this)) return 0;
    // Colours are compared, not numbers: 5.2 and 5.7 are both colour 5 and cause no update.
    // Without an old value, or with displayUnchanged set, the swatch is updated regardless.
    if (old && !gPanelState.displayUnchanged && ColorOf(old) == ColorOf(value)) return 0;
    oUpdate(swatch, 0);
    return kReplyRedrawn;
}

uint32_t StdColor::SetColor(uint32_t color) {
    const TDImpPtr type = ObjGetTDR(this);
    void* const data = owner ? owner->DataPtr(this, kDataWritten) : nullptr;
    if (!data || !type.IsNumeric()) return kReplyFailed;
    // Leaves before the backup, so choosing the present colour again makes no undo step.
    if (ColorOf(data) == color) return 0;
    // Must precede the store, because the backup is to hold the old number. If it fails, the value
    // stays as it was.
    if (BkUpDSObject(heap, this, 0)) return kReplyFailed;
    StoreNumber(type, color, data);
    return ShowNewNumber(this);
}
uint32_t StdColor::TakeValue(const TDImpPtr& type, const void* value) {
    // The number is read with the type that came with it, which may differ from the control's own.
    // A refused value gives a beep and 0, not a failure, and the control keeps what it had.
    if (!(objFlags & kAllowsTransparent) && value && type.IsNumeric() && NumberAt(type, value) == kNoColor) {
        WBeep();
        return 0;
    }
    return StdNumeric::TakeValue(type, value);
}
static int32_t TakeChoice(uint32_t fore, uint32_t, uint32_t flags, void* choice) {
    // The menu also calls this for colours the user merely passes over, so all but the final call
    // are ignored. ColorMenuFinish clears the flags when nothing was chosen; a final call without
    // kPicksForeground therefore leaves the colour alone.
    if (!(flags & kColorFinal) || !(flags & kPicksForeground)) return 0;
    *static_cast<uint32_t*>(choice) = fore;
    return 1;
}
bool PickColorBelow(const Part* part, bool offersTransparent, uint32_t* color, int32_t depth) {
    const WindHandle window = HeapGetWindow(part->heap);
    if (!window) return false;
    Rect place = part->bounds;
    ObjLocalToGlobalRect(const_cast<Part*>(part), &place);
    const uint32_t limits = (offersTransparent ? 0 : uint32_t{kNotTransparent}) | (depth ? uint32_t{kOnlyOfDepth} : 0);
    // The present colour goes in by value as the start, and its address goes in as the place for
    // the choice. TakeChoice writes there during ColorMenuFinish below, so the pointer is needed
    // no longer than this call.
    ColorMenuSetup(*color, *color, kPicksForeground | kNoColorHint | limits, TakeChoice, color, depth);
    int32_t menuID = 0, item = 0;
    {
        // The scope ends before ColorMenuFinish, which may open a dialog of its own.
        const WSetupScope setup(window);
        MenuPopUp(MenuMgrGetMenu(kColorMenu), {place.bottom, place.left}, &menuID, &item);
    }
    // When the menu reports no id, kColorMenu stands in, so that ColorMenuFinish still knows the
    // menu and judges by the item and the changed colours.
    return ColorMenuFinish(menuID ? menuID : int32_t{kColorMenu}, item) != 0;
}
uint32_t StdColor::Choose() {
    const Cosmetic* const swatch = Swatch(this);
    uint32_t color = ColorOf(ShownValueOf(this));
    // The control may be deleted while the menu is open, so the watcher is asked before SetColor
    // touches it.
    const ObjWatcher self(this);
    const bool isChosen = swatch && PickColorBelow(swatch, objFlags & kAllowsTransparent, &color, depth);
    return isChosen && self ? SetColor(color) : 0;
}
uint32_t StdColor::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    const uint32_t action = StdNumeric::Mouse(tool, at, record);
    // Keeps the wheel from changing the number, which would jump to an unrelated colour.
    if (action == kWheelAction) return kSwallowedAction;
    if (action != kTrackAction || record.partID != kColorSwatchPart) return action;
    // Doit opens the menu only if the path ends at the control itself, so the path is cut here
    // before the action is turned into a pop-up click.
    EndAtControl(at, this);
    record.popUp.itemID = 0;
    return kPopUpClickAction;
}
uint32_t StdColor::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    const bool isForItself = at && at->part == kObjectItself;
    if (action == kPopUpClickAction && isForItself)
        return PartIsOperable(this) && !ObjIsDisabled(this, true) ? Choose() : 0;
    return StdNumeric::Doit(at, action, record);
}

uint32_t StdColor::TransparentProperty(PropCall& call) {
    if (call.IsRead()) return call.Give((objFlags & kAllowsTransparent) != 0);
    if (call.TakeBool() == bool(objFlags & kAllowsTransparent)) return 0;
    // The wanted state is known to differ from the present one, so flipping the bit sets it.
    objFlags ^= kAllowsTransparent;
    if (objFlags & kAllowsTransparent) return 0;
    void* const standard = owner ? owner->DataPtr(this, kDataDefault) : nullptr;
    // With transparency gone, neither the default nor the shown value may stay transparent; both
    // become 0. The default is stored directly, while the shown value goes through SetColor with
    // its backup and redraw.
    if (standard && ColorOf(standard) == kNoColor) StoreNumber(ObjGetTDR(this), 0, standard);
    return ColorOf(ShownValueOf(this)) == kNoColor ? SetColor(0) : 0;
}

static constexpr PropRow kBoxRows[] = {
    {0x6332C00, By<PropertyAs, kControlValue>, kPropAnyType, kPropStateFlags},
    {0x6332C01, 0x6332C03, By<PartSizeProperty, kColorSwatchPart, 0>},
    {0x6332C04, By<&StdColor::TransparentProperty>},
    {0x6332C05, By<PropertyAs, kControlDefaultValue>, kPropAnyType, kPropStateFlags},
    {0x6332C06, By<PropertyAs, kControlSignalValue>, kPropAnyType, kPropStateFlags},
};
static const PropRows gBoxProperties(kColorBoxRefClass, kBoxRows);

// The colour ramp.

Scale* StdRamp::GetScale() const {
    Part* const part = FindPart(this, kScalePart);
    return ObjIsKindOf(part, kScaleClass) ? static_cast<Scale*>(part) : nullptr;
}
uint32_t StdRamp::ColorOf(const void* value) const {
    const Scale* const scale = GetScale();
    return scale && IsNumberOfControl(this, value) ? ColorRampColorAt(scale, double(NumberAt(ObjGetTDR(this), value)))
                                                   : 0;
}
void StdRamp::DrawValueParts(const void* value, int32_t state) {
    // The colour left here is also the record of what was drawn last, which DisplayVal compares
    // with.
    if (Cosmetic* const swatch = Swatch(this)) swatch->bgColor = ColorOf(value);
    StdNumeric::DrawValueParts(value, state);
}
uint32_t StdRamp::DisplayVal(const void* old, const void* value, int32_t form) {
    const uint32_t reply = StdNumeric::DisplayVal(old, value, form);
    if (!value || !ObjIsShown(this)) return reply;
    Cosmetic* const swatch = Swatch(this);
    // Compares with the drawn colour and not with the old value, because the same number gets
    // another colour when the scale changes.
    if (!swatch || (swatch->bgColor == ColorOf(value) && !gPanelState.displayUnchanged)) return reply;
    oUpdate(swatch, 0);
    return reply | kReplyRedrawn;
}

// All parts that stand for colours have the same frame: its colour changes in all of them.
uint32_t StdRamp::SetColors(int32_t id, int32_t order, uint32_t fore, uint32_t back, uint32_t mask) {
    constexpr uint32_t kFore = 0x100;
    if (!(mask & kFore)) return StdNumeric::SetColors(id, order, fore, back, mask);
    static constexpr int32_t kParts[] = {kColorSwatchPart, kColorRampPart, kColorAbovePart, kColorBelowPart};
    if (std::find(std::begin(kParts), std::end(kParts), id) == std::end(kParts))
        return StdNumeric::SetColors(id, order, fore, back, mask);
    uint32_t reply = 0;
    for (const int32_t other : kParts) {
        Part* const part = other == id ? nullptr : FindPart(this, other);
        // A part that is a control of its own takes the colour in its frame part, other parts take
        // it directly.
        Part* const framed = ObjIsKindOf(part, kDDOClass) ? FindPart(part, kFramePart) : part;
        if (framed) reply |= framed->SetColors(0, 0, fore, 0, kFore);
    }
    return reply;
}

// Stores the number under the pointer while the mouse is tracked. A reply without kReplyTrackOn
// ends the tracking: Doit removes that bit from the inherited reply, so the answer given here
// decides.
uint32_t StdRamp::ValueAtPointer(const ActionRecord& record) {
    const int32_t event = record.event.what;
    const Scale* const scale = GetScale();
    const TDImpPtr type = ObjGetTDR(this);
    void* const data = owner ? owner->DataPtr(this, kDataWritten) : nullptr;
    if (event == weMouseUp || event == weAbortTrack) return 0;
    // A place along the scale gives one number, which can't fill a complex value.
    if (!scale || !data || !type.IsNumeric() || type.IsComplex()) return kReplyFailed;
    if (event != weMouseDown && event != weMouseMove && event != weMouseIdle) return kReplyTrackOn;
    int16_t pixel = scale->IsHorizontal() ? record.where.h : record.where.v;
    double wanted;
    ScaleMapPinnedPixelToValue(scale->map, kNumDouble, &pixel, &wanted);
    alignas(16) uint8_t value[16] = {};
    // Converted to the control's type first, so that the comparison sees the bytes that would be
    // stored. Pointer moves that give the same stored number make neither a backup nor a redraw.
    StoreNumber(type, wanted, value);
    if (!std::memcmp(value, data, type.DataSize())) return kReplyTrackOn;
    if (BkUpDSObject(heap, this, 0)) return kReplyFailed;
    std::memcpy(data, value, type.DataSize());
    return kReplyTrackOn | ShowNewNumber(this);
}
// Whether the path leads to the strip with the colours, which is a part of the scale.
static bool IsStripOf(const Scale* scale, DoitStep at) {
    const Part* const strip = scale ? FindPart(scale, kColorRampPart) : nullptr;
    return strip && at && at->object == scale && at->part == kPartByIndex && at.Peek()->object == strip;
}
uint32_t StdRamp::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    // The inherited Doit may delete the control, after which no member may be used.
    const ObjWatcher self(this);
    const bool isForItself = at && at->part == kObjectItself;
    const bool isOnStrip = at && IsStripOf(GetScale(), at.Peek());
    const uint32_t reply = StdNumeric::Doit(at, action, record);
    if (!self || reply & kReplyFailed) return reply;
    const bool isRamp = record.partID == kColorSwatchPart || isOnStrip;
    if (action == kTrackAction && !isForItself && isRamp && PartIsOperable(this))
        return (reply & ~uint32_t{kReplyTrackOn}) | ValueAtPointer(record);
    // Each colour depends on the range of the scale, so a new range redraws the whole control and
    // not just the scale.
    if (record.partID != kScalePart || !(reply & kReplyNewRange)) return reply;
    oUpdate(this, 0);
    return reply | kReplyLookChanged;
}

uint32_t StdRamp::InternalPopUp(ActionRecord& record) {
    record.popUp.section++;
    return ScaleMenuOfControl(GetScale(), record);
}

static uint32_t ScaleOfRamp(StdRamp* ramp, PropCall& call) {
    return PropertyOfSubObject(ramp->GetScale(), 0, call);
}
// The ramp keeps no colours itself: they are the markers of its scale, read and written there.
static uint32_t Colors(StdRamp* ramp, PropCall& call) {
    constexpr auto kMarkers = int32_t(ColorScaleAttr::Markers);
    Scale* const scale = ramp->GetScale();
    if (!scale) return call.Fail(kErrNoPart);
    return call.IsRead() ? GetColorScaleAttr(scale, kMarkers, call.Value())
                         : SetColorScaleAttr(scale, kMarkers, call.Value(), call.suppressDraw, &call.error);
}
// Worked out at each read, so the answer follows the scale as well as the value.
static uint32_t ColorOfValue(StdRamp* ramp, PropCall& call) {
    return call.Give(int32_t(ramp->ColorOf(ShownValueOf(ramp))));
}

static constexpr PropRow kRampRows[] = {
    {0x633EC01, 0x633EC03, By<PartSizeProperty, kColorSwatchPart, 0>},
    {0x633EC04, By<PropertyOfPart, kNumberTextPart, 0u>, kPropNumericTextRef, kPropRefFlags},
    {0x633EC05, By<ScaleOfRamp>, kPropColorScaleRef, kPropRefFlags},
    {0x633EC06, By<Colors>},
    {0x633EC07, By<ColorOfValue>, kPropAnyType, kPropLookFlags | kPropReadOnlyFlag},
};
static const PropRows gRampProperties(kColorRampRefClass, kRampRows);
