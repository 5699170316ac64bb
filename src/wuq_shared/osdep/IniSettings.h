// Reads values of a settings file. A missing or unreadable file counts as an empty one.
#pragma once
#include <cstdint>

struct IniObject;

namespace zd::pemso::osdep {

class IniSettings {
public:
    explicit IniSettings(const char* file);
    ~IniSettings();
    IniSettings(const IniSettings&) = delete;
    IniSettings& operator=(const IniSettings&) = delete;

    // Both return false, and leave the value unchanged, when the key has no value of that type. An empty section means
    // "Zuldan", an empty key "Default".
    bool GetBool(const char* section, const char* key, bool* value) const;
    bool GetInt(const char* section, const char* key, uint32_t* value) const;

private:
    IniObject* m_ini;
};

}  // namespace zd::pemso::osdep
