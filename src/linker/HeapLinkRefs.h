// The references of panels. All objects of a panel that refer to the same item share one reference, which knows them by
// their UIDs: these are the same in the panels of clones. A panel may leave memory before its references do. Whoever
// loads it again calls BindPanel. For the UI thread.
#pragma once
#include "linker/LinkRef.h"

class BasicObject;

constexpr uint32_t kHeapToAnything = FourCC("HPLR");  // all references of panels are of this kind

class HeapLinkRef : public LinkRef {
public:
    // refer: the link object of the panel.
    HeapLinkRef(const LinkIdentity& identity, LinkObj& refer, const std::vector<int32_t>& objects);
    bool IsKindOf(uint32_t type) const override { return type == kHeapToAnything || LinkRef::IsKindOf(type); }

    const std::vector<int32_t>& GetObjects() const { return m_objects; }  // in ascending order
    bool HasObject(int32_t uid) const;
    MgErr AddObject(int32_t uid);  // error kErrBadArg: it is in the list already
    MgErr AddObjects(std::vector<int32_t> uids);
    bool RemoveObject(int32_t uid);          // true: it was the last one, and the reference is gone
    LinkRef* FindVIRef() const;              // the VI's own reference to the item; null for none
    MgErr BindPanel(VirtualInstrument& vi);  // call it when this VI's panel has come: the refer or a clone of it

protected:
    // Connect an object with the refee, or part them. The object may be of any class, as damaged files can name any.
    virtual MgErr PatchObj(BasicObject& object) = 0;
    virtual void ReleaseObj(BasicObject& object) = 0;
    virtual uint32_t KindOfVIRef() const { return FourCC("VI2X"); }

    // Overrides must call this one. Answers the first error, after all objects had their turn.
    MgErr AfterPatch(LinkObj* old) override;
    void MergeFrom(LinkRef& other) override;
    // Visits the reference's objects in each panel that is in memory. They may leave the reference meanwhile, which may
    // end it.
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
    static BasicObject* ObjectOf(VirtualInstrument& vi, int32_t uid);  // null while the panel isn't in memory

    std::vector<int32_t> m_objects;
};

// Loads the refee of a new reference, if that is where it should be. False: the reference has gone meanwhile.
bool LoadNewRef(HeapLinkRef& made);

// Connects controls that come from a type definition with the control VI that defines it.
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

// Adds the object to the panel's reference to the definition, and makes that reference when there is none.
TypeDefToCCLinkRef* FindOrAddTypeDefRef(MgErr* err, const LinkIdentity& definition, LinkObj& panel, int32_t object);
// The reference of the panel that has the object; null for none.
HeapLinkRef* FindObjLinkRef(const LinkObj& panel, uint32_t type, int32_t object);
