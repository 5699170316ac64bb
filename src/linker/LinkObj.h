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
    kLinkObjIncomplete = 0x1,  // still being made: nothing resolves to it, and it has no errors
    kLinkObjIsRemoved = 0x8000,
    kLinkObjHasLoadedAll = 0x20000,  // what a partial load had left out
    kLinkObjClosePending = 0x2000000,
    kLinkObjNeverMatches = 0x20000000,
};

class LinkObj {
public:
    explicit LinkObj(const LinkIdentity& identity);  // enters it in the table; throws when memory runs out
    LinkObj(const LinkObj&) = delete;
    LinkObj& operator=(const LinkObj&) = delete;

    virtual uint32_t GetType() const = 0;
    virtual bool IsKindOf(uint32_t type) const { return type == kAnyLinkKind || type == GetType(); }
    virtual VirtualInstrument* GetVI() const { return nullptr; }  // the VI that it stands for, or a part of
    // A part of an item has references of its own, but comes, goes and is broken with the item.
    LinkObj* GetRealLinkObj() { return m_whole; }  // of a part that of the item, maybe null; else itself
    const std::vector<LinkObj*>& GetParts() const { return m_parts; }
    MgErr SetWhole(LinkObj* whole);  // null for none; makes it a part

    // Ends its making: its references find what is in memory, and those that wait for it find it. The first error. The
    // load may be null.
    MgErr Complete(LoadState* load = nullptr);
    MgErr Resolve(LoadState* load);  // those that wait for it find it
    // Loads what its references miss, classes first, until the user gives up.
    void LoadRefees(LoadState& load, uint32_t exceptType = 0);
    // Those who refer to it lose it, its own references go, and then the object itself.
    void Remove();
    // Whoever refers to it follows, or loses it when it becomes another item.
    MgErr UpdateName(const LinkIdentity& identity, bool refersFollow);
    MgErr NotifyRefersOfChange();      // what it offers is not what it was
    MgErr NotifyAccessScopeChanged();  // its library says something else of who may use it

    const LinkIdentity& GetIdentity() const { return m_identity; }
    const std::vector<LinkRef*>& GetHeldLinkRefs() const { return m_held; }  // in the order of their making
    const std::vector<LinkRef*>& GetReferringLinkRefs() const { return m_referring; }
    uint64_t GetFlags() const { return m_flags; }
    void SetFlags(uint64_t flags) { m_flags |= flags; }
    void ClearFlags(uint64_t flags) { m_flags &= ~flags; }
    bool CanRefer() const { return !(m_flags & (kLinkObjIncomplete | kLinkObjNeverMatches | kLinkObjIsRemoved)); }
    // By path where the identity has one, else by its own name.
    virtual bool MatchesIdentity(const LinkIdentity& identity, bool anyContext) const;

    // An item is bad when it is broken itself, or when something that it uses is. Only whole items have such a state.
    bool IsBroken() const { return m_isBroken; }
    bool UsesBad() const { return m_badUse; }
    bool IsBad(const LinkObj* ignored = nullptr) const;
    bool MissesRefees() const;  // it, or a part of it
    void TestBroken();          // whoever changes what FindOwnErrors looks at calls it
    class TestLater {           // while many things change: one test at the end, if any was asked for
    public:
        explicit TestLater(LinkObj& object);
        ~TestLater();
        TestLater(const TestLater&) = delete;
        TestLater& operator=(const TestLater&) = delete;

    private:
        LinkObj* const m_whole;
        TestLater* const m_outer;
        bool m_isAskedFor = false;
        friend class LinkObj;
    };

    // Who holds an item keeps it in memory. VIs have holds of their own, see vi/VIDisposal.h.
    void SetPurgeability(bool purgeable);  // false: one more hold
    bool IsPurgeable() const { return !m_holds && !(m_flags & kLinkObjIncomplete); }
    uint64_t walkMark = 0;  // see TakeWalkMarks

    static LinkObj* First() { return gFirst; }  // in the order of their making
    LinkObj* Next() const { return m_next; }    // null at the end

protected:
    virtual ~LinkObj();
    virtual bool FindOwnErrors() { return false; }
    virtual void BadStateChanged() {}  // it became broken or sound, or uses something bad now, or no more

private:
    friend class LinkRef;
    friend class BadStateChange;
    void Unlink();
    MgErr TellRefers(MgErr (LinkRef::*what)());

    LinkIdentity m_identity;
    uint64_t m_flags = kLinkObjIncomplete;
    std::vector<LinkRef*> m_held;  // owned
    std::vector<LinkRef*> m_referring;
    LinkObj* m_whole = this;
    std::vector<LinkObj*> m_parts;
    LinkObj* m_badUse = nullptr;  // what makes it bad, see BadStatePriv.h
    bool m_isBroken = false;
    TestLater* m_testLater = nullptr;
    uint32_t m_holds = 0;
    LinkObj *m_next = nullptr, *m_previous = nullptr;
    static LinkObj *gFirst, *gLast;
};

// Walks over the graph mark where they have been. The first of so many marks that nothing has yet: those of older walks
// are lower. A walk is over when another one begins.
uint64_t TakeWalkMarks(uint64_t count);

// The first of the kind with the names and the context of the identity, wherever it lies; null for none.
LinkObj* LookupLinkObj(const LinkIdentity& identity, uint32_t type);
// The first of the kind that MatchesIdentity.
LinkObj* FindMatchingLinkObj(const LinkIdentity& identity, uint32_t type, bool anyContext);
std::vector<LinkObj*> FindNamesakes(const LinkIdentity& identity, uint32_t type);  // in all contexts, of any path
std::vector<LinkObj*> ListLinkObjs(uint32_t type, uint64_t context = 0);           // 0: of all contexts
void RemoveLinkObjs(const std::vector<LinkObj*>& objects);  // Remove for many that refer to each other
// Whether something in memory has its own name, or somebody waits for such an item: a new one would be taken for it.
bool IsIdentityInUse(const LinkIdentity& identity);
