// Opening and closing the sessions of a refnum through the libraries of its kind.
//
// Where classes descend from each other, each library along the chain has a session of its own. They are opened from
// the root on, and appear in the refnum when all are open; if one fails, those before it are closed again. Meanwhile
// the object is marked, and others that want to open it wait.
#include <cstring>
#include <utility>

#include "context/ContextIds.h"
#include "execsys/EContext.h"
#include "execsys/ExecContext.h"
#include "execsys/UIThreadTime.h"
#include "mgcore/DebugStream.h"
#include "mgcore/KeptModes.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "objmgr/Sessions.h"
#include "qxrt/Errors.h"
#include "qxrt/Execution.h"
#include "qxrt/Sessions.h"
#include "qxrt/Time.h"
#include "tdcore/TDOMIdKinds.h"
#include "tdcore/TDRefnumImp.h"
#include "typedesc/DSTM.h"

namespace {

// A proxy's functions get these in place of the arguments of a library.
struct ProxyArgs {
    const char *library, *function;
    uint32_t libraryFlag;
    const char* className;
    int32_t index, lastIndex, format;
    void* argument;
    uint32_t opensWithContext, firstSession;
};
static_assert(offsetof(ProxyArgs, argument) == 48 && offsetof(ProxyArgs, firstSession) == 60);

using OpenProc = MgErr(LStrHandle* name, uint64_t* session);
using OpenExProc = MgErr(LStrHandle* name, LStrHandle leafClass, LStrHandle second, uint64_t* session);
using OpenContextProc = MgErr(LStrHandle* name, uint64_t* session, uint32_t* context);
using OpenContextExProc = MgErr(LStrHandle* name, LStrHandle leafClass, LStrHandle second, uint64_t* session,
                                uint32_t* context);
using OpenProxyProc = MgErr(LStrHandle* name, LStrHandle leafClass, LStrHandle second, ProxyArgs* args,
                            uint64_t* session, uint32_t* context);
using CloseProc = MgErr(uint64_t session);
using CloseProxyProc = MgErr(uint64_t session, ProxyArgs* args);
using LeafClassProc = MgErr(LStrHandle* name, const char* tagName, uint32_t* context, LStrHandle* leafClass,
                            LStrHandle* second, uint32_t* isProxied, const GMRCClassDefinition* tree, void* argument);

// The texts to which a proxy's arguments point.
struct ProxyCall {
    ProxyCall(const TDOMIdImpPtr& id, ProcSelection function, size_t index, size_t count, void* argument)
        : info(FindSesnProps(id)->Info()),
          library(info.LibraryPath()),
          className(IOClassName(id) ? IOClassName(id) : "") {
        args = {library.c_str(),
                info.procs[function].c_str(),
                info.libraryFlag,
                className.c_str(),
                static_cast<int32_t>(index),
                static_cast<int32_t>(count) - 1,
                1,
                argument,
                function == kProcOpenWithContext,
                0};
    }
    const SesnKindInfo info;
    const std::string library, className;
    ProxyArgs args;
};

// A proxy may serve a whole branch of classes.
template <class Function>
MgErr FindProxiedFunction(const TDOMIdImpPtr& id, ProcSelection which, Function** function) {
    *function = nullptr;
    for (const OMClass* omClass = FindGenericClass(id); omClass; omClass = omClass->FirstParentClass()) {
        const MgErr err = static_cast<const OMRCGenClass*>(omClass)->props.Resolve(which, function);
        if (err || *function) return err;
    }
    DbgMsg(kDWarnInternal) << "Unable to locate open function for proxied refnum";
    return kErrBadArg;
}

// The sessions of one refnum while they are being opened.
struct Opening {
    std::vector<TDOMIdImpPtr> ids;  // of the classes, from the root on
    AutoDSHandle<LStrHandle> name, leafClass, second;
    bool hasName = false, isChain = false, isProxied = false;
    void* proxyArgument = nullptr;
    std::vector<RefObjSession> sessions;

    MgErr OpenAll();
    void CloseAll();  // closes the sessions that it has opened

private:
    MgErr OpenOne(const TDOMIdImpPtr& id, bool* opened, uint64_t* session);
};

MgErr CloseOne(const RefObjSession& session, size_t index, size_t count, bool isProxied, void* proxyArgument) {
    const KeptModes kept;
    const OMRCGenTypeProps* const props = FindSesnProps(session.id);
    if (!props) {
        DbgMsg(kDPrintf) << "Warning in GMCloseSesnCore: There is not enough information to fully close the session";
        return kErrNone;
    }
    if (isProxied) {
        CloseProxyProc* close;
        if (const MgErr err = FindProxiedFunction(session.id, kProcCloseProxy, &close)) return err;
        ProxyCall call(session.id, kProcClose, index, count, proxyArgument);
        return close(session.session, &call.args);
    }
    CloseProc* close;
    const MgErr err = props->Resolve(kProcClose, &close);
    return err || !close ? err : close(session.session);
}

MgErr Opening::OpenOne(const TDOMIdImpPtr& id, bool* opened, uint64_t* session) {
    const KeptModes kept;
    *opened = true;
    LStrHandle* const theName = hasName ? name.Var() : nullptr;
    uint32_t context = QXContextGetId(CurrentAppContext());
    const OMRCGenTypeProps* const props = FindSesnProps(id);
    if (!props) {
        DbgMsg(kDWarnInternal) << "There is not enough information to open a session";
        return kErrBadArg;
    }
    if (isProxied) {
        OpenProxyProc* open;
        if (const MgErr err = FindProxiedFunction(id, kProcOpenWithContextProxy, &open)) return err;
        const bool hasContext = !props->Info().procs[kProcOpenWithContext].empty();
        ProxyCall call(id, hasContext ? kProcOpenWithContext : kProcOpen, sessions.size(), ids.size(), proxyArgument);
        if (!*call.args.library || !*call.args.function) {
            DbgMsg(kDWarnInternal) << "Unable to determine proxy open library or function.";
            return kErrBadArg;
        }
        call.args.firstSession = sessions.empty() ? 0 : static_cast<uint32_t>(sessions[0].session);
        return open(theName, leafClass.Get(), second.Get(), &call.args, session, &context);
    }
    ExtProc open;
    if (const MgErr err = props->Resolve(kProcOpenWithContext, &open)) return err;
    if (open)
        return isChain ? reinterpret_cast<OpenContextExProc*>(open)(theName, leafClass.Get(), second.Get(), session,
                                                                    &context)
                       : reinterpret_cast<OpenContextProc*>(open)(theName, session, &context);
    if (const MgErr err = props->Resolve(kProcOpen, &open)) return err;
    if (open)
        return isChain ? reinterpret_cast<OpenExProc*>(open)(theName, leafClass.Get(), second.Get(), session)
                       : reinterpret_cast<OpenProc*>(open)(theName, session);
    *opened = false;
    return kErrNone;
}

MgErr Opening::OpenAll() {
    for (const TDOMIdImpPtr& id : ids) {
        bool opened;
        uint64_t session = 0;
        MgErr err = TryMgErr([&] { return OpenOne(id, &opened, &session); });
        if (!err && !opened && !isChain) return kErrNone;
        if (!err) sessions.push_back({session, id, GetClassDefForOMClass(FindGenericClass(id))});
        if (err) {
            CloseAll();
            return err;
        }
    }
    return kErrNone;
}

void CloseSessions(const std::vector<RefObjSession>& sessions, bool isProxied, void* proxyArgument) {
    for (size_t i = sessions.size(); i-- > 0;)
        TryMgErr([&] { return CloseOne(sessions[i], i, sessions.size(), isProxied, proxyArgument); });
}
void Opening::CloseAll() {
    CloseSessions(sessions, isProxied, proxyArgument);
    sessions.clear();
}

// The classes that get sessions. When one library serves several classes, only the one furthest from the root gets a
// session.
std::vector<TDOMIdImpPtr> ClassesByLibrary(OMRCGenClass* leaf) {
    std::vector<TDOMIdImpPtr> ids;
    std::string lastFile, lastName;
    for (OMClass* omClass = leaf; omClass; omClass = omClass->FirstParentClass()) {
        const std::string file = static_cast<OMRCGenClass*>(omClass)->props.Info().file, &name = omClass->Names().name;
        const bool isOfFiles = lastName.starts_with("FileVariable") && !name.starts_with("FileVariable");
        if (!ids.empty() && file == lastFile && !isOfFiles) continue;
        ids.insert(ids.begin(), omClass->Id());
        lastFile = file;
        lastName = name;
    }
    return ids;
}

// The library may know the class of a session better than the refnum's type does.
MgErr FindLeafClass(const SesnToOpen& what, RefObject* refnum, Opening* opening, OMRCGenClass** leaf) {
    TDOMIdImpPtr id = what.id;
    const std::string className = OMIdTypeName(id);
    OMRCGenClass* own = FindGenericClass(id);
    if (!own) return kErrNoRefnumClass;
    {
        const RefObjHold hold(refnum);
        const UserDefinedRefObject* const object = hold ? AsUserDefinedRefObject(refnum) : nullptr;
        const std::string name = object ? LStrHandleToStdString(object->secondaryName) : std::string();
        OMRCGenClass* const ofObject =
            name.empty() ? nullptr : FindGenericClass(MakeSesnKindId(id->Kind(), className, name));
        if (ofObject && ofObject->DescendsFrom(own)) own = ofObject;
    }
    *leaf = own;
    OMClass* root = own;
    while (OMClass* const parent = root->FirstParentClass()) root = parent;
    LeafClassProc* find;
    if (const MgErr err = static_cast<OMRCGenClass*>(root)->props.Resolve(kProcLeafClassForTag, &find)) return err;
    if (!find) return kErrNone;
    uint32_t context = QXContextGetId(CurrentAppContext()), isProxied = 0;
    const char* const tagName = IOClassName(own->Id());
    if (const MgErr err = find(opening->name.Var(), tagName ? tagName : "", &context, opening->leafClass.Var(),
                               opening->second.Var(), &isProxied, what.tree, what.proxyArgument))
        return err;
    opening->isProxied = isProxied != 0;
    const std::string leafName = LStrHandleToStdString(opening->leafClass.Get());
    if (leafName.empty()) return kErrNone;
    *leaf = FindGenericClass(MakeSesnKindId(id->Kind(), className, leafName));
    if (!*leaf) {
        DbgMsg(kDWarnInternal) << "Unable to get om class from id";
        return kErrNoRefnumClass;
    }
    const bool isRelated = *leaf == own || (*leaf)->DescendsFrom(own) || own->DescendsFrom(*leaf);
    return isRelated ? kErrNone : MgErr{kErrCannotCast};
}

// Counts a user of a session that lasts as long as it has users.
void JoinUsers(UserDefinedRefObject* object) {
    const OMRCGenTypeProps* const props = FindSesnProps(object->sessions[0].id);
    if (props && props->CleanupMode() == kCleanOnIdleWithVI && GetCurrentQE())
        GMHandleCleanup(object, kCleanOnIdleWithVI);
}

// Waits for another thread. The library that opens the session there may need the UI thread meanwhile.
void WaitUntil(std::latch& settled) {
    IQXManagerMinimal* const manager = IsUIThreadContext() ? GetManagerInterface() : nullptr;
    for (; manager && !settled.try_wait(); ThSleep(1)) manager->ProcessOSEvents();
    settled.wait();
}

// Makes this thread the one that opens the object's sessions, after waiting for any other. False when there is nothing
// to open.
bool ClaimForOpening(RefObject* refnum, MgErr* err) {
    for (;;) {
        std::shared_ptr<std::latch> settled;
        {
            const RefObjHold hold(refnum);
            UserDefinedRefObject* const object = hold ? AsUserDefinedRefObject(refnum) : nullptr;
            if (!object) return false;
            if (IsVariableClassName(object->className) && object->generation == kRetiredGeneration) {
                *err = kErrVariableClosed;
                return false;
            }
            if (!object->closing) {
                if (!object->sessions.empty()) {
                    JoinUsers(object);
                    return false;
                }
                object->settled = std::make_shared<std::latch>(1);
                object->closing = true;
                return true;
            }
            settled = object->settled;
        }
        WaitUntil(*settled);
    }
}

// Opens the sessions of a refnum that this thread has claimed.
MgErr OpenClaimed(const SesnToOpen& what, RefObject* refnum) {
    std::shared_ptr<std::latch> settled;
    Opening opening;
    opening.proxyArgument = what.proxyArgument;
    opening.hasName = what.useName;
    {
        const RefObjHold hold(refnum);
        if (!hold) return kErrNone;
        settled = AsUserDefinedRefObject(refnum)->settled;
        if (refnum->name) CopyLStr(refnum->name, opening.name.Var());
    }
    const MgErr err = TryMgErr([&]() -> MgErr {
        const OMRCGenTypeProps* const props = FindSesnProps(what.id);
        opening.isChain = props && props->InheritanceMode() == SesnKindInfo::kStrictInheritance;
        if (opening.isChain) {
            OMRCGenClass* leaf;
            if (const MgErr found = FindLeafClass(what, refnum, &opening, &leaf)) return found;
            const char* const tagName = IOClassName(leaf->Id());
            const GMRCClassDefinition* const served =
                opening.isProxied && what.tree && tagName ? FindClassDef(*what.tree, tagName) : nullptr;
            if (const MgErr missing = served ? GMCheckClassTreeLoaded(*served) : MgErr{kErrNone}) return missing;
            opening.ids = ClassesByLibrary(leaf);
        } else {
            opening.ids = {what.id};
        }
        return opening.OpenAll();
    });
    MgErr registered = kErrNone;
    {
        const RefObjHold hold(refnum);
        UserDefinedRefObject* const object = hold ? AsUserDefinedRefObject(refnum) : nullptr;
        if (object && object->settled == settled) {
            if (!err && !opening.sessions.empty()) {
                registered = RefObjAllocSessions(object, static_cast<int32_t>(opening.sessions.size()));
                if (!registered) {
                    object->isProxied = opening.isProxied;
                    object->sessions = std::exchange(opening.sessions, {});
                    GMHandleCleanup(object, FindSesnProps(what.id)->CleanupMode());
                }
            }
            object->closing = false;  // from here on other threads see all sessions
            RefObjPublishSession(object);
        }
    }
    settled->count_down();
    opening.CloseAll();  // the refnum has gone meanwhile
    return err ? err : registered;
}

}  // namespace

MgErr GMOpenSesnCore(const SesnToOpen& what, void* refnumValue) {
    if (!refnumValue || !what.type.IsUDRefnum() || !OMIsGenericId(what.id)) return kErrBadArg;
    RefObject* refnum = RefObjOfValue(refnumValue);
    const bool isLive = IsValidRefObj(refnum);
    if (!isLive) {
        // A refnum without a name that could be opened gets its session at its first use.
        const OMRCGenTypeProps* const props = FindSesnProps(what.id);
        const SesnKindInfo info = props ? props->Info() : SesnKindInfo();
        const bool isPlain = info.inheritanceMode != SesnKindInfo::kStrictInheritance &&
                             info.procs[kProcOpenWithContext].empty() && !info.procs[kProcOpen].empty();
        refnum = nullptr;
        if (const MgErr err =
                FindOrAddRefObjEx(nullptr, &refnum, what.type, true, nullptr, kDefaultRefObjOwner, kCaseOfClass))
            return err;
        if (!what.useName && isPlain) {
            const MgErr err = GMRegisterSesnTDR(nullptr, 0, refnum, nullptr, what.type, kSesnCleanupOfKind);
            if (err)
                GMUnregisterSesn(refnum);
            else
                SetRefObjValue(refnumValue, refnum);
            return err;
        }
    }
    MgErr err = kErrNone;
    if (ClaimForOpening(refnum, &err)) {
        err = OpenClaimed(what, refnum);
    } else if (!err && !what.useName) {
        DbgMsg(kDWarnInternal) << "Prop Node without refnum should never skip Open Session";
    }
    if (!isLive && err)
        GMUnregisterSesn(refnum);
    else if (!isLive)
        SetRefObjValue(refnumValue, refnum);
    return err;
}

MgErr GMOpenSesn(const char* className, const char* tagName, int16_t kind, void* refnum, const DSTM* types,
                 int32_t index, int32_t useName) {
    if (!className || !tagName || !types || index < 0) return kErrBadArg;
    return GMOpenSesnCore({nullptr, types->Get(static_cast<uint32_t>(index)).type,
                           MakeSesnKindId(static_cast<uint16_t>(kind), className, tagName), useName != 0, nullptr},
                          refnum);
}

MgErr GMOpenSesnForClassDef(const GMRCClassDefinition* node, int16_t kind, void* refnum, const DSTM* types,
                            int32_t index, int32_t useName, void* proxyArgument) {
    if (!node || !types || index < 0) return kErrBadArg;
    const TDOMIdImpPtr id =
        MakeSesnKindId(static_cast<uint16_t>(kind), node->Text(node->className), node->Text(node->tagName));
    const MgErr err =
        GMOpenSesnCore({node, types->Get(static_cast<uint32_t>(index)).type, id, useName != 0, proxyArgument}, refnum);
    if (!err) return kErrNone;
    RefObject* const object = RefObjOfValue(refnum);
    const RefObjHold hold(object);
    if (UserDefinedRefObject* const variable = hold ? AsVariableRefObj(object) : nullptr)
        FreeRefObj(variable, false, false);
    return err;
}

MgErr GMCloseSesn(RefObject* refnum, const SesnUnregistration& how, void* proxyArgument) {
    bool isProxied = false;
    SesnUnregistration ofThis = how;
    {
        const RefObjHold hold(refnum);
        UserDefinedRefObject* const object = hold ? AsUserDefinedRefObject(refnum) : nullptr;
        if (!object || !IsMeant(*object, how) || object->sessions.empty() || object->closing) return kErrNone;
        ofThis.cookie = object->cookie;
        isProxied = object->isProxied;
        if (IsVariableClassName(object->className)) FreeRefObj(object, false, false);
    }
    std::vector<RefObjSession> freed;
    GMUnregisterSesn(refnum, ofThis, &freed);
    CloseSessions(freed, isProxied, proxyArgument);
    return kErrNone;
}

MgErr OMDuplicateSession(const TDImpPtr& type, RefObject* source, RefObject** target) {
    if (!source || !target) return kErrBadArg;
    uint64_t session = 0;
    uint32_t found = 0;
    GMFindSesn(source, nullptr, &session, &found);
    if (!found) {
        GMCloseSesn(*target, {SesnEnd::kOfVI});
        *target = nullptr;
        return kErrNone;
    }
    const OMRCGenTypeProps* const props = FindSesnProps(GetOMIdPtr(type));
    if (!props) return kErrBadArg;
    MgErr (*duplicate)(uint64_t session, uint64_t * copy);
    const MgErr err = props->Resolve(kProcDuplicate, &duplicate);
    if (err || !duplicate) return err;
    uint64_t copy = 0;
    if (const MgErr failed = duplicate(session, &copy)) return failed;
    return GMRegisterSesnTDR(nullptr, copy, *target, target, type, kSesnCleanupOfKind);
}
