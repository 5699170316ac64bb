#include "heapobjs/Adoption.h"

#include "heapobjs/Cluster.h"
#include "heapobjs/FPDCO.h"

uint32_t EnsureFPDCO(StdCluster* panel, BasicObject* control, FPDCO** out, bool takeOut) {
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
    if (ObjListInsert(&panel->ddoList, controller, ObjList::kAtEnd)) return kAdoptionFailed;
    return controller->ShareData() ? kAdoptionFailed : kAdopted;
}

static uint32_t ReportStranger(const BasicObject* object) {
    DbgMsg(kDWarn) << "AdoptGrouperToSupC: incorrect owner of object " << FormatHeapObj(object);
    return 0;
}
// In the place of a control its controller.
static uint32_t AdoptMember(StdCluster* panel, Grouper* group, int32_t index) {
    BasicObject* const member = group->partsList->At(index);
    if (!member) return kAdopted;
    const bool isController = ObjClassId(member) == kFPDCOClass;
    if (ObjClassId(member) == kGrouperClass) {
        member->owner = group;
        return AdoptGrouperToSupC(panel, static_cast<Grouper*>(member));
    }
    if (!isController && !member->IsKindOf(kDDOClass)) return kAdopted;
    if (member->owner != group) return ReportStranger(member);
    BasicObject* const control = isController ? static_cast<FPDCO*>(member)->ddo : member;
    FPDCO* controller = nullptr;
    if (!control) return kAdoptionFailed;
    const uint32_t result = EnsureFPDCO(panel, control, &controller, false);
    if (result == kAdoptionFailed) return result;
    if (isController) {
        if (controller == member) return result;
        DbgMsg(kDWarn) << "AdoptGrouperToSupC: invalid object";
        return kAdoptionFailed;
    }
    controller->objFlags |= kObjTypeChanged;
    controller->owner = group;
    control->owner = controller;
    group->partsList->SetAt(index, controller);
    return result;
}
uint32_t AdoptGrouperToSupC(StdCluster* panel, Grouper* group) {
    uint32_t result = kAdopted;
    const int32_t count = group->partsList ? group->partsList->count : 0;
    for (int32_t i = 0; i < count && result == kAdopted; i++) result = AdoptMember(panel, group, i);
    if (result != kAdopted) return result;
    return group->Size(nullptr, 0) ? kAdoptionFailed : kAdopted;
}
