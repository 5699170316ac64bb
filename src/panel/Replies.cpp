/*
 * Carries out what a reply asks for after a part of an object has changed: a redraw, or a new
 * layout through Size, with the reply handed back to the caller.
 */
#include "panel/Replies.h"

#include "editor/osupport.h"
#include "heapobjs/Label.h"
#include "heapobjs/OHExtension.h"

static bool IsValidPartId(int32_t id) {
    return (id >= 0 && id <= kLastPart) || (id >= kFirstValuePart && id <= kLastValuePart);
}
// Whether others of the object's parts move when this one has changed.
static bool OthersFollow(const Grouper* object, int32_t partID) {
    if (HasAttachedPart(object, partID)) return true;
    // A text moves its neighbors only when it fits its own width or height to its content.
    if (partID >= kNumberTextPart && partID <= kRingTextPart) {
        const Part* text = FindPart(object, partID);
        return text && text->IsKindOf(kCosmeticClass) && text->objFlags & (kFitsWidth | kFitsHeight);
    }
    return false;
}

uint32_t DDOCheckReply(BasicObject* object, int32_t partID, uint32_t reply) {
    if (!reply) return 0;
    if (reply & kReplyRedraw && !object->IsKindOf(kTypeDefClass)) oUpdate(object, 1);
    if (!(reply & kReplyResized)) return reply;
    // An unknown part is logged, and the work goes on with it.
    if (!IsValidPartId(partID)) DbgMsg(kDPrintf) << "bad partID in DDOCheckReply -- partID " << partID;
    const bool moves = ObjClassId(object) != kGrouperClass && object->IsKindOf(kGrouperClass) &&
                       OthersFollow(static_cast<const Grouper*>(object), partID);
    // Redraws are asked for before and after Size, so that both the old and the new places of the
    // moving parts are covered.
    if (moves) oUpdate(object, 0);
    object->Size(nullptr, partID);
    if (moves) oUpdate(object, 0);
    return reply;
}
