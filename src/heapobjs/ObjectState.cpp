/*
 * Combines the state saved in an object's flags with what a running program has set in its annex.
 * ObjRuntimeAnnex decides whether the annex counts, and the hidden and disabled states both ask it
 * when runTime is true. Otherwise only the saved state is used.
 */
#include "heapobjs/ObjectState.h"

#include "execsys/VIProgram.h"
#include "heapobjs/Annex.h"
#include "heapobjs/DDO.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/OHExtension.h"
#include "vi/VI.h"
#include "windows/Input.h"

Annex* ObjRuntimeAnnex(const BasicObject* object) {
    if (!object->IsKindOf(kDDOClass) || ObjClassId(object) == kActiveXContainerClass) return nullptr;
    // Heaps other than panels get no VI here and so have no run-time annex.
    const VirtualInstrument* vi = object->heap->kind == kPanelHeap ? HeapGetVI(object->heap) : nullptr;
    if (!vi || !IsStandardLikeVI(vi->GetKind()) || !vi->Execution().DataBlock()) return nullptr;
    // The VI must be reserved or running; otherwise the annex is ignored and the saved state
    // applies alone.
    if (!(vi->GetInstrState() & viReserved) && !vi->Execution().IsRunning()) return nullptr;
    return FindAnnex(object);
}

uint32_t ObjHiddenState(const BasicObject* object, bool runTime) {
    const Annex* annex = runTime ? ObjRuntimeAnnex(object) : nullptr;
    // Checked first, so an object hidden both ways is reported as hidden by the program.
    if (annex && annex->access & Annex::kHidden) return kHiddenByProgram;
    return object->IsHidden() ? kSavedHidden : kObjShows;
}
bool ObjIsHidden(const BasicObject* object, bool runTime) {
    return ObjHiddenState(object, runTime) != kObjShows;
}

uint32_t ObjDisabledState(const BasicObject* object, bool runTime) {
    constexpr uint32_t kGreyedAtRunTime = 0x10000000;
    const Annex* annex = runTime ? ObjRuntimeAnnex(object) : nullptr;
    const uint32_t access = annex ? annex->access : 0;
    // Greyed wins over disabled from either source: saved as disabled and greyed by the annex
    // gives greyed. The annex can add to the saved state but not lift it.
    if (object->objFlags & kObjGreyed || access & Annex::kGreyed) return kObjIsGreyed;
    if (object->objFlags & kObjDisabled || access & Annex::kDisabled) return kObjIsDisabled;
    if (!runTime || !(object->objFlags & kGreyedAtRunTime)) return kObjEnabled;
    // From here on, only refnum and tag controls with the flag can be greyed, namely while the
    // VI's data space isn't running.
    if (!object->IsKindOf(kRefNumClass) && !object->IsKindOf(kTagClass)) return kObjEnabled;
    const VirtualInstrument* vi = HeapGetVI(object->heap);
    return vi && vi->GetExecState() & kVIDataSpaceRuns ? kObjEnabled : kObjIsGreyed;
}
bool ObjIsDisabled(const BasicObject* object, bool runTime) {
    return ObjDisabledState(object, runTime) != kObjEnabled;
}
bool ObjOrOwnerIsGreyed(const BasicObject* object, bool runTime) {
    // Goes from the object to the host of its heap and onward; owners within the same heap aren't
    // visited.
    for (; object; object = HeapGetHost(object->heap)) {
        if (ObjDisabledState(object, runTime) == kObjIsGreyed) return true;
    }
    return false;
}

bool TabPassesOver(const BasicObject* control, uint16_t key) {
    // Both focus keys are treated alike. For other keys the answer is false, whatever the
    // control's flag says.
    return (key == vkFocusForward || key == vkFocusBackward) && control->objFlags & DDO::kTakesFocusKeys;
}
