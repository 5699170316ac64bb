// Takes splitters away, and puts them in.
#include <vector>

#include "heapobjs/Adoption.h"
#include "heapobjs/Cluster.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/ObjTrees.h"
#include "heapobjs/PanelImages.h"
#include "panes/Pane.h"
#include "panes/PaneHierarchy.h"
#include "panes/PaneMap.h"
#include "panes/PaneObjects.h"
#include "panes/PaneSizing.h"
#include "panes/Splitter.h"

// The field by which a panel or a splitter holds this pane or splitter; null when nothing holds it.
static BasicObject** PlaceOf(const BasicObject* node) {
    if (ObjIsKindOf(node->owner, kClusterClass)) return &static_cast<StdCluster*>(node->owner)->paneHierarchy;
    if (!ObjIsKindOf(node->owner, kSplitterClass)) return nullptr;
    auto* const splitter = static_cast<Splitter*>(node->owner);
    // The owner decides here: a node that isn't the first side gets the field of the second, even
    // if that field holds something else. So the owner and the side must agree before the call.
    return splitter->topOrLeft == node ? &splitter->topOrLeft : &splitter->botOrRight;
}
// Something must hold the old node, since the result of PlaceOf is used unchecked. The old node
// still names its former owner afterwards, so callers then dispose of it or give it another owner.
static void PutInPlaceOf(const BasicObject* old, BasicObject* node) {
    *PlaceOf(old) = node;
    node->owner = old->owner;
}

// False: memory runs out, and nothing has moved.
static bool HasRoomFor(Pane* pane, const std::vector<BasicObject*>& objects) {
    if (!pane->zPlaneList) pane->zPlaneList = NewObjList(pane->heap, 0);
    if (!pane->zPlaneList) return false;
    // The room is made by really inserting the objects, while their old panes still own them.
    // After a failure, deleting at the old count takes the new tail off: with 3 objects before and
    // 2 added, index 3 is deleted twice and 3 remain.
    const int32_t before = pane->zPlaneList->count;
    for (BasicObject* const object : objects) {
        if (!ObjListInsert(&pane->zPlaneList, object, ObjList::kAtEnd)) continue;
        while (pane->zPlaneList->count > before) ObjListDelete(pane->zPlaneList, before);
        return false;
    }
    return true;
}
static constexpr uint32_t kEdges = Pane::kKeepsTop | Pane::kKeepsBottom | Pane::kKeepsLeft | Pane::kKeepsRight;
// These are cleared before a pane gets its new size, since they would have its objects moved or
// scaled along.
static constexpr uint32_t kOfThisSize = kEdges | Pane::kScalesObjects | Pane::kNotScaledWithPanel;

// The list is filled first because only that step can fail without a trace. Then each object goes
// to panel coordinates under its old owner, the pane takes its new size, and each object comes
// back to local coordinates under the new owner. In another order the objects would shift on the
// panel.
static bool JoinInto(Pane* first, const std::vector<Pane*>& others, const Rect& room) {
    std::vector<BasicObject*> objects;
    for (const Pane* const pane : others)
        for (int32_t i = 0; pane->zPlaneList && i < pane->zPlaneList->count; i++)
            if (BasicObject* const object = pane->ObjectAt(i)) objects.push_back(object);
    if (!HasRoomFor(first, objects)) return false;
    for (BasicObject* const object : objects) ObjOffsetByLocalToGlobal(object);
    const uint32_t edges = first->paneFlags & kEdges;
    first->paneFlags &= ~kOfThisSize;
    first->growObj = nullptr;
    first->Size(&room, 0);
    // Only the edges come back. The scaling flags and the object that followed the size stay
    // cleared after a join.
    first->paneFlags |= edges;
    for (BasicObject* const object : objects) {
        object->owner = first;
        ObjOffsetByGlobalToLocal(object);
    }
    // The offsets and the new owners change places that PaneMap may have cached.
    PlacesHaveChanged();
    return true;
}

// Joins all panes below a node; a pane stays as it is. Null when that fails.
static Pane* JoinAllOf(BasicObject* node) {
    if (!node || IsPane(node)) return static_cast<Pane*>(node);
    PaneHWGetAllPanes panes;
    node->VisitPanes(panes);
    // The place is checked before anything moves, as PutInPlaceOf needs it further down.
    if (panes.found.empty() || !PlaceOf(node)) return nullptr;
    Pane* const first = panes.found[0];
    panes.found.erase(panes.found.begin());
    if (!JoinInto(first, panes.found, static_cast<Splitter*>(node)->bounds)) return nullptr;
    *PlaceOf(first) = nullptr;
    // The first pane has left its old field by now, so disposing of the node doesn't take it
    // along. That field had to be cleared before this call, which changes the owner that PlaceOf
    // goes by.
    PutInPlaceOf(node, first);
    DisposeObjectTree(node);
    return first;
}
static uint32_t PanesAreNew(Pane* joined) {
    oUpdate(joined, 0);
    UpdatePanelWindowLimits(joined->heap);
    SetHeapDocMod(joined->heap, kLooksChanged);
    return kReplyLookChanged | kReplyRedrawn;
}
// Everything below the splitter becomes one pane, nested splitters included, and it fills the
// splitter's bounds.
uint32_t RemoveSplitter(Splitter* splitter) {
    Pane* const joined = JoinAllOf(splitter);
    return joined ? PanesAreNew(joined) : uint32_t{kReplyFailed};
}

// What lies along the bar, through others beside it:
//
//     a | b # c | d       b and c, with # between them
static BasicObject* Along(const Splitter* splitter, Splitter::Side side) {
    BasicObject* at = splitter->Child(side);
    // Only bars of the same direction are passed, each time to the side that faces the splitter.
    // From # in the drawing, the first side is the bar between a and b, and its second side is b.
    // A bar of the other direction ends the walk and is returned whole, for JoinAllOf to make one
    // pane of it.
    while (ObjIsKindOf(at, kSplitterClass) && static_cast<Splitter*>(at)->IsVertical() == splitter->IsVertical())
        at = static_cast<Splitter*>(at)->Child(side == Splitter::kTopOrLeft ? Splitter::kBotOrRight
                                                                            : Splitter::kTopOrLeft);
    return at;
}
uint32_t JoinPanesBeside(Splitter* splitter) {
    Pane *const first = PlaceOf(splitter) ? JoinAllOf(Along(splitter, Splitter::kTopOrLeft)) : nullptr,
                *const second = first ? JoinAllOf(Along(splitter, Splitter::kBotOrRight)) : nullptr;
    if (!second) return kReplyFailed;
    Rect room = first->bounds;
    // The union also covers the strip where the bar was.
    DUnionRect(&second->bounds, &room);
    if (!JoinInto(first, {second}, room)) return kReplyFailed;
    // The first side takes the place of the second pane, and the second side that of the bar.
    PutInPlaceOf(second, splitter->topOrLeft);
    // This is read only now, because the line above may have changed it. With just b # c, the
    // second pane was this very field, so it now holds b, and b replaces the bar. With a | b # c |
    // d, the bar of a and b has taken the place of c, and the bar before d moves up with both
    // inside it.
    BasicObject* const rest = splitter->botOrRight;
    PutInPlaceOf(splitter, rest);
    // The sides live on elsewhere in the tree, so the splitter must let go of them before it is
    // disposed of.
    splitter->topOrLeft = splitter->botOrRight = nullptr;
    second->owner = nullptr;
    DisposeObjectTree(second);
    DisposeObjectTree(splitter);
    // The joined pane is larger than the one before, so the bars above it are fitted from the
    // inside out, up to the first owner that is no splitter.
    for (BasicObject* at = first->owner; ObjIsKindOf(at, kSplitterClass); at = at->owner) {
        at->Size(nullptr, 0);
        UpdateSplitterRatio(static_cast<Splitter*>(at));
    }
    return PanesAreNew(first);
}

// Each object goes to the area in which its middle lies.
static bool ShareOutObjects(Pane* pane, Splitter* splitter) {
    // The objects are copied out first, since Adopt takes them from the list that is being read.
    // Going through them in order and adding each at the end keeps which of them covers which.
    std::vector<BasicObject*> objects;
    for (int32_t i = 0; pane->zPlaneList && i < pane->zPlaneList->count; i++)
        if (BasicObject* const object = pane->ObjectAt(i)) objects.push_back(object);
    constexpr int32_t kAmongShown = 1;
    for (BasicObject* const object : objects) {
        Rect place = {};
        object->GetRect(&place, 0);
        ObjLocalToGlobalRect(object, &place);
        BasicObject* const its =
            splitter->PaneAtPoint({int16_t((place.top + place.bottom) / 2), int16_t((place.left + place.right) / 2)});
        // Objects whose middle lies in no area, or still in this pane, stay where they are.
        if (its && its != pane && its->Adopt(object, ObjList::kAtEnd, kAmongShown, nullptr) != kAdopted) return false;
    }
    return true;
}
// Works in two cases. A bar without a first side takes this pane as that side, and gets a new
// second pane if it has none. A bar that brings its own first side replaces the pane, which gives
// its objects away and is disposed of at the end.
uint32_t SplitPane(Pane* pane, Splitter* splitter) {
    if (!PlaceOf(pane) || (splitter->owner && splitter->owner->ReleaseChild(splitter, 3) == kAdoptionFailed))
        return kAdoptionFailed;
    if (!splitter->botOrRight) {
        auto* const second = static_cast<Pane*>(NewObject(pane->heap, 0, kPaneClass));
        if (!second || InitPane(second)) {
            if (second) DisposeObjectTree(second);
            return kAdoptionFailed;
        }
        second->owner = splitter;
        splitter->botOrRight = second;
    }
    // This must come before the pane's owner changes, because PlaceOf finds the field through the
    // owner.
    PutInPlaceOf(pane, splitter);
    const bool stays = !splitter->topOrLeft;
    if (stays) splitter->topOrLeft = pane;
    pane->owner = splitter;

    const uint32_t flags = pane->paneFlags;
    pane->paneFlags &= ~kOfThisSize;  // the objects stay as they are
    pane->growObj = nullptr;
    uint32_t reply = splitter->LayOut(pane->bounds, splitter->BarRect());
    for (BasicObject* const child : {splitter->topOrLeft, splitter->botOrRight}) {
        if (!IsPane(child)) continue;
        auto* const its = static_cast<Pane*>(child);
        constexpr uint32_t kLook = kOfThisSize | Pane::kImageMode;
        // For the pane itself this brings back the flags cleared above; another pane gets them as
        // its own. Sides that are splitters have been skipped.
        its->paneFlags = (its->paneFlags & ~kLook) | (flags & kLook);
        if (its == pane) continue;
        SetPaneColor(its, GetPaneColor(pane));
        int32_t image = pane->image;
        // Each pane disposes of its own picture, so the new one needs a copy. When copying fails
        // it goes without.
        if (image && !QXCopyImage(&image)) SetPaneImage(its, image);
        for (const bool vertical : {false, true})
            reply |= SetPaneScrollbarMode(its, GetPaneScrollbarMode(pane, vertical), vertical);
    }
    if (reply & kReplyFailed || !ShareOutObjects(pane, splitter)) return kAdoptionFailed;
    if (!stays) {
        pane->owner = nullptr;
        DisposeObjectTree(pane);
    }
    UpdateSplitterRatio(splitter);
    oUpdate(splitter, 0);
    return kAdopted;
}
