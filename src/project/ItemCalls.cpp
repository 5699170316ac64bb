// The properties and methods that programs use of project items.
#include <algorithm>

#include "context/ContextConfig.h"
#include "context/QXContext.h"
#include "libraries/ItemTypeNames.h"
#include "libraries/LibraryItem.h"
#include "libraries/ProjectXMLFormat.h"
#include "linker/CloseOperation.h"
#include "linker/LoadState.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Settings.h"
#include "project/ComObject.h"
#include "project/FileBindings.h"
#include "project/ItemIdentifiers.h"
#include "project/PluginModel.h"
#include "project/ProjectChanges.h"
#include "project/ProjectItemFiles.h"
#include "project/ProjectItemLinks.h"
#include "project/ProjectRefsPriv.h"
#include "project/ProjectUtils.h"
#include "qxrt/ImageData.h"
#include "qxrt/References.h"
#include "server/AccessLists.h"
#include "vi/VI.h"
#include "windows/Windows.h"
#include "wuq_shared/InterfaceRef.h"

// GiveVI and property 0x35B53C10 both test this type bit, so a program can ask first whether an
// item can give a VI at all.
constexpr uint32_t kHasVI = 0x20;

// The tree of items.

// Of packed libraries, programs see only the items that others may use.
static bool IsHiddenMember(CProjectItem& item) {
    // This comes before the library tests, so variables and statechart VIs are shown whatever
    // their scope.
    if (item.IsOfType(kItemTypeVariable) || item.IsOfType(kItemTypeStatechartVI)) return false;
    const LibraryItem* const member = item.GetLibraryMembership();
    // An item that is no library member, or whose library isn't packed, is shown without a look at
    // its scope.
    if (!member || !IsPackedLibrary(member->library)) return false;
    const ItemScope scope = member->GetScope();
    // The setting brings back members that are marked hidden. It doesn't bring back private or
    // community members: their scope alone hides them.
    return (member->isHidden && !GetSetting("ShowHiddenLibraryItems")) || scope == ItemScope::kPrivate ||
           scope == ItemScope::kCommunity;
}

// Walks depth first and adds an item before the items below it; the starting item itself is never
// added. A skipped or hidden child is dropped with its whole subtree, while a child that just
// isn't wanted is left out and still searched. So with onlyTargets and isRecursive, a folder isn't
// listed, but a target inside it is.
static void AddItemsBelow(CProjectItem& item, const ItemFilter& filter, std::vector<CProjectItem*>* found) {
    for (ProjectItemIterator children(&item); CProjectItem* const child = children.Next();) {
        // A target is its own target; for other items GetTarget leads to a different item.
        const bool isTarget = child->GetTarget() == child;
        // isWhole switches off the three skips here and onlyTargets below. The type test and
        // IsHiddenMember apply even then.
        const bool isSkipped =
            !filter.isWhole && ((filter.skipsDependencies && child->IsDependencies()) ||
                                (filter.skipsBuild && child->IsBuild()) || (filter.skipsTargets && isTarget));
        if (isSkipped || IsHiddenMember(*child)) continue;
        const bool isWanted =
            (filter.isWhole || !filter.onlyTargets || isTarget) && (!filter.type || child->IsOfType(*filter.type));
        if (isWanted) found->push_back(child);
        // With stopsAtLibraries a library can still be listed itself, but nothing below it is.
        if (filter.isRecursive && !(filter.stopsAtLibraries && child->TypeHas(kTypeIsLibrary)))
            AddItemsBelow(*child, filter, found);
    }
}
// The pointers don't own the items. A caller that goes on to add, close or delete items must hold
// GetLife handles or identifiers instead, as AddItems and CloseWhatItHas do.
std::vector<CProjectItem*> ListItemsBelow(CProjectItem& item, const ItemFilter& filter) {
    std::vector<CProjectItem*> found;
    AddItemsBelow(item, filter, &found);
    return found;
}

// Gives the first match in depth-first order, or null; start itself isn't tested. byAnyWay asks
// HasFile, otherwise the resolved path must be exactly the same. Unlike ListItemsBelow it doesn't
// leave out hidden members.
static CProjectItem* FindItemByFilePath(CProjectItem& start, const PathRef& path, bool byAnyWay) {
    for (ProjectItemIterator children(&start); CProjectItem* const child = children.Next();) {
        const bool hasIt = byAnyWay ? HasFile(*child, path) : child->GetResolvedPath().Compare(path, PathRef::kExact);
        // An item with an empty URL is no match, whatever its path compares to, but the items
        // below it are still searched.
        if (!child->HasEmptyURL() && hasIt) return child;
        if (CProjectItem* const below = FindItemByFilePath(*child, path, byAnyWay)) return below;
    }
    return nullptr;
}

// Properties.

// Whether the caller may have a reference to the VI. Other machines may have the VIs that the application's access list
// allows.
static bool MayHaveVI(const ItemPropertyCall& call, const std::string& name, Path path) {
    // A local request is allowed at once, so the access list is built only for the others.
    return call.request.options & kLocalRequest ||
           VIAccessAllowed(BuildVIAccessList(GetContextConfig(call.application.context)->viAccess), name, path);
}
// The output is 0 from the start and changes only when a reference was really opened, so a refusal
// or an error never leaves an old number in it.
MgErr GiveVIRefnum(const ItemPropertyCall& call, VirtualInstrument& vi, uint32_t* refnum) {
    *refnum = 0;
    if (!MayHaveVI(call, vi.Identity().GetDisplayString(), vi.Identity().GetPath())) return kErrForbidden;
    OpenRequest request;
    request.options = call.request.options;
    request.open = kOpenNoAutoFlag;
    const MgErr err = OpenVIRefCore(vi, request);
    if (!err && request.ref) *refnum = request.ref->refnum;
    return err;
}

// Serves two properties: kWithDialogs may show dialogs while it loads, the other loads quietly. An
// item whose type has no VI gives 0 without an error. Local requests resolve the item itself;
// other requests open its path in the application of the item's context, after the access check.
static MgErr GiveVI(const ItemPropertyCall& call) {
    constexpr uint32_t kWithDialogs = 0x35B53C07;
    call.Give(uint32_t{0});
    if (!call.item.TypeHas(kHasVI)) return kErrNone;
    const bool mayAsk = call.entry.id == kWithDialogs;
    OpenRequest request;
    request.options = call.request.options;
    request.open = mayAsk ? kOpenShowDialogs : kOpenNoAutoFlag;
    MgErr err = kErrNone;
    if (request.options & kLocalRequest) {
        VirtualInstrument* const vi = call.item.Resolve(&err, mayAsk ? 0 : uint64_t{kLoadQuietly});
        // Resolve can come back without a VI and without an error. The program must not take that
        // for success, so it gets kErrVINotInMemory.
        if (!vi) return err ? err : MgErr{kErrVINotInMemory};
        err = OpenVIRefCore(*vi, request);
    } else {
        // Replaces the choice made from mayAsk: for a request that isn't local, both properties
        // open without dialogs.
        request.open = kOpenNoDialogsAtAll;
        const QXContext* const context = call.item.GetItemAppContext();
        const Held<AppRefCore> its = context ? ApplicationOf(context->GetNumber()) : Held<AppRefCore>();
        const AutoPath path(call.item.GetResolvedPath());
        // An item without an application gets the same error as one that the access list refuses.
        if (!its || !MayHaveVI(call, call.item.GetName(), path)) return kErrForbidden;
        err = its->OpenVIRefByPath(path, request);
    }
    return err ? err : call.Give(request.ref ? request.ref->refnum : 0);
}

// The cluster needs at least four elements, in this order: name, identifier in braces, number,
// type in braces. The name comes from the parameter; identity.name isn't read. After an error the
// later elements aren't written, but the earlier ones keep their new values.
MgErr GiveIdentity(const QXDataPtr& cluster, const CZDIM& identity, const std::string& name) {
    if (!cluster.type || cluster.type.IsArray() || cluster.type.NumElts() < 4) return kErrBadArg;
    MgErr err = cluster.Element(0).SetString(name);
    if (!err) err = cluster.Element(1).SetString(GuidToBracedText(identity.id));
    if (!err) cluster.Element(2).SetInt32(identity.number);
    return err ? err : cluster.Element(3).SetString(GuidToBracedText(identity.type));
}

MgErr GiveIcon(const QXDataPtr& value, int32_t icon) {
    constexpr uint32_t kDesktopGround = 0x100000A;
    if (!icon || !value.data || !IsImageDataType(value.type)) return kErrBadArg;
    if (!WStartUserInterface()) return kErrNotSupported;
    ImageData made = {};
    const MgErr err = IImageToImageDataWithMask(icon, &made, kDesktopGround);
    // After the swap the program's value owns the new image and made holds the old one, so the one
    // call below frees the right image in both cases. After an error nothing is swapped and the
    // program keeps its image.
    if (!err) std::swap(*static_cast<ImageData*>(value.data), made);
    IDisposeImageData(&made);  // the image that the program passed in
    return err;
}
static MgErr GiveItemIcon(const ItemPropertyCall& call) {
    uint64_t icon = 0;
    IpzItemUI3* const face = call.item.GetItemUI();
    // Three sources are tried in turn: the item's face, the icon of its type, and a picture for
    // missing icons. GiveIcon takes 32 bits, so a larger number from the face counts as no icon
    // instead of being cut to a wrong one.
    if (!face || face->GetIcon(0, &icon) < 0 || !icon || icon > UINT32_MAX)
        icon = uint64_t(ItemIconForType(call.item.GetTypeGUID(), 0));
    if (!icon) icon = uint64_t(GetProviderIcon("missing.png"));
    return GiveIcon(call.Value(), static_cast<int32_t>(icon));
}

// Gives the identifier by which the item's module knows it.
static MgErr GiveIdentityOfFace(const ItemPropertyCall& call) {
    constexpr uint32_t kAsName = 0x35B53C13;
    const QXGuidType id = call.item.HasItemUI() ? GetObjectTypeID(call.item.GetItemUI()) : *QXGuidNull();
    const bool isThere = !QXGuidEqual(id, *QXGuidNull());
    // Without an identifier the program's value is still set, to an empty text, before the error
    // is returned. An old text can't be mistaken for the answer.
    const MgErr err = call.Give(!isThere                   ? std::string()
                                : call.entry.id == kAsName ? GetItemTypeName(id)
                                                           : GuidToBracedText(id));
    return isThere ? err : MgErr{kErrBadArg};
}

// Writes are settled first, and kChosen is the only property that takes one. Other writes differ
// just in their error: the owning library gives kErrNotSupported, the address of an item that is
// no hyperlink gives kErrBadArg, the rest give kErrNotServed. The switch below therefore sees only
// reads.
MgErr AccessItemProperty(const ItemPropertyCall& call) {
    constexpr uint32_t kChosen = 0x35B53C19, kOwningLibrary = 0x35B53C20, kAddress = 0x35B53C1C;
    CProjectItem& item = call.item;
    const uint32_t id = call.entry.id;
    if (!call.IsRead()) {
        if (id == kOwningLibrary) return kErrNotSupported;
        if (id == kAddress && !item.IsOfType(kItemTypeHyperlink)) return kErrBadArg;
        if (id != kChosen) return kErrNotServed;
        item.SetFlags(kItemIsChosen, call.TakeBool());
        return kErrNone;
    }
    switch (id) {
        case 0x35B53C00:
            return call.Give(GuidToBracedText(item.GetTypeGUID()));
        case 0x35B53C01:
            return call.Give(item.GetName());
        case 0x35B53C02:
            return call.GivePathOf(item.GetResolvedPath());
        case 0x35B53C03:
            return GiveItemIcon(call);
        case 0x35B53C05:
            return call.GiveItem(item.GetProject(), kProjectRefClass);
        case 0x35B53C06:
            return call.Give(GuidToBracedText(item.GetGUID()));
        case 0x35B53C07:
        case 0x35B53C1D:
            return GiveVI(call);
        case 0x35B53C08:
            return call.GiveItems(ListItemsBelow(item, {}));
        case 0x35B53C1A: {
            // Goes through the whole subtree, as a target may lie below items that aren't targets.
            ItemFilter targets;
            targets.isRecursive = targets.onlyTargets = true;
            return call.GiveItems(ListItemsBelow(item, targets), kTargetRefClass);
        }
        case 0x35B53C09:
            return call.GiveItem(item.GetParent());
        case 0x35B53C0B:
            return GiveIdentity(call.Value(), ItemIdentifier(item.GetGUID(), item.GetTypeGUID()), item.GetName());
        case 0x35B53C0C:
            // The same item is given again, but as a reference of the variable class. For other
            // items the value is 0, without an error.
            return item.IsOfType(kItemTypeVariable) ? call.GiveItem(&item, kVariableRefClass) : call.Give(uint32_t{0});
        case 0x35B53C0D:
            return call.Give(item.GetPresentedName(true));
        case 0x35B53C0E:
        case 0x35B53C2C:
            return call.Give(false);
        case 0x35B53C10:
            return call.Give(item.TypeHas(kHasVI));
        case 0x35B53C11:
            return call.Give(item.GetTypeName());
        case 0x35B53C12:
        case 0x35B53C13:
            return GiveIdentityOfFace(call);
        case 0x35B53C14:
            return call.Give(item.HasItemUI());
        case 0x35B53C16:
            return call.GiveItem(item.GetTarget());
        case kChosen:
            return call.Give(item.TestFlags(kItemIsChosen));
        case 0x35B53C1B:
            return call.Give(item.TestFlags(kItemMarked));
        case kAddress: {
            std::string address;
            if (!item.IsOfType(kItemTypeHyperlink)) return kErrBadArg;
            LibraryItem* const member = item.GetLibraryMembership();  // its library's file has the address
            // Any nonzero result of the item's own lookup leads to the bag of its library member.
            // The result of that second lookup isn't tested, so an address found in neither place
            // is no error.
            if (item.GetDataItem()->GetString("ZD.Address", &address) && member)
                member->GetBag()->GetString("ZD.Address", &address);
            return call.Give(address);
        }
        case 0x35B53C1E:
            if (!item.IsFolder()) return kErrBadArg;
            // A folder that doesn't follow the disk gives an empty path and no error; only an item
            // that is no folder is an error.
            return call.GivePathOf(item.IsAutoPopulatingFolder() ? item.GetResolvedPath() : PathRef());
        case kOwningLibrary:
            return call.GiveItem(item.GetLibraryAround(LibraryOf::kReal), kLibraryRefClass);
        case 0x35B53C2A:
            return call.Give(item.TestFlags(kItemIsDuplicate));
        case 0x35B53C2B:
            return call.Give(item.SubtreeHasDuplicate());
        case 0x35B53C2F: {
            const uint32_t bag = NewTagSetRefnum(call.application, &item);
            // The value is set even when it is 0, and the error follows from that 0.
            call.Give(bag);
            return bag ? kErrNone : MgErr{kErrBadArg};
        }
        case 0x35B53C39:
            // True for an item that lies inside a library in the tree but has no membership record
            // of its own.
            return call.Give(item.GetLibraryAround(LibraryOf::kAny) && !item.GetLibraryMembership());
        case 0x35B53C3A:
            return call.GiveItem(item.GetLibraryAround(LibraryOf::kAny));
        case 0x35B53C3C:
            // Needs all three: the file is in memory, the item is no library member, and the name
            // in the link identity is the one the item displays.
            return call.Give(GetLinkTarget(item) && !item.GetLibraryMembership() &&
                             item.GetLinkIdentity().GetDisplayString() == item.GetDisplayName());
        case 0x35B53C3D:
            return call.Give(item.GetLibraryMembership() != nullptr);
        default:
            return kErrNotServed;
    }
}

// Methods.

// Whether files may be added below the item: not to folders that follow the disk, which show what is there.
static bool TakesPath(const CProjectItem& item, const PathRef& path) {
    // An empty path has depth 0 and is refused here. The ban holds at any depth inside a folder
    // that follows the disk, not only for that folder itself.
    return path.Depth() && !item.IsAutoPopulatingFolder() && !item.IsInsideAutoPopulatingFolder();
}

// Adds an item for each name, as far as possible. After any error the program gets the first error, and no references.
static MgErr AddItems(const ItemMethodCall& call) {
    const QXGuidType type = GetItemTypeFromName(call.given.Text(2));
    // An unknown type name is refused before anything is added.
    if (QXGuidEqual(type, *QXGuidNull())) return kErrBadArg;
    const AutoCloseOperation closing;
    // The handle outlives the item and reads as null once the item is gone. It has to be tested
    // again before each use, since every addition can run handlers.
    const std::shared_ptr<CProjectItem*> parent = call.item.GetLife();
    std::vector<std::shared_ptr<CProjectItem*>> lives;  // handlers of an addition may remove earlier items
    MgErr result = kErrNone;
    for (const std::string& name : call.Texts(1)) {
        CProjectItem* item = nullptr;
        // Once the parent is gone, each remaining name fails with kErrNoObject instead of reaching
        // a deleted item.
        const MgErr err = *parent ? (*parent)->AddItem(type, name, PathRef(), &item) : MgErr{kErrNoObject};
        if (item) lives.push_back(item->GetLife());
        if (!result) result = err;
    }
    std::vector<CProjectItem*> made;
    // Looks at the handles only after the last addition. If the handler for a second name removed
    // the first item, just the second is given.
    for (const std::shared_ptr<CProjectItem*>& life : lives)
        if (*life) made.push_back(*life);
    // An error takes back nothing: the items that could be added stay in the project, though the
    // program gets no references to them.
    return result ? result : call.GiveItems(0, made);
}

// Closes the project's files in memory, except those that are still in use.
static void CloseWhatItHas(CProjectItem& item) {
    AutoCloseOperation closing;
    const LinkObj* const project = item.GetProjectLinkObj();
    // Identifiers are kept instead of pointers, because closing one file can take other items with
    // it. Each one is looked up again just before its turn, and an item that is gone or no longer
    // has its file in memory is passed over.
    std::vector<QXGuidType> items;
    if (project)
        for (const CProjectItem* const one : item.GetProject()->GetItemsByGUID())
            if (GetLinkTarget(*one)) items.push_back(one->GetGUID());
    for (const QXGuidType& id : items) {
        const CProjectItem* const one = FindProjectItemByGUID(id);
        if (LinkObj* const object = one ? GetLinkTarget(*one) : nullptr) TryClose(*object);
    }
    closing.Execute();
}

// Adds files. The text has one path on each line, as texts dropped from other programs do.
static MgErr AddItemsFromText(const ItemMethodCall& call) {
    const ProjectBusyScope busy;
    const std::string text = call.given.Text(2);
    const std::shared_ptr<CProjectItem*> parent = call.item.GetLife();
    std::vector<std::shared_ptr<CProjectItem*>> lives;
    // Made once, before the loop, and used for the files of all lines.
    const AddFilesBindingMap bindings(call.item);
    for (size_t begin = 0; begin < text.size();) {
        // Without a further line break find gives npos; min turns that into the end of the text,
        // and begin then passes it and ends the loop. For "a\r\nb" the first line is 0 to 2 and
        // loses its \r, begin becomes 3, the second line is 3 to 4, and begin becomes 5.
        const size_t end = std::min(text.find('\n', begin), text.size());
        std::string line = text.substr(begin, end - begin);
        begin = end + 1;
        if (line.ends_with('\r')) line.pop_back();
        // An empty line becomes an empty path, which TakesPath refuses, so blank lines are passed
        // over.
        const PathRef path = line.empty() ? PathRef() : PathRef(line, PathRefFormatUnix());
        CProjectItem* item = nullptr;
        // A file that can't be added is left out without an error; the program sees it only from
        // the missing reference.
        if (*parent && TakesPath(**parent, path) && !AddFile(**parent, path, bindings, &item) && item)
            lives.push_back(item->GetLife());
    }
    std::vector<CProjectItem*> made;
    for (const std::shared_ptr<CProjectItem*>& life : lives)
        if (*life) made.push_back(*life);
    return call.GiveItems(0, made);
}

static MgErr ListByType(const ItemMethodCall& call) {
    const std::string name = call.given.Text(1);
    const QXGuidType type = GetItemTypeFromName(name);
    ItemFilter filter;
    filter.isRecursive = true;
    // Only an empty name lists all types. An unknown name still sets a type filter, so it doesn't
    // widen the list. The filter points to the local variable, which must live until the list is
    // made.
    filter.type = name.empty() ? nullptr : &type;
    filter.skipsDependencies = call.given.Bool(2);
    filter.skipsBuild = call.given.Bool(3);
    filter.skipsTargets = call.given.Bool(4);
    filter.stopsAtLibraries = call.given.Bool(5);
    return call.GiveItems(0, ListItemsBelow(call.item, filter));
}

// Whether another item has the same file. That one, or both, may wait for its name.
static bool HasFileOfAnother(CProjectItem& item) {
    if (item.TestFlags(kItemIsRefused)) return true;
    if (!item.GetLinkRef() && !item.TestFlags(kItemIsDuplicate)) return false;
    const PathRef path = item.GetResolvedPath();
    ItemFilter all;
    all.isRecursive = true;
    return std::ranges::any_of(ListItemsBelow(*item.GetProject(), all), [&](CProjectItem* one) {
        return one != &item && one->TestFlags(kItemIsDuplicate) && one->GetTarget() == item.GetTarget() &&
               one->GetResolvedPath().Compare(path, PathRef::kExact);
    });
}

// Leads the item to another file. A target has one item for each VI and library: a dependency gives way to this item,
// any other item keeps its file.
static MgErr SetFile(const ItemMethodCall& call) {
    CProjectItem& item = call.item;
    // An item whose file is in memory keeps that file's path.
    if (!call.given.GetPath(1) || GetLinkTarget(item)) return kErrBadArg;
    // Setting the URL, deleting the dependency and making the link can each end the item's life,
    // so the handle is tested after each of them before item is used again.
    const std::shared_ptr<CProjectItem*> life = item.GetLife();
    // Kept to put the item back if the new file turns out to belong to another item.
    std::string former;
    item.GetURL(&former);
    item.SetURL(PathRef(call.given.GetPath(1)));
    // The new URL has to be set first: the conflict shows only in the flags, link and path that
    // the item has afterwards.
    if (!*life || !HasFileOfAnother(item)) return kErrNone;
    // An item that is itself among the dependencies has no right to push out another, so for it
    // the search is left out.
    CProjectItem* const others = item.IsUnderDependencies(true) ? nullptr : item.GetDependenciesItem();
    if (CProjectItem* const dependency = others ? FindItemByFilePath(*others, item.GetResolvedPath(), true) : nullptr) {
        dependency->DeleteItem();
        if (!*life) return kErrNone;
        // The marks come from the conflict with the deleted dependency. They must go before the
        // second test, which would otherwise see the refused mark and report a conflict again.
        item.ClearFlags(kItemIsDuplicate | kItemIsRefused);
        EnsureLinkObj(item);
        // Tested again because a further item, outside the dependencies, may have the file too.
        if (!*life || !HasFileOfAnother(item)) return kErrNone;
    }
    // GetURL gave the former place as text in display format, so it is read back in that format.
    // An item that had none gets an empty path again.
    item.SetURL(former.empty() ? PathRef() : PathRef(former, PathRefFormatDisplay()));
    return kErrFileIsInTarget;
}

MgErr DoItemMethod(const ItemMethodCall& call) {
    const uint32_t id = call.request.id;
    switch (id) {
        case 0x35B53809:
            CloseWhatItHas(call.item);
            return kErrNone;
        case 0x35B5380A:
            call.item.GetItemUI();
            return kErrNone;
        case 0x35B5380B: {  // tells the item's module that it has changed
            const ProjectCallPause recorded;
            DeferChanges(call.item, kItemHasChanged, call.given.Bool(1));
            TellDeferredChanges();
            return kErrNone;
        }
        case 0x35B5380C:
            return GivePropertyValue(call.application, *call.item.GetDataItem(), call.given);
        case 0x35B5380F:
            // If the program doesn't want the output, the names aren't collected, and that is no
            // error.
            return call.given.Has(0) ? GiveTexts(call.given.Value(0), call.item.GetDataItem()->EnumPropertyNames())
                                     : kErrNone;
        case 0x35B53810:
        case 0x35B53829:
            return ListByType(call);
        case 0x35B5381C:
            return kErrNone;  // sets a switch that has no effect any more
        case 0x35B5381D: {
            const InterfaceRef<IpzProjectItemUI> face(
                QueryFor<IpzProjectItemUI>(call.item.GetItemUI(), kIpzProjectItemUIId));
            // An item whose face lacks this interface is left alone, and the method still
            // succeeds.
            if (face) face->SetState(static_cast<uint32_t>(call.given.Number(1)));
            return kErrNone;
        }
        case 0x35B5381F: {
            const std::vector<QXGuidType> attributes = call.Guids(1);
            call.given.Give(0, CTypeAttributes::HasAll(call.item.GetTypeGUID(),
                                                       static_cast<uint32_t>(attributes.size()), attributes.data()));
            return kErrNone;
        }
        case 0x35B53822: {
            std::string text;
            const std::string name = call.given.Text(1);
            // A missing text is no error: output 0 tells whether it was found, output 3 whether a
            // property of that name exists at all. Output 2 is written only when there is a text.
            const bool isFound = call.item.GetDataItem()->GetString(name, &text) >= 0;
            call.given.Give(0, isFound);
            call.given.Give(3, call.item.GetDataItem()->HasProperty(name));
            return isFound ? call.given.Give(2, text) : MgErr{kErrNone};
        }
        case 0x35B53825: {
            constexpr uint32_t kItemWasTold = 0x200000;
            // An item is told once; later calls end here.
            if (call.item.TestFlags(kItemWasTold)) return kErrNone;
            const std::shared_ptr<CProjectItem*> life = call.item.GetLife();
            const ProjectCallPause recorded;
            DeferChanges(call.item, call.given.Number(1), false, true);
            TellDeferredChanges();
            // The mark is set after the telling, which may remove the item, so the handle decides
            // whether there is still one to mark.
            if (*life) (*life)->SetFlags(kItemWasTold, true);
            return kErrNone;
        }
        case 0x35B53828:
            return SetFile(call);
        case 0x35B5382A:
            return AddItemsFromText(call);
        case 0x35B53831:
            return AddItems(call);
        default:
            return kErrNotServed;
    }
}

// Properties and methods of machines.

static MgErr GiveRefnum(const ItemPropertyCall& call, uint32_t refnum) {
    call.Give(refnum);
    return refnum ? kErrNone : MgErr{kErrBadArg};
}
MgErr AccessTargetProperty(const ItemPropertyCall& call) {
    // The call may come with any item that has a target; the answer is always about that target.
    // Writes are refused for all of these properties.
    CProjectItem* const target = call.item.GetTarget();
    if (!target || !call.IsRead()) return kErrBadArg;
    switch (call.entry.id) {
        case 0x6851E801: {
            const QXContext* const its = target->GetProject()->GetTargetContext(*target);
            // A target for which the project has no context of its own gives the application
            // context of its item.
            return GiveRefnum(call, NewContextRefnum(its ? its : target->GetItemAppContext()));
        }
        case 0x6851E802:
        case 0x6851E806:
            return GiveRefnum(call, NewSettingsRefnum(call.application, *target, 1));
        case 0x6851E805:
            return GiveRefnum(call, NewSettingsRefnum(call.application, *target, 2));
        case 0x6851E807:
            return GiveRefnum(call, NewSettingsRefnum(call.application, *target, 3));
        case 0x6851E803:
            return call.GiveItem(target->GetDependenciesItem());
        case 0x6851E804:
            return call.GiveItem(target->GetBuildItem());
        default:
            return kErrBadArg;
    }
}

MgErr DoTargetMethod(const ItemMethodCall& call) {
    constexpr uint32_t kRefresh = 0x6851E401, kRefreshAll = 0x6851E402, kFindByPath = 0x6851E403;
    // Dependencies aren't computed again: they stay as the project's file lists them.
    if (call.request.id == kRefresh || call.request.id == kRefreshAll) return kErrNone;
    if (call.request.id != kFindByPath) return kErrNotServed;
    // A path that wasn't given becomes an empty one, and the depth test below refuses both alike.
    const PathRef path = call.given.GetPath(1) ? PathRef(call.given.GetPath(1)) : PathRef();
    CProjectItem* const target = call.item.GetTarget();
    if (!path.Depth() || !target) return kErrBadArg;
    // Items of two linked folders may have the same file.
    CProjectItem* found = FindItemByFilePath(*target, path, false);
    // The looser search starts only after the exact one has gone through the whole target. An
    // exact match late in the tree thus wins over a looser match that comes earlier.
    if (!found) found = FindItemByFilePath(*target, path, true);
    return found ? call.GiveItem(0, found) : MgErr{kErrBadArg};
}
