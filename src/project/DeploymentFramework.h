// The steps of deploying items, and of taking them from machines again. See Deployment.h for whole runs.
//
// Items whose faces say that they go as assemblies do so; all others go one by one, and first. What the engine hands to
// modules of a framework belongs to it. For the UI thread.
#pragma once
#include <memory>

#include "project/DeploymentParts.h"

// Providers hear that assemblies are coming or going.
void BeginAssemblyDeployment(IpzOrvel4* orvel);
void EndAssemblyDeployment(IpzOrvel4* orvel);

// References only count: who made a framework ends it, unless it is told otherwise.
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
    virtual CPocoItem* FindItem(const CZDIM& identity) = 0;  // null for none
    virtual HResult DoStep(bool isSilent, DeployStep* step) = 0;

private:
    uint32_t m_count = 0;
    bool m_endsByRelease = false;
};

class CDeploymentFramework final : public CBaseDeployFramework {
public:
    static constexpr uint32_t kOnlyAssemblies = 1;  // a mode

    ~CDeploymentFramework() override;
    // observer: the project. Once, before anything else.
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
        std::unique_ptr<CDeploymentBase> its;  // null for none
        bool preprocesses = false, processes = false;
    };
    InterfaceRef<IpzOrvel4> m_orvel;
    Part m_ordinary, m_assemblies;  // in the order of their steps
    bool m_hasBegun = false;        // providers have been told
};

class CUndeployFramework final : public CBaseDeployFramework {
public:
    // names: by which the machines know the items; targets: of each. The machines' hosts are locked while it lives.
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
    HResult m_connected = kHResultOK;  // with all machines
    std::vector<Host> m_hosts;         // each machine once
    std::shared_ptr<CPocoManager> m_operation;
    CPocoItem* m_root = nullptr;
    std::vector<CPocoConflict*> m_conflicts;
    bool m_hasConflicts = false;
};
