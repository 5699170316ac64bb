// The configuration of a shared variable: a name, a type of data, the feature packs that it carries, and their
// settings. Those are texts under the name of the pack, a colon and their own name, such as "Network:UseBuffering";
// Booleans are "True" and "False".
#pragma once
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "tdcore/TDImpPtr.h"

class QxVariant;

namespace zd::variable {

class VarTypeBase;

struct NameLess {  // names of types, packs and settings have any letter case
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
    virtual void AddFeaturePack(const std::string& name);  // a name that is there already stays once
    virtual void RemoveFeaturePack(const std::string& name);
    virtual void SetFeaturePacks(const std::vector<std::string>& names) { m_packs = names; }

    const TDImpPtr& GetDataType() const;
    MgErr SetDataType(const TDImpPtr& type);  // the value becomes its default
    const QxVariant& GetValue() const { return *m_value; }

    // By the full key.
    const Attributes& GetAttributes() const { return m_attributes; }
    const std::string* FindAttribute(const std::string& key) const;  // null when there is none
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

    // False when there is none. A text that is no such value leaves the caller's as it is.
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
    std::shared_ptr<const QxVariant> m_value;  // never changed, so copies share it
};

// Knows its variable type, which follows from the packs. A variable that is not valid has the broken type.
class CacheVariable final : public Variable {
public:
    using VarTypePtr = std::shared_ptr<VarTypeBase>;

    CacheVariable() = default;  // without a type
    explicit CacheVariable(const Variable& other) : Variable(other) { UpdateVarType(true); }
    CacheVariable(const CacheVariable&) = default;
    CacheVariable& operator=(const CacheVariable&) = default;
    CacheVariable& operator=(const Variable& other);

    const VarTypePtr& GetVarType() const { return m_type; }
    void SetVarTypeName(const std::string& name) override;
    void AddFeaturePack(const std::string& name) override;
    void RemoveFeaturePack(const std::string& name) override;
    void SetFeaturePacks(const std::vector<std::string>& names) override;  // and leaves the type as it is
    void MarkBroken();

private:
    void UpdateVarType(bool validate);
    VarTypePtr m_type;
};

// Numbers in attributes, whatever the process's locale. Blanks before one and anything behind it are passed over.
bool ReadAttributeNumber(const std::string& text, double* value);
std::string WriteAttributeNumber(double value);  // six digits, or as many more as bring the same number back
// Files of old versions wrote them in other ways; what is no number stays.
void CanonicalizeNumericAttributes(const std::vector<std::string>& keys, Variable* variable);

}  // namespace zd::variable
