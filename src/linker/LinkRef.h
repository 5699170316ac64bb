// A reference from an item, the refer, to another one, the refee, which it names by an identity. It belongs to the
// refer, and points to the refee while that is in memory.
#pragma once
#include "linker/LinkObj.h"

enum LinkRefFlags : uint32_t {
    kLinkRefLoadTried = 0x10,  // isn't tried again until the reference names another item
    kLinkRefIsDisposed = 0x200,
    kLinkRefLoadsMarked = 0x800,
    kLinkRefToMalleableVI = 0x1000,  // from an instance to the VI that it was made from
    kLinkRefIsTagged = 0x2000,       // bit 0 of a word that panels' files have beside their references
    kLinkRefIsLoading = 0x10000,
    kLinkRefSavedFlags = kLinkRefLoadsMarked | kLinkRefToMalleableVI,  // files may contain these flags
};

class LinkRef {
public:
    LinkRef(const LinkIdentity& identity, LinkObj& refer);  // throws when memory runs out
    LinkRef(const LinkRef&) = delete;
    LinkRef& operator=(const LinkRef&) = delete;

    virtual uint32_t GetType() const = 0;
    virtual uint32_t GetRefeeType() const = 0;  // the kind of link object that can be the refee
    virtual bool IsKindOf(uint32_t type) const { return type == kAnyLinkKind || type == GetType(); }
    virtual bool MayReferTo(const LinkObj& object) const { return object.IsKindOf(GetRefeeType()); }
    virtual bool IsFriendRef() const { return false; }            // doesn't need the refee, nor keep it in memory
    virtual bool KeepsRefee() const { return !IsFriendRef(); }    // some friends keep their refee, too
    virtual bool IsDeploymentDependency() const { return true; }  // the refee goes to other machines with the refer

    const LinkIdentity& GetIdentity() const { return m_identity; }  // names the refee, in memory or not
    LinkObj& GetRefer() const { return m_refer; }
    LinkObj* GetRefee() const { return m_refee; }  // null while the refee isn't in memory
    uint32_t GetFlags() const { return m_flags; }
    void SetFlags(uint32_t flags) { m_flags |= flags; }
    void ClearFlags(uint32_t flags) { m_flags &= ~flags; }
    bool MakesReferBad() const { return m_affectsRefer; }  // the refer is bad when the refee is
    bool IsMissed() const { return !m_refee && !IsFriendRef(); }
    bool LoadFailed() const { return m_flags & kLinkRefLoadTried && !m_refee; }

    bool Matches(const LinkObj& object, const LoadState* load) const;
    LinkObj* FindRefee(const LoadState* load) const;
    MgErr Resolve(const LoadState* load);  // points it to what FindRefee finds, which may be nothing
    MgErr LoadTarget(LoadState& load);     // loads a missing refee; no error when it can't be found
    void Load(LoadState* load);            // call it when the reference is made: Resolve, and with a load LoadTarget
    // Points the reference to a link object and takes its identity, or to none. On an error nothing changes; null can't
    // fail. What depends on the refee is told even if the refee is the same as before.
    MgErr Patch(LinkObj* refee);
    MgErr UpdateName(const LinkIdentity& identity);
    virtual MgErr RefeeChanged() { return kErrNone; }  // the refee offers something else than before
    virtual MgErr RefeeAccessScopeChanged();           // the refee's library has changed who may use it
    void Dispose();

protected:
    virtual ~LinkRef();
    virtual LinkObj* LoadRefee(LoadState&, MgErr*) { return nullptr; }
    // Called around every patch: before it with the new refee, unless that is null, and after it with the old one,
    // which may be null or the same.
    virtual void BeforePatch(LinkObj&) {}
    virtual MgErr AfterPatch(LinkObj*) { return kErrNone; }
    virtual void IdentityChanged() {}                   // the refee itself hasn't changed
    virtual bool AffectsRefer() const { return true; }  // whether a bad refee makes the refer bad
    // Takes over the content of another reference to the same item, which goes.
    virtual void MergeFrom(LinkRef&) {}
    virtual bool Replaces(const LinkRef&) const { return true; }  // other: of the same type and identity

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
    uint32_t m_inTable = 0, m_inReferring = 0;  // places in these two lists
    bool m_affectsRefer = false;                // what AffectsRefer said when the refee came
};

// A list of references during which any of them may be removed: null takes its place.
class LinkRefWalk {
public:
    explicit LinkRefWalk(LinkRef* only = nullptr);
    ~LinkRefWalk();
    LinkRefWalk(const LinkRefWalk&) = delete;
    LinkRefWalk& operator=(const LinkRefWalk&) = delete;
    LinkRef* one;  // a single reference, which needs no list
    std::vector<LinkRef*> refs;

private:
    friend class LinkRef;
    LinkRefWalk* const m_outer;
};

// The first reference of a type to an identity: in a list, or among all that exist. Null for none.
LinkRef* FindLinkRef(const std::vector<LinkRef*>& list, const LinkIdentity& identity, uint32_t type);
LinkRef* FindRegisteredLinkRef(const LinkIdentity& identity, uint32_t type);
// The refer's own reference of a type to an identity; found quickly, even among thousands.
LinkRef* FindHeldLinkRef(const LinkObj& refer, const LinkIdentity& identity, uint32_t type);
