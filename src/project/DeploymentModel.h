// The interfaces through which modules outside of the engine take part in the deployment of project items to machines:
// they tell what depends on what, turn items into assemblies, and drive a run. Modules are built against this header;
// PluginModel.h has the rules for all its interfaces. Steps answer 0 when more follow, 1 when all are done, and
// negative failures.
#pragma once
#include "project/PluginModel.h"

class IqxPocoConflictWrapper;
class IqxPocoItemWrapper;

// ---- Dependencies between items.

class IqxDependencyItem : public IUnknown {
public:
    virtual HResult GetIM(CZDIM* out) = 0;  // out must be a valid record
    virtual HResult GetName(wchar_t** out) = 0;
    virtual HResult GetQualifiedName(QualifiedNameRecord* out) = 0;
    virtual HResult Reserved6() = 0;
    virtual HResult GetURL(wchar_t** out) = 0;
    virtual HResult GetKind(uint32_t* out) = 0;
};
// Arrays come from malloc, with a reference to each item. Providers answer an empty array when they know no
// dependencies.
class IqxDependencyProvider : public IUnknown {
public:
    virtual HResult GetDependencies(const CZDIM* item, uint32_t* count, IqxDependencyItem*** out) = 0;
};
class IqxDependencyProvider2 : public IqxDependencyProvider {
public:
    virtual HResult GetDependenciesOfAll(uint32_t count, const CZDIM* items, uint32_t* found, CZDIM** out) = 0;
};
class IqxDependencyManager : public IUnknown {
public:
    virtual HResult GetDependencyItem(const CZDIM* item, IqxDependencyItem** out) = 0;
    // The items of which GetDependencies has found that they need this one; 0x80070057 when there are none.
    virtual HResult GetDependents(const CZDIM* item, uint32_t* count, IqxDependencyItem*** out) = 0;
    virtual HResult GetDependencies(const CZDIM* item, uint32_t* count, IqxDependencyItem*** out) = 0;
};
class IqxDependencyManager2 : public IqxDependencyManager {
public:
    // 1: lists all items; 0: only those that are deployed in the same way as the item in question.
    virtual HResult SetFilterMode(uint32_t mode) = 0;
    virtual HResult GetFilterMode(uint32_t* out) = 0;
};
constexpr InterfaceId kIqxDependencyItemId = MakeInterfaceId(0x5B36F448, 0x2D6E, 0x469A, 0x8A466E2C01ED3731);
constexpr InterfaceId kIqxDependencyProviderId = MakeInterfaceId(0x660153BE, 0xBE47, 0x4843, 0x9F6BED3C9C13D4A8);
constexpr InterfaceId kIqxDependencyProvider2Id = MakeInterfaceId(0xE5E79544, 0x8559, 0x4CFE, 0x82BB445F31A1FA8A);
constexpr InterfaceId kIqxDependencyManager2Id = MakeInterfaceId(0x18B427CA, 0x1320, 0x4CEA, 0xA811D1B6EDB28810);

// The provider that is asked for the dependencies of many items, and for deployment to devices.
constexpr QXGuidType kDeviceProvider = {0xB46E948F, 0xC457, 0x4A13, {0x8D, 0x79, 0x24, 0xFA, 0x8B, 0x81, 0xD5, 0x1A}};
class IqxProjectDeviceDeployment : public IUnknown {
public:
    virtual HResult DeployItems(uint32_t count, const CZDIM* items) = 0;
};
class IqxTargetActionFilter : public IUnknown {  // the face of a machine may have it
public:
    virtual HResult CheckUndeploy(const CZDIM* item) = 0;  // 0: the item stays on the machine
};
constexpr InterfaceId kIqxProjectDeviceDeploymentId = MakeInterfaceId(0x01BF2585, 0x5052, 0x43F9, 0xB8D80CD6B6A332AE);
constexpr InterfaceId kIqxTargetActionFilterId = MakeInterfaceId(0xFD288E2A, 0xD1B0, 0x4832, 0xAD2D3C460B76E3D5);

// ---- Assemblies: several items that are deployed to a machine together. Items whose faces have
// IqxAssemblyDeploymentSupport are deployed in this way.

class IqxAssemblyObject : public IUnknown {
public:
    virtual HResult GetState() = 0;  // 0: the assembly has still to be completed
    virtual HResult Complete(void* out) = 0;
    virtual HResult CleanUp() = 0;
};
class IqxAssemblyDeployContext : public IUnknown {
public:
    virtual HResult GetAssemblies(uint32_t* count, IqxAssemblyObject*** out) = 0;
    virtual HResult End() = 0;
};
class IqxAssemblyDeploymentWrapper : public IUnknown {
public:
    // Finds the items that must be deployed for the given ones, and their context, which has IqxAssemblyDeployContext.
    virtual HResult Expand(uint32_t count, const CZDIM* items, IUnknown** context, uint32_t* found, CZDIM** out) = 0;
    virtual HResult BeginProcessing(uint32_t* steps) = 0;
    virtual HResult DoNextStep(HResult* status, wchar_t** message) = 0;
    virtual HResult EndDeployment(uint32_t isCancelled) = 0;
};
class IqxAssemblyDeploymentWrapper2 : public IqxAssemblyDeploymentWrapper {
public:
    virtual HResult ExpandWithMode(uint32_t count, const CZDIM* items, uint32_t mode, IUnknown** context,
                                   uint32_t* found, CZDIM** out) = 0;
};
class IqxProjectAssemblyService : public IUnknown {  // a service of the framework object
public:
    virtual HResult CreateAssemblyDeployment(IqxAssemblyDeploymentWrapper** out) = 0;
};
class IqxAssemblyDeployment : public IUnknown {  // a provider may have it
public:
    virtual HResult BeginAssemblyDeployment() = 0;
    virtual HResult EndAssemblyDeployment() = 0;
    virtual HResult GetAssemblyExperts(uint32_t* count, QXGuidType** kinds, IUnknown*** experts) = 0;
};
constexpr InterfaceId kIqxAssemblyDeployContextId = MakeInterfaceId(0x4A12771F, 0x34B9, 0x4EA1, 0xAFFD15A9C8E8CCDF);
constexpr InterfaceId kIqxAssemblyDeploymentWrapperId = MakeInterfaceId(0xA9099DAF, 0x7608, 0x4CEC, 0xAEB59493E9D2F36B);
constexpr InterfaceId kIqxAssemblyDeploymentWrapper2Id =
    MakeInterfaceId(0xC717AB50, 0xC470, 0x4886, 0xBB462385F36A2543);
constexpr InterfaceId kIqxProjectAssemblyServiceId = MakeInterfaceId(0xD57A255B, 0xD8AA, 0x431C, 0xA7E5F4D2CE05A18C);
constexpr InterfaceId kIqxAssemblyDeploymentId = MakeInterfaceId(0x6F5B8697, 0x495B, 0x4578, 0x843EAB543868F862);

// The connection to a machine that has assemblies. "libzddp_host_end.so" in the resource folder makes it, by
// CreateAssemblyHostEndPoint2(L"Industrial", flags, address, &endPoint).
class IqxAssemblyHostEndPoint : public IUnknown {
public:
    virtual HResult Lock() = 0;
    virtual HResult Unlock() = 0;
    virtual HResult GetStepCount(uint32_t* out) = 0;
    virtual HResult DoNextStep(HResult* status, wchar_t** message) = 0;
};
class IqxAssemblyUndeployContext : public IUnknown {
public:
    // provider: the framework object, which finds the items of the targets.
    virtual HResult AddAssemblies(uint32_t count, const wchar_t* const* names, const CZDIM* targets,
                                  IUnknown* provider) = 0;
    // The names and arrays in the records still belong to the context.
    virtual HResult GetTargets(uint32_t* count, CZDIM** out) = 0;
    virtual HResult GetAssemblyNames(const CZDIM* target, uint32_t* count, wchar_t*** out) = 0;
    virtual HResult GetEndPoints(uint32_t* count, IqxAssemblyHostEndPoint*** out) = 0;
    // *out is unchanged when there is none.
    virtual HResult GetEndPoint(const CZDIM* target, IqxAssemblyHostEndPoint** out) = 0;
    virtual HResult ReleaseEndPoints() = 0;
};
class IqxAssemblyUndeploymentFactory : public IUnknown {  // a provider may have it
public:
    virtual HResult GetUndeploymentExperts(uint32_t* count, QXGuidType** kinds, IUnknown*** experts) = 0;
};
constexpr InterfaceId kIqxAssemblyUndeployContextId = MakeInterfaceId(0x8931C656, 0x53C6, 0x435D, 0xB1EF7F4FFCB2E195);
constexpr InterfaceId kIqxAssemblyUndeploymentFactoryId =
    MakeInterfaceId(0x60A84F7C, 0x1224, 0x48CD, 0x8B5BDBFE1B8AB52B);

// ---- A deployment. Its functions are called in this order; conflicts and items may be asked for at any time.

class IqxDeploymentFramework : public IUnknown {
public:
    virtual HResult Answer3() = 0;
    virtual HResult GetConflictWrappers(uint32_t* count, IqxPocoConflictWrapper*** out) = 0;
    virtual HResult GetItemWrappers(uint32_t* count, IqxPocoItemWrapper*** out) = 0;
    virtual HResult GetItemWrapper(CZDIM item, IqxPocoItemWrapper** out) = 0;  // null when there is no such item
    virtual HResult BeginPreprocessing() = 0;
    virtual HResult DoNextPreprocessStep() = 0;
    virtual HResult BeginProcessing(uint32_t* steps) = 0;
    virtual HResult DoNextProcessStep(HResult* status, wchar_t** message, wchar_t** statusText, uint32_t silent,
                                      uint32_t* failed, uint32_t* warned) = 0;
    virtual HResult EndDeployment(uint32_t isCancelled) = 0;
};
// A provider finds this object attached to the project's site while a deployment runs.
class IqxDeployDialogSite : public IUnknown {
public:
    virtual HResult CheckProgress(uint32_t* isDone) = 0;  // 0x80004004: the user has cancelled
    virtual HResult AppendLine(const wchar_t* text, uint32_t flag) = 0;
};
// Takes the name and the password for a machine. Both texts are UTF-8, and valid only during the call.
class CredentialsSink {
public:
    virtual HResult TakeCredentials(const char* user, const char* password) = 0;  // 0: accepted

protected:
    ~CredentialsSink() = default;
};
constexpr InterfaceId kIqxDeploymentFrameworkId = MakeInterfaceId(0x0A389F12, 0x00F1, 0x4C48, 0x96FBC1F6850FC31C);
constexpr InterfaceId kIqxDeployDialogSiteId = MakeInterfaceId(0x56A5B0BB, 0x13FA, 0x4292, 0xA4AD6C485FC8E492);
constexpr HResult kHResultAborted = static_cast<HResult>(0x80004004);
