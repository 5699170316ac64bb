// Shows the user an object on a panel, for example one that a search has found.
#include <vector>

#include "actions/BusyCursor.h"
#include "heapobjs/Above.h"
#include "heapobjs/ConnectorPane.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjRecipe.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/Selection.h"
#include "heapobjs/SuperCluster.h"
#include "panel/PanelOpening.h"
#include "panes/Above.h"
#include "panes/Pane.h"
#include "panes/PaneHierarchy.h"
#include "vi/VI.h"
#include "windows/Windows.h"

// The control that the user sees for an object: it may be wrapped, or a piece that can't be clicked.
static BasicObject* SeenObject(BasicObject* object) {
    if (ObjIsKindOf(object, kFPDCOClass) && static_cast<FPDCO*>(object)->ddo) object = static_cast<FPDCO*>(object)->ddo;
    const auto isPiece = [](const BasicObject* one) {
        return ObjIsKindOf(one, kGrouperClass) &&
               (one->objFlags & kObjNotHit || IsWrapperPartId(static_cast<const Part*>(one)->partID));
    };
    while (isPiece(object) && ObjIsKindOf(object->owner, kDDOClass)) object = object->owner;
    return object;
}
// Shows the array elements in which the object lies, from the outside in: place has the indices in that order,
// beginning with the control that has the value.
static void GoToElements(BasicObject* object, ObjRecipe& place, const ObjWatcher& lives) {
    if (object->owner && !object->IsKindOf(kFPDCOClass)) GoToElements(object->owner, place, lives);
    if (!lives || place.indices.empty()) return;
    const TDImpPtr type = ObjGetTDR(object);
    if (!object->IsKindOf(kClusterClass))
        object->LocateObject(place);
    else if (type.IsCluster() || type.IsMeasureData())  // all elements of a cluster are visible
        place.indices.erase(place.indices.begin());
}
// Scrolls the panes around an object from the inside out, since each must show the object where the inner ones have put
// it.
static void BringIntoView(BasicObject* object) {
    const ObjWatcher lives(object);  // programs are told of new pages, and may close the panel
    for (BasicObject* at = object->owner; lives && at; at = at->owner) {
        if (ObjClassId(at) == kPageClass) TurnToPage(at);
        if (!lives || !IsPane(at)) continue;
        Rect place = {};
        object->GetRect(&place, 2);
        ObjLocalToGlobalRect(object, &place);
        GlobalRectToCoordSystem({at->heap, at}, &place, &place);
        RevealPaneRect(static_cast<Pane*>(at), place);
    }
}

// Finds objects that don't belong on the panel of a control, which should have only that control.
static std::vector<BasicObject*> OthersOnPanel(const BasicObject* panel) {
    std::vector<BasicObject*> others;
    const VirtualInstrument* const vi = HeapGetVI(panel->heap);
    const ObjList* const all = static_cast<const SuperCluster*>(panel)->ddoList;
    for (int32_t i = 1; vi && vi->GetKind() == kControlVI && all && i < all->count; i++) {
        BasicObject* const one = all->At(i);
        if (ObjIsKindOf(one, kFPDCOClass) && static_cast<FPDCO*>(one)->ddo)
            others.push_back(static_cast<FPDCO*>(one)->ddo);
    }
    return others;
}
static void Select(BasicObject* object) {
    ObjectHeap* const heap = object->heap;
    RevealRequest request = {object, RevealRequest::kSelect};
    HideHeapSelectionFrames(heap);
    if (ObjClassId(object) == kFrontPanelClass) {
        OHExtension* const extension = HeapExtension(heap);
        for (BasicObject* const one : OthersOnPanel(object))
            if (!extension->selection || ObjListInsert(&extension->selection, one, ObjList::kAtEnd))
                DbgMsg(kDWarn) << "Error backing up object";
    } else if (ObjClassId(object) == kConnectorPaneClass) {
        SelectObjInHeap(heap, object, false);
    } else {
        RevealObj(heap, object, request);
    }
    DrawHeapSelectionFrames(heap);
}

static Rect PlaceInWindow(BasicObject* object) {
    Rect place = {}, icon;
    object->GetRect(&place, 2);
    ObjLocalToGlobalRect(object, &place);
    if (ObjClassId(object) == kConnectorPaneClass) GetIconPaneRect(object->heap, &place, &icon);
    if (ObjClassId(object) != kFrontPanelClass) return place;
    place = {};
    for (BasicObject* const one : OthersOnPanel(object)) {
        const Rect its = PlaceInWindow(one);
        DUnionRect(&its, &place);
    }
    return DEmptyRect(&place) ? HeapWindowRect(object->heap) : place;
}

bool ShowObject(BasicObject* target, uint32_t flags, const ObjRecipe* place) {
    constexpr int32_t kMostPixelsToCloseIn = 8192;
    const OHExtension* const extension = HeapExtension(target->heap);
    BasicObject *const object = SeenObject(target), *const root = extension ? extension->root : nullptr;
    if (!root || (object != root && object != FindConnectorPane(target->heap) && !IsOwnerOf(root, object)))
        return false;
    const ObjWatcher lives(object);
    const bool wasBusy = EditorStillBusy(1);
    if (place) {
        ObjRecipe left = *place;
        BasicObject* const inner = GetWrappedDDO(target);
        GoToElements(inner ? inner : target, left, lives);
    }
    if (lives) BringIntoView(object);
    if (lives && flags & kShowSelected) Select(object);
    if (lives && flags & kShowFlashing) {
        const Rect place = PlaceInWindow(object);
        const uint32_t color = GetObjCanvasColor(object, kCanvasColor);
        WFlashRect(HeapGetWindow(object->heap), &place, color, kMostPixelsToCloseIn);
    }
    EditorStillBusy(wasBusy);
    return true;
}
