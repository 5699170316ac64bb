#include <algorithm>
#include <new>

#include "execsys/DataSpace.h"
#include "server/ReferencesPriv.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"

uint32_t GetVIServerClass(const VirtualInstrument& vi) {
    constexpr uint32_t kVI = 2, kSubsystem = 62, kFacade = 79, kMethod = 87, kPolymorphic = 101;
    if (vi.IsMethodVI()) return kMethod;
    if (vi.IsFacadeVI()) return kFacade;
    return vi.GetKind() == kUnsupportedVI ? kPolymorphic : vi.GetKind() == kSubSystemVI ? kSubsystem : kVI;
}

VIRef::VIRef(AppRefCore* itsOwner, VirtualInstrument* vi, uint32_t flags, uint32_t options, uint32_t itsClass)
    : ServerRef(Kind::kVI), owner(itsOwner), serverClass(itsClass), m_vi(vi), m_flags(flags), m_options(options) {}
VIRef::~VIRef() = default;

VirtualInstrument* VIRef::TargetVI() const {
    VirtualInstrument* const vi = VI();
    return vi && m_target ? m_target->Header()->vi : vi;
}

Held<VIRef> VIRefs::New(MgErr* err, VirtualInstrument* vi, uint32_t flags, uint32_t options) try {
    *err = kErrNoMemory;
    const Held<AppRefCore> owner = ApplicationOf(ContextOfVI(vi));
    auto ref = Held<VIRef>::Adopt(
        new VIRef(owner.get(), vi, flags | VIRef::kLocalFlags, options, GetVIServerClass(*vi)));
    {
        RefTables& its = TheRefs();
        const RefLock lock(its.mutex);
        std::vector<VIRef*>& refs = its.vis[vi].refs;
        refs.reserve(refs.size() + 1);
        ref->refnum = its.NewNumberLocked(ref.get());
        if (!ref->refnum) return {};
        refs.push_back(ref.get());
    }
    if (!(options & kOpenAllowsPurge)) SetPurgeability(*vi, false);
    *err = kErrNone;
    return ref;
} catch (const std::bad_alloc&) {
    return {};
}

Held<VIRef> VIRefs::OwnRef(VirtualInstrument* vi) {
    RefTables& its = TheRefs();
    {
        const RefLock lock(its.mutex);
        const auto found = its.vis.find(vi);
        if (found != its.vis.end() && found->second.own) return Held<VIRef>(found->second.own);
    }
    MgErr err;
    Held<VIRef> made = New(&err, vi, VIRef::kIsOwnRef, kOpenOwnRef | kOpenAllowsPurge | kOpenTrusted | kOpenAnyVI);
    if (err) return made;
    const RefLock lock(its.mutex);
    RefsOfVI& known = its.vis[vi];
    if (!known.own) known.own = made.get();
    return Held<VIRef>(known.own);  // another thread may have been faster; its VI forgets the one too many
}

bool VIHasReferences(const VirtualInstrument& vi) {
    RefTables& its = TheRefs();
    const RefLock lock(its.mutex);
    const auto found = its.vis.find(&vi);
    return found != its.vis.end() && std::any_of(found->second.refs.begin(), found->second.refs.end(),
                                                 [](const VIRef* ref) { return !(ref->Options() & kOpenAllowsPurge); });
}
