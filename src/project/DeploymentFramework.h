// The steps of deploying items, and of taking them from machines again. Deployment.h runs them all. Items whose faces
// say so are deployed as assemblies, after all others, which are deployed one by one. Objects that the engine hands to
// modules belong to the framework object. For the UI thread.
#pragma once
#include <memory>

#include "project/DeploymentParts.h"

// Tells the providers that assemblies are going to be deployed or undeployed.
void BeginAssemblyDeployment(IpzOrvel4* orvel);
void EndAssemblyDeployment(IpzOrvel4* orvel);

// Its creator deletes it, whatever the number of references, unless EndWithLastReference has been called.
class CBaseDeployFramework : public IqxDeploymentFramework {
public:
    CBaseDeployFramework() = default;
    virtual ~CBaseDeployFramework() = default;
    CBaseDeployFramework(const CBaseDeployFramework&) = delete;
    CBaseDeployFramework& operator=(const CBaseDeployFramework&) = delete;
    void EndWithLastReference() { m_endsByRelease = true; }

    HResult QueryInterface(const InterfaceId& id, void** out) override;
    uint32_t AddRef() override { return ++m_count; }
    uint32_t Release() override;
    HResult Answer3() override { return kHResultOK; }
    HResult GetConflictWrappers(uint32_t* count, IqxPocoConflictWrapper*** out) override;
    HResult GetItemWrappers(uint32_t* count, IqxPocoItemWrapper*** out) override;
    HResult GetItemWrapper(CZDIM item, IqxPocoItemWrapper** out) override;
    HResult DoNextProcessStep(HResult* status, wchar_t** message, wchar_t** statusText, uint32_t silent,
                              uint32_t* failed, uint32_t* warned) override;

    virtual HResult CollectConflicts(std::vector<CPocoConflict*>* out) = 0;
    virtual std::vector<CPocoItem*> GetRootItems() = 0;
    virtual CPocoItem* FindItem(const CZDIM& identity) = 0;  // null when there is no such item
    virtual HResult DoStep(bool isSilent, DeployStep* step) = 0;

private:
    uint32_t m_count = 0;
    bool m_endsByRelease = false;
};

class CDeploymentFramework final : public CBaseDeployFramework {
public:
    static constexpr uint32_t kOnlyAssemblies = 1;  // a value of mode

    ~CDeploymentFramework() override;
    // Call it once, before anything else. observer: the project.
    HResult InitializeDeployment(uint32_t count, const CZDIM* items, uint32_t mode, IUnknown* observer,
                                 IpzOrvel4* orvel);

    HResult BeginPreprocessing() override;
    HResult DoNextPreprocessStep() override;
    HResult BeginProcessing(uint32_t* steps) override;
    HResult DoStep(bool isSilent, DeployStep* step) override;
    HResult EndDeployment(uint32_t isCancelled) override;
    HResult CollectConflicts(std::vector<CPocoConflict*>* out) override;
    std::vector<CPocoItem*> GetRootItems() override;
    CPocoItem* FindItem(const CZDIM& identity) override;

private:
    struct Part {
        std::unique_ptr<CDeploymentBase> its;  // null when there are no items of this sort
        bool preprocesses = false, processes = false;
    };
    InterfaceRef<IpzOrvel4> m_orvel;
    Part m_ordinary, m_assemblies;  // in the order in which they are deployed
    bool m_hasBegun = false;        // BeginAssemblyDeployment has been called
};

class CUndeployFramework final : public CBaseDeployFramework {
public:
    // names: those by which the machines know the items; targets: the machine of each item. The hosts on the machines
    // are locked during the object's life.
    CUndeployFramework(const std::vector<std::string>& names, const std::vector<ItemIdentifier>& targets,
                       IUnknown* observer, IpzOrvel4* orvel);
    ~CUndeployFramework() override;

    HResult BeginPreprocessing() override;
    HResult DoNextPreprocessStep() override;
    HResult BeginProcessing(uint32_t* steps) override;
    HResult DoStep(bool isSilent, DeployStep* step) override;
    HResult EndDeployment(uint32_t isCancelled) override;
    HResult CollectConflicts(std::vector<CPocoConflict*>* out) override;
    std::vector<CPocoItem*> GetRootItems() override;
    CPocoItem* FindItem(const CZDIM& identity) override;

private:
    struct Host {
        InterfaceRef<IqxAssemblyHostEndPoint> endPoint;
        uint32_t stepsLeft = 0;
    };
    const InterfaceRef<IpzOrvel4> m_orvel;
    InterfaceRef<IqxAssemblyUndeployContext> m_context;
    HResult m_connected = kHResultOK;  // the result of connecting to the machines
    std::vector<Host> m_hosts;         // each machine appears once
    std::shared_ptr<CPocoManager> m_operation;
    CPocoItem* m_root = nullptr;
    std::vector<CPocoConflict*> m_conflicts;
    bool m_hasConflicts = false;
};
