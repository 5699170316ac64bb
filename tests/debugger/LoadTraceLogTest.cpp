/*
 * Checks with the setting off and then on that a load phase is written at once to a log in /tmp
 * named after the user, and only while the tracer service is acquired.
 */
#include "debugger/LoadTraceLog.h"

#include <unistd.h>

#include <cstdlib>
#include <fstream>
#include <iterator>

#include "ConfigFixture.h"
#include "mgcore/Settings.h"

TEST_F(ConfigTest, LoadsAreLoggedWhenTheSettingSaysSo) {
    // The process id keeps runs at the same time apart.
    const std::string user = "of" + std::to_string(getpid()), log = "/tmp/LoadTrace.txt." + user;
    setenv("USER", user.c_str(), 1);
    std::string text;
    // Off comes first: a file left by the other round would spoil its check.
    for (const int32_t isOn : {0, 1}) {
        SetSetting("dumpLoadLog", isOn);
        EXPECT_EQ(0, GetLoadTracerService()->Acquire());
        LoadTraceLogPhase("StartLoad", "a.vi");
        std::ifstream file(log);  // while the program still runs
        text.assign(std::istreambuf_iterator<char>(file), {});
        GetLoadTracerService()->Release();
        // Comes after the release, so it must add no second line.
        LoadTraceLogPhase("Done Load", "a.vi");
        EXPECT_EQ(isOn != 0, !access(log.c_str(), F_OK));
    }
    SetSetting("dumpLoadLog", 0);
    EXPECT_TRUE(text.starts_with("File:\ta.vi\tPhase:\tStartLoad\tTimestamp:\t")) << text;
    std::ifstream file(log);
    const std::string atEnd{std::istreambuf_iterator<char>(file), {}};
    EXPECT_EQ(text, atEnd);
    EXPECT_EQ(text.size() - 1, text.find('\n')) << "one line";
    unlink(log.c_str());
}
