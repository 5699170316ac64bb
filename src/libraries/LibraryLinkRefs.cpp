/*
 * Ties libraries to their members, and VIs to their hidden libraries, by references in both
 * directions. A member's names begin with those of its library, so MemberToLibraryRef renames the
 * member when the library's identity changes. For a hidden library it is the other way round: the
 * VI's name determines the library's, and HiddenLibraryToVIRef passes it on. After a patch, the
 * references of ordinary libraries have the objects concerned test again whether they are broken.
 * The control with a class's data is reached by loading the class around it first.
 */
#include "libraries/LibraryLinkRefs.h"

#include "libraries/LibraryLoading.h"
#include "libraries/QXLibrary.h"
#include "linker/Above.h"
#include "linker/FileLocator.h"
#include "linker/LinkInfo.h"
#include "linker/LinkSaveInfo.h"
#include "linker/RenameVI.h"
#include "linker/VILinkObj.h"
#include "linker/VILoad.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Archives.h"
#include "tdcore/QualifiedName.h"
#include "vi/VI.h"

// Members.

LinkIdentity MakeMemberIdentity(const LinkIdentity& library, const LinkIdentity& member) {
    // Of the member's names only the last one is kept: library [New] and member [Old, Sub] give
    // [New, Sub]. A failed Insert gives a null identity.
    QualifiedName names = library.GetQualifiedName();
    return names.Insert(member.GetName(), names.Size()) ? LinkIdentity() : member.WithQualifiedName(names);
}

MgErr NameMember(const LibraryItem& folder, const std::string& name, QualifiedName* names) {
    MgErr err = names->Assign(folder.library.GetIdentity().GetQualifiedName());
    if (folder.library.isHidden) names->Remove(names->Size() - 1);  // items of a hidden library are named by the VI
    const int32_t depth = names->Size();
    if (!err) err = names->Insert(name, depth);
    // Each block goes in at the same index, in front of those inserted before it, so walking
    // outwards leaves the outermost first. In library [L], item x in block In within block Out
    // grows from [L, x] to [L, In, x] and then [L, Out, In, x].
    for (const LibraryItem* around = &folder; around && !err; around = around->GetParent())
        if (around->kind == LibraryItemKind::kFunctionBlock) err = names->Insert(around->GetName(), depth);
    return err;
}

bool MemberToLibraryRef::MayReferTo(const LinkObj& object) const {
    if (!LinkRef::MayReferTo(object)) return false;
    // A library can't be owned by one that lies within it, as the owners would then form a circle.
    // The casts rely on the general check above having passed.
    return m_type != kLibraryToOwner ||
           !static_cast<const QXLibrary&>(object).IsWithin(static_cast<const QXLibrary&>(GetRefer()));
}
MgErr MemberToLibraryRef::RefeeChanged() {
    GetRefer().TestBroken();
    return kErrNone;
}
void MemberToLibraryRef::IdentityChanged() {
    const auto* const library = static_cast<const QXLibrary*>(GetRefee());
    if (library && library->isHidden) return;  // the items of a hidden library are named by the VI, and follow its name
    LinkObj& refer = GetRefer();
    VirtualInstrument* const vi = refer.GetVI();
    const LinkIdentity old = vi ? vi->Identity() : refer.GetIdentity();
    const LinkIdentity identity = MakeMemberIdentity(GetIdentity(), old);
    // Nothing is renamed when the member already has the right name.
    if (identity.IsNull() || old.Matches(identity)) return;
    // VIs and nested libraries have renaming functions of their own; for other members, updating
    // the link object's name is enough.
    const MgErr err = vi                          ? ChangeVIName(*vi, identity)
                      : m_type == kLibraryToOwner ? static_cast<QXLibrary&>(refer).RenameTo(identity)
                                                  : refer.UpdateName(identity, true);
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
// False means that the item isn't such a control, and leaves err untouched. True means that the
// class was tried, so the caller has to look at err, which may hold a failure.
bool LoadClassAround(MgErr* err, const LinkIdentity& item, LoadState& load) {
    if (item.GetQualifiedName().Size() < 2 || !FIsAPath(item.GetPath())) return false;
    const PathRef file = PathRef(item.GetPath()).Parent();
    if (PathStringTypeFromExtension(file.ElementName()) != FourCC("CLIB")) return false;
    // In images of built applications it is an item like others.
    if (FExistsUseContainer(AutoPath(RealPath(item)), nullptr, 0) == 1 || RealPath(file).IsFolder()) return false;
    const LinkIdentity around = ClassAround(item);
    *err = around.IsNull() ? MgErr{kErrNoMemory} : MgErr{kErrNone};
    const QXLibrary* const its = *err ? nullptr : LoadQXLibraryFile(err, around, load);
    // A class that has stayed in memory for its values alone has lost the control.
    if (LinkRef* const control = its ? FindHeldLinkRef(*its, item, kLibraryToItem) : nullptr)
        *err = control->LoadTarget(load);
    return true;
}
static MgErr ReadVIToLibrary(QXDataReader& reader, uint32_t, LinkObj& refer, LoadState* load) {
    LinkSaveInfo saved;
    if (const MgErr err = saved.Read(reader, refer)) return err;
    const VirtualInstrument* const vi = refer.GetVI();
    // For the control with a class's data, the saved identity of the library gives way to one
    // derived from where the control is now.
    if (vi && vi->flags2 & vi2PrivateData && vi->Identity().GetQualifiedName().Size() > 1) {
        saved.refee = ClassAround(vi->Identity());
        if (saved.refee.IsNull()) return kErrNoMemory;
    }
    // The refer already holds this reference, so a second one would be a duplicate.
    if (FindHeldLinkRef(refer, saved.refee, kVIToLibrary)) return kErrNone;
    return TryMgErr([&] { (new MemberToLibraryRef(saved.refee, refer, kVIToLibrary))->Load(load); });
}
static const LinkRefTypeRegistration gVIToLibrary(kVIToLibrary, ReadVIToLibrary);

// Libraries.

LibraryToItemRef::~LibraryToItemRef() {
    // The item points back to this reference, and would otherwise keep a dangling pointer.
    if (m_item) m_item->member = nullptr;
}
bool LibraryToItemRef::IsKindOf(uint32_t type) const {
    const bool isFriend = m_type == kLibraryToFriendLibrary || m_type == kLibraryToFriendVI;
    return type == kLibraryToItem || (isFriend && type == kLibraryToFriend) || LinkRef::IsKindOf(type);
}
static bool IsPacked(const LinkObj& refer) {
    const auto& library = static_cast<const QXLibrary&>(refer);
    return library.image || library.GetIdentity().IsInPackedLibrary();
}
bool LibraryToItemRef::KeepsRefee() const {
    // Members of a packed library are kept in memory, but not its friends, which it merely names.
    return LinkRef::KeepsRefee() || (!IsKindOf(kLibraryToFriend) && IsPacked(GetRefer()));
}
bool LibraryToItemRef::IsDeploymentDependency() const {
    return IsPacked(GetRefer());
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
            return m_type;  // the member isn't in memory
    }
}
LinkObj* LibraryToItemRef::LoadRefee(LoadState& load, MgErr* err) {
    // Only member VIs and member libraries are loaded; friends and plain files give null and leave
    // err as it is.
    if (m_type == kLibraryToVI) return LoadVILinkObj(err, GetIdentity(), kVILink, load);
    return m_type == kLibraryToLibrary ? LoadQXLibraryFile(err, GetIdentity(), load) : nullptr;
}
// A library's member is sound only if the library is; and the library decides who may use it.
MgErr LibraryToItemRef::AfterPatch(LinkObj* old) {
    // Both the member that was replaced and the new one are visited, since the change can affect
    // the users of either.
    for (LinkObj* const member : {old, GetRefee()}) {
        if (!member || !IsKindOf(kLibraryToVI)) continue;
        LinkRefWalk users;
        if (const MgErr err = TryMgErr([&] { users.refs = member->GetReferringLinkRefs(); })) return err;
        member->TestBroken();
        // Entries can be null, hence the test for each one. The library's own references are left
        // out, as this loop is for other users of the member.
        for (size_t i = 0; i < users.refs.size(); i++)
            if (const LinkRef* const user = users.refs[i]; user && &user->GetRefer() != &GetRefer())
                user->GetRefer().TestBroken();
    }
    static_cast<QXLibrary&>(GetRefer()).MemberChanged(*this);
    return kErrNone;
}

// Hidden libraries.

LinkIdentity MakeHiddenLibraryIdentity(const LinkIdentity& vi) {
    // VI [A, V] gives [A, V, __Hidden Library]. NameMember takes the last name off again, so that
    // items are named directly under the VI.
    QualifiedName names = vi.GetQualifiedName();
    if (names.Insert("__Hidden Library", names.Size())) return {};
    return LinkIdentity::Intern(names, vi.GetContext(), nullptr);
}

uint32_t HiddenLibraryToVIRef::GetRefeeType() const {
    return kAnyVILink;
}
void HiddenLibraryToVIRef::IdentityChanged() {
    const LinkIdentity identity = MakeHiddenLibraryIdentity(GetIdentity());
    const MgErr err = identity.IsNull() ? MgErr{kErrNoMemory} : GetRefer().UpdateName(identity, true);
    if (err) DbgMsg(kDWarnInternal) << "A hidden library keeps the former name of its VI: " << err;
}
MgErr HiddenLibraryToVIRef::AfterPatch(LinkObj*) {
    LinkObj* const vi = GetRefee();
    if (!vi) return kErrNone;
    // Renames the library first, so that the identity read next, which the reference back from the
    // VI will carry, is the current one.
    IdentityChanged();
    const LinkIdentity library = GetRefer().GetIdentity();
    // Patching can happen more than once, but the VI needs only one reference back.
    if (FindHeldLinkRef(*vi, library, kVIToHiddenLibrary)) return kErrNone;
    return TryMgErr([&] { (new VIToHiddenLibraryRef(library, *vi))->Load(nullptr); });
}
