#include "libraries/LibraryLinkRefs.h"

#include "libraries/LibraryLoading.h"
#include "libraries/QXLibrary.h"
#include "linker/LinkInfo.h"
#include "linker/LinkSaveInfo.h"
#include "linker/RenameVI.h"
#include "linker/VILinkObj.h"
#include "linker/VILoad.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "tdcore/QualifiedName.h"
#include "vi/VI.h"

// Members.

LinkIdentity MakeMemberIdentity(const LinkIdentity& library, const LinkIdentity& member) {
    QualifiedName names = library.GetQualifiedName();
    return names.Insert(member.GetName(), names.Size()) ? LinkIdentity() : member.WithQualifiedName(names);
}

bool MemberToLibraryRef::MayReferTo(const LinkObj& object) const {
    if (!LinkRef::MayReferTo(object)) return false;
    return m_type != kLibraryToOwner ||
           !static_cast<const QXLibrary&>(object).IsWithin(static_cast<const QXLibrary&>(GetRefer()));
}
MgErr MemberToLibraryRef::RefeeChanged() {
    GetRefer().TestBroken();
    return kErrNone;
}
void MemberToLibraryRef::IdentityChanged() {
    LinkObj& refer = GetRefer();
    VirtualInstrument* const vi = refer.GetVI();
    const LinkIdentity old = vi ? vi->Identity() : refer.GetIdentity();
    const LinkIdentity identity = MakeMemberIdentity(GetIdentity(), old);
    if (identity.IsNull() || old.Matches(identity)) return;
    MgErr err = vi ? ChangeVIName(*vi, identity) : refer.UpdateName(identity, true);
    if (m_type == kLibraryToOwner && !err) err = static_cast<QXLibrary&>(refer).DataFollowName();
    if (err) DbgMsg(kDWarnInternal) << "A member keeps the former name of its library: " << err;
}
LinkObj* MemberToLibraryRef::LoadRefee(LoadState& load, MgErr* err) {
    return LoadQXLibraryFile(err, GetIdentity(), load);
}
MgErr MemberToLibraryRef::AfterPatch(LinkObj*) {
    GetRefer().TestBroken();
    return kErrNone;
}

// The control with the data of a class lies in the class's file, whatever that was called when it was saved.
static LinkIdentity ClassAround(const LinkIdentity& control) {
    QualifiedName names = control.GetQualifiedName();
    names.Remove(names.Size() - 1);
    return control.WithQualifiedName(names).WithPath(AutoPath(PathRef(control.GetPath()).Parent()));
}
static MgErr ReadVIToLibrary(QXDataReader& reader, uint32_t, LinkObj& refer, LoadState* load) {
    constexpr VIFlags2 kIsPrivateData = MakeVIFlags2(0x8000000);
    LinkSaveInfo saved;
    if (const MgErr err = saved.Read(reader, refer)) return err;
    const VirtualInstrument* const vi = refer.GetVI();
    if (vi && vi->flags2 & kIsPrivateData && vi->Identity().GetQualifiedName().Size() > 1) {
        saved.refee = ClassAround(vi->Identity());
        if (saved.refee.IsNull()) return kErrNoMemory;
    }
    if (FindHeldLinkRef(refer, saved.refee, kVIToLibrary)) return kErrNone;
    return TryMgErr([&] { (new MemberToLibraryRef(saved.refee, refer, kVIToLibrary))->Load(load); });
}
static const LinkRefTypeRegistration gVIToLibrary(kVIToLibrary, ReadVIToLibrary);

// Libraries.

LibraryToItemRef::~LibraryToItemRef() {
    if (m_item) m_item->member = nullptr;
}
bool LibraryToItemRef::IsKindOf(uint32_t type) const {
    const bool isFriend = m_type == kLibraryToFriendLibrary || m_type == kLibraryToFriendVI;
    return type == kLibraryToItem || (isFriend && type == kLibraryToFriend) || LinkRef::IsKindOf(type);
}
uint32_t LibraryToItemRef::GetRefeeType() const {
    switch (m_type) {
        case kLibraryToVI:
        case kLibraryToFriendVI:
            return kAnyVILink;
        case kLibraryToLibrary:
        case kLibraryToFriendLibrary:
            return kLibraryLink;
        default:
            return m_type;  // nothing in memory
    }
}
LinkObj* LibraryToItemRef::LoadRefee(LoadState& load, MgErr* err) {
    if (m_type == kLibraryToVI) return LoadVILinkObj(err, GetIdentity(), kVILink, load);
    return m_type == kLibraryToLibrary ? LoadQXLibraryFile(err, GetIdentity(), load) : nullptr;
}
// What belongs to a library is sound only when that says so, too; and others may use it, or may not.
MgErr LibraryToItemRef::AfterPatch(LinkObj* old) {
    for (LinkObj* const member : {old, GetRefee()}) {
        if (!member || !IsKindOf(kLibraryToVI)) continue;
        LinkRefWalk users;
        if (const MgErr err = TryMgErr([&] { users.refs = member->GetReferringLinkRefs(); })) return err;
        member->TestBroken();
        for (size_t i = 0; i < users.refs.size(); i++)
            if (const LinkRef* const user = users.refs[i]; user && &user->GetRefer() != &GetRefer())
                user->GetRefer().TestBroken();
    }
    static_cast<QXLibrary&>(GetRefer()).MemberChanged(*this);
    return kErrNone;
}
