// The references of a class library: to its parents, to its methods, and to the control that defines its private data
// and lies in the class's own file.
#pragma once
#include "libraries/LibraryLinkRefs.h"

// A broken parent breaks a class. A class that descends from itself would never find that parent.
class ClassParentRef final : public LinkRef {
public:
    using LinkRef::LinkRef;
    uint32_t GetType() const override { return FourCC("HEIR"); }
    uint32_t GetRefeeType() const override { return FourCC("CLIB"); }
    bool MayReferTo(const LinkObj& object) const override;
    MgErr RefeeChanged() override;

private:
    LinkObj* LoadRefee(LoadState& load, MgErr* err) override;
    MgErr AfterPatch(LinkObj* old) override;
};

class ClassMemberRef : public LibraryToItemRef {
public:
    using LibraryToItemRef::LibraryToItemRef;
    bool IsKindOf(uint32_t type) const override;
    uint32_t GetRefeeType() const override { return FourCC("BSVI"); }
    bool IsFriendRef() const override { return !GetRefee(); }      // keeps VIs in memory with the class
    bool IsDeploymentDependency() const override { return true; }  // calls by class may need any of them
    virtual bool IsMissing() const { return !GetRefee() && m_isNotFound; }

protected:
    LinkObj* LoadRefee(LoadState& load, MgErr* err) override;

private:
    void IdentityChanged() override;
    std::string m_name = GetIdentity().GetName();
    bool m_isNotFound = false;  // at the last try; not set for a kind of VI that can't run here
};

class PrivateDataRef final : public ClassMemberRef {
public:
    using ClassMemberRef::ClassMemberRef;
    bool IsMissing() const override { return LoadFailed(); }

private:
    LinkObj* LoadRefee(LoadState& load, MgErr* err) override;
};
