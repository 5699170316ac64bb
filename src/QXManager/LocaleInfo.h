// Names and formats for dates and times in the language of the process's locale. English until they are loaded.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "mgcore/MgTypes.h"

enum LocaleFormatCode : int32_t {
    kLocaleTimeSeparator = 0,
    kLocaleTwelveHourTime = 1,
    kLocaleDateAndTime = 2,
    kLocaleTime = 3,
    kLocaleShortDate = 4,
    kLocaleAbbreviatedDate = 5,
    kLocaleLongDate = 6,
};

struct LocaleInfo {
    std::vector<std::string> days, shortDays;      // from Sunday on
    std::vector<std::string> months, shortMonths;  // from January on
    std::vector<std::string> ampm, ampm24;         // ampm24 is for hours of the 24-hour clock
    std::string utcName;
    std::string formats[7];  // the index is a LocaleFormatCode
};
const LocaleInfo& GetLocaleInfo();
void LoadLocaleInfo();   // reads the C library's locale; call it while the engine starts
void ResetLocaleInfo();  // goes back to English
// Replaces the C library's codes for whole dates and times, such as "%T", by codes of TimeFormat.
std::string FormatOfLibrary(std::string_view format);

// Finds the longest name with which the text begins, in any letter case and behind blanks. Answers its index and moves
// the text behind it; or -1.
int32_t MatchLocaleName(const std::vector<std::string>& names, std::string_view* text);
