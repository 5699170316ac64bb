// Locales that a test makes for itself. The process has its own one again when the folder goes.
#pragma once
#include <clocale>
#include <cstdlib>
#include <string>

#include "TempFolder.h"

class LocaleFolder {
public:
    explicit LocaleFolder(int category) : m_category(category), m_before(setlocale(category, nullptr)) {
        setenv("LOCPATH", m_folder.Path().c_str(), 1);
    }
    ~LocaleFolder() {
        unsetenv("LOCPATH");
        setlocale(m_category, m_before.c_str());
    }
    LocaleFolder(const LocaleFolder&) = delete;

    // False: localedef isn't here, or has no sources.
    bool Use(const std::string& language, const std::string& encoding = "UTF-8") {
        const std::string name = language + "." + encoding, made = m_folder / name;
        return !system(("localedef -i " + language + " -f " + encoding + " '" + made + "' > /dev/null 2>&1").c_str()) &&
               setlocale(m_category, name.c_str());
    }

private:
    const int m_category;
    const std::string m_before;
    const TempFolder m_folder;
};
