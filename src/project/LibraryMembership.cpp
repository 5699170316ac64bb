// Changes libraries when items of a project are moved into them, out of them or within them.
#include "UDClass/UDClassLibrary.h"
#include "context/AppState.h"
#include "libraries/LibraryLinkRefs.h"
#include "libraries/QXLibrary.h"
#include "linker/CloseOperation.h"
#include "linker/LinkIdentity.h"
#include "linker/LoadState.h"
#include "linker/VILoad.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "project/ComObject.h"
#include "project/DeferAddSpecialDependencies.h"
#include "project/IProject.h"
#include "project/LibraryProjectItem.h"
#include "project/PluginModel.h"
#include "project/Project.h"
#include "project/ProjectItemLinks.h"
#include "project/ProjectServerSite.h"
#include "qxrt/Errors.h"
#include "saveload/VIFileInfo.h"
#include "tdcore/QualifiedName.h"
#include "vi/VI.h"
#include "vi/VIDisposal.h"
#include "wuq_shared/InterfaceRef.h"

namespace {

// Shows small pictures over the item's icon that tell who may use it.
void ShowScope(CProjectItem& item, const LibraryItem* member) {
    const InterfaceRef<IpzProjectItemUI> face(
        QueryFor<IpzProjectItemUI>(item.HasItemUI() ? item.GetItemUI() : nullptr, kIpzProjectItemUIId));
    if (!face) return;
    const ItemScope scope = member ? member->GetScope() : ItemScope::kNone;
    const bool isLocked = member && member->library.GetLock() != QXLibrary::Lock::kOpen;
    const IconOverlayRecord overlays[] = {{L"locked.png", !isLocked},
                                          {L"protected.png", scope != ItemScope::kProtected},
                                          {L"private.png", scope != ItemScope::kPrivate},
                                          {L"community.png", scope != ItemScope::kCommunity}};
    face->SetOverlays(std::size(overlays), overlays);
}

// The settings that a library has for an item and those below it. They follow the item into another library.
struct LibAttrData {
    LibraryItem* member = nullptr;
    CProjectDataItem::Ref bag;
    ItemScope scope = ItemScope::kNone;
    std::vector<LibAttrData> children;
};
LibAttrData CaptureLibAttrData(CProjectItem& item) {
    LibAttrData data;
    if (LibraryItem* const member = item.GetLibraryMembership()) {
        data.member = member;
        data.bag = member->GetBag();
        if (!member->HasInheritedScope()) data.scope = member->GetOwnScope();
    } else if (item.IsOfType(kItemTypeVariable)) {
        data.bag = item.GetDataItem();
    }
    for (ProjectItemIterator children(AsLibraryItem(&item) ? nullptr : &item);
         CProjectItem* const child = children.Next();)
        data.children.push_back(CaptureLibAttrData(*child));
    return data;
}
void RestoreLibAttrData(CProjectItem& item, const LibAttrData& data) {
    if (LibraryItem* const member = item.GetLibraryMembership()) {
        if (data.bag) {
            const CProjectDataItem::Ref& bag = member->GetBag();
            bag->CopyPropertiesFrom(*data.bag, true);
            // Variables may refer to the item by this identifier.
            if (!QXGuidEqual(data.bag->GetID(), *QXGuidNull())) bag->SetID(data.bag->GetID());
        }
        member->SetScope(data.scope);
    } else if (item.IsOfType(kItemTypeVariable) && data.bag) {
        // Outside of libraries a variable keeps its settings in its own element.
        item.GetDataItem()->CopyPropertiesFrom(*data.bag, true);
    }
    auto its = data.children.begin();
    for (ProjectItemIterator children(&item); its != data.children.end(); ++its)
        if (CProjectItem* const child = children.Next()) RestoreLibAttrData(*child, *its);
}

// Makes the item's library a part of another one, or of none when owner is null: the names of the owner are then in
// front of its own name, and of those of its members. 42: the libraries would contain each other.
MgErr SetOwningLibrary(CProjectItem& item, const QXLibrary* owner) {
    const CProjItemLibrary* const its = item.TypeHas(kTypeIsLibrary) ? AsLibraryItem(&item) : nullptr;
    QXLibrary* const library = its ? its->GetConnectedLibrary() : nullptr;
    if (!library) return kErrNone;
    if (owner && owner->IsWithin(*library)) return kErrGeneric;
    LinkRef* const old = library->GetOwnerRef();
    if (owner ? old && old->GetIdentity().Matches(owner->GetIdentity()) : !old) return kErrNone;
    return TryMgErr([&]() -> MgErr {
        QualifiedName names;
        MgErr err = owner ? names.Assign(owner->GetIdentity().GetQualifiedName()) : kErrNone;
        if (!err) err = names.Insert(library->GetIdentity().GetName(), names.Size());
        if (err) return err;
        if (old) old->Dispose();
        err = library->RenameTo(library->GetIdentity().WithQualifiedName(names));
        if (owner) (new MemberToLibraryRef(owner->GetIdentity(), *library, kLibraryToOwner))->Load(nullptr);
        return err;
    });
}

// Makes the items members of their former library again.
void RestoreMembership(CProjectItem& item, const LibAttrData& data) {
    SetOwningLibrary(item, data.member ? &data.member->library : nullptr);
    item.SetLibraryMembership(data.member);
    auto its = data.children.begin();
    for (ProjectItemIterator children(&item); its != data.children.end(); ++its)
        if (CProjectItem* const child = children.Next()) RestoreMembership(*child, *its);
}

// The folder of a library that lists the parent's children; null outside of libraries, and when the library isn't in
// memory.
LibraryItem* GetFolderOf(CProjectItem* parent) {
    CProjItemLibrary* const library = AsLibraryItem(parent);
    if (!library) return parent ? parent->GetLibraryMembership() : nullptr;
    return library->GetConnectedLibrary() ? &library->GetConnectedLibrary()->root : nullptr;
}
void ForgetMembership(CProjectItem& item) {
    item.SetLibraryMembership(nullptr);
    SetOwningLibrary(item, nullptr);
    for (ProjectItemIterator children(AsLibraryItem(&item) ? nullptr : &item);
         CProjectItem* const child = children.Next();)
        ForgetMembership(*child);
}

bool SaysItIsAMember(const PathRef& file) {
    AutoDSHandle<LStrHandle> name;
    QualifiedName names;
    return !ReadVIQualifiedNameText(AutoPath(file), name.Var()) && !names.SetFromLStr(*name.Get()) && names.Size() > 1;
}
// Asks the VI for the name by which its library knows it. 43: the VI belongs to another library.
MgErr FindMemberVI(CProjectItem& item, LinkIdentity* identity) {
    MgErr err = kErrNone;
    VirtualInstrument* const vi = item.Resolve(&err, kLoadQuietly | kLoadSearchesNot);
    if (!vi) return err == kErrNotFound && SaysItIsAMember(item.GetResolvedPath()) ? kErrCancelled : err;
    *identity = vi->Identity();
    CloseVI(*vi);
    return kErrNone;
}

}  // namespace

void CProjectItem::SetLibraryMembership(LibraryItem* member) {
    if (GetLibraryMembership() == member) return;
    if (member && m_member && !*m_member)
        m_variable = nullptr;  // the library was loaded again, perhaps with other settings
    m_member = member ? member->GetLife() : nullptr;
    ShowScope(*this, member);
    InitVariable();
}

MgErr CreateItemsFromProjectItem(LibraryItem& folder, CProjectItem& item, const LibraryItem* after) {
    const DeferAddSpecialDependencies defers(item.GetProject(), GetProjectImpl(), false);
    QXLibrary& library = folder.library;
    const LibraryItemKind kind = LibraryItemKindOfType(item.GetTypeGUID());
    LinkIdentity identity = item.GetLinkIdentity();
    switch (kind) {
        case LibraryItemKind::kData:
            DbgMsg(kDWarn) << "Unknown item type";
            return kErrPastEnd;
        case LibraryItemKind::kVI: {
            if (AsClassLibrary(&library)) return kErrGeneric;
            const MgErr err = FindMemberVI(item, &identity);
            if (err) return err;
            break;
        }
        case LibraryItemKind::kLibrary: {
            CProjItemLibrary* const its = AsLibraryItem(&item);
            const MgErr err = its && !its->GetConnectedLibrary() ? its->LoadAndConnectLibrary() : kErrNone;
            if (err) return err;
            break;
        }
        default:
            break;
    }
    LibraryItem* member = nullptr;
    if (const MgErr err = library.AddItem(folder, item.GetTypeGUID(), item.GetName(), identity, &member)) return err;
    member->MoveTo(folder, after);
    item.SetLibraryMembership(member);
    if (kind == LibraryItemKind::kLibrary) return SetOwningLibrary(item, &library);
    if (!member->IsFolder()) return kErrNone;
    for (ProjectItemIterator children(&item); CProjectItem* const child = children.Next();) {
        const LibraryItem* const last = member->GetChildren().empty() ? nullptr : member->GetChildren().back().get();
        if (const MgErr err = CreateItemsFromProjectItem(*member, *child, last)) return err;
    }
    return kErrNone;
}

// Moves the item's entry to the right place of the right library. The old library gives up the item only when the new
// one has accepted it; after an error nothing changes, and MoveItem puts the item back. Does nothing while a library
// itself is making its items.
void CProjectItem::UpdateLibraryMembership() {
    CProjItemLibrary* const owner = AsLibraryItem(GetLibraryAround(LibraryOf::kAny));
    if (owner && !owner->IsNotSuspended()) return;
    LibraryItem* const folder = GetFolderOf(m_parent);
    LibraryItem* const member = GetLibraryMembership();
    if (!folder && !member) return;
    const LibrarySyncGuard guard(*m_project);
    const AutoCloseOperation closing;
    const CProjectItem* const previous = GetPreviousSibling();
    const LibraryItem* const after = previous ? previous->GetLibraryMembership() : nullptr;
    if (folder && member && &folder->library == &member->library) {
        member->MoveTo(*folder, after);
        UpdateLinkObjNames();  // names of variables contain those of their function blocks
        folder->library.ItemsChanged();
        return;
    }
    const LibAttrData attributes = CaptureLibAttrData(*this);
    MgErr err = owner && !folder ? MgErr{kErrBadArg} : MgErr{kErrNone};
    if (folder) err = TryMgErr([&] { return CreateItemsFromProjectItem(*folder, *this, after); });
    if (err) {
        DbgMsg(kDWarnInternal) << "Error(" << err << ") from AddFromProjItemRecursive";
        if (CProjectServerSite* const site = GetServerSite()) site->RecordError(err);
        LibraryItem* const made = GetLibraryMembership();
        RestoreMembership(*this, attributes);
        if (made && made != member) made->library.DeleteItem(*made);
        return;
    }
    if (member) {
        QXLibrary& old = member->library;
        if (!folder) ForgetMembership(*this);
        old.DeleteItem(*member);
        old.ItemsChanged();
    }
    RestoreLibAttrData(*this, attributes);
    if (folder) folder->library.ItemsChanged();
    UpdateLinkObjNames();
    if (GetLinkRef() && !GetLinkTarget(*this)) {  // the item's name within the new library differs
        DetachLinkObj(*this);
        EnsureLinkObj(*this);
    }
}

int LibrariesStay::s_count = 0;

MemberRemoval::MemberRemoval(CProjectItem& item) {
    LibraryItem* const member = item.GetLibraryMembership();
    const CProject* const project = item.GetProject();
    if (!member || LibrariesStay::IsSo() || GetAppQuitState() || project->TestProjectFlags(kProjectCloses)) return;
    if (member->library.image || item.IsUnderDependencies(true)) return;  // the item wasn't put there by a user
    const CProjItemLibrary* const shown = AsLibraryItem(item.GetLibraryAround(LibraryOf::kAny));
    if (!shown || !shown->IsNotSuspended()) return;
    m_member = member->GetLife();
    ForgetMembership(item);
}
MemberRemoval::~MemberRemoval() {
    LibraryItem* const member = m_member ? *m_member : nullptr;
    if (!member) return;
    const AutoCloseOperation closing;
    QXLibrary& library = member->library;
    library.DeleteItem(*member);
    TryMgErr([&] { library.ItemsChanged(); });
}
