// Variables that live in an engine of the network, here or on another machine. Programs reach them through the tagger.
#pragma once
#include "variable/RunTimeInterface.h"
#include "variable/VarType.h"

namespace zd::variable {

class Shared : public VarTypeBase {
public:
    Shared(const FeaturePackList& required, const FeaturePackList& optional);  // throws NotFound2 without the tagger
    ~Shared() override;
    bool IsDataTypeSupported(const TDImpPtr& type) const override;  // no refnums but those of images
    MgErr doDeploy(const std::vector<const Variable*>& variables, const std::string& parentURL,
                   const std::string& providerKey) override;
    void doUnDeploy(const std::vector<const Variable*>& variables, const std::string& parentURL,
                    const std::vector<std::string>& formerNames) override;

protected:
    struct Names {
        const char *name, *folder, *icon, *bitmap, *scriptingVI;
    };
    Shared(const Names& names, const FeaturePackList& required, const FeaturePackList& optional);
};

class PEMSOShared final : public Shared {  // the same, for supervisory control
public:
    PEMSOShared(const FeaturePackList& required, const FeaturePackList& optional);
};

// What the compiler stores.
struct NetworkConfig {
    LStrHandle url;
    uint32_t bufferSize, elementCount;
};

// What interfaces of network variables keep for each.
struct NetworkData {
    std::string url;  // with the machine's address
    bool isUnresolved = false;
};
MgErr NewNetworkData(uint64_t context, const std::string& url, const NetworkConfig& config, void** data);
void DisposeNetworkData(void* data);  // may be null

IVariableRunTimeBase* NewSharedRunTimeInterface();

}  // namespace zd::variable
