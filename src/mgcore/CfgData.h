// One setting as a declared datum: a value of a type, its name in the configuration, and mostly a default.
//
//     CfgData_T<int32_t, FourCC("I32 ")> m_scale{"printScale", 4};
//
// CfgSettings.h groups them.
#pragma once
#include "mgcore/MgTypes.h"

class CfgData;
class CfgSettings;
class ConfigManager;

enum CfgLoadPolicy : int32_t {
    kCfgValidateAfterFailure = 0,
    kCfgValidateAlways = 1,
    kCfgValidateWhatWasRead = 2,
    kCfgAlwaysUseDefault = 3,  // the value is not read, but validated
    kCfgNeverValidate = 4,
};

enum CfgSavePolicy : int32_t {
    kCfgDontSave = 0,
    kCfgSaveUnlessDefault = 1,    // a value that is the default is removed
    kCfgSaveUnlessNoDefault = 2,  // the same, but leaves data without a default alone
    kCfgSaveAlways = 3,
    kCfgSaveNothing = 4,  // removes the setting
};

// Checks values that were read. The order of the virtual functions is fixed, here and below.
class CfgDataValidator {
public:
    virtual ~CfgDataValidator() = default;
    virtual int32_t GetPolicy(int32_t id) const = 0;
    // Whether the default must replace the value. status is the result of reading it, 20 when it was not read.
    virtual int32_t Validate(CfgData& data, MgErr status, int32_t flags, int32_t id, CfgSettings* settings) = 0;
};

class DefaultCfgValidator final : public CfgDataValidator {
public:
    int32_t GetPolicy(int32_t) const override { return kCfgNeverValidate; }
    int32_t Validate(CfgData&, MgErr, int32_t, int32_t, CfgSettings*) override { return 0; }
};

class CfgData {
public:
    CfgData() = default;
    CfgData(const CfgData&) = delete;
    CfgData& operator=(const CfgData&) = delete;

    virtual void* ValuePtr() = 0;
    virtual const void* ValuePtr() const = 0;
    virtual void* DefaultPtr() = 0;  // null without a default
    virtual const void* DefaultPtr() const = 0;
    virtual uint32_t TypeCode() const = 0;
    virtual const char* Name() const = 0;  // null: the datum is neither read nor saved
    virtual bool Equals(const CfgData& other, bool compareNames) const;
    virtual bool IsDefault() const;
    virtual void CopyFrom(const CfgData& other) = 0;  // copies the value; other must have the same type
    virtual int32_t Differs(const CfgData& other, bool compareNames) const;
    virtual MgErr ResetToDefault();  // kErrBadArg without a default
    // A setting that is missing gives the default. Null stands for the process's manager and for no validator.
    virtual MgErr Load(ConfigManager* manager, CfgDataValidator* validator, int32_t flags, int32_t id,
                       CfgSettings* settings);
    virtual MgErr Finish() { return kErrNone; }
    virtual MgErr Save(int32_t savePolicy, ConfigManager* manager);
    virtual ~CfgData() = default;
    virtual void SetValue(const void* value) = 0;
    virtual bool ValueEquals(const void* value) const = 0;
};

template <class T, uint32_t code>
class CfgDataNoDefault_T : public CfgData {
public:
    explicit CfgDataNoDefault_T(const char* name, const T& value = T()) : m_name(name), m_value(value) {}
    const T& Value() const { return m_value; }

    void* ValuePtr() override { return &m_value; }
    const void* ValuePtr() const override { return &m_value; }
    void* DefaultPtr() override { return nullptr; }
    const void* DefaultPtr() const override { return nullptr; }
    uint32_t TypeCode() const override { return code; }
    const char* Name() const override { return m_name; }
    void CopyFrom(const CfgData& other) override {
        if (other.TypeCode() == code) SetValue(other.ValuePtr());
    }
    void SetValue(const void* value) override { m_value = *static_cast<const T*>(value); }
    bool ValueEquals(const void* value) const override { return m_value == *static_cast<const T*>(value); }

private:
    const char* m_name;  // must outlive the object
    T m_value;
};

template <class T, uint32_t code>
class CfgData_T : public CfgDataNoDefault_T<T, code> {
public:
    CfgData_T(const char* name, const T& value) : CfgDataNoDefault_T<T, code>(name, value), m_default(value) {}
    void* DefaultPtr() override { return &m_default; }
    const void* DefaultPtr() const override { return &m_default; }

private:
    T m_default;
};
