/*
 * Turns typed values into text as the specs of a format ask, and appends it to a string.
 * FormatValues walks through the format: plain bytes are copied, and a spec takes the next value
 * and hands it to Formatting::Value. Value tries short routes for common plain numbers first, then
 * text, times and finally numbers in general. A number in general becomes a Number first, where
 * Booleans and units are settled, and then digits. Width, sign and fill are applied at the end, in
 * Field. Running out of memory travels as bad_alloc up to FormatValues, which turns it into an
 * error code.
 */
#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

#include "QXManager/DisplayFormat.h"
#include "QXManager/TimeFormat.h"
#include "execsupp/FormatLanguage.h"
#include "execsupp/RsrcObjNames.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/NumToText.h"
#include "mgcore/Numerics.h"
#include "mgcore/Path.h"
#include "tdcore/Above.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDNumeric.h"
#include "tdutils/TDNumericText.h"
#include "tdutils/Units.h"

namespace {

// Limits the precision in NumberValue, and with it the index into the powers of HasLongExponent:
// the table goes up to 10^64, one more than this.
constexpr int32_t kMostDigits = 63;
// Stands in wherever a spec has a negative precision, which means that none was given.
constexpr int32_t kUsualDigits = 6;

// A number in its plain type, after a Boolean became one and a unit was applied.
struct Number {
    // Room for a converted value. data points either here or to the caller's value, so a copy of a
    // Number would still point into the first one; pass it by reference.
    alignas(16) uint8_t bytes[32];
    const void* data;
    int32_t type;  // the code of a plain number type; 0 for fixed point
    // Set for every value, but read only when type is 0.
    const TDImpPtr* fixed = nullptr;

    bool IsComplex() const { return type && NumTypeClass(type) == kNumClassComplex; }
    // Part 0 is the real part, part 1 the imaginary one. The parts lie one behind the other, and
    // the code of a complex type is 3 above that of its parts. Fixed point has one part, so i is
    // ignored there.
    long double Part(int32_t i) const {
        long double value = 0;
        if (!type) {
            fixed->ConvertTo(data, GetFloatExtTDR(), &value);
            return value;
        }
        const int32_t part = IsComplex() ? type - 3 : type;
        ConvertNum(part, static_cast<const uint8_t*>(data) + i * NumTypeSize(part), kNumExtended, &value);
        return value;
    }
    void SetDouble(const double* parts, bool isComplex) {
        std::memcpy(bytes, parts, isComplex ? 16 : 8);
        data = bytes;
        type = isComplex ? kNumComplexDouble : kNumDouble;
    }
};

// Decides for "%g" whether the exponent form is used. One part of a complex number that needs it
// is enough for both.
bool HasLongExponent(const Number& number, int32_t precision, bool significant) {
    static const std::vector<long double> powers = [] {
        std::vector<long double> all{1};
        while (all.size() <= kMostDigits + 1) all.push_back(all.back() * 10);
        return all;
    }();
    // The largest exponent that is still written without exponent form. With precision 6 it is 5
    // if the digits are significant ones, so 1e6 is the first long value; otherwise it is 6, and
    // the first is 1e7.
    const int32_t most = precision - significant;
    for (int32_t i = 0; i <= number.IsComplex(); i++) {
        const long double value = std::fabs(number.Part(i));
        if (value == 0 ? most < 0
            : !std::isfinite(value)
                ? most < 3
                : value < 1e-4L || value >= powers[static_cast<size_t>(most + 1)])
            return true;
    }
    return false;
}

// Used where a time has no finite number of seconds, so the two decimals don't matter.
std::string RealText(double value, char decimalPoint) {
    char text[kNumTextSize];
    return {text, static_cast<size_t>(
                      NumToTextEx(&value, kNumDouble, FixedForm(2), text, sizeof text, decimalPoint, nullptr))};
}

// Appends to a string that the caller owns and keeps alive. One object can serve all values of a
// format, since only the decimal point changes between them.
class Formatting {
public:
    Formatting(bool forFile, std::string* out) : m_forFile(forFile), m_out(out) {}
    void Value(const FormatSpec& spec, const TDImpPtr& type, const void* data, char decimalPoint);
    void Byte(char c) { *m_out += c; }

private:
    // Text is filled with spaces even if the spec asks for zeros.
    void Text(const FormatSpec& spec, std::string_view text, bool takesSign = true) {
        Field(spec, text, false, takesSign);
    }
    void StringText(const FormatSpec& spec, std::string_view text);
    void Field(const FormatSpec& spec, std::string_view text, bool zeros, bool takesSign = true);
    void NumberField(const FormatSpec& spec, std::string_view text) {
        const std::string_view digits = text.substr(text.starts_with('-'));
        const bool isFinite = !digits.starts_with("NaN") && !digits.starts_with("Inf");
        Field(spec, text, spec.zeros && isFinite);  // "000NaN" would be read as 0
    }
    bool TextValue(const FormatSpec& spec, const TDImpPtr& type, const void* data);
    void Time(const FormatSpec& spec, const TDImpPtr& type, const void* data);
    void NumberValue(const FormatSpec& spec, const TDImpPtr& type, const void* data);
    std::string NumberText(const FormatSpec& spec, const Number& number, int32_t code, int32_t* prefix) const;
    std::string FlaggedText(const FormatSpec& spec, const Number& number, int32_t code, int32_t* prefix) const;

    // When set, strings get native line ends, and names of tag refnums can take a plus sign.
    const bool m_forFile;
    std::string* const m_out;
    // Value sets this for each value before the other methods read it.
    char m_decimalPoint = '.';
};

void Formatting::Field(const FormatSpec& spec, std::string_view text, bool zeros, bool takesSign) {
    // Without width and plus there is nothing to add. Zeros don't matter here, as they only fill a
    // width.
    if (!spec.width && !spec.plus) {
        m_out->append(text);
        return;
    }
    const bool isNegative = text.starts_with('-'), sign = takesSign && spec.plus && !isNegative;
    const size_t length = text.size() + sign, width = static_cast<size_t>(spec.width);
    // The sizes are unsigned, so a text longer than its field must not reach the subtraction. Such
    // a text is written in full.
    const size_t fill = width > length ? width - length : 0;
    if (!spec.left && !zeros) m_out->append(fill, ' ');
    if (sign) *m_out += '+';
    // Zeros go between the sign and the digits: "-42" in a width of 6 becomes "-00042". When
    // aligned to the left, the field gets spaces behind the text instead, even if zeros are
    // wanted.
    if (!spec.left && zeros) {
        if (isNegative) *m_out += '-';
        m_out->append(fill, '0');
        text.remove_prefix(isNegative);
    }
    *m_out += text;
    if (spec.left) m_out->append(fill, ' ');
}

void Formatting::StringText(const FormatSpec& spec, std::string_view text) {
    // The precision cuts the stored text, before line ends are replaced; the width in Field counts
    // the text after that.
    if (spec.precision >= 0) text = text.substr(0, static_cast<size_t>(spec.precision));
    if (m_forFile && text.find('\r') != std::string_view::npos)
        Text(spec, NativeLineEnds(text));
    else
        Text(spec, text);
}

// Writes a value as text. False when it isn't text in this conversion.
bool Formatting::TextValue(const FormatSpec& spec, const TDImpPtr& type, const void* data) {
    const auto cut = [&spec](std::string_view text) {
        return spec.precision < 0 ? text : text.substr(0, static_cast<size_t>(spec.precision));
    };
    // This comes before the next case, which accepts substrings as well: a substring holds an
    // address and a length, while the others hold a string handle.
    if (type.IsSubString()) {
        const auto* view = static_cast<const SubStringRec*>(data);
        StringText(spec, TextOf(view->data, view->length));
    } else if (type.IsStringOrSubString() || type.IsTag()) {
        StringText(spec, TextOf(*static_cast<const LStrHandle*>(data)));
    } else if (type.IsPath()) {
        AutoDSHandle<LStrHandle> text;
        // The exception ends in FormatValues as kErrNoMemory. Other errors don't stop the
        // formatting.
        if (const MgErr err = FPathToDSString(*static_cast<const Path*>(data), text.Var()); err == kErrNoMemory)
            throw std::bad_alloc();
        std::string_view shown = TextOf(text.Get());
        // A NUL at the end would count in the width and appear in the output.
        if (shown.ends_with('\0')) shown.remove_suffix(1);
        Field(spec, cut(shown), spec.zeros, false);
    } else if (type.IsTagRefnum()) {
        AutoDSHandle<LStrHandle> name;
        if (CopyRefnumName(*type, data, name.Var(), static_cast<int32_t>(kWholeRefObjName))) throw std::bad_alloc();
        Text(spec, TextOf(name.Get()), m_forFile);
    } else if (spec.letter != '[' && (spec.letter | 0x20) != 's') {
        // The types above are text in every conversion. Enums and Booleans are so only for s, S
        // and [; otherwise the caller writes them as numbers.
        return false;
    } else if (type.HasEnum()) {
        uint64_t index = 0;
        ConvertNum(PlainNumericCode(type.TypeCode()), data, kNumU64, &index);
        const TDEnumImpPtr items = type.GetEnum();
        // A value behind the last item shows the last name: 7 in an enum of 3 items gives item 2.
        // An enum without items gives an empty text.
        ConstPStr name = items->NumItems()
                             ? items->ItemName(static_cast<uint32_t>(std::min<uint64_t>(index, items->NumItems() - 1)))
                             : nullptr;
        // The name's first byte is its length, and the characters follow it.
        Text(spec, name ? cut(TextOf(name + 1, name[0])) : std::string_view());
    } else if (type.IsBoolean()) {
        Text(spec, cut(*static_cast<const uint8_t*>(data) ? "TRUE" : "FALSE"));
    } else {
        return false;
    }
    return true;
}

void Formatting::Time(const FormatSpec& spec, const TDImpPtr& type, const void* data) {
    // A time format that is present but empty writes nothing at all, not even the fill of the
    // width.
    if (spec.hasTime && spec.time.empty()) return;
    const int32_t fraction = spec.precision < 0 ? 3 : spec.precision;
    // Timestamps don't use this number; they go to TimeValueToText below, which reads the value
    // itself.
    const double seconds = type.IsTimestamp() ? 0 : QXDataPtr{type, const_cast<void*>(data)}.GetDouble();
    std::string text;
    if (spec.letter != 't' || type.IsTimestamp()) {
        TimeValueToText(spec.hasTime ? ExpandTimeFormat(spec.time) : DefaultTimeFormat(fraction), type, data,
                        spec.caret, m_decimalPoint, &text);
    } else if (!std::isfinite(seconds)) {
        text = RealText(seconds, m_decimalPoint);
    } else {
        const double magnitude = std::fabs(seconds);
        // The number of digits in front of the decimal point: 123.4 has a logarithm of about 2.09,
        // which gives 3. Below 10 it is 1, which also keeps 0 away from the logarithm.
        const int32_t whole = magnitude < 10 ? 1 : static_cast<int32_t>(std::log10(magnitude)) + 1;
        // The decimals that the type can still hold: 123.4 has 3 in a 32-bit real number and 12 in
        // a larger one. Integers have none.
        const int32_t digits = type.IsInteger() ? 0 : std::max((type.NumBits() == 32 ? 6 : 15) - whole, 0);
        const std::string format = spec.hasTime ? std::string(spec.time) : DurationFormat(seconds, fraction, spec.trim);
        RelTimeToText(format, seconds, digits, m_decimalPoint, &text);
    }
    // A duration can be negative or not finite, so it is treated like a number: zeros go behind
    // the sign, and never in front of NaN or Inf.
    NumberField(spec, text);
}

// Writes each part of a number with the precision that its flags ask for. A complex number becomes
// "1 +2 i" or "1 -2 i".
std::string Formatting::FlaggedText(const FormatSpec& spec, const Number& number, int32_t code, int32_t* prefix) const {
    std::string all;
    for (int32_t i = 0; i <= number.IsComplex(); i++) {
        DisplayFormat format;
        format.engineering = code >= kEngineeringCode;
        // Relies on the order of the codes: fixed forms are not above 0, and the SI forms lie just
        // below the engineering ones.
        format.conversion = code == kDecimalCode                         ? 'd'
                            : code == kUnsignedCode                      ? 'u'
                            : code <= 0                                  ? 'f'
                            : code >= kSICode && code < kEngineeringCode ? 'p'
                                                                         : 'e';
        format.precision = spec.precision;
        format.significant = spec.significant;
        long double value = number.Part(i);
        // This can change the value as well as the format, so it must come before the precision is
        // trimmed to that value.
        if (spec.significant) SetSignificantDigits(&format, &value);
        if (spec.trim) TrimPrecision(&format, value);
        const bool isInteger = format.conversion == 'd' || format.conversion == 'u';
        // A number with decimals is written in its own type, whose digits end where its accuracy does. Without decimals
        // it may be beyond that.
        alignas(16) uint8_t own[16];
        const int32_t part = number.IsComplex() ? number.type - 3 : number.type;
        // Fixed point has no plain type of its own here (part is 0), so it is written as an
        // extended number.
        const bool isOwn = part && NumTypeClass(part) == kNumClassReal && !isInteger && format.precision;
        int32_t type = isOwn ? part : int32_t{kNumExtended};
        ConvertNum(kNumExtended, &value, type, own);
        // Rounding may have made the largest numbers too large for their type.
        if (long double back; std::isfinite(value)) {
            ConvertNum(type, own, kNumExtended, &back);
            // type changes within the call, so that NumToTextEx below reads the bytes in the type
            // they were written in.
            if (!std::isfinite(back)) ConvertNum(kNumExtended, &value, type = kNumExtended, own);
        }
        char text[1024];
        const int32_t length = NumToTextEx(own, type, isInteger ? FixedForm(0) : DisplayFormatToKCode(format), text,
                                           sizeof text, m_decimalPoint, prefix);
        // Uses the same default as elsewhere, since the precision may still be negative here.
        if (spec.significant) ZeroExtraDigits(text, length, spec.precision < 0 ? kUsualDigits : spec.precision);
        if (i) all += text[0] == '-' ? " " : " +";
        all.append(text, static_cast<size_t>(length));
        if (i) all += " i";
    }
    return all;
}

// Keeps the first digits; the others become zeros, and a half goes up.
void RoundDigits(std::string* text, size_t kept) {
    // The text must have more than kept digits, or at() throws; WholeDigits checks that. The sign
    // is skipped.
    const size_t first = text->front() == '-';
    size_t at = first + kept;
    // Read before the digit is overwritten by the fill.
    const bool up = text->at(at) >= '5';
    std::fill(text->begin() + int64_t(at), text->end(), '0');
    if (!up) return;
    while (at > first && text->at(at - 1) == '9') text->at(--at) = '0';
    // "-1996" with 3 digits kept turns its nines to zeros and raises the 1: "-2000". If all kept
    // digits were nines, a new 1 goes in front: "999" with 2 kept gives "1000".
    if (at > first)
        text->at(at - 1)++;
    else
        text->insert(first, 1, '1');
}

// The digits of an integer without decimals, since a real number would lose some of 64 bits. Empty for other numbers.
std::string WholeDigits(const FormatSpec& spec, const Number& number, int32_t code, bool isInteger) {
    // An empty answer sends NumberText on to FlaggedText. Exponent and SI forms always go there,
    // because their digits are not simply those of the integer.
    if (!number.type || !IsIntegerType(number.type) || (!isInteger && code > 0)) return {};
    char text[kNumTextSize];
    const int32_t form = isInteger ? code : int32_t{kDecimalCode};
    const int32_t length = NumToTextEx(number.data, number.type, form, text, sizeof text, '.', nullptr);
    const int32_t digits = length - (text[0] == '-');
    const int32_t wanted = spec.precision < 0 ? kUsualDigits : std::max(spec.precision, 1);
    // Fewer digits than wanted have to be filled up with decimals, 42 to "42.0000" for 6 digits,
    // which FlaggedText does. With trim these zeros would go again, so the plain digits do.
    if (spec.significant && digits < wanted && !isInteger && !spec.trim) return {};
    std::string whole(text, static_cast<size_t>(length));
    // 1234567 with 6 significant digits becomes "1234570".
    if (spec.significant && digits > wanted) RoundDigits(&whole, size_t(wanted));
    return whole;
}

// Picks the way to the digits. code says which form, and prefix, if not null, is passed on to
// NumToTextEx to take part in the choice of an SI prefix.
std::string Formatting::NumberText(const FormatSpec& spec, const Number& number, int32_t code, int32_t* prefix) const {
    const bool isInteger = code >= kDecimalCode && code <= kBinaryCode;
    // Trim has no effect on integer forms, and hexadecimal, octal and binary ones ignore the
    // significant digits too. This needs the codes from decimal to binary to be in a row, with
    // unsigned in front of these three.
    if (isInteger ? spec.significant && code <= kUnsignedCode : spec.significant || spec.trim) {
        const std::string whole = WholeDigits(spec, number, code, isInteger);
        return whole.empty() ? FlaggedText(spec, number, code, prefix) : whole;
    }
    char text[1024];
    const int32_t length = number.type
                               ? NumToTextEx(number.data, number.type, code, text, sizeof text, m_decimalPoint, prefix)
                               : TDNumericToText(*number.fixed, number.data, static_cast<int16_t>(code), text,
                                                 sizeof text, m_decimalPoint);
    return {text, static_cast<size_t>(length)};
}

// The form of a conversion to an integer's digits; 0 for other conversions.
int32_t IntegerCode(char letter) {
    switch (letter | 0x20) {
        case 'd': return kDecimalCode;
        case 'u': return kUnsignedCode;
        case 'x': return kHexCode;
        case 'o': return kOctalCode;
        case 'b': return kBinaryCode;
        default: return 0;
    }
}

// Brings the value into a Number, applies the unit, chooses the form and writes the field. Complex
// and Boolean values with a time conversion end up here too, in fixed form.
void Formatting::NumberValue(const FormatSpec& spec, const TDImpPtr& type, const void* data) {
    Number number;
    number.data = data;
    number.type = type.IsFixedPoint() ? 0 : PlainNumericCode(type.TypeCode());
    number.fixed = &type;
    if (type.IsBoolean()) {
        // Any byte other than 0 counts as 1.
        const uint32_t one = *static_cast<const uint8_t*>(data) != 0;
        std::memcpy(number.bytes, &one, sizeof one);
        number.data = number.bytes;
        number.type = kNumU32;
    } else if (type.IsTimestamp()) {
        // In a number conversion a timestamp is its seconds as a double.
        const double seconds = QXDataPtr{type, const_cast<void*>(data)}.GetDouble();
        number.SetDouble(&seconds, false);
    } else if (!type.IsNumeric()) {
        // A value that is neither text, time nor number writes nothing.
        return;
    }

    std::string unit(type.HasUnits() ? spec.unit : std::string_view());
    int32_t unitPrefix = kNoUnitPrefix;
    if (!unit.empty()) {
        CompiledUnit compiled;
        if (UnitTextMatches(unit, type.GetUnits()->Units(), &compiled, &unitPrefix)) {
            // The offset belongs to the real part only; the imaginary part is just scaled. With a
            // scale of 1000 and no offset, 1500 becomes 1.5. The result is a double, whatever the
            // type was.
            const double parts[] = {static_cast<double>(number.Part(0) / compiled.scale - compiled.offset),
                                    number.IsComplex() ? static_cast<double>(number.Part(1) / compiled.scale) : 0};
            number.SetDouble(parts, number.IsComplex());
        } else {
            // The unit doesn't fit the type: the value stays unconverted, and the question mark in
            // front of the unit shows it.
            unit.insert(size_t{0}, 1, '?');
        }
    }

    const int32_t precision = std::min(spec.precision < 0 ? kUsualDigits : spec.precision, kMostDigits);
    char letter = spec.letter | 0x20;
    // Decided on the converted number, since the unit can change its size.
    if (letter == 'g') letter = !type.IsBoolean() && HasLongExponent(number, precision, spec.significant) ? 'e' : 'f';
    int32_t code = IntegerCode(letter);
    // The exponent form counts the digit in front of the decimal point as well, so precision 3
    // asks for 4 digits.
    if (letter == 'e')
        code = spec.caret ? std::min(kEngineeringCode + precision, 162)
                          : ExponentForm(std::min(precision + 1, kMostDigits));
    else if (letter == 'p')
        code = std::min(kSICode + precision, 130);
    else if (!code)
        code = FixedForm(precision);

    // Integer forms are written without a unit.
    const bool hasUnit = type.HasUnits() && (code < kDecimalCode || code > kBinaryCode);
    std::string text;
    if (hasUnit && !unit.empty() && unitPrefix != kNoUnitPrefix && code >= kSICode) {
        // Number and unit share a prefix: "1500 m" as "1.5 km".
        int32_t shared = unitPrefix;
        // shared goes in as the prefix of the unit and differs afterwards if the number was
        // written for another one. Only then does the unit text have to change.
        text = NumberText(spec, number, code, &shared);
        if (shared != unitPrefix && ReprefixUnitText(&unit, shared)) text = NumberText(spec, number, code, nullptr);
    } else {
        text = NumberText(spec, number, code, nullptr);
    }
    // The width covers the number alone; the unit follows behind the field.
    NumberField(spec, text);
    if (hasUnit) *m_out += ' ' + (unit.empty() ? UnitsToText(type.GetUnits()->Units()) : unit);
}

// Panels mostly show numbers as "%#_g", and scales as "%#g". So few digits are the same in every type: they are made
// once, and the zeros at their end cut off. Answers 0 for all other cases.
int32_t TrimmedText(double value, const FormatSpec& spec, char (&text)[kNumTextSize], char decimalPoint) {
    // kLeast is the index of 1e0 in kPowers, so kPowers[kLeast + n] is 10 to the power of n. The
    // 15 digits allowed reach exactly the last entry.
    constexpr int32_t kMostSignificant = 15, kLeast = 4;
    constexpr double kPowers[] = {1e-4, 1e-3, 1e-2, 1e-1, 1e0,  1e1,  1e2,  1e3,  1e4,  1e5,
                                  1e6,  1e7,  1e8,  1e9,  1e10, 1e11, 1e12, 1e13, 1e14, 1e15};
    const int32_t digits = spec.precision < 0 ? kUsualDigits : spec.precision;
    const char letter = spec.letter | 0x20;
    if (letter != 'g' && letter != 'f') return 0;
    if (digits < 1 || digits > (spec.significant ? kMostSignificant : kUsualDigits)) return 0;
    const double magnitude = std::fabs(value);
    // 6 significant digits end at 1e6, 6 decimals at 1e7. The second test is written as a negation
    // so that NaN, for which every comparison is false, is turned away as well. Zero passes.
    if ((magnitude && magnitude < kPowers[0]) || !(magnitude < kPowers[kLeast + digits + !spec.significant])) return 0;

    int32_t decimals = digits;
    if (spec.significant) {  // digits in front of the decimal point count, but no zeros at the start
        const auto above = std::upper_bound(std::begin(kPowers), std::end(kPowers), magnitude) - std::begin(kPowers);
        // above counts the powers up to the value. For 123.4 these are 7, so 3 digits are in front
        // of the point and 3 of 6 remain as decimals. For 0.05 they are 3, which gives 7 decimals,
        // as the zeros at the start don't count. Zero uses up one digit.
        decimals -= magnitude ? static_cast<int32_t>(above) - kLeast : 1;
    }
    int32_t length = NumToTextEx(&value, kNumDouble, FixedForm(decimals), text, sizeof text, decimalPoint, nullptr);
    // Without a decimal point the zeros at the end belong to the number: 100000 must stay as it
    // is.
    if (!decimals) return length;
    const int32_t whole = length - decimals;  // the length up to the decimal point and with it
    while (length > whole && text[length - 1] == '0') length--;
    // "123.400" is cut to "123.4". If no decimal is left, the point goes too: "5.00000" becomes
    // "5".
    return length == whole ? whole - 1 : length;
}

void Formatting::Value(const FormatSpec& spec, const TDImpPtr& type, const void* data, char decimalPoint) {
    // A value without data uses up its spec but writes nothing, not even the fill.
    if (!data) return;
    m_decimalPoint = decimalPoint;
    // plain is 0 for types that are not plain numbers, which skips all the short routes.
    if (const uint32_t plain = IsPlainNumber(type) ? PlainNumericCode(type.TypeCode()) : 0) {
        if (const int32_t code = IntegerCode(spec.letter); code && !spec.significant) {  // the most frequent case
            char text[kNumTextSize];
            const int32_t length =
                NumToTextEx(data, static_cast<int32_t>(plain), code, text, sizeof text, '.', nullptr);
            return Field(spec, {text, static_cast<size_t>(length)}, spec.zeros);
        }
        if (plain == kNumDouble && (spec.letter | 0x20) == 'f' && !spec.significant && !spec.trim && !type.HasUnits()) {
            char text[1024];
            const int32_t precision = std::min(spec.precision < 0 ? kUsualDigits : spec.precision, kMostDigits);
            const int32_t length =
                NumToTextEx(data, kNumDouble, FixedForm(precision), text, sizeof text, decimalPoint, nullptr);
            return NumberField(spec, {text, static_cast<size_t>(length)});
        }
        // Up to 6 significant digits, a single gives the same text after conversion to double. A
        // negative precision means 6 and passes the test too.
        const bool isSingle = plain == kNumSingle && spec.significant && spec.precision <= kUsualDigits;
        if ((plain == kNumDouble || isSingle) && spec.trim && !type.HasUnits()) {
            char text[kNumTextSize];
            double value = 0;
            ConvertNum(plain, data, kNumDouble, &value);
            if (const int32_t length = TrimmedText(value, spec, text, decimalPoint))
                return Field(spec, {text, static_cast<size_t>(length)}, spec.zeros);
        }
        // Plain numbers never reach TextValue except with t or T, so "%s" writes their digits.
        if ((spec.letter | 0x20) != 't') return NumberValue(spec, type, data);
    }
    if (TextValue(spec, type, data)) return;
    // Timestamps are shown as a time for s and [ as well, because TextValue doesn't take them.
    const bool isTime =
        spec.letter == 'T' || spec.letter == 't' || (type.IsTimestamp() && (spec.letter == 's' || spec.letter == '['));
    if (isTime && !type.IsBoolean() && (type.IsTimestamp() || (type.IsNumeric() && !type.IsComplex())))
        Time(spec, type, data);
    else
        NumberValue(spec, type, data);
}

}  // namespace

void TimeValueToText(std::string_view expandedFormat, const TDImpPtr& type, const void* value, bool utc,
                     char decimalPoint, std::string* out) {
    const QXDataPtr typed{type, const_cast<void*>(value)};
    const double seconds = type.IsTimestamp() ? 0 : typed.GetDouble();
    // NaN and infinity are written as such, since no point in time can be made of them.
    if (!std::isfinite(seconds)) {
        *out += RealText(seconds, decimalPoint);
        return;
    }
    ATime128 time;
    typed.GetTimestamp(&time);
    const int32_t digits = type.IsTimestamp() ? 19 : type.IsInteger() ? 0 : 5;  // the decimals that the type has
    AbsTimeToText(expandedFormat, time, digits, utc, decimalPoint, out);
}

// Unlike FormatValues, this lets bad_alloc through to the caller.
void FormatValue(const FormatSpec& spec, const TDImpPtr& type, const void* value, char decimalPoint, std::string* out) {
    Formatting(false, out).Value(spec, type, value, decimalPoint);
}

MgErr FormatValues(std::string_view format, const FormatValuesList& values, bool forFile, std::string* out) try {
    Formatting formatting(forFile, out);
    FormatReader reader(format, FormatReader::kToFormat);
    int32_t next = 0;
    for (FormatReader::Element element; (element = reader.Next()) != FormatReader::kEnd;) {
        if (element == FormatReader::kSpec) {
            const FormatSpec& spec = reader.Spec();
            // Positions start at 1, and the specs after it go on from there: position 2 takes
            // index 1, and a following spec without position takes index 2.
            if (values.args && spec.position) next = spec.position - 1;
            if (next < values.Count()) {
                formatting.Value(spec, values.Type(next), values.Data(next), reader.DecimalPoint());
                next++;
                continue;
            }
            // No value is left for this spec, so it is copied to the output as ordinary text.
            reader.TakeAsText();
        }
        formatting.Byte(reader.Byte());
    }
    return kErrNone;
} catch (const std::bad_alloc&) {
    // What was appended before the failure stays in out.
    return kErrNoMemory;
}

// A format that is a single spec is written without reading it again. That way lets bad_alloc
// through, while the other returns kErrNoMemory.
MgErr FormatOfOne::Write(const TDImpPtr& type, const void* value, std::string* out) const {
    if (!m_isAlone) return FormatValues(m_format, {nullptr, 0, nullptr, &type, const_cast<void*>(value)}, false, out);
    Formatting(false, out).Value(m_spec, type, value, m_decimalPoint);
    return kErrNone;
}
