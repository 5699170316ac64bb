/*
 * Passes drawing, display, focus keys, value messages and menus on to the control held as
 * kWrappedValuePart. Fields looks that control up anew at each call and can give null, which
 * callers have to allow for. Where values travel as raw pointers, FieldsFit must agree first,
 * since both sides read the same bytes. Replies to focus keys and menus pass through DDOCheckReply
 * on their way back, provided the wrapper still exists.
 */
#include "controls/MeasureData.h"

#include "heapobjs/DoitPaths.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/GrowRecord.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/OwnerReplies.h"
#include "heapobjs/PanelState.h"
#include "qxrt/Errors.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDMeasureDataImp.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

static HeapClassRegistration<StdMeasureData> gClass(kMeasurementClass, "MeasurementData", kDDOClass, "DDO ");

BasicObject* StdMeasureData::Init(Point, int16_t) {
    DbgMsg(kDWarn) << "Measurement data come with their panels";
    return nullptr;
}
DDO* StdMeasureData::Fields() const {
    Part* const part = FindPart(this, kWrappedValuePart);
    return ObjIsKindOf(part, kDDOClass) ? static_cast<DDO*>(part) : nullptr;
}
// Expects a control, not null. A missing type on either side counts as no fit.
bool StdMeasureData::FieldsFit(const DDO* fields) const {
    const TDImpPtr own = ObjGetTDR(this), theirs = ObjGetTDR(fields);
    return own && theirs && HasSameLayout(own, theirs);
}
// Answers only the wrapped control, and asks the owner for the wrapper's own data: as the layouts
// are the same, that address serves the fields unchanged.
void* StdMeasureData::DataPtr(BasicObject* object, int32_t mode) {
    const DDO* const fields = Fields();
    return owner && fields && object == fields && FieldsFit(fields) ? owner->DataPtr(this, mode) : nullptr;
}

uint32_t StdMeasureData::DisplayVal(const void* old, const void* value, int32_t form) {
    constexpr uint16_t kIsOutOfRange = 0x2000, kRangeState = 0xC;
    DDO* const fields = ObjIsShown(this) ? Fields() : nullptr;
    if (!fields || !FieldsFit(fields)) return 0;
    const PanelStateScope greyed(gPanelState.displayToGreyed,
                                 gPanelState.displayToGreyed || ObjOrOwnerIsGreyed(this, true));
    const ObjWatcher self(this);
    const bool hasRange = dsw & kRangeBits;
    // The fields borrow the wrapper's out-of-range bit for this one call: with 0x2000 set here,
    // 0x0004 in the fields becomes 0x2004. The bit is cleared again below.
    if (hasRange) fields->dsw = uint16_t((fields->dsw & ~kIsOutOfRange) | (dsw & kIsOutOfRange));
    const uint32_t reply = fields->DisplayVal(old, value, form);
    // The wrapper can be deleted during the call, so its dsw is touched only while self holds.
    if (!self || !hasRange) return reply;
    fields->dsw &= uint16_t(~kIsOutOfRange);
    // Without an out-of-range bit of its own, the wrapper takes over bits 0xC: 0x0004 here and
    // 0x0008 in the fields give 0x0008. With it, the wrapper's bits stay.
    if (!(dsw & kIsOutOfRange)) dsw = uint16_t((dsw & ~kRangeState) | (fields->dsw & kRangeState));
    return reply;
}
void StdMeasureData::Draw(void* data, int32_t mode) {
    if (ObjIsHidden(this, true) && !gPanelState.drawEverything) return;
    const DDO* const fields = Fields();
    ForEachPartFromBack([&](BasicObject* part) {
        // Fields that don't fit are still drawn, but with null for data, like the other parts.
        if (!part->IsHidden() || gPanelState.drawEverything)
            part->Draw(part == fields && FieldsFit(fields) ? data : nullptr, mode);
    });
    DrawMarks();
}

uint32_t StdMeasureData::SetIndicator(bool indicator) {
    DDO* const fields = Fields();
    const uint32_t changed = fields ? fields->SetIndicator(indicator) : 0;
    if (changed) Size(nullptr, 0);
    // The base class has to run even if the fields have changed; a logical or would skip it then.
    return changed | DDO::SetIndicator(indicator);
}
uint32_t StdMeasureData::GrowLimits(uint32_t options, GrowRecord& grow, bool passUp) {
    // The owner's turn comes last, with the caller's passUp, so that it sees the modifiers added
    // below.
    if (DDO::GrowLimits(options, grow, false)) return 1;
    if (GrowPartIs(this, grow.growPart, kIndexAreaPart)) grow.modifiers |= GrowRecord::kNoVertical;
    if (GrowPartIs(this, grow.growPart, kButtonPart)) GrabHandlesPreventGrowing(grow);
    return PassGrowInfoToOwner(this, options, grow, passUp);
}

// Keys that move the focus go to the first field.
uint32_t StdMeasureData::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    if (!at) return 0;
    const bool isKey = IsKey(record.event);
    const uint16_t key = record.event.input.virtualKey;
    // If Tab passes over this control, none of the four keys counts here, and they go to the base
    // class.
    const bool movesFocus = !TabPassesOver(this, key) && (key == vkFocusForward || key == vkFocusBackward ||
                                                          key == vkHotKeyFocus || key == vkAttrFocus);
    const bool isAllowed = CanOperateForAction(this, action, record);
    DDO* const fields = Fields();
    if (at->part != kObjectItself || action != kEventAction || !isKey || !movesFocus || !fields)
        return isAllowed ? DDO::Doit(at, action, record) : 0;
    // A focus key that isn't allowed is reported as not taken, whereas other refused actions
    // return 0.
    if (!isAllowed) return kReplyNotTaken;
    const ObjWatcher self(this);
    *at = {this, kDDOKind, kPartByIndex, ObjListSearch(partsList, fields)};
    const DoitStep next = at.Next();
    if (!next) return 0;
    EndAtControl(next, fields);
    const uint32_t reply = fields->Doit(next, action, record);
    // After a failure, or once the wrapper is gone, the reply goes back as it is.
    return !self || reply & kReplyFailed ? reply : DDOCheckReply(this, kWrappedValuePart, reply);
}
uint32_t StdMeasureData::Message(int32_t code, ObjMessage& message) {
    if (code != kValuesMessage) return DDO::Message(code, message);
    DDO* const fields = Fields();
    return fields && FieldsFit(fields) ? oMessage(fields, code, message) : 0;
}
// Opens the menu of the fields.
uint32_t StdMeasureData::InternalPopUp(ActionRecord& record) {
    DDO* const fields = Fields();
    if (!fields) {
        DbgMsg(kDWarn) << "StdMeasureData::InternalPopUp: no TD DDO";
        return kReplyFailed;
    }
    const PanelStateScope wrapper(gPanelState.measurementData, static_cast<BasicObject*>(this));
    const ObjWatcher self(this);
    const uint32_t reply = oInternalPopUp(fields, record);
    // A reply of 0 needs no check by the wrapper.
    return self && reply ? DDOCheckReply(this, kWrappedValuePart, reply) : reply;
}

static uint32_t FieldsOf(StdMeasureData* data, PropCall& call) {
    if (!call.IsRead()) return call.Fail(kErrReadOnly);
    DDO* const fields = data->Fields();
    return fields ? PropertyOfSubObject(fields, 5, call) : call.Fail(kErrScriptOutput);
}
static constexpr PropRow kRows[] = {{0x7D3D4400, By<FieldsOf>}};
static const PropRows gProperties(kWaveformDataRefClass, kRows);
