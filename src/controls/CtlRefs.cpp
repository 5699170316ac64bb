/*
 * Finds the class id for references to a control. GetCtlRefClassId first asks
 * CtlRefUsesPlainClass, which in turn asks IsStrictCtlObject; if the plain class will do, the id
 * is made without a type, otherwise MakeStrictCtlRefClass builds one from the type of the
 * control's value. The two toggles at the end switch the look of a reference's own control.
 */
#include "controls/CtlRefs.h"

#include <algorithm>

#include "controls/Boolean.h"
#include "controls/Refnum.h"
#include "heapobjs/Above.h"
#include "heapobjs/Cluster.h"
#include "heapobjs/ObjectQueries.h"
#include "mgcore/DebugStream.h"
#include "objmgr/ObjectManager.h"
#include "tables/OlderTables.h"
#include "tdcore/TDContainerRefnum.h"
#include "tdcore/TDOMIdKinds.h"
#include "tdcore/TDQXObjOMId.h"
#include "tdcore/TDRefnumImp.h"
#include "typedesc/ObjectClasses.h"

// Type definitions and arrays are looked through, and one strict element makes a whole cluster
// strict. Empty containers differ from a null control: an array without an element and a cluster
// of 0 elements are strict, null is not.
bool IsStrictCtlObject(const BasicObject* control) {
    if (!control) return false;
    if (control->IsKindOf(kBooleanClass)) return control->objFlags & StdBool::kLatches;
    if (control->IsKindOf(kTypeDefClass)) return IsStrictCtlObject(GetWrappedDDO(control));
    if (control->IsKindOf(kArrayClass)) {
        const BasicObject* const element = control->ContainedControl();
        return !element || IsStrictCtlObject(element);
    }
    if (!control->IsKindOf(kClusterClass)) return false;
    const auto* const cluster = static_cast<const StdCluster*>(control);
    bool isStrict = !cluster->ElementCount();
    for (int32_t i = 0; i < cluster->ElementCount(); i++) isStrict |= IsStrictCtlObject(cluster->ElementAt(i));
    return isStrict;
}

bool CtlRefUsesPlainClass(const BasicObject* control) {
    static constexpr int32_t kPlain[] = {kStringClass,  kPathClass, kColorBoxClass,         kPictureClass,
                                         kTagClass,     171,        kActiveXContainerClass, kComboBoxClass,
                                         194,           215,        kDigitalTableClass,     kPaneClass,
                                         kSplitterClass};
    // Asked before the type definition is unwrapped; the tests below then look at the control
    // inside it, which may be null.
    if (IsStrictCtlObject(control)) return true;
    if (ObjIsKindOf(control, kTypeDefClass)) control = GetWrappedDDO(control);
    if (!control) return false;
    const int32_t heapClass = ObjClassId(control);
    if (std::find(std::begin(kPlain), std::end(kPlain), heapClass) != std::end(kPlain)) return true;
    if (heapClass == kOlderTableClass && !OlderTableHasStrictRefs(control)) return true;
    const TDImpPtr type = ObjGetTDR(control);
    return type.IsTagRefnum() && !OMGetIdForTD(type);
}

TDOMIdImpPtr MakeStrictCtlRefClass(int32_t controlClass, const TDImpPtr& type) {
    const auto plain = uint16_t(controlClass);
    if (type.IsVoid()) return MakeCanonicalQXObjOMId(plain, nullptr);
    // The type is stripped and made canonical first, so the id doesn't depend on details that
    // stripping removes. An id that isn't strict, or whose class isn't found, becomes null.
    const TDOMIdImpPtr id = MakeCanonicalQXObjOMId(plain, type.StrippedCopy().Canonical());
    return id && id->IsStrictType() && OMFindClass(id) ? id : TDOMIdImpPtr();
}
TDOMIdImpPtr GetCtlRefClassId(BasicObject* control) {
    const int32_t controlClass = GetQXObjClass(control);
    if (CtlRefUsesPlainClass(control)) return MakeCanonicalQXObjOMId(uint16_t(controlClass), nullptr);
    constexpr int32_t kPlugInClass = 238;
    const TDImpPtr type = ObjGetTDR(control);
    // A refnum of this class brings the id with its type, so none is built from the class and the
    // type.
    if (ObjClassId(control) == kPlugInClass) return type.IsRefnum() ? OMGetIdForTD(type) : TDOMIdImpPtr();
    if (type.IsUDRefnum() && std::string_view(OMIdTypeName(GetOMIdPtr(type))).empty()) return {};
    return MakeStrictCtlRefClass(controlClass, type);
}

// Looks of references.

uint32_t ToggleCtlRefStyle(StdRefNum* refnum) {
    constexpr int16_t kIconWidth = 76;
    return refnum->TypeDisplay() ? refnum->ToggleStyle(kIconWidth) : 1;
}
uint32_t ToggleCtlClassRefStyle(StdRefNum* refnum) {
    constexpr int16_t kIconWidth = 36;
    const char* const name = QXObjClassName(ObjGetTDR(refnum).OMIdKind());
    // The name is tested for null first, as a string_view can't be made from a null pointer.
    if (refnum->TypeDisplay() || (name && std::string_view(name) == "Control")) return refnum->ToggleStyle(kIconWidth);
    DbgMsg(kDWarnInternal) << "Control refnum must have a ddo unless it's the control class";
    return 0;
}
