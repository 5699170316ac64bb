#include "QXManager/support.h"

#include <locale.h>
#include <strings.h>

#include <cstdio>
#include <cstdlib>
#include <string_view>

#include "QXManager/LocaleInfo.h"
#include "mgcore/FloatControls.h"
#include "mgcore/Random.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtilsLocaleCache.h"
#include "mgcore/Strings.h"
#include "qxrt/Application.h"

namespace {

bool gLocaleIsUTF8 = false;
bool gUseFontSets = false;

bool EndsWithNoCase(std::string_view text, std::string_view end) {
    return text.size() > end.size() && !strncasecmp(text.data() + text.size() - end.size(), end.data(), end.size());
}

// Switches this thread to the user's locale while it lives.
class UsersLocale {
public:
    UsersLocale() {
        // One by one: a variable may name a locale that isn't installed here.
        for (const int part : {LC_NUMERIC_MASK, LC_TIME_MASK})
            if (const locale_t locale = newlocale(part, "", m_locale)) m_locale = locale;
        if (m_locale) m_before = uselocale(m_locale);
    }
    ~UsersLocale() {
        if (!m_locale) return;
        uselocale(m_before);
        freelocale(m_locale);
    }
    UsersLocale(const UsersLocale&) = delete;
    UsersLocale& operator=(const UsersLocale&) = delete;

private:
    locale_t m_locale = nullptr;
    locale_t m_before = nullptr;
};

// Takes the user's locale. Inside a host only its characters are taken: the host decides about numbers, dates and
// sorting.
void InitLocale(bool disableUTF8) {
    setlocale(MGGetIsTopLevel(nullptr) ? LC_ALL : LC_CTYPE, "");
    const char* const current = setlocale(LC_CTYPE, nullptr);
    const std::string name = current ? current : "C";
    const char* const lang = getenv("LANG");
    gLocaleIsUTF8 = false;
    gUseFontSets = name != "C" && name != "POSIX";
    if (!gUseFontSets) {
        if (lang && std::string_view(lang) != "C")
            fprintf(
                stderr,
                "warning: unsupported locale; fonts may not display correctly\n(setlocale returned %s, for LANG=%s)\n",
                name.c_str(), lang);
        return;
    }
    const size_t suffix = EndsWithNoCase(name, ".UTF-8") ? 6 : EndsWithNoCase(name, ".UTF8") ? 5 : 0;
    const std::string plain = name.substr(0, name.size() - suffix);
    const bool leavesUTF8 = suffix && disableUTF8 && plain != "C" && plain != "POSIX";  // these know ASCII alone
    gLocaleIsUTF8 = suffix && !leavesUTF8;
    if (!leavesUTF8) return UseUsualCases();
    setlocale(LC_CTYPE, plain.c_str());
    if (lang) setenv("LANG", plain.c_str(), 1);
}

class SupportManager_Service final : public RefcountedServiceObject_T<SupportManager_Service> {
    const char* GetName() const override { return "SupportManager"; }
    MgErr Initialize() override {
        InitLocale(GetSetting("DisableUTF8") != 0);
        const UsersLocale users;
        const char point = *localeconv()->decimal_point;
        SetDecimalPointChar(GetSetting("useLocaleDecimalPt") && point ? point : '.');
        const bool isHosted = !MGGetIsTopLevel(nullptr);
        // Numbers in files and between libraries have a point, whatever people see.
        if (!isHosted) setlocale(LC_NUMERIC, "C");

        // Tells libraries for numbers, which load later, to start no threads beside the engine's own. Settings of a
        // host stay.
        setenv("OMP_NUM_THREADS", "1", !isHosted);
        setenv("KMP_DUPLICATE_LIB_OK", "TRUE", !isHosted);
        setenv("MKL_SERIAL", "YES", !isHosted);
        ResetFloatControls();
        LoadLocaleInfo();
        return RandomGenSeed();
    }
    MgErr Uninitialize() override {
        ResetLocaleInfo();
        return RandomGenShutdown();
    }
};

}  // namespace

IServiceObject* GetSupportManagerService() {
    return SupportManager_Service::Instance();
}

bool IsLocaleUTF8() {
    return gLocaleIsUTF8;
}
void LeaveUTF8Locale() {
    InitLocale(true);
    if (MGGetIsTopLevel(nullptr)) setlocale(LC_NUMERIC, "C");
}
bool UsesFontSets() {
    return gUseFontSets;
}

void GetUserNamePStr(PStr name) {
    const char* user = getenv("USER");
    if (!user) user = getenv("LOGNAME");
    CToPStr(user ? user : "", name);
}
