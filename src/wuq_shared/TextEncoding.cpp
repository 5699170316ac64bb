/*
 * Turns bytes into text and back in two encodings with six bits per character, and escapes text
 * for XML. Base64 works with tables built at compile time: encoding writes two characters for each
 * 12 bits, and decoding gathers errors over all groups and tests them once at the end. The
 * printable form has no padding, because the length of its last group tells how many bytes it
 * holds. The escaper passes unchanged stretches and replacements to the output in turn.
 */
#include "wuq_shared/TextEncoding.h"

#include <array>
#include <string>

#include "wuq_shared/Exception.h"
#include "wuq_shared/SafeInteger.h"

namespace zd::pemso {

namespace {

constexpr char kAlphabet[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
// Digits are at most 63, so only this value has the top bit set, which DecodeGroups relies on.
constexpr uint8_t kNoDigit = 0xFF;

// The two characters for each value of 12 bits.
constexpr auto kPairs = [] {
    std::array<std::array<char, 2>, 4096> pairs{};
    for (size_t i = 0; i < pairs.size(); i++) pairs[i] = {kAlphabet[i >> 6], kAlphabet[i & 63]};
    return pairs;
}();

// Indexed by the unsigned byte, so there is an entry for each possible character. '=' has no
// digit, and padding in a wrong place is therefore refused.
constexpr auto kDigits = [] {
    std::array<uint8_t, 256> digits{};
    digits.fill(kNoDigit);
    for (uint8_t i = 0; i < 64; i++) digits[static_cast<uint8_t>(kAlphabet[i])] = i;
    return digits;
}();

constexpr uint32_t Bits24(const uint8_t* bytes) {
    return uint32_t{bytes[0]} << 16 | uint32_t{bytes[1]} << 8 | bytes[2];
}

[[noreturn]] void Refuse() {
    ZDThrow(exception::DeserializationError());
}

}  // namespace

NarrowString Base64Encode(ConstBuffer bytes) {
    NarrowString text;
    const uint32_t groups = bytes.Size() / 3, rest = bytes.Size() % 3;
    // Four bytes make one full group and a rest of 1, which gives 8 characters. Adding 1 to a
    // third of a 32-bit size can't wrap, but the product can and is checked.
    char* out = text.Extend((SafeInteger<uint32_t>(groups + (rest != 0)) * 4u).Value());
    const uint8_t* from = bytes.Data();
    for (uint32_t i = 0; i < groups; i++, from += 3, out += 4) {
        const uint32_t bits = Bits24(from);
        std::memcpy(out, &kPairs[bits >> 12], 2);
        std::memcpy(out + 2, &kPairs[bits & 0xFFF], 2);
    }
    if (rest) {
        // Missing bytes count as 0. The single byte 0x4D gives the 12 bits 0x4D0, that is the
        // digits 19 and 16, and so "TQ==".
        const uint8_t last[3] = {from[0], rest == 2 ? from[1] : uint8_t{0}, 0};
        const uint32_t bits = Bits24(last);
        std::memcpy(out, &kPairs[bits >> 12], 2);
        out[2] = rest == 2 ? kAlphabet[bits >> 6 & 63] : '=';
        out[3] = '=';
    }
    return text;
}

// The number of bytes that a text encodes, which must not be empty.
static size_t Base64Size(const char* text, size_t length) {
    if (length % 4) Refuse();
    // Eight characters that end in "==" encode 6 - 2 = 4 bytes. Only the last two characters are
    // looked at; DecodeGroups refuses a '=' elsewhere.
    return length / 4 * 3 - (text[length - 1] != '=' ? 0 : text[length - 2] != '=' ? 1 : 2);
}
// out may be the beginning of the text.
static void DecodeGroups(const char* text, size_t length, char* out) {
    const size_t padding = length / 4 * 3 - Base64Size(text, length);
    const auto* from = reinterpret_cast<const uint8_t*>(text);
    uint32_t all = 0;  // has the top bit of a byte set when a character was no digit
    const auto decode = [&](const uint8_t* group) {
        // A group's four characters are read before its three bytes are written, and the output
        // advances more slowly than the input, so decoding in place doesn't overwrite unread text.
        const uint32_t a = kDigits[group[0]], b = kDigits[group[1]], c = kDigits[group[2]], d = kDigits[group[3]];
        all |= a | b | c | d;
        return a << 18 | b << 12 | c << 6 | d;
    };
    // A padded last group is left to the code below, since it yields fewer than three bytes.
    const uint8_t* const end = from + length - (padding ? 4 : 0);
    for (; from < end; from += 4, out += 3) {
        const uint32_t bits = decode(from);
        out[0] = static_cast<char>(bits >> 16);
        out[1] = static_cast<char>(bits >> 8);
        out[2] = static_cast<char>(bits);
    }
    if (padding) {
        // 'A' has the digit 0, so it stands in for the padding without being taken for an error.
        const uint8_t last[4] = {from[0], from[1], padding == 1 ? from[2] : uint8_t{'A'}, 'A'};
        const uint32_t bits = decode(last);
        out[0] = static_cast<char>(bits >> 16);
        if (padding == 1) out[1] = static_cast<char>(bits >> 8);
    }
    // The bytes have been written by now, so a text that is decoded in place has already changed
    // when this throws.
    if (all & 0x80) Refuse();
}

NarrowString Base64Decode(const NarrowString& text) {
    NarrowString bytes;
    if (text.IsEmpty()) return bytes;
    const size_t size = Base64Size(text.CStr(), text.Length());
    DecodeGroups(text.CStr(), text.Length(), bytes.Extend(static_cast<uint32_t>(size)));
    return bytes;
}
void Base64Decode(std::string* text) {
    if (text->empty()) return;
    // The size depends on the last characters, so it is taken before decoding overwrites the text.
    const size_t size = Base64Size(text->data(), text->size());
    DecodeGroups(text->data(), text->size(), text->data());
    text->resize(size);
}

// Each group of n bytes becomes n + 1 characters between '!' and '`', so 7 bytes give 4 + 4 + 2 =
// 10. The byte 0xFF has the digits 63 and 48 and becomes "`Q".
NarrowString BytesToPrintable(ConstBuffer bytes) {
    NarrowString text;
    for (uint32_t i = 0; i < bytes.Size(); i += 3) {
        const uint32_t count = std::min(bytes.Size() - i, 3u);
        uint8_t group[3] = {};
        std::memcpy(group, bytes.Data() + i, count);
        const uint32_t bits = Bits24(group);
        for (uint32_t digit = 0; digit <= count; digit++)
            text.Append(1, static_cast<char>('!' + (bits >> (18 - 6 * digit) & 63)));
    }
    return text;
}

AutoBuffer PrintableToBytes(const NarrowString& text) {
    // The 2 extra bytes are for an incomplete last group: 10 characters reserve 8 bytes and yield
    // 7.
    AutoBuffer bytes(text.Length() / 4 * 3 + 2);
    for (uint32_t i = 0; i < text.Length(); i += 4) {
        const uint32_t count = std::min(text.Length() - i, 4u);
        uint32_t bits = 0;
        // The mask keeps six bits, so a character outside the encoder's range is not refused but
        // taken as some digit; a space, one below '!', counts as 63.
        for (uint32_t digit = 0; digit < count; digit++)
            bits |= (static_cast<uint32_t>(text[i + digit] - '!') & 63) << (18 - 6 * digit);
        const uint8_t group[3] = {static_cast<uint8_t>(bits >> 16), static_cast<uint8_t>(bits >> 8),
                                  static_cast<uint8_t>(bits)};
        // A group of n characters holds n - 1 bytes. A single character left over has only six
        // bits and adds nothing.
        bytes.Append(group, count - 1);
    }
    return bytes;
}

// Stops at the count or at the first NUL, whichever comes first. For "a<b" it writes "a", "&lt;"
// and "b" separately.
void XmlEscape(IOutputBuffer& out, const void* text, uint32_t count) {
    const auto* from = static_cast<const char*>(text);
    const char* const end = from + count;
    const char* plain = from;  // the beginning of the text that hasn't been written yet
    for (; from < end && *from; from++) {
        const char* escape;
        switch (*from) {
            case '&':
                escape = "&amp;";
                break;
            case '<':
                escape = "&lt;";
                break;
            case '>':
                escape = "&gt;";
                break;
            case '"':
                escape = "&quot;";
                break;
            case '\'':
                escape = "&apos;";
                break;
            default:
                // Continues the loop, not the switch, so an ordinary character just lengthens the
                // stretch that starts at `plain`.
                continue;
        }
        // Skips the empty write when two escaped characters follow each other.
        if (from > plain) out.Write(ConstBuffer(plain, from));
        out.Write(ConstBuffer(escape, static_cast<uint32_t>(std::strlen(escape))));
        plain = from + 1;
    }
    if (from > plain) out.Write(ConstBuffer(plain, from));
}

}  // namespace zd::pemso
