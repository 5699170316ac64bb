// Objects and references stand in a table by the hash of their identity, so that either finds the other in one bucket.
#include "linker/LinkObj.h"

#include <algorithm>
#include <atomic>
#include <string>

#include "linker/CloseOperation.h"
#include "linker/LinkRef.h"
#include "linker/LinkTablePriv.h"
#include "linker/LoadState.h"
#include "linker/TestUsersLater.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Lasting.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/QXExcept.h"
#include "tdcore/QualifiedName.h"

LinkBucket& LinkBucketOf(uint32_t wideHash) {
    struct Buckets {
        LinkBucket all[kLinkBuckets];
    };
    static Lasting<Buckets> buckets;  // a host that loads the library again gets the same table
    return (*buckets).all[wideHash % kLinkBuckets];
}

LinkObj *LinkObj::gFirst, *LinkObj::gLast;

LinkObj::LinkObj(const LinkIdentity& identity) : m_identity(identity) {
    // The only step here that can run out of memory comes first, so that a throw leaves no trace
    // in the list of all objects.
    LinkBucketOf(m_identity).objects.push_back(this);
    m_previous = std::exchange(gLast, this);
    (m_previous ? m_previous->m_next : gFirst) = this;
}

LinkObj::~LinkObj() {
    if (m_flags & kLinkObjIncomplete) DbgMsg(kDWarn) << "never called complete for " << m_identity;
    // After Remove this is the second call, which finds the lists empty. Overrides in derived
    // classes are no longer reached from here.
    Unlink();
    ForgetClose(*this);
    (m_previous ? m_previous->m_next : gFirst) = m_next;
    (m_next ? m_next->m_previous : gLast) = m_previous;
}

// Objects are removed even when memory has run out. Then some items may keep a state that is no longer theirs. From
// then on each removed object is searched for in all others, so that none remembers an object that is gone.
static std::atomic<bool> gHasLostStates;

void LinkObj::Unlink() {
    const auto tryTo = [](auto step) {
        if (TryMgErr(step)) gHasLostStates = true;  // the step itself is done, only others weren't told
    };
    // Set before anything else, so that no reference matches the object again while it is taken
    // apart. The loops end because each step takes the last entry out of its list: Patch(nullptr)
    // does so before it calls anything that could fail.
    m_flags |= kLinkObjIsRemoved;
    while (!m_referring.empty()) tryTo([this] { m_referring.back()->Patch(nullptr); });
    while (!m_held.empty()) tryTo([this] { m_held.back()->Dispose(); });
    while (!m_parts.empty()) tryTo([this] { m_parts.back()->SetWhole(nullptr); });
    tryTo([this] { SetWhole(this); });
    // The bucket follows from the present identity. That is why UpdateName changes the bucket and
    // the identity together.
    RemoveLast(LinkBucketOf(m_identity).objects, this);
    for (LinkObj* object = gHasLostStates ? gFirst : nullptr; object; object = object->m_next)
        if (object->m_badUse == this) object->m_badUse = nullptr;
}

void LinkObj::Remove() {
    Unlink();  // virtual functions still work now
    delete this;
}

void TestUsersLater::AddUsersOf(const LinkObj& object) {
    for (const LinkRef* const ref : object.GetReferringLinkRefs()) {
        LinkObj* const user = ref->GetRefer().GetRealLinkObj();
        // A part without an item has no user to test. The set gives an item that refers to the
        // object several times only one entry.
        if (user && !(user->GetFlags() & kLinkObjIsRemoved) && m_users.insert(user).second) m_tests.emplace_back(*user);
    }
}
void TestUsersLater::TestNow() {
    // The entries do their tests as they are destroyed, so clearing the list is what starts them.
    m_tests.clear();
    m_users.clear();
}

void RemoveLinkObjs(const std::vector<LinkObj*>& objects) {
    // All marks must be set before the first reference is patched: the steps below tell staying
    // users from removed ones by this flag, and objects later in the list would else pass for
    // staying ones.
    for (LinkObj* const object : objects) object->SetFlags(kLinkObjIsRemoved);
    // Items that stay forget the removed ones first: so nobody has to follow how the state of the removed ones changes.
    TestUsersLater tests;
    // An item that stays and uses ten of the removed objects is tested once at the end, though
    // Patch asks for a test each time a reference loses its refee.
    TryMgErr([&] {
        for (const LinkObj* const object : objects) tests.AddUsersOf(*object);
    });
    for (LinkObj* const object : objects) {
        // Patch takes references out of the referring list, so the loop needs a copy. A reference
        // that is deleted meanwhile becomes null in it.
        LinkRefWalk users;
        TryMgErr([&] {  // without memory, Remove does this
            for (LinkRef* const ref : object->GetReferringLinkRefs())
                if (!(ref->GetRefer().GetFlags() & kLinkObjIsRemoved)) users.refs.push_back(ref);
        });
        for (size_t i = 0; i < users.refs.size(); i++)
            if (users.refs[i]) users.refs[i]->Patch(nullptr);
    }
    tests.TestNow();
    for (LinkObj* const object : objects) object->Remove();
}

uint64_t TakeWalkMarks(uint64_t count) {
    static uint64_t last;
    // Marks start at 1, above the 0 of items never visited. A first call with count 3 answers 1
    // and reserves 1 to 3; a next one with count 1 answers 4.
    return (last += count) - count + 1;
}

void LinkObj::SetPurgeability(bool purgeable) {
    // A release without a hold leaves the count at 0. Below that it would wrap around to a huge
    // number, and the item could hardly be purged again.
    if (!purgeable)
        m_holds++;
    else if (m_holds)
        m_holds--;
    else
        DbgMsg(kDWarn) << "Someone tried to take LinkObj purgeability count negative!";
}

MgErr LinkObj::Complete(LoadState* load) {
    if (!(m_flags & kLinkObjIncomplete)) {
        DbgMsg(kDWarn) << "calling complete multiple times for " << m_identity;
        return kErrNone;
    }
    // This must come before the references are resolved: FindRefee finds nothing for a refer that
    // is still incomplete.
    m_flags &= ~uint64_t{kLinkObjIncomplete};
    MgErr result = kErrNone;
    LinkRefWalk walk;
    // Patching may remove a duplicate from m_held, so the loop goes over a copy. An error of one
    // reference doesn't keep the others from being resolved.
    if (const MgErr err = TryMgErr([&] { walk.refs = m_held; })) return err;
    for (size_t i = 0; i < walk.refs.size(); i++)
        if (LinkRef* ref = walk.refs[i]; ref && !ref->GetRefee()) {
            const MgErr err = ref->Resolve(load);
            if (!result) result = err;
        }
    // The object's own state is tested before waiting references get it, since Patch enters it as
    // a use of their items.
    TestBroken();
    const MgErr err = Resolve(load);
    return result ? result : err;
}

// Collects first and patches afterwards, because Patch can move a reference to another bucket or
// delete a duplicate, which would disturb a loop over the bucket itself.
MgErr LinkObj::Resolve(LoadState* load) {
    LinkRefWalk walk;
    const auto collect = [&](const LinkBucket& bucket) {
        for (LinkRef* ref : bucket.refs)
            if (!ref->GetRefee() && ref->GetRefer().CanRefer() && ref->Matches(*this, load)) walk.refs.push_back(ref);
    };
    const MgErr full = TryMgErr([&] {
        collect(LinkBucketOf(m_identity));
        // During a load an item may stand in for others. References that wait under a replaced
        // name are in the bucket of that name, not in that of this object.
        if (!load) return;
        std::vector<uint32_t> others;
        load->CollectReplacedBuckets(m_identity, &others);
        for (const uint32_t hash : others) collect(LinkBucketOf(hash));
    });
    // When memory ran out, the references collected so far are still patched, and the error is
    // answered in the end.
    MgErr result = full;
    for (size_t i = 0; i < walk.refs.size() && !(load && load->isCancelled); i++) {
        LinkRef* ref = walk.refs[i];
        // Patching an earlier reference may have deleted this one or given it a refee.
        if (!ref || ref->GetRefee()) continue;
        const MgErr err = ref->Patch(this);
        if (!result) result = err;
    }
    return result;
}

// Both lists are complete before the first load, which may change m_held. If memory runs out,
// those collected are still loaded. An exceptType of 0 excludes nothing.
void LinkObj::LoadRefees(LoadState& load, uint32_t exceptType) {
    LinkRefWalk classes, others;
    const MgErr full = TryMgErr([&] {
        for (LinkRef* ref : m_held) {
            if (ref->GetRefee() || (exceptType && ref->IsKindOf(exceptType))) continue;
            const bool isClass = PathStringTypeFromExtension(ref->GetIdentity().GetName()) == FourCC("CLIB");
            (isClass ? classes : others).refs.push_back(ref);
        }
    });
    if (full) DbgMsg(kDWarn) << "not all that " << m_identity << " uses is loaded: " << full;
    for (const LinkRefWalk* walk : {&classes, &others})
        for (size_t i = 0; i < walk->refs.size() && !load.isCancelled; i++)
            if (LinkRef* ref = walk->refs[i]) ref->Load(&load);
}

// Either both have a path and the paths are equal, or neither has one and the last segments are
// equal. So an object without a file is no match for an identity with a path, even under the same
// name.
bool LinkObj::MatchesIdentity(const LinkIdentity& identity, bool anyContext) const {
    if (!anyContext && m_identity.GetContext() != identity.GetContext()) return false;
    const bool hasPath = FIsAPath(m_identity.GetPath());
    if (FIsAPath(identity.GetPath())) return hasPath && !FPathCmp(m_identity.GetPath(), identity.GetPath());
    return !hasPath && m_identity.GetName() == identity.GetName();
}

MgErr LinkObj::UpdateName(const LinkIdentity& identity, bool refersFollow) {
    if (m_identity.SameRecord(identity)) return kErrNone;
    // Paths don't count here: an item whose file has only moved is still the same, and its
    // references follow in any case.
    const bool isSameItem = m_identity.Matches(identity);
    LinkBucket &from = LinkBucketOf(m_identity), &to = LinkBucketOf(identity);
    if (&from != &to) {
        // Entering the new bucket before leaving the old one means that a lack of memory changes
        // nothing.
        if (const MgErr err = TryMgErr([&] { to.objects.push_back(this); })) return err;
        RemoveLast(from.objects, this);
    }
    m_identity = identity;
    MgErr result = kErrNone;
    LinkRefWalk walk;
    if (const MgErr err = TryMgErr([&] { walk.refs = m_referring; })) return err;
    for (size_t i = walk.refs.size(); i--;) {
        LinkRef* ref = walk.refs[i];
        if (!ref) continue;
        // A reference that loses the object keeps the old identity, and so waits for another item
        // of that name.
        const MgErr err = refersFollow || isSameItem ? ref->UpdateName(identity) : ref->Patch(nullptr);
        if (!result) result = err;
    }
    // Only a new name or context can be one that other references wait for.
    const MgErr err = isSameItem ? kErrNone : Resolve(LoadState::Current());
    return result ? result : err;
}

// Calls a function of each reference to this object. Answers the first error. References may go meanwhile.
MgErr LinkObj::TellRefers(MgErr (LinkRef::*what)()) {
    LinkRefWalk walk;
    if (const MgErr err = TryMgErr([&] { walk.refs = m_referring; })) return err;
    MgErr result = kErrNone;
    // A call for an earlier reference may have given this one another refee, so that is asked
    // again.
    for (size_t i = walk.refs.size(); i--;)
        if (LinkRef* ref = walk.refs[i]; ref && ref->GetRefee() == this) {
            const MgErr err = (ref->*what)();
            if (!result) result = err;
        }
    return result;
}
MgErr LinkObj::NotifyRefersOfChange() {
    return TellRefers(&LinkRef::RefeeChanged);
}
MgErr LinkObj::NotifyAccessScopeChanged() {
    return TellRefers(&LinkRef::RefeeAccessScopeChanged);
}

LinkObj* LookupLinkObj(const LinkIdentity& identity, uint32_t type) {
    // Matching identities have the same last segment, hence the same hash, so one bucket is
    // enough.
    for (LinkObj* object : LinkBucketOf(identity).objects)
        if (object->IsKindOf(type) && object->GetIdentity().Matches(identity)) return object;
    return nullptr;
}

LinkObj* FindMatchingLinkObj(const LinkIdentity& identity, uint32_t type, bool anyContext) {
    // Paths are compared only within this bucket. An object with the same path isn't found when
    // its last segment leads to another bucket.
    for (LinkObj* object : LinkBucketOf(identity).objects)
        if (object->IsKindOf(type) && object->MatchesIdentity(identity, anyContext)) return object;
    return nullptr;
}

std::vector<LinkObj*> FindNamesakes(const LinkIdentity& identity, uint32_t type) {
    std::vector<LinkObj*> found;
    for (LinkObj* const object : LinkBucketOf(identity).objects)
        if (object->IsKindOf(type) && !object->GetIdentity().GetQualifiedName().Compare(identity.GetQualifiedName()))
            found.push_back(object);
    return found;
}

std::vector<LinkObj*> ListLinkObjs(uint32_t type, uint64_t context) {
    std::vector<LinkObj*> found;
    for (LinkObj* object = LinkObj::First(); object; object = object->Next())
        if (object->IsKindOf(type) && (!context || object->GetIdentity().GetContext() == context))
            found.push_back(object);
    return found;
}

bool IsIdentityInUse(const LinkIdentity& identity) {
    const LinkBucket& bucket = LinkBucketOf(identity);
    // Only the last segment is compared, so the same name in another library or context counts as
    // used. References with a refee are left out, as they have the identity of an object that was
    // already looked at.
    const auto isSame = [&](const auto* one) { return one->GetIdentity().GetName() == identity.GetName(); };
    return std::any_of(bucket.objects.begin(), bucket.objects.end(), isSame) ||
           std::any_of(bucket.refs.begin(), bucket.refs.end(),
                       [&](const LinkRef* ref) { return !ref->GetRefee() && isSame(ref); });
}
