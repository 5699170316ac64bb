/*
 * Turns numbers and time stamps into text by formats such as "%0.2f", and typed text back into
 * values. Both directions split the format with Parse, which keeps recent results for each thread.
 * For output, the segments are appended one after the other. For input, a format with one
 * conversion is read directly; with several, the old value is formatted again to find the field
 * that the user has changed. Values with units are converted to the shown unit before formatting,
 * and back to the stored one after reading.
 */
#include "heapobjs/DisplayText.h"

#include <algorithm>
#include <cstring>
#include <functional>

#include "QXManager/DisplayFormat.h"
#include "QXManager/NumberText.h"
#include "QXManager/TimeFormat.h"
#include "execsupp/FormatLanguage.h"
#include "heapobjs/NumericChars.h"
#include "heapobjs/ObjectHeap.h"
#include "heapobjs/UnitLabels.h"
#include "mgcore/ATime128.h"
#include "mgcore/DebugStream.h"
#include "mgcore/NumToText.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDNumeric.h"
#include "tdutils/TDNumericText.h"
#include "tdutils/Units.h"

namespace {

// Parsed formats are kept, since a panel shows many values in a few formats.
struct ParsedFormat {
    // The key of the entry. Empty marks an entry that can't be used.
    std::string text;
    std::vector<FormatSegment> parts;
    bool isValid = false;
    // Counts the segments that aren't text, once those for the decimal separator are gone.
    // ScanDataFromDisplay chooses its method by it.
    int32_t conversions = 0;
};
// The result refers to one of 16 entries, chosen by hash. Another format with the same entry
// overwrites it, so don't hold the reference across a further call of Parse.
const ParsedFormat& Parse(std::string_view text) {
    constexpr size_t kKept = 16;
    static thread_local std::vector<ParsedFormat> formats(
        kKept);  // on the heap: a library that is loaded late gets little thread-local memory
    ParsedFormat& format = formats[std::hash<std::string_view>()(text) % kKept];
    // An empty format is parsed anew each time, because an empty key also marks an unfinished
    // entry.
    if (format.text == text && !text.empty()) return format;
    format.text.clear();  // the entry is invalid until it is complete
    format.parts = ParseFormatText(text, &format.isValid);
    // Removes the segments for the decimal separator, which the later segments contain.
    std::erase_if(format.parts, [](const FormatSegment& part) {
        return !part.isText && !part.error && part.display.conversion == '.';
    });
    format.conversions = 0;
    for (const FormatSegment& part : format.parts) format.conversions += !part.isText;
    // Comes last: if an allocation above throws, the key is still empty and the next call parses
    // again.
    format.text = text;
    return format;
}

FormatSpec SpecOf(const DisplayFormat& format) {
    FormatSpec spec;
    spec.letter = format.conversion;
    spec.left = format.leftJustify;
    spec.plus = format.forceSign;
    // Zeros fill only on the left. Behind a left-justified 5 in a width of 3 they would make it
    // 500.
    spec.zeros = format.padChar == '0' && !format.leftJustify;
    spec.trim = format.alternate;
    spec.caret = format.engineering;
    spec.width = format.width;
    spec.precision = format.precision;
    spec.significant = format.significant;
    spec.hasTime = !format.timeFormat.empty();
    spec.time = format.timeFormat;
    return spec;
}

// 'T' stands for a point in time, 't' for a duration in seconds; ReadTime handles the two
// separately.
bool IsTime(const FormatSegment& part) {
    return part.display.conversion == 'T' || part.display.conversion == 't';
}
MgErr Refuse(const char* why) {
    DbgMsg(kDWarnInternal) << why;
    return kErrBadArg;
}

// A time stamp of zero was never set. It shows as the last moment before the valid times.
constexpr int64_t kNeverSet = -9593251201;  // a second before 1600
// The fraction counts too: half a second after zero is a time that was set.
bool IsNeverSet(const ATime128& time) {
    return !ATime128GetSeconds(&time) && !ATime128GetFraction(&time);
}

// A number without its unit, and the type to read it with. The bytes have room for the two parts
// of a complex number.
struct Number {
    TDImpPtr type;
    alignas(16) uint8_t bytes[32];
};
// Converts a value to the unit that the control shows, and answers it as a plain number.
MgErr ToDisplayUnit(const TDImpPtr& type, const void* value, const BasicObject* control, Number* number) {
    // The unit comes from the control's label, so without a control the shown number can't be
    // found.
    if (!control) {
        DbgMsg(kDWarn) << "Physical measurement without unit!";
        return kErrBadArg;
    }
    const uint16_t code = PlainNumericCode(type.TypeCode());
    CompiledUnit unit;
    FindUnitLabel(control, type, &unit);
    // "false" leads from the stored value to the shown one, and ReadNumberWithUnit passes "true"
    // for the way back. If metres are stored, 2000 becomes 2 for a label in km.
    ConvertUnitValue(value, false, number->bytes, code, unit);
    number->type = NumericTDWithCode(type, code);
    return kErrNone;
}

// Compares without regard to case, and lets blanks match any number of blanks, or none. Answers
// the place behind the match, or the place of the first difference; "whole" tells which.
size_t SkipText(std::string_view expected, std::string_view text, size_t at, bool* whole) {
    const auto isBlank = [](char c) { return isspace(static_cast<unsigned char>(c)) != 0; };
    const auto lower = [](char c) { return tolower(static_cast<unsigned char>(c)); };
    size_t i = 0;
    for (;;) {
        const size_t next = i, matched = at;
        while (i < expected.size() && isBlank(expected[i])) i++;
        while (at < text.size() && isBlank(text[at])) at++;
        *whole = i == expected.size();
        // Blanks in the text are skipped only if the expected text has blanks here too. In "X:
        // 5", "x: " ends at 4, before the digit, but in "X: 5", "x:" ends at 2, before the blank.
        if (*whole || at == text.size()) return i > next ? at : matched;
        if (lower(expected[i]) != lower(text[at])) return at;
        i++, at++;
    }
}

// True for "NaN" or "Inf" alone.
bool IsNoFiniteNumber(std::string_view text) {
    // Without the minimum, a text of blanks and signs alone would remove more than there is, which
    // is undefined for a string_view.
    text.remove_prefix(std::min(text.find_first_not_of(" +-"), text.size()));
    text = text.substr(0, text.find_last_not_of(" \r\n") + 1);
    return text.size() == 3 && (!strncasecmp(text.data(), "nan", 3) || !strncasecmp(text.data(), "inf", 3));
}

// Removes the text that the format has behind its number: the value of "5 kg" is 5, and its "k" is no prefix. The
// blanks may be missing in typed text, but "3d" can be a hexadecimal number.
std::string_view WithoutSuffix(std::string_view text, std::string_view suffix, bool isHex) {
    if (IsNoFiniteNumber(text)) return text;  // the last letter of "Inf" and "NaN" is no unit
    // Hexadecimal text loses the suffix only if it matches exactly, with its blanks: "3d" stays
    // whole for the suffix " d".
    if (isHex) return text.ends_with(suffix) ? text.substr(0, text.size() - suffix.size()) : text;
    const auto withoutBlanks = [](std::string_view s) { return s.substr(0, s.find_last_not_of(" \r\n") + 1); };
    std::string_view rest = withoutBlanks(text);
    // Compares backwards and passes over blanks on both sides. For "5kg" and " kg", the "g" and
    // the "k" are taken off and "5" remains. At the first difference the text is returned uncut.
    for (suffix = withoutBlanks(suffix); !suffix.empty(); suffix = withoutBlanks(suffix)) {
        if (!rest.ends_with(suffix.back())) return text;
        suffix.remove_suffix(1);
        rest.remove_suffix(1);
        rest = withoutBlanks(rest);
    }
    return rest;
}

MgErr ReadTime(const DisplayFormat& display, char point, std::string_view* text, const QXDataPtr& old, QXDataPtr out) {
    // A format without a precision counts as one with three digits.
    const int32_t fraction = display.precision < 0 ? 3 : display.precision;
    if (display.conversion == 't') {
        const std::string format =
            display.timeFormat.empty() ? DurationFormatOf(*text, fraction, display.alternate) : display.timeFormat;
        double seconds = 0;
        // Takes what it has read off the front of the text, so the checks below see only the rest.
        if (const MgErr err = TextToRelTime(format, text, &seconds, point)) return err;
        // What is finer than the format shows may follow: a fraction, or seconds behind "%H:%M".
        if (text->starts_with(point) || (format.ends_with("%M") && text->starts_with(':')))
            text->remove_prefix(std::min(text->find_first_not_of("0123456789", 1), text->size()));
        if (text->find_first_not_of(" \t\r\n") != std::string_view::npos) return kErrBadArg;  // "5 h" isn't 5 s
        out.SetDouble(seconds);
        return kErrNone;
    }
    const std::string format =
        display.timeFormat.empty() ? DefaultTimeFormat(fraction) : ExpandTimeFormat(display.timeFormat);
    ATime128 time = {};
    if (old.data) old.GetTimestamp(&time);
    // A stamp that was never set gives no useful date for the parts that the text leaves out, so
    // reading starts from another time.
    const ATime128 start = old.type.IsTimestamp() && IsNeverSet(time) ? TimeToReadInto(display.engineering) : time;
    ATime128 read = start;
    if (const MgErr err = TypedTextToAbsTime(format, text, &read, display.engineering, point)) return err;
    // If the text changed nothing, the old value is written back. A stamp that was never set thus
    // stays so and doesn't become the starting time.
    out.SetTimestamp(Fixed128Compare(read, start) ? read : time);
    return kErrNone;
}

bool IsBlank(std::string_view text) {
    return text.find_first_not_of(' ') == std::string_view::npos;
}

// Reads a number. An integer may be typed as "2.7", and becomes 3; too large numbers become the largest.
bool ReadPlainNumber(std::string_view text, const TDImpPtr& itsType, int16_t code, char point, void* out) {
    // Blank text is a failure, not a zero.
    if (IsBlank(text)) return false;
    // "%u" shows -1 as its bits, such as 255.
    const bool showsBits =
        code == kUnsignedCode && itsType.IsBasicNumeric() && itsType.IsInteger() && itsType.IsSigned();
    // Typed "255" for a signed byte is read as unsigned and stored with the same bits, which are
    // -1. A minus sign keeps the signed type, so "-1" can be typed too. The sum relies on the
    // signed and unsigned codes having the same order of sizes.
    const TDImpPtr type = showsBits && text.find('-') == std::string_view::npos
                              ? NumericTDWithCode(itsType, uint16_t(itsType.TypeCode() + kNumU8 - kNumI8))
                              : itsType;
    const bool hasBase = code == kHexCode || code == kOctalCode || code == kBinaryCode;
    if (hasBase && text.starts_with('+')) text.remove_prefix(1);  // "%+x" shows a sign that the parser doesn't accept
    // The parser for the type itself comes first; the detour over an extended number serves only
    // what it refuses.
    if (TDNumericFromText(type, text.data(), text.size(), out, code, point)) return true;
    long double value;
    return TextToNum(text, kNumExtended, &value, FixedForm(6), point) &&
           type.ConvertFrom(GetFloatExtTDR(), &value, out);
}

// Reads a number and the name of its unit. Without such a name, the number has the unit of the control's label.
bool ReadNumberWithUnit(std::string_view text, const TDImpPtr& type, int16_t code, char point,
                        const BasicObject* control, void* out) {
    const int32_t plain = PlainNumericCode(type.TypeCode());
    const TDImpPtr plainType = NumericTDWithCode(type, uint16_t(plain));
    CompiledUnit unit;
    // Also sets "unit" when it succeeds, so the last successful call decides the unit. The name
    // must fit the units of the type.
    const auto hasUnitBehind = [&](size_t length) {
        std::string_view name = text.substr(length);
        while (name.starts_with(' ')) name.remove_prefix(1);
        while (name.ends_with(' ')) name.remove_suffix(1);
        return !name.empty() && UnitTextMatches(name, type.GetUnits()->Units(), &unit, nullptr);
    };
    long double parts[2];
    bool complete;
    size_t length = NumberLength(text, point);
    // Where thousandths show as "8.5m", these are no metres. "8.5m/s" are some, and "2h" are hours.
    constexpr int32_t kThousandths = -3;
    std::string_view behind = text.substr(length);
    // PrefixExponent takes the prefix off "behind". "8.5m V" leaves " V", so the "m" joins the
    // number and V is the unit. "8.5m/s" leaves "/s", so the length stays 3 and the unit is m/s.
    if (BaseOfKCode(code) == kSICode && length && PrefixExponent(&behind, point, false) <= kThousandths &&
        (behind.empty() || behind.starts_with(' ')))
        length = text.size() - behind.size();
    // A complex number comes second: it would take the "m" of "4 m" for thousandths, and the "i" of "3 in" for its own.
    if (!hasUnitBehind(length) &&
        !(type.IsComplex() && hasUnitBehind(length = ReadComplex(text, point, parts, &complete)))) {
        // No known unit follows, so the whole text is the number, whatever length was tried
        // before, and the label gives the unit.
        length = text.size();
        FindUnitLabel(control, type, &unit);
    }
    const std::string_view number = text.substr(0, length);
    uint8_t read[32];
    if (!ReadPlainNumber(number, plainType, code, point, read)) return false;
    // If metres are stored, "3 km" was read as 3 and is written as 3000. "out" stays untouched
    // when the number can't be read.
    ConvertUnitValue(read, true, out, plain, unit);
    return true;
}

}  // namespace

// Appends one segment to "out" and doesn't clear it. A text segment is copied; any other formats
// the whole value once more.
MgErr FormatValueBySpec(const FormatSegment& part, const TDImpPtr& type, const void* value, const BasicObject* control,
                        std::string* out) {
    const bool isTimeStamp = type.IsTimestamp();
    if (!isTimeStamp && !type.IsNumeric()) return Refuse("Bad data type");
    if (part.isText) {
        *out += part.text;
        return kErrNone;
    }
    // The separator shows within the number, through DecimalPoint, and has no text of its own.
    if (part.display.conversion == '.') return kErrNone;
    if (isTimeStamp && !IsTime(part)) return Refuse("Timestamp with non-time format code.");
    const FormatSpec spec = SpecOf(part.display);
    const char point = part.DecimalPoint();
    if (IsTime(part)) {
        ATime128 time;
        if (isTimeStamp) std::memcpy(&time, value, sizeof time);
        // Only a time stamp control shows an unset time in this special way. "time" is filled only
        // for time stamps, so that test has to come first.
        if (isTimeStamp && spec.letter == 'T' && ObjIsKindOf(control, kTimeStampClass) && IsNeverSet(time)) {
            ATime128SetSeconds(&time, kNeverSet);
            value = &time;
        }
        FormatValue(spec, type, value, point, out);
        return kErrNone;
    }
    if (type.HasUnits()) {
        Number number;
        const MgErr err = ToDisplayUnit(type, value, control, &number);
        // The converted number has no units any more, so the second call goes past this branch.
        return err ? err : FormatValueBySpec(part, number.type, number.bytes, control, out);
    }
    if (!type.IsComplex()) {
        FormatValue(spec, type, value, point, out);
        return kErrNone;
    }
    // The code of a complex type lies 3 above the code of its parts, and the imaginary part
    // follows the real one directly in memory.
    const uint16_t partCode = uint16_t(PlainNumericCode(type.TypeCode()) - 3);
    const TDImpPtr partType = NumericTDWithCode(type, partCode);
    FormatValue(spec, partType, value, point, out);
    *out += ' ';
    FormatSpec imaginary = spec;
    // The forced sign joins the two parts: with "%.1f", 1.5 and 2 show as "1.5 +2.0 i".
    imaginary.plus = true;
    FormatValue(imaginary, partType, static_cast<const uint8_t*>(value) + NumTypeSize(partCode), point, out);
    *out += " i";
    return kErrNone;
}

MgErr FormatDataForDisplay(std::string_view format, const TDImpPtr& type, const void* value, const BasicObject* control,
                           std::string* out) try {
    if (!type.IsNumeric() && !type.IsTimestamp()) return Refuse("Bad data type");
    if (!out) return Refuse("Bad outstring");
    out->clear();
    MgErr err = kErrNone;
    for (const FormatSegment& part : Parse(format).parts) {
        // A failed segment doesn't stop the ones behind it. The result is that of the last
        // conversion, and text segments don't affect it.
        const MgErr failed = part.error ? MgErr{kErrBadArg} : FormatValueBySpec(part, type, value, control, out);
        if (!part.isText) err = failed;
    }
    return err;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

// Reads one segment from the place "at" and moves "at" behind what it has used. Text segments
// write no value.
MgErr TextToNumFormatCode(const FormatSegment& part, std::string_view text, size_t* at, const TDImpPtr& type,
                          const void* old, void* value, const BasicObject* control) {
    *at = std::min(*at, text.size());
    if (part.isText) {
        // Text that is missing or differs is no error, so "whole" isn't used.
        bool whole;
        *at = SkipText(part.text, text, *at, &whole);
        return kErrNone;
    }
    std::string_view rest = text.substr(*at);
    const char point = part.DecimalPoint();
    if (IsTime(part)) {
        const MgErr err = ReadTime(part.display, point, &rest, {type, const_cast<void*>(old)}, {type, value});
        *at = text.size() - rest.size();
        return err;
    }
    if (!type.IsNumeric()) return Refuse("TextToNumFormatCode called with Non-Numeric data");
    const std::string plain = WithPlainMicro(rest);
    // "plain" has to live as long as "rest", which refers to it from here on.
    rest = plain;
    const int16_t code = DisplayFormatToKCode(part.display);
    if (type.HasUnits()) {
        if (!control) return Refuse("Units used without passing h & c");
        *at = text.size();
        // The readers answer true for success, and the negation makes that 0, no error.
        return !ReadNumberWithUnit(rest, type, code, point, control, value);
    }
    const size_t blanks = std::min(rest.find_first_not_of(' '), rest.size());  // the padding of a fixed width
    rest.remove_prefix(blanks);
    // Cuts the text before the first character that can't belong to such a number; the caller may
    // go on from there.
    rest = rest.substr(0, FindInvalidNumericChar(rest, type, part.display));
    *at += blanks + rest.size();
    return !ReadPlainNumber(rest, type, code, point, value);
}

MgErr ScanDataFromDisplay(std::string_view format, std::string_view text, const TDImpPtr& type, const void* old,
                          void* value, const BasicObject* control) try {
    const ParsedFormat& parsed = Parse(format);
    // An invalid format is only reported here. With a single conversion, reading is still tried.
    if (!parsed.isValid) Refuse("Invalid Format");
    size_t at = 0;
    if (parsed.conversions == 1) {
        const FormatSegment& last = parsed.parts.back();
        for (const FormatSegment& part : parsed.parts) {
            if (!part.isText) {
                // Setting this bit makes "X" and "x" the same.
                const bool isHex = (part.display.conversion | 0x20) == 'x';
                if (last.isText)
                    text = text.substr(0, WithoutSuffix(WithPlainMicro(text), WithPlainMicro(last.text), isHex).size());
                return TextToNumFormatCode(part, text, &at, type, old, value, control);
            }
            bool whole;
            const size_t behind = SkipText(part.text, text, at, &whole);
            if (whole) at = behind;  // else only the number was typed, without the format's text
        }
    }
    // From here on, the old value is needed to tell the fields apart.
    if (!parsed.isValid || !old) return kErrBadArg;

    // Stays an error until a field has been compared, so a format without conversions fails.
    MgErr err = kErrBadArg;
    // The first field that differs from the old value's text gives the new value, and later ones
    // are ignored. With "%d (%x)" and an old value of 10, the text "10 (b)" has the same first
    // field; "b" differs from "a" and is read as 11.
    for (size_t i = 0; i < parsed.parts.size(); i++) {
        const FormatSegment& part = parsed.parts[i];
        if (part.isText) {
            bool whole;
            at = SkipText(part.text, text, at, &whole);
            continue;
        }
        std::string shown;
        if (const MgErr failed = FormatValueBySpec(part, type, old, control, &shown)) return failed;
        // A field reaches to the format's next text, or to the end of the typed text if that isn't
        // found.
        size_t end = text.size();
        if (i + 1 < parsed.parts.size()) {
            const FormatSegment& next = parsed.parts[i + 1];
            if (next.isText)
                end = std::min(text.find(next.text, at), text.size());
            else
                end = std::min(at + shown.size(), text.size());  // no text separates the two fields
        }
        const std::string_view field = text.substr(at, end - at);
        if (field != shown) {
            // The place within the field isn't needed afterwards, since this field alone decides.
            size_t inField = 0;
            return TextToNumFormatCode(part, field, &inField, type, old, value, control);
        }
        at = end;
        // The first unchanged field copies the old value, so text without changes succeeds and
        // gives the old value again.
        if (err) err = type.CopyData(old, value);
    }
    return err;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}
