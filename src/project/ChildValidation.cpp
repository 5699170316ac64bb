/*
 * Answers whether an item may stand below a given parent, as a refusal code that is 0 when the
 * place is allowed. ValidateNewChild judges an item that doesn't exist yet by its type, name and
 * path, while ValidateChild judges an existing one and looks at files and libraries in full only
 * when kChildIsPlaced is set. Both run their tests in order and return the first refusal, so the
 * order decides which reason the user sees. They meet in CheckFilePathConflict, which asks the
 * project for items with the same file or name. Clashes with a library are sought twice, among its
 * items in the tree and in the library in memory.
 */
#include "project/ChildValidation.h"

#include <algorithm>

#include "context/QXContext.h"
#include "libraries/LibraryClash.h"
#include "libraries/LibraryLoading.h"
#include "libraries/ProjectData.h"
#include "libraries/QXLibrary.h"
#include "linker/LinkIdentity.h"
#include "linker/LinkObj.h"
#include "linker/LinkRef.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "project/LibraryProjectItem.h"
#include "project/Project.h"
#include "project/ProjectItemFiles.h"
#include "project/ProjectUtils.h"
#include "variable/VariableManager.h"
#include "vi/AutoFlag.h"

static bool IsSame(const QXGuidType& a, const QXGuidType& b) {
    return QXGuidEqual(a, b);
}
static bool IsLibraryType(const QXGuidType& type) {
    return CTypeAttributes::Has(type, kTypeIsLibrary);
}
static bool IsVIType(const QXGuidType& type) {
    return CTypeAttributes::Has(type, kTypeIsVI);
}
static bool IsNull(const QXGuidType& type) {
    return IsSame(type, *QXGuidNull());
}

static bool IsForLibrary(const CProject& project) {
    return project.TestProjectFlags(kProjectTakesLibrary) || project.GetLibraryOnlyItem();
}

// Below anything but a project or a target folder, only the first two tests count. Directly below
// a target folder, a type needs kTypeStandsAnywhere. Directly below a project it needs that too,
// unless the project is for a library and the type is a library: there a library is accepted, but
// a VI type without the flag is refused.
bool IsChildPlacementRefused(CProjectItem& parent, const QXGuidType& type) {
    if (!parent.TypeShowsChildren()) return true;
    if (IsSame(type, kItemTypeVariable) && parent.TypeHas(kTypeIsVI)) return true;
    const bool isTargetFolder = parent.IsOfType(kItemTypeTargetFolder);
    if ((!parent.IsProject() && !isTargetFolder) || CTypeAttributes::Has(type, kTypeStandsAnywhere)) return false;
    return isTargetFolder || !IsForLibrary(*parent.GetProject()) || !IsLibraryType(type);
}

bool IsTargetFolderMisplaced(const QXGuidType& type, CProjectItem& parent) {
    // A project type is misplaced below every parent, which is why ValidateChild has to exempt
    // items that are projects.
    if (IsSame(type, kItemTypeProject)) return true;
    return IsSame(type, kItemTypeTargetFolder) && !parent.IsOfType(kItemTypeTargetFolder) &&
           !parent.IsOfType(kItemTypeProject);
}

// The item itself, or the nearest one above it, that has the type.
static CProjectItem* FindOwner(CProjectItem* item, const QXGuidType& type) {
    while (item && !item->IsOfType(type)) item = item->GetParent();
    return item;
}

// The search starts with the item itself, so a library is its own library. Comparing the results
// for a library and for the parent it moves to therefore gives a difference even when both stand
// in the same outer library.
static CProjectItem* FindLibrary(CProjectItem* item) {
    while (item && !item->TypeHas(kTypeIsLibrary)) item = item->GetParent();
    return item;
}

static bool HasChildLike(CProjectItem& parent, const CProjectItem* skipped, const std::string& name,
                         const QXGuidType& type) {
    // Looks at direct children only, so two folders "Tests" below different parents don't clash.
    // The skipped item lets a moved or renamed item pass its own entry.
    for (ProjectItemIterator children(&parent, true); CProjectItem* const child = children.Next();)
        if (child != skipped && child->IsOfType(type) && child->GetName() == name) return true;
    return false;
}

static bool ContainsLibrary(CProjectItem& item) {
    if (item.TypeHas(kTypeIsLibrary)) return true;
    for (ProjectItemIterator children(&item, true); CProjectItem* const child = children.Next();)
        if (ContainsLibrary(*child)) return true;
    return false;
}

// The private data of a class is a member with the class's own name.
static bool IsNameOfClassData(CProjectItem& parent, const std::string& name) {
    // The parent may be the class itself or a folder at any depth in it, but the private data is
    // sought among the direct children of the class.
    CProjectItem* const owner = FindOwner(&parent, kItemTypeClass);
    return owner && HasChildLike(*owner, nullptr, name, kItemTypeClassPrivateData);
}

// Whether the library has such a member. Members of libraries within it don't count.
static bool HasMember(CProjectItem& library, const std::string& name, uint32_t kind, const CProjectItem* skipped) {
    for (ProjectItemIterator children(&library, true); CProjectItem* const child = children.Next();) {
        // Names clash only within one file kind. Private data is left out because
        // IsNameOfClassData reports it with a refusal of its own.
        if (child != skipped && !child->IsClassPrivateData() && child->GetName() == name &&
            FileKindForType(child->GetTypeGUID()) == kind)
            return true;
        // An inner library is compared by its own name above, but not entered: its members have
        // names of their own.
        if (!child->TypeHas(kTypeIsLibrary) && HasMember(*child, name, kind, skipped)) return true;
    }
    return false;
}
static bool LibraryHas(CProjectItem& parent, const std::string& name, const QXGuidType& type,
                       const CProjectItem* skipped) {
    CProjectItem* const library = FindLibrary(&parent);
    // A kind of 0 means the type has no file kind to compare, so nothing clashes. The same holds
    // for a parent outside a library.
    const uint32_t kind = FileKindForType(type);
    return library && kind && HasMember(*library, name, kind, skipped);
}

// Whether the name clashes with anything of the library in memory, shown in the project or not.
static bool ClashesInLibrary(CProjectItem& parent, const LinkIdentity& item, const QXGuidType& type) {
    // Unlike LibraryHas, this asks the connected library instead of the tree. Without a connected
    // library there is nothing to ask, and the answer is no.
    const CProjItemLibrary* const owner = AsLibraryItem(FindLibrary(&parent));
    const QXLibrary* const library = owner ? owner->GetConnectedLibrary() : nullptr;
    const uint32_t kind = FileKindForType(type);
    return library && kind && !item.IsNull() && WouldClashIn(*library, item, kind);
}

struct WantedChild {
    // The first three members are references, so what they name must outlive the struct. A
    // temporary given in braces lives as long as a named struct does; a constructor would end
    // that.
    const QXGuidType& type;
    const std::string& name;
    const PathRef& path;
    CProjectItem* item;  // the item that is moved; null for a new one
    // False for a move within the same target and project, which can't bring a file into the
    // target that wasn't there.
    bool checksDependencies;
};
static bool HasPath(const PathRef& path) {
    return path.IsAPath() && path.Depth();
}

static ChildRefusal CheckFilePathConflict(CProjectItem& parent, const WantedChild& wanted) {
    const QXGuidType& type = wanted.type;
    CProject& project = *parent.GetProject();
    // A moved item must not clash with itself. If it comes from another target nothing is skipped,
    // and whatever the search finds in the new target is a real clash.
    CProjectItem* skipped = wanted.item && wanted.item->GetTarget() == parent.GetTarget() ? wanted.item : nullptr;
    if (HasPath(wanted.path) && wanted.path.Compare(project.GetPath(), PathRef::kExact)) return kChildFileIsUsed;
    const bool isLibrary = IsLibraryType(type), isVI = IsVIType(type);
    // Folders and other containers, links and help items aren't searched for by file; where their
    // names matter, HasChildLike compares them. VIs and libraries go on, even if their types show
    // children.
    if ((!isVI && !isLibrary && CTypeAttributes::Has(type, kTypeShowsChildren)) || IsSame(type, kItemTypeHyperlink) ||
        IsSame(type, kItemTypeHelpItem) || IsSame(type, kItemTypeLibraryData))
        return kChildAllowed;

    CProject::Wanted file;
    file.type = &type;
    file.name = wanted.name;
    file.skipped = skipped;
    // Only an absolute path takes part in this search. With any other path the record carries just
    // the type and the name.
    const bool isAbsolute = HasPath(wanted.path) && wanted.path.IsOfRootKind(PathRef::kAbsolute);
    if (isAbsolute) file.path = wanted.path;
    if (wanted.checksDependencies && (isVI || isLibrary || isAbsolute)) {
        file.parent = &parent;
        file.insideLibraries = file.inScope = true;
        if (project.FindExistingProjectItem(file)) return kChildFileIsUsed;
        // The second search uses the same record on the dependencies. A match there refuses the
        // item only if the parent is itself in a library below the dependencies. Otherwise it
        // becomes the skipped item, so that the search by name further down doesn't take the
        // dependency for a duplicate.
        file.parent = parent.GetDependenciesItem();
        file.inScope = false;
        file.withDependencies = true;
        CProjectItem* const found = file.parent ? project.FindExistingProjectItem(file) : nullptr;
        if (found && FindLibrary(&parent) && parent.IsUnderDependencies(true)) return kChildFileIsUsed;
        if (!skipped) skipped = found;
    }
    // VIs, libraries and documents are done here. One that moves within its target has therefore
    // passed without a search, since checksDependencies is false for it.
    if (isVI || isLibrary || IsSame(type, kItemTypeDocument)) return kChildAllowed;
    CProject::Wanted same;
    same.type = &type;
    same.name = wanted.name;
    same.path = wanted.path;
    same.parent = &parent;
    same.skipped = skipped;
    same.insideLibraries = same.withDependencies = same.inScope = true;
    same.namesOnly = IsSame(type, kItemTypeDependencyItem) || IsSame(type, kItemTypePaletteMenu);
    return project.FindExistingProjectItem(same) ? kChildExists : kChildAllowed;
}

// Whether something with this name is in memory and has never been saved.
static bool IsUnsavedItem(CProjectItem& parent, const std::string& name, uint32_t kind) {
    const QXContext* const context = parent.GetItemAppContext();
    const LinkIdentity identity = LinkIdentityForName(name).WithContext(context ? context->GetNumber() : 0);
    const LinkObj* const found = FindMatchingLinkObj(identity, kind, false);
    // An object with a path has been saved, so a bare name isn't enough to stand for it.
    return found && !found->GetIdentity().GetPath();
}

static MgErr CheckVariable(LibraryItem& item) {
    using namespace zd::variable;
    return VariableManager::Instance().ValidateAttributes(PropertyBagToVariable(*item.GetBag()));
}

// Checks the shared variables of a library and of the libraries in it, each library once. An inner library whose file
// is missing is skipped; one that can't be loaded is an error.
static MgErr CheckLibraryVariables(QXLibrary& library, LoadState& load, std::vector<const QXLibrary*>* checked);
// Calls CheckLibraryVariables for inner libraries, which calls this again for their items. The
// first error ends the whole walk.
static MgErr CheckVariablesBelow(const LibraryItem& folder, LoadState& load, std::vector<const QXLibrary*>* checked) {
    for (const std::unique_ptr<LibraryItem>& item : folder.GetChildren()) {
        MgErr err = kErrNone;
        if (item->IsFolder()) {
            err = CheckVariablesBelow(*item, load, checked);
        } else if (item->kind == LibraryItemKind::kLibrary && item->member) {
            QXLibrary* const inner = LoadQXLibraryFile(&err, item->member->GetIdentity(), load);
            if (err == kErrNotFound) continue;
            // A load that reports no error but gives no library counts as a failure too.
            if (!err) err = inner ? CheckLibraryVariables(*inner, load, checked) : kErrBadArg;
        } else if (item->kind == LibraryItemKind::kVariable && IsSame(item->type, kItemTypeVariable)) {
            err = CheckVariable(*item);
        }
        if (err) return err;
    }
    return kErrNone;
}
static MgErr CheckLibraryVariables(QXLibrary& library, LoadState& load, std::vector<const QXLibrary*>* checked) {
    // The library is noted before its items are visited, so libraries that contain each other end
    // the recursion: for A, B, A the second A returns at once.
    if (std::ranges::find(*checked, &library) != checked->end()) return kErrNone;
    checked->push_back(&library);
    // Inner libraries are loaded while this one's items are being walked, so it must not be purged
    // meanwhile. The error is kept in a variable because an early return would leave the library
    // unpurgeable.
    library.SetPurgeability(false);
    const MgErr err = TryMgErr([&] { return CheckVariablesBelow(library.root, load, checked); });
    library.SetPurgeability(true);
    return err;
}

// Whether the library at the path has invalid variables. A library that can't be loaded may stand in a project all the
// same.
static bool HasBadVariables(CProjectItem& parent, const PathRef& path) {
    const QXContext* const context = parent.GetItemAppContext();
    const uint64_t number = context ? context->GetNumber() : 0;
    const AutoPath file(path);
    const LoadStateScope load(LinkIdentity::InitFromPath(file, number));
    // The inner libraries are loaded with the same load state, so the flags hold for them as well.
    const AutoFlag<uint64_t, LoadState*> asksNobody(&load.Get(), kLoadQuietly | kLoadSearchesNot);
    QXLibrary* library = nullptr;
    const MgErr err = TryMgErr([&] {
        MgErr failed = kErrNone;
        library = LoadQXLibraryFromPath(&failed, file, number, load.Get());
        return failed;
    });
    std::vector<const QXLibrary*> checked;
    // A failed load, a missing library and valid variables all give false, and what was loaded
    // stays as it is. Unused libraries are closed only on a refusal.
    if (err || !library || !CheckLibraryVariables(*library, load.Get(), &checked)) return false;
    CloseUnusedLibraries();
    return true;
}

ChildRefusal ValidateNewChild(CProjectItem& parent, const QXGuidType& type, const std::string& name,
                              const PathRef& path) {
    const bool hasPath = HasPath(path);
    // With a path, the name must be empty or equal to the path's last element: for "Main.vi" the
    // name "Main" is refused.
    if (hasPath && !name.empty() && name != path.ElementName()) return kChildRefused;
    if (IsTargetFolderMisplaced(type, parent)) return kChildRefused;
    if (IsSame(type, kItemTypeDAzav) && FindOwner(&parent, kItemTypeDependencies)) return kChildRefused;
    const bool isVI = IsVIType(type), isLibrary = IsLibraryType(type);
    if (isLibrary && FindOwner(&parent, kItemTypeClass)) return kLibraryInClass;
    if (IsSame(type, kItemTypePackedLibrary) && parent.TypeHas(kTypeIsLibrary)) return kPackedLibraryInLibrary;
    if (isVI || isLibrary) {
        // Without a path, a VI or library must be in memory and unsaved. An empty name passes this
        // test.
        if (!hasPath && !name.empty() && !IsUnsavedItem(parent, name, FileKindForType(type))) return kChildWithoutFile;
        // The name may be empty when there is a path, so the path's last element is used for the
        // comparisons that follow.
        const std::string& itsName = hasPath ? path.ElementName() : name;
        if (LibraryHas(parent, itsName, type, nullptr)) return kChildIsInLibrary;
        const LinkIdentity identity =
            hasPath ? LinkIdentity::InitFromPath(AutoPath(path), 0) : LinkIdentityForName(itsName);
        if (ClashesInLibrary(parent, identity, type)) return kChildIsInLibrary;
        if (isVI && IsNameOfClassData(parent, itsName)) return kChildIsClassData;
        // This test comes last among those for VIs and libraries because it may load the file and
        // all libraries within it.
        if (isLibrary && hasPath && HasBadVariables(parent, path)) return kChildVariablesRefused;
    }
    const bool isContainer = CTypeAttributes::Has(type, kTypeShowsChildren) && !isLibrary && !isVI;
    if (isContainer && name.empty()) return kChildRefused;
    if (IsNull(type)) return kChildAllowed;
    // kChildAllowed is 0, so the condition holds for refusals only. A new item has no entry to
    // skip.
    if (const ChildRefusal refused = CheckFilePathConflict(parent, {type, name, path, nullptr, true})) return refused;
    // CheckFilePathConflict lets these types through without comparing names, so their siblings
    // are checked here.
    const bool isNamed = isContainer || IsSame(type, kItemTypeHyperlink) || IsSame(type, kItemTypeHelpItem);
    return isNamed && HasChildLike(parent, nullptr, name, type) ? kChildExists : kChildAllowed;
}

// Only folders are entered. The members of a moved library aren't checked one by one against the
// new place.
static ChildRefusal CheckFolderContents(CProjectItem& parent, CProjectItem& item, uint32_t flags) {
    if (!item.IsFolder()) return kChildAllowed;
    for (ProjectItemIterator children(&item, true); CProjectItem* const child = children.Next();) {
        // The original of a copied child stays where it is and counts as a clash; a moved child is
        // its own entry and is skipped.
        CProjectItem* const moved = flags & kChildIsCopied ? nullptr : child;
        const WantedChild wanted = {child->GetTypeGUID(), child->GetName(), child->GetResolvedPath(), moved, true};
        if (const ChildRefusal refused = CheckFilePathConflict(parent, wanted)) return refused;
        if (const ChildRefusal refused = CheckFolderContents(parent, *child, flags)) return refused;
    }
    return kChildAllowed;
}

static bool MayJoinLibrary(CProjectItem& parent, CProjectItem& item) {
    if (item.IsFolder()) {
        // A folder may join if everything in it may. Its own name isn't compared with the
        // library's members.
        for (ProjectItemIterator children(&item, true); CProjectItem* const child = children.Next();)
            if (!MayJoinLibrary(parent, *child)) return false;
        return true;
    }
    // Also true when neither stands in a library, as both results are null then.
    if (FindLibrary(&item) == FindLibrary(&parent)) return true;
    return !LibraryHas(parent, item.GetName(), item.GetTypeGUID(), &item) &&
           !ClashesInLibrary(parent, item.GetLinkIdentity(), item.GetTypeGUID());
}

bool CanProjectItemJoinLibrary(const QXLibrary& library, CProjectItem& item) {
    static const QXGuidType kOthers[] = {kItemTypeFunctionBlock, kItemTypeHyperlink,  kItemTypeHelpItem,
                                         kItemTypeTest,          kItemTypeTestVector, kItemTypeVI,
                                         kItemTypeVariable,      kItemTypeIOServer,   kItemTypeDocument};
    const LibraryItem* const member = item.GetLibraryMembership();
    // A member the library already has is accepted whatever its type, before the list of types is
    // asked.
    if (member && &member->library == &library) return true;
    if (item.IsProject()) return false;
    return item.TypeHas(kTypeIsLibrary) || item.IsFolder() ||
           std::ranges::any_of(kOthers, [&](const QXGuidType& type) { return item.IsOfType(type); });
}
// Whether the item's library lets it go, and the new library takes it.
static bool LibrariesAllowMove(CProjectItem& parent, CProjectItem& item, bool isCopied) {
    const CProjItemLibrary* const owner = AsLibraryItem(FindLibrary(&parent));
    const QXLibrary* const library = owner ? owner->GetConnectedLibrary() : nullptr;
    const LibraryItem* const member = item.GetLibraryMembership();
    if (library && !CanProjectItemJoinLibrary(*library, item)) return false;
    // A copy leaves the original in its library, so that library isn't asked. When the parent is
    // no library or folder of one, the member is asked about a move to a null library. The second
    // argument is null if the parent is the library itself, else the parent's own membership.
    return isCopied || !member ||
           member->CanMoveTo(library, owner == &parent ? nullptr : parent.GetLibraryMembership());
}

static ChildRefusal ValidatePlace(CProjectItem& parent, CProjectItem& item, uint32_t flags) {
    const bool isCopied = flags & kChildIsCopied;
    const bool isLink = item.IsOfType(kItemTypeHyperlink) || item.IsOfType(kItemTypeHelpItem);
    if (parent.IsAutoPopulatingFolder() && isLink) return kChildRefused;
    if (item.IsFolder() && item.GetParent() && item.GetParent()->IsDependencies()) return kChildRefused;
    if (!LibrariesAllowMove(parent, item, isCopied)) return kChildRefused;
    const bool staysInTarget = item.GetTarget() == parent.GetTarget() && item.GetProject() == parent.GetProject();
    // A move within one target and one library brings no new file or member, so the searches are
    // skipped. A library that moves doesn't take this way out, because FindLibrary gives the
    // library itself.
    if (staysInTarget && !isCopied && FindLibrary(&item) == FindLibrary(&parent)) return kChildAllowed;
    const PathRef path = item.GetResolvedPath();
    const WantedChild wanted = {item.GetTypeGUID(), item.GetName(), path, isCopied ? nullptr : &item,
                                isCopied || !staysInTarget};
    if (const ChildRefusal refused = CheckFilePathConflict(parent, wanted)) return refused;
    if (const ChildRefusal refused = CheckFolderContents(parent, item, flags)) return refused;
    return MayJoinLibrary(parent, item) ? kChildAllowed : kChildIsInLibrary;
}

// A moved item is skipped among the parent's children, but the original of a copy is not: copying
// a folder "Tests" beside itself is refused until the copy has another name.
bool IsNameRefused(CProjectItem& parent, const CProjectItem& item, const std::string& name, bool isCopied) {
    const bool isContainer = item.TypeShowsChildren() && !item.TypeHas(kTypeIsLibrary) && !item.TypeHas(kTypeIsVI);
    if (isContainer && name.empty()) return true;
    return (item.IsFolder() || item.IsOfType(kItemTypeHyperlink) || item.IsOfType(kItemTypeHelpItem)) &&
           HasChildLike(parent, isCopied ? nullptr : &item, name, item.GetTypeGUID());
}

ChildRefusal ValidateChild(CProjectItem& parent, CProjectItem& item, uint32_t flags) {
    constexpr uint32_t kTracesValidation = 4;
    if (TestProjectInternalOptions(kTracesValidation))
        DbgMsg(kDPrintf) << "ValidateExistingItem: " << parent.GetName().c_str() << ", " << item.GetName().c_str();
    // Placing an item below itself would make the tree a loop.
    if (parent.IsWithin(item) && !item.IsProject()) return kChildRefused;
    if (IsTargetFolderMisplaced(item.GetTypeGUID(), parent) && !item.IsProject()) return kChildRefused;
    // Both flags are needed, 1 | 2 = 3. With kChildIsCopied alone the item is still skipped as its
    // own entry.
    const bool isPlacedCopy = (flags & kChildIsPlaced) && (flags & kChildIsCopied);
    if (IsNameRefused(parent, item, item.GetName(), isPlacedCopy)) return kChildRefused;
    if (item.IsDependenciesOrBuild()) {
        // Dependencies and build items must already stand at the end of a target. For the children
        // VI, dependencies, build, the last child is the build item, and the one before it is the
        // dependencies. Below any other parent last is null, so the item is refused.
        const CProjectItem* last = parent.TypeHas(kTypeIsTarget) ? parent.GetLastChild() : nullptr;
        if (last && item.IsDependencies()) last = last->GetPreviousSibling();
        if (last != &item) return kChildRefused;
    }
    if (item.IsProject() && !item.GetProject()->FindTargetItem()) return kChildRefused;
    if (flags & kChildIsPlaced)
        if (const ChildRefusal refused = ValidatePlace(parent, item, flags)) return refused;
    // These tests also run for an item that isn't being placed. The whole subtree is searched, so
    // a folder with a library deep inside is refused too.
    if (FindOwner(&parent, kItemTypeClass) && ContainsLibrary(item)) return kLibraryInClass;
    // The private data itself has the name in question and must be exempt.
    if (item.TypeHas(kTypeIsVI) && !item.IsClassPrivateData() && IsNameOfClassData(parent, item.GetName()))
        return kChildIsClassData;
    CProjectItem* const statechart = FindOwner(&parent, kItemTypeStatechart);
    // An item from outside any statechart has a null owner and is refused as well. Moving an item
    // out of a statechart isn't stopped here, since the parent then has no statechart.
    if ((flags & kChildIsPlaced) && statechart && FindOwner(&item, kItemTypeStatechart) != statechart)
        return kChildOfOtherStatechart;
    return kChildAllowed;
}
