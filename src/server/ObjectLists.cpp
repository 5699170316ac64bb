#include "server/ObjectLists.h"

#include <new>

#include "controls/Cluster.h"
#include "editor/osupport.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/Pane.h"
#include "heapobjs/PropCall.h"
#include "mgcore/MemoryManager.h"
#include "server/ObjectRefs.h"

namespace {

enum Wanted { kEverything, kControls, kDecorations, kSubPanels };

struct Collection {
    const Wanted wanted;
    const QXObjRef* const through;
    ObjRefnums* const refs;
};

}  // namespace

static bool IsWanted(const BasicObject* object, Wanted wanted) {
    const HeapClass* const its = object->Class();
    const bool isDecoration = its && its->kind == FourCC("COSM");
    switch (wanted) {
        case kControls:
            return !isDecoration;
        case kDecorations:
            return isDecoration;
        case kSubPanels:
            return object->IsKindOf(kSubPanelClass);
        case kEverything:
            break;
    }
    return true;
}
static MgErr AppendRef(BasicObject* object, const Collection& to) {
    if (ObjIsKindOf(object, kTypeDefClass)) object = FindPart(object, kTypeDefControlPart);
    uint32_t refnum = 0;
    if (!object) return kErrNone;
    if (const MgErr err = GetObjRefnum(object, 0, -1, 0, to.through, &refnum)) return err;
    to.refs->push_back(refnum);
    return kErrNone;
}
static MgErr AppendListRefs(const ObjList* objects, const BasicObject* owner, const Collection& to) try {
    for (int32_t i = 0; objects && i < objects->count; i++) {
        BasicObject* const one = objects->At(i);
        BasicObject* const object = ObjIsKindOf(one, kFPDCOClass) ? static_cast<FPDCO*>(one)->ddo : one;
        if (!object || (owner && one->owner != owner)) continue;  // a group in itself has no end
        MgErr err = kErrNone;
        if (ObjClassId(object) == kGrouperClass)
            err = AppendListRefs(static_cast<Grouper*>(object)->partsList, object, to);
        else if (IsWanted(object, to.wanted))
            err = AppendRef(object, to);
        if (err) return err;
    }
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

MgErr GetRefArrayOfListObjects(const ObjList* objects, const QXObjRef* through, ObjRefnums* refs) {
    return AppendListRefs(objects, nullptr, {kEverything, through, refs});
}
MgErr GetRefArrayOfListControls(const ObjList* objects, const QXObjRef* through, ObjRefnums* refs) {
    return AppendListRefs(objects, nullptr, {kControls, through, refs});
}
MgErr GetRefArrayOfListDecorations(const ObjList* objects, const QXObjRef* through, ObjRefnums* refs) {
    return AppendListRefs(objects, nullptr, {kDecorations, through, refs});
}

// Subpanels have no values: they are none of the elements.
MgErr GetRefArrayOfControls(const StdCluster* cluster, const QXObjRef* through, ObjRefnums* refs) {
    if (const MgErr err = GetRefArrayOfListControls(cluster->ddoList, through, refs)) return err;
    PaneHWGetRefArrayOfSubPanelControls subPanels(through);
    if (cluster->paneHierarchy && cluster->paneHierarchy->owner == cluster)
        cluster->paneHierarchy->VisitPanes(subPanels);
    refs->insert(refs->end(), subPanels.refs.begin(), subPanels.refs.end());
    return subPanels.error;
}

void PaneHWGetRefArrayOfObjects::VisitPane(Pane& pane) {
    if (!error) error = GetRefArrayOfListObjects(pane.zPlaneList, through, &refs);
}
void PaneHWGetRefArrayOfDecorations::VisitPane(Pane& pane) {
    if (!error) error = GetRefArrayOfListDecorations(pane.zPlaneList, through, &refs);
}
void PaneHWGetRefArrayOfSubPanelControls::VisitPane(Pane& pane) {
    if (!error) error = AppendListRefs(pane.zPlaneList, nullptr, {kSubPanels, through, &refs});
}

// An array: how many, and the references.
uint32_t GiveRefs(PropCall& call, const ObjRefnums& refs, MgErr err) {
    if (err) return call.Fail(err);
    if (!call.prop->data) return 0;
    std::vector<uint32_t> bytes = {uint32_t(refs.size())};
    bytes.insert(bytes.end(), refs.begin(), refs.end());
    return call.Fail(DSSetHandleFromBytes(static_cast<UHandle*>(call.prop->data), bytes.data(), bytes.size() * 4));
}
