/*
 * Works out how far an object may be resized and carries the resize out. The small functions fill
 * in a GrowRecord: they forbid growing, set the least size or the steps, and choose the part that
 * grows. SizeObjectRect turns the record's deltas into a rectangle, applying aspect ratio,
 * suppressed directions, steps and limits in this order. GrowObject then gives a rectangle to the
 * object or to its main part.
 */
#include "heapobjs/GrowRecord.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "heapobjs/FindPart.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/ResizeParts.h"

void GrabHandlesPreventGrowing(GrowRecord& grow) {
    grow.growable = 0;
    grow.handlesArea = {};
}
bool GrowPartIs(const BasicObject* object, const BasicObject* growPart, int32_t partID) {
    return growPart && growPart->owner == object && growPart->IsKindOf(kPartClass) &&
           static_cast<const Part*>(growPart)->partID == partID;
}
void GrabHandlesPreventGrowingExceptLabels(const BasicObject* object, GrowRecord& grow) {
    // Only parts directly in this object are blocked. A null part, or one that belongs to another
    // owner, leaves the record as it is.
    const bool isOwn = grow.growPart && grow.growPart->owner == object;
    const bool isLabel =
        GrowPartIs(object, grow.growPart, kLabelPart) || GrowPartIs(object, grow.growPart, kCaptionPart);
    if (isOwn && !isLabel) GrabHandlesPreventGrowing(grow);
}
// With a least width of 20, a rectangle 50 wide gives a minimum of 50, and one 10 wide gives 20.
void MinSizeFromRect(GrowRecord& grow, const Rect* r, int16_t width, int16_t height) {
    const auto larger = [](int32_t size, int16_t least) {
        return int16_t(std::clamp<int32_t>(size, least, INT16_MAX));
    };
    grow.minWidth = r ? larger(RectWidth(r), width) : width;
    grow.minHeight = r ? larger(RectHeight(r), height) : height;
}
void SetDiscreteHorizontalGrow(GrowRecord& grow) {
    grow.modifiers |= GrowRecord::kDiscreteHorizontal;
    grow.horizontalStep = 1;
}
void SetDiscreteGrow(GrowRecord& grow) {
    SetDiscreteHorizontalGrow(grow);
    grow.modifiers |= GrowRecord::kDiscreteVertical;
    grow.verticalStep = 1;
}
bool SetDefaultGrowPart(BasicObject* object, GrowRecord& grow, int32_t partID) {
    // Only classes derived from the grouper are searched for the part. A plain group, like an
    // object without parts, grows as a whole.
    const bool hasParts = object->IsKindOf(kGrouperClass) && ObjClassId(object) != kGrouperClass;
    BasicObject* const part = hasParts ? FindPart(object, partID) : object;
    if (!part) {
        DbgMsg(kDPrintf) << "SetDefaultGrowPart: no default grow part found!";
        return false;
    }
    return std::exchange(grow.growPart, part) != part;
}

uint32_t PassGrowInfoToOwner(BasicObject* object, uint32_t options, GrowRecord& grow, bool passUp) {
    constexpr int32_t kDiagramRootClass = 22;
    if (!passUp) return 0;
    BasicObject* owner = object->owner;
    // The climb ends with 1 at an object that has no owner or lies directly in the diagram root.
    // Otherwise the owner's GrowLimits decides.
    return !owner || ObjClassId(owner) == kDiagramRootClass ? 1 : owner->GrowLimits(options, grow, true);
}

// Needs a rectangle with a positive width and height, as it divides by both. For one 100 wide and
// 50 high, the ratio is 0.5. Changes of dh = 40 and dv = 10 imply a width change of 20, which is
// smaller than 40, so dh becomes 20 and dv stays 10.
static void ApplyAspect(const Rect& r, int32_t* dv, int32_t* dh) {
    const float ratio = float(r.bottom - r.top) / float(r.right - r.left);
    const float implied = float(*dv) / ratio;  // the change of the width that keeps the aspect ratio
    const float width = std::fabs(float(*dh)), other = std::fabs(implied);
    // The smaller change decides.
    if (width < other || (width == other && std::abs(*dh) > std::abs(*dv)))
        *dv = int32_t(ratio * float(*dh));
    else
        *dh = int32_t(implied);
}
static int32_t WholeSteps(int32_t change, int32_t step) {
    // The division rounds toward zero: with a step of 10, a change of 27 becomes 20, and -27
    // becomes -20.
    if (step) return change / step * step;
    DbgMsg(kDPrintf) << "SizeObjectRect:  why is the increment 0 for a discrete resize?";
    return 0;
}
// Cuts the change, not the size: at size 30 with a least size of 25, a change of -20 becomes -5. A
// size that is already below the least grows to it even when the change is 0.
static int32_t WithinLimits(int32_t size, int32_t change, int32_t least, int32_t most) {
    if (size + change < least) return least - size;
    return size + change > most ? most - size : change;
}
static void MoveEdges(int16_t* low, int16_t* high, int32_t change, bool movesLow, bool movesBoth) {
    // Both edges share the change, and the high one takes the odd pixel: a change of 5 moves the
    // edges 10 and 20 to 8 and 23.
    const int32_t lowBy = movesBoth ? -(change / 2) : movesLow ? -change : 0;
    const int32_t highBy = change + lowBy;
    *low = PinnedAdd16(*low, lowBy);
    *high = PinnedAdd16(*high, highBy);
}

void SizeObjectRect(Rect* out, const Rect& object, GrowRecord& grow, uint32_t direction) {
    Rect r = object;
    Rect& deltas = grow.deltas;
    // An object that can't grow gets zero deltas, and the output isn't written.
    if (!grow.growable) {
        deltas = {};
        return;
    }
    const auto has = [&grow](uint32_t modifiers) { return (grow.modifiers & modifiers) == modifiers; };
    const bool noHeight = has(GrowRecord::kNoVertical), noWidth = has(GrowRecord::kNoHorizontal);
    if ((noHeight && noWidth) || (has(GrowRecord::kKeepAspect) && (noHeight || noWidth)))
        DbgMsg(kDPrintf) << "SizeObjectRect:  Incompatible grow modifiers";
    const int32_t height = r.bottom - r.top, width = r.right - r.left;
    int32_t dv = deltas.bottom - deltas.top, dh = deltas.right - deltas.left;
    if (has(GrowRecord::kKeepAspect)) {
        // Without a real width and height there is no ratio to keep, so the result is a rectangle
        // of one by one pixel.
        if (height <= 0 || width <= 0) {
            DbgMsg(kDWarn) << "Bounds are invalid";
            *out = {r.top, r.left, PinnedAdd16(r.top, 1), PinnedAdd16(r.left, 1)};
            deltas = {};
            return;
        }
        ApplyAspect(r, &dv, &dh);
    }
    if (noWidth) dh = 0;
    if (noHeight) dv = 0;
    if (has(GrowRecord::kDiscreteVertical)) dv = WholeSteps(dv, grow.verticalStep);
    if (has(GrowRecord::kDiscreteHorizontal)) dh = WholeSteps(dh, grow.horizontalStep);
    // The limits come last and win: the final change may be no multiple of the step, or may leave
    // the aspect ratio.
    dv = WithinLimits(height, dv, grow.minHeight, grow.maxHeight);
    dh = WithinLimits(width, dh, grow.minWidth, grow.maxWidth);
    deltas = {0, 0, PinnedAdd16(0, dv), PinnedAdd16(0, dh)};
    // kGrowHeightAround contains the bit of kGrowTopEdge, so growing around the middle needs a
    // test for both of its bits. The same holds for the width.
    MoveEdges(&r.top, &r.bottom, dv, direction & kGrowTopEdge, (direction & kGrowHeightAround) == kGrowHeightAround);
    MoveEdges(&r.left, &r.right, dh, direction & kGrowLeftEdge, (direction & kGrowWidthAround) == kGrowWidthAround);
    *out = r;
}

uint32_t GrowObject(BasicObject* object, const Rect& r) {
    const bool isPlainGroup = ObjClassId(object) == kGrouperClass;
    Part* const main = object->IsKindOf(kDDOClass) ? FindPart(object, kMainPart) : nullptr;
    if (!main && !isPlainGroup && !object->IsKindOf(kCosmeticClass)) {
        DbgMsg(kDWarn) << "what type of object was being grown?!";
        return 0;
    }
    const ObjWatcher lives(object);
    oUpdate(object, 0);
    uint32_t failed;
    if (main) {
        // The main part is sized first, and its old place stands in lastRect when the whole
        // control is then asked to adjust to it.
        const Rect old = main->bounds;
        failed = main->Size(&r, 0);
        gPanelState.lastRect = old;
        if (!failed) failed = object->Size(nullptr, main->partID);
    } else {
        failed = object->Size(&r, 0);
    }
    // Sizing may have deleted the object, which then mustn't be redrawn.
    if (!lives) return kReplyFailed;
    oUpdate(object, 0);
    // The resized bit is set even after a failure, since part of the change may have been made.
    return kReplyResized | (failed ? uint32_t{kReplyFailed} : 0);
}
