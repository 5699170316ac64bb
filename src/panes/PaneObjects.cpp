/*
 * Finds the objects of a pane in its list, changes their order there, and gives new panes their
 * parts. Callers may name an inner object, such as a control inside its data controller;
 * PlaceAmongObjects climbs to the wrapper that is in the list. Index 0 is the front. Both ways to
 * reorder, by refnums and by selection, end in Reorder for each object, and they mark the panel as
 * changed only if something moved. InitPane builds a pane from its template, or through MakeParts
 * when that brings no content.
 */
#include "panes/PaneObjects.h"

#include <vector>

#include "QXManager/Colors.h"
#include "QXManager/Fonts.h"
#include "QXManager/TextRecord.h"
#include "heapobjs/Above.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/Label.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjList.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PanelImages.h"
#include "heapobjs/PropCall.h"
#include "panes/Pane.h"
#include "panes/PaneHierarchy.h"
#include "qxrt/Errors.h"

BasicObject* SubPanelInGroup(const BasicObject* group) {
    if (!group || ObjClassId(group) != kGrouperClass) return nullptr;
    const ObjList* const parts = static_cast<const Grouper*>(group)->partsList;
    // A group with two or more parts is an ordinary group, even if a subpanel is among them.
    BasicObject* part = parts && parts->count == 1 ? parts->At(0) : nullptr;
    if (ObjIsKindOf(part, kFPDCOClass)) part = static_cast<FPDCO*>(part)->ddo;
    return part && ObjClassId(part) == kSubPanelClass ? part : nullptr;
}
BasicObject* GetSizedContent(BasicObject* object) {
    BasicObject* const wrapped = GetWrappedDDO(object);
    return wrapped ? wrapped : SubPanelInGroup(object);
}

int32_t PlaceAmongObjects(const BasicObject* container, const ObjList* list, const BasicObject* object) {
    const auto isWrapper = [](const BasicObject* one) {
        return ObjIsKindOf(one, kFPDCOClass) || ObjClassId(one) == kTypeDefClass || SubPanelInGroup(one);
    };
    while (object->owner && isWrapper(object->owner)) object = object->owner;
    // An object inside something that is no wrapper, such as an ordinary group, ends with another
    // owner than the container and gives -1.
    return object->owner == container && list ? ObjListSearch(list, object) : -1;
}

// Labels that are attached to an object don't count as a step.
static bool Reorder(ObjList** list, int32_t from, int32_t mode) {
    // Towards the front means towards 0. With an attached label at 2, moving the object at 3
    // forward tries 2, skips it and goes to 1. If only labels lie ahead, the target runs past the
    // end of the list and nothing moves.
    const int32_t last = (*list)->count - 1, step = mode == kToFront || mode == kForward ? -1 : 1;
    int32_t to = mode == kToFront ? 0 : mode == kToBack ? last : from + step;
    while (to >= 0 && to <= last && (mode == kForward || mode == kBackward) &&
           ObjClassId((*list)->At(to)) == kAttachmentClass)
        to += step;
    if (to < 0 || to > last || to == from) return false;
    BasicObject* const moved = ObjListDelete(*list, from);
    // The target also fits the shortened list: of 5 objects the last place is 4, and after the
    // deletion 4 is just behind the remaining ones.
    ObjListInsert(list, moved, to);  // can't fail: there is room
    oUpdate(moved, 0);
    return true;
}
uint32_t ReorderObjects(BasicObject* container, ObjList** list, MethodCall& call) {
    const auto parameter = [&call](int32_t i) {
        const bool isThere = i < call.count && call.parameters[i].type && call.parameters[i].data;
        return isThere ? QXDataPtr{call.parameters[i].type, call.parameters[i].data} : QXDataPtr{};
    };
    const QXDataPtr refnums = parameter(1), how = parameter(2);
    const int32_t mode = how.data ? how.GetInt32() : int32_t{kToFront};
    if (!refnums.data) return 0;
    if (!refnums.type.IsArray()) return call.Fail(kErrBadArg);
    if (mode < kToFront || mode > kToBack) return call.Fail(kErrBadMethodArg);
    std::vector<const BasicObject*> objects;
    // All refnums are checked before the first move.
    for (int32_t i = 0; i < refnums.ArrayElementCount(); i++) {
        const BasicObject* const object = ObjectOfRefnum(uint32_t(refnums.Element(i).GetInt32()));
        if (!object) return call.Fail(kErrNoObject);
        if (PlaceAmongObjects(container, *list, object) < 0) return call.Fail(kErrNotOnPane);
        objects.push_back(object);
    }
    bool anyMoved = false;
    // The place is looked up anew each time, as earlier moves shift the others. Bringing A and B
    // of the list X, A, B to the front gives A, X, B and then B, A, X, so the last one given ends
    // on top.
    for (const BasicObject* const object : objects)
        anyMoved |= Reorder(list, PlaceAmongObjects(container, *list, object), mode);
    if (!anyMoved) return 0;
    SetHeapDocMod(container->heap, kObjMovedMod);
    return kReplyRedrawn;
}

uint32_t ReorderSelectedObjects(ObjectHeap* panel, ReorderMode mode) {
    bool anyMoved = false;
    const ObjList* const selection = HeapExtension(panel)->selection;
    for (int32_t i = 0; selection && i < selection->count; i++) {
        Pane* const pane = FindOwningPane(selection->At(i));
        const int32_t place = pane ? PlaceAmongObjects(pane, pane->zPlaneList, selection->At(i)) : -1;
        // Selected objects that no pane has in its list are passed over, and the comparison also
        // keeps a null pane from being used.
        anyMoved |= place >= 0 && Reorder(&pane->zPlaneList, place, mode);
    }
    if (!anyMoved) return 0;
    SetHeapDocMod(panel, kObjMovedMod);
    return kReplyRedrawn;
}

// New panes.

// What all panes have: the content, the bars with the box between them, which are hidden at first, and a name.
static bool MakeParts(Pane* pane) {
    constexpr int32_t kPlainGround = 365;
    static constexpr uint8_t kName[] = {'P', 'a', 'n', 'e'};
    if (!pane->partsList) pane->partsList = NewObjList(pane->heap, 0);
    // The name comes last, so leaving early without fonts skips nothing else.
    for (const int16_t id : {kContentPart, kVerticalBarPart, kHorizontalBarPart, kInnerFramePart, kLabelPart}) {
        const bool isName = id == kLabelPart;
        if (isName && gStandardFonts.application < 0) return true;  // without fonts nobody sees any texts
        auto* const part = static_cast<Cosmetic*>(NewObject(pane->heap, 0, isName ? kLabelClass : kCosmeticClass));
        if (!part || !pane->partsList || ObjListInsert(&pane->partsList, part, ObjList::kAtEnd)) return false;
        part->owner = pane;
        part->partID = id;
        // A first size only; InitPane has the pane sized after this.
        part->bounds = {0, 0, 100, 100};
        part->fgColor = part->bgColor = kNoColor;
        if (id != kContentPart) part->objFlags |= kObjHidden;
        if (!isName) part->image = GetPanelImage(kPlainGround);
        if (isName)
            static_cast<Label*>(part)->textRec =
                TNew(&part->bounds, 0, kName, sizeof kName, gStandardFonts.application, 0, kNoColor);
    }
    return true;
}
MgErr InitPane(Pane* pane) {
    constexpr int16_t kTemplate = 21850;
    pane->minPaneSize = {1, 1};
    if (!pane->zPlaneList) pane->zPlaneList = NewObjList(pane->heap, 0);
    if (!pane->zPlaneList || !pane->Init({}, kTemplate) || (!pane->Content() && !MakeParts(pane))) return kErrNoMemory;
    // The single | has both calls made, even if the first one fails.
    return (pane->UpdateSystemScrollbarSize() | pane->Size(nullptr, 0)) & kReplyFailed ? MgErr{kErrNoMemory} : kErrNone;
}
