/*
 * Checks reading integers from text and from a stream: values out of range are pinned to the type,
 * and the position ends behind the number, or where it began if there is none.
 */
#include "mgcore/IntegerText.h"

#include <cstring>
#include <string>

namespace {

TEST(IntegerTextTest, PinsToTheTypeAndLeavesTheRest) {
    // Digits in base 16 or 2 are a bit pattern as long as they fit: "ff" as I8 is -1, but "1FF"
    // needs nine bits and is pinned to 127. The largest U64 comes back as -1 because the result is
    // signed.
    const struct { const char* text; int32_t type, base; int64_t value; const char* rest; } cases[] = {
        {"  42xyz", kNumI32, 10, 42, "xyz"},
        {"   abc", kNumI32, 10, 0, "   abc"},
        {" - 5", kNumI32, 10, 0, " - 5"},
        {"300", kNumI8, 10, 127, ""},
        {"-300", kNumI8, 10, -128, ""},
        {"300", kNumU8, 10, 255, ""},
        {"-5", kNumU32, 10, 0, ""},
        {"99999999999 ", kNumI32, 10, 2147483647, " "},
        {"ff", kNumI8, 16, -1, ""},
        {"FFg", kNumI8, 16, -1, "g"},
        {"1FF", kNumI8, 16, 127, ""},
        {"-1", kNumI16, 16, -1, ""},
        {"1012", kNumU8, 2, 5, "2"},
        {"-9223372036854775808", kNumI64, 10, INT64_MIN, ""},
        {"9223372036854775808", kNumI64, 10, INT64_MAX, ""},
        {"18446744073709551615", kNumU64, 10, -1, ""},
        {"8000000000000000", kNumI64, 16, INT64_MIN, ""},
        {"18000000000000000", kNumI64, 16, INT64_MAX, ""},
    };
    for (const auto& c : cases) {
        const char* at = c.text;
        EXPECT_EQ(c.value, TextToInt64(&at, static_cast<int32_t>(strlen(at)), c.type, c.base, false)) << c.text;
        EXPECT_STREQ(c.rest, at) << c.text;
    }
    const char* at = "12";
    EXPECT_EQ(1, TextToInt(&at, 1, kNumI32, 10, false));
    EXPECT_EQ(0, TextToInt(&(at = "-1"), 2, kNumU32, 10, true)) << "the unsigned form knows no sign";
}

TEST(IntegerTextTest, GivesBackToAStreamWhatIsNoNumber) {
    struct Stream final : IntegerTextStream {
        std::string text;
        int32_t at = 0;
        // At the end of the text this gives the string's terminating zero.
        char Current() override { return text[static_cast<size_t>(at)]; }
        void Advance() override { at++; }
        void Move(int32_t count) override { at += count; }
    } stream;
    stream.text = "17  -x";
    EXPECT_EQ(17, StreamToInt(stream, 6, kNumU8, 10, true));
    // Blanks and the sign are read before 'x' shows that there is no number, so the stream must go
    // back to 2.
    EXPECT_EQ(0, StreamToInt(stream, 4, kNumI8, 10, false));
    EXPECT_EQ(2, stream.at);
}

}  // namespace
