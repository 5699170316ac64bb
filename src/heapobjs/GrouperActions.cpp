// How clicks find their part, and actions take the same way. See heapobjs/Actions.h.
#include "heapobjs/Actions.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/OwnerReplies.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/Part.h"

// Objects that aren't parts, and parts with ID 0, leave the record alone, so the ID noted by a
// part further inside stands.
static void NoteAnswering(const BasicObject* object, ActionRecord& record) {
    if (!object->IsKindOf(kPartClass) || !static_cast<const Part*>(object)->partID) return;
    record.partID = static_cast<const Part*>(object)->partID;
    record.partOrder = static_cast<const Part*>(object)->partOrder;
}

// Offers an event to the parts, from the front, until one wants it.
uint32_t Grouper::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    if (!at || !DPtInRect(PackPoint(tool.where), &bounds) || ObjIsHidden(this, true)) return 0;
    const DoitStep next = at.Next();
    const ObjWatcher self(this);  // a control's library may close the panel
    for (int32_t i = 0; partsList && i < partsList->count; i++) {
        BasicObject* const part = OwnPart(i);
        const uint32_t action = part ? part->Mouse(tool, next, record) : 0;
        // The result isn't zero, so an outer group that is still alive stops offering the event,
        // too.
        if (!self) return kSwallowedAction;
        // The part has already filled in the deeper steps through next, so the path is written
        // from the inside out. Doit follows it from the outside in.
        if (action) {
            *at = {this, kDDOKind, kPartByIndex, i};
            NoteAnswering(part, record);
            return action;
        }
    }
    EndAtControl(at, this);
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
    if (!part || at.Peek()->object != part) return 0;  // the part was deleted meanwhile
    const ObjWatcher self(this), answering(part);
    // Copied before the action, which may move or delete the part. After a resize, this old place
    // becomes lastRect.
    const Rect place = part->IsKindOf(kPartClass) ? static_cast<Part*>(part)->bounds : Rect{};
    const uint32_t reply = part->Doit(at.Peek(), action, record);
    if (!answering || !self) return reply;
    NoteAnswering(part, record);
    if (reply & kReplyResized) gPanelState.lastRect = place;
    // A failed reply goes up unchanged; others pass through DDOCheckReply with the ID of the part
    // that answered.
    return reply & kReplyFailed ? reply : DDOCheckReply(this, record.partID, reply);
}
