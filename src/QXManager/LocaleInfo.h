// The words and formats in which people of the process's locale write dates and times. English until they are loaded.
#pragma once
#include <ctime>
#include <string>
#include <string_view>
#include <vector>

#include "mgcore/MgTypes.h"

enum LocaleFormatCode : int32_t {
    kLocaleTimeSeparator = 0,
    kLocaleDateAndTime = 2,
    kLocaleTime = 3,
    kLocaleShortDate = 4,
    kLocaleAbbreviatedDate = 5,
    kLocaleLongDate = 6,
};

struct LocaleInfo {
    std::vector<std::string> days, shortDays;      // from Sunday
    std::vector<std::string> months, shortMonths;  // from January
    std::vector<std::string> ampm, ampm24;         // the second ones follow an hour of the 24-hour clock
    std::string utcName;
    std::string formats[7];  // by LocaleFormatCode
};
const LocaleInfo& GetLocaleInfo();
void LoadLocaleInfo();   // from the C library's locale, while the engine starts
void ResetLocaleInfo();  // to English
// As strftime, in the language that was loaded: that of the process may be its host's.
size_t FormatForUser(char* text, size_t size, const char* format, const tm& fields);
// What the C library writes by codes of its own, as "%T", in those of TimeFormat.
std::string FormatOfLibrary(std::string_view format);

// The longest name with which the text begins, in any letter case: its index, and the text moves behind it; or -1.
int32_t MatchLocaleName(const std::vector<std::string>& names, std::string_view* text);
