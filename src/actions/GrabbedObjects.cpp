/*
 * Moves an object on its panel or to another pane, and copies one to a pane, both with a backup
 * for undo. A move is described by two Spots, the old and the new one, and PutAt carries out
 * either. A copy has no earlier state to return to, so LayCopy makes it and TakeAway removes it in
 * turn. Callers give corners in global coordinates; they are converted once, before anything is
 * changed or recorded.
 */
#include "actions/GrabbedObjects.h"

#include "heapobjs/Adoption.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/KeptObjects.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjTrees.h"
#include "heapobjs/PreserveData.h"
#include "heapobjs/SuperCluster.h"
#include "panel/ObjectClipboard.h"
#include "panes/PaneHierarchy.h"
#include "typedesc/InstrTypes.h"
#include "undo/StateBackup.h"
#include "vi/VI.h"
#include "vi/VISettings.h"

namespace {

struct Spot {              // the place of an object
    uint32_t pane = 0;     // the pane's UID; 0: the object lies inside another one
    int32_t depth = 0;     // the number of objects in front of it
    int32_t v = 0, h = 0;  // its corner, in its own coordinates
    bool operator==(const Spot&) const = default;
};

}  // namespace

static Rect OwnOutline(BasicObject* object) {
    constexpr int32_t kWhatShows = 3;
    Rect outline = {};
    object->GetRect(&outline, kWhatShows);
    return outline;
}
Rect GetObjOutline(BasicObject* object) {
    Rect outline = OwnOutline(object);
    ObjLocalToGlobalRect(object, &outline);
    return outline;
}

static BasicObject* OnPane(BasicObject* object) {  // the object itself, or its controller, which is in the pane's list
    return ObjIsKindOf(object->owner, kFPDCOClass) ? object->owner : object;
}
static Pane* PaneOf(BasicObject* object) {  // null when the object doesn't lie directly on the panel
    BasicObject* const owner = OnPane(object)->owner;
    return owner && IsPanelPane(owner) ? static_cast<Pane*>(owner) : nullptr;
}
static Spot SpotOf(BasicObject* object) {
    const Rect outline = OwnOutline(object);
    const Pane* const pane = PaneOf(object);
    // The pane's list holds the controller, if there is one, so that is what the search needs,
    // while the corner is the object's own.
    return {pane ? pane->uid : 0, pane ? ObjListSearch(pane->zPlaneList, OnPane(object)) : 0, outline.top,
            outline.left};
}
static uint32_t PutAt(BasicObject* object, const Spot& spot) {
    const Pane* const pane = PaneOf(object);
    oUpdate(object, 0);
    // The depth counts only when the pane changes. Within the same pane, the object keeps its
    // place in the list.
    if (pane && spot.pane && spot.pane != pane->uid) {
        BasicObject* const other = HeapUIDToObj(object->heap, spot.pane);
        if (!IsPane(other) || other->Adopt(object, spot.depth, SuperCluster::kAmongShown, nullptr) != kAdopted)
            return kReplyFailed;
    }
    // Measured after the adoption, because the distance must start from where the object lies now:
    // from top 25 to a wanted 40, it moves by 15.
    const Rect now = OwnOutline(object);
    const Point by = {int16_t(spot.v - now.top), int16_t(spot.h - now.left)};
    if (object->OffsetBy(by) & kReplyFailed) return kReplyFailed;
    if (!pane && ObjIsKindOf(object->owner, kGrouperClass)) object->owner->Size(nullptr, 0);
    oUpdate(object, 0);
    return 0;
}

uint32_t MoveObjectTo(BasicObject* object, Pane* pane, Point corner) {
    Spot spot = SpotOf(object);
    // An object inside another one never changes panes here, even if a pane is given; it just
    // moves within its owner.
    if (pane && PaneOf(object) && PaneOf(object) != pane) {
        pane->GlobalToLocal(&corner);
        pane->ParentPointToObjCoords(&corner);
        spot.pane = pane->uid;
        spot.depth = 0;
    } else {
        object->GlobalToLocal(&corner);
    }
    spot.v = corner.v;
    spot.h = corner.h;
    // The backup can outlive the object, so it holds no bare pointer. Once the object is gone, get
    // answers an empty Spot, and set does nothing and reports no failure.
    const KeptObject kept(object);
    const auto get = [kept] { return kept.Get() ? SpotOf(kept.Get()) : Spot(); };
    const auto set = [kept](const Spot& to) { return kept.Get() ? PutAt(kept.Get(), to) : 0; };
    uint32_t reply = 0;
    ChangeWithBackup(HeapGetVI(object->heap), get, set, [&] { reply = set(spot); });
    return reply;
}

// Copies.

static void TakeAway(BasicObject* object) {
    BasicObject* const its = OnPane(object);
    BasicObject* const root = HeapExtension(object->heap)->root;
    oUpdate(object, 0);
    // Must come before the release and the disposal, while the tree still exists and has its
    // owner.
    if (ObjIsKindOf(root, kFrontPanelClass)) RemoveFPDCOsIn(static_cast<SuperCluster*>(root), its);
    if (its->owner) its->owner->ReleaseChild(its, SuperCluster::kAmongShown);
    DisposeObjectTree(its);
}
static BasicObject* LayCopy(BasicObject* source, Pane* pane, Point corner) {
    VirtualInstrument* const vi = HeapGetVI(pane->heap);
    if (!vi || (!gTypeManager->HasInstrTypeRec(vi->Settings()) && gTypeManager->NewInstrTypeRec(vi->Settings())))
        return nullptr;
    BasicObject* const copy = CopyObjectTree(pane->heap, source);
    if (!copy) return nullptr;
    if (pane->AdoptAndAttach(copy, ObjList::kAtEnd) != kAdopted) {
        // Not adopted yet, so disposing of the tree is enough. After the adoption, TakeAway has to
        // detach it first.
        DisposeObjectTree(copy);
        return nullptr;
    }
    // The copy is already on this pane, so PutAt merely shifts it, and the depth 0 has no effect.
    // If any of these steps fails, the whole copy is removed.
    if (PutAt(copy, {pane->uid, 0, corner.v, corner.h}) || PreserveData(vi) || CopyPanelValue(source, copy, false) ||
        CopyHotKey({source}, copy, false)) {
        TakeAway(copy);
        return nullptr;
    }
    oUpdate(copy, 0);
    return copy;
}
BasicObject* CopyObjectTo(BasicObject* source, Pane* pane, Point corner) {
    pane->GlobalToLocal(&corner);
    pane->ParentPointToObjCoords(&corner);
    BasicObject* const made = LayCopy(source, pane, corner);
    if (!made) return nullptr;
    // Each call reverses the last one: it removes the copy if it exists, and otherwise lays a new
    // one, provided that the source and the pane still exist. The new one is another object, made
    // from the source as it is then, so the pointer returned below doesn't outlast an undo.
    const auto exchange = [copy = KeptObject(made), from = KeptObject(source), on = KeptObject(pane),
                           corner]() mutable {
        if (BasicObject* const its = copy.Get()) {
            TakeAway(its);
            copy = KeptObject();
        } else if (from.Get() && on.Get()) {
            copy = KeptObject(LayCopy(from.Get(), static_cast<Pane*>(on.Get()), corner));
        }
    };
    BkUpOther(HeapGetVI(pane->heap), exchange);
    return made;
}
