// What there is of shared variables in the process: their types and feature packs, who deploys them, and the variables
// that the project's items hold by 32-bit handles. Types are made when first asked for. Any thread; a variable that was
// handed out never changes, a change gives the handle a new one.
#pragma once
#include "variable/VarType.h"
#include "variable/Variable.h"

class CProjectDataItem;
class IServiceObject;

IServiceObject* GetVariableService();

namespace zd::variable {

// Where the items of projects that variables are bound to can be found while they are deployed.
class IDeploymentProvider {
public:
    virtual ~IDeploymentProvider() = default;
    virtual std::string GetURL(const std::string& projectPath) = 0;  // empty for an item that there is not
};

class VariableManager {
public:
    using VariablePtr = std::shared_ptr<const CacheVariable>;

    static VariableManager& Instance();  // throws InitializationFailure while the service doesn't run

    VarTypeBase::Ptr GetBrokenType() const;
    // The broken type for names that match none, and for types whose library is missing.
    VarTypeBase::Ptr GetVarType(const std::string& name);
    VarTypeBase::Ptr MatchVarType(const std::vector<std::string>& packs);

    const FeaturePackBase* FindFeaturePack(const std::string& name) const;  // null when there is none
    const FeaturePackBase& GetFeaturePack(const std::string& name) const;   // throws NotFound
    // Brings the settings to the running version.
    void mutateVariableAttributes(uint32_t version, Variable* variable) const;
    MgErr Validate(const CacheVariable& variable) const;       // of its name and type
    MgErr ValidateAttributes(const Variable& variable) const;  // of the packs that it carries
    Variable NewVariable() const;                              // a number of this process

    // Handles, with their references. Each throws InvalidRefnum for one that isn't in use.
    uint32_t Register(const Variable& variable);  // with one reference
    VariablePtr GetVariable(uint32_t handle) const;
    void AddRef(uint32_t handle);
    bool Release(uint32_t handle);  // true: it was the last
    template <class Change>
    void ChangeVariable(uint32_t handle, Change change) {
        CacheVariable changed(*GetVariable(handle));
        change(changed);
        Replace(handle, changed);
    }

    void RegisterProvider(const std::string& key, std::shared_ptr<IDeploymentProvider> provider);  // null: it goes
    std::shared_ptr<IDeploymentProvider> FindProvider(const std::string& key) const;  // null when there is none

private:
    friend class VariableService;
    VariableManager();
    ~VariableManager();
    void Replace(uint32_t handle, const CacheVariable& variable);
    struct State;
    const std::unique_ptr<State> m_state;
};

// Variables as the items of projects and libraries keep them.
Variable PropertyBagToVariable(const CProjectDataItem& bag);  // throws for a damaged type
// Attributes that the variable doesn't have any more leave the bag.
void VariableToPropertyBag(const Variable& variable, CProjectDataItem* bag);
void MutatePropertyBag(CProjectDataItem* bag, uint32_t version);  // to the running version, when it isn't of it already

}  // namespace zd::variable
