// The references of VIs and their panels to classes. A VI refers to each method that it calls by the value's class, to
// accessors of properties, and to the classes of its values; a panel refers to the classes of its controls and of the
// values in them. Each reference remembers what its VI was compiled for. When the class has changed, the VI can't run.
#pragma once
#include <memory>

#include "UDClass/ClassRefRecords.h"
#include "linker/HeapLinkRefs.h"

class OMUDClass;
class UDClassAPILinkObj;

// The state of a class for which the refer was compiled.
class ClassUse {
public:
    ClassUse(const UDClassVIAPISaveInfo& saved, uint32_t type);
    void AddAssumptions(const UDClassVIAPISaveInfo& saved);
    // Both tell the refer when the class has changed. CheckName comes first, before the reference takes a new name.
    // Check compares the rest, and answers the item that is used; null while that, or the refer, is missing.
    static void CheckName(const LinkRef& ref, const LinkObj& refee);
    const UDClassAPILinkObj* Check(const LinkRef& ref);
    bool WasOther() const { return m_wasOther; }  // the refer was compiled for another version of the class

private:
    // True when the class differs from what the refer was compiled for.
    bool Update(const UDClassAPILinkObj& interface);

    ClassVersion m_version;
    TDImpPtr m_referType;  // the type of the terminals
    bool m_wasOther = false;
    std::unique_ptr<AncestryAssumptions> m_ancestry;  // null when nothing is assumed
};

class VIToUDClassAPILinkRef final : public LinkRef {
public:
    // type: VIPI, or RVPI for references to a class's data.
    VIToUDClassAPILinkRef(const UDClassVIAPISaveInfo& saved, LinkObj& refer, uint32_t type)
        : LinkRef(saved.refee, refer), m_type(type), m_mode(saved.mode), m_use(saved, type) {}
    uint32_t GetType() const override { return m_type; }
    uint32_t GetRefeeType() const override { return FourCC("UDPI"); }
    bool IsKindOf(uint32_t type) const override;
    MgErr RefeeChanged() override;
    bool CallsOverrides() const { return m_mode != UDClassVIAPISaveInfo::kNoOverrides; }  // of the named method
    const ClassUse& Use() const { return m_use; }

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
    // type: FPPI for controls of the class, DDPI for values in other controls, VRPI for a reference by name, TCPI for
    // casts.
    HeapToUDClassAPILinkRef(const UDClassHeapAPISaveInfo& saved, LinkObj& refer, uint32_t type)
        : HeapLinkRef(saved.refee, refer, saved.objects), m_type(type), m_use(saved, type) {}
    uint32_t GetType() const override { return m_type; }
    uint32_t GetRefeeType() const override { return FourCC("UDPI"); }
    bool IsKindOf(uint32_t type) const override;
    MgErr RefeeChanged() override;
    void Merge(const UDClassHeapAPISaveInfo& saved);  // saved: another reference of the panel to the same class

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

// Adds the object to the panel's reference to the class, which is made if necessary. type: FPPI or DDPI, else 42. Null
// without an error for "Qarnix Object", which needs no reference; 1 for a class that isn't in memory.
HeapToUDClassAPILinkRef* CreateClassTypeRefFromHeap(MgErr* err, uint32_t type, LinkObj& panel, int32_t object,
                                                    const OMUDClass& udClass);
