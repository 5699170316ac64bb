// The references of a VI to the VIs that it calls, to its type definitions, and to the VIs that it names without
// calling them. While a VI does not fit what its caller was compiled for, the caller cannot run.
#pragma once
#include <string>

#include "linker/LinkRef.h"
#include "mgcore/QXGuid.h"
#include "tdcore/TDImpPtr.h"
#include "vi/VIFlags.h"

constexpr uint32_t kVIToAnything = FourCC("VI2X");  // a kind that all references of VIs are of

class VIToVIBaseLinkRef : public LinkRef {
public:
    bool IsKindOf(uint32_t type) const override;
    uint32_t GetRefeeType() const override { return FourCC("BSVI"); }
    MgErr RefeeChanged() override;
    const TDImpPtr& GetSavedType() const { return m_savedType; }  // of the refee, when they were last put together
    bool HadOtherRefee() const { return m_hadOtherRefee; }        // then: this one doesn't fit what was compiled
    bool HadOtherName() const { return m_hadOtherName; }          // then: which the code has, so that it can't run

protected:
    VIToVIBaseLinkRef(const LinkIdentity& identity, LinkObj& refer, const TDImpPtr& savedType)
        : LinkRef(identity, refer), m_savedType(savedType) {}
    virtual TDImpPtr GetRefeeTD() const;  // what the refee offers now
    virtual uint32_t CompareOptions(bool isFunction) const = 0;
    bool FitsRefee() const;
    void TakeRefee(const char* site);  // after a patch: marks the refer unless the refee fits

    TDImpPtr m_savedType;
    bool m_hadOtherName = false;

private:
    bool m_hadOtherRefee = false;
};

class VIToVILinkRef : public VIToVIBaseLinkRef {
public:
    // type: VIVI calls, VIIV calls of what was made from a malleable VI, VIPR, VIPV, VICC type definitions, VIAV, VTVN.
    VIToVILinkRef(const LinkIdentity& identity, LinkObj& refer, uint32_t type, const TDImpPtr& savedType)
        : VIToVIBaseLinkRef(identity, refer, savedType), m_type(type) {}
    void SetInlined() { m_isInlined = true; }  // the refer has taken the refee's code into its own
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

// An editor's: it tells several references to one VI apart by their names, and calls none. A VI that is loaded to run
// does without them.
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

bool DeploysTypedefs();  // type definitions go to other machines with those that use them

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
    bool IsOptional() const;  // the refer runs without it, or with another one
    LinkObj* LoadRefee(LoadState& load, MgErr* err) override;
    MgErr AfterPatch(LinkObj* old) override;
    uint32_t CompareOptions(bool isFunction) const override;
    bool AffectsRefer() const override { return IsCall() && !IsOptional(); }
    TDImpPtr GetRefeeTD() const override {  // who does not call it may name any VI
        return IsCall() ? VIToVIBaseLinkRef::GetRefeeTD() : m_savedType;
    }

    const uint32_t m_staticFlags;
};

// The references of an item: those that it holds itself, and then, for a VI, those of its panel. What somebody changes
// on the way is no matter as long as the item itself stays.
class VILinkRefsIterator {
public:
    explicit VILinkRefsIterator(const LinkObj* object);  // none for null
    LinkRef* Current() const { return m_holders[m_index]->GetHeldLinkRefs()[m_position]; }
    bool More() const { return m_index < m_count; }
    void Next() {
        m_position++;
        Settle();
    }

private:
    void Settle();  // on a reference, or at the end
    const LinkObj* m_holders[2] = {};
    size_t m_count = 0, m_index = 0, m_position = 0;
};

// Who calls whom, as reservations and priorities follow it.
MgErr LinkVIs(VirtualInstrument& caller, VirtualInstrument& callee);
void RemoveCallerLink(VirtualInstrument& caller, VirtualInstrument& callee);
// After a new call: when it closes a circle in which a VI would wait for itself, the VIs in it cannot run.
void RefuseIllegalRecursion(VirtualInstrument& caller, VirtualInstrument& callee, const LinkIdentity& refee);
// Marks those that would wait for themselves: the VI, and others in its circles. With a method of a class also those
// through which it calls that. True when the VI is one of them.
enum PropagationOptions : uint32_t { kPropSelf = 1, kPropOthers = 2 };
bool CauseTypePropForRecursiveCycles(VirtualInstrument& vi, uint32_t options, const LinkIdentity& refee,
                                     const LinkObj* method = nullptr);

// Something that the VI uses is not what it was compiled for: it cannot run any more. Others cannot run either way.
void NotifyVIOfChangedLink(VirtualInstrument& vi, const char* site, const LinkIdentity& refee);
void NotifyVIOfBadLink(VirtualInstrument& vi, VIFlags why, const char* site, const LinkIdentity& refee);

// Whether callers take its code into their own.
bool ShouldInline(const VirtualInstrument& vi);
