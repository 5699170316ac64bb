#include "QXManager/TimeManager.h"

#include <algorithm>
#include <atomic>
#include <climits>
#include <cmath>

#include "QXManager/LocaleInfo.h"
#include "QXManager/TimeFormat.h"
#include "mgcore/ATime128.h"

namespace {

constexpr int64_t kDay = 86400, kFromDayZero = 208783958400;  // the seconds from Julian day 0 to 1904
constexpr int64_t kUnixEpoch = 2082844800;                    // seconds from 1904 to 1970
constexpr int64_t kLatest = int64_t{INT_MAX} * 365 * kDay;    // the latest year that fits in the fields

// The Julian day of a date in the Gregorian calendar; 0 for an impossible date.
int64_t JulianDay(int64_t year, int64_t month, int64_t day) {
    if (month < 1 || month > 12 || day < 1) return 0;
    const int64_t y = month > 2 ? year + 4800 : year + 4799, m = month > 2 ? month - 3 : month + 9;
    return y / 100 * 146097 / 4 + day - 32045 + y % 100 * 1461 / 4 + (153 * m + 2) / 5;
}

bool IsLeapYear(int64_t year) {
    return year % 4 == 0 && (year % 100 != 0 || year % 400 == 0);
}

MgErr BreakDownUTC(int64_t seconds, tm* fields) {
    if (seconds < -kFromDayZero || seconds > kLatest) return kErrBadArg;
    const int64_t sinceDayZero = seconds + kFromDayZero;
    const int64_t julian = sinceDayZero / kDay;
    const int64_t a = 4 * julian + 128179, century = a / 146097, b = (a % 146097) | 3, c = b % 1461 / 4 * 5 + 2;
    int64_t month = c / 153 + 3, year = 100 * century + b / 1461 - 4800;
    if (month > 12) month -= 12, year++;
    const int64_t day = c % 153 / 5 + 1;
    if (JulianDay(year, month, day) != julian) return kErrBadArg;
    *fields = {};
    fields->tm_sec = static_cast<int>(sinceDayZero % 60);
    fields->tm_min = static_cast<int>(sinceDayZero / 60 % 60);
    fields->tm_hour = static_cast<int>(sinceDayZero / 3600 % 24);
    fields->tm_mday = static_cast<int>(day);
    fields->tm_mon = static_cast<int>(month - 1);
    fields->tm_year = static_cast<int>(year - 1900);
    fields->tm_wday = static_cast<int>((julian + 1) % 7);
    fields->tm_yday = static_cast<int>(julian - JulianDay(year, 1, 1));
    return kErrNone;
}

int64_t SecondsOf(const tm& fields) {  // fields: in UTC
    const int64_t julian = JulianDay(fields.tm_year + int64_t{1900}, fields.tm_mon + 1, fields.tm_mday);
    return fields.tm_sec + 60 * (fields.tm_min + int64_t{60} * fields.tm_hour) + kDay * julian - kFromDayZero;
}

// Chooses a year with known rules for a year before 1904, for which the C library has none: one with the same weekdays
// and the same place in the row of leap years. Later years are left to the library, since places have changed their
// rules and even their zone.
int MappedYear(int64_t year) {
    static constexpr int16_t kYears[7][4] = {
        {2006, 2017, 1995, 2012}, {2018, 2001, 2007, 1996}, {2002, 2013, 1991, 2008}, {2014, 1997, 2003, 1992},
        {1998, 2009, 2015, 2004}, {2010, 1993, 1999, 2016}, {1994, 2005, 2011, 2000},
    };
    const int place = IsLeapYear(year) ? 3 : IsLeapYear(year - 1) ? 1 : IsLeapYear(year + 1) ? 2 : 0;
    const int64_t weekday = (JulianDay(year, 1, 1) + 1) % 7;
    return kYears[weekday < 0 ? weekday + 7 : weekday][place];  // days before the first one count, too
}

// Notices when the user chooses another time zone while programs run. mktime always looks for it, localtime_r never
// does: a time that was shown would come back as another one. This costs a system call, so it isn't done each time.
void NoticeOtherZone() {
    static std::atomic<int64_t> looked{-1};
    const int64_t now = MonotonicMs() / 128;
    if (looked.load(std::memory_order_relaxed) != now && looked.exchange(now, std::memory_order_relaxed) != now)
        tzset();
}

MgErr BreakDownLocal(int64_t seconds, tm* fields) {
    int64_t moved = 0;
    if (seconds > kLatest) return kErrBadArg;
    if (seconds < 0) {
        if (const MgErr err = BreakDownUTC(seconds, fields)) return err;
        const int year = fields->tm_year + 1900;
        moved = year - MappedYear(year);
        fields->tm_year -= static_cast<int>(moved);
        seconds = SecondsOf(*fields);
    }
    const time_t time = seconds - kUnixEpoch;
    NoticeOtherZone();
    if (!localtime_r(&time, fields)) return kErrBadArg;
    fields->tm_year += static_cast<int>(moved);
    return kErrNone;
}

DateRec ShortDate(const tm& fields) {
    return {fields.tm_sec,         fields.tm_min,      fields.tm_hour,     fields.tm_mday, fields.tm_mon + 1,
            fields.tm_year + 1900, fields.tm_wday + 1, fields.tm_yday + 1, fields.tm_isdst};
}
tm FieldsOf(const DateRec& date) {
    tm fields = {};
    fields.tm_sec = date.second;
    fields.tm_min = date.minute;
    fields.tm_hour = date.hour;
    fields.tm_mday = date.day;
    fields.tm_mon = date.month - 1;
    fields.tm_year = date.year - 1900;
    fields.tm_isdst = date.isDST;
    return fields;
}

int64_t OffsetAt(time_t time) {  // local time minus universal time, in seconds
    tm fields = {};
    localtime_r(&time, &fields);
    return fields.tm_gmtoff;
}

// False: the system knows no such time. The result can't tell, since -1 is a valid time, the last second before 1970.
// When clocks go back, an hour comes twice, and mktime takes the one or the other by its last answer. Here it's the
// second, unless the fields were those of a time with the offset of the first. Seconds beyond a minute pass from there.
bool MakeTime(tm* fields, time_t* seconds) {
    const bool isOpen = fields->tm_isdst < 0;
    const int64_t known = fields->tm_gmtoff;
    const int more = fields->tm_sec < 0 || fields->tm_sec > 59 ? fields->tm_sec : 0;
    fields->tm_sec -= more;
    fields->tm_wday = -1;  // a marker: only a success changes it
    *seconds = mktime(fields);
    if (isOpen && fields->tm_gmtoff != known) {
        const time_t shown = *seconds + fields->tm_gmtoff;
        const int64_t next = OffsetAt(*seconds + kDay);
        if (known > next && OffsetAt(shown - known) == known)
            *seconds = shown - known;
        else if (next != fields->tm_gmtoff && OffsetAt(shown - next) == next)
            *seconds = shown - next;
    }
    *seconds += more;
    return fields->tm_wday >= 0;
}

ShortTimeText LocalText(uint32_t seconds, const std::string& format) {
    std::string text;
    AbsTimeToText(format, {0, seconds}, 0, false, '.', &text);
    ShortTimeText made = {};
    if (text.size() < sizeof made.text) text.copy(made.text, text.size());
    return made;
}

const std::string& TimeWithSeconds() {
    return GetLocaleInfo().formats[kLocaleTwelveHourTime];
}

constexpr const char* kDateFormats[] = {"%m/%d/%y", "%A, %B %d, %Y", "%a, %b %d, %Y"};

}  // namespace

int32_t LastDayOfMonth(int32_t year, int32_t month) {
    if (month == 2) return IsLeapYear(year) ? 29 : 28;
    return 30 + ((month + month / 8) & 1);
}
bool IsSupportedTime(const ATime128& time) {
    return time.seconds >= kEarliestTime && time.seconds <= kLatestTime - kDay;
}

void ClampATime128(ATime128* time) {
    if (time->seconds < kEarliestTime) *time = {0, kEarliestTime};
    if (time->seconds > kLatestTime) *time = {0, kLatestTime};
}

MgErr ATime128ToBrokenDownTime(const ATime128& time, tm* fields, bool utc) {
    return utc ? BreakDownUTC(time.seconds, fields) : BreakDownLocal(time.seconds, fields);
}

MgErr BrokenDownTimeToATime128(const tm& fields, uint64_t fraction, ATime128* time, bool utc) {
    *time = {0, 0};
    const int64_t year = fields.tm_year + int64_t{1900};
    const int32_t firstDay = utc ? 1 : 0;  // day 0 of a month in local time is the last one of the month before
    if (fields.tm_mon < 0 || fields.tm_mon > 11 || fields.tm_mday < firstDay || year < 1 || year > 65535)
        return kErrBadArg;
    if (utc) {
        *time = {fraction, SecondsOf(fields)};
        return kErrNone;
    }
    tm mapped = fields;
    if (year == 1903 || year == 1904) {  // many places had a time of their own then
        time_t own;
        if (MakeTime(&mapped, &own) && own >= -kUnixEpoch) {
            *time = {fraction, own + kUnixEpoch};
            return kErrNone;
        }
        mapped = fields;
    }
    if (year < 1905) mapped.tm_year = MappedYear(year) - 1900;
    const int64_t days =
        JulianDay(year, fields.tm_mon + 1, 1) - JulianDay(mapped.tm_year + int64_t{1900}, fields.tm_mon + 1, 1);
    time_t seconds;
    if (!MakeTime(&mapped, &seconds)) return kErrBadArg;
    *time = {fraction, seconds + kUnixEpoch + days * kDay};
    return kErrNone;
}

std::string ATimeFractionToText(uint64_t fraction, int32_t digits, char decimalPoint) {
    std::string text = {'0', decimalPoint};
    uint64_t half = digits > 0 ? uint64_t{1} << 63 : 0;  // half a unit of the last digit
    for (int32_t i = 0; i < digits; i++) half /= 10;
    if (fraction + half >= fraction) fraction += half;  // rounds, unless that would carry into the seconds
    for (int32_t i = 0; i < digits; i++) {
        const unsigned __int128 scaled = static_cast<unsigned __int128>(fraction) * 10;
        text += static_cast<char>('0' + static_cast<int>(scaled >> 64));
        fraction = static_cast<uint64_t>(scaled);
    }
    return text;
}

MgErr ATime128ToQXDateRec(const ATime128* t, int32_t utc, QXDateRec* date) {
    constexpr uint64_t kAlmostWhole = 0 - uint64_t{9216};
    if (!t || !date) return kErrBadArg;
    const bool isAlmostWhole = t->fraction > kAlmostWhole && t->seconds < INT64_MAX;
    const ATime128 time = isAlmostWhole ? ATime128{0, t->seconds + 1} : *t;
    tm fields;
    if (const MgErr err = ATime128ToBrokenDownTime(time, &fields, utc != 0)) return err;
    const DateRec whole = ShortDate(fields);
    *date = {ATime128FractionToDouble(&time),
             whole.second,
             whole.minute,
             whole.hour,
             whole.day,
             whole.month,
             whole.year,
             whole.weekday,
             whole.yearDay,
             whole.isDST};
    return kErrNone;
}

MgErr QXDateRecToATime128(const QXDateRec* date, int32_t utc, ATime128* out) {
    if (!date || !out) return kErrBadArg;
    ATime128 fraction;
    Fixed128FromDouble(&fraction, date->fraction - std::floor(date->fraction));
    const DateRec whole = {date->second, date->minute,  date->hour,    date->day,  date->month,
                           date->year,   date->weekday, date->yearDay, date->isDST};
    return BrokenDownTimeToATime128(FieldsOf(whole), fraction.fraction, out, utc != 0);
}

uint32_t DateToSecs(const DateRec* date) {
    ATime128 time = {0, 0};
    if (date) BrokenDownTimeToATime128(FieldsOf(*date), 0, &time, false);
    return static_cast<uint32_t>(std::clamp<int64_t>(time.seconds, 0, UINT32_MAX));
}
void SecsToDate(uint32_t seconds, DateRec* date) {
    tm fields;
    if (date && !BreakDownLocal(seconds, &fields)) *date = ShortDate(fields);
}

void GetFloat64Time(double* seconds) {
    ATime128 now;
    GetCurrentATime128(&now);
    *seconds = static_cast<double>(Fixed128ToExtended(now));
}
uint32_t TimeInSecs() {
    double now;
    GetFloat64Time(&now);
    return static_cast<uint32_t>(std::clamp(now + 0.5, 0.0, 4294967295.0));
}

ShortTimeText DateText(uint32_t seconds, int32_t mode) {
    return LocalText(seconds, kDateFormats[std::clamp(mode, 0, 2)]);
}
ShortTimeText ClockText(uint32_t seconds, bool withSeconds) {
    return LocalText(seconds, withSeconds ? TimeWithSeconds() : "%I:%M %p");
}
const char* DateCString(uint32_t seconds, int32_t mode) {
    static ShortTimeText kept;
    return (kept = DateText(seconds, mode)).text;
}
const char* TimeCString(uint32_t seconds, int32_t withSeconds) {
    static ShortTimeText kept;
    return (kept = ClockText(seconds, withSeconds)).text;
}
const char* ASCIITime(uint32_t seconds) {
    static ShortTimeText kept;
    return (kept = LocalText(seconds, "%a, %b %d, %Y " + TimeWithSeconds())).text;
}
