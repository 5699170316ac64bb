// The interfaces by which modules outside of the engine see a project: its items, the contexts of its targets, and the
// VIs in these. Modules are built against this header, so the order of the functions must not change.
//
// Results: 0; 1 when nothing was found; negative failures. Texts that come out are a WideStr, which the caller frees;
// interfaces come with a reference. AddRef, Release and QueryInterface may be called on any thread, all other functions
// only on the UI thread.
#pragma once
#include "mgcore/QXGuid.h"
#include "qxrt/Paths.h"
#include "wuq_shared/IUnknown.h"

// The functions below use these types through pointers, so a module can be built without their
// definitions. Some of them are defined further down in this header.
class CProjectItem;
class IEnumZDIM;
class IpzItemUI3;
class IqxContext;
class IqxEnumProjectItem;
class IqxProject;
class IqxProjectData;          // see ProjectDataFace.h
class IqxProjectDataObserver;  // see libraries/ProjectData.h
class IqxProjectExternalDoc;
class IqxProjectItem;
class IqxProjectPropertyBag;
class QXContext;
struct CZDIM;
struct QualifiedNameRecord;

// Kinds of changes. Functions that have nothing to say about a kind answer null or an empty text.
enum ProjectItemChangeKind : uint32_t {
    // Each kind has a bit of its own, so several fit into one mask: 2 | 8 = 10 stands for a new
    // name and a new parent.
    kNameChanged = 2,
    kURLChanged = 4,
    kParentChanged = 8,
    kPropertyChanged = 16,
    kOrderChanged = 32,
    kAncestorMoved = 64,
};
// Describes one change. GetKind tells which of the other getters has something to say. They give
// the state before the change; the present state is read from the item that GetItem returns.
class IqxProjectItemChange : public IUnknown {
public:
    virtual HResult GetKind(uint32_t* out) = 0;
    virtual HResult GetItem(IqxProjectItem** out) = 0;
    virtual HResult GetOldName(wchar_t** out) = 0;
    virtual HResult GetOldURL(wchar_t** out) = 0;
    virtual HResult GetOtherItem(IqxProjectItem** out) = 0;        // the old parent, or the ancestor that moved
    virtual HResult GetPreviousSibling(IqxProjectItem** out) = 0;  // the sibling that was in front before
    // Two texts come out of one call, and the caller has to free both.
    virtual HResult GetPropertyChange(wchar_t** name, wchar_t** oldValue) = 0;
};
// An interface ID is part of the contract with modules that are already built: they pass it to
// QueryInterface, and with another value they would no longer find the interface.
constexpr InterfaceId kIqxProjectItemChangeId = MakeInterfaceId(0x48D155CD, 0xECCB, 0x4B3A, 0x88295245149FF429);

// Is told about changes of an item and everything below it. Empty lists are null.
class IqxProjectItemObserver : public IUnknown {
public:
    // One call can bring additions, removals and changes together. Loop by the counts, since an
    // empty list is null. By the rules of COM, an observer that keeps an item beyond the call
    // needs a reference of its own.
    virtual HResult OnItemsChanged(uint32_t addedCount, IqxProjectItem* const* added, uint32_t removedCount,
                                   IqxProjectItem* const* removed, uint32_t changeCount,
                                   IqxProjectItemChange* const* changes) = 0;
};
// Has no functions of its own: what counts is how long it lives. DeferNotify hands it out.
class IqxProjectItemNotifyCookie : public IUnknown {};  // releasing the last reference ends the deferral
// The caller's test for FindItem and FindItems. The result and *descend are separate answers: a
// selector may return 1 for a folder and leave *descend at 1, so that the search goes on inside
// it, or select an item and skip what is below.
class IqxProjectItemSelector : public IUnknown {
public:
    // 0: selects the item. *descend is 1 before the call; 0 skips everything below the item.
    virtual HResult Select(IqxProjectItem* item, uint32_t* descend) = 0;
};
constexpr InterfaceId kIqxProjectItemObserverId = MakeInterfaceId(0xC035F9DF, 0x7090, 0x4707, 0xB34A620C93DC3941);
constexpr InterfaceId kIqxProjectItemNotifyCookieId = MakeInterfaceId(0xCCC1FFFD, 0x18CE, 0x48FC, 0x9051FA32944CA8B4);
constexpr InterfaceId kIqxProjectItemSelectorId = MakeInterfaceId(0x4EAF6644, 0x35FB, 0x441A, 0x8EC2144B443480C8);

// The functions are called by their position. The three of IUnknown take slots 0 to 2, so
// GetProject is slot 3 and Reserved7 is slot 7. A Reserved function must stay where it is: without
// it, the later ones would move up, and a built module would call the wrong function.
class IqxProjectItem : public IUnknown {
public:
    // A project is an item as well, since IqxProject derives from this interface. IsProject tells
    // the two apart.
    virtual HResult GetProject(IqxProject** out) = 0;
    virtual HResult GetIM(CZDIM* out) = 0;  // the identity of the item
    virtual HResult GetName(wchar_t** out) = 0;
    virtual HResult SetName(const wchar_t* name) = 0;
    virtual HResult Reserved7() = 0;
    virtual HResult GetURL(wchar_t** out) = 0;  // the path of the item's file
    virtual HResult SetURL(const wchar_t* url) = 0;
    virtual HResult GetParent(IqxProjectItem** out) = 0;
    virtual HResult EnumChildren(IqxEnumProjectItem** out) = 0;
    virtual HResult AddNewItem(QXGuidType type, const wchar_t* name, uint64_t options, IqxProjectItem** out) = 0;
    virtual HResult AddNewItemWithPath(QXGuidType type, const wchar_t* name, const wchar_t* path, uint64_t options,
                                       IqxProjectItem** out) = 0;
    virtual HResult Reserved14() = 0;
    virtual HResult FindItemByGUID(QXGuidType id, IqxProjectItem** out) = 0;  // searches the whole project
    // This and the next three search below the item.
    virtual HResult FindItem(IqxProjectItemSelector* selector, IqxProjectItem** out) = 0;
    virtual HResult FindItems(IqxProjectItemSelector* selector, IqxEnumProjectItem** out) = 0;
    virtual HResult FindItemByName(const wchar_t* name, IqxProjectItem** out) = 0;
    virtual HResult FindItemsByType(QXGuidType type, IqxEnumProjectItem** out) = 0;
    // The cookie that comes out is a plain number for RemoveObserver. It has nothing to do with
    // the cookie interface of DeferNotify.
    virtual HResult AddObserver(IqxProjectItemObserver* observer, uint32_t typeCount, const QXGuidType* types,
                                uint32_t* cookie) = 0;
    virtual HResult RemoveObserver(uint32_t cookie) = 0;
    virtual HResult IsProject(uint32_t* out) = 0;
    // Must stay valid until it is unregistered.
    virtual HResult RegisterWithProjectData(IqxProjectDataObserver* observer) = 0;
    // Takes the same pointer as the registration did, and has to be called before that observer is
    // destroyed.
    virtual HResult UnregisterFromProjectData(IqxProjectDataObserver* observer) = 0;
    virtual HResult GetPropertyBag(IqxProjectPropertyBag** out) = 0;
    virtual HResult TypeShowsChildren(uint32_t* out) = 0;
    virtual HResult QueryFlag27(uint32_t* out) = 0;
    virtual HResult Reserved28() = 0;
    virtual HResult Reserved29() = 0;
    virtual HResult Reserved30() = 0;
    // Keep the cookie while making a group of changes, then release it. A reference that is
    // forgotten keeps the deferral going.
    virtual HResult DeferNotify(IqxProjectItemNotifyCookie** out) = 0;
    virtual HResult EndDeferNotify() = 0;
    virtual HResult GetLinkName(wchar_t** out) = 0;
    // CProjectItem is declared but not defined here, so a module that includes nothing else can
    // pass the pointer on but not use its members.
    virtual HResult GetCProjectItem(CProjectItem** out) = 0;
    virtual HResult GetItemUI(uint32_t create, IpzItemUI3** out) = 0;
    // By the rule at the top, 1 means that there is no further sibling. That isn't a failure, so a
    // walk through the siblings should go on while the result is 0, not while it isn't negative.
    virtual HResult GetNextSibling(IqxProjectItem** out) = 0;
    virtual HResult GetPreviousSibling(IqxProjectItem** out) = 0;
    virtual HResult GetQualifiedName(QualifiedNameRecord* out) = 0;
    virtual HResult GetTarget(IqxProjectItem** out) = 0;
    virtual HResult EnumLibraryInstances(IqxEnumProjectItem** out) = 0;
    virtual HResult RefreshDependencies() = 0;
    virtual HResult BuildLinkNameIndex() = 0;
    virtual HResult ClearLinkNameIndex() = 0;
    virtual HResult FindItemByQualifiedName(const QualifiedNameRecord* name, IqxProjectItem** out) = 0;
};
class IqxVirtualInstrumentCall3;
// Adds no function, but has an ID of its own, so the two interfaces can be asked for separately.
// The functions of IqxProjectItem3 follow directly after those of IqxProjectItem.
class IqxProjectItem2 : public IqxProjectItem {};
class IqxProjectItem3 : public IqxProjectItem2 {
public:
    virtual HResult CreateVICall(IqxVirtualInstrumentCall3** out) = 0;
    // Both answers, 0 for yes and 1 for no, count as success in the usual test for a negative
    // result. Compare with 0.
    virtual HResult HasOwningLibrary() = 0;  // 0: yes
    virtual HResult LoadOwningLibrary() = 0;
    virtual HResult ReservedItem48() = 0;
    virtual HResult ReservedItem49() = 0;
    virtual HResult ReservedItem50() = 0;
};
// Continues from IqxProjectItem and not from IqxProjectItem3, so both use the slots from 45 on for
// different functions: slot 45 is GetProjectData here and CreateVICall there. Change from one to
// the other with QueryInterface, never with a cast. A function added to IqxProjectItem would move
// those of both.
class IqxProject : public IqxProjectItem {
public:
    virtual HResult GetProjectData(IqxProjectData** out) = 0;
    // Takes narrow text, unlike SetURL and the other functions of an item, which take wide text.
    virtual HResult SetFilePath(const char* path) = 0;  // UTF-8
    virtual HResult GetDefaultItem(IqxProjectItem** out) = 0;
    // The project knows the document through this pointer and can ask it by IsSaved whether it has
    // unsaved changes. RemoveExternalDoc takes the same pointer.
    virtual HResult AddExternalDoc(IqxProjectExternalDoc* document) = 0;
    virtual HResult RemoveExternalDoc(IqxProjectExternalDoc* document) = 0;
    virtual HResult ReservedProject50(uint64_t argument) = 0;
    // The question is turned round: *out is 0 for the default project.
    virtual HResult IsNotDefaultProject(uint32_t* out) = 0;
    // Comes out as IUnknown, so the caller gets the interface it needs through QueryInterface and
    // then has two references to release.
    virtual HResult GetItemUIForIM(const CZDIM* item, IUnknown** out) = 0;
};
class IqxProject2 : public IqxProject {
public:
    // Belongs at the end, behind the functions of IqxProject, whose slots are unchanged by it. A
    // module that needs it asks for kIqxProject2Id and must be ready for a refusal.
    virtual HResult GetFileVersion(uint32_t* out) = 0;
};
// Each level of the hierarchy has its own ID, because a pointer to one level doesn't show whether
// the object offers the next.
constexpr InterfaceId kIqxProjectItemId = MakeInterfaceId(0x8325C63F, 0x3A55, 0x4909, 0xBDA10337C34A09D8);
constexpr InterfaceId kIqxProjectItem2Id = MakeInterfaceId(0x6BCFFF4C, 0x21FB, 0x468F, 0xA57A51309F5D70B8);
constexpr InterfaceId kIqxProjectItem3Id = MakeInterfaceId(0x3BE4F019, 0x16C9, 0x4D70, 0x8D8B51C161AF79CF);
constexpr InterfaceId kIqxProjectId = MakeInterfaceId(0xD75C67B2, 0x1C3E, 0x4F1E, 0xACE5987631EACD4B);
constexpr InterfaceId kIqxProject2Id = MakeInterfaceId(0x67B61F51, 0x150C, 0x4E51, 0x9F9E25952620F64D);

// Follows the pattern of COM's enumerators: the object remembers its position, Next moves it
// forward, and Reset returns it to the start.
class IqxEnumProjectItem : public IUnknown {
public:
    // out needs room for count pointers. With five items left and a count of 8, five pointers come
    // out, *fetched is 5 and the result is 1, so use what was fetched before stopping. Each
    // pointer holds a reference that the caller releases.
    virtual HResult Next(uint32_t count, IqxProjectItem** out, uint32_t* fetched) = 0;
    virtual HResult Skip(uint32_t count) = 0;
    virtual HResult Reset() = 0;
    // The copy has a position of its own, so moving one of the two doesn't affect the other.
    virtual HResult Clone(IqxEnumProjectItem** out) = 0;
};
constexpr InterfaceId kIqxEnumProjectItemId = MakeInterfaceId(0x12261D44, 0xC6A7, 0x4797, 0xB8330651873D01D3);

// A document that is saved separately from the project, and may have unsaved changes.
class IqxProjectExternalDoc : public IUnknown {
public:
    // 0 is yes and 1 is no, so neither answer is negative. Compare with 0 to find out whether
    // there are unsaved changes.
    virtual HResult IsSaved() = 0;  // 0: yes
};

// The properties of an item, by name. saved: the property is written to the project's file. Reading a property as
// another type fails with 0x80070057; only integers can be read as signed or unsigned. Any thread may read properties.
class IqxEnumPropertyTag : public IUnknown {
public:
    // This enumerator has a function in front of Next, which is therefore in slot 4, not in slot 3
    // as for items and VIs. The enumerators can't stand in for one another.
    virtual HResult GetCount(uint32_t* count) = 0;
    // The names are texts and not interfaces: the caller frees each of the *fetched entries and
    // has nothing to release.
    virtual HResult Next(uint32_t count, wchar_t** names, uint32_t* fetched) = 0;
    virtual HResult Skip(uint32_t count) = 0;
    virtual HResult Reset() = 0;
    virtual HResult Clone(IqxEnumPropertyTag** out) = 0;
};
class IqxProjectPropertyBag : public IUnknown {
public:
    virtual HResult EnumProperties(IqxEnumPropertyTag** out) = 0;
    // A property that doesn't exist gives 1, which isn't negative. Code that tests for failure
    // alone would take it as present.
    virtual HResult HasProperty(const wchar_t* name) = 0;  // 0: yes
    virtual HResult RemoveProperty(const wchar_t* name) = 0;
    // saved goes with the single property, not with the bag, so saved and temporary properties can
    // lie side by side. IsPropertyFlagSet reads it back.
    virtual HResult SetBooleanProperty(const wchar_t* name, uint32_t value, uint32_t saved) = 0;
    virtual HResult SetIntegerProperty(const wchar_t* name, int32_t value, uint32_t saved) = 0;
    virtual HResult SetUnsignedProperty(const wchar_t* name, uint32_t value, uint32_t saved) = 0;
    virtual HResult SetStringProperty(const wchar_t* name, const wchar_t* value, uint32_t saved) = 0;
    virtual HResult SetBinaryProperty(const wchar_t* name, uint32_t size, const uint8_t* bytes, uint32_t saved) = 0;
    // The value is a text that stands for the item. Whether the item still exists matters when it
    // is read: GetItemReferenceProperty fails after its removal, while GetItemReferencePropertyRaw
    // of IqxProjectPropertyBag2 still gives the text.
    virtual HResult SetItemReferenceProperty(const wchar_t* name, const wchar_t* value, uint32_t saved) = 0;
    // Differs from SetStringProperty in the type that is stored, not in the parameter, which is
    // wide text in both. It has to be read with GetString8Property, because a property can't be
    // read as another type.
    virtual HResult SetString8Property(const wchar_t* name, const wchar_t* value, uint32_t saved) = 0;  // XML text
    virtual HResult SetPathProperty(const wchar_t* name, Path value, uint32_t saved) = 0;
    virtual HResult GetBooleanProperty(const wchar_t* name, uint32_t* out) = 0;
    virtual HResult GetIntegerProperty(const wchar_t* name, int32_t* out) = 0;
    virtual HResult GetUnsignedProperty(const wchar_t* name, uint32_t* out) = 0;
    virtual HResult GetStringProperty(const wchar_t* name, wchar_t** out) = 0;
    // The block goes back with free, while texts from the other getters are a WideStr. *size is
    // needed, as bytes have no end mark.
    virtual HResult GetBinaryProperty(const wchar_t* name, uint32_t* size, uint8_t** out) = 0;  // from malloc
    // Fails when that item has been removed.
    virtual HResult GetItemReferenceProperty(const wchar_t* name, wchar_t** out) = 0;
    virtual HResult GetString8Property(const wchar_t* name, wchar_t** out) = 0;
    virtual HResult GetPathProperty(const wchar_t* name, Path* out) = 0;
    virtual HResult RemoveAllProperties() = 0;
    // The two functions for doubles stand behind RemoveAllProperties and not with their kin. They
    // can't be moved there, since that would shift the slots between.
    virtual HResult SetDoubleProperty(const wchar_t* name, double value, uint32_t saved) = 0;
    virtual HResult GetDoubleProperty(const wchar_t* name, double* out) = 0;
    virtual HResult GetPropertyType(const wchar_t* name, uint32_t* out) = 0;
    virtual HResult IsPropertyFlagSet(const wchar_t* name) = 0;  // 0: the property is saved
};
class IqxProjectPropertyBag2 : public IqxProjectPropertyBag {
public:
    // As it is stored, even if that item has been removed.
    virtual HResult GetItemReferencePropertyRaw(const wchar_t* name, wchar_t** out) = 0;
};
class IqxProjectPropertyBag3 : public IqxProjectPropertyBag2 {
public:
    // Path2 is a type of its own: what is set here is read with GetPath2Property and not with
    // GetPathProperty.
    virtual HResult SetPath2Property(const wchar_t* name, Path value, uint32_t saved) = 0;  // relative to the project
    virtual HResult GetPath2Property(const wchar_t* name, Path* out) = 0;
};
// Derives from IUnknown and not from the property bag, so a bag has to be asked for it with
// QueryInterface. The source is an ordinary bag and needs no such interface.
class IqxPropertyBagMutable : public IUnknown {
public:
    // Clear: removes the present properties first.
    virtual HResult CopyFrom(IqxProjectPropertyBag* source, uint32_t clear) = 0;
};
constexpr InterfaceId kIqxEnumPropertyTagId = MakeInterfaceId(0x85DA9EBC, 0x227B, 0x47B2, 0xB2FEE347DD7A4880);
constexpr InterfaceId kIqxProjectPropertyBagId = MakeInterfaceId(0xB19DBCB0, 0x623E, 0x4404, 0x908B2EE1A9CA0F25);
constexpr InterfaceId kIqxProjectPropertyBag2Id = MakeInterfaceId(0x6283AA84, 0xF5B3, 0x4E19, 0xBA2284A044D3A83A);
constexpr InterfaceId kIqxProjectPropertyBag3Id = MakeInterfaceId(0x53C418F7, 0x0D71, 0x47A3, 0x96952683A32BA121);
constexpr InterfaceId kIqxPropertyBagMutableId = MakeInterfaceId(0x1947A72C, 0x0502, 0x4F75, 0xB61378461AE95590);

// Further interfaces of an item.
class IqxProjectSite3;
// A reference keeps the interface alive, but not the item in the project. Whoever holds an item
// for long can ask IsStale before using it.
class IqxProjectItemMisc : public IUnknown {
public:
    virtual HResult GetProjectSite(IqxProjectSite3** out) = 0;
    virtual HResult IsStale(uint32_t* out) = 0;  // true when the item has been removed
};
class IqxProjectMachineAliases : public IUnknown {
public:
    virtual HResult GetAlias(const wchar_t* section, const wchar_t* key, wchar_t** out) = 0;
    virtual HResult SetAlias(const wchar_t* section, const wchar_t* key, const wchar_t* value) = 0;
    // Takes a single name, where GetAlias and SetAlias take a section and a key.
    virtual HResult RemoveAlias(const wchar_t* name) = 0;
    virtual HResult SaveAliases() = 0;
};
// The engine passes this to CreateContexts of IqxProjectContextCreator. The provider calls
// CreateContext for the contexts it wants and releases the ones that come out.
class IqxProjectContextFactory : public IUnknown {
public:
    // target: the item whose programs run in the context; the next three aren't used.
    virtual HResult CreateContext(const wchar_t* name, uint64_t target, uint64_t, uint64_t, uint64_t,
                                  IqxContext** out) = 0;
};
// Has the same functions and slots as IqxProjectPropertyBag. The separate ID shows that the bag
// holds the settings of a library and not those of an item.
class ILibraryPropertyBag : public IqxProjectPropertyBag {};  // the settings in a library's file
class ILibraryExtension : public IUnknown {
public:
    virtual HResult GetLibraryPropertyBag(ILibraryPropertyBag** out) = 0;
};
class IqxProjectItemPrivate : public IUnknown {
public:
    virtual HResult Destroy() = 0;
};
class IqxProjectFindVarAndIOServerItems : public IUnknown {
public:
    virtual HResult FindVarOrIOServerItem(const wchar_t* name, IqxProjectItem* skipped, IqxProjectItem** out) = 0;
};
// A function like this has an interface of its own. Added to IqxProjectItem it would move the
// functions of everything that derives from it.
class IqxProjectItemInvalidate : public IUnknown {
public:
    virtual HResult Invalidate() = 0;
};
class IqxProjectItemRefreshDeps2 : public IUnknown {
public:
    virtual HResult RefreshDependencies2(uint32_t, uint32_t, uint32_t, uint32_t) = 0;
};
// The functions correspond to those of the class ProjectLocalSettings, with wide texts and result
// codes. In that class an item has one value: setting a string under a key that held an integer
// removes the integer. There is no function for saving here.
class IqxProjectLocalSettings : public IUnknown {
public:
    virtual HResult SetInteger(const wchar_t* section, const wchar_t* key, int32_t value) = 0;
    virtual HResult SetString(const wchar_t* section, const wchar_t* key, const wchar_t* value) = 0;
    // Takes a pointer to the path, unlike SetPathProperty of a property bag, which takes the path
    // itself.
    virtual HResult SetPath(const wchar_t* section, const wchar_t* key, const Path* value) = 0;
    virtual HResult SetBoolean(const wchar_t* section, const wchar_t* key, uint32_t value) = 0;
    virtual HResult GetInteger(const wchar_t* section, const wchar_t* key, int32_t* out) = 0;
    virtual HResult GetString(const wchar_t* section, const wchar_t* key, wchar_t** out) = 0;
    virtual HResult GetPath(const wchar_t* section, const wchar_t* key, Path* out) = 0;
    virtual HResult GetBoolean(const wchar_t* section, const wchar_t* key, uint32_t* out) = 0;
    virtual HResult RemoveValue(const wchar_t* section, const wchar_t* key) = 0;
    virtual HResult RemoveSection(const wchar_t* section) = 0;
    // HasItem of the class answers true or false, this one 0 or 1. Used directly as a condition,
    // the result would mean the opposite.
    virtual HResult HasValue(const wchar_t* section, const wchar_t* key) = 0;  // 0: yes; the same for HasSection
    virtual HResult HasSection(const wchar_t* section) = 0;
};
class IqxProjectPersistIDCache : public IUnknown {
public:
    // The ID is copied into the caller's variable, so there is nothing to free or release.
    virtual HResult GetPersistID(QXGuidType* out) = 0;
    virtual HResult ReservedPersistID4() = 0;
};
class IqxProjectStatusIconBuilt : public IUnknown {
public:
    virtual HResult SetStatusIconBuilt(uint32_t value) = 0;
    virtual HResult GetStatusIconBuilt(uint32_t* out) = 0;
};
constexpr InterfaceId kIqxProjectItemMiscId = MakeInterfaceId(0x85B4BAC4, 0x01A9, 0x4131, 0xB06A45C030F6B28C);
constexpr InterfaceId kIqxProjectMachineAliasesId = MakeInterfaceId(0x0178AF60, 0x3FE4, 0x4F5B, 0xA0E57724E283A14B);
constexpr InterfaceId kIqxProjectContextFactoryId = MakeInterfaceId(0xFA546627, 0xF410, 0x4AB8, 0xAF14D3B6A3F726B7);
constexpr InterfaceId kILibraryPropertyBagId = MakeInterfaceId(0x7C04E8D6, 0xCC60, 0x4FA9, 0x83456A8A4C87AA40);
constexpr InterfaceId kILibraryExtensionId = MakeInterfaceId(0x7E96E574, 0x4D92, 0x45EF, 0xBCFD1529CAFF2831);
constexpr InterfaceId kIqxProjectItemPrivateId = MakeInterfaceId(0x0D71A260, 0x7041, 0x415D, 0xA33E2ADB7A343B63);
constexpr InterfaceId kIqxProjectFindVarAndIOServerItemsId =
    MakeInterfaceId(0xE60389A0, 0xA109, 0x11D2, 0x894B206237B77FC1);
constexpr InterfaceId kIqxProjectItemInvalidateId = MakeInterfaceId(0x62F5F5D6, 0x4238, 0x4EA3, 0xA1189034AF9E982B);
constexpr InterfaceId kIqxProjectItemRefreshDeps2Id = MakeInterfaceId(0x2C014544, 0x17FC, 0x44BE, 0xBE28F65F35F05A55);
constexpr InterfaceId kIqxProjectLocalSettingsId = MakeInterfaceId(0x64EE8CC4, 0x67E3, 0x40A3, 0xBD779E4AEA6F5445);
constexpr InterfaceId kIqxProjectPersistIDCacheId = MakeInterfaceId(0xC8209181, 0x598C, 0x47B9, 0xBBCFA8EAA3BD417B);
constexpr InterfaceId kIqxProjectStatusIconBuiltId = MakeInterfaceId(0xB38E385A, 0x53D1, 0x4E82, 0xBB1B4BEB398BB7AF);

// Contexts and their VIs.
class IqxVirtualInstrument : public IUnknown {
public:
    virtual HResult Reserved3() = 0;
    virtual HResult GetExecState(uint32_t* out) = 0;
    virtual HResult GetName(wchar_t** out) = 0;
    // Comes out as an LStrHandle and not as a WideStr, so it must not be given to WideStrFree.
    virtual HResult GetPath(LStrHandle* out) = 0;
    virtual HResult HasFile(uint32_t* out) = 0;
    virtual HResult Save() = 0;
    virtual HResult Run() = 0;
    // No size is passed, so the caller must provide room for all 16 bytes; a shorter buffer would
    // be overrun.
    virtual HResult GetSignature(uint8_t* bytes) = 0;  // 16 bytes
};
// Works like IqxEnumProjectItem, with the same functions in the same slots, but hands out VIs.
class IqxEnumVirtualInstrument : public IUnknown {
public:
    virtual HResult Next(uint32_t count, IqxVirtualInstrument** out, uint32_t* fetched) = 0;
    virtual HResult Skip(uint32_t count) = 0;
    virtual HResult Reset() = 0;
    virtual HResult Clone(IqxEnumVirtualInstrument** out) = 0;
};
class IqxContextObserver : public IUnknown {
public:
    virtual HResult OnContextNews(uint32_t kind, IqxContext* context, uint32_t) = 0;  // kind: see ContextNews
};
// GetErrors hands these out as an array, so modules step through it by this exact size. A new
// field would break those that are already built.
struct ContextErrorRecord {
    int32_t code;
    wchar_t* message;
};
// Four bytes for the code, four of padding and eight for the pointer make 16. With 32-bit pointers
// it would be 8, so the line also holds the build to 64-bit pointers.
static_assert(sizeof(ContextErrorRecord) == 16);
// As with items, the position of a function is its address for modules: GetName is slot 3, and the
// numbers in the names of the Reserved functions are their slots. IqxContext2 and IqxContext3 add
// none.
class IqxContext : public IUnknown {
public:
    virtual HResult GetName(wchar_t** out) = 0;
    virtual HResult SetName(const wchar_t* name) = 0;
    virtual HResult GetTargetAddress(wchar_t** out) = 0;
    // The answer 1 isn't negative and isn't a failure: the context has the wanted address in both
    // cases.
    virtual HResult SetTargetAddress(const wchar_t* address) = 0;  // 1: this is already the address
    virtual HResult OpenVI(const QualifiedNameRecord* item, uint32_t flags, uint64_t options,
                           IqxVirtualInstrument** out) = 0;  // flag 1 shows the panel
    virtual HResult Reserved8() = 0;
    virtual HResult Reserved9() = 0;
    virtual HResult SetOnline(uint32_t state) = 0;
    virtual HResult DeploymentBegins() = 0;
    virtual HResult DeploymentEnds() = 0;
    // Here 1 is yes, the reverse of HasProperty, IsSaved and HasOwningLibrary, where 0 is yes. A
    // comparison copied from those would be wrong.
    virtual HResult CanDownloadApp(const QualifiedNameRecord* item, LStrHandle* text) = 0;  // 1: yes
    virtual HResult DownloadApp(const QualifiedNameRecord* item, uint32_t options) = 0;
    virtual HResult EnumVIs(IqxEnumVirtualInstrument** out) = 0;
    // An observer is taken away by its own pointer, with RemoveObserver. There is no cookie as
    // there is for the observers of items.
    virtual HResult AddObserver(IqxContextObserver* observer) = 0;
    virtual HResult RemoveObserver(IqxContextObserver* observer) = 0;
    virtual HResult Reserved18() = 0;
    virtual HResult Reserved19() = 0;
    // The number of records is in *count, and the message of each record is a text of its own.
    virtual HResult GetErrors(uint32_t* count, ContextErrorRecord** out) = 0;
    virtual HResult ClearErrors() = 0;
    virtual HResult ResolvePathOnTarget(const wchar_t* path, wchar_t** out) = 0;
    virtual HResult ApplyServerSettings() = 0;
    virtual HResult Reserved24() = 0;
    virtual HResult Reserved25() = 0;
    virtual HResult GetTargetURL(wchar_t** out) = 0;
    virtual HResult IsOnline(uint32_t* out) = 0;
    virtual HResult Reserved28() = 0;
    virtual HResult Reserved29() = 0;
    virtual HResult Reserved30() = 0;
    virtual HResult Reserved31() = 0;
    virtual HResult Disconnect() = 0;
    virtual HResult Reserved33() = 0;
    virtual HResult ResetTargetConnection() = 0;
};
class IqxContext2 : public IqxContext {};
class IqxContext3 : public IqxContext2 {};
class IqxContextInternal : public IUnknown {
public:
    // The one function here that returns a pointer and not a result code. The interface can
    // outlive the context, so ask again before each use and test for null, and don't keep the
    // pointer.
    virtual QXContext* GetQXContext() = 0;  // null when the context has been closed
};
// The face of an item that programs run on, if the item's module makes the context.
class IqxTargetItemUI : public IUnknown {
public:
    virtual HResult Slot3() = 0;
    // The context comes with a reference, as other interfaces do, and the caller releases it.
    virtual HResult GetContext(IqxContext** out) = 0;
    virtual HResult GetSettings(uint32_t page, IqxProjectPropertyBag** out) = 0;  // page: 1 to 3
};
constexpr InterfaceId kIqxTargetItemUIId = MakeInterfaceId(0x124389A0, 0xD809, 0xF1D2, 0x194B004237BF7FC1);
constexpr InterfaceId kIqxVirtualInstrumentId = MakeInterfaceId(0xD3DB1F9A, 0xB456, 0x4F59, 0xA94CFCACE02471F0);
constexpr InterfaceId kIqxEnumVirtualInstrumentId = MakeInterfaceId(0x1A816492, 0x10E0, 0x4D00, 0x9D9F5B6CD138B391);
constexpr InterfaceId kIqxContextObserverId = MakeInterfaceId(0x5D6B26F2, 0x183B, 0x4147, 0x8F2AAFE8FDDB66AC);
constexpr InterfaceId kIqxContextId = MakeInterfaceId(0x0A03E1BB, 0x2174, 0x4672, 0xA39FAE971EC2A58E);
constexpr InterfaceId kIqxContext2Id = MakeInterfaceId(0xCA23421E, 0xCC1D, 0x4036, 0xA40064DCAEAC30F9);
constexpr InterfaceId kIqxContext3Id = MakeInterfaceId(0x5A9CF7AC, 0x1724, 0x4AF2, 0xBC890377EAB65596);
constexpr InterfaceId kIqxContextInternalId = MakeInterfaceId(0x64350607, 0x6BBD, 0x4C7C, 0xAB49ED096BE5B2E8);

// Symbols for conditional code, which a module gives to a context that it makes. Arrays come from malloc.
class IqxProjectSymbols : public IUnknown {
public:
    // names[i] belongs to values[i]. For two symbols the caller frees four texts with WideStrFree
    // and then the two arrays with free.
    virtual HResult GetSymbols(uint32_t* count, wchar_t*** names, wchar_t*** values) = 0;
    virtual HResult CheckSymbol4(const wchar_t* name) = 0;
    virtual HResult CheckSymbol5(const wchar_t* name) = 0;
    virtual HResult CheckSymbol6(const wchar_t* name) = 0;
    virtual HResult GetSymbolValue(const wchar_t* name, wchar_t** out) = 0;
    virtual HResult SetSymbolValue(const wchar_t* name, const wchar_t* value) = 0;
};
constexpr InterfaceId kIqxProjectSymbolsId = MakeInterfaceId(0x01229D69, 0x913C, 0x4EA6, 0xA451D7B55BA3B067);

// Calls a VI that helps a module. Parameters are numbered by their terminals. The caller frees the blocks that come out
// with free, and the texts in them with WideStrFree.
class IqxVirtualInstrumentCall : public IUnknown {
public:
    virtual HResult Reserved3() = 0;
    virtual HResult RefreshParameters() = 0;
    virtual HResult ResetParameters() = 0;
    // Writes 32 bits, although the value is a small one: a pointer to a single byte would be too
    // short.
    virtual HResult GetI8(uint32_t index, int32_t* out) = 0;
    virtual HResult GetU32(uint32_t index, uint32_t* out) = 0;
    // Bytes may contain zeros, so *length is what tells where the block ends.
    virtual HResult GetBytes(uint32_t index, uint8_t** out, uint32_t* length) = 0;
    virtual HResult GetString(uint32_t index, wchar_t** out) = 0;
    // Two kinds of memory come out: with *count at 3, three texts for WideStrFree and then one
    // block for free. The texts go first, since the block holds their addresses.
    virtual HResult GetStringArray(uint32_t index, wchar_t*** out, uint32_t* count) = 0;
    virtual HResult MarkSupplied(uint32_t index) = 0;
    virtual HResult SetU32(uint32_t index, uint32_t value) = 0;
    virtual HResult SetU64(uint32_t index, uint32_t value) = 0;
    virtual HResult SetBool(uint32_t index, uint32_t value) = 0;
    virtual HResult SetString(uint32_t index, const wchar_t* text, uint32_t isPath) = 0;
    virtual HResult SetU32Array(uint32_t index, uint32_t count, const uint32_t* values) = 0;
    // The array and its texts are const and stay with the caller, unlike those that GetStringArray
    // hands out.
    virtual HResult SetStringArray(uint32_t index, uint32_t count, const wchar_t* const* values) = 0;
    virtual HResult SetByteArray(uint32_t index, uint32_t count, const uint8_t* values) = 0;
    virtual HResult GetErrorText(wchar_t** out) = 0;
    virtual HResult RunDefault() = 0;
};
class IqxVirtualInstrumentCall2 : public IqxVirtualInstrumentCall {
public:
    virtual HResult Run(uint32_t wait, uint32_t suppress) = 0;
    // Gives strings as bytes with their lengths: out[i] has lengths[i] bytes. Note that the count
    // comes before the array here and after it in GetStringArray.
    virtual HResult GetStringArrayBytes(uint32_t index, uint32_t* count, uint8_t*** out, uint32_t** lengths) = 0;
};
class IqxVirtualInstrumentCall3 : public IqxVirtualInstrumentCall2 {
public:
    virtual HResult GetU32Array(uint32_t index, uint32_t** out, uint32_t* count) = 0;
    // One terminal gives three values. Of these, source is a text that the caller has to free.
    virtual HResult GetErrorCluster(uint32_t index, uint32_t* status, int32_t* code, wchar_t** source) = 0;
};
class IqxVirtualInstrumentCall4 : public IqxVirtualInstrumentCall3 {
public:
    virtual HResult GetU16Array(uint32_t index, uint16_t** out, uint32_t* count) = 0;
    virtual HResult SetU16Array(uint32_t index, uint32_t count, const uint16_t* values) = 0;
};
constexpr InterfaceId kIqxVirtualInstrumentCallId = MakeInterfaceId(0x3469DFE4, 0xE618, 0x4AE3, 0xAA4E29D4BE464429);
constexpr InterfaceId kIqxVirtualInstrumentCall2Id = MakeInterfaceId(0x179F92F2, 0x0AFE, 0x463B, 0x92703E03A903E076);
constexpr InterfaceId kIqxVirtualInstrumentCall3Id = MakeInterfaceId(0xAC79AAB0, 0x96F3, 0x47F2, 0x9AC4D734EAD48568);
constexpr InterfaceId kIqxVirtualInstrumentCall4Id = MakeInterfaceId(0x03569ACD, 0x1F01, 0x4E33, 0x85E898E4423EB3DB);

// Interfaces that providers may have, for the projects that use them.
class IqxProjectProvider : public IUnknown {
public:
    virtual HResult InitializeNewProject(IqxProjectItem* project) = 0;
    virtual HResult InitializeOpenProject(IqxProjectItem* project) = 0;
    // FinishLoad tells the providers before it removes refused items and validates the tree. A
    // load can still fail after this, and items seen here may go away.
    virtual HResult ProjectLoaded(IqxProjectItem* project) = 0;
    virtual HResult ProjectClosing(IqxProjectItem* project) = 0;
    virtual HResult Reserved7() = 0;
    virtual HResult SetItemStates(IEnumZDIM* items, uint32_t state) = 0;
};
// A provider with this interface must do in GetProjectValues what it would otherwise do in
// ProjectLoaded, since that isn't called then. names[i] belongs to values[i], and *count gives the
// length of both arrays.
class IqxProjectProvider2 : public IqxProjectProvider {
public:
    // Called instead of ProjectLoaded. Both arrays come from malloc; their texts are a WideStr.
    virtual HResult GetProjectValues(IqxProjectItem* project, uint32_t* count, wchar_t*** names, wchar_t*** values) = 0;
};
// The provider makes its contexts through the factory it is given, not by itself.
class IqxProjectContextCreator : public IUnknown {
public:
    virtual HResult CreateContexts(IqxProjectItem* project, IqxProjectContextFactory* factory) = 0;
};
class IqxProjectExeDeviceProvider : public IUnknown {
public:
    // The result is an IUnknown. Its user asks it for kIqxContextInternalId and gets the context
    // from GetQXContext, which may be null if that has been closed.
    virtual HResult GetExeDevice(QXGuidType type, ConstPStr name, IUnknown** out) = 0;  // *out has IqxContextInternal
};
// A provider need not have each of these interfaces. The engine asks for one by its ID, so a
// provider that adds support has to answer to that ID in QueryInterface.
constexpr InterfaceId kIqxProjectProviderId = MakeInterfaceId(0xFFFC77CD, 0x2FF7, 0x4D90, 0x8FC95625E2914070);
constexpr InterfaceId kIqxProjectProvider2Id = MakeInterfaceId(0xBB4DEFB1, 0xCE9E, 0x4C47, 0x8296E10D48DDA7D4);
constexpr InterfaceId kIqxProjectContextCreatorId = MakeInterfaceId(0xFFC60C52, 0x42B7, 0x413D, 0x9D79A09093E524C7);
constexpr InterfaceId kIqxProjectExeDeviceProviderId = MakeInterfaceId(0x8F83FDD1, 0x5AB6, 0x4531, 0x867EB10539140A11);
