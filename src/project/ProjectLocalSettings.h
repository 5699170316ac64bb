// Settings of a project that belong to one machine and user: in an INI file beside the project's own, which is written
// when the project closes.
//
//     [section]
//     item[Integer] = 3
//
// An item has one value, of one type. For the UI thread.
#pragma once
#include "mgcore/PathRef.h"

struct IniObject;

class ProjectLocalSettings {
public:
    explicit ProjectLocalSettings(const PathRef& file);  // not-a-path: nothing is stored
    ~ProjectLocalSettings();
    ProjectLocalSettings(const ProjectLocalSettings&) = delete;
    ProjectLocalSettings& operator=(const ProjectLocalSettings&) = delete;

    void SetInteger(const std::string& section, const std::string& item, int32_t value);
    void SetString(const std::string& section, const std::string& item, const std::string& value);
    void SetPath(const std::string& section, const std::string& item, const PathRef& value);
    void SetBoolean(const std::string& section, const std::string& item, bool value);
    // False when the item has no value of this type; *value is then unchanged.
    bool GetInteger(const std::string& section, const std::string& item, int32_t* value) const;
    bool GetString(const std::string& section, const std::string& item, std::string* value) const;
    bool GetPath(const std::string& section, const std::string& item, PathRef* value) const;
    bool GetBoolean(const std::string& section, const std::string& item, bool* value) const;
    void RemoveItem(const std::string& section, const std::string& item);
    void RemoveSection(const std::string& section);
    bool HasItem(const std::string& section, const std::string& item) const;
    bool HasSection(const std::string& section) const;

    void Save(const PathRef& file);  // later saves go to this file, too

private:
    void SetText(const std::string& section, const std::string& item, const char* type, const std::string& value);

    IniObject* const m_store;
    PathRef m_file;
    bool m_isModified = false;
    bool m_isUnreadable = false;  // the file exists but can't be read: it is never overwritten
};
