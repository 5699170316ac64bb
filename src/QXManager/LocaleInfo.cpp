#include "QXManager/LocaleInfo.h"

#include <langinfo.h>
#include <locale.h>
#include <strings.h>

#include <algorithm>
#include <iterator>
#include <utility>

#include "QXManager/TimeFormat.h"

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

locale_t gLoaded;

void Load(std::vector<std::string>& names, nl_item first) {
    for (size_t i = 0; i < names.size(); i++) {
        const char* name = nl_langinfo(first + static_cast<nl_item>(i));
        if (name && *name) names[i] = name;
    }
}

void LoadFormat(LocaleFormatCode code, nl_item item) {
    const std::string format = FormatOfLibrary(nl_langinfo(item));
    if (!format.empty() && TimeFormat(format).IsValid()) Info().formats[code] = format;
}

}  // namespace

std::string FormatOfLibrary(std::string_view format) {
    static constexpr struct {
        char code;
        const char* ours;
    } kOthers[] = {{'r', "%I:%M:%S %p"}, {'T', "%H:%M:%S"}, {'R', "%H:%M"}, {'F', "%Y-%m-%d"},
                   {'D', "%m/%d/%y"},    {'e', "%#d"},      {'k', "%#H"},   {'l', "%#I"}};
    std::string ours;
    for (size_t at = 0; at < format.size();) {
        const size_t code = format[at] == '%' ? format.find_first_not_of("-O", at + 1) : std::string_view::npos;
        if (code == std::string_view::npos) {
            ours += format[at++];
            continue;
        }
        const auto* const other = std::find_if(std::begin(kOthers), std::end(kOthers),
                                               [&](const auto& one) { return one.code == format[code]; });
        if (other != std::end(kOthers))
            ours += other->ours;
        else
            (ours += format[at + 1] == '-' ? "%#" : "%") += format[code];
        at = code + 1;
    }
    return ours;
}

const LocaleInfo& GetLocaleInfo() {
    return Info();
}
void ResetLocaleInfo() {
    Info() = English();
    if (gLoaded) freelocale(std::exchange(gLoaded, nullptr));
}
size_t FormatForUser(char* text, size_t size, const char* format, const tm& fields) {
    return gLoaded ? strftime_l(text, size, format, &fields, gLoaded) : strftime(text, size, format, &fields);
}

void LoadLocaleInfo() {
    if (!gLoaded) gLoaded = newlocale(LC_ALL_MASK, "", nullptr);
    LocaleInfo& info = Info();
    info.ampm = {nl_langinfo(AM_STR), nl_langinfo(PM_STR)};
    Load(info.shortMonths, ABMON_1);
    Load(info.months, MON_1);
    Load(info.shortDays, ABDAY_1);
    Load(info.days, DAY_1);
    LoadFormat(kLocaleTime, T_FMT);
    LoadFormat(kLocaleShortDate, D_FMT);
    LoadFormat(kLocaleDateAndTime, D_T_FMT);
}

int32_t MatchLocaleName(const std::vector<std::string>& names, std::string_view* text) {
    int32_t found = -1;
    size_t length = 0;  // the longest name that fits: Vietnam's November begins with its October
    for (size_t i = 0; i < names.size(); i++) {
        const std::string& name = names[i];
        if (name.size() <= length || name.size() > text->size()) continue;
        if (strncasecmp(name.data(), text->data(), name.size())) continue;
        found = static_cast<int32_t>(i);
        length = name.size();
    }
    text->remove_prefix(length);
    return found;
}
