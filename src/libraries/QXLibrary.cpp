/*
 * Keeps a library's tree of items together with the link references to their files, and decides
 * from both who may use a member. AddItem puts an item into the tree and gives it a reference if
 * it has a file; FindMember goes the other way, from a loaded object over its referring links back
 * to the item. MayUse judges the item's scope and then asks the libraries further out. The
 * functions for VIs build on this: FindLibraryError checks the membership, IsUseDenied the access,
 * and SetOrClearBadVILibrary stores the outcome of both in the VI's flags.
 */
#include "libraries/QXLibrary.h"

#include <algorithm>

#include "BIMG/BIMGLoader.h"
#include "BIMG/BIMGLoaderManager.h"
#include "archives/QXLibp.h"
#include "context/QXContext.h"
#include "libraries/Above.h"
#include "libraries/ItemTypeNames.h"
#include "libraries/LibraryData.h"
#include "libraries/LibraryLinkRefs.h"
#include "libraries/ProjectData.h"
#include "linker/BrokenVILog.h"
#include "linker/CloseOperation.h"
#include "linker/InstanceVIs.h"
#include "linker/LoadState.h"
#include "linker/VILinkObj.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Errors.h"
#include "tdcore/QualifiedName.h"
#include "vi/AutoFlag.h"
#include "vi/BadVI.h"
#include "vi/NewVI.h"
#include "vi/VI.h"
#include "vi/VIDependencies.h"
#include "vi/VIState.h"

// A name of one part has no owner. A failure of PrependNames gives the null identity as well, so
// callers need to test only IsNull.
static LinkIdentity OwnerIdentity(const LinkIdentity& identity) {  // null for a library that belongs to no other
    const QualifiedName& name = identity.GetQualifiedName();
    QualifiedName owner;
    return name.Size() < 2 || owner.PrependNames(name, 1) ? LinkIdentity()
                                                          : LinkIdentity::Intern(owner, identity.GetContext(), nullptr);
}

QXLibrary::QXLibrary(const LinkIdentity& identity, uint32_t fileVersion, bool isHidden)
    : LinkObj(identity),
      fileVersion(fileVersion),
      isHidden(isHidden),
      displayName(identity.GetName()),
      root(*this, LibraryItemKind::kFolder, GetItemTypeFromName("Folder"), "top") {
    // The pointer isn't stored here: GetOwnerRef finds the reference again among the held ones. A
    // hidden library gets none, even if its name has several parts.
    if (const LinkIdentity owner = OwnerIdentity(identity); !owner.IsNull() && !isHidden)
        new MemberToLibraryRef(owner, *this, kLibraryToOwner);
}

QXLibrary::~QXLibrary() {
    if (!image) return;
    // An exception that left a destructor would end the program, so the call goes through TryMgErr
    // and its result is dropped. The image's identity is still needed afterwards, to remove the
    // loader.
    TryMgErr([this] { image->CloseRefees(); });
    RemoveBIMGLoader(image->GetIdentity());  // the next user loads the image's VIs again
}

bool QXLibrary::IsKindOf(uint32_t type) const {
    // Depends on the image: the same object answers to "LIBP" only while it has one.
    if (image && type == FourCC("LIBP")) return true;
    static constexpr uint32_t kKinds[] = {kLibraryLink, FourCC("DOWN"), FourCC("SAVE"), FourCC("RLLO")};
    return LinkObj::IsKindOf(type) || std::find(std::begin(kKinds), std::end(kKinds), type) != std::end(kKinds);
}

const std::shared_ptr<CProjectData>& QXLibrary::GetSettings() {
    if (!m_settings) m_settings = std::make_shared<CProjectData>();
    return m_settings;
}

PathRef QXLibrary::GetFile() const {
    // A hidden library takes the path from its reference to the VI that contains it.
    if (!isHidden) return PathRef(GetIdentity().GetPath());
    for (const LinkRef* const ref : GetHeldLinkRefs())
        if (ref->GetType() == kHiddenLibraryToVI) return PathRef(ref->GetIdentity().GetPath());
    return PathRef();
}

// The reference to the library around this one.

LinkRef* QXLibrary::GetOwnerRef() const {
    // The length of the name settles most cases without a walk through the references, which
    // include those to all members.
    if (isHidden || GetIdentity().GetQualifiedName().Size() < 2) return nullptr;
    for (LinkRef* const ref : GetHeldLinkRefs())
        if (ref->GetType() == kLibraryToOwner) return ref;
    return nullptr;
}
QXLibrary* QXLibrary::GetOwner() const {
    const LinkRef* const ref = GetOwnerRef();
    return ref ? static_cast<QXLibrary*>(ref->GetRefee()) : nullptr;
}
bool QXLibrary::IsWithin(const QXLibrary& other) const {
    for (const QXLibrary* at = this; at; at = at->GetOwner())  // ends, since libraries never contain each other
        if (at == &other) return true;
    return false;
}
// Without the library around it, a library can't tell who may use it.
bool QXLibrary::FindOwnErrors() {
    if (!MissesRefees()) return false;
    const PathRef path(GetIdentity().GetPath());
    if (QXLibpPathNameIsPackedLibrary(path)) SetFirstBrokenItem(path.ToString(PathRefFormatUnix()));
    return true;
}

// Members in memory follow the new name by their references. The files of other members contain the old name: so they
// are loaded first.
MgErr QXLibrary::RenameTo(const LinkIdentity& identity) {
    if (identity.IsNull()) return kErrNoMemory;
    // If the new identity matches the present one, the lookup would find this very library and
    // refuse the name, so it is skipped.
    if (!GetIdentity().Matches(identity) && LookupLinkObj(identity, kLibraryLink)) return kErrBadArg;
    const AutoCloseOperation closing;
    // Must be found out before UpdateName, since afterwards the old name is gone. A display name
    // that differs from the name was set separately and stays.
    const bool isShownByName = displayName.empty() || displayName == GetIdentity().GetName();
    // Collects the references first, because loading may change the list that is being walked. An
    // entry can be null by the time it is reached, hence the test. Friends are left out: they are
    // no members and have no item.
    const auto eachMissing = [this](auto act) {
        LinkRefWalk walk;
        for (LinkRef* const ref : GetHeldLinkRefs())
            if (ref->IsKindOf(kLibraryToItem) && !ref->IsKindOf(kLibraryToFriend)) walk.refs.push_back(ref);
        for (size_t i = 0; i < walk.refs.size(); i++)
            if (LinkRef* const ref = walk.refs[i]; ref && !ref->GetRefee()) act(*ref);
    };
    return TryMgErr([&]() -> MgErr {
        {
            const LoadStateScope load(GetIdentity());
            // The flags hold only within this block, so the load runs quietly and without a search
            // for files that aren't in their place.
            const AutoFlag<uint64_t, LoadState*> asksNobody(&load.Get(), kLoadQuietly | kLoadSearchesNot);
            eachMissing([&](LinkRef& ref) { ref.Load(&load.Get()); });
        }
        TestBroken();  // a missing member breaks some libraries
        if (const MgErr err = UpdateName(identity, true)) return err;
        if (const MgErr err = DataFollowName()) return err;
        if (isShownByName) displayName = identity.GetName();
        // What is still missing now has no object that could follow the new name. Its full name is
        // built again from its place in the tree; if NameMember fails, the reference keeps the old
        // one.
        eachMissing([](LinkRef& ref) {
            const LibraryItem* const item = static_cast<LibraryToItemRef&>(ref).GetItem();
            QualifiedName names;
            if (item && item->GetParent() && !NameMember(*item->GetParent(), item->GetName(), &names))
                ref.UpdateName(ref.GetIdentity().WithQualifiedName(names));
        });
        return NameChanged();
    });
}

// Calls act for the data items of the folder and of the folders within it, depth first. The first
// error ends the walk, and later items are not visited.
template <class Act>
static MgErr ForEachData(LibraryItem& folder, Act act) {
    for (const auto& item : folder.GetChildren()) {
        MgErr err = kErrNone;
        if (item->IsFolder())
            err = ForEachData(*item, act);
        else if (item->kind == LibraryItemKind::kData)
            err = act(*item);
        if (err) return err;
    }
    return kErrNone;
}
MgErr QXLibrary::ShowData() {
    return ForEachData(root, [this](LibraryItem& item) -> MgErr {
        // Items that have their object already are passed over, so a repeated call only adds what
        // is new.
        if (item.data) return kErrNone;
        item.data = new LibraryDataLinkObj(item);
        // Complete runs even after a failure of SetWhole; of two errors the first is returned.
        const MgErr err = item.data->SetWhole(this);
        const MgErr incomplete = item.data->Complete(LoadState::Current());
        return err ? err : incomplete;
    });
}
MgErr QXLibrary::DataFollowName() {
    return ForEachData(root, [](LibraryItem& item) { return item.data ? item.data->LibraryIsRenamed() : kErrNone; });
}

// Members.

MgErr QXLibrary::TakeProperty(const std::string&, const CProjectDataProperty&, bool* isKnown) {
    *isKnown = false;
    return kErrNone;
}
LibraryToItemRef* QXLibrary::NewMemberRef(const LinkIdentity& identity, LibraryItem& item) {
    // Any kind not named here gets a variable's reference, so a new kind of item with a file needs
    // a line of its own.
    const uint32_t type = item.kind == LibraryItemKind::kVI        ? kLibraryToVI
                          : item.kind == LibraryItemKind::kLibrary ? kLibraryToLibrary
                          : item.kind == LibraryItemKind::kFile    ? kLibraryToFile
                                                                   : kLibraryToVariable;
    return new LibraryToItemRef(identity, *this, type, &item);
}

bool QXLibrary::IsNameTaken(const LinkIdentity& identity, LibraryItemKind kind, const LinkRef* but) const {
    if (!FindHeldLinkRef(*this, identity, kLibraryToItem)) return false;  // mostly, and found quickly
    // The quick test may have found a friend, the reference to be left out, or a document of the
    // same name elsewhere, so a hit must be looked at closely. Two files "Readme.txt" in different
    // folders don't collide, but a VI and a file of one name do.
    return std::ranges::any_of(GetHeldLinkRefs(), [&](const LinkRef* ref) {
        if (ref == but || !ref->IsKindOf(kLibraryToItem) || ref->IsKindOf(kLibraryToFriend)) return false;
        const bool areFiles = kind == LibraryItemKind::kFile && ref->GetType() == kLibraryToFile;
        return ref->GetIdentity().Matches(identity) && !(areFiles && !ref->GetIdentity().SameNameAndPath(identity));
    });
}
MgErr QXLibrary::AddItem(LibraryItem& folder, const QXGuidType& type, const std::string& name,
                         const LinkIdentity& identity, LibraryItem** out) {
    const LibraryItemKind kind = LibraryItemKindOfType(type);
    auto made = std::make_unique<LibraryItem>(*this, kind, type, name);
    // Files may list variables twice, and in built applications even items that aren't files.
    const bool isLoading = GetFlags() & kLinkObjIncomplete;
    const LoadState* const load = LoadState::Current();
    // The duplicate test below is waived only while the library itself is being read and the load
    // comes from an image.
    const bool isBuilt = isLoading && load && load->flags & kLoadFromImage;
    // Up to here nothing has been attached, so an early return just destroys the new item and
    // leaves the library and *out as they were.
    if (!made->IsFile() && !isBuilt && folder.FindChild(kind, name)) return kErrBadArg;
    if (made->IsFile()) {
        if (identity.IsNull()) return kErrNoMemory;
        const bool mayRepeat = isLoading && kind == LibraryItemKind::kVariable;
        if (!mayRepeat && IsNameTaken(identity, kind, nullptr)) return kErrBadArg;
        made->member = NewMemberRef(identity, *made);
    } else if (made->IsFolder()) {
        made->path = PathRef(identity.GetPath());
    }
    *out = &folder.Add(std::move(made));
    // While the library is being read, members are neither loaded nor reported here. Later,
    // MemberAdded follows for items with a file, even if loading the member failed.
    if (isLoading || !(*out)->member) return kErrNone;
    (*out)->member->Load(nullptr);
    MemberAdded(**out);
    return kErrNone;
}
void QXLibrary::ScopeChanged(const LibraryItem& item) {
    if (item.member && item.member->GetRefee()) item.member->GetRefee()->NotifyAccessScopeChanged();
}
void QXLibrary::DeleteItem(LibraryItem& item) {
    // The root has no parent and is left alone. For others, Remove hands over the ownership and
    // reset destroys the item, so the caller's reference is dead afterwards.
    if (item.GetParent()) item.GetParent()->Remove(item).reset();
}
void QXLibrary::ItemsChanged() {
    TestBroken();
    ShowLibraryItems(*this);
}

const LibraryItem* QXLibrary::FindMember(const LinkObj& object) const {
    // One library can refer to the same object as a member and as a friend. Only the first kind of
    // reference leads to an item; that of a friend was made with null.
    for (const LinkRef* const ref : object.GetReferringLinkRefs())
        if (&ref->GetRefer() == this && ref->IsKindOf(kLibraryToItem) && !ref->IsKindOf(kLibraryToFriend))
            return static_cast<const LibraryToItemRef*>(ref)->GetItem();
    return nullptr;
}
MgErr QXLibrary::AddFriend(const LinkIdentity& identity, bool isLibrary) {
    if (identity.GetContext() != GetIdentity().GetContext()) return kErrFriendOfOtherContext;
    if (identity.Matches(GetIdentity())) return kErrFriendOfItself;
    const uint32_t type = isLibrary ? kLibraryToFriendLibrary : kLibraryToFriendVI;
    // Adding a friend twice succeeds and changes nothing.
    if (FindHeldLinkRef(*this, identity, type)) return kErrNone;
    return TryMgErr([&] { (new LibraryToItemRef(identity, *this, type, nullptr))->Load(nullptr); });
}
bool QXLibrary::IsFriend(const LinkIdentity& identity) const {
    if (FindHeldLinkRef(*this, identity, kLibraryToFriend)) return true;
    const LinkIdentity owner = OwnerIdentity(identity);
    // Looks one level up only: with F.lib as a friend, F.lib:a.vi is one too, but F.lib:G.lib:a.vi
    // is not, as its owner is F.lib:G.lib.
    return !owner.IsNull() && FindHeldLinkRef(*this, owner, kLibraryToFriendLibrary);
}

QXLibrary::Lock QXLibrary::GetLock() const {
    // The password comes first: a packed library that has one answers kPassword, not kLocked.
    if (hasPassword) return Lock::kPassword;
    return isLocked || image || GetIdentity().IsInPackedLibrary() ? Lock::kLocked : Lock::kOpen;
}

bool QXLibrary::MayUse(ItemScope scope, const LinkObj* accessor) const {
    // Decided by the names alone: the accessor's full name must begin with the library's and go on
    // after it. So members of nested libraries are inside, while the library itself is not.
    const bool isInside = accessor && GetIdentity().IsPrefixOf(accessor->GetIdentity(), false) &&
                          !accessor->GetIdentity().Matches(GetIdentity());
    switch (scope) {
        case ItemScope::kPrivate:
            return isInside;
        case ItemScope::kProtected:
            return accessor && MayUseProtected(accessor);
        case ItemScope::kCommunity:
            if (isInside) return true;
            if (!accessor || !IsFriend(accessor->GetIdentity())) return false;
            break;
        default:
            break;
    }
    // The library around this one must allow the access, too.
    const QXLibrary* const owner = GetOwner();
    // Goes outwards one library at a time. If B.lib is a private item of A.lib, a public VI of
    // B.lib can be used by A.lib:x.vi but not from outside A.lib. The walk ends with true at a
    // library that has no owner in memory or isn't listed by it.
    const LibraryItem* const item = owner ? owner->FindMember(*this) : nullptr;
    return !item || owner->MayUse(item->GetScope(), accessor);
}

QXLibrary* GetOwningLibrary(const VirtualInstrument& vi) {
    const auto find = [](const LinkObj* object) -> QXLibrary* {
        for (const LinkRef* const ref : object->GetHeldLinkRefs())
            if (ref->GetType() == kVIToLibrary) return static_cast<QXLibrary*>(ref->GetRefee());
        return nullptr;
    };
    // Clones are judged by their master VI. The reference to the library may be held by a part of
    // the VI instead of the VI's own object, so the parts are asked if that yields nothing.
    const LinkObj* const object = vi.GetMasterVI()->linkObj;
    if (!object) return nullptr;
    QXLibrary* library = find(object);
    for (const LinkObj* const part : object->GetParts())
        if (!library) library = find(part);
    return library;
}
// A copy of a malleable VI, made for a caller, may use whatever that VI may use. Using the malleable VI itself is the
// caller's decision.
static bool UsesForItsOrigin(const VirtualInstrument& accessor, const VirtualInstrument& vi) {
    const LinkRef* const origin = GetMalleableVILinkRef(accessor);
    // A copy is still checked for one use, that of the very VI it was made from. Without a
    // reference to its origin it is exempt altogether.
    return IsMalleableInstance(&accessor) && !(origin && origin->GetRefee() == vi.GetMasterVI()->linkObj);
}
static const LinkObj* FindAccessor(const VirtualInstrument& accessor) {
    const LinkObj* const own = accessor.linkObj;
    // The copy acts on behalf of its caller, whose identity is the owner in the copy's own. If
    // that caller isn't in memory, the copy's object has to do.
    const LinkObj* const caller = IsMalleableInstance(&accessor) && IsInstanceVIIdentity(accessor.Identity())
                                      ? LookupLinkObj(GetOwnerIdentity(accessor.Identity()), kAnyVILink)
                                      : nullptr;
    return caller ? caller : own;
}
// named: the class by whose name a method is used; null for none. Whoever may use that class may use what it inherits,
// unless it is private.
static bool IsUseDenied(const VirtualInstrument* accessor, const VirtualInstrument& vi, const QXLibrary* named) {
    if (accessor) accessor = accessor->GetMasterVI();
    // The flag counts only while the accessor's execution state isn't 0.
    if (accessor && accessor->flags6 & vi6IgnoresLibrary && accessor->GetExecState()) return false;
    if (accessor && UsesForItsOrigin(*accessor, vi)) return false;
    const QXLibrary* const library = GetOwningLibrary(vi);
    const LibraryItem* const item = library ? library->FindMember(*vi.GetMasterVI()->linkObj) : nullptr;
    // A VI without a library in memory, or one that its library doesn't list, isn't denied here;
    // FindLibraryError deals with those cases.
    if (!item) return false;
    const ItemScope scope = library->GetScopeOfMember(*item);
    const LinkObj* const user = accessor ? FindAccessor(*accessor) : nullptr;
    // If Base has a protected method and it is called by the name of Child, it is enough that
    // Child admits the user. For a private method, or without a named class, the refusal of the
    // method's own library is final.
    return !library->MayUse(scope, user) && (!named || scope == ItemScope::kPrivate || !named->MayUse(scope, user));
}
bool IsVIAccessDenied(const VirtualInstrument* accessor, const VirtualInstrument& vi) {
    return IsUseDenied(accessor, vi, nullptr);
}

// Whether another class lists the VI as its member.

static bool IsListedByOtherClass(const LinkObj& object, const LinkObj* owner) {
    constexpr uint32_t kClassToMethod = FourCC("C2VI");
    const std::vector<LinkRef*>& all = object.GetReferringLinkRefs();
    // With a null owner, any class that lists the VI counts as another one.
    return std::any_of(all.begin(), all.end(), [owner](const LinkRef* one) {
        return one->GetType() == kClassToMethod && &one->GetRefer() != owner;
    });
}
MgErr FindLibraryError(const VirtualInstrument& vi) {
    if (vi.IsClone() || !vi.linkObj || GetContextFlags(ContextOfVI(&vi)) & kContextIgnoresLibraries) return kErrNone;
    const LinkRef* ref = nullptr;
    const auto look = [&ref](const LinkObj* object) {
        // The first reference found is kept, so the VI's own object goes before its parts.
        for (const LinkRef* const one : object->GetHeldLinkRefs())
            if (!ref && one->GetType() == kVIToLibrary && !one->IsFriendRef()) ref = one;
    };
    look(vi.linkObj);
    for (const LinkObj* const part : vi.linkObj->GetParts()) look(part);
    const LinkObj* const library = ref ? ref->GetRefee() : nullptr;
    // If the VI names a library that isn't in memory, this test is skipped: library is null then,
    // and the VI's own class would be taken for another one.
    if ((!ref || library) && IsListedByOtherClass(*vi.linkObj, library)) return kErrOtherMember;
    if (!ref) return kErrNone;
    if (!library) {
        // A library that is still being loaded isn't an error yet, so the VI isn't marked bad too
        // early. Otherwise a missing library gives kErrIO.
        const LinkObj* const coming = FindMatchingLinkObj(ref->GetIdentity(), kLibraryLink, false);
        return coming && coming->GetFlags() & kLinkObjIncomplete ? MgErr{kErrNone} : kErrIO;
    }
    // Stands behind the tests above on purpose: the flag spares a VI the check of its membership,
    // but not the errors for a missing library or a foreign class.
    if (vi.flags6 & vi6IgnoresLibrary) return kErrNone;
    const auto* const its = static_cast<const QXLibrary*>(library);
    if (its->FindMember(*vi.linkObj)) return its->FindMemberError(vi);
    // The library lists a template, but not its copies. These get names of their own when they are loaded, and no file.
    const bool isCopy = IsTemplateCopy(vi) || (vi.flags6 & vi6WasRenamed && !FIsAPath(vi.Identity().GetPath()));
    return isCopy ? MgErr{kErrNone} : kErrNotFound;
}

const VirtualInstrument* FindForbiddenVI(const VirtualInstrument& user, const LinkRef& ref) {
    const LinkObj* const used = ref.GetRefee();
    const VirtualInstrument* const own = used ? used->GetVI() : nullptr;
    const QXLibrary* named = nullptr;
    // A reference may lead to something other than a VI. Then GetMethodVI looks for the method
    // behind it and can set the class by whose name it is called.
    const VirtualInstrument* const vi = used && !own ? GetMethodVI(*used, &named) : own;
    const bool isForbidden =
        vi && vi != &user && ref.GetIdentity().GetQualifiedName().Size() > 1 && IsUseDenied(&user, *vi, named);
    return isForbidden ? vi : nullptr;
}
static bool UsesWhatIsKeptFromIt(const VirtualInstrument& vi) {
    const auto uses = [&vi](const LinkObj* object) {
        return std::ranges::any_of(object->GetHeldLinkRefs(),
                                   [&vi](const LinkRef* ref) { return FindForbiddenVI(vi, *ref); });
    };
    const std::vector<LinkObj*>& parts = vi.linkObj->GetParts();
    return uses(vi.linkObj) || std::any_of(parts.begin(), parts.end(), uses);
}
void SetOrClearBadVILibrary(VirtualInstrument& vi) {
    if (vi.IsClone() || !vi.linkObj) return;
    // The references are searched only if the membership is in order. The flag is also cleared
    // here, so a VI recovers when this is called again after the cause has gone.
    const bool isBad = FindLibraryError(vi) || UsesWhatIsKeptFromIt(vi);
    vi.flags = isBad ? vi.flags | viBadVILibrary : vi.flags & ~viBadVILibrary;
}

void CloseUnusedLibraries() {
    // One operation spans the whole loop, rather than one for each library.
    const AutoCloseOperation operation;
    for (LinkObj* const library : ListLinkObjs(kLibraryLink)) TryClose(*library);
}
