// The engine as provider modules see it while a built application deploys libraries. It finds items and paths like the
// site of an open project (ProjectServerSite.h), but knows no dependencies. Functions for editors answer
// kHResultNotImplemented.
#pragma once
#include "project/PluginModel.h"
#include "project/ProjectModel.h"
#include "wuq_shared/InterfaceRef.h"

// A declaration is enough here because GetInterfaceMap returns just a pointer. Code that builds or
// walks the map needs the full type.
struct InterfaceMapEntry;

// This class stays abstract, since the three functions for interface lookup and reference counting
// are pure. A derived class has to supply them, and GetInterfaceMap tells it which faces it can
// hand out. A new interface needs both a base here and an entry in that map, otherwise modules
// can't find it by its id.
class CRTProjectServerSite : public IpzServerSite2,
                             public IpzChangeNotify2,
                             public IpzServiceProvider,
                             public IqxProjectSite11,
                             public IqxDependencyService,
                             public IqxProjectContextFactory {
public:
    // Virtual, so that deleting the object through a pointer to this class also runs the
    // destructor of the derived class that does the counting.
    virtual ~CRTProjectServerSite() = default;
    // Static, because the map describes the class and not one object. It can be read before an
    // object exists.
    static const InterfaceMapEntry* GetInterfaceMap();
    // Declared again here so that one function overrides the one in each base that has it, and so
    // that QueryService can call it without ambiguity.
    HResult QueryInterface(const InterfaceId& id, void** out) override = 0;
    uint32_t AddRef() override = 0;
    uint32_t Release() override = 0;

    // Has to be called before modules can find items: until then GetProjectItem answers
    // kHResultFail. A later call replaces the project that was held before.
    void SetProject(IqxProject* project) { m_project = InterfaceRef<IqxProject>::Share(project); }

    // IpzServerSite2
    HResult LookupItemByGuid(QXGuidType, uint32_t, int64_t, uint32_t) override { return NotImplemented(); }
    // Functions that go straight to NotImplemented leave their outputs untouched. Callers must
    // check the result before they read an output, unlike with GetProjectRefnum or GetProjectItem,
    // which clear theirs first.
    HResult ShowMessageBox(const wchar_t*, const wchar_t*, uint32_t, uint32_t*) override { return NotImplemented(); }
    HResult RenameItemByGuid(QXGuidType) override { return NotImplemented(); }
    HResult GetUnknown(IUnknown**) override { return NotImplemented(); }
    HResult SiteSlot30() override { return NotImplemented(); }
    HResult SiteSlot31() override { return NotImplemented(); }
    // Returns the code directly and so writes no debug message, unlike LookupItemByGuid. Changing
    // it to NotImplemented() would add a message for each lookup.
    HResult LookupItem(const CZDIM*, uint32_t, int64_t, uint32_t) override { return kHResultNotImplemented; }
    HResult RenameItem(const CZDIM*) override { return NotImplemented(); }

    // IpzChangeNotify2
    HResult Change3(const CZDIM*) override { return NotImplemented(); }
    HResult Change4(const CZDIM*) override { return NotImplemented(); }
    HResult Change5(const CZDIM*) override { return NotImplemented(); }
    HResult Change6(const CZDIM*) override { return NotImplemented(); }
    HResult Change7(const CZDIM*) override { return NotImplemented(); }
    HResult Change8(const CZDIM*) override { return NotImplemented(); }
    // The one change notice that is accepted. Nothing has to be done for it, because the site
    // keeps no copy of item data, just the reference to the project.
    HResult ItemChanged(const CZDIM*) override { return kHResultOK; }
    HResult Change10(const CZDIM*) override { return NotImplemented(); }

    // Serves just two services, the project site and the dependency service. The id may then name
    // any face that QueryInterface knows.
    HResult QueryService(const InterfaceId& service, const InterfaceId& id, void** out) override;

    // IqxProjectSite11
    HResult GetProjectItem(QXGuidType id, IqxProjectItem** out) override;
    // Refused without a debug message, as is ReleaseRefnum.
    HResult CreateVICall(const wchar_t*, IqxVirtualInstrumentCall**) override { return kHResultNotImplemented; }
    HResult GetProjectRefnum(uint32_t* out) override;
    // GetProjectRefnum never hands out a number other than 0, so there is nothing that would have
    // to be released here.
    HResult ReleaseRefnum(uint32_t) override { return kHResultNotImplemented; }
    // Gives the same answer as LoadIconFromFile, which it calls: icon 0 and success.
    HResult GetIconForPath(const wchar_t* path, uint64_t* out) override;
    HResult LoadIconFromFile(const wchar_t* path, uint64_t* out) override;
    // The answer 1 is not negative, so it doesn't count as a failure, but it also differs from
    // kHResultOK. Callers that compare with kHResultOK and callers that test for negative values
    // see different things.
    HResult IsNotQuitting() override { return 1; }
    // Accepts a null output, unlike the other two icon functions, which answer kHResultNullPointer
    // for it.
    HResult GetItemTypeIcon(QXGuidType type, uint64_t* out, uint32_t index) override;
    HResult GetEnvironmentFlags(uint32_t* out) override;
    HResult ResolveSitePseudoPath(const wchar_t* path, wchar_t** out) override;
    HResult GetSymbolicRoot(wchar_t** out, uint32_t index) override;
    HResult EnumeratePaths(const wchar_t* folder, uint32_t* count, wchar_t*** out) override;
    HResult GetProjectContext(uint64_t, uint64_t, IqxContext**) override { return NotImplemented(); }
    HResult GetContextByName(const wchar_t*, IqxContext**) override { return NotImplemented(); }
    // Not to be confused with the shorter CreateContext of IqxProjectContextFactory below. The
    // argument lists choose between them: this one is refused, and the other succeeds with a null
    // context.
    HResult CreateContext(const wchar_t*, const wchar_t*, uint64_t, uint64_t, const wchar_t*, uint32_t, const wchar_t*,
                          const wchar_t*, uint64_t, uint32_t, uint64_t, IUnknown*, IUnknown*, QXGuidType,
                          IqxContext**) override {
        return NotImplemented();
    }
    HResult GetItemProjectRefnum(IUnknown*, uint32_t*) override { return NotImplemented(); }
    HResult GetItemRefnum(IUnknown*, uint32_t*) override { return NotImplemented(); }
    HResult BindSiteItem(const CZDIM*, uint64_t, IUnknown**) override { return NotImplemented(); }
    HResult Service11() override { return NotImplemented(); }
    HResult Service13() override { return NotImplemented(); }
    HResult QueueNotificationKind0(IqxProjectCallback*, uint64_t) override { return NotImplemented(); }
    // Overlays are refused, although plain icons are answered with 0 and success. A module that
    // draws overlays has to cope with the error.
    HResult AddIconOverlays(uint32_t, const wchar_t* const*, uint64_t*) override { return NotImplemented(); }
    HResult GetOverlayBaseIcon(uint64_t*) override { return NotImplemented(); }
    HResult GetRTPluginDevices(uint32_t*, RTDeviceRecord**) override { return NotImplemented(); }
    HResult FindItemsByPath(const wchar_t* const*, uint32_t, uint32_t*, FoundItemRecord**) override {
        return NotImplemented();
    }
    HResult GetSpecialDirectory(int32_t, wchar_t**) override { return NotImplemented(); }
    HResult GetVirtualInstrument(const wchar_t*, IqxVirtualInstrument**) override { return NotImplemented(); }
    HResult Service25() override { return NotImplemented(); }
    HResult GetResourceDirectory(wchar_t**) override { return NotImplemented(); }
    HResult TextToPath(const wchar_t*, Path*) override { return NotImplemented(); }
    HResult DisposePath(Path) override { return NotImplemented(); }
    HResult Service31(void**) override { return NotImplemented(); }
    HResult GetPropertyBagRefnum(IqxProjectPropertyBag*, uint32_t*) override { return NotImplemented(); }
    HResult ConvertItemData(IqxProjectPropertyBag*, const wchar_t*, uint32_t) override { return NotImplemented(); }
    HResult GetShellWindowService(IUnknown**) override { return NotImplemented(); }
    HResult QueueNotification(IqxProjectCallback*, uint64_t, uint32_t) override { return NotImplemented(); }
    // The site itself starts no deployment. This function, DeployItems, UndeployItems and
    // CreateDeploymentFramework are all refused, so a module can't begin another deployment from
    // here.
    HResult DeployItemsDefault(uint32_t, const CZDIM*, uint32_t) override { return NotImplemented(); }
    HResult PrepareDeployment(uint64_t) override { return NotImplemented(); }
    HResult UndeployItems(uint32_t, const CZDIM*, uint32_t) override { return NotImplemented(); }
    HResult RenameItemLink(const CZDIM*, const wchar_t*) override { return NotImplemented(); }
    HResult CreateDeploymentFramework(uint32_t, const CZDIM*, uint32_t, IUnknown*, IUnknown*,
                                      IqxDeploymentFramework**) override {
        return NotImplemented();
    }
    HResult Service41() override { return NotImplemented(); }
    HResult DeployItems(uint32_t, const CZDIM*, uint32_t, uint32_t) override { return NotImplemented(); }
    HResult Service43() override { return NotImplemented(); }
    HResult CollectCredentials(uint32_t, CredentialsSink*) override { return NotImplemented(); }
    HResult GetAttachedObject(IUnknown**) override { return NotImplemented(); }
    HResult SetAttachedObject(IUnknown*) override { return NotImplemented(); }
    HResult SetOptionWord(uint32_t) override { return NotImplemented(); }
    HResult GetOptionWord(uint32_t*) override { return NotImplemented(); }
    HResult Service49() override { return NotImplemented(); }
    HResult GetIOSignatureText(IUnknown*, wchar_t**) override { return NotImplemented(); }

    HResult GetDependencyManager(IqxDependencyManager** out) override;  // each call makes a new, empty one
    HResult CreateContext(const wchar_t* name, uint64_t, uint64_t, uint64_t, uint64_t, IqxContext** out) override;

private:
    // Static, because it needs no object. It writes the debug message and gives the error code in
    // one place, so the functions above can stay on one line.
    static HResult NotImplemented();
    // Empty until SetProject is called. GetProjectItem is its one reader and tests it first.
    InterfaceRef<IqxProject> m_project;
};
