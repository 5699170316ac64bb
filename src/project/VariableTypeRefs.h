// The type of a shared variable may come from type definitions. The variable refers to the controls that define them,
// and its type follows when one of them says something else, or gets another name.
#pragma once
#include "linker/LinkRef.h"
#include "tdcore/TDImpPtr.h"

class VariableLinkObj;

class VariableToTypedefRef final : public LinkRef {
public:
    VariableToTypedefRef(const LinkIdentity& definition, VariableLinkObj& variable, const TDImpPtr& type);
    uint32_t GetType() const override { return FourCC(".2TD"); }
    uint32_t GetRefeeType() const override { return FourCC("QXCC"); }
    bool IsFriendRef() const override { return true; }  // without it the variable keeps the type that it has
    bool KeepsRefee() const override { return true; }
    bool IsDeploymentDependency() const override { return false; }
    MgErr RefeeChanged() override;

private:
    LinkObj* LoadRefee(LoadState& load, MgErr* err) override;
    MgErr AfterPatch(LinkObj*) override;
    void IdentityChanged() override;
    bool AffectsRefer() const override { return false; }
    MgErr MutateTypedefUses(const TDImpPtr& type);  // in the variable's type
    TDImpPtr m_type;                                // as the variable has it
};

// As many as its type has definitions today, and those loaded.
MgErr LinkVariableTypes(VariableLinkObj& variable);
