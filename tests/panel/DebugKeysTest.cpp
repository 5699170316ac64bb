#include "panel/DebugKeys.h"

#include <gtest/gtest.h>

#include "ConfigFixture.h"
#include "DebugCapture.h"
#include "debugger/ErrorTools.h"
#include "windows/Input.h"

namespace {

bool Press(char character, uint32_t modifiers = kMenuModifier) {
    WEvent key = {};
    key.input.character = static_cast<uint32_t>(character);
    key.input.modifiers = modifiers;
    return HandleDebugKey(key);
}

TEST(DebugKeysTest, ACommandFollowsItsPrefixSoon) {
    const DebugSwitches before = gDebugSwitches;
    const DebugCapture messages;
    gDebugSwitches.debugkeys = 0;
    EXPECT_FALSE(Press('D') || Press('P') || DebugKeysArmed());
    gDebugSwitches.debugkeys = 1;
    EXPECT_FALSE(Press('~')) << "without the prefix";
    EXPECT_FALSE(Press('D')) << "it goes on to the panel";
    EXPECT_TRUE(DebugKeysArmed());
    EXPECT_FALSE(Press('~', 0));
    EXPECT_TRUE(Press('~'));
    EXPECT_NE(before.unattended != 0, gDebugSwitches.unattended != 0);
    EXPECT_TRUE(Press('?'));
    gDebugSwitches = before;
}

class DebugWarningsTest : public ConfigTest {};

TEST_F(DebugWarningsTest, ComeAsTheSettingsSay) {
    const DebugSwitches before = gDebugSwitches;
    gDebugSwitches.debugkeys = 1;
    const struct {
        const char* settings;
        size_t warnings;
    } cases[] = {{"", 0},
                 {"MorvikSpecialDWarn=true", 1},
                 {"MorvikSpecialDWarn=SINGLE", 1},
                 {"MorvikSpecialDWarn=singleLots", 30},
                 {"MorvikSpecialDWarn=multiLots", 60},
                 {"MorvikSpecialDWarn=other\nMorvikSpecialCrash=0", 0}};
    for (const auto& c : cases) {
        Put(std::string("[testRT]\n") + c.settings + "\n");
        const DebugCapture messages;
        Press('D');
        Press('C');
        Press(';');
        EXPECT_EQ(c.warnings, messages.Messages().size()) << c.settings;
    }
    gDebugSwitches = before;
}

}  // namespace
