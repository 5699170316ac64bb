/*
 * Answers the framework object for the engine's own item types. One table of types decides what is
 * listed, named and given an item UI. Calls bring IUnknown faces or item identities, which are
 * turned into project items through their GUIDs, and the project's own functions then do the
 * checking and changing. pzGetProvider is the way in and hands out either a new provider or the
 * shared one. Many answers are 0 or 1, where 1 is no error but a refusal or a sign that nothing
 * was found, so callers have to compare values and not just test for failure.
 */
#include "project/ProjectQXProvider.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "libraries/ItemTypeNames.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "project/DiskFolders.h"
#include "project/Project.h"
#include "project/ProjectItemFiles.h"
#include "project/ProjectItemUI.h"
#include "project/ProjectItemWrapper.h"
#include "project/ProjectTexts.h"
#include "project/ProjectUtils.h"
#include "qxrt/Projects.h"
#include "wuq_shared/osdep/WideStr.h"

namespace {

// Also the id by which CreateItemUIForItem knows the one item of the global type that it accepts.
constexpr QXGuidType kProviderID = MakeGuid(0x161ED01D, 0xEC17, 0x4762, 0x8C3045AEF9C17CF8);
// Stands for files with any extension.
constexpr QXGuidType kBoundType = MakeGuid(0x161ED01D, 0xEC45, 0x4762, 0x8C3045AEF9C17CF8);
// Contribute puts this set on its menu command, and ExecuteBatchCommand recognises the command by
// it.
constexpr QXGuidType kCommands = MakeGuid(0x8583DFAF, 0xE528, 0x4F41, 0x992E5AF800837B66);
constexpr int32_t kTextList = 33400, kVICommandText = 162;

// A type in this table is listed and can get an item UI. Its name comes from kNames or else from
// the engine, so a new type needs a name in one of the two.
constexpr QXGuidType kTypes[] = {kItemTypeGlobal,
                                 kItemTypeVI,
                                 kItemTypeDocument,
                                 kItemTypeHelpItem,
                                 kItemTypeHyperlink,
                                 kItemTypeDependencyItem,
                                 kItemTypePaletteMenu,
                                 kItemTypeFolder,
                                 kItemTypeTargetFolder,
                                 kItemTypeProject,
                                 kItemTypeDependencies,
                                 kItemTypeBuild,
                                 kItemTypeClass,
                                 kItemTypeLibrary,
                                 kItemTypeDummy,
                                 kItemTypePropertyDefinition,
                                 kItemTypeClassPrivateData,
                                 kItemTypeXControl,
                                 kItemTypeDAzav,
                                 kItemTypeAbilityVI,
                                 kItemTypePropertyVI,
                                 kItemTypeMethodVI,
                                 kItemTypePropertyFolder,
                                 kItemTypeStatechart,
                                 kItemTypeStatechartVI,
                                 kItemTypeLibraryData,
                                 kItemTypeFunctionBlock,
                                 kItemTypePackedLibrary};

// The names of types that have no name elsewhere in the engine.
constexpr struct {
    QXGuidType type;
    const char* name;
} kNames[] = {{kItemTypeHelpItem, "Help Item"},
              {kItemTypeHyperlink, "Hyperlink"},
              {kItemTypePaletteMenu, "Palette Menu"},
              {kItemTypeTargetFolder, "Target Folder"},
              {kItemTypeDummy, "Dummy"}};

// Goes by the object's GUID instead of casting the pointer, so it does not matter which interface
// the caller passes. A null face or an id without an item gives null, which callers must test.
CProjectItem* ItemOf(IUnknown* face) {
    return face ? FindProjectItemByGUID(GetObjectID(face)) : nullptr;
}

}  // namespace

const InterfaceMapEntry* CProjectQXProvider::GetInterfaceMap() {
    using Self = CProjectQXProvider;
    // Built on the first call and deliberately kept on the heap without being freed, so the
    // pointer from data() stays valid until the process ends.
    static const std::vector<InterfaceMapEntry>& map = *[] {
        auto* const faces = new std::vector<InterfaceMapEntry>{
            FaceOf<Self, IqxChildValidator>(kIqxChildValidatorId),
            FaceOf<Self, IqxItemTypeAttributes>(kIqxItemTypeAttributesId),
            FaceOf<Self, IqxProjectBind2>(kIqxProjectBindId),
            FaceOf<Self, IqxProjectProviderEnvironmentSupport>(kIqxProjectProviderEnvironmentSupportId),
            FaceOf<Self, IqxProjectProvider>(kIqxProjectProviderId),
            FaceOf<Self, IqxProjectSavedForPrevious>(kIqxProjectSavedForPreviousId)};
        // The offsets in the base map count from the CpzProvider part, so the place of that part
        // in the whole object is added to each. If it were at 8, an entry of 16 would become 24.
        const uintptr_t base = FaceOf<Self, CpzProvider>(kIUnknownId).argument;
        for (InterfaceMapEntry face : GetBaseFaces()) {
            face.argument += base;
            faces->push_back(face);
        }
        // Callers get a bare pointer without a length, so this entry has to mark the end.
        faces->push_back(kNoMoreFaces);
        return faces;
    }();
    return map.data();
}

// Makes a provider for each framework object. Callers that only want information share one provider.
int32_t pzGetProvider(uint32_t fresh, void** provider) {
    if (!provider) return kHResultNullPointer;
    *provider = nullptr;
    // The lambda returns nothing, so a failure can only come from something thrown inside it. It
    // is reported as lack of memory, with provider still null.
    return TryMgErr([&] {
        // With fresh set, no search is made, and the caller gets an object of its own.
        CpzProvider* its = fresh ? nullptr : CpzProvider::FindProvider(nullptr);
        if (its) {
            // A provider that was found needs another reference for this caller, while a new one
            // comes with its first.
            its->AddRef();
        } else {
            its = NewComObject<CProjectQXProvider>();
            // A provider made because none was found is not registered, and only its caller knows
            // it.
            if (fresh) CpzProvider::RegisterProvider(its);
        }
        *provider = static_cast<IpzProvider*>(its);
    })
               ? kHResultNoMemory
               : kHResultOK;
}

QXGuidType CProjectQXProvider::GetProviderID() const {
    return kProviderID;
}
void CProjectQXProvider::ListTypes(std::vector<QXGuidType>* types) {
    types->assign(std::begin(kTypes), std::end(kTypes));
    // The types go out in the order of LessGuid, whatever their order in the table.
    std::ranges::sort(*types, LessGuid());
}
HResult CProjectQXProvider::GetItemTypeName(QXGuidType type, wchar_t** out) {
    if (!out) return kHResultNullPointer;
    *out = nullptr;
    const auto isIt = [&](const auto& one) { return QXGuidEqual(one.type, type); };
    // The local names are tried first. What is not among them must be in kTypes to get a name from
    // the engine.
    const auto named = std::ranges::find_if(kNames, isIt);
    if (named != std::end(kNames)) return GiveWideStr(named->name, out);
    const auto isSame = [&](const QXGuidType& one) { return QXGuidEqual(one, type); };
    // The global type is in the table but has no name to give, so it fails like an unknown type.
    if (std::ranges::none_of(kTypes, isSame) || isSame(kItemTypeGlobal)) return kHResultFail;
    return GiveWideStr(::GetItemTypeName(type), out);
}

// Items of a module's own type may also have one of the engine's types, which then counts.
HResult CProjectQXProvider::CreateItemUIForItem(const CZDIM* item, IUnknown* outer, IUnknown* parent, IUnknown** out) {
    if (!item || !out) return kHResultNullPointer;
    // The item's own type comes first and the further ones follow in their order. The first that
    // this provider knows is used.
    std::vector<QXGuidType> types = {item->type};
    if (item->moreTypes) types.insert(types.end(), item->moreTypes, item->moreTypes + item->moreTypeCount);
    for (const QXGuidType& type : types) {
        const auto isIt = [&](const QXGuidType& one) { return QXGuidEqual(one, type); };
        // An item of the global type is accepted only with this provider's id, so the global items
        // of other providers are left to them.
        if (std::ranges::none_of(kTypes, isIt) || (isIt(kItemTypeGlobal) && !QXGuidEqual(item->id, kProviderID)))
            continue;
        // The matched type goes along separately, since it may differ from the type in the item.
        return NewItemUI({*item, parent, *this, type}, outer, out);
    }
    // None of the types is known here, which is not an error.
    return 1;
}

std::string CProjectQXProvider::GetStringByNumber(int32_t number) {
    return GetAppIndString(kTextList, number);
}
HResult CProjectQXProvider::GetTypeAttributes(QXGuidType type, uint32_t* count, QXGuidType** out) {
    return ::GetTypeAttributes(type, count, out);
}

// Checking new children.

HResult CProjectQXProvider::Answer(ChildRefusal refusal) {
    // The plain kChildRefused has no reason to tell, so it is not recorded. Without a site the
    // answer is still given, just without a record.
    if (refusal > kChildRefused && GetSite()) {
        const InterfaceRef services(QueryFor<IpzServiceProvider>(GetSite(), kIpzServiceProviderId));
        InterfaceRef<IqxProjectError> error;
        // QueryService answers zero on success. A site without the error service merely loses the
        // reason.
        if (services &&
            !services->QueryService(kIqxProjectErrorId, kIqxProjectErrorId, reinterpret_cast<void**>(error.Var())) &&
            error)
            error->RecordError(refusal);
    }
    // Turns the reason into 0 for allowed and 1 for refused.
    return refusal != kChildAllowed;
}
// Tests the place alone, without name or path, and records no reason. A parent that is not a known
// item gives 0, so it refuses nothing.
HResult CProjectQXProvider::CanAddChildOfType(uint64_t, QXGuidType type, IUnknown* parent) {
    CProjectItem* const above = ItemOf(parent);
    return above && IsChildPlacementRefused(*above, type);
}
HResult CProjectQXProvider::CanMoveChild(IUnknown* parent, IUnknown* item, uint32_t flags) {
    CProjectItem *const above = ItemOf(parent), *const moved = ItemOf(item);
    if (!above || !moved) return 0;
    // A copy of an item into the build that already holds it is refused. Moving it there, or
    // copying it from elsewhere, is left to the general check.
    if ((flags & kChildIsCopied) && above->IsBuild() && moved->GetParent() == above) return 1;
    return IsChildPlacementRefused(*above, moved->GetTypeGUID());
}
HResult CProjectQXProvider::ValidateNewItem(const wchar_t* name, QXGuidType type, IUnknown* parent,
                                            const wchar_t* path) {
    CProjectItem* const above = ItemOf(parent);
    // An unknown parent allows the item, as in the other checks, and no reason is recorded.
    return above ? Answer(ValidateNewChild(*above, type, Utf8FromWide(name), PathFromWide(path))) : 0;
}
HResult CProjectQXProvider::ValidateExistingItem(IUnknown* parent, IUnknown* item, uint32_t flags, uint64_t) {
    CProjectItem *const above = ItemOf(parent), *const its = ItemOf(item);
    return above && its ? Answer(ValidateChild(*above, *its, flags)) : 0;
}
HResult CProjectQXProvider::FilterChildType(QXGuidType type, IUnknown* item, IUnknown*, uint32_t* out) {
    // Types other than Dependencies pass with 1 and leave out untouched.
    if (!QXGuidEqual(type, kItemTypeDependencies)) return 1;
    CProjectItem* const target = ItemOf(item);
    // A target may have one Dependencies item, so the type passes only where there is none yet.
    // Under other parents, or for a second one, the answer is 0 and out is set to 0.
    if (target && target->TypeHas(kTypeIsTarget) && !target->GetDependenciesItem()) return 1;
    if (out) *out = 0;
    return 0;
}

// Finding items for a path.

HResult CProjectQXProvider::GetBindableTypes(wchar_t*** extensions, QXGuidType** types, uint32_t* count) {
    // Gives one pair of text and type. The two arrays and the text are allocated for the caller,
    // and count stays 0 until all three exist.
    if (!extensions || !types || !count) return kHResultNullPointer;
    *count = 0;
    *types = static_cast<QXGuidType*>(std::malloc(sizeof(QXGuidType)));
    *extensions = static_cast<wchar_t**>(std::malloc(sizeof(wchar_t*)));
    if (!*types || !*extensions || GiveWideStr("", *extensions)) {
        // Freeing null does nothing, so these lines serve whichever allocation failed. The
        // caller's pointers end as null and can't be freed twice.
        std::free(std::exchange(*types, nullptr));
        std::free(std::exchange(*extensions, nullptr));
        return kHResultNoMemory;
    }
    **types = kBoundType;
    *count = 1;
    return kHResultOK;
}

static void FindItems(CProjectItem& item, const PathRef& path, std::vector<CProjectItem*>* found) {
    // An item that matches is still searched below, since files can have items under them. Parents
    // come before their children in the list.
    if (item.TypeHas(kTypeIsFile) && HasFile(item, path)) found->push_back(&item);
    for (ProjectItemIterator children(&item, true); CProjectItem* const child = children.Next();)
        FindItems(*child, path, found);
}

HResult CProjectQXProvider::BindPath(const wchar_t* path, uint32_t kind, IUnknown* item,
                                     const wchar_t* defaultExtension, IUnknown** out) {
    const std::string text = Utf8FromWide(path);
    const size_t dot = text.rfind('.');
    // A dot counts only in the last part of the path: "lib/a.vi" has an extension, "lib.old/a" has
    // none because a slash follows its last dot.
    const bool hasExtension = dot != std::string::npos && text.find('/', dot) == std::string::npos;
    // Without an extension, and with no default to stand in, there is nothing to look for. This
    // return comes before out is touched, so out may hold anything.
    if (!hasExtension && !defaultExtension) return kHResultOK;
    if (!out) return kHResultNullPointer;
    *out = nullptr;
    const CProjectItem* const asked = ItemOf(item);
    // A text without a leading slash is put behind one and read as a Unix path when kind is 0, so
    // "lib/a.vi" becomes "/lib/a.vi". Otherwise the text is taken as a path as it stands.
    const PathRef file = kind || text.starts_with('/') ? PathFromWide(path) : PathRef("/" + text, PathRefFormatUnix());
    if (!asked || !file.IsAPath()) return kHResultFail;
    std::vector<CProjectItem*> found;
    // The item only tells which project is meant. The search starts at the project, not at the
    // item.
    FindItems(*asked->GetProject(), file, &found);
    if (found.empty()) return 1;
    IqxEnumProjectItem* list = nullptr;
    const HResult result = NewItemEnum(found, &list);
    *out = list;
    return result;
}

// Commands and notifications.

HResult CProjectQXProvider::SetItemStates(IEnumZDIM* items, uint32_t state) {
    if (!items) return kHResultNullPointer;
    // Next answers zero while it delivers an identity, which ends the loop at the end of the list
    // or on an error.
    for (ItemIdentifier identity; !items->Next(1, &identity, nullptr);) {
        CProjectItem* const item = FindProjectItemByGUID(identity.id);
        // Items that are gone, or whose UI lacks the interface, are passed over, and the others
        // still get the state.
        const InterfaceRef face(QueryFor<IpzProjectItemUI>(item ? item->GetItemUI() : nullptr, kIpzProjectItemUIId));
        if (face) face->SetState(state);
    }
    return kHResultOK;
}

HResult CProjectQXProvider::Contribute(IEnumZDIM* items, IpzMenuSite* site, uint64_t) {
    if (!site) return kHResultNullPointer;
    if (!items) return 1;
    std::vector<ItemIdentifier> vis;
    // The list may have been read before, so it is set back to its start.
    items->Reset();
    for (ItemIdentifier identity; !items->Next(1, &identity, nullptr); vis.push_back(identity)) {
        const uint32_t kind = GetItemFileKind(FindProjectItemByGUID(identity.id));
        // The command is offered if the whole choice consists of these kinds. One item of another
        // kind, or an id without an item, leaves the menu as it is.
        if (kind != FourCC("QXIN") && kind != FourCC("sVIN") && kind != FourCC("VIMA")) return kHResultOK;
    }
    if (vis.empty()) return kHResultOK;
    const std::string text = GetStringByNumber(kVICommandText);
    // The command record only points to this text, so the holder must live until AddCommand has
    // returned.
    const WideStrHolder first(zd::pemso::Utf8String(text.c_str()).ToWide());
    CommandRecord command = {};
    command.mask = CommandRecord::kText | CommandRecord::kState | CommandRecord::kValue | CommandRecord::kSecondText;
    command.command.set = kCommands;
    command.text = command.secondText = first.Get();
    command.state = 2;
    // The command gets a new list of the items just collected, as the one passed in has been read
    // to its end.
    const InterfaceRef<IEnumZDIM> chosen(NewItemEnumerator(std::move(vis)));
    site->AddCommand(&command, chosen.Get());
    return kHResultOK;
}
HResult CProjectQXProvider::ExecuteBatchCommand(IEnumZDIM*, uint64_t, uint64_t, CommandIdentity command) {
    // Answers 0 for number 0 of this provider's set and 1 for other commands.
    return !QXGuidEqual(command.set, kCommands) || command.number;
}

// Removes the links of folders to folders on disk, which old releases don't know. Their items are saved from then on.
static void ConvertDiskFolders(CProjectItem& item) {
    for (ProjectItemIterator children(&item, true); CProjectItem* const child = children.Next();) {
        // A folder that has a URL is one linked to the disk. Once its URL is emptied below it no
        // longer fits, so a second run leaves it alone.
        if (child->IsFolder() && !child->HasEmptyURL()) {
            SetAutoPopulating(*child, false);
            child->GetDataItem()->RemoveProperty("ZD.DISK");
            child->SetURL(PathRef());
        }
        // Goes on below converted folders too, since a linked folder can lie inside another.
        ConvertDiskFolders(*child);
    }
}
HResult CProjectQXProvider::SaveForPrevious(uint32_t version, IUnknown* project) {
    constexpr uint32_t kLastWithoutDiskFolders = 0x08507FFF;
    // The limit itself still counts as old: 0x08507FFF is converted, 0x08508000 is not.
    if (version > kLastWithoutDiskFolders) return kHResultOK;
    CProjectItem* const root = ItemOf(project);
    if (!root) return kHResultFail;
    // Starts at the project whichever of its items was passed, and changes the open project
    // itself, not a copy of it.
    ConvertDiskFolders(*root->GetProject());
    return kHResultOK;
}
