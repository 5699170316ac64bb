/*
 * Splits a formatted number or time into the fields that a caret can stand in, and tells how far a
 * step in a field of a time moves the value. GetDisplayFields formats the value segment by segment
 * and keeps a running offset, so that each field knows its place in the whole text; AddTimeFields
 * splits times further. TimeFieldStep turns a field's time code into seconds, by way of the
 * calendar where the lengths vary.
 */
#include "controls/DisplayFields.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <string>

#include "QXManager/TimeFormat.h"
#include "QXManager/TimeManager.h"
#include "execsupp/FormatLanguage.h"
#include "heapobjs/DisplayText.h"
#include "mgcore/ATime128.h"
#include "mgcore/DebugStream.h"
#include "tdcore/QXDataPtr.h"

static std::string TimeText(const std::string& format, const FormatSegment& part, const TDImpPtr& type,
                            const void* value) {
    std::string text;
    if (part.display.conversion == 'T')
        TimeValueToText(format, type, value, part.display.engineering, part.DecimalPoint(), &text);
    else
        RelTimeToText(format, QXDataPtr{type, const_cast<void*>(value)}.GetDouble(), 15, part.DecimalPoint(), &text);
    return text;
}

// Finds where each field ends by writing the time in the format up to there.
static void AddTimeFields(const FormatSegment& part, const TDImpPtr& type, const void* value, int32_t start,
                          std::vector<DisplayField>* out) {
    const DisplayFormat& display = part.display;
    const int32_t fraction = display.precision < 0 ? 3 : display.precision;
    std::string whole = display.timeFormat;
    if (display.conversion == 'T')
        whole = whole.empty() ? DefaultTimeFormat(fraction) : ExpandTimeFormat(whole);
    else if (whole.empty())
        whole = DurationFormat(QXDataPtr{type, const_cast<void*>(value)}.GetDouble(), fraction, display.alternate);
    const TimeFormat format(whole);
    std::string soFar;
    for (const TimeFormat::Token& token : format.Tokens()) {
        // Only formatting tells how wide a part is for this value. If hours and minutes take two
        // digits each, "%H" ends at 2, the colon moves before to 3 and "%H:%M" ends at 5: the
        // fields are 0 to 2 and 3 to 5, counted from start.
        const auto before = int32_t(TimeText(soFar, part, type, value).size());
        if (token.kind != TimeFormat::kText) {
            soFar += token.text;
        } else {
            // soFar is read as a format again, where a single percent sign would open a code.
            for (const char c : token.text) soFar += c == '%' ? std::string("%%") : std::string(1, c);
        }
        if (token.kind != TimeFormat::kCode) continue;
        const auto end = int32_t(TimeText(soFar, part, type, value).size());
        const int32_t point = token.code == 'u';  // the text of fractions begins with it
        out->push_back({start + before + point, start + end, part, token.code, token.digits});
    }
}

std::vector<DisplayField> GetDisplayFields(std::string_view format, const TDImpPtr& type, const void* value,
                                           const BasicObject* control) {
    std::vector<DisplayField> fields;
    int32_t at = 0;
    for (const FormatSegment& part : ParseFormatText(format)) {
        std::string text;
        // A segment that fails adds neither a field nor any length.
        if (part.error || FormatValueBySpec(part, type, value, control, &text)) continue;
        const bool isTime = part.display.conversion == 'T' || part.display.conversion == 't';
        if (!part.isText && isTime)
            AddTimeFields(part, type, value, at, &fields);
        else if (!part.isText && !text.empty())
            fields.push_back({at, at + int32_t(text.size()), part});
        // Plain text moves the offset as well, or the fields after it would start too early.
        at += int32_t(text.size());
    }
    return fields;
}

// Both ends belong to a field, so a caret between two adjoining fields finds the first. The result
// points into the vector and is good only while that stays unchanged.
const DisplayField* FieldAt(const std::vector<DisplayField>& fields, int32_t caret) {
    const auto found = std::find_if(fields.begin(), fields.end(), [=](const DisplayField& field) {
        return field.start <= caret && caret <= field.end;
    });
    return found == fields.end() ? nullptr : &*found;
}

// Steps.

constexpr long double kMinute = 60, kHour = 3600, kDay = 86400, kWeek = 604800;

static long double DurationFieldStep(const DisplayField& field) {
    switch (field.timeCode) {
        case 'W':
            return kWeek;
        case 'D':
            return kDay;
        case 'H':
            return kHour;
        case 'M':
            return kMinute;
        case 'S':
            return 1;
        case 'u':
            return std::pow(10.0L, -field.timeDigits);
        default:
            DbgMsg(kDWarn) << "Unknown code in RelTimeFormatParser::TextToNum";
            return 0;
    }
}

bool CountsDays(char timeCode) {
    // strchr also finds the zero that ends the string, so the code 0 of a number has to be ruled
    // out first.
    return timeCode && std::strchr("AajwdxU", timeCode);
}

// How far a step goes: months, years, days and their halves are as long as the calendar and the clocks say.
static long double CalendarStep(char code, const ATime128& time, bool up, bool utc) {
    const ATime128 start = {0, time.seconds};
    QXDateRec date;
    if (ATime128ToQXDateRec(&start, utc, &date)) return 0;
    const int32_t step = up ? 1 : -1;
    if (code == 'p') {
        // The other half of the same day: 15 becomes 3 and 3 becomes 15, whichever way the step
        // goes.
        date.hour += date.hour >= 12 ? -12 : 12;
    } else if (code == 'y' || code == 'Y') {
        date.year += step;
    } else if (CountsDays(code)) {
        ATime128 onClocks;
        // Counted as UTC each day has 86400 seconds, so the clock shows the same time on the new
        // day. The conversion at the end then finds the true distance, such as 23 hours when
        // summer time begins.
        if (QXDateRecToATime128(&date, true, &onClocks)) return 0;
        onClocks.seconds += int64_t(code == 'U' ? kWeek : kDay) * step;
        if (ATime128ToQXDateRec(&onClocks, true, &date)) return 0;
    } else {
        date.month += step;
        if (date.month < 1 || date.month > 12) {
            // Up from December 13 becomes 1 of the next year; down from January 0 becomes 12 of
            // the year before.
            date.month -= 12 * step;
            date.year += step;
        }
    }
    // A month after 31 January is the last day of February, not a day in March.
    date.day = std::min(date.day, LastDayOfMonth(date.year, date.month));
    // The flag of the old date need not hold for the new one.
    date.isDST = -1;
    ATime128 moved;
    if (QXDateRecToATime128(&date, utc, &moved)) return 0;
    const long double distance = std::fabs(Fixed128ToExtended(Fixed128Subtract(moved, start)));
    return code == 'p' && distance > kDay ? kDay / 2 : distance;
}

long double TimeFieldStep(const DisplayField& field, const TDImpPtr& type, const void* value, bool up) {
    // The value of a duration is read as a double, so this has to come before it is taken for a
    // timestamp.
    if (field.format.display.conversion == 't') return DurationFieldStep(field);
    ATime128 time;
    QXDataPtr{type, const_cast<void*>(value)}.GetTimestamp(&time);
    if (CountsDays(field.timeCode)) return CalendarStep(field.timeCode, time, up, field.format.display.engineering);
    switch (field.timeCode) {
        case 'B':
        case 'b':
        case 'm':
        case 'Y':
        case 'y':
        case 'p':
            return CalendarStep(field.timeCode, time, up, field.format.display.engineering);
        case 'H':
        case 'I':
            return kHour;
        case 'M':
            return kMinute;
        // No step is defined for these fields: 0 leaves the value where it is.
        case 'W':
        case 'Z':
            return 0;
        case 'u':
            return std::pow(10.0L, -field.timeDigits);
        default:
            return 1;
    }
}
