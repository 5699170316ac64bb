// The graph of what is in memory and what it uses: a link object for each item, and link references from it to others,
// whether those are in memory or not. It has no lock: one thread at a time uses it, mostly the UI thread.
#pragma once
#include <vector>

#include "linker/LinkIdentity.h"

class LinkRef;
class LoadState;
class VirtualInstrument;

constexpr uint32_t kAnyLinkKind = FourCC("BASE");  // all link objects and references are of this kind

enum LinkObjFlags : uint64_t {
    kLinkObjIncomplete = 0x1,  // still being made: nothing resolves to it, and it has no errors
    kLinkObjIsRemoved = 0x8000,
    kLinkObjHasLoadedAll = 0x20000,  // what a partial load had left out is there, too
    kLinkObjClosePending = 0x2000000,
    kLinkObjNeverMatches = 0x20000000,
};

class LinkObj {
public:
    explicit LinkObj(const LinkIdentity& identity);  // enters the object in the table; throws when memory runs out
    LinkObj(const LinkObj&) = delete;
    LinkObj& operator=(const LinkObj&) = delete;

    virtual uint32_t GetType() const = 0;
    virtual bool IsKindOf(uint32_t type) const { return type == kAnyLinkKind || type == GetType(); }
    virtual VirtualInstrument* GetVI() const { return nullptr; }  // the VI that this stands for, or is a part of
    // A part of an item has references of its own, but it comes, goes and is broken together with the item.
    LinkObj* GetRealLinkObj() { return m_whole; }  // for a part the item, which may be null; else the object itself
    const std::vector<LinkObj*>& GetParts() const { return m_parts; }
    MgErr SetWhole(LinkObj* whole);  // makes this a part of an item; null: of none yet

    // Call it when the object is ready: its references find what is in memory, and references that wait for it find it.
    // Answers the first error. load may be null.
    MgErr Complete(LoadState* load = nullptr);
    MgErr Resolve(LoadState* load);  // references that wait for it find it
    // Loads what its references lack, classes first, until the user gives up.
    void LoadRefees(LoadState& load, uint32_t exceptType = 0);
    // References to the object lose it, its own references are removed, and then the object itself.
    void Remove();
    // Renames the object. References to it follow, or lose it when it becomes another item.
    MgErr UpdateName(const LinkIdentity& identity, bool refersFollow);
    MgErr NotifyRefersOfChange();      // call it when the object offers something else than before
    MgErr NotifyAccessScopeChanged();  // its library has changed who may use it

    const LinkIdentity& GetIdentity() const { return m_identity; }
    const std::vector<LinkRef*>& GetHeldLinkRefs() const { return m_held; }  // in the order in which they were made
    const std::vector<LinkRef*>& GetReferringLinkRefs() const { return m_referring; }
    uint64_t GetFlags() const { return m_flags; }
    void SetFlags(uint64_t flags) { m_flags |= flags; }
    void ClearFlags(uint64_t flags) { m_flags &= ~flags; }
    bool CanRefer() const { return !(m_flags & (kLinkObjIncomplete | kLinkObjNeverMatches | kLinkObjIsRemoved)); }
    // Compares paths where the identity has one, else the object's own name.
    virtual bool MatchesIdentity(const LinkIdentity& identity, bool anyContext) const;

    // An item is bad when it is broken itself, or when something that it uses is. Only whole items have such a state.
    bool IsBroken() const { return m_isBroken; }
    bool UsesBad() const { return m_badUse; }
    bool IsBad(const LinkObj* ignored = nullptr) const;
    bool MissesRefees() const;  // whether the object, or a part of it, lacks something
    void TestBroken();          // call it after changes that FindOwnErrors depends on
    class TestLater {           // collects these calls while many things change: one test at the end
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

    // Holds keep an item in memory. VIs have holds of their own, see vi/VIDisposal.h.
    void SetPurgeability(bool purgeable);  // false adds a hold, true removes one
    bool IsPurgeable() const { return !m_holds && !(m_flags & kLinkObjIncomplete); }
    uint64_t walkMark = 0;  // see TakeWalkMarks

    static LinkObj* First() { return gFirst; }  // in the order in which they were made
    LinkObj* Next() const { return m_next; }    // null at the end

protected:
    virtual ~LinkObj();
    virtual bool FindOwnErrors() { return false; }
    virtual void BadStateChanged() {}  // for overrides: IsBroken or UsesBad has changed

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
    LinkObj* m_badUse = nullptr;  // a used item that makes this one bad, see BadStatePriv.h
    bool m_isBroken = false;
    TestLater* m_testLater = nullptr;
    uint32_t m_holds = 0;
    LinkObj *m_next = nullptr, *m_previous = nullptr;
    static LinkObj *gFirst, *gLast;
};

// Walks over the graph leave marks in the items that they have visited. This answers the first of so many marks that no
// item has yet: marks of older walks are lower. A walk is over when another one begins.
uint64_t TakeWalkMarks(uint64_t count);

// The first object of the kind with the identity's names and context, whatever its path; null for none.
LinkObj* LookupLinkObj(const LinkIdentity& identity, uint32_t type);
// The first object of the kind for which MatchesIdentity is true.
LinkObj* FindMatchingLinkObj(const LinkIdentity& identity, uint32_t type, bool anyContext);
std::vector<LinkObj*> FindNamesakes(const LinkIdentity& identity, uint32_t type);  // in all contexts, with any path
std::vector<LinkObj*> ListLinkObjs(uint32_t type, uint64_t context = 0);           // context 0: all contexts
// Faster than Remove for many objects that refer to each other.
void RemoveLinkObjs(const std::vector<LinkObj*>& objects);
// Whether an item in memory has this name, or a reference waits for such an item: a new item would be taken for it.
bool IsIdentityInUse(const LinkIdentity& identity);
