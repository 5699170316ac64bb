// Variables that live in an engine of the network, on this or another machine. Programs reach them through the tagger.
#pragma once
#include "variable/RunTimeInterface.h"
#include "variable/VarType.h"

namespace zd::variable {

class Shared : public VarTypeBase {
public:
    Shared(const FeaturePackList& required, const FeaturePackList& optional);  // throws NotFound2 without the tagger
    bool IsDataTypeSupported(const TDImpPtr& type) const override;             // refnums are supported only for images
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

class PEMSOShared final : public Shared {  // the same type, for supervisory control
public:
    PEMSOShared(const FeaturePackList& required, const FeaturePackList& optional);
};

// The record that the compiler stores.
struct NetworkConfig {
    LStrHandle url;
    uint32_t bufferSize, elementCount;
};

// What interfaces of network variables keep for each variable.
struct NetworkData {
    std::string url;  // has the address of the machine
    bool isUnresolved = false;
};
MgErr NewNetworkData(uint64_t context, const std::string& url, const NetworkConfig& config, void** data);
void DisposeNetworkData(void* data);  // data may be null

IVariableRunTimeBase* NewSharedRunTimeInterface();

}  // namespace zd::variable
