#include "linker/BadStatePriv.h"

#include <algorithm>
#include <unordered_set>
#include <utility>

#include "linker/BrokenVILog.h"
#include "linker/LinkRef.h"
#include "linker/VILinkObj.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"

static int StateOf(const LinkObj& object) {
    return int{object.IsBroken()} | int{object.UsesBad()} << 1;
}

BadStateChange::~BadStateChange() {
    std::vector<Watched> watched = std::move(m_watched);
    if (watched.size() > 1) {  // the first entry of each object has its old state
        const uint64_t isSeen = TakeWalkMarks(1);
        std::erase_if(watched, [&](const Watched& w) { return std::exchange(w.object->walkMark, isSeen) == isSeen; });
    }
    for (const Watched& w : watched)
        if (w.state != StateOf(*w.object))
            // Items are removed even when memory has run out.
            if (const MgErr err = TryMgErr([&] { w.object->BadStateChanged(); }))
                DbgMsg(kDWarn) << "nobody was told that " << w.object->GetIdentity() << " changed: " << err;
}

void BadStateChange::Watch(LinkObj& object, bool tellAnyway) {
    m_watched.push_back({&object, tellAnyway ? -1 : StateOf(object)});
}

// Visits the whole items that use the object and are bad when it is. FindUsed finds one that the object uses itself.
template <class Visit>
static void ForEachUser(LinkObj& object, Visit visit) {
    const auto visitRefs = [&](const LinkObj& part) {
        for (LinkRef* ref : part.GetReferringLinkRefs())
            if (LinkObj* user = ref->MakesReferBad() ? ref->GetRefer().GetRealLinkObj() : nullptr) visit(*user);
    };
    visitRefs(object);
    for (const LinkObj* part : object.GetParts()) visitRefs(*part);
}
template <class Test>
static LinkObj* FindUsed(const LinkObj& object, Test test) {
    const auto find = [&](const LinkObj& part) -> LinkObj* {
        for (const LinkRef* const ref : part.GetHeldLinkRefs())
            if (LinkObj* const used = ref->MakesReferBad() ? ref->GetRefee()->GetRealLinkObj() : nullptr)
                if (used != &object && test(*used)) return used;
        return nullptr;
    };
    LinkObj* found = find(object);
    for (size_t i = 0; !found && i < object.GetParts().size(); i++) found = find(*object.GetParts()[i]);
    return found;
}

static bool IsWholeBad(const LinkObj& whole) {
    return whole.IsBroken() || whole.UsesBad();
}

// Notes that a user uses something bad, and tells its own users. Items that are bad already have told theirs. broken:
// the item that makes all of them bad; a circle may lead back to it.
void BadStateChange::AddBadUse(LinkObj& user, LinkObj& used, const LinkObj* broken) {
    std::vector<std::pair<LinkObj*, LinkObj*>> toVisit{{&user, &used}};
    while (!toVisit.empty()) {
        const auto [item, bad] = toVisit.back();
        toVisit.pop_back();
        const bool isWhole = item->GetRealLinkObj() == item && !(item->GetFlags() & kLinkObjIsRemoved);
        if (!isWhole || item == bad || item == broken || item->m_badUse) continue;
        Watch(*item);
        item->m_badUse = bad;
        if (!item->m_isBroken)
            ForEachUser(*item, [&, user = item](LinkObj& next) { toVisit.emplace_back(&next, user); });
    }
}

void BadStateChange::AddUse(LinkObj& user, LinkObj* used) {
    if (used && used != &user && IsWholeBad(*used)) AddBadUse(user, *used, nullptr);
}

void BadStateChange::RemoveUse(LinkObj& user, LinkObj* used) {
    if (used && user.m_badUse == used) LoseBadUse(user);
}

// Items that were bad only because of this one forget that. Then they look whether something else that they use is bad.
void BadStateChange::LoseBadUse(LinkObj& object) {
    std::vector<LinkObj*> lost{&object};
    for (size_t i = 0; i < lost.size(); i++) {
        LinkObj& item = *lost[i];
        Watch(item);
        item.m_badUse = nullptr;
        if (item.m_isBroken) continue;
        ForEachUser(item, [&](LinkObj& user) {
            if (user.m_badUse != &item) return;
            Watch(user);
            user.m_badUse = nullptr;  // so that it is found only once
            lost.push_back(&user);
        });
    }
    for (LinkObj* const item : lost)
        if (!item->m_badUse)
            if (LinkObj* const bad = FindUsed(*item, IsWholeBad)) AddBadUse(*item, *bad, nullptr);
}

void BadStateChange::BecameBroken(LinkObj& object) {
    ForEachUser(object, [&](LinkObj& user) { AddBadUse(user, object, &object); });
}

void BadStateChange::BecameSound(LinkObj& object) {
    LoseBadUse(object);
}

bool LinkObj::IsBad(const LinkObj* ignored) const {
    if (m_whole != this) return m_whole && m_whole->IsBad(ignored);
    if (m_isBroken || !m_badUse || !ignored) return m_isBroken || m_badUse;
    std::unordered_set<const LinkObj*> seen{this};
    std::vector<const LinkObj*> toVisit{this};
    while (!toVisit.empty()) {
        const LinkObj& object = *toVisit.back();
        toVisit.pop_back();
        const auto isOtherBroken = [&](const LinkObj& used) {
            if (seen.insert(&used).second) toVisit.push_back(&used);
            return used.m_isBroken && &used != ignored;
        };
        if (FindUsed(object, isOtherBroken)) return true;
    }
    return false;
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
    if (isBroken && !IsKindOf(kAnyVILink)) ReportBrokenLinkObj(*this);  // VIs have a log of their own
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
    // Visits the uses that this object brings to an item as a part of it: what the object uses, and who uses it.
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
