/*
 * Walks the parts of a grouper to find, show, hide, measure and count them by partID and
 * partOrder. An object that isn't a grouper gets a logged warning or an empty answer. The layout
 * helpers at the end build on FindPart and ShowHidePart: they change a part's visibility or a
 * neighbour's rectangle, and redraw what moved. MinSizeForAttachedParts only calculates, narrowing
 * two slack values part by part.
 */
#include "heapobjs/FindPart.h"

#include <algorithm>

#include "QXManager/Fonts.h"
#include "QXManager/TextRecord.h"
#include "heapobjs/Label.h"
#include "heapobjs/OHExtension.h"
#include "vi/VI.h"

// The null result needs no check in callers that pass it on to ForEachRealPart, which then visits
// nothing.
static const Grouper* AsGrouper(const BasicObject* object, const char* caller) {
    if (ObjIsKindOf(object, kGrouperClass)) return static_cast<const Grouper*>(object);
    DbgMsg(kDWarn) << caller << " expects grouper-type object";
    return nullptr;
}

// Skips members that aren't of the part class, so that the cast holds. The function can't end the
// walk early; callers collect their answer in a captured variable.
template <class Function>
static void ForEachRealPart(const Grouper* grouper, const Function& function) {
    if (!grouper) return;
    grouper->ForEachPart([&](BasicObject* object) {
        if (object->IsKindOf(kPartClass)) function(static_cast<Part*>(object));
    });
}

Part* FindPart(const BasicObject* object, int32_t partID, int32_t partOrder) {
    const Grouper* const grouper = AsGrouper(object, "FindPart");
    const ObjList* const parts = grouper ? grouper->partsList : nullptr;
    Part* found = nullptr;
    // Only kHighestOrder and partID 0 need a look at all parts. Any other order, kEveryOrder
    // included, is compared as it stands here.
    if (partID && partOrder != kHighestOrder) {  // the most frequent case: the first match is the answer
        for (int32_t i = 0; parts && i < parts->count; i++) {
            BasicObject* const one = parts->At(i);
            if (!ObjIsKindOf(one, kPartClass)) continue;
            auto* const part = static_cast<Part*>(one);
            // A part may be listed here and yet belong to another owner; such a one is passed
            // over.
            if (part->partID == partID && part->partOrder == partOrder && part->owner == object) return part;
        }
        return nullptr;
    }
    ForEachRealPart(grouper, [&](Part* part) {
        // Each later candidate replaces the one before, so the last wins; partOrder plays no role
        // here.
        if (!partID) {
            if (!part->masterPart && part->partID != kAnnexPart && part->partID != kBoundingPart) found = part;
        } else if (part->partID == partID && part->partOrder > (found ? found->partOrder : -1)) {
            found = part;
        }
    });
    return found;
}

bool ShowHidePart(BasicObject* object, int32_t partID, bool show, int32_t partOrder, bool redraw) {
    bool changed = false;
    ForEachRealPart(AsGrouper(object, "ShowHidePart"), [&](Part* part) {
        if (part->partID != partID || (partOrder != kEveryOrder && part->partOrder != partOrder)) return;
        // Goes on only with a hidden part that is to be shown, or a visible one that is to be
        // hidden. The toggle below relies on this: without the test it would reverse parts that
        // are already right.
        if (part->IsHidden() != show) return;
        if (redraw && !show) oUpdate(part, 0);  // while the part still has a place
        part->objFlags ^= kObjHidden;
        // A part that was hidden is redrawn only now, when it is visible again.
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
    // The test for partID 0 is needed because masterPart is 0 in parts that follow nothing, and
    // these would match.
    ForEachRealPart(owner, [&](const Part* part) { has |= partID && part->masterPart == partID; });
    return has;
}

int32_t CountParts(const BasicObject* object, bool deep) {
    // Compares the exact class, so an object of a class derived from the grouper gives 0.
    if (!object || ObjClassId(object) != kGrouperClass) return 0;
    int32_t count = 0;
    static_cast<const Grouper*>(object)->ForEachPart([&](const BasicObject* part) {
        // A nested plain grouper is replaced by its contents and isn't counted itself. Two parts
        // and a grouper of three give 5 when deep, else 3.
        count += deep && ObjClassId(part) == kGrouperClass ? CountParts(part, true) : 1;
    });
    return count;
}

// The smallest size of a part: for a label, that of one letter in its font.
static Point LeastSizeOfText(const Part* part, int32_t smallest) {
    constexpr uint8_t kLetter[] = {'v'};
    constexpr int32_t kAround = 2;
    TextRecord* const text = part->IsKindOf(kLabelClass) ? static_cast<const Label*>(part)->textRec : nullptr;
    Point size = {int16_t(smallest), int16_t(smallest)};
    // Parts without text may shrink to a square of the smallest size.
    if (!text) return size;
    TTextSize(kLetter, 1, TGetFont(text), &size);
    return {int16_t(size.v + kAround), int16_t(size.h + kAround)};
}

// How much smaller, in one dimension, the part can become before the other part, which follows it, would lose its
// place.
static int32_t SlackFor(int32_t size, int32_t partSize, int32_t extent, int32_t toFarEdge, uint32_t howGrow,
                        uint32_t moves, uint32_t movesOther, uint32_t stretches, int32_t slack) {
    // Example: the right edge of a 100 wide area is dragged, and a part of 30 lies 10 from the
    // left. If it stretches and needs 5, the slack is 25; if it moves with both edges, 70; if it
    // only moves with the right one, 10. Stretching is tested first, and std::min keeps the
    // tightest limit of all parts so far.
    if (howGrow & stretches) return std::min(slack, std::max(partSize - extent, 0));
    if ((howGrow & moves) && (howGrow & movesOther)) return std::min(slack, size - partSize);
    return howGrow & moves ? std::min(slack, toFarEdge) : slack;
}

PackedPoint MinSizeForAttachedParts(const Grouper* owner, const Part* resized, const Rect& proposed, int32_t corner) {
    const VirtualInstrument* vi = HeapGetVI(owner->heap);
    const int32_t smallest = vi && vi->GetKind() == kControlVI ? 1 : 5;
    const bool bottomMoves = corner & 1, rightMoves = corner & 2;
    const int32_t width = RectWidth(&proposed), height = RectHeight(&proposed);
    // Begins with the full size as slack, so without attached parts only the smallest size limits
    // the result.
    int32_t slackH = width, slackV = height;
    ForEachRealPart(owner, [&](const Part* part) {
        const Rect& r = part->bounds;
        if (part == resized || part->IsHidden() || !part->howGrow || part->masterPart != resized->partID) return;
        if (part->partID == kThumbFillPart) return;  // a slide's value says how long it is
        // A part that already sticks out of the proposed rectangle sets no limit.
        if (r.top < proposed.top || r.left < proposed.left || r.bottom > proposed.bottom || r.right > proposed.right)
            return;
        // Other parts keep their present size as the least one, which leaves no slack if they
        // stretch.
        const bool canShrink =
            part->IsKindOf(kCosmeticClass) || ObjClassId(part) == kGridClass || ObjClassId(part) == kTabArrayClass;
        const int32_t partWidth = RectWidth(&r), partHeight = RectHeight(&r);
        const Point least =
            canShrink ? LeastSizeOfText(part, smallest) : Point{int16_t(partHeight), int16_t(partWidth)};
        // The distance is taken to the edge that stays: a part that moves with the right edge can
        // go left until it meets proposed.left. Dragging the left edge mirrors this.
        slackH =
            SlackFor(width, partWidth, least.h, rightMoves ? r.left - proposed.left : proposed.right - r.right,
                     part->howGrow, rightMoves ? kMoveWithRight : kMoveWithLeft,
                     rightMoves ? kMoveWithLeft : kMoveWithRight, rightMoves ? kStretchRight : kStretchLeft, slackH);
        slackV =
            SlackFor(height, partHeight, least.v, bottomMoves ? r.top - proposed.top : proposed.bottom - r.bottom,
                     part->howGrow, bottomMoves ? kMoveWithBottom : kMoveWithTop,
                     bottomMoves ? kMoveWithTop : kMoveWithBottom, bottomMoves ? kStretchBottom : kStretchTop, slackV);
    });
    // With a width of 100 and a slack of 25, the least width is 75.
    return PackPoint({int16_t(std::max(smallest, height - slackV)), int16_t(std::max(smallest, width - slackH))});
}

void ShiftTextForRadix(Grouper* numeric, const Part* radix, int32_t textPart) {
    Part* const text = FindPart(numeric, numeric->heap->kind == kPanelHeap ? textPart : int32_t{kFramePart});
    if (!radix || !text) {
        DbgMsg(kDWarn) << "no radix or no fpPart found";
        return;
    }
    // Must run before the radix changes its visibility, since the sign comes from the present
    // state. With a radix of 12, a text that begins at 20 goes to 32 if the radix is hidden, and
    // from 32 back to 20 if it is visible.
    const int32_t width = radix->IsHidden() ? RectWidth(&radix->bounds) : -RectWidth(&radix->bounds);
    Rect place = text->bounds;
    // Only the left edge moves, so the text gets narrower or wider; the overflow part below is
    // moved as a whole.
    place.left = int16_t(place.left + width);
    oUpdate(text, 0);
    text->Size(&place, 0);
    oUpdate(text, 0);
    Part* const overflow = numeric->heap->kind == kPanelHeap ? FindPart(numeric, kOverflowPart) : nullptr;
    if (!overflow) return;
    oUpdate(overflow, 0);
    overflow->OffsetBy({0, int16_t(width)});
    oUpdate(overflow, 0);
}

bool ShowHideComboParts(Grouper* combo, bool showsList) {
    const bool changed = ShowHidePart(combo, kItemListPart, showsList);
    const Part* const button = FindPart(combo, kDropDownPart);
    // The button is the reverse of the list. When it changes, the text takes over or gives back
    // its width: with a button of 16, a right edge at 100 goes to 116 when the list shows.
    if (button && ShowHidePart(combo, kDropDownPart, !showsList)) {
        if (Part* const text = FindPart(combo, kTextPart)) {
            Rect place = text->bounds;
            const int32_t width = RectWidth(&button->bounds);
            place.right = int16_t(place.right + (showsList ? width : -width));
            text->Size(&place, 0);
            text->Size(nullptr, 0);
        }
        combo->Size(nullptr, kTextPart);
        return true;
    }
    // Reached when there is no button or it was already right; then a change of the list alone
    // still needs a new layout.
    if (!changed) return false;
    oUpdate(combo, 0);
    combo->Size(nullptr, 0);
    return true;
}
