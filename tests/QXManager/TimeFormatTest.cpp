/*
 * Checks the conversion of times between second counts, calendar fields and text, in UTC and in
 * local time, and the same for durations. At builds an instant from UTC fields and Text writes an
 * instant with a format, so many tests go from fields to an instant, or from text through a
 * reader, and compare what Text gives back. The time zone and the locale names are state of the
 * whole process: a Zone or LocaleFolder object has to exist before the calls that depend on it,
 * and names loaded with LoadLocaleInfo are dropped with ResetLocaleInfo before a test ends
 * normally.
 */
#include "QXManager/TimeFormat.h"

#include <cmath>
#include <tuple>

#include "LocaleFolder.h"
#include "QXManager/LocaleInfo.h"
#include "QXManager/TimeManager.h"
#include "QXManager/Zone.h"
#include "QXManager/support.h"
#include "mgcore/ServiceRegistry.h"

// Takes its fields as UTC, whatever zone is set, so a test can name an exact instant while a local
// zone is in force. The check inside is an EXPECT because a gtest ASSERT returns without a value,
// which a function with a result can't do. The -1 leaves open whether summer time applies.
static ATime128 At(int year, int month, int day, int hour = 0, int minute = 0, int second = 0) {
    const QXDateRec date = {0, second, minute, hour, day, month, year, 0, 0, -1};
    ATime128 time;
    EXPECT_EQ(0, QXDateRecToATime128(&date, 1, &time)) << year;
    return time;
}

// UTC is the default, so an expected text depends on the zone only where a caller passes false.
// The decimal mark is fixed to a point here; a format can still replace it, as a case in
// WritesTimeStamps does.
static std::string Text(const char* format, const ATime128& time, bool utc = true) {
    std::string text;
    AbsTimeToText(ExpandTimeFormat(format), time, 19, utc, '.', &text);
    return text;
}

TEST(TimeManager, DatesFrom1600To9999) {
    EXPECT_EQ(0, At(1904, 1, 1).seconds);
    // Seconds count from the start of 1904 in UTC, so the C library's zero, the start of 1970, is
    // 2082844800 here. Years before 1904 have negative seconds.
    EXPECT_EQ(2082844800, At(1970, 1, 1).seconds);
    EXPECT_EQ(kEarliestTime, At(1600, 1, 1).seconds);
    EXPECT_EQ(kLatestTime, At(9999, 12, 31, 15, 59, 59).seconds);
    // Each step is 379 days, 1 hour and 1 second. Day of the year and time of day both shift from
    // step to step, so about 8100 samples meet many seasons, leap years and hours. The pass with
    // utc 0 uses the zone of the machine, so its failures can differ from one machine to another.
    for (int64_t seconds = kEarliestTime; seconds < kLatestTime; seconds += 86400 * 379 + 3601) {
        for (int32_t utc : {0, 1}) {
            const ATime128 time = {0, seconds};
            QXDateRec date;
            ATime128 back;
            ASSERT_EQ(0, ATime128ToQXDateRec(&time, utc, &date)) << seconds;
            ASSERT_EQ(0, QXDateRecToATime128(&date, utc, &back)) << seconds;
            ASSERT_EQ(seconds, back.seconds) << date.year << "-" << date.month << "-" << date.day;
        }
    }
    // Month 13 is refused and not carried into January 2001. Not every field is that strict: too
    // many seconds are accepted and carried, as SecondsOfADayPassWhenClocksGoBack shows.
    const QXDateRec none = {0, 0, 0, 0, 1, 13, 2000, 0, 0, -1};
    ATime128 time;
    EXPECT_EQ(1, QXDateRecToATime128(&none, 0, &time));
    // Day 0 is the last one of the month before, in local time alone.
    for (const auto& [year, month, last] : {std::tuple{2024, 3, 29}, {2025, 1, 31}, {1899, 3, 28}}) {
        // With month 3 of 2024, day 0 means 29 February, in a leap year; month 1 of 2025 goes back
        // across the year to 31 December; 1899 lies before second 0, so its count is negative.
        const QXDateRec zero = {0, 0, 0, 12, 0, month, year, 0, 0, -1};
        QXDateRec found = {};
        EXPECT_EQ(1, QXDateRecToATime128(&zero, 1, &time));
        EXPECT_EQ(0, QXDateRecToATime128(&zero, 0, &time));
        EXPECT_EQ(0, ATime128ToQXDateRec(&time, 0, &found));
        EXPECT_EQ(last, found.day) << year;
    }
    QXDateRec never;
    for (const int64_t seconds : {INT64_MAX, INT64_MIN}) {  // no date has them
        // The fraction is full as well. A fraction this close to one rounds up into the next
        // second, as the case below shows, and adding that second to INT64_MAX would overflow, so
        // the range has to be checked before anything is carried.
        const ATime128 far = {~uint64_t{0}, seconds};
        EXPECT_NE(0, ATime128ToQXDateRec(&far, 1, &never)) << seconds;
    }
    // The fraction counts in units of 2^-64 seconds, finer than a date record holds. This one
    // rounds to a whole second, which must be carried: second 12 becomes 13 and the fraction 0.
    // Without the carry the date would show second 12 with fraction 0, almost a second early.
    const ATime128 almost = {~uint64_t{0} - 100, 12};
    QXDateRec date;
    ATime128ToQXDateRec(&almost, 1, &date);
    EXPECT_EQ(13, date.second);
    EXPECT_EQ(0, date.fraction);
}

TEST(TimeManager, SecondsOfADayPassWhenClocksGoBack) {
    const Zone zone("Europe/Berlin");
    for (const int32_t hours : {1, 2, 3, 24}) {
        // The seconds field holds all the time since local midnight, and it means time that has
        // passed, not what a clock shows. Midnight is 22:00 UTC on the 24th. With 3 hours the
        // field stands for 3:30 after midnight, when clocks show 2:30 for the second time; with 24
        // it is 23:30 on the same day, which has 25 hours.
        const QXDateRec date = {0, hours * 3600 + 1800, 0, 0, 25, 10, 2026, 0, 0, -1};
        ATime128 time;
        EXPECT_EQ(0, QXDateRecToATime128(&date, 0, &time));
        EXPECT_EQ(At(2026, 10, 24, 22).seconds + date.second, time.seconds) << hours;
    }
}

TEST(TimeManager, LocalRulesServeLaterYears) {
    // In such a rule the sign is that of the way back to UTC, so CET-1 is one hour ahead of it.
    // Summer time runs from the last Sunday of March to the last Sunday of October. The rule has
    // no last year, so 2040 and 2140 must follow it too, though both are past what 32 bits of
    // seconds from 1904 can count.
    const Zone zone("CET-1CEST,M3.5.0,M10.5.0/3");
    EXPECT_EQ("2040-07-01 14:00:00", Text("%Y-%m-%d %H:%M:%S", At(2040, 7, 1, 12), false));
    EXPECT_EQ("2140-01-01 13:00:00", Text("%Y-%m-%d %H:%M:%S", At(2140, 1, 1, 12), false));
    EXPECT_EQ("01:00:00 CET", Text("%z %Z", At(2020, 1, 1), false));
    // The C library counts years from 1900 in an int, so it can hold a year that no longer fits an
    // int once 1900 is added. The conversion has to refuse such a year instead of letting the sum
    // overflow. The added 2082844800 moves the count from 1970 to 1904, and the day taken off
    // leaves room for the hour that the zone adds.
    const ATime128 farthest = {0, 67768036191676799 + 2082844800 - 86400};  // for the C library, but not for an int
    QXDateRec date;
    EXPECT_EQ(1, ATime128ToQXDateRec(&farthest, 0, &date));
}

// These places changed their zone or gave up changing clocks lately; one went to the other side of the date line.
TEST(TimeManager, LaterYearsHaveTheRulesOfToday) {
    for (const char* place : {"Europe/Istanbul", "America/Sao_Paulo", "Pacific/Apia"}) {
        const Zone zone(place);
        // A C library without data for a place commonly falls back to UTC. Then every comparison
        // below would hold with an offset of zero and prove nothing, so this fails first.
        EXPECT_NE("00:00:00", Text("%z", At(2024, 1, 20, 12), false)) << place << " isn't known here";
        // Signed 32-bit seconds from 1970 end on 19 January 2038. The 20th of January is still
        // before that in 2037 and just past it in 2038.
        for (const int year : {2037, 2038, 2047}) {
            const ATime128 time = At(year, 1, 20, 12);
            EXPECT_EQ(Text("%z", At(2024, 1, 20, 12), false), Text("%z", time, false)) << place << year;
            QXDateRec date;
            ATime128 again;
            EXPECT_EQ(0, ATime128ToQXDateRec(&time, 0, &date));
            EXPECT_EQ(0, QXDateRecToATime128(&date, 0, &again));
            EXPECT_EQ(time.seconds, again.seconds) << place << year;
        }
    }
}

TEST(TimeManager, SpecialTimesComeBackEverywhere) {
    for (const char* place : {"Europe/Paris", "America/Sao_Paulo", "Asia/Kolkata", "America/New_York"}) {
        const Zone zone(place);
        // mktime returns -1 for the last second before 1970 and also when it fails, so a
        // conversion that takes -1 for an error would refuse a valid time.
        for (const int64_t seconds : {int64_t{0}, int64_t{2082844799}}) {  // the default one; the C library's -1
            const ATime128 time = {0, seconds};
            QXDateRec date;
            // Starts with a value that neither case expects. From zero, a call that wrote nothing
            // would pass for the first case.
            ATime128 again = {1, 1};
            EXPECT_EQ(0, ATime128ToQXDateRec(&time, 0, &date));
            EXPECT_EQ(0, QXDateRecToATime128(&date, 0, &again)) << place;
            EXPECT_EQ(seconds, again.seconds) << place;
        }
    }
}

// Users travel while their programs run.
TEST(TimeManager, AnotherZoneIsNoticed) {
    const Zone before("CET-1");
    DateRec date = {};
    SecsToDate(2000000000, &date);
    const int32_t hour = date.hour;
    // Only the environment changes here, without a call of tzset, so it is left to SecsToDate to
    // notice. That may take a while, hence the loop that asks again for up to 10 seconds. The
    // unsigned difference of MilliSecs stays right when the counter wraps.
    setenv("TZ", "EST5", 1);
    const uint32_t start = MilliSecs();
    while (date.hour == hour && MilliSecs() - start < 10000) SecsToDate(2000000000, &date);
    // From one hour ahead of UTC to five behind is six hours back, written as 18 forward to keep
    // the remainder from going negative: hour 4 becomes (4 + 18) % 24 = 22.
    EXPECT_EQ((hour + 18) % 24, date.hour);
}

TEST(TimeFormat, WritesTimeStamps) {
    ATime128 time = At(2024, 3, 5, 13, 7, 9);
    // 2^62 of 2^64 parts is a quarter of a second, so %3u writes .250 and %1u writes .2: digits
    // are cut off, not rounded.
    time.fraction = uint64_t{1} << 62;
    // Some rules sit in single cases. %p writes nothing next to %H, though the blank before it
    // stays. A mark between % and ; replaces the decimal point. An unknown letter such as q is
    // written as it is, without its percent sign.
    const struct {
        const char* format;
        const char* text;
    } kCases[] = {
        {"%H:%M:%S%3u %m/%d/%Y", "13:07:09.250 03/05/2024"},
        {"%c", "13:07:09 03/05/2024"},
        {"%.2X, %#x", "13:07:09.25, 3/5/2024"},
        {"%2x", "Tuesday, March 05, 2024"},
        {"%I:%M %p", "01:07 PM"},
        {"%H %p", "13 "},
        {"%a %A %b %B %j %w %y", "Tue Tuesday Mar March 065 2 24"},
        {"%,;%S%1u", "09,2"},
        {"100%% %q", "100% q"},
        {"%z %Z", "00:00:00 UTC"},
    };
    for (const auto& test : kCases) EXPECT_EQ(test.text, Text(test.format, time)) << test.format;
    // A time before the earliest one has no date to show, so letters stand in for the date and
    // zeros for the clock. TextToAbsTime accepts such letters and keeps the date it was given, as
    // the DD/MM/YYYY case in ReadsTimeStamps shows.
    EXPECT_EQ("MM/DD/YYYY 00:00", Text("%m/%d/%Y %H:%M", {0, kEarliestTime - 1}));
    // Cutting off matters most here: rounding would give 1.000 and need a carry into seconds that
    // may already be written.
    EXPECT_EQ(".999", Text("%3u", {~uint64_t{0}, 0}));
    // IsValid is stricter than writing: Text still gives something for %q, but the format counts
    // as wrong. So does one that ends after a flag, before any letter.
    EXPECT_FALSE(TimeFormat("%q").IsValid());
    EXPECT_FALSE(TimeFormat("%H%#").IsValid());
}

// As the locales of Germany, Italy, Catalonia, Egypt, Senegal, Korea, Ukraine and Thailand have them.
TEST(TimeFormat, TheFormatsOfPlacesAreUnderstood) {
    // The one-digit day, month and hour tell padded from unpadded forms: %T must give 07, but %l
    // must give 7.
    const ATime128 time = At(2024, 3, 5, 7, 8, 9);
    // The left side is in the notation of strftime, which FormatOfLibrary turns into the notation
    // of TimeFormat. Two results differ from strftime: a numeric zone, %z, disappears together
    // with the blank before it, and %Ey gives the year in four digits.
    const struct {
        const char *library, *text;
    } kCases[] = {{"%a %d %b %Y %T %Z", "Tue 05 Mar 2024 07:08:09 UTC"},
                  {"%a %-d %b %Y, %T", "Tue 5 Mar 2024, 07:08:09"},
                  {"%-d/%-m/%y", "5/3/24"},
                  {"%l:%M:%S %p", "7:08:09 AM"},
                  {"%F %R %%", "2024-03-05 07:08 %"},
                  {"%x (%a) %r", "03/05/2024 (Tue) 07:08:09 AM"},
                  {"%a, %d-%b-%Y %X %z", "Tue, 05-Mar-2024 07:08:09"},
                  {"%d/%m/%Ey", "05/03/2024"}};
    for (const auto& test : kCases) {
        const std::string format = FormatOfLibrary(test.library);
        EXPECT_TRUE(TimeFormat(format).IsValid()) << format;
        EXPECT_EQ(test.text, Text(format.c_str(), time)) << format;
    }
}

// Norway has no words for the halves of the day, Korea short months that begin with a blank.
TEST(TimeFormat, TimesComeBackInTheLanguageOfTheUser) {
    const struct {
        const char *language, *standard, *clock, *months;
    } kCases[] = {{"nb_NO", "sø. 17. jan. 2021 kl. 15.04", "03:04:05 PM", "17/jan./2021 03 PM"},
                  {"ko_KR", "2021년 01월 17일 (일) 03:04:05 오후", "오후 03시 04분 05초", "17/ 1월/2021 03 오후"}};
    // With local time equal to UTC, the text from TimeCString, which isn't told which of the two
    // to use, can be compared with the texts written in UTC.
    const Zone zone("UTC0");
    const ATime128 time = At(2021, 1, 17, 15, 4, 5);
    for (const auto& test : kCases) {
        LocaleFolder locales(LC_TIME);
        if (!locales.Use(test.language)) GTEST_SKIP() << "needs localedef and its sources";
        // Has to follow Use, since it loads the names of the locale then in force. ResetLocaleInfo
        // at the end of each round keeps them from reaching the next language or a later test.
        LoadLocaleInfo();
        EXPECT_EQ(test.standard, Text("%c", time));
        EXPECT_STREQ(test.clock, TimeCString(static_cast<uint32_t>(time.seconds), 1));
        EXPECT_EQ(test.months, Text("%d/%b/%Y %I %p", time));
        // The second format puts a blank before the month. Korean then has two blanks in a row,
        // one from the format and one that belongs to the name, and reading must cope with both.
        for (const char* format : {"%d/%b/%Y %I %p", "%d %b %Y %I %p"}) {
            const std::string written = Text(format, time);
            std::string_view text = written;
            ATime128 read = TimeToReadInto(true);
            EXPECT_EQ(0, TextToAbsTime(format, &text, &read, true, '.')) << written;
            // Compares down to the hour only, since the formats carry no minutes. Hour 15 comes
            // back only if the word for the afternoon was understood; otherwise 03 would stay 3.
            EXPECT_EQ("2021-01-17 15", Text("%Y-%m-%d %H", read)) << written;
        }
        ResetLocaleInfo();
    }
}

TEST(TimeFormat, NamesFollowTheUserAlsoWhereAnotherPartOfHisLocaleIsMissing) {
    LocaleFolder locales(LC_TIME);
    if (!locales.Use("de_DE")) GTEST_SKIP() << "needs localedef and its sources";
    setlocale(LC_TIME, "C");
    unsetenv("LC_ALL");          // it would outdo the others
    setenv("LC_CTYPE", "C", 1);  // other tests draw as before
    setenv("LC_TIME", "de_DE.UTF-8", 1);
    // No such locale exists, so setlocale(LC_ALL, "") fails as a whole and changes nothing. The
    // names can be German only if LC_TIME gets its locale regardless of that failure. The
    // variables must be set before the service starts.
    setenv("LC_PAPER", "xx_XX.UTF-8", 1);
    EXPECT_EQ(kErrNone, StartService(GetSupportManagerService()));
    // Days count from Sunday as 0, so Monday is 1.
    EXPECT_EQ("Montag", GetLocaleInfo().days[1]);
    GetSupportManagerService()->Release();
    for (const char* const variable : {"LC_CTYPE", "LC_TIME", "LC_PAPER"}) unsetenv(variable);
}

TEST(TimeFormat, ANameMayBeginWithAnother) {  // as Vietnam's October to December
    std::string_view text = "tháng mười một 2024";
    // The longest name that fits has to win. Name 0 fits as well, but taking it would give October
    // for November and leave the rest of the name in the text. The result is the index in the
    // list, and the matched part is removed from the text.
    EXPECT_EQ(1, MatchLocaleName({"Tháng mười", "Tháng mười một", "Tháng mười hai", ""}, &text));
    EXPECT_EQ(" 2024", text);
    // The empty name must never match. Every text begins with it, so it would give 1 here instead
    // of -1.
    EXPECT_EQ(-1, MatchLocaleName({"Tháng mười", ""}, &text));
}

TEST(TimeFormat, NamesAreReadInAnyCase) {
    LocaleFolder locales(LC_ALL);
    if (!locales.Use("el_GR")) GTEST_SKIP() << "needs localedef and its sources";
    LoadLocaleInfo();
    // The case of letters beyond ASCII has to be ignored too, for the month and for the half of
    // the day, whose ΜΜ turns 3 into 15. What follows the last field stays in the text.
    std::string_view text = "25 δεκεμβρίου 2026 3 ΜΜ;";
    ATime128 time = At(2024, 3, 5);
    EXPECT_EQ(0, TextToAbsTime("%d %B %Y %I %p", &text, &time, true, '.'));
    EXPECT_EQ("2026-12-25 15", Text("%Y-%m-%d %H", time));
    EXPECT_EQ(";", text);
    ResetLocaleInfo();
}

// What programs scan may lack seconds. People may leave out more.
TEST(TimeFormat, ReadsTimeStamps) {
    using Reader = decltype(TextToAbsTime);
    // Stands for a reader that returns 1.
    constexpr const char* kRefused = nullptr;
    // Fields that the text doesn't give keep their old value, so 13:05 still ends in 05.5. Where
    // whole seconds are read, scanning keeps the old fraction and typing clears it. Day 60 of 2024
    // becomes 29 February only once the year is known, though that comes later in the text.
    const struct {
        const char* format;
        const char* text;
        // What the reader leaves in the text. It is the same for both readers wherever both
        // accept.
        const char* left;
        // Scanning forces a value into range where typing refuses: hour 25 becomes 23, month 30
        // becomes 12, and 31 February 2026 runs on to 3 March. Typing in turn accepts more gaps:
        // "14 25.12.2026" gives hour and date and keeps minute 30, which scanning refuses.
        const char *scanned, *typed;  // from 2026-12-24 10:30:05.5
    } kCases[] = {
        {"%H:%M", "13:05", "", "2026-12-24 13:05:05.5", "2026-12-24 13:05:05.5"},
        {"%I:%M %p", "12:30 AM", "", "2026-12-24 00:30:05.5", "2026-12-24 00:30:05.5"},
        {"%I:%M %p", "1:30pm", "", "2026-12-24 13:30:05.5", "2026-12-24 13:30:05.5"},
        {"%I:%M %p", "15:30", "", "2026-12-24 15:30:05.5", "2026-12-24 15:30:05.5"},
        {"%I:%M %p", "0:30 PM", "", "2026-12-24 12:30:05.5", "2026-12-24 12:30:05.5"},
        {"%H:%M", "25:00", "", "2026-12-24 23:00:05.5", kRefused},
        {"%H:%M", "12:x", "", kRefused, kRefused},
        {"%H:%M:%S%u", "12:00:00.25x", "x", "2026-12-24 12:00:00.2", "2026-12-24 12:00:00.2"},
        {"%H:%M:%S %z", "13:05:06-05:00", "", "2026-12-24 13:05:06.5", "2026-12-24 13:05:06.0"},
        {"%d/%m/%y", "05/03/70", "", "1970-03-05 10:30:05.5", "1970-03-05 10:30:05.5"},
        {"%m/%d/%y %H:%M", "12/31/1999 10:00", "", "1999-12-31 10:00:05.5", "1999-12-31 10:00:05.5"},
        {"%m/%d/%y", "12/24/206", "", kRefused, kRefused},
        {"%d%m%y", "3112991234", "1234", "1999-12-31 10:30:05.5", "1999-12-31 10:30:05.5"},
        {"%j %Y", "60 2024", "", "2024-02-29 10:30:05.5", "2024-02-29 10:30:05.5"},
        {"%d/%m/%Y", "DD/MM/YYYY", "", "2026-12-24 10:30:05.5", "2026-12-24 10:30:05.5"},
        {"%B %d", "july 4", "", "2026-07-04 10:30:05.5", "2026-07-04 10:30:05.5"},
        {"%x", "12/31/1600", "", "1600-12-31 10:30:05.5", "1600-12-31 10:30:05.5"},
        {"%x %.3X", "07/04/2023 13:05:06", "", "2023-07-04 13:05:06.5", "2023-07-04 13:05:06.0"},
        {"%H시 %M분 %S%3u초 %Y년", "14시 30분 15.250초 2025년", "", "2025-12-24 14:30:15.2", "2025-12-24 14:30:15.2"},
        {"%X%3u\n%x", "15:16:17\n/25/26", "", "2026-12-25 15:16:17.5", "2026-12-25 15:16:17.0"},
        {"%Hh%M\t%d.%m.%Y", "14h01\t25.12.2026", "", "2026-12-25 14:01:05.5", "2026-12-25 14:01:05.5"},
        // What follows is for the program.
        {"%Y %m %d %H %M %S", "2026 12 25 14 05 33 -12.5", " -12.5", "2026-12-25 14:05:33.5", "2026-12-25 14:05:33.0"},
        {"%H\t%M\t%S\t%d\t%m", "14\t05\t33\t25\t12, 7", ", 7", "2026-12-25 14:05:33.5", "2026-12-25 14:05:33.0"},
        {"%Hh%M", "14h01, Paris", ", Paris", "2026-12-24 14:01:05.5", "2026-12-24 14:01:05.5"},
        {"%H:%M:%S\n", "14:05:33\n", "", "2026-12-24 14:05:33.5", "2026-12-24 14:05:33.0"},
        // On a clock of 24 hours, where the format has one of 12.
        {"%I:%M:%S %p", "13:05:06,7.25", ",7.25", "2026-12-24 13:05:06.5", "2026-12-24 13:05:06.0"},
        {"%I:%M:%S %p-%x", "14:05:06-12/25/2026", "", "2026-12-25 14:05:06.5", "2026-12-25 14:05:06.0"},
        {"%I:%M:%S %p%3u\n%x", "15:05:06.250", "", "2026-12-24 15:05:06.2", "2026-12-24 15:05:06.2"},
        {"%I:%M:%S %p%3u\n%x", "15.07", "", kRefused, kRefused},
        {"%I:%M:%S %p", "2026-12-25", "", kRefused, kRefused},
        // Without seconds, as people write in Germany, England, the USA, Sweden, Finland, Japan and Korea.
        {"%X%3u\n%d.%m.%Y", "14:30 25.12.2026", "", "2026-12-25 14:30:05.5", "2026-12-25 14:30:05.5"},
        {"%X%3u\n%d.%m.%Y", "14:30 25.12", "", "2026-12-25 14:30:05.5", "2026-12-25 14:30:05.5"},
        {"%X, %d/%m/%Y", "14:30, 25/12/2026", "", "2026-12-25 14:30:05.5", "2026-12-25 14:30:05.5"},
        {"%I:%M:%S %p", "2:30 PM, 7", ", 7", "2026-12-24 14:30:05.5", "2026-12-24 14:30:05.5"},
        {"%I:%M:%S %p%3u\n%x", "2:30 PM\n12/25/2026", "", "2026-12-25 14:30:05.5", "2026-12-25 14:30:05.5"},
        {"%I:%M:%S%3u %p\n%x", "2 PM\n12/25/2026", "", kRefused, "2026-12-25 14:30:05.5"},
        {"%X%3u\n%Y-%m-%d", "14:30:\n2026-12-25", "", "2026-12-25 14:30:05.5", "2026-12-25 14:30:05.5"},
        {"%H.%M.%S%3u\n%d.%m.%Y", "14 25.12.2026", "", kRefused, "2026-12-25 14:30:05.5"},
        {"%H時%M分%S秒 %Y年%m月%d日", "14時01分 2026年12月25日", "", "2026-12-25 14:01:05.5", "2026-12-25 14:01:05.5"},
        {"%H %M %S %d %b %Y", "11 22 07 Feb 2007", "", "2007-02-07 11:22:05.5", "2007-02-07 11:22:05.5"},
        {"%H시 %M분 %S초 %Y년", "14시 25년", "", kRefused, "2025-12-24 14:30:05.5"},
        // Without marks.
        {"%X%3u\n%d.%m.%Y", "151617\n25.12.2026", "", "2026-12-25 15:16:17.5", "2026-12-25 15:16:17.0"},
        {"%X%3u\n%d.%m.%Y", "15:16 17.250\n25.12.2026", "", kRefused, "2026-12-25 15:16:17.2"},
        {"%X%3u\n%d.%m.%Y", "1516\n25.12.2026", "", kRefused, "2026-12-25 15:16:05.5"},
        {"%X%3u\n%d.%m.%Y", "15 16", "", kRefused, "2026-12-24 15:16:05.5"},
        {"%X%3u\n%d-%m-%Y", "15 25-12-2026", "", kRefused, "2026-12-25 15:30:05.5"},
        {"%d.%m.%Y %X", "25122026", "", "2026-12-25 10:30:05.5", "2026-12-25 10:30:05.5"},
        {"%Y %m %d", "20261225", "", "2026-12-25 10:30:05.5", kRefused},
        // These mean something else.
        {"%I:%M %p", "230 PM", "", "2026-12-24 23:00:05.5", kRefused},
        {"%X\n%d.%m.%Y", "930\n25.12.2026", "", kRefused, kRefused},
        {"%X\n%d.%m.%Y", "14:30:155", "", kRefused, kRefused},
        {"%X %d.%m.%Y", "10:15:07,5", "", kRefused, kRefused},
        {"%X %x", "01/02/2020", "", kRefused, kRefused},
        {"%m/%d/%Y", "2020", "", kRefused, kRefused},
        {"%m/%d/%Y", "13:05", "", kRefused, kRefused},
        {"%m/%d/%Y %I:%M %p", "2 PM", "", kRefused, kRefused},
        {"%H時%M分%S秒 %Y年%m月%d日", "2026年12月25日", "", kRefused, kRefused},
        {"%m/%d/%Y", "30/12/2026", "", "2026-12-12 10:30:05.5", kRefused},
        {"%Y-%m-%d", "1030", "", "1600-01-01 00:00:00.0", kRefused},
        {"%H:%M", "2026-12-25", "-12-25", "2026-12-24 20:26:05.5", kRefused},
        {"%d/%m/%Y", "31/02/2026", "", "2026-03-03 10:30:05.5", kRefused},
    };
    for (const auto& test : kCases) {
        const std::pair<Reader*, const char*> kReaders[] = {{TextToAbsTime, test.scanned},
                                                            {TypedTextToAbsTime, test.typed}};
        for (const auto& [read, result] : kReaders) {
            // Both readers change the time and the text, so each one starts from fresh copies. The
            // fraction of one half set below makes it visible whether a reader keeps or clears it.
            ATime128 time = At(2026, 12, 24, 10, 30, 5);
            time.fraction = uint64_t{1} << 63;
            std::string_view text = test.text;
            EXPECT_EQ(result ? 0 : 1, read(test.format, &text, &time, true, '.')) << test.text;
            // After a refusal neither the time nor the remaining text is checked, so callers can't
            // rely on either from this test.
            if (!result) continue;
            EXPECT_EQ(result, Text("%Y-%m-%d %H:%M:%S%1u", time)) << test.text;
            EXPECT_EQ(test.left, text);
        }
    }
    ATime128 evening = At(2024, 1, 31);
    std::string_view withHalf = "7:05 pm";  // where 24 hours show
    EXPECT_EQ(0, TypedTextToAbsTime("%H:%M", &withHalf, &evening, true, '.'));
    EXPECT_EQ("19:05", Text("%H:%M", evening));
    // Two digits of a year that stay leave it as it was, but for 1904, which fields without a date have.
    for (const auto& [year, typed, result] : {std::tuple{1965, "16/03/65 10:35", "1965-03-16 10:35"},
                                              {1965, "16/03/2065 10:35", "2065-03-16 10:35"},
                                              {1904, "16/03/04 10:35", "2004-03-16 10:35"}}) {
        // The old year decides how two digits are read: 65 stays in 1965 because that year already
        // ends so, while four digits always say what they mean. The text gives day, month and
        // clock itself, so nothing else of this start is compared.
        ATime128 time = At(year, 1, 1);
        std::string_view text = typed;
        EXPECT_EQ(0, TypedTextToAbsTime("%d/%m/%y %H:%M", &text, &time, true, '.')) << typed;
        EXPECT_EQ(result, Text("%Y-%m-%d %H:%M", time));
    }
    // The format has no day, so the old 31 is kept and then cut to the 28 days of February 2023. A
    // day that stands in the text isn't cut when scanned: 31/02/2026 above runs on into March.
    ATime128 lastOfJanuary = At(2024, 1, 31);
    std::string_view month = "2/2023";
    EXPECT_EQ(0, TextToAbsTime("%m/%Y", &month, &lastOfJanuary, true, '.'));
    EXPECT_EQ("2023-02-28", Text("%Y-%m-%d", lastOfJanuary));
    const Zone west("EST5");
    // The start for reading local time is midnight in the local zone, not second 0. In this zone
    // second 0 would show as 19:00 on the last day of 1903.
    EXPECT_EQ("1904-01-01 00:00", Text("%Y-%m-%d %H:%M", TimeToReadInto(false), false));
}

// When clocks go back, an hour comes twice. What was read before doesn't matter.
TEST(TimeFormat, WhoChangesATimeStaysInTheHourThatComesTwice) {
    const struct {
        const char* place;
        // Given in UTC, this tells which of the two hours the user was in. 00:30 UTC is 02:30 in
        // summer time, so 02:40 becomes 00:40 UTC; from 01:30 UTC, already in standard time, the
        // same text becomes 01:40.
        ATime128 old;
        const char *text, *universal;
    } kCases[] = {
        {"Europe/Berlin", At(2026, 10, 25, 0, 30), "2026-10-25 02:40", "2026-10-25 00:40"},
        {"Europe/Berlin", At(2026, 10, 25, 1, 30), "2026-10-25 02:40", "2026-10-25 01:40"},
        {"Europe/Berlin", {}, "2026-07-01 12:00", "2026-07-01 10:00"},
        {"Europe/Berlin", {}, "2026-10-25 02:40", "2026-10-25 01:40"},
        {"Australia/Sydney", At(2026, 4, 4, 15, 30), "2026-04-05 02:40", "2026-04-04 15:40"},
        {"Australia/Sydney", At(2026, 4, 4, 16, 30), "2026-04-05 02:40", "2026-04-04 16:40"},
        // Half an hour comes twice, from 1:30 on.
        {"Australia/Lord_Howe", At(2026, 4, 4, 15, 10), "2026-04-05 01:50", "2026-04-04 15:20"},
        {"Australia/Lord_Howe", At(2026, 4, 4, 15, 10), "2026-04-05 01:20", "2026-04-04 14:20"},
    };
    for (const auto& test : kCases) {
        const Zone zone(test.place);
        ATime128 time = test.old;
        std::string_view text = test.text;
        // Reads as local time, while the next line writes in UTC, where the two hours differ.
        EXPECT_EQ(0, TextToAbsTime("%Y-%m-%d %H:%M", &text, &time, false, '.'));
        EXPECT_EQ(test.universal, Text("%Y-%m-%d %H:%M", time)) << test.place;
    }
}

TEST(TimeFormat, Durations) {
    // The largest unit in a format takes all that is above it: 3725 seconds are 62:05 without
    // hours, and 90000 are 25 hours without days. A minus is written once, in front. Digits are
    // cut off, so 59.9996 gives 59.999 and never 60.000.
    const struct {
        double seconds;
        const char* format;
        const char* text;
    } kCases[] = {
        {3725, "%H:%M:%S", "01:02:05"},
        {3725, "%M:%S", "62:05"},
        {3725, "%#H:%M:%S", "1:02:05"},
        {-90.25, "%M:%S%2u", "-01:30.25"},
        {0.5, "%S", "00"},
        {90000, "%H:%M:%S", "25:00:00"},
        {1296000, "%W weeks, %#D day", "02 weeks, 1 day"},
        {59.9996, "%S%3u", "59.999"},
    };
    for (const auto& test : kCases) {
        std::string text;
        RelTimeToText(test.format, test.seconds, 13, '.', &text);
        EXPECT_EQ(test.text, text) << test.format;
    }
    // The length picks the largest unit: 75 seconds need minutes, 4000 need hours. The second
    // argument gives the digits of the fraction, and with 0 there is no %u.
    EXPECT_EQ("%M:%S%2u", DurationFormat(75, 2, false));
    EXPECT_EQ("%#H:%M:%S", DurationFormat(4000, 0, true));
    // Takes the format from a text already written: one colon means minutes and seconds, and
    // neither the minus nor the letter behind changes that.
    EXPECT_EQ("%M:%S", DurationFormatOf("-1:30 h", 0, false));
    EXPECT_TRUE(TimeFormat("%H:%M%2u").IsValidForDurations());
    // %d is a day of the calendar, which a duration doesn't have; whole days of a duration are %D,
    // as in the table.
    EXPECT_FALSE(TimeFormat("%d%H").IsValidForDurations());

    double seconds = 0;
    std::string_view text = "-1:30.5 h", infinite = "inf";
    EXPECT_EQ(0, TextToRelTime("%M:%S%u", &text, &seconds, '.'));
    // The minus counts for the whole duration: -(60 + 30.5), not -60 + 30.5. It may also follow
    // words of the format, as in the text that gives -125 below.
    EXPECT_EQ(-90.5, seconds);
    EXPECT_EQ(" h", text);
    EXPECT_EQ(0, TextToRelTime("%S", &infinite, &seconds, '.'));
    EXPECT_TRUE(std::isinf(seconds));
    std::string_view whole = "1:30", nothing = "", behindText = "in -02:05";
    EXPECT_EQ(0, TextToRelTime("in %M:%S", &behindText, &seconds, '.'));
    EXPECT_EQ(-125, seconds);
    // The fraction may be missing though the format has one, but an empty text is refused.
    EXPECT_EQ(0, TextToRelTime("%M:%S%3u", &whole, &seconds, '.'));
    EXPECT_EQ(90, seconds);
    EXPECT_EQ(1, TextToRelTime("%S", &nothing, &seconds, '.'));
}
