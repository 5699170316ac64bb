#include "linker/BadStatePriv.h"

#include <algorithm>
#include <utility>

#include "linker/LinkRef.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"

static int StateOf(const LinkObj& object) {
    return int{object.IsBroken()} | int{!object.GetBrokenUses().empty()} << 1;
}

static bool Has(const std::vector<LinkObj*>& list, const LinkObj* object) {
    return std::find(list.begin(), list.end(), object) != list.end();
}

BadStateChange::~BadStateChange() {
    std::vector<Watched> watched = std::move(m_watched);
    if (watched.size() > 1) {  // the first entry of each object has the state that it had
        const uint64_t isSeen = TakeWalkMarks(1);
        std::erase_if(watched, [&](const Watched& w) { return std::exchange(w.object->walkMark, isSeen) == isSeen; });
    }
    for (const Watched& w : watched)
        if (w.state != StateOf(*w.object))
            if (const MgErr err = TryMgErr([&] { w.object->BadStateChanged(); }))  // items go without memory, too
                DbgMsg(kDWarn) << "nobody was told that " << w.object->GetIdentity() << " changed: " << err;
}

void BadStateChange::Watch(LinkObj& object, bool tellAnyway) {
    m_watched.push_back({&object, tellAnyway ? -1 : StateOf(object)});
}

// The whole items that use it, or that it uses, as far as their state follows.
template <class Visit>
static void ForEachUser(LinkObj& object, Visit visit) {
    const auto visitRefs = [&](const LinkObj& part) {
        for (LinkRef* ref : part.GetReferringLinkRefs())
            if (LinkObj* user = ref->MakesReferBad() ? ref->GetRefer().GetRealLinkObj() : nullptr) visit(*user);
    };
    visitRefs(object);
    for (const LinkObj* part : object.GetParts()) visitRefs(*part);
}
template <class Visit>
static void ForEachUsed(LinkObj& object, Visit visit) {
    const auto visitRefs = [&](const LinkObj& part) {
        for (LinkRef* ref : part.GetHeldLinkRefs())
            if (LinkObj* used = ref->MakesReferBad() ? ref->GetRefee()->GetRealLinkObj() : nullptr) visit(*used);
    };
    visitRefs(object);
    for (const LinkObj* part : object.GetParts()) visitRefs(*part);
}

void BadStateChange::AddBroken(LinkObj& user, LinkObj& broken) {
    if (&user == &broken || Has(user.m_brokenUses, &broken)) return;  // mostly, and without memory
    std::vector<LinkObj*> toVisit{&user};
    while (!toVisit.empty()) {
        LinkObj& object = *toVisit.back();
        toVisit.pop_back();
        if (&object == &broken || Has(object.m_brokenUses, &broken)) continue;  // its users know already
        Watch(object);
        object.m_brokenUses.push_back(&broken);
        ForEachUser(object, [&](LinkObj& next) { toVisit.push_back(&next); });
    }
}

void BadStateChange::AddUse(LinkObj& user, LinkObj* used) {
    if (!used || used == &user) return;
    if (used->m_isBroken) AddBroken(user, *used);
    const size_t count = used->m_brokenUses.size();  // a circle may lengthen it
    for (size_t i = 0; i < count; i++) AddBroken(user, *used->m_brokenUses[i]);
}

void BadStateChange::RemoveUse(LinkObj& user, LinkObj* used) {
    if (!used || used == &user) return;
    std::vector<LinkObj*> lost = used->m_brokenUses;
    if (used->m_isBroken) lost.push_back(used);
    if (lost.empty()) return;
    // All that use the user forget them, and then learn anew of those that they still use in another way.
    const uint64_t isFound = TakeWalkMarks(1);
    std::vector<LinkObj*> users{&user};
    user.walkMark = isFound;
    for (size_t i = 0; i < users.size(); i++) {
        Watch(*users[i]);
        std::erase_if(users[i]->m_brokenUses, [&](LinkObj* object) { return Has(lost, object); });
        ForEachUser(*users[i], [&](LinkObj& next) {
            if (std::exchange(next.walkMark, isFound) != isFound) users.push_back(&next);
        });
    }
    for (LinkObj* object : users)
        ForEachUsed(*object, [&](LinkObj& other) {
            for (LinkObj* broken : lost)
                if (broken == &other ? broken->m_isBroken : Has(other.m_brokenUses, broken))
                    AddBroken(*object, *broken);
        });
}

void BadStateChange::BecameBroken(LinkObj& object) {
    ForEachUser(object, [&](LinkObj& user) { AddBroken(user, object); });
}

void BadStateChange::BecameSound(LinkObj& object) {
    std::vector<LinkObj*> toVisit{&object};
    while (!toVisit.empty()) {
        LinkObj& next = *toVisit.back();
        toVisit.pop_back();
        ForEachUser(next, [&](LinkObj& user) {
            if (!Has(user.m_brokenUses, &object)) return;
            Watch(user);
            std::erase(user.m_brokenUses, &object);
            toVisit.push_back(&user);
        });
    }
}

bool LinkObj::IsBad(const LinkObj* ignored) const {
    if (m_whole != this) return m_whole && m_whole->IsBad(ignored);
    return m_isBroken || m_brokenUses.size() > 1 || (!m_brokenUses.empty() && m_brokenUses[0] != ignored);
}

bool LinkObj::MissesRefees() const {
    const auto misses = [](const LinkObj& object) {
        return std::any_of(object.m_held.begin(), object.m_held.end(),
                           [](const LinkRef* ref) { return ref->IsMissed(); });
    };
    return misses(*this) ||
           std::any_of(m_parts.begin(), m_parts.end(), [&](const LinkObj* part) { return misses(*part); });
}

void LinkObj::TestBroken() {
    if (m_whole != this) {
        if (m_whole) m_whole->TestBroken();
        return;
    }
    if (m_flags & (kLinkObjIncomplete | kLinkObjIsRemoved)) return;
    if (m_testLater) {
        m_testLater->m_isAskedFor = true;
        return;
    }
    const bool isBroken = FindOwnErrors();
    BadStateChange change;
    change.Watch(*this, true);
    if (isBroken == m_isBroken) return;
    m_isBroken = isBroken;
    isBroken ? change.BecameBroken(*this) : change.BecameSound(*this);
}

LinkObj::TestLater::TestLater(LinkObj& object)
    : m_whole(object.GetRealLinkObj()), m_outer(m_whole ? m_whole->m_testLater : nullptr) {
    if (m_whole) m_whole->m_testLater = this;
}
LinkObj::TestLater::~TestLater() {
    if (!m_whole) return;
    m_whole->m_testLater = m_outer;
    if (!m_isAskedFor) return;
    if (const MgErr err = TryMgErr([this] { m_whole->TestBroken(); }))
        DbgMsg(kDWarn) << "nobody knows whether " << m_whole->GetIdentity() << " is broken: " << err;
}

MgErr LinkObj::SetWhole(LinkObj* whole) {
    if (whole == m_whole) return kErrNone;
    BadStateChange change;
    if (whole && whole != this)
        if (const MgErr err = TryMgErr([&] { whole->m_parts.push_back(this); })) return err;
    LinkObj* const old = m_whole;
    m_whole = whole;
    // What it uses makes another item bad now, and another item's state counts for those that use it.
    const auto forEachUse = [&](LinkObj& item, auto visit) {
        for (LinkRef* ref : m_held)
            if (ref->MakesReferBad()) visit(item, ref->GetRefee()->GetRealLinkObj());
        for (LinkRef* ref : m_referring)
            if (LinkObj* user = ref->MakesReferBad() ? ref->GetRefer().GetRealLinkObj() : nullptr) visit(*user, &item);
    };
    if (old) {
        if (old != this) std::erase(old->m_parts, this);
        forEachUse(*old, [&](LinkObj& user, LinkObj* used) { change.RemoveUse(user, used); });
    }
    if (whole) forEachUse(*whole, [&](LinkObj& user, LinkObj* used) { change.AddUse(user, used); });
    return kErrNone;
}
