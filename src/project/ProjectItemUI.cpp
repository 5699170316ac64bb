/*
 * Answers what the framework and modules ask about an engine item: its name, icon, overlays, file
 * check, properties and commands. NewItemUI lets FindMaker choose a class by the item's type, and
 * MakeItemUI makes the object and enters it in the provider's faces map, from which the destructor
 * takes it out again. The object doesn't own its item: functions that need it ask GetItem each
 * time and must cope with null. Property calls go to a bag fetched once in the constructor. The
 * derived classes differ in their interface maps, and some also in icons, commands or answers
 * about variables and deployment.
 */
#include "project/ProjectItemUI.h"

#include <algorithm>
#include <cstdlib>

#include "dialogs/Alerts.h"
#include "libraries/LibraryItem.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/ResourceManager.h"
#include "project/IconOverlays.h"
#include "project/Project.h"
#include "project/ProjectTexts.h"
#include "project/ProjectUtils.h"
#include "qxrt/Variables.h"
#include "variable/VarType.h"
#include "wuq_shared/osdep/WideStr.h"
#include "wuq_shared/qx/EngineText.h"

using zd::pemso::Utf8String;
using zd::pemso::WideString;

CProjectItemUI::CProjectItemUI(const ItemUIMaking& making)
    : m_identity(making.item),
      m_kind(making.kind),
      m_hasParent(making.parent),
      m_provider(InterfaceRef<CpzProvider>::Share(&making.provider)) {
    CProjectItem* const item = FindProjectItemByGUID(making.item.id);
    // Without an item the object is still made, with its identity, kind and provider, but m_life
    // and m_bag stay empty. GetIdentityGUID then works, while GetName and the property functions
    // fail.
    if (!item) return;
    // A second object for the same item is only logged, not refused; the construction goes on.
    if (item->HasItemUI())
        DbgMsg(kDWarnInternal) << "we shouldn't already be bound and connected - we're probably being bound from the "
                                  "wrong orvel";
    m_life = item->GetLife();
    InterfaceRef<IqxProjectItem> wrapper;
    // GetWrapper gives 0 on success. The wrapper is needed only to reach the bag and is released
    // at the end of the constructor. If it can't be had, m_bag stays null and the property
    // functions answer kHResultFail.
    if (!CProjectItem::GetWrapper(item, wrapper.Var())) wrapper->GetPropertyBag(m_bag.Var());
}
CProjectItemUI::~CProjectItemUI() {
    // While a destructor runs, a virtual call gets no further than this class anyway; the
    // qualified name makes that plain.
    CProjectItemUI::Unregister();
}
HResult CProjectItemUI::Unregister() {
    const auto found = m_provider->faces.find(m_identity);
    // Erases the entry only while it still points to this object. MakeItemUI overwrites the entry
    // when it makes another object for the same identity, and the end of the older object must not
    // remove the newer one. The cast matters: with several bases each has its own address, and the
    // map holds the IpzItemUI5 one. A second call finds nothing of its own and changes nothing.
    if (found != m_provider->faces.end() && found->second == static_cast<IpzItemUI5*>(this))
        m_provider->faces.erase(found);
    return kHResultOK;
}
HResult CProjectItemUI::ClearItem() {
    // Only the link to the item is dropped, so GetItem gives null from now on. m_bag is kept, and
    // property calls still reach it.
    m_life.reset();
    return kHResultOK;
}

// Name and identity.

HResult CProjectItemUI::GetName(wchar_t** out) {
    if (!out) return kHResultNullPointer;
    *out = nullptr;
    // The item may be gone by now; the caller then gets kHResultFail and the null stored above.
    const CProjectItem* const item = GetItem();
    return item ? GiveWideStr(item->GetName(), out) : kHResultFail;
}
// Answers from the copy taken when the object was made, so it also works after the item has been
// removed.
HResult CProjectItemUI::GetIdentityGUID(QXGuidType* out) {
    if (!out) return kHResultNullPointer;
    *out = m_identity.id;
    return kHResultOK;
}
HResult CProjectItemUI::GetItemID(CZDIM* out) {
    if (!out) return kHResultNullPointer;
    // An error while the identity is copied is caught here and becomes a result code, as no
    // exception may leave a COM function.
    return TryMgErr([&] { ItemIdentifier::Assign(out, m_identity); }) ? kHResultNoMemory : kHResultOK;
}
HResult CProjectItemUI::EnumItemIDs(IEnumZDIM** out) {
    if (!out) return kHResultNullPointer;
    *out = nullptr;
    // With a parent the answer is success with a null enumerator, so callers must test *out and
    // not only the result. Without a parent the enumerator holds exactly one default
    // ItemIdentifier.
    if (m_hasParent) return kHResultOK;
    return TryMgErr([&] { *out = NewItemEnumerator(std::vector<ItemIdentifier>(1), ShortAnswer::kYes); })
               ? kHResultNoMemory
               : kHResultOK;
}
HResult CProjectItemUI::GetItemUI(IpzItemUI** out) {
    if (!out) return kHResultNullPointer;
    *out = this;
    return kHResultOK;
}
HResult CProjectItemUI::GetProjectItem(IqxProjectItem** out) {
    if (!out) return kHResultNullPointer;
    *out = nullptr;
    // The wrapper is asked for anew on each call; its result code is passed on as it is.
    return GetItem() ? CProjectItem::GetWrapper(GetItem(), out) : kHResultFail;
}
HResult CProjectItemUI::GetPath(wchar_t** out) {
    InterfaceRef<IqxProjectItem> item;
    // The order of the tests keeps a null out from reaching GetURL. Unlike its neighbours this
    // answers kHResultFail for a null out too, turns each failure of GetProjectItem into the same
    // code, and leaves *out untouched in these cases.
    return !out || GetProjectItem(item.Var()) ? kHResultFail : item->GetURL(out);
}
HResult CProjectItemUI::GetProvider(IpzProvider3** out) {
    // The caller gets a reference of its own and has to release it.
    if (!out) return kHResultNullPointer;
    *out = m_provider.Get();
    (*out)->AddRef();
    return kHResultOK;
}
// The three arguments are ignored: the item is destroyed at once, whatever the caller passes.
HResult CProjectItemUI::Delete(uint32_t, uint64_t, uint64_t) {
    CProjectItem* const item = GetItem();
    if (!item) return kHResultFail;
    item->Destroy();
    return kHResultOK;
}

// The icon.

std::string CProjectItemUI::GetIconName(bool isOpen) const {
    // Types that have a fixed icon. A type that isn't listed ends up with one of the folder icons
    // below, so a new type that is no folder needs a row here or a class that overrides
    // GetIconName.
    constexpr struct {
        QXGuidType type;
        const char *icon, *openIcon;  // openIcon: null when it is the same
    } kIcons[] = {{kItemTypeProject, "Project.png", nullptr},
                  {kItemTypeDocument, "additionalfile.png", nullptr},
                  {kItemTypeHelpItem, "Link.png", nullptr},
                  {kItemTypeHyperlink, "Link.png", nullptr},
                  {kItemTypeDependencyItem, "NonFile.png", nullptr},
                  {kItemTypePaletteMenu, "LibMnu.png", nullptr},
                  {kItemTypeLibraryData, "LibData.png", nullptr},
                  {kItemTypeBuild, "Build Specs.png", nullptr},
                  {kItemTypeFunctionBlock, "rtm.png", nullptr},
                  {kItemTypeDummy, "Warning.png", nullptr},
                  {kItemTypeLibrary, "qxlib.png", nullptr},
                  {kItemTypeClass, "UDClass.png", nullptr},
                  {kItemTypeStatechart, "QXStatechart.png", nullptr},
                  {kItemTypePackedLibrary, "qxlibp.png", nullptr},
                  {kItemTypeXControl, "didereda.png", nullptr},
                  {kItemTypeDAzav, "DAzav.png", nullptr},
                  {kItemTypeTargetFolder, "TargetFolder.png", "OpenTargetFolder.png"},
                  {kItemTypePropertyDefinition, "PropFolder.png", "OpenPropFolder.png"},
                  {kItemTypePropertyFolder, "PropFolder.png", "OpenPropFolder.png"}};
    // Compares m_kind, not the type in the identity, so that an item to which a module gave a type
    // of its own still finds the engine's icon. An open kItemTypeTargetFolder gives
    // OpenTargetFolder.png; an open kItemTypeProject gives Project.png, since its openIcon is
    // null.
    for (const auto& one : kIcons)
        if (QXGuidEqual(one.type, m_kind)) return isOpen && one.openIcon ? one.openIcon : one.icon;
    // When the item has been removed, item is null and the plain folder icon is used.
    CProjectItem* const item = GetItem();
    const bool follows = item && (item->IsAutoPopulatingFolder() || item->IsAutoPopulatedSubfolder());
    if (follows) return isOpen ? "SyncOpenFolderStar.png" : "SyncFolderStar.png";
    return isOpen ? "ProjectOpenFolder.png" : "ProjectFolder.png";
}

HResult CProjectItemUI::GetIcon(uint32_t state, uint64_t* out) {
    // The state is compared as a whole, not as a bit: 2 means open, while 3 counts as closed like
    // any other value.
    constexpr uint32_t kOpen = 2;
    if (!out) return kHResultNullPointer;
    *out = 0;
    const std::string name = GetIconName(state == kOpen);
    // The names in this document are never empty; the test is for overrides of GetIconName. The
    // cast to uint32_t below keeps the upper half of the 64 bits zero: an icon number of -1 would
    // be stored as 0xFFFFFFFF, and GetIconWithOverlays casts it back to int32_t.
    if (name.empty()) return kHResultFail;
    *out = static_cast<uint32_t>(GetProviderIcon(name));
    return kHResultOK;
}
// Adds or removes each named overlay and answers 0 when something changed, 1 when nothing did.
// Adding a name twice in one call gives 0, because the first record changed the set. Adding and
// then removing it gives 0 as well, though the set ends as it began. A null array counts as no
// records and gives 1.
HResult CProjectItemUI::SetOverlays(uint32_t count, const IconOverlayRecord* overlays) {
    bool isChanged = false;
    for (uint32_t i = 0; overlays && i < count; i++) {
        const WideString name(overlays[i].name);
        // The |= evaluates its right side each time, so later records are still applied after one
        // has set isChanged; a || in its place would skip them.
        isChanged |= overlays[i].isRemoved ? m_overlays.erase(name) != 0 : m_overlays.insert(name).second;
    }
    return !isChanged;
}
// Builds the icon in three steps: the plain icon from GetIcon, then the check that sets or clears
// the warning overlay, then the composition of all overlays. GetIcon must come first, since the
// last step reads its number back from *out.
HResult CProjectItemUI::GetIconWithOverlays(uint32_t state, uint64_t* out) {
    const HResult result = GetIcon(state, out);
    if (result < 0) return result;
    uint32_t problem = 0;
    // None of the maps below lists this interface. In an aggregate the query goes to the outer
    // object, so a module that wraps the item can put its own check in place of Validate.
    const InterfaceRef ofModule(
        QueryFor<IqxProjectCustomItemValidator>(static_cast<IpzItemUI5*>(this), kIqxProjectCustomItemValidatorId));
    // Without such an object Validate decides. When the module's check fails, the item counts as
    // having no problem, whatever was written to problem before.
    if (!ofModule)
        Validate(&problem);
    else if (ofModule->HasProblem(&problem) < 0)
        problem = 0;
    if (CProjectItem* const item = GetItem()) item->isStatusIconBuilt = problem != 0;
    // The last field is isRemoved. With problem 2 it is false and the warning is added; with
    // problem 0 it is true and a warning from an earlier call is taken away, so the icon recovers
    // once the file is back.
    const IconOverlayRecord warning = {L"WarningOverlay.png", !problem};
    SetOverlays(1, &warning);
    std::vector<std::string> overlays;
    // The set hands out the names in its sort order, not in the order they were added, and that
    // order decides which overlay lies on top.
    for (const WideString& name : m_overlays) overlays.push_back(Utf8FromWide(name.CStr()));
    *out = static_cast<uint32_t>(ComposeOverlayIcon(static_cast<int32_t>(*out), overlays, true));
    return result;
}

HResult CProjectItemUI::Validate(uint32_t* out) {
    // The only problem reported here; 0 stands for none.
    constexpr uint32_t kMissing = 2;
    if (!out) return kHResultNullPointer;
    *out = 0;
    const CProjectItem* const item = GetItem();
    // An item that is gone or has no URL can have no missing file, so it is reported as fine.
    if (!item || item->HasEmptyURL()) return kHResultOK;
    // The result of TryMgErr is dropped on purpose of the flow here: *out is set last, so a path
    // that can't be resolved or tested leaves it 0 and shows no warning.
    TryMgErr([&] {
        const PathRef path = item->GetResolvedPath();
        // Only an absolute or UNC path says where the file must be; for other kinds a failed
        // Exists would prove nothing.
        const bool isPlace = path.IsOfRootKind(PathRef::kAbsolute) || path.IsOfRootKind(PathRef::kUNC);
        // Files inside an archive or library aren't found by Exists and need the second question,
        // which is asked only after the first has failed.
        if (isPlace && !path.Exists() && !zd::pemso::qx::FileExistsInArchiveOrLibrary(AutoPath(path))) *out = kMissing;
    });
    return kHResultOK;
}

// Functions that items of the engine have no use for.

HResult CProjectItemUI::QueryRouted7(int32_t, uint32_t* count, void** out) {
    if (!count || !out) return kHResultNullPointer;
    *count = 0;
    *out = nullptr;
    // 1 is no error: callers that test for a result below zero go on, and find the outputs
    // cleared. Many functions of this class use it to say that they have nothing to offer.
    return 1;
}
HResult CProjectItemUI::QueryRouted8(uint64_t, uint64_t* out, CommandIdentity) {
    if (!out) return kHResultNullPointer;
    *out = 0;
    return 1;
}
HResult CProjectItemUI::GetFlags(uint32_t* out) {
    if (!out) return kHResultNullPointer;
    *out = m_flags;
    return kHResultOK;
}
HResult CProjectItemUI::SetFlags(uint32_t flags) {
    // Replaces all bits at once. To change one, a caller has to read the others with GetFlags
    // first.
    m_flags = flags;
    return kHResultOK;
}
HResult CProjectItemUI::List26(void** out, uint32_t* count) {
    if (!count || !out) return kHResultNullPointer;
    *out = nullptr;
    *count = 0;
    return 1;
}
HResult CProjectItemUI::GetItemList(uint32_t, uint64_t** out, uint32_t* count) {
    if (!count || !out) return kHResultNullPointer;
    *out = nullptr;
    *count = 0;
    // Unlike List26 this reports success; the zero count tells the caller that the list is empty.
    return kHResultOK;
}
HResult CProjectItemUI::Query32(void** out) {
    // A null out is tolerated here and in Query38, and the result is the same with or without it.
    if (out) *out = nullptr;
    return 1;
}
HResult CProjectItemUI::Bindable4(void** out) {
    return Query32(out);
}
HResult CProjectItemUI::Query38(void** out) {
    if (out) *out = nullptr;
    return kHResultNotImplemented;
}
HResult CProjectItemUI::Query4(void** out) {
    return out ? Query38(out) : kHResultFail;
}
HResult CProjectItemUI::Query40(uint32_t* value, void** out) {
    if (!value || !out) return kHResultNullPointer;
    *value = 0;
    *out = nullptr;
    return kHResultOK;
}
HResult CProjectItemUI::GetAttributes(IpzEnumItemUIAttributes** out) {
    if (!out) return kHResultNullPointer;
    *out = nullptr;
    return 1;
}
HResult CProjectItemUI::Query44(uint32_t* out) {
    if (!out) return kHResultNullPointer;
    *out = 1;
    return kHResultOK;
}
HResult CProjectItemUI::GetCommandState(uint32_t* out, CommandIdentity) {
    if (!out) return kHResultNullPointer;
    *out = 0;
    // The base knows no commands, so the state is 0 and the result 1 for each of them.
    return 1;
}
HResult CProjectItemUI::SetCommandState(int32_t, uint32_t* old, CommandIdentity command) {
    // The qualified call stays in the base even if a derived class overrides GetCommandState. The
    // new value is ignored and *old gets 0.
    return CProjectItemUI::GetCommandState(old, command);
}

HResult CProjectItemUI::EnumProperties(IqxEnumPropertyTag** out) {
    // The property functions from here on share one pattern: arguments and result pass through
    // unchanged, and the only failure added here is a missing bag. They don't look at m_life, so
    // what happens after the item's removal is up to the bag.
    return m_bag ? m_bag->EnumProperties(out) : kHResultFail;
}
HResult CProjectItemUI::HasProperty(const wchar_t* name) {
    return m_bag ? m_bag->HasProperty(name) : kHResultFail;
}
HResult CProjectItemUI::RemoveProperty(const wchar_t* name) {
    return m_bag ? m_bag->RemoveProperty(name) : kHResultFail;
}
HResult CProjectItemUI::SetBooleanProperty(const wchar_t* name, uint32_t value, uint32_t saved) {
    return m_bag ? m_bag->SetBooleanProperty(name, value, saved) : kHResultFail;
}
HResult CProjectItemUI::SetIntegerProperty(const wchar_t* name, int32_t value, uint32_t saved) {
    return m_bag ? m_bag->SetIntegerProperty(name, value, saved) : kHResultFail;
}
HResult CProjectItemUI::SetUnsignedProperty(const wchar_t* name, uint32_t value, uint32_t saved) {
    return m_bag ? m_bag->SetUnsignedProperty(name, value, saved) : kHResultFail;
}
HResult CProjectItemUI::SetStringProperty(const wchar_t* name, const wchar_t* value, uint32_t saved) {
    return m_bag ? m_bag->SetStringProperty(name, value, saved) : kHResultFail;
}
HResult CProjectItemUI::SetBinaryProperty(const wchar_t* name, uint32_t size, const uint8_t* bytes, uint32_t saved) {
    return m_bag ? m_bag->SetBinaryProperty(name, size, bytes, saved) : kHResultFail;
}
HResult CProjectItemUI::SetItemReferenceProperty(const wchar_t* name, const wchar_t* value, uint32_t saved) {
    return m_bag ? m_bag->SetItemReferenceProperty(name, value, saved) : kHResultFail;
}
HResult CProjectItemUI::SetString8Property(const wchar_t* name, const wchar_t* value, uint32_t saved) {
    return m_bag ? m_bag->SetString8Property(name, value, saved) : kHResultFail;
}
HResult CProjectItemUI::SetPathProperty(const wchar_t* name, Path value, uint32_t saved) {
    return m_bag ? m_bag->SetPathProperty(name, value, saved) : kHResultFail;
}
HResult CProjectItemUI::GetBooleanProperty(const wchar_t* name, uint32_t* out) {
    return m_bag ? m_bag->GetBooleanProperty(name, out) : kHResultFail;
}
HResult CProjectItemUI::GetIntegerProperty(const wchar_t* name, int32_t* out) {
    return m_bag ? m_bag->GetIntegerProperty(name, out) : kHResultFail;
}
HResult CProjectItemUI::GetUnsignedProperty(const wchar_t* name, uint32_t* out) {
    return m_bag ? m_bag->GetUnsignedProperty(name, out) : kHResultFail;
}
HResult CProjectItemUI::GetStringProperty(const wchar_t* name, wchar_t** out) {
    return m_bag ? m_bag->GetStringProperty(name, out) : kHResultFail;
}
HResult CProjectItemUI::GetBinaryProperty(const wchar_t* name, uint32_t* size, uint8_t** out) {
    return m_bag ? m_bag->GetBinaryProperty(name, size, out) : kHResultFail;
}
HResult CProjectItemUI::GetItemReferenceProperty(const wchar_t* name, wchar_t** out) {
    return m_bag ? m_bag->GetItemReferenceProperty(name, out) : kHResultFail;
}
HResult CProjectItemUI::GetString8Property(const wchar_t* name, wchar_t** out) {
    return m_bag ? m_bag->GetString8Property(name, out) : kHResultFail;
}
HResult CProjectItemUI::GetPathProperty(const wchar_t* name, Path* out) {
    return m_bag ? m_bag->GetPathProperty(name, out) : kHResultFail;
}
HResult CProjectItemUI::RemoveAllProperties() {
    return m_bag ? m_bag->RemoveAllProperties() : kHResultFail;
}
HResult CProjectItemUI::SetDoubleProperty(const wchar_t* name, double value, uint32_t saved) {
    return m_bag ? m_bag->SetDoubleProperty(name, value, saved) : kHResultFail;
}
HResult CProjectItemUI::GetDoubleProperty(const wchar_t* name, double* out) {
    return m_bag ? m_bag->GetDoubleProperty(name, out) : kHResultFail;
}
HResult CProjectItemUI::GetPropertyType(const wchar_t* name, uint32_t* out) {
    return m_bag ? m_bag->GetPropertyType(name, out) : kHResultFail;
}
HResult CProjectItemUI::IsPropertyFlagSet(const wchar_t* name) {
    return m_bag ? m_bag->IsPropertyFlagSet(name) : kHResultFail;
}

// The faces for the different types.
namespace {

// Several ids share one base because a later version of a COM interface extends the earlier ones,
// so the newest also serves callers that ask for an old one. The list depends on Class, since
// where a base lies within an object differs from class to class.
template <class Class>
std::vector<InterfaceMapEntry> FacesForTheFramework() {
    return {FaceOf<Class, IpzItemUI5>(kIpzItemUIId),
            FaceOf<Class, IpzItemUI5>(kIpzItemUI2Id),
            FaceOf<Class, IpzItemUI5>(kIpzItemUI3Id),
            FaceOf<Class, IpzItemUI5>(kIpzItemUI4Id),
            FaceOf<Class, IpzItemUI5>(kIpzItemUI5Id),
            FaceOf<Class, IpzBindable2>(kIpzBindableId),
            FaceOf<Class, IpzBindable2>(kIpzBindable2Id),
            FaceOf<Class, IpzUnBindable>(kIpzUnBindableId),
            FaceOf<Class, IpzPersistableItem3>(kIpzPersistableItemId),
            FaceOf<Class, IpzPersistableItem3>(kIpzPersistableItem2Id),
            FaceOf<Class, IpzPersistableItem3>(kIpzPersistableItem3Id),
            FaceOf<Class, IpzReportable>(kIpzReportableId),
            FaceOf<Class, IpzTechSupport>(kIpzTechSupportId),
            FaceOf<Class, IpzDeviceOverride>(kIpzDeviceOverrideId),
            FaceOf<Class, IpzCommand2>(kIpzCommandId),
            FaceOf<Class, IpzCommand2>(kIpzCommand2Id),
            FaceOf<Class, IpzPopupMenu>(kIpzPopupMenuId),
            FaceOf<Class, IpzMenu>(kIpzMenuId),
            FaceOf<Class, IpzToolbar>(kIpzToolbarId),
            FaceOf<Class, IpzStatusbar>(kIpzStatusbarId)};
}
template <class Class>
const std::vector<InterfaceMapEntry>& MakeMap(std::initializer_list<InterfaceMapEntry> more) {
    // Never freed. Callers keep the reference in a static variable, so there is one map for each
    // class, and it is still there for objects that are queried while the program shuts down.
    auto* const map = new std::vector<InterfaceMapEntry>(FacesForTheFramework<Class>());
    map->insert(map->end(), {FaceOf<Class, IpzProjectItemUI>(kIpzProjectItemUIId),
                             FaceOf<Class, IpzProjectItemValidator>(kIpzProjectItemValidatorId),
                             FaceOf<Class, IqxProjectPropertyBag>(kIqxProjectPropertyBagId),
                             FaceOf<Class, IqxProjectCutCopyPaste3>(kIqxProjectCutCopyPasteId),
                             FaceOf<Class, IqxProjectCutCopyPaste3>(kIqxProjectCutCopyPaste2Id),
                             FaceOf<Class, IqxProjectCutCopyPaste3>(kIqxProjectCutCopyPaste3Id),
                             FaceOf<Class, IqxProjectInternalItemUI>(kIqxProjectInternalItemUIId)});
    map->insert(map->end(), more);
    // Has to come last: readers get only a pointer to the first entry and no length, so entries
    // behind this mark would not be found.
    map->push_back(kNoMoreFaces);
    return *map;
}

// The count is fixed for each class: 1 for a VI, and INT32_MAX, which is no limit in practice, for
// a library.
template <int32_t countAtATime>
class DeployFace : public IqxProjectDeployItem {
public:
    HResult GetDeployCount(uint32_t* out) override { return Give(out, countAtATime); }
    HResult GetDeployValue(uint32_t* out) override { return Give(out, 3); }
    HResult Deploy5() override { return 0; }

private:
    static HResult Give(uint32_t* out, uint32_t value) {
        // A null pointer gives kHResultBadArg here, not the kHResultNullPointer of CProjectItemUI.
        if (!out) return kHResultBadArg;
        *out = value;
        return kHResultOK;
    }
};

// The parameter is what Namespace5 and Namespace6 answer: 0 for libraries, 1 for VIs and function
// blocks.
template <int32_t answer>
class VariableFace : public IqxVariableNamespaceItemUI {
public:
    // The variables of a library are stored in the library's file.
    HResult GetVariableBag(IUnknown* object, IqxProjectPropertyBag** out) override {
        // The library is the object that the caller passes in, not the item behind this face.
        const InterfaceRef library(QueryFor<ILibraryExtension>(object, kILibraryExtensionId));
        InterfaceRef<ILibraryPropertyBag> bag;
        // A success without a bag is treated as a failure too, since the next line needs the
        // pointer.
        if (!library || library->GetLibraryPropertyBag(bag.Var()) < 0 || !bag) return kHResultFail;
        // QueryInterface gives the caller a reference of its own, so the local one can go at the
        // end of the function.
        return bag->QueryInterface(kIqxProjectPropertyBagId, reinterpret_cast<void**>(out));
    }
    HResult GetVariableKinds(uint32_t* count, wchar_t*** out) override {
        return GiveTexts({"zd.variable.Memory", "zd.variable.Alias"}, count, out);
    }
    HResult Namespace5() override { return answer; }
    HResult Namespace6() override { return answer; }
};

// For types that FindMaker has no special class for, such as plain folders. It has the common
// faces and no others.
class PlainItemUI : public CProjectItemUI {
public:
    using CProjectItemUI::CProjectItemUI;
    // Static, so it is chosen by the class named in the code and not by the object. Each class
    // that MakeItemUI is used with therefore needs its own version, built with its own type.
    static const InterfaceMapEntry* GetInterfaceMap() {
        static const std::vector<InterfaceMapEntry>& map = MakeMap<PlainItemUI>({});
        return map.data();
    }
};

// The face of the provider itself, which is no item of a project.
class GlobalItemUI : public CProjectItemUI {
public:
    using CProjectItemUI::CProjectItemUI;
    static const InterfaceMapEntry* GetInterfaceMap() {
        static const std::vector<InterfaceMapEntry>& map = *[] {
            // Doesn't use MakeMap, so queries for the project interfaces, such as the property bag
            // or the validator, find no entry here, although the class inherits their functions.
            auto* const faces = new std::vector<InterfaceMapEntry>(FacesForTheFramework<GlobalItemUI>());
            faces->push_back(kNoMoreFaces);
            return faces;
        }();
        return map.data();
    }
};

// Differs from PlainItemUI only in that it also answers for IqxNamespaceItemUI.
class ProjectRootItemUI : public CProjectItemUI, public IqxNamespaceItemUI {
public:
    using CProjectItemUI::CProjectItemUI;
    static const InterfaceMapEntry* GetInterfaceMap() {
        using Self = ProjectRootItemUI;
        static const std::vector<InterfaceMapEntry>& map =
            MakeMap<Self>({FaceOf<Self, IqxNamespaceItemUI>(kIqxNamespaceItemUIId)});
        return map.data();
    }
};

// The types of a control's data and state have icons of their own.
std::string AbilityIconName(const CProjectItem& item) {
    const LibraryItem* const member = item.GetLibraryMembership();
    // An ability that is listed in no library has no name to judge by and gets the general icon.
    if (!member) return "GIAbility.png";
    // The name comes from the library's entry, not from the item. The comparison is exact: "Data"
    // gives XCtlData.png, but "data" gives GIAbility.png.
    const std::string name = member->GetText("ZD.XItem.Name");
    return name == "Data" ? "XCtlData.png" : name == "State" ? "XState.png" : "GIAbility.png";
}

class VIItemUI : public CProjectItemUI, public DeployFace<1>, public VariableFace<1>, public IqxScriptConfiguration {
public:
    using CProjectItemUI::CProjectItemUI;
    static const InterfaceMapEntry* GetInterfaceMap() {
        using Self = VIItemUI;
        // Inheriting an interface isn't enough: a query finds only what the map lists, so a new
        // base of this class needs an entry here too.
        static const std::vector<InterfaceMapEntry>& map =
            MakeMap<Self>({FaceOf<Self, IqxProjectDeployItem>(kIqxProjectDeployItemId),
                           FaceOf<Self, IqxVariableNamespaceItemUI>(kIqxVariableNamespaceItemUIId),
                           FaceOf<Self, IqxScriptConfiguration>(kIqxScriptConfigurationId)});
        return map.data();
    }
    HResult GetConfiguration(void** out) override {
        if (!out) return kHResultNullPointer;
        *out = nullptr;
        return kHResultFail;
    }
    HResult GetConfigurationKeys(uint32_t* count, wchar_t*** out) override {
        return GiveTexts({"configString.name", "configString.guid", "ZD.QX.FPGA.InterfaceBitfile",
                          "ZD.QX.FPGA.viSignature", "BuildSpec", "SimulationBuildSpec", "Resource"},
                         count, out);
    }

protected:
    // The first match wins: the item's type, then its role as private data, then the kind of file,
    // and last the library around it. A VI has no open state, so the argument isn't used.
    std::string GetIconName(bool) const override {
        CProjectItem* const item = GetItem();
        if (!item) return "VI.png";
        if (item->IsOfType(kItemTypeAbilityVI)) return AbilityIconName(*item);
        if (item->IsOfType(kItemTypePropertyVI)) return "XIProperty.png";
        if (item->IsOfType(kItemTypeMethodVI)) return "XIMethod.png";
        // Stands before the kinds of file; otherwise private data stored as a QXCC file would get
        // ctl.png.
        if (item->IsClassPrivateData()) return "UDClass Data.png";
        // These kinds don't look at the owner: a QXCC file in a class gets the same icon as one
        // outside.
        const uint32_t kind = GetItemFileKind(item);
        if (kind == FourCC("VIMA")) return "vim.png";
        if (kind == FourCC("QXCC")) return "ctl.png";
        if (kind == FourCC("sVCC")) return "ctt.png";
        if (kind == FourCC("sVIN")) return "vit.png";
        const CProjectItem* owner = item->GetParent();
        // Noted before the loop, which moves owner away from the direct parent. For a VI in a
        // property definition of a class this is true, the loop climbs to the class, and the icon
        // is UDClass Property.png. With a folder between the VI and the definition it is false and
        // the icon is UDClass VI.png.
        const bool isAccessor = owner && owner->IsOfType(kItemTypePropertyDefinition);
        while (owner && !owner->TypeHas(kTypeIsLibrary)) owner = owner->GetParent();
        // Only the nearest library counts: a VI in a plain library that itself lies in a class
        // gets VI.png.
        if (!owner || !owner->IsOfType(kItemTypeClass)) return "VI.png";
        return isAccessor ? "UDClass Property.png" : "UDClass VI.png";
    }
};

// 0 when the machine needs an engine of its own for a variable below the item; 1 when it doesn't.
HResult FindDeployedVariable(const CProjectItem& item) {
    // Searches depth first. With a variable of another deploy type followed by a folder that holds
    // a kByScanEngine one, the first child gives 1, the call for the folder gives 0, and 0 is
    // returned.
    for (ProjectItemIterator children(&item); const CProjectItem* const child = children.Next();) {
        uint32_t type = 0;
        HResult result = 1;
        if (!child->IsOfType(kItemTypeVariable))
            result = FindDeployedVariable(*child);
        else if (zd_variable_GetDeployType(child->GetVariableHandle(), &type))
            result = kHResultFail;
        else if (type == zd::variable::VarTypeBase::kByScanEngine)
            result = kHResultOK;
        // The first answer other than 1 ends the search, and that may be a failure: when a deploy
        // type can't be read, variables further on are no longer looked at.
        if (result != 1) return result;
    }
    // Also the answer for an item without children.
    return 1;
}

class LibraryItemUI : public CProjectItemUI,
                      public IqxNamespaceItemUI,
                      public DeployFace<INT32_MAX>,
                      public VariableFace<0>,
                      public IqxAssemblyDeploymentSupport {
public:
    using CProjectItemUI::CProjectItemUI;
    static const InterfaceMapEntry* GetInterfaceMap() {
        using Self = LibraryItemUI;
        static const std::vector<InterfaceMapEntry>& map =
            MakeMap<Self>({FaceOf<Self, IqxNamespaceItemUI>(kIqxNamespaceItemUIId),
                           FaceOf<Self, IqxProjectDeployItem>(kIqxProjectDeployItemId),
                           FaceOf<Self, IqxVariableNamespaceItemUI>(kIqxVariableNamespaceItemUIId),
                           FaceOf<Self, IqxAssemblyDeploymentSupport>(kIqxAssemblyDeploymentSupportId)});
        return map.data();
    }
    // Looks through the whole tree on each call; nothing is remembered. Note that 0 means yes
    // here.
    HResult HasDeployedVariable() override { return GetItem() ? FindDeployedVariable(*GetItem()) : kHResultFail; }
    HResult GetAssemblyName(wchar_t** out) override { return GetName(out); }
    HResult Assembly5() override { return 1; }
    HResult Assembly6() override { return HasDeployedVariable(); }
};

// Offers the same variable kinds as a VI, but gives no bag for them.
class FunctionBlockItemUI : public CProjectItemUI, public VariableFace<1> {
public:
    using CProjectItemUI::CProjectItemUI;
    static const InterfaceMapEntry* GetInterfaceMap() {
        using Self = FunctionBlockItemUI;
        static const std::vector<InterfaceMapEntry>& map =
            MakeMap<Self>({FaceOf<Self, IqxVariableNamespaceItemUI>(kIqxVariableNamespaceItemUIId)});
        return map.data();
    }
    // Hides the version in VariableFace, which would look for a library in the object. *out isn't
    // written.
    HResult GetVariableBag(IUnknown*, IqxProjectPropertyBag**) override { return kHResultNotImplemented; }
};

// Stands in for an item whose module isn't installed, and tells the user so.
class DummyItemUI : public CProjectItemUI, public IqxProjectDummyItemUI {
public:
    using CProjectItemUI::CProjectItemUI;
    static const InterfaceMapEntry* GetInterfaceMap() {
        using Self = DummyItemUI;
        static const std::vector<InterfaceMapEntry>& map =
            MakeMap<Self>({FaceOf<Self, IqxProjectDummyItemUI>(kIqxProjectDummyItemUIId)});
        return map.data();
    }
    HResult ExecuteCommand(CommandIdentity command) override {
        // The one command of this object has number 0 in its own set. Other commands get 1, as
        // from the base.
        if (!IsOwn(command) || command.number) return 1;
        OneButtonAlertStd(GetAppIndString(kTextList, kWhyText), GetAppIndString(kTextList, kButtonText),
                          GetAppIndString(kTextList, kTitleText));
        return kHResultOK;
    }
    HResult GetCommandState(uint32_t* out, CommandIdentity command) override {
        // The base deals with both exceptions: kHResultNullPointer for a null out, and state 0
        // with result 1 for a foreign command. The number isn't compared, so all commands of the
        // own set share one state.
        if (!out || !IsOwn(command)) return CProjectItemUI::GetCommandState(out, command);
        *out = m_state;
        return kHResultOK;
    }
    HResult SetCommandState(int32_t value, uint32_t* old, CommandIdentity command) override {
        // Hands out the old state before it is overwritten. A null old or a foreign command gives
        // a result other than 0, and m_state then stays as it was.
        const HResult result = DummyItemUI::GetCommandState(old, command);
        if (result || !IsOwn(command)) return result;
        m_state = static_cast<uint32_t>(value);
        IpzProviderHost* const host = GetProvider().GetHost();
        // Called after m_state has been set, so a host that asks back at once sees the new state.
        // Without a host the change takes effect silently.
        if (host) host->CommandStateChanged(GetIdentity().id, m_state, command);
        return kHResultOK;
    }
    HResult ContributePopupMenu(uint32_t, IpzMenuSite* site) override {
        if (!site) return kHResultNullPointer;
        // Has to outlive the call of AddCommand, because the record only points to the text.
        const WideStrHolder text(Utf8String(GetAppIndString(kTextList, kMenuText).c_str()).ToWide());
        // Zeroes all fields, among them some that the mask announces but nobody sets below, and
        // the command number. This 0 is the number that ExecuteCommand expects.
        CommandRecord record = {};
        record.mask = CommandRecord::kCommand | CommandRecord::kText | CommandRecord::kState | CommandRecord::kValue |
                      CommandRecord::kImage | CommandRecord::kPosition | CommandRecord::kSecondText;
        record.position = 1;
        record.command.set = kCommands;
        record.text = text.Get();
        record.state = m_state;
        site->AddCommand(&record, nullptr);
        return kHResultOK;
    }

private:
    static constexpr QXGuidType kCommands = MakeGuid(0xD5775679, 0xC9C6, 0x419C, 0x82873B07DC7D4649);
    static constexpr int32_t kTextList = 33400, kMenuText = 25, kButtonText = 46, kWhyText = 75, kTitleText = 78;
    // Looks at the set alone; ExecuteCommand tests the number itself.
    static bool IsOwn(const CommandIdentity& command) { return QXGuidEqual(command.set, kCommands); }
    // Kept in the object only, so a new object for the same item starts again with this value.
    uint32_t m_state = 2;
};

using Make = IUnknown* (*)(const ItemUIMaking& making, IUnknown* outer);
template <class Kind>
IUnknown* MakeItemUI(const ItemUIMaking& making, IUnknown* outer) {
    auto* const made = new CZDComObject<Kind>(making);
    // In a COM aggregate the other interfaces count their references on the outer object. This one
    // counts on the object itself, so the outer object can hold and release it without holding
    // itself.
    IUnknown* const own = made->GetOwnUnknown();
    own->AddRef();
    if (outer) made->SetOuter(outer);
    // A bare pointer without a reference: the map doesn't keep the object alive, and Unregister in
    // the destructor must remove the entry. An older entry for the same identity is replaced.
    making.provider.faces[ItemIdentifier(making.item)] = static_cast<IpzItemUI5*>(made);
    return own;
}

// The attributes are tested before the single types, and the library first: a type with both
// attributes gets LibraryItemUI. A maker is always found, as PlainItemUI takes the rest.
Make FindMaker(const QXGuidType& type) {
    if (CTypeAttributes::Has(type, kTypeIsLibrary)) return MakeItemUI<LibraryItemUI>;
    if (CTypeAttributes::Has(type, kTypeIsVI)) return MakeItemUI<VIItemUI>;
    if (QXGuidEqual(type, kItemTypeFunctionBlock)) return MakeItemUI<FunctionBlockItemUI>;
    if (QXGuidEqual(type, kItemTypeDummy)) return MakeItemUI<DummyItemUI>;
    if (QXGuidEqual(type, kItemTypeProject)) return MakeItemUI<ProjectRootItemUI>;
    if (QXGuidEqual(type, kItemTypeGlobal)) return MakeItemUI<GlobalItemUI>;
    return MakeItemUI<PlainItemUI>;
}

}  // namespace

HResult NewItemUI(const ItemUIMaking& making, IUnknown* outer, IUnknown** out) {
    // *out is written only when everything worked. Errors from the constructor or from the entry
    // in the map are caught and become kHResultNoMemory. out itself must not be null.
    return TryMgErr([&] { *out = FindMaker(making.kind)(making, outer); }) ? kHResultNoMemory : kHResultOK;
}
