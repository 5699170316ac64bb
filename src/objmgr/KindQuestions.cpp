#include "objmgr/KindQuestions.h"

#include <mutex>

#include "mgcore/DebugStream.h"
#include "tdcore/Above.h"

namespace {

// Guards the questions in place of the object manager's lock: a library may wait for a thread of its own that needs
// that one.
std::recursive_mutex gQuestions;

template <class Function, class... Arguments>
MgErr Ask(const TDOMIdImpPtr& id, ProcSelection which, MgErr without, Arguments... arguments) {
    Function* function = nullptr;
    {
        const ObjMgrLock lock;
        const OMRCGenTypeProps* const props = FindSesnProps(id);
        if (const MgErr err = props ? props->Resolve(which, &function) : MgErr{kErrBadArg}) return err;
    }
    if (!function) return without;
    const std::lock_guard lock(gQuestions);
    return function(arguments...);
}

using Compare = MgErr(const QxVariant* a, const QxVariant* b, uint64_t context, uint32_t* bits);
using Widen = MgErr(const QxVariant* a, const QxVariant* b, uint64_t context, QxVariant* widened, uint32_t* result);
using GetError = MgErr(const QxVariant* a, const QxVariant* b, uint64_t context, uint64_t* result);
using HasType = MgErr(const void* refnum, uint64_t context, uint32_t* answer);
using GetType = MgErr(const void* refnum, uint64_t context, QxVariant** type);
using SetType = MgErr(const void* refnum, uint64_t context, QxVariant* type);

}  // namespace

MgErr GMCompareUserData(const TDOMIdImpPtr& id, const UserDataPair& data, uint32_t* bits) {
    *bits = 0;
    return Ask<Compare>(id, kProcCompareUserData, kErrBadArg, data.a, data.b, data.context, bits);
}
// Translates the bits of the library's answer.
int32_t TDCallRCRefnumComparisonFunc(const TDOMIdImpPtr& id, const QxVariant* a, const QxVariant* b, uint64_t contextA,
                                     uint64_t contextB, uint32_t* status) {
    constexpr uint32_t kDiffers = 256;
    constexpr struct { uint32_t library, comparison; } kBits[] = {{1, kDiffers}, {2, 16}, {4, 2}};
    *status = 0;
    if (!contextA || contextA != contextB) return kErrBadArg;
    uint32_t answer = 0;
    if (const MgErr err = GMCompareUserData(id, {a, b, contextA}, &answer)) return err;
    for (const auto& [library, comparison] : kBits)
        if (answer & library) *status |= comparison;
    if (answer & ~7u) {
        DbgMsg(kDWarnInternal) << "Undefined bits were returned from GMCompareUserData";
        *status |= kDiffers;
    }
    return kErrNone;
}
MgErr GMWidenUserData(const TDOMIdImpPtr& id, const UserDataPair& data, QxVariant* widened, uint32_t* result) {
    *result = 0;
    return Ask<Widen>(id, kProcWidenUserData, kErrBadArg, data.a, data.b, data.context, widened, result);
}
MgErr GMGetUserDataError(const TDOMIdImpPtr& id, const UserDataPair& data, uint64_t* result) {
    *result = 0;
    return Ask<GetError>(id, kProcGetUserDataError, kErrBadArg, data.a, data.b, data.context, result);
}

MgErr GMHasEmbeddedDataType(const TDOMIdImpPtr& id, const void* refnum, uint64_t context, uint32_t* answer) {
    *answer = 0;
    if (!OMIsGenericId(id) || !FindSesnProps(id)) return kErrNone;
    return Ask<HasType>(id, kProcHasEmbeddedDataType, kErrNone, refnum, context, answer);
}
MgErr GMGetEmbeddedDataType(const TDOMIdImpPtr& id, const void* refnum, uint64_t context, QxVariant** type) {
    *type = nullptr;
    return OMIsGenericId(id) ? Ask<GetType>(id, kProcGetEmbeddedDataType, kErrNone, refnum, context, type)
                             : MgErr{kErrBadArg};
}
MgErr GMSetEmbeddedDataType(const TDOMIdImpPtr& id, const void* refnum, uint64_t context, QxVariant* type) {
    return OMIsGenericId(id) ? Ask<SetType>(id, kProcSetEmbeddedDataType, kErrNotSupported, refnum, context, type)
                             : MgErr{kErrBadArg};
}
