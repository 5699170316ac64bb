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
                          kPanelCast = FourCC("TCPI"), kPanelNamesClass = FourCC("VRPI");

ToUDClassAPILinkRef::ToUDClassAPILinkRef(const UDClassVIAPISaveInfo& saved, LinkObj& refer, uint32_t type)
    : LinkRef(saved.refee, refer),
      m_type(type),
      m_version(type == kPanelCast || type == kPanelNamesClass ? UDClassVIAPISaveInfo::kNotRecorded : saved.version),
      m_referType(saved.type) {
    if (type == kVIToInterface || type == kPanelCast) AddAssumptions(saved);
}

void ToUDClassAPILinkRef::AddAssumptions(const UDClassVIAPISaveInfo& saved) {
    if (saved.relations.empty() && saved.hierarchy.empty() && !saved.isChain) return;
    if (!m_ancestry)
        m_ancestry = std::make_unique<AncestryAssumptions>(UDClassAPILinkObj::APIIdentToUDClassIdent(saved.refee));
    for (const AncestryAssumptions::Relation& relation : saved.relations) m_ancestry->AddRelation(relation);
    for (const AncestryAssumptions::Parents& entry : saved.hierarchy) m_ancestry->AddHierarchyEntry(entry);
    m_ancestry->isChain = saved.isChain;
}

LinkObj* ToUDClassAPILinkRef::LoadRefee(LoadState& load, MgErr* err) {
    return LoadUDClassAPILinkObj(err, GetIdentity(), load);
}

// A name under which the refer was not compiled.
void ToUDClassAPILinkRef::BeforePatch(LinkObj& refee) {
    VirtualInstrument* const vi = GetRefer().GetVI();
    if (vi && !GetIdentity().Matches(refee.GetIdentity()))
        NotifyVIOfChangedLink(*vi, "VIToUDClassAPILinkRef::UpdateNameCore", refee.GetIdentity());
}
MgErr ToUDClassAPILinkRef::AfterPatch(LinkObj*) {
    CheckRefee();
    return kErrNone;
}
MgErr ToUDClassAPILinkRef::RefeeChanged() {
    CheckRefee();
    return kErrNone;
}

void ToUDClassAPILinkRef::CheckRefee() {
    const auto* const interface = static_cast<const UDClassAPILinkObj*>(GetRefee());
    VirtualInstrument* const vi = GetRefer().GetVI();
    if (!interface || !interface->GetOwnerClass() || !vi) return;
    if (UpdateRefeeInfo(*interface)) NotifyVIOfChangedLink(*vi, "VIToUDClassAPILinkRef::PatchCore", GetIdentity());
    TakeRefee(*interface, *vi);
}

bool ToUDClassAPILinkRef::UpdateRefeeInfo(const UDClassAPILinkObj& interface) {
    const VirtualInstrument* const member = interface.GetMemberVI();
    if (!member && interface.GetKind() != APIKind::kClass) return false;  // it comes later
    const bool byAncestry = GetSetting("EnableInheritanceLinkRefs");
    bool hasChanged = byAncestry && m_ancestry && m_ancestry->HaveChanged();

    const ClassVersion now = interface.GetOwnerClass()->lowestCompatibleVersion;
    const ClassVersion then = std::exchange(m_version, now);
    hasChanged |= !byAncestry && !(then == now) && !(then == UDClassVIAPISaveInfo::kNotRecorded);

    const TDImpPtr type = member ? member->Settings().interfaceType : TDImpPtr();
    if (!type) return hasChanged;
    constexpr uint32_t kSameTerminals = kCmpDispatchMayDiffer | kCmpIgnoreTypedefTimes | 0x200;
    const uint32_t detail = GetIdentity().IsInPackedLibrary() ? kCmpTerminalsOnly : kCmpNames;
    const TDImpPtr compiledFor = std::exchange(m_referType, type);
    return (compiledFor && compiledFor.CmpTD(type, kSameTerminals | detail)) || hasChanged;
}

// Those of VIs.

bool VIToUDClassAPILinkRef::IsKindOf(uint32_t type) const {
    return type == kVIToInterface || type == kVIToAnything || LinkRef::IsKindOf(type);
}

// With their memory clones reserve what they call, and so, further down, the VI of which others are clones: once each
// time, however many there are. The shared ones reserve themselves alone.
static bool ReservesCallees(const VirtualInstrument& clone) {
    const DataSpace* const memory = clone.Execution().DataBlock();
    return clone.IsClone() && memory && !PoolOfClone(memory->Header());
}
static uint32_t CountReservedClonesAbove(const VirtualInstrument& callee) {
    uint32_t count = 0;
    std::vector<const VirtualInstrument*> open{&callee};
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

// How often what a VI calls has been reserved with it; rather too low than too high, which would keep that in memory.
struct CallerReservations {
    uint32_t ofVI = 0;
    int32_t ofMemory = 0;
};
static CallerReservations CountReservations(const VirtualInstrument& caller) {
    const bool runsByItself = (caller.GetExecState() & (kVIRuns | kVIIsIdle)) == kVIRuns;
    const DataSpace* const own = caller.Execution().DataBlock();
    CallerReservations all{caller.Execution().ReservedCount() + runsByItself,
                           own ? own->Header()->reservationCount.load() : 0};
    uint32_t ofClones = 0;
    for (const VirtualInstrument* clone = caller.NextClone(); clone; clone = clone->NextClone()) {
        if (!ReservesCallees(*clone)) continue;
        ofClones = std::max(ofClones, clone->Execution().ReservedCount());
        all.ofMemory = std::max(all.ofMemory, clone->Execution().DataBlock()->Header()->reservationCount.load());
    }
    const uint32_t known = ofClones ? CountReservedClonesAbove(caller) : 0;  // by the VI's own count
    if (ofClones > known) all.ofVI += ofClones - known;
    return all;
}

// Methods are called as other VIs are: so they are reserved with the caller. One that comes while the caller runs must
// be reserved as often.
static void AddCallee(VirtualInstrument& caller, VirtualInstrument& method, const LinkIdentity& interface) {
    const bool leaves = bool((caller.flags6 | method.flags6) & vi6LeavesMemory);  // others that go tell of changes
    if (leaves || caller.Settings().callees.Find(&method) >= 0) return;
    if (const MgErr err = LinkVIs(caller, method)) {
        DbgOutVI(DbgMsg(kDWarn) << "nobody knows that it calls a method (" << err << "): ", &caller);
        return;
    }
    method.Execution().UpdatePriority();
    const LoadState* const load = LoadState::Current();
    if (!load || !(load->flags & (kLoadFromImage | kLoadPackedLibrary)))  // it ran when it was built
        RefuseIllegalRecursion(caller, method, interface);
    const CallerReservations reserved = CountReservations(caller);
    for (uint32_t count = reserved.ofVI; count; count--) ReserveUnreserveVI(&method, true);
    if (FunctionFirstDynamicInput(method.Settings().interfaceType) == 0xFFFF) return;
    for (int32_t count = reserved.ofMemory; count > 0; count--)
        ReserveUnreserveDS(method.Execution().DataBlock(), true);
}

// Who is outside this class may not make references to the data of the class. Null: anybody may.
static const UDClassLibrary* FindDataReferenceLimit(const UDClassLibrary& library) {
    const UDClassLibrary* limit = library.IsInterface() || library.isLimitedToSelf ? &library : nullptr;
    if (!library.IsInterface())
        for (const UDClassLibrary* at = library.GetParentClassLibrary(); at; at = at->GetParentClassLibrary())
            if (at->isLimitedForChildren) limit = at;
    return limit;
}

void VIToUDClassAPILinkRef::TakeRefee(const UDClassAPILinkObj& interface, VirtualInstrument& vi) {
    if (GetType() == kVIToReferencedData) {
        const UDClassLibrary* const limit = FindDataReferenceLimit(*interface.GetOwnerClass());
        if (limit && !limit->GetIdentity().IsPrefixOf(GetRefer().GetIdentity(), false))
            NotifyVIOfChangedLink(vi, "DataValueRefVIToUDClassAPILinkRef::PatchCore", GetIdentity());
    }
    if (GetRefer().GetRealLinkObj() != &GetRefer()) return;
    const std::vector<VirtualInstrument*> methods = interface.GetImplementations();
    if (std::find(methods.begin(), methods.end(), &vi) != methods.end()) return;  // a method that calls its like
    for (VirtualInstrument* const method : methods) AddCallee(vi, *method, GetIdentity());
}

// Those of panels.

void HeapToUDClassAPILinkRef::TakeRefee(const UDClassAPILinkObj&, VirtualInstrument& vi) {
    RedrawClassObjects(vi, m_objects);
}
void HeapToUDClassAPILinkRef::AddObjects(const std::vector<int32_t>& uids) {
    m_objects.insert(m_objects.end(), uids.begin(), uids.end());
    std::sort(m_objects.begin(), m_objects.end());
    m_objects.erase(std::unique(m_objects.begin(), m_objects.end()), m_objects.end());
}
void HeapToUDClassAPILinkRef::Merge(const UDClassHeapAPISaveInfo& saved) {
    DbgMsg(kDWarn) << "Purging redundant " << DbgFmtQuadChar(GetType()) << " reference from "
                   << GetRefer().GetIdentity() << " to " << GetIdentity();
    AddObjects(saved.objects);
    if (GetType() == kPanelCast) AddAssumptions(saved);
}
void HeapToUDClassAPILinkRef::MergeFrom(LinkRef& other) {
    AddObjects(static_cast<const HeapToUDClassAPILinkRef&>(other).m_objects);
}

namespace {

template <char a, char b>
MgErr ReadOfVI(QXDataReader& reader, uint32_t, LinkObj& refer, LoadState* load) {
    constexpr uint32_t kType = FourCC({a, b, 'P', 'I', 0});
    UDClassVIAPISaveInfo saved;
    if (const MgErr err = saved.Read(reader, refer)) return err;
    for (const LinkRef* const known : refer.GetHeldLinkRefs()) {
        if (known->GetType() != kType || !known->GetIdentity().Matches(saved.refee)) continue;
        DbgMsg(kDWarnInternal) << "Merging duplicate instances of refcounted reference type " << kType << " from ("
                               << refer.GetIdentity() << ") to (" << saved.refee << ")";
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
