// The references of VIs, and of their panels, to classes. A VI refers to each method that it calls by the value's
// class, to accessors of properties, and to the classes whose values it has; a panel to the classes of its controls and
// of the values in them. Each remembers what its VI was compiled for: when the class is another one now, the VI cannot
// run.
#pragma once
#include <memory>

#include "UDClass/ClassRefRecords.h"
#include "linker/HeapLinkRefs.h"

class OMUDClass;
class UDClassAPILinkObj;

// What the refer was compiled for.
class ClassUse {
public:
    ClassUse(const UDClassVIAPISaveInfo& saved, uint32_t type);
    void AddAssumptions(const UDClassVIAPISaveInfo& saved);
    // Both tell the refer when it is something else: the name before the reference takes it, and then the rest. What it
    // uses; null while that, or the refer, is not there.
    static void CheckName(const LinkRef& ref, const LinkObj& refee);
    const UDClassAPILinkObj* Check(const LinkRef& ref);

private:
    bool Update(const UDClassAPILinkObj& interface);  // whether it is not what the refer was compiled for

    ClassVersion m_version;
    TDImpPtr m_referType;                             // of the terminals
    std::unique_ptr<AncestryAssumptions> m_ancestry;  // null for those that assume nothing
};

class VIToUDClassAPILinkRef final : public LinkRef {
public:
    // type: VIPI, and RVPI for who makes references to a class's data.
    VIToUDClassAPILinkRef(const UDClassVIAPISaveInfo& saved, LinkObj& refer, uint32_t type)
        : LinkRef(saved.refee, refer), m_type(type), m_mode(saved.mode), m_use(saved, type) {}
    uint32_t GetType() const override { return m_type; }
    uint32_t GetRefeeType() const override { return FourCC("UDPI"); }
    bool IsKindOf(uint32_t type) const override;
    MgErr RefeeChanged() override;
    bool CallsOverrides() const { return m_mode != UDClassVIAPISaveInfo::kNoOverrides; }  // of the method it names

private:
    LinkObj* LoadRefee(LoadState& load, MgErr* err) override;
    void BeforePatch(LinkObj& refee) override { ClassUse::CheckName(*this, refee); }
    MgErr AfterPatch(LinkObj*) override { return RefeeChanged(); }

    const uint32_t m_type;
    const UDClassVIAPISaveInfo::Mode m_mode;
    ClassUse m_use;
};

class HeapToUDClassAPILinkRef final : public HeapLinkRef {
public:
    // type: FPPI controls of the class, DDPI values in others, VRPI what names it, TCPI casts to it.
    HeapToUDClassAPILinkRef(const UDClassHeapAPISaveInfo& saved, LinkObj& refer, uint32_t type)
        : HeapLinkRef(saved.refee, refer, saved.objects), m_type(type), m_use(saved, type) {}
    uint32_t GetType() const override { return m_type; }
    uint32_t GetRefeeType() const override { return FourCC("UDPI"); }
    bool IsKindOf(uint32_t type) const override;
    MgErr RefeeChanged() override;
    void Merge(const UDClassHeapAPISaveInfo& saved);  // another reference of the panel to the same class

private:
    LinkObj* LoadRefee(LoadState& load, MgErr* err) override;
    void BeforePatch(LinkObj& refee) override { ClassUse::CheckName(*this, refee); }
    MgErr AfterPatch(LinkObj* old) override;
    bool AffectsRefer() const override { return GetType() != FourCC("TCPI"); }
    MgErr PatchObj(BasicObject& object) override;
    void ReleaseObj(BasicObject& object) override;
    uint32_t KindOfVIRef() const override { return FourCC("VIPI"); }

    const uint32_t m_type;
    ClassUse m_use;
};

// The panel's reference to the class gets the object; a new one is made when there is none. type: FPPI or DDPI,
// else 42. Null without an error for "Qarnix Object", which nobody has to load; 1 for a class that is not in memory.
HeapToUDClassAPILinkRef* CreateClassTypeRefFromHeap(MgErr* err, uint32_t type, LinkObj& panel, int32_t object,
                                                    const OMUDClass& udClass);
