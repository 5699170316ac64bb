// Variables with the real-time features: reading and writing takes no memory and waits for nobody. A variable within
// this process holds a single value or, if it is buffered, a real-time FIFO that programs use directly. A network
// variable is a FIFO that the tagger fills or empties.
#pragma once
#include <cstddef>

#include "variable/NetworkVariable.h"
#include "variable/RunTimeInterface.h"

namespace zd::variable {

class RTGlobal final : public VarTypeBase {
public:
    RTGlobal(const FeaturePackList& required, const FeaturePackList& optional);
    bool IsDataTypeSupported(const TDImpPtr& type) const override;
};

class RTShared : public Shared {
public:
    RTShared(const FeaturePackList& required, const FeaturePackList& optional)
        : RTShared("RTNetwork", required, optional) {}
    bool IsDataTypeSupported(const TDImpPtr& type) const override;

protected:
    RTShared(const char* name, const FeaturePackList& required, const FeaturePackList& optional);
};

class RTPEMSOShared final : public RTShared {
public:
    RTPEMSOShared(const FeaturePackList& required, const FeaturePackList& optional)
        : RTShared("RTPEMSONetwork", required, optional) {}
};

struct RTNetworkConfig {  // the record that the compiler stores
    NetworkConfig network;
    uint32_t reserved;
    uint8_t flag;
    uint32_t bufferLength, arrayLength, points;
};
constexpr uint32_t kRTNetworkConfigBytes = 36;
static_assert(offsetof(RTNetworkConfig, flag) == 20 && offsetof(RTNetworkConfig, bufferLength) == 24 &&
              offsetof(RTNetworkConfig, points) + 4 == kRTNetworkConfigBytes);

IVariableRunTimeBase* NewRTGlobalNonBufferedRunTimeInterface();
IVariableRunTimeBase* NewRTGlobalBufferedRunTimeInterface();
IVariableRunTimeBase* NewRTSharedRunTimeInterface();

// Answers the tagger's code for the number type of waveforms; 0, after a report, for types that it doesn't know.
uint32_t GetWaveformYArrayFlexType(const TDImpPtr& sample);

// Nodes of variables with a FIFO. Programs set them up before they use the FIFO, and release them afterwards, even if
// the set-up failed. array: the array of a node that reads arrays, which gets room for its full length.
MgErr SetUpRTGlobalNode(DSHeader* dataSpace, uint32_t type, VariableNode* node, UHandle* array, uint32_t* refnum,
                        MgErr* error, uint8_t mode);
void ReleaseRTGlobalNode(VariableNode* node, uint32_t refnum);
MgErr SetUpRTSharedNode(DSHeader* dataSpace, uint32_t type, VariableNode* node, UHandle* array, uint32_t* refnum,
                        uint32_t* failed, MgErr* error, uint8_t mode, uint32_t passThrough);
MgErr ReleaseRTSharedNode(VariableNode* node, uint32_t refnum);
MgErr GetRTNodeErrorText(const VariableNode* node, LStrHandle* text);

}  // namespace zd::variable
