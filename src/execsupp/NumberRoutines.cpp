// Numbers of running programs as text in fields, and numbers at the front of a text.
#include <algorithm>
#include <cstring>
#include <limits>
#include <string>

#include "QXManager/NumberText.h"
#include "execsupp/TextResults.h"
#include "mgcore/IntegerText.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/NumToText.h"
#include "mgcore/Numerics.h"
#include "mgcore/Strings.h"
#include "mgcore/UTF8Mark.h"
#include "qxrt/TextFunctions.h"
#include "tdcore/TDNumeric.h"
#include "tdutils/TDNumericText.h"
#include "typedesc/DSTM.h"

namespace {

char DecimalPoint(int32_t localise) {
    return localise ? static_cast<char>(GetDecimalPointChar()) : '.';
}

// Writes the text at the right end of the field. A longer text is kept whole: width 6 and "42"
// give four fills and the text, width 1 gives "42" alone. length must not be negative, as it
// becomes the size of the copy.
MgErr PadNumberText(int16_t width, LStrHandle* output, const char* text, int32_t length, char fill) {
    if (!output) return kErrBadArg;
    const int32_t whole = std::max<int32_t>(width, length), padding = whole - length;
    if (MgErr err = DSSetHandleSizeOrNewHandle(reinterpret_cast<UHandle*>(output),
                                               sizeof(int32_t) + static_cast<size_t>(whole)))
        return err;
    (**output)->cnt = whole;
    std::memset((**output)->str, fill, static_cast<size_t>(padding));
    std::memcpy((**output)->str + padding, text, static_cast<size_t>(length));
    return kErrNone;
}

// The text is made on the stack first, because its length has to be known before the handle gets
// its size.
MgErr MakeRealText(int16_t width, int32_t code, int32_t localise, LStrHandle* output, int32_t type, const void* value,
                   int32_t* exponent) {
    char text[1024];
    const int32_t length = NumToTextEx(value, type, code, text, sizeof text, DecimalPoint(localise), exponent);
    return PadNumberText(width, output, text, length, ' ');
}

// Reads a fixed-point number, and answers the length up to its end. The type reads numbers with "." only.
size_t FixedPointFromText(const TDImpPtr& type, std::string_view text, void* value, int16_t code, char point) {
    // For a text of blanks alone the search answers npos; the minimum turns that into the size,
    // which leaves an empty text.
    const size_t blanks = std::min(text.find_first_not_of(' '), text.size());
    text.remove_prefix(blanks);
    std::string number;
    if (point != '.') {
        number = text.substr(0, text.find_first_of(" ;\t\r\n"));
        // Swaps the two characters: with "," as the point "1,5" becomes "1.5", while "1.5" becomes
        // "1,5" and isn't taken for one and a half. One byte replaces one, so a length in the copy
        // holds for the original too.
        for (char& c : number) c = c == point ? '.' : c == '.' ? point : c;
        text = number;
    }
    const size_t length = TDFixedPointFromText(type, text, value, code);
    // Without a number the blanks don't count either, and the caller's text stays where it was.
    return length ? blanks + length : 0;
}

int64_t ReadInteger(const char** text, int32_t length, int32_t type, int32_t base) {
    std::string_view rest(*text, static_cast<size_t>(std::max(length, 0)));
    SkipUTF8Mark(&rest);
    *text = rest.data();
    // The length shrinks with the mark, so that reading still ends at the same place.
    length = static_cast<int32_t>(rest.size());
    return TextToInt64(text, length, type, base, NumTypeClass(type) == kNumClassUnsigned);
}

}  // namespace

MgErr RTMakeIntStr(int16_t width, int16_t type, void* value, LStrHandle* output, int32_t radix, int32_t isSigned) {
    // In other bases than 10 the digits are those of the number's own bits.
    uint32_t bits;
    const void* number = value;
    if (radix != 10 && (type == kNumI8 || type == kNumI16)) {
        // Takes four bytes at value even for the narrow types and clears those above the type's
        // width: an I8 of -1 held as 0xFFFFFFFF becomes 0xFF.
        std::memcpy(&bits, value, sizeof bits);
        bits &= type == kNumI8 ? 0xFF : 0xFFFF;
        number = &bits;
    }
    char text[kNumTextSize];
    const int32_t length = NumToStrByType(number, text, sizeof text, radix, isSigned != 0, type);
    // Width 4 and "FF" give "00FF". Decimal numbers get blanks, as zeros would come to stand
    // before a minus sign.
    return PadNumberText(width, output, text, length, radix == 10 ? ' ' : '0');
}

MgErr RTMakeFraStr(int16_t width, int16_t precision, int32_t localise, LStrHandle* output, int32_t type,
                   const void* value) {
    return MakeRealText(width, FixedForm(std::clamp<int32_t>(precision, 0, 63)), localise, output, type, value,
                        nullptr);
}
MgErr RTMakeExpStr(int16_t width, int16_t precision, int32_t localise, LStrHandle* output, int32_t type,
                   const void* value) {
    // ExponentForm gets one more than the precision, within 1 to 63: precision 2 asks for 3, and
    // -4 for 1.
    return MakeRealText(width, ExponentForm(std::clamp(precision + 1, 1, 63)), localise, output, type, value, nullptr);
}
MgErr RTMakeEngStr(int16_t width, int16_t precision, int32_t localise, LStrHandle* output, int32_t type,
                   const void* value) {
    // The other two forms pass null here. Whatever comes back in the variable is dropped.
    int32_t noPrefix = 100;
    return MakeRealText(width, std::clamp(kEngineeringCode + precision, int32_t{kEngineeringCode}, 162), localise,
                        output, type, value, &noPrefix);
}

MgErr RTMakeStrTDR(const DSTM* types, uint32_t type, const void* value, int16_t width, int32_t code, int32_t localise,
                   LStrHandle* output) {
    const TDImpPtr& td = types->Get(type).type;
    if (!td.IsNumeric()) return kErrBadArg;
    char text[kNumTextSize];
    const int32_t length =
        TDNumericToText(td, value, static_cast<int16_t>(code), text, sizeof text, DecimalPoint(localise));
    return PadNumberText(width, output, text, length, code >= kHexCode && code <= kBinaryCode ? '0' : ' ');
}

// Does the same as DecStrToNum: whether the number is unsigned follows from the type, which
// ReadInteger looks at.
int64_t UDecStrToNum(const char** text, int32_t length, int32_t type) {
    return ReadInteger(text, length, type, 10);
}
int64_t DecStrToNum(const char** text, int32_t length, int32_t type) {
    return ReadInteger(text, length, type, 10);
}
int64_t HexStrToNum(const char** text, int32_t length, int32_t type) {
    return ReadInteger(text, length, type, 16);
}
int64_t OctStrToNum(const char** text, int32_t length, int32_t type) {
    return ReadInteger(text, length, type, 8);
}

// Integer types go straight to TextToInt64. For the others the blanks and the sign are read here,
// then the digits as an unsigned number, which is converted to the type.
int64_t RTStrToNum64(const char** text, int64_t length, int32_t type, int32_t radix, int32_t isUnsigned, void* value) {
    auto room = static_cast<int32_t>(std::clamp<int64_t>(length, 0, INT32_MAX));
    if (type <= kNumU64) {
        const int64_t number = TextToInt64(text, room, type, radix, isUnsigned != 0);
        // Only types of eight bytes are stored; for narrower ones the caller has the return value
        // alone.
        if (value && NumTypeSize(type) == 8) std::memcpy(value, &number, sizeof number);
        return number;
    }
    const char* const start = *text;
    // Answers a zero byte once room is used up, so the tests below don't read behind the text.
    const auto next = [&] { return room > 0 ? **text : '\0'; };
    for (; next() == ' '; room--) ++*text;
    const bool isNegative = next() == '-';
    if (isNegative) {
        ++*text;
        room--;
    }
    const char* const digits = *text;
    const auto number = static_cast<uint64_t>(TextToInt64(text, room, kNumU64, radix, true));
    // Without digits the blanks and the minus sign are given back too, so an unmoved text tells
    // that there was no number.
    if (*text == digits) *text = start;
    // A number in another base that the type cannot hold exactly becomes infinite.
    const uint64_t limit = uint64_t{1} << (type == kNumSingle ? 24 : 53);
    // For a single, hexadecimal FFFFFF is 16777215, below the limit, and stays; 1000000 is the
    // limit itself and becomes infinite. Base 10 has no such limit.
    long double real =
        radix == 10 || number < limit ? static_cast<long double>(number) : std::numeric_limits<long double>::infinity();
    if (isNegative) real = -real;
    if (value && NumTypeClass(type) == kNumClassReal) ConvertNum(kNumExtended, &real, type, value);
    // The sign is only in value: "-12" stores -12 and answers 12.
    return static_cast<int64_t>(number);
}

// The low 16 bits of typeAndSI are the type; anything above them allows a prefix.
int32_t RTSciStrToNum(const char** text, int32_t length, int32_t localise, int32_t typeAndSI, void* value) {
    std::string_view rest(*text, static_cast<size_t>(std::max(length, 0)));
    SkipUTF8Mark(&rest);
    const std::string_view whole = rest;
    const char point = DecimalPoint(localise);
    const long double number = ReadRealWithPrefix(&rest, point, typeAndSI >> 16 ? kPrefix : kNoPrefix);
    *text = rest.data();
    // Without a place for the value the number is still read and converted, so the answer and the
    // new position don't depend on it.
    alignas(16) uint8_t unused[32];
    if (!value) value = unused;
    const int32_t type = typeAndSI & 0xFFFF;
    // By way of an extended number a double would be rounded twice.
    const size_t taken = whole.size() - rest.size();
    // Taken only when all that was read is a plain number. With a prefix the lengths differ, and
    // the extended number is stored instead.
    if (double exact; type == kNumDouble && taken && taken == NumberLength(whole, point) &&
                      ReadDouble(whole.substr(0, taken), point, &exact)) {
        std::memcpy(value, &exact, sizeof exact);
        return 1;
    }
    return StoreReal(number, type, value);
}

// Without a number the answer is still kErrNone; the caller can tell by *text, which hasn't moved.
MgErr RTStrToNumTDR(const char** text, int32_t length, int32_t code, int32_t localise, const DSTM* types, uint32_t type,
                    void* value) {
    const TDImpPtr& td = types->Get(type).type;
    if (!td.IsNumeric()) return kErrBadArg;
    const std::string_view rest(*text, static_cast<size_t>(std::max(length, 0)));
    const char point = DecimalPoint(localise);
    if (td.IsFixedPoint()) {
        *text += FixedPointFromText(td, rest, value, static_cast<int16_t>(code), point);
        return kErrNone;
    }
    const std::string_view number = rest.substr(0, NumberLength(rest, point));
    if (TextToNum(number, PlainNumericCode(td.TypeCode()), value, code, point)) *text += number.size();
    return kErrNone;
}
