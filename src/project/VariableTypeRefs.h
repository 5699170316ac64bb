// References from shared variables to the type definitions that their types use. When a definition changes, or gets
// another name, the type of the variable follows.
#pragma once
#include "linker/LinkRef.h"
#include "tdcore/TDImpPtr.h"

class VariableLinkObj;

class VariableToTypedefRef final : public LinkRef {
public:
    VariableToTypedefRef(const LinkIdentity& definition, VariableLinkObj& variable, const TDImpPtr& type);
    uint32_t GetType() const override { return FourCC(".2TD"); }
    uint32_t GetRefeeType() const override { return FourCC("QXCC"); }
    bool IsFriendRef() const override { return true; }  // if the definition is missing, the variable keeps its type
    bool KeepsRefee() const override { return true; }
    bool IsDeploymentDependency() const override { return false; }
    MgErr RefeeChanged() override;

private:
    LinkObj* LoadRefee(LoadState& load, MgErr* err) override;
    MgErr AfterPatch(LinkObj*) override;
    void IdentityChanged() override;
    bool AffectsRefer() const override { return false; }
    MgErr MutateTypedefUses(const TDImpPtr& type);  // changes the variable's type wherever the definition is used
    TDImpPtr m_type;                                // the definition as the variable has it
};

// Makes a reference for each definition that the variable's type uses now, removes the others, and loads the
// definitions.
MgErr LinkVariableTypes(VariableLinkObj& variable);
