#include <string>

#include "execsupp/RefObjList.h"
#include "execsys/DSHeader.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "objmgr/ObjectManager.h"
#include "objmgr/Sessions.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDOMIdKinds.h"
#include "typedesc/BuiltinTypes.h"
#include "typedesc/DSTM.h"
#include "variable/Status.h"
#include "variable/dynamic/ClassNames.h"
#include "variable/dynamic/DynamicRoutines.h"
#include "variable/dynamic/ObjectRefnums.h"
#include "variable/dynamic/RefnumConfiguration.h"
#include "variable/dynamic/Search.h"

namespace zd::variable::dynamic {

namespace {

constexpr int32_t kNoSuchAccess = VariableError(0x14), kBadAccessWord = VariableError(0x1B),
                  kOtherType = VariableError(0x4D), kNoOpenNode = VariableError(0x4F), kNotOpen = VariableError(0x61);

void Fail(Status* status, int32_t code, uint32_t line) {
    status->SetError(code, kEngineComponent, QX_SOURCE_NAME, line);
}

TDImpPtr TypeAt(DSHeader* dataSpace, uint32_t index) {
    return dataSpace && dataSpace->typeMap ? dataSpace->typeMap->Get(index).type : nullptr;
}

void CheckNodeDataType(const IObject& object, const NodeAccess& node, Status* status) {
    constexpr uint32_t kAsValues = 0x90;
    if (node.dataSpace && TypeAt(node.dataSpace, node.type).CmpTD(object.GetOpenDataType(), kAsValues))
        Fail(status, kOtherType, __LINE__);
}

void OpenImplicitly(IObject& object, const NodeAccess& node, Status* status) {
    const ObjectLock lock;
    if (object.IsOpen()) return;  // somebody else has, meanwhile
    if (node.mustBeOpen) return Fail(status, kNotOpen, __LINE__);
    const TDImpPtr type = node.dataSpace ? TypeAt(node.dataSpace, node.type) : object.GetDataType(status);
    if (node.access & ~object.GetAccessCapabilities(status)) return Fail(status, kNoSuchAccess, __LINE__);
    object.Open(node.access, type, node.readsTime, status);
    object.SetExplicitlyOpened(false);
}

bool Covers(const IObject& object, const NodeAccess& node) {
    return !(node.access & ~object.GetAccessMode()) && (!node.readsTime || object.IsReadTimestamps());
}

// The code for the node, whose flag it sets.
MgErr Answer(const Status& status, uint32_t* failed) {
    if (status.IsError()) *failed = 1;
    return status.code;
}

template <class Work>
MgErr WithObject(uint32_t refnum, uint32_t* failed, Work work) {
    Status status;
    const MgErr err = TryMgErr([&] {
        if (const auto object = gObjects.Find(refnum))
            work(*object.Get(), &status);
        else
            Fail(&status, kErrNoObject, __LINE__);
    });
    if (err) Fail(&status, err, __LINE__);
    return Answer(status, failed);
}

}  // namespace

void PrepareNodeAccess(IObject& object, const NodeAccess& node, Status* status) {
    if (object.IsExplicitlyOpened()) {
        if (!node.anyType) CheckNodeDataType(object, node, status);
        if (node.access & ~object.GetAccessMode()) Fail(status, kNoSuchAccess, __LINE__);
        return;
    }
    if (!object.IsOpen()) OpenImplicitly(object, node, status);
    if (status->IsError()) return;
    CheckNodeDataType(object, node, status);
    if (Covers(object, node)) return;
    const ObjectLock lock;
    if (Covers(object, node)) return;
    if (node.access & ~object.GetAccessCapabilities(status)) return Fail(status, kNoSuchAccess, __LINE__);
    object.Reopen(node.access | object.GetAccessMode(), node.readsTime, status);
}

MgErr SharedVariableDynamicOpen(uint32_t flavour, const uint32_t* refnum, DSHeader* dataSpace, int32_t type,
                                uint32_t refnumType, const uint8_t* access, uint32_t, uint32_t* wait, uint32_t* second,
                                uint32_t* failed) {
    // The last two are for variables of the network, whose buffer they size.
    enum Flavour : uint32_t { kOpen = 23779, kOpenLocked = 23796, kOpenBuffered = 23790, kOpenBufferedNow = 23791 };
    for (uint32_t* const result : {wait, second})
        if (result) *result = 0;
    const TDImpPtr refnumTD = TypeAt(dataSpace, refnumType);
    uint32_t wanted = access ? TriStateToAccessWord({access[0], access[1]}) : GetRefnumAccess(refnumTD).access;
    if (!(wanted & kReadWrite) || wanted & ~kDefaultAccess) {
        *failed = 1;
        return kBadAccessWord;
    }
    return WithObject(*refnum, failed, [&](IObject& object, Status* status) {
        const uint32_t able = object.GetAccessCapabilities(status);
        if (wanted & kReadIfAllowed && !(able & kRead)) wanted &= ~uint32_t{kRead};
        if (wanted & kWriteIfAllowed && !(able & kWrite)) wanted &= ~uint32_t{kWrite};
        wanted &= kReadWrite;
        if (!wanted || wanted & ~able) return Fail(status, kNoSuchAccess, __LINE__);
        if (flavour == kOpenBuffered || flavour == kOpenBufferedNow)
            return Fail(status, kNotSupportedByObject, __LINE__);
        if (flavour == kOpen || flavour == kOpenLocked) {
            const ObjectLock lock;
            const TDImpPtr own = GetNodeDataType(dataSpace ? dataSpace->typeMap : nullptr, refnumTD, type);
            object.Open(wanted, own, GetRefnumReadTimestamp(refnumTD), status);
        } else {
            DbgMsg(kDWarn) << "Unknown open flavor:" << flavour;
            Fail(status, kErrGeneric, __LINE__);
        }
        if (!status->IsError()) object.SetExplicitlyOpened(true);
    });
}

MgErr SharedVariableDynamicOpenForNode(uint32_t refnum, DSHeader* dataSpace, int32_t type, uint32_t refnumType,
                                       uint32_t access, uint32_t* failed) {
    const MgErr err = WithObject(refnum, failed, [&](IObject& object, Status* status) {
        const TDImpPtr refnumTD = TypeAt(dataSpace, refnumType);
        const TDImpPtr own = GetNodeDataType(dataSpace ? dataSpace->typeMap : nullptr, refnumTD, type);
        const ObjectLock lock;
        object.Open(access, own, GetRefnumReadTimestamp(refnumTD), status);
    });
    return err == kErrNoObject ? kNoOpenNode : err;
}

MgErr SharedVariableDynamicReadCallback(uint32_t mustBeOpen, uint32_t form, const uint32_t* refnum, DSHeader* dataSpace,
                                        uint32_t type, uint32_t anyType, uint32_t readsTime, void* value,
                                        ATime128* time, uint32_t* wait, uint32_t* second, uint32_t* failed,
                                        uint32_t* result) {
    // The other forms are for I/O variables, whose last scan they read in other ways.
    enum Form : uint32_t { kReadNow = 23781, kReadA = 23784, kReadB = 23785 };
    for (uint32_t* const word : {wait, second, result})
        if (word) *word = 0;
    return WithObject(*refnum, failed, [&](IObject& object, Status* status) {
        PrepareNodeAccess(object, {mustBeOpen != 0, kRead, readsTime == 1, dataSpace, type, anyType != 0}, status);
        if (form == kReadNow) return object.Read(value, time, status);
        if (form == kReadA || form == kReadB) return Fail(status, kNotSupportedByObject, __LINE__);
        DbgMsg(kDWarn) << "Invalid resID for SharedVariableDynamicReadCallback: " << form;
        Fail(status, kErrGeneric, __LINE__);
    });
}

MgErr SharedVariableDynamicWriteCallback(uint32_t mustBeOpen, uint32_t form, const uint32_t* refnum,
                                         DSHeader* dataSpace, uint32_t type, uint32_t anyType, const void* value,
                                         uint32_t* wait, uint32_t* second, uint32_t* failed, uint32_t* result) {
    enum Form : uint32_t { kWriteNow = 23782, kWriteA = 23787, kWriteB = 23788 };
    for (uint32_t* const word : {wait, second, result})
        if (word) *word = 0;
    return WithObject(*refnum, failed, [&](IObject& object, Status* status) {
        PrepareNodeAccess(object, {mustBeOpen != 0, kWrite, false, dataSpace, type, anyType != 0}, status);
        if (form == kWriteNow) return object.Write(value, status);
        if (form == kWriteA || form == kWriteB) return Fail(status, kNotSupportedByObject, __LINE__);
        DbgMsg(kDWarn) << "Invalid resID for SharedVariableDynamicWriteCallback: " << form;
        Fail(status, kErrGeneric, __LINE__);
    });
}

MgErr SharedVariableDynamicSearch(const uint32_t* refnum, uint32_t, const DSTM* types, uint32_t type,
                                  LStrHandle pattern, const uint8_t* access, uint32_t refnumType, UHandle* found) {
    const TDImpPtr refnumTD = types->Get(refnumType).type;
    std::vector<std::string> urls;
    uint32_t failed = 0;
    const MgErr err = WithObject(*refnum, &failed, [&](IObject& object, Status* status) {
        SearchFilter filter;
        const char* const className = refnumTD.IsRCRefnum() ? IOClassName(OMGetIdForTD(refnumTD)) : nullptr;
        filter.className = className ? className : "VariableObject";
        filter.pattern = LStrHandleToStdString(pattern);
        if (access) filter.read = access[0], filter.write = access[1];
        if (type) filter.type = types->Get(type).type;
        urls = SearchDescendants(object, filter, status);
    });
    if (failed) return err;
    // Making refnums may open what they name, so nothing is held any more.
    const TDImpPtr& element = GetVariableObjectRefnumTDR();
    const TDImpPtr array = MakeArrayTD(1, element);
    if (const MgErr sized = SetArraySizeFromTDPtr(array, found, urls.size())) return sized;
    if (*found) *reinterpret_cast<int32_t*>(**found) = static_cast<int32_t>(urls.size());
    for (size_t i = 0; i < urls.size(); i++) {
        AutoDSHandle<LStrHandle> name;
        RefObject* made = nullptr;
        MgErr one = StdStringToLStrHandleSafe(urls[i], name.Var());
        if (!one) one = FindRefObjTDR(*name.Get(), &made, element, kDefaultRefObjOwner);
        if (one) return one;
        SetRefObjValue(ArrayElts(array, *found) + i * element.DataSize(), made);
    }
    return err;
}

MgErr GetVariableObjRef(RefObject** refnum, DSHeader* dataSpace, uint32_t type) {
    const TDImpPtr refnumType = TypeAt(dataSpace, type);
    if (!IsVariableRefnumType(refnumType)) {
        DbgMsg(kDWarn) << "Invalid arguments to GetVariableObjRef";
        return kErrBadArg;
    }
    const char* const scheme = FindSchemeForRefnumType(refnumType);
    if (!scheme) {
        DbgMsg(kDWarn) << "URL scheme match for variable type not found in ClassToSchemeMap";
        return kErrBadArg;
    }
    AutoDSHandle<LStrHandle> name;
    const MgErr err = StdStringToLStrHandleSafe(std::string(scheme) + "://localhost", name.Var());
    return err ? err : FindRefObjTDR(*name.Get(), refnum, refnumType, kDefaultRefObjOwner);
}

}  // namespace zd::variable::dynamic
