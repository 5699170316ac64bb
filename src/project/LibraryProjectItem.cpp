/*
 * Keeps the project items of libraries, and of VIs with hidden libraries, in step with the
 * libraries in memory. An item loads its library, connects to it so that it isn't purged, and then
 * makes items for its members. When the link target changes, the item can drop the old library and
 * queue its GUID, and a posted event connects it anew. Updates requested through the project can
 * be held back and run later in rounds. Loading and updating may delete the very item at work, so
 * its life pointer is taken first and tested before its fields are used again.
 */
#include "project/LibraryProjectItem.h"

#include <algorithm>
#include <utility>

#include "libraries/Above.h"
#include "libraries/LibraryLoading.h"
#include "libraries/QXLibrary.h"
#include "linker/CloseOperation.h"
#include "linker/LinkRef.h"
#include "linker/LoadState.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "project/DeferAddSpecialDependencies.h"
#include "project/IProject.h"
#include "project/Project.h"
#include "project/ProjectItemLinks.h"
#include "project/ProjectItemNotify.h"
#include "saveload/VIFileInfo.h"
#include "vi/AutoFlag.h"
#include "vi/VI.h"
#include "windows/EventQueue.h"

CProjectItem* CProjItemLibrary::GetLibraryItem(LibraryOf kind) {
    return kind == LibraryOf::kHiddenOfVI ? nullptr : this;
}
LinkObj* CProjItemLibrary::GetLibraryLinkObj(LibraryOf kind) {
    return kind == LibraryOf::kHiddenOfVI ? nullptr : GetLinkTarget(*this);
}
// Accepts null, for which the cast gives null. The cast also succeeds for items of VIs, which
// share the connecting code, so IsLibraryRoot has the last word.
CProjItemLibrary* AsLibraryItem(CProjectItem* item) {
    auto* const library = dynamic_cast<CProjItemLibrary*>(item);
    return library && library->IsLibraryRoot(LibraryOf::kAny) ? library : nullptr;
}

// Connecting items with libraries in memory.

CProjItemLibrary::~CProjItemLibrary() {
    ConnectToLibrary(nullptr);
}
// The life pointer is shared with the library's root and holds null once that is gone, so a
// library closed elsewhere reads as not connected.
QXLibrary* CProjItemLibrary::GetConnectedLibrary() const {
    return m_library && *m_library ? &(*m_library)->library : nullptr;
}
void CProjItemLibrary::ConnectToLibrary(QXLibrary* library) {
    QXLibrary* const old = GetConnectedLibrary();
    // Without this return, connecting the same library twice would leave it purgeable, since the
    // old one is released last.
    if (library == old) return;
    if (library) library->SetPurgeability(false);
    m_library = library ? library->root.GetLife() : nullptr;
    if (!old) return;
    old->SetPurgeability(true);
    if (old->isHidden) RequestDeferredClose(*old);  // a hidden library has no other users
}

MgErr CProjItemLibrary::LoadAndConnectLibrary() {
    const PathRef path = GetResolvedPath();
    if (!path.IsOfRootKind(PathRef::kAbsolute)) return kErrBadArg;
    MgErr err = kErrNone;
    const LinkIdentity identity = GetLinkIdentity();
    const std::shared_ptr<CProjectItem*> life = GetLife();
    {
        const LoadStateScope load(identity);  // usually the project's own load state
        const AutoFlag<uint64_t, LoadState*> asksNobody(&load.Get(), kLoadQuietly | kLoadSearchesNot);
        // While this is set, ConnectLater ignores changes of the link target that the load itself
        // causes; the connection is made below.
        m_isLoading = true;
        err = TryMgErr([&] {
            MgErr failed = kErrNone;
            LoadQXLibraryFile(&failed, identity, load.Get());
            return failed;
        });
    }
    if (!*life) return err;
    m_isLoading = false;
    if (err) return err;
    EnsureLinkObj(*this);
    ConnectToLibrary(dynamic_cast<QXLibrary*>(GetLinkTarget(*this)));
    PopulateFromLibrary();
    return kErrNone;
}

// A library that is added to an open project is loaded at once. While a project opens, its libraries wait until all its
// items are there.
void CProjItemLibrary::CreationComplete() {
    const std::shared_ptr<CProjectItem*> life = GetLife();
    CProjectItem::CreationComplete();
    if (!*life || GetProject()->IsLoading() || !GetProjectLinkObj() || TestFlags(kItemIsDuplicate)) return;
    if (const MgErr err = LoadAndConnectLibrary())
        DbgMsg(kDWarnInternal) << "A library of the project stays closed: " << err;
}

// Libraries that have come back into memory, after having been closed, are connected with their items a little later.
static std::vector<QXGuidType>& gLibrariesToConnect = *new std::vector<QXGuidType>;
static void ConnectLibraries(uint64_t, uint64_t, uint64_t, uint64_t) {
    // Taking the whole list first lets items queue anew during the loop without disturbing it. The
    // list holds GUIDs, not pointers, because an item may be gone when the event runs.
    for (const QXGuidType& id : std::exchange(gLibrariesToConnect, {})) {
        auto* const item = dynamic_cast<CProjItemLibrary*>(FindProjectItemByGUID(id));
        if (item && !item->GetConnectedLibrary()) item->ConnectAgain();
    }
}
void CProjItemLibrary::ConnectLater() const {
    if (m_isLoading || GetProject()->IsLoading()) return;
    gLibrariesToConnect.push_back(GetGUID());
    PostUserProcEvent(ConnectLibraries, 0, 0, 0, 0, true);
}
void CProjItemLibrary::ConnectAgain() {
    if (GetLinkTarget(*this)) LoadAndConnectLibrary();
}
void CProjItemLibrary::LinkTargetChanged() {
    const LinkObj* const target = GetLinkTarget(*this);
    if (target != GetConnectedLibrary()) ConnectToLibrary(nullptr);
    if (target && !GetConnectedLibrary()) ConnectLater();
}

// Hidden libraries of VIs.

CProjectItem* CProjItemVI::GetLibraryItem(LibraryOf kind) {
    return IsLibraryRoot(kind) ? this : CProjectItem::GetLibraryItem(kind);
}
LinkObj* CProjItemVI::GetLibraryLinkObj(LibraryOf kind) {
    return IsLibraryRoot(kind) ? GetConnectedLibrary() : CProjectItem::GetLibraryLinkObj(kind);
}

static const VirtualInstrument* FindVIOf(const CProjectItem& item) {
    const LinkObj* const target = GetLinkTarget(item);
    return target ? target->GetVI() : nullptr;
}
// A VI in memory answers by its flag. Otherwise the file is read, but only for an item with
// visible children; a file that can't be read counts as having no hidden library.
static bool HasHiddenLibrary(const CProjectItem& item) {
    if (const VirtualInstrument* const vi = FindVIOf(item)) return bool(vi->flags6 & vi6HasHiddenLibrary);
    AutoDSHandle<> text;
    const AutoPath file(item.GetResolvedPath());
    return item.HasVisibleChildren() && !ReadVIHiddenLibrary(file, text.Var()) && text.Get();
}

MgErr CProjItemVI::LoadAndConnectLibrary() {
    MgErr err = kErrNone;
    QXLibrary* library = nullptr;
    const LinkObj* const target = GetLinkTarget(*this);
    const LinkIdentity identity = target ? target->GetIdentity() : GetLinkIdentity();
    const std::shared_ptr<CProjectItem*> life = GetLife();
    {
        const LoadStateScope load(identity);
        library = LoadHiddenLibrary(&err, identity, load.Get());
    }
    if (!*life) return err;
    // An error leaves open whether the VI has a library, so the flag is set then too; only a load
    // that succeeds and finds none clears it.
    m_hasLibrary = err || library;
    if (!library) return err;
    ConnectToLibrary(library);
    PopulateFromLibrary();
    return kErrNone;
}

// Connects the VI's hidden library at once in an open project: items below the VI get their settings from it.
void CProjItemVI::CreationComplete() {
    const std::shared_ptr<CProjectItem*> life = GetLife();
    CProjectItem::CreationComplete();
    if (!*life || !GetLinkRef() || TestFlags(kItemIsDuplicate | kItemIsRefused)) return;
    m_hasLibrary = HasHiddenLibrary(*this);
    if (m_hasLibrary && !GetProject()->IsLoading()) ConnectAgain();
}

void CProjItemVI::LinkTargetChanged() {
    const VirtualInstrument* const vi = FindVIOf(*this);
    const bool isElsewhere = GetConnectedLibrary() && !GetLinkRef();  // the item stands for another file now
    if (isElsewhere) {
        // The variables still need the old library until they are removed.
        GetConnectedLibrary()->SetFlags(kLinkObjNeverMatches);
        ConnectToLibrary(nullptr);
    }
    // Tested after the disconnecting above, so that a VI that replaces another and has its own
    // hidden library counts as new. A false result doesn't clear m_hasLibrary;
    // LoadAndConnectLibrary does that.
    const bool isNew = vi && vi->flags6 & vi6HasHiddenLibrary && !GetConnectedLibrary();
    m_hasLibrary |= isNew;
    // An item that lost its library is queued even if the new VI has none: ConnectAgain then finds
    // no library and deletes the items left below.
    if (isElsewhere || isNew) ConnectLater();
}
void CProjItemVI::ConnectAgain() {
    const std::shared_ptr<CProjectItem*> life = GetLife();
    const MgErr err = LoadAndConnectLibrary();
    if (err) DbgMsg(kDWarnInternal) << "The variables of a VI aren't shown: " << err;
    // The items below are deleted only when the load succeeded and showed that there is no
    // library; after an error they stay.
    if (err || !*life || GetConnectedLibrary()) return;
    std::vector<std::shared_ptr<CProjectItem*>> stale;
    for (ProjectItemIterator all(this, true); const CProjectItem* const child = all.Next();)
        stale.push_back(child->GetLife());
    for (const std::shared_ptr<CProjectItem*>& child : stale)
        if (*child) (*child)->DeleteItem();
}

// Making items for the members of libraries. This doesn't mark the project as changed.

bool CProjItemLibrary::PopulateFromLibrary() {
    QXLibrary* const library = GetConnectedLibrary();
    // m_isPopulating stops a nested call for the same item while its children are being made. The
    // result tells whether an update was tried, not whether it succeeded: true is returned after
    // an error as well.
    if (!library || m_isPopulating || !GetProject()->GetDocument() || TestFlags(kItemIsRefused)) return false;
    const DeferAddSpecialDependencies defers(GetProject(), GetProjectImpl(), false);
    const LibrarySyncGuard guard(*GetProject());
    const CProject::DirtyScope unchanged(*GetProject());
    const NotifySuppression quiet(*this);
    const std::shared_ptr<CProjectItem*> life = GetLife();
    m_isPopulating = true;
    const MgErr err = TryMgErr([&] { SynchronizeWithLibrary(*this, *library); });
    if (*life) m_isPopulating = false;
    if (err) DbgMsg(kDWarnInternal) << "A library isn't shown whole: " << err;
    return true;
}

// Several items can show one library, and updating one may delete another, so their lives are
// collected first. Going through the project respects its holds.
void ShowLibraryItems(QXLibrary& library) {
    std::vector<std::shared_ptr<CProjectItem*>> lives;
    for (const CProjectItem* const item : FindItemsOfLinkObj(library)) lives.push_back(item->GetLife());
    for (const std::shared_ptr<CProjectItem*>& life : lives)
        if (*life) (*life)->GetProject()->UpdateLibraryItem(**life);
}

void CProject::UpdateLibraryItem(CProjectItem& item) {
    if (!m_libraryHolds) {
        if (CProjItemLibrary* const library = AsLibraryItem(&item)) library->PopulateFromLibrary();
    } else if (std::ranges::none_of(m_pendingLibraries,
                                    [&](const QXGuidType& id) { return QXGuidEqual(id, item.GetGUID()); })) {
        m_pendingLibraries.push_back(item.GetGUID());
    }
}
void CProject::SuspendLibraryItemUpdates(bool on) {
    // Holds nest: after two suspensions the first release leaves a count of 1, and the second
    // reaches 0 and flushes. A surplus release is refused, since a count of -1 would pass for a
    // hold and keep updates queued.
    if (!on && !m_libraryHolds) {
        DbgMsg(kDWarnInternal) << "Invalid count";
        return;
    }
    m_libraryHolds += on ? 1 : -1;
    if (!m_libraryHolds) FlushLibraryItemUpdates();
}
// An update may cause others; the number of rounds is limited, so that this ends in any case.
void CProject::FlushLibraryItemUpdates() {
    constexpr int kMostRounds = 100;
    if (m_pendingLibraries.empty() || m_updatesLibraries || TestProjectFlags(kProjectCloses)) return;
    const std::shared_ptr<CProjectItem*> life = m_life;
    m_updatesLibraries = true;
    for (int round = 0; *life && !m_pendingLibraries.empty() && round < kMostRounds; round++) {
        // Each round works on a list of its own. An update queued meanwhile under a hold waits for
        // the next round, because the flush at the end of that hold returns on m_updatesLibraries.
        // What is left after the last round stays queued for a later flush.
        const std::vector<QXGuidType> pending = std::exchange(m_pendingLibraries, {});
        for (const QXGuidType& id : pending) {
            CProjItemLibrary* const library = *life ? AsLibraryItem(FindItemByGUID(id)) : nullptr;
            if (library) library->PopulateFromLibrary();
        }
    }
    if (*life) m_updatesLibraries = false;
}

// The project opens even if a library can't be loaded; that item then has nothing below it.
void LoadAllNonConflictingLibs(CProjectItem& item) {
    const std::shared_ptr<CProjectItem*> life = item.GetLife();
    if (CProjItemLibrary* const library = AsLibraryItem(&item)) {
        // Leaves out the whole branch, nested libraries included.
        if (library->SubtreeHasDuplicate()) return;
        const MgErr err = library->LoadAndConnectLibrary();
        if (err) DbgMsg(kDWarnInternal) << "A library of the project stays closed: " << err;
    }
    if (!*life || !item.GetDataItem()) return;
    // The children are read after the load, and the walk goes on below a library that failed to
    // load.
    const CProjectDataItem::List children = item.GetDataItem()->GetChildren();
    for (const CProjectDataItem::Ref& child : *children)
        if (CProjectItem* const below = CProjectItem::FromDataItem(child.get())) LoadAllNonConflictingLibs(*below);
}
