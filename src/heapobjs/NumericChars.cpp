/*
 * Decides which typed or pasted characters may enter a number's text, going by the number's type
 * and display format. MakeKeyPlain rewrites a key event in place and has to run before
 * NumericKeyAllowed, since wide digits would otherwise be compared with a set of plain ones. The
 * checks of keys and of whole texts share the set from GetValidNumericChars, where an empty set
 * lifts the restriction. The sets are compared byte by byte, and nothing is remembered between
 * calls.
 */
#include "heapobjs/NumericChars.h"

#include <algorithm>
#include <cstring>
#include <cwchar>

#include "QXManager/DisplayFormat.h"
#include "mgcore/Strings.h"
#include "windows/Input.h"

std::string GetValidNumericChars(const TDImpPtr& type, const DisplayFormat& format) {
    // Backspace and delete arrive as characters too, so they are added to the digits of each
    // radix.
    const auto withDigits = [&](const char* digits, const char* fixedPoint) {
        return std::string(type.IsFixedPoint() ? fixedPoint : digits) + "\b\x7F";
    };
    switch (format.conversion) {
        case 'T':
            return {};
        case 'b':
            return withDigits("01+-", ".x^2345678901+-");
        case 'o':
            return withDigits("01234567+-", ".x^8901234567+-");
        case 'x':
            return withDigits("0123456789aAbBcCdDeEfF+-", ".x^0123456789aAbBcCdDeEfF+-");
        default:
            break;
    }
    // Each kind of number allows the end of this string, from a certain character on: names of numbers, signs, digits,
    // prefixes.
    std::string all = ":rgRGFaAinIN-Ee+5678901234YcdahGTPEZnumkMyzafp. \b\x7F";
    // The point is replaced before the string is cut. It stands near the end, so every starting
    // position below keeps it.
    const char point = format.decimalSeparator ? format.decimalSeparator : static_cast<char>(GetDecimalPointChar());
    std::replace(all.begin(), all.end(), '.', point);
    // Position 13 is the first 'E', just behind the '-' at 12: an unsigned integer loses the minus
    // but keeps exponents, digits and prefixes. Position 5 adds the letters from 'F' on for
    // floating point, 1 adds "rgRG" for complex numbers, and 0 adds the colon for 't'.
    size_t first = 13;
    if (format.conversion == 't')
        first = 0;
    else if (type.IsComplex())
        first = 1;
    else if (type.IsFloatingPoint())
        first = 5;
    else if (type.IsSigned() || type.IsFixedPoint())
        first = 12;
    return all.substr(first);
}

std::string WithPlainMicro(std::string_view text) {
    std::string plain(text);
    for (const std::string_view micro : {"\u00B5", "\u03BC"}) {  // the sign, and the Greek letter
        // Both characters take two bytes in UTF-8, as " u" does: "5µs" becomes "5 us", four bytes
        // before and after. The search may resume at the same place because the replacement
        // contains neither of them.
        for (size_t at = 0; (at = plain.find(micro, at)) != std::string::npos;) plain.replace(at, micro.size(), " u");
    }
    return plain;
}

// The answer is a byte offset. A micro sign counts as invalid under a restricted set unless the
// text went through WithPlainMicro first, which leaves offsets usable for the original text.
size_t FindInvalidNumericChar(std::string_view text, const TDImpPtr& type, const DisplayFormat& format) {
    const std::string valid = GetValidNumericChars(type, format);
    return valid.empty() ? text.size() : std::min(text.find_first_not_of(valid), text.size());
}

// The plain form of a wide character, which input methods produce; 0 for any other.
static char PlainFormOf(std::string_view character) {
    // The wide forms follow the order of ASCII at a fixed distance, 0xFF01 - 0x21 = 0xFEE0. A wide
    // 5, 0xFF15, gives 0x35, which is '5'.
    constexpr wchar_t kFirstWide = 0xFF01, kLastWide = 0xFF5E, kToPlain = 0xFF01 - '!';
    // The characters on the keys of point, minus and space.
    constexpr wchar_t kFullStop = 0x3002, kLongVowel = 0x30FC, kMinus = 0x2212, kBlank = 0x3000;
    wchar_t c = 0;
    mbstate_t state = {};
    // mbrtowc reports a malformed or incomplete character as a huge size_t, so one comparison
    // catches both.
    if (mbrtowc(&c, character.data(), character.size(), &state) > character.size()) return 0;
    if (c >= kFirstWide && c <= kLastWide) return static_cast<char>(c - kToPlain);
    return c == kFullStop ? '.' : c == kLongVowel || c == kMinus ? '-' : c == kBlank ? ' ' : '\0';
}
// Unlike WithPlainMicro this can shorten the text, so offsets into the result don't fit the
// original.
std::string WithPlainForms(std::string_view text, std::string_view kept) {
    std::string all;
    while (!text.empty()) {
        const std::string_view character = text.substr(0, MBCharLength(text.data(), text.size()));
        const char plain = kept.find(character) == std::string_view::npos ? PlainFormOf(character) : '\0';
        all += plain ? std::string_view(&plain, 1) : character;
        text.remove_prefix(character.size());
    }
    return all;
}
static void ReplaceWideForm(InputEvent* key, const DisplayFormat& format, std::string_view shown) {
    if (key->virtualKey != vk2ByteChar && key->virtualKey != vk4ByteChar) return;
    const auto* const bytes = reinterpret_cast<const char*>(&key->character);
    // The bytes may fill the field without a terminating zero, hence the bounded length. The view
    // points into the event, so it must not be used after the character is overwritten below.
    const std::string_view typed(bytes, strnlen(bytes, sizeof key->character));
    const char plain = PlainFormOf(typed);
    // Blanks, and the marks within a time, may be wide in the number's own text.
    const std::string_view own = plain == ' '               ? shown
                                 : format.conversion == 'T' ? std::string_view(format.timeFormat)
                                                            : "";
    // A wide character stays when the number's own text has it in that form alone. With a wide
    // colon in the time format and no plain one, a typed wide colon is kept.
    const bool hasOnlyWide = own.find(typed) != std::string_view::npos && own.find(plain) == std::string_view::npos;
    if (!plain || hasOnlyWide) return;
    key->virtualKey = vkAscii;
    key->character = static_cast<uint8_t>(plain);
}
void MakeKeyPlain(InputEvent* key, const FormatSegment& number, std::string_view shown) {
    // This comes first so that a wide point or comma has become vkAscii by the time the sign is
    // examined.
    ReplaceWideForm(key, number.display, shown);
    const char sign = static_cast<char>(key->character), conversion = number.display.conversion;
    if (key->virtualKey != vkAscii || (sign != '.' && sign != ',')) return;
    // Keyboards name the decimal key of their number pad as they like. Dates have points, too.
    const bool isDecimalKey = key->modifiers & kKeypadModifier && conversion != 'T';
    // A sign that the surrounding text contains is left alone, since the user may be typing that
    // very character.
    const bool isInDuration = conversion == 't' && shown.find(sign) == std::string_view::npos;
    if (isDecimalKey || isInDuration) key->character = static_cast<uint8_t>(number.DecimalPoint());
}

bool NumericKeyAllowed(const InputEvent& key, const TDImpPtr& type, const DisplayFormat& format, std::string_view shown,
                       std::string_view pasted) {
    static constexpr uint16_t kAlways[] = {vkClear, vkEnter,   vkUp,     vkDown,       vkLeft,
                                           vkRight, vkDelete,  vkHome,   vkEnd,        vkCut,
                                           vkCopy,  vkRestore, vkFinish, vkFlashCaret, vkEscape};
    // The shown text is converted as well, because typed text is: a micro sign turns into " u" and
    // has to find its 'u' there.
    const std::string valid = GetValidNumericChars(type, format), plainShown = WithPlainMicro(shown);
    const auto isValid = [&](char c) {
        return valid.empty() || valid.find(c) != std::string::npos || plainShown.find(c) != std::string::npos;
    };
    const auto isValidText = [&](std::string_view text) {
        const std::string plain = WithPlainMicro(text);
        // Blanks pass even where the set lacks them, as for 'x', and so does the blank that
        // WithPlainMicro puts in. An empty paste is valid.
        return std::all_of(plain.begin(), plain.end(), [&](char c) { return c == ' ' || isValid(c); });
    };
    if (key.virtualKey == vkUnicodeChar) return valid.empty();
    const bool isLonger = key.virtualKey == vk2ByteChar || key.virtualKey == vk4ByteChar;
    if (isLonger || (key.virtualKey == vkAscii && key.character >= 128)) {
        const auto* const bytes = reinterpret_cast<const char*>(&key.character);
        // The bytes of a longer character are tested one by one, so it passes if the set or the
        // shown text contains them, or if it is a micro sign and 'u' is accepted.
        return isValidText({bytes, strnlen(bytes, sizeof key.character)});
    }
    if (key.virtualKey == vkAscii) return isValid(char(key.character));
    if (key.virtualKey == vkPaste) return isValidText(pasted);
    // Keys that bring no text pass only if they are in the table; other virtual keys are refused.
    return std::find(std::begin(kAlways), std::end(kAlways), key.virtualKey) != std::end(kAlways);
}
