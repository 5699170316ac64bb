// I/O variables: points of a controller that its engine scans, its memory variables, and aliases of others. Programs on
// the same controller reach them through its run-time library, others over the network.
#pragma once
#include "variable/RunTimeInterface.h"
#include "variable/VarType.h"

namespace zd::variable {

class IndustrialVarType final : public VarTypeBase {
public:
    IndustrialVarType(const FeaturePackList& required, const FeaturePackList& optional);
    bool FirstCapabilityQuery(const Variable& variable, IVariableHolder* holder) const override;
    bool SecondCapabilityQuery(const Variable& variable, IVariableHolder* holder) const override;
    std::string GetIconPath(const Variable& variable) const override;
    std::string GetBitmapPath(const Variable& variable) const override;
    bool IsDataTypeSupported(const TDImpPtr& type) const override;
    using VarTypeBase::ApplyTo;
    MgErr ApplyTo(ApplyKind kind, IVariableHolder* holder, Variable* variable) override;  // 1, unless it is new
    MgErr Install(const Variable&) override { return kErrNotSupported; }
};

IVariableRunTimeBase* NewIndustrialRunTimeInterface();

// Programs read and write through a second node, which belongs to the interface that fits: for variables of this
// controller, or for real-time variables of the network. It is made before the first node is reserved, and disposed of
// when that is released.
MgErr CreateIndustrialNodeData(VariableNode* node, VariableNode** delegate, uint8_t* isLocal);
MgErr DisposeIndustrialNodeData(VariableNode* node);

}  // namespace zd::variable
