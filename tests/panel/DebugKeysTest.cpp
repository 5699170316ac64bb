#include "panel/DebugKeys.h"

#include <gtest/gtest.h>

#include "DebugCapture.h"
#include "debugger/ErrorTools.h"
#include "windows/Input.h"

namespace {

TEST(DebugKeysTest, ACommandFollowsItsPrefixSoon) {
    const auto press = [](char character, uint32_t modifiers = kMenuModifier) {
        WEvent key = {};
        key.input.character = static_cast<uint32_t>(character);
        key.input.modifiers = modifiers;
        return HandleDebugKey(key);
    };
    const DebugSwitches before = gDebugSwitches;
    const DebugCapture messages;
    gDebugSwitches.debugkeys = 0;
    EXPECT_FALSE(press('D') || press('P') || DebugKeysArmed());
    gDebugSwitches.debugkeys = 1;
    EXPECT_FALSE(press('~')) << "without the prefix";
    EXPECT_FALSE(press('D')) << "it goes on to the panel";
    EXPECT_TRUE(DebugKeysArmed());
    EXPECT_FALSE(press('~', 0));
    EXPECT_TRUE(press('~'));
    EXPECT_NE(before.unattended != 0, gDebugSwitches.unattended != 0);
    EXPECT_TRUE(press('?'));
    gDebugSwitches = before;
}

}  // namespace
