// The engine as provider modules and the framework object see it: one object for each project, with many small
// interfaces. It lives as long as somebody refers to it, perhaps longer than its project. References and notifications
// may be added on any thread; everything else, and the site's end, is for the UI thread.
#pragma once
#include <map>
#include <memory>
#include <vector>

#include "project/ItemTypes.h"
#include "project/PluginModel.h"
#include "wuq_shared/InterfaceRef.h"

class CProject;
class CProjectDependencyManager;
class CProjectItem;
struct InterfaceMapEntry;

class CProjectServerSite : public IpzChangeNotify2,
                           public IpzServerSite2,
                           public IqxProjectSite11,
                           public IpzServiceProvider,
                           public IqxChildValidator,
                           public IqxRunHook,
                           public IqxIconToImageConverter,
                           public IqxDependencyService,
                           public IqxProjectError,
                           public IqxProjectSavedForPrevious2,
                           public IqxProjectAddHyperlink,
                           public IqxProjectAddDiskFolder2,
                           public IqxDefaultDragDrop,
                           public IqxItemTypeAttributesService,
                           public IqxQuillexPreferences,
                           public IqxDebugWebServerService {
public:
    static CProjectServerSite* New();  // the caller gets a reference
    static const InterfaceMapEntry* GetInterfaceMap();
    static void End(CProjectServerSite* site);
    virtual ~CProjectServerSite();
    HResult QueryInterface(const InterfaceId& id, void** out) override = 0;
    uint32_t AddRef() override = 0;
    uint32_t Release() override = 0;

    // The project of the site, and the framework object of that project.
    void AttachProject(CProject* project);
    void DetachProject();
    CProject* GetAttachedProject() const { return m_project; }  // may be null
    // The caller gets no reference; null without a project.
    IpzOrvel4* GetUtilityObject() const;
    void ForgetDependencyManager() { m_dependencyManager = nullptr; }  // called when the manager is deleted

    // Gets the face of an item from the framework object. The item's GUID belongs to the project from then on.
    static HResult BindItemForProject(IpzOrvel4* orvel, const CZDIM& item, CProject* project, IUnknown** out);
    static HResult BindEnumeratedItems(IpzOrvel4* orvel, IEnumZDIM* items, IUnknown** faces, uint32_t count,
                                       CProject* project);
    // Finds the item whose ID the property contains as text, with or without braces. 1: there is no such property; *out
    // is null for an unknown ID.
    static HResult FindItemFromTextGuid(IqxProjectPropertyBag* bag, const wchar_t* key, CProjectItem** out);

    // IpzChangeNotify2
    HResult Change3(const CZDIM*) override { return kHResultFail; }
    HResult Change4(const CZDIM*) override { return kHResultFail; }
    HResult Change5(const CZDIM*) override { return kHResultNotImplemented; }
    HResult Change6(const CZDIM*) override { return OnUIThreadOnly(kHResultNotImplemented); }
    HResult Change7(const CZDIM*) override { return OnUIThreadOnly(kHResultNotImplemented); }
    HResult Change8(const CZDIM*) override { return kHResultOK; }
    HResult ItemChanged(const CZDIM* item) override;
    HResult Change10(const CZDIM*) override { return OnUIThreadOnly(kHResultNotImplemented); }

    // IpzServerSite2
    HResult LookupItemByGuid(QXGuidType id, uint32_t a, int64_t b, uint32_t c) override;
    HResult SiteSlot10() override { return kHResultFail; }
    HResult SiteSlot11() override { return kHResultFail; }
    HResult ShowMessageBox(const wchar_t* message, const wchar_t* caption, uint32_t style, uint32_t* out) override;
    HResult RenameItemByGuid(QXGuidType id) override;
    HResult SiteSlot27() override { return kHResultFail; }
    HResult GetUnknown(IUnknown** out) override;
    HResult SiteSlot30() override { return kHResultOK; }
    HResult SiteSlot31() override { return kHResultOK; }
    HResult LookupItem(const CZDIM* item, uint32_t a, int64_t b, uint32_t c) override;
    HResult RenameItem(const CZDIM* item) override;
    HResult SiteSlot36() override { return kHResultFail; }
    HResult SiteSlot43() override { return kHResultFail; }

    // IqxProjectSite11, in ProjectSiteServices.cpp
    HResult GetProjectContext(uint64_t, uint64_t, IqxContext** out) override;
    HResult GetContextByName(const wchar_t* name, IqxContext** out) override;
    HResult CreateContext(const wchar_t* name, const wchar_t* targetType, uint64_t, uint64_t, const wchar_t* address,
                          uint32_t kind, const wchar_t*, const wchar_t*, uint64_t, uint32_t options, uint64_t,
                          IUnknown* configuration, IUnknown* symbols, QXGuidType item, IqxContext** out) override;
    HResult GetItemProjectRefnum(IUnknown* itemUI, uint32_t* out) override;
    HResult GetItemRefnum(IUnknown* itemUI, uint32_t* out) override;
    HResult GetProjectItem(QXGuidType id, IqxProjectItem** out) override;
    HResult BindSiteItem(const CZDIM* item, uint64_t, IUnknown** out) override;
    HResult CreateVICall(const wchar_t* path, IqxVirtualInstrumentCall** out) override;
    HResult Service11() override { return kHResultFail; }
    HResult GetProjectRefnum(uint32_t* out) override;
    HResult Service13() override { return kHResultFail; }
    HResult ReleaseRefnum(uint32_t refnum) override;
    HResult QueueNotificationKind0(IqxProjectCallback* callback, uint64_t value) override;
    HResult GetIconForPath(const wchar_t* path, uint64_t* out) override;
    HResult LoadIconFromFile(const wchar_t* path, uint64_t* out) override;
    HResult AddIconOverlays(uint32_t count, const wchar_t* const* names, uint64_t* icon) override;
    HResult GetOverlayBaseIcon(uint64_t* icon) override;
    HResult GetRTPluginDevices(uint32_t* count, RTDeviceRecord** out) override;
    HResult FindItemsByPath(const wchar_t* const* paths, uint32_t count, uint32_t* found,
                            FoundItemRecord** out) override;
    HResult GetSpecialDirectory(int32_t kind, wchar_t** out) override;
    HResult GetVirtualInstrument(const wchar_t* name, IqxVirtualInstrument** out) override;
    HResult IsNotQuitting() override;
    HResult Service25() override { return kHResultFail; }
    HResult GetItemTypeIcon(QXGuidType type, uint64_t* out, uint32_t index) override;
    HResult GetResourceDirectory(wchar_t** out) override;
    HResult GetEnvironmentFlags(uint32_t* out) override;
    HResult TextToPath(const wchar_t* text, Path* out) override;
    HResult DisposePath(Path path) override;
    HResult Service31(void** out) override;
    HResult GetPropertyBagRefnum(IqxProjectPropertyBag* bag, uint32_t* out) override;
    HResult ConvertItemData(IqxProjectPropertyBag* bag, const wchar_t* key, uint32_t version) override;
    HResult GetShellWindowService(IUnknown** out) override;
    HResult QueueNotification(IqxProjectCallback* callback, uint64_t value, uint32_t kind) override;
    HResult DeployItemsDefault(uint32_t count, const CZDIM* items, uint32_t silent) override;
    HResult PrepareDeployment(uint64_t value) override;
    HResult UndeployItems(uint32_t count, const CZDIM* items, uint32_t silent) override;
    HResult RenameItemLink(const CZDIM* item, const wchar_t* name) override;
    HResult CreateDeploymentFramework(uint32_t count, const CZDIM* items, uint32_t mode, IUnknown* observer,
                                      IUnknown* site, IqxDeploymentFramework** out) override;
    HResult Service41() override { return kHResultFail; }
    HResult DeployItems(uint32_t count, const CZDIM* items, uint32_t silent, uint32_t mode) override;
    HResult Service43() override { return kHResultOK; }
    HResult CollectCredentials(uint32_t tries, CredentialsSink* sink) override;
    HResult GetAttachedObject(IUnknown** out) override;
    HResult SetAttachedObject(IUnknown* object) override;
    HResult SetOptionWord(uint32_t value) override;
    HResult GetOptionWord(uint32_t* out) override;
    HResult Service49() override { return kHResultNotImplemented; }
    HResult GetIOSignatureText(IUnknown* object, wchar_t** out) override;
    HResult ResolveSitePseudoPath(const wchar_t* path, wchar_t** out) override;
    HResult GetSymbolicRoot(wchar_t** out, uint32_t index) override;
    HResult EnumeratePaths(const wchar_t* folder, uint32_t* count, wchar_t*** out) override;

    HResult QueryService(const InterfaceId& service, const InterfaceId& id, void** out) override;

    // IqxChildValidator. Asks all providers that have a validator for the type; the first refusal counts.
    HResult CanAddChildOfType(uint64_t value, QXGuidType type, IUnknown* parent) override;
    HResult CanMoveChild(IUnknown* parent, IUnknown* item, uint32_t flags) override;
    HResult ValidateNewItem(const wchar_t* name, QXGuidType type, IUnknown* parent, const wchar_t* path) override;
    HResult ValidateExistingItem(IUnknown* parent, IUnknown* item, uint32_t flags, uint64_t context) override;
    HResult Validate7(IUnknown* object, uint64_t a, uint64_t b) override;
    HResult FilterChildType(QXGuidType type, IUnknown* item, IUnknown* caller, uint32_t* out) override;

    HResult BeforeRun(void* value) override { return RunHooks(&IqxRunHook::BeforeRun, value); }
    HResult AfterRun(void* value) override { return RunHooks(&IqxRunHook::AfterRun, value); }
    HResult ConvertIconToImage(int32_t icon, ImageData* out) override;
    HResult GetDependencyManager(IqxDependencyManager** out) override;
    HResult RecordError(uint32_t code) override;
    HResult GetRecordedError(uint32_t* out) override;
    HResult SaveForPrevious(uint32_t version, IUnknown* project) override;
    HResult SaveForPreviousWithList(uint32_t version, IUnknown* project, uint32_t* count, wchar_t*** first,
                                    wchar_t*** second) override;
    HResult AddHyperlink(IUnknown*) override { return kHResultFail; }
    HResult AddDiskFolder(IUnknown*) override { return kHResultFail; }
    HResult AddDiskFolder2(IUnknown*) override { return kHResultFail; }
    HResult DragDrop3() override { return 1; }
    HResult DragDrop4() override { return 1; }
    HResult DragDrop5() override { return 1; }
    HResult DragDrop6() override { return 0; }
    HResult HasTypeAttributes(QXGuidType type, uint32_t count, const QXGuidType* attributes) override;
    HResult ShowPreferences() override { return kHResultFail; }
    HResult GetDebugWebServer() override { return kHResultNotImplemented; }

protected:
    CProjectServerSite();

private:
    static HResult OnUIThreadOnly(HResult there);  // answers the given result on the UI thread, kHResultFail on others
    void BuildValidatorMap();
    template <class Question>
    HResult AskValidators(const QXGuidType& type, HResult goesOn, const Question& ask);
    HResult RunHooks(HResult (IqxRunHook::*hook)(void*), void* value);

    CProject* m_project = nullptr;
    std::multimap<QXGuidType, InterfaceRef<IqxChildValidator>, LessGuid> m_validators;
    struct Notifications;
    std::shared_ptr<Notifications> m_notifications;  // shared with the event that delivers them
    InterfaceRef<IUnknown> m_attachedObject;
    CProjectDependencyManager* m_dependencyManager = nullptr;  // belongs to its users, who may keep it for longer
    uint32_t m_recordedError = 0;
    uint32_t m_optionWord = 0;
};
