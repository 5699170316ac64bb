/*
 * Turns times and durations into text and back, both directions driven by the same percent
 * formats. A format is first split into tokens for literal text, codes and separators. The writers
 * walk these and append to a string, while the readers walk them and take matching characters off
 * the front of a string view. Reading a date has two stages: the fields found are gathered in a
 * ReadDate, possibly over several attempts with looser formats, and TakeOver then merges them into
 * the time passed in, which supplies whatever the text left out. A separator token changes the
 * decimal point for the tokens behind it. AbsTimeToText wants a format that ExpandTimeFormat has
 * already expanded; the readers of dates expand theirs themselves.
 */
#include "QXManager/TimeFormat.h"

#include <strings.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <utility>

#include "QXManager/LocaleInfo.h"
#include "QXManager/NumberText.h"
#include "QXManager/TimeManager.h"
#include "mgcore/ATime128.h"
#include "mgcore/Strings.h"

using Token = TimeFormat::Token;

namespace {

constexpr char kCodes[] = "%ABDMSUWXYZabcdjmpuwxyzHI";
// FractionText relies on this limit: "0." and 63 digits take 65 characters of its buffer of 80.
constexpr int32_t kMostFractionDigits = 63;

// Setting bit 0x20 turns an ASCII capital into its small letter, so one range covers both. Bytes
// of multibyte characters fall outside it.
bool IsLetter(char c) {
    return (c | 0x20) >= 'a' && (c | 0x20) <= 'z';
}
void SkipBlanks(std::string_view* text, const char* blanks = " ") {
    // If there are nothing but blanks, find_first_not_of gives npos, and the minimum makes the
    // view empty instead of reaching beyond it.
    text->remove_prefix(std::min(text->find_first_not_of(blanks), text->size()));
}

// Gives 0 when no digit stands there. The limit of 9999 keeps long numbers from overflowing, yet
// their remaining digits are still consumed: "12345" gives 9999 and leaves nothing behind.
int32_t ReadNumber(std::string_view format, size_t* at) {
    int32_t number = 0;
    for (; *at < format.size() && IsDigit(format[*at]); ++*at) number = std::min(number * 10 + format[*at] - '0', 9999);
    return number;
}

// Answers the length of ";", or of a punctuation character and ";", behind a percent sign; or 0.
size_t SeparatorLength(std::string_view rest) {
    if (rest.starts_with(';')) return 1;
    const bool isMark = rest.size() > 1 && rest[1] == ';' && ispunct(static_cast<unsigned char>(rest[0]));
    // A percent sign is excluded so that "%%;" stays a literal percent sign with a semicolon
    // behind it. For "%,;" the answer is 2, and the comma becomes the decimal point.
    return isMark && rest[0] != '%' && rest[0] != '[' ? 2 : 0;
}

char UsualSeparator() {
    return static_cast<char>(GetDecimalPointChar());
}

// For example "05" becomes "5", "00" becomes "0", and "-05:00:00" becomes "-5:00:00". Text without
// digits comes back unchanged.
std::string WithoutZeros(std::string text) {  // removes zeros in front of the first number, but not its last digit
    const size_t start = text.find_first_of("0123456789");
    size_t end = start;
    while (end != std::string::npos && end + 1 < text.size() && text[end] == '0' && IsDigit(text[end + 1])) end++;
    return start == std::string::npos ? text : text.erase(start, end - start);
}

// The separator and the digits of a fraction below 1. It is never rounded up to 1.
std::string FractionText(double fraction, int32_t digits, int32_t rounded, char decimalPoint) {
    if (digits < 1) return {};
    digits = std::min(digits, kMostFractionDigits);
    char text[80];
    // Rounds to at least the wanted number of digits and cuts the surplus below. So 0.129 with two
    // digits gives ".13" when rounded is 0, but ".12" when rounded is 6, since "0.129000" is cut.
    // The clamp needs digits to be within the limit already.
    const auto end = std::to_chars(text, text + sizeof text, fraction, std::chars_format::fixed,
                                   std::clamp(rounded, digits, kMostFractionDigits));
    // Rounding has carried into the whole part, as when 0.9996 becomes "1.000" with three digits.
    // The caller has written the seconds from the unrounded value, so nines are given instead of a
    // carry that nobody would add.
    if (text[0] != '0') return decimalPoint + std::string(static_cast<size_t>(digits), '9');
    return decimalPoint + std::string(text + 2, end.ptr).substr(0, static_cast<size_t>(digits));
}

std::string ClockFormat() {  // the format for an offset from UTC
    const std::string& separator = GetLocaleInfo().formats[kLocaleTimeSeparator];
    return "%H" + separator + "%M" + separator + "%S";
}

// The number in a date code selects the length: "%x" is the short date, "%1x" the abbreviated and
// "%2x" the long one. Other numbers give the short date, too.
const std::string& LocaleFormatOf(const Token& token) {
    const auto& formats = GetLocaleInfo().formats;
    if (token.code == 'c') return formats[kLocaleDateAndTime];
    if (token.code == 'X') return formats[kLocaleTime];
    return formats[token.digits == 2 ? kLocaleLongDate : token.digits == 1 ? kLocaleAbbreviatedDate : kLocaleShortDate];
}

// The codes for seconds, with a fraction if the outer code asks for one.
std::string SecondsCode(const Token& token, int32_t digits) {
    // For three digits this is "%S%3u".
    return (token.alternate ? "%#S" : "%S") + (digits > 0 ? "%" + std::to_string(digits) + "u" : std::string());
}

// Replaces one locale code by the locale's own format. The number of the outer code goes to the
// seconds as their fraction, and its "#" goes to the codes listed in isNumber, so minutes keep
// their leading zero. Locale codes inside the locale's format are dropped, so the result needs no
// second expansion.
std::string ExpandCode(const Token& outer) {
    std::string expanded;
    const TimeFormat format(LocaleFormatOf(outer));
    for (const Token& token : format.Tokens()) {
        // strchr also finds the terminating zero, which is the code of a "%;" token. That is why
        // the kind is tested along with the code, here and below.
        const bool isNumber = token.kind == TimeFormat::kCode && std::strchr("HIdjm", token.code);
        if (token.kind == TimeFormat::kCode && token.code == 'S')
            expanded += SecondsCode(token, outer.digits);
        else if (isNumber && outer.alternate)
            expanded += std::string("%#") + token.code;
        else if (!std::strchr("cXx", token.code) || token.kind != TimeFormat::kCode)
            expanded += token.text;
    }
    return expanded;
}

// The text for a field that a time doesn't have. In texts that are read it leaves the field as it was.
std::string Placeholder(const Token& token, char decimalPoint) {
    // ReadAlong compares its input with these same texts, ignoring case, so changing one changes
    // both writing and reading. An empty one, as for D, is never matched there.
    switch (token.code) {
        case 'A':
            return "LWkNm";
        case 'B':
            return "LMnNm";
        case 'a':
            return "SWkNm";
        case 'b':
            return "SMnNm";
        case 'Y':
            return "YYYY";
        case 'y':
            return "YY";
        case 'm':
            return "MM";
        case 'd':
            return "DD";
        case 'w':
            return "0";
        case 'Z':
            return "###";
        case 'z':
            return "00:00:00";
        case 'p':
            return GetLocaleInfo().ampm[1];
        case 'u':
            return FractionText(0, token.digits, 0, decimalPoint);
        case 'D':
            return "";
        default:
            return "00";
    }
}

// Writes one code of a time whose fields are already known. after24 says that an hour of the
// 24-hour clock came earlier in the format, which selects other names for the halves of the day.
std::string FieldText(const Token& token, const tm& fields, const ATime128& time, int32_t available, bool utc,
                      bool after24, char decimalPoint) {
    const LocaleInfo& locale = GetLocaleInfo();
    switch (token.code) {
        case 'a':
            return locale.shortDays[static_cast<size_t>(fields.tm_wday)];
        case 'A':
            return locale.days[static_cast<size_t>(fields.tm_wday)];
        case 'b':
            return locale.shortMonths[static_cast<size_t>(fields.tm_mon)];
        case 'B':
            return locale.months[static_cast<size_t>(fields.tm_mon)];
        case 'p':
            return (after24 ? locale.ampm24 : locale.ampm)[fields.tm_hour >= 12];
        case 'D':
            return {};
        case 'u': {
            const int32_t digits = std::min(token.digits, kMostFractionDigits);
            // Never less than digits, so the cut below finds enough. Three digits with 19
            // available ask for 15, three with 6 available ask for 6, and 18 with 19 available ask
            // for 19. The substr skips the character in front of the separator and keeps the
            // separator and the wanted digits.
            const int32_t rounded = digits <= 15 && available >= 16 ? 15 : std::max(digits, std::min(available, 19));
            return digits < 1 ? std::string()
                              : ATimeFractionToText(time.fraction, rounded, decimalPoint)
                                    .substr(1, static_cast<size_t>(digits) + 1);
        }
        case 'z': {
            // The offset from UTC is found by reading the local fields as if they were UTC and
            // subtracting the real time. Where clocks show 14:30 at 13:30 UTC, the difference is
            // 3600 seconds, written as 01:00:00. With utc set, both are equal and the offset is
            // zero.
            ATime128 local = time;
            if (!utc) BrokenDownTimeToATime128(fields, 0, &local, true);
            std::string text;
            RelTimeToText(ClockFormat(), static_cast<double>(local.seconds - time.seconds), 0, decimalPoint, &text);
            return text;
        }
        case 'Z':
            if (utc) return locale.utcName;
            break;
        case 'y': {
            const int year = (fields.tm_year + 1900) % 100;
            return {static_cast<char>('0' + year / 10), static_cast<char>('0' + year % 10)};
        }
        default:
            break;
    }
    // The remaining codes go to strftime without their number or "#"; the caller handles "#"
    // afterwards. A result of 0 from strftime gives an empty string.
    const char format[] = {'%', token.code, 0};
    char text[254];
    return {text, strftime(text, sizeof text, format, &fields)};
}

// --- Reading

constexpr int32_t kFailed = 1;

constexpr char kBlanks[] = " \t\r\n";  // SkipBlanks alone stays in the line

// Whether nothing more is said. A text may end before its format does: "13:05" leaves the rest of a time as it was.
bool IsBlank(std::string_view text) {
    // Also true for an empty text, which the readers use to notice its end.
    return text.find_first_not_of(kBlanks) == std::string_view::npos;
}

// Whether a punctuation mark follows. If the format has another one there, the text means something else, such as a
// date instead of a time.
bool StartsWithMark(std::string_view text) {
    SkipBlanks(&text);
    return !text.empty() && ispunct(static_cast<unsigned char>(text[0]));
}

// Skips the literal text of a format. Blanks may differ, and a line's end may be one.
bool SkipLiteral(std::string_view literal, std::string_view* text) {
    // Works on a copy, so the text has not moved if the literal doesn't fit. Blanks in the literal
    // demand nothing: ", " also accepts "," alone. Where a missing blank matters, ReadAlong checks
    // for it before calling.
    std::string_view rest = *text;
    for (; !literal.empty(); literal.remove_prefix(1)) {
        SkipBlanks(&rest, kBlanks);
        if (IsBlank(literal.substr(0, 1))) continue;
        if (rest.empty() || rest[0] != literal[0]) return false;
        rest.remove_prefix(1);
    }
    *text = rest;
    return true;
}

// Reads a number of at most 18 digits, which always fit.
bool ReadDigits(std::string_view* text, size_t most, int64_t* value) {
    // The limit on digits lets numbers touch: with two at most, "1430" gives 14 and leaves "30".
    // Without any digit the value is 0 and the text stays where it was.
    std::string_view rest = *text;
    SkipBlanks(&rest);
    *value = 0;
    size_t count = 0;
    for (; count < std::min(most, rest.size()) && IsDigit(rest[count]); count++)
        *value = *value * 10 + rest[count] - '0';
    if (!count) return false;
    rest.remove_prefix(count);
    *text = rest;
    return true;
}

// Reads the separator and the digits behind it, in units of 2^-64.
bool ReadFraction(std::string_view* text, char decimalPoint, uint64_t* fraction) {
    std::string_view rest = *text;
    SkipBlanks(&rest);
    // A separator without a digit behind it is left in the text, since it may be punctuation.
    if (rest.size() < 2 || rest[0] != decimalPoint || !IsDigit(rest[1])) return false;
    size_t end = 1;
    while (end < rest.size() && IsDigit(rest[end])) end++;
    unsigned __int128 value = 0;
    // Goes from the last digit to the first, dividing by ten each time. For ".25" the 5 gives 0.5
    // and then (2 + 0.5) / 10 gives 0.25, in units of 2^-64. The value stays below 2^64 after each
    // step, so any number of digits fits and the cast loses nothing.
    for (size_t i = end - 1; i > 0; i--) value = (value + (static_cast<unsigned __int128>(rest[i] - '0') << 64)) / 10;
    *fraction = static_cast<uint64_t>(value);
    rest.remove_prefix(end);
    *text = rest;
    return true;
}

// The number of digits that a field takes at most, and the range to which ReadField pins its
// value.
struct FieldRange {
    char code;
    uint8_t digits;
    int16_t least, most;
};
constexpr FieldRange kFields[] = {
    {'H', 2, 0, 23}, {'I', 2, 0, 23},   {'M', 2, 0, 59},  {'S', 2, 0, 59}, {'d', 2, 1, 31}, {'m', 2, 1, 12},
    {'y', 2, 0, 99}, {'Y', 4, 1, 9999}, {'j', 3, 1, 366}, {'U', 2, 0, 53}, {'w', 1, 0, 6},  {'W', 2, 0, 99},
};

// Everything that a text says of a date and time.
struct ReadDate {
    // -1 means that the text said nothing about the field, and TakeOver then keeps the old value.
    // ampm is 0 or 1, the index of the half of the day.
    int64_t year = -1, month = -1, day = -1, yearDay = -1, hour = -1, minute = -1, second = -1, ampm = -1;
    bool is24 = false, any = false;
    bool isDoubtful = false;  // a number was beyond its range, or it can't be told where it begins: "230"
    bool lacksField = false;  // there was none before other text
    bool lacksCentury = false;  // the year has two digits, as in its format
    // In units of 2^-64, and of use only with hasFraction; otherwise the old fraction stays.
    uint64_t fraction = 0;
    bool hasFraction = false;

    // Expects values already in range. The first day and month found count, but the last year,
    // hour, minute and second do. Numbers of weeks and weekdays are accepted without any effect on
    // the date.
    void Set(char code, int64_t value) {
        any = true;
        switch (code) {
            case 'H':
                hour = value, is24 = true;
                break;
            case 'I':
                hour = value;
                break;
            case 'M':
                minute = value;
                break;
            case 'S':
                second = value;
                break;
            case 'd':
                if (day < 0) day = value;
                break;
            case 'm':
                if (month < 0) month = value;
                break;
            case 'y':
                // 68 means 2068 and 69 means 1969. TypedTextToAbsTime may replace the century
                // later by that of the old time.
                year = value < 69 ? 2000 + value : 1900 + value;
                break;
            case 'Y':
                year = value;
                break;
            case 'j':
                if (day < 0 && month < 0) yearDay = value;
                break;
            default:
                break;
        }
    }
};

// Reads one code and stores what it says. It takes all tokens, not just its own, because the
// neighbours decide how many digits a short year may have and where the name of a zone ends.
bool ReadField(const std::vector<Token>& tokens, size_t at, std::string_view* text, char decimalPoint, ReadDate* date) {
    const LocaleInfo& locale = GetLocaleInfo();
    const Token& token = tokens[at];
    const Token* const next = at + 1 < tokens.size() ? &tokens[at + 1] : nullptr;
    // A short year with text on both sides, or at an end of the format, may be typed with four
    // digits. Directly beside another code it gets two, or else "%y%m%d" would take "2612" of
    // "261224" as the year.
    const bool isApart =
        (!at || tokens[at - 1].kind == TimeFormat::kText) && (!next || next->kind == TimeFormat::kText);
    for (const FieldRange& field : kFields) {
        if (field.code != token.code) continue;
        int64_t value;
        const bool isYear = token.code == 'Y' || (token.code == 'y' && isApart);
        if (!ReadDigits(text, isYear ? 4 : field.digits, &value)) return false;
        date->lacksCentury |= token.code == 'y' && value < 100;
        if (isYear) {  // in full or short, as people write it: times have no years below 100
            date->Set(value < 100 ? 'y' : 'Y', value);
            return true;
        }
        // A number out of range is pinned and marked, not refused: month 30 becomes 12.
        // TextToAbsTime accepts that, whereas TypedTextToAbsTime refuses the text.
        const int64_t pinned = std::clamp<int64_t>(value, field.least, field.most);
        date->isDoubtful |= pinned != value;
        date->Set(token.code == 'I' && pinned > 12 ? 'H' : token.code, pinned);  // "15:30" is meant for 24 hours
        return true;
    }
    switch (token.code) {
        case 'u':
            return date->hasFraction = ReadFraction(text, decimalPoint, &date->fraction);
        case 'a':
            // The name of the day is passed over and not compared with the date.
            return MatchLocaleName(locale.shortDays, text) >= 0;
        case 'A':
            return MatchLocaleName(locale.days, text) >= 0;
        case 'b':
        case 'B': {
            const int32_t month = MatchLocaleName(token.code == 'b' ? locale.shortMonths : locale.months, text);
            if (month >= 0) date->Set('m', month + 1);
            return month >= 0;
        }
        case 'p': {
            const int32_t found = MatchLocaleName(locale.ampm, text);
            if (found >= 0 && date->ampm < 0) date->ampm = found;
            // Behind an hour of the 24-hour clock the half of the day may be missing, since the
            // hour says enough.
            return found >= 0 || date->is24;
        }
        case 'z': {
            double offset;
            // The offset is read to get past it, but its value is dropped: the time isn't shifted
            // by it.
            return !TextToRelTime(ClockFormat(), text, &offset, decimalPoint);
        }
        case 'Z':
            // The name of a zone isn't recognised, just skipped: up to the next literal text of
            // the format, over letters if another code follows directly, or to the end of the text
            // if the format ends here.
            if (next && next->kind == TimeFormat::kText) {
                const size_t found = text->find(next->text);
                if (found == std::string_view::npos) return false;
                text->remove_prefix(found);
            } else if (next) {
                while (!text->empty() && IsLetter(text->front())) text->remove_prefix(1);
            } else {
                text->remove_prefix(text->size());
            }
            return true;
        default:
            return false;
    }
}

// From the largest to the smallest. RelTimeToText depends on this order when it hands the
// remainder down.
constexpr struct {
    char code;
    int32_t seconds;
} kUnits[] = {{'W', 604800}, {'D', 86400}, {'H', 3600}, {'M', 60}, {'S', 1}};

// 0 marks a code that isn't a unit of durations. IsValidForDurations uses this as its test.
int32_t UnitOf(char code) {
    for (const auto& unit : kUnits)
        if (unit.code == code) return unit.seconds;
    return 0;
}

}  // namespace

TimeFormat::TimeFormat(std::string_view format) {
    // Neighbouring literal characters are collected in one token, so a text token has at least one
    // character.
    const auto addText = [&](char c) {
        if (m_tokens.empty() || m_tokens.back().kind != kText) m_tokens.emplace_back();
        m_tokens.back().text += c;
    };
    for (size_t at = 0; at < format.size();) {
        const size_t start = at++;
        if (format[start] != '%') {
            addText(format[start]);
            continue;
        }
        Token token;
        if (const size_t length = SeparatorLength(format.substr(at))) {
            token.kind = kSeparator;
            token.code = length == 2 ? format[at] : '\0';
            at += length;
        } else {
            token.alternate = at < format.size() && format[at] == '#';
            at += token.alternate;
            token.digits = ReadNumber(format, &at);
            // A number behind a point replaces the one in front of it, so "%3u" and "%.3u" mean
            // the same.
            if (at < format.size() && format[at] == '.') token.digits = ReadNumber(format, &++at);
            // The format ended within a code. The tokens found so far remain, and the unfinished
            // code leaves none.
            if (at == format.size()) {
                m_isCut = true;
                return;
            }
            token.kind = kCode;
            token.code = format[at];
            if (!std::strchr(kCodes, token.code)) {  // the unknown code becomes text
                // The position isn't advanced, so the next round adds this character as text,
                // while the percent sign and number in front of it are lost: "%3q" becomes "q".
                m_hasUnknownCode = true;
                continue;
            }
            at++;
            if (token.code == '%') {
                addText('%');
                continue;
            }
        }
        // The original spelling is kept because the expansion of formats puts them together again
        // from it.
        token.text = format.substr(start, at - start);
        m_tokens.push_back(token);
    }
}

// Demands at least one unit and at most one fraction. Locale codes such as "%X" are refused here,
// so they have to be expanded first.
bool TimeFormat::IsValidForDurations() const {
    int32_t units = 0, fractions = 0;
    for (const Token& token : m_tokens) {
        if (token.kind != kCode) continue;
        if (UnitOf(token.code))
            units++;
        else if (token.code == 'u')
            fractions++;
        else
            return false;
    }
    return IsValid() && units && fractions < 2;
}

std::string ExpandTimeFormat(std::string_view text) {
    std::string expanded;
    const TimeFormat format(text);
    for (const Token& token : format.Tokens()) {
        if (token.kind == TimeFormat::kCode && std::strchr("cXx", token.code))
            expanded += ExpandCode(token);
        else if (token.kind == TimeFormat::kCode && token.code == 'S')
            expanded += SecondsCode(token, token.digits);
        else if (token.kind == TimeFormat::kText)
            for (char c : token.text) expanded += c == '%' ? "%%" : std::string(1, c);
        else
            expanded += token.text;
    }
    return expanded;
}

// A negative number asks for no fraction. With 3 the format is "%.3X %x", and the expansion turns
// the 3 into a "%3u" behind the seconds.
std::string DefaultTimeFormat(int32_t fractionDigits) {
    return ExpandTimeFormat(fractionDigits < 0 ? "%X %x" : "%." + std::to_string(fractionDigits) + "X %x");
}

static std::string DurationFormatOfFields(int32_t fields, int32_t fractionDigits, bool alternate) {
    const std::string& separator = GetLocaleInfo().formats[kLocaleTimeSeparator];
    std::string format = fields > 2   ? "%H" + separator + "%M" + separator + "%S"
                         : fields > 1 ? "%M" + separator + "%S"
                                      : "%S";
    // Goes right behind the first percent sign, so the leading field alone loses its zero:
    // "%#H:%M:%S".
    if (alternate) format.insert(1, "#");
    return fractionDigits > 0 ? format + "%" + std::to_string(fractionDigits) + "u" : format;
}
std::string DurationFormat(double seconds, int32_t fractionDigits, bool alternate) {
    const double size = std::fabs(seconds);
    return DurationFormatOfFields(size >= 3600 ? 3 : size >= 60 ? 2 : 1, fractionDigits, alternate);
}
// Chooses the format by what was typed, not by size: "5:30" has two fields and is read as minutes
// and seconds, "1:02:03" has three. An empty separator must end the count, since every text starts
// with it.
std::string DurationFormatOf(std::string_view text, int32_t fractionDigits, bool alternate) {
    const std::string& separator = GetLocaleInfo().formats[kLocaleTimeSeparator];
    text.remove_prefix(std::min(text.find_first_not_of(" +-"), text.size()));
    int32_t fields = 1;
    for (; fields < 3; fields++) {
        text.remove_prefix(std::min(text.find_first_not_of("0123456789"), text.size()));
        if (separator.empty() || !text.starts_with(separator)) break;
        text.remove_prefix(separator.size());
    }
    return DurationFormatOfFields(fields, fractionDigits, alternate);
}

void AbsTimeToText(std::string_view expandedFormat, const ATime128& time, int32_t digitsAvailable, bool utc,
                   char decimalPoint, std::string* out) {
    tm fields = {};
    // The fields are valid only if this holds; otherwise a placeholder is written for the codes.
    const bool known = IsSupportedTime(time) && !ATime128ToBrokenDownTime(time, &fields, utc);
    bool after24 = false;
    const TimeFormat format(expandedFormat);
    for (const Token& token : format.Tokens()) {
        if (token.kind == TimeFormat::kText) *out += token.text;
        if (token.kind == TimeFormat::kSeparator) decimalPoint = token.code ? token.code : UsualSeparator();
        if (token.kind != TimeFormat::kCode) continue;
        const std::string text = known ? FieldText(token, fields, time, digitsAvailable, utc, after24, decimalPoint)
                                       : Placeholder(token, decimalPoint);
        *out += token.alternate ? WithoutZeros(text) : text;
        // Set after the code was written, so it affects names of the half day that stand behind
        // the hour, not in front of it.
        after24 |= token.code == 'H';
    }
}

void RelTimeToText(std::string_view formatText, double seconds, int32_t digitsAvailable, char decimalPoint,
                   std::string* out) {
    const TimeFormat format(formatText);
    // The counts are worked out before anything is written, so the order of codes in the format
    // doesn't matter. A unit missing from the format leaves its share to smaller ones: 90061
    // seconds with "%H:%M:%S" give 25:01:01, without days.
    double rest = std::fabs(seconds), counts[std::size(kUnits)] = {};
    for (size_t i = 0; i < std::size(kUnits); i++) {
        const auto isThis = [&](const Token& token) {
            return token.kind == TimeFormat::kCode && token.code == kUnits[i].code;
        };
        if (std::none_of(format.Tokens().begin(), format.Tokens().end(), isThis)) continue;
        counts[i] = std::floor(rest / kUnits[i].seconds);
        rest = std::max(rest - counts[i] * kUnits[i].seconds, 0.0);
    }
    // The sign goes directly in front of the first count, behind any leading text, and is written
    // once: -0.4 with "%S%1u" gives "-00.4". A negative zero gets none.
    bool sign = std::signbit(seconds) && seconds != 0;
    for (const Token& token : format.Tokens()) {
        if (token.kind == TimeFormat::kText) *out += token.text;
        if (token.kind == TimeFormat::kSeparator) decimalPoint = token.code ? token.code : UsualSeparator();
        if (token.kind != TimeFormat::kCode) continue;
        if (token.code == 'u') {
            *out += FractionText(rest - std::floor(rest), token.digits, digitsAvailable, decimalPoint);
            continue;
        }
        if (sign) *out += '-';
        sign = false;
        for (size_t i = 0; i < std::size(kUnits); i++) {
            if (kUnits[i].code != token.code) continue;
            // The largest double has 309 digits in fixed notation, so each count fits.
            char text[400];
            const std::string count(
                text, std::to_chars(text, text + sizeof text, counts[i], std::chars_format::fixed, 0).ptr);
            *out += count.size() == 1 && !token.alternate ? "0" + count : count;
        }
    }
}

// Adds up the numbers of a duration. They aren't held to clock ranges: "0:90" with "%H:%M" is 90
// minutes. The text may end early, so "5" alone is five hours there. Apart from the early return,
// both outputs are written even when the result is a failure.
MgErr TextToRelTime(std::string_view formatText, std::string_view* text, double* seconds, char decimalPoint) {
    std::string_view rest = *text;
    bool negative = false, isFirst = true;
    const auto takeSign = [&] {
        const size_t length = std::min(rest.find_first_not_of(" +-"), rest.size());
        negative |= rest.substr(0, length).find('-') != std::string_view::npos;
        rest.remove_prefix(length);
    };
    takeSign();
    // ReadReal gets the original text, not rest, so it sees the sign that was skipped here.
    if (rest.size() >= 3 && (!strncasecmp(rest.data(), "inf", 3) || !strncasecmp(rest.data(), "nan", 3))) {
        *seconds = static_cast<double>(ReadReal(text, decimalPoint));
        return kErrNone;
    }
    double sum = 0;
    bool good = false;
    const TimeFormat format(formatText);
    for (const Token& token : format.Tokens()) {
        if (IsBlank(rest)) break;
        if (token.kind == TimeFormat::kSeparator) {
            decimalPoint = token.code ? token.code : UsualSeparator();
        } else if (token.kind == TimeFormat::kText) {
            good = SkipLiteral(token.text, &rest);
            // Other literal text may be missing if no mark stands in its place: "1 30" is read
            // with "%H:%M" like "1:30", but "1.30" is refused.
            if (!good && StartsWithMark(rest)) break;
        } else if (token.code == 'u') {
            uint64_t fraction = 0;  // whole seconds may have no fraction
            good = ReadFraction(&rest, decimalPoint, &fraction) || good;
            // The divisor is 2^64, which brings the fraction back to seconds.
            sum += static_cast<double>(fraction) / 18446744073709551616.0;
        } else {
            if (std::exchange(isFirst, false)) takeSign();  // it may stand behind text of the format: "T -00:30"
            int64_t count = 0;
            good = ReadDigits(&rest, 18, &count);
            sum += static_cast<double>(count) * UnitOf(token.code);
        }
    }
    *seconds = negative ? -sum : sum;
    *text = rest;
    return good ? kErrNone : kFailed;
}

// Gives midnight of January 1, 1904 as a starting point for texts that may leave fields out.
// TypedTextToAbsTime treats times so close to zero as having no date of their own.
ATime128 TimeToReadInto(bool utc) {
    tm fields{};
    fields.tm_year = 4;
    fields.tm_mday = 1;
    fields.tm_isdst = -1;
    ATime128 time{};
    BrokenDownTimeToATime128(fields, 0, &time, utc);
    return time;
}

// How texts are read into 10:00:00 of 2024-03-05:
//
//   format               text                       time
//   %H:%M:%S %d.%m.%Y    14:30:05 24.12.2026        14:30:05  2026-12-24
//                        14:30:05 24.12.2026;7      the same, and ";7" is left
//                        14:30                      14:30:00  2024-03-05    the text may end early,
//                        14:30:05 .12.2026          14:30:05  2026-12-05    and lack a field, but nothing between them
//                        143005 24122026            14:30:05  2026-12-24    but digits may touch
//
// When this doesn't fit, the seconds may lack, as by %H:%M %d.%m.%Y:
//
//                        14:30 24.12.2026           14:30:00  2026-12-24
//
// So they may when a field would lack otherwise, and none does then:
//
//   %H %M %S %d %b       14 30 24 Dec               14:30:00  2024-12-24    not 14:30:24 of the fifth
//
// What people type may lack more. The first of these readings that fits counts, or better the first without gaps:
//
//   as above, but with all that stands between numbers
//   without seconds      14:30 24.12.2026           14:30:00  2026-12-24
//     nor marks          1430 24.12.2026            the same
//   without minutes      14 24.12.2026              14:00:00  2026-12-24    as by %H %d.%m.%Y
//   without marks        143005 24.12.2026          14:30:05  2026-12-24
//
//   else it is refused   14:30: 24.12.2026, 930 24.12.2026
namespace {

// What may lack between two numbers: nothing; marks, as in "15 16"; or all, if their digits touch, as in "20261224".
enum class MayLack : uint8_t { kNothing, kMarks, kAll };

// One attempt to fit the text to the tokens. Missing fields don't stop it but are noted in the
// date, and ReadFirstThatFits decides about them. What follows the last token stays in the text.
bool ReadAlong(const std::vector<Token>& tokens, MayLack mayLack, char decimalPoint, std::string_view* text,
               ReadDate* date) {
    // Keeps the look at the character before the current one, below, from going in front of the
    // text.
    const char* const start = text->data();
    bool good = false, touches = false, isSplit = false;  // touches: the last number follows another one directly
    for (size_t i = 0; i < tokens.size(); i++) {
        const Token& token = tokens[i];
        const bool isText = token.kind == TimeFormat::kText, isBlank = isText && IsBlank(token.text);
        if (IsBlank(*text)) {
            if (!isText) continue;
            SkipLiteral(token.text, text);
            // Digits that touch must reach a blank in the format, or its end, before the text may
            // stop. With "%H:%M:%S %d" this pass accepts "143005" but not "1430", which stops at
            // the second colon.
            return good && (isBlank || !touches);  // "2020" isn't the 20th of December
        }
        if (token.kind == TimeFormat::kSeparator) {
            decimalPoint = token.code ? token.code : UsualSeparator();
        } else if (isText) {
            const bool isBehindNumber = text->data() > start && IsDigit(text->data()[-1]);
            touches = isBehindNumber && IsDigit(text->front());
            isSplit |= touches;
            // A blank may always lack beside a word or a zone: "2:30PM", "14:30-05:00". Behind a whole time "PM" may lack
            // as well: "14:30:05.250".
            const char next = i + 1 < tokens.size() ? tokens[i + 1].code : '\0';
            const bool isWhole = date->second >= 0 && mayLack != MayLack::kMarks;
            const bool isOptional = (next | 0x20) == 'z' || (next == 'p' && isWhole);
            const bool lacksBlank =
                isBlank && isBehindNumber && std::strchr(isOptional ? "0123456789" : "0123456789.,:/-", text->front());
            good = !lacksBlank && SkipLiteral(token.text, text);
            if (good) continue;
            const bool isWord = !isascii(token.text[0]);  // "2026年" isn't 20時
            // With kMarks any literal but a blank may be missing. With kAll even a blank may,
            // provided that the digits touch and the literal doesn't begin with a character beyond
            // ASCII.
            const bool isAllowed =
                mayLack == MayLack::kMarks ? !isBlank : mayLack == MayLack::kAll && touches && !isWord;
            if (!isAllowed) return false;
            SkipBlanks(text);
            // Where a literal was left out, a number has to follow.
            if (!IsDigit(text->front())) return false;
        } else {
            const char* const field = text->data();
            good = ReadField(tokens, i, text, decimalPoint, date);
            // A single digit behind touching ones shows that the split is a guess: "230" gives
            // hour 23 and minute 0.
            date->isDoubtful |= touches && text->data() == field + 1;
            const std::string placeholder = good ? "" : Placeholder(token, decimalPoint);
            // A placeholder counts as read but sets nothing, so the old value of the field
            // survives.
            if (!placeholder.empty() && text->size() >= placeholder.size() &&
                !strncasecmp(placeholder.data(), text->data(), placeholder.size())) {
                text->remove_prefix(placeholder.size());
                good = true;
            }
            date->lacksField |= !good && token.code != 'p' && token.code != 'u';
        }
    }
    date->isDoubtful |= isSplit && !IsBlank(*text);  // "2026-12-25" isn't 20:26
    return good;
}

// The format as people write it without its seconds ('S'), or minutes and seconds ('M'). The mark in front of them
// goes, too, or else the word behind them. At the end of a format nothing changes, since texts may end early.
std::vector<Token> Without(char code, std::vector<Token> tokens) {
    const auto isMark = [](char c) { return ispunct(static_cast<unsigned char>(c)) != 0; };
    const auto at = std::find_if(tokens.begin(), tokens.end(), [code](const Token& t) { return t.code == code; });
    // Finds the place behind the last code to be removed. Fractions and separator codes that
    // follow go along with it. For M in "%H:%M:%S %d" everything from the minutes to the seconds
    // goes, together with the first colon, which leaves "%H %d".
    const auto last = std::find_if(tokens.rbegin(), tokens.rend(), [code](const Token& t) {
                          return t.code == code || t.code == 'S';
                      }).base();
    const auto end = std::find_if(last, tokens.end(),
                                  [](const Token& t) { return t.code != 'u' && t.kind != TimeFormat::kSeparator; });
    // The first token has nothing in front of it to take a mark from, so the format stays as it is
    // then, too.
    if (at == tokens.begin() || at == tokens.end() || end == tokens.end()) return tokens;
    std::string &before = (at - 1)->text, &behind = end->text;
    if (isMark(before.back()))
        before.pop_back();
    else
        while (!behind.empty() && !isMark(behind[0]) && !IsBlank(behind.substr(0, 1))) behind.erase(0, 1);
    tokens.erase(at, end);
    // ReadAlong would take an empty literal for a blank and demand one in the text.
    std::erase_if(tokens, [](const Token& t) { return t.text.empty(); });
    return tokens;
}

MgErr TakeOver(ReadDate date, bool utc, ATime128* time) {
    tm fields;
    // If the old time can't be split into fields, those of time zero fill the gaps.
    if (ATime128ToBrokenDownTime(*time, &fields, utc)) ATime128ToBrokenDownTime({0, 0}, &fields, utc);
    // This happens before the checks below. A caller that must keep its old time on failure has to
    // pass a copy.
    if (date.hasFraction) time->fraction = date.fraction;
    if (!date.any) return kErrNone;
    if (date.year > 99 && date.year < 1000) return kFailed;  // "206" was to be another year
    if (date.ampm >= 0 && date.hour < 0) return kFailed;  // "2 PM" isn't in February
    // 12 AM gives 0, 12 PM gives 12 and 7 PM gives 19. With a 24-hour value the half of the day is
    // ignored.
    if (date.ampm >= 0 && !date.is24) date.hour = date.hour % 12 + 12 * date.ampm;
    const auto take = [](int64_t value, int* field, int64_t base) {
        if (value >= 0) *field = static_cast<int>(value - base);
    };
    take(date.year, &fields.tm_year, 1900);
    take(date.month, &fields.tm_mon, 1);
    take(date.day, &fields.tm_mday, 0);
    take(date.hour, &fields.tm_hour, 0);
    take(date.minute, &fields.tm_min, 0);
    take(date.second, &fields.tm_sec, 0);
    // An old day that the new month lacks is moved to its end: if only the month of January 31,
    // 2024 changes to February, the 29th results. A day given in the text isn't touched here.
    if (date.day < 0)
        fields.tm_mday = std::min(fields.tm_mday, LastDayOfMonth(fields.tm_year + 1900, fields.tm_mon + 1));
    // The fields still carry the daylight saving state of the old date; -1 has it determined anew
    // for the new one.
    fields.tm_isdst = -1;
    if (date.yearDay > 0) {  // days count from the first of January
        tm first = fields;
        first.tm_mon = 0;
        first.tm_mday = 1;
        ATime128 start;
        // Calculated in UTC, where each day has 86400 seconds, so no change of clocks shifts the
        // hour. Day 60 of 2024 is 59 days after January 1, which is February 29.
        if (const MgErr err = BrokenDownTimeToATime128(first, 0, &start, true)) return err;
        start.seconds += (date.yearDay - 1) * 86400;
        if (const MgErr err = ATime128ToBrokenDownTime(start, &fields, true)) return err;
        fields.tm_isdst = -1;
    }
    const MgErr err = BrokenDownTimeToATime128(fields, time->fraction, time, utc);
    ClampATime128(time);
    return err;
}

// Holds a reference, so the vector of tokens must outlive the call that reads along it.
struct Reading {
    const std::vector<Token>& tokens;
    MayLack mayLack;
};
bool ReadFirstThatFits(std::initializer_list<Reading> readings, char decimalPoint, std::string_view* text,
                       ReadDate* date) {
    // The first round takes only readings without a missing field, the second accepts them. So a
    // later format that fits fully wins over an earlier one with a gap.
    for (const bool mayLackFields : {false, true}) {
        for (const auto& [tokens, mayLack] : readings) {
            std::string_view rest = *text;
            *date = {};
            if (!ReadAlong(tokens, mayLack, decimalPoint, &rest, date)) continue;
            if (date->lacksField && !mayLackFields) continue;
            // With marks missing and a number in doubt as well, too much would be guessed, so this
            // holds in both rounds.
            if (date->isDoubtful && mayLack == MayLack::kMarks) continue;
            *text = rest;
            return true;
        }
    }
    return false;
}

}  // namespace

// The lenient reader: pinned numbers are accepted, and text behind the date is left for the
// caller.
MgErr TextToAbsTime(std::string_view formatText, std::string_view* text, ATime128* time, bool utc, char decimalPoint) {
    const TimeFormat format(ExpandTimeFormat(formatText));
    const std::vector<Token>& whole = format.Tokens();
    const std::vector<Token> withoutSeconds = Without('S', whole);
    ReadDate date;
    if (!ReadFirstThatFits({{whole, MayLack::kAll}, {withoutSeconds, MayLack::kNothing}}, decimalPoint, text, &date))
        return kFailed;
    return TakeOver(date, utc, time);
}

// The strict reader for input by hand. It tries more formats than TextToAbsTime but refuses
// doubtful numbers and dates that don't exist. The time changes only on success, while the text
// may have moved before a later check fails.
MgErr TypedTextToAbsTime(std::string_view formatText, std::string_view* text, ATime128* time, bool utc,
                         char decimalPoint) {
    const TimeFormat format(ExpandTimeFormat(formatText));
    const std::vector<Token>& whole = format.Tokens();
    const std::vector<Token> withoutSeconds = Without('S', whole), withoutMinutes = Without('M', whole);
    ReadDate date;
    // The order decides between meanings. "143005 24.12.2026" reaches the last entry because the
    // shorter formats find a digit where they need a blank.
    if (!ReadFirstThatFits({{whole, MayLack::kNothing},
                            {withoutSeconds, MayLack::kNothing},
                            {withoutSeconds, MayLack::kMarks},
                            {withoutMinutes, MayLack::kNothing},
                            {whole, MayLack::kMarks}},
                           decimalPoint, text, &date))
        return kFailed;
    if (date.isDoubtful) return kFailed;  // "30/12/2026" isn't in December where months come first
    // "7:05 PM" is in the evening also where 24 hours show.
    if (const int32_t half = MatchLocaleName(GetLocaleInfo().ampm, text); half >= 0) {
        date.ampm = half;
        // An hour read by "%H" had set this, which would make TakeOver ignore the half of the day.
        // Now "7:05 PM" becomes 19:05, and "19:05 PM" stays as it is.
        date.is24 = date.hour > 12;
    }
    date.hasFraction |= date.second >= 0;  // whole seconds have none left from the old time
    tm shown;
    // Who changes something else leaves the year as it was. The first day of 1904 stands for no date.
    const bool hadDate = std::abs(time->seconds) > 86400 && !ATime128ToBrokenDownTime(*time, &shown, utc);
    // tm_year counts from 1900, so the difference is a multiple of 100 when the last two digits
    // agree. "26" typed over a date in 1926 thus remains 1926 and doesn't become 2026.
    if (date.lacksCentury && hadDate && (date.year - shown.tm_year) % 100 == 0) date.year = shown.tm_year + 1900;
    ATime128 read = *time;
    if (const MgErr err = TakeOver(date, utc, &read)) return err;
    // The result is split into fields again and compared with the day and year that were read. If
    // the conversion had to move either, the date typed doesn't exist or is out of range.
    const bool isThere = !ATime128ToBrokenDownTime(read, &shown, utc) && (date.day < 0 || date.day == shown.tm_mday) &&
                         (date.year < 0 || date.year == shown.tm_year + 1900);
    if (!isThere) return kFailed;  // the 31st of February, or a year before 1600
    *time = read;
    return kErrNone;
}
