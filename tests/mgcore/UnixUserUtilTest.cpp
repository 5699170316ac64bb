/*
 * Checks that user and group names turn into numbers and back, and that a failure leaves the
 * caller's number alone.
 */
#include "mgcore/UnixUserUtil.h"

#include <string>

#include "mgcore/StringUtils.h"

TEST(UnixUserUtilTest, TakesNamesAndWholeNumbersOnly) {
    const struct {
        const char* name;
        MgErr expected;
        uint32_t id;
    } cases[] = {
        {"root", 0, 0},       {"31415", 0, 31415},  {"31415x", 1, 7}, {"", 1, 7},
        {"4294967296", 1, 7}, {"4294967295", 1, 7}, {"-1", 1, 7},     {"nosuchname", 1, 7},
    };
    for (const auto& c : cases) {
        uint8_t name[256];
        StdStringToPStr(c.name, name);
        // 7 shows that a refused name left the output untouched. 4294967295 fits into 32 bits but
        // is refused, being the -1 that stands for no user or group.
        uint32_t user = 7, group = 7;
        EXPECT_EQ(c.expected, UserNameToUid(name, &user)) << c.name;
        EXPECT_EQ(c.expected, GroupNameToGid(name, &group)) << c.name;
        EXPECT_EQ(c.id, user);
        EXPECT_EQ(c.id, group);
    }
    uint8_t name[256];
    UidToUserName(31415, name);
    EXPECT_EQ("31415", PStrToStdString(name));
    GidToGroupName(0, name);
    EXPECT_EQ("root", PStrToStdString(name));
}
