/*
 * Implements what settings of every type share: comparing, resetting, loading and saving through a
 * ConfigManager. The typed subclasses supply the pointers and the comparison of values. Load reads
 * the value or takes the default, as the validator's policy says, and may then have the result
 * checked.
 */
#include "mgcore/CfgData.h"

#include <cstring>
#include <string>

#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"

static bool SameName(const char* a, const char* b) {
    // Two null names are the same; a null one never matches a real one.
    return a && b ? !strcmp(a, b) : a == b;
}

bool CfgData::Equals(const CfgData& other, bool compareNames) const {
    // The type codes must be compared first, as ValueEquals casts the other pointer to its own
    // type.
    return TypeCode() == other.TypeCode() && (!compareNames || SameName(Name(), other.Name())) &&
           ValueEquals(other.ValuePtr());
}

int32_t CfgData::Differs(const CfgData& other, bool compareNames) const {
    return !Equals(other, compareNames);
}

bool CfgData::IsDefault() const {
    return DefaultPtr() && ValueEquals(DefaultPtr());
}

MgErr CfgData::ResetToDefault() {
    if (!DefaultPtr()) return kErrBadArg;
    SetValue(DefaultPtr());
    return kErrNone;
}

MgErr CfgData::Load(ConfigManager* manager, CfgDataValidator* validator, int32_t flags, int32_t id,
                    CfgSettings* settings) {
    DefaultCfgValidator none;
    if (!validator) validator = &none;
    if (!manager) manager = CfgGetConfigManager();
    const int32_t policy = validator->GetPolicy(id);

    MgErr result = kErrNone;
    MgErr status = kErrNoSetting;
    bool changed = false;  // the value isn't the one that was read
    if (policy == kCfgAlwaysUseDefault) {
        result = ResetToDefault();
        changed = true;
        if (result) {
            DbgMsg(kDWarn) << "cfgAlwaysUseDefaultValuePolicy cannot be used without providing a default value!";
        }
    } else if (Name()) {
        result = manager ? TryMgErr([&] { return manager->Read(TypeCode(), std::string(Name()), ValuePtr()); })
                         : MgErr{kErrGeneric};
        status = result;
        if (result) {
            const MgErr reset = DefaultPtr() ? ResetToDefault() : MgErr{kErrNone};
            // With a default, a missing setting counts as success. Other errors are still
            // returned, although the value is now the default.
            if (DefaultPtr() && result == kErrNoSetting) result = reset;
            changed = !reset;
        }
    }

    // A missing setting replaced by its default has cleared result, so kCfgValidateAfterFailure
    // skips it.
    const bool validate = policy == kCfgValidateAlways || policy == kCfgAlwaysUseDefault ||
                          (policy == kCfgValidateAfterFailure && result) ||
                          (policy == kCfgValidateWhatWasRead && !changed);
    if (!validate) return result;
    // The verdict replaces an earlier read error: an accepted value gives kErrNone.
    return validator->Validate(*this, status, flags, id, settings) ? ResetToDefault() : MgErr{kErrNone};
}

MgErr CfgData::Save(int32_t savePolicy, ConfigManager* manager) {
    if (!Name()) return kErrNone;
    if (savePolicy < kCfgDontSave || savePolicy > kCfgSaveNothing) return kErrBadArg;
    if (savePolicy == kCfgDontSave || (savePolicy == kCfgSaveUnlessNoDefault && !DefaultPtr())) return kErrNone;
    if (!manager) manager = CfgGetConfigManager();
    if (!manager) return kErrGeneric;
    // With a default of 4, kCfgSaveUnlessDefault writes a 5 but removes the entry for a 4. Without
    // a default IsDefault is false, so the value is written.
    const bool store = savePolicy == kCfgSaveAlways || (savePolicy != kCfgSaveNothing && !IsDefault());
    return TryMgErr([&] {
        const std::string name = Name();
        return store ? manager->Write(TypeCode(), name, ValuePtr(), false) : manager->Remove(TypeCode(), name, false);
    });
}
