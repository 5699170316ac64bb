// How modules outside of the engine serve projects, and what the engine offers them. Three kinds of objects meet here:
//
//     framework object  of libqxOrvel.so: knows the providers, and asks them for the faces of items
//     providers         of the .pzx modules: each serves some types of items
//     server site       of the engine, one for each project
//
// Modules are built against this header and ProjectModel.h: interfaces keep their identifiers and the order of their
// functions, and records their layout. A function named SlotN has no use here; it answers kHResultNotImplemented.
//
// Results: 0; 1 for "no" or "nothing"; negative failures. Texts that come out are a WideStr and arrays come from
// malloc, both for the caller to free. Interfaces bring a reference.
#pragma once
#include "mgcore/QXGuid.h"
#include "qxrt/Paths.h"
#include "wuq_shared/IUnknown.h"

// Declares the records and interfaces through which the engine and separately compiled modules
// call each other. The framework object gets an IpzsRegistrar that lists the providers; a provider
// turns a CZDIM into the face of an item, and callers ask that face for further interfaces by
// their identifiers. The site interfaces lead the other way, from modules to the engine, and
// change sinks report items that have changed. An interface with a higher number derives from the
// one before and adds its functions behind, so older callers still find theirs. Numbers in
// function names are places in the function table, counted from 0, with the three functions of
// IUnknown first.
class QxVariant;
struct ImageData;  // see qxrt/ImageData.h
struct VariantArray;
class IqxContext;
class IqxProjectItem;
class IqxProjectPropertyBag;
class IqxVirtualInstrument;
class IqxVirtualInstrumentCall;

// Identifies an item. The record owns its name and its array; ItemIdentifiers.h copies and compares such records.
struct CZDIM {
    uint32_t size;
    wchar_t* name;  // a WideStr
    QXGuidType id;
    int32_t number;
    QXGuidType type;
    QXGuidType* moreTypes;  // from malloc
    uint32_t moreTypeCount;
};
// The offsets hold if a QXGuidType needs no more than 4-byte alignment: id fills 16 to 31, number
// 32 to 35, and type follows at 36 without a gap. After type come 4 bytes of padding, so that the
// pointer stands at 56. A GUID type with 8-byte alignment would move type to 40 and stop the build
// here.
static_assert(sizeof(CZDIM) == 72 && offsetof(CZDIM, type) == 36 && offsetof(CZDIM, moreTypes) == 56);

class IEnumZDIM : public IUnknown {
public:
    // The records are the caller's. Their pointers count as owned memory, so they must not be left
    // uninitialized. Near the end of the list fewer than count records may be filled, which
    // fetched tells.
    virtual HResult Next(uint32_t count, CZDIM* items, uint32_t* fetched) = 0;  // items must be valid records
    virtual HResult Skip(uint32_t count) = 0;
    virtual HResult Reset() = 0;
    // This differs from the usual COM enumerators, whose copies keep the current position. A
    // caller that needs the position must skip forward in the copy.
    virtual HResult Clone(IEnumZDIM** out) = 0;  // the copy starts at the beginning
};
constexpr InterfaceId kIEnumZDIMId = MakeInterfaceId(0x827D9992, 0x2923, 0x4779, 0x8F594282FE78D4F5);

struct QualifiedNameRecord {
    uint32_t reserved;
    uint32_t count;
    // An array of count texts. By the rule above the caller frees the texts, then the array.
    wchar_t** names;  // the outermost first
    wchar_t* path;    // the path of the file, perhaps symbolic or relative
};
// Two 4-byte fields and two pointers fill the 24 bytes without padding.
static_assert(sizeof(QualifiedNameRecord) == 24);

// ---- Faces of items: the objects that providers make for them.

struct CommandIdentity {
    // A number identifies a command only together with its set, so both must be compared.
    QXGuidType set;
    uint32_t number;
};
// There is no padding at 20 bytes, which lets CommandRecord place the text directly behind its
// command at offset 24. Commands are also passed by value, so a change of size would break calls
// into compiled modules.
static_assert(sizeof(CommandIdentity) == 20);

// An entry of a menu. Only the fields whose bits are in the mask are valid.
struct CommandRecord {
    enum Mask : uint32_t {
        // The bits are combined: a record with command, text and state has the mask 1 + 2 + 4 = 7,
        // and its secondText must not be read. Whoever fills another field must set its bit too,
        // or the reader ignores it.
        kCommand = 1,
        kText = 2,
        kState = 4,
        kValue = 8,
        kImage = 0x10,
        kGroup = 0x20,
        kPosition = 0x40,
        kSecondText = 0x80,
        kExtra = 0x100
    };
    uint32_t mask;
    CommandIdentity command;
    wchar_t* text;  // a WideStr, like secondText
    uint32_t state;
    uint32_t value;
    uint64_t image;
    CommandIdentity group;
    uint32_t position;
    wchar_t* secondText;
    uint32_t extra[2];
};
// The record has no hidden gaps: command ends at 24, image takes 40 to 47, group 48 to 67,
// position 68 to 71, and secondText starts at 72. A new field in the middle would shift the rest
// for modules that are already built.
static_assert(sizeof(CommandRecord) == 88 && offsetof(CommandRecord, group) == 48);

class IpzMenuSite : public IUnknown {
public:
    // Items: null for the item that was asked for its menu.
    virtual HResult AddCommand(CommandRecord* command, IEnumZDIM* items) = 0;
};

class IpzProvider3;
class IpzEnumItemUIAttributes;
// The main face of an item. Names, icons, menus and commands go through it, and its function table
// is the start of the tables of IpzItemUI2 to IpzItemUI5. A function added here would move the
// functions of all four.
class IpzItemUI : public IUnknown {
public:
    virtual HResult GetName(wchar_t** out) = 0;
    // 1 isn't negative, so a test for failures alone would take it for a successful renaming.
    virtual HResult SetName(const wchar_t* name) = 0;  // 1: the item has no name to change
    virtual HResult GetIcon(uint32_t state, uint64_t* out) = 0;
    virtual HResult GetIdentityGUID(QXGuidType* out) = 0;
    virtual HResult QueryRouted7(int32_t flags, uint32_t* count, void** out) = 0;
    virtual HResult QueryRouted8(uint64_t argument, uint64_t* out, CommandIdentity command) = 0;
    virtual HResult Refuse9(void* a, void* b) = 0;
    virtual HResult Refuse10(void* a, void* b) = 0;
    virtual HResult Refuse11(void* a) = 0;
    // The command comes by value, here and in the other command functions. A pointer or reference
    // instead would change the calling convention for compiled modules.
    virtual HResult ExecuteCommand(CommandIdentity command) = 0;
    // The four Contribute functions don't return entries. They call AddCommand of the site, once
    // for an entry, so the caller provides an object that collects them.
    virtual HResult ContributePopupMenu(uint32_t flags, IpzMenuSite* site) = 0;
    virtual HResult ContributeMenu(uint32_t flags, IpzMenuSite* site) = 0;
    virtual HResult ContributeStatusbar(uint32_t flags, IpzMenuSite* site) = 0;
    virtual HResult ContributeToolbar(uint32_t flags, IpzMenuSite* site) = 0;
    virtual HResult GetFlags(uint32_t* out) = 0;
    virtual HResult SetFlags(uint32_t flags) = 0;
    virtual HResult Notify(uint32_t code, uint32_t value) = 0;
    virtual HResult Answer20() = 0;
    virtual HResult Answer21() = 0;
    // The record goes in and out: it brings the command to ask about and takes the answer, with
    // the mask telling what is valid.
    virtual HResult QueryCommandStatus(CommandRecord* command) = 0;
    virtual HResult Answer23() = 0;
    // Removes what the item stands for, unlike Release, which just gives back a reference to the
    // face.
    virtual HResult Delete(uint32_t now, uint64_t a, uint64_t b) = 0;
};
// Each of the following versions only appends. The first function here has place 25, right behind
// Delete at 24, and a class that implements version 5 has to define the pure functions of all
// versions.
class IpzItemUI2 : public IpzItemUI {
public:
    virtual HResult GetConfigurationObject(IUnknown** out) = 0;
    virtual HResult List26(void** out, uint32_t* count) = 0;
    virtual HResult List27(void** out, uint32_t* count) = 0;
    virtual HResult Answer28() = 0;
    virtual HResult GetItemList(uint32_t flags, uint64_t** out, uint32_t* count) = 0;
};
class IpzItemUI3 : public IpzItemUI2 {
public:
    // IpzBindable has a function with the same name and parameters. In a class that derives from
    // both, one definition serves both tables.
    virtual HResult GetItemID(CZDIM* out) = 0;  // out must be a valid record
    virtual HResult EnumItemIDs(IEnumZDIM** out) = 0;
    virtual HResult Query32(void** out) = 0;
    virtual HResult Answer33() = 0;
    virtual HResult Answer34() = 0;
    virtual HResult Answer35() = 0;
    virtual HResult Answer36() = 0;
    virtual HResult Answer37() = 0;
    virtual HResult Query38(void** out) = 0;
    virtual HResult Unregister() = 0;
};
class IpzItemUI4 : public IpzItemUI3 {
public:
    virtual HResult Query40(uint32_t* value, void** out) = 0;
    virtual HResult GetAttributes(IpzEnumItemUIAttributes** out) = 0;
    virtual HResult Answer42() = 0;
    virtual HResult Answer43() = 0;
    virtual HResult Query44(uint32_t* out) = 0;
};
class IpzItemUI5 : public IpzItemUI4 {
public:
    // Leads back from a face to its provider, with a reference that the caller must release.
    virtual HResult GetProvider(IpzProvider3** out) = 0;
    virtual HResult Answer46() = 0;
    virtual HResult Answer47() = 0;
    virtual HResult Answer48() = 0;
};
// Deriving from a higher version doesn't make an object answer to the lower identifiers:
// QueryInterface has to recognize all five, and can return the same pointer for them, since the
// tables start alike.
constexpr InterfaceId kIpzItemUIId = MakeInterfaceId(0x068CEEA0, 0xD809, 0x11D2, 0x954B006097B77FC1);
constexpr InterfaceId kIpzItemUI2Id = MakeInterfaceId(0xEB0BB83E, 0xB1EC, 0x48E6, 0xB6DA4C7717DF711E);
constexpr InterfaceId kIpzItemUI3Id = MakeInterfaceId(0xB62F77EA, 0xFB68, 0x4E99, 0x9F8C64A07AC20C53);
constexpr InterfaceId kIpzItemUI4Id = MakeInterfaceId(0xF61A1ED0, 0xA03D, 0x4236, 0x8F05300D5AB4D91B);
constexpr InterfaceId kIpzItemUI5Id = MakeInterfaceId(0x4C163C4A, 0xC6D2, 0x497B, 0x90057E823DFB8019);

struct IconOverlayRecord {
    // A constant text, so it stays with the caller, unlike the WideStr fields of the other
    // records.
    const wchar_t* name;
    uint32_t isRemoved;
};
// Four bytes of padding follow isRemoved. They count in arrays of records, which SetOverlays
// takes.
static_assert(sizeof(IconOverlayRecord) == 16);
class IpzProjectItemUI : public IUnknown {
public:
    // An exception to the rule that interfaces bring a reference: a caller that releases this
    // pointer takes away a reference it doesn't own, and one that wants to keep it must call
    // AddRef.
    virtual HResult GetItemUI(IpzItemUI** out) = 0;  // borrowed
    virtual HResult Query4(void** out) = 0;
    virtual HResult GetPath(wchar_t** out) = 0;
    virtual HResult GetProjectItem(IqxProjectItem** out) = 0;
    // The answer is the result itself, where 0 means yes. Used as a truth value it would be read
    // the wrong way round.
    virtual HResult IsFlag4Clear() = 0;
    virtual HResult Answer8() = 0;
    virtual HResult ForwardItem9(uint64_t argument) = 0;
    virtual HResult Answer10() = 0;
    virtual HResult Answer11() = 0;
    virtual HResult Answer12() = 0;
    virtual HResult Answer13() = 0;
    virtual HResult IsFlag2Clear() = 0;
    virtual HResult Answer15() = 0;
    virtual HResult Answer16() = 0;
    virtual HResult Answer17() = 0;
    virtual HResult SetState(uint32_t state) = 0;
    // Takes a whole array in one call. After the result 1 the icon from GetIconWithOverlays is
    // still good and needn't be fetched again.
    virtual HResult SetOverlays(uint32_t count, const IconOverlayRecord* overlays) = 0;  // 1: nothing changed
    virtual HResult GetIconWithOverlays(uint32_t state, uint64_t* out) = 0;
    virtual HResult Answer21() = 0;
    virtual HResult Answer22() = 0;
    virtual HResult Answer23() = 0;
};
constexpr InterfaceId kIpzProjectItemUIId = MakeInterfaceId(0xE3E4CC3C, 0x5963, 0x4201, 0xB16A16D27FB2882D);

class IpzProjectItemValidator : public IUnknown {
public:
    // The finding is in *out, while the result tells whether the check itself worked. An item with
    // a missing file can therefore come with the result 0.
    virtual HResult Validate(uint32_t* out) = 0;  // 2: the item's file is missing
};
class IqxProjectCustomItemValidator : public IUnknown {  // for modules that check their items themselves
public:
    virtual HResult Slot3() = 0;
    // As with Validate, the answer is in *out and not in the result.
    virtual HResult HasProblem(uint32_t* out) = 0;
};
constexpr InterfaceId kIqxProjectCustomItemValidatorId =
    MakeInterfaceId(0xE01B69D1, 0x21C3, 0x4C8B, 0xAB0E5E94DF5BFFC1);
// From here on come small interfaces that a face may have besides IpzItemUI. They derive from
// IUnknown one by one, so a class with several of them has several IUnknown bases. By the rules of
// COM its QueryInterface must pick one of these and return the same pointer whenever IUnknown is
// asked for.
class IpzBindable : public IUnknown {
public:
    virtual HResult GetItemID(CZDIM* out) = 0;  // out must be a valid record
    virtual HResult Bindable4(void** out) = 0;
    virtual HResult Bindable5() = 0;
};
// Callers ask for version 2 by its own identifier and must do without CheckName when an object has
// version 1 alone.
class IpzBindable2 : public IpzBindable {
public:
    virtual HResult CheckName() = 0;
    virtual HResult Bindable7() = 0;
};
class IpzUnBindable : public IUnknown {
public:
    virtual HResult Unbind(uint64_t a, uint64_t b) = 0;
};
class IpzPersistableItem : public IUnknown {
public:
    virtual HResult Persistable3() = 0;
    virtual HResult Persistable4() = 0;
};
class IpzPersistableItem2 : public IpzPersistableItem {
public:
    virtual HResult Persistable5() = 0;
};
class IpzPersistableItem3 : public IpzPersistableItem2 {
public:
    virtual HResult Persistable6() = 0;
    virtual HResult Persistable7() = 0;
};
class IpzDeviceOverride : public IUnknown {
public:
    virtual HResult GetDeviceOverride(wchar_t** out) = 0;
};
// ExecuteCommand and QueryCommandStatus have the same parameters as in IpzItemUI, so one
// definition in a class with both interfaces answers both kinds of callers. The answer 1 lets a
// caller go on to ask someone else.
class IpzCommand : public IUnknown {  // all answer 1 when the item has no such command
public:
    virtual HResult ExecuteCommand(CommandIdentity command) = 0;
    virtual HResult QueryCommandStatus(CommandRecord* command) = 0;
    virtual HResult GetCommandState(uint32_t* out, CommandIdentity command) = 0;
    // The value is signed here but unsigned in GetCommandState, and the former state comes back
    // through old.
    virtual HResult SetCommandState(int32_t value, uint32_t* old, CommandIdentity command) = 0;
};
class IpzCommand2 : public IpzCommand {
public:
    virtual HResult Command7(uint64_t a, uint64_t b) = 0;
    virtual HResult Command8(uint64_t a, uint64_t b) = 0;
};
// This and the next three interfaces repeat one Contribute function of IpzItemUI each. A module
// can thus be asked for a single kind of menu by its identifier, without the long table of the
// main face.
class IpzMenu : public IUnknown {
public:
    virtual HResult ContributeMenu(uint32_t flags, IpzMenuSite* site) = 0;
};
class IpzPopupMenu : public IUnknown {
public:
    virtual HResult ContributePopupMenu(uint32_t flags, IpzMenuSite* site) = 0;
};
class IpzToolbar : public IUnknown {
public:
    virtual HResult ContributeToolbar(uint32_t flags, IpzMenuSite* site) = 0;
};
class IpzStatusbar : public IUnknown {
public:
    virtual HResult ContributeStatusbar(uint32_t flags, IpzMenuSite* site) = 0;
};
class IqxProjectCutCopyPaste : public IUnknown {
public:
    virtual HResult Paste3() = 0;
    virtual HResult Paste4() = 0;
};
class IqxProjectCutCopyPaste2 : public IqxProjectCutCopyPaste {
public:
    virtual HResult Paste5() = 0;
    virtual HResult Paste6() = 0;
};
class IqxProjectCutCopyPaste3 : public IqxProjectCutCopyPaste2 {
public:
    virtual HResult Paste7() = 0;
    virtual HResult Paste8() = 0;
};
class IqxProjectInternalItemUI : public IUnknown {
public:
    // The last chance to let go of the item. What the face has stored about it must not be used
    // afterwards, even if others still hold references to the face.
    virtual HResult ClearItem() = 0;  // called when the item is about to go
};
class IqxProjectDeployItem : public IUnknown {
public:
    // Whoever deploys several items must split them into groups of at most this number.
    virtual HResult GetDeployCount(uint32_t* out) = 0;  // the number of items that may be deployed at a time
    virtual HResult GetDeployValue(uint32_t* out) = 0;
    virtual HResult Deploy5() = 0;
};
class IqxVariableNamespaceItemUI : public IUnknown {  // for items that variables may stand in
public:
    virtual HResult GetVariableBag(IUnknown* object, IqxProjectPropertyBag** out) = 0;
    // Returns count texts in an array from malloc; the caller frees the texts first and then the
    // array. The same holds for GetConfigurationKeys.
    virtual HResult GetVariableKinds(uint32_t* count, wchar_t*** out) = 0;
    virtual HResult Namespace5() = 0;
    virtual HResult Namespace6() = 0;
};
class IqxScriptConfiguration : public IUnknown {
public:
    virtual HResult GetConfiguration(void** out) = 0;
    virtual HResult GetConfigurationKeys(uint32_t* count, wchar_t*** out) = 0;
};
// An interface without functions of its own. The information is whether QueryInterface succeeds
// for its identifier.
class IqxNamespaceItemUI : public IUnknown {};
class IqxProjectExtendedName : public IUnknown {  // a text that is shown behind the name
public:
    virtual HResult GetExtendedName(wchar_t** out) = 0;
};
// Also a mark without functions: a caller that gets this interface knows that the face isn't that
// of a real provider.
class IqxProjectDummyItemUI : public IUnknown {};  // stands in for the face of an item of unknown type
class IqxAssemblyDeploymentSupport : public IUnknown {
public:
    // 0 means yes, as for the other questions that are answered by the result alone.
    virtual HResult HasDeployedVariable() = 0;  // 0: yes
    virtual HResult GetAssemblyName(wchar_t** out) = 0;
    virtual HResult Assembly5() = 0;
    virtual HResult Assembly6() = 0;
};
// These constants have internal linkage, so every source file that includes the header has its own
// copies. Identifiers must be compared by value; their addresses differ between files and modules.
constexpr InterfaceId kIpzBindableId = MakeInterfaceId(0xD90E2BD6, 0x3EF6, 0x463C, 0xA7835BC307B7A4F6);
constexpr InterfaceId kIpzBindable2Id = MakeInterfaceId(0x30008506, 0x992A, 0x42A5, 0x825FCC98A7C9DA08);
constexpr InterfaceId kIpzUnBindableId = MakeInterfaceId(0x046F23B6, 0x5EEF, 0x4B69, 0x9CEE76CD5E86E155);
constexpr InterfaceId kIpzPersistableItemId = MakeInterfaceId(0x3A95B318, 0x2FE2, 0x44B3, 0xAF299FDE042F89E6);
constexpr InterfaceId kIpzPersistableItem2Id = MakeInterfaceId(0x009B8C2B, 0xB205, 0x423D, 0xB348BE5DEBD72174);
constexpr InterfaceId kIpzPersistableItem3Id = MakeInterfaceId(0x66F8E160, 0xD3ED, 0x43AD, 0xB07BBD7127029E97);
constexpr InterfaceId kIpzDeviceOverrideId = MakeInterfaceId(0xDE5D34AC, 0x91C7, 0x4671, 0xB820571FE4258A14);
constexpr InterfaceId kIpzCommandId = MakeInterfaceId(0x89F2A0A9, 0x2E9A, 0x42DC, 0x8C726203687E283E);
constexpr InterfaceId kIpzCommand2Id = MakeInterfaceId(0x44480842, 0x4C1A, 0x4431, 0xB7457BC9677D6ED5);
constexpr InterfaceId kIpzMenuId = MakeInterfaceId(0x983654E4, 0x10EA, 0x48D9, 0x8B402667C8647F33);
constexpr InterfaceId kIpzPopupMenuId = MakeInterfaceId(0xB9EEAAFF, 0xA33E, 0x45B0, 0xA3EA48CC642B2204);
constexpr InterfaceId kIpzToolbarId = MakeInterfaceId(0x797AC146, 0xD70B, 0x4CFB, 0xA3E63901DBF5EA94);
constexpr InterfaceId kIpzStatusbarId = MakeInterfaceId(0xFBB9203C, 0x506F, 0x4CE6, 0x9377AC30D74B7216);
constexpr InterfaceId kIpzProjectItemValidatorId = MakeInterfaceId(0xEA75FD07, 0x22D4, 0x45C1, 0xA211DB2E380CB79F);
// This identifier and the next differ in the last digit alone, so a comparison must cover all 16
// bytes.
constexpr InterfaceId kIqxProjectCutCopyPasteId = MakeInterfaceId(0x00371717, 0xCE14, 0x4D3C, 0xB3DA9E33D1213D70);
constexpr InterfaceId kIqxProjectCutCopyPaste2Id = MakeInterfaceId(0x00371717, 0xCE14, 0x4D3C, 0xB3DA9E33D1213D71);
constexpr InterfaceId kIqxProjectCutCopyPaste3Id = MakeInterfaceId(0xFDC3ACFA, 0xADC7, 0x4F42, 0x866FF763E3BE6A2B);
constexpr InterfaceId kIqxProjectInternalItemUIId = MakeInterfaceId(0xC50C96EE, 0xEB5B, 0x4F3D, 0xB60071418C47B023);
constexpr InterfaceId kIqxProjectDeployItemId = MakeInterfaceId(0xD0BF8452, 0xA619, 0x4B48, 0xBAAD475AB5CC32B1);
constexpr InterfaceId kIqxVariableNamespaceItemUIId = MakeInterfaceId(0x6B5DD24F, 0x0589, 0x4B9B, 0xAB82B68EF48D16BF);
constexpr InterfaceId kIqxScriptConfigurationId = MakeInterfaceId(0x9369A6C6, 0x073B, 0x4988, 0x88A9A1B4F309CA49);
constexpr InterfaceId kIqxProjectExtendedNameId = MakeInterfaceId(0x5C1B2C2E, 0x7A0D, 0x4C55, 0x9E3B0D64F1A7C208);
constexpr InterfaceId kIqxNamespaceItemUIId = MakeInterfaceId(0x69A402DD, 0xC6A6, 0x46E0, 0x9B548A3031328F00);
constexpr InterfaceId kIqxAssemblyDeploymentSupportId = MakeInterfaceId(0x41D7B304, 0xF1F3, 0x48B3, 0xAF8E63B8C6A12C1E);
constexpr InterfaceId kIqxProjectDummyItemUIId = MakeInterfaceId(0x93214592, 0x9E6F, 0x49C7, 0x992BA3192E38CC4E);

// ---- Providers. The function pzGetProvider(fresh, &provider) of a .pzx module makes one. Functions that a provider
// doesn't need answer kHResultNotImplemented, as they do here.

struct ProviderInfo {  // filled by the provider, with texts from malloc
    // Tells apart the uses of providers; with other kinds than 6 and 7 a provider isn't one for
    // projects.
    uint32_t kind;     // 6 and 7 serve projects
    wchar_t* name;
    QXGuidType id;
    wchar_t* module;
    uint64_t value;
    uint32_t value48;
    uint32_t reserved52;
    uint32_t value56;
    uint32_t value60;
    uint8_t more[40];
};
// The fields named after numbers carry their offsets: value48 is at 48, value60 at 60.
// ComponentInfo has the same fields 8 bytes further on, under other numbers.
static_assert(sizeof(ProviderInfo) == 104 && offsetof(ProviderInfo, value) == 40 && offsetof(ProviderInfo, more) == 64);

// more is an array of moreCount GUIDs. Text and array come from malloc, so the caller frees them
// for each record before the array of records.
struct ProviderContentRecord {
    wchar_t* text;
    QXGuidType id;
    QXGuidType* more;
    uint32_t moreCount;
};
static_assert(sizeof(ProviderContentRecord) == 40);

// The way back from a provider to its user. The user passes an object of this kind to SetHost, and
// the provider calls it when the state of a command changes.
class IpzProviderHost : public IUnknown {  // implemented by users of a provider, who hear of changes of its items
public:
    virtual HResult HostSlot3() { return kHResultNotImplemented; }
    // Item and command come by value, so the host may keep copies of them after the call.
    virtual HResult CommandStateChanged(QXGuidType item, uint32_t state, CommandIdentity command) = 0;
};
class IpzOrvel;
class IpzServerSite;
class IpzServerSite4;
// The base of what pzGetProvider hands out. The functions have bodies here, so a provider
// overrides just those that it serves. An override whose parameters differ slightly leaves the
// default in the table, and callers then get its answer; the word override makes the compiler find
// this.
class IpzProvider : public IUnknown {
public:
    // Answers success by default, as Terminate does: a provider with nothing to prepare must not
    // be taken for one that failed to start.
    virtual HResult Initialize(IUnknown*, uint64_t, IUnknown*) { return kHResultOK; }
    virtual HResult Terminate() { return kHResultOK; }
    virtual HResult GetSharedValue(uint32_t*) { return kHResultNotImplemented; }
    virtual HResult SetSharedValue(uint32_t) { return kHResultNotImplemented; }
    virtual HResult Provider7() { return kHResultNotImplemented; }
    virtual HResult Provider8() { return kHResultNotImplemented; }
    virtual HResult Query9(uint64_t, void**) { return kHResultNotImplemented; }
    // The types of items that the provider serves; 1 when there are none.
    virtual HResult GetTypeList(QXGuidType**, uint32_t*) { return kHResultNotImplemented; }
};
class IpzProvider2 : public IpzProvider {
public:
    // The caller owns the texts that are put into the record and frees them.
    virtual HResult GetProviderInfo(ProviderInfo*) { return kHResultNotImplemented; }
    virtual HResult Query12(void**, uint32_t*) { return kHResultNotImplemented; }
};
class IpzProvider3 : public IpzProvider2 {
public:
    // Makes the face of an item; outer and parent may be null. 1 when the provider has none for the item's type.
    virtual HResult CreateItemUIForItem(const CZDIM*, IUnknown*, IUnknown*, IUnknown**) {
        // The default is a failure and differs from 1, which means that the provider works but has
        // no face for this type. In both cases the caller must not use the output.
        return kHResultNotImplemented;
    }
    virtual HResult CreateItemUIByIndex(const CZDIM*, uint32_t, IUnknown*, IUnknown**) {
        return kHResultNotImplemented;
    }
    // The host hears of changes from this call on, so it has to be set before states are relied
    // on.
    virtual HResult SetHost(IpzProviderHost*) { return kHResultNotImplemented; }
    // The text comes from the provider as a WideStr, and the caller frees it.
    virtual HResult GetItemTypeName(QXGuidType, wchar_t**) { return kHResultNotImplemented; }
};
class IpzProvider4 : public IpzProvider3 {
public:
    virtual HResult GetContentRecords(ProviderContentRecord**, uint32_t*) { return kHResultNotImplemented; }
    virtual HResult Query18(uint32_t*) { return kHResultNotImplemented; }
    virtual HResult Provider19() { return kHResultNotImplemented; }
    virtual HResult Provider20() { return kHResultNotImplemented; }
    // IpzServerSite4 is merely declared above, which suffices to pass the pointer on. Calling its
    // functions needs its definition.
    virtual HResult GetServerSite4(IpzServerSite4**) { return kHResultNotImplemented; }
};
class IpzProvider5 : public IpzProvider4 {
public:
    virtual HResult GetUtility(IUnknown**) { return kHResultNotImplemented; }
    virtual HResult GetTypeList2(QXGuidType**, uint32_t*) { return kHResultNotImplemented; }
    // Success by default, unlike its neighbours, so an override is needed just to answer something
    // else.
    virtual HResult Answer24() { return kHResultOK; }
};
// A provider must answer to the identifiers of all versions that it derives from. Callers ask for
// the version whose functions they need and have to cope with an older provider that refuses the
// higher ones.
constexpr InterfaceId kIpzProviderId = MakeInterfaceId(0xB7352CE0, 0xDAEF, 0x11D2, 0x954B006097B77FC1);
constexpr InterfaceId kIpzProvider2Id = MakeInterfaceId(0xE047C79C, 0x91EB, 0x4CB0, 0xAFEEBEC28DF50EA1);
constexpr InterfaceId kIpzProvider3Id = MakeInterfaceId(0xA85B2124, 0xAFDA, 0x4E38, 0x931EB9E4ACA22BDD);
constexpr InterfaceId kIpzProvider4Id = MakeInterfaceId(0x6E07EB5C, 0x51A8, 0x4D27, 0xAF4558644EF9D5EB);
constexpr InterfaceId kIpzProvider5Id = MakeInterfaceId(0xA7E5C5DF, 0x5099, 0x4E53, 0xB81910647261F806);

// Interfaces that a provider may have as well.
class IqxItemTypeAttributes : public IUnknown {
public:
    // Returns count GUIDs in an array from malloc. HasTypeAttributes of the engine's service
    // answers the matching question whether a type has certain attributes.
    virtual HResult GetTypeAttributes(QXGuidType type, uint32_t* count, QXGuidType** out) = 0;
};
// These answers read the other way round from truth values: a test such as if (result) runs for a
// refusal. Negative results remain failures of the check itself.
class IqxChildValidator : public IUnknown {  // all answer 0 for allowed, 1 for refused
public:
    virtual HResult CanAddChildOfType(uint64_t, QXGuidType type, IUnknown* parent) = 0;
    // Asked for an item that exists already, which is why it gets the item's object, while
    // CanAddChildOfType has just a type to go by.
    virtual HResult CanMoveChild(IUnknown* parent, IUnknown* item, uint32_t flags) = 0;
    // The item doesn't exist yet, so its name, type and path are given one by one.
    virtual HResult ValidateNewItem(const wchar_t* name, QXGuidType type, IUnknown* parent, const wchar_t* path) = 0;
    virtual HResult ValidateExistingItem(IUnknown* parent, IUnknown* item, uint32_t flags, uint64_t context) = 0;
    virtual HResult Validate7(IUnknown* object, uint64_t a, uint64_t b) = 0;
    // The verdict is in *out here; the result alone doesn't tell it.
    virtual HResult FilterChildType(QXGuidType type, IUnknown* item, IUnknown* caller, uint32_t* out) = 0;
};
class IqxProjectBind : public IUnknown {
public:
    // The two arrays share one count and belong together: an extension and the type at the same
    // index. The caller frees the texts and then both arrays.
    virtual HResult GetBindableTypes(wchar_t*** extensions, QXGuidType** types, uint32_t* count) = 0;
    // Finds the items that refer to the path, as IqxEnumProjectItem; 1 when there are none. kind 0: path is only a
    // name.
    virtual HResult BindPath(const wchar_t* path, uint32_t kind, IUnknown* item, const wchar_t* defaultExtension,
                             IUnknown** out) = 0;
};
class IqxProjectBind2 : public IqxProjectBind {
public:
    // Answers for a single extension what GetBindableTypes lists, so the caller needn't search and
    // free the arrays.
    virtual HResult GetExtensionType(const wchar_t* extension, QXGuidType* out) = 0;
};
class IqxProjectProviderEnvironmentSupport : public IUnknown {
public:
    // 0: yes. environment: 0 for editing projects, 1 for running them.
    virtual HResult SupportsEnvironment(uint32_t environment) = 0;
};
class IqxProjectSavedForPrevious : public IUnknown {
public:
    virtual HResult SaveForPrevious(uint32_t version, IUnknown* project) = 0;
};
class IqxProjectSavedForPrevious2 : public IqxProjectSavedForPrevious {
public:
    // Both lists have the same length, given by the one count, and each is an array of texts for
    // the caller to free.
    virtual HResult SaveForPreviousWithList(uint32_t version, IUnknown* project, uint32_t* count, wchar_t*** first,
                                            wchar_t*** second) = 0;
};
class IqxRunHook : public IUnknown {
public:
    // Called with the same kind of value as AfterRun, so a provider can connect the two calls that
    // enclose a run.
    virtual HResult BeforeRun(void* value) = 0;
    virtual HResult AfterRun(void* value) = 0;
};
constexpr InterfaceId kIqxItemTypeAttributesId = MakeInterfaceId(0xFAA4ADD8, 0xF56B, 0x405E, 0xA0D9B45323B3AAAD);
constexpr InterfaceId kIqxChildValidatorId = MakeInterfaceId(0xEE13ACD8, 0xF56B, 0x405E, 0xA0D9B45803B3AAAB);
constexpr InterfaceId kIqxProjectBindId = MakeInterfaceId(0x71549320, 0xBA90, 0x462C, 0xBB98B974C40BCD41);
constexpr InterfaceId kIqxProjectBind2Id = MakeInterfaceId(0x7B5748FE, 0x5EC4, 0x456B, 0xAB8F02C6203B1896);
constexpr InterfaceId kIqxProjectProviderEnvironmentSupportId =
    MakeInterfaceId(0x046F4199, 0x9E9E, 0x4586, 0x92003D0B85D4E5A7);
constexpr InterfaceId kIqxProjectSavedForPreviousId = MakeInterfaceId(0x25A540DE, 0x5381, 0xAA25, 0xBC96446200422E47);
constexpr InterfaceId kIqxProjectSavedForPrevious2Id = MakeInterfaceId(0x1730E5D4, 0x0EF9, 0x4EDB, 0x82FB33945CC5A3D4);
constexpr InterfaceId kIqxRunHookId = MakeInterfaceId(0x1BFED090, 0x3354, 0x408A, 0x8CD68AC65B5C1374);

// Experts copy items between machines. All of them belong to providers: the engine has none.
struct ExpertInfo {
    uint32_t size;
    wchar_t* text;  // a WideStr
    uint64_t reserved;
    QXGuidType kind;
    QXGuidType provider;
    // Three values end at offset 68, and 4 bytes of padding bring the record to 72.
    uint32_t values[3];
};
static_assert(sizeof(ExpertInfo) == 72 && offsetof(ExpertInfo, kind) == 24 && offsetof(ExpertInfo, values) == 56);
// Here the defaults mostly answer success, the opposite of the providers: a step that an expert
// doesn't know counts as done. GetExpertInfo is the exception in this class, so a real expert has
// to override it.
class IpzpcExpert : public IUnknown {
public:
    virtual HResult Expert3(uint64_t, uint64_t, uint64_t) { return kHResultOK; }
    virtual HResult GetExpertInfo(ExpertInfo*) { return kHResultNotImplemented; }
    virtual HResult Expert5(uint64_t, uint64_t, uint64_t) { return kHResultOK; }
    virtual HResult Expert6(uint64_t, uint64_t, uint64_t) { return kHResultOK; }
    virtual HResult Expert7(uint64_t, uint64_t, uint64_t) { return kHResultOK; }
    virtual HResult Expert8(uint64_t, uint64_t, uint64_t) { return kHResultOK; }
    virtual HResult Expert9(uint64_t, uint64_t, uint64_t) { return kHResultOK; }
    virtual HResult Expert10(uint64_t, uint64_t, uint64_t) { return kHResultOK; }
    virtual HResult Expert11(uint64_t, uint64_t, uint64_t) { return kHResultOK; }
    virtual HResult Expert12(uint64_t, uint64_t, uint64_t) { return kHResultOK; }
    virtual HResult Expert13(uint64_t, uint64_t, uint64_t) { return kHResultOK; }
    virtual HResult Expert14(uint64_t, uint64_t, uint64_t) { return kHResultOK; }
    virtual HResult Expert15(uint64_t, uint64_t, uint64_t) { return kHResultOK; }
    virtual HResult Expert16(uint64_t, uint64_t, uint64_t) { return kHResultOK; }
    virtual HResult Expert17(uint64_t, uint64_t, uint64_t) { return kHResultOK; }
    virtual HResult Expert18(uint64_t, uint64_t, uint64_t) { return kHResultOK; }
    virtual HResult Expert19(uint64_t, uint64_t, uint64_t) { return kHResultOK; }
};
class IpzpcExpert2 : public IpzpcExpert {
public:
    virtual HResult Expert20(uint64_t, uint64_t, uint64_t) { return kHResultOK; }
    // The default reports success without copying anything. An expert that has items to copy must
    // override this, and RemoveItem likewise, because callers can't tell from the result that
    // nothing happened.
    virtual HResult CopyItem(void*, void*) { return kHResultOK; }
    virtual HResult Expert22(void*, const uint32_t*, uint64_t) { return kHResultOK; }
    // Fails by default, unlike the functions around it.
    virtual HResult Expert23(uint64_t, uint64_t, uint64_t) { return kHResultNotImplemented; }
    virtual HResult RemoveItem(void*) { return kHResultOK; }
};
constexpr InterfaceId kIpzpcExpertId = MakeInterfaceId(0x8D3BF3AA, 0xC476, 0x43E4, 0xBA1DD1DD60361382);
constexpr InterfaceId kIpzpcExpert2Id = MakeInterfaceId(0x4E3EAB00, 0xEA1D, 0x11D7, 0x95ED000795B9843F);

// Names that controls of panels refer to, such as those of instruments.
class IqxProjectNameProvider : public IUnknown {
public:
    // Returns the classes for which the other functions can be asked; each of those takes such a
    // tagClass. The caller frees the texts and the array.
    virtual HResult GetTagClasses(uint32_t* count, wchar_t*** out) = 0;
    // application: a refnum. status: 0 done, 1 names are unchanged, 2 ask again later, 3 there are none.
    virtual HResult GetIOControlNames(uint32_t application, const wchar_t* tagClass, const QxVariant* attributes,
                                      uint64_t mode, uint32_t* count, uint64_t context, uint64_t /* not used */,
                                      wchar_t*** out, uint64_t* /* not used */, uint32_t* status) = 0;
    // Attributes of a single name, as an array of count texts.
    virtual HResult GetIOControlAttributes(uint32_t application, const wchar_t* tagClass, const wchar_t* name,
                                           uint64_t context, uint32_t* count, wchar_t*** out) = 0;
    // Tells the provider that the caller is done with the names for this class and context, so
    // that it can drop what it has kept for them.
    virtual HResult ReleasingIOControlNameList(uint32_t application, const wchar_t* tagClass, uint64_t context) = 0;
    // For the next functions: values are as in IO/NameProvider.h; status 0: done, otherwise as above.
    virtual HResult GetIOControlRtClickMenuItems(uint32_t, const wchar_t* /* tagClass */, uint32_t /* control */,
                                                 uint32_t /* options */, uint64_t /* context */,
                                                 VariantArray*** /* out */, uint32_t* /* status */) {
        // Six functions of this interface are pure, and this one, GetInfo and DoAction may be left
        // out. A caller that gets this failure must not read out or status, which are untouched.
        return kHResultNotImplemented;
    }
    // Handles the choice of an entry from GetIOControlRtClickMenuItems. handled tells whether the
    // provider has dealt with it, apart from whether the call worked.
    virtual HResult HandleIOControlMenuItem(uint32_t application, const wchar_t* tagClass, uint32_t control,
                                            const wchar_t* text, int32_t command, uint32_t runs, uint64_t context,
                                            uint32_t* handled) = 0;
    virtual HResult GetInfo(uint32_t, const wchar_t* /* tagClass */, int32_t /* kind */, const QxVariant* /* in */,
                            uint64_t /* context */, QxVariant** /* out */, uint32_t* /* status */) {
        return kHResultNotImplemented;
    }
    virtual HResult DoAction(uint32_t, const wchar_t* /* tagClass */, uint32_t /* control */, int32_t /* kind */,
                             const QxVariant* /* in */, uint64_t /* context */, QxVariant** /* out */,
                             uint32_t* /* status */) {
        return kHResultNotImplemented;
    }
    // Like ReleasingIOControlNameList, but when the application reference itself is given up: the
    // refnum must not be used after this call.
    virtual HResult ReleasingAppRef(uint32_t application, const wchar_t* tagClass, uint64_t context) = 0;
};
constexpr InterfaceId kIqxProjectNameProviderId = MakeInterfaceId(0x1CEA60CE, 0xC4C7, 0x4B62, 0x8BC705D71ABA6869);

class IpzQuestionableProvider : public IUnknown {
public:
    // Two arrays with one count: the type at an index belongs to the item at the same index. The
    // caller releases the items and frees both arrays.
    virtual HResult GetQuestionable(QXGuidType** types, IUnknown*** items, uint32_t* count) = 0;
};
class IpzReportable : public IUnknown {
public:
    virtual HResult Report3(void* out) = 0;
    virtual HResult GetReportName(wchar_t** out) = 0;
    virtual HResult GetReportIcon(uint32_t state, uint64_t* out) = 0;
};
class IpzTechSupport : public IUnknown {
public:
    virtual HResult Support3(void* out) = 0;
    virtual HResult Support4(void* out) = 0;
};
class IpzObjectDeleter : public IUnknown {
public:
    virtual HResult Deleter3(void* object) = 0;
    virtual HResult Deleter4(void* object) = 0;
};
// The batch interfaces get a list of items in one call instead of being asked through the faces
// one by one. Their Contribute functions share the parameters but not the name: with equal names,
// one definition in a class with all three would have to serve popup menus, menus and toolbars
// alike.
class IpzBatchPopupMenu : public IUnknown {
public:
    virtual HResult Contribute(IEnumZDIM* items, IpzMenuSite* site, uint64_t flags) = 0;
};
class IpzBatchMenu : public IUnknown {
public:
    virtual HResult ContributeToMenu(IEnumZDIM* items, IpzMenuSite* site, uint64_t flags) = 0;
};
class IpzBatchToolbar : public IUnknown {
public:
    virtual HResult ContributeToToolbar(IEnumZDIM* items, IpzMenuSite* site, uint64_t flags) = 0;
};
class IpzBatchCommand : public IUnknown {
public:
    virtual HResult ExecuteBatchCommand(IEnumZDIM* items, uint64_t a, uint64_t b, CommandIdentity command) = 0;
    // The command record comes first here and the items second, the reverse of
    // ExecuteBatchCommand.
    virtual HResult QueryBatchCommandStatus(CommandRecord* command, IEnumZDIM* items) = 0;
    virtual HResult Batch5(IEnumZDIM* items, uint64_t a, CommandIdentity command) = 0;
    virtual HResult Batch6(IEnumZDIM* items, uint64_t a, CommandIdentity command) = 0;
};
constexpr InterfaceId kIpzQuestionableProviderId = MakeInterfaceId(0xB410A108, 0x717C, 0x4DEC, 0x9B21763C17EB459A);
constexpr InterfaceId kIpzReportableId = MakeInterfaceId(0x392574D4, 0x4D33, 0x4BEC, 0x898A0A80BE0255F8);
constexpr InterfaceId kIpzTechSupportId = MakeInterfaceId(0xDD4BD904, 0xBA32, 0x4BFA, 0xAA5EB497C0037E26);
constexpr InterfaceId kIpzObjectDeleterId = MakeInterfaceId(0x7576FF69, 0x04D3, 0x4D82, 0xB0A515D1CEE718D9);
constexpr InterfaceId kIpzBatchPopupMenuId = MakeInterfaceId(0x6BEB13C8, 0x6CCE, 0x4018, 0x860CAE3D08BCD657);
constexpr InterfaceId kIpzBatchMenuId = MakeInterfaceId(0x6077A330, 0xE00B, 0x49C1, 0xB7B2EC2EBCDB169E);
constexpr InterfaceId kIpzBatchToolbarId = MakeInterfaceId(0xC12D63CB, 0x6D69, 0x4FD0, 0x84876101D954007E);
constexpr InterfaceId kIpzBatchCommandId = MakeInterfaceId(0xADEDDFEF, 0x8B89, 0x4DF3, 0xA7836771577F1A14);

// ---- How the engine tells the framework module which providers exist.

struct ComponentInfo {
    uint32_t size;
    uint32_t reserved;
    uint32_t kind;
    wchar_t* name;  // from malloc, like module
    QXGuidType id;
    wchar_t* module;
    uint64_t value;
    // The numbers in the names are offsets within this record. ProviderInfo has its own value56,
    // which corresponds to value64 here, so copying between the records by equal names would mix
    // up the fields.
    uint32_t value56;
    uint32_t reserved60;
    uint32_t value64;
    uint32_t value68;
    uint8_t more[40];
};
// The record is a ProviderInfo behind a header of 8 bytes: kind moves from 0 to 8, id from 16 to
// 24, value from 40 to 48, and the size from 104 to 112.
static_assert(sizeof(ComponentInfo) == 112 && offsetof(ComponentInfo, id) == 24 &&
              offsetof(ComponentInfo, value) == 48);

class IpzsEnumComponent : public IUnknown {
public:
    // The records are filled with texts from malloc, which the caller frees for each fetched
    // record.
    virtual HResult Next(uint32_t count, ComponentInfo* out, uint32_t* fetched) = 0;
    virtual HResult Skip(uint32_t count) = 0;
    virtual HResult Reset() = 0;
    virtual HResult Clone(IpzsEnumComponent** out) = 0;
};
// The engine's side of the start: it is passed to pzGetOrvel2, and the framework object learns
// from it which providers exist. The unused functions keep the two real ones at places 11 and 12.
class IpzsRegistrar : public IUnknown {
public:
    virtual HResult Slot3() { return kHResultNotImplemented; }
    virtual HResult Slot4() { return kHResultNotImplemented; }
    virtual HResult Slot5() { return kHResultNotImplemented; }
    virtual HResult Slot6() { return kHResultNotImplemented; }
    virtual HResult Slot7() { return kHResultNotImplemented; }
    virtual HResult Slot8() { return kHResultNotImplemented; }
    virtual HResult Slot9() { return kHResultNotImplemented; }
    virtual HResult Slot10() { return kHResultNotImplemented; }
    // For a provider whose identifier is known; EnumComponents is for finding providers by their
    // kind.
    virtual HResult GetComponentInfo(QXGuidType provider, ComponentInfo* out) = 0;
    // A call covers one kind. Providers for projects have the kinds 6 and 7, so listing them takes
    // two calls.
    virtual HResult EnumComponents(uint32_t kind, IpzsEnumComponent** out) = 0;
};
constexpr InterfaceId kIpzsEnumComponentId = MakeInterfaceId(0xFCDFD764, 0x1181, 0x11D4, 0xAA1E005004D131EE);
constexpr InterfaceId kIpzsRegistrarId = MakeInterfaceId(0xFCDFD763, 0x1181, 0x11D4, 0xAA1E005004D131EE);

// ---- The framework module. Its function pzGetOrvel2(registrar, &object) makes the framework object.

class IpzChangeNotify;
class IpzOrvel : public IUnknown {
public:
    // These 28 placeholders keep GetProviderByID at place 31. Removing or adding one would make
    // compiled modules call the wrong function.
    virtual HResult Slot3() { return kHResultNotImplemented; }
    virtual HResult Slot4() { return kHResultNotImplemented; }
    virtual HResult Slot5() { return kHResultNotImplemented; }
    virtual HResult Slot6() { return kHResultNotImplemented; }
    virtual HResult Slot7() { return kHResultNotImplemented; }
    virtual HResult Slot8() { return kHResultNotImplemented; }
    virtual HResult Slot9() { return kHResultNotImplemented; }
    virtual HResult Slot10() { return kHResultNotImplemented; }
    virtual HResult Slot11() { return kHResultNotImplemented; }
    virtual HResult Slot12() { return kHResultNotImplemented; }
    virtual HResult Slot13() { return kHResultNotImplemented; }
    virtual HResult Slot14() { return kHResultNotImplemented; }
    virtual HResult Slot15() { return kHResultNotImplemented; }
    virtual HResult Slot16() { return kHResultNotImplemented; }
    virtual HResult Slot17() { return kHResultNotImplemented; }
    virtual HResult Slot18() { return kHResultNotImplemented; }
    virtual HResult Slot19() { return kHResultNotImplemented; }
    virtual HResult Slot20() { return kHResultNotImplemented; }
    virtual HResult Slot21() { return kHResultNotImplemented; }
    virtual HResult Slot22() { return kHResultNotImplemented; }
    virtual HResult Slot23() { return kHResultNotImplemented; }
    virtual HResult Slot24() { return kHResultNotImplemented; }
    virtual HResult Slot25() { return kHResultNotImplemented; }
    virtual HResult Slot26() { return kHResultNotImplemented; }
    virtual HResult Slot27() { return kHResultNotImplemented; }
    virtual HResult Slot28() { return kHResultNotImplemented; }
    virtual HResult Slot29() { return kHResultNotImplemented; }
    virtual HResult Slot30() { return kHResultNotImplemented; }
    virtual HResult GetProviderByID(QXGuidType provider, IUnknown** out) = 0;
};
class IpzOrvel3 : public IpzOrvel {
public:
    // After UnadviseChangeSink with the same pointer the sink may go. Until then it can be called
    // whenever an item changes.
    virtual HResult AdviseChangeSink(IpzChangeNotify* sink) = 0;  // must stay valid until UnadviseChangeSink
    virtual HResult UnadviseChangeSink(IpzChangeNotify* sink) = 0;
};
class IpzOrvel4 : public IpzOrvel3 {
public:
    virtual HResult Slot34() { return kHResultNotImplemented; }
    virtual HResult BindToItem(const CZDIM* item, IUnknown** out) = 0;  // the face that a provider has for the item
    // Returns identifiers alone, in an array from malloc; GetProviderByID turns them into objects.
    virtual HResult GetProviderIDs(QXGuidType** out, uint32_t* count) = 0;
    // Like GetProviderIDs, but limited by a type. GetProvidersForItemType gives its answer as a
    // list of records instead of an array.
    virtual HResult GetProvidersForCategory(const QXGuidType* type, uint32_t one, QXGuidType** out,
                                            uint32_t* count) = 0;
    virtual HResult EnumItemRecords(IEnumZDIM** out) = 0;  // lists the items that have a face
    // The IDs of the records are those of the providers.
    virtual HResult GetProvidersForItemType(const QXGuidType* type, IEnumZDIM** out) = 0;
    // Gets the faces of several items at once, in the same order, with a reference to each; null for an item without
    // one.
    virtual HResult BulkBindItems(IEnumZDIM* items, IUnknown** faces, uint32_t count) = 0;
    // The result is an IUnknown, so the caller queries it for IpzItemCleanup and then has two
    // references to release.
    virtual HResult GetCleanupObject(IUnknown** out) = 0;  // *out has IpzItemCleanup
};
class IpzItemCleanup : public IUnknown {
public:
    virtual HResult Slot3() { return kHResultNotImplemented; }
    virtual HResult Slot4() { return kHResultNotImplemented; }
    virtual HResult Slot5() { return kHResultNotImplemented; }
    virtual HResult Slot6() { return kHResultNotImplemented; }
    virtual HResult Slot7() { return kHResultNotImplemented; }
    virtual HResult Slot8() { return kHResultNotImplemented; }
    virtual HResult Slot9() { return kHResultNotImplemented; }
    virtual HResult Slot10() { return kHResultNotImplemented; }
    // Stands at place 11 behind eight placeholders. To be called when an item goes, since the
    // framework object would otherwise keep the face; because the sinks are told, they can be
    // called during this call.
    virtual HResult ReleaseItem(const CZDIM* item) = 0;  // releases the item's face, and tells the change sinks
};
class IpzOrvelUI : public IUnknown {
public:
    virtual HResult SetServerSite(IpzServerSite* site) = 0;
    // Takes the site again, as the engine has one for each project and the object must know which
    // of them goes.
    virtual HResult ClearServerSite(IpzServerSite* site) = 0;
};
constexpr InterfaceId kIpzOrvelId = MakeInterfaceId(0xF14B43B6, 0x9F6E, 0x4593, 0xBC0E09819A723CAF);
constexpr InterfaceId kIpzOrvel3Id = MakeInterfaceId(0x07178575, 0xAF89, 0x4C27, 0x91ABBAD53DEF90A7);
constexpr InterfaceId kIpzOrvel4Id = MakeInterfaceId(0x4EF233AD, 0x86A8, 0x4FBE, 0x970061C48EFCE24D);
constexpr InterfaceId kIpzItemCleanupId = MakeInterfaceId(0x9363A94E, 0x821D, 0x4DF1, 0xB08F9583A4878D1B);
constexpr InterfaceId kIpzOrvelUIId = MakeInterfaceId(0x3FD05ECB, 0x7C80, 0x41A9, 0xA21E5F6DF9B33279);

// ---- The server site.

class IpzChangeNotify : public IUnknown {
public:
    // The numbered functions are pure, so a sink must define them even if it cares for ItemChanged
    // alone.
    virtual HResult Change3(const CZDIM* item) = 0;
    virtual HResult Change4(const CZDIM* item) = 0;
    virtual HResult Change5(const CZDIM* item) = 0;
    virtual HResult Change6(const CZDIM* item) = 0;
    virtual HResult Change7(const CZDIM* item) = 0;
    virtual HResult Change8(const CZDIM* item) = 0;
    // The item may no longer exist, so a sink has to look it up by its identifier before using it,
    // and take a failed search for a removal.
    virtual HResult ItemChanged(const CZDIM* item) = 0;  // also called when the item has been removed
};
class IpzChangeNotify2 : public IpzChangeNotify {
public:
    virtual HResult Change10(const CZDIM* item) = 0;
};
class IpzServerSite : public IUnknown {
public:
    // There is no output: whether the item is found is told by the result, where 1 means no.
    virtual HResult LookupItemByGuid(QXGuidType id, uint32_t a, int64_t b, uint32_t c) = 0;
    virtual HResult SiteSlot4() { return kHResultNotImplemented; }
    virtual HResult SiteSlot5() { return kHResultNotImplemented; }
    virtual HResult SiteSlot6() { return kHResultNotImplemented; }
    virtual HResult SiteSlot7() { return kHResultNotImplemented; }
    virtual HResult SiteSlot8() { return kHResultNotImplemented; }
    virtual HResult SiteSlot9() { return kHResultNotImplemented; }
    virtual HResult SiteSlot10() { return kHResultNotImplemented; }
    virtual HResult SiteSlot11() { return kHResultNotImplemented; }
    virtual HResult SiteSlot12() { return kHResultNotImplemented; }
    // The button that the user chose comes back in *out; the result just tells whether the box
    // could be shown.
    virtual HResult ShowMessageBox(const wchar_t* message, const wchar_t* caption, uint32_t style, uint32_t* out) = 0;
    // No new name is passed, so the caller can't choose it here. RenameItemLink of IqxProjectSite7
    // is the function that takes one.
    virtual HResult RenameItemByGuid(QXGuidType id) = 0;
    virtual HResult SiteSlot15() { return kHResultNotImplemented; }
    virtual HResult SiteSlot16() { return kHResultNotImplemented; }
    virtual HResult SiteSlot17() { return kHResultNotImplemented; }
    virtual HResult SiteSlot18() { return kHResultNotImplemented; }
    virtual HResult SiteSlot19() { return kHResultNotImplemented; }
    virtual HResult SiteSlot20() { return kHResultNotImplemented; }
    virtual HResult SiteSlot21() { return kHResultNotImplemented; }
    virtual HResult SiteSlot22() { return kHResultNotImplemented; }
    virtual HResult SiteSlot23() { return kHResultNotImplemented; }
    virtual HResult SiteSlot24() { return kHResultNotImplemented; }
    virtual HResult SiteSlot25() { return kHResultNotImplemented; }
    virtual HResult SiteSlot26() { return kHResultNotImplemented; }
    virtual HResult SiteSlot27() { return kHResultNotImplemented; }
    virtual HResult SiteSlot28() { return kHResultNotImplemented; }
    virtual HResult GetUnknown(IUnknown** out) = 0;
    // Pure like the next one, although the placeholders around them have bodies: a site must
    // decide on an answer for these two itself.
    virtual HResult SiteSlot30() = 0;
    virtual HResult SiteSlot31() = 0;
    virtual HResult SiteSlot32() { return kHResultNotImplemented; }
};
class IpzServerSite2 : public IpzServerSite {
public:
    // The versions in IpzServerSite2 take a whole CZDIM instead of the bare GUID, so that items
    // can also be told apart by the record's other fields.
    virtual HResult LookupItem(const CZDIM* item, uint32_t a, int64_t b, uint32_t c) = 0;
    virtual HResult SiteSlot34() { return kHResultNotImplemented; }
    virtual HResult RenameItem(const CZDIM* item) = 0;
    virtual HResult SiteSlot36() { return kHResultNotImplemented; }
    virtual HResult SiteSlot37() { return kHResultNotImplemented; }
    virtual HResult SiteSlot38() { return kHResultNotImplemented; }
    virtual HResult SiteSlot39() { return kHResultNotImplemented; }
    virtual HResult SiteSlot40() { return kHResultNotImplemented; }
    virtual HResult SiteSlot41() { return kHResultNotImplemented; }
    virtual HResult SiteSlot42() { return kHResultNotImplemented; }
    virtual HResult SiteSlot43() { return kHResultNotImplemented; }
    virtual HResult SiteSlot44() { return kHResultNotImplemented; }
    virtual HResult SiteSlot45() { return kHResultNotImplemented; }
    virtual HResult SiteSlot46() { return kHResultNotImplemented; }
    virtual HResult SiteSlot47() { return kHResultNotImplemented; }
    virtual HResult SiteSlot48() { return kHResultNotImplemented; }
    virtual HResult SiteSlot49() { return kHResultNotImplemented; }
    virtual HResult SiteSlot50() { return kHResultNotImplemented; }
    virtual HResult SiteSlot51() { return kHResultNotImplemented; }
    virtual HResult SiteSlot52() { return kHResultNotImplemented; }
};
class IpzServiceProvider : public IUnknown {
public:
    // 1: unknown service.
    virtual HResult QueryService(const InterfaceId& service, const InterfaceId& id, void** out) = 0;
};
constexpr InterfaceId kIpzChangeNotifyId = MakeInterfaceId(0x0CB72D86, 0xB1FE, 0x47F2, 0xBB72773372E9ACF2);
// A sink that answers to this identifier can also be told through Change10; others are served by
// the first version.
constexpr InterfaceId kIpzChangeNotify2Id = MakeInterfaceId(0x953113E0, 0x6098, 0x4CF8, 0xAECFD713EFA6155F);
constexpr InterfaceId kIpzServerSiteId = MakeInterfaceId(0x687BACDA, 0x710B, 0x4C5A, 0xA5A682349818211A);
constexpr InterfaceId kIpzServerSite2Id = MakeInterfaceId(0x33D037A4, 0x403F, 0x4EDA, 0x89C552AC30AB6750);
constexpr InterfaceId kIpzServerSite4Id = MakeInterfaceId(0x10FF4826, 0x78C0, 0x46D2, 0x8D94EC5053B7289A);
constexpr InterfaceId kIpzServerSite5Id = MakeInterfaceId(0x004F501F, 0x9805, 0x4385, 0x88A10E135053A0BE);
constexpr InterfaceId kIpzServiceProviderId = MakeInterfaceId(0x132C798C, 0xC2A7, 0x4845, 0xBB55CE3A764C141E);

class IqxProjectCallback : public IUnknown {
public:
    // Takes a 64-bit value, as QueueNotification and QueueNotificationKind0 do together with the
    // callback, so one object can serve several notifications and tell them apart.
    virtual HResult Call(uint64_t value) = 0;
};
constexpr InterfaceId kIqxProjectCallbackId = MakeInterfaceId(0xAD496FD6, 0x023C, 0xAA3A, 0xF495F9DDE9D8468D);

// The services of the engine for projects. The interfaces up to IqxProjectSite8 are also available through
// IpzServiceProvider.
struct RTDeviceRecord {
    uint32_t number;
    wchar_t* name;
};
struct FoundItemRecord {
    // Comes with a reference like other interfaces, so the caller releases the item of every
    // record and then frees the array.
    IqxProjectItem* item;
    uint32_t position;  // the position of the item's path in the given list
};
// Both records have 4 bytes of padding, the first behind number and the second at its end. The
// sizes matter because modules step through arrays of them.
static_assert(sizeof(RTDeviceRecord) == 16 && sizeof(FoundItemRecord) == 16);
enum SiteContextOptions : uint32_t {  // options for CreateContext
    // The bits can be combined: a private context that reads has 0x2 + 0x8 = 0xA. Note that
    // kSiteContextParticipatesNot is a negative option, so leaving it out means taking part.
    kSiteContextReads = 0x2,
    kSiteContextParticipatesNot = 0x4,
    kSiteContextIsPrivate = 0x8,
    kSiteContextBuilds = 0x100,
};
class CredentialsSink;  // this one and the next are defined in DeploymentModel.h
class IqxDeploymentFramework;
class IqxProjectSite : public IUnknown {
public:
    virtual HResult GetProjectContext(uint64_t, uint64_t, IqxContext** out) = 0;
    virtual HResult GetContextByName(const wchar_t* name, IqxContext** out) = 0;
    // kind: the kind of machine, see context/QXTarget.h. configuration: a property bag of the project; symbols: an
    // IqxProjectSymbols; both may be null. item: the target for which the context is made.
    virtual HResult CreateContext(const wchar_t* name, const wchar_t* targetType, uint64_t, uint64_t,
                                  const wchar_t* address, uint32_t kind, const wchar_t* alias, const wchar_t* folder,
                                  uint64_t, uint32_t options, uint64_t, IUnknown* configuration, IUnknown* symbols,
                                  QXGuidType item, IqxContext** out) = 0;
    // Refnums are plain numbers and not interfaces, so Release doesn't apply to them. They are
    // given back with ReleaseRefnum.
    virtual HResult GetItemProjectRefnum(IUnknown* itemUI, uint32_t* out) = 0;
    virtual HResult GetItemRefnum(IUnknown* itemUI, uint32_t* out) = 0;
    virtual HResult GetProjectItem(QXGuidType id, IqxProjectItem** out) = 0;
    virtual HResult BindSiteItem(const CZDIM* item, uint64_t, IUnknown** out) = 0;
    virtual HResult CreateVICall(const wchar_t* path, IqxVirtualInstrumentCall** out) = 0;
    virtual HResult Service11() = 0;
    virtual HResult GetProjectRefnum(uint32_t* out) = 0;
    virtual HResult Service13() = 0;
    virtual HResult ReleaseRefnum(uint32_t refnum) = 0;
};
// The services grow by derivation: the first function here has place 15, behind ReleaseRefnum at
// 14. Even functions without a known use, such as Service11, must stay in place.
class IqxProjectSite2 : public IqxProjectSite {
public:
    virtual HResult QueueNotificationKind0(IqxProjectCallback* callback, uint64_t value) = 0;
    virtual HResult GetIconForPath(const wchar_t* path, uint64_t* out) = 0;
    virtual HResult LoadIconFromFile(const wchar_t* path, uint64_t* out) = 0;
    virtual HResult AddIconOverlays(uint32_t count, const wchar_t* const* names, uint64_t* icon) = 0;
    virtual HResult GetOverlayBaseIcon(uint64_t* icon) = 0;
    // The engine's site answers kHResultFail and leaves both outputs untouched, so modules must
    // initialize them or check the result before reading.
    virtual HResult GetRTPluginDevices(uint32_t* count, RTDeviceRecord** out) = 0;
};
// Adds no functions, so its table equals that of IqxProjectSite2. It stays in the chain because
// modules can ask for it by its own identifier.
class IqxProjectSiteGetPropBag : public IqxProjectSite2 {};
class IqxProjectSite3 : public IqxProjectSiteGetPropBag {
public:
    // The results are not one for each path: found may differ from count. The position in a record
    // leads back to the path that was asked for.
    virtual HResult FindItemsByPath(const wchar_t* const* paths, uint32_t count, uint32_t* found,
                                    FoundItemRecord** out) = 0;
    virtual HResult GetSpecialDirectory(int32_t kind, wchar_t** out) = 0;
    // 1: the VI isn't in memory.
    virtual HResult GetVirtualInstrument(const wchar_t* name, IqxVirtualInstrument** out) = 0;
    // 1: the application isn't quitting.
    virtual HResult IsNotQuitting() = 0;
};
class IqxProjectSite4 : public IqxProjectSite3 {
public:
    virtual HResult Service25() = 0;
    virtual HResult GetItemTypeIcon(QXGuidType type, uint64_t* out, uint32_t index) = 0;
    virtual HResult GetResourceDirectory(wchar_t** out) = 0;
    virtual HResult GetEnvironmentFlags(uint32_t* out) = 0;
};
class IqxProjectSite5 : public IqxProjectSite4 {
public:
    // Makes a Path of the engine, which is not a text or array from malloc. The caller hands it
    // back through DisposePath instead of freeing it.
    virtual HResult TextToPath(const wchar_t* text, Path* out) = 0;
    virtual HResult DisposePath(Path path) = 0;
    virtual HResult Service31(void** out) = 0;
    virtual HResult GetPropertyBagRefnum(IqxProjectPropertyBag* bag, uint32_t* out) = 0;
    virtual HResult ConvertItemData(IqxProjectPropertyBag* bag, const wchar_t* key, uint32_t version) = 0;
};
class IqxProjectSite6 : public IqxProjectSite5 {
public:
    virtual HResult GetShellWindowService(IUnknown** out) = 0;
    // Can be called from any thread.
    virtual HResult QueueNotification(IqxProjectCallback* callback, uint64_t value, uint32_t kind) = 0;
};
class IqxProjectSite7 : public IqxProjectSite6 {
public:
    // Takes an array of records by value, one after the other, not an array of pointers. The
    // records stay the caller's.
    virtual HResult DeployItemsDefault(uint32_t count, const CZDIM* items, uint32_t silent) = 0;
    virtual HResult PrepareDeployment(uint64_t value) = 0;
    virtual HResult UndeployItems(uint32_t count, const CZDIM* items, uint32_t silent) = 0;
    virtual HResult RenameItemLink(const CZDIM* item, const wchar_t* name) = 0;
};
class IqxProjectSite8 : public IqxProjectSite7 {
public:
    virtual HResult CreateDeploymentFramework(uint32_t count, const CZDIM* items, uint32_t mode, IUnknown* observer,
                                              IUnknown* site, IqxDeploymentFramework** out) = 0;
    virtual HResult Service41() = 0;
    // Does the work of DeployItemsDefault with a choice of mode. Both remain, since modules built
    // for IqxProjectSite7 know the first one only by its place.
    virtual HResult DeployItems(uint32_t count, const CZDIM* items, uint32_t silent, uint32_t mode) = 0;
    virtual HResult Service43() = 0;
};
class IqxProjectSite9 : public IqxProjectSite8 {
public:
    // The result 1 is neither success nor failure: the tries were used up or ended without a
    // login, and the caller must not go on as if it had one.
    virtual HResult CollectCredentials(uint32_t tries, CredentialsSink* sink) = 0;  // 1: no login succeeded
    // After 1 the output holds no object, so the caller must check for exactly 0 before using and
    // releasing it.
    virtual HResult GetAttachedObject(IUnknown** out) = 0;                          // 1: there is none
    virtual HResult SetAttachedObject(IUnknown* object) = 0;
    virtual HResult SetOptionWord(uint32_t value) = 0;
    virtual HResult GetOptionWord(uint32_t* out) = 0;
};
class IqxProjectSite10 : public IqxProjectSite9 {
public:
    virtual HResult Service49() = 0;
    virtual HResult GetIOSignatureText(IUnknown* object, wchar_t** out) = 0;
    virtual HResult ResolveSitePseudoPath(const wchar_t* path, wchar_t** out) = 0;
    virtual HResult GetSymbolicRoot(wchar_t** out, uint32_t index) = 0;
};
class IqxProjectSite11 : public IqxProjectSite10 {
public:
    virtual HResult EnumeratePaths(const wchar_t* folder, uint32_t* count, wchar_t*** out) = 0;
};
// One object can serve the whole chain, but a module must ask for the version that contains the
// function it wants: GetSymbolicRoot needs IqxProjectSite10, and calling it through an older
// interface would reach beyond that table.
constexpr InterfaceId kIqxProjectSiteId = MakeInterfaceId(0x6D596886, 0x022C, 0x4D3A, 0xA995F9C7E9D8468D);
constexpr InterfaceId kIqxProjectSite2Id = MakeInterfaceId(0x6210AA23, 0x8410, 0x409B, 0x86982FC8869AB3A5);
constexpr InterfaceId kIqxProjectSiteGetPropBagId = MakeInterfaceId(0x5E19D6C2, 0x7815, 0x4AF8, 0x8151C684E7EC887C);
constexpr InterfaceId kIqxProjectSite3Id = MakeInterfaceId(0x7B2134A2, 0x2FDE, 0x4174, 0x9EA3668B332953BF);
constexpr InterfaceId kIqxProjectSite4Id = MakeInterfaceId(0xFA565514, 0x399B, 0x4834, 0xA897D049D9FA2DEB);
constexpr InterfaceId kIqxProjectSite5Id = MakeInterfaceId(0x6CF7E34E, 0xAC9D, 0x4271, 0xA3D12ED5A1E9D8D6);
constexpr InterfaceId kIqxProjectSite6Id = MakeInterfaceId(0x7C35CCB3, 0xB9D4, 0x4356, 0x94D0B7A9AF2D0C4B);
constexpr InterfaceId kIqxProjectSite7Id = MakeInterfaceId(0xFB8C02AF, 0xE5E3, 0x4622, 0x8487AD9E20A15723);
constexpr InterfaceId kIqxProjectSite8Id = MakeInterfaceId(0x00D6191A, 0x6979, 0x47E6, 0xA61E4DC46D69FC55);
constexpr InterfaceId kIqxProjectSite9Id = MakeInterfaceId(0xECDC29CD, 0x56AF, 0x45C9, 0xA40A286C34FE72CC);
constexpr InterfaceId kIqxProjectSite10Id = MakeInterfaceId(0xFD8722C6, 0xE7C8, 0x4DEF, 0xAB50E618445513B7);
constexpr InterfaceId kIqxProjectSite11Id = MakeInterfaceId(0xA661454E, 0xFD7F, 0x4238, 0x969CBCA597851725);

// Smaller services.
class IqxDependencyManager;
class IqxIconToImageConverter : public IUnknown {
public:
    // Because old contents are freed, *out must be initialized before the first call; leftover
    // bytes would be taken for pointers to free.
    virtual HResult ConvertIconToImage(int32_t icon, ImageData* out) = 0;  // frees the old contents of *out
};
class IqxDependencyService : public IUnknown {
public:
    virtual HResult GetDependencyManager(IqxDependencyManager** out) = 0;
};
// Needed because the functions of IqxChildValidator answer just 0 or 1: the validator leaves the
// reason here, and the caller reads it after a refusal.
class IqxProjectError : public IUnknown {  // records why a validator has refused an item
public:
    virtual HResult RecordError(uint32_t code) = 0;
    virtual HResult GetRecordedError(uint32_t* out) = 0;
};
class IqxProjectAddHyperlink : public IUnknown {
public:
    virtual HResult AddHyperlink(IUnknown* parent) = 0;
};
class IqxProjectAddDiskFolder : public IUnknown {
public:
    virtual HResult AddDiskFolder(IUnknown* parent) = 0;
};
// AddDiskFolder2 has a new name although the parameters are the same. With the old name it would
// override the function of the base instead of adding a second one.
class IqxProjectAddDiskFolder2 : public IqxProjectAddDiskFolder {
public:
    virtual HResult AddDiskFolder2(IUnknown* parent) = 0;
};
class IqxDefaultDragDrop : public IUnknown {
public:
    virtual HResult DragDrop3() = 0;
    virtual HResult DragDrop4() = 0;
    virtual HResult DragDrop5() = 0;
    virtual HResult DragDrop6() = 0;
};
class IqxItemTypeAttributesService : public IUnknown {
public:
    // 0: the type has all the attributes.
    virtual HResult HasTypeAttributes(QXGuidType type, uint32_t count, const QXGuidType* attributes) = 0;
};
class IqxQuillexPreferences : public IUnknown {
public:
    virtual HResult ShowPreferences() = 0;
};
class IqxDebugWebServerService : public IUnknown {
public:
    virtual HResult GetDebugWebServer() = 0;
};
// Services without a common base, each asked for by its own identifier. A module should expect
// that a service is absent, for which QueryService answers 1.
constexpr InterfaceId kIqxIconToImageConverterId = MakeInterfaceId(0x49C9434D, 0xDDA6, 0x45CA, 0xA2E28B7CD77A0C5D);
constexpr InterfaceId kIqxDependencyServiceId = MakeInterfaceId(0xF9297BB0, 0xE4BB, 0x4342, 0xBCDEC65030408623);
constexpr InterfaceId kIqxDependencyManagerId = MakeInterfaceId(0x9659171F, 0xE831, 0x4932, 0x8A24CDDD9FF270D0);
constexpr InterfaceId kIqxProjectErrorId = MakeInterfaceId(0x133782AE, 0x0FE0, 0x4408, 0xBE043F29AB4F550E);
constexpr InterfaceId kIqxProjectAddHyperlinkId = MakeInterfaceId(0x654B6312, 0x5A21, 0x4857, 0xB2FCA3A8E1560D27);
constexpr InterfaceId kIqxProjectAddDiskFolderId = MakeInterfaceId(0x8AB7A470, 0x6B50, 0x4034, 0xAD87EE5616B4435F);
constexpr InterfaceId kIqxProjectAddDiskFolder2Id = MakeInterfaceId(0x69E1E95C, 0xCD52, 0x40F0, 0xA06D715A79986C14);
constexpr InterfaceId kIqxDefaultDragDropId = MakeInterfaceId(0xC008F263, 0xCFBB, 0x4E2C, 0x8438B5666724C73E);
constexpr InterfaceId kIqxItemTypeAttributesServiceId = MakeInterfaceId(0x3BFFCF57, 0x6E3E, 0x4A95, 0xB1343D17B9AF70B3);
constexpr InterfaceId kIqxQuillexPreferencesId = MakeInterfaceId(0x19E06D55, 0x8552, 0x4008, 0x8BCB6EBE6A7CE742);
constexpr InterfaceId kIqxDebugWebServerServiceId = MakeInterfaceId(0x5ECADB6F, 0xF98E, 0x4000, 0xB3B7AF71123DE621);
