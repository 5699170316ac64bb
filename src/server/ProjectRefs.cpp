/*
 * Keeps project references in the reference table that all kinds share, and finds, releases,
 * compares and casts them by number. The table is locked only while a number is looked up, made or
 * forgotten; a Held then keeps the reference alive, so its own methods run without the lock.
 * Whether a reference is marked for a called program comes from a flag of the thread that
 * registers it.
 */
#include "server/ProjectRefs.h"

#include <utility>

#include "execsys/EContext.h"
#include "qxrt/References.h"
#include "qxscene/SceneRefs.h"
#include "server/Application.h"
#include "server/ReferencesPriv.h"
#include "typedesc/ObjectClasses.h"
#include "windows/PostWork.h"

bool IsProjRefClass(int32_t classId) {
    for (const int32_t one : {kProjectRefClass, kItemRefClass, kVariableRefClass, kTagSetRefClass, kProviderRefClass,
                              kCopyOperationRefClass, kItemTypeRefClass, kCopyItemRefClass, kCopyConflictRefClass,
                              kCopyExpertRefClass, kFilesViewRefClass})
        if (QXObjClassIsA(classId, one)) return true;
    return IsSceneRefClass(classId);
}

static thread_local bool tMakesRefsForCallee;
// Keeping the earlier value lets these scopes nest: off inside of on gives on again afterwards.
RefsForCallee::RefsForCallee(bool on) : m_before(std::exchange(tMakesRefsForCallee, on)) {}
RefsForCallee::~RefsForCallee() {
    tMakesRefsForCallee = m_before;
}

uint32_t RegisterProjRef(ProjRef& ref) {
    // Set before the number exists, so that no thread can find the reference without its mark.
    ref.isForCallee = tMakesRefsForCallee;
    RefTables& its = TheRefs();
    const RefLock lock(its.mutex);
    return ref.refnum = its.NewNumberLocked(&ref);
}

static Held<ProjRef> FindProjRef(uint32_t refnum) {
    RefTables& its = TheRefs();
    const RefLock lock(its.mutex);
    const Held<ServerRef> found = refnum ? its.FindLocked(refnum) : Held<ServerRef>();
    // Numbers of all kinds share the table, so the kind must be checked before the cast.
    const bool isOne = found && found->kind == ServerRef::Kind::kProject;
    return isOne ? Held<ProjRef>(static_cast<ProjRef*>(found.get())) : Held<ProjRef>();
}
Held<ProjRef> ResolveProjRef(uint32_t refnum) {
    // Releasing and comparing use FindProjRef instead, since they must also work when the object
    // has gone.
    const Held<ProjRef> ref = FindProjRef(refnum);
    return ref && ref->HasObject() ? ref : Held<ProjRef>();
}

// Releases the number at once. Its object belongs to the UI thread, and goes there.
MgErr ThisApp::ReleaseProjRef(uint32_t refnum, bool) {
    RefTables& its = TheRefs();
    Held<ServerRef> last;
    {
        const RefLock lock(its.mutex);
        const Held<ServerRef> found = refnum ? its.FindLocked(refnum) : Held<ServerRef>();
        if (!found || found->kind != ServerRef::Kind::kProject) return kErrNoObject;
        // The hold of the table moves out of the locked block, so the reference can't be destroyed
        // under the lock. Of two threads that release the same number, only one gets here, and
        // Close is called once.
        last = its.ForgetNumberLocked(refnum);
    }
    const Held<ProjRef> ref(static_cast<ProjRef*>(last.get()));
    if (IsUIThreadContext())
        ref->Close();
    else
        PostWork([ref] { ref->Close(); });  // when memory runs out, the item stays in use
    return kErrNone;
}

MgErr ProjRefRelease(uint32_t refnum) {
    const Held<ProjRef> ref = FindProjRef(refnum);
    if (!ref) return kErrNoObject;
    DontCloseWithProgram(ProjRefRelease, refnum);
    return ref->owner->ReleaseProjRef(refnum, false);
}
int32_t CompareProjRefs(uint32_t a, uint32_t b) {
    // Equal numbers count as the same without a lookup, even if they are 0 or already released.
    if (a == b) return 1;
    const Held<ProjRef> first = FindProjRef(a), second = FindProjRef(b);
    return first && second && first->IsSameObject(*second);
}

MgErr ThisApp::ProjRefTypeCast(uint32_t refnum, CastRequest& request) {
    enum Mode : uint32_t { kMakesNewRef = 0x4 };
    request.refnum = 0;
    const Held<ProjRef> ref = ResolveProjRef(refnum);
    if (!ref) return kErrNoObject;
    const int32_t row = QXObjClassTableIndex(ref->GetObjectClass());
    if (row < 0 || !TypeCastCompatible(request.target, QXObjClassType(row))) return kErrCannotCast;
    if (!(request.mode & kMakesNewRef)) {
        request.refnum = refnum;
        return kErrNone;
    }
    // A reference that Duplicate registers on this thread gets the mark of the original, whatever
    // the thread's flag was.
    const RefsForCallee alike(ref->isForCallee);
    const Held<ProjRef> copy = ref->Duplicate();
    if (!copy) return kErrBadArg;
    request.refnum = copy->refnum;
    return copy->refnum ? kErrNone : MgErr{kErrNoMemory};
}
