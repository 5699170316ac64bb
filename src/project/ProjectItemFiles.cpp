// The files of items: where they are, and how they are loaded.
#include "project/ProjectItemFiles.h"

#include <algorithm>
#include <optional>

#include "archives/PseudoPaths.h"
#include "context/QXContext.h"
#include "libraries/ItemTypeNames.h"
#include "libraries/QXLibrary.h"
#include "linker/FileLocator.h"
#include "linker/LinkIdentity.h"
#include "linker/LinkObj.h"
#include "linker/LinkRef.h"
#include "linker/NameClash.h"
#include "linker/VILoad.h"
#include "mgcore/DebugStream.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "project/ComObject.h"
#include "project/DeferAddSpecialDependencies.h"
#include "project/FileMonitor.h"
#include "project/IProject.h"
#include "project/LibraryProjectItem.h"
#include "project/Project.h"
#include "project/ProjectChanges.h"
#include "project/ProjectItemLinks.h"
#include "project/ProjectItemNotify.h"
#include "project/ProjectItemPropertyBag.h"
#include "project/ProjectObjectFactory.h"
#include "project/ProjectServerSite.h"
#include "project/ProjectTexts.h"
#include "project/ProjectUtils.h"
#include "project/VariableItems.h"
#include "qxrt/Errors.h"
#include "tdcore/QualifiedName.h"
#include "vi/VI.h"
#include "wuq_shared/osdep/WideStr.h"

bool HasFile(const CProjectItem& item, const PathRef& file) {
    const PathRef its = item.GetResolvedPath();
    return its.ElementName() == file.ElementName() && IsSameFile(its, file);
}

LinkIdentity LinkIdentityForName(const std::string& name) {
    QualifiedName names;
    names.Insert(name, 0);
    return LinkIdentity::Intern(names, 0, nullptr);
}

// Finding the file.

// Paths are stored in the platform's syntax: absolute, relative to the project's folder, or below a symbolic folder.
PathRef CProjectItem::GetResolvedPath() const {
    if (IsProject()) return m_project->GetPath();
    std::string url;
    if (GetURL(&url) || url.empty()) return PathRef();
    PathRef path;
    if (TryMgErr([&] { path = PathRef(url, PathRefFormatDisplay()); }) || !path.IsAPath()) return PathRef();
    if (path.IsOfRootKind(PathRef::kRelative)) {
        if (!m_project->GetPath().Depth()) return path;
        return m_project->GetPath().Parent().Append(path);
    }
    const QXContext* const context = GetItemAppContext();
    PathRef resolved = path;
    TryMgErr([&] { resolved = ResolvePseudoPath(path, context ? context->GetNumber() : 0); });
    return resolved;
}
std::string CProjectItem::GetDisplayURL() const {
    std::string url;
    if (GetURL(&url)) return {};
    if (url.starts_with("/<")) url = GetResolvedPath().ToString(PathRefFormatPlatformIndependent());
    uint32_t state = 1;
    return ReduceToContainerPath(url, &state);
}

void CProjectItem::SetURL(const PathRef& path) {
    std::string old;
    GetURL(&old);
    const bool isPath = path.IsAPath() && path.Depth();
    const std::string text = isPath ? path.ToString(PathRefFormatDisplay()) : std::string();
    if (!m_element || (text == old && !(old.empty() && isPath))) return;
    // A symbolic folder that is replaced by the real one doesn't count as a change.
    PathRef before;
    TryMgErr([&] { before = old.empty() ? PathRef() : PathRef(old, PathRefFormatDisplay()); });
    const QXContext* const context = GetItemAppContext();
    const bool isSameFile = isPath && GetPseudoPathType(before) >= 0 && GetPseudoPathType(path) < 0 &&
                            PathsEqualAfterPseudoLookup(before, path, context ? context->GetNumber() : 0);
    std::optional<CProject::DirtyScope> unchanged;
    if (isSameFile) unchanged.emplace(*m_project);
    if (!isSameFile && !IsUnderDependencies(true)) m_project->NoteChange(8);
    constexpr const char* kIsRelative = "ZD.PreserveRelativePath";
    {
        // Observers hear of the new path below, without the lock: they may wait for a thread that reads properties.
        const ChangeSuspension later(*m_element->GetDocument());
        const std::lock_guard hold(m_project->GetLock()->mutex);
        if (isPath && path.IsOfRootKind(PathRef::kRelative))
            m_element->SetBool(kIsRelative, true, true);
        else
            m_element->RemoveProperty(kIsRelative);
    }
    m_element->SetURL(text);
    unchanged.reset();
    const std::shared_ptr<CProjectItem*> life = m_life;  // observers may remove the item when its name changes
    const LinkIdentity identity = GetLinkIdentity();
    // The link leads to the former file until it is in memory, even if the new one has the same name.
    const bool showsFormer = m_linkRef && !isSameFile && !GetLinkTarget(*this) &&
                             !GetLinkRefIdentity(*m_linkRef).SameNameAndPath(identity);
    if (m_linkRef ? !IsLinkedTo(*m_linkRef, identity) || showsFormer : TestFlags(kItemIsDuplicate)) {
        DetachLinkObj(*this);
        ClearFlags(kItemIsDuplicate | kItemIsRefused);  // the flags were set for the former file
        EnsureLinkObj(*this);
        if (!*life) return;
    }
    const LibraryItem* const member = GetLibraryMembership();
    if (!m_linkRef && isPath && member && member->kind == LibraryItemKind::kFile && member->member) {
        LinkRef& ref = *member->member;  // the library lists the new file from now on
        const bool isTaken = member->library.IsNameTaken(identity, member->kind, &ref);
        const MgErr err = isTaken ? MgErr{kErrBadArg} : ref.UpdateName(identity);
        if (err)
            DbgMsg(kDWarnInternal) << "error in viserver seturl";
        else
            SetName(path.ElementName());
        if (!*life) return;
    }
    m_project->RehashItemName(*this);
    QueueProjectRescan(*m_project);
    const ProjectChangeBatch batch;
    if (!isSameFile) DeferChanges(*this, kItemHasChanged);
    NotifyChanged(NewURLChange(*this, old).Get());
}

// The name of the file's link, with the names of the libraries around the item.
LinkIdentity CProjectItem::GetLinkIdentity() const {
    if (IsOfType(kItemTypeVariable) && GetOrvel()) return GetVariableIdentity(const_cast<CProjectItem&>(*this));
    const QXContext* const context = GetItemAppContext();
    const uint64_t number = context ? context->GetNumber() : 0;
    const PathRef path = GetResolvedPath();
    const bool hasPath = path.IsAPath() && path.Depth();
    CProjectItem* const library = GetLibraryAround(LibraryOf::kReal);
    const std::string own = hasPath ? path.ElementName() : m_name;
    // The name that the file's link has, or that a library lists for a VI, may differ from the file's own one in case.
    const LinkIdentity linked = m_linkRef ? GetLinkRefIdentity(*m_linkRef) : LinkIdentity();
    const bool isLinked = m_linkRef && path.Compare(RealPath(linked), PathRef::kExact);
    const std::string known = isLinked ? linked.GetName() : library && TypeHas(kTypeIsVI) ? m_name : own;
    QualifiedName names;
    if (library) names.Assign(library->GetLinkIdentity().GetQualifiedName());
    names.Insert(IsSameNameInAnyCase(own, known) ? known : own, names.Size());
    const AutoPath file(hasPath ? path : PathRef(PathRef::kRelative));
    return LinkIdentity::Intern(names, number, hasPath ? file.Get() : nullptr);
}

VirtualInstrument* CProjectItem::Resolve(MgErr* err, uint64_t loadFlags) {
    *err = kErrBadArg;
    const PathRef path = GetResolvedPath();
    if (TestFlags(kItemIsDuplicate)) EnsureLinkObj(*this);  // nobody may use the other file any more
    if (!TypeHas(kTypeIsVI) || !path.IsOfRootKind(PathRef::kAbsolute) || TestFlags(kItemIsDuplicate)) return nullptr;
    *err = kErrNone;
    const LinkObj* const target = GetLinkTarget(*this);
    if (target && target->GetVI()) return target->GetVI();
    const DeferAddSpecialDependencies defers(m_project, GetProjectImpl(), false);
    // The link knows the file's present name: a file that has just been moved into a library may not have that
    // library's name yet.
    VirtualInstrument* const vi =
        LoadVIByIdentity(m_linkRef ? GetLinkRefIdentity(*m_linkRef) : GetLinkIdentity(), loadFlags, err);
    if (!vi || !HidesOtherFile(vi->Identity(), path)) return vi;
    *err = kErrNameIsTaken;  // a program uses another file with this name
    return nullptr;
}

// The index of link names.

struct CProjectItem::LinkNames {
    struct Entry {
        uint32_t hash;  // entries are sorted by hash; those with the same hash are in the order of the tree
        LinkIdentity identity;
        std::shared_ptr<CProjectItem*> item;
    };
    std::vector<Entry> entries;
    void Add(const CProjectItem& parent) {
        for (ProjectItemIterator children(&parent); const CProjectItem* const child = children.Next();) {
            LinkIdentity identity = child->GetLinkIdentity();
            entries.push_back({identity.GetWideHash(), std::move(identity), child->m_life});
            Add(*child);
        }
    }
};
void CProjectItem::BuildLinkNameIndex() {
    m_linkNames = std::make_shared<LinkNames>();
    m_linkNames->Add(*this);
    std::ranges::stable_sort(m_linkNames->entries, {}, &LinkNames::Entry::hash);
}
CProjectItem* CProjectItem::FindItemByLinkName(const LinkIdentity& identity) const {
    if (!m_linkNames) return nullptr;
    const auto sameHash =
        std::ranges::equal_range(m_linkNames->entries, identity.GetWideHash(), {}, &LinkNames::Entry::hash);
    for (const LinkNames::Entry& entry : sameHash)
        if (*entry.item && entry.identity.Matches(identity)) return *entry.item;
    return nullptr;
}

// Adding items.

// Asks the providers whether a new item of the type may be added there with this name and file.
static bool ProvidersAllowAdd(CProjectItem& parent, const QXGuidType& type, const std::string& name,
                              const std::string& path) {
    CProjectServerSite* const site = parent.GetServerSite();
    InterfaceRef<IqxProjectItem> wrapper;
    if (!site || CProjectItem::GetWrapper(&parent, wrapper.Var())) return true;
    const InterfaceRef<IqxChildValidator> validator(
        QueryFor<IqxChildValidator>(static_cast<IpzServerSite*>(site), kIqxChildValidatorId));
    if (!validator) return true;
    if (validator->CanAddChildOfType(0, type, wrapper.Get())) return false;
    WideStrHolder wideName, widePath;
    wideName.Attach(NewWideStr(name), true);
    widePath.Attach(NewWideStr(path), true);
    return !validator->ValidateNewItem(wideName.Get(), type, wrapper.Get(), widePath.Get());
}
// The error that the providers or the library have recorded for the refused item.
static MgErr WhyRefused(CProjectServerSite* site) {
    uint32_t why = 0;
    if (site) site->GetRecordedError(&why);
    return why ? static_cast<MgErr>(why) : MgErr{kErrBadArg};
}

MgErr CProjectItem::AddItem(const QXGuidType& type, const std::string& wantedName, const PathRef& path,
                            CProjectItem** out, InsertAt place, CProjectItem* reference) {
    *out = nullptr;
    const DeferAddSpecialDependencies defers(m_project, GetProjectImpl(), false);
    const bool hasPath = path.IsAPath() && path.Depth();
    const std::string name = wantedName.empty() && hasPath ? path.ElementName() : wantedName;
    const std::string url = hasPath ? path.ToString(PathRefFormatDisplay()) : std::string();
    CProjectServerSite* const projectSite = GetServerSite();
    if (projectSite) projectSite->RecordError(kErrNone);
    if (!m_element || !ProvidersAllowAdd(*this, type, name, url)) return WhyRefused(projectSite);

    // When a file becomes one of the project's own, it is no longer listed as a dependency.
    CProject::Wanted wanted;
    wanted.parent = GetDependenciesItem();
    const bool isFile = CTypeAttributes::Has(type, kTypeIsFile) || QXGuidEqual(type, kItemTypeDocument);
    if (hasPath && wanted.parent && !IsUnderDependencies(true) && isFile) {
        wanted.path = path;
        wanted.type = &type;
        wanted.withDependencies = true;
        if (CProjectItem* const existing = m_project->FindExistingProjectItem(wanted)) {
            *out = existing->MoveItem(place, reference, this);
            return *out ? kErrNone : MgErr{kErrBadArg};
        }
    }

    const std::shared_ptr<CProjectData>& document = m_project->GetDocument();
    const CProjectDataItem::Ref element = document->CreateItem(GetItemTypeName(type), name);
    if (!element || m_element->AppendChild(element)) return kErrNoMemory;
    if (hasPath) {
        if (path.IsOfRootKind(PathRef::kRelative)) element->SetBool("ZD.PreserveRelativePath", true, true);
        element->SetURL(url);
    }
    ChildOptions options;
    options.place = place;
    options.reference = reference;
    CProjectItem* const item = CreateChildItem(*this, element, options);
    if (item && item->TestFlags(kItemIsRefused)) {
        CProjectServerSite* const site = item->GetServerSite();
        item->Destroy();
        if (site) site->RecordError(kErrFileIsInTarget);
        return kErrFileIsInTarget;
    }
    if (!item) return kErrBadArg;
    const std::shared_ptr<CProjectItem*> life = item->m_life;
    // Observers of the new item may have removed this one.
    if (item->m_parent && !item->m_project->IsLoading() && !IsListedWhereItStands(*item)) {
        const MgErr why = WhyRefused(item->GetServerSite());
        item->DeleteItem();
        return why;
    }
    {
        const ProjectChangeBatch batch;
        DeferChanges(*item, kItemWasAdded);
    }
    *out = *life;
    return *out ? kErrNone : MgErr{kErrBadArg};
}

MgErr CProjectItem::AddItemForPath(const PathRef& path, CProjectItem** out, InsertAt place, CProjectItem* reference) {
    *out = nullptr;
    ItemDescription item;
    PathRef file(path);
    if (GetItemNameAndType(*this, &file, &item)) return kErrBadArg;
    return AddItem(item.type, item.name, file, out, place, reference);
}
