// Stores the settings of a configuration manager: texts with names, in sections.
#pragma once
#include <map>
#include <string>
#include <vector>

#include "mgcore/ThMutex.h"

// The forms without a section use the store's own section. Any thread may call. The order of the virtual functions is
// fixed.
class ConfigOperationsInterface {
public:
    ConfigOperationsInterface() = default;
    virtual ~ConfigOperationsInterface() = default;
    ConfigOperationsInterface(const ConfigOperationsInterface&) = delete;
    ConfigOperationsInterface& operator=(const ConfigOperationsInterface&) = delete;

    virtual std::string GetSection() const = 0;
    virtual void SetSection(const std::string& name) = 0;
    virtual MgErr Read(const std::string& name, std::string* text);
    virtual MgErr Read(const std::string& section, const std::string& name, std::string* text) = 0;
    virtual MgErr Write(const std::string& name, const std::string& text);
    virtual MgErr Write(const std::string& section, const std::string& name, const std::string& text) = 0;
    virtual MgErr Remove(const std::string& name);
    virtual MgErr Remove(const std::string& section, const std::string& name) = 0;
    virtual bool Contains(const std::string& name);
    virtual bool Contains(const std::string& section, const std::string& name) = 0;
    virtual MgErr GetSectionNames(std::vector<std::string>* names) = 0;
    virtual MgErr GetKeyNames(std::vector<std::string>* names);
    virtual MgErr GetKeyNames(const std::string& section, std::vector<std::string>* names) = 0;
};

struct IniObject;

// An INI file. It is read again when it has changed. Reads check that at most once a second, as they do for a missing
// file; changes always check it, so that what others have written stays. Every change rewrites the file.
class ZDINIConfigOperations final : public ConfigOperationsInterface {
public:
    ZDINIConfigOperations(const std::string& filePath, const std::string& section);
    ~ZDINIConfigOperations() override;
    const std::string& FilePath() const { return m_filePath; }

    using ConfigOperationsInterface::Contains;
    using ConfigOperationsInterface::GetKeyNames;
    using ConfigOperationsInterface::Remove;
    using ConfigOperationsInterface::Write;
    std::string GetSection() const override;
    void SetSection(const std::string& name) override;
    MgErr Read(const std::string& name, std::string* text) override;
    MgErr Read(const std::string& section, const std::string& name, std::string* text) override;
    MgErr Write(const std::string& section, const std::string& name, const std::string& text) override;
    MgErr Remove(const std::string& section, const std::string& name) override;
    bool Contains(const std::string& section, const std::string& name) override;
    MgErr GetSectionNames(std::vector<std::string>* names) override;
    MgErr GetKeyNames(const std::string& section, std::vector<std::string>* names) override;

private:
    enum Freshness { kOfTheLastSecond, kOfNow };
    MgErr RefreshLocked(Freshness wanted);  // kErrNotFound: there is no file
    MgErr LoadLocked(Freshness wanted);
    MgErr ReadLocked(const std::string& section, const std::string& name, std::string* text);
    MgErr SaveLocked();

    ThMutex m_mutex = nullptr;  // guards the fields below
    std::string m_filePath;     // never changes
    std::string m_section;
    IniObject* m_ini;
    bool m_checked = false;    // the file has been checked, and is fine or has been missing for long
    uint32_t m_checkedMs = 0;  // the time of that check
    bool m_isMissing = false;  // the file is missing, and there are no settings
    uint32_t m_missingMs = 0;  // when it was first missed
    bool m_isSaved = true;     // false: the settings contain a change that could not be written to the file
};

// A map. A setting's key is its section, a full stop and its name, or the name alone without a section.
class MemoryMapConfigOperations final : public ConfigOperationsInterface {
public:
    MemoryMapConfigOperations();
    ~MemoryMapConfigOperations() override;

    using ConfigOperationsInterface::Contains;
    using ConfigOperationsInterface::GetKeyNames;
    using ConfigOperationsInterface::Remove;
    using ConfigOperationsInterface::Write;
    std::string GetSection() const override;
    void SetSection(const std::string& name) override;
    MgErr Read(const std::string& name, std::string* text) override;
    MgErr Read(const std::string& section, const std::string& name, std::string* text) override;
    MgErr Write(const std::string& section, const std::string& name, const std::string& text) override;
    MgErr Remove(const std::string& section, const std::string& name) override;
    bool Contains(const std::string& section, const std::string& name) override;
    // These append to the list. A section is listed once for each of its settings.
    MgErr GetSectionNames(std::vector<std::string>* names) override;
    MgErr GetKeyNames(const std::string& section, std::vector<std::string>* names) override;

private:
    MgErr ReadLocked(const std::string& section, const std::string& name, std::string* text) const;

    ThMutex m_mutex = nullptr;  // guards the fields below
    std::string m_section;
    std::map<std::string, std::string> m_texts;
};
