// What types and typed values ask of the object manager, and the conversion of whole arrays of refnums.
#include <cstring>

#include "execsupp/RefObjectPtrValidityChecker.h"
#include "mgcore/DebugStream.h"
#include "objmgr/KindQuestions.h"
#include "objmgr/RefnumPredicates.h"
#include "objmgr/Sessions.h"
#include "qxrt/Sessions.h"
#include "tdcore/StaticTDR.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDManagers.h"
#include "tdcore/TDOMIdRefnum.h"
#include "tdcore/TDOther.h"
#include "tdcore/TDQXObjOMId.h"
#include "tdcore/TDRefnumImp.h"
#include "typedesc/DSTM.h"
#include "typedesc/ObjectClasses.h"
#include "typedesc/TDTable.h"

namespace {

class ObjectManagerForTDCore final : public IObjectManagerForTDCore {
    int32_t FlattenSessionData(const TDImpPtr& type, const void* value, int32_t mode, void*, QXDataWriter& writer,
                               uint32_t, size_t sizeSoFar) override {
        return GMFlatRefnumData(type, value, writer, mode != 0, sizeSoFar);
    }
    bool WriteSavedSessionData(const TDImpPtr&, const void* value, void*, QXDataWriter& writer, uint32_t) override {
        return GMWriteFlatName(value, writer);
    }
    MgErr GMRegisterSesnTDR(uint64_t* session, void* value, const TDImpPtr& type) override {
        const OMRCGenTypeProps* const props = FindSesnProps(GetOMIdPtr(type));
        if (props && props->InheritanceMode() == SesnKindInfo::kStrictInheritance)
            DbgMsg(kDWarnInternal) << "IObjectManagerForTDCore::GMRegisterSesnTDR does not support classes with strict "
                                      "inheritances (i.e. multiple sessions)";
        RefObject* refnum = nullptr;
        const MgErr err =
            ::GMRegisterSesnTDR(nullptr, *session, RefObjOfValue(value), &refnum, type, kSesnCleanupOfKind);
        if (!err) SetRefObjValue(value, refnum);
        return err;
    }
    MgErr CookieToSession(const void* value, uint64_t* session) override {
        return GMFindSesn(RefObjOfValue(value), nullptr, session, nullptr);
    }
    bool HasClassHierarchy(const TDOMIdImpPtr&) override { return false; }
    bool IsAncestor(const TDOMIdImpPtr& a, const TDOMIdImpPtr& b) override {
        if (OMIsRefnumAncestor(b, a)) return true;
        // Objects that have no row in the table of classes count as generic ones.
        const TDOMIdRead<TDQXObjOMIdImp> object(a), ancestor(b);
        return object && ancestor && !OMFindClass(a) && !ancestor->ClassName().Size() && !ancestor->IsStrictType() &&
               QXObjClassIsA(object->ClassID(), ancestor->ClassID());
    }
    uint32_t ClassState(const TDOMIdImpPtr& id) override {
        const OMRCGenTypeProps* const props = FindSesnProps(id);
        return props ? props->InheritanceMode() : uint32_t{SesnKindInfo::kRelatedByName};
    }
    bool AreClassesRelated(const TDOMIdImpPtr& a, const TDOMIdImpPtr& b) override {
        return OMIsRefnumAncestor(a, b) || OMIsRefnumAncestor(b, a);
    }
    MgErr GetParentClassOMId(const TDOMIdImpPtr& id, TDOMIdImpPtr* parent) override {
        return OMGetParentId(id, parent);
    }
    bool HasCompatibleParent(const TDImpPtr& a, const TDImpPtr& b) override {
        const OMClass* const omClass = OMFindClass(GetOMIdPtr(a));
        return omClass && omClass->HasFlaggedParent(GetOMIdPtr(b));
    }
    bool QueryClassFlag(const TDOMIdImpPtr&) override { return false; }  // no kind of this engine sets it
    MgErr UnflattenSessionData(const TDImpPtr& type, void* value, QXDataReader& reader) override {
        return GMFlatRefnumDataUnflatten(type, value, reader);
    }
};

int64_t IsValidSession(int64_t, int64_t refnum, int64_t) {
    uint64_t session = 0;
    GMFindSesn(RefObjOfValue(&refnum), nullptr, &session, nullptr);
    return session != 0;
}

ObjectManagerForTDCore gForTypes;

}  // namespace

MgErr StartSessionKinds() {
    for (const int32_t kind : {kRefnumUserDefined, kRefnumUserDefinedTagFlatten, kRefnumUserDefinedTag})
        if (const MgErr err = RegisterIsARefnumFunction(kind, IsValidSession)) return err;
    if (const MgErr err =
            RegisterIsARefnumFunction(kRefnumGeneric, [](int64_t, int64_t, int64_t) -> int64_t { return 0; }))
        return err;
    if (const MgErr err = RegisterIsARefnumFunction(
            kRefnumDevice, [](int64_t, int64_t refnum, int64_t) -> int64_t { return refnum != 0; }))
        return err;
    InstallKindQuestions();
    SetObjectManagerForTDCore(&gForTypes);
    return kErrNone;
}
void StopSessionKinds() {
    if (GetObjectManagerForTDCore() == &gForTypes) SetObjectManagerForTDCore(nullptr);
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
