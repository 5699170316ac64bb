#include "linker/VILinkRefs.h"

#include <algorithm>
#include <unordered_set>

#include "linker/LinkInfo.h"
#include "linker/LinkSaveInfo.h"
#include "linker/LoadState.h"
#include "linker/VILinkObj.h"
#include "linker/VILoad.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDImp.h"
#include "vi/BadVI.h"
#include "vi/VI.h"
#include "vi/VISet.h"
#include "vi/VISettings.h"

void NotifyVIOfChangedLink(VirtualInstrument& vi, const char* site, const LinkIdentity& refee) {
    {
        DebugStream message(QX_SOURCE_NAME, __LINE__, kDDump);
        DbgOutVI(message << site << ": ", &vi) << " no longer fits " << refee;
    }
    vi.flags |= viCodeReleased;
    if (vi.linkObj) vi.linkObj->TestBroken();
}

MgErr LinkVIs(VirtualInstrument& caller, VirtualInstrument& callee) {
    VIList &callees = caller.Settings().callees, &callers = callee.Settings().callers;
    if (callees.Find(&callee) < 0)
        if (const MgErr err = callees.Add(&callee)) return err;
    if (callers.Find(&caller) < 0)
        if (const MgErr err = callers.Add(&caller)) return err;
    return TestSetOrder(caller, callee);
}

void RemoveCallerLink(VirtualInstrument& caller, VirtualInstrument& callee) {
    caller.Settings().callees.Remove(&callee);
    callee.Settings().callers.Remove(&caller);
}

// Whether a call would wait for itself. Reentrant VIs that share clones may call themselves, as deep as they like.
static bool IsIllegalRecursion(const VirtualInstrument& caller, const VirtualInstrument& callee) {
    std::vector<const VirtualInstrument*> toVisit{&callee};
    std::unordered_set<const VirtualInstrument*> seen;
    const auto mayRecur = [](const VirtualInstrument& vi) {
        return vi.flags & viCallsRunInClones && vi.flags & viUsesClonePool;
    };
    while (!toVisit.empty()) {
        const VirtualInstrument* const vi = toVisit.back();
        toVisit.pop_back();
        if (mayRecur(*vi) || !seen.insert(vi).second) continue;
        if (vi == &caller) return true;
        const std::vector<VirtualInstrument*>& callees = vi->Settings().callees.All();
        toVisit.insert(toVisit.end(), callees.begin(), callees.end());
    }
    return false;
}

bool VIToVIBaseLinkRef::IsKindOf(uint32_t type) const {
    return type == FourCC("BSVB") || type == kVIToAnything || LinkRef::IsKindOf(type);
}

// A name under which the refer was not compiled.
void VIToVIBaseLinkRef::BeforePatch(LinkObj& refee) {
    VirtualInstrument* const vi = GetRefer().GetVI();
    if (vi && !GetIdentity().Matches(refee.GetIdentity()))
        NotifyVIOfChangedLink(*vi, "VIToVILinkRef::PatchCore", refee.GetIdentity());
}

TDImpPtr VIToVIBaseLinkRef::GetRefeeTD() const {
    const VirtualInstrument* const vi = GetRefee() ? GetRefee()->GetVI() : nullptr;
    return vi ? vi->Settings().conPaneType : TDImpPtr();
}

bool VIToVIBaseLinkRef::FitsRefee() const {
    const TDImpPtr now = GetRefeeTD();
    if (!m_savedType || !now) return !m_savedType && !now;
    return !m_savedType.CmpTD(now, CompareOptions(m_savedType.IsFunction()));
}

void VIToVIBaseLinkRef::TakeRefee(const char* site) {
    VirtualInstrument* const vi = GetRefer().GetVI();
    if (vi && !FitsRefee()) NotifyVIOfChangedLink(*vi, site, GetIdentity());
    m_savedType = GetRefeeTD();
}

MgErr VIToVIBaseLinkRef::RefeeChanged() {
    if (GetRefee()) TakeRefee("VIToVIBaseLinkRef::RefeeChanged");
    return kErrNone;
}

bool VIToVILinkRef::MayReferTo(const LinkObj& object) const {
    const uint32_t type = object.GetType();
    return m_type == FourCC("VICC") ? type == kControlLink : type == kVILink || type == kPolymorphicVILink;
}

LinkObj* VIToVILinkRef::LoadRefee(LoadState& load, MgErr* err) {
    return LoadVILinkObj(err, GetIdentity(), m_type == FourCC("VICC") ? kControlLink : kVILink, load);
}

// One with the pane and a type of its own.
TDImpPtr VIToVILinkRef::GetRefeeTD() const {
    const VirtualInstrument* const vi = GetRefee() ? GetRefee()->GetVI() : nullptr;
    if (m_type != FourCC("VIPR") || !vi) return VIToVIBaseLinkRef::GetRefeeTD();
    const VISettingsRecord& settings = vi->Settings();
    const TDImpPtr first = settings.thirdType ? settings.thirdType : GetVoidTDR();
    return (MakeClusterTD() << first << settings.conPaneType.StrippedCopy()).Canonical();
}

uint32_t VIToVILinkRef::CompareOptions(bool isFunction) const {
    const VirtualInstrument* const vi = GetRefer().GetVI();
    constexpr uint32_t kAlways = kCmpGeneric | 0x400200;
    if (vi && vi->flags & viLoadedToRun) return kAlways | kCmpTypedefAloneIsFine;
    return kAlways | kCmpNames | (isFunction ? uint32_t{kCmpIgnoreTypedefTimes} : 0);
}

// Calls and polymorphic references of one VI to another share its place in the list of callees.
bool VIToVILinkRef::IsOtherRefToRefee(const LinkObj& refee) const {
    const VirtualInstrument* const caller = GetRefer().GetVI();
    return std::ranges::any_of(refee.GetReferringLinkRefs(), [&](const LinkRef* ref) {
        return ref != this && ref->IsKindOf(FourCC("BSVB")) && ref->GetType() != FourCC("BSVR") &&
               ref->GetRefer().GetVI() == caller;
    });
}

MgErr VIToVILinkRef::AfterPatch(LinkObj* old) {
    VirtualInstrument* const caller = GetRefer().GetVI();
    if (!caller) return kErrNone;
    if (old && old != GetRefee() && !IsOtherRefToRefee(*old))
        if (VirtualInstrument* callee = old->GetVI()) {
            RemoveCallerLink(*caller, *callee);
            callee->Execution().UpdatePriority();
        }
    VirtualInstrument* const callee = GetRefee() ? GetRefee()->GetVI() : nullptr;
    if (!callee) return kErrNone;
    const LoadState* const load = LoadState::Current();
    const bool isFromImage = load && load->flags & (kLoadFromImage | kLoadPackedLibrary);  // it ran when it was built
    if (!isFromImage && m_type != FourCC("VICC") && IsIllegalRecursion(*caller, *callee))
        NotifyVIOfChangedLink(*caller, "InstInstPatch: illegal recursion", GetIdentity());
    if (m_type != FourCC("VICC")) {
        if (const MgErr err = LinkVIs(*caller, *callee)) return err;
        callee->Execution().UpdatePriority();
    }
    TakeRefee("VIToVILinkRef::PatchCore");
    return kErrNone;
}

LinkObj* VIToStaticVILinkRef::LoadRefee(LoadState& load, MgErr* err) {
    return LoadVILinkObj(err, GetIdentity(), kAnyVILink, load);
}

uint32_t VIToStaticVILinkRef::CompareOptions(bool) const {
    const VirtualInstrument* const vi = GetRefer().GetVI();
    return 0x81000020 | (vi && vi->flags & viLoadedToRun ? 0x20000008 : 0);
}

MgErr VIToStaticVILinkRef::AfterPatch(LinkObj*) {
    if (GetRefee()) TakeRefee("VIToStaticVILinkRef::PatchCore");
    return kErrNone;
}

namespace {

bool IsRedundant(const LinkObj& refer, const LinkIdentity& refee, uint32_t type) {
    if (!FindLinkRef(refer.GetHeldLinkRefs(), refee, type)) return false;
    DbgMsg(kDWarnInternal) << "Purging redundant " << type << " reference from " << refer.GetIdentity() << " to "
                           << refee;
    return true;
}

template <char a, char b>
MgErr ReadVIToVI(QXDataReader& reader, uint32_t, LinkObj& refer, LoadState* load) {
    constexpr char name[] = {'V', 'I', a, b, 0};
    constexpr uint32_t type = FourCC(name);
    VIToVILinkSaveInfo saved;
    if (const MgErr err = saved.Read(reader, refer, type)) return err;
    const VirtualInstrument* const vi = refer.GetVI();
    const bool isUnused = type == FourCC("VIPV") && vi && vi->flags & viLoadedToRun;  // it calls the one chosen
    if (isUnused || IsRedundant(refer, saved.refee, type)) return kErrNone;
    return TryMgErr([&] {
        LinkRef* const ref = new VIToVILinkRef(saved.refee, refer, type, saved.type);
        ref->SetFlags(saved.flags & kLinkRefSavedFlags);
        ref->Load(load);
    });
}

MgErr ReadVIToStaticVI(QXDataReader& reader, uint32_t, LinkObj& refer, LoadState* load) {
    StaticLinkSaveInfo saved;
    if (const MgErr err = saved.Read(reader, refer)) return err;
    if (IsRedundant(refer, saved.refee, FourCC("BSVR"))) return kErrNone;
    return TryMgErr([&] {
        LinkRef* const ref = new VIToStaticVILinkRef(saved.refee, refer, saved.type, saved.staticFlags);
        ref->SetFlags(saved.flags & kLinkRefSavedFlags);
        ref->Load(load);
    });
}

const LinkRefTypeRegistration gCalls(FourCC("VIVI"), ReadVIToVI<'V', 'I'>), gPR(FourCC("VIPR"), ReadVIToVI<'P', 'R'>),
    gPolymorphic(FourCC("VIPV"), ReadVIToVI<'P', 'V'>), gControls(FourCC("VICC"), ReadVIToVI<'C', 'C'>),
    gAV(FourCC("VIAV"), ReadVIToVI<'A', 'V'>), gStatic(FourCC("BSVR"), ReadVIToStaticVI);

}  // namespace
