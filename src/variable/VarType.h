// The types of shared variables. A type says where a value lives and how programs reach it. It answers the project's
// questions while variables are configured and deployed; running programs use RunTimeInterface.h. Any thread.
#pragma once
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "qxrt/Errors.h"
#include "tdcore/TDImpPtr.h"
#include "variable/FeaturePack.h"

namespace zd::variable {

// The item of a project that holds a variable; the project implements it.
class IVariableHolder {
public:
    virtual bool IsOnScannedTarget() = 0;                                   // its engine scans I/O points
    virtual bool GetFreeChannel(bool isOutput, int32_t* channelIndex) = 0;  // false when none is known

protected:
    ~IVariableHolder() = default;
};

class VarTypeBase {
public:
    using Ptr = std::shared_ptr<VarTypeBase>;
    enum DeployType : uint32_t { kNotDeployed = 0, kByNetworkEngine = 1, kByScanEngine = 2 };
    struct Traits {
        const char* name;
        const char *folder = nullptr, *icon = nullptr, *bitmap = nullptr;  // names below the folder of variables
        const char *scriptingFolder = nullptr, *scriptingVI = nullptr;
        DeployType deployType = kNotDeployed;
        bool capabilities[2] = {false, false};
        uint8_t localities[2] = {2, 2};
        bool isNetworkPublished = false;
        bool singleVariable = false;
    };
    // Throws InvalidArgument if a required pack isn't available; missing optional packs are left out.
    VarTypeBase(const Traits& traits, const FeaturePackList& required, const FeaturePackList& optional);
    virtual ~VarTypeBase();
    VarTypeBase(const VarTypeBase&) = delete;
    VarTypeBase& operator=(const VarTypeBase&) = delete;

    const char* GetName() const { return m_traits.name; }
    // The holder may be null in both queries.
    virtual bool FirstCapabilityQuery(const Variable&, IVariableHolder*) const { return m_traits.capabilities[0]; }
    virtual bool SecondCapabilityQuery(const Variable&, IVariableHolder*) const { return m_traits.capabilities[1]; }
    DeployType GetDeployType() const { return m_traits.deployType; }
    uint8_t FirstLocalityValue() const { return m_traits.localities[0]; }
    uint8_t SecondLocalityValue() const { return m_traits.localities[1]; }
    bool IsNetworkPublished() const { return m_traits.isNetworkPublished; }
    bool ReservedQuery() const { return false; }
    bool SingleVariable() const { return m_traits.singleVariable; }

    const FeaturePackList& GetRequiredFeaturePacks() const { return m_required; }
    const FeaturePackList& GetOptionalFeaturePacks() const { return m_optional; }
    const FeaturePackBase* GetOwnFeaturePack() const;  // the pack that is this type; null for the broken type
    const VarTypeFeaturePackBase* GetVarTypeFeaturePack() const;

    virtual std::string GetIconPath(const Variable& variable) const;
    virtual std::string GetBitmapPath(const Variable& variable) const;
    std::string GetScriptingVIPath() const;
    int32_t GetIconImage(const Variable& variable);  // belongs to the type; 0 when the icon can't be read

    virtual bool IsDataTypeSupported(const TDImpPtr&) const { return true; }
    virtual MgErr doDeploy(const std::vector<const Variable*>&, const std::string& /* parentURL */,
                           const std::string& /* providerKey */) {
        return kErrNone;
    }
    // formerNames: names of variables that were renamed since, else empty.
    virtual void doUnDeploy(const std::vector<const Variable*>&, const std::string& /* parentURL */,
                            const std::vector<std::string>& /* formerNames */) {}
    virtual MgErr Install(const Variable&) { return Unsupported("install"); }
    MgErr Upload() { return Unsupported("upload"); }
    MgErr GetTextualDiff() { return Unsupported("get textual diff for"); }

    virtual MgErr ApplyTo(Variable* variable);  // makes the variable one of this type
    enum ApplyKind : uint32_t { kToExisting = 1, kToNew = 2 };
    virtual MgErr ApplyTo(ApplyKind, IVariableHolder*, Variable* variable) { return ApplyTo(variable); }

private:
    MgErr Unsupported(const char* action) const;
    std::string FilePath(const char* folder, const char* file) const;

    const Traits m_traits;
    FeaturePackList m_required, m_optional;
    std::mutex m_mutex;                                    // guards the icons
    std::vector<std::pair<std::string, int32_t>> m_icons;  // path and image
};

class BrokenVarType final : public VarTypeBase {  // the type of variables whose own type can't be found
public:
    BrokenVarType();
    MgErr doDeploy(const std::vector<const Variable*>&, const std::string&, const std::string&) override {
        return kErrBrokenVariable;
    }
};

class Global : public VarTypeBase {  // the value lives in this process
public:
    using VarTypeBase::ApplyTo;
    Global(const FeaturePackList& required, const FeaturePackList& optional);
    MgErr ApplyTo(Variable* variable) override;
};

class File final : public VarTypeBase {  // files and folders of this machine
public:
    File(const FeaturePackList& required, const FeaturePackList& optional);
};

class VBX final : public VarTypeBase {  // network variables that are reached by URL alone
public:
    VBX(const FeaturePackList& required, const FeaturePackList& optional);
};

class Deterministic_Shared final : public VarTypeBase {  // variables of networks that are driven by time
public:
    Deterministic_Shared(const FeaturePackList& required, const FeaturePackList& optional);
    bool IsDataTypeSupported(const TDImpPtr& type) const override;
};

}  // namespace zd::variable
