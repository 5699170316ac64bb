#include "mgcore/StringUtilsLocaleCache.h"

#include <langinfo.h>

#include <atomic>
#include <cctype>
#include <clocale>
#include <cstdlib>
#include <cstring>

#include "mgcore/ServiceRegistry.h"

static constexpr CaseTables TablesOfCLocale() {
    CaseTables tables{};
    for (int i = 0; i < 256; i++) {
        tables.lower[i] = static_cast<uint8_t>(i >= 'A' && i <= 'Z' ? i + 'a' - 'A' : i);
        tables.upper[i] = static_cast<uint8_t>(i >= 'a' && i <= 'z' ? i + 'A' - 'a' : i);
    }
    return tables;
}
constinit CaseTables gCaseTables = TablesOfCLocale();

namespace {
class StringUtilsLocaleCache_Service final : public RefcountedServiceObject_T<StringUtilsLocaleCache_Service> {
    const char* GetName() const override { return "StringUtilsLocaleCache"; }
    MgErr Initialize() override {
        for (int i = 128; i < 256; i++) {  // the lower half is the same in every locale
            gCaseTables.lower[i] = static_cast<uint8_t>(tolower(static_cast<int8_t>(i)));
            gCaseTables.upper[i] = static_cast<uint8_t>(toupper(static_cast<int8_t>(i)));
        }
        return kErrNone;
    }
};
}  // namespace

static char gLetters[64];  // the locale that UseUsualCases has left active

// Whether the user's locale has UTF-8, but isn't installed here: "ssh" brings the variables of another machine along.
static bool LacksUTF8Locale() {
    const char* name = nullptr;
    for (const char* const variable : {"LC_ALL", "LC_CTYPE", "LANG"})
        if (!name || !*name) name = getenv(variable);
    return name && strcasestr(name, "UTF") && !strcmp(setlocale(LC_CTYPE, nullptr), "C");
}

void UseUsualCases() {
    const bool hasSpecialCases = tolower('I') != 'i' && !strcmp(nl_langinfo(CODESET), "UTF-8");
    if (hasSpecialCases || LacksUTF8Locale()) setlocale(LC_CTYPE, "C.UTF-8");
    const char* const now = setlocale(LC_CTYPE, nullptr);
    if (now && strlen(now) < sizeof gLetters) strcpy(gLetters, now);
}

// The calls that restore the locale. One that begins while another has switched it has to restore it as well: it may
// switch it again, and end last.
static std::atomic<int32_t> gWideCalls;

KeptLetters::KeptLetters() : m_areWide(gWideCalls || MB_CUR_MAX > 1) {
    gWideCalls += m_areWide;
}
KeptLetters::~KeptLetters() {
    const bool hasSpecialCases = tolower('I') != 'i' && !strcmp(gLetters, "C.UTF-8");
    if (m_areWide && (MB_CUR_MAX == 1 || hasSpecialCases)) setlocale(LC_CTYPE, gLetters);
    gWideCalls -= m_areWide;
}

IServiceObject* GetStringUtilsLocaleCacheService() { return StringUtilsLocaleCache_Service::Instance(); }
