/*
 * Checks that letter cases stay the usual ones while the text encoding of the user's locale is
 * kept. UseUsualCases sets this up once, and a KeptLetters object restores it at its end if
 * something in between changed the locale. These tests change the locale of the whole process.
 */
#include "mgcore/StringUtilsLocaleCache.h"

#include <gtest/gtest.h>

#include <cctype>
#include <clocale>
#include <cstdlib>
#include <optional>
#include <string>
#include <utility>

#include "LocaleFolder.h"
#include "UTF8Desktop.h"

namespace {

TEST(StringUtilsLocaleCacheTest, NamesAreFoundInAnyCaseOnTurkishDesktops) {
    LocaleFolder locales(LC_CTYPE);
    if (!locales.Use("tr_TR")) GTEST_SKIP() << "needs localedef and its sources";
    // Turkish pairs 'I' with a dotless small letter, so names compared through tolower would not
    // match.
    ASSERT_NE('i', tolower('I')) << "the locale's own cases";
    UseUsualCases();
    EXPECT_EQ('i', tolower('I'));
    EXPECT_EQ('I', toupper('i'));
    EXPECT_EQ(2, mblen("\xC5\x9F", 2)) << "texts keep their encoding";
    {
        const KeptLetters letters;
        ASSERT_TRUE(setlocale(LC_CTYPE, "tr_TR.UTF-8")) << "as libraries do that take the user's locale";
    }
    EXPECT_EQ('i', tolower('I'));

    setlocale(LC_CTYPE, "C");  // as in a service, whose host or library chooses its own locale
    UseUsualCases();
    // The setup ran in the "C" locale here, so a KeptLetters has nothing to enforce and must leave
    // this later choice alone.
    setlocale(LC_CTYPE, "tr_TR.UTF-8");
    { const KeptLetters letters; }
    EXPECT_STREQ("tr_TR.UTF-8", setlocale(LC_CTYPE, nullptr)) << "and keeps its encoding";
}

TEST(StringUtilsLocaleCacheTest, TextsKeepTheirEncodingWhereTheUsersLocaleIsntInstalled) {
    const std::string before = setlocale(LC_CTYPE, nullptr);
    // The name alone tells the encoding when the locale can't be loaded: both spellings of UTF-8
    // count, and a name without one gives no letters.
    for (const auto& [name, hasLetters] : {std::pair("xx_XX.UTF-8", true), {"xx_XX.utf8", true}, {"xx_XX", false}}) {
        setenv("LC_ALL", name, 1);
        setlocale(LC_CTYPE, "C");  // as the process begins, and stays
        UseUsualCases();
        EXPECT_EQ(hasLetters, UTF8Desktop::HasLetters()) << name;
    }
    setlocale(LC_CTYPE, before.c_str());
}

TEST(StringUtilsLocaleCacheTest, LettersSurviveTwoCarelessLibrariesAtOnce) {
    const UTF8Desktop desktop;
    std::optional<KeptLetters> first(std::in_place), second;
    setlocale(LC_CTYPE, "C");
    // This one begins when the locale is already spoiled and outlives the first, so going back to
    // what it found would bring "C" back at the end.
    second.emplace();
    first.reset();
    setlocale(LC_CTYPE, "C");
    second.reset();
    EXPECT_TRUE(desktop.HasLetters());
}

}  // namespace
