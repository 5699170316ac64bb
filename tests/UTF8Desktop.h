// Texts are UTF-8 while it lives, as on most desktops. It tells whether a library has left this thread as it was.
#pragma once
#include <cfenv>
#include <clocale>
#include <cstdlib>
#include <string>

#include "mgcore/StringUtilsLocaleCache.h"

class UTF8Desktop {
public:
    UTF8Desktop() : m_before(setlocale(LC_CTYPE, nullptr)) { Choose("C.UTF-8"); }
    ~UTF8Desktop() {
        std::fesetround(FE_TONEAREST);
        Choose(m_before.c_str());
    }
    UTF8Desktop(const UTF8Desktop&) = delete;
    UTF8Desktop& operator=(const UTF8Desktop&) = delete;

    static bool HasLetters() { return mblen("\xC3\xBC", 2) == 2; }
    static bool Rounds() { return std::fegetround() == FE_TONEAREST; }

private:
    static void Choose(const char* locale) {
        setlocale(LC_CTYPE, locale);
        UseUsualCases();
    }
    const std::string m_before;
};
