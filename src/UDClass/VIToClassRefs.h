// The references of VIs, and of their panels, to classes. A VI refers to each method that it calls by the value's
// class, to accessors of properties, and to the classes whose values it has; a panel to the classes of its controls and
// of the values in them. Each remembers what its VI was compiled for: when the class is another one now, the VI cannot
// run.
#pragma once
#include <memory>

#include "UDClass/ClassRefRecords.h"
#include "linker/LinkRef.h"

class UDClassAPILinkObj;

class ToUDClassAPILinkRef : public LinkRef {
public:
    uint32_t GetType() const override { return m_type; }
    uint32_t GetRefeeType() const override { return FourCC("UDPI"); }
    MgErr RefeeChanged() override;

protected:
    ToUDClassAPILinkRef(const UDClassVIAPISaveInfo& saved, LinkObj& refer, uint32_t type);
    LinkObj* LoadRefee(LoadState& load, MgErr* err) override;
    void BeforePatch(LinkObj& refee) override;
    MgErr AfterPatch(LinkObj* old) override;
    virtual void TakeRefee(const UDClassAPILinkObj& interface, VirtualInstrument& vi) = 0;

    void AddAssumptions(const UDClassVIAPISaveInfo& saved);

private:
    bool UpdateRefeeInfo(const UDClassAPILinkObj& interface);  // whether it is not what the refer was compiled for
    void CheckRefee();

    const uint32_t m_type;
    ClassVersion m_version;
    TDImpPtr m_referType;                             // of the terminals
    std::unique_ptr<AncestryAssumptions> m_ancestry;  // null for those that assume nothing
};

class VIToUDClassAPILinkRef final : public ToUDClassAPILinkRef {
public:
    // type: VIPI, and RVPI for who makes references to a class's data.
    VIToUDClassAPILinkRef(const UDClassVIAPISaveInfo& saved, LinkObj& refer, uint32_t type)
        : ToUDClassAPILinkRef(saved, refer, type) {}
    bool IsKindOf(uint32_t type) const override;

private:
    void TakeRefee(const UDClassAPILinkObj& interface, VirtualInstrument& vi) override;
};

class HeapToUDClassAPILinkRef final : public ToUDClassAPILinkRef {
public:
    // type: FPPI controls of the class, DDPI values in others, VRPI what names it, TCPI casts to it.
    HeapToUDClassAPILinkRef(const UDClassHeapAPISaveInfo& saved, LinkObj& refer, uint32_t type)
        : ToUDClassAPILinkRef(saved, refer, type), m_objects(saved.objects) {}
    bool IsKindOf(uint32_t type) const override { return type == FourCC("HOPI") || LinkRef::IsKindOf(type); }
    void Merge(const UDClassHeapAPISaveInfo& saved);  // another reference of the panel to the same class
    const std::vector<int32_t>& GetObjects() const { return m_objects; }  // of the panel, that use the class

private:
    void TakeRefee(const UDClassAPILinkObj& interface, VirtualInstrument& vi) override;
    bool AffectsRefer() const override { return GetType() != FourCC("TCPI"); }
    void MergeFrom(LinkRef& other) override;
    void AddObjects(const std::vector<int32_t>& uids);

    std::vector<int32_t> m_objects;
};
