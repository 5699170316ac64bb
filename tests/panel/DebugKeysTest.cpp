/*
 * Sends made-up key events to HandleDebugKey and checks which it takes: D with the menu modifier
 * arms it without being taken, and a command is taken while it is armed. The switches and the
 * armed state are global, so each test puts the switches back at its end.
 */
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
    // Without the modifier the key is not taken, and the prefix stays in force, as the next press
    // shows.
    EXPECT_FALSE(Press('~', 0));
    EXPECT_TRUE(Press('~'));
    // Compared with the value from before, since the command flips the switch whichever way it
    // stood.
    EXPECT_NE(before.unattended != 0, gDebugSwitches.unattended != 0);
    EXPECT_TRUE(Press('?'));
    gDebugSwitches = before;
}

class DebugWarningsTest : public ConfigTest {};

TEST_F(DebugWarningsTest, ComeAsTheSettingsSay) {
    const DebugSwitches before = gDebugSwitches;
    gDebugSwitches.debugkeys = 1;
    Put("[testRT]\nMorvikSpecialDWarn=SINGLELOTS\nMorvikSpecialCrash=0\n");
    const DebugCapture messages;
    if (!DebugKeysArmed()) Press('D');  // another test may just have done so
    for (const char key : {'C', ';', ':'}) Press(key);
    EXPECT_EQ(60u, messages.Messages().size()) << "30 for each of the last two";
    gDebugSwitches = before;
}

}  // namespace
