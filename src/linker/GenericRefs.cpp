// Malleable VIs are known by an id as long as somebody uses them. The instances that are made from them have references
// of their own: "VIIV", in VILinkRefs.cpp.

#include "context/AppState.h"
#include "linker/LinkInfo.h"
#include "linker/LinkRef.h"
#include "linker/LinkSaveInfo.h"
#include "linker/LinkTablePriv.h"
#include "linker/LoadState.h"
#include "linker/VILinkRefs.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "tdcore/QXData.h"
#include "windows/PostWork.h"

namespace {

constexpr uint32_t kIdentifiedItem = FourCC("GULO"), kVIToIdentified = FourCC("VIGV");

class GUIDLinkObj final : public LinkObj {
public:
    GUIDLinkObj(const LinkIdentity& identity, const QXGuidType& id) : LinkObj(identity), m_id(id) {}
    uint32_t GetType() const override { return kIdentifiedItem; }

private:
    ~GUIDLinkObj() override;
    const QXGuidType m_id;
};

class VIToGUIDLinkObjLinkRef final : public LinkRef {
public:
    VIToGUIDLinkObjLinkRef(const LinkIdentity& identity, LinkObj& refer, const QXGuidType& id)
        : LinkRef(identity, refer), id(id) {}
    uint32_t GetType() const override { return kVIToIdentified; }
    bool IsKindOf(uint32_t type) const override { return type == kVIToAnything || LinkRef::IsKindOf(type); }
    uint32_t GetRefeeType() const override { return kIdentifiedItem; }
    MgErr RefeeChanged() override {
        DbgMsg(kDWarnInternal) << "Refee should never change in VIToGUIDLinkObjLinkRef for ident " << GetIdentity();
        return kErrNone;
    }
    const QXGuidType id;

private:
    LinkObj* LoadRefee(LoadState& load, MgErr* err) override {
        LinkObj* const object = new GUIDLinkObj(GetIdentity(), id);
        *err = object->Complete(&load);
        return object;
    }
};

// The first reference to the item with this id from a VI that stays in memory.
VIToGUIDLinkObjLinkRef* FindUser(const LinkIdentity& identity, const QXGuidType& id) {
    for (LinkRef* const ref : LinkBucketOf(identity).refs)
        if (ref->GetType() == kVIToIdentified && ref->GetIdentity().Matches(identity) && ref->GetRefer().CanRefer() &&
            QXGuidEqual(static_cast<VIToGUIDLinkObjLinkRef*>(ref)->id, id))
            return static_cast<VIToGUIDLinkObjLinkRef*>(ref);
    return nullptr;
}

void MakeAgain(const LinkIdentity& identity, const QXGuidType& id) {
    LinkRef* const user = FindUser(identity, id);
    if (!user || user->GetRefee()) return;
    const LoadStateScope load(identity, kLoadQuietly | kLoadSearchesNot | kLoadFailsSilently);
    user->Load(&load.Get());
}

// Users that still refer to the object get a new one, once the present event has been handled.
GUIDLinkObj::~GUIDLinkObj() {
    if (GetAppQuitState() || !FindUser(GetIdentity(), m_id)) return;
    TryMgErr([&] { PostWork([identity = GetIdentity(), id = m_id] { MakeAgain(identity, id); }); });
}

MgErr ReadIdentifiedRef(QXDataReader& reader, uint32_t, LinkObj& refer, LoadState* load) {
    TypedLinkSaveInfo saved;
    if (const MgErr err = saved.Read(reader, refer)) return err;
    QXGuidType id;
    if (const MgErr err = ReadGuid(reader, &id)) return err;
    if (IsRedundant(refer, saved.refee, kVIToIdentified)) return kErrNone;
    return TryMgErr([&] { (new VIToGUIDLinkObjLinkRef(saved.refee, refer, id))->Load(load); });
}
const LinkRefTypeRegistration gIdentified(kVIToIdentified, ReadIdentifiedRef);

}  // namespace
