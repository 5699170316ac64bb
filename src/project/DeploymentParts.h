// The two ways in which items are deployed: one by one, and as assemblies, which machines get as one. Each part has a
// copy operation of its own; see PocoManager.h. For the UI thread.
#pragma once
#include <string>
#include <vector>

#include "project/DeploymentModel.h"
#include "project/PocoManager.h"

// The details of one step of a deployment.
struct DeployStep {
    HResult status = kHResultOK;
    std::string message;     // a line of the report
    std::string statusText;  // empty for most steps
    bool hasFailed = false, hasWarned = false;
};

// All items below the node, each once, in the order in which they are found.
std::vector<CPocoItem*> FlattenNodes(CPocoItem* node);

class CDeploymentBase {
public:
    CDeploymentBase(IUnknown* observer, IpzOrvel4* orvel, std::vector<ItemIdentifier> items);
    virtual ~CDeploymentBase() = default;
    CDeploymentBase(const CDeploymentBase&) = delete;
    CDeploymentBase& operator=(const CDeploymentBase&) = delete;

    virtual HResult Prepare() = 0;
    virtual HResult BeginPreprocessing() { return kHResultOK; }
    virtual HResult DoNextPreprocessStep() { return 1; }
    virtual HResult BeginProcessing(uint32_t* steps) = 0;
    virtual HResult DoNextProcessStep(bool isSilent, DeployStep* step) = 0;
    virtual HResult EndDeployment(bool isCancelled) = 0;
    HResult CollectConflicts(std::vector<CPocoConflict*>* out);
    CPocoManager* GetOperation() const { return m_operation.get(); }  // null before Prepare, or when it failed

protected:
    // Starts a copy operation for the items of the context, with the experts that do the work.
    HResult BeginOperation(std::vector<CopyExpert> experts, IUnknown* context);

    const InterfaceRef<IUnknown> m_observer;
    const InterfaceRef<IpzOrvel4> m_orvel;
    std::vector<ItemIdentifier> m_items;
    std::shared_ptr<CPocoManager> m_operation;
    CPocoItem* m_root = nullptr;

private:
    std::vector<CPocoConflict*> m_conflicts;
    bool m_hasConflicts = false;  // m_conflicts has been filled
};

class CRTDeploymentWrapper final : public CDeploymentBase {  // deploys items one by one
public:
    using CDeploymentBase::CDeploymentBase;
    ~CRTDeploymentWrapper() override { CRTDeploymentWrapper::EndDeployment(false); }
    HResult Prepare() override;
    HResult BeginProcessing(uint32_t* steps) override;
    HResult DoNextProcessStep(bool isSilent, DeployStep* step) override;
    HResult EndDeployment(bool isCancelled) override;
};

class CAssemblyDeploymentWrapper final : public CDeploymentBase {
public:
    CAssemblyDeploymentWrapper(IUnknown* observer, IpzOrvel4* orvel, std::vector<ItemIdentifier> items, uint32_t mode);
    ~CAssemblyDeploymentWrapper() override;
    HResult Prepare() override;
    HResult BeginPreprocessing() override;
    HResult DoNextPreprocessStep() override;
    HResult BeginProcessing(uint32_t* steps) override;
    HResult DoNextProcessStep(bool isSilent, DeployStep* step) override;
    HResult EndDeployment(bool isCancelled) override;
    HResult CompleteAssemblies() const;

private:
    InterfaceList<IqxAssemblyObject> GetAssemblies() const;

    const uint32_t m_mode;
    InterfaceRef<IqxAssemblyDeploymentWrapper> m_deployment;
    InterfaceRef<IqxAssemblyDeployContext> m_context;
    uint32_t m_stepCount = 0, m_stepsDone = 0;  // steps of preprocessing
};
