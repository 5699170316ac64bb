// The settings of a context that are stored with an item of a project, such as its machine, and saved with it.
#pragma once
#include "libraries/ProjectDataItem.h"
#include "mgcore/ConfigManager.h"

class CProjectCfgAccess final : public ConfigManager {
public:
    explicit CProjectCfgAccess(CProjectDataItem::Ref element);

    // kErrNoSetting: the setting is missing; kErrBadSettingText: it contains a text that is too long; kErrBadArg:
    // settings of this type can't be kept here.
    MgErr Read(uint32_t type, ConstPStr name, void* value) override;
    MgErr Read(uint32_t type, const std::string& name, void* value) override;
    MgErr Write(uint32_t type, ConstPStr name, const void* value, bool memoryOnly) override;
    MgErr Write(uint32_t type, const std::string& name, const void* value, bool memoryOnly) override;
    MgErr Remove(uint32_t type, ConstPStr name, bool memoryOnly) override;
    MgErr Remove(uint32_t type, const std::string& name, bool memoryOnly) override;

private:
    const CProjectDataItem::Ref m_element;
};
