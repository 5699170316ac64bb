// The properties and methods that programs use of project libraries and of their members. Programs can't change
// libraries.
#include <algorithm>

#include "BIMG/BIMGLoader.h"
#include "QXManager/Port.h"
#include "QXManager/TextRecord.h"
#include "abilities/InterfaceLinkObj.h"
#include "context/QXContext.h"
#include "libraries/LibraryIcon.h"
#include "libraries/LibraryLinkRefs.h"
#include "libraries/ProjectXMLFormat.h"
#include "libraries/PropertyNames.h"
#include "libraries/QXLibrary.h"
#include "linker/LinkRef.h"
#include "linker/LoadState.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "project/LibraryProjectItem.h"
#include "project/ProjectChanges.h"
#include "project/ProjectItemLinks.h"
#include "project/ProjectRefsPriv.h"
#include "project/ProjectUtils.h"
#include "qxrt/ImageData.h"
#include "qxrt/References.h"
#include "server/Above.h"
#include "tdcore/QXData.h"
#include "tdcore/QualifiedName.h"
#include "vicontrols/DIdereda.h"
#include "windows/Windows.h"

// Libraries and their items.

QXLibrary* GetLibraryOfItem(CProjectItem& item, bool loads) {
    // Only the root item of a library leads to a library; members and other items give null. With
    // loads, a library that isn't in memory is loaded first.
    auto* const root = dynamic_cast<CProjItemLibrary*>(&item);
    if (!root || !root->IsLibraryRoot(LibraryOf::kReal)) return nullptr;
    auto* library = dynamic_cast<QXLibrary*>(root->GetLibraryLinkObj(LibraryOf::kAny));
    if (library || !loads) return library;
    // Loading can remove the item, and root with it, so the life pointer is taken before and
    // checked before root is used again.
    const std::shared_ptr<CProjectItem*> life = item.GetLife();
    root->LoadAndConnectLibrary();
    return *life ? dynamic_cast<QXLibrary*>(root->GetLibraryLinkObj(LibraryOf::kAny)) : nullptr;
}

// Prefers an item that is already open and opens the file only when there is none. A null project
// accepts an item of any project.
MgErr OpenLibraryItemRefnum(AppRefCore& application, CProject* project, const LinkObj& library, int32_t classId,
                            uint32_t* refnum) {
    *refnum = 0;
    const LinkIdentity identity = library.GetIdentity();
    const std::vector<CProjectItem*> items = FindItemsOfLinkObj(library);
    const auto inProject = [project](const CProjectItem* item) { return !project || item->GetProject() == project; };
    const auto found = std::ranges::find_if(items, inProject);
    if (found != items.end()) *refnum = NewItemRefnum(application, *found, classId);
    // When an item exists but no reference can be made for it, the call ends here and doesn't try
    // the file.
    if (found != items.end()) return *refnum ? kErrNone : MgErr{kErrNoMemory};
    const Path path = identity.GetPath();
    // Without a path there is no file to fall back on.
    if (!path) return kErrBadArg;
    return OpenLibraryRefnum(application, PathRef(path), classId, refnum);
}
MgErr OpenLibraryRefnum(AppRefCore& application, const LinkObj& library, uint32_t* refnum) {
    return OpenLibraryItemRefnum(application, nullptr, library, kLibraryRefClass, refnum);
}

// Opens the library's file in a project of its own, which lives as long as the reference.
MgErr OpenLibraryRefnum(AppRefCore& application, const PathRef& path, int32_t classId, uint32_t* refnum) {
    const ProjectCallScope counted;
    *refnum = 0;
    if (!path.Depth()) return kErrBadArg;
    MgErr err = kErrGeneric;
    PathRef own;
    CProject* const project = CProject::OpenLibraryAsProject(path, kLoadProjectAsksNothing | kLoadProjectSilently, &err,
                                                             QXContext::Find(application.context), true, &own);
    // Opening may fail and still leave err at 0. The generic error keeps the caller from taking
    // that for success.
    if (!project) return err ? err : MgErr{kErrGeneric};
    CProjectItem* item = project->GetLibraryOnlyItem();
    // The path is that of a library within the opened one.
    if (item && !item->GetResolvedPath().Compare(own, PathRef::kExact)) {
        // Runs when the item's path differs from own. The search has to enter libraries, because
        // the wanted one is a member of another. Its result replaces item, also when it is null.
        CProject::Wanted wanted;
        wanted.path = own;
        wanted.parent = project;
        wanted.insideLibraries = true;
        item = project->FindExistingProjectItem(wanted);
    }
    // Loads the library before making a reference, so a file whose library can't be loaded ends in
    // kErrBadArg with *refnum still 0.
    if (item && GetLibraryOfItem(*item, true)) *refnum = NewItemRefnum(application, item, classId);
    // Comes after the reference is made, since the project's life depends on that reference. It
    // also runs when no reference came about.
    project->EndCreation();
    return *refnum ? kErrNone : MgErr{kErrBadArg};
}

// True both for a library that has an image itself and for one whose identity places it inside a
// packed library.
bool IsPackedLibrary(const QXLibrary& library) {
    return library.image || library.GetIdentity().IsInPackedLibrary();
}

// Properties.

static MgErr GiveVersion(const ItemPropertyCall& call, const QXLibrary& library) {
    // Takes an array or another value with elements. An array is resized to four; anything else
    // must already have at least four, and further elements stay as they are.
    QXDataPtr numbers = call.Value();
    constexpr int32_t kNumbers = 4;
    if (!numbers.type) return kErrBadArg;
    if (numbers.type.IsArray())
        if (const MgErr err = numbers.SetArraySize(kNumbers)) return err;
    if (numbers.ArrayElementCount() < kNumbers) return kErrBadArg;
    for (int32_t i = 0; i < kNumbers; i++) numbers.Element(i).SetInt32(library.version[i]);
    return kErrNone;
}
static MgErr GiveFriends(const ItemPropertyCall& call, const QXLibrary& library) {
    std::vector<std::string> names;
    for (const LinkRef* const ref : library.GetHeldLinkRefs())
        if (ref->IsKindOf(kLibraryToFriend)) names.push_back(ref->GetIdentity().GetDisplayString());
    return GiveTexts(call.Value(), names);
}

// A mark that programs set for each other. It lasts as long as the library is in memory.
static MgErr AccessMark(const ItemPropertyCall& call, QXLibrary& library) {
    constexpr char kName[] = "marked by programs";
    bool isSet = false;
    const CProjectDataItem::Ref& bag = library.root.GetBag();
    // A write stores the new value and gives nothing back. A read of a library that was never
    // marked gives false, the starting value of isSet.
    if (!call.IsRead()) bag->SetBool(kName, call.TakeBool(), false);
    bag->GetBool(kName, &isSet);
    return call.IsRead() ? call.Give(isSet) : MgErr{kErrNone};
}

MgErr AccessLibraryProperty(const ItemPropertyCall& call) {
    constexpr uint32_t kVersion = 0x4D10E801, kQualifiedName = 0x4D10E81D, kFriends = 0x4D10E821,
                       kApplication = 0x4D10E822, kDigest = 0x4D10E81F, kIsPacked = 0x4D10E823,
                       kSourceProject = 0x4D10E824, kPackedId = 0x4D10E825, kMark = 0x4D10E81A;
    const uint32_t id = call.entry.id;
    QXLibrary* const library = GetLibraryOfItem(call.item);
    if (!library) return kErrBadArg;
    // The mark is handled before the test for writes below, as it is the one property here that
    // takes a value.
    if (id == kMark) return AccessMark(call, *library);
    // For these four ids a write isn't refused: it goes on to the switch and is answered like a
    // read.
    const bool isReadAnyway = id == kDigest || (id >= kIsPacked && id <= kPackedId);
    // Refused writes differ in their error: the version isn't supported, three properties are
    // read-only, and any other id isn't served, even if it can be read.
    if (!call.IsRead() && !isReadAnyway)
        return id == kVersion                                                 ? MgErr{kErrNotSupported}
               : id == kQualifiedName || id == kFriends || id == kApplication ? kErrReadOnly
                                                                              : MgErr{kErrNotServed};
    switch (id) {
        case 0x4D10E800:
            return call.Give(library->displayName);
        case kVersion:
            return GiveVersion(call, *library);
        case 0x4D10E802:
            return call.Give(library->description);
        case 0x4D10E804:
            return call.Give(library->helpTag);
        case 0x4D10E805:
            return call.GivePathOf(library->helpPath);
        case 0x4D10E81C:
            return call.Give(call.item.GetName());
        case kQualifiedName:
            return call.Give(library->GetIdentity().GetDisplayString());
        case kDigest:
            // Gives the raw bytes of the digest, not hexadecimal text. The length is passed
            // because a zero byte may stand among them.
            return call.Give(std::string(reinterpret_cast<const char*>(&library->fileDigest), sizeof(MD5Bytes)));
        case kFriends:
            return GiveFriends(call, *library);
        case kApplication:
            return call.Give(NewContextRefnum(QXContext::Find(library->GetIdentity().GetContext())));
        case kIsPacked:
            return call.Give(library->GetIdentity().IsInPackedLibrary());
        case kSourceProject:
            // Only a library with an image of its own can answer this and the next property;
            // others give kErrBadArg.
            return library->image ? call.GivePathOf(library->image->GetSourceProject()) : MgErr{kErrBadArg};
        case kPackedId:
            return library->image ? call.Give(library->image->GetGUID()) : MgErr{kErrBadArg};
        default:
            return kErrNotServed;
    }
}

// A setting in the library's file for which LibraryItem has no field. It belongs to one item, or to the whole library.
static bool IsSettingOn(const LibraryItem& item, const char* name) {
    // A setting that is missing counts as off.
    return item.GetNumber(name, 0) != 0;
}

// Properties of libraries that define controls or nodes.
MgErr AccessXLibraryProperty(const ItemPropertyCall& call) {
    // Loads the library if needed, since the answers come from settings in its file.
    const QXLibrary* const library = GetLibraryOfItem(call.item, true);
    const bool isOne = call.item.IsOfType(kItemTypeXControl) || call.item.IsOfType(kItemTypeDAzav);
    if (!library || !isOne) return kErrBadArg;
    switch (call.entry.id) {
        case 0x06F2F000: {  // the size of a new control; stored as height and width in one number
            constexpr const char* kDropSize = "ZD.XItem.InitialDropSize";
            const bool isSaid = library->root.GetProperties().contains(kDropSize);
            // 0x00320064, for example, gives 50 from the upper half and 100 from the lower.
            // Without the setting, both halves become -1.
            const auto sides = static_cast<uint32_t>(library->root.GetNumber(kDropSize, UINT32_MAX));
            Point size = {static_cast<int16_t>(sides >> 16), static_cast<int16_t>(sides)};
            // For this kind of library GetInitialDropSize may replace the stored size, and its
            // result decides. For the others the size is known only when the file states it.
            const auto* const controls = dynamic_cast<const XCtlInterfaceLinkObj*>(library);
            const MgErr unknown = controls ? GetInitialDropSize(*controls, &size)
                                  : isSaid ? MgErr{kErrNone}
                                           : MgErr{kErrBadArg};
            // The value is given even when the size isn't known, and that error is returned
            // afterwards. An error from giving the value goes first.
            const MgErr err = call.Give({size.h, size.v});
            return err ? err : unknown;
        }
        case 0x06F2F002:
            return call.Give(IsSettingOn(library->root, "ZD.XItem.DeclaredLeakProof"));
        case 0x06F2F003:
            return call.Give(library->root.GetText("ZD.XItem.StyleName"));
        case 0x06F2F004: {
            QXGuidType id;
            // Text that isn't a GUID is answered with the null GUID instead of an error. Going
            // through a GUID also gives valid ids one uniform spelling.
            if (!BracedTextToGuid(library->root.GetText("ZD.XItem.ClassId"), &id)) id = *QXGuidNull();
            return call.Give(GuidToBracedText(id));
        }
        case 0x06F2F005:
            return call.Give(IsSettingOn(library->root, "ZD.XItem.Express"));
        case 0x06F2F006:
            return call.Give(IsSettingOn(library->root, "ZD.XItem.SupportsFatalErrorOut"));
        default:
            return kErrNotServed;
    }
}

// Properties of the folders that stand for the properties of a class.
MgErr AccessPropertyDefinition(const ItemPropertyCall& call) {
    const LibraryItem* const folder = call.item.GetLibraryMembership();
    if (!folder || !call.item.IsOfType(kItemTypePropertyDefinition)) return kErrBadArg;
    switch (call.entry.id) {
        case 0x435C0002:
            return call.Give(IsSettingOn(*folder, "ZD.ClassItem.Deprecated"));
        case 0x435C0003:
            return call.Give(IsSettingOn(*folder, "ZD.ClassItem.RerunWithDefaultValue"));
        // Any id other than the three with a branch or a test here gets the long name. A folder
        // without the wanted text gives its own name.
        default: {  // the short name, or the long one, which nodes show
            const char* const which = call.entry.id == 0x435C0004 ? kPropertyShortName : kPropertyLongName;
            const std::string name = folder->GetText(which);
            return call.Give(name.empty() ? folder->GetName() : name);
        }
    }
}

// Methods.

// The library's entry for the item that the program passes, and without an item that of the library itself.
static LibraryItem* FindEntry(const ItemMethodCall& call, int32_t index) {
    // An item that was passed but can't be used gives null, never the root, so a wrong reference
    // doesn't act on the whole library. The library is compared by address, which also rejects
    // members of a library nested in this one.
    QXLibrary* const library = GetLibraryOfItem(call.item, true);
    if (!library || !call.given.Number(index)) return library ? &library->root : nullptr;
    const CProjectItem* const item = call.Item(index);
    LibraryItem* const member = item ? item->GetLibraryMembership() : nullptr;
    return member && &member->library == library ? member : nullptr;
}
static MgErr GiveScope(const ItemMethodCall& call) {
    const LibraryItem* const member = FindEntry(call, 1);
    if (!member) return kErrNoObject;
    // A folder that doesn't inherit is asked for its own scope, which may be none. Folders that
    // inherit, and items that aren't folders, give the scope that applies to them.
    const bool mayHaveNone = member->IsFolder() && !member->HasInheritedScope();  // its items have their own then
    call.given.Give(0, static_cast<int32_t>(mayHaveNone ? member->GetOwnScope() : member->GetScope()));
    call.given.Give(2, member->HasInheritedScope());
    return kErrNone;
}
static MgErr GiveMemberProperty(const ItemMethodCall& call) {
    LibraryItem* const member = FindEntry(call, 4);
    if (!member) return kErrNoObject;
    const CProjectDataItem::Ref bag = member->GetBag();
    // The error is kept until the end, so output 3 is filled even when the value couldn't be
    // given.
    const MgErr err = GivePropertyValue(call.application, *bag, call.given, call.Item(4));
    const std::string name = call.given.Text(1);
    // Existence is tested first: a property that isn't there is reported as not saved.
    call.given.Give(3, bag->HasProperty(name) && bag->IsPropertySaved(name));
    return err;
}
static MgErr ListMemberProperties(const ItemMethodCall& call) {
    LibraryItem* const member = FindEntry(call, 1);
    if (!member) return kErrNoObject;
    // The list is optional. A program that passes no place for it still learns from the result
    // whether the member exists.
    return call.given.Has(0) ? GiveTexts(call.given.Value(0), member->GetBag()->EnumPropertyNames()) : kErrNone;
}

static MgErr GiveLibraryIcon(const ItemMethodCall& call) {
    QXLibrary* const library = GetLibraryOfItem(call.item, true);
    if (!library) return kErrBadArg;
    // Drawing an icon needs the user interface, so this fails where it can't be started.
    if (!WStartUserInterface()) return kErrNotSupported;
    int32_t icon = NewLibraryIcon(*library);
    MgErr err = kErrNone;
    // A library without an icon of its own gets the image for its type, converted to an icon.
    // Either way the icon belongs to this function from here on; the early returns happen before
    // there is one to release.
    if (!icon) {
        const int32_t ofType = ItemIconForType(call.item.GetTypeGUID(), 0);
        if (!ofType) return kErrBadArg;
        err = IImageToIcon(ofType, kBlackOnWhite, kBlackOnWhite, &icon, kIcon8, nullptr);
        if (err) return err;
    }
    // Output 1 gets the image with 8 bits per pixel and output 2 the one with 1 bit. An output
    // that the program left out is skipped.
    constexpr int32_t kDepths[] = {8, 1};
    for (int32_t i = 0; i < 2 && !err; i++) {
        const QXDataPtr value = call.given.Has(i + 1) ? call.given.Value(i + 1) : QXDataPtr();
        if (!value.data) continue;
        ImageData made = {};
        // The type must be checked before the cast below, which would otherwise write an ImageData
        // over a value of another kind.
        err = IsImageDataType(value.type) ? IImageToImageData(icon, kDepths[i], &made) : MgErr{kErrBadArg};
        // The swap hands the new image to the program's value and leaves the old one in made,
        // which is disposed of next. After an error there is no swap, so the program keeps its old
        // image.
        if (!err) std::swap(*static_cast<ImageData*>(value.data), made);
        IDisposeImageData(&made);
    }
    // Reached after an error in the loop too, so the icon is released on each path that made one.
    IRelease(icon);
    return err;
}

static MgErr FindLibraryData(const ItemMethodCall& call) {
    const QXLibrary* const library = GetLibraryOfItem(call.item, true);
    if (!library) return kErrBadArg;
    const std::string name = call.given.Text(1);
    ItemFilter data;
    data.isRecursive = data.isWhole = true;
    data.type = &kItemTypeLibraryData;
    // The first item with exactly this name wins. The search goes through all levels below the
    // library, so items of nested libraries turn up as well and have to be filtered out.
    for (CProjectItem* const item : ListItemsBelow(call.item, data)) {
        const LibraryItem* const member = item->GetLibraryMembership();  // libraries within this one have data, too
        if (member && &member->library == library && item->GetName() == name) return call.GiveItem(0, item);
    }
    // Clears the output, so the program doesn't go on with a reference from an earlier call.
    call.given.Give(0, 0);
    return kErrNoAttribute;
}

MgErr DoLibraryMethod(const ItemMethodCall& call) {
    switch (call.request.id) {
        case 0x4D10E401:
            return GiveScope(call);
        case 0x4D10E403: {
            const QXLibrary* const library = GetLibraryOfItem(call.item);
            if (!library) return kErrBadArg;
            call.given.Give(0, static_cast<int32_t>(library->GetLock()));
            // The second output is the same for every library.
            call.given.Give(1, false);
            return kErrNone;
        }
        case 0x4D10E404:
            return GiveMemberProperty(call);
        case 0x4D10E407:
            return ListMemberProperties(call);
        case 0x4D10E409:
            return GiveLibraryIcon(call);
        case 0x4D10E40B:
            // Does nothing but log, and reports success, so programs that still call it go on
            // running.
            DbgMsg(kDWarn) << "this method will be gone shortly";
            return kErrNone;
        case 0x4D10E413:
            return FindLibraryData(call);
        case 0x4D10E416:
        case 0x4D10E418:
        case 0x4D10E419:
        case 0x4D10E41A:
        case 0x4D10E420:
        case 0x4D10E422:
        case 0x4D10E424:
        case 0x4D10E425:
            // These ids are known but not carried out. Their error differs from that of the
            // default branch, so a caller can tell them from ids that mean nothing here.
            return kErrNotSupported;
        default:
            return kErrNotServed;
    }
}
