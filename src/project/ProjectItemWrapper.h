// A project item as modules outside of the engine see it. The wrapper doesn't keep the item: once that has been
// removed, its functions fail. Any thread may add and release references and get the properties; everything else is for
// the UI thread.
#pragma once
#include <atomic>

#include "project/ComObject.h"
#include "project/ProjectItem.h"
#include "project/ProjectModel.h"

// A forward declaration is enough here because the header only holds the lock through a
// shared_ptr, which can be declared, copied and destroyed for an incomplete type. Code that
// creates or uses the lock needs the full definition.
struct ProjectLock;

// A base for objects with a single interface; make them with NewComObject.
template <class Interface, const InterfaceId& id>
class OneFace : public Interface {
public:
    // The map is a function-local static, so each pair of Interface and id gets one table that
    // lives until the program ends, and callers may keep the pointer.
    static const InterfaceMapEntry* GetInterfaceMap() {
        // kNoMoreFaces must stay last: the function returns a bare pointer without a length, so
        // the end marker is the only thing that stops a walk through the table.
        static const InterfaceMapEntry map[] = {{&id, 0, kMapSimple}, kNoMoreFaces};
        return map;
    }
};

// A base for lists that can't be copied.
template <class Interface, const InterfaceId& id>
class OnlyList : public OneFace<Interface, id> {
public:
    // The out pointer is cleared before failing, so a caller that releases whatever it got back
    // doesn't touch an uninitialised pointer. A null out is accepted and gives the same result.
    HResult Clone(Interface** out) override {
        if (out) *out = nullptr;
        return kHResultNotImplemented;
    }
};

// Each interface is a separate base with its own address inside the object, so a pointer to one
// face must not be reinterpreted as another; convert with static_cast or ask for the interface.
// Where several bases declare a function with the same signature, the single override below serves
// them all.
class CProjectItemWrapper : public IqxProject2,
                            public IqxProjectItem3,
                            public IqxProjectMachineAliases,
                            public IqxProjectContextFactory,
                            public ILibraryExtension,
                            public IqxProjectItemPrivate,
                            public IqxProjectFindVarAndIOServerItems,
                            public IqxProjectItemInvalidate,
                            public IqxProjectItemRefreshDeps2,
                            public IqxProjectLocalSettings,
                            public IqxProjectItemMisc,
                            public IqxProjectPersistIDCache,
                            public IqxProjectStatusIconBuilt {
public:
    // The item is taken by reference, so there must be one. m_life and m_lock are const and can
    // only be set in the initialiser list, which ties the wrapper to the same item for its whole
    // life.
    explicit CProjectItemWrapper(CProjectItem& item);
    // Either of two conditions is enough: this wrapper's own flag, or a null in the shared cell.
    // With m_isStale false and the cell holding null, the result is true; with the flag set, the
    // cell isn't read at all. m_life itself must never be empty, since it is dereferenced
    // unchecked. The cell is a plain pointer, so the caller must rule out a simultaneous write to
    // it.
    bool IsItemGone() const { return m_isStale || !*m_life; }
    // The cast names the route through IqxProjectItem3, so the same object gives the same address
    // each time. No reference is added; a caller that keeps the pointer must add its own.
    IqxProjectItem* GetItemFace() { return static_cast<IqxProjectItem3*>(this); }

    static const InterfaceMapEntry* GetInterfaceMap();

    HResult GetProject(IqxProject** out) override;
    HResult GetIM(CZDIM* out) override;
    HResult GetName(wchar_t** out) override;
    HResult SetName(const wchar_t* name) override;
    HResult Reserved7() override;
    HResult GetURL(wchar_t** out) override;
    HResult SetURL(const wchar_t* url) override;
    HResult GetParent(IqxProjectItem** out) override;
    HResult EnumChildren(IqxEnumProjectItem** out) override;
    HResult AddNewItem(QXGuidType type, const wchar_t* name, uint64_t options, IqxProjectItem** out) override;
    HResult AddNewItemWithPath(QXGuidType type, const wchar_t* name, const wchar_t* path, uint64_t options,
                               IqxProjectItem** out) override;
    // Slots 14, 28 and 30 all forward to Reserved7, so changing its result changes four slots at
    // once.
    HResult Reserved14() override { return Reserved7(); }
    HResult FindItemByGUID(QXGuidType id, IqxProjectItem** out) override;
    HResult FindItem(IqxProjectItemSelector* selector, IqxProjectItem** out) override;
    HResult FindItems(IqxProjectItemSelector* selector, IqxEnumProjectItem** out) override;
    HResult FindItemByName(const wchar_t* name, IqxProjectItem** out) override;
    HResult FindItemsByType(QXGuidType type, IqxEnumProjectItem** out) override;
    HResult AddObserver(IqxProjectItemObserver* observer, uint32_t typeCount, const QXGuidType* types,
                        uint32_t* cookie) override;
    HResult RemoveObserver(uint32_t cookie) override;
    HResult IsProject(uint32_t* out) override;
    // Registration is undone by passing the same observer pointer again, whereas AddObserver hands
    // out a cookie for RemoveObserver.
    HResult RegisterWithProjectData(IqxProjectDataObserver* observer) override;
    HResult UnregisterFromProjectData(IqxProjectDataObserver* observer) override;
    HResult GetPropertyBag(IqxProjectPropertyBag** out) override;
    HResult TypeShowsChildren(uint32_t* out) override;
    HResult QueryFlag27(uint32_t* out) override;
    HResult Reserved28() override { return Reserved7(); }
    HResult Reserved29() override { return kHResultFail; }
    HResult Reserved30() override { return Reserved7(); }
    HResult DeferNotify(IqxProjectItemNotifyCookie** out) override;
    // Takes no argument, so the call itself can't say which DeferNotify it answers.
    HResult EndDeferNotify() override;
    HResult GetLinkName(wchar_t** out) override;
    HResult GetCProjectItem(CProjectItem** out) override;
    HResult GetItemUI(uint32_t create, IpzItemUI3** out) override;
    HResult GetNextSibling(IqxProjectItem** out) override;
    HResult GetPreviousSibling(IqxProjectItem** out) override;
    HResult GetQualifiedName(QualifiedNameRecord* out) override;
    HResult GetTarget(IqxProjectItem** out) override;
    HResult EnumLibraryInstances(IqxEnumProjectItem** out) override;
    // The older entry point is the newer one with four zeros, which leaves a single implementation
    // to maintain.
    HResult RefreshDependencies() override { return RefreshDependencies2(0, 0, 0, 0); }
    HResult BuildLinkNameIndex() override;
    HResult ClearLinkNameIndex() override;
    HResult FindItemByQualifiedName(const QualifiedNameRecord* name, IqxProjectItem** out) override;

    HResult CreateVICall(IqxVirtualInstrumentCall3** out) override;
    // Without an out parameter the answer has to travel in the HResult, so callers should look at
    // the code itself. HasValue and HasSection work the same way.
    HResult HasOwningLibrary() override;
    HResult LoadOwningLibrary() override;
    // The three results are constants that don't consult IsItemGone: 48 succeeds, and 49 and 50
    // fail, whatever has happened to the item.
    HResult ReservedItem48() override { return kHResultOK; }
    HResult ReservedItem49() override { return kHResultFail; }
    HResult ReservedItem50() override { return kHResultFail; }

    HResult GetProjectData(IqxProjectData** out) override;
    // Takes char text, while names and URLs in this class are wchar_t, so a wide path has to be
    // converted first.
    HResult SetFilePath(const char* path) override;
    HResult GetDefaultItem(IqxProjectItem** out) override;
    HResult AddExternalDoc(IqxProjectExternalDoc* document) override;
    HResult RemoveExternalDoc(IqxProjectExternalDoc* document) override;
    HResult ReservedProject50(uint64_t) override { return kHResultFail; }
    HResult IsNotDefaultProject(uint32_t* out) override;
    HResult GetItemUIForIM(const CZDIM* item, IUnknown** out) override;
    HResult GetFileVersion(uint32_t* out) override;

    HResult GetProjectSite(IqxProjectSite3** out) override;
    HResult IsStale(uint32_t* out) override;
    HResult GetAlias(const wchar_t* section, const wchar_t* key, wchar_t** out) override;
    HResult SetAlias(const wchar_t* section, const wchar_t* key, const wchar_t* value) override;
    HResult RemoveAlias(const wchar_t* name) override;
    HResult SaveAliases() override;
    HResult CreateContext(const wchar_t* name, uint64_t target, uint64_t, uint64_t, uint64_t,
                          IqxContext** out) override;
    HResult GetLibraryPropertyBag(ILibraryPropertyBag** out) override;
    HResult Destroy() override;
    HResult FindVarOrIOServerItem(const wchar_t* name, IqxProjectItem* skipped, IqxProjectItem** out) override;
    HResult Invalidate() override;
    HResult RefreshDependencies2(uint32_t, uint32_t, uint32_t, uint32_t) override;

    HResult SetInteger(const wchar_t* section, const wchar_t* key, int32_t value) override;
    HResult SetString(const wchar_t* section, const wchar_t* key, const wchar_t* value) override;
    HResult SetPath(const wchar_t* section, const wchar_t* key, const Path* value) override;
    HResult SetBoolean(const wchar_t* section, const wchar_t* key, uint32_t value) override;
    HResult GetInteger(const wchar_t* section, const wchar_t* key, int32_t* out) override;
    HResult GetString(const wchar_t* section, const wchar_t* key, wchar_t** out) override;
    HResult GetPath(const wchar_t* section, const wchar_t* key, Path* out) override;
    HResult GetBoolean(const wchar_t* section, const wchar_t* key, uint32_t* out) override;
    HResult RemoveValue(const wchar_t* section, const wchar_t* key) override;
    HResult RemoveSection(const wchar_t* section) override;
    HResult HasValue(const wchar_t* section, const wchar_t* key) override;
    HResult HasSection(const wchar_t* section) override;

    HResult GetPersistID(QXGuidType* out) override;
    HResult ReservedPersistID4() override { return kHResultFail; }
    HResult SetStatusIconBuilt(uint32_t value) override;
    HResult GetStatusIconBuilt(uint32_t* out) override;

protected:
    // Const covers the wrapper only: m_isStale can't be set from here, but the item reached
    // through m_life can still be changed by the work.
    template <class Work>
    HResult OnItem(Work work) const;
    template <class Work>
    HResult OnItemFromAnyThread(Work work) const;
    // The caller supplies the none result, so methods sharing this helper needn't share one code.
    template <class Work>
    HResult OnSettings(HResult none, Work work) const;

    // Points to a shared cell that holds the item's address, not to the item. Sharing keeps the
    // cell alive, so it can still be read after the item has been deleted; a null in it means the
    // item is gone. Const fixes which cell is used, not what it contains.
    const std::shared_ptr<CProjectItem*> m_life;
    // Shared ownership keeps the lock valid for as long as any wrapper still holds it, even if its
    // other owners have gone.
    const std::shared_ptr<ProjectLock> m_lock;
    // Belongs to this wrapper alone, so one wrapper can count as gone while the shared cell still
    // holds the item. It is atomic so that a change made on one thread can be read on another
    // without a data race.
    std::atomic<bool> m_isStale = false;
};

bool IsOnProjectThread();  // the UI thread; before the user interface starts, the thread that started the engine

// Makes a wrapper for an item that has been taken out of the tree; the last reference deletes the item. *out must be
// null before the call.
HResult CreateDestroyWrapper(CProjectItem* item, IqxProjectItem** out);
// The answer describes only the moment of the call and keeps nothing alive, so ask again after
// running code that may remove items.
bool IsWrapperItemAlive(IqxProjectItem* wrapper);

// Lists of items. Items that have been removed are skipped.
// Lists the children, or only the item itself.
HResult NewChildEnum(CProjectItem& item, bool itemOnly, IqxEnumProjectItem** out);
// The vector holds bare pointers that carry no ownership, so the items must still exist when this
// is called.
HResult NewItemEnum(const std::vector<CProjectItem*>& items, IqxEnumProjectItem** out);
