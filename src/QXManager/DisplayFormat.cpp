#include "QXManager/DisplayFormat.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>

#include "QXManager/TimeFormat.h"
#include "mgcore/DebugStream.h"
#include "mgcore/NumToText.h"
#include "mgcore/PackedDecimal.h"
#include "mgcore/Settings.h"
#include "mgcore/Strings.h"

namespace {

// The separators that the settings choose.
struct Separators {
    int32_t time = GetSetting("timeSeparatorChar"), date = GetSetting("dateSeparatorChar");
    Separators() {
        if (!time) time = ':';
        if (!date) date = '/';
    }
};

// The parts of a time to show, as the codes for absolute times have them.
enum TimeFlags : int32_t {
    kFractionDigits = 0xF,
    kShowTime = 0x10,
    k24Hours = 0x20,
    kSeconds = 0x40,
    kShowDate = 0x80,
    kDayFirst = 0x100,
    kYear = 0x200,
    kYearFirst = 0x400,
    kLongYear = 0x800,
    kLocaleTimeForm = 0x1000,
    kLocaleDateForm = 0x2000,
};

bool IsLetter(char c) {
    return (c | 0x20) >= 'a' && (c | 0x20) <= 'z';
}
bool IsTime(char conversion) {
    return conversion == 't' || conversion == 'T';
}

int32_t ReadNumber(std::string_view text, size_t* at) {
    int32_t number = 0;
    for (; *at < text.size() && IsDigit(text[*at]); ++*at) number = std::min(number * 10 + text[*at] - '0', 9999);
    return number;
}

int32_t TimeFlagsOf(const std::string& timeFormat) {
    int32_t flags = 0, digits = 0;
    const TimeFormat parsed(timeFormat);
    for (const TimeFormat::Token& token : parsed.Tokens()) {
        if (token.kind != TimeFormat::kCode) continue;
        switch (token.code) {
            case 'A':
            case 'B':
            case 'U':
            case 'W':
            case 'a':
            case 'b':
            case 'd':
            case 'j':
            case 'm':
            case 'w':
                flags |= kShowDate;
                break;
            case 'H':
                flags |= kShowTime | k24Hours;
                break;
            case 'I':
            case 'M':
                flags |= kShowTime;
                break;
            case 'S':
                flags |= kShowTime | kSeconds;
                break;
            case 'Y':
                flags |= kShowDate | kYear | kLongYear;
                break;
            case 'y':
                flags |= kShowDate | kYear;
                break;
            case 'X':
                flags |= kShowTime | kLocaleTimeForm;
                break;
            case 'c':
                flags |= kLocaleTimeForm | kLocaleDateForm;
                break;
            case 'x':
                flags |= kShowDate | kLocaleDateForm;
                break;
            default:
                break;
        }
        if (strchr("Xcu", token.code)) digits = token.digits & kFractionDigits;
    }
    return flags + digits;
}

std::string AbsoluteTimeFormat(int32_t flags) {
    const auto has = [flags](int32_t all) { return (flags & all) == all; };
    static const Separators separators;
    const std::string timeSeparator(1, static_cast<char>(separators.time)),
        dateSeparator(1, static_cast<char>(separators.date));
    const int32_t digits = flags & kFractionDigits;
    const std::string fraction = digits ? "%" + std::to_string(digits) + "u" : "";
    std::string text = "%<";
    if (has(kShowTime | kLocaleTimeForm)) {
        text += "%X" + fraction;
    } else if (has(kShowTime)) {
        text += (has(k24Hours) ? "%H" : "%I") + timeSeparator + "%M";
        if (has(kSeconds)) text += timeSeparator + "%S" + fraction;
        if (!has(k24Hours)) text += " %p";
    }
    if (has(kShowDate)) {
        if (has(kShowTime)) text += '\n';
        const std::string year = has(kLongYear) ? "%Y" : "%y";
        if (has(kLocaleDateForm)) {
            text += "%x";
        } else {
            if (has(kYear | kYearFirst)) text += year + dateSeparator;
            text += has(kDayFirst) ? "%d" + dateSeparator + "%m" : "%m" + dateSeparator + "%d";
            if (has(kYear) && !has(kYearFirst)) text += dateSeparator + year;
        }
    }
    return text + ">T";
}

int32_t DecimalExponent(long double value) {
    return value == 0 ? 0 : static_cast<int32_t>(std::floor(std::log10(std::fabs(value))));
}

}  // namespace

int32_t ParseDisplayFormat(std::string_view* text, DisplayFormat* format) {
    const char separator = format->decimalSeparator;
    *format = DisplayFormat();
    format->conversion = 0;
    format->precision = -1;
    format->decimalSeparator = separator;
    if (!text->starts_with('%')) return kFormatLacksPercent;

    size_t at = 1;
    const auto now = [&] { return at < text->size() ? (*text)[at] : '\0'; };
    if (now() != '0') {
        const size_t start = at;
        ReadNumber(*text, &at);
        if (at > start && now() == '$')
            at++;
        else
            at = start;
    }
    const std::string_view rest = text->substr(at);
    if (const bool isMark = rest.starts_with(",;") || rest.starts_with(".;"); isMark || rest.starts_with(';')) {
        format->conversion = '.';
        format->decimalSeparator = isMark ? rest[0] : '\0';
        text->remove_prefix(at + 1 + isMark);
        return 0;
    }
    for (; now() && strchr("-^#+0", now()); at++) {
        bool zero = format->padChar == '0';
        bool* const flag = now() == '-'   ? &format->leftJustify
                           : now() == '^' ? &format->engineering
                           : now() == '#' ? &format->alternate
                           : now() == '+' ? &format->forceSign
                                          : &zero;
        if (*flag) {
            text->remove_prefix(at);
            return kFormatRepeatsFlag;
        }
        *flag = true;
        if (zero) format->padChar = '0';
    }
    format->width = ReadNumber(*text, &at);
    if (now() == '.' || now() == '_') {
        format->significant = now() == '_';
        at++;
        if (IsDigit(now())) format->precision = ReadNumber(*text, &at);
    }
    if (now() == '<') {
        const size_t start = ++at;
        while (at < text->size() && !(now() == '>' && (at == start || (*text)[at - 1] != '%'))) at++;
        format->timeFormat = text->substr(start, at - start);
        if (at < text->size()) at++;
    }
    const char letter = now();
    text->remove_prefix(std::min(at + IsLetter(letter), text->size()));
    if (!IsLetter(letter)) return kFormatLacksLetter;
    format->conversion = letter;
    return 0;
}

std::string DisplayFormatToString(const DisplayFormat& format) {
    if (!format.conversion) return {};
    std::string text = "%";
    if (format.leftJustify) text += '-';
    if (format.forceSign) text += '+';
    if (format.engineering) text += '^';
    if (format.alternate) text += '#';
    if (format.padChar == '0') text += '0';
    if (format.width > 0) text += std::to_string(format.width);
    if (format.significant)
        text += '_';
    else if (format.precision != -1)
        text += '.';
    if (format.precision != -1) text += std::to_string(format.precision);
    return text + format.conversion;
}

int32_t DefaultPrecision(const DisplayFormat& format) {
    switch (format.conversion) {
        case 'T':
        case 't':
            return 3;
        case 'b':
        case 'd':
        case 'h':
        case 'o':
        case 'u':
        case 'x':
            return 0;
        case 'e':
        case 'f':
        case 'g':
        case 'p':
            return 6;
        default:
            DbgMsg(kDWarnInternal) << "What is default precision?";
            return 0;
    }
}

bool FormatSegment::IsValid() const {
    if (isText) return true;
    if (error) return false;
    if (!display.timeFormat.empty()) {
        const TimeFormat time(display.timeFormat);
        return display.conversion == 'T' ? time.IsValid() : time.IsValidForDurations();
    }
    return strchr(".Tbdefgopstux", display.conversion) != nullptr;
}

int32_t FormatSegment::Precision() const {
    if (display.timeFormat.empty()) return display.precision == -1 ? DefaultPrecision(display) : display.precision;
    const TimeFormat time(display.timeFormat);
    for (const TimeFormat::Token& token : time.Tokens())
        if (token.kind == TimeFormat::kCode && strchr("uXcS", token.code) && (token.code == 'u' || token.digits))
            return token.digits;
    return 0;
}

char FormatSegment::DecimalPoint() const {
    return display.decimalSeparator ? display.decimalSeparator : static_cast<char>(GetDecimalPointChar());
}

std::vector<FormatSegment> ParseFormatText(std::string_view text, bool* valid) {
    std::vector<FormatSegment> segments;
    char separator = 0;
    bool allValid = true, hasConversion = false;
    while (!text.empty()) {
        FormatSegment segment;
        const auto isConversion = [&] { return text.size() > 1 && text[0] == '%' && text[1] != '%'; };
        if (isConversion()) {
            const std::string_view start = text;
            segment.display.decimalSeparator = separator;
            segment.error = ParseDisplayFormat(&text, &segment.display);
            separator = segment.display.decimalSeparator;
            if (!segment.error && !segment.display.timeFormat.empty() && !IsTime(segment.display.conversion))
                segment.error = kFormatHasBadTime;
            segment.text = start.substr(0, start.size() - text.size());
            hasConversion = true;
        } else {
            segment.isText = true;
            while (!text.empty() && !isConversion()) {
                segment.text += text[0];
                text.remove_prefix(text.starts_with("%%") ? 2 : 1);
            }
        }
        allValid &= segment.IsValid();
        segments.push_back(std::move(segment));
        if (segments.back().error) break;
    }
    if (valid) *valid = allValid && hasConversion;
    return segments;
}

int16_t DisplayFormatToKCode(const DisplayFormat& format, KCodeEmbeddedInfo* info) {
    if (info)
        *info = format.timeFormat.empty() ? KCodeEmbeddedInfo{format.leftJustify, format.padChar == '0', format.width}
                                          : KCodeEmbeddedInfo();
    const auto precision = [&format](int32_t most) {
        return std::clamp(format.precision == -1 ? DefaultPrecision(format) : format.precision, 0, most);
    };
    int32_t code = kDefaultKCode;
    switch (format.conversion) {
        case 'd':
            code = kDecimalCode;
            break;
        case 'u':
            code = kUnsignedCode;
            break;
        case 'x':
        case 'h':
            code = kHexCode;
            break;
        case 'o':
            code = kOctalCode;
            break;
        case 'b':
            code = kBinaryCode;
            break;
        case 'e':
        case 'g':
            code = format.engineering ? kEngineeringCode + precision(31) : ExponentForm(precision(62) + 1);
            break;
        case 'f':
            code = FixedForm(precision(63));
            break;
        case 'p':
            code = kSICode + precision(30);
            break;
        case 't':
            code = kRelativeTimeKCode + precision(99);
            break;
        case 'T':
            code = kAbsoluteTimeKCode + (format.timeFormat.empty()
                                             ? kLocaleTimeForm + kLocaleDateForm + (precision(9999) & 15)
                                             : TimeFlagsOf(format.timeFormat));
            break;
        case '.':
            break;
        default:
            DbgMsg(kDWarnInternal) << "unknown percentChar: [" << format.conversion << "]";
            break;
    }
    return static_cast<int16_t>(code);
}

int16_t FormatTextToKCode(std::string_view text, KCodeEmbeddedInfo* info) {
    if (info) *info = KCodeEmbeddedInfo();
    for (const FormatSegment& segment : ParseFormatText(text)) {
        if (segment.isText || segment.error) continue;
        DisplayFormat display = segment.display;
        if (!display.timeFormat.empty()) display.precision = segment.Precision();  // "%<%M:%S>t" has no fraction
        return DisplayFormatToKCode(display, info);
    }
    DbgMsg(kDWarnInternal) << "FormatInfo called with bad KCode: " << std::string(text.substr(0, 99)).c_str();
    return kDefaultKCode;
}

int16_t BaseOfKCode(int16_t code) {
    if ((code >= -63 && code <= 0) || code < -64) return kFixedKCode;
    if (code >= 1 && code <= 63) return kExponentKCode;
    if (code >= kDecimalCode && code <= kBinaryCode) return code;
    if (code >= kSICode && code <= 130) return kSICode;
    if (code >= kEngineeringCode && code <= 162) return kEngineeringCode;
    if (code >= kRelativeTimeKCode && code <= 299) return kRelativeTimeKCode;
    if (code >= kAbsoluteTimeKCode && code <= 16895) return kAbsoluteTimeKCode;
    DbgMsg(kDWarnInternal) << "Bad k_code: " << int32_t{code};
    return kFixedKCode;
}

int32_t KCodePrecision(int16_t code) {
    const int16_t base = BaseOfKCode(code);
    if (base == kFixedKCode) return code < -64 ? std::max(code + 100, 0) : std::max(-code, 0);
    return base == kAbsoluteTimeKCode ? (code - base) & kFractionDigits : code - base;
}

std::string KCodeToFormatText(int16_t code) {
    const int16_t base = BaseOfKCode(code);
    if (base == kRelativeTimeKCode) return "%<%H:%M:%S%" + std::to_string(code - base) + "u>t";
    if (base == kAbsoluteTimeKCode) return AbsoluteTimeFormat(code - base);
    DisplayFormat format;
    format.precision = KCodePrecision(code);
    format.engineering = base == kEngineeringCode;
    format.conversion = base == kFixedKCode                                  ? 'f'
                        : base == kExponentKCode || base == kEngineeringCode ? 'e'
                        : base == kSICode                                    ? 'p'
                                                                             : "duxob"[base - kDecimalCode];
    return DisplayFormatToString(format);
}

void ResolveAutoFormat(DisplayFormat* format, long double value) {
    if (format->conversion != 'g') return;
    const int32_t precision =
        (format->precision == -1 ? DefaultPrecision(*format) : format->precision) - format->significant;
    const int32_t exponent = std::isfinite(value) ? DecimalExponent(value) : 0;
    const bool isLong = exponent < -4 || exponent > precision;
    format->conversion = isLong ? 'e' : 'f';
    if (!isLong) format->engineering = false;
}

void SetSignificantDigits(DisplayFormat* format, long double* value) {
    ResolveAutoFormat(format, *value);
    if (!format->significant) return;
    format->significant = false;
    const bool isDefault = format->precision == -1;
    const int32_t digits = std::clamp(isDefault ? DefaultPrecision(*format) : format->precision, 1, 63);
    if (!std::isfinite(*value)) {
        format->conversion = 'e';
        format->precision = 0;
        return;
    }
    // Finds the exponent of the rounded number: 9.996 has two digits in front of the point when three digits count.
    char text[kNumTextSize];
    const int32_t length =
        RealToText(*value, std::min(digits, kMaxDecimalDigits), ExponentForm(digits), text, sizeof text, '.');
    PackedDecimal decimal;
    TextToPackedDecimal(text, length, &decimal, '.');
    *value = PackedDecimalToX87(decimal);
    const auto* mark = static_cast<const char*>(std::memchr(text, 'E', static_cast<size_t>(length)));
    int32_t exponent = 0;
    if (mark) std::from_chars(mark + 1 + (mark[1] == '+'), text + length, exponent);

    int32_t inFront = 1;
    if (format->conversion == 'p' || (format->engineering && format->conversion != 'f')) {
        inFront = ((exponent + 1) % 3 + 3) % 3;
        if (!inFront) inFront = 3;
    } else if (format->conversion != 'e') {
        inFront = exponent + 1;
    }
    if (inFront > digits) {
        // Adds so much that the digits behind those that count can neither lower the last of them nor, rounded, raise
        // it.
        *value += std::copysign(2 * std::pow(10.0L, exponent - digits), *value);
        format->precision = 0;
    } else {
        const bool isInteger = format->conversion == 'd' || format->conversion == 'u';
        format->precision = isInteger ? 0 : digits - inFront;
    }
    if (isDefault && format->precision == DefaultPrecision(*format)) format->precision = -1;
}

void TrimPrecision(DisplayFormat* format, long double value) {
    const int32_t precision = format->precision == -1 ? DefaultPrecision(*format) : format->precision;
    if (precision <= 0) return;
    char text[kNumTextSize];
    const int32_t length =
        NumToTextEx(&value, kNumExtended, DisplayFormatToKCode(*format), text, sizeof text, '.', nullptr);
    const auto* digit = static_cast<const char*>(std::memchr(text, '.', static_cast<size_t>(length)));
    if (!digit) return;
    int32_t zeros = 0;
    for (digit++; digit < text + length && IsDigit(*digit); digit++) zeros = *digit == '0' ? zeros + 1 : 0;
    if (zeros) format->precision = std::max(precision - zeros, 0);
}

void ZeroExtraDigits(char* text, int32_t length, int32_t digits) {
    digits = std::clamp(digits, 1, 63);
    const char point = static_cast<char>(GetDecimalPointChar());
    int32_t count = 0;
    for (char *c = text, *const end = text + length; c < end; c++) {
        if (*c == 'E' || *c == 'e') {
            while (c + 1 < end && (IsDigit(c[1]) || c[1] == '+' || c[1] == '-')) c++;
            count = 0;
        } else if (!IsDigit(*c)) {
            if (*c != '.' && *c != ',' && *c != point) count = 0;
        } else if ((count || *c != '0') && ++count > digits) {
            *c = '0';
        }
    }
}
