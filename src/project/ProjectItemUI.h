// The objects by which modules see the engine's own items: each has the name, icon and commands of an item. They are
// made for items that somebody shows, and don't keep these alive. For the UI thread.
#pragma once
#include <memory>
#include <set>
#include <string>

#include "project/ProjectModel.h"
#include "project/ProviderBase.h"
#include "wuq_shared/InterfaceRef.h"
#include "wuq_shared/String.h"

class CProjectItem;

// Holds references to things of the caller, so it is good only while the object is being made. The
// constructor copies the identity and takes its own reference to the provider; it keeps nothing
// else of this by address.
struct ItemUIMaking {
    const CZDIM& item;
    IUnknown* parent;  // the object for the parent item; may be null
    CpzProvider& provider;
    // Read from item, which works because members are initialized in the order of their
    // declaration. Moved above item, this would use a reference that isn't bound yet.
    QXGuidType kind = item.type;  // the engine's own type for the item, when a module has given it another one
};

// The common base of all types. Functions that make no sense for the engine's items answer what the framework object
// expects.
class CProjectItemUI : public IpzItemUI5,
                       public IpzBindable2,
                       public IpzUnBindable,
                       public IpzPersistableItem3,
                       public IpzReportable,
                       public IpzTechSupport,
                       public IpzDeviceOverride,
                       public IpzCommand2,
                       public IpzPopupMenu,
                       public IpzMenu,
                       public IpzToolbar,
                       public IpzStatusbar,
                       public IpzProjectItemUI,
                       public IpzProjectItemValidator,
                       public IqxProjectPropertyBag,
                       public IqxProjectCutCopyPaste3,
                       public IqxProjectInternalItemUI {
public:
    // These three stay pure, so none of these classes can be created by itself; MakeItemUI creates
    // CZDComObject<Kind>, which completes them. One implementation there serves all the bases,
    // each of which brings its own declaration.
    HResult QueryInterface(const InterfaceId& id, void** out) override = 0;
    uint32_t AddRef() override = 0;
    uint32_t Release() override = 0;
    // Hidden, not overridden, by the concrete classes: code that works with a class must name that
    // class to get the right map.
    static const InterfaceMapEntry* GetInterfaceMap();

    // IpzItemUI5
    HResult GetName(wchar_t** out) override;
    // Renaming isn't possible through this object; the 1 says so without being an error.
    HResult SetName(const wchar_t*) override { return 1; }
    HResult GetIcon(uint32_t state, uint64_t* out) override;
    HResult GetIdentityGUID(QXGuidType* out) override;
    HResult QueryRouted7(int32_t flags, uint32_t* count, void** out) override;
    HResult QueryRouted8(uint64_t, uint64_t* out, CommandIdentity) override;
    // The three Refuse functions always fail, but report a missing pointer first. Refuse10 looks
    // only at its second argument.
    HResult Refuse9(void* a, void* b) override { return a && b ? kHResultFail : kHResultNullPointer; }
    HResult Refuse10(void*, void* b) override { return b ? kHResultFail : kHResultNullPointer; }
    HResult Refuse11(void* a) override { return a ? kHResultFail : kHResultNullPointer; }
    HResult ExecuteCommand(CommandIdentity) override { return 1; }
    // Adding nothing to a menu or bar is a success; only a null site is an error. A class with
    // commands overrides the function for its kind of menu, as DummyItemUI does here.
    HResult ContributePopupMenu(uint32_t, IpzMenuSite* site) override { return ContributeNothing(site); }
    HResult ContributeMenu(uint32_t, IpzMenuSite* site) override { return ContributeNothing(site); }
    HResult ContributeStatusbar(uint32_t, IpzMenuSite* site) override { return ContributeNothing(site); }
    HResult ContributeToolbar(uint32_t, IpzMenuSite* site) override { return ContributeNothing(site); }
    HResult GetFlags(uint32_t* out) override;
    HResult SetFlags(uint32_t flags) override;
    // Codes 0 to 8 give 0 and higher ones give 1: 8 gives 0, 9 gives 1.
    HResult Notify(uint32_t code, uint32_t) override { return code > 8; }
    HResult Answer20() override { return 1; }
    HResult Answer21() override { return 1; }
    HResult QueryCommandStatus(CommandRecord*) override { return 1; }
    HResult Answer23() override { return 1; }
    HResult Delete(uint32_t now, uint64_t a, uint64_t b) override;
    HResult GetConfigurationObject(IUnknown**) override { return kHResultFail; }
    HResult List26(void** out, uint32_t* count) override;
    // Goes through the virtual List26, so an override of that changes both.
    HResult List27(void** out, uint32_t* count) override { return List26(out, count); }
    HResult Answer28() override { return 1; }
    HResult GetItemList(uint32_t flags, uint64_t** out, uint32_t* count) override;
    HResult GetItemID(CZDIM* out) override;
    HResult EnumItemIDs(IEnumZDIM** out) override;
    HResult Query32(void** out) override;
    HResult Answer33() override { return 1; }
    HResult Answer34() override { return 1; }
    HResult Answer35() override { return 1; }
    HResult Answer36() override { return 1; }
    HResult Answer37() override { return 1; }
    HResult Query38(void** out) override;
    // May be called before the object ends. The object goes on working, but the provider's map no
    // longer leads to it; the destructor calls this again without harm.
    HResult Unregister() override;
    HResult Query40(uint32_t* value, void** out) override;
    HResult GetAttributes(IpzEnumItemUIAttributes** out) override;
    HResult Answer42() override { return kHResultOK; }
    HResult Answer43() override { return kHResultOK; }
    HResult Query44(uint32_t* out) override;
    HResult GetProvider(IpzProvider3** out) override;
    HResult Answer46() override { return kHResultNotImplemented; }
    HResult Answer47() override { return kHResultNotImplemented; }
    HResult Answer48() override { return kHResultNotImplemented; }

    // Binding, storing, reports.
    HResult Bindable4(void** out) override;
    HResult Bindable5() override { return 1; }
    HResult CheckName() override { return kHResultOK; }
    HResult Bindable7() override { return 0; }
    HResult Unbind(uint64_t, uint64_t) override { return 1; }
    HResult Persistable3() override { return 1; }
    HResult Persistable4() override { return kHResultNotImplemented; }
    HResult Persistable5() override { return 1; }
    HResult Persistable6() override { return kHResultNotImplemented; }
    HResult Persistable7() override { return kHResultNotImplemented; }
    HResult Report3(void*) override { return kHResultNotImplemented; }
    HResult GetReportName(wchar_t** out) override { return GetName(out); }
    // Calls GetIcon, not GetIconWithOverlays, so reports show the icon without warnings or other
    // overlays.
    HResult GetReportIcon(uint32_t state, uint64_t* out) override { return GetIcon(state, out); }
    HResult Support3(void*) override { return kHResultNotImplemented; }
    HResult Support4(void*) override { return kHResultNotImplemented; }
    HResult GetDeviceOverride(wchar_t**) override { return kHResultNotImplemented; }

    // Commands
    HResult GetCommandState(uint32_t* out, CommandIdentity) override;
    HResult SetCommandState(int32_t, uint32_t* old, CommandIdentity) override;
    HResult Command7(uint64_t, uint64_t) override { return 1; }
    HResult Command8(uint64_t, uint64_t) override { return 1; }

    // IpzProjectItemUI
    HResult GetItemUI(IpzItemUI** out) override;
    HResult Query4(void** out) override;
    HResult GetPath(wchar_t** out) override;
    HResult GetProjectItem(IqxProjectItem** out) override;
    // The result is 1 while the bit is clear and 0 once it is set. A new object gives 1, as 16 & 4
    // is 0. Callers that read 0 as yes must take this as the answer to whether the bit is set.
    HResult IsFlag4Clear() override { return !(m_flags & 4); }
    HResult Answer8() override { return 0; }
    HResult ForwardItem9(uint64_t) override { return kHResultFail; }
    HResult Answer10() override { return 1; }
    HResult Answer11() override { return 0; }
    HResult Answer12() override { return 1; }
    HResult Answer13() override { return 0; }
    // Works like IsFlag4Clear with bit 2, so it also gives 1 until SetFlags has set that bit.
    HResult IsFlag2Clear() override { return !(m_flags & 2); }
    HResult Answer15() override { return 1; }
    HResult Answer16() override { return 0; }
    HResult Answer17() override { return 0; }
    HResult SetState(uint32_t) override { return 0; }
    // The result tells whether a new icon is needed: 0 after a change, 1 when the set is as
    // before.
    HResult SetOverlays(uint32_t count, const IconOverlayRecord* overlays) override;
    // No pure query: it runs the check of the item, updates the warning in m_overlays and sets a
    // mark on the item.
    HResult GetIconWithOverlays(uint32_t state, uint64_t* out) override;
    HResult Answer22() override { return 0; }
    // Always succeeds with a valid pointer; the finding is in *out, not in the result.
    HResult Validate(uint32_t* out) override;
    HResult Paste3() override { return 1; }
    HResult Paste4() override { return 1; }
    HResult Paste5() override { return kHResultNotImplemented; }
    HResult Paste6() override { return kHResultNotImplemented; }
    HResult Paste7() override { return 0; }
    HResult Paste8() override { return 1; }
    // Can't be undone: m_life is set only in the constructor, so functions that need the item fail
    // for the rest of this object's life.
    HResult ClearItem() override;

    // The properties of the item.
    HResult EnumProperties(IqxEnumPropertyTag** out) override;
    HResult HasProperty(const wchar_t* name) override;
    HResult RemoveProperty(const wchar_t* name) override;
    // In all setters saved is handed on to the bag unread.
    HResult SetBooleanProperty(const wchar_t* name, uint32_t value, uint32_t saved) override;
    HResult SetIntegerProperty(const wchar_t* name, int32_t value, uint32_t saved) override;
    HResult SetUnsignedProperty(const wchar_t* name, uint32_t value, uint32_t saved) override;
    HResult SetStringProperty(const wchar_t* name, const wchar_t* value, uint32_t saved) override;
    HResult SetBinaryProperty(const wchar_t* name, uint32_t size, const uint8_t* bytes, uint32_t saved) override;
    HResult SetItemReferenceProperty(const wchar_t* name, const wchar_t* value, uint32_t saved) override;
    HResult SetString8Property(const wchar_t* name, const wchar_t* value, uint32_t saved) override;
    HResult SetPathProperty(const wchar_t* name, Path value, uint32_t saved) override;
    HResult GetBooleanProperty(const wchar_t* name, uint32_t* out) override;
    HResult GetIntegerProperty(const wchar_t* name, int32_t* out) override;
    HResult GetUnsignedProperty(const wchar_t* name, uint32_t* out) override;
    HResult GetStringProperty(const wchar_t* name, wchar_t** out) override;
    HResult GetBinaryProperty(const wchar_t* name, uint32_t* size, uint8_t** out) override;
    HResult GetItemReferenceProperty(const wchar_t* name, wchar_t** out) override;
    HResult GetString8Property(const wchar_t* name, wchar_t** out) override;
    HResult GetPathProperty(const wchar_t* name, Path* out) override;
    HResult RemoveAllProperties() override;
    HResult SetDoubleProperty(const wchar_t* name, double value, uint32_t saved) override;
    HResult GetDoubleProperty(const wchar_t* name, double* out) override;
    HResult GetPropertyType(const wchar_t* name, uint32_t* out) override;
    HResult IsPropertyFlagSet(const wchar_t* name) override;

protected:
    // Protected like the destructor: derived classes take it over with a using declaration, and
    // objects come from NewItemUI.
    explicit CProjectItemUI(const ItemUIMaking& making);
    // Protected, so that nobody can delete the object through this base; its life ends through
    // Release.
    virtual ~CProjectItemUI();
    // There are two ways to null: m_life is empty, because no item was found or ClearItem was
    // called, or the shared cell holds null. Don't keep the pointer across calls that could remove
    // the item; ask again.
    CProjectItem* GetItem() const { return m_life ? *m_life : nullptr; }  // null when the item has been removed
    const ItemIdentifier& GetIdentity() const { return m_identity; }
    // The reference stays valid as long as this object, which holds the provider through
    // m_provider.
    CpzProvider& GetProvider() const { return *m_provider.Get(); }
    // The name of the icon's file. isOpen: for a folder whose children are shown.
    virtual std::string GetIconName(bool isOpen) const;

private:
    static HResult ContributeNothing(const IpzMenuSite* site) { return site ? kHResultOK : kHResultNullPointer; }

    // The key of this object in the provider's faces map. It is const, so Unregister looks for the
    // same key that the object was entered under.
    const ItemIdentifier m_identity;
    const QXGuidType m_kind;
    // Only the fact is kept; the parent object isn't held, and nothing here can reach it later.
    const bool m_hasParent;
    // Keeps the provider alive until the destructor has run Unregister, which works on the
    // provider's map. Members are released only after the destructor's body.
    const InterfaceRef<CpzProvider> m_provider;
    // Shares a cell that holds the item's address, not the item: sharing it keeps the cell
    // readable but doesn't prolong the item's life.
    std::shared_ptr<CProjectItem*> m_life;
    // Fetched once, in the constructor, and held until the object ends, even after ClearItem. Null
    // when the item wasn't found.
    InterfaceRef<IqxProjectPropertyBag> m_bag;
    // Holds file names, not images. The names stay between calls until a record with isRemoved
    // takes them out.
    std::set<zd::pemso::WideString> m_overlays;  // compared without regard to case; each covers those before it
    // Bits 2 and 4 are read by IsFlag2Clear and IsFlag4Clear; both are clear in the starting
    // value.
    uint32_t m_flags = 16;
};

// Makes the object for an item; the caller gets a reference. outer: see ComObject.h. 1 when the type isn't one of the
// engine's.
HResult NewItemUI(const ItemUIMaking& making, IUnknown* outer, IUnknown** out);
