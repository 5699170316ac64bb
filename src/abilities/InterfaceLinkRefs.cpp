// How VIs and their panels refer to the libraries that make their controls.
#include "abilities/Above.h"
#include "abilities/InterfaceLinkObj.h"
#include "libraries/LibraryLoading.h"
#include "linker/HeapLinkRefs.h"
#include "linker/LinkInfo.h"
#include "linker/LinkSaveInfo.h"
#include "linker/VILinkRefs.h"
#include "mgcore/QXExcept.h"
#include "tdcore/QXData.h"

namespace {

// A library that loads but isn't of the interface kind counts as not found. With any error the
// result is null, even when a library came back.
LinkObj* LoadInterface(const LinkIdentity& identity, LoadState& load, MgErr* err) {
    QXLibrary* const library = LoadQXLibraryFile(err, identity, load);
    if (library && !library->IsKindOf(kGInterfaceLink)) *err = kErrNotFound;
    return *err ? nullptr : library;
}

// A VI without the library, or with a broken one, cannot run.
class VIToXCtlInterfaceRef final : public LinkRef {
public:
    using LinkRef::LinkRef;
    uint32_t GetType() const override { return kVIToXCtl; }
    bool IsKindOf(uint32_t type) const override {
        // Also answers to the general kind, which is the one that
        // HeapToXCtlInterfaceRef::KindOfVIRef names for the VI's side.
        return type == kVIToInterface || type == kVIToAnything || LinkRef::IsKindOf(type);
    }
    uint32_t GetRefeeType() const override { return kXCtlLink; }

private:
    LinkObj* LoadRefee(LoadState& load, MgErr* err) override { return LoadInterface(GetIdentity(), load, err); }
};

// One class serves both types of panel reference. Only the type that makes objects touches them:
// PatchObj hands them the library, and ReleaseObj takes it away again.
class HeapToXCtlInterfaceRef final : public HeapLinkRef {
public:
    // type: HXCI only names the library; with XCXI the library makes the listed objects
    HeapToXCtlInterfaceRef(const LinkIdentity& identity, LinkObj& panel, const std::vector<int32_t>& objects,
                           uint32_t type)
        : HeapLinkRef(identity, panel, objects), m_type(type) {}
    uint32_t GetType() const override { return m_type; }
    bool IsKindOf(uint32_t type) const override {
        // True for kPanelToXCtl even when m_type is kXCtlToInterface. Code that must tell the two
        // apart has to compare GetType, as ReadPanelToXCtl does.
        return type == kPanelToXCtl || type == kPanelToInterface || HeapLinkRef::IsKindOf(type);
    }
    uint32_t GetRefeeType() const override { return kXCtlLink; }
    bool IsFriendRef() const override { return true; }  // the VI can't run without the library
    bool KeepsRefee() const override { return true; }

private:
    LinkObj* LoadRefee(LoadState& load, MgErr* err) override { return LoadInterface(GetIdentity(), load, err); }
    MgErr PatchObj(BasicObject& object) override {
        // LoadInterface accepts any library of the interface kind, but AsXCtlLibrary gives null
        // for one that isn't an XCtl library, and the object then gets null.
        if (m_type == kXCtlToInterface) SetInterfaceOfObject(object, AsXCtlLibrary(GetRefee()));
        return kErrNone;
    }
    void ReleaseObj(BasicObject& object) override {
        if (m_type == kXCtlToInterface) SetInterfaceOfObject(object, nullptr);
    }
    uint32_t KindOfVIRef() const override { return kVIToInterface; }
    bool AffectsRefer() const override { return false; }

    const uint32_t m_type;
};

// Skips the library's version and the time of its file, which stand behind the parts of every reference. Any version
// will do.
void SkipVersion(QXDataReader& reader) {
    // 4 * 2 + 4 = 12 bytes. They must be consumed although their values aren't used, or the next
    // read would begin inside this reference.
    constexpr size_t kVersionAndTime = 4 * sizeof(uint16_t) + sizeof(uint32_t);
    reader.ReadBytes(nullptr, kVersionAndTime);
}

MgErr ReadVIToXCtl(QXDataReader& reader, uint32_t, LinkObj& refer, LoadState* load) {
    LinkSaveInfo saved;
    if (const MgErr err = saved.Read(reader, refer)) return err;
    SkipVersion(reader);
    if (const MgErr err = reader.Status()) return err;
    // A repeated entry has been read to its end by now, so it can be dropped without disturbing
    // what follows it.
    if (FindHeldLinkRef(refer, saved.refee, kVIToXCtl)) return kErrNone;
    return TryMgErr([&] { (new VIToXCtlInterfaceRef(saved.refee, refer))->Load(load); });
}

template <uint32_t type>
MgErr ReadPanelToXCtl(QXDataReader& reader, uint32_t tag, LinkObj& refer, LoadState* load) {
    OffsetLinkSaveInfo saved;
    if (const MgErr err = saved.Read(reader, refer)) return err;
    SkipVersion(reader);
    if (const MgErr err = reader.Status()) return err;
    return TryMgErr([&] {
        // A second entry for the same library and type adds its objects to the reference already
        // held. The exact type is compared, because IsKindOf would mix objects that are only named
        // with those that the library makes.
        for (LinkRef* const known : refer.GetHeldLinkRefs())
            if (known->GetType() == type && known->GetIdentity().Matches(saved.refee)) {
                static_cast<HeapLinkRef*>(known)->AddObjects(std::move(saved.offsets));
                return;
            }
        auto* const ref = new HeapToXCtlInterfaceRef(saved.refee, refer, saved.offsets, type);
        if (tag & 1) ref->SetFlags(kLinkRefIsTagged);
        ref->Load(load);
    });
}

const LinkRefTypeRegistration gVI(kVIToXCtl, ReadVIToXCtl), gNamed(kPanelToXCtl, ReadPanelToXCtl<kPanelToXCtl>),
    gObjects(kXCtlToInterface, ReadPanelToXCtl<kXCtlToInterface>);

}  // namespace

// Keeps one making reference for each library in a panel: a further object joins it, and only the
// first creates one, with a list of that single object.
MgErr AddXCtlObject(LinkObj& panel, const XCtlInterfaceLinkObj& library, int32_t object) {
    auto* const ref = static_cast<HeapLinkRef*>(FindHeldLinkRef(panel, library.GetIdentity(), kXCtlToInterface));
    if (ref) return ref->AddObject(object);
    return TryMgErr(
        [&] { LoadNewRef(*new HeapToXCtlInterfaceRef(library.GetIdentity(), panel, {object}, kXCtlToInterface)); });
}
