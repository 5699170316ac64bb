// The configuration of a shared variable: its name, type of data, feature packs, and their settings. Settings are
// texts. Their keys are the name of the pack, a colon and a name, such as "Network:UseBuffering"; Booleans are "True"
// and "False".
#pragma once
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "tdcore/TDImpPtr.h"

class QxVariant;

namespace zd::variable {

class VarTypeBase;

struct NameLess {  // letter case doesn't matter in names of types, packs and settings
    bool operator()(const std::string& a, const std::string& b) const;
};

class Variable {
public:
    using Attributes = std::map<std::string, std::string, NameLess>;

    Variable();
    virtual ~Variable();
    Variable(const Variable&) = default;
    Variable& operator=(const Variable&) = default;

    const std::string& GetName() const { return m_name; }
    void SetName(const std::string& name) { m_name = name; }
    const std::string& GetVarTypeName() const { return m_varTypeName; }  // "Network", "Global", ...
    virtual void SetVarTypeName(const std::string& name) { m_varTypeName = name; }

    const std::vector<std::string>& GetFeaturePacks() const { return m_packs; }
    bool HasFeaturePack(const std::string& name) const;
    virtual void AddFeaturePack(const std::string& name);  // does nothing for a name that is there already
    virtual void RemoveFeaturePack(const std::string& name);
    virtual void SetFeaturePacks(const std::vector<std::string>& names) { m_packs = names; }

    const TDImpPtr& GetDataType() const;
    MgErr SetDataType(const TDImpPtr& type);  // the value becomes the type's default
    const QxVariant& GetValue() const { return *m_value; }

    // Settings by their full key.
    const Attributes& GetAttributes() const { return m_attributes; }
    const std::string* FindAttribute(const std::string& key) const;  // null when there is no such setting
    bool IsAttributeTrue(const std::string& key) const;
    void SetAttribute(const std::string& key, const std::string& text) { m_attributes[key] = text; }
    void RemoveAttribute(const std::string& key) { m_attributes.erase(key); }

    const std::string* GetFeaturePackAttribute(const std::string& pack, const std::string& property) const {
        return FindAttribute(pack + ':' + property);
    }
    bool IsFeaturePackAttributeTrue(const std::string& pack, const std::string& property) const {
        return IsAttributeTrue(pack + ':' + property);
    }
    void SetFeaturePackAttribute(const std::string& pack, const std::string& property, const std::string& text) {
        SetAttribute(pack + ':' + property, text);
    }
    void RemoveFeaturePackAttribute(const std::string& pack, const std::string& property) {
        RemoveAttribute(pack + ':' + property);
    }

    // These functions answer false when there is no such setting. A text that isn't such a value leaves the caller's
    // value unchanged.
    bool GetBoolAttribute(const std::string& key, bool* value) const;
    bool GetInt32Attribute(const std::string& key, int32_t* value) const;
    bool GetUInt32Attribute(const std::string& key, uint32_t* value) const;
    bool GetDoubleAttribute(const std::string& key, double* value) const;
    void SetBoolAttribute(const std::string& key, bool value) { SetAttribute(key, value ? "True" : "False"); }
    void SetInt32Attribute(const std::string& key, int32_t value) { SetAttribute(key, std::to_string(value)); }
    void SetUInt32Attribute(const std::string& key, uint32_t value) { SetAttribute(key, std::to_string(value)); }
    void SetDoubleAttribute(const std::string& key, double value);

private:
    std::string m_name, m_varTypeName;
    std::vector<std::string> m_packs;
    Attributes m_attributes;
    std::shared_ptr<const QxVariant> m_value;  // never changed, so that copies can share it
};

// A variable that knows its type, which follows from its packs. A variable that isn't valid has the broken type.
class CacheVariable final : public Variable {
public:
    using VarTypePtr = std::shared_ptr<VarTypeBase>;

    CacheVariable() = default;  // has no type
    explicit CacheVariable(const Variable& other) : Variable(other) { UpdateVarType(true); }
    CacheVariable(const CacheVariable&) = default;
    CacheVariable& operator=(const CacheVariable&) = default;
    CacheVariable& operator=(const Variable& other);

    const VarTypePtr& GetVarType() const { return m_type; }
    void SetVarTypeName(const std::string& name) override;
    void AddFeaturePack(const std::string& name) override;
    void RemoveFeaturePack(const std::string& name) override;
    void SetFeaturePacks(const std::vector<std::string>& names) override;  // doesn't update the type
    void MarkBroken();

private:
    void UpdateVarType(bool validate);
    VarTypePtr m_type;
};

// Numbers in settings, written the same in every locale. Blanks in front of a number and anything behind it are
// skipped.
bool ReadAttributeNumber(const std::string& text, double* value);
std::string WriteAttributeNumber(double value);  // six digits, or as many as it takes to read the same number again
// Rewrites numbers that old versions wrote in other ways. Other texts stay as they are.
void CanonicalizeNumericAttributes(const std::vector<std::string>& keys, Variable* variable);

}  // namespace zd::variable
