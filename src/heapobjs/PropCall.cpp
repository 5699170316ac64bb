#include "heapobjs/PropCall.h"

#include "heapobjs/Above.h"
#include "heapobjs/DDO.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/OwnerReplies.h"
#include "heapobjs/PartIds.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Errors.h"
#include "tdcore/TDContainer.h"

static uint32_t* CurrentId(const PropCall& call) {
    PropEntry& prop = *call.prop;
    if (!(prop.flags & PropEntry::kHasPath)) return &prop.id;
    if (prop.path && int64_t{call.level} < prop.path->count) return &prop.path->ids[call.level];
    DbgMsg(kDWarn) << "GetCurrentPropSelector : invalid selector";
    return nullptr;
}
uint32_t PropCall::Id() const {
    const uint32_t* const id = CurrentId(*this);
    return id ? *id : UINT32_MAX;
}
void PropCall::SetId(uint32_t id) const {
    if (uint32_t* const place = CurrentId(*this)) *place = id;
}
bool PropCall::GoesOn() const {
    return prop->flags & PropEntry::kHasPath && prop->path && int64_t{level} + 1 < prop->path->count;
}

uint32_t PropCall::Give(int32_t value) const {
    if (prop->data) Value().SetInt32(value);
    return 0;
}
uint32_t PropCall::Give(bool value) const {
    if (!prop->data) return 0;
    if (prop->type && !prop->type.IsBoolean()) return Give(int32_t{value});
    *static_cast<uint8_t*>(prop->data) = value;
    return 0;
}
void* PropCall::DataIf(bool fits, size_t size) {
    if (!prop->data || !prop->type || (fits && prop->type.DataSize() == size)) return prop->data;
    Fail(kErrBadArg);
    return nullptr;
}
UHandle* PropCall::Array(bool (TDImpPtr::*ofWhat)() const, uint32_t elementSize) {
    const bool isArray = prop->type.IsArray() && prop->type.NumDims() == 1;
    const TDImpPtr& element = isArray ? GetEltTDRFromContainer(prop->type) : GetNullTDR();
    const bool fits = (element.*ofWhat)() && element.DataSize() == elementSize;
    return static_cast<UHandle*>(DataIf(fits, sizeof(UHandle)));
}
MgErr PropCall::Give(const LStr* text) const {
    static constexpr LStr kEmpty = {};
    if (!prop->data) return kErrNone;
    if (prop->type && !prop->type.IsString()) return kErrBadArg;
    if (!text) text = &kEmpty;
    return DSSetHandleFromBytes(static_cast<UHandle*>(prop->data), text, sizeof text->cnt + size_t(text->cnt));
}

uint32_t PropertyOfSubObject(BasicObject* part, uint32_t partClass, PropCall& call, int32_t subType, int32_t index) {
    if (!call.IsRead() && !call.GoesOn()) return call.Fail(kErrReadOnly);
    BasicObject* const whole = part;
    if (ObjIsKindOf(part, kTypeDefClass)) part = FindPart(part, kTypeDefControlPart);
    if (!part) return call.Fail(kErrNoPart);
    if (call.GoesOn()) {
        const PropCall before = call;
        call.level++;
        call.objRef = nullptr;  // the part makes its own reference if it needs one
        call.classId = call.nextClassId = partClass;
        const ObjWatcher lives(part);
        uint32_t reply = part->Property(call);
        if (lives && reply & kReplyResized && !(reply & kReplyFailed) && part->IsKindOf(kDDOClass)) {
            // The control lays out its own parts, since its owner knows only the control as a whole.
            reply = DDOCheckReply(part, call.partID, reply);
            if (part != whole) reply = DDOCheckReply(whole, kTypeDefControlPart, reply);
            const auto* const control = static_cast<DDO*>(whole);
            call.partID = control->partID;
            call.partOrder = control->partOrder;
        }
        call.level = before.level;
        call.objRef = before.objRef;
        call.classId = before.classId;
        return reply;
    }
    uint32_t* const refnum = call.Refnum();
    if (!refnum) return 0;
    const MgErr err = GetObjRefnum(part, subType, index, partClass, call.objRef, refnum);
    return err ? call.Fail(err) : 0;
}

uint32_t PropertyOfPart(BasicObject* object, int32_t partID, uint32_t partClass, PropCall& call) {
    return PropertyOfSubObject(FindPart(object, partID), partClass, call);
}

uint32_t PropertyAs(BasicObject* object, uint32_t first, uint32_t place, PropCall& call) {
    const uint32_t own = call.Id();
    call.SetId(first + place);
    const uint32_t reply = object->Property(call);
    call.SetId(own);
    return reply;
}

// Whether the path leads through the label or the caption of a control. Programs may change these in any case.
static bool GoesThroughTexts(const PropCall& call) {
    constexpr uint32_t kCaptionOfControl = 0x6332004, kLabelOfControl = 0x6332005;
    const PropPath* const path = call.prop->flags & PropEntry::kHasPath ? call.prop->path : nullptr;
    const uint32_t outer = path && path->count > 1 ? path->ids[path->count - 2] : 0;
    return outer == kCaptionOfControl || outer == kLabelOfControl;
}
bool StrictTypeDefBlocksWrite(const BasicObject* object, const PropCall& call) {
    if (!call.prop || !IsFlaggedTypeDefContent(object)) return false;
    if (!(object->owner && IsFlaggedTypeDefContent(object->owner)) && GoesThroughTexts(call)) return false;
    const PropEntry& prop = *call.prop;
    if (prop.flags & PropEntry::kHasOwnFlags) return !(prop.descFlags & kPropInStrictTypeDefs);
    const bool hasPath = prop.flags & PropEntry::kHasPath && prop.path && prop.path->count > 0;
    const PropInfo* const row = QXObjFindPropertyInfoById(hasPath ? prop.path->ids[prop.path->count - 1] : prop.id);
    return row && !(row->flags & kPropInStrictTypeDefs);
}
