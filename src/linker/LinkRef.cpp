/*
 * Keeps references in step with the objects that they name. A new reference enters the table
 * bucket of its identity and its refer's list, and waits there without a refee. Resolve looks for
 * the refee in memory, Load also brings it in from its file, and both end in Patch, which sets or
 * clears the refee, takes over its identity, passes on bad states and removes duplicates. Such
 * steps can delete references, even the one at work, so code that goes on afterwards holds a
 * LinkRefWalk, whose entries become null when their reference is deleted.
 */
#include "linker/LinkRef.h"

#include <string>

#include "context/QXTarget.h"
#include "linker/BadStatePriv.h"
#include "linker/CloseOperation.h"
#include "linker/FileLocator.h"
#include "linker/InstanceVIs.h"
#include "linker/LinkTablePriv.h"
#include "linker/LoadState.h"
#include "linker/VILoad.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StackLeft.h"
#include "qxrt/Errors.h"
#include "tdcore/QualifiedName.h"

static LinkRefWalk* gWalks;  // the innermost one

LinkRefWalk::LinkRefWalk(LinkRef* only) : one(only), m_outer(gWalks) {
    gWalks = this;
}
LinkRefWalk::~LinkRefWalk() {
    // Walks must end in the reverse order of their beginning, as local variables do; else the
    // chain would lead to one that is gone.
    gWalks = m_outer;
}

LinkRef::LinkRef(const LinkIdentity& identity, LinkObj& refer) : m_identity(identity), m_refer(refer) {
    std::vector<LinkRef*>& refs = LinkBucketOf(m_identity).refs;
    refs.push_back(this);
    // The place is remembered for Leave, which relies on it being right whenever the bucket
    // changes.
    m_inTable = static_cast<uint32_t>(refs.size() - 1);
    try {
        m_refer.m_held.push_back(this);
    } catch (...) {
        // The reference is still the last one in its bucket, so this undoes the first step. No
        // destructor runs for an object whose constructor throws.
        refs.pop_back();
        throw;
    }
}

// Takes the reference out of a list without a search: the last one gets its place.
void LinkRef::Leave(std::vector<LinkRef*>& list, uint32_t LinkRef::*place) {
    // With four entries and this one at place 1, the entry at 3 moves to 1 and learns its new
    // place, and three remain. For the last entry itself both assignments change nothing. The
    // order of the list is lost.
    list[this->*place] = list.back();
    list.back()->*place = this->*place;
    list.pop_back();
}

LinkRef::~LinkRef() {
    // All open walks are told, not just the innermost, since the deletion may happen deep inside a
    // load that an outer loop has started.
    for (LinkRefWalk* walk = gWalks; walk; walk = walk->m_outer) {
        if (walk->one == this) walk->one = nullptr;
        std::replace(walk->refs.begin(), walk->refs.end(), this, static_cast<LinkRef*>(nullptr));
    }
    Leave(LinkBucketOf(m_identity).refs, &LinkRef::m_inTable);
    // Leave would not do here: it would break the order in which the references were made, which
    // GetHeldLinkRefs promises.
    RemoveLast(m_refer.m_held, this);
}

// Whether the user or the used item came with a class from another machine. Such items stay as their maker left them.
static bool IsOfTarget(const LinkIdentity& user, const LinkIdentity& used) {
    const QXTarget* const target = FindTargetOf(used.GetContext());
    const PathRef folder = target && target->GetTargetKind() ? target->GetTargetDirPath() : PathRef();
    return folder.IsAPath() && (RealPath(user).IsWithin(folder) || RealPath(used).IsWithin(folder));
}
MgErr LinkRef::RefeeAccessScopeChanged() {
    return TryMgErr([this] {
        if (!IsOfTarget(m_refer.GetIdentity(), m_identity)) m_refer.TestBroken();
    });
}

void LinkRef::Dispose() {
    m_flags |= kLinkRefIsDisposed;
    // The destructor doesn't take the reference out of its refee's list, so the refee must be gone
    // before the deletion.
    Patch(nullptr);
    delete this;
}

// An equal identity or the load's replacement for it is a full match. A weak match is for a name
// without a library: a reference to "Add" weakly matches the object "Math:Add" with the same path
// and context.
LinkRef::Match LinkRef::MatchLinkObj(const LinkObj& object, const LoadState* load) const {
    if (object.GetFlags() & (kLinkObjNeverMatches | kLinkObjIsRemoved) || !MayReferTo(object)) return kNoMatch;
    const LinkIdentity& other = object.GetIdentity();
    if (other.Matches(m_identity)) return kMatch;
    if (load && load->GetReplacement(m_identity).Matches(other)) return kMatch;
    // The reference may have been saved before the item became a part of a library.
    const bool isSameFile = m_identity.GetQualifiedName().Size() == 1 && other.SameNameAndPath(m_identity) &&
                            other.GetContext() == m_identity.GetContext();
    return isSameFile ? kWeakMatch : kNoMatch;
}

bool LinkRef::Matches(const LinkObj& object, const LoadState* load) const {
    return MatchLinkObj(object, load) != kNoMatch;
}

LinkObj* LinkRef::FindRefee(const LoadState* load) const {
    if (!m_refer.CanRefer()) return nullptr;
    const LinkIdentity replacement = load ? load->GetReplacement(m_identity) : LinkIdentity();
    LinkObj* weak = nullptr;
    // A replaced item is searched for only in the bucket of its replacement.
    for (LinkObj* object : LinkBucketOf(replacement.IsNull() ? m_identity : replacement).objects) {
        const Match match = MatchLinkObj(*object, load);
        if (match == kNoMatch) continue;
        if (object->GetFlags() & kLinkObjIncomplete) {
            DbgMsg(kDPrintf) << "not resolving to " << object->GetType() << ":" << object->GetIdentity();
            continue;
        }
        if (match == kMatch) return object;
        // The search goes on, because a full match further on takes precedence.
        weak = object;
    }
    return weak;
}

MgErr LinkRef::Resolve(const LoadState* load) {
    LinkObj* refee = FindRefee(load);
    // Finding nothing is no error: the reference stays in the table, where an object that is
    // completed later finds it.
    return refee ? Patch(refee) : kErrNone;
}

void LinkRef::Load(LoadState* load) {
    const LinkRefWalk self(this);  // loading may replace this reference by another one
    MgErr err = m_refee ? kErrNone : Resolve(load);
    if (!err && load) err = LoadTarget(*load);
    // From here on members may be used only if the reference still exists.
    if (!self.one) return;
    if (err) DbgMsg(kDPrintf) << "Loading " << m_identity << " returned error " << err;
    if (IsMissed()) m_refer.TestBroken();
}

// Whether a load with these flags, which may leave things out, loads this refee.
static bool IsLoadedUnder(uint64_t flags, const LinkRef& ref) {
    const auto isAny = [&](std::initializer_list<uint32_t> types) {
        return std::any_of(types.begin(), types.end(), [&](uint32_t type) { return ref.IsKindOf(type); });
    };
    constexpr uint32_t kFromClass = FourCC("C2Pr");
    const bool isInstance = IsInstanceVIIdentity(ref.GetIdentity());
    // Each of these conditions can only exclude, so with several flags set a reference has to pass
    // them all. Here only "DSEF" references pass, and only when loading from an image.
    if (flags & kLoadLibrariesOnly && !(flags & kLoadFromImage && isAny({FourCC("DSEF")}))) return false;
    if (flags & kLoadOwnersOnly && !isInstance && !isAny({kFromClass, FourCC("XNXI"), FourCC("VIXN")})) return false;
    if (flags & kLoadInstancesOnly && !isInstance && !isAny({kFromClass})) return false;
    return !(flags & kLoadTypesOnly) || isAny({FourCC("VICC"), FourCC("TDCC"), kFromClass}) ||
           PathStringTypeFromExtension(ref.GetIdentity().GetName()) == FourCC("CLIB");
}

MgErr LinkRef::LoadTarget(LoadState& load) {
    // The first flag prevents another attempt after a failed one, until Patch(nullptr) or a new
    // name clears it. The second ends the circle when loading the refee leads back to this
    // reference.
    if (m_refee || m_flags & (kLinkRefLoadTried | kLinkRefIsLoading)) return kErrNone;
    constexpr size_t kRoomToLoad = 64 * 1024;  // enough until the next file is found, which needs some reserve, too
    if (IsStackShort(kRoomToLoad) && LoadLater(*this)) return kErrNone;
    if (!IsLoadedUnder(load.flags, *this)) {
        // Being left out by a load of libraries or owners alone doesn't count as an attempt, so a
        // later load may still fetch the refee.
        if (!(load.flags & (kLoadLibrariesOnly | kLoadOwnersOnly))) m_flags |= kLinkRefLoadTried;
        return kErrNone;
    }
    const struct Restore {  // does its work also when the load throws
        LoadState& load;
        const uint64_t flags = load.flags;
        ~Restore() { load.flags = flags; }
    } restore{load};
    // These flags belong to the item being loaded now and must not pass to its refee; restore puts
    // them back afterwards.
    load.flags &= ~kLoadFlagsOfItem;
    if (IsKindOf(FourCC("XNXI")) || IsKindOf(FourCC("VIXN"))) load.flags &= ~uint64_t{kLoadOwnersOnly};
    if (m_flags & kLinkRefLoadsMarked) load.flags |= kLoadForReference;

    const LinkRefWalk self(this);
    m_flags |= kLinkRefIsLoading;
    MgErr err = kErrNone;
    LinkObj* const refee = LoadRefee(load, &err);
    if (self.one) {
        // A failed load counts as tried, too.
        m_flags = (m_flags & ~uint32_t{kLinkRefIsLoading}) | kLinkRefLoadTried;
        // Mostly the loaded item has found this reference by itself.
        if (!err && refee && !m_refee && MayReferTo(*refee)) err = Patch(refee);
        if (!err && refee && self.one && !m_refee) RequestDeferredClose(*refee);  // it has become another item
    }
    // A missing file or a cancelled load only leaves the reference without a refee; other errors
    // go to the caller.
    return err == kErrNotFound || err == kErrCancelled ? kErrNone : err;
}

MgErr LinkRef::TakeIdentity(const LinkIdentity& identity) {
    if (m_identity.SameRecord(identity)) return kErrNone;
    LinkBucket &from = LinkBucketOf(m_identity), &to = LinkBucketOf(identity);
    if (&from != &to) {
        // As the new bucket is entered first, a failure leaves the reference where it was. Leave
        // needs the old place, so m_inTable may change only after it.
        if (const MgErr err = TryMgErr([&] { to.refs.push_back(this); })) return err;
        Leave(from.refs, &LinkRef::m_inTable);
        m_inTable = static_cast<uint32_t>(to.refs.size() - 1);
    }
    m_identity = identity;
    return kErrNone;
}

MgErr LinkRef::UpdateName(const LinkIdentity& identity) {
    if (m_identity.SameRecord(identity)) return kErrNone;
    const bool hasNewName = !m_identity.Matches(identity);
    if (const MgErr err = TakeIdentity(identity)) return err;
    // Under the new identity a file may be found where the old one led to none.
    if (!m_refee) m_flags &= ~uint32_t{kLinkRefLoadTried};
    IdentityChanged();
    if (hasNewName) RemoveDuplicate();
    return m_refee ? kErrNone : Resolve(LoadState::Current());
}

MgErr LinkRef::Patch(LinkObj* refee) {
    LinkObj* const old = m_refee;
    if (!refee && !old) return kErrNone;
    // This must be asked before TakeIdentity, after which both identities are the same.
    const bool hasNewName = refee && !m_identity.Matches(refee->m_identity);
    if (refee) {
        BeforePatch(*refee);
        // Whatever can run out of memory is done before the old refee is left, so an error keeps
        // the old link. If taking the identity fails, the new entry is still the last and can
        // simply be dropped.
        if (refee != old)
            if (const MgErr err = TryMgErr([&] { refee->m_referring.push_back(this); })) return err;
        if (const MgErr err = TakeIdentity(refee->m_identity)) {
            if (refee != old) refee->m_referring.pop_back();
            return err;
        }
    }
    // m_inReferring is still the place in the old list here; only then may it be set to that in
    // the new one. Patching to the same refee again leaves both as they are and just brings the
    // identity up to date.
    if (old && refee != old) Leave(old->m_referring, &LinkRef::m_inReferring);
    if (refee && refee != old) m_inReferring = static_cast<uint32_t>(refee->m_referring.size() - 1);
    m_refee = refee;
    m_flags = refee ? m_flags | kLinkRefLoadTried : m_flags & ~uint32_t{kLinkRefLoadTried};
    const LinkRefWalk self(this);
    const MgErr err = AfterPatch(old);
    if (!self.one) return err;

    const bool didAffect = m_affectsRefer;
    m_affectsRefer = refee && AffectsRefer();
    if (LinkObj* refer = m_refer.GetRealLinkObj(); refer && !(refer->GetFlags() & kLinkObjIsRemoved)) {
        BadStateChange change;
        // Going from A to B removes A and adds B. Patching A to A again only adds it, so that its
        // present state is taken over.
        if (didAffect && !(m_affectsRefer && refee == old)) change.RemoveUse(*refer, old->GetRealLinkObj());
        if (m_affectsRefer) change.AddUse(*refer, refee->GetRealLinkObj());
    }
    LinkObj* const whole = m_refer.GetRealLinkObj();
    // Losing a refee can break the item, so that always needs a test. Gaining one where there was
    // none matters only if the item is broken now, as it may be mended. Friend references don't
    // ask for a test.
    if (whole && !IsFriendRef() && (refee ? !old && whole->IsBroken() : true)) whole->TestBroken();
    if (hasNewName) RemoveDuplicate();
    return err;
}

// When the refer has another reference to the same item, this one takes over its content, and the other is removed.
void LinkRef::RemoveDuplicate() {
    // A duplicate has the same refer and an equal identity, so it stands in both lists, and the
    // shorter one will do.
    const std::vector<LinkRef*>&held = m_refer.m_held, &same = LinkBucketOf(m_identity).refs;
    for (LinkRef* other : held.size() <= same.size() ? held : same)
        if (other != this && &other->m_refer == &m_refer && other->GetType() == GetType() &&
            other->m_identity.Matches(m_identity) && Replaces(*other)) {
            LinkObj& refer = m_refer;
            MergeFrom(*other);
            // This shortens the list that the loop goes over, so the function must return right
            // after it. One call removes one duplicate at most.
            other->Dispose();
            // The removed reference may have been the only one without a refee, or this one is now.
            return refer.TestBroken();
        }
}

LinkRef* FindLinkRef(const std::vector<LinkRef*>& list, const LinkIdentity& identity, uint32_t type) {
    for (LinkRef* ref : list)
        if (ref->IsKindOf(type) && ref->GetIdentity().Matches(identity)) return ref;
    return nullptr;
}

LinkRef* FindHeldLinkRef(const LinkObj& refer, const LinkIdentity& identity, uint32_t type) {
    const std::vector<LinkRef*>&held = refer.GetHeldLinkRefs(), &same = LinkBucketOf(identity).refs;
    // With 3 references held and 200 in the bucket, only the 3 are looked at. In the other case
    // the bucket also has references of other items, so the refer is compared, too.
    if (held.size() <= same.size()) return FindLinkRef(held, identity, type);
    for (LinkRef* const ref : same)
        if (&ref->GetRefer() == &refer && ref->IsKindOf(type) && ref->GetIdentity().Matches(identity)) return ref;
    return nullptr;
}

LinkRef* FindRegisteredLinkRef(const LinkIdentity& identity, uint32_t type) {
    // The refer isn't compared: the answer may belong to any item. As Leave changes the order of a
    // bucket, it needn't be the oldest such reference.
    return FindLinkRef(LinkBucketOf(identity).refs, identity, type);
}
