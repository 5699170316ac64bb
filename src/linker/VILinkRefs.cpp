/*
 * Creates the references that a saved VI holds to other VIs, and marks the VI when one of them
 * isn't what it was compiled for. Reader functions, registered by type code, take the data of a
 * reference from the file, create the object and start its load. For calls, BeforePatch then
 * compares names and contexts, and AfterPatch brings the lists of callers and callees up to date,
 * looks for recursion and ends with TakeRefee. That compares the saved type with the present one,
 * marks the refer on a mismatch, and then overwrites the saved type, so the comparison has to come
 * first. The marks are flags of the VI, and its link object is tested again after they change.
 */
#include "linker/VILinkRefs.h"

#include <algorithm>

#include "archives/QXLibp.h"
#include "execsys/CallerPriority.h"
#include "execsys/Reservations.h"
#include "linker/BrokenVILog.h"
#include "linker/LinkInfo.h"
#include "linker/LinkSaveInfo.h"
#include "linker/LoadState.h"
#include "linker/VILinkObj.h"
#include "linker/VILoad.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Settings.h"
#include "tdcore/QXData.h"
#include "tdcore/QualifiedName.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDImp.h"
#include "vi/BadVI.h"
#include "vi/VI.h"
#include "vi/VIDependencies.h"
#include "vi/VIHierarchy.h"
#include "vi/VISet.h"
#include "vi/VISettings.h"
#include "vi/VIState.h"

// The flag is set before the test, so that TestBroken already runs with the new state. A VI
// without a link object gets the flag alone.
static void TakeCodeAway(VirtualInstrument& vi) {
    vi.flags |= viCodeReleased;
    if (vi.linkObj) vi.linkObj->TestBroken();
}
// The log entry is made while the VI is still in its old state; after that its code is given up.
void NotifyVIOfChangedLink(VirtualInstrument& vi, const char* site, const LinkIdentity& refee) {
    BrokenVILogEntry(&vi, kVINeedsTypeProp, site).Add("refeeIdentity", refee);
    TakeCodeAway(vi);
}
// Unlike NotifyVIOfChangedLink, this leaves viCodeReleased alone and sets the flags in why. When
// why is zero, the flags stay as they are and the log says "0", but the link object is tested all
// the same.
void NotifyVIOfBadLink(VirtualInstrument& vi, VIFlags why, const char* site, const LinkIdentity& refee) {
    BrokenVILogEntry(&vi, kVIBroken, site).Add("refeeIdentity", refee).AddText("viFlagToSet", why ? "1" : "0");
    vi.flags |= why;
    if (vi.linkObj) vi.linkObj->TestBroken();
}

// Permission alone isn't enough: the VI must also be marked as always inlined or as small.
// CanInline is asked last, once the flags allow it.
bool ShouldInline(const VirtualInstrument& vi) {
    return vi.flags2 & vi2MayBeInlined && vi.flags2 & (vi2AlwaysInline | vi2Small) && CanInline(vi);
}

// The panel is looked up only when the object belongs to a VI, so there are one or two holders.
// For null the count stays 0, and More() is false at once. Settle must run here, as the first
// holder may be empty and Current() doesn't check its position.
VILinkRefsIterator::VILinkRefsIterator(const LinkObj* object) {
    if (!object) return;
    m_holders[m_count++] = object;
    const VirtualInstrument* const vi = object->IsKindOf(kAnyVILink) ? object->GetVI() : nullptr;
    if (const LinkObj* const panel = vi ? FindHeapLinkObj(*vi, kPanelLink) : nullptr) m_holders[m_count++] = panel;
    Settle();
}
void VILinkRefsIterator::Settle() {
    // Holders without further references are passed over. With 0 references in the first and 2 in
    // the second, index 0 is left at once and the loop stops at index 1, position 0. The size is
    // read anew each time, because the lists may change between two steps.
    while (m_index < m_count && m_position >= m_holders[m_index]->GetHeldLinkRefs().size()) {
        m_index++;
        m_position = 0;
    }
}

// A caller can't run while a VI that it calls is busy. Calls of a reentrant one have clones of their own.
static void HoldBackCallerOf(VirtualInstrument& callee, VirtualInstrument& caller) {
    // A VI that calls itself is left out, or it would be held back by its own state.
    if (&caller != &callee && !callee.IsReentrant() && !IsReservable(callee)) MarkSubVINotReservable(caller);
}
// Enters the pair on both sides, once each: Find gives a negative number for a VI that isn't
// listed, so a second call of the same callee adds nothing. The steps after that run for known
// pairs, too, as the callee's state may have changed since. The caller gets the error of a failed
// Add or of TestSetOrder.
MgErr LinkVIs(VirtualInstrument& caller, VirtualInstrument& callee) {
    VIList &callees = caller.Settings().callees, &callers = callee.Settings().callers;
    if (callees.Find(&callee) < 0)
        if (const MgErr err = callees.Add(&callee)) return err;
    if (callers.Find(&caller) < 0)
        if (const MgErr err = callers.Add(&caller)) return err;
    HoldBackCallerOf(callee, caller);
    return TestSetOrder(caller, callee);
}

// A pair has a single entry in each list, however many calls there are. So this may be called only
// when the last of them is gone; AfterPatch asks IsOtherRefToRefee first.
void RemoveCallerLink(VirtualInstrument& caller, VirtualInstrument& callee) {
    caller.Settings().callees.Remove(&callee);
    callee.Settings().callers.Remove(&caller);
}

// A call that comes back to its caller needs another clone. Without a pool of clones the VI would wait for itself.
bool CauseTypePropForRecursiveCycles(VirtualInstrument& vi, uint32_t options, const LinkIdentity& refee,
                                     const LinkObj* method) {
    bool waitsForItself = false;
    for (VirtualInstrument* const member : FindRecursiveCycle(vi, kFollowSubVIs, method)) {
        // Reentrant alone doesn't suffice, as the VI must also take its clones from a pool. If A
        // calls B and B calls A, and B alone has a pool, B is passed over and A is marked.
        if (member->IsReentrant() && member->flags & viUsesClonePool) continue;
        // Noted before the options are looked at, so the result is right even if this VI isn't to
        // be marked or has lost its code already.
        waitsForItself |= member == &vi;
        // kPropSelf decides about this VI, kPropOthers about the rest; 1 | 2 = 3 marks both.
        // Members whose code is already released aren't logged and tested again.
        if (options & (member == &vi ? kPropSelf : kPropOthers) && !(member->flags & viCodeReleased))
            NotifyVIOfChangedLink(*member, "InstInstPatch: illegal recursion", refee);
    }
    return waitsForItself;
}
void RefuseIllegalRecursion(VirtualInstrument& caller, VirtualInstrument& callee, const LinkIdentity& refee) {
    // The new call closes a circle just when the callee already leads back to the caller, so the
    // members are gathered only then.
    if (CallsLeadTo(callee, caller)) CauseTypePropForRecursiveCycles(caller, kPropSelf | kPropOthers, refee);
}

// Answers for the common base type and for the kind that all references of VIs share, then leaves
// the question to LinkRef.
bool VIToVIBaseLinkRef::IsKindOf(uint32_t type) const {
    return type == FourCC("BSVB") || type == kVIToAnything || LinkRef::IsKindOf(type);
}

// A refee with another name isn't what the refer was compiled for. Case doesn't count, as files are found under names
// of any case.
void VIToVILinkRef::BeforePatch(LinkObj& refee) {
    VirtualInstrument* const vi = GetRefer().GetVI();
    const LinkIdentity &wanted = GetIdentity(), &found = refee.GetIdentity();
    const bool isOtherName = !wanted.GetQualifiedName().IsSameInAnyCase(found.GetQualifiedName());
    // Once set, this stays set, even if a later patch finds the right name. Another context makes
    // the code useless as well, but it isn't another name and isn't noted here.
    m_hadOtherName |= isOtherName;
    if (vi && (isOtherName || wanted.GetContext() != found.GetContext()))
        NotifyVIOfChangedLink(*vi, "VIToVILinkRef::PatchCore", refee.GetIdentity());
}

// Null stands for "no type": there is no refee, it has no VI, or the VI has no connector pane
// type. FitsRefee relies on this.
TDImpPtr VIToVIBaseLinkRef::GetRefeeTD() const {
    const VirtualInstrument* const vi = GetRefee() ? GetRefee()->GetVI() : nullptr;
    return vi ? vi->Settings().conPaneType : TDImpPtr();
}

bool VIToVIBaseLinkRef::FitsRefee() const {
    const TDImpPtr now = GetRefeeTD();
    // A missing type fits only another missing type; CmpTD is left for two real ones.
    if (!m_savedType || !now) return !m_savedType && !now;
    // CmpTD tells whether the types differ, hence the negation.
    return !m_savedType.CmpTD(now, CompareOptions(m_savedType.IsFunction()));
}

// Marks the refer if the refee doesn't fit, then accepts the refee's type as the new saved one.
// After that the same refee fits, so another call with it doesn't mark the VI again;
// m_hadOtherRefee keeps the fact. A refer without a VI just takes over the type.
void VIToVIBaseLinkRef::TakeRefee(const char* site) {
    VirtualInstrument* const vi = GetRefer().GetVI();
    if (vi && !FitsRefee()) {
        m_hadOtherRefee = true;
        // Both types are logged here, as the saved one is lost below.
        BrokenVILogEntry(vi, kVINeedsTypeProp, site)
            .Add("refeeIdentity", GetIdentity())
            .Add("refersTDR", m_savedType)
            .Add("refeesTDR", GetRefeeTD());
        TakeCodeAway(*vi);
    }
    // This must stay after the comparison. If it came first, every refee would fit.
    m_savedType = GetRefeeTD();
}

MgErr VIToVIBaseLinkRef::RefeeChanged() {
    // Without a refee the saved type is kept, so that the next refee can still be compared with
    // it.
    if (GetRefee()) TakeRefee("VIToVIBaseLinkRef::RefeeChanged");
    return kErrNone;
}

// Type definitions accept controls and nothing else; the other types accept plain and polymorphic
// VIs, but no controls.
bool VIToVILinkRef::MayReferTo(const LinkObj& object) const {
    const uint32_t type = object.GetType();
    return m_type == FourCC("VICC") ? type == kControlLink : type == kVILink || type == kPolymorphicVILink;
}

// Asking for kVILink is enough for polymorphic VIs, too, since LoadVILinkObj looks for the same
// kind of file for both. An instance of a malleable VI may be absent without a message, which is
// why its flags are added before the load.
LinkObj* VIToVILinkRef::LoadRefee(LoadState& load, MgErr* err) {
    if (m_type == FourCC("VIIV")) load.flags |= kLoadForReference | kLoadFailsSilently;
    return LoadVILinkObj(err, GetIdentity(), m_type == FourCC("VICC") ? kControlLink : kVILink, load);
}

// References of type VIPR need a type of their own, with that of the connector pane.
TDImpPtr VIToVILinkRef::GetRefeeTD() const {
    const VirtualInstrument* const vi = GetRefee() ? GetRefee()->GetVI() : nullptr;
    if (m_type != FourCC("VIPR") || !vi) return VIToVIBaseLinkRef::GetRefeeTD();
    const VISettingsRecord& settings = vi->Settings();
    // Void fills the first place when there is no such type, so the cluster has two elements in
    // either case and can be compared with a saved one.
    const TDImpPtr first = settings.thirdType ? settings.thirdType : GetVoidTDR();
    return (MakeClusterTD() << first << settings.conPaneType.StrippedCopy()).Canonical();
}

// A VI that is loaded to run is compared more loosely with regard to type definitions. Otherwise
// names count as well, and for function types the times of type definitions are ignored. If the
// caller adapts to a library's VI, only the terminals have to agree.
uint32_t VIToVILinkRef::CompareOptions(bool isFunction) const {
    const VirtualInstrument *const vi = GetRefer().GetVI(), *const refee = GetLinkObjVI(GetRefee());
    const bool adapts = vi && refee && QXLibpDoesCallerAdapt(*vi, *refee);
    const uint32_t always =
        kCmpGeneric | kCmpClassesMayDiffer | kCmpUserRefnums | (adapts ? uint32_t{kCmpTerminalsOnly} : 0);
    if (vi && vi->flags & viLoadedToRun) return always | kCmpTypedefAloneIsFine;
    return always | kCmpNames | (isFunction ? uint32_t{kCmpIgnoreTypedefTimes} : 0);
}

// Whether another call or polymorphic reference leads from the same caller to this refee: they share one place in the
// caller's list of callees. A VI may have thousands of callers or callees, so the shorter list is searched.
bool VIToVILinkRef::IsOtherRefToRefee(const LinkObj& refee) const {
    const VirtualInstrument* const caller = GetRefer().GetVI();
    const auto hasOther = [&](const std::vector<LinkRef*>& refs) {
        return std::ranges::any_of(refs, [&](const LinkRef* ref) {
            // References of types BSVR and VTVN don't enter their refee into the lists of callers
            // and callees, so they can't be a reason to keep the entry.
            const bool isCall =
                ref->IsKindOf(FourCC("BSVB")) && ref->GetType() != FourCC("BSVR") && ref->GetType() != FourCC("VTVN");
            return ref != this && ref->GetRefee() == &refee && isCall && ref->GetRefer().GetVI() == caller;
        });
    };
    // A VI can hold references in its parts, too, so the search starts from the whole object and
    // not from the refer, which may be one part.
    const LinkObj* const whole = GetRefer().GetRealLinkObj();
    const std::vector<LinkRef*>& users = refee.GetReferringLinkRefs();
    // With 5000 users of the refee and 12 references in the caller, the caller's 12 and those of
    // its parts are searched. Without a whole object only the users can be searched. Both ways
    // give the same answer, as hasOther checks the refee and the caller.
    if (!whole || users.size() <= whole->GetHeldLinkRefs().size()) return hasOther(users);
    return hasOther(whole->GetHeldLinkRefs()) || std::ranges::any_of(whole->GetParts(), [&](const LinkObj* part) {
               return hasOther(part->GetHeldLinkRefs());
           });
}

// Works in a fixed order: the old callee is unlinked, the new one linked, recursion and priority
// are checked, and the type is compared last. Without a new callee it stops after unlinking and
// keeps the saved type for a later refee.
MgErr VIToVILinkRef::AfterPatch(LinkObj* old) {
    VirtualInstrument* const caller = GetRefer().GetVI();
    if (!caller) return kErrNone;
    if (old && old != GetRefee() && !IsOtherRefToRefee(*old))
        if (VirtualInstrument* callee = old->GetVI()) {
            // The link goes first, so that the old callee's priority is worked out without this
            // caller.
            RemoveCallerLink(*caller, *callee);
            FollowCallerPriority(*callee, *caller, true);
        }
    VirtualInstrument* const callee = GetRefee() ? GetRefee()->GetVI() : nullptr;
    if (!callee) return kErrNone;
    const LoadState* const load = LoadState::Current();
    // Such VIs could run when the image was built.
    const bool isFromImage = load && load->flags & (kLoadFromImage | kLoadPackedLibrary);
    if (m_type != FourCC("VICC")) {
        // Must be asked before LinkVIs, which enters the caller. A pair that was linked before
        // can't close a new circle, so the search for one is spared.
        const bool isNew = callee->Settings().callers.Find(caller) < 0;
        if (const MgErr err = LinkVIs(*caller, *callee)) return err;
        if (isNew && !isFromImage) RefuseIllegalRecursion(*caller, *callee, GetIdentity());
        FollowCallerPriority(*callee, *caller);
    }
    // Subroutines never leave their thread, so they can't wait for a callee that does.
    if (caller->flags & viSubroutine && IsStandardLikeVI(callee->GetKind()) && !(callee->flags & viSubroutine))
        NotifyVIOfChangedLink(*caller, "InstInstPatch: not a subroutine", GetIdentity());
    // Type definitions get here, too: they aren't linked as callees, but their type has to fit.
    TakeRefee("VIToVILinkRef::PatchCore");
    return kErrNone;
}

// Of a polymorphic VI, callers need only the VI that was chosen.
bool VIToVILinkRef::IsDeploymentDependency() const {
    // Type definitions depend on a setting, and the rest is always needed.
    return m_type != FourCC("VIPV") && (m_type != FourCC("VICC") || DeploysTypedefs());
}
bool DeploysTypedefs() {
    return GetSetting("RT.DeployTypedefs");
}

// The type code doesn't matter here, unlike in the base class. The refee must be loaded, and be of
// a supported kind.
bool VIToVINamedLinkRef::IsDeploymentDependency() const {
    const VirtualInstrument* const vi = GetRefee() ? GetRefee()->GetVI() : nullptr;
    return vi && vi->GetKind() != kUnsupportedVI;
}
VIToVINamedLinkRef* FindNamedLinkRef(const LinkObj& refer, const LinkIdentity& identity, const std::string& name) {
    // Several references may have the same refee, so identity and name must both agree. The type
    // is tested first because the cast isn't checked.
    for (LinkRef* const ref : refer.GetHeldLinkRefs())
        if (ref->GetType() == FourCC("VTVN") && ref->GetIdentity().Matches(identity) &&
            static_cast<VIToVINamedLinkRef*>(ref)->GetName() == name)
            return static_cast<VIToVINamedLinkRef*>(ref);
    return nullptr;
}

// Both conditions are needed: a weak reference still counts in full while its VI is open for
// editing.
bool VIToStaticVILinkRef::IsOptional() const {
    const VirtualInstrument* const vi = GetRefer().GetVI();
    return m_staticFlags & kIsWeak && vi && vi->flags & viLoadedToRun;
}

// A weak refee is taken from its place or not at all. Any kind of VI will do, as the reference may
// name a control as well as a VI.
LinkObj* VIToStaticVILinkRef::LoadRefee(LoadState& load, MgErr* err) {
    if (m_staticFlags & kIsWeak) load.flags |= kLoadSearchesNot;
    return LoadVILinkObj(err, GetIdentity(), kAnyVILink, load);
}

// Only terminals matter here, whether or not the type is a function, so the parameter isn't used.
uint32_t VIToStaticVILinkRef::CompareOptions(bool) const {
    const VirtualInstrument* const vi = GetRefer().GetVI();
    const uint32_t always = kCmpTerminalsOnly | kCmpTerminalLengthsMayDiffer | kCmpIgnoreHeldTypes;
    return vi && vi->flags & viLoadedToRun ? always | kCmpTypedefAloneIsFine | kCmpIgnoreThralls : always;
}

MgErr VIToStaticVILinkRef::AfterPatch(LinkObj*) {
    // The saved type is replaced before TakeRefee compares it, so an optional refee fits and the
    // refer isn't marked.
    if (GetRefee() && IsOptional()) m_savedType = GetRefeeTD();
    if (GetRefee()) TakeRefee("VIToStaticVILinkRef::PatchCore");
    VirtualInstrument *const caller = GetRefer().GetVI(), *const callee = GetLinkObjVI(GetRefee());
    // Weak references don't hold the caller back, and neither do those that merely name a VI. The
    // pair isn't entered as caller and callee.
    if (caller && callee && IsCall() && !(m_staticFlags & kIsWeak)) HoldBackCallerOf(*callee, *caller);
    return kErrNone;
}

namespace {

// For a VI that was made from a malleable one: names and path of the malleable VI | bool: its code was inlined | if so,
// its signature
MgErr ReadMakingOf(QXDataReader& reader, VIToVILinkSaveInfo* saved) {
    // Names and path are read only to move the reader past them; what is kept is whether the code
    // was inlined. The signature exists in the data only in that case, so reading it
    // unconditionally would shift everything that follows.
    return TryMgErr([&]() -> MgErr {
        QualifiedName name;
        AutoPath path;
        if (const MgErr err = name.Unflatten(reader)) return err;
        reader.ReadPath(path.Var());
        saved->isInlined = reader.ReadBool();
        QXGuidType signature;
        if (saved->isInlined) ReadGuid(reader, &signature);
        return reader.Status();
    });
}

// One function serves several types: the letters complete the type code, so 'P', 'V' gives VIPV.
// The type is known at compile time, and the table of readers needs no extra argument.
template <char a, char b>
MgErr ReadVIToVI(QXDataReader& reader, uint32_t, LinkObj& refer, LoadState* load) {
    constexpr char name[] = {'V', 'I', a, b, 0};
    constexpr uint32_t type = FourCC(name);
    VIToVILinkSaveInfo saved;
    if (const MgErr err = saved.Read(reader, refer, type)) return err;
    if (type == FourCC("VIIV"))
        if (const MgErr err = ReadMakingOf(reader, &saved)) return err;
    const VirtualInstrument* const vi = refer.GetVI();
    // The VI calls only the one that was chosen.
    const bool isUnused = type == FourCC("VIPV") && vi && vi->flags & viLoadedToRun;
    // Decided only after all data has been read, so that the reader stands at the next reference
    // even if this one is dropped.
    if (isUnused || IsRedundant(refer, saved.refee, type)) return kErrNone;
    return TryMgErr([&] {
        auto* const ref = new VIToVILinkRef(saved.refee, refer, type, saved.type);
        if (saved.isInlined) ref->SetInlined();
        // Flags outside the mask describe a state in memory and aren't taken from the file.
        ref->SetFlags(saved.flags & kLinkRefSavedFlags);
        if (VirtualInstrument* const made = ref->GetFlags() & kLinkRefToMalleableVI ? refer.GetVI() : nullptr)
            made->flags7 |= vi7MalleableInstance;
        // Load comes last, as it may find the refee at once and then needs the finished reference.
        ref->Load(load);
    });
}

// The data of every reference with a type | the name | its id, as text
MgErr ReadVIToVINamed(QXDataReader& reader, uint32_t, LinkObj& refer, LoadState* load) {
    TypedLinkSaveInfo saved;
    if (const MgErr err = saved.Read(reader, refer)) return err;
    return TryMgErr([&]() -> MgErr {
        std::string name;
        QXGuidType guid;
        reader.ReadLStrString(name);
        if (const MgErr err = ReadGuid(reader, &guid)) return err;
        const VirtualInstrument* const vi = refer.GetVI();
        // The name and the id had to be read first, to get past them.
        if (vi && vi->flags & viLoadedToRun) return kErrNone;
        VIToVINamedLinkRef* ref = FindNamedLinkRef(refer, saved.refee, name);
        // A known reference gets the id from the file but isn't loaded a second time.
        const bool isKnown = ref;
        if (!isKnown) ref = new VIToVINamedLinkRef(saved.refee, refer, saved.type, name);
        ref->SetGUID(guid);
        if (!isKnown) ref->Load(load);
        return kErrNone;
    });
}

MgErr ReadVIToStaticVI(QXDataReader& reader, uint32_t, LinkObj& refer, LoadState* load) {
    StaticLinkSaveInfo saved;
    if (const MgErr err = saved.Read(reader, refer)) return err;
    // A reference to the VI itself, wherever its file was.
    if (saved.refee.Matches(refer.GetIdentity())) saved.refee = refer.GetIdentity();
    // Tested after the identity was replaced, so that a reference to the VI itself is recognised
    // under its present identity.
    if (IsRedundant(refer, saved.refee, FourCC("BSVR"))) return kErrNone;
    return TryMgErr([&] {
        LinkRef* const ref = new VIToStaticVILinkRef(saved.refee, refer, saved.type, saved.staticFlags);
        ref->SetFlags(saved.flags & kLinkRefSavedFlags);
        ref->Load(load);
    });
}

// These objects register their readers when they are constructed, before any VI is read. Six types
// share the template; BSVR and VTVN have data of their own layout.
const LinkRefTypeRegistration gCalls(FourCC("VIVI"), ReadVIToVI<'V', 'I'>), gPR(FourCC("VIPR"), ReadVIToVI<'P', 'R'>),
    gPolymorphic(FourCC("VIPV"), ReadVIToVI<'P', 'V'>), gControls(FourCC("VICC"), ReadVIToVI<'C', 'C'>),
    gAV(FourCC("VIAV"), ReadVIToVI<'A', 'V'>), gMade(FourCC("VIIV"), ReadVIToVI<'I', 'V'>),
    gStatic(FourCC("BSVR"), ReadVIToStaticVI), gNamed(FourCC("VTVN"), ReadVIToVINamed);

}  // namespace
