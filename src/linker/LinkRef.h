// A reference from an item to another one, which it names by its identity. It belongs to the refer, and points to the
// refee while that is in memory.
#pragma once
#include "linker/LinkObj.h"

enum LinkRefFlags : uint32_t {
    kLinkRefLoadTried = 0x10,  // not again, until it names something else
    kLinkRefIsDisposed = 0x200,
    kLinkRefLoadsMarked = 0x800,
    kLinkRefToMalleableVI = 0x1000,  // an instance's to the VI that it was made from
    kLinkRefIsTagged = 0x2000,       // bit 0 of what the panel's file says beside its references
    kLinkRefIsLoading = 0x10000,
    kLinkRefSavedFlags = kLinkRefLoadsMarked | kLinkRefToMalleableVI,  // what files may say
};

class LinkRef {
public:
    LinkRef(const LinkIdentity& identity, LinkObj& refer);  // throws when memory runs out
    LinkRef(const LinkRef&) = delete;
    LinkRef& operator=(const LinkRef&) = delete;

    virtual uint32_t GetType() const = 0;
    virtual uint32_t GetRefeeType() const = 0;  // the kind of link object that it can refer to
    virtual bool IsKindOf(uint32_t type) const { return type == kAnyLinkKind || type == GetType(); }
    virtual bool MayReferTo(const LinkObj& object) const { return object.IsKindOf(GetRefeeType()); }
    virtual bool IsFriendRef() const { return false; }            // it neither keeps the refee in memory nor misses it
    virtual bool KeepsRefee() const { return !IsFriendRef(); }    // some do that although they don't miss it
    virtual bool IsDeploymentDependency() const { return true; }  // the refee goes with the refer to other machines

    const LinkIdentity& GetIdentity() const { return m_identity; }  // of what it refers to, in memory or not
    LinkObj& GetRefer() const { return m_refer; }
    LinkObj* GetRefee() const { return m_refee; }  // null while it is not in memory
    uint32_t GetFlags() const { return m_flags; }
    void SetFlags(uint32_t flags) { m_flags |= flags; }
    void ClearFlags(uint32_t flags) { m_flags &= ~flags; }
    bool MakesReferBad() const { return m_affectsRefer; }  // when the refee is
    bool IsMissed() const { return !m_refee && !IsFriendRef(); }
    bool LoadFailed() const { return m_flags & kLinkRefLoadTried && !m_refee; }

    bool Matches(const LinkObj& object, const LoadState* load) const;
    LinkObj* FindRefee(const LoadState* load) const;
    MgErr Resolve(const LoadState* load);  // points it to what FindRefee finds; no error when that is nothing
    MgErr LoadTarget(LoadState& load);     // loads the refee when it is missing; no error when it cannot be found
    void Load(LoadState* load);            // the end of its making: both; without a load only the first
    // Points it to a link object, whose identity it takes, or to none. On an error nothing changes, and there is none
    // for null. What depends on the refee is told even if that is the same.
    MgErr Patch(LinkObj* refee);
    MgErr UpdateName(const LinkIdentity& identity);
    virtual MgErr RefeeChanged() { return kErrNone; }  // what the refee offers is not what it was
    virtual MgErr RefeeAccessScopeChanged();           // others may use it now, and maybe the refer no more
    void Dispose();

protected:
    virtual ~LinkRef();
    virtual LinkObj* LoadRefee(LoadState&, MgErr*) { return nullptr; }
    // Around every patch: before it with the new refee, if there is one, and after it with the old one, which may be
    // null or the same.
    virtual void BeforePatch(LinkObj&) {}
    virtual MgErr AfterPatch(LinkObj*) { return kErrNone; }
    virtual void IdentityChanged() {}                             // without a change of the refee
    virtual bool AffectsRefer() const { return true; }            // who refers to something bad is bad
    virtual void MergeFrom(LinkRef&) {}                           // another one to the same, which goes
    virtual bool Replaces(const LinkRef&) const { return true; }  // another one of its type and identity

private:
    enum Match { kNoMatch, kMatch, kWeakMatch };
    Match MatchLinkObj(const LinkObj& object, const LoadState* load) const;
    MgErr TakeIdentity(const LinkIdentity& identity);
    void RemoveDuplicate();
    void Leave(std::vector<LinkRef*>& list, uint32_t LinkRef::*place);

    LinkIdentity m_identity;
    LinkObj& m_refer;
    LinkObj* m_refee = nullptr;
    uint32_t m_flags = 0;
    uint32_t m_inTable = 0, m_inReferring = 0;  // its places there
    bool m_affectsRefer = false;                // as it was when the refee came
};

// References that are to be treated while any of them may go: then its place holds null.
class LinkRefWalk {
public:
    explicit LinkRefWalk(LinkRef* only = nullptr);
    ~LinkRefWalk();
    LinkRefWalk(const LinkRefWalk&) = delete;
    LinkRefWalk& operator=(const LinkRefWalk&) = delete;
    LinkRef* one;  // beside the list, at no cost
    std::vector<LinkRef*> refs;

private:
    friend class LinkRef;
    LinkRefWalk* const m_outer;
};

// The first one of the kind and identity: in the list, or of all that there are. Null for none.
LinkRef* FindLinkRef(const std::vector<LinkRef*>& list, const LinkIdentity& identity, uint32_t type);
LinkRef* FindRegisteredLinkRef(const LinkIdentity& identity, uint32_t type);
LinkRef* FindHeldLinkRef(const LinkObj& refer, const LinkIdentity& identity, uint32_t type);  // also among thousands
