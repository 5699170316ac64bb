// Objects and references stand in a table by the hash of their identity, so that either finds the other in one bucket.
#include "linker/LinkObj.h"

#include <algorithm>
#include <string>

#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "tdcore/QualifiedName.h"

namespace {

struct Bucket {
    std::vector<LinkObj*> objects;
    std::vector<LinkRef*> refs;
};
Bucket& BucketOf(const LinkIdentity& identity) {
    static Bucket* const buckets = new Bucket[kLinkIdentityBuckets];
    return buckets[identity.GetHash()];
}

// From the end, where those that go first mostly stand.
template <class T>
void RemoveFrom(std::vector<T*>& list, const T* item) {
    const auto found = std::find(list.rbegin(), list.rend(), item);
    if (found != list.rend()) list.erase(std::next(found).base());
}

}  // namespace

LinkObj::LinkObj(const LinkIdentity& identity) : m_identity(identity) {
    BucketOf(m_identity).objects.push_back(this);
}

LinkObj::~LinkObj() {
    if (m_flags & kLinkObjIncomplete) DbgMsg(kDWarn) << "never called complete for " << m_identity;
    Unlink();
}

void LinkObj::Unlink() {
    while (!m_referring.empty()) m_referring.back()->Patch(nullptr);
    while (!m_held.empty()) m_held.back()->Dispose();
    RemoveFrom(BucketOf(m_identity).objects, this);
}

void LinkObj::Remove() {
    Unlink();  // while the object is whole
    delete this;
}

MgErr LinkObj::Complete(LoadState*) {
    if (!(m_flags & kLinkObjIncomplete)) {
        DbgMsg(kDWarn) << "calling complete multiple times for " << m_identity;
        return kErrNone;
    }
    m_flags &= ~uint64_t{kLinkObjIncomplete};
    MgErr result = kErrNone;
    for (const std::vector<LinkRef*>* list : {&m_held, &BucketOf(m_identity).refs})
        for (size_t i = 0; i < list->size(); i++) {
            if ((*list)[i]->GetRefee()) continue;
            const MgErr err = (*list)[i]->Resolve();
            if (!result) result = err;
        }
    return result;
}

bool LinkObj::MatchesIdentity(const LinkIdentity& identity, bool anyContext) const {
    if (!anyContext && m_identity.GetContext() != identity.GetContext()) return false;
    const bool hasPath = FIsAPath(m_identity.GetPath());
    if (FIsAPath(identity.GetPath())) return hasPath && !FPathCmp(m_identity.GetPath(), identity.GetPath());
    return !hasPath && m_identity.GetName() == identity.GetName();
}

LinkRef::LinkRef(const LinkIdentity& identity, LinkObj& refer) : m_identity(identity), m_refer(refer) {
    std::vector<LinkRef*>& refs = BucketOf(m_identity).refs;
    refs.push_back(this);
    try {
        m_refer.m_held.push_back(this);
    } catch (...) {
        refs.pop_back();
        throw;
    }
}

LinkRef::~LinkRef() {
    LinkRef::Patch(nullptr);
    RemoveFrom(BucketOf(m_identity).refs, this);
    RemoveFrom(m_refer.m_held, this);
}

void LinkRef::Dispose() {
    Patch(nullptr);  // while the reference is whole
    delete this;
}

LinkRef::Match LinkRef::MatchLinkObj(const LinkObj& object) const {
    if (object.GetFlags() & kLinkObjNeverMatches || !object.IsKindOf(GetRefeeType())) return kNoMatch;
    const LinkIdentity& other = object.GetIdentity();
    if (other.Matches(m_identity)) return kMatch;
    // Saved before the item came into a library.
    const bool isSameFile = m_identity.GetQualifiedName().Size() == 1 && other.SameNameAndPath(m_identity) &&
                            other.GetContext() == m_identity.GetContext();
    return isSameFile ? kWeakMatch : kNoMatch;
}

LinkObj* LinkRef::FindRefee() const {
    if (m_refer.GetFlags() & (kLinkObjIncomplete | kLinkObjNeverMatches)) return nullptr;
    LinkObj* weak = nullptr;
    for (LinkObj* object : BucketOf(m_identity).objects) {
        const Match match = MatchLinkObj(*object);
        if (match == kNoMatch) continue;
        if (object->GetFlags() & kLinkObjIncomplete) {
            DbgMsg(kDPrintf) << "not resolving to " << object->GetType() << ":" << object->GetIdentity();
            continue;
        }
        if (match == kMatch) return object;
        weak = object;
    }
    return weak;
}

MgErr LinkRef::Resolve() {
    LinkObj* refee = FindRefee();
    return refee ? Patch(refee) : kErrNone;
}

MgErr LinkRef::Patch(LinkObj* refee) {
    if (refee == m_refee) return kErrNone;
    if (refee) {
        std::vector<LinkRef*>&from = BucketOf(m_identity).refs, &to = BucketOf(refee->m_identity).refs;
        const MgErr err = TryMgErr([&] {
            refee->m_referring.push_back(this);
            if (&from == &to) return;
            try {
                to.push_back(this);
            } catch (...) {
                refee->m_referring.pop_back();
                throw;
            }
            RemoveFrom(from, this);
        });
        if (err) return err;
        m_identity = refee->m_identity;
    }
    if (m_refee) RemoveFrom(m_refee->m_referring, this);
    m_refee = refee;
    return kErrNone;
}

LinkObj* LookupLinkObj(const LinkIdentity& identity, uint32_t type) {
    for (LinkObj* object : BucketOf(identity).objects)
        if (object->IsKindOf(type) && object->GetIdentity().Matches(identity)) return object;
    return nullptr;
}

LinkObj* FindMatchingLinkObj(const LinkIdentity& identity, uint32_t type, bool anyContext) {
    for (LinkObj* object : BucketOf(identity).objects)
        if (object->IsKindOf(type) && object->MatchesIdentity(identity, anyContext)) return object;
    return nullptr;
}

LinkRef* FindLinkRef(const std::vector<LinkRef*>& list, const LinkIdentity& identity, uint32_t type) {
    for (LinkRef* ref : list)
        if (ref->IsKindOf(type) && ref->GetIdentity().Matches(identity)) return ref;
    return nullptr;
}
