// The graph of what is in memory and what it uses: a link object for each item, and link references from it to others,
// whether those are in memory or not. It has no lock: one thread at a time uses it, mostly the UI thread.
#pragma once
#include <vector>

#include "linker/LinkIdentity.h"

class LinkRef;
class LoadState;
class VirtualInstrument;

constexpr uint32_t kAnyLinkKind = FourCC("BASE");  // a kind that all link objects and references are of

enum LinkObjFlags : uint64_t {
    kLinkObjIncomplete = 0x1,  // still being made: nothing resolves to it
    kLinkObjNeverMatches = 0x20000000,
};

class LinkObj {
public:
    explicit LinkObj(const LinkIdentity& identity);  // enters it in the table; throws when memory runs out
    LinkObj(const LinkObj&) = delete;
    LinkObj& operator=(const LinkObj&) = delete;

    virtual uint32_t GetType() const = 0;
    virtual bool IsKindOf(uint32_t type) const { return type == kAnyLinkKind || type == GetType(); }
    virtual LinkObj* GetRealLinkObj() { return this; }  // of a part of an item that of the item; null for none
    virtual VirtualInstrument* GetVI() const { return nullptr; }  // the VI that it stands for, or a part of

    // Ends its making: its references find what is in memory, and those that wait for it find it. The first error. The
    // load may be null.
    MgErr Complete(LoadState* load = nullptr);
    // Those who refer to it lose it, its own references go, and then the object itself.
    void Remove();

    const LinkIdentity& GetIdentity() const { return m_identity; }
    const std::vector<LinkRef*>& GetHeldLinkRefs() const { return m_held; }  // in the order of their making
    const std::vector<LinkRef*>& GetReferringLinkRefs() const { return m_referring; }
    uint64_t GetFlags() const { return m_flags; }
    void SetFlags(uint64_t flags) { m_flags |= flags; }
    void ClearFlags(uint64_t flags) { m_flags &= ~flags; }
    // By path where the identity has one, else by its own name.
    bool MatchesIdentity(const LinkIdentity& identity, bool anyContext) const;

protected:
    virtual ~LinkObj();

private:
    friend class LinkRef;
    void Unlink();

    const LinkIdentity m_identity;
    uint64_t m_flags = kLinkObjIncomplete;
    std::vector<LinkRef*> m_held;  // owned
    std::vector<LinkRef*> m_referring;
};

class LinkRef {
public:
    LinkRef(const LinkIdentity& identity, LinkObj& refer);  // belongs to the refer; throws when memory runs out
    LinkRef(const LinkRef&) = delete;
    LinkRef& operator=(const LinkRef&) = delete;

    virtual uint32_t GetType() const = 0;
    virtual uint32_t GetRefeeType() const = 0;  // the kind of link object that it can refer to
    virtual bool IsKindOf(uint32_t type) const { return type == kAnyLinkKind || type == GetType(); }

    const LinkIdentity& GetIdentity() const { return m_identity; }  // of what it refers to, in memory or not
    LinkObj& GetRefer() const { return m_refer; }
    LinkObj* GetRefee() const { return m_refee; }  // null while it is not in memory

    LinkObj* FindRefee() const;
    MgErr Resolve();  // points it to what FindRefee finds; no error when that is nothing
    // Points it to a link object, whose identity it takes, or to none. On an error nothing changes, and there is none
    // for null. A class that extends this calls it.
    virtual MgErr Patch(LinkObj* refee);
    void Dispose();

protected:
    virtual ~LinkRef();

private:
    enum Match { kNoMatch, kMatch, kWeakMatch };
    Match MatchLinkObj(const LinkObj& object) const;

    LinkIdentity m_identity;
    LinkObj& m_refer;
    LinkObj* m_refee = nullptr;
};

// The first of the kind with the names and the context of the identity, wherever it lies; null for none.
LinkObj* LookupLinkObj(const LinkIdentity& identity, uint32_t type);
// The first of the kind that MatchesIdentity.
LinkObj* FindMatchingLinkObj(const LinkIdentity& identity, uint32_t type, bool anyContext);
// The first reference in the list of that kind and identity; null for none.
LinkRef* FindLinkRef(const std::vector<LinkRef*>& list, const LinkIdentity& identity, uint32_t type);
