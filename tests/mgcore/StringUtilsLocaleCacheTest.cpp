#include "mgcore/StringUtilsLocaleCache.h"

#include <gtest/gtest.h>

#include <cctype>
#include <clocale>
#include <cstdlib>

#include "TempFolder.h"

namespace {

// With the locales that the test makes.
struct LocaleFolder {
    LocaleFolder() { setenv("LOCPATH", folder.Path().c_str(), 1); }
    ~LocaleFolder() {
        unsetenv("LOCPATH");
        setlocale(LC_CTYPE, "C");
    }
    const TempFolder folder;
};

TEST(StringUtilsLocaleCacheTest, NamesAreFoundInAnyCaseOnTurkishDesktops) {
    const LocaleFolder locales;
    const std::string made = locales.folder / "tr_TR.UTF-8";
    if (system(("localedef -i tr_TR -f UTF-8 '" + made + "' > /dev/null 2>&1").c_str()) ||
        !setlocale(LC_CTYPE, "tr_TR.UTF-8"))
        GTEST_SKIP() << "needs localedef and its sources";
    ASSERT_NE('i', tolower('I')) << "the locale's own cases";
    UseUsualCases();
    EXPECT_EQ('i', tolower('I'));
    EXPECT_EQ('I', toupper('i'));
    EXPECT_EQ(2, mblen("\xC5\x9F", 2)) << "texts keep their encoding";
}

}  // namespace
