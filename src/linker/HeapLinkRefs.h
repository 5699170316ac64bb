// The references of panels. All objects of a panel that refer to the same item share one reference, which knows them by
// their UIDs: those hold for the panels of clones, too. A panel may leave memory before its references do; whoever
// brings one back calls BindPanel. For the UI thread.
#pragma once
#include "linker/LinkRef.h"

class BasicObject;

constexpr uint32_t kHeapToAnything = FourCC("HPLR");  // a kind that all references of panels are of

class HeapLinkRef : public LinkRef {
public:
    // refer: the link object of the panel.
    HeapLinkRef(const LinkIdentity& identity, LinkObj& refer, const std::vector<int32_t>& objects);
    bool IsKindOf(uint32_t type) const override { return type == kHeapToAnything || LinkRef::IsKindOf(type); }

    const std::vector<int32_t>& GetObjects() const { return m_objects; }  // ascending
    bool HasObject(int32_t uid) const;
    MgErr AddObject(int32_t uid);  // 1 when it has it already
    MgErr AddObjects(std::vector<int32_t> uids);
    bool RemoveObject(int32_t uid);          // true when that was the last one, and the reference is gone
    LinkRef* FindVIRef() const;              // of the VI itself to the same item; null for none
    MgErr BindPanel(VirtualInstrument& vi);  // whose panel has come: the refer's, or that of a clone

protected:
    // An object and the refee find each other, or part. The object may be of any class: a file names it.
    virtual MgErr PatchObj(BasicObject& object) = 0;
    virtual void ReleaseObj(BasicObject& object) = 0;
    virtual uint32_t KindOfVIRef() const { return FourCC("VI2X"); }

    // Whoever overrides it calls it, too. The first error, after all objects had their turn.
    MgErr AfterPatch(LinkObj* old) override;
    void MergeFrom(LinkRef& other) override;
    // Each of its objects in each panel that is in memory. Objects may leave the reference meanwhile, which may end it.
    template <class Visit>
    void ForEachObject(Visit visit) {
        const LinkRefWalk self(this);
        for (const int32_t uid : std::vector<int32_t>(m_objects))
            for (VirtualInstrument* vi = self.one ? FirstPanel() : nullptr; vi;
                 vi = self.one ? NextPanel(*vi) : nullptr)
                if (BasicObject* const object = HasObject(uid) ? ObjectOf(*vi, uid) : nullptr) visit(*object);
    }

private:
    VirtualInstrument* FirstPanel() const;
    static VirtualInstrument* NextPanel(const VirtualInstrument& vi);
    static BasicObject* ObjectOf(VirtualInstrument& vi, int32_t uid);  // null while its panel is not in memory

    std::vector<int32_t> m_objects;
};

// Loads what a new one refers to, if that is where it should be. False: the reference has gone meanwhile.
bool LoadNewRef(HeapLinkRef& made);

// Controls that come from a type definition, and the control VI that defines it.
class TypeDefToCCLinkRef final : public HeapLinkRef {
public:
    using HeapLinkRef::HeapLinkRef;
    uint32_t GetType() const override { return FourCC("TDCC"); }
    uint32_t GetRefeeType() const override { return FourCC("QXCC"); }
    // Controls show and work without their definition.
    bool IsFriendRef() const override { return true; }
    bool KeepsRefee() const override { return true; }
    bool IsDeploymentDependency() const override;
    MgErr RefeeChanged() override;

private:
    LinkObj* LoadRefee(LoadState& load, MgErr* err) override;
    bool AffectsRefer() const override;
    void IdentityChanged() override;
    MgErr PatchObj(BasicObject& object) override;
    void ReleaseObj(BasicObject& object) override;
    uint32_t KindOfVIRef() const override { return FourCC("BSVB"); }
};

// The panel's reference to the definition gets the object; a new one is made when there is none.
TypeDefToCCLinkRef* FindOrAddTypeDefRef(MgErr* err, const LinkIdentity& definition, LinkObj& panel, int32_t object);
// The reference of the panel that has the object; null for none.
HeapLinkRef* FindObjLinkRef(const LinkObj& panel, uint32_t type, int32_t object);
