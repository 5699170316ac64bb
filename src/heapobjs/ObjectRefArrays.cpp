/*
 * Turns lists of objects into arrays of references for a program that reads a property. Collecting
 * comes first: data controllers are replaced by their controls, groups are opened recursively, and
 * a filter decides which of the remaining objects are listed. GiveObjRefs then checks the type of
 * the program's array, sizes it and fills in one reference for each collected object.
 */
#include "heapobjs/ObjectRefArrays.h"

#include "heapobjs/Above.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/FindPart.h"
#include "panes/Pane.h"
#include "panes/PaneHierarchy.h"
#include "qxrt/Errors.h"
#include "tdcore/TDArray.h"

static bool IsDecoration(const BasicObject* object) {
    return object->Class() && object->Class()->kind == FourCC("COSM");
}
bool IsTableLabel(const BasicObject* object) {
    constexpr int32_t kTableClass = 92;
    return ObjClassId(object) == kLabelClass && static_cast<const Part*>(object)->partID == kTextPart &&
           object->owner && ObjClassId(object->owner) == kTableClass;
}
static bool IsListed(const BasicObject* object, ListedObjects which, bool withoutTableLabels) {
    // The three filters return directly, so withoutTableLabels has an effect only with kAll.
    switch (which) {
        case ListedObjects::kSubPanels:
            return ObjClassId(object) == kSubPanelClass;
        case ListedObjects::kDecorations:
            return IsDecoration(object);
        case ListedObjects::kNoDecorations:
            return !IsDecoration(object);
        case ListedObjects::kAll:
            break;
    }
    return !withoutTableLabels || !IsTableLabel(object);
}

static void Collect(BasicObject* object, ListedObjects which, bool withoutTableLabels,
                    std::vector<BasicObject*>* found) {
    // This replacement must precede the other tests, because the class that matters is that of the
    // control. A controller without a control adds nothing.
    if (ObjClassId(object) == kFPDCOClass) object = static_cast<FPDCO*>(object)->ddo;
    // A group isn't listed itself, only what is in it, at any depth. The request to leave out
    // table labels isn't passed on to its parts.
    if (object && ObjClassId(object) == kGrouperClass)
        static_cast<const Grouper*>(object)->ForEachPart(
            [&](BasicObject* part) { Collect(part, which, false, found); });
    else if (object && IsListed(object, which, withoutTableLabels))
        found->push_back(object);
}
void CollectObjects(const ObjList* list, ListedObjects which, std::vector<BasicObject*>* found,
                    bool withoutTableLabels) {
    // A null list adds nothing and null entries are skipped. Results are appended, so what the
    // vector already holds stays.
    for (int32_t i = 0; list && i < list->count; i++)
        if (BasicObject* const object = list->At(i)) Collect(object, which, withoutTableLabels, found);
}
void CollectPanelObjects(const ObjectHeap* heap, ListedObjects which, std::vector<BasicObject*>* found) {
    PaneHWGetAllPanes panes;
    panes.Walk(heap);
    for (const Pane* const pane : panes.found) CollectObjects(pane->zPlaneList, which, found);
}

// Nested type definitions are all removed. If one lacks its control part, the result is null.
BasicObject* WithoutTypeDef(BasicObject* object) {
    while (ObjIsKindOf(object, kTypeDefClass)) object = FindPart(object, kTypeDefControlPart);
    return object;
}

uint32_t GiveObjRefs(const std::vector<BasicObject*>& objects, PropCall& call, int32_t subType, int32_t index) {
    if (!call.IsRead()) return call.Fail(kErrReadOnly);
    // Without a place for the result, this succeeds and makes no references.
    if (!call.prop->data) return 0;
    const TDImpPtr& given = call.prop->type;
    // References take 4 bytes each, so only one-dimensional arrays with elements of that size fit.
    // A missing type isn't refused.
    const bool fits = given.IsArray() && given.NumDims() == 1 && GetEltTDRFromContainer(given).DataSize() == 4;
    if (given && !fits) return call.Fail(kErrBadArg);
    const QXDataPtr array{GetInt32ArrayTDR(), call.prop->data};
    MgErr err = array.type ? QXDataPtr(array).SetArraySize(int32_t(objects.size())) : MgErr{kErrBadArg};
    for (size_t i = 0; !err && i < objects.size(); i++) {
        // The address is taken from the handle anew for each element, so it stays right if the
        // block has moved. The 1 skips the 32-bit length before the elements: element 2 lies at
        // byte 12.
        auto* const refnums = reinterpret_cast<uint32_t*>(**static_cast<UHandle*>(call.prop->data)) + 1;
        refnums[i] = 0;
        if (objects[i]) err = GetObjRefnum(objects[i], subType, index, 0, call.objRef, &refnums[i]);
    }
    if (!err) return 0;
    // One failure empties the whole array, so the program doesn't get a partly filled list.
    QXDataPtr(array).SetArraySize(0);
    return call.Fail(err);
}
uint32_t ListedObjectsProperty(const ObjList* list, ListedObjects which, PropCall& call) {
    std::vector<BasicObject*> found;
    CollectObjects(list, which, &found);
    return GiveObjRefs(found, call);
}
