/*
 * Decides which kind of project item a path or an object in memory becomes, and vets files chosen
 * for adding. Classifying a path goes from cheap to costly: the ending of the name, then the file
 * type derived from it, and the disk last. Names that aren't absolute paths are first looked up in
 * memory and fall back to that classification. For a chosen file, the library branch loads and the
 * VI branch reads the file; both produce the names of the owning libraries, which are then
 * compared with the libraries around the parent to decide whether the user is asked.
 */
#include "project/ProjectObjectFactory.h"

#include <strings.h>

#include <algorithm>

#include "archives/QXFileContainer.h"
#include "context/ContextService.h"
#include "context/QXContext.h"
#include "debugger/ErrorTools.h"
#include "dialogs/Alerts.h"
#include "execsupp/ErrorClusters.h"
#include "libraries/LibraryLinkRefs.h"
#include "libraries/LibraryLoading.h"
#include "libraries/QXLibrary.h"
#include "linker/CloseOperation.h"
#include "linker/FileKind.h"
#include "linker/LoadState.h"
#include "linker/VILinkObj.h"
#include "linker/VILoad.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/ResourceManager.h"
#include "project/ProjectItem.h"
#include "project/ProjectItemLinks.h"
#include "qxrt/Errors.h"
#include "saveload/LoadInstrument.h"
#include "saveload/VIFileInfo.h"
#include "tdcore/QualifiedName.h"

namespace {

// Shared by the lookups for paths and for link objects, so a code added here affects both. The
// fifth char holds the terminating zero.
constexpr struct {
    char link[5];
    const QXGuidType& type;
} kLibraryTypes[] = {{"CLIB", kItemTypeClass},        {"LIBR", kItemTypeLibrary},  {"RLIB", kItemTypeLibrary},
                     {"QXSC", kItemTypeStatechart},   {"QXXC", kItemTypeXControl}, {"XNDI", kItemTypeDAzav},
                     {"LIBP", kItemTypePackedLibrary}};

}  // namespace

QXGuidType GetItemTypeForPath(const PathRef& path) {
    constexpr std::pair<std::string_view, QXGuidType> kEnds[] = {
        {".qxtest", kItemTypeTest}, {".qxvect", kItemTypeTestVector}, {".mnu", kItemTypeDocument}};
    if (!path.IsAPath() || !path.Depth()) return kItemTypeDocument;
    const std::string name = path.ElementName();
    // The size test keeps the pointer from starting before the name. "a.MNU" has 5 characters and
    // ".mnu" 4, so the comparison starts at offset 1 and matches regardless of case.
    for (const auto& [end, type] : kEnds)
        if (name.size() >= end.size() && !strcasecmp(name.c_str() + name.size() - end.size(), end.data())) return type;
    const uint32_t fileType = PathStringTypeFromExtension(name);
    for (const auto& one : kLibraryTypes)
        if (fileType == FourCC(one.link)) return one.type;
    const uint32_t kind = FileKindFromType(fileType);
    if (kind == kVIFile || kind == kControlFile || kind == kPolymorphicVIFile) return kItemTypeVI;
    const int32_t exists = FExistsUseContainer(AutoPath(path), nullptr, 0);
    // The extension gave no answer, so the content decides.
    if (exists == 1) {
        const LinkIdentity file = LinkIdentity::InitFromPath(AutoPath(path), GetMainContextNumber());
        return HoldsVI(file) ? kItemTypeVI : kItemTypeDocument;
    }
    // With a result of 0, "New" becomes a VI but "New.txt" a document; any other result gives a
    // document, dot or not.
    return name.find('.') == std::string::npos && !exists ? kItemTypeVI : kItemTypeDocument;
}

QXGuidType GetItemTypeForLinkObj(const LinkObj& object) {
    // Asked before the table, which compares exact types and would give an object of this kind
    // another item type if its own code differed.
    if (object.IsKindOf(FourCC("LIBP"))) return kItemTypePackedLibrary;
    for (const auto& one : kLibraryTypes)
        if (object.GetType() == FourCC(one.link)) return one.type;
    return kItemTypeDocument;
}

MgErr GetItemNameAndType(const CProjectItem& parent, PathRef* path, ItemDescription* item) {
    if (!path->IsAPath() || !path->Depth()) return kErrBadArg;
    item->name = path->ElementName();
    item->object = nullptr;
    if (!path->IsOfRootKind(PathRef::kAbsolute)) {
        QualifiedName names;
        // On this error the name is already set but the type isn't, so callers must not use the
        // item.
        if (const MgErr err = names.SetFromString(item->name)) return err;
        const QXContext* const context = parent.GetItemAppContext();
        item->object = FindVIOrLibraryLinkObj(LinkIdentity::Intern(names, context ? context->GetNumber() : 0, nullptr));
    }
    // Reached with null both for absolute paths, which aren't looked up, and for names not found
    // in memory. The path stays as it was.
    if (!item->object) {
        item->type = GetItemTypeForPath(*path);
        return kErrNone;
    }
    *path = PathRef();
    item->name = item->object->GetIdentity().GetName();
    // VIs must be tested first: the table holds library codes alone, so a VI would come out as a
    // document.
    item->type = item->object->IsKindOf(kAnyVILink) ? kItemTypeVI : GetItemTypeForLinkObj(*item->object);
    return kErrNone;
}

// Adding files that users have chosen.

static MgErr LoadMembers(QXLibrary& library, LoadState& load, std::vector<const QXLibrary*>* loaded) {
    // Libraries are recorded before the descent, so one reached twice, or through a cycle, ends
    // the recursion here instead of repeating it.
    if (std::ranges::find(*loaded, &library) != loaded->end()) return kErrNone;
    loaded->push_back(&library);
    LinkRefWalk members;
    members.refs = library.GetHeldLinkRefs();
    // The reference to the pointer matters: loading can clear the entry, and the tests of member
    // after LoadTarget have to see that.
    for (LinkRef* const& member : members.refs) {
        if (!member || !member->IsKindOf(kLibraryToLibrary)) continue;
        // Must be read before loading. It marks the targets that this loop brought in, which are
        // the ones it closes again.
        const bool isNew = !member->GetRefee();
        if (const MgErr err = member->LoadTarget(load)) return err;
        LinkObj* const inner = member ? member->GetRefee() : nullptr;
        // The first missing library ends the walk; members after it aren't loaded.
        if (!inner) return kErrNotFound;
        const MgErr err = LoadMembers(static_cast<QXLibrary&>(*inner), load, loaded);
        // Comes before the error check so that a failed descent closes its library too.
        if (isNew && member && member->GetRefee()) TryClose(*member->GetRefee());
        if (err) return err;
    }
    return kErrNone;
}
MgErr LoadLibraryMembers(QXLibrary& library, LoadState& load) {
    std::vector<const QXLibrary*> loaded;
    return LoadMembers(library, load, &loaded);
}

// The names of the libraries that the VI in the file belongs to, the outermost first; empty for most files.
static QualifiedName OwnersOfVI(const PathRef& path) {
    AutoDSHandle<LStrHandle> text;
    QualifiedName names;
    // An unreadable file or name counts as having no owner, so the caller asks nothing.
    if (ReadVIQualifiedNameText(AutoPath(path), text.Var()) || names.SetFromLStr(*text.Get())) return {};
    // The last name is the VI's own: "A.qxlib:B.qxlib:New.vi" leaves A.qxlib and B.qxlib.
    names.Remove(names.Size() - 1);
    return names;
}

static bool UserWantsMemberOf(const QualifiedName& owner, const PathRef& path) {
    constexpr int32_t kTexts = 33400, kQuestion = 470, kAdds = 471, kCancels = 472;
    const std::string question = FillText(GetAppIndString(kTexts, kQuestion), {path.ElementName(), owner.Last()});
    // Every answer but 1 counts as a refusal.
    return AskUser(question, {GetAppIndString(kTexts, kAdds), GetAppIndString(kTexts, kCancels)}, 1) == 1;
}

MgErr ResolveItemLinkObj(CProjectItem& parent, const PathRef& path, const QXGuidType& type) {
    const bool isLibrary = CTypeAttributes::Has(type, kTypeIsLibrary);
    if (!path.IsOfRootKind(PathRef::kAbsolute) || (!isLibrary && !CTypeAttributes::Has(type, kTypeIsVI)))
        return kErrNone;
    const QXContext* const context = parent.GetItemAppContext();
    const uint64_t number = context ? context->GetNumber() : 0;
    QualifiedName owner;
    MgErr err = kErrNone;
    if (isLibrary) {
        const AutoCloseOperation closing;  // else it could go with a library within it
        const AutoPath file(path);
        const LinkIdentity identity = LinkIdentity::InitFromPath(file, number);
        // Has to precede the load, after which the library would find itself.
        if (FindMatchingLinkObj(identity, kLibraryLink, false)) return kErrNotServed;
        const bool asksNobody = gDebugSwitches.unattended;
        LoadState load(identity, asksNobody ? uint64_t{kLoadQuietly} : 0);
        // Of the load errors, just a cancellation is passed on; the others end the check with
        // success.
        QXLibrary* const library = LoadQXLibraryFromPath(&err, file, number, load);
        // The project may have an item for it all the same.
        if (!library) return err == kErrCancelled ? err : MgErr{kErrNone};
        const LinkRef* const outer = library->GetOwnerRef();
        if (outer) err = owner.Assign(outer->GetIdentity().GetQualifiedName());
        if (!err) err = LoadLibraryMembers(*library, load);
        // The project shows the library without its missing member.
        if (err == kErrNotFound && asksNobody) err = kErrNone;
        TryClose(*library);
    } else {
        owner = OwnersOfVI(path);
    }
    if (err || !owner.Size()) return err;
    const CProjectItem* const around = parent.GetLibraryItem(LibraryOf::kReal);
    const LinkIdentity identity = around ? around->GetLinkIdentity() : LinkIdentity();
    const QualifiedName& its = identity.GetQualifiedName();
    // The parent's library names must be the beginning of the owner's. For an owner A:B, a parent
    // in A or in A:B passes without a question; a parent in A:C, in A:B:D or in no library leads
    // to one.
    const bool isAround = its.Size() && its.Size() <= owner.Size() && owner.StartsWithSameNames(its, its.Size());
    return isAround || UserWantsMemberOf(owner, path) ? MgErr{kErrNone} : kErrCancelled;
}
