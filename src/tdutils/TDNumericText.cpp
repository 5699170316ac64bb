/*
 * Turns numbers into text and back by a format code, and reads or changes the properties of
 * fixed-point types. Integers and floating-point numbers go to the general text routines, while a
 * fixed-point number becomes an FXP and its code picks the notation. On the way back, PaddingOf
 * must first drop zeros added for width, because HasSign then counts the digits left to decide
 * about a sign; after that FXPFromTextByKCode reads the text and StoreFixedPoint fits the number
 * to the type. Properties are read through GetCommon, and changed through SetEncoding or by
 * fitting a new range.
 */
#include "tdutils/TDNumericText.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <string>

#include "QXManager/NumberText.h"
#include "mgcore/DebugStream.h"
#include "mgcore/NumToText.h"
#include "mgcore/Numerics.h"
#include "tdcore/ITDVisitor.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/TDNumeric.h"
#include "tdcore/TDRefnumImp.h"

namespace {

// The answers of TDSupportsFormat. The middle one is for formats that work only with a change to
// the number, such as a floating-point number shown with d, or a fraction with too few digits.
constexpr int32_t kNo = 0, kConverted = 1, kYes = 2;

bool IsAnyOf(char c, const char* set) {
    // strchr also finds the zero that ends the set, so a zero character has to be ruled out first.
    return c && std::strchr(set, c);
}

class TDSupportsFormatVisitor final : public TDVisitor {
public:
    TDSupportsFormatVisitor(char conversion, int32_t precision) : m_conversion(conversion), m_precision(precision) {}
    int32_t Result() const { return m_result; }

    // Reached by kinds without a visit of their own; they are reported and count as unsupported.
    void VisitTD(const TDRead<TDImp>&) override {
        DbgMsg(kDWarnInternal) << "datatype needs to implement SupportsFormat";
        m_result = kNo;
    }
    void VisitTimestamp(const TDRead<TDTimestampImp>&) override { m_result = m_conversion == 'T' ? kYes : kNo; }
    void VisitNumeric(const TDRead<TDNumericImp>&) override { m_result = kYes; }
    void VisitBasicNumeric(const TDRead<TDBasicNumericImp>& td) override {
        const bool real = IsAnyOf(m_conversion, "efgp");
        if (td.IsFloatingPoint()) {
            // A precision of exactly 0 would drop the fraction, so it counts as a conversion; a
            // negative one does not. Whole-number and time formats need a conversion too, and
            // complex numbers have none.
            m_result = real                                               ? (m_precision ? kYes : kConverted)
                       : IsAnyOf(m_conversion, "Tdtu") && !td.IsComplex() ? kConverted
                                                                          : kNo;
        } else if (real) {
            // A whole number has no digits behind the point, so just a precision above 0 changes
            // how it is held.
            m_result = m_precision > 0 ? kConverted : kYes;
        } else {
            m_result = IsAnyOf(m_conversion, ".bdoux") ? kYes : kConverted;
        }
    }
    void VisitFixedPoint(const TDRead<TDFixedPointImp>& td) override {
        const bool fraction = td.LsbExponent() < 0;
        // Without a fraction any precision will do. With one, the precision must reach the type's
        // significant digits: if it has 3, then 2 means a conversion and 3 does not.
        if (IsAnyOf(m_conversion, "efgp"))
            m_result = !fraction || m_precision >= static_cast<int32_t>(td.SignificantDigits()) ? kYes : kConverted;
        else if (IsAnyOf(m_conversion, "du"))
            m_result = fraction ? kConverted : kYes;
        else
            m_result = IsAnyOf(m_conversion, "Tt") ? kNo : kYes;
    }

private:
    const char m_conversion;
    const int32_t m_precision;
    int32_t m_result = kNo;
};

// The group in which an unsupported format code is reported; 0 for supported codes.
int32_t UnsupportedKind(int16_t code) {
    // Codes between the groups, such as -64, give 0 here and are left to the callers' own checks.
    if (code <= -65) return -100;
    if (code >= 200 && code <= 299) return 200;
    return code >= 512 && code <= 16895 ? 512 : 0;
}
bool RefuseCode(int16_t code) {
    const int32_t kind = UnsupportedKind(code);
    if (kind) DbgMsg(kDWarnInternal) << "Unsupported format" << kind;
    return kind != 0;
}

// False for signs, points and prefixes without digits, and for a name such as "inf" that is cut off.
bool HoldsNumber(std::string_view text, int16_t code) {
    // The parameter is an unsigned char because isdigit and isxdigit must not get negative values,
    // which a plain char can have.
    const auto isDigit = [code](unsigned char c) { return code == kHexCode ? isxdigit(c) : isdigit(c); };
    if (std::any_of(text.begin(), text.end(), isDigit)) return true;
    std::string name(text);
    // Setting bit 0x20 makes letters lower case and leaves '+' and '-' as they are, so "-INF" is
    // compared as "-inf". Only the end is compared for "inf", which lets a sign stand before it;
    // "-in" fails.
    for (char& c : name) c |= 0x20;
    return name == "nan" || name.ends_with("inf");
}

// A number beyond the type's range becomes the nearest limit, and one between two steps goes to
// the even neighbor: with steps of 1, 2.5 is stored as 2 and 3.5 as 4. The value must have room
// for the full 8 bytes of the word, however few bits the type uses.
void StoreFixedPoint(const TDImpPtr& type, const FXP& number, void* value) {
    const FXP least = type.RangeMin(), most = type.RangeMax();
    const uint64_t word = number
                              .Convert(static_cast<int32_t>(type.NumBits()), type.IntegerWordLength(), type.IsSigned(),
                                       kSaturate, QuantizationMode::RoundHalfEven, &least, &most)
                              .Bits();
    std::memcpy(value, &word, sizeof word);
    if (static_cast<const TDFixedPointImp&>(*type).IncludesOverflow())
        SetFixedPointOverflow(type, value, false);  // clears the flag of the value before
}

// How many digits a signed number has in front of its point. They are its bits, beginning with the sign.
int32_t WholeDigits(const TDImpPtr& type, int16_t code) {
    // Hex and octal digits cover all bits, with the last group rounded up: 10 bits take 13 / 4 = 3
    // hex digits or 12 / 3 = 4 octal ones. Binary text has a point, so only the integer bits
    // count, and at least one digit stands before it.
    const auto bits = static_cast<int32_t>(type.NumBits());
    return code == kHexCode     ? (bits + 3) / 4
           : code == kOctalCode ? (bits + 2) / 3
                                : std::max(type.IntegerWordLength(), 1);
}
// Whether the text may begin with the sign. Fewer digits than the number has are a positive one: "101" is 5.
bool HasSign(const TDImpPtr& type, std::string_view text, int16_t code) {
    // The comparisons need kHexCode to be the lowest and kBinaryCode the highest of the three bit
    // formats. For other codes the type alone decides.
    if (!type.IsSigned() || code < kHexCode || code > kBinaryCode) return type.IsSigned();
    const size_t digits = std::min(text.find_first_not_of("0123456789ABCDEFabcdef"), text.size());
    // For a signed type of 4 integer bits, "1011" has all 4 digits and is read as -5.
    return static_cast<int32_t>(digits) >= WholeDigits(type, code);
}

// How many leading zeros to skip: those that a format has added for its width would make a negative number positive.
size_t PaddingOf(const TDImpPtr& type, std::string_view text, int16_t code) {
    if (!type.IsSigned() || code < kHexCode || code > kBinaryCode) return 0;
    const int32_t fraction = static_cast<int32_t>(type.NumBits()) - type.IntegerWordLength();
    // Binary text shows the fraction bits too, behind the point, so they belong to the number's
    // own digits.
    const int32_t own = WholeDigits(type, code) + (code == kBinaryCode ? std::max(fraction, 0) : 0);
    const std::string_view digits = text.substr(0, text.find_first_not_of("0123456789ABCDEFabcdef."));
    const auto count = static_cast<int64_t>(digits.size()) - std::count(digits.begin(), digits.end(), '.');
    const size_t zeros = std::min(text.find_first_not_of('0'), text.size());
    // Only as many zeros go as there are digits too many. With 4 integer bits and no fraction,
    // "00001011" has 4 too many and becomes "1011", a negative number, while "00000101" keeps one
    // of its five zeros and stays positive as "0101". The maximum with 0 keeps a short text from
    // turning into a huge count.
    return std::min(zeros, static_cast<size_t>(std::max<int64_t>(count - own, 0)));
}

// Removes the fraction.
FXP ToInteger(const FXP& x, bool isSigned) {
    int32_t wordLength = x.WordLength(), integer = x.IntegerWordLength();
    // One more integer bit makes room for rounding up: a signed 127.5 with 8 integer bits rounds
    // to 128, which needs 9. A number with no integer bits still gets a word of one bit, and
    // numbers without a fraction keep their lengths.
    if (integer < wordLength) wordLength = integer = integer < 1 ? 1 : std::min(integer + 1, FXP::kMaxWordLength);
    return x.Convert(wordLength, integer, isSigned, kSaturate, QuantizationMode::RoundHalfEven);
}

// Always false, so that a helper can report and fail in one statement.
bool RefuseType(const char* function) {
    DbgMsg(kDWarnInternal) << "Invalid type for " << function;
    return false;
}

// True for the clusters that hold a range or an encoding: three numbers, or a Boolean and two numbers.
bool IsTriple(const TDImpPtr& type, bool encoding) {
    // The number of elements is tested before any of them is fetched.
    return type.IsCluster() && type.NumElts() == 3 &&
           (encoding ? GetEltTDR(type, 0).IsBoolean() : GetEltTDR(type, 0).IsBasicNumeric()) &&
           GetEltTDR(type, 1).IsBasicNumeric() && GetEltTDR(type, 2).IsBasicNumeric();
}
uint8_t* EltOf(const TDImpPtr& type, void* value, uint32_t index) {
    return static_cast<uint8_t*>(value) + type.EltOffset(index);
}

bool FixedPointRangeCluster(double* least, double* most, double* delta, bool toCluster, const TDImpPtr& type,
                            void* value) {
    if (!IsTriple(type, false)) return RefuseType("SetFixedPointProperties");
    // Copies in either direction; the elements must stand in the order minimum, maximum, step. The
    // result tells whether the three numbers make a usable range, which matters when they come
    // from the cluster.
    uint32_t index = 0;
    for (double* number : {least, most, delta}) {
        const TDImpPtr& element = GetEltTDR(type, index);
        void* place = EltOf(type, value, index++);
        toCluster ? ConvertNumericByTDR(GetFloat64TDR(), number, element, place)
                  : ConvertNumericByTDR(element, place, GetFloat64TDR(), number);
    }
    // NaN and infinities are refused along with a step that is not positive. A range of a single
    // number is allowed.
    return std::isfinite(*least) && std::isfinite(*most) && std::isfinite(*delta) && *delta > 0 && *least <= *most;
}

template <class T>
void PutNumber(const TDImpPtr& from, T number, const TDImpPtr& type, void* value) {
    ConvertNumericByTDR(from, &number, type, value);
}

struct Encoding {
    bool isSigned;
    uint32_t wordLength;
    int16_t integerWordLength;
};

// Gets a property that all number types have. False: the value has the wrong type.
bool GetCommon(const Encoding& encoding, const double (&range)[3], uint32_t property, const TDImpPtr& type,
               void* value) {
    switch (property) {
        case kFixedPointEncoding:
            if (!IsTriple(type, true)) return RefuseType("SetFixedPointProperties");
            *EltOf(type, value, 0) = encoding.isSigned;
            PutNumber(GetUInt32TDR(), encoding.wordLength, GetEltTDR(type, 1), EltOf(type, value, 1));
            PutNumber(GetInt16TDR(), encoding.integerWordLength, GetEltTDR(type, 2), EltOf(type, value, 2));
            return true;
        case kFixedPointSigned:
            if (!type.IsBoolean()) return RefuseType("SetFixedPointProperties");
            *static_cast<uint8_t*>(value) = encoding.isSigned;
            return true;
        case kFixedPointWordLength:
            PutNumber(GetUInt32TDR(), encoding.wordLength, type, value);
            return true;
        case kFixedPointIntegerWordLength:
            PutNumber(GetInt16TDR(), encoding.integerWordLength, type, value);
            return true;
        case kFixedPointDesiredRange:
        case kFixedPointActualRange: {
            // The helper takes pointers it may write through, so it gets a copy. Its result judges
            // the range and not the writing, so the answer is taken from the value type instead.
            double copy[] = {range[0], range[1], range[2]};
            FixedPointRangeCluster(&copy[0], &copy[1], &copy[2], true, type, value);
            return IsTriple(type, false);
        }
        default:
            // The ids left over must follow one another as minimum, maximum and step, with a range
            // id between the two groups. An id 5 behind kFixedPointDesiredMin gives 5 % 4 = 1, the
            // maximum.
            PutNumber(GetFloat64TDR(), range[(property - kFixedPointDesiredMin) % 4], type, value);
            return true;
    }
}

bool SetEncoding(TDFixedPointImp& type, const Encoding& encoding, const IFixedPointLimits& limits) {
    // The word length is capped before the cast, so a huge one cannot turn negative. The test
    // below uses the uncapped number: 4000000000 asks for the limit of 65535 and is still refused.
    const int32_t most =
        limits.MaxWordLength(static_cast<int32_t>(std::min(encoding.wordLength, 65535u)), encoding.integerWordLength);
    if (encoding.wordLength < 1 || encoding.wordLength > static_cast<uint32_t>(std::min(most, FXP::kMaxWordLength)) ||
        encoding.integerWordLength < TDFixedPointImp::kMinIntegerWordLength ||
        encoding.integerWordLength > TDFixedPointImp::kMaxIntegerWordLength)
        return false;
    // Reached only when all lengths are in range; a refused encoding leaves the type as it was.
    type.SetEncoding(encoding.isSigned, static_cast<int32_t>(encoding.wordLength), encoding.integerWordLength);
    return true;
}

template <class T>
T Number(const TDImpPtr& from, const void* value, const TDImpPtr& to) {
    T number = 0;
    ConvertNumericByTDR(from, value, to, &number);
    return number;
}

}  // namespace

int32_t TDSupportsFormat(const TDImpPtr& type, char conversion, int32_t precision, int32_t) {
    TDSupportsFormatVisitor visitor(conversion, precision);
    // The canonical form is visited in place of the type as given. When no visit takes place the
    // answer is kNo.
    return type.Canonical().Accept(visitor) ? visitor.Result() : kNo;
}

int32_t ReportBadKCode(int16_t code) {
    DbgMsg(kDWarnInternal) << "Bad k_code: " << static_cast<int32_t>(code);
    return 0;
}

int32_t TDNumericToText(const TDImpPtr& type, const void* value, int16_t code, char* buffer, uint32_t size,
                        char separator, int32_t* exponentVariable) {
    // Without a single byte there is no room even for the closing zero, so the buffer is not
    // touched.
    if (!size) return 0;
    if (!type.IsFixedPoint()) {
        // One byte is held back for the zero that is written at buffer[length]. The exponent
        // variable is used on this path only.
        const int32_t length = NumToTextEx(value, PlainNumericCode(type.TypeCode()), code, buffer,
                                           static_cast<int32_t>(size) - 1, separator, exponentVariable);
        buffer[length] = 0;
        return length;
    }
    // A refused code answers 0 before anything is written to the buffer.
    if (RefuseCode(code)) return 0;
    uint64_t word;
    std::memcpy(&word, value, sizeof word);
    const FXP x = static_cast<const TDFixedPointImp&>(*type).ValueOf(word);
    if (code == kHexCode) {
        x.ToHexText(size, buffer);
    } else if (code == kOctalCode) {
        x.ToOctalText(size, buffer);
    } else if (code == kBinaryCode) {
        x.ToBinaryText(size, buffer, '.', true);
    } else if (code == kDecimalCode || code == kUnsignedCode) {
        // These formats show no fraction, so it is rounded away first. kUnsignedCode drops the
        // sign from the type even when the type is signed.
        ToInteger(x, type.IsSigned() && code == kDecimalCode).ToDecimalText(size, buffer, -1, FXP::kPlain, '.');
    } else if (code >= 1 && code <= 63) {
        // The code carries the precision as well, counted from the first code of its group: 3 is
        // scientific with 2 digits, and kSICode + 3 is SI with 3.
        x.ToDecimalText(size, buffer, code - 1, FXP::kScientific, separator);
    } else if (code >= kSICode && code < kEngineeringCode) {
        x.ToDecimalText(size, buffer, code - kSICode, FXP::kSI, separator);
    } else if (code >= kEngineeringCode && code <= 162) {
        x.ToDecimalText(size, buffer, code - kEngineeringCode, FXP::kEngineering, separator);
    } else {
        // Codes from 0 down to -63 are plain decimals with as many digits as the code is negative,
        // so -4 gives 4. Other codes that end here are reported and then shown in the same
        // notation.
        if (code > 0 || code < -63) ReportBadKCode(code);
        x.ToDecimalText(size, buffer, -code, FXP::kPlain, separator);
    }
    return static_cast<int32_t>(std::strlen(buffer));
}

bool FXPFromTextByKCode(const char* text, size_t length, FXP* result, int16_t code, bool isSigned, int32_t fractionBits,
                        const char** end) {
    // A refused code returns before the end pointer is set, so callers must give it a start value
    // of their own.
    if (RefuseCode(code)) return false;
    const char* stop = text;
    if (code == kHexCode) {
        *result = FXP::FromHexText(length, text, &stop, isSigned);
    } else if (code == kOctalCode) {
        *result = FXP::FromOctalText(length, text, &stop, isSigned);
    } else if (code == kBinaryCode) {
        *result = FXP::FromBinaryText(length, text, &stop, isSigned);
    } else {
        // An unknown code is reported but the text is still read as a decimal number. Only that
        // notation needs the number of fraction bits.
        const bool known = (code >= -63 && code <= kUnsignedCode) || (code >= kSICode && code <= 162);
        if (!known) ReportBadKCode(code);
        *result = FXP::FromDecimalText(length, text, &stop, fractionBits);
    }
    // Going back to the beginning marks that no number was found; TDFixedPointFromText depends on
    // this to answer 0.
    if (!HoldsNumber({text, static_cast<size_t>(stop - text)}, code)) stop = text;
    if (end) *end = stop;
    // True only if the text was used up to its last character.
    return stop == text + length;
}

bool TDNumericFromText(const TDImpPtr& type, const char* text, size_t length, void* value, int16_t code, char separator,
                       const char** end) {
    if (!type.IsFixedPoint()) {
        if (end) DbgMsg(kDWarnInternal) << "Reporting end of number not implemented for TDBasicNumericImp::FromText()";
        uint8_t number[32];  // a buffer, so that the value stays when the text is no number
        const bool good = TextToNum({text, length}, type.TypeCode(), number, code, separator);
        if (good && value) std::memcpy(value, number, type.DataSize());
        return good;
    }
    // The zeros are dropped before HasSign counts the digits; otherwise the padding would be
    // counted as part of the number.
    const size_t padding = PaddingOf(type, {text, length}, code);
    text += padding;
    length -= padding;
    // The parser expects a point, so the separator is replaced in a copy. One character takes the
    // place of one, so positions in the copy match those in the text: in "12,5x" the reading stops
    // at 4 in both.
    std::string plain(text, length);
    if (separator != '.') std::replace(plain.begin(), plain.end(), separator, '.');
    FXP parsed;
    const char* stop = nullptr;
    const bool whole =
        FXPFromTextByKCode(plain.data(), length, &parsed, code, HasSign(type, plain, code), -type.LsbExponent(), &stop);
    // The stop is still null when the code was refused, and then the caller's end stays as it was.
    if (end && stop) *end = text + (stop - plain.data());
    // Nothing is stored unless the whole text was a number.
    if (whole && value) StoreFixedPoint(type, parsed, value);
    return whole;
}

// Reads a number at the beginning of the text and answers how many characters it took, zeros
// skipped as padding included. For a signed type of 4 integer bits without a fraction, the binary
// text "001011 x" skips 2 and reads 4, which makes 6.
size_t TDFixedPointFromText(const TDImpPtr& type, std::string_view text, void* value, int16_t code) {
    const size_t padding = PaddingOf(type, text, code);
    text.remove_prefix(padding);
    FXP parsed;
    const char* end = text.data();
    FXPFromTextByKCode(text.data(), text.size(), &parsed, code, HasSign(type, text, code), -type.LsbExponent(), &end);
    // Skipped zeros do not count when no number follows, and the value stays as it was.
    if (end == text.data()) return 0;
    if (value) StoreFixedPoint(type, parsed, value);
    return padding + static_cast<size_t>(end - text.data());
}

// Answers 0 for success and 1 for failure, while the helpers answer true for success; that is why
// their results are negated.
uint32_t SetFixedPointProperties(const TDImpPtr& type, uint32_t property, bool get, const TDImpPtr& valueType,
                                 void* value, const IFixedPointLimits* limits) {
    if (!get && !limits) {
        DbgMsg(kDWarnInternal) << "Must provide a context description when setting properties";
        return 1;
    }
    // An id beyond the last property is passed over without an error.
    if (property > kFixedPointIncludeOverflow) return 0;
    if (!type.IsFixedPoint()) return 1;
    auto& fixed = static_cast<TDFixedPointImp&>(*type);
    Encoding encoding{fixed.IsSigned(), fixed.NumBits(), static_cast<int16_t>(fixed.IntegerWordLength())};
    const bool actual = property >= kFixedPointActualRange && property <= kFixedPointActualDelta;
    if (property == kFixedPointIncludeOverflow) {
        if (!valueType.IsBoolean()) return RefuseType("SetFixedPointProperties"), 1;
        auto& flag = *static_cast<uint8_t*>(value);
        if (get) {
            flag = fixed.IncludesOverflow();
            return 0;
        }
        // Interned types are shared between their users, so a change here would reach all of them.
        // Reading is allowed, which is why this test comes after the one for get.
        if (type->IsInterned()) return 1;
        constexpr uint16_t kFlag = TDFixedPointImp::kIncludeOverflow;
        fixed.SetEncodingFlags(
            static_cast<uint16_t>(flag & 1 ? fixed.EncodingFlags() | kFlag : fixed.EncodingFlags() & ~kFlag));
        return 0;
    }
    if (get) {
        // The actual range is what the encoding can hold; the desired one is the range kept in the
        // type.
        const double range[] = {(actual ? fixed.EncodingMin() : fixed.RangeMin()).ToDouble(),
                                (actual ? fixed.EncodingMax() : fixed.RangeMax()).ToDouble(),
                                (actual ? fixed.EncodingDelta() : fixed.RangeDelta()).ToDouble()};
        return !GetCommon(encoding, range, property, valueType, value);
    }
    // These values follow from the encoding. An attempt to set them is reported, changes nothing
    // and still answers 0.
    if (actual) {
        DbgMsg(kDWarnInternal) << "Attempting to set fixed-point actual attributes";
        return 0;
    }
    if (type->IsInterned()) return 1;
    // The parts of the range that the property does not name keep their present values; the
    // encoding cases return without using them.
    FXP least = fixed.RangeMin(), most = fixed.RangeMax(), delta = fixed.RangeDelta();
    switch (property) {
        case kFixedPointEncoding:
            if (!IsTriple(valueType, true)) return RefuseType("SetFixedPointProperties"), 1;
            encoding = {*EltOf(valueType, value, 0) != 0,
                        Number<uint32_t>(GetEltTDR(valueType, 1), EltOf(valueType, value, 1), GetUInt32TDR()),
                        Number<int16_t>(GetEltTDR(valueType, 2), EltOf(valueType, value, 2), GetInt16TDR())};
            return !SetEncoding(fixed, encoding, *limits);
        case kFixedPointSigned:
            if (!valueType.IsBoolean()) return RefuseType("SetFixedPointProperties"), 1;
            // The other two fields still hold the type's own values, so only the sign changes and
            // the lengths are checked once more.
            encoding.isSigned = *static_cast<const uint8_t*>(value) != 0;
            return !SetEncoding(fixed, encoding, *limits);
        case kFixedPointWordLength:
            encoding.wordLength = Number<uint32_t>(valueType, value, GetUInt32TDR());
            return !SetEncoding(fixed, encoding, *limits);
        case kFixedPointIntegerWordLength:
            encoding.integerWordLength = Number<int16_t>(valueType, value, GetInt16TDR());
            return !SetEncoding(fixed, encoding, *limits);
        case kFixedPointDesiredRange: {
            double range[3];
            if (!FixedPointRangeCluster(&range[0], &range[1], &range[2], false, valueType, value)) return 1;
            least = FXP::FromDouble(range[0]);
            most = FXP::FromDouble(range[1]);
            delta = FXP::FromDouble(range[2]);
            break;
        }
        case kFixedPointDesiredMin:
            least = FXP::FromDouble(Number<double>(valueType, value, GetFloat64TDR()));
            // A new minimum above the maximum pulls the maximum along: 0 to 10 with a minimum of
            // 12 becomes 12 to 12. The case below does the same the other way round.
            if (most.Compare(least) < 0) most = least;
            break;
        case kFixedPointDesiredMax:
            most = FXP::FromDouble(Number<double>(valueType, value, GetFloat64TDR()));
            if (most.Compare(least) < 0) least = most;
            break;
        default:
            delta = FXP::FromDouble(Number<double>(valueType, value, GetFloat64TDR()));
    }
    // Every change of the range ends here, so the new three numbers are fitted together under the
    // caller's limits.
    constexpr uint32_t kAll = TDFixedPointImp::kQuiet | TDFixedPointImp::kRefineDelta | TDFixedPointImp::kRoundOutward;
    return !fixed.FitRange(least, most, delta, limits, kAll);
}

void TDGetProperties(const TDImpPtr& type, uint32_t property, const TDImpPtr& valueType, void* value) {
    // A type that is no number leaves the value untouched, without a report.
    if (!type.IsNumeric()) return;
    if (property > kFixedPointIncludeOverflow) {
        DbgMsg(kDWarnInternal) << "Unknown id: " << property;
    } else if (property == kFixedPointIncludeOverflow) {
        // Numbers other than fixed-point ones have no overflow flag and answer false.
        if (valueType.IsBoolean())
            *static_cast<uint8_t*>(value) =
                type.IsFixedPoint() && static_cast<const TDFixedPointImp&>(*type).IncludesOverflow();
        else
            RefuseType("TDGetProperties");
    } else {
        const double range[] = {type.RangeMin().ToDouble(), type.RangeMax().ToDouble(), type.RangeDelta().ToDouble()};
        GetCommon({type.IsSigned(), type.NumBits(), static_cast<int16_t>(type.IntegerWordLength())}, range, property,
                  valueType, value);
    }
}
