// Functions by which programs close and compare references.
#include <algorithm>
#include <cstring>
#include <optional>
#include <set>

#include "execsys/CleanupProcs.h"
#include "execsys/DataSpace.h"
#include "execsys/EContext.h"
#include "execsys/LeakReport.h"
#include "linker/CloseOperation.h"
#include "linker/RenameVI.h"
#include "mgcore/DebugStream.h"
#include "qxrt/Loading.h"
#include "qxrt/ObjectReferences.h"
#include "qxrt/ProgramTools.h"
#include "qxrt/References.h"
#include "server/ProjectRefs.h"
#include "server/ReferencesPriv.h"
#include "server/TargetRefs.h"
#include "server/VisitRefnums.h"
#include "typedesc/DSTM.h"
#include "typedesc/ObjectClasses.h"
#include "vi/VI.h"
#include "vi/VISettings.h"
#include "windows/PostWork.h"

MgErr QXAppRefRelease(uint32_t refnum) {
    const Held<AppRefCore> application = ResolveQXAppRef(refnum);
    return application ? application->ReleaseAppRef(refnum) : MgErr{kErrBadArg};
}

// References that a program leaves open are closed by the exported functions themselves: compiled code may register and
// withdraw these, too.
using ReleaseProc = MgErr(uint32_t refnum);
static CleanupProc ClosingProc(ReleaseProc* release) {
    // Going through void (*)() is the usual way to change a function type without a compiler
    // warning. The function must be cast back to its real type before it is called.
    return reinterpret_cast<CleanupProc>(reinterpret_cast<void (*)()>(release));
}
static void SetClosing(ReleaseProc* release, uint32_t refnum, int32_t mode) {
    RTSetCleanupProc(ClosingProc(release), reinterpret_cast<void*>(uintptr_t{refnum}), mode);
}
// Moves the closing of a reference from the running program to the given VI. It is withdrawn
// first, so that the number isn't left registered with both.
MgErr CloseVIRefWith(VirtualInstrument& vi, uint32_t refnum) {
    DontCloseWithProgram(VIRefRelease, refnum);
    return SetCleanupProcForVI(&vi, ClosingProc(VIRefRelease), reinterpret_cast<void*>(uintptr_t{refnum}),
                               kCleanOnIdle);
}
void DontCloseWithProgram(MgErr (*release)(uint32_t refnum), uint32_t refnum) {
    // The function and the number must be the same ones that were given when the closing was
    // registered.
    SetClosing(release, refnum, kCleanRemove);
}
static const LeakKind kApplicationKind(QXAppRefRelease, 1, "QX Application Reference"),
    kVIKind(VIRefRelease, 2, "VI Reference"), kObjectKind(QXObjRefRelease, 3, "QX Object Reference"),
    kProjectKind(ProjRefRelease, 12, "Project Reference");
// Releases each number of an array and goes on after errors, so that one bad number doesn't keep
// the rest open. The first error is the result. A null handle counts as an empty array.
static MgErr ReleaseAll(UHandle refnums, ReleaseProc* release) {
    if (!refnums) return kErrNone;
    int32_t count;
    std::memcpy(&count, *refnums, sizeof count);
    MgErr result = kErrNone;
    for (int32_t i = 0; i < count; i++) {
        uint32_t refnum;
        // The handle holds a 32-bit count and then the numbers without a gap: the third one, with
        // i = 2, starts at byte 4 + 2 * 4 = 12.
        std::memcpy(&refnum, *refnums + sizeof count + size_t(i) * sizeof refnum, sizeof refnum);
        // Withdrawn before the release, so that the end of the program doesn't close the same
        // number again.
        DontCloseWithProgram(release, refnum);
        const MgErr err = release(refnum);
        if (!result) result = err;
    }
    return result;
}
MgErr QXAppRefArrayRelease(UHandle applications) {
    return ReleaseAll(applications, QXAppRefRelease);
}
MgErr ProjRefArrayRelease(UHandle refnums) {
    return ReleaseAll(refnums, ProjRefRelease);
}
MgErr QXObjRefArrayRelease(UHandle refnums) {
    return ReleaseAll(refnums, QXObjRefRelease);
}
MgErr CloseTargetRefs(UHandle refnums) {
    return ReleaseAll(refnums, CloseTargetRef);
}
// Unused VIs are closed together after the last reference, since they may call each other.
MgErr VIRefArrayRelease(UHandle vis) {
    // The operation must outlive ReleaseAll. It does, since locals are destroyed only after the
    // returned value has been computed. On other threads there is none, and the references are
    // simply released one by one.
    std::optional<AutoCloseOperation> operation;
    if (IsUIThreadContext()) operation.emplace();
    return ReleaseAll(vis, VIRefRelease);
}

void ChangeVINameWrapper(uint32_t refnum, ConstPStr name, Path path) {
    const Held<VIRef> ref = ResolveVIRef(refnum);
    // The name is a Pascal string: its first byte is the length, and the text follows without a
    // closing zero. The bytes 3, 'a', 'b', 'c' give "abc". Without a VI or a name nothing happens.
    if (ref && ref->VI() && name)
        ChangeVINameFromString(*ref->VI(), std::string(reinterpret_cast<const char*>(name + 1), name[0]), path);
}

// Counts the callers of the master VI that are not of the kind kPxCallerVI: with three callers,
// one of them of that kind, the result is 2. A null pointer or a reference without a target gives
// -1, which differs from 0 for a VI that nobody calls.
int32_t GNumNonProxyCallers_For_RTSM_Only(const uint32_t* refnum) {
    const Held<VIRef> ref = refnum ? ResolveVIRef(*refnum) : Held<VIRef>();
    const VirtualInstrument* const vi = ref ? ref->TargetVI() : nullptr;
    if (!vi) return -1;
    const std::vector<VirtualInstrument*>& callers = vi->GetMasterVI()->Settings().callers.All();
    return int32_t(std::count_if(callers.begin(), callers.end(),
                                 [](const VirtualInstrument* caller) { return caller->GetKind() != kPxCallerVI; }));
}

int32_t CompareVIRefs(uint32_t a, uint32_t b) {
    if (a == b) return 1;
    const Held<VIRef> first = ResolveVIRef(a), second = ResolveVIRef(b);
    // Both references must still have a VI; otherwise two that have lost theirs would compare as
    // equal, null with null.
    return first && second && first->VI() && first->VI() == second->VI();
}
int32_t CompareQXAppRefs(uint32_t a, uint32_t b) {
    if (a == b) return 1;
    const Held<AppRefCore> first = ResolveQXAppRef(a), second = ResolveQXAppRef(b);
    // Two different reference objects can stand for one application, so IsSameApp decides when the
    // pointers differ.
    return first && second && (first.get() == second.get() || first->IsSameApp(*second));
}

MgErr QXObjGetThisAppRef(VirtualInstrument* vi, uint32_t* application) {
    *application = QXContextGetThisAppRefnum(ContextOfVI(vi));
    return kErrNone;
}
MgErr QXObjGetThisVIRef(VirtualInstrument* vi, uint32_t* refnum) {
    const Held<VIRef> ref = vi ? VIRefs::OwnRef(vi) : Held<VIRef>();
    *refnum = ref ? ref->refnum : 0;
    return ref ? kErrNone : MgErr{kErrBadArg};
}

MgErr KillQXObjAsyncRef(AsyncRef* request) {
    // The pointer may belong to a request that has already ended, so it is looked up before use.
    // Not finding it is no error, as there is nothing left to cancel.
    const Held<AsyncRef> live = AsyncRef::Find(request);
    if (!live) return kErrNone;
    if (!IsUIThreadContext()) return PostWork([live] { live->UserCancel(); });  // it may be just ending on that thread
    live->UserCancel();
    return kErrNone;
}

// A nonzero isVI means that the number is a VI reference, otherwise that of an object. For an
// object, the data space is that of its VI, and only if the reference has no owner or a local one:
// a VI elsewhere has no data space here. Anything that can't be found gives null.
DataSpace* GetDSFromVIRef(uint32_t refnum, int32_t isVI) {
    if (isVI) {
        const Held<VIRef> ref = ResolveVIRef(refnum);
        return ref ? ref->Target() : nullptr;
    }
    const Held<QXObjRef> ref = ResolveQXObjRef(refnum);
    const VirtualInstrument* const vi = ref && (!ref->owner || ref->owner->IsLocal()) ? ref->GetVI() : nullptr;
    return vi ? vi->Execution().DataBlock() : nullptr;
}

// Releases a reference of unknown kind. The table is asked only for the kind, and the lock is left
// before the matching function runs, which looks the number up again for itself.
MgErr ReleaseServerRef(uint32_t refnum) {
    Held<ServerRef> found;
    {
        RefTables& its = TheRefs();
        const RefLock lock(its.mutex);
        found = its.FindLocked(refnum);
    }
    if (!found) return kErrBadArg;
    switch (found->kind) {
        case ServerRef::Kind::kApplication:
            return QXAppRefRelease(refnum);
        case ServerRef::Kind::kVI:
            return VIRefRelease(refnum);
        case ServerRef::Kind::kObject:
            return QXObjRefRelease(refnum);
        case ServerRef::Kind::kProject:
            return ProjRefRelease(refnum);
        case ServerRef::Kind::kTarget:
            break;
    }
    // A target is closed later on the UI thread, even when this is called there. The result
    // therefore tells only whether the work could be posted, not how the closing went.
    return PostWork([refnum] { CloseTargetRef(refnum); });
}

// Functions for references in the values of a program.

int32_t RTSetCleanupProcForVIRefs(const DSTM* types, uint32_t index, const void* value) {
    // Registers VI and project references for closing, and passes over all other classes without
    // an error. The number is only read, which is why the value may lose its const for the visit
    // below.
    const RefnumVisitor closeWithProgram = [](uint32_t* refnum, const TDImpPtr& type, void*) -> MgErr {
        const int32_t classId = type.OMIdKind();
        if (QXObjClassIsA(classId, kVIRefClass))
            SetClosing(VIRefRelease, *refnum, kCleanOnIdle);
        else if (IsProjRefClass(classId))
            SetClosing(ProjRefRelease, *refnum, kCleanOnIdle);
        return kErrNone;
    };
    VisitAllObjRefs(types->Get(index).type, const_cast<void*>(value), closeWithProgram, nullptr);
    return 0;
}

// Functions for references that are part of a program.

static bool CallsEachOther(const VirtualInstrument* caller, const VirtualInstrument* target) {
    // Masters stand for their clones throughout the search, so all instances of a VI count as one.
    // If both sides have the same reentrant master, the first step already finds it.
    caller = caller->GetMasterVI();
    target = target->GetMasterVI();
    if (!caller->IsReentrant() || !target->IsReentrant()) return false;
    std::vector<const VirtualInstrument*> open{caller};
    std::set<const VirtualInstrument*> seen{caller};
    while (!open.empty()) {
        const VirtualInstrument* const one = open.back();
        open.pop_back();
        if (one == target) return true;
        // Only reentrant callees are followed. The set of seen masters lets each be visited once,
        // which also ends the search when calls form a circle.
        for (const VirtualInstrument* const callee : one->Settings().callees.All())
            if (callee->IsReentrant() && seen.insert(callee->GetMasterVI()).second)
                open.push_back(callee->GetMasterVI());
    }
    return false;
}

constexpr uint32_t kMayBeMissing = 0x40000000, kMustNotCallBack = 0x10000000;

MgErr GetVIRefForStatVIRef(DSHeader* program, uint32_t offset, uint32_t* refnum, uint32_t options) {
    *refnum = 0;
    // With kMayBeMissing a missing VI is no error, so the caller has to test the number for 0.
    // Both options together are 0x50000000.
    const MgErr missing = options & kMayBeMissing ? MgErr{kErrNone} : MgErr{kErrVINotInMemory};
    if (!program || !program->dataSpace || !program->dataSpace->Holds(offset, sizeof(DataSpace*))) return missing;
    DataSpace* target;
    // The pointer is copied because the offset need not be aligned for one. The check above has
    // made sure that all its bytes lie within the data space.
    std::memcpy(&target, reinterpret_cast<const uint8_t*>(program) + offset, sizeof target);
    VirtualInstrument* const vi = target ? target->Header()->vi : nullptr;
    if (!vi) return missing;
    // This error is returned even with kMayBeMissing, unlike in StatVIRefReserve.
    if (options & kMustNotCallBack && CallsEachOther(program->vi, vi)) return kErrRecursiveReference;
    OpenRequest request;
    request.open = kOpenDirect | kOpenInternal | kOpenTrusted | kOpenAllowsPurge | kOpenStatic;
    if (options & kMustNotCallBack) request.open |= kOpenReserve;
    const MgErr err = OpenVIRefCore(*vi->GetMasterVI(), request);
    if (!err) *refnum = request.ref->refnum;
    return err;
}

// Reserves the VI of a static reference for calls, or with reserve 0 ends the reservation. With
// kMayBeMissing every failure becomes kErrNone and the number 0, so the caller must look at the
// number afterwards.
MgErr StatVIRefReserve(DSHeader* program, uint32_t* refnum, uint32_t options, int32_t reserve) {
    const Held<VIRef> ref = ResolveVIRef(*refnum);
    MgErr err = ref && ref->VI() ? kErrNone : MgErr{kErrNoVIRef};
    if (!err && reserve && CallsEachOther(program->vi, ref->VI())) {
        // The caller's number is set to 0 before the release, so it never names a released
        // reference. This happens with or without kMayBeMissing; only the returned error differs.
        StatVIRefRelease(std::exchange(*refnum, 0u));
        return options & kMayBeMissing ? MgErr{kErrNone} : kErrRecursiveReference;
    }
    if (!err) err = ref->SetReservation(reserve ? VIRef::kForCalls : VIRef::kNotReserved);
    // Without kMayBeMissing the error goes back and the number stays with the caller, who still
    // has to release it.
    if (!err || !(options & kMayBeMissing)) return err;
    if (*refnum) StatVIRefRelease(std::exchange(*refnum, 0u));
    return kErrNone;
}

MgErr StatVIRefRelease(uint32_t refnum) {
    const Held<VIRef> ref = ResolveVIRef(refnum);
    if (!ref) return kErrNone;
    const MgErr err = VIRefs::CloseRef(*ref);
    // The reference is closed first, and released here only if that went well and CountCalls gives
    // 0. With a count of 2, for example, the result is kErrNone although the reference is still
    // there.
    return err || VIRefs::CountCalls(*ref) ? err : VIRefs::Release(*ref);
}
