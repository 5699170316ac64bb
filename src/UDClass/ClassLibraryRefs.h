// The references of class libraries: to their parents, to their methods, and to the control in which their private data
// are defined, which lies in the class's own file.
#pragma once
#include "libraries/LibraryLinkRefs.h"

// A bad parent makes a class bad. Classes don't descend from themselves: such a parent is never found.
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
    bool IsFriendRef() const override { return !GetRefee(); }      // what is there stays with the class
    bool IsDeploymentDependency() const override { return true; }  // calls by class may need any of them
    virtual bool IsMissing() const { return !GetRefee() && m_isNotFound; }

protected:
    LinkObj* LoadRefee(LoadState& load, MgErr* err) override;

private:
    void IdentityChanged() override;
    std::string m_name = GetIdentity().GetName();
    bool m_isNotFound = false;  // when somebody last tried; not for a kind of VI that does not run here
};

class PrivateDataRef final : public ClassMemberRef {
public:
    using ClassMemberRef::ClassMemberRef;
    bool IsMissing() const override { return LoadFailed(); }

private:
    LinkObj* LoadRefee(LoadState& load, MgErr* err) override;
};
