/*
 * Runs commands by their names and compares the error codes and answers they give. One helper
 * packs the parameter text into a variant and turns the answer back into text, so the tests deal
 * in plain strings. The option test changes a setting of the whole process and puts it at 0 again.
 */
#include "mgcore/Settings.h"
#include "server/InternalCommands.h"

#include <filesystem>

#include <gtest/gtest.h>

#include <memory>

#include "DebugCapture.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDArray.h"

namespace {

// Null params sends no variant at all, which differs from sending an empty string. The answer
// keeps its former text when the command gives no output, or one that is neither a string nor
// readable as an int32.
MgErr RunCommand(const char* command, const char* params, std::string* answer = nullptr) {
    QXLocalValue text(GetStringTDR());
    EXPECT_EQ(0, text.SetString(params ? params : ""));
    QxVariant given, *output = nullptr;
    if (params) {
        EXPECT_EQ(0, given.SetContents(text.data, text.type));
    }
    const MgErr err = ExecuteNamedAction(command, params ? &given : nullptr, answer ? &output : nullptr, 0);
    // The output belongs to the caller, so it is deleted here however the function ends.
    const std::unique_ptr<QxVariant> owned(output);
    if (answer && output) {
        int32_t number;
        if (output->Type().IsString() && !output->GetContents(text.data, text.type))
            text.GetString(answer);
        else if (!output->GetContents(&number, GetInt32TDR()))
            *answer = std::to_string(number);
    }
    return err;
}

TEST(InternalCommandsTest, OptionsAndHelp) {
    EXPECT_EQ(0, RunCommand("Set Zud Option", "fadeEphemeralWires=5"));
    EXPECT_EQ(5, GetSetting("fadeEphemeralWires"));
    std::string answer;
    EXPECT_EQ(0, RunCommand("Read Zud Option", "fadeEphemeralWires", &answer));
    EXPECT_EQ("5", answer);
    EXPECT_EQ(0, RunCommand("Set Zud Option", "fadeEphemeralWires=0"));
    // No equals sign, no number behind it, an unknown name, and nothing at all.
    for (const char* wrong : {"fadeEphemeralWires", "fadeEphemeralWires=x", "none=1", ""})
        EXPECT_EQ(1, RunCommand("Set Zud Option", wrong)) << wrong;

    std::string all, one;
    EXPECT_EQ(0, RunCommand("?", nullptr, &all));
    EXPECT_NE(std::string::npos, all.find("Command List:\\nClear Mem Counters\\n"));
    EXPECT_EQ(0, RunCommand("Help", "DoHeapCheckAction", &one));
    EXPECT_EQ("Performs a MemCheckHeap()\\nParams: connect to constant\\nOutput: Ignore\\n\\n", one);
    // 300 characters are more than a length of one byte can count.
    EXPECT_EQ(0, RunCommand("Help", std::string(300, 'x').c_str(), &one));
    EXPECT_EQ("Command Not Found\\n" + all, one);
    EXPECT_EQ(1, RunCommand("Help", nullptr));
    EXPECT_EQ(53, RunCommand("no such command", nullptr));
    std::string stats;
    EXPECT_EQ(0, RunCommand("Print DS Stats", nullptr, &stats));
    // The answer is the path of a file the command has written; remove gives false if there is
    // none.
    EXPECT_TRUE(std::filesystem::remove(stats)) << stats;
}

TEST(InternalCommandsTest, CommandsMayFollowEachOtherAtOnce) {
    const DebugCapture messages;
    for (int i = 0; i < 2; i++) EXPECT_EQ(0, RunCommand("Toggle Window Monitor", nullptr));
    for (const auto& message : messages.Messages())
        EXPECT_FALSE(message.text.starts_with("Sizes of values are in")) << message.text;
}

}  // namespace
