#include "mgcore/StringUtilsLocaleCache.h"

#include <gtest/gtest.h>

#include <cctype>
#include <cstdlib>

#include "LocaleFolder.h"

namespace {

TEST(StringUtilsLocaleCacheTest, NamesAreFoundInAnyCaseOnTurkishDesktops) {
    LocaleFolder locales(LC_CTYPE);
    if (!locales.Use("tr_TR")) GTEST_SKIP() << "needs localedef and its sources";
    ASSERT_NE('i', tolower('I')) << "the locale's own cases";
    UseUsualCases();
    EXPECT_EQ('i', tolower('I'));
    EXPECT_EQ('I', toupper('i'));
    EXPECT_EQ(2, mblen("\xC5\x9F", 2)) << "texts keep their encoding";
}

}  // namespace
