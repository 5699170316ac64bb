/*
 * Carries out what nodes of programs ask of variables and streams: opening, reading, writing,
 * searching, and making refnums. Calls that name an object by its refnum run their work through
 * WithObject, which finds the object and turns failures into a code and an error flag. Reads and
 * writes pass PrepareNodeAccess first, which opens the object or widens its access if the node
 * needs that. If this can't finish at once, the call hands the program an occurrence and returns
 * without moving data, and the program calls again later. Opening and widening happen under
 * ObjectLock.
 */
#include <string>

#include "execsupp/RefObjList.h"
#include "execsys/DSHeader.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "objmgr/ObjectManager.h"
#include "objmgr/Sessions.h"
#include "qxrt/Errors.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDOMIdKinds.h"
#include "typedesc/BuiltinTypes.h"
#include "typedesc/DSTM.h"
#include "variable/Status.h"
#include "variable/dynamic/ClassNames.h"
#include "variable/dynamic/DynamicRoutines.h"
#include "variable/dynamic/IOProxy.h"
#include "variable/dynamic/ObjectRefnums.h"
#include "variable/dynamic/RefnumConfiguration.h"
#include "variable/dynamic/Search.h"
#include "variable/dynamic/VBXEngine.h"
#include "variable/dynamic/WrittenValues.h"

namespace zd::variable::dynamic {

namespace {

// Answers a borrowed type: copies would make threads that move data wait for each other's reference counts.
const TDImpPtr& TypeAt(DSHeader* dataSpace, uint32_t index) {
    return TypeAt(dataSpace ? dataSpace->typeMap : nullptr, index);
}

// Chooses the error code: streams have codes of their own.
int32_t CodeFor(const IObject& object, int32_t ofVariables, int32_t ofStreams) {
    return object.GetGenericType() == IObject::kDataExchange ? ofStreams : ofVariables;
}
void FailAccess(const IObject& object, Status* status, uint32_t line) {
    Fail(status, CodeFor(object, kErrVariableAccess, kErrStreamAccess), line);
}

// The type that the node moves at a time, for views that of the whole value; null when it should move several values
// but has no array. made: room for a type that isn't the program's own.
const TDImpPtr& TypeOfNode(const NodeAccess& node, TDImpPtr* made) {
    const TDImpPtr& own = TypeAt(node.dataSpace, node.type);
    const bool isView = own.IsSubArrayOrSubString();
    if (isView) *made = NonSubTD(own);
    const TDImpPtr& type = isView ? *made : own;
    if (!node.movesMany) return type;
    // A node that moves several values needs an array to hold them; the null makes
    // CheckNodeDataType fail.
    if (!type.IsArrayBase()) return *made = nullptr;
    const TDImpPtr& element = GetEltTDRFromContainer(type);
    // One dimension counts the values, the rest belong to each value: a 2-D array moves 1-D
    // arrays, and a 1-D array moves single elements.
    return *made = type.NumDims() < 2 ? element : MakeArrayTD(type.NumDims() - 1, element);
}

void CheckNodeDataType(const IObject& object, const NodeAccess& node, Status* status) {
    constexpr uint32_t kAsValues = 0x90;
    if (!node.dataSpace) return;
    TDImpPtr made;
    const TDImpPtr& type = TypeOfNode(node, &made);
    // CmpTD answers nonzero for types that differ, so a missing type and a different type fail
    // alike, with the code for the kind of object.
    if (!type || type.CmpTD(object.GetOpenDataType(), kAsValues))
        Fail(status, CodeFor(object, kErrVariableType, kErrStreamNotSupported), __LINE__);
}

// True means that the program must wait. False means either that the object is open or that
// opening failed, and only the status tells which.
bool OpenImplicitly(IObject& object, const NodeAccess& node, OpenWait* wait, Status* status) {
    const ObjectLock lock;
    if (object.IsOpen()) return false;  // another thread has opened it meanwhile
    if (node.mustBeOpen) return Fail(status, kErrVariableNotFound, __LINE__), false;
    // Nothing has been opened at this point. The program waits, and its next call comes through
    // here again from the start.
    if (object.WouldOpenBlock(node.access, wait, status)) return true;
    TDImpPtr made;
    // Without a data space the node has no type to offer, so the object's own type is used.
    const TDImpPtr type = node.dataSpace ? TypeOfNode(node, &made) : object.GetDataType(status);
    if (node.access & ~object.GetAccessCapabilities(status)) return FailAccess(object, status, __LINE__), false;
    object.BeginOpen(node.access, type, node.readsTime, wait, status);
    // Leaves the object open to later widening: PrepareNodeAccess reopens only objects that no
    // open node has opened.
    object.SetExplicitlyOpened(false);
    // Without an occurrence there is nothing to wait for, and the caller goes on to move its data
    // in the same call.
    return wait->occurrence && !status->IsError();
}

// Whether the object, as it is open now, suffices for the node. An object open for reading doesn't
// cover a node that writes, but one that keeps timestamps does cover a node that ignores them.
bool Covers(const IObject& object, const NodeAccess& node) {
    return !(node.access & ~object.GetAccessMode()) && (!node.readsTime || object.IsReadTimestamps());
}

// Tells the program what to wait for, and how long at most.
void Tell(const OpenWait& wait, uint32_t* occurrence, uint32_t* timeoutMs) {
    // Either address may be null. The callers also use this with an empty OpenWait at their start,
    // so that the program doesn't act on values left from an earlier call.
    if (occurrence) *occurrence = wait.occurrence;
    if (timeoutMs) *timeoutMs = wait.timeoutMs;
}

// Answers the code for the node, and sets its error flag.
MgErr Answer(const Status& status, uint32_t* failed) {
    if (status.IsError()) *failed = 1;
    return status.code;
}

// Finds the object, runs work on it and answers the code. An unknown refnum becomes kErrNoObject
// without work being run. isAlone finds the object by FindAlone, for work that other users of the
// object must not overlap.
template <class Work>
MgErr WithObject(uint32_t refnum, uint32_t* failed, Work work, bool isAlone = false) {
    Status status;
    // Exceptions become codes here, so that none reaches the program that called.
    const MgErr err = TryMgErr([&] {
        if (const auto object = isAlone ? gObjects.FindAlone(refnum) : gObjects.Find(refnum))
            work(*object.Get(), &status);
        else
            Fail(&status, kErrNoObject, __LINE__);
    });
    // An exception may have cut work short before it set the status, so its code is entered here;
    // otherwise the error flag would stay unset.
    if (err) Fail(&status, err, __LINE__);
    return Answer(status, failed);
}

}  // namespace

// Reads and writes call this before they touch data. It must leave the object open with enough
// access, set an error, or answer true with wait filled in.
bool PrepareNodeAccess(IObject& object, const NodeAccess& node, OpenWait* wait, Status* status) {
    // What an open node chose stays as it is: too little access is an error here, and never a
    // reason to reopen.
    if (object.IsExplicitlyOpened()) {
        if (!node.anyType) CheckNodeDataType(object, node, status);
        if (node.access & ~object.GetAccessMode()) FailAccess(object, status, __LINE__);
        return false;
    }
    // OpenImplicitly also answers false when it fails, hence the test of the status that follows.
    if (!object.IsOpen() && OpenImplicitly(object, node, wait, status)) return true;
    if (status->IsError()) return false;
    // The object may have been opened by another node with another type, so the type is compared
    // even when this call opened nothing.
    CheckNodeDataType(object, node, status);
    // Most calls end here without taking the lock. The same test follows under the lock, because
    // another thread may have widened the access in between.
    if (Covers(object, node)) return false;
    const ObjectLock lock;
    if (Covers(object, node)) return false;
    if (node.access & ~object.GetAccessCapabilities(status)) return FailAccess(object, status, __LINE__), false;
    if (object.WouldOpenBlock(node.access, wait, status)) return true;
    // The new access includes the present one, so nodes that already use the object keep theirs:
    // if it is open for reading and this node writes, it is reopened for both.
    object.Reopen(node.access | object.GetAccessMode(), node.readsTime, wait, status);
    return wait->occurrence && !status->IsError();
}

// Opens an object for an open node. The wanted access is settled first, then the flavour is
// checked and the buffer sized, and only then does the opening begin. Later nodes are held to the
// access chosen here.
MgErr SharedVariableDynamicOpen(uint32_t flavour, const uint32_t* refnum, DSHeader* dataSpace, int32_t type,
                                uint32_t refnumType, const uint8_t* access, uint32_t bufferSize, uint32_t* wait,
                                uint32_t* second, uint32_t* failed) {
    // The buffered ones are for network variables, and set the size of their buffer.
    enum Flavour : uint32_t { kOpen = 23779, kOpenLocked = 23796, kOpenBuffered = 23790, kOpenBufferedNow = 23791 };
    Tell({}, wait, second);
    const TDImpPtr refnumTD = TypeAt(dataSpace, refnumType);
    // The two bytes at access are tri-state choices for reading and writing. When the node passes
    // none, the refnum's type decides.
    uint32_t wanted = access ? TriStateToAccessWord({access[0], access[1]}) : GetRefnumAccess(refnumTD).access;
    // Refused before the object is looked up: a request for neither reading nor writing, or one
    // with bits outside kDefaultAccess.
    if (!(wanted & kReadWrite) || wanted & ~kDefaultAccess) {
        *failed = 1;
        return kErrBadAccessType;
    }
    const auto open = [&](IObject& object, Status* status) {
        const uint32_t able = object.GetAccessCapabilities(status);
        // The IfAllowed bits make an access optional. If reading and writing are wanted, writing
        // only if allowed, and the object can only be read, kWrite is dropped and it is opened for
        // reading.
        if (wanted & kReadIfAllowed && !(able & kRead)) wanted &= ~uint32_t{kRead};
        if (wanted & kWriteIfAllowed && !(able & kWrite)) wanted &= ~uint32_t{kWrite};
        // The IfAllowed bits have done their work, and must go before the comparison with what the
        // object is able to do.
        wanted &= kReadWrite;
        // Dropping optional access may leave nothing, which is an error too.
        if (!wanted || wanted & ~able) return Fail(status, kErrVariableAccess, __LINE__);
        const bool isBuffered = flavour == kOpenBuffered || flavour == kOpenBufferedNow;
        // Unknown flavours are refused before the object is changed in any way.
        if (!isBuffered && flavour != kOpen && flavour != kOpenLocked) {
            DbgMsg(kDWarn) << "Unknown open flavor:" << flavour;
            return Fail(status, kErrGeneric, __LINE__);
        }
        if (isBuffered) {
            // Null for objects that have no such buffer; they can't be opened by the buffered
            // flavours.
            IVBXVariable* const variable = object.AsVBXVariable();
            if (!variable) return Fail(status, kErrNotByVariable, __LINE__);
            variable->SetBufferSize(static_cast<int32_t>(bufferSize), status);
        }
        const TDImpPtr own = GetNodeDataType(dataSpace ? dataSpace->typeMap : nullptr, refnumTD, type);
        const bool readsTime = GetRefnumReadTimestamp(refnumTD);
        OpenWait toWaitFor;
        const ObjectLock lock;
        // This flavour completes the opening within the call, so toWaitFor stays empty. The others
        // may come back with the opening still under way and an occurrence to wait for.
        if (flavour == kOpenBufferedNow)
            object.Open(wanted, own, readsTime, status);
        else
            object.BeginOpen(wanted, own, readsTime, &toWaitFor, status);
        Tell(toWaitFor, wait, second);
        // Set only after success, so that after a failed open PrepareNodeAccess doesn't take the
        // object for one that an open node has opened.
        if (!status->IsError()) object.SetExplicitlyOpened(true);
    };
    // Takes the object alone: it may be open already, and other threads may be reading it.
    return WithObject(*refnum, failed, open, true);
}

// Opens the object with the access that the caller gives, without an occurrence to wait for. The
// type comes from the node and the refnum's type together, as in SharedVariableDynamicOpen.
MgErr SharedVariableDynamicOpenForNode(uint32_t refnum, DSHeader* dataSpace, int32_t type, uint32_t refnumType,
                                       uint32_t access, uint32_t* failed) {
    const MgErr err = WithObject(refnum, failed, [&](IObject& object, Status* status) {
        const TDImpPtr refnumTD = TypeAt(dataSpace, refnumType);
        const TDImpPtr own = GetNodeDataType(dataSpace ? dataSpace->typeMap : nullptr, refnumTD, type);
        const ObjectLock lock;
        object.OpenForNode(access, own, GetRefnumReadTimestamp(refnumTD), status);
    });
    // To this node a refnum without an object means a variable that has been closed, so the code
    // is exchanged. WithObject has set the error flag already.
    return err == kErrNoObject ? kErrVariableClosed : err;
}

MgErr SharedVariableDynamicReadCallback(uint32_t mustBeOpen, uint32_t form, const uint32_t* refnum, DSHeader* dataSpace,
                                        uint32_t type, uint32_t anyType, uint32_t readsTime, void* value,
                                        ATime128* time, uint32_t* wait, uint32_t* second, uint32_t* failed,
                                        uint32_t* result) {
    // kReadA and kReadB are for I/O variables: with the scan, and past it.
    enum Form : uint32_t { kReadNow = 23781, kReadA = 23784, kReadB = 23785 };
    Tell({}, wait, second);
    if (result) *result = 0;
    return WithObject(*refnum, failed, [&](IObject& object, Status* status) {
        OpenWait toWaitFor;
        const NodeAccess node = {mustBeOpen != 0, kRead, readsTime == 1, dataSpace, type, anyType != 0};
        // While the program has to wait, value and time stay untouched, and the program must not
        // use them.
        if (PrepareNodeAccess(object, node, &toWaitFor, status)) return Tell(toWaitFor, wait, second);
        if (form == kReadNow) return object.Read(value, time, status);
        if (form == kReadA || form == kReadB) return object.ReadScanned(form == kReadB, value, time, status);
        DbgMsg(kDWarn) << "Invalid resID for SharedVariableDynamicReadCallback: " << form;
        Fail(status, kErrGeneric, __LINE__);
    });
}

MgErr SharedVariableDynamicReadElements(uint32_t mustBeOpen, const uint32_t* refnum, DSHeader* dataSpace, uint32_t type,
                                        uint32_t anyType, uint32_t readsTime, void* value, ATime128* time,
                                        uint8_t* timedOut, uint8_t* mustWait, uint32_t* wait, uint32_t* failed,
                                        uint32_t* result) {
    if (result) *result = 0;
    *mustWait = *timedOut = 0;
    return WithObject(*refnum, failed, [&](IObject& object, Status* status) {
        // Containers have no values, and get the same code as a refnum without an object.
        if (!object.IsVariable()) return Fail(status, kErrNoObject, __LINE__);
        OpenWait toWaitFor;
        const NodeAccess node = {mustBeOpen != 0, kRead, readsTime == 1, dataSpace, type, anyType != 0};
        // Waiting for the opening looks to the node like a read that timed out, with mustWait
        // telling it to call again.
        if (PrepareNodeAccess(object, node, &toWaitFor, status)) {
            *mustWait = *timedOut = 1;
            return Tell(toWaitFor, wait, nullptr);
        }
        object.ReadElement(value, time, timedOut, wait, status);
        const bool hasNone = *timedOut || status->IsError();
        // Only streams get the default value. For other variables, value stays as ReadElement left
        // it.
        if (hasNone && object.AsNetworkStream()) TypeAt(dataSpace, type).ResetToDefaultData(value);
    });
}

MgErr SharedVariableDynamicWriteCallback(uint32_t mustBeOpen, uint32_t form, const uint32_t* refnum,
                                         DSHeader* dataSpace, uint32_t type, uint32_t anyType, const void* value,
                                         uint32_t* wait, uint32_t* second, uint32_t* failed, uint32_t* result) {
    enum Form : uint32_t { kWriteNow = 23782, kWriteA = 23787, kWriteB = 23788 };
    Tell({}, wait, second);
    if (result) *result = 0;
    return WithObject(*refnum, failed, [&](IObject& object, Status* status) {
        OpenWait toWaitFor;
        const NodeAccess node = {mustBeOpen != 0, kWrite, false, dataSpace, type, anyType != 0};
        if (PrepareNodeAccess(object, node, &toWaitFor, status)) return Tell(toWaitFor, wait, second);
        // The object is given whole, the pointer that WriteWhole passes on, and not value itself,
        // because the node's type may be a view of a larger value.
        WriteWhole(TypeAt(dataSpace, type), value, status, [&](const void* whole) {
            if (form == kWriteNow) return object.Write(whole, status);
            if (form == kWriteA || form == kWriteB) return object.WriteScanned(form == kWriteB, whole, status);
            DbgMsg(kDWarn) << "Invalid resID for SharedVariableDynamicWriteCallback: " << form;
            Fail(status, kErrGeneric, __LINE__);
        });
    });
}

// Works in two steps: the search collects URLs while the object is held, then each URL becomes a
// refnum in the array at found.
MgErr SharedVariableDynamicSearch(const uint32_t* refnum, uint32_t, const DSTM* types, uint32_t type,
                                  LStrHandle pattern, const uint8_t* access, uint32_t refnumType, UHandle* found) {
    const TDImpPtr refnumTD = types->Get(refnumType).type;
    std::vector<std::string> urls;
    // The node passes no error flag to this call, so a local one tells whether the search failed.
    uint32_t failed = 0;
    const MgErr err = WithObject(*refnum, &failed, [&](IObject& object, Status* status) {
        // The refnum's type narrows the search to its class. Without a class name the search uses
        // VariableObject, the ancestor of variables and containers alike.
        const char* const ownName = refnumTD.IsRCRefnum() ? IOClassName(OMGetIdForTD(refnumTD)) : nullptr;
        const char* const className = ownName ? ownName : "VariableObject";
        // Objects with a proxy are searched through it; the filter below is only for objects that
        // can be walked from here.
        if (const IOObjectProxied* const proxy = object.AsIOObjectProxied()) {
            urls = SearchThere(*proxy, type ? types->Get(type).type : TDImpPtr(), pattern, className, access, status);
            return;
        }
        SearchFilter filter;
        filter.className = className;
        filter.pattern = LStrHandleToStdString(pattern);
        if (access) filter.read = access[0], filter.write = access[1];
        if (type) filter.type = types->Get(type).type;
        urls = SearchDescendants(object, filter, status);
    });
    if (failed) return err;
    // Making refnums may open the objects that they name, so no lock is held here.
    const TDImpPtr& element = GetVariableObjectRefnumTDR();
    const TDImpPtr array = MakeArrayTD(1, element);
    if (const MgErr sized = SetArraySizeFromTDPtr(array, found, urls.size())) return sized;
    // With no results the handle may be null, and then there is no length to set.
    if (*found) *reinterpret_cast<int32_t*>(**found) = static_cast<int32_t>(urls.size());
    for (size_t i = 0; i < urls.size(); i++) {
        AutoDSHandle<LStrHandle> name;
        RefObject* made = nullptr;
        MgErr one = StdStringToLStrHandleSafe(urls[i], name.Var());
        if (!one) one = FindRefObjTDR(*name.Get(), &made, element, kDefaultRefObjOwner);
        if (one) return one;
        // Elements lie one after the other: with a DataSize of 4, the refnum for i = 2 goes 8
        // bytes after the first.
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
