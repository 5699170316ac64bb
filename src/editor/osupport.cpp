/*
 * Looks up, shows, hides, counts and measures the parts of compound objects. AsGrouper turns a
 * general object into a grouper or null, and ForEachRealPart passes the members of kPartClass to a
 * function, or does nothing for null, so a wrong object gives the result for no match. CountParts
 * walks the members itself and counts those of other classes too.
 */
#include "editor/osupport.h"

#include <algorithm>

#include "heapobjs/OHExtension.h"
#include "vi/VI.h"

static const Grouper* AsGrouper(const BasicObject* object, const char* caller) {
    if (ObjIsKindOf(object, kGrouperClass)) return static_cast<const Grouper*>(object);
    DbgMsg(kDWarn) << caller << " expects grouper-type object";
    return nullptr;
}

template <class Function>
static void ForEachRealPart(const Grouper* grouper, const Function& function) {
    if (!grouper) return;
    grouper->ForEachPart([&](BasicObject* object) {
        if (object->IsKindOf(kPartClass)) function(static_cast<Part*>(object));
    });
}

// With several matches, the arguments decide which one wins: for partID 0 the last, for
// kHighestOrder the greatest partOrder, else the first. Null when there is none.
Part* FindPart(const BasicObject* object, int32_t partID, int32_t partOrder) {
    Part* found = nullptr;
    ForEachRealPart(AsGrouper(object, "FindPart"), [&](Part* part) {
        if (!partID) {
            if (!part->masterPart && part->partID != kAnnexPart && part->partID != kBoundingPart) found = part;
        } else if (part->partID == partID) {
            // Of parts with the orders 0, 2 and 1, the first beats the initial -1, the second
            // beats 0 and the third fails against 2, so 2 is found.
            if (partOrder == kHighestOrder ? part->partOrder > (found ? found->partOrder : -1)
                                           : !found && part->partOrder == partOrder)
                found = part;
        }
    });
    return found;
}

bool ShowHidePart(BasicObject* object, int32_t partID, bool show, int32_t partOrder, bool redraw) {
    bool changed = false;
    ForEachRealPart(AsGrouper(object, "ShowHidePart"), [&](Part* part) {
        if (part->partID != partID || (partOrder != kEveryOrder && part->partOrder != partOrder)) return;
        // Parts already in the wanted state end here, so the toggle below can't turn them the
        // wrong way and they don't count as changed.
        if (part->IsHidden() != show) return;
        if (redraw && !show) oUpdate(part, 0);  // while it still has a place
        part->objFlags ^= kObjHidden;
        if (redraw && show) oUpdate(part, 0);
        changed = true;
    });
    return changed;
}

bool PartIsHidden(const BasicObject* object, int32_t partID) {
    bool hidden = true;
    ForEachRealPart(AsGrouper(object, "PartIsHidden"), [&](const Part* part) {
        if (part->partID == partID && !part->IsHidden()) hidden = false;
    });
    return hidden;
}

void GetPartRect(BasicObject* object, int32_t partID, Rect* out, int32_t selector) {
    if (Part* part = FindPart(object, partID))
        part->GetRect(out, selector);
    else
        DbgMsg(kDWarnInternal) << "GetPartRect called on non-existent partid";
}

bool HasAttachedPart(const Grouper* owner, int32_t partID) {
    bool has = false;
    ForEachRealPart(owner, [&](const Part* part) { has |= partID && part->masterPart == partID; });
    return has;
}

// A nested grouper counts as one or, with deep, as its contents without itself: two plain parts
// and a grouper of three give 3, or 5 with deep.
int32_t CountParts(const BasicObject* object, bool deep) {
    if (!object || ObjClassId(object) != kGrouperClass) return 0;
    int32_t count = 0;
    static_cast<const Grouper*>(object)->ForEachPart([&](const BasicObject* part) {
        count += deep && ObjClassId(part) == kGrouperClass ? CountParts(part, true) : 1;
    });
    return count;
}

// One dimension: how much smaller the part can become before this one, which follows it, would lose its place.
static int32_t SlackFor(int32_t size, int32_t partSize, int32_t extent, int32_t toFarEdge, uint32_t howGrow,
                        uint32_t moves, uint32_t movesOther, uint32_t stretches, int32_t slack) {
    // A part of 40 that may go down to 5 gives up 35; one that can't shrink comes with extent
    // equal to partSize and allows nothing.
    if (howGrow & stretches) return std::min(slack, partSize - extent);
    if ((howGrow & moves) && (howGrow & movesOther)) return std::min(slack, size - partSize);
    return howGrow & moves ? std::min(slack, toFarEdge) : slack;
}

// Starts with the whole size as slack, lets the attached parts lower it and keeps the rest as the
// minimum. Bit 0 of corner says that the bottom edge moves, else the top; bit 1 the right edge,
// else the left. With a width of 100 and a part from 80 to 95 that moves with the right edge, 80
// can go and 20 remain.
PackedPoint MinSizeForAttachedParts(const Grouper* owner, const Part* resized, const Rect& proposed, int32_t corner) {
    const VirtualInstrument* vi = HeapGetVI(owner->heap);
    const int32_t smallest = vi && vi->GetKind() == kControlVI ? 1 : 5;
    const bool bottomMoves = corner & 1, rightMoves = corner & 2;
    const int32_t width = RectWidth(&proposed), height = RectHeight(&proposed);
    int32_t slackH = width, slackV = height;
    ForEachRealPart(owner, [&](const Part* part) {
        const Rect& r = part->bounds;
        if (part == resized || part->IsHidden() || !part->howGrow || part->masterPart != resized->partID) return;
        if (r.top < proposed.top || r.left < proposed.left || r.bottom > proposed.bottom || r.right > proposed.right)
            return;
        const bool canShrink = part->IsKindOf(kCosmeticClass);
        const int32_t partWidth = RectWidth(&r), partHeight = RectHeight(&r);
        slackH = SlackFor(width, partWidth, canShrink ? smallest : partWidth,
                          rightMoves ? r.left - proposed.left : proposed.right - r.right, part->howGrow,
                          rightMoves ? kMoveWithRight : kMoveWithLeft, rightMoves ? kMoveWithLeft : kMoveWithRight,
                          rightMoves ? kStretchRight : kStretchLeft, slackH);
        slackV = SlackFor(height, partHeight, canShrink ? smallest : partHeight,
                          bottomMoves ? r.top - proposed.top : proposed.bottom - r.bottom, part->howGrow,
                          bottomMoves ? kMoveWithBottom : kMoveWithTop, bottomMoves ? kMoveWithTop : kMoveWithBottom,
                          bottomMoves ? kStretchBottom : kStretchTop, slackV);
    });
    return PackPoint({int16_t(std::max(smallest, height - slackV)), int16_t(std::max(smallest, width - slackH))});
}
