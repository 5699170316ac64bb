/*
 * Keeps the list of selected objects of each heap, draws the moving dashed frames around them, and
 * reveals objects by showing or selecting them and their owners. The list hangs off the heap's
 * extension, and a flag in its volatile fields tells whether the frames are on the screen.
 * Changing the list does not touch the frames, so a caller must hide them while the old objects
 * are still in the list, and draw them after the change. Heaps with visible frames are also kept
 * in one shared list, which MoveSelectionFrames goes through to advance the dashes.
 */
#include "heapobjs/Selection.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "QXManager/Pens.h"
#include "events/EventRecords.h"
#include "heapobjs/Above.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/Part.h"
#include "vi/VI.h"
#include "windows/PostWork.h"
#include "windows/Windows.h"

// Answers the address of the heap's list pointer, as ObjListInsert needs it, or null when the heap
// has no list. Callers that only read use Selected.
static ObjList** SelectionOf(const ObjectHeap* heap) {
    OHExtension* extension = heap ? HeapExtension(heap) : nullptr;
    return extension && extension->selection ? &extension->selection : nullptr;
}
static ObjList* Selected(const ObjectHeap* heap) {
    ObjList** const list = SelectionOf(heap);
    return list ? *list : nullptr;
}

void EmptyHeapSelection(ObjectHeap* heap) {
    if (ObjList* list = Selected(heap)) list->count = 0;
}
int32_t HeapSelectionCount(const ObjectHeap* heap) {
    const ObjList* list = Selected(heap);
    return list ? list->count : 0;
}
bool HeapSelectionContains(const ObjectHeap* heap, const BasicObject* object) {
    const ObjList* list = Selected(heap);
    return list && ObjListSearch(list, object) >= 0;
}
// Climbs from the object to its outermost owner and stops at the first that is selected. Past the
// last owner the pointer is null, which gives false, as does a null argument.
bool HeapSelectionContainsObjOrOwner(const BasicObject* object) {
    while (object && !HeapSelectionContains(object->heap, object)) object = object->owner;
    return object;
}
bool RemoveFromHeapSelection(ObjectHeap* heap, BasicObject* object) {
    ObjList* list = Selected(heap);
    return list && ObjListRemove(list, object);
}

// Raises the event for a new selection a little later, since programs may do anything in response.
static void TellOfNewSelection(ObjectHeap* heap) {
    if (heap->kind != kPanelHeap || !IsEventRegistered(EventSource(), kSelectionChangeEvent)) return;
    PostWork([heap] {
        // The heap may have been disposed of before the posted work runs.
        if (IsValidObjHeap(heap)) RaiseSelectionChange(heap);
    });
}
uint32_t SetHeapSelectionTo(ObjectHeap* heap, BasicObject* object, bool atFront) {
    ObjList** const list = SelectionOf(heap);
    if (!list) return kReplyFailed;
    TellOfNewSelection(heap);
    (*list)->count = 0;
    // The list has been emptied already, so a failure leaves nothing selected.
    return ObjListInsert(list, object, atFront ? 0 : ObjList::kAtEnd) ? uint32_t{kReplyFailed} : 0;
}
uint32_t AddToHeapSelection(ObjectHeap* heap, BasicObject* object) {
    ObjList** const list = SelectionOf(heap);
    if (!list) return kReplyFailed;
    TellOfNewSelection(heap);
    return ObjListInsert(list, object, ObjList::kAtEnd) ? uint32_t{kReplyFailed} : 0;
}
uint32_t SetHeapSelection(ObjectHeap* heap, BasicObject* object) {
    return SetHeapSelectionTo(heap, object, false);
}
// An object that is not selected replaces the whole selection. One that is selected already can be
// brought to the front, which keeps the others and raises no event. Without toFront, the last in
// the list stays as it is: of three objects, index 2 changes nothing, while index 0 or 1 becomes
// the only one selected.
uint32_t SelectObjInHeap(ObjectHeap* heap, BasicObject* object, bool toFront) {
    ObjList* const list = Selected(heap);
    const int32_t index = list && list->count ? ObjListSearch(list, object) : -1;
    if (index < 0) return SetHeapSelectionTo(heap, object, toFront);
    if (toFront) {
        ObjListBringToFront(list, object);
        return 0;
    }
    return index == list->count - 1 ? 0 : SetHeapSelectionTo(heap, object, false);
}

void SelectObjOrGroup(ObjectHeap* heap, BasicObject* object) {
    BasicObject* selected = object;
    for (BasicObject* outer = object->owner; outer; outer = outer->owner) {
        // The loop goes on after a match, so the outermost group wins when groups are nested.
        if (ObjClassId(outer) == kGrouperClass) selected = outer;
    }
    SetHeapSelection(heap, selected);
}

// Climbs from each selected object through its owners to see whether it meets this one. The list
// is used without a null check; ObjSelect makes sure of it by testing the count first.
static bool ContainsSelected(const BasicObject* object) {
    const ObjList* list = Selected(object->heap);
    for (int32_t i = 0; i < list->count; i++) {
        for (const BasicObject* at = list->At(i); at; at = at->owner) {
            if (at == object) return true;
        }
    }
    return false;
}
// Whether an object is selected, or an owner or a part of it. If an owner is, that is deselected.
static bool IsRelatedToSelection(BasicObject* object) {
    if (HeapSelectionContains(object->heap, object)) return true;
    for (BasicObject* outer = object->owner; outer; outer = outer->owner) {
        if (!HeapSelectionContains(outer->heap, outer)) continue;
        // The frame must go first, since HideObjSelectionFrame does nothing for an object that is
        // no longer in the list.
        HideObjSelectionFrame(outer);
        return RemoveFromHeapSelection(outer->heap, outer);
    }
    return ContainsSelected(object);
}
bool ObjSelect(BasicObject* object, bool onlyIfRelated, bool redraw) {
    constexpr int32_t kStandsForItsOwner = 289, kOwnerOfThat = 202;
    if (ObjClassId(object) == kStandsForItsOwner && object->owner && ObjClassId(object->owner) == kOwnerOfThat)
        object = object->owner;
    // This is more than a test: it may deselect an owner of the object.
    const bool isRelated = HeapSelectionCount(object->heap) && IsRelatedToSelection(object);
    if (!isRelated && onlyIfRelated) return false;
    SelectObjInHeap(object->heap, object, true);
    if (redraw) {
        oUpdate(object, 1);
        DrawHeapSelectionFrames(object->heap);
    }
    return true;
}

// Frames.

void GetSelectionClipRect(ObjectHeap* heap, Rect* out) {
    const OHExtension* extension = HeapExtension(heap);
    if (!out || !extension) return;
    *out = extension->pBounds;
    BasicObject* const root = extension->root;
    if (!root) return;
    // For a panel whose root lies in a pane, the pane's rectangle replaces the extension's bounds.
    if (heap->kind == kPanelHeap && root->owner && ObjClassId(root->owner) == kPaneClass) root->owner->GetRect(out, 2);
    if (HeapGetTop(heap) != heap) ObjLocalToGlobalRect(root, out);
}

static constexpr uint32_t kEraseFrame = 0x20;

// The heaps with visible frames, whose dashes move one pixel at a time. Some may have been disposed of.
static std::vector<ObjectHeap*> gFramedHeaps;
static bool HasFrames(ObjectHeap* heap) {
    // The validity check must come before the heap is used, as gFramedHeaps may still have
    // disposed heaps.
    const VolatileHeapFields* const fields = IsValidObjHeap(heap) ? HeapExtension(heap)->volatileFields : nullptr;
    return fields && fields->framesShow;
}
static uint32_t gDashPhase;
// Each row is the one above moved right by a pixel, which slants the dashes. The byte is doubled
// in 0xF0F0 so that the low eight bits rotate and lose nothing: shift 0 gives 0xF0, shift 1 gives
// 0x78 and shift 5 gives 0x87. Phases that differ by 8 look the same. The caller must destroy the
// pen.
int32_t NewDashPen(uint32_t phase) {
    PenState dashes = {};
    dashes.back = 0xFFFFFF;
    for (uint32_t row = 0; row < 8; row++) {
        const uint32_t shift = (row + phase) % 8;
        dashes.pattern[row] = uint8_t(0xF0F0u >> shift);
    }
    return DNewPen(1, kPenPattern | kPenFore | kPenBack, &dashes);
}
void MoveSelectionFrames(ObjectHeap* heap) {
    // Dead heaps have to leave the list before HeapGetTop is called on the rest.
    std::erase_if(gFramedHeaps, [](ObjectHeap* one) { return !HasFrames(one); });
    const auto its = std::stable_partition(gFramedHeaps.begin(), gFramedHeaps.end(),
                                           [heap](ObjectHeap* one) { return HeapGetTop(one) != heap; });
    // A copy is needed because DrawHeapSelectionFrames adds heaps to gFramedHeaps again, which
    // would upset a loop over that vector.
    const std::vector<ObjectHeap*> framed(its, gFramedHeaps.end());
    gFramedHeaps.erase(its, gFramedHeaps.end());
    gDashPhase++;
    for (ObjectHeap* const one : framed) {
        // While this flag is set, DrawHeapSelectionFrames returns without drawing.
        HeapExtension(one)->volatileFields->framesShow = false;
        DrawHeapSelectionFrames(one);
    }
}

// Mode 0 draws the outlines and kEraseFrame removes them. Callers must have checked that the
// selection is not empty, since the list may be null otherwise.
static void FrameSelected(ObjectHeap* heap, uint32_t mode) {
    const ObjList* list = Selected(heap);
    for (int32_t i = 0; i < list->count; i++) {
        BasicObject* object = list->At(i);
        ObjCoordSystemScope port(object, kKeepClip);
        object->DrawOutline({}, mode);
    }
}
void DrawHeapSelectionFrames(ObjectHeap* heap) {
    if (!IsValidObjHeap(heap) || !HeapSelectionCount(heap)) return;
    const VirtualInstrument* vi = HeapGetVI(heap);
    const WindHandle window = HeapGetWindow(heap);
    VolatileHeapFields* const fields = HeapExtension(heap)->volatileFields;
    if (!window || !WIsVisible(window) || !fields || fields->framesShow || (vi && vi->GetKind() == kClipboardVI))
        return;
    constexpr uint32_t kStepMs = 125;
    fields->framesShow = true;
    // The heap may be in the list still from an earlier drawing, and must not be there twice.
    if (std::find(gFramedHeaps.begin(), gFramedHeaps.end(), heap) == gFramedHeaps.end()) gFramedHeaps.push_back(heap);
    Rect clip;
    GetSelectionClipRect(heap, &clip);
    WSetupSave setup;
    WSetup(window, &setup);
    WClipSave before;
    WLimitClip(&clip, &before);
    {
        const PenScope saved;
        const int32_t pen = NewDashPen(gDashPhase);
        DSelectPen(pen, 0, 0xFFFFFF);
        FrameSelected(heap, 0);
        // The dashed pen is deselected before it is destroyed.
        DSelectNormPen(0, 0xFFFFFF);
        DDestroyPen(pen);
    }
    WRestoreClip(&before);
    WRestore(&setup);
    WStartTimer(window, kStepMs, kSelectionTimer);
}
bool HideHeapSelectionFrames(ObjectHeap* heap) {
    VolatileHeapFields* const fields = heap ? HeapExtension(heap)->volatileFields : nullptr;
    if (!fields || !fields->framesShow) return false;
    if (!HeapSelectionCount(heap)) return true;
    // The outlines are erased from the current list, so this has to run before objects are taken
    // out of it.
    fields->framesShow = false;
    FrameSelected(heap, kEraseFrame);
    return true;
}
// Erases one outline and leaves framesShow set, because the frames of the other selected objects
// stay.
bool HideObjSelectionFrame(BasicObject* object) {
    const VolatileHeapFields* const fields = HeapExtension(object->heap)->volatileFields;
    if (!fields || !fields->framesShow || !HeapSelectionContains(object->heap, object)) return false;
    ObjCoordSystemScope port(object, kKeepClip);
    object->DrawOutline({}, kEraseFrame);
    return true;
}

// Revealing.

static bool IsContainer(const BasicObject* object) {
    const int32_t id = ObjClassId(object);
    return id == kArrayClass || id == kClusterClass || id == kGrouperClass || id == kMeasurementClass ||
           id == kPaneClass;
}
// Works from the outermost owner inwards by calling itself for the owner first, so that owners are
// dealt with before what they contain. The request is shared by all these calls.
void RevealObj(ObjectHeap* heap, BasicObject* object, RevealRequest& request) {
    constexpr int32_t kNeverShown = 310;
    if (!object || !object->owner || object->IsKindOf(kNeverShown) || ObjClassId(object) == kFPDCOClass) return;
    BasicObject* const owner = object->owner;
    const bool standsForOwner = object->objFlags & kObjNotHit;
    const uint32_t flags = request.flags;
    // With kSelectOwners, owners lose both flags and are only shown. An object that stands for its
    // owner passes the flags on unchanged, so that the owner is selected in its place.
    if (!standsForOwner && flags & RevealRequest::kSelectOwners)
        request.flags &= ~uint32_t{RevealRequest::kSelect | RevealRequest::kSelectOwners};
    RevealObj(heap, owner, request);
    // The calls for the owners may have seen fewer flags; this puts back those for this object.
    request.flags = flags;

    const bool selects = flags & RevealRequest::kSelect;
    const bool canShow = object->IsKindOf(kCosmeticClass) || object->IsKindOf(kDDOClass);
    const bool isMember = ObjClassId(owner) == kArrayClass || ObjClassId(owner) == kClusterClass;
    const bool isName = ObjClassId(object) == kLabelClass && static_cast<Part*>(object)->partID == kLabelPart;
    if (isMember && (isName || standsForOwner)) {
        if (selects) SetHeapSelection(heap, owner);
        if (selects || !canShow) return;
    }
    if (ObjIsHidden(object, true) && canShow) {
        object->objFlags &= ~kObjHidden;
        oUpdate(object, 1);
        return;
    }
    if (!selects || standsForOwner) return;
    // An ordinary object is selected with its outermost group. A container is selected only when
    // it is the target, or when the target is its owner of class kFPDCOClass, so containers met on
    // the way to the target stay unselected.
    if (!IsContainer(object))
        SelectObjOrGroup(heap, object);
    else if (object == request.target || (owner == request.target && ObjClassId(owner) == kFPDCOClass))
        SetHeapSelection(heap, object);
}
