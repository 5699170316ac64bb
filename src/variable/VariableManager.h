// Knows the types and feature packs of shared variables, the deployment providers, and the variables that items of
// projects hold by 32-bit handles. Types are made when they are first asked for. Any thread. A variable never changes
// after it was handed out: a change gives its handle a new one.
#pragma once
#include "variable/VarType.h"
#include "variable/Variable.h"

class CProjectDataItem;
class IServiceObject;

IServiceObject* GetVariableService();

namespace zd::variable {

// Finds items of projects to which variables are bound, while these are deployed.
class IDeploymentProvider {
public:
    virtual ~IDeploymentProvider() = default;
    virtual std::string GetURL(const std::string& projectPath) = 0;  // empty when there is no such item
};

class VariableManager {
public:
    using VariablePtr = std::shared_ptr<const CacheVariable>;

    static VariableManager& Instance();  // throws InitializationFailure while the service doesn't run

    VarTypeBase::Ptr GetBrokenType() const;
    // Answers the broken type for unknown names, and for types whose library is missing.
    VarTypeBase::Ptr GetVarType(const std::string& name);
    VarTypeBase::Ptr MatchVarType(const std::vector<std::string>& packs);

    const FeaturePackBase* FindFeaturePack(const std::string& name) const;  // null when there is no such pack
    const FeaturePackBase& GetFeaturePack(const std::string& name) const;   // throws NotFound
    // Upgrades the settings to the running version.
    void mutateVariableAttributes(uint32_t version, Variable* variable) const;
    MgErr Validate(const CacheVariable& variable) const;       // checks the name and type
    MgErr ValidateAttributes(const Variable& variable) const;  // checks the settings of its packs
    Variable NewVariable() const;                              // a real number in this process

    // Handles, with their references. Each function throws InvalidRefnum for a handle that isn't in use.
    uint32_t Register(const Variable& variable);  // the handle has one reference
    VariablePtr GetVariable(uint32_t handle) const;
    void AddRef(uint32_t handle);
    bool Release(uint32_t handle);  // true: it was the last reference
    template <class Change>
    void ChangeVariable(uint32_t handle, Change change) {
        CacheVariable changed(*GetVariable(handle));
        change(changed);
        Replace(handle, changed);
    }

    void RegisterProvider(const std::string& key, std::shared_ptr<IDeploymentProvider> provider);  // null removes it
    std::shared_ptr<IDeploymentProvider> FindProvider(const std::string& key) const;  // null: there is none

private:
    friend class VariableService;
    VariableManager();
    ~VariableManager();
    void Replace(uint32_t handle, const CacheVariable& variable);
    struct State;
    const std::unique_ptr<State> m_state;
};

// Variables in the form in which items of projects and libraries keep them.
Variable PropertyBagToVariable(const CProjectDataItem& bag);  // throws for a damaged type
// Stores the variable, and removes settings from the bag that it doesn't have any more.
void VariableToPropertyBag(const Variable& variable, CProjectDataItem* bag);
void DataTypeToPropertyBag(const Variable& variable, CProjectDataItem* bag);  // stores only its type of data
void MutatePropertyBag(CProjectDataItem* bag, uint32_t version);  // upgrades a bag to the running version if necessary

}  // namespace zd::variable
