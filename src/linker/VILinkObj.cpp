#include "linker/VILinkObj.h"

#include "execsys/DataSpace.h"
#include "mgcore/QXExcept.h"
#include "vi/VI.h"

VILinkObj::VILinkObj(VirtualInstrument& vi, uint32_t type, const LinkIdentity& identity)
    : LinkObj(identity), m_vi(vi), m_type(type) {
    vi.linkObj = this;
}

VILinkObj::~VILinkObj() {
    m_vi.linkObj = nullptr;
}

bool VILinkObj::IsKindOf(uint32_t type) const {
    return type == kAnyVILink || LinkObj::IsKindOf(type);
}

VirtualInstrument* DSLinkObj::GetVI() const {
    return m_dataSpace.Header()->vi;
}

LinkObj* DSLinkObj::GetRealLinkObj() {
    VirtualInstrument* vi = GetVI();
    return vi ? vi->linkObj : nullptr;
}

LinkObj* HeapLinkObj::GetRealLinkObj() {
    return m_vi.linkObj;
}

// 1 when there is one already.
template <class T, class Item, class... More>
static T* CreateOnce(MgErr* err, const LinkIdentity& identity, uint32_t type, LoadState* load, Item& item,
                     const More&... more) {
    *err = LookupLinkObj(identity, type) ? kErrBadArg : kErrNone;
    if (*err) return nullptr;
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

DSLinkObj* FindDSLinkObj(const DataSpace& dataSpace) {
    const VirtualInstrument* vi = dataSpace.Header()->vi;
    LinkObj* object = vi ? LookupLinkObj(vi->Identity(), kDataSpaceLink) : nullptr;
    DSLinkObj* found = static_cast<DSLinkObj*>(object);
    return found && &found->GetDataSpace() == &dataSpace ? found : nullptr;
}

HeapLinkObj* FindHeapLinkObj(const VirtualInstrument& vi, uint32_t kind) {
    LinkObj* object = LookupLinkObj(vi.Identity(), kind);
    return object && object->GetVI() == &vi ? static_cast<HeapLinkObj*>(object) : nullptr;
}

VirtualInstrument* GetLinkObjVI(const LinkObj* object) {
    return object ? object->GetVI() : nullptr;
}
