/*
 * Keeps one record of names and formats for the whole process, which starts as a copy of the
 * English one. Loading overwrites it piece by piece with what the C library has for the locale,
 * after FormatOfLibrary has put the formats into the codes of TimeFormat. That conversion reads
 * the record itself for "%x" and "%X", so the plain time and short date must be loaded before
 * formats that contain them. MatchLocaleName works on any list of names and leaves the record
 * alone.
 */
#include "QXManager/LocaleInfo.h"

#include <langinfo.h>

#include <algorithm>
#include <cstring>
#include <iterator>

#include "QXManager/TimeFormat.h"
#include "mgcore/StringUtils.h"

namespace {

const LocaleInfo& English() {
    static const LocaleInfo english = [] {
        LocaleInfo info;
        info.days = {"Sunday", "Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday"};
        info.months = {"January", "February", "March",     "April",   "May",      "June",
                       "July",    "August",   "September", "October", "November", "December"};
        for (const std::string& day : info.days) info.shortDays.push_back(day.substr(0, 3));
        for (const std::string& month : info.months) info.shortMonths.push_back(month.substr(0, 3));
        info.ampm = {"AM", "PM"};
        info.ampm24 = {"", ""};
        info.utcName = "UTC";
        info.formats[kLocaleTimeSeparator] = ":";
        info.formats[kLocaleTwelveHourTime] = "%I:%M:%S %p";
        info.formats[kLocaleDateAndTime] = "%H:%M:%S %m/%d/%Y";
        info.formats[kLocaleTime] = "%H:%M:%S";
        info.formats[kLocaleShortDate] = "%m/%d/%Y";
        info.formats[kLocaleAbbreviatedDate] = "%a, %b %d, %Y";
        info.formats[kLocaleLongDate] = "%A, %B %d, %Y";
        return info;
    }();
    return english;
}

LocaleInfo& Info() {
    static LocaleInfo info = English();
    return info;
}

// Names that a locale doesn't have stay English: most have no words for the halves of the day.
void Load(std::vector<std::string>& names, nl_item first) {
    // The English names already in the list set how many items are asked for, and the library
    // numbers its items consecutively.
    for (size_t i = 0; i < names.size(); i++) {
        const char* name = nl_langinfo(first + static_cast<nl_item>(i));
        // strspn skips the blanks, so an empty name or one of blanks alone ends at the null byte
        // and is not taken.
        if (name && name[std::strspn(name, " ")]) names[i] = name;
    }
}

// A format that TimeFormat can't handle is passed over, and the one in the record stays.
void LoadFormat(LocaleFormatCode code, nl_item item) {
    const std::string format = FormatOfLibrary(nl_langinfo(item));
    if (!format.empty() && TimeFormat(format).IsValid()) Info().formats[code] = format;
}

}  // namespace

std::string FormatOfLibrary(std::string_view format) {
    static constexpr struct {
        char code;
        const char* ours;
    } kOthers[] = {{'r', "%I:%M:%S %p"}, {'T', "%H:%M:%S"}, {'R', "%H:%M"}, {'F', "%Y-%m-%d"}, {'D', "%m/%d/%y"},
                   {'e', "%#d"},         {'k', "%#H"},      {'l', "%#I"},   {'P', "%p"}};
    std::string ours;
    for (size_t at = 0; at < format.size();) {
        // Skips the flags between the percent sign and its letter: in "%-d" the code is the 'd',
        // and the last branch below makes "%#d" of it. A percent sign with no letter behind it is
        // copied as text.
        const size_t code = format[at] == '%' ? format.find_first_not_of("-OE", at + 1) : std::string_view::npos;
        if (code == std::string_view::npos) {
            ours += format[at++];
            continue;
        }
        const auto* const other = std::find_if(std::begin(kOthers), std::end(kOthers),
                                               [&](const auto& one) { return one.code == format[code]; });
        if (other != std::end(kOthers))
            ours += other->ours;
        else if (format[code] == 'X')
            ours += Info().formats[kLocaleTime];
        else if (format[code] == 'x')
            ours += Info().formats[kLocaleShortDate];
        else if (format.substr(at, 3) == "%Ey")  // the year of the country's own calendar, in full
            ours += "%Y";
        else if (format[code] == 'z')  // the library's "+0100" is no time, as ours is: it would be read as another one
            ours.erase(ours.find_last_not_of(' ') + 1);
        else
            (ours += format[at + 1] == '-' ? "%#" : "%") += format[code];
        at = code + 1;
    }
    return ours;
}

const LocaleInfo& GetLocaleInfo() {
    return Info();
}
// Assigns to the same object, so references from GetLocaleInfo stay valid but show English
// afterwards.
void ResetLocaleInfo() {
    Info() = English();
}

// Asks for the locale that setlocale has set, so that must come first. Items which the locale
// lacks keep what the record held before.
void LoadLocaleInfo() {
    LocaleInfo& info = Info();
    Load(info.ampm, AM_STR);
    Load(info.shortMonths, ABMON_1);
    Load(info.months, MON_1);
    Load(info.shortDays, ABDAY_1);
    Load(info.days, DAY_1);
    LoadFormat(kLocaleTwelveHourTime, T_FMT_AMPM);
    LoadFormat(kLocaleTime, T_FMT);
    LoadFormat(kLocaleShortDate, D_FMT);
    LoadFormat(kLocaleDateAndTime, D_T_FMT);  // may consist of the others
}

// Answers how many bytes of the text are this name, in any letter case.
static size_t LengthOfName(std::string_view name, std::string_view text) {
    constexpr size_t kMostBytes = 4;  // of a letter
    std::wstring letters, written;
    SystemToWString(name, &letters);
    // No more of the text is converted than the name could need, however long the text is.
    SystemToWString(text.substr(0, kMostBytes * letters.size()), &written);
    written.resize(std::min(letters.size(), written.size()));
    std::string bytes;
    // Measures the text as written, not the name, since a letter's two cases can differ in bytes.
    // A text shorter than the name doesn't match and gives 0.
    if (!StdStringCaseCmp(letters, written)) WStringToStdString(written, &bytes);
    return bytes.size();
}
int32_t MatchLocaleName(const std::vector<std::string>& names, std::string_view* text) {
    // Japan's short months begin with a blank, which the blank of a format may have passed.
    const auto withoutBlanks = [](std::string_view t) {
        // With blanks alone the search finds nothing and answers npos; the minimum turns that into
        // the size, where substr gives an empty view instead of throwing.
        return t.substr(std::min(t.find_first_not_of(' '), t.size()));
    };
    const std::string_view rest = withoutBlanks(*text);
    int32_t found = -1;
    size_t length = 0;  // the longest name that fits: Vietnam's November begins with its October
    for (size_t i = 0; i < names.size(); i++) {
        const size_t its = LengthOfName(withoutBlanks(names[i]), rest);
        // A length of 0 means no match, so empty names, as in ampm24, are never found. Of equally
        // long matches the first one stays.
        if (its <= length) continue;
        found = static_cast<int32_t>(i);
        length = its;
    }
    // Without a match the text stays as it was, with its leading blanks.
    if (found >= 0) *text = rest.substr(length);
    return found;
}
