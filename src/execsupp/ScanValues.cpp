/*
 * Reads values out of text under the control of a format string. ScanValues walks the format: its
 * plain characters must match the text, and each conversion goes with the next value to
 * Scanning::Value, which picks a reader by type and letter. The readers share one view of the text
 * still to be read and shorten it by what they take, so every step starts where the last one
 * ended. A reader that reports a mismatch has taken no more than leading blanks. Values that are
 * not reached get their defaults, and a format of one lone conversion skips the walk.
 */
#include <strings.h>

#include <algorithm>
#include <cctype>
#include <charconv>
#include <cmath>
#include <cstring>
#include <limits>

#include "QXManager/NumberText.h"
#include "QXManager/TimeFormat.h"
#include "execsupp/FormatLanguage.h"
#include "mgcore/IntegerText.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/NumToText.h"
#include "mgcore/Numerics.h"
#include "mgcore/Path.h"
#include "mgcore/UTF8Mark.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDNumeric.h"
#include "tdutils/TDNumericText.h"

namespace {

constexpr std::string_view kBlanks = "\t\n\f\r ";

void SkipBlanks(std::string_view* text) {
    SkipUTF8Mark(text);
    // A short cut for the usual case. The cast keeps bytes from 0x80 up from being negative, where
    // char is signed, and missing it.
    if (!text->empty() && static_cast<uint8_t>(text->front()) > ' ') return;
    // In a text of nothing but blanks the search gives npos, and the minimum then empties the
    // view.
    text->remove_prefix(std::min(text->find_first_not_of(kBlanks), text->size()));
}
bool IsLetter(char c) {
    // The cast is needed because isalpha is undefined for negative values other than EOF.
    return isalpha(static_cast<unsigned char>(c)) != 0;
}

class Scanning {
public:
    Scanning(bool forFile, bool isSingle, std::string_view* text)
        : m_forFile(forFile), m_isSingle(isSingle), m_text(text) {}

    // Reads one value. 85 when the text holds no such value; then nothing is stored.
    MgErr Value(const FormatSpec& spec, const TDImpPtr& type, void* out, const void* defaultValue, char decimalPoint,
                std::string_view behind);  // the format behind the conversion

private:
    // The part of the text a conversion may look at; a width of 0 sets no limit. With a width of
    // 5, "1234567" shows "12345", and "67" is left for what follows.
    std::string_view Most(const FormatSpec& spec) const {
        return m_text->substr(0, spec.width ? static_cast<size_t>(spec.width) : std::string_view::npos);
    }
    std::string_view Word(const FormatSpec& spec) const;
    MgErr Text(const FormatSpec& spec, const TDImpPtr& type, void* out, const void* defaultValue);
    MgErr Item(const FormatSpec& spec, const TDImpPtr& type, void* out);
    MgErr Boolean(const FormatSpec& spec, const TDImpPtr& type, void* out, const void* defaultValue);
    MgErr Time(const FormatSpec& spec, const TDImpPtr& type, void* out);
    MgErr Integer(const FormatSpec& spec, const TDImpPtr& type, void* out);
    MgErr Real(const FormatSpec& spec, const TDImpPtr& type, void* out, std::string_view behind);
    bool IsUnit(std::string_view behind, size_t number, size_t withPrefix) const;
    void Take(size_t count) { m_text->remove_prefix(count); }

    // m_isSingle means that the text is for one value alone, which lets a string take blanks and
    // all.
    const bool m_forFile, m_isSingle;
    // The caller's own view, shortened in place, so the caller sees how far the reading went.
    std::string_view* const m_text;
    char m_decimalPoint = '.';
};

// For a set this is the run of bytes in it, otherwise everything up to the next blank. Either may
// be empty, and it is for the callers to judge that.
std::string_view Scanning::Word(const FormatSpec& spec) const {
    const std::string_view most = Most(spec);
    if (spec.letter != '[') return most.substr(0, most.find_first_of(kBlanks));
    const ByteSet set(spec.set);
    size_t length = 0;
    while (length < most.size() && set.Has(most[length])) length++;
    return most.substr(0, length);
}

MgErr Scanning::Text(const FormatSpec& spec, const TDImpPtr& type, void* out, const void* defaultValue) {
    const bool isSet = spec.letter == '[';
    // From " ab cd", one of several values reads "ab", while a lone value gets the whole text with
    // its blanks and without regard to the width.
    if (!isSet && !m_isSingle) SkipBlanks(m_text);
    const std::string_view run = isSet || !m_isSingle ? Word(spec) : *m_text;
    // A set that matches nothing gives an empty string, which is a valid result; for other
    // conversions it is a mismatch.
    if (run.empty() && !isSet) return kScanMismatch;
    // Only the view moves, so the run still points at valid bytes below.
    Take(run.size());
    if (type.IsPath()) {
        Path* path = static_cast<Path*>(out);
        const MgErr err = FTextToPath(run.data(), static_cast<int32_t>(run.size()), path);
        // Text that makes no path is replaced by the default if there is one, and the error is
        // then dropped.
        if (err && defaultValue) return type.CopyData(defaultValue, out);
        return err;
    }
    if (type.IsSubString()) {
        if (m_forFile) return kErrBadArg;  // the view would outlive the text
        return SetTextOrView(out, true, run);
    }
    auto* string = static_cast<LStrHandle*>(out);
    // Line ends are converted only for text from a file that has a carriage return in it; other
    // text is stored as it is.
    return m_forFile && run.find('\r') != std::string_view::npos ? SetText(string, NativeLineEnds(run))
                                                                 : SetText(string, run);
}

// Reads the longest name with which the text begins.
MgErr Scanning::Item(const FormatSpec& spec, const TDImpPtr& type, void* out) {
    const std::string_view most = spec.letter == '[' ? Word(spec) : Most(spec);
    const TDEnumImpPtr items = type.GetEnum();
    size_t longest = 0;
    uint32_t found = 0;
    for (uint32_t i = 0; i < items->NumItems(); i++) {
        ConstPStr name = items->ItemName(i);
        // With the items "On" and "Only", the text "Only 3" gives "Only", whichever comes first.
        // Of two equal names the first wins, and an empty name can't match, as longest starts at
        // 0.
        if (name[0] <= longest || !most.starts_with(TextOf(name + 1, name[0]))) continue;
        longest = name[0];
        found = i;
    }
    if (!longest) return kScanMismatch;
    Take(longest);
    // The index is stored in the numeric type that the enum is based on, which may be narrower
    // than 32 bits.
    ConvertNum(kNumU32, &found, PlainNumericCode(type.TypeCode()), out);
    return kErrNone;
}

MgErr Scanning::Boolean(const FormatSpec& spec, const TDImpPtr& type, void* out, const void* defaultValue) {
    if (spec.letter != '[') SkipBlanks(m_text);
    const std::string_view word = Word(spec);
    if (word.empty()) return kScanMismatch;
    static constexpr struct {
        std::string_view text;
        bool value;
    } kWords[] = {{"T", true},  {"Y", true},   {"ON", true},   {"YES", true},   {"TRUE", true},
                  {"F", false}, {"NO", false}, {"OFF", false}, {"FALSE", false}};
    for (const auto& one : kWords) {
        // The sizes are compared first, so the whole word must match and not just its beginning:
        // "yes" is true, but "yesterday" is a mismatch. Case doesn't matter.
        if (word.size() != one.text.size() || strncasecmp(word.data(), one.text.data(), word.size())) continue;
        Take(word.size());
        *static_cast<uint8_t*>(out) = one.value;
        return kErrNone;
    }
    if (word.size() > 1) return kScanMismatch;
    Take(1);  // any other letter stands for the default
    return defaultValue ? type.CopyData(defaultValue, out) : type.ResetToDefaultData(out);
}

MgErr Scanning::Time(const FormatSpec& spec, const TDImpPtr& type, void* out) {
    QXDataPtr value{type, out};
    // Reading goes on in a copy, so a text that turns out to be no time is left untouched.
    std::string_view rest = *m_text;
    const int32_t fraction = spec.precision < 0 ? 3 : spec.precision;
    // Infinity and NaN have no form as a time, so a floating-point value takes them as numbers. A
    // finite number is given back: in "12:30" the 12 is read here, and then the whole text again
    // as a time.
    if (type.IsFloatingPoint()) {
        const size_t length = NumberLength(rest, m_decimalPoint);
        const long double number = length ? ReadReal(&rest, m_decimalPoint) : 0;
        if (!std::isfinite(number)) {
            *m_text = rest;
            value.SetDouble(static_cast<double>(number));
            return kErrNone;
        }
        rest = *m_text;
    }
    MgErr err;
    if (spec.letter == 't') {
        // Without a format of its own, a duration gets one that is chosen by looking at the text.
        const std::string format = spec.hasTime ? std::string(spec.time) : DurationFormatOf(rest, fraction, spec.trim);
        double seconds = 0;
        err = TextToRelTime(format, &rest, &seconds, m_decimalPoint);
        // Stored only if some text was used. A format that reads nothing without an error is a
        // mismatch below, and must not change the value.
        if (!err && rest.size() < m_text->size()) value.SetDouble(seconds);
    } else {
        const std::string format = spec.hasTime ? ExpandTimeFormat(spec.time) : DefaultTimeFormat(fraction);
        ATime128 time = TimeToReadInto(spec.caret);
        err = TextToAbsTime(format, &rest, &time, spec.caret, m_decimalPoint);
        if (!err && rest.size() < m_text->size()) value.SetTimestamp(time);
    }
    if (err || rest.size() == m_text->size()) return kScanMismatch;
    *m_text = rest;
    return kErrNone;
}

// A fixed-point number as the same conversion writes it: "FDx2^-4", or "1111.1101" with all of its bits. Empty for
// other texts, which hold whole numbers.
std::string_view FixedPointDigits(const TDImpPtr& type, std::string_view text, int32_t base) {
    if (base != 2) {
        // In "FDx2^-4" the digits are "FD", and since "x2^" follows, the whole text is handed on
        // with its exponent. "FD" alone gives an empty view and is read as a whole number.
        const size_t digits = std::min(text.find_first_not_of("0123456789ABCDEFabcdef"), text.size());
        return digits && text.substr(digits).starts_with("x2^") ? text : std::string_view();
    }
    text = text.substr(0, text.find_first_not_of("01."));
    // A point at the end belongs to the text behind the number.
    if (text.ends_with('.')) text.remove_suffix(1);
    const bool hasFraction = text.find('.') != text.npos;
    // The point is not a bit: "1111.1101" has 9 characters and 8 bits, enough for a type of 8
    // bits. "101" is too short for that and is read as the whole number 5.
    const bool hasAll = text.size() - hasFraction >= static_cast<size_t>(type.NumBits());
    // A type with only whole numbers must have no point here, and other types must have one.
    return hasAll && hasFraction != type.IsInteger() ? text : std::string_view();
}

MgErr Scanning::Integer(const FormatSpec& spec, const TDImpPtr& type, void* out) {
    const char letter = spec.letter | 0x20;
    const int32_t base = letter == 'x' ? 16 : letter == 'o' ? 8 : letter == 'b' ? 2 : 10;
    std::string_view most = Most(spec);
    // A plus sign is skipped only if a digit follows, and has to be added to what is taken later.
    const size_t plus = most.size() > 1 && most[0] == '+' && isxdigit(static_cast<unsigned char>(most[1]));
    most.remove_prefix(plus);  // unsigned numbers have no sign of their own
    if (base != 10 && type.IsFixedPoint()) {
        // Must come before the general reading, which would stop at the "x" or the point and take
        // the digits before it for a whole number.
        if (const std::string_view written = FixedPointDigits(type, most, base); !written.empty()) {
            const int16_t code = base == 16 ? kHexCode : base == 8 ? kOctalCode : kBinaryCode;
            const size_t length = TDFixedPointFromText(type, written, out, code);
            if (length) Take(plus + length);
            return length ? MgErr{kErrNone} : MgErr{kScanMismatch};
        }
    }
    const int32_t plain = type.IsBoolean()      ? int32_t{kNumU8}
                          : type.IsFixedPoint() ? int32_t{kNumExtended}
                                                : PlainNumericCode(type.TypeCode());
    // A minus sign makes the reading signed even for an unsigned type, unless the letter is "u".
    const bool isUnsigned = letter == 'u' || (NumTypeClass(plain) == kNumClassUnsigned && !most.starts_with('-'));
    // Decimal numbers are read in full and then pinned; other digits are the bits of a number of the type's width. "%u"
    // writes a negative number by its bits, so what fits in there comes back.
    const int32_t wide = isUnsigned ? kNumU64 : kNumI64;
    const int32_t readAs = base != 10 && IsIntegerType(plain) ? plain : wide;
    const char* at = most.data();
    int64_t value =
        TextToInt64(&at, static_cast<int32_t>(std::min<size_t>(most.size(), INT32_MAX)), readAs, base, isUnsigned);
    // The reader has moved the pointer behind the last digit it used, so no movement means no
    // number.
    const auto length = static_cast<size_t>(at - most.data());
    if (!length) return kScanMismatch;
    Take(plus + length);
    // Types of 8 bytes are left out, because a shift by 64 bits is undefined.
    if (IsIntegerType(plain) && base == 10 && NumTypeSize(plain) < 8) {
        const int32_t bits = 8 * NumTypeSize(plain);
        const int64_t most64 = (int64_t{1} << (NumTypeClass(plain) == kNumClassUnsigned ? bits : bits - 1)) - 1;
        // For a signed type of 8 bits, 300 becomes 127 and -300 becomes -128. With "%u" the number
        // 200 fits into 8 bits and stays, while 300 doesn't and becomes 127.
        if (!isUnsigned)
            value = std::clamp(value, -(int64_t{1} << (bits - 1)), most64);
        else if (static_cast<uint64_t>(value) >> bits)
            value = most64;
    }
    // An index beyond the items becomes the last one: with 3 items, 7 gives 2. The inner maximum
    // keeps the upper bound at 0 for an enum without items, as clamp needs bounds in order.
    if (type.HasEnum()) value = std::clamp<int64_t>(value, 0, std::max<int64_t>(type.GetEnum()->NumItems(), 1) - 1);
    if (type.IsBoolean())
        *static_cast<uint8_t*>(out) = value != 0;
    else if (type.IsFixedPoint())
        ConvertNumericByTDR(isUnsigned ? GetUInt64TDR() : GetInt64TDR(), &value, type, out);
    else
        ConvertNum(wide, &value, plain, out);
    return kErrNone;
}

// Whether what looks like a prefix is the format's own text: "%p m" reads "5 m" as 5, and "5m m" as 0.005.
bool Scanning::IsUnit(std::string_view behind, size_t number, size_t withPrefix) const {
    SkipBlanks(&behind);
    // The unit ends at the next conversion, escape or blank in the format.
    const std::string_view unit = behind.substr(0, behind.find_first_of("%\\\t\n\f\r "));
    const auto comesAfter = [&](size_t length) {
        std::string_view rest = m_text->substr(length);
        SkipBlanks(&rest);
        return rest.starts_with(unit);
    };
    // For "%p m" and "5 m" the prefix would take all 3 characters and leave no "m", while one does
    // follow the 1 character of the number: so it is the unit. In "5m m" an "m" still follows
    // after the prefix, which therefore counts.
    return !unit.empty() && !comesAfter(withPrefix) && comesAfter(number);
}

MgErr Scanning::Real(const FormatSpec& spec, const TDImpPtr& type, void* out, std::string_view behind) {
    const std::string_view most = Most(spec);
    const bool hasPrefix = (spec.letter | 0x20) == 'p', isDouble = !hasPrefix && type.TypeCode() == kTCFloat64;
    // from_chars knows only the point as decimal sign and accepts no plus sign or blanks, so other
    // texts take the longer way.
    if (isDouble && m_decimalPoint == '.' && !most.empty() &&
        (isdigit(static_cast<uint8_t>(most[0])) || most[0] == '-')) {
        double number;  // the most frequent case: nothing but a number
        const char* const end = most.data() + most.size();
        // The number must fill the whole text to be taken here. "5 m" or a number out of range
        // goes on to the general reading, with nothing taken yet.
        if (const auto read = std::from_chars(most.data(), end, number);
            read.ec == std::errc() && read.ptr == end && std::isfinite(number)) {
            Take(most.size());
            // Copied bytewise, so the address need not be aligned for a double.
            std::memcpy(out, &number, sizeof number);
            return kErrNone;
        }
    }
    std::string_view rest = most;
    if (type.IsComplex() && !type.IsFixedPoint()) {
        long double parts[2];
        bool complete;
        const size_t length = ReadComplex(most, m_decimalPoint, parts, &complete);
        // A complex number that breaks off is a mismatch as a whole; its real part is not stored
        // alone.
        if (!length || !complete) return kScanMismatch;
        Take(length);
        // The code of a complex type less 3 is used as that of its parts. They lie one behind the
        // other, so with parts of 8 bytes the second is at offset 8.
        const int32_t part = PlainNumericCode(type.TypeCode()) - 3;
        StoreReal(parts[0], part, out);
        StoreReal(parts[1], part, static_cast<uint8_t*>(out) + NumTypeSize(part));
        return kErrNone;
    }
    const size_t length = NumberLength(most, m_decimalPoint);
    if (!length) return kScanMismatch;
    // A double is read directly here, without the detour through long double and its second
    // rounding.
    if (double number; isDouble && ReadDouble(most.substr(0, length), m_decimalPoint, &number)) {
        Take(length);
        std::memcpy(out, &number, sizeof number);
        return kErrNone;
    }
    // What follows in the format decides: "%pHz" gives kPrefixAnywhere, "%p Hz" and a lone "%p"
    // give kPrefix.
    const SIMode mode = !hasPrefix                                    ? kNoPrefix
                        : !behind.empty() && IsLetter(behind.front()) ? kPrefixAnywhere
                                                                      : kPrefix;
    long double value = ReadRealWithPrefix(&rest, m_decimalPoint, mode);
    // More was taken than the number itself, so a prefix was read. If it was the format's own
    // unit, the number is read again without it and the unit is left for the format.
    if (const size_t taken = most.size() - rest.size(); taken > length && IsUnit(behind, length, taken)) {
        rest = most;
        value = ReadReal(&rest, m_decimalPoint);
    }
    Take(most.size() - rest.size());
    if (type.IsBoolean()) {
        *static_cast<uint8_t*>(out) = value != 0;
    } else if (type.IsFixedPoint()) {
        // Fixed-point numbers are made from the digits in the text, as a double has 53 bits and
        // could lose some.
        std::string number(most.substr(0, length));
        number.erase(std::remove(number.begin(), number.end(), ' '), number.end());
        const auto real = static_cast<double>(value);
        // The digits lack the factor of a prefix, so a number read with one is converted from its
        // value, as is one that the text conversion refuses.
        if (hasPrefix || !TDNumericFromText(type, number.data(), number.size(), out, FixedForm(6), m_decimalPoint))
            ConvertNumericByTDR(GetFloat64TDR(), &real, type, out);
    } else {
        StoreReal(value, PlainNumericCode(type.TypeCode()), out);
    }
    return kErrNone;
}

MgErr Scanning::Value(const FormatSpec& spec, const TDImpPtr& type, void* out, const void* defaultValue,
                      char decimalPoint, std::string_view behind) {
    m_decimalPoint = decimalPoint;
    if (!out) return kErrBadArg;
    const char letter = spec.letter | 0x20;
    const bool isText = spec.letter == '[' || letter == 's';
    // Plain numbers come first and skip the tests below; only times need another reader.
    if (IsPlainNumber(type) && letter != 't') {
        SkipBlanks(m_text);
        return strchr("duxob", letter) ? Integer(spec, type, out) : Real(spec, type, out, behind);
    }
    // These types are read as text whatever the letter is, so this must come before the choice by
    // letter.
    if (type.IsStringOrSubString() || type.IsPath() || type.IsTag()) return Text(spec, type, out, defaultValue);
    // Only text conversions read an enum by its names; with "%d" it goes on and is read by its
    // index.
    if (type.HasEnum() && isText) return Item(spec, type, out);
    if (type.IsBoolean() && isText) return Boolean(spec, type, out, defaultValue);
    if (!type.IsNumeric() && !type.IsBoolean() && !type.IsTimestamp()) return kErrBadArg;
    if (!type.HasEnum()) SkipBlanks(m_text);
    // A timestamp is read as a time whatever the letter. Booleans and complex numbers can't hold
    // one and are read as numbers even with "t".
    if ((letter == 't' && !type.IsBoolean() && !type.IsComplex()) || type.IsTimestamp()) return Time(spec, type, out);
    if (letter == 'd' || letter == 'u' || letter == 'x' || letter == 'o' || letter == 'b')
        return Integer(spec, type, out);
    return Real(spec, type, out, behind);
}

}  // namespace

ScanResult ScanValues(std::string_view format, const FormatValuesList& values, const void* const* defaults,
                      bool forFile, std::string_view* text) {
    ScanResult result;
    const bool isSingle = !values.args;
    const auto defaultOf = [defaults](int32_t i) { return defaults ? defaults[i] : nullptr; };
    const auto setUnread = [&](int32_t i) {
        void* const out = values.Data(i);
        // A value without an address has nothing to set.
        if (!out) return;
        // The values of a node hold their defaults already.
        if (!defaultOf(i))
            values.Type(i).ResetToDefaultData(out);
        else if (isSingle)
            values.Type(i).CopyData(defaultOf(i), out);
    };
    // Counts the values dealt with, and so is also the index of the next one.
    int32_t next = 0;
    try {
        Scanning scanning(forFile, isSingle, text);
        FormatReader reader(format, FormatReader::kToScan);
        for (FormatReader::Element element; !result.status && (element = reader.Next()) != FormatReader::kEnd;) {
            if (element == FormatReader::kSpec) {
                // A conversion for which no value is left is treated as plain text, which the
                // input must then contain.
                if (next < values.Count()) {
                    // With several values an empty text ends the reading here; for a single one
                    // the reader decides, since a set may match nothing.
                    result.status = text->empty() && !isSingle
                                        ? MgErr{kScanMismatch}
                                        : scanning.Value(reader.Spec(), values.Type(next), values.Data(next),
                                                         defaultOf(next), reader.DecimalPoint(), reader.Rest());
                    // The single value gets its default and counts as read, so a mismatch in it
                    // alone is not reported.
                    if (isSingle && result.status == kScanMismatch) {  // the text behind the value is still looked for
                        setUnread(next);
                        result.status = kErrNone;
                    }
                    if (!result.status) next++;
                    // Tells whether the latest conversion used up the text; plain text of the
                    // format behind it doesn't change this.
                    result.tookAll = text->empty();
                    continue;
                }
                reader.TakeAsText();
            }
            const char c = reader.Byte();
            // A blank in the format matches any number of blanks in the text, even none.
            if (reader.WasWritten() && (c == ' ' || c == '\t' || c == '\f')) {
                SkipBlanks(text);
            } else if (forFile && c == '\n' && text->starts_with("\r\n")) {
                // In a file a line end may be two bytes, and the format's single one stands for
                // both.
                text->remove_prefix(2);
            } else if (text->starts_with(c)) {
                text->remove_prefix(1);
            } else {
                result.status = kScanMismatch;
            }
        }
    } catch (const std::bad_alloc&) {
        result.status = kErrNoMemory;
    }
    // Success also needs every value to be read: a format with fewer conversions than values ends
    // as a mismatch.
    if (!result.status && next == values.Count()) return result;
    if (!result.status) result.status = kScanMismatch;
    // Counted from 1. If 1 of 3 values was read this is 2; if all 3 were read and the text behind
    // them didn't match, the minimum keeps it at 3.
    result.badArg = std::min(next + 1, values.Count());
    for (; next < values.Count(); next++) setUnread(next);
    return result;
}

void FormatOfOne::Scan(std::string_view text, const TDImpPtr& type, void* value, const DSTM* types) const {
    // The view is this function's own copy, so text left over behind the value is ignored. A lone
    // conversion needs no walk through the format.
    const MgErr err = m_isAlone ? Scanning(false, true, &text).Value(m_spec, type, value, nullptr, m_decimalPoint, {})
                                : ScanValues(m_format, {nullptr, 0, types, &type, value}, nullptr, false, &text).status;
    // Running out of memory is passed on as an exception, unlike a mismatch, which only leaves the
    // default in the value.
    if (err == kErrNoMemory) throw std::bad_alloc();
    // ScanValues has already set the default itself, so this is needed only for the direct way.
    if (err && m_isAlone) type.ResetToDefaultData(value);
}
