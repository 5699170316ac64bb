// The references of a VI to the VIs that it calls, to its type definitions, and to the VIs that it names without
// calling them. A caller can't run while one of these isn't what it was compiled for.
#pragma once
#include <string>

#include "linker/LinkRef.h"
#include "mgcore/QXGuid.h"
#include "tdcore/TDImpPtr.h"
#include "vi/VIFlags.h"

constexpr uint32_t kVIToAnything = FourCC("VI2X");  // all references of VIs are of this kind

class VIToVIBaseLinkRef : public LinkRef {
public:
    bool IsKindOf(uint32_t type) const override;
    uint32_t GetRefeeType() const override { return FourCC("BSVI"); }
    MgErr RefeeChanged() override;
    const TDImpPtr& GetSavedType() const { return m_savedType; }  // the refee's type when the refer was compiled
    bool HadOtherRefee() const { return m_hadOtherRefee; }        // the refer was compiled for another refee
    bool HadOtherName() const { return m_hadOtherName; }          // the code contains another name: it can't run

protected:
    VIToVIBaseLinkRef(const LinkIdentity& identity, LinkObj& refer, const TDImpPtr& savedType)
        : LinkRef(identity, refer), m_savedType(savedType) {}
    virtual TDImpPtr GetRefeeTD() const;  // the present type of the refee
    virtual uint32_t CompareOptions(bool isFunction) const = 0;
    bool FitsRefee() const;
    void TakeRefee(const char* site);  // call it after a patch: the refer is marked when the refee doesn't fit

    TDImpPtr m_savedType;
    bool m_hadOtherName = false;

private:
    bool m_hadOtherRefee = false;
};

class VIToVILinkRef : public VIToVIBaseLinkRef {
public:
    // type: VIVI calls; VIIV calls of an instance of a malleable VI; VICC type definitions; others are VIPR, VIPV,
    // VIAV, VTVN.
    VIToVILinkRef(const LinkIdentity& identity, LinkObj& refer, uint32_t type, const TDImpPtr& savedType)
        : VIToVIBaseLinkRef(identity, refer, savedType), m_type(type) {}
    void SetInlined() { m_isInlined = true; }  // the refer's code contains that of the refee
    bool IsInlined() const { return m_isInlined; }
    uint32_t GetType() const override { return m_type; }
    bool IsKindOf(uint32_t type) const override { return type == m_type || VIToVIBaseLinkRef::IsKindOf(type); }
    bool MayReferTo(const LinkObj& object) const override;
    bool IsDeploymentDependency() const override;

protected:
    LinkObj* LoadRefee(LoadState& load, MgErr* err) override;
    void BeforePatch(LinkObj& refee) override;
    MgErr AfterPatch(LinkObj* old) override;

private:
    TDImpPtr GetRefeeTD() const override;
    uint32_t CompareOptions(bool isFunction) const override;
    bool IsOtherRefToRefee(const LinkObj& refee) const;

    const uint32_t m_type;
    bool m_isInlined = false;
};

// Used by editors: several references to one VI have different names. They call nothing, and a VI that is loaded to run
// doesn't need them.
class VIToVINamedLinkRef final : public VIToVILinkRef {
public:
    VIToVINamedLinkRef(const LinkIdentity& identity, LinkObj& refer, const TDImpPtr& savedType, const std::string& name)
        : VIToVILinkRef(identity, refer, FourCC("VTVN"), savedType), m_name(name) {}
    bool MayReferTo(const LinkObj& object) const override { return object.IsKindOf(GetRefeeType()); }
    bool IsDeploymentDependency() const override;
    const std::string& GetName() const { return m_name; }
    const QXGuidType& GetGUID() const { return m_guid; }
    void SetGUID(const QXGuidType& guid) { m_guid = guid; }

private:
    void BeforePatch(LinkObj&) override {}
    MgErr AfterPatch(LinkObj*) override { return kErrNone; }
    bool Replaces(const LinkRef& other) const override {
        return m_name == static_cast<const VIToVINamedLinkRef&>(other).m_name;
    }

    const std::string m_name;
    QXGuidType m_guid = {};
};
VIToVINamedLinkRef* FindNamedLinkRef(const LinkObj& refer, const LinkIdentity& identity, const std::string& name);

bool DeploysTypedefs();  // type definitions go to other machines with the VIs that use them

class VIToStaticVILinkRef final : public VIToVIBaseLinkRef {
public:
    enum Flags : uint32_t { kIsCalled = 0x10000000, kIsWeak = 0x40000000 };
    VIToStaticVILinkRef(const LinkIdentity& identity, LinkObj& refer, const TDImpPtr& savedType, uint32_t flags)
        : VIToVIBaseLinkRef(identity, refer, savedType), m_staticFlags(flags) {}
    uint32_t GetType() const override { return FourCC("BSVR"); }
    bool IsCall() const { return m_staticFlags & kIsCalled; }
    bool IsFriendRef() const override { return IsOptional(); }
    bool KeepsRefee() const override { return true; }

private:
    bool IsOptional() const;  // the refer can run without the refee, or with another one
    LinkObj* LoadRefee(LoadState& load, MgErr* err) override;
    MgErr AfterPatch(LinkObj* old) override;
    uint32_t CompareOptions(bool isFunction) const override;
    bool AffectsRefer() const override { return IsCall() && !IsOptional(); }
    TDImpPtr GetRefeeTD() const override {  // a refer that doesn't call it may name any VI
        return IsCall() ? VIToVIBaseLinkRef::GetRefeeTD() : m_savedType;
    }

    const uint32_t m_staticFlags;
};

// Visits the references of an item: its own, and then, for a VI, those of its panel. References may come and go
// meanwhile, but the item must stay.
class VILinkRefsIterator {
public:
    explicit VILinkRefsIterator(const LinkObj* object);  // null has no references
    LinkRef* Current() const { return m_holders[m_index]->GetHeldLinkRefs()[m_position]; }
    bool More() const { return m_index < m_count; }
    void Next() {
        m_position++;
        Settle();
    }

private:
    void Settle();  // moves on to a reference, or to the end
    const LinkObj* m_holders[2] = {};
    size_t m_count = 0, m_index = 0, m_position = 0;
};

// Notes who calls whom. Reservations and priorities follow these links.
MgErr LinkVIs(VirtualInstrument& caller, VirtualInstrument& callee);
void RemoveCallerLink(VirtualInstrument& caller, VirtualInstrument& callee);
// Call it after a new call was linked. When that closes a circle in which a VI would wait for itself, the VIs in it
// can't run.
void RefuseIllegalRecursion(VirtualInstrument& caller, VirtualInstrument& callee, const LinkIdentity& refee);
// Marks VIs that would wait for themselves: this VI, and others in its circles, as the options say. method: a method of
// a class; VIs through which this one calls it count, too. True when this VI is one of them.
enum PropagationOptions : uint32_t { kPropSelf = 1, kPropOthers = 2 };
bool CauseTypePropForRecursiveCycles(VirtualInstrument& vi, uint32_t options, const LinkIdentity& refee,
                                     const LinkObj* method = nullptr);

// Call these when something that the VI uses isn't what it was compiled for, or is bad: the VI can't run any more.
void NotifyVIOfChangedLink(VirtualInstrument& vi, const char* site, const LinkIdentity& refee);
void NotifyVIOfBadLink(VirtualInstrument& vi, VIFlags why, const char* site, const LinkIdentity& refee);

// Whether the code of callers contains that of the VI.
bool ShouldInline(const VirtualInstrument& vi);
