// The reference of an instance to the VI that it was made from, its owner. Neither keeps the other in memory, but the
// instance is renamed along with its owner.
#include <string>

#include "linker/InstanceVIs.h"
#include "linker/LinkInfo.h"
#include "linker/LinkRef.h"
#include "linker/LinkSaveInfo.h"
#include "linker/RenameVI.h"
#include "linker/VILinkObj.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "vi/VI.h"

namespace {

class InstanceVIToOwnerVIRef final : public LinkRef {
public:
    using LinkRef::LinkRef;
    uint32_t GetType() const override { return FourCC("IVOV"); }
    uint32_t GetRefeeType() const override { return kAnyVILink; }
    bool IsFriendRef() const override { return true; }

private:
    bool AffectsRefer() const override { return false; }
    void IdentityChanged() override {
        VirtualInstrument* const instance = GetRefer().GetVI();
        if (!instance) return;
        const LinkIdentity identity = GetInstanceVIIdentity(GetIdentity(), instance->Identity().GetName());
        if (const MgErr err = ChangeVIName(*instance, identity))
            DbgMsg(kDWarn) << "an instance did not follow its owner " << GetIdentity() << ": " << err;
    }
};

// The saved identity isn't used: the name of the instance tells its owner.
MgErr ReadInstanceToOwner(QXDataReader& reader, uint32_t, LinkObj& refer, LoadState* load) {
    LinkSaveInfo saved;
    if (const MgErr err = saved.Read(reader, refer)) return err;
    if (!IsInstanceVIIdentity(refer.GetIdentity())) return kErrNone;
    const LinkIdentity owner = GetOwnerIdentity(refer.GetIdentity());
    if (owner.IsNull()) return kErrNoMemory;
    if (FindHeldLinkRef(refer, owner, FourCC("IVOV"))) return kErrNone;
    return TryMgErr([&] { (new InstanceVIToOwnerVIRef(owner, refer))->Load(load); });
}
const LinkRefTypeRegistration gOwners(FourCC("IVOV"), ReadInstanceToOwner);

}  // namespace
