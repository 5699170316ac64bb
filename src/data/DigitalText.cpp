/*
 * Turns a group of line states into text. DigitalGroupText hands fixed-point formats to
 * FixedPointText, formats groups of plain 0 and 1 as an unsigned number, and answers a single
 * character for the rest. Nothing is kept between calls.
 */
#include "data/DigitalText.h"

#include <algorithm>

#include "FixedPoint/FXP.h"
#include "mgcore/NumToText.h"

char DigitalStateLetter(uint8_t state) {
    return state <= kStateV ? "01ZLHXTV"[state] : ' ';
}

static std::string FixedPointText(const uint8_t* states, int32_t count, const DigitalFixedPoint& format) {
    constexpr int32_t kMostIntegerBits = 1024, kMostDigits = 100;  // limits, since formats may come from damaged files
    const int32_t length = std::min(format.wordLength, count);
    const bool isSound = format.wordLength <= FXP::kMaxWordLength && length >= 1 &&
                         format.integerLength >= -kMostIntegerBits && format.integerLength <= kMostIntegerBits;
    if (!isSound) return "?";
    // With 10 states and a word length of 8 the word begins at the third state, and the first two
    // must repeat the sign.
    const uint8_t* const word = states + count - length;
    const bool isNegative = format.isSigned && (*word == kState1 || *word == kStateH);
    if (std::any_of(states, word, [&](uint8_t state) { return IsHighState(state) != isNegative; })) return "?";
    // Starting with ones extends the sign when there are fewer states than the word length: the
    // signed states 1100 in a word of 8 bits become 11111100, which is -4 if all 8 are integer
    // bits.
    uint64_t bits = isNegative ? ~uint64_t{0} : 0;
    for (int32_t i = 0; i < length; i++) bits = bits << 1 | IsHighState(word[i]);
    return FXP(bits, format.wordLength, format.integerLength, format.isSigned)
        .ToDecimalString(std::clamp(format.digits, -1, kMostDigits), format.notation, '.');
}

std::string DigitalGroupText(const uint8_t* states, int32_t count, int32_t formatCode,
                             const DigitalFixedPoint* fixedPoint) {
    if (count < 1) return {};
    if (fixedPoint) return FixedPointText(states, count, *fixedPoint);
    if (std::all_of(states, states + count, [](uint8_t state) { return state <= kState1; })) {
        uint64_t value = 0;
        for (int32_t i = 0; i < count; i++) value = value << 1 | states[i];
        char text[kNumTextSize];
        const int32_t length = NumToTextEx(&value, kNumU64, formatCode, text, sizeof text, '.', nullptr);
        // A negative length gives an empty text.
        return std::string(text, static_cast<size_t>(std::max(length, 0)));
    }
    const bool isSame = std::all_of(states, states + count, [&](uint8_t state) { return state == *states; });
    return std::string(1, isSame ? DigitalStateLetter(*states) : '?');
}
