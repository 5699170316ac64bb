/*
 * Unpacks a version and writes as much of it as the style asks for; BuildVersionString puts the
 * same text into a caller's buffer.
 */
#include "mgcore/VersionText.h"

#include <cstring>
#include <string>

// Each half byte holds a digit: two for the major version, then minor, fix and stage, and three for the build.
std::string VersionToString(uint32_t version, int32_t style) {
    // Position 0 is the highest half byte. With kVersionComplete, 0x24018003 gives "24.0.1r3".
    const auto digit = [&](int position) { return version >> (28 - 4 * position) & 15; };
    std::string text;
    const auto put = [&](uint32_t value) { text += std::to_string(value); };
    if (digit(0)) put(digit(0));
    put(digit(1));
    text += '.';
    put(digit(2));
    if (style == kVersionMinor) return text;
    if (digit(3) || style == kVersionFix || style == kVersionComplete) {
        text += '.';
        put(digit(3));
    }
    if (style == kVersionFix) return text;
    const uint32_t stage = digit(4);
    if (stage == 8 && style == kVersionShort) return text;
    text += stage == 2 ? 'd' : stage == 4 ? 'a' : stage == 6 ? 'b' : stage == 8 ? 'r' : '?';
    // Leading zeros of the build are left out, but its last digit is always written.
    if (digit(5)) put(digit(5));
    if (digit(5) || digit(6)) put(digit(6));
    put(digit(7));
    return text;
}

int32_t BuildVersionString(uint32_t version, int32_t style, char* buffer, int32_t size) {
    const std::string text = VersionToString(version, style);
    if (buffer && size > 0) {
        memset(buffer, 0, static_cast<size_t>(size));
        // Text that leaves no room for the final null is omitted, not cut: 8 characters with size
        // 8 give an empty buffer, and the result 8 tells the length.
        if (text.size() < static_cast<size_t>(size)) memcpy(buffer, text.data(), text.size());
    }
    return static_cast<int32_t>(text.size());
}
