/*
 * Carries out what a part asks for in its reply bits: the owner is redrawn, lays out its parts
 * again, or swaps a cluster's pane. Each function tests the bits it knows and hands the word back
 * for the next owner; only the cluster takes bits out. The two layout functions share MakeRoom and
 * differ in which parts force a redraw.
 */
#include "heapobjs/OwnerReplies.h"

#include <utility>

#include "heapobjs/Cluster.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/ObjectQueries.h"
#include "panes/Pane.h"

static bool IsValidPartId(int32_t id) {
    return (id >= 0 && id <= kLastPart) || (id >= kFirstValuePart && id <= kLastValuePart);
}
// Lays out the parts around a resized one. othersMove: redraws the object, at its old place and at the new one.
static void MakeRoom(BasicObject* object, int32_t partID, bool othersMove) {
    // A wrong number is only logged; the layout still runs with it.
    if (!IsValidPartId(partID)) DbgMsg(kDPrintf) << "bad partID in DDOCheckReply -- partID " << partID;
    if (othersMove) oUpdate(object, 0);
    object->Size(nullptr, partID);
    if (othersMove) oUpdate(object, 0);
}

uint32_t DDOCheckReply(BasicObject* object, int32_t partID, uint32_t reply) {
    if (!reply || !object->IsKindOf(kGrouperClass)) return reply;
    if (reply & kReplyRedraw && !object->IsKindOf(kTypeDefClass)) oUpdate(object, 1);
    if (!(reply & kReplyResized)) return reply;
    const Part* const part = partID ? FindPart(object, partID) : nullptr;
    const bool othersMove =
        ObjClassId(object) != kGrouperClass &&
        // A text that grows with its frame also moves what follows the frame, such as arrows and a unit.
        (HasAttachedPart(static_cast<const Grouper*>(object), partID) || (part && part->masterPart) ||
         IsCosmeticLabelPart(object, partID) || (partID == kButtonTextPart && BoolTextInButton(object)));
    MakeRoom(object, partID, othersMove);
    return reply;
}
uint32_t ScaleCheckReply(BasicObject* scale, int32_t partID, uint32_t reply) {
    if (!(reply & kReplyResized)) return reply;
    MakeRoom(scale, partID,
             partID == kScaleLabelPart || partID == kMajorTicksPart || partID == kMinorTicksPart ||
                 HasAttachedPart(static_cast<const Grouper*>(scale), partID));
    return reply;
}

uint32_t ClusterCheckReply(BasicObject* object, BasicObject** member, uint32_t reply) {
    auto* const cluster = static_cast<StdCluster*>(object);
    if (!member || !(reply & kReplyMemberReplaced) || *member != cluster->paneHierarchy) return reply;
    // Without a replacement the cluster keeps its pane, and the bit is cleared so that the next
    // owner doesn't act on it.
    BasicObject* const replacement = oGetScratch(*member);
    if (!replacement) return reply & ~uint32_t{kReplyMemberReplaced};
    // The cluster and the caller's pointer get the new pane before the old one is destroyed, so
    // neither is left pointing to it. If the disposal fails, kReplyFailed replaces all other bits.
    BasicObject* const old = std::exchange(cluster->paneHierarchy, replacement);
    replacement->owner = cluster;
    *member = replacement;
    old->DisposeAll();
    return DisposeObject(old) ? uint32_t{kReplyFailed} : reply & ~uint32_t{kReplyMemberReplaced};
}
