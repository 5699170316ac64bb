// Answers questions about types and typed values for the object manager, and converts whole arrays of refnums.
#include <cstring>

#include "execsupp/RefObjectPtrValidityChecker.h"
#include "mgcore/DebugStream.h"
#include "objmgr/KindQuestions.h"
#include "objmgr/RefnumPredicates.h"
#include "objmgr/Sessions.h"
#include "qxrt/Sessions.h"
#include "tdcore/Above.h"
#include "tdcore/StaticTDR.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDOMIdRefnum.h"
#include "tdcore/TDOther.h"
#include "tdcore/TDQXObjOMId.h"
#include "tdcore/TDRefnumImp.h"
#include "typedesc/DSTM.h"
#include "typedesc/ObjectClasses.h"
#include "typedesc/TDTable.h"

namespace {

int64_t IsValidSession(int64_t, int64_t refnum, int64_t) {
    uint64_t session = 0;
    GMFindSesn(RefObjOfValue(&refnum), nullptr, &session, nullptr);
    return session != 0;
}

}  // namespace

MgErr SessionOfRefnum(const void* value, uint64_t* session) {
    *session = 0;
    return GMFindSesn(RefObjOfValue(value), nullptr, session, nullptr);
}
MgErr PutSessionIntoRefnum(const TDImpPtr& type, uint64_t session, void* value) {
    if (RefnumInheritance(GetOMIdPtr(type)) == SesnKindInfo::kStrictInheritance)
        DbgMsg(kDWarnInternal) << "IObjectManagerForTDCore::GMRegisterSesnTDR does not support classes with strict "
                                  "inheritances (i.e. multiple sessions)";
    RefObject* refnum = nullptr;
    const MgErr err = GMRegisterSesnTDR(nullptr, session, RefObjOfValue(value), &refnum, type, kSesnCleanupOfKind);
    if (!err) SetRefObjValue(value, refnum);
    return err;
}

bool RefnumServesAs(const TDOMIdImpPtr& id, const TDOMIdImpPtr& ancestor) {
    if (OMIsRefnumAncestor(ancestor, id)) return true;
    // Objects without a row in the table of classes count as generic objects.
    const TDOMIdRead<TDQXObjOMIdImp> object(id), its(ancestor);
    return object && its && !OMFindClass(id) && !its->ClassName().Size() && !its->IsStrictType() &&
           QXObjClassIsA(object->ClassID(), its->ClassID());
}
bool HasFlaggedParent(const TDOMIdImpPtr& id, const TDOMIdImpPtr& parent) {
    const OMClass* const omClass = OMFindClass(id);
    return omClass && omClass->HasFlaggedParent(parent);
}
uint32_t RefnumInheritance(const TDOMIdImpPtr& id) {
    const OMRCGenTypeProps* const props = FindSesnProps(id);
    return props ? props->InheritanceMode() : uint32_t{SesnKindInfo::kRelatedByName};
}

MgErr StartSessionKinds() {
    for (const int32_t kind : {kRefnumUserDefined, kRefnumUserDefinedTagFlatten, kRefnumUserDefinedTag})
        if (const MgErr err = RegisterIsARefnumFunction(kind, IsValidSession)) return err;
    if (const MgErr err =
            RegisterIsARefnumFunction(kRefnumGeneric, [](int64_t, int64_t, int64_t) -> int64_t { return 0; }))
        return err;
    if (const MgErr err = RegisterIsARefnumFunction(
            kRefnumDevice, [](int64_t, int64_t refnum, int64_t) -> int64_t { return refnum != 0; }))
        return err;
    return kErrNone;
}

// Arrays.

static const TDImpPtr& StringArrayType() {
    constexpr int32_t kArrayOfStrings = 908;
    return LazyInitTDRTableEntry(kArrayOfStrings);
}
static const TDImpPtr& SessionArrayType() {
    static StaticTDR holder;
    return holder.Get([] { return MakeArrayTD(1, TDImpPtr(new TDPtrImp).Canonical()).Canonical(); });
}

MgErr CpyCvtStrArrayToUDRefnumArrayDSTM(const DSTM* types, uint32_t index, const void* from, void* to) {
    return StringArrayType().CopyDataConvert(types->Get(index).type, from, to);
}
MgErr CpyCvtUDRefnumArrayToStrArrayDSTM(const DSTM* types, uint32_t index, const void* from, void* to,
                                        uint32_t fillIn) {
    const MgErr err = types->Get(index).type.CopyDataConvert(StringArrayType(), from, to);
    return err || !fillIn ? err : StringArrayType().InflateDefData(to, true, false);
}
MgErr CpyCvtSessionArrayToUDRefnumArrayDSTM(const DSTM* types, uint32_t index, const void* from, void* to) {
    return SessionArrayType().CopyDataConvert(types->Get(index).type, from, to);
}
MgErr CpyCvtUDRefnumArrayToSessionArrayDSTM(const DSTM* types, uint32_t index, const void* from, void* to) {
    return types->Get(index).type.CopyDataConvert(SessionArrayType(), from, to);
}
