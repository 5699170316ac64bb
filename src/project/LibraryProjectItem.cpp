#include "project/LibraryProjectItem.h"

#include <algorithm>
#include <utility>

#include "libraries/ItemTypeNames.h"
#include "libraries/LibraryLoading.h"
#include "libraries/QXLibrary.h"
#include "linker/LinkRef.h"
#include "linker/LoadState.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "project/Project.h"
#include "project/ProjectItemLinks.h"
#include "project/ProjectItemNotify.h"
#include "vi/AutoFlag.h"

CProjItemLibrary::~CProjItemLibrary() {
    HoldLibrary(false);
}

CProjectItem* CProjItemLibrary::GetLibraryItem(LibraryOf kind) {
    return kind == LibraryOf::kHiddenOfVI ? nullptr : this;
}
LinkObj* CProjItemLibrary::GetLibraryLinkObj(LibraryOf kind) {
    return kind == LibraryOf::kHiddenOfVI ? nullptr : GetLinkTarget(*this);
}

// It may have left memory by force: then there is nothing to give back.
void CProjItemLibrary::HoldLibrary(bool on) {
    LinkObj* const library = GetLinkTarget(*this);
    if (m_holdsLibrary == on) return;
    m_holdsLibrary = on && library;
    if (library) library->SetPurgeability(!on);
}

MgErr CProjItemLibrary::LoadAndConnectLibrary() {
    const PathRef path = GetResolvedPath();
    if (!path.IsOfRootKind(PathRef::kAbsolute)) return kErrBadArg;
    MgErr err = kErrNone;
    const LinkIdentity identity = GetLinkIdentity();
    const std::shared_ptr<CProjectItem*> life = GetLife();
    {
        const LoadStateScope load(identity);  // mostly that of the project
        const AutoFlag<uint64_t, LoadState*> asksNobody(&load.Get(), kLoadQuietly | kLoadSearchesNot);
        err = TryMgErr([&] {
            MgErr failed = kErrNone;
            LoadQXLibraryFile(&failed, identity, load.Get());
            return failed;
        });
    }
    if (err || !*life) return err;
    EnsureLinkObj(*this);
    HoldLibrary(true);
    PopulateFromLibrary();
    return kErrNone;
}

// The project's file stays as it is: it lists the library, and that its members.
void CProjItemLibrary::PopulateFromLibrary() {
    auto* const library = dynamic_cast<QXLibrary*>(GetLinkTarget(*this));
    const std::shared_ptr<CProjectData>& document = GetProject()->GetDocument();
    if (!library || !document) return;
    const CProject::DirtyScope unchanged(*GetProject());
    const NotifySuppression quiet(*this);
    Populate(*this, library->root);
}

void CProjItemLibrary::Populate(CProjectItem& parent, const LibraryItem& folder) {
    std::vector<CProjectItem*> present;
    for (ProjectItemIterator children(&parent, true); CProjectItem* const child = children.Next();)
        present.push_back(child);
    const std::shared_ptr<CProjectItem*> life = parent.GetLife();
    CProjectItem* previous = nullptr;
    for (const std::unique_ptr<LibraryItem>& one : folder.GetChildren()) {
        if (one->GetName().empty()) continue;
        const auto isIt = [&](const CProjectItem* child) {
            return child && child->GetName() == one->GetName() && child->IsOfType(one->type);
        };
        const auto found = std::ranges::find_if(present, isIt);
        CProjectItem* item = found == present.end() ? nullptr : std::exchange(*found, nullptr);
        if (!item) {
            const Path path = one->member ? one->member->GetIdentity().GetPath() : nullptr;
            const CProjectDataItem::Ref element =
                GetProject()->GetDocument()->CreateItem(GetItemTypeName(one->type), one->GetName());
            if (path) element->SetURL(path->ToString(PathRefFormatDisplay()));
            element->SetSaved(false);
            if (parent.GetDataItem()->AppendChild(element)) continue;
            ChildOptions options;
            options.isPlaced = false;
            item = CreateChildItem(parent, element, options);
            if (!*life || !item) return;
            item->ClearFlags(kItemIsRefused);  // the library says that it stands there
        }
        if (item->GetPreviousSibling() != previous) {
            if (previous)
                previous->GetDataItem()->InsertAfter(item->GetDataItem());
            else if (CProjectItem* const first = parent.GetFirstChild(); first && first != item)
                first->GetDataItem()->InsertBefore(item->GetDataItem());
        }
        previous = item;
        if (one->IsFolder()) Populate(*item, *one);
    }
    for (CProjectItem* const gone : present)
        if (gone) gone->DeleteItem();
}

// One that can't be loaded stays a closed item: the project opens without it.
void LoadAllNonConflictingLibs(CProjectItem& item) {
    const std::shared_ptr<CProjectItem*> life = item.GetLife();
    if (auto* const library = dynamic_cast<CProjItemLibrary*>(&item)) {
        if (library->SubtreeHasDuplicate()) return;
        const MgErr err = library->LoadAndConnectLibrary();
        if (err) DbgMsg(kDWarnInternal) << "A library of the project stays closed: " << err;
    }
    if (!*life || !item.GetDataItem()) return;
    const CProjectDataItem::List children = item.GetDataItem()->GetChildren();
    for (const CProjectDataItem::Ref& child : *children)
        if (CProjectItem* const below = CProjectItem::FromDataItem(child.get())) LoadAllNonConflictingLibs(*below);
}
