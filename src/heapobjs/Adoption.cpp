#include "heapobjs/Adoption.h"

#include "heapobjs/Cluster.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectQueries.h"
#include "panes/Pane.h"
#include "panes/PaneHierarchy.h"
#include "vi/FPDCODataInterface.h"
#include "vi/VI.h"

bool IsOfSameHeap(const BasicObject* adopter, const BasicObject* child) {
    if (child->heap == adopter->heap) return true;
    DbgMsg(kDWarn) << "an object of another heap can't come to " << FormatHeapObj(adopter) << ": "
                   << FormatHeapObj(child);
    return false;
}

// Gives a controller its values, in front of those of the later controls: both lists have the same order.
static MgErr GiveDataBefore(FPDCO* controller, int32_t index) {
    VirtualInstrument* const vi = HeapGetVI(controller->heap);
    if (!vi || index >= vi->FPData().GetCount()) return controller->ShareData();
    const MgErr err = controller->AllocData();
    return err || !controller->data ? err : vi->FPData().InsertDCO(index, controller->data);
}
uint32_t EnsureFPDCO(StdCluster* panel, BasicObject* control, int32_t place, FPDCO** out, bool takeOut) {
    auto* controller = ObjIsKindOf(control->owner, kFPDCOClass) ? static_cast<FPDCO*>(control->owner) : nullptr;
    if (controller && takeOut && controller->owner && controller->owner->ReleaseChild(controller, 3) == kAdoptionFailed)
        return kAdoptionFailed;
    if (!controller) {
        controller = static_cast<FPDCO*>(NewObject(panel->heap, 0, kFPDCOClass));
        if (!controller || !controller->BindDDO(control)) return kAdoptionFailed;
    }
    *out = controller;
    if (!panel->ddoList) panel->ddoList = NewObjList(panel->heap, 0);
    if (!panel->ddoList) return kAdoptionFailed;
    if (ObjListSearch(panel->ddoList, controller) >= 0) return kAdopted;
    const bool isLast = place >= panel->ddoList->count;
    if (ObjListInsert(&panel->ddoList, controller, place)) return kAdoptionFailed;
    const MgErr err = isLast ? controller->ShareData() : GiveDataBefore(controller, controller->GetDCOIndex());
    return err ? kAdoptionFailed : kAdopted;
}

static uint32_t ReportStranger(const BasicObject* object) {
    DbgMsg(kDWarn) << "AdoptGrouperToSupC: incorrect owner of object " << FormatHeapObj(object);
    return 0;
}
// Replaces a control in the list by its controller. A subpanel needs none, since it has no value.
static uint32_t AdoptMember(StdCluster* panel, BasicObject* container, ObjList* members, int32_t index) {
    BasicObject* const member = members->At(index);
    if (!member) return kAdopted;
    const bool isController = ObjClassId(member) == kFPDCOClass;
    if (ObjClassId(member) == kGrouperClass) {
        member->owner = container;
        return AdoptGrouperToSupC(panel, static_cast<Grouper*>(member));
    }
    if (!isController && (!member->IsKindOf(kDDOClass) || ObjClassId(member) == kSubPanelClass)) return kAdopted;
    if (member->owner != container) return ReportStranger(member);
    BasicObject* const control = isController ? static_cast<FPDCO*>(member)->ddo : member;
    FPDCO* controller = nullptr;
    if (!control) return kAdoptionFailed;
    const uint32_t result = EnsureFPDCO(panel, control, ObjList::kAtEnd, &controller, false);
    if (result == kAdoptionFailed) return result;
    if (isController) {
        if (controller == member) return result;
        DbgMsg(kDWarn) << "AdoptGrouperToSupC: invalid object";
        return kAdoptionFailed;
    }
    controller->objFlags |= kObjTypeChanged;
    controller->owner = container;
    control->owner = controller;
    members->SetAt(index, controller);
    return result;
}
static uint32_t AdoptMembers(StdCluster* panel, BasicObject* container, ObjList* members) {
    uint32_t result = kAdopted;
    const int32_t count = members ? members->count : 0;
    for (int32_t i = 0; i < count && result == kAdopted; i++) result = AdoptMember(panel, container, members, i);
    return result;
}
uint32_t AdoptGrouperToSupC(StdCluster* panel, Grouper* group) {
    if (const uint32_t result = AdoptMembers(panel, group, group->partsList); result != kAdopted) return result;
    return group->Size(nullptr, 0) ? kAdoptionFailed : kAdopted;
}
uint32_t AdoptPanesToSupC(StdCluster* panel, BasicObject* panes) {
    PaneHWGetAllPanes all;
    panes->VisitPanes(all);
    uint32_t result = kAdopted;
    for (size_t i = 0; i < all.found.size() && result == kAdopted; i++)
        result = AdoptMembers(panel, all.found[i], all.found[i]->zPlaneList);
    return result;
}

void RemoveFPDCOsIn(StdCluster* panel, const BasicObject* object) {
    VirtualInstrument* const vi = HeapGetVI(panel->heap);
    for (int32_t i = panel->ElementCount(); i-- > 0;) {
        const BasicObject* const one = panel->ddoList->At(i);
        if (one != object && !IsOwnerOf(object, one)) continue;
        ObjListDelete(panel->ddoList, i);
        if (vi) vi->FPData().RemoveDCO(i);
    }
}
