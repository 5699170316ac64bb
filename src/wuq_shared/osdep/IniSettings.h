// Values of a settings file. A missing or unreadable file has none.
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

    // False, with the value unchanged, unless the key has a value of the type. An empty section is "Zuldan", an empty
    // key "Default".
    bool GetBool(const char* section, const char* key, bool* value) const;
    bool GetInt(const char* section, const char* key, uint32_t* value) const;

private:
    IniObject* m_ini;
};

}  // namespace zd::pemso::osdep
