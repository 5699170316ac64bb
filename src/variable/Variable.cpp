/*
 * Stores a variable's packs and text settings, converts settings to and from numbers and Booleans,
 * and keeps a CacheVariable's type in step with its packs. The CacheVariable methods that add or
 * remove a pack or set the type's name first change the base part and then call UpdateVarType.
 * That asks VariableManager to match the packs and checks the result; a variable that fails gets
 * the broken type, and the caller sees no error.
 */
#include "variable/Variable.h"

#include <strings.h>

#include <algorithm>
#include <charconv>
#include <cmath>

#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "tdcore/QxVariant.h"
#include "variable/AttributeNumbers.h"
#include "variable/VariableManager.h"
#include "wuq_shared/Exception.h"
#include "wuq_shared/NumberText.h"

namespace zd::variable {

// One empty value shared by new variables, so m_value is never null and GetDataType can follow it
// unchecked.
static const std::shared_ptr<const QxVariant>& NoValue() {
    static const auto none = std::make_shared<const QxVariant>();
    return none;
}

// Names that differ only in letter case are one key: setting "global:enabletimestamp" overwrites
// the text under "Global:EnableTimestamp" and keeps the key's first spelling.
bool NameLess::operator()(const std::string& a, const std::string& b) const {
    return strcasecmp(a.c_str(), b.c_str()) < 0;
}

Variable::Variable() : m_value(NoValue()) {}
Variable::~Variable() = default;

bool Variable::HasFeaturePack(const std::string& name) const {
    return std::any_of(m_packs.begin(), m_packs.end(),
                       [&](const std::string& one) { return StdStringCaseEqual(one, name); });
}
void Variable::AddFeaturePack(const std::string& name) {
    if (!HasFeaturePack(name)) m_packs.push_back(name);
}
void Variable::RemoveFeaturePack(const std::string& name) {
    std::erase_if(m_packs, [&](const std::string& one) { return StdStringCaseEqual(one, name); });
}

const TDImpPtr& Variable::GetDataType() const {
    return m_value->Type();
}
MgErr Variable::SetDataType(const TDImpPtr& type) {
    // Builds a new value since copies of the variable may share the old one, which also stays in
    // place on an error.
    const auto value = std::make_shared<QxVariant>();
    const MgErr err = value->SetContents(static_cast<const void*>(nullptr), type);
    if (!err) m_value = value;
    return err;
}

const std::string* Variable::FindAttribute(const std::string& key) const {
    const auto found = m_attributes.find(key);
    return found == m_attributes.end() ? nullptr : &found->second;
}
bool Variable::IsAttributeTrue(const std::string& key) const {
    const std::string* const text = FindAttribute(key);
    // The key ignores letter case but the text doesn't: "true" counts as false.
    return text && *text == "True";
}

bool Variable::GetBoolAttribute(const std::string& key, bool* value) const {
    const std::string* const text = FindAttribute(key);
    if (text && IsBooleanText(*text)) *value = *text == "True";
    return text;
}
bool Variable::GetInt32Attribute(const std::string& key, int32_t* value) const {
    const std::string* const text = FindAttribute(key);
    if (text) ReadAttributeInteger(*text, value);
    return text;
}
bool Variable::GetUInt32Attribute(const std::string& key, uint32_t* value) const {
    const std::string* const text = FindAttribute(key);
    if (text) ReadAttributeInteger(*text, value);
    return text;
}
bool Variable::GetDoubleAttribute(const std::string& key, double* value) const {
    const std::string* const text = FindAttribute(key);
    if (text) ReadAttributeNumber(*text, value);
    return text;
}
void Variable::SetDoubleAttribute(const std::string& key, double value) {
    SetAttribute(key, WriteAttributeNumber(value));
}

CacheVariable& CacheVariable::operator=(const Variable& other) {
    if (&other == this) return *this;
    Variable::operator=(other);
    UpdateVarType(true);
    return *this;
}
void CacheVariable::SetVarTypeName(const std::string& name) {
    // This name lasts only if the matched type has no pack of its own; otherwise UpdateVarType
    // puts that pack's name in its place.
    Variable::SetVarTypeName(name);
    UpdateVarType(true);
}
void CacheVariable::AddFeaturePack(const std::string& name) {
    Variable::AddFeaturePack(name);
    UpdateVarType(true);
}
void CacheVariable::RemoveFeaturePack(const std::string& name) {
    Variable::RemoveFeaturePack(name);
    UpdateVarType(true);
}
void CacheVariable::SetFeaturePacks(const std::vector<std::string>& names) {
    Variable::SetFeaturePacks(names);
}
void CacheVariable::MarkBroken() {
    m_type = VariableManager::Instance().GetBrokenType();
}

void CacheVariable::UpdateVarType(bool validate) {
    VariableManager& manager = VariableManager::Instance();
    m_type = manager.MatchVarType(GetFeaturePacks());
    // The base method is named outright, because the override would call UpdateVarType again
    // without end. The broken type has no own pack, so the former name stays.
    if (const FeaturePackBase* const own = m_type->GetOwnFeaturePack()) Variable::SetVarTypeName(own->GetName());
    // Validate also refuses an empty name, and SetName doesn't lead back here, so a variable needs
    // its name before a CacheVariable is made of it.
    if (validate && manager.Validate(*this)) MarkBroken();
}

bool ReadAttributeNumber(const std::string& text, double* value) {
    try {
        *value = pemso::StringToFloat(pemso::NarrowString(text.c_str()), "C");
        return true;
    } catch (const pemso::exception::UnableToConvert&) {
        return false;
    }
}

std::string WriteAttributeNumber(double value) {
    pemso::NarrowString text;
    for (int32_t digits = 6;; digits++) {
        pemso::FloatToString(&text, "C", pemso::kGeneral, digits, value);
        double back;
        // Seventeen digits identify any double, which ends the loop; NaN never equals itself and
        // so leaves at once. 1234567 rounds to 1234570 at six digits and comes back unchanged at
        // seven.
        if (digits == 17 || std::isnan(value) || (ReadAttributeNumber(text.CStr(), &back) && back == value))
            return text.CStr();
    }
}

void CanonicalizeNumericAttributes(const std::vector<std::string>& keys, Variable* variable) {
    for (const std::string& key : keys) {
        const std::string* const text = variable->FindAttribute(key);
        double value;
        if (text && ReadAttributeNumber(*text, &value)) variable->SetDoubleAttribute(key, value);
    }
}

}  // namespace zd::variable
