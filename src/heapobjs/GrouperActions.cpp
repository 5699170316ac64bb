// How clicks find their part, and how actions go the same way. See heapobjs/Actions.h.
#include "controls/ObjectState.h"
#include "heapobjs/Actions.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/DDO.h"
#include "heapobjs/ObjWatcher.h"
#include "panel/DoitPaths.h"
#include "panel/PanelQueries.h"
#include "panel/PanelState.h"
#include "panel/Replies.h"

static constexpr uint32_t kDDOKind = FourCC("DDO "), kCosmeticKind = FourCC("COSM");

static void NoteAnswering(const BasicObject* object, ActionRecord& record) {
    if (!object->IsKindOf(kPartClass) || !static_cast<const Part*>(object)->partID) return;
    record.partID = static_cast<const Part*>(object)->partID;
    record.partOrder = static_cast<const Part*>(object)->partOrder;
}

// The frontmost part that wants the event gets it.
uint32_t Grouper::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    if (!at || !DPtInRect(PackPoint(tool.where), &bounds) || ObjIsHidden(this, true)) return 0;
    const DoitStep next = at.Next();
    for (int32_t i = 0; partsList && i < partsList->count; i++) {
        BasicObject* const part = OwnPart(i);
        if (const uint32_t action = part ? part->Mouse(tool, next, record) : 0) {
            *at = {this, kDDOKind, kPartByIndex, i};
            NoteAnswering(part, record);
            return action;
        }
    }
    InitDoitRec(at, this, kDDOKind, kObjectItself, 0);
    return 0;
}

uint32_t Grouper::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    if (!at || (at->object && at->object != this) || at->kind != kDDOKind) {
        DbgMsg(kDWarn) << "ddo doit: bad id or clan";
        return kReplyFailed;
    }
    if (at->part != kPartByIndex) return 0;
    BasicObject* const part =
        at->index >= 0 && partsList && at->index < partsList->count ? OwnPart(int32_t(at->index)) : nullptr;
    if (!part || at.Peek()->object != part) return 0;  // it has gone since
    const ObjWatcher self(this), answering(part);
    const Rect place = part->IsKindOf(kPartClass) ? static_cast<Part*>(part)->bounds : Rect{};
    const uint32_t reply = part->Doit(at.Peek(), action, record);
    if (!answering || !self) return reply;
    NoteAnswering(part, record);
    if (reply & kReplyResized) gPanelState.lastRect = place;
    return reply & kReplyFailed ? reply : DDOCheckReply(this, record.partID, reply);
}

uint32_t Cosmetic::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    if (tool.kind == kHitTestTool) return Part::Mouse(tool, at, record);
    if (!at || IsHidden() || !DPtInRect(PackPoint(tool.where), &bounds)) return 0;
    InitDoitRec(at, this, kCosmeticKind, kObjectItself, 0);
    if (tool.kind & 1) return kIdleAction;  // until the pointer moves: something else may lie over a part of it
    if (tool.kind != kPressTool || !PartIsOperable(this)) return kSwallowedAction;
    record.track = {heap, this, tool.where, 0};
    return kTrackAction;
}
uint32_t Cosmetic::Doit(DoitStep, uint32_t action, ActionRecord& record) {
    switch (action) {
        case kColorAction:
            return record.colors.mask ? SetColors(0, 0, record.colors.fore, record.colors.back, record.colors.mask) : 0;
        case kTrackAction:
            return kReplyTrackOn;
        default:
            return 0;
    }
}

// A disabled control, and an indicator, swallow clicks: what lies behind them doesn't get any.
uint32_t DDO::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    const uint32_t action = Grouper::Mouse(tool, at, record);
    if (!action || tool.kind == kHitTestTool || HeapTakesAllInput(heap)) return action;
    const bool isOperable = PartIsOperable(this) || PartIdIsOperablePart(record.partID);
    if (!(tool.kind & 1) && (ObjIsDisabled(this, true) || (action == kTrackAction && !isOperable))) {
        InitDoitRec(at, this, kDDOKind, kObjectItself, 0);
        record.partID = 0;
        return kSwallowedAction;
    }
    if (action == kTrackAction && !IsWrapperPartId(record.partID)) {
        record.track.heap = heap;
        record.track.object = this;
    }
    return action;
}
