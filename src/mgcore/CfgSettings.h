// Settings that belong together and are loaded and saved as a group. What is loaded is listed in a process-wide
// registry.
//
//     class PrintData final : public CfgSettingsData { ... the data, and which id each has ... };
//     CfgSettings_T<PrintData> settings("Print");
//     settings.Load(nullptr, nullptr, 0);
#pragma once
#include "mgcore/CfgData.h"

// The data of a group, with ids from 0. The order of the virtual functions is fixed, here and below.
class CfgSettingsData {
public:
    virtual ~CfgSettingsData() = default;
    virtual int32_t Count() const = 0;
    virtual CfgData* GetCfgData(int32_t id) = 0;  // null when there is none
};

// A null manager stands for the process's. Each operation handles all data and answers the first error.
class CfgSettings {
public:
    CfgSettings() = default;
    CfgSettings(const CfgSettings&) = delete;
    CfgSettings& operator=(const CfgSettings&) = delete;

    virtual const char* Name() const = 0;
    virtual int32_t Count() const = 0;
    virtual CfgData* Item(int32_t index) = 0;
    virtual CfgSettingsData* Data() = 0;
    virtual MgErr Load(ConfigManager* manager, CfgDataValidator* validator, int32_t flags);  // -1 ends it at once
    virtual MgErr Unload(int32_t savePolicy, ConfigManager* manager);
    virtual MgErr Save(ConfigManager* manager, int32_t savePolicy);
    virtual MgErr SaveItem(int32_t index, ConfigManager* manager, int32_t savePolicy);
    virtual ~CfgSettings() = default;
};

template <class SettingsData, class Validator = DefaultCfgValidator>
class CfgSettings_T : public CfgSettings {
public:
    explicit CfgSettings_T(const char* name) : m_name(name) {}
    ~CfgSettings_T() override { CfgSettings_T::Unload(kCfgDontSave, nullptr); }

    const char* Name() const override { return m_name; }
    int32_t Count() const override { return m_data ? m_data->Count() : 0; }
    CfgData* Item(int32_t index) override { return m_data ? m_data->GetCfgData(index) : nullptr; }
    SettingsData* Data() override { return m_data; }  // null while the settings are not loaded
    MgErr Load(ConfigManager* manager, CfgDataValidator* validator, int32_t flags) override {
        if (!m_data) m_data = new SettingsData;
        return CfgSettings::Load(manager, validator ? validator : &m_validator, flags);
    }
    MgErr Unload(int32_t savePolicy, ConfigManager* manager) override {
        const MgErr err = CfgSettings::Unload(savePolicy, manager);
        delete m_data;
        m_data = nullptr;
        return err;
    }

private:
    const char* m_name;  // must outlive the object
    SettingsData* m_data = nullptr;
    Validator m_validator;
};

// Lists all groups of settings that are loaded. Any thread may use it.
class CfgSettingsRegistry {
public:
    static CfgSettingsRegistry& Instance();
    CfgSettingsRegistry();
    virtual ~CfgSettingsRegistry();
    CfgSettingsRegistry(const CfgSettingsRegistry&) = delete;
    CfgSettingsRegistry& operator=(const CfgSettingsRegistry&) = delete;

    virtual void Clear();
    virtual bool Add(CfgSettings* settings);         // false when the group is listed already
    virtual uint32_t Remove(CfgSettings* settings);  // answers how many were removed
    virtual uint32_t Count() const;

private:
    struct State;
    State* m_state;
};
