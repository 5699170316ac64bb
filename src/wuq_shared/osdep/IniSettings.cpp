/*
 * Loads a settings file into an IniObject once, and answers typed queries from it through one
 * helper that fills in default names.
 */
#include "wuq_shared/osdep/IniSettings.h"

#include "inifile/IniFile.h"

namespace zd::pemso::osdep {

IniSettings::IniSettings(const char* file) : m_ini(IniNew(0)) {
    if (m_ini) IniLoadFile(m_ini, file);
}

IniSettings::~IniSettings() {
    IniFree(m_ini);
}

// Takes the typed getter as a parameter. Without an object it gives 0, which the callers treat as
// not found.
static int32_t Get(int32_t (*get)(IniObject*, const char*, const char*, int32_t*), IniObject* ini, const char* section,
                   const char* key, int32_t* value) {
    return ini ? get(ini, *section ? section : "Zuldan", *key ? key : "Default", value) : 0;
}

bool IniSettings::GetBool(const char* section, const char* key, bool* value) const {
    int32_t found;
    if (Get(IniGetBool, m_ini, section, key, &found) != 1) return false;
    *value = found != 0;
    return true;
}

bool IniSettings::GetInt(const char* section, const char* key, uint32_t* value) const {
    // Stays unset unless the getter returns 1, so it is read only after that test.
    int32_t found;
    if (Get(IniGetInt, m_ini, section, key, &found) != 1) return false;
    *value = static_cast<uint32_t>(found);
    return true;
}

}  // namespace zd::pemso::osdep
