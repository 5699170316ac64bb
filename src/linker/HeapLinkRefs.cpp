/*
 * Ties the objects of a panel, known by UID, to the item that they share, and does so in the
 * panels of clones too. HeapLinkRef keeps the sorted list of UIDs and walks the panels; a derived
 * class says in PatchObj and ReleaseObj what binding an object means, as TypeDefToCCLinkRef does
 * for type definitions. Objects are bound when they are added, when a refee comes and when a panel
 * is loaded. Such work can change the list or end the reference, so the walks hold a LinkRefWalk
 * and ask again before they go on.
 */
#include "linker/HeapLinkRefs.h"

#include <algorithm>

#include "linker/Above.h"
#include "linker/CloseOperation.h"
#include "linker/LinkInfo.h"
#include "linker/LinkSaveInfo.h"
#include "linker/LoadState.h"
#include "linker/VILinkObj.h"
#include "linker/VILinkRefs.h"
#include "linker/VILoad.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "tdcore/QXData.h"
#include "vi/Above.h"
#include "vi/VI.h"
#include "vi/VISettings.h"

HeapLinkRef::HeapLinkRef(const LinkIdentity& identity, LinkObj& refer, const std::vector<int32_t>& objects)
    : LinkRef(identity, refer), m_objects(objects) {
    // The list must stay ascending and without duplicates: HasObject and RemoveObject search it by
    // halves, and AddObjects merges into it.
    std::sort(m_objects.begin(), m_objects.end());
    m_objects.erase(std::unique(m_objects.begin(), m_objects.end()), m_objects.end());
}

VirtualInstrument* HeapLinkRef::FirstPanel() const {
    return GetRefer().GetVI();
}
VirtualInstrument* HeapLinkRef::NextPanel(const VirtualInstrument& vi) {
    return vi.NextClone();
}
BasicObject* HeapLinkRef::ObjectOf(VirtualInstrument& vi, int32_t uid) {
    return vi.GetFPHeap() ? VIUIDToObj(&vi, static_cast<uint32_t>(uid)) : nullptr;
}

bool HeapLinkRef::HasObject(int32_t uid) const {
    // A UID above the last one is refused without a search; back() needs the test for an empty
    // list before it.
    return !m_objects.empty() && uid <= m_objects.back() && std::binary_search(m_objects.begin(), m_objects.end(), uid);
}

MgErr HeapLinkRef::AddObject(int32_t uid) {
    // A known UID is an error here, whereas AddObjects passes over it silently.
    if (!HasObject(uid)) return AddObjects({uid});
    DbgMsg(kDWarn) << "duplicate object(" << uid << ") in " << DbgFmtQuadChar(GetType()) << " ref for "
                   << GetIdentity();
    return kErrBadArg;
}

MgErr HeapLinkRef::AddObjects(std::vector<int32_t> uids) {
    std::sort(uids.begin(), uids.end());
    uids.erase(std::unique(uids.begin(), uids.end()), uids.end());
    // What is left is new to the list and will be patched below. With {3, 8} in the list, the
    // argument {5, 8, 5} shrinks to {5}.
    std::erase_if(uids, [this](int32_t uid) { return HasObject(uid); });
    if (uids.empty()) return kErrNone;
    const auto old = static_cast<ptrdiff_t>(m_objects.size());
    const bool isBehind = !old || m_objects.back() < uids.front();
    if (const MgErr err = TryMgErr([&] { m_objects.insert(m_objects.end(), uids.begin(), uids.end()); })) return err;
    // The new UIDs were put at the end, so both halves are sorted but perhaps not the whole. {3,
    // 8} and {5} give {3, 8, 5}, merged to {3, 5, 8}; {9} would need no merge.
    if (!isBehind) std::inplace_merge(m_objects.begin(), m_objects.begin() + old, m_objects.end());
    MgErr result = kErrNone;
    const LinkRefWalk self(this);
    // This walks the call's own copy, since PatchObj may change m_objects; HasObject therefore
    // asks again before an object is patched. Without a refee nothing is patched here: AfterPatch
    // does it for the whole list once a refee has come.
    for (const int32_t uid : uids)
        for (VirtualInstrument* vi = self.one && GetRefee() ? FirstPanel() : nullptr; vi && self.one;
             vi = NextPanel(*vi))
            if (BasicObject* const object = HasObject(uid) ? ObjectOf(*vi, uid) : nullptr)
                if (const MgErr err = PatchObj(*object); !result) result = err;
    return result;
}

bool HeapLinkRef::RemoveObject(int32_t uid) {
    const auto place = std::lower_bound(m_objects.begin(), m_objects.end(), uid);
    if (place == m_objects.end() || *place != uid) return false;
    // The UID leaves the list before its objects are released, so that code which ReleaseObj leads
    // to no longer finds it here.
    m_objects.erase(place);
    const LinkRefWalk self(this);
    for (VirtualInstrument* vi = GetRefee() ? FirstPanel() : nullptr; vi && self.one; vi = NextPanel(*vi))
        if (BasicObject* const object = ObjectOf(*vi, uid)) ReleaseObj(*object);
    // When the reference has ended during the release, m_objects must not be read any more, and
    // the answer is true as well.
    if (self.one && !m_objects.empty()) return false;
    // The refee has to be fetched before Dispose, which ends this reference. Its close is
    // requested only afterwards, when this reference no longer counts as a user.
    LinkObj* const refee = self.one && KeepsRefee() ? GetRefee() : nullptr;
    if (self.one) Dispose();
    if (refee) RequestDeferredClose(*refee);  // the refee stays when others need it, or when memory has run out
    return true;
}

LinkRef* HeapLinkRef::FindVIRef() const {
    const VirtualInstrument* const vi = GetRefer().GetVI();
    return vi && vi->linkObj ? FindHeldLinkRef(*vi->linkObj, GetIdentity(), KindOfVIRef()) : nullptr;
}

MgErr HeapLinkRef::BindPanel(VirtualInstrument& vi) {
    MgErr result = kErrNone;
    const LinkRefWalk self(this);
    // PatchObj may add or remove objects, so the loop runs over a copy and skips UIDs that have
    // left the list. It stops when the reference or its refee has gone.
    for (const int32_t uid : std::vector<int32_t>(m_objects)) {
        if (!self.one || !GetRefee()) break;
        BasicObject* const object = HasObject(uid) ? ObjectOf(vi, uid) : nullptr;
        if (const MgErr err = object ? PatchObj(*object) : MgErr{kErrNone}; !result) result = err;
    }
    return result;
}

MgErr HeapLinkRef::AfterPatch(LinkObj*) {
    MgErr result = kErrNone;
    const LinkObj* const refee = GetRefee();
    ForEachObject([&](BasicObject& object) {
        if (GetRefee() != refee) return;  // work for an object before this one may have changed the refee
        if (!refee) return ReleaseObj(object);
        if (const MgErr err = PatchObj(object); !result) result = err;
    });
    return result;
}

void HeapLinkRef::MergeFrom(LinkRef& other) {
    std::vector<int32_t> theirs;
    theirs.swap(static_cast<HeapLinkRef&>(other).m_objects);  // the other reference can't release them any more
    // UIDs that both references had are dropped by AddObjects, so an object that is already bound
    // here isn't patched twice.
    AddObjects(std::move(theirs));
}

bool LoadNewRef(HeapLinkRef& made) {
    const LinkRefWalk self(&made);
    const LoadStateScope load(made.GetIdentity(), kLoadQuietly | kLoadSearchesNot);
    // The outcome of the load isn't passed on: a reference that got no refee still answers true,
    // as long as it exists.
    made.Load(&load.Get());
    return self.one;
}

HeapLinkRef* FindObjLinkRef(const LinkObj& panel, uint32_t type, int32_t object) {
    // The caller's type may be a general kind that other references share. The test for
    // kHeapToAnything is what makes the cast valid.
    for (LinkRef* const ref : panel.GetHeldLinkRefs())
        if (ref->IsKindOf(type) && ref->IsKindOf(kHeapToAnything) &&
            static_cast<const HeapLinkRef*>(ref)->HasObject(object))
            return static_cast<HeapLinkRef*>(ref);
    return nullptr;
}

// ---- Type definitions

LinkObj* TypeDefToCCLinkRef::LoadRefee(LoadState& load, MgErr* err) {
    return LoadVILinkObj(err, GetIdentity(), kControlLink, load);
}

MgErr TypeDefToCCLinkRef::PatchObj(BasicObject& object) {
    // Needs a refee, as it is used without a test.
    SetTypeDefinition(object, GetRefee()->GetVI());
    return kErrNone;
}
void TypeDefToCCLinkRef::ReleaseObj(BasicObject& object) {
    SetTypeDefinition(object, nullptr);
}

// A VI that is loaded to run has its code: opening its panel must not break it.
bool TypeDefToCCLinkRef::AffectsRefer() const {
    const VirtualInstrument* const vi = GetRefer().GetVI();
    return !vi || !(vi->flags & viLoadedToRun);
}

void TypeDefToCCLinkRef::IdentityChanged() {
    VirtualInstrument* const vi = GetRefer().GetVI();
    // Only a VI that holds private data is told about a new name of the definition.
    if (vi && vi->flags2 & vi2PrivateData) NotifyVIOfChangedLink(*vi, "HeapToVILinkRef::UpdateNameCore", GetIdentity());
}

bool TypeDefToCCLinkRef::IsDeploymentDependency() const {
    return DeploysTypedefs();
}

MgErr TypeDefToCCLinkRef::RefeeChanged() {
    const VirtualInstrument* const definition = GetRefee() ? GetRefee()->GetVI() : nullptr;
    if (!definition) return kErrNone;
    bool fits = true;
    // With &= the remaining objects are still shown the definition after one that doesn't fit, and
    // the VI is notified once for them together.
    ForEachObject([&](BasicObject& object) { fits &= ShowTypeDefinition(object, *definition); });
    VirtualInstrument* const vi = GetRefer().GetVI();
    if (!fits && vi) NotifyVIOfChangedLink(*vi, "HeapToVILinkRef::RefeeChanged", GetIdentity());
    return kErrNone;
}

TypeDefToCCLinkRef* FindOrAddTypeDefRef(MgErr* err, const LinkIdentity& definition, LinkObj& panel, int32_t object) {
    auto* ref = static_cast<TypeDefToCCLinkRef*>(FindHeldLinkRef(panel, definition, FourCC("TDCC")));
    if (ref) {
        *err = ref->AddObject(object);
        // An object that the reference already has gives null and kErrBadArg, not the reference.
        return *err ? nullptr : ref;
    }
    *err = TryMgErr([&] {
        ref = new TypeDefToCCLinkRef(definition, panel, {object});
        // The reference may vanish while it loads. The caller then gets null although no error was
        // raised, so it must test the pointer too.
        if (!LoadNewRef(*ref)) ref = nullptr;
    });
    return *err ? nullptr : ref;
}

// The data of every panel's reference, and the path of the definition's library when that isn't the library of the
// panel's VI.
static MgErr ReadTypeDefRef(QXDataReader& reader, uint32_t tag, LinkObj& refer, LoadState* load) {
    OffsetLinkSaveInfo saved;
    if (const MgErr err = saved.Read(reader, refer)) return err;
    AutoPath library;
    reader.ReadPath(library.Var());
    if (const MgErr err = reader.Status()) return err;
    return TryMgErr([&] {
        auto* const known = static_cast<TypeDefToCCLinkRef*>(FindHeldLinkRef(refer, saved.refee, FourCC("TDCC")));
        if (known) {
            // A second entry for the same definition only adds its objects; the flags of the
            // existing reference stay as they are.
            known->AddObjects(std::move(saved.offsets));
            return;
        }
        auto* const ref = new TypeDefToCCLinkRef(saved.refee, refer, saved.offsets);
        // The flags are set before Load, so that they hold during it. The low bit of the tag
        // becomes kLinkRefIsTagged.
        ref->SetFlags((saved.flags & kLinkRefSavedFlags) | (tag & 1 ? uint32_t{kLinkRefIsTagged} : 0));
        ref->Load(load);
    });
}
static const LinkRefTypeRegistration gTypeDefs(FourCC("TDCC"), ReadTypeDefRef);
