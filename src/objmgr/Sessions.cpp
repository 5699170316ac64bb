#include "objmgr/Sessions.h"

#include <bit>
#include <cstring>

#include "events/ProgramEvents.h"
#include "execsupp/RefObjectPtrValidityChecker.h"
#include "execsupp/RsrcObjNames.h"
#include "execsupp/TextResults.h"
#include "execsys/CleanupProcs.h"
#include "execsys/DSHeader.h"
#include "execsys/DataSpace.h"
#include "execsys/EContext.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Strings.h"
#include "qxrt/Sessions.h"
#include "tdcore/Above.h"
#include "tdcore/TDRefnumImp.h"
#include "typedesc/DSTM.h"

// Values.

RefObject* RefObjOfValue(const void* value) {
    if (!value) return nullptr;
    if (!UDRefnumDataIsCookie()) {
        RefObject* object;
        std::memcpy(&object, value, sizeof object);
        return object;
    }
    RefObjCookie cookie;
    std::memcpy(&cookie, value, sizeof cookie);
    return RefObjCookieToRefObj(cookie);
}

void SetRefObjValue(void* value, const RefObject* object) {
    const RefObjCookie cookie = object && UDRefnumDataIsCookie() ? object->cookie : RefObjCookie{};
    if (UDRefnumDataIsCookie())
        std::memcpy(value, &cookie, sizeof cookie);
    else
        std::memcpy(value, &object, sizeof object);
}

// Cleanup procedures. They get the refnum's cookie, since the object may go earlier.

static_assert(sizeof(RefObjCookie) == sizeof(void*));
static void CloseWithProgram(void* argument) {
    uint32_t reason = 2;
    const auto cookie = std::bit_cast<RefObjCookie>(argument);
    GMCloseSesn(RefObjCookieToRefObj(cookie), {SesnEnd::kOfVI, false, nullptr, cookie}, &reason);
}
static void CloseWithVI(void* argument, VirtualInstrument* vi) {
    const auto cookie = std::bit_cast<RefObjCookie>(argument);
    GMCloseSesn(RefObjCookieToRefObj(cookie), {SesnEnd::kOfVI, false, vi, cookie});
}

static const VirtualInstrument* TopLevelVI() {
    const QE* const element = GetCurrentQE();
    DataSpace* const root = element ? TopLevelDataSpace(element->owner) : nullptr;
    return root ? root->Header()->vi : nullptr;
}

static uint32_t CleanupModeOf(const TDOMIdImpPtr& id) {
    if (const OMRCGenTypeProps* const props = FindSesnProps(id)) return props->CleanupMode();
    DbgMsg(kDPrintf) << "GMGetCleanupMode: why isn't a class manager defined yet for this???";
    return static_cast<uint32_t>(kSesnCleanupNever);
}

MgErr GMHandleCleanup(UserDefinedRefObject* object, uint32_t mode) {
    if (mode == static_cast<uint32_t>(kSesnCleanupNever)) return kErrNone;
    void* const argument = std::bit_cast<void*>(object->cookie);
    if (mode != kCleanOnIdleWithVI) {
        if (GetCurrentQE()) RTSetCleanupProc(CloseWithProgram, argument, static_cast<int32_t>(mode));
        return kErrNone;
    }
    const VirtualInstrument* const vi = TopLevelVI();
    if (!vi) {
        DbgMsg(kDWarn) << "NULL curElem in GMHandleCleanup";
        return kErrBadArg;
    }
    if (RefObjAddVI(object, vi)) RTSetCleanupProcWithVI(CloseWithVI, argument, kCleanOnIdleWithVI);
    return kErrNone;
}

static void RemoveCleanup(UserDefinedRefObject* object, const SesnUnregistration& how) {
    void* const argument = std::bit_cast<void*>(object->cookie);
    if (how.end == SesnEnd::kOfVI) {
        const VirtualInstrument* const vi = how.vi ? how.vi : TopLevelVI();
        if (vi) RefObjRemoveVI(object, vi);
        return;
    }
    if (!object->topLevelVIs.empty()) RTSetCleanupProcWithVI(CloseWithVI, argument, kCleanRemove);
    object->topLevelVIs.clear();
    RTSetCleanupProc(CloseWithProgram, argument, kCleanRemove);
}

// Finding.

// Finds the slot for a class name: that of the class itself, or of a class below it with a session.
static int32_t FindSlot(const UserDefinedRefObject& object, const char* className) {
    auto i = static_cast<int32_t>(object.sessions.size()) - 1;
    const auto classAt = [&object](int32_t index) {
        return index < 0 ? nullptr : object.sessions[static_cast<size_t>(index)].classDef;
    };
    for (const RefObjClassDefInternal* node = classAt(i); node; node = node->GetParent()) {
        if (i > 0 && node == classAt(i - 1)) i--;
        if (!std::strcmp(node->GetName(), className)) return i;
    }
    return -1;
}

MgErr GMFindSesn(const RefObject* refnum, const char* className, uint64_t* session, uint32_t* found, GMSesnInfo* info,
                 uint64_t* generation) {
    if (!session) return kErrBadArg;
    *session = 0;
    if (found) *found = 0;
    if (info) *info = {};
    if (generation) *generation = 0;
    if (!className && !info && !generation) {
        const bool isOpen = RefObjReadSession(refnum, session);
        if (found) *found = isOpen;
        return kErrNone;
    }
    const RefObjHold hold(refnum);
    const UserDefinedRefObject* const object = hold ? AsUserDefinedRefObject(refnum) : nullptr;
    if (!object || object->sessions.empty() || object->closing) return kErrNone;
    const int32_t slot = className ? FindSlot(*object, className) : 0;
    if (slot < 0) return kErrNone;
    const RefObjSession& one = object->sessions[static_cast<size_t>(slot)];
    *session = one.session;
    if (found) *found = 1;
    if (info)
        *info = {one.classDef ? one.classDef->GetName() : "", slot, static_cast<int32_t>(object->sessions.size()) - 1,
                 object->isProxied};
    if (generation && IsVariableClassName(object->className)) *generation = object->generation;
    return kErrNone;
}

// Registering.

// Call it with the mutex.
static MgErr SetOnlySession(UserDefinedRefObject* object, uint64_t session, const TDOMIdImpPtr& id, uint32_t cleanup) {
    if (object->sessions.empty())
        if (const MgErr err = RefObjAllocSessions(object, 1)) return err;
    RefObjSetSession(object, session, 0);
    if (!object->sessions[0].id) RefObjSetSessionId(object, id, FindGenericClass(id), 0);
    return GMHandleCleanup(object, cleanup == kSesnCleanupOfKind ? CleanupModeOf(id) : cleanup);
}

MgErr GMRegisterSesnTDR(const LStrHandle* name, uint64_t session, RefObject* existing, RefObject** out,
                        const TDImpPtr& type, uint32_t cleanup) {
    if (cleanup > kCleanOnIdle && cleanup != kCleanOnIdleWithVI && cleanup != static_cast<uint32_t>(kSesnCleanupNever))
        return kErrBadArg;
    if (!type.IsUDRefnum()) {
        if (type.IsRefnum())
            DbgMsg(kDWarnInternal) << "GMRegisterSesnTDRCore -- UhOh! Didn't expect to be here for other than "
                                      "UserDefinedRefKinds";
        return kErrBadArg;
    }
    RefObject* object = IsValidRefObj(existing) ? existing : nullptr;
    const bool hasName = name && *name;
    if (!hasName && !object && !out) return kErrNone;
    if (name && !hasName && out) object = nullptr;  // an empty name leaves the earlier object as it is
    if (hasName || !object)
        if (const MgErr err = FindOrAddRefObjEx(hasName ? **name : nullptr, &object, type, true, nullptr,
                                                kDefaultRefObjOwner, kCaseOfClass))
            return err;
    const RefObjHold hold(object);
    UserDefinedRefObject* const target = hold ? AsUserDefinedRefObject(object) : nullptr;
    if (!target) return kErrBadArg;
    if (out) *out = object;
    return SetOnlySession(target, session, GetOMIdPtr(type), cleanup);
}

bool IsMeant(const UserDefinedRefObject& object, const SesnUnregistration& how) {
    return IsNullRefObjCookie(how.cookie) || !std::memcmp(&object.cookie, &how.cookie, sizeof how.cookie);
}

void GMUnregisterSesn(RefObject* refnum, const SesnUnregistration& how, std::vector<RefObjSession>* freed) {
    const RefObjHold hold(refnum);
    UserDefinedRefObject* const object = hold ? AsUserDefinedRefObject(refnum) : nullptr;
    if (!object || !IsMeant(*object, how)) return;
    RemoveCleanup(object, how);
    if (!object->topLevelVIs.empty()) return;  // other programs use the session
    // A thread that is opening the sessions finds out by itself, and continues with the object.
    if (freed && !object->closing) *freed = object->sessions;
    if (!object->sessions.empty()) {
        uint64_t ref = 0;
        SetRefObjValue(&ref, object);
        UnregisterSession(ref);
        RefObjFreeSessions(object);
    }
    if (how.force || IsUnnamedRefObj(object)) RefObjDisposeByCookie(object->cookie);
}

// For libraries.

namespace {

struct UDSesn {
    LStrHandle* name;
    uint64_t session;
    LStrHandle *className, *tagName;
    uint32_t kind;
    RefObject** refnum;
    uint32_t cleanup;
    LStrHandle* library;
    uint32_t libraryFlag;
    bool isImage = false, isTask = false;  // the engine knows the functions of these two
};
using UDProcs = std::initializer_list<std::pair<ProcSelection, LStrHandle*>>;

std::string StringOf(const LStrHandle* text) {
    return std::string(TextOf(text ? *text : nullptr));
}
bool IsNamed(const RefObject* object, LStrHandle name) {
    const RefObjHold hold(object);
    return hold && !LHStrCmp(object->name, name);
}

SesnKindInfo InfoOf(const UDSesn& sesn, const std::string& className, const UDProcs& procs) {
    SesnKindInfo info;
    info.SetLibrary(sesn.isImage ? "ZdVisSvc.dll" : StringOf(sesn.library));
    info.libraryFlag = sesn.isImage ? 1 : sesn.libraryFlag;
    info.cleanupMode = sesn.cleanup;
    info.inheritanceMode = SesnKindInfo::UsualInheritance(className);
    for (const auto& [which, name] : procs) info.procs[which] = StringOf(name);
    if (sesn.isImage) {
        info.procs[kProcFlatten] = "QX_ImageDTFlatten";
        info.procs[kProcUnflatten] = "QX_ImageDTUnFlatten";
    }
    if (sesn.isTask && className.starts_with("ZDDAQ")) {
        info.procs[kProcEventReg] = "DAQRegisterEvent";
        info.procs[kProcEventFree] = "DAQUnregisterEvent";
    }
    return info;
}

MgErr UDRegisterSesnCore(const UDSesn& sesn, const UDProcs& procs, int32_t caseFlag = kCaseOfClass) try {
    if (!sesn.className || !*sesn.className || !sesn.tagName || !*sesn.tagName || !sesn.refnum) return kErrBadArg;
    const std::string className = StringOf(sesn.className);
    const TDOMIdImpPtr id = MakeSesnKindId(static_cast<uint16_t>(sesn.kind), className, StringOf(sesn.tagName));
    const TDImpPtr type = MakeCanonicalRefnumTD(id);
    if (!type) return kErrGeneric;
    if (!FindGenericClass(id))
        GMDefineKindClass(id, InfoOf(sesn, className, procs));  // the session counts even if this fails

    const LStrHandle name = sesn.name ? *sesn.name : nullptr;
    RefObject* object = IsValidRefObj(*sesn.refnum) ? *sesn.refnum : nullptr;
    if (object && !IsNamed(object, name)) {
        const RefObjHold hold(object);
        UserDefinedRefObject* const old = hold ? AsUserDefinedRefObject(object) : nullptr;
        if (old && !old->sessions.empty() && !old->closing) {
            RemoveCleanup(old, {});
            RefObjFreeSessions(old);
        }
        object = nullptr;
    }
    if (!object)
        if (const MgErr err =
                FindOrAddRefObjEx(name ? *name : nullptr, &object, type, true, nullptr, kDefaultRefObjOwner, caseFlag))
            return err;
    const RefObjHold hold(object);
    UserDefinedRefObject* const target = hold ? AsUserDefinedRefObject(object) : nullptr;
    if (!target) return kErrBadArg;
    *sesn.refnum = object;
    return SetOnlySession(target, sesn.session, id, sesn.cleanup);
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

TDImpPtr TypeOfTexts(const LStrHandle* className, const LStrHandle* tagName, uint32_t kind) {
    return MakeCanonicalRefnumTD(MakeSesnKindId(static_cast<uint16_t>(kind), StringOf(className), StringOf(tagName)));
}

}  // namespace

MgErr UDRegisterSesn(LStrHandle* name, uint64_t session, LStrHandle* className, LStrHandle* tagName, RefObject** refnum,
                     uint32_t cleanup, LStrHandle* library, uint32_t libraryFlag, LStrHandle* open, LStrHandle* close) {
    const bool isImage = TextOf(className ? *className : nullptr).starts_with("TEVRINImage");
    const uint32_t kind = isImage ? kRefnumUserDefinedTagFlatten : kRefnumUserDefined;
    return UDRegisterSesnCore({name, session, className, tagName, kind, refnum, cleanup, library, libraryFlag, isImage},
                              {{kProcOpen, open}, {kProcClose, close}});
}

#define SESN_KIND                                                                                                      \
    LStrHandle *name, uint64_t session, LStrHandle *className, LStrHandle *tagName, uint32_t kind, RefObject **refnum, \
        uint32_t cleanup, LStrHandle *library, uint32_t libraryFlag, LStrHandle *open, LStrHandle *close
#define SESN \
    { name, session, className, tagName, kind, refnum, cleanup, library, libraryFlag }

MgErr UDRegisterSesnKind(SESN_KIND) {
    return UDRegisterSesnCore(
        {name, session, className, tagName, kind, refnum, cleanup, library, libraryFlag, false, true},
        {{kProcOpen, open}, {kProcClose, close}});
}
MgErr UDRegisterSesnKind2(SESN_KIND, LStrHandle* registerEvent, LStrHandle* unregisterEvent) {
    return UDRegisterSesnCore(
        SESN,
        {{kProcOpen, open}, {kProcClose, close}, {kProcEventReg, registerEvent}, {kProcEventFree, unregisterEvent}});
}
MgErr UDRegisterSesnKind3(SESN_KIND, LStrHandle* registerEvent, LStrHandle* unregisterEvent, uint32_t caseSensitive) {
    return UDRegisterSesnCore(
        SESN,
        {{kProcOpen, open}, {kProcClose, close}, {kProcEventReg, registerEvent}, {kProcEventFree, unregisterEvent}},
        caseSensitive != 0);
}
MgErr UDRegisterSesnKind4(LStrHandle* name, uint64_t session, LStrHandle* className, LStrHandle* tagName, uint32_t kind,
                          RefObject** refnum, uint32_t cleanup, LStrHandle* library, uint32_t libraryFlag,
                          LStrHandle* open, LStrHandle* preferredOpen, LStrHandle* close, LStrHandle* registerEvent,
                          LStrHandle* unregisterEvent, uint32_t caseSensitive) {
    return UDRegisterSesnCore(SESN,
                              {{kProcOpen, open},
                               {kProcClose, close},
                               {kProcOpenWithContext, preferredOpen},
                               {kProcEventReg, registerEvent},
                               {kProcEventFree, unregisterEvent}},
                              caseSensitive != 0);
}
MgErr UDRegisterSesnFlatten(SESN_KIND, LStrHandle* flatten, LStrHandle* unflatten) {
    return UDRegisterSesnCore(
        SESN, {{kProcOpen, open}, {kProcClose, close}, {kProcFlatten, flatten}, {kProcUnflatten, unflatten}});
}
MgErr UDRegisterSesnFlatten2(SESN_KIND, LStrHandle* flatten, LStrHandle* unflatten) {
    return UDRegisterSesnCore(
        SESN, {{kProcOpen, open}, {kProcClose, close}, {kProcFlatten2, flatten}, {kProcUnflatten, unflatten}});
}
MgErr UDRegisterSesnFlattenEvents(SESN_KIND, LStrHandle* flatten, LStrHandle* unflatten, LStrHandle* registerEvent,
                                  LStrHandle* unregisterEvent) {
    return UDRegisterSesnCore(SESN, {{kProcOpen, open},
                                     {kProcClose, close},
                                     {kProcFlatten2, flatten},
                                     {kProcUnflatten, unflatten},
                                     {kProcEventReg, registerEvent},
                                     {kProcEventFree, unregisterEvent}});
}
MgErr UDRegisterSesnFlatten3(SESN_KIND, LStrHandle* flatten, LStrHandle* unflatten, LStrHandle* registerEvent,
                             LStrHandle* unregisterEvent) {
    return UDRegisterSesnCore(SESN, {{kProcOpen, open},
                                     {kProcClose, close},
                                     {kProcFlatten3, flatten},
                                     {kProcUnflatten, unflatten},
                                     {kProcEventReg, registerEvent},
                                     {kProcEventFree, unregisterEvent}});
}
MgErr UDRegisterSesnFlatten4(SESN_KIND, LStrHandle* flatten, LStrHandle* unflatten, LStrHandle* registerEvent,
                             LStrHandle* unregisterEvent, LStrHandle* classInfo) {
    return UDRegisterSesnCore(SESN, {{kProcOpen, open},
                                     {kProcClose, close},
                                     {kProcFlatten3, flatten},
                                     {kProcUnflatten, unflatten},
                                     {kProcEventReg, registerEvent},
                                     {kProcEventFree, unregisterEvent},
                                     {kProcClassInfo, classInfo}});
}

MgErr UDCookieToSesn(RefObject* const* refnum, uint64_t* session) {
    return GMFindSesn(refnum ? *refnum : nullptr, nullptr, session, nullptr);
}
MgErr UDCookieToName(LStrHandle* name, RefObject* const* refnum) {
    return name && refnum ? CopyRsrcObjNameToStr(refnum, name, kWholeRefObjName) : MgErr{kErrBadArg};
}

MgErr UDUnregisterSesn(RefObject** refnum) {
    if (!refnum) return kErrNone;
    GMUnregisterSesn(*refnum);
    if (!IsValidRefObj(*refnum)) *refnum = nullptr;
    return kErrNone;
}

// The search for an unknown name makes an object, which is removed again.
static MgErr Unregister(LStrHandle* name, const TDImpPtr& type, const SesnUnregistration& how) {
    if (!type) return kErrGeneric;
    RefObject* object = nullptr;
    bool created = false;
    if (const MgErr err = FindOrAddRefObjEx(name && *name ? **name : nullptr, &object, type, true, &created,
                                            kDefaultRefObjOwner, kCaseOfClass))
        return err;
    GMUnregisterSesn(object, created ? SesnUnregistration{SesnEnd::kForGood, true} : how);
    return created ? MgErr{kErrBadArg} : MgErr{kErrNone};
}
MgErr UDUnregisterSesnByName(LStrHandle* name, LStrHandle* className, LStrHandle* tagName, uint32_t kind) {
    return Unregister(name, TypeOfTexts(className, tagName, kind), {});
}
MgErr UDRemoveSesnKind(LStrHandle* name, LStrHandle* className, LStrHandle* tagName, uint32_t kind, uint32_t reason) {
    return Unregister(name, TypeOfTexts(className, tagName, kind), {reason ? SesnEnd::kForGood : SesnEnd::kOfVI, true});
}
MgErr UDRemoveSesn(LStrHandle* name, LStrHandle* className, LStrHandle* tagName, uint32_t reason) {
    return UDRemoveSesnKind(name, className, tagName, kRefnumUserDefined, reason);
}

// For programs.

MgErr GMCookieToSesn(RefObject* refnum, uint64_t* session, uint32_t* found) {
    return GMFindSesn(refnum, nullptr, session, found);
}
MgErr GMHandleToSesn(RefObject* const* refnum, uint64_t* session, uint32_t* found) {
    return refnum && *refnum ? GMCookieToSesn(*refnum, session, found) : MgErr{kErrBadArg};
}
MgErr GMRegisterSesn(const LStrHandle* name, uint64_t session, RefObject* existing, RefObject** refnum,
                     const DSTM* types, int32_t index, uint32_t cleanup) {
    if (!types || index < 0) return kErrBadArg;
    return GMRegisterSesnTDR(name, session, existing, refnum, types->Get(static_cast<uint32_t>(index)).type, cleanup);
}
MgErr GMDisposeSesnPrivate(RefObject** refnum) {
    return UDUnregisterSesn(refnum);
}
