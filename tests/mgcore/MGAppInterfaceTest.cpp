/*
 * Checks the answers given while no application is set, and the limit on the stored application
 * path.
 */
#include "mgcore/MGAppInterface.h"

#include <string>

TEST(MGAppInterfaceTest, QueriesAnswerZeroWithoutAnApplication) {
    MGSetApp(nullptr);
    EXPECT_EQ(0u, MGGetAppAPIVersion(nullptr));
    EXPECT_EQ(0, MGGetIsRunTime(nullptr));
    EXPECT_EQ(0, MGGetIsTopLevel(nullptr));
}

TEST(MGAppInterfaceTest, KeepsTheFront1023BytesOfTheAppPath) {
    const std::string path = "/" + std::string(2000, 'x');
    MGSetAppPath(path.c_str());
    EXPECT_EQ(path.substr(0, 1023), MGGetAppPath());
    // Null drops the stored path, and the name of the running test program is found instead.
    MGSetAppPath(nullptr);
    EXPECT_STREQ("qxrt_tests", strrchr(MGGetAppPath(), '/') + 1) << "the file that holds the engine";
}
