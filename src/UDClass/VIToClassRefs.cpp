/*
 * Makes, reads and updates the references from VIs and panels to classes, and compares each class
 * with the state that the reference remembers. A reference is read from a saved record or made for
 * a panel object, and then loaded. ClassUse::CheckName runs before a patch and Check after it;
 * what differs is reported to the VI. For a VI, a checked reference also links methods as callees
 * and repeats on them the reservations that the caller already has. For a panel it redraws the
 * objects instead.
 */
#include "UDClass/VIToClassRefs.h"

#include <algorithm>
#include <unordered_set>
#include <vector>

#include "UDClass/Above.h"
#include "UDClass/UDClassAPILinkObj.h"
#include "UDClass/UDClassLibrary.h"
#include "execsys/ClonePool.h"
#include "execsys/DataSpace.h"
#include "execsys/Reservations.h"
#include "linker/Above.h"
#include "linker/LinkInfo.h"
#include "linker/LoadState.h"
#include "linker/VILinkObj.h"
#include "linker/VILinkRefs.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Settings.h"
#include "tdcore/TDFunction.h"
#include "vi/VI.h"
#include "vi/VISettings.h"

static constexpr uint32_t kVIToInterface = FourCC("VIPI"), kVIToReferencedData = FourCC("RVPI"),
                          kPanelCast = FourCC("TCPI"), kPanelNamesClass = FourCC("VRPI"),
                          kPanelHasClass = FourCC("FPPI"), kPanelHasValues = FourCC("DDPI");

// References for casts and by name don't take the saved version, so their first check can't find a
// version change; later checks compare with the version that the first one stored. Assumptions
// about ancestry are kept only for VIPI and TCPI.
ClassUse::ClassUse(const UDClassVIAPISaveInfo& saved, uint32_t type)
    : m_version(type == kPanelCast || type == kPanelNamesClass ? UDClassVIAPISaveInfo::kNotRecorded : saved.version),
      m_referType(saved.type) {
    if (type == kVIToInterface || type == kPanelCast) AddAssumptions(saved);
}

void ClassUse::AddAssumptions(const UDClassVIAPISaveInfo& saved) {
    if (saved.relations.empty() && saved.hierarchy.empty() && !saved.isChain) return;
    // Made on first need and then kept, because Merge can add the assumptions of further records
    // to it.
    if (!m_ancestry)
        m_ancestry = std::make_unique<AncestryAssumptions>(UDClassAPILinkObj::APIIdentToUDClassIdent(saved.refee));
    for (const AncestryAssumptions::Relation& relation : saved.relations) m_ancestry->AddRelation(relation);
    for (const AncestryAssumptions::Parents& entry : saved.hierarchy) m_ancestry->AddHierarchyEntry(entry);
    m_ancestry->isChain = saved.isChain;
}

void ClassUse::CheckName(const LinkRef& ref, const LinkObj& refee) {
    VirtualInstrument* const vi = ref.GetRefer().GetVI();
    // The reference still has its old identity here, as this runs before the patch; afterwards the
    // two names would match and the change would go unnoticed.
    if (vi && !ref.GetIdentity().Matches(refee.GetIdentity()))
        NotifyVIOfChangedLink(*vi, "VIToUDClassAPILinkRef::UpdateNameCore", refee.GetIdentity());
}

const UDClassAPILinkObj* ClassUse::Check(const LinkRef& ref) {
    const auto* const interface = static_cast<const UDClassAPILinkObj*>(ref.GetRefee());
    VirtualInstrument* const vi = ref.GetRefer().GetVI();
    if (!interface || !interface->GetOwnerClass() || !vi) return nullptr;
    // m_wasOther is set here and never cleared, because Update takes over the new state and
    // wouldn't find the same version change again.
    if (Update(*interface)) {
        m_wasOther = true;
        NotifyVIOfChangedLink(*vi, "VIToUDClassAPILinkRef::PatchCore", ref.GetIdentity());
    }
    return interface;
}
bool IsForOtherClassVersion(const LinkRef& ref) {
    const auto* const use = dynamic_cast<const VIToUDClassAPILinkRef*>(&ref);
    return use && use->Use().WasOther();
}

bool ClassUse::Update(const UDClassAPILinkObj& interface) {
    const VirtualInstrument* const member = interface.GetMemberVI();
    // Returns before anything is exchanged, so the saved version and type are still there to
    // compare when the member has come.
    if (!member && interface.GetKind() != APIKind::kClass) return false;  // the member will be loaded later
    // The setting chooses between two tests: the assumptions about the ancestry, or the version
    // number. The version is stored in both cases.
    const bool byAncestry = GetSetting("EnableInheritanceLinkRefs");
    bool hasChanged = byAncestry && m_ancestry && m_ancestry->HaveChanged();

    const ClassVersion now = interface.GetOwnerClass()->lowestCompatibleVersion;
    const ClassVersion then = std::exchange(m_version, now);
    hasChanged |= !byAncestry && !(then == now) && !(then == UDClassVIAPISaveInfo::kNotRecorded);

    const TDImpPtr type = member ? member->Settings().interfaceType : TDImpPtr();
    if (!type) return hasChanged;
    constexpr uint32_t kSameTerminals = kCmpDispatchMayDiffer | kCmpIgnoreTypedefTimes | kCmpUserRefnums;
    const uint32_t detail = interface.GetIdentity().IsInPackedLibrary() ? kCmpTerminalsOnly : kCmpNames;
    // As with the version, the new type replaces the old one before the two are compared. CmpTD
    // answers nonzero for a difference, and a reference without a saved type can't differ in it.
    const TDImpPtr compiledFor = std::exchange(m_referType, type);
    return (compiledFor && compiledFor.CmpTD(type, kSameTerminals | detail)) || hasChanged;
}

// References of VIs.

bool VIToUDClassAPILinkRef::IsKindOf(uint32_t type) const {
    return type == kVIToInterface || type == kVIToAnything || LinkRef::IsKindOf(type);
}
LinkObj* VIToUDClassAPILinkRef::LoadRefee(LoadState& load, MgErr* err) {
    return LoadUDClassAPILinkObj(err, GetIdentity(), load);
}

// Clones that have their own memory reserve their callees, and with them the VI whose clones they are, once for each
// clone. Shared clones reserve only themselves.
static bool ReservesCallees(const VirtualInstrument& clone) {
    const DataSpace* const memory = clone.Execution().DataBlock();
    return clone.IsClone() && memory && !PoolOfClone(memory->Header());
}
static uint32_t CountReservedClonesAbove(const VirtualInstrument& callee) {
    uint32_t count = 0;
    std::vector<const VirtualInstrument*> open{&callee};
    // Ends the walk when calls are recursive, and keeps a caller that is reached twice from
    // counting twice: when A and B call this VI and Top calls both, the clones of Top count once.
    std::unordered_set<const VirtualInstrument*> seen;
    while (!open.empty()) {
        const VirtualInstrument& vi = *open.back();
        open.pop_back();
        for (const VirtualInstrument* const caller : vi.Settings().callers.All()) {
            if (!seen.insert(caller).second) continue;
            open.push_back(caller);
            for (const VirtualInstrument* clone = caller->NextClone(); clone; clone = clone->NextClone())
                if (ReservesCallees(*clone)) count += clone->Execution().ReservedCount();
        }
    }
    return count;
}

// How often the callees of a VI were reserved with it. The number may be too low, but never too high, which would keep
// the callees in memory.
struct CallerReservations {
    uint32_t ofVI = 0;
    int32_t ofMemory = 0;
};
static CallerReservations CountReservations(const VirtualInstrument& caller) {
    // Running without being idle adds one reservation; with both bits set, or neither, it adds
    // none.
    const bool runsByItself = (caller.GetExecState() & (kVIRuns | kVIIsIdle)) == kVIRuns;
    const DataSpace* const own = caller.Execution().DataBlock();
    CallerReservations all{caller.Execution().ReservedCount() + runsByItself,
                           own ? own->Header()->reservationCount.load() : 0};
    uint32_t ofClones = 0;
    for (const VirtualInstrument* clone = caller.NextClone(); clone; clone = clone->NextClone()) {
        if (!ReservesCallees(*clone)) continue;
        // The highest count among the clones is taken, not the sum, which keeps the number on the
        // low side.
        ofClones = std::max(ofClones, clone->Execution().ReservedCount());
        all.ofMemory = std::max(all.ofMemory, clone->Execution().DataBlock()->Header()->reservationCount.load());
    }
    const uint32_t known = ofClones ? CountReservedClonesAbove(caller) : 0;  // as the VI itself counts
    // Only what the clones of the callers don't explain is added. With a count of 2 for a VI that
    // runs by itself, clones reserved 4 and 6 times and 5 known, the result is 2 + 1 + (6 - 5) =
    // 4. The test before the subtraction keeps the unsigned number from wrapping.
    if (ofClones > known) all.ofVI += ofClones - known;
    return all;
}

// Reserves a method with its caller, like any callee. When the caller runs already, the method is reserved as often.
static void AddCallee(VirtualInstrument& caller, VirtualInstrument& method, const LinkIdentity& interface) {
    // Other VIs report changes when they go.
    const bool leaves = bool((caller.flags6 | method.flags6) & vi6LeavesMemory);
    // A method that is a callee already has its reservations, and a second pass would add them
    // again.
    if (leaves || caller.Settings().callees.Find(&method) >= 0) return;
    if (const MgErr err = LinkVIs(caller, method)) {
        DbgOutVI(DbgMsg(kDWarn) << "nobody knows that it calls a method (" << err << "): ", &caller);
        return;
    }
    method.Execution().UpdatePriority();
    const LoadState* const load = LoadState::Current();
    if (!load || !(load->flags & (kLoadFromImage | kLoadPackedLibrary)))  // images were checked when they were built
        RefuseIllegalRecursion(caller, method, interface);
    const CallerReservations reserved = CountReservations(caller);
    for (uint32_t count = reserved.ofVI; count; count--) ReserveUnreserveVI(&method, true);
    // For the answer 0xFFFF the method keeps the reservations made above but gets none for its
    // memory.
    if (FunctionFirstDynamicInput(method.Settings().interfaceType) == 0xFFFF) return;
    for (int32_t count = reserved.ofMemory; count > 0; count--)
        ReserveUnreserveDS(method.Execution().DataBlock(), true);
}

// The class that limits references to the data of this class; null: anybody may make them.
static const UDClassLibrary* FindDataReferenceLimit(const UDClassLibrary& library) {
    // An interface is its own limit. For other classes the loop runs to the top and each match
    // replaces the last, so the highest class that limits its children wins over nearer ones and
    // over the class itself: with A above B above C, all limiting, the answer for C is A.
    const UDClassLibrary* limit = library.IsInterface() || library.isLimitedToSelf ? &library : nullptr;
    if (!library.IsInterface())
        for (const UDClassLibrary* at = library.GetParentClassLibrary(); at; at = at->GetParentClassLibrary())
            if (at->isLimitedForChildren) limit = at;
    return limit;
}

MgErr VIToUDClassAPILinkRef::RefeeChanged() {
    const UDClassAPILinkObj* const interface = m_use.Check(*this);
    if (!interface) return kErrNone;
    VirtualInstrument& vi = *GetRefer().GetVI();
    if (GetType() == kVIToReferencedData) {
        const UDClassLibrary* const limit = FindDataReferenceLimit(*interface->GetOwnerClass());
        // The VI has to lie within the limiting library, which shows in its identity beginning
        // with the library's. Otherwise the link is reported as changed.
        if (limit && !limit->GetIdentity().IsPrefixOf(GetRefer().GetIdentity(), false))
            NotifyVIOfChangedLink(vi, "DataValueRefVIToUDClassAPILinkRef::PatchCore", GetIdentity());
    }
    if (FindForbiddenVI(vi, *this)) GetRefer().TestBroken();  // it was tested before the class had its methods
    if (GetRefer().GetRealLinkObj() != &GetRefer()) return kErrNone;
    const std::vector<VirtualInstrument*> methods = interface->GetImplementations();
    // Methods may call others of the same name.
    if (std::find(methods.begin(), methods.end(), &vi) != methods.end()) return kErrNone;
    // If the implementations are Draw of Shape, Circle and Square, a reference that allows
    // overrides links all three, and one of mode kNoOverrides only the method it names.
    for (VirtualInstrument* const method : methods)
        if (CallsOverrides() || method == interface->GetMemberVI()) AddCallee(vi, *method, GetIdentity());
    return kErrNone;
}

// References of panels.

bool HeapToUDClassAPILinkRef::IsKindOf(uint32_t type) const {
    const bool isOfControl = m_type == kPanelHasClass || m_type == kPanelHasValues;
    return type == FourCC("HOPI") || (isOfControl && type == FourCC("DOPI")) || HeapLinkRef::IsKindOf(type);
}
LinkObj* HeapToUDClassAPILinkRef::LoadRefee(LoadState& load, MgErr* err) {
    return LoadUDClassAPILinkObj(err, GetIdentity(), load);
}
MgErr HeapToUDClassAPILinkRef::AfterPatch(LinkObj* old) {
    // The base class's AfterPatch may do away with this reference; the walk notices, and m_use is
    // touched only when self.one is still set.
    const LinkRefWalk self(this);
    const MgErr err = HeapLinkRef::AfterPatch(old);
    if (self.one) m_use.Check(*this);
    return err;
}
MgErr HeapToUDClassAPILinkRef::RefeeChanged() {
    if (m_use.Check(*this)) ForEachObject(RedrawClassObject);
    return kErrNone;
}
MgErr HeapToUDClassAPILinkRef::PatchObj(BasicObject& object) {
    RedrawClassObject(object);
    return kErrNone;
}
void HeapToUDClassAPILinkRef::ReleaseObj(BasicObject& object) {
    RedrawClassObject(object);
}
void HeapToUDClassAPILinkRef::Merge(const UDClassHeapAPISaveInfo& saved) {
    DbgMsg(kDWarn) << "Purging redundant " << DbgFmtQuadChar(GetType()) << " reference from "
                   << GetRefer().GetIdentity() << " to " << GetIdentity();
    // The same rule as in the constructor: of the panel's types only casts keep assumptions. The
    // version and the type of the terminals stay those of the first record.
    if (GetType() == kPanelCast) m_use.AddAssumptions(saved);
    AddObjects(saved.objects);
}

HeapToUDClassAPILinkRef* CreateClassTypeRefFromHeap(MgErr* err, uint32_t type, LinkObj& panel, int32_t object,
                                                    const OMUDClass& udClass) {
    *err = udClass.IsPlaceholder()                             ? MgErr{kErrBadArg}
           : type != kPanelHasClass && type != kPanelHasValues ? kErrGeneric
                                                               : MgErr{kErrNone};
    if (*err || udClass.IsRoot()) return nullptr;
    UDClassHeapAPISaveInfo made;
    made.refee = UDClassAPILinkObj::UDClassIdentToAPIIdent(udClass.Identity(), APIKind::kClass, {});
    made.objects = {object};
    // One reference serves all objects of the panel that use this class with this type, so a new
    // one is made only when none is found.
    auto* ref = static_cast<HeapToUDClassAPILinkRef*>(FindHeldLinkRef(panel, made.refee, type));
    if (ref) {
        *err = ref->HasObject(object) ? MgErr{kErrNone} : ref->AddObject(object);
        return *err ? nullptr : ref;
    }
    *err = TryMgErr([&] {
        ref = new HeapToUDClassAPILinkRef(made, panel, type);
        if (!LoadNewRef(*ref)) ref = nullptr;
    });
    return *err ? nullptr : ref;
}

namespace {

template <char a, char b>
MgErr ReadOfVI(QXDataReader& reader, uint32_t, LinkObj& refer, LoadState* load) {
    // The template letters give the type: 'V' and 'I' make VIPI. They must agree with the type
    // registered below, or duplicates would be looked for under the wrong type.
    constexpr uint32_t kType = FourCC({a, b, 'P', 'I', 0});
    UDClassVIAPISaveInfo saved;
    // The whole record is read before the search for a duplicate, so the reader stands behind it
    // even when the record is dropped.
    if (const MgErr err = saved.Read(reader, refer)) return err;
    for (const LinkRef* const known : refer.GetHeldLinkRefs()) {
        if (known->GetType() != kType || !known->GetIdentity().Matches(saved.refee)) continue;
        DbgMsg(kDWarnInternal) << "Merging duplicate instances of refcounted reference type " << DbgFmtQuadChar(kType)
                               << " from (" << refer.GetIdentity() << ") to (" << saved.refee << ")";
        return kErrNone;
    }
    return TryMgErr([&] { (new VIToUDClassAPILinkRef(saved, refer, kType))->Load(load); });
}
template <char a, char b>
MgErr ReadOfHeap(QXDataReader& reader, uint32_t, LinkObj& refer, LoadState* load) {
    constexpr uint32_t kType = FourCC({a, b, 'P', 'I', 0});
    UDClassHeapAPISaveInfo saved;
    if (const MgErr err = saved.Read(reader, refer)) return err;
    return TryMgErr([&] {
        // A duplicate can't simply be dropped as for VIs, because its record lists objects of its
        // own; Merge adds them to the known reference.
        if (LinkRef* const known = FindHeldLinkRef(refer, saved.refee, kType))
            static_cast<HeapToUDClassAPILinkRef*>(known)->Merge(saved);
        else
            (new HeapToUDClassAPILinkRef(saved, refer, kType))->Load(load);
    });
}

const LinkRefTypeRegistration gOfVIs(kVIToInterface, ReadOfVI<'V', 'I'>),
    gOfReferences(kVIToReferencedData, ReadOfVI<'R', 'V'>), gOfControls(FourCC("FPPI"), ReadOfHeap<'F', 'P'>),
    gOfData(FourCC("DDPI"), ReadOfHeap<'D', 'D'>), gOfNames(kPanelNamesClass, ReadOfHeap<'V', 'R'>),
    gOfCasts(kPanelCast, ReadOfHeap<'T', 'C'>);

}  // namespace
