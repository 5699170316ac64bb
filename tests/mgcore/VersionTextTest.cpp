/*
 * Checks how a packed version number becomes text in four styles, and what a buffer gets that is
 * too small.
 */
#include "mgcore/VersionText.h"

#include <cstring>
#include <string>

TEST(VersionTextTest, WritesEveryStyle) {
    // The hexadecimal digits are the text: 0x14014005 is 14, 0, 1, the stage 4 for "a" and 005,
    // hence 14.0.1a5. Style 0 drops a third number of 0 and the stage 8 with its build.
    const struct {
        uint32_t version;
        const char* texts[4];
    } cases[] = {
        {0x22308000, {"22.3", "22.3", "22.3.0", "22.3.0r0"}},
        {0x14014005, {"14.0.1a5", "14.0", "14.0.1", "14.0.1a5"}},
        {0x09106120, {"9.1b120", "9.1", "9.1.0", "9.1.0b120"}},
        {0x10002034, {"10.0d34", "10.0", "10.0.0", "10.0.0d34"}},
        {0x10005304, {"10.0?304", "10.0", "10.0.0", "10.0.0?304"}},
    };
    for (const auto& c : cases)
        for (int32_t style = 0; style < 4; style++) EXPECT_EQ(c.texts[style], VersionToString(c.version, style));
}

TEST(VersionTextTest, ASmallBufferStaysEmpty) {
    char buffer[5] = "xxxx";
    // The text needs 5 bytes with its end; given 4, the call still returns the length 4 but clears
    // the buffer.
    EXPECT_EQ(4, BuildVersionString(0x22308000, 0, buffer, 4));
    EXPECT_EQ(0, memcmp(buffer, "\0\0\0\0", 5));
    EXPECT_EQ(4, BuildVersionString(0x22308000, 0, buffer, 5));
    EXPECT_STREQ("22.3", buffer);
}
