/*
 * Ties a VI, its data space and its heaps to link objects, and carries broken states from the
 * linker to the VI. The VI's object and its parts may be made in either order; whichever comes
 * later joins them through SetWhole. The Create functions share CreateOnce, which refuses a second
 * object for an identity, and the Find functions share FindPart. FindOwnErrors and BadStateChanged
 * write what the linker knows into the VI's flags and execution state.
 */
#include "linker/VILinkObj.h"

#include "execsys/DataSpace.h"
#include "execsys/Reservations.h"
#include "linker/BrokenVILog.h"
#include "linker/InstanceVIs.h"
#include "mgcore/QXExcept.h"
#include "saveload/LoadScope.h"
#include "tdcore/QualifiedName.h"
#include "vi/BadVI.h"
#include "vi/VI.h"

VILinkObj::VILinkObj(VirtualInstrument& vi, uint32_t type, const LinkIdentity& identity)
    : LinkObj(identity), m_vi(vi), m_type(type) {
    vi.linkObj = this;
    const DataSpace* const dataSpace = vi.Execution().DataBlock();
    // These parts may have been made while the VI had no link object. Parts made later join it in
    // their own constructors.
    LinkObj* const parts[] = {dataSpace ? FindDSLinkObj(*dataSpace) : nullptr, FindHeapLinkObj(vi, kPanelLink)};
    for (LinkObj* part : parts) {
        if (!part) continue;
        // When a constructor throws, the destructor doesn't run, and it is the destructor that
        // otherwise clears vi.linkObj. So the error is caught, the pointer reset, and the error
        // thrown on.
        const MgErr err = TryMgErr([&] { return part->SetWhole(this); });
        if (!err) continue;
        vi.linkObj = nullptr;  // the object isn't complete, and the VI must not keep it
        ThrowMgErr(err, "the parts of a VI");
    }
}

VILinkObj::~VILinkObj() {
    m_vi.linkObj = nullptr;
}

// Clones are only known by their masters. Instances without a file must have the same names, layer by layer.
bool VILinkObj::MatchesIdentity(const LinkIdentity& identity, bool anyContext) const {
    if (m_vi.IsClone() || !LinkObj::MatchesIdentity(identity, anyContext)) return false;
    if (FIsAPath(identity.GetPath())) return true;
    const QualifiedName &own = GetIdentity().GetQualifiedName(), &other = identity.GetQualifiedName();
    if (!IsInstanceVIName(own) && !IsInstanceVIName(other)) return true;
    // Walks from the innermost name outwards, two names a step: an item, and the "Instance" in
    // front of it if it is one. {"X.vi", "Instance", "Y.vi"} and {"Z.vi", "Instance", "Y.vi"}
    // agree in the first step and differ in the second. The first layer that is no instance ends
    // the walk, so names in front of it aren't compared here.
    for (int32_t i = own.Size(), j = other.Size(); i > 0 && j > 0; i -= 2, j -= 2) {
        if (own[i - 1] != other[j - 1]) return false;
        const bool isInstance = i > 1 && own[i - 2] == "Instance";
        if (isInstance != (j > 1 && other[j - 2] == "Instance")) return false;
        if (!isInstance) return true;
    }
    // Reached when "Instance" is the very first name on one side. The other side must end there,
    // too.
    return own.Size() == other.Size();
}

bool VILinkObj::FindOwnErrors() {
    // The flag follows the linker both ways: it goes again once no refee is missing.
    m_vi.flags = MissesRefees() ? m_vi.flags | viMissesSomething : m_vi.flags & ~viMissesSomething;
    SetOrClearBadVILibrary(m_vi);
    return IsVIBad(m_vi, kOwnBadReasons);
}

void VILinkObj::BadStateChanged() {
    if (GetFlags() & (kLinkObjIncomplete | kLinkObjIsRemoved)) return;
    m_vi.flags = UsesBad() ? m_vi.flags | viUsesBadVI : m_vi.flags & ~viUsesBadVI;
    const uint32_t state = m_vi.GetExecState();
    // State 0 is that of a bad VI. Nothing is done when the state fits already, or when a VI turns
    // bad while it isn't idle. What remains is idle to 0 for a VI turned bad, and 0 to idle for
    // one that is good again.
    if (IsBad() == !state || (IsBad() && state != kVIIsIdle)) return;
    m_vi.Execution().SetExecState(IsBad() ? 0 : uint32_t{kVIIsIdle});
    if (IsAnyLoadInProgress()) return;  // the end of the load reports all VIs that it has brought
    // The state has been set by now; these two returns only skip the log entry.
    if (IsReservabilityChanging()) return;
    const bool isBad = IsBad();
    BrokenVILogEntry(&m_vi, isBad ? kVIBroken : kVINoLongerBroken, isBad ? kVIIsBadSite : "VI no longer broken")
        .AddText("misc", BrokenVIFlagsText(m_vi));
}

DSLinkObj::DSLinkObj(DataSpace& dataSpace, const LinkIdentity& identity) : LinkObj(identity), m_dataSpace(dataSpace) {
    if (const VirtualInstrument* vi = GetVI()) SetWhole(vi->linkObj);
}

VirtualInstrument* DSLinkObj::GetVI() const {
    return m_dataSpace.Header()->vi;
}

HeapLinkObj::HeapLinkObj(VirtualInstrument& vi, uint32_t kind, const LinkIdentity& identity)
    : LinkObj(identity), m_vi(vi), m_kind(kind) {
    SetWhole(vi.linkObj);
}

// Makes a link object. Error 1 when the identity has one already.
template <class T, class Item, class... More>
static T* CreateOnce(MgErr* err, const LinkIdentity& identity, uint32_t type, LoadState* load, Item& item,
                     const More&... more) {
    *err = LookupLinkObj(identity, type) ? kErrBadArg : kErrNone;
    if (*err) return nullptr;
    // An exception from the constructor becomes an error and leaves object null. If Complete
    // fails, the caller gets both an object and an error, so a result that isn't null doesn't mean
    // success.
    T* object = nullptr;
    *err = TryMgErr([&] { object = new T(item, more..., identity); });
    if (object) *err = object->Complete(load);
    return object;
}

VILinkObj* CreateVILinkObj(MgErr* err, VirtualInstrument& vi, uint32_t type, const LinkIdentity& identity,
                           LoadState* load) {
    return CreateOnce<VILinkObj>(err, identity, type, load, vi, type);
}

DSLinkObj* CreateDSLinkObj(MgErr* err, DataSpace& dataSpace, const LinkIdentity& identity, LoadState* load) {
    return CreateOnce<DSLinkObj>(err, identity, kDataSpaceLink, load, dataSpace);
}

HeapLinkObj* CreateHeapLinkObj(MgErr* err, VirtualInstrument& vi, uint32_t kind, const LinkIdentity& identity,
                               LoadState* load) {
    return CreateOnce<HeapLinkObj>(err, identity, kind, load, vi, kind);
}

// Finds the link object for a part of the VI. Some parts keep their names when the VI gets another one.
static LinkObj* FindPart(const VirtualInstrument& vi, uint32_t kind) {
    if (vi.linkObj)
        for (LinkObj* const part : vi.linkObj->GetParts())
            if (part->GetType() == kind && part->GetVI() == &vi) return part;
    // This finds parts that haven't been joined to a VI's object. The identity alone isn't enough,
    // so the part must also name this very VI.
    LinkObj* const object = LookupLinkObj(vi.Identity(), kind);
    return object && object->GetVI() == &vi ? object : nullptr;
}

DSLinkObj* FindDSLinkObj(const DataSpace& dataSpace) {
    const VirtualInstrument* const vi = dataSpace.Header()->vi;
    auto* const found = vi ? static_cast<DSLinkObj*>(FindPart(*vi, kDataSpaceLink)) : nullptr;
    // The VI's part may stand for another data space than the one asked about.
    return found && &found->GetDataSpace() == &dataSpace ? found : nullptr;
}

HeapLinkObj* FindHeapLinkObj(const VirtualInstrument& vi, uint32_t kind) {
    return static_cast<HeapLinkObj*>(FindPart(vi, kind));
}

VirtualInstrument* GetLinkObjVI(const LinkObj* object) {
    return object ? object->GetVI() : nullptr;
}

std::vector<LinkObj*> ListLinkObjsOf(const VirtualInstrument& vi) {
    const DataSpace* const dataSpace = vi.Execution().DataBlock();
    std::vector<LinkObj*> found;
    // Parts come before the VI's own object, so RemoveLinkObjsOf removes them while their whole
    // still exists.
    for (LinkObj* const object :
         {static_cast<LinkObj*>(FindHeapLinkObj(vi, kPanelLink)),
          static_cast<LinkObj*>(dataSpace ? FindDSLinkObj(*dataSpace) : nullptr), static_cast<LinkObj*>(vi.linkObj)})
        if (object) found.push_back(object);
    return found;
}
void RemoveLinkObjsOf(VirtualInstrument& vi) {
    // The loop runs over a separate list, which stays intact while Remove changes the linker's own
    // records.
    for (LinkObj* const object : ListLinkObjsOf(vi)) object->Remove();
}
