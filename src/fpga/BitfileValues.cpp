/*
 * Turns the texts of bitfile elements into numbers, bytes, colors and system text, and bytes back
 * into hex digits. The lenient number parsers take what the beginning of a text gives and fall
 * back to 0, while ParseWholeUnsigned and the Base64 path throw. Colors come out of the Base64
 * parser, which, like the hex parser, first drops white space so that wrapped lines do no harm.
 * The functions share no state.
 */
#include "fpga/BitfileValues.h"

#include <cerrno>
#include <charconv>
#include <cstdlib>

#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Errors.h"
#include "wuq_shared/CharsetConversion.h"
#include "wuq_shared/Exception.h"
#include "wuq_shared/TextEncoding.h"

using zd::pemso::IsSpaceC;

std::string_view TrimBlanks(std::string_view text) {
    constexpr std::string_view kBlanks = " \r\n\t";
    const size_t begin = text.find_first_not_of(kBlanks);
    return begin == text.npos ? text : text.substr(begin, text.find_last_not_of(kBlanks) + 1 - begin);
}
bool ParseBitfileBool(std::string_view text) {
    const std::string_view word = TrimBlanks(text);
    // Bit 0x20 turns a capital ASCII letter into a small one, so "TRUE" and " True " are true;
    // other texts, "1" among them, are false.
    return word.size() == 4 && (word[0] | 0x20) == 't' && (word[1] | 0x20) == 'r' && (word[2] | 0x20) == 'u' &&
           (word[3] | 0x20) == 'e';
}

uint32_t ParseBitfileUnsigned(const std::string& text) {
    return static_cast<uint32_t>(std::strtoul(text.c_str(), nullptr, 10));
}
int32_t ParseBitfileSigned(const std::string& text) {
    return static_cast<int32_t>(std::strtol(text.c_str(), nullptr, 10));
}
double ParseBitfileReal(std::string_view text) {
    while (!text.empty() && IsSpaceC(text.front())) text.remove_prefix(1);
    // from_chars takes a minus sign but no plus sign.
    if (!text.empty() && text.front() == '+') text.remove_prefix(1);
    double value = 0;
    // On failure from_chars leaves value alone, so a text without a number gives 0.
    std::from_chars(text.data(), text.data() + text.size(), value);
    return value;
}
uint32_t ParseWholeUnsigned(const std::string& text) {
    char* end = nullptr;
    const uint32_t value = static_cast<uint32_t>(std::strtoul(text.c_str(), &end, 10));
    // An empty text passes and gives 0, because end then equals the beginning; a trailing blank
    // throws.
    if (end != text.c_str() + text.size()) ThrowMgErr(kErrBadBitfileValue, text.c_str());
    return value;
}

static std::string WithoutBlanks(std::string_view text) {
    std::string dense;
    dense.reserve(text.size());
    for (size_t begin = 0, end; begin < text.size(); begin = end + 1) {
        for (end = begin; end < text.size() && !IsSpaceC(text[end]);) end++;
        dense.append(text, begin, end - begin);
    }
    return dense;
}

// A character that is no digit ends the number of its pair, as in "1g".
BitfileBytes ParseHexBytes(std::string_view text) {
    std::string digits = WithoutBlanks(text);
    // The first digit of an odd count stands alone: "abc" becomes "0abc" and so the bytes 0A and
    // BC.
    if (digits.size() % 2) digits.insert(digits.begin(), '0');
    BitfileBytes bytes(digits.size() / 2, '\0');
    for (size_t i = 0; i < bytes.size(); i++) {
        uint8_t value = 0;
        std::from_chars(&digits[2 * i], &digits[2 * i] + 2, value, 16);
        bytes[i] = static_cast<char>(value);
    }
    return bytes;
}
BitfileBytes ParseBase64Bytes(std::string_view text) {
    BitfileBytes bytes = WithoutBlanks(text);
    try {
        zd::pemso::Base64Decode(&bytes);
    } catch (const zd::pemso::exception::DeserializationError&) {
        ThrowMgErr(kErrBadBitfileValue, "Base64");
    }
    return bytes;
}
std::vector<uint32_t> ParseBitfileColors(std::string_view text) {
    const BitfileBytes bytes = ParseBase64Bytes(text);
    std::vector<uint32_t> colors(bytes.size() / 4);
    // The first byte becomes the highest: 00 FF 80 10 gives 0x00FF8010. One to three bytes left
    // over at the end are dropped.
    for (size_t i = 0; i < colors.size(); i++)
        for (size_t at = 4 * i; at < 4 * i + 4; at++) colors[i] = colors[i] << 8 | static_cast<uint8_t>(bytes[at]);
    return colors;
}

std::string BitfileTextToSystem(const std::string& text) {
    std::string converted;
    WStringToStdString(UTF8ToWString(text.substr(0, text.find('\0'))), &converted);
    return converted;
}

std::string HexText(std::string_view bytes, bool isUpper) {
    const char* const digits = isUpper ? "0123456789ABCDEF" : "0123456789abcdef";
    std::string text;
    text.reserve(2 * bytes.size());
    for (const char byte : bytes) {
        // The cast keeps a char above 0x7F from giving a negative index where char is signed.
        text += digits[static_cast<uint8_t>(byte) >> 4];
        text += digits[byte & 15];
    }
    return text;
}
